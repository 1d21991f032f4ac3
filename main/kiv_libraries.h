// Large libraries of the system, which are loaded when a room first calls them: see cmake/FirstUse.cmake. A library is
// named as it is there ("libxml2.so.2"), by a string that lives as long as the process, and is never unloaded.
#pragma once

extern "C" {

// Whether anything has called the library in this process. Hooks that run for every request ask before they call it.
bool kiv_library_is_loaded(const char* library);

// Has `prepare` run once: when the library has been loaded, before the call that needed it goes on, or now if it is
// loaded already. It may call the library, and must neither report nor allocate request memory.
void kiv_library_when_loaded(const char* library, void (*prepare)());

// An extension calls the libraries that it links without asking. This counts those that something waits for as loaded,
// if they are in the process by now, and so runs what prepares them.
void kiv_adopt_libraries();

// For the jump stubs: loads the libraries, stores the address of each name in its slot, and makes the slots read-only.
// Both lists are strings one after the other, ended by an empty one. A library or a name that is missing is a fatal
// error, which leaves all slots null.
void kiv_bind_libraries(const char* libraries, const char* names, void** slots);
}
