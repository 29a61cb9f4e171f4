// The console as a page, without a window: what its commands, search rows and settings make of it,
// compared whole with page.txt.
#include "files/types/filetype.h"
#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/console/support/console.h"
#include "tests/ui/support/interface.h"
#include "ui/console/EventViewerComponent.h"
#include "ui/console/ZubWindowEventViewerModel.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindow.h"
#include "ui/console/zubwindowcontroller.h"
#include "ui/dialogs/fontpanel.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cmath>
#include <functional>

namespace {

class ConsolePage : public ConsoleTest {
protected:
    // Makes a page as the sidebar would have it, without a window. The page is a patcher view, and
    // the controller that the tests speak to is the owner of that view.
    void SetUp() override {
        ConsoleTest::SetUp();
        read_interface();
        console_definepreferences();
        for (const char* const name : {"comment", "panel", "rondo.line"})
            load_external(name);
        view = (_patcherview*)zubwindowcontroller_drawer();
        ASSERT_NE(view, nullptr);
        x = (_zubwindowcontroller*)view->owner;
        // Gives the view a method that only raises a flag, so that state() can tell whether a step
        // asked for the buttons to be refreshed.
        object_addmethod(
            view, (method) + [](void*) { refreshed = true; }, "commandupdate", ATYPE_CANT, 0);
        resize(400, 300);
    }
    void TearDown() override {
        object_free(x->patcher);
        list();
        ConsoleTest::TearDown();
    }
    void resize(double width, double height) {
        const _rect rect{0, 0, width, height};
        patcherview_set_rect(view, &rect);
    }
    // Sends the command to the controller as a message without arguments. Its result is dropped,
    // since the tests look at the state of the page instead.
    void run(const char* command) {
        atom result;
        object_method_typed(x, gensym(command), 0, nullptr, &result);
    }
    // Finds the list through the component that the view holds for the viewer box. The cast is
    // used unchecked, so the viewer box has to be there still.
    juce::IrregularListBox& rows() const {
        void* found = nullptr;
        object_method(view, "getcontainedcomponent"_sym, x->viewerbox, &found);
        return dynamic_cast<EventViewerComponent*>((juce::Component*)found)->getListBox();
    }

    // Gives the rectangle as four whole numbers, each with a space before it, as in " 0 0 400
    // 300". Rounding keeps small fractions out of the stored texts.
    static std::string place(const _jbox* box) {
        const _rect& r = box->patching_rect;
        std::string text;
        for (const double each : {r.x, r.y, r.width, r.height})
            text += " " + std::to_string(std::lround(each));
        return text;
    }
    // Writes down all that a step may have changed: the lines shown and selected, what the store
    // holds, where the list is, the commands and the search rows. Calling it also clears the
    // refreshed flag, so each record tells only of its own step.
    std::string state() {
        list();
        std::string text = "    shows";
        for (const Postrow* const row : zubviewerbox_getshown(x->viewerbox))
            text += " " + row->text + ",";
        text += "\n    selected";
        for (const Postrow* const row : zubviewerbox_makeselectedarray(x->viewerbox))
            text += " " + row->text + ",";
        // Null when no selected line leads to a box, and then the record says nothing of one.
        const auto* const box = (_jbox*)object_attr_getobj(x, "selectedboxes"_sym);
        text += box ? " in box " + std::string(box->id->name) : "";
        text += "\n    of";
        for (const symbol* const name : store().getClasses())
            text += " " + std::string(name->name);
        text += ", " + std::to_string(store().getPosters().size()) + " objects, " +
                std::to_string(store().getPatchers().size()) + " patchers";
        text += "\n    list at" + place(&x->viewerbox->box) + "\n    can";
        for (const char* const command :
             {"cut", "copy", "clr", "selectall", "windsaveas", "windsave", "showonlyerrors",
              "reveal", "dialog", "zubclearall", "closesidebar", "sidebarpatcherzubwindow",
              "sidebarsearchbarenabler", "titleenabler", "addsearchrow", "now", "showtimestamps"}) {
            long ticked = 0;
            // An enabled command is written by its name and a ticked one gets a star, so " now*"
            // is both. The state of the tick only counts if the call returns 0.
            if (object_commandenabled(x, gensym(command)))
                text += " " + std::string(command);
            if (!jmenu_command_getstate(gensym(command), &ticked) && ticked)
                text += "*";
        }
        text += "\n";
        // The rows are listed in the controller's order, each with the texts of its three labels,
        // so that a change of order shows in the record as well.
        for (const _searchrow* const row : *x->searchrows)
            text += "    search " + std::to_string(row->criterion) + " " + *row->name + ": " +
                    said(row, SEARCH_CRITERIONLABEL) + " " + said(row, SEARCH_ISLABEL) + " " +
                    said(row, SEARCH_VALUELABEL) + "\n";
        text += std::exchange(refreshed, false) ? "    its buttons are refreshed\n" : "";
        return text;
    }
    // Asks the text field of one box for its text. The quotes make an empty label visible as ''.
    static std::string said(const _searchrow* row, searchbox box) {
        return "'" +
               std::string((const char*)object_method(row->boxes[box]->textfield, "getptr"_sym)) +
               "'";
    }
    // Lists the boxes of every search row with class and rectangle, to show how a row shares out
    // the width of the page.
    std::string places() const {
        std::string text;
        for (const _searchrow* const row : *x->searchrows)
            for (const _jbox* const box : row->boxes)
                text +=
                    "    " + std::string(object_classname((void*)box)->name) + place(box) + "\n";
        return text;
    }

