/*
 * Finds free names for the boxes of records that go into a patcher, and writes these into copies
 * of the records. Names are first collected with add, which remembers what each became; renew then
 * changes the box's name, its references to others and the names in its text. All records have to
 * be added before the first is renewed, because one may refer to a box whose record comes later.
 */
#include "patcher/names/pastednames.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"

#include <algorithm>
#include <cstring>
#include <string_view>

bool PastedNames::mayMeet() const {
    return patcher->scriptingnames && hashtab_getsize(patcher->scriptingnames);
}

bool PastedNames::isTaken(symbol* name) const {
    // Names given to earlier records aren't in the patcher's table yet, so they are checked as
    // well.
    return given.contains(name) || jpatcher_getnamedbox(patcher, name);
}

void PastedNames::add(_dictionary* record) {
    symbol* name = ps_;
    if (dictionary_getsym(dictionary_in(record, "box"_sym), "varname"_sym, &name) || name == ps_)
        return;
    symbol* free = name;
    const std::string stem = name_withoutnumber(name->name);
    // A free name stays as it is. If "gain" and "gain[1]" are taken, "gain[2]" is next, and the
    // count for "gain" stays at 3 for later records.
    for (long& number = numbers.try_emplace(stem, 1).first->second; isTaken(free); ++number)
        free = name_withnumber(stem, number);
    given.insert(free);
    names.emplace(name, free);
}

symbol* PastedNames::now(symbol* name) const {
    const auto known = names.find(name);
    // Null for an unknown name and for one that didn't change, so callers only act on real
    // changes.
    return known == names.end() || known->second == name ? nullptr : known->second;
}

// Where messages to "thispatcher" have names, counted from "script".
static bool is_nameafterscript(std::string_view verb, long place) {
    // In "script connect a 0 b 0" the verb is at 1 and the names are at 2 and 4.
    return place == 2 || (place == 3 && verb == "offsetfrom") ||
           (place == 4 && (verb.starts_with("connect") || verb == "disconnect"));
}

std::string PastedNames::renewText(const std::string& text, bool ofobject) const {
    std::string renewed, verb;
    long place = -1; // of the word, from "script" on
    bool follows = false;
    size_t copied = 0;
    for (size_t at = 0, index = 0; at < text.size(); ++index) {
        at = std::min(text.find_first_not_of(" \t\r\n,;", at), text.size());
        const bool quoted = at < text.size() && text[at] == '"';
        // Begins after an opening quote, so that only the word is replaced and the quotes stay.
        const size_t begin = at + quoted,
                     end = std::min(text.find_first_of(quoted ? "\"" : " \t\r\n,;", begin),
                                    text.size());
        const std::string word = text.substr(std::min(begin, text.size()), end - begin);
        place = word == "script" ? 0 : place < 0 ? -1 : place + 1;
        if (place == 1)
            verb = word;
        if (follows || is_nameafterscript(verb, place))
            if (const symbol* const other = now(gensym(word.c_str()))) {
                // Everything since the last replacement is copied unchanged, with its spaces and
                // commas.
                renewed.append(text, copied, begin - copied) += other->name;
                copied = end;
            }
        // Only as the first word of an object's text does "pvar" make the next word a name.
        follows = ofobject && !index && word == "pvar";
        at = end + quoted;
    }
    return renewed.append(text, copied);
}

Owned<_dictionary> PastedNames::renew(_dictionary* record) const {
    Owned<_dictionary> copy;
    _dictionary* const box = dictionary_in(record, "box"_sym);
    // The copy is made at the first change. The record itself is never altered, and an empty
    // result means that it can be used as it is.
    const auto change = [&] {
        if (!copy)
            copy.reset(dictionary_clone(record));
        return dictionary_in(copy.get(), "box"_sym);
    };
    symbol* name = ps_;
    for (symbol* const key : {"varname"_sym, "nextfocus"_sym, "prevfocus"_sym, "pattrstorage"_sym})
        if (symbol* const other =
                !names.empty() && !dictionary_getsym(box, key, &name) ? now(name) : nullptr)
            dictionary_appendsym(change(), key, other);
    const char* text = nullptr;
    if (!names.empty() && !dictionary_getstring(box, "text"_sym, &text) &&
        (strstr(text, "pvar") || strstr(text, "script"))) {
        symbol* boxclass = ps_;
        dictionary_getsym(box, "zubclass"_sym, &boxclass);
        // The text of a comment is for reading, so it stays even if it has such words.
        const std::string renewed =
            boxclass == "comment"_sym ? text : renewText(text, boxclass == "newobj"_sym);
        if (renewed != text)
            dictionary_appendstring(change(), "text"_sym, renewed.c_str());
    }
    return copy;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
