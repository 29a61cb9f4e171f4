/*
 * Loses patchers with unsaved edits and checks what comes back. A test opens and edits a patcher,
 * has its log written and takes a record of what is open. The patcher often stays open in place of
 * the lost one, while another is restored from record and log. As restoring returns no patcher,
 * the tests list the documents before it and look for the one beside them. The later fixtures also
 * leave the list and lock of an ended program, for rescue_begin to find. Logs must be written
 * before the record is taken, and writing_finish has to come before looking at files that are
 * still being written.
 */
#include "app/settings/preferences.h"
#include "files/loading/openers.h"
#include "files/loading/startupfiles.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "packages/projects/records.h"
#include "parameters/parameters.h"
#include "parameters/record.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/recovery.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/workspace.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/patchertoolbars.h"
#include "platform/bundle.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>

// The folder where logs are written. The fixture below points it into the test's own folder,
// others to the one in the settings, and it goes back to 0 when a test ends.
extern short g_editorlogs_folder;

// A patcher file with a patcher inside, and logs of unsaved edits.
class PatcherWorkspace : public CordTest, public TestFolder {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        g_editorlogs_folder = id("logs");
        // The patcher in box "p" is part of this file, so it has no path of its own and can be
        // edited at once. Edits in it go into the same document as those of "a".
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "testbox", "id": "a", "patching_rect": [10, 10, 50, 20]}},
            {"box": {"zubclass": "newobj", "id": "p", "text": "p verse", "patcher":
                {"fileversion": 1, "boxes": [{"box": {"zubclass": "testbox", "id": "c",
                    "patching_rect": [20, 20, 50, 20]}}]}}}]}})");
        data = dictionary_new();
        // Has to be taken before a test opens anything, since whatever isn't in it is closed at
        // the end.
        others = documents();
    }
    void TearDown() override {
        object_free(data);
        // Looks at the open documents anew in each turn instead of walking through one list, so
        // that no pointer is used after its patcher was freed.
        while (_jpatcher* const x = opened_beside(others))
            object_free(x);
        g_editorlogs_folder = 0;
        CordTest::TearDown();
        writing_finish(); // logs go, too
    }

    // Patchers inside boxes are left out. A restored document counts once, however many patchers
    // it holds.
    static std::vector<_jpatcher*> documents() {
        std::vector<_jpatcher*> found;
        jpatcher_each([&](_jpatcher* x) {
            if (!x->box)
                found.push_back(x);
        });
        return found;
    }
    // The only one that isn't among the others.
    static _jpatcher* opened_beside(const std::vector<_jpatcher*>& others) {
        for (_jpatcher* x : documents())
            if (std::find(others.begin(), others.end(), x) == others.end())
                return x;
        return nullptr;
    }
    // The same, of those with a file or without one.
    static _jpatcher* opened_beside(const std::vector<_jpatcher*>& others, bool file) {
        for (_jpatcher* x : documents())
            if (std::find(others.begin(), others.end(), x) == others.end() &&
                (x->filename != ps_) == file)
                return x;
        return nullptr;
    }
    // Its box "p" shows another file.
    _jpatcher* open_tune() {
        write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "testbox", "id": "c", "patching_rect": [20, 20, 50, 20]}}]}})");
        write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "p", "text": "verse"}}]}})");
        auto* const x = (_jpatcher*)fileload("tune.zubpat", id());
        show(x);
        return x;
    }
    static _jpatcher* inside(_jpatcher* x) {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(x, "p"_sym));
    }
    // Tells whether a bpatcher "v" has found its file: the box is there even without it, but then
    // there is no patcher in it.
    static bool has_voice(_jpatcher* x) {
        _jbox* const box = jpatcher_getboxfromid(x, "v"_sym);
        return box && jpatcher_subpatcherfrombox_withindex(box, 0);
    }
    // The box must exist; tests that doubt it ask for it first.
    static double left(_jpatcher* x, const char* id) {
        return jpatcher_getboxfromid(x, gensym(id))->patching_rect.x;
    }
    // Goes through the controller and records a step, so the move can be undone, makes the patcher
    // dirty and gets into the log. Besides the left edge it sets the top to 0 and the size to 50
    // by 20, whatever they were before.
    static void move(_jpatcher* x, const char* id, double place) {
        const atom box = symbol_atom(id);
        const _rect rect{place, 0, 50, 20};
        jpatchercontroller_setboxrect(x->controller, SETBOXRECT_RECORD, &box, "patching_rect"_sym,
                                      &rect);
    }

    _dictionary* data = nullptr;
    std::vector<_jpatcher*> others; // of tests before
};

TEST_F(PatcherWorkspace, BringsUnsavedEditsBack) {
    auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
    show(crashed);
    move(crashed, "a", 100);
    move(inside(crashed), "c", 200);
    // The title of a window isn't the name of the file. The restored patcher still has to be
    // "song.zubpat".
    crashed->title = "My song"_sym;
    editorlog_writeall();
    ASSERT_NE(listing("logs"), "");
    object_method(crashed, "getzubworkspacedata"_sym, data);

    // The crashed patcher stays open and is in this list, so the one found below is new.
    const auto before = documents();
    object_method(crashed, "restorefromzubworkspace"_sym, data, 1L);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    EXPECT_EQ(x->filename, "song.zubpat"_sym);
    EXPECT_EQ(left(x, "a"), 100);
    EXPECT_EQ(left(inside(x), "c"), 200);
    EXPECT_TRUE(jpatcher_getdirty(x));
    // The edits come back as steps and not just as their result. One undo in each patcher leads to
    // the places in the file, 10 and 20, and a second one finds nothing, which it tells by -1.
    EXPECT_EQ(jpatchercontroller_undo(x->controller), 0);
    EXPECT_EQ(left(x, "a"), 10);
    EXPECT_EQ(jpatchercontroller_undo(inside(x)->controller), 0);
    EXPECT_EQ(jpatchercontroller_undo(inside(x)->controller), -1); // each edit came back once
    EXPECT_EQ(left(inside(x), "c"), 20);
    // The restored edits are unsaved: the file still has the old place.
    EXPECT_NE(read("song.zubpat").find("[10, 10, 50, 20]"), std::string::npos);

    writing_finish();
    // With 0 the edits are given up instead of brought back, and their log goes with them.
    object_method(crashed, "restorefromzubworkspace"_sym, data, 0L);
    EXPECT_EQ(listing("logs"), "");
}

// What is mapped and what snapshots store is what one sees.
TEST_F(PatcherWorkspace, BringsValuesBackForTheirParameters) {
    load_shippedboxes();
    write("keys.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "toggle", "id": "t", "parameter_enable": 1}}]}})");
    // The value that the parameter of the toggle holds, or -1 if the box has none. The test asks
    // the parameter and not the box, because that is what mappings and snapshots use.
    const auto value = [](_jpatcher* x) {
        const param_object* const p =
            object_parameter_getparameter(jpatcher_getboxfromid(x, "t"_sym));
        return p ? p->liveval : -1;
    };
    auto* const first = (_jpatcher*)fileload("keys.zubpat", id());
    // Saves the file once through the program, so that the patcher that gets lost was opened from
    // one that jpatcher_saveto wrote and not from the short text above.
    ASSERT_EQ(jpatcher_saveto(first, nullptr, "keys.zubpat", id(), 0), 0);
    object_free(first);
    auto* const crashed = (_jpatcher*)fileload("keys.zubpat", id());
    show(crashed);
    editorlog_writeall();
    EXPECT_EQ(value(crashed), 0);
    // The log has been written before this, with the value 0. The change to 1 comes by a message
    // and is no step of editing, so the second writing has to notice it by itself.
    object_method(jpatcher_getboxfromid(crashed, "t"_sym), "int"_sym, 1L);
    EXPECT_EQ(value(crashed), 1);
    editorlog_writeall();
    jpatcher_getzubworkspacedata(crashed, data);

    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    EXPECT_EQ(value(x), 1);
}

// On a stage, it has to go on without a hand: where the switch and the clock were made, and where
// only the switch was touched.
TEST_F(PatcherWorkspace, PlaysWhatItsControlsShow) {
    itm_initclass();
    load_shippedboxes();
    const char* const clock = R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "toggle", "id": "t"}},
        {"box": {"zubclass": "newobj", "id": "m", "text": "metro 200"}}],
        "lines": [{"patchline": {"source": ["t", 0], "destination": ["m", 0]}}]}})";
    write("empty.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("clock.zubpat", clock);
    write("within.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "p part", "patcher": {"boxes": []}}}]}})");
    write("around.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "clock"}}]}})");
    // Makes a box as an editor would and returns its id, which the controller chooses. The record
    // is freed on return; the id is what stays good when the box is looked for in the restored
    // patcher.
    const auto make = [](_jpatcher* x, const char* json) {
        const Owned<_dictionary> record(parse(json));
        atom box;
        atom_setobj(&box, record.get());
        jpatchercontroller_newobjects(x->controller, 0, 1, &box);
        return x->lastnewbox->id;
    };
    // Tells whether the file is kept, whether the switch and the clock are made by hand, and
    // whether they lie in box "p". In around.zubpat that box shows clock.zubpat, so the part has a
    // file of its own.
    const struct {
        const char* file;
        bool saved, made, inside;
    } cases[] = {
        {"empty.zubpat", false, true, false}, {"empty.zubpat", true, true, false},
        {"clock.zubpat", true, false, false}, {"within.zubpat", false, true, true},
        {"within.zubpat", true, true, true},  {"around.zubpat", true, false, true},
        {"around.zubpat", true, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file + std::string(c.saved ? "" : ", never saved"));
        auto* const crashed = (_jpatcher*)fileload(c.file, id());
        // Takes the file away from the patcher and then marks it as saved, so that it begins as an
        // untitled one without edits.
        if (!c.saved) {
            object_method(crashed, "filename"_sym, "", 0L, 0L);
            jpatcher_marksaved(crashed);
        }
        show(crashed);
        _jpatcher* const part = c.inside ? inside(crashed) : crashed;
        // A part with its own file has to be allowed to change and needs a window before it can be
        // edited. The patcher inside within.zubpat has no path and goes without.
        if (part->path && c.inside) {
            object_method(part, "allowmod"_sym);
            show(part);
        }
        editorlog_writeall();
        symbol *toggle = "t"_sym, *metro = "m"_sym;
        if (c.made) {
            // The log is written after each step, so the switch, the clock with its cord and the
            // later click come in separate pieces that have to fit together again.
            toggle = make(part, R"({"box": {"zubclass": "toggle"}})");
            editorlog_writeall();
            metro = make(part, R"({"box": {"zubclass": "newobj", "text": "metro 200"}})");
            jpatchercontroller_connectobjects(part->controller, jpatcher_getboxfromid(part, toggle),
                                              0, jpatcher_getboxfromid(part, metro), 0, nullptr);
            editorlog_writeall();
        }
        // A clock names the time of its next beat in what it appends only while it is running. The
        // checks before and after the click make sure of that, so the same question can be put to
        // the restored one.
        const auto runs = [=](_jpatcher* x) {
            const Owned<_dictionary> progress(new_record());
            object_method(jbox_get_object(jpatcher_getboxfromid(x, metro)), "appendprogress"_sym,
                          progress.get());
            return dictionary_hasentry(progress.get(), "nexttime"_sym) != 0;
        };
        EXPECT_FALSE(runs(part));
        object_method(jpatcher_getboxfromid(part, toggle), "int"_sym, 1L);
        EXPECT_TRUE(runs(part));
        editorlog_writeall();
        // The dictionary is used for several rounds, and entries of the last one would otherwise
        // mix with the new record.
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);

        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        // Nobody has touched the restored switch: bringing its value back has to start the clock
        // behind it as well.
        EXPECT_TRUE(runs(c.inside ? inside(x) : x));
        object_free(x);
        object_free(crashed);
    }
    posted();
}

