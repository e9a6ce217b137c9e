# Headers take most of the time of a build from nothing. So the compiler reads them once for several sources of a folder,
# unless ccache keeps what single sources became. A new name may be one that a source joined with it has, too: so CMake
# runs again after each change, and joins others then. What a header has for all sources of a folder, none of them calls
# something else.
set(join ON)
if(CCACHE AND NOT DEFINED ENV{CCACHE_DISABLE})
  set(join OFF)
endif()
option(TQOR_JOIN_SOURCES "Compile several sources of a folder together" ${join})
set(tqor_most_joined 10)  # more save little, and what hangs on a change of one of them takes longer

# The names that a source declares outside of functions and classes.
function(tqor_get_declared_names result source)
  file(READ ${source} text)
  string(REGEX REPLACE "[][\\]" " " text "${text}")  # which CMake doesn't split at
  string(REGEX MATCHALL "\n(const|constexpr|enum) [^;]*;" constants "${text}")
  string(REGEX MATCHALL "k[A-Z][A-Za-z0-9]* *[={}]" names "${constants}")
  string(REGEX REPLACE "\n(namespace|extern|return)[^\n]*" "\n" text "${text}")
  string(REGEX REPLACE "[A-Za-z0-9_]+::~?[A-Za-z0-9_]+\\(" "<(" text "${text}")  # members of classes
  string(REPLACE "::" "" text "${text}")
  string(REGEX MATCHALL "\n[A-Za-z][^\n:;({=]*[:({=]" declarations "${text}")
  string(REGEX MATCHALL "[A-Za-z0-9_]+ *[:({=](;|$)" others "${declarations}")
  list(APPEND names ${others})
  string(REGEX REPLACE " *[:({=}]" "" names "${names}")
  set(${result} ${names} PARENT_SCOPE)
endfunction()

# Joins sources whose names don't meet. Kernels stay alone: they include themselves for each set of instructions.
function(tqor_join_sources target)
  if(NOT TQOR_JOIN_SOURCES)
    return()
  endif()
  list(FILTER ARGN EXCLUDE REGEX "_simd\\.cpp$")
  foreach(source ${ARGN})
    tqor_get_declared_names(names ${source})
    set(group 0)
    while(TRUE)
      set(others ${names_of_${group}})
      if(others AND names)
        list(REMOVE_ITEM others ${names})
      endif()
      list(LENGTH sources_of_${group} count)
      if(count LESS tqor_most_joined AND "${others}" STREQUAL "${names_of_${group}}")
        break()
      endif()
      math(EXPR group "${group} + 1")
    endwhile()
    list(APPEND sources_of_${group} ${source})
    list(APPEND names_of_${group} ${names})
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group})
  endforeach()
  set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ARGN})
  # GCC takes a joined source for a header, whose types others would see.
  target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
endfunction()
