/*
 * Opens palettes of objects and checks what they show, what they insert and when they close. The
 * tests play the mouse in two ways: they send the palette the messages that its pictures and tabs
 * would send, or they move and click on the canvas of its view. What a palette shows is read back
 * from the boxes in its patcher, or told into a story that is compared with a stored file. Most of
 * it needs a display, and tests that do return early without one. The support path and the table
 * of objects are global, so a test that changes the path sets it back at its end.
 */
#include "browser/windows/palette/palettepopup.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/liststory.h"
#include "tests/browser/support/windowstory.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <set>

namespace {

class Palette : public ViewTest {
protected:
    // A picture tells the palette what the mouse does with it.
    static void point(void* palette, const char* what, const char* classname) {
        // The picture is a box in the palette's own patcher, and its dataname says which class it
        // stands for: "pack" gives {"dataname": "pack"}. The name goes into the JSON as it is, so
        // it must not hold quotes. The picture lives only for this one message.
        _jbox* const picture =
            new_box(palette_patcher(palette), "svgcolor",
                    (std::string(R"({"dataname": ")") + classname + "\"}").c_str());
        object_method(palette, "notify"_sym, nullptr, gensym(what), picture, nullptr);
        object_free(picture);
    }
    static _jpatcher* palette_patcher(void* palette) {
        // Reads the first pointer behind the object header, so the patcher has to stay the first
        // member of the palette. It is null until the palette has made its patcher.
        return (_jpatcher*)((object**)((object*)palette + 1))[0];
    }
    static std::vector<_jbox*> boxes(void* palette, symbol* classname) {
        std::vector<_jbox*> found;
        // Boxes come in the order of the patcher, which says nothing of their place on the screen.
        // Whoever needs the leftmost or rightmost compares their patching_rect.
        for (void* box = jpatcher_get_firstobject(palette_patcher(palette)); box;
             box = jbox_get_nextobject(box))
            if (object_classname(jbox_get_object(box)) == classname)
                found.push_back((_jbox*)box);
        return found;
    }
    // Its pictures and texts, with their places. Those of texts depend on the font.
    static std::string seen(void* palette) {
        // The set sorts the lines, so the result doesn't depend on the order of the boxes.
        // Capitals sort before small letters, which puts "Basic 5" ahead of "svgcolor as
        // svgcolor.svg 12 45".
        std::set<std::string> all;
        for (const _jbox* const each : boxes(palette, "svgcolor"_sym))
            if (const _rect& r = each->patching_rect; r.x >= 0)
                all.insert(std::string(object_attr_getsym((void*)each, "dataname"_sym)->name) +
                           " as " + object_attr_getsym((void*)each, "filename"_sym)->name + " " +
                           std::to_string((int)r.x) + " " + std::to_string((int)r.y));
        for (const _jbox* const each : boxes(palette, "comment"_sym)) {
            // Only the y of a text is told, and an empty text is left out, so an explanation that
            // was cleared leaves no trace.
            const std::string text = (const char*)object_method(each->textfield, "getptr"_sym);
            if (each->patching_rect.x >= 0 && !text.empty())
                all.insert(text + " " + std::to_string((int)each->patching_rect.y));
        }
        std::string text;
        for (const std::string& each : all)
            text += (text.empty() ? "" : ", ") + each;
        return text;
    }
};

} // namespace

// The width in these cases is 32 for each column and 16 more, but at least 240. The height is 32
// for each row and 49 more, with another 33 when there are several categories. So 46 icons in 3
// rows of 16 take 528 by 145.
TEST(PaletteLayout, FillsRowsEvenly) {
    const struct {
        // The last of these is the size of the largest category. With 3 icons shown and 12 at
        // most, the layout has 12 columns, not 3.
        int categories, icons, most;
        int rows, columns;
        double width, height;
    } cases[] = {
        {0, 0, 0, 0, 17, 560, 49},    {1, 5, 5, 1, 5, 240, 81},     {1, 12, 12, 1, 12, 400, 81},
        {1, 17, 17, 1, 17, 560, 81},  {1, 18, 18, 2, 17, 560, 113}, {1, 30, 30, 2, 15, 496, 113},
        {1, 46, 46, 3, 16, 528, 145}, {4, 3, 12, 1, 12, 400, 114},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.icons);
        const palettelayout made = palette_layout(c.categories, c.icons, c.most);
        EXPECT_EQ(made.rows, c.rows);
        EXPECT_EQ(made.columns, c.columns);
        EXPECT_EQ(made.width, c.width);
        EXPECT_EQ(made.height, c.height);
        // Whatever the shape, the icons must fit: 3 rows of 16 have 48 places for 46.
        EXPECT_GE(made.rows * made.columns, c.icons);
    }
}

