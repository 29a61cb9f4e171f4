// The reference: the list of what is written about a class, the page around it, and the names under
// which objects are documented. Texts about classes stand in an index of the test's own.
#include "app/menustate.h"
#include "app/zubobject.h"
#include "browser/reference/refpages.h"
#include "kernel/object/symbol_literal.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/liststory.h"
#include "tests/browser/support/windowstory.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/lists/HierarchicalListBox.h"
#include "ui/menus/jmenu.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/refpage.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <filesystem>

namespace {

// What a reference box lists, as text: "Inlets: int - A number; See Also: ...".
std::string listed(void* box) {
    long count = 0;
    // Both start out empty, so a call that fills in nothing yields an empty text and frees
    // nothing.
    symbol** keys = nullptr;
    object_method(box, "getcategories"_sym, &count, &keys);
    std::string all;
    for (long i = 0; i < count; ++i)
        all += std::string(i ? " " : "") + keys[i]->name;
    if (keys)
        sysmem_freeptr(keys);
    return all;
}

// Loads a theme and the box classes comment and panel before each test; the helpers below take a
// page apart from outside. A page is a window object whose view shows a patcher, and that patcher
// holds a refbar box with the list and a markup box with the text. Each helper goes from window to
// patcher to box.
class Reference : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_theme("default.zubtheme");
        for (const char* name : {"comment", "panel"})
            load_external(name);
    }
    // A symbol outlives the test that used it. Tests bind a dictionary of operators to this one,
    // so the pointer is cleared here, which also covers a test that an ASSERT ended early.
    void TearDown() override {
        "dsp.fexo"_sym->thing = nullptr;
        ViewTest::TearDown();
    }
    static void let_run() {
        handle_messages(5);
        for (int i = 0; i < 3; ++i)
            sched_dequeue();
    }
    // Gives the fallback text both when the page has no box of that class and when the box hands
    // back no text, so a failed comparison shows that something was missing and no string is built
    // from null.
    static std::string text_of(void* window, const char* boxclass) {
        long size = 0;
        char* text = nullptr;
        if (void* const box = box_of(window, boxclass))
            object_method(box, "getattrtext"_sym, "text"_sym, nullptr, &size, &text);
        return text ? text : "(no text)";
    }
    static void* patcher_of(void* window) {
        return patcherview_get_patcher(object_attr_getobj(window, "view"_sym));
    }
    // Walks the boxes in the patcher's order and takes the first of the class. Class names are
    // compared as pointers, which works because gensym gives the same symbol for the same text.
    static void* box_of(void* window, const char* boxclass) {
        void* const patcher = patcher_of(window);
        for (void* box = jpatcher_get_firstobject(patcher); box; box = jbox_get_nextobject(box))
            if (object_classname(box) == gensym(boxclass))
                return box;
        return nullptr;
    }
    static void* refbar_of(void* window) { return box_of(window, "refbar"); }
    static void follow(void* window, const char* link) { // as a click on it
        object_method(box_of(window, "markup"), "action"_sym, link);
    }
};

// Written with only three of the nine sections that a page lists. Its texts differ from one
// another, so finding "In ms." or "One after the other." proves which entry is on show.
constexpr const char* metro = R"({"digest": "Bangs again", "description": "One after the other.",
    "inlets": {"0": {"digest": "Starts"}},
    "attributes": {"interval": {"digest": "Time between two", "description": "In ms."}},
    "seealsos": {"object": {"delay": {"digest": "One bang"}}}})";

} // namespace

TEST_F(Reference, ListsWhatIsWrittenAboutAClass) {
    FileIndex index;
    index.describe("box", "metro", metro);
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "refbar", R"({"objectname": "metro"})");
    ASSERT_NE(box, nullptr);
    // All nine sections come back although metro is written with only inlets, attributes and
    // seealsos. The names are those of the sections a class may have, not of those with entries.
    EXPECT_EQ(listed(box),
              "inlets outlets objargs methods attributes examples seealsos tags constructors");
    EXPECT_EQ(listed(new_box(p, "refbar", "{}")), "");
}

