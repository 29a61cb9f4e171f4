/*
 * Checks how boxes become parameters of their patcher and stay so through saving, loading, undo,
 * pasting and packing. The tests make dials or shipped boxes, change them through attributes,
 * messages or the patcher's controller, and compare the box's own value with the parameter's
 * liveval, the names in the hub and the saved JSON. Boxes that come back from a file, an undo or a
 * paste are new objects, so they are looked up again by id or long name. Where registering has to
 * wait until the boxes are there, g_loader_inlowload is raised while they are made and lowered
 * before the loadbang runs.
 */
#include "kernel/upcalls.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/saving/patcherfile.h"
#include "tests/parameters/support/dial.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "zub/format.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"
#include "zub/loader.h"

#include <set>
#include <thread>
#include <tuple>

using Registration = DialTest;

TEST_F(Registration, MakesNamesUnique) {
    _jpatcher* const patcher = new_patcher();
    std::string all;
    for (int i = 0; i < 3; ++i)
        all += name(new_dial(patcher)) + " ";
    EXPECT_EQ(all, "level level[1] level[2] ");

    _jpatcher* const other = new_patcher();
    EXPECT_EQ(name(new_dial(other)), "level") << "names belong to their top patcher";
    // With level, level[4], level[6] and level[7] taken, the next one is level[8]: counting goes
    // on past the highest number, and the gaps at 1 to 3 and at 5 stay open. The stem of pan is
    // another one, so it doesn't count.
    for (const char* taken : {"level[4]", "level[6]", "level[7]", "pan"})
        new_dial(other, {.name = taken});
    EXPECT_EQ(name(new_dial(other)), "level[8]");

    // A file with half a character would be read as one in an older encoding.
    const std::string start(255, 'x'), longname = start + "\u00e4";
    new_dial(other, {.name = longname.c_str()});
    // The name is 255 times x and the two bytes that UTF-8 needs for the last letter, 257 bytes
    // together. To make room for the number that letter goes as a whole, which leaves the 255 x
    // and then [1].
    EXPECT_EQ(name(new_dial(other, {.name = longname.c_str()})), start + "[1]");
}

