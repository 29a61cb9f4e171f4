// Who opens a patcher and saves it, without an edit in between, gets the same file.
#include "kernel/object/owned.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/generator.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/atom.h"
#include "zub/eventcontext.h"
#include "zub/itm.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>

// Fixture for going from text to patcher to file and back. Texts come from patcher() and object(),
// open() loads them as a document, and saved() writes the result into the test's own folder, whose
// path is id(). check() does this twice and compares. Tests that need the patcher in between call
// open() and jpatcher_saveto themselves, and then have to free it.
class OpenAndSave : public PatcherTest, public TestFolder {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        load_shippedboxes();
        itm_initclass();
        // Drops what starting the objects has posted, so that a test begins with nothing to read.
        posted();
    }

    // What objects tell a little later, too.
    void settle() {
        // The order matters: time passes so that clocks are due, the scheduler runs them, and then
        // the queue runs what they have put there. With the last two exchanged, such work would
        // still be waiting afterwards.
        pass_time(10);
        sched_dequeue();
        sysqelem_dequeue();
    }

    // The caller owns the patcher. It has settled on return, so what was posted or marked as
    // changed by then is the doing of opening.
    _jpatcher* open(const std::string& text) {
        auto* const p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
        settle();
        return p;
    }

    // With all that happens when a document opens, and the star in its title.
    std::string saved(const std::string& text, bool* dirty = nullptr) {
        _jpatcher* const p = open(text);
        // For a text that doesn't load the result is empty, and "dirty" stays as the caller has
        // set it.
        if (!p)
            return "";
        // Read before saving, so that it tells what opening has done and not what the save leaves
        // behind.
        if (dirty)
            *dirty = jpatcher_getdirty(p) != 0;
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
        object_free(p);
        return read("saved.zubpat");
    }

    // Boxes "b1", "b2" and so on, and cords from one to another: {1, 2}.
    static std::string patcher(const std::vector<std::string>& boxes,
                               const std::vector<std::pair<int, int>>& cords) {
        // Boxes are numbered from 1 and the cords go from outlet 0 to inlet 0. {A, B} with {{1,
        // 2}} gives b1, b2 and a cord from ["b1", 0] to ["b2", 0]. Tests that need another port
        // replace it in the text.
        std::string text = R"({"patcher": {"fileversion": 1, "boxes": [)";
        for (size_t i = 0; i < boxes.size(); ++i)
            text += (i ? ", " : "") +
                    (R"({"box": {"id": "b)" + std::to_string(i + 1) + "\", " + boxes[i] + "}}");
        text += R"(], "lines": [)";
        for (size_t i = 0; i < cords.size(); ++i)
            text += (i ? ", " : "") +
                    (R"({"patchline": {"source": ["b)" + std::to_string(cords[i].first) +
                     R"(", 0], "destination": ["b)" + std::to_string(cords[i].second) + "\", 0]}}");
        return text + "]}}";
    }

    // Gives the keys of a box without its braces, so that callers can add more keys behind a
    // comma. The text goes in as it is: a quote in it has to be escaped already.
    static std::string object(const std::string& text) {
        return R"("zubclass": "newobj", "text": ")" + text + "\"";
    }

    // The first save may differ from the text, as it fills in what a short text leaves out. From
    // then on nothing may change: the second save equals the first, and opening that file doesn't
    // mark it as edited.
    void check(const std::string& text) {
        bool dirty = false;
        const std::string once = saved(text);
        const std::string twice = saved(once, &dirty);
        EXPECT_FALSE(dirty);
        if (once == twice)
            return;
        // Finds the first character that differs, also when one text is merely longer. The report
        // begins up to 300 characters before it and shows 500, which is enough to recognise the
        // box.
        const size_t at =
            std::mismatch(once.begin(), once.end(), twice.begin(), twice.end()).first -
            once.begin();
        const size_t from = at < 300 ? 0 : at - 300;
        ADD_FAILURE() << once.substr(from, 500) << "\n--- became\n" << twice.substr(from, 500);
    }
};

TEST_F(OpenAndSave, ChangeNothingInWhatShips) {
    long count = 0;
    // The paths are relative, so the test has to run where both folders lie.
    for (const char* const root : {"resources/packages", "examples"})
        for (const auto& each : std::filesystem::recursive_directory_iterator(root)) {
            if (each.path().extension() != ".zubpat")
                continue;
            SCOPED_TRACE(each.path());
            std::ifstream file(each.path());
            check({std::istreambuf_iterator<char>(file), {}});
            ++count;
        }
    // Guards against a pass over nothing, should the folders be empty or the ending of the files
    // change.
    EXPECT_GT(count, 40);
    posted();
}

// What is on a control's cords when the patcher opens is what its file says, 0 too.
TEST_F(OpenAndSave, PlayTheValuesInTheFile) {
    // Controls and their print objects alternate, so b1 is heard at b2. The exception is b7 to b9,
    // where a loadmess sets the slider b8 before its print.
    const std::string text = patcher(
        {R"("zubclass": "toggle", "value": 0)", object("print toggle"),
         R"("zubclass": "slider", "value": 0)", object("print slider"), R"("zubclass": "number")",
         object("print number"), object("loadmess 5"), R"("zubclass": "slider", "value": 7)",
         object("print set"), R"("zubclass": "rslider", "value": [3, 4])", object("print range"),
         R"("zubclass": "umenu", "items": ["a", ",", "b"], "value": 0)", object("print menu"),
         R"("zubclass": "tab", "activetab": 1)", object("print tab"),
         R"("zubclass": "radiogroup", "value": 0)", object("print radio")},
        {{1, 2}, {3, 4}, {5, 6}, {7, 8}, {8, 9}, {10, 11}, {12, 13}, {14, 15}, {16, 17}});
    auto* const p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
    ASSERT_TRUE(p);
    // In order these are the radiogroup's 0, the tab's 1, the umenu's 0, the first number of the
    // rslider's pair, the slider's 0, the toggle's 0 and last the 5 of the loadmess. b5 has no
    // value in the file and says nothing. The 7 of b8 isn't heard either, as the loadmess decides
    // about that one.
    EXPECT_EQ(posted(), "0\n1\n0\n3\n0\n0\n5"); // from the last box on, then "loadmess"
    // Once it is open, what somebody sets is saved.
    send_text(jpatcher_getboxfromid(p, gensym("b5")), 0, "0");
    EXPECT_TRUE(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0) == 0);
    const json_value saved = json_value::parse(read("saved.zubpat"));
    std::map<std::string, json_value> values;
    // Collects what has a value in the file. b5 had none before and must have gained one by the
    // message.
    for (const json_value& each : saved["patcher"]["boxes"])
        if (each["box"].contains("value"))
            values[each["box"]["id"]] = each["box"]["value"];
    EXPECT_EQ(values["b5"], 0);
    EXPECT_EQ(values["b8"], 7); // not what opening set
    object_free(p);
    posted();
}

