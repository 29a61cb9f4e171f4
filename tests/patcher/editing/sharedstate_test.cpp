// What several boxes share, wherever they are: an edit that makes one of them anew sets it back for
// nobody.
#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "patcher/boxes/openingmessages.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/itm.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/style.h"
#include "zub/typedmess.h"

namespace {

// Drives a patcher through removal, undo, redo, packing, pasting, new arguments and newer files,
// and checks what the contents shared by several boxes are afterwards. The usual path is: make
// boxes or write a part's file, send messages, take the shared state as JSON text, do the edit,
// and compare the text. Tests work on the patcher p and its controller x, and partly on things
// that outlive a box, such as the global transport. So a case has to end with clean(), and by
// setting such things back, or the next one starts from its leftovers.
class SharedState : public EditingTest, public TestFolder {
protected:
    // The test framework calls only the overriding SetUp, so the base's has to be called by hand.
    // The box classes are loaded last, after the objects and the transports have been set up.
    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        itm_initclass();
        load_shippedboxes();
    }
    // Puts the text into the JSON as it stands. A quote or backslash in it would break the record,
    // so contents that need those go through tell() instead.
    void make(const char* id, const std::string& text) const {
        new_box(p, (R"({"id": ")" + std::string(id) + R"(", "text": ")" + text + "\"}").c_str(),
                "newobj");
    }
    // Sends the whole text as one message. It isn't parted at "; " as in tell_all, so a case that
    // needs several messages has to use that.
    void tell(const char* id, const char* message) const {
        send_text(jbox_get_object(box(id)), 0, message);
    }
    // Example: "size 200; 150 5" has 15 characters. The first separator is at 8, so "size 200" is
    // sent and the search goes on at 10. Then none is found, "150 5" is sent up to 15, and 17 ends
    // the loop. An empty text sends nothing.
    static void tell_all(_jbox* box, const std::string& messages) { // parted by "; "
        for (size_t at = 0; at < messages.size();) {
            // find gives npos when no separator is left, and the minimum turns that into the end
            // of the text. Without it, end + 2 would wrap round to 1 and the loop would begin
            // again near the front.
            const size_t end = std::min(messages.find("; ", at), messages.size());
            send_text(jbox_get_object(box), 0, messages.substr(at, end - at));
            at = end + 2;
        }
    }
    // A patcher in which the first object sends something to the box "shared".
    static std::string patcher_with(const std::string& sends, const std::string& shared) {
        // The two arguments differ in form: the first is only the text of an object, while the
        // second is a run of JSON members without braces. So callers can pass typed("coll"),
        // another class such as a umenu, or further members like "rows" after a comma.
        return R"({"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "sends", "text": ")" +
               sends + R"("}},
            {"box": {"id": "shared", )" +
               shared + R"(}}],
            "lines": [{"patchline": {"source": ["sends", 0], "destination": ["shared", 0]}}]})";
    }
    // Gives the members that patcher_with takes as its second argument: typed("coll") becomes a
    // zubclass of newobj and a text of coll. It has no comma at its end, so a caller that adds
    // members brings its own.
    static std::string typed(const std::string& text) {
        return R"("zubclass": "newobj", "text": ")" + text + "\"";
    }
    // Gives null if the box, its patcher or the box "shared" in it isn't there, so one ASSERT_TRUE
    // on it covers all three. Tests ask again after each edit, as the part's boxes may have been
    // made anew and an older pointer may lead nowhere.
    _jbox* inside(const char* id) const { // the one that patcher_with made
        _jbox* const around = box(id);
        void* const inner = around ? jpatcher_subpatcherfrombox_withindex(around, 0) : nullptr;
        return inner ? jpatcher_getboxfromid(inner, "shared"_sym) : nullptr;
    }
    // Tells the part directly that its file has changed, so no test has to wait for somebody to
    // watch the folder. Whoever wants new contents has to write the file before this call.
    void part_changes() const {
        object_method(jpatcher_subpatcherfrombox_withindex(box("part"), 0), "filechanged"_sym);
    }
    // What all boxes of that name share.
    static std::string shared_by(_jbox* box) {
        // An object is asked by both messages if it has them, and both write into the same record.
        // One that knows neither leaves the record empty, and two empty records are equal whatever
        // happened. That is why tests also expect a difference after a message, before they trust
        // that two states are the same.
        const Owned<_dictionary> d(new_record());
        void* const held = jbox_get_object(box);
        for (symbol* const message : {"appendprogress"_sym, "appendtodictionary"_sym})
            if (const method append = zgetfn((object*)held, message))
                append(held, d.get());
        // Which a clock reads, as that of a transport, and the patcher's id.
        forget_entries(d.get(), {"time"_sym, "##owner##"_sym});
        long count = 0;
        atom* state = nullptr;
        // Only a state of exactly five atoms is touched, so index 3 exists. It is zeroed in the
        // record itself, which is a copy for the comparison; the object keeps its own.
        if (!dictionary_getatoms(d.get(), "state"_sym, &count, &state) && count == 5)
            atom_setfloat(state + 3, 0);
        return ::json(d.get());
    }
    std::string shared(const char* id) const { return shared_by(box(id)); }
    // Frees only boxes with these four ids in the outer patcher. Tests that use other ids, or
    // paste and pack boxes, have to free those themselves. The queue runs after the boxes are
    // gone, so that what was put off is done before the next case, and posted() is called to throw
    // away what was printed until then.
    void clean() {
        for (const char* const id : {"part", "one", "two", "other"})
            if (_jbox* const made = box(id))
                object_free(made);
        sched_dequeue(); // edits let some things stay until they are over
        posted();
    }
};

} // namespace

// The boxes that come back have their own idea of the contents: "value speed 120" sets 120 when it
// is made, and a removed box may remember the state it left with. Neither may reach "other", which
// stayed and has been told something else. In the fifth case the later tempo is 120, the one that
// other tests set the transport back to, which must count as a change like any other.
TEST_F(SharedState, StaysWhenUndoBringsBackOneOfItsBoxes) {
    const struct {
        const char *text, *other, *first, *then;
    } cases[] = {
        {"value speed 120", "value speed", "133", "150"},
        {"value speed", "value speed", "133", "150"},
        {"value speed 120", "value speed 110", "133", "150"},
        {"transport speed", "transport speed", "tempo 133.", "tempo 150."},
        {"transport speed", "transport speed", "tempo 133.", "tempo 120."},
        {"transport speed", "transport speed", "timesig 3 4", "timesig 4 4"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.text) + ", " + each.then);
        make("other", each.other);
        make("one", each.text);
        make("two", each.text);
        // Sent once all three boxes exist, so that it outranks the numbers in their texts: with
        // "value speed 120" the state is now 133, no longer 120.
        tell("other", each.first);
        const std::string first = shared("other");
        send("removeobjects", boxes("one two"));
        sched_dequeue();
        jpatchercontroller_undo(x);
        EXPECT_EQ(shared("other"), first);
        // Redo takes the two boxes away again, and "other" changes while they are gone. The undo
        // after that has a state from before the change at hand, 133, and must leave the newer
        // one, 150.
        jpatchercontroller_redo(x);
        tell("other", each.then);
        const std::string then = shared("other");
        // Without a real difference here the comparisons below would hold even if undo had set
        // everything back.
        EXPECT_NE(then, first);
        jpatchercontroller_undo(x);
        EXPECT_EQ(shared("other"), then);
        EXPECT_EQ(shared("two"), then);
        // Packing moves the boxes into a new patcher, and undo moves them out again. Both ways
        // make boxes with the number in their text, and neither may set it.
        send("encapsulate", boxes("one two"));
        EXPECT_EQ(shared("other"), then);
        jpatchercontroller_undo(x);
        EXPECT_EQ(shared("other"), then);

        // Nobody has it any more: it comes back with them.
        object_free(box("other"));
        sched_dequeue();
        // Now the name belongs to the two boxes alone. Once both are removed nobody holds the
        // contents, so undo has to bring them along: 133 from the message, not the 120 that the
        // text would give.
        tell("one", each.first);
        send("removeobjects", boxes("one two"));
        sched_dequeue();
        jpatchercontroller_undo(x);
        EXPECT_EQ(shared("one"), first);
        clean();
    }
}

