// The open collectives, how they come and go, and what they hold.
#include "zub/registry.h"

#include "files/loading/startupfiles.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/merging.h"
#include "packages/collectives/record.h"
#include "packages/files.h"
#include "system/sysfile.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <utility>

namespace {

// Keeps the list of open collectives, numbers them as volumes, and answers searches and opens by
// name or number. Opening makes a record, reads its directory or adds one entry for the whole
// file, copies assets, and then loads documents if asked to. Lookups by name go through an index
// that is rebuilt on the next search after entries change. Two counts, references and uses, decide
// how long a record lives: once it has been referenced and both are down, it goes at once or, when
// it has a clock, after a delay. Opening and counting references belong to the main thread.
constexpr long LATE = 60000; // milliseconds
constexpr size_t LONGEST_NAME = 511;

zubclass *c_xpcoll, *c_xpcentry;
// The order counts: a search without a volume takes the first collective that matches, so one
// opened earlier wins over a later one.
std::vector<xpcoll*> s_collectives; // in the order of opening
t_pathid s_nextvolume = FIRST_VOLUME;

// A name as lookup names are written; empty when it is too long for one.
class LookupName {
public:
    // A name of 511 characters still fits. With 512 the loop ends at length 512, which then
    // becomes 0. Only A to Z are changed, other bytes stay as they are. A null name gives an empty
    // view too.
    explicit LookupName(const char* name) {
        if (!name)
            return;
        for (; length <= LONGEST_NAME && name[length]; ++length)
            text[length] = name[length] >= 'A' && name[length] <= 'Z' ? (char)(name[length] + 32)
                                                                      : name[length];
        if (length > LONGEST_NAME)
            length = 0;
    }
    // The view points into this object and must not outlive it. A temporary passed to a function
    // lasts until that call is over, which is enough for find_named.
    operator std::string_view() const { return {text, length}; }

private:
    char text[LONGEST_NAME + 1];
    size_t length = 0;
};

// No types, or a count of 0, means that any type will do.
bool is_wanted(uint32_t type, const uint32_t* types, short count) {
    return count <= 0 || !types || std::find(types, types + count, type) != types + count;
}

// The next element is read after the visit, so a visitor must not remove the entry that it is
// given.
template <class Visit> void each_entry(xpcoll* x, Visit visit) {
    for (const linklistelem* e = x->entries->head; e; e = e->next)
        if (e->thing)
            visit((xpcentry*)e->thing);
}

// The keys are views of the symbols' own text, not copies, so the symbols have to outlive the
// index. Whoever adds or renames an entry, or changes whether it is hidden, must reset indexed. A
// change of type needs no reset, because types are compared during the search.
void index_names(xpcoll* x) {
    auto& names = x->tables->names;
    names.clear();
    names.reserve((size_t)linklist_getsize(x->entries));
    each_entry(x, [&names](xpcentry* entry) {
        if (!entry->lookupname || entry->flags & XPCENTRY_FLAG_HIDDEN)
            return;
        // With two entries named "a", the earlier one in the list becomes first and the later one
        // goes to others. Searches thus give the same answer as a walk through the list would.
        const auto [known, added] = names.try_emplace(entry->lookupname->name);
        if (added)
            known->second.first = entry;
        else
            known->second.others.push_back(entry);
    });
    x->tables->indexed = true;
}

// Of any type for type 0.
xpcentry* find_named(xpcoll* x, std::string_view name, uint32_t type = 0) {
    // Built only when somebody searches, so that adding many entries in a row doesn't rebuild it
    // each time.
    if (!x->tables->indexed)
        index_names(x);
    const auto found = x->tables->names.find(name);
    if (found == x->tables->names.end())
        return nullptr;
    // Type 0 takes the first namesake. Otherwise the others are tried in list order, so the
    // earliest entry of that type wins.
    if (!type || found->second.first->type == type)
        return found->second.first;
    for (xpcentry* const entry : found->second.others)
        if (entry->type == type)
            return entry;
    return nullptr;
}

// Walks the list instead of the index, as these entries are chosen by flag and may have no name
// yet. Type 0 takes the first visible one.
xpcentry* find_toplevel(xpcoll* x, uint32_t type) {
    for (const linklistelem* e = x->entries->head; e; e = e->next) {
        auto* const entry = (xpcentry*)e->thing;
        if (entry->flags & XPCENTRY_FLAG_TOPLEVEL && !(entry->flags & XPCENTRY_FLAG_HIDDEN) &&
            (!type || type == entry->type))
            return entry;
    }
    return nullptr;
}

// A null name asks for the top-level entry. Callers that don't want this have to check the name
// themselves.
xpcentry* find_entry(xpcoll* x, const char* name, uint32_t type = 0) {
    return name ? find_named(x, LookupName(name), type) : find_toplevel(x, type);
}

// The search returns 0 when it finds something, hence the negation. Without a cache nothing has
// been put on disk, and path and type stay untouched.
bool is_extracted(xpcoll* x, const char* name, t_pathid* path, uint32_t* type) {
    return name && x->cache && !xpcoll_filesearch_tempfolder(x, name, path, type);
}

// Whether a folder is wanted, and the collective has unpacked one of that name.
bool is_unpacked(xpcoll* x, const char* name, const uint32_t* types, short count) {
    // The count is checked here because is_wanted takes 0 for any type, while a folder has to be
    // asked for by its type. Only a plain name is looked up below the extraction folder.
    t_pathid folder = 0;
    return name && x->extraction && count > 0 && is_wanted(filetype("fold"), types, count) &&
           is_plainname(name) && !path_getpath(x->extraction, name, &folder) && folder;
}

// The first collective that holds a name, and the entry, unless it was put on disk.
xpcoll* from_name(const char* name, xpcentry** entry = nullptr) {
    // Converted once for all collectives in the loop.
    const LookupName lookup(name);
    for (xpcoll* const x : s_collectives) {
        if (x->hidden & 1)
            continue;
        xpcentry* const found = name ? find_named(x, lookup) : find_toplevel(x, 0);
        t_pathid path = 0;
        uint32_t type = 0;
        // Also set when the name is only on disk: then a collective is returned with a null entry.
        // Callers have to look on disk before they use the entry.
        if (entry)
            *entry = found;
        if (found || is_extracted(x, name, &path, &type))
            return x;
    }
    return nullptr;
}

// --- Lives

void free_when_left(xpcoll* x) {
    // A collective that nobody has ever referenced stays, even when its last open entry closes.
    // One with a clock is left to xpcoll_latefree.
    if (x->references <= 0 && x->uses <= 0 && x->held && !x->latefree)
        object_free(x);
}

// Called by the clock. With references left it does nothing, as xpcoll_dereference starts the
// clock again. With only open entries left it looks again after another 60000 milliseconds.
void xpcoll_latefree(xpcoll* x) {
    if (x->references > 0)
        return;
    if (x->uses > 0)
        clock_delay(x->latefree, LATE);
    else
        object_free(x);
}

void cancel_latefree(xpcoll* x) {
    if (x->latefree)
        clock_unset(x->latefree);
}

// An open entry keeps the collective, and lets go of it when it closes.
void xpcoll_fopen(xpcoll* x) {
    ++x->uses;
    cancel_latefree(x);
}

// The collective may be gone on return. The clock is started even if other entries are still open,
// because xpcoll_latefree checks the counts when it fires.
void xpcoll_fclose(xpcoll* x) {
    --x->uses;
    if (x->latefree)
        clock_delay(x->latefree, LATE);
    free_when_left(x);
}

// Turns a code of 0 without a file into an error, so that only a file that is really open is
// counted. Each count here is matched by an "fclose" when that file closes.
long keep_open(xpcoll* x, long code, sysfile** file) {
    if (code || !*file)
        return code ? code : (long)KERR_GENERIC;
    xpcoll_fopen(x);
    sysfile_setobject(*file, x);
    return KERR_NONE;
}

void xpcoll_free(xpcoll* x) {
    // Comes first, so that no search can find the collective while its parts are being freed.
    std::erase(s_collectives, x);
    object_free(x->entries);
    // The file is closed before it may be deleted below.
    xpcoll_closefile(x);
    if (x->target) // it was never written to the end
        path_deletefile(x->filename->name, x->path);
    object_free(x->cache);
    char name[FILE_NAME_SIZE];
    t_pathid parent = 0;
    // The extraction folder belongs to this one collective and goes with it. It is deleted through
    // its parent and name, so both have to be found first.
    if (x->extraction && !path_getname(x->extraction, name, &parent) && parent)
        path_deletefolder(parent, name);
    sysmem_freeptr(x->argv);
    delete x->resources;
    // Allocated with new, since the record itself is made by size alone and no constructors run
    // for its members.
    delete x->tables;
}

long xpcoll_nummergeactionusedisk(xpcoll* x) {
    return xpcoll_nummergeaction(x, XPCENTRY_MERGE_USEDISK);
}

long xpcoll_nummergeactionusecollective(xpcoll* x) {
    return xpcoll_nummergeaction(x, XPCENTRY_MERGE_USECOLLECTIVE);
}

// Runs once, from the first xpcoll_new. xpcentry_new relies on it without a check, because it
// needs an owner that already exists.
void xpcoll_initclass() {
    c_xpcentry = class_new("xpcentry", nullptr, nullptr, sizeof(xpcentry), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, c_xpcentry);
    c_xpcoll =
        class_new("xpcoll", nullptr, (method)xpcoll_free, sizeof(xpcoll), nullptr, ATYPE_CANT, 0);
    const struct {
        const char* name;
        method function;
    } messages[] = {
        {"fopen", (method)xpcoll_fopen},
        {"fclose", (method)xpcoll_fclose},
        {"haslowpriority", (method)xpcoll_haslowpriority},
        {"renameentry", (method)xpcoll_renameentry},
        {"getentryflags", (method)xpcoll_getentryflags},
        {"setentryflags", (method)xpcoll_setentryflags},
        {"initmerge", (method)xpcoll_initmerge},
        {"numconflicts", (method)xpcoll_numconflicts},
        {"numunresolvedconflicts", (method)xpcoll_numunresolvedconflicts},
        {"nummergeaction", (method)xpcoll_nummergeaction},
        {"nummergeactionusedisk", (method)xpcoll_nummergeactionusedisk},
        {"nummergeactionusecollective", (method)xpcoll_nummergeactionusecollective},
        {"merge", (method)xpcoll_merge},
    };
    // The functions receive plain C arguments, so a caller of a message has to pass just what the
    // function declares.
    for (const auto& each : messages)
        class_addmethod(c_xpcoll, each.function, each.name, ATYPE_CANT, 0);
    class_register("nobox"_sym, c_xpcoll);
}

// Gives 10 up to 0x7ffe and then 0, since 0x7fff is NO_FILE. Numbers of closed collectives aren't
// given out again before the next xpcoll_init, so an old number can't lead to a newer collective.
t_pathid next_volume() {
    return s_nextvolume < NO_FILE ? s_nextvolume++ : (t_pathid)0;
}

// For reading; takes the file over. Null without a number for it.
xpcoll* new_volume(symbol* name, t_pathid path, sysfile* file) {
    // When this returns null, the file still belongs to the caller.
    const t_pathid volume = next_volume();
    return volume ? xpcoll_new(name, path, file, volume) : nullptr;
}

xpcoll* xpcoll_newfile(symbol* name, t_pathid path, long permission) {
    sysfile* file = nullptr;
    const FileStamp stamp = filestamp(name->name, path); // before that: a newer one may come
    if (path_opensysfile(name->name, path, &file, permission) || !file)
        return nullptr;
    xpcoll* const x = new_volume(name, path, file);
    if (x)
        x->stamp = stamp;
    else
        sysfile_close(file);
    // From here on the file is closed with the collective, or was closed just above.
    return x;
}

xpcoll* xpcoll_newresfile(symbol* name, t_pathid path) {
    resourcefile* const resources = g_open_resources(name->name, path);
    // There is no file to hand over: entries are loaded from the resources, which xpcoll_free
    // deletes.
    xpcoll* const x = resources ? new_volume(name, path, nullptr) : nullptr;
    if (x)
        x->resources = resources;
    else
        delete resources;
    return x;
}

// --- Patchers

void xpcoll_loadentry(xpcoll* x, xpcentry* entry) {
    // Loads through the volume number, so that the name is looked for in this collective and not
    // in folders.
    void* const document = fileload_type(entry->name->name, x->volume, entry->type);
    // A client is told about each entry, also when its document is null, and then no "frontcoll"
    // is sent.
    if (x->client && x->callback)
        x->callback(x->client, x, document);
    else if (document && x->loading)
        object_method(document, "frontcoll"_sym, x,
                      single_check() &&
                          object_attr_getlong("zub"_sym->thing, "cantclosetoplevelpatchers"_sym));
}

// What its patchers have written goes before what it holds, unless that has changed since and it
// was built anew: then the written file stays beside it.
void put_replacedaside(xpcoll* x) {
    uint64_t built = 0;
    t_pathid folder = 0;
    // Without a date for the collective's own file, or without a folder of its own, there is
    // nothing to compare.
    if (path_getfilemoddate(x->filename->name, x->path, &built) ||
        !(folder = collective_ownfolder(x->volume, 0)))
        return;
    std::vector<std::string> replaced;
    each_entry(x, [&](const xpcentry* entry) {
        // If the collective was built at 200, a file written at 100 moves aside for an entry dated
        // 150, but stays before an entry dated 50. A file written at 250 is newer than the build
        // and stays too. The numbers leave out the shift to local time, which applies to the
        // comparison with the entry.
        uint64_t written = 0; // an entry's date may be local to another time zone
        if (entry->name && is_plainname(entry->name->name) &&
            path_exists(folder, entry->name->name) &&
            !path_getfilemoddate(entry->name->name, folder, &written) && written < built &&
            date_tolocal(written) < entry->date)
            replaced.emplace_back(entry->name->name);
    });
    if (replaced.empty() || !(folder = collective_ownfolder(x->volume, 1)))
        return;
    for (const std::string& name : replaced) {
        // Without a dot rfind gives npos, and min turns that into the full length. So "song.json"
        // becomes "song (replaced).json", and "readme" becomes "readme (replaced)".
        const size_t end = std::min(name.rfind('.'), name.size());
        const std::string kept =
            free_filename(folder, name.substr(0, end) + " (replaced)" + name.substr(end));
        if (!path_renamefile(name.c_str(), folder, kept.c_str()))
            post("%s: %s brings a newer one, what was written is kept in %s", name.c_str(),
                 x->filename->name, kept.c_str());
    }
}

// May run more than once for a collective, so earlier arguments are freed first. For that reason
// argv must not be the collective's own. A negative argc counts as none.
void xpcoll_loadpatchers(xpcoll* x, long argc, atom* argv) {
    put_replacedaside(x);
    sysmem_freeptr(std::exchange(x->argv, nullptr));
    x->argc = argv ? std::max(argc, 0L) : 0;
    if (x->argc && (x->argv = (atom*)sysmem_newptr((uint64_t)x->argc * sizeof(atom))))
        std::copy(argv, argv + x->argc, x->argv);
    // Collected before anything is loaded, because a running document may add or rename entries.
    // Texts whose names begin with "init" come first and need no load flag. Lookup names are in
    // lower case, so "Init.txt" counts as well.
    std::vector<xpcentry*> wanted; // documents run while they load
    each_entry(x, [&](xpcentry* entry) {
        if (entry->type == filetype("TEXT") && entry->lookupname &&
            !strncmp(entry->lookupname->name, "init", 4))
            wanted.push_back(entry);
    });
    each_entry(x, [&](xpcentry* entry) {
        if (entry->flags & XPCENTRY_FLAG_LOAD && entry->name &&
            (entry->type == filetype("JSON") || entry->type == filetype("TEXT") ||
             entry->type == filetype("zubb")))
            wanted.push_back(entry);
    });
    x->loading = 1;
    // Entries aren't removed from the list here, but the collective itself must be kept by the
    // caller, as finish_opening does.
    for (xpcentry* const entry : wanted)
        xpcoll_loadentry(x, entry);
    x->loading = 0;
}

// All that the file holds, as one entry.
void xpcoll_addentry(xpcoll* x, const char* name, uint32_t type, sysfile* file, uint32_t offset) {
    uint64_t length = 0;
    xpcentry* const entry = xpcentry_new(x);
    if (!entry)
        return;
    sysfile_geteof(file, &length);
    xpcentry_setname(entry, gensym(name));
    entry->type = type;
    entry->offset = offset;
    // Sizes have 32 bits: a file of 5 GB gets 4294967295 instead of a size that has wrapped
    // around.
    entry->size = (uint32_t)std::min<uint64_t>(length, UINT32_MAX);
    // With this flag xpcoll_loadpatchers loads the entry, if its type is one of those that it
    // takes.
    entry->flags = XPCENTRY_FLAG_LOAD;
}

// The steps that all ways to open one end with. Null when it was let go of meanwhile.
xpcoll* finish_opening(xpcoll* x, long load, long argc, atom* argv) {
    // A document can reference the collective and let it go again while it loads. This use keeps
    // it alive until all steps are done.
    CollectiveInUse use(x);
    // Goes before the documents, since searches prefer what is on disk to the entries.
    xpcoll_copyassets(x);
    if (load)
        xpcoll_loadpatchers(x, argc, argv);
    return use.release() ? x : nullptr;
}

} // namespace

