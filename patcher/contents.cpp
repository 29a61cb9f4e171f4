// What a patcher holds: its lists of boxes, cords and views, their ids, and walks through them and
// through the patchers inside.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxesinarea.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/eachbox.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "patcher/markedboxes.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/stack.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/hashtab.h"
#include "zub/jbox.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The list itself, not a copy. jpatcher_swapboxlist can replace it, so callers shouldn't hold on
// to it.
_linklist* jpatcher_boxlist(const _jpatcher* x) {
    return x->boxes;
}

_linklist* jpatcher_linelist(const _jpatcher* x) {
    return x->lines;
}

_linklist* jpatcher_viewlist(const _jpatcher* x) {
    return x->views;
}

symbol* jpatcher_classnamespace(const _jpatcher* x) {
    return x->classnamespace;
}

long jpatcher_folder(const _jpatcher* x) {
    return x->path;
}

symbol* jpatcher_patcherid(const _jpatcher* x) {
    return x->patcherid;
}

long jpatcher_isfreeing(const _jpatcher* x) {
    return x->freeing;
}

// Lists. From some point on while a patcher is freed, it has none.

static void link_first(_linklist* list, void* x) {
    if (list)
        linklist_insertindex(list, x, 0);
}

// What is new lies at an end, and what goes or moves together lies together, so the search looks at
// both ends and begins where the last one ended.
static linklistelem* find_near(_linklist* list, const void* x) {
    for (linklistelem* end : {list->head, list->tail})
        if (end && end->thing == x)
            return list->cache = end;
    // Goes both ways from the last place: up starts on it and down just before it, so this loop
    // looks at no element twice. When one side runs out, the other goes on. With the last place at
    // 500, element 503 is found in the fourth round.
    linklistelem* up = list->cache ? list->cache : list->head;
    linklistelem* down = up ? up->prev : nullptr;
    while (up || down) {
        for (linklistelem* e : {up, down})
            if (e && e->thing == x)
                return list->cache = e;
        up = up ? up->next : nullptr;
        down = down ? down->prev : nullptr;
    }
    return nullptr;
}

static void unlink(_linklist* list, void* x) {
    linklistelem* const e = list ? find_near(list, x) : nullptr;
    if (!e)
        return;
    // The neighbour is taken before e goes, and the next search begins there. So the cache doesn't
    // point to a removed element, and neighbours taken out one after another are found at once.
    linklistelem* const beside = e->next ? e->next : e->prev;
    linklist_chuckptr(list, e);
    list->cache = beside;
}

_jbox* box_above(const _jpatcher* x, const _jbox* box) {
    const linklistelem* e = x->boxes ? find_near(x->boxes, box) : nullptr;
    for (e = e ? e->next : nullptr; e; e = e->next)
        if (e->thing)
            return (_jbox*)e->thing;
    return nullptr;
}

namespace {
struct newinfront {
    bool on = false;
    _jbox* lowest = nullptr; // of the new ones; null: there is none
};
} // namespace

// Only the outermost guard holds the patcher. One made while another is on, or with on false,
// holds null, and its end changes nothing. Otherwise an inner guard would end the mode for the
// outer one.
InFront::InFront(_jpatcher* x, bool on)
    : patcher(on && !peek_record<newinfront>(x).on ? x : nullptr) {
    if (patcher)
        record_of<newinfront>(x) = {true, nullptr};
}

InFront::~InFront() {
    if (patcher)
        record_of<newinfront>(patcher) = {};
}

// Without the mode, and for background boxes, a new box goes to the head. With it, the first new
// one goes to the tail and each later one just before the last: A, B becomes A, B, 1 and then A,
// B, 2, 1. So the new ones lie among themselves as they would at the head.
static void add_to_stack(_jpatcher* x, _jbox* box) {
    if (!x->boxes || box->background || !peek_record<newinfront>(x).on)
        return link_first(x->boxes, box);
    _jbox*& lowest = record_of<newinfront>(x).lowest;
    if (lowest && find_near(x->boxes, lowest))
        linklist_insertbeforeobjptr(x->boxes, box, lowest); // which looks there first
    else
        linklist_append(x->boxes, box);
    lowest = box;
}