// Not the value in the file first, and then that of the snapshot.
TEST_F(OpenAndSave, PlayOnceWhatASnapshotBringsBack) {
    // b1 takes part in snapshots and b3 doesn't, so b3 shows that values of the file are still
    // played as usual.
    const std::string text = patcher(
        {R"("zubclass": "slider", "value": 7, "parameter_enable": 1, "varname": "level")",
         object("print slider"), R"("zubclass": "slider", "value": 8)", object("print other")},
        {{1, 2}, {3, 4}});
    auto* p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
    ASSERT_TRUE(p);
    // Now the file's own value and the snapshot differ: 7 when the text was opened, 50 in the
    // snapshot.
    send_text(jpatcher_getboxfromid(p, gensym("b1")), 0, "50");
    object_method_typed(p, gensym("snapshot"), 0, nullptr, nullptr);
    pass_time(10);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
    object_free(p);
    posted();
    const std::string file = read("saved.zubpat");
    p = (_jpatcher*)lowload_jpatcher_frombuffer(file.c_str(), (long)file.size());
    pass_time(10);
    // b1 speaks once, with 50. A 7 before it would reach whatever hangs on the cord, a sound say,
    // before the right value comes.
    EXPECT_EQ(posted(), "8\n50");
    object_free(p);
}

TEST_F(OpenAndSave, ChangeNothingThatOpeningSets) {
    // Each cord carries something at opening that changes its target: rows stored into a coll, a
    // text cleared, a dict with saved data set, a slider moved from 7 to 5. None of it may end up
    // in the file or mark the patcher as edited.
    check(patcher({object("loadmess store 1 a"), object("coll words"),
                   R"("zubclass": "toggle", "value": 1)", R"("zubclass": "message", "text": "3 4")",
                   object("table"), object("loadmess clear"), object("text"),
                   object("loadmess set title song"), object("dict @embed 1"), object("loadmess 5"),
                   R"("zubclass": "slider", "value": 7)"},
                  {{1, 2}, {3, 4}, {4, 5}, {6, 7}, {8, 9}, {10, 11}}));
    posted();
}

// Somebody may have saved a part without an outlet for a while, or may open a part by itself whose
// objects get their arguments, and by them their outlets, where it is used.
TEST_F(OpenAndSave, KeepCordsWhosePortIsMissingForNow) {
    // Replaces the part's file by one with that many outlets. A box that uses the part has as many
    // ports when it is next made.
    const auto write_part = [this](int outlets) {
        write("part.zubpat",
              patcher(std::vector<std::string>(outlets, R"("zubclass": "outlet")"), {}));
    };
    write_part(2);
    write("other.zubpat", patcher({R"("zubclass": "outlet")"}, {}));
    // While this lives, boxes find the part by its name in the test's folder.
    const Searched search(id());
    // Lists the outlets that the cords in a file come from, such as "0 1 ". Cords that wait for
    // their port count too, since they are in the file.
    const auto cords = [](const std::string& text) {
        std::string all;
        const json_value patcher = json_value::parse(text)["patcher"];
        for (const json_value& each : patcher["lines"])
            all += each["patchline"]["source"][1].dump() + " ";
        return all;
    };
    // "whole" has two outlets, "less" one, and "other" is a different object. The bpatcher's box
    // reads the same in the first two, because there it is the part's file that changes.
    const struct {
        std::string whole, less, other;
    } cases[] = {
        {R"("zubclass": "bpatcher", "name": "part.zubpat")",
         R"("zubclass": "bpatcher", "name": "part.zubpat")",
         R"("zubclass": "bpatcher", "name": "other.zubpat")"},
        {object("t b b"), object("t b"), object("int")},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.whole);
        const auto exchange = [](std::string text, const std::string& from, const std::string& to) {
            const size_t at = text.find(from);
            return at == text.npos ? text : text.replace(at, from.size(), to);
        };
        write_part(2);
        // Both cords start at outlet 0 here. The one to b3 is then moved to outlet 1, the port
        // that goes missing.
        std::string text = patcher({c.whole, object("int"), object("int")}, {{1, 2}, {1, 3}});
        text = exchange(text, R"(["b1", 0], "destination": ["b3")",
                        R"(["b1", 1], "destination": ["b3")");
        const std::string whole = saved(text);
        ASSERT_EQ(cords(whole), "0 1 ");
        posted();
        write_part(1);
        // Puts the keys of another box over those of the first box in a saved file and leaves its
        // other keys alone, the way a file looks after the object in it was changed elsewhere.
        const auto boxes = [&](const std::string& file, const std::string& box) {
            json_value d = json_value::parse(file);
            const json_value wanted = json_value::parse("{" + box + "}");
            for (const auto& [key, value] : wanted.items())
                d["patcher"]["boxes"][0]["box"][key] = value;
            return d.dump();
        };
        std::string less = boxes(whole, c.less);
        // In both rounds one cord is drawn and both are saved. The first round tells about the
        // missing port. The second opens what the first has saved, and stays silent.
        for (int i = 0; i < 2; ++i) {
            _jpatcher* const p = open(less);
            // Only the cord at outlet 0 can be drawn. The other waits and has to survive in the
            // file.
            EXPECT_EQ(p->lines->count, 1);
            EXPECT_EQ(posted().empty(), i == 1); // told once
            object_free(p);
            less = saved(less);
            EXPECT_EQ(cords(less), "0 1 ") << i;
            posted();
        }
        // Somebody replaces the box itself. The cord was waiting for a port of the old object, so
        // it must not come back at the new one, and the file keeps just "0 ".
        _jpatcher* const changed = open(less); // by somebody who puts something else there
        const Owned<_dictionary> other(
            parse(("{\"boxes\": [{\"box\": {" + c.other + "}}]}").c_str()));
        atom atoms[2];
        atom_setobj(atoms, other.get());
        // The second atom names the box that gives way to the new one.
        atom_setsym(atoms + 1, gensym("b1"));
        jpatcher_replace(changed, nullptr, 2, atoms);
        EXPECT_EQ(jpatcher_saveto(changed, nullptr, "saved.zubpat", id(), 0), 0);
        EXPECT_EQ(cords(read("saved.zubpat")), "0 ");
        object_free(changed);
        write_part(2);
        _jpatcher* const p = open(boxes(less, c.whole));
        // The port is there again, and both cords are drawn without anybody's help.
        EXPECT_EQ(p->lines->count, 2);
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
        EXPECT_EQ(read("saved.zubpat").find("awaited"), std::string::npos); // else untold next time
        object_free(p);
    }
    posted();
}

