// The Fonts window and the objects that it changes.
#include "app/zubobject.h"
#include "files/paths/writingthread.h"
#include "graphics/fonts.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/FontPanelComponent.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/dialogs/jucefontpanel.h"
#include "ui/userinterface.h"
#include "ui/windows/ownercommands.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <functional>

namespace {

// Typing in a list of strings.
class StringList : public ViewTest {
protected:
    // Each call has its own list and model, so nothing typed earlier can matter. The result is the
    // row that the typing would go to, and the selection itself is not moved.
    int after(int selected, const char* typed) {
        juce::ListBox list;
        StringArrayListBoxModel model(list);
        model.setStrings({"Alpha", "Tahoma", "Times", "Titan", "Verdana"},
                         StringArrayListBoxModel::NullTranslator);
        // The strings have to be there first, since a list box does not select a row that it does
        // not have.
        list.selectRow(selected);
        return model.findNextRowClosestToString(typed);
    }
};

} // namespace

TEST_F(StringList, FindsRowsByTheirBeginning) {
    // A repeated letter goes to the next string that begins with it and wraps round: from "Titan",
    // "ttt" passes "Verdana" and comes to "Tahoma". Different letters are a beginning to look for,
    // and the selected row stays if it fits, as "ti" does on "Titan". With no match, as for "x",
    // the row stays too.
    const struct {
        int selected;
        const char* typed;
        int row;
    } cases[] = {
        {0, "t", 1},  {1, "t", 2},  {2, "tt", 3}, {3, "ttt", 1}, // one letter walks on
        {0, "ti", 2}, {2, "ti", 2}, {3, "ti", 3}, {3, "ta", 1},  {4, "x", 4},
    };
    for (const auto& c : cases)
        EXPECT_EQ(after(c.selected, c.typed), c.row) << c.selected << c.typed;
}

// The index of the system has to agree with the framework, which opens the fonts.
TEST_F(StringList, OfFamiliesHoldsWhatCanBeDrawn) {
    juce::StringArray all, fixed;
    FontNames::find(all, fixed);
    // Joined into one text, the lists have to agree in their order as well as in their names. Rows
    // of the window are later found by their index in this list.
    EXPECT_EQ(all.joinIntoString("\n"), juce::Font::findAllTypefaceNames().joinIntoString("\n"));
    for (const juce::String& name : fixed)
        EXPECT_TRUE(jfont_isfixedwidth(name.toRawUTF8())) << name;
    // Asks about the families that stand in for these names here, one of them of fixed width and
    // one not.
    EXPECT_TRUE(fixed.contains(substitute("Courier")));
    EXPECT_FALSE(fixed.contains(substitute("Arial")));
}

class FontPanel : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        m_obj_init(); // which makes "zub"
        jwind_initclass();
    }
    // Expects an atom that holds a box and reads the size from the box itself, not from the
    // window.
    static double size_of(const atom& box) {
        return object_attr_getfloat(atom_getobj(&box), "fontsize"_sym);
    }
};

