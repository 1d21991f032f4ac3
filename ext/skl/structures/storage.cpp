// SklObjectStorage maps objects to data. MultipleIterator keeps iterators in such a map and walks them side by side.
// The interfaces of observers are declared here as well.
#include "Vorn/vm/vorn_globals.h"
#include "ext/skl/container.h"
#include "ext/skl/skl_module.h"
#include "ext/skl/stored_form.h"

// Both script classes run on one record, a hash table whose cells point to entries of an object
// and its info. The fn_ functions serve the script and take an object through with_key() to get
// the key under which its entry is found, added or deleted. The cursor, index and has_moved work
// together: next() moves them on, and a removal sets them back. Walks over the entries that may
// run script code use each(), which works on copies. MultipleIterator calls the methods of the
// attached iterators instead of moving the cursor.
vorn_object_handlers skl_handler_SklObjectStorage;

namespace {

enum : int64_t { MIT_NEED_ALL = 1, MIT_KEYS_ASSOC = 2 };

// Holds a reference of its own to both values. There is no destructor, so the owner has to call
// release() once: skl_storage_entry_free() does it for the table, each() for its copies.
struct skl_storage_entry {
    vval obj;
    vval inf;

    void release() {
        vval_release(&obj);
        vval_release(&inf);
    }
};

skl_storage_entry* entry_in(const vval* cell) { return cell ? static_cast<skl_storage_entry*>(cell->ptr) : nullptr; }

void skl_storage_entry_free(vval* cell) {
    // The entry goes to the stack and its memory is given back first. Releasing the last reference
    // to an object can run code that comes back to this storage, and by then nothing may depend on
    // the cell.
    skl_storage_entry entry = *entry_in(cell);
    efree_sized<sizeof entry>(cell->ptr);
    entry.release();
}

// An object's handle, or the text that a subclass's getHash() gives for it.
struct storage_key {
    vorn_string* text;
    uint64_t handle;
};

struct skl_storage_object {
    vorn_array storage; // of entries. Its own position is the cursor, since the table keeps that right as it changes.
    int64_t index;      // counts the calls of next()
    int64_t flags;      // of a MultipleIterator
    bool has_moved;     // the cursor may have left the first entry
    vorn_override get_hash_method;

    void init() {
        vorn_hash_init(&storage, 0, skl_storage_entry_free);
        // Needs std.ce to be set. MultipleIterator doesn't descend from SklObjectStorage, so its
        // iterators are keyed by handle even if a subclass has a getHash().
        if (instanceof_function(std.ce, skl_ce_SklObjectStorage)) get_hash_method.find(std.ce, "gethash");
    }
    void release() { vorn_hash_destroy(&storage); }
    void copy_from(const skl_storage_object& other) {
        // The buckets' own keys are used again, so getHash() isn't run for the copy. The cursor
        // and index of the other storage aren't taken over.
        for (const vorn_hash_bucket& bucket : vorn_each(&other.storage))
            add({bucket.key, bucket.h}, entry_in(&bucket.val)->obj, entry_in(&bucket.val)->inf);
        flags = other.flags;
    }
    void list_cells(vorn_cell_list& cells) {
        for (const vorn_hash_bucket& bucket : vorn_each(&storage)) {
            cells.add(entry_in(&bucket.val)->obj);
            cells.add(entry_in(&bucket.val)->inf);
        }
    }
    void debug_info(vorn_debug_view& view) {
        vval entries;
        array_init(&entries);
        for (const vorn_hash_bucket& bucket : vorn_each(&storage)) {
            vval pair, object = skl_copy_of(entry_in(&bucket.val)->obj), info = skl_copy_of(entry_in(&bucket.val)->inf);
            array_init(&pair);
            add_assoc_vval(&pair, "obj", &object);
            add_assoc_vval(&pair, "inf", &info);
            vorn_string* hash = kiv_skl_object_hash(&object);
            vorn_hash_update(entries.arr, hash, &pair);
            vorn_string_release(hash);
        }
        view.add_private(skl_ce_SklObjectStorage, "storage", entries);
    }

