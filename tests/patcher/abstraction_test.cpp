// Patcher files that serve as boxes in others.
#include "files/searchpath/pathcache.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "patcher/saving/parts.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/format.h"
#include "zub/inlet.h"
#include "zub/itm.h"
#include "zub/jpatchercontroller.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/textfield.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <alloca.h>
#include <atomic>
#include <functional>

// Patcher files in the boxes of others.
class Abstraction : public PatcherTest, public TestFolder {
protected:
    // The base fixture comes first, then the objects, as the later loads need classes such as "+"
    // and "int". The adder it writes is the part that nearly all tests share: a number enters the
    // inlet, "+ #1" adds the first argument, and the outlet passes the sum on. The "testbox" has
    // no cords; its hint takes the second argument, so tests can see what becomes of a placeholder
    // in an attribute.
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        // Adds its first argument.
        write("adder.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "inlet", "id": "obj-1", "comment": "#2"}},
            {"box": {"zubclass": "newobj", "id": "obj-2", "text": "+ #1"}},
            {"box": {"zubclass": "outlet", "id": "obj-3"}},
            {"box": {"zubclass": "testbox", "id": "obj-4", "hint": "#2"}}],
            "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
                      {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}}]}})");
        // Both calls return what has gathered so far and start afresh, so a test compares just
        // what it caused itself. The results are dropped here, lest the start of the objects shows
        // up in the first comparison.
        heard();
        posted();
    }
    void TearDown() override {
        // The patchers go before the base fixture is taken down, while what they rely on is still
        // there. A patcher that a test frees itself must be taken out of the list first, or it
        // would be freed twice here.
        for (_jpatcher* p : opened)
            object_free(p);
        PatcherTest::TearDown();
    }

    // Loads from the test's own folder and leaves the patcher to TearDown, so callers don't free
    // it. A failed load gives null, which isn't kept; several tests rely on that result.
    _jpatcher* open(const char* name) {
        auto* const p = (_jpatcher*)fileload(name, id());
        if (p)
            opened.push_back(p);
        return p;
    }

    // A patcher whose object boxes "obj-1", "obj-2" and so on have these texts, each joined to the
    // next one.
    _jpatcher* open_chain(const std::vector<std::string>& texts) {
        std::string boxes, lines;
        // Ids count from 1, as in the patchers that are saved. The texts go into the JSON as they
        // are, so a quotation mark in one has to be escaped by the caller. For {"adder 5", "twice
        // 10"} there are the boxes obj-1 and obj-2, and one cord from the first outlet of obj-1 to
        // the first inlet of obj-2; the last box starts no cord.
        for (size_t i = 1; i <= texts.size(); ++i) {
            const std::string box = "\"obj-" + std::to_string(i) + "\"";
            const std::string next = "\"obj-" + std::to_string(i + 1) + "\"";
            boxes += (i > 1 ? ", " : "") + std::string(R"({"box": {"zubclass": "newobj", "id": )") +
                     box + R"(, "text": ")" + texts[i - 1] + "\"}}";
            if (i < texts.size())
                lines += (i > 1 ? ", " : "") + std::string(R"({"patchline": {"source": [)") + box +
                         R"(, 0], "destination": [)" + next + ", 0]}}";
        }
        // The same file name serves for each chain, so a second call writes over the file of the
        // first one, while the patcher that was opened from it stays open.
        write("chain.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes +
                                  R"(], "lines": [)" + lines + "]}}");
        return open("chain.zubpat");
    }

    // Looks the box up by its id at the moment of the call. Retyping, undo and a reload put a new
    // box in the place of the old one under the same id, so tests ask again after such steps
    // instead of keeping the pointer.
    static _jbox* box(_jpatcher* p, const char* name) {
        return jpatcher_getboxfromid(p, gensym(name));
    }
    // Gives null for a box whose object isn't a patcher, such as the placeholder left where a file
    // wasn't found. Tests use that to tell a loaded part from a missing one.
    static _jpatcher* inside(_jbox* box) {
        auto* const p = (_jpatcher*)jbox_get_object(box);
        return jpatcher_is_patcher(p) ? p : nullptr;
    }

    // What leaves the last box when the number enters the first one.
    static std::string answer(_jbox* first, _jbox* last, long number) {
        // A placeholder or a part without inlets and outlets can't be measured. The text makes the
        // comparison in the test fail with a readable reason, instead of a crash on a null port.
        if (!jbox_getinlet(first, 0) || !jbox_getoutlet(last, 0))
            return "no ports";
        receiver* const end = receiver_new("end");
        // An "int" object is borrowed for its outlet, so that the number enters the inlet as it
        // would through a cord. It belongs to no patcher and is freed below.
        void* const start = object_from_text("int");
        outlet* const from = outlet_nth(start, 0);
        outlet_add(jbox_getoutlet(last, 0), end);
        outlet_add(from, jbox_getinlet(first, 0));
        outlet_int(from, number);
        // The last box lives on after this call, so its outlet must let go of the receiver before
        // that is freed; otherwise the next number would go to freed memory. The borrowed outlet
        // needs no such step, as it goes with its own object.
        outlet_rm(jbox_getoutlet(last, 0), end);
        freeobject((object*)start);
        freeobject((object*)end);
        return heard();
    }

    std::vector<_jpatcher*> opened;
};

TEST_F(Abstraction, GetsItsArguments) {
    // One inside the other hands them on.
    write("twice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "inlet", "id": "obj-1"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "adder #1"}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "adder #1"}},
        {"box": {"zubclass": "outlet", "id": "obj-4"}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
                  {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}},
                  {"patchline": {"source": ["obj-3", 0], "destination": ["obj-4", 0]}}]}})");
    // The argument 10 reaches both adders inside "twice", so the chain adds 5 and then 10 two
    // times: 1 + 5 + 10 + 10 = 26. The second argument of the first box, "pitch", has no part in
    // the sum.
    _jpatcher* const p = open_chain({"adder 5 pitch", "twice 10"});
    ASSERT_TRUE(p);
    _jbox *const first = box(p, "obj-1"), *last = box(p, "obj-2");
    ASSERT_TRUE(inside(first));
    EXPECT_EQ(inside(first)->box, first);
    // A patcher with a file of its own in a box has the flag set, at whatever depth it lies, here
    // also two files down. The document that was opened itself has it clear.
    EXPECT_EQ(inside(first)->abstraction, 1);
    EXPECT_EQ(inside(box(inside(last), "obj-2"))->abstraction, 1);
    EXPECT_EQ(p->abstraction, 0);
    EXPECT_EQ(answer(first, last, 1), "end: int 26");

    // Typed again, it keeps its cords.
    object_method(last->textfield, "settext"_sym, "twice 100");
    // Entering the text replaces the box, so its pointer is fetched again below. The cord has to
    // be moved to the new box for the number to arrive: 1 + 5 + 100 + 100 = 206.
    jnewobj_enter((_jnewobj*)last);
    last = box(p, "obj-2");
    EXPECT_EQ(answer(first, last, 1), "end: int 206");
    EXPECT_EQ(cords_of(p), "obj-1:0-obj-2:0");

    // When its file changes, it is loaded again with them.
    std::string file = read("adder.zubpat");
    // Turns "+ #1" into "* #1" on disk; the copies that are already loaded go on adding until they
    // are told.
    write("adder.zubpat", file.replace(file.find("+ #1"), 1, "*"));
    _jpatcher* const around = inside(last);
    // Only the second adder in "twice" is read again. The others still add, so 1 + 5 = 6, 6 + 100
    // = 106 and 106 * 100 = 10600. The last factor shows that the new copy got the argument 100
    // from the patcher around it, while its saved text keeps "#1".
    object_method(box(around, "obj-3"), "pupdate"_sym, inside(box(around, "obj-3")));
    EXPECT_EQ(saved_box(box(around, "obj-3"), "text"), R"("adder #1")");
    EXPECT_EQ(answer(first, last, 1), "end: int 10600");
    EXPECT_EQ(posted(), "");
}

