// Every kind of mapping: what events of its source do, how it is changed, learned and undone.
#include "objects/midi/sysmidi.h"
#include "tests/parameters/support/steps.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/dictionary.h"
#include "zub/keys.h"
#include "zub/object.h"

#include <cmath>

class MappingSteps : public ParameterSteps {
public:
    // A value a time, which the owner may get or not.
    std::string after(dial* x, const std::function<void()>& event) {
        // The counter is compared rather than the value, because an event may bring the value that
        // is there already. If 50 comes twice, this gives " 50 50", while an event that does
        // nothing gives " -".
        const long arrived = x->arrived;
        event();
        // A value that is delivered late still has to count for this event and not for the next
        // one.
        pass_time(20);
        return (x->arrived == arrived ? " -" : " " + shown((double)x->value));
    }
    // Undo is followed by redo, so the change is in place again for the steps that come after.
    void undone() {
        step("undone", [&] { say({"answers ", jpatchercontroller_undo(controller)}); });
        step("redone", [&] { say({"answers ", jpatchercontroller_redo(controller)}); });
    }
};

// Three kinds of parameter times seventeen ways of mapping makes 51 blocks of four lines: a title,
// then what a controller, a note and a key do.
TEST_F(MappingSteps, TurnEventsIntoValues) {
    const std::pair<const char*, dialsettings> kinds[] = {
        {"float", {.min = 0, .max = 100}},
        {"int", {.type = PARAMETER_TYPE_INT, .min = 0, .max = 5}},
        {"enum", {.type = PARAMETER_TYPE_ENUM, .more = R"(, "parameter_enum": ["a", "b", "c"])"}},
    };
    // The range is left out here, since it depends on the kind of parameter and is filled in for
    // each one below.
    const struct {
        const char* name;
        _parameter_mapinfo m;
    } ways[] = {
        {"whole range", {}},
        {"upside down", {.exponent = -1}}, // stands for itself: see below
        {"curve", {.exponent = 2}},
        {"one step", {.steps = 1}},
        {"three steps", {.exponent = 2, .steps = 3}},
        {"two's complement", {.relative = RELATIVE_TWOSCOMPLEMENT}},
        {"from 64", {.relative = RELATIVE_OFFSET64}},
        {"from 16", {.relative = RELATIVE_OFFSET16}},
        {"from 64 in steps", {.steps = 4, .relative = RELATIVE_OFFSET64}},
        {"picked up", {.pickup = PICKUP_ON}},
        {"scaled", {.pickup = PICKUP_SCALE}},
        {"toggle", {.trigger = TRIGGER_TOGGLE}},
        {"momentary", {.trigger = TRIGGER_MOMENTARY}},
        {"cycle", {.trigger = TRIGGER_CYCLE}},
        {"again", {.trigger = TRIGGER_RETRIGGER}},
        {"unknown", {.trigger = 7}},
        {"off", {.active = 0}},
    };
    std::string result;
    for (const auto& [name, settings] : kinds) {
        dialsettings named = settings;
        named.name = name;
        dial* const x = new_dial(p, named);
        // Asked of the parameter and not taken from the settings, since the enum gives only its
        // items there and no maximum.
        const double max = param_object_parameter_do_mmax_get(parameter(x));
        for (const auto& way : ways) {
            _parameter_mapinfo m = way.m;
            m.max = max;
            // The marker -1 never gets into a mapping: the exponent becomes 1 again and the ends
            // of the range change places. For the float dial, 100 goes to min and the default min
            // goes to max.
            if (m.exponent == -1) {
                m.exponent = 1;
                std::swap(m.min, m.max);
            }
            result += std::string(name) + ", " + way.name + "\n  controller:";
            map("7.ctrl.0.chan.midi", name, m);
            // Ways that add to the present value or wait for it depend on where the dial stands,
            // so each starts from the middle, at 50 for the float dial. The notes and keys further
            // down start from wherever the events before them left it.
            turn(x, max / 2);
            // Lets the turn itself arrive first, or it would be counted for the first controller
            // value.
            pass_time(20);
            // The values lie closely around the centres of the relative ways: from 64, 65 is one
            // up and 63 one down; from 16, 17 and 15 are; in two's complement of seven bits, 1 is
            // one up and 127 one down. The others climb to the top and come back down through the
            // middle, so that a waiting controller passes the dial's value.
            for (const int value :
                 {0, 1, 2, 15, 17, 60, 63, 65, 66, 70, 71, 100, 126, 127, 80, 40, 20})
                result += after(x, [=] { send_controller(7, value); });
            result += "\n  notes:";
            map("60.note.0.chan.midi", name, m);
            // Relative ways get no notes at all, hence the empty list. The others get three notes
            // that are pressed and let go, and a fourth that stays down. Velocity 0 is sent as
            // event 0, any other as event 1.
            for (const int velocity :
                 m.relative ? std::vector<int>() : std::vector{100, 0, 30, 0, 100, 0, 127})
                result += after(x, [=] { send_midi(velocity ? 1 : 0, 60, velocity); });
            result += "\n  keys:";
            map("0.modifiers.-2.code.key", name, m);
            // Four presses, one more than the enum has items, so a way that goes through the items
            // one by one gets past the last of them.
            for (const bool down : {true, false, true, false, true, false, true, false})
                result += after(x, [=] { send_key(-2, down); });
            result += "\n";
            // The table is emptied once for each way, not between controller, note and key.
            // Without this, the mappings of one way would still answer the events of the next.
            parameter_map_clear(table());
        }
        object_free(x);
        pass_time(20);
    }
    expect_stored("tests/parameters/steps/curves.txt", result);
}

