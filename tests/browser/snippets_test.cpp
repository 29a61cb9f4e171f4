/*
 * Checks how boxes of a patcher become a snippet and how a snippet becomes boxes again.
 * jpatcher_getsnippetinfo fills a dictionary with the words and the picture that describe the
 * boxes, patcherview_savesnippetwithname writes that dictionary and the boxes to a file, and a
 * drag of the file puts them into a patcher. The last two tests drive the overlay that asks for a
 * name and saves under it. Saving takes the boxes that are selected in the canvas of a view, so
 * the tests show a patcher and select before they save. Two of them write to the user's own
 * snippets folder and delete it at their end.
 */
#include "browser/snippets.h"
#include "files/searchpath/singlefiles.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/templates.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/fields.h"
#include "tests/browser/support/fakeview.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/view/support/view.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/jmenu.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <cstring>

// Gives each test a patcher without boxes, and a folder for the files it writes.
class Snippets : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        // The base comes first, then the objects, and the patcher last, because it is made from
        // what the two before it have set up.
        ViewTest::SetUp();
        start_objects();
        patcher = new_patcher();
    }

    static std::string text(_dictionary* info, const char* key) {
        const char* found = nullptr;
        // A result other than 0 means that the key isn't there. The tests then compare with
        // "(none)", so a missing entry shows up as a plain difference and not as a null pointer.
        return dictionary_getstring(info, gensym(key), &found) ? "(none)" : found;
    }
    // Of a picture in the dictionary: its size and how many pixels aren't empty.
    static std::pair<int, int> picture(_dictionary* info) {
        const std::string base64 = text(info, "image");
        // Takes the text of the picture back through the decoder, so a picture counts only if it
        // can be read again.
        t_jsurface* const surface =
            jgraphics_image_surface_create_from_base64(base64.c_str(), (long)base64.size());
        // Without a surface both numbers are 0, which fails the tests that want a width or filled
        // pixels, instead of crashing them.
        if (!surface)
            return {0, 0};
        const juce::Image image = jgraphics_image_from_surface(surface);
        int filled = 0;
        // Looks at the alpha alone: a black pixel counts as filled, one that is fully transparent
        // doesn't.
        for (int y = 0; y < image.getHeight(); ++y)
            for (int x = 0; x < image.getWidth(); ++x)
                filled += image.getPixelAt(x, y).getAlpha() > 0;
        jgraphics_surface_destroy(surface);
        // Of the size only the width is given. The surface is destroyed once the pixels have been
        // counted.
        return {image.getWidth(), filled};
    }

    _jpatcher* patcher = nullptr;
};

TEST_F(Snippets, AreDescribedByTheirBoxes) {
    _jbox* const notes =
        new_box(patcher, "newobj", R"({"text": "notein", "patching_rect": [100, 50, 60, 22]})");
    // This gate is made before the one above it, so the height can't come from the last box: it
    // goes from 50 down to 150 + 22, which makes 122. The width is 60, since all three begin at
    // 100.
    new_box(patcher, "newobj", R"({"text": "gate", "patching_rect": [100, 150, 60, 22]})");
    new_box(patcher, "newobj", R"({"text": "gate", "patching_rect": [100, 100, 60, 22]})");
    _dictionary* info = dictionary_new();
    // A type from before has to go, since these boxes don't ask for one: below it reads "(none)".
    dictionary_appendstring(info, "type"_sym, "krev");
    // No view and no list of boxes: the whole patcher is described, all 3 boxes, though "gate" is
    // named only once among the objects.
    EXPECT_EQ(jpatcher_getsnippetinfo(patcher, nullptr, info, 0, nullptr), 0);
    EXPECT_EQ(text(info, "name"), "Untitled Snippet (from untitled patcher)");
    EXPECT_EQ(text(info, "type"), "(none)");
    EXPECT_EQ(text(info, "objects"), "notein, gate");
    EXPECT_EQ(text(info, "tags"), "midi");
    EXPECT_EQ(text(info, "description"), "60 x 122, containing 3 objects");
    EXPECT_EQ(picture(info).first, 256); // nothing shows the patcher
    EXPECT_GT(picture(info).second, 0);

    // What somebody wrote stays, the rest follows the boxes.
    _patcherview* const view = show(patcher);
    // Put in place of the "midi" that the first call found. The second call gets the same
    // dictionary and has to leave this alone, while it replaces the objects.
    dictionary_appendstring(info, "tags"_sym, "mine");
    atom one;
    atom_setobj(&one, notes);
    // Now one box is given, so the two gates no longer count.
    jpatcher_getsnippetinfo(patcher, view, info, 1, &one);
    EXPECT_EQ(text(info, "tags"), "mine");
    EXPECT_EQ(text(info, "objects"), "notein");
    // The box is 60 wide, and 7 on either side make 74.
    EXPECT_EQ(picture(info).first, 74); // with a margin of 7
    object_free(info);
    // The description is tested in an empty dictionary, where none is left from the call for three
    // boxes.
    info = dictionary_new();
    jpatcher_getsnippetinfo(patcher, view, info, 1, &one);
    EXPECT_EQ(text(info, "description"), "60 x 22, containing 1 object");
    object_free(info);
}

