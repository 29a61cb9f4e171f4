// The menus that a patcher brings. Each test has a display and a process of its own: they change
// the menus of the whole program.
#include "kernel/object/messagerow.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherfile.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/jucefontpanel.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/jmenu.h"
#include "ui/windows/jwind.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/evaluate.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"
#include "zub/window.h"

namespace {

// Puts up the menus of the program, so that tests can compare them with those of a menubar box.
// Without a display SetUp stops early, and the tests return at once.
class OwnMenus : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        display = runs_on_display();
        if (!display)
            return;
        // The interface has to be read before jmenu_startup puts up its menus. usual then keeps
        // their names for comparison after a box's menus have gone, and posted() discards what the
        // start has reported.
        read_interface();
        jmenu_startup();
        usual = menus();
        posted();
    }

    static juce::String menus() { return jm_mainmenu().getMenuBarNames().joinIntoString(" "); }

    // The entries of an open menu, with their keys and marks.
    static juce::PopupMenu open(const char* name) {
        // Asks the model as a menu bar does when the user opens a menu. This also brings the
        // enabled state of its commands up to date, which SaveTheDocumentBehindOtherWindows makes
        // use of.
        const int index = jm_mainmenu().getMenuBarNames().indexOf(name);
        return jm_mainmenu().getMenuForIndex(index, name);
    }
    // A bracket in front means disabled and "*" behind means ticked, so "Next*, -, (Last Line" is
    // a ticked entry, a separator and a disabled one.
    static juce::String entries(const char* name) {
        const juce::PopupMenu menu = open(name);
        juce::StringArray all;
        for (juce::PopupMenu::MenuItemIterator i(menu); i.next();) {
            const auto& item = i.getItem();
            all.add(item.isSeparator ? "-"
                                     : juce::String(item.isEnabled ? "" : "(") + item.text +
                                           (item.isTicked ? "*" : ""));
        }
        return all.joinIntoString(", ");
    }
    // The id goes to the model as when the user has clicked. The index passed with it is 0
    // whatever the menu, so the id alone has to lead to the right entry.
    static void choose(const char* name, const char* entry) {
        const juce::PopupMenu menu = open(name);
        for (juce::PopupMenu::MenuItemIterator i(menu); i.next();)
            if (i.getItem().text == entry)
                return jm_mainmenu().menuItemSelected(i.getItem().itemID, 0);
        ADD_FAILURE() << "no " << entry;
    }

    // The box writes its script into messages on "save". In the text each atom has its type in
    // front: "s" for symbols and "l" for whole numbers.
    static std::string script(void* x) {
        binbuf* const messages = binbuf_new();
        object_method(x, "save"_sym, messages);
        const std::string text = describe(atoms_of(messages));
        object_free(messages);
        return text;
    }
    // Messages to #X go to the object bound to that symbol, which is the last menubar made unless
    // a test binds another one.
    static void evaluate(const std::string& text) {
        binbuf* const messages = binbuf_new();
        char* from = (char*)text.data();
        binbuf_text(messages, &from, (long)text.size());
        binbuf_eval(messages, 0, nullptr, nullptr);
        object_free(messages);
    }

    bool display = false;
    juce::String usual;
};

// "item 5 1 Next/8" adds to menu 5 an entry that sends 1 and has the key 8; "-" is a separator and
// a bracket disables. "closeitem" is missing, so Close has to be disabled while these menus are
// shown.
constexpr char verse[] = "#X about My Piece; #X open 3; #X saveas 7; #X file 11 Export/E; "
                         "#X edit 12 Shake; #X menutitle 5 Verse; #X item 5 1 Next/8; "
                         "#X item 5 2 -; #X item 5 3 (Last Line; #X end;";

} // namespace

