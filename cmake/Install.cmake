# `cmake --install build/release` puts things where the program itself looks for them.
if(CMAKE_INSTALL_PREFIX_INITIALIZED_TO_DEFAULT)
  set(CMAKE_INSTALL_PREFIX /usr CACHE PATH "Where the program is installed" FORCE)
endif()

# Configuration and sessions lie in /etc and /var. Another prefix than /usr gets them below itself.
install(CODE [[
  string(REGEX REPLACE "^/usr$" "" top "${CMAKE_INSTALL_PREFIX}")
  set(folders bin include lib/kiv/20180731 share/doc share/man/man1)
  list(TRANSFORM folders PREPEND "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/")
  # Whatever umask root has, other accounts must get in: Kiv passes over a configuration that it can't read.
  execute_process(COMMAND sh -c "umask 022 && mkdir -p \"$@\"" sh ${folders}
    "$ENV{DESTDIR}${top}/etc/kiv/7.3/cgi/conf.d" "$ENV{DESTDIR}${top}/var/lib/kiv" COMMAND_ERROR_IS_FATAL ANY)
  execute_process(COMMAND mkdir -p -m 1733 "$ENV{DESTDIR}${top}/var/lib/kiv/sessions" COMMAND_ERROR_IS_FATAL ANY)
]])

# A module is compiled with -I PREFIX/include/kiv alone: the headers lie there as they do here.
file(GLOB headers CONFIGURE_DEPENDS Vorn/*/vorn*.h main/[!.]*.h main/streams/[!.]*.h ext/*/kiv_*.h ext/standard/[!.]*.h
  ext/standard/*/[!.]*.h ext/hash/[!.]*.h ext/date/lib/datelib.h ext/skl/classes.inc ext/skl/files/fs_object.h)
# How the compiler writes code, and the numbers inside hash algorithms, are of no use to a module.
list(FILTER headers EXCLUDE REGEX "/(vorn_gen(_[a-z]+)?|derived_tables|snefru_boxes)\\.h$")
list(REMOVE_DUPLICATES headers)
foreach(header IN LISTS headers)
  cmake_path(RELATIVE_PATH header BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE name)
  cmake_path(GET name PARENT_PATH folder)
  install(FILES ${header} DESTINATION include/kiv/${folder} COMPONENT headers)
  list(APPEND KIV_INSTALLED_HEADERS include/kiv/${name})
endforeach()
set(KIV_HEADERS ${headers})
install(CODE [[
  # CMake makes folders with root's umask.
  execute_process(COMMAND chmod -R a+rX "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/include/kiv" COMMAND_ERROR_IS_FATAL ANY)
]] COMPONENT headers)

install(FILES cgi/kiv-cgi.1 DESTINATION share/man/man1)
install(DIRECTORY docs/ DESTINATION share/doc/kiv FILES_MATCHING PATTERN *.md)

install(CODE "set(sample_configuration \"${CMAKE_SOURCE_DIR}/cgi/kiv.ini\")")
install(CODE [[
  if(NOT EXISTS "$ENV{DESTDIR}${top}/etc/kiv/7.3/cgi/kiv.ini")
    file(INSTALL ${sample_configuration} DESTINATION "${top}/etc/kiv/7.3/cgi")
  endif()
]])

# Deferred, so that these are the last lines of the installation.
cmake_language(DEFER CALL install CODE [[
  if(top)
    cmake_path(ABSOLUTE_PATH top)
    string(REPLACE " " "\\ " top "${top}")
    message("Kiv and its service look only in /etc, /var/lib, /usr/lib and /usr/bin. So they need these links:\n"
      "  ln -s ${top}/etc/kiv /etc\n  ln -s ${top}/var/lib/kiv /var/lib\n  ln -s ${top}/lib/kiv /usr/lib\n"
      "  ln -s ${top}/bin/kiv-cgi /usr/bin")
  endif()
]])
