// Closing windows without losing what they show.
#include "app/quit.h"
#include "packages/project.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/editors/jed_record.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstdio>
#include <string>

// An edit that is given up counts as saved, or the next window of the document asks again.
static void discard_changes(object* owner) {
    object_attr_setchar(owner, "dirty"_sym, 0);
    if (auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym)) {
        jpatcher_marksaved(patcher);
        editorlog_saved(patcher); // and don't come back after a crash
    }
}

static void* patcher_of(const _jwind* x) {
    return x->assoc ? object_attr_getobj(x->assoc, "patcher"_sym) : nullptr;
}

// The windows of edited patchers inside this one close first. False when one of them stays.
static bool close_inner_windows(_jwind* x) {
    void* const patcher = patcher_of(x);
    return !patcher || !find_window([=](_jwind* other) {
        if (other == x || !other->assoc || !object_attr_getchar(other->assoc, "dirty"_sym))
            return false;
        for (void* around = patcher_of(other); around; around = jpatcher_get_parentpatcher(around))
            if (around == patcher)
                return jwind_close(other) == -1;
        return false;
    });
}

// The text in the editors of objects that go with the window's patcher: the objects take it, so
// that it is asked about and saved. False when one of them stays, as its text makes no sense.
static bool close_editors(_jwind* x) {
    auto* const patcher = (_jpatcher*)patcher_of(x);
    if (!patcher || jpatcher_get_box(patcher) || !jpatcher_viewlist(patcher) ||
        jpatcher_viewlist(patcher)->count != 1)
        return true;
    return !find_window([=](_jwind* other) {
        void* around = nullptr;
        if (other == x || !other->assoc || object_classname(other->assoc) != "jed"_sym ||
            !((jed*)other->assoc)->owner || !((jed*)other->assoc)->scratch ||
            object_obex_lookup(((jed*)other->assoc)->owner, "#P"_sym, &around))
            return false;
        while (around && around != patcher)
            around = jpatcher_get_parentpatcher(around);
        return around && jwind_close(other) == -1;
    });
}

namespace {

enum class Verdict {
    stay,
    close,
    close_alone, // without asking for the patchers inside, or it is gone already
};

} // namespace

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
        if (answer == 4)
            return Verdict::stay;
        if (answer == 2)
            discard_changes(owner);
        if (answer == 2 || answer == 3)
            return Verdict::close_alone;
    }
    const long answer = wind_advise(x, "%s", prompt);
    if (!jwind_shows(x, owner))
        return Verdict::close_alone;
    if (answer == ADVISE_THIRD)
        discard_changes(owner);
    else if (answer != ADVISE_FIRST || jwind_save(x))
        return Verdict::stay;
    return jwind_shows(x, owner) ? Verdict::close : Verdict::close_alone;
}

static long ask_and_close(_jwind* x) {
    object* const owner = x->assoc;
    if (!owner) {
        x->component->makeInvisible();
        return 0;
    }
    const bool override = object_method(owner, "refcountoverride"_sym) != nullptr;
    if (x->component->isCurrentlyBlockedByAnotherModalComponent()) {
        if (juce::Component* const modal = juce::Component::getCurrentlyModalComponent();
            modal && !dynamic_cast<ModalEditorWindow*>(modal))
            modal->inputAttemptWhenModal();
        return -1;
    }
    if (!override && x->refcount > 0) {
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
    const Verdict verdict =
        object_attr_getchar(owner, "dirty"_sym) ? ask_about_edits(x, owner) : Verdict::close;
    if (verdict == Verdict::stay || (verdict == Verdict::close && !close_inner_windows(x)))
        return -1;
    // Unless someone else closed it while a question stood. This frees the window object.
    if (jwind_shows(x, owner))
        object_method(owner, "close"_sym);
    return 0;
}

long jwind_close(void* window) {
    const long result = ask_and_close((_jwind*)window);
    g_wind_nosave = g_wind_nocancel = 0;
    return result;
}

long jwind_closeall(void*) {
    for (const bool all : {false, true})
        if (find_window([=](_jwind* x) {
                return (all || x->component->getHasCloseButton()) && jwind_close(x) != 0;
            }))
            return -1;
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
