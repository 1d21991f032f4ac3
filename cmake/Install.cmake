# `cmake --install build/release` puts things where the program itself looks for them.
if(CMAKE_INSTALL_PREFIX_INITIALIZED_TO_DEFAULT)
  set(CMAKE_INSTALL_PREFIX /usr CACHE PATH "Where the program is installed" FORCE)
endif()

# A module is compiled with -I PREFIX/include/kiv alone: the headers of engine and host lie side by side there, those of
# other modules in ext/NAME/.
file(GLOB headers CONFIGURE_DEPENDS Vorn/*/vorn*.h main/kiv*.h main/zovu.h main/streams/kiv_streams.h ext/standard/*.h
  ext/*/kiv_*.h ext/date/lib/datelib.h)
list(FILTER headers EXCLUDE REGEX /vorn_gen) # how the compiler writes code
list(REMOVE_DUPLICATES headers)
foreach(header IN LISTS headers)
  cmake_path(RELATIVE_PATH header BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE name)
  if(NOT name MATCHES "^ext/")
    cmake_path(GET name FILENAME name)
  endif()
  cmake_path(GET name PARENT_PATH folder)
  install(FILES ${header} DESTINATION include/kiv/${folder} COMPONENT headers)
  list(APPEND KIV_INSTALLED_HEADERS include/kiv/${name})
endforeach()
set(KIV_HEADERS ${headers})