    // Calls use(key) with the object's key and gives its answer. False with an exception when there is no key.
    template <class Use> VORN_INLINE bool with_key(vorn_object* object, Use use) {
        // Without an overriding getHash() the handle is the key. It stays unique because the
        // entry's reference keeps the object alive for as long as the key is in the table.
        if (VORN_LIKELY(!get_hash_method)) return use(storage_key{nullptr, object->handle});
        vval hash;
        if (!get_hash_method.call(&std, &hash, vorn_object_value(object))) return false;
        if (!hash.is_string()) vorn_throw_exception(skl_ce_RuntimeException, "Hash needs to be a string", 0);
        // The text is lent to use() and released right after, so use() must not keep the bare
        // pointer. A hash that isn't a string skips use() and gives false, but is released all the
        // same.
        bool answer = hash.is_string() && use(storage_key{hash.str, 0});
        vval_release(&hash);
        return answer;
    }

    skl_storage_entry* find(storage_key key) const {
        return entry_in(key.text ? vorn_hash_find(&storage, key.text) : vorn_hash_index_find(&storage, key.handle));
    }
    // Takes references of its own to both values and hands the entry to the table. The key must be
    // absent: put() makes sure with find(), and copy_from() relies on a target that lacks it.
    void add(storage_key key, const vval& object, const vval& info) {
        auto* entry = emalloc<skl_storage_entry>();
        *entry = {skl_copy_of(object), skl_copy_of(info)};
        vval cell = vorn_ptr_value(entry);
        if (key.text) vorn_hash_add_new(&storage, key.text, &cell);
        else vorn_hash_index_add(&storage, key.handle, &cell);
    }

    // An undefined info is null. An object that is there already keeps its place.
    bool put(vorn_object* object, const vval& info) {
        return with_key(object, [&](storage_key key) {
            // An entry that is found gets the new info but keeps its object. If a subclass's
            // getHash() gives "a" for both X and Y, put(X, 1) and then put(Y, 2) leave one entry
            // with X and 2.
            if (skl_storage_entry* entry = find(key)) set_info(entry, info);
            else add(key, vorn_object_value(object), info);
            return true;
        });
    }
    static void set_info(skl_storage_entry* entry, const vval& info) {
        // The copy is made before the old info goes, so a caller may pass a value that lives only
        // through this entry. The entry takes over the copy, which is why it isn't released here.
        vval copy = skl_copy_of(info);
        vval_replace(&entry->inf, &copy);
    }
    bool has(vorn_object* object) {
        return with_key(object, [this](storage_key key) { return find(key) != nullptr; });
    }
    bool remove(vorn_object* object) {
        return with_key(object, [this](storage_key key) {
            return (key.text ? vorn_hash_del(&storage, key.text) : vorn_hash_index_del(&storage, key.handle)) ==
                   SUCCESS;
        });
    }

    skl_storage_entry* current() const {
        return entry_in(vorn_hash_get_current_data_ex(&storage, &storage.internal_pointer));
    }
    // Each detach rewinds, so the holes of entries that went before must not be searched again and again.
    void rewind() {
        // The search starts at the front and passes over holes. It is left out when next() hasn't
        // run and the cursor isn't 0, because the table has then moved the cursor to the first
        // remaining entry itself. Detaching 1000 entries from the front would otherwise pass 1
        // hole, then 2, then 3, and so on up to 999.
        if (std::exchange(has_moved, false) || !storage.internal_pointer)
            vorn_hash_internal_pointer_reset_ex(&storage, &storage.internal_pointer);
        index = 0;
    }

    // A loop goes on where it is when nothing was taken out, or it might never end. From behind the last entry the
    // cursor returns to the first in any case, so that a script can go round again.
    void rewind_after_removal(bool removed) {
        if (removed || !current()) rewind();
    }

