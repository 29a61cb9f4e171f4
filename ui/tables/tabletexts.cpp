/*
 * Keeps the texts of tables outside of them, in one map by the table's address. Setters make an
 * entry when there is none; getters answer null without making one. jdataview_forgettexts has to
 * be called when a table goes, or a later one at the same address would take over its texts.
 */
#include "ui/tables/tabletexts.h"

#include "zub/symbol.h"

#include <unordered_map>

namespace {
struct TableTexts {
    const char *cluegroup = nullptr, *empty = nullptr, *action = nullptr; // of symbols, which stay
    symbol* message = nullptr;
};
} // namespace

static auto& texts() {
    // Never destroyed, so tables that go while the program ends can still use it.
    static auto& all = *new std::unordered_map<const _jdataview*, TableTexts>;
    return all;
}

// Answers a copy, and looks with find because [] would add an entry for each table that is asked
// about.
static TableTexts texts_of(const _jdataview* x) {
    const auto found = texts().find(x);
    return found == texts().end() ? TableTexts() : found->second;
}

void jdataview_setcluegroup(_jdataview* x, const char* group) {
    texts()[x].cluegroup = gensym(group)->name;
}

const char* jdataview_getcluegroup(const _jdataview* x) {
    return texts_of(x).cluegroup;
}

void jdataview_setemptytext(_jdataview* x, const char* sentence) {
    texts()[x].empty = gensym(sentence)->name;
}

const char* jdataview_getemptytext(const _jdataview* x) {
    return texts_of(x).empty;
}

void jdataview_setemptyaction(_jdataview* x, const char* label, symbol* message) {
    texts()[x].action = gensym(label)->name;
    texts()[x].message = message;
}

const char* jdataview_getemptyaction(const _jdataview* x, symbol** message) {
    // *message is written in any case, with null when nothing was set.
    const TableTexts found = texts_of(x);
    *message = found.message;
    return found.action;
}

void jdataview_forgettexts(const _jdataview* x) {
    texts().erase(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
