/*
 * Turns the JSON text of a patcher file into a dictionary, or posts why it can't and adds to a
 * count of damaged files that loader_damagedfiles reports and nothing resets.
 */
#include "files/loading/damagedfiles.h"

#include "files/loading/translated.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/post.h"

static long s_damaged;

void post_damaged(const char* name) {
    ++s_damaged;
    post("%s", translated("error parsing patcher file %s", name ? name : "").c_str());
}

void post_missing_patcher(const char* name) {
    ++s_damaged;
    post("patcher file %s missing patcher!", name ? name : "");
}

long loader_damagedfiles() {
    return s_damaged;
}

_dictionary* parse_patcherfile(const char* name, const char* text, long length) {
    jsonreader* const reader = jsonreader_new();
    if (!reader)
        return nullptr;
    atom result{};
    char reason[256] = "";
    // Valid JSON isn't enough: a bare number parses, but is no object and so counts as damaged.
    const bool read =
        !jsonreader_parse_len(reader, text, length, &result) && result.type == ATYPE_OBJ;
    // Fetched while the reader still exists, as it is freed next.
    if (!read)
        jsonreader_errorstring(reader, text, reason);
    object_free(reader);
    if (!read) {
        post_damaged(name);
        post("%s", reason);
        return nullptr;
    }
    auto* const d = (_dictionary*)atom_getobjclass(&result, "dictionary"_sym);
    if (!d) {
        // An object of another class has no owner but this function.
        object_free(result.value.as_obj);
        post_missing_patcher(name);
    }
    return d;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
