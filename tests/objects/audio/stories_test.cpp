// What sound cards and audio plug-ins are told, and all that they answer then, whole: see
// support/toldstory.h. A word that is no verb here is a message to the object: with whole numbers,
// names as 'Mic, and texts.
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "objects/audio/jpluginwrapper.h"
#include "tests/objects/audio/fakedevices.h"
#include "tests/objects/audio/fakeplugins.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/audiodevice.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>

namespace {

// Ties one object under test, x, to a ToldStory: the hooks and verbs set here say how a story
// begins, what was said since the last step and how the object stands. Derived classes supply the
// fakes behind begin(), log() and state(), and their tests add the verbs that make x.
class AudioStoryTest : public ViewTest,
                       public TestFolder,
                       public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        ViewTest::SetUp();
        // Empty here: the plug-in stories list their files as a part of state() instead.
        story.files = [] { return ToldStory::State(); };
        // The old object goes before the fakes are reset, so that what it logs while it is freed
        // is cleared along with the rest and the next story starts with an empty log. The earlier
        // state is dropped too, or the first one would be compared with that of another story.
        story.begin = [this] {
            forget();
            last.clear();
            begin();
        };
        // Captures this, so told() reaches log() of the derived class at the time of the call.
        story.told = [this] { return told(); };
        // One that comes is compared with the one before it.
        story.state = [this] { return x ? last = state() : last; };
        // Leaves x null; from then on the state hook repeats the last state, so a freed object
        // shows no differences.
        story.verbs["free"] = [this](const Words&) { forget(); };
    }
    // The object has to go while the view environment beneath it still stands.
    void TearDown() override {
        forget();
        ViewTest::TearDown();
    }
    // x is null before object_free runs, so whatever is called during the freeing finds no object
    // here, and a second call does nothing.
    void forget() {
        if (x)
            object_free(std::exchange(x, nullptr));
    }

    // Runs with x null. It has to put back what verbs of an earlier story have changed in the
    // fakes.
    virtual void begin() = 0;
    // Hands over what was logged since the last call and empties it, otherwise a later step would
    // tell the same lines again.
    virtual std::string log() = 0;
    // Runs only while x is set, so implementations may send it messages without asking.
    virtual ToldStory::State state() = 0;

    // The test folder has another path in each run; with "~" in its place the text can be compared
    // with a stored one.
    std::string masked(std::string text) const { return replaced(text, folder.string(), "~"); }
    // Lines of the fakes come first and posted ones after them, whatever their order in time was.
    std::string told() {
        std::string all = log();
        if (const std::string lines = posted(); !lines.empty())
            all += "posted " + lines + "\n";
        return masked(all);
    }

    // Makes each name a verb that sends the message of that name to x. The symbol is looked up
    // once, when the verb is added, and kept in the closure.
    void add_messages(std::initializer_list<const char*> names) {
        for (const char* const name : names)
            story.verbs[name] = [this, message = gensym(name)](const Words& w) {
                // Missing words stay null. The loop reads w[0] to w[3] however many words were
                // given, so Words has to yield an empty text past its end.
                void* values[4] = {};
                for (size_t i = 0; i < std::size(values); ++i) {
                    char* end = nullptr;
                    const long number = strtol(w[i].c_str(), &end, 10);
                    // The word 256 becomes the number 256, 'Mic the symbol Mic, and Mic without
                    // the quote a plain C text. A word counts as a number only if strtol used it
                    // up: 12a is a text. Such a text points into w, so it lasts no longer than
                    // this call.
                    values[i] = w[i].empty()      ? nullptr
                                : !*end           ? (void*)number
                                : w[i][0] == '\'' ? (void*)gensym(w[i].c_str() + 1)
                                                  : (void*)w[i].c_str();
                }
                object_method(x, message, values[0], values[1], values[2], values[3]);
            };
    }

    // The object under test, owned here and freed by forget(). Null before a "make" and after a
    // "free".
    void* x = nullptr;
    // The last state asked for while x was there.
    ToldStory::State last;

public:
    // Public because the callback of "hear" reaches it through a SoundCardStories pointer, which
    // protected access from the derived test class wouldn't allow.
    ToldStory story;
};

