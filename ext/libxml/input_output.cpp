// How the library reads and writes: through the stream layer, and through the script's loader of external entities.
#include <libxml/parserInternals.h>
#include <libxml/uri.h>

#include <bit>
#include <utility>

#include "bridge.h"
#include "ext/standard/files/file.h"
#include "main/kiv.h"

xmlExternalEntityLoader kiv_libxml_default_entity_loader;

namespace {

uint32_t request_number;

// What a buffer of the library has as its context. A module may keep a buffer longer than the stream lives, even beyond
// the request, so the stream is looked up for every call. A ticket holds one count of the resource.
struct stream_ticket {
    int32_t handle;
    uint32_t request : 31;
    uint32_t closes : 1; // not set for a stream that has another owner
};

void* ticket_for(kiv_stream* stream, bool closes) {
    return std::bit_cast<void*>(stream_ticket{stream->res->handle, request_number, closes});
}

vorn_resource* resource_of(void* context) {
    auto ticket = std::bit_cast<stream_ticket>(context);
    if (ticket.request != request_number || !executor_globals.active) return nullptr;
    vval* entry = vorn_hash_index_find(&executor_globals.resource_list, ticket.handle);
    return entry ? entry->res : nullptr;
}

kiv_stream* stream_of(void* context) {
    vorn_resource* resource = resource_of(context);
    return resource && resource->type != -1 ? static_cast<kiv_stream*>(resource->ptr) : nullptr;
}

int read_stream(void* context, char* buffer, int length) {
    kiv_stream* stream = stream_of(context);
    if (!stream) return -1;
    size_t got = _kiv_stream_read(stream, buffer, length);
    return !got && stream->flags & STREAM_FLAG_READ_FAILED ? -1 : static_cast<int>(got);
}

int write_stream(void* context, const char* bytes, int length) {
    kiv_stream* stream = stream_of(context);
    if (!stream) return -1;
    size_t written = _kiv_stream_write(stream, bytes, length);
    return !written && length ? -1 : static_cast<int>(written);
}

int close_stream(void* context) {
    kiv_stream* stream = stream_of(context);
    if (stream && std::bit_cast<stream_ticket>(context).closes) return std::min(kiv_stream_close(stream), 0);
    if (vorn_resource* resource = resource_of(context)) vorn_list_delete(resource);
    return 0;
}

// The buffer takes the ticket. Without one, the ticket is given up.
xmlParserInputBuffer* new_input_buffer(void* ticket, xmlCharEncoding encoding) {
    xmlParserInputBuffer* buffer = xmlAllocParserInputBuffer(encoding);
    if (!buffer) {
        close_stream(ticket);
        return nullptr;
    }
    buffer->context = ticket;
    buffer->readcallback = read_stream;
    buffer->closecallback = close_stream;
    return buffer;
}

enum class uri_kind { malformed, path, file_url, other_url };

uri_kind kind_of(const char* uri) {
    xmlURI* parsed = xmlParseURI(uri);
    if (!parsed) return uri_kind::malformed;
    uri_kind kind = uri_kind::path;
    if (parsed->scheme)
        kind = std::string_view{parsed->scheme}.starts_with("file") ? uri_kind::file_url : uri_kind::other_url;
    xmlFreeURI(parsed);
    return kind;
}

// Scripts can't close the stream, as it is never handed to them.
kiv_stream* open_as_given(const char* url, const char* mode, bool read_only) {
    const char* path = url;
    kiv_stream_wrapper* wrapper = kiv_stream_locate_url_wrapper(url, &path, 0);
    // The library tries files that need not exist, and has a message of its own for those that should.
    kiv_stream_statbuf status;
    if (read_only && wrapper && wrapper->wops->url_stat &&
        wrapper->wops->url_stat(wrapper, path, STREAM_URL_STAT_QUIET, &status, nullptr) == -1)
        return nullptr;

    vval given; // held, since a wrapper written in script may set another context
    vval_copy(&given, &kiv_libxml_globals.stream_context);
    void* context = given.is_undef() ? kiv_default_context()
                                     : vorn_fetch_resource_ex(&given, "Stream-Context", kiv_le_stream_context());
    kiv_stream* stream = _kiv_stream_open_wrapper_ex(path, mode, STREAM_REPORT_ERRORS, nullptr,
                                                     static_cast<kiv_stream_context*>(context));
    vval_release(&given);
    return stream;
}

// An escaped NUL would cut the name short, and so open another file than the one that the script has checked.
kiv_stream* open_unescaped(const char* uri, const char* mode, bool read_only) {
    if (std::strstr(uri, "%00")) return nullptr;
    char* unescaped = _estrdup(uri);
    xmlURIUnescapeString(uri, 0, unescaped);
    kiv_stream* stream = open_as_given(unescaped, mode, read_only);
    _efree(unescaped);
    return stream;
}

kiv_stream* kiv_libxml_streams_open(const char* uri, const char* mode, bool read_only) {
    uri_kind kind = kind_of(uri);
    bool is_escaped = kind == uri_kind::path || kind == uri_kind::file_url;
    return is_escaped ? open_unescaped(uri, mode, read_only) : open_as_given(uri, mode, read_only);
}

vval text_or_null(const void* text) {
    if (!text) return vorn_null_value();
    return vorn_text_value(static_cast<const char*>(text));
}

vval describe(const xmlParserCtxt* parser) {
    static constexpr xmlParserCtxt none{};
    if (!parser) parser = &none;
    const std::pair<std::string_view, const void*> members[] = {
        {"directory", parser->directory},
        {"intSubName", parser->intSubName},
        {"extSubURI", parser->extSubURI},
        {"extSubSystem", parser->extSubSystem},
    };
    vval description;
    array_init(&description);
    for (auto [name, text] : members) {
        vval value = text_or_null(text);
        add_assoc_vval(&description, name, &value);
    }
    return description;
}

// The stream becomes the parser's, which closes it, unless native code owns it or is using it.
xmlParserInput* input_from_stream(kiv_stream* stream, xmlParserCtxt* parser) {
    bool closes = kiv_script_may_close(stream);
    if (closes) stream->flags |= STREAM_FLAG_NO_FCLOSE;
    ++stream->res->gc.refcount;
    xmlParserInputBuffer* buffer = new_input_buffer(ticket_for(stream, closes), XML_CHAR_ENCODING_NONE);
    if (!buffer) {
        kiv_libxml_ctx_error(parser, "Could not allocate parser input buffer");
        return nullptr;
    }
    xmlParserInput* input = xmlNewIOInputStream(parser, buffer, XML_CHAR_ENCODING_NONE);
    if (!input) xmlFreeParserInputBuffer(buffer);
    return input;
}

// Opens what the script's loader has answered, which is undefined when the call failed.
xmlParserInput* input_from_answer(vval* answer, const char* loader, const char* public_id, xmlParserCtxt* parser) {
    if (answer->is_undef()) {
        kiv_libxml_ctx_error(parser, "Call to user entity loader callback '%s' has failed", loader);
    } else if (answer->is_resource()) {
        if (kiv_stream* stream = kiv_given_stream(answer->res)) {
            if (xmlParserInput* input = input_from_stream(stream, parser)) return input;
        } else {
            kiv_libxml_ctx_error(
                parser, "The user entity loader callback '%s' has returned a resource, but it is not a stream", loader);
        }
    } else if (!answer->is_null()) {
        vorn_string* name = vval_get_string(answer);
        bool is_name = !executor_globals.exception && std::strlen(name->bytes) == name->len;
        xmlParserInput* input = is_name ? xmlNewInputFromFile(parser, name->bytes) : nullptr;
        vorn_string_release(name);
        if (is_name) return input;
    }
    kiv_libxml_ctx_error(parser, "Failed to load external entity \"%s\"\n", public_id ? public_id : "NULL");
    return nullptr;
}

} // namespace