TEST_F(OwnMenus, ComeAndGo) {
    if (!display)
        return;
    Network net("bar: menubar 5");
    net.listen("bar");
    evaluate(verse);
    // The script alone changes nothing; the menus appear with the 1.
    EXPECT_EQ(menus(), usual);
    net.send("bar", "1");
    EXPECT_EQ(menus(), "File Edit Verse Window Help");
    EXPECT_EQ(entries("Verse"), "Next, -, (Last Line");
    EXPECT_TRUE(entries("File").endsWith(", Save As..., Export"));
    EXPECT_TRUE(entries("File").contains("(Close"))
        << entries("File"); // the script has no "closeitem"
    EXPECT_TRUE(entries("Edit").endsWith(", Shake"));
    EXPECT_TRUE(entries("Help").endsWith(", My Piece"));
    // Menu 5 of the script answers through outlet 5 - 1 = 4, File and Edit through 1 and 2, and
    // the "about" entry through 0. The number sent is the one from the script, such as 11 for
    // Export; Save sends 6 although the script doesn't mention it.
    const struct {
        const char* menu;
        const char* entry;
        const char* sent;
    } choices[] = {
        {"Verse", "Next", "bar 4: int 1"},    {"File", "Export", "bar 1: int 11"},
        {"Edit", "Shake", "bar 2: int 12"},   {"File", "Open...", "bar 1: int 3"},
        {"File", "Save", "bar 1: int 6"},     {"File", "Save As...", "bar 1: int 7"},
        {"Help", "My Piece", "bar 0: int 1"},
    };
    for (const auto& c : choices) {
        choose(c.menu, c.entry);
        EXPECT_EQ(::heard(), c.sent) << c.entry;
    }
    // Keys work as long as the menus are there.
    const juce::KeyPress next('8', juce::ModifierKeys::ctrlModifier, 0);
    // Ctrl and 8 together make the control character 0x7f, and the key press can arrive in that
    // form, so both have to run the entry.
    juce::Component window;
    const juce::KeyPress typed(0x7f, juce::ModifierKeys::ctrlModifier, 0x7f); // as it arrives
    for (const juce::KeyPress& key : {next, typed}) {
        EXPECT_TRUE(jm_shortcuts().keyPressed(key, &window));
        EXPECT_EQ(::heard(), "bar 4: int 1");
    }
    // The entry takes away the very menus it was chosen from, so the names are compared only after
    // sched_dequeue has run what was put off. With the menus gone, their key must not work either.
    choose("Help", "Back to Zub's Menus");
    sched_dequeue();
    EXPECT_EQ(menus(), usual);
    EXPECT_FALSE(jm_shortcuts().keyPressed(next, &window));
    net.send("bar", "1");
    EXPECT_EQ(menus(), "File Edit Verse Window Help");
    net.free("bar");
    EXPECT_EQ(menus(), usual);
    handle_messages(); // the old bars go
}

