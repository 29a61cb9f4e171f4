/*
 * Drives a patcher's snapshots through messages, the undo controller and saved files, and checks
 * what the list, the parameters and the folders hold afterwards. The first fixture has a patcher
 * with one dial called "level"; its helpers change the dial, send a message, let waiting work run,
 * and print the list as one line of text to compare. Because tests give the dial another number
 * before taking a snapshot, that line shows content as well as order. Edits become undo steps when
 * they go through by_hand(), and settle() has to run before a test looks at anything that arrives
 * through clocks or queues. The second fixture reuses the first to replay stories from a text
 * file, describing the list, values, files and notifications after each step.
 */
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/snapshots/snapshotlist.h"
#include "tests/parameters/support/dial.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/texts.h"
#include "tests/support/toldcalls.h"
#include "tests/support/toldstory.h"
#include "tests/support/usednames.h"
#include "tests/withoutwindows.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/format.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/snapshot.h"
#include "zub/stringutil.h"
#include "zub/window.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <memory>
#include <regex>
#include <stdexcept>
#include <utility>

namespace fs = std::filesystem;

// The path id of the folder for the logs of unsaved edits. It is global, so the tests that set it
// to a folder of their own put it back to 0 when they are done.
extern short g_editorlogs_folder;

// A patcher with one parameter, and the user's folder for snapshots.
class Snapshots : public DialTest, public TestFolder {
protected:
    // Empties the Documents folder beneath HOME, so HOME has to be a folder of the test's own by
    // the time this runs. Each test then begins with an empty Snapshots folder, which files()
    // relies on.
    void SetUp() override {
        DialTest::SetUp();
        // With this flag the user's folder is "Documents/Zub 8", the path that is built below. The
        // test that clears it finds its files under path_userzubfoldername() instead.
        g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
        const fs::path home = getenv("HOME");
        fs::remove_all(home / "Documents");
        fs::create_directories(home / "Documents/Zub 8/Snapshots");
        userfolder = home / "Documents/Zub 8/Snapshots";
        application = dictionary_new(); // hears which folders dialogs remember
        // An empty method is enough, as no test looks at the remembered folders. The object is
        // reached through the thing of the symbol "zub", which is set right after this.
        object_addmethod(
            application, (method) + [](void*, symbol*, long, atom*) {}, "setdialogpath",
            ATYPE_GIMME, 0);
        "zub"_sym->thing = application;
        p = new_patcher();
        p->name = "song"_sym;
        knob = new_dial(p, {.name = "level"});
    }

    void TearDown() override {
        // The base class goes first, while the application object can still be reached through its
        // symbol. The symbol lets go of the object before that is freed, so it doesn't point to
        // freed memory in between.
        DialTest::TearDown();
        "zub"_sym->thing = nullptr;
        object_free(application);
        g_zub_target_flags = edition;
    }

    // The arguments are one text that is parsed into atoms: "0 verse" arrives as the number 0 and
    // the symbol verse. A path has to come in quotes to stay one argument when it has spaces. What
    // the message returns is dropped.
    static void send(_jpatcher* x, const char* message, const char* arguments = "") {
        object_method_parse(x, gensym(message), arguments, nullptr);
    }
    void send(const char* message, const char* arguments = "") { send(p, message, arguments); }

    // By hand, in a window: one step of undo, however fast the next one follows.
    template <class Edit> void by_hand(Edit edit) { by_hand(p, p, edit); }
    // The patcher whose controller records the step and the client that owns the snapshots are two
    // arguments, as the client may be a box inside the patcher. Setting endtime far into the past
    // afterwards makes the step look long finished, so that the next edit doesn't join it.
    template <class Edit> static void by_hand(_jpatcher* in, void* client, Edit edit) {
        // Lives to the end of the function, so the whole edit happens within it. That is the
        // difference from a plain send(), after which there is nothing to undo.
        const SnapshotEdit editing(client);
        edit();
        ((jpatchercontroller*)in->controller)->endtime = -1000;
    }

    // The values that the snapshots hold, behind their names. A star marks the current one.
    static std::string listed(_jpatcher* x) {
        // Asks the patcher for number and names, but the list itself for states and the current
        // index, so a test also notices when the two disagree. Two snapshots of which the second
        // is current read "verse:3 song:2*"; an empty list gives an empty text.
        _snapshotlist* const list = jpatcher_get_snapshotlist(x);
        std::string text;
        const auto count = (long)object_method(x, "getnumsnapshots"_sym);
        for (long i = 0; i < count; ++i) {
            // The payload belongs to the caller, who frees it below. It may come from the
            // snapshot's file when the entry itself has no state, and it is null when there is
            // none, which value_in() shows as "-".
            _dictionary* const payload = snapshotlist_payload(list, snapshotlist_at(list, i));
            text += (i ? " " : "") +
                    std::string(((symbol*)object_method(x, "getsnapshotname"_sym, i))->name) + ":" +
                    value_in(payload) + (i == list->current ? "*" : "");
            if (payload)
                object_free(payload);
        }
        return text;
    }
    std::string listed() { return listed(p); }

    // Follows "valuedictionary" and then "parameter_values" down to the entry "level", and returns
    // "-" when one of the two dictionaries is missing. Fractions are cut off, so 3.7 reads "3".
    // The dictionaries inside still belong to the payload and must not be freed here.
    static std::string value_in(_dictionary* payload) {
        void *d = payload, *inner = nullptr;
        for (symbol* key : {"valuedictionary"_sym, "parameter_values"_sym}) {
            if (!d || dictionary_getdictionary((_dictionary*)d, key, &inner))
                return "-";
            d = inner;
        }
        double value = -1;
        dictionary_getfloat((_dictionary*)d, "level"_sym, &value);
        return std::to_string((long)value);
    }

    // The dial is set before the message goes out, because a snapshot records what the dial has at
    // that moment. With messages that record nothing, such as "movesnapshot", the value only
    // changes the dial.
    void take(const char* message, const char* arguments, double value) {
        set(knob, value);
        send(message, arguments);
    }

    // Time passes first and the queues are emptied after it, so that what a clock hands on to a
    // queue is done within the same call. Tests call this between a change and a check, since a
    // check right after the message might still see the old state.
    void settle() {
        pass_time(5);
        run_queue();
        sysqelem_dequeue();
    }

    void undo() { jpatchercontroller_undo(p->controller); }
    void redo() { jpatchercontroller_redo(p->controller); }

    // The value that the patcher has when it is saved and opened again.
    double reopened() {
        // Saving acts on the open patcher, too: it can give it a new name, and with "autosave" on
        // it takes a snapshot. The copy that is loaded from the file is a second patcher and is
        // freed here; p stays open.
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
        auto* const again = (_jpatcher*)jpatcher_load("verse.zubpat", id(), 0, nullptr);
        // Loading alone isn't enough: the state of the current snapshot comes back when the
        // patcher is complete, which the loadbang says. The dial is read only after settle(), and
        // it has to be the first box of the patcher.
        jpatcher_loadbang(again);
        settle();
        const double value = ((dial*)again->boxes->head->thing)->value;
        object_free(again);
        return value;
    }

    // The program ends, and the patcher comes back from its log, or from its file with that.
    void crash() {
        // The log is written out before the old patcher is given up. That one isn't freed, since a
        // program that crashes doesn't close its patchers in order, and closing one can delete
        // files of its snapshots.
        editorlog_writeall();
        char log[512];
        jpatchercontroller_getlogfilepath(p->controller, nullptr, log);
        // Null when the log doesn't hold the whole patcher, as with one that has been saved. Then
        // the file "verse.zubpat" is the base, and the log only adds the steps that came later.
        const Owned<_dictionary> whole(editorlog_whole(log));
        p = (_jpatcher*)(whole ? jpatcher_load_fromdictionary("", 0, whole.get(), 0, nullptr)
                               : jpatcher_load("verse.zubpat", id(), 0, nullptr));
        ASSERT_TRUE(p);
        show(p);
        // The new patcher goes on with the old log, so its name has to be set before the pending
        // changes are read from it. The loadbang follows after those, when the snapshots are as
        // they were before the crash.
        jpatchercontroller_setlogfilename(p->controller, log);
        jpatchercontroller_restorependingchanges(p->controller);
        jpatcher_loadbang(p);
        settle();
        // Until here knob points to the dial of the patcher that was given up. Whoever calls
        // crash() can go on using p and knob as before.
        knob = (dial*)p->boxes->head->thing;
    }

    std::string files() const {
        std::vector<std::string> names;
        // A directory is listed in no particular order, hence the sorting before the names are
        // joined. The result is an empty text for an empty folder; a folder that doesn't exist
        // makes the iterator throw.
        for (const auto& each : fs::directory_iterator(userfolder))
            names.push_back(each.path().filename());
        std::sort(names.begin(), names.end());
        std::string text;
        for (const std::string& name : names)
            text += (text.empty() ? "" : " ") + name;
        return text;
    }

    _jpatcher* p = nullptr;
    // Points into p, so it has to be looked up again whenever the box is made anew, as after a
    // crash or when undo brings back a deleted box.
    dial* knob = nullptr;
    fs::path userfolder;
    _dictionary* application = nullptr;
    // Copied while the fixture is constructed, which is before SetUp() adds its flag, so
    // TearDown() can put back what was there.
    const uint32_t edition = g_zub_target_flags;
};

// A message without an index replaces the current snapshot, or makes the first one. With
// "addsnapshot" the index says where the new one goes, and one beyond the end means the last
// place. New ones become current, while replacing another one leaves the mark where it was: after
// "snapshot 1" it is still on "end".
TEST_F(Snapshots, AreTakenWhereMessagesSay) {
    take("snapshot", "", 1); // the first one gets the patcher's name
    EXPECT_EQ(listed(), "song:1*");
    take("snapshot", "", 2);
    EXPECT_EQ(listed(), "song:2*");
    take("addsnapshot", "0 verse", 3);
    EXPECT_EQ(listed(), "verse:3* song:2");
    take("addsnapshot", "99 end", 4);
    take("snapshot", "1", 5); // keeps its name, and the current one
    EXPECT_EQ(listed(), "verse:3 song:5 end:4*");
    take("snapshot", "1 bridge", 6);
    take("snapshot", "7 more", 7); // beyond the end: one more
    EXPECT_EQ(listed(), "verse:3 bridge:6 end:4 more:7*");

    elsewhere([this] { send("movesnapshot", "3 0"); }); // as clocks do with overdrive on
    // What was sent from elsewhere isn't done at once but waits in a queue. Without running that,
    // the comparison would still see the old order.
    sched_dequeue();
    EXPECT_EQ(listed(), "more:7* verse:3 bridge:6 end:4");
    send("movesnapshot", "0 4"); // counted without it: the last place
    EXPECT_EQ(listed(), "verse:3 bridge:6 end:4 more:7*");
    // The one at index 1 lies before the current one, so the mark has to move from 3 to 2 to stay
    // on "more".
    send("deletesnapshot", "1");
    EXPECT_EQ(listed(), "verse:3 end:4 more:7*");
    // Now the current one itself goes, and the mark falls back to index 0 rather than to the
    // neighbour at 1.
    send("deletesnapshot", "2");
    EXPECT_EQ(listed(), "verse:3* end:4");
    send("deletesnapshot", "0 5");
    EXPECT_EQ(listed(), "end:4*");
    elsewhere([this] { send("setsnapshotname", "0 coda"); });
    sched_dequeue();
    send("deletesnapshot", "1"); // there is none
    EXPECT_EQ(listed(), "coda:4*");
    send("deletesnapshot", "0");
    take("snapshot", "", 8);
    EXPECT_EQ(listed(), "song:8*");
    send("addsnapshot", "1 other");
    // With -1 none is current. Deleting one then still leaves the mark on index 0, as the next
    // line shows. The L is needed, because the method takes a long and arguments are handed on
    // without conversion.
    object_method(p, "setcurrentsnapshot"_sym, -1L);
    send("deletesnapshot", "1");
    EXPECT_EQ(listed(), "song:8*");
}

// Whoever closes the patcher is asked about them.
TEST_F(Snapshots, CountAsEditsWhenMessagesChangeThem) {
    // The rows run in this order on one patcher, and each builds on the list that the earlier ones
    // left: the two at the top make the entries 0 and 1 that the following rows change. The last
    // row shows that a message without effect is no edit.
    const struct {
        const char *message, *arguments;
        bool edits;
    } messages[] = {{"addsnapshot", "0 verse", true},
                    {"addsnapshot", "", true},
                    {"snapshot", "1", true},
                    {"restore", "0", false},
                    {"setsnapshotname", "0 end", true},
                    {"movesnapshot", "0 1", true},
                    {"deletesnapshot", "0", true},
                    {"deletesnapshot", "7", false}};
    for (const auto& each : messages) {
        // Clears the mark before each row, so that an edit of an earlier row can't make this one
        // look like an edit.
        jpatcher_marksaved(p);
        send(each.message, each.arguments);
        EXPECT_EQ(jpatcher_getdirty(p) != 0, each.edits) << each.message << " " << each.arguments;
    }
}

TEST_F(Snapshots, BringValuesBack) {
    // Two snapshots, 10 at index 0 and 100 at index 1. The dial goes to 50 before each restore, so
    // a value of 50 afterwards means that nothing was restored.
    take("addsnapshot", "0 soft", 10);
    take("addsnapshot", "1 loud", 100);
    pass_time(5);
    // The order counts: without an argument the current one comes back, which is index 0 after the
    // first row, hence 10 again. Index 9 isn't there and leaves the dial at 50.
    for (const auto& [arguments, value] :
         {std::pair("0", 10.), std::pair("", 10.), std::pair("1", 100.), std::pair("9", 100.)}) {
        SCOPED_TRACE(arguments);
        set(knob, 50);
        send("restore", arguments);
        pass_time(5);
        if (*arguments != '9')
            EXPECT_EQ(knob->value, value);
        else
            EXPECT_EQ(knob->value, 50);
    }
    // A restore that begins inside a restore.
    long calls = 0;
    // This runs when the dial gets a value, so its "restore" comes while the outer one is still at
    // work. The inner one is refused and sets no value, which leaves the count at 1. The limit of
    // 3 only keeps the test from recursing without end if it weren't refused.
    knob->react = new std::function<void(double)>([&](double) {
        if (++calls < 3)
            send("restore", "0");
    });
    send("restore", "1");
    EXPECT_EQ(posted(), "recursive snapshot restore - cancelled");
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(listed(), "soft:10 loud:100*");
}