// Also to another object than the one that was there then.
TEST_F(OpenAndSave, BringCordsBackWhosePortIsInTheNewerFileOfAPart) {
    const auto write_part = [this](int outlets) {
        write("part.zubpat",
              patcher(std::vector<std::string>(outlets, R"("zubclass": "outlet")"), {}));
    };
    write_part(1);
    const Searched search(id());
    // The far end is tried as a plain object and as a patcher of its own with one inlet.
    for (const std::string& other :
         {object("int"), std::string(R"("zubclass": "bpatcher", "embed": 1,
                         "patcher": {"boxes": [{"box": {"id": "a", "zubclass": "inlet"}}]})")}) {
        SCOPED_TRACE(other);
        write_part(1);
        std::string text =
            patcher({R"("zubclass": "bpatcher", "name": "part.zubpat")", other}, {{1, 2}});
        // Moves the cord to outlet 1, which the part doesn't have yet. The 9 is the length of the
        // piece that is replaced.
        text.replace(text.find(R"(["b1", 0])"), 9, R"(["b1", 1])");
        _jpatcher* const p = open(text);
        ASSERT_EQ(p->lines->count, 0);
        _jbox* const end = jpatcher_getboxfromid(p, gensym("b2"));
        // The box at the far end becomes a float while the cord is waiting. The cord has to find
        // its end by the box and not by the object that was in it.
        if (other == object("int"))
            jpatchercontroller_entertext(p->controller, end, 0, "float");
        write_part(2);
        // Tells the patcher in the bpatcher that its file is another, which makes it read the
        // second outlet.
        object_method(jbox_get_object(jpatcher_getboxfromid(p, gensym("b1"))),
                      gensym("filechanged"));
        EXPECT_EQ(p->lines->count, 1);
        object_free(p);
    }
    posted();
}

// Who types the port anew draws its cords, too: none comes when something else is undone.
TEST_F(OpenAndSave, BringNoCordsBackByUndoOfSomethingElse) {
    std::string text = patcher({object("t b"), object("int"), object("float")}, {{1, 2}});
    text.replace(text.find(R"(["b1", 0])"), 9, R"(["b1", 1])");
    _jpatcher* const p = open(text);
    // The first edit gives b1 its second outlet, the other one has nothing to do with cords.
    for (const auto& [id, typed] : {std::pair("b1", "t b b"), std::pair("b3", "float 5")})
        jpatchercontroller_entertext(p->controller, jpatcher_getboxfromid(p, gensym(id)), 0, typed);
    // Takes back the edit of b3. The patcher is put together again with b1 at two outlets, and the
    // old cord must not slip in on that occasion.
    jpatchercontroller_undo(p->controller);
    EXPECT_EQ(p->lines->count, 0);
    // Takes back the edit of b1, so its port is missing again, and the cord has to be in the file
    // as it was.
    jpatchercontroller_undo(p->controller);
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
    EXPECT_NE(read("saved.zubpat").find("patchline"), std::string::npos); // as it was opened
    object_free(p);
    posted();
}

// All that lies in it is made anew, as after a crash or with a part that has unsaved edits.
TEST_F(OpenAndSave, KeepCordsWhosePortIsMissingAmongUnsavedEdits) {
    std::string text = patcher({object("t b"), object("int")}, {{1, 2}});
    text.replace(text.find(R"(["b1", 0])"), 9, R"(["b1", 1])");
    // After this save the text already says that the missing port was told of. That is why
    // replacing the contents below may post nothing.
    text = saved(text);
    _jpatcher* const p = open(patcher({}, {}));
    posted();
    const Owned<_dictionary> edits(parse(text.c_str()));
    // Throws out what is in the patcher and builds it from the dictionary, without a load from a
    // file. The waiting cord has to come along on this way too.
    jpatcher_replacecontents(p, edits.get());
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
    EXPECT_NE(read("saved.zubpat").find("patchline"), std::string::npos);
    object_free(p);
    posted();
}

// They are in the file once, however often the box around them goes and comes back.
TEST_F(OpenAndSave, KeepCordsWhosePortIsMissingOnlyOnce) {
    // The inner "t b" has one outlet and the cord wants outlet 1, so this cord waits inside the
    // subpatcher and not in the patcher that is edited.
    const std::string inner =
        R"("patcher": {"boxes": [{"box": {"id": "a", "zubclass": "newobj", "text": "t b"}},
                                 {"box": {"id": "b", "zubclass": "newobj", "text": "int"}}],
           "lines": [{"patchline": {"source": ["a", 1], "destination": ["b", 0]}}]})";
    _jpatcher* const p = open(patcher({object("p") + ", " + inner}, {}));
    // Two rounds, because a cord that was noted down once more at each return would make 2 lines
    // after the first and 3 after the second.
    for (int i = 0; i < 2; ++i) {
        atom box;
        atom_setobj(&box, jpatcher_getboxfromid(p, gensym("b1")));
        jpatchercontroller_removeobjects(p->controller, 1, &box);
        jpatchercontroller_undo(p->controller);
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
        const json_value lines = json_value::parse(
            read("saved.zubpat"))["patcher"]["boxes"][0]["box"]["patcher"]["lines"];
        EXPECT_EQ(lines.size(), 1u);
    }
    object_free(p);
    posted();
}

TEST_F(OpenAndSave, KeepCordsWhosePortIsMissingWhenTheirBoxesArePacked) {
    std::string text = patcher({object("t b"), object("int")}, {{1, 2}});
    text.replace(text.find(R"(["b1", 0])"), 9, R"(["b1", 1])");
    _jpatcher* const p = open(text);
    // Sends the controller a command with all boxes of the top patcher as they are at that moment.
    // It has to ask for them anew, since packing and unpacking change the list.
    const auto send = [p](const char* message) {
        std::vector<atom> boxes;
        for (const linklistelem* e = p->boxes->head; e; e = e->next)
            atom_setobj(&boxes.emplace_back(), e->thing);
        object_method_typed(p->controller, gensym(message), (long)boxes.size(), boxes.data(),
                            nullptr);
    };
    // The steps build on one another and have to keep this order. The last undo takes back the
    // unpacking, so the boxes are in a subpatcher again.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"packed", [&] { send("encapsulate"); }},
        {"undone", [&] { jpatchercontroller_undo(p->controller); }},
        {"redone", [&] { jpatchercontroller_redo(p->controller); }},
        {"unpacked", [&] { send("deencapsulate"); }},
        {"packed again", [&] { jpatchercontroller_undo(p->controller); }},
    };
    for (const auto& [name, take] : steps) {
        take();
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
        // Looks through the whole file, as the cord lies one patcher deeper when the boxes are
        // packed.
        EXPECT_NE(read("saved.zubpat").find("patchline"), std::string::npos) << name;
    }
    object_free(p);
    posted();
}

