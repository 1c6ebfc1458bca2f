# What every target of the project is compiled with.
add_library(vorla-flags INTERFACE)
target_compile_options(vorla-flags INTERFACE
  -Wall -Wextra -Wshadow -Wnon-virtual-dtor -Woverloaded-virtual -Wimplicit-fallthrough
  # GCC 12 sees overlaps and missing values inside std::string that aren't there.
  -Wno-restrict -Wno-maybe-uninitialized)
# A program holds only what it uses, and loads only such libraries.
target_compile_options(vorla-flags INTERFACE -ffunction-sections -fdata-sections)
target_link_options(vorla-flags INTERFACE -Wl,--gc-sections -Wl,--as-needed)
# It loads the system's, also where LD_LIBRARY_PATH names a folder with older ones: DT_RPATH comes
# before that variable, the newer DT_RUNPATH doesn't.
target_link_options(vorla-flags INTERFACE
  -Wl,--disable-new-dtags,-rpath,/usr/lib/${CMAKE_LIBRARY_ARCHITECTURE})
target_link_libraries(vorla-flags INTERFACE Threads::Threads)
if(VORLA_SANITIZE)
  target_compile_options(vorla-flags INTERFACE
    -fsanitize=${VORLA_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(vorla-flags INTERFACE -fsanitize=${VORLA_SANITIZE})
  if(VORLA_SANITIZE MATCHES thread)
    target_compile_options(vorla-flags INTERFACE -Wno-tsan)
    # After fork() alone its locks are free in the child.
    target_compile_definitions(vorla-flags INTERFACE _Fork=fork)
  endif()
else()
  # The protection that Debian gives its own programs. The sanitizers have better.
  target_compile_options(vorla-flags INTERFACE -fstack-protector-strong -U_FORTIFY_SOURCE -D_FORTIFY_SOURCE=2)
  target_link_options(vorla-flags INTERFACE -Wl,-z,relro -Wl,-z,now)
endif()

# Programs find each other beside themselves.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)

# Makes a folder below src/ a static library, from the files that lie directly in it:
#
#   outlet_test.cpp           the unit test log/outlet, a program of its own
#   harlen_pac_program.cpp    the program bin/harlen-pac, for the tests here and further down
#   outlet.cpp and others     the library
#
#   vorla_folder(log
#     USES host ...             folders further up in src/CMakeLists.txt
#     LIBRARIES ZLIB::ZLIB ...  others' libraries
#     TEST_LIBRARIES ...)       only for the tests
#
# With Qt among the libraries, headers and sources may hold classes with Q_OBJECT.
#
# Headers are included as "log/outlet.h". The compiler sees those of the folder itself and of the
# folders that USES names, and theirs, so that a dependency in the wrong direction doesn't build.
function(vorla_folder folder)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;LIBRARIES;TEST_LIBRARIES")
  if(arg_UNPARSED_ARGUMENTS)
    message(FATAL_ERROR "vorla_folder(${folder}): what is ${arg_UNPARSED_ARGUMENTS}?")
  endif()
  string(REPLACE "/" "-" name ${folder})
  set(library vorla-${name})

  set(definitions)
  if(arg_LIBRARIES MATCHES "Qt5::")
    set(CMAKE_AUTOMOC ON)
    set(definitions QT_NO_KEYWORDS)  # `signals` and `emit` are names of ours
  endif()

  set(used)
  foreach(other IN LISTS arg_USES)
    string(REPLACE "/" "-" other_library vorla-${other})
    if(NOT TARGET ${other_library})
      message(FATAL_ERROR "src/${folder} may not use ${other}: it doesn't stand above it")
    endif()
    list(APPEND used ${other_library})
  endforeach()

  # The headers one by one, as folders that stand further down may lie in this one.
  set(includes ${PROJECT_BINARY_DIR}/include/${library})
  file(REMOVE_RECURSE ${includes})
  file(MAKE_DIRECTORY ${includes}/${folder})
  file(GLOB headers CONFIGURE_DEPENDS ${folder}/*.h ${folder}/*.inc)
  foreach(header IN LISTS headers)
    get_filename_component(header_name ${header} NAME)
    file(CREATE_LINK ${header} ${includes}/${folder}/${header_name} SYMBOLIC)
  endforeach()

  file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
  set(tests ${sources})
  set(programs ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER programs INCLUDE REGEX "_program\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_(test|program)\\.cpp$")

  if(sources)
    add_library(${library} STATIC ${sources} ${headers})
    set(scope PUBLIC)
  else()
    add_library(${library} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${library} ${scope} ${includes})
  target_compile_definitions(${library} ${scope} ${definitions})
  target_link_libraries(${library} ${scope} vorla-flags ${used} ${arg_LIBRARIES})

  # `cmake --build build/dev --target test-log` builds a folder with its tests.
  add_custom_target(test-${name})
  add_dependencies(test-${name} ${library})

  foreach(source IN LISTS programs)
    get_filename_component(program ${source} NAME)
    string(REGEX REPLACE "_program\\.cpp$" "" program ${program})
    string(REPLACE "_" "-" program ${program})
    add_executable(${program} ${source})
    target_link_libraries(${program} PRIVATE ${library})
    set_property(GLOBAL APPEND PROPERTY VORLA_PROGRAMS ${program})
  endforeach()
  get_property(programs GLOBAL PROPERTY VORLA_PROGRAMS)

  foreach(source IN LISTS tests)
    get_filename_component(test ${source} NAME)
    string(REGEX REPLACE "_test\\.cpp$" "" test ${test})
    set(target ${name}-${test}-test)
    add_executable(${target} ${source})
    target_link_libraries(${target} PRIVATE ${library} ${arg_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
    # Optimising them takes half the time of their build, and wins nothing.
    target_compile_options(${target} PRIVATE $<$<CONFIG:Debug>:-O0>)
    if(programs)
      add_dependencies(${target} ${programs})
    endif()
    add_dependencies(test-${name} ${target})

    # A test that forgets to make a root of its own must not touch the machine's.
    set(root ${PROJECT_BINARY_DIR}/roots/${folder}/${test})
    add_test(NAME ${folder}/${test} COMMAND ${target})
    set_tests_properties(${folder}/${test} PROPERTIES
      LABELS ${folder}
      TIMEOUT 300
      ENVIRONMENT "HARLEN_HOST_ROOT=${root};QT_QPA_PLATFORM=offscreen;VORLA_PROGRAMS=${CMAKE_RUNTIME_OUTPUT_DIRECTORY};VORLA_SOURCE=${PROJECT_SOURCE_DIR};TSAN_OPTIONS=halt_on_error=1 second_deadlock_stack=1 suppressions='${PROJECT_SOURCE_DIR}/cmake/tsan-suppressions.txt';UBSAN_OPTIONS=print_stacktrace=1")
  endforeach()
endfunction()
