// Finding files by name, in folders, along the search path and in collectives.

#include "files/paths/diskname.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathname.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/pathcache.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filesuffixes.h"
#include "files/types/filetype.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/attr.h"
#include "zub/charset.h"
#include "zub/eventcontext.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstring>
#include <optional>
#include <string>
#include <sys/stat.h>

// While this is set, the searches by name here leave out the lists of folders except the support
// folders, and the project as well. A path name that leads to a file on the disk is still taken by
// those that try one first, such as locatefile_extended_flags_internal.
char g_collective_exclusive = 0;
// Lets the main search go through every folder of the search path itself after the cache had no
// answer.
char g_zub_use_slow_but_complete_searching = 0;

constexpr long MOST_SUFFIXES = 64; // tried for each type

// ---- One file

long path_extendedfileinfo(const char* name, t_pathid id, fileinfo* info, const uint32_t* types,
                           short count, long sniff) {
    *info = {};
    // A positive id is a volume inside a collective, so its file has no place on the disk and the
    // upcall answers for it. `sniff` isn't passed on there. Zero and negative ids go to the disk.
    if (id > 0)
        return g_upcalls.xpcoll_gettype(name, id, types, count, info);
    pathobject record;
    std::string leaf;
    // When the item can't be located, the info stays as cleared above, so a caller that ignores
    // the code doesn't read leftovers.
    return locate_item(name, id, &record, leaf)
               ? pathobject_getfileinfo(&record, leaf.c_str(), info, types, count, sniff)
               : (long)KERR_GENERIC;
}

// Without types and without sniffing.
long path_fileinfo(const char* name, t_pathid id, fileinfo* info) {
    return path_extendedfileinfo(name, id, info, nullptr, 0, 0);
}

long path_getzubfiletype(const char* name, t_pathid id, uint32_t* type) {
    static constexpr uint32_t types[] = {filetype("zubb"), filetype("TEXT"), filetype("FxoX")};
    fileinfo info;
    // The type is handed out even when this fails. getfiletype, for a volume, leaves it untouched
    // then.
    const long code = path_extendedfileinfo(name, id, &info, types, std::size(types), 1);
    *type = info.type;
    return code;
}

long getfiletype(const char* name, t_pathid id, uint32_t* type) {
    // For the disk, fileformat_filetype says yes or no, which is turned round into a code here, as
    // zero means success to the callers.
    if (id <= 0)
        return fileformat_filetype(name, id, type, nullptr, 0, 1) ? KERR_NONE : KERR_GENERIC;
    fileinfo info;
    const long code = path_fileinfo(name, id, &info);
    if (!code)
        *type = info.type;
    return code;
}

// A package counts as a file here: it keeps its name and resolves to the folder around it.
long path_resolvefile(char* name, t_pathid id, t_pathid* resolved) {
    return path_resolvefile_pack(name, id, resolved, 1);
}

// Changes name and folder together, as neither is right without the other. A link "a.txt" to
// "/data/b.txt" gives the folder "/data" and the name "b.txt". A directory becomes the folder
// itself, with no name left. Files in a volume can't be links and keep both.
long path_resolvefile_pack(char* name, t_pathid id, t_pathid* resolved, long packages) {
    if (id > 0) {
        *resolved = id;
        return KERR_NONE;
    }
    pathobject record;
    std::string leaf;
    if (!locate_item(name, id, &record, leaf))
        return KERR_GENERIC;
    // From here on the path is the target's, so the folder and the name below are taken from where
    // the file really lies.
    const std::string path = disk_realpath(pathobject_finditem(&record, leaf.c_str()));
    struct stat status;
    if (stat(path.c_str(), &status))
        return KERR_GENERIC;
    // A package is a directory to the disk. Its suffix decides, and only when the caller wants
    // packages as files.
    const bool folder = S_ISDIR(status.st_mode) && !(packages && package_suffix(path));
    if (!pathobject_fromdiskpath(&record, folder ? path : disk_foldername(path)))
        return KERR_GENERIC;
    *resolved = pathobject_genpath(&record);
    copy_filename(name, folder ? "" : system_name(disk_lastname(path)));
    // The name has been changed already when no id could be made, so a caller that fails here
    // can't go on with it.
    return *resolved ? KERR_NONE : KERR_GENERIC;
}

