// What projects make of their files and folders, whole: see support/toldstory.h.
#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/projects/messages.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/windowcalls.h"
#include "tests/packages/projects/detailsbox.h"
#include "tests/packages/projects/projecttest.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/searched.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jdrag.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <memory>
#include <optional>
#include <regex>

namespace fs = std::filesystem;

namespace {

// Plays written stories on real projects and collects what became of the files, the project and
// its items, and what was said meanwhile. SetUp() fills a ToldStory with verbs, small functions
// that mostly act on the project x, and with callbacks that begin a story, read the state and
// gather what was told. Windows and dialogs are answered by functions that pass lines to hear(),
// and folders of the file database go to s_listed. Those functions capture nothing, so what they
// share lies in these variables outside the fixture. told() empties s_said when it runs, so a line
// is told once.
std::string s_said;                                  // by dialogs and windows
t_pathid s_chosen;                                   // where dialogs save
std::vector<std::pair<short, std::string>> s_listed; // the folders in the file database

// Adds a line unless it repeats the one just before. A second "tree refreshed" takes out the
// earlier one, so just the last place counts: after "tree refreshed" and "shows its window",
// another refresh leaves "shows its window" and then "tree refreshed".
void hear(const std::string& line) {
    const std::string said = line + "\n";
    // How often that happens is a matter of speed.
    if (const size_t before = s_said.find(said); line == "tree refreshed" && before != s_said.npos)
        s_said.erase(before, said.size());
    if (!s_said.ends_with(said))
        s_said += said;
}

// Stands for the tree in the window, and for what is dragged out of it.
struct treeview {
    // Comes first, as the memory from object_alloc() is used both as an object and as a treeview.
    object ob;
    symbol *dragrole, *name;
};

// The class is made on the first call and kept in a static, so it is registered once however many
// trees follow. Most of its methods speak through hear(). getselection answers from the two
// fields, so a verb decides what is selected by setting dragrole and name.
treeview* treeview_new(const std::string& role, const std::string& name) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("testtreeview", nullptr, nullptr, sizeof(treeview), nullptr, 0);
        class_addmethod(
            made, (method) + [](void*) { hear("tree refreshed"); }, "refresh", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*) { hear("tree deselected"); }, "deselect", ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) +
                [](void*, catref* category, symbol* item) {
                    hear(std::string("tree selects ") + category->name->name + " " + item->name);
                },
            "restoreselection", ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) +
                [](treeview* x, catref** category, symbol** item) {
                    *category = project_find_cat(x->dragrole);
                    *item = x->name;
                },
            "getselection", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](treeview* x) { return x->name; }, "getname", ATYPE_CANT, 0);
        class_addattr(made, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                            offsetof(treeview, dragrole)));
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (treeview*)object_alloc(c);
    x->dragrole = gensym(role.c_str());
    x->name = gensym(name.c_str());
    return x;
}

