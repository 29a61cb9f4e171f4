// What a save would keep of a box may change without a step: somebody moves a slider, or a message
// sets the text of another one. Nobody tells of it, so the boxes are looked at in turn, for a small
// part of the time. Objects with large contents are left out, as they do tell.
#include "app/settings/preferences.h"
#include "kernel/attributes/attributes.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/editing/timespent.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/snapshots/snapshotlist.h"
#include "system/timerthread.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

std::atomic<bool> g_boxes_redrawn;

namespace {

struct BoxName {
    symbol *patcher, *box; // their ids

    bool operator==(const BoxName&) const = default;
};
struct HashOfName {
    size_t operator()(const BoxName& x) const { return (size_t)x.patcher * 31 + (size_t)x.box; }
};

// What a save would have kept, as sums.
struct Known {
    size_t saved, now;
    double next; // what took long to read isn't read again before
};

struct Survey { // of a document
    std::unordered_map<BoxName, Known, HashOfName> known;
    std::vector<BoxName> round; // still to be looked at
    bool begun = false;         // somebody has looked at all: what isn't known yet is new
    bool told = false;          // a step tells what differs now
};

auto& s_surveys = *new std::unordered_map<symbol*, Survey>; // by the patcher's id
// Boxes with large contents that have told of a change, and whether nobody has looked since.
auto& s_told = *new std::unordered_map<BoxName, bool, HashOfName>;

// Boxes that were redrawn and not looked at since, each once: the one that waits longest in front.
auto& s_redrawn = *new std::deque<BoxName>;
auto& s_isredrawn = *new std::unordered_set<BoxName, HashOfName>;

constexpr double longest = 2, first = 20; // ms each time; until all are known, which is soon
constexpr double unseen = 2000; // ms: what isn't painted changes without a sign. Then look anyway

} // namespace

std::string text_of_value(_jbox* box, bool saved) {
    _dictionary* const d = new_record();
    const method save = d ? zgetfn(box, "jsave"_sym) : nullptr;
    eventcontext* const before = eventcontext_set(nullptr);
    if (saved)
        eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, nullptr);
    if (save)
        save(box, d);
    if (saved)
        eventcontext_end();
    eventcontext_set(before);
    return text_of_record(d);
}

// Of a box, or else of the patcher's settings. A control may go back to what its file has, from
// where a "loadbang" put it.
static size_t sum_of(_jpatcher* x, _jbox* box) {
    _dictionary* const d = new_record();
    if (d && box)
        object_method(box, "appendtodictionary"_sym, d);
    else if (d)
        jpatcher_appendsettings(x, d);
    return std::hash<std::string>()(
        text_of_record(d) + (box && loadbang_iscontrol(box) ? text_of_value(box, false) : ""));
}

// Whether the patcher's file keeps more of it than its text, as the files that somebody has chosen
// for a player. Whoever has large contents, as a plug-in, tells when they change: nobody reads them
// while others play.
static bool keeps_settings(object* x) {
    static auto& s_classes = *new std::unordered_map<zubclass*, bool>;
    const auto [known, fresh] = s_classes.try_emplace(object_class(x));
    if (!fresh)
        return known->second;
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    const auto any = [=](symbol* mark) {
        return std::any_of(names, names + count, [=](symbol* name) {
            return object_attr_attr_getlong(x, name, mark) != 0;
        });
    };
    known->second = !zgetfn(x, "appendtodictionary"_sym) && !any("tellschange"_sym) &&
                    (zgetfn(x, "save"_sym) || any("save"_sym));
    sysmem_freeptr(names);
    return known->second;
}

static bool has_value(_jbox* box) {
    const auto* const inner = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box, 0);
    if (object_classname(box) != "newobj"_sym)
        return !inner || inner->path; // else steps tell what is in it
    object* const held = jbox_getobject(box);
    return held && !inner && keeps_settings(held);
}

static bool is_open_document(_jpatcher* x) {
    return editorlog_covers(x) && (!x->box || x->editedabstraction) && !x->freeing &&
           jpatcher_get_firstview(x);
}