TEST_F(Snapshots, KnowParametersUnderTheirNewNames) {
    // A snapshot keeps values by the long names of parameters, so it has to follow when a
    // parameter is renamed. The hard case is the one here: the old name "level" goes to a second
    // dial, and the snapshot must still mean the first.
    take("addsnapshot", "0 soft", 10);
    const auto rename = [](dial* x, const char* to) {
        object_attr_setsym(parameter(x), "parameter_longname"_sym, gensym(to));
    };
    rename(knob, "volume");
    dial* const other = new_dial(p, {.name = "level"});
    take("addsnapshot", "1 loud", 100);
    // Both dials go to 50 before the restore. A pair of 10 and 50 then says that the first got its
    // value and that the second, which this snapshot doesn't know, was left alone.
    const auto restored = [&] {
        set(knob, 50);
        set(other, 50);
        send("restore", "0");
        pass_time(5);
        return std::pair((long)knob->value, (long)other->value);
    };
    EXPECT_EQ(restored(), std::pair(10L, 50L)); // the other one came later
    // The second dial gives up "level" before the first takes it back. After that the entry is
    // under "level" again, where listed() looks for it.
    rename(other, "third");
    rename(knob, "level");
    EXPECT_EQ(restored(), std::pair(10L, 50L));
    EXPECT_EQ(listed(), "soft:10* loud:100");
}

TEST_F(Snapshots, KnowNewNamesOfParametersAlsoInTheirFiles) {
    // A name without an index makes a snapshot with a file of its own, mytake.zubsnap in the
    // user's folder.
    take("snapshot", "mytake", 10);
    _snapshotlist* const list = jpatcher_get_snapshotlist(p);
    // Takes the state out of the entry in the list, so that listed() and the restore have to read
    // it from the file. The file was written while the dial was still called "level".
    dictionary_deleteentry(snapshotlist_at(list, 0), "snapshot"_sym); // only the file has it
    EXPECT_EQ(listed(), "mytake:10*");
    object_attr_setsym(parameter(knob), "parameter_longname"_sym, "volume"_sym);
    send("setsnapshotname", "0 verse");
    // Looks for the files again. Neither the new name of the snapshot nor that of the parameter
    // may be lost to this: the restore still has to find the dial that is now "volume", and the
    // entry has to stay "verse".
    snapshotlist_forceupdatefilesnapshots(list);
    set(knob, 50);
    send("restore", "0");
    pass_time(5);
    EXPECT_EQ(knob->value, 10);
    EXPECT_STREQ(((symbol*)object_method(p, "getsnapshotname"_sym, 0L))->name, "verse");
}

TEST_F(Snapshots, TellWhetherThePatcherIsStillTheSame) {
    // The attribute is 1 while the patcher has the state of its current snapshot. Turning the dial
    // from 1 to 5 makes it 0, and a restore makes it 1 again. Each step settles first, so that the
    // news of the change has arrived before the attribute is read.
    const auto valid = [&] { return object_attr_getlong(p, "snapshotvalid"_sym); };
    take("snapshot", "", 1);
    settle();
    send("restore");
    settle();
    EXPECT_EQ(valid(), 1);
    turn(knob, 5);
    settle();
    EXPECT_EQ(valid(), 0);
    send("restore");
    settle();
    EXPECT_EQ(valid(), 1);
    EXPECT_EQ(knob->value, 1);
}

TEST_F(Snapshots, ProposeFreeNames) {
    // These get the indices 0 to 4. The names are put in quotes, so that each arrives as one
    // symbol whatever it contains.
    for (const char* name : {"mix", "mix[4]", "mix[5]", "a[x]", "b[2"})
        send("addsnapshot", (std::string("99 \"") + name + "\"").c_str());
    // A number in brackets at the end is counted up until the name is free: "mix[4]" goes past the
    // taken "mix[5]" to "mix[6]". A name without one gets "[1]", and so do "a[x]", whose brackets
    // hold no number, and "b[2", whose bracket isn't closed. With -1 it is about the patcher's own
    // name, which stays as it is while it is free.
    const struct {
        long index;
        const char* name;
    } cases[] = {{-1, "song"},   {0, "mix[1]"}, {1, "mix[6]"},
                 {3, "a[x][1]"}, {4, "b[2[1]"}, {9, ""}};
    for (const auto& c : cases)
        EXPECT_STREQ(((symbol*)object_method(p, "proposename"_sym, c.index))->name, c.name);
    send("addsnapshot", "99 song");
    EXPECT_STREQ(((symbol*)object_method(p, "proposename"_sym, -1))->name, "song[1]");
}

TEST_F(Snapshots, CanBeUndoneWhenTheyAreEditedByHand) {
    // Holds the list as text from before the first step and after each one, so states[i] is what
    // has to be there when i steps are done.
    std::vector<std::string> states{listed()};
    const auto step = [&](const char* message, const char* arguments, double value) {
        by_hand([&] { take(message, arguments, value); });
        states.push_back(listed());
        EXPECT_EQ(jpatchercontroller_topundocategory(p->controller), "snapshotlist"_sym);
    };
    step("snapshot", "", 1);
    step("addsnapshot", "0 verse", 2);
    step("addsnapshot", "1 mix", 3);
    step("snapshot", "1", 4);
    step("setsnapshotname", "1 refrain", 0);
    step("movesnapshot", "1 2", 0);
    step("deletesnapshot", "0", 0);
    // Leaves the mark out of the comparison: here only order, names and values have to match.
    // Which one is current after undo has tests of its own below.
    const auto names_only = [](std::string text) {
        text.erase(std::remove(text.begin(), text.end(), '*'), text.end());
        return text;
    };
    // The second round undoes steps that have been redone, which must work as well as the first
    // time.
    for (int round = 0; round < 2; ++round) {
        // The condition compares before it counts down. With eight states i starts at 7 and the
        // body sees 6 down to 0, which is the state before each of the seven steps.
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            EXPECT_EQ(names_only(listed()), names_only(states[i])) << i;
        }
        EXPECT_FALSE(jpatchercontroller_canundo(p->controller));
        for (size_t i = 1; i < states.size(); ++i) {
            redo();
            EXPECT_EQ(names_only(listed()), names_only(states[i])) << i;
        }
    }
    // What messages do isn't.
    send("addsnapshot", "0 x");
    // Still the seven steps from above, so the message that was sent without by_hand() has added
    // none.
    EXPECT_EQ((long)((jpatchercontroller*)p->controller)->undo->undostack->count, 7);
}

// Whenever the program ends, undo and redo go on from there: a takes one more, t takes the first
// one anew, n names it, d deletes it, s saves the patcher, u and r undo and redo.
TEST_F(Snapshots, CanBeUndoneAfterACrash) {
    // Does the edits one after the other and returns the list after each, a line per edit. The
    // crash comes right after the edit with the index end. With npos there is none, which gives
    // the text that all runs with a crash have to match.
    const auto run = [this](const std::string& edits, size_t end, bool logged) {
        std::string states;
        p = new_patcher();
        p->name = "song"_sym;
        show(p);
        knob = new_dial(p, {.name = "level"});
        for (size_t i = 0; i < edits.size(); ++i) {
            // Another number for each edit, so the text tells which edit a state comes from: in
            // "atuur" the first snapshot has 1 and the one that replaces it has 2.
            const double value = (double)i + 1;
            switch (edits[i]) {
            case 'a':
                by_hand([&] { take("addsnapshot", "0 verse", value); });
                break;
            case 't':
                by_hand([&] { take("snapshot", "0", value); });
                break;
            case 'n':
                by_hand([&] { send("setsnapshotname", "0 bridge"); });
                break;
            case 'd':
                by_hand([&] { send("deletesnapshot", "0"); });
                break;
            case 's':
                EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
                break;
            case 'u':
                undo();
                break;
            default:
                redo();
            }
            settle();
            // Either the log is written after each edit, in many small parts, or crash() writes
            // everything at once. Both have to lead to the same patcher.
            if (logged)
                editorlog_writeall();
            if (i == end)
                crash();
            states += listed() + "\n";
        }
        states.erase(std::remove(states.begin(), states.end(), '*'), states.end());
        return states;
    };
    g_editorlogs_folder = id("logs");
    for (const std::string edits : {"atuur", "aurru", "atnuuurrr", "aaduurru", "atsuurr"}) {
        const std::string expected = run(edits, edits.npos, false);
        const size_t saved = edits.find('s');
        // Without an "s" the crash is tried after each edit, and the whole patcher has to come
        // from the log. In "atsuurr" the "s" has index 2, so the crashes come after the edits 3 to
        // 6, when the log builds on the saved file.
        for (size_t end = saved == edits.npos ? 0 : saved + 1; end < edits.size(); ++end)
            for (const bool logged : {false, true})
                EXPECT_EQ(run(edits, end, logged), expected) << edits << " " << end << logged;
    }
    g_editorlogs_folder = 0;
}

namespace {
// A box that has snapshots of its own, as a plug-in.
struct voice {
    // Has to be the first member: a pointer to the voice is also used as one to its box and to the
    // object header at the start of that.
    _jbox box;
    double pitch;
};
} // namespace

// Made once and kept for the whole run, as several tests use the class. voice_new() needs it and
// must not be called before make_voiceclass() has set it.
static zubclass* s_voiceclass;

static void* voice_new(symbol*, long count, atom* atoms) {
    auto* const x = (voice*)object_alloc(s_voiceclass);
    if (!x || jbox_new(&x->box, boxflag_drawfirstin, count, atoms))
        return nullptr;
    // Patch cords to the first inlet lead to the object itself, so this has to point to the header
    // before the box is ready.
    x->box.firstin = &x->box.header;
    symbol* types[] = {"plugin"_sym, "list"_sym};
    // Takes the snapshots from the dictionary that the box is made of. That is how they come back
    // when undo or a file makes the box anew: the "jsave" method below wrote them there. The box
    // may hold single snapshots of the type "plugin" and lists of them.
    snapshotlist_setup(x, nullptr, nullptr, 2, types, object_dictionaryarg(count, atoms), 0);
    jbox_ready(&x->box);
    return x;
}

static void make_voiceclass() {
    // The class stays registered between tests, so a second call must not register it again.
    if (s_voiceclass)
        return;
    zubclass* const c = class_new("voice", (method)voice_new, (method)jbox_free, sizeof(voice),
                                  nullptr, ATYPE_GIMME, 0);
    // Makes the constructor get the saved box as a dictionary among its atoms, where voice_new()
    // looks for it.
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    // What the list asks of its owner. "createsnapshotpayload" answers with a new dictionary that
    // goes to the caller, and "applysnapshotpayload" reads the same key "pitch" back. The two have
    // to agree on that key, and "jsave" with what voice_new() reads.
    class_addmessages(
        c, {
               {"cansnapshot", (method) + [](voice*) { return 1L; }},
               {"snapshotname", (method) + [](voice*) { return "bass"_sym; }},
               {"getsearchdata", (method) + [](voice*, symbol**, symbol** origin, symbol**,
                                               symbol**) { *origin = "voice"_sym; }},
               {"createsnapshotpayload", (method) +
                                             [](voice* x, symbol** type, symbol** kind,
                                                symbol** origin, _dictionary** payload) {
                                                 *type = "plugin"_sym;
                                                 *kind = *origin = "voice"_sym;
                                                 *payload = dictionary_new();
                                                 dictionary_appendfloat(*payload, "pitch"_sym,
                                                                        x->pitch);
                                             }},
               {"applysnapshotpayload", (method) +
                                            [](voice* x, _dictionary* payload) {
                                                dictionary_getfloat(payload, "pitch"_sym,
                                                                    &x->pitch);
                                            }},
               {"jsave", (method) +
                             [](voice* x, _dictionary* d) {
                                 snapshotlist_appendtodictionary(snapshotlist_of(x), d);
                             }},
           });
    class_register("box"_sym, c);
    s_voiceclass = c;
}

TEST_F(Snapshots, OfABoxAreUndoneAfterItCameBack) {
    start_objects();
    load_shippedboxes();
    make_voiceclass();
    newobject_sprintf(p, "@zubclass newobj @id s @text \"p verse\"");
    // Looks the subpatcher up by the id of its box on each call. A pointer that was kept would be
    // stale, because deleting the box and undoing that makes a new one.
    const auto part = [this] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "s"_sym));
    };
    // Reads the states that are stored in the entries, not the voice's own pitch, so it shows what
    // a step has done to the list. One snapshot with pitch 2 gives "2 ".
    const auto pitches = [](_jpatcher* in) {
        auto* const x = (voice*)jpatcher_getboxfromid(in, "v"_sym);
        std::string all;
        for (long i = 0; i < snapshotlist_count(snapshotlist_of(x)); ++i) {
            double pitch = -1;
            dictionary_getfloat(
                dictionary_in(snapshotlist_at(snapshotlist_of(x), i), "snapshot"_sym), "pitch"_sym,
                &pitch);
            all += std::to_string((long)pitch) + " ";
        }
        return all;
    };
    // Leaves two steps in the patcher it is given. The voice starts at 0, so the added snapshot
    // has pitch 1 and the one that replaces it has 2.
    const auto edit = [&](_jpatcher* in) { // adds one, then takes it anew
        const Making making(in);
        auto* const x = (voice*)new_box(in, R"({"id": "v"})", "voice");
        for (const char* const message : {"addsnapshot", "snapshot"}) {
            ++x->pitch;
            // The client is the box, not the patcher, as the snapshots are its own. The step still
            // goes to the controller of the patcher that the box lies in.
            by_hand(in, x, [&] { object_method_parse(x, gensym(message), "0", nullptr); });
        }
        EXPECT_EQ(pitches(in), "2 ");
    };
    // Goes back to 1, forward to 2, and then back twice to an empty list. The steps were made with
    // a box that has since been deleted, so they have to find the one that took its place.
    const auto expect_steps = [&](_jpatcher* in) {
        jpatchercontroller_undo(in->controller);
        EXPECT_EQ(pitches(in), "1 ");
        jpatchercontroller_redo(in->controller);
        EXPECT_EQ(pitches(in), "2 ");
        jpatchercontroller_undo(in->controller);
        jpatchercontroller_undo(in->controller);
        EXPECT_EQ(pitches(in), "");
    };
    edit(part()); // in a patcher with steps of its own
    // The array names both boxes: "s" is used first, and boxes + 1 below leaves just "v".
    const atom boxes[] = {symbol_atom("s"), symbol_atom("v")};
    // Deletes the subpatcher with everything in it. When undo brings it back, the steps that were
    // made inside have to be there, too, and work on the new voice.
    jpatchercontroller_removeobjects(p->controller, 1, boxes);
    undo();
    ASSERT_TRUE(part());
    expect_steps(part());
    edit(p);
    jpatchercontroller_removeobjects(p->controller, 1, boxes + 1);
    undo();
    expect_steps(p);
}

