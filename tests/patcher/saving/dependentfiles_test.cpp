// Files that patchers are made from, and that change on disk.

#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/templates.h"
#include "patcher/patcher.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/patcher/support/unsaved.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "zub/class.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <chrono>
#include <cstddef>
#include <fstream>
#include <regex>
#include <thread>
#include <utility>
#include <vector>

// Tests what happens to a loaded patcher when the files it was made from are changed, moved,
// replaced or removed on disk, and how files it uses are listed or taken along when it is saved.
// SetUp writes a small adder patcher and a song with two boxes made from it, then loads the song.
// Tests rewrite these files and either wait for the system's notices or send "filechanged"
// themselves. They then look at the nested patchers, the cords, the dirty flag and the posted
// messages. Reading posted messages also empties them, so tests drain them before the step whose
// messages matter.
class DependentFiles : public CordTest, public TestFolder {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        // Has to be there before the song is loaded, because the boxes "adder 5" and "adder 7"
        // find their patcher by this file's name.
        write("adder.zubpat", with("+"));
        // Box a has a name, a hint and a place besides its text, so that a test can see whether a
        // reload keeps them. The one cord goes from outlet 0 of a to inlet 0 of b, which
        // cords_of() gives as "a:0-b:0".
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "a", "text": "adder 5", "varname": "five",
                "hint": "adds", "patching_rect": [30, 40, 60, 22]}},
            {"box": {"zubclass": "newobj", "id": "b", "text": "adder 7"}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})");
        song = (_jpatcher*)fileload("song.zubpat", id());
        // Drops what loading has posted, so that tests can compare later messages exactly.
        posted();
    }
    void TearDown() override {
        // The song goes before the base class takes down what it was made with. A test that frees
        // the song itself has to put another patcher into the field, or this would free it twice.
        object_free(song);
        CordTest::TearDown();
    }

    // Adds its argument, or does something else with it.
    static std::string with(const std::string& what) {
        // The argument of the box takes the place of #1: with("+") holds "+ #1", which becomes "+
        // 5" in the box "adder 5". One test cuts the outlet out of this text by an exact match, so
        // its spelling and spaces matter there too.
        return R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "inlet", "id": "i"}},
            {"box": {"zubclass": "newobj", "id": "o", "text": ")" +
               what + R"( #1"}}, {"box": {"zubclass": "outlet", "id": "u"}}]}})";
    }
    // File dates are whole seconds: sets one that differs from all before.
    void change(const std::string& what, int number) const { replace(with(what), number); }
    // The number is how many hours ago the file seems to have been written. Calls within a test
    // need different numbers, or two versions could get the same date.
    void replace(const std::string& text, int number) const {
        write("adder.zubpat", text);
        // Comes after the writing, which would set the date to now again.
        std::filesystem::last_write_time(folder / "adder.zubpat",
                                         std::filesystem::file_time_type::clock::now() -
                                             std::chrono::hours(number));
    }
    // The patcher that a box of the song holds. A reload puts another one there, so tests ask
    // again instead of keeping the pointer.
    _jpatcher* inside(const char* id) const {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(song, gensym(id)));
    }
    std::string text(const char* id) const { // in use, not as it was typed
        // Gives the class of the object that was made, such as "*" for the text "* #1", and so
        // shows which version of the file is running.
        return object_classname(jbox_get_object(jpatcher_getboxfromid(inside(id), "o"_sym)))->name;
    }
    // Until it is so, or too late. Notices come when the system gets to them.
    template <class Test> void wait(Test test) {
        // 500 rounds of 10 ms give the system at least five seconds of real time, while
        // pass_time() and sched_dequeue() let the program act on what has arrived. It ends early
        // once the condition holds.
        for (int i = 0; i < 500 && !test(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            pass_time(100);
            sched_dequeue();
        }
        // Asks once more, so the condition must not change anything. A failure here is noted, but
        // the calling test goes on.
        EXPECT_TRUE(test());
    }

    // Owned by the fixture and freed in TearDown.
    _jpatcher* song = nullptr;
};

