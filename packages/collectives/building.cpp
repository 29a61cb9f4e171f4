// Puts a patcher and all that it needs into a collective.
#include "files/searchpath/collectivefolders.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/collectives/record.h"
#include "packages/dependencies.h"
#include "packages/files.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "patcher/windowcalls.h"
#include "platform/desktop.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysinfo.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

// Builds a collective by saving one patcher into it as text and then adding the files, folders,
// bundles and packages that it needs. The needs are copied out of the dependency list first,
// because events handled during dialogs and progress may change that list. Single files go in
// directly, patchers among them with the paths of packed files cut down to names; folders and
// bundles pass through a temporary archive. The first thing that can't be added ends the build and
// leaves a problem text in the collective's tables. A cancel leaves no such text, so that the
// closing message stays away.
constexpr uint32_t FOLDER = filetype("fold"), EXTERNAL = filetype("iLaX"),
                   PACKAGE = filetype("pkg@");

// An entry of the list, which may change while events are handled.
struct Need {
    std::string name;
    uint32_t type;
    t_pathid path;          // of the folder that holds it; 0: not found
    std::string subfolders; // of a package: its name and theirs, with "_" between them

    // For plain pairs of name and folder. `info` starts at zero, so a lookup that fills in nothing
    // leaves the type 0, which is then handled as neither folder, package nor external.
    Need(symbol* name, t_pathid path) : name(name->name), path(path) {
        fileinfo info{};
        path_extendedfileinfo(name->name, path, &info, nullptr, 0, 1);
        type = info.type;
    }
    explicit Need(void* entry)
        : name(object_attr_getsym(entry, "name"_sym)->name),
          type((uint32_t)object_attr_getlong(entry, "type"_sym)),
          path((t_pathid)object_attr_getlong(entry, "path"_sym)) {
        atom* sources = nullptr;
        long count = 0;
        // Only packages have sources that matter here. The array is the caller's to free, and just
        // its first atom is used: one text with the package's name and the chosen folders.
        if (type != PACKAGE || object_attr_getvalueof(entry, "sources"_sym, &count, &sources))
            return;
        if (count)
            subfolders = atom_getsym(sources)->name;
        sysmem_freeptr(sources);
    }
};

// Files that are packed, by the names with folders that patchers may have for them. These lead to
// the originals as long as there are any.
class PackedNames {
public:
    // Runs in two passes. The second leads the original path of a copied file to the same entry,
    // but only when the copy is packed; otherwise a path would be cut down to a name that the
    // collective doesn't hold.
    PackedNames(const std::vector<Need>& needs, void* client) {
        char whole[PATH_NAME_SIZE];
        std::unordered_set<std::string> packed;
        // A negative path rules out 0, which is not found, and open collectives, whose numbers
        // start at 10. Folders and packages are left out because they are stored under other
        // names, as archives.
        for (const Need& each : needs)
            if (each.path < 0 && each.type != FOLDER && each.type != PACKAGE &&
                !path_topathname(each.path, each.name.c_str(), whole)) {
                add(whole, each.name);
                packed.insert(each.name);
            }
        for (const auto& [original, copy] : project_copies(client))
            if (packed.contains(copy))
                add(original.c_str(), copy);
    }

    // The text of a patcher as it finds them in there.
    std::string put_into(const std::string& patcher) const {
        // `copied` is how far the input has been dealt with. Each hit appends what lies between
        // there and the path, then the bare name, and moves `copied` behind the path. The last
        // line appends the rest, so a text without hits comes back unchanged.
        std::string text;
        size_t copied = 0;
        // Once in each word: a picture that is stored in a patcher is one, with many slashes.
        for (size_t slash = patcher.find('/'); slash != patcher.npos;
             slash = patcher.find('/', patcher.find_first_of("\" ", slash))) {
            // The word begins after the nearest quote or space. When there is none, npos + 1 wraps
            // to 0, the start of the text.
            size_t at = patcher.find_last_of("\" ", slash) + 1;
            if (!patcher.compare(at, strlen("file://"), "file://"))
                at += strlen("file://");
            // A path with spaces spans several words. Once "/a/my b/c.wav" is replaced as a whole,
            // the search still meets the slash in b/c.wav, whose word begins before `copied`;
            // replacing there would garble the text.
            if (at < copied)
                continue;
            // Names may have spaces in them.
            for (size_t end = slash;
                 (end = patcher.find_first_of("\"\\ ,;", end)) - at < PATH_NAME_SIZE; ++end) {
                // Tries longer and longer candidates. In "/a/my b.wav" it looks up /a/my first,
                // goes on past the space and finds the whole path at the quote. If there is no
                // further end, npos minus `at` is huge and the loop stops.
                const auto known = names.find(patcher.substr(at, end - at));
                if (known != names.end()) {
                    text.append(patcher, copied, at - copied) += known->second;
                    copied = end;
                }
                // A quote or backslash can't be part of the path in the stored text, so the search
                // ends there. A space, comma or semicolon may belong to the name.
                if (known != names.end() || strchr("\"\\", patcher[end]))
                    break;
            }
        }
        return text.append(patcher, copied);
    }

private:
    // Enters up to three spellings of one path, since a patcher may hold any of them. A spelling
    // that can't be made, or comes out empty, is skipped.
    void add(const char* pathname, const std::string& name) {
        char written[PATH_NAME_SIZE];
        for (const long type : {PATH_TYPE_ABSOLUTE, PATH_TYPE_BOOT, PATH_TYPE_TILDE})
            if (!path_nameconform(pathname, written, PATH_STYLE_SLASH, type) && *written)
                names[written] = name;
    }

