// Things that are dropped onto patchers and boxes.

#include "patcher/defaults/prototypes.h"
#include "patcher/dragging/jdrag.h"
#include "platform/desktop.h"
#include "tests/objects/support/popups.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/steps.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/withoutwindows.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/keys.h"
#include "zub/object_attr.h"
#include "zub/registry.h"

#include <algorithm>
#include <cmath>
#include <unistd.h>
#include <utility>

// Opens the patcher for changes and gives the tests two halves of a drag. offered() asks a
// receiver what it would do and leaves the actions in the drag; drop() then carries out one of
// them and tells which boxes came of it. So a drop needs an earlier offered(), or actions added by
// hand, and the same drag can be asked again and again.
class Drops : public Edits {
protected:
    void SetUp() override {
        Edits::SetUp();
        load_shippedboxes(); // of which "message" takes any file
        // The lock is kept in two places, in the patcher and as an attribute of the view. Both are
        // set, here and wherever a test changes them for an offer, so that they agree.
        p->locked = 0;
        object_attr_setlong(view, "locked"_sym, 0);
    }

    void TearDown() override {
        // Both globals outlive a test, so a chosen entry or a held key would otherwise act on the
        // drops of the next one.
        g_chosenitem = 0;
        g_heldmodifiers = 0;
        Edits::TearDown();
    }

    // Gives every file the same role. The drag has to be there before its items, since each file
    // item is made with the drag's identity.
    static _jdrag* drag_files(const Names& files, const char* role) {
        _jdrag* const drag = jdrag_new();
        for (const char* file : files)
            jdrag_additem(drag, filedrag_new(drag->identity, gensym(file), gensym(role)));
        return drag;
    }

    // The labels, one a line. The receiver is the patcher or a box.
    std::string offered(void* receiver, _jdrag* drag) const {
        // Actions add up in a drag, so without this a second question would list the entries of
        // the first one too.
        jdrag_clearactions(drag);
        const bool accepted = object_method(receiver, "acceptsdrag"_sym, drag, view) != nullptr;
        // The answer and the list must agree: something is returned exactly when at least one
        // action was added.
        EXPECT_EQ(accepted, !drag->actions->empty());
        std::string labels;
        for (const dropaction& action : *drag->actions)
            labels += action.label + "\n";
        return labels;
    }

    // Gives the saved text and the left edge of each box that the drop made, one a line, or
    // nothing if it made none. It doesn't ask the receiver first: the actions are those that the
    // last offered() left.
    std::string drop(void* receiver, _jdrag* drag, long left, long top) const {
        const long before = linklist_getsize(p->boxes);
        object_method(receiver, "dragdrop"_sym, drag, view, nullptr, left, top);
        std::string texts;
        // New boxes are appended, so those from the old count on are the ones just made. With 3
        // boxes before and 5 after, these are the indexes 3 and 4.
        for (long i = before; i < linklist_getsize(p->boxes); ++i) {
            auto* const made = (_jbox*)linklist_getindex(p->boxes, i);
            texts += saved_box(made, "text") + " " +
                     std::to_string(std::lround(made->patching_rect.x)) + "\n";
        }
        return texts;
    }
};

// One constructor for all the classes that are registered here, as it finds the class by the name
// it is called with. It looks among the boxes only, so the classes that a test registers in
// another namespace can be offered but not made by it.
static void* player_new(symbol* name, long, atom*) {
    return object_alloc(class_findbyname("box"_sym, name));
}

TEST_F(Drops, InstallPackagesAlsoWhereNothingMayChange) {
    // The same labels are expected in both rounds, as neither installing nor opening in a new
    // window changes this patcher.
    for (const char locked : {0, 1}) {
        p->locked = locked;
        object_attr_setlong(view, "locked"_sym, locked);
        EXPECT_EQ(offered(p, drag_files({"a.zubpack"}, "package")), "Install a.zubpack\n");
        EXPECT_EQ(offered(p, drag_files({"a.zbf"}, "collective")), "Open a.zbf in a new window\n");
    }
}

TEST_F(Drops, MakePlayersOfSounds) {
    _jdrag* const drag = drag_files({"a.wav", "my song.wav", "c.wav"}, "audiofile");
    EXPECT_EQ(offered(p, drag), "Create a message box with 'open a.wav'\n"); // nothing plays them
    // The classes come only after the first question, so the same drag shows the list without and
    // with them. What is offered depends on what is registered at the time of asking.
    for (const char* name : {"playlist~", "sfplay~"})
        class_register("box"_sym, class_new(name, (method)player_new, nullptr, sizeof(object),
                                            nullptr, ATYPE_GIMME, 0));
    EXPECT_EQ(offered(p, drag), "Create a playlist~ object with a.wav\n"
                                "Create an sfplay~ object with a.wav\n"
                                "Create a message box with 'open a.wav'\n");
    // Without a menu the first entry is taken. A playlist~ holds all three files in one box, with
    // quotes around the name that has a blank; the backslashes before them belong to the saved
    // form of the text.
    expect_one_step([&] {
        EXPECT_EQ(drop(p, drag, 100, 50), R"("playlist~ @autochan 1 @sources a.wav )"
                                          R"(\"my song.wav\" c.wav" 100)"
                                          "\n");
    });
    // The user takes the second.
    drag->forcemenu = 1;
    // Entries count from 1, so this is the sfplay~. It plays one file, so a box is made for each,
    // 25 apart: at 100, 125 and 150.
    g_chosenitem = 2;
    expect_one_step([&] {
        EXPECT_EQ(drop(p, drag, 100, 50), "\"sfplay~ 2 @audiofile a.wav\" 100\n"
                                          "\"sfplay~ 2 @audiofile \\\"my song.wav\\\"\" 125\n"
                                          "\"sfplay~ 2 @audiofile c.wav\" 150\n");
    });
    // 0 stands for a menu that is dismissed, after which nothing may be made.
    g_chosenitem = 0;
    EXPECT_EQ(drop(p, drag, 100, 50), "");
}