bool CollectiveInUse::release() {
    // Leaves null behind, so that the destructor doesn't let go a second time.
    xpcoll* const left = std::exchange(x, nullptr);
    --left->uses;
    // Worked out beforehand, because left may no longer exist after the next line. The condition
    // has to stay the same as in free_when_left.
    const bool goes = left->references <= 0 && left->uses <= 0 && left->held && !left->latefree;
    free_when_left(left);
    return !goes;
}

// --- Records

xpcoll* xpcoll_new(symbol* name, t_pathid path, sysfile* file, t_pathid volume) {
    // Fields not set here, such as the counts, held and latefree, are expected to be zero from
    // object_alloc.
    if (!c_xpcoll)
        xpcoll_initclass();
    auto* const x = (xpcoll*)object_alloc(c_xpcoll);
    if (!x)
        return nullptr;
    x->filename = name;
    x->path = path;
    x->volume = volume;
    x->entries = linklist_new();
    x->tables = new collectivetables;
    // The conflicts haven't been counted yet.
    x->stale = 1;
    // From here on searches can find the collective, though it has no entries yet.
    s_collectives.push_back(x);
    x->extraction = xpcoll_temppath_forinstance(x);
    x->file = file;
    return x;
}

// The new entry has no name, and the index passes it over until xpcentry_setname is called.
xpcentry* xpcentry_new(xpcoll* owner) {
    auto* const entry = (xpcentry*)object_alloc(c_xpcentry);
    if (!entry)
        return nullptr;
    entry->owner = owner;
    entry->mergeaction = XPCENTRY_MERGE_USECOLLECTIVE;
    linklist_append(owner->entries, entry);
    owner->tables->indexed = false;
    return entry;
}