// Asks lstat, as stat would follow the link and describe its target. Volumes are ruled out first,
// as their ids lead to no folder.
static bool is_link(const char* name, t_pathid id) {
    pathobject record;
    struct stat status;
    return id <= 0 && !pathobject_frompath(&record, id) &&
           !lstat(pathobject_finditem(&record, name).c_str(), &status) && S_ISLNK(status.st_mode);
}

// Checks one name in one folder. A creator of 0 fits every file. The first two checks leave all
// results as they were; a link that fails to resolve may have changed the name and the folder.
long path_findfile(char* name, t_pathid id, t_pathid* resolved, uint32_t* type,
                   const uint32_t* types, uint32_t creator, short count, long follow) {
    fileinfo info;
    if (path_extendedfileinfo(name, id, &info, types, count, 1))
        return KERR_GENERIC;
    if ((creator && info.creator != creator) || !typelist_included(info.type, types, count))
        return KERR_GENERIC;
    *resolved = id; // a link that isn't followed opens like its target
    if (follow && is_link(name, id) && path_resolvefile(name, id, resolved))
        return KERR_GENERIC;
    *type = info.type;
    // The type was read before the link was resolved, under the name that was asked for.
    return KERR_NONE;
}

// ---- Lists of folders

namespace {
// Folders that are looked through for several names: the disk is asked once for each folder.
class folders {
public:
    // Copies the ids, in the order of the list, and keeps no pointer into it. The names of a
    // folder are read when it is first searched, so folders behind a hit cost nothing.
    explicit folders(const pathlink* list) {
        for (; list; list = list->next)
            known.push_back({list->id, {}});
    }
    explicit folders(t_pathid id) : known{{id, {}}} {}

    // As path_searchfilelist.
    bool find(char* name, t_pathid* id, uint32_t* type, const uint32_t* types, uint32_t creator,
              short count, long follow) {
        // The folder is asked with the spelling of the disk, while path_findfile gets the one of
        // the program.
        std::string written = disk_name(name);
        for (folder& each : known) {
            if (!each.names) {
                pathobject record;
                // A folder whose id gives no path gets an entry too, so it isn't looked up again
                // for the next name or suffix.
                each.names.emplace(
                    pathobject_frompath(&record, each.id) ? "" : pathobject_diskpath(&record));
            }
            // A fresh copy for each folder, as the lookup may put the spelling found there into
            // it. When it does, that one is used from here on, else the caller's name as it was.
            std::string found = written;
            if (!each.names->find(found))
                continue;
            // path_findfile may rewrite the name while it follows a link. Were that done in
            // `name`, a failure would spoil what the next folders and suffixes are tried with.
            char candidate[PATH_NAME_SIZE];
            copy_pathname(candidate, found == written ? name : system_name(found));
            if (!path_findfile(candidate, each.id, id, type, types, creator, count, follow)) {
                copy_pathname(name, candidate);
                return true;
            }
        }
        return false;
    }

    // Tries the name with the suffixes of the types, unless it has one.
    bool find_with_suffix(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                          short count) {
        // Without types there are no suffixes to try, and a name that has a fitting one would only
        // get a second.
        if (!types || count <= 0 || has_suffix_of(name, types, count))
            return false;
        for (const symbol* suffix : suffixes_tried(types, count, MOST_SUFFIXES)) {
            char candidate[PATH_NAME_SIZE];
            copy_pathname(candidate, std::string(name) + suffix->name);
            // No types are passed on, as the suffix was chosen by them. Each suffix goes through
            // all folders before the next one, so an earlier suffix in the last folder wins over a
            // later one in the first.
            if (find(candidate, id, type, nullptr, 0, 0, 1)) {
                copy_pathname(name, candidate);
                return true;
            }
        }
        return false;
    }

    // The name as written goes through all folders before any suffix is added: "tune" in the last
    // folder is taken before "tune" with a suffix in the first.
    bool locate(char* name, t_pathid* id, uint32_t* type, const uint32_t* types, short count) {
        return find(name, id, type, types, 0, count, 1) ||
               find_with_suffix(name, id, type, types, count);
    }

private:
    // `names` is empty until the folder is first searched, which is different from a folder that
    // was read and holds nothing.
    struct folder {
        t_pathid id;
        std::optional<foldernames> names;
    };
    // In the order of the search: the first folder that has the file wins.
    std::vector<folder> known;
};
} // namespace

