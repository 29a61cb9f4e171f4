/*
 * A string object that owns one zero-terminated block and knows how much room it has, which may be
 * more than the text fills. The block is null until a text is set, and readers then see an empty
 * text, except through string_getptr, which returns the null. Changes that fit are made in place;
 * the others build a new block and pass it to install, which swaps it in and frees the old one.
 * Values also come and go as atoms, plain text and blobs, and these paths end in the same two
 * helpers for copying and installing.
 */
#include "kernel/containers/zubstring.h"

#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/text/wholechars.h"
#include "zub/atomtext.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <cstring>

static zubclass* s_string_class;

void string_initclass() {
    if (s_string_class)
        return;
    zubclass* c = s_string_class = class_new("string", (method)string_new, (method)string_free,
                                             sizeof(_string), nullptr, ATYPE_CANT, 0);
    if (!c)
        return;
    class_addmessages(c, {
                             {"getptr", (method)string_getptr},
                             {"reserve", (method)string_reserve},
                             {"append", (method)string_append},
                             {"clear", (method)string_clear},
                             {"replace", (method)string_replace},
                             {"substitute", (method)string_substitute},
                             {"chop", (method)string_chop},
                             {"getvalueof", (method)string_getvalueof},
                             {"setvalueof", (method)string_setvalueof},
                             {"getvaluetext", (method)string_getvaluetext},
                             {"setvaluetext", (method)string_setvaluetext},
                             {"object_clone", (method)string_clone},
                             {"setptr", (method)string_setptr},
                             {"serializeblob", (method)string_serializeblob},
                             {"deserializeblob", (method)string_deserializeblob},
                         });
    class_register(common_sym(nobox), c);
}

// A block of `size` bytes with the first `length` of a text, or null.
static char* copy_text(const char* text, long length, long size) {
    // The size must be greater than the length, because the closing zero goes at index `length`.
    char* const copy = (char*)sysmem_newptr(size);
    if (!copy)
        return nullptr;
    memcpy(copy, text, length);
    copy[length] = 0;
    return copy;
}

// The old text goes last: the new one may have been made from it.
static void install(_string* x, char* text, long size) {
    char* const old = x->text;
    x->text = text;
    // Room in bytes, closing zero included. string_append trusts it when it writes in place.
    x->size = size;
    sysmem_freeptr(old);
}

static long length_of(const _string* x) {
    return x->text ? strlen(x->text) : 0;
}

_string* string_new(const char* text) {
    string_initclass();
    _string* x = (_string*)object_alloc(s_string_class);
    if (!x)
        return nullptr;
    x->text = nullptr;
    x->size = 0;
    if (text)
        string_setvaluetext(x, text);
    return x;
}

void string_free(_string* x) {
    sysmem_freeptr(x->text);
}

const char* string_getptr(_string* x) {
    return x ? x->text : nullptr;
}

void string_reserve(_string* x, long size) {
    // Only ever grows: a smaller request leaves the block alone.
    if (!x || x->size >= size)
        return;
    if (char* const text = copy_text(x->text ? x->text : "", length_of(x), size))
        install(x, text, size);
}

void string_append(_string* x, const char* text) {
    if (!x || !text)
        return;
    const long length = length_of(x);
    const long added = strlen(text);
    // Strictly less, to leave a byte for the closing zero: 5 characters and 4 more fit in 10
    // bytes, with the zero at index 9. Without a block the size is 0 and nothing fits.
    if (length + added < x->size) {
        // The added text may be part of this string, so the ranges can overlap.
        memmove(x->text + length, text, added);
        x->text[length + added] = 0;
        return;
    }
    // The spare 512 bytes let the next short additions go in place. A block of 10 bytes that takes
    // 20 more grows to 542.
    const long size = x->size + added + 512;
    char* const longer = copy_text(x->text ? x->text : "", length, size);
    if (!longer)
        return;
    // The added text may lie in the old block, which lives until install.
    memcpy(longer + length, text, added + 1);
    install(x, longer, size);
}

void string_clear(_string* x) {
    if (x && x->text)
        x->text[0] = 0;
}

