// Filters and orders of lists of boxes, and the order of what a patcher's dictionary holds.

#include "zub/boxlists.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <vector>

// --- Filters

long jpatcher_apply_selector(void*, long (*selector)(_jbox* box, void* context), void* context,
                             long* count, atom* boxes) {
    if (!selector || !count || !boxes)
        return KERR_GENERIC;
    // Survivors move to the front of the same array; kept never passes i, so no entry is
    // overwritten before it is read. With B refused, A, B, C ends as A, C, C with a count of 2.
    // Null entries drop out without a call of the selector.
    long kept = 0;
    for (long i = 0; i < *count; ++i) {
        auto* const box = (_jbox*)atom_getobj(boxes + i);
        if (box && selector(box, context))
            boxes[kept++] = boxes[i];
    }
    *count = kept;
    return KERR_NONE;
}

// Takes a lambda with captures through the plain callback, which gets it back from the context
// pointer. The test lives on this stack frame; that suffices because the filter is done when the
// call returns.
template <class Test> static long keep(void* patcher, long* count, atom* boxes, Test test) {
    return jpatcher_apply_selector(
        patcher, [](_jbox* box, void* t) -> long { return (*(Test*)t)(box); }, &test, count, boxes);
}

// The mark is read from x anew for each box, so the one that is current while the filter runs
// decides. Callers must have marked the unwanted boxes under it.
static long keep_unmarked(_jpatcher* x, long* count, atom* boxes) {
    return keep(x, count, boxes,
                [x](const _jbox* box) { return !(box->marks & uint64_t(x->tempmark)); });
}

long jpatcher_excludemarkedboxes(void* patcher, long* count, atom* boxes) {
    return patcher ? keep_unmarked((_jpatcher*)patcher, count, boxes) : long(KERR_GENERIC);
}

long jpatcher_excludeboxes(void* patcher, long excludecount, const atom* exclude, long* count,
                           atom* boxes) {
    if (!patcher || !exclude || !count || !boxes)
        return KERR_GENERIC;
    // From here on the pop must be reached, so the arguments are checked before. With marks, one
    // bit test for each box replaces a search through exclude; the filter has to run before the
    // pop.
    jpatcher_box_pushtemp(patcher);
    jpatcher_box_cleartemp(patcher);
    jpatcher_box_marktemp(patcher, excludecount, exclude);
    const long result = keep_unmarked((_jpatcher*)patcher, count, boxes);
    jpatcher_box_poptemp(patcher);
    return result;
}

long jpatcher_rectintersectsboxrect(void* patcher, const _rect* rect, symbol* name, long* count,
                                    atom* boxes) {
    if (!patcher || !rect || !name)
        return KERR_GENERIC;
    return keep(patcher, count, boxes,
                [=](_jbox* box) { return jbox_intersectsrect(box, name, rect); });
}

long jpatcher_ptintersectsboxrect(void* patcher, const _pt* point, symbol* name, long* count,
                                  atom* boxes) {
    if (!patcher || !point || !name)
        return KERR_GENERIC;
    return keep(patcher, count, boxes,
                [=](_jbox* box) { return jbox_intersectspt(box, name, *point); });
}

long jpatcher_outletcanconnect(void* patcher, _jbox* box, long outlet, long* count, atom* boxes) {
    if (!patcher || !box)
        return KERR_GENERIC;
    return keep(patcher, count, boxes,
                [=](_jbox* each) { return jbox_outletcanconnect(each, box, outlet); });
}

long jpatcher_inletcanconnect(void* patcher, _jbox* box, long inlet, long* count, atom* boxes) {
    if (!patcher || !box)
        return KERR_GENERIC;
    return keep(patcher, count, boxes,
                [=](_jbox* each) { return jbox_inletcanconnect(each, box, inlet); });
}

long jpatcher_boxverticalposition(void* patcher, long above, long usetop, long* count, atom* boxes,
                                  double y) {
    if (!patcher)
        return KERR_GENERIC;
    // An edge exactly at y counts as not above. A box at 10 with height 20 has its lower edge at
    // 30: for y 30 it is dropped when above is 1, but with usetop its edge is 10 and it is kept.
    return keep(patcher, count, boxes, [=](const _jbox* box) {
        const _rect& r = box->patching_rect;
        return ((usetop ? r.y : r.y + r.height) < y) == (above != 0);
    });
}