// Stories of the sound card object, with fake devices in place of real ones. Its state is asked
// for message by message, with results written through pointers.
class SoundCardStories : public AudioStoryTest {
protected:
    // The verb "devices" changes the names, rates, inputs and flags, and the fake outlives a
    // story, so they are set anew here.
    void begin() override {
        FakeDevices& devices = fake_devices();
        devices.names = {"Speakers", "Headphones"};
        devices.rates = {48000, 96000};
        devices.sizes = {64, 256};
        devices.pulled = true; // their threads say nothing
        devices.gone = devices.hangs = false;
        devices.inputs = devices.preferred = 0;
        devices.log.clear();
    }
    std::string log() override { return std::exchange(fake_devices().log, {}); }

    // For messages that answer with an array and its length. The array belongs to the caller from
    // then on, and text_of frees it.
    template <class Value> std::string list(const char* message) {
        Value* values = nullptr;
        long count = -1;
        object_method(x, gensym(message), &values, &count);
        return text_of(values, count);
    }
    // Two rates of 48000 and 96000 become "2: 48000 96000". Numbers are cut to whole ones. The
    // array is freed here, so values must not be used afterwards; symbols in it are left alone.
    template <class Value> static std::string text_of(Value* values, long count) {
        std::string all = std::to_string(count) + ":";
        for (long i = 0; i < count; ++i)
            if constexpr (std::is_same_v<Value, symbol*>)
                all += " " + std::string(values[i]->name);
            else
                all += " " + std::to_string((long)values[i]);
        sysmem_freeptr(values);
        return all;
    }
    ToldStory::State state() override {
        ToldStory::State all;
        all["rates"] = list<double>("getsamplerates");
        all["sizes"] = list<long>("getvectorsizes");
        // Adding 3 to the pointer skips "get", so the entry is called "inputchannelnames".
        for (const char* const each : {"getinputchannelnames", "getoutputchannelnames"})
            all[each + 3] = list<symbol*>(each);
        // The same two messages serve both directions: 0 asks about inputs and 1 about outputs.
        for (const long output : {0, 1}) {
            const std::string kind = output ? "output" : "input";
            symbol** names = nullptr;
            long count = -1, index = -1;
            object_method(x, "getdevicenames"_sym, output, &names, &count);
            all[kind + " devices"] = text_of(names, count);
            object_method(x, "getdefaultdeviceindex"_sym, output, &index);
            all[kind + " default"] = std::to_string(index);
        }
        for (const char* const each :
             {"getnuminputchannels", "getnumoutputchannels", "getcurrentinputdeviceindex",
              "getcurrentoutputdeviceindex", "getdefaultvectorsize"}) {
            // Starts at -1, so that a message which leaves it untouched can be told from one that
            // answers 0.
            long value = -1;
            object_method(x, gensym(each), &value);
            all[each + 3] = std::to_string(value);
        }
        // Asked apart from the loop above, since this one writes a double and not a long.
        double rate = -1;
        object_method(x, "getdefaultsamplerate"_sym, &rate);
        all["default rate"] = std::to_string((long)rate);
        return all;
    }
};

// Whom a plug-in tells.
struct PluginOwner {
    // Has to be the first member: the kernel takes a pointer to the whole struct for a pointer to
    // its object.
    object ob;
    // Not owned. The text has to outlive the owner.
    std::string* told;
};

// Makes an object that writes what a plug-in tells it into the given text, one line for each
// message. The class is made at the first call and shared by the later ones; the caller frees the
// object.
object* new_owner(std::string& told) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("storyowner", nullptr, nullptr, sizeof(PluginOwner), nullptr, 0);
        // ATYPE_CANT leaves the arguments unchecked, so each function must have the very signature
        // its caller uses. The plus sign before the lambdas turns them into plain function
        // pointers, which the cast to method needs.
        const auto add = [made](const char* name, auto function) {
            class_addmethod(made, (method)function, name, ATYPE_CANT, 0);
        };
        // The value is cut to four characters: 0.5 prints as 0.500000 and is told as 0.50.
        add(
            "parameterchanged", +[](PluginOwner* x, int32_t index, float value) {
                *x->told += "parameter " + std::to_string(index) + " " +
                            std::to_string(value).substr(0, 4) + "\n";
            });
        add(
            "processorchanged", +[](PluginOwner* x) { *x->told += "something changed\n"; });
        add(
            "edited", +[](PluginOwner* x) { *x->told += "edited\n"; });
        // Takes all that a notification carries but tells only the name of the message.
        add(
            "notify", +[](PluginOwner* x, symbol*, symbol* message, void*, void*) {
                *x->told += std::string(message->name) + "\n";
            });
        class_register("nobox"_sym, made);
        return made;
    }();
    // The class has no constructor, so the text is set by hand before anybody can send a message.
    auto* const x = (PluginOwner*)object_alloc(c);
    x->told = &told;
    return &x->ob;
}