    // Static because the method that sets it is a plain function and can't capture the fixture.
    static inline bool refreshed; // the buttons of the page
    _patcherview* view = nullptr;
    _zubwindowcontroller* x = nullptr;
};

} // namespace

TEST_F(ConsolePage, IsAsStoredAfterEachStep) {
    _jpatcher* const verse = new_patcher(R"({"name": "verse"})");
    _jbox* const box = new_box(verse, "viewbox", R"({"id": "first"})");
    const auto search = [&](const char* text) { object_method(x, "performsearch"_sym, text); };
    // Each step works on what the ones before it left, so their order is part of the stored text.
    // Commands such as showonlyerrors switch something over, which is why they come in pairs, the
    // second one undoing the first.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it begins", [] {}},
        {"four lines",
         [&] {
             // Two lines come from boxes of the patcher and two from no object, and they differ in
             // kind, so the filters in the later steps have something to keep and something to
             // drop.
             post(box, "one");
             post(nullptr, "two", 1);
             post(new_box(verse, "comment", "{}"), "three", 2);
             post(nullptr, "four");
         }},
        {"the first is selected", [&] { rows().selectRow(0); }},
        {"the second", [&] { rows().selectRow(1); }},
        {"only errors", [&] { run("showonlyerrors"); }},
        {"all", [&] { run("showonlyerrors"); }},
        {"with times", [&] { run("showtimestamps"); }},
        {"without", [&] { run("showtimestamps"); }},
        {"it doesn't follow", [&] { run("now"); }},
        {"it does", [&] { run("now"); }},
        {"this patcher, in no window", [&] { run("sidebarpatcherzubwindow"); }},
        {"all patchers", [&] { run("sidebarpatcherzubwindow"); }},
        {"this patcher, which has left the window",
         [&] {
             // The page is in no window, so the state of showing one patcher only is set by hand
             // in both the controller and the model. Assigning the fields filters nothing by
             // itself, hence the call to filterChanged; the command then has to find its way back
             // to all patchers.
             x->thispatcheronly = 1;
             x->viewerbox->model->onlypatcher = (object*)verse;
             x->viewerbox->model->filterChanged();
             run("sidebarpatcherzubwindow");
         }},
        {"lines with an o", [&] { search("o"); }},
        {"any lines", [&] { search(""); }},
        {"a search row", [&] { run("addsearchrow"); }},
        {"for viewboxes",
         [&] {
             // The value is written straight into the row, so searchrow_update has to follow for
             // the change to take effect.
             _searchrow* const row = x->searchrows->front();
             atom_setsym(&row->value, "viewbox"_sym);
             searchrow_update(row);
         }},
        {"and one for a patcher, behind it",
         [&] {
             // The new row goes behind the one that is passed and is returned, so it can be set up
             // at once.
             _searchrow* const row =
                 (_searchrow*)object_method(x, "insertsearchrow"_sym, x->searchrows->front());
             searchrow_setvalue(row, CRITERION_PATCHER, verse);
             searchrow_update(row);
         }},
        {"the first row goes",
         [&] {
             // Null means that the row has been taken out. An object that is no search row gets
             // another answer.
             EXPECT_EQ(object_method(x, "deletesearchrow"_sym, x->searchrows->front()), nullptr);
             EXPECT_NE(object_method(x, "deletesearchrow"_sym, box), nullptr);
         }},
        {"one object only", [&] { zubwindowcontroller_filter_helper(x, CRITERION_OBJECT, box); }},
        {"no row", [&] { object_method(x, "deletesearchrow"_sym, x->searchrows->front()); }},
        {"everything is selected", [&] { run("selectall"); }},
        {"only the third", [&] { rows().selectRow(2); }},
        {"it is deleted", [&] { run("clr"); }},
        {"everything is cleared", [&] { run("zubclearall"); }},
    };
    std::string all =
        "title " + std::string(object_attr_getsym(x->patcher, "title"_sym)->name) + "\n";
    // The state is taken straight after the step. What was posted meanwhile is added only when
    // there is something, so quiet steps have no such line.
    for (const auto& [name, act] : steps) {
        act();
        all += std::string(name) + "\n" + state();
        if (const std::string lines = posted(); !lines.empty())
            all += "    posted " + lines + "\n";
    }
    run("addsearchrow");
    run("addsearchrow");
    // The same two rows are laid out at the usual width, in a narrow page and in a wide one, to
    // show which boxes give way.
    for (const double width : {400., 220., 900.}) {
        resize(width, 300);
        all += "search rows in " + std::to_string((int)width) + "\n" + places();
    }
    load_theme("default.zubtheme");
    for (const ShownComponent& each : shown_in(view->canvas->getContentComponent()))
        all += "    " + each.line.toStdString() + "\n";
    "##RondoVersionString##"_sym->thing = (object*)"11.2"_sym;
    // The layout has to run while the symbol above is bound, since that is how the page is told
    // that there are devices. The binding is removed right after, so that nothing later finds it.
    resize(400, 50);
    "##RondoVersionString##"_sym->thing = nullptr;
    all += "where there are devices, in a low window\n" + places() + state();
    expect_stored("tests/ui/console/page.txt", all);
}

