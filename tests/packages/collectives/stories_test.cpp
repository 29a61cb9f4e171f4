// What collectives hold after they were written, opened, searched and merged into folders, whole:
// see support/toldstory.h.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/files.h"
#include "packages/collectives/merging.h"
#include "packages/collectives/record.h"
#include "packages/packages.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <fstream>
#include <iterator>
#include <map>
#include <optional>
#include <regex>
#include <set>

namespace {

// Packs a word into a type with the first character in the highest byte: "TEXT" gives 0x54455854.
// Shorter words are filled up with spaces, longer ones are cut after four characters, and an empty
// word gives 0, which "find" takes as no type asked for.
uint32_t type_in(const std::string& word) { // four characters, or none
    uint32_t type = 0;
    for (size_t i = 0; i < 4 && !word.empty(); ++i)
        type = type << 8 | (uint8_t)(i < word.size() ? word[i] : ' ');
    return type;
}

// Undoes type_in(), except that the filling spaces stay: "mid" comes back as "mid ". Nothing
// changes the type within the loop, so testing it there only stops the loop for 0, which leaves
// the text empty and so gives "none".
std::string text_of(uint32_t type) {
    std::string text;
    for (int shift = 24; shift >= 0 && type; shift -= 8)
        text += (char)(type >> shift);
    return text.empty() ? "none" : text;
}

// Takes the file over: it is closed here, so the caller may neither use nor close it afterwards.
std::string content_of(sysfile* file) {
    uint64_t size = 0;
    sysfile_geteof(file, &size);
    // Made at its full length before the read, which writes straight into the string's own buffer.
    std::string text(size, 0);
    sysfile_read(file, &size, text.data());
    sysfile_close(file);
    return text;
}

// Runs one story for each parameter, the name of a text file without its ending. The verbs are
// small functions that the add_ methods put into the story. They share the fields at the end of
// the class: a verb such as "open" leaves a collective there, and later ones look it up by the
// name it was opened with.
class CollectiveStories : public FolderTest, public testing::WithParamInterface<std::string> {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        FolderTest::SetUp();
        // Copied before packages_fillupcalls(), so that TearDown() can put the table back as it
        // stood before this test.
        before = g_upcalls;
        packages_fillupcalls();
        xpcoll_init();
        story.files = [this] { return files(); };
        story.preparing = {"write", "erase"};
        // Objects are let go before the files they may have come from. The folder itself stays,
        // only its contents are removed, so its path holds for the whole test.
        story.begin = [this] {
            forget();
            for (const auto& each : std::filesystem::directory_iterator(folder))
                std::filesystem::remove_all(each);
        };
        // Nothing posted must stay an empty text: with the word "posted" put in front, silence
        // would look like a message.
        story.told = [this] {
            const std::string lines = posted();
            return lines.empty() ? lines : masked("posted " + lines + "\n");
        };
        story.state = [this] { return state(); };
        add_writing();
        add_reading();
        add_merging();
    }
    // The reverse of SetUp(): the objects go while the upcalls and the folder are still there.
    void TearDown() override {
        forget();
        g_upcalls = before;
        FolderTest::TearDown();
    }
    // Lets go of what a story has left over. It runs at the start of a story and again in
    // TearDown(), so it has to leave nothing behind that could be freed twice: the map is emptied
    // and `written` becomes null.
    void forget() {
        searched.reset();
        for (auto& [name, x] : open)
            object_free(x);
        open.clear();
        if (written)
            object_free(std::exchange(written, nullptr));
    }

    void answer(long value) { story.say("answers " + std::to_string(value)); }