void kiv_libxml_forget_streams() { request_number = (request_number + 1) & INT32_MAX; }

xmlParserInputBuffer* kiv_libxml_input_buffer_create(const char* uri, xmlCharEncoding encoding) {
    if (kiv_libxml_globals.kiv_libxml_entity_loader_disabled || !uri) return nullptr;
    kiv_stream* stream = kiv_libxml_streams_open(uri, "rb", true);
    return stream ? new_input_buffer(ticket_for(stream, true), encoding) : nullptr;
}

xmlOutputBuffer* kiv_libxml_output_buffer_create(const char* uri, xmlCharEncodingHandler* encoder, int) {
    if (!uri) return nullptr;
    uri_kind kind = kind_of(uri);
    bool has_scheme = kind == uri_kind::file_url || kind == uri_kind::other_url;
    kiv_stream* stream = has_scheme ? open_unescaped(uri, "wb", false) : kiv_libxml_streams_open(uri, "wb", false);
    if (!stream && has_scheme) stream = open_as_given(uri, "wb", false);
    if (!stream) return nullptr;
    xmlOutputBuffer* buffer = xmlAllocOutputBuffer(encoder);
    if (!buffer) {
        kiv_stream_close(stream);
        return nullptr;
    }
    buffer->context = ticket_for(stream, true);
    buffer->writecallback = write_stream;
    buffer->closecallback = close_stream;
    return buffer;
}

xmlParserInput* kiv_libxml_external_entity_loader(const char* url, const char* public_id, xmlParserCtxt* parser) {
    // Another error function means that some other user of the library in this process is parsing.
    const kiv_libxml_state& state = kiv_libxml_globals;
    if (xmlGenericError != kiv_libxml_error_handler || !core_globals.modules_activated ||
        !state.entity_loader_call.size)
        return kiv_libxml_default_entity_loader(url, public_id, parser);

    // The loader is held, since it may put another in its place.
    vorn_callable loader{state.entity_loader_call, state.entity_loader_cache};
    vval object = state.entity_loader_object;
    vval_hold(&loader.info.function_name);
    vval_hold(&object);
    vorn_string* name = vorn_get_callable_name(&loader.info.function_name);

    vval answer, arguments[] = {text_or_null(public_id), text_or_null(url), describe(parser)};
    loader.call(&answer, arguments);
    xmlParserInput* input = input_from_answer(vval_deref(&answer), name->bytes, public_id, parser);

    vorn_string_release(name);
    for (vval& argument : arguments) vval_release(&argument);
    for (vval* held : {&answer, &loader.info.function_name, &object}) vval_release(held);
    return input;
}

void kiv_libxml_set_entity_loader(const vorn_callable& loader) {
    kiv_libxml_state& state = kiv_libxml_globals;
    vorn_fcall_info call = loader.info;
    vval object{};
    if (loader.is_set()) {
        vorn_hold_callable(&call.function_name, &loader.info.function_name);
        if (loader.cache.object) object.set_object(loader.cache.object);
        vval_hold(&object);
    }
    std::swap(state.entity_loader_call, call);
    std::swap(state.entity_loader_object, object);
    state.entity_loader_cache = loader.cache;
    if (call.size) vval_release(&call.function_name);
    vval_release(&object);
}

void kiv_libxml_switch_context(vval* context, vval* old) {
    if (old) vval_move(old, &kiv_libxml_globals.stream_context);
    if (context) vval_move(&kiv_libxml_globals.stream_context, context);
}

bool kiv_libxml_disable_entity_loader(bool disable) {
    return std::exchange(kiv_libxml_globals.kiv_libxml_entity_loader_disabled, disable);
}
