// The list of objects by category: what the patch around it asks, and what it hears.
#include "browser/reference/objectinfo.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/view/support/view.h"
#include "ui/lists/HierarchicalListBox.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <optional>

// Drives one box that lists objects by category through filters, clicks, disclosing, scrolling and
// a change of windows. After each step it writes down what the box told its listener and what the
// box answers when asked. The objects come from a table in the test's own support folder, which
// has to be loaded before the box is made. All of it gathers in one text that is compared with a
// stored one at the end, so the order and the names of the steps are part of what is expected.
class ObjectsByCategory : public ViewTest, public TestFolder {};

TEST_F(ObjectsByCategory, IsAsStored) {
    // The support path belongs to the whole process, so the old one is kept here and put back
    // before the stored text is compared.
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(id("support"));
    std::string table = R"({"metro": {"category": ["Time", "Basic"], "digest": "Bangs again"},
        "delay": {"category": ["Time"], "digest": "A bang that comes later"},
        "hidden": {"category": ["Unlisted"], "digest": "Nobody sees it"},
        "silent": {"category": ["Basic"]})";
    for (int i = 10; i < 24; ++i) // more than are shown at first
        table += ", \"wave" + std::to_string(i) + R"(": {"category": ["Sound"], "digest": "Hums"})";
    // The closing brace comes only now, so that the loop could go on adding entries to the open
    // table.
    write("support/interfaces/obj-qlookup.json", table + "}");
    ASSERT_EQ(objdata_load(), 0);

    ListStory story;
    std::string told;
    // With "attr_modified" the data is the attribute, whose name has to be asked for. With other
    // messages it is read as a symbol or null, and "free" is left out before that happens.
    Listener listener([&](symbol* message, void* sender, void* data) {
        if (message == "attr_modified"_sym)
            told += std::string("  ") + ((symbol*)object_method(data, "getname"_sym))->name +
                    " becomes " + describe(sender, "selectedname") + "\n";
        else if (message != "free"_sym)
            told += std::string("  ") + message->name + " " +
                    (data ? ((symbol*)data)->name : "none") + "\n";
    });
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "obc", R"({"patching_rect": [0, 0, 220, 260]})");
    ASSERT_NE(box, nullptr);
    listener.attach(box);
    _patcherview* view = nullptr;
    std::optional<ListWindow> window;
    // Without a view only the name of the step is written, since there is nothing to look at.
    // Taking `told` empties it, so what the box said stands under the step that caused it.
    const auto tell = [&](const std::string& step) {
        if (view)
            story.tell(step, view);
        else
            story.text += step + "\n";
        long count = 0;
        symbol** names = nullptr;
        symbol* name = nullptr;
        object_method(box, "getcategories"_sym, &count, &names);
        object_method(box, "getname"_sym, &name);
        story.text += std::exchange(told, {}) + "  categories";
        for (long i = 0; i < count; ++i)
            story.text += std::string(" ") + names[i]->name;
        // The array is the caller's to free, but the symbols in it are not.
        if (names)
            sysmem_freeptr(names);
        story.text += ", rows " + std::to_string((long)object_method(box, "count"_sym)) +
                      ", chosen '" + name->name + "'\n";
    };
    using Passes = long (*)(void*, symbol*, const char*, long, symbol*);
    // The text travels as the data pointer, so the lambda captures nothing and can become a plain
    // function pointer. An empty text sends a null function, which lets everything through.
    const auto filter = [&](const char* text) {
        const Passes passes = [](void* data, symbol* name, const char* digest, long, symbol*) {
            return (long)(strstr(name->name, (const char*)data) ||
                          (digest && strstr(digest, (const char*)data)));
        };
        object_method(box, "performfilter"_sym, *text ? passes : (Passes) nullptr, text, 0L, 0L,
                      nullptr);
    };
    const auto open_window = [&] {
        view = show(patcher, 240, 280);
        window.emplace(*view->canvas, 240, 280);
    };
    // The canvas leaves the window before either is destroyed. `view` becomes null, which tells
    // `tell` that there is no window now.
    const auto close_window = [&] {
        window->window.removeChildComponent(view->canvas);
        window.reset();
        object_free(std::exchange(view, nullptr));
    };
    const auto list = [&]() -> HierarchicalListBox& {
        juce::Component* shown = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &shown);
        return dynamic_cast<HierarchicalListBox&>(*shown->getChildComponent(0));
    };
    // Worked out anew for each click, because filtering and closing a category move the rows. Row
    // 0 is the heading of a category, so the first object is in row 1.
    const auto place_of = [&](int row) {
        return window->window.getLocalPoint(&list(), list().getRowPosition(row, true).getCentre());
    };

    tell("nothing asked");
    filter("");
    tell("all, without a window");
    open_window();
    tell("in a window");
    filter("");
    tell("all");
    window->click(place_of(1).x, place_of(1).y);
    tell("click the first object");
    window->click(place_of(2).x, place_of(2).y, juce::ModifierKeys::altModifier);
    tell("click the second one with a key");
    window->click(place_of(2).x, place_of(2).y);
    tell("click it again");
    window->double_click(place_of(1).x, place_of(1).y);
    tell("click the first one twice");
    window->click(place_of(0).x, place_of(0).y);
    tell("close a category");
    filter("a"); // which leaves out "metro", but for what it does
    tell("those with an a");
    filter("wave2");
    tell("few of one category");
    filter("zz");
    tell("none");
    filter("");
    tell("all again, as they were left");
    // Two of these names belong to no category in the table: "unheardof" and the empty one.
    for (const char* const category : {"Sound", "unheardof", "Time", ""}) {
        object_method(box, "disclosecategory"_sym, gensym(category));
        tell(std::string("open '") + category + "'");
    }
    void* const section = list().getModel()->getSectionAtIndex(1);
    list().getModel()->sectionSetShowsAll(section, false);
    // The model was changed behind the list's back, so the list has to ask it again for its rows.
    list().updateContent();
    tell("the first few of a category");
    for (const char* const category : {"Time", "unheardof", "Basic"}) {
        object_method(box, "scrolltocategory"_sym, gensym(category));
        tell(std::string("scroll to ") + category);
    }
    // The box outlives its window: it is asked once without any view, then shown in a second one.
    close_window();
    tell("its window closes");
    open_window();
    filter("");
    tell("in another one");
    close_window();
    object_free(box);
    path_setsupportpath(before);
    expect_stored("tests/browser/windows/lists/objectsbycategory.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
