# A release names the commit that it was built from, and is configured again after each to keep that
# true. Other builds don't, as everything would be linked anew with every commit.
set(version ${PROJECT_VERSION})
if(CMAKE_BUILD_TYPE STREQUAL Release)
  execute_process(
    COMMAND git rev-parse --short=12 HEAD
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
  string(APPEND version " ${commit}")
  set(head_log ${PROJECT_SOURCE_DIR}/.git/logs/HEAD)
  if(EXISTS ${head_log})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${head_log})
  endif()
endif()
string(STRIP "${version}" version)
set_source_files_properties(platform/environment.cpp PROPERTIES
  COMPILE_DEFINITIONS "VORLA_BUILD_VERSION=\"${version}\"")
