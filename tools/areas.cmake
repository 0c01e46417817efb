# Half of the compiling was that of the same few headers. Headers of this tree do not belong here: a change to one would
# make everything anew.
set(common_headers <algorithm> <array> <atomic> <cmath> <cstring> <functional> <map> <memory> <mutex> <optional> <span>
  <string> <thread> <vector>)
add_library(precompiled OBJECT ${CMAKE_SOURCE_DIR}/tools/empty.cpp)
target_precompile_headers(precompiled PRIVATE ${common_headers})

# Of the checks for undefined behaviour tests and the machine under them leave out those of pointers: the address sanitizer
# sees each wrong access, and they took a quarter of the compiling. The drivers have them all.
if(CHECKED AND SANITIZERS MATCHES undefined)
  set(no_pointer_checks -fno-sanitize=null,alignment,object-size,pointer-overflow,vptr)
endif()

# tests(PROGRAM) is for every program of tests. Optimising would take longer than what runs once.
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

# What takes half a minute or more in one thread begins first, or all others would wait for it in the end.
set(long_tests shaders_fragment model xserver display_on_host)

# area(NAME FOLDER [LIBRARIES...]) makes, from the files of one folder, and of those in it that NAME_folders lists,
#   area_NAME    an object library of its sources
#   test_NAME    a test program of its *_test.cpp, linked with LIBRARIES (checked build)
#   bench_NAME   a measuring program of its *_bench.cpp, linked with LIBRARIES (fast build)
# NAME_headers says whose precompiled headers the area has; OFF: those that its list gives it.
# New files are found by themselves.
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