TEST_F(Snippets, AreDroppedWhereTheirBoxesWork) {
    _patcherview* const view = show(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    // Writes a snippet of one box and returns a drag with that file. The second text goes behind
    // the list of boxes as it is, so it has to begin with a comma; an empty one leaves the patcher
    // without "snippetinfo".
    const auto snippet = [this](const char* name, const char* info) {
        write(name, R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"zubclass": "newobj",
                        "text": "gate", "patching_rect": [0, 0, 60, 22]}}])" +
                        std::string(info) + "}}");
        _jdrag* const drag = jdrag_new();
        jdrag_additem(drag, filedrag_new(ps_, gensym((folder / name).c_str()), "snippetfile"_sym));
        return drag;
    };
    // A snippet without a type is for plain patchers, "fexoaudio" only for those of dsp.fexo. A
    // type that fits neither is refused by both, and so is a file without "snippetinfo", even
    // though it holds the same box.
    const struct {
        const char *name, *info;
        long plain, fexo; // whether patchers of these kinds take it
    } cases[] = {
        {"any.zubsnip", R"(, "snippetinfo": {"name": "a"})", 1, 0},
        {"sound.zubsnip", R"(, "snippetinfo": {"type": "fexoaudio"})", 0, 1},
        {"picture.zubsnip", R"(, "snippetinfo": {"type": "fexovurble"})", 0, 0},
        {"none.zubsnip", "", 0, 0},
    };
    _jpatcher* const code = new_patcher(R"({"classnamespace": "dsp.fexo"})");
    for (const auto& each : cases) {
        _jdrag* const drag = snippet(each.name, each.info);
        EXPECT_EQ(jpatcher_wantsdrag_snippet(patcher, drag), each.plain) << each.name;
        EXPECT_EQ(jpatcher_wantsdrag_snippet(code, drag), each.fexo) << each.name;
    }

    _jdrag* const drag = snippet("any.zubsnip", cases[0].info);
    EXPECT_TRUE(object_method(patcher, "acceptsdrag"_sym, drag, view));
    // The mouse is at 110, 60 and the box, which lies at 0, 0 in the file, lands at 100, 50: 10 to
    // the left of the mouse and 10 above it.
    object_method(patcher, "dragdrop"_sym, drag, view, nullptr, 110L, 60L);
    // Has to stop the test when it fails, because the next line reads the first box of the list.
    ASSERT_EQ(linklist_getsize(jpatcher_boxlist(patcher)), 1);
    const _rect& place = ((_jbox*)linklist_getindex(jpatcher_boxlist(patcher), 0))->patching_rect;
    EXPECT_EQ(std::pair(place.x, place.y), std::pair(100., 50.));
}