// Each kind gets what is offered first for it alone, and all of it is one step.
TEST_F(Drops, MakeOfEachFileWhatItsKindIsFor) {
    // There is a class for sounds and one for texts but none for d.mid, which therefore ends up in
    // a message box.
    for (const char* name : {"playlist~", "text"})
        class_register("box"_sym, class_new(name, (method)player_new, nullptr, sizeof(object),
                                            nullptr, ATYPE_GIMME, 0));
    _jdrag* const drag = jdrag_new();
    // The kinds are mixed, so that the grouping shows. The boxes follow the order in which each
    // kind first appears: the sounds share one playlist~ at 100, the two texts go to 125 and 150,
    // and d.mid comes last at 175, although it was dragged before e.txt.
    for (const auto& [name, kind] : {std::pair("a.wav", "audiofile"),
                                     {"b.txt", "textfile"},
                                     {"c.wav", "audiofile"},
                                     {"d.mid", "midifile"},
                                     {"e.txt", "textfile"}})
        jdrag_additem(drag, filedrag_new(drag->identity, gensym(name), gensym(kind)));
    EXPECT_EQ(offered(p, drag), "Create an object for each of these files\n"
                                "Create a message box with 'read a.wav'\n");
    expect_one_step([&] {
        EXPECT_EQ(drop(p, drag, 100, 50), "\"playlist~ @autochan 1 @sources a.wav c.wav\" 100\n"
                                          "\"text b.txt\" 125\n"
                                          "\"text e.txt\" 150\n"
                                          "\"read d.mid\" 175\n");
    });
    // Sorting the files by kind must leave the drag itself whole.
    EXPECT_EQ(jdrag_itemcount(drag), 5);
}

// The process that was last asked to come forward, or 0 for none. It is static because the
// function that sets it is handed over as a plain function pointer and so can't capture anything.
static long s_broughtforward;

// The menu of another program's drop would open behind that program.
TEST_F(Drops, ComeForwardToAskWithOptionHeld) {
    // Puts a function in place of the real one that only notes the process and returns 0. The old
    // one is kept, because TearDown doesn't bring it back.
    const auto before = std::exchange(g_desktop.activateprocess,
                                      [](long pid) { return s_broughtforward = pid, 0L; });
    _jdrag* const drag = drag_files({"a.txt"}, "file");
    for (const long held : {0L, (long)MODIFIER_OPTION}) {
        s_broughtforward = 0;
        g_heldmodifiers = held;
        offered(p, drag);
        drop(p, drag, 100, 50);
        // With no key held the first entry is taken without asking, so nothing comes forward and
        // the 0 from above stays. With Option held it must be this very process.
        EXPECT_EQ(s_broughtforward, held ? getpid() : 0);
    }
    g_desktop.activateprocess = before;
}

static std::string s_argument;

// Notes its argument only if there is exactly one. A name that was split at its blank, like "my
// a.zubpat", would arrive as two and be noted as "not one argument".
static void* reader_new(symbol* name, long count, atom* atoms) {
    s_argument = count == 1 ? atom_getsym(atoms)->name : "not one argument";
    return player_new(name, count, atoms);
}

TEST_F(Drops, GiveObjectsTheWholeNameOfTheFile) {
    class_register("box"_sym, class_new("pfft~", (method)reader_new, nullptr, sizeof(object),
                                        nullptr, ATYPE_GIMME, 0));
    // Blanks, tabs, backslashes and quotes all mean something in the text of a box, so each name
    // has to be escaped on its way into the text and come out of it unchanged.
    for (const char* name :
         {"a.zubpat", "my a.zubpat", "a\tb.zubpat", "a\\b.zubpat", "a \\\"b\\.zubpat"}) {
        // Sent straight to the patcher, so neither the list of actions nor a menu plays a part.
        object_method(p, "drag_patcher_pfft"_sym, drag_files({name}, "pfft_patcher"), 0L, view);
        EXPECT_EQ(s_argument, name);
    }
}

TEST_F(Drops, NamePrototypesWithoutFolderAndSuffix) {
    TestFolder files;
    files.write("Loud.zubproto", "{}");
    const std::string path = files.folder / "Loud.zubproto";
    // A bare name, a name with its suffix, a whole path and even another suffix all lead to the
    // same prototype name.
    for (const char* name : {"Loud", "Loud.zubproto", path.c_str(), "Loud.zubpat"})
        EXPECT_STREQ(jdrag_getitemsymbol(drag_files({name}, "prototype"), 0)->name, "Loud") << name;
}

