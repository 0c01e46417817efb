// Shader and program objects.
#pragma once

struct GlslState {};