// While people play, somebody saves the original of a part that sets it when it opens.
TEST_F(SharedState, StaysWhenAPartOfThePatcherBeginsAnew) {
    // The part sends "begins" to the shared box whenever it is opened, "now" is what a player sets
    // afterwards, and "later" is what the other box says. With "alone" nobody outside the part has
    // the name, so the contents have to survive while the part is torn down and made again.
    const struct {
        const char *text, *begins, *now, *later;
    } cases[] = {
        {"value song", "120", "90", "80"},
        {"value song 110", "120", "90", "80"},
        {"transport", "tempo 120.", "tempo 90.", "tempo 80."},
        {"transport song", "tempo 120.", "tempo 90.", "tempo 80."},
        {"transport song", "timesig 4 4", "timesig 3 4", "timesig 5 4"},
        {"setclock song mul", "2.", "0.5", "0.25"},
        {"coll song", "clear", "store 1 a", "store 2 b"},
        {"coll song @embed 0", "clear", "store 1 a", "store 2 b"},
        {"table song", "fill 1", "fill 2", "3 4"},
        {"dict song", "clear", "set a 1", "set b 2"},
        {"dict song @embed 1", "clear", "set a 1", "set b 2"},
    };
    write("part.zubpat", "{}");
    // Nobody reads this variable, but it has to live as long as parts are opened: the boxes name
    // their file without a folder, and it is for the folder of this test to be found.
    const Searched searched(id());
    const auto part = [&] {
        void* const inner = jpatcher_subpatcherfrombox_withindex(box("part"), 0);
        return inner ? jpatcher_getboxfromid(inner, "shared"_sym) : nullptr;
    };
    for (const auto& each : cases)
        for (const bool alone : {true, false}) {
            SCOPED_TRACE(std::string(each.text) + (alone ? ", alone" : ""));
            // What is passed goes in front of the other boxes of the list, so it has to be empty
            // or end with a comma.
            const auto write_part = [&](const std::string& more) {
                write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + more + R"(
                    {"box": {"zubclass": "newobj", "id": "begins", "text": "loadmess )" +
                                         each.begins + R"("}},
                    {"box": {"zubclass": "newobj", "id": "shared", "text": ")" +
                                         each.text + R"("}}],
                    "lines": [{"patchline": {"source": ["begins", 0],
                                             "destination": ["shared", 0]}}]}})");
            };
            write_part("");
            if (!alone) {
                make("other", each.text);
                tell("other", each.later);
            }
            new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
            ASSERT_TRUE(part());
            // Contents are saved with one of their boxes only.
            const auto state = [&] { return alone ? shared_by(part()) : shared("other"); };
            // Opening the part sends its message, whatever "other" said before: "store 2 b" is
            // followed by "clear", so the coll is empty here. This is what the file alone leads
            // to.
            const std::string first = state();
            send_text(jbox_get_object(part()), 0, each.now);
            const std::string now = state();
            EXPECT_NE(now, first);
            // The new box "t b" has nothing to do with the contents; it only makes the file
            // another one. The part is then made anew and its loadmess is there again, but the 90
            // of the player must stay and not become 120.
            write_part(R"({"box": {"zubclass": "newobj", "id": "new", "text": "t b"}}, )");
            object_method(jpatcher_subpatcherfrombox_withindex(box("part"), 0), "filechanged"_sym);
            ASSERT_TRUE(part());
            EXPECT_EQ(state(), now);
            send("removeobjects", boxes("part"));
            if (!alone)
                tell("other", each.later);
            // When the part is alone there is no box left to ask after its removal, so the state
            // from before is what undo has to bring. Otherwise "other" has spoken meanwhile, and
            // its word counts.
            const std::string then = alone ? now : state();
            jpatchercontroller_undo(x);
            ASSERT_TRUE(part());
            EXPECT_EQ(state(), then);

            // A copy begins as the file says.
            object_free(box("part"));
            new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
            // The counterpart to the checks above: a box that is new, not made again, does send
            // its message, and the state is the first one once more.
            EXPECT_EQ(state(), first);
            clean();
        }
    // The cases with a plain "transport" change the global one, which no box owns and clean()
    // can't reset.
    object_attr_setfloat(itm_getglobal(), "tempo"_sym, 120);
}

// Whoever came last knows what messages have set before, too.
TEST_F(SharedState, StaysForABoxThatCameLater) {
    // The other box is made only after the messages, so it has seen none of them and still has to
    // keep what they did. In the third case the table grows to 200 entries and entry 150 becomes
    // 5; the "size 16" of the part, if it counted again, would cut that entry off.
    const struct {
        const char *text, *begins, *now;
    } cases[] = {
        {"coll song", "clear", "store 1 a"},
        {"table song", "fill 1", "fill 2"},
        {"table song", "size 16", "size 200; 150 5"},
        {"dict song", "clear", "set a 1"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.text) + ", " + each.begins);
        const auto write_part = [&] {
            write("part.zubpat",
                  "{\"patcher\": " +
                      patcher_with("loadmess " + std::string(each.begins), typed(each.text)) + "}");
        };
        write_part();
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        ASSERT_TRUE(inside("part"));
        tell_all(inside("part"), each.now);
        make("other", each.text);
        const std::string now = shared("other");
        // Writes the same text as before. Nothing new is in it, so whatever differs afterwards
        // comes from making the part anew.
        write_part();
        part_changes();
        ASSERT_TRUE(inside("part"));
        EXPECT_EQ(shared("other"), now);
        clean();
    }
}

// One change may go well because the state is handed over once; the second and third show that the
// new box hands it on in turn. The "t b" used here and in other tests is wired to the shared box
// but sends nothing until something reaches it, so the file itself sets nothing.
TEST_F(SharedState, BelongsToAPartHoweverOftenItsFileChanges) {
    write("part.zubpat", "{\"patcher\": " + patcher_with("t b", typed("table song")) + "}");
    const Searched searched(id());
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    ASSERT_TRUE(inside("part"));
    tell_all(inside("part"), "fill 2");
    const std::string now = shared_by(inside("part"));
    for (int i = 0; i < 3; ++i) {
        part_changes();
        ASSERT_TRUE(inside("part"));
        EXPECT_EQ(shared_by(inside("part")), now) << i;
    }
}

// Another argument names others. What had the old name has no other place than this box.
TEST_F(SharedState, ComesBackWithTheArgumentThatNamedIt) {
    // In a part opened with the argument "left", "value #1-level" is called left-level. The
    // argument "right" makes it right-level, and left-level then has no box at all. So the step in
    // the undo history is the only thing that can bring its 7 back.
    const struct {
        const char *text, *now;
    } cases[] = {{"value #1-level", "7"},
                 {"dict #1-takes", "set a 1"},
                 {"coll #1 @embed 0", "store 1 a"},
                 {"table #1", "fill 2"}};
    std::vector<std::string> files; // each is written once: nobody reads it anew
    for (const auto& each : cases)
        write(files.emplace_back("part" + std::to_string(files.size()) + ".zubpat"),
              "{\"patcher\": " + patcher_with("t b", typed(each.text)) + "}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        new_box(p,
                (R"({"id": "part", "args": ["left"], "name": ")" + files[&each - cases] + "\"}")
                    .c_str(),
                "bpatcher");
        ASSERT_TRUE(inside("part"));
        const std::string first = shared_by(inside("part"));
        tell_all(inside("part"), each.now);
        const std::string now = shared_by(inside("part"));
        EXPECT_NE(now, first);
        atom holder = object_atom(box("part")), right;
        atom_setsym(&right, "right"_sym);
        x->endtime = -1000; // a step of its own
        // Goes through the controller, as an edit in the inspector would, so that there is a step
        // to undo. Set at the box directly, the argument would leave nothing for the undo below.
        jpatchercontroller_setattr(x, 1, &holder, "args"_sym, 0, 1, &right);
        sched_dequeue();
        ASSERT_TRUE(inside("part"));
        const std::string other = shared_by(inside("part"));
        EXPECT_NE(other, now);
        // Undo must bring the contents of "left" and redo those of "right". The second round shows
        // that each direction left the other one whole.
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            sched_dequeue();
            ASSERT_TRUE(inside("part"));
            EXPECT_EQ(shared_by(inside("part")), now);
            jpatchercontroller_redo(x);
            sched_dequeue();
            ASSERT_TRUE(inside("part"));
            EXPECT_EQ(shared_by(inside("part")), other);
        }
        clean();
    }
}