// The document with which somebody looks at the boxes of a patcher: at those of a part that nobody
// edits, too, which has a log of its own once something has changed there. Or null.
static _jpatcher* surveyed_with(_jpatcher* x) {
    for (x = owner_of_file(x); !is_open_document(x); x = owner_of_file((_jpatcher*)x->box->patcher))
        if (!x->box || !x->box->patcher)
            return nullptr;
    return x;
}

static bool is_looked_at(const _jpatcher* x, _jbox* box, bool edited) {
    return s_told.contains({x->patcherid, box->id}) ||
           (has_value(box) && (edited || (jbox_getobject(box) == (object*)box
                                              ? zgetfn(box, "getvalueof"_sym) != nullptr
                                              : isnewex(box))));
}

// Its file has the looks of a part: there only what somebody plays or sets is worth the time.
static std::vector<BoxName> boxes_in(_jpatcher* document, bool parts) {
    struct Search {
        _jpatcher* document;
        std::vector<BoxName> all;
    } search{document, {}};
    const auto add = +[](_jpatcher* x, Search* search) -> long {
        const bool edited = owner_of_file(x) == search->document;
        if (!edited &&
            (surveyed_with(x) != search->document || !editorlog_covers(owner_of_file(x))))
            return 1; // nor at what is in there
        if (edited)
            search->all.push_back({x->patcherid, ps_});
        for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
            if (auto* const box = (_jbox*)e->thing; box && is_looked_at(x, box, edited))
                search->all.push_back({x->patcherid, box->id});
        return 0;
    };
    jpatcher_traverse_flags(document, (method)add, &search, nullptr,
                            parts ? PT_PRUNE : PT_SKIPFILES);
    return std::move(search.all);
}

std::vector<std::pair<symbol*, symbol*>> editorlog_boxes(_jpatcher* document) {
    main_thread_only();
    std::vector<std::pair<symbol*, symbol*>> all;
    for (const BoxName& each : boxes_in(document, false))
        if (each.box != ps_)
            all.emplace_back(each.patcher, each.box);
    return all;
}

// False when it has to rest.
static bool look_at(const _jpatcher* document, Survey& survey, const BoxName& name, double now,
                    bool all) {
    _jpatcher* const x = jpatcher_frompatcherid(name.patcher);
    _jbox* const box = x && name.box != ps_ ? jpatcher_getboxfromid(x, name.box) : nullptr;
    if (!x || (!box && name.box != ps_))
        return true;
    const auto before = survey.known.find(name);
    const bool known = before != survey.known.end();
    if (known && !all && now < before->second.next)
        return false;
    if (const auto told = s_told.find(name);
        told != s_told.end() && !std::exchange(told->second, false))
        return true;
    const double begun = time_spent();
    const size_t sum = sum_of(x, box);
    const double cost = time_spent() - begun;
    // What is new in a part that nobody edits came with its file.
    const bool fresh = survey.begun && owner_of_file(x)->patcherid == document->patcherid;
    const bool changed = !survey.told && (known ? before->second.now != sum : fresh);
    if (changed && (box || known))
        editorlog_valuechanged((jpatchercontroller*)x->controller, box);
    const size_t saved = known ? before->second.saved : survey.begun ? 0 : sum;
    survey.known[name] = {saved, sum, cost > 1 ? now + rest_after(cost) : 0};
    return true;
}

static void begin_round(Survey& survey, _jpatcher* document) {
    survey.round = boxes_in(document, true);
    if (survey.known.size() <= survey.round.size())
        return;
    const std::unordered_set<BoxName, HashOfName> there(survey.round.begin(), survey.round.end());
    std::erase_if(survey.known, [&](const auto& each) { return !there.contains(each.first); });
}