// In a mixer, "volume" and what it moves are touched, as is "gain", which a "loadmess" sets first;
// "pan" isn't, nor the switch of the clock, which a "loadmess" starts.
TEST_F(PatcherWorkspace, PlaysEachControlOnce) {
    itm_initclass();
    load_shippedboxes();
    // Methods of a class are plain functions and can't capture anything, so what they hear has to
    // be kept in a static map.
    static std::map<std::string, std::string> s_heard;
    // A class stays registered once it is there, so a second run in the same program must not
    // register it again.
    if (!class_findbyname("box"_sym, "hearsvalue"_sym)) {
        struct hears {
            object ob;
            symbol* name;
        };
        const auto make = +[](symbol*, long count, atom* atoms) {
            auto* const x = (hears*)object_alloc(class_findbyname("box"_sym, "hearsvalue"_sym));
            x->name = count ? atom_getsym(atoms) : ps_;
            return x;
        };
        // Adds each value behind the former ones. " 64 90" therefore tells the order and the
        // number of the messages and not just the last of them.
        const auto hear =
            +[](hears* x, long value) { s_heard[x->name->name] += " " + std::to_string(value); };
        zubclass* const c =
            class_new("hearsvalue", (method)make, nullptr, sizeof(hears), nullptr, ATYPE_GIMME, 0);
        class_addmethod(c, (method)hear, "int", ATYPE_LONG, 0);
        class_register("box"_sym, c);
    }
    // The same boxes serve as a document, as a patcher within one and as a file that a box shows,
    // since the values have to find their way into all three.
    const std::string contents = R"("boxes": [
        {"box": {"zubclass": "slider", "id": "volume", "value": 10}},
        {"box": {"zubclass": "number", "id": "shown"}},
        {"box": {"zubclass": "slider", "id": "gain", "value": 5}},
        {"box": {"zubclass": "slider", "id": "pan", "value": 20}},
        {"box": {"zubclass": "toggle", "id": "switch", "value": 0}},
        {"box": {"zubclass": "newobj", "id": "clock", "text": "metro 200"}},
        {"box": {"zubclass": "newobj", "id": "on", "text": "loadmess 1"}},
        {"box": {"zubclass": "newobj", "id": "first", "text": "loadmess 64"}},
        {"box": {"zubclass": "newobj", "id": "h1", "text": "hearsvalue shown"}},
        {"box": {"zubclass": "newobj", "id": "h2", "text": "hearsvalue gain"}},
        {"box": {"zubclass": "newobj", "id": "h3", "text": "hearsvalue pan"}}],
        "lines": [{"patchline": {"source": ["volume", 0], "destination": ["shown", 0]}},
        {"patchline": {"source": ["shown", 0], "destination": ["h1", 0]}},
        {"patchline": {"source": ["first", 0], "destination": ["gain", 0]}},
        {"patchline": {"source": ["gain", 0], "destination": ["h2", 0]}},
        {"patchline": {"source": ["pan", 0], "destination": ["h3", 0]}},
        {"patchline": {"source": ["switch", 0], "destination": ["clock", 0]}},
        {"patchline": {"source": ["on", 0], "destination": ["clock", 0]}}])";
    write("mixer.zubpat", R"({"patcher": {"fileversion": 1, )" + contents + "}}");
    write("within.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "p part", "patcher": {)" +
                               contents + "}}}]}}");
    write("around.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "mixer"}}]}})");
    const struct {
        const char* file;
        bool whole; // its log holds all of it
        bool moved; // another edit, of the document
    } cases[] = {
        {"mixer.zubpat", false, false},  {"mixer.zubpat", true, false},
        {"within.zubpat", false, false}, {"within.zubpat", true, true},
        {"around.zubpat", false, false}, {"around.zubpat", false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file + std::string(c.whole ? ", whole" : "") + (c.moved ? ", moved" : ""));
        auto* const crashed = (_jpatcher*)fileload(c.file, id());
        const bool inner = *c.file != 'm';
        _jpatcher* const part = inner ? inside(crashed) : crashed;
        show(crashed);
        if (part->path && inner) {
            object_method(part, "allowmod"_sym);
            show(part);
        }
        editorlog_writeall();
        const auto set = [part](const char* name, long value) {
            // Sends the message that a click would lead to. The box plays it on through its cords,
            // but the patcher isn't edited by that.
            object_method(jpatcher_getboxfromid(part, gensym(name)), "int"_sym, value);
        };
        set("volume", 100);
        set("gain", c.whole ? 30 : 90);
        // Has the log written with the whole patcher while "gain" is 30. The 90 that follows comes
        // after this copy, and the 30 must not be heard when both are read.
        if (c.whole)
            editorlog_contentschanged((jpatchercontroller*)crashed->controller, nullptr);
        editorlog_writeall();
        set("gain", 90);
        if (c.moved)
            move(crashed, "p", 70);
        editorlog_writeall();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);

        s_heard.clear();
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        // "gain" gets 64 from its "loadmess" and then the last value once. "shown" hears 100 and
        // not the 10 in the file before it, and "pan" sends just what it was saved with.
        EXPECT_EQ(s_heard, (std::map<std::string, std::string>{
                               {"gain", " 64 90"}, {"pan", " 20"}, {"shown", " 100"}}));
        const Owned<_dictionary> progress(new_record());
        object_method(jbox_get_object(jpatcher_getboxfromid(inner ? inside(x) : x, "clock"_sym)),
                      "appendprogress"_sym, progress.get());
        // The switch is saved as off and was left alone. If it were played along with the others,
        // its 0 would stop the clock that the "loadmess" has started.
        EXPECT_TRUE(dictionary_hasentry(progress.get(), "nexttime"_sym));
        object_free(x);
        object_free(crashed);
    }
    posted();
}

// Some got theirs as the patcher began, and others were set since, also back to what the file says.
// "source" is moved, and leads to "own" and "next" when it plays.
TEST_F(PatcherWorkspace, BringsTheValuesOfAllControlsBack) {
    load_shippedboxes();
    const std::string contents = R"("boxes": [
        {"box": {"zubclass": "toggle", "id": "first", "varname": "first", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "first",
                "parameter_type": 2, "parameter_mmax": 1, "parameter_initial_enable": 1,
                "parameter_initial": [1]}}}},
        {"box": {"zubclass": "toggle", "id": "second", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "second",
                "parameter_type": 2, "parameter_mmax": 1, "parameter_initial_enable": 1,
                "parameter_initial": [1]}}}},
        {"box": {"zubclass": "slider", "id": "follows", "style": "warm"}},
        {"box": {"zubclass": "slider", "id": "gain", "value": 5}},
        {"box": {"zubclass": "slider", "id": "chosen", "value": 5}},
        {"box": {"zubclass": "slider", "id": "back", "value": 5}},
        {"box": {"zubclass": "toggle", "id": "off", "value": 0}},
        {"box": {"zubclass": "slider", "id": "source", "value": 10}},
        {"box": {"zubclass": "slider", "id": "next"}},
        {"box": {"zubclass": "slider", "id": "own"}},
        {"box": {"zubclass": "newobj", "id": "begins", "text": "loadmess 64"}}],
        "lines": [{"patchline": {"source": ["first", 0], "destination": ["follows", 0]}},
        {"patchline": {"source": ["begins", 0], "destination": ["gain", 0]}},
        {"patchline": {"source": ["begins", 0], "destination": ["chosen", 0]}},
        {"patchline": {"source": ["begins", 0], "destination": ["back", 0]}},
        {"patchline": {"source": ["begins", 0], "destination": ["off", 0]}},
        {"patchline": {"source": ["source", 0], "destination": ["own", 0]}},
        {"patchline": {"source": ["own", 0], "destination": ["next", 0]}}])";
    write("controls.zubpat", R"({"patcher": {"fileversion": 1, )" + contents + "}}");
    write("within.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "p part", "patcher": {)" +
                               contents + "}}}]}}");
    write("shown.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "p", "embed": 1, "patcher": {)" +
                              contents + "}}}]}}");
    write("around.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "controls"}}]}})");
    write("copies.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "bpatcher", "id": "other", "name": "controls.zubpat"}},
        {"box": {"zubclass": "bpatcher", "id": "p", "name": "controls.zubpat"}}]}})");
    // One of the rounds writes another controls.zubpat and needs this text to put the first one
    // back for the next.
    const std::string played = read("controls.zubpat");
    // What is to be seen in the end. "first" has its initial 1 and passes it to "follows", and
    // "gain" its 64 from "loadmess". "back" and "off" were moved away from what the file says and
    // set to it again, so having the value of the file doesn't mean untouched. "own" and "next"
    // differ from the 10 that "source" would send them.
    const std::map<std::string, long> last = {
        {"first", 1}, {"second", 0}, {"follows", 1}, {"gain", 64}, {"chosen", 30},
        {"back", 5},  {"off", 0},    {"source", 10}, {"own", 55},  {"next", 7}};
    // Returns the patcher with the controls: that in box "p", be it an object or a bpatcher, or
    // the document itself if it has no such box.
    const auto part_of = [](_jpatcher* x) {
        _jbox* const box = jpatcher_getboxfromid(x, "p"_sym);
        return box ? (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box, 0) : x;
    };
    // Reads what the boxes show, by the names in the expected map, and gives -1 for one that shows
    // nothing. It sends no message, so looking at the values doesn't change them.
    const auto values = [&](_jpatcher* x) {
        std::map<std::string, long> all;
        for (const auto& [name, value] : last) {
            const std::vector<atom> now =
                shown_by((object*)jpatcher_getboxfromid(x, gensym(name.c_str())));
            all[name] = now.empty() ? -1 : atom_getlong(now.data());
        }
        return all;
    };
    for (const char* const file :
         {"controls.zubpat", "within.zubpat", "shown.zubpat", "around.zubpat", "copies.zubpat"})
        for (const char* const how : {"", "whole", "newer"}) {
            SCOPED_TRACE(std::string(file) + " " + how);
            const bool whole = *how == 'w'; // its log holds all of it
            auto* const crashed = (_jpatcher*)fileload(file, id());
            _jpatcher* const part = part_of(crashed);
            show(crashed);
            // Only copies.zubpat has a box "other". There the part isn't allowed to change and
            // isn't moved, so it is played but never edited.
            _jbox* const other = jpatcher_getboxfromid(crashed, "other"_sym); // played alone
            if (part->path && part != crashed && !other) {
                object_method(part, "allowmod"_sym);
                show(part);
            }
            editorlog_writeall();
            // The order counts: "own" sends its value on to "next", so "next" has to be set after
            // it to keep its 7.
            for (const char* const name : {"second", "chosen", "back", "off", "own", "next"})
                object_method(jpatcher_getboxfromid(part, gensym(name)), "int"_sym, last.at(name));
            if (whole)
                editorlog_contentschanged((jpatchercontroller*)part->controller, nullptr);
            editorlog_writeall();
            // Moving "source" is an edit that stands in the log beside the values. If its box
            // played its 10 while that edit is restored, 55 and 7 would be overwritten.
            if (!other)
                move(part, "source", 70);
            editorlog_writeall();
            EXPECT_EQ(values(part), last);
            dictionary_clear(data);
            jpatcher_getzubworkspacedata(crashed, data);

            const auto before = documents();
            if (other && *how == 'n') // it counts, as nobody has edited the part
                write("controls.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                    {"box": {"zubclass": "toggle", "id": "newer"}}]}})");
            jpatcher_restorefromzubworkspace(data, 1);
            _jpatcher* const x = opened_beside(before);
            ASSERT_TRUE(x);
            if (other && *how == 'n') {
                // A part that nobody has edited is read from its file again, so the newer one is
                // shown and the old values have no boxes to go to.
                EXPECT_TRUE(jpatcher_getboxfromid(part_of(x), "newer"_sym));
                write("controls.zubpat", played);
                object_free(x);
                object_free(crashed);
                continue;
            }
            EXPECT_EQ(values(part_of(x)), last);
            // Where the part could be edited, the move has come back as well. In copies.zubpat the
            // place is still that of the crashed one.
            EXPECT_EQ(left(part_of(x), "source"), other ? left(part, "source") : 70);
            // Bringing values back into a part that was only played must make neither the document
            // nor the part look edited.
            EXPECT_FALSE(other && (jpatcher_getdirty(x) || part_of(x)->editedabstraction));
            object_free(x);
            object_free(crashed);
        }
    posted();
}

// How loud it was is no edit, and may be anything else than what its file says.
TEST_F(PatcherWorkspace, BringsItsLoudnessBack) {
    for (const bool muted : {true, false}) {
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        // The first round is quiet and muted, the second plain 0 and not muted. Each has to win
        // over what the file says, so a level of 0 must not be taken for having none.
        object_attr_setfloat(crashed, "outputlevel"_sym, muted ? -20 : 0);
        object_attr_setchar(crashed, "outputmuted"_sym, muted);
        EXPECT_FALSE(jpatcher_getdirty(crashed));
        dictionary_clear(data);
        object_method(crashed, "getzubworkspacedata"_sym, data);
        // Replaces the file after the record was taken. If the level were read from it, -6.5 would
        // come back.
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "outputlevel": -6.5}})");
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        EXPECT_EQ(object_attr_getfloat(x, "outputlevel"_sym), muted ? -20 : 0);
        EXPECT_EQ(object_attr_getchar(x, "outputmuted"_sym), muted);
        EXPECT_FALSE(jpatcher_getdirty(x));
    }
}

// The log of one without a file begins after its first edits, and holds all of it.
TEST_F(PatcherWorkspace, UndoesTheFirstEditsOfAPatcherWithoutAFile) {
    auto* crashed = (_jpatcher*)fileload("song.zubpat", id());
    object_method(crashed, "filename"_sym, "", 0L, 0L); // as lessons do
    jpatcher_marksaved(crashed);
    show(crashed);
    // Three moves and one undo leave the box at 200, with 300 still to be redone.
    for (const double place : {100, 200, 300})
        move(crashed, "a", place);
    jpatchercontroller_undo(crashed->controller);
    // The first crash happens at 200: undo gives 100, and two redos lead over 200 to 300. The
    // second happens there: undo gives 200, and of the two redos the first leads back to 300 while
    // the other has nothing to do.
    const struct {
        double lost, undone, redone; // one step back, and two forth
    } cases[] = {{200, 100, 300}, {300, 200, 300}};
    for (const auto& c : cases) { // and once more after another crash
        SCOPED_TRACE(c.lost);
        editorlog_writeall();
        dictionary_clear(data);
        object_method(crashed, "getzubworkspacedata"_sym, data);
        const auto before = documents();
        object_method(crashed, "restorefromzubworkspace"_sym, data, 1L);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        EXPECT_EQ(left(x, "a"), c.lost);
        jpatchercontroller_undo(x->controller);
        EXPECT_EQ(left(x, "a"), c.undone);
        jpatchercontroller_redo(x->controller);
        jpatchercontroller_redo(x->controller);
        EXPECT_EQ(left(x, "a"), c.redone);
        EXPECT_TRUE(jpatcher_getdirty(x));
        // The restored patcher is the one that crashes next, so its log has to hold the steps that
        // it got from the former log, too.
        crashed = x;
        show(crashed);
    }
    // After two crashes there are still exactly three steps back to the 10 of the file. A fourth
    // undo returns -1, so none was restored twice.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(jpatchercontroller_undo(crashed->controller), 0);
    EXPECT_EQ(left(crashed, "a"), 10);
    EXPECT_EQ(jpatchercontroller_undo(crashed->controller), -1);
}

// As on a disk that was pulled out, and is or isn't there again when the program starts.
TEST_F(PatcherWorkspace, BringsEditsBackWhoseFileWasGone) {
    const std::string song = read("song.zubpat");
    for (const bool connected : {true, false}) {
        SCOPED_TRACE(connected);
        write("disk/song.zubpat", song);
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id("disk"));
        show(crashed);
        move(crashed, "a", 100);
        editorlog_writeall();
        // The time is put back below together with the same text, so the file that returns looks
        // like the one that was there before.
        const auto written = std::filesystem::last_write_time(folder / "disk/song.zubpat");
        std::filesystem::remove_all(folder / "disk");
        if (connected) {
            object_method(crashed, "getzubworkspacedata"_sym, data);
            write("disk/song.zubpat", song);
            std::filesystem::last_write_time(folder / "disk/song.zubpat", written);
        } else {
            // Writes the log while the file is gone. From then on it can't rely on the file, and
            // even the patcher in box "p", which nobody has edited, has to come back from the log.
            editorlog_writeall();
            dictionary_clear(data);
            object_method(crashed, "getzubworkspacedata"_sym, data);
        }
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x) << posted();
        // If the file is there again, the patcher belongs to it. If not, it comes back without a
        // file but keeps its name, so that one knows what to save.
        EXPECT_EQ(x->filename, connected ? "song.zubpat"_sym : ps_);
        EXPECT_EQ(x->name, "song"_sym);
        EXPECT_EQ(left(x, "a"), 100);
        EXPECT_EQ(left(inside(x), "c"), 20);
        EXPECT_TRUE(jpatcher_getdirty(x));
    }
    posted();
}