// The window in front has no document. That of a plug-in has no commands but "close", and floating
// ones, which lie above all others, have few.
TEST_F(OwnMenus, SaveTheDocumentBehindOtherWindows) {
    if (!display)
        return;
    const TestFolder files;
    _jpatcher* const patcher = new_patcher(R"({"rect": [100, 100, 400, 300]})");
    ASSERT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", files.id(), 0), 0);
    object_method(patcher, "vis"_sym);
    handle_messages(30);
    void* const document = jwind_getat(0);
    // Static, because the methods below become plain function pointers, which only lambdas without
    // captures can.
    static int s_closed;
    zubclass* const c = class_new("pluginwindow", nullptr, nullptr, sizeof(object), nullptr, 0);
    const messagerow messages[] = {
        {"canclose", (method) + [](void*) { return 1L; }},
        {"close", (method) + [](void*, symbol*, long, atom*) { ++s_closed; }, {ATYPE_GIMME}},
    };
    class_addmessages(c, messages);
    const Owned<object> plugin((object*)object_alloc(c));
    jucefontpanel_show(1);
    ASSERT_EQ(jwind_getcount(), 2);
    // Of the two windows this is the one that isn't the document: the comparison is 1 if the
    // document is at 0, and then index 1 is taken, otherwise 0.
    void* const fonts = jwind_getat(jwind_getat(0) == document);
    void* const zub = "zub"_sym->thing;
    juce::Component window;
    const auto press = [&](void* active, char key) {
        object_attr_setobj(zub, "activewindow"_sym, active);
        jm_shortcuts().keyPressed(juce::KeyPress(key, juce::ModifierKeys::ctrlModifier, 0),
                                  &window);
    };
    Network net("bar: menubar 5");
    evaluate("#X about Mine; #X closeitem; #X end;");
    // Opening a menu changes which commands are enabled, and keys have to work whatever it left.
    // So they are tried before File was opened, after it was opened with the document in front,
    // and with the menus of the box.
    for (const char* const menus : {"usual", "usual, opened before", "own"}) {
        SCOPED_TRACE(menus);
        object_attr_setobj(zub, "activewindow"_sym, document);
        if (strcmp(menus, "usual"))
            open("File"); // which enables what it has
        if (!strcmp(menus, "own"))
            net.send("bar", "1");
        for (void* const active : {(void*)plugin.get(), fonts}) {
            SCOPED_TRACE(active == fonts ? "fonts" : "a plug-in");
            // Saving clears the dirty flag, so a flag that stays set shows that the key didn't get
            // past the window in front.
            jpatcher_set_dirty(patcher, 1);
            press(active, 's');
            EXPECT_FALSE(jpatcher_get_dirty(patcher));
        }
        s_closed = 0;
        // The plug-in can close itself, so the command goes there, once, and not on to the
        // document.
        press(plugin.get(), 'w');
        EXPECT_EQ(s_closed, 1);
        EXPECT_TRUE(jwind_isopen(document));
    }
    // The plug-in is freed at the end of the test and must not stay the active window.
    object_attr_setobj(zub, "activewindow"_sym, nullptr);
    jucefontpanel_show(0);
    object_free(patcher);
}

// They are for the patcher that has the keys, whether it can do it or not.
TEST_F(OwnMenus, LeaveTheDocumentBehindAFloatingPatcherAlone) {
    if (!display)
        return;
    const TestFolder files;
    _jpatcher *const document = new_patcher(), *const panel = new_patcher();
    for (const auto& [each, name] : {std::pair(document, "song.zubpat"), {panel, "panel.zubpat"}}) {
        ASSERT_EQ(jpatcher_saveto(each, nullptr, name, files.id(), 0), 0);
        object_method(each, "vis"_sym);
        handle_messages(30);
    }
    const auto window_of = [](_jpatcher* x) {
        return object_method(jpatcher_get_firstview(x), "getholder"_sym);
    };
    void *const behind = window_of(document), *const floating = window_of(panel);
    // The panel has no close button and, being locked, can't be edited either. Both keys sent to
    // it below have nothing to do there, and they must not fall through to the document.
    object_attr_setchar(floating, "floating"_sym, 1);
    object_attr_setchar(floating, "hasclose"_sym, 0);
    patcherview_set_locked((_patcherview*)jpatcher_get_firstview(document), 0);
    patcherview_set_locked((_patcherview*)jpatcher_get_firstview(panel), 1);
    new_box(document, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");

    juce::Component window;
    const auto press = [&](void* active, char key) {
        object_attr_setobj("zub"_sym->thing, "activewindow"_sym, active);
        jm_shortcuts().keyPressed(juce::KeyPress(key, juce::ModifierKeys::ctrlModifier, 0),
                                  &window);
        handle_messages();
    };
    // Selecting all in the document gives ctrl+D something to copy. Sent to the locked panel, it
    // must leave the count at 1. The later press with the document in front makes it 2, which
    // shows that the selection was there all along.
    press(behind, 'a');
    press(floating, 'd');
    EXPECT_EQ(jpatcher_boxlist(document)->count, 1);
    press(floating, 'w');
    EXPECT_TRUE(jwind_isopen(behind));
    press(behind, 'd');
    EXPECT_EQ(jpatcher_boxlist(document)->count, 2);
    // Behind the window of a plug-in, which has no commands, one that doesn't float comes first.
    const Owned<object> plugin((object*)object_alloc(
        class_new("pluginwindow", nullptr, nullptr, sizeof(object), nullptr, 0)));
    jpatcher_set_dirty(document, 1);
    jpatcher_set_dirty(panel, 1);
    press(plugin.get(), 's');
    EXPECT_FALSE(jpatcher_get_dirty(document));
    EXPECT_TRUE(jpatcher_get_dirty(panel));
    // With the document gone, the floating patcher is the one left to save.
    object_free(document);
    handle_messages();
    press(plugin.get(), 's');
    EXPECT_FALSE(jpatcher_get_dirty(panel));
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, nullptr);
    object_free(panel);
}

