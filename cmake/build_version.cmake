# What a build calls itself: the project's version, its commit and the day of that. Agents take one
# that is called like theirs for the same, so the moment stands for the commit where git knows none.
#
# A release is configured again after each commit to keep that true. Other builds don't, as
# everything would be linked anew with every commit.
set(git git -c safe.directory=*)  # whoever has checked the sources out
execute_process(
  COMMAND ${git} log -1 --abbrev=12 "--format=%h %cs"
  WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
  OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT commit)
  string(TIMESTAMP commit "%Y%m%d%H%M%S %Y-%m-%d" UTC)
endif()
string(REPLACE " " ";" commit ${commit})
list(GET commit 0 build_revision)
list(GET commit 1 build_date)
configure_file(${PROJECT_SOURCE_DIR}/deploy/build.in ${PROJECT_BINARY_DIR}/deploy/build @ONLY)

set(version ${PROJECT_VERSION})
if(CMAKE_BUILD_TYPE STREQUAL Release)
  string(APPEND version " ${build_revision}")
  execute_process(
    COMMAND ${git} rev-parse --path-format=absolute --git-path logs/HEAD
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    OUTPUT_VARIABLE head_log OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
  if(EXISTS "${head_log}")
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${head_log})
  endif()
endif()
set_source_files_properties(platform/environment.cpp PROPERTIES
  COMPILE_DEFINITIONS "VORLA_BUILD_VERSION=\"${version}\"")
