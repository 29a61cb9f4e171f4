// What the windows of the browser do with the mouse and the keys beside a patcher: see
// tests/view/support/viewstories.h. There is an index of some files, some lessons, and a calendar
// that knows what was done in the last weeks before 15 January 2026.
#include "app/settings/preferences.h"
#include "browser/lessons/calendar.h"
#include "browser/lessons/calendarevents.h"
#include "browser/lessons/registry.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/film.h"
#include "tests/browser/support/language.h"
#include "tests/browser/support/popovers.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/painted/repaints.h"
#include "tests/support/folder.h"
#include "tests/support/storedcases.h"
#include "tests/ui/support/fixedday.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/viewstories.h"
#include "zub/attr.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/systime.h"

#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <sstream>
#include <utility>

namespace fs = std::filesystem;

namespace {

// Relative to the directory in which the tests are run. Each story is a text file in it.
const fs::path s_folder = "tests/browser/stories";

// Runs one story for each parameter, which is the name of its file without the ending. The base
// tells the story; this class writes the files that it needs and adds the verbs that only the
// browser has, in act_otherwise.
class BrowserStories : public ViewStoryTest,
                       public TestFolder,
                       public testing::WithParamInterface<std::string> {
protected:
    void TearDown() override {
        // The base ends first, while the operators can still be looked up. Then the symbol lets go
        // of them before they are freed, so that it never points to a freed dictionary.
        ViewStoryTest::TearDown();
        if (operators) {
            "dsp.fexo"_sym->thing = nullptr;
            object_free(operators);
        }
    }
    void write_files() const {
        // Puts the metadata and the steps into the text as they are, so they have to be JSON
        // already: members without braces for the one, objects with commas between them for the
        // other.
        const auto lesson = [this](const char* name, const char* metadata, const char* steps) {
            write(std::string("lessons/") + name + ".zublesson",
                  std::string(R"({"metadata": {"title": ")") + name + "\", " + metadata +
                      R"(}, "files": {"start_patcher": "start.zubpat", "html": "."}, "steps": [)" +
                      steps + "]}");
        };
        write("lessons/start.zubpat",
              R"({"patcher": {"fileversion": 1, "rect": [50, 50, 600, 400], "boxes": []}})");
        // The lessons differ in what they leave out: Alpha has no sequence, Beta no description,
        // and only Alpha and Film have steps.
        lesson("Alpha", R"("description": "All of it", "estimated_time": 5, "topics": ["Sound"])",
               R"({"name": "a.html", "comment": "the first"}, {"name": "b.html"})");
        lesson("Beta", R"("sequence": 1, "id": "known", "topics": ["Sound", "Time"])", "");
        lesson("Gamma",
               R"("sequence": 2, "level": "advanced", "description": "Something that )"
               R"(takes so many words that they need more than one line, and perhaps a third")",
               "");
        lesson("Delta", R"("sequence": 3, "level": "advanced")", "");
        write("lessons/Film.zublesson", R"({"metadata": {"title": "Film", "sequence": 4,
            "description": "How it is done"}, "files": {"start_patcher": "start.zubpat",
            "movie": "bell.mp4", "end_patcher": "start.zubpat"}, "steps": [
            {"description": "first do this", "comment": "so"},
            {"start": 301600, "description": "then that"}]})");
        // The patcher that most of the events in write_calendar are about.
        write("old.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    }
    // Lessons of another package, with pictures and longer names.
    void write_more() const {
        // The lessons name their patcher without a folder, so this package needs a copy beside
        // them. Writing it also makes the folder, which the stream for the picture below wouldn't
        // do.
        write("more/start.zubpat", read("lessons/start.zubpat"));
        // A black picture of 40 x 30. The stream lives until the end of the statement, and the
        // file is complete only then.
        juce::PNGImageFormat().writeImageToStream(
            juce::Image(juce::Image::RGB, 40, 30, true),
            *juce::File((folder / "more/cover.png").string()).createOutputStream());
        write("more/Epsilon.zublesson",
              R"({"metadata": {"title": "Epsilon and all that comes after it, to the last letter",
                  "id": "epsilon", "sequence": 1, "level": "intermediate", "estimated_time": 1,
                  "description": "With a cover"},
                  "files": {"start_patcher": "start.zubpat", "coverimage": "cover.png"}})");
        // Has no cover and no level, unlike the one before it.
        write("more/Zeta.zublesson", R"({"metadata": {"title": "Zeta", "sequence": 2},
                  "files": {"start_patcher": "start.zubpat"}})");
    }
    // What was done on how many days before today.
    static fs::path calendar_file() {
        t_pathid settings = 0;
        char file[PATH_NAME_SIZE] = "";
        preferences_path(nullptr, 1, &settings);
        path_toabsolutesystempath(settings, "zubcalendar.json", file);
        return file;
    }
    // Only the folder is looked up and the name is put behind it, so this also works for a file
    // that doesn't exist, like "gone.zubpat" in the calendar.
    std::string pathname_of(const fs::path& file) const {
        char path[PATH_NAME_SIZE] = "";
        path_topathname(id(file.parent_path()), file.filename().c_str(), path);
        return path;
    }
    // Writes the calendar's file directly, since calendar_addevent, as note_event uses it, takes
    // no time. Events of one day have to stand next to each other in the list, because each day is
    // opened once and closed when the next begins.
    void write_calendar() const {
        const struct {
            int days;
            const char *file, *kind, *type;
        } events[] = {
            {0, "lessons/Alpha.zublesson", "lesson", "lesson"},
            {0, "old.zubpat", "document", "patcher"},
            {1, "lessons/Beta.zublesson", "completed_lesson", "lesson"},
            {1, "lessons/Alpha.zublesson", "lesson", "lesson"},
            {2, "old.zubpat", "helpfile", "patcher"},
            {7, "gone.zubpat", "document", "patcher"},
            {8, "old.zubpat", "project", "patcher"},
            {14, "lessons/Gamma.zublesson", "lesson", "lesson"},
            {29, "old.zubpat", "document", "patcher"},
            {30, "old.zubpat", "document", "patcher"},
        };
        std::string text = "{", last;
        int minutes = 0;
        for (const auto& each : events) {
            const uint64_t time =
                systime_seconds() - (uint64_t)(each.days * 86'400 + ++minutes * 60);
            datetime date;
            systime_secondstodate(time, &date);
            const std::string key = calendar_getdatekey(&date)->name;
            // On the same day only a comma is needed. The first event opens the first day, and any
            // other change of day closes the list before it opens the next: {"day": [a, b], "day
            // before": [c. The last list is closed where the file is written.
            text += key == last    ? ", "
                    : last.empty() ? "\"" + key + "\": ["
                                   : "], \"" + key + "\": [";
            last = key;
            text += R"({"timestring": ")" + std::to_string(time) + R"(", "pathname": ")" +
                    pathname_of(each.file) + R"(", "name": ")" +
                    fs::path(each.file).stem().string() + R"(", "kind": ")" + each.kind +
                    R"(", "type": ")" + each.type + "\"}";
        }
        // The stream is a temporary and closes at the end of this line, so the whole text is on
        // the disk before calendar_open reads it.
        std::ofstream(calendar_file()) << text << "]}";
    }
    // Takes the verbs of the browser, with the rest of their line as one text that each reads in
    // its own way. False means that the verb isn't known here either.
    bool act_otherwise(const std::string& verb, const std::string& rest) override {
        if (verb == "film") // where it is, from 0 to 1
            s_film.position = std::stod(rest);
        else if (verb == "operators") // of a code generator
            "dsp.fexo"_sym->thing = operators = parse(rest.c_str());
        else if (verb == "box")
            use_box(rest);
        else if (verb == "index") // "index DELETE FROM _things": from now on
            files->run(rest);
        else if (verb == "today") // how it looks in the toolbars, the front one first
            say_today();
        else if (verb == "done") // "done lesson lessons/Beta.zublesson A name": just now
            note_event(rest);
        else if (verb == "forget") // all that was ever done
            forget_events();
        else if (verb ==
                 "lessons") // "lessons more": these, in a program that knows the former ones
            change_lessons(rest);
        else if (verb == "theme")
            load_theme((rest + ".zubtheme").c_str());
        else if (verb == "translate") // "translate Save|Close": see language.h
            translate(rest);
        else if (verb == "popovers") // what isn't seen of them
            for (const std::string& each : popovers_told(p))
                say(each);
        else if (verb == "floating") // what is seen over all windows, which others don't tell
            say_floating();
        else if (verb == "windows")
            say_windows();
        else if (verb == "behind") // also says what is seen while the next menu is open
            looksbehind = true;
        else
            return false;
        return true;
    }
    void say_today() {
        // Windows without such a button are passed over and say nothing.
        for (juce::Component* const window : shown_windows()) {
            juce::Component* const button = find_kind(*window, "ToolbarCalendarComponent");
            if (!button)
                continue;
            std::vector<ShownComponent> parts = shown_in(*button);
            // The order matters: what is stale is found against what was seen before, and only
            // then does the present look count as seen. The other way round nothing would differ.
            mark_stale(*button, parts);
            have_seen(*button, parts);
            for (const ShownComponent& each : parts)
                say((each.line.trimStart() + (each.isStale ? " not painted anew" : ""))
                        .toStdString());
        }
    }
    void note_event(const std::string& rest) const {
        std::istringstream words(rest);
        std::string kind, file, name;
        // Kind and file end at a space, so neither can have one. The name is all that is left of
        // the line: "lesson lessons/Beta.zublesson A name" gives "A name".
        words >> kind >> file;
        std::getline(words >> std::ws, name);
        // The type follows from the ending: a ".zublesson" is a lesson, and everything else a
        // patcher.
        calendar_addevent(pathname_of(file).c_str(), name.c_str(),
                          file.ends_with("lesson") ? "lesson"_sym : "patcher"_sym,
                          gensym(kind.c_str()));
    }
    static void forget_events() {
        // The file is removed between freeing the calendar and opening it again: the old one can't
        // write it any more, and the new one finds nothing to read.
        object_free(calendar_get());
        fs::remove(calendar_file());
        calendar_open();
    }
    void change_lessons(const std::string& from) const {
        // What is known is kept in these preferences, so they have to be there before the lessons
        // are saved to them. They are made only once.
        if (!simpleprefs_dictionary())
            simpleprefs_init();
        // Does what a new start of the program would: the known lessons are stored, all are freed,
        // and the known ones are read back before the other folder is looked through. Without
        // storing them first, the program would take every lesson for one it has never seen.
        lessonbrowser_saveknownlessons();
        lessonbrowser_freelessons();
        lessonbrowser_getknownlessons();
        lesson_checkfolder(id(from));
        lesson_statuschanged(nullptr);
    }
    void translate(const std::string& rest) {
        std::vector<std::string> all;
        std::istringstream words(rest);
        for (std::string each; std::getline(words, each, '|');)
            all.push_back(each);
        // The former translation ends before the next is made, so two are never in force together.
        language.reset();
        language.emplace(all);
    }
    void say_floating() {
        for (juce::Component* const each : shown_windows())
            if (kind_of(*each) != "ZubTopLevelWindow")
                for (const ShownComponent& part : shown_in(*each))
                    say("  " + part.line.toStdString());
    }
    void say_windows() {
        // The set sorts them, which makes the story the same each time. Two windows with the same
        // kind and name are said once.
        std::set<std::string> names; // they come to the front as the display likes
        for (const juce::Component* const each : shown_windows())
            names.insert(kind_of(*each).toStdString() + " '" + each->getName().toStdString() + "'");
        for (const std::string& each : names)
            say(each);
    }
    bool choose_from(juce::Component& open, const juce::String& wanted) override {
        // Holds for one menu: the flag is cleared as it is read. The parts behind are said before
        // the base chooses, because by then the menu may have closed.
        juce::Component* const behind = std::exchange(looksbehind, false) ? find(watched) : nullptr;
        if (behind)
            for (const ShownComponent& each : shown_in(*behind))
                say("  behind it " + each.line.toStdString());
        return ViewStoryTest::choose_from(open, wanted);
    }
    // "box roundplay.svg click 5 5": in the box with that drawing, or of that class, wherever it
    // is.
    void use_box(const std::string& rest) {
        std::istringstream words(rest);
        std::string name, how;
        int x = 0, y = 0;
        words >> name >> how >> x >> y;
        // All open patchers are searched, and if several boxes fit, the last one found is used.
        _jbox* found = nullptr;
        jpatcher_each([&](_jpatcher* each) {
            for (_jbox* box = jpatcher_get_firstobject(each); box; box = jbox_get_nextobject(box)) {
                // A box with a drawing goes by the name of its file, every other by its class, so
                // "svgcolor" itself finds nothing unless a file is called that.
                const bool drawn = object_classname(box) == "svgcolor"_sym;
                const symbol* const is =
                    drawn ? object_attr_getsym(box, "filename"_sym) : object_classname(box);
                // Symbols are unique for their text, so comparing the pointers is enough. A
                // patcher without a view is left out, since the mouse couldn't get there.
                if (is == gensym(name.c_str()) && jpatcher_get_firstview(each))
                    found = box;
            }
        });
        if (!found)
            return say("isn't there");
        auto* const around = (_patcherview*)jpatcher_get_firstview(jbox_get_patcher(found));
        _rect place{};
        jbox_get_rect_for_view(found, around, &place);
        constexpr int button = juce::ModifierKeys::leftButtonModifier;
        // The position counts from the box's upper left corner. A click is three events: the mouse
        // arrives, the button goes down, and it comes up again. "press" and "drag" leave the
        // button down for what follows in the story, and any other word only moves the mouse
        // there.
        send_mouse(around->canvas->canvasToScreen(place.x + x, place.y + y),
                   how == "click"                    ? std::vector{0, button, 0}
                   : how == "press" || how == "drag" ? std::vector{button}
                                                     : std::vector{0});
    }
    // Fills the index with a few entries that differ in what one can filter by: four objects with
    // the same tag, and two sounds with different tags, lengths and channels. Then come
    // descriptions, of which only that of "metro" has attributes and links to other things.
    static void fill(FileIndex& index) {
        for (const char* const name : {"countdown", "delay", "metro", "timer"})
            index.add("object", "", {{"_name", name}, {"_package", "Zub"}, {"_tags", "Time"}});
        index.add("audiofile", "drum.wav",
                  {{"_path", "~/sounds"},
                   {"_tags", "beat, loud"},
                   {"_meta", R"({"duration": 900.0, "channels": 1})"}});
        index.add("audiofile", "harp.wav",
                  {{"_path", "~/sounds"},
                   {"_tags", "soft"},
                   {"_meta", R"({"duration": 4000.0, "channels": 2})"}});
        index.describe("box", "metro", R"({"digest": "Bangs again",
            "description": "One after the other.", "inlets": {"0": {"digest": "Starts"}}, "attributes": {"interval":
            {"digest": "Time between two", "description": "In ms."}}, "seealsos": {"object":
            {"delay": {"digest": "One bang"}}, "tutorial": {"counting up": {"digest": "Count up"}},
            "vignette": {"time": {"displayname": "All About Time"}}}})");
        index.describe("box", "delay", R"({"digest": "A bang that comes later"})");
        index.describe("dsp.fexo", "+",
                       R"({"digest": "Adds", "inlets": {"0": {"digest": "What"}}})");
    }

    // Belongs to the test's body, which sets it before the story is told.
    FileIndex* files = nullptr;
    // Owned here, and also reached through the symbol "dsp.fexo" until TearDown.
    _dictionary* operators = nullptr;
    std::optional<MarkedLanguage> language;
    bool looksbehind = false;
};

} // namespace

