// The plug-in boxes that choose, set and show: umenu, attrui, fpic and panel.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "tests/externals/support/boxes.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstring>
#include <thread>

// Shared ground for the tests below: a patcher and the plug-in boxes loaded by name. Outlets get
// receivers named by their number, so an answer such as "1: two 2, 0: int 1" shows what left which
// outlet and in what order. Reading sent() or posted() also empties it, so a check sees just what
// came since the last one.
class EverydayBoxes : public ViewTest, public TestFolder {
protected:
    // The base class goes first, since loading boxes and making a patcher build on it. The last
    // sent() drops whatever was collected on the way, so that a test starts with nothing heard.
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* name : {"attrui", "fpic", "panel", "slider", "table", "toggle", "umenu"})
            load_external(name);
        patcher = new_patcher();
        sent();
    }

    // A message that a test leaves unread makes it fail here. A test that provokes an error must
    // therefore read posted() itself before it ends.
    void TearDown() override {
        EXPECT_EQ(posted(), "");
        ViewTest::TearDown();
    }

    // Makes a box and listens to its outlets. Tests call new_box instead where an outlet should
    // stay unheard or get a receiver with a name of its own, as with attrui.
    _jbox* make(const char* name, const std::string& json = "{}") {
        _jbox* const box = new_box(patcher, name, json.c_str());
        for (long i = 0; i < jbox_numoutlets(box); ++i)
            outlet_add(jbox_getoutlet(box, i), receiver_new(std::to_string(i)));
        return box;
    }

    // Looks up one key in the record that would be saved for the box. A missing key gives
    // "(none)", which tests use to show that something is left out. It suits keys whose value is
    // text, be it a string object or a symbol. The text is copied before the record that holds it
    // is freed.
    static std::string saved(_jbox* box, symbol* key) {
        _dictionary* const d = saved_record(box);
        atom value = {};
        const bool there = !dictionary_getatom(d, key, &value);
        const std::string text = !there ? "(none)"
                                 : value.type == ATYPE_OBJ
                                     ? string_getptr((_string*)value.value.as_obj)
                                     : atom_getsym(&value)->name;
        object_free(d);
        return text;
    }

    // Frees the box and makes it again from what a file would hold.
    _jbox* reload(_jbox* box) {
        // The record and the class name must be taken while the box still exists. Afterwards the
        // old pointer is dead, so callers write box = reload(box).
        _dictionary* const d = saved_record(box);
        symbol* const name = object_classname(box);
        object_free(box);
        // The patcher goes in as a reference, so that freeing the record below doesn't free the
        // patcher with it.
        dictionary_appendobject_flags(d, "#P"_sym, patcher, KFLAG_REF);
        atom argument;
        atom_setobj(&argument, d);
        auto* const again = (_jbox*)object_new_typed("box"_sym, name, 1, &argument);
        object_free(d);
        // The new box has new outlets, and the receivers of the old ones went with it.
        for (long i = 0; i < jbox_numoutlets(again); ++i)
            outlet_add(jbox_getoutlet(again, i), receiver_new(std::to_string(i)));
        return again;
    }

    // Finds the box by its name at each call, because packing, unpacking and undo make boxes anew
    // and a kept pointer would be dead. A box without a value gives empty text.
    std::string text_of(const char* name) const { // its value
        long count = 0;
        atom* atoms = nullptr;
        object_getvalueof(jpatcher_getnamedbox(patcher, gensym(name)), &count, &atoms);
        const std::string text = count ? std::to_string(atom_getlong(atoms)) : "";
        // The atoms were allocated for the caller, who has to free them. With no value the pointer
        // may still be null.
        sysmem_freeptr(atoms);
        return text;
    }

    // Paints the view anew for each pixel asked for, so the colour shows the state at the time of
    // the call.
    static juce::Colour colour_at(_patcherview* view, int x, int y) {
        return paint(view).getPixelAt(x, y);
    }

    _jpatcher* patcher = nullptr;
};

// What a file would hold of a box, but for its name and place.
static std::string record_of(_jbox* box) {
    // The id and the place differ between a box and its duplicate. With both taken out, equal text
    // means that the rest of the two records is equal.
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    for (symbol* key : {"id"_sym, "patching_rect"_sym})
        dictionary_deleteentry(d, key);
    jsonwriter* const writer = jsonwriter_new();
    object_method(writer, "writedictionary"_sym, d);
    // The writer owns its output, so the text is copied before the writer is freed.
    const std::string text = *writer->output;
    object_free(writer);
    object_free(d);
    return text;
}

// Outside the sliders have other names, here each the other's.
TEST_F(EverydayBoxes, KeepTheirPresetsWhenTheyAreUnpacked) {
    show(patcher);
    void* const controller = jpatcher_get_controller(patcher);
    // With nextboxnumber at 5, next is 6: s0 is made as obj-7 and s1 as obj-6. The ids run against
    // the order of the boxes, so unpacking gives them out the other way round. A preset that went
    // by the old ids would then set the wrong slider.
    const long next = patcher->nextboxnumber + 1; // after the subpatcher
    std::vector<atom> boxes(3);
    {
        // The inner block ends this guard before the first message is sent.
        const Making making(patcher);
        for (long i = 0; i < 2; ++i)
            atom_setobj(&boxes[(size_t)i],
                        make("slider", R"({"id": "obj-)" + std::to_string(next + 1 - i) +
                                           R"(", "varname": "s)" + std::to_string(i) + "\"}"));
        atom_setobj(&boxes[2], make("preset", R"({"varname": "states"})"));
    }
    const auto tell = [&](const char* name, const char* message) {
        send_text(jpatcher_getnamedbox(patcher, gensym(name)), 0, message);
    };
    // Both sliders are set to 0 first, so "70 30" can come only from the stored state. Two
    // different values also show if the sliders were swapped.
    const auto recalled = [&] {
        tell("s0", "0");
        tell("s1", "0");
        tell("states", "1");
        return text_of("s0") + " " + text_of("s1");
    };
    tell("s0", "70");
    tell("s1", "30");
    tell("states", "store 1");
    EXPECT_EQ(recalled(), "70 30");
    // Packs both sliders and the preset into one subpatcher, which is why one box is left in the
    // patcher.
    object_method_typed(controller, "encapsulate"_sym, 3, boxes.data(), nullptr);
    ASSERT_EQ(jpatcher_get_count(patcher), 1);
    // The array is used again with the subpatcher in its first place. Its other atoms point to
    // boxes that were packed away and mustn't be used.
    atom_setobj(&boxes[0], jpatcher_get_firstobject(patcher));
    object_method_typed(controller, "deencapsulate"_sym, 1, boxes.data(), nullptr);
    ASSERT_EQ(jpatcher_get_count(patcher), 3);
    EXPECT_EQ(recalled(), "70 30");
    // Undo takes back the unpacking alone and leaves the subpatcher. Redo unpacks again, and the
    // preset must find its sliders after that, too.
    jpatchercontroller_undo(controller);
    ASSERT_EQ(jpatcher_get_count(patcher), 1);
    jpatchercontroller_redo(controller);
    ASSERT_EQ(jpatcher_get_count(patcher), 3);
    EXPECT_EQ(recalled(), "70 30");
}

