# What every target of the project is compiled with.
add_library(vorla-flags INTERFACE)
target_compile_options(vorla-flags INTERFACE
  -Wall -Wextra -Wshadow -Wnon-virtual-dtor -Woverloaded-virtual -Wimplicit-fallthrough
  # GCC 12 sees overlaps and missing values inside std::string that aren't there.
  -Wno-restrict -Wno-maybe-uninitialized)
target_link_libraries(vorla-flags INTERFACE Threads::Threads)
if(VORLA_SANITIZE)
  target_compile_options(vorla-flags INTERFACE
    -fsanitize=${VORLA_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(vorla-flags INTERFACE -fsanitize=${VORLA_SANITIZE})
  if(VORLA_SANITIZE MATCHES thread)
    target_compile_options(vorla-flags INTERFACE -Wno-tsan)
  endif()
endif()

# Makes a folder below src/ a static library with its unit tests.
#
#   vorla_folder(log
#     SOURCES writer.cpp ...
#     TESTS writer_test.cpp ...       each one a program and a ctest test of its own
#     USES host ...                   folders further up in src/CMakeLists.txt
#     LIBRARIES OpenSSL::Crypto ...   others' libraries
#     TEST_LIBRARIES ...              only for the tests
#     TEST_PROGRAMS peer.cpp ...      programs that tests start; each knows its folder by VORLA_TEST_PROGRAMS
#   )
#
# Headers are included as "log/writer.h". The compiler sees only the folders that USES
# names, and theirs, so that a dependency in the wrong direction doesn't build. Two libraries
# may share a folder: the second is named `folder:library`.
function(vorla_folder name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" ""
    "SOURCES;TESTS;USES;LIBRARIES;TEST_LIBRARIES;TEST_PROGRAMS")
  if(arg_UNPARSED_ARGUMENTS)
    message(FATAL_ERROR "vorla_folder(${name}): what is ${arg_UNPARSED_ARGUMENTS}?")
  endif()

  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE ":" "-" library "vorla-${name}")
  string(REPLACE "/" "-" library "${library}")

  set(includes ${PROJECT_BINARY_DIR}/include/${library})
  get_filename_component(parent ${includes}/${folder} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${includes}/${folder} SYMBOLIC)

  set(used)
  foreach(other IN LISTS arg_USES)
    string(REPLACE ":" "-" other_library "vorla-${other}")
    string(REPLACE "/" "-" other_library "${other_library}")
    if(NOT TARGET ${other_library})
      message(FATAL_ERROR "src/${folder} may not use ${other}: it doesn't stand above it")
    endif()
    list(APPEND used ${other_library})
  endforeach()

  if(arg_SOURCES)
    add_library(${library} STATIC ${arg_SOURCES})
    set(scope PUBLIC)
  else()
    add_library(${library} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${library} ${scope} ${includes})
  target_link_libraries(${library} ${scope} vorla-flags ${used} ${arg_LIBRARIES})

  foreach(source IN LISTS arg_TEST_PROGRAMS)
    get_filename_component(program ${source} NAME_WE)
    add_executable(${library}-${program} ${source})
    set_target_properties(${library}-${program} PROPERTIES OUTPUT_NAME ${program})
    target_link_libraries(${library}-${program} PRIVATE ${library} ${arg_TEST_LIBRARIES})
    list(APPEND programs ${library}-${program})
  endforeach()

  foreach(source IN LISTS arg_TESTS)
    string(REGEX REPLACE "_test\\.cpp$" "" test ${source})
    string(REPLACE "/" "-" target "${library}-${test}-test")
    add_executable(${target} ${source})
    target_link_libraries(${target} PRIVATE ${library} ${arg_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
    if(programs)
      add_dependencies(${target} ${programs})
    endif()

    get_filename_component(label ${folder}/${source} DIRECTORY)
    # A test that forgets to make a root of its own must not touch the machine's.
    set(root ${PROJECT_BINARY_DIR}/roots/${folder}/${test})
    file(MAKE_DIRECTORY ${root})
    add_test(NAME ${folder}/${test} COMMAND ${target})
    set_tests_properties(${folder}/${test} PROPERTIES
      LABELS ${label}
      TIMEOUT 300
      ENVIRONMENT "HARLEN_HOST_ROOT=${root};VORLA_TEST_PROGRAMS=${CMAKE_CURRENT_BINARY_DIR};VORLA_SOURCE=${PROJECT_SOURCE_DIR};TSAN_OPTIONS=halt_on_error=1 second_deadlock_stack=1 suppressions=${PROJECT_SOURCE_DIR}/cmake/tsan-suppressions.txt;UBSAN_OPTIONS=print_stacktrace=1")
  endforeach()

  # `cmake --build build/dev --target test-log` builds a folder with its tests.
  string(REPLACE "vorla-" "test-" all ${library})
  add_custom_target(${all})
  add_dependencies(${all} ${library})
  foreach(source IN LISTS arg_TESTS)
    string(REGEX REPLACE "_test\\.cpp$" "" test ${source})
    string(REPLACE "/" "-" target "${library}-${test}-test")
    add_dependencies(${all} ${target})
  endforeach()
endfunction()