TEST_F(Abstraction, IsSavedWithItsPlaceholders) {
    _jpatcher* const p = open_chain({"adder 5 pitch"});
    ASSERT_TRUE(p);
    _jbox* const holder = box(p, "obj-1");
    EXPECT_EQ(saved_box(holder, "text"), R"("adder 5 pitch")");
    EXPECT_EQ(saved_box(holder, "patcher"), ""); // it has a file of its own
    _jpatcher* inner = inside(holder);
    ASSERT_TRUE(inner);
    // In the first turn the patcher is a copy whose placeholders were filled with 5 and "pitch";
    // in the second it was opened on its own, without arguments. Both must save the placeholders,
    // or one copy's arguments would become fixed for all later users of the file.
    for (const char* when : {"in its box", "as a document"}) {
        SCOPED_TRACE(when);
        EXPECT_EQ(saved_box(box(inner, "obj-1"), "comment"), R"("#2")");
        EXPECT_EQ(saved_box(box(inner, "obj-2"), "text"), R"("+ #1")");
        // Saves the copy over the file that it came from. The text "+ #1" has to be in there, and
        // "pitch", which is an argument of this one box, must not be.
        EXPECT_EQ(jpatcher_saveto(inner, nullptr, "adder.zubpat", id(), 0), 0);
        EXPECT_NE(read("adder.zubpat").find("\"+ #1\""), std::string::npos);
        EXPECT_EQ(read("adder.zubpat").find("pitch"), std::string::npos);
        // From here on "inner" is a patcher opened as a document. After the loop it is the one
        // from the second turn, read from a file that was saved twice.
        inner = open("adder.zubpat");
        ASSERT_TRUE(inner);
    }
    // What the user writes instead stays.
    for (_jpatcher* each : {inside(box(p, "obj-1")), inner}) { // its box was loaded again
        object_attr_setsym(box(each, "obj-1"), "comment"_sym, "volume"_sym);
        EXPECT_EQ(saved_box(box(each, "obj-1"), "comment"), R"("volume")");
    }
    EXPECT_EQ(saved_box(box(inner, "obj-4"), "hint"), R"("#2")");
    // An attribute that still has the value from its placeholder is saved as "#2"; one that was
    // set since is saved with its new value, here "new".
    object_attr_setsym(box(inner, "obj-4"), "hint"_sym, "new"_sym);
    EXPECT_EQ(saved_box(box(inner, "obj-4"), "hint"), R"("new")");
    // The file on disk still has "+ #1" after these saves, so a new copy takes its own argument: 1
    // + 7 = 8.
    _jbox* const again = box(open_chain({"adder 7"}), "obj-1");
    EXPECT_EQ(answer(again, again, 1), "end: int 8");
    EXPECT_EQ(posted(), "");
}

// Placeholders are kept for each attribute by itself: changing the place and the name of a box
// must not cost its hint the "#2". The rectangle has a placeholder within a list, where the first
// argument, 5, stands for the left edge.
TEST_F(Abstraction, IsSavedAsItWasChanged) {
    write("placed.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "varname": "#2", "hint": "#2",
                 "patching_rect": ["#1", 20, 50, 20]}}]}})");
    _jpatcher* const p = open_chain({"placed 5 pitch"});
    _jbox* const changed = box(inside(box(p, "obj-1")), "obj-1");
    EXPECT_EQ(saved_box(changed, "patching_rect"), R"(["#1",20,50,20])");
    EXPECT_EQ(saved_box(changed, "varname"), R"("#2")");
    // Just the left edge differs from what was loaded, 100 instead of 5. The rectangle is one
    // value though, so it is then saved in numbers as a whole and "#1" is gone from it.
    const _rect rect{100, 20, 50, 20};
    jbox_set_patching_rect(changed, &rect);
    jbox_set_varname(changed, "volume"_sym);
    EXPECT_EQ(saved_box(changed, "patching_rect"), "[100.0,20.0,50.0,20.0]");
    EXPECT_EQ(saved_box(changed, "varname"), R"("volume")");
    EXPECT_EQ(saved_box(changed, "hint"), R"("#2")");
}

// Its file has the settings that it had before.
TEST_F(Abstraction, KeepsSettingsThatArentSavedWhenItsBoxComesBack) {
    // The file sets a title, colours, a rectangle and flags. The edits below set some of them back
    // to plain values, add some that the file lacks, and leave others, such as "bgcolor", alone.
    // Reading the file again must not let its values win over any of the three kinds.
    write("staged.zubpat", R"({"patcher": {"fileversion": 1, "title": "Stage", "isolateaudio": 1,
        "showrootpatcherontab": 0,
        "bgcolor": [1.0, 0.0, 0.0, 1.0], "textcolor": [1.0, 0.0, 0.0, 1.0],
        "openrect": [10.0, 20.0, 300.0, 200.0], "toolbarexclusions": ["zoom"],
        "boxes": [{"box": {"zubclass": "testbox", "id": "obj-1"}}]}})");
    _jpatcher* const p = open_chain({"staged"});
    // Undo builds the box and its patcher anew, so this looks them up at each call.
    const auto staged = [=] { return inside(box(p, "obj-1")); };
    object_method(staged(), "allowmod"_sym);
    // The values are text, parsed into as many atoms as the attribute takes: four for "openrect",
    // one for "title", where the quotation marks hold an empty symbol. The empty title matters,
    // since a plain reload would bring "Stage" back.
    const struct {
        const char* name;
        const char* value;
    } edits[] = {{"title", "\"\""},        {"isolateaudio", "0"},
                 {"fontsize", "20."},      {"showrootpatcherontab", "1"},
                 {"openrect", "0 0 0 0"},  {"locked_bgcolor", "0. 1. 0. 1."},
                 {"color", "0. 1. 0. 1."}, {"textjustification", "2"}};
    for (const auto& [name, value] : edits) {
        long count = 0;
        atom* atoms = nullptr;
        // With no array given, the parser allocates one, which is freed at the end of each turn.
        atom_setparse(&count, &atoms, value);
        jpatchercontroller_setpatcherattr(staged()->controller, gensym(name), count, atoms);
        sysmem_freeptr(atoms);
    }
    // The whole saved text is compared, so a setting that got lost or came back from the file
    // shows up, whichever it is.
    const std::string edited = saved(staged());
    atom name;
    atom_setsym(&name, "obj-1"_sym);
    jpatchercontroller_removeobjects(p->controller, 1, &name);
    // Bringing the box back makes a new patcher, which has to get the edits that the deleted one
    // had, and has to count as unsaved still.
    jpatchercontroller_undo(p->controller);
    EXPECT_EQ(saved(staged()), edited);
    EXPECT_TRUE(jpatcher_getdirty(staged()));
}

// Its unsaved edits belong to the version that was there when they were made.
TEST_F(Abstraction, AsksBeforeItReplacesANewerFile) {
    _jpatcher* const p = open_chain({"adder 1"});
    const auto adder = [=] { return inside(box(p, "obj-1")); };
    object_method(adder(), "allowmod"_sym);
    atom title, name;
    atom_setsym(&title, "Adds"_sym);
    atom_setsym(&name, "obj-1"_sym);
    jpatchercontroller_setpatcherattr(adder()->controller, "title"_sym, 1, &title);
    // At this point the file on disk is the one that the edit was made on. The same question is
    // asked again after the file has changed, so this shows that the answer doesn't come from the
    // edit.
    ASSERT_FALSE(jpatcher_filediffers(adder()));
    write("adder.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    jpatchercontroller_removeobjects(p->controller, 1, &name);
    // The box comes back while the file holds an empty patcher. The edited contents win over it,
    // and the patcher remembers that the file is no longer the one it was read from, so saving can
    // ask first.
    jpatchercontroller_undo(p->controller);
    EXPECT_EQ(adder()->title, "Adds"_sym);
    EXPECT_TRUE(jpatcher_filediffers(adder()));

    // Its box shows something else for a while.
    write("hall.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "obj-1", "name": "adder.zubpat"}}]}})");
    // Grows by a line break in each turn, which leaves the patcher in it the same but makes the
    // file differ from the one that the turn opened.
    std::string newer = read("adder.zubpat");
    for (const auto& [attribute, value] :
         {std::pair("embed", long_atom(1)), {"name", symbol_atom("chain.zubpat")}}) {
        SCOPED_TRACE(attribute);
        _jpatcher* const hall = open("hall.zubpat");
        const auto shown = [=] { return inside(box(hall, "obj-1")); };
        object_method(shown(), "allowmod"_sym);
        jpatchercontroller_setpatcherattr(shown()->controller, "title"_sym, 1, &title);
        ASSERT_FALSE(jpatcher_filediffers(shown()));
        // Changing either attribute takes the edited patcher out of the box: "embed" keeps a copy
        // in the document, and "name" shows the chain that was written at the start of the test.
        // Undo must bring back the title and the knowledge of which version it was made on.
        jpatchercontroller_setattr(hall->controller, 1, &name, gensym(attribute), -1, 1, &value);
        write("adder.zubpat", newer += "\n");
        jpatchercontroller_undo(hall->controller);
        EXPECT_EQ(shown()->title, "Adds"_sym);
        EXPECT_TRUE(jpatcher_filediffers(shown()));
    }
}

TEST_F(Abstraction, MarksTheFileAroundItWhenUndoBringsACordBack) {
    // 'i' deletes the inlet in the part, 'b' the box before it, capitals undo that; 's' saves.
    for (const char* const steps : {"isI", "biBsI", "isbIB"}) {
        SCOPED_TRACE(steps);
        _jpatcher* const p = open_chain({"int", "adder 1"});
        _jpatcher* const adder = inside(box(p, "obj-2"));
        const std::string before = cords_of(p);
        object_method(adder, "allowmod"_sym);
        // The id "obj-1" names the inlet within the adder and the "int" box in the document, so
        // one atom serves both controllers.
        const atom first = symbol_atom("obj-1");
        for (const char* step = steps; *step; ++step) {
            // Bit 32 is what tells small letters from capitals in ASCII. Setting it makes 'I' and
            // 'i' choose the same controller; testing it below tells deletion from undo. The
            // letter 's' is small too, so it has to be handled before that test.
            void* const in = (*step | 32) == 'i' ? adder->controller : p->controller;
            if (*step == 's') {
                ASSERT_EQ(cords_of(p), "");
                ASSERT_EQ(jpatcher_saveto(p, nullptr, "chain.zubpat", id(), 0), 0);
                ASSERT_FALSE(jpatcher_getdirty(p));
            } else if (*step & 32) {
                jpatchercontroller_removeobjects(in, 1, &first);
            } else {
                jpatchercontroller_undo(in);
            }
        }
        EXPECT_EQ(cords_of(p), before);
        // The saved file has no cord. If the document counted as saved here, closing it would lose
        // the cord without a question.
        EXPECT_TRUE(jpatcher_getdirty(p));
    }
}

// An inlet has gone from its file: the next one has its number now, and isn't meant.
TEST_F(Abstraction, GetsCordsBackAtTheInletsThatTheyWereAt) {
    // Makes a file with one inlet for each letter, and uses the letter as its id. The place
    // follows the alphabet, 9 for each step, so "LMR" lies at 99, 108 and 153, and the inlets are
    // numbered from left to right in the order of the letters.
    const auto voice = [](const std::string& inlets) {
        std::string boxes;
        for (const char id : inlets)
            boxes += (boxes.empty() ? "" : ", ") +
                     std::string(R"({"box": {"zubclass": "inlet", "id": ")") + id +
                     R"(", "patching_rect": [)" + std::to_string(9 * (id - 'A')) + ", 9, 20, 20]}}";
        return R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes + "]}}";
    };
    // The cord from "t" ends at the middle inlet M, number 1, and the one from "s" at R, number 2.
    // When M goes, R becomes number 1, and the cord from "t" must not end there just because the
    // number fits.
    write("hall.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "t", "text": "int"}},
        {"box": {"zubclass": "newobj", "id": "s", "text": "int"}},
        {"box": {"zubclass": "newobj", "id": "v", "text": "voice"}}],
        "lines": [{"patchline": {"source": ["t", 0], "destination": ["v", 1]}},
                  {"patchline": {"source": ["s", 0], "destination": ["v", 2]}}]}})");
    const auto remove = [](_jpatcher* in, const char* id) {
        const atom name = symbol_atom(id);
        jpatchercontroller_removeobjects(in->controller, 1, &name);
    };
    // Adds a cord from "s" to the middle inlet. Undo has to take away this very cord, although by
    // then the inlet may be gone and the cord from "s" to R may have the number 1.
    const auto connect = [](_jpatcher* in, const char*) {
        jpatchercontroller_connectobjects(in->controller, box(in, "s"), 0, box(in, "v"), 1,
                                          nullptr);
    };
    // "undone" is what is there after undo while M is missing, and "back" what is there once it
    // has returned. With "XYZ" there are three inlets but none of the old ids, so nothing tells
    // which inlet was meant and the numbers decide: both cords are there at once.
    const struct {
        const char* name;
        std::function<void(_jpatcher*, const char*)> edit; // in the hall
        const char* box;
        const char* inlets; // in the newer file; null: the middle one is deleted in place
        const char *undone, *back;
    } cases[] = {
        {"delete the part", remove, "v", "LR", "s1", "t1 s2"},
        {"delete before it", remove, "t", "LR", "s1", "t1 s2"},
        {"delete before it, in place", remove, "t", nullptr, "s1", "t1 s2"},
        {"connect", connect, nullptr, "LR", "s1", "t1 s2"},
        {"connect, in place", connect, nullptr, nullptr, "s1", "t1 s2"},
        {"other ids", remove, "t", "XYZ", "t1 s2", "t1 s2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        write("voice.zubpat", voice("LMR"));
        _jpatcher* const p = open("hall.zubpat");
        // Lists the cords by inlet, each as its source and the number of the inlet: "t1 s2" is "t"
        // at inlet 1 and "s" at inlet 2.
        const auto cords = [p] {
            std::string found;
            for (int inlet = 0; inlet < 3; ++inlet)
                for (const char* const from : {"t", "s"})
                    if (jpatcher_getpatchline(p, box(p, from), 0, box(p, "v"), inlet))
                        found += (found.empty() ? "" : " ") + (from + std::to_string(inlet));
            return found;
        };
        const auto change = [&](const char* inlets) {
            write("voice.zubpat", voice(inlets));
            // In the case that deletes the part there is no box to tell at first; undo reads the
            // newer file itself when it brings the box back.
            if (box(p, "v"))
                object_method(inside(box(p, "v")), "filechanged"_sym);
        };
        ASSERT_EQ(cords(), "t1 s2");
        c.edit(p, c.box);
        if (c.inlets) {
            change(c.inlets);
        } else {
            object_method(inside(box(p, "v")), "allowmod"_sym);
            remove(inside(box(p, "v")), "M");
        }
        jpatchercontroller_undo(p->controller);
        // The cord from "s" has followed R from number 2 to 1. The one from "t" isn't lost: it is
        // kept aside until its inlet returns, which the next step checks.
        EXPECT_EQ(cords(), c.undone);
        if (c.inlets)
            change("LMR");
        else
            jpatchercontroller_undo(inside(box(p, "v"))->controller);
        EXPECT_EQ(cords(), c.back);
    }
    posted();
}