TEST_F(DependentFiles, AreLoadedAgainWhereTheyAreUsed) {
    const std::string before = saved_box(jpatcher_getboxfromid(song, "a"_sym));
    change("*", 1);
    wait([this] { return text("a") == "*" && text("b") == "*"; });
    // The box itself is saved as before: its text, name, hint and place outlive the exchange of
    // the patcher in it.
    EXPECT_EQ(saved_box(jpatcher_getboxfromid(song, "a"_sym)), before);
    EXPECT_EQ(cords_of(song), "a:0-b:0");
    // Nothing in the song's own file has to change for this, so it has no unsaved edits.
    EXPECT_EQ(jpatcher_getdirty(song), 0);

    // Once: both stay what they are now.
    symbol *const first = inside("a")->patcherid, *const second = inside("b")->patcherid;
    // A patcher gets another patcherid when it is loaded again, so equal ids after 30 more steps
    // mean that one change on disk led to one reload.
    for (int i = 0; i < 30; ++i)
        pass_time(100);
    EXPECT_EQ(inside("a")->patcherid, first);
    EXPECT_EQ(inside("b")->patcherid, second);

    // Unsaved edits stay.
    edit(inside("a"));
    change("-", 2);
    // Waits for b alone, since a has edits and won't follow. Once b has changed, a is checked to
    // be the same patcher as before, still with "*".
    wait([this] { return text("b") == "-"; });
    EXPECT_EQ(text("a"), "*");
    EXPECT_EQ(inside("a")->patcherid, first);
    EXPECT_EQ(posted(),
              "The file has changed on disk. This patcher has unsaved edits and keeps them.");
}

// "Save" asks, and somebody chooses "Replace".
TEST_F(DependentFiles, AreToldOfUntilAllEditsAreSaved) {
    // Lets the view answer as its own frame, so that code which looks for a frame finds one
    // without a real window. The plus sign turns the lambda into a plain function pointer, which
    // can then be cast to a method.
    object_addmethod(
        show(song), (method) + [](void* view, void** frame) -> void* { return *frame = view; },
        "getframecomponent_nosearch", ATYPE_CANT, 0);
    const auto told = [this] {
        // The call returns 0 when there is an error at index 0, hence the negation.
        return !jpatcher_get_obtrusiveerror(song, 0, nullptr, nullptr, nullptr, nullptr, nullptr,
                                            nullptr, nullptr);
    };
    for (const char* const id : {"a", "b"})
        edit(inside(id));
    change("-", 1);
    for (const char* const id : {"a", "b"})
        object_method(inside(id), "filechanged"_sym);
    EXPECT_TRUE(told());
    EXPECT_EQ(jpatcher_saveto(inside("a"), nullptr, "adder.zubpat", id(), 0), 0);
    EXPECT_TRUE(told()); // the other one still differs
    EXPECT_EQ(jpatcher_saveto(inside("b"), nullptr, "adder.zubpat", id(), 0), 0);
    EXPECT_FALSE(told());
}

// Somebody removes the outlet by mistake, saves, undoes it and saves again.
TEST_F(DependentFiles, GetTheirCordsBackWithTheirOutlet) {
    const std::string whole = with("+");
    std::string less = whole;
    const std::string outlet = R"(, {"box": {"zubclass": "outlet", "id": "u"}})";
    // If the text weren't found, erase() would throw for a position past the end, so a change to
    // with() can't make this test pass unnoticed.
    less.erase(less.find(outlet), outlet.size());
    replace(less, 1);
    wait([this] { return !jpatcher_getboxfromid(inside("a"), "u"_sym); });
    // Without its outlet, a has no port for the cord to start from, so the cord goes.
    EXPECT_EQ(cords_of(song), "");
    replace(whole, 2);
    wait([this] { return jpatcher_getboxfromid(inside("a"), "u"_sym); });
    EXPECT_EQ(cords_of(song), "a:0-b:0");
    // Unlike a reload that leaves the cords alone, losing and regaining one counts as an edit of
    // the song.
    EXPECT_TRUE(jpatcher_getdirty(song));
}

