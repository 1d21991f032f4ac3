// unserialize: what serialize.cpp wrote, or somebody who means harm.
//
// A value is put in its place before its elements are read, since they may refer to it; and script code may run between
// any two of them (autoloaders, unserialize methods). So places are noted as a container and a position in it, looked
// up anew for each use, and the state holds every container until the end.
#include "Vorn/base/vorn_strtod.h"
#include "Vorn/compiler/vorn_compile.h"
#include "Vorn/vm/vorn_globals.h"
#include "ext/standard/basic_globals.h"
#include "ext/standard/standard.h"
#include "incomplete_class.h"
#include "main/kiv.h"
#include "nesting.h"
#include "serialize.h"

namespace {

// Where a value lies: a cell, or an element of an array, or an object's property.
struct place {
    vorn_refcounted* container; // null: the cell
    union {
        vval* cell;
        uint64_t position;
    };
    // Bits that neither a position nor an address has.
    static constexpr uint64_t in_unread_text = uint64_t{1} << 63;
    static constexpr uint64_t is_reference = uint64_t{1} << 62;  // to an object that has another number
    static constexpr uint64_t in_whole_text = uint64_t{1} << 61; // of the object whose number stands for the position
    uint64_t without_bits() const { return position & ~(in_unread_text | is_reference | in_whole_text); }

    bool needs_class() const { return position & in_unread_text || (!container && !cell); }
    vval* find() const {
        if (!container) return position & in_whole_text ? nullptr : reinterpret_cast<vval*>(without_bits());
        vorn_array* table = container->tag() == VVAL_ARRAY ? reinterpret_cast<vorn_array*>(container)
                                                           : reinterpret_cast<vorn_object*>(container)->properties;
        const uint64_t index = without_bits();
        if (!table || index >= table->used) return nullptr;
        vval* found = vval_follow(&table->data[index].val);
        return found->is_undef() ? nullptr : found;
    }
};

// Cells that stay where they are.
struct kept_block {
    kept_block* next;
    uint32_t used;
    uint32_t size;
    vval* cells() { return reinterpret_cast<vval*>(this + 1); }
};

constexpr uint32_t MUST_WAKE = 1; // in a cell's auxiliary word: an object whose __wakeup is to be called

// What an unknown class has made by itself, while it is taken apart. No class is known in there, no script code runs
// and nothing is reported.
struct unread_text {
    kiv_incomplete_object* object; // null: what is read is no such text
    size_t number;                 // the object's
    bool may_pack;                 // other values into strings
};

} // namespace

struct kiv_unserialize_data {
    place* places; // of the values that were read, for back-references
    size_t place_count;
    size_t place_size;
    kept_block* first_kept;
    kept_block* last_kept;
    vorn_array* allowed_classes;
    uint32_t depth; // containers being read
    uint32_t interruptions;
    decltype(kiv_basic_globals::unserialize) outer;
    bool failed; // so nobody may hold what was read
    bool is_too_deep;
    bool needs_class; // for what a reference leads to
    unread_text unread;
    size_t first_packing; // the number of the first object in the outermost unread text that packs values in strings
    size_t last_called;   // the highest number that a reference in there has
    size_t last_sure;     // number before a text that may hold more values than are counted; 0: all are right
    bool has_words;       // strings that look like values were taken for mere strings (look_for_words)
};

namespace {

using bytes = const unsigned char*;

bool is_digit(unsigned char c) { return c >= '0' && c <= '9'; }
bool is_class_name_byte(unsigned char c) {
    return is_digit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c == '_' || c == '\\' || c >= 0x7F;
}

// A token's text. Nothing moves on until it has matched whole.
struct scanner {
    bytes at;
    bytes end;