// What the arguments don't name is as it was left, however long ago they were changed.
TEST_F(SharedState, StaysWhenArgumentsThatDontNameItComeBack) {
    // #0 stands for a number that belongs to the patcher, not for an argument, and "coll" and
    // "int" have no name at all. So changing the argument makes these boxes anew without giving
    // them other contents. The table named by #1 is there for contrast: it does have to change.
    const struct {
        const char *text, *now, *later;
    } cases[] = {{"coll #0-steps @embed 0", "store 1 a", "store 2 b"},
                 {"dict #0-state", "set a 1", "set b 2"},
                 {"table #0", "fill 2", "fill 3"},
                 {"value #0-level", "7", "8"},
                 {"coll", "store 1 a", "store 2 b"},
                 {"int", "7", "8"}};
    // Each box has the index of its case as its id, which is how state() finds it. The run ends
    // with a comma, so another box has to follow wherever it is used: "named" in the part, "t b"
    // in its subpatcher.
    std::string boxes;
    for (const auto& each : cases)
        boxes += R"({"box": {"zubclass": "newobj", "id": ")" + std::to_string(&each - cases) +
                 R"(", "text": ")" + each.text + R"("}}, )";
    const std::string named =
        R"({"box": {"zubclass": "newobj", "id": "named", "text": "table #1"}})";
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes + named +
                             R"(, {"box": {"zubclass": "newobj", "id": "inner", "text": "p x #0",
                             "patcher": {"fileversion": 1, "boxes": [)" +
                             boxes + R"({"box": {"zubclass": "newobj", "text": "t b"}}]}}}]}})");
    const Searched searched(id());
    new_box(p, R"({"id": "part", "args": ["left"], "name": "part.zubpat"})", "bpatcher");
    // Without a message it only reads. With one, the text isn't sent but chooses: one that begins
    // with n stands for the "now" of each case, another one for its "later". The boxes are visited
    // in the part first and then in its subpatcher, and their states are joined in that order, so
    // two results can be compared as a whole.
    const auto state = [&](const char* message = nullptr) {
        std::string all;
        void* patcher = jpatcher_subpatcherfrombox_withindex(box("part"), 0);
        for (int depth = 0; depth < 2; ++depth) {
            for (const auto& each : cases) {
                _jbox* const made =
                    jpatcher_getboxfromid(patcher, gensym(std::to_string(&each - cases).c_str()));
                if (message)
                    tell_all(made, *message == 'n' ? each.now : each.later);
                all += shared_by(made) + "\n";
            }
            patcher = jpatcher_subpatcherfrombox_withindex(
                jpatcher_getboxfromid(patcher, "inner"_sym), 0);
        }
        return all;
    };
    const auto table = [&] {
        return jpatcher_getboxfromid(jpatcher_subpatcherfrombox_withindex(box("part"), 0),
                                     "named"_sym);
    };
    const std::string now = state("now");
    // The table of "left" gets contents of its own, so that it can be told from that of "right"
    // after the change.
    tell_all(table(), "fill 5");
    const std::string filled = shared_by(table());
    atom holder = object_atom(box("part")), right;
    atom_setsym(&right, "right"_sym);
    x->endtime = -1000; // a step of its own
    jpatchercontroller_setattr(x, 1, &holder, "args"_sym, 0, 1, &right);
    sched_dequeue();
    // All twelve boxes that the argument doesn't name are as before, while the table has become
    // another one.
    EXPECT_EQ(state(), now);
    EXPECT_NE(shared_by(table()), filled);
    const std::string later = state("later");
    EXPECT_NE(later, now);
    // The step was made when the boxes still held "now", and they have been told "later" since.
    // Undo may bring back the argument and the table that it names, 5 in each entry, but must not
    // take the boxes back to "now".
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        sched_dequeue();
        EXPECT_EQ(state(), later);
        EXPECT_EQ(shared_by(table()), filled);
        jpatchercontroller_redo(x);
        sched_dequeue();
        EXPECT_EQ(state(), later);
    }
    clean();
}

// Nobody who copies boxes means to change what all others hear.
TEST_F(SharedState, StaysWhenBoxesThatSetItAreCopied) {
    // "sends" is a box that gives out a value, "now" is what "other" has been told, and "alone" is
    // the message that does the same as the sender does by itself. It is empty where a fresh
    // object wouldn't show any difference: "clear" does nothing visible to an empty coll.
    const struct {
        const char *sends, *shared, *now, *alone;
    } cases[] = {
        {R"("zubclass": "number", "value": 90)", "transport song", "tempo 133.", "tempo 90."},
        {R"("zubclass": "toggle", "value": 1)", "transport song", "1; 0", "1"},
        {R"("zubclass": "number", "value": 120)", "value song", "133", "120"},
        {R"("zubclass": "number", "value": 2)", "setclock song mul", "3.", "2"},
        {R"("zubclass": "newobj", "text": "loadmess tempo 90.")", "transport song", "tempo 133.",
         "tempo 90."},
        {R"("zubclass": "newobj", "text": "loadmess clear")", "coll song", "store 1 a", ""},
    };
    for (const auto& each : cases)
        for (const bool set : {true, false}) {
            SCOPED_TRACE(std::string(each.sends) + ", " + each.shared + (set ? ", set" : ""));
            // A loadmess carries its whole message and is wired to the shared box directly. A
            // number or toggle gives only a value, so it goes through the message box, which makes
            // 90 into "tempo 90" where the case is about a tempo.
            const bool loads = strstr(each.sends, "loadmess");
            std::string shared_name = each.shared;
            if (!set) // another one, as the first may still be there
                shared_name.replace(shared_name.find("song"), 4, "verse");
            std::string copies =
                R"({"fileversion": 1, "boxes": [{"box": {"id": "sends", )" +
                std::string(each.sends) +
                R"(}}, {"box": {"zubclass": "message", "id": "between", "text": ")" +
                (strstr(each.now, "tempo") ? "tempo $1" : "$1") +
                R"("}}, {"box": {"zubclass": "newobj", "id": "shared", "text": ")" + shared_name +
                R"("}}], "lines": [
                {"patchline": {"source": ["sends", 0], "destination": ["between", 0]}},
                {"patchline": {"source": [")" +
                (loads ? "sends" : "between") + R"(", 0], "destination": ["shared", 0]}}]})";
            // A loadmess speaks when its patcher is loaded, so these copies are put into a
            // subpatcher that is loaded as a whole by the paste.
            if (loads)
                copies = R"({"boxes": [{"box": {"zubclass": "newobj", "text": "p inside",
                    "patcher": )" +
                         copies + "}}]}";
            const Owned<_dictionary> copied(parse_record(copies.c_str()));
            make("other", shared_name);
            const std::string fresh = shared("other");
            if (set)
                tell_all(box("other"), each.now);
            const std::string now = shared("other");
            jpatchercontroller_pastefromdictionary(x, copied.get(), 0);
            // If a message has set the contents, the paste must leave them. If nobody has, the
            // copies may fill them as an opened patcher would. To check this, "alone" is sent
            // afterwards and must change nothing, as the copies have already done it: a tempo of
            // 90 stays 90.
            if (set || !*each.alone) {
                EXPECT_EQ(shared("other"), now);
            } else { // as when the patcher is opened
                const std::string then = shared("other");
                EXPECT_NE(then, fresh);
                tell_all(box("other"), each.alone);
                EXPECT_EQ(shared("other"), then);
            }
            // Pasted boxes may have ids that clean() doesn't know, so all boxes go. The loop takes
            // the head each time, because freeing a box removes it from the list; following the
            // links of a freed one would not work.
            while (p->boxes->head)
                object_free(p->boxes->head->thing);
            clean();
        }
}

// A song plays, and another one is opened.
TEST_F(SharedState, StaysWhenAnotherDocumentOpens) {
    // The "1" at the end starts the transport. While it runs, a document that opens must not
    // change its tempo or time signature; once it is stopped, the document may. The value has no
    // message to send: there the number in the text of the other document would do the setting.
    const struct {
        const char *text, *now, *sends;
    } cases[] = {
        {"transport", "tempo 90.; 1", "loadmess tempo 150."},
        {"transport", "timesig 3 4; 1", "loadmess timesig 5 4"},
        {"transport song", "tempo 90.; 1", "loadmess tempo 150."},
        {"value song", "90", nullptr},
    };
    const auto open = [this](const std::string& sends, const std::string& text) {
        write("other.zubpat", "{\"patcher\": " + patcher_with(sends, typed(text)) + "}");
        void* const other = fileload("other.zubpat", id());
        // The state has to be read before the document is freed, as the box that is asked goes
        // with it.
        const std::string then = shared_by(jpatcher_getboxfromid(other, "shared"_sym));
        object_free(other);
        return then;
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.text) + ", " + each.now);
        make("one", each.text);
        tell_all(box("one"), each.now);
        const std::string now = shared("one");
        if (!each.sends) {
            // The text "value song 150" would set 150, but "one" holds 90 and nobody else may
            // change that by opening. Once "one" is gone the same document gets its 150, which
            // shows that the first check wasn't met by a text without effect.
            open("t b", std::string(each.text) + " 150");
            EXPECT_EQ(shared("one"), now);
            object_free(box("one"));
            sched_dequeue();
            EXPECT_NE(open("t b", std::string(each.text) + " 150"), now); // nobody else has it
            continue;
        }
        open(each.sends, each.text);
        EXPECT_EQ(shared("one"), now);
        tell("one", "0"); // nobody plays: it sets its own
        const std::string still = shared("one");
        open(each.sends, each.text);
        EXPECT_NE(shared("one"), still);
        clean();
    }
    // What it has started itself is its own.
    make("one", "transport");
    tell_all(box("one"), "0; tempo 90.");
    write("other.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "begins", "text": "loadbang"}},
        {"box": {"zubclass": "message", "id": "says", "text": "1, tempo 150."}},
        {"box": {"zubclass": "newobj", "id": "shared", "text": "transport"}}],
        "lines": [{"patchline": {"source": ["begins", 0], "destination": ["says", 0]}},
                  {"patchline": {"source": ["says", 0], "destination": ["shared", 0]}}]}})");
    // The transport was stopped before, and this document starts it and then sets the tempo, in
    // that order, by the two messages parted by the comma. It runs when "tempo 150." arrives, but
    // by the document's own doing, so the tempo counts.
    void* const other = fileload("other.zubpat", id());
    EXPECT_EQ(itm_gettempo(itm_getglobal()), 150);
    object_free(other);
    // The global transport keeps its tempo when the boxes are freed, so it is stopped and set back
    // here for what follows.
    tell_all(box("one"), "0; tempo 120.; timesig 4 4");
    clean();
    // The next song is opened while one plays: what it sets holds once it starts, by that object,
    // another one or the toolbar.
    for (int i = 0; i < 9; ++i) {
        // Nine rounds are three cases in three ways: i / 3 is the case and i % 3 the way of
        // starting, 0 for the box that got the message, 1 for another one, 2 for the toolbar.
        // Round 5, say, is "timesig 5 4" started by the toolbar. The fourth case is left out, as
        // it has no message.
        const auto& each = cases[i / 3];
        SCOPED_TRACE(each.sends + std::to_string(i % 3));
        make("one", each.text);
        tell_all(box("one"), each.now);
        write("other.zubpat", "{\"patcher\": " + patcher_with(each.sends, typed(each.text)) + "}");
        void* const next = fileload("other.zubpat", id());
        tell("one", "0");
        // The running transport has kept the new document's setting out, so this is still 90 and
        // not 150. It is the state that has to be gone once the document starts the transport
        // itself.
        const std::string before = shared("one");
        const char* const starts = i % 3 ? "another" : "shared";
        new_box((_jpatcher*)next,
                (R"({"id": "another", "text": ")" + std::string(each.text) + "\"}").c_str(),
                "newobj");
        if (i % 3 == 2)
            itm_resumefor(itm_getfromarg(next, gensym(strchr(each.text, ' ') ? "song" : "")), next);
        else
            send_text(jbox_get_object(jpatcher_getboxfromid(next, gensym(starts))), 0, "1");
        // Stopped again before it is compared. Both states are then those of a standing transport,
        // and a difference comes from the tempo or the time signature, not from its running.
        tell("one", "0");
        EXPECT_NE(shared("one"), before);
        object_free(next);
        tell_all(box("one"), "tempo 120.; timesig 4 4");
        clean();
    }
}

