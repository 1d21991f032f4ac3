// How native code declares a class. ext/hash/hash_context.cpp and tests/modules/greeter.cpp are whole examples.
//
// A class whose objects carry data of their own has a record, with the object's header as its last field. A new record
// is all zeros, but for fields with an initializer. The class's hooks follow from the members that the record has:
//
//     struct box {
//         vval content;
//         void release() { vval_release(&content); }
//         void copy_from(const box& other) { vval_copy(&content, &other.content); }
//         void list_cells(vorn_cell_list& cells) { cells.add(content); }
//         vorn_object std;
//     };
//
//     void fn_put(vorn_execute_data* frame, vval* return_value) {
//         box* self;
//         vval* value;
//         if (!read_args(frame, this_record(self), value)) return;
//         …
//     }
//     constexpr vorn_function_entry methods[] = {function<"put($value)">(fn_put), function_table_end};
//
//     box_class = vorn_native_class<box>::declare({.name = "Box", .methods = methods});
//
// void init()                        runs when the object has been made, with or without a constructor to follow. The
//                                    place to look for overrides: std.ce is set.
// void release()                     gives up what the record holds. The object may never have been constructed. In a
//                                    collection and at the end of a request, other objects may have been released
//                                    before: let go of them, but don't look into their records.
// void copy_from(const Record&)      fills a clone, after init() and before __clone. Without it there are no clones.
// void list_cells(vorn_cell_list&)   shows the cycle collector each value that the record holds, once for each holder.
//                                    It must not change anything or run script code.
// void debug_info(vorn_debug_view&)  adds to the properties that var_dump and print_r show.
// bool is_built() const              says whether the constructor has run, for this_record and vorn_this.
// void complain_unbuilt()            reports that it hasn't; without this member an Error is thrown.
//
// Other operations (elements, counting, comparison) are set in the table of handlers after declare(). A subclass that
// has the same record and handlers, and a class without a record, is declared with vorn_declare_class.
#pragma once

#include <initializer_list>
#include <new>
#include <span>
#include <string_view>

#include "Vorn/runtime/vorn_api.h"
#include "Vorn/runtime/vorn_constants.h"
#include "vorn_exceptions.h"
#include "vorn_interfaces.h"

// A declared property: {"name", ""}, {"count", 0, VORN_FN_PROTECTED}.
struct vorn_property_entry {
    const char* name;
    vorn_literal value = nullptr;
    uint32_t flags = VORN_FN_PUBLIC;
};

struct vorn_class_description {
    std::string_view name;
    const vorn_function_entry* methods;
    vorn_class_entry* parent;
    std::initializer_list<vorn_class_entry*> interfaces; // those that the parent doesn't have already
    uint32_t flags; // VORN_CLASS_FINAL, VORN_CLASS_EXPLICIT_ABSTRACT or VORN_CLASS_INTERFACE
    std::span<const vorn_constant_entry> constants;
    std::span<const vorn_property_entry> properties;
    bool serializable = true; // if not, serialize and unserialize throw
    // How foreach walks the objects, if not through the methods of Iterator or IteratorAggregate.
    vorn_iterator* (*get_iterator)(vorn_class_entry* ce, vval* object, int by_reference);
};

// Registers a class or an interface for the module that is starting. The class table owns the result.
vorn_class_entry* vorn_declare_class(const vorn_class_description& description);

// What an object holds, as the cycle collector is told. Null pointers and values without a count are passed over.
struct vorn_cell_list {
    void add(const vval& cell);
    void add(std::span<const vval> cells);
    void add(vorn_object* object);
    void add(vorn_array* array);       // one that the record holds by its count, as a cell would
    void add(vorn_iterator* iterator); // one that the record got from a class's get_iterator hook
};

// The table that a dump shows: the object's properties, and what is added here. It takes over the added values.
struct vorn_debug_view {
    vval table;

    void add(std::string_view name, vval value);
    void add_private(const vorn_class_entry* owner, std::string_view name, vval value);
};

// The parts of the hooks below that are the same for all records.
vorn_array* vorn_native_cells(vorn_object* object, void (*list)(vorn_object*, vorn_cell_list&), vval** cells,
                              int* count);
vorn_debug_view vorn_debug_view_of(vorn_object* object);
void vorn_complain_unbuilt(const vorn_object* object);

// Hidden, since another shared object's record may bear the same name: a process has only one copy of a visible one.
template <class Record> [[gnu::visibility("hidden")]] inline vorn_object_handlers vorn_handlers_of;

