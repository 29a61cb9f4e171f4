// Lists of texts and files to choose from.
#include "browser/windows/lists/chooser.h"
#include "files/userfolders/productfolder.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "patcher/saving/patcherfile.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/tables/jdataview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/jdrag.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <optional>
#include <thread>

namespace {

// These tests drive a chooser box by messages, attributes, clicks and undo, and compare what it
// lists with what it sends. The method open makes the box and puts a named receiver on five of its
// outlets; answer sends a message and returns in one line what came out. Much of what the box does
// waits for the queue, so after clicks and messages a test calls settle before it looks at the
// table. The later tests add folders, a file index and small player classes that write down what
// they are told.
class Chooser : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        patcher = new_patcher();
    }
    // The window goes before the view that it shows, and the receivers only after the base class
    // has cleaned up. They are null in a test that never called open. What they still heard is
    // thrown away, so that it doesn't reach the next test.
    void TearDown() override {
        window.reset();
        ViewTest::TearDown();
        for (receiver* each : {items, indices, twiceitems, twiceindices, dump})
            if (each)
                object_free(each);
        ::heard();
    }

    // The text is put into the middle of a JSON object, right after the rectangle, so it has to
    // begin with a comma unless it is empty.
    void open(const char* more = "") {
        box = (_chooser*)new_box(
            patcher, "chooser",
            (R"({"patching_rect": [0, 0, 200, 100])" + std::string(more) + "}").c_str());
        // What comes out of the outlet is heard under this name, as in "item: foo bar".
        const auto listen = [](outlet* from, const char* name) {
            receiver* const made = receiver_new(name);
            outlet_add(from, made);
            return made;
        };
        items = listen(box->item, "item");
        indices = listen(box->index, "index");
        twiceitems = listen(box->doubleitem, "item twice");
        twiceindices = listen(box->doubleindex, "index twice");
        dump = listen(box->dump, "dump");
    }
    void show_window() {
        view = show(patcher, 240, 140);
        window.emplace(view);
        // The box ends at 200 by 100, so here the mouse is beside it and no row lies under it.
        window->move({230, 130});
        settle();
    }
    // Lets the queue and the windows take turns. One may give work to the other, so a single round
    // need not be enough.
    static void settle() {
        for (int i = 0; i < 3; ++i) {
            sched_dequeue();
            handle_messages(10);
        }
    }
    // What it sends when it gets the message, in one line.
    std::string answer(const char* message) {
        ::heard();
        // What was heard earlier is dropped just before, so the answer holds nothing but the
        // output of this message.
        send_text(box, 0, message);
        return told();
    }
    // Takes what was heard, with commas for line ends, so that the output of several outlets fits
    // in one string: "item: A,index: int 0".
    static std::string told() {
        std::string text = ::heard();
        std::replace(text.begin(), text.end(), '\n', ',');
        return text;
    }
    // Asks for one text after the other until there is no more. They are joined by a bar because
    // the texts themselves hold blanks.
    std::string listed() {
        std::string all, text;
        for (long i = 0; chooser_gettext(box, i, text); ++i)
            all += (i ? "|" : "") + text;
        return all;
    }

    _jpatcher* patcher = nullptr;
    _chooser* box = nullptr;
    _patcherview* view = nullptr;
    std::optional<OffscreenWindow> window;
    receiver *items = nullptr, *indices = nullptr, *twiceitems = nullptr, *twiceindices = nullptr,
             *dump = nullptr;
};

} // namespace

TEST_F(Chooser, IsFilledAndAskedByMessages) {
    open();
    // An empty list is told as this one symbol, and can be set by it too.
    EXPECT_EQ(describe(box, "items"), "s<empty>");
    EXPECT_EQ(answer("bang"), "");
    // One box goes through all the cases, so each starts with the list and the selection left by
    // those before it. A text is chosen only if it is whole: "foo" finds nothing. A number is cut
    // to an index, 2.7 to 2, and one outside the list does nothing. To insert at 99 appends, and
    // at -5 puts the text first. After "next" has reached 3, "setprev" goes silently to 2, so that
    // "prev" sends number 1.
    const struct {
        const char *message, *list, *sent;
    } cases[] = {
        {"append foo bar", "foo bar", ""},
        {"bang", "foo bar", "item: foo bar,index: int 0"},
        {"foo", "foo bar", ""},
        {"foo bar", "foo bar", "item: foo bar,index: int 0"},
        {"append 0.5 2.", "foo bar|0.5 2.", ""},
        {"insert 0 A", "A|foo bar|0.5 2.", ""},
        {"insert 1", "A|foo bar|0.5 2.", ""},
        {"insert 99 c", "A|foo bar|0.5 2.|c", ""},
        {"2.7", "A|foo bar|0.5 2.|c", "item: 0.5 2.,index: int 2"},
        {"next", "A|foo bar|0.5 2.|c", "item: c,index: int 3"},
        {"next", "A|foo bar|0.5 2.|c", ""},
        {"setprev", "A|foo bar|0.5 2.|c", ""},
        {"prev", "A|foo bar|0.5 2.|c", "item: foo bar,index: int 1"},
        {"set 0", "A|foo bar|0.5 2.|c", ""},
        {"bang", "A|foo bar|0.5 2.|c", "item: A,index: int 0"},
        {"4", "A|foo bar|0.5 2.|c", ""},
        {"-1", "A|foo bar|0.5 2.|c", ""},
        {"delete 0 1 7", "0.5 2.|c", ""},
        {"append B", "0.5 2.|c|B", ""},
        {"sort 1", "0.5 2.|B|c", ""},
        {"sort 0", "c|B|0.5 2.", ""},
        {"count", "c|B|0.5 2.", "dump: count 3"},
        {"set 2", "c|B|0.5 2.", ""},
        {"delete 2", "c|B", ""}, // what was chosen
        {"bang", "c|B", "item: B,index: int 1"},
        {"next", "c|B", ""},
        {"prev", "c|B", "item: c,index: int 0"},
        {"clear", "", ""},
        {"append b", "b", ""},
        {"insert -5 a", "a|b", ""},
        {"append B", "a|b|B", ""},
        {"sort 1", "a|b|B", ""}, // equal ones keep their order
        {"sort -1", "b|B|a", ""},
        {"delete", "b|B|a", ""},
        {"clear", "", ""},
    };
    // Sorting ignores case, upwards with 1 and downwards with 0 or -1. Downwards, too, equal ones
    // keep their order: "a|b|B" becomes "b|B|a". When the chosen last row is deleted, the one
    // before it is chosen, which is why the next "bang" sends B with index 1.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        EXPECT_EQ(answer(c.message), c.sent);
        EXPECT_EQ(listed(), c.list);
    }
    chooser_settexts(box, {"low tide", "high tide"});
    atom value = long_atom(1); // as a preset brings it back
    // Unlike "set", this both chooses the row and sends it.
    object_method(box, "setvalueof"_sym, 1L, &value);
    EXPECT_EQ(told(), "item: high tide,index: int 1");
}

