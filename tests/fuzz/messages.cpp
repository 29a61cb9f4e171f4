// Files of messages: old patchers and tables, in their binary and in their text form.
#include "files/loading/oldbinary.h"
#include "kernel/text/atomtext.h"
#include "kernel/text/binbuf.h"
#include "kernel/text/evaluate.h"
#include "tests/fuzz/readers.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <cstring>
#include <iterator>

static std::string text_of(binbuf* x) {
    sysmem_handle const text = sysmem_newhandle(0);
    long size = 0;
    must(!binbuf_totext(x, text, &size), "messages can be written");
    const std::string result(*text, (size_t)size);
    sysmem_freehandle(text);
    return result;
}

static const atom* arguments() {
    static atom made[4] = {{ATYPE_LONG, {1000}},
                           {ATYPE_LONG, {7}},
                           {ATYPE_SYM, {.as_sym = gensym("ear")}},
                           {ATYPE_FLOAT, {.as_float = 0.5}}};
    static receiver* const ear = receiver_new("ear");
    gensym("ear")->thing = ear;
    heard();
    return made;
}

// Files take long, and hold the same: only some of the texts go through one.
void fuzz_oldbinary(std::string_view given) {
    const atom* const argv = arguments();
    sysmem_handle const bytes = sysmem_newhandle(given.size());
    memcpy(*bytes, given.data(), given.size());
    bf_singlefast(bytes, (long)given.size(), 4, argv);
    sysmem_freehandle(bytes);
    heard();
    if (given.size() % 8)
        return;
    const short folder = given_file(given);
    bf_fastload("given", folder, 1, 4, argv);
    heard();
    binbuf* const x = binbuf_new();
    if (!binbuf_read(x, "given", folder, 1)) {
        const std::string text = text_of(x);
        if (!binbuf_write(x, "written", folder, 1)) {
            must(!binbuf_read(x, "written", folder, 1), "what is written can be read");
            must_be(text_of(x), text);
        }
    }
    object_free(x);
}

void fuzz_oldtext(std::string_view given) {
    std::string text(given); // which may be changed in place
    char* bytes = text.data();
    binbuf* const x = binbuf_new();
    for (const long old : {0L, 1L}) {
        cmdlex_setoldreadatom(old);
        text = given;
        bytes = text.data();
        const long failed = binbuf_text(x, &bytes, (long)text.size());
        cmdlex_setoldreadatom(0);
        if (failed)
            continue;
        std::string written = text_of(x);
        char* again = written.data();
        binbuf* const y = binbuf_new(); // a few kinds of symbols don't come back as they were
        must(!binbuf_text(y, &again, (long)written.size()), "what is written can be read");
        object_free(y);
    }
    const atom* const argv = arguments();
    binbuf_eval(x, 4, argv, nullptr);
    binbuf_eval(x, 4, argv, gensym("ear")->thing);
    heard();
    object_free(x);

    atombuf* list = atombuf_new(0, nullptr);
    text = given;
    bytes = text.data();
    atombuf_text(&list, &bytes, (long)text.size());
    atombuf_eval(list, 4, argv, gensym("ear")->thing);
    atombuf_free(list);
    heard();

    long count = 0;
    atom* atoms = nullptr;
    atom_setparse(&count, &atoms, text.c_str());
    sysmem_freeptr(atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
