// What the inspector sets of objects without a face.
#include "objects/builtin.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/functions.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/steps.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/itm.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <set>

class ObjectSettings : public Edits {
protected:
    void SetUp() override {
        Edits::SetUp();
        load_shippedboxes();
        sysmidi_initclass();
        themecolor_initclass();
        itm_initclass();
        // The former holder is kept so that TearDown can put it back; symbols are global and
        // outlive the fixture.
        application = std::exchange("zub"_sym->thing, receiver_new("zub"));
        sysmidi_createinstance();
        midi = std::make_unique<VirtualMidi>("settings", std::vector<std::string>{"Piano", "Pads"},
                                             std::vector<std::string>{"Synth"});
        posted();
    }

    void TearDown() override {
        Edits::TearDown();
        object_free(sysmidi_getinstance());
        midi.reset();
        object_free(std::exchange("zub"_sym->thing, application));
    }

    // The text goes into the JSON as it is, so it must hold no quotes or backslashes. Each call
    // points p and x at the new patcher, and from then on box("x") and choose mean that one.
    _jbox* make_object(const std::string& text) {
        const std::string record =
            R"({"boxes": [{"box": {"zubclass": "newobj", "id": "x", "text": ")" + text + R"("}}]})";
        _jpatcher* const made = new_patcher(record.c_str());
        p = made;
        x = (jpatchercontroller*)p->controller;
        show(p);
        EXPECT_FALSE(box("x")->bogus) << text;
        return box("x");
    }

    // Asks the object inside the box; the box has attributes of its own.
    static std::string value_of(_jbox* box, const char* name) {
        return describe(jbox_get_object(box), name);
    }

    // As the inspector does.
    void choose(const char* name, const char* value) {
        // Count and pointer start at zero so that the parser allocates the atoms, which are freed
        // below. "250 ms" becomes two atoms, a number and a symbol.
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, value);
        atom object;
        atom_setobj(&object, jbox_get_object(box("x")));
        jpatchercontroller_setattr(x, 1, &object, gensym(name), -1, count, atoms);
        sysmem_freeptr(atoms);
    }

    // What the symbol "zub" held before SetUp.
    void* application = nullptr;
    std::unique_ptr<VirtualMidi> midi;
};

