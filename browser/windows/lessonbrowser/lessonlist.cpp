/*
 * Registers a box that lists the lessons of a browser object and answers messages about its rows.
 * The box keeps no list of its own: the lessons are read from the browser on each call, and a row
 * is an index into them. Each patcher view gets a component through newpatcherview and loses it
 * through freepatcherview. Updates, row repaints and scrolling to the top go through the shared
 * container to every component. The class must be initialised before a box can be made.
 */
#include "browser/windows/lessonbrowser/lessonlist.h"

#include "browser/windows/lessonbrowser/LessonListComponent.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "view/boxcontents/showninviews.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/systime.h"
#include "zub/translation.h"

#include <cstddef>
#include <cstdio>
#include <string>
#include <utility>

static zubclass* s_class;

static void newpatcherview(lessonlist* x, void* view) {
    x->components->add(view, x, std::make_unique<LessonListComponent>(x));
}

static void freepatcherview(lessonlist* x, void* view) {
    x->components->remove(view);
}

// Bound to both patcherview_vis and patcherview_invis: a component lives from newpatcherview to
// freepatcherview, so hiding a view neither removes nor rebuilds it.
static void ignore_view(lessonlist*, void*) {
}

static void refresh(lessonlist* x) {
    x->components->each([](LessonListComponent& component) { component.updateList(); });
}

static void repaintrow(lessonlist* x, long row) {
    x->components->each([=](LessonListComponent& component) { component.repaintRow((int)row); });
}

// --- Its lessons

const std::vector<lesson*>& lessonlist_lessons(const lessonlist* x) {
    // Static, because a reference to it is returned and must outlive the call.
    static const std::vector<lesson*> none;
    return x->browser ? lessonbrowser_lessons(x->browser) : none;
}

// With three lessons, rows 0 to 2 give a lesson, while -1 and 3 give null. The sign is tested
// before the cast to size_t, which would turn -1 into a huge index.
static lesson* lesson_at(const lessonlist* x, long row) {
    const std::vector<lesson*>& lessons = lessonlist_lessons(x);
    return row >= 0 && row < (long)lessons.size() ? lessons[(size_t)row] : nullptr;
}

bool lessonlist_row(const lessonlist* x, long row, lessonrow* found) {
    // These two buffers are shared by all lists, so a call for one list also overwrites the texts
    // handed out for another.
    static std::string s_description;
    static char s_date[512];
    lesson* const shown = lesson_at(x, row);
    if (!shown)
        return false;
    s_description = shown->description;
    // A description "Chords" with 5 minutes becomes "Chords (5 minutes)" where the format is
    // untranslated; with 0 minutes nothing is appended.
    if (shown->minutes) {
        char minutes[64];
        snprintf(minutes, sizeof minutes, format_tr("%ld minutes"), (long)shown->minutes);
        s_description += std::string(" (") + minutes + ")";
    }
    datetime date{};
    long state = LESSON_TODO;
    // Emptied first, since the buffer still holds the previous row's date when this lesson has no
    // status.
    s_date[0] = 0;
    if (lesson_status(shown, &date, &state))
        sysdateformat_formatdatetime(&date, 0, 0, s_date, sizeof s_date);
    *found = {
        shown->cover, shown->title->name, s_description.c_str(), lesson_statetext(state), s_date,
        state,        shown->isnew != 0};
    return true;
}

void lessonlist_itemclicked(lessonlist* x, long row) {
    if (lesson* const clicked = lesson_at(x, row))
        lesson_show(clicked);
}

void lessonlist_gototop(lessonlist* x) {
    x->components->each([](LessonListComponent& component) { component.goToTop(); });
}

static void getitemcount(const lessonlist* x, long* count) {
    *count = (long)lessonlist_lessons(x).size();
}

static void getitem(const lessonlist* x, long row, t_jsurface** cover, const char** title,
                    const char** description, const char** status, const char** date, long* state,
                    char* isnew) {
    // When there is no such row the caller's variables stay untouched, so they need values
    // beforehand.
    lessonrow found;
    if (!lessonlist_row(x, row, &found))
        return;
    *cover = found.cover;
    *title = found.title;
    *description = found.description;
    *status = found.status;
    *date = found.date;
    *state = found.state;
    *isnew = found.isnew;
}

static long set_browser(lessonlist* x, void*, long count, atom* atoms) {
    // No argument or a null object empties the list. An object of another class is refused before
    // anything changes, so the former browser stays.
    auto* const browser = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (browser && object_classname(browser) != "lessonbrowser"_sym)
        return KERR_GENERIC;
    x->browser = browser;
    refresh(x);
    return KERR_NONE;
}

// --- Life

static void* lessonlist_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<lessonlist>(s_class, count, atoms);
    if (!x)
        return nullptr;
    // Must exist before browser can be set, because set_browser calls refresh, which dereferences
    // it.
    x->components = new ShownInViews<LessonListComponent>;
    facebox_ready(x, count, atoms);
    return x;
}

static void lessonlist_free(lessonlist* x) {
    jbox_free(&x->box); // the views let their components go
    delete std::exchange(x->components, nullptr);
}

void lessonlist_initclass() {
    zubclass* const c = s_class =
        boxclass_new<lessonlist>("lessonlist", lessonlist_new, lessonlist_free, "0 0 100 100");
    class_addrow(c, {.name = "browser",
                     .type = "object",
                     .offset = offsetof(lessonlist, browser),
                     .set = set_browser,
                     .marks = "invisible"});
    // The casts drop the parameter types, so each function's signature has to match what the
    // senders of its message pass.
    const messagerow messages[] = {
        {"newpatcherview", (method)newpatcherview},
        {"freepatcherview", (method)freepatcherview},
        {"patcherview_vis", (method)ignore_view},
        {"patcherview_invis", (method)ignore_view},
        {"refresh", (method)refresh},
        {"repaintrow", (method)repaintrow},
        {"getitemcount", (method)getitemcount},
        {"getitem", (method)getitem},
        {"itemclicked", (method)lessonlist_itemclicked},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
