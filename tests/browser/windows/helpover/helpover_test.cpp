// The bubble that explains an operator, and the boxes that list objects by category.
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/completion.h"
#include "patcher/boxes/objectcategories.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/windowstory.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/lists/HierarchicalListBox.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <functional>
#include <utility>

namespace {

// Each test here starts from a small file of object descriptions, written into a folder of its own
// and loaded as if it were the support folder. The helpers then talk to boxes by message alone:
// filter hands a box a predicate and a word, and categories reads back which headings are left.
// The tests ask an object box for completions, fill and click the category list, and open the
// bubble that explains an operator. The support path belongs to the whole program, so SetUp
// remembers it and TearDown puts it back.
class ObjectLists : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_theme("default.zubtheme");
        before = path_getsupportpath();
        path_setsupportpath(id("support"));
        // Three objects in two categories, and only metro has a digest. A search for a word of a
        // description can therefore find nothing but metro.
        write("support/interfaces/obj-qlookup.json", R"({
            "metro": {"category": ["Time"], "digest": "Bangs again"},
            "delay": {"category": ["Time"]}, "+": {"category": ["Math"]}})");
        // Has to come after the file is written, for the descriptions are read from it here. Zero
        // means success; otherwise the assertion ends SetUp.
        ASSERT_EQ(objdata_load(), 0);
    }
    void TearDown() override {
        path_setsupportpath(before);
        ViewTest::TearDown();
    }
    // Gives the headings in the order of the box, each followed by a blank, as in "Math Time ". A
    // box that reports none gives an empty string.
    static std::string categories(_jbox* box) {
        long count = 0;
        symbol** names = nullptr;
        object_method(box, "getcategories"_sym, &count, &names);
        std::string all;
        for (long i = 0; i < count; ++i)
            all += std::string(names[i]->name) + " ";
        // The array belongs to the caller, the symbols in it don't. It stays null if the box sets
        // nothing.
        if (names)
            sysmem_freeptr(names);
        return all;
    }
    // The predicate that the box calls for an object. An empty word lets everything through, which
    // is how a filter is taken away again. The digest is tested for null before it is searched,
    // and strstr heeds upper and lower case.
    static long passes(const char* wanted, symbol*, const char* digest, long, symbol*) {
        return !*wanted || (digest && strstr(digest, wanted));
    }
    static void filter(_jbox* box, const char* wanted) {
        // The word travels along with the function, and comes back as the first argument of
        // passes.
        object_method(box, "performfilter"_sym, passes, wanted, 0L, 0L, nullptr);
    }
    t_pathid before = 0;
};

} // namespace

// Who doesn't know the name types what it should do.
TEST_F(ObjectLists, CompleteWordsOfDescriptions) {
    // Bare classes will do, without a function to make or free an object, since only their names
    // are looked for.
    for (const char* const name : {"metro", "vst~"})
        class_register("box"_sym, class_new(name, nullptr, nullptr, sizeof(object), nullptr, 0));
    _jbox* const box = new_box(new_patcher(), "newobj", "{}");
    // Asks the box which objects fit the typed text by their description, and tells whether the
    // given name is among them. The box hands over two arrays and a table, which are freed on each
    // call.
    const auto finds = [box](const char* typed, const char* name) {
        long count = 0;
        symbol **names = nullptr, **kinds = nullptr;
        _hashtab* history = nullptr;
        object_method(box, "autocompletion_query"_sym, typed, (long)COMPLETE_DESCRIPTION, &count,
                      &names, &kinds, &history);
        // Must be known before the arrays are freed below. With a count of 0 both ends of the
        // range are the same, so nothing is found.
        const bool found = std::find(names, names + count, gensym(name)) != names + count;
        for (symbol** const each : {names, kinds})
            if (each)
                sysmem_freeptr(each);
        if (history)
            object_free(history);
        return found;
    };
    // The digest is "Bangs again". "BANG" fits the beginning of its first word, whatever the case,
    // and "again" is the whole second one.
    EXPECT_TRUE(finds("BANG", "metro"));
    EXPECT_TRUE(finds("again", "metro"));
    EXPECT_FALSE(finds("gain", "metro")); // within a word
    EXPECT_FALSE(finds("silence", "metro"));

    // From here on the descriptions are those of the repository's own file. It takes the place of
    // the small one and has to be loaded again before it counts.
    write("support/interfaces/obj-qlookup.json",
          read_file("resources/interfaces/obj-qlookup.json"));
    ASSERT_EQ(objdata_load(), 0);
    for (const char* const typed : {"reverb", "filter", "effect", "synth", "instrument", "plug-in"})
        EXPECT_TRUE(finds(typed, "vst~")) << typed;
}

