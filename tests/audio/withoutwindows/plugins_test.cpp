// What vst~ tells audio plug-ins, and what comes of all that they do: see support/toldstory.h. They
// are some of the test, of any shape. And how they are found.
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/quittasks.h"
#include "kernel/upcalls.h"
#include "packages/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "tests/audio/withoutwindows/engine.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/goingon.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/samples.h"
#include "tests/support/searched.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/audioplugin.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/inlet.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <utility>

namespace fs = std::filesystem;

namespace {

// --- The plug-ins. Blocks are computed on the main thread here.

struct Shape {
    // ins and outs become the attributes numinputs and numoutputs of a plug-in made from that
    // file, and doubles is what canperform64 answers for it.
    long ins, outs;
    bool doubles;
};
// The key is the file's name without folder and suffix, so "/x/duo.vst3" is looked up as "duo". A
// file that isn't in here can't be loaded: plugin_new returns null for it.
std::map<std::string, Shape> s_shapes;      // by the name of the file
// This grows until told() or a test takes or clears it. Tests clear it just before the step they
// look at, so that earlier lines can't be found in it by mistake.
std::string s_told;                         // what they were told
std::vector<std::array<uint8_t, 4>> s_midi; // that one sends in the next block
bool s_looks;                               // the next block is told
itm_syncrecord s_time;                      // what the last block was told of the transport

// The header ob has to stay first, as the object functions treat a pointer to this as an object.
// name and state are pointers because object_alloc runs no constructors: plugin_new makes them and
// plugin_free deletes them.
struct plugin {
    object ob;
    void* owner;
    int64_t ins, outs, parameters;
    std::string *name, *state;
    long doubles, shown;
};
zubclass* s_class;
// The plug-in made last. It turns null when that one is freed, even if older ones are still there,
// so tests can wait for it to be set.
plugin* s_last;

void tell(const plugin* x, const std::string& what) {
    s_told += *x->name + ": " + what + "\n";
}

void* plugin_new(symbol* format, const char* title, long, void* owner, const char* file, long id) {
    const std::string name = fs::path(file).stem();
    if (!s_shapes.contains(name)) {
        // An unknown file is refused before anything is allocated, so there is nothing to free on
        // this way out.
        error("%s: can't be loaded", title);
        return nullptr;
    }
    auto* const x = s_last = (plugin*)object_alloc(s_class);
    const Shape& shape = s_shapes[name];
    x->owner = owner;
    x->ins = shape.ins;
    x->outs = shape.outs;
    x->doubles = shape.doubles;
    // The numbers 0 to 2, which plugin_setstate, plugin_setparameter and plugin_setprogram report
    // changes for, have to stay below this.
    x->parameters = 3;
    x->name = new std::string(name);
    x->state = new std::string("new");
    // Gives a line such as "duo: made from ..." with format, title and id behind it. Several tests
    // and the verb "seen" search for "made" after the name, so that beginning has to stay as it
    // is.
    tell(x, std::string("made from ") + format->name + " " + title + " " + std::to_string(id));
    return x;
}

void plugin_free(plugin* x) {
    // This has to come before the deletes below, since tell() reads the name.
    tell(x, "gone");
    if (s_last == x)
        s_last = nullptr;
    delete x->name;
    delete x->state;
}

long plugin_canperform64(plugin* x) {
    return x->doubles;
}

void plugin_prepare(plugin* x, long rate, long frames, long doubles) {
    tell(x, "prepare " + std::to_string(rate) + " " + std::to_string(frames) + " " +
                std::to_string(doubles));
}

// Halves what comes, and adds the number of the channel.
template <class Sample>
void plugin_perform(plugin* x, Sample** channels, long count, long frames, lockfreequeue* in,
                    lockfreequeue* out) {
    // An event has four bytes, of which the first three are told. The queue is emptied before the
    // samples are touched, so the midi lines of a block come before its line about the sound.
    uint8_t event[4];
    while (!lockfreequeue_pop(in, event))
        tell(x, "midi " + std::to_string(event[0]) + " " + std::to_string(event[1]) + " " +
                    std::to_string(event[2]));
    // The exchange empties the list as it is read, so each event goes out once, from whichever
    // plug-in computes the next block.
    for (const auto& each : std::exchange(s_midi, {}))
        lockfreequeue_push(out, each.data());
    // The owner is asked in each block. If it leaves time null, s_time keeps what an earlier block
    // was told.
    if (itm_syncrecord* time = nullptr;
        ((audioplugin_timeupdate)zgetfn(x->owner, "timeupdate"_sym))(x->owner, &time), time)
        s_time = *time;
    std::string seen;
    for (long c = 0; c < count; ++c) {
        char text[20];
        // The last frame of each channel is noted here, before the loop below overwrites the
        // samples in place: what is told is the input, not the result.
        snprintf(text, sizeof text, " %.3f", (double)channels[c][frames - 1]);
        seen += text;
        // An input of 1 comes out as 1 / 2 + 1 = 1.5 on the first channel and as 2.5 on the
        // second, and silence as 1 and 2. So halving, swapped channels and a plug-in that was left
        // out can all be told from the sound. The file named "broken" gives no numbers at all.
        for (long i = 0; i < frames; ++i)
            channels[c][i] =
                *x->name == "broken" ? (Sample)NAN : channels[c][i] / 2 + (Sample)(c + 1);
    }
    // The first block after the request takes the flag back, so one request gives one line, even
    // with several plug-ins. The size of a sample shows which of the two perform messages was
    // used.
    if (std::exchange(s_looks, false))
        tell(x, std::to_string(frames) + (sizeof(Sample) == 8 ? " doubles" : " floats") + seen);
}

// One of its parameters moves another.
void plugin_setparameter(plugin* x, long index, double value) {
    // to_string writes six decimals and four characters are kept, so 0.5 is told as "0.50" and
    // 0.25 as "0.25".
    tell(x, "parameter " + std::to_string(index) + " " + std::to_string(value).substr(0, 4));
    const auto changed = (audioplugin_parameterchanged)zgetfn(x->owner, "parameterchanged"_sym);
    changed(x->owner, (int32_t)index, (float)value);
    // Setting parameter 0 to 0.25 reports 0.25 for 0 and then 0.75 for 1. Parameter 1 moves no
    // other, so it ends there.
    if (index == 0)
        changed(x->owner, 1, (float)(1 - value));
}

void plugin_setprogram(plugin* x, long index) {
    // Whatever the program, parameter 2 is then reported at 0.25, which shows whether the owner
    // follows changes that it didn't ask for one by one.
    tell(x, "program " + std::to_string(index));
    ((audioplugin_parameterchanged)zgetfn(x->owner, "parameterchanged"_sym))(x->owner, 2, 0.25f);
}

// The length counts the null at the end: for the state "new" it is 4. The text is a fresh copy
// from sysmem_newptr, so the plug-in may change or go without touching what the caller has.
void plugin_getstate(plugin* x, long, uint64_t* length, char** text) {
    *length = x->state->size() + 1;
    *text = (char*)sysmem_newptr(*length);
    memcpy(*text, x->state->c_str(), *length);
}

void plugin_setstate(plugin* x, long bank, const char* text) {
    main_thread_only();
    // Told with the bank first, as in "duo: state 1 bright", which tests search for word by word.
    tell(x, "state " + std::to_string(bank) + " " + text);
    *x->state = text;
    // A new state moves all three parameters, and each is reported from within the call, before it
    // returns to the owner.
    for (int32_t i = 0; i < 3; ++i)
        ((audioplugin_parameterchanged)zgetfn(x->owner, "parameterchanged"_sym))(x->owner, i, 0.5f);
}

// There is one type, with the suffix "vst3preset". A preset that is written without a suffix is
// expected to get this one: "sets/live" becomes "sets/live.vst3preset".
void plugin_presettypes(plugin*, uint32_t* types, symbol** suffixes, int16_t* count) {
    types[0] = 0x56337073;
    suffixes[0] = "vst3preset"_sym;
    *count = 1;
}

void plugin_load(plugin* x, const char* name, long, long bank) {
    // No file is read. The name itself becomes the state, so that a later look at the state shows
    // which preset was loaded.
    tell(x, std::string("load ") + name + " " + std::to_string(bank));
    *x->state = name;
    ((audioplugin_parameterchanged)zgetfn(x->owner, "parameterchanged"_sym))(x->owner, 0, 0.5f);
}

long plugin_save(plugin* x, const char* name, long, long bank) {
    tell(x, std::string("save ") + name + " " + std::to_string(bank));
    // Nothing is written, either. A name with "full" in it fails, and any other succeeds.
    return strstr(name, "full") ? -1 : 0;
}

void plugin_openeditor(plugin* x, long kind, long left, long top) {
    tell(x,
         "open " + std::to_string(kind) + " " + std::to_string(left) + " " + std::to_string(top));
    // plugin_getcomponent goes by this: it answers the plug-in itself while the editor is open,
    // and null before that and after closing.
    x->shown = 1;
}

void plugin_closeeditor(plugin* x) {
    tell(x, "close");
    x->shown = 0;
}

void plugin_getcomponent(plugin* x, void** editor) {
    *editor = x->shown ? x : nullptr;
}

long plugin_getplace(plugin*, void*, long* count, atom** atoms) {
    char allocated = 0;
    if (const long failed = atom_alloc_array(4, count, atoms, &allocated))
        return failed;
    // The place is 100 200 300 400 for every plug-in, whether its editor is open or not.
    for (int i = 0; i < 4; ++i)
        atom_setfloat(*atoms + i, 100 * (i + 1));
    return 0;
}

void make_plugin_class() {
    // Every fixture and test here that needs the class calls this, but a class may be registered
    // only once in the process, so later calls do nothing.
    if (s_class)
        return;
    zubclass* const c = s_class =
        class_new("jpluginwrapper", (method)plugin_new, (method)plugin_free, sizeof(plugin),
                  nullptr, ATYPE_CANT, 0);
    const std::pair<const char*, method> messages[] = {
        {"canperform64", (method)plugin_canperform64},
        {"prepare", (method)plugin_prepare},
        {"perform", (method)plugin_perform<float>},
        {"perform64", (method)plugin_perform<double>},
        {"setparameter", (method)plugin_setparameter},
        {"setprogram", (method)plugin_setprogram},
        {"getpresetblobbase64", (method)plugin_getstate},
        {"setpresetblobbase64", (method)plugin_setstate},
        {"presetfiletypes", (method)plugin_presettypes},
        {"loadpresetfile", (method)plugin_load},
        {"savepresetfile", (method)plugin_save},
        {"openeditor", (method)plugin_openeditor},
        {"closeeditor", (method)plugin_closeeditor},
        {"getcomponent", (method)plugin_getcomponent},
    };
    for (const auto& [name, function] : messages)
        class_addmethod(c, function, name, ATYPE_CANT, 0);
    // These attributes are read straight from the object at the offsets given, without a getter,
    // so the type of the fields has to go with the "long" named here.
    for (const auto& [name, place] : {std::pair("numinputs", offsetof(plugin, ins)),
                                      {"numoutputs", offsetof(plugin, outs)},
                                      {"parametercount", offsetof(plugin, parameters)}})
        class_addattr(c, attr_offset_new(name, "long"_sym, 0, nullptr, nullptr, (long)place));
    class_addattr(c,
                  attribute_new("windowrect", "float64"_sym, 0, (method)plugin_getplace, nullptr));
    class_register("nobox"_sym, c);
}

// --- The stories

class PluginBoxes : public EngineWithoutWindows, public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        EngineWithoutWindows::SetUp();
        make_plugin_class();
        // Without a driver nothing asks for sound by itself: blocks are computed when a verb or a
        // test sends "render", on the thread that sends it.
        object_attr_setsym(dsp(), "driver"_sym, "None"_sym);
        // Looks into one until the story goes on.
        write_scanner("[ $1 = list ] || while [ ! -e \"$3.seen\" ]; do sleep 0.01; done");
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.told = [this] { return told(); };
        story.files = [] { return ToldStory::State(); };
        story.preparing = {"plugin", "write", "known"};
        add_verbs();
        add_pluginverbs();
    }
    void TearDown() override {
        // The patcher and the receivers go while the engine is still whole. The text is cleared at
        // the very end, since each plug-in that is freed still tells that it is gone.
        forget();
        EngineWithoutWindows::TearDown();
        s_told.clear();
    }

    void forget() {
        // The patcher owns the boxes, so these pointers are dropped before it is freed. The
        // receivers are freed only after that and one turn, when no outlet is left that could send
        // to them.
        boxes.clear();
        object_free(p);
        p = new_patcher();
        turn();
        for (void* const each : std::exchange(ears, {}))
            object_free(each);
    }
    void begin() {
        object_attr_setlong(dsp(), "samplerate"_sym, 44100);
        object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
        forget();
        // The verb "known" changes this for the whole process, so each story has to start from the
        // same value again.
        pluginsareknown = true;
        s_shapes.clear();
        s_midi.clear();
        for (const auto& each : fs::directory_iterator(folder))
            fs::remove_all(each);
        // This removes the whole folder .vst3 under HOME, with all that is in it, so HOME has to
        // be a folder that belongs to the tests.
        fs::remove_all(installed);
    }

    std::string masked(std::string text) const { return replaced(text, folder.string(), "~"); }
    // The reverse of masked(), but only for "~" with a slash behind it. In "vst~ ~/duo.vst3" the
    // name of the object keeps its "~" and just the path is filled in.
    std::string placed(const std::string& text) const {
        return replaced(text, "~/", folder.string() + "/");
    }
    std::string told() {
        pass_time(3);                 // patchers' clocks follow in steps of 2
        for (int i = 0; i < 3; ++i) { // what one puts off may put off more
            sched_dequeue();
            sysqelem_dequeue();
        }
        // Taking the text leaves it empty, so each call gives only what is new since the last one:
        // first what plug-ins were told, then what came out of outlets, then what was posted.
        std::string all = std::exchange(s_told, {});
        if (const std::string lines = heard(); !lines.empty())
            all += lines + "\n";
        if (const std::string lines = posted(); !lines.empty())
            all += "posted " + lines + "\n";
        return masked(all);
    }
    ToldStory::State state() {
        ToldStory::State all;
        all["patcher"] = jpatcher_getdirty(p) ? "edited" : "as saved";
        for (const auto& [name, box] : boxes) {
            void* const x = object_of(box);
            // Boxes whose object has no attribute "plugin" are left out, so a story can use other
            // objects without their showing up in the state.
            if (!object_attr_get(x, "plugin"_sym))
                continue;
            void* const text = object_attr_getobj(x, "state"_sym);
            all[name] = masked("plugin=" + describe(x, "plugin")) +
                        " state=" + string_getptr((_string*)text) + " snapshots " +
                        std::to_string((long)object_method(x, "cansnapshot"_sym)) + " valid " +
                        describe(x, "snapshotvalid");
        }
        return all;
    }

    void add_verbs() {
        auto& verbs = story.verbs;
        verbs["box"] = [this](const Words& w) {
            _jbox* const box = boxes[w[0]] = add(placed(w[1]));
            // Each outlet gets a receiver named after the box and the outlet, such as "v 0" for
            // the first one of a box v. One that an outlet doesn't take is kept in ears all the
            // same, so forget() frees it, too.
            for (long i = 0; i < outlet_count(object_of(box)); ++i) {
                ears.push_back(receiver_new(w[0] + " " + std::to_string(i)));
                outlet* const port = outlet_nth(object_of(box), i);
                if (outlet_canadd(port, ears.back()))
                    outlet_add(port, ears.back());
            }
        };
        verbs["remove"] = [this](const Words& w) {
            // The box is freed before its name is forgotten, and at() throws for a name that the
            // story never made. Its receivers stay until forget().
            object_free(boxes.at(w[0]));
            boxes.erase(w[0]);
        };
        verbs["cord"] = [this](const Words& w) {
            connect(boxes.at(w[0]), std::stol(w[1]), boxes.at(w[2]), std::stol(w[3]));
        };
        verbs["cut"] = [this](const Words& w) {
            object_free(jpatcher_getpatchline(p, boxes.at(w[0]), std::stol(w[1]), boxes.at(w[2]),
                                              std::stol(w[3])));
        };
        verbs["tell"] = [this](const Words& w) {
            // An empty third word counts as 0.
            send_text(object_of(boxes.at(w[0])), w[2].empty() ? 0 : std::stol(w[2]), placed(w[1]));
        };
        verbs["tellnone"] = [this](const Words& w) { // a value that is no number
            atom pair[] = {long_atom(std::stol(w[1])), float_atom(NAN)};
            typedmess(object_of(boxes.at(w[0])), "list"_sym, 2, pair);
        };
        verbs["call"] = [this](const Words& w) { // a message with a text behind it
            object_method_parse(object_of(boxes.at(w[0])), gensym(w[1].c_str()), w[2].c_str(),
                                nullptr);
        };
        verbs["click"] = [this](const Words& w) {
            object_method(object_of(boxes.at(w[0])), "dblclick"_sym);
        };
        verbs["set"] = [this](const Words& w) {
            std::vector<atom> atoms = atoms_from_text(placed(w[2]));
            // This takes the atoms and the words by reference, so it has to have run to its end
            // before the verb returns, also when it runs elsewhere.
            const auto set = [&] {
                object_attr_setvalueof(object_of(boxes.at(w[0])), gensym(w[1].c_str()),
                                       (long)atoms.size(), atoms.data());
            };
            if (w[3] == "elsewhere") // as clocks do with overdrive on
                elsewhere(set);
            else
                set();
        };
        verbs["saved"] = [this](const Words&) { jpatcher_set_dirty(p, 0); };
        verbs["needs"] = [this](const Words&) {
            void* const list = dependencylist_new(p);
            for (long i = 0; i < dependencylist_getsize(list); ++i)
                story.say(masked(describe(dependencylist_getindex(list, i), "name")));
            object_free(list);
        };
        verbs["goon"] = [this](const Words& w) {
            go_on(object_of(boxes.at(w[0])), object_of(boxes.at(w[1])));
        };
        verbs["rate"] = [](const Words& w) {
            object_attr_setlong(dsp(), "samplerate"_sym, std::stol(w[0]));
        };
        verbs["hear"] = [this](const Words& w) { // frames, and whether a plug-in tells a block
            const long frames = std::stol(w[0]);
            std::vector<std::vector<double>> all(2, std::vector<double>((size_t)frames));
            // Blocks have 64 frames, and the last has what is left: 100 frames are computed as 64
            // and 36. Clocks get their turn before each block, so what they set is heard from
            // there on.
            for (long done = 0; done < frames; done += 64) {
                double* places[] = {all[0].data() + done, all[1].data() + done};
                sched_dequeue();
                object_method(dsp(), "render"_sym, places, 2L, std::min(frames - done, 64L));
            }
            for (const auto& each : all)
                story.say(sound_of(each));
        };
        verbs["look"] = [this](const Words&) { // what the plug-in gets, and what is heard
            // 64 frames are one block, so the plug-in that computes it uses the flag up. If none
            // computes, the flag stays for the next block that one does.
            s_looks = true;
            story.verbs["hear"]({"64"});
        };
    }

    void add_pluginverbs() {
        auto& verbs = story.verbs;
        verbs["plugin"] = [this](const Words& w) { // file, inputs, outputs, "floats"
            const std::string name = w[0] + ".vst3";
            // The key has no folder, as plugin_new looks it up by the stem of the file: "sub/duo"
            // makes the file "sub/duo.vst3" and the key "duo".
            s_shapes[fs::path(w[0]).filename()] = {std::stol(w[1]), std::stol(w[2]),
                                                   w[3] != "floats"};
            if (w[4].empty())
                return write(name, "");
            // With a fifth word the file goes into that folder below .vst3 in HOME instead of the
            // test's own. The name may have folders in it, so the parent of the whole path is
            // made.
            fs::create_directories((installed / w[4] / name).parent_path());
            std::ofstream(installed / w[4] / name) << "";
        };
        verbs["write"] = [this](const Words& w) { write(w[0], placed(w[1])); };
        // With 0, a plug-in isn't taken as known, and the scanner is run to look into its file
        // before a box gets it. It then waits for the verb "seen".
        verbs["known"] = [](const Words& w) { pluginsareknown = w[0] == "1"; };
        verbs["seen"] = [this](const Words& w) { // and the box that waits has it
            // The scanner written in SetUp loops until this very file is there: its third argument
            // is the path of the plug-in, and it adds ".seen".
            write(w[0] + ".vst3.seen", "");
            const std::string made = fs::path(w[0]).filename().string() + ": made";
            EXPECT_TRUE(wait([&] { return s_told.find(made) != std::string::npos; })) << w[0];
        };
        // What the last plug-in does by itself.
        verbs["moves"] = [](const Words& w) {
            ((audioplugin_parameterchanged)zgetfn(s_last->owner, "parameterchanged"_sym))(
                s_last->owner, std::stoi(w[0]), std::stof(w[1]));
        };
        // This goes to the plug-in made last, as "moves" does, so one has to be there.
        verbs["edited"] = [](const Words&) { object_method(s_last->owner, "edited"_sym); };
        verbs["plays"] = [](const Words& w) {
            // The event waits here until a plug-in computes a block. The third number may be left
            // out and is 0 then, and the fourth byte is 0 for all.
            s_midi.push_back({(uint8_t)std::stoi(w[0]), (uint8_t)std::stoi(w[1]),
                              (uint8_t)std::stoi(w[2].empty() ? "0" : w[2]), 0});
        };
    }

    ToldStory story;
    std::map<std::string, _jbox*> boxes;
    std::vector<void*> ears;
    // HOME has to be set, since a path can't be made from a null pointer.
    const fs::path installed = fs::path(getenv("HOME")) / ".vst3";
};