// A copy that was edited, or whose file has gone, goes on with the next one that it gets, also when
// the document is opened again.
TEST_F(Abstraction, IsNamedAnewAroundItsNextFile) {
    // The first column is the box as the document has it, the next the name that the part is saved
    // to, the last what the document must say then. A name with a space is put in quotation marks
    // so that it stays one word. Where an object has the name, the extension stays, or the text
    // would make that object when it is read again.
    const struct {
        const char *before, *saved, *after;
    } cases[] = {
        {R"("zubclass": "newobj", "text": "adder 3 0.25")", "left adder.zubpat",
         R"("text" : "\"left adder\" 3 0.25")"},
        {R"("zubclass": "newobj", "text": "adder 3")", "int.zubpat", // an object has that name
         R"("text" : "int.zubpat 3")"},
        {R"("zubclass": "newobj", "text": "adder 3")", "Route.zubpat", // in any case
         R"("text" : "Route.zubpat 3")"},
        {R"("zubclass": "bpatcher", "name": "adder.zubpat", "args": [3])", "left adder.zubpat",
         R"("name" : "left adder.zubpat")"},
    };
    const std::string file = read("adder.zubpat");
    // Two turns for each case: i / 2 picks the case, and the lowest bit of i tells whether the
    // copy is edited or loses its file.
    for (size_t i = 0; i < 2 * std::size(cases); ++i) {
        const auto& c = cases[i / 2];
        const bool edited = i % 2;
        SCOPED_TRACE(c.after);
        SCOPED_TRACE(edited);
        // Written again in each turn, since the turns without an edit remove it below.
        write("adder.zubpat", file);
        write("hall.zubpat",
              R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"id": "obj-1", )" +
                  std::string(c.before) + "}}]}}");
        _jpatcher* p = open("hall.zubpat");
        ASSERT_NE(p, nullptr);
        // Refers to "p" itself and not to a copy of the pointer, as "p" is replaced when the
        // document is opened again further down.
        const auto adder = [&] { return inside(box(p, "obj-1")); };
        if (edited) {
            object_method(adder(), "allowmod"_sym);
            atom title;
            atom_setsym(&title, "Adds"_sym);
            jpatchercontroller_setpatcherattr(adder()->controller, "title"_sym, 1, &title);
        } else {
            // While its own file is still there and nothing was edited, saving the part elsewhere
            // is just an export: the box stays with "adder.zubpat". The same step after the
            // removal makes it move to the new file.
            ASSERT_EQ(jpatcher_saveto(adder(), nullptr, "copy.zubpat", id(), 0), 0);
            EXPECT_EQ(adder()->filename, "adder.zubpat"_sym);
            std::filesystem::remove(folder / "adder.zubpat");
        }
        ASSERT_FALSE(jpatcher_getdirty(p));
        // The part is saved now, but the text of its box changed with the name, so the document
        // around it has become unsaved. It is saved next, and the new name has to be found in it
        // and lead to the file.
        ASSERT_EQ(jpatcher_saveto(adder(), nullptr, c.saved, id(), 0), 0);
        EXPECT_FALSE(jpatcher_getdirty(adder()));
        EXPECT_TRUE(jpatcher_getdirty(p));
        ASSERT_EQ(jpatcher_saveto(p, nullptr, "hall.zubpat", id(), 0), 0);
        EXPECT_NE(read("hall.zubpat").find(c.after), std::string::npos) << read("hall.zubpat");
        p = open("hall.zubpat");
        ASSERT_TRUE(adder());
        // The title shows which contents the next file got: with the edit in the edited turns,
        // without it in the others.
        EXPECT_EQ(adder()->title == "Adds"_sym, edited);
        EXPECT_EQ(adder()->filename, gensym(c.saved));
    }
}

// Paths that begin with the name lead on to the boxes in it, though both are there for a while.
TEST_F(Abstraction, KeepsItsGlobalNameWhenItIsReadAgain) {
    write("desk.zubpat", R"({"patcher": {"fileversion": 1, "globalpatchername": "desk", "boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "varname": "volume"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "p left",
                 "patcher": {"globalpatchername": "left", "boxes": []}}}]}})");
    write("hall.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "desk"}}]}})");
    write("bar.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "obj-1", "name": "desk.zubpat"}}]}})");
    for (const char* around : {"hall.zubpat", "bar.zubpat"}) {
        SCOPED_TRACE(around);
        _jpatcher* const p = open(around);
        const auto desk = [=] { return inside(box(p, "obj-1")); };
        ASSERT_TRUE(desk());
        // The box reads its file while the old patcher still has the global name. The new one must
        // end up with plain "desk", and the path must lead to the box in the new patcher, not to
        // one in the old.
        object_method(box(p, "obj-1"), "pupdate"_sym, box(p, "obj-1"), desk());
        ASSERT_TRUE(desk());
        EXPECT_STREQ(desk()->globalpatchername->name, "desk");
        EXPECT_STREQ(inside(box(desk(), "obj-2"))->globalpatchername->name, "left");
        EXPECT_EQ(jpatcher_resolvebox(p, "global::desk::volume"_sym, nullptr),
                  box(desk(), "obj-1"));
        // The second document uses the same global name, so the first has to go before it is
        // opened. It is taken off the list at once, or TearDown would free it again.
        object_free(p);
        opened.pop_back();
    }
}