// Stories of the plug-in wrapper, with fake plug-ins, an owner that listens, and a folder whose
// files are a part of the state.
class PluginStories : public AudioStoryTest {
protected:
    void SetUp() override {
        AudioStoryTest::SetUp();
        owner = new_owner(heardbyowner);
    }
    // The plug-in goes first, within the base: it was given the owner when it was made and could
    // still tell it something while it is freed.
    void TearDown() override {
        AudioStoryTest::TearDown();
        object_free(owner);
    }
    // Resets the fake plug-ins and empties the folder, since listing() would otherwise show files
    // from an earlier story.
    void begin() override {
        FakePlugins& fakes = fake_plugins();
        fakes.doubles = true;
        fakes.broken = fakes.keepspresets = fakes.sidechain = fakes.grows = false;
        fakes.state = "bank";
        fakes.programstate = "one";
        fakes.log.clear();
        fakes.block = nullptr;
        for (const auto& each : std::filesystem::directory_iterator(folder))
            std::filesystem::remove_all(each);
        // After the loop, which would delete it again.
        write("duo.fake", "");
    }
    // The fakes part their entries with semicolons, which become lines here. What the owner heard
    // comes before them. Both sources are emptied by this.
    std::string log() override {
        std::string all = std::exchange(fake_plugins().log, {});
        std::replace(all.begin(), all.end(), ';', '\n');
        return std::exchange(heardbyowner, {}) + all;
    }
    // Besides what the wrapper answers, this takes in the state that the fake itself holds, so a
    // story shows whether a bank or a program really arrived there.
    ToldStory::State state() override {
        ToldStory::State all;
        for (const char* const each :
             {"title", "dirty", "listwindow", "acceptsmidi", "producesmidi", "parametercount",
              "programcount", "presetcount", "haseditor", "issynth", "uniqueid", "initialdelay",
              "numinputs", "savesuserpresets", "numoutputs", "nummaininputs", "nummainoutputs",
              "windowrect"})
            all[each] = masked(describe(x, each));
        const char* text = nullptr;
        // Begins at -1, which is no valid index, so that the answers to a wrong one are recorded
        // as well.
        for (long i = -1; i <= 2; ++i)
            for (const char* const each :
                 {"getparametername", "getparametertext", "getparameterlabel", "getpresetname"}) {
                object_method(x, gensym(each), i, &text);
                all[std::string(each + 3) + " " + std::to_string(i)] = text ? text : "(null)";
            }
        for (long i = 0; i < 2; ++i) {
            object_method(x, "getprogramname"_sym, i, &text);
            all["program " + std::to_string(i)] = text ? text : "(null)";
        }
        object_method(x, "getpluginname"_sym, &text);
        all["name"] = text ? text : "(null)";
        // Needs a fake that has been made: last is followed without a check.
        all["file"] =
            masked(fake_plugins().last->getPluginDescription().fileOrIdentifier.toStdString());
        all["double"] = std::to_string((long)object_method(x, "canperform64"_sym)) + " used " +
                        std::to_string((long)object_method(x, "usingperform64"_sym));
        all["state"] = fake_plugins().state + ", of the program " + fake_plugins().programstate;
        all["files"] = listing();
        juce::Component* editor = nullptr;
        object_method(x, "getcomponent"_sym, &editor);
        all["editor"] = editor ? "shown" : "none";
        return all;
    }

    // The owner holds a pointer to this text, and log() empties it.
    std::string heardbyowner;
    object* owner = nullptr;
};

} // namespace

