// Every class is asked everything that it understands, and its answers are those that stand in
// answers/. With ZUB_STORE_ANEW in the environment they are written anew, with questions for
// whatever nobody asked yet: read them before they are committed.
#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "patcher/patcher.h"
#include "tests/objects/midi/support/virtualmidi.h"
#include "tests/objects/support/interview.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/support/toldstory.h"
#include "tests/withoutwindows.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <optional>
#include <set>

namespace {

// The file names are relative, so the tests have to run from the directory that holds tests/.
const std::filesystem::path s_answers = "tests/objects/answers";
const std::filesystem::path s_inanyorder = "tests/objects/inanyorder";

// SomeQuestion passes over these names, so a class added here goes without questions and nothing
// complains. The list doesn't keep anybody from asking: a story that names one of them is still
// carried out.
const std::set<std::string> s_unasked{
    "node.script", "zuburl",                      // need another program, or the network
    "param.api",                                  // says once that it is unsupported
    "jbogus",      "juibogus", "newex", "newobj", // stand for others
    "testbox",     "toolfile", "ear",
};

// Sets up patcher, audio, MIDI and a search path in a folder of the test's own, and then lets
// interviewed() read a story against them. What SetUp replaces globally (the default path, the
// thing of "zub", the dialog switch) is kept or known, and TearDown puts it back, so that the next
// test begins alike.
class EveryClassAnswers : public PatcherTest, public TestFolder {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        itm_initclass();
        themecolor_initclass();
        define_colors();
        load_shippedboxes();
        load_soundingboxes();
        object_attr_setsym(dsp(), "driver"_sym, "None"_sym);
        sysmidi_initclass();
        // The former thing of "zub" is kept in application, as TearDown has to put it back before
        // it frees the receiver that stood in for it.
        application = std::exchange("zub"_sym->thing, receiver_new("zub"));
        sysmidi_createinstance();
        // "Piano" is the port that interviewed() looks up to send bytes in, so the two names have
        // to agree.
        midi = std::make_unique<VirtualMidi>("virtual", std::vector<std::string>{"Piano", "Pads"},
                                             std::vector<std::string>{"Synth"});
        g_zub_testing_dialogsuppress = 1;
        before = path_getdefault();
        // From here on files are looked for in the test's folder. This comes after the shipped
        // boxes were loaded, and the old path waits in before.
        path_setdefault(id(), 1);
        searched.emplace(id());
        // The result is dropped on purpose: what starting up has posted would otherwise stand in
        // the first answer.
        posted();
    }

    void TearDown() override {
        // render() leaves audio switched on, so it is switched off here before anything that a
        // running patch may use is taken away.
        object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
        searched.reset();
        path_setdefault(before, 1);
        g_zub_testing_dialogsuppress = 0;
        PatcherTest::TearDown();
        // The MIDI instance goes first and the virtual driver after it, in the reverse order of
        // SetUp.
        object_free(sysmidi_getinstance());
        midi.reset();
        object_free(std::exchange("zub"_sym->thing, application));
    }

    // A theme of two colours, as each test begins with.
    static void define_colors() {
        for (symbol* const name : {"sea"_sym, "toolbar_background_active"_sym}) {
            _dictionary* const d = dictionary_new();
            atom color[4];
            atom_setfloat(color, 0);
            atom_setfloat(color + 1, 0.5);
            atom_setfloat(color + 2, 0.75);
            atom_setfloat(color + 3, 1);
            dictionary_appendsym(d, "id"_sym, name);
            dictionary_appendatoms(d, "oncolor"_sym, 4, color);
            jcolor_fromdictionary(d);
            object_free(d);
        }
    }

    static void* dsp() { return "dsp"_sym->thing; }

    // Gives what the left channel played; the right one is rendered too, as two places are handed
    // over, and then forgotten. The sample rate is set before audio is switched on, and audio
    // stays on until TearDown, so that a second call goes on from there.
    static std::vector<double> render(long frames) {
        object_attr_setlong(dsp(), "samplerate"_sym, 44100);
        object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
        std::vector<double> left((size_t)frames), right(left);
        constexpr long block = 64;
        // The last block may be shorter: 150 frames are rendered as 64, 64 and 22. The pointers
        // lead straight into the vectors, so a longer last block would write past their ends.
        for (long done = 0; done < frames; done += block) {
            double* places[] = {left.data() + done, right.data() + done};
            // The scheduler has its turn before each block, so what falls due can change the sound
            // in the midst of a long rendering and not just after it.
            sched_dequeue();
            object_method(dsp(), "render"_sym, places, 2L, std::min(frames - done, block));
        }
        return left;
    }

    // Gathers all that can be noticed since the last question, in a fixed order and not in that of
    // time: posted lines, then one "~drawn" however often something was redrawn, then the MIDI
    // that was sent. Line breaks stand between parts alone: "a" posted, a redraw and a sent "b"
    // give "a", "~drawn", "b" on three lines.
    std::string told() {
        std::string all = posted();
        if (notified().find("box redraw") != std::string::npos)
            all += (all.empty() ? "" : "\n") + std::string("~drawn");
        for (const std::string& line : lines_of(midi->sent()))
            all += (all.empty() ? "" : "\n") + line;
        return all;
    }

    std::string interviewed(const std::filesystem::path& file, bool everything,
                            decltype(Surroundings::send) send = nullptr);