TEST_F(PatcherWorkspace, KeepsOnlyWhatIsNeeded) {
    _jpatcher* const untitled = new_patcher(R"({"boxes": [{"box": {"zubclass": "testbox",
        "id": "a", "patching_rect": [10, 10, 50, 20]}}]})");
    object_method(untitled, "setname"_sym, "Untitled3"_sym);
    // A patcher leaves no record while it has no window, nor when it has one but no file and no
    // edits. Once it has moved a box, it does, and its name "Untitled3" comes along.
    jpatcher_getzubworkspacedata(untitled, data); // nobody sees it
    EXPECT_EQ(::json(data), "{}");
    show(untitled);
    jpatcher_getzubworkspacedata(untitled, data); // nothing to lose
    EXPECT_EQ(::json(data), "{}");
    move(untitled, "a", 30);
    editorlog_writeall();
    jpatcher_getzubworkspacedata(untitled, data);
    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    EXPECT_EQ(x->name, "Untitled3"_sym);

    // There is neither a file nor a log for this record. One message names the path, and no empty
    // patcher is opened in its place.
    _dictionary* const lost = parse(R"({"filepath": "Nowhere:/gone.zubpat"})");
    const size_t count = documents().size();
    posted();
    jpatcher_restorefromzubworkspace(lost, 1);
    EXPECT_EQ(posted(), "crash recovery: patcher no longer exists at path [Nowhere:/gone.zubpat]");
    EXPECT_EQ(documents().size(), count);
    object_free(lost);
}

// Whoever removes a file from its project may go on editing it.
TEST_F(PatcherWorkspace, BringsBackWhatItsProjectNoLongerHolds) {
    project_init();
    write("album/album.zubproj", R"({"name": "album", "readonly": 0})");
    auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
    show(crashed);
    move(crashed, "a", 100);
    editorlog_writeall();
    jpatcher_getzubworkspacedata(crashed, data);
    symbol* path = nullptr;
    ASSERT_EQ(dictionary_getsym(data, "filepath"_sym, &path), 0);
    std::string project = path->name;
    // Exchanges the part behind the last slash, so that the path of the project is written in the
    // same style as that of the file: ".../song.zubpat" becomes ".../album/album.zubproj".
    project.replace(project.rfind('/'), std::string::npos, "/album/album.zubproj");
    // Names a project that doesn't list song.zubpat among its contents. The patcher can't be
    // opened through it and has to be opened by its own path.
    dictionary_appendsym(data, "projectfilepath"_sym, gensym(project.c_str()));

    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    EXPECT_EQ(x->filename, "song.zubpat"_sym);
    EXPECT_EQ(left(x, "a"), 100);
    EXPECT_TRUE(jpatcher_getdirty(x));
    project_free_open();
}

TEST_F(PatcherWorkspace, BringsBackMainPatchersOfProjectsInTheirPlace) {
    project_init();
    if (!path_getcache())
        path_buildcache();
    // Lets files that belong to a project be opened through it, as the program does. The former
    // function goes back at the end, as the pointer is shared with other tests.
    const auto none = std::exchange(g_open_inproject, project_open_ownfile);
    write("album/patchers/main.zubpat", read("song.zubpat"));
    write("album/album.zubproj", R"({"name": "album", "readonly": 0, "contents": {"patchers": {
        "main.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1}}}})");
    // One that was opened by itself comes back by itself.
    auto* const alone = (_jpatcher*)project_open_ownfile("main.zubpat", id("album/patchers"));
    ASSERT_TRUE(alone);
    show(alone);
    jpatcher_getzubworkspacedata(alone, data);
    EXPECT_TRUE(dictionary_hasentry(data, "filepath"_sym));
    EXPECT_FALSE(dictionary_hasentry(data, "projectfilepath"_sym));
    object_free(alone);
    project_free_open();

    for (const bool whole : {false, true}) { // the log holds steps, or all of the patcher
        SCOPED_TRACE(whole);
        auto* const crashed = (_jpatcher*)fileload("main.zubpat", id("album/patchers"));
        show(crashed);
        move(crashed, "a", 100);
        if (whole)
            editorlog_contentschanged((jpatchercontroller*)crashed->controller, nullptr);
        editorlog_writeall();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        // Adds the project to the record by hand, which makes it that of a main patcher that was
        // open inside its project.
        dictionary_appendsym(data, "projectfilepath"_sym,
                             gensym((folder / "album/album.zubproj").c_str()));

        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        for (int i = 0; i < 20; ++i) // the project opens its main patchers
            sched_dequeue();
        // The project opens "main.zubpat" because it is marked as "toplevel", and restoring opens
        // it, too. Both have to come to the same patcher, so there is one more document and not
        // two.
        EXPECT_EQ(documents().size(), before.size() + 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        EXPECT_EQ(left(x, "a"), 100);
        EXPECT_TRUE(jpatcher_get_snapshotlist(x));
        object_free(x);
        project_free_open();
    }
    g_open_inproject = none;
}

// Whatever the program has opened since, or hasn't yet.
TEST_F(PatcherWorkspace, FindsFilesWhereTheLostPatcherDid) {
    write("set/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "c", "patching_rect": [20, 20, 50, 20]}}]}})");
    const auto restored = [&] {
        // Puts the default folder elsewhere before anything is restored. The voice is then found
        // only if the folder comes from the record of the lost patcher.
        path_setdefault(id("elsewhere"), 0);
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        return opened_beside(before);
    };
    _jpatcher* const untitled = new_patcher(R"({"fileversion": 1})");
    untitled->path = id("set"); // as one that was made there
    path_setdefault(id("set"), 0);
    show(untitled);
    new_box(untitled, R"({"id": "v", "name": "voice.zubpat"})", "bpatcher");
    ASSERT_TRUE(has_voice(untitled));
    // An untitled patcher without edits leaves no record, so this one is marked as having some.
    jpatcher_set_dirty(untitled, 1);
    editorlog_writeall();
    jpatcher_getzubworkspacedata(untitled, data);
    _jpatcher* const x = restored();
    ASSERT_TRUE(x);
    EXPECT_TRUE(has_voice(x)) << posted();
    EXPECT_EQ(x->filename, ps_);
    EXPECT_EQ(x->path, untitled->path); // for what is added from now on
}

// As when a key pastes them: nothing tells of the project but the patcher.
TEST_F(PatcherWorkspace, FindsFilesOfItsProjectForNewBoxes) {
    project_init();
    write("set/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("album/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    // The project lists the voice as a file that lies outside, in set beside album. It isn't next
    // to main.zubpat, so the pasted box can find it only by asking the project.
    write("album/album.zubproj", R"({"name": "album", "readonly": 0, "contents": {"patchers": {
        "main.zubpat": {"kind": "patcher", "local": 1},
        "voice.zubpat": {"kind": "patcher", "local": 1,
                         "singleton": {"projectrelativepath": "../set"}}}}})");
    auto* const project = (_project*)project_load("album.zubproj", id("album"));
    ASSERT_TRUE(project);
    auto* const crashed = (_jpatcher*)project_open_patcher(project, "main.zubpat", 0);
    ASSERT_TRUE(crashed);
    show(crashed);
    _dictionary* const pasted = parse(R"({"boxes": [{"box": {"zubclass": "bpatcher", "id": "v",
        "name": "voice.zubpat", "patching_rect": [10, 10, 50, 50]}}]})");
    jpatcher_pastefromdictionary(crashed, pasted);
    object_free(pasted);
    EXPECT_TRUE(has_voice(crashed)) << posted();
    project_free_open();
}

// Messages choose a file for a player, or a port: its text stays the same. A plug-in tells by
// itself when its state changes, which may take it long to give.
struct chooser {
    object ob;
    symbol* chosen;
};

// Counts how often the state was asked for, which the test wants to be seldom.
static int s_read;
static long read_state(chooser*, void*, long* count, atom** atoms) {
    ++s_read;
    // Gives the number of this reading as the state. The value that is brought back later thus
    // tells which reading it came from.
    return give_atoms(1, count, atoms, [](atom* a) { atom_setlong(a, s_read); });
}

static long s_broughtback;
static long take_state(chooser*, void*, long, atom* atoms) {
    // Keeps what was handed over, to be compared with the reading that was written to the log. It
    // expects at least one atom and doesn't look at the count.
    s_broughtback = atom_getlong(atoms);
    return 0;
}

TEST_F(PatcherWorkspace, BringsBackWhatObjectsKeepBesidesTheirText) {
    // Serves both classes, as it makes an object of the class whose name it is called with.
    const auto make = +[](symbol* name) { return object_alloc(class_findbyname("box"_sym, name)); };
    // Both classes have the saved "chosen", which is a plain field. "tellsstate" gets a second
    // attribute with functions of its own, marked as one that tells when it changes.
    for (const char* const name : {"keepschosen", "tellsstate"})
        if (!class_findbyname("box"_sym, gensym(name))) {
            zubclass* const c =
                class_new(name, (method)make, nullptr, sizeof(chooser), nullptr, ATYPE_GIMME, 0);
            class_addrow(c, {.name = "chosen",
                             .type = "symbol",
                             .offset = offsetof(chooser, chosen),
                             .marks = "save"});
            if (*name == 't')
                class_addrow(c, {.name = "state",
                                 .type = "long",
                                 .get = read_state,
                                 .set = take_state,
                                 .marks = "save tellschange"});
            class_register("box"_sym, c);
        }
    write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "p sounds", "id": "s", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "t", "text": "tellsstate"}}]}}},
        {"box": {"zubclass": "newobj", "id": "p", "text": "keepschosen"}}]}})");
    auto* const crashed = (_jpatcher*)fileload("tune.zubpat", id());
    show(crashed);
    // Opening the patcher may have read the state, so counting starts here. Writing the log must
    // not ask an object that hasn't told of a change.
    s_read = 0;
    editorlog_writeall();
    EXPECT_EQ(s_read, 0);
    void* const sounds = jbox_get_object(jpatcher_getboxfromid(crashed, "s"_sym));
    // The object says that its state is another one. The next writing reads it and puts it into
    // the log, but the patcher isn't dirty from that.
    object_method(jpatcher_getboxfromid(sounds, "t"_sym), "valuechanged"_sym);
    editorlog_writeall();
    const int written = s_read;
    EXPECT_GT(written, 0);
    EXPECT_FALSE(jpatcher_getdirty(crashed));
    // Further writings have nothing new to fetch and leave the count as it is, and so does the
    // change of another object below. Reading may take long, so it has to happen once for each
    // time the object tells.
    for (int i = 0; i < 2; ++i)
        editorlog_writeall();
    EXPECT_EQ(s_read, written); // once
    EXPECT_NE(listing("logs"), "");
    object_attr_setsym(inside(crashed), "chosen"_sym, "a.wav"_sym);
    editorlog_writeall();
    EXPECT_EQ(s_read, written);
    jpatcher_getzubworkspacedata(crashed, data);
    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    EXPECT_EQ(object_attr_getsym(inside(x), "chosen"_sym), "a.wav"_sym);
    // The value that was set is the one of the last reading before the crash.
    EXPECT_EQ(s_broughtback, written);
    posted();
}

// It was named, and filled by messages, since its file was saved.
TEST_F(PatcherWorkspace, BringsADictionaryBackUnderItsName) {
    write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "dict verse @embed 1",
                 "data": {"a": 1}}}]}})");
    auto* const crashed = (_jpatcher*)fileload("tune.zubpat", id());
    show(crashed);
    void* const dict = jbox_get_object(jpatcher_getboxfromid(crashed, "p"_sym));
    const atom one = object_atom(dict), song = symbol_atom("song");
    // Goes through the controller, so the new name is a step that can be undone. The "set" that
    // follows is a message to the object and no step.
    jpatchercontroller_setattr(crashed->controller, 1, &one, "name"_sym, 0, 1, &song);
    editorlog_writeall();
    send_text(dict, 0, "set a 5");
    sched_dequeue();
    editorlog_writeall();
    jpatcher_getzubworkspacedata(crashed, data);
    // The crashed patcher is still open here and would hold on to "song", so its dictionary has to
    // give the name up before another one can take it.
    object_attr_setsym(dict, "name"_sym, "lost"_sym); // nobody has those names after a crash

    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    // Looks a dictionary up by its name and returns a copy of its contents as text, or "nobody" if
    // none has that name.
    const auto held = [](const char* name) {
        const Owned<_dictionary> d(dictobj_findregistered_clone(gensym(name)));
        return d ? ::json(d.get()) : "nobody";
    };
    EXPECT_EQ(held("song"), R"({"a":5})");
    // Undoing the name leads back to "verse" with the contents from the file, and the dictionary
    // must not stay behind under "song" as well.
    EXPECT_EQ(jpatchercontroller_undo(x->controller), 0);
    EXPECT_EQ(held("verse"), R"({"a":1})");
    EXPECT_EQ(held("song"), "nobody");
}