// The lookup name has to be written as LookupName writes it, or searches by name would miss the
// entry. The owner must be set before, because its index is reset here.
void xpcentry_setname(xpcentry* entry, symbol* name) {
    std::string text = name->name;
    lower_string(text.data());
    entry->name = name;
    entry->lookupname = gensym(text.c_str());
    entry->owner->tables->indexed = false;
}

// May be called repeatedly, as both pointers are left null. Once the clock is gone, the last one
// to let go frees the collective without delay.
void xpcoll_closefile(xpcoll* x) {
    if (x->latefree)
        freeobject(std::exchange(x->latefree, nullptr));
    if (x->file)
        sysfile_close(std::exchange(x->file, nullptr));
}

void xpcoll_init() {
    main_thread_only();
    // Numbers start over, so no collective from before may still be open, or two could share one.
    s_nextvolume = FIRST_VOLUME;
    xpcoll_createtempfolder();
}

void xpcoll_close() {
}

void xpcoll_setdebug(long on) {
    g_collective_debug = on != 0;
}

// --- Opening

xpcoll* xpcoll_open(const char* name, t_pathid path, uint32_t type, long load, long argc,
                    atom* argv) {
    main_thread_only();
    // Only this type is read as a plain file. For the others an opener of resources has to be
    // installed, or opening fails.
    xpcoll* const x = type == filetype("zb@c") ? xpcoll_newfile(gensym(name), path, SYSFILE_READ)
                                               : xpcoll_newresfile(gensym(name), path);
    if (!x) {
        error("%s: error opening file", name);
        return nullptr;
    }
    // A negative argc is no count here: it is the path to record instead of the one given, and no
    // arguments are left.
    if (x->resources && path > 0 && argc < 0) {
        x->path = (t_pathid)argc;
        argc = 0;
    }
    if (const long code = xpcoll_loaddirectory(x)) {
        error("%s: error %d making directory", name, (int)code);
        ouchstring(format_tr("%s is damaged and can't be opened: a part of it is missing."), name);
        // Also closes the file and removes the extraction folder.
        object_free(x);
        return nullptr;
    }
    return finish_opening(x, load, argc, argv);
}