// Objects of one name share their data, but each file goes on with its own.
TEST_F(OpenAndSave, KeepDataThatAnotherOpenFileHasUnderTheirName) {
    // "changed" is what "first" becomes by the message: the coll with row 1 "a" gains row 2 "c",
    // and the table [1] gets a 4 at index 1.
    const struct {
        std::string box, key, first, second, message, changed;
    } cases[] = {
        {object("coll words"), "rows", R"([1, 1, "a"])", R"([1, 1, "b"])", "store 2 c",
         R"([1, 1, "a", 2, 1, "c"])"},
        {object("table curve"), "numbers", "[1]", "[2, 3]", "1 4", "[1, 4]"},
        {object("dict songs @embed 1"), "data", R"({"k": 1})", R"({"k": 2})", "set l 3",
         R"({"k": 1, "l": 3})"},
    };
    // Both patchers are open at once, so each writes to a file named after its own id. One name
    // for both would let the checks read the wrong one.
    const auto save = [this](_jpatcher* p) { // each in a file of its own
        const std::string name = std::string(jpatcher_patcherid(p)->name) + ".zubpat";
        EXPECT_EQ(jpatcher_saveto(p, nullptr, name.c_str(), id(), 0), 0);
        return read(name);
    };
    const std::string notice = "shows the data of another open file";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        const auto with = [&](const std::string& data) {
            return patcher({c.box + (data.empty() ? "" : ", \"" + c.key + "\": " + data)}, {});
        };
        const auto data = [&](const std::string& file) {
            return json_value::parse(file)["patcher"]["boxes"][0]["box"][c.key];
        };
        // The second file either has data of its own or none. Without them there is nothing to
        // lose, so nothing is posted.
        for (const std::string& given : {c.second, std::string()}) {
            // What the second file looks like when it is open by itself. The later saves are
            // measured against this.
            const std::string alone = saved(with(given));
            _jpatcher* const first = open(with(c.first));
            EXPECT_EQ(posted(), "");
            _jpatcher* const second = open(alone);
            EXPECT_EQ(posted().find(notice) != std::string::npos, !given.empty());
            // The box shows the first file's data but saves its own.
            EXPECT_EQ(save(second), alone);
            // Removing the box and undoing that makes a new object beside the first file's. Its
            // own data must come back with it and not be swapped for those that are open.
            atom box;
            atom_setobj(&box, jpatcher_get_firstobject(second));
            jpatchercontroller_removeobjects(second->controller, 1, &box);
            jpatchercontroller_undo(second->controller);
            EXPECT_EQ(save(second), alone);

            // An edit in the first file changes the data for both boxes, but the file to save is
            // the first one alone.
            send_text(jpatcher_getboxfromid(first, gensym("b1"))->firstin, 0, c.message);
            settle();
            EXPECT_TRUE(jpatcher_getdirty(first));
            EXPECT_FALSE(jpatcher_getdirty(second));
            EXPECT_EQ(save(second), alone);
            EXPECT_EQ(data(save(first)), json_value::parse(c.changed));

            // What a metro does there, say, is for nobody but a person to decide about.
            eventcontext_begin(EVENTCONTEXT_SCHEDULER, EVENTVARIANT_NONE, nullptr, nullptr);
            // The same message from the scheduler marks the second patcher as edited but doesn't
            // decide whose data it keeps: it still saves its own.
            send_text(jpatcher_getboxfromid(second, gensym("b1"))->firstin, 0, c.message);
            eventcontext_end();
            settle();
            EXPECT_TRUE(jpatcher_getdirty(second));
            if (!given.empty()) {
                EXPECT_EQ(save(second), alone);
            }

            // Outside of that context the message counts as a person's edit of the open data. From
            // here on the second file goes on with them, including what was changed in the first.
            send_text(jpatcher_getboxfromid(second, gensym("b1"))->firstin, 0, c.message);
            EXPECT_EQ(data(save(second)), json_value::parse(c.changed));
            settle();
            EXPECT_TRUE(jpatcher_getdirty(second));
            object_free(first);
            object_free(second);
        }
        // Two copies of a file have the same until one of them is edited.
        _jpatcher *const one = open(with(c.first)), *const copy = open(with(c.first));
        // Equal data give no cause for a notice, though both boxes have data of their own.
        EXPECT_EQ(posted(), "");
        object_free(one);
        object_free(copy);
    }
    // The same for a dict that names a file and yet has data in the patcher marked as ahead of
    // that file.
    const std::string edited = patcher(
        {object("dict verses verses.json") + R"(, "data": {"k": 1}, "aheadoffile": 1)"}, {});
    _jpatcher *const one = open(edited), *const copy = open(edited);
    EXPECT_EQ(posted(), "");
    object_free(one);
    object_free(copy);
}

// As in a song and its copy in another folder, which name their files alike.
TEST_F(OpenAndSave, LeaveFilesOfOneNameInTheirFolders) {
    // "first" and "second" are the contents of the file in folder a and in folder b. They differ
    // in one letter, so that the answers below can be told apart by it.
    const struct {
        std::string box, file, kept, first, second, asks, stores;
        int outlet;
    } cases[] = {
        {"dict songs songs.json", "songs.json", "songs (replaced).json", R"({"k": "a"})",
         R"({"k": "b"})", "get k", "set k c", 1},
        {"dict songs songs.json @embed 1", "songs.json", "songs (replaced).json", R"({"k": "a"})",
         R"({"k": "b"})", "get k", "set k c", 1},
        {"coll rows.txt", "rows.txt", "rows (replaced).txt", "1, a;\n", "1, b;\n", "1", "store 1 c",
         0},
        {"coll rows.txt @embed 0", "rows.txt", "rows (replaced).txt", "1, a;\n", "1, b;\n", "1",
         "store 1 c", 0},
    };
    const std::string notice = "shows the data of another open file";
    const auto open_in = [this](const char* place) {
        auto* const p = (_jpatcher*)fileload("song.zubpat", id(place));
        settle();
        return p;
    };
    // Saves to where the patcher came from and closes it.
    const auto save_in = [this](_jpatcher* p, const char* place) {
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "song.zubpat", id(place), 0), 0);
        object_free(p);
    };
    const auto held = [](_jpatcher* p) { return jbox_get_object(jpatcher_get_firstobject(p)); };
    for (const auto& c : cases) {
        // Asks the object for its entry through a receiver that hangs on the outlet just for this
        // question. heard() is called before to drop older messages, and the last character of the
        // answer says which data are open: a, b or c.
        const auto answer = [&](_jpatcher* p) {
            outlet* const out = outlet_nth(held(p), c.outlet);
            receiver* const hears = receiver_new("out");
            outlet_add(out, hears);
            heard();
            send_text(held(p), 0, c.asks.c_str());
            outlet_rm(out, hears);
            object_free(hears);
            return heard().back();
        };
        // Once with the first file's data as they were read, once with an unsaved change to "c"
        // before the second file opens.
        for (const bool told : {false, true}) {
            SCOPED_TRACE(c.box + (told ? ", told" : ""));
            write("a/" + c.file, c.first);
            write("b/" + c.file, c.second);
            // Opened and saved once each, so that the rest works with files in the form that
            // saving gives them.
            for (const char* const place : {"a", "b"}) {
                write(std::string(place) + "/song.zubpat", patcher({object(c.box)}, {}));
                save_in(open_in(place), place);
            }
            _jpatcher* first = open_in("a");
            if (told)
                send_text(held(first), 0, c.stores.c_str());
            EXPECT_EQ(posted(), "");
            _jpatcher* second = open_in("b");
            EXPECT_NE(posted().find(notice), std::string::npos);
            // The first to open decides what both show. The other file's contents aren't merged
            // into it.
            EXPECT_EQ(answer(first), told ? 'c' : 'a');
            EXPECT_EQ(answer(second), told ? 'c' : 'a');
            // Saved while it was showing the data of folder a. Opened by itself below it answers
            // "b", so nothing of folder a has gone into its own file.
            save_in(second, "b");
            object_free(first);

            second = open_in("b");
            EXPECT_EQ(answer(second), 'b');
            // Now the other way round: folder b is open first, and the box of folder a shows its
            // data.
            first = open_in("a");
            EXPECT_EQ(answer(first), 'b');

            // An edit makes the box anew, once the other file has closed.
            atom box;
            atom_setobj(&box, jpatcher_get_firstobject(first));
            // The box is away while the other file closes. When undo makes it again, nothing is
            // open under the name, and it reads the file of its own folder. The answer is "a" and
            // not "c", as that change wasn't written.
            jpatchercontroller_removeobjects(first->controller, 1, &box);
            object_free(second);
            jpatchercontroller_undo(first->controller);
            settle();
            EXPECT_EQ(answer(first), 'a');

            second = open_in("b");
            // The object shows the data of folder a but writes into folder b. The contents that
            // were there move to the file marked as replaced, and folder a stays untouched.
            send_text(held(second), 0, "write " + c.file);
            EXPECT_EQ(read("b/" + c.kept), c.second);
            EXPECT_EQ(read("a/" + c.file), c.first);
            object_free(first);
            object_free(second);
            // Takes the replaced file away as well, so that the next round doesn't find an old
            // one. The songs are written anew at its start.
            std::filesystem::remove_all(folder / "b");
            posted();
        }
    }
}

