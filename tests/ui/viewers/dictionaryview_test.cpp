// The trees of dict.view, as people see them, and what keeps them up to date.
#include "files/paths/pathobject.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/shown.h"
#include "tests/ui/tables/support/table.h"
#include "tests/view/support/offscreenwindow.h"
#include "ui/viewers/DictionaryViewComponent.h"
#include "ui/viewers/dictionaryview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/hashtab.h"
#include "zub/jcolor.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstring>
#include <filesystem>
#include <thread>

namespace {

// Puts a dict.view box into the patcher of the view that TableTest made. Tests give the box a
// dictionary, call settle, and compare the text that rows makes of the tree.
class DictionaryView : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        patcher = (_jpatcher*)view->patcher;
        box = new_box(patcher, "dict.view", R"({"patching_rect": [10, 10, 300, 240]})");
        ASSERT_NE(box, nullptr);
    }

    // The caller's, under the name.
    static _dictionary* named(const char* name, const char* json) {
        symbol* key = gensym(name);
        return dictobj_register(parse(json), &key);
    }
    // The message alone isn't enough: the tree is compared only after settle.
    void show_name(const char* name) {
        atom a;
        atom_setsym(&a, gensym(name));
        object_method_typed(box, "dictionary"_sym, 1, &a, nullptr);
        settle();
    }
    // The queue goes first, so that messages posted by its work are handled in the same call.
    static void settle() {
        sched_dequeue();
        handle_messages();
    }
    // A box has a component in each view that shows it, so the view has to be asked. The result is
    // null if there is none or it has another type.
    static DictionaryViewComponent* component(_patcherview* shownin, void* of) {
        juce::Component* found = nullptr;
        object_method(shownin, "getcontainedcomponent"_sym, of, &found);
        return dynamic_cast<DictionaryViewComponent*>(found);
    }
    // Without an argument this is the tree in the fixture's view. The box must have a component
    // there, since the pointer isn't checked.
    juce::TreeView& tree(_patcherview* shownin = nullptr) {
        return component(shownin ? shownin : view, box)->getTreeView();
    }
    // All rows that can be seen, each with a "-" for each level.
    static std::string rows(juce::TreeView& tree) {
        std::string all;
        // Only rows inside open branches are counted, so closing a branch shortens the text.
        for (int i = 0; i < tree.getNumRowsInTree(); ++i) {
            juce::TreeViewItem* const item = tree.getItemOnRow(i);
            // The root has no row but counts as a parent, so an entry at the top gets one "-" and
            // an entry of a dictionary within it gets two.
            for (const auto* up = item->getParentItem(); up; up = up->getParentItem())
                all += "-";
            all += " " + item->getAccessibilityName().toStdString() + "\n";
        }
        return all;
    }
    // Rows are 20 pixels high and the point is in the middle of one: row 3 gives y = 70 in the
    // tree, then converted to the window's coordinates. This holds only while the tree isn't
    // scrolled.
    static juce::Point<float> on_row(juce::TreeView& tree, int row, int x) {
        return tree.getTopLevelComponent()
            ->getLocalPoint(&tree, juce::Point<int>(x, 20 * row + 10))
            .toFloat();
    }

    _jpatcher* patcher = nullptr;
    _jbox* box = nullptr;
};

// Takes the name without its ending: "light" becomes "light.zubtheme". A failed ASSERT leaves only
// this function, and the calling test goes on.
void load_theme_and_styles(const char* name) {
    const auto folder = std::filesystem::absolute("resources/interfaces/themes").string();
    const std::string file = std::string(name) + ".zubtheme";
    ASSERT_EQ(jcolor_loadtheme(file.c_str(), pathid_fromdiskpath(folder), JCOLOR_STYLEDEFAULTS), 0);
}

} // namespace