// Somebody has changed it by another object of that song meanwhile.
TEST_F(SharedState, BeginsAsItsDocumentHasSaidLast) {
    // The opening message comes while "one" plays and so has to wait. When the document then says
    // "tempo 110." by another object, the 150 that waits is out of date, and starting must not
    // bring it.
    for (const auto& [opening, now] : {std::pair("loadmess tempo 150.", "tempo 110."),
                                       {"loadmess timesig 5 4", "timesig 7 8"}}) {
        SCOPED_TRACE(now);
        make("one", "transport");
        tell_all(box("one"), "tempo 90.; timesig 3 4; 1");
        write("other.zubpat", "{\"patcher\": " + patcher_with(opening, typed("transport")) + "}");
        void* const next = fileload("other.zubpat", id());
        tell("one", "0");
        new_box((_jpatcher*)next, R"({"id": "another", "text": "transport"})", "newobj");
        void* const another = jbox_get_object(jpatcher_getboxfromid(next, "another"_sym));
        send_text(another, 0, now);
        // Taken after the newer message and before the start, so it holds 110. If the waiting 150
        // came through at the start, the comparison below would fail.
        const std::string before = shared("one");
        send_text(another, 0, "1");
        tell("one", "0");
        EXPECT_EQ(shared("one"), before);
        object_free(next);
        tell_all(box("one"), "tempo 120.; timesig 4 4");
        clean();
    }
}

// What a part does at its end is for those that are deleted.
TEST_F(SharedState, StaysWhenAPartEndsAndBeginsAnew) {
    // A freebang speaks when its patcher is freed, and here its message goes to the shared box. A
    // newer file also frees the old part, but only to replace it, so "other" must not hear of it.
    // With "value song", 90 stays after the newer file and becomes 120 after the part is deleted.
    const struct {
        const char *text, *ends, *now;
    } cases[] = {
        {"transport song", "0", "1"},       {"transport song", "tempo 70.", "tempo 90."},
        {"value song", "120", "90"},        {"coll song", "clear", "store 1 a"},
        {"table song", "fill 1", "fill 2"}, {"dict song", "clear", "set a 1"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.text) + ", " + each.ends);
        const auto write_part = [&] {
            write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                {"box": {"zubclass": "newobj", "id": "ends", "text": "freebang"}},
                {"box": {"zubclass": "message", "id": "says", "text": ")" +
                                     std::string(each.ends) + R"("}},
                {"box": {"zubclass": "newobj", "id": "shared", "text": ")" +
                                     each.text + R"("}}],
                "lines": [{"patchline": {"source": ["ends", 0], "destination": ["says", 0]}},
                          {"patchline": {"source": ["says", 0], "destination": ["shared", 0]}}]}})");
        };
        write_part();
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        ASSERT_TRUE(inside("part"));
        make("other", each.text);
        tell("other", each.now);
        const std::string now = shared("other");
        write_part();
        part_changes();
        ASSERT_TRUE(inside("part"));
        EXPECT_EQ(shared("other"), now);
        send("removeobjects", boxes("part"));
        // Deleting the part is a real end, so its last message has to arrive. This also shows that
        // the wiring works and that the silence above was no accident.
        EXPECT_NE(shared("other"), now);
        clean();
    }
}

// The patcher around begins again, and would fill them as when it was opened.
TEST_F(SharedState, IsWhatItWasWhenItsPatcherComesBack) {
    // The subpatcher has no file and comes back from the undo history or the clipboard. Its
    // loadmess comes back too, and must not undo what messages did: a coll with "store 1 a" may
    // not be cleared again. The list has objects with a name, without one, with and without
    // embedding, and boxes with a face.
    const struct {
        std::string box;
        const char *begins, *now;
    } cases[] = {
        {typed("coll"), "clear", "store 1 a"},
        {typed("coll song"), "clear", "store 1 a"},
        {typed("coll song @embed 0"), "clear", "store 1 a"},
        {typed("table"), "fill 1", "fill 2"},
        {typed("table"), "size 16", "size 200; 150 5"},
        {typed("dict song"), "clear", "set a 1"},
        {typed("dict song @embed 1"), "clear", "set a 1"},
        {typed("text"), "clear", "append a"},
        {R"("zubclass": "umenu")", "clear", "append a"},
        {R"("zubclass": "message")", "set a", "set b"},
        {R"("zubclass": "comment")", "set a", "set b"},
        {R"("zubclass": "preset")", "clear 1", "store 1"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.box + ", " + each.begins);
        const std::string inner = patcher_with("loadmess " + std::string(each.begins), each.box);
        new_box(p, (R"({"id": "part", "text": "p x", "patcher": )" + inner + "}").c_str(),
                "newobj");
        ASSERT_TRUE(inside("part"));
        const std::string first = shared_by(inside("part"));
        tell_all(inside("part"), each.now);
        sched_dequeue();
        const std::string now = shared_by(inside("part"));
        EXPECT_NE(now, first);
        // The second round starts from a patcher that has itself been brought back, so what it
        // kept must be complete enough to be kept again.
        for (int i = 0; i < 2; ++i) {
            send("removeobjects", boxes("part"));
            sched_dequeue();
            jpatchercontroller_undo(x);
            ASSERT_TRUE(inside("part"));
            EXPECT_EQ(shared_by(inside("part")), now);
        }
        send("cut", boxes("part"));
        sched_dequeue();
        jpatchercontroller_paste(x);
        // The pasted box is the last one in the list. Its id is asked for, as it needn't be the
        // one that was cut, and it is freed by hand for the same reason.
        auto* const pasted = (_jbox*)p->boxes->tail->thing;
        ASSERT_TRUE(inside(jbox_get_id(pasted)->name));
        EXPECT_EQ(shared_by(inside(jbox_get_id(pasted)->name)), now);
        object_free(pasted);
        clean();
    }
}

// Undo of typing takes it back from all that share it.
TEST_F(SharedState, ComesBackWithTheTextThatSetIt) {
    // Typing "value speed 130" over "value speed 120" changes the number for "other" as well. As
    // the typing did this, its undo brings 120 back for both and redo brings 130.
    const struct {
        const char *text, *typed, *other, *message;
    } cases[] = {
        {"value speed 120", "value speed 130", "value speed", "150"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        make("one", each.text);
        make("other", each.other);
        const std::string first = shared("other");
        jpatchercontroller_beginentertext(x, box("one"));
        jpatchercontroller_entertext(x, box("one"), 0, each.typed);
        sched_dequeue();
        const std::string then = shared("other");
        EXPECT_NE(then, first);
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            sched_dequeue();
            EXPECT_EQ(shared("other"), first);
            jpatchercontroller_redo(x);
            sched_dequeue();
            EXPECT_EQ(shared("other"), then);
        }
        tell("other", each.message); // which counts from now on
        // The message has set 150 after the step was made. Undo still changes the text of "one",
        // but the number is no longer the one that the typing left, so it stays.
        const std::string last = shared("other");
        jpatchercontroller_undo(x);
        EXPECT_EQ(shared("other"), last);
        clean();
    }
}