TEST_F(Drops, OfferCodeWhereItsClassIs) {
    // Put back at the end, because the rounds below move the patcher from one namespace to
    // another.
    symbol* const before = p->classnamespace;
    const struct {
        const char *space, *role, *label;
    } cases[] = {
        {"dsp.fexo", "fexodsp", "Create a fexo~ object with a.code\n"},
        {"vbl.fexo", "fexojit", "Create a vbl.fexo object with a.code\n"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.space);
        p->classnamespace = gensym(each.space);
        _jdrag* const drag = drag_files({"a.code"}, each.role);
        // Before the class exists in the patcher's own namespace nothing is offered, not even a
        // message box. Both classes are registered as "fexo"; only the label tells them apart, as
        // fexo~ and vbl.fexo.
        EXPECT_EQ(offered(p, drag), "");
        class_register(p->classnamespace, class_new("fexo", (method)player_new, nullptr,
                                                    sizeof(object), nullptr, ATYPE_GIMME, 0));
        EXPECT_EQ(offered(p, drag), each.label);
    }
    p->classnamespace = before;
}

TEST_F(Drops, NameDictionariesWithoutTheirMark) {
    class_register("box"_sym, class_new("playlist", (method)player_new, nullptr, sizeof(object),
                                        nullptr, ATYPE_GIMME, 0));
    _dictionary* const words = dictionary_new();
    // The name has to be registered for "@words" to lead to a dictionary. The label then shows it
    // without the @.
    object_register("dictionary"_sym, "words"_sym, words);
    EXPECT_EQ(offered(p, drag_files({"@words"}, "none")), "Create a playlist object with words\n");
    // Before it is freed, so that the name doesn't lead to a dictionary that is gone.
    object_unregister(words);
    object_free(words);
}

TEST_F(Drops, AreOfferedByWhatTheyAre) {
    // The file is called 50%s.zubpat because the labels are made by putting a name in the place of
    // a %s. The one inside the name must stay as it is and not be filled in turn.
    const struct {
        const char *role, *labels;
    } cases[] = {
        {"patcher", "Create an instance of 50%s.zubpat as an abstraction\n"
                    "Create a subpatcher with the contents of 50%s.zubpat\n"
                    "Insert the contents of 50%s.zubpat into the patcher\n"
                    "Create a bpatcher with the contents of 50%s.zubpat\n"
                    "Open 50%s.zubpat in a new window\n"},
        {"clipping", "Insert the contents of 50%s.zubpat into the patcher\n"},
        {"module", "Create a message box with 'read 50%s.zubpat'\n"}, // only locked ones insert it
        {"nothing known", "Create a message box with 'read 50%s.zubpat'\n"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.role);
        EXPECT_EQ(offered(p, drag_files({"50%s.zubpat"}, each.role)), each.labels);
    }
    // As out of the list of a project, also when no object is made for its kind.
    struct row {
        // Has to come first, as a pointer to the row is also used as a pointer to its object.
        object header;
        symbol* kind;
    };
    zubclass* const c = class_new("listedfile", nullptr, nullptr, sizeof(row), nullptr, 0);
    // Ties the attribute to the field, so setting kind below is enough to change the role that the
    // drag reads.
    class_addattr(
        c, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr, offsetof(row, kind)));
    // The plus turns the lambda into a plain function pointer, which can then be cast to a method.
    // A lambda itself can't be.
    class_addmethod(
        c, (method) + [](row*) { return "song.mid"_sym; }, "getname", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    fileformat_add(".mid"_sym, "Midi"_sym, 0, ps_, "midi"_sym);
    auto* const listed = (row*)object_alloc(c);
    // A row differs from a file here: a file of an unknown role still gets a message box with
    // 'read', as the table above shows, but a row with one gets nothing.
    for (const char* const kind : {"midi", "nothing known"}) {
        listed->kind = gensym(kind);
        _jdrag* const drag = jdrag_new();
        // The row is used for both drags and stays the test's own, which frees it after the loop.
        jdrag_addsource(drag, listed, nullptr);
        EXPECT_EQ(offered(p, drag),
                  *kind == 'm' ? "Create a message box with 'read song.mid'\n" : "");
    }
    object_free(listed);

    _jdrag* const drag = drag_files({"a.zubpat"}, "patcher");
    // The same drag gets a no while the patcher is open and a yes while it is locked. Asking must
    // neither fill the list nor unlock the patcher.
    EXPECT_FALSE(object_method(p, "couldacceptdrag"_sym, drag));
    p->locked = 1;
    EXPECT_TRUE(object_method(p, "couldacceptdrag"_sym, drag));
    EXPECT_TRUE(drag->actions->empty()); // it was only asked
    EXPECT_TRUE(p->locked);
    p->locked = 0;
}

TEST_F(Drops, ColorPatchersAndBoxes) {
    make({"a"});
    // The colour goes through its text and back. Its green is compared exactly below, so 0.2 must
    // come through without being rounded.
    _jdrag* const drag = jdrag_fromstring(jdrag_color_tostring("textcolor"_sym, 1, 0.2, 0, 1));
    ASSERT_TRUE(drag);
    EXPECT_EQ(offered(p, drag), "Set the background color\nSet the editing background color\n");
    drop(p, drag, 0, 0);
    EXPECT_EQ(p->lockedbgcolor.green, 0.2);
    EXPECT_EQ(jpatchercontroller_undo(x), 0);
    EXPECT_NE(p->lockedbgcolor.green, 0.2);
    // offered() clears the list, so the drag that has just coloured the patcher now holds the
    // actions of the box.
    EXPECT_NE(offered(box("a"), drag), "");
    drop(box("a"), drag, 0, 0);
    // The attribute that is named like the colour comes first.
    _jrgba color{};
    object_attr_getcolor(box("a"), "textcolor"_sym, &color);
    EXPECT_EQ(color.red, 1);
}

