// The plug-ins that keep texts, lists and numbers, and those that send what a patcher begins with.
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/record.h"
#include "packages/dependencies.h"
#include "packages/editedfiles.h"
#include "packages/packages.h"
#include "packages/projects/messages.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "tests/externals/support/boxes.h"
#include "tests/externals/support/externals.h"
#include "tests/patcher/support/unsaved.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/coll.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/table.h"
#include "zub/typedmess.h"

#include <array>
#include <filesystem>
#include <fstream>
#include <functional>
#include <limits>
#include <random>
#include <regex>
#include <set>
#include <sstream>
#include <thread>
#include <unordered_map>
#include <utility>

// Checks the objects that hold data (coll, table, text, dict, menus, sequences) and some that send
// what they begin with or find. Boxes are made from JSON, get receivers on their outlets and are
// sent messages. sent() then takes what has arrived since the last call and posted() what was
// printed, so both are emptied before a step whose output counts. reload saves a box and makes it
// anew from that text, often after its file has changed. Later tests type into text editors and
// leave early where there is no display.
class Storage : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* name : {"coll", "folder", "loadmess", "message", "patcherargs", "table",
                                 "text", "umenu", "yaml"})
            load_external(name);
        patcher = new_patcher();
        // Drops what loading and making the patcher may have sent, so that the first answer in a
        // test is its own.
        sent();
    }

    // A line that was printed and not taken with posted() fails the test here. That is why many
    // tests call posted() and ignore what it returns.
    void TearDown() override {
        EXPECT_EQ(posted(), "");
        ViewTest::TearDown();
    }

    // The messages, parted by "; ", to an object box of that text.
    std::string answers(const std::string& text, const std::string& messages) {
        // The box goes before its answers are taken, so anything that it sent while it was freed
        // would be among them.
        _jbox* const box = object_box(text);
        send(box, messages);
        object_free(box);
        return sent();
    }

    // The text goes into the JSON as it stands. Quotes and backslashes in it must be escaped by
    // the caller already, hence the many backslashes around names of files below.
    _jbox* object_box(const std::string& text) {
        return listen(new_box(patcher, "newobj", (R"({"text": ")" + text + "\"}").c_str()));
    }

    // Each receiver is named after its outlet, which gives answers such as "1: int 1, 0: a" in the
    // order of sending. A box that is listened to twice would give each answer twice, so boxes
    // from object_box and reload need no further call.
    static _jbox* listen(_jbox* box) {
        for (long i = 0; i < jbox_numoutlets(box); ++i)
            outlet_add(jbox_getoutlet(box, i), receiver_new(std::to_string(i)));
        return box;
    }

    // Cuts at "; " and sends one part after the other. For "1; x" the first part ends at 1 and the
    // next begins at 3. There find gives npos, which the minimum turns into the length 4, and the
    // loop ends. A semicolon without a blank behind it stays in its message.
    static void send(_jbox* box, const std::string& messages) {
        for (size_t at = 0; at < messages.size();) {
            const size_t end = std::min(messages.find("; ", at), messages.size());
            send_text(box->firstin, 0, messages.substr(at, end - at));
            at = end + 2;
        }
    }

    // As a saved patcher brings it back.
    _jbox* reload(_jbox* box) {
        const bool plain = object_classname(box) == "newobj"_sym;
        const std::string name = plain ? "newobj" : object_classname(box)->name;
        _dictionary* const d = dictionary_new();
        // The box has to be written down before it is freed, and freed before the new one is made.
        // Otherwise two would share a name for a while, and the new one would find the data of the
        // old.
        jbox_appendtodictionary(box, d);
        object_free(box);
        // Goes through JSON as text and not just through the dictionary, so that what can't be
        // told apart in a file is lost here as well.
        jsonwriter* const writer = jsonwriter_new();
        object_method(writer, "writedictionary"_sym, d);
        const std::string saved = *writer->output;
        object_free(writer);
        object_free(d);
        return listen(new_box(patcher, name.c_str(), saved.c_str()));
    }

    _jpatcher* patcher = nullptr;
};

// Writes down what comes, with all digits and nothing left out.
class Catcher {
public:
    // The object on the outlet writes through a pointer into this catcher's own string. A copy
    // would leave that pointer at the first one, so copying is deleted.
    explicit Catcher(outlet* from) : from(from), x((Record*)object_alloc(class_of())) {
        x->caught = &caught;
        outlet_add(from, x);
    }
    // Leaves the outlet before it is freed, or the next message would reach a freed object. The
    // outlet must still be there, so a catcher has to end before its box does.
    ~Catcher() {
        outlet_rm(from, x);
        object_free(x);
    }
    Catcher(const Catcher&) = delete;

    // Hands over the text and leaves an empty one, so the next call gives what came after this.
    std::string take() { return std::exchange(caught, {}); }

    // Expected texts are made with this function too, so both sides of a comparison are written
    // alike. Seventeen digits are enough to tell any two doubles apart. The longest of them, with
    // sign, exponent and the blank before it, fits into the 32 characters. Atoms of other types
    // use describe instead.
    static std::string written(symbol* selector, long argc, const atom* argv) {
        std::string text = "<" + std::string(selector->name) + ">";
        for (long i = 0; i < argc; ++i) {
            char number[32];
            snprintf(number, sizeof number, " %.17g", argv[i].value.as_float);
            text += argv[i].type == ATYPE_FLOAT ? number : " " + describe(1, argv + i);
        }
        return text;
    }

private:
    struct Record {
        object ob;
        std::string* caught;
    };
    // Registered for "anything" and for "list" alike. The selector stands first in the text, so a
    // list and a message with the same atoms still differ.
    static void hear(Record* x, symbol* selector, long argc, atom* argv) {
        *x->caught += written(selector, argc, argv);
    }
    static zubclass* class_of() {
        // The class is made at the first catcher and kept, however many follow: its name is
        // registered once in the whole run.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("catcher", nullptr, nullptr, sizeof(Record), nullptr, 0);
            class_addmethod(made, (method)hear, "anything", ATYPE_GIMME, 0);
            class_addmethod(made, (method)hear, "list", ATYPE_GIMME, 0);
            class_register("nobox"_sym, made);
            return made;
        }();
        return c;
    }

    outlet* const from;
    Record* const x;
    std::string caught;
};

TEST_F(Storage, KeepsEveryKindOfValue) {
    const auto infinite = std::numeric_limits<double>::infinity();
    // The ends of the integers, doubles with very small and large exponents, and infinities: a
    // detour through a shorter text or through a double would change them. The symbols after them
    // look like numbers, like separators or like places for arguments, and have to stay symbols.
    std::vector<atom> values = {long_atom(INT64_MAX), long_atom(INT64_MIN)};
    for (const double number :
         {0.00000123, 1e-300, 1e300, 0.1, 0.123456789012345, 2., -3e-308, infinite, -infinite})
        values.push_back(float_atom(number));
    for (const char* text :
         {"",           " ",  "a b",         " a",  "a\tb", "a, b;c", ",",  ";",
          "say \"so\"", "\"", "back\\slash", "007", "0x1F", "-.5",    "-.", "1e5",
          "$1",         "$0", "$5 off",      "é",   "(a)",  "\\,"})
        values.push_back(symbol_atom(text));
    // The first atom of store is the selector and the others are arguments before the value. For
    // coll the whole message is "store 1 is VALUE", and asking "1" gives "is VALUE" at outlet 0.
    // With "is" in front the expected text has the same form for each of the keepers.
    const struct {
        const char* text;        // of an object box, or the class of a box with a face
        const char* file;        // null: a box with a face, which writes none
        std::vector<atom> store; // the value follows
        const char* ask;
        long outlet;
    } keepers[] = {
        {"coll", "kept.txt", {symbol_atom("store"), long_atom(1), symbol_atom("is")}, "1", 0},
        {"text", "kept.txt", {symbol_atom("append"), symbol_atom("is")}, "bang", 0},
        {"dict @embed 1", "kept.json", {symbol_atom("set"), symbol_atom("is")}, "get is", 1},
        {"dict @embed 1", "kept.yaml", {symbol_atom("set"), symbol_atom("is")}, "get is", 1},
        {"message", nullptr, {symbol_atom("set"), symbol_atom("is")}, "bang", 0},
        {"umenu", nullptr, {symbol_atom("append"), symbol_atom("is")}, "bang", 1},
    };
    for (const auto& k : keepers)
        for (const atom& value : values) {
            const std::string name = k.text;
            if (name == "message" && value.type == ATYPE_SYM && value.value.as_sym == "\\,"_sym)
                continue; // it is read as a comma there
            std::string expected = Catcher::written("is"_sym, 1, &value);
            SCOPED_TRACE(name + " " + expected);
            // The catcher lives for one question, so it is off the outlet again when the box is
            // saved or freed.
            const auto answer = [&](_jbox* from) {
                Catcher catcher(jbox_getoutlet(from, k.outlet));
                send(from, k.ask);
                return catcher.take();
            };
            _jbox* box = k.file ? object_box(k.text) : new_box(patcher, k.text, "{}");
            // The value is sent as an atom. Sent as text, it might be changed by the parser before
            // the object had got it.
            std::vector<atom> message(k.store.begin() + 1, k.store.end());
            message.push_back(value);
            object_method_typed(box->firstin, k.store[0].value.as_sym, (long)message.size(),
                                message.data(), nullptr);
            if (name == "message") // in which "$1" and "," have a meaning
                expected = answer(box);
            EXPECT_EQ(answer(box), expected);
            if (k.file) {
                // The same name is written and read again by a second box without contents of its
                // own, so the answer can come from the file alone.
                const std::string there = (folder / k.file).string();
                send(box, "write \"" + there + "\"");
                _jbox* const other = object_box(k.text);
                send(other, "read \"" + there + "\"");
                EXPECT_EQ(answer(other), expected) << read(k.file);
                object_free(other);
            }
            // The reload is a second road for the same value, and the one that all of the keepers
            // have to pass, also those without a file.
            box = reload(box);
            EXPECT_EQ(answer(box), expected);
            object_free(box);
            sent();
            if (name == "message")
                posted();
        }
}

// Each of them is a text, also what looks like a number.
TEST_F(Storage, NamesTabsAsTheyWereTyped) {
    load_external("tab");
    _jbox* const box = new_box(patcher, "tab", "{}");
    // Six names, of which several would be numbers if they were read as ordinary text. The
    // attribute decides how they are read: each has an "s" for symbol in the description below,
    // and the empty one is the "s" alone.
    const char* const typed = "0.00000123 \"007\" \"\" 1.5 \"a, b\" \"0x1F\"";
    long count = 0, length = 0;
    atom* atoms = nullptr;
    ASSERT_EQ(object_attr_readtyped(box, "tabs"_sym, typed, &count, &atoms), 0);
    object_attr_setvalueof(box, "tabs"_sym, count, atoms);
    sysmem_freeptr(atoms);
    const std::string names = describe(box, "tabs");
    EXPECT_EQ(names, "s0.00000123 s007 s s1.5 sa, b s0x1F");
    // A letter more in the inspector changes no other.
    char* shown = nullptr;
    // Takes the text as it is shown, adds "x" and reads it back. Just the last name may differ,
    // from "0x1F" to "0x1Fx". A name shown without the quotes that it needs would fall apart here.
    object_attr_gettext(box, "tabs"_sym, &length, &shown);
    ASSERT_EQ(
        object_attr_readtyped(box, "tabs"_sym, (std::string(shown) + "x").c_str(), &count, &atoms),
        0);
    EXPECT_EQ(describe(count, atoms), names + "x") << shown;
    sysmem_freeptr(shown);
    sysmem_freeptr(atoms);
}

// In older files the words of what an item shows are what leaves.
TEST_F(Storage, ShowsMenusOfOlderFilesAsBefore) {
    _jbox* menu =
        listen(new_box(patcher, "umenu",
                       R"({"items": ["007", ",", "1.50", ",", "set  5", ",", "", ",", "last"]})"));
    // Two of the three rounds look at a menu that was saved and opened again. It must stay a menu
    // of the older kind, though it was written by the program of today.
    for (int opened = 0; opened < 3; ++opened) {
        SCOPED_TRACE(opened);
        long index = 0;
        for (const char* text : {"007", "1.50", "set  5", "", "last"}) {
            atom item = symbol_atom(text);
            // The item is chosen by its full text, with both blanks of "set  5" and also when it
            // is empty. Outlet 0 then gives its index. Outlet 1 sends before that, and for "007"
            // it sends the words as they read, the number 7.
            object_method_typed(menu->firstin, "symbol"_sym, 1, &item, nullptr);
            const std::string answer = sent();
            EXPECT_TRUE(answer.ends_with("0: int " + std::to_string(index++))) << text;
            EXPECT_EQ(answer.starts_with("1: int 7"), text == std::string("007")) << answer;
        }
        menu = reload(menu);
    }
}

TEST_F(Storage, GivesNamesOfFilesToMenusAsTheyAre) {
    std::filesystem::create_directories(folder / "songs");
    const char* const names[] = {"007", "a, b.wav", "my song.wav"};
    // The three names stand in sorted order, so the index in the menu is the index in this array.
    // The comma in "a, b.wav" would part two items if the name were read as text.
    for (const char* name : names)
        std::ofstream(folder / "songs" / name) << "";
    _jbox* const names_of = new_box(
        patcher, "newobj", (R"({"text": "folder \")" + folder.string() + "/songs\\\"\"}").c_str());
    _jbox* menu = new_box(patcher, "umenu", "{}");
    // The folder's messages go right into the menu, as a cord would carry them. In the second
    // round the names come from the saved menu, since the folder isn't asked again.
    outlet_add(jbox_getoutlet(names_of, 0), menu->firstin);
    send(names_of, "bang");
    for (const bool saved : {false, true}) {
        if (saved)
            menu = reload(menu);
        // Made inside the loop, as the menu and its outlet are others after the reload.
        Catcher catcher(jbox_getoutlet(menu, 1));
        for (long i = 0; i < 3; ++i) {
            send(menu, std::to_string(i));
            EXPECT_EQ(catcher.take(), "<" + std::string(names[i]) + ">");
        }
    }
}

