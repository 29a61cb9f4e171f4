// A patcher that uses files from all over the disk, as somebody else opens it: out of an archive, a
// collective and a device.
#include "files/loading/openers.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/archive.h"
#include "packages/collective.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/editedmark.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "tests/audio/engine.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/searched.h"
#include "tests/support/texts.h"
#include "tests/ui/support/display.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <chrono>
#include <cstdlib>
#include <memory>

namespace fs = std::filesystem;

// This and the next are static because the functions given to the desktop and to collectives are
// plain pointers, which can't capture anything.
static t_pathid s_devices;
static void* s_opened;

// Builds a project whose main patcher needs files from a search folder, a desktop folder and the
// project itself, and can tell whether a patcher made from it still shows and plays everything.
class TakenAlong : public EngineTest, public TestFolder {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        for (const char* name : {"coll", "fpic"})
            load_external(name);
        project_init();
        // Kept before packages_fillupcalls() writes into the table, so TearDown can put the former
        // functions back for other tests.
        upcalls = g_upcalls;
        packages_fillupcalls();
        xpcoll_init();
        // Both kinds of default project folder point into the folder of the test, so unpacked
        // projects end up below home/Projects and not with the user's own.
        project_setdefaultpath(id("home"), 0);
        project_setdefaultpath(id("home"), 1);
        make_files();
        // Throws away what the set-up has posted, as faults() counts each message that it finds.
        posted();
    }
    void TearDown() override {
        project_free_open();
        for (const long devices : {0, 1})
            project_clean_defaultpath(devices);
        g_upcalls = upcalls;
        pass_time(2000);
        EngineTest::TearDown();
    }

    void make_files() {
        // The length is given because the header has zero bytes in it, where a plain literal would
        // end. Its two sizes are still zero and are filled in once the samples are there.
        std::string wave("RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x44\xac\0\0\x88\x58\1\0\2\0\x10\0"
                         "data\0\0\0\0",
                         44);
        // The low byte comes first: 0x6000 is 24576, and 24576 / 32768 is the 0.75 that faults()
        // expects to hear.
        for (int i = 0; i < 44100; ++i)
            wave += std::string("\0\x60", 2); // three quarters
        const auto put = [&](size_t at, uint32_t size) { memcpy(wave.data() + at, &size, 4); };
        // The file has 44 + 44100 * 2 = 88244 bytes. The first size leaves out the 8 bytes up to
        // its own end, giving 88236; the second leaves out the header, giving 88200.
        put(4, (uint32_t)wave.size() - 8);
        put(40, (uint32_t)wave.size() - 44);
        write("my desktop/drop.wav", wave);
        // The voice uses the external "own" as well, so that has to be found from a nested patcher
        // too. faults() looks for the box "o" in here.
        write("search/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "i", "text": "inlet"}},
            {"box": {"zubclass": "newobj", "id": "o", "text": "own"}}]}})");
        write("search/words.txt", "1, la la;\n");
        fs::copy("resources/packages/Zub/lessons/sound/sound-cover.png",
                 folder / "search/face.png");
        fs::create_directories(folder / "song/media");
        fs::copy(folder / "search/face.png", folder / "song/media/own.png");
        // The smallest external that makes a box. It is compiled here, so a real binary has to
        // travel with the project.
        write("own.c", R"(#include "zub.h"
            static zubclass* c;
            static void* own_new(void) { return object_alloc(c); }
            void ext_main(void* bundle) {
                c = class_new("own", (method)own_new, NULL, sizeof(object), NULL, 0);
                class_register(gensym("box"), c);
            })");
        fs::create_directories(folder / "search/own.zbo/Contents/Linux");
        // The paths are relative to the source folder, so the test has to run from there. The
        // quotes allow for spaces in the folder's name.
        const std::string build = "cc -std=gnu11 -shared -fPIC -Iinclude '" +
                                  (folder / "own.c").string() + "' -o '" +
                                  (folder / "search/own.zbo/Contents/Linux/own.so").string() + "'";
        ASSERT_EQ(system(build.c_str()), 0);
        // Covers the ways of naming a file: by its name alone through the search path, in the
        // project's own media folder, and by an absolute path for the sound. "@embed 0" keeps the
        // words out of the patcher, so their file is really needed.
        write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "words", "text": "coll words.txt @embed 0",
                     "embed": 0}},
            {"box": {"zubclass": "fpic", "id": "face", "pic": "face.png"}},
            {"box": {"zubclass": "fpic", "id": "own face", "pic": "own.png"}},
            {"box": {"zubclass": "newobj", "id": "play", "text": "sfplay~ 1 @audiofile \")" +
                                               (folder / "my desktop/drop.wav").string() + R"(\""}},
            {"box": {"zubclass": "newobj", "id": "voice", "text": "voice"}},
            {"box": {"zubclass": "newobj", "id": "own", "text": "own"}},
            {"box": {"zubclass": "newobj", "id": "out", "text": "dac~ 1"}}],
            "lines": [{"patchline": {"source": ["play", 0], "destination": ["out", 0]}}]}})");
        // Lists only the main patcher; what that one depends on has to be discovered when the
        // project is packed.
        write("song/song.zubproj", R"({"name": "song", "readonly": 0, "hideprojectwindow": 1,
            "contents": {"patchers": {
            "main.zubpat": {"kind": "patcher", "local": 1, "toplevel": 1}}}})");
    }

    // What it shows and plays: empty when that is all.
    std::string faults(void* patcher) {
        std::string all = posted();
        constexpr std::string_view noapplication = "zub: no such object"; // with recent files
        // Removes each such message together with its line break, if one follows: the comparison
        // adds 1 to the length or 0. All other messages stay and count as faults.
        for (size_t at; (at = all.find(noapplication)) != all.npos;)
            all.erase(at, noapplication.size() + (all[at + noapplication.size()] == '\n'));
        const auto box = [=](const char* name) {
            return jpatcher_getboxfromid((_jpatcher*)patcher, gensym(name));
        };
        // Returns at the first box that is missing or couldn't be made, because the steps below
        // use these boxes without asking again.
        for (const char* name : {"words", "face", "play", "voice", "own", "out"})
            if (!box(name) || jbox_get_bogus(box(name)))
                return all + name + " is missing";
        long index = 0;
        auto* const voice =
            (_jpatcher*)object_subpatcher(jbox_get_object(box("voice")), &index, nullptr);
        if (!voice || !jpatcher_getboxfromid(voice, "o"_sym))
            all += "the voice is empty ";
        ::heard();
        void* const receiver = receiver_new("words");
        // The coll sends what it holds under 1 to this receiver. The file has "1, la la;", so
        // those words prove that the file was read and not only found.
        outlet_add(outlet_nth(jbox_get_object(box("words")), 0), receiver);
        send_text(jbox_get_object(box("words")), 0, "1");
        if (const std::string told = ::heard(); told.find("la la") == told.npos)
            all += "no words: " + told;
        object_free(receiver);
        send_text(jbox_get_object(box("out")), 0, "1");
        send_text(jbox_get_object(box("play")), 0, "1");
        // Handling queued work can queue more, so one call may not be enough.
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        double loudest = 0;
        // Renders at most 100 blocks and stops once the level is nearly reached. Only 0.74 to 0.76
        // passes below, so silence and a wrong level are both noticed.
        for (int i = 0; i < 100 && loudest < 0.745; ++i) // it is read, and fades in
            loudest = std::max(loudest, peak(render(441)));
        if (std::abs(loudest - 0.75) > 0.01)
            all += "it sounds otherwise: " + std::to_string(loudest);
        send_text(jbox_get_object(box("play")), 0, "0");
        send_text(jbox_get_object(box("out")), 0, "0");
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        // Lets the sound fade out, so that the next patcher isn't measured with a rest of this
        // one.
        render(44100);
        return all + posted();
    }

    kernel_upcalls upcalls;
};

