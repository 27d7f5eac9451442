include(GoogleTest)

# lavena_library(Name [FOLDERS folders...] [LINK libraries...] [TEST_LINK libraries...])
#
# Makes a library of all .cpp files in the calling folder, or only in some FOLDERS of it, except for main.cpp. LINK
# lists the libraries that it uses. Also makes a test program, <Name>Tests, of all .cpp files in the same folders below
# Tests. It also links TEST_LINK. Its tests have its name as their label, so that `ctest -L` can select them.
function(lavena_library name)
  cmake_parse_arguments(ARG "" "" "FOLDERS;LINK;TEST_LINK" ${ARGN})
  if(NOT ARG_FOLDERS)
    set(ARG_FOLDERS .)
  endif()
  list(TRANSFORM ARG_FOLDERS PREPEND ${CMAKE_CURRENT_SOURCE_DIR}/)
  list(TRANSFORM ARG_FOLDERS APPEND /*.cpp OUTPUT_VARIABLE patterns)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${patterns})
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${ARG_LINK} Threads::Threads)
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${ARG_LINK} Threads::Threads)
  endif()

  set(tests)
  foreach(folder ${ARG_FOLDERS})
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${folder})
    list(APPEND tests ${folder})
  endforeach()
  lavena_tests(${name}Tests ${tests} LINK ${name} ${ARG_TEST_LINK})
endfunction()

# lavena_tests(Name folders... LINK libraries...): makes a test program of all .cpp files in these folders of Tests.
function(lavena_tests name)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  list(TRANSFORM ARG_UNPARSED_ARGUMENTS PREPEND ${CMAKE_SOURCE_DIR}/Tests/ OUTPUT_VARIABLE patterns)
  list(TRANSFORM patterns APPEND /*.cpp)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${patterns})
  if(tests)
    add_executable(${name} ${tests})
    target_link_libraries(${name} PRIVATE ${ARG_LINK} TestSupport TestMain)
    if(LAVENA_SANITIZE) # checks in the tests' own code would only slow down the build
      target_compile_options(${name} PRIVATE -fno-sanitize=undefined)
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 900 LABELS ${name})
  endif()
endfunction()
