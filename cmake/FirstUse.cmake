# Large libraries are loaded when a request first calls them, since as a CGI program Kiv starts for every request.
#
#   kiv_room(ext-NAME ON_FIRST_USE libNAME.so.1 ... [FUNCTION_POINTERS variable ...])
#
# The room's code calls the libraries as if they were linked. Its objects are joined into one, together with a jump stub
# for each name that they leave undefined and the libraries define. The stubs are local to that object, so neither
# extensions nor other rooms see them, and no archive can stand in for the system's library. The first call through any
# stub loads all the room's libraries: see main/kiv_libraries.h.
#
# A library's variables cannot be reached that way, and using one fails the build. Those that only hold a function to
# call (xmlFree) can be named in FUNCTION_POINTERS, and are read-only then.

# Makes the target NAME-joined, which is linked in place of the object library NAME.
function(kiv_on_first_use name libraries function_pointers)
  foreach(library IN LISTS libraries)
    execute_process(COMMAND ${CMAKE_C_COMPILER} -print-file-name=${library}
      OUTPUT_VARIABLE path OUTPUT_STRIP_TRAILING_WHITESPACE)
    if(NOT IS_ABSOLUTE ${path})
      message(FATAL_ERROR "${name} needs ${library}, which is not installed: run ./dev setup")
    endif()
    list(APPEND paths ${path})
  endforeach()
  list(JOIN paths " " path_words)
  list(JOIN function_pointers " " pointer_words)

  target_compile_options(${name} PRIVATE -fno-lto) # else the linker compiles the room anew, without the stubs
  set(script ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/join_with_stubs)
  set(joined ${CMAKE_CURRENT_BINARY_DIR}/${name}-joined.o)
  add_custom_command(OUTPUT ${joined} DEPENDS ${name} $<TARGET_OBJECTS:${name}> ${script} ${script}.S
    COMMAND ${script} ${joined} ${CMAKE_C_COMPILER} "${path_words}" " ${pointer_words}" $<TARGET_OBJECTS:${name}>
    COMMAND_EXPAND_LISTS VERBATIM)
  add_custom_target(${name}-stubs DEPENDS ${joined})
  add_library(${name}-joined OBJECT IMPORTED GLOBAL)
  set_target_properties(${name}-joined PROPERTIES IMPORTED_OBJECTS ${joined})
  add_dependencies(${name}-joined ${name}-stubs) # make doesn't see how a file of another folder comes about
endfunction()
