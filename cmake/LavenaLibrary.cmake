include(GoogleTest)

# lavena_library(Name [FOLDERS folders...] [LINK libraries...] [TEST_LINK libraries...])
#
# Makes a library of every .cpp file in the calling folder, or only in the given FOLDERS, except main.cpp. LINK lists
# the libraries that its headers or sources use. Every .cpp file in Tests/<the same paths> becomes part of one test
# program, <Name>Tests, which links TestSupport, TestMain and TEST_LINK and labels its tests with its name. Suites
# named Slow… are left out of the run with sanitizers.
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

# lavena_tests(Name folders... LINK libraries...): makes one test program of the .cpp files in Tests/<folder>.
function(lavena_tests name)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  list(TRANSFORM ARG_UNPARSED_ARGUMENTS PREPEND ${CMAKE_SOURCE_DIR}/Tests/ OUTPUT_VARIABLE patterns)
  list(TRANSFORM patterns APPEND /*.cpp)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${patterns})
  if(tests)
    add_executable(${name} ${tests})
    target_link_libraries(${name} PRIVATE ${ARG_LINK} TestSupport TestMain)
    if(LAVENA_SANITIZE) # only the libraries are instrumented; checks in the tests' own code just slow down the build
      target_compile_options(${name} PRIVATE -fno-sanitize=undefined)
    endif()
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 900 LABELS ${name})
  endif()
endfunction()