TEST_F(Chooser, KeepsItsItemsInFilesAndDictionaries) {
    // A comma of its own parts the items, and the atoms between two commas become one text: "a"
    // and 1 make "a 1".
    open(R"(, "items": ["a", 1, ",", "b c"])");
    EXPECT_EQ(listed(), "a 1|b c");
    // Read back, the texts are split into atoms again. The symbol "b c" thus returns as two,
    // though its text is the same.
    EXPECT_EQ(describe(box, "items"), "sa l1 , sb sc");
    symbol* name = "chooser items"_sym;
    // In a dictionary no comma is needed, as each element of the array is an item. "x y" and 2 are
    // two of them, where the attribute would make one.
    _dictionary* const d = dictobj_register(parse(R"({"items": ["x y", 2]})"), &name);
    atom a;
    atom_setsym(&a, name);
    object_method_typed(box, "dictionary"_sym, 1, &a, nullptr);
    EXPECT_EQ(listed(), "x y|2");
    object_free(d);
    // The name now leads to no dictionary, and the list stays as it was.
    object_method_typed(box, "dictionary"_sym, 1, &a, nullptr);
    EXPECT_EQ(listed(), "x y|2");
    atom_setsym(&a, "<empty>"_sym);
    object_attr_setvalueof(box, "items"_sym, 1, &a);
    EXPECT_EQ(listed(), "");

    // Each comes back as it was, also when the text could be read as something else.
    const std::vector<std::string> texts = {"Verse, Chorus", "two  blanks", "01.50", "\"so\" 3"};
    chooser_settexts(box, texts);
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(box, "items"_sym, &count, &atoms);
    // Emptied in between, so that what is listed at the end can come only from the atoms.
    chooser_settexts(box, {});
    object_attr_setvalueof(box, "items"_sym, count, atoms);
    sysmem_freeptr(atoms);
    EXPECT_EQ(listed(), "Verse, Chorus|two  blanks|01.50|\"so\" 3");
}

TEST_F(Chooser, KeepsItsItemsWithoutAFolder) {
    // With a folder that can't be found, the items saved with the box are kept instead of being
    // replaced by an empty list.
    open(R"(, "items": ["one", ",", "two"], "autopopulate": 1, "prefix": "/not/mounted")");
    EXPECT_EQ(listed(), "one|two");
}

TEST_F(Chooser, KeepsItsSelectionWhenItIsMadeAnew) {
    open(R"(, "items": ["one", ",", "two"])");
    answer("set 1");
    void* const controller = jpatcher_get_controller(patcher);
    // Undo makes another box, and the old pointer is no longer good. The new one is therefore
    // looked up in the patcher.
    const auto selected = [this] {
        return ((_chooser*)jpatcher_get_firstobject(patcher))->selected.load();
    };
    atom chosen;
    atom_setobj(&chosen, box);
    jpatchercontroller_removeobjects(controller, 1, &chosen);
    ASSERT_EQ(jpatcher_get_count(patcher), 0);
    jpatchercontroller_undo(controller);
    ASSERT_EQ(jpatcher_get_count(patcher), 1);
    EXPECT_EQ(selected(), 1);
}

