# One library a folder. Its sources, tests and benchmarks are found, not listed:
#   src/<name>/**.cpp         zorv-<name>
#   tests/<name>/**_test.cpp  tests-<name>, run by CTest
#   bench/<name>/**_bench.cpp bench-<name>

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(EXPAT REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
pkg_check_modules(libzip REQUIRED IMPORTED_TARGET libzip)
pkg_check_modules(sqlite3 REQUIRED IMPORTED_TARGET sqlite3)
pkg_check_modules(rtmidi REQUIRED IMPORTED_TARGET rtmidi)
pkg_check_modules(fluidsynth REQUIRED IMPORTED_TARGET fluidsynth)
pkg_check_modules(ebur128 REQUIRED IMPORTED_TARGET libebur128)
pkg_check_modules(sdl2 REQUIRED IMPORTED_TARGET sdl2)
pkg_check_modules(webkit REQUIRED IMPORTED_TARGET webkit2gtk-4.1)
include(GoogleTest)

# Almost every file reads these, and none is ours: a precompiled header out of the cache would not know our own
# again. They are compiled once, for all packages and again for all tests. That needs the same options everywhere,
# so the libraries may not add theirs, which say nothing to their headers.
set(precompiled <algorithm> <array> <atomic> <bitset> <charconv> <chrono> <cmath> <filesystem> <fmt/format.h>
    <functional> <limits> <map> <memory> <mutex> <numbers> <optional> <set> <span> <string> <string_view>
    <tl/expected.hpp> <variant> <vector>)
set(precompiled_for_tests ${precompiled} <gmock/gmock.h> <gtest/gtest.h>)
foreach(library libzip sqlite3 rtmidi fluidsynth sdl2)
    set_property(TARGET PkgConfig::${library} PROPERTY INTERFACE_COMPILE_OPTIONS "")
endforeach()

function(zorv_precompile target first headers)
    if(target STREQUAL first)
        target_precompile_headers(${target} PRIVATE ${${headers}})
    else()
        target_precompile_headers(${target} REUSE_FROM ${first})
    endif()
endfunction()

function(zorv_package name)
    cmake_parse_arguments(ARG "" "" USES ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.cpp)
    # The program's entry and its window module are built apart.
    list(FILTER sources EXCLUDE REGEX "/desktop/(main\\.cpp|window/gtk/)")
    if(sources)
        add_library(zorv-${name} STATIC ${sources})
        target_include_directories(zorv-${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
        target_link_libraries(zorv-${name} PUBLIC ${ARG_USES})
        zorv_precompile(zorv-${name} zorv-base precompiled)
    else()
        add_library(zorv-${name} INTERFACE)
        target_include_directories(zorv-${name} INTERFACE ${CMAKE_SOURCE_DIR}/src)
        target_link_libraries(zorv-${name} INTERFACE ${ARG_USES})
    endif()

    file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${name}/*_test.cpp)
    if(tests)
        add_executable(tests-${name} ${tests})
        target_include_directories(tests-${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
        target_compile_options(tests-${name} PRIVATE -O0)
        target_link_libraries(tests-${name} PRIVATE zorv-${name} GTest::gmock GTest::gtest_main)
        zorv_precompile(tests-${name} tests-base precompiled_for_tests)
        gtest_discover_tests(tests-${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                             PROPERTIES TIMEOUT 120)
    endif()

    file(GLOB_RECURSE benches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/bench/${name}/*_bench.cpp)
    if(benches)
        add_executable(bench-${name} ${benches})
        target_include_directories(bench-${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
        target_link_libraries(bench-${name} PRIVATE zorv-${name} benchmark::benchmark_main)
    endif()
endfunction()
