// Which path draws, and the configured options and limits.
#pragma once

struct PathFlags {};