TEST_F(Storage, AnswersMessages) {
    write("numbers.txt", "5 6 7\n");
    const struct {
        const char* text;
        const char* messages;
        const char* answers;
    } cases[] = {
        {"coll", "store 1 a b; store x 5; 1; x; 2; y", "1: int 1, 0: a b, 1: x, 0: int 5"},
        {"coll", "store 1 a; store 2 b; store 1 c; dump", "1: int 1, 0: c, 1: int 2, 0: b"},
        {"coll", "store 1 a; store 2 b; remove 1; 1; 2.9", "1: int 2, 0: b"},
        {"coll", "store 1 a; clear; dump; store 1 2. 3; 1", "1: int 1, 0: list 2 3"},
        {"table", "3 7; 3; 4; 1000 9; 127; -5", "0: int 7, 0: int 0, 0: int 0, 0: int 0"},
        {"table @size 4", "fill 2; 3 5; 3; 100; 0", "0: int 5, 0: int 5, 0: int 2"},
        {"text", "append a 1, 2; append 5; line 2; line 1; line 3; line 0", "0: int 5, 0: a 1, 2"},
        {"text", "append a; append 2 3; bang; clear; bang", "0: a, 0: list 2 3"},
        {"loadmess 1 2", "bang; loadbang", "0: list 1 2, 0: list 1 2"},
        {"loadmess", "bang", "0: bang"},
        {"loadmess set 5", "bang", "0: set 5"},
        {"patcherargs 1 2 @size 3 4 @on 1", "bang", "1: size 3 4, 1: on 1, 0: list 1 2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + ": " + c.messages);
        EXPECT_EQ(answers(c.text, c.messages), c.answers);
    }
}

TEST_F(Storage, ComesBackFromFiles) {
    // The number 1 and the symbol "1" are two keys and must come back as two. A row without data
    // sends its key alone. With "@embed 0" the patcher keeps nothing, so nothing is dumped. The
    // table keeps its size as well: index 150 holds -7, and 199 is still inside.
    const struct {
        const char* text;
        const char* messages;
        const char* ask;
        const char* answers;
    } cases[] = {
        {"coll", "store 1 a 0.123456789; store \"1\" 2; store e", "dump",
         "1: int 1, 0: a 0.123457, 1: 1, 0: int 2, 1: e"},
        {"coll", "store \"$1x\" \"$5 off\" 2", "dump", "1: $1x, 0: $5 off 2"},
        {"coll named", "store 1 a", "1", "1: int 1, 0: a"},
        {"coll @embed 0", "store 1 a", "dump", ""},
        {"table @size 200", "150 -7", "150; 199", "0: int -7, 0: int 0"},
        {"text", "append one; append 2", "bang", "0: one, 0: int 2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + ": " + c.messages);
        _jbox* const box = object_box(c.text);
        send(box, c.messages);
        _jbox* const again = reload(box);
        // Coming back is silent: stored data leaves when it is asked for, not when the box is
        // made.
        EXPECT_EQ(sent(), "");
        send(again, c.ask);
        EXPECT_EQ(sent(), c.answers);
        object_free(again);
    }
}

// A record in a file ends when the file has been read.
TEST_F(Storage, TakesNoRecordsForLists) {
    // The rows are one flat list of key, number of atoms and the atoms. The record stands where
    // the one atom of row 1 should be. That row gives no answer, and reading must go on behind it
    // to find row 2 with its 7.
    _jbox* const box = listen(
        new_box(patcher, "newobj", R"({"text": "coll", "rows": [1, 1, {"a": 5}, 2, 1, 7]})"));
    send(box, "1; 2");
    EXPECT_EQ(sent(), "1: int 2, 0: int 7");
    object_free(box);
}

// Some older files say the rows once more, with all digits.
TEST_F(Storage, PrefersTheTextOfItsRows) {
    // The list of rows has 0.12 where the text has 0.125, so the answer shows which was read. The
    // text also has a second row that the list lacks.
    _jbox* const box = listen(new_box(patcher, "newobj",
                                      R"({"text": "coll", "rows": [1, 1, 0.12],
                                          "text of rows": "1, 0.125 b;\ntwo, 3;\n"})"));
    send(box, "dump");
    EXPECT_EQ(sent(), "1: int 1, 0: list 0.125 b, 1: two, 0: int 3");
    object_free(box);
}

TEST_F(Storage, ReadsAndWritesFiles) {
    const std::string there = folder.string() + "/saved.txt";
    // The file column is the exact form on the disk: coll escapes nothing in "b c" but quotes it,
    // and ends a row without data with ",;". A table writes its numbers in one line, and a text
    // ends each message with a line.
    const struct {
        const char* text;
        const char* messages;
        const char* file;
        const char* ask;
    } cases[] = {
        {"coll", "store 1 a \"b c\"; store x", "1, a \"b c\";\nx,;\n", "dump"},
        {"table @size 3", "1 7", "0 7 0\n", "1"},
        {"text", "append a b; append 5", "a b\n5\n", "bang"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        _jbox* const box = object_box(c.text);
        send(box, c.messages);
        send(box, "write \"" + there + "\"");
        EXPECT_EQ(read("saved.txt"), c.file);
        send(box, c.ask);
        // Both boxes are asked the same, and the answer of the one that has read the file must
        // equal that of the one that wrote it.
        const std::string before = sent();
        _jbox* const other = object_box(c.text);
        send(other, "read \"" + there + "\"");
        send(other, c.ask);
        EXPECT_EQ(sent(), before);
        object_free(box);
        object_free(other);
    }
    // Typed by hand, the dollar sign has no backslash before it. It must be a character of the
    // text and not a place for an argument. The text object keeps the whole line, with comma and
    // semicolon.
    write("saved.txt", "1, $5 off;\n"); // as somebody types it
    for (const char* text : {"coll", "text"}) {
        _jbox* const prices = object_box(text);
        send(prices, "read \"" + there + "\"; " + (*text == 'c' ? "1" : "bang"));
        EXPECT_EQ(sent(), *text == 'c' ? "1: int 1, 0: $5 off" : "0: 1, $5 off;");
        object_free(prices);
    }
    _jbox* const box = object_box("coll");
    send(box, "read nowhere.txt");
    EXPECT_EQ(posted(), "can't find the file nowhere.txt");

    // What was read stays when somebody changes the file of the patcher.
    _dictionary* const told = dictionary_new();
    object_method(box->firstin, "appendtold"_sym, told);
    // A read that failed has changed nothing, so there is nothing to tell. After the one that
    // succeeds the dictionary has entries.
    EXPECT_EQ(dictionary_getentrycount(told), 0);
    send(box, "read \"" + there + "\"");
    object_method(box->firstin, "appendtold"_sym, told);
    EXPECT_GT(dictionary_getentrycount(told), 0);
    object_free(told);
}

// The patcher around is read anew from its file.
TEST_F(Storage, KeepsWhatMessagesHaveStored) {
    const struct {
        const char *record, *messages, *ask, *answer;
    } cases[] = {
        {R"({"text": "coll", "rows": [1, 1, 5]})", "store 1 a", "1", "1: int 1, 0: a"},
        {R"({"text": "table", "numbers": [5, 5]})", "1 7", "0; 1", "0: int 5, 0: int 7"},
        {R"({"text": "table", "numbers": [5, 5]})", "fill 0", "0; 1", "0: int 0, 0: int 0"},
        {R"({"text": "text", "lines": "one\n"})", "append 2", "bang", "0: one, 0: int 2"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.record) + ": " + c.messages);
        // One dictionary carries the changes from the old box to the new one. Both are made from
        // the same record, so what differs from it in the answer has come through the dictionary.
        // It has to be empty before the message, or a box that nobody changed would outweigh a
        // newer file.
        _dictionary* const told = dictionary_new();
        _jbox* const before = new_box(patcher, "newobj", c.record);
        object_method(before->firstin, "appendtold"_sym, told);
        EXPECT_EQ(dictionary_getentrycount(told), 0);
        // The first box has no receivers, so nothing of it gets into the answer that is compared
        // below.
        send(before, c.messages);
        object_method(before->firstin, "appendtold"_sym, told);
        object_free(before);
        _jbox* const after = listen(new_box(patcher, "newobj", c.record));
        object_method(after->firstin, "taketold"_sym, told);
        send(after, c.ask);
        EXPECT_EQ(sent(), c.answer);
        object_free(after);
        object_free(told);
    }

    // Of several that share them, any may have got the message.
    const struct {
        const char *record, *message, *answer;
    } shared[] = {{R"({"text": "coll shared"})", "store 1 7", "1: int 1, 0: int 7"},
                  {R"({"text": "table shared"})", "1 7", "0: int 7"}};
    for (const auto& c : shared) {
        SCOPED_TRACE(c.record);
        // Makes the first before the second, in the same order each time, so the index of a box
        // stands for the same place before and after.
        const auto both = [&] {
            _jbox* const first = new_box(patcher, "newobj", c.record);
            return std::array{first, new_box(patcher, "newobj", c.record)};
        };
        std::array<_dictionary*, 2> told{dictionary_new(), dictionary_new()};
        const auto before = both();
        // Just the second gets the message, and the first is asked in the end. What was told by
        // either must reach the data that both share.
        send(before[1], c.message);
        for (int i = 0; i < 2; ++i)
            object_method(before[i]->firstin, "appendtold"_sym, told[i]);
        for (_jbox* const each : before)
            object_free(each);
        const auto after = both();
        // A box that told nothing gets nothing back. An empty dictionary isn't handed on as if it
        // were a change.
        for (int i = 0; i < 2; ++i)
            if (dictionary_getentrycount(told[i]))
                object_method(after[i]->firstin, "taketold"_sym, told[i]);
        send(listen(after[0]), "1");
        EXPECT_EQ(sent(), c.answer);
        for (int i = 0; i < 2; ++i) {
            object_free(after[i]);
            object_free(told[i]);
        }
    }
}

// Closing a patcher asks about what it would lose.
TEST_F(Storage, MakesItsPatcherUnsavedWithWhatItKeeps) {
    // The file has to be there before the box that names it, as for the last case the text is read
    // from it and then changed.
    write("poem.txt", "one\n");
    const std::string poem = R"(text \")" + folder.string() + R"(/poem.txt\")";
    const struct {
        std::string text;
        const char* message;
        // 1 where the patcher would lose something when it closes. It is 0 for "@embed 0", as the
        // patcher doesn't keep those rows, and for a message that just asks.
        int dirty;
    } cases[] = {
        {"coll", "store 1 a", 1}, {"coll @embed 0", "store 1 a", 0}, {"coll", "1", 0},
        {"table", "1 7", 1},      {"text", "append a", 1},           {poem, "append a", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text + ": " + c.message);
        "#P"_sym->thing = patcher; // as while it is opened
        _jbox* const box = object_box(c.text);
        send(box, c.message);
        // The change is told through the queue. It runs twice, so that work which the first pass
        // has put there is done as well.
        sched_dequeue();
        sched_dequeue();
        EXPECT_EQ(jpatcher_getdirty(patcher), c.dirty);
        jpatcher_marksaved(patcher);
        _jbox* const again = reload(box); // to open it is no change
        sched_dequeue();
        sched_dequeue();
        EXPECT_EQ(jpatcher_getdirty(patcher), 0);
        object_free(again);
        "#P"_sym->thing = nullptr;
        sent();
    }
}

// "text FILE" keeps nothing in the patcher but what was changed since.
TEST_F(Storage, ReadsTheFileThatATextNames) {
    // Steps with one file: nothing was changed by message, so after the reload the newer "three"
    // is read. Then "append four" makes the contents the patcher's own, and "three, four" come
    // back although the file says "five" by then.
    write("poem.txt", "one\ntwo\n");
    const std::string name = "text \\\"" + folder.string() + "/poem.txt\\\"";
    _jbox* box = object_box(name);
    write("poem.txt", "three\n");
    box = reload(box);
    send(box, "bang");
    EXPECT_EQ(sent(), "0: three");
    send(box, "append four");
    write("poem.txt", "five\n");
    box = reload(box);
    send(box, "bang");
    EXPECT_EQ(sent(), "0: three, 0: four");
    object_free(box);

    // A file that is missing today is read when it is there again, and so is one that was chosen
    // by message.
    box = object_box(name);
    send(box, "read \"" + folder.string() + "/later.txt\"");
    // The file doesn't exist at this first attempt, so there is a complaint to drop. The second
    // attempt reads it.
    posted();
    write("later.txt", "six\n");
    send(box, "read \"" + folder.string() + "/later.txt\"");
    // The box is saved and opened twice while the file is away. It complains each time but has to
    // write the name down again, or the third reload would have nothing to look for and "seven"
    // would not be found.
    std::filesystem::remove(folder / "later.txt");
    box = reload(box);
    EXPECT_NE(posted(), "");
    box = reload(box);
    EXPECT_NE(posted(), "");
    write("later.txt", "seven\n");
    box = reload(box);
    send(box, "bang");
    EXPECT_EQ(sent(), "0: seven");
    object_free(box);

    // Typed behind "text", the name brings the file.
    box = object_box("text");
    // Entering the text replaces the box, so the pointer is of no use afterwards. The id stays the
    // same, and the new box is found by it.
    symbol* const id = box->id;
    object_method(box->textfield, "settext"_sym,
                  ("text \"" + folder.string() + "/poem.txt\"").c_str());
    jnewobj_enter((_jnewobj*)box);
    box = listen((_jbox*)jpatcher_getboxfromid(patcher, id));
    send(box, "bang");
    EXPECT_EQ(sent(), "0: five");
}

// "coll FILE" keeps its rows in the patcher, too, but what nobody has changed is as the file has
// it.
TEST_F(Storage, TakesUneditedRowsFromTheirFileAgain) {
    // The files are named without a folder here, so they are looked for in the default one. The
    // last line of the test puts the former default back.
    path_setdefault(id(), 0);
    write("song.txt", "1, one;\n");
    _jbox* box = object_box("coll song.txt");
    // The box is captured by reference, as each reload gives another one.
    const auto row = [&](const char* key) {
        send(box, key);
        return sent();
    };
    write("song.txt", "1, two;\n");
    box = reload(box);
    EXPECT_EQ(row("1"), "1: int 1, 0: two");
    // With the file gone the rows that the patcher has kept step in, "two" as it was read last.
    // They still count as unchanged, for the next file with "three" is read again.
    std::filesystem::remove(folder / "song.txt"); // until tomorrow
    box = reload(box);
    EXPECT_EQ(row("1"), "1: int 1, 0: two");
    write("song.txt", "1, three;\n");
    box = reload(box);
    EXPECT_EQ(row("1"), "1: int 1, 0: three");
    // One stored row makes all of them the patcher's own. Row 1 stays "three" though the file now
    // has "four", and row 2 is there.
    send(box, "store 2 mine");
    write("song.txt", "1, four;\n");
    box = reload(box);
    EXPECT_EQ(row("1"), "1: int 1, 0: three");
    EXPECT_EQ(row("2"), "1: int 2, 0: mine");
    // As undo brings back a box that was deleted before.
    _jbox* const before = new_box(
        patcher, "newobj", R"({"text": "coll song.txt", "rows": [1, 1, "one"], "unedited": 1})");
    // The record says that its rows are unedited, but it has "one" and the file has "four". They
    // aren't the same any more, so the mark must not be written again. With it the next opening
    // would take the file and lose the row.
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(before, d);
    EXPECT_FALSE(dictionary_hasentry(d, "unedited"_sym));
    object_free(d);
    object_free(before);
    object_free(box);
    path_restoredefault(0);
}

// Somebody may edit the file that messages have changed and written, or that they left as it was.
TEST_F(Storage, LeavesFilesThatOthersHaveChanged) {
    const std::string file = "\"" + folder.string() + "/song.txt\"";
    // Looks for a part of what was printed, as the rest of such lines names files and places that
    // differ from run to run.
    const auto has = [](const std::string& posted, const char* text) {
        return posted.find(text) != posted.npos;
    };
    const struct {
        const char *name, *change, *ask, *mine, *theirs;
    } kinds[] = {{"coll", "store 1 mine", "1", "1: int 1, 0: mine", "1: int 1, 0: theirs"},
                 {"text", "clear; append 1 mine", "bang", "0: list 1 mine", "0: 1, theirs;"}};
    for (const auto& c : kinds) {
        SCOPED_TRACE(c.name);
        // The same contents look different on the disk: coll puts a comma behind the key and a
        // semicolon at the end, text writes the message as it is. The foreign file is the same for
        // both, and text reads it as one plain line.
        const std::string mine = *c.name == 'c' ? "1, mine;\n" : "1 mine\n",
                          theirs = "1, theirs;\n";
        write("song.txt", "1, first;\n");
        _jbox* box = object_box(std::string(c.name) + " \\\"" + folder.string() + "/song.txt\\\"");
        const auto holds = [&] {
            send(box, c.ask);
            return sent();
        };
        // Returns what was printed while the box came back. The queue runs first, so that
        // complaints which are put off until then are included.
        const auto begin = [&] { // its patcher is opened again
            box = reload(box);
            sched_dequeue();
            return posted();
        };
        // The object wrote its contents itself, so the file held all of them when somebody else
        // changed it. The newer file may replace them without a word.
        send(box, std::string(c.change) + "; write " + file);
        EXPECT_EQ(read("song.txt"), mine);
        write("song.txt", theirs);
        EXPECT_EQ(begin(), "");
        EXPECT_EQ(holds(), c.theirs);

        // Changed by message and not written. The file is as it was when the object saw it last,
        // so there is no conflict to report, and the object's own contents stay.
        send(box, c.change);
        EXPECT_EQ(begin(), "");
        EXPECT_EQ(holds(), c.mine);
        // Once the file holds the same as the object, the contents count as those of the file
        // again. The change after it is therefore taken, with nothing printed.
        write("song.txt", mine); // after the patcher was saved
        EXPECT_EQ(begin(), "");
        write("song.txt", theirs);
        EXPECT_EQ(begin(), "");
        EXPECT_EQ(holds(), c.theirs);

        // Both sides have changed now. An object that stays open says nothing yet, and one that is
        // opened again prints "has changed since". Both keep their own contents, and writing first
        // puts the foreign file aside as "song (replaced).txt".
        for (const bool opens : {false, true}) {
            send(box, c.change);
            write("song.txt", "1, newer;\n");
            EXPECT_EQ(has(opens ? begin() : posted(), "has changed since"), opens);
            EXPECT_EQ(holds(), c.mine);
            send(box, "write " + file);
            EXPECT_TRUE(has(posted(), "is kept in song (replaced).txt"));
            EXPECT_EQ(read("song (replaced).txt"), "1, newer;\n");
            EXPECT_EQ(read("song.txt"), mine);
        }
        if (*c.name == 't') { // as a spare: coll has one anyway
            // The file is missing for two openings in a row. Text has to keep its contents in the
            // patcher for that, and has to write them there again after the first of the two.
            std::filesystem::remove(folder / "song.txt");
            begin();
            begin();
            EXPECT_EQ(holds(), c.mine);
        }
        // An explicit read settles the conflict: from here on the foreign contents are the
        // object's own starting point. Writing and a later change from outside work as in the
        // first step.
        write("song.txt", theirs);
        send(box, "read " + file);
        EXPECT_EQ(holds(), c.theirs);
        send(box, std::string(c.change) + "; write " + file);
        EXPECT_EQ(read("song.txt"), mine);
        write("song.txt", theirs);
        EXPECT_EQ(begin(), "");
        EXPECT_EQ(holds(), c.theirs);
        object_free(box);
    }

    // Somebody has made the file that they lacked.
    for (const std::string name : {"coll", "text"}) {
        // The name was given when there was no such file, so the object has seen nothing there. A
        // file that has come since is somebody else's and must be put aside before the first
        // write.
        SCOPED_TRACE(name);
        const std::string own = folder / (name + ".txt");
        _jbox* const box = object_box(name + " \\\"" + own + "\\\"");
        posted();
        write(name + ".txt", "1, theirs;\n");
        send(box,
             (name == "coll" ? "store 1 mine; write \"" : "append 1 mine; write \"") + own + "\"");
        EXPECT_TRUE(has(posted(), "is kept in"));
        EXPECT_EQ(read(name + " (replaced).txt"), "1, theirs;\n");
        object_free(box);
    }

    // What others have changed outlasts several objects that write there.
    _jbox *const first = object_box("coll one"), *const second = object_box("coll two");
    for (_jbox* const each : {first, second})
        send(each, "read " + file);
    write("song.txt", "1, newest;\n");
    for (_jbox* const each : {first, second, first}) {
        send(each, each == first ? "store 1 a; write " + file : "store 1 b; write " + file);
        EXPECT_EQ(read("song.txt"), each == first ? "1, a;\n" : "1, b;\n");
        EXPECT_EQ(read("song (replaced).txt"), "1, newest;\n");
    }
    object_free(first);
    object_free(second);

    const std::string dict = "dict verses \\\"" + folder.string() + "/song.json\\\" @embed 1";
    write("song.json", R"({"a": 1})");
    _jbox* box = object_box(dict);
    send(box, "set a 2");
    // The dictionary has a 2 that was set by message. In the first round the file comes to say the
    // same, in the second something else.
    for (const char* const theirs : {R"({"a": 2})", R"({"a": 3})"}) {
        // The digit of the value stands at index 6 of the text, behind the brace, the quoted key,
        // the colon and the blank.
        const bool same = theirs[6] == '2';
        SCOPED_TRACE(theirs);
        write("song.json", theirs);
        box = reload(box);
        sched_dequeue();
        EXPECT_EQ(has(posted(), "has changed since"), !same);
        send(box, "get a");
        EXPECT_EQ(sent(), "1: a 2");
        // Setting 4 and then 2 ends with what the file has, so the file stays as it is and nothing
        // is put aside. In the other round "writeagain" has to save the foreign 3 first.
        send(box, same ? "set a 4; set a 2" : "writeagain");
        EXPECT_EQ(has(posted(), "is kept in song (replaced).json"), !same);
        EXPECT_EQ(read(same ? "song.json" : "song (replaced).json"), theirs);
    }
    send(box, "set a 5; writeagain");
    EXPECT_TRUE(has(read("song.json"), "5"));
    object_free(box);

    // Table has its own reading and writing, but the same rule holds: a file that changed after
    // the read is put aside before it is overwritten.
    write("song.txt", "1 2 3");
    _jbox* const table = object_box("table");
    send(table, "read " + file);
    write("song.txt", "4 5 6");
    send(table, "write " + file);
    EXPECT_TRUE(has(posted(), "is kept in"));
    EXPECT_EQ(read("song (replaced).txt"), "4 5 6");
}

// Whoever empties it doesn't want what the file that it names still holds.
TEST_F(Storage, StaysEmptyWhateverItsFileHolds) {
    path_setdefault(id(), 0);
    const struct {
        // Each row empties the object in some way and fills it again with just what the file
        // holds. "remove 1" takes the last row and must count as emptying too.
        const char *text, *file, *ask, *answer, *empty, *fill;
    } kinds[] = {
        {"coll song.txt", "1, one;\n", "1", "1: int 1, 0: one", "clear", "store 1 one"},
        {"coll song.txt", "1, one;\n", "1", "1: int 1, 0: one", "remove 1", "store 1 one"},
        {"text song.txt", "one\n", "bang", "0: one", "clear", "append one"},
        {"dict words song.json @embed 1", R"({"a": 1})", "get a", "1: a 1", "clear", "set a 1"},
    };
    for (const auto& c : kinds) {
        SCOPED_TRACE(std::string(c.text) + ": " + c.empty);
        const std::string answer = c.answer;
        write(c.text[0] == 'd' ? "song.json" : "song.txt", c.file);
        _jbox* box = object_box(c.text);
        // Drops the complaint of a dict about a missing key, which TearDown would find otherwise.
        const auto holds = [&] {
            send(box, c.ask);
            posted(); // a dict says what it lacks
            return sent();
        };
        EXPECT_EQ(holds(), answer);
        send(box, c.empty);
        // Twice, as the second opening works with what the first has written down. If emptiness
        // were not saved again, the file would be read then.
        for (int i = 0; i < 2; ++i) {
            box = reload(box);
            EXPECT_EQ(holds(), "");
        }
        // Entering the same text makes the object anew from its name, which would be a reason to
        // read the file. The emptiness has to go over to the new object.
        object_method(box->textfield, "settext"_sym, c.text);
        symbol* const id = box->id;
        jnewobj_enter((_jnewobj*)box); // the same text once more
        box = listen((_jbox*)jpatcher_getboxfromid(patcher, id));
        EXPECT_EQ(holds(), "");
        // Filled by message with the same as the file has. After the reload the answer must be
        // there again, so the mark for emptiness is gone.
        send(box, c.fill);
        box = reload(box);
        EXPECT_EQ(holds(), answer);
        object_free(box);
    }
    path_restoredefault(0);
}

// Until that file holds the same again: then it counts, as somebody may have edited it.
TEST_F(Storage, KeepsADictionaryThatItsFileDoesntHold) {
    path_setdefault(id(), 0);
    const struct {
        // The file has a = 1 when the dict is made and a = 4 when it is opened again. The answer 4
        // means that the file counted, 2 or 3 that the dict kept its own. "export" writes a copy
        // elsewhere and leaves the dict's own file behind, so it changes nothing. "writeagain" and
        // reading the file again make both the same.
        std::string messages, answer;
        bool copied = false, missing = false;
    } cases[] = {{"get a", "1: a 4"},
                 {"set a 2", "1: a 2"},
                 {"set a 2", "1: a 2", true},
                 {"set a 2; export \"" + folder.string() + "/copy.json\"", "1: a 2"},
                 {"set a 2; export \"" + folder.string() + "/copy.json\"", "1: a 2", false, true},
                 {"set a 2; writeagain", "1: a 4"},
                 {"read other.json", "1: a 3"},
                 {"read other.json; read song.json", "1: a 4"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.messages);
        write("song.json", R"({"a": 1})");
        write("other.json", R"({"a": 3})");
        _jbox* box = object_box("dict words song.json @embed 1");
        if (c.missing)
            std::filesystem::remove(folder / "song.json");
        send(box, c.messages);
        sent();
        if (c.copied) { // and only the copy is left
            // The copy shares the dictionary by its name. The first box is freed after that, so
            // the copy has to know that the contents aren't in the file, although the message went
            // to the other.
            _jbox* const copy = object_box("dict words song.json @embed 1");
            object_free(std::exchange(box, copy));
        }
        // Written after the messages and before the reload: this is the edit from outside that the
        // dict has to weigh against its own contents.
        write("song.json", R"({"a": 4})");
        box = reload(box);
        send(box, "get a");
        EXPECT_EQ(sent(), c.answer);
        object_free(box);
    }
    path_restoredefault(0);
}

// What a sequence prints: how long a note was waited for is the machine's own.
static std::string without_times(const std::string& events) {
    // Removes numbers in round brackets with the blank behind them, such as "(120) ". What is left
    // can be compared between runs.
    return std::regex_replace(events, std::regex(R"(\(\d+\) )"), "");
}

// A recording may be nowhere else.
TEST_F(Storage, KeepsWhatSequencesRecord) {
    _jbox* box = nullptr;
    // Prints the sequence and returns that alone: lines from before are dropped first.
    const auto events = [&] {
        posted();
        send(box, "print");
        return without_times(posted());
    };
    // Tells whether the patcher became unsaved since the last call. The mark is taken away here,
    // so each step is judged by itself.
    const auto changed = [&] {
        sched_dequeue();
        sched_dequeue();
        const long dirty = jpatcher_getdirty(patcher);
        jpatcher_marksaved(patcher);
        return dirty != 0;
    };
    "#P"_sym->thing = patcher;
    const struct {
        // The numbers are sent one by one between "record" and "stop". "follow" gets pitches
        // alone, but its print has "144 60" as well.
        const char *text, *played;
    } cases[] = {{"seq", "144; 60; 100; 240; 1; 2; 247"}, {"follow", "60"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        box = object_box(c.text);
        send(box, std::string("record; ") + c.played + "; stop");
        EXPECT_TRUE(changed());
        const std::string recorded = events();
        EXPECT_NE(recorded.find("144 60"), std::string::npos) << recorded;
        box = reload(box);
        EXPECT_FALSE(changed());
        EXPECT_EQ(events(), recorded);
        // An empty take replaces the old one and is a change like another. After the reload there
        // must be "no sequence", not the former recording.
        send(box, "record; stop"); // in its place
        EXPECT_TRUE(changed());
        box = reload(box);
        EXPECT_EQ(events(), "no sequence");
        object_free(box);
    }
    // Whoever closes the patcher around a part is asked about a take, not about what messages do.
    write("part.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": "a",
        "text": "seq", "recording": [0.0, 3, 144, 60, 100]}}]}})");
    const Searched searched(id());
    box = object_box("part");
    auto* const part = (_jpatcher*)jbox_get_object(box);
    // Both messages make the part unsaved. The flag is looked at before each of them: it is still
    // false after "clear", and true in the end, after the take.
    for (const char* const messages : {"clear", "record; 144; 60; 100; stop"}) {
        EXPECT_FALSE(part->editedabstraction);
        send(jpatcher_getboxfromid(part, "a"_sym), messages);
        // Called for the queue that it runs. The mark that it takes away is that of the outer
        // patcher, so the part's own can still be checked.
        changed();
        EXPECT_TRUE(jpatcher_getdirty(part)) << messages;
    }
    EXPECT_TRUE(part->editedabstraction);
    object_free(box);
    "#P"_sym->thing = nullptr;
    sent();
}