    size_t left() const { return at < end ? static_cast<size_t>(end - at) : 0; }
    unsigned char peek() const { return at < end ? *at : 0; }
    bool skip(char c) { return peek() == static_cast<unsigned char>(c) && at < end && ++at; }
    bool skip(std::string_view text) {
        if (left() < text.size() || std::memcmp(at, text.data(), text.size()) != 0) return false;
        at += text.size();
        return true;
    }
    bool skip_sign() { return skip('-') || skip('+'); }
    bool skip_digits() {
        bytes start = at;
        while (is_digit(peek())) ++at;
        return at > start;
    }
    // A length or number of a value: too large a one stays too large.
    bool read_length(size_t* length) {
        bytes start = at;
        for (*length = 0; is_digit(peek()); ++at)
            if (__builtin_mul_overflow(*length, 10, length) || __builtin_add_overflow(*length, *at - '0', length))
                *length = SIZE_MAX / 16;
        return at > start;
    }
    // Bytes in quotes behind their number.
    bool skip_counted() {
        size_t length;
        if (!read_length(&length) || !skip(":\"") || left() < length) return false;
        at += length;
        return skip('"');
    }
    // Optional sign and digits, perhaps none. What is too large becomes the nearest number.
    int64_t read_number(bool* is_whole) {
        bool negative = peek() == '-';
        skip_sign();
        uint64_t magnitude = 0, limit = uint64_t{INT64_MAX} + negative;
        for (*is_whole = true; is_digit(peek()); ++at)
            *is_whole = *is_whole && !__builtin_mul_overflow(magnitude, 10, &magnitude) &&
                        !__builtin_add_overflow(magnitude, *at - '0', &magnitude) && magnitude <= limit;
        if (!*is_whole) magnitude = limit;
        return static_cast<int64_t>(negative ? -magnitude : magnitude);
    }
};

// Moves behind a value, or only behind the start of one that holds others, and counts it. Keys look like values, so
// they are taken off beforehand.
bool skip_value(scanner* text, int64_t* count) {
    scanner next = *text;
    const unsigned char token = *next.at++;
    size_t keys = 0;
    bool valid = false;
    switch (token) {
    case 'N': valid = next.skip(';'); break;
    case 'i':
    case 'b':
    case 'd':
    case 'r':
    case 'R':
        if (!next.skip(':')) return false;
        while (next.left() &&
               std::string_view("0123456789+-.EINFA").find(static_cast<char>(*next.at)) != std::string_view::npos)
            ++next.at;
        valid = next.skip(';');
        break;
    case 's': valid = next.skip(':') && next.skip_counted() && next.skip(';'); break;
    case 'a': valid = next.skip(':') && next.read_length(&keys) && next.skip(":{"); break;
    case 'O':
    case 'C':
        valid = next.skip(':') && next.skip_counted() && next.skip(':') && next.read_length(&keys) && next.skip(":{");
        break;
    }
    if (!valid || keys > next.left()) return false;
    *count += (token != 'R') - (token == 'C' ? 0 : static_cast<int64_t>(keys));
    *text = next;
    return true;
}

// Whether a class may have packed other values into a string, as it does to add something to its parent's own text.
// Whoever wrote them has given them numbers.
bool is_packed(scanner string) {
    int64_t count;
    if (!string.left() || (string.end[-1] != ';' && string.end[-1] != '}')) return false;
    string.skip("x:");
    return string.left() && skip_value(&string, &count);
}

// The library's containers put nothing into strings. Their texts begin with their flags, as in "x:i:0;" or "i:4;:".
bool is_of_container(scanner text) {
    const bool has_mark = text.skip("x:");
    return text.skip("i:") && text.skip_digits() && text.skip(';') && (has_mark || !text.left() || text.skip(':'));
}

// The string of a token that ends before the other scanner.
scanner string_between(const scanner& token, const scanner& next) {
    auto quote = static_cast<bytes>(std::memchr(token.at, '"', static_cast<size_t>(next.at - token.at)));
    return {quote + 1, next.at - 2};
}

// The number in a back-reference.
size_t number_called(scanner token) {
    size_t number = 0;
    token.at += 2;
    token.read_length(&number);
    return number;
}

// Whether a word of the class's own stands here, as the second one in "r:5;c:7;" does.
bool is_own_word(scanner text) {
    int64_t count;
    if (!text.left() || is_digit(*text.at) || skip_value(&text, &count)) return false;
    ++text.at;
    return text.skip(':') && text.skip_digits() && text.skip(';');
}

struct reader {
    bytes* cursor;
    bytes end;
    kiv_unserialize_data* state;

    // The token at the cursor, when it is one of these.
    bool read_scalar(vval* to, bool is_key) {
        scanner text{*cursor, end};
        unsigned char token = text.peek();
        if (token == 'N') {
            to->set_null();
            return text.skip("N;") && accept(text);
        }
        ++text.at;
        if (!text.skip(':')) return false;
        switch (token) {
        case 'b': {
            unsigned char digit = text.peek();
            to->set_bool(digit == '1');
            return (digit == '0' || digit == '1') && text.skip(static_cast<char>(digit)) && text.skip(';') &&
                   accept(text);
        }
        case 'i': {
            scanner number = text;
            text.skip_sign();
            if (!text.skip_digits() || !text.skip(';')) return false;
            to->set_long(read_number(&number));
            return accept(text);
        }
        case 'd': return read_float(to, text);
        case 's': return read_string(to, text, is_key);
        case 'S': return read_escaped(to, text);
        }
        return false;
    }

    int64_t read_number(scanner* text) {
        bool is_whole;
        const int64_t number = text->read_number(&is_whole);
        if (!is_whole && !state->unread.object) kiv_warn("Numerical result out of range");
        return number;
    }

    bool accept(const scanner& text) {
        *cursor = text.at;
        return true;
    }
    bool stop(bytes at) {
        *cursor = at;
        return false;
    }

    bool read_float(vval* to, scanner text) {
        auto number = reinterpret_cast<const char*>(text.at);
        if (text.skip("NAN;")) to->set_double(__builtin_nan(""));
        else if (text.skip("INF;")) to->set_double(__builtin_inf());
        else if (text.skip("-INF;")) to->set_double(-__builtin_inf());
        else {
            text.skip_sign();
            bool whole = text.skip_digits();
            if (text.skip('.') ? !text.skip_digits() && !whole : !whole) return false;
            if (text.skip('e') || text.skip('E')) {
                text.skip_sign();
                if (!text.skip_digits()) return false;
            }
            if (!text.skip(';')) return false;
            to->set_double(vorn_strtod(number, nullptr));
        }
        return accept(text);
    }

    bool read_string(vval* to, scanner text, bool is_key) {
        bytes digits = text.at;
        size_t length;
        if (!text.read_length(&length) || !text.skip(":\"")) return false;
        if (text.left() < length) return stop(digits);
        auto start = reinterpret_cast<const char*>(text.at);
        text.at += length;
        if (!text.skip('"') || !text.skip(';')) return stop(text.at);
        if (state->unread.object && !is_key) look_into({text.at - 2 - length, text.at - 2});
        if (is_key && length > 1) to->set_string(vorn_string_init_interned(start, length, false));
        else to->set_string(vorn_string_init_fast(start, length));
        return accept(text);
    }