long path_searchfilelist(pathlink* list, char* name, t_pathid* id, uint32_t* type,
                         const uint32_t* types, uint32_t creator, short count, long follow) {
    // Zero when found, else 1. The object lives for this call only, so the folders are read anew
    // each time.
    return !folders(list).find(name, id, type, types, creator, count, follow);
}

// The whole path name of what is written relative to the folder; others as they are.
static std::string from_folder(t_pathid root, const char* name) {
    // `relative` is also the number of characters to skip at the start: if it is 2, "./sub:a" goes
    // on as "sub:a".
    short relative;
    path_nameisrelative(name, &relative);
    // Null when the name has none of the three, and read below if `relative` is 0. Callers must
    // have checked for separators, as search_pathname does.
    const char* separator = strpbrk(name, "/:\\");
    // These don't begin in the folder: "/a/b" starts with a separator, "Disk:/a" has a colon as
    // its first one. "sub/a:b" goes on, since its slash comes first.
    if (!relative && (separator == name || *separator == ':' || *name == '~' || *name == '^'))
        return name;
    pathobject record;
    std::string rest = name + relative;
    // All three separators mean a step into a folder at first: "sub:a" and "sub\a" both become
    // "sub/a".
    std::replace_if(
        rest.begin(), rest.end(), [](char c) { return c == ':' || c == '\\'; }, '/');
    const std::string folder =
        pathobject_frompath(&record, root) ? "" : pathobject_diskpath(&record);
    std::string path = disk_join(folder, disk_name(rest));
    // Only when nothing lies at the path with the steps, so a file in a folder wins over one with
    // the separator in its name.
    if (std::string plain = disk_join(folder, disk_name(name + relative));
        !disk_findpath(path) && disk_findpath(plain)) // one may be called so
        path = plain;
    // A relative name that isn't there must not be found from some other place, so nothing of it
    // is handed on. Others go back as written, for path_frompathname to try.
    return disk_findpath(path) ? absolute_name(path) : relative ? "" : name;
}

// `root`: the folder that relative names begin in, 0 for the default one.
static long search_pathname(t_pathid root, char* name, t_pathid* id, uint32_t* type,
                            const uint32_t* types, uint32_t creator, short count) {
    // Names without a folder are left to the lists.
    if (!path_namehasseparators(name, nullptr))
        return KERR_GENERIC;
    // The results go into locals first: name, id and type change only when everything fits, so
    // callers can try one root after the other with the same name.
    t_pathid folder = 0;
    char leaf[FILE_NAME_SIZE];
    fileinfo info;
    const std::string whole = from_folder(root, name);
    // Zero is success, so the && means that both tries failed: the path as it is, then the one
    // that pathname_followed makes of it. The file is checked like in path_findfile. With
    // "sub/a.txt" the name becomes "a.txt" and the id that of "sub".
    if ((path_frompathname(whole.c_str(), &folder, leaf) &&
         path_frompathname(pathname_followed(whole).c_str(), &folder, leaf)) ||
        path_extendedfileinfo(leaf, folder, &info, types, count, 1) ||
        (creator && info.creator != creator) || !typelist_included(info.type, types, count))
        return KERR_GENERIC;
    copy_pathname(name, leaf);
    *id = folder;
    *type = info.type;
    return KERR_NONE;
}

long path_searchpathname(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                         uint32_t creator, short count) {
    // The root 0 stands for the default folder.
    return search_pathname(0, name, id, type, types, creator, count);
}

// ---- Collectives

namespace {
// Whether a file was found in one, and is only to be used when no folder has it.
enum class collective { missing, spare, found };
} // namespace

// The innermost patcher that is being worked on, or null.
static void* current_patcher() {
    // From the innermost context outwards. Those without an object, or with one that is no longer
    // good, are passed over.
    for (const eventcontext* each = eventcontext_get(); each; each = each->previous) {
        void* patcher = each->object;
        if (!patcher || object_isnogood(patcher))
            continue;
        // An object in a patcher, such as a box that sends a message, stands for the patcher
        // around it.
        if (!ispatcher(patcher))
            patcher = patcher_around(patcher);
        // One without a top patcher is passed over, so callers can ask for the top patcher of the
        // result without checking it.
        if (patcher && g_upcalls.jpatcher_get_toppatcher(patcher))
            return patcher;
    }
    return nullptr;
}

// Negative: a folder on the disk. Positive: a volume of a collective. 0: none, also for null.
static t_pathid folder_of(void* patcher) {
    return patcher ? (t_pathid)object_attr_getlong(patcher, "vol"_sym) : (t_pathid)0;
}

