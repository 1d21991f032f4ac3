# `cmake --install build/release` puts things where the program itself looks for them.
if(CMAKE_INSTALL_PREFIX_INITIALIZED_TO_DEFAULT)
  set(CMAKE_INSTALL_PREFIX /usr CACHE PATH "Where the program is installed" FORCE)
endif()

# A module is compiled with -I PREFIX/include/kiv alone: the headers lie there as they do here.
file(GLOB headers CONFIGURE_DEPENDS Vorn/*/vorn*.h main/*.h main/streams/*.h ext/*/kiv_*.h ext/standard/*.h
  ext/standard/*/*.h ext/hash/*.h ext/date/lib/datelib.h ext/skl/classes.inc ext/skl/files/fs_object.h)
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

install(FILES cgi/kiv-cgi.1 DESTINATION share/man/man1)
install(DIRECTORY docs/ DESTINATION share/doc/kiv FILES_MATCHING PATTERN *.md)

# Configuration and sessions lie in /etc and /var. Another prefix than /usr gets them below itself, where the program
# finds them only when it is told.
install(CODE "set(sample_configuration ${CMAKE_SOURCE_DIR}/cgi/kiv.ini)")
install(CODE [[
  string(REGEX REPLACE "^/usr$" "" top "${CMAKE_INSTALL_PREFIX}")
  # Whatever umask root has, the pages' account must get in: Kiv passes over a configuration that it can't read.
  execute_process(COMMAND sh -c "umask 022 && mkdir -p \"$@\"" sh "$ENV{DESTDIR}${top}/etc/kiv/7.3/cgi/conf.d"
    "$ENV{DESTDIR}${top}/var/lib/kiv/sessions" "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/lib/kiv/20180731"
    COMMAND_ERROR_IS_FATAL ANY)
  execute_process(COMMAND chmod 1733 "$ENV{DESTDIR}${top}/var/lib/kiv/sessions" COMMAND_ERROR_IS_FATAL ANY)
  if(NOT EXISTS "$ENV{DESTDIR}${top}/etc/kiv/7.3/cgi/kiv.ini")
    file(INSTALL ${sample_configuration} DESTINATION "${top}/etc/kiv/7.3/cgi")
  endif()
]])
