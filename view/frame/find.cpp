// The search in patchers: the commands "find", "findnext" and "findprev", and what the bar of a
// window asks its view to do. Boxes are found by their text and by their scripting name.
#include "view/frame/find.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "ui/menus/popupmenu.h"
#include "ui/widgets/FindComponent.h"
#include "view/boxes/BoxComponent.h"
#include "view/commands/viewcommands.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/frame/SlidingToolbars.h"
#include "view/reveal.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/popupmenu.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// AsyncUpdater merges the requests of find_updatelater(): several before the message loop comes
// round lead to one search.
class FindBar : public FindComponent, public juce::AsyncUpdater {
public:
    explicit FindBar(_patcherview* root) : FindComponent(true), view(root) {}

    // Just compared with the ids in a new list, so no pointer to a box is kept between two steps.
    const symbol* shown = nullptr; // id of the box that was found last

private:
    void handleAsyncUpdate() override;

    _patcherview* const view; // owns the frame, which owns this
};

PatcherFrameComponent* frame_of(_patcherview* x) {
    // A view without a frame of its own is searched through the frame of its root view. The result
    // can be null.
    return x->frame ? x->frame : patcherview_getrootview(x)->frame;
}

FindBar* bar_of(void* view) {
    // Null without a view, a frame or an open find bar; the functions below take it to mean that
    // no bar is open.
    PatcherFrameComponent* const frame = view ? frame_of((_patcherview*)view) : nullptr;
    return frame ? dynamic_cast<FindBar*>(frame->getBar(PatcherFrameComponent::findBar)) : nullptr;
}

// --- What is found

juce::String text_of(const _jbox* box) {
    const char* text = nullptr;
    long capacity = 0;
    if (box->textfield)
        object_method(box->textfield, "gettextptr"_sym, &text, &capacity);
    return text ? juce::String::fromUTF8(text) : juce::String();
}

juce::String name_of(const _jbox* box) {
    return box->varname ? juce::String::fromUTF8(box->varname->name) : juce::String();
}

bool matches(const _jbox* box, const juce::String& wanted) {
    // An empty text is contained in every text, so the callers ask isNotEmpty() first.
    return text_of(box).containsIgnoreCase(wanted) || name_of(box).containsIgnoreCase(wanted);
}

// In the order in which one reads them.
std::vector<_jbox*> matches_in(const _patcherview* view, const juce::String& wanted) {
    std::vector<_jbox*> found;
    const _linklist* const boxes = view->patcher ? jpatcher_boxlist(view->patcher) : nullptr;
    for (const linklistelem* e = boxes && wanted.isNotEmpty() ? boxes->head : nullptr; e;
         e = e->next) {
        const BoxComponent* const c =
            e->thing ? view->canvas->boxComponentFromBox(e->thing) : nullptr;
        // Boxes with no visible component in this canvas are left out; count_in() has no such
        // test.
        if (c && c->isVisible() && matches((_jbox*)e->thing, wanted))
            found.push_back((_jbox*)e->thing);
    }
    // Sorted by y, then x, of the rectangle in use: boxes at (200, 10), (5, 40) and (90, 10) come
    // as (90, 10), (200, 10), (5, 40). The stable sort keeps the order of the list for equal
    // places.
    const auto place = [view](const _jbox* box) {
        const _rect& r = view->presentation ? box->presentation_rect : box->patching_rect;
        return std::pair(r.y, r.x);
    };
    std::stable_sort(found.begin(), found.end(),
                     [=](const _jbox* a, const _jbox* b) { return place(a) < place(b); });
    return found;
}

struct Place {
    _jpatcher* patcher;
    int count;
};

// What count_in() gets on its way through jpatcher_traverse(). It refers to the wanted text of the
// caller, so it must not outlive subpatchers_with().
struct Inside {
    const juce::String& wanted;
    const _jpatcher* around;
    std::vector<Place> places;
};

long count_in(_jpatcher* patcher, Inside* all) {
    int count = 0;
    for (const linklistelem* e = jpatcher_boxlist(patcher) ? jpatcher_boxlist(patcher)->head
                                                           : nullptr;
         e; e = e->next)
        count += e->thing && matches((_jbox*)e->thing, all->wanted);
    // The searched patcher itself is skipped, for matches_in() has its hits already; patchers
    // without hits get no entry.
    if (count > 0 && patcher != all->around)
        all->places.push_back({patcher, count});
    return 0;
}