// The folder of the document that is being worked on: 0 when it has none of its own, a volume when
// it comes out of a collective. Nothing without a document.
static std::optional<t_pathid> current_document() {
    void* const patcher = current_patcher();
    return patcher ? std::optional(folder_of(g_upcalls.jpatcher_get_toppatcher(patcher)))
                   : std::nullopt;
}

using OwnFolders = std::array<t_pathid, 3>;

// Where the document and the part of it that are being worked on have their files. 0: none. A
// document without a file finds what lies in the user's folder, too.
static OwnFolders patcher_folders() {
    // Thread of thought for the three places: the document first, then the nearest part with a
    // folder of its own, then the user's folder for an untitled document.
    void* part = current_patcher();
    if (!part)
        return {};
    void* const document = g_upcalls.jpatcher_get_toppatcher(part);
    // Climbs out of parts without a folder, and of those from a volume, until one has a folder or
    // the document is reached. If the parents end before that, the part is null and counts as 0.
    while (part && part != document && folder_of(part) >= 0)
        part = object_attr_getobj(part, "parentpatcher"_sym);
    OwnFolders own{folder_of(document), folder_of(part), 0};
    // Asked before the volumes are cleared below: a document out of a collective has a positive
    // value and must not be taken for an untitled one.
    if (!own[0]) {
        own[0] = untitled_ownfolder(document, 0);
        own[2] = path_dozubfolder(path_userdocfolder(), 1);
    }
    // Only negative ids are folders that can be searched on the disk.
    for (t_pathid& each : own)
        if (each >= 0)
            each = 0;
    // The same folder twice would only be read twice, as when the climb ended at the document.
    if (own[0] == own[1])
        own[1] = 0;
    return own;
}

// Those that are looked through before the default folder.
static OwnFolders own_folders() {
    // At startup and in a project nothing goes before the default folder. path_defaultisfixed is
    // for the main thread, and so is this.
    OwnFolders own = path_defaultisfixed() ? OwnFolders() : patcher_folders();
    // The default folder is searched right after these, so it is dropped here.
    std::ranges::replace(own, path_getdefault(), (t_pathid)0);
    return own;
}

// What the patchers of a collective have written goes before what that holds.
static bool find_written(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                         short count) {
    // An empty name, the exclusive mode and no document at all end up as 0, and nothing is
    // searched.
    const t_pathid document =
        *name && !g_collective_exclusive ? current_document().value_or(0) : (t_pathid)0;
    // Most documents lie in folders, and the user's takes time to find.
    const t_pathid folder = document > 0 ? collective_ownfolder(document, 0) : (t_pathid)0;
    // A search makes no folder: with `make` at 0, a collective that has written nothing gives 0.
    // In the folder, a name with separators is followed first, then the plain name and its
    // suffixes.
    return folder && (!search_pathname(folder, name, id, type, types, 0, count) ||
                      folders(folder).locate(name, id, type, types, count));
}

// A document has its own collective first. To all others it makes no difference which ones are
// open, as long as a folder has the file.
static collective search_collectives(const char* name, t_pathid* id, uint32_t* type,
                                     const uint32_t* types, short count) {
    long spare = 0;
    // Volume 0 asks all collectives. If none has it, the document's own needn't be asked.
    if (g_upcalls.xpcoll_filesearch(name, 0, id, type, types, count, &spare))
        return collective::missing;
    // There are no folders to compare with then, so the first answer stands.
    if (g_collective_exclusive)
        return spare ? collective::spare : collective::found;
    const std::optional<t_pathid> document = current_document();
    if (document && *document > 0 &&
        !g_upcalls.xpcoll_filesearch(name, *document, id, type, types, count, &spare))
        return spare ? collective::spare : collective::found;
    // The document's own collective didn't have it, so this came from another one and must wait
    // for the folders. Without a document, the upcall's word decides.
    return spare || document ? collective::spare : collective::found;
}

static collective search_collectives_with_suffix(char* name, t_pathid* id, uint32_t* type,
                                                 const uint32_t* types, short count) {
    if (!types || count <= 0 || has_suffix_of(name, types, count))
        return collective::missing;
    for (const symbol* suffix : suffixes_tried(types, count, MOST_SUFFIXES)) {
        const std::string candidate = std::string(name) + suffix->name;
        // The types are passed on here, unlike in the folders. The first suffix with any result
        // ends the search, even if it is only a spare one.
        const collective result = search_collectives(candidate.c_str(), id, type, types, count);
        if (result != collective::missing) {
            copy_pathname(name, candidate);
            return result;
        }
    }
    return collective::missing;
}

