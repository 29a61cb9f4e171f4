/*
 * Holds the boxes and lines of large patchers as text and turns them into dictionaries piece by
 * piece. Each WaitingRecords puts itself in front of s_innermost when made and takes itself out
 * when destroyed, so they must end in reverse order, as locals do. take() fills the lists,
 * belongTo() names their dictionary, and only then can ids() and each() find them through of().
 */
#include "files/loading/waitingrecords.h"

#include "files/loading/damagedfiles.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/json.h"
#include "zub/object.h"

// What smaller ones hold stays in the processor's caches, and is read faster as a whole.
constexpr size_t large = 1 << 20;

static WaitingRecords* s_innermost;

WaitingRecords::WaitingRecords() : outer(s_innermost) {
    s_innermost = this;
}

WaitingRecords::~WaitingRecords() {
    s_innermost = outer;
}

std::string WaitingRecords::take(std::string_view text, std::string_view outerkey) {
    std::string rest;
    // Text below 1,048,576 bytes skips this and gives an empty result, which tells the caller to
    // read it whole.
    if (text.size() >= large)
        rest = json_takelists(text, outerkey, {"boxes", "lines"}, lists);
    // The caller now reads everything itself. Lists left here would hand out the same records a
    // second time through each().
    if (rest.empty())
        lists.clear();
    return rest;
}

// Its elements, in an array that owns them.
static _atomarray* read_piece(std::string_view piece) {
    std::string text;
    text.reserve(piece.size() + 2);
    // A piece holds elements without their brackets: {...},{...} becomes [{...},{...}], which
    // parses as one array.
    text.append("[").append(piece).append("]");
    jsonreader* const reader = jsonreader_new();
    atom result{};
    if (!reader)
        return nullptr;
    jsonreader_parse_len(reader, text.data(), (long)text.size(), &result);
    object_free(reader);
    return (_atomarray*)atom_getobjclass(&result, "atomarray"_sym);
}

const WaitingRecords* WaitingRecords::of(const _dictionary* patcher) {
    const WaitingRecords* x = s_innermost;
    while (x && x->owner != patcher)
        x = x->outer;
    return x;
}

std::vector<std::string> WaitingRecords::ids(const _dictionary* patcher) {
    std::vector<std::string> all;
    if (const WaitingRecords* const x = of(patcher))
        for (const jsonlist& list : x->lists)
            if (list.key == "boxes")
                all.insert(all.end(), list.ids.begin(), list.ids.end());
    return all;
}

void WaitingRecords::each(const _dictionary* patcher, std::string_view key,
                          const std::function<void(_dictionary*)>& use) {
    const WaitingRecords* const x = of(patcher);
    if (!x)
        return;
    for (const jsonlist& list : x->lists)
        for (size_t i = 0; list.key == key && i < list.pieces.size(); ++i) {
            // Only one piece is held as dictionaries at a time: it is parsed, handed out and freed
            // before the next is read.
            _atomarray* const records = read_piece(list.pieces[i]);
            if (!records) // memory has run out: the text was looked through before
                return post_damaged(nullptr);
            for (long j = 0; j < records->ac; ++j)
                if (atomisdictionary(records->av + j))
                    use((_dictionary*)records->av[j].value.as_obj);
            object_free(records);
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
