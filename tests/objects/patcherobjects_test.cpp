// Boxes that deal with their patcher, with others by name, and with the keyboard.
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "objects/builtin.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/objects.h"
#include "zub/attr.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <functional>

// Objects as a patcher makes them: they know it, and its boxes have names.
class PatcherObjects : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        heard();
        posted();
    }

    // The object learns its patcher from this symbol while it is being made. The old value goes
    // back right after, so that objects made later don't take this patcher for theirs. The result
    // belongs to the caller.
    static void* make_in(void* patcher, const std::string& text) {
        void* const before = std::exchange(common_sym(hash_P)->thing, patcher);
        void* x = object_from_text(text);
        common_sym(hash_P)->thing = before;
        return x;
    }
};

TEST_F(PatcherObjects, SendReachesAllReceiversOfTheName) {
    void* send = make_in(new_patcher(), "send patcherbus");
    void* receivers[] = {make_in(new_patcher(), "receive patcherbus"),
                         make_in(new_patcher(), "r patcherbus"), make_in(new_patcher(), "receive")};
    receiver* out[3];
    for (int i = 0; i < 3; ++i) {
        out[i] = receiver_new(std::to_string(i));
        outlet_add(outlet_nth(receivers[i], 0), out[i]);
    }
    for (const char* message : {"bang", "5", "2.5", "1 2", "foo 1"})
        send_text(send, 0, message);
    std::string all = heard();
    // Both named receivers hear each message, but which of them comes first is left open, so the
    // lines are looked for one by one. The third has no name yet and must stay silent.
    for (const char* line : {"0: bang", "1: int 5", "0: float 2.5", "1: list 1 2", "0: foo 1"})
        EXPECT_NE(all.find(line), std::string::npos) << line;
    EXPECT_EQ(all.find("2:"), std::string::npos);

    // The bus changes hands: 2 joins it, 0 moves to another name and 1 gives up its name, so the 6
    // reaches 2 alone.
    send_text(receivers[2], 0, "set patcherbus");
    send_text(receivers[0], 0, "set elsewhere");
    send_text(receivers[1], 0, "set");
    send_text(send, 0, "6");
    EXPECT_EQ(heard(), "2: int 6");

    for (void* x : receivers)
        freeobject(x);
    for (receiver* x : out)
        freeobject(x);
    // Nobody receives any more. The send is the last to use the bus, and freeing it clears the
    // symbol.
    send_text(send, 0, "7");
    freeobject(send);
    EXPECT_EQ(gensym("patcherbus")->thing, nullptr);
    EXPECT_EQ(posted(), "");
}

// A device may drive the clocks of its patcher on a thread of its own.
TEST_F(PatcherObjects, SendReachesPatchersWithSchedulersOfTheirOwnInOrder) {
    _jpatcher* patchers[] = {new_patcher(), new_patcher()};
    scheduler* scheds[2];
    void* receives[2];
    receiver* out[2];
    for (int i = 0; i < 2; ++i) {
        scheds[i] = scheduler_fromobject(patchers[i]);
        // With the link to the global scheduler off, what is queued for the second patcher waits
        // until the test runs its scheduler.
        scheduler_chaintoglobal(scheds[i], 0);
        receives[i] = make_in(patchers[i], "receive crossing");
        out[i] = receiver_new(i ? "there" : "here");
        outlet_add(outlet_nth(receives[i], 0), out[i]);
    }
    EXPECT_NE(scheds[0], scheds[1]);
    void* send = make_in(patchers[0], "send crossing");
    elsewhere([&] {
        // The thread takes on the first patcher's scheduler, so the receive there answers at once,
        // while the one in the second patcher is reached through the queue of its own scheduler.
        // The setting is taken back before the lambda ends.
        scheduler_set(scheds[0]);
        for (const char* message : {"5", "1 2", "foo 3", "bang"})
            send_text(send, 0, message);
        scheduler_set(nullptr);
    });
    EXPECT_EQ(heard(), "here: int 5\nhere: list 1 2\nhere: foo 3\nhere: bang");
    scheduler_run(scheds[1], 1e12);
    EXPECT_EQ(heard(), "there: int 5\nthere: list 1 2\nthere: foo 3\nthere: bang");
    for (void* x : {send, receives[0], receives[1], (void*)out[0], (void*)out[1]})
        freeobject(x);
}