// Goes both ways between the names that mappings keep and those that people read, first from kept
// names and back, then from typed text.
TEST_F(MappingSteps, NameTheirSources) {
    std::string result;
    // Adds nothing if the way back ends at the same name, ", back ..." if it ends at another one
    // and ", not back" if there is no answer. Symbols of the same text are the same pointer, so
    // comparing pointers is enough.
    const auto read = [&](const char* type, symbol* name) {
        const _parameter_map_source* const source = parameter_map_global_getsource(gensym(type));
        const symbol* const readable = source->getreadablename(source->source, name);
        const symbol* const back = source->setreadablename(source->source, (symbol*)readable);
        result += std::string(name->name) + " is " + readable->name +
                  (back == name ? ""
                   : back       ? ", back " + std::string(back->name)
                                : ", not back") +
                  "\n";
    };
    for (long code = -56; code < 48; ++code)
        read("key", parameter_map_keysourcename(code, 0));
    for (const long code : {50, 100, 127, 228, 0x20ac})
        read("key", parameter_map_keysourcename(code, 0));
    // 0 to 15 are all the combinations of four modifier bits, tried on one and the same key.
    for (long modifiers = 0; modifiers < 16; ++modifiers)
        read("key", parameter_map_keysourcename(3, modifiers));
    // These are written out rather than built by parameter_map_keysourcename(): another form with
    // "char", codes far up, an unknown word in the middle and a wrong ending.
    for (const char* const name :
         {"10.char.key", "13.char.key", "27.char.key", "28.char.key", "29.char.key", "30.char.key",
          "31.char.key", "32.char.key", "127.char.key", "0.char.key", "-5.code.key", "64.code.key",
          "90.code.key", "128.code.key", "3.other.key", "", "0.modifiers.3.code.keys"})
        read("key", gensym(name));
    // With and without a port, and then broken ones, where the number, the channel or both are
    // missing or the kind is unknown.
    for (const char* const name :
         {"7.ctrl.0.chan.midi", "0.ctrl.0.chan.1.port.midi", "127.ctrl14.9.chan.26.port.midi",
          "1.note.2.chan.midi", "bend.3.chan.midi", "bend.3.chan.4.port.midi",
          "7.other.0.chan.midi", "7.ctrl.midi", "ctrl.0.chan.midi", "", "bend.midi"})
        read("midi", gensym(name));
    // Both sources get the same texts, so each of them is also asked about the other's: "CC#0"
    // goes to the keys and "<space>" to midi.
    for (const char* const type : {"midi", "key"}) {
        const _parameter_map_source* const source = parameter_map_global_getsource(gensym(type));
        result += std::string(type) + " " + std::to_string(source->flags) + " " +
                  shown(source->color.red) + " " + shown(source->color.green) + " " +
                  shown(source->color.blue) + " " + shown(source->color.alpha) + "\n";
        // Upper and lower case are mixed, and "+" stands both between the parts and where a key is
        // expected. Other texts stop halfway, as "CC#1/" does, or have something left over, as
        // "CC#1x" does.
        for (const char* const text : {"a",
                                       "A",
                                       "1",
                                       "!",
                                       " ",
                                       "~",
                                       "ö",
                                       "€",
                                       "aa",
                                       "<space>",
                                       "<SPACE>",
                                       "<enter>",
                                       "Ctrl+x",
                                       "ctrl+shift+X",
                                       "Alt+",
                                       "Alt++",
                                       "Cmd+Ctrl+Alt+Shift+<fn16>",
                                       "<fn17>",
                                       "+",
                                       "Shift+",
                                       "CC#0",
                                       "cc#127/16/z",
                                       "CC#-1",
                                       "CC#1/2/",
                                       "CC#1/",
                                       "CC#1x",
                                       "CC14#5",
                                       "note#60",
                                       "NOTE#60/3",
                                       "Bend",
                                       "bend/320",
                                       "bend/321",
                                       "bend/2/c",
                                       "bend/2/c ",
                                       "bend#1",
                                       "CC/1",
                                       ""}) {
            // A text that the source can't read gives null, which is written as "nothing".
            const symbol* const name = source->setreadablename(source->source, gensym(text));
            result +=
                "  \"" + std::string(text) + "\" is " + (name ? name->name : "nothing") + "\n";
        }
    }
    // Here "key" has its source already, and "osc" is given none. In this file "osc" serves as the
    // type that nobody handles.
    result += "registered again: " +
              std::to_string(parameter_map_global_doregister(nullptr, "key"_sym, 1)) +
              ", without a source: " +
              std::to_string(parameter_map_global_doregister(nullptr, "osc"_sym, 1)) + "\n";
    // The readable name is used without a check, so even for an unknown type the answer must be a
    // symbol and not null.
    result += "unknown type: " +
              std::to_string(
                  parameter_map_global_sourceevent_flags("osc"_sym, "a"_sym, nullptr, 1, 1, -1)) +
              " " + parameter_map_readablesrcname_fromsrcname("osc"_sym, "a"_sym)->name + "\n";
    expect_stored("tests/parameters/steps/sources.txt", result);
}