// A copy of the whole patcher, as after changes that no step tells, takes the place of what the box
// around it read from the file.
TEST_F(PatcherWorkspace, BringsBackWhatNoStepTellsInsidePatchersWithFiles) {
    _jpatcher* const crashed = open_tune();
    _jpatcher* const verse = inside(crashed);
    ASSERT_TRUE(verse && verse->path);
    object_method(verse, "allowmod"_sym);
    // Writes into the box directly, past the controller, so there is no step that could be logged.
    // Reporting a change of the contents makes the log take all of the patcher instead.
    jpatcher_getboxfromid(verse, "c"_sym)->patching_rect.x = 90;
    ((jpatchercontroller*)verse->controller)->contentschanged = true;
    editorlog_contentschanged((jpatchercontroller*)verse->controller, nullptr);
    editorlog_writeall();
    object_method(crashed, "getzubworkspacedata"_sym, data);

    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    EXPECT_EQ(left(inside(x), "c"), 90);
    // The copy from the log is still the patcher of that file, in the same folder, and not one
    // without a file.
    EXPECT_EQ(inside(x)->path, verse->path);
    posted();
}

// As after "Later": what is newer in the file stays, and the old edits come in a copy of it.
TEST_F(PatcherWorkspace, LeavesFilesAloneThatChangedSince) {
    auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
    show(crashed);
    move(crashed, "a", 100);
    editorlog_writeall();
    object_method(crashed, "getzubworkspacedata"_sym, data);
    std::string text = read("song.zubpat");
    // Moves box "a" to 30 in the file, which is neither the old 10 nor the 100 of the unsaved
    // edit. The three places tell apart which patcher got what; the line break added below changes
    // the length of the file, too.
    text.replace(text.find("[10, 10"), 7, "[30, 10");
    write("song.zubpat", text + "\n");
    const auto before = documents();
    posted();
    jpatcher_restorefromzubworkspace(data, 1);
    // Two patchers are opened here: the one with a file shows the newer 30 and isn't dirty, the
    // one without has the edits and asks to be saved.
    _jpatcher *const file = opened_beside(before, true), *const copy = opened_beside(before, false);
    ASSERT_TRUE(file && copy);
    EXPECT_EQ(left(file, "a"), 30);
    EXPECT_FALSE(jpatcher_getdirty(file));
    EXPECT_EQ(left(copy, "a"), 100);
    EXPECT_TRUE(jpatcher_getdirty(copy));
    EXPECT_EQ(copy->name, "song"_sym);

    // The copy comes back after another crash, too.
    editorlog_writeall();
    dictionary_clear(data);
    // Now the copy is lost as well. It has no file, so its record and log are all there is.
    object_method(copy, "getzubworkspacedata"_sym, data);
    const auto since = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const again = opened_beside(since);
    ASSERT_TRUE(again);
    EXPECT_EQ(left(again, "a"), 100);
    // Both boxes of the song are there once. Had the contents been put in twice, there would be
    // more of them.
    EXPECT_EQ(linklist_getsize(again->boxes), 2);
    posted();
}

// Somebody has chosen "Later", and has deleted there what was edited, or made boxes of the same
// names.
TEST_F(PatcherWorkspace, BringsEditsBackWhateverTheirFileHoldsByThen) {
    // Adds a box with a cord to "c" and returns its id. The edits then need both a box that the
    // file had and a name that the file may have given away by then.
    const auto make = [](_jpatcher* x) {
        const Owned<_dictionary> record(parse(R"({"box": {"zubclass": "testbox"}})"));
        atom box;
        atom_setobj(&box, record.get());
        jpatchercontroller_newobjects(x->controller, 0, 1, &box);
        jpatchercontroller_connectobjects(x->controller, x->lastnewbox, 0,
                                          jpatcher_getboxfromid(x, "c"_sym), 0, nullptr);
        return std::string(x->lastnewbox->id->name);
    };
    const struct {
        bool inbox, played; // before it was edited
    } cases[] = {{false, false}, {false, true}, {true, false}, {true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.inbox ? "in its box" : "") + (c.played ? ", played" : ""));
        _jpatcher* crashed = open_tune();
        if (!c.inbox) {
            object_free(crashed);
            crashed = (_jpatcher*)fileload("verse.zubpat", id());
            show(crashed);
        }
        _jpatcher* const part = c.inbox ? inside(crashed) : crashed;
        // Has the log begin with a value that was played and not with an edit. What the edits
        // build on must be kept in that case, too.
        if (c.played) {
            editorlog_valuechanged((jpatchercontroller*)part->controller,
                                   jpatcher_getboxfromid(part, "c"_sym));
            editorlog_writeall();
        }
        if (c.inbox)
            object_method(part, "allowmod"_sym);
        move(part, "c", 100);
        const std::string made = make(part);
        editorlog_writeall();
        const std::string boxes = boxes_of(part), cords = cords_of(part);
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        // The file that is there after the crash lacks "c", which the edits have moved and
        // connected, and has another box with the id that the new one got. Steps done on this file
        // would miss the one and clash with the other.
        const std::string newer = R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "testbox", "id": ")" +
                                  made + R"("}}]}})";
        write("verse.zubpat", newer);

        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        // In a box, the patcher around it has its file and comes back with it. By itself, the
        // newer file is opened as it is, and the edits come in a copy without a file.
        _jpatcher* const x = opened_beside(before, c.inbox); // the file's is as they have saved it
        ASSERT_TRUE(x) << posted();
        _jpatcher* const back = c.inbox ? inside(x) : x;
        ASSERT_EQ(boxes_of(back), boxes);
        EXPECT_EQ(cords_of(back), cords);
        EXPECT_EQ(left(back, "c"), 100);
        // In the box the part still belongs to verse.zubpat, which holds something else by now, so
        // saving has to ask before it overwrites that. The copy has no file it could differ from.
        EXPECT_EQ(jpatcher_filediffers(back), c.inbox); // saving asks
        EXPECT_EQ(jpatchercontroller_undo(back->controller), 0);
        EXPECT_EQ(read("verse.zubpat"), newer);
        // Closes the crashed patcher, too, so that the next round begins with the documents there
        // were before the test.
        while (_jpatcher* const each = opened_beside(others))
            object_free(each);
    }
    posted();
}

// Logs of older programs don't hold the file.
TEST_F(PatcherWorkspace, TellsWhenEditsMayNotFitTheirFile) {
    for (const bool older : {false, true}) {
        SCOPED_TRACE(older);
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        move(crashed, "a", 100);
        editorlog_writeall();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        const std::string log = "logs/" + std::string(text_at(data, "logfilename"_sym)->name);
        std::string text = read(log.c_str());
        const size_t record = text.find("\"builton\"");
        ASSERT_NE(record, text.npos);
        if (older) {
            // Renames the entry that tells what the edits build on, so the reader doesn't find it.
            // This makes the log like one that never had it.
            text.replace(record, std::string("\"builton\"").size(), "\"unknown\"");
            write(log.c_str(), text);
        }
        // A line break is enough to make it another file than the one that was edited, though the
        // boxes are the same.
        write("song.zubpat", read("song.zubpat") + "\n");
        posted();
        jpatcher_restorefromzubworkspace(data, 1);
        // With the entry the edits are done on what the file held then, and there is nothing to
        // warn of. Without it they are done on the present file, where some may not fit, and a
        // message says so.
        EXPECT_EQ(posted().find("Some may be missing") != std::string::npos, older);
        _jpatcher* const copy = opened_beside(others, false);
        ASSERT_TRUE(copy);
        EXPECT_EQ(left(copy, "a"), 100);
        while (_jpatcher* const each = opened_beside(others))
            object_free(each);
    }
}

// Two windows have the file, and another one saves it: the edits build on what it held before. It
// may be saved before the first of them, too.
TEST_F(PatcherWorkspace, BringsEditsBackOfAFileThatWasReplaced) {
    const auto make = [](_jpatcher* x) {
        const Owned<_dictionary> record(parse(R"({"box": {"zubclass": "testbox"}})"));
        atom box;
        atom_setobj(&box, record.get());
        jpatchercontroller_newobjects(x->controller, 0, 1, &box);
        jpatchercontroller_connectobjects(x->controller, x->lastnewbox, 0,
                                          jpatcher_getboxfromid(x, "c"_sym), 0, nullptr);
        return std::string(x->lastnewbox->id->name);
    };
    const struct { bool inbox, before; } cases[] = {{true, false}, {false, false}, {false, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.inbox) + std::to_string(c.before));
        _jpatcher* crashed = open_tune();
        if (!c.inbox) {
            object_free(crashed);
            crashed = (_jpatcher*)fileload("verse.zubpat", id());
            show(crashed);
        }
        _jpatcher* const part = c.inbox ? inside(crashed) : crashed;
        if (c.inbox)
            object_method(part, "allowmod"_sym);
        // Writes a file without "c" and with a box that has the id of the new one, as another
        // window may have saved it. The patcher hears of it except in the second case, where the
        // file changes unnoticed.
        const auto replace = [&](const std::string& made) {
            write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                {"box": {"zubclass": "testbox", "id": "theirs"}},
                {"box": {"zubclass": "testbox", "id": ")" +
                                      made + R"("}}]}})");
            if (c.inbox || c.before)
                jpatcher_filechanged(part); // as the watcher tells
        };
        if (c.before)
            replace("obj-1");
        const std::string made = make(part);
        if (!c.before) {
            editorlog_writeall();
            replace(made);
            editorlog_writeall();
        } else {
            // Writes what is waiting, as the program does by itself, instead of forcing everything
            // out.
            editorlog_writewaiting();
            writing_finish();
        }
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);

        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before, c.inbox); // the file's is as they have saved it
        ASSERT_TRUE(x) << posted();
        _jpatcher* const back = c.inbox ? inside(x) : x;
        EXPECT_EQ(boxes_of(back), boxes_of(part));
        EXPECT_EQ(cords_of(back), cords_of(part));
        // Two empty lists of cords would be equal as well, so the cord has to be there.
        EXPECT_NE(cords_of(back), "");
        EXPECT_EQ(jpatcher_filediffers(back), c.inbox); // saving asks
        object_free(crashed);
        while (_jpatcher* const each = opened_beside(others))
            object_free(each);
    }
    posted();
}

// Deleted and brought back by undo, with edits before and after that.
TEST_F(PatcherWorkspace, BringsBackEditsInsidePatchersWithFilesThatUndoMadeAnew) {
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "c", "patching_rect": [20, 20, 50, 20]}}]}})");
    write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "a", "patching_rect": [10, 10, 50, 20]}},
        {"box": {"zubclass": "newobj", "id": "p", "text": "verse"}}]}})");
    auto* crashed = (_jpatcher*)fileload("tune.zubpat", id());
    show(crashed);
    object_method(inside(crashed), "allowmod"_sym);
    move(inside(crashed), "c", 90);
    const atom part = symbol_atom("p");
    // Deletes the box with the edited patcher and brings it back. Undo makes another box and
    // another patcher, which has to have the 90 from before, and the next move is made in this new
    // one.
    jpatchercontroller_removeobjects(crashed->controller, 1, &part);
    jpatchercontroller_undo(crashed->controller);
    ASSERT_EQ(left(inside(crashed), "c"), 90);
    move(inside(crashed), "c", 95);
    for (const char* const crash : {"first", "second"}) {
        SCOPED_TRACE(crash);
        editorlog_writeall();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x && inside(x));
        EXPECT_EQ(left(inside(x), "c"), 95);
        EXPECT_TRUE(jpatcher_getdirty(inside(x)));
        // The edits are unsaved, but nobody else has written the file, so saving need not ask
        // about it.
        EXPECT_FALSE(jpatcher_filediffers(inside(x)));
        crashed = x;
        show(crashed);
    }
    posted();
}

// ... and with edits only since then, in a box that a step has made anew, or elsewhere.
TEST_F(PatcherWorkspace, BringsBackEditsInsidePatchersWithFilesThatMoved) {
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "c", "patching_rect": [20, 20, 50, 20]}}]}})");
    const auto remove = [](jpatchercontroller* x) {
        const atom part = symbol_atom("p");
        jpatchercontroller_removeobjects(x, 1, &part);
    };
    // Types another object over the box, which ends the patcher in it; undoing that makes the box
    // with "verse" again.
    const auto type = [](jpatchercontroller* x) {
        jpatchercontroller_beginentertext(x, jpatcher_getboxfromid(x->patcher, "p"_sym));
        jpatchercontroller_entertext(x, jpatcher_getboxfromid(x->patcher, "p"_sym), 0, "int 5");
    };
    const auto cut = [](jpatchercontroller* x) {
        const atom part = symbol_atom("p");
        jpatchercontroller_cutboxes(x, 1, &part);
    };
    const auto pack = [](jpatchercontroller* x) {
        const atom part = symbol_atom("p");
        object_method_typed(x, "encapsulate"_sym, 1, (atom*)&part, nullptr);
    };
    // Takes the first box of the patcher, which is the one that packing has made, as the document
    // has no other then.
    const auto unpack = [](jpatchercontroller* x) {
        atom packed;
        atom_setobj(&packed, x->patcher->boxes->head->thing);
        object_method_typed(x, "deencapsulate"_sym, 1, &packed, nullptr);
    };
    const auto paste = [](jpatchercontroller* x) { jpatchercontroller_paste(x); };
    const auto undo = [](jpatchercontroller* x) { jpatchercontroller_undo(x); };
    const auto redo = [](jpatchercontroller* x) { jpatchercontroller_redo(x); };
    using Edit = void (*)(jpatchercontroller*);
    // The last step of each row leaves verse.zubpat open somewhere: in a box made by undo, in a
    // pasted one, or one patcher deeper after packing. The edit comes after that, so the log has
    // to say which patcher it means.
    const std::vector<Edit> cases[] = {{remove, undo},
                                       {type, undo},
                                       {cut, paste},
                                       {cut, paste, undo, undo},
                                       {cut, paste, undo, redo},
                                       {pack},
                                       {pack, undo},
                                       {pack, undo, redo},
                                       {pack, unpack},
                                       {remove, undo, remove, undo}};
    // Searches all patchers below the document for the one with that file, because the box may
    // have another id by then or lie in a packed patcher. Documents are passed over, as they have
    // no box.
    const auto verse_in = [](_jpatcher* x) {
        _jpatcher* found = nullptr;
        const auto look = +[](_jpatcher* each, _jpatcher** found) -> long {
            if (each->box && each->filename == "verse.zubpat"_sym)
                *found = each;
            return 0;
        };
        jpatcher_traverse(x, (method)look, &found, nullptr);
        return found;
    };
    for (const char* const part : {R"("zubclass": "newobj", "text": "verse")",
                                   R"("zubclass": "bpatcher", "name": "verse.zubpat")"})
        for (size_t i = 0; i < std::size(cases); ++i) {
            SCOPED_TRACE(std::to_string(i) + part);
            // A bpatcher has no text that could be typed over, so the rows that begin with typing
            // are left to the object.
            if (*cases[i].data() == (Edit)type && strstr(part, "bpatcher"))
                continue;
            write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                {"box": {"id": "p", )" +
                                     std::string(part) + "}}]}}");
            auto* crashed = (_jpatcher*)fileload("tune.zubpat", id());
            show(crashed);
            for (const Edit each : cases[i])
                each((jpatchercontroller*)crashed->controller);
            ASSERT_TRUE(verse_in(crashed));
            object_method(verse_in(crashed), "allowmod"_sym);
            move(verse_in(crashed), "c", 95);
            for (const char* const crash : {"first", "second"}) {
                SCOPED_TRACE(crash);
                editorlog_writeall();
                dictionary_clear(data);
                jpatcher_getzubworkspacedata(crashed, data);
                const auto before = documents();
                jpatcher_restorefromzubworkspace(data, 1);
                _jpatcher* const x = opened_beside(before);
                ASSERT_TRUE(x && verse_in(x));
                EXPECT_EQ(left(verse_in(x), "c"), 95);
                EXPECT_TRUE(jpatcher_getdirty(verse_in(x)));
                writing_finish();
                // The restored part has to have a log of its own again, or the second crash would
                // lose what the first one left.
                EXPECT_TRUE(((jpatchercontroller*)verse_in(x)->controller)->logfolder);
                crashed = x;
                show(crashed);
            }
            while (_jpatcher* const each = opened_beside(others))
                object_free(each);
            writing_finish();
            // Once the patchers are closed and the writing is done, none of their logs may remain,
            // however often the part was made anew.
            EXPECT_EQ(listing("logs"), "");
        }
    posted();
}