TEST_F(Reference, NarrowsItsEntriesByATypedText) {
    // One category has entries, one is empty and one is a number instead of a dictionary. All
    // three are named by getcategories, yet only Math contributes rows: its header, + and minus
    // make the 3 of the first case, while OBJARG_NAME isn't counted.
    _dictionary* const all = parse(
        R"({"Math": {"+": {"digest": "Adds"}, "OBJARG_NAME": {}, "minus": {"digest": "TEXT HERE"}},
                  "Empty": {}, "None": 5})");
    _jbox* const box = new_box(new_patcher(), "refbar", R"({"patching_rect": [0, 0, 200, 200]})");
    show((_jpatcher*)box->patcher);
    object_method(box, "dictionary_categories"_sym, all);
    // Freed right after it was handed over: the filtering below must work from what the box itself
    // has kept, not from the caller's dictionary.
    object_free(all);
    EXPECT_EQ(listed(box), "Math Empty None");
    juce::Component* component = nullptr;
    // The component belongs to a box as one view shows it, so the patcher has to be shown before.
    // The list is the first child of that component.
    object_method(jpatcher_get_firstview(box->patcher), "getcontainedcomponent"_sym, box,
                  &component);
    ASSERT_NE(component, nullptr);
    auto* const list = dynamic_cast<HierarchicalListBox*>(component->getChildComponent(0));
    ASSERT_NE(list, nullptr);
    const std::string longest(100, 'm');
    // A match counts the header of its category as well: "Add" leaves Math and +, which makes 2.
    // Where nothing matches the header goes too, which makes 0.
    const struct {
        const char *filter, *text;
        int rows; // with the headers that are seen
    } cases[] = {
        {"perform_filter_contains", "", 3},
        {"perform_filter_contains", "Add", 2},
        {"perform_filter_contains", "min", 2},
        {"perform_filter_contains", "inu", 2}, // anywhere in the name
        {"perform_filter_contains", "dds", 2}, // or in what is written
        {"perform_filter_startswith", "Add", 0},
        {"perform_filter_startswith", "min", 2},
        {"perform_filter_startswith", "inu", 0},
        {"perform_filter_contains", "TEXT", 0}, // nobody has written it yet
        {"perform_filter_contains", longest.c_str(), 0},
    };
    // All cases run on one box, so each filter must replace the one before instead of narrowing it
    // further: "min" as a beginning finds its entry again right after "Add" as a beginning has
    // left no row.
    for (const auto& c : cases) {
        object_method(box, gensym(c.filter), gensym(c.text));
        EXPECT_EQ(list->getNumRows(), c.rows) << c.filter << " " << c.text;
    }
}

// Nobody meets an empty page.
TEST_F(Reference, IsOfferedOnceSomebodyHasWrittenIt) {
    read_interface();
    const auto offered = [](const char* name) {
        const _jcommand* const command = jcommand_lookup(gensym(name));
        // False stands for two things, a command that isn't known and one that nobody answers. The
        // true answers further down show that the first three names are known.
        return command && interface_isanswered(command);
    };
    for (const char* name : {"sidebarreference", "reference", "docintro", "showunibrowser"})
        EXPECT_FALSE(offered(name)) << name;
    EXPECT_EQ(object_refpage_isavailable("dsp.fexo"_sym), 0);
    _dictionary* const operators = parse("{}");
    "dsp.fexo"_sym->thing = operators;
    EXPECT_TRUE(offered("sidebarreference"));
    EXPECT_EQ(object_refpage_isavailable("dsp.fexo"_sym), 1);
    EXPECT_EQ(object_refpage_isavailable("box"_sym), 0); // its objects aren't among them
    "dsp.fexo"_sym->thing = nullptr;
    // Unbound first and freed afterwards, so the symbol doesn't point to a freed dictionary. From
    // here on, what is offered rests on the index alone.
    object_free(operators);
    FileIndex index;
    index.describe("box", "metro", metro);
    for (const char* name : {"sidebarreference", "reference", "docintro"})
        EXPECT_TRUE(offered(name)) << name;
}