// The menu is at item 1 and the tab at 2 when the state is stored. Both go to 0 before the recall,
// so "1 2" shows that the preset set them again.
TEST_F(EverydayBoxes, ComeBackWithAPreset) {
    load_external("tab");
    _jbox* const menu = make("umenu", R"({"varname": "menu", "items": ["a", ",", "b"]})");
    _jbox* const tabs = make("tab", R"({"varname": "tabs"})");
    _jbox* const states = make("preset");
    send_text(menu, 0, "b");
    send_text(tabs, 0, "2");
    send_text(states, 0, "store 1");
    send_text(menu, 0, "0");
    send_text(tabs, 0, "0");
    send_text(states, 0, "1");
    EXPECT_EQ(text_of("menu") + " " + text_of("tabs"), "1 2");
    // Setting the boxes made them send. That output isn't compared here and is dropped.
    sent();
}

TEST_F(EverydayBoxes, OutliveUndoAndAreCopiedWhole) {
    for (const char* name : {"coll", "table", "text"})
        load_external(name);
    // Each case names a class, the record to make it from, a message that changes its content, and
    // a piece of text that its record must then hold. The piece guards against two records that
    // are equal only because both lack the content.
    const struct {
        const char* name;
        const char* json;
        const char* message;
        const char* holds; // in its record
    } cases[] = {
        {"umenu", R"({"items": ["a", ",", "b"]})", "set b", R"("value" : 1)"},
        {"attrui", R"({"attr": "size"})", "", R"("attr" : "size")"},
        {"fpic", R"({"pic": "", "autofit": 1})", "", R"("autofit" : 1)"},
        {"panel", R"({"border": 3})", "", R"("border" : 3.0)"},
        {"newobj", R"({"text": "coll"})", "store 1 a b", R"("rows")"},
        {"newobj", R"({"text": "table"})", "5 77", "77"},
        {"newobj", R"({"text": "text"})", "append words", "words"},
    };
    void* const controller = jpatcher_get_controller(patcher);
    show(patcher);
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + c.json);
        jsonreader* const reader = jsonreader_new();
        atom read;
        ASSERT_EQ(jsonreader_parse(reader, c.json, &read), 0);
        object_free(reader);
        // The parsed object belongs to the test, which adds the class name that the controller
        // needs and frees it once the box is made.
        auto* const d = (_dictionary*)read.value.as_obj;
        dictionary_appendsym(d, "zubclass"_sym, gensym(c.name));
        auto* box = (_jbox*)jpatchercontroller_createobject(controller, d, 0);
        object_free(d);
        ASSERT_TRUE(box);
        // An empty message means that the record alone sets the box up.
        if (*c.message)
            send_text(box->firstin, 0, c.message);
        // Removing the box kills the pointer, so its id is kept to find the box that undo makes.
        symbol* const id = box->id;
        // Taken after the message, so that it holds what the box was told and not only what it was
        // made from.
        const std::string record = record_of(box);
        EXPECT_NE(record.find(c.holds), std::string::npos) << record;
        atom a;
        atom_setobj(&a, box);
        jpatchercontroller_removeobjects(controller, 1, &a);
        ASSERT_FALSE(jpatcher_getboxfromid(patcher, id));
        jpatchercontroller_undo(controller);
        box = jpatcher_getboxfromid(patcher, id);
        ASSERT_TRUE(box);
        EXPECT_EQ(record_of(box), record);

        atom_setobj(&a, box);
        const long before = jpatcher_get_count(patcher);
        jpatchercontroller_duplicateboxes(controller, 1, &a);
        ASSERT_EQ(jpatcher_get_count(patcher), before + 1);
        // Counts the boxes with this record: the restored one and its duplicate make two. Boxes of
        // earlier cases stay in the patcher, but their records differ by class, text or content.
        long same = 0;
        for (_jbox* each = jpatcher_get_firstobject(patcher); each;
             each = jbox_get_nextobject(each))
            same += record_of(each) == record;
        EXPECT_EQ(same, 2);
    }
    sent();
}

// --- umenu

