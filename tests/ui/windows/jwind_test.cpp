/*
 * Checks how desktop windows open, cascade, change style, take turns in front, save and close, by
 * making real windows on a display and then asking both them and the window system. In many tests
 * a small owner class plays the document: it holds place, title and dirty flag as attributes,
 * answers what its window asks, and writes closes and saves into a shared text. Alerts go to a
 * function that writes the question into the same text and presses the button the test chose, so
 * one string comparison checks what happened and in which order. Other tests open real patcher
 * views instead. The shared statics outlive a test, so whoever shows a local component closes or
 * hides its window and clears the pointer before returning.
 */
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/record.h"
#include "packages/editedfiles.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "system/diskfile.h"
#include "tests/patcher/support/unsaved.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <utility>
#include <vector>

namespace {

// Whatever owns a window: answers as the test wants, and writes down what it is asked.
struct owner {
    // Comes first, so that the address of an owner is also the address of its object header and
    // can go to calls that expect an object.
    object header;
    void* obex;
    // Made by open() with this owner as its argument. owner_close sets it to null, and the tests
    // read null as "the window is gone".
    object* window;
    symbol *title, *filename, *filepath;
    // Left, top, width and height, in this order. The window is given nothing but its owner, so
    // this is how a wanted place reaches it.
    double windowrect[4];
    int8_t dirty;
    // Goes out unchanged through owner_okclose. CloseAsTheirOwnersAnswer runs through the values:
    // 0 lets the window ask about edits, 2 and 3 close it unasked, 4 keeps it open.
    short okclose;
    // The error code that owner_saveto returns. 0 is success; DISK_FULL or DISK_READ_ONLY make the
    // save fail without a disk being full or locked.
    long refusesave;
    int8_t frail; // goes with its window when that becomes active
    int8_t keeps; // what was saved is no longer an edit
};

zubclass* s_owner_class;
// One line for each thing told, in order, without a newline at the end. told() takes the text and
// empties it, so a check sees what came since the one before.
std::string s_told;
std::string s_button, s_after; // of the next alert, and of those after it if given
// What owner_getcomponent hands out; null means a window without content. It points to a local of
// the running test, so it has to be null again before that component dies, or the next window
// would be given a dangling pointer.
juce::Component* s_content;
void (*s_closing)(); // called once

// The newline goes in front of a line unless the text is empty, so telling "a" and then "b" gives
// "a\nb" and a single line compares equal to itself.
void tell(const std::string& what) {
    s_told += (s_told.empty() ? "" : "\n") + what;
}

// The answer goes through the pointer, which the window provides; the method itself returns
// nothing.
void owner_okclose(owner* x, char*, short* answer) {
    *answer = x->okclose;
}
void owner_close(owner* x) {
    // The pointer is cleared before the call, so the hook runs at the first close and not at those
    // that follow. It runs while the window still exists, which lets
    // LeaveTheFrontToWhereSomebodyWorkedWhenOthersAsk look at the state before anything is freed.
    if (const auto closing = std::exchange(s_closing, nullptr))
        closing();
    tell("close");
    object_free(x->window);
    x->window = nullptr;
}
// With frail set this frees the window from inside the message the window is just sending, so the
// window must not touch itself after an activation without checking that it is still there.
void owner_activate(owner* x, long how) {
    if (how && x->frail)
        owner_close(x);
}
void* owner_saveto(owner* x, const char* name, long, long copy) {
    tell(std::string("saveto ") + name + (copy ? " copy" : ""));
    // With keeps at 1 this is dirty &= 0 and clears the flag; with keeps at 0 it is dirty &= 1 and
    // a dirty owner stays dirty. The latter is why the "Save" case of CloseAsTheirOwnersAnswer
    // ends with dirty at 1 although the save went well.
    x->dirty &= !x->keeps;
    // The code travels in a pointer, as a method called by name returns one; the window reads it
    // back as a number.
    return (void*)x->refusesave;
}
void owner_getcomponent(owner*, juce::Component** component) {
    *component = s_content;
}
void owner_getdeftype(owner*, uint32_t* type) {
    *type = 0x4a534f4e;
}
// Each call makes a fresh block for one type and hands it over by pointer. Nothing in this class
// keeps or frees it. The type is the one that owner_getdeftype answers, so the default is a member
// of the list.
void owner_gettypelist(owner*, long* count, uint32_t** types) {
    *types = (uint32_t*)sysmem_newptr(sizeof(uint32_t));
    **types = 0x4a534f4e;
    *count = 1;
}
// The caller's buffer has to hold 8 bytes: seven characters and the terminating zero.
void owner_getdefext(owner*, char* extension) {
    strcpy(extension, ".zubpat");
}

// Called once per process, from the first SetUp. It fills s_owner_class, without which open() has
// nothing to allocate from.
void make_owner_class() {
    zubclass* c = class_new("windowowner", nullptr, nullptr, sizeof(owner), nullptr, 0);
    class_obexoffset_set(c, offsetof(owner, obex));
    // Names and types must fit the fields behind the offsets: a "symbol" is a pointer to one, and
    // a "char" is the single byte of dirty. A wider type would read and write the neighbouring
    // fields too.
    const struct {
        const char *name, *type;
        size_t offset;
    } attributes[] = {{"title", "symbol", offsetof(owner, title)},
                      {"filename", "symbol", offsetof(owner, filename)},
                      {"filepath", "symbol", offsetof(owner, filepath)},
                      {"dirty", "char", offsetof(owner, dirty)}};
    for (const auto& a : attributes)
        class_addattr(c,
                      attr_offset_new(a.name, gensym(a.type), 0, nullptr, nullptr, (long)a.offset));
    // One attribute over four doubles, so its count has to follow the length of windowrect.
    class_addattr(c, attr_offset_array_new("windowrect", "float64"_sym, 4, 0, nullptr, nullptr, 0,
                                           offsetof(owner, windowrect)));
    // The casts drop the argument lists, so the compiler no longer checks them. A method here must
    // keep the parameters with which windows send its message.
    const messagerow messages[] = {
        {"okclose", (method)owner_okclose},       {"close", (method)owner_close},
        {"saveto", (method)owner_saveto},         {"getcomponent", (method)owner_getcomponent},
        {"getdeftype", (method)owner_getdeftype}, {"gettypelist", (method)owner_gettypelist},
        {"getdefext", (method)owner_getdefext},   {"activate", (method)owner_activate}};
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_owner_class = c;
}

// Plays the user at an alert: writes the message down, then answers with the number of the button
// whose label equals s_button. The first two labels are compared as they come and so must not be
// null, while the third may be.
long advise(void*, const char* message, const char*, const char* button1, const char* button2,
            const char* button3, long, long, long) {
    tell(message);
    // Copied first, because s_button may be replaced before the comparison. With s_button "Don't
    // Save" and s_after "Cancel", this alert gets "Don't Save", and the next and later ones get
    // "Cancel" until a test sets something else.
    const std::string button = s_button;
    if (!s_after.empty())
        s_button = std::exchange(s_after, "");
    // The second button answers 3 and the third 2, so the numbers don't follow the order of the
    // labels. A text that is on no button gives 0.
    return button == button1 ? 1 : button == button2 ? 3 : button3 && button == button3 ? 2 : 0;
}

// Each test gets a fresh object of this class and with it an empty list of owners. The class of
// the owners and the statics above are shared by the tests of a process.
class Windows : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // A static local is initialised once, so paths are set up and the class is registered by
        // the first test and left alone by later ones. The comma operator fixes the order and
        // gives the variable its value.
        static const bool made = (path_init(), make_owner_class(), true);
        (void)made;
        // Set for each test anew, since some put a function of their own there. s_button is not
        // reset, so a test chooses its button before the alert it expects.
        g_desktop.advise = advise;
        s_told.clear();
    }

    // Makes an owner and its window without showing it; a test sends "vis" when it wants that. A
    // place of 0, 0 leaves the choice to the window, which then cascades.
    owner* open(double x, double y, double width = 300, double height = 200,
                const char* file = "") {
        // Fields that are not set below stay as object_alloc leaves them. The tests count on zero
        // there: not dirty, okclose 0, no refused save, neither frail nor keeping.
        auto* o = (owner*)object_alloc(s_owner_class);
        object_register("nobox"_sym, nullptr, o);
        o->title = o->filename = ps_;
        o->filepath = gensym(file);
        // The first pair spells out the type of the list; the other braces have none of their own
        // and are converted to it. The loop has to run before the window is made, as the window
        // reads its rectangle from the owner.
        for (const auto& [place, value] : {std::pair(0, x), {1, y}, {2, width}, {3, height}})
            o->windowrect[place] = value;
        atom argument;
        atom_setobj(&argument, o);
        o->window = (object*)object_new_typed("nobox"_sym, "jwind"_sym, 1, &argument);
        // The list keeps the order of opening, so owners[i] is the window that was opened as
        // number i, also after some have closed.
        owners.push_back(o);
        return o;
    }
    void TearDown() override {
        // The window goes before the owner it refers to, and both before the base class takes down
        // what it has set up. Windows that closed in the test have left a null pointer here, so
        // they are not freed a second time.
        for (owner* o : owners) {
            object_free(o->window);
            object_free(o);
        }
        ViewTest::TearDown();
    }

    // Gives "left top width height" in whole numbers. The casts drop fractions and don't round, so
    // 60.6 would read 60 here. The expected answer of jwind_getrect is -1, not 0.
    static std::string rect_of(owner* o) {
        _rect r{};
        EXPECT_EQ(jwind_getrect(o->window, &r), -1);
        return std::to_string((long)r.x) + " " + std::to_string((long)r.y) + " " +
               std::to_string((long)r.width) + " " + std::to_string((long)r.height);
    }
    static std::string told() { return std::exchange(s_told, {}); }

    std::vector<owner*> owners;
};

} // namespace

TEST_F(Windows, CascadeUntilTheyAreHidden) {
    // Without a display the test ends here and counts as passed, having checked nothing. The other
    // tests of this fixture begin in the same way.
    if (!runs_on_display())
        return;
    for (int i = 0; i < 7; ++i)
        open(0, 0);
    // The steps repeat after six windows: number 5 stands at 25 + 125 = 150 and 73 + 125 = 198,
    // and number 6 is back at 25, 73, on top of number 0. None of them has been shown, so a window
    // takes its step as soon as it is made.
    for (int i = 0; i < 7; ++i) {
        const int step = 25 * (i % 6);
        EXPECT_EQ(rect_of(owners[i]),
                  std::to_string(25 + step) + " " + std::to_string(73 + step) + " 300 200");
    }
    // Both windows on the first step go, as one left there would still hold it, and also the one
    // on step 3, at 25 + 75 = 100 and 73 + 75 = 148. The next two windows fill these gaps from the
    // front.
    for (int i : {0, 6, 3})
        object_method(owners[i]->window, "invis"_sym);
    EXPECT_EQ(rect_of(open(0, 0)), "25 73 300 200");
    EXPECT_EQ(rect_of(open(0, 0)), "100 148 300 200");
    // A place counts as given as soon as one of its numbers isn't 0, so this window doesn't
    // cascade.
    EXPECT_EQ(rect_of(open(0, 10)), "0 10 300 200");

    // Moving a window away frees its step just as hiding does. Number 1 stood at 50, 98 and is
    // moved before it is shown; number 4 stood at 125, 173 and is moved after it. Both places are
    // given out again.
    const _rect elsewhere{400, 300, 300, 200};
    jwind_setrect(owners[1]->window, &elsewhere);
    object_method(owners[1]->window, "vis"_sym);
    EXPECT_EQ(rect_of(open(0, 0)), "50 98 300 200");
    object_method(owners[4]->window, "vis"_sym);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(2500); // the window manager's moves
    jwind_setrect(owners[4]->window, &elsewhere);
    EXPECT_EQ(rect_of(open(0, 0)), "125 173 300 200");
}

// Who has hidden the menus needs them to get them back.
TEST_F(Windows, ShowHiddenMenusWhileThePointerIsAtTheUpperEdge) {
    if (!runs_on_display())
        return;
    owner* const o = open(200, 300);
    object_method(o->window, "vis"_sym);
    // Looks up to 100 times with 50 milliseconds of events in between, so a change has about five
    // seconds. It returns at the first match, which means that it proves nothing about a state
    // that held already when it was called.
    const auto becomes = [&](bool shown) {
        for (int i = 0; i < 100; ++i) {
            if ((jwind_component(o->window)->getMenuBarComponent() != nullptr) == shown)
                return true;
            juce::MessageManager::getInstance()->runDispatchLoopUntil(50);
        }
        return false;
    };
    const std::string place = rect_of(o);
    // Inside the window, which covers 200 to 500 across and 300 to 500 down, and well away from
    // the upper edge.
    juce::Desktop::setMousePosition({350, 400});
    cocoa_utils_showmenubar(0);
    EXPECT_TRUE(becomes(false));
    juce::Desktop::setMousePosition({350, 0});
    EXPECT_TRUE(becomes(true));
    juce::Desktop::setMousePosition({350, 150}); // on the way to the window
    // The menus are shown already, so becomes(true) would agree at once. These 300 milliseconds
    // give them time to vanish wrongly while the pointer is between the edge and the window.
    juce::MessageManager::getInstance()->runDispatchLoopUntil(300);
    EXPECT_TRUE(becomes(true));
    juce::Desktop::setMousePosition({350, 400});
    EXPECT_TRUE(becomes(false));
    cocoa_utils_showmenubar(1);
    EXPECT_TRUE(becomes(true));
    // The menu bar came and went several times. The content has to be where it was, so its height
    // must not be taken from or added to the content's rectangle.
    EXPECT_EQ(rect_of(o), place);
    object_method(o->window, "invis"_sym);
}

