#include "browser/windows/lessonbrowser/lessonlist.h"

#include "browser/windows/lessonbrowser/LessonListComponent.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "view/boxcontents/showninviews.h"
#include "zub/class.h"

#include <utility>

static zubclass* s_class;

static void newpatcherview(lessonlist* x, void* view) {
    x->components->add(view, x, std::make_unique<LessonListComponent>(*x->lessons));
}

static void freepatcherview(lessonlist* x, void* view) {
    x->components->remove(view);
}

static void ignore_view(lessonlist*, void*) {
}

void lessonlist_show(_jbox* box, std::vector<lesson*> lessons) {
    auto* const x = (lessonlist*)box;
    *x->lessons = std::move(lessons);
    x->components->each([](LessonListComponent& component) { component.updateList(); });
}

static void* lessonlist_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<lessonlist>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->lessons = new std::vector<lesson*>;
    x->components = new ShownInViews<LessonListComponent>;
    facebox_ready(x, count, atoms);
    return x;
}

static void lessonlist_free(lessonlist* x) {
    jbox_free(&x->box); // the views let their components go
    delete std::exchange(x->components, nullptr);
    delete std::exchange(x->lessons, nullptr);
}

void lessonlist_initclass() {
    zubclass* const c = s_class =
        boxclass_new<lessonlist>("lessonlist", lessonlist_new, lessonlist_free, "0 0 100 100");
    const messagerow messages[] = {
        {"newpatcherview", (method)newpatcherview},
        {"freepatcherview", (method)freepatcherview},
        {"patcherview_vis", (method)ignore_view},
        {"patcherview_invis", (method)ignore_view},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