TEST_F(EverydayBoxes, ChooseFromAMenu) {
    // A "," alone parts the items, so this makes three: "one" is 0, "two 2" is 1 and 5 is 2. An
    // item may have several words or be a number.
    const char* const items = R"({"items": ["one", ",", "two", 2, ",", 5]})";
    // The text leaves outlet 1 before the index leaves outlet 0. In the second case 2.9 is cut to
    // 2 and answers 5, while 3 and -1 lie outside the list and send nothing. Text that matches no
    // item is ignored, "set" chooses silently, and an empty menu doesn't answer. In the last case
    // the comma lies within an item, so it doesn't split it, and $1 stays as it is.
    const struct {
        const char* json;
        std::vector<const char*> messages;
        const char* answers;
    } cases[] = {
        {items, {"1", "bang"}, "1: two 2, 0: int 1, 1: two 2, 0: int 1"},
        {items, {"2.9", "3", "-1"}, "1: int 5, 0: int 2"},
        {items, {"two 2", "none", "one"}, "1: two 2, 0: int 1, 1: one, 0: int 0"},
        {items, {"set 2", "set two 2", "bang"}, "1: two 2, 0: int 1"},
        {items, {"append new item", "new item"}, "1: new item, 0: int 3"},
        {items, {"1", "clear", "bang", "append a", "bang"}, "1: two 2, 0: int 1, 1: a, 0: int 0"},
        {"{}", {"bang", "0"}, ""},
        {R"({"items": ["now, or $1", ",", "never"]})", {"0"}, "1: now , or $1, 0: int 0"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.messages[0]);
        _jbox* const box = make("umenu", c.json);
        for (const char* message : c.messages)
            send_text(box, 0, message);
        EXPECT_EQ(sent(), c.answers);
    }
    // The choice was 2, but the new list ends at 1. The menu falls back to item 0 instead of
    // keeping an index beyond the end.
    _jbox* box = make("umenu", items);
    send_text(box, 0, "set 2");
    send_text(box, 0, "items other , last"); // there is no third one any more
    send_text(box, 0, "bang");
    EXPECT_EQ(sent(), "1: other, 0: int 0");
    // The appended item gets index 3. Both it and the choice must survive the reload, which sends
    // nothing by itself; only the bang does.
    box = make("umenu", items);
    send_text(box, 0, "append six seven");
    send_text(box, 0, "set 3");
    box = reload(box);
    EXPECT_EQ(sent(), "");
    send_text(box, 0, "bang");
    EXPECT_EQ(sent(), "1: six seven, 0: int 3");
}

// Order ignores case: A.txt is 0 and b.txt is 1. With a depth of 1 the folder "inside" adds
// nothing, so there is no item 2.
TEST_F(EverydayBoxes, ChooseAFile) {
    write("b.txt", "");
    write("A.txt", "");
    write("inside/c.txt", "");
    const std::string prefix = folder.string();
    _jbox* box = make("umenu", R"({"autopopulate": 1, "depth": 1, "prefix": ")" + prefix + "\"}");
    send_text(box, 0, "1");
    EXPECT_EQ(sent(), "1: " + prefix + "/b.txt, 0: int 1");
    send_text(box, 0, "2");
    EXPECT_EQ(sent(), "");
    // One level deeper, inside/c.txt joins as item 2. It is chosen by its path within the folder,
    // but what is sent is the whole path.
    object_attr_setlong(box, "depth"_sym, 2);
    send_text(box, 0, "inside/c.txt");
    EXPECT_EQ(sent(), "1: " + prefix + "/inside/c.txt, 0: int 2");
    // The list comes from the folder, so it isn't saved.
    EXPECT_EQ(saved(box, "items"_sym), "(none)");

    // It follows the folder, and the file stays chosen.
    std::this_thread::sleep_for(std::chrono::milliseconds(1100)); // dates are whole seconds
    // The new file sorts between A.txt and b.txt and moves the chosen one from 2 to 3. The index
    // must change while the chosen file stays the same.
    write("aa.txt", "");
    // The menu notices the change in its own time, so this asks up to 300 times and lets timers
    // and queued work run before each question. The check in the loop uses up the answer, which is
    // why the bang is sent once more after it.
    for (int i = 0; i < 300; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        pass_time(1100);
        sched_dequeue();
        send_text(box, 0, "bang");
        if (sent().ends_with("int 3"))
            break;
    }
    send_text(box, 0, "bang");
    EXPECT_EQ(sent(), "1: " + prefix + "/inside/c.txt, 0: int 3");

    // Nothing was saved of the list, so the answer shows that the new box has read the folder
    // again.
    box = reload(box);
    send_text(box, 0, "0");
    EXPECT_EQ(sent(), "1: " + prefix + "/A.txt, 0: int 0");
    // Reading the message here also keeps TearDown from failing on it.
    object_attr_setsym(box, "prefix"_sym, "/no/such/folder"_sym);
    EXPECT_EQ(posted(), "can't find the folder /no/such/folder");
}

TEST_F(EverydayBoxes, GiveItemsBackThatAFolderReplaced) {
    write("a.txt", "");
    _jbox* const box = make("umenu", R"({"items": ["one", ",", "two"]})");
    void* const controller = jpatcher_get_controller(patcher);
    atom chosen, value;
    atom_setobj(&chosen, box);
    // Asks for item 0, whose text shows which list is in use: "one" for the typed items, a whole
    // path for the folder's.
    const auto first = [&] {
        send_text(box, 0, "0");
        return sent();
    };
    atom_setlong(&value, 1);
    // Goes through the controller and not straight to the box, so that undo has a step to take
    // back.
    jpatchercontroller_setattr(controller, 1, &chosen, "autopopulate"_sym, 0, 1, &value);
    EXPECT_EQ(first(), "1: one, 0: int 0");
    // Switched on without a folder, autopopulate replaces nothing, and the typed items must still
    // be saved.
    _dictionary* const d = saved_record(box);
    EXPECT_TRUE(dictionary_hasentry(d, "items"_sym));
    object_free(d);
    // From here the folder's files stand in for the typed items. The first undo takes the folder
    // away, the second the switch, and the typed items must be back after both.
    atom_setsym(&value, gensym(folder.c_str()));
    jpatchercontroller_setattr(controller, 1, &chosen, "prefix"_sym, 0, 1, &value);
    EXPECT_EQ(first(), "1: " + folder.string() + "/a.txt, 0: int 0");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(first(), "1: one, 0: int 0");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(first(), "1: one, 0: int 0");
}