    std::unordered_map<std::string, std::string> names;
};

// The same for all that are built of one patcher, or in the place of one another.
uint64_t identity_for(const xpcoll* x, _jpatcher* patcher) {
    // A collective that replaces another keeps its identity, even when it is built from a
    // different patcher.
    if (const uint64_t replaced = collective_identity(x->target->name))
        return replaced;
    const symbol* const path = object_attr_getsym(patcher, "filepath"_sym);
    // Host and path together tell apart patchers that lie in the same place on two computers. A
    // patcher without a path gets the time instead, so builds of it in different seconds start
    // from different texts.
    const std::string source = sysinfo_gestalt_get_hostname()->name + std::string(":") +
                               (*path->name ? path->name : std::to_string(systime_seconds()));
    // With bit 32 set the result is never 0 either, which add_patcher takes to mean that there is
    // no identity yet.
    return (uint64_t)1 << 32 | // more than any size
           objectfiles_sumoftext(source.c_str(), (long)source.size());
}

// Adds entries to one collective and shows progress as long as it lives. It only refers to the
// list of needs, which must outlive it and stay unchanged, and it doesn't free the collective.
// Patchers go in before needs, so that a need with the name of such a patcher counts as present.
class Builder {
public:
    // The client has the errors.
    Builder(void* client, xpcoll* collective, const std::vector<Need>& needs)
        : client(client), collective(collective), needs(needs), packed(needs, client),
          progress(g_windows.progress_new(str_tr("Building the collective"))) {}
    ~Builder() { g_windows.progress_free(progress); }
    // A copy would free the same progress window a second time.
    Builder(const Builder&) = delete;

    // False after a line in the console, or when the user has cancelled.
    bool add_patcher(_jpatcher* patcher) {
        // Set once: when several patchers go into one collective, the first decides. Without a
        // target it stays 0.
        if (uint64_t& identity = collective->tables->identity; !identity && collective->target)
            identity = identity_for(collective, patcher);
        const sysmem_handle text = sysmem_newhandle(0);
        const bool saved =
            text && !object_method(patcher, "savetohandle"_sym, text) && sysmem_handlesize(text);
        if (saved)
            put_packednames(text);
        symbol* name = ps_;
        // The first of the three that isn't empty becomes the entry's name.
        for (symbol* const attribute : {"filename"_sym, "name"_sym, "title"_sym})
            if (symbol* const value = object_attr_getsym(patcher, attribute); !*name->name && value)
                name = value;
        // Done only after the patcher has been saved, so that a failed save leaves the earlier
        // entry alone. The index must be marked as outdated because it no longer matches the list.
        if (xpcentry* const needed = saved ? xpcoll_getnamedentry(collective, name) : nullptr) {
            linklist_deleteobject(collective->entries, needed); // by a patcher that came before
            collective->tables->indexed = false;
        }
        const bool added =
            saved && xpcoll_addhandle(collective, text, name->name, filetype("JSON"), 0, 0,
                                      XPCENTRY_FLAG_LOAD | XPCENTRY_FLAG_TOPLEVEL,
                                      (uint32_t)systime_seconds());
        if (text)
            sysmem_freehandle(text);
        return added || fail(name->name, saved ? "can't be written" : "can't be saved");
    }

