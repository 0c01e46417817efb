// The chip back end's procedures.
#pragma once

struct ChipHookTable {};
