/*
 * Turns lists of atoms into text and back, compares, allocates and copies them, and puts arguments
 * in place of placeholders. Text for a caller's buffer goes through put_atom and put, which keep
 * it in bounds; atom_string and attostr print numbers into buffers of their own, one per function
 * and thread. The allocating and copying functions share one convention: a count and a pointer
 * that are both set name a buffer of the caller's, otherwise a new block is made.
 */
#include "kernel/containers/atomlist.h"

#include "kernel/text/wholechars.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string>

namespace {

constexpr long longest_text = 32767; // as long as a symbol can be

// Room for the longest number, with decimals.
using number_text = char[352];

const char* print(number_text& text, const char* prefix, int64_t value) {
    char* const end = stpcpy(text, prefix);
    *std::to_chars(end, std::end(text) - 1, value).ptr = 0;
    return text;
}

// The largest double has 309 digits before the point; with a sign, the point and 6 decimals that
// makes 317 characters, so to_chars doesn't run out of room.
const char* print(number_text& text, double value, int decimals) {
    *std::to_chars(text, std::end(text) - 1, value, std::chars_format::fixed, decimals).ptr = 0;
    return text;
}

const char* name_of(const symbol* s) {
    return s ? s->name : "";
}

const char* class_of(void* x) {
    return x ? object_classname(x)->name : "NULL";
}

const char* dollar_text(const symbol* s) {
    return gensym(("$" + std::string(name_of(s))).c_str())->name;
}

// Writes a text and a blank into a buffer that has room for `room` bytes, and returns the length.
long put(char* to, long room, const char* text, const char* end) {
    // What doesn't fit is cut by whole_characters. With a room of 4, "abc" fits with its zero but
    // without the blank; with a room of 3 only "ab" is left.
    long length = strlen(text);
    if (length >= room)
        length = whole_characters(text, std::max(room - 1, 0L));
    memcpy(to, text, length);
    if (*end && length + 1 < room)
        to[length++] = *end;
    if (room > 0)
        to[length] = 0;
    return length;
}

// Floats get 6 decimals here, but 2 in atom_string. Semicolons, commas and other types write
// nothing, not even a zero, so the text before them must already be terminated.
long put_atom(char* to, long room, const atom* a) {
    number_text number;
    switch (a->type) {
    case ATYPE_LONG:
        return put(to, room, print(number, "", a->value.as_long), " ");
    case ATYPE_FLOAT:
        return put(to, room, print(number, a->value.as_float, 6), " ");
    case ATYPE_SYM:
        return put(to, room, name_of(a->value.as_sym), " ");
    case ATYPE_OBJ:
        return put(to, room, class_of(a->value.as_obj), " ");
    case ATYPE_DOLLAR:
        return put(to, room, print(number, "$", a->value.as_long), " ");
    case ATYPE_DOLLSYM:
        return put(to, room, dollar_text(a->value.as_sym), "");
    default:
        return 0;
    }
}

// The text in place of a placeholder's digit.
std::string text_for(long digit, long ac, const atom* av, bool keepunmatched) {
    // The digit is an index into av, counted from 0: "#1" takes av[1], the second atom.
    if (digit < ac)
        return atom_string(&av[digit]);
    return keepunmatched ? "#" + std::to_string(digit) : "0";
}

atom value_for(int64_t digit, long ac, const atom* av, bool keepunmatched) {
    if (digit < ac)
        return av[digit];
    // A missing argument becomes the long 0 or, when kept, a symbol of at most 7 characters: the
    // number 1234567 gives "#123456".
    atom value = {};
    value.type = ATYPE_LONG;
    if (keepunmatched)
        atom_setsym(&value, gensym(("#" + std::to_string(digit)).substr(0, 7).c_str()));
    return value;
}

std::string cut(std::string text) {
    if (text.size() > longest_text)
        text.resize(whole_characters(text.c_str(), longest_text));
    return text;
}

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

} // namespace