    void* application = nullptr;
    std::unique_ptr<VirtualMidi> midi;
    t_pathid before = 0;
    // Optional because it needs id(), and because it must end in TearDown, before the default path
    // is put back.
    std::optional<Searched> searched;
};

// "everything": whatever its last block of a class leaves out is asked, too.
std::string EveryClassAnswers::interviewed(const std::filesystem::path& file, bool everything,
                                           decltype(Surroundings::send) send) {
    // These go to the interview by position, so their order has to be that of its fields. The
    // functions hold this, and the interview is local, so none of them outlives the test.
    Interview interview({[this] {
                             _jpatcher* const p = new_patcher();
                             p->path = id(); // where its objects write files
                             show(p);
                             return p;
                         },
                         [this](double milliseconds) {
                             // 50 milliseconds pass as 20, 20 and 10, and 40 as 20 and 20. The
                             // rest is at least 0, so pass_time() is called once even if no time
                             // is to pass.
                             for (; milliseconds > 20; milliseconds -= 20) // or clocks count anew
                                 pass_time(20);
                             pass_time(milliseconds);
                             // Each round runs the scheduler before the queue, so a clock that
                             // puts something off sees it done in the same round. Something put
                             // off more than three deep waits for the next time that passes.
                             for (int i = 0; i < 3; ++i) { // what one puts off may put off more
                                 sched_dequeue();
                                 sysqelem_dequeue();
                             }
                         },
                         [this] { return told(); }, folder,
                         [this](const std::vector<uint8_t>& bytes) {
                             // The port is looked up anew for each packet, so no number is kept
                             // that another list of ports could make stale.
                             sysmidi_enqbigpacket(
                                 sysmidi_nametoport("Piano"_sym, VirtualMidi::INPUT), bytes.data(),
                                 (long)bytes.size(), 1, 0);
                         },
                         render, &g_chosenitem, &g_heldmodifiers, std::move(send)});
    return interview.repeat(read_file(file), stores_anew(), everything);
}

class Answers : public EveryClassAnswers, public testing::WithParamInterface<const char*> {};

// What was told before, and in which order, makes a difference.
class AnswersInAnyOrder : public EveryClassAnswers,
                          public testing::WithParamInterface<std::string> {};

} // namespace

TEST_P(Answers, AreAsStored) {
    // The parameter is a plain C string, so one side has to become a std::string before the two
    // can be joined.
    const std::filesystem::path file = s_answers / (GetParam() + std::string(".txt"));
    expect_stored(file, interviewed(file, true));
}

// In overdrive, clocks send from the timer thread. Functions of the main thread alone end the
// program when they are called there.
TEST_P(Answers, MayBeAskedForOnAnyThread) {
    // The answers are dropped, not compared: the text may rightly differ when it comes by way of
    // another thread. What counts is that the program survives the questions that are written
    // down; no others are added.
    interviewed(s_answers / (GetParam() + std::string(".txt")), false, elsewhere);
}

TEST_P(AnswersInAnyOrder, AreAsStored) {
    const std::filesystem::path file = s_inanyorder / (GetParam() + ".txt");
    expect_stored(file, interviewed(file, false));
}

// Makes sure that no class of boxes is forgotten: it compares the names that the stories in
// answers/ begin with to the classes that are registered. Stories in inanyorder/ don't count.
TEST_F(EveryClassAnswers, SomeQuestion) {
    std::set<std::string> asked;
    // Lines that begin with two spaces belong to the question above them. Of the others the first
    // word is the class: "abc 1 2" counts as "abc", and a line without a space counts as a whole.
    for (const auto& each : std::filesystem::directory_iterator(s_answers))
        for (const std::string& line : lines_of(read_file(each)))
            if (!line.starts_with("  "))
                asked.insert(line.substr(0, line.find(' ')));
    long count = 0;
    symbol** names = nullptr;
    class_namespace_getclassnames("box"_sym, &count, &names);
    for (long i = 0; i < count; ++i) {
        const zubclass* const c = class_getifloaded("box"_sym, names[i]);
        // An alias is another name for a class that is asked under its own, so it needs no
        // question.
        if (!(c->flags & CLASS_FLAG_ALIAS) && !s_unasked.contains(names[i]->name)) {
            // A mere expectation, so the loop goes on and one run names all the classes that are
            // left out.
            EXPECT_TRUE(asked.contains(names[i]->name)) << names[i]->name;
        }
    }
    // The array is the caller's to free; the symbols in it are not.
    sysmem_freeptr(names);
}

// This list is kept by hand: a new file in answers/ satisfies SomeQuestion, but its answers are
// compared only once it is named here. The name becomes the end of the test's name, as in
// "AreAsStored/midi".
INSTANTIATE_TEST_SUITE_P(, Answers,
                         testing::Values("computing", "dictionaries", "faces", "midi", "numbers",
                                         "patchers", "routing",
#ifndef __SANITIZE_THREAD__ // without the audio engine
                                         "sound",
#endif
                                         "storage", "time"),
                         [](const auto& each) { return std::string(each.param); });

// Here a new file is found by itself. Its name becomes part of a test's name, so it may hold
// letters, digits and underscores alone.
INSTANTIATE_TEST_SUITE_P(, AnswersInAnyOrder, testing::ValuesIn(stories_in(s_inanyorder)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