// While its patcher has unsaved edits, no other file can be chosen in the inspector.
TEST_F(Abstraction, CanBeChosenAgainOnceItsEditsHaveGone) {
    write("hall.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "obj-1", "name": "adder.zubpat"}}]}})");
    write("other.zubpat", read("adder.zubpat"));
    _jpatcher* const p = open("hall.zubpat");
    _jbox* const holder = box(p, "obj-1");
    const auto disabled = [=] {
        return object_attr_getdisabled(holder, "name"_sym) &&
               object_attr_getdisabled(holder, "args"_sym);
    };
    _jpatcher* const adder = inside(holder);
    // The view is needed as the sender of the message below, by which the box learns that "dirty"
    // of its patcher has changed.
    void* const view = show(adder);
    object_method(adder, "allowmod"_sym);
    atom title, name;
    atom_setsym(&title, "Adds"_sym);
    atom_setsym(&name, "other.zubpat"_sym);
    jpatchercontroller_setpatcherattr(adder->controller, "title"_sym, 1, &title);
    object_method(holder, "notify"_sym, ps_, "attr_modified"_sym, view,
                  object_attr_get(adder, "dirty"_sym));
    EXPECT_TRUE(disabled());
    const atom self = object_atom(holder); // a file is dropped onto the box
    // The drop goes through the controller, so it works although the attribute is disabled for the
    // inspector, and it can be undone. The edited adder leaves the box with it, so both attributes
    // can be used again until undo brings the edits back.
    jpatchercontroller_setattr(p->controller, 1, &self, "name"_sym, -1, 1, &name);
    EXPECT_EQ(inside(holder)->filename, "other.zubpat"_sym);
    EXPECT_FALSE(object_attr_getdisabled(holder, "name"_sym));
    EXPECT_FALSE(object_attr_getdisabled(holder, "args"_sym));
    jpatchercontroller_undo(p->controller);
    EXPECT_EQ(inside(holder)->title, "Adds"_sym);
    EXPECT_TRUE(disabled());
}

// Inspectors stay open meanwhile.
TEST_F(Abstraction, TellsWhoShowsItsFileOfTheNextOne) {
    write("hall.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "obj-1", "name": "adder.zubpat"}}]}})");
    write("other.zubpat", read("adder.zubpat"));
    _jbox* const holder = box(open("hall.zubpat"), "obj-1");
    std::string names;
    // Gathers the name that the box has at each notice about "name". The message is compared
    // first, as the data is asked for its name only when it is an attribute.
    Listener inspector{[&](symbol* message, void* sender, void* data) {
        if (message == "attr_modified"_sym && object_method(data, "getname"_sym) == "name"_sym)
            names += object_attr_getsym(sender, "name"_sym)->name + std::string(" ");
    }};
    inspector.attach(holder);
    atom name;
    atom_setsym(&name, "other"_sym);
    // "other" is given without an extension, but listeners must see the name of the file that was
    // found.
    object_method_typed(holder, "replace"_sym, 1, &name, nullptr);
    EXPECT_EQ(names, "other.zubpat ");
    object_method(inside(holder), "allowmod"_sym);
    // Here nobody sets the attribute of the box: saving its patcher under another name changes it,
    // and that has to be told as well.
    ASSERT_EQ(jpatcher_saveto(inside(holder), nullptr, "next.zubpat", id(), 0), 0);
    EXPECT_EQ(names, "other.zubpat next.zubpat ");
}

// The box lies in a copy of another file, whose arguments aren't that file's.
TEST_F(Abstraction, KeepsThePlaceholdersAroundItsNextFile) {
    write("hall.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "adder #1 0.25 \"#2\""}}]}})");
    // The box gets 5 for "#1" and has nothing for "#2", which is shown as 0. The displayed text
    // has those values, while the saved text must go on with the placeholders and change just the
    // name in front of them.
    _jpatcher* const hall = inside(box(open_chain({"hall 5"}), "obj-1"));
    ASSERT_TRUE(hall);
    const auto adder = [=] { return inside(box(hall, "obj-1")); };
    object_method(adder(), "allowmod"_sym);
    ASSERT_EQ(jpatcher_saveto(adder(), nullptr, "left adder.zubpat", id(), 0), 0);
    const auto* const shown =
        (const char*)object_method(box(hall, "obj-1")->textfield, "getptr"_sym);
    EXPECT_STREQ(shown, "\"left adder\" 5 0.25 0");
    EXPECT_EQ(saved_box(box(hall, "obj-1"), "text"), R"("\"left adder\" #1 0.25 #2")");
    ASSERT_EQ(jpatcher_saveto(hall, nullptr, "hall.zubpat", id(), 0), 0);
    _jbox* const other = box(open_chain({"hall 100"}), "obj-1");
    EXPECT_EQ(inside(box(inside(other), "obj-1"))->filename, "left adder.zubpat"_sym);
    _jbox* const next = box(inside(other), "obj-1");
    // A copy with another argument proves that "#1" was saved and not 5: 1 + 100 = 101.
    EXPECT_EQ(answer(next, next, 1), "end: int 101");
}

// What lies in the file around it stays there, whatever else it is saved to.
TEST_F(Abstraction, KeepsSubpatchersThatAreSavedElsewhere) {
    write("outer.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"id": "obj-1",
        "zubclass": "newobj", "text": "p verse", "patcher": {"boxes": []}}}]}})");
    _jpatcher* const p = open_chain({"outer"});
    _jpatcher* const outer = inside(box(p, "obj-1"));
    object_method(outer, "allowmod"_sym);
    _jpatcher* const verse = inside(box(outer, "obj-1"));
    ASSERT_EQ(jpatcher_saveto(verse, nullptr, "copy.zubpat", id(), 0), 0);
    // A subpatcher that is kept within the file around it has no folder of its own. Taking one
    // over from the export would make it look like a part with a separate file.
    EXPECT_EQ(verse->path, 0);
}

// The file around it says by numbers where its cords end.
TEST_F(Abstraction, LeavesTheFileAroundItUnsavedWhenItsInletsMove) {
    _jpatcher* const p = open_chain({"int", "adder 1"});
    // The selection of each command is one box, named by its id.
    const auto edit = [=](const char* message, const char* id) {
        atom name;
        atom_setsym(&name, gensym(id));
        ((jpatchercontroller*)p->controller)->endtime = -1000;
        object_method_typed(p->controller, gensym(message), 1, &name, nullptr);
    };
    ASSERT_FALSE(jpatcher_getdirty(p));
    edit("encapsulate", "obj-2");
    // The new box around obj-2 has an id that the test doesn't know, so it is found by asking
    // which box can be taken apart. The loop ends right after the command, because that changes
    // the list it walks through.
    for (const linklistelem* e = p->boxes->head; e; e = e->next)
        if (jpatchercontroller_candeencapsulate(p->controller, e->thing)) {
            edit("deencapsulate", jbox_get_id(e->thing)->name);
            break;
        }
    // One step for each of the two commands. The cord has gone into the new box and out again on
    // the way, and the document must still count as saved, since it is again what its file says.
    for (int i = 0; i < 2; ++i)
        jpatchercontroller_undo(p->controller);
    EXPECT_EQ(cords_of(p), "obj-1:0-obj-2:0");
    EXPECT_FALSE(jpatcher_getdirty(p));

    // An edit to undo later. Undoing it would lead back to the saved state, if nothing else had
    // happened in between.
    edit("hide", "obj-1");
    write("adder.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "inlet", "id": "new", "patching_rect": [10, 10, 20, 20]}},
        {"box": {"zubclass": "inlet", "id": "obj-1", "patching_rect": [90, 10, 20, 20]}}]}})");
    // The new inlet lies at 10 and the old one at 90, so the old one goes from number 0 to number
    // 1 and the cord follows it. The document's file still says 0, which now means the new inlet.
    // For that reason it has to stay unsaved after the undo.
    object_method(inside(box(p, "obj-2")), "filechanged"_sym);
    ASSERT_EQ(cords_of(p), "obj-1:0-obj-2:1");
    jpatchercontroller_undo(p->controller);
    EXPECT_TRUE(jpatcher_getdirty(p));
}

// Files of one archive have one time, and may be of one size.
TEST_F(Abstraction, StaysWhileItsOwnFileIsDamaged) {
    const std::string whole = R"({"patcher": {"boxes": [{"box": {"zubclass": "testbox"}}]}})";
    // Gives both files the same time, and the callers pass texts of one length. Neither size nor
    // time can then tell the files from each other.
    const auto write_both = [&](const std::string& first, const std::string& second) {
        write("first.zubpat", first);
        write("second.zubpat", second);
        std::filesystem::last_write_time(folder / "second.zubpat",
                                         std::filesystem::last_write_time(folder / "first.zubpat"));
    };
    write_both(whole, whole);
    _jpatcher* const p = open_chain({"first", "second"});
    ASSERT_TRUE(p);
    // The second file is now as long as before but holds only spaces. A reload must not take the
    // contents of the first file for it, and must keep the old patcher, with its one box, when
    // reading fails.
    write_both(whole, std::string(whole.size(), ' '));
    for (const char* const id : {"obj-1", "obj-2"}) {
        object_method(inside(box(p, id)), "filechanged"_sym);
        ASSERT_TRUE(inside(box(p, id))) << id;
        EXPECT_EQ(inside(box(p, id))->boxes->count, 1) << id;
    }
    posted();
}

TEST_F(Abstraction, StaysAPlaceholderInsideItself) {
    write("self.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "self 1", "numinlets": 2}}]}})");
    // The second turn reads what the first one saved, so the placeholder must keep its text and
    // its two inlets through a save for the messages and values to come out the same.
    for (int i = 0; i < 2; ++i) {
        _jpatcher* const p = open("self.zubpat");
        ASSERT_TRUE(p);
        const std::string lines = posted();
        EXPECT_NE(lines.find("patcher attempting to load itself: self.zubpat"), std::string::npos);
        EXPECT_NE(lines.find("self: No such object"), std::string::npos);
        _jbox* const itself = box(p, "obj-1");
        EXPECT_EQ(itself->bogus, 1);
        EXPECT_EQ(saved_box(itself, "text"), R"("self 1")");
        EXPECT_EQ(saved_box(itself, "numinlets"), "2");
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "self.zubpat", id(), 0), 0);
    }
}

// Too little of the stack is left for ten patchers in each other.
__attribute__((noinline)) static void deep_in_the_stack(const std::function<void()>& work) {
    // The stack grows downwards, so the distance from this frame to its base is what is left.
    // Taking up everything but 560 KiB makes the limit come after a few patchers, whatever the
    // size of the stack. The write through a volatile pointer keeps the space from being optimized
    // away, and it is given back on return.
    const long room = (char*)__builtin_frame_address(0) - (char*)systhread_getstackbase();
    volatile char* const used = (char*)alloca(room - (560 << 10));
    *used = 0;
    work();
}