// Closing asks about edits of parts that only undo has: also about those that it had before a
// crash, but once, and not where they go on.
TEST_F(PatcherWorkspace, AsksOnceAboutEditsThatOnlyUndoBringsBack) {
    _jpatcher* x = nullptr;
    const atom part = symbol_atom("p");
    // Looks at x when it is called and doesn't keep it. The same steps can thus go on with the
    // restored patcher after a crash has exchanged it.
    const auto controller = [&] { return (jpatchercontroller*)x->controller; };
    const auto verse = [&] {
        _jpatcher* found = nullptr;
        const auto look = +[](_jpatcher* each, _jpatcher** found) -> long {
            if (each->box && each->filename == "verse.zubpat"_sym)
                *found = each;
            return 0;
        };
        jpatcher_traverse(x, (method)look, &found, nullptr);
        return found;
    };
    // Moves the box by 10 from where it is, so a second edit is a real change as well and not a
    // move to the same place.
    const auto edit = [&] {
        object_method(verse(), "allowmod"_sym);
        move(verse(), "c", left(verse(), "c") + 10);
    };
    const auto remove = [&] { jpatchercontroller_removeobjects(controller(), 1, &part); };
    const auto cut = [&] { jpatchercontroller_cutboxes(controller(), 1, &part); };
    const auto paste = [&] { jpatchercontroller_paste(controller()); };
    const auto undo = [&] { jpatchercontroller_undo(controller()); };
    const auto redo = [&] { jpatchercontroller_redo(controller()); };
    const auto pack = [&] {
        object_method_typed(controller(), "encapsulate"_sym, 1, (atom*)&part, nullptr);
    };
    const auto unpack = [&] {
        atom packed;
        atom_setobj(&packed, x->boxes->head->thing);
        object_method_typed(controller(), "deencapsulate"_sym, 1, &packed, nullptr);
    };
    const auto save = [&] { jpatcher_saveto(verse(), nullptr, "verse.zubpat", id(), 0); };
    const auto crash = [&] {
        editorlog_writeall();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(x, data);
        // Closing a patcher deletes its logs, which a crash wouldn't do. They are copied aside
        // first and put back in place of the folder when the closing is done.
        std::filesystem::copy(folder / "logs", folder / "left"); // they go with it
        object_free(x);
        writing_finish();
        std::filesystem::remove_all(folder / "logs");
        std::filesystem::rename(folder / "left", folder / "logs");
        jpatcher_restorefromzubworkspace(data, 1);
        // The former x is freed by now, and the restored one is the only document that the test
        // has open.
        x = opened_beside(others);
        show(x);
    };
    // "asks" is the number of files whose edits are left in undo alone. For "removed, undone,
    // redone" the edit leaves with the box, returns with undo and leaves again with redo, so there
    // is one. With "saved" before the redo there is none, as the file has the edits.
    const struct {
        const char* what;
        std::vector<std::function<void()>> happens;
        size_t asks;
    } cases[] = {
        {"nothing", {edit, crash}, 0},
        {"removed", {edit, remove, crash}, 1},
        {"removed after", {edit, crash, remove}, 1},
        {"removed, undone", {edit, remove, crash, undo}, 0},
        {"removed, undone, redone", {edit, remove, crash, undo, redo}, 1},
        {"removed, undone, edited, removed", {edit, remove, crash, undo, edit, remove}, 1},
        {"removed, undone before", {edit, remove, undo, crash}, 0},
        {"removed, undone, removed", {edit, remove, undo, crash, remove}, 1},
        {"removed, undone, saved, redone", {edit, remove, crash, undo, save, redo}, 0},
        {"cut, pasted", {edit, cut, paste, crash}, 0},
        {"cut, pasted after", {edit, cut, crash, paste}, 0},
        {"cut, pasted, edited", {edit, cut, paste, crash, edit}, 0},
        {"cut, pasted, removed", {edit, cut, paste, crash, remove}, 1},
        {"cut, pasted, edited, removed", {edit, cut, paste, crash, edit, remove}, 1},
        {"cut, pasted, edited, removed before", {edit, cut, paste, edit, remove, crash}, 1},
        {"cut, pasted, saved, removed", {edit, cut, paste, crash, save, remove}, 0},
        {"packed", {edit, pack, crash}, 0},
        {"packed, edited", {edit, pack, crash, edit}, 0},
        {"packed after", {edit, crash, pack}, 0},
        {"packed, undone", {edit, pack, crash, undo}, 0},
        {"packed, unpacked", {edit, pack, crash, unpack}, 0},
        {"packed, unpacked, removed", {edit, pack, crash, unpack, edit, remove}, 1},
        {"removed, crash, crash", {edit, remove, crash, crash}, 1},
        {"cut, pasted, crash, crash", {edit, cut, paste, crash, crash}, 0},
        {"cut, pasted, crash, removed, crash", {edit, cut, paste, crash, edit, remove, crash}, 1},
        {"packed, crash, crash", {edit, pack, crash, crash}, 0},
        {"packed, crash, edited, crash, unpacked", {edit, pack, crash, edit, crash, unpack}, 0},
        {"saved", {edit, cut, paste, save, crash, remove}, 0},
        {"saved, edited", {edit, cut, paste, save, edit, crash, remove}, 1},
        {"removed, undone, saved", {edit, remove, undo, save, crash, redo}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        x = open_tune();
        for (const auto& each : c.happens)
            each();
        // Lists the files that closing would ask about, without closing the patcher or showing a
        // question.
        const std::vector<symbol*> opened = bpatcher_openpages(x);
        EXPECT_EQ(opened.size(), c.asks);
        while (_jpatcher* const each = opened_beside(others))
            object_free(each);
        writing_finish();
    }
    posted();
}

// Another copy of the same file was saved since, right before the end.
TEST_F(PatcherWorkspace, BringsBackEditsOfACopyThatAnotherOneHasOverwritten) {
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "c", "patching_rect": [20, 20, 50, 20]}}]}})");
    write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "verse"}},
        {"box": {"zubclass": "newobj", "id": "q", "text": "verse"}}]}})");
    // Adds one box with a cord. It is called once for "p" and twice for "q", so what is restored
    // can't be mistaken for what was saved by the other.
    const auto make = [](_jpatcher* x) {
        object_method(x, "allowmod"_sym);
        const Owned<_dictionary> record(parse(R"({"box": {"zubclass": "testbox"}})"));
        atom box;
        atom_setobj(&box, record.get());
        jpatchercontroller_newobjects(x->controller, 0, 1, &box);
        jpatchercontroller_connectobjects(x->controller, x->lastnewbox, 0,
                                          jpatcher_getboxfromid(x, "c"_sym), 0, nullptr);
    };
    for (const bool logged : {false, true}) {
        SCOPED_TRACE(logged);
        auto* const crashed = (_jpatcher*)fileload("tune.zubpat", id());
        show(crashed);
        _jpatcher* const mine = inside(crashed);
        auto* const other = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(crashed, "q"_sym));
        make(mine);
        // In the round without this call the test never has the logs written by itself. The edits
        // of "p" have to get there because "q" is about to replace their file.
        if (logged)
            editorlog_writeall();
        make(other);
        make(other);
        const std::string boxes = boxes_of(mine), cords = cords_of(mine);
        // Writes the contents of "q" over the file that both boxes show. From now on the edits of
        // "p" don't fit what is on the disk.
        ASSERT_EQ(jpatcher_saveto(other, nullptr, "verse.zubpat", id(), 0), 0);
        writing_finish();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        EXPECT_EQ(boxes_of(inside(x)), boxes);
        EXPECT_EQ(cords_of(inside(x)), cords);
        while (_jpatcher* const each = opened_beside(others))
            object_free(each);
    }
    posted();
}

// Nobody misses an object whose name somebody has typed over.
TEST_F(PatcherWorkspace, TellsOnlyOfObjectsThatAreMissingAtLast) {
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "n"}}]}})");
    for (const std::string last : {"halfaname", "int 5", "missingatlast"}) {
        SCOPED_TRACE(last);
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        auto* const x = (jpatchercontroller*)crashed->controller;
        // Enters a name that no object has and then the last text. In the first round both are the
        // same, so that name is still there at the end.
        for (const std::string& text : {std::string("halfaname"), last}) {
            // Looks the box up each time, as entering a text can put another box in its place.
            const auto box = [=] { return jpatcher_getboxfromid(crashed, "n"_sym); };
            jpatchercontroller_beginentertext(x, box());
            type_text(x, box(), text.c_str());
            editorlog_writeall();
            jpatchercontroller_entertext(x, box(), 0, text.c_str());
            editorlog_writeall();
        }
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        posted();
        jpatcher_restorefromzubworkspace(data, 1);
        const std::string told = posted();
        // A name may appear among the messages only if it is what the box says at the end. After
        // "int 5" neither of them is told.
        for (const char* const each : {"halfaname", "missingatlast"})
            EXPECT_EQ(told.find(each) != told.npos, each == last) << told;
        while (_jpatcher* const each = opened_beside(others))
            object_free(each);
    }
}

// Also where a cord leads from one that was on to one that was off, and in copies.
TEST_F(PatcherWorkspace, OpensSwitchesAsTheyWereSaved) {
    load_shippedboxes();
    // Several things pull at the switches: "first" is on and leads to "second", which was saved as
    // off and leads to "third", which was on. "follows" has no saved value and depends on the
    // cord, and "told" gets its value from outside through the inlet.
    const std::string contents = R"("boxes": [
        {"box": {"zubclass": "textbox", "id": "h", "text": ""}},
        {"box": {"zubclass": "toggle", "id": "third", "value": 1}},
        {"box": {"zubclass": "toggle", "id": "second", "value": 0}},
        {"box": {"zubclass": "toggle", "id": "first", "value": 1}},
        {"box": {"zubclass": "toggle", "id": "follows"}},
        {"box": {"zubclass": "toggle", "id": "told", "value": 0}},
        {"box": {"zubclass": "inlet", "id": "i"}}, {"box": {"zubclass": "outlet", "id": "o"}}],
        "lines": [{"patchline": {"source": ["first", 0], "destination": ["second", 0]}},
        {"patchline": {"source": ["i", 0], "destination": ["told", 0]}},
        {"patchline": {"source": ["first", 0], "destination": ["o", 0]}},
        {"patchline": {"source": ["first", 0], "destination": ["follows", 0]}},
        {"patchline": {"source": ["second", 0], "destination": ["third", 0]}},
        {"patchline": {"source": ["second", 0], "destination": ["h", 0]}}])";
    write("pads.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "p pad", "patcher": {)" +
                             contents + R"(}}},
        {"box": {"zubclass": "toggle", "id": "outside", "value": 1}},
        {"box": {"zubclass": "toggle", "id": "behind", "value": 0}}],
        "lines": [{"patchline": {"source": ["outside", 0], "destination": ["p", 0]}},
        {"patchline": {"source": ["p", 0], "destination": ["behind", 0]}}]}})");
    const auto shows = [](_jpatcher* x, const char* id) {
        return atom_getlong(shown_by(&jpatcher_getboxfromid(x, gensym(id))->header).data());
    };
    // The four switches in the order of the names, so "1011" means that only "second" is off.
    const auto states = [=](_jpatcher* x) {
        std::string all;
        for (const char* const each : {"first", "second", "third", "follows"})
            all += std::to_string(shows(x, each));
        return all;
    };
    arrived();
    auto* const x = (_jpatcher*)fileload("pads.zubpat", id());
    show(x);
    EXPECT_EQ(states(inside(x)), "1011");
    // "second" sends its own 0 once. A 1 here would mean that "first" had switched it on while the
    // patcher opened.
    EXPECT_EQ(arrived(), "h int 0");
    EXPECT_EQ(shows(inside(x), "told"), 1); // a part does what it is told from outside
    // What the part sends out while it opens doesn't change the switch behind it, which was saved
    // as off.
    EXPECT_EQ(shows(x, "behind"), 0);
    const atom pad = symbol_atom("p");
    jpatchercontroller_copyboxes(x->controller, 1, &pad, 0);
    jpatchercontroller_paste(x->controller);
    EXPECT_EQ(states((_jpatcher*)jbox_get_object(x->lastnewbox)), "1011");
    EXPECT_EQ(arrived(), "h int 0");
    const atom pair[] = {symbol_atom("first"), symbol_atom("second")};
    // Copies the pair into the same patcher. The switches are connected in pairs again there, and
    // the copy of "second" has to stay off beside that of "first".
    jpatchercontroller_copyboxes(inside(x)->controller, 2, pair, 0);
    jpatchercontroller_paste(inside(x)->controller);
    EXPECT_EQ(states(inside(x)), "1011");
    long on = 0; // with their copies
    for (const linklistelem* e = inside(x)->boxes->head; e; e = e->next)
        if (object_classname(e->thing) == "toggle"_sym)
            on += atom_getlong(shown_by((object*)e->thing).data());
    // "first", "third", "follows" and "told" were on, and the copy of "first" is the fifth.
    EXPECT_EQ(on, 4 + 1);
    arrived();
    editorlog_writeall();
    jpatcher_getzubworkspacedata(x, data);
    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const back = opened_beside(before);
    ASSERT_TRUE(back);
    EXPECT_EQ(states(inside(back)), "1011");
    EXPECT_EQ(arrived().find(" 1"), std::string::npos);
    EXPECT_EQ(shows(inside(back), "told"), 1);
    EXPECT_EQ(shows(back, "behind"), 0);
    object_method(jpatcher_getboxfromid(inside(back), "first"_sym), "int"_sym, 1L);
    // Holding still belongs to opening. A click on "first" now goes through "second" to "third",
    // as the cords say.
    EXPECT_EQ(states(inside(back)), "1111"); // from now on they hear
    posted();
}