// The verbs have to be there before story.tell reads the story that the parameter names.
TEST_P(SoundCardStories, EndAsTheyDid) {
    // The test hands itself over as the owner and gets the same pointer back in the callback that
    // "hear" sets.
    story.verbs["make"] = [this](const Words& w) { // a driver
        x = object_new("nobox"_sym, "jaudiowrapper"_sym, this, gensym(w[0].c_str()));
    };
    story.verbs["drivers"] = [this](const Words&) {
        void* const all = object_new("nobox"_sym, "jaw_typelist"_sym);
        symbol** names = nullptr;
        long count = 0, place = -1;
        object_method(all, "gettypes"_sym, &names, &count);
        for (long i = 0; i < count; ++i)
            if (names[i] == "Fake"_sym) // others are the machine's
                place = i;
        // Only the place at the end is told, as the number of other drivers depends on the
        // machine.
        story.say(place == count - 1 ? "Fake is the last" : "Fake isn't the last");
        object_free(all);
    };
    // The flags hangs and gone are set by every use, so any other word ends them: "gone" and then
    // "inputs 2" brings the devices back. Names, rates, inputs and the preferred size stay until
    // their own word or the next story.
    story.verbs["devices"] = [](const Words& w) { // something that becomes different
        FakeDevices& devices = fake_devices();
        if (w[0] == "inputs")
            devices.inputs = std::stoi(w[1]);
        devices.hangs = w[0] == "hang";
        devices.gone = w[0] == "gone";
        if (w[0] == "prefer")
            devices.preferred = std::stoi(w[1]);
        if (w[0] == "none")
            devices.names.clear();
        if (w[0] == "rates")
            devices.rates = {std::stod(w[1]), std::stod(w[2])};
    };
    story.verbs["hear"] = [this](const Words&) {
        const audiodevice_changed changed = [](void* owner) {
            ((SoundCardStories*)owner)->story.say("the owner hears of other devices");
        };
        object_method(x, "sethardwarecallback"_sym, (void*)changed);
    };
    story.verbs["change"] = [](const Words&) { fake_devices().changed(); };
    // Both buffers start with 9, so a sample that the object leaves alone shows as 9 and silence
    // as 0. The middle channel is null and has to be skipped. The callback runs on the test's own
    // thread, and the device must have been given one before.
    story.verbs["block"] = [this](const Words&) { // for three channels; nobody needs the second
        float left[] = {9, 9}, right[] = {9, 9};
        float* const out[] = {left, nullptr, right};
        fake_devices().callback->audioDeviceIOCallbackWithContext(nullptr, 0, out, 3, 2, {});
        for (const float* const each : {left, right})
            story.say(std::to_string((int)each[0]) + " " + std::to_string((int)each[1]));
    };
    add_messages(
        {"createdevice", "setsamplerate", "setvectorsize", "start", "stop", "audiocaptureauth"});
    story.tell("tests/objects/audio/stories/" + GetParam() + ".txt");
}