    // Replaces what differs from run to run, so that told texts can be compared: the folder's path
    // becomes "~", "_coll_u12" becomes "_coll_", and hexadecimal numbers behind "xpcoll" and
    // "directory for" go.
    std::string masked(std::string text) const {
        text = replaced(text, folder.string(), "~");
        static const std::regex dates(R"(discarded_[-0-9_]+)"), records("xpcoll [0-9a-f]+"),
            ends(R"(directory for [0-9a-f]+)"), unique(R"(_coll_u\d+)");
        text = std::regex_replace(text, dates, "discarded_today");
        text = std::regex_replace(text, records, "xpcoll");
        text = std::regex_replace(text, ends, "directory for");
        return std::regex_replace(text, unique, "_coll_");
    }

    // Maps regular files to their whole content, under keys such as "file ~/a.txt". Files ending
    // in .zbf and those whose own name starts with a dot are left out. A file within a folder that
    // starts with a dot still counts, as only the last part of the path is looked at.
    ToldStory::State files() const {
        ToldStory::State all;
        for (const auto& each : std::filesystem::recursive_directory_iterator(folder))
            if (each.is_regular_file() && each.path().extension() != ".zbf" &&
                !each.path().filename().string().starts_with(".")) {
                std::ifstream file(each.path());
                all["file " + masked(each.path().string())] = {std::istreambuf_iterator<char>(file),
                                                               {}};
            }
        return all;
    }
    // What lies in the program's own folder until it ends.
    std::string temporary() const {
        char place[PATH_NAME_SIZE] = "";
        path_toabsolutesystempath(path_tempfolder(), "", place);
        // A set, because a directory is walked in no promised order, and because names may become
        // equal once their numbers are gone: "u17_a" and "u18_a" are both told as "u_a".
        std::set<std::string> names;
        for (const auto& each : std::filesystem::recursive_directory_iterator(place))
            names.insert(std::regex_replace(masked(each.path().lexically_relative(place)),
                                            std::regex("u[0-9]+_"), "u_")); // a name for once
        std::string all;
        for (const std::string& each : names)
            all += (all.empty() ? "" : " ") + each;
        return all;
    }
    // One text for each thing that can change: the files, the temporary folder, and for an open
    // collective a line of its own and one for each entry. With "a.zbf" open, the keys are
    // "a.zbf", "a.zbf 0", "a.zbf 1" and so on.
    ToldStory::State state() {
        ToldStory::State all = files();
        all["temporary"] = temporary();
        for (const auto& [name, x] : open) {
            all[name] = "hidden " + std::to_string(x->hidden) + " references " +
                        std::to_string(x->references) + " conflicts " +
                        std::to_string(xpcoll_numconflicts(x)) + " unresolved " +
                        std::to_string(xpcoll_numunresolvedconflicts(x));
            // Numbers follow the order of the linked list, so entries that merely change places
            // also show.
            long place = 0;
            for (const linklistelem* e = xpcoll_getentries(x)->head; e; e = e->next)
                all[name + " " + std::to_string(place++)] = describe((xpcentry*)e->thing);
        }
        return all;
    }
    // Name, lookup name, type, size, offset, flags, date and action are told for any entry. The
    // groups after them appear when at least one of their fields is set, and then whole, so a 0
    // among them is told too.
    std::string describe(const xpcentry* entry) const {
        std::string text = entry->name ? entry->name->name : "(no name)";
        text += " (" + std::string(entry->lookupname ? entry->lookupname->name : "") + ") " +
                text_of(entry->type) + " " + std::to_string(entry->size) + " at " +
                std::to_string(entry->offset) + " flags " + std::to_string(entry->flags) +
                " date " + std::to_string(entry->date) + " action " +
                std::to_string(xpcentry_mergeaction(entry));
        if (entry->restype || entry->resid || entry->resname)
            text += " resource " + text_of(entry->restype) + " " + std::to_string(entry->resid) +
                    " " + (entry->resname ? entry->resname->name : "");
        if (entry->author || entry->creator || entry->creatorversion || entry->compression ||
            entry->checksum || entry->version)
            text += " by " + std::string(entry->author ? entry->author->name : "") + " " +
                    text_of(entry->creator) + " " + std::to_string(entry->creatorversion) + " " +
                    std::to_string(entry->compression) + " " + std::to_string(entry->checksum) +
                    " " + std::to_string(entry->version);
        // The date on disk decides whether this is told but isn't told itself, only the size is.
        if (entry->diskdate)
            text += " on disk " + std::to_string(entry->disksize);
        return text + (xpcentry_isconflict(entry) ? " conflict" : "");
    }
    // An open collective is known by its volume, or by the folder in its `extraction` field,
    // before the path is tried as a plain folder. Path 0 is kept out of both comparisons, where it
    // would match a field that is still 0, and ends as "nowhere", like a path that has no name.
    std::string place_of(t_pathid path) const {
        for (const auto& [name, x] : open)
            if (path && x->volume == path)
                return name;
            else if (path && x->extraction == path)
                return name + " on disk";
        char pathname[PATH_NAME_SIZE] = "";
        return path && !path_topathname(path, "", pathname) ? masked(pathname) : "nowhere";
    }