// The log is deleted a little later than the file is replaced.
TEST_F(PatcherWorkspace, KnowsWhetherTheFileWasSavedWhenTheProgramEnded) {
    const std::string song = read("song.zubpat");
    for (const bool whole : {false, true})
        for (const bool replaced : {false, true}) {
            SCOPED_TRACE(std::to_string(whole) + std::to_string(replaced));
            write("song.zubpat", song);
            auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
            show(crashed);
            move(crashed, "a", 100);
            if (whole)
                jpatcher_set_dirty(crashed, 1);
            editorlog_writeall();
            dictionary_clear(data);
            jpatcher_getzubworkspacedata(crashed, data);
            // Notes in the log that the file is about to be saved, so that the next start can tell
            // whether that has happened.
            editorlog_willsave(crashed);
            symbol* name = ps_;
            dictionary_getsym(data, "logfilename"_sym, &name);
            const std::string place = std::string("logs/") + name->name, log = read(place);
            if (replaced) {
                ASSERT_EQ(jpatcher_saveto(crashed, nullptr, "song.zubpat", id(), 0), 0);
                writing_finish();
                // Saving has deleted the log. Putting it back gives the moment in which the file
                // is new already and the log is still there.
                write(place, log);
            }
            const auto before = documents();
            jpatcher_restorefromzubworkspace(data, 1);
            _jpatcher* const x = opened_beside(before);
            ASSERT_TRUE(x);
            EXPECT_EQ(left(x, "a"), 100);
            // If the file was replaced, it holds the edits, and doing them again would be wrong:
            // the patcher is clean and has nothing to undo. If it wasn't, they come from the log
            // as usual.
            EXPECT_EQ(jpatcher_getdirty(x) != 0, !replaced);
            EXPECT_EQ(jpatchercontroller_canundo(x->controller) != 0, !replaced);
            EXPECT_FALSE(jpatcher_filediffers(x)); // nobody else has changed it
            object_free(x);
            object_free(crashed);
        }
    posted();
}

// Else its edits would be done once more after the next crash.
TEST_F(PatcherWorkspace, DropsTheLogOfASavedFileThoughObjectsChangeItWhileItOpens) {
    auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
    show(crashed);
    move(crashed, "a", 100);
    editorlog_writeall();
    editorlog_willsave(crashed);
    const std::string name = listing("logs"), log = read("logs/" + name);
    ASSERT_EQ(jpatcher_saveto(crashed, nullptr, "song.zubpat", id(), 0), 0);
    writing_finish();
    // Brings the log back after the file was saved, as if the program had ended between the two.
    write("logs/" + name, log);
    object_free(crashed);
    auto* const x = (_jpatcher*)fileload("song.zubpat", id());
    ((jpatchercontroller*)x->controller)->contentschanged = true;
    // The patcher is already marked as changed here, as by an object that sets something while it
    // opens. That mark mustn't be taken for edits that still need the log.
    jpatchercontroller_setlogfilename(x->controller, name.c_str());
    jpatchercontroller_restorependingchanges(x->controller);
    writing_finish();
    EXPECT_EQ(listing("logs"), "");
    EXPECT_FALSE(jpatchercontroller_canundo(x->controller));
    posted();
}

// As the next start does, after a crash while a document was open and a file got another name.
class PatcherRestart : public PatcherWorkspace {
protected:
    // Puts the logs where rescue_begin looks for them, in the folder of the settings, which is
    // made if it isn't there. It replaces the one that the base class has chosen.
    void SetUp() override {
        PatcherWorkspace::SetUp();
        t_pathid settings = 0, logs = 0;
        ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
        ASSERT_EQ(preferences_subpath("Recovered Edits", settings, 1, &logs), 0);
        g_editorlogs_folder = logs;
    }
    // Ends the rescue while the folder is still set, before the base class closes the patchers and
    // forgets it.
    void TearDown() override {
        rescue_end();
        posted();
        PatcherWorkspace::TearDown();
    }
    bool former = false; // the list is an older one, whose pages are no texts
    // What was asked.
    std::string restart(_jpatcher* crashed, const char* file, const char* newname) {
        editorlog_writeall();
        jpatcher_getzubworkspacedata(crashed, data);
        // Turns the pages, which are written as texts now, into the records that older lists hold,
        // each under the same key.
        _dictionary* const pages = former ? dictionary_in(data, "pages"_sym) : nullptr;
        for (symbol* const box : keys_of(pages)) {
            const char* text = "";
            EXPECT_EQ(dictionary_getstring(pages, box, &text), 0);
            add_record(pages, box, parse(std::string(text).c_str()));
        }
        _dictionary* const list = new_record();
        std::vector<atom> records(1);
        // The list gets a copy, as it is freed below with all it holds while the tests go on using
        // data.
        atom_setobj(records.data(), dictionary_clone(data));
        for (_jpatcher* const each : also) {
            _dictionary* const record = new_record();
            jpatcher_getzubworkspacedata(each, record);
            atom_setobj(&records.emplace_back(), record);
        }
        add_records(list, "patchers"_sym, (long)records.size(), records.data());
        EXPECT_EQ(dictionary_write(list, "session-0.list", g_editorlogs_folder), 0);
        object_free(list);
        char place[PATH_NAME_SIZE];
        path_toabsolutesystempath(g_editorlogs_folder, "session-0.lock", place);
        // Makes an empty file without locking it. A lock that can be taken tells that its program
        // has ended.
        std::ofstream{place};
        std::filesystem::rename(folder / file, folder / newname);
        return start();
    }
    // Runs the rescue and returns the questions that it asked, joined together, so a second
    // question would show in the comparison. An empty text means that nobody was asked.
    std::string start() {
        // The function that answers is a plain one without captures, so the text has to be static,
        // and it is emptied for each start.
        static std::string asked;
        asked = "";
        const KeptDesktop desktop;
        g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                              const char*, long, long, long) -> long {
            asked += explanation;
            // Answers as if the first button had been pressed. The desktop gets its own function
            // back when this method ends.
            return ADVISE_FIRST;
        };
        // Taken right before the rescue, so the patchers that it opens are the ones beside these.
        before = documents();
        rescue_begin();
        return asked;
    }

    // Makes room for another round in the same test. The rescue has to end first, so that closing
    // the patchers here belongs to no session, and data is emptied for the next record.
    void close_all() {
        rescue_end();
        dictionary_clear(data);
        while (_jpatcher* const x = opened_beside(others))
            object_free(x);
    }

    std::vector<_jpatcher*> before, also; // open
};

TEST_F(PatcherRestart, FindsTheFileThatGotAnotherName) {
    // In the first case the file itself is renamed, in the second the folder around it. The
    // question has to name the file as it is called now.
    const struct {
        const char *from, *to, *file;
    } cases[] = {{"work/song.zubpat", "work/tune.zubpat", "tune.zubpat"},
                 {"work", "done", "song.zubpat"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.from);
        write("work/song.zubpat", read("song.zubpat"));
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id("work"));
        show(crashed);
        move(crashed, "a", 100);
        EXPECT_EQ(restart(crashed, each.from, each.to),
                  std::string("There were unsaved edits in: ") + each.file);
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        EXPECT_EQ(x->filename, gensym(each.file));
        EXPECT_EQ(left(x, "a"), 100);
        close_all();
    }
}

// Projects collect their files as they open, and somebody may have opened it since. Without edits,
// too, it is what was open.
TEST_F(PatcherRestart, FindsTheFileThatItsProjectMoves) {
    project_init();
    if (!path_getcache())
        path_buildcache();
    // The project leaves the file where it was, or has moved it into its folder "patchers", or has
    // been renamed as a whole. "project" is the folder to clear before the next round.
    const struct {
        const char *file, *from, *to, *project;
    } cases[] = {
        {"album/song.zubpat", "album/song.zubpat", "album/song.zubpat", "album"},
        {"album/song.zubpat", "album/song.zubpat", "album/patchers/song.zubpat", "album"},
        {"album/patchers/song.zubpat", "album", "album 2", "album 2"},
    };
    for (const auto& each : cases)
        for (const bool edited : {true, false}) {
            SCOPED_TRACE(each.to + std::string(edited ? ", edited" : ""));
            std::filesystem::remove_all(folder / each.project);
            write("album/album.zubproj", R"({"name": "album", "readonly": 0})");
            // Makes sure that the folder "patchers" exists, into which one of the cases moves the
            // song.
            write("album/patchers/other.zubpat", R"({"patcher": {"boxes": []}})");
            write(each.file, read("song.zubpat"));
            const std::filesystem::path file = each.file;
            auto* const crashed = (_jpatcher*)fileload("song.zubpat", id(file.parent_path()));
            show(crashed);
            if (edited)
                move(crashed, "a", 100);
            // The record keeps the old path of the project, even in the case where its folder is
            // called "album 2" by then. restart() adds to data and doesn't clear it, so the entry
            // stays.
            dictionary_appendsym(data, "projectfilepath"_sym,
                                 gensym((folder / "album/album.zubproj").c_str()));
            EXPECT_EQ(restart(crashed, each.from, each.to),
                      edited ? "There were unsaved edits in: song.zubpat"
                             : "There were no unsaved edits in the open patchers.");
            _jpatcher* const x = opened_beside(before);
            ASSERT_TRUE(x) << posted();
            EXPECT_EQ(x->filename, "song.zubpat"_sym);
            EXPECT_EQ(left(x, "a"), edited ? 100 : 10);
            // The folder of the patcher has to be the one in which the file lies now, or saving
            // would write to the old place.
            EXPECT_TRUE(path_exists((t_pathid)x->path, "song.zubpat"));
            close_all();
            project_free_open();
        }
}

// Copies that keep the date look like it.
TEST_F(PatcherRestart, TakesNoOtherFileForOneThatIsGone) {
    namespace fs = std::filesystem;
    fs::create_directories(folder / "far/away");
    // "lost" is what was open, "gone" what is taken away with it, and "there" the twin that must
    // not be opened instead. The twin lies beside it, or is open itself, or is on another disk.
    const struct {
        const char *lost, *gone, *there;
        bool open, otherdisk;
    } cases[] = {{"work/copy.zubpat", "work/copy.zubpat", "work/song.zubpat", false, false},
                 {"copy/song.zubpat", "copy", "work/song.zubpat", true, false},
                 {"copy/song.zubpat", "copy", "mirror/song.zubpat", false, true}};
    const fs::path disk = "/dev/shm/zub-mirror-" + std::to_string(getpid());
    for (const auto& each : cases) {
        SCOPED_TRACE(each.there);
        if (each.otherdisk) {
            struct stat here {
            }, other{};
            std::error_code failed;
            // Goes on without this case if the folder can't be made, or if it turns out to be on
            // the same disk as the test's folder, as then it would test something else.
            if (!fs::create_directory(disk, failed) || stat(disk.c_str(), &other) ||
                stat(folder.c_str(), &here) || here.st_dev == other.st_dev)
                continue; // there is none
            fs::create_directory_symlink(disk, folder / "mirror");
        }
        write(each.there, read("song.zubpat"));
        fs::create_directories((folder / each.lost).parent_path());
        fs::copy_file(folder / each.there, folder / each.lost);
        // Gives the copy the time of the other file. Name, length and date are then no help in
        // telling them apart.
        fs::last_write_time(folder / each.lost, fs::last_write_time(folder / each.there));
        const fs::path lost = each.lost, there = each.there;
        auto* const crashed = (_jpatcher*)fileload(lost.filename().c_str(), id(lost.parent_path()));
        show(crashed);
        if (each.open) {
            also = {(_jpatcher*)fileload("song.zubpat", id(there.parent_path()))};
            show(also[0]);
        }
        restart(crashed, each.gone, "far/away/gone");
        // Just those in "also" are opened again, as they are in the list and have their files. If
        // the twin had been taken for the lost one, there would be one more.
        EXPECT_EQ(documents().size(), before.size() + also.size());
        // These patchers are about to be freed, and the next round would otherwise put them into
        // its list.
        also.clear();
        close_all();
        fs::remove_all(folder / "far/away/gone");
        fs::remove_all(folder / "work");
    }
    fs::remove_all(disk);
}

// Its project may collect the files while it has unsaved edits: the list of what is open says where
// they belong now.
TEST_F(PatcherWorkspace, TellsWhenItsFileLiesElsewhere) {
    auto* const x = (_jpatcher*)fileload("song.zubpat", id());
    zubworkspace_addclient(zubworkspace_getglobal(), x);
    static int told;
    // Counts the calls that announce a change of the list. The former function is put back at the
    // end, because the pointer is shared.
    const auto before = std::exchange(
        g_zubworkspace_changed, +[] { ++told; });
    const t_pathid place = id("patchers");
    std::filesystem::rename(folder / "song.zubpat", folder / "patchers/song.zubpat");
    // Forgets what was announced until now, so that the count belongs to the new folder alone.
    told = 0;
    jpatcher_filename(x, "song.zubpat", place);
    EXPECT_GT(told, 0);
    g_zubworkspace_changed = before;
}