// What lies beside a patcher and isn't kept in it has to come along when it goes elsewhere.
TEST_F(Storage, ReportsTheFilesThatAPatcherNeeds) {
    for (const char* name : {"fpic", "umenu"})
        load_external(name);
    // Two pictures with the same contents. The second is embedded by its box below, so it is part
    // of the patcher and must not be in the list.
    for (const char* name : {"cover.svg", "kept.svg"})
        write(name, R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>)");
    for (const char* name : {"notes.txt", "sounds/a.txt", "pictures/b.txt"})
        write(name, "la\n");
    for (const char* name : {"words.txt", "known.txt"})
        write(name, "1, la;\n");
    write("colors.json", R"({"red": 1})");
    write("tune.txt", "0 144 60 100;\n");
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "fpic", "pic": "cover.svg"}},
        {"box": {"zubclass": "fpic", "pic": "kept.svg", "embed": 1}},
        {"box": {"zubclass": "umenu", "prefix": "sounds", "autopopulate": 1}},
        {"box": {"zubclass": "newobj", "text": "folder pictures"}},
        {"box": {"zubclass": "newobj", "text": "text notes.txt"}},
        {"box": {"zubclass": "newobj", "text": "coll words.txt @embed 0"}},
        {"box": {"zubclass": "newobj", "text": "coll known.txt"}},
        {"box": {"zubclass": "newobj", "text": "dict colors colors.json"}},
        {"box": {"zubclass": "newobj", "text": "seq tune.txt"}}]}})");
    void* const song = fileload("song.zubpat", id());
    sched_dequeue();
    EXPECT_EQ(posted(), "reading tune.txt");
    void* const list = dependencylist_new(song);
    std::set<std::string> files;
    // Plug-ins are left out by their ending, as the test is about documents. A name without a path
    // gets "no " in front, so a file that was listed but not found would fail the comparison.
    for (long i = 0; i < dependencylist_getsize(list); ++i) {
        void* const entry = dependencylist_getindex(list, i);
        const std::string name = object_attr_getsym(entry, "name"_sym)->name;
        if (!name.ends_with(".zbo"))
            files.insert(object_attr_getlong(entry, "path"_sym) ? name : "no " + name);
    }
    // "known.txt" is named although its rows are kept in the patcher as well, since the object
    // reads the file again. Folders are listed as a whole, without the files in them.
    EXPECT_EQ(files, (std::set<std::string>{"colors.json", "cover.svg", "known.txt", "notes.txt",
                                            "pictures", "sounds", "tune.txt", "words.txt"}));
    object_free(list);
    object_free(song);
}

TEST_F(Storage, TakesAlongWhatItWroteBeforeItsPatcherHadAFile) {
    // These two messages name three files. A file that was written and is named by some box
    // belongs to the patcher. "no.txt", which is written too, is named nowhere and stays behind.
    new_box(patcher, "message", R"({"text": "read songs.txt"})");
    new_box(patcher, "message", R"({"text": "write \"my songs.txt\", write known.txt"})");
    _jbox* const box = object_box("coll @embed 0");
    send(box,
         "store 1 mine; write songs.txt; write \"my songs.txt\"; write known.txt; write no.txt");
    // The folder has a file of that name before the patcher comes there. It is kept as it is, and
    // the coll's own version is not put over it.
    write("album/known.txt", "1, theirs;\n");
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "set.zubpat", id("album"), 0), 0);
    EXPECT_EQ(listing("album"), "known.txt my songs.txt set.zubpat songs.txt");
    EXPECT_EQ(read("album/known.txt"), "1, theirs;\n");
    // Emptied first, so the answer has to come from the file that was taken along.
    send(box, "clear; read songs.txt; 1");
    EXPECT_EQ(sent(), "1: int 1, 0: mine");
    // Removes the program's folder among the user's documents, so that nothing written there is
    // found by a later test.
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
}