std::vector<Place> subpatchers_with(const _patcherview* view, const juce::String& wanted) {
    Inside all{wanted, view->patcher, {}};
    if (wanted.isNotEmpty() && view->patcher)
        jpatcher_traverse(view->patcher, (method)count_in, &all, nullptr);
    return all.places;
}

// --- The bar

_patcherview* searched(_patcherview* x) {
    // The search runs in the active view of the frame, which need not be x. Callers make sure of a
    // frame first, by bar_of().
    return frame_of(x)->getActivePatcherview();
}

// Who searches instead of the view, or null.
object* other_master(_patcherview* x) {
    const FindBar* const bar = bar_of(x);
    object* const master = bar ? bar->getFindMaster() : nullptr;
    // Null stands for two cases, no bar and the frame's own view as the master; both mean that
    // nobody else searches.
    return master == &frame_of(x)->getView()->header ? nullptr : master;
}

// The boxes in reading order.
std::vector<_jbox*> update_bar(_patcherview* x) {
    FindBar* const bar = bar_of(x);
    // Another master writes the labels itself through the functions at the end, so the bar is left
    // alone and the list is empty.
    if (!bar || other_master(x))
        return {};
    const juce::String wanted = bar->getFindText();
    std::vector<_jbox*> found = matches_in(searched(x), wanted);
    int inside = 0;
    for (const Place& place : subpatchers_with(searched(x), wanted))
        inside += place.count;
    const auto label = [](const char* format, long count) {
        // The number replaces %ld after the translation, so a language may put it where it likes.
        // Hits of 3 and 2 in two subpatchers read "5 in subpatchers".
        return juce::String::fromUTF8(str_tr(format)).replace("%ld", juce::String(count));
    };
    bar->setFindResult1Text(wanted.isEmpty() ? juce::String()
                                             : label("%ld found", (long)found.size()));
    bar->setFindResult2Text(inside ? label("%ld in subpatchers", inside) : juce::String());
    bar->setFindEnablement(!found.empty());
    return found;
}

void FindBar::handleAsyncUpdate() {
    update_bar(view);
}

void step(_patcherview* x, int direction) {
    FindBar* const bar = bar_of(x);
    if (!bar)
        return;
    _patcherview* const view = searched(x);
    // Searched anew at each step, so edits since the last one count.
    const std::vector<_jbox*> found = update_bar(x);
    if (found.empty())
        return;
    const auto last = std::find_if(found.begin(), found.end(),
                                   [=](const _jbox* box) { return box->id == bar->shown; });
    const auto count = (long)found.size();
    // Without a last box, -1 or count stands for the place before the first or after the last.
    // With 3 hits, forward gives (-1 + 1 + 3) % 3 = 0, backward (3 - 1 + 3) % 3 = 2. From index 2
    // forward, 6 % 3 = 0 wraps round; adding count keeps the dividend from being negative.
    const long now = last == found.end() ? (direction > 0 ? -1 : count) : last - found.begin();
    _jbox* const next = found[(size_t)((now + direction + count) % count)];
    bar->shown = next->id;
    reveal_box(view, next);
}

void open_bar(_patcherview* x) {
    PatcherFrameComponent* const frame = frame_of(x);
    if (!frame)
        return;
    object* master = &frame->getView()->header;
    bool selectall = true;
    // The findmaster of the view takes over the search if it sets takesover; otherwise the frame's
    // own view stays the master.
    if (x->findmaster) {
        long takesover = 0;
        object_method(x->findmaster, "showfind"_sym, &takesover);
        if (takesover) {
            master = x->findmaster;
            selectall = object_method(master, "find_enableselectall"_sym) != nullptr;
        }
    }
    FindBar* bar = bar_of(x);
    if (!bar) {
        auto made = std::make_unique<FindBar>(frame->getView());
        bar = made.get();
        frame->setBar(PatcherFrameComponent::findBar, std::move(made));
    }
    bar->setFindMaster(master);
    bar->setSelectAllVisible(selectall);
    if (master == &frame->getView()->header)
        update_bar(x);
    // With the mouse button down the bar comes later.
    juce::MessageManager::callAsync([safe = juce::Component::SafePointer<FindBar>(bar)] {
        // The bar may have been closed before this runs.
        if (safe)
            safe->activateFind(true);
    });
    bar->activateFind(true);
}

void close_bar(_patcherview* x) {
    PatcherFrameComponent* const frame = frame_of(x);
    if (!frame || !bar_of(x))
        return;
    frame->setBar(PatcherFrameComponent::findBar, nullptr);
    // The field goes with the bar, so the canvas in front gets the keyboard focus.
    if (_patcherview* const view = frame->getActivePatcherview(); view->canvas)
        view->canvas->grabKeyboardFocus();
}