TEST_F(Palette, InsertsWhatIsClickedAsOneStep) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    // The patcher is unlocked before the palette opens, as it is to be edited.
    patcherview_set_locked(view, 0);
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    ASSERT_NE(palette, nullptr);
    object_method(palette, "open"_sym, view, "objectpalette"_sym);
    ASSERT_NE(palette_patcher(palette), nullptr);
    point(palette, "mouseenter", "viewbox");
    // Pointing at a picture must not insert anything; only letting go of the button does.
    EXPECT_EQ(jpatcher_get_count(p), 0);
    point(palette, "mouseup", "viewbox");
    EXPECT_EQ(jpatcher_get_count(p), 1);
    point(palette, "mouseup", "pack"); // no face of its own: it stands in an object box
    ASSERT_EQ(jpatcher_get_count(p), 2);
    std::string classes;
    // The class is asked of the object in each box, not of the box, and looked for anywhere in the
    // list, so the order in which boxes stand in the patcher doesn't matter.
    for (void* box = jpatcher_get_firstobject(p); box; box = jbox_get_nextobject(box))
        classes += std::string(object_classname(jbox_get_object(box))->name) + " ";
    EXPECT_NE(classes.find("pack"), std::string::npos) << classes;
    object_free(palette);
}

TEST_F(Palette, ShowsACategoryAndExplainsWhatIsUnderTheMouse) {
    if (!runs_on_display())
        return;
    load_external("comment");
    load_external("rondo.line");
    const TestFolder files;
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(files.id("support"));
    // The entries differ on purpose. viewbox names its own picture, while svgcolor gets one after
    // its class and stands in two categories. Neither "unknown" nor pack, whose category isn't
    // inside a "palette", turns up in what is expected below.
    files.write("support/interfaces/obj-qlookup.json", R"({
        "viewbox": {"palette": {"category": ["Basic"], "pic": "face.svg"}, "digest": "Has a face"},
        "svgcolor": {"palette": {"category": ["Basic", "Faces"]}},
        "clickscreen": {"palette": {"category": ["Faces"]}},
        "unknown": {"palette": {"category": ["Faces"]}},
        "pack": {"category": ["Basic"]}})");
    // Reads the file just written, so it has to come after both the new support path and the
    // write, and before a palette opens.
    ASSERT_EQ(objdata_load(), 0);
    _patcherview* const view = show(new_patcher());
    const auto open = [&](const char* command) {
        void* const palette = object_new("box"_sym, "palettepopup"_sym);
        object_method(palette, "open"_sym, view, gensym(command));
        return palette;
    };
    void* palette = open("objectpalette");
    // The names of the tabs stand at y 5 whichever category is chosen. The pictures begin at 12,
    // 45, and the second is 32 further right, at 44.
    const std::string tabs = "Basic 5, Faces 5, ";
    const std::string basic = "svgcolor as svgcolor.svg 12 45, viewbox as face.svg 44 45";
    EXPECT_EQ(seen(palette), tabs + basic);
    // The explanation adds two texts at y 87, the digest and the name of the class. Sorting puts
    // "Has a face 87" behind the tabs and "viewbox 87" ahead of the picture of viewbox.
    point(palette, "mouseenter", "viewbox");
    EXPECT_EQ(seen(palette), "Basic 5, Faces 5, Has a face 87, svgcolor as svgcolor.svg 12 45, "
                             "viewbox 87, viewbox as face.svg 44 45");
    // Leaving must take both texts away again, so the palette reads as it did before.
    point(palette, "mouseleave", "viewbox");
    EXPECT_EQ(seen(palette), tabs + basic);

    // Made once, outside of what is measured, so that only what the palette itself keeps on
    // entering and leaving can be found.
    _jbox* const picture =
        new_box(palette_patcher(palette), "svgcolor", R"({"dataname": "viewbox"})");
    EXPECT_FALSE(keeps_something(
        [=] {
            for (symbol* const what : {"mouseenter"_sym, "mouseleave"_sym})
                object_method(palette, "notify"_sym, nullptr, what, picture, nullptr);
        },
        20));
    object_free(picture);

    const std::vector<_jbox*> clicks = boxes(palette, "clickscreen"_sym);
    ASSERT_EQ(clicks.size(), 2);
    // Each category has one area to click. The one with the larger x belongs to the second tab,
    // Faces.
    const bool first = clicks[0]->patching_rect.x > clicks[1]->patching_rect.x;
    object_method(palette, "clickscreen_mousedown"_sym, clicks[first ? 0 : 1]);
    const std::string faces =
        tabs + "clickscreen as clickscreen.svg 12 45, svgcolor as svgcolor.svg 44 45";
    EXPECT_EQ(seen(palette), faces);
    object_free(palette);
    // Another command and a new palette, yet it opens on Faces: the chosen category outlives the
    // palette in which it was clicked.
    palette = open("anotherpalette"); // where one was last
    EXPECT_EQ(seen(palette), faces);
    object_free(palette);
    path_setsupportpath(before);
}