// In a patcher with arguments, as an abstraction or one that lies embedded in a box.
TEST_F(Registration, TakesItsNameFromArgumentsAndKeepsThePlaceholderInFiles) {
    // A placeholder's number is its index in this list: #1 is "pitch" and #2 is the number 3,
    // which becomes the text "3". The item at index 0 is there so that the others have their
    // places.
    _jpatcher* const patcher = new_patcher(R"({"arguments": [0, "pitch", 3]})");
    const struct {
        const char *id, *typed, *name;
    } cases[] = {{"obj-1", "#1", "pitch"},
                 {"obj-2", "#1", "pitch[1]"}, // another one has that name
                 {"obj-3", "#2", "3"},
                 {"obj-4", "#1 low", "pitch low"}};
    for (const auto& c : cases)
        new_dial(patcher, {.name = c.typed, .id = c.id});
    // Boxes are looked up by id at each use, because the undo below puts new objects in the place
    // of the removed ones.
    const auto find = [=](const char* id) { return jpatcher_getboxfromid(patcher, gensym(id)); };
    // Looks for the name in the part of the box's record that holds the parameter's settings. The
    // closing quote belongs to what is searched, or "#1" would also be found in "#1 low".
    const auto has = [&](const char* id, const char* longname) {
        return saved_box(find(id), "saved_attribute_attributes")
                   .find(std::string(R"("parameter_longname":")") + longname + '"') !=
               std::string::npos;
    };
    // The first round checks the boxes as they were made, then removes two of them and undoes
    // that. The second round checks the same things again, so obj-2 must get back pitch[1], and
    // its placeholder must still be what is saved.
    for (const char* when : {"made", "undone"}) {
        SCOPED_TRACE(when);
        for (const auto& c : cases) {
            EXPECT_EQ(name(find(c.id)), c.name);
            EXPECT_TRUE(has(c.id, c.typed)) << saved_box(find(c.id));
            // The name that the argument gave must not get into the record, or the box would keep
            // "pitch" when its patcher is opened with another argument.
            EXPECT_EQ(saved_box(find(c.id)).find("pitch"), std::string::npos);
        }
        // Nor does the patcher's own list have them, as it would give it to others.
        _dictionary* const list = dictionary_new();
        object_method(hub(patcher), "appendtodictionary"_sym, list);
        EXPECT_EQ(json(list).find("pitch"), std::string::npos) << json(list);
        EXPECT_NE(json(list).find(R"("obj-4":["#1 low",)"), std::string::npos) << json(list);
        object_free(list);
        const atom gone[] = {symbol_atom("obj-2"), symbol_atom("obj-3")};
        jpatchercontroller_removeobjects(jpatcher_get_controller(patcher), 2, gone);
        ASSERT_EQ(find("obj-2"), nullptr);
        jpatchercontroller_undo(jpatcher_get_controller(patcher));
    }
    // A name that is set by hand takes the place of the placeholder, so from here on the record
    // has "volume" and no longer "#1".
    object_attr_setsym(find("obj-2"), "_parameter_longname"_sym, "volume"_sym);
    EXPECT_TRUE(has("obj-2", "volume"));
}

TEST_F(Registration, TurnsABoxIntoAParameterAndBack) {
    _jpatcher* const patcher = new_patcher();
    // A dial without a parameter. When it becomes one, its scripting name is what the long name is
    // taken from.
    dial* const x = plain_dial(patcher, R"({"varname": "volume"})");
    x->value = 42;
    object_attr_setlong(x, "parameter_enable"_sym, 1);
    ASSERT_TRUE(object_parameter_is_initialized(x));
    EXPECT_EQ(name(x), "volume");
    // The type and the range come before the initial value. As 42 lies between 10 and 100, neither
    // of them moves the value, and enabling the initial value then stores the present 42.
    object_attr_setlong(x, "_parameter_type"_sym, PARAMETER_TYPE_INT);
    atom range[2];
    atom_setlong(range, 10);
    atom_setlong(range + 1, 100);
    object_attr_setvalueof(x, "_parameter_range"_sym, 2, range);
    object_attr_setlong(x, "_parameter_unitstyle"_sym, UNITS_PERCENT);
    object_attr_setlong(x, "_parameter_initial_enable"_sym, 1);
    EXPECT_EQ(x->value, 42);
    EXPECT_EQ(setting(x, "parameter_range"), "10 100");
    EXPECT_EQ(setting(x, "parameter_initial"), "42.");
    char* text = nullptr;
    EXPECT_EQ(object_parameter_string_get(x, &text, parameter(x)->liveval), 0);
    EXPECT_STREQ(text, "42 %");
    // The string was allocated for the caller, who has to free it.
    sysmem_freeptr(text);

    // A file would not bring it back without the parameter.
    object_attr_setsym(x, "annotation_name"_sym, "Tone"_sym);
    // Giving up the parameter empties annotation_name, but the settings are kept for the time when
    // the box becomes a parameter again.
    object_attr_setlong(x, "parameter_enable"_sym, 0);
    EXPECT_FALSE(object_parameter_is_parameter(x));
    EXPECT_EQ(object_attr_getsym(x, "annotation_name"_sym), ps_);
    EXPECT_EQ(x->value, 42);
    // Turned while there is no parameter. The stored initial value is still 42, so the 43 that is
    // found afterwards shows that enabling takes what the dial has at present and doesn't go back
    // to the initial value.
    turn(x, 43);
    object_attr_setlong(x, "parameter_enable"_sym, 1);
    EXPECT_EQ(object_attr_getsym(x, "annotation_name"_sym), "Tone"_sym);
    EXPECT_EQ(name(x), "volume");
    EXPECT_EQ(x->value, 43);
    EXPECT_EQ(parameter(x)->liveval, 43);
    EXPECT_EQ(setting(x, "parameter_range"), "10 100");
}

TEST_F(Registration, TellsParametersWhatMessagesSet) {
    _jpatcher* const patcher = new_patcher();
    // The same messages go to a dial with a parameter whose range ends at 100 and to one without,
    // so the last two columns differ just where the parameter has a say: 200 becomes 100 for the
    // first and stays 200 for the second.
    dial* const x = new_dial(patcher, {.max = 100});
    dial* const plain = plain_dial(patcher);
    const struct {
        const char* message;
        atom argument;
        double value, withoutparameter;
    } cases[] = {{"int", long_atom(42), 42, 42},
                 {"float", float_atom(21), 10.5, 21}, // halved on its way
                 {"list", float_atom(7), 7, 7},
                 {"int", long_atom(200), 100, 200}}; // no parameter leaves its range
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        // The message takes a pointer to atoms that may be changed, and the table is const, so a
        // copy is sent.
        atom argument = c.argument;
        for (dial* const each : {x, plain})
            object_method_typed(each, gensym(c.message), 1, &argument, nullptr);
        EXPECT_EQ(x->value, c.value);
        // The dial and its parameter keep a value each. A message that reached just the dial would
        // leave liveval at the value of the case before.
        EXPECT_EQ(parameter(x)->liveval, c.value);
        EXPECT_EQ(plain->value, c.withoutparameter);
    }
}

TEST_F(Registration, FollowsTheScriptingName) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher);
    // The parameter's own object, where the attribute has no leading underscore. The box offers
    // the same settings with one, as in _parameter_longname below.
    void* const valueof = object_attr_get(x, "valueof"_sym);
    object_attr_setlong(valueof, "parameter_linknames"_sym, 1);
    jbox_set_varname(x, "tone"_sym);
    EXPECT_EQ(name(x), "tone");
    // The link works both ways: above, the scripting name set the long name, and here the long
    // name sets the scripting name.
    object_attr_setsym(x, "_parameter_longname"_sym, "depth"_sym);
    EXPECT_STREQ(jbox_get_varname(x)->name, "depth");
    // One name in the hub, so the parameter was renamed and the old name didn't stay behind as a
    // second entry.
    EXPECT_EQ(names(patcher), "depth");
    set(x, 9);
    object_attr_setsym(x, "_parameter_longname"_sym, "deeper"_sym);
    EXPECT_EQ(x->value, 9) << "a new name brings no other value";
}