    bool read_escaped(vval* to, scanner text) {
        bytes digits = text.at;
        size_t length;
        if (!text.read_length(&length) || !text.skip(":\"")) return false;
        if (text.left() < length) return stop(digits);
        vorn_string* decoded = vorn_string_alloc(length);
        bool valid = true;
        for (size_t i = 0; i < length && valid; ++i) {
            if (!text.left()) {
                valid = false;
            } else if (*text.at != '\\') {
                decoded->bytes[i] = static_cast<char>(*text.at++);
            } else {
                int high = text.left() > 2 ? vorn_hex_digit(text.at[1]) : -1,
                    low = high < 0 ? -1 : vorn_hex_digit(text.at[2]);
                valid = low >= 0;
                if (valid) decoded->bytes[i] = static_cast<char>(high << 4 | low);
                text.at += 3;
            }
        }
        if (valid && text.skip('"') && text.skip(';')) {
            to->set_new_string(decoded);
            return accept(text);
        }
        vorn_string_release(decoded);
        return valid && stop(text.at);
    }

    void note(const place& where) {
        if (state->place_count == state->place_size) {
            const auto size = state->place_size ? state->place_size * 2 : 32;
            state->places = erealloc_array(state->places, size);
            state->place_size = size;
        }
        state->places[state->place_count++] = where;
    }

    // Takes the value over, also when the place is gone.
    static bool store(const place& where, vval value) {
        vval* cell = where.find();
        if (cell) vval_replace(cell, &value);
        else vval_release(&value);
        return cell;
    }

    // Only a back-reference to a reference takes no number.
    bool read(const place& where) {
        if (*cursor >= end) return false;
        unsigned char token = **cursor;
        if (token != 'R') note(where);
        switch (token) {
        case 'a':
        case 'O':
        case 'C':
        case 'o': return read_container(where, token);
        case 'r':
        case 'R': return read_back_reference(where, token == 'R');
        case '}': return report_end();
        }
        return read_plain(where);
    }

    VORN_NOINLINE bool read_plain(const place& where) {
        vval value;
        return read_scalar(&value, false) && store(where, value);
    }

    bool report_end() {
        if (!state->unread.object) kiv_error_docref0(nullptr, E_NOTICE, "Unexpected end of serialized data");
        return false;
    }

    // An integer or string.
    bool read_key(vval* key) {
        if (*cursor >= end) return false;
        int64_t count;
        size_t number;
        switch (**cursor) {
        case 'a': return match_array(&count) && false;
        case 'r':
        case 'R': return match_back_reference(&number) && false;
        case '}': return report_end();
        }
        if (!read_scalar(key, true)) return false;
        return key->is_long() || key->is_string();
    }

    bool match_back_reference(size_t* number) {
        scanner text{*cursor + 1, end};
        return text.skip(':') && text.read_length(number) && text.skip(';') && accept(text);
    }

    VORN_NOINLINE bool read_back_reference(const place& where, bool shares) {
        size_t number;
        if (!match_back_reference(&number)) return false;
        if (!shares && !is_sure(number) && !state->needs_class) look_for_words(number);
        if (!is_known(number)) return false;
        vval *found = state->places[number - 1].find(), value;
        state->last_called = std::max(state->last_called, number);
        if (!found || found == where.find() || (!shares && !vval_deref(found)->is_object())) {
            if (!state->unread.object) state->needs_class |= state->has_words; // perhaps they were no mere strings
            return false;
        }
        if (shares) {
            vval_make_reference(found);
        } else {
            found = vval_deref(found);
            state->places[state->place_count - 1].position |= place::is_reference;
        }
        vval_copy(&value, found);
        return store(where, value);
    }

    bool is_sure(size_t number) const { return !state->last_sure || number <= state->last_sure; }

    // Whether a value that was read has this number. Without a class, nobody can tell which ones lie behind packed
    // values, and nothing but another unread text may refer into such a text.
    bool is_known(size_t number) {
        if (is_sure(number)) {
            if (!number || number > state->place_count) return false;
            if (state->unread.object || !state->places[number - 1].needs_class()) return true;
        }
        state->needs_class = true;
        return false;
    }

    // A string that looks like values may be nothing but a string, such as a column of a database. A reference to an
    // object tells: when its number leads to an object only without counting those values, they have no numbers. A
    // string that is packed can have mere words in it, so it must not lead to one without those either.
    VORN_NOINLINE void look_for_words(size_t number) {
        if (!is_object(number)) return;
        size_t packed = 0, deeper = 0;
        for (size_t i = state->last_sure; i < number; ++i) {
            const size_t uncounted = number - i;
            if ((uncounted == packed || uncounted == packed - deeper) && is_object(i)) return;
            const kiv_incomplete_object* unread = unread_object(i);
            if (!unread) continue;
            packed += unread->packed_count;
            deeper += unread->deeper_count;
        }
        for (size_t i = state->last_sure; i < number; ++i)
            if (kiv_incomplete_object* unread = unread_object(i)) unread->packed_count = unread->deeper_count = 0;
        state->last_sure = number;
        state->has_words = true;
    }
    // The object of an unknown class that has this number, or null.
    kiv_incomplete_object* unread_object(size_t number) const {
        const vval* found = is_object(number) ? vval_deref(find_called(number)) : nullptr;
        if (!found || found->obj->ce != basic_globals.incomplete_class) return nullptr;
        return vorn_native<kiv_incomplete_object>(found->obj);
    }
    bool is_object(size_t number) const {
        const vval* found = number <= state->place_count ? find_called(number) : nullptr;
        return found && vval_deref(found)->is_object();
    }