TEST_F(ConsolePage, SaysWhatItLooksForInTheRoomThatThereIs) {
    run("addsearchrow");
    _searchrow* const row = x->searchrows->front();
    atom_setsym(&row->value, "a class with a long name"_sym);
    searchrow_update(row);
    // The full text, as it fits at the width of 400 that the fixture sets.
    const std::string before = said(row, SEARCH_VALUELABEL);
    resize(220, 300);
    const std::string narrow = said(row, SEARCH_VALUELABEL);
    EXPECT_LT(narrow.size(), before.size());
    // The label ends with a small triangle even when it is cut short, so the text in front of it
    // has to give way. The quote after it comes from said().
    EXPECT_TRUE(narrow.ends_with("\u25be'")) << narrow;
    // Widening the page brings the whole text back, so the cut label must not replace the value
    // that it was made from.
    resize(400, 300);
    EXPECT_EQ(said(row, SEARCH_VALUELABEL), before);
}

TEST_F(ConsolePage, HasItsSettings) {
    std::string all;
    // Reads every setting back and adds the font of the list, so the record shows both what was
    // kept and whether the open page follows.
    const auto tell = [&](const char* what) {
        all += std::string(what) + "\n";
        for (const char* const name :
             {"zubwindow_rect", "zubwindow_fontname", "zubwindow_fontsize", "zubwindow_dequeuesize",
              "zubwindow_queuesize", "zubwindow_showtime", "zubwindow_showonlyerrors"}) {
            long count = 0;
            atom* atoms = nullptr;
            preferences_getatoms(name, &count, &atoms);
            all += "    " + std::string(name) + " " + describe(count, atoms) + "\n";
            // The atoms were allocated for the caller, who has to free them.
            sysmem_freeptr(atoms);
        }
        const _jbox& box = x->viewerbox->box;
        all += "    the list has " + std::string(box.fontname->name) + " " +
               std::to_string(std::lround(box.fontsize)) + "\n";
    };
    for (const char* const name :
         {"zubwindow_rect", "zubwindow_fontname", "zubwindow_fontsize", "zubwindow_dequeuesize",
          "zubwindow_queuesize", "zubwindow_showtime", "zubwindow_showonlyerrors"}) {
        all += std::string(name) + " is";
        for (const char* const mark : {"label", "category", "style"}) {
            void* const zub = "zub"_sym->thing;
            // Label, category and style are attributes of the setting's own attribute; one that
            // isn't there is written as ''.
            const symbol* const value = object_attr_attr_getsym(zub, gensym(name), gensym(mark));
            all += ", " + std::string(mark) + " '" + (value ? value->name : "") + "'";
        }
        for (const char* const mark : {"invisible", "save"})
            all += ", " + std::string(mark) + " " +
                   std::to_string(
                       object_attr_attr_getlong("zub"_sym->thing, gensym(name), gensym(mark)));
        all += "\n";
    }
    tell("at first");
    // Many values lie on either side of a limit, such as widths of 159 and 160, heights of 99 and
    // 100, or sizes of 127 and 128. Each rectangle has its own position, 10, 20 and then 11, 21
    // and so on, so the record tells which of them was taken. One rectangle has only three
    // numbers, and one size comes with no value at all.
    const std::pair<const char*, std::vector<atom>> changes[] = {
        {"zubwindow_rect", {long_atom(10), long_atom(20), long_atom(300), long_atom(400)}},
        {"zubwindow_rect", {long_atom(11), long_atom(21), long_atom(159), long_atom(400)}},
        {"zubwindow_rect", {long_atom(12), long_atom(22), long_atom(160), long_atom(99)}},
        {"zubwindow_rect", {long_atom(13), long_atom(23), long_atom(160), long_atom(100)}},
        {"zubwindow_rect", {long_atom(1), long_atom(2), long_atom(500)}},
        {"zubwindow_fontname", {symbol_atom("Lato")}},
        {"zubwindow_fontname", {symbol_atom("")}},
        {"zubwindow_fontsize", {long_atom(17)}},
        {"zubwindow_fontsize", {long_atom(0)}},
        {"zubwindow_dequeuesize", {long_atom(127)}},
        {"zubwindow_dequeuesize", {long_atom(128)}},
        {"zubwindow_dequeuesize", {long_atom(1000)}},
        {"zubwindow_dequeuesize", {}},
        {"zubwindow_queuesize", {long_atom(9999)}},
        {"zubwindow_queuesize", {long_atom(12000)}},
        {"zubwindow_queuesize", {long_atom(10000)}},
        {"zubwindow_showtime", {long_atom(1)}},
        {"zubwindow_showonlyerrors", {long_atom(1)}},
    };
    for (const auto& [name, value] : changes) {
        // The cast is only for the parameter's type, as the table itself is const.
        preferences_setatoms(name, (long)value.size(), (atom*)value.data());
        tell((name + std::string(" = ") + describe(value)).c_str());
    }
    expect_stored("tests/ui/console/settings.txt", all);

    // They are those of the window: the next page begins as any other.
    const auto* const page = (_patcherview*)zubwindowcontroller_drawer();
    // A second page is made while the first still lives. It takes over the font, but neither the
    // times nor the errors-only filter, although both settings are now 1.
    ASSERT_NE(page, nullptr);
    const auto* const next = (_zubwindowcontroller*)page->owner;
    EXPECT_FALSE(next->showtimestamps || next->onlyerrors);
    // The size of 0 that was set after 17 has not been taken.
    EXPECT_EQ(next->viewerbox->box.fontsize, 17);
    symbol* name = nullptr;
    double size = 0;
    // Starts at 9, so the 0 checked below must have been written by the call.
    char face = 9;
    fontpanel_clientwindow_getfontinfo((void*)next, &name, &size, &face);
    EXPECT_EQ(name, "Lato"_sym);
    EXPECT_EQ(size, 17);
    EXPECT_EQ(face, 0);
    // The fixture frees only its own page, so this one has to go here.
    object_free(page->patcher);
}

TEST_F(ConsolePage, SaysHowItIsSaved) {
    char extension[64] = "";
    // The number of types and the list are filled in by the call; the list is allocated and is
    // freed at the end of the test.
    uint32_t type = 0, *types = nullptr;
    long count = 0;
    object_method(x, "getdefext"_sym, extension);
    object_method(x, "getdeftype"_sym, &type);
    object_method(x, "gettypelist"_sym, &count, &types);
    EXPECT_STREQ(extension, ".txt");
    EXPECT_EQ(type, filetype("TEXT"));
    ASSERT_EQ(count, 1);
    // The only type in the list is also the default one.
    EXPECT_EQ(*types, type);
    sysmem_freeptr(types);
}

// The list may go before its page.
TEST_F(ConsolePage, OutlivesItsList) {
    // Freeing the list has to clear the controller's pointer to it, or the calls below would reach
    // into freed memory.
    object_free(x->viewerbox);
    EXPECT_EQ(x->viewerbox, nullptr);
    // Laying out the page and setting its font both concern the list. With the list gone there is
    // no result to compare; the test holds if both calls return and the fixture can still free the
    // page.
    resize(300, 200);
    zubwindowcontroller_setfont(x, "Lato"_sym, 15);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