    // Visits copies of the entries that are there now, so script code may change the storage meanwhile. It stops at an
    // exception.
    template <class Visit> void each(Visit visit) const {
        std::span copies(emalloc_array<skl_storage_entry>(storage.count), storage.count);
        for (auto copy = copies.begin(); const vorn_hash_bucket& bucket : vorn_each(&storage))
            *copy++ = {skl_copy_of(entry_in(&bucket.val)->obj), skl_copy_of(entry_in(&bucket.val)->inf)};
        for (skl_storage_entry& copy : copies) {
            // Tested for each copy, as visit() itself may throw. The copies that are left over are
            // still released, since they hold references. Writing to a copy wouldn't change the
            // table's entry.
            if (!executor_globals.exception) visit(copy);
            copy.release();
        }
        _efree(copies.data());
    }

    vorn_object std;
};

// Storages are equal when they have the same objects with equal data. Subclasses may key their objects otherwise.
int skl_storage_compare(vval* a, vval* b) {
    // Gives 1, not equal, for a subclass and for a MultipleIterator, which shares this handler.
    // The code below needs keys that are handles.
    if (a->obj->ce != skl_ce_SklObjectStorage) return 1;
    return skl_compare_containers(a, b, [](vorn_object* object) {
        vval infos;
        array_init(&infos);
        for (const vorn_hash_bucket& bucket : vorn_each(&vorn_native<skl_storage_object>(object)->storage)) {
            vval info = skl_copy_of(entry_in(&bucket.val)->inf);
            // In a plain SklObjectStorage h is the object's handle, so the same key in two of
            // these arrays means the same object, and their values are the infos to compare.
            vorn_hash_index_update(infos.arr, bucket.h, &info);
        }
        return infos;
    });
}

void fn_attach(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    vorn_object* object;
    vval* info = &executor_globals.null_value;
    if (read_args(frame, this_record(self), object, OPTIONAL, info)) self->put(object, *info);
}

void fn_detach(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    vorn_object* object;
    if (!read_args(frame, this_record(self), object)) return;
    // After a removal the cursor is on the first entry left and index is 0: with A, B, C and the
    // cursor on C, detaching B leads back to A. If getHash() throws, remove() gives false and a
    // cursor on an entry stays there.
    self->rewind_after_removal(self->remove(object));
}

void fn_contains(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    vorn_object* object;
    if (read_args(frame, this_record(self), object)) return_value->set_bool(self->has(object));
}

void fn_offset_get(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    vorn_object* object;
    if (!read_args(frame, this_record(self), object)) return;
    self->with_key(object, [=](storage_key key) {
        if (skl_storage_entry* entry = self->find(key)) vval_copy(return_value, &entry->inf);
        else vorn_throw_exception(skl_ce_UnexpectedValueException, "Object not found", 0);
        return true;
    });
}

using combination = void(skl_storage_object& self, skl_storage_object& other);

void add_all(skl_storage_object& self, skl_storage_object& other) {
    other.each([&](skl_storage_entry& entry) { self.put(entry.obj.obj, entry.inf); });
    self.index = 0;
}

void remove_all(skl_storage_object& self, skl_storage_object& other) {
    bool removed = false;
    // The |= operator doesn't short-circuit, so remove() is called for later objects too. One
    // rewind at the end replaces a search for the first entry after each removal.
    other.each([&](skl_storage_entry& entry) { removed |= self.remove(entry.obj.obj); });
    self.rewind_after_removal(removed);
}

void remove_all_except(skl_storage_object& self, skl_storage_object& other) {
    bool removed = false;
    self.each([&](skl_storage_entry& entry) {
        // has() also gives false when other's getHash() throws. Without the second test an object
        // could go although it isn't known whether other has it. From A, B, C against a storage
        // with B, the objects A and C go and the script gets 1.
        if (!other.has(entry.obj.obj) && !executor_globals.exception) removed |= self.remove(entry.obj.obj);
    });
    self.rewind_after_removal(removed);
}

template <combination combine> void fn_combine(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object *self, *other;
    if (!read_args(frame, this_record(self), of_class(other, skl_ce_SklObjectStorage))) return;
    combine(*self, *other);
    return_value->set_long(self->storage.count);
}

template <vval skl_storage_entry::*part> void fn_current(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    if (read_args(frame, this_record(self)) && self->current()) vval_copy(return_value, &(self->current()->*part));
}

void fn_set_info(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    vval* info;
    if (read_args(frame, this_record(self), info) && self->current()) self->set_info(self->current(), *info);
}

void fn_get_hash(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    if (!read_args(frame, object)) return;
    vval value = vorn_object_value(object);
    return_value->set_string(kiv_skl_object_hash(&value));
}

void fn_count(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    int64_t mode; // the entries are no arrays, so counting into them finds nothing more
    if (read_args(frame, this_record(self), OPTIONAL, mode)) return_value->set_long(self->storage.count);
}

void fn_rewind(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    if (read_args(frame, this_record(self))) self->rewind();
}

void fn_valid(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    if (read_args(frame, this_record(self))) return_value->set_bool(self->current());
}

void fn_key(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->index);
}