TEST_F(Registration, LinksTheNamesAtOnceWhereverItIsSet) {
    // Linking has to choose between two names. With a scripting name that one wins, and "depth
    // tone" becomes "tone tone". With an empty one the long name is copied, and "depth " becomes
    // "depth depth".
    for (const char* scripted : {"", "tone"}) {
        _jpatcher* const patcher = new_patcher();
        show(patcher);
        dial* const x = new_dial(patcher, {.name = "depth"});
        jbox_set_varname(x, gensym(scripted));
        void* const controller = jpatcher_get_controller(patcher);
        const atom on = long_atom(1);
        // Gives the long name and the scripting name in one string, so that a single comparison
        // covers both. The box may have no scripting name at all, hence the check for null.
        const auto names = [&] {
            const symbol* const known = jbox_get_varname(x);
            return name(x) + " " + (known ? known->name : "");
        };
        const std::string before = names();
        const std::string linked = *scripted ? "tone tone" : "depth depth";
        // Set through the controller and not on the box, which makes it a step that can be undone.
        // That step has to hold the changed name as well as the switch, or undo would leave the
        // two names equal.
        jpatchercontroller_setparameterattr(controller, "depth"_sym, "parameter_linknames"_sym, 1,
                                            &on);
        EXPECT_EQ(names(), linked);
        jpatchercontroller_undo(controller);
        EXPECT_EQ(names(), before);
        jpatchercontroller_redo(controller);
        EXPECT_EQ(names(), linked);
        object_free(patcher);
    }
}

// Another box has the parameter's name, so the linked box got the next one that was free.
TEST_F(Registration, BringsBackTheScriptingNamesOfLinkedBoxes) {
    // Undo puts the boxes back one after the other, so the linked one is tried in both places. If
    // it came back first and took the next free name, it would get depth[1], which belongs to the
    // other box.
    for (const bool linkedfirst : {true, false}) {
        _jpatcher* const patcher = new_patcher();
        show(patcher);
        jbox_set_varname(new_dial(patcher), "depth"_sym);
        dial* const one = new_dial(patcher);
        dial* const two = new_dial(patcher);
        dial *const linked = linkedfirst ? one : two, *const other = linkedfirst ? two : one;
        jbox_set_varname(other, "depth[1]"_sym);
        object_attr_setlong(linked, "_parameter_linknames"_sym, 1);
        // The scripting names depth and depth[1] are taken by now, so the linked box gets
        // depth[2], while no parameter has the long name depth yet.
        object_attr_setsym(linked, "_parameter_longname"_sym, "depth"_sym);
        ASSERT_STREQ(jbox_get_varname(linked)->name, "depth[2]");
        // The ids are noted before the boxes are removed, since the pointers are of no use after
        // that.
        symbol *const id = jbox_get_id(linked), *const otherid = jbox_get_id(other);
        atom both[2];
        atom_setobj(both, one);
        atom_setobj(both + 1, two);
        jpatchercontroller_removeobjects(jpatcher_get_controller(patcher), 2, both);
        jpatchercontroller_undo(jpatcher_get_controller(patcher));
        EXPECT_STREQ(jbox_get_varname(jpatcher_getboxfromid(patcher, id))->name, "depth[2]");
        EXPECT_STREQ(jbox_get_varname(jpatcher_getboxfromid(patcher, otherid))->name, "depth[1]");
        object_free(patcher);
    }
}

TEST_F(Registration, LinksTheNamesFromAnyThread) {
    dial* const x = new_dial(new_patcher());
    // The attribute is set on a thread of its own, which is joined before anything is read. What
    // the change left for the queue is then done by run_queue, and only after that do both names
    // have to agree.
    std::thread([=] { object_attr_setlong(x, "_parameter_linknames"_sym, 1); }).join();
    run_queue();
    EXPECT_EQ(name(x), jbox_get_varname(x)->name);
}

// As a file is loaded: parameters register when all boxes are there.
static _jpatcher* load(_dictionary* d) {
    // Has to be raised before the patcher is made, since its boxes are made along with it, and
    // lowered before the parameters are registered below. The dictionary stays with the caller,
    // who may free it once this returns, and the patcher is the caller's, too.
    g_loader_inlowload = 1;
    atom a;
    atom_setobj(&a, d);
    auto* const patcher = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &a);
    g_loader_inlowload = 0;
    jpatcher_loadbang_parameter(patcher);
    return patcher;
}