    // An array or object whose elements are being read.
    struct container {
        vorn_refcounted* record; // null: it is complete already
        int64_t count;
        uint64_t* given; // a bit for each of an object's declared properties that has come under its own key
        uint64_t first_given;
    };

    // Only this function and read() call each other, so what it needs stays small.
    bool read_container(const place& where, unsigned char token) {
        state->is_too_deep |= kiv_is_nested_too_deeply();
        if (state->is_too_deep) return false;
        ++state->depth;
        container begun{};
        bool done = token == 'a'   ? begin_array(where, &begun)
                    : token == 'o' ? begin_legacy_object(where, &begun)
                                   : begin_object(where, token == 'C', &begun);
        if (done && begun.record) {
            place next;
            for (; done && begun.count; --begun.count) done = begin_element(&begun, &next) && read(next);
            done = end_container(begun.record, done);
        }
        --state->depth;
        return done;
    }

    VORN_NOINLINE bool begin_element(container* begun, place* next) {
        vval key;
        if (!read_key(&key)) return false;
        vorn_refcounted* record = begun->record;
        return record->tag() == VVAL_ARRAY ? begin_array_element(reinterpret_cast<vorn_array*>(record), &key, next)
                                           : begin_property(begun, &key, next);
    }

    VORN_NOINLINE bool end_container(vorn_refcounted* record, bool done) {
        auto* object = reinterpret_cast<vorn_object*>(record);
        if (record->tag() == VVAL_OBJECT && object->ce != basic_globals.incomplete_class &&
            vorn_hash_str_exists(&object->ce->function_table, "__wakeup")) {
            if (done) {
                vval* cell = var_tmp_var(&state);
                ++record->refcount;
                cell->set_object(object);
                cell->aux = MUST_WAKE;
            } else {
                record->type_word |= OBJECT_DESTRUCTOR_CALLED; // it never was whole
            }
        }
        return done && read_end();
    }

    bool read_end() {
        if (*cursor >= end || **cursor != '}') return false;
        ++*cursor;
        return true;
    }

    bool match_array(int64_t* count) {
        scanner text{*cursor + 1, end};
        if (!text.skip(':')) return false;
        scanner number = text;
        if (!text.skip_digits() || !text.skip(":{")) return false;
        *count = read_number(&number);
        return accept(text);
    }

    // Room for this many elements is made beforehand. Each takes 6 bytes at least ("i:0;N;"); and as every array on the
    // way inwards may claim all that is left, the inner ones get a smaller part of it.
    uint32_t expected(int64_t count) const {
        size_t most = static_cast<size_t>(end - *cursor) / 6 / state->depth;
        return static_cast<uint32_t>(std::min(static_cast<size_t>(count), most));
    }

    VORN_NOINLINE bool begin_array(const place& where, container* begun) {
        int64_t count;
        if (!match_array(&count) || count > INT32_MAX) return false;
        if (!count) return store(where, vorn_empty_array_value()) && read_end();
        vorn_array* array = vorn_new_array(expected(count));
        vorn_hash_real_init_mixed(array); // positions stay
        vval value = vorn_array_value(array);
        var_push_dtor(&state, &value);
        *begun = {&array->gc, count};
        return store(where, value);
    }

    static bool begin_array_element(vorn_array* array, vval* key, place* next) {
        vval *cell, nothing = vorn_null_value();
        if (key->is_long()) {
            cell = vorn_hash_index_update(array, static_cast<uint64_t>(key->num), &nothing);
        } else {
            cell = vorn_symtable_update(array, key->str, &nothing);
            vorn_string_release(key->str);
        }
        if (cell) *next = {&array->gc, {.position = position_of(array, cell)}};
        return cell;
    }

    static uint64_t position_of(const vorn_array* table, const vval* cell) {
        return static_cast<uint64_t>(reinterpret_cast<const vorn_hash_bucket*>(cell) - table->data);
    }

    VORN_NOINLINE bool begin_object(const place& where, bool custom, container* begun) {
        scanner text{*cursor + 1, end};
        if (!text.skip(':')) return false;
        bytes digits = text.at;
        size_t length;
        if (!text.read_length(&length) || !text.skip(":\"")) return false;
        if (!length || text.left() < length) return stop(digits);
        std::string_view name{reinterpret_cast<const char*>(text.at), length};
        bytes bad = text.at;
        text.at += length;
        if (text.peek() != '"') return stop(text.at);
        while (bad < text.at && is_class_name_byte(*bad)) ++bad;
        if (bad < text.at) return stop(bad);
        if (text.left() > 1 && text.at[1] != ':') return stop(text.at + 1);

        vorn_string* class_name = vorn_string_init(name);
        vorn_class_entry* ce = find_class(class_name);
        bool done = false;
        if (ce) {
            *cursor = text.at;
            done = custom ? read_custom(where, ce, class_name) : begin_plain_object(where, ce, class_name, begun);
        }
        vorn_string_release(class_name);
        return done;
    }

    // The incomplete class for those that aren't known or allowed; null after an exception.
    vorn_class_entry* find_class(vorn_string* name) {
        vorn_class_entry* incomplete = basic_globals.incomplete_class;
        if (state->unread.object) return incomplete;
        if (state->allowed_classes) {
            vorn_string* lower = vorn_string_tolower(name);
            bool allowed = vorn_hash_exists(state->allowed_classes, lower);
            vorn_string_release(lower);
            if (!allowed) return incomplete;
        }
        vorn_class_entry* ce = vorn_lookup_class(name);
        if (has_exception()) return nullptr;
        const char* callback = core_globals.unserialize_callback_func;
        if (ce || !callback || !*callback) return ce ? ce : incomplete;

        vval function = vorn_text_value(callback); // a copy, since the function may change the directive
        ce = have_defined(name, function, incomplete);
        vval_release(&function);
        return ce;
    }

