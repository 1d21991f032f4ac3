// The class HashContext and the functions that feed a digest piece by piece.
#include <utility>

#include "Vorn/objects/vorn_native_class.h"
#include "ext/standard/files/file.h"
#include "hash_module.h"
#include "main/kiv.h"
#include "main/streams/kiv_streams.h"

// Null until kiv_hash_register_context_class has run. The functions below check their argument
// against this class, and hash_init makes its objects from it, so registration has to come first.
vorn_class_entry* kiv_hashcontext_ce;

namespace {

vorn_object_handlers kiv_hashctx_handlers;

void fn_construct(vorn_execute_data*, vval*) { vorn_throw_error(nullptr, "Illegal call to private/final constructor"); }

// Tells a context that can still take input from a spent one, whose context pointer is null. On
// false the callers return at once, since the warning is already out and there is no state to run
// the algorithm on.
bool is_open(const kiv_hashctx* hash, const char* function) {
    if (hash->context) return true;
    vorn_error(E_WARNING, "%s(): supplied resource is not a valid Hash Context resource", function);
    return false;
}

constexpr vorn_function_entry methods[] = {
    function<"__construct()">(fn_construct, VORN_FN_PRIVATE),
    function_table_end,
};

} // namespace

// The algorithm is finished even where nobody wants the digest, since it may hold more memory than its context.
void kiv_hashctx::release() {
    // After hash_final both pointers are null, so nothing is finished twice. The key has no line
    // of its own because finishing wipes and frees it along with the context. Binary output spares
    // the conversion to hexadecimal.
    if (context) vorn_string_release(kiv_hash_finish_as_string(ops, context, key, true));
}

void kiv_hashctx::copy_from(const kiv_hashctx& other) {
    ops = other.ops;
    options = other.options;
    // Both early returns leave context as it was, null in a new object, and fn_hash_copy
    // recognises a failed copy by that.
    if (!other.context) return;
    void* copy = kiv_hash_open(ops);
    // A result other than 0 means that the algorithm refused to copy its state.
    if (ops->copy(ops, other.context, copy) != 0) return _efree(copy);
    if (other.key) {
        // The key block is as long as the algorithm's input block, whatever the length of the
        // script's key. Each object needs its own, since finishing one of them wipes and frees the
        // block.
        auto size = static_cast<size_t>(ops->block_size);
        key = static_cast<unsigned char*>(std::memcpy(_emalloc(size), other.key, size));
    }
    context = copy;
}

void kiv_hash_register_context_class() {
    kiv_hashcontext_ce = vorn_native_class<kiv_hashctx, kiv_hashctx_handlers>::declare(
        {.name = "HashContext", .methods = methods, .flags = VORN_CLASS_FINAL, .serializable = false});
}

void fn_hash_init(vorn_execute_data* frame, vval* return_value) {
    std::string_view algorithm, key;
    int64_t options = 0;
    if (!read_args(frame, algorithm, OPTIONAL, options, key)) return;
    // Set first, so that the returns below that only warn give the script false.
    return_value->set_false();
    const kiv_hash_ops* ops = kiv_hash_named(algorithm);
    if (!ops) return;
    // A test of one bit: options of 3 ask for an HMAC too. Without the bit, a key that was passed
    // is ignored.
    bool is_hmac = options & HASH_HMAC;
    if (is_hmac && !ops->crypto) {
        return kiv_warn("HMAC requested with a non-cryptographic hashing algorithm: %s", algorithm.data());
    }
    if (is_hmac && key.empty()) return kiv_warn("HMAC requested without a key");
    auto* hash = vorn_new_native<kiv_hashctx>(return_value, kiv_hashcontext_ce);
    if (!hash) return;
    hash->ops = ops;
    hash->options = options;
    void* context = kiv_hash_open(ops);
    // This also feeds the padded key, so the data of hash_update simply follows. The returned
    // block waits in the object for the outer hash.
    if (is_hmac) hash->key = kiv_hash_hmac_start(ops, context, key);
    hash->context = context; // only now is it sure to be whole
}

void fn_hash_update(vorn_execute_data* frame, vval* return_value) {
    kiv_hashctx* hash;
    std::string_view data;
    if (!read_args(frame, of_class(hash, kiv_hashcontext_ce), data) || !is_open(hash, "hash_update")) return;
    kiv_hash_feed(hash->ops, hash->context, reinterpret_cast<const unsigned char*>(data.data()), data.size());
    return_value->set_true();
}

// The result is the number of bytes that the stream had.
void fn_hash_update_stream(vorn_execute_data* frame, vval* return_value) {
    constexpr const char* name = "hash_update_stream";
    kiv_hashctx* hash;
    vorn_resource* handle;
    int64_t length = -1; // any below 0: to the end
    if (!read_args(frame, of_class(hash, kiv_hashcontext_ce), handle, OPTIONAL, length) || !is_open(hash, name)) return;
    kiv_stream* stream = kiv_given_stream(handle);
    if (!stream) return return_value->set_false();
    // A length of -1 turns into the largest size_t, a limit that no stream reaches. The address of
    // the context is passed, not its value, so that the loop notices when script code run by the
    // stream calls hash_final on this object.
    size_t total = kiv_hash_feed_stream(hash->ops, &hash->context, stream, static_cast<size_t>(length));
    // Asked again because reading may have spent the context in the meantime.
    if (is_open(hash, name)) return_value->set_long(static_cast<int64_t>(total));
}

void fn_hash_update_file(vorn_execute_data* frame, vval* return_value) {
    constexpr const char* name = "hash_update_file";
    kiv_hashctx* hash;
    vorn_string* path;
    vorn_resource* given = nullptr;
    if (!read_args(frame, of_class(hash, kiv_hashcontext_ce), as_path(path), OPTIONAL, given) || !is_open(hash, name))
        return;
    kiv_stream* stream =
        _kiv_stream_open_wrapper_ex(path->bytes, "rb", STREAM_REPORT_ERRORS, nullptr, kiv_context_of(given));
    if (!stream) return return_value->set_false();
    kiv_hash_feed_stream(hash->ops, &hash->context, stream, SIZE_MAX);
    // Has to be asked before the stream is closed. If reading broke off, the script gets false,
    // but the bytes read until then stay in the digest.
    bool complete = kiv_stream_is_read_whole(stream);
    kiv_stream_close(stream);
    if (is_open(hash, name)) return_value->set_bool(complete);
}

void fn_hash_final(vorn_execute_data* frame, vval* return_value) {
    kiv_hashctx* hash;
    bool binary = false;
    if (!read_args(frame, of_class(hash, kiv_hashcontext_ce), OPTIONAL, binary) || !is_open(hash, "hash_final")) return;
    // Both pointers leave the object before finishing starts, as arguments are evaluated before
    // the call. The object is then spent, and its release finds nothing to free.
    return_value->set_new_string(kiv_hash_finish_as_string(hash->ops, std::exchange(hash->context, nullptr),
                                                           std::exchange(hash->key, nullptr), binary));
}

void fn_hash_copy(vorn_execute_data* frame, vval* return_value) {
    vorn_object* object;
    if (!read_args(frame, of_class(object, kiv_hashcontext_ce))) return;
    vval from;
    from.set_object(object);
    return_value->set_object(object->handlers->clone_obj(&from));
    // One test for two cases: the source was already spent, or its algorithm refused to copy.
    if (vorn_native<kiv_hashctx>(return_value->obj)->context) return;
    // The useless clone is held by return_value alone and would leak if false were written over
    // it.
    vval_release(return_value);
    return_value->set_false();
}
