// What the windows of the browser do with the mouse and the keys beside a patcher: see
// tests/view/support/viewstories.h. There is an index of some files, some lessons, and a calendar
// that knows what was done in the last weeks before 15 January 2026.
#include "browser/lessons/calendarevents.h"
#include "browser/lessons/registry.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/film.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/support/storedcases.h"
#include "tests/ui/support/fixedday.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/viewstories.h"
#include "zub/attr.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/systime.h"

#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

namespace {

const fs::path s_folder = "tests/browser/stories";

class BrowserStories : public ViewStoryTest,
                       public TestFolder,
                       public testing::WithParamInterface<std::string> {
protected:
    void TearDown() override {
        ViewStoryTest::TearDown();
        if (operators) {
            "dsp.fexo"_sym->thing = nullptr;
            object_free(operators);
        }
    }
    void write_files() const {
        const auto lesson = [this](const char* name, const char* metadata, const char* steps) {
            write(std::string("lessons/") + name + ".zublesson",
                  std::string(R"({"metadata": {"title": ")") + name + "\", " + metadata +
                      R"(}, "files": {"start_patcher": "start.zubpat", "html": "."}, "steps": [)" +
                      steps + "]}");
        };
        write("lessons/start.zubpat",
              R"({"patcher": {"fileversion": 1, "rect": [50, 50, 600, 400], "boxes": []}})");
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
        write("old.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    }
    // What was done on how many days before today.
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
            text += key == last    ? ", "
                    : last.empty() ? "\"" + key + "\": ["
                                   : "], \"" + key + "\": [";
            last = key;
            char path[PATH_NAME_SIZE] = "";
            const fs::path file = each.file;
            path_topathname(id(file.parent_path()), file.filename().c_str(), path);
            text += R"({"timestring": ")" + std::to_string(time) + R"(", "pathname": ")" + path +
                    R"(", "name": ")" + fs::path(each.file).stem().string() + R"(", "kind": ")" +
                    each.kind + R"(", "type": ")" + each.type + "\"}";
        }
        t_pathid settings = 0;
        char file[PATH_NAME_SIZE] = "";
        preferences_path(nullptr, 1, &settings);
        path_toabsolutesystempath(settings, "zubcalendar.json", file);
        std::ofstream(file) << text << "]}";
    }
    bool act_otherwise(const std::string& verb, const std::string& rest) override {
        if (verb == "film") // where it is, from 0 to 1
            s_film.position = std::stod(rest);
        else if (verb == "operators") // of a code generator
            "dsp.fexo"_sym->thing = operators = parse(rest.c_str());
        else if (verb == "box")
            use_box(rest);
        else
            return false;
        return true;
    }
    // "box roundplay.svg click 5 5": in the box with that drawing, or of that class, wherever it
    // is.
    void use_box(const std::string& rest) {
        std::istringstream words(rest);
        std::string name, how;
        int x = 0, y = 0;
        words >> name >> how >> x >> y;
        _jbox* found = nullptr;
        jpatcher_each([&](_jpatcher* each) {
            for (_jbox* box = jpatcher_get_firstobject(each); box; box = jbox_get_nextobject(box)) {
                const bool drawn = object_classname(box) == "svgcolor"_sym;
                const symbol* const is =
                    drawn ? object_attr_getsym(box, "filename"_sym) : object_classname(box);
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
        send_mouse(around->canvas->canvasToScreen(place.x + x, place.y + y),
                   how == "click"                    ? std::vector{0, button, 0}
                   : how == "press" || how == "drag" ? std::vector{button}
                                                     : std::vector{0});
    }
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

    _dictionary* operators = nullptr;
};

} // namespace

TEST_P(BrowserStories, EndAsTheyDid) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE", (fs::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (!runs_on_fixedday())
        return;
    setenv("PAINTED", folder.c_str(), 1); // has another name each time
    read_interface();
    load_externals();
    write_files();
    write_calendar();
    recent_init();
    if (calendar* const before = calendar_get())
        object_free(before);
    calendar_init();
    calendar_open();
    lessonbrowser_freelessons();
    lesson_checkfolder(id("lessons"));
    FileIndex index;
    fill(index);
    make_filmclass();
    tell((s_folder / (GetParam() + ".txt")).string());
}

INSTANTIATE_TEST_SUITE_P(, BrowserStories, testing::ValuesIn(stored_cases(s_folder)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