TEST_F(EverydayBoxes, OpenTheirMenu) {
    if (!runs_on_display())
        return;
    _jbox* const box = make("umenu", R"({"patching_rect": [10, 10, 100, 22],
        "items": ["one", ",", "two", ",", "three"]})");
    _patcherview* const view = show(patcher);
    // The keys are given before the press that opens the menu, since the answer is read as soon as
    // press returns. Down moves from "one" to "two", which is index 1.
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    press(view, 20, 20);
    EXPECT_EQ(sent(), "1: two, 0: int 1");
    type({juce::KeyPress::escapeKey});
    press(view, 20, 20);
    EXPECT_EQ(sent(), "");

    // Texts are no names of files until a folder is chosen.
    make("umenu", R"({"patching_rect": [10, 60, 100, 22], "autopopulate": 1,
        "items": ["1/4", ",", "1/8"]})");
    // The items have slashes but must come out as plain text: "1/8" is sent as written, with no
    // folder before it.
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    press(view, 20, 70);
    EXPECT_EQ(sent(), "1: 1/8, 0: int 1");

    // The box may be gone when its menu closes.
    juce::MessageManager::callAsync([box] { object_free(box); });
    type({juce::KeyPress::returnKey});
    press(view, 20, 20);
    EXPECT_EQ(sent(), "");
}

// --- attrui

TEST_F(EverydayBoxes, SetWhatTheirCordLeadsTo) {
    _jbox* const slider = make("slider");
    // Made with new_box, so that its outlet leads to the slider alone at first. The receiver
    // "heard" is added once the plain setting has been checked.
    _jbox* const control = new_box(patcher, "attrui", R"({"attr": "size"})");
    _jpatchline* const cord = connect(control, 0, slider, 0);
    send_text(control, 0, "64");
    EXPECT_EQ(object_attr_getlong(slider, "size"_sym), 64);
    outlet_add(jbox_getoutlet(control, 0), receiver_new("heard"));
    // Changes the slider behind the control's back. The bang answers 10 and not the 64 sent
    // before, so the value is read from the object and not remembered.
    object_attr_setlong(slider, "size"_sym, 10);
    send_text(control, 0, "bang");
    EXPECT_EQ(sent(), "heard: size 10");

    // An object box: its settings need "sendbox", under the name that messages have for them.
    _jbox* const object = new_box(patcher, "newobj", R"({"text": "+ 1"})");
    _jbox* const color = new_box(patcher, "attrui", R"({"attr": "bordercolor"})");
    connect(color, 0, object, 0);
    outlet_add(jbox_getoutlet(color, 0), receiver_new("heard"));
    send_text(color, 0, "1. 0. 0. 1.");
    EXPECT_EQ(sent(), "heard: sendbox bordercolor 1 0 0 1");

    // The control saves which setting it shows but not the value, which belongs to the object at
    // the other end.
    EXPECT_EQ(saved(control, "attr"_sym), "size");
    EXPECT_EQ(saved(control, "value"_sym), "(none)");

    // It takes the next cord when the first one goes, and none when nothing is left.
    _jbox* const other = make("slider", R"({"size": 7})");
    // Two cords leave the control now. Without the first, the bang must read 7 from the other
    // slider; once that one is freed too, its cord is gone and the bang sends nothing.
    connect(control, 0, other, 0);
    object_free(cord);
    send_text(control, 0, "bang");
    EXPECT_EQ(sent(), "heard: size 7");
    object_free(other);
    send_text(control, 0, "bang");
    EXPECT_EQ(sent(), "");
    object_free(slider);

    // Another object is typed over it: the cord stays, and so does what it leads to.
    _jbox* typed = new_box(patcher, "newobj", R"({"text": "table @size 30"})");
    connect(control, 0, typed, 0);
    // Entering new text replaces the object and its box, but the id stays. The pointer has to be
    // fetched again by it before further use.
    symbol* const id = typed->id;
    object_method(typed->textfield, "settext"_sym, "table @size 40");
    jnewobj_enter((_jnewobj*)typed);
    typed = jpatcher_getboxfromid(patcher, id);
    // An answer of 30 would mean that the control still reads the replaced object.
    send_text(control, 0, "bang");
    EXPECT_EQ(sent(), "heard: size 40");
    object_free(typed);
    send_text(control, 0, "bang");
    EXPECT_EQ(sent(), "");
    object_free(control);
}

TEST_F(EverydayBoxes, ShowAndChangeASettingByHand) {
    _jbox* const slider = make("slider", R"({"patching_rect": [200, 0, 20, 140], "size": 20})");
    _jbox* const size =
        new_box(patcher, "attrui", R"({"attr": "size", "patching_rect": [0, 0, 100, 22]})");
    _jbox* const hidden =
        new_box(patcher, "attrui", R"({"attr": "hint", "patching_rect": [0, 40, 100, 22]})");
    connect(size, 0, slider, 0);
    connect(hidden, 0, slider, 0);
    _patcherview* const view = show(patcher);
    // The press lands on the value, in the right part of the box. Five pixels upwards add 5, so 20
    // becomes 25.
    press(view, 70, 10);
    drag(view, 70, 5);
    release(view, 70, 5);
    EXPECT_EQ(object_attr_getlong(slider, "size"_sym), 25);

    type(size, "4x0\r"); // no number
    EXPECT_EQ(object_attr_getlong(slider, "size"_sym), 25);
    // Escape comes first, then a proper number. The literal is in two parts because "\x1b40" would
    // be read as one long hexadecimal escape.
    type(size, "\x1b"
               "40\r");
    EXPECT_EQ(object_attr_getlong(slider, "size"_sym), 40);
    // There is no return key here, so the text is still being edited. Saving must take it over
    // first, or the file would keep the old 40.
    type(size, "50");
    jpatcher_savebang(patcher); // the file has what stands there
    EXPECT_EQ(object_attr_getlong(slider, "size"_sym), 50);
    // The setting is one text, so both words must arrive and not just the first.
    type(hidden, "two words\r");
    EXPECT_STREQ(jbox_get_hintstring(slider), "two words");

    // What it shows follows the object.
    const auto picture = [=] {
        const juce::Image image = paint(view).getClippedImage({0, 0, 100, 22});
        juce::MemoryOutputStream bytes;
        juce::PNGImageFormat().writeImageToStream(image, bytes);
        return bytes.getMemoryBlock();
    };
    const auto before = picture();
    object_attr_setlong(slider, "size"_sym, 99);
    EXPECT_NE(picture(), before);
}