TEST_F(PatcherObjects, BusesRefuseNamesOfOtherObjects) {
    void* other = object_from_text("int");
    // An int is no bus, so the name counts as taken. It is cleared before the int is freed, as the
    // symbol would otherwise point to a dead object.
    gensym("taken name")->thing = other;
    for (const char* box : {"send \"taken name\"", "receive \"taken name\""}) {
        EXPECT_EQ(object_from_text(box), nullptr);
        EXPECT_EQ(posted(), "taken name: already exists");
    }
    void* x = object_from_text("receive kept");
    send_text(x, 0, "set \"taken name\"");
    EXPECT_EQ(posted(), "taken name: already exists");
    EXPECT_NE(gensym("kept")->thing, nullptr);
    freeobject(x);
    gensym("taken name")->thing = nullptr;
    freeobject(other);
}

// An edit that makes the boxes anew, as packing and undo do.
TEST_F(PatcherObjects, GoOnWithTheNamesThatMessagesGave) {
    _jpatcher* patcher = new_patcher();
    void* counter = object_from_text("int 7");
    gensym("named")->thing = counter;
    // The last column is what the new object sends for a bang or, if it sends nothing, its assist
    // text for outlet 0. Only grab sends: it asks the int under named and passes on the 7.
    const struct {
        const char *text, *message, *answer;
    } cases[] = {
        {"receive", "set heardname", "Message Received from send heardname"},
        {"pvar before", "setname after", "Object after (Disconnected) output 1 (Not In Use)"},
        {"grab 1 before", "set named", "out: int 7"},
    };
    for (const auto& c : cases) {
        // Two objects of the same text, of which only the old one gets the message. go_on has to
        // carry the name across, and the old one is freed before the new one is asked.
        void* const old = make_in(patcher, c.text);
        void* const made = make_in(patcher, c.text);
        send_text(old, 0, c.message);
        go_on(old, made);
        freeobject(old);
        char text[512] = "";
        object_method(made, gensym("assist"), nullptr, 2, 0L, text);
        receiver* out = receiver_new("out");
        outlet_add(outlet_nth(made, 0), out);
        send_text(made, 0, "bang");
        const std::string sent = heard();
        EXPECT_EQ(sent.empty() ? text : sent, c.answer) << c.text;
        freeobject(made);
        freeobject(out);
    }
    posted();
    gensym("named")->thing = nullptr;
    freeobject(counter);
}

TEST_F(PatcherObjects, SendStoresThePresetsOfItsReceivers) {
    void* send = object_from_text("send presetbus");
    void* receive = object_from_text("receive presetbus");
    void* pack = object_from_text("pack 1 2");
    outlet_add(outlet_nth(receive, 0), pack);
    binbuf* preset = binbuf_new();
    gensym("_preset")->thing = preset;
    send_text(send, 0, "preset");
    EXPECT_EQ(gensym("_preset")->thing, preset);
    gensym("_preset")->thing = nullptr;
    const std::vector<atom> atoms = atoms_of(preset);
    // o, s and l mark an object, a symbol and an int. The line names the send, not the pack behind
    // the receive, as the object that takes the list 1 2.
    EXPECT_EQ(describe(atoms), "o ssend slist l1 l2 ;");
    EXPECT_EQ(atoms[0].value.as_obj, send);
    for (void* x : {(void*)preset, send, receive, pack})
        freeobject(x);
}

