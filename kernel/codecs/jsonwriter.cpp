#include "kernel/containers/dictionary.h"
#include "kernel/object/class.h"
#include "zub/atomarray.h"
#include "zub/commonsyms.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

zubclass* s_writer_class;

// Always a line feed, whatever the platform's files have.
const char s_jswonwriter_newline[] = "\n";

constexpr int64_t max_indent = 511;

// What follows the backslash for bytes that are escaped; 0 for the others.
constexpr std::array<char, 256> escapes = [] {
    std::array<char, 256> table{};
    table['\b'] = 'b';
    table['\t'] = 't';
    table['\n'] = 'n';
    table['\r'] = 'r';
    table['"'] = '"';
    table['\\'] = '\\';
    return table;
}();

// Room for `count` more bytes and the terminating zero: where they go, or null.
char* jsonwriter_room(jsonwriter* writer, int64_t count) {
    const int64_t needed = writer->length + count + 1;
    if (writer->capacity < needed) {
        if (writer->incomplete || !writer->output)
            return nullptr;
        if (sysmem_resizehandle(writer->output, 2 * needed)) {
            writer->incomplete = 1;
            return nullptr;
        }
        writer->capacity = 2 * needed;
    }
    return *writer->output + writer->length;
}

void jsonwriter_write_bytes(jsonwriter* writer, const char* text, int64_t count) {
    if (char* to = jsonwriter_room(writer, count)) {
        memcpy(to, text, count);
        to[count] = 0;
        writer->length += count;
    }
}

void jsonwriter_write(jsonwriter* writer, const char* text) {
    jsonwriter_write_bytes(writer, text, (int64_t)strlen(text));
}

void jsonwriter_writeindent(jsonwriter* writer) {
    const int64_t count = std::clamp<int64_t>(writer->depth, 0, max_indent);
    if (char* to = jsonwriter_room(writer, count)) {
        memset(to, '\t', count);
        to[count] = 0;
        writer->length += count;
    }
}

void jsonwriter_writeline(jsonwriter* writer, const char* text) {
    jsonwriter_writeindent(writer);
    jsonwriter_write(writer, text);
    jsonwriter_write(writer, s_jswonwriter_newline);
}

// `first`, unless it is 0, goes before the text.
void jsonwriter_writestring(jsonwriter* writer, const char* text, char first = 0) {
    if (!text)
        text = "";
    const auto length = (int64_t)strlen(text);
    char* const from = jsonwriter_room(writer, 2 * length + 3);
    if (!from)
        return;
    char* to = from;
    *to++ = '"';
    if (first)
        *to++ = first;
    for (const char* end = text + length; text != end; ++text) {
        const char escape = escapes[(unsigned char)*text];
        if (escape) {
            *to++ = '\\';
            *to++ = escape;
        } else {
            *to++ = *text;
        }
    }
    *to++ = '"';
    *to = 0;
    writer->length += to - from;
}

template <class... Format> void jsonwriter_writenumber(jsonwriter* writer, Format... value) {
    char text[400]; // the largest double takes 326
    char* end = std::to_chars(text, text + sizeof(text), value...).ptr;
    jsonwriter_write_bytes(writer, text, end - text);
}

void jsonwriter_writefloat(jsonwriter* writer, double value) {
    if (!std::isfinite(value)) {
        object_warn(nullptr, "detected out-of-range float value (inf or nan) when writing JSON "
                             "file, replacing with 0");
        jsonwriter_write(writer, "0.");
        return;
    }
    // Most floats of patchers are whole numbers.
    if (std::fabs(value) < 1e15 && value == (double)(int64_t)value &&
        (value != 0 || !std::signbit(value))) {
        jsonwriter_writenumber(writer, (int64_t)value);
        jsonwriter_write_bytes(writer, ".0", 2);
        return;
    }
    jsonwriter_writenumber(writer, value, std::chars_format::fixed, 15);
    if (writer->incomplete)
        return;
    const char* text = *writer->output;
    while (text[writer->length - 1] == '0' && text[writer->length - 2] != '.')
        --writer->length;
    (*writer->output)[writer->length] = 0;
}

void jsonwriter_writeentry(_dictionary_entry* entry, jsonwriter* writer) {
    if (writer->entry_written) {
        jsonwriter_write_bytes(writer, ",", 1);
        jsonwriter_write(writer, s_jswonwriter_newline);
    }
    writer->entry_written = 1;
    jsonwriter_writeindent(writer);
    jsonwriter_writestring(writer, entry->key ? entry->key->name : "");
    jsonwriter_write_bytes(writer, " : ", 3);
    jsonwriter_writeatom(writer, &entry->value);
}

// Objects of other classes have no JSON form.
long jsonwriter_writeobject(jsonwriter* writer, void* x) {
    symbol* name = header_alive(x) ? object_classname(x) : ps_;
    if (name == common_sym(dictionary)) {
        jsonwriter_writedictionary(writer, (_dictionary*)x);
    } else if (name == common_sym(atomarray)) {
        jsonwriter_writeatomarray(writer, x);
    } else if (name == common_sym(string)) {
        jsonwriter_writestring(writer, string_getptr((_string*)x));
    } else {
        jsonwriter_writestring(writer, name->name);
        return -1;
    }
    return 0;
}