using PluginTimes = EngineWithoutWindows;
using PluginPresets = EngineWithoutWindows;

// --- How plug-ins are looked for

// In place of the object "zub".
std::string s_status;

void* new_application() {
    // The class is made at the first call only. Each call gives a new object, which belongs to the
    // caller.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("application", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            made,
            (method) +
                [](void*, symbol*, symbol* message, void*, void* data) {
                    // This stays for messages that come without data or without progress, so that
                    // "scanstatus_complete" is noted as "scanstatus_complete -1".
                    long progress = -1;
                    if (data)
                        dictionary_getlong((_dictionary*)data, "progress"_sym, &progress);
                    s_status += std::string(message->name) + " " + std::to_string(progress) + "\n";
                },
            "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return object_alloc(c);
}

class PluginScans : public EngineWithoutWindows {
protected:
    void prepare() override {
        // This hook runs only when the engine is yet to be loaded. The plug-ins are looked for at
        // start-up, so without this there is nothing to follow and the test is skipped.
        first = true;
        "zub"_sym->thing = new_application();
        write("plugins", "/plugins/one.vst3\n/plugins/none.vst3\n/plugins/crash.vst3\n");
        const std::string place = folder.string();
        // Each call is logged with its arguments. "list" answers at once, while a scan waits for
        // the file "go" and removes it, so one "go" lets just one scan end. Then "none" fails,
        // "crash" kills its own process, and others succeed. The warning goes to stderr, and the
        // test expects not to see it posted. A scan that gets TERM while it waits logs that, too.
        write_scanner("cd " + place + R"(
            echo "$@" >> log
            echo "a warning" >&2
            [ $1 = list ] && cat plugins && exit
            trap 'echo "called off" >> log; exit 1' TERM
            while [ ! -e go ]; do sleep 0.01; done
            rm go
            case $3 in
            */none.vst3) exit 1 ;;
            */crash.vst3) kill -9 $$ ;;
            esac)");
    }
    // Waits for the program to be asked so much.
    bool asked(const std::string& log) {
        // The whole log is compared, so a call too many fails as well as one that is missing or
        // out of order.
        return wait([&] { return read("log") == log; });
    }

    bool first = false;
};

} // namespace