TEST_F(Drops, StandForThemselvesInTexts) {
    _jdrag* const drag = jdrag_new();
    // Compares pointers: the text leads back to this very drag, not to a copy.
    EXPECT_EQ(jdrag_fromstring(jdrag_tostring(drag)), drag);
    // None of these is the text of a drag. One looks like an address and must not be taken for
    // one.
    for (const char* text : {"", "0x1234", "some row of a list"})
        EXPECT_FALSE(jdrag_fromstring(text)) << text;
    EXPECT_FALSE(jdrag_fromstring(nullptr));
    // Tells whether the name is new. It is written on every call, so "one" sets it, a second "one"
    // clears it and "two" sets it again.
    bool fresh = false;
    jdrag_newhash("one"_sym, &fresh);
    EXPECT_TRUE(fresh);
    jdrag_newhash("one"_sym, &fresh);
    EXPECT_FALSE(fresh);
    jdrag_newhash("two"_sym, &fresh);
    EXPECT_TRUE(fresh);
}

// A picture on a palette that closes, or a row of a list.
TEST_F(Drops, ForgetWhatIsFreedMeanwhile) {
    make({"a", "b"});
    _jdrag* const drag = jdrag_new();
    // The boxes belong to the patcher and are only lent to the drag.
    for (const char* const id : {"a", "b"})
        jdrag_addsource(drag, box(id), nullptr);
    object_free(box("a"));
    // The place of a freed object stays and answers null, so the index of "b" is still 1.
    EXPECT_EQ(jdrag_getobject(drag, 0), nullptr);
    EXPECT_EQ(jdrag_getobject(drag, 1), box("b"));
    object_free(box("b"));
    EXPECT_EQ(jdrag_getobject(drag, 1), nullptr);
    // The URL goes into the same drag object, whose two dead entries give way to one new item. A
    // pointer to a drag therefore stays the same while what it holds is replaced.
    EXPECT_EQ(jdrag_fromstring(jdrag_url_tostring("http://a")), drag); // from another program
    EXPECT_EQ(jdrag_itemcount(drag), 1);
}

// As a row of the inspector, or a word of a reference page.
struct draggedrow {
    object header;
    symbol *dragrole, *name;
    // Returned as the answer to "sendboxattr". If it isn't 0, the text of the message starts with
    // sendbox, as in "sendbox hint 0.5 loud".
    long ofbox;
};

// Makes a drag with a single row that answers what is asked of attributes and messages. Its format
// is always "$1 $2" and its value "0.5 loud", so the texts in the tests can be known beforehand.
static _jdrag* drag_row(const char* role, const char* name, bool ofbox = false) {
    // Runs once, on the first call, so the class is made and registered a single time and later
    // calls only make rows of it.
    static zubclass* const c = [] {
        zubclass* const c =
            class_new("draggedrow", nullptr, nullptr, sizeof(draggedrow), nullptr, 0);
        class_addattr(c, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                         offsetof(draggedrow, dragrole)));
        const auto name_of = [](draggedrow* x) { return x->name; };
        for (const char* const message : {"getname", "getmsgname"})
            class_addmethod(c, (method) + name_of, message, ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](draggedrow* x) { return x->ofbox; }, "sendboxattr", ATYPE_CANT, 0);
        class_addmethod(
            c,
            (method) + [](draggedrow*, long* count,
                          atom** atoms) { atom_setparse(count, atoms, "$1 $2"); },
            "getformat", ATYPE_CANT, 0);
        class_addmethod(
            c,
            (method) + [](draggedrow*, long* count,
                          atom** atoms) { atom_setparse(count, atoms, "0.5 loud"); },
            "getcurrentvalue", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const row = (draggedrow*)object_alloc(c);
    row->dragrole = gensym(role);
    row->name = gensym(name);
    row->ofbox = ofbox;
    _jdrag* const drag = jdrag_new();
    jdrag_additem(drag, row);
    return drag;
}