// Whoever has renamed them, and wherever: the steps of a subpatcher are its own.
TEST_F(Snapshots, ThatUndoBringsBackKnowParametersUnderTheirNewNames) {
    const auto rename = [this](const char* to) {
        object_attr_setsym(parameter(knob), "parameter_longname"_sym, gensym(to));
    };
    // Sets the dial to 50 first, so 10 can only come from the snapshot at index 0.
    const auto restored = [this] {
        set(knob, 50);
        settle();
        send("restore", "0");
        settle();
        return knob->value.load();
    };
    const std::string theirs = "\"" + (folder / "theirs.zubsnap").string() + "\"";
    // Three ways in which an edit replaces or drops what was in the list, each with the snapshots
    // that undo has to bring back. The path for the import is the one that is exported anew in
    // each round.
    const std::pair<const char*, const char*> edits[] = {
        {"deletesnapshot", "0"}, {"snapshot", "0"}, {"importsnapshot", theirs.c_str()}};
    for (const auto& [message, arguments] : edits) {
        SCOPED_TRACE(message);
        // Each round puts its own two in front of what earlier rounds left, so index 0 is always
        // the new "soft" with 10.
        take("addsnapshot", "0 soft", 10);
        take("addsnapshot", "1 loud", 100);
        send("exportsnapshot", ("1 " + theirs).c_str());
        by_hand([&, message = message, arguments = arguments] { send(message, arguments); });
        // The rename comes after the edit and before undo, so the snapshot that undo holds isn't
        // in the list when the name changes. It has to learn of it all the same, and again in the
        // other direction after redo.
        rename("volume");
        undo();
        EXPECT_EQ(restored(), 10);
        redo();
        rename("level");
        undo();
        EXPECT_EQ(restored(), 10);
    }
}

TEST_F(Snapshots, ThatUndoBringsBackAreNotAboutParametersThatGotTheNameSince) {
    take("addsnapshot", "0 soft", 10);
    by_hand([&] { send("deletesnapshot", "0"); });
    // The dial that the deleted snapshot knows is gone for good, and another one takes over its
    // name.
    object_free(knob);
    dial* const other = plain_dial(p);
    object_attr_setlong(other, "parameter_enable"_sym, 1);
    // The second name makes this look like a rename from "level" to "volume", but it concerns
    // another parameter. If the snapshot in the undo step followed it, the 10 would lie under
    // "volume" and listed() wouldn't find it.
    for (const char* const name : {"level", "volume"})
        object_attr_setsym(parameter(other), "parameter_longname"_sym, gensym(name));
    undo();
    EXPECT_EQ(listed(), "soft:10*");
}

TEST_F(Snapshots, ThatUndoBringsBackKnowWhereBoxesAreNow) {
    send("addsnapshot", "0 soft");
    // Puts the state of a box into the snapshot by hand, under its path: the box "plugin" in the
    // subpatcher "s". The parsed dictionary goes over to the payload, so it isn't freed here.
    dictionary_appenddictionary(
        dictionary_in(snapshotlist_at(jpatcher_get_snapshotlist(p), 0), "snapshot"_sym),
        "childsnapshots"_sym, parse(R"({"one": {"boxpath": "s::plugin"}})"));
    by_hand([&] { send("deletesnapshot", "0"); });
    // True although the list is empty at this point, because the step for undo holds a snapshot
    // that names the old path. When that comes back, it has to name the new one.
    EXPECT_TRUE(jpatcher_snapshots_boxesmoved(p, {{"s::plugin"_sym, "s::t"_sym}}));
    undo();
    _dictionary* const payload =
        dictionary_in(snapshotlist_at(jpatcher_get_snapshotlist(p), 0), "snapshot"_sym);
    EXPECT_EQ(json(dictionary_in(payload, "childsnapshots"_sym)), R"({"one":{"boxpath":"s::t"}})");
}

TEST_F(Snapshots, SetAParameterThatCameBack) {
    take("addsnapshot", "0 verse", 7);
    set(knob, 9);
    const atom box = object_atom(knob);
    // The box that undo makes is a new object with the old name, so the snapshot has to find its
    // parameter anew. The dial comes back with 9, the value it had when it was deleted, and not
    // with the 7 of the current snapshot.
    jpatchercontroller_removeobjects(p->controller, 1, &box);
    settle();
    undo();
    settle();
    knob = (dial*)p->boxes->head->thing;
    EXPECT_EQ(knob->value, 9);
    send("restore", "0");
    settle();
    EXPECT_EQ(knob->value, 7);
    send("addsnapshot", "1 chorus");
    EXPECT_EQ(listed(), "verse:7 chorus:7*");
}

TEST_F(Snapshots, DontGiveTheirStateWhenTheCurrentOneIsDeleted) {
    take("addsnapshot", "0 chorus", 1);
    take("addsnapshot", "1 verse", 2);
    settle();
    // The mark moves to "chorus", which has 1, but nobody has restored that: the patcher itself
    // still has 2. The file must therefore keep the patcher's own state, or it would open with 1.
    by_hand([&] { send("deletesnapshot", "1"); });
    EXPECT_EQ(listed(), "chorus:1*");
    EXPECT_EQ(reopened(), 2);
    undo();
    EXPECT_EQ(listed(), "chorus:1 verse:2*");
    EXPECT_EQ(reopened(), 2);
    redo();
    // Undo brings "verse" back as the current one only if nothing was chosen in between. Here
    // "chorus" was restored after the deletion, so the mark stays with it.
    send("restore", "0");
    settle();
    undo(); // another one was chosen meanwhile
    EXPECT_EQ(listed(), "chorus:1* verse:2");
}

TEST_F(Snapshots, DontGiveTheirOldStateWhenItsReplacementIsUndone) {
    take("addsnapshot", "0 chorus", 1);
    take("addsnapshot", "1 verse", 2);
    settle();
    set(knob, 3);
    settle();
    // The patcher has 3 and "verse" takes it over in place of 2. After undo the entry has 2 again
    // and is still current, while the dial stays at 3, so that is what the file has to give back.
    by_hand([&] { send("snapshot", "1"); });
    settle();
    EXPECT_EQ(object_attr_getlong(p, "snapshotvalid"_sym), 1);
    undo();
    EXPECT_EQ(listed(), "chorus:1 verse:2*");
    EXPECT_EQ(reopened(), 3); // nobody has restored it
    redo();
    EXPECT_EQ(reopened(), 3);

    // Nor does the current one when another is replaced.
    send("restore", "1");
    settle();
    set(knob, 4);
    settle();
    // Replacing "chorus" records the 4 of the patcher, but the mark stays on "verse" with 3. The
    // patcher is then not in the state of its current snapshot, and the file has to open with 4.
    send("snapshot", "0");
    EXPECT_EQ(listed(), "chorus:4 verse:3*");
    EXPECT_EQ(reopened(), 4);
}

// A "loadbang" in it restores one: that counts, and the rest is as it was saved.
TEST_F(Snapshots, AreRestoredByTheLoadbangOfTheirPatcher) {
    take("addsnapshot", "0 soft", 10);
    // The box that will get the "loadbang" method. It is made second, which is why it is found
    // below as the one after the head.
    plain_dial(p);
    // Made after "soft" was taken, so that snapshot knows nothing of it. Its 7 has to come from
    // the state that was saved with the patcher.
    turn(new_dial(p, {.name = "late"}), 7);
    take("addsnapshot", "1 loud", 100);
    settle();
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    // In the first round the file has "loud" as its current snapshot. In the second it also has a
    // value of 55 that is in no snapshot, and the restore in the loadbang has to win over that,
    // too.
    for (const bool changed : {false, true}) {
        if (changed) {
            send("restore", "1");
            turn(knob, 55);
            settle();
            ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
        }
        // The round without a restore comes second on purpose: it opens the file that the first
        // one saved, and finds "soft" current and 10 in the dial without doing anything.
        for (const bool restores : {true, false}) {
            auto* const again = (_jpatcher*)jpatcher_load("verse.zubpat", id(), 0, nullptr);
            ASSERT_TRUE(again);
            // The method is added to this one object after loading and before the loadbang, so it
            // runs in the midst of the patcher's own start.
            if (restores)
                object_addmethod(
                    again->boxes->head->next->thing,
                    (method) + [](_jbox* x) { send((_jpatcher*)x->patcher, "restore", "0"); },
                    "loadbang", ATYPE_CANT, 0);
            jpatcher_loadbang(again);
            settle();
            EXPECT_EQ(listed(again), "soft:10* loud:100");
            // Looks the parameter up by its name in the patcher that was just opened and goes from
            // there to the dial. The -1 means that there is no such parameter.
            const auto value = [=](symbol* name) {
                auto* const x = (param_object*)object_parameter_get_param_object(again, name);
                return x ? ((dial*)x->owner)->value.load() : -1;
            };
            EXPECT_EQ(value("level"_sym), 10);
            EXPECT_EQ(value("late"_sym), 7);
            ASSERT_EQ(jpatcher_saveto(again, nullptr, "verse.zubpat", id(), 0), 0);
            object_free(again);
        }
    }
}

// The first one was taken while there was only a plug-in.
TEST_F(Snapshots, WithoutValuesLeaveThoseAsTheyWereSaved) {
    start_objects();
    load_shippedboxes();
    make_voiceclass();
    _jpatcher* x = new_patcher();
    {
        // The block ends before the first message, so the making of the box is finished when the
        // snapshot is taken. At that time there is no parameter, and the snapshot holds only the
        // voice.
        const Making making(x);
        new_box(x, R"({"id": "v"})", "voice");
    }
    send(x, "addsnapshot", "0 bass");
    dial* const late = new_dial(x, {.name = "late"});
    send(x, "addsnapshot", "1 all");
    turn(late, 7);
    // Made last, so it is the tail of the boxes, also after loading. That is where the "loadbang"
    // method goes below.
    plain_dial(x);
    settle();
    // Saves the patcher and goes on with the one that comes from the file, so each round starts
    // from what the one before has saved. An ASSERT in here only leaves the lambda, not the test.
    const auto reopen = [&](bool restores) {
        ASSERT_EQ(jpatcher_saveto(x, nullptr, "verse.zubpat", id(), 0), 0);
        x = (_jpatcher*)jpatcher_load("verse.zubpat", id(), 0, nullptr);
        ASSERT_TRUE(x);
        if (restores)
            object_addmethod(
                x->boxes->tail->thing,
                (method) + [](_jbox* box) { send((_jpatcher*)box->patcher, "restore", "0"); },
                "loadbang", ATYPE_CANT, 0);
        jpatcher_loadbang(x);
        settle();
        EXPECT_EQ(jpatcher_get_snapshotlist(x)->current, 0);
    };
    const auto value = [&] {
        auto* const p = (param_object*)object_parameter_get_param_object(x, "late"_sym);
        return p ? ((dial*)p->owner)->value.load() : -1;
    };
    // Makes the one without values current. Nothing in it says what "late" should be, so the dial
    // has to keep its 7, whether the loadbang restores that snapshot again or not.
    send(x, "restore", "0");
    settle();
    for (const bool restores : {false, true, false}) {
        SCOPED_TRACE(restores);
        reopen(restores);
        EXPECT_EQ(value(), 7);
    }
}

// A host that drives them by number would meet another one.
TEST_F(Snapshots, AreComparedWithoutNumberingParametersAnew) {
    take("addsnapshot", "0 verse", 5);
    settle();
    // The caller owns the payload; the holder frees it when the test ends.
    const Owned<_dictionary> payload(snapshotlist_payload(
        jpatcher_get_snapshotlist(p), snapshotlist_at(jpatcher_get_snapshotlist(p), 0)));
    EXPECT_TRUE(jpatcher_hasvalues(p, payload.get()));
    // Its name "a" and its order of -1 would both put it before "level" if the parameters were
    // numbered anew. The comparison says no, as the payload lacks this dial, but it must leave
    // both indices as they are.
    dial* const late = new_dial(p, {.name = "a", .more = R"(, "parameter_order": -1)"});
    const auto number = [](dial* x) { return parameter(x)->index; };
    const auto before = std::pair(number(knob), number(late));
    EXPECT_FALSE(jpatcher_hasvalues(p, payload.get()));
    EXPECT_EQ(std::pair(number(knob), number(late)), before);
    object_free(late);
    EXPECT_TRUE(jpatcher_hasvalues(p, payload.get()));
    set(knob, 6);
    EXPECT_FALSE(jpatcher_hasvalues(p, payload.get()));
}

TEST_F(Snapshots, AreSavedWithWhatTheSameMessageChangedAfterThem) {
    take("addsnapshot", "0 soft", 10);
    take("addsnapshot", "1 loud", 100);
    settle();
    // No time passes between the restore and the new value, as when one message in a patcher does
    // both. The file then needs the 3 besides the snapshot with 10, which shows as
    // "momentary_snapshot". After a restore alone the snapshot says it all, and that entry is
    // gone.
    send("restore", "0");
    set(knob, 3);
    settle();
    EXPECT_EQ(reopened(), 3);
    EXPECT_NE(read("verse.zubpat").find("momentary_snapshot"), std::string::npos);
    send("restore", "0");
    settle();
    EXPECT_EQ(reopened(), 10);
    EXPECT_EQ(read("verse.zubpat").find("momentary_snapshot"), std::string::npos);
}