// A second program on the same desktop: the first one's patchers are open there, and not lost.
TEST_F(PatcherRestart, LeavesAloneWhatAProgramHoldsThatStillRuns) {
    char place[PATH_NAME_SIZE];
    path_toabsolutesystempath(g_editorlogs_folder, "", place);
    const std::filesystem::path kept = place;
    // Locks the file without waiting and returns it open, or -1 if somebody else has the lock.
    // Locks of flock belong to the opened file and not to the process, so the test can play the
    // other program within its own.
    const auto hold = [](const std::filesystem::path& lock) { // as another program would
        const int file = open(lock.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (file >= 0 && !flock(file, LOCK_EX | LOCK_NB))
            return file;
        close(file);
        return -1;
    };
    for (const bool runs : {true, false}) {
        SCOPED_TRACE(runs ? "it runs" : "it has ended");
        const int first = runs ? hold(kept / "session-0.lock") : -1;
        ASSERT_EQ(first >= 0, runs);
        auto* const edited = (_jpatcher*)fileload("song.zubpat", id());
        show(edited);
        move(edited, "a", 100);
        // With the lock held, nothing is asked or opened. Without it, the patcher comes back as
        // after any crash.
        EXPECT_EQ(restart(edited, "song.zubpat", "song.zubpat"),
                  runs ? "" : "There were unsaved edits in: song.zubpat");
        EXPECT_EQ(opened_beside(before) != nullptr, !runs);
        // The list and the lock belong to the program that runs and stay. After one that has ended
        // they are cleared away, once its patchers were taken over.
        for (const char* const each : {"session-0.lock", "session-0.list"})
            EXPECT_EQ(std::filesystem::exists(kept / each), runs) << each;
        symbol* log = ps_;
        dictionary_getsym(data, "logfilename"_sym, &log);
        // The log stays in both cases: the running program still writes to it, or else the
        // restored patcher goes on with it.
        EXPECT_TRUE(std::filesystem::exists(kept / log->name)) << "who has it open goes on with it";
        // Neither does anybody take what this one holds.
        const std::string own = "session-" + std::to_string(getpid()) + ".lock";
        ASSERT_TRUE(std::filesystem::exists(kept / own));
        // The program that is running here holds a lock with its own number, so another one that
        // starts now can't take its patchers. Ending the rescue removes it.
        EXPECT_EQ(hold(kept / own), -1);
        close_all();
        EXPECT_FALSE(std::filesystem::exists(kept / own));
        if (runs)
            close(first);
    }
}

// A program that was built from a patcher.
class StandaloneRestart : public PatcherRestart {
protected:
    void SetUp() override {
        // Makes a folder that looks like a built program and names it as the main bundle. This
        // comes before the other setup, so that everything after it, the folders of the settings
        // too, is asked for by the built program.
        write("Song.app/Contents/Resources/Song.zbf", "");
        g_mainbundle = bundle_get(folder / "Song.app");
        PatcherRestart::SetUp();
    }
    // The bundle is taken away last, so that closing still happens as in the built program.
    void TearDown() override {
        PatcherRestart::TearDown();
        g_mainbundle = nullptr;
    }
};

TEST_F(StandaloneRestart, LeavesTheEditorsWorkAlone) {
    ASSERT_EQ(single_check(), 1);
    auto* const edited = (_jpatcher*)fileload("song.zubpat", id());
    show(edited);
    move(edited, "a", 100);
    char place[PATH_NAME_SIZE];
    path_toabsolutesystempath(g_editorlogs_folder, "", place);
    // The list was left by an editor, so the built program asks nothing and lets both files lie
    // for the editor to find.
    EXPECT_EQ(restart(edited, "song.zubpat", "song.zubpat"), "");
    for (const char* const each : {"session-0.lock", "session-0.list"})
        EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(place) / each)) << each;
}

// Somebody who only played isn't told of edits, nor asked to save them.
TEST_F(PatcherRestart, HasAStarWhereTheLostPatcherHadOne) {
    // Three ways to change a patcher: a box that moves without a step, the same with a hidden item
    // of the toolbar, and a box that reports the change. Only the last one makes the patcher
    // dirty.
    enum How { by_itself, with_toolbar, told };
    for (const How how : {by_itself, with_toolbar, told}) {
        SCOPED_TRACE(how);
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        editorlog_writeall();
        const _rect rect{90, 0, 50, 20};
        _jbox* const box = jpatcher_getboxfromid(crashed, "a"_sym);
        // Unlike move(), this sets the place without the controller, as an object may do while it
        // plays.
        jbox_set_patching_rect(box, &rect);
        editorlog_writeall();
        if (how == with_toolbar)
            jpatcher_excludetoolbaritem(crashed, "grid"_sym);
        if (how == told)
            jbox_contentschanged(box);
        ASSERT_EQ(jpatcher_getdirty(crashed) != 0, how == told);
        EXPECT_EQ(restart(crashed, "song.zubpat", "song.zubpat"),
                  how == told ? "There were unsaved edits in: song.zubpat"
                              : "There were no unsaved edits in the open patchers.");
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        // The place comes back in each case, though only the reported change was an edit. The log
        // therefore has to carry more than what makes a patcher dirty.
        EXPECT_EQ(left(x, "a"), 90);
        EXPECT_EQ(jpatcher_getdirty(x) != 0, how == told);
        const Owned<_dictionary> file(dictionary_new());
        // The hidden item is asked for in what the patcher would save. It has to come back without
        // a star, as the lost patcher had none.
        jpatcher_toolbarmods_appendtodictionary(x, file.get());
        EXPECT_EQ(dictionary_hasentry(file.get(), "toolbarexclusions"_sym) != 0,
                  how == with_toolbar);
        EXPECT_TRUE(((jpatchercontroller*)x->controller)->logfolder); // for the next crash
        close_all();
    }
}

// As a view does with each letter, until somebody presses Return.
static void type(_jpatcher* x, const char* id, const char* text) {
    auto* const controller = (jpatchercontroller*)x->controller;
    _jbox* const box = jpatcher_getboxfromid(x, gensym(id));
    // The text field needs a view to be edited in, so the patcher must have been shown before. The
    // text is typed but not entered: the box still has its former object.
    object_method(box->textfield, "seteditview"_sym, jpatcher_get_firstview(x));
    jpatchercontroller_beginentertext(controller, box);
    type_text(controller, box, text);
}

TEST_F(PatcherRestart, BringsBackWhatIsBeingTyped) {
    // A comment or an empty box takes the text as far as it was typed. The box with "int 7" keeps
    // its object and its text, even though "in" stood there at the end.
    const struct {
        const char *id, *typed, *now;
    } cases[] = {{"t", "half a sentence", "half a sentence"},
                 {"new", "int 5", "int 5"},
                 {"i", "in", "int 7"}}; // half a name would cost its object
    for (const auto& each : cases) {
        SCOPED_TRACE(each.id);
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "textbox", "id": "t", "text": "words"}},
            {"box": {"zubclass": "newobj", "id": "new"}},
            {"box": {"zubclass": "newobj", "id": "i", "text": "int 7"}}]}})");
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        editorlog_writeall();
        type(crashed, each.id, each.typed);
        EXPECT_EQ(restart(crashed, "song.zubpat", "song.zubpat"),
                  "There were unsaved edits in: song.zubpat");
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        const Owned<_dictionary> record(dictionary_new());
        // Asks the box for what it would save, so the test sees the text that counts and not just
        // what a field displays.
        jbox_appendtodictionary(jpatcher_getboxfromid(x, gensym(each.id)), record.get());
        const char* text = "";
        dictionary_getstring(record.get(), "text"_sym, &text);
        EXPECT_STREQ(text, each.now);
        EXPECT_TRUE(jpatcher_getdirty(x)); // whoever closes it is asked
        close_all();
    }
}

// The object plays on, and its text is there for whoever wants to go on with it.
TEST_F(PatcherRestart, OffersWhatWasBeingTypedIntoAnObject) {
    // What happens after "int 7 8" was typed over "int 7": nothing more, a log with the whole
    // patcher, a saved file, the old text typed again, or another one entered. The last two leave
    // nothing to be offered.
    for (const char* const end : {"killed", "told anew", "saved", "typed back", "entered"}) {
        SCOPED_TRACE(end);
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "i", "text": "int 7"}}]}})");
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        move(crashed, "i", 100);
        type(crashed, "i", "int 7 8");
        editorlog_writeall();
        _jbox* const old = jpatcher_getboxfromid(crashed, "i"_sym);
        if (!strcmp(end, "told anew")) // all of the patcher
            editorlog_contentschanged((jpatchercontroller*)crashed->controller, nullptr);
        // Saving writes the file with "int 7". The edits are safe then, but the text that was
        // being typed isn't in the file and still has to be offered.
        if (!strcmp(end, "saved")) {
            ASSERT_EQ(jpatcher_saveto(crashed, nullptr, "song.zubpat", id(), 0), 0);
        }
        if (!strcmp(end, "typed back"))
            type_text((jpatchercontroller*)crashed->controller, old, "int 7");
        if (!strcmp(end, "entered"))
            jpatchercontroller_entertext(crashed->controller, old, 0, "int 9");
        posted();
        restart(crashed, "song.zubpat", "song.zubpat");
        _jpatcher* const x = opened_beside(before);
        ASSERT_TRUE(x);
        const bool offered =
            posted().find("This was being typed here: int 7 8") != std::string::npos;
        // Both comparisons must be nonzero, so the offer is expected in the first three cases.
        EXPECT_EQ(offered, strcmp(end, "typed back") && strcmp(end, "entered"));
        static std::string typed;
        typed = "";
        // Takes the place of the view's own method and notes the box and the text that would be
        // put into it, so no real window has to be typed into.
        object_addmethod(
            jpatcher_get_firstview(x),
            (method) + [](void*, const _jbox* box,
                          const char* text) { typed = std::string(box->id->name) + ": " + text; },
            "insertboxtext", ATYPE_CANT, 0);
        if (offered)
            jpatcher_obtrusiveerror_linkclicked(x, "", "patcher:goontyping");
        sched_dequeue();
        EXPECT_EQ(typed, offered ? "i: int 7 8" : "");
        close_all();
    }
}

TEST_F(PatcherWorkspace, KeepsWhatIsBeingTypedWhenTheFileChanges) {
    _jpatcher* const x = open_tune();
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "textbox", "id": "t", "text": "words"}}]}})");
    // Has the part read its file again, so the text box is in it before the typing starts.
    jpatcher_filechanged(inside(x));
    object_method(inside(x), "allowmod"_sym);
    show(inside(x));
    EXPECT_FALSE(jpatcher_getdirty(inside(x)));
    type(inside(x), "t", "other words");
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    jpatcher_filechanged(inside(x));
    _jbox* const box = jpatcher_getboxfromid(inside(x), "t"_sym);
    // The new file has no boxes, but reading it now would take away the one that is being typed
    // into. The box stays, with the text as far as it has come.
    ASSERT_TRUE(box);
    EXPECT_STREQ((const char*)object_method(box->textfield, "getptr"_sym), "other words");
    // With the old words back there is no difference left, so the patcher isn't dirty even though
    // the typing never ended.
    type_text((jpatchercontroller*)inside(x)->controller, box, "words"); // as before
    EXPECT_FALSE(jpatcher_getdirty(inside(x)));
}

// The box that showed it can't, or is gone with the patcher around it.
TEST_F(PatcherRestart, BringsBackWhatWasEditedInABoxThatDoesNotFindIt) {
    // First the file in the box has another name, and opens by itself under it. Then the patcher
    // around it is gone, and verse.zubpat opens alone. At last the patcher around it is renamed
    // and found again, with the edits in its box.
    const struct {
        const char *renamed, *to, *opened;
    } cases[] = {{"verse.zubpat", "other.zubpat", "other.zubpat"},
                 {"tune.zubpat", "tune.old", "verse.zubpat"},
                 {"tune.zubpat", "other.zubpat", "other.zubpat"}}; // where the box finds it again
    for (const auto& each : cases) {
        SCOPED_TRACE(each.renamed + std::string(" ") + each.to);
        _jpatcher* const crashed = open_tune();
        object_method(inside(crashed), "allowmod"_sym);
        move(inside(crashed), "c", 90);
        EXPECT_EQ(restart(crashed, each.renamed, each.to),
                  std::string("There were unsaved edits in: ") + each.opened);
        _jpatcher* found = nullptr;
        for (_jpatcher* const x : documents())
            if (x->filename == gensym(each.opened))
                found = x;
        ASSERT_TRUE(found);
        // Where the document has a box "p", the edits are in the patcher that it shows; otherwise
        // the document is itself the edited file.
        if (jpatcher_getboxfromid(found, "p"_sym))
            found = inside(found);
        EXPECT_EQ(left(found, "c"), 90);
        EXPECT_TRUE(jpatcher_getdirty(found));
        close_all();
        // The next round writes its files anew, and a renamed one left here could be taken for the
        // one that it looks for.
        std::filesystem::remove(folder / each.to);
    }
}