TEST_F(Registration, GivesAReloadedPatcherItsParametersBack) {
    _jpatcher* const patcher = new_patcher();
    dial* const a = new_dial(patcher, {.name = "cutoff",
                                       .min = -2000,
                                       .max = -1000,
                                       .more = R"(, "parameter_exponent": 3., "parameter_order": 2,
                                                  "parameter_shortname": "Cut")"});
    // Asks for a name that is taken and so becomes cutoff[1]. The file has to keep that number
    // with the right box, or the two would change places when it is loaded.
    dial* const b = new_dial(patcher, {.name = "cutoff", .type = PARAMETER_TYPE_INT});
    set(a, -1500);
    set(b, 12);
    for (dial* x : {a, b})
        object_attr_setlong(x, "_parameter_initial_enable"_sym, 1); // keeps the present value
    _dictionary* const container = dictionary_new();
    jpatcher_appendtodictionary(patcher, container);
    void* saved = nullptr;
    // The inner dictionary belongs to the container, so the container is freed only after the
    // patcher has been loaded from it.
    ASSERT_EQ(dictionary_getdictionary(container, "patcher"_sym, &saved), 0);
    const std::string before = json((_dictionary*)saved);
    // An entry has the box's id as its key and holds the long name, the short name and the order.
    EXPECT_NE(before.find(R"("parameters":{"obj-1":["cutoff","Cut",2],"obj-2":["cutoff[1]",)"),
              before.npos)
        << before;

    _jpatcher* const again = load((_dictionary*)saved);
    ASSERT_TRUE(again);
    // The names come in the hub's order and not by id: cutoff belongs to obj-1 but has order 2, so
    // it stands last.
    EXPECT_EQ(names(again), "cutoff[1] cutoff");
    auto* const first = (dial*)jpatcher_getboxfromid(again, "obj-1"_sym);
    auto* const second = (dial*)jpatcher_getboxfromid(again, "obj-2"_sym);
    EXPECT_EQ(name(first), "cutoff");
    // The values travel as initial values, which were enabled above. A range below zero shows that
    // -1500 isn't pulled up to 0 on the way.
    EXPECT_EQ(first->value, -1500);
    EXPECT_EQ(second->value, 12);
    EXPECT_EQ(setting(first, "parameter_range"), "-2000. -1000.");
    EXPECT_EQ(setting(first, "parameter_exponent"), "3.");
    EXPECT_EQ(setting(first, "parameter_order"), "2");
    EXPECT_EQ(setting(second, "parameter_type"), "1");
    object_free(container);
    object_free(again);
}

// The file around it keeps what is set there: one setting depends on another.
TEST_F(Registration, KeepsTheSettingsOfAPatcherWithAFileOfItsOwn) {
    const TestFolder folder;
    folder.write("knobs.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "obj-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "shape"}}}},
        {"box": {"zubclass": "dial", "id": "obj-2", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "depth"}}}},
        {"box": {"zubclass": "dial", "id": "obj-3", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "rate"}}}}]}})");
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "knobs"}}]}})");
    auto* song = (_jpatcher*)fileload("song.zubpat", folder.id());
    ASSERT_NE(song, nullptr);
    // Finds a dial inside the knobs box by its long name, starting from the song. It holds song by
    // reference, so after the song has been loaded again it searches the new one. A parameter
    // without an owner gives null.
    const auto knob = [&](const char* name) {
        auto* const p = (param_object*)object_parameter_get_param_object(song, gensym(name));
        return p ? (dial*)p->owner : nullptr;
    };
    dial *const shape = knob("shape"), *const depth = knob("depth"), *const rate = knob("rate");
    ASSERT_TRUE(shape && depth && rate);
    atom items[3];
    for (int i = 0; const char* item : {"sine", "saw", "noise"})
        atom_setsym(items + i++, gensym(item));
    // The type has to come before the range, as a list of names is a range only for an enum.
    // Loading must keep to that order as well, or "sine saw noise" wouldn't come back.
    object_attr_setlong(shape, "_parameter_type"_sym, PARAMETER_TYPE_ENUM);
    object_attr_setvalueof(shape, "_parameter_range"_sym, 3, items);
    // Setting an initial value also enables it, which is checked after loading. For rate below it
    // goes the other way round: enabling stores the present 12.
    object_attr_setfloat(depth, "_parameter_initial"_sym, 42);
    set(rate, 12);
    object_attr_setlong(rate, "_parameter_initial_enable"_sym, 1); // keeps the present value
    // Just the song is written. What was set on the dials therefore has to be in the song's own
    // file, while knobs.zubpat still describes them as they were.
    EXPECT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", folder.id(), 0), 0);
    object_free(song);

    song = (_jpatcher*)fileload("song.zubpat", folder.id());
    ASSERT_NE(song, nullptr);
    ASSERT_TRUE(knob("shape") && knob("depth") && knob("rate"));
    EXPECT_EQ(setting(knob("shape"), "parameter_range"), "sine saw noise");
    EXPECT_EQ(setting(knob("depth"), "parameter_initial"), "42.");
    EXPECT_EQ(setting(knob("depth"), "parameter_initial_enable"), "1");
    EXPECT_EQ(setting(knob("rate"), "parameter_initial"), "12.");
    EXPECT_EQ(setting(knob("rate"), "parameter_initial_enable"), "1");
    // After loading, the dials stand at their initial values, though nothing has set them in this
    // song.
    EXPECT_EQ(knob("depth")->value, 42);
    EXPECT_EQ(knob("rate")->value, 12);
    object_free(song);
}