// It is the real value that counts, not where it lay on the curve of that time.
TEST_F(Snapshots, KeepValuesWhenTheirCurveChanges) {
    // Sets exponent and upper end of the range, which together decide where on its curve a value
    // lies. The settle() lets the parameter take them over before a test goes on.
    const auto change = [this](double exponent, double max) {
        object_attr_setfloat(parameter(knob), "parameter_exponent"_sym, exponent);
        const atom range[] = {float_atom(0), float_atom(max)};
        object_attr_setvalueof(parameter(knob), "parameter_range"_sym, 2, (atom*)range);
        settle();
    };
    // The dial goes to 1 first, so the value that comes back can't be one that was left over.
    const auto restored = [this] {
        set(knob, 1);
        settle();
        send("restore", "0");
        settle();
        return knob->value.load();
    };
    take("addsnapshot", "0 verse", 64);
    settle();
    change(2, 127);
    EXPECT_NEAR(reopened(), 64, 1e-9);
    EXPECT_NEAR(restored(), 64, 1e-9);
    take("snapshot", "0", 25);
    // The last round makes the curve a straight line again. In each one the snapshot was taken
    // with exponent 2 and a range up to 127, and 25 has to come back whatever the curve is now.
    for (const auto& [exponent, max] : {std::pair(2., 400.), std::pair(0.5, 127.), {1., 127.}}) {
        change(exponent, max);
        EXPECT_NEAR(restored(), 25, 1e-9) << exponent;
        EXPECT_NEAR(reopened(), 25, 1e-9) << exponent;
    }
    // Older ones have nothing but that place.
    change(2, 100);
    dictionary_deleteentry(
        dictionary_in(
            dictionary_in(snapshotlist_at(jpatcher_get_snapshotlist(p), 0), "snapshot"_sym),
            "valuedictionary"_sym),
        "real_values"_sym);
    // The place is kept in units of the range: with exponent 2 and an end of 127, 25 lies at 127 *
    // sqrt(25 / 127), about 56.35. With an end of 100 the same place gives 100 * (56.35 / 100)^2,
    // about 31.75, which is 25 * 127 / 100.
    EXPECT_NEAR(restored(), 25. * 127 / 100, 1e-9);
}

// 0: automated and stored, 1: stored only, 2: hidden. Only who gets a value with the snapshot waits
// for that when the patcher opens.
TEST_F(Snapshots, KeepValuesWhenTheirVisibilityChanges) {
    const auto show = [this](long visibility) {
        object_attr_setlong(parameter(knob), "parameter_invisible"_sym, visibility);
        settle();
    };
    for (const long before : {0, 1})
        for (const long now : {0, 1, 2}) {
            SCOPED_TRACE(std::to_string(before) + " " + std::to_string(now));
            show(before);
            // In the first round there is no entry yet and this adds one; later rounds replace it.
            // Index 0 is the snapshot that was just taken in either case.
            take("snapshot", "0 verse", 30);
            settle();
            show(now);
            ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
            set(knob, 1);
            settle();
            send("restore", "0");
            settle();
            EXPECT_EQ(knob->value, now == 2 ? 1 : 30);
            auto* const again = (_jpatcher*)jpatcher_load("verse.zubpat", id(), 0, nullptr);
            // Asked before the loadbang, while the values of the current snapshot are still to
            // come. A parameter that is hidden now gets none from it, so it must not wait.
            EXPECT_EQ(snapshotlist_awaits(jpatcher_get_snapshotlist(again), "level"_sym), now != 2);
            object_free(again);
        }
}

TEST_F(Snapshots, StayInThePatchersFile) {
    take("addsnapshot", "0 one", 1);
    take("addsnapshot", "1 two", 2);
    // The setting can be given as "autosavesnapshot" and is read back below as "autosave".
    object_attr_setlong(p, "autosavesnapshot"_sym, 1);
    _dictionary* const d = dictionary_new();
    jpatcher_appendtodictionary(p, d);
    void* record = nullptr;
    dictionary_getdictionary(d, "patcher"_sym, &record);
    atom argument;
    atom_setobj(&argument, record);
    auto* const again = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    EXPECT_EQ(listed(again), "one:1 two:2*");
    EXPECT_EQ(object_attr_getlong(again, "autosave"_sym), 1);
    // The new patcher is made from a part of this dictionary, so it can go only after that is
    // done.
    object_free(d);
    // The current one comes back once, when all has been loaded.
    pass_time(5);
    jpatcher_loadbang(again);
    pass_time(5);
    auto* const copy = (dial*)again->boxes->head->thing;
    EXPECT_EQ(copy->value, 2);
    object_free(again);
}

// Their states would come into new ones that have the same ids.
TEST_F(Snapshots, KnowPlugInsThatWereDeletedBeforeThePatcherWasSaved) {
    // The snapshot names boxes that aren't in the patcher any more: "obj-3", and "obj-9" inside
    // "obj-5". Only the first part of a path is an id in this patcher, so the highest one taken is
    // 5 and the new box gets "obj-6", not "obj-10".
    _jpatcher* const x = new_patcher(R"({"snapshot": {"filetype": "Vx9Snapshot", "version": 2,
        "name": "all", "type": "list", "snapshotlist": {"entries": [{"filetype": "Vx9Snapshot",
            "version": 2, "name": "one", "type": "patcher", "snapshot": {"childsnapshots": {
                "reverb": {"boxpath": "obj-3"}, "synth": {"boxpath": "obj-5::obj-9"}}}}]}}})");
    EXPECT_STREQ(new_box(x)->id->name, "obj-6");
}

TEST_F(Snapshots, OfNewerVersionsArentLost) {
    // Version 3 is beyond what can be read, so the list stays empty. The record is kept as it is
    // and written back on saving, so that the newer program finds it again.
    const char* const newer = R"({"snapshot": {"filetype": "Vx9Snapshot", "version": 3,
        "name": "later", "type": "list"}})";
    _jpatcher* const x = new_patcher(newer);
    EXPECT_EQ(listed(x), "");
    EXPECT_NE(saved(x).find(R"("version":3)"), std::string::npos);
}

TEST_F(Snapshots, GoIntoFilesAndComeBackFromThem) {
    take("snapshot", "mytake", 3);
    EXPECT_EQ(files(), "mytake.zubsnap");
    EXPECT_EQ(listed(), "mytake:3*");
    _dictionary* const snapshot = snapshotlist_at(jpatcher_get_snapshotlist(p), 0);
    // An embed of 0 says that the state belongs to the file and not to the patcher that lists it.
    EXPECT_EQ(snapshot_getembed(snapshot), 0);
    // The keys in their order, and nothing about where the file lies.
    std::ifstream file(userfolder / "mytake.zubsnap");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    size_t before = 0;
    // Each key has to come at or after the one before it. The search includes the quotes, so
    // "type" doesn't match within "filetype" or "subtype".
    for (const char* key : {"filetype", "version", "minorversion", "name", "origin", "type",
                            "subtype", "embed", "snapshot"}) {
        const size_t at = text.find("\"" + std::string(key) + "\"");
        EXPECT_NE(at, std::string::npos) << key;
        EXPECT_GE(at, before) << key;
        before = at;
    }
    EXPECT_EQ(text.find("fileref"), std::string::npos);
    _dictionary* const written = parse(text.c_str());
    EXPECT_EQ(snapshot_getembed(written), 0);
    object_free(written);

    const std::string name = (userfolder / "mytake.zubsnap").string();
    // The import recognises the file that an entry already stands for, and so adds nothing,
    // however often it is sent.
    for (int i = 0; i < 2; ++i) // the same file, so the same entry
        send("importsnapshot", ("\"" + name + "\"").c_str());
    EXPECT_EQ(listed(), "mytake:3*");
    // Goes in front, so "mytake" moves to index 1. The restore by path then finds that entry and
    // makes it current instead of adding another one.
    send("addsnapshot", "0 other");
    send("restore", ("\"" + name + "\"").c_str());
    pass_time(5);
    EXPECT_EQ(listed(), "other:3 mytake:3*");
    send("restore", "nothing.zubsnap");
    send("importsnapshot", "nothing.zubsnap");
    send("exportsnapshot", "5");
    EXPECT_EQ(posted(), "could not read snapshot: nothing.zubsnap\n"
                        "could not read snapshot: nothing.zubsnap\n"
                        "No valid snapshot position given.");
    send("exportsnapshot", ("0 \"" + (folder / "out.zubsnap").string() + "\"").c_str());
    EXPECT_NE(read("out.zubsnap").find("other"), std::string::npos);

    // Deleting and bringing back, with the file.
    by_hand([&] { send("deletesnapshot", "1"); });
    EXPECT_EQ(files(), "");
    undo();
    // The state is declared changed and the files are searched again. An entry whose file is
    // missing would leave the list at this search, so both checks together show that undo has
    // really written the file.
    object_method(p, "devalidatesnapshot"_sym);
    snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
    EXPECT_EQ(files(), "mytake.zubsnap");
    EXPECT_EQ(listed(), "other:3 mytake:3*");
    redo();
    EXPECT_EQ(files(), "");

    // A file that somebody takes away leaves the list at the next search.
    take("addsnapshot", "gone", 4);
    fs::remove(userfolder / "gone.zubsnap");
    snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
    EXPECT_EQ(listed(), "other:3*");
}

TEST_F(Snapshots, BringTheirFileBackThoughACollectiveHasItToo) {
    take("snapshot", "mytake", 3);
    // Replaces the hook that looks for files in a collective by one that claims to have any of
    // them. Undo must not take that as proof that the file of the snapshot exists, but has to
    // write it into the user's folder.
    const auto before = std::exchange(
        g_upcalls.event_locatefile_collectiveload,
        [](char*, t_pathid* id, uint32_t*, const uint32_t*, short) { // finds all there
            *id = 1;
            return 0L;
        });
    by_hand([&] { send("deletesnapshot", "0"); });
    EXPECT_EQ(files(), "");
    undo();
    // Put back before the last check, since the hook is global and other tests look for files,
    // too.
    g_upcalls.event_locatefile_collectiveload = before;
    EXPECT_EQ(files(), "mytake.zubsnap");
}

// As it is on a new machine.
TEST_F(Snapshots, MakeTheFolderForTheirFiles) {
    fs::remove_all(userfolder.parent_path());
    g_zub_target_flags &= ~EDITION_PRODUCT_FOLDERS;
    // This one stays in the patcher and needs no folder. The next one has a file, and has to make
    // the missing folders on its way.
    take("snapshot", "", 1);
    take("snapshot", "mytake", 2); // the other keeps its number
    EXPECT_EQ(listed(), "song:1 mytake:2*");
    // Two steps up from "Snapshots" is "Documents". Without the flag the folder in it has another
    // name, and files() has to look there.
    userfolder = userfolder.parent_path().parent_path() / path_userzubfoldername() / "Snapshots";
    EXPECT_EQ(files(), "mytake.zubsnap");
}

TEST_F(Snapshots, HaveTheirFilesNewState) {
    // The patcher is still untitled at first. The save further down gives it its real name, so the
    // snapshots in files change the patcher they come from, and must still be recognised as its
    // own.
    p->name = gensym(jwind_getuntitledprefix());
    take("addsnapshot", "mytake", 1);
    take("addsnapshot", "1 other", 2);
    // The same name as the first one means the same file, so the entry is replaced and no third
    // one appears.
    take("addsnapshot", "mytake", 3);
    EXPECT_EQ(listed(), "mytake:3* other:2");
    // One that was taken again is newer than its file, and outlives it.
    take("snapshot", "0", 4);
    fs::remove(userfolder / "mytake.zubsnap");
    snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
    EXPECT_EQ(listed(), "mytake:4* other:2");
    // Also when the patcher got its first name meanwhile.
    take("addsnapshot", "more", 5);
    take("snapshot", "2", 6);
    // "more" has been taken again, so it is newer than its file, just as "mytake" was above. The
    // new name that saving gives the patcher must not make the list forget that and drop the entry
    // with the file.
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    fs::remove(userfolder / "more.zubsnap");
    snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
    EXPECT_EQ(listed(), "mytake:4 other:2 more:6*");
}

// Read by the hook for the save dialog. That is a plain function pointer, so its lambda can't
// capture anything and has to get the folder from a static.
static fs::path s_chosen;

TEST_F(Snapshots, GoIntoOneFileForOthers) {
    take("addsnapshot", "infile", 1);
    take("addsnapshot", "1 kept", 2);
    const KeptDesktop desktop;
    s_chosen = folder;
    // Plays the user who picks a name and a folder. It gives both back through the pointers; 0
    // means that a file was chosen, as the result of path_frompathname() is when it finds the
    // folder.
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        strcpy(name, "all.zubsnap");
        char rest[FILE_NAME_SIZE];
        return path_frompathname(s_chosen.c_str(), path, rest);
    };
    object_method(p, "exportallsnapshots"_sym);
    // The file has to stand for itself on another machine, so the states are in it and not
    // references to the user's folder.
    EXPECT_EQ(read("all.zubsnap").find("fileref"), std::string::npos);
    fs::remove(userfolder / "infile.zubsnap"); // as on another machine
    send("importsnapshot", ("\"" + (folder / "all.zubsnap").string() + "\"").c_str());
    snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
    EXPECT_EQ(listed(), "infile:1 kept:2*");

    // By hand it can be undone, though it replaces all that were there.
    by_hand([&] { take("snapshot", "1", 7); });
    const std::string mine = listed();
    by_hand(
        [&] { send("importsnapshot", ("\"" + (folder / "all.zubsnap").string() + "\"").c_str()); });
    const std::string theirs = listed();
    EXPECT_NE(theirs, mine);
    undo();
    EXPECT_EQ(listed(), mine);
    undo();
    EXPECT_EQ(listed(), "infile:1 kept:2*");
    redo();
    redo();
    EXPECT_EQ(listed(), theirs);
    // The file was only read, and neither undo nor redo of the import may delete it.
    EXPECT_NE(read("all.zubsnap"), "(none)");
}

// Windows stay usable beneath the dialog.
TEST_F(Snapshots, KeepWhatIsTakenWhileTheUserChoosesAFile) {
    // The hooks below are function pointers and can't capture the test, so they reach it through
    // this static, which is set anew on each run.
    static std::remove_reference_t<decltype(*this)>* test;
    test = this;
    take("addsnapshot", "first", 1);
    send("exportsnapshot", ("0 \"" + (folder / "theirs.zubsnap").string() + "\"").c_str());
    static std::string meanwhile;
    const KeptDesktop desktop;
    // Takes a snapshot by hand while the import is waiting for an answer, and only then names the
    // file. The import has to work with the list as it is after the dialog, so that undoing it
    // leads back to "meanwhile" and not to the list from before.
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        test->by_hand([] { test->take("addsnapshot", "1 meanwhile", 2); });
        meanwhile = test->listed();
        strcpy(name, "theirs.zubsnap");
        *path = test->id();
        return 0;
    };
    by_hand([&] { object_method(p, "importsnapshots"_sym); });
    const std::string all = listed();
    undo();
    EXPECT_EQ(listed(), meanwhile);
    redo();
    EXPECT_EQ(listed(), all);

    // So does closing the patcher.
    g_desktop.getfile = [](char*, short*, uint32_t*, const uint32_t*, long, short, const char*,
                           const char*) -> long {
        // Frees the patcher from within its own "restore" message and then answers 1 for
        // cancelled. Whatever follows the dialog must not touch the patcher any more. The pointer
        // is cleared, so that nothing in the fixture uses it either.
        object_free(std::exchange(test->p, nullptr));
        return 1;
    };
    send("restore", "\"\"");
    EXPECT_EQ(posted(), "");
}