// Unless messages have changed it since.
TEST_F(SharedState, FollowsAPartWhoseFileFillsItOtherwise) {
    // Here only the file has filled the contents, with 5 and then with 6, and no message has come
    // from anybody else. So the newer file has to win, also where another box shares the contents,
    // and also where that box was removed and brought back by undo, which must not pass for a
    // change by a message.
    write("part.zubpat", "{}");
    const Searched searched(id());
    enum { alone, beside, besideonethatcameback };
    for (const char* const text : {"coll song", "coll song @embed 0", "table song", "dict song"})
        for (const int others : {alone, beside, besideonethatcameback}) {
            SCOPED_TRACE(text + std::string(", ") + std::to_string(others));
            const auto part = [&] {
                return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("part"), 0);
            };
            // Writes the part so that it fills its object with the number, then opens it or has it
            // made anew, and tells whether the number is in the state. The first letter chooses
            // the message: "store 1 " for a coll, "fill " for a table and "set a " for a dict. The
            // search is for the bare digit anywhere in the text.
            const auto filled_with = [&](const char* number) {
                const std::string message = *text == 'c'   ? "store 1 "
                                            : *text == 't' ? "fill "
                                                           : "set a ";
                write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                    {"box": {"zubclass": "newobj", "id": "begins", "text": "loadmess )" +
                                         message + number + R"("}},
                    {"box": {"zubclass": "newobj", "id": "shared", "text": ")" +
                                         text + R"("}}],
                    "lines": [{"patchline": {"source": ["begins", 0],
                                             "destination": ["shared", 0]}}]}})");
                // On the first call of a case there is no part yet and it is opened; on the second
                // it is there and is told of its file.
                if (box("part"))
                    object_method(part(), "filechanged"_sym);
                else
                    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
                const std::string all = others == alone
                                            ? shared_by(jpatcher_getboxfromid(part(), "shared"_sym))
                                            : shared("other");
                return all.find(number) != all.npos;
            };
            if (others != alone)
                make("other", text);
            EXPECT_TRUE(filled_with("5"));
            // The box comes back holding 5. If that counted as set by somebody, the 6 of the file
            // would be refused below.
            if (others == besideonethatcameback) {
                send("removeobjects", boxes("other"));
                sched_dequeue();
                jpatchercontroller_undo(x);
            }
            EXPECT_TRUE(filled_with("6"));
            clean();
        }
}

// The patcher around the part filled it while it opened, and doesn't begin anew.
TEST_F(SharedState, StaysInAPartThatOthersFilledAsTheyOpened) {
    // The part's own file says nothing about the contents at first. They come from the patcher
    // around it, which sends its messages only when it opens and won't send them again because the
    // part is made anew. So they would be lost if the part didn't keep them.
    const struct {
        const char *text, *begins, *now;
    } cases[] = {
        {"coll song @embed 0", "store 1 6", "store 1 5"},
        {"dict song", "set a 6", "set a 5"},
        {"table song", "fill 6", "fill 5"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        const auto write_part = [&](const char* begins) {
            write("part.zubpat", "{\"patcher\": " + patcher_with(begins, typed(each.text)) + "}");
        };
        write_part("t b");
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        ASSERT_TRUE(inside("part"));
        const std::string first = shared_by(inside("part"));
        // Stands for the patcher p while it opens: messages sent before the matching end count as
        // part of its loading, not as somebody's later change. Both calls have to stay paired, or
        // what follows would count as loading too.
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, p);
        tell_all(inside("part"), each.now);
        eventcontext_end();
        const std::string now = shared_by(inside("part"));
        EXPECT_NE(now, first);
        // Each text differs from the one before, so the file has really changed, but none sets
        // anything. The 5 therefore has to stay both times.
        for (const char* const begins : {"t i", "t f"}) {
            write_part(begins);
            part_changes();
            ASSERT_TRUE(inside("part"));
            EXPECT_EQ(shared_by(inside("part")), now);
        }
        write_part(("loadmess " + std::string(each.begins)).c_str()); // it does so itself by now
        part_changes();
        ASSERT_TRUE(inside("part"));
        // The file now fills the object itself, with 6, and that counts more than the 5 from the
        // loading around it.
        EXPECT_NE(shared_by(inside("part")), now);
        clean();
    }
}

// Somebody edits the part in its box and saves it: its file holds all that messages have set.
TEST_F(SharedState, FollowsANewerFileOnceThePartWasSaved) {
    // Messages protect contents from a newer file only until they are saved. Then the file has
    // them, and a file without them means that somebody took them out.
    const struct {
        std::string box;
        const char *now, *later;
    } cases[] = {
        {typed("coll song"), "store 1 a", "store 2 b"},
        {typed("coll"), "store 1 a", "store 2 b"},
        {typed("table song"), "fill 2", "3 4"},
        {typed("dict song @embed 1"), "set a 1", "set b 2"},
        {typed("text"), "append a", "append b"},
        {R"("zubclass": "umenu")", "append a", "append b"},
        {R"("zubclass": "umenu")", "items a", "items b"},
        {R"("zubclass": "message")", "set a", "set b"},
        {R"("zubclass": "comment")", "set a", "set b"},
        {R"("zubclass": "preset")", "store 1", "store 2"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(each.box);
        const std::string file = "{\"patcher\": " + patcher_with("t b", each.box) + "}";
        write("part.zubpat", file);
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        ASSERT_TRUE(inside("part"));
        const std::string first = shared_by(inside("part"));
        tell_all(inside("part"), each.now);
        sched_dequeue();
        auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("part"), 0);
        // Sent before each save of a part in these tests, so that the part that came from a file
        // may be changed and written.
        object_method(part, "allowmod"_sym);
        EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", id(), 0), 0);
        // The saved file has to differ from the one written by the test, as it now holds what the
        // message set. Otherwise the return to the first state below would prove nothing.
        EXPECT_NE(read("part.zubpat"), file);
        write("part.zubpat", file);
        part_changes();
        ASSERT_TRUE(inside("part"));
        EXPECT_EQ(shared_by(inside("part")), first);
        EXPECT_FALSE(jpatcher_getdirty(jpatcher_subpatcherfrombox_withindex(box("part"), 0)));

        // What came after that is in no file.
        tell_all(inside("part"), each.now);
        sched_dequeue();
        EXPECT_EQ(jpatcher_saveto(jpatcher_subpatcherfrombox_withindex(box("part"), 0), nullptr,
                                  "part.zubpat", id(), 0),
                  0);
        // This message comes after the save, so it is in no file. The newer file below may not
        // take it away, although the part had been saved once.
        tell_all(inside("part"), each.later);
        sched_dequeue();
        const std::string now = shared_by(inside("part"));
        write("part.zubpat", file);
        jpatcher_marksaved((_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("part"), 0));
        part_changes();
        ASSERT_TRUE(inside("part"));
        EXPECT_EQ(shared_by(inside("part")), now);
        clean();
    }
}

// Somebody adds to the part's file and changes it, elsewhere.
TEST_F(SharedState, FollowsANewerFileWhereMessagesHaveChangedNothing) {
    // Three versions meet: the file as it was opened, the messages, and the newer file. In the
    // coll, messages make 1 "x", remove 3 and add 9, while the file makes 2 "new" and adds 4. The
    // result has x at 1, new at 2, no 3, d at 4 and z at 9: each entry follows whoever changed it.
    const struct {
        const char *box, *before, *messages, *after, *now;
    } cases[] = {
        {"coll", R"("rows": [1, 1, "a", 2, 1, "b", 3, 1, "c"])", "store 1 x; remove 3; store 9 z",
         R"("rows": [1, 1, "a", 2, 1, "new", 3, 1, "c", 4, 1, "d"])",
         R"("rows":[1,1,"x",2,1,"new",4,1,"d",9,1,"z"])"},
        {"dict @embed 1", R"("data": {"a": 1, "b": 2, "c": 3})", "set a 7; remove c; set z 9",
         R"("data": {"a": 1, "b": 5, "c": 3, "d": 4})", R"("data":{"a":7,"b":5,"d":4,"z":9})"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases)
        for (const char* const name : {"", " song"}) {
            std::string text = each.box;
            // Both class names have four letters, so the name lands right behind them and before
            // any attribute: "dict @embed 1" becomes "dict song @embed 1".
            text.insert(4, name);
            SCOPED_TRACE(text);
            const auto save = [&](const char* contents) {
                write("part.zubpat",
                      "{\"patcher\": " + patcher_with("t b", typed(text) + ", " + contents) + "}");
            };
            save(each.before);
            new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
            tell_all(inside("part"), each.messages);
            sched_dequeue();
            sched_dequeue();                // it tells the patcher
            // In the second turn the file is the same as in the first. The entries that came from
            // messages must still be known as such then, or 3 would return and 9 would go.
            for (int turns = 2; turns--;) { // the second time nothing is new
                save(each.after);
                part_changes();
                ASSERT_TRUE(inside("part"));
                EXPECT_NE(shared_by(inside("part")).find(each.now), std::string::npos)
                    << shared_by(inside("part"));
                // Which is in no file: whoever closes its window is asked.
                EXPECT_TRUE(
                    jpatcher_getdirty(jpatcher_subpatcherfrombox_withindex(box("part"), 0)));
            }
            clean();
        }
}

// The change is made one level deeper than the file's own patcher, and the part as a whole has to
// count as unsaved. That has to last when the part is packed and unpacked, and when its file
// changes.
TEST_F(SharedState, IsUnsavedInASubpatcherOfAPart) {
    const std::string subpatcher = R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"id": "p",
        "zubclass": "newobj", "text": "p verse", "patcher": )" +
                                   patcher_with("t b", typed("coll")) + "}}]}}";
    write("part.zubpat", subpatcher);
    const Searched searched(id());
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    const auto part = [this] { return jpatcher_subpatcherfrombox_withindex(box("part"), 0); };
    // The object in a box "p verse" is the subpatcher itself, so it can be searched for boxes
    // directly.
    void* const verse = jbox_get_object(jpatcher_getboxfromid(part(), "p"_sym));
    tell_all(jpatcher_getboxfromid(verse, "shared"_sym), "store 1 hello");
    sched_dequeue();
    sched_dequeue();
    ASSERT_TRUE(jpatcher_getdirty(part()));
    send("encapsulate", boxes("part"));
    jpatchercontroller_undo(x);
    EXPECT_TRUE(jpatcher_getdirty(part()));
    // A line break at the end makes the file differ, but the JSON says the same. The entry "hello"
    // is still in no file, so the part stays unsaved.
    write("part.zubpat", subpatcher + "\n");
    part_changes();
    EXPECT_TRUE(jpatcher_getdirty(part()));
    clean();
}