TEST_F(Reference, ShowsTheSelectedObjectAndGoesBack) {
    // Pages need real windows. Without a display the test ends here and passes without having
    // checked anything, as do the others that begin this way.
    if (!runs_on_display())
        return;
    FileIndex index;
    index.describe("box", "metro", metro);
    index.describe("box", "delay", R"({"digest": "A bang that comes later"})");
    _jpatcher* const p = new_patcher();
    _patcherview* const owner = show(p);
    // The page gets the name to show and the view it belongs to. The index has to be filled
    // before, as the page looks up metro while it is made.
    void* const page = object_new("nobox"_sym, "refbarwindow"_sym, "metro"_sym, nullptr, 0L, owner);
    ASSERT_NE(page, nullptr);
    const auto can = [&](const char* command) {
        return object_commandenabled(page, gensym(command));
    };
    const auto run = [&](const char* command) {
        atom result;
        object_method_typed(page, gensym(command), 0, nullptr, &result);
    };
    const auto title = [&] {
        return std::string(object_attr_getsym(patcher_of(page), "title"_sym)->name);
    };
    EXPECT_EQ(title(), "metro reference");
    EXPECT_NE(text_of(page, "markup").find("One after the other."), std::string::npos);
    EXPECT_FALSE(can("refbar_back"));

    follow(page, "object delay");
    EXPECT_EQ(title(), "delay reference");
    EXPECT_TRUE(can("refbar_back"));
    run("refbar_back");
    EXPECT_EQ(title(), "metro reference");
    EXPECT_TRUE(can("refbar_fwd"));
    run("refbar_fwd");
    EXPECT_EQ(title(), "delay reference");
    EXPECT_FALSE(can("refbar_fwd"));

    // Without a page: the one of before stays, and counts once.
    for (const char* const link : {"object unheardof", "object delay", "object unheardof"})
        follow(page, link);
    EXPECT_EQ(title(), "delay reference");
    // The history is still metro, delay: one step back reaches metro and uses it up. Had one of
    // the three links been counted, a further step would be left.
    run("refbar_back");
    EXPECT_EQ(title(), "metro reference");
    EXPECT_FALSE(can("refbar_back"));
    atom entry[2];
    atom_setsym(entry, "attributes"_sym);
    atom_setsym(entry + 1, "interval"_sym);
    object_attr_setvalueof(refbar_of(page), "selecteditem"_sym, 2, entry);
    EXPECT_NE(text_of(page, "markup").find("<b>interval</b><br /> In ms."), std::string::npos)
        << text_of(page, "markup");
    save(paint((_patcherview*)object_attr_getobj(page, "view"_sym)), "reference.png");
    atom_setsym(entry, "seealsos"_sym);
    atom_setsym(entry + 1, "delay"_sym);
    object_attr_setvalueof(refbar_of(page), "selecteditem"_sym, 2, entry);
    EXPECT_NE(text_of(page, "markup").find("A bang that comes later"), std::string::npos);
    // Going back left delay ahead of metro. Following a link to that same name still starts a new
    // branch and drops what was ahead.
    follow(page, "object delay"); // a new page: no way forward
    EXPECT_FALSE(can("refbar_fwd"));
    object_free(page);
}

TEST_F(Reference, OpensInTheSidebarWithTheSelectedObject) {
    if (!runs_on_display())
        return;
    FileIndex index;
    index.describe("box", "metro", metro);
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 700, 400]})");
    atom box;
    atom_setobj(&box, new_box(p, "newobj", R"({"text": "metro 500"})"));
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    // Selected before the reference opens, so the page has to pick up a selection whose change it
    // didn't see.
    object_attr_setvalueof(view, "selectedboxes"_sym, 1, &box);
    m_obj_init(); // the program, which knows the window in front
    // The program object must exist before it can be told which window is in front; the call above
    // binds it to this symbol.
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, view->holder);
    drawercontroller_reference(view->drawer);
    handle_messages(30);
    _patcherview* const page = view->frame->getSidebarPage();
    ASSERT_NE(page, nullptr);
    const auto title = [page] { return object_attr_getsym(page->patcher, "title"_sym)->name; };
    EXPECT_STREQ(title(), "metro reference");

    // Boxes that are selected in passing, while something is dragged, don't count.
    index.describe("box", "delay", R"({"digest": "A bang that comes later"})");
    atom_setobj(&box, new_box(p, "newobj", R"({"text": "delay 300"})"));
    // Until the drag ends the page holds still. The notice of its end makes the page catch up with
    // what is selected then, without a new change of selection.
    object_notify(view, "startdrag"_sym, nullptr);
    object_attr_setvalueof(view, "selectedboxes"_sym, 1, &box);
    EXPECT_STREQ(title(), "metro reference");
    object_notify(view, "enddrag"_sym, nullptr);
    EXPECT_STREQ(title(), "delay reference");

    // It answers for all commands while it has the keys, and closes by its own.
    for (const char* const command : {"refbar_help", "refbar_back", "undo"}) {
        // Starts at 0 on each round, so the 1 must come from the page. The command undo is in the
        // list because it is none of the page's own.
        long answers = 0;
        object_method(page->owner, "updatecommand"_sym, gensym(command), &answers);
        EXPECT_EQ(answers, 1) << command;
    }
    object_handlecommand(page->owner, "closesidebar"_sym, 0, nullptr, nullptr);
    handle_messages(30);
    EXPECT_EQ(view->frame->getSidebarPage(), nullptr);
}