TEST_F(Snapshots, StayWhenTheirFileCantBeWritten) {
    // The body runs with a disk that may run full while the file is written, so each check depends
    // on whether that has happened. When it has, the state stays in the patcher: embed is 1 and
    // there is no reference to a file.
    for_each_full_disk([&](FullDisk& full) {
        send("snapshot", "mytake");
        const std::string told = posted();
        if (full.happened())
            EXPECT_EQ(told, "could not write snapshot: mytake.zubsnap: the disk is full");
        else
            EXPECT_EQ(told, "");
        _dictionary* const snapshot = snapshotlist_at(jpatcher_get_snapshotlist(p), 0);
        EXPECT_EQ(snapshot_getembed(snapshot), full.happened());
        EXPECT_EQ(dictionary_hasentry(snapshot, "fileref"_sym), !full.happened());
        // A search drops entries whose file is missing. This one has to stay in both cases, as it
        // either has its file or knows that it has none.
        snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
        EXPECT_EQ(listed(), "mytake:0*");
        // Each round starts with an empty list, or the next one wouldn't find its snapshot at
        // index 0.
        send("deletesnapshot", "0");
    });
    send("snapshot", "/nowhere/there/x");
    EXPECT_EQ(posted(), "could not write snapshot: x.zubsnap");
    EXPECT_EQ(listed(), "x:0*");
}

TEST_F(Snapshots, ComeBackWhenTheDiskHasNoRoomForTheirFile) {
    take("snapshot", "mytake", 3);
    ASSERT_EQ(files(), "mytake.zubsnap");
    by_hand([&] { send("deletesnapshot", "0"); });
    ASSERT_EQ(files(), "");
    // Empties what has been posted so far, so that the next check sees only what undo says.
    posted();
    {
        // Limited to this block: undo runs with the full disk, and the later one has room again.
        const FullDisk full(1);
        undo();
        EXPECT_EQ(posted(), "could not write snapshot: mytake.zubsnap: the disk is full");
    }
    // Twice, because the first search could leave the entry in a state in which the second would
    // drop it.
    for (int i = 0; i < 2; ++i) { // somebody looks for the files of the list
        snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
        EXPECT_EQ(listed(), "mytake:3*");
    }
    redo();
    undo(); // with room
    EXPECT_EQ(files(), "mytake.zubsnap");
}

TEST_F(Snapshots, NeverDeleteOthersFiles) {
    p->name = gensym((std::string(jwind_getuntitledprefix()) + "7").c_str());
    // The only one of the files in this test that the patcher has made for its own list. The files
    // that are exported next count as the user's, even the one that lies in the same folder.
    take("snapshot", "mine", 1);
    send("exportsnapshot", ("0 \"" + (folder / "theirs.zubsnap").string() + "\"").c_str());
    send("exportsnapshot", "0 theirs");
    send("importsnapshot", ("\"" + (folder / "theirs.zubsnap").string() + "\"").c_str());
    send("importsnapshot", ("\"" + (userfolder / "theirs.zubsnap").string() + "\"").c_str());
    // All three are called "mine", since an import takes the name from inside the file and not
    // that of the file.
    EXPECT_EQ(listed(), "mine:1* mine:1 mine:1");
    // A patcher may say that its snapshot lies anywhere.
    write("letter.txt", "precious");
    _dictionary* const snapshot = snapshotlist_at(jpatcher_get_snapshotlist(p), 1);
    // Makes the second entry claim a file that is no snapshot at all. Deleting the entry must
    // leave the file alone. The -1 stands for the file as a whole rather than an entry of a list
    // in it.
    snapshot_append_fileref(snapshot, ps_, "letter.txt"_sym, gensym(folder.c_str()), ps_, -1);
    send("deletesnapshot", "1");
    EXPECT_EQ(read("letter.txt"), "precious");
    EXPECT_EQ(files(), "mine.zubsnap theirs.zubsnap");
    // Closing a patcher that was never saved deletes the file of its own snapshot, as no patcher
    // would list it any more. The exported one stays.
    object_free(p); // which nobody has saved
    EXPECT_EQ(files(), "theirs.zubsnap");
    EXPECT_NE(read("theirs.zubsnap"), "(none)");
}

TEST_F(Snapshots, TakeThePatchersNewNameAlong) {
    take("snapshot", "", 1);
    by_hand([&] { send("addsnapshot", "1 more"); });
    // Saving changes the patcher's name from "song" to that of its file. The snapshots say which
    // patcher they come from, so both entries have to take the new name, while their own names
    // stay.
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    _snapshotlist* const list = jpatcher_get_snapshotlist(p);
    for (long i = 0; i < 2; ++i)
        EXPECT_EQ(snapshot_getorigin(snapshotlist_at(list, i)), p->name);
    undo(); // of what was done before
    EXPECT_EQ(listed(), "song:1*");

    // Its snapshots in files are still its own when it is opened again, and the current one is
    // back.
    take("addsnapshot", "infile", 30);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    auto* const again = (_jpatcher*)jpatcher_load("verse.zubpat", id(), 0, nullptr);
    ASSERT_NE(again, nullptr);
    jpatcher_loadbang(again);
    settle();
    EXPECT_EQ(listed(again), "song:1 infile:30*");
    EXPECT_EQ(((dial*)again->boxes->head->thing)->value, 30);
    EXPECT_EQ(object_attr_getlong(again, "snapshotvalid"_sym), 1);
    object_free(again);
    // Unlike with an unsaved patcher, closing leaves the file, as the saved patcher still lists
    // it.
    EXPECT_EQ(files(), "infile.zubsnap");
}

// What its file holds of them outlives a new name of the file, and the files that they lay in.
TEST_F(Snapshots, StayWhenThePatchersFileIsMoved) {
    take("snapshot", "", 1);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    take("addsnapshot", "infile", 30);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    const std::string before = listed();
    // A copy under another name: the snapshots in it come from "verse", and its patcher is now
    // called something else.
    fs::copy_file(folder / "verse.zubpat", folder / "renamed.zubpat");
    for (const char* name : {"renamed.zubpat", "verse.zubpat"}) {
        auto* const again = (_jpatcher*)jpatcher_load(name, id(), 0, nullptr);
        ASSERT_NE(again, nullptr);
        jpatcher_loadbang(again);
        settle();
        snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(again));
        EXPECT_EQ(listed(again), before) << name;
        EXPECT_EQ(((dial*)again->boxes->head->thing)->value, 30) << name;
        object_free(again);
        // The first round still has the file in the user's folder, the second doesn't. The
        // patcher's own file has to hold enough to bring 30 back without it.
        fs::remove(userfolder / "infile.zubsnap"); // as on another machine
    }
}

TEST_F(Snapshots, AreTakenWhenThePatcherIsSaved) {
    take("snapshot", "", 1);
    turn(knob, 2);
    settle();
    // Without "autosave" the save leaves the snapshot at 1, but the patcher's file also has the 2
    // that the dial was turned to. So it opens with 2, although the list says "song:1*".
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    EXPECT_EQ(listed(), "song:1*");
    for (int i = 0; i < 2; ++i) { // it comes back as it was saved
        auto* const again = (_jpatcher*)jpatcher_load("verse.zubpat", id(), 0, nullptr);
        ASSERT_NE(again, nullptr);
        jpatcher_loadbang(again);
        settle();
        EXPECT_EQ(listed(again), "song:1*");
        EXPECT_EQ(((dial*)again->boxes->head->thing)->value, 2);
        ASSERT_EQ(jpatcher_saveto(again, nullptr, "verse.zubpat", id(), 0), 0);
        object_free(again);
    }
    // No loadbang is sent for the patcher that is made from this text; its dial has to have the 2
    // all the same.
    const sysmem_handle text = sysmem_newhandle(0); // as for a template or a collective
    object_method(p, "savetohandle"_sym, text);
    auto* const made =
        (_jpatcher*)lowload_jpatcher_frombuffer(*text, (long)sysmem_handlesize(text));
    sysmem_freehandle(text);
    ASSERT_TRUE(made);
    settle();
    EXPECT_EQ(((dial*)made->boxes->head->thing)->value, 2);
    object_free(made);
    object_attr_setlong(p, "autosave"_sym, 1);
    // Writing the patcher out for a copy isn't a save, so "autosave" doesn't act on it. Only
    // jpatcher_saveto() replaces the current snapshot, which then has 2.
    saved(p); // for a copy
    EXPECT_EQ(listed(), "song:1*");
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    EXPECT_EQ(listed(), "song:2*");
    // What was done before can still be undone.
    by_hand([&] { send("addsnapshot", "1 more"); });
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    undo();
    EXPECT_EQ(listed(), "song:2*");
}

// Also without "Autosave Snapshot", when somebody takes the current one anew.
TEST_F(Snapshots, KeepWhatTheyHadOfPartsWhoseFileIsMissing) {
    // The song has a dial of its own and a part in a file of its own with another dial. Moving
    // that file away and opening the song again gives a patcher that lacks the part's parameter,
    // while its older snapshots still have a value for it.
    write("strip.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "obj-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "tone"}}}}]}})");
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "own", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "level"}}}},
        {"box": {"zubclass": "bpatcher", "id": "part", "name": "strip.zubpat"}}]}})");
    const auto open = [&] {
        auto* const x = (_jpatcher*)fileload("song.zubpat", id());
        settle();
        return x;
    };
    // Null while the part's file is missing. The tests on it come before each use of the dial,
    // also to show that the part is back.
    const auto tone = [](_jpatcher* x) {
        _jpatcher* const part =
            jpatcher_subpatcherfrombox_withindex(jpatcher_getboxfromid(x, "part"_sym), 0);
        return part ? (dial*)jpatcher_getboxfromid(part, "obj-1"_sym) : nullptr;
    };
    const auto save = [&](_jpatcher* x) {
        EXPECT_EQ(jpatcher_saveto(x, nullptr, "song.zubpat", id(), 0), 0);
        object_free(x);
    };
    _jpatcher* song = open();
    ASSERT_TRUE(tone(song));
    turn(tone(song), 7);
    settle();
    send(song, "snapshot");
    // Kept until the end of the test, where it serves as a state that holds nothing of plug-ins.
    Owned<_dictionary> payload(snapshotlist_payload(
        jpatcher_get_snapshotlist(song), snapshotlist_at(jpatcher_get_snapshotlist(song), 0)));
    _dictionary* const plugins = parse(R"({"part::v": {"boxpath": "part::v"},
        "gone::v": {"boxpath": "gone::v"}, "own": {"boxpath": "own"}})");
    save(song);
    // The current snapshot is taken anew while the part is missing, once by message and once by
    // saving. It can't see the dial "tone" then, so it has to carry over the 7 from the one it
    // replaces.
    for (const bool bysaving : {false, true}) {
        fs::rename(folder / "strip.zubpat", folder / "away.zubpat");
        song = open();
        object_attr_setlong(song, "autosave"_sym, bysaving);
        turn((dial*)jpatcher_getboxfromid(song, "own"_sym), 3);
        settle();
        if (!bysaving)
            send(song, "snapshot");
        save(song);
        posted(); // what is missing
        fs::rename(folder / "away.zubpat", folder / "strip.zubpat");
        song = open();
        ASSERT_TRUE(tone(song));
        EXPECT_EQ(tone(song)->value, 7) << bysaving;
        save(song);
    }
    // Nor does what was turned since then get lost, which only the song's own state tells.
    song = open();
    // With "autosave" off, the 9 doesn't get into the snapshot, which still has 7. It is only in
    // the state that is saved beside it.
    object_attr_setlong(song, "autosave"_sym, 0);
    ASSERT_TRUE(tone(song));
    turn(tone(song), 9);
    settle();
    save(song);
    for (const bool taken : {false, true}) {
        fs::rename(folder / "strip.zubpat", folder / "away.zubpat");
        // Opened and saved twice without the part, so the 9 has to be handed on from one file to
        // the next and not just kept once. The song's own dial shows that new values still get
        // through: it ends at 5.
        for (const int level : {4, 5}) {
            song = open();
            turn((dial*)jpatcher_getboxfromid(song, "own"_sym), level);
            settle();
            if (taken)
                send(song, "snapshot");
            save(song);
        }
        posted();
        fs::rename(folder / "away.zubpat", folder / "strip.zubpat");
        song = open();
        ASSERT_TRUE(tone(song));
        EXPECT_EQ(tone(song)->value, 9) << taken;
        EXPECT_EQ(((dial*)jpatcher_getboxfromid(song, "own"_sym))->value, 5) << taken;
        save(song);
    }
    // A snapshot that doesn't know the part leaves it as it was, and once its file is back, the
    // part is so in the open song, too.
    for (const bool restored : {false, true}) {
        SCOPED_TRACE(restored);
        fs::rename(folder / "strip.zubpat", folder / "away.zubpat");
        song = open();
        // Builds a snapshot that has only "level" and restores it while the part is missing. The
        // writer makes the dictionary, and the container around it goes into the list at the end,
        // so count - 1 is its index.
        if (restored) {
            const Owned<_dictionary> others(parse(R"({"valuedictionary": {"parameter_values":
                {"level": 2.0}, "real_values": {}}})"));
            _snapshotwriter* const writer =
                snapshotwriter_new("others"_sym, "song"_sym, "patcher", "Undefined", 1);
            snapshotwriter_addpayload(writer, others.get());
            _dictionary* snapshot = nullptr;
            snapshotwriter_buildtodictionary(writer, &snapshot);
            object_free(writer);
            snapshotlist_append(jpatcher_get_snapshotlist(song), new_container(snapshot), true);
            send(song, "restore",
                 std::to_string(snapshotlist_count(jpatcher_get_snapshotlist(song)) - 1).c_str());
            settle();
            save(song);
            song = open();
        }
        posted();
        fs::rename(folder / "away.zubpat", folder / "strip.zubpat");
        // Makes the box load its file again within the open song. The part then has to get the 9,
        // although the song was opened without it.
        const atom file = symbol_atom("strip.zubpat");
        object_method_typed(jpatcher_getboxfromid(song, "part"_sym), "replace"_sym, 1, (atom*)&file,
                            nullptr);
        settle();
        ASSERT_TRUE(tone(song));
        EXPECT_EQ(tone(song)->value, 9);
        save(song);
    }
    // The states of audio plug-ins, too, but not of those that were deleted.
    _dictionary* const before = dictionary_new();
    dictionary_appenddictionary(before, "childsnapshots"_sym, plugins);
    fs::remove(folder / "strip.zubpat");
    song = open();
    // Copies over only what can't be seen at the moment. "part" is there but its file isn't, so
    // "part::v" is kept. No box is called "gone", so its state is dropped, and "own" is present
    // and would speak for itself.
    jpatcher_keepmissing(song, payload.get(), before);
    EXPECT_EQ(json(dictionary_in(payload.get(), "childsnapshots"_sym)),
              R"({"part::v":{"boxpath":"part::v"}})");
    object_free(before);
    object_free(song);
    posted();
}