TEST_P(PluginBoxes, EndAsTheyDid) {
    story.tell("tests/audio/withoutwindows/stories/" + GetParam() + ".txt");
}

INSTANTIATE_TEST_SUITE_P(, PluginBoxes,
                         testing::ValuesIn(stories_in("tests/audio/withoutwindows/stories")),
                         [](const auto& each) { return each.param; });

// It is asked once a block, and reckons on from there while the transport runs.
TEST_F(PluginTimes, FollowTheTransport) {
    make_plugin_class();
    s_shapes["duo"] = {2, 2, true};
    write("duo.vst3", "");
    static itm_syncrecord transport{};
    // Refreshing changes nothing, so the transport stands still at 10 quarters even while it runs.
    // If the plug-in is told of progress, vst~ has reckoned it.
    transport.refresh = [](itm_syncrecord*) {};
    transport.quarters = 10;
    transport.beat = 2;
    transport.units = 0.25;
    transport.numerator = 3;
    transport.denominator = 8;
    transport.tempo = 90;
    // The symbol is shared by the whole process, so what it held is kept and put back at the end.
    void* const before = std::exchange("##plugsync_host##"_sym->thing, (object*)&transport);
    object_attr_setsym(dsp(), "driver"_sym, "None"_sym);
    object_attr_setlong(dsp(), "samplerate"_sym, 44100);
    add("vst~ " + (folder / "duo.vst3").string());
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
    sched_dequeue();
    const auto render = [](int blocks) {
        double samples[256], *channel = samples;
        for (int i = 0; i < blocks; ++i)
            object_method(dsp(), "render"_sym, &channel, 1L, 256L);
        return s_time;
    };
    // Until the plug-in is there nobody writes s_time, so blocks are computed, ten at a time,
    // until flags arrive.
    ASSERT_TRUE(wait([&] { return render(10).flags != 0; })); // until the plug-in has been found
    constexpr long always = AUDIOPLUGIN_POSITION | AUDIOPLUGIN_TIMESIGNATURE | AUDIOPLUGIN_TEMPO;
    const itm_syncrecord rests = render(1);
    EXPECT_EQ(rests.flags, always);
    EXPECT_EQ(rests.quarters, 10);
    // At beat 2 of 3/8 one eighth has passed, which is 0.5 of a quarter, and 0.25 is added: 0.75.
    EXPECT_EQ(rests.units, 0.75);
    EXPECT_EQ(rests.numerator, 3);
    EXPECT_EQ(rests.denominator, 8);
    EXPECT_EQ(rests.tempo, 90);
    transport.running = 1;
    const itm_syncrecord begin = render(2), later = render(100);
    EXPECT_EQ(later.flags, always | AUDIOPLUGIN_PLAYING);
    // 100 blocks of 256 frames last 0.58 seconds, which at 90 beats a minute is about 0.87
    // quarters. One block is less than 0.009, so 0.02 leaves room for two of them.
    const double passed = 100 * 256 / 44100. * 90 / 60;
    EXPECT_NEAR(later.quarters - begin.quarters, passed, 0.02);
    // This runs from about 0.77 to 1.64, past the 1.5 quarters of a 3/8 bar, so units isn't
    // expected to start again at the bar.
    EXPECT_NEAR(later.units - begin.units, passed, 0.02);
    "##plugsync_host##"_sym->thing = (object*)before;
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    sched_dequeue();
}

