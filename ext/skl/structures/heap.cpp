// SklHeap with SklMinHeap and SklMaxHeap, and SklPriorityQueue, whose elements are a priority with data beside it.
//
// Scripts see the order of equal elements and the calls of their compare(), so the steps of sifting are as they are.
#include "Vorn/base/vorn_undo.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/skl/container.h"
#include "ext/skl/skl_module.h"

namespace {

enum : int32_t { EXTR_DATA = 1, EXTR_PRIORITY = 2, EXTR_BOTH = 3 };

// The first cell of an element is what is compared.
template <size_t Cells> struct heap_element {
    vval cells[Cells];

    void release() {
        for (vval& cell : cells) vval_release(&cell);
    }
};

// What a script gets of an element. The caller owns it; it is undefined after a report.
vval pick(const heap_element<1>& element, int32_t) { return skl_copy_of(element.cells[0]); }
vval pick(const heap_element<2>& element, int32_t flags) {
    vval picked{};
    if (flags == EXTR_BOTH) {
        array_init(&picked);
        vval priority = skl_copy_of(element.cells[0]), data = skl_copy_of(element.cells[1]);
        add_assoc_vval(&picked, "data", &data);
        add_assoc_vval(&picked, "priority", &priority);
    } else if (flags) {
        picked = skl_copy_of(element.cells[flags == EXTR_DATA]);
    } else {
        vorn_error(E_RECOVERABLE_ERROR, "Unable to extract from the PriorityQueue node");
    }
    return picked;
}

bool refuse(const char* message) {
    vorn_throw_exception(skl_ce_RuntimeException, message, 0);
    return false;
}

int64_t compare_values(vval a, vval b) {
    vval order;
    return !executor_globals.exception && compare_function(&order, &a, &b) == SUCCESS ? order.num : 0;
}

template <class Heap> struct subclass_cursor;

template <size_t Cells> struct skl_heap_object {
    using element = heap_element<Cells>;
    static constexpr bool is_queue = Cells == 2;

    // The children of element i are 2i + 1 and 2i + 2. Sifting swaps elements, so that each of them is in the array
    // whenever a comparison runs script code.
    element* elements;
    int64_t count;
    int64_t capacity;
    int64_t served = -1; // where the element stands that foreach or current() gave last; −1 when it has gone
    int32_t flags = is_queue ? EXTR_DATA : 0;
    bool smallest_first;
    bool corrupted; // a comparison did not return
    bool sifting;
    bool fetching; // foreach is calling the object's current()
    bool stepping; // foreach is calling the object's next()
    vorn_override compare_method;
    vorn_override count_method;

    std::span<element> all() const { return {elements, static_cast<size_t>(count)}; }

    void init() {
        smallest_first = instanceof_function(std.ce, skl_ce_SklMinHeap);
        compare_method.find(std.ce, "compare");
        count_method.find(std.ce, "count");
        if (std.ce->get_iterator == vorn_user_it_create)
            std.ce->get_iterator = skl_iterate_with<subclass_cursor<skl_heap_object>>;
    }
    void release() {
        for (element& each : all()) each.release();
        _efree(elements);
    }
    void copy_from(const skl_heap_object& other) {
        for (const element& each : other.all()) append(each);
        flags = other.flags;
        corrupted = other.corrupted || other.sifting;
    }
    void list_cells(vorn_cell_list& cells) {
        for (const element& each : all()) cells.add(each.cells);
    }
    void debug_info(vorn_debug_view& view) {
        vorn_class_entry* owner = is_queue ? skl_ce_SklPriorityQueue : skl_ce_SklHeap;
        view.add_private(owner, "flags", vorn_long_value(flags));
        view.add_private(owner, "isCorrupted", vorn_bool_value(corrupted));
        view.add_private(owner, "heap", to_array());
    }

    vval to_array() const {
        vval array;
        array_init(&array, static_cast<uint32_t>(count));
        for (const element& each : all()) vorn_hash_append(array.arr, pick(each, EXTR_BOTH));
        return array;
    }

    // These two throw when the answer is no.
    bool is_sound() const { return !corrupted || refuse("Heap is corrupted, heap properties are no longer ensured."); }
    bool may_change() const { return !sifting || refuse("Can't change a heap while it compares its elements"); }

    // A loop gets the top now. It will step past that element, wherever it stands by then.
    void serve_top() {
        if (count && !sifting) served = 0;
    }

    // Above 0 when the first belongs nearer the top.
    VORN_INLINE int64_t compare(int64_t first, int64_t second) {
        const vval &a = elements[first].cells[0], &b = elements[second].cells[0];
        if (VORN_UNLIKELY(compare_method)) return compare_by_script(a, b);
        if (!a.is_long() || !b.is_long()) return smallest_first ? compare_values(b, a) : compare_values(a, b);
        int order = (a.num > b.num) - (a.num < b.num);
        return smallest_first ? -order : order;
    }
    VORN_NOINLINE int64_t compare_by_script(const vval& a, const vval& b) {
        vval answer;
        if (executor_globals.exception || !compare_method.call(&std, &answer, a, b)) return 0;
        int64_t order = vval_get_long(&answer);
        vval_release(&answer);
        return order;
    }

    void swap(int64_t a, int64_t b) {
        std::swap(elements[a], elements[b]);
        if (VORN_UNLIKELY(served >= 0)) served = served == a ? b : served == b ? a : served;
    }

    void append(const element& copied) {
        if (count == capacity) {
            int64_t more = capacity ? capacity * 2 : 64;
            elements = erealloc_array(elements, static_cast<size_t>(more));
            capacity = more;
        }
        for (size_t i = 0; i < Cells; ++i) vval_copy_deref(&elements[count].cells[i], &copied.cells[i]);
        ++count;
    }

    // An exit in a comparison leaves the heap to shutdown functions and destructors as an exception would.
    template <class Steps> void sift(Steps steps) {
        sifting = true;
        vorn_undo_if_fatal(steps, [this] {
            sifting = false;
            corrupted = true;
        });
        sifting = false;
        if (executor_globals.exception) corrupted = true;
    }

    void insert(const element& copied) {
        append(copied);
        sift([this] {
            for (int64_t at = count - 1; at > 0 && compare((at - 1) / 2, at) < 0; at = (at - 1) / 2)
                swap(at, (at - 1) / 2);
        });
    }

    // The heap is not empty. The caller owns the result.
    element remove_top() {
        swap(0, --count);
        element top = elements[count];
        if (served == count) served = -1;
        sift([this] {
            for (int64_t at = 0; at < count / 2;) {
                // Where there is no right child, the sinking element stands in for it: that place was its own.
                int64_t left = 2 * at + 1, right = left + 1 < count ? left + 1 : at;
                int64_t child = compare(right, left) > 0 ? right : left;
                if (compare(at, child) >= 0 || child == at) break;
                swap(at, child);
                at = child;
            }
        });
        return top;
    }

    // Drops the element that stands there, or the top where none does (−1).
    void drop(int64_t at) {
        if (!count || !may_change()) return;
        for (; at > 0; at = (at - 1) / 2) swap(at, (at - 1) / 2);
        remove_top().release();
    }

    vorn_object std;
};

template <class Heap> struct heap_cursor : vorn_native_cursor<Heap> {
    using vorn_native_cursor<Heap>::record;

    bool valid() { return record().count > 0; }
    vval* current() {
        vorn_user_it_invalidate_current(&this->it);
        if (!record().is_sound() || !valid()) return nullptr;
        record().serve_top();
        vval picked = pick(record().elements[0], record().flags);
        vval_replace(&this->value, &picked);
        return picked.is_undef() ? nullptr : &this->value;
    }
    void key(vval* key) { key->set_long(record().count - 1); }
    void next() {
        vorn_user_it_invalidate_current(&this->it);
        if (record().is_sound()) record().drop(record().served); // though more urgent ones may have come since
    }
    void rewind() { record().served = -1; }
};

// For a script's subclass: it calls the object's methods, since any of them may be the script's own.
template <class Heap> struct subclass_cursor : vorn_native_cursor<Heap> {
    using vorn_native_cursor<Heap>::record;

    bool valid() { return vorn_user_it_valid(&this->it) == SUCCESS; }
    vval* current() {
        if (this->value.is_undef()) {
            record().serve_top();
            call(record().fetching, vorn_user_it_get_current_data);
        }
        return &this->value;
    }
    void key(vval* key) { vorn_user_it_get_current_key(&this->it, key); }
    void next() { call(record().stepping, vorn_user_it_move_forward); }
    void rewind() {
        record().served = -1;
        vorn_user_it_rewind(&this->it);
    }

private:
    template <class Method> void call(bool& calling, Method method) {
        const bool before = std::exchange(calling, true); // the method may walk its own heap
        vorn_undo_if_fatal([&] { method(&this->it); }, [&] { calling = before; });
        calling = before;
    }
};

void give(vval* return_value, vval picked) {
    if (!picked.is_undef()) vval_move(return_value, &picked);
}

// The handlers and methods that heaps and priority queues share.
template <class Heap> struct heap_class {
    static int count_elements(vval* object, int64_t* count) {
        auto* self = vorn_native<Heap>(object->obj);
        if (self->count_method) return skl_count_by_override(self->count_method, &self->std, count);
        *count = self->count;
        return SUCCESS;
    }

    static int compare_heaps(vval* a, vval* b) {
        return skl_compare_containers(a, b, [](vorn_object* heap) { return vorn_native<Heap>(heap)->to_array(); });
    }

    static vorn_class_entry* declare(std::string_view name, const vorn_function_entry* methods,
                                     std::span<const vorn_constant_entry> constants = {}) {
        vorn_class_entry* ce = vorn_native_class<Heap>::declare({.name = name,
                                                                 .methods = methods,
                                                                 .interfaces = {vorn_ce_iterator, vorn_ce_countable},
                                                                 .constants = constants,
                                                                 .get_iterator = skl_iterate_with<heap_cursor<Heap>>});
        vorn_native_class<Heap>::handlers.get_count = count_elements;
        vorn_native_class<Heap>::handlers.compare_objects = compare_heaps;
        return ce;
    }

    static void insert_element(Heap* self, const typename Heap::element& element, vval* return_value) {
        if (!self->is_sound() || !self->may_change()) return;
        self->insert(element);
        return_value->set_true();
    }

    static void extract(vorn_execute_data* frame, vval* return_value) {
        Heap* self;
        if (!read_args(frame, this_record(self)) || !self->is_sound() || !self->may_change()) return;
        if (!self->count) return void(refuse("Can't extract from an empty heap"));
        auto top = self->remove_top();
        give(return_value, pick(top, self->flags));
        top.release();
    }

    static void top(vorn_execute_data* frame, vval* return_value) {
        Heap* self;
        if (!read_args(frame, this_record(self)) || !self->is_sound()) return;
        if (self->count) give(return_value, pick(self->elements[0], self->flags));
        else refuse("Can't peek at an empty heap");
    }

    static void current(vorn_execute_data* frame, vval* return_value) {
        Heap* self;
        if (!read_args(frame, this_record(self)) || !self->count) return;
        // The loop gets what its own call saw last. A look in its body changes nothing while it has an element.
        if (self->fetching || self->served < 0) self->serve_top();
        give(return_value, pick(self->elements[0], self->flags));
    }

    static void count(vorn_execute_data* frame, vval* return_value) {
        if (read_args(frame)) return_value->set_long(vorn_this<Heap>(frame)->count);
    }
    static void is_empty(vorn_execute_data* frame, vval* return_value) {
        if (read_args(frame)) return_value->set_bool(vorn_this<Heap>(frame)->count == 0);
    }
    static void valid(vorn_execute_data* frame, vval* return_value) {
        if (read_args(frame)) return_value->set_bool(vorn_this<Heap>(frame)->count != 0);
    }
    static void key(vorn_execute_data* frame, vval* return_value) {
        if (read_args(frame)) return_value->set_long(vorn_this<Heap>(frame)->count - 1);
    }
    static void rewind(vorn_execute_data* frame, vval*) { read_args(frame); }
    static void next(vorn_execute_data* frame, vval*) {
        auto* self = vorn_this<Heap>(frame);
        self->drop(self->stepping ? self->served : 0); // called by the script itself, it always drops the top
        read_args(frame);
    }
    static void is_corrupted(vorn_execute_data* frame, vval* return_value) {
        if (read_args(frame)) return_value->set_bool(vorn_this<Heap>(frame)->corrupted);
    }
    static void recover(vorn_execute_data* frame, vval* return_value) {
        if (!read_args(frame)) return;
        vorn_this<Heap>(frame)->corrupted = false;
        return_value->set_true();
    }
};

using plain_heap = skl_heap_object<1>;
using priority_queue = skl_heap_object<2>;
using of_heap = heap_class<plain_heap>;
using of_queue = heap_class<priority_queue>;

void fn_insert(vorn_execute_data* frame, vval* return_value) {
    plain_heap* self;
    vval* value;
    if (read_args(frame, this_record(self), value)) of_heap::insert_element(self, {*value}, return_value);
}

void fn_insert_with_priority(vorn_execute_data* frame, vval* return_value) {
    priority_queue* self;
    vval *value, *priority;
    if (read_args(frame, this_record(self), value, priority))
        of_queue::insert_element(self, {*priority, *value}, return_value);
}

template <bool smallest_first> void fn_compare(vorn_execute_data* frame, vval* return_value) {
    vval *a, *b;
    if (read_args(frame, a, b))
        return_value->set_long(smallest_first ? compare_values(*b, *a) : compare_values(*a, *b));
}

void fn_set_extract_flags(vorn_execute_data* frame, vval* return_value) {
    priority_queue* self;
    int64_t flags;
    if (!read_args(frame, this_record(self), flags)) return;
    self->flags = static_cast<int32_t>(flags & EXTR_BOTH);
    return_value->set_long(self->flags);
}

void fn_get_extract_flags(vorn_execute_data* frame, vval* return_value) {
    if (read_args(frame)) return_value->set_long(vorn_this<priority_queue>(frame)->flags);
}

constexpr vorn_function_entry heap_methods[] = {
    function<"extract()">(of_heap::extract),
    function<"insert($value)">(fn_insert),
    function<"top()">(of_heap::top),
    function<"count()">(of_heap::count),
    function<"isEmpty()">(of_heap::is_empty),
    function<"rewind()">(of_heap::rewind),
    function<"current()">(of_heap::current),
    function<"key()">(of_heap::key),
    function<"next()">(of_heap::next),
    function<"valid()">(of_heap::valid),
    function<"recoverFromCorruption()">(of_heap::recover),
    function<"isCorrupted()">(of_heap::is_corrupted),
    abstract_method<"compare">(VORN_FN_PROTECTED),
    function_table_end,
};

template <bool smallest_first>
constexpr vorn_function_entry ordered_heap_methods[] = {
    function<"compare($a, $b)">(fn_compare<smallest_first>, VORN_FN_PROTECTED),
    function_table_end,
};

constexpr vorn_function_entry queue_methods[] = {
    function<"compare($a, $b)">(fn_compare<false>),
    function<"insert($value, $priority)">(fn_insert_with_priority),
    function<"setExtractFlags($flags)">(fn_set_extract_flags),
    function<"getExtractFlags()">(fn_get_extract_flags),
    function<"top()">(of_queue::top),
    function<"extract()">(of_queue::extract),
    function<"current()">(of_queue::current),
    function<"count()">(of_queue::count),
    function<"isEmpty()">(of_queue::is_empty),
    function<"rewind()">(of_queue::rewind),
    function<"key()">(of_queue::key),
    function<"next()">(of_queue::next),
    function<"valid()">(of_queue::valid),
    function<"recoverFromCorruption()">(of_queue::recover),
    function<"isCorrupted()">(of_queue::is_corrupted),
    function_table_end,
};

constexpr vorn_constant_entry extract_flags[] = {
    {"EXTR_BOTH", EXTR_BOTH},
    {"EXTR_PRIORITY", EXTR_PRIORITY},
    {"EXTR_DATA", EXTR_DATA},
};

vorn_class_entry* declare_ordered_heap(std::string_view name, const vorn_function_entry* methods) {
    return vorn_declare_class({.name = name,
                               .methods = methods,
                               .parent = skl_ce_SklHeap,
                               .get_iterator = skl_iterate_with<heap_cursor<plain_heap>>});
}

} // namespace

void skl_heap_module_startup() {
    skl_ce_SklHeap = of_heap::declare("SklHeap", heap_methods);
    skl_ce_SklMinHeap = declare_ordered_heap("SklMinHeap", ordered_heap_methods<true>);
    skl_ce_SklMaxHeap = declare_ordered_heap("SklMaxHeap", ordered_heap_methods<false>);
    skl_ce_SklPriorityQueue = of_queue::declare("SklPriorityQueue", queue_methods, extract_flags);
}
