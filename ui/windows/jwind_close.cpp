// Closing windows without losing what they show.
#include "kernel/object/patcheraround.h"
#include "packages/project.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/editedmark.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/saving/changedfiles.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/recovery.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/obtrusiveerrors.h"
#include "platform/alerts.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/editors/jed_record.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

// An edit that is given up counts as saved, or the next window of the document asks again.
static void discard_changes(object* owner) {
    object_attr_setchar(owner, "dirty"_sym, 0);
    if (auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym))
        jpatcher_marksaved(patcher);
}

static void take_changesback(object* owner) {
    object_attr_setchar(owner, "dirty"_sym, 1);
    if (auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym))
        patcher_storedbyhand(patcher);
}

// And doesn't come back after a crash, once nobody can cancel any more.
static void forget_changes(object* owner) {
    if (auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym))
        editorlog_saved(patcher);
}

// Nor stays in a box whose patcher is open: a part is as its file says again, which the next save
// of it would replace otherwise.
static void read_again(void*, symbol* id, long, atom*) {
    _jpatcher* const x = jpatcher_frompatcherid(id);
    if (x && !jpatcher_getdirty(x))
        jpatcher_giveupedits(x);
}

static void* patcher_of(const _jwind* x) {
    return x->assoc ? object_attr_getobj(x->assoc, "patcher"_sym) : nullptr;
}

// The document goes with its last window.
static bool closes_document(const _jwind* x) {
    auto* const patcher = (_jpatcher*)patcher_of(x);
    return patcher && !jpatcher_get_box(patcher) &&
           object_attr_getlong(patcher, "numwindowviews"_sym) == 1;
}

// True when the function is true for one of the editors of objects that go with the patcher.
template <class Function> static bool find_editor(const _jpatcher* patcher, Function function) {
    return find_window([=](_jwind* other) {
        if (!other->assoc || object_classname(other->assoc) != "jed"_sym ||
            !((jed*)other->assoc)->scratch)
            return false;
        void* around = patcher_around(((jed*)other->assoc)->owner);
        while (around && around != patcher)
            around = jpatcher_get_parentpatcher(around);
        return around && function(other);
    });
}

// The text in the editors of objects that go with the window's patcher: the objects take it, so
// that it is asked about and saved. False when one of them stays, as its text makes no sense.
static bool close_editors(_jwind* x) {
    auto* const patcher = (_jpatcher*)patcher_of(x);
    return !closes_document(x) ||
           !find_editor(patcher, [](_jwind* editor) { return jwind_close(editor) == -1; });
}

// Something may have replaced its file just now.
static bool has_edits(const _jwind* x) {
    if (auto* const patcher = (_jpatcher*)patcher_of(x))
        jpatcher_noticelostfile(patcher);
    return object_attr_getchar(x->assoc, "dirty"_sym) != 0;
}

static std::vector<std::string> notices_of(const _jwind* x) {
    std::vector<std::string> all;
    const char* text = nullptr;
    for (long i = 0; !jpatcher_get_obtrusiveerror(patcher_of(x), i, nullptr, &text, nullptr,
                                                  nullptr, nullptr, nullptr, nullptr);
         ++i)
        all.emplace_back(text ? text : "");
    return all;
}

// What saving warned of would go with the window. False when it stays for that.
static bool may_closeafter(_jwind* x, const std::vector<std::string>& before) {
    std::string told;
    for (const std::string& each : notices_of(x))
        if (!std::ranges::count(before, each))
            told += (told.empty() ? "" : "\n") + each;
    return told.empty() || wind_advise_explain(x, told.c_str(), nullptr, str_tr("Close"),
                                               str_tr("Cancel"), nullptr) == ADVISE_FIRST;
}

static Verdict ask_about_edits(_jwind* x, object* owner) {
    const char* name = "";
    for (symbol* const attribute : {"filename"_sym, "name"_sym, "title"_sym})
        if (*(name = jwind_textof(owner, attribute)))
            break;
    char shortname[1024], prompt[4096];
    strncpy_zero(shortname, name, sizeof shortname);
    snprintf(prompt, sizeof prompt, format_tr("Save changes to %s before closing?"), shortname);
    jwind_bringtofront(x);
    if (!jwind_shows(x, owner))
        return Verdict::close_alone;
    if (const method okclose = zgetfn(owner, "okclose"_sym)) {
        short answer = 0;
        okclose(owner, prompt, &answer);
        if (!jwind_shows(x, owner))
            return Verdict::close_alone;
        if (answer >= 2 && answer <= 4)
            return answer == 2   ? Verdict::discard_alone
                   : answer == 3 ? Verdict::close_alone
                                 : Verdict::stay;
    }
    const long answer = wind_advise(x, "%s", prompt);
    if (!jwind_shows(x, owner))
        return Verdict::close_alone;
    if (answer == ADVISE_THIRD)
        return Verdict::discard;
    const std::vector<std::string> before = notices_of(x);
    if (answer != ADVISE_FIRST || jwind_save(x) ||
        (jwind_shows(x, owner) && !may_closeafter(x, before)))
        return Verdict::stay;
    return jwind_shows(x, owner) ? Verdict::close : Verdict::close_alone;
}