// --- Messages of the bar

template <int direction> void patcherview_findstep(_patcherview* x) {
    step(x, direction);
}

void patcherview_findtextchanged(_patcherview* x) {
    // With another text the next step begins at an end of the list, not at the box found before.
    if (FindBar* const bar = bar_of(x))
        bar->shown = nullptr;
    update_bar(x);
}

void patcherview_findselectallclicked(_patcherview* x) {
    FindBar* const bar = bar_of(x);
    if (!bar)
        return;
    std::vector<atom> all;
    for (_jbox* const box : matches_in(searched(x), bar->getFindText()))
        atom_setobj(&all.emplace_back(), box);
    _patcherview* const view = searched(x);
    // Locked views get "tinge" with the same boxes in place of a selection, and nothing when there
    // are none.
    if (!view->locked)
        view->canvas->setSelectedBoxes((long)all.size(), all.data());
    else if (!all.empty())
        object_method(view, "tinge"_sym, (long)all.size(), all.data(), nullptr, 1L, 1L, 0L);
}

// Shows a menu at the place, and answers which of the texts was chosen, or -1. The view may be gone
// then.
int choose(const std::vector<juce::String>& texts, double left, double top) {
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    // Item numbers begin at 1, as 0 stands for no choice: the third text has the number 3 and is
    // answered as 2, a menu without a choice as -1.
    for (size_t i = 0; i < texts.size(); ++i)
        jpopupmenu_additem(menu, (int)i + 1, texts[i].toRawUTF8(), nullptr, 0, 0, nullptr);
    const int chosen = texts.empty() ? 0 : jpopupmenu_popup(menu, {left, top}, 0);
    jpopupmenu_destroy(menu);
    return chosen - 1;
}

void patcherview_findresults1clicked(_patcherview* x, double left, double top) {
    FindBar* const bar = bar_of(x);
    if (!bar)
        return;
    _patcherview* const view = searched(x);
    const std::vector<_jbox*> found = matches_in(view, bar->getFindText());
    std::vector<juce::String> texts;
    for (const _jbox* const box : found)
        texts.push_back(text_of(box).isNotEmpty() ? text_of(box).substring(0, 60) : name_of(box));
    // While the menu is open, the view or the box may go. So the view is asked for first, then its
    // canvas for the box.
    const Busy busy(view);
    const int chosen = choose(texts, left, top);
    if (chosen >= 0 && busy.there() && view->canvas->boxComponentFromBox(found[(size_t)chosen]))
        reveal_box(view, found[(size_t)chosen]);
}

void patcherview_findresults2clicked(_patcherview* x, double left, double top) {
    FindBar* const bar = bar_of(x);
    if (!bar)
        return;
    const juce::String wanted = bar->getFindText();
    // Ids, not pointers, are kept while the menu is open; the patcher is looked up again after the
    // choice, and null ends the function.
    std::vector<symbol*> ids;
    std::vector<juce::String> texts;
    for (const Place& place : subpatchers_with(searched(x), wanted)) {
        ids.push_back(jpatcher_patcherid(place.patcher));
        texts.push_back(juce::String::fromUTF8(jpatcher_get_name(place.patcher)->name) + " (" +
                        juce::String(place.count) + ")");
    }
    const int chosen = choose(texts, left, top);
    _jpatcher* const patcher = chosen < 0 ? nullptr : jpatcher_frompatcherid(ids[(size_t)chosen]);
    auto* const view = patcher ? (_patcherview*)jpatcher_vis_imp(patcher, 1) : nullptr;
    if (!view)
        return;
    open_bar(view);
    // The subpatcher may have a bar of its own, so the text is carried over before the step to a
    // hit there.
    if (FindBar* const inner = bar_of(view))
        inner->setFindText(wanted);
    step(view, 1);
}

// --- Messages of others

void patcherview_updatefind(_patcherview* x) {
    update_bar(x);
}

void* patcherview_find_active(_patcherview* x) {
    return bar_of(x);
}

void patcherview_rawfind(_patcherview* x, symbol*, long count, atom* atoms) {
    open_bar(x);
    // Without a symbol as the first argument the bar opens and keeps its text.
    if (FindBar* const bar = count > 0 && atoms->type == ATYPE_SYM ? bar_of(x) : nullptr) {
        bar->setFindText(juce::String::fromUTF8(atoms->value.as_sym->name));
        update_bar(x);
    }
}

