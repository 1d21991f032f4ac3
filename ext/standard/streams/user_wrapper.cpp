// Wrappers written in script: a class serves a scheme, and each operation on its paths and streams calls a method.
#include <sys/file.h>
#include <sys/time.h>
#include <utime.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "Vorn/runtime/vorn_constants.h"
#include "ext/standard/files/file.h"
#include "ext/standard/standard.h"
#include "main/streams/kiv_files.h"
#include "main/streams/kiv_streams.h"
#include "script_methods.h"

// Lets script classes act as stream wrappers. Registration makes a record that ties a scheme to a
// class, and the stream layer hands the embedded wrapper back to the callbacks, which find the
// record through its abstract pointer. Opening a stream or directory creates an object, calls its
// open method and, if that agrees, stores object and record in the stream, where the later
// callbacks find them and turn the method's answers into the codes the stream layer expects.
// Operations on a path alone create an object for one call and release it afterwards. Opening also
// changes two globals while script code runs and puts them back before it goes on.
struct kiv_user_stream_wrapper {
    vorn_string* protocol;
    vorn_string* class_name; // as it was registered, for messages
    // Stays null until the scheme is registered; factory_dtor takes null to mean that the record
    // is unused and can be freed.
    vorn_class_entry* ce;
    // Its abstract pointer leads back to the record around it, so a record must not be moved or
    // copied once it is set up.
    kiv_stream_wrapper wrapper;
};

// What an open stream or directory has of its own.
struct kiv_user_stream_data {
    // Borrowed: closing the stream frees this struct but leaves the record alone.
    kiv_user_stream_wrapper* wrapper;
    vval object;
};