TEST_F(FontPanel, ChangesTheSelectedBoxesInOneStep) {
    _jpatcher* const patcher = new_patcher();
    // The first box has the default size and the second has 14, so undoing has two different sizes
    // to bring back.
    atom boxes[2];
    for (int i = 0; i < 2; ++i)
        atom_setobj(&boxes[i],
                    new_box(patcher, "newobj",
                            i ? R"({"text": "int", "fontsize": 14})" : R"({"text": "int"})"));
    _patcherview* const view = show(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    view->canvas->setSelectedBoxes(2, boxes);
    const double before[] = {size_of(boxes[0]), size_of(boxes[1])};
    // With equal sizes the test could not tell whether undo gives each box its own size back.
    ASSERT_NE(before[0], before[1]);
    void* const panel = fontpanel_getinstance();
    // The count is written as a long because the compiler does not convert the arguments of an
    // untyped message.
    object_method(panel, "set"_sym, 2L, boxes, view);

    void* const zub = "zub"_sym->thing;
    ASSERT_NE(zub, nullptr);
    // If the second round made an undo step of its own, the single undo below would not bring the
    // old sizes back.
    for (int i = 0; i < 2; ++i) { // the second time nothing changes
        object_attr_setfloat(zub, "fontpanelfontsize"_sym, 20);
        EXPECT_EQ(size_of(boxes[0]), 20);
        EXPECT_EQ(size_of(boxes[1]), 20);
    }
    void* const controller = jpatcher_get_controller(patcher);
    // What the window's shortcuts go to. What was edited since stays: nobody chose that here.
    atom hint;
    atom_setsym(&hint, "a note"_sym);
    // This edit lies on top of the window's own step. While it does, the window offers no undo,
    // because that would take back something that was not chosen there.
    jpatchercontroller_setattr(controller, 1, boxes, "hint"_sym, -1, 1, &hint);
    EXPECT_EQ(fontpanel_getcontroller("undo"_sym), nullptr);
    // Takes the hint back through the patcher. The window's step is now the next to undo, but the
    // next to redo is the hint, so the window still offers no redo.
    jpatchercontroller_undo(controller);
    EXPECT_EQ(fontpanel_getcontroller("undo"_sym), controller);
    EXPECT_EQ(fontpanel_getcontroller("redo"_sym), nullptr);
    // Undoes the change of size, which makes it the next step to redo, and that one is the
    // window's.
    patcherstep_run(controller, "undo"_sym);
    EXPECT_EQ(fontpanel_getcontroller("redo"_sym), controller);
    EXPECT_EQ(size_of(boxes[0]), before[0]);
    EXPECT_EQ(size_of(boxes[1]), before[1]);
    // Nothing is left to undo, so both boxes were changed in a single step.
    EXPECT_EQ(jpatchercontroller_canundo(jpatcher_get_controller(patcher)), 0);
}

TEST_F(FontPanel, ChangesOnlyWhatItIsGiven) {
    _jpatcher* const patcher = new_patcher();
    atom boxes[2];
    for (atom& box : boxes)
        atom_setobj(&box, new_box(patcher, "newobj", R"({"text": "int", "fontsize": 14})"));
    _patcherview* const view = show(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    // Selects the first box, while the loop below first hands over the second. What was given
    // counts, not what is selected.
    view->canvas->setSelectedBoxes(1, boxes);
    // The first round sets box 1 to 21 and leaves box 0 at 14. The second sets box 0 to 22 and
    // leaves box 1 at 21, which is why the expected size of the other box depends on the round.
    for (const auto& [given, size] : {std::pair(1, 21), {0, 22}}) {
        object_method(fontpanel_getinstance(), "set"_sym, 1L, boxes + given, view);
        object_attr_setfloat("zub"_sym->thing, "fontpanelfontsize"_sym, size);
        EXPECT_EQ(size_of(boxes[given]), size);
        EXPECT_EQ(size_of(boxes[1 - given]), given ? 14 : 21);
    }
}

TEST_F(FontPanel, FollowsThePatcherWhileOtherWindowsAreInFront) {
    _jpatcher* const patcher = new_patcher();
    atom boxes[2];
    for (atom& box : boxes)
        atom_setobj(&box, new_box(patcher, "newobj", R"({"text": "int"})"));
    _patcherview* const view = show(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    view->canvas->setSelectedBoxes(2, boxes);
    object_method(fontpanel_getinstance(), "set"_sym, 2L, boxes, view);
    const double before = size_of(boxes[0]);

    void* const zub = "zub"_sym->thing;
    // Stands for a window in front that has nothing to do with fonts. It answers "getassoc" with
    // itself.
    receiver* const other = receiver_new("other"); // has no font
    object_addmethod(
        other, (method) + [](void* x) { return x; }, "getassoc", ATYPE_CANT, 0);
    object_attr_setobj(zub, "activewindow"_sym, other);
    // The selection shrinks to the second box while the other window is active. The panel has to
    // follow it, or the first box would become 31 as well.
    view->canvas->setSelectedBoxes(1, boxes + 1);
    object_attr_setfloat(zub, "fontpanelfontsize"_sym, 31);
    EXPECT_EQ(size_of(boxes[0]), before);
    EXPECT_EQ(size_of(boxes[1]), 31);

    object_free(view); // takes the targets along
    // The boxes belong to the patcher and are still there, but the panel must have let go of them
    // along with the view.
    object_attr_setfloat(zub, "fontpanelfontsize"_sym, 32);
    EXPECT_EQ(size_of(boxes[1]), 31);
    // Cleared before the receiver is freed, so that the program does not keep a pointer to it.
    object_attr_setobj(zub, "activewindow"_sym, nullptr);
    object_free(other);
}

TEST_F(FontPanel, ShowsWhichSizeItTook) {
    FontPanelComponent panel;
    juce::Label* field = nullptr;
    // The panel has several labels, and the one that can be edited is the field for the size.
    for (juce::Component* const c : panel.getChildren())
        if (auto* const label = dynamic_cast<juce::Label*>(c); label && label->isEditable())
            field = label;
    ASSERT_NE(field, nullptr);
    // 20000 is cut to 9999. 30000 is cut to the same value, so the field has to be corrected
    // although the size does not change. "large" is no number, and the last size comes back.
    for (const char* const typed : {"20000", "30000", "large"}) {
        // The synchronous notification runs the panel's answer before setText returns, so the
        // field can be read at once.
        field->setText(typed, juce::sendNotificationSync);
        EXPECT_EQ(field->getText(), "9999") << typed;
    }
}

TEST_F(FontPanel, LeavesFacesAloneWhenOnlyTheSizeIsChosen) {
    void* const zub = "zub"_sym->thing;
    FontPanelComponent panel;
    // The empty face stands for several. The panel then shows "Lato", while the line after this
    // sets the program's font name to "Lato Light".
    panel.setSelection("Lato", "", 12, false); // of objects with several faces
    object_attr_setsym(zub, "fontpanelfontname"_sym, "Lato Light"_sym);
    for (juce::Component* const c : panel.getChildren())
        if (auto* const label = dynamic_cast<juce::Label*>(c); label && label->isEditable())
            label->setText("20", juce::sendNotificationSync);
    EXPECT_EQ(object_attr_getfloat(zub, "fontpanelfontsize"_sym), 20);
    // A typed size must not write the shown family back, or "Lato" would replace "Lato Light"
    // here.
    EXPECT_EQ(object_attr_getsym(zub, "fontpanelfontname"_sym), "Lato Light"_sym);
}

TEST_F(FontPanel, TakesEachColourThatChanges) {
    load_theme("default.zubtheme");
    FontPanelComponent panel;
    const _jrgba red{1, 0, 0, 1};
    // Looks for a label with a pure red background. It asks for the colour that is set and needs
    // no painting.
    const auto has_it = [&] {
        return std::ranges::any_of(panel.getChildren(), [&](const juce::Component* c) {
            return dynamic_cast<const juce::Label*>(c) &&
                   c->findColour(juce::Label::backgroundColourId) == juce::Colours::red;
        });
    };
    // The theme itself must not have that red, or the check after the change would prove nothing.
    EXPECT_FALSE(has_it());
    jcolor_setcolor("refbar_stripe2"_sym, &red, nullptr);
    panel.sendLookAndFeelChange(); // as all windows hear
    EXPECT_TRUE(has_it());
}

TEST_F(FontPanel, KeepsFavoritesOnce) {
    // The comma makes sure that the panel exists before its favorites are asked for, since there
    // are none without it.
    _dictionary* const favorites = (fontpanel_getinstance(), fontpanel_getfavorites());
    const long before = dictionary_getentrycount(favorites);
    // The repeated name and the empty one must add nothing, so the three calls make one entry.
    for (symbol* const name : {"Some Font"_sym, "Some Font"_sym, ""_sym})
        fontpanel_addfavorite(name);
    EXPECT_EQ(dictionary_getentrycount(favorites), before + 1);
    // Closing the panel has to save the favorites, and making it again has to read them. The
    // dictionary is asked for anew below, because the pointer from before the shutdown no longer
    // counts.
    fontpanel_shutdown();
    fontpanel_getinstance(); // as at the next start
    EXPECT_TRUE(dictionary_hasentry(fontpanel_getfavorites(), "Some Font"_sym));
    // Taken out again, so that later tests do not find it among the favorites.
    dictionary_deleteentry(fontpanel_getfavorites(), "Some Font"_sym);
}

// The program may be killed, and another one may run beside it.
TEST_F(FontPanel, SavesFavoritesBesideThoseOfOthers) {
    constexpr char file[] = "favoritefonts.zubfonts";
    // Waits for writing that is still under way before it reads, or it might see the old file. If
    // there is no file it gives an empty dictionary. The caller has to free the result in either
    // case.
    const auto saved = [&] {
        _dictionary* d = nullptr;
        writing_finish();
        preferences_readdictionary(file, &d);
        return d ? d : dictionary_new();
    };
    fontpanel_getinstance();
    // The panel has read its favorites by now, so what is written here is unknown to it, as if
    // another program had saved it. Writing out its own list alone would lose "Their Font".
    _dictionary* const theirs = saved();
    dictionary_appendsym(theirs, "Their Font"_sym, ps_);
    preferences_writedictionary(theirs, file);
    object_free(theirs);
    fontpanel_addfavorite("Own Font"_sym);
    // Saving is put off, so both queues are run here. The panel is not shut down, because the
    // favorite has to reach the file without that.
    sched_dequeue();
    sysqelem_dequeue();
    _dictionary* const all = saved();
    for (symbol* const name : {"Their Font"_sym, "Own Font"_sym}) {
        EXPECT_TRUE(dictionary_hasentry(all, name)) << name->name;
        // Both names are taken out and the file is written back, so that it holds what it did
        // before the test.
        dictionary_deleteentry(all, name);
    }
    preferences_writedictionary(all, file);
    object_free(all);
    // The panel still has its own copy in memory, and a later save could put the name back into
    // the file.
    dictionary_deleteentry(fontpanel_getfavorites(), "Own Font"_sym);
}

// As the window that "Fonts..." opens.
TEST_F(FontPanel, GivesSelectedBoxesWhatIsChosenInItsWindow) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher(R"({"rect": [50, 50, 300, 300]})");
    atom boxes[3];
    for (atom& box : boxes)
        atom_setobj(&box, new_box(patcher, "newobj", R"({"text": "int"})"));
    object_method(patcher, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    // The third box is not selected. It shows in each check below that a change reaches no more
    // than the selection.
    view->canvas->setSelectedBoxes(2, boxes);
    // Writes the font and size of each box in order, each followed by a comma, such as "Arial 12,
    // ". The cast cuts fractions off the size.
    const auto fonts = [&] {
        std::string all;
        for (const atom& box : boxes)
            all += std::string(object_attr_getsym(atom_getobj(&box), "fontname"_sym)->name) + " " +
                   std::to_string((long)size_of(box)) + ", ";
        return all;
    };
    // Gives the boxes a known font before the window opens, so that the results do not depend on
    // the defaults.
    for (const atom& box : boxes) {
        object_attr_setsym(atom_getobj(&box), "fontname"_sym, "Arial"_sym);
        object_attr_setfloat(atom_getobj(&box), "fontsize"_sym, 12);
    }
    fontpanel_showfor(view);
    ASSERT_TRUE(wait_until([] { return jucefontpanel_isvisible(); }));

    void* const panel = jucefontpanel_getinstance();
    juce::Component* content = nullptr;
    object_method(panel, "getcomponent"_sym, &content);
    std::vector<juce::ListBox*> lists;
    juce::Label* field = nullptr;
    juce::Slider* slider = nullptr;
    // The parts are found by their type. The lists are told apart by their order among the
    // children, which has to be families, typefaces and sizes.
    for (juce::Component* const c : content->getChildren()) {
        if (auto* const list = dynamic_cast<juce::ListBox*>(c))
            lists.push_back(list);
        if (auto* const label = dynamic_cast<juce::Label*>(c); label && label->isEditable())
            field = label;
        if (auto* const found = dynamic_cast<juce::Slider*>(c))
            slider = found;
    }
    ASSERT_TRUE(lists.size() == 3 && field && slider);
    const auto [families, typefaces, sizes] = std::tuple(lists[0], lists[1], lists[2]);
    // The families may be filled in after the window has opened, and no row can be chosen before
    // that.
    ASSERT_TRUE(wait_until([&] { return families->getModel()->getNumRows() > 0; }));
    EXPECT_EQ(field->getText(), "12");
    // Repeats the click until the row is selected, since a single one may come too early or land
    // on another window.
    const auto choose_row = [](juce::ListBox& list, int row) {
        EXPECT_TRUE(wait_until([&] {                     // a slow window lays out its rows later
            list.getTopLevelComponent()->toFront(false); // the patcher's may have come over it
            list.scrollToEnsureRowIsOnscreen(row);
            click(list, list.getRowPosition(row, true).getCentre());
            handle_messages();
            return list.isRowSelected(row);
        }));
    };
    juce::StringArray all, fixed;
    FontNames::find(all, fixed);
    // The list has the same order as the names that FontNames::find gives, so an index there is a
    // row here.
    choose_row(*families, all.indexOf("Lato"));
    EXPECT_EQ(fonts(), "Lato 12, Lato 12, Arial 12, ");
    choose_row(*typefaces, juce::Font::findAllTypefaceStyles("Lato").indexOf("Bold"));
    EXPECT_EQ(fonts(), "Lato Bold 12, Lato Bold 12, Arial 12, ");
    // Row 7 of the sizes is 24, and the typeface that was chosen before has to stay.
    choose_row(*sizes, 7);
    EXPECT_EQ(fonts(), "Lato Bold 24, Lato Bold 24, Arial 12, ");
    EXPECT_EQ(field->getText(), "24");
    slider->keyPressed(juce::KeyPress(juce::KeyPress::upKey));
    handle_messages();
    EXPECT_EQ(fonts(), "Lato Bold 25, Lato Bold 25, Arial 12, ");
    // Two presses go from 25 down to 23, so a second press must build on the first even with no
    // messages handled between them.
    slider->keyPressed(juce::KeyPress(juce::KeyPress::downKey));
    slider->keyPressed(juce::KeyPress(juce::KeyPress::downKey));
    handle_messages();
    EXPECT_EQ(fonts(), "Lato Bold 23, Lato Bold 23, Arial 12, ");
    // Another family keeps the typeface that it has, too.
    choose_row(*families, all.indexOf("JetBrains Mono"));
    EXPECT_EQ(fonts(), "JetBrains Mono Bold 23, JetBrains Mono Bold 23, Arial 12, ");

    long handled = 0;
    // The answer of "updatecommand" says whether the command can be chosen at the moment.
    EXPECT_TRUE(object_method(panel, "updatecommand"_sym, "undo"_sym, &handled));
    atom result;
    object_method_typed(panel, "undo"_sym, 0, nullptr, &result);
    // Undo takes back the last choice alone: the family returns, while the typeface and the size
    // from earlier steps stay.
    EXPECT_EQ(fonts(), "Lato Bold 23, Lato Bold 23, Arial 12, ");
    EXPECT_TRUE(object_method(panel, "updatecommand"_sym, "redo"_sym, &handled));

    // It follows the selection.
    view->canvas->setSelectedBoxes(1, boxes + 2);
    // The third box was left at 12, while the field showed 23 for the other two.
    EXPECT_EQ(field->getText(), "12");
    view->canvas->setSelectedBoxes(3, boxes); // of two sizes
    // The boxes have 23 and 12, and for sizes that differ the field is empty.
    EXPECT_EQ(field->getText(), "");
    jucefontpanel_show(0);
    EXPECT_FALSE(jucefontpanel_isvisible());
}

// After each step: what the window shows, the fonts of the boxes, and those that were used last.
TEST_F(FontPanel, IsAsStoredAfterEachStep) {
    if (!runs_on_display())
        return;
    // The stored text contains colours, so the theme has to be a fixed one.
    load_theme("default.zubtheme");
    _jpatcher* const patcher = new_patcher(R"({"rect": [50, 50, 300, 300]})");
    // Three boxes with the same font and one "viewbox", which the steps below use as the box
    // without a font.
    atom boxes[4];
    for (int i = 0; i < 4; ++i)
        atom_setobj(&boxes[i], new_box(patcher, i == 3 ? "viewbox" : "newobj",
                                       R"({"text": "int", "fontname": "Lato", "fontsize": 12})"));
    object_method(patcher, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(patcher);
    object_attr_setchar(view, "locked"_sym, 0);
    void *const zub = "zub"_sym->thing, *const panel = jucefontpanel_getinstance();
    juce::Component* content = nullptr;
    object_method(panel, "getcomponent"_sym, &content);
    std::vector<juce::ListBox*> lists;
    juce::Slider* slider = nullptr;
    for (juce::Component* const c : content->getChildren())
        if (auto* const list = dynamic_cast<juce::ListBox*>(c))
            lists.push_back(list);
        else if (auto* const found = dynamic_cast<juce::Slider*>(c))
            slider = found;
    ASSERT_EQ(lists.size(), 3u);
    juce::StringArray all_names, fixed_names;
    FontNames::find(all_names, fixed_names);
    std::string all;
    const auto select = [&](std::vector<int> some) {
        std::vector<atom> atoms;
        for (const int each : some)
            atoms.push_back(boxes[each]);
        view->canvas->setSelectedBoxes(0, nullptr); // it only hears of another selection
        view->canvas->setSelectedBoxes((long)atoms.size(), atoms.data());
    };
    // Changes a box directly and not through the window, so a step can prepare boxes that differ
    // in one respect.
    const auto set = [&](int box, const char* name, long face, double size) {
        void* const x = atom_getobj(&boxes[box]);
        object_attr_setsym(x, "fontname"_sym, gensym(name));
        object_attr_setchar(x, "fontface"_sym, (char)face);
        object_attr_setfloat(x, "fontsize"_sym, size);
    };
    // Joins the names in the order that the dictionary gives them, with no comma before the first.
    const auto keys = [](_dictionary* d) {
        std::string text;
        for (const symbol* const name : keys_of(d))
            text += (text.empty() ? "" : ", ") + std::string(name->name);
        return text;
    };
    // Adds the state after a step to the text. Messages are handled first, so that the window has
    // caught up with what the step did.
    const auto note = [&](const std::string& step) {
        handle_messages(20);
        // The row is -1 when no family is shown, and the lines below have to test for that before
        // they use it as an index.
        const int family = lists[0]->getSelectedRow();
        // Whether the list is limited to fonts of one width is read from its length, which works
        // as long as the two lists differ in length.
        const bool fixed = lists[0]->getModel()->getNumRows() == fixed_names.size();
        all +=
            step + "\n  shows " +
            (family < 0 ? "no family" : (fixed ? fixed_names : all_names)[family]).toStdString() +
            (fixed ? " among those of one width" : "") + (content->isEnabled() ? "" : ", dimmed");
        for (juce::Component* const c : content->getChildren())
            if (auto* const label = dynamic_cast<juce::Label*>(c); label && label->isEditable())
                all += ", size '" + label->getText().toStdString() + "'";
        // Looked up in the framework on its own, to check that the middle list has a row for each
        // typeface of the shown family. With no row selected, the index of -1 gives an empty name.
        const juce::StringArray faces =
            family < 0
                ? juce::StringArray()
                : juce::Font::findAllTypefaceStyles((fixed ? fixed_names : all_names)[family]);
        EXPECT_EQ(lists[1]->getModel()->getNumRows(), faces.size()) << step;
        all += " at " + std::to_string((int)slider->getValue()) + ", row " +
               std::to_string(lists[2]->getSelectedRow()) + ", typeface '" +
               faces[lists[1]->getSelectedRow()].toStdString() + "'\n  boxes";
        for (const atom& box : boxes)
            all += " " + describe(atom_getobj(&box), "fontname") + " " +
                   describe(atom_getobj(&box), "fontsize") + ",";
        all += "\n  used " + keys(fontpanel_getrecent(0)) + "\n" + unpainted(*content);
        // Lists only the commands that can be chosen, so one that becomes available or goes away
        // changes the text.
        for (symbol* const command : {"undo"_sym, "redo"_sym, "close"_sym, "copy"_sym}) {
            long handled = 0;
            if (object_method(panel, "updatecommand"_sym, command, &handled))
                all += "  can " + std::string(command->name) + "\n";
        }
    };
    // Arrow keys need just the code. Keys that are typed into a list pass their character as well.
    const auto press = [](juce::Component& in, int key, char letter = 0) {
        in.keyPressed(juce::KeyPress(key, {}, (juce::juce_wchar)letter));
    };
    // Answers "getname" with "colortheme", so it can be passed along as the setting that a
    // notification is about.
    receiver* const theme = receiver_new("theme"); // the setting that changes
    object_addmethod(
        theme, (method) + [](void*) { return "colortheme"_sym; }, "getname", ATYPE_CANT, 0);
    fontpanel_showfor(view);
    ASSERT_TRUE(wait_until(
        [&] { return jucefontpanel_isvisible() && lists[0]->getModel()->getNumRows() > 0; }));
    // The steps run in this order and build on each other: boxes, selection and undo history carry
    // over. Moving or adding one changes the stored text of those after it.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"nothing is selected", [] {}},
        {"a box", [&] { select({0}); }},
        {"one without a font", [&] { select({3}); }},
        {"both",
         [&] {
             select({3, 1});
         }},
        {"another family",
         [&] {
             set(2, "JetBrains Mono Bold", 0, 12);
             // The two boxes now differ in their family alone, since both have size 12.
             select({1, 2});
         }},
        {"another size",
         [&] {
             set(2, "Lato", 0, 13.5);
             // The family is the same again and the sizes are 13.5 and 12. The box that was
             // changed comes first this time.
             select({2, 1});
         }},
        {"another face",
         [&] {
             set(2, "Lato", 1, 12);
             // Family and size agree here, and just the face differs.
             select({0, 2});
         }},
        {"while boxes are dragged",
         [&] {
             // The selection changes in the middle of a drag. The text after this step and the one
             // after "enddrag" tell what the window does at once and what it leaves until the
             // drop.
             object_notify(view, "startdrag"_sym, nullptr);
             set(1, "JetBrains Mono", 0, 18);
             select({1});
         }},
        {"when they are dropped", [&] { object_notify(view, "enddrag"_sym, nullptr); }},
        {"the size is chosen by keys",
         [&] {
             press(*lists[2], juce::KeyPress::downKey);
             press(*lists[2], '3', '3');
         }},
        {"the typeface",
         [&] {
             // From here on the first box alone is selected, so the steps that follow act on it.
             select({0});
             press(*lists[1], 'b', 'b');
         }},
        {"the size goes up", [&] { press(*slider, juce::KeyPress::upKey); }},
        {"to the end",
         [&] {
             // One press beyond the end shows whether the size stops there. The step after this
             // does the same at the lower end.
             slider->setValue(100, juce::sendNotificationSync);
             press(*slider, juce::KeyPress::upKey);
         }},
        {"to the other one",
         [&] {
             slider->setValue(1, juce::sendNotificationSync);
             press(*slider, juce::KeyPress::downKey);
         }},
        {"undo",
         [&] {
             atom result;
             object_method_typed(panel, "undo"_sym, 0, nullptr, &result);
         }},
        {"a colour that the program sets",
         [&] {
             atom color[4];
             for (atom& each : color)
                 atom_setfloat(&each, 0.5);
             // Set through the program's attribute, as the window itself has no part for it. The
             // first box is still selected, so its text colour is noted.
             object_attr_setvalueof(zub, "fontpanelfontcolor"_sym, 4, color);
             all += "  it is now " + describe(atom_getobj(&boxes[0]), "textcolor") + "\n";
         }},
        {"only fonts of one width",
         [&] { jucefontpanel_setselection("JetBrains Mono Bold", nullptr, 1, 0, 14); }},
        {"all of them", [&] { jucefontpanel_setselection("Lato", nullptr, 0, 0, 10.5); }},
        {"another theme",
         [&] {
             load_theme("light.zubtheme");
             // Loading alone does not tell the window. The notification makes it take the new
             // colours, which are written down before the default theme is loaded again.
             object_notify(zub, "attr_modified"_sym, theme);
             for (juce::Component* const c : content->getChildren())
                 if (auto* const label = dynamic_cast<juce::Label*>(c))
                     all += "  " + label->getText().toStdString() + " in " +
                            label->findColour(juce::Label::textColourId).toString().toStdString() +
                            " on " +
                            label->findColour(juce::Label::backgroundColourId)
                                .toString()
                                .toStdString() +
                            "\n";
             load_theme("default.zubtheme");
         }},
        {"the window goes", [&] { object_free(view); }},
    };
    for (const auto& [step, act] : steps) {
        act();
        note(step);
    }
    // Tries to set each attribute to 100.4, 200.8, 301.2 and 401.6 and notes whether the value was
    // taken or stayed as it was.
    for (const char* const name : {"bgcolor", "title"}) {
        const std::string before = describe(panel, name);
        std::vector<atom> values(4);
        for (int i = 0; i < 4; ++i)
            atom_setfloat(&values[(size_t)i], 100.4 * (i + 1));
        object_attr_setvalueof(panel, gensym(name), 4, values.data());
        const std::string after = describe(panel, name);
        all +=
            std::string(name) + (before == after ? " stays " + after : " becomes " + after) + "\n";
    }
    // Twenty-five different names, given to two boxes in turn, show how many of the fonts used
    // last are kept and in what order.
    for (int i = 0; i < 25; ++i) {
        // The box is handed over before its font changes, so the refresh below has to read the
        // font again.
        object_method(fontpanel_getinstance(), "set"_sym, 1L, &boxes[i % 2], nullptr);
        set(i % 2, ("Font " + std::to_string(i)).c_str(), 0, 12);
        fontpanel_refresh();
    }
    all += "many were used: " + keys(fontpanel_getrecent(0)) + "\n";
    for (const char* const name : {"JetBrains Mono", "Lato"}) {
        set(0, name, 0, 12);
        // Goes to the other box and back, so that the first one counts as newly given with its
        // changed font.
        object_method(fontpanel_getinstance(), "set"_sym, 1L, &boxes[1], nullptr);
        object_method(fontpanel_getinstance(), "set"_sym, 1L, &boxes[0], nullptr);
        fontpanel_refresh();
    }
    // The two fonts come after the many above, so the text shows where they go in the list, and
    // the second list shows which of them count as being of one width.
    const std::string used = keys(fontpanel_getrecent(0));
    all += "then " + used + "\nof one width " + keys(fontpanel_getrecent(1)) + "\n";
    for (const char* const name : {"JetBrains Mono", "Lato"})
        all +=
            std::string(name) + " is enforced as " +
            (fontpanel_enforce_fixedwidth(gensym(name)) == gensym(name) ? "itself\n" : "another\n");
    object_free(theme);
    jucefontpanel_show(0);
    // Checks as well that the favorites go away with the panel, so that nobody is handed an old
    // dictionary.
    fontpanel_shutdown();
    EXPECT_EQ(fontpanel_getfavorites(), nullptr);
    expect_stored("tests/ui/dialogs/fonts.txt", all);
}

TEST_F(FontPanel, StandsWhereItsWindowIsPut) {
    if (!runs_on_display())
        return;
    void* const panel = jucefontpanel_getinstance();
    // The place that the window has before anybody moves it. The numbers are stored as floats,
    // which the "f" stands for.
    EXPECT_EQ(describe(panel, "windowrect"), "f100 f100 f400 f300");
    double place[] = {10, 20, 300.5, 200};
    // A place needs four numbers. Three are ignored as a whole, so not even the first ones are
    // taken over.
    object_attr_setdouble_array(panel, "windowrect"_sym, 3, place);
    EXPECT_EQ(describe(panel, "windowrect"), "f100 f100 f400 f300");
    object_attr_setdouble_array(panel, "windowrect"_sym, 4, place);
    // Fractions are rounded to whole pixels: 300.5 becomes 301.
    EXPECT_EQ(describe(panel, "windowrect"), "f10 f20 f301 f200");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
