// Filters written in script, and the functions with which they move buckets between brigades.
#include <cstring>
#include <utility>

#include "Vorn/objects/vorn_native_class.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "main/kiv_errors.h"
#include "main/streams/stream_calls.h"
#include "script_methods.h"

// What a filter's name stands for in basic_globals.user_filter_map.
struct kiv_user_filter_entry {
    vorn_class_entry* ce; // null until the first filter is made
    vorn_string* class_name;
};

namespace {

constexpr const char* BRIGADE_TYPE = "userfilter.bucket brigade";
constexpr const char* BUCKET_TYPE = "userfilter.bucket";
int le_user_filter, le_brigade, le_bucket;

// The value's holder moves into the property.
void set_property(vval* object, std::string_view name, vval value) {
    add_property_vval_ex(object, name.data(), name.size(), &value);
    vval_release(&value);
}

// The property's value without any magic, or null.
vval* find_property(vval* object, std::string_view name) {
    vorn_array* properties =
        object->obj->handlers->get_properties ? object->obj->handlers->get_properties(object) : nullptr;
    vval* found = properties ? vorn_hash_str_find_ind(properties, name) : nullptr;
    return found ? vval_deref(found) : nullptr;
}

vval new_resource(void* record, int type) { return vorn_resource_value(vorn_register_resource(record, type)); }

vval shared(vval value) {
    vval_hold(&value);
    return value;
}

// Ends a resource that the script may have kept, without its destructor.
void take_back(vorn_resource* resource) {
    resource->type = -1;
    resource->ptr = nullptr;
    vorn_list_delete(resource);
}

// Calls the method "filter". The brigades are valid for this call only.
int call_filter(vval* object, kiv_stream_bucket_brigade* in, kiv_stream_bucket_brigade* out, size_t* consumed,
                bool is_closing) {
    vval input = new_resource(in, le_brigade), output = new_resource(out, le_brigade);
    vval count = consumed ? vorn_long_value(static_cast<int64_t>(*consumed)) : vorn_null_value();
    vval_make_reference(&count);
    kiv_method_result result;
    const bool came_back = vorn_guard([&] {
        result = kiv_call_script_method(object, "filter", shared(input), shared(output), shared(count),
                                        vorn_bool_value(is_closing));
    });
    take_back(input.res);
    take_back(output.res);
    if (!came_back) {
        // After a fatal error the object isn't called any more. It might fail again at the request's end, where neither
        // its time nor its attempts are limited.
        if (kiv_had_fatal_error) object->set_undef();
        vorn_bailout();
    }
    if (result.is_missing) kiv_warn("failed to call filter function");
    auto status = static_cast<int>(result.take_integer());
    if (consumed) *consumed = static_cast<size_t>(std::max<int64_t>(vval_get_long(&count.ref->val), 0));
    vval_release(&count);
    return status;
}

int kiv_user_filter_run(kiv_stream* stream, kiv_stream_filter* filter, kiv_stream_bucket_brigade* in,
                        kiv_stream_bucket_brigade* out, size_t* consumed, int flags) {
    vval* object = &filter->abstract;
    if (!object->is_object() || !kiv_object_is_alive(object)) return PSFS_ERR_FATAL;

    // When a stream goes with its last holder, its resource has ended before the closing call. The filter needs one to
    // make its last bucket, so it is lent another.
    vorn_resource* own = stream->res;
    vorn_resource* lent = own && own->type >= 0 ? nullptr : vorn_register_resource(stream, kiv_file_le_stream());
    if (lent) {
        stream->res = lent;
        stream->flags |= STREAM_FLAG_NO_FCLOSE;
    }
    if (vval* known = find_property(object, "stream");
        !known || known->is_null() || (known->is_resource() && !known->res->ptr)) // an exit may have left the last one
        set_property(object, "stream", shared(vorn_resource_value(stream->res)));

    int status = call_filter(object, in, out, consumed, flags & PSFS_FLAG_FLUSH_CLOSE);
    if (in->head && !executor_globals.exception) kiv_warn("Unprocessed filter buckets remaining on input brigade");
    kiv_stream_brigade_clear(in);
    if (status != PSFS_PASS_ON) kiv_stream_brigade_clear(out);

    vorn_unset_property(object->obj->ce, object, "stream");
    if (lent) {
        stream->res = own;
        take_back(lent);
    }
    return status;
}

void kiv_user_filter_destroy(kiv_stream_filter* filter) {
    vval* object = &filter->abstract;
    if (!object->is_object() || !kiv_object_is_alive(object)) return;
    kiv_call_script_method(object, "onclose").ignore();
    vval_release(object);
}

constexpr kiv_stream_filter_ops user_filter_ops = {kiv_user_filter_run, kiv_user_filter_destroy, "user-filter"};

// The entry of "a.b.c" is its own, or that of "a.b.*" or "a.*".
kiv_user_filter_entry* find_entry(std::string_view name) {
    vorn_array* registry = basic_globals.user_filter_map;
    if (!registry) return nullptr;
    auto* entry = vorn_hash_str_find_ptr<kiv_user_filter_entry>(registry, name);
    for (size_t dot; !entry && (dot = name.rfind('.')) != name.npos; name = name.substr(0, dot)) {
        vorn_string* pattern = vorn_strpprintf(0, "%.*s.*", static_cast<int>(dot), name.data());
        entry = vorn_hash_find_ptr<kiv_user_filter_entry>(registry, pattern);
        vorn_string_release(pattern);
    }
    return entry;
}

// Null after a warning.
vorn_class_entry* find_class(const char* name) {
    kiv_user_filter_entry* entry = find_entry(name);
    if (!entry) {
        kiv_warn(
            "Err, filter \"%s\" is not in the user-filter map, but somehow the user-filter-factory was invoked for "
            "it!?",
            name);
        return nullptr;
    }
    if (!entry->ce) entry->ce = vorn_lookup_class(entry->class_name);
    if (entry->ce) return entry->ce;
    kiv_warn("user-filter \"%s\" requires class \"%s\", but that class is not defined", name, entry->class_name->bytes);
    return nullptr;
}

kiv_stream_filter* kiv_user_filter_create(const char* name, vval* params, uint8_t persistent) {
    if (persistent) {
        kiv_warn("cannot use a user-space filter with a persistent stream");
        return nullptr;
    }
    vorn_class_entry* ce = find_class(name);
    vval object;
    if (!ce || object_init_ex(&object, ce) != SUCCESS) return nullptr;
    set_property(&object, "filtername", vorn_text_value(std::string_view(name)));
    set_property(&object, "params", params ? shared(*vval_deref(params)) : vorn_null_value());
    bool has_refused = kiv_call_script_method(&object, "oncreate").take([](vval* value) { return value->is_false(); });
    if (has_refused || executor_globals.exception) {
        vval_release(&object);
        return nullptr;
    }
    kiv_stream_filter* filter = _kiv_stream_filter_alloc(&user_filter_ops, nullptr, false);
    vval_move(&filter->abstract, &object);
    set_property(&object, "filter", new_resource(filter, le_user_filter));
    return filter;
}

constexpr kiv_stream_filter_factory kiv_user_filter_factory = {kiv_user_filter_create};

void entry_dtor(vval* value) {
    auto* entry = static_cast<kiv_user_filter_entry*>(value->ptr);
    vorn_string_release(entry->class_name);
    _efree(entry);
}

void fn_filter_register(vorn_execute_data* frame, vval* return_value) {
    vorn_string *name, *class_name;
    return_value->set_false();
    if (!read_args(frame, name, class_name)) return;
    if (!name->len) return kiv_warn("Filter name cannot be empty");
    if (!class_name->len) return kiv_warn("Class name cannot be empty");
    // Every name in the registry has its factory, so the table of factories knows all names that are taken.
    if (kiv_stream_filter_register_factory_volatile(name, &kiv_user_filter_factory) != SUCCESS) return;
    if (!basic_globals.user_filter_map) {
        auto* registry = emalloc<vorn_array>();
        vorn_hash_init(registry, 8, entry_dtor);
        basic_globals.user_filter_map = registry;
    }
    auto* entry = emalloc<kiv_user_filter_entry>();
    *entry = {nullptr, vorn_string_copy(class_name)};
    vorn_hash_add_ptr(basic_globals.user_filter_map, name, entry);
    return_value->set_true();
}

void fn_get_filters(vorn_execute_data* frame, vval* return_value) {
    if (!read_args(frame)) return;
    array_init(return_value);
    for (const vorn_hash_bucket& factory : vorn_each(_kiv_get_stream_filters_hash()))
        if (factory.key) add_next_index_str(return_value, vorn_string_copy(factory.key));
}

void bucket_dtor(vorn_resource* resource) { kiv_stream_bucket_delref(static_cast<kiv_stream_bucket*>(resource->ptr)); }

// Null after a warning.
kiv_stream_bucket_brigade* given_brigade(vorn_resource* given) {
    return static_cast<kiv_stream_bucket_brigade*>(vorn_fetch_resource(given, BRIGADE_TYPE, le_brigade));
}

// The object gets the caller's reference to the bucket.
void return_bucket(kiv_stream_bucket* bucket, vval* return_value) {
    vval resource = new_resource(bucket, le_bucket);
    object_init(return_value);
    set_property(return_value, "bucket", resource);
    set_property(return_value, "data", vorn_text_value({bucket->buf, bucket->buflen}));
    set_property(return_value, "datalen", vorn_long_value(static_cast<int64_t>(bucket->buflen)));
}

kiv_stream_bucket* bucket_with_copy(std::string_view bytes, bool persistent) {
    auto* copy = static_cast<char*>(pemalloc(bytes.size(), persistent));
    bytes.copy(copy, bytes.size());
    auto* bucket = static_cast<kiv_stream_bucket*>(pemalloc(sizeof(kiv_stream_bucket), persistent));
    *bucket = {.buf = copy, .buflen = bytes.size(), .own_buf = 1, .is_persistent = persistent, .refcount = 1};
    return bucket;
}

void fn_bucket_make_writeable(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    return_value->set_false();
    if (!read_args(frame, handle)) return;
    kiv_stream_bucket_brigade* brigade = given_brigade(handle);
    if (!brigade) return;
    if (brigade->head) return_bucket(kiv_stream_bucket_make_writeable(brigade->head), return_value);
    else return_value->set_null();
}

// The bucket's own word isn't enough: an exit may have left it in a brigade that lay at the same place on the stack.
bool is_in(const kiv_stream_bucket_brigade* brigade, const kiv_stream_bucket* bucket) {
    const kiv_stream_bucket* each = bucket->brigade == brigade ? brigade->tail : nullptr;
    while (each && each != bucket) each = each->prev;
    return each;
}

template <void (*attach)(kiv_stream_bucket_brigade*, kiv_stream_bucket*)>
void fn_bucket_attach(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    vorn_object* given;
    return_value->set_false();
    if (!read_args(frame, handle, given)) return;
    vval object = vorn_object_value(given);
    vval* resource = find_property(&object, "bucket");
    if (!resource) return kiv_warn("Object has no bucket property");
    kiv_stream_bucket_brigade* brigade = given_brigade(handle);
    if (!brigade) return;
    auto* bucket = static_cast<kiv_stream_bucket*>(vorn_fetch_resource_ex(resource, BUCKET_TYPE, le_bucket));
    if (!bucket) return;
    vorn_resource* holder = resource->res;

    if (is_in(brigade, bucket)) { // it is attached a second time, and only moves
        kiv_stream_bucket_unlink(bucket);
        kiv_stream_bucket_delref(bucket);
    }
    // A bucket that was passed on earlier may be in anyone's hands, so it is replaced rather than changed.
    std::string_view bytes{bucket->buf, bucket->buflen};
    vval* data = find_property(&object, "data");
    std::string_view wanted = data && data->is_string() ? vorn_view(data->str) : bytes;
    if (bucket->refcount > 1 || wanted.size() != bytes.size()) {
        holder->ptr = bucket_with_copy(wanted, bucket->is_persistent);
        kiv_stream_bucket_delref(std::exchange(bucket, static_cast<kiv_stream_bucket*>(holder->ptr)));
    } else if (wanted.data() != bytes.data()) {
        wanted.copy(bucket->buf, wanted.size());
    }
    ++bucket->refcount;
    attach(brigade, bucket);
    return_value->set_null();
}

void fn_bucket_new(vorn_execute_data* frame, vval* return_value) {
    vorn_resource* handle;
    std::string_view bytes;
    return_value->set_false();
    if (!read_args(frame, handle, bytes)) return;
    if (kiv_stream* stream = kiv_given_stream(handle))
        return_bucket(bucket_with_copy(bytes, stream->is_persistent), return_value);
}

void fn_nothing(vorn_execute_data*, vval*) {}

constexpr vorn_function_entry methods[] = {
    function<"filter($in, $out, &$consumed, $closing)">(fn_nothing),
    function<"onCreate()">(fn_nothing),
    function<"onClose()">(fn_nothing),
    function_table_end,
};
constexpr vorn_property_entry properties[] = {{"filtername", ""}, {"params", ""}};

constexpr vorn_constant_entry constants[] = {
    {"PSFS_PASS_ON", PSFS_PASS_ON},
    {"PSFS_FEED_ME", PSFS_FEED_ME},
    {"PSFS_ERR_FATAL", PSFS_ERR_FATAL},
    {"PSFS_FLAG_NORMAL", PSFS_FLAG_NORMAL},
    {"PSFS_FLAG_FLUSH_INC", PSFS_FLAG_FLUSH_INC},
    {"PSFS_FLAG_FLUSH_CLOSE", PSFS_FLAG_FLUSH_CLOSE},
};

int kiv_user_filters_startup(int, int module_number) {
    vorn_declare_class({.name = "kiv_user_filter", .methods = methods, .properties = properties});
    le_user_filter = vorn_register_list_destructors_ex(nullptr, nullptr, "userfilter.filter", module_number);
    le_brigade = vorn_register_list_destructors_ex(nullptr, nullptr, BRIGADE_TYPE, module_number);
    le_bucket = vorn_register_list_destructors_ex(bucket_dtor, nullptr, BUCKET_TYPE, module_number);
    if (le_user_filter < 0 || le_brigade < 0 || le_bucket < 0) return FAILURE;
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

// Streams that are closed last of all can run code that registers a filter after the registry was destroyed.
int forget_registry(int, int) {
    basic_globals.user_filter_map = nullptr;
    return SUCCESS;
}

int kiv_user_filters_request_shutdown(int, int) {
    if (vorn_array* registry = std::exchange(basic_globals.user_filter_map, nullptr)) {
        vorn_hash_destroy(registry);
        _efree(registry);
    }
    return SUCCESS;
}

} // namespace

extern const kiv_submodule kiv_submodule_user_filters = {.name = "user_filters",
                                                         .startup = kiv_user_filters_startup,
                                                         .request_startup = forget_registry,
                                                         .request_shutdown = kiv_user_filters_request_shutdown};

extern const vorn_function_entry kiv_functions_user_filters[] = {
    function<"stream_get_filters()">(fn_get_filters),
    function<"stream_filter_register($filtername, $classname)">(fn_filter_register),
    function<"stream_bucket_make_writeable($brigade)">(fn_bucket_make_writeable),
    function<"stream_bucket_prepend($brigade, $bucket)">(fn_bucket_attach<kiv_stream_bucket_prepend>),
    function<"stream_bucket_append($brigade, $bucket)">(fn_bucket_attach<kiv_stream_bucket_append>),
    function<"stream_bucket_new($stream, $buffer)">(fn_bucket_new),
    function_table_end,
};
