// What is heard and told of patchers that sound, whole: see support/toldstory.h.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "packages/dependencies.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/patcher.h"
#include "tests/audio/audiothreadrules.h"
#include "tests/audio/engine.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/samples.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/audioplugin.h"
#include "zub/clock.h"
#include "zub/inlet.h"
#include "zub/itm.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <memory>
#include <regex>
#include <set>

namespace {

// Turns each text in tests/audio/stories into a test: the story's words call the verbs registered
// here, which build patchers, change them and render their sound. Boxes go into p, the current
// patcher, which "patcher", "inner" and "in" change and "close" sets back to the first. begin()
// starts from an empty patcher and a stopped engine, state() describes the engine, the volumes and
// the named boxes, and told() collects what was sent, noticed and posted since it was last asked.
class SoundStories : public EngineTest,
                     public TestFolder,
                     public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        EngineTest::SetUp();
        keep_rate();
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.told = [this] { return told(); };
        story.files = [] { return ToldStory::State(); };
        story.preparing = {"sound", "write", "move", "erase"};
        // A lambda that is to be a plain function pointer can't capture this, so the answer of the
        // dialog lies in static members that the verb "choose" sets.
        g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                               const char*, const char*) -> long {
            strcpy(name, s_chosen.c_str());
            *path = s_place;
            // Without a name this returns 1, as if the dialog had been cancelled, and with one it
            // returns 0.
            return s_chosen.empty();
        };
        add_verbs();
        add_editingverbs();
        add_engineverbs();
        add_pluginverbs();
    }
    void TearDown() override {
        // The additional patchers go while the engine is still there; the first stays in p for
        // EngineTest.
        leave_patchers();
        if (std::filesystem::exists(plugins))
            broken_audiothreadrules(); // what plug-ins do themselves is not for us to judge
        EngineTest::TearDown();
        std::filesystem::remove_all(plugins);
        char known[PATH_NAME_SIZE];
        // 0 means that the path was filled in. The notes about plug-ins go, so that the next story
        // starts without knowing them.
        if (!audioplugin_folder(known)) {
            std::filesystem::remove_all(std::filesystem::path(known) / "VST3s");
            std::filesystem::remove(std::filesystem::path(known) / "VST3_Scanned_64.xml");
        }
    }

    void leave_patchers() {
        // Before the first begin() there is no entry yet, and the lookup below would add an empty
        // one and set p to null.
        if (patchers.empty())
            return;
        p = patchers["patcher"];
        // The map is emptied before the first patcher is freed. Patchers in a box belong to the
        // one around them and go with it, so freeing them here too would free them twice.
        for (const auto& [name, patcher] : std::exchange(patchers, {}))
            if (patcher != p && !patcher->box)
                object_free(patcher);
    }
    void begin() {
        for (const char* const each : {"samplerate", "audioclock", "vectorsize"})
            object_attr_setlong(dsp(), gensym(each), 0);
        // Each story thus starts at 44100, whatever rate the one before has left.
        object_attr_setlong(dsp(), "samplerate"_sym, 44100);
        names.clear();
        searched.clear();
        // The listeners go before the objects that they are attached to.
        listeners.clear();
        leave_patchers();
        // Puts an empty patcher into p, which the stories know by the name "patcher".
        make("");
        patchers["patcher"] = p;
        object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
        render(64);
    }

    // Stories can't know where the test's folder is, so its path is told as "~"; placed() goes the
    // other way.
    std::string masked(std::string text) const { return replaced(text, folder.string(), "~"); }
    std::string told() {
        pass_time(1);
        // What runs from the queue may put something into it again, so one round might leave
        // messages for the next step of the story.
        for (int i = 0; i < 3; ++i)
            sched_dequeue();
        std::string all = ::heard();
        if (!all.empty())
            all += "\n";
        // The set drops repeated notices and sorts the others by their text, and taking it away
        // whole lets the next step start with none.
        for (const std::string& each : std::exchange(notices, {})) // how often is a matter of speed
            all += "told " + each + "\n";
        if (const std::string lines = posted(); !lines.empty())
            all += "posted " + lines + "\n";
        return masked(all);
    }

    // --- What is compared

    static void* owner_of(_jpatcher* patcher) { // of its volume
        void* found = nullptr;
        // The owner is kept by the outermost patcher, so an inner one gets the same as the patcher
        // around it. The result stays null where there is none.
        object_obex_lookup(object_top_patcher(patcher), "##mixerpatcherowner##"_sym, &found);
        return found;
    }
    void* owner() const { return owner_of(p); }
    static std::string describe_all(void* x, std::initializer_list<const char*> attributes) {
        std::string all;
        // Gives "started=1 muted=0 missing=0" for three attributes, with a space between them but
        // none in front.
        for (const char* const each : attributes)
            all += (all.empty() ? "" : " ") + std::string(each) + "=" + ::describe(x, each);
        return all;
    }
    ToldStory::State state() {
        ToldStory::State all;
        // The engine, the patchers and the boxes share one map, so a box that is called "engine"
        // would take the place of this entry.
        all["engine"] = describe_all(
            dsp(), {"driver", "output", "samplerate", "vectorsize", "audioclock", "attr_dspstate"});
        // Inner patchers are left out, as their volume is that of the outermost one.
        for (const auto& [name, each] : patchers)
            if (owner_of(each) && !each->box)
                all[name] = describe_all(owner_of(each), {"started", "muted", "missing"}) + " " +
                            describe_all(each, {"outputlevel", "outputmuted", "isolateaudio"});
        for (const std::string& name : names)
            if (const std::string text = describe(name); !text.empty())
                all[name] = text;
        return all;
    }
    std::string describe(const std::string& name) {
        void* const x = (*this)[name];
        std::string all;
        // Objects are asked only for attributes that they have, so one function serves players,
        // plug-ins and the rest.
        for (const char* const each :
             {"audiofile", "chosenfile", "sources", "chosenfiles", "autochan", "plugin"})
            if (object_attr_get(x, gensym(each)))
                all += (all.empty() ? "" : " ") + std::string(each) + "=" + ::describe(x, each);
        if (zgetfn(x, "cansnapshot"_sym))
            all += " snapshots " + std::to_string((long)object_method(x, "cansnapshot"_sym));
        // An object that plays without a loop at 0.5 adds " plays at 0.50", a looped one that is
        // stopped at 0 " rests looped at 0.00".
        if (zgetfn(x, "getplaystate"_sym)) {
            long plays = 0, loops = 0;
            double place = 0;
            object_method(x, "getplaystate"_sym, &plays, &place, &loops);
            char text[20];
            snprintf(text, sizeof text, " at %.2f", place);
            all += std::string(plays ? " plays" : " rests") + (loops ? " looped" : "") + text;
        }
        return masked(all);
    }

    // --- What is done

    // A slope on the left, its half on the right.
    void save(const std::string& name, long frames, double rate, long channels) const {
        // The samples of a frame lie side by side. Four frames of two channels become 0 0, 0.25
        // 0.125, 0.5 0.25, 0.75 0.375; the slope never reaches 1. From its value a story can tell
        // which place of the file is heard, and from which channel.
        std::vector<float> values;
        for (long i = 0; i < frames; ++i)
            for (long c = 0; c < channels; ++c)
                values.push_back((float)i / (float)frames / (float)(c + 1));
        void* const file = object_new("nobox"_sym, "jsoundfile"_sym);
        object_method(file, "open"_sym, (long)id(), name.c_str(), 0L, 0L);
        // The rate that follows is a double, so its method is fetched and called by its true
        // signature instead of going through object_method().
        object_method(file, "format"_sym, (long)filetype("WAVE"));
        ((void (*)(void*, double))zgetfn(file, "sr"_sym))(file, rate);
        EXPECT_FALSE(
            object_method(file, "writefloats"_sym, values.data(), frames, channels, 32L, channels));
        object_free(file);
    }
    std::string placed(const std::string& text) const { // "~" is the test's folder
        std::string all = text;
        // Only a "~" before a slash means the folder. In "sfplay~ ~/a.wav" the first is followed
        // by a space and stays, while the second is replaced.
        for (size_t at = 0; (at = all.find('~', at)) != all.npos; ++at)
            if (all.compare(at, 2, "~/") == 0)
                all.replace(at, 1, folder.string());
        return all;
    }

    void add_verbs() {
        auto& verbs = story.verbs;
        // Words that are left out read as empty: "sound" with a name and frames alone gives 44100
        // Hz and two channels.
        verbs["sound"] = [this](const Words& w) { // name, frames, rate, channels
            save(w[0], std::stol(w[1]), w[2].empty() ? 44100 : std::stod(w[2]),
                 w[3].empty() ? 2 : std::stol(w[3]));
        };
        verbs["write"] = [this](const Words& w) { write(w[0], w[1]); };
        verbs["move"] = [this](const Words& w) {
            // Renaming doesn't make folders, so those on the way to the new place have to exist
            // first.
            std::filesystem::create_directories((folder / w[1]).parent_path());
            std::filesystem::rename(folder / w[0], folder / w[1]);
        };
        verbs["erase"] = [this](const Words& w) { std::filesystem::remove(folder / w[0]); };
        verbs["search"] = [this](const Words& w) {
            searched.push_back(std::make_unique<Searched>(id(w[0])));
        };
        // The order matters: the object has to exist before it can be listened to, followed and
        // asked for its inlets and outlets.
        verbs["box"] = [this](const Words& w) {
            add(w[0], placed(w[1]));
            names.insert(w[0]);
            listen(w[0]);
            follow((*this)[w[0]], w[0]);
            // A volume may be there now that was missing before this box, so the outermost
            // patchers are looked through again. follow() replaces the listener that has the same
            // name.
            for (const auto& [name, each] : patchers)
                if (!each->box && owner_of(each))
                    follow(owner_of(each), name);
            describe_ports((*this)[w[0]]);
        };
        // Boxes come into the patcher that was made, or opened, last.
        verbs["patcher"] = [this](const Words& w) { patchers[w[0]] = p = new_patcher(); };
        verbs["inner"] = [this](const Words& w) {
            add_record(w[0], R"({"zubclass": "newobj", "text": "patcher",
                "patcher": {"fileversion": 1, "boxes": []}})"); // typed ones open a window
            names.insert(w[0]);
            // The next boxes go inside until "in" names another patcher. Such a patcher has a box,
            // which is how state() and leave_patchers() tell it from those that stand alone.
            patchers[w[0]] = p = jpatcher_subpatcherfrombox_withindex(boxes.at(w[0]), 0);
        };
        verbs["in"] = [this](const Words& w) { p = patchers.at(w[0]); };
        verbs["close"] = [this](const Words& w) { // one that stands alone
            // The names have to go before the patcher does, since state() looks each of them up.
            // Asking for the outermost patcher also finds boxes that lie deeper inside.
            std::erase_if(names, [&](const std::string& each) {
                return object_top_patcher((*this)[each]) == patchers.at(w[0]);
            });
            object_free(patchers.at(w[0]));
            patchers.erase(w[0]);
            p = patchers["patcher"];
        };
        verbs["cord"] = [this](const Words& w) {
            connect(w[0], std::stol(w[1]), w[2], std::stol(w[3]));
        };
        verbs["cut"] = [this](const Words& w) {
            disconnect(w[0], std::stol(w[1]), w[2], std::stol(w[3]));
        };
        verbs["remove"] = [this](const Words& w) {
            // Forgotten first, or state() would go on asking for an object that is gone.
            names.erase(w[0]);
            remove(w[0]);
        };
        verbs["tell"] = [this](const Words& w) {
            // Without a third word the message goes to the first inlet.
            send(w[0], placed(w[1]), w[2].empty() ? 0 : std::stol(w[2]));
        };
        verbs["set"] = [this](const Words& w) {
            std::vector<atom> atoms = atoms_from_text(placed(w[2]));
            // Here "patcher" means the current one, p, not the first as in "in". The value may be
            // several atoms, so lists can be set as well.
            object_attr_setvalueof(w[0] == "patcher" ? (void*)p : (*this)[w[0]],
                                   gensym(w[1].c_str()), (long)atoms.size(), atoms.data());
        };
        verbs["goon"] = [this](const Words& w) { go_on((*this)[w[0]], (*this)[w[1]]); };
        // Says the name and the flags of each file that the current patcher depends on, in the
        // order of the list.
        verbs["needs"] = [this](const Words&) {
            void* const list = dependencylist_new(p);
            for (long i = 0; i < dependencylist_getsize(list); ++i) {
                void* const each = dependencylist_getindex(list, i);
                story.say(masked(::describe(each, "name") + " " + ::describe(each, "flags")));
            }
            object_free(list);
        };
        verbs["saved"] = [this](const Words& w) {
            void* box = nullptr;
            // "#B" is where an object keeps its box, and it is the box that writes the dictionary.
            object_obex_lookup((*this)[w[0]], "#B"_sym, &box);
            _dictionary* const d = dictionary_new();
            jbox_appendtodictionary((_jbox*)box, d);
            // What any box has is taken out, such as its place and its inlets, so the story shows
            // what this object saves of its own.
            for (const char* const key : {"id", "patching_rect", "zubclass", "numinlets",
                                          "numoutlets", "outlettype", "linecount"})
                dictionary_deleteentry(d, gensym(key));
            story.say(masked(json(d)));
            object_free(d);
        };
        verbs["hear"] = [this](const Words& w) { // frames, and how many channels
            // One channel is heard unless a second word asks for more, and each gets a line of its
            // own.
            const long frames = std::stol(w[0]), channels = w[1].empty() ? 1 : std::stol(w[1]);
            const std::vector<std::vector<double>> all = render_all(frames, channels);
            for (const std::vector<double>& each : all)
                story.say(sound_of(each));
        };
    }

    // Notes what an object tells those that follow it.
    void follow(void* x, const std::string& name) {
        // The name is captured by value, as the listener outlives the call that made it.
        listeners[name] = std::make_unique<Listener>([=, this](symbol* message, void*, void* data) {
            // That an object goes is no news to a story, which has removed it itself.
            if (message == "free"_sym || message == "willfree"_sym)
                return;
            const bool sets = message == "attr_modified"_sym && data;
            // A changed attribute is noted by its own name: when "muted" of the first patcher's
            // volume is set, the notice is "patcher muted". Other messages are noted as they are
            // called.
            notices.insert(
                name + " " +
                (sets ? ((symbol*)object_method(data, "getname"_sym))->name : message->name));
        });
        listeners[name]->attach(x);
    }

    static std::vector<std::vector<double>> render_all(long frames, long channels) {
        std::vector<std::vector<double>> all((size_t)channels, std::vector<double>((size_t)frames));
        std::vector<double*> places(all.size());
        constexpr long block = 64;
        for (long done = 0; done < frames; done += block) {
            // Each channel continues where its last block ended, so the blocks join up without a
            // gap.
            for (size_t c = 0; c < all.size(); ++c)
                places[c] = all[c].data() + done;
            sched_dequeue();
            // The last block may be shorter: 100 frames are rendered as 64 and 36. Asking for a
            // full one would write behind the end of the vectors.
            object_method(dsp(), "render"_sym, places.data(), channels,
                          std::min(frames - done, block));
        }
        return all;
    }

    void describe_ports(void* x) {
        const auto describe = [&](const char* kind, long number, long count) {
            // Objects with many ports would fill the story, so from nine on only their number is
            // told, as "in all 9".
            if (count > 8)
                return story.say(kind + std::string("in all ") + std::to_string(count));
            for (long i = 0; i < count; ++i) {
                // The text starts empty each time, so a port that gets no description is told by
                // its number and not by the words of the one before.
                char text[512] = "";
                object_method(x, "assist"_sym, nullptr, number, i, text);
                story.say(kind + std::to_string(i) + " " + text);
            }
        };
        describe("in ", ASSIST_INLET, inlet_count(x));
        describe("out ", ASSIST_OUTLET, outlet_count(x));
    }

    void add_editingverbs() {
        auto& verbs = story.verbs;
        verbs["type"] = [this](const Words& w) { // another text into a box
            void* found = nullptr;
            object_obex_lookup((*this)[w[0]], "#B"_sym, &found);
            // The id has to be read now, since entering the text may put another box in place of
            // this one. By the id the new one is found afterwards.
            symbol* const id = jbox_get_id((_jbox*)found);
            object_method(((_jbox*)found)->textfield, "settext"_sym, placed(w[1]).c_str());
            jnewobj_enter((_jnewobj*)found);
            // The name now stands for the new box, and its object is listened to and followed in
            // place of the old. This needs p to be the patcher that the box is in.
            boxes[w[0]] = jpatcher_getboxfromid(p, id);
            listen(w[0]);
            follow((*this)[w[0]], w[0]);
        };
        verbs["keep"] = [this](const Words& w) { // saves the patcher there: which sounds it names
            EXPECT_EQ(jpatcher_saveto(p, nullptr, "song.zubpat", (short)id(w[0]), 0), 0);
            // Finds the key with and without its "s", followed by either a list in brackets or a
            // single string. Being static, the pattern is built once for all stories.
            static const std::regex entry(R"("chosenfiles?" :\s*(\[[^\]]*\]|"[^"]*"))"),
                blanks("\\s+");
            const std::string text = read(w[0] + "/song.zubpat");
            // Line breaks and indents within a list become single spaces, so how the file is laid
            // out makes no difference to the story.
            for (std::sregex_iterator each(text.begin(), text.end(), entry), end; each != end;
                 ++each)
                story.say(masked(std::regex_replace(each->str(), blanks, " ")));
        };
        verbs["at"] = [this](const Words& w) { p->path = id(w[0]); }; // where the patcher's file is
        // The choice stays for later dialogs until this verb comes again.
        verbs["choose"] =
            [this](const Words& w) { // folder, file: in the next dialogs. None: cancels
                s_place = id(w[0]);
                s_chosen = w[1];
            };
    }

    void add_engineverbs() {
        auto& verbs = story.verbs;
        verbs["engine"] = [this](const Words& w) { // attribute, value
            std::vector<atom> atoms = atoms_from_text(w[1]);
            object_attr_setvalueof(dsp(), gensym(w[0].c_str()), (long)atoms.size(), atoms.data());
            sched_dequeue();
            double rate = 0;
            // The rate is asked back, as the one that the engine runs at needn't be the one that
            // was wanted. Its fraction is cut off.
            object_method(dsp(), "getsr"_sym, &rate);
            story.say("rate " + std::to_string((long)rate));
        };
        verbs["command"] = [this](const Words& w) { // of the patcher's volume
            // A patcher may have no volume, and the story then says "none" instead of going on
            // with a null owner.
            if (!owner())
                return story.say("none");
            std::vector<atom> atoms = atoms_from_text(w[1]);
            atom result{};
            object_handlecommand(owner(), gensym(w[0].c_str()), (long)atoms.size(), atoms.data(),
                                 &result);
        };
        verbs["mixer"] = [this](const Words& w) { // an attribute of that
            object_attr_setlong(owner(), gensym(w[0].c_str()), std::stol(w[1]));
        };
        verbs["gain"] = [this](const Words& w) { // sets it first, then says it
            if (!owner())
                return story.say("none");
            const std::string name = object_attr_getsym(owner(), "uniquename"_sym)->name;
            // The gain is reached through the unique name of the volume: if that were "a", it
            // would be "a.OutputGain".
            void* const gain = object_new("nobox"_sym, "mixer_gaincontrol"_sym,
                                          gensym((name + ".OutputGain").c_str()));
            if (!w[0].empty())
                object_attr_setfloat(gain, "gain"_sym, std::stod(w[0]));
            story.say(::describe(gain, "gain"));
            object_free(gain);
        };
        verbs["levels"] = [this](const Words&) {
            if (!owner())
                return story.say("none");
            void* const meter = object_new("nobox"_sym, "mixer_audiometer"_sym);
            // The three symbols lead the meter to the output of this one patcher.
            atom places[] = {symbol_atom(object_attr_getsym(owner(), "uniquename"_sym)->name),
                             symbol_atom("audiooutput"), symbol_atom("Output")};
            object_method_typed(meter, "patcher"_sym, 3, places, nullptr);
            long count = 0;
            atom* peaks = nullptr;
            // The array is allocated for the caller, who has to free it below.
            object_attr_getvalueof(meter, "peakvalue"_sym, &count, &peaks);
            std::string all;
            for (long i = 0; i < count; ++i)
                all += " " + std::to_string(std::lround(atom_getfloat(peaks + i) * 10));
            sysmem_freeptr(peaks);
            object_free(meter);
            story.say("tenths of dB" + all);
        };
        verbs["probe"] = [this](const Words& w) { // object, outlet, and "end"
            void* const x = (*this)[w[0]];
            // With neither "begin" nor "end" as its third word, the verb just reads the value of
            // the outlet.
            const long out = std::stol(w[1]);
            if (w[2] == "begin")
                object_method(x, "signal_startprobe"_sym, out);
            if (w[2] == "end")
                object_method(x, "signal_endprobe"_sym, out);
            // These starting values are what the story shows if the object doesn't answer: status
            // -1 and a count of 0.
            long status = -1, count = 0;
            atom value{};
            object_method(x, "signal_probevalue"_sym, -1L, out, &status, &count, &value);
            long channels = 0;
            object_method(x, "signal_probechannels"_sym, out, &channels);
            char text[80];
            snprintf(text, sizeof text, "status %ld count %ld value %.3f of %ld channels", status,
                     count, atom_getfloat(&value), channels);
            story.say(text);
        };
    }

    void add_pluginverbs() {
        auto& verbs = story.verbs;
        verbs["plugin"] = [this](const Words& w) { // comes into the user's folder
            const std::filesystem::path place = plugins / (w[0] + ".vst3");
            std::filesystem::create_directories(plugins);
            // A story may name a plug-in twice; a second link of the same name would throw.
            if (!std::filesystem::exists(place))
                std::filesystem::create_symlink(
                    std::filesystem::path(AUDIOPLUGINS) / (w[0] + ".vst3"), place);
            ((void (*)(const char*)) "##setplugpath_lookinto##"_sym->thing)(place.c_str());
        };
        verbs["transport"] = [](const Words& w) { // time signature, tempo, quarters since the start
            itm_initclass();
            itm* const global = itm_getglobal();
            itm_settimesignature(global, std::stol(w[0]), std::stol(w[1]));
            object_attr_setfloat(global, "tempo"_sym, std::stod(w[2]));
            // The place is given in quarters and sought in ticks: at a resolution of 480, 4
            // quarters would be 1920.
            itm_seek(global, itm_getticks(global), std::stod(w[3]) * itm_getresolution());
        };
    }

    // What is chosen in dialogs.
    inline static std::string s_chosen;
    inline static t_pathid s_place = 0;
    const KeptDesktop desktop;

    ToldStory story;
    const std::filesystem::path plugins = std::filesystem::path(getenv("HOME")) / ".vst3";
    // By the name of the box or patcher, so following another object under the same name ends the
    // old listener.
    std::map<std::string, std::unique_ptr<Listener>> listeners;
    std::set<std::string> notices;
    // The boxes that state() describes.
    std::set<std::string> names;
    // Both the patchers that stand alone and the inner ones; the first is under "patcher".
    std::map<std::string, _jpatcher*> patchers;
    std::vector<std::unique_ptr<Searched>> searched;
};

} // namespace

TEST_P(SoundStories, EndAsTheyDid) {
    // The parameter is the name of the file without its suffix: "loop" would be read from
    // tests/audio/stories/loop.txt.
    story.tell("tests/audio/stories/" + GetParam() + ".txt");
}

// The parameter also names the test, so the files may be called only by letters, digits and
// underscores, as gtest demands of such names.
INSTANTIATE_TEST_SUITE_P(, SoundStories, testing::ValuesIn(stories_in("tests/audio/stories")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