void jpatcher_linkbox(void* patcher, void* box) {
    auto* x = (_jpatcher*)patcher;
    add_to_stack(x, (_jbox*)box);
    boxesinarea_add(x, (_jbox*)box);
    if (((_jbox*)box)->redrawlevel)
        x->markedboxes->add((_jbox*)box);
    if (symbol* id = ((_jbox*)box)->id; x->boxids && id && id != ps_)
        hashtab_store(x->boxids, id, box);
    editorlog_boxlinked(x, (_jbox*)box);
}

// Removes the entry only if it leads to this very box; another box with the same id keeps its
// entry.
static bool forget_id(_jpatcher* x, const _jbox* box) {
    const bool known = box->id && jpatcher_getboxfromid(x, box->id) == box;
    if (known)
        hashtab_chuckkey(x->boxids, box->id);
    return known;
}

long patcher_changeboxid(_jpatcher* x, _jbox* box, symbol* id) {
    if (id == box->id)
        return KERR_NONE;
    if (!id || id == ps_ || jpatcher_getboxfromid(x, id))
        return KERR_GENERIC;
    // The log is told twice: while the box has the old id, and once it has the new one.
    editorlog_boxlinked(x, box);
    const bool known = forget_id(x, box);
    box->id = id;
    // A box that wasn't in the table, such as one not linked yet, doesn't get there by a new id.
    if (known)
        hashtab_store(x->boxids, id, box);
    editorlog_boxlinked(x, box);
    return KERR_NONE;
}

static std::string id_start(const _jpatcher* x) {
    const bool plain = !x->boxidprefix || x->boxidprefix == ps_;
    return plain ? "obj-" : "obj-" + std::string(x->boxidprefix->name) + "-";
}

// The number in an id that jpatcher_newobjid made, or could make; or 0.
static long number_in(std::string_view id, std::string_view start) {
    if (!id.starts_with(start))
        return 0;
    id.remove_prefix(start.size());
    const char* const end = id.data() + id.size();
    long number = 0;
    // The number must fill the whole rest and not begin with 0: "obj-7a" and "obj-07" give 0. So
    // does a number too large for long, which from_chars doesn't store.
    const bool found =
        !id.empty() && id[0] != '0' && std::from_chars(id.data(), end, number).ptr == end;
    constexpr long most = 1L << 62; // more can follow
    return found && number < most ? number : 0;
}

// Numbered ids need no entry of their own: raising the counter reserves the number and those below
// it. After obj-12, the next number is at least 13. Other ids go into a set.
void patcher_reserveid(_jpatcher* x, const symbol* id) {
    if (const long number = number_in(id->name, id_start(x)))
        x->nextboxnumber = std::max(x->nextboxnumber, number + 1);
    else
        record_of<ReservedIds>(x).others.insert(id);
}

bool patcher_isreserved(const _jpatcher* x, const symbol* id) {
    const long number = number_in(id->name, id_start(x));
    return number ? number < x->nextboxnumber : peek_record<ReservedIds>(x).others.contains(id);
}

ReservedIds patcher_reservedids(const _jpatcher* x) {
    return {x->nextboxnumber, peek_record<ReservedIds>(x).others};
}

void patcher_reserveids(_jpatcher* x, const ReservedIds& ids) {
    x->nextboxnumber = std::max(x->nextboxnumber, ids.next);
    if (!ids.others.empty())
        record_of<ReservedIds>(x).others.insert(ids.others.begin(), ids.others.end());
}

