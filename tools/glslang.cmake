# glslang_front: the installed front end of the shading language, only for the driver. Its own C interface has the same
# names as the driver's compiler (ShCompile ...), so the driver links a copy of the library in which they are renamed.
find_library(GLSLANG_COMPILER OGLCompiler)
if(GLSLANG_COMPILER)  # older versions consist of several libraries
  set(parser MachineIndependent)
  set(others OGLCompiler OSDependent GenericCodeGen)
else()
  set(parser glslang)
endif()
find_library(GLSLANG_PARSER ${parser} REQUIRED)

set(renamed ${CMAKE_BINARY_DIR}/libglslang_front.a)
set(renames ${CMAKE_BINARY_DIR}/glslang_front.names)
add_custom_command(OUTPUT ${renamed}
  COMMAND ${CMAKE_NM} --quiet --defined-only ${GLSLANG_PARSER}
    | awk "$2 == \"T\" && $3 ~ /^Sh[A-Z]/ { print $3, \"glslang_\" $3 }" | sort -u > ${renames}
  COMMAND ${CMAKE_OBJCOPY} --redefine-syms=${renames} ${GLSLANG_PARSER} ${renamed}
  DEPENDS ${GLSLANG_PARSER} VERBATIM)
add_custom_target(glslang_front_copy DEPENDS ${renamed})

add_library(glslang_front INTERFACE)
add_dependencies(glslang_front glslang_front_copy)
target_link_libraries(glslang_front INTERFACE ${renamed} ${others} Threads::Threads)