TEST_F(Windows, CascadeBesideThoseThatCameBack) {
    if (!runs_on_display())
        return;
    // Given by hand, but exactly on the first step of the cascade. A step counts as taken by where
    // a window stands, not by how it got there, so the next one goes to 50, 98.
    EXPECT_EQ(rect_of(open(25, 73)), "25 73 300 200");
    EXPECT_EQ(rect_of(open(0, 0)), "50 98 300 200");
    object_method(owners[0]->window, "invis"_sym);
    EXPECT_EQ(rect_of(open(0, 0)), "25 73 300 200");
}

// Windows of one file that ask for one place are shifted by 25 in both directions for each one
// already there, while a window of another file stays where it asked to be.
TEST_F(Windows, StandBesideThoseOfTheSameFile) {
    if (!runs_on_display())
        return;
    const struct {
        const char* file;
        double x, y, height;
        // The tall window ends at 100 + 700 = 800. Its neighbour would end at 825, so it is moved
        // up to 92 and ends at 792. The third one stays at 92 too and goes on to the right: 200,
        // 225, 250.
        const char* place;
    } cases[] = {
        {"/sets/a.zubpat", 200, 300, 200, "200 300 300 200"},
        {"/sets/a.zubpat", 200, 300, 200, "225 325 300 200"},
        {"/sets/a.zubpat", 200, 300, 200, "250 350 300 200"},
        {"/sets/b.zubpat", 200, 300, 200, "200 300 300 200"},
        {"/sets/tall.zubpat", 200, 100, 700, "200 100 300 700"}, // down to the lower edge
        {"/sets/tall.zubpat", 200, 100, 700, "225 92 300 700"},
        {"/sets/tall.zubpat", 200, 100, 700, "250 92 300 700"},
    };
    // A component of its own for each window, because a component has one parent at a time and all
    // these windows are open together.
    juce::Component contents[std::size(cases)];
    for (size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(i);
        const auto& c = cases[i];
        s_content = &contents[i];
        owner* const o = open(c.x, c.y, 300, c.height, c.file);
        object_method(o->window, "vis"_sym);
        EXPECT_EQ(rect_of(o), c.place);
    }
    // The components die at the end of this test, but TearDown frees the windows only later.
    // Hiding takes the content out of a window, as FollowTheirOwners checks, so no window is left
    // with a dead component.
    for (owner* o : owners)
        object_method(o->window, "invis"_sym);
    s_content = nullptr;
}

TEST_F(Windows, CoverWhatTheyAreMadeToCover) {
    if (!runs_on_display())
        return;
    // Without a title bar or in full screen, a window is meant to cover a given area, so the shift
    // for windows of the same file must not apply. Two windows that ask for the same place have to
    // end with the same bounds.
    for (const auto& [attribute, value] : {std::pair("hastitlebar", 0), {"fullscreen", 1}}) {
        SCOPED_TRACE(attribute);
        juce::Rectangle<int> places[2];
        for (juce::Rectangle<int>& place : places) {
            owner* const o = open(200, 300, 300, 200, "/sets/a.zubpat");
            // Set before "vis", so that the window is already of this kind when its place is
            // chosen.
            object_attr_setchar(o->window, gensym(attribute), (char)value);
            object_method(o->window, "vis"_sym);
            // The bounds of the whole component, not the content's rectangle from rect_of, as the
            // covered area is what matters here.
            place = jwind_component(o->window)->getBounds();
        }
        EXPECT_EQ(places[0], places[1]) << "moved beside the other window of its file";
    }
}

// As those that come back after a crash: the window manager adds the frame while it places them.
TEST_F(Windows, StandWhereTheyArePutWhileTheyAppear) {
    if (!runs_on_display())
        return;
    juce::Component content;
    s_content = &content;
    owner* const o = open(200, 300);
    object_method(o->window, "vis"_sym);
    const _rect elsewhere{40, 150, 300, 200};
    // Follows "vis" with no events handled in between, so the window system's answers to the first
    // placement arrive after this one. The later order has to win, even when those answers report
    // the old place.
    jwind_setrect(o->window, &elsewhere);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(600);
    EXPECT_EQ(rect_of(o), "40 150 300 200");
    object_method(o->window, "invis"_sym);
    s_content = nullptr;
}

TEST_F(Windows, CloseAsTheirOwnersAnswer) {
    if (!runs_on_display())
        return;
    const juce::File folder =
        juce::File::getSpecialLocation(juce::File::tempDirectory).getNonexistentChildFile("w", "");
    const juce::File file = folder.getChildFile("verse.zubpat");
    // Creates the folder around it, too. The file has to be there, because a document whose own
    // file has gone may be sent to a dialog for another place instead of being saved.
    ASSERT_TRUE(file.create());
    const std::string asked = "Save changes to verse before closing?";
    // One row for each way to close. Told is the exact text in order: the question first, then the
    // save, and "close" last, as the window may go only when nothing stands against it. A result
    // of -1 means that it is still open.
    const struct {
        short okclose;
        const char* button;
        long refusesave;
        std::string told;
        long result;
        int dirty;
    } cases[] = {
        {4, "", 0, "", -1, 1},
        {3, "", 0, "close", 0, 1},
        {2, "", 0, "close", 0, 0},
        {0, "Cancel", 0, asked, -1, 1},
        {0, "Don't Save", 0, asked + "\nclose", 0, 0},
        {0, "Save", 0, asked + "\nsaveto verse.zubpat\nclose", 0, 1},
        {0, "Save", DISK_FULL,
         asked + "\nsaveto verse.zubpat\nverse.zubpat can't be saved: the disk is full.", -1, 1},
    };
    for (const auto& c : cases) {
        // Names the row in a failure by the three inputs that tell the rows apart.
        SCOPED_TRACE(std::to_string(c.okclose) + c.button + std::to_string(c.refusesave));
        owner* o = open(20, 30);
        o->filename = "verse"_sym;
        o->filepath = gensym(file.getFullPathName().toRawUTF8());
        o->dirty = 1;
        o->okclose = c.okclose;
        o->refusesave = c.refusesave;
        s_button = c.button;
        EXPECT_EQ(jwind_close(o->window), c.result);
        EXPECT_EQ(told(), c.told);
        EXPECT_EQ(o->dirty, c.dirty);
        // The return value and the window have to agree: 0 exactly when owner_close has run and
        // cleared the pointer. Windows that stayed open are freed by TearDown.
        EXPECT_EQ(o->window == nullptr, c.result == 0);
    }
    folder.deleteRecursively();
}

TEST_F(Windows, OfferAnotherPlaceWhereSavingIsRefused) {
    if (!runs_on_display())
        return;
    // Static, because the dialog function below has to be a plain function pointer, and a lambda
    // that captures locals can't become one.
    static std::vector<t_pathid> starts;
    static owner* saved;
    const t_pathid before = path_desktopfolder(), refusing = path_tempfolder();
    // The folder remembered at the end tells a failed save from a good one, which needs two
    // different folders.
    ASSERT_NE(before, refusing);
    const KeptDesktop desktop;
    saved = open(20, 30);
    saved->filename = "verse"_sym;
    // Plays the user at the save dialog: notes the proposed name and the folder where it starts,
    // then picks chorus.zubpat in the folder for temporary files. Returning 0 means that something
    // was chosen; other tests return -1 for a cancelled dialog.
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short start,
                            const char* proposed, const char*, const char*, long) -> long {
        tell(std::string("propose ") + proposed);
        starts.push_back(start);
        // The second dialog of a round lifts the refusal, so the first save fails and the second
        // succeeds.
        if (starts.size() > 1)
            saved->refusesave = 0;
        strcpy(name, "chorus.zubpat");
        *path = path_tempfolder();
        return 0;
    };
    const std::string refused = "propose verse.zubpat\nsaveto chorus.zubpat\n"
                                "chorus.zubpat can't be saved: no permission.";
    // Answering "Cancel" gives the error of the disk back to the caller. Answering "Save As..."
    // opens the dialog again, now with the name chosen last, chorus.zubpat instead of
    // verse.zubpat.
    for (const bool again : {false, true}) {
        SCOPED_TRACE(again);
        // The list has to be empty for each round, as its length decides in the dialog function
        // when the refusal is lifted.
        starts.clear();
        fileutils_savedialogpath(filetype("msav"), before, 0);
        saved->refusesave = DISK_READ_ONLY;
        s_button = again ? "Save As..." : "Cancel";
        EXPECT_EQ(jwind_save(saved->window), again ? 0 : DISK_READ_ONLY);
        EXPECT_EQ(told(),
                  again ? refused + "\npropose chorus.zubpat\nsaveto chorus.zubpat" : refused);
        // Both dialogs of a round start in the folder from before: the place that has just refused
        // a file isn't offered as a start.
        EXPECT_EQ(starts, std::vector<t_pathid>(again ? 2 : 1, before));
        // The folder is remembered for later dialogs only after a save that went well. After a
        // cancelled one the earlier folder still stands.
        t_pathid next = 0;
        fileutils_getdialogpath(filetype("msav"), &next);
        EXPECT_EQ(next, again ? refusing : before);
    }
}

TEST_F(Windows, AskBeforeTheyReplaceWhatAnotherOneShows) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    folder.write("chorus.zubpat", "theirs");
    static t_pathid place;
    static bool again;
    place = folder.id();
    const KeptDesktop desktop;
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short start,
                            const char* proposed, const char*, const char*, long) -> long {
        // The first dialog after again was false picks the file, and a second one notes what it
        // was offered and cancels. Without this end, a refused replacement would open the dialog
        // for ever.
        if (std::exchange(again, true)) {
            tell(std::string("propose ") + proposed + (start == place ? " there" : ""));
            return -1;
        }
        strcpy(name, "chorus.zubpat");
        *path = place;
        return 0;
    };
    char path[PATH_NAME_SIZE];
    ASSERT_EQ(path_topathname(place, "chorus.zubpat", path), 0);
    owner *const saved = open(20, 30), *const other = open(40, 50);
    // The window's own path is the one chosen in the dialog, so it replaces the file without a
    // question, although the file exists.
    saved->filepath = gensym(path); // its own may be replaced
    EXPECT_EQ(jwind_saveas(saved->window), 0);
    EXPECT_EQ(told(), "saveto chorus.zubpat");
    // Now the path belongs to the other window, and the same choice brings up the question.
    saved->filepath = ps_;
    other->filepath = gensym(path);
    const std::string asked = "chorus.zubpat is open in another window. Replace the file?";
    for (const bool replaces : {false, true}) {
        s_button = replaces ? "Replace" : "Cancel";
        again = false;
        // Cancelling the question doesn't end the save: the dialog comes back with the same name
        // and in the same folder, hence " there", and only cancelling that one gives -1.
        EXPECT_EQ(jwind_saveas(saved->window), replaces ? 0 : -1);
        EXPECT_EQ(told(),
                  asked + (replaces ? "\nsaveto chorus.zubpat" : "\npropose chorus.zubpat there"));
    }
}

// Before their files are packed, which takes these as they are on disk.
TEST_F(Windows, SaveTheEditsOfFilesThatAreWanted) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    for (const char* name : {"verse", "chorus", "other"}) {
        folder.write(name + std::string(".zubpat"), "{}");
        owner* const o = open(20, 30);
        o->filename = gensym(name);
        o->filepath = gensym((folder.folder / (name + std::string(".zubpat"))).c_str());
        // With keeps set, a save clears the dirty flag as a real document would, so a second round
        // can find that nothing is left.
        o->dirty = o->keeps = 1;
    }
    // Three kinds of documents take part: verse is wanted and edited, chorus is wanted but clean,
    // and other is edited but not wanted. So verse is the one that may be saved.
    owners[1]->dirty = 0;
    const auto wanted = [](const std::string& path) { return path.find("other") == path.npos; };
    const std::string asked = "Save the changes first? Files go in as they are on disk.";
    const struct {
        const char *button, *then;
        // Whether the caller may go on with the files. "Don't Save" goes on as well, just with
        // what is on disk. "Save" comes last in the table, because it clears the flag the other
        // rows need.
        bool goeson;
    } cases[] = {{"Cancel", "", false}, {"Don't Save", "", true}, {"Save", "verse.zubpat", true}};
    for (const auto& each : cases) {
        s_button = each.button;
        EXPECT_EQ(save_editedfiles(wanted), each.goeson) << each.button;
        EXPECT_EQ(told(), asked + (*each.then ? std::string("\nsaveto ") + each.then : ""));
    }
    EXPECT_TRUE(save_editedfiles(wanted)); // nothing is left to ask about
    EXPECT_EQ(told(), "");
    // The filter must also hold for saving: an edited document that wasn't wanted keeps its edits.
    EXPECT_EQ(owners[2]->dirty, 1);
}

// The second one asks by itself before it replaces what the first has written.
TEST_F(Windows, SaveAllDocumentsWithEditsOfOneFile) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    folder.write("verse.zubpat", "{}");
    for (int i = 0; i < 2; ++i) {
        // Both windows show the same path and both have edits, so neither save may be dropped as a
        // duplicate.
        owner* const o = open(20, 30, 300, 200, (folder.folder / "verse.zubpat").c_str());
        o->dirty = o->keeps = 1;
    }
    s_button = "Save";
    EXPECT_TRUE(save_editedfiles([](const std::string&) { return true; }));
    // One question covers both documents, and then each is told to save. The owners here don't ask
    // about the replaced file as real documents may, so the text holds two plain saves.
    EXPECT_EQ(told(), "Save the changes first? Files go in as they are on disk.\n"
                      "saveto verse.zubpat\nsaveto verse.zubpat");
}

