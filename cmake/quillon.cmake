# How the suite's libraries, programs and tests are declared. All deliverables land flat in one folder of the build
# tree, which is an installation ready to run.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_SKIP_INSTALL_RULES ON)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
set(QUILLON_INSTALLATION ${CMAKE_BINARY_DIR}/installation)
set(QUILLON_NEW_INSTALLATION ${CMAKE_BINARY_DIR}/tests/installation)  # whose settings nobody has changed
set(CMAKE_BUILD_RPATH ${QUILLON_INSTALLATION})
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${QUILLON_INSTALLATION})

# Every symbol of a shared library must be found when it is linked.
if(NOT DEFINED QUILLON_NO_UNDEFINED)
  set(QUILLON_NO_UNDEFINED -Wl,-z,defs)
endif()

# Programs are compiled like libraries too, so that one precompiled header serves both.
add_compile_options(-fPIC -Wall -Wextra -Werror -fno-gnu-unique)
include_directories(${CMAKE_SOURCE_DIR})

find_program(CCACHE ccache)
if(CCACHE)
  # It remembers the hash of the precompiled header, and would otherwise work it out for each file anew.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}
                                  CCACHE_NOHASHDIR=1 CCACHE_INODECACHE=1 ${CCACHE})
  add_compile_options(-fpch-preprocess)
endif()
find_program(MOLD mold)
if(MOLD)
  # Without a page for each segment, mold 1.10 now and then lets thread-local data begin in the gap before its segment,
  # and such a program can't be loaded.
  add_link_options(-fuse-ld=mold LINKER:-z,separate-loadable-segments)
endif()

file(WRITE ${CMAKE_BINARY_DIR}/precompiled.cpp.new "")
file(COPY_FILE ${CMAKE_BINARY_DIR}/precompiled.cpp.new ${CMAKE_BINARY_DIR}/precompiled.cpp ONLY_IF_DIFFERENT)
add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
target_precompile_headers(precompiled PRIVATE <cmake/precompiled.h>)

# A sanitizer looks for its options in the program alone, not in libraries.
if(CMAKE_CXX_FLAGS MATCHES "-fsanitize=")
  add_library(sanitizer_options OBJECT ${CMAKE_SOURCE_DIR}/cmake/sanitizer_options.cpp)
  link_libraries($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:$<TARGET_OBJECTS:sanitizer_options>>)
endif()

# What every target of the suite has in common.
function(quillon_target name)
  target_precompile_headers(${name} REUSE_FROM precompiled)
  set_target_properties(${name} PROPERTIES PREFIX "" DEFINE_SYMBOL "")
endfunction()

# A static library that deliverables link into themselves.
#   quillon_static(name SOURCES ... [LIBRARIES ...])
function(quillon_static name)
  cmake_parse_arguments(ARG "" "" "SOURCES;LIBRARIES" ${ARGN})
  add_library(${name} STATIC ${ARG_SOURCES})
  quillon_target(${name})
  target_link_libraries(${name} PUBLIC platform ${ARG_LIBRARIES})
endfunction()

# A deliverable that others load or link: a shared library with a record about itself.
#   quillon_library(name SOURCES ... [LIBRARIES ...] EXPORTS [ordinal=]function ... [VERSION a.b.c.d]
#                   [TEXTS file])
# Only the functions listed are visible. One function may have several ordinals. TEXTS names a file with one numbered
# text a line ("id text").
function(quillon_library name)
  cmake_parse_arguments(ARG "" "VERSION;TEXTS" "SOURCES;LIBRARIES;EXPORTS" ${ARGN})
  if(NOT ARG_VERSION)
    set(ARG_VERSION 15.0.0.0)
  endif()
  string(REPLACE "." ", " version ${ARG_VERSION})

  set(ordinals "")
  set(functions "")
  foreach(export IN LISTS ARG_EXPORTS)
    if(export MATCHES "^([0-9]+)=(.+)$")
      string(APPEND ordinals "    {${CMAKE_MATCH_1}, \"${CMAKE_MATCH_2}\"},\n")
      list(APPEND functions ${CMAKE_MATCH_2})
    else()
      list(APPEND functions ${export})
    endif()
  endforeach()
  list(REMOVE_DUPLICATES functions)
  list(JOIN functions "; " functions)

  set(texts "")
  if(ARG_TEXTS)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ARG_TEXTS})
    file(READ ${ARG_TEXTS} lines)  # never as a list, which would take ";" and "[" for its own
    string(REGEX REPLACE "([0-9]+) ([^\n]*)\n" "    {\\1, R\"text(\\2)text\"},\n" texts "${lines}")
  endif()

  set(record ${CMAKE_CURRENT_BINARY_DIR}/${name}_record.cpp)
  file(CONFIGURE OUTPUT ${record} @ONLY CONTENT [[
#include "platform/system/module_record.h"

static const sys::ModuleExport kExports[] = {
@ordinals@    {0, nullptr}};
static const sys::ModuleText kTexts[] = {
@texts@    {0, nullptr}};
extern "C" PLATFORM_API const sys::ModuleRecord quillon_module = {{@version@}, kExports, kTexts};
]])
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${name}.exports)
  file(CONFIGURE OUTPUT ${script} @ONLY CONTENT "{ global: quillon_module; @functions@; local: *; };\n")

  add_library(${name} SHARED ${ARG_SOURCES} ${record})
  quillon_target(${name})
  target_link_libraries(${name} PRIVATE platform ${ARG_LIBRARIES})
  target_link_options(${name} PRIVATE -Wl,--version-script=${script} ${QUILLON_NO_UNDEFINED})
  set_target_properties(${name} PROPERTIES LINK_DEPENDS ${script})
  set_property(GLOBAL APPEND PROPERTY QUILLON_DELIVERABLES ${name})