// Cords follow the outlet that makes their port, not its number.
TEST_F(DependentFiles, KeepCordsAtOutletsWhoseNumbersChange) {
    // Outlets are numbered from left to right: with both, u at 10 is number 0 and v at 50 is
    // number 1. With v alone, v becomes number 0.
    const std::string first = R"(, {"box": {"zubclass": "outlet", "id": "u",
                                 "patching_rect": [10, 90, 20, 20]}})",
                      second = R"(, {"box": {"zubclass": "outlet", "id": "v",
                                  "patching_rect": [50, 90, 20, 20]}})",
                      rest = R"({"patcher": {"fileversion": 1, "boxes": [
                                {"box": {"zubclass": "inlet", "id": "i"}})";
    // Lives outside the loop over the holders, so that each version written in this test gets a
    // date of its own.
    int number = 0;
    // Writes a version with these outlets, waits until box a holds a newly loaded patcher, and
    // names the cords that are left. "0b1c" means that outlet 0 goes to b and outlet 1 to c.
    const auto cords_with = [&](const std::string& outlets) {
        symbol* const before = inside("a")->patcherid;
        replace(rest + outlets + "]}}", ++number);
        wait([&] { return inside("a")->patcherid != before; });
        std::string all;
        // Goes by target first and by outlet second, which fixes the order of the pieces in the
        // result.
        for (const char* const to : {"b", "c"})
            for (const long outlet : {0, 1})
                if (jpatcher_getpatchline(song, jpatcher_getboxfromid(song, "a"_sym), outlet,
                                          jpatcher_getboxfromid(song, gensym(to)), 0))
                    all += std::to_string(outlet) + to;
        return all;
    };
    for (const char* const holder :
         {R"("newobj", "text": "adder")", R"("bpatcher", "name": "adder.zubpat")"}) {
        SCOPED_TRACE(holder);
        object_free(song);
        write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"id": "a", "zubclass": )" +
                                 std::string(holder) + R"(}},
            {"box": {"id": "b", "zubclass": "textbox"}},
            {"box": {"id": "c", "zubclass": "textbox"}}]}})");
        song = (_jpatcher*)fileload("song.zubpat", id());
        // Both outlets must exist before the cords are made, as the adder from SetUp has one
        // outlet and the second cord starts at outlet 1.
        cords_with(first + second);
        for (const auto& [outlet, to] : {std::pair(0, "b"_sym), std::pair(1, "c"_sym)})
            connect(jpatcher_getboxfromid(song, "a"_sym), outlet, jpatcher_getboxfromid(song, to),
                    0);
        // Outlet u is gone and v has moved from number 1 to 0. The cord to c moves with v, rather
        // than the cord to b staying at number 0.
        EXPECT_EQ(cords_with(second), "0c");
        EXPECT_EQ(cords_with(first + second), "0b1c");
        EXPECT_EQ(cords_with(first), "0b");
        EXPECT_EQ(cords_with(first + second), "0b1c");

        // Where somebody has written the file with other names, their numbers are all there is.
        EXPECT_EQ(cords_with(R"(, {"box": {"zubclass": "outlet", "id": "x"}})"), "0b");
        EXPECT_EQ(cords_with(first + second), "0b1c");
    }
}

TEST_F(DependentFiles, AreFoundWhereTheyWereMoved) {
    write("parts/adder.zubpat", with("*"));
    const symbol* const before = inside("a")->patcherid;
    // Makes the name lead to the copy in "parts" while the song looks up its files again. The
    // default is cleared straight after, so the checks don't depend on it.
    path_setdefault(id("parts"), 0);
    object_method(song, "updatepathids"_sym);
    path_setdefault(0, 0);
    EXPECT_EQ(inside("a")->path, id("parts"));
    EXPECT_EQ(song->path, id()); // lies where it was
    // The new place is known at once, but the patcher is still the old one: loading waits in the
    // queue until sched_dequeue().
    EXPECT_EQ(inside("a")->patcherid, before);
    sched_dequeue(); // loads it again
    EXPECT_NE(inside("a")->patcherid, before);
    EXPECT_EQ(cords_of(song), "a:0-b:0");
}

