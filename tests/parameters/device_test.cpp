// What the parameters of a device answer its host, how it drives them, and what it hears of them;
// how their values are saved and restored, in a device and without one.
#include "tests/parameters/support/steps.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "zub/dictionary.h"
#include "zub/jpatchercontroller.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

// The fixture behind the device tests. fill() makes eleven parameters that differ in type, range,
// visibility and initial value, change() moves them to known numbers, and state_of() records what
// a save yields. Each test runs named steps against them and hands the whole record to compare()
// at its end, so adding, renaming or reordering a step changes the record.
class ParameterDevice : public ParameterSteps {
public:
    // One of each kind.
    void fill() {
        // The id before the braces and the name inside differ on purpose: tests reach the dial as
        // dials["a"], while the host has to ask for "a cutoff". The modulation range of 30 to 40
        // lies inside the range of 20 to 100, so an answer that mixes the two up shows.
        make("a", {.name = "a cutoff", .min = 20, .max = 100, .more = R"(, "parameter_shortname":
             "cut", "parameter_unitstyle": 5, "parameter_modmode": 2, "parameter_modmin": 30,
             "parameter_modmax": 40, "parameter_units": "Hz", "parameter_exponent": 2.)"});
        make("b", {.name = "b steps",
                   .type = PARAMETER_TYPE_INT,
                   .min = -3,
                   .max = 9,
                   .more = R"(, "parameter_initial_enable": 1, "parameter_initial": [4])"});
        // Three values but only two icons, so the two lists that are asked for later have
        // different lengths to report.
        make("c", {.name = "blob", .type = PARAMETER_TYPE_ENUM, .more = R"(, "parameter_enum":
             ["off", "on", "auto"], "parameter_enum_icons": ["off.png", "on.png"])"});
        // Visibility comes in three sorts here: d and e carry parameter_invisible 1, f, g and j
        // carry 2, and the others leave it out. What is counted, saved or found by name can differ
        // between them.
        make("d", {.name = "d stored", .more = R"(, "parameter_invisible": 1)"});
        make("e", {.name = "e stored",
                   .type = PARAMETER_TYPE_INT,
                   .more = R"(, "parameter_invisible": 1)"});
        make("f", {.name = "f hidden", .more = R"(, "parameter_invisible": 2)"});
        make("g", {.name = "g hidden", .more = R"(, "parameter_invisible": 2,
             "parameter_initial_enable": 1, "parameter_initial": [7.])"});
        make("h", {.name = "h blob", .type = PARAMETER_TYPE_BLOB});
        make("i", {.name = "i file", .type = PARAMETER_TYPE_FILE});
        make("j", {.name = "j file",
                   .type = PARAMETER_TYPE_FILE,
                   .more = R"(, "parameter_invisible": 2)"});
        // Made last but with an order of -1, so its place among the numbers shows whether the
        // order or the time of making decides.
        make("k", {.name = "k first", .more = R"(, "parameter_order": -1)"});
    }
    // Gives consecutive numbers in the order of dials. The increment sits inside the call, so a
    // file parameter is passed over without using up a number: after fill(), change(2) hands 2 to
    // 10 to the nine that are not files.
    void change(double value) {
        for (const auto& [id, x] : dials)
            if (parameter(x)->type != PARAMETER_TYPE_FILE)
                turn(x, value++);
    }
    // Saves into a new dictionary and records both the answer and the content. The dictionary
    // belongs to this step and is freed once its text is recorded.
    void state_of(const char* title) {
        step(title, [&] {
            _dictionary* const d = dictionary_new();
            say({"answers ", ask("saveparamstodictionary", d), " ", json(d)});
            object_free(d);
        });
    }
};

TEST_F(ParameterDevice, AnswersItsHost) {
    host();
    step("is made", [&] {
        fill();
        follow(hub(p), "hub");
    });
    step("is gathered", [&] { param_hub_gatherandswap(hub(p)); });
    step("turned", [&] { change(2); });
    step("is asked", [&] {
        // The outputs start at -7, a number no count can have, so a call that leaves its output
        // alone is told apart from one that answers 0.
        long count = -7;
        ask("getparamcount", &count);
        // The one variable count takes three answers in turn, so the first two are copied before
        // the next call writes over them.
        const long numbered = count;
        tell("getfilerefcount", &count);
        const long files = count;
        tell("getremotecount", &count);
        say({"count ", numbered, ", known by name ", ask("api_getparamcount"), ", files ", files,
             ", remotes ", count, ", gathered ", ask("has_gathered"), ", has any ",
             ask("hasparameters")});
        // Asked again because count now holds the number of remotes, and the loop below needs the
        // number of parameters as its limit.
        ask("getparamcount", &count);
        // Runs from -1 up to and including count, so both numbers just outside the valid ones are
        // asked for too. With four parameters that would be -1, 0, 1, 2, 3 and 4.
        for (long i = -1; i <= count; ++i) {
            say({"number ", i});
            for (const char* const each : {"getparamname", "getparamshortname", "getfilerefname"}) {
                const char* text = "untouched";
                // The answer of getfilerefname is not looked at, so it goes through tell; the
                // other two report a refusal when they answer anything but 0. In either case a
                // text that was not written is recorded as "untouched".
                if (!strcmp(each, "getfilerefname"))
                    tell(each, i, &text);
                else if (ask(each, i, &text))
                    say({" ", each, " refused"});
                say({" ", each, " ", text});
            }
            for (const char* const each : {"getparamtype", "getparammodmode"}) {
                int32_t value = -7;
                const long result = ask(each, i, &value);
                say({" ", each, " ", result, " ", (long)value});
            }
            for (const char* const each : {"getparamvaluerange", "getparammodrange"}) {
                float min = -7, max = -7;
                const long result = ask(each, i, &min, &max);
                say({" ", each, " ", result, " ", (double)min, " ", (double)max});
            }
            float value = -7;
            int32_t known = -7;
            double now = -7;
            long result = ask("getparamdefault", i, &value, &known);
            say({" getparamdefault ", result, " ", (double)value, " ", (long)known});
            // The assignment yields the variable itself, so its address can be taken in the same
            // expression. This sets the sentinel anew before the call; otherwise the default read
            // just before would pass for a value.
            result = ask("getparamvalue", i, &(value = -7));
            say({" getparamvalue ", result, " ", (double)value});
            result = ask("getparamcurrentvalue", i, &now);
            say({" getparamcurrentvalue ", result, " ", now});
            for (const char* const each : {"getparamvaluestring", "getparamvalueeditstring"}) {
                const char* text = "untouched";
                result = ask(each, i, &text, 25.5);
                say({" ", each, " ", result, " ", text});
            }
            for (const char* const each : {"getstringparamvalue", "geteditstringparamvalue"}) {
                result = ask(each, i, &(value = -7), "30");
                say({" ", each, " ", result, " ", (double)value});
                // The cast gives the argument the type of a text pointer; a bare nullptr would be
                // passed with a type of its own.
                result = ask(each, i, &(value = -7), (const char*)nullptr);
                say({" ", each, " of nothing ", result, " ", (double)value});
            }
            for (const char* const each : {"getparamenumnames", "getparamenumicons"}) {
                const char** texts = nullptr;
                // A size left at -7 makes the loop below run zero times, so the null list of texts
                // is never read when the call writes nothing.
                long size = -7;
                result = ask(each, i, &texts, &size);
                std::string all;
                for (long j = 0; j < size; ++j)
                    all += std::string(" ") + texts[j];
                say({" ", each, " ", result, " ", size, all});
            }
        }
        // One ordinary parameter, an enum, one with parameter_invisible 2, a blob and a name that
        // nobody has, so each question by name meets a number, a list, a hidden one and a miss.
        for (const char* const name : {"a cutoff", "blob", "f hidden", "h blob", "nobody"}) {
            symbol* const known = gensym(name);
            say({"named ", name, ", number ", param_hub_get_param_index(hub(p), known), ", known ",
                 ask("api_verify_paramname", known)});
            double value = -7;
            long result = ask("getparamvaluebyname", known, &value);
            say({" getparamvaluebyname ", result, " ", value});
            long size = -7;
            // The call hands over an array that the caller has to free, which happens right after
            // it has been described. It starts as null, so a refused name leaves no stray pointer.
            atom* atoms = nullptr;
            result = ask("getparaminfobyname", known, &size, &atoms);
            say({" getparaminfobyname ", result, " ", describe(size, atoms)});
            sysmem_freeptr(atoms);
            param_apiinfo info = {};
            result = ask("api_getinfo", known, &info);
            say({" api_getinfo ", result, " ", info.longname, " ", info.shortname, " ",
                 (long)info.type, " ", info.min, " ", info.max, info.owner ? " owned" : ""});
            say({" api_getinfo into nothing ", ask("api_getinfo", known, (param_apiinfo*)nullptr)});
            param_object* found = nullptr;
            ask("getnamedparameter", known, &found);
            say({" getnamedparameter ", found ? found->longname : nullptr, ", its box is ",
                 ask("api_box_fromparamname", known) ? "there" : "missing"});
        }
        // The answer comes back as a number and is really a pointer to a new array, so it is cast
        // here and freed after its names are recorded.
        auto* const names = (_atomarray*)ask("api_getparamnames");
        say({"names ", describe(names->ac, names->av)});
        object_free(names);
    });
    step("values by name", [&] {
        for (const char* const name : {"a cutoff", "blob", "f hidden", "nobody"})
            say({name, " ", ask("setparamvaluebyname", gensym(name), 33.)});
    });
    compare("host");
}

TEST_F(ParameterDevice, IsDrivenByItsHost) {
    host();
    step("is made", [&] { fill(); });
    follow(hub(p), "hub");
    follow(parameter(dials["a"]), "a");
    step("is gathered", [&] { param_hub_gatherandswap(hub(p)); });
    // Sends one value for a parameter by number, due at now() + ahead, and then lets the device
    // run. The title is built from the arguments, where any ahead or ramp other than 0 adds its
    // word, so -5 is titled "ahead" and -1 "ramp" too.
    const auto automate = [&](const char* message, long index, double value, double ahead,
                              double ramp) {
        step(std::string(message) + " " + shown(index) + " " + shown(value) +
                 (ahead ? " ahead" : "") + (ramp ? " ramp" : ""),
             [&] {
                 ask(message, index, value, now() + ahead, ramp, (uint64_t)9);
                 // Time moves in four parts of 10 with a tick after each, as the hub has to be
                 // told to look at what is due. Together that is 40, which leaves room for the 5
                 // ahead and the ramp of 15 used below.
                 for (int i = 0; i < 4; ++i) {
                     pass_time(10);
                     tell("tick");
                 }
                 // Only the ramp of 15 loses its record; a ramp of -1 fails this test and keeps
                 // what the dials heard. The title of the step and what the followers record are
                 // not cleared here.
                 if (ramp > 0) // where it was in between is a matter of time
                     for (const auto& [id, x] : dials)
                         x->heard->clear();
             });
    };
    for (const char* const message : {"setautomationvalue", "setmodulationvalue"}) {
        // a goes back to 50 before each of the two messages, so that both start from the same
        // value and their records can be compared. The parameter b is not set back.
        step("a is set", [&] { set(dials["a"], 50); });
        automate(message, 1, 0.5, 5, 0);
        automate(message, 1, 70, -5, 0);
        automate(message, 1, 30, 0, 15);
        automate(message, 1, 1000, 0, -1);
        automate(message, 2, 6.6, 5, 0);
        automate(message, 9, 1, 0, 0);
        automate(message, -1, 1, 0, 0);
    }
    step("states", [&] {
        ask("paramautomationstate", 1L, 5L, 1L);
        ask("paramautomationstate", 1L, 4L, 0L);
        ask("paramautomationstate", 2L, 6L, 1L);
        // 99 lies beyond the eleven parameters of fill(), so this call names a parameter that
        // cannot exist.
        ask("paramautomationstate", 99L, 6L, 1L);
    });
    step("assignments", [&] {
        // The text is built anew for each kind and lives only until the call returns, so a
        // receiver that wants to keep it has to copy it.
        for (long kind = 0; kind <= 4; ++kind)
            tell("assignment_changed", 1L, kind, ("text " + shown(kind)).c_str());
        tell("assignment_changed", 2L, 1L, (const char*)nullptr);
        tell("assignment_changed", 99L, 1L, "far");
    });
    step("device state", [&] {
        tell("devicestate", 6L, 1L);
        // The same state twice in a row, so the record shows what a repetition does, before
        // another state with 0 follows.
        tell("devicestate", 6L, 1L);
        tell("devicestate", 2L, 0L);
    });
    step("device state asked for", [&] { say({"answers ", ask("getdevicestate")}); });
    step("gestures", [&] {
        tell("begingesture");
        tell("endgesture");
    });
    step("gesture of a hand", [&] {
        double normalised = 0, real = 60;
        object_parameter_value_set(dials["d"], PARAMETER_SET_REAL, &normalised, &real, 1);
    });
    step("sample rate", [&] { tell("setsr", 48000.); });
    step("no sample rate", [&] { tell("setsr", 0.); });
    step("focus", [&] { tell("wantsfocus", parameter(dials["b"])); });
    step("focus without a number", [&] { tell("wantsfocus", parameter(dials["h"])); });
    step("focus of nothing", [&] { tell("wantsfocus", (param_object*)nullptr); });
    // The first object is a parameter, the second a dial that is none, so both answers stand next
    // to each other on one line.
    step("focus by its object", [&] {
        say({"answers ", object_parameter_wants_focus(dials["a"]), " ",
             object_parameter_wants_focus(plain_dial(p))});
    });
    step("a click elsewhere", [&] { tell("boxclicked", (void*)dials["c"]); });
    step("a click on nothing", [&] { tell("boxclicked", (void*)nullptr); });
    step("unselected", [&] {
        // Focus is given anew because two clicks were sent since it was last asked for. Without
        // this the step would not show what unselecting does to a parameter that has just taken
        // it.
        tell("wantsfocus", parameter(dials["b"]));
        tell("unselectdevice");
    });
    step("menus", [&] {
        // Not set back between the ids: if a call left count alone, the number of the id before
        // would be recorded again. The three null arguments ask for the number of items without
        // the items themselves.
        long count = -7;
        for (const char* const id : {"a", "h", "f"}) {
            object_parameter_getcontextmenuitems(dials[id], &count, nullptr, nullptr, nullptr);
            say({id, " ", count});
            object_parameter_contextaction(dials[id], 4);
        }
    });
    // The order matters from here on: b goes, the hub is gathered without it, then n arrives and
    // is announced by the patcher's notification, and only then is the hub told to swap. Each
    // change is recorded as its own step.
    step("one goes", [&] { remove("b"); });
    step("is gathered again", [&] { param_hub_gatherandswap(hub(p)); });
    step("one more in an update", [&] {
        make("n", {.name = "n late"});
        object_notify(p, "pupdate"_sym, nullptr);
    });
    step("swapped", [&] { tell("swap"); });
    compare("automation");
}

TEST_F(ParameterDevice, KeepsItsValues) {
    // The same steps run twice, first without a device and then in one. The title of each step
    // carries the prefix, so the two rounds stay apart in the record.
    for (const bool hosted : {false, true}) {
        const std::string where = hosted ? "in a device: " : "";
        if (hosted) {
            // The second round must start without the dials of the first. The id is copied into a
            // string because remove() takes the entry out of dials, and with it the key that is
            // being passed.
            while (!dials.empty())
                remove(std::string(dials.begin()->first).c_str());
            pass_time(20);
            // The new patcher is made and stored in p before the old one is freed, so p never
            // points at a patcher that is gone.
            object_free(std::exchange(p, new_patcher()));
            host();
        }
        step(where + "is made", [&] { fill(); });
        step(where + "turned", [&] { change(2); });
        // Both the dictionary and the text outlive the step that fills them, since later steps
        // restore from them. They are freed only after the last of those steps.
        _dictionary* const before = dictionary_new();
        char** text = nullptr;
        step(where + "saved", [&] {
            // The text is asked for twice into the same handle, so the second call meets one that
            // is already filled. The null arguments ask for a save that has nowhere to go.
            say({"answers ", ask("saveparamstodictionary", before), " ", json(before)});
            say({"as text ", ask("saveparamstojson", &text), ", again ",
                 ask("saveparamstojson", &text), ", nowhere ",
                 ask("saveparamstojson", (char***)nullptr)});
            say({"nowhere ", ask("saveparamstodictionary", (_dictionary*)nullptr)});
        });
        // Hands out 12 to 20, none of which is among the 2 to 10 handed out before the save, so a
        // restore that does nothing cannot look like one that worked. It is repeated before the
        // restore from text for the same reason.
        step(where + "turned further", [&] { change(12); });
        step(where + "restored", [&] {
            say({"answers ", ask("restoreparamsfromdictionary", before)});
        });
        step(where + "turned further", [&] { change(12); });
        step(where + "restored from text", [&] {
            // The handle is read without a check, so the step that saved must have filled it.
            say({"answers ", ask("restoreparamsfromjson", (const char*)*text)});
        });
        step(where + "no texts", [&] {
            // Nothing at all, an object that is not closed, a list and a bare number: the last two
            // are valid JSON but not the dictionary that a save writes.
            for (const char* const bad : {"", "{", "[1]", "3"})
                say({bad, " answers ", ask("restoreparamsfromjson", bad)});
            say({"null answers ", ask("restoreparamsfromjson", (const char*)nullptr)});
        });
        sysmem_freehandle(text);
        object_free(before);

        step(where + "some restored", [&] {
            // Names only two values and two files, so the record shows what becomes of the
            // parameters a dictionary leaves out. The files stand together under their own key,
            // and the value of "blob" is wrapped in a dictionary of its own.
            _dictionary* const d = parse(R"({"a cutoff": 50., "blob": {"blob": 1.},
                "fileref": {"i file": "/i.wav", "j file": "/j.wav"}})");
            say({"answers ", ask("restoreparamsfromdictionary", d)});
            object_free(d);
        });
        step(where + "nothing restored", [&] {
            _dictionary* const d = parse("{}");
            say({"answers ", ask("restoreparamsfromdictionary", d)});
            say({"nothing answers ", ask("restoreparamsfromdictionary", (_dictionary*)nullptr)});
            object_free(d);
        });
        step(where + "values in a record", [&] {
            // One dictionary goes through the whole step: it is set while empty, then filled, and
            // set again after the values have moved. The parameter z is made after the filling, so
            // the record has no entry for it.
            _dictionary* const d = dictionary_new();
            say({"answers ", ask("setvaluedictionary", d)});
            say({"answers ", ask("getvaluedictionary", d), " ", json(d)});
            change(30);
            make("z", {.name = "zz new"});
            say({"answers ", ask("setvaluedictionary", d)});
            object_free(d);
        });
        step(where + "blob", [&] {
            char* block = nullptr;
            long length = -7;
            const long result = ask("getblob", &block, &length);
            // The bytes are copied by their length before anything changes, so setting them back
            // does not depend on the block still holding the same content. The length is used only
            // when there is a block.
            const std::string blob = block ? std::string(block, (size_t)length) : "";
            say({"answers ", result, " ", length, " ", blob});
            say({"nowhere ", ask("getblob", (char**)nullptr, &length)});
            change(40);
            pass_time(20);
            // The bytes taken before the change are set back after it. Two broken ones follow: an
            // object that is not closed, and a length of 0, for which the text must not be read.
            ask("setblob", blob.data(), (long)blob.size());
            ask("setblob", "{", 1L);
            ask("setblob", "{", 0L);
        });
        step(where + "blob within a restore", [&] {
            // Written by hand to differ from what the parameters hold: a number for a float, 5.5
            // for a whole-number parameter, and a list of two for the blob. The other parameters
            // are not named.
            const std::string blob =
                R"({"d stored": [66.6], "e stored": [5.5], "h blob": [1.5, 2.5]})";
            tell("beginrestore");
            ask("setblob", blob.data(), (long)blob.size());
            char* block = nullptr;
            // Starts at 0 and not at the usual -7, because it is turned into an unsigned size
            // below even when no block was given; -7 would become a huge length.
            long length = 0;
            const long result = ask("getblob", &block, &length);
            say({"meanwhile ", result, " ", std::string(block ? block : "", (size_t)length)});
            tell("endrestore");
        });
        step(where + "blobtest", [&] { tell("blobtest"); });
        step(where + "restores in each other", [&] {
            // An end without a beginning comes first, then two beginnings and a single end. What
            // happens to 77 and 78 shows whether beginnings are counted or the first end closes
            // them all.
            tell("endrestore");
            tell("beginrestore");
            tell("beginrestore");
            say({"restores ", is_restoring(hub(p)) ? "still" : "no more"});
            set(dials["a"], 77); // waits
            turn(dials["f"], 78);
            tell("endrestore");
        });
        step(where + "a restore that failed", [&] {
            tell("beginrestore");
            set(dials["a"], 55);
            tell("endrestorepreset_invalid");
            // The second call has no restore left that this step began, so it shows what a surplus
            // end does.
            tell("endrestorepreset_invalid");
        });
        step(where + "a preset", [&] {
            tell("beginrestore");
            set(dials["a"], 56);
            tell("endrestorepreset");
            // Asked after endrestorepreset has returned, so it tells whether the mark for being
            // inside that call is still set.
            say({"after it ", ask("is_in_endrestorepreset")});
        });
        step(where + "a file", [&] {
            tell("openfileref", "i file", "Kick", "Sounds/Kick", "/s/kick.wav");
            tell("openfileref", "nobody", "Kick", "Sounds/Kick", "/s/kick.wav");
        });
        step(where + "a file while it is read", [&] {
            // Only "i file" is marked as being read, while both files are opened within the
            // restore, so "j file" serves as the comparison. The restore ends before the reading
            // does.
            tell("filerefdecode_begin", "i file");
            tell("beginrestore");
            tell("openfileref", "i file", "Snare", "Sounds/Snare", "/s/snare.wav");
            tell("openfileref", "j file", "Snare", "Sounds/Snare", "/s/snare.wav");
            tell("endrestore");
            tell("filerefdecode_end", "i file");
        });
        state_of((where + "with files").c_str());
        step(where + "no file", [&] {
            tell("clearfileref", "i file");
            tell("clearfileref", "j file");
            long mode = -7;
            tell("filerefdecodemode", "i file", &mode);
            say({"decodes ", mode});
            tell("filerefdecodemode", "nobody", &(mode = -7));
            say({"decodes ", mode});
        });
        // Of the parameters from fill(), only b with 4 and g with 7 have an initial value enabled,
        // so the record shows how the ones without are treated.
        step(where + "initial values", [&] { tell("backtodefault"); });
        step(where + "set up", [&] { tell("quicksetup"); });
    }
    compare("saving");
}

// What a patcher's file says of them.
TEST_F(ParameterDevice, StandsInItsFile) {
    // Records what the patcher would put into its file, from a new dictionary each time, so
    // nothing of an earlier write can remain in it.
    const auto write = [&](const char* title) {
        step(title, [&] {
            _dictionary* const d = dictionary_new();
            tell("appendtodictionary", d);
            say({json(d)});
            object_free(d);
        });
    };
    const auto read = [&](const char* json) {
        _dictionary* const d = parse(json);
        tell("restorefromdictionary", d);
        object_free(d);
    };
    // This test begins without any parameter, so the hub is asked for by hand before the first
    // write. The answer is not kept, as later code gets it through hub(p).
    parameter_get_hub_for_patcher(p, 1);
    write("nothing");
    step("read", [&] {
        // Three entries are lists stored under the path of a box; "y" is a dictionary and "one" a
        // number, so they do not have that form. "10" stands before "9" so that the order of
        // writing shows, and the overrides name only two of the boxes.
        read(R"({"x": ["longer", "short", 3, 8.5], "10": ["ten", "ten", 0], "9": ["nine", "", 0],
                 "y": {"not": "a name"}, "parameterbanks": {"0": {"index": 0, "name": "bank",
                 "parameters": ["longer", "-"]}}, "parameter_overrides": {"x": {"parameter_units":
                 "x"}, "9": {"parameter_shortname": "n"}}, "inherited_shortname": 1, "one": 5})");
    });
    write("as it was");
    step("read once more", [&] {
        // Only x is named again, with another name and another override, so the next questions
        // show what is left of the entries read before.
        read(
            R"({"x": ["other", "short", 4], "parameter_overrides": {"x": {"parameter_steps": 3}}})");
    });
    step("asked for", [&] {
        for (const char* const path : {"9", "y", "one", "nobody", ""}) {
            _dictionary* settings = nullptr;
            // The list is the answer and the overrides come back through the pointer. Both are
            // freed here, once for each path.
            _atomarray* const found =
                param_hub_getcachedvalsforboxpath(hub(p), gensym(path), &settings);
            say({path, ": ", found ? describe(found->ac, found->av) : "nothing", " ",
                 json(settings)});
            object_free(found);
            object_free(settings);
        }
    });
    // The id is the path read above, while the name is the box's own, so the next write shows
    // which of the two wins. The box after it has the id "obj-10", where the file said "10".
    step("a box takes its place", [&] { make("x", {.name = "its own"}); });
    step("and another", [&] { make("obj-10", {.name = "ten"}); });
    write("with two parameters");
    // The dial stays in the patcher and only stops being a parameter, so the next write has one
    // parameter but still both boxes.
    step("one is none", [&] { object_attr_setlong(dials["x"], "parameter_enable"_sym, 0); });
    write("with one");
    compare("files");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
