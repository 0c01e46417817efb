// Queries of OpenGL 2.0 for shaders and programs. The dispatch table has no slots for them, so the GL library finds
// them in the driver by name.
//   QUERY(result, name, parameters, arguments)
#pragma once

#include <cstdint>

//   QUERY(result, name, parameters, arguments)
#define LATER_QUERIES(QUERY)                                                                                         \
  QUERY(std::uint8_t, IsProgram, (unsigned program), (program))                                                      \
  QUERY(std::uint8_t, IsShader, (unsigned shader), (shader))                                                         \
  QUERY(void, GetProgramiv, (unsigned program, unsigned pname, int* params), (program, pname, params))               \
  QUERY(void, GetShaderiv, (unsigned shader, unsigned pname, int* params), (shader, pname, params))                  \
  QUERY(void, GetProgramInfoLog, (unsigned program, int size, int* length, char* log), (program, size, length, log)) \
  QUERY(void, GetShaderInfoLog, (unsigned shader, int size, int* length, char* log), (shader, size, length, log))

extern "C" {
#define QUERY(result, name, parameters, ...) result __glim_##name parameters;
LATER_QUERIES(QUERY)
#undef QUERY
}