// The inlet takes its colour from the patcher, and nobody has set one for the box. When the part
// is made anew, the red that it shows must not be handed over as a setting of its own, or it would
// no longer follow the patcher.
TEST_F(SharedState, LeavesColoursOfAPartToFollowItsPatcher) {
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "inlet", "id": "shared"}}]}})");
    const Searched searched(id());
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    const _jrgba red{1, 0, 0, 1};
    object_attr_setjrgba(jpatcher_subpatcherfrombox_withindex(box("part"), 0), "color"_sym, &red);
    part_changes();
    EXPECT_TRUE(object_attr_getinherited(inside("part"), "tricolor"_sym));
}

// Four voices from one file, each with its own notes: the file has those of the last one saved.
TEST_F(SharedState, StaysInAPartWhenAnotherOfTheSameFileIsSaved) {
    // Both parts come from one file, and their objects have no name, so each has its own contents.
    // "part" is saved with "now", and then "other" is saved over it. When "part" hears of the
    // newer file, that holds the notes of "other", and it must not take them.
    const struct {
        std::string box;
        const char *now, *other;
    } cases[] = {
        {typed("coll"), "store 1 a", "store 1 b"},      {typed("table"), "fill 2", "fill 3"},
        {typed("dict @embed 1"), "set a 1", "set a 2"}, {typed("text"), "append a", "append b"},
        {R"("zubclass": "message")", "set a", "set b"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases)
        for (const char* const last : {"told", "filled", "as it was"}) {
            SCOPED_TRACE(each.box + ", the other " + last);
            write("part.zubpat", "{\"patcher\": " + patcher_with("t b", each.box) + "}");
            for (const char* const id : {"part", "other"})
                new_box(p, (R"({"name": "part.zubpat", "id": ")" + std::string(id) + "\"}").c_str(),
                        "bpatcher");
            const auto save = [this](const char* id) {
                // The parameter hides the fixture's id(), which gives the folder for saving, so
                // that one is reached by way of this.
                auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box(id), 0);
                object_method(part, "allowmod"_sym);
                sched_dequeue();
                EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", this->id(), 0), 0);
                sched_dequeue();
            };
            tell_all(inside("part"), each.now);
            const std::string now = shared_by(inside("part"));
            save("part");
            // The first letter of the word chooses how "other" gets its contents: from the file
            // that "part" just saved, from its surroundings as they load, or else from a message.
            // In the first way both are equal, and saving again must change nothing for "part".
            if (*last == 'a') { // the file goes on with what the first one saved
                object_method(jpatcher_subpatcherfrombox_withindex(box("other"), 0),
                              "filechanged"_sym);
                EXPECT_EQ(shared_by(inside("other")), now);
            } else if (*last == 'f') {
                // Lives until the end of this branch, so it covers the whole loading that is
                // played here.
                const BeginningPatcher beginning(p);
                eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, p);
                tell_all(inside("other"), each.other);
                eventcontext_end();
            } else {
                tell_all(inside("other"), each.other);
            }
            save("other");
            part_changes();
            ASSERT_TRUE(inside("part"));
            EXPECT_EQ(shared_by(inside("part")), now);
            clean();
        }
}

// "writeagain" means the file that the contents came from, whatever the part names by now.
TEST_F(SharedState, GoesToItsOwnFileOnly) {
    // The dict keeps the file that it read, apart from its contents. The part begins with a.json,
    // and a message adds c; then the part's file names b.json. As the contents are kept,
    // "writeagain" has to go to a.json: written to b.json, they would replace a file that they
    // never came from.
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const char* const text : {"dict song", "dict song @embed 1"})
        for (const bool alone : {true, false}) {
            SCOPED_TRACE(std::string(text) + (alone ? ", alone" : ""));
            const auto write_part = [&](const std::string& file) {
                write("part.zubpat",
                      "{\"patcher\": " + patcher_with("loadmess read " + file, typed(text)) + "}");
            };
            write("a.json", R"({"a": 1})");
            write("b.json", R"({"b": 1})");
            if (!alone)
                make("other", text);
            write_part("a.json");
            new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
            ASSERT_TRUE(inside("part"));
            tell_all(inside("part"), "set c 7");
            write_part("b.json");
            part_changes();
            ASSERT_TRUE(inside("part"));
            tell_all(inside("part"), "writeagain");
            // Compared as a whole, so any writing to it would show. In the other file only the 7
            // from the message is looked for.
            EXPECT_EQ(read("b.json"), R"({"b": 1})");
            EXPECT_NE(read("a.json").find('7'), std::string::npos);

            // It begins with the one, and comes back with what it has read since.
            tell_all(inside("part"), "read a.json");
            // The part's text names b.json by now, but the object has read a.json since. After
            // undo that is the file it belongs to, and the 8 tells this second writing from the
            // first one with 7.
            send("removeobjects", boxes("part"));
            sched_dequeue();
            jpatchercontroller_undo(x);
            ASSERT_TRUE(inside("part"));
            tell_all(inside("part"), "set c 8; writeagain");
            EXPECT_EQ(read("b.json"), R"({"b": 1})");
            EXPECT_NE(read("a.json").find('8'), std::string::npos);
            clean();
        }
}

// Nobody else has it: a part that saves its state when it ends does so as ever.
TEST_F(SharedState, ChangesWithAPartThatEndsWhenOnlyThatHasIt) {
    // A part may save its state by a freebang when it ends. When a newer file replaces it and
    // nobody outside shares the contents, that message has to get through, so that 87 is written,
    // but the new part still gets the contents from before it. The box "also" has the same text
    // within the part and must not pass for somebody outside.
    const struct {
        const char *text, *sets;
    } cases[] = {
        {"dict", "set a 87"},        {"dict song", "set a 87"}, {"coll", "store 1 87"},
        {"coll song", "store 1 87"}, {"table", "fill 87"},      {"table song", "fill 87"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        // The message carries the full path, so the object writes into the folder of this test
        // wherever it would write otherwise.
        const std::string file = (folder / "state.json").string();
        const auto write_part = [&] {
            write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                {"box": {"zubclass": "newobj", "id": "ends", "text": "freebang"}},
                {"box": {"zubclass": "message", "id": "says", "text": ")" +
                                     std::string(each.sets) + ", write " + file + R"("}},
                {"box": {"zubclass": "newobj", "id": "also", "text": ")" +
                                     each.text + R"("}},
                {"box": {"zubclass": "newobj", "id": "shared", "text": ")" +
                                     each.text + R"("}}],
                "lines": [{"patchline": {"source": ["ends", 0], "destination": ["says", 0]}},
                          {"patchline": {"source": ["says", 0], "destination": ["shared", 0]}}]}})");
        };
        // Emptied for each case, or the 87 of the case before would be found again.
        write("state.json", "");
        write_part();
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        ASSERT_TRUE(inside("part"));
        const std::string now = shared_by(inside("part"));
        write_part();
        part_changes();
        ASSERT_TRUE(inside("part"));
        EXPECT_NE(read("state.json").find("87"), std::string::npos);
        EXPECT_EQ(shared_by(inside("part")), now);
        clean();
    }
}