// Where "read" finds them, which needs no suffix, either.
TEST_F(PluginPresets, AreWrittenWhereTheProjectHasThem) {
    make_plugin_class();
    s_shapes["duo"] = {2, 2, true};
    write("duo.vst3", "");
    // These are static because the upcalls are plain function pointers: a lambda that captures
    // something can't become one.
    static std::string s_asked;
    static void* s_patcher;
    s_patcher = p;
    const auto project = std::exchange(g_upcalls.event_getproject, [](void** patcher) -> void* {
        if (patcher)
            *patcher = s_patcher;
        // The project only has to be something other than null, and any address does for that.
        return &s_asked;
    });
    const auto locate = std::exchange(
        g_upcalls.project_object_locatefile,
        [](void*, char* name, short* path, uint32_t*, const uint32_t*, short, long) -> long {
            s_asked = name;
            // The answer is written over the question. The file name is the end of the path that
            // was asked for, so it is no longer than that and fits.
            strcpy(name, fs::path(s_asked).filename().c_str());
            *path = -1;
            return 0;
        });
    _jbox* const box = add("vst~ " + (folder / "duo.vst3").string());
    EXPECT_TRUE(wait([] { return s_last != nullptr; }));
    s_told.clear();
    send_text(object_of(box), 0, "write sets/live");
    turn();
    // The upcalls are shared by the whole process and their statics belong to this test, so they
    // are put back as soon as the preset is written.
    g_upcalls.event_getproject = project;
    g_upcalls.project_object_locatefile = locate;
    EXPECT_EQ(s_asked, "sets/live.vst3preset");
    EXPECT_NE(s_told.find("duo: save live 0\n"), std::string::npos) << s_told;
}