// ---- The search

void locatefile_conformname(char* name) {
    // Plain ASCII has no accents to compose, which spares most names the conversion and the memory
    // for it.
    if (std::none_of(name, name + strlen(name), [](char c) { return (unsigned char)c >= 0x80; }))
        return;
    char* composed = nullptr;
    long size = 0;
    if (zubstring_conform(name, (long)strlen(name), &composed, &size)) {
        copy_pathname(name, composed);
        // The text was allocated for us. If the conversion fails, the name stays as it was.
        sysmem_freeptr(composed);
    }
}

short locatefile_extended_flags_internal(char* name, t_pathid* id, uint32_t* type,
                                         const uint32_t* types, short count, long flags) {
    char given[PATH_NAME_SIZE];
    copy_pathname(given, name);
    // Later steps may cut the name, so every failure after them has to give back the one that was
    // asked for, which callers use for messages and further tries.
    const auto failed = [&] {
        copy_pathname(name, given);
        return (short)KERR_GENERIC;
    };
    if (!*name)
        return KERR_GENERIC;
    // LOCATE_NO_DEFAULT leaves out the folders of the patcher together with the default one.
    const auto own = flags & LOCATE_NO_DEFAULT ? OwnFolders() : own_folders();
    // Path names come first, and those relative to the patcher before those relative to the
    // default folder: "sub/a.txt" beside the patcher wins.
    for (const t_pathid each : own)
        if (each && !search_pathname(each, name, id, type, types, 0, count))
            return KERR_NONE;
    if (!path_searchpathname(name, id, type, types, 0, count))
        return KERR_NONE;
    const bool closed = flags & LOCATE_NO_PROJECT || g_collective_exclusive; // to the disk
    if (!closed && strpbrk(name, ":\\") && !strchr(name, '/')) { // a file may be called so
        char whole[PATH_NAME_SIZE];
        // Tried in a copy, so a failure leaves `name` for the steps below. The inner call goes
        // through the whole search, collectives included, before this one goes on.
        copy_pathname(whole, system_name(name));
        if (!locatefile_extended_flags_internal(whole, id, type, types, count, flags)) {
            copy_pathname(name, whole);
            return KERR_NONE;
        }
    }
    short relative;
    // An absolute path that led nowhere goes on with its last part: "/old/disk/tune" becomes
    // "tune". A relative one stays whole.
    const bool cut = path_namehasseparators(name, nullptr) && !path_nameisrelative(name, &relative);
    if (cut)
        path_lastname(given, name);

    collective spare = collective::missing;
    t_pathid spareid = 0;
    uint32_t sparetype = 0;
    char sparename[PATH_NAME_SIZE];
    // The four values of `spare` belong together: the best result so far, its id, type and name.
    // They are kept apart from the caller's, which a folder may still fill.
    if (!(flags & LOCATE_NO_COLLECTIVES)) {
        spare = search_collectives(name, &spareid, &sparetype, types, count);
        copy_pathname(sparename, name);
        // A cut name gets no suffixes, and one that was found for good needs none.
        if (spare != collective::found && !cut) {
            char completed[PATH_NAME_SIZE];
            copy_pathname(completed, name);
            t_pathid otherid = 0;
            uint32_t othertype = 0;
            const collective result =
                search_collectives_with_suffix(completed, &otherid, &othertype, types, count);
            // A name with a suffix replaces the exact one only if it is found for good, or if
            // there was nothing before. Of two spare ones, the exact name stays.
            if (result == collective::found || spare == collective::missing) {
                spare = result;
                spareid = otherid;
                sparetype = othertype;
                copy_pathname(sparename, completed);
            }
        }
    }
    const auto use_collective = [&] {
        copy_pathname(name, sparename);
        *id = spareid;
        *type = sparetype;
        return (short)KERR_NONE;
    };
    if (spare == collective::found)
        return use_collective();
    // The last part of an absolute path may name a file in a collective, but any file of that name
    // in some folder would be a wrong guess.
    if (cut)
        return failed();

    if (closed) {
        // No project or search path comes after this, so the spare one needn't wait. Only the
        // support folders are left.
        if (spare == collective::spare)
            return use_collective();
        if (folders(s_pathlist_support).locate(name, id, type, types, count))
            return KERR_NONE;
        error("%s: no such file in collective", given);
        return failed();
    }
    if (!(flags & LOCATE_NO_DEFAULT)) {
        // Each folder is tried with suffixes before the next: "tune" with a suffix beside the
        // patcher wins over plain "tune" in the default folder.
        for (const t_pathid each : own)
            if (each && folders(each).locate(name, id, type, types, count))
                return KERR_NONE;
        if (folders(s_pathlist_default).locate(name, id, type, types, count))
            return KERR_NONE;
    }
    // Stands for the folders of the search path. Without a cache this step is left out.
    if (path_getcache() &&
        !pathcache_fast_locatefile(path_getcache(), name, id, type, types, count))
        return KERR_NONE;
    if (g_zub_use_slow_but_complete_searching &&
        folders(s_pathlist_search).locate(name, id, type, types, count))
        return KERR_NONE;
    // No folder had it, so now the file from another collective is good enough.
    return spare == collective::spare ? use_collective() : failed();
}

