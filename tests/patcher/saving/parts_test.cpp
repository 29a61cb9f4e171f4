// Objects that people made as patchers beside the file that uses them.
#include "files/searchpath/singlefiles.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/typedmess.h"

#include <set>

// Gives a test a folder in which first/song names "voice", a patcher lying beside it, while
// second/other has no boxes. Pasting song's box into other, or saving a patcher to another folder,
// parts the box from the place where its file was found, and the tests then ask whether it is
// found all the same.
class Parts : public CordTest, public TestFolder {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        write("first/voice.zubpat", with("inlet"));
        write("first/song.zubpat", with("voice"));
        write("second/other.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
        // posted() hands over what was written since it was last asked, so this drops the messages
        // of the setup before a test compares its own.
        posted();
    }
    void TearDown() override {
        // Takes both voices out of the single files by their full paths, whether or not the test
        // has put them there, so that no entry from here answers for "voice" in a later test.
        for (const char* const name : {"first/voice.zubpat", "second/voice.zubpat"})
            singlefiles_remove((folder / name).c_str());
        CordTest::TearDown();
    }

    // Builds a patcher with one object box, whose id is "voice" whatever its text is;
    // with("inlet") gives a box that makes an inlet. The text goes into the JSON as it stands, so
    // it must not hold quotes or backslashes.
    static std::string with(const std::string& text) {
        return R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "voice", "text": ")" +
               text + "\"}}]}}";
    }
    _jpatcher* open(const char* file, const char* place) const {
        return (_jpatcher*)fileload(file, id(place));
    }
    // A patcher without boxes counts as missing, too. After a paste into the empty other.zubpat, a
    // false answer therefore shows both that the box arrived and that its object was found.
    static bool is_missing(_jpatcher* x) {
        const auto* const box = (_jbox*)jpatcher_get_firstobject(x);
        return !box || box->bogus;
    }
    // Takes the first box of the one patcher through the clipboard to the other. Further boxes
    // stay behind, and what the clipboard held before is replaced.
    static void copy(_jpatcher* from, _jpatcher* to) {
        atom box;
        atom_setobj(&box, jpatcher_get_firstobject(from));
        jpatchercontroller_copyboxes(from->controller, 1, &box, 0);
        jpatchercontroller_paste(to->controller);
    }

    const KeptDesktop desktop;
};

TEST_F(Parts, AreFoundWhereTheirBoxesArePasted) {
    const Searched anywhere(id("elsewhere")); // so that there is a search path
    _jpatcher *song = open("song.zubpat", "first"), *other = open("other.zubpat", "second");
    copy(song, other);
    EXPECT_FALSE(is_missing(other));
    EXPECT_EQ(jpatcher_saveto(other, nullptr, "other.zubpat", id("second"), 0), 0);
    // Both patchers are gone before the single file is looked for, so the entry has to outlast
    // them. It is what lets other.zubpat find "voice" when it is opened again from second, where
    // no such file lies.
    object_free(song);
    object_free(other);
    EXPECT_TRUE(singlefiles_exists((folder / "first/voice.zubpat").c_str()));
    other = open("other.zubpat", "second");
    EXPECT_FALSE(is_missing(other));
    object_free(other);
    EXPECT_EQ(posted(), "");
}

TEST_F(Parts, AreFoundInNewPatchers) {
    std::set<_jpatcher*> others; // of tests before
    jpatcher_each([&](_jpatcher* x) { others.insert(x); });
    const Searched anywhere(id("elsewhere"));
    const std::string voice = folder / "first/voice.zubpat";
    write("first/set.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "shown", "embed": 1, "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "voice", "text": "voice"}},
            {"box": {"zubclass": "newobj", "id": "tune", "text": "seq tune.txt"}}]}}}]}})");
    write("first/tune.txt", "0 144 60 100;\n");
    _jpatcher *const set = open("set.zubpat", "first"), *const song = open("song.zubpat", "first"),
                     *const pasted = jpatcher_newuntitled();
    copy(song, pasted);
    EXPECT_FALSE(is_missing(pasted));

    // This takes the entry for the file away but leaves the file where it is. The entry that is
    // found after the menu was used can then have come only from the new patcher.
    path_removefile(voice.c_str());
    EXPECT_FALSE(singlefiles_exists(voice.c_str()));
    long first = 1; // "New Patcher With Contents of ..."
    symbol* items[2] = {};
    posted();
    // What was posted while set.zubpat opened has just been dropped, so the single "reading
    // tune.txt" below belongs to the copy that the menu makes of the embedded contents.
    object_method(jbox_get_object(jpatcher_get_firstobject(set)), "contextmenu"_sym, &first, items);
    EXPECT_TRUE(singlefiles_exists(voice.c_str()));
    EXPECT_EQ(posted(), "reading tune.txt");
    // The menu doesn't return the patcher that it opens, so the new ones are recognised by not
    // being among the others. Patchers in boxes are passed over, as they go with the one around
    // them.
    jpatcher_each([&](_jpatcher* x) {
        if (!x->box && !others.count(x))
            object_free(x);
    });
}