TEST_F(Windows, CloseOnceAllHaveAgreed) {
    if (!runs_on_display())
        return;
    for (const char* name : {"verse", "palette", "chorus"})
        open(20, 30)->filename = gensym(name);
    // owners[0] is verse, owners[1] is palette and owners[2] is chorus. The questions run from the
    // window opened last to the first, so chorus is asked about before verse.
    owners[0]->dirty = owners[2]->dirty = 1;
    object_attr_setchar(owners[1]->window, "hasclose"_sym, 0); // closes after the others
    const std::string first = "Save changes to chorus before closing?",
                      second = "\nSave changes to verse before closing?";
    s_button = "Cancel";
    // Cancelling at the first question stops the round: verse isn't asked about and no window
    // closes.
    EXPECT_EQ(jwind_closeall(nullptr), -1);
    EXPECT_EQ(told(), first);
    // With okclose at 4 verse refuses without a question. By then chorus has been answered with
    // "Don't Save", yet it must neither close nor lose its dirty flag, as closing begins after the
    // last agreement.
    owners[0]->okclose = 4;
    s_button = "Don't Save";
    EXPECT_EQ(jwind_closeall(nullptr), -1);
    EXPECT_EQ(told(), first);
    EXPECT_EQ(jwind_getcount(), 3);
    EXPECT_EQ(owners[2]->dirty, 1); // its edits weren't given up after all
    owners[0]->okclose = 0;
    EXPECT_EQ(jwind_closeall(nullptr), 0);
    // Two questions for the two edited windows, followed by three closes. A "close" between the
    // questions would mean that a window went before everybody had agreed.
    EXPECT_EQ(told(), first + second + "\nclose\nclose\nclose");
}

TEST_F(Windows, MayGoWhenTheyBecomeActive) {
    if (!runs_on_display())
        return;
    juce::Component content;
    content.setWantsKeyboardFocus(true);
    s_content = &content;
    for (int i = 0; i < 3; ++i) {
        owner* o = open(20 + 30 * i, 30);
        // The first and the third window free themselves when they become active, and the one
        // between them stays. So the test covers both a window vanishing with nothing behind it
        // and one vanishing in front of another.
        o->frail = i != 1;
        object_method(o->window, "vis"_sym);
        // Activation arrives with later events, so the outcome is waited for. The pointer o is
        // copied into the lambda; the owner itself lives on until TearDown, also when its window
        // has gone.
        EXPECT_TRUE(wait_until([=] {
            return o->frail ? !o->window : object_attr_getchar(o->window, "active"_sym) != 0;
        }));
    }
    object_method(owners[1]->window, "invis"_sym);
    s_content = nullptr;
}

// Who knows the window that is in front.
struct program {
    object header;
    // Windows write here which of them is in front, through the attributes that new_program
    // registers for these two fields.
    object *window, *document;
    // The last field makes the object much larger than its attributes need.
    // ComeToTheFrontAfterThoseOfOthers fills it, so that code which takes the object for a window
    // reads nonsense there instead of harmless zeros.
    char quitting, others[1024];
};

// Makes the class and one object of it. The object becomes the program once a test puts it into
// the thing of the symbol "zub"; the caller puts the old value back and frees the object.
static program* new_program() {
    zubclass* const c = class_new("frontprogram", nullptr, nullptr, sizeof(program), nullptr, 0);
    class_addrow(
        c, {.name = "activewindow", .type = "object", .offset = (long)offsetof(program, window)});
    class_addrow(c, {.name = "activenonfloatingwindow",
                     .type = "object",
                     .offset = (long)offsetof(program, document)});
    class_addrow(c,
                 {.name = "quitting", .type = "char", .offset = (long)offsetof(program, quitting)});
    class_register("nobox"_sym, c);
    return (program*)object_alloc(c);
}

// The window of a plug-in is known by the object that holds the plug-in, which is no window.
TEST_F(Windows, ComeToTheFrontAfterThoseOfOthers) {
    if (!runs_on_display())
        return;
    program *const zub = new_program(), *const other = new_program();
    memset(other->others, 'x', sizeof other->others);
    // The window in front is said to be an object that is no window. A new window has to take its
    // place without asking it anything that only windows answer.
    zub->window = zub->document = &other->header;
    // The symbol outlives the test, so the old value has to return before the object is freed;
    // otherwise later windows would report to freed memory.
    void* const before = std::exchange("zub"_sym->thing, zub);
    juce::Component content;
    content.setWantsKeyboardFocus(true);
    s_content = &content;
    const owner* const o = open(20, 30);
    object_method(o->window, "vis"_sym);
    EXPECT_TRUE(wait_until([=] { return zub->document == o->window; }));
    object_method(o->window, "invis"_sym);
    s_content = nullptr;
    "zub"_sym->thing = before;
    object_free(zub);
    object_free(other);
}

// Quitting notes which window comes back in front, before the first one closes.
TEST_F(Windows, LeaveTheFrontToWhereSomebodyWorkedWhenOthersAsk) {
    if (!runs_on_display())
        return;
    // Static like the other pointers below, as the alert and the closing hook are plain functions
    // without captures.
    static program* zub;
    zub = new_program();
    void* const before = std::exchange("zub"_sym->thing, zub);
    juce::Component contents[2];
    for (juce::Component& content : contents) {
        content.setWantsKeyboardFocus(true);
        s_content = &content;
        object_method(open(20, 30)->window, "vis"_sym);
        // Waits for each window before the next one opens. Otherwise the order of activation would
        // be open, and with it which window counts as the one somebody worked in.
        ASSERT_TRUE(wait_until([this] { return zub->document == owners.back()->window; }));
    }
    static object *worked, *asks;
    asks = owners[0]->window;
    worked = owners[1]->window;
    // The window in the back has the edits, so its question brings it to the front. The one in
    // front has none and is where somebody worked.
    owners[0]->dirty = 1;
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long {
        // While the question stands, the window that asks has to be in front. This confirms that
        // the order was really disturbed, so that the check at the first close means something.
        EXPECT_TRUE(wait_until([] { return zub->document == asks; }));
        return ADVISE_THIRD;
    };
    // Runs at the start of the first owner_close. By then the front has to be back at the window
    // where somebody worked, not at the one that asked.
    s_closing = [] { EXPECT_EQ(zub->document, worked); };
    zub->quitting = 1;
    EXPECT_EQ(jwind_closeall(nullptr), 0);
    // Cleared by owner_close when it runs the hook, so null proves that the check above took
    // place.
    EXPECT_EQ(s_closing, nullptr);
    s_content = nullptr;
    "zub"_sym->thing = before;
    object_free(zub);
}

TEST_F(Windows, LeaveTheKeysToTheOneInFront) {
    if (!runs_on_display())
        return;
    juce::Component contents[3];
    const auto is_active = [this](int i) {
        return wait_until(
            [=, this] { return jwind_component(owners[i]->window)->isActiveWindow(); });
    };
    for (int i = 0; i < 3; ++i) {
        contents[i].setWantsKeyboardFocus(true);
        s_content = &contents[i];
        open(20 + 30 * i, 30 + 30 * i);
        object_method(owners[i]->window, "vis"_sym);
        ASSERT_TRUE(is_active(i));
    }
    // "nextwindow" puts the front window to the back: 2, 1, 0 becomes 1, 0, 2. When window 1 then
    // closes, window 0 is the next in front and has to get the keys.
    object_method_typed(owners[2]->window, "nextwindow"_sym, 0, nullptr, nullptr);
    ASSERT_TRUE(is_active(1));
    EXPECT_EQ(jwind_close(owners[1]->window), 0);
    EXPECT_TRUE(is_active(0));

    // A window of the program that is no jwind and isn't in its lists. After it comes to the front
    // and window 2 over it, the order is 2, plug-in, 0.
    juce::DocumentWindow plugin("plug-in", juce::Colours::white, 0);
    plugin.setBounds(200, 200, 200, 100);
    plugin.setVisible(true);
    plugin.toFront(true);
    ASSERT_TRUE(wait_until([&] { return plugin.isActiveWindow(); }));
    object_method(owners[2]->window, "bringtofront"_sym);
    ASSERT_TRUE(is_active(2));
    EXPECT_EQ(jwind_close(owners[2]->window), 0);
    // Closing window 2 has to hand the keys to the plug-in's window, which lies right behind it.
    // Looking for the next one among jwinds alone would activate window 0 instead.
    EXPECT_TRUE(wait_until([&] { return plugin.isActiveWindow(); }));
    object_method(owners[0]->window, "invis"_sym);
    s_content = nullptr;
}

TEST_F(Windows, HideWhileSomebodyKeepsThem) {
    if (!runs_on_display())
        return;
    juce::Component content;
    s_content = &content;
    owner* o = open(20, 30);
    object_method(o->window, "vis"_sym);
    EXPECT_TRUE(jwind_component(o->window)->isVisible());
    EXPECT_EQ(content.getWidth(), 300);
    // While somebody holds the window, closing it answers 0 but just hides it, and the owner
    // doesn't hear "close". The text at the end therefore holds a single "close", from after the
    // release.
    object_method(o->window, "retain"_sym);
    EXPECT_EQ(jwind_close(o->window), 0);
    ASSERT_NE(o->window, nullptr);
    EXPECT_FALSE(jwind_component(o->window)->isVisible());
    // Bringing a hidden window to the front must not show it. The native window is asked, because
    // the component's own flag could say hidden while something is still on the screen.
    object_method(o->window, "bringtofront"_sym);
    void* const native = object_method(o->window, "getsyswind"_sym);
    EXPECT_TRUE(wait_until([=] { return !is_on_screen(native); }));
    object_method(o->window, "release"_sym);
    EXPECT_EQ(jwind_close(o->window), 0);
    EXPECT_EQ(told(), "close");
    s_content = nullptr;
}

TEST_F(Windows, KeepTheirContentWhereItWasThroughEveryStyle) {
    if (!runs_on_display())
        return;
    juce::Component content;
    s_content = &content;
    owner* o = open(120, 130);
    object_method(o->window, "vis"_sym);
    const std::string before = rect_of(o);
    // The attribute reads 8 and not 1 for an ordinary title bar, so the loop below compares it
    // with 0 instead of testing for 1.
    EXPECT_EQ(object_attr_getchar(o->window, "hastitlebar"_sym), 8);
    for (const char* style : {"hastitlebar", "floating", "ishud", "hasgrow", "hasclose"}) {
        SCOPED_TRACE(style);
        const bool on = object_attr_getchar(o->window, gensym(style)) != 0;
        // Switches the style to the opposite and back. Both steps may swap the native window or
        // its frame, and after each of them the content has to be visible and exactly where it
        // was.
        for (const bool value : {!on, on}) {
            object_attr_setchar(o->window, gensym(style), value);
            EXPECT_EQ(object_attr_getchar(o->window, gensym(style)) != 0, value);
            EXPECT_TRUE(jwind_component(o->window)->isVisible());
            EXPECT_EQ(rect_of(o), before);
        }
    }
    const _rect wanted{50.4, 60.6, 333, 222};
    jwind_setrect(o->window, &wanted);
    // 50.4 becomes 50 and 60.6 becomes 61. rect_of only cuts fractions off, which would give 60,
    // so the rounding is the window's own.
    EXPECT_EQ(rect_of(o), "50 61 333 222");
    object_method(o->window, "invis"_sym);
    s_content = nullptr;
}

TEST_F(Windows, TakeTurnsInFront) {
    if (!runs_on_display())
        return;
    for (int i = 0; i < 3; ++i)
        object_method(open(20 + 30 * i, 30)->window, "vis"_sym);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(100);
    const auto window = [this](int i) { return (void*)owners[(size_t)i]->window; };
    const auto native = [&](int i) { return object_method(window(i), "getsyswind"_sym); };
    ASSERT_EQ(jwind_gettopwindow(), window(2));
    EXPECT_TRUE(lies_in_front(native(2), native(0)));
    // From front to back the windows are 2, 1, 0. "nextwindow" sends the front one to the back, so
    // the front is in turn 1, 0, 2 and 1, and the order at the end is 1, 0, 2.
    for (const int next : {1, 0, 2, 1}) {
        object_method_typed(jwind_gettopwindow(), "nextwindow"_sym, 0, nullptr, nullptr);
        EXPECT_EQ(jwind_gettopwindow(), window(next));
    }
    // The opposite way: the one at the back comes to the front. From 1, 0, 2 this gives 2, 1, 0,
    // then 0, 2, 1, then 1, 0, 2 again, which is why window 0 has to lie over window 2 afterwards.
    for (const int previous : {2, 0, 1}) {
        object_method_typed(jwind_gettopwindow(), "previouswindow"_sym, 0, nullptr, nullptr);
        EXPECT_EQ(jwind_gettopwindow(), window(previous));
    }
    EXPECT_TRUE(lies_in_front(native(0), native(2)));
    // Puts window 2 right behind window 1, which changes 1, 0, 2 to 1, 2, 0. It has to come
    // forward past window 0 for that, although the message speaks of sending behind.
    object_method(window(2), "sendbehind"_sym, window(1)); // from the back forward
    EXPECT_TRUE(lies_in_front(native(1), native(2)));
    EXPECT_EQ(jwind_getnext(window(1)), window(2));
    EXPECT_EQ(jwind_getnext(window(2)), window(0));
    // The two directions end differently: after the last window comes null, but before the first
    // one comes the last, window 0.
    EXPECT_EQ(jwind_getnext(window(0)), nullptr);
    EXPECT_EQ(jwind_getprev(window(1)), window(0));
    // Moves the front window to the end, from 1, 2, 0 to 2, 0, 1.
    object_method_typed(window(1), "sendwindowtoback"_sym, 0, nullptr, nullptr);
    EXPECT_EQ(jwind_gettopwindow(), window(2));
    EXPECT_EQ(jwind_getnext(window(0)), window(1));
}