TEST_F(DictionaryView, ShowsEveryKindOfEntryInOrder) {
    _dictionary* const d = named("kinds", R"({
        "z": 1, "a": 2.5, "text": "two words", "k": [1, 2, 3],
        "sub": {"y": {"deep": 7}, "none": {}, "b": 0},
        "mixed": [{"x": 1}, 4, [5, 6], ["one", [8]]]})");
    // JSON can't express these: no object at all, an object that isn't a dictionary, and a plain
    // number after them to show that the rest still comes.
    atom odd[3] = {};
    atom_setobj(odd, nullptr);
    atom_setobj(odd + 1, hashtab_new(0));
    atom_setlong(odd + 2, 9);
    dictionary_appendatomarray(d, "odd"_sym, atomarray_new(3, odd));
    show_name("kinds");
    // Entries keep the order they were written in, not that of the alphabet. An array of plain
    // values takes one row. One that holds dictionaries or mixed arrays becomes a branch with its
    // length in brackets and items counted from 1, and [8] within it reads as a plain 8.
    EXPECT_EQ(rows(tree()), "- z: 1\n"
                            "- a: 2.5\n"
                            "- text: \"two words\"\n"
                            "- k: 1 2 3\n"
                            "- sub\n"
                            "-- y\n"
                            "--- deep: 7\n"
                            "-- none\n"
                            "-- b: 0\n"
                            "- mixed (4)\n"
                            "-- 1\n"
                            "--- x: 1\n"
                            "-- 2: 4\n"
                            "-- 3: 5 6\n"
                            "-- 4 (2)\n"
                            "--- 1: one\n"
                            "--- 2: 8\n"
                            "- odd (3)\n"
                            "-- 1: <empty>\n"
                            "-- 2: <empty>\n" // can't be copied
                            "-- 3: 9\n");
    // The table is still the test's own, so it is freed here, apart from the dictionary.
    object_free(odd[1].value.as_obj);
    object_free(d);
}

TEST_F(DictionaryView, FollowsItsDictionaryInAllViews) {
    _dictionary* const one = named("one", R"({"a": 1, "b": {"c": 2}})");
    _dictionary* const two = named("two", R"({"d": {"e": 3}})");
    // A second view of the same patcher gives the box a second component, and both have to follow.
    _patcherview* const second = show(patcher);
    EXPECT_EQ(rows(tree()), "");
    show_name("one");
    EXPECT_EQ(rows(tree()), "- a: 1\n- b\n-- c: 2\n");
    EXPECT_EQ(rows(tree(second)), rows(tree()));

    dictionary_appendlong(one, "a"_sym, 5);
    // The change is announced from another thread, which has ended before settle brings the trees
    // up to date on this one.
    std::thread([one] { object_notify(one, "modified"_sym, nullptr); }).join();
    settle();
    EXPECT_EQ(rows(tree()), "- a: 5\n- b\n-- c: 2\n");
    EXPECT_EQ(rows(tree(second)), rows(tree()));

    show_name("nobody"); // the other stays
    EXPECT_EQ(rows(tree()), "- a: 5\n- b\n-- c: 2\n");
    // Here the box gets the dictionary itself, not its name.
    object_method(box, "setdictionary"_sym, two);
    settle();
    EXPECT_EQ(rows(tree()), "- d\n-- e: 3\n");
    // The closed branch tells whether the tree was filled again, as filling opens every branch. It
    // stays closed after the notice from the first dictionary and opens after the one from the
    // second.
    tree().getItemOnRow(0)->setOpen(false);
    object_notify(one, "modified"_sym, nullptr); // not shown any more
    settle();
    EXPECT_EQ(rows(tree()), "- d\n");
    object_notify(two, "modified"_sym, nullptr);
    settle();
    EXPECT_EQ(rows(tree()), "- d\n-- e: 3\n");

    object_free(second);
    object_free(one);
    // The box let go of this one when it took the other, so freeing it removes the name as well.
    EXPECT_EQ(object_findregistered("dictionary"_sym, "one"_sym), nullptr);
    object_free(two); // the box keeps it
    object_method(box, "bang"_sym);
    settle();
    EXPECT_EQ(rows(tree()), "- d\n-- e: 3\n");
    // The box held the last reference to the second dictionary, so the name goes with the box.
    object_free(box);
    EXPECT_EQ(object_findregistered("dictionary"_sym, "two"_sym), nullptr);

    // A dictionary without a name gets one, and still belongs to its owner.
    box = new_box(patcher, "dictionaryview", "{}");
    _dictionary* const unnamed = parse(R"({"f": 4})");
    object_method(box, "setdictionary"_sym, unnamed);
    settle();
    EXPECT_EQ(rows(tree()), "- f: 4\n");
    // The box goes first, and the dictionary must still be valid for its owner to free.
    object_free(box);
    object_free(unnamed);
}