TEST_F(Parts, AreFoundWhereTheirPatcherIsEmbedded) {
    const Searched anywhere(id("elsewhere"));
    const std::string voice = folder / "first/voice.zubpat";
    // The first round makes the box with "embed" on, and the voice is a single file at once. The
    // second makes it with "embed" off, and the entry appears when the attribute is set. Each
    // round removes it, so that the next starts without.
    for (const bool later : {false, true}) {
        SCOPED_TRACE(later);
        _jpatcher* const other = open("other.zubpat", "second");
        _jbox* const box = new_box(other,
                                   (R"({"name": ")" + (folder / "first/song.zubpat").string() +
                                    R"(", "embed": )" + (later ? "0}" : "1}"))
                                       .c_str(),
                                   "bpatcher");
        EXPECT_EQ(singlefiles_exists(voice.c_str()), !later);
        object_attr_setlong(box, "embed"_sym, 1);
        EXPECT_TRUE(singlefiles_exists(voice.c_str()));
        path_removefile(voice.c_str());
        object_free(other);
    }
    posted();
}

// As does what a subpatcher plays, when that alone is saved to another folder.
TEST_F(Parts, TakeTheFilesOfASubpatcherAlong) {
    const Searched anywhere(id("elsewhere"));
    const std::string tune = folder / "first/tune.txt";
    write("first/tune.txt", "0 144 60 100;\n");
    write("first/set.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "p verse", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "text": "seq tune.txt"}}]}}}]}})");
    _jpatcher* const set = open("set.zubpat", "first");
    void* const verse = jbox_get_object(jpatcher_get_firstobject(set));
    // Saves the subpatcher alone, into a folder without tune.txt. The text was read once, as
    // set.zubpat opened; saving has to make it a single file without reading it again.
    EXPECT_EQ(jpatcher_saveto(verse, nullptr, "verse.zubpat", id("second"), 0), 0);
    EXPECT_TRUE(singlefiles_exists(tune.c_str()));
    EXPECT_EQ(posted(), "reading tune.txt");
    path_removefile(tune.c_str());
    object_free(set);
}

// Sounds, texts and MIDI files are found by the copies, too.
TEST_F(Parts, BringWhatTheyPlayWhereTheyArePasted) {
    const Searched anywhere(id("elsewhere"));
    const std::string tune = folder / "first/tune.txt";
    write("first/tune.txt", "0 144 60 100;\n");
    write("first/set.zubpat", with("seq tune.txt"));
    _jpatcher *const set = open("set.zubpat", "first"), *const other =
                                                            open("other.zubpat", "second");
    // Drops the message from opening set.zubpat. The one expected below is then that of the pasted
    // copy, which has found the text although second doesn't hold it.
    posted();
    copy(set, other);
    EXPECT_TRUE(singlefiles_exists(tune.c_str()));
    EXPECT_EQ(posted(), "reading tune.txt");
    path_removefile(tune.c_str());
    object_free(set);
    object_free(other);
}

// A part with a file of its own finds them beside that.
TEST_F(Parts, BringWhatLiesBesideThem) {
    const Searched anywhere(id("elsewhere"));
    const std::string tune = folder / "second/tune.txt";
    write("second/tune.txt", "0 144 60 100;\n");
    write("second/part.zubpat", with("seq tune.txt"));
    write("first/set.zubpat", with(folder / "second/part.zubpat"));
    _jpatcher *const set = open("set.zubpat", "first"), *const other = open("song.zubpat", "first");
    posted();
    // Copies out of the patcher that the box shows, not out of set. The tune lies beside
    // part.zubpat in second, while both set and the patcher pasted into were opened from first.
    copy((_jpatcher*)jbox_get_object(jpatcher_get_firstobject(set)), other);
    EXPECT_TRUE(singlefiles_exists(tune.c_str()));
    EXPECT_EQ(posted(), "reading tune.txt");
    path_removefile(tune.c_str());
    object_free(set);
    object_free(other);
}