static void* s_learned; // the box with the learning focus

// One long story on one table: what is learned first is later changed, renamed, written, deleted
// and read.
TEST_F(MappingSteps, AreLearnedChangedAndUndone) {
    // The view is asked here which box is to learn. A method has to be a plain function pointer,
    // so the lambda can't capture anything, and what it answers is kept in a static variable.
    object_addmethod(
        view, (method) + [](void*) { return s_learned; }, "getlearningfocusbox", ATYPE_CANT, 0);
    static std::string s_heard;
    // A static string outlives the test, so it would still hold old text if the test ran again in
    // the same process.
    s_heard.clear();
    object_addmethod(
        view,
        (method) +
            [](void*, long on, symbol* type, const _jrgba* color) {
                s_heard += " enabled " + shown(on) + " " + shown(type) + " " + shown(color->red);
            },
        "mappingenabled", ATYPE_CANT, 0);
    object_addmethod(
        view, (method) + [](void*, void* box) { s_heard += box ? " focus" : " no focus"; },
        "setlearningfocusbox", ATYPE_CANT, 0);
    object_addmethod(
        view, (method) + [](void*) { s_heard += " repaint"; }, "repaintlearningfocusbox",
        ATYPE_CANT, 0);
    // Reading also empties the string, so each step tells only what the view heard since the last
    // time.
    const auto heard = [&] { say({"the view heard", std::exchange(s_heard, {})}); };

    step("three dials", [&] {
        make("a", {.name = "a", .min = 10, .max = 20});
        make("b", {.name = "b", .type = PARAMETER_TYPE_INT, .max = 50});
        make("c", {.name = "c"});
        dials["plain"] = plain_dial(p, R"({"id": "plain"})");
        // Given by hand, because this dial doesn't come from make().
        dials["plain"]->heard = new std::vector<std::string>;
        follow(table(), "table");
    });
    // After switching, the focus is offered to a parameter that exists, to one that doesn't and to
    // none at all. What the view makes of it is told last.
    const auto learn = [&](const char* type, bool on) {
        step(std::string("learning ") + type + (on ? " on" : " off"), [&] {
            say({"answers ", parameter_map_mappingenabled(p, gensym(type), on)});
            // Stays null, and is told as such, if no type is written into it.
            symbol* now = nullptr;
            const long learning = parameter_map_ismapping(p, &now);
            say({"learning ", learning, " ", now});
            parameter_map_showlearning(p, view);
            parameter_map_setlearning_forparameter(p, "a"_sym);
            parameter_map_setlearning_forparameter(p, "nobody"_sym);
            parameter_map_setlearningfocus(p, nullptr);
            heard();
        });
    };
    learn("osc", true);
    learn("midi", true);
    // Fifteen steps, three dials with five events each. The first number is 30 plus the type, so
    // each event has its own, and the port is the type modulo 3: type 3 sends 33 on port 0, type 1
    // sends 31 on port 1. The channel is 2 throughout.
    for (const char* const id : {"a", "b", "plain"})
        for (const int type : {3, 1, 0, 6, 4})
            step(std::string(id) + " learns event " + shown(type), [&] {
                // Must be set before the event is sent, since the view answers with it while the
                // event is handled.
                s_learned = dials[id];
                say({"answers ", send_midi(type, 30 + type, 90, 2, type % 3)});
                heard();
            });
    undone();
    learn("midi", false);
    learn("key", true);
    step("a learns a key", [&] {
        s_learned = dials["a"];
        // The parts of a braced list are evaluated from left to right, so the key goes down before
        // it comes up.
        say({"answers ", send_key(-2, true, MODIFIER_SHIFT), " ",
             send_key(-2, false, MODIFIER_SHIFT)});
    });
    undone();
    // Learning is still on here, but the view names no box that could take the key.
    step("nothing learns a key", [&] {
        s_learned = nullptr;
        say({"answers ", send_key(5, true), " ", send_key(5, false)});
    });
    step("a forgets it", [&] {
        s_learned = dials["a"];
        say({"answers ", send_key(-7, true), " ", send_key(-7, false)});
    });
    learn("key", false);
    undone();

    // Gives a copy, which still describes the mapping as it was after the table has changed.
    // Without any mapping of that type, at() throws instead of reading past the end.
    const auto first = [&](const char* type) {
        return parameter_map_getmaps(table(), gensym(type)).at(0);
    };
    // First an update that changes nothing, then one that changes six fields at once while max
    // stays. The old description is passed each time to say which mapping is meant.
    step("options", [&] {
        const _parameter_mapinfo before = first("midi");
        _parameter_mapinfo now = before;
        say({"the same ", parameter_map_doupdate(table(), &before, &now)});
        now.min = 12;
        now.exponent = 2;
        now.steps = 3;
        now.relative = 1;
        now.trigger = 2;
        now.pickup = 1;
        say({"others ", parameter_map_doupdate(table(), &before, &now)});
    });
    undone();
    // The old description isn't renewed between the texts: when "NOTE#5" comes, it still names the
    // source from before "CC#1/2". The argument after the text is 0 for the source and 1, in the
    // next step, for the parameter.
    step("another source", [&] {
        const _parameter_mapinfo before = first("midi");
        _parameter_mapinfo now;
        for (const char* const text : {"CC#1/2", "nonsense", "NOTE#5"})
            say({text, " ", parameter_map_updatesrcdst(table(), &before, gensym(text), 0, &now)});
    });
    undone();
    step("another parameter", [&] {
        const _parameter_mapinfo before = first("midi");
        _parameter_mapinfo now;
        // The unknown name comes first, so its answer is seen while the mapping is still as it
        // was.
        for (const char* const text : {"nobody", "c"})
            say({text, " ", parameter_map_updatesrcdst(table(), &before, gensym(text), 1, &now)});
    });
    undone();
    // The same description is used for all of these and changed on the way, so the last call has
    // both an unknown parameter and an unknown type.
    step("created", [&] {
        _parameter_mapinfo m = {.srctype = "key"_sym,
                                .srcname = "0.modifiers.4.code.key"_sym,
                                .dstname = "b"_sym,
                                .flags = 1};
        say({"answers ", parameter_map_create(table(), &m)});
        m.dstname = "nobody"_sym;
        say({"for nobody ", parameter_map_create(table(), &m), " ",
             parameter_map_create(nullptr, &m)});
        m.srctype = "osc"_sym;
        say({"from nowhere ", parameter_map_docreate(table(), &m)});
    });
    undone();
    // Isn't undone, unlike the changes before it, so the mapping goes on into the next steps
    // switched off.
    step("switched off", [&] {
        const _parameter_mapinfo m = first("midi");
        say({"answers ", parameter_map_doactive(table(), &m, 0)});
    });
    // Nine questions, among them a type without a source and a name without a parameter. The count
    // depends on the type alone and is therefore the same for the three names.
    step("asked", [&] {
        for (const char* const type : {"midi", "key", "osc"})
            for (const char* const name : {"a", "b", "nobody"})
                say({type, " ", name, ": mapped ",
                     parameter_map_ismapped(p, gensym(type), gensym(name)), ", place ",
                     parameter_map_place(table(), gensym(type), gensym(name)), " of ",
                     parameter_map_mapcount_forsource(p, gensym(type))});
        say({"kept by this one ", parameter_map_iskeptby(p)});
    });
    step("b has another range", [&] {
        atom range[] = {long_atom(5), long_atom(9)};
        object_attr_setvalueof(dials["b"], "_parameter_range"_sym, 2, range);
    });
    // Only the parameter's name changes. In the map of dials the box is still found under "b".
    step("b has another name",
         [&] { object_attr_setsym(dials["b"], "_parameter_longname"_sym, "bb"_sym); });
    // Comes before b stops being a parameter, so the text shows its mappings under the new name
    // and with the new range.
    step("in its file", [&] {
        _dictionary* const d = dictionary_new();
        parameter_map_appendtodictionary(p, d);
        say({json(d)});
        object_free(d);
    });
    step("b is no parameter", [&] { object_attr_setlong(dials["b"], "parameter_enable"_sym, 0); });
    // Deletes the same mapping twice, so the second answer is the one for a mapping that is gone.
    step("one is deleted", [&] {
        const _parameter_mapinfo m = first("midi");
        say({"answers ", parameter_map_deletemap_forsource(p, "midi"_sym, m.dstname), " ",
             parameter_map_deletemap_forsource(p, "midi"_sym, m.dstname)});
    });
    undone();
    step("all are deleted", [&] {
        say({"answers ", parameter_map_dodeletemaps(table(), nullptr)});
    });
    undone();
    // One entry has all its fields, with whole and broken numbers mixed. The others each lack
    // something: options, a parameter, a source name, a known type, or, for "key", the dictionary
    // itself.
    step("read", [&] {
        _dictionary* const d = parse(R"({"parameter_map": {"midi": {
            "a": {"srcname": "7.ctrl.0.chan.midi", "min": 11.0, "max": 12, "scale": 2.5, "steps": 3.0,
                  "flags": 2, "active": 0, "relative": 1, "toggle": 2, "pickup": 2},
            "c": {"srcname": "8.ctrl.0.chan.midi"}, "nobody": {"srcname": "9.ctrl.0.chan.midi"},
            "b": {"min": 1}}, "osc": {"a": {"srcname": "x"}}, "key": 5}})");
        say({"answers ", parameter_map_dofromdictionary(table(), d)});
        object_free(d);
    });
    undone();
    compare("mappings");
}