// Undo and Paste bring back what their own file had.
TEST_F(OpenAndSave, KeepDataOfBoxesThatComeBackBesideAnotherFile) {
    const struct {
        std::string box, key, first, second;
    } cases[] = {
        {object("coll words"), "rows", R"([1, 1, "a"])", R"([1, 1, "b"])"},
        {object("table curve"), "numbers", "[1]", "[2, 3]"},
        {object("dict songs @embed 1"), "data", R"({"k": 1})", R"({"k": 2})"},
    };
    const std::string notice = "shows the data of another open file";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.box);
        const auto with = [&](const std::string& data) {
            return patcher({c.box + ", \"" + c.key + "\": " + data}, {});
        };
        // Asks by way of a saved file, since what a box keeps for itself isn't what it shows.
        const auto data = [&](_jpatcher* p) {
            EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
            return json_value::parse(read("saved.zubpat"))["patcher"]["boxes"][0]["box"][c.key];
        };
        // Gives the controller a command for the patcher's first box.
        const auto tell = [](_jpatcher* p, const char* message) {
            atom box;
            atom_setobj(&box, jpatcher_get_firstobject(p));
            object_method_typed(p->controller, gensym(message), 1, &box, nullptr);
        };
        _jpatcher* const first = open(with(c.first));
        // The box has gone before the second file opens, so at that time nobody else uses the name
        // and nothing is posted.
        tell(first, "removeobjects");
        _jpatcher* const second = open(with(c.second));
        EXPECT_EQ(posted(), "");
        // The box returns to a name that now belongs to the second file. Both have data of their
        // own, so it is told, and both have to save their own.
        jpatchercontroller_undo(first->controller);
        settle();
        EXPECT_NE(posted().find(notice), std::string::npos);
        EXPECT_EQ(data(first), json_value::parse(c.first));
        EXPECT_EQ(data(second), json_value::parse(c.second));
        // The first one's own data go where its box goes.
        tell(first, "cut");
        _jpatcher* const third = open(patcher({}, {}));
        // The third patcher has no file behind it. The data travel with the cut box through the
        // clipboard.
        jpatchercontroller_paste(third->controller);
        settle();
        EXPECT_EQ(data(third), json_value::parse(c.first));
        // Whoever has edited the open data goes on with them.
        const char* const stored = c.key == "rows"   ? "store 5 5"
                                   : c.key == "data" ? "set n 5"
                                                     : "1 5";
        // An edit in the third patcher goes to the open data, which are the second one's. From
        // then on its own old data no longer count.
        send_text(jbox_get_object(jpatcher_get_firstobject(third)), 0, stored);
        settle();
        const json_value edited = data(third);
        EXPECT_NE(edited, json_value::parse(c.first));
        // The box is removed after that edit and the open data change in the meantime. Undo must
        // bring it back to the data as they are now, equal to the second one's, and not to a copy
        // from before.
        tell(third, "removeobjects");
        send_text(jbox_get_object(jpatcher_get_firstobject(second)), 0,
                  c.key == "rows"   ? "store 6 6"
                  : c.key == "data" ? "set m 6"
                                    : "0 6");
        settle();
        jpatchercontroller_undo(third->controller);
        settle();
        EXPECT_EQ(data(third), data(second));
        for (_jpatcher* const each : {first, second, third})
            object_free(each);
        posted();
    }
}

// Nobody saves them, but they were there.
TEST_F(OpenAndSave, KeepContentsThatComeBackBesideAnotherFile) {
    const struct {
        // "text" is the box whose contents aren't saved, "saved" the one in the other file. Where
        // "second" is empty, that file has no data either and gets them by a message.
        std::string text, saved, key, second, stores, asks, answer;
    } cases[] = {
        {"coll words @embed 0", "coll words", "rows", R"([1, 1, "b"])", "store 1 mine", "1",
         "out: mine"},
        {"dict songs", "dict songs @embed 1", "data", R"({"k": "b"})", "set k mine", "get k",
         "out: k mine"},
        {"dict songs", "dict songs", "data", "", "set k mine", "get k", "out: k mine"},
    };
    const std::string notice = "shows the data of another open file";
    const auto tell = [](_jpatcher* p, const char* message) {
        atom box;
        atom_setobj(&box, jpatcher_get_firstobject(p));
        object_method_typed(p->controller, gensym(message), 1, &box, nullptr);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.saved + c.second);
        const auto held = [](_jpatcher* p) { return jbox_get_object(jpatcher_get_firstobject(p)); };
        // Returns the whole answer with the receiver's name before it. A coll answers on its
        // outlet 0 and a dict on outlet 1.
        const auto answer = [&](_jpatcher* p) {
            outlet* const out = outlet_nth(held(p), c.key == "rows" ? 0 : 1);
            receiver* const hears = receiver_new("out");
            outlet_add(out, hears);
            heard();
            send_text(held(p), 0, c.asks);
            outlet_rm(out, hears);
            object_free(hears);
            return heard();
        };
        const auto open_second = [&] {
            _jpatcher* const p = open(patcher(
                {object(c.saved) + (c.second.empty() ? "" : ", \"" + c.key + "\": " + c.second)},
                {}));
            if (c.second.empty())
                send_text(held(p), 0, "set k b");
            return p;
        };
        _jpatcher* const first = open(patcher({object(c.text)}, {}));
        send_text(held(first), 0, c.stores);
        settle();
        // The contents exist in memory alone, and the box that showed them is taken away before
        // the other file opens under the same name.
        tell(first, "removeobjects");
        _jpatcher* second = open_second();
        const std::string theirs = answer(second);
        // The test says something only if the two contents differ.
        ASSERT_NE(theirs, c.answer);
        posted();
        jpatchercontroller_undo(first->controller);
        settle();
        EXPECT_NE(posted().find(notice), std::string::npos);
        // What comes back must not be poured into the data that the second file has open.
        EXPECT_EQ(answer(second), theirs);

        // Whatever becomes of the other file, they are back with the first one.
        EXPECT_EQ(jpatcher_saveto(first, nullptr, "first.zubpat", id(), 0), 0);
        // The same once more, with the other file closed in between. With the name free again, the
        // box has to show its old contents and not those it last shared.
        tell(first, "removeobjects");
        object_free(second);
        jpatchercontroller_undo(first->controller);
        settle();
        EXPECT_EQ(answer(first), c.answer);
        object_free(first);
        // The contents were kept aside when "first" was saved, and are now read from that file
        // with no other file around.
        _jpatcher* again = open(read("first.zubpat"));
        for (int i = 0; i < 2; ++i) { // also in files that are saved later
            EXPECT_EQ(answer(again), c.answer);
            // Moves the box, so that the file is written with a real change in it. What was kept
            // has to survive saves that have nothing to do with it.
            jpatcher_get_firstobject(again)->patching_rect.x += 10;
            EXPECT_EQ(jpatcher_saveto(again, nullptr, "first.zubpat", id(), 0), 0);
            object_free(again);
            again = open(read("first.zubpat"));
        }
        EXPECT_EQ(answer(again), c.answer);

        // Those that others of its name have kept are only theirs.
        second = open(patcher({object(c.text)}, {}));
        // A second patcher shares the name without contents of its own. While its box is away, the
        // data change to "newest".
        tell(second, "removeobjects");
        send_text(held(again), 0, c.key == "rows" ? "store 1 newest" : "set k newest");
        settle();
        posted();
        jpatchercontroller_undo(second->controller);
        settle();
        EXPECT_EQ(posted(), "");
        EXPECT_EQ(answer(second), answer(again));
        EXPECT_EQ(jpatcher_saveto(second, nullptr, "second.zubpat", id(), 0), 0);
        // Undo joins the data that are open, and there is no notice. They belong to the other
        // patcher, so they must not be written into this file.
        EXPECT_EQ(read("second.zubpat").find("newest"), std::string::npos);
        object_free(again);
        object_free(second);
        posted();
    }
}