// An edit makes boxes anew, as undo does.
TEST_F(Storage, GoesOnWithWhatItsFileDoesntHold) {
    write("words.txt", "1, la;\n");
    // With "@embed 0" the patcher keeps no rows. What the new box knows beyond the file must have
    // come through the dictionary of the two progress messages.
    const std::string text = R"(coll \")" + folder.string() + R"(/words.txt\" @embed 0)";
    const struct {
        // The first case changes nothing and gives the row of the file. The last one has to carry
        // over that there are no rows, or the file would bring them back.
        const char *messages, *answer;
    } cases[] = {{"1", "1: int 1, 0: la"}, {"store 1 lo", "1: int 1, 0: lo"}, {"clear", ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.messages);
        _jbox* const before = object_box(text);
        send(before, c.messages);
        _dictionary* const d = dictionary_new();
        object_method(before->firstin, "appendprogress"_sym, d);
        object_free(before);
        _jbox* const after = object_box(text);
        object_method(after->firstin, "takeprogress"_sym, d);
        sent();
        send(after, "dump");
        EXPECT_EQ(sent(), c.answer);

        // Those that share its rows have kept them.
        send(after, "store 1 new");
        // This box shares the rows of the one before, which has a newer value by now. The old
        // progress is offered to it as well and must not undo that value.
        _jbox* const other = object_box(text);
        object_method(other->firstin, "takeprogress"_sym, d);
        send(after, "1");
        EXPECT_EQ(sent(), "1: int 1, 0: new");
        object_free(d);
        object_free(other);
        object_free(after);
    }
}

TEST_F(Storage, SharesByName) {
    // A name reaches over all patchers, so the second box is put into another one. The coll
    // without a name has rows of its own and gives no answer to "k".
    _jpatcher* const elsewhere_patcher = new_patcher();
    _jbox* const one = object_box("coll shared");
    _jbox* const other =
        listen(new_box(elsewhere_patcher, "newobj", R"({"text": "coll shared 1"})"));
    _jbox* const alone = object_box("coll");
    elsewhere([=] { send(one, "store k 1 2"); });
    send(other, "k");
    send(alone, "k");
    EXPECT_EQ(sent(), "1: k, 0: list 1 2");

    // The record that others read.
    auto* const data = (colldata*)"shared"_sym->thing;
    // The class is checked before the fields are read, as the pointer was just cast. The row must
    // have the symbol as its key, two atoms, and 2 as the second of them.
    ASSERT_EQ(object_classname(data), "colldata"_sym);
    EXPECT_EQ(data->name, "shared"_sym);
    ASSERT_EQ(linklist_getsize(data->rows), 1);
    const auto* row = (collrow*)linklist_getindex(data->rows, 0);
    EXPECT_TRUE(row->count == 2 && row->kind == COLLROW_SYMBOL && row->key == "k"_sym &&
                row->atoms[1].value.as_long == 2);

    // A patcher that is opened later finds what is there, not what it was saved with.
    _jbox* const again = reload(other);
    send(one, "store k 3");
    send(again, "k");
    EXPECT_EQ(sent(), "1: k, 0: int 3");
    // The one that made the data goes first. The rows belong to all boxes of the name and stay
    // until the last of them is freed.
    object_free(one);
    send(again, "k");
    EXPECT_EQ(sent(), "1: k, 0: int 3");

    // Nor does it take numbers away.
    _jbox* const small = object_box("table long @size 10");
    _jbox* const saved = object_box("table long");
    send(small, "9 8");
    // The table grows from 10 to 300 for both boxes. The third box, made with size 5 and freed at
    // once, must not cut it: indexes 9 and 299 keep their values.
    object_attr_setlong(small->firstin, "size"_sym, 300);
    send(small, "299 7");
    object_free(object_box("table long @size 5"));
    send(saved, "9; 299");
    EXPECT_EQ(sent(), "0: int 8, 0: int 7");
    // Setting the size of an existing table does cut it. Asking 299 is then clipped to the last
    // index 9, which holds 8.
    object_attr_setlong(saved->firstin, "size"_sym, 10);
    send(small, "299");
    EXPECT_EQ(sent(), "0: int 8");
    object_free(small);
    object_free(saved);
    object_free(again);
    // With its last user the data goes, and the symbol is free for something else.
    EXPECT_EQ("shared"_sym->thing, nullptr);

    // Made and freed again, so the name is taken twice in a row. The second table gets it without
    // a complaint, and the coll after it is refused.
    object_free(object_box("table taken"));
    _jbox* const numbers = object_box("table taken");
    _jbox* const lists = object_box("coll taken");
    EXPECT_EQ(posted(), "taken is the name of something else");
    "called"_sym->thing = (void*)+[] {}; // as the program keeps functions
    object_box("coll called");
    EXPECT_EQ(posted(), "called is the name of something else");
    "called"_sym->thing = nullptr;
    // A coll that was refused the name still works, with rows of its own. When it is freed it must
    // leave the name alone, as that belongs to the table.
    send(lists, "store a 1; a");
    EXPECT_EQ(sent(), "1: a, 0: int 1");
    object_free(lists);
    EXPECT_NE("taken"_sym->thing, nullptr);
    object_free(numbers);
}

TEST_F(Storage, IsReadAndWrittenByExpressions) {
    _jbox* const numbers = object_box("table notes");
    _jbox* const other = object_box("table notes");
    // Two levels of escaping: JSON takes one off, which leaves \"notes\" and \, in the text of the
    // box. There they are characters of the expression and not quotes or separators of a message.
    _jbox* const expression = object_box(R"(expr store(\\\"notes\\\"\\, 5\\, 9) + notes[$i1])");
    // Index 3 holds 40. The expression stores 9 at index 5, and the result 49 is that 9 plus the
    // 40. The second box sees the 9 as it shares the name.
    send(numbers, "3 40");
    send(expression, "3");
    send(other, "5");
    EXPECT_EQ(sent(), "0: int 49, 0: int 9");
}

// What comes while the text editor is open isn't undone by closing it, unless the user edited.
TEST_F(Storage, KeepsWhatComesWhileItsTextIsOpen) {
    if (!runs_on_display())
        return;
    _jbox* const box = object_box("coll");
    send(box, "store 1 a");
    // The second round starts with rows 1 and 2, and the editor shows both. Its typed text has row
    // 1 alone, so row 2 is deleted. In the first round nothing is typed, and closing leaves the
    // row that came meanwhile.
    for (const bool edits : {false, true}) {
        object_method(box->firstin, "dblclick"_sym);
        void* const editor = jwind_owner(jwind_getat(0));
        ASSERT_NE(editor, nullptr);
        send(box, "store 2 b");
        if (edits)
            object_method(editor, "settext"_sym, "1, c;", "utf-8"_sym);
        object_method(editor, "wclose"_sym);
        EXPECT_EQ(jwind_getcount(), 0);
        send(box, "dump");
        EXPECT_EQ(sent(), edits ? "1: int 1, 0: c" : "1: int 1, 0: a, 1: int 2, 0: b");
    }
    // An edit changes only the rows that it is about, and there is one editor for all that share
    // them.
    _jbox *const one = object_box("coll twice"), *const two = object_box("coll twice");
    // The editor opens with 1 a and 2 b. Meanwhile messages change row 2 to x and add row 3. The
    // typed text differs from what was shown in row 1 alone, so just that row is taken: 2 stays x
    // though the text says b.
    send(one, "store 1 a; store 2 b");
    object_method(one->firstin, "dblclick"_sym);
    object_method(two->firstin, "dblclick"_sym);
    EXPECT_EQ(jwind_getcount(), 1);
    void* const editor = jwind_owner(jwind_getat(0));
    send(two, "store 3 c; store 2 x");
    object_method(editor, "settext"_sym, "1, d; 2, b;", "utf-8"_sym);
    object_method(editor, "wclose"_sym);
    send(two, "dump");
    EXPECT_EQ(sent(), "1: int 1, 0: d, 1: int 2, 0: x, 1: int 3, 0: c");
    object_free(one);
    object_free(two);
    object_free(box);
    // Saving the patcher takes what is typed, too. An open collective asks about nothing else.
    jpatcher_setcoll(patcher, xpcoll_new("song.zbf"_sym, 0, nullptr, 0));
    // One editor takes in text twice, first by "taketext" and then by closing. The table starts
    // with 1 1, the message makes index 1 a 5, and the typed "7 1" differs from the shown text at
    // index 0 alone. The later 2 9 stays too, which gives 7, 5 and 9.
    for (const auto& [text, first, later, typed, last, ask, answer] :
         {std::array{"table", "0 1; 1 1", "1 5", "7 1", "2 9", "0; 1; 2",
                     "0: int 7, 0: int 5, 0: int 9"},
          std::array{"text", "append a", "append b", "c", "append d", "bang",
                     "0: c, 0: b, 0: d"}}) {
        _jbox* const kept = object_box(text);
        send(kept, first);
        object_method(kept->firstin, "dblclick"_sym);
        send(kept, later);
        // Nothing was typed so far, so taking the text must neither change the contents nor make
        // the patcher unsaved.
        object_method(kept->firstin, "taketext"_sym);
        pass_time(1);
        EXPECT_FALSE(jpatcher_getdirty(patcher));
        object_method(jwind_owner(jwind_getat(0)), "settext"_sym, typed, "utf-8"_sym);
        send(kept, last);
        object_method(jwind_owner(jwind_getat(0)), "wclose"_sym);
        EXPECT_TRUE(jpatcher_getdirty(patcher));
        jpatcher_marksaved(patcher);
        send(kept, ask);
        EXPECT_EQ(sent(), answer);
        object_free(kept);
    }
}

// What others share stays when an edit lets a part begin that clears it.
TEST_F(Storage, KeepsWhatWasTypedWhenAPartBeginsAnew) {
    if (!runs_on_display())
        return;
    for (const auto& [text, typed, clears, ask, answer] :
         {std::array{"coll typed", "1, c;", "clear", "dump", "1: int 1, 0: c"},
          std::array{"table typed", "3 4", "fill 0", "1", "0: int 4"},
          std::array{"dict typed", "{\"a\": 5}", "clear", "get a", "1: a 5"}}) {
        SCOPED_TRACE(text);
        _jbox* const one = object_box(text);
        object_method(one->firstin, "dblclick"_sym);
        void* const editor = jwind_owner(jwind_getat(0));
        // The typed call puts its result here. Nothing is done with it.
        atom answered;
        object_method_typed(editor, "selectall"_sym, 0, nullptr, &answered);
        object_method(editor, "inserttext"_sym, typed, "utf-8"_sym);
        object_method(editor, "wclose"_sym);
        // The second box stands for a part that begins in an edited patcher: it shares what was
        // typed into the first, and its first message clears.
        _jbox* const two = object_box(text);
        sent();
        // Holding begins before the message and ends after it. In between, with the context of a
        // loadbang, the message must leave the shared contents alone. Holding is ended before the
        // first box is asked.
        object_method(two->firstin, "holdshared"_sym, 1L);
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, patcher);
        send(two, clears);
        eventcontext_end();
        object_method(two->firstin, "holdshared"_sym, 0L);
        send(one, ask);
        EXPECT_EQ(sent(), answer);
        object_free(one);
        object_free(two);
    }
}

static std::string text_in(void* editor) {
    char* text = nullptr;
    // The editor allocates the text and the caller frees it, so it is copied first. An editor that
    // gives none counts as an empty text.
    object_method(editor, "gettext"_sym, &text);
    const std::string copy = text ? text : "";
    sysmem_freeptr(text);
    return copy;
}

// The editor goes with the old box. What was typed stands in that of the new one.
TEST_F(Storage, KeepsWhatIsTypedWhenAnEditMakesTheBoxAnew) {
    if (!runs_on_display())
        return;
    const struct {
        // Null in ask means that closing is left out. The broken JSON can't become a dictionary,
        // but it must still stand in the new editor as it was typed.
        const char *text, *typed, *ask, *answers;
    } cases[] = {
        {"coll", "1, c;", "dump", "1: int 1, 0: c"},
        {"coll words @embed 0", "1, c;", "dump", "1: int 1, 0: c"},
        {"text", "c 5\n", "bang", "0: c 5"},
        {"table", "3 4", "1", "0: int 4"},
        {"dict", "{\"a\": 5}", "get a", "1: a 5"},
        {"dict", "{\"a\": ", nullptr, nullptr}, // no JSON yet
        {"table", nullptr, nullptr, nullptr},   // it is only open
    };
    void* const controller = jpatcher_get_controller(patcher);
    const auto do_with = [=](_jbox* box, const char* message) {
        atom a;
        atom_setobj(&a, box);
        object_method_typed(controller, gensym(message), 1, &a, nullptr);
    };
    // Each edit lets the box go and another one come in its place. The old pointer must not be
    // used after it, which is why the test finds the new box through the editor.
    const std::pair<const char*, std::function<void(_jbox*)>> edits[] = {
        {"packed", [=](_jbox* box) { do_with(box, "encapsulate"); }},
        {"deleted, and back by undo",
         [=](_jbox* box) {
             do_with(box, "removeobjects");
             EXPECT_EQ(jwind_getcount(), 0);
             jpatchercontroller_undo(controller);
         }},
        {"typed anew", [](_jbox* box) { jnewobj_enter((_jnewobj*)box); }},
    };
    for (const auto& c : cases)
        for (const auto& [name, edit] : edits) {
            SCOPED_TRACE(std::string(c.text) + " " + name);
            _jbox* const box = object_box(c.text);
            object_method(box->firstin, "dblclick"_sym);
            void* const first = jwind_owner(jwind_getat(0));
            atom answer;
            if (c.typed) {
                object_method_typed(first, "selectall"_sym, 0, nullptr, &answer);
                object_method(first, "inserttext"_sym, c.typed, "utf-8"_sym);
            }
            const std::string before = text_in(first);
            edit(box);
            // Exactly one: the old editor is closed and the new box has opened its own.
            ASSERT_EQ(jwind_getcount(), 1);
            void* const editor = jwind_owner(jwind_getat(0));
            EXPECT_EQ(text_in(editor), before);
            // An editor that was just open comes back without a mark. One with typed text has to
            // come back as unsaved, or closing it would take nothing.
            EXPECT_EQ(object_attr_getchar(editor, "dirty"_sym) != 0, c.typed != nullptr);
            void* again = nullptr;
            // The editor's owner is the object, and that object knows its box under "#B".
            object_obex_lookup(object_method(editor, "getowner"_sym), "#B"_sym, &again);
            ASSERT_NE(again, nullptr);
            if (c.ask) {
                object_method(editor, "wclose"_sym);
                sent();
                send(listen((_jbox*)again), c.ask);
                EXPECT_EQ(sent(), c.answers);
            }
            // Freeing the box closes its editor, also the one with text that could not be read.
            object_free(again);
            EXPECT_EQ(jwind_getcount(), 0);
        }
}

// Null: none is open.
static void* open_editor() {
    for (long i = 0; i < jwind_getcount(); ++i) // patchers have windows, too
        if (void* const owner = jwind_owner(jwind_getat(i)); object_classname(owner) == "jed"_sym)
            return owner;
    return nullptr;
}

// Into its editor, which opens for that.
static void type_into(_jbox* box, const char* typed) {
    // Selects all and inserts, as a user would replace the text, so the given text is the whole of
    // the new contents. Rows that it leaves out are rows that the user has deleted.
    object_method(box->firstin, "dblclick"_sym);
    void* const editor = open_editor();
    atom answer;
    object_method_typed(editor, "selectall"_sym, 0, nullptr, &answer);
    object_method(editor, "inserttext"_sym, typed, "utf-8"_sym);
}

static _jbox* box_of_editor() {
    void* box = nullptr;
    // Goes from the editor to its object and from there to the box. It is for use after edits,
    // when the box that the test began with may be gone.
    object_obex_lookup(object_method(open_editor(), "getowner"_sym), "#B"_sym, &box);
    return (_jbox*)box;
}