long path_locatefile_defaultsearchpath(char* name, t_pathid* id, uint32_t* type,
                                       const uint32_t* types, short count) {
    // Neither path names nor collectives are tried here, and the name must be composed already.
    return folders(s_pathlist_default).locate(name, id, type, types, count) ? KERR_NONE
                                                                            : KERR_GENERIC;
}

long path_locatefile_besidepatcher(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                                   short count) {
    // Takes patcher_folders, not own_folders: the folders count here even in a project, and even
    // if one is the default folder.
    for (const t_pathid each : patcher_folders())
        if (each && (!search_pathname(each, name, id, type, types, 0, count) ||
                     folders(each).locate(name, id, type, types, count)))
            return KERR_NONE;
    return KERR_GENERIC;
}

// The work may have begun in a patcher of another project, which has sent a message.
static void* project_of(const void* document) {
    void* patcher = nullptr;
    void* const project = g_upcalls.event_getproject(&patcher);
    // Without a document any current project will do. With one, the project counts only if it
    // belongs to that very patcher.
    return !document || patcher == document ? project : nullptr;
}

short locatefile_extended(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                          short count) {
    return locatefile_fordocument(nullptr, name, id, type, types, count);
}

short locatefile_fordocument(void* document, char* name, t_pathid* id, uint32_t* type,
                             const uint32_t* types, short count) {
    // Before all else, so that every step below compares the same spelling.
    locatefile_conformname(name);
    // What the collective has written must win over what it holds, so it is asked before the
    // upcall. That one returns 0 when it has the file.
    if (find_written(name, id, type, types, count) ||
        !g_upcalls.event_locatefile_collectiveload(name, id, type, types, count))
        return KERR_NONE;
    // The project has the last word: if it finds nothing, the general search isn't tried.
    if (void* const project = project_of(document))
        return g_upcalls.project_object_locatefile(project, name, id, type, types, count, 0)
                   ? KERR_GENERIC
                   : KERR_NONE;
    return locatefile_extended_flags_internal(name, id, type, types, count, 0);
}

short locatefile_inproject(void* document, char* name, t_pathid* folder) {
    uint32_t type = 0;
    // Fails at once outside a project, so callers can go on with a search of their own.
    return document && project_of(document) && !g_collective_exclusive
               ? locatefile_extended_flags(name, folder, &type, nullptr, 0,
                                           LOCATE_NO_COLLECTIVES | LOCATE_PROJECTFOLDER)
               : (short)KERR_GENERIC;
}

short locatefile_extended_flags(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                                short count, long flags) {
    locatefile_conformname(name);
    // Unlike locatefile_fordocument, this asks neither for written files nor for a collective that
    // is being loaded. The flags are handed on to the project, which has to heed them itself.
    void* project = flags & LOCATE_NO_PROJECT || g_collective_exclusive
                        ? nullptr
                        : g_upcalls.event_getproject(nullptr);
    if (project)
        return (short)g_upcalls.project_object_locatefile(project, name, id, type, types, count,
                                                          flags);
    return locatefile_extended_flags_internal(name, id, type, types, count, flags);
}

// ---- Older ways to ask

