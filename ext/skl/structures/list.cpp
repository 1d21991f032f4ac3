// SklDoublyLinkedList, and SklQueue and SklStack, which are lists with a fixed direction.
#include "ext/skl/container.h"
#include "ext/skl/skl_module.h"
#include "ext/skl/stored_form.h"

namespace {

enum : int32_t { IT_MODE_DELETE = 1, IT_MODE_LIFO = 2, DIRECTION_IS_FIXED = 4 };

// The two ends of a list, and the two neighbours of a node.
enum side : int { HEAD = 0, TAIL = 1 };
side opposite(side end) { return end == HEAD ? TAIL : HEAD; }
side start_of_walk(int32_t flags) { return flags & IT_MODE_LIFO ? TAIL : HEAD; }

// A node is held by its list and by each cursor on it. One that was taken out of the middle keeps its neighbours, and
// holds them, so that a cursor can step on from there.
struct skl_dllist_node {
    skl_dllist_node* toward[2];
    vval value; // undefined once the node is removed; the auxiliary word counts the node's holders

    bool is_removed() const { return value.is_undef(); }
};

skl_dllist_node* hold(skl_dllist_node* node) {
    if (node) ++node->value.aux;
    return node;
}

// Removed nodes can hold each other in rows of any length. Those that wait to be freed are linked through their cells.
void let_go(skl_dllist_node* node) {
    if (!node || --node->value.aux) return;
    for (node->value.ptr = nullptr; node;) {
        auto* waiting = static_cast<skl_dllist_node*>(node->value.ptr);
        for (skl_dllist_node* neighbour : node->toward)
            if (neighbour && --neighbour->value.aux == 0) neighbour->value.ptr = std::exchange(waiting, neighbour);
        efree_sized<sizeof *node>(std::exchange(node, waiting));
    }
}

struct skl_dllist_chain {
    skl_dllist_node* end[2];
    int64_t count;

    // The pointer that leads to this side from a node, or from outside the list when there is no node.
    skl_dllist_node*& link(skl_dllist_node* from, side to) { return from ? from->toward[to] : end[opposite(to)]; }

    void insert_between(skl_dllist_node* before, skl_dllist_node* after, const vval& value) {
        auto* node = emalloc<skl_dllist_node>();
        *node = {{before, after}, skl_copy_of(value)};
        node->value.aux = 1;
        link(before, TAIL) = link(after, HEAD) = node;
        ++count;
    }
    void append(const vval& value) { insert_between(end[TAIL], nullptr, value); }

    // The caller owns the node's value, and releases it when the list is in order again.
    vval remove(skl_dllist_node* node, bool keeps_neighbours) {
        link(node->toward[HEAD], TAIL) = node->toward[TAIL];
        link(node->toward[TAIL], HEAD) = node->toward[HEAD];
        --count;
        for (skl_dllist_node*& neighbour : node->toward) neighbour = keeps_neighbours ? hold(neighbour) : nullptr;
        vval value = node->value;
        node->value.set_undef();
        let_go(node);
        return value;
    }
    vval take(side from) { return end[from] ? remove(end[from], false) : vval{}; }

    void clear() {
        while (count) {
            vval value = take(TAIL);
            vval_release(&value);
        }
    }

    // The index is in range, and counts from the given end. The search starts at whichever end is nearer.
    skl_dllist_node* at(int64_t index, side from) const {
        if (index > count / 2) return at(count - 1 - index, opposite(from));
        skl_dllist_node* node = end[from];
        while (index--) node = node->toward[opposite(from)];
        return node;
    }

    template <class Visit> void each(Visit visit) const {
        for (const skl_dllist_node* node = end[HEAD]; node; node = node->toward[TAIL]) visit(node->value);
    }
    vval to_array() const {
        vval array;
        array_init(&array, static_cast<uint32_t>(count));
        each([&](const vval& value) { vorn_hash_append(array.arr, skl_copy_of(value)); });
        return array;
    }
};

struct skl_dllist_cursor {
    skl_dllist_node* node; // held; null behind the end
    int64_t index;

    void move_to(skl_dllist_node* next) { let_go(std::exchange(node, hold(next))); }

    void rewind(const skl_dllist_chain& chain, int32_t flags) {
        index = flags & IT_MODE_LIFO ? chain.count - 1 : 0;
        move_to(chain.end[start_of_walk(flags)]);
    }

    void step(skl_dllist_chain& chain, int32_t flags) {
        if (!node) return;
        side start = start_of_walk(flags);
        skl_dllist_node* next = node;
        do next = next->toward[opposite(start)];
        while (next && next->is_removed());
        move_to(next);
        index += start == TAIL ? -1 : !(flags & IT_MODE_DELETE);
        vval taken = flags & IT_MODE_DELETE ? chain.take(start) : vval{};
        vval_release(&taken);
    }
};

struct skl_dllist_object {
    skl_dllist_chain chain;
    skl_dllist_cursor cursor; // of the Iterator methods; each foreach has its own
    int32_t flags;
    vorn_override count_method;