// A box shows one that lies in a folder beside its patcher, and both are taken to another machine.
TEST_F(Parts, AreFoundInAFolderBesideTheirPatcher) {
    const auto shown = [](_jpatcher* x) {
        auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(
            jpatcher_getboxfromid(x, "shown"_sym), 0);
        return part ? boxes_of(part) : "nothing";
    };
    write("first/parts/fragment.zubpat", with("inlet"));
    // The same file by its full path, by one relative to the patcher, and by one that begins with
    // a dot.
    for (const std::string& name :
         {(folder / "first/parts/fragment.zubpat").string(), std::string("parts/fragment.zubpat"),
          std::string("./parts/fragment.zubpat")}) {
        SCOPED_TRACE(name);
        write("first/desk.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "bpatcher", "id": "shown", "name": ")" +
                                       name + "\"}}]}}");
        _jpatcher* x = open("desk.zubpat", "first");
        ASSERT_EQ(shown(x), "voice");
        _jbox* const box = jpatcher_getboxfromid(x, "shown"_sym);
        object_attr_setlong(box, "args"_sym, 7);
        EXPECT_EQ(shown(x), "voice");
        atom boxes;
        atom_setobj(&boxes, box);
        // Removing and undoing makes the box anew, so the file is looked for once more. The old
        // pointer is of no use after that, which is why shown() asks for the box by its id.
        jpatchercontroller_removeobjects(x->controller, 1, &boxes);
        jpatchercontroller_undo(x->controller);
        EXPECT_EQ(shown(x), "voice");
        EXPECT_EQ(jpatcher_saveto(x, nullptr, "desk.zubpat", id("first"), 0), 0);
        object_free(x);
        // With the folder renamed, the full path of the first round leads nowhere. The desk in
        // copy can then show only the fragment beside it, which answers "voice" as well, since
        // with() gives that id to whatever it holds.
        std::filesystem::rename(folder / "first", folder / "taken along");
        write("copy/desk.zubpat", read("taken along/desk.zubpat"));
        write("copy/parts/fragment.zubpat", with("outlet"));
        x = open("desk.zubpat", "copy");
        EXPECT_EQ(shown(x), "voice");
        object_free(x);
        std::filesystem::rename(folder / "taken along", folder / "first");
    }
    EXPECT_EQ(posted(), "");
}

TEST_F(Parts, SayWhenAnotherOfTheirNameTakesTheirPlace) {
    // Now second has a voice of its own. The pasted box takes this nearer one instead of the one
    // it was copied with, and a message has to say so.
    write("second/voice.zubpat", with("outlet"));
    _jpatcher *const song = open("song.zubpat", "first"), *const other =
                                                              open("other.zubpat", "second");
    copy(song, other);
    EXPECT_NE(posted().find("voice.zubpat: another file of that name is found"), std::string::npos);
    object_free(song);
    object_free(other);
}

TEST_F(Parts, AreLookedForAgainOnceTheirPatcherHasAnotherFolder) {
    write("third/new.zubpat", with("voice 5"));
    write("third/shown.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "voice", "name": "voice.zubpat"}}]}})");
    const std::string text = with("voice 5");
    // One patcher comes from memory and has no folder, the others come from third, where there is
    // no voice. Saving them to first makes them look again, for an object with an argument as well
    // as for a bpatcher.
    for (_jpatcher* const x :
         {(_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size()),
          open("new.zubpat", "third"), open("shown.zubpat", "third")}) {
        EXPECT_TRUE(is_missing(x));
        EXPECT_EQ(jpatcher_saveto(x, nullptr, "new.zubpat", id("first"), 0), 0);
        EXPECT_FALSE(is_missing(x));
        object_free(x);
    }
    posted();
}

TEST_F(Parts, SoAreTextsAndOtherContentsOfFiles) {
    load_shippedboxes();
    write("first/levels.txt", "one\n");
    write("second/levels.txt", "two\n");
    write("third/new.zubpat", with("text levels.txt"));
    _jpatcher* const x = open("new.zubpat", "third");
    // Asks the box for what it would save and returns its "file" entry, which is the bare name
    // while the text isn't found and the full path afterwards.
    const auto file = [x] {
        _dictionary* const d = dictionary_new();
        jbox_appendtodictionary((_jbox*)jpatcher_get_firstobject(x), d);
        symbol* name = ps_;
        dictionary_getsym(d, "file"_sym, &name);
        const std::filesystem::path path = name->name;
        object_free(d);
        return path;
    };
    EXPECT_EQ(file(), "levels.txt"); // missing
    // Saving to first finds the text there. Saving to second afterwards must not exchange it for
    // the other levels.txt, as only what wasn't found is looked for again. Neither counts as an
    // edit.
    for (const char* const place : {"first", "second"}) {
        EXPECT_EQ(jpatcher_saveto(x, nullptr, "new.zubpat", id(place), 0), 0);
        EXPECT_EQ(file(), folder / "first/levels.txt");
        EXPECT_FALSE(jpatcher_getdirty(x));
    }
    object_free(x);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