// By a dialog, which is told that somebody wants to go on.
static bool is_blocked(const _jwind* x) {
    if (!x->component->isCurrentlyBlockedByAnotherModalComponent())
        return false;
    if (juce::Component* const modal = juce::Component::getCurrentlyModalComponent();
        modal && !dynamic_cast<ModalEditorWindow*>(modal))
        modal->inputAttemptWhenModal();
    return true;
}

static bool agrees(_jwind* x, bool& asked);

// Whoever agrees while this lives may be asked again after that.
class Agreements {
public:
    Agreements() {
        find_window([this](_jwind* x) {
            if (x->agreed != Verdict::unasked)
                before.push_back(x);
            return false;
        });
    }
    ~Agreements() {
        find_window([this](_jwind* x) {
            if (!std::ranges::count(before, x))
                x->agreed = Verdict::unasked;
            return false;
        });
    }
    Agreements(const Agreements&) = delete;

private:
    std::vector<const _jwind*> before;
};

// `collect` adds those that have come: what somebody saves is read anew wherever else it is shown,
// and edits in there go on in other windows.
template <class Function> static bool all_agree(std::vector<_jwind*>& windows, Function collect) {
    bool asked = true, agreed = true;
    while (asked && agreed) { // others may have changed meanwhile
        asked = false;
        collect();
        agreed = std::ranges::all_of(
            windows, [&](_jwind* each) { return !jwind_isopen(each) || agrees(each, asked); });
    }
    return agreed;
}

template <class Function>
static void add_edited(std::vector<_jwind*>& windows, const _jwind* x, Function belongs) {
    find_window([&](_jwind* other) {
        if (other != x && other->assoc && !std::ranges::count(windows, other) &&
            object_attr_getchar(other->assoc, "dirty"_sym) &&
            belongs((_jpatcher*)patcher_of(other)))
            windows.push_back(other);
        return false;
    });
}

// The windows of edited patchers inside this one close first, and, when the document goes, those of
// edited files that its boxes don't show at the moment. All questions come before that: when one
// stays, all do, and what plays goes on. False then.
static bool close_inner_windows(_jwind* x) {
    object* const owner = x->assoc;
    auto* const patcher = (_jpatcher*)patcher_of(x);
    if (!patcher)
        return true;
    const Agreements agreements;
    std::vector<_jwind*> windows;
    std::vector<symbol*> pages;
    const auto collect = [&] {
        if (!jwind_shows(x, owner))
            return;
        openeditors_showedits(patcher);
        add_edited(windows, x, [&](void* around) {
            while (around && around != patcher &&
                   !std::ranges::count(pages, jpatcher_patcherid((_jpatcher*)around)))
                around = jpatcher_get_parentpatcher(around);
            return around != nullptr;
        });
    };
    if (!all_agree(windows, collect))
        return false;
    if (jwind_shows(x, owner) && closes_document(x)) {
        pages = bpatcher_openpages(patcher);
        if (!all_agree(windows, collect))
            return false;
    }
    return std::ranges::all_of(
        windows, [](_jwind* each) { return !jwind_isopen(each) || jwind_close(each) != -1; });
}

static bool only_hides(const _jwind* x) {
    return x->refcount > 0 && !object_method(x->assoc, "refcountoverride"_sym);
}

static long ask_and_close(_jwind* x) {
    object* const owner = x->assoc;
    if (!owner) {
        x->component->makeInvisible();
        return 0;
    }
    if (is_blocked(x))
        return -1;
    if (only_hides(x)) {
        if (const method hide = zgetfn(owner, "hidewindow"_sym))
            hide(owner);
        else
            x->component->makeInvisible();
        return 0;
    }
    if (object_method(owner, "forbidclose"_sym) || !close_editors(x))
        return -1;
    if (!jwind_shows(x, owner))
        return 0;
    const Verdict verdict = x->agreed != Verdict::unasked ? x->agreed
                            : has_edits(x)                ? ask_about_edits(x, owner)
                                                          : Verdict::close;
    const bool discards = verdict == Verdict::discard || verdict == Verdict::discard_alone;
    if (discards)
        discard_changes(owner);
    const bool alone = verdict == Verdict::close_alone || verdict == Verdict::discard_alone;
    if (verdict == Verdict::stay || (!alone && !close_inner_windows(x))) {
        if (discards && jwind_shows(x, owner)) // somebody cancelled: the edits are still there
            take_changesback(owner);
        return -1;
    }
    // A part that was saved elsewhere is found by its new name, which the patcher has to keep.
    if (verdict == Verdict::close && jwind_shows(x, owner) && x->agreed == Verdict::unasked &&
        patcher_of(x) && has_edits(x))
        return ask_and_close(x);
    // Unless someone else closed it while a question stood. This frees the window object.
    if (jwind_shows(x, owner)) {
        if (discards)
            forget_changes(owner);
        auto* const part = discards ? (_jpatcher*)patcher_of(x) : nullptr;
        if (part && jpatcher_get_box(part) && jpatcher_folder(part))
            defer_low(nullptr, (method)read_again, jpatcher_patcherid(part), 0, nullptr);
        object_method(owner, "close"_sym);
    }
    return 0;
}