TEST_F(Drops, MakeControlsOfAttributesAndMessages) {
    make({"c"});
    const struct {
        const char *role, *name;
        bool ofbox;
        int entry;
        const char *classname, *key, *value;
    } cases[] = {
        {"attribute", "textcolor", false, 1, "attrui", "attr", "textcolor"},
        {"attribute", "textcolor", false, 2, "message", "text", "textcolor $1 $2"},
        {"attribute", "textcolor", false, 3, "message", "text", "textcolor 0.5 loud"},
        {"attribute", "hint", true, 3, "message", "text", "sendbox hint 0.5 loud"},
        {"attribute", "my mood", false, 3, "message", "text", R"(\"my mood\" 0.5 loud)"},
        {"message", "bang", false, 1, "button", "text", ""},
        {"message", "int", false, 1, "number", "text", ""},
        {"message", "float", false, 1, "flonum", "text", ""},
        {"message", "list", false, 1, "message", "text", R"(\u00241 $2)"},
        {"message", "clear", false, 1, "message", "text", "clear"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.name) + " " + std::to_string(each.entry));
        _jdrag* const drag = drag_row(each.role, each.name, each.ofbox);
        EXPECT_NE(offered(p, drag), "");
        drag->forcemenu = 1;
        g_chosenitem = each.entry;
        expect_one_step([&] { drop(p, drag, 100, 50); });
        // The new box is the last one in the list, so the tail is the one to look at.
        const auto* const made = (_jbox*)p->boxes->tail->thing;
        EXPECT_EQ(saved_box((_jbox*)made, "zubclass"), "\"" + std::string(each.classname) + "\"");
        EXPECT_EQ(made->patching_rect.x, 100);
        EXPECT_EQ(made->patching_rect.y, 50);
        // A button or a number box has no text to compare, so for these only the class and the
        // place count.
        if (*each.value) {
            EXPECT_EQ(saved_box((_jbox*)made, each.key), "\"" + std::string(each.value) + "\"");
        }
    }

    // On a box they come above it, and lead to it.
    const std::pair<const char*, const char*> onbox[] = {{"attribute", "textcolor"},
                                                         {"message", "int"}};
    for (const auto& [role, name] : onbox) {
        SCOPED_TRACE(name);
        _jdrag* const drag = drag_row(role, name);
        EXPECT_EQ(offered(box("c"), drag), "Connect a message box to this object\n");
        // The point 3, 4 doesn't decide where the box goes: it must stand above "c". As there is
        // only one entry, none has to be chosen.
        expect_one_step([&] { drop(box("c"), drag, 3, 4); });
        const auto* const made = (const _jbox*)p->boxes->tail->thing;
        EXPECT_LT(made->patching_rect.y, box("c")->patching_rect.y);
        long joined = 0;
        // Counts the cords from the new box to "c". There has to be exactly one, and in this
        // direction.
        for (const linklistelem* e = p->lines->head; e; e = e->next)
            joined += ((const _jpatchline*)e->thing)->box1 == made &&
                      ((const _jpatchline*)e->thing)->box2 == box("c");
        EXPECT_EQ(joined, 1);
    }
    // The box doesn't know this message, so there would be no use in connecting one.
    EXPECT_EQ(offered(box("c"), drag_row("message", "nosuchmessage")), "");
}

// What is made when the user takes another entry than the first.
TEST_F(Drops, MakeWhatTheUserChooses) {
    // Entries for these classes appear only if the classes are registered.
    for (const char* name : {"js", "buffer~", "vst~", "folder", "vbl.gl.slab", "vbl.gl.shader"})
        class_register("box"_sym, class_new(name, (method)player_new, nullptr, sizeof(object),
                                            nullptr, ATYPE_GIMME, 0));
    // The label is a part of the entry's label that is enough to find it, and the key is the saved
    // attribute in which the file must turn up.
    const struct {
        const char *role, *file, *label, *key, *value;
    } cases[] = {
        {"patcher", "my a.zubpat", "as an abstraction", "text", R"(\"my a.zubpat\")"},
        {"audiofile", "a b.wav", "buffer~", "text", R"(buffer~ \"a b.wav\" \"a b.wav\" -1)"},
        {"audiofile", "a.wav", "'open ", "text", "open a.wav"},
        {"audioplugin", "a.vst3", "vst~", "text", "vst~ a.vst3"},
        {"audioplugin", "a.vst3", "'plug ", "text", "plug a.vst3"},
        {"javascript", "a.js", "a js object", "text", "js a.js"},
        {"shader", "a.jxs", "slab", "text", "vbl.gl.slab @file a.jxs"},
        {"shader", "a.jxs", "gl.shader", "text", "vbl.gl.shader @name new_shader @file a.jxs"},
        {"folder", "songs", "a folder object", "text", "folder songs"},
        {"folder", "songs", "umenu", "prefix", "songs"},
        {"imagefile", "a.png", "fpic object", "pic", "a.png"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.value);
        _jdrag* const drag = drag_files({each.file}, each.role);
        const std::string labels = offered(p, drag);
        // Without a match the position would be npos, and the count below would run far past the
        // end of the labels.
        ASSERT_NE(labels.find(each.label), labels.npos) << labels;
        // The number of the entry is one more than the line ends before the match. A label found
        // in the third line has two before it, which gives 3.
        g_chosenitem = 1 + (int)std::count(labels.begin(),
                                           labels.begin() + (long)labels.find(each.label), '\n');
        drag->forcemenu = 1;
        drop(p, drag, 100, 50);
        EXPECT_EQ(saved_box((_jbox*)p->boxes->tail->thing, each.key),
                  "\"" + std::string(each.value) + "\"");
    }
}