// Else it would go with the object that is named after the old one.
TEST_F(Storage, KeepsWhatIsTypedWhenAPartGetsAnotherArgument) {
    if (!runs_on_display())
        return;
    // Changes the argument through the controller, as the inspector would. The index -1 sets the
    // attribute as a whole.
    const auto set_argument = [this](_jbox* part, const char* argument) {
        atom holder, word = symbol_atom(argument);
        atom_setobj(&holder, part);
        jpatchercontroller_setattr(jpatcher_get_controller(patcher), 1, &holder, "args"_sym, -1, 1,
                                   &word);
    };
    const struct {
        const char *text, *typed;
        // Says whether the change of the argument has to wait. With "#1" in its text the object
        // would get another name, and the typed text would end up there. The plain "text" doesn't
        // depend on it.
        bool waits;
    } cases[] = {{"coll #1", "1, c;\n", true},
                 {"coll #1 @embed 0", "1, c;\n", true},
                 {"text #1.txt", "c 5\n", true},
                 {"table #1", "3 4", true},
                 {"text", "c 5\n", false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        write("part.zubpat", R"({"patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "a", "text": ")" +
                                 std::string(c.text) + R"("}},
            {"box": {"zubclass": "newobj", "id": "b", "text": "coll #1x"}}]}})");
        const Searched searched(id());
        _jbox* const part =
            new_box(patcher, "bpatcher", R"({"name": "part.zubpat", "args": "one"})");
        // Looks the box up at each call, as the patcher inside the part may be another one after
        // the argument has changed.
        const auto inner = [=](const char* name) {
            return jpatcher_getboxfromid((_jpatcher*)jbox_get_object(part), gensym(name));
        };
        posted(); // there is no "one.txt"
        object_method(inner("a")->firstin, "dblclick"_sym);
        ASSERT_EQ(jwind_getcount(), 1);
        atom answer;
        void* const editor = jwind_owner(jwind_getat(0));
        object_method_typed(editor, "selectall"_sym, 0, nullptr, &answer);
        object_method(editor, "inserttext"_sym, c.typed, "utf-8"_sym);
        set_argument(part, "two");
        ASSERT_EQ(jwind_getcount(), 1);
        EXPECT_EQ(text_in(jwind_owner(jwind_getat(0))), c.typed);
        // The second box shows which argument the part has: "onex" while the change waits for the
        // editor, "twox" where it was made at once. In both cases the editor still has the typed
        // text.
        EXPECT_STREQ(atom_getsym(inner("b")->text->atoms + 1)->name, c.waits ? "onex" : "twox");
        posted();
        object_free(part);
        EXPECT_EQ(jwind_getcount(), 0);
    }
}

// Messages store more while an editor is open. Closing it changes what was typed and nothing else,
// also when it has opened again since, for a box that was made anew.
TEST_F(Storage, ChangesOnlyWhatWasTypedWhereItsEditorOpensAgain) {
    if (!runs_on_display())
        return;
    const struct {
        const char *text, *before, *typed, *since, *ask, *answers;
        // For the road through a crash. What the patcher doesn't keep is lost there, so it is the
        // text of the editor alone that comes back, with row 2 as it showed it. For null the
        // answer is the same as on the other roads.
        const char* aftercrash = nullptr; // where the patcher doesn't keep the rest
    } cases[] = {
        {"coll", "store 1 a; store 2 b", "1, c; 2, b;", "store 2 x; store 3 d", "dump",
         "1: int 1, 0: c, 1: int 2, 0: x, 1: int 3, 0: d"},
        {"coll @embed 0", "store 1 a; store 2 b", "1, c; 2, b;", "store 2 x; store 3 d", "dump",
         "1: int 1, 0: c, 1: int 2, 0: x, 1: int 3, 0: d", "1: int 1, 0: c, 1: int 2, 0: b"},
        {"text", "append a", "c\n", "append b", "bang", "0: c, 0: b"},
        {"table", "0 1; 1 1", "7 1", "1 5", "0; 1", "0: int 7, 0: int 5"},
        {"dict @embed 1", "set a 1; set b 1", R"({"a": 5, "b": 1})", "set b 2", "get a; get b",
         "1: a 5, 1: b 2"},
        {"dict", "set a 1; set b 1", R"({"a": 5, "b": 1})", "set b 2", "get a; get b",
         "1: a 5, 1: b 2", "1: a 5, 1: b 1"},
        {"dict @embed 1", "setparse song title : old tempo : 90",
         R"({"song": {"title": "new", "tempo": 90}})", "set song::tempo 120",
         "get song::title; get song::tempo", "1: song::title new, 1: song::tempo 120"},
    };
    void* const controller = jpatcher_get_controller(patcher);
    const auto do_with = [=](_jbox* box, const char* message) {
        atom a;
        atom_setobj(&a, box);
        object_method_typed(controller, gensym(message), 1, &a, nullptr);
    };
    const std::pair<const char*, std::function<void(_jbox*)>> roads[] = {
        {"it stays", [](_jbox*) {}},
        {"packed", [=](_jbox* box) { do_with(box, "encapsulate"); }},
        {"deleted, and back by undo",
         [=](_jbox* box) {
             do_with(box, "removeobjects");
             jpatchercontroller_undo(controller);
         }},
        {"cut and pasted",
         [=](_jbox* box) {
             do_with(box, "cut");
             jpatchercontroller_paste(controller);
         }},
        {"typed anew", [](_jbox* box) { jnewobj_enter((_jnewobj*)box); }},
        {"after a crash",
         [this](_jbox* box) {
             // Writes down the open editors, lets the box go with its editor, and opens them again
             // for the box that stands in its place. The check in between makes sure that the
             // editor found below is a restored one.
             const Owned<_dictionary> kept(dictionary_new());
             openeditors_append(patcher, kept.get());
             reload(box);
             ASSERT_FALSE(open_editor());
             openeditors_restore(patcher, kept.get());
         }},
    };
    for (const auto& c : cases)
        for (const auto& [name, walk] : roads) {
            SCOPED_TRACE(std::string(c.text) + " " + name);
            _jbox* const box = object_box(c.text);
            send(box, c.before);
            type_into(box, c.typed);
            // Sent after the typing and before the box is made anew. The new editor must remember
            // what its text was based on, or it would take the old value of row 2 for something
            // typed.
            send(box, c.since);
            walk(box);
            ASSERT_TRUE(open_editor());
            EXPECT_TRUE(object_attr_getchar(open_editor(), "dirty"_sym));
            _jbox* const again = box_of_editor();
            const bool crashed = name == std::string("after a crash");
            // The box that stays and the one from reload have receivers. For those that the
            // controller or the new text has made they are added here.
            if (!crashed && name != std::string("it stays")) // else it has its listeners
                listen(again);
            object_method(open_editor(), "wclose"_sym);
            sent();
            send(again, c.ask);
            // The coll as an example: it had 1 a and 2 b, the user made the first c, and messages
            // made the second x and added 3 d. All three changes must be there. In a nested
            // dictionary this holds for each key inside, so the typed title stays beside the tempo
            // from the message.
            EXPECT_EQ(sent(), crashed && c.aftercrash ? c.aftercrash : c.answers);
            object_free(again);
        }
}

// Each time that the patcher is saved while the editor is open.
TEST_F(Storage, TakesTheOrderThatWasTyped) {
    if (!runs_on_display())
        return;
    const struct {
        const char *text, *before, *first, *since, *second, *ask, *answer;
    } cases[] = {
        {"coll", "store 1 a", "2, b; 1, a;", "store 4 d", "3, c; 1, a; 2, b;", "dump",
         "1: int 3, 0: c, 1: int 1, 0: a, 1: int 2, 0: b, 1: int 4, 0: d"},
        // What a message has moved stays there when only values were typed.
        {"coll", "store 1 a; store 2 b", "1, c; 2, b;", "remove 1; store 1 c", "1, e; 2, b;",
         "dump", "1: int 2, 0: b, 1: int 1, 0: e"},
        {"dict @embed 1", "set a 1", R"({"b": 2, "a": 1})", "set d 4",
         R"({"c": 3, "a": 1, "b": 2})", "getkeys", "2: c a b d"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.second);
        _jbox* const box = object_box(c.text);
        send(box, c.before);
        type_into(box, c.first);
        // Takes the text while the editor stays open, as saving does. After it the typed text is
        // the basis for what is typed next.
        object_method(box->firstin, "taketext"_sym);
        send(box, c.since);
        type_into(box, c.second);
        object_method(box->firstin, "taketext"_sym);
        send(box, c.ask);
        // In the first case the rows are 2, 1 and then 4 from the message. The text "3, 1, 2"
        // brings a new row and a new order. Those are used, and row 4, which the editor didn't
        // show, goes behind them.
        EXPECT_EQ(sent(), c.answer);
        object_free(box);
    }
}

// A message, or somebody, gives its box another name meanwhile. The editor goes on with that one.
TEST_F(Storage, TakesWhatIsTypedForTheNameThatItShowed) {
    if (!runs_on_display())
        return;
    // Two boxes share one name and the third has the other. When the first is renamed, the second
    // can tell what was left under the old name.
    _jbox *const one = object_box("dict verse"), *const two = object_box("dict verse"),
                 *const song = object_box("dict song");
    send(song, "set b 2; set c 3");
    type_into(one, R"({"a": 5})");
    // The typed text belongs to "verse" and is taken there before the name changes. After that the
    // editor shows "song", so it has no key "a" any more, and what is typed next goes there.
    send(one, "name song");
    send(two, "get a");
    EXPECT_EQ(sent(), "1: a 5");
    EXPECT_EQ(text_in(open_editor()).find("\"a\""), std::string::npos);
    type_into(one, R"({"b": 4, "c": 3})");
    object_method(open_editor(), "wclose"_sym);
    send(song, "get b; getkeys");
    send(two, "getkeys");
    EXPECT_EQ(sent(), "1: b 4, 2: b c, 2: a");
    object_free(two);
    object_free(song);

    // Undo brings it back, too.
    object_attr_setsym(one->firstin, "name"_sym, "verse"_sym);
    // The box is alone with both names by now, so nobody else would keep the 6. When undo gives it
    // back its old name, the editor has to show that text again.
    type_into(one, R"({"a": 6})");
    atom held, name = symbol_atom("song");
    atom_setobj(&held, one->firstin);
    jpatchercontroller_setattr(jpatcher_get_controller(patcher), 1, &held, "name"_sym, 0, 1, &name);
    // Under the new name there is nothing: the typed text was not taken along.
    send(one, "getkeys");
    EXPECT_EQ(sent(), "");
    jpatchercontroller_undo(jpatcher_get_controller(patcher));
    EXPECT_NE(text_in(open_editor()).find("6"), std::string::npos);
    object_method(open_editor(), "wclose"_sym);
    send(one, "get a");
    EXPECT_EQ(sent(), "1: a 6");
    object_free(one);
}

// ... go on showing what was typed in the editor of the one that goes. It has nothing to bring back
// then.
TEST_F(Storage, LeavesWhatIsTypedToOthersOfItsName) {
    if (!runs_on_display())
        return;
    void* const controller = jpatcher_get_controller(patcher);
    const struct {
        const char *text, *typed, *ask, *typedanswer, *store, *laststored;
    } cases[] = {
        {"coll staying", "1, c;", "1", "1: int 1, 0: c", "store 1 d", "1: int 1, 0: d"},
        {"coll staying @embed 0", "1, c;", "1", "1: int 1, 0: c", "store 1 d", "1: int 1, 0: d"},
        {"table staying", "0 7", "1", "0: int 7", "1 8", "0: int 8"},
        {"dict staying", R"({"a": 5})", "get a", "1: a 5", "set a 6", "1: a 6"},
    };
    for (const auto& c : cases)
        for (const char* const way :
             {"removeobjects", "cut", "delete goes", "replace goes newex 0 0 90 196617 int",
              "pastereplace source goes"}) {
            SCOPED_TRACE(std::string(c.text) + " " + way);
            _jbox *const box = object_box(c.text), *const other = object_box(c.text);
            type_into(box, c.typed);
            if (strchr(way, ' ')) {
                jbox_set_varname(box, "goes"_sym);
                jbox_set_varname(object_box("int"), "source"_sym);
                object_method_parse(patcher, "script"_sym, way, nullptr);
            } else {
                atom a = object_atom(box);
                object_method_typed(controller, gensym(way), 1, &a, nullptr);
            }
            // The editor goes with its box, and its text is taken into the data that the other box
            // still holds.
            EXPECT_FALSE(open_editor());
            send(other, c.ask);
            EXPECT_EQ(sent(), c.typedanswer);
            // Stored after the box has gone and before it comes back. The returning box must not
            // bring its old text over this newer value.
            send(other, c.store);
            if (way == std::string("removeobjects"))
                jpatchercontroller_undo(controller);
            else if (way == std::string("cut"))
                jpatchercontroller_paste(controller);
            // It may or may not be open. If it is, closing it must not change the data either.
            if (void* const editor = open_editor())
                object_method(editor, "wclose"_sym);
            send(other, c.ask);
            EXPECT_EQ(sent(), c.laststored);
            // Empties the patcher for the next round. It asks for the first object each time, as
            // freeing one may change the list.
            while (void* const each = jpatcher_get_firstobject(patcher))
                object_free(each);
        }
}

// One of them saves it where the patcher had kept none of it.
TEST_F(Storage, SavesWhatABoxLeavesToOthersOfItsName) {
    if (!runs_on_display())
        return;
    for (const char* const way : {"removeobjects", "cut"}) {
        SCOPED_TRACE(way);
        _jbox* const box = object_box("dict staying");
        // Four boxes share the name and two of them go. The dict has no "@embed 1", so the patcher
        // would not save its contents by itself.
        atom all[] = {object_atom(box), object_atom(object_box("dict staying"))};
        object_box("dict staying");
        object_box("dict staying");
        type_into(box, R"({"a": 477})");
        object_method_typed(jpatcher_get_controller(patcher), gensym(way), 2, all, nullptr);
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
        const std::string saved = read("song.zubpat");
        EXPECT_NE(saved.find("477"), std::string::npos);
        // First and last place are the same, so the text is there exactly once, though two boxes
        // that share it are left.
        EXPECT_EQ(saved.find("477"), saved.rfind("477"));
        while (void* const each = jpatcher_get_firstobject(patcher))
            object_free(each);
    }
}

// Nobody takes what is still being typed in boxes that stay.
TEST_F(Storage, LeavesItsEditorAloneWhileOtherBoxesGo) {
    if (!runs_on_display())
        return;
    void* const controller = jpatcher_get_controller(patcher);
    // The box with the editor is inside a subpatcher and the one that shares its rows is outside,
    // so an edit around the first leaves the second in place.
    _jbox* const part = new_box(patcher, "newobj", R"({"text": "p verse"})");
    _jbox* const other = object_box("coll staying");
    _jbox* const box =
        new_box((_jpatcher*)jbox_get_object(part), "newobj", R"({"text": "coll staying"})");
    send(other, "store 1 a");
    // The editor still belongs to the same box, is marked as unsaved, and the other box still
    // gives the old "a". So the text was neither lost nor taken.
    const auto expect_typed = [&] {
        ASSERT_TRUE(open_editor());
        EXPECT_EQ(box_of_editor(), box);
        EXPECT_TRUE(object_attr_getchar(open_editor(), "dirty"_sym));
        send(other, "1");
        EXPECT_EQ(sent(), "1: int 1, 0: a");
    };

    // Undo in another patcher, where a script has deleted one of the boxes.
    _jpatcher* const second = new_patcher();
    atom two[] = {object_atom(new_box(second, "newobj", R"({"text": "int"})")),
                  object_atom(new_box(second, "newobj", R"({"text": "int"})"))};
    object_method_typed(jpatcher_get_controller(second), "copy"_sym, 2, two, nullptr);
    jpatchercontroller_paste(jpatcher_get_controller(second));
    // One of the two pasted boxes is freed behind the controller's back. Undo then finds a box
    // missing, and two are left as before the paste. None of this concerns the editor in the other
    // patcher.
    object_free(second->boxes->tail->thing);
    type_into(box, "1, c;");
    jpatchercontroller_undo(jpatcher_get_controller(second));
    EXPECT_EQ(second->boxes->count, 2);
    expect_typed();
    object_free(second);

    // The patcher around it gets another name.
    jpatchercontroller_entertext(controller, part, 0, "p chorus");
    expect_typed();
    jpatchercontroller_undo(controller);
    expect_typed();

    // Now the subpatcher is replaced, and the box with the editor goes for good. This is the
    // moment to take its text, and the other box answers "c".
    jpatchercontroller_entertext(controller, part, 0, "int");
    EXPECT_FALSE(open_editor());
    send(other, "1");
    EXPECT_EQ(sent(), "1: int 1, 0: c");
    while (void* const each = jpatcher_get_firstobject(patcher))
        object_free(each);
}

