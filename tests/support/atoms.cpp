/*
 * Builds single atoms and turns atoms, attributes, binbufs and dictionaries into short texts, so
 * that tests can compare them as strings. The forms of describe end in the one for a single atom,
 * which puts a letter or sign for the type before the value, so a long 1 and a float 1 stay
 * different. Atoms and writers that the kernel hands out are freed here after their text is taken.
 */
#include "tests/support/atoms.h"

#include "zub/json.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cctype>
#include <charconv>

// Writes the number into the value whatever the type is, so it fits types whose value is a long,
// such as a dollar with its number, or those without a value, such as the separators.
atom typed_atom(int type, long value) {
    atom made = {int16_t(type), {0}};
    made.value.as_long = value;
    return made;
}

atom long_atom(long value) {
    return typed_atom(ATYPE_LONG, value);
}

atom float_atom(double value) {
    atom made = {ATYPE_FLOAT, {0}};
    made.value.as_float = value;
    return made;
}

atom symbol_atom(const char* name) {
    atom made = {ATYPE_SYM, {0}};
    made.value.as_sym = gensym(name);
    return made;
}

atom object_atom(void* x) {
    atom made = {ATYPE_OBJ, {0}};
    made.value.as_obj = x;
    return made;
}

atom dollar_symbol_atom(const char* name) {
    atom made = symbol_atom(name);
    made.type = ATYPE_DOLLSYM;
    return made;
}

static std::string describe(const atom& value) {
    char text[64];
    switch (value.type) {
    case ATYPE_LONG:
        return "l" + std::to_string(value.value.as_long);
    case ATYPE_FLOAT:
        // Six digits hide the noise of rounding: 0.1 gives "f0.1" and a third gives "f0.333333".
        // The result doesn't depend on the locale.
        return "f" + std::string(text, std::to_chars(text, text + sizeof text, value.value.as_float,
                                                     std::chars_format::general, 6)
                                           .ptr);
    case ATYPE_SYM:
        return std::string("s") + (value.value.as_sym ? value.value.as_sym->name : "(null)");
    case ATYPE_OBJ:
        return "o";
    case ATYPE_SEMI:
        return ";";
    case ATYPE_COMMA:
        return ",";
    case ATYPE_DOLLAR:
        return "$" + std::to_string(value.value.as_long);
    case ATYPE_DOLLSYM:
        return std::string("$$") + value.value.as_sym->name;
    default:
        return "?" + std::to_string(value.type);
    }
}

std::string describe(long count, const atom* atoms) {
    std::string text;
    for (long i = 0; i < count; ++i)
        text += (i ? " " : "") + describe(atoms[i]);
    return text;
}

std::string describe(const std::vector<atom>& atoms) {
    return describe(long(atoms.size()), atoms.data());
}

std::string describe(void* x, const char* attribute) {
    // If the attribute yields nothing, the count stays 0 and the text is empty.
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(x, gensym(attribute), &count, &atoms);
    const std::string text = describe(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

std::vector<atom> atoms_of(binbuf* x) {
    std::vector<atom> atoms;
    long type_position = 0, value_position = 0;
    // The two positions are moved on by each call, until a nonzero answer ends the loop.
    for (atom next; !binbuf_getatom(x, &type_position, &value_position, &next);)
        atoms.push_back(next);
    return atoms;
}

// Without blanks between the parts.
static std::string in_one_line(const char* text) {
    std::string line;
    for (bool quoted = false; *text; ++text) {
        // A quote after a backslash belongs to the text and doesn't end it. The character before
        // is read for this, so the text must not begin with a quote; that of a dictionary begins
        // with a brace.
        if (*text == '"' && text[-1] != '\\')
            quoted = !quoted;
        if (quoted || !isspace((unsigned char)*text))
            line += *text;
    }
    return line;
}

std::string json(_dictionary* d) {
    if (!d)
        return "(none)";
    jsonwriter* const writer = jsonwriter_new();
    char** text = nullptr;
    std::string line;
    // If the writer fails the line stays empty, which differs from the "(none)" of a null
    // dictionary.
    if (!jsonwriter_writedictionary(writer, d) && !jsonwriter_getoutput(writer, &text))
        line = in_one_line(*text);
    object_free(writer);
    return line;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
