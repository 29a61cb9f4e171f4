/*
 * Formats text answers into a caller's buffer of 512 bytes, labels methods for menus, and finds
 * objects through what is bound to a symbol at the moment, without keeping state of its own
 * between calls.
 */
#include "objects/object_class.h"

#include "kernel/object/header.h"
#include "kernel/text/wholechars.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

constexpr long answer_size = 512;

void write_answer(char* text, const char* format, ...) {
    char whole[answer_size + 1]; // the byte behind a cut text tells where its last character ends
    NumberLocale numbers;
    va_list arguments;
    va_start(arguments, format);
    long length = vsnprintf(whole, sizeof whole, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length that the whole text would have. 511 bytes still fit with their
    // closing zero; from 512 on the text is cut to at most 511, less if that would split a
    // character.
    if (length >= answer_size)
        length = whole_characters(whole, answer_size - 1);
    else if (length < 0)
        length = 0;
    memcpy(text, whole, length);
    text[length] = 0;
}

void name_method(zubclass* c, const char* selector, const char* label) {
    atom text = symbol_value(gensym(label));
    object_addattr_atoms(class_getmethod_object(c, gensym(selector)), "label", ps_symbol, 0, 1,
                         &text);
}

void* box_being_made() {
    return common_sym(hash_B)->thing;
}

binbuf* preset_being_stored() {
    return (binbuf*)bound_object("_preset"_sym, "binbuf"_sym);
}

void* named_receiver(void* x, long argc, const atom* argv) {
    if (argc > 0 && argv[0].type == ATYPE_SYM)
        return bound_object(argv[0].value.as_sym);
    object_error(x, "missing or incorrect arguments to send");
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
