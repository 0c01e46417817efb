// Fixed-function vertex programs and vertex shaders.
#pragma once

struct VertexProgramState {};