// The box "mappings", whose messages wait for the main thread.
TEST_F(MappingSteps, GoIntoFilesAndBack) {
    start_objects();
    const TestFolder folder;
    step("one dial", [&] { make("a", {.name = "a"}); });
    // The new object finds its patcher through this symbol. It is set back right after, even
    // before the check, since a failed ASSERT leaves the test and later objects would take this
    // patcher for theirs.
    common_sym(hash_P)->thing = p;
    void* const x = object_from_text("mappings");
    common_sym(hash_P)->thing = nullptr;
    ASSERT_NE(x, nullptr);
    step("mapped", [&] { map("7.ctrl.0.chan.midi", "a", {.min = 3, .max = 5}); });
    const std::string file = (folder.folder / "kept").string(); // the suffix is added
    folder.write("none.zubmap", "{}");
    // "key off" has a word where the others have a number, and comes while learning keys was just
    // switched on, so the answer shows what it does to that.
    for (const char* const message : {"midi 1", "midi 0", "key 1", "key off", "key 0"})
        step(message, [&] {
            send_text(x, 0, message);
            run_queue();
            symbol* type = nullptr;
            const long learning = parameter_map_ismapping(p, &type);
            say({learning, " ", type});
        });
    step("written", [&] {
        parameter_map_dosavemappings(table(), file.c_str());
        say({folder.read("kept.zubmap")});
    });
    // What is in the table after the next step can then only come from the file.
    step("cleared", [&] { parameter_map_clear(table()); });
    // The file with an empty dictionary is read second, when the first has brought the mapping
    // back and there is something to lose.
    for (const char* const name : {"kept.zubmap", "none.zubmap"})
        step(std::string("read ") + name,
             [&] { send_text(x, 0, "read " + (folder.folder / name).string()); });
    step("as an attribute", [&] {
        parameter_map_clear(table());
        object_attr_setsym(x, "file"_sym, gensym((file + ".zubmap").c_str()));
    });
    object_free(x);
    compare("mappingfiles");
}