// A watchpoint stops it, and whoever looks around then may save, or delete others.
TEST_F(Snapshots, StayWhenThePatcherIsSavedWhileOneComesBack) {
    object_attr_setlong(p, "autosave"_sym, 1);
    take("addsnapshot", "0 soft", 10);
    take("addsnapshot", "1 loud", 100);
    take("addsnapshot", "2 last", 50);
    settle();
    // Runs in the midst of the restore of "loud", while "last" is still marked as current. If the
    // save took a snapshot now, "last" would get the half-restored state, so its 50 has to stay.
    // The deletion then moves "loud" from index 1 to 0, and the mark has to land on it there.
    knob->react = new std::function<void(double)>([&](double) {
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
        EXPECT_EQ(listed(), "soft:10 loud:100 last:50*");
        send("deletesnapshot", "0");
    });
    send("restore", "1");
    EXPECT_EQ(listed(), "loud:100* last:50");
    *knob->react = nullptr;
    settle();
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
    EXPECT_EQ(listed(), "loud:100* last:50");
    *knob->react = [&](double) { send("deletesnapshot", "1"); };
    // Now index 1 is "last", and the restore deletes the very snapshot it is bringing back. The
    // mark falls to "loud", whose own 100 must stay.
    send("restore", "1");
    EXPECT_EQ(listed(), "loud:100*");
}

TEST_F(Snapshots, StayWhenThePatcherIsSavedAndTheCurrentOneIsGone) {
    object_attr_setlong(p, "autosave"_sym, 1);
    take("addsnapshot", "0 chorus", 1);
    take("addsnapshot", "1 verse", 2);
    settle();
    by_hand([&] { send("deletesnapshot", "1"); });
    // After the deletion the mark is on "chorus", which nobody restored, so saving must not
    // overwrite its 1. The first save adds a snapshot with the patcher's name instead, and the
    // second finds that one current and replaces it.
    for (const char* value : {"3", "4"}) { // the second one replaces that of the first
        turn(knob, atof(value));
        settle();
        ASSERT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
        EXPECT_EQ(listed(), std::string("chorus:1 song:") + value + "*");
    }
}

// One that nobody asked for gives way to the next.
TEST_F(Snapshots, DontPileUpWhenThePatcherIsSavedAfterAnotherStateCame) {
    object_attr_setlong(p, "autosave"_sym, 1);
    take("addsnapshot", "0 verse", 1);
    settle();
    _dictionary* state = nullptr;
    // The state of the patcher as it is now, without an entry in the list. It belongs to the test,
    // which frees it at the end.
    ASSERT_EQ(snapshotlist_momentary_snapshot(jpatcher_get_snapshotlist(p), &state), 0);
    // Applying a state that is in no snapshot means that the current one no longer stands for the
    // patcher, so a save has to add one. What is checked is whether the one that an earlier save
    // added gives way to it.
    const auto save_as = [&](double value) {
        object_method(p, "applysnapshot"_sym, state);
        turn(knob, value);
        settle();
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "verse.zubpat", id(), 0), 0);
        return listed();
    };
    EXPECT_EQ(save_as(2), "verse:1 song:2*");
    EXPECT_EQ(save_as(3), "verse:1 song:3*");
    // Naming it makes it one that the user wants, so the next save leaves it and adds another. By
    // now the patcher is called "verse" after its file, and so is the new snapshot. When the
    // naming is undone, that entry may be replaced again.
    by_hand([&] { object_method(p, "setsnapshotname"_sym, 1L, "mine"_sym); });
    EXPECT_EQ(save_as(4), "verse:1 mine:3 verse:4*");
    undo(); // nobody wants it any more
    EXPECT_EQ(save_as(5), "verse:1 verse:5*");

    by_hand([&] { send("deletesnapshot", "1"); });
    EXPECT_EQ(save_as(6), "verse:1 verse:6*");
    undo(); // brings back what the last one stands for
    EXPECT_EQ(save_as(7), "verse:1 verse:7*");
    object_free(state);
}

TEST_F(Snapshots, LeaveAPatcherWithoutAFileAsItWasAfterACrash) {
    g_editorlogs_folder = id("logs");
    show(p);
    by_hand([&] { take("snapshot", "", 1); });
    turn(knob, 2);
    settle();
    // Writing the log isn't a save either: the snapshot keeps its 1 even with "autosave" on. The 2
    // has to be in the log in another way.
    object_attr_setlong(p, "autosave"_sym, 1);
    editorlog_writeall();
    EXPECT_EQ(listed(), "song:1*");
    _dictionary* const data = dictionary_new();
    object_method(p, "getzubworkspacedata"_sym, data);
    // The symbol stays after the dictionary is freed, as symbols do, so its name can still be used
    // below.
    symbol* log = ps_;
    dictionary_getsym(data, "logfilename"_sym, &log);
    object_free(data);
    _dictionary* const whole = editorlog_whole(log->name);
    // Reset before the first check that can leave the test, so a failure doesn't pass the folder
    // on to other tests.
    g_editorlogs_folder = 0;
    ASSERT_TRUE(whole);
    auto* const again = (_jpatcher*)jpatcher_load_fromdictionary("", 0, whole, 0, nullptr);
    object_free(whole);
    ASSERT_TRUE(again);
    jpatcher_loadbang(again);
    settle();
    EXPECT_EQ(((dial*)again->boxes->head->thing)->value, 2);
    object_free(again);
}

// --- One snapshot

TEST_F(Snapshots, AreReadUpToTheirVersion) {
    // The file type only has to be there, whatever it says, and so do type, version and a name
    // that is text. Versions up to 2 are read.
    const struct {
        const char* json;
        bool read;
    } cases[] = {
        {R"({"filetype": "x", "type": "patcher", "version": 0, "name": "a"})", true},
        {R"({"filetype": "Vx9Snapshot", "type": "patcher", "version": 2, "name": "a"})", true},
        {R"({"filetype": "Vx9Snapshot", "type": "patcher", "version": 3, "name": "a"})", false},
        {R"({"type": "patcher", "version": 2, "name": "a"})", false},
        {R"({"filetype": "x", "version": 2, "name": "a"})", false},
        {R"({"filetype": "x", "type": "patcher", "name": "a"})", false},
        {R"({"filetype": "x", "type": "patcher", "version": 2})", false},
        {R"({"filetype": "x", "type": "patcher", "version": 2, "name": 3})", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.json);
        _dictionary* const d = parse(c.json);
        _snapshotreader* const reader = snapshotreader_from_dictionary(d);
        EXPECT_EQ(reader != nullptr, c.read);
        if (reader)
            object_free(reader);
        object_free(d);
    }
    // A list fits when all of its snapshots do.
    symbol* types[] = {"patcher"_sym};
    // The 7 in the first list is no snapshot and is passed over, so the rest still fits. A list
    // without entries fits, too. The last argument says whether lists are wanted at all: with 0
    // none of them fits.
    const std::pair<const char*, long> lists[] = {
        {R"({"entries": [{"filetype": "x", "type": "patcher", "version": 2, "name": "a"}, 7]})", 1},
        {R"({"entries": [{"filetype": "x", "type": "synth", "version": 2, "name": "a"}]})", 0},
        {"{}", 1},
    };
    for (const auto& [list, fits] : lists) {
        _dictionary* const d = parse(
            (R"({"filetype": "x", "type": "list", "version": 2, "name": "a", "snapshotlist": )" +
             std::string(list) + "}")
                .c_str());
        _snapshotreader* const reader = snapshotreader_from_dictionary(d);
        EXPECT_EQ(snapshotreader_fitstype(reader, 1, types, 1), fits) << list;
        EXPECT_EQ(snapshotreader_fitstype(reader, 1, types, 0), 0);
        object_free(reader);
        object_free(d);
    }
}

// A snapshot may have its state in a file alone, where others lie, too.
TEST_F(Snapshots, AreReadFromTheirPlaceInAFile) {
    const auto entry = [](const char* name, int value) {
        return R"({"filetype": "x", "type": "patcher", "version": 2, "name": ")" +
               std::string(name) + R"(", "snapshot": {"is": )" + std::to_string(value) + "}}";
    };
    // Entry 1 of this list is a number, not a snapshot, and the file has a state of its own
    // besides. So position 0 gives 1, position 2 gives 2, -1 gives the file's own 7, and 1 and 3
    // give nothing.
    write("list.zubsnap", R"({"filetype": "x", "type": "list", "version": 2, "name": "all",
        "snapshot": {"is": 7}, "snapshotlist": {"entries": [)" +
                              entry("a", 1) + ", 5, " + entry("b", 2) + "]}}");
    write("one.zubsnap", entry("c", 3));
    // A file with a single snapshot gives it for position 0 as well as for -1. The last row names
    // a file that doesn't exist.
    const struct {
        const char* file;
        long position;
        const char *payload, *list;
    } cases[] = {
        {"list.zubsnap", 0, R"({"is":1})", "some"},  {"list.zubsnap", 2, R"({"is":2})", "some"},
        {"list.zubsnap", 1, "(none)", "some"},       {"list.zubsnap", 3, "(none)", "some"},
        {"list.zubsnap", -1, R"({"is":7})", "some"}, {"one.zubsnap", -1, R"({"is":3})", "(none)"},
        {"one.zubsnap", 0, R"({"is":3})", "(none)"}, {"two.zubsnap", 0, "(none)", "(none)"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.file) + " " + std::to_string(c.position));
        _dictionary* const d = parse(R"({"filetype": "x", "type": "patcher", "version": 2,
            "name": "mine", "origin": "song"})");
        snapshot_append_fileref(d, "mine"_sym, gensym(c.file), gensym(folder.c_str()), "song"_sym,
                                c.position);
        _snapshotreader* const reader = snapshotreader_from_dictionary(d);
        // Both start out as something other than null, so that a call that finds nothing has to
        // clear them itself.
        _dictionary *payload = d, *list = d;
        const long answer = snapshotreader_getpayload(reader, &payload);
        EXPECT_EQ(json(payload), c.payload);
        EXPECT_EQ(answer, payload ? 0 : -1);
        const long second = snapshotreader_getlist(reader, &list);
        EXPECT_EQ(second, list ? 0 : -1);
        EXPECT_EQ(list ? "some" : "(none)", std::string(c.list));
        // These two ask only about what is embedded in the snapshot, and here that is nothing: all
        // of it is in the file.
        EXPECT_EQ(snapshotreader_haspayload(reader) + snapshotreader_haslist(reader), 0);
        EXPECT_EQ(snapshotreader_getname(reader), "mine"_sym);
        EXPECT_EQ(snapshotreader_getorigin(reader), "song"_sym);
        EXPECT_EQ(snapshotreader_getfileid(reader), snapshot_getfileid(d));
        // Brings the state from the file into the dictionary itself, so that it no longer depends
        // on the file. When there is no state to find, nothing is added.
        snapshot_holdpayload(d);
        EXPECT_EQ(json(dictionary_in(d, "snapshot"_sym)), c.payload);
        for (_dictionary* const each : {payload, list, d})
            object_free(each);
        object_free(reader);
    }
}

// What has a value that a snapshot of the patcher doesn't hold.
TEST_F(Snapshots, SayWhichControlsTheyLeaveOut) {
    start_objects();
    load_shippedboxes();
    EXPECT_EQ(snapshotlist_leftout(p), "");
    new_box(p, R"({"patching_rect": [0, 0, 20, 20]})", "toggle");
    EXPECT_EQ(snapshotlist_leftout(p), "toggle");
    _jpatcher* const inner = new_subpatcher(p);
    // Buttons and comments have no value that could get lost, so they aren't named. The number box
    // isn't either, as its parameter is on and a snapshot holds it.
    for (const char* const classname : {"button", "toggle", "slider", "comment"})
        new_box(inner, "{}", classname);
    new_box(inner, R"({"parameter_enable": 1})", "number");
    // Looks into subpatchers, too, and names each class once, though there is a toggle in both
    // patchers. Asked about the inner one, it tells only what is in there.
    EXPECT_EQ(snapshotlist_leftout(p), "toggle, slider");
    EXPECT_EQ(snapshotlist_leftout(inner), "slider, toggle");
    EXPECT_EQ(snapshotlist_leftout(knob), "");
}

// What somebody who opens it sets by hand; but restoring one neither starts nor stops it.
TEST_F(Snapshots, KeepThePatternOfTheDrumMachine) {
    load_shippedboxes();
    // The path is relative, so the tests have to run from the folder that holds "examples".
    write("drums.zubpat", read_file("examples/Rhythm/Drum Machine.zubpat"));
    auto* const drums = (_jpatcher*)fileload("drums.zubpat", id());
    ASSERT_TRUE(drums);
    settle();
    // The values of all toggles and sliders in one text, including the toggle that starts the
    // machine. That one is what shows below whether a restore has started or stopped it.
    const auto values = [&] {
        std::string all;
        for (const linklistelem* e = jpatcher_boxlist(drums)->head; e; e = e->next) {
            const symbol* const name = object_classname(e->thing);
            long count = 0;
            atom* atoms = nullptr;
            if ((name == "toggle"_sym || name == "slider"_sym) &&
                !object_getvalueof(e->thing, &count, &atoms) && count)
                all += " " + std::to_string(atom_getlong(atoms));
            sysmem_freeptr(atoms);
        }
        return all;
    };
    const auto set_all = [&](long value) {
        for (const linklistelem* e = jpatcher_boxlist(drums)->head; e; e = e->next)
            if (object_attr_getlong(e->thing, "parameter_enable"_sym))
                object_method_long(e->thing, "int"_sym, value, nullptr);
        settle();
    };
    EXPECT_EQ(snapshotlist_leftout(drums), "");
    void* const start = jpatcher_getboxfromid(drums, "obj-4"_sym);
    object_method_long(start, "int"_sym, 1, nullptr);
    settle();
    const std::string before = values();
    void* const preset = jpatcher_getboxfromid(drums, "obj-93"_sym);
    object_method_long(preset, "store"_sym, 1, nullptr);
    // The snapshot is taken while the machine is stopped. set_all() then switches everything on,
    // the start toggle too. If the restore touched that toggle, it would go to 0 and the text
    // would differ from the one before.
    object_method_long(start, "int"_sym, 0, nullptr);
    send(drums, "snapshot");
    set_all(1);
    EXPECT_NE(values(), before);
    send(drums, "restore", "0");
    settle();
    EXPECT_EQ(values(), before);
    set_all(0);
    // The same with a slot of the preset, the other way round: it was stored while the machine
    // ran, everything is 0 now, and recalling it sets the pattern but not the toggle. Only
    // switching that on by hand makes the text equal again.
    object_method_long(preset, "int"_sym, 1, nullptr);
    settle();
    EXPECT_NE(values(), before); // a slot doesn't start it either
    object_method_long(start, "int"_sym, 1, nullptr);
    settle();
    EXPECT_EQ(values(), before);
    object_free(drums);
}