void jpatcher_unlinkbox(void* patcher, void* box) {
    auto* x = (_jpatcher*)patcher;
    if (const symbol* const id = ((_jbox*)box)->id; id && !x->freeing)
        patcher_reserveid(x, id); // undo may bring it back
    // Comes before the rest, while the box is still in the list and its id in the table.
    editorlog_boxlinked(x, (_jbox*)box);
    // Must come before the box is unlinked, since box_above starts from its place in the list.
    // When 3 leaves the row 3, 2, 1, the lowest becomes 2.
    if (peek_record<newinfront>(x).lowest == box)
        record_of<newinfront>(x).lowest = box_above(x, (const _jbox*)box);
    unlink(x->boxes, box);
    boxesinarea_remove(x, (const _jbox*)box);
    x->markedboxes->forget((_jbox*)box);
    forget_id(x, (_jbox*)box);
    if (x->lastnewbox == box)
        x->lastnewbox = nullptr;
}

void jpatcher_linkline(void* patcher, void* line) {
    auto* x = (_jpatcher*)patcher;
    link_first(x->lines, line);
    x->newestline = (_jpatchline*)line;
    editorlog_cordlinked(x, (_jpatchline*)line);
}

void jpatcher_unlinkline(void* patcher, void* line) {
    auto* x = (_jpatcher*)patcher;
    editorlog_cordlinked(x, (_jpatchline*)line);
    unlink(x->lines, line);
    if (x->newestline == line)
        x->newestline = nullptr;
}

void jpatcher_linkview(void* patcher, void* view) {
    auto* x = (_jpatcher*)patcher;
    if (x->views)
        linklist_append(x->views, view);
    if (x->redrawqueue)
        qelem_set(x->redrawqueue); // for the boxes that were marked while nobody saw them
}

void jpatcher_unlinkview(void* patcher, void* view) {
    ++g_patcher_forgotten;
    auto* const controller = (jpatchercontroller*)((_jpatcher*)patcher)->controller;
    if (controller && controller->view == view)
        controller->view = nullptr;
    unlink(((_jpatcher*)patcher)->views, view);
}

static void swap_list(_linklist*& list, _linklist* replacement) {
    if (list && list != replacement)
        linklist_chuck(list);
    list = replacement;
}

void jpatcher_swapboxlist(void* patcher, _linklist* boxes) {
    swap_list(((_jpatcher*)patcher)->boxes, boxes);
}

void jpatcher_swaplinelist(void* patcher, _linklist* lines) {
    swap_list(((_jpatcher*)patcher)->lines, lines);
}

_jbox* jpatcher_getnthobject(void* patcher, long n) {
    auto* x = (_jpatcher*)patcher;
    return x && x->boxes ? (_jbox*)linklist_getindex(x->boxes, n) : nullptr;
}

long jpatcher_getboxes(void* patcher, long* count, atom** atoms) {
    auto* x = (_jpatcher*)patcher;
    if (!count || !atoms)
        return KERR_GENERIC;
    *count = 0;
    *atoms = nullptr;
    // There is room for the list's whole size, but elements without a thing are skipped, so count
    // can be smaller. Having no boxes is no error: count is 0 and the array null.
    const long size = x && x->boxes ? linklist_getsize(x->boxes) : 0;
    if (!size)
        return KERR_NONE;
    *atoms = (atom*)sysmem_newptr(size * sizeof(atom));
    if (!*atoms)
        return KERR_OUT_OF_MEMORY;
    for (const linklistelem* e = x->boxes->head; e; e = e->next)
        if (e->thing)
            atom_setobj(*atoms + (*count)++, e->thing);
    return KERR_NONE;
}

void jpatcher_dumpboxes(void* patcher) {
    if (_linklist* boxes = ((_jpatcher*)patcher)->boxes)
        linklist_methodall(boxes, "dump"_sym);
}

_jpatchline* jpatcher_getpatchline(void* patcher, void* box1, long outlet, void* box2, long inlet) {
    struct {
        const void *patcher, *box1, *box2;
        long outlet, inlet;
        _jpatchline* found;
    } search{patcher, box1, box2, outlet, inlet, nullptr};
    // Goes through the cords of one box instead of the patcher's whole list. If box1 is null, box2
    // is asked, and only a cord without a start matches.
    jbox_applytolines((_jbox*)(box1 ? box1 : box2),
                      (method) +
                          [](_jpatchline* line, decltype(search)* s) {
                              if (!s->found && line->patcher == s->patcher &&
                                  line->box1 == s->box1 && line->outletnum == s->outlet &&
                                  line->box2 == s->box2 && line->inletnum == s->inlet)
                                  s->found = line;
                          },
                      &search);
    return search.found;
}