// The table of handlers may be named where other files need it, or where one record serves classes that differ.
template <class Record, vorn_object_handlers& Handlers = vorn_handlers_of<Record>> struct vorn_native_class {
    static_assert(offsetof(Record, std) + sizeof(vorn_object) == sizeof(Record), "`vorn_object std` comes last");
    static_assert(std::is_trivially_destructible_v<Record>, "no destructor is called: release() does its work");

    static constexpr vorn_object_handlers& handlers = Handlers;

    // Registers the class and fills the table of handlers anew. The class table owns the result.
    static vorn_class_entry* declare(const vorn_class_description& description) {
        handlers = std_object_handlers;
        handlers.offset = offsetof(Record, std);
        handlers.get_gc = get_gc;
        handlers.clone_obj = nullptr;
        if constexpr (requires(Record record) { record.release(); }) handlers.free_object = free_object;
        if constexpr (requires(Record record) { record.copy_from(record); }) handlers.clone_obj = clone;
        if constexpr (requires(Record record, vorn_debug_view view) { record.debug_info(view); })
            handlers.get_debug_info = get_debug_info;
        vorn_class_entry* ce = vorn_declare_class(description);
        ce->create_object = create;
        return ce;
    }

    // Whether an object has this record. False for null.
    static bool owns(const vorn_object* object) { return object && object->handlers == &handlers; }

private:
    static vorn_object* create(vorn_class_entry* ce) {
        auto* record = new (_emalloc(sizeof(Record) + vorn_object_slots_size(ce))) Record{};
        vorn_object* object = &record->std;
        // The object is whole when the store gets it, since a fatal error at the next allocation leaves it there.
        object->handlers = &handlers;
        vorn_copy_default_properties(object, ce);
        vorn_object_std_init(object, ce);
        if constexpr (requires { record->init(); }) record->init();
        return object;
    }

    static void free_object(vorn_object* object) {
        vorn_native<Record>(object)->release();
        vorn_object_std_dtor(object);
    }

    static vorn_object* clone(vval* original) {
        vorn_object *from = original->obj, *to = create(from->ce);
        vorn_native<Record>(to)->copy_from(*vorn_native<Record>(from));
        vorn_objects_clone_members(to, from);
        return to;
    }

    static vorn_array* get_gc(vval* value, vval** cells, int* count) {
        auto list = [](vorn_object* object, vorn_cell_list& list) {
            if constexpr (requires(Record record) { record.list_cells(list); })
                vorn_native<Record>(object)->list_cells(list);
        };
        return vorn_native_cells(value->obj, list, cells, count);
    }

    static vorn_array* get_debug_info(vval* object, int* is_temporary) {
        vorn_debug_view view = vorn_debug_view_of(object->obj);
        vorn_native<Record>(object->obj)->debug_info(view);
        *is_temporary = 1;
        return view.table.arr;
    }
};

// Makes an object of a class that has this record, without calling a constructor. The cell owns it. Null with an
// exception pending when the class can have no objects.
template <class Record> inline Record* vorn_new_native(vval* cell, vorn_class_entry* ce) {
    return object_init_ex(cell, ce) == SUCCESS ? vorn_native<Record>(cell->obj) : nullptr;
}

// The record of an object, or null after a complaint when its constructor never ran.
template <class Record> inline Record* vorn_built(vorn_object* object) {
    Record* record = vorn_native<Record>(object);
    if constexpr (requires { record->is_built(); }) {
        if (VORN_UNLIKELY(!record->is_built())) {
            if constexpr (requires { record->complain_unbuilt(); }) record->complain_unbuilt();
            else vorn_complain_unbuilt(object);
            return nullptr;
        }
    }
    return record;
}

// The same for the object of the running method, and the form without the check for constructors.
template <class Record> inline Record* vorn_this(vorn_execute_data* frame) {
    return vorn_built<Record>(frame->This.obj);
}
template <class Record> inline Record* vorn_unchecked_this(vorn_execute_data* frame) {
    return vorn_native<Record>(frame->This.obj);
}

// A mark for read_args that takes no argument: the variable gets vorn_this once all arguments are read.
template <class Record> struct vorn_this_parameter {
    Record*& to;
    VORN_INLINE bool take_from(vorn_execute_data* frame) const { return (to = vorn_this<Record>(frame)); }
};
template <class Record> VORN_INLINE vorn_this_parameter<Record> this_record(Record*& record) { return {record}; }