    void init() {
        if (instanceof_function(std.ce, skl_ce_SklQueue)) flags = DIRECTION_IS_FIXED;
        if (instanceof_function(std.ce, skl_ce_SklStack)) flags = DIRECTION_IS_FIXED | IT_MODE_LIFO;
        count_method.find(std.ce, "count");
    }
    void release() {
        cursor.move_to(nullptr);
        chain.clear();
    }
    void copy_from(const skl_dllist_object& other) {
        other.chain.each([this](const vval& value) { chain.append(value); });
        cursor.move_to(chain.end[HEAD]);
        flags = other.flags;
    }
    void list_cells(vorn_cell_list& cells) {
        chain.each([&](const vval& value) { cells.add(value); });
    }
    void debug_info(vorn_debug_view& view) {
        view.add_private(skl_ce_SklDoublyLinkedList, "flags", vorn_long_value(flags));
        view.add_private(skl_ce_SklDoublyLinkedList, "dllist", chain.to_array());
    }

    // The node at a script's index, or null after an exception with the message.
    skl_dllist_node* find(vval* offset, const char* message = "Offset invalid or out of range") {
        int64_t index = skl_offset_convert_to_long(offset);
        if (index >= 0 && index < chain.count) return chain.at(index, start_of_walk(flags));
        vorn_throw_exception(skl_ce_OutOfRangeException, message, 0);
        return nullptr;
    }

    vorn_object std;
};

struct skl_dllist_iterator : vorn_native_cursor<skl_dllist_object> {
    skl_dllist_cursor cursor;

    void init() { cursor = {hold(record().cursor.node), record().cursor.index}; }
    void release() { cursor.move_to(nullptr); }
    bool valid() { return cursor.node; }
    vval* current() { return cursor.node && !cursor.node->is_removed() ? &cursor.node->value : nullptr; }
    void key(vval* key) { key->set_long(cursor.index); }
    void next() { cursor.step(record().chain, record().flags); }
    void rewind() { cursor.rewind(record().chain, record().flags); }
};

int skl_dllist_count_elements(vval* object, int64_t* count) {
    auto* self = vorn_native<skl_dllist_object>(object->obj);
    if (self->count_method) return skl_count_by_override(self->count_method, &self->std, count);
    *count = self->chain.count;
    return SUCCESS;
}

int skl_dllist_compare(vval* a, vval* b) {
    return skl_compare_containers(
        a, b, [](vorn_object* list) { return vorn_native<skl_dllist_object>(list)->chain.to_array(); });
}

void refuse(const char* message) { vorn_throw_exception(skl_ce_RuntimeException, message, 0); }

template <side from> void fn_take(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (!self->chain.count)
        return refuse(from == TAIL ? "Can't pop from an empty datastructure"
                                   : "Can't shift from an empty datastructure");
    vval taken = self->chain.take(from);
    vval_move(return_value, &taken);
}

template <side to> void fn_put(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    vval* value;
    if (!read_args(frame, this_record(self), value)) return;
    if (to == TAIL) self->chain.append(*value);
    else self->chain.insert_between(nullptr, self->chain.end[HEAD], *value);
    return_value->set_true();
}

template <side end> void fn_peek(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (self->chain.count) vval_copy(return_value, &self->chain.end[end]->value);
    else refuse("Can't peek at an empty datastructure");
}

void fn_is_empty(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    int64_t count;
    skl_dllist_count_elements(&frame->This, &count);
    return_value->set_bool(count == 0);
}

void fn_set_mode(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    int64_t mode;
    if (!read_args(frame, this_record(self), mode)) return;
    if (self->flags & DIRECTION_IS_FIXED && (self->flags ^ mode) & IT_MODE_LIFO)
        return refuse("Iterators' LIFO/FIFO modes for SklStack/SklQueue objects are frozen");
    self->flags = static_cast<int32_t>(mode & (IT_MODE_LIFO | IT_MODE_DELETE)) | (self->flags & DIRECTION_IS_FIXED);
    return_value->set_long(self->flags);
}

void fn_get_mode(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->flags);
}

void fn_count(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->chain.count);
}

void fn_offset_exists(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    vval* offset;
    if (!read_args(frame, this_record(self), offset)) return;
    int64_t index = skl_offset_convert_to_long(offset);
    return_value->set_bool(index >= 0 && index < self->chain.count);
}

void fn_offset_get(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    vval* offset;
    if (!read_args(frame, this_record(self), offset)) return;
    if (skl_dllist_node* node = self->find(offset)) vval_copy(return_value, &node->value);
}

void fn_offset_set(vorn_execute_data* frame, vval*) {
    skl_dllist_object* self;
    vval *offset, *value;
    if (!read_args(frame, this_record(self), offset, value)) return;
    if (offset->is_null()) return self->chain.append(*value);
    skl_dllist_node* node = self->find(offset);
    if (!node) return;
    vval copy = skl_copy_of(*value);
    vval_replace(&node->value, &copy);
}

void fn_offset_unset(vorn_execute_data* frame, vval*) {
    skl_dllist_object* self;
    vval* offset;
    if (!read_args(frame, this_record(self), offset)) return;
    skl_dllist_node* node = self->find(offset, "Offset out of range");
    if (!node) return;
    if (self->cursor.node == node) self->cursor.move_to(nullptr);
    vval value = self->chain.remove(node, true);
    vval_release(&value);
}