// The default folder, then the search path.
static bool search_lists(char* name, t_pathid* id, uint32_t* type, const uint32_t* types,
                         uint32_t creator, short count, long follow) {
    // True when found, though the lists answer with 0: the second is searched only if the first
    // had nothing.
    return !path_searchfilelist(s_pathlist_default, name, id, type, types, creator, count,
                                follow) ||
           !path_searchfilelist(s_pathlist_search, name, id, type, types, creator, count, follow);
}

short locatefile(char* name, t_pathid* id, short* binary) {
    static constexpr uint32_t types[] = {filetype("zubb"), filetype("TEXT")};
    uint32_t type = 0, sparetype = 0;
    t_pathid spare = 0;
    // Asked for any type, while the folders below take only the two.
    const collective result = search_collectives(name, &spare, &sparetype, nullptr, 0);
    // The block is entered when the collective's answer counts: it was found for good, folders are
    // shut out, or they had nothing. If a folder has the file, `id` and `type` are filled and the
    // block is skipped.
    if (result == collective::found || g_collective_exclusive ||
        !search_lists(name, id, &type, types, 0, std::size(types), 0)) {
        if (result == collective::missing) {
            if (g_collective_exclusive)
                error("%s: can't find in collective", name);
            return 1;
        }
        *id = spare;
        type = sparetype;
    }
    *binary = type == filetype("zubb");
    return 0;
}

short locateanyfile(const char* name, char* found, t_pathid* id) {
    uint32_t type = 0;
    copy_pathname(found, name);
    // Collectives aren't asked at all, and 0 means found in both returns.
    if (!path_searchpathname(found, id, &type, nullptr, 0, 0))
        return 0;
    // A path that led nowhere is looked for by its last part. `name` itself isn't changed.
    if (path_namehasseparators(name, nullptr))
        path_lastname(name, found);
    return !search_lists(found, id, &type, nullptr, 0, 0, 1);
}

short locatefiletype(char* name, t_pathid* id, uint32_t type, uint32_t creator) {
    // A type of 0 means any: the list of types then has a count of 0.
    const short count = type != 0;
    uint32_t found = 0;
    t_pathid spare = 0;
    const collective result = search_collectives(name, &spare, &found, &type, count);
    const bool missing = result == collective::missing;
    if (result != collective::found && !g_collective_exclusive &&
        search_lists(name, id, &found, &type, creator, count, 0))
        return 0;
    // Reached when no folder gave the file. If it is missing, `id` isn't set from `spare`, and the
    // result is 1.
    if (!missing)
        *id = spare;
    return missing;
}

short locatefile_pathlist(pathlink* list, char* name, t_pathid* id, uint32_t* type,
                          const uint32_t* types, short count) {
    // A path name is followed even when folders are shut out.
    if (!path_searchpathname(name, id, type, types, 0, count))
        return 0;
    t_pathid spare = 0;
    uint32_t sparetype = 0;
    const collective result = search_collectives(name, &spare, &sparetype, types, count);
    // The given list takes the place of the default folder and the search path. Suffixes aren't
    // tried.
    if (result != collective::found && !g_collective_exclusive &&
        !path_searchfilelist(list, name, id, type, types, 0, count, 1))
        return 0;
    if (result == collective::missing) {
        if (g_collective_exclusive)
            error("%s: no such file in collective", name);
        return 1;
    }
    *id = spare;
    *type = sparetype;
    return 0;
}

short locatefilelist(char* name, t_pathid* id, uint32_t* type, const uint32_t* types, short count) {
    // Folders only, and links aren't followed: `follow` is 0.
    return !search_lists(name, id, type, types, 0, count, 0);
}

// ---- Folders by name

// Folders that came from another system may have their accents as letters of their own.
static std::string composed(std::string_view name) {
    char text[PATH_NAME_SIZE];
    copy_pathname(text, name);
    locatefile_conformname(text);
    return text;
}

template <class Test> static long find_searched(const char* name, t_pathid* id, Test test) {
    // Both sides of the comparison are composed, else the same name could differ in its bytes.
    const std::string wanted = composed(name);
    // An empty name finds nothing. Links that the index doesn't know are passed over. Only the
    // last part counts: "media" fits "/a/media" and "/b/media", and the first in the list wins.
    for (const pathlink* link = s_pathlist_search; *name && link; link = link->next) {
        const pathobject* record = test(link) ? path_indexlookup(link->id) : nullptr;
        if (record &&
            composed(system_name(disk_lastname(place_lastpath(record->ref.folder)))) == wanted) {
            *id = link->id;
            return KERR_NONE;
        }
    }
    return KERR_GENERIC;
}