TEST_F(Chooser, GivesItemsBackThatAFolderReplaced) {
    write("sounds/kick.wav", "");
    open(R"(, "items": ["one", ",", "two"])");
    void* const controller = jpatcher_get_controller(patcher);
    atom chosen, value;
    atom_setobj(&chosen, box);
    // Goes through the controller, so that each change can be undone by itself. It sends whatever
    // the shared atom holds, which has to be set before the call.
    const auto set = [&](const char* name) {
        jpatchercontroller_setattr(controller, 1, &chosen, gensym(name), 0, 1, &value);
    };
    atom_setlong(&value, 1);
    set("autopopulate");
    // To turn this on without a folder leaves the items alone.
    EXPECT_EQ(listed(), "one|two");
    atom_setsym(&value, gensym((folder / "sounds").c_str()));
    set("prefix");
    EXPECT_EQ(listed(), "kick.wav");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(listed(), "one|two");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(listed(), "kick.wav");
    // Two steps back, past the folder and past "autopopulate". The items have to survive both.
    jpatchercontroller_undo(controller);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(listed(), "one|two");

    // Those that replaced a folder's files, too.
    object_attr_setlong(box, "autopopulate"_sym, 1);
    // Set directly this time, not through the controller, so these three changes aren't steps to
    // undo. The atom still holds the path of the folder.
    object_attr_setsym(box, "prefix"_sym, atom_getsym(&value));
    object_attr_setsym(box, "items"_sym, "mine"_sym);
    EXPECT_EQ(listed(), "mine");
    atom_setlong(&value, 1);
    set("showdotfiles");
    // The changed attribute has the folder read again, which replaces "mine". Undo must bring back
    // that text and not just the attribute.
    EXPECT_EQ(listed(), "kick.wav");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(listed(), "mine");
    jpatchercontroller_redo(controller);
    EXPECT_EQ(listed(), "kick.wav");
}

TEST_F(Chooser, CanBeTyped) {
    _jbox* const typed =
        new_box(patcher, "newobj", R"({"text": "", "patching_rect": [9, 9, 60, 22]})");
    // The object box gives way to a chooser when the text is entered. Its id is kept beforehand,
    // because the new box is found by it.
    symbol* const id = typed->id;
    object_method(typed->textfield, "settext"_sym, "chooser @items one , two");
    object_method(typed, "enter"_sym);
    auto* const made = (_chooser*)jpatcher_getboxfromid(patcher, id);
    ASSERT_NE(made, nullptr);
    ASSERT_EQ(object_classname(made), "chooser"_sym);
    EXPECT_EQ(chooser_count(made), 2);
}

TEST_F(Chooser, SendsWhatIsClicked) {
    open(R"(, "items": ["one", ",", "two", ",", "three"], "selectedclick": 1)");
    show_window();
    // The table has no header here, so 1.5 rows down is the middle of the second row, number 1.
    const auto row = (float)jdataview_getheight(box->table);
    window->click({100, row * 1.5f});
    settle();
    EXPECT_EQ(told(), "item: two,index: int 1");
    window->double_click({100, row * 2.5f});
    settle();
    // A double click sends from the plain outlets as well, and before the other two.
    EXPECT_EQ(told(), "item: three,index: int 2,item twice: three,index twice: int 2");
    // Enough time goes by for the next click to count as a single one.
    pass_time(10000);
    window->click({100, row * 2.5f});
    settle();
    EXPECT_EQ(told(), "item: three,index: int 2");

    // A selection stays while the list grows.
    send_text(box, 0, "append four");
    settle();
    EXPECT_EQ(jdataview_has_selection(box->table), 1);
    EXPECT_EQ(told(), "");

    object_attr_setlong(box, "multiselect"_sym, 1);
    // With "multiselect" the output begins with a word that tells a list, even if only one row is
    // selected.
    EXPECT_EQ(answer("1"), "item: selecteditems two,index: selectedindices 1");
    elsewhere([this] {
        for (const char* message : {"next", "next", "bang", "0"})
            send_text(box, 0, message);
    });
    EXPECT_EQ(told(), ""); // only the main thread knows what is selected
    settle();
    // The four messages are answered later but one by one and in their order: from 1 to 2, on to
    // 3, 3 again, and then 0.
    EXPECT_EQ(told(), "item: selecteditems three,index: selectedindices 2,"
                      "item: selecteditems four,index: selectedindices 3,"
                      "item: selecteditems four,index: selectedindices 3,"
                      "item: selecteditems one,index: selectedindices 0");
}

TEST_F(Chooser, ShowsWhatIsChosenInEveryView) {
    open(R"(, "items": ["one", ",", "two", ",", "three", ",", "four"])");
    // Gives the indices of the rows selected in one view. The table knows a row by its index plus
    // one, as a null pointer ends the array; hence the minus one. The array has to be freed here.
    const auto shown = [this](_patcherview* in) {
        std::string all;
        void** const rows = jdataview_getselectedrowsforview(box->table, in);
        for (void** row = rows; row && *row; ++row)
            all += std::to_string((long)*row - 1) + " ";
        if (rows)
            sysmem_freeptr(rows);
        return all;
    };
    answer("set 2");
    show_window();
    // The row was chosen before there was a view, and the new one must still show it.
    EXPECT_EQ(shown(view), "2 ");
    _patcherview* const other = show(patcher, 240, 140);
    settle();
    EXPECT_EQ(shown(other), "2 ");
    std::optional<OffscreenWindow> second(other);
    const auto row = (float)jdataview_getheight(box->table);
    // Clicked in the second window, but the first view has to follow.
    second->click({100, row * 1.5f});
    settle();
    EXPECT_EQ(told(), "item: two,index: int 1");
    EXPECT_EQ(shown(view), "1 ");

    object_attr_setlong(box, "multiselect"_sym, 1);
    // The modifiers are global in JUCE. They are set just for this click, which adds row 3 to the
    // selection instead of replacing row 1, and are cleared right after it.
    juce::ModifierKeys::currentModifiers = juce::ModifierKeys::commandModifier;
    second->click({100, row * 3.5f});
    juce::ModifierKeys::currentModifiers = {};
    settle();
    EXPECT_EQ(told(), "item: selecteditems two four,index: selectedindices 1 3");
    EXPECT_EQ(shown(view), "1 3 ");
    answer("append five"); // all of them stay selected
    settle();
    EXPECT_EQ(shown(view) + shown(other), "1 3 1 3 ");

    // Also while no window is open.
    second.reset();
    // Each window is closed before its view is freed, as it still draws from it.
    window.reset();
    object_free(other);
    object_free(view);
    settle();
    // No view is left to ask, so the box itself has to know which rows are selected.
    EXPECT_EQ(answer("bang"), "item: selecteditems two four,index: selectedindices 1 3");
    show_window();
    EXPECT_EQ(shown(view), "1 3 ");
    window.reset();
    object_free(view);
    EXPECT_EQ(answer("0"), "item: selecteditems one,index: selectedindices 0");
}