TEST_F(Abstraction, StaysAPlaceholderWhereTheStackEnds) {
    // Each file holds a box for the next one, from deep0 to deep9. The outermost must still open:
    // the load stops at some depth with a placeholder and a message instead of running out of
    // stack.
    for (int i = 0; i < 10; ++i)
        write("deep" + std::to_string(i) + ".zubpat",
              R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"zubclass": "newobj",
              "id": "obj-1", "text": "deep)" +
                  std::to_string(i + 1) + "\"}}]}}");
    _jpatcher* p = nullptr;
    deep_in_the_stack([&] { p = open("deep0.zubpat"); });
    ASSERT_TRUE(p);
    EXPECT_NE(posted().find(".zubpat: patchers are nested too deep\n"), std::string::npos);
}

TEST_F(Abstraction, LoadsAHundredTimes) {
    std::vector<std::string> texts;
    for (int i = 1; i <= 100; ++i)
        texts.push_back("adder " + std::to_string(i));
    banged();
    _jpatcher* const p = open_chain(texts);
    ASSERT_TRUE(p);
    std::string all = banged();
    long bangs = 0;
    // Counts how often the testbox in the adder got its loadbang. The search goes on one character
    // after each hit, so it can't find the same one twice.
    for (size_t at = 0; (at = all.find("loadbang obj-4", at)) != std::string::npos; ++at)
        ++bangs;
    EXPECT_EQ(bangs, 100);
    // The arguments add up along the chain: 1 + 2 + ... + 100 = 5050.
    EXPECT_EQ(answer(box(p, "obj-1"), box(p, "obj-100"), 0), "end: int 5050");
    EXPECT_EQ(posted(), "");
}

// Else its box would be empty when the patcher is opened again, and nobody had said so. It may be
// found by its whole name.
TEST_F(Abstraction, IsNamedWhenItStaysBehind) {
    write("far/far.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("parts/adder.zubpat", read("adder.zubpat"));
    _jpatcher* const p =
        open_chain({"adder 1", "p", "adder 2", folder.string() + "/far/far.zubpat"});
    ASSERT_TRUE(p);
    ASSERT_TRUE(inside(box(p, "obj-4")));
    posted(); // not all of them have ports for the cords
    const struct {
        const char* to;
        bool warned;
    } cases[] = {{"", false}, {"songs", true}, {"parts", false}, {"songs", true}};
    // Saving beside the adder, or into "parts", where a copy of it lies, needs no warning. In
    // "songs" there is none. That folder comes twice, to show that the warning isn't given just
    // once.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.to);
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "song.zubpat", id(c.to), 0), 0);
        const std::string lines = posted(); // the patcher has no window
        EXPECT_EQ(lines.find("adder.zubpat") != lines.npos, c.warned) << lines;
        EXPECT_EQ(lines.empty(), !c.warned) << lines;
    }
}

// The single files of the search path hold it then.
TEST_F(Abstraction, IsFoundWhenItStaysBehind) {
    // The cache holds the single files that are found by name, so it has to exist before the
    // patcher is saved to a folder without the adder.
    if (!path_getcache())
        path_buildcache();
    write("parts/adder.zubpat", read("adder.zubpat"));
    write("others/adder.zubpat", "{}");
    _jpatcher* const p = open_chain({"adder 1", "p"});
    ASSERT_TRUE(p);
    posted();
    const struct {
        const char *to, *warning;
    } cases[] = {{"songs", ""}, {"parts", ""}, {"others", "adder.zubpat: another file"}};
    // "songs" has no adder, but the name still leads to the right one. "parts" has the same
    // contents. In "others" a different file has the name and would be found first, so that case
    // is told.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.to);
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "song.zubpat", id(c.to), 0), 0);
        const std::string said = posted();
        // With a warning, just its beginning is compared. Without one the whole text is, so that
        // nothing at all may have been said.
        EXPECT_EQ(said.substr(0, *c.warning ? strlen(c.warning) : said.npos), c.warning);
    }
    // Opened from "songs", where no adder lies beside it, the document still finds its part.
    auto* const again = (_jpatcher*)fileload("song.zubpat", id("songs"));
    ASSERT_TRUE(again);
    opened.push_back(again);
    EXPECT_TRUE(inside(box(again, "obj-1")));
    EXPECT_EQ(posted(), "");
}

TEST_F(Abstraction, IsThereAgainOnceItsFileHasComeBack) {
    _jpatcher* const p = open_chain({"lost 5", "adder 1", "p"});
    ASSERT_TRUE(p);
    posted();
    boxes_lookforfiles(p);
    EXPECT_EQ(posted(), ""); // it isn't looked for aloud
    EXPECT_TRUE(box(p, "obj-1")->bogus);
    const _jbox* const other = box(p, "obj-2");
    write("lost.zubpat", read("adder.zubpat"));
    const _jbox* const typed = box(p, "obj-3");
    // While a box is held, as when somebody types into one, the patcher's boxes aren't replaced,
    // though the file is there by now. The look after the release has to find it.
    parts_hold(typed, true);
    boxes_lookforfiles(p);
    EXPECT_TRUE(box(p, "obj-1")->bogus);
    parts_hold(typed, false);
    boxes_lookforfiles(p);
    ASSERT_TRUE(inside(box(p, "obj-1")));
    // Just the box whose file was missing is made anew; the pointer of its neighbour stays the
    // same. The cord between them is kept: 1 + 5 + 1 = 7. The document isn't changed by that, as
    // its text is what it was.
    EXPECT_EQ(box(p, "obj-2"), other);
    EXPECT_EQ(answer(box(p, "obj-1"), box(p, "obj-2"), 1), "end: int 7"); // by its cord
    EXPECT_FALSE(jpatcher_getdirty(p));
    EXPECT_EQ(posted(), "");
}

TEST_F(Abstraction, IsTriedOnceWhileItsFileIsDamaged) {
    _jpatcher* const p = open_chain({"broken 5", "adder 1", "p"});
    ASSERT_TRUE(p);
    write("broken.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [{"box)");
    // The file has appeared but breaks off in the middle, so the box is tried and stays a
    // placeholder.
    boxes_lookforfiles(p);
    const _jbox* const tried = box(p, "obj-1");
    ASSERT_TRUE(tried->bogus);
    posted();
    boxes_lookforfiles(p);
    // The same pointer and the silence show that the second look left the damaged file alone. A
    // new version of the file ends that, as the last look shows.
    EXPECT_EQ(box(p, "obj-1"), tried);
    EXPECT_EQ(posted(), "");
    write("broken.zubpat", read("adder.zubpat")); // somebody has mended it
    boxes_lookforfiles(p);
    EXPECT_TRUE(inside(box(p, "obj-1")));
    EXPECT_EQ(posted(), "");
}

// Files that the author of a patcher named.
TEST_F(Abstraction, IsListedWhenThePatcherNamesIt) {
    write("needs.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [], "dependencies": [
        {"name": "adder.zubpat", "type": "JSON"}, {"name": "lost.wav", "type": "WAVE"}]}})");
    _jpatcher* const p = open("needs.zubpat");
    ASSERT_TRUE(p);
    const std::string text = saved(p);
    // The list has to end right after the adder: "lost.wav" isn't found, so it is left out.
    const size_t at = text.find(R"("dependency_cache":[{"name":"adder.zubpat","bootpath":")");
    ASSERT_NE(at, std::string::npos) << text;
    EXPECT_NE(text.find(R"(/adder.zubpat","type":"JSON"}])", at), std::string::npos) << text;
    p->savepath = id(); // as while a device is built there
    EXPECT_NE(saved(p).find(R"("patcherrelativepath":"./adder.zubpat")"), std::string::npos);
    p->savepath = 0;
}

TEST_F(Abstraction, ComesFromOldTextFilesToo) {
    // The connections count the boxes backwards from the one made last: 2 is the inlet, 1 the "+"
    // and 0 the outlet. In these files "$1" stands for the first argument.
    const std::string begin = "#N vpatcher 10 10 200 200;\n#P inlet 5 5 15 0;\n"
                              "#P newex 5 50 50 196617 + $1;\n#P outlet 5 90 15 0;\n"
                              "#P connect 2 0 1 0;\n#P connect 1 0 0 0;\n";
    write("old.pat", begin + "#P pop;\n");
    _jpatcher* p = open("old.pat");
    ASSERT_TRUE(p);
    EXPECT_STREQ(p->displayname->name, "old.pat"); // to be saved in another format
    EXPECT_EQ(boxes_of(p), "obj-3 obj-2 obj-1");
    p = open_chain({"old 3", "old 4"});
    ASSERT_TRUE(p);
    // 1 + 3 + 4 = 8, so each copy got its own argument.
    EXPECT_EQ(answer(box(p, "obj-1"), box(p, "obj-2"), 1), "end: int 8");
    EXPECT_EQ(posted(), "");

    // Damaged ones take and leave nothing that isn't theirs.
    write("cut.pat", begin + "#N vpatcher 1 1 9 9;\n");
    write("long.pat", begin + "#P pop;\n#P pop;\n");
    write("number.pat", "#N int 5;\n");
    EXPECT_EQ(open("cut.pat"), nullptr);
    EXPECT_EQ(posted(), "error parsing patcher file cut.pat");
    // While a file is read, "#P" stands for the patcher that is being filled. If a failed load
    // left it set, the boxes of the next file would go into the wrong patcher.
    EXPECT_EQ("#P"_sym->thing, nullptr);
    object_free(fileload("number.pat", id()));
    // The surplus "#P pop" of the first part must not close the document that is being loaded
    // around it, and the failure of the second must not keep the third from loading. So all three
    // boxes are there, the middle one as a placeholder.
    p = open_chain({"long 1", "cut", "adder 1"});
    ASSERT_TRUE(p);
    EXPECT_EQ(boxes_of(p), "obj-3 obj-2 obj-1");
    EXPECT_NE(inside(box(p, "obj-1")), p);
    EXPECT_EQ(box(p, "obj-2")->bogus, 1);
    EXPECT_TRUE(inside(box(p, "obj-3")));
    posted();

    // The same messages in the binary form.
    const auto write_binary = [&](const char* name, std::string text) {
        char* characters = text.data();
        binbuf* const messages = binbuf_new();
        EXPECT_EQ(binbuf_text(messages, &characters, (long)text.size()), 0);
        EXPECT_EQ(binbuf_write(messages, name, id(), 1), 0);
        object_free(messages);
    };
    write_binary("whole.zbb", "zub v2;\n" + begin + "#P pop;\n");
    write_binary("half.zbb", "zub v2;\n" + begin + "#N vpatcher 1 1 9 9;\n");
    p = open("whole.zbb");
    ASSERT_TRUE(p);
    EXPECT_EQ(boxes_of(p), "obj-3 obj-2 obj-1");
    posted();
    EXPECT_EQ(open("half.zbb"), nullptr);
    EXPECT_NE(posted().find("error parsing patcher file half.zbb"), std::string::npos);
    EXPECT_EQ("#P"_sym->thing, nullptr);
}

