// The chip's part: register image and emission.
#pragma once

struct ChipContext {};
