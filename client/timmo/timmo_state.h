// Recording and replay of a frame's geometry.
#pragma once

struct TimmoState {};