void fn_add(vorn_execute_data* frame, vval*) {
    skl_dllist_object* self;
    vval *offset, *value;
    if (!read_args(frame, this_record(self), offset, value)) return;
    if (skl_offset_convert_to_long(offset) == self->chain.count) return self->chain.append(*value);
    if (skl_dllist_node* node = self->find(offset)) self->chain.insert_between(node->toward[HEAD], node, *value);
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self))) self->cursor.rewind(self->chain, self->flags);
}

void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self)) && self->cursor.node && !self->cursor.node->is_removed())
        vval_copy(return_value, &self->cursor.node->value);
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->cursor.index);
}

template <bool backwards> void fn_step(vorn_execute_data* frame, vval*) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self)))
        self->cursor.step(self->chain, self->flags ^ (backwards ? IT_MODE_LIFO : 0));
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(self->cursor.node);
}

// The stored form is the flags, and each value behind a colon: "i:0;:i:1;:i:2;".
void fn_serialize(vorn_execute_data* frame, vval* return_value) {
    skl_dllist_object* self;
    if (!read_args(frame, this_record(self))) return;
    vval values = self->chain.to_array(); // writing a value may run script code that changes the list
    skl_form_writer form;
    form.integer(self->flags);
    for (vorn_hash_bucket& element : vorn_each(values.arr)) {
        form.mark(":");
        form.value(element.val);
    }
    form.finish(return_value);
    vval_release(&values);
}

bool read_form(skl_form_reader& form, skl_dllist_object& self) {
    int64_t flags;
    if (!form.integer(&flags)) return false;
    self.flags = static_cast<int32_t>(flags);
    while (form.mark(":")) {
        const vval* value = form.value();
        if (!value) return false;
        self.chain.append(*value);
    }
    return form.at == form.text.size();
}

void fn_unserialize(vorn_execute_data* frame, vval*) {
    skl_dllist_object* self;
    std::string_view text;
    if (!read_args(frame, this_record(self), text) || text.empty()) return;
    self->chain.clear();
    skl_form_reader form{text};
    form.finish(read_form(form, *self));
}

constexpr vorn_function_entry list_methods[] = {
    function<"pop()">(fn_take<TAIL>),
    function<"shift()">(fn_take<HEAD>),
    function<"push($value)">(fn_put<TAIL>),
    function<"unshift($value)">(fn_put<HEAD>),
    function<"top()">(fn_peek<TAIL>),
    function<"bottom()">(fn_peek<HEAD>),
    function<"isEmpty()">(fn_is_empty),
    function<"setIteratorMode($flags)">(fn_set_mode),
    function<"getIteratorMode()">(fn_get_mode),
    function<"count()">(fn_count),
    function<"offsetExists($index)">(fn_offset_exists),
    function<"offsetGet($index)">(fn_offset_get),
    function<"offsetSet($index, $newval)">(fn_offset_set),
    function<"offsetUnset($index)">(fn_offset_unset),
    function<"add($index, $newval)">(fn_add),
    function<"rewind()">(fn_rewind),
    function<"current()">(fn_current),
    function<"key()">(fn_key),
    function<"next()">(fn_step<false>),
    function<"prev()">(fn_step<true>),
    function<"valid()">(fn_valid),
    function<"unserialize($serialized)">(fn_unserialize),
    function<"serialize()">(fn_serialize),
    function_table_end,
};

constexpr vorn_function_entry queue_methods[] = {
    function<"enqueue($value)">(fn_put<TAIL>),
    function<"dequeue()">(fn_take<HEAD>),
    function_table_end,
};

constexpr vorn_constant_entry modes[] = {
    {"IT_MODE_LIFO", IT_MODE_LIFO},
    {"IT_MODE_FIFO", 0},
    {"IT_MODE_DELETE", IT_MODE_DELETE},
    {"IT_MODE_KEEP", 0},
};

} // namespace

void skl_dllist_module_startup() {
    using list_class = vorn_native_class<skl_dllist_object>;
    constexpr auto iterate = skl_iterate_with<skl_dllist_iterator>;
    skl_ce_SklDoublyLinkedList = list_class::declare({
        .name = "SklDoublyLinkedList",
        .methods = list_methods,
        .interfaces = {vorn_ce_iterator, vorn_ce_countable, vorn_ce_arrayaccess, vorn_ce_serializable},
        .constants = modes,
        .get_iterator = iterate,
    });
    list_class::handlers.get_count = skl_dllist_count_elements;
    list_class::handlers.compare_objects = skl_dllist_compare;
    skl_ce_SklQueue = vorn_declare_class(
        {.name = "SklQueue", .methods = queue_methods, .parent = skl_ce_SklDoublyLinkedList, .get_iterator = iterate});
    skl_ce_SklStack =
        vorn_declare_class({.name = "SklStack", .parent = skl_ce_SklDoublyLinkedList, .get_iterator = iterate});
}