TEST_F(EverydayBoxes, AreMadeForASettingAndTypedIntoAtOnce) {
    _jbox* const slider = make("slider", R"({"patching_rect": [20, 60, 20, 140], "size": 20})");
    _patcherview* const view = show(patcher);
    // Boxes can be edited only while the view is unlocked.
    object_attr_setchar(view, "locked"_sym, 0);
    // Gives null when no box is being edited, which is how the tests see that editing has ended.
    // The lambda enter relies on an open editor.
    const auto editor = [=]() -> TextfieldTextEditor* {
        BoxComponent* const edited = view->canvas->getCurrentEditBox();
        return edited ? edited->getTextfieldComponent()->getEditor() : nullptr;
    };
    const auto enter = [=](const char* text) {
        editor()->insertTextAtCaret(text);
        editor()->keyPressed(juce::KeyPress(juce::KeyPress::returnKey, 0, '\r'));
    };
    // Makes a control with a cord to the slider and opens its text at once. The "$1" stands
    // selected, so typing 45 replaces it and leaves "size 45".
    jbox_quickref_makeobject(slider, view, 0, "size"_sym);
    ASSERT_NE(editor(), nullptr);
    EXPECT_EQ(editor()->getText(), "size $1");
    EXPECT_EQ(editor()->getHighlightedText(), "$1");
    // The new control isn't handed back, so it is found as the start of the only cord.
    const _jbox* const size = jpatchline_get_box1(jpatcher_get_firstline(patcher));
    // A copy, since the box itself may change. Entering a value mustn't resize the control to fit
    // the typed text.
    const _rect before = size->patching_rect;
    enter("45");
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(object_attr_getlong(slider, "size"_sym), 45);
    EXPECT_EQ(size->patching_rect.width, before.width);

    // Only the box has it. Nothing is sent when nothing was typed.
    _jbox* const gate = new_box(patcher, "newobj", R"({"text": "gate"})");
    // An object box takes this setting only with "sendbox" before its name. Ending the edit with
    // "$1" still in place must leave the hint empty and not set it to "$1".
    jbox_quickref_makeobject(gate, view, 0, "hint"_sym);
    ASSERT_NE(editor(), nullptr);
    EXPECT_EQ(editor()->getText(), "sendbox hint $1");
    view->canvas->endEdit();
    EXPECT_STREQ(jbox_get_hintstring(gate), "");

    // Another name shows another setting, and sends nothing alone.
    view->canvas->boxComponentFromBox((_jbox*)size)->beginEdit();
    editor()->selectAll();
    enter("ignoreclick");
    EXPECT_EQ(object_attr_getsym((void*)size, "attr"_sym), "ignoreclick"_sym);
    EXPECT_EQ(jbox_get_ignoreclick(slider), 0);
    EXPECT_EQ(saved((_jbox*)size, "text"_sym), "(none)");
}

TEST_F(EverydayBoxes, ListTheSettingsOfTheirObject) {
    if (!runs_on_display())
        return;
    _jbox* const toggle = make("toggle", R"({"patching_rect": [200, 0, 20, 20]})");
    _jbox* const control = new_box(patcher, "attrui", R"({"patching_rect": [0, 0, 100, 22]})");
    connect(control, 0, toggle, 0);
    _patcherview* const view = show(patcher);
    // The left part of the control opens the list of settings. Which one comes first isn't fixed
    // here; it only has to be one that a user may set.
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    press(view, 10, 10);
    symbol* const chosen = object_attr_getsym(control, "attr"_sym);
    EXPECT_TRUE(object_attr_usercanset(toggle, chosen)) << chosen->name;

    // A switch flips on a plain press. The right button must leave it as it is, which is checked
    // first while it is still 0.
    object_attr_setsym(control, "attr"_sym, "ignoreclick"_sym); // a switch
    press(view, 70, 10, juce::ModifierKeys::rightButtonModifier);
    release(view, 70, 10);
    EXPECT_EQ(jbox_get_ignoreclick(toggle), 0);
    press(view, 70, 10);
    EXPECT_EQ(jbox_get_ignoreclick(toggle), 1);
    object_attr_setsym(control, "attr"_sym, "fontface"_sym); // a menu
    // Frees the control while its menu is open. Nothing is compared afterwards: the test holds if
    // the closing menu doesn't touch the dead box.
    juce::MessageManager::callAsync([control] { object_free(control); });
    type({juce::KeyPress::returnKey});
    press(view, 70, 10);
}

// --- fpic