TEST_F(Chooser, MayGoWhileARowIsDragged) {
    open(R"(, "items": ["drum.wav"])");
    _jdrag* const drag = jdrag_new();
    // The first row, since rows are numbered from 1 here.
    jdrag_addsource(drag, jdataview_getrowobject(box->table, (void*)1), nullptr);
    EXPECT_STREQ(jdrag_getitemstring(drag, 0, 0, 0), "drum.wav");
    object_free(box);
    // The drag outlives the box. It must notice that its source is gone and offer nothing, instead
    // of reaching for it.
    EXPECT_EQ(jdrag_getobject(drag, 0), nullptr);
    EXPECT_EQ(jdrag_matchdragrole(drag, "file"_sym, 1), 0);
}

// A drag holds the text it began with, not a row number. Row 2 is snare.wav at first; the messages
// move it, sort it and finally remove it, and the drag still says snare.wav.
TEST_F(Chooser, DropsWhatWasDraggedWhateverStandsThereNow) {
    open(R"(, "items": ["kick.wav", ",", "snare.wav", ",", "hat.wav"])");
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, jdataview_getrowobject(box->table, (void*)2), nullptr);
    for (const char* const message : {"delete 0", "insert 0 clap.wav", "sort 1", "clear"}) {
        answer(message);
        EXPECT_STREQ(jdrag_getitemstring(drag, 0, 0, 0), "snare.wav") << message;
    }
}

TEST_F(Chooser, ShowsManyChangesAtOnce) {
    open();
    show_window();
    // Sent from another thread. The output comes at once, but the table is changed only from the
    // queue.
    elsewhere([this] {
        for (int i = 0; i < 10000; ++i)
            send_text(box, 0, ("append item " + std::to_string(i)).c_str());
        send_text(box, 0, "9999");
    });
    EXPECT_EQ(told(), "item: item 9999,index: int 9999");
    // Ten thousand texts are in the list and the table doesn't know of one yet. A single turn of
    // the queue brings them all, with the selection, instead of one update for each.
    EXPECT_EQ(jdataview_getnumrows(box->table), 0);
    sched_dequeue();
    EXPECT_EQ(jdataview_getnumrows(box->table), 10000);
    EXPECT_EQ(jdataview_has_selection(box->table), 1);
    EXPECT_FALSE(box->updating);
}

TEST_F(Chooser, TakesMessagesWhileItPaints) {
    open();
    show_window();
    std::thread other([this] {
        for (int i = 0; i < 300; ++i) {
            send_text(box, 0, ("append " + std::to_string(i)).c_str());
            // Every tenth round deletes three rows and the others move the selection, so that
            // painting meets rows that vanish. Every fiftieth clears the list.
            send_text(box, 0, i % 10 ? "next" : "delete 0 1 2");
            if (i % 50 == 49)
                send_text(box, 0, "clear");
        }
    });
    // Meanwhile this thread updates the table and paints it, which is the clash that the test
    // looks for.
    for (int i = 0; i < 30; ++i) {
        sched_dequeue();
        paint(view);
    }
    // Joined before the last settle, so that no message can come after the table was brought up to
    // date.
    other.join();
    settle();
    // The last round, 299, also clears the list, so both should be 0.
    EXPECT_EQ(jdataview_getnumrows(box->table), chooser_count(box));
}