TEST_F(OwnMenus, GoWhileOneIsOpen) {
    if (!display)
        return;
    Network net("bar: menubar 5");
    evaluate(verse);
    net.send("bar", "1");
    juce::MenuBarComponent bar(&jm_mainmenu());
    bar.setBounds(50, 50, 400, 26);
    bar.addToDesktop(0);
    bar.setVisible(true);
    // Index 2 is Verse, as File and Edit come first. The box is freed while this menu is open, so
    // the menu has to close without any key or click.
    bar.showMenu(2);
    ASSERT_TRUE(wait_until([] { return juce::Component::getNumCurrentlyModalComponents() == 1; }));
    net.free("bar");
    EXPECT_EQ(menus(), usual);
    EXPECT_TRUE(wait_until([] { return !juce::Component::getNumCurrentlyModalComponents(); }));
    handle_messages();
    bar.setModel(nullptr);
}

TEST_F(OwnMenus, TakeEachOthersPlace) {
    if (!display)
        return;
    Network net("one: menubar\ntwo: menubar 9");
    // The script goes to "two", the last one made; "one" has no titles of its own and so adds none
    // to the bar.
    evaluate("#X about Two; #X menutitle 9 Chorus; #X item 9 5 Sing; #X file 4 Two; #X end");
    net.listen("one");
    net.listen("two");
    net.send("one", "1");
    EXPECT_EQ(menus(), "File Edit Window Help");
    net.send("two", "1");
    EXPECT_EQ(menus(), "File Edit Chorus Window Help");
    choose("Chorus", "Sing");
    EXPECT_EQ(::heard(), "two 8: int 5");
    net.free("one"); // whose menus aren't shown any more
    EXPECT_EQ(menus(), "File Edit Chorus Window Help");
    net.send("two", "0");
    EXPECT_EQ(menus(), usual);
}

TEST_F(OwnMenus, GrowWhileTheyAreShown) {
    if (!display)
        return;
    Network net("bar: menubar 5");
    evaluate(verse);
    net.send("bar", "append 5 8 Once"); // for the next time
    net.send("bar", "1");
    EXPECT_EQ(entries("Verse"), "Next, -, (Last Line, Once");
    // While the menus are shown, changes appear at once. They last until the menus go: after 0 and
    // 1, Once, Now, the check mark and the enabling are gone, and only what appendpermanent added
    // stays.
    net.send("bar", "append 5 9 Now");
    net.send("bar", "appendpermanent 5 10 Always");
    net.send("bar", "checkitem 5 1 1");
    net.send("bar", "enableitem 5 3 1");
    EXPECT_EQ(entries("Verse"), "Next*, -, Last Line, Once, Now, Always");
    net.send("bar", "0");
    net.send("bar", "1");
    EXPECT_EQ(entries("Verse"), "Next, -, (Last Line, Always");
}

// As when its box is packed, or comes back by undo.
TEST_F(OwnMenus, StayWhenAnotherBoxGoesOn) {
    if (!display)
        return;
    Network net("one: menubar 5\ntwo: menubar 5");
    evaluate(verse); // of the last one
    net.send("two", "1");
    // This entry isn't in the script, so the other box can show it only if it takes over the menus
    // as they are at that moment.
    net.send("two", "append 5 9 Now/9");
    const juce::String before = entries("Verse");
    EXPECT_TRUE(before.endsWith(", Now")) << before;
    "#X"_sym->thing = net["one"];
    evaluate(verse);
    // From here "one" has the menus, so freeing "two" leaves them up, while freeing "one" takes
    // them away.
    go_on(net["two"], net["one"]);
    net.free("two");
    EXPECT_EQ(menus(), "File Edit Verse Window Help");
    EXPECT_EQ(entries("Verse"), before);
    net.free("one");
    EXPECT_EQ(menus(), usual);
}