TEST_F(Reference, ListsTheOperatorsOfACodeGenerator) {
    if (!runs_on_display())
        return;
    _dictionary* const operators = parse(
        R"({"Math": {"+": {"digest": "Adds"}, "OBJARG_NAME": {}, "-": {"digest": "TEXT HERE"}},
                  "Empty": {}})");
    "dsp.fexo"_sym->thing = operators;
    // The namespace of the owner decides what an empty name shows: here the categories of the
    // operators bound to dsp.fexo, Math and Empty, in place of a class's sections.
    _patcherview* const owner = show(new_patcher(R"({"classnamespace": "dsp.fexo"})"));
    void* const page = object_new("nobox"_sym, "refbarwindow"_sym, ""_sym, nullptr, 0L, owner);
    ASSERT_NE(page, nullptr);
    ASSERT_NE(refbar_of(page), nullptr);
    EXPECT_EQ(listed(refbar_of(page)), "Math Empty");
    object_method(page, "performsearch"_sym, "Adds");
    let_run();

    FileIndex index;
    index.describe("dsp.fexo", "+", R"({"digest": "Adds"})");
    follow(page, "object +");
    EXPECT_NE(listed(refbar_of(page)), "Math Empty");
    atom operators_word;
    atom_setsym(&operators_word, "operators"_sym);
    object_method_typed(page, "linkshowoperators"_sym, 1, &operators_word, nullptr);
    EXPECT_EQ(listed(refbar_of(page)), "Math Empty");
    object_free(page);
    object_free(operators);
}