void fn_next(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    if (!read_args(frame, this_record(self))) return;
    vorn_hash_move_forward_ex(&self->storage, &self->storage.internal_pointer);
    // Without this mark rewind() could take the cursor to be on the first entry still and leave it
    // where it is. Behind the last entry index goes on counting.
    self->has_moved = true;
    ++self->index;
}

// The stored form is "x:", the count, "object,info;" for each entry, and the properties.
void fn_serialize(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    if (!read_args(frame, this_record(self))) return;
    skl_form_writer form;
    form.mark("x:");
    // The count is written just before each() takes its copies, so the two agree even if writing
    // an object runs script code that attaches or detaches something.
    form.integer(self->storage.count);
    self->each([&](skl_storage_entry& entry) {
        form.value(entry.obj);
        form.mark(",");
        form.value(entry.inf);
        form.mark(";");
    });
    form.members(&self->std);
    form.finish(return_value);
}

bool read_entry(skl_form_reader& form, skl_storage_object& self) {
    const vval* cell = std::string_view("COr").find(form.peek()) != std::string_view::npos ? form.value() : nullptr;
    if (!cell) return false;
    vval object = skl_copy_of(*cell);
    const vval* info = form.mark(",") ? form.value() : &executor_globals.null_value;
    bool stored = info && object.is_object() && self.put(object.obj, *info);
    vval_release(&object);
    return stored;
}

bool read_form(skl_form_reader& form, skl_storage_object& self) {
    int64_t count;
    if (!form.mark("x:") || !form.integer(&count)) return false;
    // For two entries the reader then meets semicolon, entry, semicolon, entry, semicolon,
    // members. Stepping back lets the loop ask for the same mark before the first entry as before
    // the second. With a count of 0 the last test takes the count's own semicolon.
    --form.at; // the count's own semicolon stands before the first entry
    if (count < 0) return false;
    // An object that comes twice becomes one entry with the later info, so the storage may gain
    // fewer entries than count says. Entries read before a failure stay attached.
    while (count--)
        if (!form.mark(";") || !read_entry(form, self)) return false;
    return form.mark(";") && form.members(&self.std);
}

void fn_unserialize(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    std::string_view text;
    if (!read_args(frame, this_record(self), text) || text.empty()) return;
    skl_form_reader form{text};
    form.finish(read_form(form, *self));
}

void fn_construct_multiple(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    int64_t flags = MIT_NEED_ALL;
    if (read_args_or_throw(frame, this_record(self), OPTIONAL, flags)) self->flags = flags;
}

void fn_get_flags(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    if (read_args(frame, this_record(self))) return_value->set_long(self->flags);
}

void fn_set_flags(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    int64_t flags;
    if (read_args(frame, this_record(self), flags)) self->flags = flags;
}

void refuse_argument(const char* message) { vorn_throw_exception(skl_ce_InvalidArgumentException, message, 0); }

