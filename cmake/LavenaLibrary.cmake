include(GoogleTest)

# lavena_library(Name [LINK libraries...] [TEST_LINK libraries...])
#
# One folder is one library: every .cpp below the calling folder, but for main.cpp. LINK names what its
# headers or sources use. The folder's tests are every .cpp below Tests/<the same path>; they become one
# program, <Name>Tests, linked with TestSupport, TestMain and TEST_LINK. Suites named Slow… stay out of the
# sanitizer run.
function(lavena_library name)
  cmake_parse_arguments(ARG "" "" "LINK;TEST_LINK" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  if(sources)
    add_library(${name} STATIC ${sources})
    target_link_libraries(${name} PUBLIC ${ARG_LINK} Threads::Threads)
  else()
    add_library(${name} INTERFACE)
    target_link_libraries(${name} INTERFACE ${ARG_LINK} Threads::Threads)
  endif()

  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  lavena_tests(${name}Tests ${folder} LINK ${name} ${ARG_TEST_LINK})
endfunction()

# lavena_tests(Name folder LINK libraries...): the .cpp files below Tests/<folder> as one test program.
function(lavena_tests name folder)
  cmake_parse_arguments(ARG "" "" "LINK" ${ARGN})
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/Tests/${folder}/*.cpp)
  if(tests)
    add_executable(${name} ${tests})
    target_link_libraries(${name} PRIVATE ${ARG_LINK} TestSupport TestMain)
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 900)
  endif()
endfunction()