TEST_F(Chooser, ListsFolders) {
    for (const char* name : {"songs/b.txt", "songs/abba.txt", "songs/.hidden", "songs/a/c.txt",
                             "songs/a/d/e.txt", "other/x.txt"})
        write(name, "");
    // A link back to the folder it lies in. Whoever followed it would never come to an end.
    std::filesystem::create_directory_symlink(folder / "songs", folder / "songs/a/up");
    open(R"(, "autopopulate": 1)");
    // Sets an attribute and returns what the box sent because of it. A value that begins with a
    // digit is passed as a number, any other as a symbol; an empty one is tested first and stays a
    // symbol.
    const auto set = [this](const char* name, const std::string& value) {
        ::heard();
        atom a = symbol_atom(value.c_str());
        if (!value.empty() && std::isdigit(value[0]))
            a = long_atom(std::stol(value));
        object_attr_setvalueof(box, gensym(name), 1, &a);
        return told();
    };
    // An unknown folder isn't even reported as one without files.
    EXPECT_EQ(set("prefix", "nowhere"), "");
    // The folder a counts as an entry, .hidden doesn't, and what lies deeper is left out: three in
    // all.
    EXPECT_EQ(set("prefix", (folder / "songs").string()), "dump: populate 3");
    EXPECT_EQ(listed(), "a|abba.txt|b.txt");
    // As it is at first, the whole path is sent, though the message names only what the row shows.
    EXPECT_EQ(answer("b.txt"), "item: Root:" + (folder / "songs/b.txt").string() + ",index: int 2");
    set("prefix_mode", "2");
    EXPECT_EQ(answer("b.txt"), "item: b.txt,index: int 2");
    // The link itself is listed as a/up but not entered, which makes seven.
    EXPECT_EQ(set("depth", "9"), "dump: populate 7"); // the link leads back
    EXPECT_EQ(listed(), "a|a/c.txt|a/d|a/d/e.txt|a/up|abba.txt|b.txt");
    set("prefix_mode", "0");
    EXPECT_EQ(answer("a/d/e.txt"),
              "item: Root:" + (folder / "songs/a/d/e.txt").string() + ",index: int 3");
    set("depth", "0");
    set("showdotfiles", "1");
    EXPECT_EQ(listed(), ".hidden|a|abba.txt|b.txt");
    set("filtertext", "b"); // begins with it
    // The name abba.txt holds a "b" too, but is left out here. "bb" does find it below, although
    // it doesn't begin with that.
    EXPECT_EQ(listed(), "b.txt");
    set("filtertext", "bb"); // holds it
    EXPECT_EQ(listed(), "abba.txt");
    set("filtertext", "");
    set("types", "fold");
    // This type lets only folders through.
    EXPECT_EQ(listed(), "a");
    write("songs/tune", "MThd"); // told by what is inside
    set("types", "Midi");
    // The name has no extension. The four letters with which a standard MIDI file begins are
    // enough.
    EXPECT_EQ(listed(), "tune");

    // A row that is dragged away says where its file is.
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, jdataview_getrowobject(box->table, (void*)1), nullptr);
    EXPECT_EQ(jdrag_getitemstring(drag, 0, 0, 0), "Root:" + (folder / "songs/tune").string());

    // The database knows nothing here.
    EXPECT_EQ(set("collection", "my songs"), "dump: populate 0");
    // A folder and a collection exclude each other: whichever is set empties the other.
    EXPECT_EQ(describe(box, "prefix"), "s");
    set("prefix", (folder / "other").string());
    EXPECT_EQ(describe(box, "collection"), "s");
    set("types", "");
    set("prefix_mode", "1");
    // In this mode the folder and the name are sent as two symbols.
    EXPECT_EQ(answer("x.txt"), "item: Root:" + (folder / "other").string() + " x.txt,index: int 0");
    std::filesystem::remove_all(folder / "other"); // and the next change finds none
    // Any such change reads the folder again. Now that it is gone the list becomes empty, and a
    // line is posted.
    EXPECT_EQ(set("showdotfiles", "0"), "dump: populate 0");
    EXPECT_EQ(posted(), "no folder");
    object_attr_setlong(box, "multiselect"_sym, 1);
    set("prefix_mode", "1");
    // The first line comes from turning on the multiple selection while mode 1 is set, the second
    // from asking for that mode again.
    EXPECT_EQ(posted(), "multiple selection disables prefix mode 1\n"
                        "cannot use prefix mode 1 with multiple selection");
    set("prefix", (folder / "songs").string());
    // The other two modes go together with a multiple selection. Number 1 is abba.txt, after the
    // folder a.
    for (const auto& [mode, name] :
         {std::pair("0", "Root:" + (folder / "songs/abba.txt").string()), {"2", "abba.txt"}}) {
        set("prefix_mode", mode);
        EXPECT_EQ(answer("1"), "item: selecteditems " + name + ",index: selectedindices 1");
    }
}

TEST_F(Chooser, ListsWhatTheFileIndexKnows) {
    FileIndex index;
    const auto add = [&index](const char* name, const char* type) {
        // Only an entry of the index; no such file is written. What is listed can't come from a
        // disk.
        index.add("audiofile", name, {{"_path", "~/sounds"}, {"_type", type}});
    };
    add("drum.wav", "WAVE");
    add("bass.aif", "AIFF");
    add(".hidden.wav", "WAVE");
    add("drums.wav", "WAVE");
    open(R"(, "autopopulate": 1)");
    object_attr_setsym(box, "filekind"_sym, "audiofile"_sym);
    // Four were added, but the hidden one isn't listed.
    EXPECT_EQ(told(), "dump: populate 3");
    object_attr_setsym(box, "types"_sym, "WAVE"_sym);
    EXPECT_EQ(listed(), "drum.wav|drums.wav");
    EXPECT_EQ(describe(box, "types"), "sWAVE");
    object_attr_setsym(box, "filtertext"_sym, "ums"_sym);
    EXPECT_EQ(listed(), "drums.wav");
    index.asked.clear();
    object_attr_setlong(box, "factorycontent"_sym, 1);
    // A change of one attribute should cost one question to the index, not several.
    EXPECT_EQ(index.asked.size(), 1u);
    object_attr_setsym(box, "collection"_sym, "no such"_sym);
    // To choose a collection empties the kind of file, even if there is no collection of that
    // name.
    EXPECT_EQ(describe(box, "filekind"), "s");
    EXPECT_EQ(listed(), "");

    // Otherwise "ums" would still hold back drum.wav below.
    object_attr_setsym(box, "filtertext"_sym, ps_);
    collection_initclass();
    // The folder for collections has to be there before one is added. It is deleted again at the
    // end of the test.
    ASSERT_TRUE(product_subfolder("collections"));
    _dictionary* const d = parse(R"({"collections": [
        {"name": "my drums", "type": "filelist", "contents": ["drum.wav", "bass.aif"]}]})");
    EXPECT_EQ(collection_updatefromdictionary(d), 0);
    object_free(d);
    told();
    object_attr_setsym(box, "collection"_sym, "my drums"_sym);
    EXPECT_EQ(told(), "dump: populate 1");
    EXPECT_EQ(listed(), "drum.wav"); // the other one has another type

    // What the inspector offers.
    const auto offers = [this](symbol* attribute, symbol* name) {
        object_attr_getsym(box, attribute); // shown first
        long count = 0;
        atom* atoms = nullptr;
        object_attr_attr_getvalueof(box, attribute, "enumvals"_sym, &count, &atoms);
        const bool found = std::any_of(atoms, atoms + count,
                                       [=](const atom& a) { return atom_getsym(&a) == name; });
        sysmem_freeptr(atoms);
        return found;
    };
    EXPECT_TRUE(offers("collection"_sym, "my drums"_sym));
    EXPECT_EQ(collection_renamenamed("my drums"_sym, "their drums"_sym), 0);
    // The choices follow the new name of the collection.
    EXPECT_TRUE(offers("collection"_sym, "their drums"_sym));
    filekind_add("tune"_sym, ".tune"_sym, "TUNE"_sym);
    EXPECT_TRUE(offers("filekind"_sym, "tune"_sym));
    EXPECT_TRUE(offers("filekind"_sym, ps_));
    path_deletefolder(product_folder(), "collections");
}