// What the patcher doesn't keep comes back once that has begun, which may ask for it before.
TEST_F(SharedState, IsReadByAPatcherThatComesBack) {
    // A loadbang reads a file and asks for an entry at once. The answer, 87, goes to a print, so
    // the test can see whether the contents were there at the moment of asking and not only at the
    // end.
    write("settings.json", R"({"a": 87})");
    write("settings.txt", "a, 87;\n");
    const struct {
        const char *text, *says;
        // A dict answers "get" from its second outlet and a coll gives its data from the first, so
        // the wire to the print differs.
        long outlet;
    } cases[] = {
        {"dict settings", "read %s.json, get a", 1},
        {"coll @embed 0", "read %s.txt, a", 0},
        {"coll settings @embed 0", "read %s.txt, a", 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        std::string says = each.says;
        // Only the folder and the stem are put in; the ending stays in the pattern, which gives
        // settings.json for a dict and settings.txt for a coll.
        says.replace(says.find("%s"), 2, (folder / "settings").string());
        const std::string inner = R"({"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "begins", "text": "loadbang"}},
            {"box": {"zubclass": "message", "id": "says", "text": ")" +
                                  says + R"("}},
            {"box": {"zubclass": "newobj", "id": "also", "text": ")" +
                                  each.text + R"("}},
            {"box": {"zubclass": "newobj", "id": "shared", "text": ")" +
                                  each.text + R"("}},
            {"box": {"zubclass": "newobj", "id": "hears", "text": "print heard"}}],
            "lines": [{"patchline": {"source": ["begins", 0], "destination": ["says", 0]}},
                      {"patchline": {"source": ["says", 0], "destination": ["shared", 0]}},
                      {"patchline": {"source": ["shared", )" +
                                  std::to_string(each.outlet) +
                                  R"(], "destination": ["hears", 0]}}]})";
        new_box(p, (R"({"id": "part", "text": "p settings", "patcher": )" + inner + "}").c_str(),
                "newobj");
        // Fired by hand this once, for the first reading. After undo the test doesn't do so, and
        // still expects the same lines to be printed.
        jpatcher_loadbang(jpatcher_subpatcherfrombox_withindex(box("part"), 0));
        ASSERT_TRUE(inside("part"));
        const std::string now = shared_by(inside("part"));
        const std::string heard = posted();
        EXPECT_NE(heard.find("87"), std::string::npos) << heard;
        for (int i = 0; i < 2; ++i) {
            send("removeobjects", boxes("part"));
            sched_dequeue();
            // Throws away what the removal may have printed, so that the next comparison sees only
            // what the undo causes.
            posted();
            jpatchercontroller_undo(x);
            ASSERT_TRUE(inside("part"));
            EXPECT_EQ(posted(), heard);
            EXPECT_EQ(shared_by(inside("part")), now);
        }
        clean();
    }
}

// Nobody saved what was typed into the part.
TEST_F(SharedState, FollowsAPartAfterNumbersWereTyped) {
    // The table is filled as if by loading, so no message counts as having set it, and then counts
    // as typed. What is only typed into a part and not saved gives way to the file, so the part
    // ends with the state it began with.
    write("part.zubpat", "{\"patcher\": " + patcher_with("t b", typed("table song")) + "}");
    const Searched searched(id());
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    ASSERT_TRUE(inside("part"));
    const std::string first = shared_by(inside("part"));
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, p); // no message's
    tell_all(inside("part"), "fill 5");
    eventcontext_end();
    for (const long held : {2, 0}) // counts as typed
        object_method(jbox_get_object(inside("part")), "holdshared"_sym, held);
    EXPECT_NE(shared_by(inside("part")), first);
    part_changes();
    ASSERT_TRUE(inside("part"));
    EXPECT_EQ(shared_by(inside("part")), first);
}

#ifndef __SANITIZE_THREAD__ // there is no engine for it
// Nobody wants to be surprised by it.
TEST_F(SharedState, IsNoSoundThatAPartSwitchesOnWhenItBeginsAnew) {
    // Opening a part with "loadmess 1" into a dac~ switches the sound on, and the test checks that
    // first, so that silence later means something. After it is switched off, neither a newer file
    // nor the undo of a removal may switch it on again.
    load_soundingboxes();
    void* const engine = "dsp"_sym->thing;
    ASSERT_TRUE(engine);
    // With no driver, the switch can be tested without any sound device.
    object_attr_setsym(engine, "driver"_sym, "None"_sym);
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "on", "text": "loadmess 1"}},
        {"box": {"zubclass": "newobj", "id": "out", "text": "dac~"}}],
        "lines": [{"patchline": {"source": ["on", 0], "destination": ["out", 0]}}]}})");
    const Searched searched(id());
    const auto plays = [&] { return object_attr_getlong(engine, "attr_dspstate"_sym) != 0; };
    new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
    EXPECT_TRUE(plays());
    object_attr_setlong(engine, "attr_dspstate"_sym, 0);
    object_method(jpatcher_subpatcherfrombox_withindex(box("part"), 0), "filechanged"_sym);
    EXPECT_FALSE(plays());
    send("removeobjects", boxes("part"));
    jpatchercontroller_undo(x);
    EXPECT_TRUE(jpatcher_subpatcherfrombox_withindex(box("part"), 0));
    EXPECT_FALSE(plays());
}
#endif

// A new name begins empty, or with what others have under it.
TEST_F(SharedState, ComesBackWithItsFormerName) {
    std::string one; // each box has its own steps
    // Sets the name at the object in the box through the controller, so that the change becomes a
    // step. A "name" message would change it without one.
    const auto name_it = [&](const char* name) {
        const atom held = object_atom(jbox_get_object(box(one.c_str()))), value = symbol_atom(name);
        jpatchercontroller_setattr(x, 1, &held, "name"_sym, 0, 1, &value);
    };
    const auto held = [](const char* name) {
        // The lookup retains the dictionary, so it is released once its text has been made.
        // Otherwise the test itself would keep it alive, and "nobody" could never be seen for a
        // name that had been asked for once.
        _dictionary* const d = dictobj_findregistered_retain(gensym(name));
        const std::string text = d ? ::json(d) : "nobody";
        dictobj_release(d);
        return text;
    };
    for (const char* const text : {"dict verse", "dict verse @embed 1"})
        for (const bool shares : {false, true}) {
            SCOPED_TRACE(std::string(text) + (shares ? ", with others" : ""));
            // The ids become 1, 11, 111 and 1111, so no case meets the steps or the box of an
            // earlier one.
            one += "1";
            make(one.c_str(), text);
            tell(one.c_str(), "set a 5");
            // Gives the contents a dictionary within the dictionary, a decimal number and a text
            // with "$1". The last must come back as it is, though a dollar sign has a meaning in
            // messages.
            tell(one.c_str(), "setparse b c : \"$1 off\" d : 2.5");
            const std::string verse = held("verse");
            if (shares)
                make("two", text);
            name_it("song");
            // Renaming takes the box away from "verse". If no other box has that name it is gone,
            // and undo is the only way back to its contents; if "two" has it, it stays as it is.
            EXPECT_EQ(held("verse"), shares ? verse : "nobody");
            tell(one.c_str(), "set a 6");
            const std::string song = held("song");
            EXPECT_NE(song, verse);
            if (shares)
                tell("two", "set a 7");
            // If "two" has changed "verse" to 7 meanwhile, undo joins the box to that and doesn't
            // bring its own older 5. If the box was alone, its former contents have to come back.
            const std::string now = shares ? held("verse") : verse;
            for (int i = 0; i < 2; ++i) {
                jpatchercontroller_undo(x);
                EXPECT_EQ(held("verse"), now);
                EXPECT_EQ(held("song"), "nobody");
                jpatchercontroller_redo(x);
                // Redo leads to "song" with the 6 that was set by a message after the renaming, so
                // undo must have kept that for it.
                EXPECT_EQ(held("song"), song);
                EXPECT_EQ(held("verse"), shares ? now : "nobody");
            }
            object_free(box(one.c_str()));
            clean();
        }
}

// However long they are, and though the steps are written down in between.
TEST_F(SharedState, ComesBackWholeWithItsFormerName) {
    // The list has 10000 numbers, from 10000 to 19999, too long to be cut off anywhere unnoticed.
    make("one", "dict verse");
    std::string list = "set a";
    for (int i = 0; i < 10000; ++i)
        list += " " + std::to_string(10000 + i);
    tell("one", list.c_str());
    const std::string first = shared("one");
    const atom held = object_atom(jbox_get_object(box("one"))), song = symbol_atom("song");
    jpatchercontroller_setattr(x, 1, &held, "name"_sym, 0, 1, &song);
    const Owned<_dictionary> written(new_record());
    EXPECT_EQ(undomanager_appendtodictionary(x->undo, written.get(), 1), 0);
    // The steps go through text and back, as if stored, and are then read into the same undo
    // manager. What undo brings back below can therefore only be what the text holds.
    const Owned<_dictionary> read(parse(::json(written.get()).c_str()));
    EXPECT_EQ(undomanager_fromdictionary(x->undo, read.get()), 0);
    EXPECT_NE(shared("one"), first);
    jpatchercontroller_undo(x);
    // Compared within EXPECT_TRUE, as EXPECT_EQ would print both texts when it fails, about 60000
    // characters each. Only the length is shown.
    EXPECT_TRUE(shared("one") == first) << shared("one").size();
}