// The box is made anew, and its file knows nothing of what was set here.
TEST_F(Registration, KeepsTheSettingsOfAPatcherWithAFileThatIsPackedOrCopied) {
    const TestFolder folder;
    folder.write("knobs.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "obj-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "shape"}}}}]}})");
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "knobs"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "knobs"}}]}})");
    auto* const song = (_jpatcher*)fileload("song.zubpat", folder.id());
    ASSERT_NE(song, nullptr);
    // Describes each parameter that has an owner as "name exponent value". The queue is run first,
    // as edits may leave work there, and the set sorts the strings, so that the order in which
    // boxes were put back makes no difference.
    const auto knobs = [&] {
        run_queue();
        std::set<std::string> all;
        for (const param_object* p : param_hub_parameters(hub(song)))
            if (const auto* const x = (dial*)p->owner)
                all.insert(p->longname->name + (" " + std::to_string((long)p->exponent)) + " " +
                           std::to_string((long)x->value));
        return testing::PrintToString(all);
    };
    // Both boxes load the same file, so their dials are called shape and shape[1], and the second
    // keeps its number when the first is renamed. The settings differ throughout: form gets
    // exponent 3 and value 30, tone gets 4 and 40, so a mix-up of the two would show.
    for (const auto& [old, name, value] :
         {std::tuple("shape", "form", 3), {"shape[1]", "tone", 4}}) {
        auto* const p = (param_object*)object_parameter_get_param_object(song, gensym(old));
        ASSERT_TRUE(p && p->owner) << old;
        object_attr_setlong(p->owner, "_parameter_exponent"_sym, value);
        object_attr_setsym(p->owner, "_parameter_longname"_sym, gensym(name));
        set(p->owner, 10 * value);
    }
    const std::string before = knobs();
    EXPECT_EQ(before, R"({ "form 3 30", "tone 4 40" })");

    void* const x = jpatcher_get_controller(song);
    // Collected anew before an edit, because edits put other boxes in the place of the old ones:
    // after encapsulate there is a single box that holds the two.
    const auto boxes = [&] {
        std::vector<atom> all;
        for (const linklistelem* e = jpatcher_boxlist(song)->head; e; e = e->next)
            atom_setobj(&all.emplace_back(), e->thing);
        return all;
    };
    // The edits build on one another: the first packs both boxes into one, the second takes them
    // out again, and the third cuts them. The paste then brings them back, so that the settings
    // can be compared after this edit, too.
    for (const char* edit : {"encapsulate", "deencapsulate", "cut"}) {
        std::vector<atom> all = boxes();
        object_method_typed(x, gensym(edit), (long)all.size(), all.data(), nullptr);
        if (all.size() == 2 && !strcmp(edit, "cut"))
            jpatchercontroller_paste(x);
        EXPECT_EQ(knobs(), before) << edit;
    }
    // Goes back to the first step and then forward to the last; a result other than 0 means that
    // there are no more steps. Between the cut and the paste the patcher is empty, and at the
    // other stops the settings have to be complete.
    for (const auto step : {jpatchercontroller_undo, jpatchercontroller_redo})
        while (!step(x))
            EXPECT_TRUE(boxes().empty() || knobs() == before) << knobs();
    const atom one = boxes()[0];
    jpatchercontroller_duplicateboxes(x, 1, &one);
    // The copy gets a number of its own, as in "form[1] 3 30", hence the blank after the bracket.
    // A copy that had lost its settings would bring the name from its file, which is shape.
    EXPECT_NE(knobs().find("[1] "), std::string::npos) << knobs();
    EXPECT_EQ(knobs().find("shape"), std::string::npos) << knobs();
    object_free(song);
}

TEST_F(Registration, KeepsTheSettingsOfAPatcherThatIsPackedWhileItsFileIsMissing) {
    const TestFolder folder;
    folder.write("away.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "obj-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "shape"}}}}]}})");
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "knobs"}},
        {"box": {"zubclass": "bpatcher", "id": "obj-2", "name": "knobs.zubpat"}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "plugin"}}],
        "parameters": {"obj-1::obj-1": ["form", "form", 0], "obj-2::obj-1": ["tone", "tone", 1],
            "obj-3": ["pan", "pan", 2],
            "parameter_overrides": {"obj-1::obj-1": {"parameter_exponent": 3.0},
                                    "obj-2::obj-1": {"parameter_exponent": 4.0}}}}})");
    const auto load = [&] { return (_jpatcher*)fileload("song.zubpat", folder.id()); };
    // The order matters, as both rounds save to the same file: the second one loads what the first
    // has packed and unpacks it again.
    for (const bool packs : {true, false}) {
        SCOPED_TRACE(packs);
        _jpatcher* song = load();
        ASSERT_NE(song, nullptr);
        std::vector<atom> boxes;
        for (const linklistelem* e = jpatcher_boxlist(song)->head; e; e = e->next)
            atom_setobj(&boxes.emplace_back(), e->thing);
        object_method_typed(jpatcher_get_controller(song),
                            packs ? "encapsulate"_sym : "deencapsulate"_sym, (long)boxes.size(),
                            boxes.data(), nullptr);
        posted(); // what is missing
        EXPECT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", folder.id(), 0), 0);
        object_free(song);
        std::string file = folder.read("song.zubpat");
        // Blanks and line breaks go, so that the search below doesn't depend on how the file is
        // laid out.
        std::erase_if(file, [](char c) { return c == ' ' || c == '\n' || c == '\t'; });
        // The key is the path of ids down to the box. Packed, obj-3 has the id of the new box in
        // front of it, and unpacked it stands alone.
        EXPECT_NE(file.find(packs ? R"(::obj-3":["pan",)" : R"("obj-3":["pan",)"), file.npos);
        // With the file in its place the entries find their dials, which shows that the paths were
        // right for both. Pan isn't among them, since the box of the plug-in is still missing. The
        // file is moved away again below, so that the next round starts without it.
        std::filesystem::rename(folder.folder / "away.zubpat", folder.folder / "knobs.zubpat");
        song = load();
        std::set<std::string> all;
        for (const param_object* p : param_hub_parameters(hub(song)))
            all.insert(p->longname->name + (" " + std::to_string((long)p->exponent)));
        EXPECT_EQ(testing::PrintToString(all), R"({ "form 3", "tone 4" })");
        object_free(song);
        std::filesystem::rename(folder.folder / "knobs.zubpat", folder.folder / "away.zubpat");
    }
    posted();
}

// They stay in the file, as nobody can tell whether their box is only missing.
TEST_F(Registration, LeavesNewPatchersAloneWhenTheirParametersWereThoseOfADeletedOne) {
    const TestFolder folder;
    folder.write("knobs.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "dial", "id": "obj-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "shape"}}}}]}})");
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "away"}},
        {"box": {"zubclass": "bpatcher", "id": "obj-2", "name": "away.zubpat"}}],
        "parameters": {"obj-1::obj-1": ["form", "form", 0], "obj-2::obj-1": ["tone", "tone", 1],
            "parameter_overrides": {"obj-2::obj-1": {"parameter_exponent": 4.0}}}}})");
    const auto load = [&] { return (_jpatcher*)fileload("song.zubpat", folder.id()); };
    _jpatcher* song = load();
    ASSERT_NE(song, nullptr);
    const atom gone = symbol_atom("obj-2");
    // Removes the box but not its entries. A box made later may get the free id obj-2, and the
    // dial in it would then have the path obj-2::obj-1, which is still in the file.
    jpatchercontroller_removeobjects(jpatcher_get_controller(song), 1, &gone);
    EXPECT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", folder.id(), 0), 0);
    object_free(song);
    song = load();
    posted(); // what is missing
    _dictionary* const made = parse_record(R"({"zubclass": "bpatcher", "name": "knobs.zubpat"})");
    jpatchercontroller_createobject(jpatcher_get_controller(song), made, 0);
    object_free(made);
    const std::vector<param_object*>& all = param_hub_parameters(hub(song));
    // The entries that were left over are no parameters of the hub. The new dial has the name from
    // its own file, and its exponent is 1 and not the 4 that was saved for the deleted box.
    ASSERT_EQ(all.size(), 1u);
    EXPECT_STREQ(all[0]->longname->name, "shape");
    EXPECT_EQ(all[0]->exponent, 1);
    object_free(song);
}