TEST_F(Palette, ShowsInItsLastTabWhatHasNoneOfItsOwn) {
    if (!runs_on_display())
        return;
    load_external("comment");
    load_external("rondo.line");
    const TestFolder files;
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(files.id("support"));
    // Seven categories, but only five get a tab. F and G have to share the sixth, which is called
    // More.
    files.write("support/interfaces/obj-qlookup.json", R"({
        "viewbox": {"palette": {"category": ["A", "B", "C", "D", "E", "F", "G"]}},
        "pack": {"palette": {"category": ["G"]}}})");
    ASSERT_EQ(objdata_load(), 0);
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    object_method(palette, "open"_sym, show(new_patcher()), "objectpalette"_sym);
    const std::string tabs = "A 5, B 5, C 5, D 5, E 5, More 5, ";
    // It opens on A, where viewbox is the only object.
    EXPECT_EQ(seen(palette), tabs + "viewbox as viewbox.svg 12 45");
    _jbox* last = nullptr;
    // Finds the rightmost area, which is the one of More, without relying on the order of the
    // boxes.
    for (_jbox* const each : boxes(palette, "clickscreen"_sym))
        if (!last || each->patching_rect.x > last->patching_rect.x)
            last = each;
    object_method(palette, "clickscreen_mousedown"_sym, last);
    // viewbox is in both F and G but must take one place only. Were it there twice, pack would not
    // stand at 44, right after it.
    EXPECT_EQ(seen(palette), tabs + "pack as pack.svg 44 45, viewbox as viewbox.svg 12 45");
    object_free(palette);
    path_setsupportpath(before);
}