const char* atom_string(const atom* a) {
    // Holds a number's text until the thread's next call, so a caller that needs two texts at once
    // must copy the first.
    static thread_local number_text number;
    if (!a)
        return "?";
    if (a->type == ATYPE_FLOAT)
        return print(number, a->value.as_float, 2);
    if (a->type == ATYPE_LONG)
        return print(number, "", a->value.as_long);
    if (a->type == ATYPE_DOLLAR)
        return print(number, "$", a->value.as_long);
    return attostr(a->type, &a->value);
}

// Here value points to the bare value, not to the atom around it. Floats give "?", so atom_string
// prints them before it gets here.
const char* attostr(long type, const void* value) {
    static thread_local number_text number;
    switch (type) {
    case ATYPE_NOTHING:
        return "(end)";
    case ATYPE_LONG:
        return print(number, "", *(const int64_t*)value);
    case ATYPE_SYM:
        return name_of(*(symbol* const*)value);
    case ATYPE_OBJ:
        return class_of(*(void* const*)value);
    case ATYPE_SEMI:
        return ";";
    case ATYPE_COMMA:
        return ",";
    case ATYPE_DOLLAR:
        return print(number, "$", *(const int64_t*)value);
    case ATYPE_DOLLSYM:
        return dollar_text(*(symbol* const*)value);
    default:
        return "?";
    }
}

long appendatom(const atom* a, char* text, long size) {
    const long length = strlen(text);
    return length + put_atom(text + length, size - length, a);
}

long atoms_totext_bounded(char* text, long size, long ac, const atom* av) {
    if (!text || size <= 0)
        return 0;
    *text = 0;
    long length = 0;
    for (long i = 0; i < ac && length + 1 < size; ++i)
        length += put_atom(text + length, size - length, &av[i]);
    if (length > 0 && text[length - 1] == ' ')
        text[length - 1] = 0;
    return length;
}

long atoms_totext(char* text, long ac, const atom* av) {
    return atoms_totext_bounded(text, INT64_MAX, ac, av);
}

long text_toatoms(const char* text, int16_t* ac, atom* av, long capacity) {
    *ac = 0;
    char token[READATOM_TOKEN_SIZE];
    char* source = const_cast<char*>(text);
    const long length = strlen(text);
    long position = 0;
    atom value;
    while (readatom(token, &source, &position, length, &value)) {
        // Checked only when another atom has been read, so a text with exactly capacity atoms
        // succeeds. On failure av keeps those that fit and ac their count, which must stay within
        // 16 bits.
        if (*ac >= std::min(capacity, (long)INT16_MAX))
            return KERR_GENERIC;
        av[(*ac)++] = value;
    }
    return KERR_NONE;
}

long atom_toint(const atom* a) {
    return a->type == ATYPE_LONG || a->type == ATYPE_FLOAT ? atom_getlong(a) : 0;
}

double atom_tofloat(const atom* a) {
    return a->type == ATYPE_LONG || a->type == ATYPE_FLOAT ? atom_getfloat(a) : 0;
}

long atom_equal(const atom* a, const atom* b) {
    if (!a || !b)
        return 0;
    if (a->type == ATYPE_FLOAT && b->type == ATYPE_LONG)
        std::swap(a, b);
    if (a->type == ATYPE_LONG && b->type == ATYPE_FLOAT) {
        const double value = b->value.as_float;
        // The long 3 equals 3.0005 but not 2.9999, whose fraction is 0.9999. fabs makes negative
        // values work alike: floor alone would give -3.0005 a fraction of 0.9995.
        return atom_getlong(b) == a->value.as_long && fabs(value) - floor(fabs(value)) < 0.001;
    }
    if (a->type != b->type)
        return 0;
    switch (a->type) {
    case ATYPE_LONG:
        return a->value.as_long == b->value.as_long;
    case ATYPE_FLOAT:
        return a->value.as_float == b->value.as_float;
    case ATYPE_SYM:
        return a->value.as_sym == b->value.as_sym;
    // Objects and dollar atoms equal nothing, not even themselves.
    default:
        return 0;
    }
}

long atom_alloc(long* ac, atom** av, char* alloc) {
    if (!ac || !av)
        return KERR_GENERIC;
    if (*ac && *av) {
        if (alloc)
            *alloc = 0;
        return KERR_NONE;
    }
    return atom_alloc_array(1, ac, av, alloc);
}