namespace {

// Resource type of the records, set once at startup; it binds them to factory_dtor.
int le_stream_factory;

// Valid only for streams that open_with made, and only until close_with has freed the data.
kiv_user_stream_data* data_of(kiv_stream* stream) { return static_cast<kiv_user_stream_data*>(stream->abstract); }
const char* class_name_of(kiv_stream* stream) { return data_of(stream)->wrapper->class_name->bytes; }

// Stays quiet when the method is missing, so callers for which that matters look at is_missing
// themselves.
template <class... Value> kiv_method_result call(kiv_stream* stream, const char* method, Value... arguments) {
    return kiv_call_script_method(&data_of(stream)->object, method, arguments...);
}

// The same with a warning when the class lacks the method.
template <class... Value>
kiv_method_result require(kiv_user_stream_data* data, const char* method, Value... arguments) {
    kiv_method_result result = kiv_call_script_method(&data->object, method, arguments...);
    if (result.is_missing) kiv_warn("%s::%s is not implemented!", data->wrapper->class_name->bytes, method);
    return result;
}

void kiv_user_stream_statbuf_from_array(const vorn_array* array, kiv_stream_statbuf* ssb) {
    *ssb = {};
    // A key that is absent leaves its field at the zero set above: an array with only "size" => 10
    // gives st_size 10 and zeros elsewhere. Values are converted to integers and then to the
    // field's own type.
    auto fill = [=]<class Field>(const char* key, Field& field) {
        if (vval* value = vorn_hash_str_find_ind(array, key))
            field = static_cast<Field>(vval_get_long(vval_deref(value)));
    };
    fill("dev", ssb->st_dev);
    fill("ino", ssb->st_ino);
    fill("mode", ssb->st_mode);
    fill("nlink", ssb->st_nlink);
    fill("uid", ssb->st_uid);
    fill("gid", ssb->st_gid);
    fill("rdev", ssb->st_rdev);
    fill("size", ssb->st_size);
    fill("atime", ssb->st_atime);
    fill("mtime", ssb->st_mtime);
    fill("ctime", ssb->st_ctime);
    fill("blksize", ssb->st_blksize);
    fill("blocks", ssb->st_blocks);
}

// An answer that is not an array, such as false, becomes -1 and leaves ssb untouched.
int take_stat(kiv_method_result result, kiv_stream_statbuf* ssb) {
    return result.take([=](vval* value) {
        if (!value->is_array()) return -1;
        kiv_user_stream_statbuf_from_array(value->arr, ssb);
        return 0;
    });
}

void assume_end(kiv_stream* stream) {
    kiv_warn("%s::stream_eof is not implemented! Assuming EOF", class_name_of(stream));
}

// Never reports a count outside 0 to count, whatever the script answers. For a count of 10, an
// answer of 12 warns about 2 bytes too many and returns 10, and an answer of -1 returns 0.
size_t user_write(kiv_stream* stream, const char* bytes, size_t count) {
    int64_t written = require(data_of(stream), "stream_write", vorn_text_value({bytes, count})).take_integer();
    auto most = static_cast<int64_t>(count);
    if (written > most)
        kiv_warn("%s::stream_write wrote %ld bytes more data than requested (%ld written, %ld max)",
                 class_name_of(stream), written - most, written, most);
    return static_cast<size_t>(std::clamp<int64_t>(written, 0, most));
}

// Each read makes two script calls, stream_read for the bytes and then stream_eof for the end
// mark. With a count of 8192 and a string of 9000 bytes, 8192 are copied, the warning speaks of
// 808 more, and 8192 is returned.
size_t user_read(kiv_stream* stream, char* buffer, size_t count) {
    kiv_method_result result = require(data_of(stream), "stream_read", vorn_long_value(static_cast<int64_t>(count)));
    // Yields the full length of the string, not what was copied, so that the excess can be
    // measured below.
    size_t got = result.take([=](vval* value) -> size_t {
        if (value->is_undef()) return 0;
        vorn_string* bytes = vval_get_string(value);
        size_t length = bytes->len;
        // The buffer has room for count bytes only, so the copy is bounded here and not by the
        // later warning.
        std::memcpy(buffer, bytes->bytes, std::min(length, count));
        vorn_string_release(bytes);
        return length;
    });
    // Leaves before stream_eof is called, so no more script code runs on this path while an
    // exception is pending. SIZE_MAX is -1 as a size_t and marks the failure.
    if (executor_globals.exception) return SIZE_MAX;
    if (got > count)
        kiv_warn("%s::stream_read - read %zu bytes more data than requested (%zu read, %zu max) - excess data will be "
                 "lost",
                 class_name_of(stream), got - count, got, count);

    kiv_method_result has_ended = call(stream, "stream_eof");
    if (has_ended.is_missing) assume_end(stream);
    // A class that cannot tell its end is taken to have ended; otherwise a loop that reads until
    // eof would have nothing to stop it.
    if (has_ended.is_missing || has_ended.take_truth()) stream->eof = 1;
    return std::min(got, count);
}

// Shared by streams and directories, which differ only in the method's name. The method is called
// first, since it needs the object; the data goes last, and the stream must not be used through
// data_of after that. The method's answer is ignored and the result is 0.
int close_with(kiv_stream* stream, const char* method) {
    kiv_user_stream_data* data = data_of(stream);
    if (!(stream->flags & STREAM_FLAG_INHERITED)) call(stream, method).ignore();
    // The object may be gone before its stream is closed, so it is checked before its reference is
    // given up.
    if (kiv_object_is_alive(&data->object)) vval_release(&data->object);
    _efree(data);
    return 0;
}

int user_close(kiv_stream* stream, int) { return close_with(stream, "stream_close"); }

// Only the truth of the answer counts, so 1 is as good as true.
int user_flush(kiv_stream* stream) { return call(stream, "stream_flush").take_truth() ? 0 : -1; }

// Moving takes two calls: stream_seek only says whether it worked, and stream_tell then supplies
// the new position.
int user_seek(kiv_stream* stream, int64_t offset, int whence, int64_t* position) {
    kiv_method_result moved = call(stream, "stream_seek", vorn_long_value(offset), vorn_long_value(whence));
    // The mark stays on the stream, so the lack of the method is remembered beyond this call.
    if (moved.is_missing) stream->flags |= STREAM_FLAG_NO_SEEK;
    if (!moved.take_truth()) return -1;
    return require(data_of(stream), "stream_tell").take([=](vval* value) {
        // The position must be a real integer; a string such as "5" makes the seek fail and leaves
        // *position unset, although the object has already moved.
        if (!value->is_long()) return -1;
        *position = value->num;
        return 0;
    });
}

enum user_cast_kind : int { STREAM_CAST_AS_STREAM = CAST_AS_STDIO, STREAM_CAST_FOR_SELECT = CAST_AS_SELECT_FD };

int user_cast(kiv_stream* stream, int cast_as, void** result) {
    // The script is told of two kinds only: whatever is not a cast for select shows up as
    // STREAM_CAST_AS_STREAM. The exact cast_as still goes to the other stream below.
    int kind = cast_as == CAST_AS_SELECT_FD ? STREAM_CAST_FOR_SELECT : STREAM_CAST_AS_STREAM;
    return require(data_of(stream), "stream_cast", vorn_long_value(kind)).take([=](vval* value) -> int {
        // A false answer is a plain refusal and gets no warning here; the warnings below are for
        // values that claim to be a stream but cannot be used.
        if (value->is_undef() || !vval_is_true(value)) return FAILURE;
        // Being fetched, the other stream and its descriptor stay open as long as the function that asked for it runs.
        kiv_stream* other = value->is_resource() ? kiv_given_stream(value->res, nullptr) : nullptr;
        // A stream that already carries the flag is turned down, which also ends circles. If A
        // answers with B and B with A, B is flagged while it is cast, then A, and when A names B
        // again the flag is found and the cast fails.
        if (other && other != stream && !(other->flags & STREAM_FLAG_NO_FCLOSE)) {
            other->flags |= STREAM_FLAG_NO_FCLOSE; // an include is no function, and holds nothing
            const int answer = _kiv_stream_cast(other, static_cast<uint32_t>(cast_as), result, true);
            // Clearing is right because the condition above let through only streams without the
            // flag.
            other->flags &= ~uint32_t{STREAM_FLAG_NO_FCLOSE};
            return answer;
        }
        kiv_warn(other == stream ? "%s::stream_cast must not return itself"
                                 : "%s::stream_cast must return a stream resource",
                 class_name_of(stream));
        return FAILURE;
    });
}

int user_stat(kiv_stream* stream, kiv_stream_statbuf* ssb) {
    return take_stat(require(data_of(stream), "stream_stat"), ssb);
}

// The question is turned round: stream_eof answering false means the stream is alive. Only a real
// false will do, so an answer of 0, which user_read takes as "not ended", gives a warning and an
// error here.
int check_liveness(kiv_stream* stream) {
    return call(stream, "stream_eof").take([=](vval* value) {
        if (!value->is_bool() && !executor_globals.exception) assume_end(stream);
        return value->is_false() ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
    });
}

// An operation of 0 only asks whether the stream can be locked.
int lock(kiv_stream* stream, int operation) {
    // The non-blocking bit is taken off to compare the kind and put back in the script's own
    // terms: LOCK_EX | LOCK_NB becomes FILE_LOCK_EX | FILE_LOCK_NB.
    int kind = operation & ~LOCK_NB;
    int for_script = kind == LOCK_SH   ? FILE_LOCK_SH
                     : kind == LOCK_EX ? FILE_LOCK_EX
                     : kind == LOCK_UN ? FILE_LOCK_UN
                                       : 0;
    if (operation & LOCK_NB) for_script |= FILE_LOCK_NB;
    kiv_method_result result = call(stream, "stream_lock", vorn_long_value(for_script));
    // A boolean is inverted into a number, so true gives 0 and false gives 1; other types count as
    // not implemented.
    int answer = result.take(
        [](vval* value) { return value->is_bool() ? value->is_false() : int{STREAM_OPTION_NOT_IMPLEMENTED}; });
    // Replaces the answer worked out above when there is no method: a mere question gets OK
    // without a warning, and a real request fails with one.
    if (result.is_missing) {
        if (operation) kiv_warn("%s::stream_lock is not implemented!", class_name_of(stream));
        answer = operation ? STREAM_OPTION_ERR : STREAM_OPTION_OK;
    }
    errno = 0; // what an earlier system call left there would read as "would block"
    return answer;
}

// Only looks whether the method could be called and does not run it, so asking has no effect on
// the stream's contents.
bool can_truncate(kiv_stream* stream) {
    vval name = vorn_text_value("stream_truncate");
    bool is_callable =
        vorn_is_callable_ex(&name, data_of(stream)->object.obj, IS_CALLABLE_CHECK_SILENT, nullptr, nullptr, nullptr);
    vval_release(&name);
    return is_callable;
}

int truncate_to(kiv_stream* stream, int64_t size) {
    // The size arrives as a size_t and is cast to a signed type, so one of 2^63 or more turns
    // negative and is refused before the script sees it.
    if (size < 0) return STREAM_OPTION_ERR;
    return require(data_of(stream), "stream_truncate", vorn_long_value(size)).take([=](vval* value) {
        if (value->is_bool()) return value->is_true() ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
        // An undefined value is left out of this warning, since require already reports a missing
        // method.
        if (!value->is_undef()) kiv_warn("%s::stream_truncate did not return a boolean!", class_name_of(stream));
        return STREAM_OPTION_NOT_IMPLEMENTED;
    });
}

// Options of buffering, blocking and timeout all go to one method, stream_set_option, with the
// option and two values. Locking, liveness and truncation have their own methods. What pointer
// refers to depends on the option.
int user_set_option(kiv_stream* stream, int option, int value, void* pointer) {
    auto pass_on = [=](int64_t first, vval second) {
        return require(data_of(stream), "stream_set_option", vorn_long_value(option), vorn_long_value(first), second)
                       .take_truth()
                   ? STREAM_OPTION_OK
                   : STREAM_OPTION_ERR;
    };
    switch (option) {
    case STREAM_OPTION_BLOCKING: return pass_on(value, vorn_null_value());
    case STREAM_OPTION_READ_BUFFER:
    case STREAM_OPTION_WRITE_BUFFER:
        // Without a pointer to a size, the script is given the default chunk size.
        return pass_on(value, vorn_long_value(static_cast<int64_t>(pointer ? *static_cast<size_t*>(pointer)
                                                                           : KIV_DEFAULT_CHUNK_SIZE)));
    case STREAM_OPTION_READ_TIMEOUT:
        // The timeout is split into seconds and microseconds, so pointer must refer to a timeval.
        return pass_on(static_cast<timeval*>(pointer)->tv_sec,
                       vorn_long_value(static_cast<timeval*>(pointer)->tv_usec));
    case STREAM_OPTION_LOCKING: return lock(stream, value);
    case STREAM_OPTION_LIVENESS: return check_liveness(stream);
    case STREAM_OPTION_TRUNCATE:
        // A value of 0 asks whether truncation is possible, and 1 does it with the new size behind
        // pointer; other values fall through to not implemented.
        if (value == 0) return can_truncate(stream) ? STREAM_OPTION_OK : STREAM_OPTION_ERR;
        if (value == 1) return truncate_to(stream, static_cast<int64_t>(*static_cast<size_t*>(pointer)));
        [[fallthrough]];
    default: return STREAM_OPTION_NOT_IMPLEMENTED;
    }
}

constexpr kiv_stream_ops kiv_stream_userspace_ops = {.write = user_write,
                                                     .read = user_read,
                                                     .close = user_close,
                                                     .flush = user_flush,
                                                     .label = "user-space",
                                                     .seek = user_seek,
                                                     .cast = user_cast,
                                                     .stat = user_stat,
                                                     .set_option = user_set_option};

// Hands out one entry per call as a whole record, so a count of another size is refused before the
// script is called and no entry is lost.
size_t directory_read(kiv_stream* stream, char* buffer, size_t count) {
    if (count != sizeof(kiv_stream_dirent)) return 0;
    return require(data_of(stream), "dir_readdir").take([=](vval* value) -> size_t {
        // Either boolean ends the listing. The test is on the type and not on truth, so an entry
        // named "0" is still listed.
        if (value->is_undef() || value->is_bool()) return 0;
        vorn_string* name = vval_get_string(value);
        std::strncpy(buffer, name->bytes, count - 1); // it fills the rest with zeros: fread shows the whole record
        // For a name of count - 1 bytes or more strncpy writes no terminator, so it is set here
        // and the name is cut.
        buffer[count - 1] = 0;
        vorn_string_release(name);
        return count;
    });
}

int directory_close(kiv_stream* stream, int) { return close_with(stream, "dir_closedir"); }

// The seek entry of directories can only go back to the start: offset and whence are ignored, and
// success is reported whatever the method answers.
int directory_rewind(kiv_stream* stream, int64_t, int, int64_t*) {
    call(stream, "dir_rewinddir").ignore();
    return 0;
}

constexpr kiv_stream_ops kiv_stream_userspace_dir_ops = {
    .read = directory_read, .close = directory_close, .label = "user-space-dir", .seek = directory_rewind};

// Works only for wrappers set up by fn_wrapper_register, which puts the record in abstract.
kiv_user_stream_wrapper* record_of(kiv_stream_wrapper* wrapper) {
    return static_cast<kiv_user_stream_wrapper*>(wrapper->abstract);
}

// Makes the object for one operation, which the cell owns. False when there is none.
bool kiv_user_stream_create_object(kiv_user_stream_wrapper* wrapper, kiv_stream_context* context, vval* object) {
    vorn_class_entry* ce = wrapper->ce;
    // Creating the object comes last in the test, so when an earlier condition fails there is
    // nothing to release.
    if (ce->ce_flags & VORN_CLASS_NO_OBJECTS || executor_globals.exception || object_init_ex(object, ce) != SUCCESS)
        return false;
    // The property is set before the constructor runs, so the constructor can already read the
    // context; without one it is null.
    vval resource = context ? vorn_resource_value(context->res) : vorn_null_value();
    add_property_vval(object, "context", &resource);
    // Setting the property can raise an exception too, in which case the constructor is skipped
    // and the object dropped.
    if (ce->constructor && !executor_globals.exception) {
        vorn_callable constructor{{.size = sizeof(vorn_fcall_info)}, {ce->constructor, ce, ce, object->obj}};
        vval result;
        if (constructor.call(&result)) {
            vval_release(&result);
            return true;
        }
        // A pending exception already explains the failure, so the warning is kept for calls that
        // failed without one.
        if (!executor_globals.exception)
            kiv_warn("Could not execute %s::%s()", ce->name->bytes, ce->constructor->common.name->bytes);
    } else if (!executor_globals.exception) {
        return true;
    }
    // With this bit set, the release below frees the object without running its destructor.
    object->obj->gc.type_word |= OBJECT_DESTRUCTOR_CALLED; // it was never whole
    vval_release(object);
    return false;
}

// Opens a stream or a directory. `ask` calls the method on the object and says whether it agreed.
template <class Ask>
kiv_stream* open_with(kiv_stream_wrapper* wrapper, const kiv_stream_ops* ops, const char* method, const char* path,
                      const char* mode, int options, kiv_stream_context* context, Ask ask) {
    const char* outer_path = file_globals.user_stream_current_filename;
    if (outer_path && std::strcmp(path, outer_path) == 0) {
        kiv_stream_wrapper_log_error(wrapper, options, "infinite recursion prevented");
        return nullptr;
    }
    // The pointer is borrowed from the caller and is only good during this call, which is why the
    // outer value is put back below.
    file_globals.user_stream_current_filename = path;
    // A wrapper that calls itself local must not fetch from other hosts what is to be included.
    const bool was_in_include = core_globals.in_user_include;
    if (!wrapper->is_url && options & STREAM_FOR_INCLUDE && !core_globals.allow_url_include)
        core_globals.in_user_include = true;

    kiv_user_stream_data data{record_of(wrapper), {}};
    bool has_object = false, has_agreed = false;
    // Script code can end the request from within; the guard catches that so the globals can be
    // restored first.
    bool came_back = vorn_guard([&] {
        has_object = kiv_user_stream_create_object(data.wrapper, context, &data.object);
        has_agreed = has_object && ask(&data.object);
    });
    // The saved values go back, not null and false, because opens can nest. This has to come
    // before the bailout is resumed, or the globals would keep a path that is no longer valid.
    file_globals.user_stream_current_filename = outer_path;
    core_globals.in_user_include = was_in_include;
    if (!came_back) vorn_bailout();

    // No "call failed" message here, since the method was never called.
    if (!has_object) return nullptr;
    if (!has_agreed) {
        vval_release(&data.object);
        kiv_stream_wrapper_log_error(wrapper, options, "\"%s::%s\" call failed", data.wrapper->class_name->bytes,
                                     method);
        return nullptr;
    }
    // The data lived on the stack until now; from here the heap copy holds the object, and
    // close_with gives both up.
    kiv_stream* stream = _kiv_stream_alloc(ops, &(*emalloc<kiv_user_stream_data>() = data), nullptr, mode);
    vval_copy(&stream->wrapperdata, &data.object);
    return stream;
}

kiv_stream* user_open(kiv_stream_wrapper* wrapper, const char* path, const char* mode, int options,
                      vorn_string** opened_path, kiv_stream_context* context) {
    constexpr const char* method = "stream_open";
    return open_with(wrapper, &kiv_stream_userspace_ops, method, path, mode, options, context, [=](vval* object) {
        // Passed by reference so that stream_open can write the path it really opened into its
        // fourth argument.
        vval opened = vorn_null_value();
        vval_make_reference(&opened);
        // One count is used up by the call, the other keeps the value readable afterwards and is
        // dropped at the end.
        vval_hold(&opened); // the call releases its arguments
        bool has_agreed = kiv_call_script_method(object, method, vorn_text_value(path), vorn_text_value(mode),
                                                 vorn_long_value(options), opened)
                              .take_truth();
        // Taken over only if the open succeeded, the caller wants it and the script stored a
        // string; otherwise *opened_path is left as it was.
        if (has_agreed && opened_path && opened.ref->val.is_string())
            *opened_path = vorn_string_copy(opened.ref->val.str);
        vval_release(&opened);
        return has_agreed;
    });
}

// The caller's mode is ignored and "rb" used, as directory streams have no write operation.
kiv_stream* user_open_directory(kiv_stream_wrapper* wrapper, const char* path, const char*, int options, vorn_string**,
                                kiv_stream_context* context) {
    constexpr const char* method = "dir_opendir";
    return open_with(wrapper, &kiv_stream_userspace_dir_ops, method, path, "rb", options, context, [=](vval* object) {
        return kiv_call_script_method(object, method, vorn_text_value(path), vorn_long_value(options)).take_truth();
    });
}

// Calls the method on an object that is made for this alone.
template <class... Value>
kiv_method_result call_on_new(kiv_stream_wrapper* wrapper, kiv_stream_context* context, const char* method,
                              Value... arguments) {
    kiv_user_stream_data data{record_of(wrapper), {}};
    // The call would have released the arguments, so when it cannot take place they are released
    // here. The empty result then reads as failure to the callers.
    if (!kiv_user_stream_create_object(data.wrapper, context, &data.object)) {
        (..., vval_release(&arguments));
        return {};
    }
    // The object is released only after the call, and the result is handed on without it.
    kiv_method_result result = require(&data, method, arguments...);
    vval_release(&data.object);
    return result;
}

// Only true itself counts as success.
int succeeded(kiv_method_result result) {
    // Gives 1 or 0, not SUCCESS or FAILURE; a truthy answer such as 1 or "ok" still counts as
    // failure.
    return result.take([](vval* value) { return value->is_true(); });
}

// The flags go through unchanged, so the script can test them against the STREAM_URL_STAT
// constants.
int user_url_stat(kiv_stream_wrapper* wrapper, const char* path, int flags, kiv_stream_statbuf* ssb,
                  kiv_stream_context* context) {
    return take_stat(call_on_new(wrapper, context, "url_stat", vorn_text_value(path), vorn_long_value(flags)), ssb);
}

int user_unlink(kiv_stream_wrapper* wrapper, const char* path, int, kiv_stream_context* context) {
    return succeeded(call_on_new(wrapper, context, "unlink", vorn_text_value(path)));
}

int user_rename(kiv_stream_wrapper* wrapper, const char* from, const char* to, int, kiv_stream_context* context) {
    return succeeded(call_on_new(wrapper, context, "rename", vorn_text_value(from), vorn_text_value(to)));
}

int user_mkdir(kiv_stream_wrapper* wrapper, const char* path, int mode, int options, kiv_stream_context* context) {
    return succeeded(
        call_on_new(wrapper, context, "mkdir", vorn_text_value(path), vorn_long_value(mode), vorn_long_value(options)));
}

int user_rmdir(kiv_stream_wrapper* wrapper, const char* path, int options, kiv_stream_context* context) {
    return succeeded(call_on_new(wrapper, context, "rmdir", vorn_text_value(path), vorn_long_value(options)));
}

// The type behind value depends on option: a utimbuf that may be null, a C string, or an int64_t.
// Each is turned into one script value, which the call then releases.
int user_metadata(kiv_stream_wrapper* wrapper, const char* path, int option, void* value, kiv_stream_context* context) {
    vval setting;
    switch (option) {
    case STREAM_META_TOUCH:
        array_init(&setting);
        // The modification time comes first, unlike in utimbuf: modtime 100 and actime 200 give
        // [100, 200]. Without times the array stays empty, and the script can tell that none were
        // given.
        if (auto* times = static_cast<utimbuf*>(value)) {
            add_next_index_long(&setting, times->modtime);
            add_next_index_long(&setting, times->actime);
        }
        break;
    case STREAM_META_OWNER_NAME:
    case STREAM_META_GROUP_NAME: setting = vorn_text_value(static_cast<const char*>(value)); break;
    case STREAM_META_OWNER:
    case STREAM_META_GROUP:
    case STREAM_META_ACCESS: setting = vorn_long_value(*static_cast<int64_t*>(value)); break;
    // Returns before setting has been given a value, so there is nothing to release.
    default: kiv_warn("Unknown option %d for stream_metadata", option); return 0;
    }
    return succeeded(
        call_on_new(wrapper, context, "stream_metadata", vorn_text_value(path), vorn_long_value(option), setting));
}

constexpr kiv_stream_wrapper_ops kiv_user_stream_wops = {.stream_opener = user_open,
                                                         .url_stat = user_url_stat,
                                                         .dir_opener = user_open_directory,
                                                         .label = "user-space",
                                                         .unlink = user_unlink,
                                                         .rename = user_rename,
                                                         .mkdir = user_mkdir,
                                                         .rmdir = user_rmdir,
                                                         .metadata = user_metadata};

// Flag for registration. Without it the wrapper counts as local, and open_with then restricts what
// it may do during an include.
constexpr int64_t STREAM_IS_URL = 1;

// A record that was registered stays until the request's memory goes: streams that are closed after this resource still
// point to it, and their code may open more.
void factory_dtor(vorn_resource* resource) {
    auto* record = static_cast<kiv_user_stream_wrapper*>(resource->ptr);
    // Only a registration that succeeded sets the class, so a record without one is in no wrapper
    // table and can go.
    if (record->ce) return;
    vorn_string_release(record->protocol);
    vorn_string_release(record->class_name);
    _efree(record);
}

void fn_wrapper_register(vorn_execute_data* frame, vval* return_value) {
    vorn_string *protocol, *class_name;
    int64_t flags = 0;
    // False is set first, so each early return and warning below already has its answer.
    return_value->set_false();
    if (!read_args(frame, protocol, class_name, OPTIONAL, flags)) return;
    auto* record = emalloc<kiv_user_stream_wrapper>();
    *record = {vorn_string_copy(protocol),
               vorn_string_copy(class_name),
               nullptr,
               {&kiv_user_stream_wops, record, (flags & STREAM_IS_URL) != 0}};
    // From here the resource is responsible for the record, and a failure is cleaned up by
    // deleting the resource.
    vorn_resource* resource = vorn_register_resource(record, le_stream_factory);

    // The class is looked up before the scheme is tried, so with both wrong the warning is about
    // the class.
    vorn_class_entry* ce = vorn_lookup_class(class_name);
    if (!ce) {
        kiv_warn("class '%s' is undefined", class_name->bytes);
    } else if (kiv_register_url_stream_wrapper_volatile(protocol, &record->wrapper) == SUCCESS) {
        // Marks the record as in use, which makes factory_dtor leave it alone.
        record->ce = ce;
        return return_value->set_true();
    } else if (vorn_hash_exists(_kiv_stream_get_url_stream_wrappers_hash(), protocol)) {
        kiv_warn("Protocol %s:// is already defined.", protocol->bytes);
    } else {
        kiv_warn("Invalid protocol scheme specified. Unable to register wrapper class %s to %s://", class_name->bytes,
                 protocol->bytes);
    }
    // Reached on failure only: the class is still unset, so this frees the record and its two
    // strings.
    vorn_list_delete(resource);
}

void fn_wrapper_unregister(vorn_execute_data* frame, vval* return_value) {
    vorn_string* protocol;
    return_value->set_false();
    if (!read_args(frame, protocol)) return;
    // Takes the scheme out of the table but does not free the record, which open streams still
    // point to.
    if (kiv_unregister_url_stream_wrapper_volatile(protocol) != SUCCESS)
        return kiv_warn("Unable to unregister protocol %s://", protocol->bytes);
    return_value->set_true();
}

void fn_wrapper_restore(vorn_execute_data* frame, vval* return_value) {
    vorn_string* protocol;
    return_value->set_false();
    if (!read_args(frame, protocol)) return;
    // The global table holds the original wrappers, and the other one those in force now; a scheme
    // found only in the latter has nothing to go back to.
    auto* original = vorn_hash_find_ptr<kiv_stream_wrapper>(kiv_stream_get_url_stream_wrappers_hash_global(), protocol);
    if (!original) return kiv_warn("%s:// never existed, nothing to restore", protocol->bytes);
    // The same pointer in both tables means that nothing replaced the original. That earns a
    // notice but counts as success.
    if (vorn_hash_find_ptr<kiv_stream_wrapper>(_kiv_stream_get_url_stream_wrappers_hash(), protocol) == original) {
        kiv_error_docref0(nullptr, E_NOTICE, "%s:// was never changed, nothing to restore", protocol->bytes);
        return return_value->set_true();
    }
    // The result is ignored because the scheme may already have been unregistered, and then there
    // is nothing to remove before the original is put back.
    kiv_unregister_url_stream_wrapper_volatile(protocol);
    if (kiv_register_url_stream_wrapper_volatile(protocol, original) != SUCCESS)
        return kiv_warn("Unable to restore original %s:// wrapper", protocol->bytes);
    return_value->set_true();
}

// Gives script classes the names for the options, flags and kinds that the callbacks pass to their
// methods as plain numbers.
constexpr vorn_constant_entry constants[] = {
    {"STREAM_USE_PATH", STREAM_USE_PATH},
    {"STREAM_IGNORE_URL", STREAM_IGNORE_URL},
    {"STREAM_REPORT_ERRORS", STREAM_REPORT_ERRORS},
    {"STREAM_MUST_SEEK", STREAM_MUST_SEEK},
    {"STREAM_URL_STAT_LINK", STREAM_URL_STAT_LINK},
    {"STREAM_URL_STAT_QUIET", STREAM_URL_STAT_QUIET},
    {"STREAM_MKDIR_RECURSIVE", STREAM_MKDIR_RECURSIVE},
    {"STREAM_IS_URL", STREAM_IS_URL},
    {"STREAM_OPTION_BLOCKING", STREAM_OPTION_BLOCKING},
    {"STREAM_OPTION_READ_TIMEOUT", STREAM_OPTION_READ_TIMEOUT},
    {"STREAM_OPTION_READ_BUFFER", STREAM_OPTION_READ_BUFFER},
    {"STREAM_OPTION_WRITE_BUFFER", STREAM_OPTION_WRITE_BUFFER},
    {"STREAM_BUFFER_NONE", STREAM_BUFFER_NONE},
    {"STREAM_BUFFER_LINE", STREAM_BUFFER_LINE},
    {"STREAM_BUFFER_FULL", STREAM_BUFFER_FULL},
    {"STREAM_CAST_AS_STREAM", STREAM_CAST_AS_STREAM},
    {"STREAM_CAST_FOR_SELECT", STREAM_CAST_FOR_SELECT},
    {"STREAM_META_TOUCH", STREAM_META_TOUCH},
    {"STREAM_META_OWNER", STREAM_META_OWNER},
    {"STREAM_META_OWNER_NAME", STREAM_META_OWNER_NAME},
    {"STREAM_META_GROUP", STREAM_META_GROUP},
    {"STREAM_META_GROUP_NAME", STREAM_META_GROUP_NAME},
    {"STREAM_META_ACCESS", STREAM_META_ACCESS},
};

int kiv_user_streams_startup(int, int module_number) {
    le_stream_factory = vorn_register_list_destructors_ex(factory_dtor, nullptr, "stream factory", module_number);
    // Without a resource type no record could be registered, so startup fails before the constants
    // are added.
    if (le_stream_factory < 0) return FAILURE;
    vorn_register_constants(constants, module_number);
    return SUCCESS;
}

} // namespace

// A const object at namespace scope is private to its file by default; extern makes this one and
// the table below visible to the rest of the program.
extern const kiv_submodule kiv_submodule_user_streams = {.name = "user_streams", .startup = kiv_user_streams_startup};

// The first two names share one handler. In the signatures "$flags=" marks an argument that may be
// left out, matching OPTIONAL in fn_wrapper_register, where it defaults to 0.
extern const vorn_function_entry kiv_functions_user_streams[] = {
    function<"stream_wrapper_register($protocol, $classname, $flags=)">(fn_wrapper_register),
    function<"stream_register_wrapper($protocol, $classname, $flags=)">(fn_wrapper_register),
    function<"stream_wrapper_unregister($protocol)">(fn_wrapper_unregister),
    function<"stream_wrapper_restore($protocol)">(fn_wrapper_restore),
    function_table_end,
};
