# Runs in ctest, and every test inherits it: tests see the same surroundings wherever they run, and
# neither open windows on a developer's desktop nor record it.
set(ENV{TZ} UTC)
set(ENV{PULSE_SERVER} unix:/dev/null)
foreach(name DISPLAY WAYLAND_DISPLAY VERSION http_proxy https_proxy all_proxy no_proxy
        QT_DEVICE_PIXEL_RATIO QT_FONT_DPI QT_QPA_PLATFORMTHEME QT_SCALE_FACTOR
        QT_SCREEN_SCALE_FACTORS)
  string(TOUPPER ${name} capitals)
  unset(ENV{${name}})
  unset(ENV{${capitals}})
endforeach()

# Hardened machines start no programs from there, and tests make some.
execute_process(COMMAND findmnt -n -o OPTIONS -T /tmp OUTPUT_VARIABLE options)
if(options MATCHES noexec)
  set(ENV{TMPDIR} /var/tmp)
endif()

# What another user's tests have left below the build's folder isn't safe for this one's.
execute_process(COMMAND sh -c "find roots ! -user $(id -u) -delete" ERROR_QUIET)