TEST_F(Reference, KnowsUnderWhichNamesObjectsAreDocumented) {
    // These entries differ in whether the reference follows them: quick is documented under its
    // third name, slow, while vbl.qt.grab and rz.ramp~ keep their own. A name without an entry,
    // such as unheardof, comes back unchanged.
    nametab_add("quick"_sym, "quick"_sym, "slow"_sym, nullptr);
    nametab_add("vbl.qt.grab"_sym, "vbl.grab"_sym, "vbl.grab"_sym, nullptr);
    nametab_add("rz.ramp~"_sym, "rz.wrapper~"_sym, "ramp~"_sym, nullptr);
    const struct {
        const char *name, *documented;
    } cases[] = {
        {"quick", "slow"},        {"vbl.qt.grab", "vbl.qt.grab"},
        {"jpatcher", "patcher"},  {"unheardof", "unheardof"},
        {"rz.ramp~", "rz.ramp~"}, {"rz.unheardof", "rz.unheardof"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(object_refpage_objname2objname(gensym(c.name))->name, c.documented);
}

TEST_F(Reference, LeavesOutMessagesThatNobodyDocuments) {
    void* const method = method_object_new((::method)gensym, "ping", 0);
    EXPECT_EQ(object_refpage_method_is_undocumented(nullptr, method, 0), 0);
    // The same method object is changed step by step, so the order matters: first a plain method,
    // then a wrapper, then a wrapper that is obsolete as well. The flag brings back wrappers only;
    // the obsolete method stays left out even with it.
    object_addattr_parse(method, "rzwrappermethod", "long"_sym, 0, "1");
    EXPECT_EQ(object_refpage_method_is_undocumented(nullptr, method, 0), 1);
    EXPECT_EQ(object_refpage_method_is_undocumented(nullptr, method, REFPAGE_WITH_WRAPPERS), 0);
    object_addattr_parse(method, "obsolete", "long"_sym, 0, "1");
    EXPECT_EQ(object_refpage_method_is_undocumented(nullptr, method, REFPAGE_WITH_WRAPPERS), 1);
    method_object_free(method);
}

TEST_F(Reference, FollowsItsLinks) {
    if (!runs_on_display())
        return;
    FileIndex index;
    index.describe("box", "metro", metro);
    index.describe("box", "delay", R"({"digest": "A bang that comes later"})");
    _patcherview* const owner = show(new_patcher());
    void* const page = object_new("nobox"_sym, "refbarwindow"_sym, "metro"_sym, nullptr, 0L, owner);
    ASSERT_NE(page, nullptr);
    // The cases build on each other, as a link to nowhere keeps the title before it: the last
    // expects metro since the fourth led there. A display word replaces the name in the title, so
    // delay appears as later, and the order of the word pairs doesn't matter.
    const struct {
        const char *link, *title;
    } cases[] = {
        {"object delay", "delay reference"},
        {"object metro", "metro reference"},
        {"link type refpage name delay display later", "later reference"},
        {"link name metro type refpage", "metro reference"},
        {"link type refpage", "metro reference"}, // to nowhere
    };
    for (const auto& c : cases) {
        follow(page, c.link);
        EXPECT_STREQ(object_attr_getsym(patcher_of(page), "title"_sym)->name, c.title) << c.link;
    }

    // Other documents are files, which the program opens.
    const TestFolder files;
    for (const char* const each : {"first.zubtut.xml", "first.zubvig.xml", "first.txt"})
        files.write(each, "<document/>");
    const t_pathid before = path_getdefault();
    path_setdefault(files.id(), 0);
    receiver* const program = receiver_new("program");
    // A receiver takes the place of the program and writes down what it is sent, so nothing is
    // opened. What it heard so far is thrown away before the links are followed.
    void* const own = std::exchange("zub"_sym->thing, &program->ob);
    ::heard();
    // The type decides the ending: first becomes first.zubtut.xml as a tutorial and
    // first.zubvig.xml as a vignette, while for a page the name is taken as written. An empty file
    // name here means that nothing may be sent: the file doesn't exist, the name is empty, or type
    // or name isn't given.
    for (const auto& [link, file] : {std::pair("type tutorial name first", "first.zubtut.xml"),
                                     {"type vignette name first display x", "first.zubvig.xml"},
                                     {"name first.txt type page", "first.txt"},
                                     {"type tutorial name second", ""},
                                     {"type tutorial name \"\"", ""},
                                     {"name first.txt", ""},
                                     {"type page", ""}}) {
        follow(page, (std::string("link ") + link).c_str());
        const std::string told = ::heard();
        EXPECT_TRUE(*file ? told.starts_with("program: showdoc ") &&
                                told.ends_with(std::string("/") + file)
                          : told.empty())
            << link << ": " << told;
    }
    "zub"_sym->thing = own;
    object_free(program);
    path_setdefault(before, 0);

    // From an entry back to the object.
    atom entry[2];
    atom_setsym(entry, "attributes"_sym);
    atom_setsym(entry + 1, "interval"_sym);
    object_attr_setvalueof(refbar_of(page), "selecteditem"_sym, 2, entry);
    EXPECT_NE(text_of(page, "markup").find("In ms."), std::string::npos);
    atom_setsym(entry, "object"_sym);
    // Only one atom is passed, so interval in the second plays no part. The exact comparison below
    // shows that the object's text has replaced that of the entry.
    object_method_typed(page, "linkshowdescription"_sym, 1, entry, nullptr);
    EXPECT_EQ(text_of(page, "markup"), "One after the other.");
    object_free(page);
}

// One box at a time, once the page is seen; of a patcher in a box, its help.
TEST_F(Reference, FollowsWhatIsSelected) {
    if (!runs_on_display())
        return;
    FileIndex index;
    index.describe("box", "metro", metro);
    // Both patcher and jpatcher are described, so the title tells under which of the two names a
    // patcher in a box is looked up: it is patcher.
    for (const char* const name : {"delay", "patcher", "jpatcher", "pack", "comment", "mine"})
        index.describe("box", name, std::string(R"({"digest": "About )") + name + "\"}");
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 700, 400]})");
    _jbox* const boxes[] = {
        new_box(p, "newobj", R"({"text": "metro 500"})"),
        new_box(p, "newobj", R"({"text": "p inner", "patcher": {"boxes": []}})"),
        new_box(p, "newobj", R"({"text": "delay 300"})"),
        new_box(p, "comment", R"({"text": "some words"})"),
        new_box(p, "newobj", R"({"text": "nothing of that name"})"),
        new_box(p, "newobj", R"({"text": "pack"})"),
    };
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    m_obj_init(); // the program, which knows the window in front
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, view->holder);
    drawercontroller_reference(view->drawer);
    handle_messages(30);
    const _patcherview* const page = view->frame->getSidebarPage();
    ASSERT_NE(page, nullptr);
    std::string all;
    // Selects the given boxes at once and adds a line with their numbers, which are positions in
    // the array above, and the title afterwards. For an empty choice the count is 0, which clears
    // the selection.
    const auto choose = [&](const std::vector<size_t>& chosen) {
        std::vector<atom> atoms;
        for (const size_t i : chosen) {
            atom_setobj(&atoms.emplace_back(), boxes[i]);
            all += std::to_string(i);
        }
        object_attr_setvalueof(view, "selectedboxes"_sym, (long)atoms.size(), atoms.data());
        all += std::string(": ") + object_attr_getsym(page->patcher, "title"_sym)->name + "\n";
    };
    // The order matters, as a choice that changes nothing keeps the title before it: 02 keeps
    // patcher, the empty one keeps delay, 4 keeps comment and 53 keeps pack.
    for (const std::vector<size_t>& chosen :
         std::vector<std::vector<size_t>>{{0}, {1}, {0, 2}, {2}, {}, {3}, {4}, {5}, {5, 3}, {3}})
        choose(chosen);
    // While hidden the page ignores the change, so the line for 0 still reads comment. Becoming
    // visible makes it read the selection, which gives metro.
    object_attr_setchar((void*)page, "visible"_sym, 0);
    choose({0});
    object_attr_setchar((void*)page, "visible"_sym, 1);
    all += std::string("seen again: ") + object_attr_getsym(page->patcher, "title"_sym)->name;
    EXPECT_EQ(all, R"(0: metro reference
1: patcher reference
02: patcher reference
2: delay reference
: delay reference
3: comment reference
4: comment reference
5: pack reference
53: pack reference
3: comment reference
0: comment reference
seen again: metro reference)");
}