// Ids.

static _hashtab* s_patcherids;

// Has to run before the first jpatcher_registerid, which uses the table without asking whether it
// is there.
void jpatcher_initids() {
    s_patcherids = hashtab_new(497);
    hashtab_flags(s_patcherids, KFLAG_REF);
    hashtab_readonly(s_patcherids, 1);
}

symbol* jpatcher_newpatcherid() {
    static long counter;
    char text[32];
    snprintf(text, sizeof(text), "pat-%ld", ++counter);
    return gensym(text);
}

void jpatcher_unregisterid(_jpatcher* x) {
    if (x->patcherid)
        hashtab_chuckkey(s_patcherids, x->patcherid);
    x->patcherid = nullptr;
    jpatcher_freeglobalname(x);
}

void jpatcher_registerid(_jpatcher* x) {
    // A patcher registered again gets a new id. The old one must go, or it would still lead here.
    if (x->patcherid)
        hashtab_chuckkey(s_patcherids, x->patcherid);
    x->patcherid = jpatcher_newpatcherid();
    hashtab_store(s_patcherids, x->patcherid, x);
}

_jpatcher* jpatcher_frompatcherid(symbol* id) {
    void* x = nullptr;
    if (id && s_patcherids)
        hashtab_lookup(s_patcherids, id, &x);
    return (_jpatcher*)x;
}

void jpatcher_each(const std::function<void(_jpatcher*)>& visit) {
    // visit may free patchers. The ids are gathered first and each is looked up when its turn
    // comes, so a patcher unregistered meanwhile is passed over. One registered meanwhile isn't
    // visited.
    for (symbol* const id : keys_of(s_patcherids))
        if (_jpatcher* const x = jpatcher_frompatcherid(id))
            visit(x);
}

void patcher_freeall(double milliseconds) {
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::duration<double, std::milli>(milliseconds);
    jpatcher_each([=](_jpatcher* x) {
        // Patchers in a box or with an owner are passed over. The time is checked before each one,
        // so a free that has begun is finished even past the end. With 0 milliseconds, none is
        // freed.
        if (!x->box && !x->owner && std::chrono::steady_clock::now() < end)
            object_free(x);
    });
}

// Goes on to the next number that no id has. One look at all ids costs as much as trying hundreds.
static void skip_taken_numbers(_jpatcher* x, const std::string& start) {
    const std::vector<symbol*> ids = keys_of(x->boxids);
    const auto count = (long)ids.size();
    // count ids can take at most count numbers, so among count + 1 places one stays free and the
    // search below finds it. With the next number 501 and the ids obj-501, obj-502 and obj-504,
    // places 0 and 1 are taken, and the next number becomes 503.
    std::vector<bool> taken((size_t)count + 1);
    for (const symbol* const each : ids)
        if (const long number = number_in(each->name, start);
            number >= x->nextboxnumber && number - x->nextboxnumber < count)
            taken[(size_t)(number - x->nextboxnumber)] = true;
    x->nextboxnumber += std::find(taken.begin(), taken.end(), false) - taken.begin();
}

symbol* jpatcher_newobjid(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    const std::string start = id_start(x);
    constexpr int most = 500;
    for (int tries = 1;; ++tries) {
        symbol* const id = gensym((start + std::to_string(x->nextboxnumber++)).c_str());
        if (!jpatcher_getboxfromid(x, id))
            return id;
        // Once is enough: the counter then stands on a free number, and the next try returns.
        if (tries == most)
            skip_taken_numbers(x, start);
    }
}