TEST_F(PatcherObjects, LoadbangsGoToNestedPatchersFirst) {
    loadbang_clearqueue();
    _jpatcher* outer = new_patcher();
    new_box(outer, R"({"id": "outer"})");
    _jpatcher* inner = new_subpatcher(outer);
    new_box(inner, R"({"id": "inner"})");
    // Nothing below queues this one before the first dequeue, yet it gets its bang: making a
    // patcher has queued it already. For the same reason the first call for inner is its second
    // time in the queue.
    _jpatcher* other = new_patcher();
    new_box(other, R"({"id": "other"})");
    banged();
    loadbang_queueobject(inner); // twice
    loadbang_queueobject(outer);
    loadbang_queueobject(outer);
    loadbang_dequeue();
    const std::string all = banged();
    const size_t first = all.find("loadbang inner"), second = all.find("loadbang outer");
    // If outer were absent, second would be npos, the greatest value, and this would hold by
    // accident. The check after it rules that out.
    EXPECT_LT(first, second);
    EXPECT_NE(second, std::string::npos);
    EXPECT_NE(all.find("loadbang other"), std::string::npos);
    EXPECT_EQ(all.find("loadbang inner", first + 1), std::string::npos); // once
    loadbang_dequeue();
    EXPECT_EQ(banged(), "");

    loadbang_queueobject(outer);
    loadbang_queueobject(other);
    loadbang_deleteobject(outer);
    loadbang_deleteobject(outer);
    loadbang_dequeue();
    EXPECT_EQ(banged(), "loadbang other");
    loadbang_queueobject(outer);
    loadbang_clearqueue();
    loadbang_dequeue();
    EXPECT_EQ(banged(), "");
    // Works without the queue and still reaches the nested patcher.
    loadbang_patcher(outer);
    EXPECT_NE(banged().find("loadbang inner"), std::string::npos);
}

TEST_F(PatcherObjects, PvarFollowsAName) {
    _jpatcher* patcher = new_patcher();
    void* pvar = make_in(patcher, "pvar osc 3");
    EXPECT_EQ(outlet_count(pvar), 3);
    send_text(pvar, 0, "5"); // nobody has that name
    receiver* out = receiver_new("out");
    outlet_add(outlet_nth(pvar, 0), out);

    _jbox* box = new_box(patcher, R"({"id": "obj-1", "varname": "osc"})"); // has two outlets
    // The box was made after the pvar, which found nobody before. This message makes it look for
    // the name again.
    send_text(pvar, 0, "loadbang");
    auto from_box = [&] {
        outlet_int(outlet_nth(box, 0), 7);
        return heard();
    };
    EXPECT_EQ(from_box(), "out: int 7");
    char text[512];
    // Outlet 0 has a receiver on it and a partner in the box. Outlet 2 has neither, as the box has
    // two outlets.
    for (const auto& [index, end] :
         {std::pair(0L, "output 1 (In Use)"), {2L, "output 3 (Not In Use)"}}) {
        object_method(pvar, gensym("assist"), nullptr, 2, index, text);
        EXPECT_EQ(text, std::string("Object osc (Connected) ") + end);
    }
    // The two remarks are independent: with its state at 0 the box counts as disconnected, while
    // output 1 stays in use. The state is put back afterwards, since the later checks need a box
    // that is ready.
    const int8_t ready = std::exchange(box->state, 0); // as while its object is being made
    object_method(pvar, gensym("assist"), nullptr, 2, 0L, text);
    EXPECT_STREQ(text, "Object osc (Disconnected) output 1 (In Use)");
    box->state = ready;
    send_text(pvar, 0, "setname other");
    EXPECT_EQ(from_box(), "");
    send_text(pvar, 0, "setname osc");
    EXPECT_EQ(from_box(), "out: int 7");
    // The pvar outlives its box here, so it has to let go of the outlet before its own turn comes.
    freeobject(box); // before the pvar
    sched_dequeue();
    freeobject(pvar);
    freeobject(out);
    posted();
    freeobject(make_in(patcher, "pvar x -1"));
    EXPECT_EQ(posted(), "pvar: bad outlet count argument");
}