long jpatcher_understands(void* patcher, symbol* selector, long* count, atom* boxes) {
    if (!patcher || !selector)
        return KERR_GENERIC;
    return keep(patcher, count, boxes,
                [=](_jbox* box) { return my_object_getmethod(box, selector) != nullptr; });
}

// The types must agree, so a long 1 and a float 1.0 differ. Symbols match by identity, not by
// their text.
static bool same_atom(const atom& a, const atom& b) {
    return a.type == b.type && a.value.as_long == b.value.as_long;
}

static bool is_less(const AttributeValue& value, const atom& than) {
    if (value.count != 1) {
        error("jpatcher_queryattr: can't test array attr in this way");
        return false;
    }
    // The attribute's own type decides how the other value is read: against a long attribute a
    // fraction in it cannot count, as atom_getlong yields a whole number.
    switch (value.atoms->type) {
    case ATYPE_LONG:
        return value.atoms->value.as_long < atom_getlong(&than);
    case ATYPE_FLOAT:
        return value.atoms->value.as_float < atom_getfloat(&than);
    default:
        error("jpatcher_queryattr: not meaningful on this data type");
        return false;
    }
}

long jpatcher_queryattr(void* patcher, symbol* name, long op, long negate, long valuecount,
                        const atom* values, long* count, atom* boxes) {
    if (!patcher || !name || valuecount < 1 || !values)
        return KERR_GENERIC;
    // Order is tested only as "less than", and op 1 is the reverse of that, "at least". For an
    // attribute of 5 and a value of 3, op 1 finds passes false and unwanted true, so the box
    // stays; negate turns this round.
    const bool unwanted = (op == 1) != (negate != 0);
    return keep(patcher, count, boxes, [=](_jbox* box) {
        const AttributeValue value(box, name);
        // A box without the attribute is dropped whatever negate says, because this return comes
        // before the reversal.
        if (!value.atoms)
            return false;
        bool passes = false;
        // The counts are compared first, so std::equal does not read past the attribute's atoms.
        // The order tests use just the first of the values.
        if (op == 0)
            passes = value.count == valuecount &&
                     std::equal(values, values + valuecount, value.atoms, same_atom);
        else if (op == 1 || op == -1)
            passes = is_less(value, *values);
        else
            error("jpatcher_queryattr: unknown attr_op");
        return passes != unwanted;
    });
}

// --- Orders

long jpatcher_sortboxes_byzorder(void* patcher, long topmostfirst, long count, atom* boxes) {
    auto* const x = (_jpatcher*)patcher;
    if (!x || !boxes)
        return KERR_GENERIC;
    if (count < 2 || !x->boxes)
        return KERR_NONE;
    // The marks remember which boxes were asked for, so the array can be overwritten during the
    // walk below.
    jpatcher_box_pushtemp(x);
    jpatcher_box_cleartemp(x);
    jpatcher_box_marktemp(x, count, boxes);
    // The patcher's list runs from bottom to top. If it holds A, B, C and the array C, A, the
    // result is A, C, or C, A with topmostfirst. Each box must be given once and be in this
    // patcher, or slots at the end are not rewritten.
    atom* next = boxes;
    for (const linklistelem* e = topmostfirst ? x->boxes->tail : x->boxes->head; e;
         e = topmostfirst ? e->prev : e->next)
        if (e->thing && ((_jbox*)e->thing)->marks & uint64_t(x->tempmark))
            atom_setobj(next++, e->thing);
    jpatcher_box_poptemp(x);
    return KERR_NONE;
}

