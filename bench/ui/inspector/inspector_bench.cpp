// An inspector whose object is exchanged at each selection, against the framework's own panel of
// properties.
#include "bench/support/yardstick.h"
#include "bench/view/benchcanvas.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "ui/inspector/jinspector.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/objectlist.h"
#include "zub/qelem.h"

#include <cstdio>
#include <string>

namespace {

// Measures how long an inspector takes to turn to another object, and to show one changed value.
// Two boxes of a class with 150 settings lie in one canvas and the inspector in another;
// Inspection owns both canvases and builds the inspector through a dictionary. Changes and
// exchanges are followed by sched_dequeue inside the loop, so that work put off to the queue is
// counted. The first yardstick is a juce::PropertyPanel of as many rows, the second the same
// inspector narrowed to one setting by its search.
constexpr int settings = 150, width = 400, height = 600;

struct settingsbox {
    // Must stay the first member, for the object is passed around as a pointer to its box.
    _jbox box;
    long values[settings];
};
zubclass* s_class;

void* settingsbox_new(symbol*, long count, atom* atoms) {
    auto* const x = (settingsbox*)object_alloc(s_class);
    // A result other than zero means failure: the half-made object is freed, and the caller gets
    // null.
    if (jbox_new(&x->box, boxflag_drawfirstin, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    jbox_ready(&x->box);
    return x;
}

std::string name_of(int setting) {
    char name[32];
    // Three digits keep the names in the order of their numbers: 7 becomes setting007, which sorts
    // before setting010.
    snprintf(name, sizeof name, "setting%03d", setting);
    return name;
}

// All other settings of boxes are hidden: both sides show the same number.
void make_class() {
    if (s_class)
        return;
    zubclass* const c = class_new("settingsbox", (method)settingsbox_new, (method)jbox_free,
                                  sizeof(settingsbox), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    // Settings ending in 0 to 4 fall into one category and those ending in 5 to 9 into the other,
    // 75 each. Every third is a switch, 50 in all; new_properties deals out its rows by the same
    // rule. Names are taken from symbols because the strings of name_of are gone after the
    // statement.
    for (int i = 0; i < settings; ++i)
        class_addrow(c, {.name = gensym(name_of(i).c_str())->name,
                         .type = "long",
                         .offset = (long)(offsetof(settingsbox, values) + i * sizeof(long)),
                         .category = i % 10 < 5 ? "Appearance" : "Behavior",
                         .label = gensym(name_of(i).c_str())->name,
                         .style = i % 3 ? "" : "onoff"});
    class_register("box"_sym, c);
    s_class = c;
}

struct Inspection {
    // The class must exist before boxes of it are made, and the look is set before an inspector is
    // built.
    Inspection() : document(new_canvas(0, 0, false)), view(new_canvas(0, 0, false)) {
        juce::LookAndFeel::setDefaultLookAndFeel(&look);
        make_class();
        const _rect rect{0, 0, width, height};
        patcherview_set_rect(view, &rect);
        for (void*& box : boxes)
            box = newobject_sprintf(document->patcher, "@zubclass settingsbox");
    }
    ~Inspection() {
        object_free(view->patcher);
        object_free(document->patcher);
        // The default must not go on pointing to look, which is destroyed right after this.
        juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
    }

    // The caller owns the inspector and frees it before the Inspection goes. The dictionary is
    // needed only while the object is made.
    jinspector* inspect(int which) {
        _dictionary* const d = dictionary_new();
        const _rect rect{0, 0, width, height};
        dictionary_appendsym(d, "zubclass"_sym, "inspector"_sym);
        dictionary_appendtrect(d, "patching_rect"_sym, &rect);
        dictionary_appendlong(d, "boxtarget"_sym, 1);
        dictionary_appendobject(d, "inspectees"_sym, objectlist_new(1, &boxes[which]));
        auto* const x = (jinspector*)newobject_fromdictionary(view->patcher, d);
        object_free(d);
        jinspector_selectview(x, VIEW_ALL);
        return x;
    }

    ZubLookAndFeel look;
    _patcherview* const document;
    _patcherview* const view;
    void* boxes[2];
};

void exchange_object(benchmark::State& state) {
    Inspection inspection;
    jinspector* shown = inspection.inspect(0);
    int which = 0;
    for (auto _ : state) {
        object_free(shown);
        // Flips between 0 and 1, so each pass inspects the box that was not shown before.
        shown = inspection.inspect(which ^= 1);
        sched_dequeue();
    }
    object_free(shown);
}

juce::Array<juce::PropertyComponent*> new_properties(juce::Value& value) {
    juce::Array<juce::PropertyComponent*> all;
    for (int i = 0; i < settings; ++i)
        if (i % 3)
            all.add(new juce::TextPropertyComponent(value, name_of(i), 100, false));
        else
            all.add(new juce::BooleanPropertyComponent(value, name_of(i), ""));
    return all;
}

void exchange_properties(benchmark::State& state) {
    // Declared first and so destroyed last: the panel goes while the look it was drawn with still
    // exists.
    Inspection inspection; // for the same surroundings
    juce::PropertyPanel panel;
    juce::Value value{juce::var(1)};
    panel.setVisible(true);
    panel.setSize(width, height);
    for (auto _ : state) {
        panel.clear();
        panel.addProperties(new_properties(value));
    }
}

// --- Changes from elsewhere, such as those of a patcher that plays: only their cell costs time

void change_value(benchmark::State& state, const char* search) {
    Inspection inspection;
    jinspector* const shown = inspection.inspect(0);
    // An empty search leaves all settings shown, while "setting001" leaves one.
    jinspector_setsearch(shown, search);
    jinspector_selectview(shown, VIEW_ALL);
    long next = 0;
    for (auto _ : state) {
        // The number grows with each pass, so each is a real change. 1 % 3 is not 0, so this
        // setting is a number and not a switch.
        object_attr_setlong(inspection.boxes[0], "setting001"_sym, ++next);
        sched_dequeue();
    }
    object_free(shown);
}

void change_ofmany(benchmark::State& state) {
    change_value(state, "");
}

void change_ofone(benchmark::State& state) {
    change_value(state, "setting001");
}

} // namespace

YARDSTICK("inspecting another object with 150 settings", exchange_object,
          "juce::PropertyPanel with 150 properties", exchange_properties, 1.5);
YARDSTICK("showing a change of one of 150 settings", change_ofmany, "of the only one shown",
          change_ofone, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
