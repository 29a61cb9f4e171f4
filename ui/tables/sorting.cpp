// The order of the rows. Contents are fetched once for each row, then the rows are sorted; those
// that come or go meanwhile do no harm.
#include "kernel/object/symbol_literal.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/tables/jdataview.h"
#include "zub/atom.h"
#include "zub/linklist.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <string_view>
#include <utility>

// For custom sort messages, which don't tell what they are for.
static jdataview_sortdata s_sort;

void jdataview_forgetsort(const _jcolumn* column) {
    if (s_sort.column == column)
        s_sort.column = nullptr;
}

static std::vector<void*> rows_of(_jdvsection* section) {
    std::vector<void*> rows(indexmap_getsize(section->rows));
    for (size_t i = 0; i < rows.size(); ++i)
        rows[i] = indexmap_datafromindex(section->rows, (long)i);
    return rows;
}

// What stands in the order itself, so that few comparisons look at the contents: a number, or the
// first bytes of a text as a number that sorts like them.
static double rank_of(double value) {
    return value;
}

static uint64_t rank_of(const std::string& text) {
    uint64_t bytes = 0;
    memcpy(&bytes, text.data(), std::min(text.size(), sizeof(bytes)));
    return __builtin_bswap64(bytes);
}

// Both ways, what is equal keeps its order.
template <class Key>
static std::vector<void*> sorted(const std::vector<std::pair<Key, void*>>& keyed, bool forwards) {
    struct Place {
        decltype(rank_of(Key())) rank;
        const std::pair<Key, void*>* row;

        bool operator<(const Place& other) const {
            return rank != other.rank ? rank < other.rank : row->first < other.row->first;
        }
    };
    std::vector<Place> order(keyed.size());
    std::transform(keyed.begin(), keyed.end(), order.begin(), [](const auto& one) {
        return Place{rank_of(one.first), &one};
    });
    if (forwards)
        std::stable_sort(order.begin(), order.end());
    else
        std::stable_sort(order.begin(), order.end(),
                         [](const Place& a, const Place& b) { return b < a; });
    std::vector<void*> rows(order.size());
    std::transform(order.begin(), order.end(), rows.begin(),
                   [](const Place& one) { return one.row->second; });
    return rows;
}

// Sorts by what `key` answers for a row. Empty when the table went meanwhile.
template <class Ask>
static std::vector<void*> sort_by(_jdataview* x, const std::vector<void*>& rows, bool forwards,
                                  Ask key) {
    const juce::WeakReference<dataview_parts> there(x->parts);
    std::vector<std::pair<decltype(key(nullptr)), void*>> keyed;
    keyed.reserve(rows.size());
    for (void* const row : rows) {
        keyed.emplace_back(key(row), row);
        if (!there)
            return {};
    }
    return sorted(keyed, forwards);
}

static std::vector<void*> sort_by_value(_jdataview* x, symbol* column,
                                        const std::vector<void*>& rows, bool forwards) {
    return sort_by(x, rows, forwards, [=](void* row) {
        atom value[512];
        long count = 1;
        atom_setlong(value, 0);
        jdataview_getcellvalue(x, column, row, &count, value);
        const double number = count > 0 ? atom_getfloat(value) : 0;
        return number == number ? number : 0; // what is no number has no place in an order
    });
}

static std::vector<void*> sort_by_text(_jdataview* x, symbol* column,
                                       const std::vector<void*>& rows, bool forwards) {
    return sort_by(x, rows, forwards, [=](void* row) {
        char text[512];
        jdataview_getcelltext(x, column, row, text, sizeof(text));
        lower_string(text);
        return std::string(text);
    });
}

// The client's comparison may answer "before" for equal rows, and anything else.
static std::vector<void*> sort_by_message(method before, const std::vector<void*>& rows) {
    _linklist* const list = linklist_new();
    linklist_flags(list, KFLAG_DATA);
    for (void* const row : rows)
        linklist_append(list, row);
    linklist_sort(list, before);
    std::vector<void*> result(rows.size());
    linklist_makearray(list, result.data(), (long)result.size());
    linklist_chuck(list);
    return result;
}

// Empty: the rows keep their order.
static std::vector<void*> sort_custom(_jdataview* x, const _jcolumn* column,
                                      const std::vector<void*>& rows) {
    void* const client = x->client;
    symbol* const name = column->name;
    const bool override = column->overridesort;
    const method before = client ? zgetfn(client, column->customsort) : nullptr;
    if (!before)
        return {};
    const juce::WeakReference<dataview_parts> there(x->parts);
    object_method(client, "sortdata"_sym, name, &s_sort);
    if (!there)
        return {};
    std::vector<void*> result;
    if (!override)
        result = sort_by_message(before, rows);
    if (there && x->client)
        object_method(x->client, "sortdata"_sym, name, nullptr);
    return result;
}

void jdataview_sort(_jdataview* x, symbol* name, long forwards) {
    _jcolumn* column = jdataview_getnamedcolumn(x, name);
    if (!column || !column->sortable)
        return;
    const juce::WeakReference<dataview_parts> there(x->parts);
    for (long i = 0; i < jdataview_numsections(x); ++i) {
        _jdvsection* const section = jdataview_getnthsection(x, i);
        s_sort = {column, forwards != 0, x->client, x};
        const std::vector<void*> rows = rows_of(section);
        const std::vector<void*> order = column->customsort ? sort_custom(x, column, rows)
                                         : column->numeric
                                             ? sort_by_value(x, name, rows, forwards != 0)
                                             : sort_by_text(x, name, rows, forwards != 0);
        if (!there)
            return;
        if (jdataview_hassection(x, section))
            indexmap_arrange(section->rows, (long)order.size(), order.data());
        column = jdataview_getnamedcolumn(x, name);
        if (!column)
            return;
    }
    column->sortdirection = forwards != 0;
}

void jdataview_sortcolumn(_jdataview* x, symbol* name, long forwards) {
    _jcolumn* const column = jdataview_getnamedcolumn(x, name);
    if (!column)
        return;
    column->sortdirection = forwards != 0;
    if (jdataview_firstview(x))
        jdataview_notifycomponents(x, "sortcolumn"_sym, column);
    else
        x->pendingsort = column;
}

void jdataview_resort(_jdataview* x) {
    jdataview_notifycomponents(x, "resort"_sym, nullptr);
}

long jdataview_getsortcolumn(_jdataview* x) {
    DataViewComponent* const view = jdataview_firstview(x);
    return view ? view->getSortColumn() : 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