TEST_F(TakenAlong, SoundsTheSameWithTheOriginalsAway) {
    if (!runs_on_display())
        return;
    {
        // The search folder is known only within this block. What is opened later must not find
        // its files there.
        const Searched search(id("search"));
        _project* const x = project_load("song.zubproj", id("song"));
        ASSERT_TRUE(x) << posted();
        // Opened once with all originals in place, so a later fault comes from the packing and not
        // from the patcher.
        EXPECT_EQ(faults(project_open_patcher(x, "main.zubpat", 0)), "");
        const KeptDesktop desktop;
        s_devices = id("devices");
        // Answers the dialog for saving: it accepts the proposed name and chooses the folder of
        // devices.
        g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long,
                                short, const char* proposed, const char*, const char*, long) {
            strncpy_zero(name, proposed, FILE_NAME_SIZE);
            *path = s_devices;
            *type = 0x6b646576;
            return 0L;
        };
        EXPECT_EQ(project_pack(x, "packed", id("devices"), "song.zubzip"), 0) << posted();
        EXPECT_EQ(project_build_collective(x, "song.zbf", id("devices")), 0) << posted();
        EXPECT_EQ(project_do_exportkdev(x), 0) << posted();
        const std::string lines = posted();
        // The calls may succeed and still report a file that they left out, so the messages are
        // searched as well.
        EXPECT_EQ(lines.find("can't find"), lines.npos) << lines;
        project_free_open();
    }
    // Moved away rather than kept, so both searches by name and the absolute path of the sound
    // lead nowhere. "search" becomes "gone search".
    for (const char* each : {"search", "my desktop", "song"})
        fs::rename(folder / each, folder / ("gone " + std::string(each)));
    path_restoredefault(path_getapppath());
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    posted();

    // The first of the three forms: the archive is unpacked into a new project, which has to bring
    // its files along.
    _project* const x = project_unpack("song.zubzip", id("devices"));
    ASSERT_TRUE(x) << posted();
    EXPECT_EQ(faults(project_open_patcher(x, "main.zubpat", 0)), "") << listing("home");
    EXPECT_TRUE(
        fs::exists(folder / "home/Projects/packed/externals/own.zbo/Contents/Linux/own.so"));
    project_free_open();

    xpcoll* const collective = xpcoll_open("song.zbf", s_devices, 0x7a624063, 0, 0, nullptr);
    ASSERT_TRUE(collective) << posted();
    EXPECT_TRUE(xpcoll_getnamedentry(collective, "own.zbo"_sym));
    // The document is handed over only through this callback. It is kept for the checks below and
    // tied to the collective that it came from, so its files are looked for in there.
    const auto take = +[](void*, xpcoll* volume, void* document) {
        s_opened = document;
        jpatcher_setcoll(document, volume);
    };
    xpcoll_setclientcallback(collective, this, (method)take);
    xpcoll_load(collective, 0, nullptr);
    ASSERT_TRUE(s_opened) << posted();
    EXPECT_EQ(faults(s_opened), "");
    object_method(s_opened, "vis"_sym);
    EXPECT_TRUE(g_show_collective("song.zbf", s_devices)); // once is enough
    const fs::path built = folder / "devices/song.zbf";
    const auto first = fs::last_write_time(built);
    // One second is enough to make the file another one than what was opened. Once the old time is
    // back, the open window counts again.
    fs::last_write_time(built, first + std::chrono::seconds(1));
    EXPECT_FALSE(g_show_collective("song.zbf", s_devices)); // a newer one has taken its place
    fs::last_write_time(built, first);
    EXPECT_TRUE(g_show_collective("song.zbf", s_devices));
    // What it holds stays in there, which one hears also when it is saved as its window closes.
    const KeptDesktop desktop;
    static t_pathid s_mine;
    static std::string s_asked;
    s_mine = id("mine");
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) {
        strcpy(name, "mine.zubpat");
        *path = s_mine;
        return 0L;
    };
    g_desktop.advise = [](void*, const char* question, const char*, const char* one, const char*,
                          const char*, long, long, long) -> long {
        // Each question replaces the one before, so the check below sees the last one, which comes
        // after the file is chosen.
        s_asked = question;
        // The first button is taken when it says "Save"; any other alert is answered with 3.
        return strcmp(one, "Save") ? 3 : 1;
    };
    // A patcher counts as changed only by hand here, and without a change its closing would ask
    // nothing.
    patcher_storedbyhand((_jpatcher*)s_opened);
    object_method(s_opened, "wclose"_sym);
    EXPECT_EQ(s_asked, "Not found from the new place the next time: drop.wav, face.png, own.png, "
                       "own.zbo, voice.zubpat, words.txt");
    EXPECT_TRUE(fs::exists(folder / "mine/mine.zubpat"));
    object_free(s_opened);
    // Freed, the patcher can't be shown any more, so the collective would have to be opened again.
    EXPECT_FALSE(g_show_collective("song.zbf", s_devices));

    // The third form: the device is loaded from the file that the export wrote through the
    // dialog's answer above.
    void* const device = fileload("song.kdev", s_devices);
    ASSERT_TRUE(device) << posted();
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    posted(); // where its files went
    EXPECT_EQ(faults(device), "") << listing("home");
    object_free(device);
}