void fn_attach_iterator(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    vorn_object* iterator;
    vval* info = &executor_globals.null_value;
    if (!read_args(frame, this_record(self), of_class(iterator, vorn_ce_iterator), OPTIONAL, info)) return;
    // Infos serve as array keys under MIT_KEYS_ASSOC, hence the tests of type and duplicates. Null
    // may be given to several iterators and is refused in skl_multi_iter_collect() if that flag is
    // set. An iterator that is attached already is compared too: the same info again is an error,
    // a new one replaces the old.
    if (!info->is_null()) {
        if (!info->is_long() && !info->is_string()) return refuse_argument("Info must be NULL, integer or string");
        for (const vorn_hash_bucket& bucket : vorn_each(&self->storage))
            if (vorn_is_identical(&entry_in(&bucket.val)->inf, info)) return refuse_argument("Key duplication error");
    }
    self->put(iterator, *info);
}

bool is_valid(skl_storage_entry& entry) {
    vval answer = skl_call_method(entry.obj, "valid");
    bool valid = answer.is_true();
    vval_release(&answer);
    return valid;
}

template <bool to_start> void fn_move_all(vorn_execute_data* frame, vval*) {
    skl_storage_object* self;
    if (!read_args(frame, this_record(self))) return;
    self->each([](skl_storage_entry& entry) {
        vval ignored = skl_call_method(entry.obj, to_start ? "rewind" : "next");
        vval_release(&ignored);
    });
}

void fn_all_valid(vorn_execute_data* frame, vval* return_value) {
    skl_storage_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (!self->storage.count) return return_value->set_false();
    // valid starts as the answer that can still change. With MIT_NEED_ALL it is true until an
    // invalid iterator makes it false; without the flag it is false until a valid one makes it
    // true. From then on it differs from needs_all, and the remaining iterators aren't asked.
    bool needs_all = self->flags & MIT_NEED_ALL, valid = needs_all;
    self->each([&](skl_storage_entry& entry) {
        if (valid == needs_all) valid = is_valid(entry);
    });
    return_value->set_bool(valid);
}

// For iterators with the infos "a" and "b" that stand at 1 and 2, flags of 1 give a list of 1 and
// 2, while flags of 3 put 1 under "a" and 2 under "b".
void skl_multi_iter_collect(vorn_execute_data* frame, vval* return_value, const char* method) {
    skl_storage_object* self;
    if (!read_args(frame, this_record(self))) return;
    if (!self->storage.count) return return_value->set_false();
    array_init(return_value, self->storage.count);
    self->each([=](skl_storage_entry& entry) {
        // Without MIT_NEED_ALL an iterator that has ended is represented by null, so the places of
        // the others in a list don't shift.
        vval value = executor_globals.null_value;
        if (is_valid(entry)) {
            value = skl_call_method(entry.obj, method);
        } else if (self->flags & MIT_NEED_ALL) {
            vorn_throw_exception_ex(skl_ce_RuntimeException, 0, "Called %s() with non valid sub iterator", method);
            return;
        }
        if (value.is_undef()) {
            vorn_throw_exception(skl_ce_RuntimeException, "Failed to call sub iterator method", 0);
            return;
        }
        if (!(self->flags & MIT_KEYS_ASSOC)) {
            // The list takes over value, so this path ends before the release below.
            // array_set_vval_key() doesn't take it over, and value is released after it.
            vorn_hash_append(return_value->arr, value);
            return;
        }
        if (entry.inf.is_null()) refuse_argument("Sub-Iterator is associated with NULL");
        else array_set_vval_key(return_value->arr, &entry.inf, &value);
        vval_release(&value);
    });
}
void fn_all_keys(vorn_execute_data* frame, vval* return_value) { skl_multi_iter_collect(frame, return_value, "key"); }
void fn_all_values(vorn_execute_data* frame, vval* return_value) {
    skl_multi_iter_collect(frame, return_value, "current");
}