endfunction()

# The functions by which the engine calls a module (mta/module.h).
set(QUILLON_MODULE_EXPORTS
  MTAM_InitContext3 MTAM_InitMessage3 MTAM_ProcessMessage3 MTAM_UnInitMessage3 MTAM_UnInitContext3 MTAM_TakesTrials)

# A library that holds files as they are, for platform/ui/resources.h.
#   quillon_resources(name file ...)
function(quillon_resources name)
  set(data "")
  set(table "")
  set(files "")
  foreach(file IN LISTS ARGN)
    cmake_path(ABSOLUTE_PATH file)
    cmake_path(RELATIVE_PATH file BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE path)
    list(LENGTH files n)
    list(APPEND files ${file})
    string(APPEND data "QUILLON_EMBED(${n}, \"${file}\")\n")
    string(APPEND table "    {\"${path}\", begin${n}, end${n}},\n")
  endforeach()
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${name}_files.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
#include "platform/text/types.h"
#include "platform/ui/resource_file.h"

#define QUILLON_EMBED(n, file)                                                          \
  asm(".pushsection .rodata; begin" #n ": .incbin \"" file "\"; end" #n ": .popsection"); \
  extern "C" __attribute__((visibility("hidden"))) const char begin##n[], end##n[];
@data@
extern "C" PLATFORM_API const ui::ResourceFile quillon_resources[] = {
@table@    {nullptr, nullptr, nullptr}};
]])
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${files}")
  quillon_library(${name} SOURCES ${source} EXPORTS quillon_resources)
  set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER "")  # a cache can't know that a file has changed
endfunction()

# A program of the suite.
#   quillon_program(name SOURCES ... [LIBRARIES ...])
function(quillon_program name)
  cmake_parse_arguments(ARG "" "" "SOURCES;LIBRARIES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  quillon_target(${name})
  target_link_libraries(${name} PRIVATE platform ${ARG_LIBRARIES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${QUILLON_INSTALLATION})
  set_property(GLOBAL APPEND PROPERTY QUILLON_DELIVERABLES ${name})
endfunction()

# Without the tests their packages may be missing. Test programs are then declared, for others name them, but can't be
# built; folders named bench are left out.
option(QUILLON_TESTS "Tests and benchmarks can be built" ON)
if(NOT QUILLON_TESTS)
  macro(add_subdirectory folder)
    if(NOT "${folder}" STREQUAL bench)
      _add_subdirectory(${ARGV})
    endif()
  endmacro()
endif()

# A library that only tests and benchmarks link, by its name in pkg-config; it becomes the target PkgConfig::name.
#   quillon_test_package(name module)
function(quillon_test_package name module)
  if(TARGET PkgConfig::${name})
    return()
  elseif(QUILLON_TESTS)
    find_package(PkgConfig REQUIRED)
    pkg_check_modules(${name} REQUIRED IMPORTED_TARGET GLOBAL ${module})
    # Options of its own would keep a target from the precompiled header.
    set_target_properties(PkgConfig::${name} PROPERTIES INTERFACE_COMPILE_OPTIONS "")
  else()
    add_library(PkgConfig::${name} INTERFACE IMPORTED GLOBAL)
  endif()
endfunction()

# The test program of a folder. Each test runs in a process of its own.
#   quillon_tests(name SOURCES ... [LIBRARIES ...])
function(quillon_tests name)
  cmake_parse_arguments(ARG "" "" "SOURCES;LIBRARIES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  if(NOT QUILLON_TESTS)
    return()
  endif()
  target_precompile_headers(${name} REUSE_FROM precompiled_tests)
  target_compile_options(${name} PRIVATE -O0)
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES} testing platform GTest::gmock GTest::gtest_main)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 900)
endfunction()

# A program that measures and prints figures; never run as a test.
#   quillon_bench(name SOURCES ... [LIBRARIES ...])
function(quillon_bench name)
  cmake_parse_arguments(ARG "" "" "SOURCES;LIBRARIES" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  quillon_target(${name})
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES} testing platform)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
endfunction()

if(QUILLON_TESTS)
  include(GoogleTest)
  find_package(GTest REQUIRED)
  # The tests' own code runs once, so it is compiled as fast as can be.
  add_library(precompiled_tests OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
  target_precompile_headers(precompiled_tests PRIVATE ${CMAKE_SOURCE_DIR}/cmake/precompiled.h <gmock/gmock.h>)
  target_compile_options(precompiled_tests PRIVATE -O0)
  target_link_libraries(precompiled_tests PRIVATE GTest::gmock)
else()
  add_library(GTest::gtest INTERFACE IMPORTED)
  add_library(GTest::gmock INTERFACE IMPORTED)
endif()
find_package(Threads REQUIRED)