    bool add_needs() {
        // Folders are located before the loop, so that a file is recognised as part of one
        // wherever the folder stands in the list. A folder that isn't found gives 0 and covers
        // nothing.
        std::vector<t_pathid> folders;
        for (const Need& each : needs)
            if (each.type == FOLDER)
                folders.push_back(folder_of(each));
        for (size_t i = 0; i < needs.size(); ++i) {
            // The bar is divided by the number of needs, not by their size. Of 4 needs, the third
            // has `before` 0.5 and `share` 0.25, so going(0.4) shows 0.6.
            before = (double)i / (double)needs.size();
            share = 1.0 / (double)needs.size();
            current = needs[i].name;
            // A folder that lies inside another needed folder isn't passed over by this test, as
            // its own type exempts it.
            const bool packed = needs[i].path < 0 && needs[i].type != FOLDER &&
                                std::any_of(folders.begin(), folders.end(), [&](t_pathid folder) {
                                    return folder && path_inpath(needs[i].path, folder);
                                });
            if (!packed && !is_in(needs[i]) && !add(needs[i])) // else it comes with its folder
                return false;
        }
        return true;
    }

    bool fail(const std::string& name, const char* problem) {
        // A cancel makes the running step fail as well, and that isn't a problem to report.
        if (cancelled)
            return false;
        collective->tables->problem = "\"" + name + "\" " + problem;
        object_error(client.x, "can't build the collective: %s",
                     collective->tables->problem.c_str());
        return false;
    }

private:
    // Another patcher in there needs it, too.
    bool is_in(const Need& need) const {
        // Only the name counts, not the place: of two needed files with the same name, the first
        // one stands for both. Files and externals are found by the bare name, folders and
        // packages by the one with the suffix.
        for (const char* suffix : {"", "/zipfolder"})
            if (xpcoll_getnamedentry(collective, gensym((need.name + suffix).c_str())))
                return true;
        return false;
    }

    // Tries the known place first, then a search by name alone. 0 when neither finds it.
    static t_pathid folder_of(const Need& need) {
        t_pathid folder = 0;
        if (need.path && !path_getpath(need.path, need.name.c_str(), &folder))
            return folder;
        return nameinpath(need.name.c_str(), &folder) ? (t_pathid)0 : folder;
    }

    // Turns what is done of the current need into a part of the whole. False tells the packing or
    // copying that called it to stop. `cancelled` isn't reset, so later calls give false, too.
    bool going(double done) {
        const std::string what = current;
        if (!g_windows.progress_update(progress, before + share * done, what.c_str()))
            cancelled = true;
        return !cancelled;
    }

    // True also for a file or folder that wasn't found: it is left out and the build goes on.
    // Packages are tested before the path is, since they are looked up by name.
    bool add(const Need& need) {
        if (!going(0))
            return false;
        if (need.type == PACKAGE)
            return add_package(need);
        if (need.type == FOLDER) {
            const t_pathid folder = folder_of(need);
            return !folder || // the user knows
                   add_archive(folder, "", need.name + "/zipfolder", FOLDER, need.name);
        }
        if (!need.path)
            return true;
        if (need.type == EXTERNAL)
            return add_external(need);
        // Such as audio plug-ins, which are bundles.
        return path_namesfolder(need.path, need.name.c_str(), 0)
                   ? add_archive(need.path, need.name, need.name + "/zipfolder", FOLDER, need.name)
                   : add_file(need);
    }

    // True when it has become another text.
    bool put_packednames(sysmem_handle text) const {
        const std::string before(*text, (size_t)sysmem_handlesize(text)),
            now = packed.put_into(before);
        if (now == before || sysmem_resizehandle(text, (long)now.size()))
            return false;
        // The handle is read anew here, because resizing may have moved its memory.
        memcpy(*text, now.data(), now.size());
        return true;
    }

    // False when it is no patcher, or goes in as it is.
    bool add_changedpatcher(const Need& need, sysfile* file, uint64_t date) {
        sysmem_handle text = nullptr;
        if (need.type != filetype("JSON") || sysfile_readtohandle(file, &text))
            return false;
        const bool added =
            put_packednames(text) && xpcoll_addhandle(collective, text, need.name.c_str(),
                                                      need.type, 0, 0, 0, (uint32_t)date);
        sysmem_freehandle(text);
        // Reading has moved the position to the end. When this returns false, add_file copies the
        // same open file and has to start at its first byte.
        sysfile_setpos(file, SYSFILE_FROMSTART, 0);
        return added;
    }