// What can be opened by its name alone.
TEST_F(Chooser, ListsTheSearchPathWithoutAnIndex) {
    // Both extensions belong to one kind, "hum", but have types of their own, so that kind and
    // type can be told apart.
    fileformat_add(".humming"_sym, "HUMM"_sym, 0, ps_, "hum"_sym);
    fileformat_add(".whistle"_sym, "WHIS"_sym, 0, ps_, "hum"_sym);
    for (const char* name : {"b.humming", "A.whistle", ".c.humming", "d.txt", "deep/e.humming"})
        write("searched/" + std::string(name), "");
    write("elsewhere/f.humming", "");
    // Makes the first folder the one that is searched. The file in the other folder must not turn
    // up.
    const Searched searched(id("searched"));
    open(R"(, "items": ["mine"], "autopopulate": 1)");
    object_attr_setsym(box, "filekind"_sym, "hum"_sym);
    EXPECT_EQ(told(), "dump: populate 3");
    // The kind leaves out d.txt, and the hidden file is skipped. What lies in a folder further
    // down is found as well, listed by its name alone.
    EXPECT_EQ(listed(), "A.whistle|b.humming|e.humming");
    object_attr_setsym(box, "types"_sym, "HUMM"_sym);
    EXPECT_EQ(listed(), "b.humming|e.humming");
    object_attr_setsym(box, "filtertext"_sym, "e"_sym);
    EXPECT_EQ(listed(), "e.humming");
    object_attr_setsym(box, "filtertext"_sym, ps_);

    collection_initclass();
    ASSERT_TRUE(product_subfolder("collections"));
    _dictionary* const d = parse(R"({"collections": [{"name": "tunes", "type": "filelist",
        "contents": ["e.humming", "f.humming", "d.txt", "b.humming"]}]})");
    EXPECT_EQ(collection_updatefromdictionary(d), 0);
    object_free(d);
    object_attr_setsym(box, "collection"_sym, "tunes"_sym);
    // A collection keeps its own order, with e before b. Of its four names, f.humming isn't on the
    // search path, and d.txt has another type; it appears as soon as the type is emptied.
    EXPECT_EQ(listed(), "e.humming|b.humming");
    object_attr_setsym(box, "types"_sym, ps_);
    EXPECT_EQ(listed(), "e.humming|d.txt|b.humming");
    path_deletefolder(product_folder(), "collections");
}

// --- Players

namespace {

// A player that does nothing but write down its messages. Zub's header has to be the first field,
// and the place of the second is told to the class below.
struct film {
    object header;
    void* obex;
};
// The state lies outside the objects, so all players of both classes share it. A test has to reset
// it before it starts.
std::string s_film;
long s_playing;
double s_position;

// A player is asked for its controller and answers by linking itself to whatever is bound to the
// symbol at that moment. The binding holds only during the question, which a test checks
// afterwards.
void film_controller(film* x) {
    object_method("__controller__"_sym->thing, "link"_sym, x);
}
// Writes each message as its name, its atoms and a comma: "read sone,". "toggleplay" also flips
// the state that film_state reports, so the chooser sees its own command take effect.
void film_anything(film*, symbol* selector, long count, atom* atoms) {
    s_film += std::string(selector->name) + " " + describe(count, atoms) + ",";
    if (selector == "toggleplay"_sym)
        s_playing = !s_playing;
}
void film_state(film*, long* playing, double* position, long*) {
    *playing = s_playing;
    *position = s_position;
}
zubclass* s_filmclasses[2];
// A class is made with a plain function that can't carry data along. The template gives each class
// its own, which knows its number.
template <int i> void* film_new() {
    return object_alloc(s_filmclasses[i]);
}

void make_filmclass(int i, const char* name, method make) {
    zubclass* const c = s_filmclasses[i] = class_new(name, make, nullptr, sizeof(film), nullptr, 0);
    class_obexoffset_set(c, offsetof(film, obex));
    // "anything" receives each message that has no method of its own, so the log misses only the
    // two above it.
    class_addmessages(c, {
                             {"__controller__", (method)film_controller},
                             {"getplaystate", (method)film_state},
                             {"anything", (method)film_anything, {ATYPE_GIMME}},
                         });
    class_register("box"_sym, c);
}

} // namespace