TEST_F(OwnMenus, AreSavedAsTheyWereWritten) {
    if (!display)
        return;
    Network net("bar: menubar 100 3");
    evaluate(verse);
    // The 100 is cut to 64, which is also the highest index that menutitle takes.
    const std::string saved = script(net["bar"]);
    EXPECT_EQ(saved,
              "s#N smenubar l64 l3 ; s#X sabout sMy sPiece ; s#X sopen l3 ; s#X ssaveas l7 ; "
              "s#X scloseitem ; s#X sfile l11 sExport/E ; s#X sedit l12 sShake ; "
              "s#X smenutitle l5 sVerse ; s#X sitem l5 l1 sNext/8 ; s#X sitem l5 l2 s- ; "
              "s#X sitem l5 l3 s(Last sLine ; s#X send ;");
    posted();
    // The script has ended, so "item" is refused even for menu 5, which exists. Titles go from 5
    // to 64, and "item" and "append" refuse lower numbers as well. "about" with a text is the one
    // message here that must post nothing.
    const struct {
        const char* message;
        const char* problem;
    } cases[] = {
        {"item 5 1 Late", "item: not reading a script"},
        {"about", "about: bad or missing arguments"},
        {"about again", ""},
        {"menutitle 4 Window", "menutitle: index must be >= 5 (was 4)"},
        {"menutitle 65 Far", "menutitle: index must be <= 64 (was 65)"},
        {"menutitle Verse 5", "menutitle: bad or missing arguments"},
        {"item 3 1 Edit", "item: 3 illegal as item number"},
        {"item 6 1 Lost", "item: menu 6 not initialized with menutitle message"},
        {"append 1 2 Application", "append: 1 illegal as item number"},
        {"markitem 5 1 1", "markitem no longer supported"},
    };
    for (const auto& c : cases) {
        net.send("bar", c.message);
        EXPECT_EQ(posted(), c.problem) << c.message;
    }
}