// Somebody names it in one copy of a part, which the others follow, unless messages have named it
// there.
TEST_F(SharedState, FollowsTheNameThatAPartGivesIt) {
    // "told" is a name that a message gives to the copy "other"; where it is empty, that copy has
    // to take the name that was given in "part" and saved.
    write("part.zubpat", "{}");
    const Searched searched(id());
    const struct {
        const char *text, *told;
    } cases[] = {
        {"dict", ""},         {"dict verse", ""},         {"dict verse @embed 1", ""},
        {"dict", "name own"}, {"dict verse", "name own"}, {"dict verse @embed 1", "name own"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.text) + ", " + each.told);
        const auto write_part = [&](const std::string& text) {
            write("part.zubpat", "{\"patcher\": " + patcher_with("t b", typed(text)) + "}");
        };
        const auto changes = [&](const char* id) {
            object_method(jpatcher_subpatcherfrombox_withindex(box(id), 0), "filechanged"_sym);
        };
        const auto name = [&](const char* id) {
            return std::string(object_attr_getsym(jbox_get_object(inside(id)), "name"_sym)->name);
        };
        write_part(each.text);
        for (const char* const id : {"part", "other"})
            new_box(p, (R"({"id": ")" + std::string(id) + R"(", "name": "part.zubpat"})").c_str(),
                    "bpatcher");
        ASSERT_TRUE(inside("part") && inside("other"));
        if (*each.told)
            tell_all(inside("other"), each.told);
        // The second name checks that following once doesn't count as having been named there,
        // which would hold "other" at "song".
        for (const std::string given : {"song", "tune"}) {
            auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("part"), 0);
            object_method(part, "allowmod"_sym);
            const atom held = object_atom(jbox_get_object(inside("part"))),
                       value = symbol_atom(given.c_str());
            // Uses the controller of the part, not x, because the edit happens inside the part and
            // is saved with it.
            jpatchercontroller_setattr(part->controller, 1, &held, "name"_sym, 0, 1, &value);
            tell_all(inside("part"), "set a 5");
            EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", id(), 0), 0);
            jpatcher_marksaved(part);
            changes("other");
            ASSERT_TRUE(inside("other"));
            EXPECT_EQ(name("other"), *each.told ? "own" : given);
            if (!*each.told) {
                // Under the same name both copies share the contents, so the 5 told to "part" has
                // to be seen in "other" too.
                EXPECT_NE(shared_by(inside("other")).find(R"("a":5)"), std::string::npos);
            }
        }
        // Here the text of the box has changed, and both copies have to take the name from it,
        // even the one that a message had named "own".
        write_part("dict refrain"); // by another program
        for (const char* const id : {"part", "other"}) {
            changes(id);
            ASSERT_TRUE(inside(id));
            EXPECT_EQ(name(id), "refrain") << id;
        }
        clean();
    }
}

// Whether the file says it, or a message of the patcher that opens.
TEST_F(SharedState, OpensUnderItsName) {
    // A patcher is given the name "song", filled with 5, saved and freed; then its file is opened
    // as a part. The name has to be "song" whatever the text says. The contents are the 5 where
    // they are embedded, and the 3 of verse.json where the file is named in the text and nothing
    // is embedded.
    write("verse.json", R"({"a": 3})");
    write("part.zubpat", "{}");
    const Searched searched(id());
    const struct {
        const char *text, *begins, *a;
    } cases[] = {
        {"dict verse @embed 1", "bang", "5"},
        {"dict verse @embed 1", "name song", "5"},
        {"dict @embed 1", "name song", "5"},
        {"dict verse verse.json", "bang", "3"},
        {"dict verse verse.json @embed 1", "bang", "5"},
    };
    for (const auto& each : cases)
        for (const bool taken : {false, true}) { // the name in its text
            SCOPED_TRACE(std::string(each.text) + ", " + each.begins + (taken ? ", taken" : ""));
            _jpatcher* const first = new_patcher(
                patcher_with(std::string("loadmess ") + each.begins, typed(each.text)).c_str());
            const auto shared = [](void* patcher) {
                return jbox_get_object(jpatcher_getboxfromid(patcher, "shared"_sym));
            };
            // "bang" names nothing, so there the name is set as an attribute and comes from the
            // file. In the other cases the opening message itself names the object, and it is sent
            // here as well before saving.
            if (each.begins == std::string("bang")) {
                const atom one = object_atom(shared(first)), name = symbol_atom("song");
                jpatchercontroller_setattr(first->controller, 1, &one, "name"_sym, 0, 1, &name);
            } else {
                send_text(shared(first), 0, each.begins);
            }
            send_text(shared(first), 0, "set a 5");
            ASSERT_EQ(jpatcher_saveto(first, nullptr, "part.zubpat", id(), 0), 0);
            object_free(first);
            if (taken) {
                make("other", "dict verse");
                tell("other", "set a 4");
            }
            new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
            ASSERT_TRUE(inside("part"));
            _jbox* const opened = inside("part");
            void* const held = jbox_get_object(opened);
            EXPECT_EQ(object_attr_getsym(held, "name"_sym), "song"_sym);
            // One that a message names later has nothing while others have the name in its text.
            if (taken && strstr(each.begins, "song") && strstr(each.text, "verse"))
                continue;
            const Owned<_dictionary> song(dictobj_findregistered_clone("song"_sym));
            EXPECT_EQ(::json(song.get()), R"({"a":)" + std::string(each.a) + "}");
            if (taken) {
                // The other box has the name that stands in the text of the part. Opening must not
                // pass through that name and leave the 5 or the 3 there.
                EXPECT_NE(shared_by(box("other")).find(R"("a":4)"), std::string::npos);
            }

            // Undo of another name leads back to this one.
            auto* const part = (_jpatcher*)opened->patcher;
            const std::string before = saved_box(opened);
            const atom one = object_atom(held), name = symbol_atom("tune");
            jpatchercontroller_setattr(part->controller, 1, &one, "name"_sym, 0, 1, &name);
            EXPECT_NE(saved_box(opened), before);
            // The name "song" came with the file or a message and not from a step. Undo has to
            // lead back to it and not to the "verse" of the text, which is why the whole saved box
            // is compared.
            jpatchercontroller_undo(part->controller);
            EXPECT_EQ(saved_box(opened), before);
            clean();
        }
}

// What messages have set in objects without a face outlasts a newer file, which counts for all
// else.
TEST_F(SharedState, KeepsSettingsThatMessagesHaveGivenToObjects) {
    // These settings aren't in the text of the box, so a box made from the newer file alone would
    // have its defaults. "metro 200" shows it plainly: its text says 200, and a message has made
    // that 50.
    const struct {
        const char *text, *setting, *now;
    } cases[] = {
        {"countdown", "interval", "50."},    {"table", "size", "20"}, {"select 1", "exact", "1"},
        {"metro 200", "interval", "50. ms"}, {"coll", "embed", "1"},  {"sprintf %d", "symout", "1"},
    };
    write("part.zubpat", "{}");
    const Searched searched(id());
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        write("part.zubpat", "{\"patcher\": " + patcher_with("t b", typed(each.text)) + "}");
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        ASSERT_TRUE(inside("part"));
        // Each setting is an attribute, and the message is its name followed by the value:
        // "interval 50.".
        tell_all(inside("part"), std::string(each.setting) + " " + each.now);
        for (const char* const begins : {"t i", "t f"}) {
            write("part.zubpat", "{\"patcher\": " + patcher_with(begins, typed(each.text)) + "}");
            part_changes();
            ASSERT_TRUE(inside("part"));
            const AttributeValue value(jbox_get_object(inside("part")), gensym(each.setting));
            // Compared as text, so that a value of several atoms, such as "50. ms", needs no case
            // of its own.
            EXPECT_EQ(message_text(value.count, value.atoms), each.now);
        }
        clean();
    }
}

// A file that changes once the part was packed, or saved, takes nothing of it away.
TEST_F(SharedState, OutlastsANewerFileOnAllRoads) {
    // The messages put x at 1 and z at 9, and the newer file has another entry at 2. What was
    // changed by messages has to be known still when the part has been moved into another patcher,
    // moved out again, or saved in between.
    write("part.zubpat", "{}");
    const Searched searched(id());
    const auto save = [&](const char* rows) {
        write("part.zubpat", "{\"patcher\": " + patcher_with("t b", typed("coll") + rows) + "}");
    };
    for (const char* const how : {"", "packed", "packed and unpacked", "saved"}) {
        SCOPED_TRACE(how);
        save(R"(, "rows": [1, 1, "a", 2, 1, "b"])");
        new_box(p, R"({"id": "part", "name": "part.zubpat"})", "bpatcher");
        tell_all(inside("part"), "store 1 x; store 9 z");
        sched_dequeue();
        _jbox* holder = nullptr;
        // The words of each name steer the test: "packed" is also found in "packed and unpacked",
        // which is then undone at once. Only the part that stays packed is looked up in the new
        // subpatcher, the first box of the list, as the outer patcher no longer has it.
        if (strstr(how, "packed")) {
            send("encapsulate", boxes("part"));
            if (strstr(how, "unpacked"))
                jpatchercontroller_undo(x);
            else
                holder = jpatcher_getboxfromid(
                    jpatcher_subpatcherfrombox_withindex(jpatcher_boxlist(p)->head->thing, 0),
                    "part"_sym);
        } else if (*how) {
            auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("part"), 0);
            object_method(part, "allowmod"_sym);
            EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", id(), 0), 0);
            // Sent after the save, so this entry is the only one that no file has.
            tell_all(inside("part"), "store 5 y");
        }
        if (!holder)
            holder = box("part");
        ASSERT_TRUE(holder);
        save(R"(, "rows": [1, 1, "a", 2, 1, "new"])");
        object_method(jpatcher_subpatcherfrombox_withindex(holder, 0), "filechanged"_sym);
        const std::string now = shared_by(
            jpatcher_getboxfromid(jpatcher_subpatcherfrombox_withindex(holder, 0), "shared"_sym));
        // After a save, x and z had been in the file and may go with the newer one, so only "y" at
        // 5 is looked for. Otherwise all three have to be there: x and z from the messages and
        // "new" from the file.
        EXPECT_NE(now.find(*how == 's' ? "5,1,\"y\"" : "1,1,\"x\",2,1,\"new\",9,1,\"z\""),
                  std::string::npos)
            << now;
        // The box made by packing has an id that clean() doesn't know, so the list is emptied from
        // its head.
        while (jpatcher_boxlist(p)->head)
            object_free(jpatcher_boxlist(p)->head->thing);
        clean();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