// The text lies beside the document, where files are looked for first.
TEST_F(Abstraction, IsShownInItsBoxDespiteATextOfItsName) {
    if (!path_getcache())
        path_buildcache();
    write("parts/verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("verse.txt", "just a text");
    write("desk.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "obj-1", "name": "verse"}}]}})");
    // The patcher lies only on the search path, while the text is in the document's folder. A
    // search for "verse" that took the first file of any kind would end at the text and leave the
    // box empty. The path is removed at the end, so that it doesn't stay for other tests.
    path_build(&s_pathlist_search, id("parts"), 0);
    _jpatcher* const p = open("desk.zubpat");
    ASSERT_TRUE(p);
    long index = 0;
    EXPECT_TRUE(object_subpatcher(jbox_get_object(box(p, "obj-1")), &index, nullptr)) << posted();
    path_removepath(id("parts"));
}

// On a stage, somebody edits a part of which copies are playing.
TEST_F(Abstraction, GoesOnInItsBoxesWhenItsFileChanges) {
    itm_initclass();
    load_shippedboxes();
    const auto write_voice = [&](const char* text) {
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "toggle", "id": "obj-1"}},
            {"box": {"zubclass": "newobj", "id": "obj-2", "text": ")" +
                                  std::string(text) + R"("}}]}})");
    };
    write_voice("metro 250");
    _jpatcher* const p = open_chain({"voice"});
    ASSERT_TRUE(p);
    new_box(p, R"({"id": "obj-2", "name": "voice.zubpat"})", "bpatcher");
    // Asks for the patcher by way of the object, which works for the text box and the "bpatcher"
    // alike.
    const auto voice = [&](const char* id) {
        long index = 0;
        return (_jpatcher*)object_subpatcher(jbox_get_object(box(p, id)), &index, nullptr);
    };
    for (const char* id : {"obj-1", "obj-2"}) {
        ASSERT_TRUE(voice(id)) << id;
        // Puts both copies into a state that the file doesn't have: the toggle is on and the metro
        // runs.
        object_method_parse(box(voice(id), "obj-1"), "set"_sym, "1", nullptr);
        object_method_long(jbox_get_object(box(voice(id), "obj-2")), "int"_sym, 1, nullptr);
    }
    write("voice.zubpat", R"({"patcher": {"boxes": [)"); // by a program that goes on writing
    for (const char* id : {"obj-1", "obj-2"}) {
        // The file is incomplete, so the copies that are playing must stay.
        object_method(voice(id), "filechanged"_sym);
        ASSERT_TRUE(voice(id)) << id;
    }
    posted();
    write_voice("metro 500");
    for (const char* id : {"obj-1", "obj-2"}) {
        SCOPED_TRACE(id);
        object_method(voice(id), "filechanged"_sym);
        long count = 0;
        atom* value = nullptr;
        // The toggle's value was never in the file, so it must have been carried over from the old
        // copy.
        object_getvalueof(box(voice(id), "obj-1"), &count, &value);
        EXPECT_EQ(atom_getlong(value), 1);
        sysmem_freeptr(value);
        const Owned<_dictionary> metro(new_record());
        object_method(jbox_get_object(box(voice(id), "obj-2")), "appendprogress"_sym, metro.get());
        // An entry for the next time shows that the metro runs on in the new copy. Its interval
        // must be the 500 of the new file, not the 250 that was carried along with its progress.
        EXPECT_TRUE(dictionary_hasentry(metro.get(), "nexttime"_sym));
        atom* interval = nullptr;
        ASSERT_EQ(dictionary_getatoms(metro.get(), "interval"_sym, &count, &interval), 0);
        EXPECT_EQ(atom_getlong(interval), 500);
    }
}

// They are those of the part's own file.
TEST_F(Abstraction, KeepsUnsavedEditsOfItsPartsWhenTheirArgumentsChange) {
    const auto write_voice = [&](const char* part) {
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "part", "text": ")" +
                                  std::string(part) + "\"}}]}}");
    };
    write_voice("adder #1");
    _jpatcher* const p = open_chain({"int"});
    ASSERT_TRUE(p);
    _jbox* const shown =
        new_box(p, R"({"id": "shown", "name": "voice.zubpat", "args": [5]})", "bpatcher");
    const auto voice = [&] { return jpatcher_subpatcherfrombox_withindex(shown, 0); };
    const auto part = [&] { return box((_jpatcher*)voice(), "part"); };
    ASSERT_TRUE(voice() && part() && inside(part()));
    // The edit is made two files down: the box "edit" lies in the adder, which lies in the voice.
    // Reading the voice again must not read the adder afresh from its file.
    object_method(inside(part()), "allowmod"_sym);
    new_box(inside(part()), R"({"id": "edit"})");
    jpatcher_set_dirty(inside(part()), 1);
    // The first change gives the voice the argument 7, which reaches the adder through "#1": 1 + 7
    // = 8. The second writes 9 into the voice itself: 1 + 9 = 10. In both the edited adder stays
    // and gets its new argument.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"end: int 8", [&] { object_attr_setlong(shown, "args"_sym, 7); }},
        {"end: int 10",
         [&] {
             write_voice("adder 9");
             object_method(voice(), "filechanged"_sym);
         }},
    };
    for (const auto& [sum, change] : changes) {
        change();
        ASSERT_TRUE(voice() && part() && inside(part())) << sum;
        EXPECT_TRUE(box(inside(part()), "edit")) << sum;
        EXPECT_TRUE(jpatcher_getdirty(inside(part()))) << sum;
        EXPECT_EQ(answer(part(), part(), 1), sum);
    }
    write("twice.zubpat", read("adder.zubpat"));
    write_voice("twice");
    // In the first turn the voice names another file for the part; in the second its file has no
    // box there at all. Neither may throw the unsaved edits away. The file without the box is
    // written at the end of each turn, for the next reload.
    for (const char* const without : {"another file", "no box"}) {
        object_method(voice(), "filechanged"_sym);
        ASSERT_TRUE(voice() && part() && inside(part())) << without;
        EXPECT_TRUE(box(inside(part()), "edit")) << without;
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    }
    // Once nothing is unsaved, the voice follows its file, and the part goes.
    jpatcher_marksaved(inside(part()));
    object_method(voice(), "filechanged"_sym);
    EXPECT_FALSE(part());
}

// Whoever types into its box, or into one inside it, goes on there.
TEST_F(Abstraction, WaitsForItsNewFileWhileSomebodyTypes) {
    const auto write_voice = [&](const std::string& id) {
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "i", "text": "int"}},
            {"box": {"zubclass": "testbox", "id": ")" +
                                  id + "\"}}]}}");
    };
    // Typing goes on either in the box of the part or in a box within it, once with the text
    // untouched and once with new characters. Characters are typed only into the outer box.
    for (const bool within : {false, true})
        for (const char* const typed : {"", "voi"}) {
            SCOPED_TRACE(typed);
            write_voice("old");
            _jpatcher* const p = open_chain({"voice 1"});
            ASSERT_TRUE(p);
            void* const view = show(p);
            const auto part = [p] { return inside(box(p, "obj-1")); };
            ASSERT_TRUE(part() && box(part(), "old"));
            _jbox* const edited = within ? box(part(), "i") : box(p, "obj-1");
            // An edit view at the text field is what marks the box as being typed into. Taking it
            // away further down ends that.
            object_method(edited->textfield, "seteditview"_sym, view);
            auto* const controller = (jpatchercontroller*)jpatcher_get_controller(edited->patcher);
            if (*typed && !within) { // else it is an edit of the part, which keeps it
                jpatchercontroller_beginentertext(controller, edited);
                type_text(controller, edited, typed);
            }
            write_voice("new");
            object_method(part(), "filechanged"_sym);
            // The same box must still be there with the text typed so far; a new one would take
            // the field away under the user's hands.
            ASSERT_EQ(within ? box(part(), "i") : box(p, "obj-1"), edited);
            EXPECT_STREQ((const char*)object_method(edited->textfield, "getptr"_sym),
                         within   ? "int"
                         : *typed ? typed
                                  : "voice 1");
            EXPECT_TRUE(box(part(), "old"));
            object_method(edited->textfield, "seteditview"_sym, nullptr);
            if (*typed && !within)
                jpatchercontroller_entertext(controller, edited, 0, "voice 1");
            // The reload was put off and not dropped: it runs from the queue once the typing has
            // ended, and brings the new contents.
            sched_dequeue();
            ASSERT_TRUE(part());
            EXPECT_TRUE(box(part(), "new"));
        }
}