TEST_F(Chooser, PlaysThroughWhatIsConnected) {
    // Classes stay for the whole run. Whichever test of players comes first makes them, and the
    // others find them here.
    if (!s_filmclasses[0]) {
        make_filmclass(0, "vbl.movie", (method)film_new<0>);
        make_filmclass(1, "movie", (method)film_new<1>);
    }
    s_film.clear();
    s_playing = 0;
    s_position = 0;
    open(R"(, "items": ["one", ",", "two"], "preview": 1)");
    _jbox* const player =
        new_box(patcher, "newobj", R"({"text": "vbl.movie", "patching_rect": [0, 110, 90, 20]})");
    ASSERT_NE(jbox_get_object(player), nullptr);
    _jpatchline* const cord = connect(&box->box, 4, player, 0);
    // The chooser finds its player as soon as the cord is there, without a message.
    EXPECT_EQ(box->player, (object*)jbox_get_object(player));
    EXPECT_EQ("__controller__"_sym->thing, nullptr);
    show_window();
    paint(view);
    // What the player heard while it was connected and painted doesn't matter here.
    s_film.clear();
    const auto row = (float)jdataview_getheight(box->table);
    // The button lies beside the margin and is taken to be as wide as a row is high, so this is
    // its middle.
    const float button = (float)chooser_measuredmargin(box) + row / 2;
    const auto tell = [] { return std::exchange(s_film, {}); };
    window->click({button, row / 2});
    settle();
    // There is no folder, so the text itself is read. Then looping is turned off and the film
    // started.
    EXPECT_EQ(tell(), "read sone,loop l0,toggleplay ,");
    s_position = 0.3;
    pass_time(34);
    settle();
    // After this short time the chooser has asked the player for its position. The "bang" has this
    // kind of player show its next frame.
    EXPECT_NEAR(box->progress, 0.3, 1e-9);
    EXPECT_EQ(tell(), "bang ,");
    paint(view);
    window->click({button, row / 2}); // pauses
    settle();
    // Pausing only toggles; the file isn't read again.
    EXPECT_EQ(tell(), "toggleplay ,");
    window->click({button, row / 2}); // and goes on
    settle();
    tell();
    pass_time(250);
    settle();
    tell();
    // Its film may also stop and go on by itself, and is watched only while it plays.
    for (const long plays : {0, 1}) {
        const double before = s_position;
        s_playing = plays;
        // Tells the chooser to look at the state of the player anew. Stopped, the position moves
        // from 0.3 to 0.5 but the progress stays at 0.3; playing, it moves from 0.5 to 0.7 and the
        // progress follows.
        object_notify(jbox_get_object(player), "update"_sym, nullptr);
        s_position += 0.2;
        pass_time(250);
        settle();
        EXPECT_NEAR(box->progress, plays ? s_position : before, 1e-9);
    }
    tell();
    window->click({button, row * 1.5f}); // another one
    settle();
    // The old film is stopped before the new one is read and started. It is searched for within
    // the text, as frames may be asked for around it.
    EXPECT_NE(tell().find("toggleplay ,read stwo,loop l0,toggleplay ,"), std::string::npos);
    object_free(cord);
    EXPECT_EQ(box->player, nullptr);
    EXPECT_FALSE(box->playing);

    // Others show their frames themselves.
    _jbox* const other =
        new_box(patcher, "newobj", R"({"text": "movie", "patching_rect": [99, 110, 60, 20]})");
    // The shared state still says that something plays, from the player before.
    s_playing = 0;
    connect(&box->box, 4, other, 0);
    send_text(box, 0, "play 0");
    s_position = 0.6;
    pass_time(34);
    settle();
    EXPECT_NEAR(box->progress, 0.6, 1e-9);
    EXPECT_EQ(tell().find("bang"), std::string::npos);

    write("songs/one", ""); // no folder of the search path
    write("songs/live/three", "");
    object_attr_setsym(box, "prefix"_sym, gensym((folder / "songs").c_str()));
    chooser_settexts(box, {"one", "two", "live/three"});
    // What is in the folder is read by its whole path, also from a folder within it. A text
    // without a file is passed on as it stands.
    const std::pair<const char*, std::string> wanted[] = {
        {"play 0", "s" + chooser_pathname(box, "one")},
        {"play 1", "stwo,"}, // isn't there
        {"play 2", "sRoot:" + (folder / "songs/live/three").string()}};
    for (const auto& [message, file] : wanted) {
        send_text(box, 0, message);
        settle();
        const std::string told = tell();
        EXPECT_NE(told.find(file), std::string::npos) << told;
    }
    // Number 2 played last, and the new list has only one row. "stop" must not depend on the row.
    chooser_settexts(box, {"one"}); // what plays can be stopped without its row
    send_text(box, 0, "stop");
    settle();
    EXPECT_EQ(tell(), "toggleplay ,");

    connect(&box->box, 4, player, 0);
    window.reset(); // boxes fade from a window
    object_free(view);
    object_free(player);
    // Before, the cord was freed; this time the player itself goes, and the chooser must forget it
    // as well.
    EXPECT_EQ(box->player, nullptr);
}