// Each class that reports files, in two boxes: only the folders tell theirs apart.
TEST_F(TakenAlong, EachBoxKeepsItsOwnOfTwoFilesOfOneName) {
    if (!runs_on_display())
        return;
    load_externals();
    constexpr const char* part = R"({"patcher": {"fileversion": 1, "description": "HERE"}})";
    // HERE stands for the folder and name of the file, in the box and in the contents alike. The
    // first row gives "coll one/takes/rows.txt @embed 0" and a file with "1, one/takes/rows.txt;",
    // so a file tells where it came from. Rows without contents are sounds.
    const struct {
        const char *classname, *file, *record, *contents;
    } rows[] = {
        {"coll", "rows.txt", R"("newobj", "text": "coll HERE @embed 0", "embed": 0)", "1, HERE;\n"},
        {"text", "lines.txt", R"("newobj", "text": "text HERE")", "HERE\n"},
        {"seq", "notes.txt", R"("newobj", "text": "seq HERE")", "0 144 61 HERE;\n"},
        {"follow", "score.txt", R"("newobj", "text": "follow HERE")", "0 144 61 HERE;\n"},
        {"jweb", "page.html", R"("jweb", "url": "file://HERE")", "HERE"},
        {"dict", "colors.json", R"("newobj", "text": "dict HERE HERE")", R"({"is": "HERE"})"},
        {"node.script", "run.js", R"("newobj", "text": "node.script HERE")", "// HERE\n"},
        {"sfplay~", "kick.wav", R"("newobj", "text": "sfplay~ 1 @audiofile HERE")", nullptr},
        {"playlist~", "hat.wav", R"("newobj", "text": "playlist~ HERE")", nullptr},
        {"fpic", "face.svg", R"("fpic", "pic": "HERE")",
         R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="4" id="HERE"/>)"},
        {"bpatcher", "part.zubpat", R"("bpatcher", "name": "HERE")", part},
        {"patcher", "voice.zubpat", R"("newobj", "text": "HERE")", part},
    };
    std::set<std::string> reporting{
        "folder", "umenu", "vst~", // whole folders and plug-ins
        "table", "rudi"};          // names its file in messages only; another name of "jweb"
    for (const auto& row : rows)
        reporting.insert(row.classname);
    long count = 0;
    symbol** names = nullptr;
    class_namespace_getclassnames("box"_sym, &count, &names);
    // Goes through all box classes, so a class that gains a "fileusage" method fails here until it
    // gets a row above or is excepted. Classes that aren't loaded pass.
    for (long i = 0; i < count; ++i) {
        zubclass* const c = class_getifloaded("box"_sym, names[i]);
        EXPECT_TRUE(!c || class_method(c, "fileusage"_sym) == method_false ||
                    reporting.contains(names[i]->name))
            << names[i]->name << " needs a row";
    }
    sysmem_freeptr(names);

    fileformat_add(".wav"_sym, "WAVE"_sym, 0, ps_, "audiofile"_sym);
    const auto places = {"one/takes/", "two/takes/"};
    std::string records;
    for (const auto& row : rows)
        for (const std::string place : places)
            records += (records.empty() ? "" : ",") + std::string(R"({"box": {"id": ")") + place +
                       row.file + R"(", "zubclass": )" +
                       replaced(row.record, "HERE", place + row.file) + "}}";
    const std::string main = R"({"patcher": {"fileversion": 1, "boxes": [)" + records + "]}}";
    // Asks each box which file it uses and compares the contents with the place that the box was
    // written for. The assertion at its start leaves only this lambda, so the test goes on after
    // it.
    const auto expect_own = [&](void* patcher) {
        ASSERT_TRUE(patcher) << posted();
        eventcontext_watch(patcher);
        // Names that are relative are then resolved from the folder of this patcher. The default
        // is put back at the end of the lambda.
        path_setdefault((t_pathid)((_jpatcher*)patcher)->path, 0);
        for (const auto& row : rows)
            for (const std::string place : places) {
                _jbox* const box =
                    jpatcher_getboxfromid((_jpatcher*)patcher, gensym((place + row.file).c_str()));
                binbuf* const reports = binbuf_new();
                object_method(jbox_get_object(box), "fileusage"_sym, reports);
                const std::vector<atom> atoms = atoms_of(reports);
                object_free(reports);
                char file[PATH_NAME_SIZE] = "";
                long index = 0;
                // A box with a patcher inside is asked for the file of that patcher. Other classes
                // answer with a list, in which the name is at 3 and the folder at 4, so it needs
                // at least five atoms.
                if (auto* const inner =
                        (_jpatcher*)object_subpatcher(jbox_get_object(box), &index, nullptr))
                    path_toabsolutesystempath((t_pathid)inner->path, inner->filename->name, file);
                else if (atoms.size() > 4)
                    path_toabsolutesystempath((t_pathid)atom_getlong(&atoms[4]),
                                              atom_getsym(&atoms[3])->name, file);
                // The path is absolute, while read() takes names from the folder of the test.
                // Without a path the text stays empty, and the check below fails.
                const std::string there = *file ? read(fs::relative(file, folder)) : "";
                // The contents decide, not the path, as collecting may give a file another folder
                // or name. A sound has its place after the samples; the others hold the place and
                // the name.
                EXPECT_TRUE(there.ends_with(place) || there.find(place + row.file) != there.npos)
                    << place << row.file << " is " << file;
            }
        path_restoredefault(path_getapppath());
        eventcontext_unwatch();
    };
    static std::string told;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char* message, const char* explanation, const char*,
                          const char*, const char*, long, long, long) {
        told += std::string(message) + " " + explanation + "\n";
        return 1L;
    };
    // Once with the files outside the project, where they have to be collected, and once inside,
    // where they already belong to it.
    for (const std::string around : {"far away/", "song/patchers/"}) {
        SCOPED_TRACE(around);
        fs::remove_all(folder / "song");
        for (const auto& row : rows)
            for (const std::string place : places)
                write(around + place + row.file,
                      row.contents ? replaced(row.contents, "HERE", place + row.file)
                                   : read("my desktop/drop.wav") + place);
        write(around + "main.zubpat", main);
        write("song/song.zubproj", R"({"name": "song", "readonly": 0, "hideprojectwindow": 1})");
        _project* x = project_load("song.zubproj", id("song"));
        ASSERT_TRUE(x) << posted();
        project_add_file(x, "main.zubpat", id(around.c_str()), nullptr, nullptr);
        expect_own(project_open_patcher(x, "main.zubpat", 0));
        project_free_open();
        x = project_load("song.zubproj", id("song"));
        told.clear();
        // Clears what the round before has unpacked, so the check can't succeed with its files.
        fs::remove_all(folder / "home/Projects");
        // Packed before anything is consolidated, so the archive has to gather the files from
        // their scattered places by itself.
        EXPECT_EQ(project_pack(x, "packed", id("devices"), "song.zubzip"), 0) << posted();
        project_consolidate(x, 1, 0);
        project_free_open();
        // Takes the originals away, so only collected copies can be found. In the second round
        // they are part of the project and have to stay.
        if (around != "song/patchers/")
            fs::rename(folder / around, folder / "gone");
        // The second time opens what a repeated consolidation has left, which must still give each
        // box its own file.
        for (int i = 0; i < 2; ++i) {
            x = project_load("song.zubproj", id("song"));
            SCOPED_TRACE(listing("song"));
            expect_own(project_open_patcher(x, "main.zubpat", 0));
            project_consolidate(x, 1, 0); // finds all in its place
            project_free_open();
        }
        x = project_unpack("song.zubzip", id("devices"));
        ASSERT_TRUE(x) << posted();
        SCOPED_TRACE(listing("home"));
        expect_own(project_open_patcher(x, "main.zubpat", 0));
        project_free_open();
        fs::remove(folder / "devices/song.zubzip");
        // No step since the list was cleared may have asked the user anything, not even about two
        // files of one name.
        EXPECT_EQ(told, "");
    }
}