static void forget_options() {
    g_wind_nosave = g_wind_nocancel = 0;
}

// The window manager would choose the one that was active before, which may lie behind all others.
// The one in front may also be a plug-in's.
static void activate_front() {
    using Peer = juce::ComponentPeer;
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        auto* const window = dynamic_cast<juce::TopLevelWindow*>(desktop.getComponent(i));
        const Peer* const peer = window && window->isVisible() ? window->getPeer() : nullptr;
        if (peer && !peer->isMinimised() &&
            !(peer->getStyleFlags() & (Peer::windowIsFloating | Peer::windowIsTemporary)))
            return window->toFront(true);
    }
}

long jwind_close(void* window) {
    const bool wasActive = ((_jwind*)window)->component->isActiveWindow();
    const long result = ask_and_close((_jwind*)window);
    forget_options();
    if (!result && wasActive)
        activate_front();
    return result;
}

// --- All of them

bool jwind_agreedtoclose(const void* window) {
    return jwind_isopen(window) && ((const _jwind*)window)->agreed != Verdict::unasked;
}

// False when the window stays. Nothing closes, and edits that are given up are still there.
static bool agrees(_jwind* x, bool& asked) {
    object* const owner = x->assoc;
    if (!owner || x->agreed != Verdict::unasked)
        return true;
    if (is_blocked(x))
        return false;
    if (only_hides(x))
        return true;
    if (object_method(owner, "forbidclose"_sym))
        return false;
    if (auto* const patcher = (_jpatcher*)patcher_of(x)) {
        if (find_editor(patcher, [&](_jwind* editor) { return !agrees(editor, asked); }))
            return false;
        if (jwind_shows(x, owner))
            openeditors_take(patcher); // else it has edits only once others have closed
    }
    if (!jwind_shows(x, owner) || !has_edits(x))
        return true;
    const Verdict verdict = ask_about_edits(x, owner);
    forget_options();
    asked = true;
    // What was saved is asked about again if it changes while the other questions stand.
    if (jwind_shows(x, owner) &&
        (verdict != Verdict::close || object_attr_getchar(owner, "dirty"_sym)))
        x->agreed = verdict;
    return verdict != Verdict::stay;
}

// Those that can be closed by hand come first.
template <class Function> static bool is_true_for_all(Function function) {
    for (const bool all : {false, true})
        if (find_window([&](_jwind* x) {
                return (all || x->component->getHasCloseButton()) && !function(x);
            }))
            return false;
    return true;
}

// All questions come before the first window closes: whoever cancels finds everything as it was,
// and what plays goes on.
long jwind_closeall(void*) {
    bool asked = true, agreed = true;
    void *const front = frontmost_window(), *const worked = interface_gettopnonfloatingwindow();
    std::vector<_jwind*> windows;
    find_window([&](_jwind* x) {
        windows.push_back(x);
        return false;
    });
    for (_jwind* each : windows)
        if (auto* const patcher = jwind_isopen(each) ? (_jpatcher*)patcher_of(each) : nullptr)
            openeditors_showedits(patcher);
    for (_jwind* each : windows)
        if (void* const patcher = jwind_isopen(each) ? patcher_of(each) : nullptr)
            bpatcher_openpages((_jpatcher*)patcher);
    while (asked && agreed) {
        asked = false;
        agreed = is_true_for_all([&](_jwind* x) { return agrees(x, asked); });
    }
    agreed = agreed && projects_may_close();
    if (!agreed && jwind_isopen(front)) // it may be behind one that asked
        object_method(front, "stayinfront"_sym);
    if (void* const zub = "zub"_sym->thing; agreed && object_attr_getchar(zub, "quitting"_sym)) {
        if (jwind_isopen(worked)) // in front at the next start, and not one that has asked
            object_attr_setobj(zub, "activenonfloatingwindow"_sym, worked);
        rescue_quitting(1); // what was new has a file by now
    }
    const bool closed = agreed && is_true_for_all([](_jwind* x) { return jwind_close(x) == 0; });
    find_window([](_jwind* x) {
        x->agreed = Verdict::unasked;
        return false;
    });
    return closed ? 0 : -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