// Its box belongs to a plug-in that is missing; what comes later with parameters is another matter.
TEST_F(Registration, KeepsWhatNobodyClaimedWhenBoxesArePasted) {
    _jpatcher* const source = new_patcher();
    new_dial(source, {.name = "pan"});
    _dictionary* const copied = dictionary_new();
    jpatcher_appendtodictionary(source, copied);
    void* boxes = nullptr;
    ASSERT_EQ(dictionary_getdictionary(copied, "patcher"_sym, &boxes), 0);

    _dictionary* const file = parse_record(R"({"fileversion": 1, "boxes": [], "parameters":
        {"obj-50": ["cutoff", "Cut", 2], "inherited_shortname": 1,
         "parameter_overrides": {"obj-50": {"parameter_enable": 1}}}})");
    _jpatcher* const patcher = load(file);
    ASSERT_TRUE(patcher);
    // The second paste finds pan taken and becomes pan[1]. Pasting registers new parameters, and
    // neither time may it use up or drop the entry that waits for obj-50.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(jpatchercontroller_pastefromdictionary(jpatcher_get_controller(patcher),
                                                         (_dictionary*)boxes, 0),
                  0);
    _dictionary* const saved = dictionary_new();
    jpatcher_appendtodictionary(patcher, saved);
    const std::string text = json(saved);
    for (const char* kept : {R"("obj-50":["cutoff","Cut",2])", R"("obj-50":{"parameter_enable":1})",
                             R"(["pan",)", R"(["pan[1]",)"})
        EXPECT_NE(text.find(kept), text.npos) << text;
    for (_dictionary* d : {copied, file, saved})
        object_free(d);
    object_free(patcher);
}

TEST_F(Registration, SendsInitialValuesInOrder) {
    _jpatcher* const patcher = new_patcher();
    std::string heard;
    g_loader_inlowload = 1;
    for (const char* name : {"a", "b"}) {
        dial* const x = new_dial(
            patcher, {.name = name,
                      .more = R"(, "parameter_initial_enable": 1, "parameter_initial": [0.0])"});
        // The function belongs to the dial and is freed with it. It is set after the dial has been
        // made and before the loadbang, so it hears the initial value when that is sent.
        x->react = new std::function<void(double)>([&heard, name](double) { heard += name; });
    }
    g_loader_inlowload = 0;
    jpatcher_loadbang_parameter(patcher);
    EXPECT_EQ(heard.size(), 2u) << "though the dials stand there already: " << heard;
    // Lets what is still under way run out before the string is cleared, so that only what
    // quicksetup sends is compared.
    pass_time(5);
    heard.clear();
    object_method(hub(patcher), "quicksetup"_sym);
    EXPECT_EQ(heard, "ab");
}

// The message that the value leads to may delete what holds the patcher.
TEST_F(Registration, MayLoseThePatcherByAnInitialValue) {
    // A patcher is opened either straight away or from the queue, and neither way may touch it
    // again after the value has been sent.
    for (const bool queued : {false, true}) {
        SCOPED_TRACE(queued);
        _jpatcher *const patcher = new_patcher(), *next = nullptr;
        g_loader_inlowload = 1;
        dial* const x = new_dial(
            patcher, {.more = R"(, "parameter_initial_enable": 1, "parameter_initial": [0.0])"});
        g_loader_inlowload = 0;
        x->react = new std::function<void(double)>([this, patcher, made = &next](double) {
            // Freeing the patcher frees the dial and with it this very function, so what is needed
            // afterwards is copied to the stack first.
            auto* const test = this; // what was captured goes with the dial
            _jpatcher** const to = made;
            object_free(patcher);
            *to = test->new_patcher(); // where the other one was, as a rule
            new_box(*to);
            loadbang_deleteobject(*to);
        });
        // Nothing may be left from the setup, neither in the queue nor in what has been heard, or
        // the check for silence at the end would count it.
        loadbang_clearqueue();
        banged();
        if (queued) {
            loadbang_queueobject(patcher);
            loadbang_dequeue();
        } else {
            loadbang_patcher(patcher);
        }
        // Set only if the initial value was sent and the patcher was deleted while it was being
        // opened.
        ASSERT_TRUE(next);
        EXPECT_EQ(banged(), "") << "this one isn't being opened";
    }
}