// Saving asks before it replaces a newer version.
TEST_F(DependentFiles, StayNewerThanWhatWasReadWhenPlacesChange) {
    ASSERT_FALSE(jpatcher_filediffers(song));
    // May fall within the same second as the writing in SetUp, so the date alone needn't tell the
    // two versions apart. Their lengths differ.
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    // Looking up the places again must not take the file's present state for the one that was
    // read, or the newer version would be replaced without a question.
    object_method(song, "updatepathids"_sym);
    EXPECT_EQ(song->path, id());
    EXPECT_TRUE(jpatcher_filediffers(song));
}

TEST_F(DependentFiles, StayNewerWhenTheyAreMoved) {
    namespace fs = std::filesystem;
    int number = 0;
    for (const bool changed : {false, true})
        for (const bool copied : {false, true}) {
            // The four cases use the folders 0 and 1, 2 and 3, 4 and 5, 6 and 7, so none finds
            // files of another.
            const std::string from = std::to_string(number++), to = std::to_string(number++);
            write(from + "/song.zubpat", "{}");
            jpatcher_filename(song, "song.zubpat", id(from)); // as if it had been read there
            if (changed)
                write(from + "/song.zubpat", R"({"patcher": {"boxes": []}})");
            const t_pathid there = id(to);
            // Renaming keeps the file's date, while a copy may get a new one. The answer must
            // depend on the content having changed, not on the way the file got there.
            if (copied)
                fs::copy_file(folder / from / "song.zubpat", folder / to / "song.zubpat");
            else
                fs::rename(folder / from / "song.zubpat", folder / to / "song.zubpat");
            jpatcher_filemoved(song, "song.zubpat", there);
            EXPECT_EQ(song->path, there);
            EXPECT_EQ(jpatcher_filediffers(song), changed) << (copied ? "copied" : "moved");
        }
}

// An object may write its data there, once somebody has chosen that name.
TEST_F(DependentFiles, LeaveEditedPatchersWhereSomethingElseTookTheirPlace) {
    // Sends the notice and tells whether the song now counts as unsaved. Because the flag stays
    // set, a later false needs a save, jpatcher_marksaved() or the return of the right file.
    const auto told = [this] {
        object_method(song, "filechanged"_sym); // as the watcher tells
        return jpatcher_getdirty(song) != 0;
    };
    const std::string newer = read("song.zubpat");
    // One changed argument still leaves recognizably the same song, so this isn't taken for
    // something else.
    write("song.zubpat", std::regex_replace(newer, std::regex("adder 7"), "adder 8"));
    EXPECT_FALSE(told());
    // Ranges from plain text and other JSON to patchers. The last has a box with the id "a" as the
    // song does, but with another text, so a matching id is not enough.
    for (const char* const data :
         {"table 0 1 2;", R"({"verse": 1})", "\x89PNG\r\n",
          R"({"patcher": {"fileversion": 1, "boxes": []}})",
          R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "p"}}]}})"}) {
        SCOPED_TRACE(data);
        write("song.zubpat", data);
        EXPECT_TRUE(told());
        EXPECT_NE(posted().find("holds something else now"), std::string::npos);
        jpatcher_marksaved(song); // somebody gives it up
        // The same content isn't reported again after the song has been marked as saved.
        EXPECT_FALSE(told());
    }
    write("song.zubpat", "1, a;");
    ASSERT_TRUE(told());
    // The second round shows that saving after a loss starts afresh: the file is written again,
    // and its next removal is noticed too.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", id(), 0), 0);
        EXPECT_FALSE(told());
        EXPECT_NE(read("song.zubpat").find("adder 5"), std::string::npos);
        posted();
        std::filesystem::remove(folder / "song.zubpat");
        EXPECT_TRUE(told());
        EXPECT_NE(posted().find("is gone"), std::string::npos);
        jpatcher_marksaved(song);
        EXPECT_FALSE(told());
    }

    // It was away for a moment, or somebody had another branch there.
    for (const char* const meanwhile : {"", "table 0 1 2;"}) {
        write("song.zubpat", newer);
        EXPECT_FALSE(told());
        std::filesystem::rename(folder / "song.zubpat", folder / "away.zubpat");
        if (*meanwhile)
            write("song.zubpat", meanwhile);
        EXPECT_TRUE(told());
        std::filesystem::rename(folder / "away.zubpat", folder / "song.zubpat");
        // The flag goes by itself once the song's file is back, without a save or
        // jpatcher_marksaved().
        EXPECT_FALSE(told()) << meanwhile;
        std::filesystem::rename(folder / "song.zubpat", folder / "other.zubpat");
        EXPECT_TRUE(told());
        // Under its old name the file is missing. Once the song is told the new name, it finds its
        // own content there and is no longer unsaved.
        jpatcher_filemoved(song, "other.zubpat", id());
        EXPECT_FALSE(told()) << meanwhile;
        // Puts file and song back under the first name, where the next round begins.
        std::filesystem::rename(folder / "other.zubpat", folder / "song.zubpat");
        jpatcher_filemoved(song, "song.zubpat", id());
    }

    // One of an old text will be saved as another file.
    write("old.pat", "zub v2;\n#N vpatcher 40 55 640 455;\n#P pop;\n");
    // The old patcher is loaded before the song is exchanged and the former one freed, so the
    // field never points to a freed patcher.
    object_free(std::exchange(song, (_jpatcher*)fileload("old.pat", id())));
    ASSERT_TRUE(song);
    EXPECT_FALSE(told());
    EXPECT_FALSE(jpatcher_filediffers(song));
    posted();
}

