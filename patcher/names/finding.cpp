/*
 * Collects the boxes whose class, text or name matches. jpatcher_find fills a Search and walks
 * through the patcher and those inside it, and jpatcher_find_cb adds each hit to one of two
 * vectors, which are copied into atom arrays at the end. A hit in the patcher itself is kept by
 * its id, one further inside only raises the count of its patcher.
 */
#include "patcher/names/finding.h"

#include "kernel/checks.h"
#include "patcher/functions.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <string>
#include <vector>

namespace {

struct Search {
    std::string text;
    long flags;
    const _jpatcher* x;
    std::vector<atom> ids, pairs;

    // Without FIND_CASE only the candidate is lowered here, so the text must be in lower case
    // already; jpatcher_find sees to that. A null candidate counts as empty.
    bool matches(const char* candidate) const {
        std::string compared = candidate ? candidate : "";
        if (!(flags & FIND_CASE))
            lower_string(compared.data());
        return flags & FIND_WHOLE ? compared == text : compared.find(text) != compared.npos;
    }
};

const char* text_of(const _jbox* box) {
    const char* text = nullptr;
    long capacity = 0;
    if (box->textfield)
        object_method(box->textfield, gensym("gettextptr"), &text, &capacity);
    return text;
}

long jpatcher_find_cb(Search* search, _jbox* box) {
    // One match is enough, so a box whose class and text both match counts once.
    const bool found = (search->flags & FIND_CLASS &&
                        search->matches(object_classname(jbox_get_object(box))->name)) ||
                       (search->flags & FIND_TEXT && search->matches(text_of(box))) ||
                       (search->flags & FIND_NAME && box->varname && box->varname != ps_ &&
                        search->matches(box->varname->name));
    if (!found)
        return 0;
    const auto* const patcher = (const _jpatcher*)box->patcher;
    if (patcher == search->x) {
        atom_setsym(&search->ids.emplace_back(), box->id);
        return 0;
    }
    std::vector<atom>& pairs = search->pairs;
    // Ids lie at even places with their counts behind them: two hits in A and one in B give A 2 B
    // 1, and a patchercount of 2.
    for (size_t i = 0; i < pairs.size(); i += 2)
        if (pairs[i].value.as_sym == jpatcher_patcherid(patcher)) {
            ++pairs[i + 1].value.as_long;
            return 0;
        }
    atom_setsym(&pairs.emplace_back(), jpatcher_patcherid(patcher));
    atom_setlong(&pairs.emplace_back(), 1);
    return 0;
}

bool hand_over(const std::vector<atom>& found, atom** atoms) {
    // Nothing found is a success too, and the array stays null. When copying fails, the caller
    // leaves the count at 0.
    return found.empty() || !atom_copyargv((long)found.size(), found.data(), atoms);
}

} // namespace

long jpatcher_find(_jpatcher* x, const char* text, long flags, long* count, atom** ids,
                   long* patchercount, atom** pairs) {
    main_thread_only();
    if (!x || !text || !count || !ids || !patchercount || !pairs)
        return KERR_GENERIC;
    *count = *patchercount = 0;
    *ids = *pairs = nullptr;
    // An empty text would be found in every candidate.
    if (!*text)
        return KERR_NONE;
    Search search{text, flags, x, {}, {}};
    if (!(flags & FIND_CASE))
        lower_string(search.text.data());
    jpatcher_iterate(x, (method)jpatcher_find_cb, &search, PI_DEEP | PI_WANTBOX, nullptr);
    if (hand_over(search.ids, ids))
        *count = (long)search.ids.size();
    if (hand_over(search.pairs, pairs))
        *patchercount = (long)search.pairs.size() / 2;
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