TEST_F(Snapshots, GetFreeFileNames) {
    _snapshotwriter* const writer =
        snapshotwriter_new("verse 3/4"_sym, ps_, "patcher", "Undefined", 0);
    std::string names;
    for (int i = 0; i < 4; ++i) {
        // Forgets the last file name, so that the writer has to look for a free one again. The
        // slash in the name becomes a hyphen, then the day is added, and after that a number that
        // counts up from 1.
        writer->filename = ps_;
        EXPECT_EQ(snapshotwriter_writefilesnapshot(writer), 0);
        names += std::string(writer->filename->name) + "\n";
    }
    object_free(writer);
    const time_t now = time(nullptr);
    char day[16];
    strftime(day, sizeof(day), "%Y%m%d", localtime(&now));
    const std::string dated = "verse 3-4_" + std::string(day);
    EXPECT_EQ(names, "verse 3-4.zubsnap\n" + dated + ".zubsnap\n" + dated + "_1.zubsnap\n" + dated +
                         "_2.zubsnap\n");
}

// The MD5 of place, origin and position, of which each byte counts as a character.
TEST_F(Snapshots, KnowTheirPlaceByAnId) {
    // The same file and origin give another id for each position, so entries of one list can be
    // told apart. The last case has a letter of two bytes in its path, both of which go into the
    // digest.
    const struct {
        const char *file, *origin;
        long position;
        const char* id;
    } cases[] = {
        {"/a/take.zubsnap", "song", -1, "6476303b829cbb00eb1bda3e09131765"},
        {"/a/take.zubsnap", "song", 0, "8e76846df84f637ca708baa261373be4"},
        {"/a/t\xc3\xa4ke.zubsnap", "", 3, "59f14799288fdcb0e7110e8fe652be5a"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(snapshot_createfileid(c.file, 0, gensym(c.origin), c.position)->name, c.id);
    _dictionary* const d = dictionary_new();
    // With or without a slash at the end it is the same folder, so the id is the same, and it
    // equals that of the second case above. The second reference replaces the first in the
    // dictionary.
    for (symbol* const place : {"/a"_sym, "/a/"_sym}) {
        snapshot_append_fileref(d, "my take"_sym, "take.zubsnap"_sym, place, "song"_sym, 0);
        EXPECT_EQ(json(d),
                  R"({"fileref":{"name":"my take","filename":"take.zubsnap",)"
                  R"("filepath":")" +
                      std::string(place->name) +
                      R"(","filepos":0,"snapshotfileid":"8e76846df84f637ca708baa261373be4"}})");
    }
    object_free(d);
}

TEST_F(Snapshots, ProposeNamesOfFilesToTheUser) {
    static std::string asked;
    const KeptDesktop desktop;
    // Writes down what the dialog is asked to show and then cancels, so nothing is saved. It can't
    // capture anything, hence the static text above.
    g_desktop.savefile = [](char* name, short*, uint32_t* type, const uint32_t* types, long count,
                            short, const char*, const char* prompt, const char* message,
                            long suffix) {
        asked += std::string(name) + " (" + (prompt ? prompt : "-") + ", " +
                 (message ? message : "-") + ") " + OSTypeString(*type);
        for (long i = 0; i < count; ++i)
            asked += std::string(",") + OSTypeString(types[i]);
        asked += " " + std::to_string(suffix) + "\n";
        return 1L; // Cancel
    };
    // The extension is added when it is missing and not doubled when it is there. ".hidden" counts
    // as a name and not as an extension, and characters that can't be in a file name become
    // hyphens.
    for (const char* const name : {"verse", "take.zubsnap", ".hidden", "a:b/c", ""}) {
        char filename[FILE_NAME_SIZE] = "";
        t_pathid path = 0;
        EXPECT_NE(snapshot_userpathtofilename(nullptr, gensym(name), filename, &path), 0);
    }
    char name[FILE_NAME_SIZE] = "other.txt"; // whoever asks next has its own words
    t_pathid path = 0;
    uint32_t type = TYPE_SNAPSHOT;
    // Asked without going through the snapshots. The title that they set for their dialog must not
    // stay for this one, so the last line of the result has none.
    saveasdialog_extended(name, &path, &type, nullptr, 0);
    EXPECT_EQ(asked, "verse.zubsnap (Save Snapshot..., ) zb@s,zb@s 1\n"
                     "take.zubsnap (Save Snapshot..., ) zb@s,zb@s 1\n"
                     ".hidden.zubsnap (Save Snapshot..., ) zb@s,zb@s 1\n"
                     "a-b-c.zubsnap (Save Snapshot..., ) zb@s,zb@s 1\n"
                     "snapshot.zubsnap (Save Snapshot..., ) zb@s,zb@s 1\n"
                     "other.txt (, ) ,TEXT 1\n");
}

// --- Whole results

// New ones have names of their own, which stay; all else is given back.
TEST_F(Snapshots, GiveBackWhatTheyTake) {
    use_up_names();
    take("snapshot", "", 3);
    take("addsnapshot", "0 verse", 4);
    _snapshotlist* const list = jpatcher_get_snapshotlist(p);
    const std::string file = "0 \"" + (folder / "out.zubsnap").string() + "\"";
    send("exportsnapshot", file.c_str());
    // Each of these can be repeated any number of times: it leaves the list with the same entries
    // or replaces a file that is already there. Whatever still grows from one call to the next is
    // something that wasn't given back.
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"restored", [&] { send("restore", "1"); }},
        {"exported", [&] { send("exportsnapshot", file.c_str()); }},
        {"not exported",
         [&] {
             // The message about the failure is collected, and would count as something kept if it
             // weren't fetched here.
             send("exportsnapshot", "0 \"/none/at all/x.zubsnap\"");
             posted();
         }},
        {"named", [&] { object_method(p, "proposename"_sym, 0L); }},
        {"kept for undo",
         [&] {
             // The caller owns this dictionary, also after it was handed back to the list, and has
             // to free it.
             _dictionary* const all = snapshotlist_getall(list);
             snapshotlist_setall(list, all);
             object_free(all);
         }},
        {"moved",
         [&] { snapshotlist_move(list, container_id(snapshotlist_container(list, 0)), 1); }},
        {"saved",
         [&] {
             _dictionary* const d = dictionary_new();
             jpatcher_snapshot_appendtodictionary(p, d);
             object_free(d);
         }},
        {"read",
         [&] {
             _snapshotreader* const reader = snapshotreader_from_filename("out.zubsnap", id());
             _dictionary* payload = nullptr;
             snapshotreader_getpayload(reader, &payload);
             snapshotreader_fitstype(reader, 0, nullptr, 1);
             object_free(payload);
             object_free(reader);
         }},
        {"written",
         [&] {
             _snapshotwriter* const writer = snapshotwriter_fromsnapshot(snapshotlist_at(list, 0));
             snapshotwriter_addfileref(writer, "one.zubsnap"_sym, gensym(folder.c_str()), 0);
             _dictionary* made = nullptr;
             snapshotwriter_buildtodictionary(writer, &made);
             object_free(made);
             object_free(writer);
         }},
        {"renamed",
         [&] {
             // There and back, so that the next repetition finds the parameter under "level"
             // again.
             jpatcher_snapshots_parameterrenamed(p, "level"_sym, "loud"_sym);
             jpatcher_snapshots_parameterrenamed(p, "loud"_sym, "level"_sym);
         }},
        {"that aren't kept",
         [&] {
             _dictionary* state = nullptr;
             set(knob, 7);
             snapshotlist_devalidate_snapshot(list);
             snapshotlist_momentary_snapshot(list, &state);
             object_free(state);
         }},
    };
    for (const auto& [what, call] : calls)
        EXPECT_FALSE(keeps_something(call, 20)) << what;
}

// Stories of a patcher with two parameters and their snapshots, each line with all that came of it:
// what the list holds, what is in files, the values, and what others are told.
//
//     send addsnapshot 0 verse      a message to the patcher; "hand" is the same in a window
//     call movesnapshot 0 1         what only code can send, and what it answers
//     set level 5, turn level 5     as others do, and as a person
//     synth                         adds a box that has snapshots of its own
//     save song.zubpat, open ...    also "log", as unsaved edits are kept
//     keep, apply                   the state as it is now, and back to it
//     choose all.zubsnap            in the next dialog; without a name: nothing
//     index                         there is one of the user's snapshots, which lists search
//     noticed                       it tells that files have changed
//
// "FOLDER" is a folder of the test, "USER" that of the user's snapshots.
class ToldSnapshots : public Snapshots {
protected:
    void SetUp() override {
        Snapshots::SetUp();
        s_test = this;
        // The stories don't use the patcher of the other tests; begin() makes a new one with two
        // dials for each of them.
        object_free(std::exchange(p, nullptr));
        // Puts the words from a given place on back into one text and fills in the real folders.
        // Empty words are left out. The verbs below copy this lambda, as they are still called
        // when SetUp() has long returned.
        const auto joined = [this](const ToldStory::Words& w, size_t from) {
            std::string all;
            for (size_t i = from; i < w.size(); ++i)
                all += w[i].empty() ? "" : (all.empty() ? "" : " ") + w[i];
            return replaced(replaced(all, "FOLDER", folder.string()), "USER", userfolder.string());
        };
        story.verbs = {
            {"send", [=, this](auto& w) { send(w[0].c_str(), joined(w, 1).c_str()); }},
            {"hand",
             [=, this](auto& w) { by_hand([&] { send(w[0].c_str(), joined(w, 1).c_str()); }); }},
            {"call", [this](auto& w) { call(p, w); }},
            {"callsynth", [this](auto& w) { call(synth, w); }},
            {"sendsynth",
             [=, this](auto& w) {
                 object_method_parse(synth, gensym(w[0].c_str()), joined(w, 1).c_str(), nullptr);
             }},
            {"set", [this](auto& w) { set(box_named(w[0]), atof(w[1].c_str())); }},
            {"turn",
             [this](auto& w) {
                 // The synth isn't a parameter, so the patcher doesn't notice when its value
                 // changes. It has to say so itself, as a plug-in would.
                 turn(box_named(w[0]), atof(w[1].c_str()));
                 if (box_named(w[0]) == synth)
                     object_method(synth, "devalidatesnapshot"_sym);
             }},
            {"attribute",
             [this](auto& w) { object_attr_setlong(p, gensym(w[0].c_str()), atol(w[1].c_str())); }},
            {"rename",
             [this](auto& w) {
                 object_attr_setsym(parameter(box_named(w[0])), "parameter_longname"_sym,
                                    gensym(w[1].c_str()));
             }},
            {"title", [this](auto& w) { p->name = gensym(w[0].c_str()); }},
            {"synth", [this](auto&) { add_synth(); }},
            {"undo", [this](auto&) { undo(); }},
            {"redo", [this](auto&) { redo(); }},
            {"save",
             [this](auto& w) {
                 story.say("answers " +
                           std::to_string(jpatcher_saveto(p, nullptr, w[0].c_str(), id(), 0)));
             }},
            {"log",
             [this](auto&) {
                 // The context tells those who write the patcher that this is for the log, which
                 // may give another result than a save. It has to be ended again, or the steps
                 // that follow would count as logging, too.
                 eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, p);
                 saved(p);
                 eventcontext_end();
             }},
            {"savesynth",
             [this](auto&) {
                 _dictionary* const d = dictionary_new();
                 snapshotlist_appendtodictionary(snapshotlist_of(synth), d);
                 story.say("holds " + plain(json(d)));
                 object_free(d);
             }},
            {"open",
             [this](auto& w) {
                 object_free(std::exchange(p, nullptr));
                 p = (_jpatcher*)jpatcher_load(w[0].c_str(), id(), 0, nullptr);
                 // Before the loadbang, so that what the returning snapshot sends out is heard and
                 // shows in the story.
                 listen();
                 jpatcher_loadbang(p);
             }},
            {"delete", [=, this](auto& w) { fs::remove(joined(w, 0)); }},
            {"copy", [=, this](auto& w) { fs::copy_file(joined({w[0]}, 0), joined({w[1]}, 0)); }},
            {"write", [=, this](auto& w) { std::ofstream(joined({w[0]}, 0)) << w[1]; }},
            {"search",
             [this](auto&) {
                 snapshotlist_forceupdatefilesnapshots(jpatcher_get_snapshotlist(p));
             }},
            {"keep",
             [this](auto&) {
                 // Only one state is kept at a time. The last one is freed in TearDown().
                 object_free(std::exchange(kept, nullptr));
                 snapshotlist_momentary_snapshot(jpatcher_get_snapshotlist(p), &kept);
                 story.say("holds " + plain(json(kept)));
             }},
            {"apply", [this](auto&) { object_method(p, "applysnapshot"_sym, kept); }},
            {"choose", [this](auto& w) { chosen = w[0]; }},
            {"index", [](auto&) { g_searchfiles = search_files; }},
            {"noticed",
             [this](auto&) {
                 object_notify(g_filelistener, "update"_sym, nullptr);
                 settle();
                 pass_time(1100); // others may follow: it waits
             }},
            {"value",
             [this](auto&) {
                 _snapshotlist* const list = jpatcher_get_snapshotlist(p);
                 long count = 0;
                 atom* atoms = nullptr;
                 // Gets the list's value as atoms, turns the dial to 77 and hands the value back,
                 // so the state that follows shows what it has brought back. Both the object in
                 // the atom and the atoms themselves belong to the caller.
                 snapshotlist_getvalueof(list, &count, &atoms);
                 story.say("answers " + std::to_string(count));
                 turn(box_named("level"), 77);
                 snapshotlist_setvalueof(list, count, atoms);
                 if (count)
                     object_free(atom_getobj(atoms));
                 sysmem_freeptr(atoms);
             }},
            {"usage", // the files that have to come along with the patcher
             [this](auto&) {
                 binbuf* const collector = binbuf_new();
                 snapshotlist_fileusage(jpatcher_get_snapshotlist(p), collector);
                 std::vector<atom> all = atoms_of(collector);
                 for (atom& each : all) // folders have other numbers in each run
                     if (each.type == ATYPE_LONG && each.value.as_long)
                         atom_setsym(&each, "folder"_sym);
                 story.say("answers " + describe(all));
                 object_free(collector);
             }},
            {"filetypes",
             [this](auto&) {
                 short count = 0;
                 uint32_t* types = nullptr;
                 char allocated = 0;
                 object_method(p, "filetype"_sym, &count, &types, &allocated);
                 story.say("answers " + std::to_string(count) + " " +
                           std::to_string(types[0] == TYPE_SNAPSHOT));
                 sysmem_freeptr(types);
             }},
        };
        // Stands in for the object that reports changes of files. It is registered, so that others
        // can attach to it, and the verb "noticed" lets it send its message.
        g_filelistener = dictionary_new();
        object_register("nobox"_sym, symbol_unique(), g_filelistener);
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.told = [this] {
            // Waits for what is still under way, so that each message is told with the step that
            // caused it. The counts are emptied by the same exchange, and they come in
            // alphabetical order, whatever order they arrived in.
            settle();
            std::string lines;
            for (const auto& [what, times] : std::exchange(heard, {}))
                lines += "told " + what +
                         (times > 1 ? ", " + std::to_string(times) + " times" : "") + "\n";
            for (const std::string& each : lines_of(posted()))
                lines += "posted " + plain(each) + "\n";
            return lines;
        };
        g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                               const char*, const char*) { return s_test->choose(name, path); };
        // Also writes down the name and the title that the dialog starts with, as they are part of
        // what a user sees.
        g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                                const char* prompt, const char*, const char*, long) {
            s_test->story.say("proposes " + std::string(name) + (prompt ? ": " : "") +
                              (prompt ? prompt : ""));
            return s_test->choose(name, path);
        };
    }
    void TearDown() override {
        object_free(kept);
        // The listener lets go before the patchers are freed by the base class. s_test is cleared
        // last, as the hooks for dialogs and search go through it.
        listener.reset();
        Snapshots::TearDown();
        g_searchfiles = nullptr;
        object_free((object*)std::exchange(g_filelistener, nullptr));
        s_test = nullptr;
    }

    ToldStory story;