// By entries of menus, or by a patcher's messages.
TEST_F(Windows, GrowShrinkAndMoveAsTheyAreTold) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    owner* const o = open(200, 150);
    object_method(o->window, "vis"_sym);
    ASSERT_TRUE(
        wait_until([&] { return is_on_screen(object_method(o->window, "getsyswind"_sym)); }));
    const auto tell_window = [&](const char* message) {
        object_method_typed(o->window, gensym(message), 0, nullptr, nullptr);
    };
    // The values are taken by copy, because object_attr_setvalueof gets a pointer to them that
    // isn't const.
    const auto set = [&](const char* name, std::vector<atom> values) {
        object_attr_setvalueof(o->window, gensym(name), (long)values.size(), values.data());
    };
    // The state comes from the window manager with later events, so this is asked within
    // wait_until and not right after the message.
    const auto minimized = [&] { return object_attr_getchar(o->window, "minimized"_sym) != 0; };
    tell_window("minimize");
    EXPECT_TRUE(wait_until(minimized));
    tell_window("restore");
    EXPECT_TRUE(wait_until([&] { return !minimized(); }));

    const auto width = [&] {
        _rect rect{};
        jwind_getrect(o->window, &rect);
        return rect.width;
    };
    // The same message enlarges the window and brings it back, so the size from before, 300, has
    // to be remembered while it is zoomed.
    tell_window("zoomwindow");
    EXPECT_TRUE(wait_until([&] { return width() > 1000; })) << rect_of(o);
    tell_window("zoomwindow");
    EXPECT_TRUE(wait_until([&] { return width() == 300; })) << rect_of(o);

    const auto number = [](double value) {
        atom a;
        atom_setfloat(&a, value);
        return a;
    };
    set("rect", {number(220), number(170), number(340), number(230)});
    EXPECT_TRUE(wait_until([&] { return rect_of(o) == "220 170 340 230"; })) << rect_of(o);
    set("size", {number(400), number(250)});
    // "size" changes width and height and leaves the corner at 220, 170, where "rect" has put it.
    EXPECT_TRUE(wait_until([&] { return rect_of(o) == "220 170 400 250"; })) << rect_of(o);
    object_method(o->window, "movetomainscreen"_sym);
    // The window moves to 100, 100 and keeps its size.
    EXPECT_TRUE(wait_until([&] { return rect_of(o) == "100 100 400 250"; })) << rect_of(o);
}

TEST_F(Windows, EndAsTheyWereToldLastWhileTheyAppear) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    // The display is 1280 wide, and whatever the order of the words, the window has to end up
    // filling it. In the last row the style changes between appearing and going full screen, while
    // the first native window is still on its way.
    for (const char* order : {"vis fullscreen", "fullscreen vis", "vis hasclose fullscreen"}) {
        SCOPED_TRACE(order);
        owner* o = open(120, 130);
        for (const auto& word : juce::StringArray::fromTokens(order, false)) {
            symbol* const what = gensym(word.toRawUTF8());
            // "vis" is a message and the other words are attributes. Of these, fullscreen is set
            // to 1 and hasclose to 0.
            if (what == "vis"_sym)
                object_method(o->window, what);
            else
                object_attr_setchar(o->window, what, what == "fullscreen"_sym);
        }
        // Events are handled first, so that a late answer from the window manager can do its harm
        // before the width is looked at.
        juce::MessageManager::getInstance()->runDispatchLoopUntil(300);
        EXPECT_TRUE(wait_until([=] { return jwind_component(o->window)->getWidth() == 1280; }));
        // The exchange leaves null in the owner, so TearDown doesn't free the window again. It has
        // to go here, or it would still fill the display in the next round.
        object_free(std::exchange(o->window, nullptr));
    }
    for (int i = 0; i < 5; ++i) {
        void* const window = open(120, 130)->window;
        object_method(window, "vis"_sym);
        // Hidden again before any event was handled. The window may not turn up later because an
        // order to show it was still waiting.
        object_method(window, "invis"_sym);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(100);
        EXPECT_FALSE(is_on_screen(object_method(window, "getsyswind"_sym)));
    }
}

TEST_F(Windows, ComeBackWhereTheyWereHidden) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    const auto wait = [](int milliseconds) {
        juce::MessageManager::getInstance()->runDispatchLoopUntil(milliseconds);
    };
    owner* const o = open(120, 130);
    object_method(o->window, "vis"_sym);
    wait(1200); // the window manager's moves
    const std::string before = rect_of(o);
    // Goes round twice, so that a shift which appears only at the second return, or adds up, is
    // noticed too.
    for (int i = 0; i < 2; ++i) {
        object_method(o->window, "invis"_sym);
        wait(200);
        object_method(o->window, "vis"_sym);
        wait(1200);
        EXPECT_EQ(rect_of(o), before);
    }
    // Or where they were told to go meanwhile.
    object_method(o->window, "invis"_sym);
    const _rect elsewhere{200, 220, 300, 200};
    // A hidden window accepts a new place. On its return the place it had when it was hidden must
    // not win over this one.
    object_method(o->window, "setrect"_sym, &elsewhere);
    const std::string there = rect_of(o);
    wait(200);
    object_method(o->window, "vis"_sym);
    wait(1200);
    EXPECT_EQ(rect_of(o), there);
}

TEST_F(Windows, StayFullScreenAndFindTheirTitleBarAgain) {
    if (!runs_on_display())
        return;
    owner* o = open(120, 130);
    const std::string before = rect_of(o);
    const auto fills = [&] { return jwind_component(o->window)->getWidth() == 1280; };
    const auto set = [&](const char* attribute, int value) {
        // The attribute is set within the context of a key event, as when a key switches to full
        // screen.
        const juce::MessageManager::ScopedEventContext event(juce::EventContextListener::keyEvent);
        object_attr_setchar(o->window, gensym(attribute), (char)value);
    };
    set("fullscreen", 1); // before it appears
    object_method(o->window, "vis"_sym);
    ASSERT_TRUE(wait_until(fills));
    set("hasclose", 0); // makes a new window
    // The attribute has to survive the change of the native window, and the wait after it checks
    // that the new window really fills the display.
    EXPECT_NE(object_attr_getchar(o->window, "fullscreen"_sym), 0);
    EXPECT_TRUE(wait_until(fills));
    set("fullscreen", 0);
    // Leaving full screen needs both: the window is no longer as wide as the display, and the
    // title bar that full screen had taken away is there again.
    EXPECT_TRUE(wait_until([&] { return !fills(); })) << rect_of(o);
    EXPECT_NE(object_attr_getchar(o->window, "hastitlebar"_sym), 0);
}

// Another style takes a new desktop window, of which the window manager knows nothing yet.
TEST_F(Windows, KeepTheirStateWhenTheirStyleChanges) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    owner *const above = open(120, 130), *const other = open(160, 170);
    const auto set = [&](const char* attribute, int value) {
        object_attr_setchar(above->window, gensym(attribute), (char)value);
        handle_messages(300);
    };
    // Tries to break the order by bringing the other window forward, lets events pass, and then
    // compares the native windows. The pause matters, since the right order may still stand for a
    // moment after the order to change it.
    const auto stays_above = [&] {
        object_method(other->window, "bringtofront"_sym);
        handle_messages(300);
        return wait_until([&] {
            return lies_in_front(object_method(above->window, "getsyswind"_sym),
                                 object_method(other->window, "getsyswind"_sym));
        });
    };
    for (const owner* each : {above, other})
        object_method(each->window, "vis"_sym);
    handle_messages(300);
    // From here on this state has to last through a new style and through hiding and showing, and
    // stays_above is asked after each.
    object_method(above->window, "topmost"_sym, 1L);
    EXPECT_TRUE(stays_above());
    set("hasclose", 0);
    EXPECT_TRUE(stays_above());
    object_method(above->window, "invis"_sym);
    handle_messages(300);
    object_method(above->window, "vis"_sym);
    EXPECT_TRUE(stays_above());

    set("minimized", 1);
    EXPECT_TRUE(wait_until([&] { return jwind_component(above->window)->isMinimised(); }));
    set("hasclose", 1);
    EXPECT_TRUE(wait_until([&] { return jwind_component(above->window)->isMinimised(); }));
    set("minimized", 0);

    const auto fills = [&] { return jwind_component(above->window)->getWidth() > 1200; };
    // The "window" message takes its words as atoms with a count. The flags alone change nothing;
    // "exec" carries them out, which is why it follows as a message of its own and reuses the
    // first atom.
    atom words[] = {atom{}, atom{}, atom{}};
    for (const auto& [place, word] : {std::pair(0, "flags"), {1, "maximize"}, {2, "notitle"}})
        atom_setsym(words + place, gensym(word));
    object_method(above->window, "window"_sym, nullptr, 3L, words);
    atom_setsym(words, "exec"_sym);
    object_method(above->window, "window"_sym, nullptr, 1L, words);
    handle_messages(300);
    EXPECT_TRUE(wait_until(fills)) << rect_of(above);
    set("hastitlebar", 1);
    // With a title bar again, the window still has to be maximised for the window system and not
    // merely as large as the display.
    EXPECT_TRUE(wait_until([&] {
        return jwind_component(above->window)->getPeer()->isMaximised() && fills();
    })) << rect_of(above);
}

// Without a kind, the view gets one argument and makes its own window. With a kind and a holder it
// moves into the window that is given. The atoms behind the first are filled in either way, but
// the count keeps them from being read.
static _patcherview* open_window(_jpatcher* p, symbol* kind = nullptr, void* holder = nullptr) {
    atom arguments[3];
    atom_setobj(arguments, p);
    atom_setsym(arguments + 1, kind);
    atom_setobj(arguments + 2, holder);
    auto* const view =
        (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, kind ? 3 : 1, arguments);
    object_method(view, "vis"_sym);
    return view;
}

TEST_F(Windows, ShowPatchersAndForgetWhatIsNotSaved) {
    if (!runs_on_display())
        return;
    s_button = "Don't Save";
    _jpatcher* p = new_patcher();
    // The patcher goes with its last window. This extra reference keeps it alive, so its dirty
    // flag can be read after everything has closed.
    object_retain(p);
    void* const window = open_window(p)->holder;
    ASSERT_NE(window, nullptr);
    EXPECT_EQ(object_attr_getobj(window, "patcher"_sym), p);
    edit(p);
    ASSERT_TRUE(object_attr_getchar(window, "dirty"_sym));
    open_window(p);
    EXPECT_EQ(jwind_getcount(), 2);
    EXPECT_EQ(jwind_close(window), 0); // the other window still shows it
    EXPECT_EQ(told(), "");
    EXPECT_EQ(jwind_getcount(), 1);
    open_window(p);
    // Both windows show the same patcher, so there is one question and not two. The name in it
    // isn't known here, hence the test of the beginning and of the missing newline.
    EXPECT_EQ(jwind_closeall(nullptr), 0);
    const std::string asked = told(); // once for both
    EXPECT_EQ(asked.rfind("Save changes to ", 0), 0u) << asked;
    EXPECT_EQ(asked.find('\n'), std::string::npos) << asked;
    EXPECT_EQ(jwind_getcount(), 0);
    EXPECT_FALSE(jpatcher_getdirty(p));
}

// The window manager's button leaves the focus where it is.
TEST_F(Windows, AskAboutWhatIsBeingTyped) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "newobj", R"({"text": "p verse"})");
    _patcherview* const view = open_window(p);
    patcherview_set_locked(view, 0);
    // Clears what making the box and unlocking may have marked, so the text in the editor is the
    // one edit that can lead to a question.
    jpatcher_marksaved(p);
    object_method(view, "begineditbox"_sym, box);
    auto* const editor =
        dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
    ASSERT_NE(editor, nullptr);
    // The text is in the editor but not in the box yet. Closing has to finish the typing first; a
    // look at the dirty flag alone would find nothing to save.
    editor->setText("p chorus", juce::sendNotification);
    s_button = "Cancel";
    void* const window = view->holder;
    jwind_component(window)->closeButtonPressed();
    handle_messages(50);
    EXPECT_NE(told().find("Save changes to "), std::string::npos);
    EXPECT_TRUE(jwind_isopen(window));
}

TEST_F(Windows, LeadToEveryOpenPatcherOnce) {
    if (!runs_on_display())
        return;
    _jpatcher* const outer = new_patcher();
    _jpatcher* const other = new_patcher();
    _jpatcher* inside[2];
    for (_jpatcher*& each : inside)
        each = (_jpatcher*)jbox_get_object(new_box(outer, "newobj", R"({"text": "p verse"})"));
    // The patcher outer has two windows, but must be visited once. The comparison of the size
    // finds a double visit, which the set after it would hide.
    for (_jpatcher* shown : {outer, inside[0], outer, other})
        open_window(shown);
    std::vector<_jpatcher*> visited;
    // The plus turns the lambda into a plain function pointer, which the cast to method needs.
    // Returning 0 lets the walk go on.
    patcher_eachdo(
        (method) + [](_jpatcher* x, std::vector<_jpatcher*>* visited) -> long {
            visited->push_back(x);
            return 0;
        },
        &visited);
    EXPECT_EQ(visited.size(), 4u);
    EXPECT_EQ(std::set(visited.begin(), visited.end()),
              (std::set{outer, other, inside[0], inside[1]}));
}