    // Asks the script's function to define the class.
    vorn_class_entry* have_defined(vorn_string* name, vval function, vorn_class_entry* incomplete) {
        const char* callback = function.str->bytes;
        vval result, argument = vorn_string_value(vorn_string_copy(name));
        result.set_undef();
        ++basic_globals.serialize_lock;
        int called = _call_user_function_ex(nullptr, &function, &result, 1, &argument, false);
        --basic_globals.serialize_lock;
        vval_release(&result);
        vval_release(&argument);
        if (has_exception()) return nullptr;
        if (called != SUCCESS) {
            kiv_warn("defined (%s) but not found", callback);
            return incomplete;
        }
        vorn_class_entry* ce = vorn_lookup_class(name);
        if (has_exception()) return nullptr;
        if (!ce) kiv_warn("Function %s() hasn't defined the class it was called for", callback);
        return ce ? ce : incomplete;
    }

    // The number behind the name and the two bytes after it.
    int64_t read_count() {
        scanner text{*cursor + 2, end};
        int64_t count = read_number(&text);
        *cursor = text.at + 2;
        return count;
    }

    // The class reads the text by itself.
    bool read_custom(const place& where, vorn_class_entry* ce, const vorn_string* name) {
        int64_t length = read_count(), present = end - *cursor;
        const bool is_inner = state->unread.object;
        if (length < 0 || length >= present) {
            if (!is_inner)
                vorn_error(E_WARNING, "Insufficient data for unserializing - %ld required, %ld present", length,
                           present);
            return false;
        }
        bytes text = *cursor;
        if (text[length] != '}') return false;

        // Back-references in the object's own text need a cell that stays.
        vval* cell = var_tmp_var(&state);
        cell->set_null();
        size_t number = state->place_count - 1;
        state->places[number] = {nullptr, {.cell = cell}};
        if (ce->unserialize) {
            auto* shared = reinterpret_cast<vorn_unserialize_data*>(state);
            const int result = ce->unserialize(cell, ce, text, static_cast<size_t>(length), shared);
            if (result != SUCCESS || state->is_too_deep || state->needs_class) return false;
        } else {
            if (!is_inner) vorn_error(E_WARNING, "Class %s has no unserializer", ce->name->bytes);
            if (object_init_ex(cell, ce) != SUCCESS) return false;
        }
        if (ce == basic_globals.incomplete_class) {
            kiv_store_class_name(cell, name->bytes, name->len);
            const unread_text outer = state->unread;
            const bool done = keep_unread(vorn_native<kiv_incomplete_object>(cell->obj), {text, text + length});
            state->unread = outer;
            if (!done) return false;
        }
        *cursor = text + length + 1;
        vval value;
        vval_copy(&value, cell);
        state->places[number] = where;
        return store(where, value);
    }

    // Keeps the text that a class made which isn't loaded. It is written again, perhaps behind other values than
    // before, and references go by numbers: each value gets the next one as it is read. Keys get none, nor does "R:".
    // Which number has the second item of this list?
    //     a:4:{i:0;O:4:"Item":0:{}                                     the list is 1, an item 2
    //     i:1;C:5:"Order":37:{a:1:{i:0;s:19:"O:8:"stdClass":0:{}";}}   an order 3, its array 4, the string 5
    //     i:2;O:4:"Item":0:{}                                          the second item 6 or 7
    //     i:3;r:6;}                                                    the same one again
    // Only Order knows. Its string may be a mere note; or Order has packed an object into it, which was given a number,
    // too, so that the item is 7. Here "r:6;" tells that it is a note: else 6 would be the packed object, and nothing
    // outside of the order can call that (look_for_words). With "r:7;" at the end, the list can't be read until the
    // class is there.
    //
    // Now a page puts a value before the order, and all behind it have other numbers. So the order's text is kept in
    // pieces: its array is a piece that is read like any other value, without its class, and gets new numbers when it
    // is written. What is text between the pieces keeps its numbers; `called` has the objects that they mean, or whose
    // text they lead into, and nothing is written when these objects have others by then.
    //
    // Behind the first object with a string that may be packed, a number may mean one value or another. That object's
    // own number, here 3, is `first_packing` and then `last_sure`; `packed_count`, here 1, is how far those behind it
    // may be off. A text that uses such numbers itself (`last_called`) is kept whole, without pieces, as is one that
    // can't be read. What lies inside of another such text fails with it: only the outermost is kept whole, or nested
    // ones would take quadratic time.
    //
    // tests/values/unread_graphs.kiv, or unserialize.kiv beside it, fails when a condition is missing here.
    VORN_NOINLINE bool keep_unread(kiv_incomplete_object* object, const scanner& text) {
        const bool is_inner = state->unread.object;
        const size_t number = state->place_count;
        object->length = text.left();
        state->unread = {object, number, !is_of_container(text)};
        if (is_inner) return read_pieces(text);

        const bool needed_class = state->needs_class;
        state->first_packing = state->last_called = 0;
        const bool is_read = read_pieces(text) && (!state->first_packing || state->last_called <= state->first_packing);
        if (!is_read) {
            state->place_count = number;
            state->is_too_deep = false;
            state->failed = true; // and nobody has the pieces
            state->last_sure = std::min(state->last_sure, number);
            object->packed_count = object->deeper_count = 0;
            keep_whole(text);
        }
        for (size_t i = number; i < state->place_count; ++i) state->places[i].position |= place::in_unread_text;
        if (!state->last_sure) state->last_sure = state->first_packing;
        return state->needs_class == needed_class;
    }