static std::string s_asked;
static t_pathid s_chosen; // 0: the user cancels

// Without a name the user is asked. A file without any mappings removes all.
TEST_F(MappingSteps, AskForFilesThatNobodyNames) {
    start_objects();
    const TestFolder folder;
    const KeptDesktop desktop;
    // Leaves the name as it came, so a file is saved under the one that the caller put in. Only
    // the folder is filled in, and the answer is 0, or -1 if the user cancels.
    g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                            long count, short, const char* proposed, const char*, const char*,
                            long) -> long {
        s_asked += std::string("saves ") + name + " " + (proposed ? proposed : "") + " " +
                   std::to_string(*type == types[0]) + " " + std::to_string(count) + ", ";
        *path = s_chosen;
        return s_chosen ? 0 : -1;
    };
    // Unlike saving, this writes a name, even if the user cancels: then the answer 1 alone tells
    // the caller not to use it.
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t* types, long count,
                           short, const char*, const char*) -> long {
        s_asked += "opens " + std::to_string(types != nullptr) + " " + std::to_string(count) + ", ";
        snprintf(name, FILE_NAME_SIZE, "Untitled.zubmap");
        *path = s_chosen;
        return s_chosen ? 0 : 1;
    };
    common_sym(hash_P)->thing = p;
    void* const x = object_from_text("mappings");
    common_sym(hash_P)->thing = nullptr;
    ASSERT_NE(x, nullptr);
    // The dialog opens only when the queue runs, so what was asked is told after that. The
    // folder's path is replaced by "~", as it may differ from run to run.
    const auto send = [&](const char* message) {
        step(message, [&] {
            send_text(x, 0, message);
            run_queue();
            say({"asked: ", std::exchange(s_asked, {})});
            say({replaced(folder.listing(), folder.folder.string(), "~")});
        });
    };
    step("a dial", [&] { make("a", {.name = "a"}); });
    // Cancelled both times, so no file may appear in the listing.
    s_chosen = 0;
    send("write");
    send("read");
    s_chosen = folder.id();
    send("write");
    say({folder.read("Untitled.zubmap")});
    step("mapped", [&] { map("7.ctrl.0.chan.midi", "a", {.min = 3, .max = 5}); });
    // The file was written before anything was mapped, so reading it now takes the new mapping
    // away.
    send("read");
    // No dictionary at all this time, in contrast to the file that merely held no mappings.
    folder.write("Untitled.zubmap", "no mappings");
    send("read");
    // A name that has the suffix already, one in a folder that doesn't exist, and the folder
    // itself.
    const std::string inner = (folder.folder / "kept.zubmap").string(),
                      nowhere = (folder.folder / "none/kept").string();
    for (const std::string& name : {inner, nowhere, folder.folder.string()})
        step("written to " + replaced(name, folder.folder.string(), "~"), [&] {
            parameter_map_dosavemappings(table(), name.c_str());
            say({"asked: ", std::exchange(s_asked, {}), " ", folder.listing()});
        });
    object_free(x);
    compare("mappingdialogs");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