_jbox* jpatcher_getboxfromid(void* patcher, symbol* id) {
    auto* x = (_jpatcher*)patcher;
    void* box = nullptr;
    if (x && x->boxids && id)
        hashtab_lookup(x->boxids, id, &box);
    return (_jbox*)box;
}

_jbox* jpatcher_boxfromatom(void* patcher, const atom* a) {
    if (!a)
        return nullptr;
    if (a->type == ATYPE_OBJ) {
        void* x = jpatcher_objectformoniker(patcher, a->value.as_obj);
        void* box = nullptr; // which is x itself, or holds it
        object_obex_lookup(x, "#B"_sym, &box);
        return (_jbox*)box;
    }
    return a->type == ATYPE_SYM ? jpatcher_getboxfromid(patcher, a->value.as_sym) : nullptr;
}

// Walks.

// Calls visit(subpatcher) for those of the box's object, until one answers not 0.
template <class There, class Visit>
static long each_subpatcher(_jbox* box, There there, Visit visit) {
    // there() is asked before each touch of the box, because visit runs callbacks that can remove
    // it. The object is fetched anew in each round for the same reason.
    void* const x = there() ? jbox_get_object(box) : nullptr;
    if (x == box && zgetfn(x, "subpatcher"_sym) == (method)jbox_subpatcher)
        return 0; // it holds no object that could have one
    long index = 0;
    while (auto* inner = there()
                             ? (_jpatcher*)object_subpatcher(jbox_get_object(box), &index, nullptr)
                             : nullptr)
        if (long result = visit(inner))
            return result;
    return 0;
}

// fn gets data first and the object second, the other way round than in jpatcher_traverse_flags.
// The first answer other than 0 ends the walk and is returned.
long jpatcher_iterate(void* patcher, method fn, void* data, long flags, void** result) {
    auto* x = (_jpatcher*)patcher;
    if (result)
        *result = nullptr;
    if (!x || !fn)
        return 0;
    if (flags & PI_WANTPATCHER)
        if (long answer = (long)fn(data, x)) {
            if (result)
                *result = x;
            return answer;
        }
    return each_box(x, [&](_jbox* box, auto there) -> long {
        if (!box->firstin && flags & PI_REQUIREFIRSTIN)
            return 0;
        long answer = (long)fn(data, flags & PI_WANTBOX ? (void*)box : jbox_get_object(box));
        if (!answer && flags & PI_DEEP)
            answer = each_subpatcher(box, there, [&](_jpatcher* inner) -> long {
                if (flags & PI_BOXNAMESPACE && !jpatcher_is_box_namespace(inner))
                    return 0;
                // The inner walk gets no result to write, so *result becomes the box of the
                // outermost patcher that leads to the match, not the one deep inside.
                return jpatcher_iterate(inner, fn, data, flags, nullptr);
            });
        if (answer && result)
            *result = box;
        return answer;
    });
}

// An answer other than 0 ends the walk, unless PT_PRUNE is set. Say A holds B and then D, and B
// holds C: if fn answers 1 for B, PT_PRUNE skips C and goes on to D; without it, the walk ends at
// B. PT_POSTORDER visits C before B and B before A, so there an answer comes too late to prune.
long jpatcher_traverse_flags(void* patcher, method fn, void* data, void** result, long flags) {
    auto* x = (_jpatcher*)patcher;
    if (result)
        *result = nullptr;
    if (!x || !fn)
        return 0;
    const auto visit = [&]() -> long {
        const long answer = (long)fn(x, data);
        if (answer && !(flags & PT_PRUNE) && result)
            *result = x;
        return answer;
    };
    // fn can free the patcher it is given. walked tells whether it is still there before x is
    // touched again.
    const WalkedPatcher walked(x);
    if (!(flags & PT_POSTORDER)) {
        if (long answer = visit())
            return flags & PT_PRUNE ? 0 : answer;
        if (!walked.there())
            return 0;
    }
    const long answer = each_box(x, [&](_jbox* box, auto there) -> long {
        return each_subpatcher(box, there, [&](_jpatcher* inner) -> long {
            if (flags & PT_SKIPFILES && inner->path)
                return 0;
            return jpatcher_traverse_flags(inner, fn, data, result, flags);
        });
    });
    if (answer || !(flags & PT_POSTORDER) || !walked.there())
        return answer;
    const long last = visit();
    return flags & PT_PRUNE ? 0 : last;
}