// What the mouse finds in one of one kind of object, in one of two kinds, and in one of nothing.
TEST_F(Palette, LooksAsStored) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE",
           (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (!runs_on_display())
        return;
    load_externals();
    ListStory story;
    const TestFolder files;
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(files.id("support"));
    FileIndex index;
    // pack has a digest in this index as well as in some of the tables below, so the stored text
    // also shows which of them the palette tells.
    index.describe("box", "pack", R"({"digest": "Makes a list"})");
    std::string many;
    // These are 24 names, more than the 17 that fit in one row. The first opens the brace and the
    // last leaves it open; it is closed where the table is put into the list.
    for (const char* const name :
         {"pack",   "viewbox", "comment", "panel",  "svgcolor", "clickscreen",
          "toggle", "message", "slider",  "dial",   "button",   "number",
          "int",    "float",   "print",   "metro",  "delay",    "counter",
          "gate",   "switch",  "route",   "unpack", "trigger",  "unheardof"})
        many += std::string(many.empty() ? "{" : ", ") + "\"" + name +
                R"(": {"palette": {"category": ["Sorts of Things"]}, "digest": "It is there"})";
    const std::pair<const char*, std::string> palettes[] = {
        {"one kind", many + "}"},
        {"two kinds", R"({"pack": {"palette": {"category": ["Few"]}},
            "viewbox": {"palette": {"category": ["Few", "A Few More"]}, "digest": "Has a face"},
            "panel": {"palette": {"category": ["A Few More"]}}})"},
        {"nothing", "{}"},
    };
    // The name of each table is also the command with which its palette opens, so the category
    // chosen in one doesn't decide where the next begins.
    for (const auto& [what, objects] : palettes) {
        files.write("support/interfaces/obj-qlookup.json", objects);
        ASSERT_EQ(objdata_load(), 0);
        _jpatcher* const p = new_patcher();
        _patcherview* const owner = show(p);
        patcherview_set_locked(owner, 0);
        void* const palette = object_new("box"_sym, "palettepopup"_sym);
        object_method(palette, "open"_sym, owner, gensym(what)); // each has a button of its own
        auto* const view = (_patcherview*)jpatcher_get_firstview(palette_patcher(palette));
        ASSERT_NE(view, nullptr);
        // The count of boxes shows whether a step inserted something, and the size of the canvas
        // whether the palette changed its shape.
        const auto tell = [&](const std::string& step) {
            story.tell(std::string(what) + ", " + step, view);
            story.text += "the patcher has " + std::to_string(jpatcher_get_count(p)) +
                          ", the palette is " + std::to_string(view->canvas->getWidth()) + " by " +
                          std::to_string(view->canvas->getHeight()) + "\n";
        };
        tell("as it opens");
        // The palette of nothing has no picture to point at, so it is told once and goes.
        if (*what == 'n') {
            object_free(palette);
            continue;
        }
        // Tabs move the pictures down by 33, the same amount that several categories add to the
        // height in FillsRowsEvenly: 24 becomes 57.
        const int row = *what == 't' ? 57 : 24; // below the tabs
        hover(*view->canvas, {24, row});
        tell("over the first");
        // One column of 32 further right than the first: 24 becomes 56.
        hover(*view->canvas, {56, row});
        tell("over the second");
        // The upper right corner, away from the pictures, has to end the explanation of the one
        // before.
        hover(*view->canvas, {view->canvas->getWidth() - 2, 2});
        tell("over none");
        // At y 20 this is above the pictures at 57 when there are tabs, but level with them at 24
        // when there are none.
        click(*view->canvas, {view->canvas->getWidth() - 20, 20});
        tell("a click at the right");
        click(*view->canvas, {24, row});
        tell("a click on the first");
        object_free(palette);
    }

    // A box that somebody typed has a palette of nothing, in a window of its own.
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    // The second double click finds the window still there. After it the patcher is freed, as if
    // the window had been closed, so the third has to make a new one from a palette that lost its
    // own.
    for (const char* const step : {"opened", "opened again", "opened once it was closed"}) {
        object_method(palette, "dblclick"_sym);
        auto* const view = (_patcherview*)jpatcher_get_firstview(palette_patcher(palette));
        ASSERT_NE(view, nullptr) << step;
        EXPECT_NE(window_named("Palette"), nullptr) << step;
        story.tell(step, view);
        if (strcmp(step, "opened again") == 0)
            object_free(palette_patcher(palette));
    }
    // Freeing the palette must take its window along.
    object_free(palette);
    EXPECT_EQ(window_named("Palette"), nullptr);
    path_setsupportpath(before);
    // Compared only once everything is told, so one difference doesn't hide the steps after it.
    expect_stored("tests/browser/windows/palette/palettes.txt", story.text);
}

// While it is open, nobody else gets the keys.
TEST_F(Palette, LeavesTheKeysToBoxesThatAwaitText) {
    if (!runs_on_display())
        return;
    _patcherview* const view = show(new_patcher());
    patcherview_set_locked(view, 0);
    std::string stays;
    // A new palette for each name, because a click may end the one before.
    for (const char* const name : {"toggle", "comment", "newobj", "message", "pack"}) {
        void* const palette = object_new("box"_sym, "palettepopup"_sym);
        object_method(palette, "open"_sym, view, gensym(name)); // each has a button of its own
        EXPECT_EQ(juce::Component::getNumCurrentlyModalComponents(), 1) << name;
        point(palette, "mouseup", name);
        // Still modal after the click means that the palette kept the keys. comment, newobj and
        // message begin with typing, so for them it must have let go.
        if (juce::Component::getNumCurrentlyModalComponents())
            stays += std::string(name) + " ";
        object_free(palette);
    }
    // Each name is added with a space behind it, hence the one at the end.
    EXPECT_EQ(stays, "toggle pack ");
}