long jpatcher_sortboxes(void* patcher, long count, atom* boxes, method comparison) {
    if (!patcher || !boxes || !comparison)
        return KERR_GENERIC;
    if (count < 2)
        return KERR_NONE;
    _linklist* const list = linklist_new();
    if (!list)
        return KERR_GENERIC;
    // The list must only refer to the boxes, as it is freed below while they live on.
    linklist_flags(list, KFLAG_REF);
    for (long i = 0; i < count; ++i)
        if (void* const box = atom_getobj(boxes + i))
            linklist_append(list, box);
    linklist_sort(list, comparison);
    const linklistelem* e = list->head;
    // Nulls were left out of the list, so it can be shorter than the array. The slots that remain
    // at the end get null, and the caller's count still holds.
    for (long i = 0; i < count; ++i, e = e ? e->next : nullptr)
        atom_setobj(boxes + i, e ? e->thing : nullptr);
    object_free(list);
    return KERR_NONE;
}

// A result of 1 lets a stand before b. For x 10 and 40 leftright gives 1 and rightleft 0; for
// equal sides they also give 1 and 0, whichever box is a.
#define ORDERS(rect, side, forward, backward)                                                      \
    long jbox_cmpfn_##rect##_##forward(const _jbox* a, const _jbox* b) {                           \
        return a->rect.side <= b->rect.side;                                                       \
    }                                                                                              \
    long jbox_cmpfn_##rect##_##backward(const _jbox* a, const _jbox* b) {                          \
        return b->rect.side < a->rect.side;                                                        \
    }
ORDERS(patching_rect, x, leftright, rightleft)
ORDERS(patching_rect, y, topbottom, bottomtop)
ORDERS(presentation_rect, x, leftright, rightleft)
ORDERS(presentation_rect, y, topbottom, bottomtop)
#undef ORDERS

using compareboxes = long (*)(const _jbox* a, const _jbox* b);

static long sort_by(void* patcher, symbol* name, long count, atom* boxes, compareboxes patching,
                    compareboxes presentation) {
    // Every name but patching_rect, null included, selects the comparison by presentation
    // rectangle.
    return jpatcher_sortboxes(patcher, count, boxes,
                              (method)(name == "patching_rect"_sym ? patching : presentation));
}

long jpatcher_sortboxes_byxpos_sym(void* patcher, symbol* name, long ascending, long count,
                                   atom* boxes) {
    return ascending ? sort_by(patcher, name, count, boxes, jbox_cmpfn_patching_rect_leftright,
                               jbox_cmpfn_presentation_rect_leftright)
                     : sort_by(patcher, name, count, boxes, jbox_cmpfn_patching_rect_rightleft,
                               jbox_cmpfn_presentation_rect_rightleft);
}

long jpatcher_sortboxes_byypos_sym(void* patcher, symbol* name, long ascending, long count,
                                   atom* boxes) {
    return ascending ? sort_by(patcher, name, count, boxes, jbox_cmpfn_patching_rect_topbottom,
                               jbox_cmpfn_presentation_rect_topbottom)
                     : sort_by(patcher, name, count, boxes, jbox_cmpfn_patching_rect_bottomtop,
                               jbox_cmpfn_presentation_rect_bottomtop);
}

// --- Dictionaries

long jpatcher_string_cmpfn(const char* a, const char* b) {
    // For "ab" and "abc" the loop stops where a has ended, which gives 1; the other way round b
    // has ended, which gives 0. Equal strings give 1.
    while (*a && *a == *b) {
        ++a;
        ++b;
    }
    // The shorter one comes first; a byte above 127 counts as a negative number.
    return !*a || (*b && (signed char)*a < (signed char)*b);
}

static long by_key(const _dictionary_entry* a, const _dictionary_entry* b) {
    return jpatcher_string_cmpfn(a->key->name, b->key->name);
}

namespace {
struct cordend {
    symbol* id = nullptr;
    long port = 0;
};
} // namespace

static bool read_end(_dictionary* line, symbol* key, cordend& end) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(line, key, &count, &atoms) || count < 2)
        return false;
    end = {atom_getsym(atoms), atom_getlong(atoms + 1)};
    return true;
}