TEST_F(Registration, SurvivesUndo) {
    for (const bool inside : {false, true}) {
        SCOPED_TRACE(inside ? "in a subpatcher, which has steps of its own" : "");
        _jpatcher *const top = new_patcher(), *patcher = top;
        show(top);
        if (inside) {
            newobject_sprintf(top, "@zubclass newobj @text p @id s");
            patcher = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(top, "s"_sym));
        }
        // Takes the name level, so the dial under test becomes level[1], a name that it has to get
        // back with its number.
        new_dial(patcher, {.id = "other"});
        dial* const x = new_dial(patcher, {.max = 10,
                                           .more = R"(, "parameter_order": 3,
                                               "parameter_initial_enable": 1,
                                               "parameter_initial": [2.0])",
                                           .id = "mine"});
        const std::string name_before = name(x);
        set(x, 7);
        atom box;
        atom_setobj(&box, x);
        object_method_typed(jpatcher_get_controller(patcher), "removeobjects"_sym, 1, &box,
                            nullptr);
        ASSERT_FALSE(jpatcher_getboxfromid(patcher, "mine"_sym));
        // Changes the hub between the removal and the undo, so the old name can't come back merely
        // because nothing has happened since.
        new_dial(patcher, {.name = "unrelated"});
        ASSERT_EQ(jpatchercontroller_undo(jpatcher_get_controller(patcher)), 0);
        auto* const back = (dial*)jpatcher_getboxfromid(patcher, "mine"_sym);
        ASSERT_TRUE(back);
        EXPECT_EQ(name(back), name_before);
        // The value it had when it was removed, and not the initial value of 2, which is enabled
        // as well.
        EXPECT_EQ(back->value, 7);
        EXPECT_EQ(back->arrived, 1) << "what hangs on the box hasn't heard the value";
        EXPECT_EQ(parameter(back)->liveval, 7);
        EXPECT_EQ(setting(back, "parameter_order"), "3");
        EXPECT_EQ(setting(back, "parameter_range"), "0. 10.");
    }
}

// Whatever the step is called in the user's language; a plug-in gives nothing but a name. In files
// that say so the short name belongs to the box.
TEST_F(Registration, LetsABoxThatReplacesAnotherTakeItsNameOnly) {
    const struct {
        const char *kind, *name, *file, *shortname;
        bool inside = false; // a subpatcher
    } steps[] = {
        {"pastereplace", "Ersetzen", "{}", "Old"},
        {"", "Paste Replace", R"({"parameters": {"inherited_shortname": 1}})", "New"},
        {"Paste Replace", nullptr, "{}", "Old"},
        {"pastereplace", "Ersetzen", "{}", "Old", true},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        _dictionary* const file = parse_record(step.file);
        _jpatcher* const top = load(file);
        object_free(file);
        show(top);
        _jpatcher* patcher = top;
        if (step.inside) {
            newobject_sprintf(top, "@zubclass newobj @text p @id s");
            patcher = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(top, "s"_sym));
        }
        dial* const old =
            new_dial(patcher, {.max = 10,
                               .more = R"(, "parameter_order": 3, "parameter_shortname": "Old")",
                               .id = "a"});
        dial* const other = new_dial(
            patcher, {.name = "other", .max = 50, .more = R"(, "parameter_shortname": "New")"});
        set(old, 7);
        atom box, replace[2];
        atom_setobj(&box, other);
        // The new dictionary's pointer is written straight into the atom, whose type is then set
        // by hand. The dictionary belongs to the caller and is freed after the replacement.
        jpatchercontroller_copytodictionary(jpatcher_get_controller(patcher), 1, &box,
                                            (_dictionary**)&replace[0].value);
        replace[0].type = ATYPE_OBJ;
        atom_setobj(&replace[1], old);
        // The hook is global, so the old one is kept and put back right after the step. No ASSERT
        // may stand between, as it would leave the test with the hook still changed.
        const auto before = std::exchange(
            g_upcalls.localize_lookupstring, [](symbol*, symbol* name, const char** text) -> long {
                *text = name == "replace"_sym ? "Replace" : name->name; // as the menu says it
                return 0;
            });
        if (step.name)
            begin_step(jpatcher_get_controller(patcher), gensym(step.kind), step.name);
        else // as a plug-in does
            jpatchercontroller_begintransaction_localized(jpatcher_get_controller(patcher),
                                                          gensym(step.kind));
        // The arguments are the record of the new box and the box that has to go. The old pointer
        // isn't used after this, and the parameter is looked up by its name.
        jpatcher_replace(patcher, "replace"_sym, 2, replace);
        jpatchercontroller_endtransaction(jpatcher_get_controller(patcher));
        g_upcalls.localize_lookupstring = before;
        object_free(replace[0].value.as_obj);
        EXPECT_NE(names(top).find("level"), std::string::npos) << names(top);
        auto* const p = (param_object*)object_parameter_get_param_object(top, "level"_sym);
        ASSERT_TRUE(p && p->owner);
        // The old box gives the name, the order and the value of 7, the new one its range up to
        // 50. The short name comes from the old box unless the file has inherited_shortname.
        EXPECT_EQ(p->order, 3);
        EXPECT_EQ(((dial*)p->owner)->value, 7);
        EXPECT_EQ(setting(p->owner, "parameter_range"), "0. 50.");
        EXPECT_STREQ(p->shortname->name, step.shortname);
        object_free(top);
    }
}