// Messages have let the box show another file meanwhile, which may have been edited, too.
TEST_F(PatcherRestart, BringsBackWhatWasEditedInFilesThatABoxShowedByTurns) {
    // Asks for the patcher in the box by its index and not for the object, because "p" is a
    // bpatcher here.
    const auto inside = [](_jpatcher* x) {
        _jbox* const box = jpatcher_getboxfromid(x, "p"_sym);
        return box ? (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box, 0) : nullptr;
    };
    const auto show_file = [=](_jpatcher* x, const char* name) {
        const atom file = symbol_atom(name);
        object_method_typed(jpatcher_getboxfromid(x, "p"_sym), "replace"_sym, 1, (atom*)&file,
                            nullptr);
        return inside(x);
    };
    const struct {
        bool edited; // the second file
        bool known;  // the log tells of it
        const char* gone;
        const char* shown;
        bool former = false;
    } cases[] = {
        {false, false, "", "chorus.zubpat"},
        {true, false, "", "chorus.zubpat"},
        {false, true, "", "chorus.zubpat"},
        {true, true, "", "chorus.zubpat"},
        {false, false, "p", ""},
        {false, false, "chorus.zubpat", "verse.zubpat"},
        {true, false, "chorus.zubpat", "verse.zubpat"},
        {false, false, "", "chorus.zubpat", true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(std::string(each.gone) + (each.edited ? ", both edited" : "") +
                     (each.known ? ", logged" : ""));
        for (const std::string name : {"verse", "chorus"}) // no two are as large
            write(name + ".zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
                {"box": {"zubclass": "testbox", "id": "c", "patching_rect": [20, 20, 50, 20],
                         "hint": ")" + name +
                                        "\"}}]}}");
        write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "bpatcher", "id": "p", "name": "verse.zubpat"}}]}})");
        auto* const crashed = (_jpatcher*)fileload("tune.zubpat", id());
        show(crashed);
        // Written before any edit, the log knows of the box with its first file. In the other
        // rounds it begins when both files have been shown.
        if (each.known)
            editorlog_writeall();
        _jpatcher* part = inside(crashed);
        ASSERT_TRUE(part);
        object_method(part, "allowmod"_sym);
        move(part, "c", 90);
        // Exchanges the edited verse for the other file. From here on the edit at 90 belongs to a
        // patcher that the box no longer shows.
        part = show_file(crashed, "chorus.zubpat");
        ASSERT_TRUE(part);
        if (each.edited) {
            object_method(part, "allowmod"_sym);
            move(part, "c", 120);
        }
        const std::string chorus = read("chorus.zubpat");
        if (!strcmp(each.gone, "p"))
            write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
        else if (*each.gone)
            std::filesystem::remove(folder / each.gone);
        former = each.former;
        EXPECT_EQ(restart(crashed, "tune.zubpat", "tune.zubpat"),
                  "There were unsaved edits in: tune.zubpat");
        const auto opened = [&](const char* name) -> _jpatcher* {
            for (_jpatcher* const x : documents())
                if (x->filename == gensym(name) &&
                    std::find(before.begin(), before.end(), x) == before.end())
                    return x;
            return nullptr;
        };
        if (!*each.shown) { // a document of its own
            _jpatcher* const verse = opened("verse.zubpat");
            ASSERT_TRUE(verse);
            EXPECT_EQ(left(verse, "c"), 90);
            EXPECT_TRUE(jpatcher_getdirty(verse));
            close_all();
            continue;
        }
        _jpatcher* const x = opened("tune.zubpat");
        ASSERT_TRUE(x);
        ASSERT_TRUE(inside(x));
        EXPECT_STREQ(inside(x)->filename->name, each.shown);
        // Shows the files by turns, twice. The edits of each have to be there whenever its turn
        // comes, and an unedited chorus has to stay at 20 without a star.
        for (int i = 0; i < 2; ++i) {
            if (!*each.gone) {
                EXPECT_EQ(left(inside(x), "c"), each.edited ? 120 : 20);
                EXPECT_EQ(jpatcher_getdirty(inside(x)) != 0, each.edited);
                ASSERT_TRUE(show_file(x, "verse.zubpat"));
            }
            EXPECT_EQ(left(inside(x), "c"), 90);
            EXPECT_TRUE(jpatcher_getdirty(inside(x)));
            if (!*each.gone) {
                ASSERT_TRUE(show_file(x, "chorus.zubpat"));
            }
        }
        // The edits of the chorus had no file to go to, and the box fell back to the verse. They
        // aren't thrown away: when the file is there again at the next start, they are asked about
        // and opened on their own.
        if (*each.gone && each.edited) { // its edits wait for it
            object_free(x);
            rescue_end();
            write("chorus.zubpat", chorus);
            EXPECT_EQ(start(), "There were unsaved edits in: chorus.zubpat");
            _jpatcher* const back = opened_beside(before);
            ASSERT_TRUE(back);
            EXPECT_EQ(left(back, "c"), 120);
        }
        close_all();
    }
}

// Which no other document does, neither before nor after the crash.
TEST_F(PatcherWorkspace, FindsWhatAPatcherWithoutAFileHasWritten) {
    load_shippedboxes();
    // Opens a patcher that reads songs.txt as it begins, then takes its file away and calls it
    // "Untitled1". Two of these have the same name and no folder of their own to tell them apart.
    const auto open_untitled = [this] {
        write("new.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "c", "text": "coll @embed 0"}},
            {"box": {"zubclass": "newobj", "id": "l", "text": "loadmess read songs.txt"}}],
            "lines": [{"patchline": {"source": ["l", 0], "destination": ["c", 0]}}]}})");
        auto* const x = (_jpatcher*)fileload("new.zubpat", id());
        object_method(x, "filename"_sym, "", 0L, 0L);
        jpatcher_marksaved(x);
        object_method(x, "setname"_sym, "Untitled1"_sym);
        show(x);
        return x;
    };
    const auto tell = [](_jpatcher* x, const char* message) {
        send_text(jbox_get_object(jpatcher_getboxfromid(x, "c"_sym)), 0, message);
    };
    // Returns the last word of what the coll holds, taken from what it adds to the log, or an
    // empty text if it holds nothing.
    const auto rows = [](_jpatcher* x) {
        const Owned<_dictionary> d(new_record());
        object_method(jbox_get_object(jpatcher_getboxfromid(x, "c"_sym)), "appendprogress"_sym,
                      d.get());
        long count = 0;
        atom* atoms = nullptr;
        dictionary_getatoms(d.get(), "rows"_sym, &count, &atoms);
        return count ? std::string(atom_getsym(atoms + count - 1)->name) : "";
    };
    _jpatcher *const first = open_untitled(), *const second = open_untitled();
    tell(first, "store 1 first");
    tell(first, "write songs.txt");
    // The first one has written its songs, and the second must not find them, although both are
    // called the same and ask for the same name.
    tell(second, "read songs.txt");
    EXPECT_EQ(rows(second), "");
    static bool s_told;
    s_told = false;
    zubworkspace_addclient(zubworkspace_getglobal(), second);
    // Notes that the list of open patchers has to be written again. Storing a row doesn't need
    // that, but the first file that the patcher writes does, as the next start must know where it
    // is.
    g_zubworkspace_changed = [] { s_told = true; };
    tell(second, "store 1 second");
    EXPECT_FALSE(s_told);
    tell(second, "write songs.txt");
    EXPECT_TRUE(s_told); // the list of open patchers names its folder
    g_zubworkspace_changed = nullptr;
    // Empties the coll before reading, so that "first" can only have come from the file. It also
    // shows that the second patcher has not written over it.
    tell(first, "clear");
    tell(first, "read songs.txt");
    EXPECT_EQ(rows(first), "first");
    // An edit, so that the patcher without a file has something to lose and gets a record.
    move(first, "c", 100);
    editorlog_writeall();
    jpatcher_getzubworkspacedata(first, data);
    object_free(second);
    const auto before = documents();
    jpatcher_restorefromzubworkspace(data, 1);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    // The "loadmess" reads as the patcher opens, so the folder has to be known before the objects
    // begin and not just afterwards.
    EXPECT_EQ(rows(x), "first"); // as it opened
    tell(x, "store 1 third");
    tell(x, "write songs.txt");
    tell(x, "clear");
    tell(x, "read songs.txt");
    EXPECT_EQ(rows(x), "third");
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
    posted();
}

// Settings that belong to somebody else, or a disk that was full from the beginning.
TEST_F(PatcherWorkspace, SaysWhileThereIsNoFolderForLogs) {
    t_pathid settings = 0;
    char place[PATH_NAME_SIZE];
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    ASSERT_EQ(path_toabsolutesystempath(settings, "", place), 0);
    const std::filesystem::path logs = std::filesystem::path(place) / "Recovered Edits";
    std::filesystem::remove_all(logs);
    // A plain file with the name of the folder keeps the folder from being made.
    std::ofstream{logs}; // is in the way
    rescue_begin();
    auto* const x = (_jpatcher*)fileload("song.zubpat", id());
    show(x);
    posted();
    move(x, "a", 100);
    editorlog_writeall();
    EXPECT_NE(posted().find("they can't be logged"), std::string::npos);
    std::filesystem::remove(logs);
    const auto* const controller = (jpatchercontroller*)x->controller;
    // Waits up to 1000 times 10 milliseconds for the log to find its folder. The queue is run in
    // between, because the next attempt is made from there.
    for (int i = 0; i < 1000 && !controller->logfolder; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        sysqelem_dequeue(); // all that runs while a message is paused
    }
    writing_finish();
    // The edit was made while nothing could be written. The log that begins now has to hold the
    // whole patcher, since the steps before it are in no file.
    _dictionary* const whole = editorlog_whole(controller->logname);
    EXPECT_TRUE(whole);
    object_free(whole);
    object_free(x);
    rescue_end();
    posted();
}

TEST_F(PatcherWorkspace, KeepsEditsThatCouldNotBeSaved) {
    const std::string song = read("song.zubpat");
    // In the one round the program ends after it has said that it will save, and is restored once
    // before the real check. In the other the saving itself fails. Both times the log has
    // announced a saving that never took place and must still count.
    for (const bool ended : {false, true}) {
        SCOPED_TRACE(ended ? "the program ended before" : "the disk was full");
        write("song.zubpat", song);
        auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
        show(crashed);
        move(crashed, "a", 100);
        editorlog_writeall();
        dictionary_clear(data);
        jpatcher_getzubworkspacedata(crashed, data);
        if (ended) {
            editorlog_willsave(crashed);
            jpatcher_restorefromzubworkspace(data, 1);
        } else {
            // Lets writing fail while it exists, which is until the end of this branch, so the log
            // can be written normally afterwards.
            const FullDisk full(1);
            EXPECT_NE(jpatcher_saveto(crashed, nullptr, "song.zubpat", id(), 0), 0);
        }
        writing_finish();
        write("song.zubpat", song + "\n"); // by another program, before the next crash
        const auto before = documents();
        jpatcher_restorefromzubworkspace(data, 1);
        // The file has changed since, so the edits come in a copy without a file, and the patcher
        // with the file is passed over.
        _jpatcher* const x = opened_beside(before, false); // a copy
        ASSERT_TRUE(x);
        EXPECT_EQ(left(x, "a"), 100);
        EXPECT_TRUE(jpatcher_getdirty(x));
    }
    posted();
}

TEST_F(PatcherWorkspace, BringsTypedBoxesBackAsWideAsTheyWere) {
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "verse"}}]}})");
    auto* const crashed = (_jpatcher*)fileload("song.zubpat", id());
    show(crashed);
    _jpatcher* const verse = inside(crashed);
    ASSERT_TRUE(jpatcher_is_patcher(verse));
    object_method(verse, "allowmod"_sym);
    show(verse);
    // The record has a place but no width, as for a box that somebody makes to type into. Its
    // width comes from the text that is entered.
    _dictionary* const record =
        parse(R"({"box": {"zubclass": "newobj", "id": "n", "patching_position": [20, 20]}})");
    atom made;
    atom_setobj(&made, record);
    jpatchercontroller_newobjects(verse->controller, 0, 1, &made);
    object_free(record);
    _jbox* box = (_jbox*)jpatcher_getnthobject(verse, 0);
    ASSERT_TRUE(box);
    // The id is kept instead of the pointer, because entering the text can replace the box.
    symbol* const name = box->id;
    jpatchercontroller_beginentertext(verse->controller, box);
    jpatchercontroller_entertext(verse->controller, box, 1, "t bang bang bang bang bang bang");
    const double width = jpatcher_getboxfromid(verse, name)->patching_rect.width;
    EXPECT_GT(width, 80);
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "other"}}]}})");
    // The file changes after the edit. The log then has to carry the typed box over into a part
    // that is read from another file than the one it was made in.
    jpatcher_filechanged(verse);
    editorlog_writeall();
    object_method(crashed, "getzubworkspacedata"_sym, data);

    const auto before = documents();
    object_method(crashed, "restorefromzubworkspace"_sym, data, 1L);
    _jpatcher* const x = opened_beside(before);
    ASSERT_TRUE(x);
    show(inside(x));
    // Boxes may get their final size when they are about to be seen, so the width is compared
    // after that has happened.
    jpatcher_update_boxes_before_vis(inside(x));
    const _jbox* const back = jpatcher_getboxfromid(inside(x), name);
    ASSERT_TRUE(back);
    EXPECT_EQ(back->patching_rect.width, width);
    posted();
}

// Nobody edited the patcher around it.
TEST_F(PatcherWorkspace, LogsNothingWhenAnObjectIsReadAgain) {
    // Writes the file with one outlet and whatever else is handed over, which has to begin with a
    // comma as it follows the first box.
    const auto write_verse = [this](const char* more) {
        write("verse.zubpat", std::string(R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "outlet", "id": "o"}})") +
                                  more + "]}}");
    };
    write_verse("");
    write("tune.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "p", "text": "verse"}},
        {"box": {"zubclass": "newobj", "id": "t", "text": "t b"}}],
        "lines": [{"patchline": {"source": ["p", 0], "destination": ["t", 0]}}]}})");
    auto* const x = (_jpatcher*)fileload("tune.zubpat", id());
    show(x);
    ASSERT_EQ(linklist_getsize(x->lines), 1);
    write_verse(R"(, {"box": {"zubclass": "testbox", "id": "c"}})");
    // The file has got another box, and the patcher in "p" is read again. The cord from its outlet
    // has to be there afterwards, though nobody has drawn it anew.
    jpatcher_filechanged(inside(x));
    EXPECT_TRUE(jpatcher_getboxfromid(inside(x), "c"_sym));
    EXPECT_EQ(linklist_getsize(x->lines), 1);
    editorlog_writeall();
    // Waits for the writing, so that an empty folder means that there was nothing to log and not
    // that a log was still on its way.
    writing_finish();
    EXPECT_EQ(listing("logs"), "");
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