// An object that writes messages to itself, as "menubar" does.
namespace {
// The header has to come first, since the kernel uses the memory as an object. The lines are held
// by a pointer because the memory comes from object_alloc, which runs no C++ constructors; the
// class makes and deletes the vector itself.
struct diary {
    object header;
    void* obex;
    std::vector<std::vector<atom>>* lines;
};
zubclass* s_diary;
} // namespace

static void make_diaries() {
    // The class stays registered for the whole run, so it is made once.
    if (s_diary)
        return;
    s_diary = class_new(
        "diary",
        (method) +
            [] {
                // Besides making the vector, this sets "#X" to the new object. The saved messages
                // that begin with "#X" thus reach the diary that was made last, which is the one
                // made by the "#N" message before them.
                auto* const x = (diary*)object_alloc(s_diary);
                x->lines = new std::vector<std::vector<atom>>;
                "#X"_sym->thing = &x->header;
                return x;
            },
        (method) + [](diary* x) { delete x->lines; }, sizeof(diary), nullptr, ATYPE_NOTHING);
    class_obexoffset_set(s_diary, offsetof(diary, obex));
    class_addmethod(
        s_diary,
        (method) + [](diary* x, symbol*, long count,
                      atom* atoms) { x->lines->emplace_back(atoms, atoms + count); },
        "write", ATYPE_GIMME, 0);
    class_addmethod(
        s_diary,
        (method) +
            [](diary* x, binbuf* messages) {
                // Writes the object as messages that rebuild it: "#N diary" makes one, then "#X
                // write ..." repeats each line in its order.
                std::vector<atom> line = {symbol_atom("#N"), symbol_atom("diary")};
                binbuf_insert(messages, nullptr, 2, line.data());
                for (const std::vector<atom>& each : *x->lines) {
                    line = {symbol_atom("#X"), symbol_atom("write")};
                    line.insert(line.end(), each.begin(), each.end());
                    binbuf_insert(messages, nullptr, (long)line.size(), line.data());
                }
            },
        "save", ATYPE_CANT, 0);
    class_register("box"_sym, s_diary);
}

TEST_F(Abstraction, KeepsPlaceholdersInWhatItsObjectsWriteDown) {
    make_diaries();
    // The second line has a placeholder within a word, and the third a dollar sign with a
    // backslash, which is meant as a character and not as an argument.
    write("told.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "d", "text": "diary", "save": ["#N", "diary", ";",
            "#X", "write", "to", "#1", ";", "#X", "write", "$2-x", 3, ";",
            "#X", "write", "for", "\\$20", ";"]}}]}})");
    const auto lines = [](_jpatcher* p) {
        std::string all;
        for (const std::vector<atom>& each :
             *((const diary*)jbox_get_object(box(inside(box(p, "obj-1")), "d")))->lines)
            all += describe(each) + "; ";
        return all;
    };
    _jpatcher* p = open_chain({"told 5 you"});
    ASSERT_TRUE(p && inside(box(p, "obj-1")));
    // In these descriptions "s" precedes a symbol and "l" a whole number. With 5 and "you" the
    // lines are "to 5", "you-x 3" and "for $20".
    EXPECT_EQ(lines(p), "sto l5; syou-x l3; sfor s$20; ");
    object_method_parse(jbox_get_object(box(inside(box(p, "obj-1")), "d")), "write"_sym, "more",
                        nullptr);
    // The saved lines must have their placeholders again, along with the new line "more". The next
    // copy shows it: 7 and "me" take the places of 5 and "you", and "$20" is still text.
    ASSERT_EQ(jpatcher_saveto(inside(box(p, "obj-1")), nullptr, "told.zubpat", id(), 0), 0);
    EXPECT_EQ(posted(), "");
    long chain = 0;
    EXPECT_FALSE(lookupsym("#X write for $20", &chain)); // symbols stay for good
    p = open_chain({"told 7 me"});
    EXPECT_EQ(lines(p), "sto l7; sme-x l3; sfor s$20; smore; ");
    EXPECT_EQ(posted(), "");
}

TEST_F(Abstraction, KeepsUnsavedEditsFromOtherFilesInItsBox) {
    const auto write_voice = [&](const char* part) {
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "bpatcher", "id": "part", "name": ")" +
                                  std::string(part) + "\"}}]}}");
    };
    write("twice.zubpat", read("adder.zubpat"));
    write_voice("adder.zubpat");
    _jbox* const shown =
        new_box(open_chain({"int"}), R"({"id": "shown", "name": "voice.zubpat"})", "bpatcher");
    const auto in = [](_jbox* x) {
        return x ? (_jpatcher*)jpatcher_subpatcherfrombox_withindex(x, 0) : nullptr;
    };
    const auto part = [&] { return in(box(in(shown), "part")); };
    ASSERT_TRUE(part());
    object_method(part(), "allowmod"_sym);
    new_box(part(), R"({"id": "edit"})");
    jpatcher_set_dirty(part(), 1);
    write_voice("twice.zubpat");
    object_method(in(shown), "filechanged"_sym);
    // The new file of the voice names "twice.zubpat" for this box, but the unsaved edits keep the
    // adder there.
    ASSERT_TRUE(part());
    EXPECT_EQ(part()->filename, "adder.zubpat"_sym);
    EXPECT_TRUE(box(part(), "edit"));
    // Choosing a file for the box itself is a decision of the user, so here the other file comes
    // in and the edits go.
    object_attr_setsym(box(in(shown), "part"), "name"_sym, "twice.zubpat"_sym);
    ASSERT_TRUE(part());
    EXPECT_EQ(part()->filename, "twice.zubpat"_sym);
    EXPECT_FALSE(box(part(), "edit"));
}

// What it sets around it follows the new file, as it did when the patcher was opened.
TEST_F(Abstraction, SendsItsFirstMessagesOutOfItsBoxWhenItsFileChanges) {
    load_shippedboxes();
    const auto write_voice = [&](const char* number) {
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "obj-1", "text": "loadmess )" +
                                  std::string(number) + R"("}},
            {"box": {"zubclass": "outlet", "id": "obj-2"}}],
            "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}}]}})");
    };
    write_voice("5");
    _jpatcher* const p = open_chain({"voice", "int"});
    ASSERT_TRUE(p);
    receiver* const end = receiver_new("end");
    // The receiver listens behind the "int", so it hears what has left the part, crossed the cord
    // and passed the next box.
    outlet* const from = outlet_nth(jbox_get_object(box(p, "obj-2")), 0);
    outlet_add(from, end);
    heard();
    write_voice("6");
    object_method(inside(box(p, "obj-1")), "filechanged"_sym);
    // The message must come out once and with the new number. That needs the cord to be on the new
    // copy before its first messages are sent.
    EXPECT_EQ(heard(), "end: int 6");
    outlet_rm(from, end);
    object_free(end);
}

TEST_F(Abstraction, ShowsWhatItsNewFileSetsInsideWhenThatChanges) {
    load_shippedboxes();
    // Each class is paired with the message that changes its contents. The boxes have their class
    // names as ids, and the "loadmess" in front of each has "to " and that name.
    const std::pair<std::string, std::string> all[] = {
        {"message", "set"}, {"comment", "set"}, {"umenu", "append"}};
    const auto write_voice = [&](const std::string& text) {
        std::string boxes, cords;
        for (const auto& [name, message] : all) {
            boxes += (boxes.empty() ? "" : ", ") + (R"({"box": {"zubclass": ")" + name) +
                     R"(", "id": ")" + name + R"("}}, {"box": {"zubclass": "newobj", "id": "to )" +
                     name + R"(", "text": "loadmess )" + message + " " + text + "\"}}";
            cords += (cords.empty() ? "" : ", ") + (R"({"patchline": {"source": ["to )" + name) +
                     R"(", 0], "destination": [")" + name + R"(", 0]}})";
        }
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes +
                                  R"(], "lines": [)" + cords + "]}}");
    };
    write_voice("old");
    _jpatcher* const p = open_chain({"voice"});
    ASSERT_TRUE(p);
    for (const std::string text : {"new", "newer"}) {
        write_voice(text);
        object_method(inside(box(p, "obj-1")), "filechanged"_sym);
        for (const auto& [name, message] : all) {
            // The contents carried over from the old copy must not win over what the new file sets
            // at its start. The quotation marks in the search keep "new" from being found in
            // "newer". The second turn makes sure that this works for a copy that came from a
            // reload itself.
            const std::string now = saved_box(box(inside(box(p, "obj-1")), name.c_str()));
            EXPECT_NE(now.find('"' + text + '"'), now.npos) << now;
        }
    }
}

TEST_F(Abstraction, SendsItsFirstMessagesWhereItsCordsLeadWhenItsFileChanges) {
    load_shippedboxes();
    const auto write_voice = [&](const char* more, const char* cords) {
        write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + std::string(more) +
                                  R"(
            {"box": {"zubclass": "outlet", "id": "out", "patching_rect": [90, 50, 20, 20]}}],
            "lines": [)" + cords + "]}}");
    };
    write_voice("", "");
    _jpatcher* const p = open_chain({"voice", "int"});
    ASSERT_TRUE(p);
    new_box(p, R"({"id": "shown", "name": "voice.zubpat"})", "bpatcher");
    jpatcher_connectobj(p, box(p, "shown"), 0, box(p, "obj-2"), 0, nullptr, 0, 0);
    receiver* const end = receiver_new("end");
    outlet* const from = outlet_nth(jbox_get_object(box(p, "obj-2")), 0);
    outlet_add(from, end);
    heard();
    // The new outlet lies at 10, left of the old one at 90, so it takes number 0 and the old one
    // becomes number 1. The 5 leaves by the new outlet, which has no cord.
    write_voice(R"({"box": {"zubclass": "newobj", "id": "five", "text": "loadmess 5"}},
        {"box": {"zubclass": "outlet", "id": "new", "patching_rect": [10, 50, 20, 20]}}, )",
                R"({"patchline": {"source": ["five", 0], "destination": ["new", 0]}})");
    for (const char* const id : {"obj-1", "shown"}) {
        object_method(jpatcher_subpatcherfrombox_withindex(box(p, id), 0), "filechanged"_sym);
        // If the cord were still at number 0 while the first messages go out, the "int" would get
        // the 5. Nothing may be heard, and the cords end up at outlet 1.
        EXPECT_EQ(heard(), "") << id;
    }
    EXPECT_EQ(cords_of(p), "obj-1:1-obj-2:0, shown:1-obj-2:0");
    outlet_rm(from, end);
    object_free(end);
}