long nameinpath(const char* name, t_pathid* id) {
    return find_searched(name, id, [](const pathlink*) { return true; });
}

long path_nameinpath(const char* name, t_pathid root, t_pathid* id) {
    // The root itself, and the links that have it as their parent.
    return find_searched(name, id, [root](const pathlink* link) {
        return link->id == root || link->parent == root;
    });
}

long path_sysnameinpath(const char* name, t_pathid* id) {
    if (!*name)
        return KERR_GENERIC;
    // From the nearest to the widest: directly in the support folder, then beside the application,
    // then in the folder "support" inside the first if the edition has it, and last the whole
    // search path. An id of 0 is not asked.
    const t_pathid support = path_getsupportpath(), application = path_getapppath();
    t_pathid inner = 0;
    if ((support && !path_getpath(support, name, id)) ||
        (application && !path_getpath(application, name, id)))
        return KERR_NONE;
    if (g_zub_target_flags & EDITION_SUPPORT_FOLDER && support &&
        !path_getpath(support, "support", &inner) && !path_nameinpath(name, inner, id))
        return KERR_NONE;
    return nameinpath(name, id);
}

// ---- The rest

long path_absolutepath(symbol** pathname, symbol* name, const uint32_t* types, short count) {
    char found[PATH_NAME_SIZE], text[PATH_NAME_SIZE];
    // The search changes its name, so it gets a copy. The folder and the last attempt begin again
    // with the name as given.
    copy_pathname(found, name->name);
    t_pathid id = 0;
    uint32_t type = 0;
    long code;
    if (!locatefile_extended(found, &id, &type, types, count))
        code = path_topathname(id, found, text);
    else if (!nameinpath(name->name, &id))
        code = path_topathname(id, nullptr, text);
    else
        code = !path_namehasseparators(name->name, nullptr) ||
               path_frompotentialpathname(name->name, &id, found) ||
               path_nameconform(name->name, text, PATH_STYLE_SLASH, PATH_TYPE_ABSOLUTE);
    // Three attempts: a file, a folder of the search path, or a path name that
    // path_frompotentialpathname accepts. Zero is success in each, and `pathname` is untouched
    // when all fail.
    if (!code)
        *pathname = gensym(text);
    return code;
}

t_pathid updatepath_pathhaschanged(const char* name, t_pathid oldid) {
    char found[PATH_NAME_SIZE], before[FILE_NAME_SIZE];
    // Shortened as a file name before it is copied on, so that the comparison at the end sees the
    // same text on both sides.
    copy_filename(before, name);
    copy_pathname(found, before);
    t_pathid id = 0;
    uint32_t type = 0;
    if (locatefile_extended_flags(found, &id, &type, nullptr, 0, LOCATE_NO_COLLECTIVES))
        return 0;
    // 0 means both not found and unchanged. With an old id of -3, the same name in -3 gives 0, and
    // in -5 it gives -5. A link may lead to another name in the same folder, which counts as
    // changed.
    return id != oldid || strcmp(found, before) ? id : (t_pathid)0;
}

long path_getsearchpath_forcontext(long* count, t_pathid** ids) {
    *count = 0;
    *ids = nullptr;
    // Goes outwards until one context has given something.
    for (const eventcontext* each = eventcontext_get(); each && !*count; each = each->previous) {
        const bool building = each->eventclass == EVENTCONTEXT_PATCHER && each->object;
        const t_pathid volume =
            building ? (t_pathid)object_attr_getlong(each->object, "vol"_sym) : (t_pathid)0;
        // A patcher being built from a collective has its files in that one's temporary folder. A
        // volume without a collective falls through to the project.
        if (void* collective = volume > 0 ? g_upcalls.xpcoll_fromvolid(volume) : nullptr) {
            const t_pathid folder = g_upcalls.xpcoll_gettemppath_forinstance(collective);
            // The array is allocated for the caller. Without a folder or memory the count stays 0,
            // and the next context is tried.
            if (folder && (*ids = (t_pathid*)sysmem_newptr(sizeof(t_pathid)))) {
                **ids = folder;
                *count = 1;
            }
        } else if (void* project = g_upcalls.event_getproject(nullptr)) {
            // The project fills in both results itself.
            object_method(project, "getsearchpath"_sym, count, ids);
        }
    }
    // The count serves as the answer, so 0 means that no context had folders of its own.
    return *count;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