// The boxes that it is pasted over have gone with all that they held.
TEST_F(Storage, BringsWhatWasBeingTypedInPlaceOfOtherBoxes) {
    if (!runs_on_display())
        return;
    void* const controller = jpatcher_get_controller(patcher);
    _jbox* const box = object_box("coll");
    // The atoms are made while both boxes exist: the first is cut, and the second is what the
    // paste puts it in place of.
    atom goes = object_atom(box), old = object_atom(object_box("int"));
    type_into(box, "1, c;");
    object_method_typed(controller, "cut"_sym, 1, &goes, nullptr);
    EXPECT_FALSE(open_editor());
    object_method_typed(controller, "pastereplace"_sym, 1, &old, nullptr);
    ASSERT_TRUE(open_editor());
    EXPECT_EQ(text_in(open_editor()), "1, c;");
    while (void* const each = jpatcher_get_firstobject(patcher))
        object_free(each);
}

// The text on the clipboard goes on saying it. Another program opens it, too, unless others have
// the contents there.
TEST_F(Storage, OpensOnceWhatWasBeingTypedInACutBox) {
    if (!runs_on_display())
        return;
    void* const controller = jpatcher_get_controller(patcher);
    _jbox* const box = object_box("coll pasted");
    send(box, "store 1 a");
    type_into(box, "1, c;");
    atom a;
    atom_setobj(&a, box);
    object_method_typed(controller, "cut"_sym, 1, &a, nullptr);
    jpatchercontroller_paste(controller);
    ASSERT_TRUE(open_editor());
    _jbox* const first = listen(box_of_editor());
    object_method(open_editor(), "wclose"_sym);
    // Closing has taken the text, and the row is changed after that. If a second paste opened the
    // editor again, its text would stand against this newer value.
    send(first, "store 1 d");
    jpatchercontroller_paste(controller);
    EXPECT_FALSE(open_editor());
    const sysmem_handle text = sysmem_newhandle(0);
    long length = 0;
    systemclip_gettext(&length, text);
    // Puts the same text back as foreign contents, so the program can't recognize its own
    // clipboard. As the first box still has the rows, no editor opens this time either.
    systemclip_puttext(*text, length); // as if it came from elsewhere
    jpatchercontroller_paste(controller);
    EXPECT_FALSE(open_editor());
    send(first, "1");
    EXPECT_EQ(sent(), "1: int 1, 0: d");
    // With all boxes gone nobody has the contents, and the text on the clipboard is the last place
    // that does. So the paste opens the editor again.
    while (void* const each = jpatcher_get_firstobject(patcher))
        object_free(each);
    jpatchercontroller_paste(controller);
    EXPECT_TRUE(open_editor());
    // Others have the name by now, and an editor that is open.
    _jbox* const last = box_of_editor();
    atom_setobj(&a, last);
    object_method_typed(controller, "cut"_sym, 1, &a, nullptr);
    _jbox* const other = object_box("coll pasted");
    send(other, "store 1 e");
    // The name is in use and has an open editor with other rows. The pasted text must not replace
    // that one, so it gets a window of its own. The set has both texts, whatever their order.
    object_method(other->firstin, "dblclick"_sym);
    jpatchercontroller_paste(controller);
    sched_dequeue();
    std::set<std::string> texts;
    for (long i = 0; i < jwind_getcount(); ++i)
        texts.insert(text_in(jwind_owner(jwind_getat(i))));
    EXPECT_EQ(texts, (std::set<std::string>{"1, e;\r", "1, c;"}));
    for (void* editor; (editor = open_editor());)
        object_free(editor);
    sysmem_freehandle(text);
}

// Who cancels that question finds the edits of all others.
TEST_F(Storage, AsksAboutWhatIsBeingTypedBeforeAnyWindowCloses) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    // Static, as a lambda that is turned into a function pointer can't capture local variables.
    static std::string s_asked;
    g_desktop.advise = [](void*, const char*, const char*, const char* one, const char* two,
                          const char*, long, long, long) -> long {
        // The first question gets "Don't Save" and those after it "Cancel". The result is the
        // number of the button whose label that is: 1 for the first, 3 for the second and 2 for
        // the remaining one.
        const std::string button = s_asked.empty() ? "Don't Save" : "Cancel";
        s_asked += button + " ";
        return button == one ? 1 : button == two ? 3 : 2;
    };
    object_method(patcher, "vis"_sym);
    for (const bool inside : {false, true}) // a part with a file of its own, which is edited there
        for (const auto& [text, typed] :
             {std::pair("table", "0 477"), {"coll", "1, verse;"}, {"text", "verse"}}) {
            SCOPED_TRACE(std::string(text) + (inside ? " inside" : ""));
            _jbox* const part = new_box(patcher, "newobj", R"({"text": "p part"})");
            auto* const inner = (_jpatcher*)jbox_get_object(part);
            // A path other than 0 makes the inner patcher count as a file of its own, so its edits
            // are asked about there.
            inner->path = 1;
            _jbox* const box = new_box(inside ? inner : patcher, "newobj",
                                       (R"({"text": ")" + std::string(text) + "\"}").c_str());
            type_into(box, typed);
            jpatcher_marksaved(patcher);
            jpatcher_marksaved(inner);
            _jpatcher* const other = new_patcher();
            // Remembers the id, as the patcher itself may be freed by the closing. Looking it up
            // afterwards tells whether it is still there.
            symbol* const id = jpatcher_patcherid(other);
            object_method(other, "vis"_sym);
            edit(other);
            s_asked = "";
            EXPECT_EQ(jwind_closeall(nullptr), -1);
            // The two answers with their blanks are 11 and 7 characters, 18 together. So there
            // were two questions at least, and the second was cancelled.
            EXPECT_EQ(s_asked.substr(0, 18), "Don't Save Cancel ");
            auto* const left = (_jpatcher*)jpatcher_frompatcherid(id);
            EXPECT_TRUE(left && jpatcher_getdirty(left));
            if (left)
                object_free(left);
            object_free(box);
            object_free(part);
        }
}

// While another open file brought those that it shows.
TEST_F(Storage, AsksWhichDataAFileGetsThatAClockHasChanged) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    static std::string s_asked, s_button;
    g_desktop.advise = [](void*, const char* question, const char*, const char* one,
                          const char* two, const char*, long, long, long) -> long {
        // The question is written down too. The button is found by its label, so the test doesn't
        // depend on where it stands in the dialog.
        s_asked += question;
        return s_button == one ? 1 : s_button == two ? 3 : 2;
    };
    // Writes a patcher with one coll, whose row 1 has the given word, and opens it. All of these
    // files use the name "words".
    const auto open = [this](const char* file, const std::string& row) {
        write(file, R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"zubclass": "newobj",
            "id": "a", "text": "coll words", "rows": [1, 1, ")" +
                        row + R"("]}}]}})");
        auto* const p = (_jpatcher*)fileload(file, id());
        sched_dequeue();
        return p;
    };
    // The context says that the message comes from the scheduler, so it isn't taken for something
    // that the user did.
    const auto change = [](_jpatcher* p) {
        eventcontext_begin(EVENTCONTEXT_SCHEDULER, EVENTVARIANT_NONE, nullptr, nullptr);
        send((_jbox*)jpatcher_get_firstobject(p), "store 2 clock");
        eventcontext_end();
        sched_dequeue();
    };
    for (const std::string button : {"Cancel", "Keep Own", "Replace"}) {
        SCOPED_TRACE(button);
        // The first file brings the row "theirs". The second has "own" on the disk, but its coll
        // joins the name and shows the other's rows. Saving it would replace data that the user
        // has not seen changing.
        _jpatcher *const first = open("a.zubpat", "theirs"), *const second =
                                                                 open("b.zubpat", "own");
        object_method(second, "vis"_sym);
        change(second);
        s_asked = "";
        s_button = button;
        handle_messages(30);
        ASSERT_EQ(jwind_getcount(), 1);
        void* const window = jwind_getat(0);
        // A cancelled question gives -1, and the file stays as it was. "Keep Own" saves the
        // patcher with its old rows, "Replace" with the shared ones and the row of the clock.
        EXPECT_EQ(jwind_save(window), button == "Cancel" ? -1 : 0);
        EXPECT_EQ(s_asked, "Replace the data of coll words in this file?");
        const std::string saved = read("b.zubpat");
        EXPECT_EQ(saved.find("own") == std::string::npos, button == "Replace");
        EXPECT_EQ(saved.find("clock") != std::string::npos, button == "Replace");
        // Another change and another save: a decision that was made holds, so there is no second
        // question. After a cancel nothing was decided, and it is asked again.
        change(second);
        s_asked = "";
        jwind_save(window);
        EXPECT_EQ(s_asked.empty(), button != "Cancel"); // once is enough
        object_free(second);
        object_free(first);
        posted();
    }
}

// As the lens shows it.
TEST_F(Storage, AsksAboutWhatIsBeingTypedWhileAnotherViewHasNoWindow) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    static std::string s_asked;
    g_desktop.advise = [](void*, const char* question, const char*, const char* one,
                          const char* two, const char*, long, long, long) -> long {
        s_asked += question;
        // Finds "Cancel" among the labels and returns its number, so closing is stopped whatever
        // was asked.
        return !strcmp("Cancel", one) ? 1 : !strcmp("Cancel", two) ? 3 : 2;
    };
    object_method(patcher, "vis"_sym);
    atom arguments[] = {object_atom(patcher), symbol_atom("")};
    // A second view of the same patcher without a window. The number of views must not lead to the
    // belief that the patcher stays open when its one window closes.
    void* const lens = object_new_typed("nobox"_sym, "patcherview"_sym, 2, arguments);
    for (const auto& [text, typed] : {std::pair("table", "0 477"),
                                      {"coll", "1, verse;"},
                                      {"text", "verse"},
                                      {"dict", "{\"a\": \"verse\"}"}}) {
        SCOPED_TRACE(text);
        _jbox* const box =
            new_box(patcher, "newobj", (R"({"text": ")" + std::string(text) + "\"}").c_str());
        type_into(box, typed);
        // After the typing, so the patcher looks saved. What is left to ask about is the text in
        // the editor.
        jpatcher_marksaved(patcher);
        s_asked = "";
        object_method(patcher, "wclose"_sym);
        EXPECT_NE(s_asked.find("Save changes"), std::string::npos) << s_asked;
        // The cancel has kept the window, so the next round starts with it.
        ASSERT_EQ(object_attr_getlong(patcher, "numwindowviews"_sym), 1);
        object_free(box);
    }
    object_free(lens);
}

// As before its project is archived, which takes the file from the disk.
TEST_F(Storage, AsksAboutWhatIsBeingTypedBeforeItsFileIsCopied) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    static int s_asked;
    // Set again here, as a static variable keeps its value when the test is repeated in one run.
    s_asked = 0;
    g_desktop.advise = [](void*, const char*, const char*, const char* one, const char*,
                          const char*, long, long, long) -> long {
        ++s_asked;
        return strcmp(one, "Save") ? 0 : 1;
    };
    _jbox* const box = object_box("coll");
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
    object_method(patcher, "vis"_sym);
    type_into(box, "1, verse;");
    // The predicate picks the files that matter by their ending. The editor belongs to such a
    // patcher, so one question is enough to get its text into the file.
    EXPECT_TRUE(save_editedfiles([](const std::string& path) { return path.ends_with("pat"); }));
    EXPECT_EQ(s_asked, 1);
    EXPECT_NE(read("song.zubpat").find("verse"), std::string::npos);
    object_free(box);
}

// Of a part that has no window any more.
TEST_F(Storage, AsksAboutWhatIsBeingTypedInAPartBeforeItsFileIsCopied) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char*, const char* one, const char*,
                          const char*, long, long, long) -> long { return !strcmp(one, "Save"); };
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "coll"}}]}})");
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
    // The part is found by its plain name, so its folder has to be the default one before the box
    // is made.
    path_setdefault(id(), 0);
    // The first condition fits the outer patcher's file as well as the part's, the second the
    // part's alone. In both rounds the typed text has to reach the file of the part.
    for (const auto& [typed, wanted] :
         {std::pair("chorus", "pat"), {"solo", "verse.zubpat"}}) { // as for a collective
        _jbox* const part = object_box("verse");
        auto* const inner = (_jpatcher*)jbox_get_object(part);
        ASSERT_TRUE(jpatcher_is_patcher(inner));
        object_method(patcher, "vis"_sym);
        type_into((_jbox*)jpatcher_get_firstobject(inner),
                  ("1, " + std::string(typed) + ";").c_str());
        const auto concerned = [wanted](const std::string& path) { return path.ends_with(wanted); };
        EXPECT_TRUE(save_editedfiles(concerned));
        EXPECT_NE(read("verse.zubpat").find(typed), std::string::npos) << typed;
        object_free(part);
    }
}

// After a crash, when its plug-in has gone.
TEST_F(Storage, LeavesWhatWasBeingTypedInANewWindowWhereItsObjectIsMissing) {
    if (!runs_on_display())
        return;
    _jbox* const box = object_box("coll");
    // Copied as text before the box is freed. The next box gets this id and so takes its place.
    const std::string place = jbox_get_id(box)->name;
    type_into(box, "1, verse;");
    const Owned<_dictionary> kept(dictionary_new());
    // Returns the number of editors that were written down, one here.
    EXPECT_EQ(openeditors_append(patcher, kept.get()), 1);
    object_free(box);
    ASSERT_EQ(jwind_getcount(), 0);
    new_box(patcher, "newobj", (R"({"text": "unheardof", "id": ")" + place + "\"}").c_str());
    posted();
    openeditors_restore(patcher, kept.get());
    // No object can take the text, so it comes back in a window by itself. It is marked as
    // unsaved, since it stands nowhere else.
    ASSERT_EQ(jwind_getcount(), 1);
    void* const editor = jwind_owner(jwind_getat(0));
    EXPECT_EQ(text_in(editor), "1, verse;");
    EXPECT_TRUE(object_attr_getchar(editor, "dirty"_sym));
    object_free(editor);
}