// Each box once, with the window in which it is seen.
TEST_F(Windows, TellBoxesThatTheyClose) {
    if (!runs_on_display())
        return;
    _jpatcher* const outer = new_patcher();
    new_box(outer, "viewbox", R"({"id": "outside"})");
    const auto add_inside = [=](const std::string& name, const char* classname = "newobj") {
        // The inner patcher is part of the box's own record, with one viewbox that bears the given
        // name. This name is how the boxes are told apart in what was heard.
        const std::string boxes = R"([{"box": {"zubclass": "viewbox", "id": ")" + name + R"("}}])",
                          record = R"({"text": "p verse", "embed": 1, "patcher": {"boxes": )" +
                                   boxes + "}}";
        return (_jpatcher*)jbox_get_object(new_box(outer, classname, record.c_str()));
    };
    // Nobody opens this one, so its box is in no window and must not hear of a close. The bpatcher
    // below shows its content within the window of outer, so its box does.
    add_inside("hidden");
    add_inside("panel", "bpatcher");
    void* const window = open_window(outer)->holder;
    void* const first = open_window(add_inside("first"))->holder;
    open_window(add_inside("second"));
    // Keeps the first word of each line with " closebang": "first closebang" gives "first ".
    // Calling it also uses up what was heard, which is why it is called once before the first
    // close.
    const auto closed = [] {
        std::string boxes;
        for (const std::string& line : lines_of(heard()))
            if (const size_t at = line.find(" closebang"); at != line.npos)
                boxes += line.substr(0, at) + " ";
        return boxes;
    };
    closed();
    EXPECT_EQ(jwind_close(first), 0);
    EXPECT_EQ(closed(), "first ");
    EXPECT_EQ(jwind_close(window), 0);
    // Closing outer takes the window of the second part along, so its box is told as well. The box
    // named first isn't told again, as its window has gone already.
    EXPECT_EQ(closed(), "panel outside second ");
}

TEST_F(Windows, LeaveViewsThatOutliveThem) {
    if (!runs_on_display())
        return;
    _jpatcher* p = new_patcher();
    _patcherview* first = open_window(p);
    // Two views in one window, the second as a guest. Freeing the window has to let go of both,
    // not just of the one it was made for.
    _patcherview* guest = open_window(new_patcher(), "jwind"_sym, first->holder);
    EXPECT_EQ(guest->holder, first->holder);
    object_free(first->holder);
    for (_patcherview* view : {first, guest}) {
        EXPECT_EQ(view->holder, nullptr);
        EXPECT_FALSE(view->visible);
    }
    object_method(p, "vis"_sym);
    // The old view of p is still there without a window, so showing p makes a second one beside it
    // and one window.
    EXPECT_EQ(p->views->count, 2);
    EXPECT_EQ(jwind_getcount(), 1);
}

TEST_F(Windows, BearBoxesThatCloseOrFreeTheirPatcher) {
    if (!runs_on_display())
        return;
    s_button = "Don't Save";
    for (int i = 0; i < 10; ++i) // what the classes left there when they were registered
        sched_dequeue();
    for (const char* when :
         {"newpatcherview", "patcherview_vis", "focusgained", "patcherview_notify_locked",
          "focuslost", "closebang", "patcherview_invis", "freepatcherview"})
        for (const char* what : {"close", "free"}) {
            SCOPED_TRACE(std::string(when) + " " + what);
            _jpatcher* p = new_patcher();
            // Taken now, as p may be freed by a box at any later step. A patcher is looked up by
            // this symbol before its pointer is used.
            symbol* const id = p->patcherid;
            new_box(p, "viewbox", R"({"id": "low", "patching_rect": [10, 50, 50, 20]})");
            // Tells the box when to act and what to do, for instance "closebang free". The eight
            // moments with the two deeds make 16 runs.
            const std::string hint = std::string(when) + " " + what;
            new_box(p, "viewbox",
                    (R"({"id": "a", "patching_rect": [10, 10, 50, 20], "hint": ")" + hint + "\"}")
                        .c_str());
            heard();
            // Evaluated from the left: p is read only when the symbol still leads to a patcher.
            const auto there = [&] { return jpatcher_frompatcherid(id) && p->views->count; };
            object_method(p, "vis"_sym);
            if (there())
                press((_patcherview*)p->views->head->thing, 20, 15);
            if (there())
                patcherview_set_locked(p->views->head->thing, 0);
            if (there())
                typedmess(p, "wclose"_sym, 0, nullptr);
            // Carries out what was put off until no method of the patcher is running. The patcher
            // has to be gone after this, not earlier by necessity.
            sched_dequeue();
            EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
            EXPECT_EQ(jwind_getcount(), 0);
            // Makes sure that the moment under test came at all; otherwise a run would pass
            // without having tried anything.
            EXPECT_NE(heard().find(std::string("a ") + when), std::string::npos);
        }
}

// The copy of an example begins in the user's folder, a new document where one was saved last, else
// where dialogs do: it is no matter whether a snippet has made the user's folder meanwhile.
TEST_F(Windows, OfferAFolderForWhatTheySave) {
    if (!runs_on_display())
        return;
    const uint32_t edition = std::exchange(g_zub_target_flags, EDITION_PRODUCT_FOLDERS);
    t_pathid examples = 0;
    ASSERT_EQ(path_createfolder(path_appsupport_zubfolder(), "Examples", &examples), 0);
    const TestFolder files;
    const t_pathid song = files.id("song"), last = files.id("last"), gone = files.id("gone"),
                   own = path_userzubfolder();
    // The folder goes, but its id stays, which gives a remembered folder that no longer exists.
    std::filesystem::remove(files.folder / "gone");
    const t_pathid installed = files.id("place/share/doc/zub/examples");
    for (const t_pathid each : {song, examples, installed}) {
        sysfile* file = nullptr;
        ASSERT_EQ(path_createsysfile("verse.zubpat", each, filetype("JSON"), &file), 0);
        sysfile_close(file);
    }
    files.write("place/share/zub/installed",
                std::string(64, '-') + " share/doc/zub/examples/verse.zubpat\n");
    static t_pathid offered;
    static std::string prompted;
    const KeptDesktop desktop;
    // Notes where the dialog would start and what it says, then cancels, so nothing is saved and
    // the next row finds things as before.
    g_desktop.savefile = [](char*, short*, uint32_t*, const uint32_t*, long, short start,
                            const char*, const char* prompt, const char*, long) -> long {
        offered = start;
        prompted = prompt ? prompt : "";
        return -1;
    };
    owner* const saved = open(20, 30);
    // Each row gives the folder of the document, the folder used last and the one to be offered; 0
    // as a file means that there is none. A document of the user's goes to its own folder, an
    // example to the user's folder whatever was used last, and a new one to the last folder if
    // that still exists.
    const struct {
        t_pathid file, last, offered;
    } cases[] = {
        {0, 0, 0},
        {0, last, last},
        {examples, 0, own},
        {examples, last, own},
        {installed, last, own},
        {song, last, song},
        {0, gone, 0},
    };
    for (const auto& c : cases) {
        // The distance from the start of the table is the number of the row.
        SCOPED_TRACE(&c - cases);
        char path[PATH_NAME_SIZE] = "";
        if (c.file)
            path_topathname(c.file, "verse.zubpat", path);
        saved->filepath = gensym(path);
        fileutils_savedialogpath(filetype("msav"), c.last, 0);
        jwind_saveas(saved->window);
        EXPECT_EQ(offered, c.offered);
        if (c.offered == own && c.file) { // it asks, also when nothing but "Save" was chosen
            // Reset, so that the value from the dialog before can't satisfy the next check.
            offered = 0;
            jwind_save(saved->window);
            EXPECT_EQ(offered, own);
        }
    }
    g_zub_setdlgtofilepath = 0; // not beside the document, if the user wants it so
    fileutils_savedialogpath(filetype("msav"), last, 0);
    jwind_saveas(saved->window);
    EXPECT_EQ(offered, last);
    g_zub_setdlgtofilepath = 1;
    _jpatcher* const patcher = new_patcher();
    void* const window = open_window(patcher)->holder;
    jwind_saveas(window);
    EXPECT_EQ(offered, 0);                              // the dialog before was cancelled
    // The patcher names a file that isn't in the folder song. "Save as" offers that folder without
    // a word, while a plain save explains why it asks at all.
    jpatcher_filename(patcher, "deleted.zubpat", song); // there may be others of its kind
    jwind_saveas(window);
    EXPECT_EQ(offered, song);
    EXPECT_EQ(prompted, "");
    jwind_save(window);
    EXPECT_EQ(prompted, "deleted.zubpat isn't there any more. Save it as:");
    told();
    g_zub_target_flags = edition;
}

TEST_F(Windows, ProposeNamesThatSayWhatIsInTheFile) {
    if (!runs_on_display())
        return;
    fileformat_init();
    static std::string proposed;
    const KeptDesktop desktop;
    g_desktop.savefile = [](char* name, short*, uint32_t*, const uint32_t*, long, short,
                            const char* known, const char*, const char*, long) -> long {
        // The dialog gets a name both in the buffer and as an argument. When they agree, one name
        // is noted; when they differ, both are, with a comma, so the comparison with a single name
        // also checks that they agree.
        proposed = std::string(name) + (known && *known && strcmp(known, name) ? ", " : "") +
                   (known && strcmp(known, name) ? known : "");
        return -1;
    };
    owner* const saved = open(20, 30);
    // The extension is added unless the name already ends in it. Another ending, such as .json or
    // .1, is part of the name and stays.
    const std::pair<const char*, const char*> cases[] = {
        {"verse", "verse.zubpat"},
        {"verse.zubpat", "verse.zubpat"},
        {"verse.json", "verse.json.zubpat"}, // of another kind
        {"two words.1", "two words.1.zubpat"},
    };
    for (const auto& [name, wanted] : cases) {
        saved->filename = gensym(name);
        jwind_saveas(saved->window);
        EXPECT_EQ(proposed, wanted);
    }
}

TEST_F(Windows, SaveAWholeDocumentFromAPartOfIt) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    static t_pathid place;
    place = folder.id();
    static const char* chosen;
    chosen = "song.zubpat";
    const KeptDesktop desktop;
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        strcpy(name, chosen);
        *path = place;
        return 0;
    };
    _jpatcher* const outer = new_patcher();
    _jbox* const box = new_box(outer, "newobj", R"({"text": "p verse"})");
    open_window(outer);
    // The window shows the inner patcher, which has no file of its own. Saving from there has to
    // write the document around it, recognised by "p verse", and clear that document's dirty flag.
    void* const part = open_window((_jpatcher*)jbox_get_object(box))->holder;
    edit(outer);
    EXPECT_EQ(jwind_save(part), 0);
    EXPECT_NE(folder.read("song.zubpat").find("p verse"), std::string::npos);
    EXPECT_FALSE(jpatcher_getdirty(outer));
    // Changes the file behind the program's back. The next save must ask before it replaces the
    // file, and after "Cancel" the foreign content has to be untouched.
    folder.write("song.zubpat", R"({"patcher": {}})");
    s_button = "Cancel";
    EXPECT_EQ(jwind_save(part), -1);
    EXPECT_EQ(told(), "song.zubpat was changed by another program. Replace it?");
    EXPECT_EQ(folder.read("song.zubpat"), R"({"patcher": {}})");
    jpatcher_filename(outer, "song.zubpat", path_examplesfolder()); // which nobody changes
    EXPECT_EQ(jwind_save(part), 0);
    EXPECT_NE(folder.read("song.zubpat").find("p verse"), std::string::npos);
    // A part with a file of its own is such a document, too.
    auto* const verse = (_jpatcher*)jbox_get_object(box);
    jpatcher_filename(verse, "verse.zubpat", path_examplesfolder());
    _jbox* const inner = new_box(verse, "newobj", R"({"text": "p inner"})");
    chosen = "verse.zubpat";
    // Saved from a part of verse, which has its own file, the search for the document ends at
    // verse. "p inner" has to be in the file, and "p verse", which is in outer, must not.
    EXPECT_EQ(jwind_save(open_window((_jpatcher*)jbox_get_object(inner))->holder), 0);
    const std::string written = folder.read("verse.zubpat");
    EXPECT_NE(written.find("p inner"), std::string::npos);
    EXPECT_EQ(written.find("p verse"), std::string::npos) << "the song is in there";
    s_button = "Don't Save";
    // These windows aren't in owners, so TearDown doesn't free them; they are closed here.
    EXPECT_EQ(jwind_closeall(nullptr), 0);
}

