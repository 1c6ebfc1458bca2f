# The build version names the commit. Configuring again after each keeps it true.
execute_process(
  COMMAND git rev-parse --short=12 HEAD
  WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
  OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
set(head_log ${PROJECT_SOURCE_DIR}/.git/logs/HEAD)
if(EXISTS ${head_log})
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${head_log})
endif()
string(STRIP "${PROJECT_VERSION} ${commit}" version)
set_source_files_properties(platform/environment.cpp PROPERTIES
  COMPILE_DEFINITIONS "VORLA_BUILD_VERSION=\"${version}\"")