TEST_P(PluginStories, EndAsTheyDid) {
    // HERE in the identifier stands for the test folder, whose path no story can know. An empty
    // last word becomes 0, because std::stol throws on an empty text.
    story.verbs["make"] = [this](const Words& w) { // format, name, identifier, id
        const std::string identifier = replaced(w[2], "HERE", folder.string());
        x = object_new("nobox"_sym, "jpluginwrapper"_sym, gensym(w[0].c_str()), w[1].c_str(),
                       (long)id(), owner, identifier.c_str(), w[3].empty() ? 0L : std::stol(w[3]));
    };
    story.verbs["folder"] = [this](const Words& w) {
        std::filesystem::create_directory(folder / w[0]);
    };
    // The format is static because the object keeps the pointer to it after this verb has
    // returned.
    story.verbs["banks"] = [this](const Words&) { // its format has files for them, too
        static const _presetformatinfo format = {true, "bank"_sym, "one"_sym, 0x61626364,
                                                 0x65666768};
        ((_jpluginwrapper*)x)->presetformat = &format;
    };
    // "knob" begins and ends a gesture on the second parameter without changing its value. "state"
    // and "list" each report one kind of change; any other word reports a changed program.
    story.verbs["touch"] = [](const Words& w) { // as its editor would
        FakePlugin& plugin = *fake_plugins().last;
        const auto state = juce::AudioProcessorListener::ChangeDetails();
        if (w[0] == "knob")
            plugin.getParameters()[1]->beginChangeGesture(),
                plugin.getParameters()[1]->endChangeGesture();
        else
            plugin.updateHostDisplay(w[0] == "state"  ? state.withNonParameterStateChanged(true)
                                     : w[0] == "list" ? state.withParameterInfoChanged(true)
                                                      : state.withProgramChanged(true));
    };
    // Each use sets all four flags, so at most one of them is on: "keep" after "broken" mends the
    // fake. The two state texts change only with the word "state".
    story.verbs["fakes"] = [](const Words& w) {
        FakePlugins& fakes = fake_plugins();
        fakes.broken = w[0] == "broken";
        fakes.keepspresets = w[0] == "keep";
        fakes.sidechain = w[0] == "sidechain";
        fakes.grows = w[0] == "grow";
        if (w[0] == "state")
            fakes.state = w[1], fakes.programstate = w[2];
    };
    // The value is a floating-point number, so the method is fetched and called through its exact
    // type instead of through untyped arguments.
    story.verbs["set"] = [this](const Words& w) {
        const auto set =
            (audioplugin_setparameter)object_method_direct_getmethod(x, "setparameter"_sym);
        set(x, std::stol(w[0]), std::stod(w[1]));
    };
    story.verbs["attribute"] = [this](const Words& w) {
        story.say("answers " +
                  std::to_string(object_attr_setlong(x, gensym(w[0].c_str()), std::stol(w[1]))));
    };
    story.verbs["index"] = [this](const Words& w) {
        story.say("answers " + std::to_string((long)object_method(x, "getparameterindex"_sym,
                                                                  gensym(w[0].c_str()))));
    };
    story.verbs["save"] = [this](const Words& w) { // name, bank
        story.say("answers " +
                  std::to_string((long)object_method(x, "savepresetfile"_sym, w[0].c_str(),
                                                     (long)id(), std::stol(w[1]))));
    };
    // The word null sends a null pointer in place of a name.
    story.verbs["load"] = [this](const Words& w) {
        object_method(x, "loadpresetfile"_sym, w[0] == "null" ? nullptr : w[0].c_str(), (long)id(),
                      std::stol(w[1]));
    };
    // The file has to exist before it can be resized; the system fills what is added with zeros,
    // so no large buffer is needed here.
    story.verbs["huge"] = [this](const Words& w) { // a file of zeros
        write(w[0], "");
        std::filesystem::resize_file(folder / w[0], std::stoul(w[1]));
    };
    story.verbs["blob"] = [this](const Words& w) {
        object_method(x, "setpresetblobbase64"_sym, std::stol(w[0]), w[1].c_str());
    };
    // There is room for two types. count is 16 bits wide, as the method writes through a pointer
    // to it.
    story.verbs["types"] = [this](const Words&) {
        uint32_t types[2] = {};
        symbol* extensions[2] = {};
        int16_t count = -1;
        object_method(x, "presetfiletypes"_sym, types, extensions, &count);
        std::string all = "answers " + std::to_string(count);
        for (int16_t i = 0; i < count; ++i)
            all += std::string(" ") + extensions[i]->name + " " + std::to_string(types[i]);
        story.say(all);
    };
    add_messages({"prepare", "setsamplerateandvectorsize", "setprogram", "setprogramname",
                  "setlatency", "refreshparameters", "openeditor", "closeeditor"});
    story.tell("tests/objects/audio/stories/" + GetParam() + ".txt");
}

// Each story found becomes a test with the story's name, so these names may hold only what
// GoogleTest allows: letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, SoundCardStories,
                         testing::ValuesIn(stories_in("tests/objects/audio/stories", "soundcards")),
                         [](const auto& each) { return each.param; });

// A new plug-in story is found by its file, without a change here.
INSTANTIATE_TEST_SUITE_P(, PluginStories,
                         testing::ValuesIn(stories_in("tests/objects/audio/stories", "plugins")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