// A clipping that holds one patcher in a frame gives that frame, with the file's patcher in it.
TEST_F(Drops, ShowPatchersInFrames) {
    TestFolder files;
    files.write("in/part.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "testbox", "id": "beside"}},
        {"box": {"zubclass": "bpatcher", "embed": 1, "patching_rect": [5, 6, 90, 70], "patcher":
            {"boxes": [{"box": {"zubclass": "testbox", "id": "deep"}}]}}}]}})");
    files.write("in/other.zubpat",
                R"({"patcher": {"boxes": [{"box": {"zubclass": "testbox", "id": "far"}}]}})");
    const std::string part = files.folder / "in/part.zubpat";
    const std::string other = files.folder / "in/other.zubpat";
    p->path = files.id("in"); // where it finds them again
    // The frame may show something that is no patcher, so this is asked first and the box is only
    // looked up if it is one.
    const auto shows = [](_jbox* frame, const char* id) {
        void* const shown = jbox_get_object(frame);
        return jpatcher_is_patcher(shown) && jpatcher_getboxfromid(shown, gensym(id));
    };
    _jdrag* drag = drag_files({part.c_str()}, "clipping");
    // Called for the actions it leaves in the drag; the labels don't matter here.
    offered(p, drag);
    drop(p, drag, 100, 50);
    auto* const frame = (_jbox*)p->boxes->tail->thing;
    ASSERT_EQ(object_classname(frame), "bpatcher"_sym);
    EXPECT_TRUE(shows(frame, "deep"));
    // The place comes from the drop, but the size from the file: its frame is at 5, 6 and measures
    // 90 by 70.
    EXPECT_EQ(frame->patching_rect.x, 100);
    EXPECT_EQ(frame->patching_rect.width, 90);
    EXPECT_EQ(frame->patching_rect.height, 70);

    // Another file can be dropped onto it.
    drag = drag_files({other.c_str()}, "patcher");
    EXPECT_EQ(offered(frame, drag), "Set Patcher\n");
    drop(frame, drag, 3, 4);
    EXPECT_TRUE(shows(frame, "far"));
    // Undoing must bring back the patcher that was shown before, not an empty frame.
    EXPECT_EQ(jpatchercontroller_undo(x), 0);
    EXPECT_TRUE(shows(frame, "deep"));
}

// Frees what it was told to, when its menu asks for a name or when an action runs.
namespace {
// Serves both as an item of the drag and as the receiver. With inmenu set the victim goes while
// the menu is being built, before any action; otherwise it goes in the middle of the first action.
struct breaker {
    object header;
    void* victim;
    bool inmenu;
};
} // namespace

static long s_acts;

static void break_it(breaker* x) {
    // The field is cleared before the object is freed, so a second call finds null and frees
    // nothing twice.
    if (x->victim)
        object_free(std::exchange(x->victim, nullptr));
}

static symbol* breaker_getname(breaker* x) {
    if (x->inmenu)
        break_it(x);
    return ps_;
}

// Counts first and then frees. The object it is called on may be the victim itself, so it isn't
// touched here.
static void act(void*, _jdrag* drag, long, void*, void*) {
    ++s_acts;
    break_it((breaker*)jdrag_getobject(drag, 0));
}

TEST_F(Drops, EndWithTheirReceiverOrView) {
    zubclass* const c = class_new("breaker", nullptr, nullptr, sizeof(breaker), nullptr, 0);
    class_addmethod(c, (method)breaker_getname, "getname", ATYPE_CANT, 0);
    class_addmethod(c, (method)act, "act", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    const auto make_breaker = [c] {
        auto* const made = (breaker*)object_alloc(c);
        made->victim = nullptr;
        made->inmenu = false;
        return made;
    };
    // The action is an iterated one and there are two items, so an undisturbed drop would act
    // twice. If the receiver or the view goes during the first, the second must not follow: 1. If
    // it goes in the menu, none may run: 0.
    const struct {
        bool view, inmenu;
        long acts;
    } cases[] = {{false, false, 1}, {true, false, 1}, {false, true, 0}, {true, true, 0}};
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.view ? "view" : "receiver") +
                     (each.inmenu ? " in menu" : ""));
        void* const receiver = make_breaker();
        void* const shown = show(p);
        _jdrag* const drag = jdrag_new();
        breaker* const first = make_breaker();
        first->victim = each.view ? shown : receiver;
        first->inmenu = each.inmenu;
        // Must be the first item, since act() takes the breaker at index 0.
        jdrag_additem(drag, first);
        jdrag_additem(drag, make_breaker());
        // Two entries, because a single one would be taken without a menu and the names would not
        // be asked for there.
        for (const char* label : {"One", "Two"})
            jdrag_add_iterated(drag, receiver, "act"_sym, label, nullptr);
        drag->forcemenu = 1;
        g_chosenitem = 1;
        s_acts = 0;
        jdrag_process_drop(drag, receiver, shown, nullptr, 0, 0);
        EXPECT_EQ(s_acts, each.acts);
        // The victim is gone by now, so only the other of the two is left to free.
        object_free(each.view ? receiver : shown);
    }
}

TEST_F(Drops, StartAllThatANewSubpatcherHolds) {
    TestFolder files;
    // One testbox lies at the top and one in a subpatcher within, so starting only the outer
    // patcher would miss the second.
    files.write("verse.zubpat",
                R"({"patcher": {"boxes": [{"box": {"zubclass": "testbox", "id": "a"}},
        {"box": {"zubclass": "newobj", "id": "b", "text": "p inner", "patcher": {"boxes": [
            {"box": {"zubclass": "testbox", "id": "c"}}]}}}]}})");
    const std::string path = files.folder / "verse.zubpat";
    // What was heard up to here is thrown away, so that only the drop is counted.
    banged();
    object_method(p, "drag_patcher_subpatcher"_sym, drag_files({path.c_str()}, "patcher"), 0L,
                  view);
    const std::string heard = banged();
    size_t bangs = 0;
    // Moving on by one after each match keeps the search from finding the same place again. Two
    // are expected, one from "a" and one from "c".
    for (size_t at = 0; (at = heard.find("loadbang", at)) != heard.npos; ++at)
        ++bangs;
    EXPECT_EQ(bangs, 2) << heard;
}