// Four voices from one file, each with its own notes. The patcher around doesn't open again when
// somebody saves that.
TEST_F(OpenAndSave, KeepWhatCameFromAroundWhenTheFileOfAPartChanges) {
    // "around" is the message that the outer patcher sends into the part. "file" and "newer" are
    // the part's data before and after its file changes, "now" and "then" what must be open each
    // time. In the second case the newer file has 61 in row 1 but the message said 64: row 1 stays
    // at 64, while row 2, of which no message spoke, follows the file from 5 to 6.
    const struct {
        std::string box, key, file, newer, around, now, then;
    } cases[] = {
        {object("coll"), "rows", R"([1, 1, 60, 2, 1, 5])", R"([1, 1, 60, 2, 1, 6])", "store 1 60",
         R"([1,1,60,2,1,5])", R"([1,1,60,2,1,6])"},
        {object("coll"), "rows", R"([1, 1, 60, 2, 1, 5])", R"([1, 1, 61, 2, 1, 6])", "store 1 64",
         R"([1,1,64,2,1,5])", R"([1,1,64,2,1,6])"},
        {object("coll"), "rows", "[]", "[]", "store 1 64", R"([1,1,64])", R"([1,1,64])"},
        {object("table"), "numbers", "[1, 2]", "[1, 3]", "0 7", "[7,2]", "[7,3]"},
        {object("dict @embed 1"), "data", R"({"a": 1, "b": 2})", R"({"a": 1, "b": 3})", "set a 7",
         R"({"a":7,"b":2})", R"({"a":7,"b":3})"},
        {object("text"), "lines", "\"a\\n\"", "\"b\\n\"", "append c", "\"a\\nc\\n\"",
         "\"b\\nc\\n\""},
        {R"("zubclass": "message")", "text", "\"a\"", "\"b\"", "set c", "\"c\"", "\"c\""},
        {R"("zubclass": "comment")", "text", "\"a\"", "\"b\"", "set c", "\"c\"", "\"c\""},
        {R"("zubclass": "umenu")", "items", "[\"a\"]", "[\"b\"]", "append c", R"(["a",",","c"])",
         R"(["b",",","c"])"},
        {R"("zubclass": "umenu")", "items", "[\"a\"]", "[\"b\"]", "items d", R"(["d"])",
         R"(["d"])"},
    };
    write("part.zubpat", patcher({}, {}));
    const Searched search(id());
    for (const auto& c : cases)
        for (const bool itself : {false, true}) { // the part sends something, too
            SCOPED_TRACE(c.box + ", " + c.around + (itself ? " after its own" : ""));
            // Box b2 holds the data and gets messages from the inlet b1 and from b3. Without
            // messages of the part's own, b3 is an object that says nothing at loading, so ids and
            // cords are the same either way.
            const auto write_part = [&](const std::string& data) {
                write("part.zubpat",
                      patcher({R"("zubclass": "inlet", "patching_rect": [0, 0, 20, 20])",
                               c.box + ", \"" + c.key + "\": " + data,
                               object(itself ? "loadmess " + c.around : "t b")},
                              {{1, 2}, {3, 2}}));
            };
            write_part(c.file);
            _jpatcher* const p = open(patcher({object("loadmess " + c.around),
                                               R"("zubclass": "bpatcher", "name": "part.zubpat")"},
                                              {{1, 2}}));
            _jbox* const part = jpatcher_getboxfromid(p, gensym("b2"));
            // Asks the box for its patcher each time, since reading the file anew may put another
            // one there.
            const auto inner = [&] {
                return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(part, 0);
            };
            const auto data = [&] {
                settle();
                // What comes from around at loading isn't an edit of the part, so nobody should be
                // asked to save it.
                EXPECT_FALSE(jpatcher_getdirty(inner()));
                EXPECT_EQ(jpatcher_saveto(inner(), nullptr, "copy.zubpat", id(), 0), 0);
                // Index 1 is b2, the box with the data.
                return json_value::parse(read("copy.zubpat"))["patcher"]["boxes"][1]["box"][c.key];
            };
            // An "append" from the part and another from around add two entries. The expected
            // values have one, so they aren't compared in that case.
            const bool twice = itself && c.around.starts_with("append");
            if (!twice) {
                EXPECT_EQ(data(), json_value::parse(c.now));
            }
            // Read anew twice: the remembered messages must not pile up, nor may the second
            // reading lose them.
            for (int i = 0; i < 2; ++i) {
                write_part(c.newer);
                object_method(inner(), gensym("filechanged"));
                if (!twice) {
                    EXPECT_EQ(data(), json_value::parse(c.then));
                }
            }
            // What messages have changed since is newer.
            send_text(jbox_get_object(jpatcher_getboxfromid(inner(), gensym("b2"))), 0,
                      c.key == "numbers" ? "0 9"
                      : c.key == "rows"  ? "store 1 9"
                      : c.key == "data"  ? "set a 9"
                      : c.key == "lines" ? "clear"
                      : c.key == "items" ? "clear"
                                         : "set 9");
            settle();
            EXPECT_EQ(jpatcher_saveto(inner(), nullptr, "copy.zubpat", id(), 0), 0);
            // The state after a message at run time. It has to outlast one more reading of the
            // file, although it contradicts both the file and the message from loading.
            const std::string now = read("copy.zubpat");
            write_part(c.newer);
            object_method(inner(), gensym("filechanged"));
            settle();
            EXPECT_EQ(jpatcher_saveto(inner(), nullptr, "copy.zubpat", id(), 0), 0);
            // Compares the whole box and not just its data, so that nothing else about it may
            // change either.
            EXPECT_EQ(json_value::parse(read("copy.zubpat"))["patcher"]["boxes"][1],
                      json_value::parse(now)["patcher"]["boxes"][1]);
            object_free(p);
            posted();
        }
}