TEST_F(Chooser, TellsOfAThousandRowsAtMost) {
    open(R"(, "multiselect": 1)");
    std::vector<std::string> texts;
    std::vector<void*> rows;
    for (long i = 0; i < 1100; ++i) {
        texts.push_back("row " + std::to_string(i));
        // Every row is selected, again by its index plus one.
        rows.push_back((void*)(i + 1));
    }
    chooser_settexts(box, texts);
    show_window();
    jdataview_selectrows(box->table, rows);
    const std::string told = answer("bang");
    // Of the 1100 rows 1024 are told. Each gives two blanks as an item and one as an index, and
    // the names of the two outlets add one each: 3074 in all.
    EXPECT_EQ(std::count(told.begin(), told.end(), ' '), 2 + 3 * 1024); // "row 7" is one with two
    EXPECT_TRUE(told.ends_with(" 1022 1023")) << told.substr(told.size() - 40);
}

// Its buttons, and the ring around that of the file which plays.
TEST_F(Chooser, ShowsWhatPlays) {
    if (!s_filmclasses[0]) {
        make_filmclass(0, "vbl.movie", (method)film_new<0>);
        make_filmclass(1, "movie", (method)film_new<1>);
    }
    s_film.clear();
    s_playing = 0;
    s_position = 0;
    ListStory story;
    open(R"(, "items": ["one", ",", "two"], "preview": 1)");
    _jbox* const player =
        new_box(patcher, "newobj", R"({"text": "vbl.movie", "patching_rect": [0, 110, 90, 20]})");
    show_window();
    // Takes down the view together with what the player heard since the last step. The log is
    // emptied here, so each message appears under the step that caused it.
    const auto tell = [&](const std::string& step) {
        settle();
        story.tell(step, view);
        story.text += "  the player hears " + std::exchange(s_film, {}) + "\n";
    };
    tell("without a player");
    _jpatchline* const cord = connect(&box->box, 4, player, 0);
    tell("with one");
    send_text(box, 0, "play 1");
    tell("the second file plays");
    for (const double position : {0.3, 1.}) {
        s_position = position;
        pass_time(34);
        tell("it is at " + std::to_string((int)(position * 100)));
    }
    send_text(box, 0, "progress 0.6");
    tell("somebody says where it is");
    send_text(box, 0, "stop");
    tell("it stops");
    // Once stopped, it must not toggle the player again, for that would start it.
    send_text(box, 0, "stop");
    tell("again");
    // There are only two rows, so this number lies outside the list.
    send_text(box, 0, "play 7");
    tell("one that isn't there");
    send_text(box, 0, "play 0");
    tell("the first file plays");
    object_free(cord);
    tell("the player is gone");
    expect_stored("tests/browser/windows/lists/playing.txt", story.text);
}

TEST_F(Chooser, KeepsItsRowsBesideTheScrollBar) {
    open();
    show_window();
    juce::Component* found = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box, &found);
    ASSERT_NE(found, nullptr);
    juce::TableListBox* list = nullptr;
    for (juce::Component* const each : found->getChildren())
        if (auto* const table = dynamic_cast<juce::TableListBox*>(each))
            list = table;
    ASSERT_NE(list, nullptr);
    // Measured while the list is empty and no scroll bar takes any room.
    const int whole = list->getVisibleContentWidth();
    // Far more rows than fit into a box that is 100 high.
    for (int i = 0; i < 50; ++i)
        send_text(box, 0, "append something");
    settle();
    EXPECT_LT(list->getVisibleContentWidth(), whole);
    // Were the header wider than what is left, the rows would reach under the bar or have to be
    // scrolled sideways.
    EXPECT_LE(list->getHeader().getTotalWidth(), list->getVisibleContentWidth());
}

TEST_F(Chooser, LooksAsStored) {
    ListStory story;
    open();
    show_window();
    story.tell("empty", view);
    for (const char* text : {"one", "two", "three", "a text that is much too long for its row"})
        send_text(box, 0, ("append " + std::string(text)).c_str());
    settle();
    story.tell("four items", view);
    const auto row = (float)jdataview_getheight(box->table);
    window->click({100, row * 1.5f});
    settle();
    story.tell("click the second one", view);
    // The attributes add up, so each picture also shows all those set before it.
    const auto set = [&](const char* name, const atom& value) {
        object_attr_setvalueof(box, gensym(name), 1, (atom*)&value);
        settle();
        story.tell("set " + std::string(name), view);
    };
    set("useselectioncolor", long_atom(1));
    set("margin", long_atom(20));
    set("headerlabel", symbol_atom("Songs"));
    set("headerheight", long_atom(24));
    set("fontsize", float_atom(18));
    set("preview", long_atom(1));
    set("headerheight", long_atom(0));
    for (int i = 0; i < 20; ++i)
        send_text(box, 0, ("append " + std::to_string(i)).c_str());
    // Four texts came before the twenty numbers, so row 12 holds "8". The list has to be scrolled
    // to show it.
    send_text(box, 0, "set 12");
    settle();
    story.tell("many more, and one of them chosen", view);
    object_attr_setlong(box, "ignoreclick"_sym, 1);
    send_text(box, 0, "clear");
    settle();
    story.tell("none", view);
    expect_stored("tests/browser/windows/lists/chooser.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