xpcoll* xpcoll_opensysfile(const char* name, uint32_t type, sysfile* file, long load, long argc,
                           atom* argv) {
    main_thread_only();
    // NO_FILE as the path, because only the open file is known and no folder. Entries are
    // therefore opened from the file's memory.
    xpcoll* const x = file ? new_volume(gensym(name), NO_FILE, file) : nullptr;
    if (!x) {
        error("%s: error opening file", name);
        return nullptr;
    }
    // These types have a directory. A file of another type becomes the single entry of its
    // collective.
    if (type == filetype("zubc") || type == filetype("zb@c") || type == filetype("zbfr")) {
        if (const long code = xpcoll_loaddirectory(x)) {
            error("%s: error %d making directory", name, (int)code);
            // Otherwise xpcoll_free would close it.
            x->file = nullptr; // it stays the caller's
            object_free(x);
            return nullptr;
        }
    } else {
        xpcoll_addentry(x, name, type, file, 0);
    }
    return finish_opening(x, load, argc, argv);
}

xpcoll* xpcoll_fromnameddata(sysmem_handle data, long create, const char* name) {
    main_thread_only();
    // Data is only wrapped when no open collective that searches may see holds the name already.
    if (xpcoll* const x = from_name(name))
        return x;
    if (!data || !create)
        return nullptr;
    sysfile *content = nullptr, *file = nullptr;
    const sysmem_handle memory = sysmem_newhandleclear(16);
    if (!memory)
        return nullptr;
    if (sysfile_openhandle(
            memory, SYSFILE_MEMORY_WRITABLE | SYSFILE_MEMORY_GROWS | SYSFILE_MEMORY_FREE, &file) ||
        !file) {
        // Until the file is open, the memory has to be freed by hand. Afterwards closing the file
        // does it, as below when no record could be made.
        sysmem_freehandle(memory);
        return nullptr;
    }
    xpcoll* const x = new_volume(symbol_unique(), NO_FILE, file);
    if (!x) {
        sysfile_close(file);
        return nullptr;
    }
    // Only creates the clock. It starts when an entry closes or a reference is dropped, so a
    // collective that nobody has used yet doesn't run out.
    x->latefree = clock_new(x, (method)xpcoll_latefree);
    // The callback may free the collective, and the list is used from the main thread.
    clock_set_mainthread(x->latefree, 1);
    uint32_t type = 0;
    fileformat_type(name, &type);
    // New content goes behind the 16 cleared bytes at the start.
    sysfile_setpos(file, SYSFILE_FROMEND, 0);
    // SYSFILE_MEMORY_KEEP leaves the data to the caller when content is closed.
    if (!sysfile_openhandle(data, SYSFILE_MEMORY_KEEP, &content) && content)
        xpcoll_addfilehandle(x, name, content, type, 0, 0);
    if (content)
        sysfile_close(content);
    // A failure while adding, or no entry at all, means that there is nothing to give out.
    if (!x->failure && linklist_getsize(x->entries))
        return x;
    object_free(x);
    return nullptr;
}