// All that is asked of a drag, in a few states.
TEST_F(Drops, AnswerWhatIsAskedOfThem) {
    // Collects every answer as text, which is compared as a whole with the stored file at the end.
    // A change in any answer shows up there.
    std::string told;
    const auto say = [&told](const std::string& line) { told += line + "\n"; };
    const auto describe_items = [&](const char* what, _jdrag* drag) {
        say(std::string(what) + ": " + std::to_string(jdrag_itemcount(drag)));
        // Goes one before the first and one past the last item: for three files from -1 to 3. Out
        // there too the functions must answer with a string and a symbol that can be read, not
        // with null.
        for (long i = -1; i <= jdrag_itemcount(drag); ++i) {
            std::string line = "  " + std::to_string(i);
            // The item plain, then quoted, then quoted and escaped.
            for (const auto& [quote, escape] : {std::pair(0L, 0L), {1L, 0L}, {1L, 1L}})
                line += std::string(" ") + jdrag_getitemstring(drag, i, quote, escape);
            say(line + " " + jdrag_getitemsymbol(drag, i)->name +
                (jdrag_getobject(drag, i) ? " there" : " none"));
        }
        for (const char* const role : {"textfile", "audiofile", "color", "url", "object"})
            say(std::string("  ") + role + " " +
                std::to_string(jdrag_matchdragrole(drag, gensym(role), 0)) + " " +
                std::to_string(jdrag_matchdragrole(drag, gensym(role), 1)));
        std::string names = "  named";
        for (const symbol* const name : jdrag_getnames(drag))
            names += " [" + std::string(name->name) + "]";
        say(names);
    };
    _jdrag* const drag = jdrag_new();
    for (const auto& [name, kind] : {std::pair("a b.txt", "textfile"),
                                     {"c \"d\"\\.wav", "audiofile"},
                                     {"/e/f.zubpat", "textfile"}}) {
        void* const item = filedrag_new(drag->identity, gensym(name), gensym(kind));
        // Only the sound is added as a source, since it is the one that is freed below while the
        // drag still holds it.
        if (*kind == 'a')
            jdrag_addsource(drag, item, nullptr);
        else
            jdrag_additem(drag, item);
    }
    describe_items("files", drag);
    object_free(jdrag_getobject(drag, 1));
    describe_items("without the second", drag);
    describe_items("only sounds", drag_files({"a.wav", "b.wav"}, "audiofile"));
    for (const char* const url :
         {"http://a", "http://a", "http://a/b", "object:toggle", "object:"}) {
        // A new drag is empty whatever the last one held, so each URL starts afresh, also the one
        // that comes twice.
        void* const before = jdrag_getobject(jdrag_new(), 0);
        EXPECT_EQ(before, nullptr);
        _jdrag* const first = jdrag_fromstring(jdrag_url_tostring(url));
        void* const item = jdrag_getobject(first, 0);
        // Reading the same text again must give the same drag and the same item, not one made
        // anew.
        EXPECT_EQ(jdrag_fromstring(jdrag_url_tostring(url)), first);
        EXPECT_EQ(jdrag_getobject(first, 0), item) << "made again";
        describe_items(url, first);
        // Just making the text for another URL ends what the drag held, so its first item now
        // reads as empty.
        jdrag_url_tostring("http://another");
        EXPECT_STREQ(jdrag_getitemstring(first, 0, 0, 0), "");
    }
    void* item = nullptr;
    for (const auto& [label, red] : {std::pair("bgcolor", 0.4), {"textcolor", 0.4}, {"", 1.0}}) {
        _jdrag* const colored =
            jdrag_fromstring(jdrag_color_tostring(gensym(label), red, 0.2, 0.6, 0.8));
        // The second round differs from the first only in its label, so the item must be kept. In
        // the third the red is another.
        if (*label == 't') { // the same colour
            EXPECT_EQ(item, jdrag_getobject(colored, 0));
        }
        item = jdrag_getobject(colored, 0);
        say("colour " + describe(item, "color") + " " + describe(item, "label") + " " +
            colored->identity->name);
    }
    // Three places but only two names, one of which has a %s of its own; the next line has a name
    // but no place for it.
    say(with_names("%s and %s, but no %s", {"50%s", "two"}));
    say(with_names("nothing", {"one"}));
    expect_stored("tests/patcher/dragging/answers.txt", told);
    // The drag outlasts the test, so it is left empty rather than with the last colour in it.
    jdrag_new();
}