// The editor stays open, and its patcher is as saved as it looks, also where others have the same
// contents. What the file doesn't have stays unsaved in the editor, and comes back after a crash.
TEST_F(Storage, SavesWhatIsBeingTyped) {
    if (!runs_on_display())
        return;
    const struct {
        const char *text, *typed, *saved;
        // False where the patcher doesn't keep the contents. There the file lacks the text, and
        // the editor must go on showing that it is unsaved.
        bool infile = true;
    } cases[] = {
        {"coll", "1, verse;", "verse"},
        {"coll @embed 0", "1, verse;", "verse", false},
        {"coll typedrows", "1, verse;", "verse"},
        {"text", "verse 5\n", "verse 5"},
        {"table typednumbers", "3 477", "477"},
        {"dict", R"({"a": "verse"})", "verse"},
        {"dict typeddict @embed 1", R"({"a": "verse"})", "verse"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // The second box shares the contents where there is a name. It must not make the patcher
        // unsaved again when the text is taken for saving.
        _jbox *const box = object_box(c.text), *const other = object_box(c.text);
        object_method(box->firstin, "dblclick"_sym);
        void* const editor = jwind_owner(jwind_getat(0));
        ASSERT_NE(editor, nullptr);
        atom answer;
        object_method_typed(editor, "selectall"_sym, 0, nullptr, &answer);
        object_method(editor, "inserttext"_sym, c.typed, "utf-8"_sym);
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
        EXPECT_EQ(read("song.zubpat").find(c.saved) != std::string::npos, c.infile);
        EXPECT_EQ(object_attr_getchar(editor, "dirty"_sym), !c.infile);
        // Changes are told through the queue, so a mark that comes late would show after these two
        // passes.
        sched_dequeue();
        sched_dequeue();
        EXPECT_EQ(jpatcher_getdirty(patcher), 0);
        object_method(editor, "wclose"_sym);
        object_free(box);
        object_free(other);
        sent();
    }
}

// The other file is a copy: the patcher's own has it, too.
TEST_F(Storage, SavesWhatItsEditorHasSavedElsewhere) {
    if (!runs_on_display())
        return;
    for (const auto& [text, typed] :
         {std::pair{"text", "verse 477\n"}, {"coll", "1, verse 477;"}, {"table", "3 477"}}) {
        SCOPED_TRACE(text);
        _jbox* const box = object_box(text);
        type_into(box, typed);
        // Marked as saved after the typing: the mark that is checked below has to come from saving
        // the copy.
        jpatcher_marksaved(patcher);
        EXPECT_EQ((long)object_method(open_editor(), "saveto"_sym, "copy.txt", (long)id()), 0);
        EXPECT_EQ(read("copy.txt"), typed);
        // Saving elsewhere has taken the text into the object, and the patcher's file doesn't have
        // it yet. If the patcher looked saved now, closing it would lose the text without a
        // question.
        EXPECT_NE(jpatcher_getdirty(patcher), 0);
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
        EXPECT_NE(read("song.zubpat").find("477"), std::string::npos);
        object_method(open_editor(), "wclose"_sym);
        object_free(box);
        sent();
    }
}

// Nobody else keeps it: the patcher doesn't.
TEST_F(Storage, SavesWhatIsTypedIntoTheFileThatAloneHoldsIt) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    static std::string s_asked;
    static long s_button;
    s_asked = "";
    s_button = ADVISE_FIRST;
    g_desktop.advise = [](void*, const char* question, const char*, const char*, const char*,
                          const char*, long, long, long) -> long {
        s_asked += question;
        return s_button;
    };
    write("other.txt", "1, one;\n");
    _jbox* const box = object_box(R"(coll \")" + folder.string() + R"(/other.txt\" @embed 0)");
    type_into(box, "1, two;\n");
    // Saves the editor's own window. Its contents belong to the file that the coll names, so they
    // go there without a question, and the coll answers with them at once.
    EXPECT_EQ(jwind_save(object_attr_getobj(open_editor(), "wind"_sym)), 0);
    EXPECT_EQ(read("other.txt"), "1, two;\n");
    EXPECT_FALSE(object_attr_getchar(open_editor(), "dirty"_sym));
    send(box, "1");
    EXPECT_EQ(sent(), "1: int 1, 0: two");
    object_method(open_editor(), "wclose"_sym);
    EXPECT_EQ(s_asked, "");

    write("other.txt", "1, theirs;\n"); // which this coll has never read
    type_into(box, "1, three;\n");
    // Saving the patcher can't help here: with "@embed 0" it has no rows, and it must not write
    // the other file by the way. The text stays in the editor until that is closed.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
    EXPECT_EQ(read("other.txt"), "1, theirs;\n");
    // Now the question comes and gets its first button. The file was changed from outside since
    // the coll saw it, so that version is put aside before "three" is written.
    object_method(open_editor(), "wclose"_sym);
    EXPECT_NE(posted().find("is kept in other (replaced).txt"), std::string::npos);
    EXPECT_EQ(s_asked, "Save changes to other.txt before closing?");
    EXPECT_EQ(read("other.txt"), "1, three;\n");
    EXPECT_FALSE(open_editor());
    send(box, "write \"" + folder.string() + "/other.txt\""); // it knows that this is its own
    EXPECT_EQ(posted(), "");

    s_button = ADVISE_THIRD; // "Don't Save"
    // The text is thrown away in the end. A save of the patcher in between must not have slipped
    // it into the coll or its file, and undoing the typing must not make a difference either.
    for (const char* const meanwhile : {"", "saved", "saved, undone"}) {
        SCOPED_TRACE(meanwhile);
        type_into(box, "1, nonsense;\n");
        if (*meanwhile) {
            EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
        }
        atom answer;
        if (strstr(meanwhile, "undone"))
            object_method_typed(open_editor(), "undo"_sym, 0, nullptr, &answer);
        object_method(open_editor(), "wclose"_sym);
        EXPECT_FALSE(open_editor());
        EXPECT_EQ(read("other.txt"), "1, three;\n");
        send(box, "1");
        EXPECT_EQ(sent(), "1: int 1, 0: three");
    }
    object_free(box);
    sent();
}

// Nobody can save into the file there.
TEST_F(Storage, TakesWhatIsTypedInACollective) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    static std::string s_asked;
    s_asked = "";
    g_desktop.advise = [](void*, const char* question, const char*, const char*, const char*,
                          const char*, long, long, long) -> long {
        s_asked += question;
        return ADVISE_FIRST;
    };
    project_init();
    packages_fillupcalls();
    xpcoll_init();
    write("source/words.txt", "1, one;\n");
    write("source/song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [{"box": {
        "zubclass": "newobj", "id": "a", "text": "coll words.txt @embed 0"}}]}})");
    void* const song = fileload("song.zubpat", id("source"));
    void* const list = dependencylist_new(song);
    xpcoll* made = nullptr;
    ASSERT_EQ(xpcoll_beginwrite("song.zbf", id(), &made), 0);
    EXPECT_EQ(dependencylist_buildcollective(list, made, 1), 0);
    EXPECT_EQ(xpcoll_endwrite(made), 0);
    for (void* const each : {(void*)made, list, song})
        object_free(each);
    // With the folder gone, the words can come from the collective alone, and there is no file
    // that an editor could save into.
    std::filesystem::remove_all(folder / "source");
    posted();
    static _jpatcher* s_loaded;
    xpcoll* const x = xpcoll_open("song.zbf", id(), 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(x);
    // The callback gets each document as it is opened. It ties the patcher to the collective and
    // remembers it for the test, in a static variable, as it can't capture a local one.
    xpcoll_setclientcallback(
        x, this, (method) + [](void*, xpcoll* x, void* document) {
            jpatcher_setcoll(s_loaded = (_jpatcher*)document, x);
        });
    xpcoll_load(x, 0, nullptr);
    _jbox* const box = listen(jpatcher_getboxfromid(s_loaded, "a"_sym));
    type_into(box, "1, two;\n");
    // There is no file to be saved, so closing asks nothing and takes the text into the coll for
    // as long as it is open.
    object_method(open_editor(), "wclose"_sym);
    EXPECT_FALSE(open_editor());
    EXPECT_EQ(s_asked, "");
    send(box, "1");
    EXPECT_EQ(sent(), "1: int 1, 0: two");
    object_free(s_loaded);
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
}

// It is an edit of the patcher's file, which has it once that is saved. A newer file replaces it.
TEST_F(Storage, TellsNobodyThatMessagesChangedWhatWasTyped) {
    if (!runs_on_display())
        return;
    for (const auto& [text, typed] : {std::pair{"text", "verse 5\n"},
                                      {"coll", "1, verse;"},

                                      {"dict @embed 1", R"({"a": "verse"})"}}) {
        SCOPED_TRACE(text);
        _jbox* const box = object_box(text);
        type_into(box, typed);
        object_method(open_editor(), "wclose"_sym);
        const Owned<_dictionary> told(dictionary_new());
        // What is told goes over to a box that is made from a newer file. Typed text is an edit of
        // this file instead, so the dictionary stays empty.
        object_method(box->firstin, "appendtold"_sym, told.get());
        EXPECT_EQ(dictionary_getentrycount(told.get()), 0);
        object_free(box);
        sent();
    }
}

// As templates and collectives are made. The patcher's own file still lacks it.
TEST_F(Storage, CopiesWhatIsBeingTyped) {
    if (!runs_on_display())
        return;
    _jbox* const box = object_box("coll");
    // The patcher is saved first, so the mark at the end comes from the typed text and not from
    // making the box.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "song.zubpat", id(), 0), 0);
    object_method(box->firstin, "dblclick"_sym);
    void* const editor = jwind_owner(jwind_getat(0));
    ASSERT_NE(editor, nullptr);
    atom answer;
    object_method_typed(editor, "selectall"_sym, 0, nullptr, &answer);
    object_method(editor, "inserttext"_sym, "1, verse;", "utf-8"_sym);
    const sysmem_handle text = sysmem_newhandle(0);
    object_method(patcher, "savetohandle"_sym, text);
    EXPECT_NE(std::string(*text, sysmem_handlesize(text)).find("verse"), std::string::npos);
    sysmem_freehandle(text);
    // A copy was written and not the patcher's file, so the patcher still counts as unsaved.
    EXPECT_TRUE(jpatcher_getdirty(patcher));
    object_free(box);
}

// Whoever pastes a copy elsewhere and closes the first one has all of it.
TEST_F(Storage, CopiesBoxesWithWhatIsBeingTyped) {
    if (!runs_on_display())
        return;
    void* const controller = jpatcher_get_controller(patcher);
    const struct {
        const char *text, *typed, *ask, *answers;
    } cases[] = {
        {"coll", "1, c;", "1", "1: int 1, 0: c"},
        {"text", "c 5\n", "bang", "0: c 5"},
        {"table", "3 4", "1", "0: int 4"},
        {"dict", R"({"a": 5})", "get a", "1: a 5"},
    };
    // New boxes are put at the end of the list, so the last one is the copy. It works for the
    // outer patcher and for the one in a copied part.
    const auto last_box = [](void* in) { return (_jbox*)((_jpatcher*)in)->boxes->tail->thing; };
    for (const auto& c : cases)
        for (const char* const way : {"copy", "duplicate", "script"})
            for (const bool inside : {false, true}) {
                SCOPED_TRACE(std::string(c.text) + " " + way + (inside ? " in a subpatcher" : ""));
                _jbox* const part =
                    inside ? new_box(patcher, "newobj", R"({"text": "p verse"})") : nullptr;
                _jbox* const box =
                    inside ? new_box((_jpatcher*)jbox_get_object(part), "newobj",
                                     (R"({"text": ")" + std::string(c.text) + "\"}").c_str())
                           : object_box(c.text);
                type_into(box, c.typed);
                // In a subpatcher it is the box around it that is copied, and the contents of the
                // inner one have to come along.
                atom a = object_atom(inside ? part : box);
                if (way == std::string("script")) {
                    jbox_set_varname(a.value.as_obj, "source"_sym);
                    jbox_set_varname(object_box("int"), "goes"_sym);
                    object_method_parse(patcher, "script"_sym, "pastereplace source goes", nullptr);
                } else {
                    object_method_typed(controller, gensym(way), 1, &a, nullptr);
                    if (way == std::string("copy"))
                        jpatchercontroller_paste(controller);
                }
                // Copying leaves the editor where it was: with the first box, which is still being
                // edited.
                EXPECT_EQ(box_of_editor(), box);
                // The first one goes before the copy is asked. The answer shows that the copy had
                // the typed text itself and did not get it from a box that shares it.
                object_free(a.value.as_obj);
                EXPECT_FALSE(open_editor());
                _jbox* const copy = last_box(patcher);
                sent();
                send(listen(inside ? last_box(jbox_get_object(copy)) : copy), c.ask);
                EXPECT_EQ(sent(), c.answers);
                while (void* const each = jpatcher_get_firstobject(patcher))
                    object_free(each);
            }
}

// What others have under the new name stays, and a file that is named is read.
TEST_F(Storage, KeepsItsContentsWhenItsBoxIsTypedAnew) {
    write("words.txt", "1, la;\n");
    write("song.txt", "0 144 72 90;\n");
    const std::string file = "\"" + folder.string() + "/words.txt\"";
    const std::string song = "\"" + folder.string() + "/song.txt\"";
    const std::string note = "record; 144; 60; 100; stop";
    const struct {
        // Three rules, by example. A new name that nobody uses takes the old contents along: "coll
        // other" answers a. A name in use, or a file that can be read, wins: "coll taken" gives b,
        // also "coll empty", which gives nothing. Another class gets nothing: a recording in "seq"
        // isn't there in "follow". A file that is missing, as in "seq missing.mid", leaves the old
        // contents.
        std::string before, messages, after, ask, answers;
    } cases[] = {
        {"coll", "store 1 a", "coll other", "1", "1: int 1, 0: a"},
        {"coll @embed 0", "store 1 a", "coll other @embed 0", "1", "1: int 1, 0: a"},
        {"coll @embed 0", "store 1 a", "coll " + file + " @embed 0", "1", "1: int 1, 0: la"},
        {"coll", "store 1 a", "coll taken", "1", "1: int 1, 0: b"},
        {"coll", "store 1 a", "coll empty", "1", ""},
        {"coll @embed 0", "store 1 a", "coll empty", "1", ""},
        {"table", "1 7", "table other", "1", "0: int 7"},
        {"dict", "set a 5", "dict other", "get a", "1: a 5"},
        {"dict @embed 1", "set a 5", "dict other", "get a", "1: a 5"},
        {"dict", "set a 5", "dict takendict", "get a", "1: a 6"},
        {"dict @embed 1", "set a 5", "dict takendict", "get a", "1: a 6"},
        {"seq", note, "seq", "print", "midiseq:\n144 60 100\n128 60 64"},
        {"seq", note, "seq missing.mid", "print", "midiseq:\n144 60 100\n128 60 64"},
        {"seq", note, "seq " + song, "print", "midiseq:\n144 72 90"},
        {"seq", note, "follow", "print", "no sequence"},
        {"follow", "record; 60; stop", "follow -o", "print", "midiseq:\n144 60 60"},
        {"follow", "record; 60; stop", "follow " + song + " 3", "print", "midiseq:\n144 72 90"},
    };
    // These hold the names during all cases. Without them the names would be free, and the typed
    // box would bring its own rows there.
    _jbox *const rows = object_box("coll taken"), *const values = object_box("dict takendict"),
                 *const empty = object_box("coll empty");
    send(rows, "store 1 b");
    send(values, "set a 6");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.before + ", " + c.after);
        _jbox* const box = object_box(c.before);
        symbol* const id = jbox_get_id(box);
        send(box, c.messages);
        object_method(box->textfield, "settext"_sym, c.after.c_str());
        jnewobj_enter((_jnewobj*)box);
        _jbox* const again = listen(jpatcher_getboxfromid(patcher, id));
        sent();
        posted();
        send(again, c.ask);
        // Sequences print their contents and the others send them. One of the two is empty, so
        // both can be compared as one text.
        EXPECT_EQ(sent() + without_times(posted()), c.answers);
        object_free(again);
    }
    object_free(rows);
    object_free(values);
    object_free(empty);
}