// Messages store slots, too, as it plays.
TEST_F(Windows, AskAboutACollectiveOnceSomebodyHasStoredSomethingThere) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    static t_pathid place;
    place = folder.id();
    const KeptDesktop desktop;
    g_desktop.advise = advise;
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char* proposed, const char*, const char*, long) -> long {
        strcpy(name, proposed);
        *path = place;
        return 0;
    };
    // Shows a song out of a collective with a preset box, stores slot 1 by a message and, if asked
    // to, also stores by hand. It returns the window.
    const auto play = [&](bool byhand) {
        _jpatcher* const song = new_patcher(R"({"rect": [100, 100, 400, 300]})");
        _jbox* const preset = new_box(song, "preset", R"({"patching_rect": [10, 10, 100, 40]})");
        jpatcher_filename(song, "song.zubpat", 10);
        jpatcher_frontcoll(song, xpcoll_new("song.zbf"_sym, 0, nullptr, 0), 0);
        auto* const view = (_patcherview*)jpatcher_get_firstview(song);
        object_method(preset, "store"_sym, 1L);
        if (byhand) {
            // A click with shift at 18, 18, inside the box that starts at 10, 10. This is a
            // person's doing, unlike the message above, and makes the document worth a question.
            press(view, 18, 18,
                  juce::ModifierKeys::leftButtonModifier | juce::ModifierKeys::shiftModifier);
            release(view, 18, 18);
        }
        return view->holder;
    };
    EXPECT_EQ(jwind_close(play(false)), 0);
    EXPECT_EQ(told(), "");
    void* const window = play(true);
    s_button = "Cancel";
    EXPECT_EQ(jwind_close(window), -1);
    EXPECT_EQ(told(), "Save changes to song.zubpat before closing?");
    s_button = "Save";
    folder.write("original/song.zubpat", "");
    const t_pathid before = path_getdefault();
    // The default folder holds an empty file of the same name. The save has to ask for a place and
    // leave that file alone, so its content is checked to be still empty.
    path_setdefault(folder.id("original"), 0);
    EXPECT_EQ(jwind_close(window), 0);
    path_restoredefault(before);
    EXPECT_EQ(folder.read("original/song.zubpat"), "");
    EXPECT_NE(folder.read("song.zubpat").find("preset_data"), std::string::npos);
    EXPECT_EQ(jwind_getcount(), 0);
    // A part that gets a file of its own there has to be found in the patcher around it, too.
    _jpatcher* const song = new_patcher();
    auto* const voice =
        (_jpatcher*)jbox_get_object(new_box(song, "newobj", R"({"text": "p voice"})"));
    jpatcher_filename(song, "whole.zubpat", 10);
    jpatcher_filename(voice, "voice.zubpat", 10);
    jpatcher_frontcoll(song, xpcoll_new("song.zbf"_sym, 0, nullptr, 0), 0);
    jbox_storedbyhand(new_box(voice, "preset", "{}"));
    told();
    EXPECT_EQ(jwind_close(((_patcherview*)jpatcher_get_firstview(song))->holder), 0);
    // The part is saved before the patcher around it, because the outer file has to refer to the
    // name and place that the part has just been given.
    EXPECT_EQ(told(), "Save changes to voice.zubpat before closing?\n"
                      "Save changes to whole.zubpat before closing?");
    EXPECT_NE(folder.read("voice.zubpat").find("preset"), std::string::npos);
    EXPECT_NE(folder.read("whole.zubpat").find("voice"), std::string::npos);
}

TEST_F(Windows, StayOpenWhenAnEditedFileInsideThemDoes) {
    if (!runs_on_display())
        return;
    _jpatcher* outer = new_patcher();
    _jbox* const box = new_box(outer, "newobj", R"({"text": "p verse"})");
    auto* const inner = (_jpatcher*)jbox_get_object(box);
    ASSERT_TRUE(jpatcher_is_patcher(inner));
    inner->path = 1; // it has a file of its own
    void* const windows[] = {open_window(outer)->holder, open_window(inner)->holder};
    const long all = jwind_getcount(); // "p" has opened one, too
    edit(inner);
    // The edit counts for the document that owns the file, so outer stays clean. Closing outer has
    // to look inside for edited files, or the edits would vanish with it.
    ASSERT_FALSE(object_attr_getchar(windows[0], "dirty"_sym));
    ASSERT_TRUE(object_attr_getchar(windows[1], "dirty"_sym));
    s_button = "Cancel";
    EXPECT_EQ(jwind_close(windows[0]), -1);
    EXPECT_NE(told().find("Save changes to "), std::string::npos);
    EXPECT_EQ(jwind_getcount(), all);

    // What was given up before somebody cancelled is asked about again.
    edit(outer);
    s_button = "Don't Save";
    s_after = "Cancel";
    EXPECT_EQ(jwind_close(windows[0]), -1);
    EXPECT_EQ(jwind_getcount(), all);
    EXPECT_TRUE(jpatcher_getdirty(outer));
    // advise has moved "Cancel" from s_after into s_button, so the button has to be chosen anew.
    s_button = "Don't Save";
    EXPECT_EQ(jwind_close(windows[0]), 0);
    EXPECT_EQ(jwind_getcount(), 0);
}

// Before anybody could hear that the file has changed.
TEST_F(Windows, AskAboutPatchersWhoseFileSomethingElseReplaced) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    folder.write("verse.zubpat", R"({"patcher": {}})");
    _jpatcher* const p = new_patcher();
    jpatcher_filename(p, "verse.zubpat", folder.id());
    void* const window = open_window(p)->holder;
    ASSERT_FALSE(object_attr_getchar(window, "dirty"_sym));
    // Replaced by something that is no patcher, and no events are handled before the close. The
    // dirty flag is still off, so closing has to look at the file itself to find that the patcher
    // exists nowhere else.
    folder.write("verse.zubpat", "table 0 1 2;");
    for (const char* const button : {"Cancel", "Don't Save"}) {
        s_button = button;
        // "Cancel" begins with C and gives -1; the other button gives 0. The question is the same
        // in both rounds, so cancelling must not count as an answer.
        EXPECT_EQ(jwind_closeall(nullptr), *button == 'C' ? -1 : 0);
        EXPECT_EQ(told(), "Save changes to verse.zubpat before closing?");
    }
    EXPECT_FALSE(jwind_isopen(window));
}

TEST_F(Windows, AskAboutPatchersWhoseFileAnotherOneReplaced) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    folder.write("verse.zubpat", R"({"patcher": {}})");
    _jpatcher *const p = new_patcher(), *const other = new_patcher();
    jpatcher_filename(p, "verse.zubpat", folder.id());
    void* const window = open_window(p)->holder;
    ASSERT_FALSE(object_attr_getchar(window, "dirty"_sym));
    EXPECT_EQ(jpatcher_saveto(other, nullptr, "verse.zubpat", folder.id(), 0), 0);
    // Here the program itself wrote the file, so the window can know at once, before anybody
    // closes it.
    EXPECT_TRUE(object_attr_getchar(window, "dirty"_sym));
    s_button = "Don't Save";
    EXPECT_EQ(jwind_closeall(nullptr), 0);
    EXPECT_EQ(told(), "Save changes to verse.zubpat before closing?");
    // It was saved but never shown, so no window takes it along.
    object_free(other);
}

// The next save of the part would write what somebody gave up.
TEST_F(Windows, GiveUpTheEditsOfAPartThatStaysInItsBox) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    folder.write("voice.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "kept", "text": "int 5"}}]}})");
    const Searched searched(folder.id());
    _jpatcher* const outer = new_patcher();
    for (const char* const record :
         {R"({"id": "v", "text": "voice"})", R"({"id": "v", "name": "voice.zubpat"})"}) {
        SCOPED_TRACE(record);
        new_box(outer, strstr(record, "text") ? "newobj" : "bpatcher", record);
        // Looks the patcher up through its box on each call. Giving up the edits may put a freshly
        // read patcher into the box, and a kept pointer would then lead to a freed one.
        const auto part = [&] {
            return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(
                jpatcher_getboxfromid(outer, "v"_sym), 0);
        };
        ASSERT_TRUE(part());
        object_method(part(), "allowmod"_sym);
        void* const window = open_window(part())->holder;
        atom kept;
        atom_setobj(&kept, jpatcher_getboxfromid(part(), "kept"_sym));
        object_method_typed(jpatcher_get_controller(part()), "cut"_sym, 1, &kept, nullptr);
        ASSERT_FALSE(jpatcher_getboxfromid(part(), "kept"_sym));
        ASSERT_TRUE(jpatcher_getdirty(part()));
        s_button = "Don't Save";
        EXPECT_EQ(jwind_close(window), 0);
        EXPECT_NE(told(), "");
        // Runs what was put off at the close, such as reading the part again, before the part is
        // looked at.
        sched_dequeue();
        ASSERT_TRUE(part());
        EXPECT_TRUE(jpatcher_getboxfromid(part(), "kept"_sym));
        EXPECT_FALSE(jpatcher_getdirty(part()));
        // Not 0 means that there was nothing to undo. Undoing the cut after the file was read
        // again would put the box in a second time.
        EXPECT_NE(jpatchercontroller_undo(jpatcher_get_controller(part())),
                  0); // it isn't there twice
        // The next record uses the same id, so this box has to go first.
        object_free(jpatcher_getboxfromid(outer, "v"_sym));
    }
    posted();
}

// Whoever cancels finds everything as it was, also what somebody gave up before.
TEST_F(Windows, CloseNoEditedPartWhileAnotherOneStays) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    const char* const names[] = {"one", "two"};
    for (const char* const name : {"one.zubpat", "two.zubpat", "other.zubpat"})
        folder.write(name, R"({"patcher": {"rect": [50, 50, 200, 200], "boxes": [
            {"box": {"zubclass": "newobj", "id": "kept", "text": "int 5"}}]}})");
    const Searched searched(folder.id());
    for (const bool left : {false, true}) { // by their boxes, which show another file
        SCOPED_TRACE(left);
        _jpatcher* const outer = new_patcher();
        std::vector<symbol*> parts;
        for (const std::string name : names) {
            _jbox* const box =
                new_box(outer, "bpatcher",
                        (R"({"id": ")" + name + R"(", "name": ")" + name + R"(.zubpat"})").c_str());
            auto* const part = (_jpatcher*)jbox_get_object(box);
            ASSERT_TRUE(jpatcher_is_patcher(part));
            object_method(part, "allowmod"_sym);
            atom kept, other = symbol_atom("other.zubpat");
            atom_setobj(&kept, jpatcher_getboxfromid(part, "kept"_sym));
            object_method_typed(jpatcher_get_controller(part), "cut"_sym, 1, &kept, nullptr);
            ASSERT_TRUE(jpatcher_getdirty(part));
            // The symbol and not the pointer, so that the check after the cancelled close can tell
            // whether the same patcher still lives.
            parts.push_back(jpatcher_patcherid(part));
            if (left)
                object_method_typed(box, "replace"_sym, 1, &other, nullptr);
        }
        void* const window = open_window(outer)->holder;
        told();
        s_button = "Don't Save";
        // The first part is given up and the second question is cancelled. Nothing may have been
        // discarded by then, so both parts keep their edits.
        s_after = "Cancel";
        EXPECT_EQ(jwind_close(window), -1);
        sched_dequeue();
        EXPECT_EQ(jwind_getcount(), 3);
        // Parts whose boxes show another file by now aren't looked up here; for them the count of
        // windows and the questions of the second round have to do.
        for (symbol* const id : left ? std::vector<symbol*>() : parts) {
            auto* const part = (_jpatcher*)jpatcher_frompatcherid(id);
            ASSERT_TRUE(part) << "read again";
            EXPECT_TRUE(jpatcher_getdirty(part));
            EXPECT_FALSE(jpatcher_getboxfromid(part, "kept"_sym));
        }
        told();
        s_button = "Don't Save";
        EXPECT_EQ(jwind_closeall(nullptr), 0);
        EXPECT_NE(told().find("Save changes to "), std::string::npos); // both are asked about again
        EXPECT_EQ(jwind_getcount(), 0);
    }
    posted();
}

// Saving one copy reads the other anew, with the edited part in there.
TEST_F(Windows, AskAboutEditsInsideAPartThatASaveReadsAnew) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    // Saving takes the boxes out of both files, so they are written anew before each round.
    const auto write = [&] {
        folder.write("filter.zubpat", R"({"patcher": {"rect": [50, 50, 200, 200], "boxes": [
            {"box": {"zubclass": "newobj", "id": "kept", "text": "int 5"}}]}})");
        folder.write("voice.zubpat", R"({"patcher": {"rect": [50, 50, 200, 200], "boxes": [
            {"box": {"zubclass": "newobj", "id": "kept", "text": "int 6"}},
            {"box": {"zubclass": "newobj", "id": "f", "text": "filter"}}]}})");
    };
    write();
    const Searched searched(folder.id());
    for (const int way : {0, 1, 2, 3}) {
        SCOPED_TRACE(way);
        // The four rounds join two choices: 0 is neither, 1 edits the filter in copy a, 2 quits
        // instead of closing, and 3 does both.
        const bool first = way & 1, all = way & 2; // the order of the questions, and quitting
        write();
        _jpatcher* const outer = new_patcher();
        const auto inside = [](_jpatcher* patcher, const char* id) {
            return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(
                jpatcher_getboxfromid(patcher, gensym(id)), 0);
        };
        new_box(outer, "newobj", R"({"id": "a", "text": "voice"})");
        new_box(outer, "newobj", R"({"id": "b", "text": "voice"})");
        // In round 1 this is the filter inside copy a, and the other edit is in copy b itself.
        // Saving b writes voice.zubpat, which makes a be read again, and the edited filter inside
        // a must not be lost by that.
        _jpatcher* const filter = inside(inside(outer, first ? "a" : "b"), "f");
        for (_jpatcher* const edited : {filter, inside(outer, first ? "b" : "a")}) {
            ASSERT_TRUE(edited);
            object_method(edited, "allowmod"_sym);
            atom kept;
            atom_setobj(&kept, jpatcher_getboxfromid(edited, "kept"_sym));
            object_method_typed(jpatcher_get_controller(edited), "cut"_sym, 1, &kept, nullptr);
            ASSERT_TRUE(jpatcher_getdirty(edited));
        }
        void* const window = open_window(outer)->holder;
        told();
        s_button = "Save";
        EXPECT_EQ(all ? jwind_closeall(nullptr) : jwind_close(window), 0);
        // Both boxes were cut, so neither may be in its file: each save has to reach its own file,
        // whichever question came first.
        EXPECT_EQ(folder.read("voice.zubpat").find("int 6"), std::string::npos);
        EXPECT_EQ(folder.read("filter.zubpat").find("int 5"), std::string::npos);
    }
    posted();
}

