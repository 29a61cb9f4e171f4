// Names by category, with something that answers for them.
#include "browser/windows/lists/querylist.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/lists/HierarchicalListBox.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jdrag.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

using QueryList = ViewTest;

// The file browser knows nothing in this system, so the categories are empty at first.
TEST_F(QueryList, ShowsWhatPassesItsFilter) {
    // The array belongs to the caller, who frees it below; the symbols in it are not freed. The
    // count is asserted before names[12] is read.
    long count = -1;
    symbol** names = nullptr;
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "querylist", R"({"patching_rect": [0, 0, 200, 150]})");
    object_method(box, "getcategories"_sym, &count, &names);
    ASSERT_EQ(count, 13);
    EXPECT_EQ(names[0], "objects"_sym);
    EXPECT_EQ(names[12], "audio"_sym);
    sysmem_freeptr(names);

    atom text;
    // Each ä takes two bytes in UTF-8, so a cut at a fixed number of bytes could split one.
    atom_setsym(&text, "ä very long text that is cut where a character ends: äääääääääääää"_sym);
    // The filter has to be kept by the box, as there is no component yet. The same filter sent
    // again with a view must then change no pixel.
    object_method_typed(box, "perform_filter_contains"_sym, 1, &text, nullptr); // without a view
    _patcherview* const view = show(patcher, 220, 170);
    const juce::Image empty = paint(view);
    object_method_typed(box, "perform_filter_contains"_sym, 1, &text, nullptr);
    // Without an argument this must leave the filter as it is, and so must scrolling to an empty
    // or an unknown category: both pictures are compared pixel by pixel.
    object_method_typed(box, "perform_filter_startswith"_sym, 0, nullptr, nullptr);
    object_method(box, "scrolltocategory"_sym, "midi"_sym);
    object_method(box, "scrolltocategory"_sym, "nothing"_sym);
    const juce::Image again = paint(view);
    bool differs = false, written = false;
    for (int y = 0; y < empty.getHeight(); ++y)
        for (int x = 0; x < empty.getWidth(); ++x) {
            differs |= empty.getPixelAt(x, y) != again.getPixelAt(x, y);
            // The pixel at 5, 5 stands for the background; any other colour means that something
            // was drawn.
            written |= empty.getPixelAt(x, y) != empty.getPixelAt(5, 5);
        }
    EXPECT_FALSE(differs);
    EXPECT_TRUE(written); // what is missing

    // Once somebody does.
    for (int i = 0; i < 25; ++i)
        querylist_additem("patchers"_sym, gensym(("verse " + std::to_string(i)).c_str()),
                          "patcher"_sym);
    // Contains "verse" but doesn't begin with it, so this category shows under the first filter
    // and goes under the second.
    querylist_additem("midi"_sym, "Reverse"_sym, "midi"_sym);
    const auto filter = [box](const char* message, const char* text) {
        atom a;
        atom_setsym(&a, gensym(text));
        object_method_typed(box, gensym(message), 1, &a, nullptr);
    };
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &shown);
    // The list is the first child of what the view holds for the box. Casting to a reference
    // throws if it is anything else, so no null check is needed.
    auto& list = dynamic_cast<HierarchicalListBox&>(*shown->getChildComponent(0));
    filter("perform_filter_contains", "verse");
    EXPECT_EQ(list.getNumRows(), 2); // two closed categories
    filter("perform_filter_startswith", "verse");
    EXPECT_EQ(list.getNumRows(), 1);
    // The index counts categories, hidden ones included, and not rows: "patchers" is at 9 although
    // its header is the one row shown. Opened, it has 1 header and 10 of its 25 names, hence 11.
    list.toggleHeaderOpen(list.getModel()->getSectionAtIndex(9));
    EXPECT_EQ(list.getNumRows(), 11); // the first ten
    save(paint(view), "querylist.png");
    OffscreenWindow window(view);
    // Row 0 is the header and row 1 "verse 0", so "verse 1" is row 2 and "verse 2" is row 3, the
    // one at y 77.
    window.click({60, 55});
    EXPECT_EQ(object_attr_getsym(box, "selectedname"_sym), "verse 1"_sym);
    std::string dragged; // at two clicks, as if it had been dragged into the patcher
    // The drag is read while the message is being handled. The space after each name would show a
    // second message, as "verse 2 verse 2 ".
    Listener listener([&](symbol* message, void*, void* data) {
        if (message == "fakedrag"_sym)
            dragged += std::string(jdrag_getitemstring((_jdrag*)data, 0, 0, 0)) + " ";
    });
    listener.attach(box);
    window.double_click({60, 77});
    EXPECT_EQ(dragged, "verse 2 ");
    // Goes back to "verse 1", so that the down key has to move the choice to reach "verse 2".
    window.click({60, 55});
    listener.detach(box);
    list.keyPressed(juce::KeyPress(juce::KeyPress::downKey));
    EXPECT_EQ(object_attr_getsym(box, "selectedname"_sym), "verse 2"_sym);
    juce::SparseSet<int> rows;
    // The end of a juce range is left out, so these are rows 3 and 4, and the first item is "verse
    // 2".
    rows.addRange({3, 5});
    // Kept in a variable because toRawUTF8() points into the string, which must live until the
    // drag has been made from it.
    const juce::String text_of_drag = list.getDragSourceDescription(rows).toString();
    _jdrag* const drag = jdrag_fromstring(text_of_drag.toRawUTF8());
    ASSERT_NE(drag, nullptr);
    EXPECT_STREQ(jdrag_getitemstring(drag, 0, 0, 0), "verse 2");
    EXPECT_EQ(jdrag_matchdragrole(drag, "patcher"_sym, 0), 1);

    // What is chosen goes with its row, not with its place.
    ASSERT_EQ(list.getSelectedRow(), 3);
    // Matches "verse 2" and "verse 20" to "verse 24", so the chosen row moves from 3 to 1, right
    // below the header.
    filter("perform_filter_startswith", "verse 2");
    EXPECT_EQ(list.getSelectedRow(), 1);
    // "verse 2" no longer passes, so nothing is selected, rather than whatever now has its place.
    filter("perform_filter_startswith", "verse 1");
    EXPECT_EQ(list.getSelectedRow(), -1);
    // Case counts, and a category without a match loses its header too.
    filter("perform_filter_startswith", "Verse");
    EXPECT_EQ(list.getNumRows(), 0);
}