    vorn_array* begin_pieces() {
        vval pieces = vorn_array_value(vorn_new_array());
        var_push_dtor(&state, &pieces);
        vval_replace(&state->unread.object->pieces, &pieces);
        return pieces.arr;
    }

    void add_text(vorn_array* pieces, const scanner& text, int64_t count, place where = {}) {
        vval piece = vorn_string_value(vorn_string_init(reinterpret_cast<const char*>(text.at), text.left()));
        vorn_hash_next_index_insert(pieces, &piece);
        vval number = vorn_long_value(std::max(count, int64_t{0}));
        vorn_hash_next_index_insert(pieces, &number);
        for (int64_t i = 0; i < count; ++i) note(where);
    }

    // Reads what can hold references, and what is one. The class may have put anything between them.
    bool read_pieces(scanner text) {
        vorn_array* pieces = begin_pieces();
        bytes start = text.at;
        int64_t count = 0;
        for (bool in_word = false, has_own_words = false; text.left();) {
            scanner next = text;
            int64_t added = 0;
            if (in_word || !skip_value(&next, &added)) {
                has_own_words |= !in_word && is_own_word(text);
                in_word = is_class_name_byte(*text.at++);
                continue;
            }
            const unsigned char token = *text.at;
            if (token == 's') look_into(string_between(text, next));
            const bool is_own = token == 'r' && (has_own_words || is_own_word(next));
            if (is_own || (token == 'r' ? !leads_to_object(text) : token != 'a' && token != 'O' && token != 'C')) {
                if (!is_own) count += added;
                text = next;
                continue;
            }
            add_text(pieces, {start, text.at}, std::exchange(count, 0));
            vval nothing = vorn_null_value();
            const vval* cell = vorn_hash_next_index_insert(pieces, &nothing);
            reader inner{&text.at, text.end, state};
            if (!inner.read({&pieces->gc, {.position = position_of(pieces, cell)}})) return false;
            start = text.at;
        }
        add_text(pieces, {start, text.at}, count);
        return true;
    }

    bool leads_to_object(const scanner& text) {
        const size_t number = number_called(text);
        state->last_called = std::max(state->last_called, number);
        if (!is_sure(number)) return true;                             // perhaps, and reading it refuses
        if (is_in_whole_text(number)) note_call(number, false, false); // and it stays text
        return number && is_object(number);
    }

    void keep_whole(const scanner& text) {
        vorn_array* pieces = begin_pieces();
        add_text(pieces, text, count_values(text, nullptr),
                 {nullptr, {.position = state->unread.number | place::in_whole_text}});
    }

    // A string with values of the class packs them in an order that only the class knows.
    void look_into(const scanner& string) {
        if (state->unread.may_pack && is_packed(string)) note_packing(), count_values(string, string.end);
    }
    void note_packing() {
        const size_t number = state->unread.number;
        if (!state->first_packing || number < state->first_packing) state->first_packing = number;
    }

    // Counts the values in text that stays as it is, and notes what it calls by number. With an end it is a string with
    // packed values; else the whole text of an object, which can have such strings.
    int64_t count_values(scanner text, bytes packed_end) {
        const bool is_whole = !packed_end;
        const size_t own_number = state->unread.number;
        int64_t count = 0, packed = 0, deeper = 0;
        bytes deeper_end = nullptr; // of a string in a string
        size_t first_inner = 0;     // number behind the object's own
        bool may_pack = !is_of_container(text);
        for (bool in_word = false; text.left();) {
            const scanner token = text;
            const bool in_string = text.at < packed_end;
            if (in_word || !skip_value(&text, text.at < deeper_end ? &deeper : in_string ? &packed : &count)) {
                in_word = is_class_name_byte(*text.at++);
                continue;
            }
            if (*token.at == 'C') may_pack |= !is_of_container(text);
            if (*token.at == 'r' || *token.at == 'R') {
                const size_t number = number_called(token);
                if (number <= own_number || state->first_packing < own_number)
                    state->last_called = std::max(state->last_called, number);
                const bool is_inner = number > own_number && is_sure(own_number);
                if (!is_inner && is_known(number)) note_call(number, *token.at == 'R', in_string);
                else if (is_whole && (!first_inner || number < first_inner)) first_inner = number;
            }
            if (*token.at != 's' || !may_pack) continue;
            const scanner string = string_between(token, text);
            if (!is_packed(string)) continue;
            note_packing();
            bytes& string_end = in_string ? deeper_end : packed_end;
            string_end = std::max(string_end, string.end);
            text.at = string.at;
        }
        deeper = std::max(deeper, int64_t{0});
        state->unread.object->packed_count += static_cast<size_t>(std::max(packed, int64_t{0}) + deeper);
        state->unread.object->deeper_count += static_cast<size_t>(deeper);
        // What the text calls in itself has its number as long as the object has.
        if (first_inner && (state->first_packing || static_cast<int64_t>(first_inner - own_number) <= count))
            note_called(own_number, vorn_null_value());
        return count;
    }

    vval* find_called(size_t number) const {
        const place& there = state->places[number - 1];
        return there.position & place::is_reference ? nullptr : there.find();
    }

    bool is_in_whole_text(size_t number) const {
        return number && number <= state->place_count && state->places[number - 1].position & place::in_whole_text;
    }

