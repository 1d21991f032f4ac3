// Native functions that run with every tick of the machine.
#include "kiv.h"

namespace {

struct kiv_tick_entry {
    kiv_tick_function function;
    void* argument;
};

} // namespace

extern "C" {

void kiv_startup_ticks() { vorn_llist_init(&core_globals.tick_functions, sizeof(kiv_tick_entry), nullptr, true); }
void kiv_deactivate_ticks() { vorn_llist_clean(&core_globals.tick_functions); }
void kiv_shutdown_ticks() { vorn_llist_destroy(&core_globals.tick_functions); }

void kiv_add_tick_function(kiv_tick_function function, void* argument) {
    kiv_tick_entry entry{function, argument};
    vorn_llist_add_element(&core_globals.tick_functions, &entry);
}

void kiv_remove_tick_function(kiv_tick_function function, void* argument) {
    kiv_tick_entry wanted{function, argument};
    vorn_llist_del_element(&core_globals.tick_functions, &wanted, [](void* entry, void* wanted) -> int {
        return std::memcmp(entry, wanted, sizeof(kiv_tick_entry)) == 0;
    });
}

void kiv_run_ticks(int count) {
    for (vorn_llist_element* e = core_globals.tick_functions.head; e;) {
        auto entry = *reinterpret_cast<kiv_tick_entry*>(e->data);
        e = e->next; // it may remove itself
        entry.function(count, entry.argument);
    }
}
}