constexpr vorn_function_entry observer_methods[] = {
    abstract_method<"update(SklSubject $SklSubject)">(),
    function_table_end,
};

constexpr vorn_function_entry subject_methods[] = {
    abstract_method<"attach(SklObserver $SklObserver)">(),
    abstract_method<"detach(SklObserver $SklObserver)">(),
    abstract_method<"notify()">(),
    function_table_end,
};

// offsetExists(), offsetSet() and offsetUnset() use the handlers of contains(), attach() and
// detach() directly, so a subclass that overrides one name doesn't change what the other does.
constexpr vorn_function_entry storage_methods[] = {
    function<"attach($object, $inf=)">(fn_attach),
    function<"detach($object)">(fn_detach),
    function<"contains($object)">(fn_contains),
    function<"addAll($object)">(fn_combine<add_all>),
    function<"removeAll($object)">(fn_combine<remove_all>),
    function<"removeAllExcept($object)">(fn_combine<remove_all_except>),
    function<"getInfo()">(fn_current<&skl_storage_entry::inf>),
    function<"setInfo($info)">(fn_set_info),
    function<"getHash($object)">(fn_get_hash),
    function<"count()">(fn_count),
    function<"rewind()">(fn_rewind),
    function<"valid()">(fn_valid),
    function<"key()">(fn_key),
    function<"current()">(fn_current<&skl_storage_entry::obj>),
    function<"next()">(fn_next),
    function<"unserialize($serialized)">(fn_unserialize),
    function<"serialize()">(fn_serialize),
    function<"offsetExists($object)">(fn_contains),
    function<"offsetSet($object, $inf=)">(fn_attach),
    function<"offsetUnset($object)">(fn_detach),
    function<"offsetGet($object)">(fn_offset_get),
    function_table_end,
};

// detachIterator(), containsIterator() and countIterators() can borrow the storage's handlers
// because the record is the same.
constexpr vorn_function_entry multiple_methods[] = {
    function<"__construct($flags)">(fn_construct_multiple),
    function<"getFlags()">(fn_get_flags),
    function<"setFlags($flags)">(fn_set_flags),
    function<"attachIterator(Iterator $iterator, $infos=)">(fn_attach_iterator),
    function<"detachIterator(Iterator $iterator)">(fn_detach),
    function<"containsIterator(Iterator $iterator)">(fn_contains),
    function<"countIterators()">(fn_count),
    function<"rewind()">(fn_move_all<true>),
    function<"valid()">(fn_all_valid),
    function<"key()">(fn_all_keys),
    function<"current()">(fn_all_values),
    function<"next()">(fn_move_all<false>),
    function_table_end,
};

constexpr vorn_constant_entry multiple_flags[] = {
    {"MIT_NEED_ANY", 0},
    {"MIT_NEED_ALL", MIT_NEED_ALL},
    {"MIT_KEYS_NUMERIC", 0},
    {"MIT_KEYS_ASSOC", MIT_KEYS_ASSOC},
};

} // namespace

void skl_observer_module_startup() {
    skl_ce_SklObserver =
        vorn_declare_class({.name = "SklObserver", .methods = observer_methods, .flags = VORN_CLASS_INTERFACE});
    skl_ce_SklSubject =
        vorn_declare_class({.name = "SklSubject", .methods = subject_methods, .flags = VORN_CLASS_INTERFACE});
    using storage_class = vorn_native_class<skl_storage_object, skl_handler_SklObjectStorage>;
    skl_ce_SklObjectStorage = storage_class::declare({
        .name = "SklObjectStorage",
        .methods = storage_methods,
        .interfaces = {vorn_ce_countable, vorn_ce_iterator, vorn_ce_serializable, vorn_ce_arrayaccess},
    });
    skl_ce_MultipleIterator = storage_class::declare({
        .name = "MultipleIterator",
        .methods = multiple_methods,
        .interfaces = {vorn_ce_iterator},
        .constants = multiple_flags,
    });
    storage_class::handlers.compare_objects = skl_storage_compare;
}