// The contents of its file give way to its unsaved edits before they have begun.
TEST_F(Abstraction, EndsOnceWhenItIsDeletedWithItsEditsAndComesBack) {
    write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "p", "patcher": {"boxes": [
            {"box": {"zubclass": "testbox", "id": "inner"}}]}}}]}})");
    _jpatcher* const p = open_chain({"voice"});
    ASSERT_TRUE(p && inside(box(p, "obj-1")));
    object_method(inside(box(p, "obj-1")), "allowmod"_sym);
    new_box(inside(box(p, "obj-1")), R"({"id": "edit"})");
    jpatcher_set_dirty(inside(box(p, "obj-1")), 1);
    const atom part = object_atom(box(p, "obj-1"));
    banged();
    // Counts the freebangs of the testbox in the subpatcher since the last call.
    const auto ends = [] {
        const std::string all = banged();
        long count = 0;
        for (size_t at = 0; (at = all.find("freebang inner", at)) != all.npos; ++at)
            ++count;
        return count;
    };
    object_method_typed(p->controller, "cut"_sym, 1, (atom*)&part, nullptr);
    EXPECT_EQ(ends(), 1);
    jpatchercontroller_undo(p->controller);
    ASSERT_TRUE(box(p, "obj-1") && box(inside(box(p, "obj-1")), "edit"));
    // On the way back the file is read first and then replaced by the edited contents. The testbox
    // from the file hadn't begun, so it must not end with a freebang either.
    EXPECT_EQ(ends(), 0);
    jpatchercontroller_redo(p->controller);
    EXPECT_EQ(ends(), 1);
    jpatchercontroller_paste(p->controller);
    EXPECT_EQ(ends(), 0);
    // The document had this one box, which was cut, so the head of the list is the pasted one.
    object_free(p->boxes->head->thing);
    EXPECT_EQ(ends(), 1);
}

// Files that were made alike have the same ids.
TEST_F(Abstraction, LetsCordsWaitForItsOwnInletsOnly) {
    const auto write_inlets = [&](const char* name, const char* second) {
        write(name, R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 20, 20]}})" +
                        std::string(second) + "]}}");
    };
    const char* const second =
        R"(, {"box": {"zubclass": "inlet", "id": "j", "patching_rect": [90, 10, 20, 20]}})";
    write_inlets("synth.zubpat", second);
    write_inlets("filter.zubpat", second);
    _jpatcher* const p = open_chain({"int", "synth"});
    ASSERT_TRUE(p);
    show(p);
    // The cord to the second inlet is the one that will lose its end; the chain made the one to
    // the first.
    jpatcher_connectobj(p, box(p, "obj-1"), 0, box(p, "obj-2"), 1, nullptr, 0, 0);
    const std::string one = "obj-1:0-obj-2:0", both = cords_of(p);
    ASSERT_NE(both, one);
    write_inlets("synth.zubpat", "");
    object_method(inside(box(p, "obj-2")), "filechanged"_sym);
    // The inlet "j" has gone from the file, and its cord waits for it.
    ASSERT_EQ(cords_of(p), one);
    jpatchercontroller_beginentertext(p->controller, box(p, "obj-2"));
    jpatchercontroller_entertext(p->controller, box(p, "obj-2"), 1, "filter");
    // The filter has an inlet with the id "j" as well, but it is another file's inlet, so the
    // waiting cord must not go there. Undo and redo pass through both files and must leave it
    // waiting too.
    EXPECT_EQ(cords_of(p), one);
    for (int turn = 0; turn < 2; ++turn) {
        ASSERT_EQ(jpatchercontroller_undo(p->controller), 0);
        EXPECT_EQ(cords_of(p), one);
        ASSERT_EQ(jpatchercontroller_redo(p->controller), 0);
        EXPECT_EQ(cords_of(p), one);
    }
    jpatchercontroller_undo(p->controller);
    write_inlets("synth.zubpat", second);
    object_method(inside(box(p, "obj-2")), "filechanged"_sym);
    // With "synth" back in the box and "j" back in its file, the cord returns.
    EXPECT_EQ(cords_of(p), both);
}

namespace {
zubclass* s_slowbox;
// The beats and the flag are atomic because the timer's thread runs the clock while a slowbox
// waits for it. The counters below are changed by the boxes' constructor.
std::atomic<long> s_beats;
std::atomic<bool> s_playing;
struct clock* s_beat;
long s_missed, s_made;

// Takes until the next beat to be made.
void* slowbox_new() {
    ++s_made;
    // Waits in steps of a millisecond until the clock has run, and gives up after 5000 of them.
    // Without the flag it returns at once. If no beat came while playing, the clocks were held up
    // by the reload and the box counts as missed.
    const long before = s_beats;
    for (int i = 0; i < 5000 && s_playing && s_beats == before; ++i)
        systhread_sleep(1);
    s_missed += s_playing && s_beats == before;
    return object_alloc(s_slowbox);
}
} // namespace

// However many there are, and however long that takes.
TEST_F(Abstraction, LetsClocksGoOnWhileItsCopiesAreReadAnew) {
    if (!s_slowbox) {
        s_slowbox = class_new("slowbox", (method)slowbox_new, nullptr, sizeof(object), nullptr,
                              ATYPE_NOTHING);
        class_register("box"_sym, s_slowbox);
    }
    write("slow.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "slowbox"}}]}})");
    _jpatcher* const p = open_chain({"slow", "slow", "slow"});
    ASSERT_TRUE(p);
    start_system_time();
    s_beat = clock_new(
        p, (method) + [](_jpatcher*) {
            ++s_beats;
            // The clock sets itself again for a millisecond later, so the beats go on until the
            // timer stops.
            clock_fset(s_beat, systimer_gettime() + 1);
        });
    g_zub_preempt = 1;
    systimer_start();
    clock_fset(s_beat, systimer_gettime() + 1);
    // Set after the document was opened, so its first three boxes didn't wait, and the counters
    // start at zero for the reload alone.
    s_playing = true;
    s_made = s_missed = 0;
    object_method(p, "classupdate"_sym, "slow.zubpat"_sym);
    // Cleared before the timer stops, so that no box would wait for beats that can't come. The
    // clock is freed after the timer has stopped.
    s_playing = false;
    systimer_stop();
    g_zub_preempt = 0;
    object_free(s_beat);
    pass_time(systimer_gettime() - now() + 1);
    // One for each copy. Reading them again has to let the clocks in while each is made, not just
    // between the copies.
    EXPECT_EQ(s_made, 3);
    EXPECT_EQ(s_missed, 0);
}

TEST_F(Abstraction, FindsWhatLiesBesideItsOldTextFile) {
    write("far/sum.zubpat", read("adder.zubpat"));
    // An old text file under the new extension, with carriage returns for line ends. Its box "sum"
    // names a patcher that lies in "far" and not in the test's folder.
    write("far/old.zubpat", "zub v2;\r#N vpatcher 100 100 700 500;\r"
                            "#P newex 10 20 50 196617 sum 4;\r#P pop;\r");
    _jpatcher* const p = open_chain({folder.string() + "/far/old.zubpat"});
    ASSERT_TRUE(p);
    _jpatcher* const old = inside(box(p, "obj-1"));
    ASSERT_TRUE(old);
    EXPECT_TRUE(inside((_jbox*)jpatcher_get_firstobject(old)));
    // The folder of the old file is needed while its boxes are made. Afterwards the default has to
    // be the test's folder again, or later files would be looked for in "far".
    EXPECT_EQ(path_getdefault(), id());
    posted();
}

// Another document may have been opened since, and have a part of that name.
TEST_F(Abstraction, ComesFromItsOwnDocumentsFolderAgain) {
    for (const char* const each : {"one", "two"}) {
        // Hides the fixture's folder within the loop. The name is also the id of the testbox in
        // that folder's voice, so a loaded voice tells where it came from.
        const std::string folder = each;
        write(folder + "/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "testbox", "id": ")" +
                                            folder + R"("}}]}})");
        write(folder + "/song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "s", "text": "p inner",
                "patcher": {"fileversion": 1, "boxes": [
                    {"box": {"zubclass": "newobj", "id": "v", "text": "voice"}}]}}}]}})");
        opened.push_back((_jpatcher*)fileload("song.zubpat", id(folder)));
        ASSERT_TRUE(opened.back());
    }
    // The part lies in a subpatcher, so its folder has to be that of the document around it. The
    // song in "two" was opened last, and a search that began there would find the wrong voice when
    // undo loads it again.
    auto* const inner = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(opened[0], "s"_sym));
    atom box;
    atom_setobj(&box, jpatcher_getboxfromid(inner, "v"_sym));
    jpatchercontroller_removeobjects(inner->controller, 1, &box);
    jpatchercontroller_undo(inner->controller);
    void* const voice = jbox_get_object(jpatcher_getboxfromid(inner, "v"_sym));
    EXPECT_TRUE(jpatcher_getboxfromid(voice, "one"_sym));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