// The collective may be gone afterwards, if the documents have let go of it. Nothing tells the
// caller, who should hold a reference to use it further.
void xpcoll_load(xpcoll* x, long argc, atom* argv) {
    main_thread_only();
    finish_opening(x, 1, argc, argv);
}

void xpcoll_setclientcallback(xpcoll* x, void* client, method callback) {
    x->client = client;
    x->callback = callback;
}

// Sets held for good: from now on the collective goes when the last one lets go.
void xpcoll_reference(xpcoll* x) {
    main_thread_only();
    x->held = 1;
    ++x->references;
    cancel_latefree(x);
}

// The collective may be gone on return, unless it has a clock.
void xpcoll_dereference(xpcoll* x) {
    main_thread_only();
    --x->references;
    if (x->latefree)
        clock_delay(x->latefree, LATE);
    free_when_left(x);
}

// --- Open collectives

xpcoll* xpcoll_fromvolid(t_pathid volume) {
    // Collectives being written have volume 0, so 0 would find the first of those.
    for (xpcoll* const x : s_collectives)
        if (x->volume == volume)
            return x;
    return nullptr;
}

xpcoll* xpcoll_fromname(symbol* name) {
    return from_name(name ? name->name : nullptr);
}

long xpcoll_voltoname(t_pathid volume, char* name) {
    const xpcoll* const x = xpcoll_fromvolid(volume);
    if (!x)
        return KERR_GENERIC;
    // The caller's buffer needs room for FILE_NAME_SIZE characters.
    strncpy_zero(name, x->filename->name, FILE_NAME_SIZE);
    return KERR_NONE;
}