TEST_F(ObjectSettings, AreSavedCopiedAndUndone) {
    // Each value has to differ from what the text alone gives. Some rows choose against an
    // argument or attribute in the text, such as autostart 0 over "@autostart 1": there the saved
    // setting has to win when the text is read again.
    const struct {
        const char *text, *name, *value;
    } cases[] = {
        {"notein", "name", "Pads"},
        {"notein b 3", "name", "Piano"},
        {"midiout", "name", "none"},
        {"notein nobody", "matchport", "1"},
        {"midiparse", "hires", "2"},
        {"themecolor", "color", "iceice"},
        {"themecolor iceice", "color", "clue_text"},
        {"node.script page.js", "autostart", "1"},
        {"node.script page.js @autostart 1", "autostart", "0"},
        {"node.script page.js", "args", "a 5"},
        {"node.script page.js a 5", "args", "b"},
        {"node.script page.js a 5", "args", ""},
        {"print", "deltatime", "1"},
        {"metro 100", "transport", "song"},
        {"metro 100", "interval", "250 ms"},
        {"delay", "delaytime", "4n"},
        {"select 1", "exact", "1"},
        {"dict", "quiet", "1"},
        {"dict @embed 1", "embed", "0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " " + c.name);
        const std::string typed = value_of(make_object(c.text), c.name);
        expect_one_step([&] { choose(c.name, c.value); });
        // The box is looked up anew, so nothing here depends on it still being the one that
        // make_object returned.
        const std::string chosen = value_of(box("x"), c.name);
        // Without this, the comparisons below would also pass if choosing had done nothing.
        EXPECT_NE(chosen, typed);

        call(jpatchercontroller_copyboxes, {"x"}, 0L);
        jpatchercontroller_paste(x);
        // Stops here if nothing was pasted, as the next line takes the tail to be the copy and not
        // the original.
        ASSERT_EQ(linklist_getsize(p->boxes), 2);
        EXPECT_EQ(value_of((_jbox*)p->boxes->tail->thing, c.name), chosen);

        // Any number of times.
        std::string file = saved(p);
        // The second round loads what a loaded patcher has saved, so a setting that survives only
        // the first saving is caught too.
        for (int i = 0; i < 2; ++i) {
            _jpatcher* const again = (_jpatcher*)jpatcher_load_frombuffer(
                "again.zubpat", 0, file.c_str(), (long)file.size(), 0, nullptr);
            ASSERT_TRUE(again);
            EXPECT_EQ(value_of(jpatcher_getboxfromid(again, "x"_sym), c.name), chosen);
            file = saved(again);
            object_free(again);
        }
    }
}

// Follows one metro through four changes: a message alone saves nothing, the inspector's 250 is
// saved, a later message of 300 leaves that as it is, and new text drops it.
TEST_F(ObjectSettings, KeepWhatTheInspectorSetAndNotWhatMessagesSet) {
    make_object("metro 100");
    send_text(jbox_get_object(box("x")), 1, "300");
    EXPECT_EQ(saved_box(box("x"), "saved_object_attributes"), "");
    choose("interval", "250 ms");
    const std::string chosen = saved_box(box("x"), "saved_object_attributes");
    EXPECT_NE(chosen.find("250"), std::string::npos) << chosen;
    send_text(jbox_get_object(box("x")), 1, "300");
    EXPECT_EQ(saved_box(box("x"), "saved_object_attributes"), chosen);
    object_method(box("x")->textfield, "settext"_sym, "metro 70"); // typed later
    // Has the box take the new text. If the 250 stayed, the box would read "metro 70" but come
    // back from its file with another interval.
    jnewobj_enter((_jnewobj*)box("x"));
    EXPECT_EQ(saved_box(box("x"), "saved_object_attributes").find("250"), std::string::npos);
}

// Else an abstraction would hold what one of its users has given it.
TEST_F(ObjectSettings, ThatTheTextGivesAreNotSavedOnceMore) {
    // Covers values given as arguments and as @attributes.
    for (const char* text :
         {"notein b", "notein @name Pads", "themecolor iceice", "themecolor @color iceice",
          "node.script page.js a 5 @autostart 1", "midiparse @hires 1", "print @deltatime 1",
          "metro 100 @transport song"})
        EXPECT_EQ(saved_box(make_object(text), "saved_object_attributes"), "") << text;
}

// Only an embedded dict has its contents in the patcher's file, so only then does a message leave
// something to save.
TEST_F(ObjectSettings, MakeMessagesToADictUnsavedEdits) {
    for (const bool embedded : {true, false}) {
        _jbox* const box = make_object(embedded ? "dict @embed 1" : "dict");
        // Work left over from making the box has to be done before the patcher is marked as saved,
        // or it could mark it as changed later.
        sched_dequeue();
        jpatcher_marksaved(p);
        send_text(jbox_get_object(box), 0, "set title \"a song\"");
        sched_dequeue();
        EXPECT_EQ(jpatcher_getdirty(p), embedded);
    }
}

// Here embed comes from the inspector and not from the text, so the setting has to outlast the new
// text as well as the contents. The second text shows that a box made anew once can hand them on
// again.
TEST_F(ObjectSettings, KeepTheContentsOfADictWhoseTextIsTypedAnew) {
    make_object("dict");
    choose("embed", "1");
    send_text(jbox_get_object(box("x")), 0, "set title \"a song\"");
    for (const char* text : {"dict songs", "dict other"}) {
        object_method(box("x")->textfield, "settext"_sym, text);
        jnewobj_enter((_jnewobj*)box("x"));
        EXPECT_EQ(saved_box(box("x"), "data"), R"({"title":"a song"})") << text;
    }
}

// The inspector shows others in italics: they last as long as the patcher is open.
TEST_F(ObjectSettings, AreAllSaved) {
    // Messages change these all the time, and the text says where they begin.
    const std::set<std::string> others{"dict name", "metro interval", "delay delaytime"};
    long count = 0;
    symbol** names = nullptr;
    class_namespace_getclassnames("box"_sym, &count, &names);
    for (long i = 0; i < count; ++i) {
        zubclass* const c = class_getifloaded("box"_sym, names[i]);
        // UI classes are boxes themselves and not objects in a box, and a class without attributes
        // has no table to go through.
        if (c->flags & CLASS_FLAG_UI || !c->attributes)
            continue;
        long attributes = 0;
        symbol** all = nullptr;
        hashtab_getkeys(c->attributes, &attributes, &all);
        for (long j = 0; j < attributes; ++j) {
            void* const attribute = class_attr_get(c, all[j]);
            // An attribute that lacks the mark counts the same as one whose mark is 0.
            const auto has = [&](const char* mark) {
                return object_attr_get(attribute, gensym(mark)) &&
                       object_attr_getlong(attribute, gensym(mark)) != 0;
            };
            // Offered means that it has a label, isn't invisible and may be set by the user.
            const bool offered =
                object_attr_get(attribute, "label"_sym) && !has("invisible") &&
                !(((_attr*)attribute)->flags & (ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET));
            const std::string name = std::string(names[i]->name) + " " + all[j]->name;
            // A new attribute with a label fails here until it is saved or its "class attribute"
            // name joins the others above.
            EXPECT_TRUE(!offered || has("save") || has("selfsave") || others.count(name)) << name;
        }
        // Only the array is freed; the symbols in it are shared.
        sysmem_freeptr(all);
    }
    sysmem_freeptr(names);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