// Runs the body with warnings thrown as exceptions of this class (null: Exception), and gives what the body gives.
template <class Body> inline auto vorn_with_warnings_thrown(vorn_class_entry* exception_class, Body body) {
    vorn_error_handling before;
    vorn_replace_error_handling(EH_THROW, exception_class, &before);
    if constexpr (std::is_void_v<decltype(body())>) {
        body();
        vorn_restore_error_handling(&before);
    } else {
        auto result = body();
        vorn_restore_error_handling(&before);
        return result;
    }
}

// A method that a script's subclass has put in the place of a native one. A record keeps one for each method that its
// handlers must respect, finds it in init(), and calls it where it is set.
struct vorn_override {
    vorn_function* method; // null: the class has the native method

    void find(const vorn_class_entry* ce, std::string_view lower_case_name) {
        if (ce->type == VORN_USER_CLASS) look_up(ce, lower_case_name);
    }
    explicit operator bool() const { return method; }

    // Calls it; the arguments stay the caller's, who owns the result (never a reference) unless the cell is null. False
    // when it threw: the result is undefined then.
    bool call(vorn_object* object, vval* result, std::span<vval> arguments) const;
    template <std::same_as<vval>... Value> bool call(vorn_object* object, vval* result, const Value&... values) const {
        vval list[sizeof...(values) + 1] = {values...};
        return call(object, result, std::span(list, sizeof...(values)));
    }

private:
    void look_up(const vorn_class_entry* ce, std::string_view name);
};

// What foreach drives over a native object. Derive the cursor from this and give it
//   bool valid(), vval* current(), void next(), void rewind()    current() stays the cursor's; null after an exception
//   void key(vval* key)                                          if the keys are not 0, 1, 2 …
//   void init(), void release()                                  if it holds more than the object and `value`
// The cell `value` is there for an element that is made on the way; vorn_user_it_invalidate_current(&it) empties it.
// The other vorn_user_it_… functions call the object's own methods, for subclasses that override them.
template <class Record> struct vorn_native_cursor : vorn_user_iterator {
    Record& record() { return *vorn_native<Record>(it.data.obj); }
};

// Builds the engine's table of iterator functions from the members that the cursor has.
template <class Cursor> constexpr vorn_iterator_funcs vorn_make_cursor_funcs() {
    constexpr auto of = [](vorn_iterator* it) {
        return static_cast<Cursor*>(reinterpret_cast<vorn_user_iterator*>(it));
    };
    using cursor_of = decltype(of);
    vorn_iterator_funcs funcs = {
        .dtor =
            [](vorn_iterator* it) {
                if constexpr (requires(Cursor cursor) { cursor.release(); }) cursor_of{}(it)->release();
                vorn_user_it_invalidate_current(it);
                vval_release(&it->data);
            },
        .valid = [](vorn_iterator* it) { return cursor_of{}(it)->valid() ? SUCCESS : FAILURE; },
        .get_current_data = [](vorn_iterator* it) -> vval* { return cursor_of{}(it)->current(); },
        .move_forward = [](vorn_iterator* it) { cursor_of{}(it)->next(); },
        .rewind = [](vorn_iterator* it) { cursor_of{}(it)->rewind(); },
        .invalidate_current = vorn_user_it_invalidate_current,
    };
    if constexpr (requires(Cursor cursor, vval key) { cursor.key(&key); })
        funcs.get_current_key = [](vorn_iterator* it, vval* key) { cursor_of{}(it)->key(key); };
    return funcs;
}
template <class Cursor>
[[gnu::visibility("hidden")]] inline constexpr vorn_iterator_funcs vorn_cursor_funcs = vorn_make_cursor_funcs<Cursor>();

// A new cursor that holds the object. The caller owns it and ends it with vorn_iterator_dtor.
template <class Cursor> inline vorn_iterator* vorn_new_cursor(vval* object) {
    auto* cursor = new (emalloc<Cursor>()) Cursor{};
    cursor->it.funcs = &vorn_cursor_funcs<Cursor>;
    cursor->ce = object->obj->ce;
    vval_copy(&cursor->it.data, object);
    vorn_iterator_init(&cursor->it);
    if constexpr (requires { cursor->init(); }) cursor->init();
    return &cursor->it;
}

// The hook for a class's description, `.get_iterator = vorn_iterate_with<my_cursor>`. It refuses foreach by reference.
template <class Cursor> inline vorn_iterator* vorn_iterate_with(vorn_class_entry*, vval* object, int by_reference) {
    if (!by_reference) return vorn_new_cursor<Cursor>(object);
    vorn_throw_error(nullptr, "An iterator cannot be used with foreach by reference");
    return nullptr;
}