// 1 for a collective read from resources, and 0 for another or for an unknown volume.
long xpcoll_sourcetype(const char*, t_pathid volume) {
    const xpcoll* const x = xpcoll_fromvolid(volume);
    return x && x->resources;
}

t_pathid xpcoll_getvol(xpcoll* x) {
    return x->volume;
}

t_pathid xpcoll_getpath(xpcoll* x) {
    return x->path;
}

t_pathid xpcoll_gettemppath_forinstance(xpcoll* x) {
    return x->extraction;
}

// --- Entries

_linklist* xpcoll_getentries(xpcoll* x) {
    return x->entries;
}

xpcentry* xpcoll_getnamedentry(xpcoll* x, symbol* name) {
    return xpcoll_gettypenamedentry(x, name, 0);
}

xpcentry* xpcoll_gettypenamedentry(xpcoll* x, symbol* name, uint32_t type) {
    return find_entry(x, name ? name->name : nullptr, type);
}

// The text is compared with lookup names as it is, so it has to be in lower case. Hidden entries
// are found too. The array is new memory for the caller to free, and entries isn't touched when
// nothing matches.
void xpcoll_getmatchingentries(xpcoll* x, symbol* text, xpcentry*** entries, long* count) {
    std::vector<xpcentry*> found;
    each_entry(x, [&](xpcentry* entry) {
        if (entry->lookupname && strstr(entry->lookupname->name, text->name))
            found.push_back(entry);
    });
    *count = (long)found.size();
    if (found.empty())
        return;
    *entries = (xpcentry**)sysmem_newptr(found.size() * sizeof(xpcentry*));
    if (*entries)
        std::copy(found.begin(), found.end(), *entries);
    else
        *count = 0;
}

void xpcoll_renameentry(xpcoll* x, symbol* name, symbol* newname) {
    // A null name isn't refused here, it renames the first visible top-level entry.
    xpcentry* const entry = x && newname ? xpcoll_getnamedentry(x, name) : nullptr;
    if (entry)
        xpcentry_setname(entry, newname);
}

long xpcoll_getentryflags(xpcoll* x, symbol* name) {
    const xpcentry* const entry = x && name ? xpcoll_getnamedentry(x, name) : nullptr;
    // 0 means either no such entry or an entry without flags.
    return entry ? entry->flags : 0;
}

void xpcoll_setentryflags(xpcoll* x, symbol* name, long flags) {
    xpcentry* const entry = x && name ? xpcoll_getnamedentry(x, name) : nullptr;
    if (!entry)
        return;
    // Replaces all flags instead of adding some. An entry that becomes hidden is no longer found
    // by name, so its flags can't be reached this way again.
    entry->flags = (int32_t)flags;
    x->tables->indexed = false;
}