void jsonwriter_initclass() {
    s_writer_class = class_new("jsonwriter", (method)jsonwriter_new, (method)jsonwriter_free,
                               sizeof(jsonwriter), nullptr, 0);
    class_addmethod(s_writer_class, (method)jsonwriter_writedictionary, "writedictionary",
                    ATYPE_CANT, 0);
    class_addmethod(s_writer_class, (method)jsonwriter_writeatomarray, "writeatomarray", ATYPE_CANT,
                    0);
    class_addmethod(s_writer_class, (method)jsonwriter_writeatom, "writeatom", ATYPE_CANT, 0);
    class_addmethod(s_writer_class, (method)jsonwriter_getoutput, "getoutput", ATYPE_CANT, 0);
    class_addmethod(s_writer_class, (method)jsonwriter_detachoutput, "detachoutput", ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_writer_class);
}

} // namespace

jsonwriter* jsonwriter_new() {
    if (!s_writer_class)
        jsonwriter_initclass();
    auto writer = (jsonwriter*)object_alloc(s_writer_class);
    if (!writer)
        return nullptr;
    writer->output = sysmem_newhandleclear(1);
    if (!writer->output) {
        freeobject(writer);
        return nullptr;
    }
    writer->capacity = 1;
    return writer;
}

void jsonwriter_free(jsonwriter* writer) {
    if (writer->output && !writer->detached)
        sysmem_freehandle(writer->output);
}

long jsonwriter_writedictionary(jsonwriter* writer, _dictionary* dictionary) {
    if (!writer || !dictionary)
        return -1;
    jsonwriter_writeline(writer, "{");
    const int64_t outer = writer->entry_written;
    writer->entry_written = 0;
    ++writer->depth;
    dictionary_funall(dictionary, (method)jsonwriter_writeentry, writer);
    --writer->depth;
    writer->entry_written = outer;
    jsonwriter_write(writer, s_jswonwriter_newline);
    jsonwriter_writeline(writer, "}");
    return writer->incomplete ? -1 : 0;
}

long jsonwriter_writeatomarray(jsonwriter* writer, void* atoms) {
    if (!writer || !atoms)
        return -1;
    // Other objects may answer for a list, too.
    const bool plain = header_alive(atoms) && object_classname(atoms) == common_sym(atomarray);
    const long count =
        plain ? ((_atomarray*)atoms)->ac : (long)object_method(atoms, common_sym(getsize));
    jsonwriter_write_bytes(writer, "[ ", 2);
    ++writer->depth;
    for (long i = 0; i < count; ++i) {
        if (i)
            jsonwriter_write_bytes(writer, ", ", 2);
        atom value = {ATYPE_NOTHING, {0}};
        if (plain)
            value = ((_atomarray*)atoms)->av[i];
        else
            object_method(atoms, common_sym(getindex), i, &value);
        jsonwriter_writeatom(writer, &value);
    }
    --writer->depth;
    jsonwriter_write_bytes(writer, " ]", 2);
    return writer->incomplete ? -1 : 0;
}

long jsonwriter_writeatom(jsonwriter* writer, atom* value) {
    if (!writer || !value)
        return -1;
    char text[32];
    long result = 0;
    switch (value->type) {
    case ATYPE_NOTHING:
        jsonwriter_write_bytes(writer, "null", 4);
        break;
    case ATYPE_LONG:
        jsonwriter_writenumber(writer, value->value.as_long);
        break;
    case ATYPE_FLOAT:
        jsonwriter_writefloat(writer, value->value.as_float);
        break;
    case ATYPE_SYM: {
        // The bare characters stand for special atoms.
        const char* name = value->value.as_sym ? value->value.as_sym->name : "";
        if ((*name == ';' || *name == ',' || *name == '$') && !name[1]) {
            snprintf(text, sizeof(text), "\"\\u%.4x\"", *name);
            jsonwriter_write(writer, text);
        } else {
            jsonwriter_writestring(writer, name);
        }
        break;
    }
    case ATYPE_OBJ:
        result = jsonwriter_writeobject(writer, value->value.as_obj);
        break;
    case ATYPE_SEMI:
        jsonwriter_writestring(writer, ";");
        result = -1;
        break;
    case ATYPE_COMMA:
        jsonwriter_writestring(writer, ",");
        result = -1;
        break;
    case ATYPE_DOLLAR:
        snprintf(text, sizeof(text), "$%ld", (long)value->value.as_long);
        jsonwriter_writestring(writer, text);
        result = -1;
        break;
    case ATYPE_DOLLSYM:
        if (value->value.as_sym)
            jsonwriter_writestring(writer, value->value.as_sym->name, '$');
        else
            jsonwriter_writestring(writer, "");
        result = -1;
        break;
    default:
        post("jsonwriter_writeatom: unsupported atom type: %d", value->type);
        jsonwriter_write_bytes(writer, "null", 4);
        result = -1;
    }
    return writer->incomplete ? -1 : result;
}

long jsonwriter_getoutput(jsonwriter* writer, char*** output) {
    if (!writer || !output)
        return -1;
    if (!sysmem_resizehandle(writer->output, writer->length + 1))
        writer->capacity = writer->length + 1;
    *output = writer->output;
    return writer->incomplete ? -1 : 0;
}

void jsonwriter_detachoutput(jsonwriter* writer, long detach) {
    writer->detached = detach != 0;
}
