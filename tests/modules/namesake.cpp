// A module whose records bear the names of the greeter's, and are others.
#include "Vorn/objects/vorn_native_class.h"
#include "Vorn/runtime/vorn.h"

// Registers a class Pages that can be iterated: its cursor counts page from 0 up to the record's
// pages and yields that total at each step, so a record with the default 3 gives 3, 3, 3.
struct guestbook {
    int64_t pages = 3;

    // A copy gets one page more than its source, so a copy of a fresh record holds 4 and the two
    // can be told apart.
    void copy_from(const guestbook& other) { pages = other.pages + 1; }
    vorn_object std;
};

struct guest_cursor : vorn_native_cursor<guestbook> {
    int64_t page;

    bool valid() { return page < record().pages; }
    vval* current() {
        value.set_long(record().pages);
        return &value;
    }
    void next() { ++page; }
    void rewind() { page = 0; }
};

extern "C" vorn_module_entry* get_module() {
    static vorn_module_entry module = {
        .api_number = VORN_MODULE_API_NO,
        .name = "Namesake",
        .module_startup =
            [](int, int) {
                vorn_native_class<guestbook>::declare({.name = "Pages",
                                                       .interfaces = {vorn_ce_traversable},
                                                       .get_iterator = vorn_iterate_with<guest_cursor>});
                return int{SUCCESS};
            },
        .build_id = VORN_BUILD_ID,
    };
    return &module;
}