long xpcoll_haslowpriority(xpcoll* x) {
    bool found = false;
    each_entry(x, [&found](const xpcentry* entry) {
        found = found || entry->flags & XPCENTRY_FLAG_LOWPRIORITY;
    });
    return found;
}

static sysmem_handle xpcoll_loadresource(xpcoll* x, const xpcentry* entry) {
    return x->resources->load(entry->type, entry->resid);
}

static long open_resource(xpcoll* x, xpcentry* entry, sysfile** file) {
    const sysmem_handle data = xpcoll_loadresource(x, entry);
    if (!data)
        return KERR_GENERIC;
    // On success the memory belongs to the file, which frees it when it closes. Otherwise it has
    // to be freed here.
    if (!sysfile_openhandle(data, SYSFILE_MEMORY_FREE, file) && *file)
        return KERR_NONE;
    sysmem_freehandle(data);
    return KERR_GENERIC;
}

// A part of the collective's own memory, which lives as long as it does.
static long open_inmemory(xpcoll* x, xpcentry* entry, sysfile** file) {
    const sysfile* const own = x->file;
    if (!own || !own->memory)
        return KERR_GENERIC;
    // A block ends at its own start plus length. Other memory is measured now, as it may have
    // grown.
    const uint64_t size =
        own->flags & SYSFILE_BLOCK ? own->start + own->length : sysmem_handlesize(own->memory);
    const uint64_t start = own->start + entry->offset;
    // The start is checked first, or the subtraction could wrap around. With a size of 100, a
    // start of 90 and an entry of 20, only 10 bytes are left and opening fails.
    return start > size || entry->size > size - start
               ? (long)KERR_GENERIC
               : sysfile_openptrsize(*own->memory + start, entry->size, 0, file);
}

long xpcoll_openentry(xpcoll* x, xpcentry* entry, sysfile** file) {
    main_thread_only();
    *file = nullptr;
    if (x->resources)
        return keep_open(x, open_resource(x, entry, file), file);
    if (x->path == NO_FILE || !x->file || x->file->memory)
        return keep_open(x, open_inmemory(x, entry, file), file);
    // Not by its name: a newer collective may have taken that.
    const int descriptor = fcntl(x->file->descriptor, F_DUPFD_CLOEXEC, 0);
    // The copy has its own descriptor, so closing the entry leaves the collective's file open.
    if (descriptor < 0 || !(*file = sysfile_new(descriptor)))
        return KERR_GENERIC;
    // The offset counts from where the collective starts within its file. With a start of 1000, an
    // offset of 200 and a size of 50, the entry covers bytes 1200 to 1249.
    sysfile_subfile(*file, x->file->start + entry->offset, entry->size);
    return keep_open(x, KERR_NONE, file);
}

// --- For whoever looks for files

long xpcoll_filesearch(const char* name, t_pathid volume, t_pathid* path, uint32_t* type,
                       const uint32_t* types, short count, long* lowpriority) {
    // Asked before the thread check, so any thread may search while no collective is open.
    if (s_collectives.empty())
        return KERR_GENERIC;
    main_thread_only();
    // Unpacked folders go before files and entries. The path returned is the folder that contains
    // the one found.
    for (xpcoll* const each : s_collectives)
        if ((volume ? each->volume == volume : !(each->hidden & 1)) &&
            is_unpacked(each, name, types, count)) {
            *path = each->extraction;
            if (type)
                *type = filetype("fold");
            if (lowpriority)
                *lowpriority = 0;
            return KERR_NONE;
        }
    xpcentry* entry = nullptr;
    // Without a volume only the first collective with the name is considered. If its entry has an
    // unwanted type, later ones aren't tried.
    xpcoll* const x = volume ? xpcoll_fromvolid(volume) : from_name(name, &entry);
    uint32_t found = 0;
    // One without a volume is still being written and can't be read from.
    if (!x || !x->volume)
        return KERR_GENERIC;
    if (lowpriority)
        *lowpriority = 0;
    // What is on disk goes before the entry of the same name, and its type isn't compared with
    // those wanted.
    if (is_extracted(x, name, path, &found)) {
        if (type)
            *type = found;
        return KERR_NONE;
    }
    if (volume)
        entry = find_entry(x, name);
    if (!entry || !is_wanted(entry->type, types, count) ||
        (entry->type == filetype("iLaX") && single_check()))
        return KERR_GENERIC;
    if (type)
        *type = entry->type;
    *path = x->volume;
    if (lowpriority)
        *lowpriority = (entry->flags & XPCENTRY_FLAG_LOWPRIORITY) != 0;
    return KERR_NONE;
}

