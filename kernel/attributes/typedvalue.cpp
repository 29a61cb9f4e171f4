// What people type as the value of an attribute.

#include "kernel/attributes/attributevalue.h"
#include "kernel/attributes/values.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/numbertext.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

static bool is_number(const atom& a) {
    return a.type == ATYPE_LONG || a.type == ATYPE_FLOAT;
}

// Compares numbers by the text they are shown as. With six digits, a stored 1/3 and a typed
// 0.333333 look alike although their values differ.
static bool look_alike(const atom& a, const atom& b) {
    const auto write = [](char* at, const atom& number) {
        const double value = atom_getfloat(&number);
        write_float(at, value, decimals_for_sixdigits(value));
    };
    char one[longest_float_text], other[longest_float_text];
    write(one, a);
    write(other, b);
    return !strcmp(one, other);
}

// Numbers that stand there as before keep the digits that nobody saw.
static long read_numbers(const AttributeValue& before, const char* text, long* count,
                         atom** atoms) {
    if (atom_settypednumbers(count, atoms, text))
        return KERR_GENERIC;
    // Compares place by place, as far as both lists go. The whole old atom is put back, type
    // included: a typed 2.0 over a stored long 2 stays a long. Further typed numbers are kept as
    // they are.
    for (long i = 0; i < std::min(*count, before.count); ++i)
        if (is_number(before.atoms[i]) && look_alike((*atoms)[i], before.atoms[i]))
            (*atoms)[i] = before.atoms[i];
    return KERR_NONE;
}

// One text, which may stand in quotes.
static long read_symbol(const char* text, long* count, atom** atoms) {
    const long result = atom_setparse(count, atoms, text);
    // One symbol is the finished answer, with the quotes already dealt with by the parser.
    // Anything else, such as the number 12 or the two words of my file, becomes a single symbol
    // made from the whole text.
    if (result || (*count == 1 && (*atoms)->type == ATYPE_SYM))
        return result;
    // The parsed atoms are given up, and both results are reset so that they don't point to freed
    // memory.
    sysmem_freeptr(*atoms);
    *atoms = nullptr;
    *count = 0;
    return atom_setformat(count, atoms, "s", gensym(text));
}

long object_attr_readtyped(void* x, symbol* name, const char* text, long* count, atom** atoms) {
    *count = 0;
    *atoms = nullptr;
    void* const attribute = object_attr_get(x, name);
    if (!attribute)
        return KERR_GENERIC;
    // The old value is fetched before parsing, because read_numbers compares with it.
    const AttributeValue before(x, name);
    const Element kind = element_of((symbol*)object_method(attribute, common_sym(gettype)));
    switch (kind) {
    case Element::sym:
        return read_symbol(text, count, atoms);
    case Element::whole_atom: {
        const bool numbers = std::all_of(before.atoms, before.atoms + before.count, is_number) ||
                             (before.count == 1 && before.atoms->type == ATYPE_SYM &&
                              atom_getsym(before.atoms) == "<none>"_sym);
        // If the text can't be read as numbers, it falls through to the general parser, so words
        // can still replace numbers.
        if (before.count && numbers && object_attr_getsym(attribute, "style"_sym) != "text"_sym &&
            !read_numbers(before, text, count, atoms))
            return KERR_NONE;
        return atom_setparse(count, atoms, text);
    }
    case Element::obj:
    case Element::path:
    case Element::unknown:
        return atom_setparse(count, atoms, text);
    default:
        // strspn skips the leading spaces; if the text ends there, nothing was typed. For an
        // attribute of several elements this means an empty list: count 0, no atoms, no error. A
        // single number goes on to read_numbers.
        const bool emptied =
            !text[strspn(text, " ")] && (long)object_method(attribute, common_sym(getsize)) > 1;
        return emptied ? long(KERR_NONE) : read_numbers(before, text, count, atoms);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