// Another one is there, but it isn't theirs.
TEST_F(PluginPresets, WaitInTheFileForThePluginThatIsMissing) {
    make_plugin_class();
    const std::string text = "vst~ " + (folder / "duo.vst3").string();
    for (const char* const name : {"duo", "solo"}) {
        s_shapes[name] = {2, 2, true};
        write(name + std::string(".vst3"), "");
    }
    _jbox* box = add(text);
    send_text(object_of(box), 0, "plug " + (folder / "solo.vst3").string());
    EXPECT_TRUE(wait([] { return s_last && *s_last->name == "solo"; }));
    object_attr_setsym(object_of(box), "state"_sym, "bright"_sym);
    // Each round saves the box that the round before has made. With two rounds in a row without
    // the file, a box that never had its plug-in has to save the name and the state, too, and the
    // last round gets both back.
    for (const bool there : {true, false, false, true}) {
        SCOPED_TRACE(there);
        const std::string saved = saved_box(box);
        EXPECT_NE(saved.find("solo.vst3"), std::string::npos) << saved;
        EXPECT_NE(saved.find("bright"), std::string::npos) << saved;
        object_free(box);
        if (there)
            write("solo.vst3", "");
        else
            fs::remove(folder / "solo.vst3");
        s_told.clear();
        box = new_box(p, saved.c_str(), "newobj");
        turn();
        // The text of the box still says duo, and that file is there all the time, yet it mustn't
        // be made in place of solo: it would get settings that aren't its own.
        EXPECT_EQ(s_told.find("duo"), std::string::npos) << s_told;
        EXPECT_EQ(s_told.find("state 1 bright") != std::string::npos, there) << s_told;
        EXPECT_EQ(posted().find("can't find") != std::string::npos, !there);
    }
}