// The caller gets memory of its own to free, or null without a bar or memory. The size counts
// UTF-8 bytes plus the final zero.
void patcherview_getfindtext(_patcherview* x, char** text) {
    const FindBar* const bar = bar_of(x);
    *text = nullptr;
    if (!bar)
        return;
    const std::string found = bar->getFindText().toStdString();
    *text = (char*)sysmem_newptr(found.size() + 1);
    if (*text)
        memcpy(*text, found.c_str(), found.size() + 1);
}

// --- Commands

// Windows whose owner searches what they list have a field for that. Their boxes interest nobody.
PatcherToolbarItemComponent* own_search(_patcherview* x) {
    // Null, too, if the owner can search but its toolbar has no such item; run_find() then opens
    // the bar.
    return x->owner && zgetfn(x->owner, "performsearch"_sym)
               ? frame_of(x)->getToolbarItemWithMessage("beginsearch"_sym)
               : nullptr;
}

void run_find(_patcherview* x, const ViewCommand&, long) {
    PatcherToolbarItemComponent* const field = own_search(x);
    if (!field)
        return open_bar(x);
    PatcherToolbarComponent& toolbar = field->getToolbar();
    // Order matters: a sliding toolbar comes out, then the item unfolds, and then its object is
    // told to begin.
    if (!frame_of(x)->isInPlace(toolbar.getSide()))
        frame_of(x)->getSlidingToolbars().show(toolbar.getSide());
    toolbar.unfold(*field);
    object_method(field->getObject(), "beginsearch"_sym);
}

long has_frame(_patcherview* x, const ViewCommand&) {
    return x->canvas && frame_of(x);
}

template <int direction> void run_step(_patcherview* x, const ViewCommand&, long) {
    // step() would find nothing here, since update_bar() gives an empty list under another master.
    if (object* const master = other_master(x))
        object_method(master, direction > 0 ? "findnextclicked"_sym : "findprevclicked"_sym);
    else
        step(x, direction);
}

long has_bar(_patcherview* x, const ViewCommand&) {
    return x->canvas && bar_of(x);
}

} // namespace

std::span<const ViewCommand> find_commands() {
    // static, since the span just refers to the array and is used after the return.
    static const ViewCommand commands[] = {
        {"find", run_find, has_frame},
        {"findnext", run_step<1>, has_bar},
        {"findprev", run_step<-1>, has_bar},
    };
    return commands;
}

void find_updatelater(_patcherview* x) {
    if (FindBar* const bar = bar_of(x))
        bar->triggerAsyncUpdate();
}

void find_forgetmaster(_patcherview* x, const object* master) {
    const FindBar* const bar = bar_of(x);
    // A bar with another master stays open.
    if (bar && bar->getFindMaster() == master)
        close_bar(x);
}

void patcherview_addfindmessages(zubclass* c) {
    // Return does the same as the button for the next hit.
    const messagerow messages[] = {
        {"findtextchanged", (method)patcherview_findtextchanged},
        {"findreturnkeypressed", (method)patcherview_findstep<1>},
        {"findnextclicked", (method)patcherview_findstep<1>},
        {"findprevclicked", (method)patcherview_findstep<-1>},
        {"findselectallclicked", (method)patcherview_findselectallclicked},
        {"finddoneclicked", (method)close_bar},
        {"findresults1clicked", (method)patcherview_findresults1clicked},
        {"findresults2clicked", (method)patcherview_findresults2clicked},
        {"updatefind", (method)patcherview_updatefind},
        {"find_active", (method)patcherview_find_active},
        {"rawfind", (method)patcherview_rawfind, ATYPE_GIMME},
        {"getfindtext", (method)patcherview_getfindtext},
    };
    class_addmessages(c, messages);
}

// For masters that search themselves.

void patcherview_setfindtext(void* view, const char* text) {
    // These setters do nothing while no bar is open, so a master needn't ask first.
    if (FindBar* const bar = bar_of(view))
        bar->setFindText(juce::String::fromUTF8(text));
}

void patcherview_setfindresult1text(void* view, const char* text) {
    if (FindBar* const bar = bar_of(view))
        bar->setFindResult1Text(juce::String::fromUTF8(text));
}

void patcherview_setfindresult2text(void* view, const char* text) {
    if (FindBar* const bar = bar_of(view))
        bar->setFindResult2Text(juce::String::fromUTF8(text));
}

void patcherview_setfindenablement(void* view, long on) {
    if (FindBar* const bar = bar_of(view))
        bar->setFindEnablement(on != 0);
}

void patcherview_setfindflags(void* view, long flags) {
    if (FindBar* const bar = bar_of(view))
        bar->setFindFlags((unsigned long)flags);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