void string_replace(_string* x, const char* text) {
    if (!x || !text)
        return;
    // Clearing first would destroy a text that points into this block. Moving it to the front
    // always fits, as it is a tail of what is there: "hello" replaced by its own "llo".
    if (x->text && text >= x->text && text < x->text + x->size) {
        memmove(x->text, text, strlen(text) + 1); // a part of itself
        return;
    }
    string_clear(x);
    string_append(x, text);
}

void string_substitute(_string* x, const char* search, const char* replacement, long nocase) {
    if (!x || !x->text || !search || !*search || !replacement)
        return;
    if (char* const result = stringutils_substitute(x->text, search, replacement, nocase)) {
        string_replace(x, result);
        // string_replace has made its own copy.
        sysmem_freeptr(result);
    }
}

void string_chop(_string* x, long count) {
    if (!x || !x->text || count <= 0)
        return;
    const long length = length_of(x);
    // The count is in bytes. For a text of 5 and a count of 2, whole_characters is asked about the
    // first 3 bytes, and its answer is where the text ends.
    x->text[count >= length ? 0 : whole_characters(x->text, length - count)] = 0;
}

long string_getvalueof(_string* x, long* ac, atom** av) {
    if (!x)
        return KERR_GENERIC;
    return atom_setparse(ac, av, x->text ? x->text : "");
}

long string_setvalueof(_string* x, long ac, atom* av) {
    if (!x)
        return KERR_GENERIC;
    long size = 0;
    char* text = nullptr;
    // Size 0 and a null pointer ask for a new block, which the string then takes over. Its room is
    // read from the block itself.
    const long result = atom_gettext(ac, av, &size, &text, 0);
    if (!result && text)
        install(x, text, sysmem_ptrsize(text));
    return result;
}

long string_getvaluetext(_string* x, long* size, char** text) {
    if (!x || !size || !text)
        return KERR_GENERIC;
    const char* const source = x->text ? x->text : "";
    long length = strlen(source);
    // Without a buffer the caller receives a block of its own. Otherwise the text is cut to the
    // caller's buffer: of "hello", at most 3 bytes and the zero go into 4. The size is then left
    // as it was.
    if (*size <= 0 || !*text) {
        char* const copy = copy_text(source, length, length + 1);
        if (!copy)
            return KERR_GENERIC;
        *text = copy;
        *size = length + 1;
        return KERR_NONE;
    }
    if (length >= *size)
        length = whole_characters(source, *size - 1);
    memmove(*text, source, length);
    (*text)[length] = 0;
    return KERR_NONE;
}

long string_setvaluetext(_string* x, const char* text) {
    if (!x || !text)
        return KERR_GENERIC;
    const long length = strlen(text);
    // Copied before the old block goes, so the text may be part of this string.
    char* const copy = copy_text(text, length, length + 1);
    if (!copy)
        return KERR_GENERIC;
    install(x, copy, length + 1);
    return KERR_NONE;
}

void string_setptr(_string* x, char* text) {
    // Installing the block that is already there would free it while it is still in use.
    if (x && text != x->text)
        install(x, text, sysmem_ptrsize(text));
}

_string* string_clone(_string* x) {
    _string* const clone = (_string*)object_clone_generic(x);
    if (!clone)
        return nullptr;
    // Reset before the text is set, because install frees the block that it finds here, and that
    // could be the original's.
    clone->text = nullptr;
    clone->size = 0;
    if (x->text && string_setvaluetext(clone, x->text)) {
        object_free(clone);
        return nullptr;
    }
    return clone;
}

long string_serializeblob(_string* x, char*** text) {
    if (!x || !text)
        return KERR_GENERIC;
    const long length = length_of(x);
    // The handle includes the closing zero; a string without text gives a single zero byte.
    char** const copy = sysmem_newhandle(length + 1);
    if (!copy)
        return KERR_GENERIC;
    memcpy(*copy, x->text ? x->text : "", length + 1);
    *text = copy;
    return KERR_NONE;
}

long string_deserializeblob(_string* x, long length, const char* text) {
    if (!x || !text || length <= 0)
        return KERR_GENERIC;
    // The bytes need not end in a zero. If none is found, the last byte has to make way for one: 4
    // bytes "abcd" keep at most 3.
    long kept = strnlen(text, length);
    if (kept == length)
        kept = whole_characters(text, length - 1);
    char* const copy = copy_text(text, kept, length);
    if (!copy)
        return KERR_GENERIC;
    install(x, copy, length);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