TEST_F(PatcherObjects, PvarFollowsTheOutletsOfASubpatcher) {
    _jpatcher* patcher = new_patcher();
    _jbox* const sub = new_box(patcher, R"({"zubclass": "newobj", "varname": "osc", "text": "p",
        "patcher": {"boxes": [
            {"box": {"zubclass": "outlet", "id": "left", "patching_rect": [0, 0, 30, 30]}},
            {"box": {"zubclass": "outlet", "id": "out", "patching_rect": [50, 0, 30, 30]}}]}})",
                               "newobj");
    auto* const inner = (_jpatcher*)jbox_get_object(sub);
    ASSERT_EQ(outlet_count(inner), 2);
    void* const pvar = make_in(patcher, "pvar osc");
    receiver* const out = receiver_new("out");
    outlet_add(outlet_nth(pvar, 0), out);
    posted();
    // Without the left outlet the other one moves from index 1 to 0, and the pvar's first outlet
    // has to follow it there.
    freeobject(jpatcher_getboxfromid(inner, gensym("left")));
    ASSERT_EQ(outlet_count(inner), 1);
    for (int round = 0; round < 2; ++round) {
        outlet_int(outlet_nth(inner, 0), 7);
        EXPECT_EQ(heard(), "out: int 7");
        freeobject(jpatcher_getboxfromid(inner, gensym("out")));
        ASSERT_EQ(outlet_count(inner), 0);
        // Only the first round puts an outlet back, to show that the pvar takes up one that comes
        // after there was none. The second leaves the subpatcher without outlets when the pvar is
        // freed.
        if (round == 0)
            new_box(inner, R"({"zubclass": "outlet", "id": "out"})", "outlet");
    }
    freeobject(pvar);
    EXPECT_EQ(posted(), "");
    freeobject(out);
}

TEST_F(PatcherObjects, PvarsThatNameEachOtherHaveNoReceiver) {
    _jpatcher* patcher = new_patcher();
    const auto make = [&](const char* name, const char* looksfor) {
        const std::string json = std::string(R"({"zubclass": "newobj", "varname": ")") + name +
                                 R"(", "text": "pvar )" + looksfor + "\"}";
        return jbox_get_object(new_box(patcher, json.c_str(), "newobj"));
    };
    // a looks into the ring of b and c from outside, and d names itself. There is nothing to
    // compare: the test passes if the 5 sent to a and to d comes to an end.
    void* const outside = make("a", "b");
    make("b", "c");
    make("c", "b");
    void* const alone = make("d", "d");
    for (void* pvar : {outside, alone})
        send_text(pvar, 0, "5");
}

TEST_F(PatcherObjects, ThispatcherGetsTheAnswers) {
    _jpatcher* patcher = new_patcher();
    void* x = make_in(patcher, "thispatcher");
    EXPECT_EQ(gensym("#Q")->thing, x);
    send_text(x, 0, "end");
    EXPECT_EQ(gensym("#Q")->thing, nullptr);
    receiver* path = receiver_new("path");
    outlet_add(outlet_nth(x, 1), path);
    send_text(x, 0, "path");
    EXPECT_EQ(heard().substr(0, 6), "path: ");
    // They belong to an answer under way, so both are null once it is over.
    EXPECT_EQ(thispatcher_getoutlet1(), nullptr);
    EXPECT_EQ(thispatcher_getoutlet2(), nullptr);

    // It may go while its patcher answers.
    receiver_react(path, [&] {
        // The variable is cleared before the object is freed, and the null also proves further
        // down that this reaction ran. The outlet has to be null at once, as the patcher is still
        // in the middle of its answer.
        freeobject(std::exchange(x, nullptr));
        EXPECT_EQ(thispatcher_getoutlet2(), nullptr);
    });
    send_text(x, 0, "path");
    EXPECT_EQ(x, nullptr);
    freeobject(path);

    x = make_in(patcher, "thispatcher");
    binbuf* saved = binbuf_new();
    object_method(x, gensym("save"), saved);
    // Two messages: the first names a thispatcher to be made, the second sends end to #Q, which
    // clears that symbol as at the top of this test.
    EXPECT_EQ(describe(atoms_of(saved)), "s#N sthispatcher ; s#Q send ;");
    freeobject(saved);
    freeobject(x);
}

struct lamp {
    object ob;
    long on;
};

static void lamp_enable(lamp* x, long on) {
    x->on = on;
}