long atom_alloc_array(long minsize, long* ac, atom** av, char* alloc) {
    if (!ac || !av)
        return KERR_GENERIC;
    const bool supplied = *ac && *av;
    if (alloc)
        *alloc = !supplied;
    if (supplied) {
        if (*ac < minsize)
            return KERR_GENERIC;
        *ac = minsize;
        return KERR_NONE;
    }
    *av = minsize > 0 && (uint64_t)minsize < SIZE_MAX / sizeof(atom)
              ? (atom*)sysmem_newptr(minsize * sizeof(atom))
              : nullptr;
    *ac = *av ? minsize : 0;
    // A minsize of 0 with no buffer supplied also ends as KERR_OUT_OF_MEMORY, which makes
    // copyatoms fail for an empty list without a buffer.
    return *av ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long copyatoms(long ac, const atom* av, long* outac, atom** outav) {
    if (!outac || !outav)
        return KERR_GENERIC;
    ac = std::max(ac, 0L);
    // A short buffer isn't an error: 6 atoms into 4 places copies the first 4 and returns
    // KERR_NONE.
    if (*outac && *outav)
        *outac = std::min(ac, *outac);
    else if (atom_alloc_array(ac, outac, outav, nullptr))
        return KERR_GENERIC;
    if (*outac > 0)
        memmove(*outav, av, *outac * sizeof(atom));
    return KERR_NONE;
}

long cloneatoms(long ac, const atom* av, long* outac, atom** outav) {
    const long result = copyatoms(ac, av, outac, outav);
    for (long i = 0; !result && i < *outac; ++i) {
        atom& a = (*outav)[i];
        if (a.type != ATYPE_OBJ || !a.value.as_obj)
            continue;
        // An object that can't be cloned stays shared with the source, unlike in atomarray_clone,
        // which leaves null.
        if (void* const clone = object_clone(a.value.as_obj))
            a.value.as_obj = clone;
        else
            cpost("cloneatoms: non-clonable object; class is %s", class_of(a.value.as_obj));
    }
    return result;
}

// With av holding a and 7 and the prefix '#', the symbol "#1" becomes the long 7, "#1x" the symbol
// 7x, and "#12" the symbol 72, since only one digit behind the prefix counts and the rest is kept
// as text.
long atom_replacearg(atom* a, long ac, const atom* av, char prefix, long keepunmatched,
                     long keepstring) {
    if (!a)
        return 0;
    _string* const string = atomisstring(a) ? (_string*)a->value.as_obj : nullptr;
    if (string || a->type == ATYPE_SYM) {
        const char* const text = string ? string_getptr(string) : name_of(a->value.as_sym);
        if (!text || text[0] != prefix || !is_digit(text[1]))
            return 0;
        const long digit = text[1] - '0';
        if (!text[2]) {
            *a = value_for(digit, ac, av, keepunmatched);
        } else {
            const std::string replaced = cut(text_for(digit, ac, av, keepunmatched) + (text + 2));
            if (string)
                atom_setobj(a, string_new(replaced.c_str()));
            else
                atom_setsym(a, gensym(replaced.c_str()));
        }
        // Freed only now, because the replacement was built from its text. With keepstring set,
        // freeing it is up to the caller.
        if (string && !keepstring)
            object_free(string);
        return 1;
    }
    if (prefix != '$')
        return 0;
    if (a->type == ATYPE_DOLLAR && a->value.as_long >= 0) {
        *a = value_for(a->value.as_long, ac, av, keepunmatched);
        return 1;
    }
    if (a->type == ATYPE_DOLLSYM && is_digit(name_of(a->value.as_sym)[0])) {
        // The name lacks the dollar sign: 1x stands for "$1x", so the digit is at 0 and the rest
        // begins at 1.
        const char* const text = a->value.as_sym->name;
        atom_setsym(
            a, gensym(cut(text_for(text[0] - '0', ac, av, keepunmatched) + (text + 1)).c_str()));
        return 1;
    }
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
