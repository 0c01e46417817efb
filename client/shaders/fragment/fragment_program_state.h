// Fragment programs and their cache.
#pragma once

struct FragmentProgramState {};