// Made without a view, it needs no sidebar.
TEST_F(Reference, HasAWindowWhereNoSidebarIs) {
    if (!runs_on_display())
        return;
    FileIndex index;
    index.describe("box", "metro", metro);
    index.describe("box", "delay", R"({"digest": "A bang that comes later"})");
    void* const page =
        object_new("nobox"_sym, "refbarwindow"_sym, "metro"_sym, nullptr, 0L, nullptr);
    ASSERT_NE(page, nullptr);
    handle_messages();
    EXPECT_NE(window_named("metro reference"), nullptr);
    follow(page, "object delay");
    handle_messages();
    EXPECT_NE(window_named("delay reference"), nullptr);
    EXPECT_EQ(listed(refbar_of(page)),
              "inlets outlets objargs methods attributes examples seealsos tags constructors");
    atom result;
    for (const char* const command : {"closesidebar", "titleenabler", "sidebarsearchbarenabler"}) {
        // Preset to 7, so a command that writes no answer is noticed.
        atom_setlong(&result, 7);
        object_method_typed(page, gensym(command), 0, nullptr, &result);
        EXPECT_EQ(atom_getlong(&result), 1) << command;
    }
    bool there = true;
    // The page isn't freed directly below: it must go with its patcher. The listener waits for its
    // notice of free, since the pointer can't be asked afterwards.
    Listener listener([&](symbol* message, void*, void*) { there &= message != "free"_sym; });
    listener.attach(page);
    object_free(patcher_of(page)); // and it with its window
    let_run();
    EXPECT_FALSE(there);
    EXPECT_EQ(window_named("reference"), nullptr);
}