// Whatever its files become.
class NamedInFull : public TakenAlong {
protected:
    void SetUp() override {
        TakenAlong::SetUp();
        load_external("text");
        // Needs the sound that TakenAlong::SetUp() has written, as the old play.wav is a copy of
        // it.
        write_originals("old");
        const std::string far = (folder / "far away/").string();
        std::string boxes;
        // FAR becomes the absolute folder with its slash at the end, so "FARcoll.txt" names the
        // file in full. The inner quotes keep the path one word despite the space in "far away".
        // The box "out" has no file and stays as it is.
        for (const auto& [id, box] : std::initializer_list<std::pair<const char*, std::string>>{
                 {"coll", R"("newobj", "text": "coll \"FARcoll.txt\" @embed 0", "embed": 0)"},
                 {"text", R"("newobj", "text": "text \"FARtext.txt\"")"},
                 {"seq", R"("newobj", "text": "seq \"FARseq.txt\"")"},
                 {"dict", R"("newobj", "text": "dict colors \"FARdict.json\"")"},
                 {"fpic", R"("fpic", "pic": "FARfpic.svg")"},
                 {"part", R"("bpatcher", "name": "FARpart.zubpat")"},
                 {"play", R"("newobj", "text": "sfplay~ 1 @audiofile \"FARplay.wav\"")"},
                 {"out", R"("newobj", "text": "dac~ 1")"}}) {
            std::string text = box;
            if (const size_t at = text.find("FAR"); at != text.npos)
                text.replace(at, 3, far);
            boxes += (boxes.empty() ? "" : ",") + std::string(R"({"box": {"id": ")") + id +
                     R"(", "zubclass": )" + text + "}}";
        }
        write("song/patchers/main.zubpat",
              R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes + R"(],
            "lines": [{"patchline": {"source": ["play", 0], "destination": ["out", 0]}}]}})");
    }
    // Writes the same files with contents that held() can tell apart: "old" gives the note 61 and
    // a height of 1, "new" gives 62 and 2. The new play.wav isn't a sound at all, so reading it
    // again would be heard as silence.
    void write_originals(const std::string& word) const {
        const std::string number = word == "old" ? "1" : "2";
        write("far away/coll.txt", "1, " + word + ";\n");
        write("far away/text.txt", word + "\n");
        write("far away/seq.txt", "0 144 6" + number + " 100;\n");
        write("far away/dict.json", R"({"is": ")" + word + R"("})");
        write("far away/fpic.svg",
              R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height=")" + number + R"("/>)");
        write("far away/part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": ")" +
                                          word + R"(", "text": "inlet"}}]}})");
        write("far away/play.wav", word == "old" ? read("my desktop/drop.wav") : "no sound");
    }
    // What it holds of them.
    std::string held(void* patcher) {
        // Only looks boxes up. The text that follows is a fingerprint for comparing two moments,
        // so its parts have to keep their order.
        const auto box = [=](const char* id) {
            return jpatcher_getboxfromid((_jpatcher*)patcher, gensym(id));
        };
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        std::string all;
        for (const auto& [id, message] :
             {std::pair("coll", "1"), {"text", "line 1"}, {"dict", "get is"}}) {
            ::heard();
            void* const receiver = receiver_new(id);
            // strcmp is 0 only for the dict, whose answer comes from its second outlet; the others
            // answer at the first.
            outlet* const out = outlet_nth(jbox_get_object(box(id)), strcmp(id, "dict") ? 0 : 1);
            outlet_add(out, receiver);
            send_text(jbox_get_object(box(id)), 0, message);
            all += ::heard() + "\n";
            // Detached before it is freed, because the patcher lives on and its outlet would still
            // point to the receiver.
            outlet_rm(out, receiver);
            object_free(receiver);
        }
        // Drops older messages, so that only what seq prints becomes part of the result.
        posted();
        send_text(jbox_get_object(box("seq")), 0, "print");
        all += posted() + "\n";
        // Embedding is turned on just for this save, which puts the picture's data into the
        // dictionary. It is turned off again so that the box keeps referring to its file.
        object_attr_setlong(box("fpic"), "embed"_sym, 1);
        const Owned<_dictionary> picture(dictionary_new());
        object_method(box("fpic"), "jsave"_sym, picture.get());
        object_attr_setlong(box("fpic"), "embed"_sym, 0);
        // Stays when the box has saved no data, and the test looks for these words.
        const char* data = "no picture";
        dictionary_getstring(picture.get(), "data"_sym, &data);
        all += data;
        long index = 0;
        auto* const part =
            (_jpatcher*)object_subpatcher(jbox_get_object(box("part")), &index, nullptr);
        all += part && jpatcher_getboxfromid(part, "old"_sym) ? "\nold part" : "\nanother part";
        double loudest = 0;
        send_text(jbox_get_object(box("out")), 0, "1");
        send_text(jbox_get_object(box("play")), 0, "1");
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        for (int i = 0; i < 100 && loudest < 0.745; ++i)
            loudest = std::max(loudest, peak(render(441)));
        send_text(jbox_get_object(box("play")), 0, "0");
        send_text(jbox_get_object(box("out")), 0, "0");
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        render(44100);
        // The limit is below the 0.745 at which the loop stops, so the words don't depend on the
        // exact level.
        return all + (loudest > 0.7 ? "\nsound" : "\nsilence");
    }
};