// Wherever the part goes with that patcher.
TEST_F(OpenAndSave, KeepWhatCameFromAroundWhenAPartIsPackedAndUnpacked) {
    // The one inlet feeds both objects. The coll gets its row and the table its size and value
    // from the patcher around, and none of these are in the part's file.
    write("part.zubpat", patcher({R"("zubclass": "inlet", "patching_rect": [0, 0, 20, 20])",
                                  object("coll"), object("table")},
                                 {{1, 2}, {1, 3}}));
    const Searched search(id());
    // A whole patcher as text, with three loadmess objects that feed the part.
    const std::string voice =
        patcher({object("loadmess store 1 60"), object("loadmess size 300"),
                 R"("zubclass": "bpatcher", "name": "part.zubpat")", object("loadmess 200 7")},
                {{1, 3}, {2, 3}, {4, 3}});
    // Cutting off the outer braces leaves "patcher": {...}, which then becomes a key of the "p
    // voice" box. The part so lies two levels deep.
    _jpatcher* const p =
        open(patcher({object("p voice") + ", " + voice.substr(1, voice.size() - 2)}, {}));
    posted(); // each of the two objects gets the other one's messages, too
    _jpatcher* part = nullptr;
    // Finds the patcher that has a path and sits in a box, which here is the part. Returning 0
    // lets the walk go on. The plus makes a plain function pointer of the lambda, which the cast
    // to a method needs.
    const auto find = +[](_jpatcher* x, _jpatcher** found) -> long {
        if (x->path && x->box)
            *found = x;
        return 0;
    };
    const auto shown = [&] {
        // Looks for the part anew each time, as packing and undo may have made it again. The
        // pointer stays in "part" for the calls that follow.
        settle();
        jpatcher_traverse(p, (method)find, &part, nullptr);
        std::string all;
        for (const char* const id : {"b2", "b3"}) {
            // Asks the two objects directly for what they would save. The part's own file would
            // not tell, as it knows nothing of the messages from around.
            const Owned<_dictionary> d(new_record());
            object_method(jbox_get_object(jpatcher_getboxfromid(part, gensym(id))),
                          gensym("appendtodictionary"), d.get());
            all += text_of_record(dictionary_clone(d.get()));
        }
        return all;
    };
    const std::string now = shown();
    EXPECT_NE(now.find("60"), std::string::npos);
    EXPECT_NE(now.find("7"), std::string::npos);
    // Tries undo and redo twice and then has the file read anew. None of these may change what the
    // objects hold. It relies on shown() having set "part" just before "filechanged" is sent.
    const auto look = [&](const char* what) {
        SCOPED_TRACE(what);
        EXPECT_EQ(shown(), now);
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(p->controller);
            EXPECT_EQ(shown(), now) << "undone";
            jpatchercontroller_redo(p->controller);
            EXPECT_EQ(shown(), now) << "redone";
        }
        object_method(part, gensym("filechanged"));
        EXPECT_EQ(shown(), now) << "read anew";
    };
    const auto tell = [p](const char* message) {
        atom box;
        // Takes the box at the end of the list. After packing it is the new box around everything,
        // after unpacking the "p voice" box again.
        atom_setobj(&box, p->boxes->tail->thing);
        object_method_typed(p->controller, gensym(message), 1, &box, nullptr);
    };
    look("as it was opened");
    tell("encapsulate");
    look("packed");
    tell("deencapsulate");
    look("unpacked");
    // The second unpacking opens "p voice" itself, so the part now lies in the top patcher beside
    // the objects that feed it.
    tell("deencapsulate");
    look("in the patcher itself");
    object_free(p);
    posted();
}

// Boxes that come from no file go on with what is open, also when undo has brought them back.
TEST_F(OpenAndSave, KeepTheOpenDataOfNamesThatAreTypedOrPasted) {
    const struct {
        std::string text, key, first, message, later;
    } cases[] = {
        {"coll words", "rows", R"([1, 1, "a"])", "store 5 5", "store 6 6"},
        {"table curve", "numbers", "[1]", "1 5", "2 6"},
        {"dict songs @embed 1", "data", R"({"k": 1})", "set n 5", "set m 6"},
    };
    const auto tell = [](_jpatcher* p, const char* message) {
        atom box;
        atom_setobj(&box, jpatcher_get_firstobject(p));
        object_method_typed(p->controller, gensym(message), 1, &box, nullptr);
    };
    for (const auto& c : cases)
        for (const char* const before : {"", "int", "paste"}) {
            SCOPED_TRACE(c.text + " over \"" + before + "\"");
            const auto data = [&](_jpatcher* p) {
                const std::string name = std::string(jpatcher_patcherid(p)->name) + ".zubpat";
                EXPECT_EQ(jpatcher_saveto(p, nullptr, name.c_str(), id(), 0), 0);
                return json_value::parse(read(name))["patcher"]["boxes"][0]["box"][c.key];
            };
            _jpatcher* const first =
                open(patcher({object(c.text) + ", \"" + c.key + "\": " + c.first}, {}));
            const auto send = [&](const std::string& message) {
                send_text(jbox_get_object(jpatcher_get_firstobject(first)), 0, message.c_str());
                settle();
            };
            const bool pastes = before == std::string("paste");
            _jpatcher* const second = open(
                patcher(pastes ? std::vector<std::string>() : std::vector{object(before)}, {}));
            if (pastes) {
                tell(first, "copy");
                // The data change between copying and pasting. The pasted box must show what is
                // open now, not what was there when it was copied.
                send(c.message);
                jpatchercontroller_paste(second->controller);
            } else {
                jpatchercontroller_entertext(second->controller, jpatcher_get_firstobject(second),
                                             0, c.text.c_str());
            }
            settle();
            const json_value shown = data(first);
            // Without this, two files that both lack the key would pass as equal.
            EXPECT_FALSE(shown.is_null());
            EXPECT_EQ(data(second), shown);
            // The box is away while the first patcher's data change once more. It has no data from
            // a file, so it returns to the newer ones and not to those it left.
            tell(second, "removeobjects");
            send(c.later);
            jpatchercontroller_undo(second->controller);
            settle();
            // Makes sure that the later message has changed something. Otherwise the next
            // comparison would hold for old data too.
            EXPECT_NE(data(first), shown);
            const json_value last = data(first);
            EXPECT_EQ(data(second), last);
            EXPECT_EQ(posted(), "");
            // Later there are others under this name.
            object_free(first);
            // The data's other user has closed and this box is removed as well. Then a third file
            // takes the name with other data, and undo has to bring back the last data of this box
            // without changing the third file's.
            tell(second, "removeobjects");
            _jpatcher* const third =
                open(patcher({object(c.text) + ", \"" + c.key + "\": " + c.first}, {}));
            jpatchercontroller_undo(second->controller);
            settle();
            EXPECT_EQ(data(second), last);
            EXPECT_NE(data(third), last);
            object_free(second);
            object_free(third);
            posted();
        }
}