// The song would take the last copy along when it closes.
TEST_F(DependentFiles, AreMissedWhileAPartShowsThem) {
    const auto told = [this] {
        object_method(inside("a"), "filechanged"_sym);
        return posted();
    };
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(told(), "");
        std::filesystem::remove(folder / "adder.zubpat");
        EXPECT_NE(told().find("\"adder.zubpat\" is gone"), std::string::npos);
        // A loss is told once, not at each notice.
        EXPECT_EQ(told(), "");
        EXPECT_EQ(jpatcher_getdirty(song), 0);
        EXPECT_EQ(jpatcher_saveto(inside("a"), nullptr, "adder.zubpat", id(), 0), 0);
        // The file gets the text with its placeholder, not the "+ 5" that runs in this box, so
        // other boxes can still give their own arguments.
        EXPECT_NE(read("adder.zubpat").find("\"+ #1\""), std::string::npos);
    }
}

// Nobody can answer a question in the middle of a piece.
TEST_F(DependentFiles, StayWhenAMessageWouldReplaceNewerOnes) {
    const std::string theirs = R"({"patcher": {"fileversion": 1, "boxes": []}})";
    write("song.zubpat", theirs);
    object_method(song, "write"_sym);
    // The message "write" leaves the newer file alone and says so, while jpatcher_saveto() below
    // replaces it without asking.
    EXPECT_EQ(read("song.zubpat"), theirs);
    EXPECT_NE(posted().find("Not saved"), std::string::npos);
    EXPECT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", id(), 0), 0); // as the user wants
    edit(song);
    ASSERT_TRUE(jpatcher_getdirty(song));
    // After that save the file is the version the song knows, so the same message now saves the
    // edit and posts nothing.
    object_method(song, "write"_sym);
    EXPECT_EQ(posted(), "");
    EXPECT_FALSE(jpatcher_getdirty(song));
}