// Records with an incomplete end compare as 0. Ids are compared as text, so "obj-10" comes before
// "obj-2". Ports matter only between cords that join the same two boxes, the source port first.
static long jpatcher_dictionary_cmpfn_line(_dictionary* a, _dictionary* b) {
    cordend from1, from2, to1, to2;
    if (!read_end(a, "source"_sym, from1) || !read_end(b, "source"_sym, from2) ||
        !read_end(a, "destination"_sym, to1) || !read_end(b, "destination"_sym, to2))
        return 0;
    if (from1.id != from2.id)
        return jpatcher_string_cmpfn(from1.id->name, from2.id->name);
    if (to1.id != to2.id)
        return jpatcher_string_cmpfn(to1.id->name, to2.id->name);
    return from1.port != from2.port ? from1.port > from2.port : to1.port > to2.port;
}

static long sort_patcher(_dictionary* patcher);

// The records under a key: {"box": ...} or {"patchline": ...}. Each is sorted by its keys.
static std::vector<_dictionary*> sort_records(_dictionary* patcher, symbol* key, symbol* name) {
    std::vector<_dictionary*> holders;
    for (_dictionary* const holder : dictionaries_in(patcher, key)) {
        _dictionary* const record = dictionary_in(holder, name);
        if (!record)
            continue;
        // Nested patchers are sorted by recursion. A record without one passes null, which returns
        // at once, and that error is not passed on.
        sort_patcher(dictionary_in(record, "patcher"_sym));
        linklist_sort(record->order, (method)by_key);
        holders.push_back(holder);
    }
    return holders;
}

static long sort_patcher(_dictionary* patcher) {
    if (!patcher)
        return KERR_GENERIC;
    // Boxes keep their places in the array and only the keys inside them are sorted, so the
    // holders are not needed. Lines change places as well.
    sort_records(patcher, "boxes"_sym, "box"_sym);
    const std::vector<_dictionary*> holders = sort_records(patcher, "lines"_sym, "patchline"_sym);
    _linklist* const lines = linklist_new();
    if (!lines)
        return KERR_GENERIC;
    linklist_flags(lines, KFLAG_REF);
    for (_dictionary* holder : holders)
        linklist_append(lines, dictionary_in(holder, "patchline"_sym));
    linklist_sort(lines, (method)jpatcher_dictionary_cmpfn_line);
    // The records must survive this, as the list still refers to them. All are taken out before
    // the first goes back, so none is in two holders at once.
    for (_dictionary* holder : holders)
        dictionary_chuckentry(holder, "patchline"_sym);
    const linklistelem* next = lines->head;
    // Holders keep their places and only the records move: holders of c, a, b end with a, b, c.
    // The list has one record for each holder, so next does not run out.
    for (_dictionary* holder : holders) {
        dictionary_appenddictionary(holder, "patchline"_sym, next->thing);
        next = next->next;
    }
    object_free(lines);
    return KERR_NONE;
}

long jpatcher_sortdictionary(_dictionary* d) {
    return sort_patcher(dictionary_in(d, "patcher"_sym));
}

// --- Arrays

long atom_copyargv(long count, const atom* atoms, atom** destination) {
    // Nothing to copy counts as success and leaves the destination untouched, even when the
    // pointers are null.
    if (count <= 0)
        return KERR_NONE;
    if (!atoms || !destination)
        return KERR_GENERIC;
    // A buffer that the caller brings must have room for count atoms, as its size is not known
    // here. One that is made here is left to the caller.
    if (!*destination)
        *destination = (atom*)sysmem_newptr(uint64_t(count) * sizeof(atom));
    if (!*destination)
        return KERR_GENERIC;
    memcpy(*destination, atoms, size_t(count) * sizeof(atom));
    return KERR_NONE;
}

long jpatcher_atomrealloc(long count, long* current, atom** atoms) {
    if (!current || !atoms)
        return KERR_GENERIC;
    // A count of 0 keeps the block and changes only *current. A later call for 3 then resizes that
    // block, since 3 differs from 0.
    if (count > 0 && (!*atoms || count != *current)) {
        const uint64_t size = uint64_t(count) * sizeof(atom);
        auto* const resized =
            (atom*)(*atoms ? sysmem_resizeptr(*atoms, size) : sysmem_newptr(size));
        // *atoms keeps its old pointer here, while the count of 0 tells the caller that there are
        // no atoms to use.
        if (!resized) {
            *current = 0;
            return KERR_GENERIC;
        }
        *atoms = resized;
    }
    *current = count;
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
