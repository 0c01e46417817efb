// The procedures that the pickers choose.
#pragma once

struct ContextProcTable {};