TEST_F(DictionaryView, OpensBranchesByTheirTriangles) {
    _dictionary* const d = named("branches", R"({"a": {"b": {"c": 1}}, "d": 2})");
    show_name("branches");
    patcherview_set_locked(view, 1);
    OffscreenWindow window(view);
    settle();
    // All open, the rows are a, b, c and d. The triangle of a is at x = 10 and that of b, one
    // level deeper, at 33. Closing b leaves 3 rows and closing a leaves 2. Row 1 is then d, which
    // has nothing to open. Opening a brings back all 4, because b was left open.
    const struct {
        int row, x, rows;
    } clicks[] = {
        {0, 40, 4}, // the label
        {1, 10, 4}, // left of the triangle
        {1, 33, 3}, {1, 33, 4}, {0, 10, 2}, {1, 10, 2}, {0, 10, 4},
    };
    for (const auto& each : clicks) {
        window.click(on_row(tree(), each.row, each.x));
        settle();
        EXPECT_EQ(tree().getNumRowsInTree(), each.rows) << each.row << " " << each.x;
    }
    // A double click on a label opens or closes its branch. On a triangle its two clicks cancel
    // each other, and on d, a plain entry, it does nothing.
    const struct { int row, x, rows; } twice[] = {{0, 40, 2}, {0, 40, 4}, {1, 33, 4}, {3, 40, 4}};
    for (const auto& each : twice) {
        window.double_click(on_row(tree(), each.row, each.x));
        settle();
        EXPECT_EQ(tree().getNumRowsInTree(), each.rows) << each.row << " " << each.x;
    }
    object_free(d);
}

TEST_F(DictionaryView, HasTheColoursOfItsBox) {
    _dictionary* const d = named("look", R"({"name": "sample", "tempo": 120,
        "steps": [1, 0, 0, 1], "voice": {"waveform": "triangle",
        "envelope": {"attack": 10, "decay": 200}}, "chords": [[60, 64, 67], {"root": 65}]})");
    for (const char* theme : {"default", "light"}) {
        // The theme comes before the patcher and the box, so that both are made under it.
        load_theme(theme);
        load_theme_and_styles(theme);
        _jpatcher* const p = new_patcher();
        _patcherview* const shown = show(p, 300, 300);
        box = new_box(p, "dict.view", R"({"patching_rect": [10, 10, 260, 270]})");
        patcherview_set_locked(shown, 1);
        show_name("look");
        const juce::Image image = paint(shown, 2);
        save(image, (std::string("dictionaryview-") + theme + ".png").c_str());
        const auto* const x = (_dict_view*)box;
        // The picture is painted at twice the size, so all is doubled: row 1 is read at y = 2 *
        // (10 + 20 + 10) = 80, where the first 10 is the top of the box. The x is near the right
        // edge, clear of the text.
        const auto at = [&](int row) {
            return image.getPixelAt(2 * 250, 2 * (10 + 20 * row + 10));
        };
        // The expected colours are read from the box, so the test holds for whatever the theme
        // defines.
        EXPECT_EQ(at(0), juce_color_from_jrgba(x->stripecolor));
        EXPECT_EQ(at(1), juce_color_from_jrgba(x->bgcolor));
        EXPECT_EQ(at(2), at(0));
        // The dictionary fills rows 0 to 11. Row 12 would have a stripe by its number, but the
        // empty space has the plain background.
        EXPECT_EQ(at(12), at(1)); // below the last row
        // If both colours were equal, the checks above would prove nothing about stripes.
        EXPECT_NE(at(0), at(1));
    }
    // The loaded colours outlive this test, so the default ones are put back for those that
    // follow.
    load_theme_and_styles("default");
    object_free(d);
}

TEST_F(DictionaryView, DrawsItsRowsAsStored) {
    const OffscreenWindow window(view);
    std::string all;
    // Every state is added to one text that is compared at the end, so the order of these calls is
    // part of what is stored.
    const auto look = [&](const std::string& what) {
        settle();
        all += what + "\n" + shown_again(*component(view, box));
    };
    patcherview_set_locked(view, 0);
    look("empty");
    patcherview_set_locked(view, 1);
    look("empty and locked");
    _dictionary* const d = named("drawn", R"({"name": "two words", "voice": {"wave": "saw",
        "envelope": {"attack": 10}}, "steps": [1, 0], "mixed": [{"x": 1}, 4]})");
    show_name("drawn");
    look("filled");
    // Row 1 is "voice", a branch that has another one inside.
    tree().getItemOnRow(1)->setOpen(false);
    look("closed");
    for (const char* const name : {"textcolor", "bgcolor", "stripecolor"}) {
        // The first letter of the name picks the colour, so that each of the three differs from
        // the others in the drawing.
        const _jrgba color{*name == 't' ? 1. : 0, *name == 'b' ? 1. : 0, 0.5, 1};
        object_attr_setjrgba(box, gensym(name), &color);
        look(name);
    }
    // At 20 pixels a row, a height of 70 has room for three rows and a half, which leaves
    // something to scroll.
    const _rect narrow{10, 10, 60, 70};
    jbox_set_rect_for_sym(box, "patching_rect"_sym, &narrow);
    look("narrow");
    // Moves by the height of one row.
    tree().getViewport()->setViewPosition(0, 20);
    look("scrolled");
    // Fills the tree again while it is scrolled and has a closed branch.
    object_notify(d, "modified"_sym, nullptr);
    look("filled again");
    expect_stored("tests/ui/viewers/tree.txt", all);
    object_free(d);
}