private:
    long choose(char* name, short* path) {
        // Without a name from the story the user cancels, which is 1. The choice stays for later
        // dialogs until the story names another one.
        if (chosen.empty())
            return 1;
        strcpy(name, chosen.c_str());
        *path = id();
        return 0;
    }
    // Each file with all the texts that the query asks for, as an index knows it.
    static long search_files(_dictionary* result, _dictionary* query) {
        long count = 0;
        // Each pattern is text between percent signs in which quotes are doubled: %""origin""%
        // looks for "origin" with its quotes. A file counts only when it has all of them.
        atom* patterns = nullptr;
        dictionary_getatoms(query, "_meta"_sym, &count, &patterns);
        std::vector<atom> found;
        std::vector<fs::path> files(fs::directory_iterator(s_test->userfolder), {});
        std::sort(files.begin(), files.end());
        for (const fs::path& file : files) {
            const std::string text = read_file(file);
            if (!std::all_of(patterns, patterns + count, [&](const atom& each) {
                    const std::string pattern = each.value.as_sym->name; // "%...%"
                    return text.find(replaced(pattern.substr(1, pattern.size() - 2), "\"\"",
                                              "\"")) != text.npos;
                }))
                continue;
            _dictionary* const meta = dictionary_fromjson(text.c_str());
            // Adds the id that a list uses to recognise its files. It is made of folder, name,
            // origin and position, so it is computed here just as the snapshots themselves do it:
            // -1 for the file, the index for an entry.
            const auto mark = [&](_dictionary* snapshot, long position) {
                char name[FILE_NAME_SIZE];
                t_pathid folder = 0;
                path_frompathname(file.c_str(), &folder, name);
                dictionary_appendsym(
                    snapshot, "snapshotfileid"_sym,
                    snapshot_createfileid(name, folder, snapshot_getorigin(snapshot), position));
            };
            mark(meta, -1);
            if (_dictionary* const list = dictionary_in(meta, "snapshotlist"_sym)) {
                std::vector<atom> entries;
                for (_dictionary* const each : dictionaries_in(list, "entries"_sym)) {
                    mark(each, (long)entries.size());
                    // Copied, because the originals go with the "snapshotlist" that is deleted
                    // below. The index gives the entries as plain atoms in its place, not within a
                    // dictionary as the file does.
                    atom_setobj(&entries.emplace_back(), dictionary_clone(each));
                }
                dictionary_deleteentry(meta, "snapshotlist"_sym);
                dictionary_appendatoms(meta, "snapshotlist"_sym, (long)entries.size(),
                                       entries.data());
            }
            _dictionary* const row = dictionary_new();
            dictionary_appendsym(row, "_status"_sym, ps_);
            dictionary_appendsym(row, "_filename"_sym, gensym(file.filename().c_str()));
            dictionary_appendsym(row, "_path"_sym, gensym(file.parent_path().c_str()));
            dictionary_appendstring(row, "_meta"_sym, json(meta).c_str());
            // The rows are objects in atoms that go into the result, so they aren't freed here.
            // The meta data is in the row as text, which is why that dictionary can go.
            atom_setobj(&found.emplace_back(), row);
            object_free(meta);
        }
        dictionary_appendatoms(result, "results"_sym, (long)found.size(), found.data());
        return 0;
    }

    // Frees the patcher before the folders are emptied, since closing it may still delete files of
    // its own. The synth was a box in it, so that pointer is only cleared.
    void begin() {
        if (p)
            object_free(std::exchange(p, nullptr));
        synth = nullptr;
        g_searchfiles = nullptr;
        chosen.clear();
        for (const fs::path& each : {userfolder, folder})
            for (const auto& file : fs::directory_iterator(each))
                fs::remove_all(file);
        p = new_patcher();
        p->name = "song"_sym;
        for (const char* const name : {"level", "tone colour"})
            new_dial(p, {.name = name});
        listen();
        settle();
    }
    void listen() {
        listener = std::make_unique<Listener>([this](symbol* message, void* sender, void* data) {
            std::string what = message->name;
            // A change of an attribute is told by the name of the attribute, which says more than
            // the message that is the same for all. What doesn't come from the patcher is marked
            // as the synth's.
            if (message == "attr_modified"_sym && data)
                what = ((symbol*)object_method(data, "getname"_sym))->name;
            ++heard[(sender == p ? "" : "synth ") + what];
        });
        listener->attach(p);
    }
    dial* box_named(const std::string& name) const {
        // Asked for separately, as the synth has no parameter whose name could be compared. An
        // unknown name throws, so a slip in a story doesn't go unnoticed.
        if (name == "synth")
            return synth;
        for (_jbox* box = jpatcher_get_firstobject(p); box; box = jbox_get_nextobject(box))
            if (box != (_jbox*)synth && DialTest::name(box) == name)
                return (dial*)box;
        throw std::runtime_error("no parameter " + name);
    }

    // As audio plug-ins are. Its state is its value.
    void add_synth() {
        const messagerow rows[] = {
            {"cansnapshot", (method) + [](dial*) { return 1L; }},
            {"snapshotname", (method) + [](dial*) { return "bass"_sym; }},
            {"getsearchdata", (method) + [](dial*, symbol**, symbol** origin, symbol**,
                                            symbol**) { *origin = "synth"_sym; }},
            {"createsnapshotpayload",
             (method) +
                 [](dial* x, symbol** type, symbol** kind, symbol** origin, _dictionary** payload) {
                     *type = "plugin"_sym;
                     *kind = "voice"_sym;
                     *origin = "synth"_sym;
                     *payload = dictionary_new();
                     dictionary_appendfloat(*payload, "pitch"_sym, x->value);
                 }},
            {"applysnapshotpayload", (method) +
                                         [](dial* x, _dictionary* payload) {
                                             // If the payload had no "pitch", the value would show
                                             // as -1 in the story. The count of arrivals goes up
                                             // with each restore, also when the value stays the
                                             // same.
                                             double pitch = -1;
                                             dictionary_getfloat(payload, "pitch"_sym, &pitch);
                                             x->value = pitch;
                                             ++x->arrived;
                                         }},
        };
        synth = plain_dial(p, R"({"varname": "synth"})");
        // The box gets its methods before the list is set up, so that it can answer whatever the
        // list asks of it.
        object_addmessages(synth, rows);
        symbol* types[] = {"plugin"_sym, "list"_sym};
        snapshotlist_setup(synth, nullptr, nullptr, 2, types, nullptr, 0);
        listener->attach(synth);
    }

    void call(void* x, const ToldStory::Words& w) {
        symbol* const message = gensym(w[0].c_str());
        const long first = atol(w[1].c_str()), second = atol(w[2].c_str());
        // The messages differ in what they return, so each kind needs its own cast: a file name by
        // pointer, a symbol, a number, or nothing. An empty word for an index counts as 0.
        if (message == "getfileinfo"_sym) {
            char name[FILE_NAME_SIZE] = "";
            t_pathid path = 0;
            const long code = (long)object_method(x, message, first, name, &path);
            story.say("answers " + std::to_string(code) + " " + name);
        } else if (message == "getsnapshotname"_sym || message == "proposename"_sym) {
            story.say("answers " + std::string(((symbol*)object_method(x, message, first))->name));
        } else if (w[0].starts_with("get") || message == "restoreenabled"_sym) {
            story.say("answers " + std::to_string((long)object_method(x, message, first, second)));
        } else { // these answer nothing
            object_method(x, message, first, second);
        }
    }

    // What is the same on each machine and day.
    std::string plain(std::string text) {
        // Files can get the day in their names, and folders and ids differ as well. The user's
        // folder lies beneath HOME and so has to be replaced before it, or "USER" would never
        // appear.
        const time_t now = time(nullptr);
        char day[16];
        strftime(day, sizeof day, "%Y%m%d", localtime(&now));
        for (const auto& [old, readable] : {std::pair(userfolder.string(), "USER"),
                                            {folder.string(), "FOLDER"},
                                            {std::string(getenv("HOME")), "HOME"},
                                            {std::string(day), "DAY"}})
            text = replaced(text, old, readable);
        static const std::regex digest("[0-9a-f]{32}");
        for (std::smatch found; std::regex_search(text, found, digest);) {
            // A copy, as the match points into the text that is about to be replaced. Ids are
            // numbered in the order in which they first appear, and the numbers are remembered, so
            // the same id reads the same in all later steps.
            const std::string id = found.str();
            const auto known = digests.try_emplace(id, digests.size() + 1).first;
            text = replaced(text, id, "id " + std::to_string(known->second));
        }
        return readable(replaced(text, "\n", " "));
    }

    static std::string without(_dictionary* d, symbol* key) {
        if (!d)
            return "none";
        // The entry is removed from a copy, as the dictionary is the one that the list goes on
        // using.
        _dictionary* const copy = dictionary_clone(d);
        dictionary_deleteentry(copy, key);
        const std::string text = json(copy);
        object_free(copy);
        return text;
    }
    void add_list(ToldStory::State& all, const std::string& of, void* client) {
        const _snapshotlist* const list = snapshotlist_of(client);
        all[of + "list"] = "current " + std::to_string(list->current) +
                           (object_attr_getlong(client, "snapshotvalid"_sym) ? "" : ", changed") +
                           (list->momentaryvalid ? ", state known" : "") +
                           (list->autosave ? ", saves by itself" : "");
        // Shown without its "ID", which isn't the same in each run and would make the stored story
        // differ.
        for (long i = 0; i < snapshotlist_count(list); ++i)
            all[of + std::to_string(i)] = plain(without(snapshotlist_container(list, i), "ID"_sym));
    }
    ToldStory::State state() {
        ToldStory::State all;
        for (_jbox* box = jpatcher_get_firstobject(p); box; box = jbox_get_nextobject(box)) {
            const auto* const x = (dial*)box;
            const std::string name = x == synth ? "synth" : DialTest::name(box);
            all[name] =
                std::to_string((long)x->value) + ", " + std::to_string(x->arrived) + " arrived";
        }
        add_list(all, "", p);
        if (synth)
            add_list(all, "synth ", synth);
        // Both folders are listed in full, so files that appear or vanish show in the story even
        // when no step mentions them.
        for (const fs::path& each : {userfolder, folder})
            for (const auto& file : fs::directory_iterator(each))
                all["file " + plain(file.path())] = contents(file.path());
        return all;
    }
    // Of a patcher only its snapshots.
    std::string contents(const fs::path& file) {
        const std::string text = read_file(file);
        _dictionary* const d = dictionary_fromjson(text.c_str());
        // What isn't a dictionary is shown as it is, such as a text that a story has written
        // itself.
        if (!d)
            return plain(text);
        _dictionary* const patcher = dictionary_in(d, "patcher"_sym);
        std::string shown = json(patcher ? dictionary_in(patcher, "snapshot"_sym) : d);
        if (long saves = 0; patcher && !dictionary_getlong(patcher, "autosave"_sym, &saves))
            shown = "autosave " + std::to_string(saves) + ", " + shown;
        object_free(d);
        return plain(shown);
    }

    // The dialogs and the search are plain functions without a way to hand them the test, so they
    // find it here. It is set in SetUp() and only valid until TearDown() ends.
    static inline ToldSnapshots* s_test = nullptr;
    // A member, so it is made before SetUp() puts hooks of its own into g_desktop and goes only
    // after TearDown().
    const KeptDesktop desktop;
    dial* synth = nullptr;
    _dictionary* kept = nullptr;
    std::string chosen;
    std::map<std::string, int> heard;
    // From an id to the number that stands for it. It isn't cleared between stories, so numbers go
    // on counting through the whole file.
    std::map<std::string, size_t> digests;
    std::unique_ptr<Listener> listener;
};

TEST_F(ToldSnapshots, AreAsStoredAfterEachStep) {
    story.tell("tests/patcher/snapshots/story.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