    void add_writing() {
        auto& verbs = story.verbs;
        verbs["write"] = [this](const Words& w) { write(w[0], w[1]); };
        verbs["erase"] = [this](const Words& w) { std::filesystem::remove_all(folder / w[0]); };
        // There is one `written` at a time, so a story has to "end" a collective before it begins
        // another.
        verbs["begin"] = [this](const Words& w) {
            answer(xpcoll_beginwrite(w[0].c_str(), id(), &written));
        };
        verbs["add"] = [this](const Words& w) { // name, text, type, flags, date, resource, id
            const sysmem_handle data = sysmem_newhandle(0);
            sysmem_ptrandhand(w[1].data(), data, w[1].size());
            // An empty word counts as 0, since std::stol throws on one.
            const auto number = [&w](size_t i) { return w[i].empty() ? 0L : std::stol(w[i]); };
            // The words come in another order than the arguments: resource and id, words 5 and 6,
            // go before flags and date, words 3 and 4.
            xpcentry* const made =
                xpcoll_addhandle(written, data, w[0].c_str(), type_in(w[2]), type_in(w[5]),
                                 number(6), number(3), (uint32_t)number(4));
            story.say(made ? describe(made) : "refused");
            // The handle belongs to this verb and is freed whether the entry was made or refused.
            sysmem_freehandle(data);
            last = made;
        };
        // Sets fields of the entry that "add" made last. Unlike there, the three numbers must be
        // given, since std::stoi throws on an empty word.
        verbs["adorn"] = [this](const Words& w) { // author, creator, and numbers
            last->author = gensym(w[0].c_str());
            last->creator = type_in(w[1]);
            last->creatorversion = std::stoi(w[2]);
            last->compression = std::stoi(w[3]);
            last->version = std::stoi(w[4]);
            last->resname = gensym(w[5].c_str());
        };
        // Tells two things: what opening the file answered, and then the entry or "refused". A
        // file that couldn't be opened is "refused" without asking the collective.
        verbs["addfile"] = [this](const Words& w) {
            sysfile* file = nullptr;
            answer(path_opensysfile(w[0].c_str(), id(), &file, SYSFILE_READ));
            xpcentry* const made =
                file ? xpcoll_addfilehandle(written, w[0].c_str(), file, type_in("TEXT"), 9, 0)
                     : nullptr;
            story.say(made ? describe(made) : "refused");
            if (file)
                sysfile_close(file);
        };
        // Works on the raw bytes of the file. A new tag as long as the old one leaves what follows
        // at its place; another length would move it.
        verbs["retag"] = [this](const Words& w) { // a field becomes another one
            std::string bytes = replaced(read(w[0]), w[1], w[2]);
            write(w[0], bytes);
        };
        // Doesn't free the collective: `written` stays set until "end" or forget().
        verbs["cancel"] = [this](const Words&) { xpcoll_cancelwrite(written); };
        verbs["end"] = [this](const Words&) {
            answer(xpcoll_endwrite(written));
            object_free(std::exchange(written, nullptr));
        };
    }