TEST_F(PatcherObjects, PcontrolSwitchesTheObjectsOfOtherPatchers) {
    zubclass* const c = class_new("lamp", nullptr, nullptr, sizeof(lamp), nullptr, 0);
    class_addmethod(c, (method)lamp_enable, "enable", ATYPE_LONG, 0);
    class_register(gensym("nobox"), c);
    _jpatcher* const outer = new_patcher();
    _jpatcher* const inner = new_subpatcher(outer);
    _jbox* const boxes[] = {new_box(outer), new_box(inner)};
    lamp* lamps[2];
    for (int i = 0; i < 2; ++i) {
        lamps[i] = (lamp*)object_alloc(c);
        boxes[i]->firstin = &lamps[i]->ob;
    }
    void* const x = make_in(new_patcher(), "pcontrol");
    outlet_add(outlet_nth(x, 0), inlet_new(outer, nullptr));
    const struct {
        const char* message;
        // What the two lamps should show after the message. A second 1 takes in nested patchers.
        // The lamps keep their state from row to row, so the order counts: after enable 1 1,
        // enable 0 turns off the outer lamp and leaves the inner one at 1.
        long outer, inner;
    } cases[] = {
        {"enable 1", 1, 0}, {"enable 1 1", 1, 1}, {"enable 0", 0, 1}, {"enable 0 1", 0, 0}};
    for (const auto& each : cases) {
        send_text(x, 0, each.message);
        sched_dequeue();
        EXPECT_EQ(lamps[0]->on, each.outer) << each.message;
        EXPECT_EQ(lamps[1]->on, each.inner) << each.message;
    }
    freeobject(x);
    for (int i = 0; i < 2; ++i) {
        // The box has to let go of the lamp before that is freed, or its patcher would later find
        // a dead object in it.
        boxes[i]->firstin = &boxes[i]->header;
        freeobject(lamps[i]);
    }
}