TEST_F(EverydayBoxes, ShowPictures) {
    write("blue.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20">
        <rect width="40" height="20" fill="#0000ff"/></svg>)");
    // The three files are 40 by 20 in one colour. The PNG and the JPEG come from this surface, the
    // SVG is written as text.
    t_jsurface* const red = jgraphics_image_surface_create(SURFACE_ARGB, 40, 20);
    t_jgraphics* const g = jgraphics_create(red);
    jgraphics_set_source_rgba(g, 1, 0, 0, 1);
    jgraphics_paint(g);
    jgraphics_destroy(g);
    ASSERT_EQ(jgraphics_image_surface_writepng(red, "red.png", id()), 0);
    ASSERT_EQ(jgraphics_image_surface_writejpeg(red, "red.jpg", id()), 0);
    jgraphics_surface_destroy(red);

    // The box is 100 by 100 at the corner of the view, larger than the picture, so tests can tell
    // its own size from a stretched one. Text in more has to begin with a comma, as it continues
    // the JSON.
    const auto make_picture = [&](const std::string& file, const std::string& more) {
        return make("fpic", R"({"patching_rect": [0, 0, 100, 100], "pic": ")" + folder.string() +
                                "/" + file + "\"" + more + "}");
    };
    _patcherview* const view = show(patcher);
    // Taken before a picture is there, to recognise places that a picture leaves free.
    const juce::Colour canvas = colour_at(view, 50, 50);
    // JPEG doesn't keep colours exactly, so a difference below 8 counts as equal.
    const auto is = [](juce::Colour colour, int red, int blue) {
        return abs(colour.getRed() - red) < 8 && abs(colour.getBlue() - blue) < 8;
    };
    for (const std::string file : {"red.png", "red.jpg", "blue.svg"}) {
        SCOPED_TRACE(file);
        // Names beginning with r hold the red picture. For them red is 255 and blue 0; for
        // blue.svg it is the other way round.
        const int r = file[0] == 'r' ? 255 : 0;
        _jbox* box = make_picture(file, "");
        EXPECT_TRUE(is(colour_at(view, 20, 10), r, 255 - r));
        EXPECT_EQ(colour_at(view, 60, 50), canvas); // its own size
        object_attr_setlong(box, "autofit"_sym, 1);
        EXPECT_TRUE(is(colour_at(view, 95, 95), r, 255 - r));
        // Set from elsewhere, the new shape must wait for the queue. The height is still 100
        // before sched_dequeue and 50 after it, as 40 by 20 at a width of 100 needs 50.
        elsewhere([box] { object_attr_setlong(box, "forceaspect"_sym, 1); });
        EXPECT_EQ(box->patching_rect.height, 100); // views may be reading it
        sched_dequeue();
        EXPECT_EQ(box->patching_rect.height, 50);
        // A rect of 100 by 20 doesn't fit the shape 2 to 1. The height is kept and the width
        // becomes 40.
        jbox_setrect(box, "patching_rect"_sym, 0, 0, 100, 20);
        EXPECT_EQ(box->patching_rect.width, 40);
        object_free(box);

        // Embedded, it needs no file.
        box = make_picture(file, R"(, "embed": 1, "autofit": 1)");
        // Kept to put the file back at the end of the turn, since blue.svg is needed again below.
        const std::string content = read(file);
        std::filesystem::remove(folder / file);
        box = reload(box);
        EXPECT_TRUE(is(colour_at(view, 95, 95), r, 255 - r));
        object_free(box);
        write(file, content);
    }

    // Another program writes the file anew.
    _jbox* const drawn = make_picture("blue.svg", R"(, "autofit": 1)");
    // The first turn writes an empty file, like one that is only half written, and the next turn
    // still expects blue: the old picture stays until a readable one comes. The second turn writes
    // a red one, which is checked after the loop.
    for (const char* const content :
         {"", R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4">
                  <rect width="4" height="4" fill="#ff0000"/></svg>)"}) {
        EXPECT_TRUE(is(colour_at(view, 95, 95), 0, 255));
        write("blue.svg", content);
        // Tells the box of the change directly, so the test needn't wait for the file to be
        // noticed.
        object_method(drawn, "filechanged"_sym, "blue.svg", (long)id());
    }
    EXPECT_TRUE(is(colour_at(view, 95, 95), 255, 0));
    object_free(drawn);

    write("text.png", "no picture");
    const struct {
        const char* file;
        const char* error;
    } faults[] = {{"none.png", "can't find the picture "}, {"text.png", ""}};
    for (const auto& f : faults) {
        _jbox* const box = make_picture(f.file, "");
        const std::string name = folder.string() + "/" + f.file;
        // A missing file and a file that can't be read as a picture give different messages. In
        // both cases the box keeps the name, so it isn't lost on saving.
        EXPECT_EQ(posted(), *f.error ? f.error + name : name + " is no picture");
        EXPECT_STREQ(object_attr_getsym(box, "pic"_sym)->name, name.c_str());
        colour_at(view, 50, 50);
        EXPECT_EQ(posted(), ""); // once
        object_free(box);
    }
}

