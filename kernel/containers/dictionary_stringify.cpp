// A dictionary as one line of text.
#include "kernel/containers/dictionary_files.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstring>
#include <string>

static void list(_dictionary* dictionary, long level, std::string& text,
                 const dictionary_walk* outer) {
    const dictionary_walk at = {dictionary, outer};
    // Null for a value that isn't a dictionary and for one that the walk is already in. The latter
    // is written like a plain atom, which ends the recursion.
    const auto dictionary_in = [&at](const atom& value) {
        auto* const nested = (_dictionary*)atom_getobjclass(&value, common_sym(dictionary));
        return at.is_inside(nested) ? nullptr : nested;
    };
    // Held until the keys are freed, as the loop uses atoms that stay in the dictionary. Nested
    // ones are locked in turn, from the outside in.
    dictionary_transaction_lock(dictionary);
    long count = 0;
    symbol** keys = nullptr;
    dictionary_getkeys_ordered(dictionary, &count, &keys);
    for (long i = 0; i < count; ++i) {
        text.append(3 * level, ' ').append(keys[i]->name).append(": ");
        long argc = 0;
        atom* argv = nullptr;
        dictionary_getatoms(dictionary, keys[i], &argc, &argv);
        // Whether the last atom was a nested dictionary, whose lines already end with a newline. A
        // key "a" that holds b: 1 gives "a: ", a newline, then "b: 1" indented by three spaces.
        bool ended = false;
        for (long n = 0; n < argc; ++n) {
            ended = dictionary_in(argv[n]);
            if (ended) {
                text += '\n';
                list(dictionary_in(argv[n]), level + 1, text, &at);
                continue;
            }
            long size = 0;
            char* written = nullptr;
            if (n && !dictionary_in(argv[n - 1]))
                text += ' ';
            if (!atom_gettext(1, &argv[n], &size, &written, 0) && written) {
                text += written;
                sysmem_freeptr(written);
            }
        }
        if (!ended)
            text += '\n';
    }
    if (keys)
        dictionary_freekeys(dictionary, count, keys);
    dictionary_transaction_unlock(dictionary);
}

void dictionary_stringify(_dictionary* dictionary, char** text) {
    std::string listing;
    list(dictionary, 0, listing, nullptr);
    // Each entry ends with a newline, so the last ones are cut off. An empty dictionary gives an
    // empty text of one zero byte, not null.
    while (!listing.empty() && listing.back() == '\n')
        listing.pop_back();
    *text = (char*)sysmem_newptr(listing.size() + 1);
    if (*text)
        memcpy(*text, listing.c_str(), listing.size() + 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