    bool add_file(const Need& need) {
        sysfile* file = nullptr;
        uint64_t date = 0;
        if (path_opensysfile(need.name.c_str(), need.path, &file, SYSFILE_READ) || !file)
            return fail(need.name, "can't be read");
        path_getfilemoddate(need.name.c_str(), need.path, &date);
        // Entries keep their dates in local time.
        date = date_tolocal(date);
        const bool added =
            add_changedpatcher(need, file, date) ||
            xpcoll_addlargefile(collective, need.name.c_str(), file, need.type, (uint32_t)date, 0,
                                [this](double done) { return going(done); });
        sysfile_close(file);
        return added || fail(need.name, "can't be written");
    }

    // A bundle: an entry that names it, and an archive with all it holds.
    bool add_external(const Need& need) {
        uint64_t date = 0;
        path_getfilemoddate(need.name.c_str(), need.path, &date);
        char stem[FILE_NAME_SIZE];
        strncpy_zero(stem, need.name.c_str(), sizeof stem);
        // The archive is stored under the name without its suffix, plus "/zipfile". The empty
        // entry keeps the full name, so that a lookup by that name succeeds, as in is_in.
        fileformat_stripsuffix(stem, &EXTERNAL, 1);
        const sysmem_handle nothing = sysmem_newhandle(0);
        const bool named =
            nothing && xpcoll_addhandle(collective, nothing, need.name.c_str(), EXTERNAL, 0, 0, 0,
                                        (uint32_t)date_tolocal(date));
        if (nothing)
            sysmem_freehandle(nothing);
        return named ? add_archive(need.path, need.name, std::string(stem) + "/zipfile",
                                   filetype("zip "), need.name)
                     : fail(need.name, "can't be written");
    }

    // With some of its folders only, when its user said which.
    bool add_package(const Need& need) {
        const t_pathid package = packages_getpackagepath(need.name.c_str());
        if (!package)
            return fail(need.name, "can't be found");
        // `subfolders` begins with the package's name, so only a longer text chooses folders:
        // "Synth" packs the whole package, "Synth_media_docs" just media and docs.
        if (need.subfolders.size() <= need.name.size())
            return add_archive(package, "", need.name + "/zipfolder", FOLDER, need.name);
        t_pathid chosen = 0;
        const t_pathid temporary = path_tempfolder();
        // Makes a folder with a unique name and, inside it, one named like the package. `chosen`
        // is the outer one after the first call and the inner one after the second.
        if (!temporary || path_createfolder(temporary, symbol_unique()->name, &chosen) || !chosen ||
            path_createfolder(chosen, need.name.c_str(), &chosen) || !chosen)
            return fail(need.name, "can't be packed");
        // "Synth_media_docs" becomes "_media_docs_". With "_" on both sides, a folder named media
        // is found in it and one named med isn't.
        const std::string wanted = need.subfolders.substr(need.name.size()) + "_";
        walk_folder(package, [&](const folderitem& item) {
            if (item.inner && wanted.find("_" + std::string(item.name) + "_") != wanted.npos)
                path_copyfolder(item.inner, chosen, item.name, 1, nullptr);
            return walk::past;
        });
        const bool added = add_archive(chosen, "", need.name + "/zipfolder", FOLDER, need.name);
        char name[FILE_NAME_SIZE];
        t_pathid parent = 0;
        // Climbs two levels: the first call yields the unique folder, the second its name and
        // parent. Deleting by these removes the unique folder along with the package's copy in it.
        if (!path_getname(chosen, name, &parent) && !path_getname(parent, name, &parent) && parent)
            path_deletefolder(parent, name);
        return added;
    }

    // Packs a folder, or an item in it, on its way.
    bool add_archive(t_pathid folder, const std::string& item, const std::string& entry,
                     uint32_t type, const std::string& shown) {
        // An empty `item` packs the folder itself. `shown` is the name that the user reads in a
        // message, since that of the entry has a suffix.
        const t_pathid temporary = path_tempfolder();
        const std::string name = std::string(symbol_unique()->name) + ".zip";
        char source[PATH_NAME_SIZE], target[PATH_NAME_SIZE];
        if (!temporary || path_topathname(folder, item.c_str(), source) ||
            path_topotentialname(temporary, name.c_str(), target, 0))
            return fail(shown, "can't be found");
        sysfile* file = nullptr;
        // Packing takes up the first 0.8 of this need's share and copying the last 0.2, which is
        // why the second callback starts at 0.8.
        const bool packed =
            !archive_pack(source, target, [this](double done) { return going(done * 0.8); }) &&
            !path_opensysfile(name.c_str(), temporary, &file, SYSFILE_READ) && file;
        const bool added =
            packed &&
            xpcoll_addlargefile(collective, entry.c_str(), file, type, (uint32_t)systime_seconds(),
                                0, [this](double done) { return going(0.8 + done * 0.2); });
        // The way down to the deletion has no early return, so that the temporary archive goes
        // after a failure or cancel, too. It is closed before that.
        if (file)
            sysfile_close(file);
        path_deletefile(name.c_str(), temporary);
        return added || fail(shown, packed ? "can't be written" : "can't be packed");
    }