// In a part, too, which its file makes anew each time.
TEST_F(PluginPresets, ComeBackWithThePartThatWasDeleted) {
    make_plugin_class();
    s_shapes["duo"] = {2, 2, true};
    write("duo.vst3", "");
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [{"box": {
        "zubclass": "newobj", "id": "x", "text": "vst~ )" +
                             (folder / "duo.vst3").string() + "\"}}]}}");
    const Searched searched(id());
    new_box(p, R"({"id": "part", "text": "part"})", "newobj");
    void* const edits = jpatcher_get_controller(p);
    // Asked anew each time, since deleting, undoing and reading the file again all replace the
    // objects in the part.
    const auto plugin = [&] {
        void* const part = jbox_get_object(jpatcher_getboxfromid(p, "part"_sym));
        return jbox_get_object(jpatcher_getboxfromid(part, "x"_sym));
    };
    object_attr_setsym(plugin(), "state"_sym, "bright"_sym);
    for (int i = 0; i < 3; ++i) {
        const atom part = symbol_atom("part");
        jpatchercontroller_removeobjects(edits, 1, &part);
        turn();
        // Cleared after the deletion is through, so the state found below was given to the plug-in
        // that undoing has made.
        s_told.clear();
        jpatchercontroller_undo(edits);
        turn();
        EXPECT_NE(s_told.find("state 1 bright"), std::string::npos) << s_told;
    }

    // A newer file counts, unless messages have turned it since.
    for (const bool turned : {false, true}) {
        SCOPED_TRACE(turned);
        object_attr_setsym(plugin(), "state"_sym, "bright"_sym);
        if (turned)
            send_text(plugin(), 0, "1 0.5");
        turn();
        // Both rounds have to change the text of the file: the first adds a rect just behind the
        // opening of the patcher, the second a mere space.
        write("part.zubpat", read("part.zubpat")
                                 .insert(strlen(R"({"patcher": {)"),
                                         turned ? " " : R"("rect": [9, 9, 99, 99], )"));
        s_told.clear();
        object_method(jbox_get_object(jpatcher_getboxfromid(p, "part"_sym)), "filechanged"_sym);
        turn();
        EXPECT_NE(s_told.find("made from"), std::string::npos);
        // In the first round the new file wins and "bright" is gone. In the second the message has
        // turned a parameter, and the state in the box is kept.
        EXPECT_EQ(s_told.find("state 1 bright") != std::string::npos, turned) << s_told;
    }
    EXPECT_EQ(posted(), "");
}

// A part is a document, too: there nothing stands for the placeholders in its texts.
TEST_F(PluginPresets, AreOfThePluginThatThePartIsGiven) {
    make_plugin_class();
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "x", "text": "vst~ #1"}}]}})");
    const Searched searched(id());
    // Here the part is opened by itself and saved again, so "#1" has to survive in the file. If it
    // were lost, the loop below would find no plug-in for either argument.
    auto* const document = (_jpatcher*)fileload("part.zubpat", id());
    ASSERT_TRUE(document);
    turn();
    EXPECT_EQ(jpatcher_saveto(document, nullptr, "part.zubpat", id(), 0), 0);
    object_free(document);
    // Drops what was posted while "#1" had no plug-in, so the loop can expect silence.
    posted();
    for (const std::string name : {"duo", "solo"}) {
        SCOPED_TRACE(name);
        s_shapes[name] = {2, 2, true};
        write(name + ".vst3", "");
        s_told.clear();
        _jbox* const box = add("part " + (folder / (name + ".vst3")).string());
        turn();
        EXPECT_NE(s_told.find(name + ": made"), std::string::npos) << s_told;
        EXPECT_EQ(posted(), "");
        object_free(box);
    }

    // Somebody edits one copy in its box: the file has the settings of its plug-in.
    const auto tell = [&](const char* name, const std::string& messages, bool saves) {
        s_told.clear();
        _jbox* const box = add("part " + (folder / name).string() + ".vst3");
        auto* const part = (_jpatcher*)object_of(box);
        turn();
        if (!messages.empty())
            send_text(object_of(jpatcher_getboxfromid(part, "x"_sym)), 0, messages);
        turn();
        object_method(part, "allowmod"_sym);
        if (saves) {
            EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", id(), 0), 0);
        }
        // Freed before the text is taken, so that "gone" is in the result and doesn't turn up in
        // that of the next copy.
        object_free(box);
        return std::exchange(s_told, {});
    };
    tell("duo", "state bright", true);
    // The file now has "bright" from a copy with duo. A copy with solo mustn't get it, a copy with
    // duo must, and saving the part as a document in between mustn't lose whose settings they are.
    for (int i = 0; i < 2; ++i) { // the second time it was saved as a document
        const std::string solo = tell("solo", "", false), duo = tell("duo", "", false);
        EXPECT_NE(solo.find("solo: made"), std::string::npos) << solo;
        EXPECT_EQ(solo.find("duo: made"), std::string::npos) << solo;
        EXPECT_EQ(solo.find("bright"), std::string::npos) << solo;
        EXPECT_NE(duo.find("duo: state 1 bright"), std::string::npos) << duo;
        auto* const part = (_jpatcher*)fileload("part.zubpat", id());
        turn();
        EXPECT_EQ(jpatcher_saveto(part, nullptr, "part.zubpat", id(), 0), 0);
        object_free(part);
    }
    // One that a message has chosen stays.
    tell("duo", "plug " + (folder / "solo.vst3").string(), true);
    // The argument still says duo, but the saved choice counts for more, so only solo is made.
    const std::string chosen = tell("duo", "", false);
    EXPECT_NE(chosen.find("solo: made"), std::string::npos) << chosen;
    EXPECT_EQ(chosen.find("duo: made"), std::string::npos) << chosen;
    posted();
}

