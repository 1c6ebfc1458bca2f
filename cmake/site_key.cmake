# Who may sign the settings of a site. A developer's build makes keys of its own: sign with
# keys/site.key in the build directory.
set(VORLA_SITE_KEY "" CACHE FILEPATH "Public key (PEM) that site settings are signed for")
set(site_key ${VORLA_SITE_KEY})
if(NOT site_key)
  set(site_key ${PROJECT_BINARY_DIR}/keys/site.pem)
  if(NOT EXISTS ${site_key})
    execute_process(
      COMMAND ${PROJECT_SOURCE_DIR}/tools/vorla-sign keys ${PROJECT_BINARY_DIR}/keys
      COMMAND_ERROR_IS_FATAL ANY)
  endif()
endif()
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${site_key})
file(READ ${site_key} site_key)
string(REGEX REPLACE "-----[A-Z ]+-----|\n" "" site_key "${site_key}")
set_source_files_properties(config/site_settings.cpp PROPERTIES
  COMPILE_DEFINITIONS "VORLA_SITE_KEY=\"${site_key}\"")