TEST_F(PatcherObjects, PcontrolFindsAPatcherThatItOpenedWithoutAWindow) {
    const TestFolder files;
    files.write("voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    void* const x = make_in(new_patcher(), "pcontrol");
    std::vector<_jpatcher*> open;
    for (const auto& [message, count] : {std::pair("loadunique", 1), {"shroud", 2}}) {
        // Each round opens the file with shroud first. loadunique then finds that patcher and the
        // number stays at 1, whereas a second shroud opens another and makes it 2.
        for (const char* const each : {"shroud", message}) {
            send_text(x, 0,
                      std::string(each) + " \"" + (files.folder / "voice.zubpat").string() + '"');
            sched_dequeue();
        }
        open.clear();
        jpatcher_each([&](_jpatcher* p) {
            if (p->filename == "voice.zubpat"_sym)
                open.push_back(p);
        });
        EXPECT_EQ(open.size(), (size_t)count) << message;
        // Freed after the walk and not during it, so that jpatcher_each doesn't lose its place.
        // The next round then starts from none.
        for (_jpatcher* const each : open)
            object_free(each);
    }
    freeobject(x);
}

TEST_F(PatcherObjects, KeysReachEveryKeyObject) {
    void* first = object_from_text("key");
    void* second = object_from_text("key");
    void* up = object_from_text("keyup");
    receiver* out = receiver_new("code");
    receiver* character = receiver_new("character");
    outlet_add(outlet_nth(first, 3), out);
    outlet_add(outlet_nth(second, 0), character);
    outlet_int(g_key_picodeout, 65);
    outlet_int(g_key_keyout, 97);
    // No cord leads away from the keyup object, so the 98 must not be heard. It would be if key
    // objects listened to this outlet as well.
    outlet_int(g_keyup_keyout, 98);
    EXPECT_EQ(heard(), "code: int 65\ncharacter: int 97");
    freeobject(first);
    outlet_int(g_key_picodeout, 65);
    outlet_int(g_key_keyout, 97);
    EXPECT_EQ(heard(), "character: int 97");
    for (void* x : {second, up, (void*)out, (void*)character})
        freeobject(x);
}

TEST_F(PatcherObjects, OpenedReportsEachByItself) {
    void* texts = object_from_text("opened TEXT");
    void* all = object_from_text("opened");
    receiver* out[2] = {receiver_new("texts"), receiver_new("all")};
    outlet_add(outlet_nth(texts, 1), out[0]);
    outlet_add(outlet_nth(all, 2), out[1]);
    outlet_add(outlet_nth(all, 1), out[1]);
    // Concerns both objects: one asks for TEXT alone, the other for anything. The order between
    // the two is left open, but within the second the type goes out before the name.
    EXPECT_EQ(opened_load("verse.txt", 0, 0x54455854), 1);
    sched_dequeue();
    std::string lines = heard();
    EXPECT_NE(lines.find("texts: symbol verse.txt"), std::string::npos);
    EXPECT_NE(lines.find("all: symbol TEXT\nall: symbol verse.txt"), std::string::npos);
    EXPECT_EQ(opened_load("song.mid", 0, 0x4d696469), 1);
    sched_dequeue();
    EXPECT_EQ(heard(), "all: symbol Midi\nall: symbol song.mid");
    // Both come in before the queue runs, and neither may take the place of the other.
    for (const char* const name : {"one.mid", "two.mid"}) // dropped together
        EXPECT_EQ(opened_load(name, 0, 0x4d696469), 1);
    sched_dequeue();
    EXPECT_EQ(heard(), "all: symbol Midi\nall: symbol one.mid\n"
                       "all: symbol Midi\nall: symbol two.mid");
    for (void* x : {texts, all, (void*)out[0], (void*)out[1]})
        freeobject(x);
}

TEST_F(PatcherObjects, PrintWritesToTheConsole) {
    // A float by itself is printed with a fixed number of places, one in a list is not: 2.5 alone
    // gives 2.500000, but 1 2.5 stays as it is. The last row has percent signs that must come out
    // as text and not act as a format.
    const struct {
        const char* box;
        const char* message;
        const char* line;
    } cases[] = {
        {"print foo", "1 2.5", "1 2.5"},
        {"print", "2.5", "2.500000"},
        {"print @floatprecision 1", "2.5", "2.50"},
        {"print @floatprecision 2", "2.5", "2.500000000000"},
        {"print", "foo bar", "foo bar"},
        {"print", "foo", "foo"},
        {"print", "bang", "bang"},
        {"print", "-7", "-7"},
        {"print", "dictionary d", "dictionary d"},
        {"print 5", "100%s %n", "100%s %n"},
    };
    for (const auto& c : cases) {
        void* x = object_from_text(c.box);
        send_text(x, 0, c.message);
        EXPECT_EQ(posted(), c.line) << c.box;
        freeobject(x);
    }
    for (const auto& [box, name] :
         {std::pair("print", ""), {"print foo", "foo"}, {"print 5", "5"}}) {
        void* x = object_from_text(box);
        symbol* answer = nullptr;
        object_method(x, gensym("postname"), &answer);
        EXPECT_EQ(answer, gensym(name));
        freeobject(x);
    }
    // Longer ones than the console has go on in the next, between two numbers.
    void* const numbers = object_from_text("print");
    std::string list;
    // 600 numbers of seven digits and 599 spaces make 4799 characters, which come out as three
    // lines with two breaks. Each break stands where a space was, so with the spaces put back the
    // text is whole again.
    for (int i = 0; i < 600; ++i)
        list += (i ? " " : "") + std::to_string(1000000 + i);
    send_text(numbers, 0, list);
    std::string lines = posted();
    EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 2);
    std::replace(lines.begin(), lines.end(), '\n', ' ');
    EXPECT_EQ(lines, list);
    freeobject(numbers);

    void* x = object_from_text("print @time 1 @deltatime 1");
    pass_time(1000 - now());
    send_text(x, 0, "a");
    pass_time(10);
    posted();
    send_text(x, 0, "a");
    const std::string line = posted();
    double time = 0, since = 0;
    int end = 0;
    // sscanf doesn't count %n, so the two numbers give 2. It does store where reading stopped: if
    // that equals the length of the line, the tail matched and nothing follows it.
    ASSERT_EQ(sscanf(line.c_str(), "%lf ms %lf ms - a%n", &time, &since, &end), 2) << line;
    EXPECT_EQ(line.size(), (size_t)end) << line;
    // Between polls real time goes on, however slow the machine is.
    EXPECT_GE(time, 1010) << line;
    // The time less the gap is when the first a was printed, which was at 1000 or later. The 0.1
    // leaves room for rounding in the printed numbers.
    EXPECT_GE(time - since, 1000 - 0.1) << line;
    EXPECT_GT(since, 0) << line;
    freeobject(x);
}