class ProjectStories : public ProjectTest, public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    // The answers for windows and dialogs have to be in place before a project is opened, since
    // opening may already call them. The receiver takes the place of whatever the symbol zub
    // pointed to, which is kept in application until TearDown() puts it back.
    void SetUp() override {
        ProjectTest::SetUp();
        jpatcher_api_init();
        start_objects();
        answer_windows();
        receiver* const menus = receiver_new("zub"); // hears of recent files
        receiver_take(menus, [](const std::string&, long, const atom*) {});
        application = std::exchange("zub"_sym->thing, (void*)menus);
        story.begin = [this] { begin(); };
        story.state = [this] { return state(); };
        story.files = [this] { return files(); };
        story.preparing = {"write", "folder", "link", "move", "erase"};
        story.told = [this] { return told(); };
        add_diskverbs();
        add_fileverbs();
        add_treeverbs();
        add_settingverbs();
    }
    void TearDown() override {
        // Ends the last story while the receiver and the answers for windows still stand, since
        // freeing projects may call them. Afterwards the tables are put back from the copies in
        // windows and upcalls.
        begin();
        object_free(std::exchange("zub"_sym->thing, application));
        g_windows = windows;
        g_upcalls = upcalls;
        ProjectTest::TearDown();
    }

    void answer_windows() {
        g_windows.project_vis = [](_project*) { hear("shows its window"); };
        g_windows.project_unvis = [](_project*) { hear("hides its window"); };
        g_windows.project_resized = [](_project*) { hear("lays out its window"); };
        g_windows.project_show_searchpaths = [](_project*) { hear("shows its search folders"); };
        g_windows.project_add_existingfile = [](_project*) { hear("asks for a file"); };
        g_windows.project_duplicate = [](_project*) { hear("asks for the copy's name"); };
        g_windows.jmenu_command_setstate = [](symbol* command, long state) -> long {
            hear(command->name + std::string(state ? " ticked" : " unticked"));
            return 0;
        };
        g_upcalls.jed_openfile = [](const char* name, short folder) -> long {
            hear("edits " + full_pathname(folder) + "/" + name);
            return 1;
        };
        g_upcalls.zubdb_addfolder = [](short folder) -> long {
            s_listed.emplace_back(folder, full_pathname(folder));
            return 0;
        };
        g_upcalls.zubdb_removefolder = [](short folder) -> long {
            // Takes out the latest entry for the folder, so one added twice stays listed once. The
            // base() of a reverse iterator lies one element further on, which std::next() makes up
            // for: with folders 5, 7, 5, removing 5 leaves 5, 7.
            const auto last = std::find_if(s_listed.rbegin(), s_listed.rend(),
                                           [=](const auto& each) { return each.first == folder; });
            if (last != s_listed.rend())
                s_listed.erase(std::next(last).base());
            return 0;
        };
        g_upcalls.zubdb_pathname_conform = [](const char* pathname, char* conformed) {
            snprintf(conformed, PATH_NAME_SIZE, "%s", pathname);
            return (long)KERR_NONE;
        };
        g_desktop.advise = [](void*, const char* message, const char* explanation, const char*,
                              const char*, const char*, long, long, long) -> long {
            hear("asks \"" + std::string(message) + "\" " + (explanation ? explanation : ""));
            return 1;
        };
        // Leaves the proposed name as it is and takes the first type offered, or 0 if there is
        // none. The place is the proposed folder, or s_chosen if that one has no pathname.
        g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t* types,
                                long count, short start, const char*, const char* prompt,
                                const char*, long) -> long {
            std::string kinds;
            for (long i = 0; i < count; ++i)
                kinds += " " + filetype_name(types[i]);
            const std::string place = full_pathname(start); // of another test it is gone
            hear("saves as " + std::string(name) + kinds + (place.empty() ? "" : " in ") + place +
                 (prompt && *prompt ? " \"" + std::string(prompt) + "\"" : ""));
            *path = place.empty() ? s_chosen : start;
            *type = count > 0 ? types[0] : 0;
            return 0;
        };
    }
    // Reads the four bytes from the highest down: 0x54455854 becomes TEXT.
    static std::string filetype_name(uint32_t type) {
        return {(char)(type >> 24), (char)(type >> 16), (char)(type >> 8), (char)type};
    }

    // Clears away one story before the next, in an order that matters. The listener goes first, so
    // that closing isn't heard; the details are freed while x is still valid; projects are
    // compared with their files before these are erased; and turn() lets queued work finish. The
    // folder for s_chosen is asked for after the clearing, which would otherwise take it away.
    void begin() {
        listener.reset();
        free_details();
        project_each_open([this](_project* each) {
            if (!each->unreadable)
                expect_asanew(each);
        });
        project_free_open();
        turn();
        searched.clear();
        for (const auto& each : fs::directory_iterator(folder))
            fs::remove_all(each);
        x = nullptr;
        text.clear();
        s_chosen = id("saved");
    }

    // Makes this the project that later verbs act on, and gives it a listener and, where missing,
    // a details box and a tree. A null project is told and stays in x, so state() then gives just
    // the files and the database.
    void watch(_project* made) {
        x = made;
        if (!x)
            return story.say("no project");
        // What data points to depends on the message: an attribute for attr_modified, an
        // itemrecord for add, delete and modified. The casts rest on the name alone, so other
        // messages are told by their bare name and their data is left untouched.
        listener = std::make_unique<Listener>([](symbol* message, void*, void* data) {
            std::string line = message->name;
            if (message == "attr_modified"_sym && data)
                line = std::string("sets ") + ((symbol*)object_method(data, "getname"_sym))->name;
            else if ((message == "add"_sym || message == "delete"_sym ||
                      message == "modified"_sym) &&
                     data)
                line += std::string(" ") + ((itemrecord*)data)->name + " in " +
                        full_pathname(((itemrecord*)data)->path);
            hear("told " + line);
        });
        listener->attach(x);
        if (!x->detailsbox)
            x->detailsbox = detailsbox_new(text);
        if (!x->projectview)
            x->projectview = treeview_new("", "");
    }

    // --- What is compared

    std::string masked(std::string all) const {
        // The test's folder and the times in generated names differ from run to run, so neither
        // may reach the comparison. A time is recognised by a year that begins with 20, with its
        // digits either parted by hyphens or run together.
        all = replaced(all, folder.string(), "~");
        static const std::regex dates(
            R"(_20\d\d-\d\d-\d\d_\d\d-\d\d-\d\d|_20\d\d\d\d\d\d_\d\d\d\d\d\d)");
        return std::regex_replace(all, dates, "_DATE");
    }
    bool opened = false; // a project, in this step
    std::string told() {
        // Queued work runs first, so that what it says still belongs to this step. The texts are
        // then taken with std::exchange(), which leaves them empty for the next.
        turn();
        std::string all = std::exchange(s_said, {});
        static const std::regex refreshed("tree refreshed\n");
        if (std::exchange(opened, false)) // the tree may have been there before the files were
            all = std::regex_replace(all, refreshed, "");
        if (const std::string lines = posted(); !lines.empty())
            all += "posted " + lines + "\n";
        if (!text.empty())
            all += "details " + std::exchange(text, {}) + "\n";
        return masked(all);
    }

    // Maps the names in the folder to what they hold. Up to 40 bytes are shown whole and more
    // become "long", so a file that grows from 41 bytes to 50 shows no change.
    ToldStory::State files() const {
        ToldStory::State all;
        for (const auto& each : fs::recursive_directory_iterator(folder)) {
            const std::string name = each.path().lexically_relative(folder);
            // Links are looked at first, as is_directory() follows them and would report a link to
            // a folder as a folder.
            if (each.is_symlink())
                all["file " + masked(name)] = "-> " + masked(fs::read_symlink(each.path()));
            else if (each.is_directory())
                all["file " + masked(name)] = "folder";
            else if (const std::string held = read(name); held.size() > 40)
                all["file " + masked(name)] = "long";
            else
                all["file " + masked(name)] = held;
        }
        return all;
    }
    // Puts the files, the database, the settings and the items into one map. Without an open
    // project it ends after the first two, since the rest has to ask x.
    ToldStory::State state() {
        ToldStory::State all = files();
        for (const auto& [folder, name] : s_listed)
            all["database"] += masked(name) + " ";
        if (!project_isopen(x))
            return all;
        describe_settings(all);
        for (const char* const each : {"devpathtype", "devpath"})
            if (object_attr_getdisabled(x, gensym(each)))
                all["disabled"] += each + std::string(" ");
        // Gives one sign per watcher, in their order: 1 for started, 0 for not started, - for an
        // empty place. Three watchers may thus read 10-.
        for (filewatcher* const each : x->folderwatchers)
            all["watched"] += each ? object_attr_getchar(each, "started"_sym) ? "1" : "0" : "-";
        for (const auto& [lower, each] : x->parts->byname)
            all["item " + std::string(each->name->name)] = describe(each);
        return all;
    }
    std::string describe(const dataspec* item) const {
        std::string all = item->kind;
        const auto say = [&](bool is, const char* word) { all += is ? word : ""; };
        say(item->toplevel, " toplevel");
        say(item->isexplicit, " explicit");
        say(item->local, " local");
        say(item->missing, " missing");
        say(item->localchanged, " localchanged");
        say(item->marked, " marked");
        say(item->document, " open");
        if (item->folder)
            all += " in " + full_pathname(item->folder->path);
        if (item->path)
            all += " always in " + full_pathname(item->path);
        if (item->dependents) {
            std::set<std::string> names;
            for (symbol* const each : keys_of(item->dependents))
                names.insert(each->name);
            all += " needed by";
            for (const std::string& each : names)
                all += " " + each;
        }
        return masked(all);
    }
    void describe_settings(ToldStory::State& all) const {
        _dictionary* const d = project_serialize(x);
        for (const char* const date : {"creationdate", "modificationdate"})
            dictionary_deleteentry(d, gensym(date));
        // The ordered kind keeps the keys as they stand in the text, and the order of items within
        // a category is one of the things compared. Plain nlohmann::json would sort them and hide
        // a change of order.
        const nlohmann::ordered_json record = nlohmann::ordered_json::parse(json(d));
        object_free(d);
        for (const auto& [key, value] : record.items())
            if (key != "contents")
                all["setting " + key] = masked(value.dump());
        // The contents are taken apart, so that a story shows which item changed: a category with
        // a.js and b.js gives one entry with the order "a.js b.js", and one more for each of the
        // two.
        for (const auto& [category, items] : record["contents"].items()) {
            std::string order;
            for (const auto& [name, item] : items.items()) {
                order += (order.empty() ? "" : " ") + name;
                all["saved " + name] = masked(item.dump());
            }
            all["category " + category] = order;
        }
    }

    // --- What is done

    void add_diskverbs() {
        auto& verbs = story.verbs;
        verbs["write"] = [this](const Words& w) { write(w[0], w[1]); };
        verbs["folder"] = [this](const Words& w) { id(w[0]); };
        // The target is written as given, without the test's folder before it. A relative one
        // therefore counts from where the link lies, and it need not exist.
        verbs["link"] = [this](const Words& w) {
            fs::create_directories((folder / w[0]).parent_path());
            fs::create_symlink(w[1], folder / w[0]);
        };
        verbs["move"] = [this](const Words& w) { fs::rename(folder / w[0], folder / w[1]); };
        verbs["erase"] = [this](const Words& w) { fs::remove_all(folder / w[0]); };
        verbs["search"] = [this](const Words& w) {
            searched.push_back(std::make_unique<Searched>(id(w[0])));
        };
        verbs["open"] = [this](const Words& w) {
            opened = true;
            watch(open(w[0].empty() ? R"({"name": "song", "readonly": 0})" : w[0]));
        };
        // Closes the project and opens what it left on disk; the empty string keeps open() from
        // writing the file anew. The listener and the details go first, since they hang on the
        // project that is about to be freed.
        verbs["again"] = [this](const Words&) {
            opened = true;
            listener.reset();
            free_details();
            object_free(x);
            watch(open(""));
        };
        verbs["load"] = [this](const Words& w) {
            // If this gives back the project already in x, its listener stays as it is and nothing
            // is attached a second time.
            if (_project* const made = project_load(w[0].c_str(), id(w[1])); made != x)
                watch(made);
        };
    }

    void answer(long value) {
        if (value)
            story.say("answers " + std::to_string(value));
    }
    void each_named(const std::string& name, const std::function<void(dataspec*)>& act) {
        if (dataspec* const found = item(x, name.c_str()))
            act(found);
        else
            story.say("no such item");
    }

    void add_fileverbs() {
        auto& verbs = story.verbs;
        verbs["add"] = [this](const Words& w) {
            dataspec* made = nullptr;
            // With an empty third word, null is passed and no category is named. The item made is
            // told if looking up the name asked for doesn't lead to it, as when it was taken in
            // under another name.
            answer(project_add_file(x, w[0].c_str(), id(w[1]),
                                    w[2].empty() ? nullptr : gensym(w[2].c_str()), &made));
            if (made && made != item(x, w[0].c_str()))
                story.say("made " + std::string(made->name->name));
        };
        verbs["addfolder"] = [this](const Words& w) { answer(project_addfolder(x, id(w[0]))); };
        verbs["delete"] = [this](const Words& w) {
            each_named(w[0], [&](dataspec* each) {
                answer(project_delete_dataspec(x, each, !w[1].empty()));
                project_changed(x);
            });
        };
        verbs["rename"] = [this](const Words& w) {
            each_named(w[0],
                       [&](dataspec* each) { project_rename_dataspec(x, each, w[1].c_str()); });
        };
        verbs["changed"] = [this](const Words& w) { // as a watcher tells
            project_filechanged(x, w[0].c_str(), w[1].empty() ? (t_pathid)0 : id(w[1]));
        };
        verbs["needs"] = [this](const Words&) { project_read_needs(x, 0); };
        verbs["missing"] = [this](const Words&) { project_check_missing(x); };
        verbs["organize"] = [this](const Words& w) { answer(project_organize(x, w[0] == "all")); };
        verbs["collect"] = [this](const Words&) { answer(project_consolidate(x, 1, 0)); };
        verbs["uncollect"] = [this](const Words&) { answer(project_consolidate(x, 0, 0)); };
        verbs["save"] = [this](const Words&) { answer(project_save_now(x)); };
        verbs["global"] = [this](const Words& w) { // an object wants the one outside
            symbol* const name = gensym(w[0].c_str());
            answer(project_setfilewantsglobal(x, name, w[1] == "1"));
            story.say("wants " + std::to_string(project_filewantsglobal(x, name)));
        };
        verbs["find"] = [this](const Words& w) { // by any of three wishes
            const uint32_t type = w[1].empty() ? 0 : fileformat_suffixtotype(w[1].c_str());
            // -1 asks without a wish, 0 for the file outside and 1 for the one inside, so one find
            // tells three lines. The last two say where the file found really was.
            for (const long wanted : {-1, 0, 1})
                story.say(located(x, w[0].c_str(), wanted, type));
        };
        verbs["copy"] = [this](const Words& w) {
            // The copy is freed at once, and x stays the project of the story. What the copying
            // left on disk shows among the files.
            _project* const copy = project_clone(x, w[0].c_str(), id(w[1]));
            story.say(copy ? "made " + std::string(copy->name->name) : "no copy");
            object_free(copy);
        };
        verbs["pack"] = [this](const Words& w) {
            answer(project_pack(x, w[0].c_str(), s_chosen, w[1].c_str()));
        };
        verbs["collective"] = [this](const Words& w) {
            std::string problem;
            answer(project_build_collective(x, w[0].c_str(), s_chosen, &problem));
            story.say("problem \"" + masked(problem) + "\"");
        };
    }

    std::vector<std::string> menu(dataspec* of) const {
        long count = 0;
        symbol** labels = nullptr;
        std::vector<std::string> all;
        project_getcontextualmenu(x, project_find_cat(gensym(of->kind)), of->name, &count, &labels);
        for (long i = 0; i < count; ++i)
            all.emplace_back(labels[i]->name);
        sysmem_freeptr(labels);
        return all;
    }
    static std::string joined(const std::vector<std::string>& words, const char* between) {
        std::string all;
        for (const std::string& each : words)
            all += (all.empty() ? "" : between) + each;
        return all;
    }
    std::vector<std::string> needed_for(catref* category, symbol* name) const {
        long count = 0;
        atom* atoms = nullptr;
        std::vector<std::string> all;
        // The array and the implicititem behind each atom are both freed here, the items first,
        // since the array holds the pointers to them. The result is sorted, so the order in which
        // the project gives them doesn't show.
        project_getimplicititemsforcategoryitem(x, category, name, &count, &atoms);
        for (long i = 0; i < count; ++i) {
            auto* const each = (implicititem*)atoms[i].value.as_obj;
            all.push_back(std::string(each->category->name->name) + "/" + each->name->name);
            sysmem_freeptr(each);
        }
        sysmem_freeptr(atoms);
        std::sort(all.begin(), all.end());
        return all;
    }
    // All that the tree in the window asks.
    void describe_tree() {
        // The functions passed in have the same shape, so one helper serves both. They hand over
        // an array of atoms, which is freed here once the names are copied out.
        const auto names = [](auto function, _project* of, catref* category) {
            long count = 0;
            atom* atoms = nullptr;
            std::vector<std::string> all;
            function(of, category, &count, &atoms);
            for (long i = 0; i < count; ++i)
                all.emplace_back(atom_getsym(atoms + i)->name);
            sysmem_freeptr(atoms);
            return all;
        };
        // Runs up to and including the count, so the index just past the last is asked for as
        // well: with 3 categories, 0 to 3. An index that gives no category is skipped.
        for (long i = 0; i <= project_getnumcategories(x); ++i) {
            catref* const category = project_getcategoryreference(x, i);
            if (!category)
                continue;
            const char *header = nullptr, *shown = nullptr, *kind = nullptr, *pathname = nullptr;
            project_getcategoryheadername(x, category, &header);
            story.say(header + (" " + std::to_string(project_getnumitemsforcategory(x, category))) +
                      ": " + joined(names(project_getexplicititemsforcategory, x, category), " "));
            for (const std::string& name : names(project_getitemsforcategory, x, category)) {
                symbol *const key = gensym(name.c_str()), *text = nullptr, *role = nullptr;
                long flags = 0;
                dataspec* const each =
                    project_getitemincategory(x, category, key, &shown, &kind, &flags);
                project_getitempathname(x, category, key, &pathname);
                const long drags = project_getdragdescription(x, category, key, &text, &role);
                story.say(std::string("  ") + shown + " " + kind + " " + std::to_string(flags) +
                          " " + masked(pathname) +
                          (drags ? " drags " + std::string(text->name) + " as " + role->name : "") +
                          " needs " + joined(needed_for(category, key), " "));
                story.say("    " + joined(menu(each), " | "));
            }
        }
    }

    void add_treeverbs() {
        auto& verbs = story.verbs;
        verbs["tree"] = [this](const Words&) { describe_tree(); };
        verbs["choose"] = [this](const Words& w) {
            each_named(w[0], [&](dataspec* each) {
                const std::vector<std::string> all = menu(each);
                // A story names the entry by its label, while the project wants its position: the
                // second entry is passed as 1. If the label isn't there, the whole menu is told
                // instead.
                const auto entry = std::find(all.begin(), all.end(), w[1]);
                if (entry == all.end())
                    return story.say("no such entry in " + joined(all, " | "));
                project_contextualmenuresult(x, project_find_cat(gensym(each->kind)), each->name,
                                             entry - all.begin());
            });
        };
        verbs["header"] = [this](const Words& w) {
            catref* category = nullptr;
            project_resolve_catname(x, w[0].c_str(), &category);
            project_headercontextualmenuresult(x, category, std::stol(w[1]));
        };
        verbs["drag"] = [this](const Words& w) { // onto a category, and before an item
            catref* category = nullptr;
            project_resolve_catname(x, w[2].c_str(), &category);
            symbol* const before = w[3].empty() ? nullptr : gensym(w[3].c_str());
            auto* const tree = (treeview*)x->projectview;
            tree->dragrole = gensym(w[1].c_str());
            tree->name = gensym(w[0].c_str());
            // With the word "other", the drag comes from a tree that isn't the project's own. It
            // is made for this drag alone, with the same role and name.
            void* const source = w[4] == "other" ? (void*)treeview_new(w[1], w[0]) : tree;
            _jdrag* const drag = jdrag_new();
            jdrag_addsource(drag, source, nullptr);
            if (project_item_acceptsdrag(x, category, before, drag))
                answer(project_item_dragdrop(x, category, before, drag));
            else
                story.say("not accepted");
            // The drag still refers to its source, so it has to be forgotten before the other tree
            // is freed.
            jdrag_new(); // which forgets it
            if (source != tree)
                object_free(source);
        };
        verbs["parents"] = [this](const Words& w) { // a link in the details of an item
            auto* const tree = (treeview*)x->projectview;
            // The link itself carries no more than showparents, so the item it is about is first
            // made the selection of the tree.
            tree->dragrole = gensym(w[0].c_str());
            tree->name = gensym(w[1].c_str());
            atom link = symbol_atom("showparents");
            project_linkaction(x, 1, &link);
        };
        verbs["reselect"] = [this](const Words& w) { // as when the tree is made anew
            project_regenerate_cacheselection(x, nullptr, gensym(w[0].c_str()));
            project_regenerate_restoreselection(x);
        };
        verbs["select"] = [this](const Words& w) {
            catref* category = nullptr;
            project_resolve_catname(x, w[0].c_str(), &category);
            if (w[1].empty())
                project_headeritemselected(x, category);
            else
                project_categoryitemselected(x, category, gensym(w[1].c_str()));
        };
        verbs["press"] = [this](const Words& w) { // the Delete key
            catref* category = nullptr;
            project_resolve_catname(x, w[0].c_str(), &category);
            project_deleteitem(x, category, gensym(w[1].c_str()));
        };
        verbs["drop"] = [this](const Words& w) { // on a row or between: category, item, files
            catref* category = nullptr;
            project_resolve_catname(x, w[0].c_str(), &category);
            std::vector<atom> paths;
            for (size_t i = 2; i < w.size() && !w[i].empty(); ++i)
                paths.push_back(symbol_atom((folder / w[i]).c_str()));
            symbol* const at = w[1] == "-" ? nullptr : gensym(w[1].c_str());
            const long count = (long)paths.size();
            // A refusal is told but the drop is still tried, so a story shows what both calls make
            // of the same files.
            if (!project_candropfiles(x, category, at, count, paths.data()))
                story.say("can't be dropped there");
            answer(project_dropfiles(x, category, at, count, paths.data()));
        };
    }

    void add_settingverbs() {
        auto& verbs = story.verbs;
        verbs["set"] = [this](const Words& w) {
            symbol* const name = gensym(w[0].c_str());
            std::vector<atom> atoms = atoms_from_text(w[1]);
            object_attr_setvalueof(x, name, (long)atoms.size(), atoms.data());
            // The global describe() is meant, which the member of that name would otherwise hide.
            // It reads the attribute after the call, so a value that the project changed or turned
            // down is seen.
            story.say("is " + masked(::describe(x, w[0].c_str())));
        };
        verbs["commands"] = [this](const Words&) {
            for (const char* const each :
                 {"showprojectfolder", "showprojectinspector", "projectsearchpaths",
                  "showopenactions", "consolidate", "snapshot", "deconsolidate", "savecoll",
                  "dupeproject", "exportkdev", "projectviewmode", "addnewfile", "addexistingfile",
                  "showitemdetails", "reloadproject"})
                if (!object_commandenabled(x, gensym(each)))
                    story.say(std::string("disabled ") + each);
        };
        // The project may be replaced, so the listener and the details are taken off beforehand.
        // After turn() has run what was queued, x is taken from the open projects again; with
        // several open, it ends up as the last one visited.
        verbs["reload"] = [this](const Words&) {
            listener.reset();
            free_details();
            object_method_typed(x, "reloadproject"_sym, 0, nullptr, nullptr);
            turn();
            project_each_open([this](_project* each) { watch(each); });
        };
        verbs["run"] = [this](const Words& w) {
            atom result{};
            object_method_typed(x, gensym(w[0].c_str()), 0, nullptr, &result);
            // A result of 1 leaves no line, since answer() keeps silent on 0. A method that gives
            // 0 is told as "answers -1".
            answer(atom_getlong(&result) - 1);
        };
        verbs["slots"] = [this](const Words&) {
            // Goes one past the size, so the edge is seen too: with a size of 2, slots 0 to 3 are
            // asked. The values set before the calls remain where a call fills nothing in, so
            // flags may read -1.
            for (long i = 0; i <= project_pathslot_getprefsize(x) + 1; ++i) {
                symbol *name = ps_, *path = ps_;
                long flags = -1;
                project_pathslot_getname(x, i, &name);
                project_pathslot_getpath(x, i, &path);
                project_pathslot_getflags(x, i, &flags);
                story.say(std::to_string(i) + " " + name->name + " | " + masked(path->name) +
                          " | " + std::to_string(flags) +
                          (project_pathslot_isfirst(x, i) ? " fixed" : ""));
            }
            long count = 0;
            t_pathid* ids = nullptr;
            project_getsearchpath(x, &count, &ids);
            std::string all;
            for (long i = 0; i < count; ++i)
                all += " " + full_pathname(ids[i]);
            sysmem_freeptr(ids);
            story.say("searches" + masked(all));
            const sysmem_handle lines = project_pathslot_listpaths(x);
            // A handle points to a pointer to the text, hence the star; a null handle counts as an
            // empty list. The line breaks become spaces to keep the answer on one line.
            std::string listed = lines ? *lines : "";
            std::replace(listed.begin(), listed.end(), '\n', ' ');
            sysmem_freehandle(lines);
            story.say("lists " + masked(listed));
        };
        // A name that exists in the test's folder becomes its full pathname. Other text is passed
        // on as it is, so a slot can also get a path that leads nowhere. The empty name is kept
        // out, because the folder joined with nothing is the folder itself and exists.
        const auto place = [this](const std::string& name) {
            return gensym(fs::exists(folder / name) && !name.empty()
                              ? full_pathname(id(name)).c_str()
                              : name.c_str());
        };
        // The verb holds a copy of place, since the local one is gone by the time a story runs.
        verbs["addslot"] = [this, place](const Words& w) {
            project_pathslot_addslot(x, std::stol(w[0]), place(w[1]), std::stol(w[2]),
                                     gensym(w[3].c_str()));
        };
        verbs["setslot"] = [this, place](const Words& w) {
            const long slot = std::stol(w[0]);
            if (w[1] == "path")
                project_pathslot_setpath(x, slot, place(w[2]));
            else if (w[1] == "flags")
                project_pathslot_setflags(x, slot, std::stol(w[2]));
            else if (w[1] == "name")
                project_pathslot_setname(x, slot, gensym(w[2].c_str()));
            else
                project_pathslot_removeslot(x, slot);
        };
        verbs["rebuild"] = [this](const Words&) { project_pathcache_rebuild(x); };
    }

    // Does nothing without an open project, so it may be called more than once. The pointers are
    // emptied before the objects are freed, so the project can't reach a dead view while that
    // happens.
    void free_details() {
        if (!project_isopen(x))
            return;
        object_free(std::exchange(x->detailsbox, nullptr));
        object_free(std::exchange(x->projectview, nullptr));
    }

    ToldStory story;
    void* application = nullptr;
    _project* x = nullptr;
    std::string text; // in its window's details
    std::unique_ptr<Listener> listener;
    // Hides the private list of the same name in ProjectTest. What the search verb adds lasts
    // until begin() clears it, which is before the folders are erased.
    std::vector<std::unique_ptr<Searched>> searched;
    const KeptDesktop desktop;
    // Copied when the fixture is constructed, and so before SetUp() changes the tables.
    const window_calls windows = g_windows;
    const kernel_upcalls upcalls = g_upcalls;
};

} // namespace

TEST_P(ProjectStories, EndAsTheyDid) {
    story.tell("tests/packages/projects/stories/" + GetParam() + ".txt");
}

// There is one test per story that stories_in() finds, so a new story needs no code here. Its name
// becomes part of the test's name, for which GoogleTest takes letters, digits and underscores and
// allows no duplicates.
INSTANTIATE_TEST_SUITE_P(, ProjectStories,
                         testing::ValuesIn(stories_in("tests/packages/projects/stories")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