// What lies beside the patcher is found from snippets and templates, too.
TEST_F(Snippets, BringWhatTheirBoxesFindBesideThem) {
    const Searched anywhere(id("elsewhere")); // so that there is a search path
    // Each case has a file beside the patcher and the text of a box that needs it: a patcher by
    // its name, or a text file that "seq" reads. The first field chooses whether the box is saved
    // as a snippet or as a template.
    const struct {
        bool snippet;
        const char *file, *contents, *text;
    } cases[] = {
        {true, "one.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})", "one"},
        {false, "two.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})", "two"},
        {true, "three.txt", "0 144 60 100;\n", "seq three.txt"},
        {false, "four.txt", "0 144 60 100;\n", "seq four.txt"},
        {true, "in/five.txt", "0 144 60 100;\n", "seq in/five.txt"}, // a place that gets lost
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        // Both files are in the folder "set", so the box finds its file beside the song. The song
        // is written anew for each case, with the text of that case.
        write(std::string("set/") + c.file, c.contents);
        write("set/song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "text": ")" +
                                     std::string(c.text) + "\"}}]}}");
        auto* const song = (_jpatcher*)fileload("song.zubpat", id("set"));
        _patcherview* const view = show(song);
        atom box;
        atom_setobj(&box, jpatcher_get_firstobject(song));
        // The snippet is made of what is selected, so the only box has to be.
        view->canvas->setSelectedBoxes(1, &box);
        long made = 0;
        // Only "in/five.txt" has a slash, so it is the one case in which the file is expected not
        // to be found.
        const bool found = !strchr(c.file, '/');
        // Called for its effect: what was posted while loading is dropped, so that the notice
        // below has only what saving posts.
        posted();
        if (c.snippet) {
            EXPECT_EQ(patcherview_savesnippetwithname(view, "my/own", 0, &made), 0);
            const std::string notice = posted();
            // The notice has to be there exactly when the file wasn't found. It names the snippet
            // as it was given, with its slash.
            EXPECT_EQ(notice.find("my/own: Not found") != notice.npos, !found) << notice;
        } else {
            templates_savepatcher(song, "mine"_sym, 0);
        }
        const std::string file = (folder / "set" / c.file).string();
        // After saving, the file has to be known by its whole path, unless it is the one that gets
        // lost.
        EXPECT_EQ((bool)singlefiles_exists(file.c_str()), found);
        // Forgets the file again, so that no case leaves its entry to those after it.
        singlefiles_remove(file.c_str());
        object_free(song);
    }
    posted();
}

