# Half of the compile time was spent on these few headers. Headers of this tree must not be added: a change to one would
# rebuild everything.
set(common_headers <algorithm> <array> <atomic> <cmath> <cstring> <functional> <map> <memory> <mutex> <optional> <span>
  <string> <thread> <vector>)
add_library(precompiled OBJECT ${CMAKE_SOURCE_DIR}/tools/empty.cpp)
target_precompile_headers(precompiled PRIVATE ${common_headers})

# Tests and the machine are built without the pointer checks of the undefined behaviour sanitizer: the address sanitizer
# finds every wrong access, and these checks took a quarter of the compile time. The drivers have all checks.
if(CHECKED AND SANITIZERS MATCHES undefined)
  set(no_pointer_checks -fno-sanitize=null,alignment,object-size,pointer-overflow,vptr)
endif()

# tests(PROGRAM) must be called for every test program. Optimising it would take longer than running it.
set(test_options -O0 ${no_pointer_checks})
if(CHECKED)
  add_library(test_headers OBJECT ${CMAKE_SOURCE_DIR}/tools/empty.cpp)
  target_compile_options(test_headers PRIVATE -fPIE ${test_options})  # as the programs have them
  set_target_properties(test_headers PROPERTIES POSITION_INDEPENDENT_CODE OFF)
  target_link_libraries(test_headers PRIVATE GTest::gtest Threads::Threads)
  target_precompile_headers(test_headers PRIVATE <gtest/gtest.h> <random> <set> ${common_headers})
endif()
function(tests program)
  target_compile_options(${program} PRIVATE ${test_options})
  target_precompile_headers(${program} REUSE_FROM test_headers)
endfunction()

# Tests that take half a minute or more in one thread start first, as otherwise all would wait for them at the end.
set(long_tests shaders_fragment model xserver display_on_host)

# area(NAME FOLDER [LIBRARIES...]) creates, from the files of one folder, and of its subfolders that NAME_folders lists,
#   area_NAME    an object library of its sources
#   test_NAME    a test program of its *_test.cpp, linked with LIBRARIES (checked build)
#   bench_NAME   a benchmark of its *_bench.cpp, linked with LIBRARIES (fast build)
# NAME_headers: the target whose precompiled headers the area uses; OFF: those that its CMakeLists.txt sets.
# New files are found automatically.
function(area name folder)
  set(files ${folder}/*.cpp)
  foreach(inner IN LISTS ${name}_folders)
    list(APPEND files ${folder}/${inner}/*.cpp)
  endforeach()
  file(GLOB sources CONFIGURE_DEPENDS ${files})
  set(tests ${sources})
  set(benches ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_(test|bench|main)\\.cpp$")
  if(NOT sources)
    set(sources ${CMAKE_SOURCE_DIR}/tools/empty.cpp)
  endif()
  add_library(area_${name} OBJECT ${sources})
  if(NOT DEFINED ${name}_headers)
    set(${name}_headers precompiled)
  endif()
  if(${name}_headers)
    target_precompile_headers(area_${name} REUSE_FROM ${${name}_headers})
  endif()
  if(CHECKED AND tests)
    add_executable(test_${name} ${tests})
    tests(test_${name})
    target_link_libraries(test_${name} PRIVATE ${ARGN} GTest::gtest_main Threads::Threads)
    add_test(NAME ${name} COMMAND test_${name} --gtest_brief=1 WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
    if(name IN_LIST long_tests)
      set_tests_properties(${name} PROPERTIES COST 200)
    endif()
  endif()
  if(NOT CHECKED AND benches)
    add_executable(bench_${name} ${benches} ${CMAKE_SOURCE_DIR}/tools/bench_main.cpp)
    target_link_libraries(bench_${name} PRIVATE ${ARGN} benchmark::benchmark Threads::Threads)
  endif()
endfunction()