TEST_F(Windows, CloseWhenTheirDocumentGoesDuringAQuestion) {
    if (!runs_on_display())
        return;
    static _jpatcher* outer;
    const KeptDesktop desktop;
    outer = new_patcher();
    auto* const inner =
        (_jpatcher*)jbox_get_object(new_box(outer, "newobj", R"({"text": "p in"})"));
    inner->path = 1; // it has a file of its own
    void* const window = open_window(outer)->holder;
    open_window(inner);
    edit(inner);
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long {
        // Frees the document while the window waits for the answer, as a message could. The
        // exchange sets the pointer to null first, so a second question wouldn't free it again.
        object_free(std::exchange(outer, nullptr));
        return 0;
    };
    // 0 although no button was chosen, since the window has gone with its document and there is
    // nothing left to keep open.
    EXPECT_EQ(jwind_close(window), 0);
    EXPECT_EQ(outer, nullptr);
    EXPECT_EQ(jwind_getcount(), 0);
}

// As after an undo that brought its box back.
TEST_F(Windows, AskAboutEditedFilesInsideThemThatHaveNoWindow) {
    if (!runs_on_display())
        return;
    for (const bool all : {false, true}) {
        SCOPED_TRACE(all);
        _jpatcher* const outer = new_patcher();
        _jbox* const box = new_box(outer, "newobj", R"({"text": "p verse"})");
        auto* const inner = (_jpatcher*)jbox_get_object(box);
        inner->path = 1;
        // Set by hand, together with the path, to get the state that needs care: a part with its
        // own file and with edits.
        inner->editedabstraction = 1;
        edit(inner);
        void* const window = open_window(outer)->holder;
        const auto close = [&] { return all ? jwind_closeall(nullptr) : jwind_close(window); };
        told();
        s_button = "Cancel";
        EXPECT_EQ(close(), -1);
        EXPECT_NE(told().find("Save changes to "), std::string::npos);
        EXPECT_EQ(jwind_getcount(), 2);
        s_button = "Don't Save";
        EXPECT_EQ(close(), 0);
        EXPECT_EQ(jwind_getcount(), 0);
    }
}

// Messages let the box show another file.
TEST_F(Windows, AskAboutEditedFilesThatTheirBoxesHaveLeft) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    const auto write = [&] {
        for (const char* const name : {"one.zubpat", "two.zubpat"})
            folder.write(name, R"({"patcher": {"rect": [50, 50, 200, 200], "boxes": [
                {"box": {"zubclass": "inlet", "id": "a"}}]}})");
    };
    write();
    const Searched searched(folder.id());
    for (const bool all : {false, true}) {
        SCOPED_TRACE(all);
        write();
        _jpatcher* const outer = new_patcher();
        _jbox* const box = new_box(outer, "bpatcher", R"({"name": "one.zubpat"})");
        auto* const page = (_jpatcher*)jbox_get_object(box);
        ASSERT_TRUE(jpatcher_is_patcher(page));
        object_method(page, "allowmod"_sym);
        jbox_set_varname(jpatcher_getboxfromid(page, "a"_sym), "changed"_sym);
        edit(page);
        atom other = symbol_atom("two.zubpat");
        // The box now shows two.zubpat, so a walk through the boxes of outer no longer comes upon
        // the edited page. Closing has to know of it in another way.
        object_method_typed(box, "replace"_sym, 1, &other, nullptr);
        void* const window = open_window(outer)->holder;
        told();
        s_button = "Cancel";
        EXPECT_EQ(all ? jwind_closeall(nullptr) : jwind_close(window), -1);
        EXPECT_NE(told().find("Save changes to one.zubpat"), std::string::npos);
        EXPECT_EQ(jwind_getcount(), 2);
        s_button = "Save";
        EXPECT_EQ(jwind_closeall(nullptr), 0);
        EXPECT_EQ(jwind_getcount(), 0);
        // The save went to the file the page came from, not to the one that its box shows now.
        EXPECT_NE(folder.read("one.zubpat").find("changed"), std::string::npos);
    }
}

TEST_F(Windows, ObeyTheMessagesOfOldPatchers) {
    if (!runs_on_display())
        return;
    owner* const o = open(100, 100);
    const auto tell_window = [&](const char* text) {
        // Starting from zero and null, atom_setparse allocates the atoms, and the caller frees
        // them after the message.
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text);
        object_method(o->window, "window"_sym, nullptr, count, atoms);
        sysmem_freeptr(atoms);
    };
    const auto has = [&](const char* name) { return object_attr_getchar(o->window, gensym(name)); };
    EXPECT_NE(has("hasgrow"), 0);
    tell_window("flags nogrow nozoom nonsense");
    // Flags are collected and take effect with "exec". The unknown word at the end must not spoil
    // the ones before it.
    EXPECT_NE(has("hasgrow"), 0); // not yet
    tell_window("size 10 20 110 220");
    tell_window("windowrect 10 20 110 220");
    tell_window("exec");
    EXPECT_EQ(has("hasgrow"), 0);
    EXPECT_EQ(has("haszoom"), 0);
    // The message gives left, top, right and bottom, but the owner keeps width and height: 110 -
    // 10 = 100 and 220 - 20 = 200.
    EXPECT_EQ(o->windowrect[2], 100);
    EXPECT_EQ(o->windowrect[3], 200);

    const auto saved = [&] {
        binbuf* const messages = binbuf_new();
        object_method(o->window, "savewindow"_sym, messages, "#P"_sym);
        sysmem_handle text = sysmem_newhandle(0);
        long size = 0;
        binbuf_totext(messages, text, &size);
        // The handle is read after the text was written, since growing it may have moved the
        // block. The size is passed along, so no terminating zero is needed.
        const std::string all(*text, (size_t)size);
        sysmem_freehandle(text);
        object_free(messages);
        return all;
    };
    tell_window("constrain 2");
    // One number was given: 2 is raised to the least width of 5, and the missing ones are filled
    // in with 50, 32768 and 32768.
    EXPECT_NE(saved().find("#P window constrain 5 50 32768 32768;"), std::string::npos) << saved();
    tell_window("constraincontent 200 100 0 0");
    EXPECT_NE(saved().find("#P window constraincontent 200 100 0 0;"), std::string::npos)
        << saved();
    // The two kinds of limits exclude each other, so the later message has replaced the earlier
    // one in what is saved.
    EXPECT_EQ(saved().find("window constrain "), std::string::npos);
    EXPECT_NE(saved().find("#P window flags nogrow"), std::string::npos) << saved();
    owner_close(o);
}

// Each message, with all that it changes.
TEST_F(Windows, AreWhatTheyWereToldToBe) {
    if (!runs_on_display())
        return;
    owner* const o = open(100, 100);
    const char* const attributes[] = {"hasgrow",     "hastitlebar", "haszoom",
                                      "hasminimize", "hasclose",    "floating",
                                      "hasmenu",     "ishud",       "userwantsmenu"};
    // Writes the whole state into one line: attributes that aren't 0, with their value if it isn't
    // 1, then the four limits and the owner's rectangle. A title bar of 8 reads "hastitlebar8".
    const auto state = [&] {
        std::string now;
        for (const char* const each : attributes)
            if (const long value = object_attr_getchar(o->window, gensym(each)))
                now += std::string(" ") + each + (value == 1 ? "" : std::to_string(value));
        const auto& limits = *((_jwind*)o->window)->component->getConstrainer();
        for (const int each : {limits.getMinimumWidth(), limits.getMinimumHeight(),
                               limits.getMaximumWidth(), limits.getMaximumHeight()})
            now += " " + std::to_string(each);
        for (const double each : o->windowrect)
            now += " " + std::to_string((long)each);
        return now;
    };
    std::string all = "at first" + state() + "\n";
    const auto tell_window = [&](const std::string& text) {
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text.c_str());
        object_method(o->window, "window"_sym, nullptr, count, atoms);
        sysmem_freeptr(atoms);
    };
    const auto saved = [&] {
        binbuf* const messages = binbuf_new();
        object_method(o->window, "savewindow"_sym, messages, "#P"_sym);
        sysmem_handle text = sysmem_newhandle(0);
        long size = 0;
        binbuf_totext(messages, text, &size);
        std::string lines(*text, (size_t)size);
        sysmem_freehandle(text);
        object_free(messages);
        // Saved messages come on several lines; joined, they take one line for each message under
        // test.
        std::replace(lines.begin(), lines.end(), '\n', ' ');
        std::replace(lines.begin(), lines.end(), '\r', ' ');
        return lines;
    };
    posted();
    // The window isn't made anew in between, so each entry starts from what the ones before have
    // left. Changing the order or adding an entry changes the stored text after it.
    for (const char* const each : {"flags nogrow",
                                   "flags grow",
                                   "flags float",
                                   "flags nofloat",
                                   "flags notitle",
                                   "flags title",
                                   "notitle",
                                   "title",
                                   "nomenu",
                                   "menu",
                                   "flags nozoom noclose nominimize",
                                   "flags zoom close minimize",
                                   "flags hud",
                                   "flags nohud",
                                   "flags 5 nogrow",
                                   "size 10 20 110 220",
                                   "size 10 20 110",
                                   "windowrect 30 40 330 240",
                                   "constrain",
                                   "constrain 3 200 100 40",
                                   "constrain 60 70 0 0",
                                   "constraincontent 200 100 99999 0",
                                   "nonsense",
                                   "5",
                                   ""}) {
        tell_window(each);
        tell_window("exec");
        const std::string said = posted();
        all += std::string(each) + ":" + state() + (said.empty() ? "" : " ! " + said) + "\n  " +
               saved() + "\n";
    }
    for (const char* const name : {"size", "rect"}) {
        const double given[] = {50, 60, 170, 180};
        // "size" takes the first two numbers, 50 and 60, and "rect" all four. The rectangle is
        // read back in both cases, which shows what a size leaves alone.
        object_attr_setdouble_array(o->window, gensym(name), *name == 's' ? 2 : 4, (double*)given);
        double rect[4] = {};
        object_attr_getdouble_array(o->window, "rect"_sym, 4, rect);
        all += name;
        for (const double value : rect)
            all += " " + std::to_string((long)value);
        all += "\n";
    }
    expect_stored("tests/ui/windows/messages.txt", all);
    owner_close(o);
}

// Needs no display and no fixture. The counter is shared by the process and has to be untouched
// when this begins, as the first name ends in 1.
TEST(WindowNames, CountOn) {
    EXPECT_STREQ(jwind_nextuntitled()->name, "Untitled1");
    EXPECT_STREQ(jwind_nextuntitled()->name, "Untitled2");
    jwind_setuntitlednum_inuse(7);
    // A smaller number than the one in use doesn't turn the counter back, so after 7 and 3 the
    // next name ends in 8.
    jwind_setuntitlednum_inuse(3);
    EXPECT_STREQ(jwind_nextuntitled()->name, "Untitled8");
}

TEST_F(Windows, CloseOnceAnOpenMenuHasGone) {
    if (!runs_on_display())
        return;
    juce::Component content;
    s_content = &content;
    owner* const o = open(100, 100);
    object_method(o->window, "vis"_sym);
    juce::PopupMenu menu;
    menu.addItem(1, "an item");
    // Runs from within the menu's own event loop, 100 milliseconds after it opens. The close has
    // to end the menu and wait, because the code that shows the menu is still on the stack.
    juce::Timer::callAfterDelay(100, [o] {
        object_method_typed(o->window, "close"_sym, 0, nullptr, nullptr);
        EXPECT_NE(o->window, nullptr); // whoever shows the menu may look at it
    });
    // 0 is the answer of a menu that went without a choice. The window is still there at this
    // point and goes with the events handled next.
    EXPECT_EQ(menu.showMenu(juce::PopupMenu::Options().withTargetScreenArea({150, 150, 1, 1})), 0);
    EXPECT_NE(o->window, nullptr);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(200);
    EXPECT_EQ(o->window, nullptr);
    s_content = nullptr;
}