long jpatcher_traverse(void* patcher, method fn, void* data, void** result) {
    return jpatcher_traverse_flags(patcher, fn, data, result, 0);
}

long jpatcher_traverseunique(void* patcher, method fn, void* data, _hashtab* visited,
                             void** result) {
    auto* x = (_jpatcher*)patcher;
    void* known = nullptr;
    // The patcher's address serves as the key, and 0 from the lookup means that it was seen. The
    // table is the caller's, so several walks can share it.
    if (!x || !fn || !visited || !hashtab_lookup(visited, (symbol*)x, &known))
        return 0;
    // Noted before fn runs and before going inside, so a patcher reached again from within isn't
    // visited twice.
    hashtab_storeflags(visited, (symbol*)x, x, KFLAG_REF);
    const WalkedPatcher walked(x);
    if (long answer = (long)fn(x, data)) {
        if (result)
            *result = x;
        return answer;
    }
    if (!walked.there())
        return 0;
    return each_box(x, [&](_jbox* box, auto there) -> long {
        return each_subpatcher(box, there, [&](_jpatcher* inner) {
            return jpatcher_traverseunique(inner, fn, data, visited, result);
        });
    });
}

void jpatcher_traverseclear(void* patcher) {
    jpatcher_traverse(
        patcher, (method) + [](_jpatcher* x) -> long { return x->visitmark = 0; }, nullptr,
        nullptr);
}

void jpatcher_applytolines(void* patcher, method fn, void* a, void* b, void* c) {
    // linklist_funall hands on one argument, so fn and its three travel together in a struct. It
    // lives on the stack, for as long as the call takes.
    struct call {
        method fn;
        void *a, *b, *c;
    } call{fn, a, b, c};
    auto* x = (_jpatcher*)patcher;
    if (x && x->lines && fn)
        linklist_funall(
            x->lines,
            (method) + [](void* line, struct call* call) -> long {
                return (long)call->fn(line, call->a, call->b, call->c);
            },
            &call);
}

// What is around a patcher.

_jpatcher* jpatcher_getparentpatcher(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x)
        return nullptr;
    if (x->box)
        return (_jpatcher*)x->box->patcher;
    if (x->owner)
        return (_jpatcher*)object_method(x->owner, "parentpatcher"_sym);
    return (_jpatcher*)x->savedpatcherbinding;
}

// Begins with the patcher's own box. Patchers without a box are passed on the way up, so firstonly
// ends at the nearest box, which needn't be that of the nearest patcher.
long jpatcher_containedwithin(void* patcher, symbol* classname, long firstonly) {
    for (auto* x = (_jpatcher*)patcher; x; x = jpatcher_getparentpatcher(x))
        if (x->box) {
            if (object_classname(x->box) == classname)
                return 1;
            if (firstonly)
                return 0;
        }
    return 0;
}

static void* device_of(_jpatcher* x) {
    void* device = nullptr;
    object_obex_lookup(x, "##plugdevice##"_sym, &device);
    return device;
}

// A device's patchers share one hub of parameters, and so do all of a tree without one.
_jpatcher* jpatcher_get_hubholder(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    void* device = nullptr;
    // First climbs to the nearest patcher that has a device, then on while the one around has the
    // same device or, without a device, to the top. For D in C in B in A, with one device on B and
    // C, the answer is B; with none it is A.
    for (_jpatcher* around = x; around && !device; around = jpatcher_getparentpatcher(around))
        if ((device = device_of(around)))
            x = around;
    while (_jpatcher* around = x ? jpatcher_getparentpatcher(x) : nullptr) {
        if (device && device_of(around) != device)
            break;
        x = around;
    }
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