TEST_F(ObjectLists, FilterObjectsByCategory) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "obc", R"({"patching_rect": [0, 0, 200, 300]})");
    ASSERT_NE(box, nullptr);
    // A new box lists nothing until it is filtered for the first time, even with a word that lets
    // all pass.
    EXPECT_EQ(categories(box), "");
    _patcherview* const view = show(p);
    filter(box, "");
    EXPECT_EQ(categories(box), "Math Time ");
    const auto count = [](_jbox* each) { return (long)object_method(each, "count"_sym); };
    // Objects are counted, not headings: + in Math, and delay and metro in Time.
    EXPECT_EQ(count(box), 3);
    // To disclose one category closes the others. Only + is left of the three.
    object_method(box, "disclosecategory"_sym, "Math"_sym);
    EXPECT_EQ(count(box), 1);
    // A category that doesn't exist changes nothing, rather than closing them all.
    object_method(box, "disclosecategory"_sym, "Nobody"_sym);
    EXPECT_EQ(count(box), 1);
    _jbox* const other = new_box(p, "obc", R"({"patching_rect": [200, 0, 200, 300]})");
    filter(other, ""); // what is closed stays so, also in another box
    EXPECT_EQ(count(other), 1);
    filter(box, "");
    EXPECT_EQ(count(box), 1);
    // With ps_ in place of a category all of them open again, and the count is back at 3.
    object_method(box, "disclosecategory"_sym, ps_);
    EXPECT_EQ(count(box), 3);
    save(paint(view), "objects.png");
    // Only the digest of metro holds the word. Math loses its one object and its heading goes too,
    // while Time stays for metro alone.
    filter(box, "again");
    EXPECT_EQ(categories(box), "Time ");
    filter(box, "silence");
    EXPECT_EQ(categories(box), "");
    // Painted once more while nothing is left to list, just to see that it can be done.
    paint(view);
}

TEST_F(ObjectLists, StayAsTheyWereLeftWhenTheFilterChanges) {
    std::string objects;
    // Builds 14 objects for each category, of which the first 12 have the digest "again". The
    // first entry opens the brace and the others begin with a comma; the closing brace is added
    // when the file is written.
    for (const char* const category : {"Math", "Time"})
        for (int i = 0; i < 14; ++i)
            objects += std::string(objects.empty() ? "{" : ", ") + "\"" + category +
                       std::to_string(i) + R"(": {"category": [")" + category +
                       (i < 12 ? R"("], "digest": "again"})" : R"("]})");
    write("support/interfaces/obj-qlookup.json", objects + "}");
    ASSERT_EQ(objdata_load(), 0);
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "obc", R"({"patching_rect": [0, 0, 200, 300]})");
    _patcherview* const view = show(p);
    filter(box, "");
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &shown);
    // The list is the first child of the box's component. The cast to a reference throws if
    // something else stands there, so a change of the layout shows at once.
    auto& list = dynamic_cast<HierarchicalListBox&>(*shown->getChildComponent(0));
    const auto rows = [&] { // of each category, with its header
        std::string all;
        for (int i = 0; i < list.getModel()->getNumSections(); ++i)
            all +=
                std::to_string(list.sectionRowCount(list.getModel()->getSectionAtIndex(i))) + " ";
        return all;
    };
    // Asked of the model at each use, so that no step holds on to a section from before a filter.
    const auto section = [&](int i) { return list.getModel()->getSectionAtIndex(i); };
    // The steps build on each other, so their order matters. A category has 14 objects and a
    // header, which makes 15 rows, or 13 when the filter leaves 12 objects. Shortened it has 11
    // rows either way, since both 14 and 12 are more than it then shows. Closed, only the header
    // is left.
    const struct {
        const char* what;
        std::function<void()> act;
        const char *all, *some; // without a filter, and with one
    } steps[] = {
        {"as it opens", [] {}, "15 15 ", "13 13 "},
        {"fewer of the first", [&] { list.toggleMoreOrLess(section(0)); }, "11 15 ", "11 13 "},
        {"the second closed", [&] { list.toggleHeaderOpen(section(1)); }, "11 1 ", "11 1 "},
        {"all of the first", [&] { list.toggleMoreOrLess(section(0)); }, "15 1 ", "13 1 "},
        {"the second open", [&] { list.toggleHeaderOpen(section(1)); }, "15 15 ", "13 13 "},
    };
    // Each state is looked at before, during and after a filter. The last look proves that
    // filtering didn't open or close anything by itself.
    for (const auto& [what, act, all, some] : steps) {
        SCOPED_TRACE(what);
        act();
        EXPECT_EQ(rows(), all);
        filter(box, "again");
        EXPECT_EQ(rows(), some);
        filter(box, "");
        EXPECT_EQ(rows(), all);
    }
}