// All that others ask of windows, or tell them.
TEST_F(Windows, AnswerWhoeverAsksThem) {
    if (!runs_on_display())
        return;
    owner *const o = open(100, 120), *const other = open(300, 320);
    receiver* const target = receiver_new("target");
    object* const window = o->window;
    ZubTopLevelWindow* const component = jwind_component(window);
    // Turns an answer into words, so that addresses, which differ from run to run, don't get into
    // the stored text. The table is built on each call, as the peer and the native handle change
    // with the window's style. Numbers below 100 are written as they are.
    const auto text = [&](const void* x) -> std::string {
        const std::pair<const void*, const char*> names[] = {
            {o, "the owner"},
            {window, "the window"},
            {other, "the other owner"},
            {other->window, "the other window"},
            {target, "the target"},
            {component, "the component"},
            {component->getPeer(), "the peer"},
            {component->getWindowHandle(), "the native window"},
        };
        for (const auto& [known, name] : names)
            if (x == known)
                return name;
        return (size_t)x < 100 ? std::to_string((size_t)x) : "something";
    };
    std::string all;
    // Adds the line and, indented below it, what the owners and boxes were told since the last
    // one, so effects stand beside their cause.
    const auto note = [&](const std::string& line) {
        all += line + "\n";
        for (const std::string& each : lines_of(told() + "\n" + ::heard()))
            if (!each.empty())
                all += "  " + each + "\n";
    };
    const auto ask = [&](const char* question) {
        note(question + (" " + text(object_method(window, gensym(question)))));
    };
    for (const char* const each :
         {"getassoc", "getowner", "getwind", "getsyswind", "focusonvis", "paintsbackground",
          "canclose", "reference_enable", "externaleditor_enabled"})
        ask(each);
    object_attr_setchar(window, "hasclose"_sym, 0);
    ask("canclose");
    o->filepath = "somewhere.zubpat"_sym;
    ask("externaleditor_enabled");
    juce::Component* shown = nullptr;
    juce::ComponentPeer* peer = nullptr;
    object_method(window, "getcomponent"_sym, &shown);
    object_method(window, "getcomponentpeer"_sym, &peer);
    note("getcomponent " + text(shown) + ", getcomponentpeer " + text(peer));

    // Whom its commands go to.
    object_attr_setobj(window, "commandtarget"_sym, target);
    object_addmethod(
        target, (method) + [](void*, symbol*) { return 0L; }, "reference_enable", ATYPE_CANT, 0);
    object_addmethod(
        target, (method) + [](void*, symbol* name, long, void*) { tell(name->name); }, "reference",
        ATYPE_CANT, 0);
    for (const char* const each : {"getassoc", "getowner", "reference_enable"})
        ask(each);
    object_method(window, "reference"_sym);
    note("reference");
    object_free(target);
    // The target has just been freed. A window that still held the pointer would answer "the
    // target" here.
    ask("getassoc");
    object_attr_setobj(window, "commandtarget"_sym, o);

    for (const char* const each : {"imbed", "retain", "release"}) {
        object_method(window, gensym(each));
        note(each + (" " + describe(window, "refcount")));
    }
    // The loop sends one "release" after "imbed" and "retain"; this is the second.
    object_method(window, "release"_sym);

    object_addmethod(
        o,
        (method) +
            [](owner*, void* left, void* top) {
                tell("scrollto " + std::to_string((long)left) + " " + std::to_string((long)top));
            },
        "scrollto", ATYPE_CANT, 0);
    object_addmethod(
        o, (method) + [](owner*, long on) { tell("processactive " + std::to_string(on)); },
        "processactive", ATYPE_CANT, 0);
    object_addmethod(
        o, (method) + [](owner*) { tell("refreshscrollbarmode"); }, "refreshscrollbarmode",
        ATYPE_CANT, 0);
    object_method(window, "scrollto"_sym, 12L, 34L);
    note("scrollto");
    jwind_notifyprocessactive(1);
    note("the program becomes active");
    jwind_refreshscrollbarmode();
    note("other scroll bars");

    // The conversions are called through their exact types, because one of them takes its point as
    // doubles by value.
    double x = 0, y = 0;
    long left = 0, top = 0;
    using ToCanvas = void (*)(void*, long, long, double*, double*);
    using ToScreen = void (*)(void*, long*, long*, double, double);
    ((ToCanvas)zgetfn(window, "screentocanvas"_sym))(window, 150, 180, &x, &y);
    ((ToScreen)zgetfn(window, "canvastoscreen"_sym))(window, &left, &top, x, y);
    // The window's corner is added back, so the stored numbers don't depend on where the window
    // stands.
    const juce::Point<int> corner = component->getPosition();
    note("on the canvas " + std::to_string((int)x + corner.x) + " " +
         std::to_string((int)y + corner.y) + ", and back " + std::to_string(left) + " " +
         std::to_string(top));

    // Which windows there are.
    static std::vector<const void*> visited;
    const method visit = (method) + [](const void* owner, const void* stops, const void* window) {
        visited.insert(visited.end(), {owner, window});
        // A visitor that returns something other than 0 wants to stop. 5 is easy to recognise in
        // the line if the walk passes it on. With null no owner matches, and the walk sees every
        // window.
        return owner == stops ? 5L : 0L;
    };
    for (void* const stops : {(void*)nullptr, (void*)other}) {
        visited.clear();
        const long answer = jwind_iterate(window, visit, stops);
        std::string line = "iterate " + std::to_string(answer) + ":";
        for (const void* const each : visited)
            line += " " + text(each) + ",";
        note(line);
    }
    void* const native = object_method(window, "getsyswind"_sym);
    note("by its handle " + text(jwind_fromsyswind(native)) + ", " +
         text(object_method(other->window, "withnativehandle"_sym, native)) + ", without one " +
         text(jwind_fromsyswind(nullptr)));
    // There are two windows, so the last index is one too far.
    note("of " + std::to_string(jwind_getcount()) + " " + text(jwind_getat(0)) + ", " +
         text(jwind_getat(1)) + ", " + text(jwind_getat(2)));
    note("its owner " + text(jwind_owner(window)) + ", of none " + text(jwind_owner(nullptr)));
    for (const bool floats : {false, true}) {
        object_attr_setchar(window, "floating"_sym, floats);
        note("floats " + std::to_string(jwind_isfloating(component)) + ", of others " +
             std::to_string(jwind_isfloating(jwind_component(other->window))) +
             std::to_string(jwind_isfloating(nullptr)));
    }
    object_attr_setchar(window, "floating"_sym, 0);

    // Where they go when their display has gone.
    for (const auto& [toleft, totop] :
         {std::pair(-500, 100), {2000, 100}, {100, -300}, {100, 2000}, {-250, 790}, {40, 50}}) {
        // The first four places are wholly off the display, one at each side. With -250 a strip of
        // 50 out of 300 is still on it, and 40, 50 is a place that needs no move.
        const _rect there{(double)toleft, (double)totop, 300, 200};
        jwind_setrect(window, &there);
        const std::string before = rect_of(o);
        object_method(window, "moveifoffdisplay"_sym);
        note("from " + before + " to " + rect_of(o));
    }
    _rect saved{};
    object_method(window, "getsaverect"_sym, &saved);
    note("saved at " + std::to_string((int)saved.x) + " " + std::to_string((int)saved.y));

    juce::Component menu;
    // Stands in the way as an open menu would. Only windows of this temporary kind may be closed
    // by the call below, so the ordinary window has to stay visible.
    menu.addToDesktop(juce::ComponentPeer::windowIsTemporary);
    menu.setVisible(true);
    object_method(window, "vis"_sym);
    jwind_close_temporaries();
    EXPECT_FALSE(menu.isVisible());
    EXPECT_TRUE(component->isVisible());
    EXPECT_EQ(jwind_canfullscreen(), 1);
    object_attr_setchar(window, "fullscreen"_sym, 1);
    // The answer is 0 while a window fills the display and becomes 1 again afterwards. Both come
    // with later events.
    EXPECT_TRUE(wait_until([] { return !jwind_canfullscreen(); }));
    object_method(window, "getsaverect"_sym, &saved);
    note("while it is full, too: " + std::to_string((int)saved.width) + " wide");
    object_method(window, "fullscreen"_sym, 0L);
    EXPECT_TRUE(wait_until([] { return jwind_canfullscreen() != 0; }));
    expect_stored("tests/ui/windows/questions.txt", all);
}

// What their owners say of themselves later.
TEST_F(Windows, FollowTheirOwners) {
    if (!runs_on_display())
        return;
    owner* const o = open(100, 120);
    ZubTopLevelWindow* const component = jwind_component(o->window);
    EXPECT_EQ(component->getName(), "");
    // Set at the owner, and the component has to follow by itself. The name has a letter of two
    // bytes, which would come out as two letters if it weren't read as UTF-8.
    object_attr_setsym(o, "title"_sym, "Zo\xc3\xab sings"_sym);
    EXPECT_EQ(component->getName(), juce::String::fromUTF8("Zo\xc3\xab sings"));
    object_attr_setsym(o->window, "title"_sym, "by the window"_sym);
    // The other direction: a title set at the window is stored with the owner, and from there it
    // reaches the component.
    EXPECT_EQ(o->title, "by the window"_sym);
    EXPECT_EQ(component->getName(), "by the window");
    EXPECT_EQ(describe(o->window, "title"), "sby the window");

    juce::Component first, second;
    s_content = &first;
    object_method(o->window, "vis"_sym);
    EXPECT_EQ(component->getContentComponent(), &first);
    s_content = &second;
    object_method(o->window, "updatecomponent"_sym);
    EXPECT_EQ(component->getContentComponent(), &second);
    s_content = nullptr;
    // The owner has no component to offer now, which isn't taken as an order to empty the window.
    // Hiding does empty it, and the tests with local components rely on that.
    object_method(o->window, "updatecomponent"_sym); // it keeps what it has
    EXPECT_EQ(component->getContentComponent(), &second);
    object_method(o->window, "invis"_sym);
    EXPECT_EQ(component->getContentComponent(), nullptr);
}

// What plays on while questions stand may change what was just saved.
TEST_F(Windows, AskAgainAboutWhatChangesMeanwhile) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    static owner* changed; // while the other one asks
    for (const bool keeps : {true, false}) {
        SCOPED_TRACE(keeps);
        // The windows of the round before are closed, but their owners are still in the list, so
        // this round's begin at 0 or at 2.
        const size_t first = owners.size();
        for (const char* name : {"verse", "chorus"}) {
            folder.write(name + std::string(".zubpat"), "{}");
            owner* const o = open(20, 30);
            o->filename = gensym(name);
            o->filepath = gensym((folder.folder / (name + std::string(".zubpat"))).c_str());
            o->dirty = 1;
            o->keeps = keeps;
        }
        changed = owners[first + 1];
        g_desktop.advise = [](void* window, const char* message, const char* more, const char* one,
                              const char* two, const char* three, long a, long b, long c) {
            // When verse is asked about, chorus gets an edit. It was asked about and saved before,
            // being the window in front. The exchange makes this happen once in a round, or the
            // questions would go on for ever.
            if (owner* const x =
                    strstr(message, "verse") ? std::exchange(changed, nullptr) : nullptr)
                x->dirty = 1;
            return advise(window, message, more, one, two, three, a, b, c);
        };
        s_button = "Save";
        EXPECT_EQ(jwind_closeall(nullptr), 0);
        const std::string chorus = "Save changes to chorus before closing?\nsaveto chorus.zubpat\n",
                          verse = "Save changes to verse before closing?\nsaveto verse.zubpat\n";
        // One that is never without edits is asked about once.
        EXPECT_EQ(told(), chorus + verse + (keeps ? chorus : "") + "close\nclose");
    }
}

// What the window system hears of each setting, and what the owner does.
TEST_F(Windows, HaveTheStyleThatTheyAreGiven) {
    if (!runs_on_display())
        return;
    juce::Component content;
    s_content = &content;
    owner* const o = open(100, 120);
    // Added to this one owner and not to its class. The two messages frame a change that needs a
    // new native window, so the text shows which settings do.
    object_addmethod(
        o, (method) + [](void*) { tell("goes"); }, "recreate_invis", ATYPE_CANT, 0);
    object_addmethod(
        o, (method) + [](void*) { tell("comes"); }, "recreate_vis", ATYPE_CANT, 0);
    object_method(o->window, "vis"_sym);
    using Peer = juce::ComponentPeer;
    const std::pair<int, const char*> styles[] = {
        {Peer::windowAppearsOnTaskbar, "in the task bar"},
        {Peer::windowIsTemporary, "temporary"},
        {Peer::windowHasTitleBar, "title"},
        {Peer::windowIsResizable, "resizable"},
        {Peer::windowHasMinimiseButton, "minimize"},
        {Peer::windowHasMaximiseButton, "maximize"},
        {Peer::windowHasCloseButton, "close"},
        {Peer::windowHasDropShadow, "shadow"},
        {Peer::windowIsFloating, "floating"},
        {Peer::windowHasPlainBorder, "plain"},
        {Peer::windowIsHUD, "hud"},
    };
    // Asks the peer anew each time, since a setting may have replaced it. Flags are listed by
    // name, and those that are off are left out.
    const auto state = [&] {
        const ZubTopLevelWindow& window = *jwind_component(o->window);
        std::string now;
        for (const auto& [style, name] : styles)
            if (window.getPeer()->getStyleFlags() & style)
                now += std::string(" ") + name + ",";
        return now + (window.getMenuBarComponent() ? " menus," : "") +
               (window.isVisible() ? " content at " : " hidden, content at ") + rect_of(o);
    };
    std::string all = "at first:" + state() + "\n";
    told();
    for (const char* const name : {"hasgrow", "hastitlebar", "haszoom", "hasminimize", "hasclose",
                                   "floating", "hasmenu", "ishud"}) {
        const bool on = object_attr_getchar(o->window, gensym(name)) != 0;
        // The opposite value comes twice. The second time nothing changes, so the stored text
        // shows whether setting the same value again disturbs the window.
        for (const bool value : {!on, !on, on}) {
            object_attr_setchar(o->window, gensym(name), value);
            const std::string heard = told();
            all += std::string(name) + (value ? " on:" : " off:") + state() +
                   (heard.empty() ? "\n"
                                  : "; it " + heard.substr(0, heard.find('\n')) + " and " +
                                        heard.substr(heard.find('\n') + 1) + "\n");
        }
    }
    object_method(o->window, "invis"_sym);
    s_content = nullptr;

    // Some are the owner's.
    _patcherview* const view = open_window(new_patcher());
    for (const char* const name :
         {"hashorizscroll", "hasvertscroll", "listwindow", "dirty", "title"}) {
        all += name;
        for (const long value : {0, 1}) {
            // Only "title" begins with a t, and it takes a symbol; the others take a number.
            atom a = *name == 't' ? symbol_atom(value ? "one" : "none") : long_atom(value);
            const long code = object_attr_setvalueof(view->holder, gensym(name), 1, &a);
            // The value is read from the window and from its view. They agree when the window
            // passes the attribute on to its owner, and "by itself" marks those where they don't.
            all += " " + std::to_string(code) + " " + describe(view->holder, name) +
                   (describe(view, name) == describe(view->holder, name) ? "," : " by itself,");
        }
        all += "\n";
    }
    patcherview_set_locked(view, 1);
    expect_stored("tests/ui/windows/styles.txt", all);
    // The loop has left dirty at 1, which would bring up a question when the window goes.
    jpatcher_marksaved(view->patcher);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