// A click on the button of another window closes the palette of this one, too.
TEST_F(Palette, OpensInAnotherWindowWithTheClickThatClosedIt) {
    if (!runs_on_display())
        return;
    _patcherview* const views[] = {show(new_patcher()), show(new_patcher())};
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    object_method(palette, "open"_sym, views[0], "objectpalette"_sym);
    ASSERT_EQ(juce::Component::getNumCurrentlyModalComponents(), 1);
    // Hiding the window ends its modal state, but the palette object is still there until the end
    // of the test.
    object_method(jpatcher_get_firstview(palette_patcher(palette)), "hidewindow"_sym);
    ASSERT_EQ(juce::Component::getNumCurrentlyModalComponents(), 0);
    // In its own window, that click only closes it. On a busy machine it may come too late.
    bool refused = false;
    // The palette is refused only shortly after another one closed. When a try comes too late and
    // does open, hiding it starts that short time anew for the next try.
    for (int tries = 0; tries < 20 && !refused; ++tries) {
        void* const again = object_new("box"_sym, "palettepopup"_sym);
        object_method(again, "open"_sym, views[0], "objectpalette"_sym);
        refused = juce::Component::getNumCurrentlyModalComponents() == 0;
        if (!refused)
            object_method(jpatcher_get_firstview(palette_patcher(again)), "hidewindow"_sym);
    }
    EXPECT_TRUE(refused);
    void* const next = object_new("box"_sym, "palettepopup"_sym); // frees itself if it isn't shown
    // Comes right after a refusal for the first view, so it shows that the refusal holds for that
    // view only.
    object_method(next, "open"_sym, views[1], "objectpalette"_sym);
    ASSERT_EQ(juce::Component::getNumCurrentlyModalComponents(), 1);
    object_free(next);
    object_free(palette);
}

// Typed into a patcher by somebody.
TEST_F(Palette, LivesWithoutAnOwner) {
    void* const palette = object_new("box"_sym, "palettepopup"_sym);
    // No patcher was made, as it never opened, and no area is given either. The click must do
    // nothing instead of following a null pointer.
    object_method(palette, "clickscreen_mousedown"_sym, nullptr);
    object_free(palette);
    // Here only making and freeing is tried.
    object_free(object_new("box"_sym, "webtest"_sym));
}

// Whoever makes one may hand it a table, and stand for the view that gets the objects.
TEST_F(Palette, ShowsATableOfItsOwn) {
    setenv("FONTCONFIG_FILE",
           (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (!runs_on_display())
        return;
    load_externals();
    load_theme("default.zubtheme");
    // The beginning of a palette as its maker sees it. The members have to agree with the real
    // object in order and size, because the test writes and reads through a cast; patcher is the
    // same pointer that palette_patcher finds behind the header.
    struct Parts {
        object header;
        object *patcher, *view, *ownerview;
        symbol* command;
        _dictionary* palette;
    };
    // The first table holds what a reader of it must cope with: a 5 where a category should be,
    // one without a name, and several without classes. With its names it also has more than five
    // categories. The second has a single category with secondary classes only.
    const char* const tables[] = {
        R"({"categories": [{"name": "First", "primary_classes": ["button", "calendarstream"],
            "secondary_classes": ["toggle"]}, 5, {"primary_classes": ["dial"]}, {"name": "Empty"},
            {"name": "Four"}, {"name": "Five"}, {"name": "Six"}, {"name": "Seven"}]})",
        R"({"categories": [{"name": "Only One", "secondary_classes": ["toggle", "dial"]}]})",
    };
    WindowStory story;
    for (const char* const table : tables) {
        auto* const palette = (Parts*)object_new("box"_sym, "palettepopup"_sym);
        // The table must be in place before the double click, which makes the patcher.
        palette->palette = parse(table);
        object_method(palette, "dblclick"_sym);
        ASSERT_NE(palette->patcher, nullptr);
        const auto tell = [&](const std::string& step) {
            story.tell(step);
            story.text += "    the window has " + describe(palette->patcher, "defrect") +
                          ", a toolbar " + describe(palette->patcher, "toolbarvisible") + "\n";
        };
        tell("opens");
        // The first table has button and calendarstream but the second has neither, and unheardof
        // is in no table. So the story also tells how objects without an entry are explained.
        for (const char* const name : {"button", "calendarstream", "unheardof"}) {
            point(palette, "mouseenter", name);
            tell(std::string("the mouse comes to ") + name);
        }
        point(palette, "mouseleave", "button");
        tell("and leaves");
        std::vector<_jbox*> clicks = boxes(palette, "clickscreen"_sym);
        // Sorted from left to right, so an index below means the same tab in each run.
        std::sort(clicks.begin(), clicks.end(), [](const _jbox* a, const _jbox* b) {
            return a->patching_rect.x < b->patching_rect.x;
        });
        // The second 1 clicks a tab that is chosen already, and the 0 at the end goes back to the
        // first. An index beyond the tabs of a table is skipped, as the second table has fewer.
        for (const size_t i : {1u, 1u, 2u, 0u})
            if (i < clicks.size()) {
                object_method(palette, "clickscreen_mousedown"_sym, clicks[i]);
                tell("click name " + std::to_string(i));
            }
        point(palette, "mouseup", "button"); // nobody gets it
        object_free(palette);
        story.tell("goes");
    }
    expect_stored("tests/browser/windows/palette/tables.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