// Nobody else may have it.
TEST_F(EverydayBoxes, KeepAnEmbeddedPictureWithoutItsFile) {
    const auto draw = [&](const char* file, const char* colour) {
        write(file, std::string(R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4">
            <rect width="4" height="4" fill=")") +
                        colour + "\"/></svg>");
    };
    draw("cover.svg", "#0000ff");
    draw("other.svg", "#ff0000");
    const t_pathid before = path_getdefault();
    // The names in this test are bare, so they are looked up in the default folder. The old
    // default is put back further down.
    path_setdefault(id(), 0);
    _jbox* box = make("fpic", R"({"patching_rect": [0, 0, 100, 100], "pic": "cover.svg",
        "embed": 1, "autofit": 1})");
    _patcherview* const view = show(patcher);
    // Tells the pictures apart by colour: blue is the cover, red the other one, and anything else
    // means that none is drawn.
    const auto shown = [&] {
        const juce::Colour colour = colour_at(view, 95, 95);
        return colour == juce::Colours::blue  ? "cover"
               : colour == juce::Colours::red ? "other"
                                              : "none";
    };
    ASSERT_STREQ(shown(), "cover");
    // Renamed and not deleted, because the file is chosen under its new name later on. From here
    // "cover.svg" can come only from what the box embeds.
    std::filesystem::rename(folder / "cover.svg", folder / "gone.svg");
    box = reload(box);
    symbol* const name = object_attr_getsym(box, "pic"_sym);
    // Goes to a name that exists and to one that doesn't, and back each time. Neither may cost the
    // box the embedded cover, which no file could replace.
    for (const char* const chosen : {"other.svg", "typo.svg"}) {
        object_attr_setsym(box, "pic"_sym, gensym(chosen));
        EXPECT_STREQ(shown(), *chosen == 'o' ? "other" : "none");
        EXPECT_EQ(posted(), *chosen == 'o' ? "" : "can't find the picture typo.svg");
        object_attr_setsym(box, "pic"_sym, name); // as undo does
        EXPECT_STREQ(shown(), "cover");
        EXPECT_NE(saved(box, "data"_sym), "(none)");
    }
    // What messages have taken away is in files, too; what somebody has replaced by hand is in
    // undo's records alone.
    for (const bool byhand : {false, true}) {
        const atom self = object_atom(box), other = symbol_atom("other.svg");
        if (byhand)
            jpatchercontroller_setattr(patcher->controller, 1, &self, "pic"_sym, -1, 1, &other);
        else
            object_attr_setsym(box, "pic"_sym, "other.svg"_sym);
        // The replaced cover must pass through the record in both cases, since setting the name
        // again has to show it. The saved file differs: it has "leftdata" after a message and
        // lacks it after a change by hand.
        box = reload(box); // as when it is packed
        EXPECT_STREQ(shown(), "other");
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
        EXPECT_EQ(read("song.zubpat").find("leftdata") == std::string::npos, byhand);
        object_attr_setsym(box, "pic"_sym, "cover.svg"_sym);
        EXPECT_STREQ(shown(), "cover");
    }
    // Undo and redo are no messages.
    const auto is_left = [&] { // in the file
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
        return read("song.zubpat").find("leftdata") != std::string::npos;
    };
    const atom self = object_atom(box), other = symbol_atom("other.svg");
    jpatchercontroller_setattr(patcher->controller, 1, &self, "pic"_sym, -1, 1, &other);
    // Each turn begins with the other picture shown, goes back to the cover and forward again. If
    // undo or redo counted as a message, "leftdata" would turn up in the file by the second turn.
    for (int i = 0; i < 2; ++i) {
        EXPECT_STREQ(shown(), "other");
        EXPECT_FALSE(is_left());
        ASSERT_EQ(jpatchercontroller_undo(patcher->controller), 0);
        EXPECT_STREQ(shown(), "cover");
        ASSERT_EQ(jpatchercontroller_redo(patcher->controller), 0);
    }
    jpatchercontroller_undo(patcher->controller);
    // Somebody replaces what a message shows: that may ask for the first one again.
    object_attr_setsym(box, "pic"_sym, "other.svg"_sym);
    {
        const KeptDesktop desktop;
        // A lambda that is used as a plain function pointer can't capture anything, so the folder
        // has to be static.
        static t_pathid s_folder;
        s_folder = id();
        g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                               const char*, const char*) -> long {
            strcpy(name, "gone.svg");
            *path = s_folder;
            return 0;
        };
        send_text(box, 0, "read");
    }
    // The message replaced the cover before the choice by hand, so the cover must stay in the file
    // even though another picture is shown now.
    EXPECT_TRUE(is_left());
    // Another machine may have none of their files.
    object_attr_setsym(box, "pic"_sym, "other.svg"_sym);
    std::filesystem::rename(folder / "other.svg", folder / "third.svg");
    box = reload(box);
    // Both files are gone under these names, so each picture has to come from the box. Going round
    // twice shows that a switch doesn't drop the one it leaves.
    for (const char* const each : {"other", "cover", "other", "cover"}) {
        object_attr_setsym(box, "pic"_sym, gensym((each + std::string(".svg")).c_str()));
        EXPECT_STREQ(shown(), each);
    }
    object_method(patcher, "updatepathids"_sym); // as commands on the files of a project do
    EXPECT_STREQ(shown(), "cover");
    const std::string data = saved(box, "data"_sym);
    object_free(box);
    path_setdefault(before, 0);

    // Beside the file that the patcher gets, another picture has that name.
    make("fpic", R"({"patching_rect": [0, 0, 100, 100], "pic": "cover.svg", "embed": 1,
        "autofit": 1, "data": ")" +
                     data + "\"}");
    ASSERT_STREQ(shown(), "cover");
    draw("album/cover.svg", "#ff0000");
    // Saving beside a red file of the same name must not make the box take that one. Queued work
    // runs before the look, in case the change would come late.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id("album"), 0), 0);
    sched_dequeue();
    EXPECT_STREQ(shown(), "cover");
}

// With its patcher, by a project that puts its files in order.
TEST_F(EverydayBoxes, FollowAPictureThatIsMoved) {
    const std::string picture = R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>)";
    write("patchers/one.svg", picture);
    const t_pathid before = path_getdefault();
    path_setdefault(id("patchers"), 0);
    _jbox* const box = make("fpic", R"({"pic": "one.svg"})");
    // Made from a bare name, the record holds the whole path, found through the default folder.
    ASSERT_EQ(saved(box, "pic"_sym), folder.string() + "/patchers/one.svg");
    write("media/one.svg", picture);
    std::filesystem::remove(folder / "patchers/one.svg");
    // The new place has to be the default before the patcher is told, because the file is looked
    // for again by its name.
    path_setdefault(id("media"), 0);
    jpatcher_filesmoved(patcher);
    EXPECT_EQ(saved(box, "pic"_sym), folder.string() + "/media/one.svg");
    path_setdefault(before, 0);
}