TEST_F(OwnMenus, AreWrittenAnewInAWindow) {
    if (!display)
        return;
    _jpatcher* const patcher = new_patcher(R"({"rect": [100, 100, 400, 300], "boxes": [
        {"box": {"zubclass": "newobj", "id": "bar", "text": "menubar 5"}}]})");
    void* const bar = jbox_get_object(jpatcher_getboxfromid(patcher, "bar"_sym));
    "#X"_sym->thing = (object*)bar;
    evaluate(verse);
    object_method(patcher, "vis"_sym);
    handle_messages(30);
    atom on = long_atom(1);
    object_method_typed(bar, "int"_sym, 1, &on, nullptr);
    ASSERT_EQ(menus(), "File Edit Verse Window Help");
    jpatcher_marksaved(patcher);
    // Replaces text in the script's window and presses a button. The steps are set up before the
    // double-click, since they have to run while the window is open; the first gives false as long
    // as there is no editor. A message in meanwhile reaches the box after the text was changed but
    // before the button takes it over.
    const auto edit = [&](const char* from, const char* to, const char* button,
                          const char* meanwhile = nullptr) {
        do_in_turn({
            [=] {
                juce::Component* const open = juce::Component::getCurrentlyModalComponent();
                auto* const editor = open ? find_within<juce::TextEditor>(*open) : nullptr;
                if (editor)
                    editor->setText(editor->getText().replace(from, to));
                if (editor && meanwhile)
                    send_text(bar, 0, meanwhile);
                return editor != nullptr;
            },
            [=] { return press_button(button); },
        });
        object_method(bar, "dblclick"_sym);
    };
    edit("Verse", "Refrain", "Cancel");
    EXPECT_EQ(menus(), "File Edit Verse Window Help");
    EXPECT_FALSE(jpatcher_get_dirty(patcher));
    edit("Verse", "Refrain", "OK");
    EXPECT_EQ(menus(), "File Edit Refrain Window Help");
    EXPECT_EQ(entries("Refrain"), "Next, -, (Last Line");
    EXPECT_TRUE(jpatcher_get_dirty(patcher));
    // Without "about" the Help menu falls back to About Zub, while the remaining lines still
    // count.
    edit("#X about My Piece;", "", "OK"); // the rest is still a script
    EXPECT_EQ(entries("Refrain"), "Next, -, (Last Line");
    EXPECT_TRUE(entries("Help").endsWith(", About Zub")) << entries("Help");
    // The window's text was fetched before Added came, so OK must not lose what was appended
    // meanwhile. Below, Always replaces Added through the text, as permanent entries are in it;
    // Today isn't, and has to survive as well.
    edit("Refrain", "Chorus", "OK", "appendpermanent 5 6 Added");
    EXPECT_EQ(entries("Chorus"), "Next, -, (Last Line, Added");
    send_text(bar, 0, "append 5 7 Today"); // until the program ends
    edit("Added", "Always", "OK");
    EXPECT_EQ(entries("Chorus"), "Next, -, (Last Line, Always, Today");
    // So do messages that change what is saved.
    const struct {
        const char* message;
        bool edits;
    } messages[] = {{"append 5 4 Once", false},
                    {"appendpermanent 5 5 Always", true},
                    {"checkitem 5 1 1", false},
                    {"saveas 7", false}, // as before
                    {"saveas 9", true}};
    // Each message starts from a patcher marked as saved, and only a change to the saved script
    // makes it dirty. "saveas 7" repeats the number from verse, while 9 differs.
    for (const auto& each : messages) {
        jpatcher_marksaved(patcher);
        send_text(bar, 0, each.message);
        EXPECT_EQ(jpatcher_get_dirty(patcher) != 0, each.edits) << each.message;
    }
    object_free(patcher);
    EXPECT_EQ(menus(), usual);
}

TEST_F(OwnMenus, KeepWhatIsBeingTypedWhileTheFileOfTheirPartChanges) {
    if (!display)
        return;
    const TestFolder folder;
    const Searched searched(folder.id());
    // Puts the boxes in more, if there are any, in front of the bar, so that a second call changes
    // the file.
    const auto write_part = [&](const char* more) {
        folder.write("part.zubpat",
                     R"({"patcher": {"rect": [100, 100, 400, 300], "boxes": [)" +
                         std::string(more) +
                         R"({"box": {"zubclass": "newobj", "id": "bar", "text": "menubar 5"}}]}})");
    };
    write_part("");
    _jpatcher* const patcher = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "newobj", "id": "part", "text": "part"}}]})");
    // Looked up for each use: when the file changes the part is loaded again, and a pointer kept
    // from before could be to an object that is gone.
    const auto part = [=] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(patcher, "part"_sym));
    };
    const auto bar = [=] { return jbox_get_object(jpatcher_getboxfromid(part(), "bar"_sym)); };
    ASSERT_TRUE(jpatcher_is_patcher(part()));
    object_method(part(), "vis"_sym);
    handle_messages(30);
    do_in_turn({
        [&] {
            juce::Component* const open = juce::Component::getCurrentlyModalComponent();
            auto* const editor = open ? find_within<juce::TextEditor>(*open) : nullptr;
            if (!editor)
                return false;
            // The order counts: the text is typed first, then the part is loaded again while the
            // window is still open, and only then is OK pressed.
            editor->setText("#X about My Piece; #X end;");
            write_part(R"({"box": {"zubclass": "inlet"}}, )");
            object_method(part(), "filechanged"_sym);
            return true;
        },
        [] { return press_button("OK"); },
    });
    object_method(bar(), "dblclick"_sym);
    handle_messages(30);
    // The file gives its bar no script, so "Piece" can be here only if the typed text reached the
    // bar that is in the part now.
    EXPECT_NE(script(bar()).find("Piece"), std::string::npos) << script(bar());
    object_free(patcher);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