// A copy beside the first file of a patcher that only reads one would drift apart from it.
TEST_F(DependentFiles, StayWhereOthersFindThemUnlessAnUntitledPatcherWroteThem) {
    _jpatcher* const untitled = new_patcher();
    // The box names both files. What decides whether one goes along is where it lies: in the
    // untitled patcher's own folder or in the shared one.
    new_box(untitled, R"({"text": "route mine.txt shared.txt"})", "newobj");
    char name[PATH_NAME_SIZE], whole[PATH_NAME_SIZE];
    t_pathid own = 0;
    newfile_forobject(untitled, "mine.txt", name, &own);
    _jpatcher* const other = new_patcher();
    t_pathid others = 0;
    newfile_forobject(other, "mine.txt", name, &others);
    EXPECT_NE(own, others);
    const struct {
        t_pathid folder;
        const char* name;
    } files[] = {{own, "mine.txt"}, {path_dozubfolder(path_userdocfolder(), 1), "shared.txt"}};
    for (const auto& each : files) {
        ASSERT_EQ(path_toabsolutesystempath(each.folder, each.name, whole), 0);
        // Each file holds its own name, so the content found in the album later shows which one it
        // is.
        std::ofstream(whole) << each.name;
    }
    write("album/other.txt", "");
    EXPECT_EQ(jpatcher_saveto(untitled, nullptr, "set.zubpat", id("album"), 0), 0);
    // Only mine.txt has come along beside the saved patcher; shared.txt stays in the user's
    // folder, where other patchers find it.
    EXPECT_EQ(listing("album"), "mine.txt other.txt set.zubpat");
    EXPECT_EQ(read("album/mine.txt"), "mine.txt");
    path_deletefolder(path_userdocfolder(), path_userzubfoldername());
}

// New patchers don't lie beside their template, whose folder isn't searched.
TEST_F(DependentFiles, AreMissedWhereOnlyTheTemplateFindsThem) {
    namespace fs = std::filesystem;
    char library[PATH_NAME_SIZE], name[] = "beside.zubpat";
    const t_pathid own = templates_getlibrarypath();
    ASSERT_EQ(path_toabsolutesystempath(own, nullptr, library), 0);
    std::ofstream(fs::path(library) / name) << with("+");
    // The template names a patcher that lies right beside it. It is found while the template
    // itself is loaded from the library, but not by a new patcher made from it.
    std::ofstream(fs::path(library) / "Desk.zubpat") << R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "beside 5"}}]}})";
    auto* const desk = (_jpatcher*)fileload("Desk.zubpat", own);
    ASSERT_TRUE(desk);
    posted();
    templates_savepatcher(desk, "Desk"_sym, 0);
    EXPECT_EQ(posted(), "Not found from the new place the next time: beside.zubpat");
    object_free(desk);
    // Has the folder searched until the end of the test.
    const Searched others(id("others"));
    templates_savepatcher(song, "Desk"_sym, 0); // whose folder may be searched
    EXPECT_EQ(posted(), "");
    const t_pathid before = path_getdefault();
    path_setdefault(own, 0);
    EXPECT_TRUE(is_ondisk("adder.zubpat", TYPELIST_PATCHERS));
    // Reached even if the lookup above fails, since EXPECT_TRUE doesn't leave the test, so the
    // default folder is put back in either case.
    path_restoredefault(before);
    path_removefile((folder / "adder.zubpat").c_str());
    for (const char* const each : {name, (char*)"Desk.zubpat"})
        EXPECT_TRUE(fs::remove(fs::path(library) / each));
    posted();
}

TEST_F(DependentFiles, AreListedOnRequest) {
    const auto ask = [this](const char* what, const char* name = nullptr) {
        atom atoms[] = {symbol_atom(what), symbol_atom(name ? name : "")};
        // Passes one atom or two. Without a name the second atom exists but isn't counted.
        object_method_typed(song, "dependency"_sym, name ? 2 : 1, atoms, nullptr);
        return posted();
    };
    // "dump" shows what was added by hand, so the adder that the boxes use isn't in it.
    EXPECT_EQ(ask("dump"), "patcher dependencies:");
    jpatcher_adddependency(song, "verse.json"_sym, "JSON"_sym);
    jpatcher_adddependency(song, "sounds"_sym, "fold"_sym);
    EXPECT_EQ(jpatcher_adddependency(song, "sounds"_sym, "fold"_sym), -1);
    EXPECT_EQ(ask("dump"), "patcher dependencies:\n  verse.json (JSON)\n  sounds (fold)");
    const std::string all = ask("dumpall");
    // The total of 3 is the two added entries and the adder that the boxes use. The pieces are
    // looked for one by one, and the date is cut off after its first digits because the rest
    // depends on when the test runs.
    const char* const lines[] = {
        "dependencies: 3 total\n  name=verse.json\n    type=0\n"
        "    flags=DEPENDENCY_FLAG_EXPLICIT\n",
        "  name=adder.zubpat\n    type=1246973774\n    flags=\n    diskfilemodtime=20",
        "    sources=[song.zubpat]",
    };
    for (const char* line : lines)
        EXPECT_NE(all.find(line), std::string::npos) << line << "\nin\n" << all;
    for (const char* nothing : {"add", "remove", "clear", "unknown", "cleardependencylist"})
        EXPECT_EQ(ask(nothing), "") << nothing;
    EXPECT_EQ(ask("remove", "sounds"), "");
}