// Whoever hears of it may close the list.
TEST_F(ObjectLists, TellWhatIsClicked) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "obc", R"({"patching_rect": [0, 0, 200, 300]})");
    _patcherview* const view = show(p, 220, 320);
    filter(box, "");
    // What is closed is shared between boxes, and the row numbers below count on every category
    // being open.
    object_method(box, "disclosecategory"_sym, ps_);
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &shown);
    const auto& list = dynamic_cast<HierarchicalListBox&>(*shown->getChildComponent(0));
    std::string heard;
    bool closes = false;
    // Writes down in one string what the box tells, in the order in which it does. For a changed
    // attribute the data is the attribute itself, and the new name is asked of the sender; for a
    // click or an action the data is a symbol.
    Listener listener([&](symbol* message, void* sender, void* data) {
        if (message == "attr_modified"_sym) {
            if ((symbol*)object_method(data, "getname"_sym) != "selectedname"_sym)
                return;
            symbol* name = nullptr;
            object_method(sender, "getname"_sym, &name);
            heard += std::string("selected ") + name->name + " ";
            if (closes)
                object_free(sender);
        } else if (message == "iconaltclicked"_sym || message == "action"_sym) {
            heard += std::string(message->name) + " " + ((symbol*)data)->name + " ";
        }
    });
    listener.attach(box);
    ListWindow window(*view->canvas, 220, 320);
    // The middle of a row in the coordinates of the window, which is where clicks are given.
    const auto place = [&](int row) {
        return window.window.getLocalPoint(&list, list.getRowPosition(row, true).getCentre());
    };
    // Returns what was heard and empties it, so that each check sees only what came since the one
    // before.
    const auto told = [&] { return std::exchange(heard, {}); };
    // With all open the rows are Math, +, Time, delay, metro. Row 1 is thus + and row 4 metro.
    const juce::Point<int> plus = place(1), last = place(4); // each below its category
    window.click(plus.x, plus.y);
    EXPECT_EQ(told(), "selected + ");
    window.click(last.x, last.y, juce::ModifierKeys::altModifier);
    EXPECT_EQ(told(), "selected metro iconaltclicked metro ");
    // Metro is selected already, so no change of the selection is told, only the action.
    window.double_click(last.x, last.y);
    EXPECT_EQ(told(), "action makeone ");
    object_attr_setsym(box, "selectedname"_sym, "+"_sym); // but the other row stays selected
    EXPECT_EQ(told(), "selected + ");
    closes = true;
    window.click(last.x, last.y, juce::ModifierKeys::altModifier);
    // The listener frees the box as soon as it hears of the selection. The message about the icon,
    // which came second before, must not follow from a box that is gone.
    EXPECT_EQ(told(), "selected metro ");
    EXPECT_EQ(jpatcher_get_firstobject(p), nullptr);
}

TEST_F(ObjectLists, ExplainAnOperatorInABubble) {
    // Without a display the test returns early and counts as passed.
    if (!runs_on_display())
        return;
    load_external("rondo.button");
    load_external("comment");
    // The help file that changes the outcome below is written into this folder, so it is made the
    // default one.
    path_setdefault(id(), 0);
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 50, 50, 20]})");
    _patcherview* const view = show(p);
    const auto explain = [&](const char* name) {
        return object_new("nobox"_sym, "helpover"_sym, view, "dsp.fexo"_sym, box, gensym(name),
                          "1 when <b>not</b> equal");
    };
    void* const bubble = explain("!=");
    ASSERT_NE(bubble, nullptr);
    EXPECT_EQ(object_classname(bubble), "helpover"_sym);
    // A bubble is made hidden and appears only with "vis".
    EXPECT_EQ((long)object_method(bubble, "isvisible"_sym), 0);
    object_method(bubble, "vis"_sym);
    EXPECT_EQ((long)object_method(bubble, "isvisible"_sym), 1);
    // Reads the first pointer after the object header of the bubble as its patcher. That depends
    // on the order of its fields: whoever puts another one first must change this line.
    save(paint((_patcherview*)jpatcher_get_firstview(((object**)((object*)bubble + 1))[0])),
         "bubble.png");
    object_free(bubble);

    // The file is named after the class and a word for the operator, here "noteq" for "!=". Once
    // it exists, the same call returns a patcher instead of a bubble.
    write("dsp.fexo-noteq.zubhelp", R"({"patcher": {"fileversion": 1, "boxes": [], "lines": []}})");
    void* const help = explain("!=");
    ASSERT_NE(help, nullptr);
    EXPECT_EQ(object_classname(help), "jpatcher"_sym);
    object_free(help);
}