// The page, its list and the text below, wherever one goes.
TEST_F(Reference, LooksAsStored) {
    if (!runs_on_display())
        return;
    load_externals();
    FileIndex index;
    index.describe("box", "metro", metro);
    index.describe("box", "delay", R"({"digest": "A bang that comes later"})");
    _patcherview* const owner = show(new_patcher());
    void* const page = object_new("nobox"_sym, "refbarwindow"_sym, "metro"_sym, nullptr, 0L, owner);
    ASSERT_NE(page, nullptr);
    WindowStory story;
    // Each step lets pending work run before it writes down the page, or the text would depend on
    // timing. The added line holds the sections of the list and the commands that are enabled.
    const auto tell = [&](const std::string& step) {
        let_run();
        story.tell(step);
        story.text += "    lists " + listed(refbar_of(page)) + ", can";
        for (const char* const each :
             {"refbar_help", "refbar_ref", "refbar_back", "refbar_fwd", "closesidebar",
              "sidebarsearchbarenabler", "titleenabler", "undo"})
            story.text += object_commandenabled(page, gensym(each)) ? std::string(" ") + each : "";
        story.text += "\n";
    };
    tell("metro");
    // Besides three entries that exist there is one for an object that metro doesn't list and one
    // made of two empty symbols, to show what the page does with a selection that leads nowhere.
    for (const auto& [kind, name] : {std::pair("attributes", "interval"),
                                     {"inlets", "0"},
                                     {"seealsos", "delay"},
                                     {"seealsos", "nothing"},
                                     {"", ""}}) {
        atom entry[2];
        atom_setsym(entry, gensym(kind));
        atom_setsym(entry + 1, gensym(name));
        object_attr_setvalueof(refbar_of(page), "selecteditem"_sym, 2, entry);
        tell(std::string("select ") + kind + " " + name);
    }
    for (const char* const link :
         {"object delay", "object unheardof", "link type refpage name metro"}) {
        follow(page, link);
        tell(std::string("follow ") + link);
    }
    // These walk the history that the links above have left, so moving a step changes the stored
    // text of those after it.
    for (const char* const command : {"refbar_back", "refbar_back", "refbar_fwd"}) {
        atom result;
        object_method_typed(page, gensym(command), 0, nullptr, &result);
        tell(command);
    }
    for (const char* const typed : {"bang", "time", "", "zz"}) {
        object_method(page, "performsearch"_sym, typed);
        tell(std::string("search ") + typed);
    }
    object_attr_setchar(page, "showdetails"_sym, 0);
    const _rect place{0, 0, 300, 500};
    patcherview_set_rect(object_attr_getobj(page, "view"_sym), &place);
    tell("without the text");
    object_free(page);
    expect_stored("tests/browser/reference/page.txt", story.text);
}