TEST_F(PluginPresets, StayWholeInTheFile) {
    make_plugin_class();
    s_shapes["duo"] = {2, 2, true};
    write("duo.vst3", "");
    _jbox* box = add("vst~ " + (folder / "duo.vst3").string());
    EXPECT_TRUE(wait([] { return s_last != nullptr; }));
    const std::string state(100000, 'x'); // most are longer than a symbol can be
    // The state goes in as a string object, as a symbol couldn't hold it. The test frees its
    // string right after setting, so the box can't lean on that object later.
    atom a = object_atom(string_new(state.c_str()));
    object_attr_setvalueof(object_of(box), "state"_sym, 1, &a);
    object_free(atom_getobj(&a));
    const std::string saved = saved_box(box);
    EXPECT_NE(saved.find(state), std::string::npos);
    object_free(box);
    s_told.clear();
    new_box(p, saved.c_str(), "newobj");
    turn();
    // Only the size is shown on failure, as the text has more than 100000 characters.
    EXPECT_TRUE(s_told.find("state 1 " + state + "\n") != std::string::npos) << s_told.size();
}

// The new ones at start-up, all when somebody asks; and nothing is left when the program ends.
TEST_F(PluginScans, TellHowFarTheyAre) {
    if (!first)
        GTEST_SKIP() << "the engine was loaded by another test";
    make_plugin_class();
    const auto percent = (long (*)(long)) "##setplugpath_vstscan_percent##"_sym->thing;
    const auto progress = (const char* (*)(long)) "##setplugpath_vstscan_progressmsg##"_sym->thing;
    const auto scan_all =
        (void (*)(void*, symbol*, long, atom*)) "##setplugpath_fullscan##"_sym->thing;
    EXPECT_EQ(percent(0), 0);
    EXPECT_STREQ(progress(0), "Scanning ");
    std::string log = "list /tmp\n", status;
    // Start-up asks for the list and then for the first file, where the scanner waits for "go". So
    // the test can look at each step as long as it needs.
    ASSERT_TRUE(asked(log + "scan /tmp /plugins/one.vst3\n")) << read("log");
    // The percentage counts the files that are done, rounded down: 0, 1 and 2 of 3 give 0, 33 and
    // 66.
    const struct {
        const char* name;
        long percent;
    } files[] = {{"one", 0}, {"none", 33}, {"crash", 66}};
    posted();
    for (const auto& each : files) {
        SCOPED_TRACE(each.name);
        log += std::string("scan /tmp /plugins/") + each.name + ".vst3\n";
        ASSERT_TRUE(asked(log)) << read("log");
        status += "scanstatus " + std::to_string(each.percent) + "\n";
        EXPECT_TRUE(wait([&] { return s_status == status; })) << s_status;
        EXPECT_EQ(percent(0), each.percent);
        EXPECT_EQ(progress(0), "Scanning /plugins/" + std::string(each.name) + ".vst3");
        // Two requests during one scan are to give a single full one after it, which is why the
        // log below has "list /tmp full" once.
        if (each.percent == 33)
            for (int i = 0; i < 2; ++i) // then there will be one more
                scan_all(nullptr, nullptr, 0, nullptr);
        write("go", "");
    }
    // This last "go" ended the first scan. The full one starts over with the first file, which the
    // scan before had already looked into, and it gets no "go" any more.
    log += "list /tmp full\nscan /tmp /plugins/one.vst3\n";
    ASSERT_TRUE(asked(log)) << read("log");
    status += "scanstatus_complete -1\nscanstatus 0\n";
    EXPECT_TRUE(wait([&] { return s_status == status; })) << s_status;
    EXPECT_EQ(posted(),
              "/plugins/none.vst3: there is no plug-in in it\n"
              "/plugins/crash.vst3: the plug-in crashed or hung while it was looked into");

    // One that is being looked into waits for that, and others for themselves.
    pluginsareknown = false;
    write("new.vst3", "");
    s_shapes["new"] = {2, 2, true};
    const std::string place = (folder / "new.vst3").string();
    // Two boxes want the same file, but it is looked into once. That runs beside the full scan,
    // which still waits at its first file.
    add("vst~ " + place);
    add("vst~ " + place);
    log += "scan /tmp " + place + "\n";
    ASSERT_TRUE(asked(log)) << read("log");
    quittask_exec();
    // Both scans that are still waiting, the full one and that for the boxes, are ended with TERM,
    // and each logs it once.
    const std::string left = read("log").substr(log.size());
    EXPECT_EQ(left, "called off\ncalled off\n");
    EXPECT_EQ(percent(0), -1);
    EXPECT_STREQ(progress(0), "");
    // Gives late results the time to arrive: neither a status nor a plug-in may come after
    // quitting.
    for (int i = 0; i < 5; ++i)
        turn();
    EXPECT_EQ(s_status, status);
    EXPECT_EQ(s_told, ""); // nobody gets it now
    // The symbol is emptied as the object is freed, so nothing can send to it afterwards.
    object_free(std::exchange("zub"_sym->thing, nullptr));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
