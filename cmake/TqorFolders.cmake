# One target per folder of sources. Folders are listed where they are declared; their files are found, so that a
# new file needs no line here.

add_library(tqor_settings INTERFACE)
target_include_directories(tqor_settings INTERFACE
  $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include> $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/src>)
target_compile_options(tqor_settings INTERFACE -Wall -Wextra -Wpedantic
  -ffp-contract=off  # the same doubles on every processor
  # GCC 12 warns falsely of a literal added to a temporary string. GCC 14 does of each reference into an object whose
  # handle, or the text of whose key, is made for the call: the object stays.
  $<$<CXX_COMPILER_ID:GNU>:-Wno-restrict -Wno-dangling-reference>)
target_link_options(tqor_settings INTERFACE -Wl,--build-id)  # tables that are kept tell by it which engine made them

# For builds from nothing with Clang: it reads the headers that most sources need once for all sources of a kind, which
# are compiled with the same options. That takes a fifth off each source and a third off each test. GCC then warns of what
# its own headers do, and ccache finds less, since it compares the precompiled headers too.
option(TQOR_PRECOMPILE "Precompile the headers that most sources need" OFF)
set(tqor_common_headers <algorithm> <array> <atomic> <boost/filesystem/path.hpp> <chrono> <cmath> <functional> <map>
  <memory> <mutex> <numeric> <optional> <set> <span> <sstream> <string> <string_view> <vector>)

# tqor_precompile(tests test_text <gmock/gmock.h>) takes the common headers and those named, precompiled.
function(tqor_precompile kind target)
  if(NOT TQOR_PRECOMPILE)
    return()
  endif()
  get_property(first GLOBAL PROPERTY TQOR_FIRST_OF_${kind})
  if(first)
    target_precompile_headers(${target} REUSE_FROM ${first})
  else()
    target_precompile_headers(${target} PRIVATE ${tqor_common_headers} ${ARGN})
    set_property(GLOBAL PROPERTY TQOR_FIRST_OF_${kind} ${target})
  endif()
endfunction()

include(TqorJoinedSources)

# tqor_folder(platform/text LINKS ...) makes the library tqor_text from src/platform/text, unless another NAME is given.
function(tqor_folder folder)
  cmake_parse_arguments(arg "" "NAME" "LINKS" ${ARGN})
  get_filename_component(name ${folder} NAME)
  if(arg_NAME)
    set(name ${arg_NAME})
  endif()
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${folder}/*.cpp)
  add_library(tqor_${name} STATIC ${sources})
  target_link_libraries(tqor_${name} PUBLIC tqor_settings ${arg_LINKS})
  tqor_join_sources(tqor_${name} ${sources})
  tqor_precompile(folders tqor_${name} <boost/filesystem.hpp> <fstream> <nlohmann/json.hpp>)
  set_property(GLOBAL APPEND PROPERTY TQOR_FOLDERS tqor_${name})
endfunction()

# tqor_engine(library process ... LINKS ...) makes tqor_engine from folders that use each other.
function(tqor_engine)
  cmake_parse_arguments(arg "" "" "LINKS" ${ARGN})
  foreach(folder ${arg_UNPARSED_ARGUMENTS})
    tqor_folder(${folder} LINKS ${arg_LINKS})
    list(APPEND folders tqor_${folder})
  endforeach()
  list(JOIN folders "," folders)
  add_library(tqor_engine INTERFACE)
  target_link_libraries(tqor_engine INTERFACE "$<LINK_GROUP:RESCAN,${folders}>")
endfunction()

# tqor_tests(platform/text) makes the program test_text from tests/platform/text. LINKS names what it tests, when that
# is not the folder's own library. UNDISCOVERED tests run as the caller says.
function(tqor_tests folder)
  cmake_parse_arguments(arg "UNDISCOVERED" "NAME;LINKS" "" ${ARGN})
  get_filename_component(name ${folder} NAME)
  if(arg_NAME)
    set(name ${arg_NAME})
  endif()
  if(NOT arg_LINKS)
    set(arg_LINKS tqor_${name})
  endif()
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${folder}/*.cpp)
  add_executable(test_${name} ${sources})
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  target_compile_options(test_${name} PRIVATE ${TQOR_TEST_OPTIONS})
  target_link_libraries(test_${name} PRIVATE ${arg_LINKS} tqor_support GTest::gmock_main)
  tqor_join_sources(test_${name} KNOW_FEW_HEADERS ${sources})
  tqor_precompile(tests test_${name} <gmock/gmock.h>)
  if(arg_UNDISCOVERED)
    return()
  endif()
  # Folders that stand on others have the longest tests. These begin first, so that no core waits for the last of them.
  get_property(cost GLOBAL PROPERTY TQOR_TEST_PROGRAMS)
  math(EXPR cost "${cost} + 1")
  set_property(GLOBAL PROPERTY TQOR_TEST_PROGRAMS ${cost})
  gtest_discover_tests(test_${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 300 COST ${cost})
endfunction()

# tqor_programs(PREFIX bench_ LINKS ... OPTIONS ...) makes one program from every source file of the current folder.
function(tqor_programs)
  cmake_parse_arguments(arg "" "PREFIX" "LINKS;OPTIONS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  foreach(source ${sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(${arg_PREFIX}${name} ${source})
    target_link_libraries(${arg_PREFIX}${name} PRIVATE ${arg_LINKS})
    target_compile_options(${arg_PREFIX}${name} PRIVATE ${arg_OPTIONS})
    target_link_options(${arg_PREFIX}${name} PRIVATE ${arg_OPTIONS})
  endforeach()
endfunction()