static void look_through(_jpatcher* document, bool all) {
    Survey& survey = s_surveys[document->patcherid];
    if (survey.round.empty() || all)
        begin_round(survey, document);
    const bool soon = !survey.begun || survey.told;
    const double end = time_spent() + (soon ? first : longest);
    while (!survey.round.empty()) {
        const BoxName next = survey.round.back();
        survey.round.pop_back();
        look_at(document, survey, next, steady_time(), all);
        if (!all && time_spent() >= end)
            break;
    }
    if (!survey.round.empty()) {
        g_boxes_redrawn = true; // the round goes on
        return;
    }
    survey.begun = true;
    survey.told = false;
}

// A slider that somebody moves in a large patcher doesn't wait for its turn.
static void look_at_redrawn() {
    const double end = time_spent() + longest;
    std::unordered_map<const _jpatcher*, bool> amidstep; // documents
    for (size_t count = s_redrawn.size(); count && time_spent() < end; --count) {
        const BoxName next = s_redrawn.front();
        s_redrawn.pop_front();
        _jpatcher* const x = jpatcher_frompatcherid(next.patcher);
        _jbox* const box = x ? jpatcher_getboxfromid(x, next.box) : nullptr;
        _jpatcher* const document = box && has_value(box) ? surveyed_with(x) : nullptr;
        const auto survey = document && is_looked_at(x, box, owner_of_file(x) == document)
                                ? s_surveys.find(document->patcherid)
                                : s_surveys.end();
        bool done = survey == s_surveys.end(); // else not before all are known
        if (!done && survey->second.begun && !survey->second.told) {
            const auto [amid, fresh] = amidstep.try_emplace(document, false);
            if (fresh)
                amid->second = editorlog_isamidstep(document);
            done = !amid->second && look_at(document, survey->second, next, steady_time(), false);
        }
        if (done)
            s_isredrawn.erase(next);
        else
            s_redrawn.push_back(next);
    }
    if (!s_redrawn.empty())
        g_boxes_redrawn = true;
}

void editorlog_redrawn(const _jbox* box) {
    main_thread_only();
    const auto* const x = (const _jpatcher*)box->patcher;
    if (jpatchercontroller_geteditorlogspath() && !g_zubapp_disablecrashrecovery && x &&
        !s_surveys.empty())
        if (const BoxName name{x->patcherid, box->id}; s_isredrawn.insert(name).second)
            s_redrawn.push_back(name);
}

void editorlog_survey(bool all) {
    main_thread_only();
    static double s_next;
    const double now = steady_time();
    if (!g_boxes_redrawn.exchange(false) && !all && now < s_next)
        return;
    s_next = now + unseen;
    std::erase_if(s_surveys, [](const auto& each) { return !jpatcher_frompatcherid(each.first); });
    std::erase_if(s_told,
                  [](const auto& each) { return !jpatcher_frompatcherid(each.first.patcher); });
    eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, nullptr);
    if (!all)
        look_at_redrawn();
    jpatcher_each([=](_jpatcher* x) {
        if (!is_open_document(x))
            return;
        if (all || !editorlog_isamidstep(x))
            look_through(x, all);
        else
            g_boxes_redrawn = true;
    });
    eventcontext_end();
}

void editorlog_lookat(const _jbox* box) {
    main_thread_only();
    if (auto* const x = (_jpatcher*)box->patcher; x && editorlog_covers(owner_of_file(x))) {
        s_told[{x->patcherid, box->id}] = true;
        g_boxes_redrawn = true;
    }
}

void editorlog_stepchangedmany(const _jpatcher* document) {
    main_thread_only();
    Survey& survey = s_surveys[document->patcherid];
    survey.told = true;
    survey.round.clear();
    g_boxes_redrawn = true;
}

void editorlog_surveyanew(const _jpatcher* document) {
    main_thread_only();
    s_surveys.erase(document->patcherid);
    g_boxes_redrawn = true;
}

bool editorlog_valuesdiffer(const _jpatcher* document) {
    main_thread_only();
    const auto survey = s_surveys.find(document->patcherid);
    return survey != s_surveys.end() &&
           std::any_of(survey->second.known.begin(), survey->second.known.end(),
                       [](const auto& each) { return each.second.now != each.second.saved; });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