    void add_reading() {
        auto& verbs = story.verbs;
        verbs["open"] = [this](const Words& w) { // and its directory is told with "debug"
            xpcoll_setdebug(w[1] == "debug");
            if (w[1] == "debug")
                testing::internal::CaptureStderr();
            // When opening fails, nothing enters the map, and later verbs that look up this name
            // with open.at() throw.
            if (xpcoll* const x = xpcoll_open(w[0].c_str(), id(), type_in("zb@c"), 0, 0, nullptr)) {
                xpcoll_reference(x);
                open[w[0]] = x;
            }
            // Has to ask the same as the test above: googletest allows one capture of stderr at a
            // time, so each that was started must also be fetched.
            if (w[1] == "debug")
                for (const std::string& line : lines_of(testing::internal::GetCapturedStderr()))
                    if (!line.starts_with("["))
                        story.say("log " + masked(line));
            xpcoll_setdebug(0);
        };
        verbs["openfile"] = [this](const Words& w) { // any file is one entry of its type
            sysfile* file = nullptr;
            answer(path_opensysfile(w[0].c_str(), id(), &file, SYSFILE_READ));
            // A collective that could be opened keeps the file, so it isn't closed here. Only when
            // none was made does the file still belong to this verb.
            if (xpcoll* const x =
                    xpcoll_opensysfile(w[0].c_str(), type_in(w[1]), file, 0, 0, nullptr)) {
                xpcoll_reference(x);
                open[w[0]] = x;
            } else if (file) {
                sysfile_close(file);
            }
        };
        // The third word decides: "find" passes 0 as the second argument and others pass 1, and
        // "free" also frees what came back. Nothing is kept in `open`, so forget() doesn't reach a
        // collective that was made here.
        verbs["named"] = [this](const Words& w) { // data that has a name for a minute
            const sysmem_handle data = sysmem_newhandle(0);
            sysmem_ptrandhand(w[1].data(), data, w[1].size());
            xpcoll* const x = xpcoll_fromnameddata(data, w[2] != "find", w[0].c_str());
            story.say(x ? "there" : "none");
            if (x && w[2] == "free")
                object_free(x);
            sysmem_freehandle(data);
        };
        // What every function says that looks for a name, in all of them and in one.
        verbs["find"] = [this](const Words& w) { // name, type, collective
            const uint32_t type = type_in(w[1]);
            // The word "null" stands for no name at all. The calls that are made with it
            // nevertheless are those that open a file and get an entry by type.
            const char* const name = w[0] == "null" ? nullptr : w[0].c_str();
            const auto volume = w[2].empty() ? (t_pathid)0 : xpcoll_getvol(open.at(w[2]));
            t_pathid path = 0;
            uint32_t found = 0;
            // Starts as neither 0 nor 1, so a search that succeeds without setting it is told as
            // spare.
            long spare = -1;
            const long failed =
                name ? xpcoll_filesearch(name, volume, &path, &found, &type, type ? 1 : 0, &spare)
                     : 1;
            story.say(failed ? "search: none"
                             : "search: " + text_of(found) + " in " + place_of(path) +
                                   (spare ? ", spare" : ""));
            fileinfo info{};
            if (name && !xpcoll_gettype(name, volume, &type, type ? 1 : 0, &info))
                story.say("type: " + text_of(info.type));
            sysfile* file = nullptr;
            if (volume && !xpcoll_openfile(name, volume, &file, SYSFILE_READ) && file)
                story.say("holds: " + content_of(file));
            // The rest asks one collective for its entries, so a search through all of them ends
            // here.
            if (!volume)
                return;
            xpcoll* const x = open.at(w[2]);
            if (const xpcentry* const entry =
                    xpcoll_gettypenamedentry(x, name ? gensym(name) : nullptr, type))
                story.say("entry: " + describe(entry));
            if (const t_pathid disk = name ? xpcoll_ondisk(name, volume) : (t_pathid)0)
                story.say("on disk: " + place_of(disk));
            if (!name)
                return;
            xpcentry** matching = nullptr;
            long count = -1;
            xpcoll_getmatchingentries(x, gensym(name), &matching, &count);
            story.say("matching " + std::to_string(count));
            // The array was allocated by the call, and is freed here whatever the count.
            sysmem_freeptr(matching);
            story.say("flags " + std::to_string(xpcoll_getentryflags(x, gensym(name))));
        };
        verbs["flags"] = [this](const Words& w) {
            xpcoll_setentryflags(open.at(w[0]), gensym(w[1].c_str()), std::stol(w[2]));
        };
        verbs["rename"] = [this](const Words& w) {
            xpcoll_renameentry(open.at(w[0]), gensym(w[1].c_str()), gensym(w[2].c_str()));
        };
        verbs["about"] = [this](const Words& w) {
            xpcoll* const x = open.at(w[0]);
            char name[FILE_NAME_SIZE] = "";
            answer(xpcoll_voltoname(xpcoll_getvol(x), name));
            story.say(std::string(name) + " in " + place_of(xpcoll_getpath(x)) + ", source " +
                      std::to_string(xpcoll_sourcetype("", xpcoll_getvol(x))) + ", spare " +
                      std::to_string(xpcoll_haslowpriority(x)));
        };
        // Gives back the reference that "open" or "openfile" took, and forgets the pointer, so
        // that forget() doesn't free it again.
        verbs["close"] = [this](const Words& w) {
            xpcoll_dereference(open.at(w[0]));
            open.erase(w[0]);
        };
    }