TEST_P(BrowserStories, EndAsTheyDid) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE", (fs::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    // The calendar counts its days back from now, so nothing is told unless the clock stands on
    // the fixed day.
    if (!runs_on_fixedday())
        return;
    setenv("PAINTED", folder.c_str(), 1); // has another name each time
    read_interface();
    load_externals();
    // The files come before the calendar, which looks up the folders they are in.
    write_files();
    write_more();
    write_calendar();
    recent_init();
    // A calendar from an earlier test would still hold that test's events. It has to go, so that
    // the new one reads the file just written.
    if (calendar* const before = calendar_get())
        object_free(before);
    calendar_init();
    calendar_open();
    // Lessons from an earlier test go first. Those in "more" are written but not looked through
    // here; a story brings them in with its verb "lessons".
    lessonbrowser_freelessons();
    lesson_checkfolder(id("lessons"));
    FileIndex index;
    // The index is filled and handed over before the story begins, since the verb "index" changes
    // it through the pointer.
    fill(index);
    files = &index;
    make_filmclass();
    tell((s_folder / (GetParam() + ".txt")).string());
}

// The name of the story becomes the name of the test, so the files may be called only by letters,
// digits and underscores, as GoogleTest demands. A new file in the folder is a new test without
// any change here.
INSTANTIATE_TEST_SUITE_P(, BrowserStories, testing::ValuesIn(stored_cases(s_folder)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
