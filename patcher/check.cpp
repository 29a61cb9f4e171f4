// Whether the lists and tables of a patcher tell the same.
#include "patcher/check.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "zub/hashtab.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"

#include <unordered_set>

namespace {

using Things = std::unordered_set<const void*>;

// Tests the books of one patcher from both sides: table entries lead to boxes and boxes to their
// entries, boxes know their cords and cords their boxes. The constructor gathers what the lists
// hold, and membership in these sets decides whether a pointer from elsewhere may be followed.
// Findings are added to wrong.
class Check {
public:
    // Members are set up in the order of their declaration. x and wrong must stay before boxes and
    // lines, because things() already reports duplicates through them.
    Check(_jpatcher* x, std::string& wrong)
        : x(x), wrong(wrong), boxes(things(x->boxes, "box")), lines(things(x->lines, "cord")) {}

    void all() {
        table(x->boxids, "id", &_jbox::id);
        table(x->scriptingnames, "name", &_jbox::varname);
        for (const void* each : boxes)
            box((_jbox*)each);
        for (const void* each : lines)
            line((_jpatchline*)each);
        expect(!x->lastnewbox || boxes.count(x->lastnewbox), "the newest box is gone");
        expect(!x->newestline || lines.count(x->newestline), "the newest cord is gone");
    }

private:
    void expect(bool holds, const std::string& otherwise) {
        if (!holds)
            wrong += std::string(x->name ? x->name->name : "patcher") + ": " + otherwise + "\n";
    }

    Things things(const _linklist* list, const std::string& kind) {
        Things all;
        for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
            if (e->thing)
                expect(all.insert(e->thing).second, "a " + kind + " is listed twice");
        return all;
    }

    // Each key leads to a box of the patcher that bears it.
    void table(_hashtab* keys, const std::string& kind, symbol* _jbox::*field) {
        for (symbol* const key : keys_of(keys)) {
            void* found = nullptr;
            hashtab_lookup(keys, key, &found);
            // found is read as a box only once the set knows it; a null or stale pointer fails the
            // first half.
            expect(boxes.count(found) && ((_jbox*)found)->*field == key,
                   "the " + kind + " " + key->name + " leads to no box that has it");
        }
    }

    void box(_jbox* b) {
        const std::string who = std::string("box ") + (b->id ? b->id->name : "without an id");
        expect((_jpatcher*)b->patcher == x, who + " is another patcher's");
        // An id is required: for a box without one the search answers null, and that is reported.
        expect(jpatcher_getboxfromid(x, b->id) == b, who + " isn't found by its id");
        if (b->varname && b->varname != ps_)
            expect(jpatcher_getnamedbox(x, b->varname) == b,
                   who + " isn't found by its name " + b->varname->name);
        if (void* const held = jbox_get_object(b); jpatcher_is_patcher(held))
            expect(((_jpatcher*)held)->box == b, who + " holds the patcher of another box");
        Things own = lines_of(b);
        for (const void* each : own)
            expect(lines.count(each), who + " knows a cord that is gone");
    }

    static Things lines_of(_jbox* b) {
        Things all;
        jbox_applytolines(
            b, (method) + [](_jpatchline* l, Things* all) { all->insert(l); }, &all);
        return all;
    }

    void line(_jpatchline* l) {
        // Gives a text such as "obj-1 0", or "nowhere" for a null end and for a box that is gone,
        // whose id must not be read.
        const auto end = [&](_jbox* b, int64_t port) {
            return b && boxes.count(b) ? std::string(b->id->name) + " " + std::to_string(port)
                                       : "nowhere";
        };
        const std::string who =
            "cord " + end(l->box1, l->outletnum) + " -> " + end(l->box2, l->inletnum);
        expect(l->patcher == x, who + " is another patcher's");
        for (_jbox* const b : {l->box1, l->box2}) {
            if (!b)
                continue;
            if (!boxes.count(b)) {
                expect(false, who + " hangs on a box that is gone");
                // The tests below would ask the box that is gone.
                return;
            }
            expect(lines_of(b).count(l), who + " is unknown to its box");
        }
        // Both sides become truth values first, so a connected of any number but 0 agrees with
        // having an outlet and an inlet. A connected cord with a null inlet is reported.
        expect(!l->connected == !(l->outlet && l->inlet), who + " is half connected");
        if (!l->connected)
            return;
        expect(jbox_getoutlet(l->box1, l->outletnum) == l->outlet, who + " has another outlet");
        expect(jbox_getinlet(l->box2, l->inletnum) == l->inlet, who + " has another inlet");
        // A disabled cord need not be in the outlet's order.
        expect(l->disabled || outlet_getorder(l->outlet, l->inlet) >= 0, who + " carries nothing");
    }

    _jpatcher* const x;
    std::string& wrong;
    const Things boxes, lines;
};

} // namespace

std::string patcher_check(_jpatcher* x) {
    std::string wrong;
    jpatcher_traverse(
        x,
        (method) + [](_jpatcher* each, std::string* wrong) -> long {
            Check(each, *wrong).all();
            // An answer other than 0 would end the walk at this patcher, and those after it would
            // go untested.
            return 0;
        },
        &wrong, nullptr);
    return wrong;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