// What the menu offers, and where the first of several boxes goes.
TEST_F(Drops, AskInAMenuThatNamesTheItem) {
    make({"a"});
    g_popupmenus.clear();
    _jdrag* drag = jdrag_fromstring(jdrag_color_tostring("textcolor"_sym, 1, 0.2, 0, 1));
    offered(p, drag);
    drag->forcemenu = 1;
    g_chosenitem = 2;
    drop(p, drag, 0, 0);
    EXPECT_EQ(p->editingbgcolor.red, 1);
    // Reads the menu and empties the record at once, so that the next check sees its own menu
    // only.
    EXPECT_EQ(std::exchange(g_popupmenus, ""),
              "1 Set the background color|2 Set the editing background color|\n");
    drag = drag_files({"a.txt", "b.txt"}, "patcher");
    jdrag_clearactions(drag);
    jdrag_add(drag, p, "drag_message"_sym, "One of %s", nullptr);
    // The second entry is still the chosen one, so this is what the drop runs. Both labels name
    // only the first file, even where the action is for each.
    jdrag_add_iterated(drag, p, "drag_message"_sym, "Each, as %s", nullptr);
    drag->forcemenu = 1;
    drop(p, drag, 30, 40);
    EXPECT_EQ(std::exchange(g_popupmenus, ""), "1 One of a.txt|2 Each, as a.txt|\n");
    double left = 0, top = 0;
    // Halves go up, not away from zero or to the even number: 2.5 gives 3 and -1.5 gives -1. The
    // top is 10 more and rounds alike, as 8.5 gives 9.
    for (const auto& [at, rounded] : {std::pair(2.4, 2.0), {2.5, 3.0}, {3.5, 4.0}, {-1.5, -1.0}}) {
        // With no actions left the drop does nothing but note its place.
        jdrag_clearactions(drag);
        jdrag_process_drop(drag, p, view, nullptr, at, at + 10);
        jdrag_getlocation(drag, view, &left, &top);
        EXPECT_EQ(left, rounded) << at;
        EXPECT_EQ(top, rounded + 10) << at;
    }
}

// One above the other, where their box is.
TEST_F(Drops, ConnectAMessageForEachFile) {
    make({"a"});
    _jdrag* const drag = drag_files({"a.txt", "my b.txt"}, "textfile");
    jdrag_clearactions(drag);
    // While locked only reading into the object is offered. Connecting a message box would change
    // the patcher, so that entry comes only once it is open.
    p->locked = 1;
    jdrag_object_add(drag, jbox_get_object(box("a")), "read"_sym);
    EXPECT_EQ(drag->actions->size(), 1);
    p->locked = 0;
    jdrag_clearactions(drag);
    jdrag_object_add(drag, jbox_get_object(box("a")), "read"_sym);
    std::string labels;
    for (const dropaction& each : *drag->actions)
        labels += each.label + "\n";
    EXPECT_EQ(labels, "Read a.txt into this object\n"
                      "Connect a message box containing read a.txt to this object\n");
    // The first line is the box "a" itself, which has no text. The upper message ends at -40 + 22
    // = -18 and the lower one starts at -15, 3 below it. That one reaches down beside "a", so it
    // stands at 63, 3 to the right of its edge at 60.
    expect_one_step([&] {
        object_method(box("a"), "drag_jbox_connect"_sym, drag, 0L, view, "read"_sym);
        std::string made;
        for (const linklistelem* e = p->boxes->head; e; e = e->next) {
            auto* const each = (_jbox*)e->thing;
            made += saved_box(each, "text") + " " + saved_box(each, "patching_rect") + "\n";
        }
        EXPECT_EQ(made, " [0.0,0.0,60.0,20.0]\n"
                        "\"read a.txt\" [0.0,-40.0,69.0,22.0]\n"
                        "\"read \\\"my b.txt\\\"\" [63.0,-15.0,96.0,22.0]\n");
        // Both messages lead from their first outlet into the first inlet of "a".
        EXPECT_EQ(cords_of(p), "obj-1:0-a:0, obj-2:0-a:0");
    });
}

TEST_F(Drops, AskOnlyWhereThereIsAChoice) {
    make({"a"});
    _jdrag* const drag = drag_files({"clear"}, "message");
    EXPECT_EQ(offered(p, drag), "Create a message box with this message name\n");
    // Asking for a menu has no effect with a single entry: the box is made although no entry is
    // chosen, and no menu is noted.
    drag->forcemenu = 1;
    g_chosenitem = 0; // a menu would be dismissed
    g_popupmenus.clear();
    EXPECT_EQ(drop(p, drag, 100, 50), "\"clear\" 100\n");
    EXPECT_EQ(g_popupmenus, "");

    TestFolder files;
    files.write("Lonely.zubproto", R"({"boxes": [{"box": {"zubclass": "slider"}}]})");
    prototype_update("slider"_sym, files.id());
    // The prototype is known for slider only, and "a" is not one.
    EXPECT_EQ(offered(box("a"), drag_files({"Lonely"}, "prototype")), "") << "of another class";

    for (const std::string name : {"toggle", "slider"}) {
        // The class name must come back without the "object:" before it.
        const char* const text = jdrag_url_tostring(("object:" + name).c_str());
        EXPECT_EQ(jdrag_getitemstring(jdrag_fromstring(text), 0, 0, 0), name);
    }
    const atom value = float_atom(0.123456789);
    _jbox* const made = jdrag_createmessage(drag, view, "set"_sym, 1, &value, 0);
    // Numbers are written with six decimals and rounded, so 0.123456789 ends in 7.
    EXPECT_EQ(saved_box(made, "text"), "\"set 0.123457\"");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