// A slider's record holds its value, too, and is read once the parameter has its place.
TEST_F(Registration, KeepsTheValueOfABoxThatUndoPutsInThePlaceOfAnother) {
    load_shippedboxes();
    _jpatcher* const patcher = new_patcher();
    show(patcher);
    void* const controller = jpatcher_get_controller(patcher);
    const auto slider = [=](const char* id) { return jpatcher_getboxfromid(patcher, gensym(id)); };
    for (const char* const record :
         {R"({"id": "one", "parameter_enable": 1})", R"({"id": "two", "parameter_enable": 1})"})
        new_box(patcher, record, "slider");
    const auto send = [=](const char* message, const char* id) {
        atom box;
        atom_setobj(&box, slider(id));
        object_method(controller, gensym(message), gensym(message), 1L, &box);
    };
    send("copy", "one");
    object_method_long(slider("two"), "int"_sym, 77, nullptr);
    // The copy of one takes the place of two and its id as well, so the same lookup finds the old
    // slider before the paste and the new one after it.
    send("pastereplace", "two");
    const auto expect = [&](double value) {
        ASSERT_TRUE(slider("two"));
        EXPECT_EQ(object_attr_getfloat(slider("two"), "valueof"_sym), value);
        EXPECT_EQ(parameter(slider("two"))->liveval, value);
    };
    object_method_long(slider("two"), "int"_sym, 5, nullptr);
    expect(5);
    // Setting the value is no step, so one undo leads straight back to before the paste, where the
    // value was 77, and redo has to bring the 5 that was set later. The second turn shows that the
    // steps still hold the right values after they have been used.
    for (int turn = 0; turn < 2; ++turn) {
        ASSERT_EQ(jpatchercontroller_undo(controller), 0);
        expect(77);
        ASSERT_EQ(jpatchercontroller_redo(controller), 0);
        expect(5);
    }
}

// What it shows is what it plays, though its own record brings another value.
TEST_F(Registration, ShowsTheValueThatItTakesOver) {
    load_shippedboxes();
    for (const char* const kind : {"slider", "rslider", "umenu"}) {
        SCOPED_TRACE(kind);
        _jpatcher* const patcher = new_patcher();
        show(patcher);
        void* const controller = jpatcher_get_controller(patcher);
        const auto box = [=](const char* id) { return jpatcher_getboxfromid(patcher, gensym(id)); };
        const auto values = [&] {
            return describe(box("two"), "valueof") + ", " +
                   describe(parameter(box("two")), "parameter_maxval");
        };
        for (const auto& [id, value] : {std::pair("one", 1), std::pair("two", 2)}) {
            // The items are for the umenu, where commas part them into a, b and c, so that 1 and 2
            // are both valid choices.
            new_box(patcher,
                    (std::string(R"({"items": ["a", ",", "b", ",", "c"], "parameter_enable": 1,)") +
                     R"("id": ")" + id + "\"}")
                        .c_str(),
                    kind);
            // An rslider takes two numbers, 1 and 10 for the first box and 2 and 20 for the
            // second, and the other kinds take just the first of them.
            const atom atoms[] = {long_atom(value), long_atom(10 * value)};
            object_setvalueof(box(id), kind == std::string("rslider") ? 2 : 1, (atom*)atoms);
        }
        const std::string before = values();
        for (const auto& [message, id] :
             {std::pair("copy", "one"), std::pair("pastereplace", "two")}) {
            const atom which = object_atom(box(id));
            object_method(controller, gensym(message), gensym(message), 1L, &which);
        }
        // The record that is pasted says 1, or 1 and 10, yet the box has to show the 2, or 2 and
        // 20, of the one it replaced, and the parameter's upper limit has to be the same, too.
        EXPECT_EQ(values(), before);
    }
}

// Whose owner is gone, it may come back.
TEST_F(Registration, SavesAnEntryForParametersWithoutOwners) {
    _jpatcher* const patcher = new_patcher();
    show(patcher);
    const auto saved = [=] {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(patcher, d);
        const std::string text = json(d);
        object_free(d);
        return text;
    };
    EXPECT_EQ(saved().find(R"("parameters")"), std::string::npos);
    atom box;
    atom_setobj(&box, new_dial(patcher));
    object_method_typed(jpatcher_get_controller(patcher), "removeobjects"_sym, 1, &box, nullptr);
    // The removed dial leaves a parameter without an owner. It has no entry of its own, but the
    // list is written all the same, with nothing in it but inherited_shortname.
    EXPECT_NE(saved().find(R"("parameters":{"inherited_shortname":1})"), std::string::npos)
        << saved();
}

// Both say it, so both change.
TEST_F(Registration, GivesANewBoxTheTextOfTheOldOne) {
    _jpatcher* const patcher = new_patcher();
    show(patcher);
    dial* const old = new_dial(patcher, {});
    object_attr_setsym(old, "annotation"_sym, "how loud it is"_sym);
    // Freed directly and not through the controller. The next dial is made with the same defaults
    // and so asks for the same long name, by which it gets the text of the old one.
    object_free(old);
    dial* const made = new_dial(patcher, {});
    EXPECT_EQ(setting(made, "parameter_info"), "how loud it is");
    EXPECT_EQ(object_attr_getsym(made, "annotation"_sym), "how loud it is"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