TEST_F(ObjectLists, LeadFromTheBubbleToThePageOfTheOperator) {
    if (!runs_on_display())
        return;
    load_external("rondo.button");
    load_external("comment");
    FileIndex index;
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 50, 50, 20]})");
    _patcherview* const view = show(p);
    receiver* const program = receiver_new("program");
    // The receiver takes the place of whatever "zub" is bound to, so that it hears what is sent
    // there. This local hides the path of the same name in the fixture, which TearDown still uses.
    void* const before = std::exchange("zub"_sym->thing, (object*)program);
    // The module in the description decides on the page. Without a module, as in the last case, it
    // is the common one.
    const std::pair<const char*, const char*> pages[] = {
        {R"({"module": ["vbl"]})", "fexo_vurble_operators.zubvig.xml"},
        {R"({"module": ["dsp"]})", "fexo~_operators.zubvig.xml"},
        {R"({"module": ["common"]})", "fexo_common_operators.zubvig.xml"},
        {R"({"digest": "Unequal"})", "fexo_common_operators.zubvig.xml"},
    };
    // The round without a name has to be first, because the method added for the second one stays
    // with the box.
    for (const bool named : {false, true}) {
        if (named) // by its object
            object_addmethod(
                box, (method) + [](void*, char* name) { strcpy(name, "noteq"); }, "helpname",
                ATYPE_CANT, 0);
        for (const auto& [description, page] : pages) {
            // Replaces the description of the operator, and must be done before the bubble is made
            // for it.
            index.describe("dsp.fexo", "!=", description);
            void* const bubble = object_new("nobox"_sym, "helpover"_sym, view, "dsp.fexo"_sym, box,
                                            "!="_sym, "1 when <b>not</b> equal");
            ASSERT_NE(bubble, nullptr);
            ::heard();
            object_method_typed(bubble, "linkaction"_sym, 0, nullptr, nullptr);
            // The page isn't asked for at once but from the queue. Several rounds are run, since
            // one job may queue another.
            for (int i = 0; i < 5; ++i)
                sched_dequeue();
            EXPECT_EQ(::heard(),
                      std::string("program: showdoc ") + page + (named ? "  noteq" : ""));
        }
    }
    "zub"_sym->thing = (object*)before;
    // Freed only after the symbol has its former object back, so that it doesn't point to a
    // receiver that is gone.
    object_free(program);
}

TEST_F(ObjectLists, ExplainInABubbleThatLooksAsStored) {
    if (!runs_on_display())
        return;
    load_externals();
    FileIndex index;
    _jbox* const box = new_box(new_patcher(), "viewbox", R"({"patching_rect": [50, 50, 50, 20]})");
    _patcherview* const view = show((_jpatcher*)jbox_get_patcher(box));
    WindowStory story;
    story.tell("nothing");
    // A text with markup, none at all, one with characters that mean something in markup, and one
    // that needs several lines.
    for (const auto& [name, text] :
         {std::pair("!=", "1 when <b>not</b> equal"),
          {"+", ""},
          {"&", "a < b & c"},
          {"long",
           "One line after the other, until there are many of them, and the bubble has to be "
           "higher than it is for a word or two, which is what most operators need."}}) {
        void* const bubble =
            object_new("nobox"_sym, "helpover"_sym, view, "dsp.fexo"_sym, box, gensym(name), text);
        ASSERT_NE(bubble, nullptr);
        object_method(bubble, "vis"_sym);
        story.tell(name);
        object_free(bubble);
    }
    // All steps are compared with one stored text, so a new case or another order needs a new
    // stored file.
    expect_stored("tests/browser/windows/helpover/bubbles.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