    void note_call(size_t number, bool shares, bool in_string) {
        if (is_in_whole_text(number)) number = state->places[number - 1].without_bits();
        vval* found = find_called(number);
        if (!found) return;
        if (vval_deref(found)->is_object()) found = vval_deref(found);
        else if (!shares) return;
        else if (in_string) return note_called(state->unread.number, vorn_null_value());
        else vval_make_reference(found);
        vval value = vorn_null_value();
        if (!found->is_object() || found->obj != &state->unread.object->std) vval_copy(&value, found);
        note_called(number, value);
    }

    // Takes the value over.
    void note_called(size_t number, vval value) {
        vval& called = state->unread.object->called;
        if (!called.is_array()) called.set_new_array(vorn_new_array());
        if (!vorn_hash_index_add(called.arr, number, &value)) vval_release(&value);
    }

    bool begin_plain_object(const place& where, vorn_class_entry* ce, const vorn_string* name, container* begun) {
        if (end - *cursor < 3) {
            vorn_error(E_WARNING, "Bad unserialize data");
            return false;
        }
        int64_t count = read_count();
        if (ce->serialize) {
            vorn_error(E_WARNING, "Erroneous data format for unserializing '%s'", ce->name->bytes);
            return false;
        }
        vval object;
        if (object_init_ex(&object, ce) != SUCCESS) return false;
        if (ce == basic_globals.incomplete_class) kiv_store_class_name(&object, name->bytes, name->len);
        return begin_properties(where, object, count, begun);
    }

    VORN_NOINLINE bool begin_legacy_object(const place& where, container* begun) {
        scanner text{*cursor + 1, end};
        if (!text.skip(':')) return false;
        scanner number = text;
        if (!text.skip_digits() || !text.skip(":\"")) return false;
        int64_t count = read_number(&number);
        *cursor = text.at;
        vval object;
        object_init(&object);
        return begin_properties(where, object, count, begun);
    }

    // Takes the object over.
    bool begin_properties(const place& where, vval object, int64_t count, container* begun) {
        var_push_dtor(&state, &object);
        if (!store(where, object) || count < 0) return false;
        vorn_object* o = object.obj;
        o->handlers->get_properties(&object);
        if (!o->properties) rebuild_object_properties(o);
        *begun = {&o->gc, count, &begun->first_given, 0};
        if (size_t words = static_cast<size_t>(o->ce->default_properties_count) / 64) {
            vval bits = vorn_string_value(vorn_string_alloc((words + 1) * 8));
            begun->given = reinterpret_cast<uint64_t*>(std::memset(bits.str->bytes, 0, bits.str->len));
            var_push_dtor(&state, &bits);
            vval_release(&bits);
        }
        return count <= INT32_MAX - int64_t{o->properties->count};
    }

    static bool begin_property(container* begun, vval* key, place* next) {
        auto* object = reinterpret_cast<vorn_object*>(begun->record);
        vorn_string* written = key->is_string() ? key->str : vorn_long_to_str(key->num);
        vorn_string* name = declared_key(object->ce, written);
        if (!name) {
            vorn_string_release(written);
            return false;
        }
        vorn_array* table = vorn_own_properties(object);
        vval *cell = vorn_hash_find(table, name), nothing = vorn_null_value();
        // An object can have a public property beside a private one of the same name, and then the text has both.
        if (cell && cell->is_indirect()) {
            const auto slot = static_cast<uint64_t>(cell->indirect - object->slots());
            uint64_t &given = begun->given[slot / 64], bit = uint64_t{1} << slot % 64;
            if (vorn_string_equals(name, written)) given |= bit;
            else if (given & bit) cell = vorn_hash_find(table, name = written);
        }
        bool exists = cell;
        if (!exists) cell = vorn_hash_add_new(table, name, &nothing);
        *next = {&object->gc, {.position = position_of(table, cell)}};
        vorn_string_release(written);
        if (exists) vval_replace(vval_follow(cell), &nothing);
        return true;
    }