long xpcoll_gettype(const char* name, t_pathid volume, const uint32_t* types, short count,
                    fileinfo* info) {
    main_thread_only();
    xpcoll* const x = xpcoll_fromvolid(volume);
    if (!x)
        return KERR_GENERIC;
    t_pathid path = 0;
    // As in xpcoll_filesearch, a file on disk counts whatever types are asked for.
    if (is_extracted(x, name, &path, &info->type))
        return KERR_NONE;
    const xpcentry* const entry = find_entry(x, name);
    if (!entry || !is_wanted(entry->type, types, count))
        return KERR_GENERIC;
    info->type = entry->type;
    return KERR_NONE;
}

long xpcoll_openfile(const char* name, t_pathid volume, sysfile** file, long permission) {
    main_thread_only();
    *file = nullptr;
    xpcoll* const x = xpcoll_fromvolid(volume);
    t_pathid path = 0;
    uint32_t type = 0;
    if (!x) {
        // A copy, because the search may change the name that it is given.
        char found[PATH_NAME_SIZE];
        strncpy_zero(found, name ? name : "", sizeof found);
        // A positive path has to be the number of an open collective, or nothing is opened.
        return !name || locatefile_extended(found, &path, &type, nullptr, 0) ||
                       (path > 0 && !xpcoll_fromvolid(path))
                   ? (long)KERR_GENERIC
                   : path_opensysfile(found, path, file, permission);
    }
    // Counted like an open entry, since the file lies in a folder that is deleted with the
    // collective.
    if (is_extracted(x, name, &path, &type))
        return keep_open(x, path_opensysfile(name, path, file, permission), file);
    xpcentry* const entry = find_entry(x, name);
    return entry ? xpcoll_openentry(x, entry, file) : (long)KERR_GENERIC;
}

// Whether a name is in the volume, and no file elsewhere goes first.
static bool found_first(const char* name, t_pathid volume, t_pathid* path, uint32_t* type,
                        const uint32_t* types, short count, bool& spare) {
    long lowpriority = 0;
    // Path and type are filled in even if the answer is false because of a low priority. The
    // caller must not use them then.
    if (xpcoll_filesearch(name, volume, path, type, types, count, &lowpriority))
        return false;
    spare = spare || lowpriority;
    return !lowpriority;
}

// Whether an object of another document asks for a file while this patcher loads.
static bool asks_elsewhere(void* patcher) {
    // Needs a current context, which the loop in event_locatefile_collectiveload guarantees. A
    // patcher that asks itself, or an object outside of any patcher, doesn't count as elsewhere.
    void* const asking = eventcontext_get()->object;
    void* const around = asking && !jpatcher_is_patcher(asking) ? patcher_around(asking) : nullptr;
    return around && jpatcher_get_toppatcher(around) != jpatcher_get_toppatcher(patcher);
}

long event_locatefile_collectiveload(char* name, t_pathid* path, uint32_t* type,
                                     const uint32_t* types, short count) {
    constexpr long not_found = 1;
    if (s_collectives.empty())
        return not_found;
    main_thread_only();
    // Goes from the innermost context outwards. The first patcher that comes from a collective
    // decides, and outer ones aren't asked.
    for (const eventcontext* each = eventcontext_get(); each; each = each->previous) {
        if (each->eventclass != EVENTCONTEXT_PATCHER || !each->object)
            continue;
        const auto volume = (t_pathid)object_attr_getlong(each->object, "vol"_sym);
        if (volume <= 0)
            continue; // most patchers load from folders
        if (asks_elsewhere(each->object))
            return not_found;
        // Results are gathered in locals, so that name, path and type stay unchanged when nothing
        // is found.
        bool spare = false;
        t_pathid found = 0;
        uint32_t foundtype = 0;
        // The name is passed as a string of its own, so it can be written back into the caller's
        // buffer, which needs PATH_NAME_SIZE characters.
        const auto take = [&](const std::string& whole) {
            if (!found_first(whole.c_str(), volume, &found, &foundtype, types, count, spare))
                return false;
            strncpy_zero(name, whole.c_str(), PATH_NAME_SIZE);
            *path = found;
            if (type)
                *type = foundtype;
            return true;
        };
        if (take(name))
            return 0;
        char suffix[64] = "";
        // With a low priority entry the search stops, so that a file elsewhere can go first. A
        // name that already has a suffix for these types gets no other.
        if (spare || (fileformat_typesuffix(name, suffix, types, count), *suffix))
            return not_found;
        const std::string stem = name;
        for (short i = 0; i < count; ++i) {
            symbol* suffixes[64];
            // Goes in as the room in the array and comes back as the number of suffixes.
            long most = std::size(suffixes);
            fileformat_typetosuffix(types[i], suffixes, &most);
            // Suffixes are tried in the order of the types, and the first match wins. A low
            // priority match ends the attempts for all types, since spare stays set.
            for (long j = 0; j < most && !spare; ++j)
                if (fileformat_subok(suffixes[j]->name) && take(stem + suffixes[j]->name))
                    return 0;
        }
        return not_found;
    }
    return not_found;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