TEST_F(QueryList, LooksAsStored) {
    ListStory story;
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "querylist", R"({"patching_rect": [0, 0, 200, 300]})");
    _patcherview* const view = show(patcher, 220, 320);
    OffscreenWindow window(view);
    story.tell("nothing asked", view);
    const auto filter = [box](const char* message, const char* text) {
        atom a;
        atom_setsym(&a, gensym(text));
        object_method_typed(box, gensym(message), 1, &a, nullptr);
    };
    filter("perform_filter_contains", "nothing of that name");
    story.tell("nothing found", view);
    // These names don't contain "verse", nor do those of the test above contain "chorus", so
    // neither test's items can match the other's filter.
    for (int i = 0; i < 25; ++i)
        querylist_additem("patchers"_sym, gensym(("chorus " + std::to_string(i)).c_str()),
                          "patcher"_sym);
    for (const char* category : {"objects", "midi", "audio", "images"})
        querylist_additem(gensym(category), gensym((std::string("Rechorus ") + category).c_str()),
                          gensym(category));
    filter("perform_filter_contains", "chorus");
    story.tell("closed categories", view);
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &shown);
    auto& list = dynamic_cast<HierarchicalListBox&>(*shown->getChildComponent(0));
    for (int section : {9, 0}) {
        list.toggleHeaderOpen(list.getModel()->getSectionAtIndex(section));
        story.tell("open category " + std::to_string(section), view);
    }
    // Both clicks go to fixed places, so they depend on the two categories opened above; another
    // order or filter would put other rows there.
    window.click({60, 80});
    story.tell("click a row", view);
    window.click({150, 55});
    story.tell("show more", view);
    object_method(box, "scrolltocategory"_sym, "audio"_sym);
    story.tell("scroll to sounds", view);
    // Eleven names begin with this: "chorus 1" and "chorus 10" to "chorus 19". The "Rechorus" ones
    // drop out. The two filters after it leave a single name each.
    filter("perform_filter_startswith", "chorus 1");
    story.tell("those that begin with it", view);
    for (const char* const one : {"chorus 10", "chorus 11"}) {
        filter("perform_filter_startswith", one);
        story.tell(one, view);
    }
    expect_stored("tests/browser/windows/lists/querylist.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