TEST_F(DictionaryView, FillsAWindowOfItsOwn) {
    if (!runs_on_display())
        return;
    // A lambda can't name itself, so it is passed to itself to search the children, depth first.
    const auto find = [](const auto& self, juce::Component* in) -> DictionaryViewComponent* {
        if (auto* const found = dynamic_cast<DictionaryViewComponent*>(in))
            return found;
        for (juce::Component* const child : in->getChildren())
            if (auto* const found = self(self, child))
                return found;
        return nullptr;
    };
    // Goes through all windows on the desktop and gives null if none has such a component, which
    // is how the test sees that the window has closed.
    const auto shown = [&find] {
        DictionaryViewComponent* found = nullptr;
        for (int i = 0; !found && i < juce::Desktop::getInstance().getNumComponents(); ++i)
            found = find(find, juce::Desktop::getInstance().getComponent(i));
        return found;
    };
    void* const x = object_new("box"_sym, "dvwindow"_sym);
    ASSERT_NE(x, nullptr);
    for (int i = 0; i < 2; ++i) { // the second time brings it to the front
        object_method(x, "dblclick"_sym);
        settle();
    }
    DictionaryViewComponent* const found = shown();
    ASSERT_NE(found, nullptr);
    EXPECT_GT(found->getTreeView().getNumRowsInTree(), 10);
    EXPECT_NEAR(found->getWidth(), 600, 40);
    juce::Component* const window = found->getTopLevelComponent();
    // The accepted ranges, 460 to 540 and 660 to 740, don't meet, so a component that keeps its
    // width fails.
    for (const int width : {500, 700}) {
        window->setSize(width, 450);
        settle();
        EXPECT_NEAR(found->getWidth(), width, 40);
    }
    auto* const canvas = found->findParentComponentOfClass<PatcherComponent>();
    // It has nothing to be saved.
    EXPECT_FALSE(object_attr_getchar(canvas->getPatcher(), "dirty"_sym));
    // Freeing the object must be enough to close its window.
    object_free(x); // with its window
    settle();
    EXPECT_EQ(shown(), nullptr);

    // Another one shows a file.
    const TestFolder files;
    files.write("two.json", R"({"one": 1, "two": 2})");
    files.write("list.json", "[1, 2]");
    // These are static because the function below is stored as a plain pointer and can't capture
    // anything.
    static t_pathid folder;
    static const char* chosen;
    folder = files.id();
    const KeptDesktop desktop;
    // Answers in place of the file dialog: it fills in name and folder, and returns nonzero when
    // nothing was chosen, as if the user had cancelled.
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, chosen ? chosen : "");
        *path = folder;
        return !chosen;
    };
    void* const y = object_new("box"_sym, "dvwindow"_sym);
    // The good file comes first, so that the three that bring nothing have something they could
    // wrongly remove.
    const std::pair<const char*, const char*> files_read[] = {
        {"two.json", ""},
        {nullptr, ""}, // cancelled: it keeps what it has, as it does after the others
        {"list.json", "cannot read dictionary: \"list.json\" holds something else"},
        {"none.json", "cannot read dictionary: -1"},
    };
    // Clears what was posted so far, so that each comparison below sees only its own message.
    posted();
    for (const auto& [name, error] : files_read) {
        chosen = name;
        object_method(y, "read"_sym, ps_);
        settle();
        EXPECT_EQ(posted(), error);
    }
    object_method(y, "dblclick"_sym);
    settle();
    ASSERT_NE(shown(), nullptr);
    // Both entries of "two.json" are still there after the cancelled and failed reads.
    const int rows = shown()->getTreeView().getNumRowsInTree();
    EXPECT_TRUE(rows == 2 || rows == 3) << rows; // with or without the root
    object_free(y);
    settle();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