// Every entry of its list, clicked and clicked twice.
TEST_F(Reference, LeadsWhereItsEntriesSay) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE",
           (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (!runs_on_display())
        return;
    load_externals();
    ListStory story;
    FileIndex index;
    // The entries cover text that is incomplete or competes with other text: a description beside
    // a description_xml, an empty description_xml, TEXT HERE with a space or an underscore, a
    // displayed name that differs from the real one, and a kind of related page that is a number
    // instead of a dictionary.
    index.describe("box", "metro", R"({"digest": "Bangs again", "description": "Left out",
        "description_xml": "<description>Beat &lt;after&gt; beat.</description>",
        "inlets": {"0": {"digest": "TEXT HERE", "description": "The left one"},
            "1": {"digest": "Interval"}},
        "outlets": {"0": {"digest": "TEXT_HERE", "displayname": "a bang",
            "description_xml": "<description></description>", "description": "At each beat"}},
        "objargs": {"OBJARG_NAME": {"digest": "none"}, "time": {"digest": "Start",
            "description_xml": "<description></description> "}},
        "methods": {"stop": {}},
        "seealsos": {"object": {"waits": {"displayname": "delay"}, "pack": {"digest": "A list"}},
            "tutorial": {"counting up": {"digest": "Count up"}}, "topic": {"beats": {}},
            "vignette": {"time": {"displayname": "All <About> Time"}}, "none": 5}})");
    // The entry waits is displayed as delay, and both names have a page, so the title shows
    // whether a click follows the name or what is displayed.
    for (const char* const name : {"delay", "waits"})
        index.describe("box", name, R"({"digest": "A bang that comes later"})");
    index.describe("dsp.fexo", "+", R"({"digest": "Adds", "inlets": {"0": {"digest": "What"}},
        "seealsos": {"object": {"-": {"digest": "Less"}}, "vignette": {"sums": {}}}})");
    index.describe("dsp.fexo", "-", R"({"digest": "Takes away"})");
    _dictionary* const operators =
        parse(R"({"Math": {"+": {"digest": "Adds"}, "-": {"digest": "TEXT HERE"}},
                  "Nothing": {}, "Time": {"wait": {"displayname": "later"}}})");
    "dsp.fexo"_sym->thing = operators;

    receiver* const program = receiver_new("program");
    // The same steps run twice: in box for the page of metro, in dsp.fexo with an empty name for
    // the list of operators. The first letter of the name is enough to tell the rounds apart.
    for (const char* const space : {"box", "dsp.fexo"}) {
        _patcherview* const owner =
            show(new_patcher((std::string(R"({"classnamespace": ")") + space + "\"}").c_str()));
        void* const page = object_new("nobox"_sym, "refbarwindow"_sym,
                                      gensym(*space == 'b' ? "metro" : ""), nullptr, 0L, owner);
        ASSERT_NE(page, nullptr);
        auto* const view = (_patcherview*)object_attr_getobj(page, "view"_sym);
        void* const own = std::exchange("zub"_sym->thing, &program->ob);
        ListWindow window(*view->canvas, 310, 620);
        const auto size = [&](double height) {
            const _rect place{0, 0, 310, height};
            patcherview_set_rect(view, &place);
        };
        const auto tell = [&](const std::string& step) {
            // Pending work runs first, so that a message it sends is counted with the step that
            // caused it.
            let_run();
            story.tell(step, view);
            for (const std::string& lines : {::heard(), posted()})
                story.text += lines.empty() ? "" : "told " + lines + "\n";
        };
        const auto click_all = [&] {
            // There is no fixed end, since a click may lead to another page with another list. The
            // list is therefore looked up anew for each row, and the walk ends when it is gone or
            // has no such row. The row number goes on counting even when the list has changed.
            for (int row = 0;; ++row) {
                auto* const list = find_within<HierarchicalListBox>(*view->canvas);
                if (!list || row >= list->getNumRows())
                    break;
                void* section = nullptr;
                int item = 0;
                bool header = false;
                list->rowToSectionAndRow(row, &section, item, header);
                if (header) // which a second click would close
                    continue;
                // The middle of the row is given in the list's coordinates and has to be turned
                // into those of the window, where the clicks land.
                const juce::Point<int> place =
                    window.window.getLocalPoint(list, list->getRowPosition(row, true).getCentre());
                window.click(place.x, place.y);
                tell("click row " + std::to_string(row));
                window.double_click(place.x, place.y);
                tell("and twice");
            }
        };
        size(620);
        ::heard();
        posted();
        tell(space);
        click_all();
        window.double_click(100, 50);
        tell("close the first section");
        follow(page, *space == 'b' ? "object delay" : "object +");
        tell("follow a link");
        juce::Point<int> place;
        // If the page that the link led to has this button, it is clicked; otherwise its entries
        // are clicked in turn. The place found is in screen coordinates, which the null source in
        // getLocalPoint stands for.
        if (juce::Component* const around = find_text("Clue Window", place)) {
            click(*around, around->getLocalPoint(nullptr, place));
            tell("click its button");
        } else {
            click_all();
        }
        atom result;
        object_method_typed(page, "refbar_back"_sym, 0, nullptr, &result);
        tell("back");
        size(250);
        tell("in less room");
        // One list serves both rounds, so each also asks for categories of the other: Time and
        // Math belong to the operators, seealsos and inlets to a class, unheardof to neither.
        for (const char* const category : {"seealsos", "Time", "unheardof", "inlets", "Math"}) {
            object_method(refbar_of(page), "scrolltocategory"_sym, gensym(category));
            tell(std::string("scroll to ") + category);
        }
        for (const char* const typed : {"Inter", "later", "zz", ""}) {
            object_method(page, "performsearch"_sym, typed);
            tell(std::string("search ") + typed);
        }
        "zub"_sym->thing = own;
        // The canvas belongs to the view of the page, so it is taken out of the test's window
        // before the page is freed.
        window.window.removeChildComponent(view->canvas);
        object_free(page);
    }
    object_free(program);
    object_free(operators);
    expect_stored("tests/browser/reference/entriesclicked.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