namespace {
// Stands for the window with a text.
struct textwindow {
    // Has to come first, since a pointer to the window is also used as a pointer to an object.
    object ob;
    symbol* title;
    char dirty;
};
// Null until the first call of expect_textwindow(). The class is registered once and then kept for
// later calls.
zubclass* s_textwindow_class;
textwindow* s_textwindow; // that the test asked for
// Collects the text of one or more "inserttext" calls. Whoever reads it has to empty it for the
// next test.
std::string s_inserted;
} // namespace

static void* make_textwindow() {
    // Hands over the prepared window and forgets it, so a second request without a new
    // expect_textwindow() would get null.
    return std::exchange(s_textwindow, nullptr);
}

static textwindow* expect_textwindow() {
    if (!s_textwindow_class) {
        zubclass* const c = class_new("jed", (method)make_textwindow, nullptr, sizeof(textwindow),
                                      nullptr, ATYPE_CANT, 0);
        class_addrow(c, {.name = "title", .type = "symbol", .offset = offsetof(textwindow, title)});
        class_addrow(c, {.name = "dirty", .type = "char", .offset = offsetof(textwindow, dirty)});
        class_addmethod(
            c, (method) + [](textwindow*, const char* text, symbol*) { s_inserted += text; },
            "inserttext", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        s_textwindow_class = c;
    }
    s_textwindow = (textwindow*)object_alloc(s_textwindow_class);
    // Begins as edited, so that a 0 afterwards shows that the code which filled the window has
    // cleared it.
    s_textwindow->dirty = 1;
    return s_textwindow;
}

// The song's own first, then what lies in it, then plug-ins; the places one below the other.
TEST_F(DependentFiles, AreListedOnceInAWindow) {
    write("a very long name.zubpat", with("-"));
    // Uses the adder and the textbox twice each, though they should be listed once. The long name
    // has quotes in the box, because its spaces would otherwise split it into a name and
    // arguments, and it shows whether the places line up.
    write("more.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "\"a very long name\" 5"}},
        {"box": {"zubclass": "newobj", "text": "adder 7"}},
        {"box": {"zubclass": "newobj", "text": "adder 8"}},
        {"box": {"zubclass": "textbox"}}, {"box": {"zubclass": "textbox"}}]}})");
    auto* const more = (_jpatcher*)fileload("more.zubpat", id());
    zubclass* const plugin = class_findbyname("box"_sym, "textbox"_sym);
    // With a path the textbox class counts as coming from a plug-in. The path is taken away right
    // after the listing, because other tests share the class.
    class_setpath(plugin, id("plugins"));
    textwindow* const window = expect_textwindow();
    object_method(more, "listfiles"_sym);
    class_setpath(plugin, 0);
    EXPECT_STREQ(window->title->name, "File List (more)");
    EXPECT_EQ(window->dirty, 0);
    std::string text = std::exchange(s_inserted, "");
    // The test's folder can differ from run to run, so it is replaced before comparing with the
    // stored text. The loop ends because "(folder)" doesn't contain the path it replaces.
    for (size_t at; (at = text.find(folder.string())) != text.npos;)
        text.replace(at, folder.string().size(), "(folder)");
    expect_stored("tests/patcher/saving/filelist.txt", text);
    object_free(window);
    object_free(more);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