    void add_merging() {
        auto& verbs = story.verbs;
        // An earlier one is destroyed before the new one is made, so one folder at a time is
        // searched this way, until the next "search" or forget().
        verbs["search"] = [this](const Words& w) { searched.emplace(id(w[0])); };
        verbs["date"] = [this](const Words& w) { // a file, and when it was changed
            path_setfilemoddate(w[1].c_str(), id(w[0]), date_toutc(std::stoull(w[2])));
        };
        verbs["compare"] = [this](const Words& w) {
            answer(xpcoll_initmerge(open.at(w[0]), std::stol(w[1])));
        };
        // Tells how many entries have this action after the change, not before it.
        verbs["choose"] = [this](const Words& w) { // entry, action
            xpcoll* const x = open.at(w[0]);
            xpcentry* const entry = xpcoll_getnamedentry(x, gensym(w[1].c_str()));
            if (!entry)
                return story.say("none");
            xpcentry_setmergeaction(entry, std::stol(w[2]));
            story.say("so many " + std::to_string(xpcoll_nummergeaction(x, std::stol(w[2]))));
        };
        verbs["merge"] = [this](const Words& w) { // into a folder, flags
            answer(xpcoll_merge(open.at(w[0]), nullptr, id(), w[1].c_str(), std::stol(w[2])));
        };
    }

    ToldStory story;
    std::map<std::string, xpcoll*> open;
    xpcoll* written = nullptr;
    // What the latest "add" made, or null if it was refused. "adorn" writes through it, so it must
    // follow an accepted "add" and come before "end", which frees the collective.
    xpcentry* last = nullptr;
    std::optional<Searched> searched;
    kernel_upcalls before;
};

} // namespace

TEST_P(CollectiveStories, EndAsTheyDid) {
    story.tell("tests/packages/collectives/stories/" + GetParam() + ".txt");
}

// Every story in the folder becomes a test of the same name, so a new one needs no change here.
// Googletest takes only letters, digits and underscores in such names, and so must the files.
INSTANTIATE_TEST_SUITE_P(, CollectiveStories,
                         testing::ValuesIn(stories_in("tests/packages/collectives/stories")),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