// What was under the old one is none of its.
TEST_F(OpenAndSave, KeepTheOpenDataOfANameThatIsTypedOverAnother) {
    for (const char* const name : {"coll", "dict", "coll @embed 0"}) {
        SCOPED_TRACE(name);
        const bool lists = *name == 'c';
        // Inserts the name behind the first four letters, which fits both "coll" and "dict". "coll
        // @embed 0" becomes "coll songs @embed 0", with the attribute still behind the name.
        const auto named = [=](const char* song) {
            std::string text = name;
            return text.insert(4, std::string(" ") + song);
        };
        _jpatcher *const first = open(patcher({object(named("songs"))}, {})),
                         *const second = open(patcher({object(named("other"))}, {}));
        const auto tell = [=, this](_jpatcher* p, const char* value) {
            send_text(jbox_get_object(jpatcher_get_firstobject(p)), 0,
                      (lists ? "store 1 " : "set k ") + std::string(value));
            settle();
        };
        tell(first, "mine");
        tell(second, "theirs");
        // The box leaves the name "songs" for "other", which has data. "mine" belonged to the old
        // name: it must not be posted about or saved under the new one.
        jpatchercontroller_entertext(first->controller, jpatcher_get_firstobject(first), 0,
                                     named("other").c_str());
        settle();
        EXPECT_EQ(posted(), "");
        EXPECT_EQ(jpatcher_saveto(first, nullptr, "saved.zubpat", id(), 0), 0);
        EXPECT_EQ(read("saved.zubpat").find("mine"), std::string::npos);
        object_free(first);
        object_free(second);
        posted();
    }
}

// As after a crash.
TEST_F(OpenAndSave, KeepDataOfUnsavedEditsBesideAnotherFile) {
    write("part.zubpat", patcher({}, {}));
    const Searched searched(id());
    // The first patcher has the name open with "a". The second holds an empty part, which is the
    // one that gets the edits.
    _jpatcher *const first = open(patcher({object("coll words") + R"(, "rows": [1, 1, "a"])"}, {})),
                     *const second = open(patcher({object("part")}, {}));
    auto* const part = (_jpatcher*)jbox_get_object(jpatcher_get_firstobject(second));
    const Owned<_dictionary> edited(
        parse(patcher({object("coll words") + R"(, "rows": [1, 1, "b"])"}, {}).c_str()));
    // The edits come as a dictionary and from no file, yet they bring data of their own. Those
    // count like data from a file, and "b" has to be saved though "a" is open.
    jpatcher_replacecontents(part, edited.get());
    settle();
    EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", id(), 0), 0);
    EXPECT_NE(read("part.zubpat").find(R"("rows" : [ 1, 1, "b" ])"), std::string::npos);
    object_free(second);
    object_free(first);
    posted();
}

// Whoever switches that on wants the rows that there are. Any thread may do it.
TEST_F(OpenAndSave, TakeDataOverThatSomebodyWantsSaved) {
    _jpatcher *const first = open(patcher({object("coll words") + R"(, "rows": [1, 1, "a"])"}, {})),
                     *const second = open(patcher({object("coll words @embed 0")}, {}));
    // Taken here, so that the other thread gets just the object and the message to send to it.
    void* const words = jpatcher_getboxfromid(second, gensym("b1"))->firstin;
    elsewhere([=] { send_text(words, 0, "embed 1"); });
    EXPECT_EQ(jpatcher_saveto(second, nullptr, "saved.zubpat", id(), 0), 0);
    // The second patcher had saved no rows until now. Switching that on makes it save the rows it
    // shows, which came from the first file.
    EXPECT_NE(read("saved.zubpat").find(R"("rows" : [ 1, 1, "a" ])"), std::string::npos);
    object_free(first);
    object_free(second);
    posted();
}

// One of them holds the data for all, whichever comes first and whatever else is open.
TEST_F(OpenAndSave, KeepTheDataOfSeveralBoxes) {
    const std::string with = object("table curve") + R"(, "numbers": [1, 2])";
    // Beside the file there is nothing open, a patcher with the same numbers, or one with
    // different numbers. The last is the hard case, since both boxes then show [3].
    for (const std::string& other : {std::string(), std::string("[1, 2]"), std::string("[3]")}) {
        _jpatcher* const beside =
            other.empty() ? nullptr
                          : open(patcher({object("table curve") + ", \"numbers\": " + other}, {}));
        // Just one of the two boxes has the numbers in the file. If the one without them comes
        // first, it must not settle the matter with an empty table.
        for (const auto& boxes :
             {std::vector{with, object("table curve")}, std::vector{object("table curve"), with}})
            EXPECT_NE(saved(patcher(boxes, {})).find("\"numbers\" : [ 1, 2 ]"), std::string::npos)
                << other;
        if (beside)
            object_free(beside);
    }
    posted();
}

// Whatever comes first, in the file or on the screen.
TEST_F(OpenAndSave, ShowTheirOwnDataWhereAPatcherInsideHasOthers) {
    // The part and the song around it use one name for different rows.
    write("part.zubpat", patcher({object("coll words") + R"(, "rows": [1, 1, "inner"])"}, {}));
    const Searched search(id());
    const std::string own = object("coll words") + R"(, "rows": [1, 1, "outer"])";
    // Swaps the two boxes, so that the part is loaded once before and once after the song's own
    // coll. The ids swap with them.
    for (const bool last : {false, true}) {
        write("song.zubpat",
              patcher({last ? object("part") : own, last ? own : object("part")}, {}));
        auto* const p = (_jpatcher*)fileload("song.zubpat", id());
        ASSERT_TRUE(p);
        settle();
        _jbox* const words = jpatcher_getboxfromid(p, gensym(last ? "b2" : "b1"));
        void* const hears = receiver_new("words");
        outlet_add(jbox_getoutlet(words, 0), hears);
        send_text(words->firstin, 0, "1");
        // The outer box shows the rows of its own file even when the part had the name first.
        EXPECT_EQ(heard(), "words: outer");
        _jbox* const part = jpatcher_getboxfromid(p, gensym(last ? "b1" : "b2"));
        // What is in the part's box is a patcher, so it can be saved by itself. It shares the name
        // but keeps its own rows in its file.
        EXPECT_EQ(jpatcher_saveto(part->firstin, nullptr, "saved.zubpat", id(), 0), 0);
        EXPECT_NE(read("saved.zubpat").find("inner"), std::string::npos);
        object_free(p);
        object_free(hears);
        EXPECT_EQ(posted(), "");
    }
}

TEST_F(OpenAndSave, ChangeNothingInGeneratedPatchers) {
    // The seed fixes what is generated, so a failing number can be run again. The loop ends at the
    // first failure.
    for (uint32_t seed = 1; seed <= 200 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        PatcherGenerator generator(seed);
        json_value file{{"patcher", generator.patcher()}};
        // Saves the boxes without cords first. The saved form holds what the boxes have become,
        // and add_cords gets it beside the text to choose the cords by.
        const json_value boxes = json_value::parse(saved(file.dump()));
        generator.add_cords(file["patcher"], boxes["patcher"]);
        check(file.dump());
    }
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