TEST_F(NamedInFull, GoesOnWithWhatWasCollected) {
    if (!runs_on_display())
        return;
    _project* x = project_load("song.zubproj", id("song"));
    void* patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher) << posted();
    // All later states are compared with this one. The three checks after it make sure that it
    // holds a picture, notes, a part and a sound, as two equally empty results would match too.
    const std::string before = held(patcher);
    EXPECT_EQ(before.find("no picture"), before.npos);
    EXPECT_NE(before.find("144 61"), before.npos) << before;
    EXPECT_TRUE(before.ends_with("old part\nsound")) << before;
    EXPECT_EQ(project_build_collective(x, "song.zbf", id("devices")), 0) << posted();
    // Done between the two collectives, so the first is built from the files named in full and the
    // second from a project that has collected them.
    project_consolidate(x, 1, 0);
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    // Collecting files must not leave the open patcher looking edited.
    EXPECT_FALSE(jpatcher_getdirty(patcher));
    EXPECT_EQ(project_build_collective(x, "collected.zbf", id("devices")), 0) << posted();
    write_originals("new");
    // Gives whatever reacts to changed files many chances to run, so a box that still follows its
    // original would show the new contents below.
    for (int i = 0; i < 200; ++i)
        sched_dequeue();
    EXPECT_EQ(held(patcher), before);
    project_free_open();

    // Opened again from the disk, so the collected files must be found by what was saved and not
    // just by the boxes in memory.
    x = project_load("song.zubproj", id("song"));
    patcher = x ? project_open_patcher(x, "main.zubpat", 0) : nullptr;
    ASSERT_TRUE(patcher) << posted();
    EXPECT_EQ(held(patcher), before);
    project_free_open();

    // Both were built before the originals changed, so both must still give the old contents.
    for (const char* name : {"song.zbf", "collected.zbf"}) {
        SCOPED_TRACE(name);
        xpcoll* const collective = xpcoll_open(name, id("devices"), 0x7a624063, 0, 0, nullptr);
        ASSERT_TRUE(collective) << posted();
        const auto take = +[](void*, xpcoll* volume, void* document) {
            s_opened = document;
            jpatcher_setcoll(document, volume);
        };
        xpcoll_setclientcallback(collective, this, (method)take);
        xpcoll_load(collective, 0, nullptr);
        ASSERT_TRUE(s_opened) << posted();
        EXPECT_EQ(held(s_opened), before);
        // Emptied as it is freed, so the assertion in the next round can't pass with the patcher
        // of this one.
        object_free(std::exchange(s_opened, nullptr));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