// Patchers move to other machines, with the files beside them.
TEST_F(EverydayBoxes, NameFilesByWhereTheyLieFromThePatcher) {
    const std::string home = getenv("HOME");
    std::filesystem::create_directories(home + "/pictures");
    const std::string picture = R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>)";
    write("works/one.svg", picture);
    write("works/sub/two.svg", picture);
    write("three.svg", picture);
    // The home folder isn't the test's own folder and may still hold the file from an earlier run,
    // hence the overwriting.
    std::filesystem::copy(folder / "three.svg", home + "/pictures/four.svg",
                          std::filesystem::copy_options::overwrite_existing);
    // saved is the name written when the patcher lies in "works", savedabove when it lies one
    // folder higher. From "works", one.svg needs no folder, but three.svg lies outside and keeps
    // its whole path instead of climbing up with "..". Files under the home folder begin with "~"
    // in both.
    const struct {
        std::string file, saved, savedabove;
    } cases[] = {
        {folder.string() + "/works/one.svg", "one.svg", "works/one.svg"},
        {folder.string() + "/works/sub/two.svg", "sub/two.svg", "works/sub/two.svg"},
        {"sub/two.svg", "sub/two.svg", "works/sub/two.svg"},
        {folder.string() + "/three.svg", folder.string() + "/three.svg", "three.svg"},
        {home + "/pictures/four.svg", "~/pictures/four.svg", "~/pictures/four.svg"},
    };
    // Saves the patcher in the given folder and cuts out what stands between the quotes after
    // "pic". It takes the first one in the file, so only one fpic may exist at a time. Without
    // any, the whole file is returned, so that a failed check shows it.
    const auto in_file = [&](const char* where) {
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "test.zubpat", id(where), 0), 0);
        const std::string file = read(std::string(where) + "/test.zubpat");
        const std::string key = "\"pic\" : \"";
        const size_t at = file.find(key);
        return at == std::string::npos
                   ? file
                   : file.substr(at + key.size(),
                                 file.find('"', at + key.size()) - at - key.size());
    };
    const t_pathid before = path_getdefault();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        path_setdefault(id("works"), 0); // as while its patcher is opened
        _jbox* const box = make("fpic", R"({"pic": ")" + c.file + "\"}");
        path_setdefault(before, 0);
        // A copy may go to another patcher.
        EXPECT_EQ(saved(box, "pic"_sym),
                  c.file[0] == '/' ? c.file : folder.string() + "/works/" + c.file);
        EXPECT_EQ(in_file("works"), c.saved);
        EXPECT_EQ(in_file("."), c.savedabove);
        object_free(box);
    }
    // The default folder is elsewhere now, so the name can be resolved only through the patcher's
    // own folder.
    patcher->path = id("works"); // where names lead while another one is opened
    _jbox* const beside = make("fpic", R"({"pic": "sub/two.svg"})");
    EXPECT_EQ(saved(beside, "pic"_sym), folder.string() + "/works/sub/two.svg");
    object_free(beside);
    path_setdefault(id("works"), 0);
    make("fpic", R"({"pic": "one.svg"})");
    path_setdefault(before, 0);
    // The file is missing when the patcher is saved. The name must still be written relative to
    // the patcher, or the patcher couldn't be moved.
    std::filesystem::remove(folder / "works/one.svg"); // it may come back
    EXPECT_EQ(in_file("works"), "one.svg");
}

// While it is open.
TEST_F(EverydayBoxes, FindTheirFilesAfterTheFolderOfTheirPatcherWasRenamed) {
    load_external("text");
    const auto folder_of = [this](const char* name) { return (folder / name).string(); };
    write("song/one.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>)");
    write("song/kicks/low.wav", "");
    write("song/notes.txt", "one\n");
    // Makes the patcher pass for one opened from this folder, without a file having been read.
    patcher->path = id("song");
    patcher->filename = "song.zubpat"_sym;
    const t_pathid before = path_getdefault();
    path_setdefault(id("song"), 0); // as while its patcher is opened
    // The boxes refer to their files in different ways: by a short name, a whole path, a folder
    // prefix, an argument and a message. The rename must not break any of them.
    make("fpic", R"({"id": "picture", "pic": "one.svg"})");
    make("fpic", R"({"pic": ")" + folder_of("song/one.svg") + "\"}");
    make("umenu", R"({"prefix": "kicks", "autopopulate": 1})");
    make("newobj", R"({"text": "text notes.txt"})");
    send_text(make("newobj", R"({"text": "text"})")->firstin, 0, "read notes.txt");
    path_setdefault(before, 0);
    std::filesystem::rename(folder / "song", folder / "album");
    EXPECT_EQ(saved(jpatcher_getboxfromid(patcher, "picture"_sym), "pic"_sym),
              folder_of("album/one.svg"));
    // The patcher is saved through the same folder id as before the rename, and the file is read
    // from "album", so the id must have followed the folder.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", (short)patcher->path, 0), 0);
    const std::string file = read("album/song.zubpat");
    // No whole path may be left in the file, neither the old nor the new one. The short names are
    // looked for with their quotes, so a longer path ending in them doesn't count.
    EXPECT_EQ(file.find(folder.string()), file.npos) << file;
    for (const char* const name : {"one.svg", "kicks", "notes.txt"})
        EXPECT_NE(file.find('"' + std::string(name) + '"'), file.npos) << file;
    // Nor is a whole name lost, as undo and messages have it.
    object_attr_setsym(make("fpic"), "pic"_sym, gensym(folder_of("song/one.svg").c_str()));
    // Whatever this posted isn't compared; it is read so that TearDown finds nothing.
    posted();
    // Another folder of that name is meant from then on.
    write("song/one.svg", "");
    EXPECT_EQ(path_followed(gensym(folder_of("song/one.svg").c_str()))->name,
              folder_of("song/one.svg"));
}

// --- panel

TEST_F(EverydayBoxes, LieBehindOtherBoxes) {
    // The toggle is made first, so by order alone the panel would cover it. It has to lie behind
    // through its background setting, which is on although the test doesn't ask for it.
    make("toggle", R"({"patching_rect": [40, 40, 20, 20]})");
    _jbox* const panel =
        make("panel", R"({"patching_rect": [0, 0, 100, 100], "bgcolor": [1, 0, 0, 1],
            "border": 4, "bordercolor": [0, 0, 1, 1], "rounded": 0})");
    EXPECT_EQ(jbox_numinlets(panel), 0);
    EXPECT_EQ(jbox_get_background(panel), 1);
    _patcherview* const view = show(patcher);
    // With a border of 4, x 2 lies within the blue edge and 20, 20 in the red inside. The third
    // point is on the toggle, which must be painted over the panel.
    EXPECT_EQ(colour_at(view, 20, 20), juce::Colours::red);
    EXPECT_EQ(colour_at(view, 2, 50), juce::Colours::blue);
    EXPECT_NE(colour_at(view, 50, 45), juce::Colours::red);
    // The press on the toggle must reach it through the overlap. The press on the bare panel sends
    // nothing, as a panel doesn't react.
    press(view, 50, 50);
    EXPECT_EQ(sent(), "0: int 1");
    press(view, 20, 20);
    EXPECT_EQ(sent(), "");
    // Being in the background is normal for a panel, so it isn't written to the record, not even
    // after a reload.
    EXPECT_EQ(saved(reload(panel), "background"_sym), "(none)");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