TEST_F(Snippets, AreSavedByName) {
    _patcherview* const view = show(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    new_box(patcher, "newobj", R"({"text": "notein", "patching_rect": [100, 50, 60, 22]})");
    atom boxes[2];
    atom_setobj(boxes, new_box(patcher, "newobj",
                               R"({"text": "gate", "patching_rect": [100, 90, 60, 22]})"));
    atom_setobj(boxes + 1, new_box(patcher, "newobj",
                                   R"({"text": "gate", "patching_rect": [180, 90, 60, 22]})"));
    long id = 0;
    // A good name isn't enough: without selected boxes there is nothing to save, and the result is
    // -1.
    EXPECT_EQ(patcherview_savesnippetwithname(view, "nothing selected", 0, &id), -1);
    view->canvas->setSelectedBoxes(2, boxes);
    // The other way round, boxes are selected but the name is empty, which is refused as well.
    EXPECT_EQ(patcherview_savesnippetwithname(view, "", 0, &id), -1);
    // The same name twice: the second must not overwrite the first, and gets a 2 behind its file
    // name.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(patcherview_savesnippetwithname(view, "../a\\b:c", 0, &id), 0);
    EXPECT_EQ(id, -1);
    const t_pathid own = snippet_getuserfolder();
    ASSERT_TRUE(own);
    // Only the user's own folder can be written to. Another folder counts as read-only, and so
    // does 0, which is no folder.
    EXPECT_FALSE(snippet_pathisreadonly(own));
    EXPECT_TRUE(snippet_pathisreadonly(this->id()));
    EXPECT_TRUE(snippet_pathisreadonly(0));

    _dictionary* file = nullptr;
    // In the file name the first dot, the slash, the backslash and the colon have each become a
    // hyphen, so it can't lead out of the folder. The second dot stays: "../a\b:c" gives
    // "-.-a-b-c".
    ASSERT_EQ(dictionary_read("-.-a-b-c 2.zubsnip", own, &file), 0);
    void *contents = nullptr, *info = nullptr;
    long count = 0;
    atom* saved = nullptr;
    dictionary_getdictionary(file, "patcher"_sym, &contents);
    dictionary_getatoms((_dictionary*)contents, "boxes"_sym, &count, &saved);
    // Two of the three boxes were selected; the notein stays out of the file.
    EXPECT_EQ(count, 2);
    ASSERT_EQ(dictionary_getdictionary((_dictionary*)contents, "snippetinfo"_sym, &info), 0);
    // Only the file name is changed. The name inside is still the one that was typed.
    EXPECT_EQ(text((_dictionary*)info, "name"), "../a\\b:c");
    EXPECT_EQ(text((_dictionary*)info, "objects"), "gate");
    EXPECT_GT(picture((_dictionary*)info).second, 0);
    object_free(file);

    // It comes back by a drag.
    char pathname[PATH_NAME_SIZE];
    path_topathname(own, "-.-a-b-c.zubsnip", pathname);
    _jdrag* const drag = jdrag_new();
    jdrag_additem(drag, filedrag_new(ps_, gensym(pathname), "snippetfile"_sym));
    EXPECT_TRUE(object_method(patcher, "acceptsdrag"_sym, drag, view));
    object_method(patcher, "dragdrop"_sym, drag, view, nullptr, 10L, 10L);
    // The 3 boxes from before and the 2 of the snippet.
    EXPECT_EQ(linklist_getsize(jpatcher_boxlist(patcher)), 5);
    path_deletefolder(path_userzubfolder(), "snippets");
}

// What the overlay of the window shows while one saves them.
TEST_F(Snippets, TellWhetherTheyWereSaved) {
    _patcherview* const view = show(patcher);
    atom box;
    atom_setobj(&box, new_box(patcher, "newobj", R"({"text": "gate"})"));
    // Makes the overlay's object as the window would, with the view, the command it serves, and
    // how many boxes follow.
    void* const saver =
        object_new("nobox"_sym, "favoritesave"_sym, view, nullptr, "savesnippet"_sym, 1L, &box);
    ASSERT_TRUE(saver);
    const auto proposed = [saver] {
        const char* name = nullptr;
        object_method(saver, "gettext"_sym, &name);
        return std::string(name);
    };
    const auto outcome = [saver] {
        return std::string((const char*)object_method(saver, "savebynamesuccessstring"_sym));
    };
    EXPECT_EQ(proposed(), "snippet-gate001");
    receiver* const program = receiver_new("program"); // whose menus list them
    // The program is reached through this symbol, so a receiver takes its place and hears what it
    // is sent. What was there is kept and put back before the receiver is freed.
    void* const before = std::exchange("zub"_sym->thing, program);
    ::heard();
    // The saver was made with a box, but saving goes by the selection, which is empty. The failed
    // attempt still uses up a number: the proposal goes from 001 to 002.
    object_method(saver, "savebynamereturnkey"_sym, "mine"); // nothing is selected
    EXPECT_EQ(outcome(), "Snippet not saved");
    EXPECT_EQ(proposed(), "snippet-gate002");
    EXPECT_EQ(::heard(), "");
    view->canvas->setSelectedBoxes(1, &box);
    // Now a box is selected, so it is the file that fails: 300 letters are more than the 255 that
    // common file systems allow in a name.
    object_method(saver, "savebynamereturnkey"_sym, std::string(300, 'a').c_str()); // no disk's
    EXPECT_EQ(outcome(), "Snippet not saved");
    EXPECT_EQ(::heard(), "");
    object_method(saver, "savebynamereturnkey"_sym, "mine");
    EXPECT_EQ(outcome(), "Snippet Saved!");
    // The menus are told to list the snippets anew only after one was really saved; both failures
    // were silent.
    EXPECT_EQ(::heard(), "program: updateclippings");
    "zub"_sym->thing = before;
    object_free(program);
    EXPECT_TRUE(path_exists(snippet_getuserfolder(), "mine.zubsnip"));
    path_deletefolder(path_userzubfolder(), "snippets");
    object_method(saver, "cleanup"_sym);
}

// What the overlay asks of who made it, with its view and after that went.
TEST_F(Snippets, AnswerTheOverlayOfTheWindow) {
    jmenu_init();
    _dictionary* const interface =
        parse(R"({"commands": [{"message": "savesnippet", "label": "Save Snippet"}]})");
    jmenu_interface_fromdictionary(interface);
    object_free(interface);
    // The view and the two functions below write into the same text, so the comparison at the end
    // also tests the order in which things happen.
    std::string told;
    FakeView view("view", patcher, told);
    long first = -1; // the names are numbered through
    const auto tell = [&](void* saver) {
        symbol* command = nullptr;
        long count = 0;
        const char* name = nullptr;
        object_method(saver, "getcmd"_sym, &command);
        object_method(saver, "getcount"_sym, &count);
        object_method(saver, "gettext"_sym, &name);
        const std::string proposed = name;
        // The last three characters of the proposal are its number, and what is told is the
        // distance to the first one seen. If the test begins at "snippet-gate004", that reads "+0"
        // and a later 005 reads "+1", whatever was saved before.
        const long number = std::stol(proposed.substr(proposed.size() - 3));
        first = first < 0 ? number : first;
        told += std::string(command->name) + " " + std::to_string(count) + " " +
                proposed.substr(0, proposed.size() - 3) + "+" + std::to_string(number - first) +
                " '" + (const char*)object_method(saver, "savebynamedescriptionstring"_sym) + "'\n";
    };
    const auto close = [&](void* saver) {
        long state = 0;
        // Ticked first, so that the state read afterwards shows whether the cleanup took the tick
        // away.
        jmenu_command_setstate("savesnippet"_sym, 1);
        object_method(saver, "cleanup"_sym);
        jmenu_command_getstate("savesnippet"_sym, &state);
        told += state ? "still ticked\n" : "not ticked\n";
    };
    atom boxes[3];
    for (atom& each : boxes)
        atom_setobj(&each, new_box(patcher, "newobj", R"({"text": "gate"})"));
    const auto make = [&](long count) {
        return object_new("nobox"_sym, "favoritesave"_sym, view.object(), nullptr,
                          "savesnippet"_sym, count, boxes);
    };
    void* saver = make(3);
    tell(saver);
    {
        // The saver is the same as before, but while there is an index it answers 3 to "getcount"
        // instead of 1. Asking again doesn't use up a number.
        const FileIndex index; // in which one could look at them all
        tell(saver);
        object_method(saver, "editclicked"_sym);
        EXPECT_TRUE(index.asked.empty()); // but they aren't in it yet
    }
    close(saver);
    // Without boxes there is no name to propose from, so only "snippet-" and the number are left.
    saver = make(0);
    tell(saver);
    close(saver);
    // The key press that has closed an overlay may come once more.
    const std::string before = told;
    void* again = nullptr;
    uint32_t since = 0;
    do {
        // While an overlay has disappeared less than a second ago, the next isn't made. The test
        // holds only if both calls fall within that second, so it is repeated when more time has
        // passed.
        saver = make(1);
        since = systime_ms();
        object_method(saver, "disappeartime"_sym, (long)since);
        again = make(1);
        // Moves the disappearing a second back, so that the next overlay can be made without
        // waiting.
        object_method(saver, "disappeartime"_sym, (long)(since - 1000));
        object_method(saver, "cleanup"_sym);
    } while (systime_ms() - since >= 1000); // on a busy machine
    EXPECT_EQ(again, nullptr);
    // The loop may have run more than once, and what it told would differ with that, so it is
    // dropped.
    told = before;
    saver = make(1);
    ASSERT_NE(saver, nullptr);
    // The saver outlives its view. It can still be asked everything, but saving fails, which uses
    // up a number, and the cleanup no longer sends "commandupdate" to the view.
    view.close();
    object_method(saver, "savebynamereturnkey"_sym, "mine");
    told += (const char*)object_method(saver, "savebynamesuccessstring"_sym) + std::string("\n");
    tell(saver);
    close(saver);
    EXPECT_EQ(told, R"(savesnippet 1 snippet-gate+0 'Save Snippet'
savesnippet 3 snippet-gate+0 'Save Snippet'
view commandupdate
not ticked
savesnippet 1 snippet-+0 'Save Snippet'
view commandupdate
not ticked
Snippet not saved
savesnippet 1 snippet-gate+1 'Save Snippet'
not ticked
)");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