// Also what other makers' objects say they have changed stays when the part's file does.
TEST_F(Storage, GoesAlongInAPartThatGetsAnotherArgument) {
    write("part.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "coll"}}]}})");
    const Searched searched(id());
    _jbox* part = object_box("part 1");
    // Asks the box each time, as the part is opened anew with its new argument and has another
    // patcher then.
    const auto own = [&] { return (_jpatcher*)jbox_get_object(part); };
    send(jpatcher_getboxfromid(own(), "a"_sym), "store 1 a");
    const auto rows = [&] {
        _jbox* const box = listen(jpatcher_getboxfromid(own(), "a"_sym));
        sent();
        send(box, "1");
        return sent();
    };
    EXPECT_EQ(rows(), "1: int 1, 0: a");
    // Runs what the message has put into the queue before the part is replaced.
    sched_dequeue();
    sched_dequeue();
    symbol* const name = jbox_get_id(part);
    object_method(part->textfield, "settext"_sym, "part 2");
    jnewobj_enter((_jnewobj*)part);
    part = jpatcher_getboxfromid(patcher, name);
    EXPECT_EQ(rows(), "1: int 1, 0: a");
    // The rows were stored by a message, so bringing them along doesn't count as an edit of the
    // part's file.
    EXPECT_FALSE(own()->editedabstraction);
    const _jpatcher* const before = own();
    // The part says that it has changes and then hears that its file is another. It must stay,
    // which the same pointer shows, as reading the file would replace it.
    object_attr_setlong(own(), "dirty"_sym, 1);
    object_method(own(), "filechanged"_sym);
    EXPECT_EQ(own(), before);
    posted();
    object_free(part);
}

// The old object leaves what it held to one of its class, not to those in the file.
TEST_F(Storage, BringsTheContentsOfAFileWhoseNameIsTypedOverAnotherObject) {
    // Makes the folder part of the search path, so that "verse" as the text of a box finds the
    // patcher.
    path_addpath(id(), 0, 0);
    const char* const cases[][2] = {
        {"coll", "store 1 verse"}, {"text", "append verse"}, {"dict @embed 1", "set a verse"}};
    // The file is made with one filled object in it, which is then freed. From here on the word
    // "verse" stands in the file alone.
    for (const auto& [text, message] : cases) {
        _jbox* const inside = object_box(text);
        send(inside, message);
        EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "verse.zubpat", id(), 0), 0);
        object_free(inside);
        // The box begins as an empty object, perhaps of the same class as the one in the file.
        // Handing its emptiness to that one would delete what the file brings.
        for (const char* before : {"coll", "dict", "seq"}) {
            SCOPED_TRACE(std::string(text) + " in place of " + before);
            _jbox* const box = object_box(before);
            symbol* const place = jbox_get_id(box);
            object_method(box->textfield, "settext"_sym, "verse");
            jnewobj_enter((_jnewobj*)box);
            _jbox* const again = jpatcher_getboxfromid(patcher, place);
            ASSERT_TRUE(jpatcher_is_patcher(again->firstin));
            // The inner patcher is saved once more to see what it holds, as its object has no
            // receivers.
            jpatcher_saveto((_jpatcher*)again->firstin, nullptr, "again.zubpat", id(), 0);
            EXPECT_NE(read("again.zubpat").find("verse"), std::string::npos);
            object_free(again);
        }
    }
}

// They open with the document, not with each copy of it.
TEST_F(Storage, LeavesTheWindowsInsideAFileClosedInABox) {
    path_addpath(id(), 0, 0);
    _jbox* const part = new_box(patcher, "newobj", R"({"text": "p deep", "patcher": {}})");
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "verse.zubpat", id(), 0), 0);
    std::string text = read("verse.zubpat");
    // The first "patcher" is the document itself and the second is the one in its box. The mark
    // for an open window is put right behind the brace of the second.
    const size_t inner = text.find("\"patcher\"", text.find("\"patcher\"") + 1);
    ASSERT_NE(inner, text.npos);
    write("verse.zubpat", text.insert(text.find('{', inner) + 1, "\"visible\": 1,"));
    // The id is in the file too, so the same inner box can be found in the copy.
    symbol* const id = jbox_get_id(part);
    _jbox* const box = object_box("coll");
    symbol* const place = jbox_get_id(box);
    object_method(box->textfield, "settext"_sym, "verse");
    jnewobj_enter((_jnewobj*)box);
    _jbox* const copy = jpatcher_getboxfromid(patcher, place);
    ASSERT_TRUE(jpatcher_is_patcher(copy->firstin));
    void* const inside = jbox_get_object(jpatcher_getboxfromid((_jpatcher*)copy->firstin, id));
    ASSERT_TRUE(jpatcher_is_patcher(inside));
    EXPECT_FALSE(jpatcher_get_firstview(inside));
}

TEST_F(Storage, TellsOfChangesOnce) {
    int told = 0;
    Listener listener([&](symbol* message, void*, void*) { told += message == "modified"_sym; });
    for (const char* text : {"coll a", "table b", "text"}) {
        SCOPED_TRACE(text);
        _jbox *const box = object_box(text), *const other = object_box(text);
        listener.attach(box->firstin);
        // Making and listening may have queued messages. They are run and the count is set to 0
        // after that, so the changes below are counted alone.
        sched_dequeue();
        sched_dequeue();
        told = 0;
        // True for "coll a" and "table b", which share their data by name. For them the message
        // goes to the other box, and the first has to hear of it. The plain text has no name, so
        // it gets the message itself.
        const bool list = *text != 't' || text[1] == 'a';
        send(list ? other : box, *text == 'c' ? "store 1 2; store 1 3"
                                 : list       ? "1 2; 1 3"
                                              : "append a");
        sched_dequeue();
        sched_dequeue();
        // Two values were stored in a row for coll and table, but the queue joins them into one
        // notice.
        EXPECT_EQ(told, 1);
        object_free(box);
        object_free(other);
    }
}

// As formulas do on the scheduler's thread.
TEST_F(Storage, TellsOnTheMainThreadWhatAnotherHasStored) {
    int told = 0;
    Listener listener([&](symbol* message, void*, void*) { told += message == "modified"_sym; });
    _jbox* const box = object_box("table stored");
    listener.attach(box->firstin);
    sched_dequeue();
    jpatcher_set_dirty(patcher, 0);
    told = 0;
    // The table is marked as changed from elsewhere. Nothing may be told at that moment, so the
    // count is still 0. It becomes 1 when the queue is run here, and the patcher is unsaved with
    // it.
    elsewhere([] { EXPECT_EQ(table_dirty("stored"_sym), 0); });
    EXPECT_EQ(told, 0);
    sched_dequeue();
    EXPECT_EQ(told, 1);
    EXPECT_TRUE(jpatcher_getdirty(patcher));
    object_free(box);
}

TEST_F(Storage, KeepsRowsLikeAMap) {
    // Each run takes other numbers. The seed is part of the message of a failure, so the same run
    // can be had again.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    _jbox* const box = object_box("coll");
    // The map has the values and the vector the order. A key that is stored again keeps its place,
    // and one that was removed and comes back goes to the end.
    std::unordered_map<std::string, long> model;
    std::vector<std::string> order;
    for (long i = 0; i < 5000; ++i) {
        const unsigned number = random() % 300;
        // Odd numbers become symbols such as "k7" and even ones stay integers, so both kinds of
        // keys are mixed in one coll.
        const std::string key = (number % 2 ? "k" : "") + std::to_string(number);
        // Two of three steps store and one removes, among 300 keys. Many removals therefore meet a
        // key that is there, and some meet one that isn't.
        if (random() % 3) {
            send(box, "store " + key + " " + std::to_string(i));
            if (model.emplace(key, 0).second)
                order.push_back(key);
            model[key] = i;
        } else {
            send(box, "remove " + key);
            if (model.erase(key))
                order.erase(std::find(order.begin(), order.end(), key));
        }
    }
    std::string expected;
    for (const std::string& key : order)
        expected += (expected.empty() ? "1: " : ", 1: ") + (key[0] == 'k' ? key : "int " + key) +
                    ", 0: int " + std::to_string(model[key]);
    send(box, "dump");
    EXPECT_EQ(sent(), expected);
    // The dump has checked the order. Asking for each key checks the way by which a single row is
    // found.
    for (const auto& [key, value] : model) {
        send(box, key);
        ASSERT_TRUE(sent().ends_with(", 0: int " + std::to_string(value))) << key;
    }
}

TEST_F(Storage, MayBeFreedByWhatItSends) {
    const struct {
        const char* text;
        const char* messages;
        long outlet;
    } cases[] = {
        {"coll", "store 1 a; store 2 b; dump", 1}, {"coll", "store 1 a; store 2 b; dump", 0},
        {"text", "append a; append b; bang", 0},   {"folder .", "bang", 0},
        {"patcherargs 1 @a 2 @b 3", "bang", 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + std::to_string(c.outlet));
        _jbox* const box =
            new_box(patcher, "newobj", (R"({"text": ")" + std::string(c.text) + "\"}").c_str());
        receiver* const last = receiver_new("last");
        // Frees the box while it is still sending: the first message that arrives ends its object.
        // The box is therefore not freed again below.
        receiver_react(last, [box] { object_free(box); });
        // The folder is set before the receiver is there, as it answers at once with its names and
        // would be freed too early.
        if (*c.text == 'f')
            send(box, "\"" + folder.string() + "\"");
        outlet_add(jbox_getoutlet(box, c.outlet), last);
        send(box, c.messages);
        const std::string all = sent();
        // One answer without a comma behind it: after the first message nothing more was sent,
        // though each of these objects had more to send.
        EXPECT_TRUE(all.starts_with("last") && all.find(',') == std::string::npos) << all;
    }
}

TEST_F(Storage, IsWrittenAndReadByThreadsAtOnce) {
    // No receivers, apart from those of object_box, look at the values. The test is that three
    // threads and the main one can use the same data without a crash.
    _jbox *const lists = object_box("coll busy"), *const numbers = object_box("table busynumbers");
    std::vector<std::thread> threads;
    for (int t = 0; t < 3; ++t)
        threads.emplace_back([=] {
            for (long i = 0; i < 2000; ++i) {
                atom row[] = {long_atom(i % 50), symbol_atom("a"), long_atom(i)};
                // One step in seven removes the row and the others store it, with keys from 0 to
                // 49, so the threads meet at the same rows often. The "int" after it uses the
                // first atom alone and reads the row.
                typedmess(lists->firstin, i % 7 ? "store"_sym : "remove"_sym, 3, row);
                typedmess(lists->firstin, "int"_sym, 1, row);
                atom pair[] = {long_atom(i % 100), long_atom(i)};
                typedmess(numbers->firstin, "list"_sym, 2, pair);
            }
        });
    // Grows the table step by step while the others write to it, from 1 to 2901. At first many of
    // their indexes are outside.
    for (long size = 1; size < 3000; size += 100)
        object_attr_setlong(numbers->firstin, "size"_sym, size);
    // All threads must have ended before the boxes go with the patcher.
    for (std::thread& t : threads)
        t.join();
    sent();
}

TEST_F(Storage, SendsTheNamesInAFolder) {
    write("b.txt", "");
    write("A.txt", "");
    write("inside/c.txt", "");
    _jbox* const box = object_box("folder");
    send(box, "bang");
    // Without a folder there is nothing to send, and that isn't reported as a mistake.
    EXPECT_EQ(sent(), "");
    // Setting the folder sends the names at once and "bang" sends them again, so the list comes
    // twice. It begins with "clear", is sorted without regard to capitals and leaves out the
    // folder inside.
    send(box, "\"" + folder.string() + "\"; bang");
    EXPECT_EQ(sent(), "0: clear, 0: append A.txt, 0: append b.txt, "
                      "0: clear, 0: append A.txt, 0: append b.txt");
    send(box, "/no/such/folder");
    EXPECT_EQ(posted(), "can't find the folder /no/such/folder");
}

// Another patcher may have been opened since, and have files of the same names.
TEST_F(Storage, FindsAndWritesFilesBesideItsOwnPatcher) {
    write("one/song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "names", "text": "folder"}},
        {"box": {"zubclass": "newobj", "id": "words", "text": "text"}},
        {"box": {"zubclass": "bpatcher", "id": "part", "name": ")" +
                                 folder.string() + R"(/parts/part.zubpat"}}]}})");
    write("one/sounds/a.txt", "first");
    write("two/sounds/b.txt", "second");
    write("two/words.txt", "theirs");
    write("parts/part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "inner", "text": "text"}}]}})");
    write("parts/sounds/c.txt", "part");
    void* const song = fileload("song.zubpat", id("one"));
    ASSERT_NE(song, nullptr);
    // The part lies in a folder that isn't searched, and its full name is given. It is opened all
    // the same, with this warning.
    EXPECT_EQ(posted(), "part.zubpat: patcher is not in the search path");
    const t_pathid before = path_getdefault();
    // Makes the other folder the default, as opening another patcher would. All names below are
    // relative and exist there or could be written there, so a wrong choice would show.
    path_setdefault(id("two"), 0);
    send(listen(jpatcher_getboxfromid(song, "names"_sym)), "sounds");
    EXPECT_EQ(sent(), "0: clear, 0: append a.txt");
    send(jpatcher_getboxfromid(song, "words"_sym),
         "read sounds/a.txt; write words.txt; write sounds/words.txt; write ./more.txt");
    // A part reads beside its own file but writes beside the patcher around it: "sounds/c.txt" is
    // found in "parts", and "part.txt" ends up in "one".
    send(jpatcher_getboxfromid(jbox_get_object(jpatcher_getboxfromid(song, "part"_sym)),
                               "inner"_sym),
         "read sounds/c.txt; write part.txt");
    path_setdefault(before, 0);
    for (const char* file : {"one/words.txt", "one/sounds/words.txt", "one/more.txt"})
        EXPECT_EQ(read(file), "first") << file;
    EXPECT_EQ(read("one/part.txt"), "part");
    EXPECT_EQ(read("two/words.txt"), "theirs");
    object_free(song);
}

// Another one of its name may lie along the search path, where others find it first.
TEST_F(Storage, GoesOnWithTheFileThatAMessageReadInAnotherPatcher) {
    write("search/words.txt", "theirs");
    write("one/words.txt", "mine");
    write("one/song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "words", "text": "text"}}]}})");
    write("two/other.zubpat", R"({"patcher": {"fileversion": 1}})");
    path_addpath(id("search"), 0, 0);
    const t_pathid before = path_getdefault();
    // The result must not depend on which patcher was opened last, so each of the two folders is
    // the default once.
    for (const char* const around : {"one", "two"}) {
        SCOPED_TRACE(around);
        auto* const song = (_jpatcher*)fileload("song.zubpat", id("one"));
        auto* const other = (_jpatcher*)fileload("other.zubpat", id("two"));
        path_setdefault(id(around), 0);
        _jbox* const box = jpatcher_getboxfromid(song, "words"_sym);
        send(box, "read words.txt");
        atom a;
        atom_setobj(&a, box);
        // The text goes to the other patcher with the name of its file. There "words.txt" would be
        // found along the search path, with "theirs", so the box has to remember which file it
        // read.
        object_method_typed(song->controller, "cut"_sym, 1, &a, nullptr);
        jpatchercontroller_paste(other->controller);
        send(listen((_jbox*)jpatcher_get_firstobject(other)), "bang");
        EXPECT_EQ(sent(), "0: mine");
        path_setdefault(before, 0);
        object_free(song);
        object_free(other);
    }
}

// Neither in the folder of another patcher, nor in that of the program.
TEST_F(Storage, FindsWhatWasWrittenBeforeItsPatcherWasSaved) {
    write("mine.txt", "mine");
    write("two/words.txt", "theirs");
    const t_pathid before = path_getdefault();
    // The folder of somebody else's patcher is the default, and the patcher of this test has no
    // file yet. A plain name must not end up there.
    path_setdefault(id("two"), 0);
    _jbox *const one = newobject_fromboxtext(patcher, "text"), *const other = newobject_fromboxtext(
                                                                   patcher, "text");
    send(one, "read " + folder.string() + "/mine.txt; write words.txt");
    EXPECT_EQ(read("two/words.txt"), "theirs");
    // The second object looks for the same plain name and has to find what the first wrote, before
    // the file of that name in the default folder. It writes the text to a full path, where the
    // test can read it.
    send(other, "read words.txt; write " + folder.string() + "/found.txt");
    EXPECT_EQ(read("found.txt"), "mine");
    path_setdefault(before, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