    // The key that the class has for the property now: its visibility may have changed since. Only a public property
    // can lie beside an ancestor's private one. The result is only borrowed; null for a malformed key.
    static vorn_string* declared_key(const vorn_class_entry* ce, vorn_string* key) {
        if (!ce->properties_info.count) return key;
        const char *class_part, *name;
        size_t length;
        if (vorn_unmangle_property_name_ex(key, &class_part, &name, &length) != SUCCESS) return nullptr;
        auto* info = vorn_hash_str_find_ptr<vorn_property_info>(&ce->properties_info, {name, length});
        bool names_class = class_part && *class_part != '*';
        if (!info || info->flags & VORN_FN_STATIC || (!class_part && info->flags & VORN_FN_SHADOW) ||
            (names_class && !vorn_equals_ci(class_part, vorn_view(ce->name))))
            return key;
        return names_class && info->flags & VORN_FN_PRIVATE ? key : info->name;
    }
};

void wake(vval* object, bool* failed) {
    if (!*failed) {
        vval method = vorn_text_value("__wakeup"), result;
        result.set_undef();
        ++basic_globals.serialize_lock;
        *failed = _call_user_function_ex(object, &method, &result, 0, nullptr, true) != SUCCESS || result.is_undef();
        --basic_globals.serialize_lock;
        vval_release(&result);
        vval_release(&method);
    }
    if (*failed) object->obj->gc.type_word |= OBJECT_DESTRUCTOR_CALLED;
}

// What the option allows, null for all classes; false when it is none.
bool read_allowed_classes(vorn_array* options, vorn_array** allowed) {
    *allowed = nullptr;
    vval* option = options ? vorn_hash_str_find(options, "allowed_classes") : nullptr;
    if (!option) return true;
    option = vval_deref(option);
    if (option->is_true()) return true;
    if (!option->is_array() && !option->is_false()) return false;
    vorn_array* names = vorn_new_array();
    *allowed = names;
    if (!option->is_array()) return true;
    for (vorn_hash_bucket& bucket : vorn_each(option->arr)) {
        vorn_string* name = vval_get_string(vval_deref(&bucket.val));
        vorn_string* lower = vorn_string_tolower(name);
        vorn_hash_add_empty_element(names, lower);
        vorn_string_release(lower);
        vorn_string_release(name);
    }
    return true;
}

void fn_unserialize(vorn_execute_data* frame, vval* return_value) {
    vorn_string* text;
    vorn_array* options = nullptr;
    return_value->set_false();
    if (!read_args(frame, text, OPTIONAL, options) || !text->len) return;

    vorn_array* allowed;
    if (!read_allowed_classes(options, &allowed)) return kiv_warn("allowed_classes option should be array or boolean");
    kiv_unserialize_data* state = kiv_var_unserialize_init();
    vorn_array* outer_allowed = std::exchange(state->allowed_classes, allowed);
    vval* result = var_tmp_var(&state);
    auto start = reinterpret_cast<bytes>(text->bytes), cursor = start;
    if (kiv_var_unserialize(result, &cursor, start + text->len, &state)) {
        vval_copy(return_value, result);
    } else if (!executor_globals.exception && !state->is_too_deep) {
        kiv_error_docref0(nullptr, E_NOTICE, "Error at offset %ld of %zu bytes", static_cast<long>(cursor - start),
                          text->len);
    }
    if (allowed) vorn_release(&allowed->gc);
    state->allowed_classes = outer_allowed;
    kiv_var_unserialize_destroy(state);
    if (return_value->is_reference()) {
        vval value;
        vval_copy(&value, &return_value->ref->val);
        vval_replace(return_value, &value);
    }
}

} // namespace

kiv_unserialize_data* kiv_var_unserialize_init() {
    kiv_enter_state(basic_globals.unserialize);
    return basic_globals.unserialize.data;
}

void kiv_var_unserialize_destroy(kiv_unserialize_data* state) {
    if (!kiv_leave_state(basic_globals.unserialize)) return;
    var_destroy(&state);
    const bool is_too_deep = state->is_too_deep;
    efree_sized<sizeof(kiv_unserialize_data)>(state);
    if (is_too_deep && !executor_globals.exception) kiv_warn("Nesting is too deep");
}

bool kiv_var_unserialize_is_too_deep(const kiv_unserialize_data* state) { return state->is_too_deep; }
bool kiv_var_unserialize_may_succeed_later(const kiv_unserialize_data* state) {
    return state->is_too_deep || state->needs_class;
}

int kiv_var_unserialize(vval* to, const unsigned char** cursor, const unsigned char* end,
                        kiv_unserialize_data** state) {
    size_t known = (*state)->place_count;
    to->set_null();
    if (reader{cursor, end, *state}.read({nullptr, {.cell = to}})) return 1;
    for (size_t i = known; i < (*state)->place_count; ++i) (*state)->places[i] = {};
    (*state)->failed = true;
    return 0;
}

vval* var_tmp_var(kiv_unserialize_data** state) {
    if (!state || !*state) return nullptr;
    kiv_unserialize_data& s = **state;
    if (!s.last_kept || s.last_kept->used == s.last_kept->size) {
        uint32_t size = s.last_kept ? std::min(s.last_kept->size * 2, 1024u) : 8;
        auto* block = static_cast<kept_block*>(_safe_emalloc(size, sizeof(vval), sizeof(kept_block)));
        *block = {nullptr, 0, size};
        (s.last_kept ? s.last_kept->next : s.first_kept) = block;
        s.last_kept = block;
    }
    vval* cell = &s.last_kept->cells()[s.last_kept->used++];
    cell->set_undef();
    cell->aux = 0;
    return cell;
}

void var_push_dtor(kiv_unserialize_data** state, vval* value) {
    if (vval* cell = var_tmp_var(state)) vval_copy(cell, value);
}

void var_replace(kiv_unserialize_data** state, vval* old_cell, vval* new_cell) {
    for (size_t i = 0; i < (*state)->place_count; ++i) {
        place& p = (*state)->places[i];
        if (!p.container && p.find() == old_cell) p.cell = new_cell;
    }
}

void var_destroy(kiv_unserialize_data** state) {
    kiv_unserialize_data& s = **state;
    _efree(s.places);
    s.places = nullptr;
    s.place_count = s.place_size = 0;
    bool failed = false;
    for (kept_block* block = std::exchange(s.first_kept, nullptr); block;) {
        for (vval* cell = block->cells(); cell < block->cells() + block->used; ++cell) {
            if (cell->aux == MUST_WAKE) wake(cell, &failed);
            // What was read whole is somebody's now: the cycle collector needn't look at every part of it.
            if (s.failed) vval_release(cell);
            else vval_release_nogc(cell);
        }
        _efree(std::exchange(block, block->next));
    }
    s.last_kept = nullptr;
}

vorn_array* kiv_var_unserialize_get_allowed_classes(kiv_unserialize_data* state) { return state->allowed_classes; }
void kiv_var_unserialize_set_allowed_classes(kiv_unserialize_data* state, vorn_array* classes) {
    state->allowed_classes = classes;
}

extern const vorn_function_entry kiv_functions_unserializer[] = {
    function<"unserialize($variable_representation, $allowed_classes=)">(fn_unserialize),
    function_table_end,
};