    const ObjectWatch client; // it may go while events are handled
    xpcoll* const collective;
    const std::vector<Need>& needs;
    const PackedNames packed;
    void* const progress;
    double before = 0, share = 0; // of all, what is done, and what the current one is
    std::string current;
    bool cancelled = false;
};

// Keeps a collective without entries of low priority from looking like one of an older kind.
void add_placeholder(xpcoll* collective) {
    // Made at the first call and kept for later ones, so it must not be freed after use.
    static const sysmem_handle nothing = sysmem_newhandleclear(16);
    cpost("adding the fake data thingie\n");
    xpcoll_addhandle(collective, nothing, "fff888aaakkkeee", filetype("bJAM"), 0, 0,
                     XPCENTRY_FLAG_LOWPRIORITY, (uint32_t)systime_seconds());
}

} // namespace

// Each problem becomes a warning in the console and a line in the dialog. Without problems it
// returns true and asks nothing.
bool collective_goeson(void* client, const std::vector<std::string>& problems) {
    std::string lines;
    for (const std::string& each : problems) {
        object_warn(client, "collective: %s", each.c_str());
        lines += (lines.empty() ? "" : "\n") + each;
    }
    return problems.empty() ||
           g_desktop.advise(nullptr, str_tr("Not everything can go into the collective."),
                            lines.c_str(), str_tr("Go On"), str_tr("Cancel"), nullptr, 1, 1,
                            0) == ADVISE_FIRST;
}

// For files without a patcher; the collective's identity isn't touched. A failure takes back
// nothing that was added before it.
bool xpcoll_addfiles(xpcoll* x, void* client,
                     const std::vector<std::pair<symbol*, t_pathid>>& files) {
    std::vector<Need> needs;
    for (const auto& [name, folder] : files)
        needs.emplace_back(name, folder);
    return Builder(client, x, needs).add_needs();
}

void collective_tellproblem(const std::string& problem) {
    // An empty text means there is nothing to tell, as after a cancel.
    if (!problem.empty())
        g_desktop.advise(nullptr, str_tr("The collective wasn't built."), problem.c_str(),
                         str_tr("OK"), nullptr, nullptr, 1, 0, 0);
}

void xpcoll_tellfailure(const xpcoll* x) {
    collective_tellproblem(x ? x->tables->problem : collective_unwritten);
}

// In `flags`, 4 skips the question about problems and 2 asks for a placeholder when no entry has
// low priority. They also decide which dependencies are excluded.
long dependencylist_buildcollective(void* list, void* collective, long flags) {
    main_thread_only();
    auto* const x = (xpcoll*)collective;
    _jpatcher* const patcher = dependencylist_getpatcher(list);
    if (!x || !patcher)
        return KERR_GENERIC;
    std::vector<Need> needs;
    for (long i = 0; i < dependencylist_getsize(list); ++i)
        if (void* const entry = dependencylist_getindex(list, i);
            !dependencylist_isexcludedfromcollective(entry, flags))
            needs.emplace_back(entry);
    // Has to exist before the dialog opens, so that there() can tell afterwards whether the
    // patcher is still open. The builder may use `patcher` only after that test.
    const WalkedPatcher walked(patcher); // clocks run while the user is asked
    if (!(flags & 4) && !collective_goeson(patcher, dependencylist_problems(list, flags)))
        return KERR_GENERIC;
    if (!walked.there()) {
        x->tables->problem = collective_patcherless;
        return KERR_GENERIC;
    }
    Builder builder(patcher, x, needs);
    if (!builder.add_patcher(patcher) || !builder.add_needs())
        return KERR_GENERIC;
    if (flags & 2 && !xpcoll_haslowpriority(x))
        add_placeholder(x);
    // Gives a failed write without a text of its own the general one, so that the user is told.
    // Cancels have returned before this point.
    if (x->failure && x->tables->problem.empty())
        x->tables->problem = collective_unwritten;
    return x->failure;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