TEST_F(PatcherObjects, BangOnWhatHappensToThePatcher) {
    for (const char* event : {"savebang", "closebang", "freebang", "loadbang"}) {
        void* x = object_from_text(event);
        receiver* out = receiver_new(event);
        outlet_add(outlet_nth(x, 0), out);
        for (const char* message : {event, "bang", "dblclick"}) {
            object_method(x, gensym(message));
            EXPECT_EQ(heard(), std::string(event) + ": bang") << message;
        }
        freeobject(x);
        freeobject(out);
    }
}

TEST_F(PatcherObjects, HaveGeneralHelpByTheirClassTextAndTags) {
    const auto name = [](const char* text) { return gensym(text); };
    // Three ways to general help: by class, by the first word of the text and by the tags of the
    // patcher. The box below fits each of them, and the answers come in this order.
    nametab_defineclassnamehelpcategory(nullptr, name("jpatcher"), name("nesting"));
    nametab_definetexthelpcategory(nullptr, name("p"), name("short names"));
    nametab_definetaghelpcategory(nullptr, name("tagged"), name("tags"));
    for (const char* category : {"nesting", "short names", "tags"})
        nametab_definehelpnameforcategory(nullptr, name(category), name("general"), name(category));
    _jbox* const box =
        new_box(new_patcher(), R"({"text": "p inner", "patcher": {"tags": "tagged", "boxes": []}})",
                "newobj");
    long count = 0;
    symbol** items = nullptr;
    nametab_generalhelpforbox(box, &count, nullptr, &items);
    std::string all;
    for (long i = 0; i < count; ++i)
        all += std::string(items[i]->name) + ", ";
    EXPECT_EQ(all, "nesting, short names, tags, ");
    sysmem_freeptr(items);
}

// Why anything happens now, for those who look for a fault.
TEST_F(PatcherObjects, ReportWhatMadeAMessageGoOut) {
    eventreporter_init();
    _jpatcher* const patcher = new_patcher();
    void* const reporter = make_in(patcher, "eventreporter");
    ASSERT_TRUE(reporter);
    receiver* const out = receiver_new("out");
    outlet_add(outlet_nth(reporter, 0), out);
    const auto report = [=] {
        heard();
        send_text(reporter, 0, "bang");
        return heard();
    };
    const std::string none = " <none> <none> <none>";
    EXPECT_EQ(report(), "out: event <none> <none> 0" + none);
    EXPECT_NE(posted().find("no event context"), std::string::npos);
    const struct {
        uint64_t what, how;
        const char* names;
    } cases[] = {
        {EVENTCONTEXT_UI, EVENTVARIANT_MOUSE, "class_ui variant_mouse"},
        {EVENTCONTEXT_UI, EVENTVARIANT_KEYBOARD, "class_ui variant_keyboard"},
        {EVENTCONTEXT_SCHEDULER, EVENTVARIANT_NONE, "class_scheduler variant_none"},
        {EVENTCONTEXT_QUEUE, EVENTVARIANT_NONE, "class_queue variant_none"},
        {EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, "class_loading variant_loadbang"},
        {99, 0x7777, "class_other variant_other"},
    };
    for (const auto& c : cases) {
        // The 3 given as a pointer comes back as a number after the two names. Each begin needs
        // its end, or the next row would start inside this context.
        eventcontext_begin(c.what, c.how, (void*)3, nullptr);
        EXPECT_EQ(report(), std::string("out: event ") + c.names + " 3" + none);
        eventcontext_end();
    }
    const char* const files[] = {"", "song.zubpat"};
    // A patcher whose file name is empty is reported as patcher_untitled, the other by its name.
    for (const char* const file : files) {
        object_attr_setsym(patcher, gensym("filename"), gensym(file));
        eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_MOUSE, nullptr, patcher);
        EXPECT_EQ(report(), std::string("out: event class_ui variant_mouse 0 jpatcher ") +
                                (*file ? file : "patcher_untitled") + " <none>");
        eventcontext_end();
    }
    object_free(reporter);
    object_free(out);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
