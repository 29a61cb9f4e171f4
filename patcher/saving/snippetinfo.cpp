/*
 * Keeps the dictionary that describes a snippet with its patcher and carries it between file and
 * memory. Reading clones the file's entry; a file that has a snippet's kind of name but no such
 * entry gets a new dictionary. Saving puts a clone back. While info is null, nothing is written.
 */
#include "patcher/saving/snippetinfo.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/dictionary.h"
#include "zub/object.h"

#include <string>
#include <string_view>
#include <utility>

patchersnippet::~patchersnippet() {
    if (info)
        object_free(info);
}

void patcher_takesnippetinfo(_jpatcher* x, _dictionary* d) {
    _dictionary* const info = dictionary_in(d, "snippetinfo"_sym);
    if (!info)
        return;
    _dictionary*& own = record_of<patchersnippet>(x).info;
    // The former dictionary goes only when the file brings another: without an entry, the return
    // above keeps it.
    if (own)
        object_free(own);
    own = dictionary_clone(info);
    if (!own)
        return;
    // The patcher's own texts replace those in there when they are set.
    const std::pair<symbol*, symbol*&> texts[] = {{"description"_sym, x->description},
                                                  {"tags"_sym, x->tags}};
    // Each text refers to the patcher's own field, so what gensym answers lands there.
    for (const auto& [key, text] : texts)
        if (const char* found = nullptr;
            text == ps_ && !dictionary_getstring(own, key, &found) && found)
            text = gensym(found);
}

void patcher_beginsnippet(_jpatcher* x) {
    constexpr std::string_view suffix = ".zubsnip";
    std::string name = x->filename->name;
    if (patcher_snippetinfo(x) || !name.ends_with(suffix))
        return;
    _dictionary* const info = record_of<patchersnippet>(x).info = dictionary_new();
    if (!info)
        return;
    // The suffix has 8 characters: of the 13 in "drums.zubsnip" the first 5 stay, "drums".
    name.resize(name.size() - suffix.size());
    x->name = gensym(name.c_str());
    dictionary_appendsym(info, "name"_sym, x->name);
}

void patcher_appendsnippetinfo(_jpatcher* x, _dictionary* d) {
    _dictionary* const info = patcher_snippetinfo(x);
    if (!info)
        return;
    // A text that is missing or empty in the file is filled from the snippet's.
    for (symbol* name : {"tags"_sym, "description"_sym}) {
        const char *own = nullptr, *text = nullptr;
        if ((dictionary_getstring(d, name, &own) || !own || !*own) &&
            !dictionary_getstring(info, name, &text) && text)
            dictionary_appendstring(d, name, text);
    }
    // The destructor frees info, so the file must not hold the same dictionary.
    if (_dictionary* const copy = dictionary_clone(info))
        add_record(d, "snippetinfo"_sym, copy);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
