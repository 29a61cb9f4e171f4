// The ways in which a file becomes a document or an object.
#include "files/loading/openers.h"
#include "files/loading/openingloops.h"
#include "files/loading/translated.h"
#include "files/paths/diskname.h"
#include "files/types/filesuffixes.h"
#include "files/types/filetype.h"
#include "kernel/object/class.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/evaluate.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <strings.h>
#include <utility>
#include <vector>

// Turns a name from a dialog, a dropped file, a typed word or a box into a patcher, an object or a
// call to another layer. menuload and dropload sort by type; documents go through open_document,
// which tries open windows, then projects, then fileload_type. Loading ends in lowload_type,
// reached through load_document for documents with "#0" to "#9" kept, and through intload_type for
// patchers with padded arguments. newload serves boxes: it asks the known classes first, then lets
// a classfile decide between plug-in and patcher. The hooks defined here answer that nothing was
// done until another layer replaces them.
void* (*g_open_inproject)(const char*, short) = [](const char*, short) -> void* { return nullptr; };
long (*g_show_collective)(const char*, short) = [](const char*, short) { return 0L; };
long (*g_open_package)(const char*, short) = [](const char*, short) { return -1L; };

static constexpr uint32_t COLLECTIVE = filetype("zb@c"), OLD_COLLECTIVE = filetype("zubc");
static constexpr uint32_t EXTERNAL = filetype("iLaX");

namespace {
// What documents get, so that "#0" to "#9" stay in them as they are.
struct documentarguments {
    atom atoms[10];
    documentarguments() {
        for (int i = 0; i < 10; ++i)
            atom_setsym(atoms + i, gensym(("#" + std::to_string(i)).c_str()));
    }
};

// Builds the list of types that the search functions take as an array and a count. It is an own
// copy, so loader_locateobject can shorten it.
struct typelist {
    uint32_t types[TYPELIST_MOST];
    short count;
    explicit typelist(long flags) { typelist_make(types, flags, &count); }
};
} // namespace

constexpr long OPENED_TYPES =
    TYPELIST_PATCHERS | TYPELIST_COLLECTIVES | TYPELIST_DEVICES | TYPELIST_SNIPPETS;

static bool is_collective(uint32_t type) {
    return type == COLLECTIVE || type == OLD_COLLECTIVE;
}

// Passes null through, so that the result of a load can be handed over without a test.
static void* shown(void* x) {
    if (x)
        object_method(x, "vis"_sym);
    return x;
}

// ---- Documents

// Those that hold no patcher open in an editor.
static bool is_text(const char* name, short path, uint32_t type) {
    // Type 0 means that the caller doesn't know it, so the file is asked.
    if (!type)
        path_getzubfiletype(name, path, &type);
    return type == filetype("TEXT") || (type == filetype("JSON") && !named_aspatcher(name));
}

void warn_unopened(const char* name, bool damaged) {
    const char* const text = damaged ? "%s is damaged and can't be opened. The console says why."
                                     : "%s can't be opened: it holds no patcher.";
    // The finished text goes through "%s", or a percent sign in a file's name would be read as a
    // format.
    ouchstring("%s", translated(text, name).c_str());
}

// With `reuse` an open window comes first, then an open project, and last an ordinary load.
static void* open_document(const char* name, short path, uint32_t type, long reuse) {
    void* const open = reuse ? loader_findtoplevelwindow(name, path) : nullptr;
    const long before = loader_damagedfiles();
    void* const document = open ? open : g_open_inproject(name, path);
    // A risen count means that the project tried the file and found it damaged. Null is then the
    // answer, and the file isn't loaded a second time.
    const bool tried = document || loader_damagedfiles() != before;
    return tried ? document : fileload_type(name, path, type);
}

// The count of damaged files before and after tells a damaged file from one that holds no patcher.
// A text that isn't damaged brings no warning, only null.
void* open_chosen(const char* name, short path, uint32_t type, long reuse) {
    const long before = loader_damagedfiles();
    void* const document = open_document(name, path, type, reuse);
    const bool damaged = loader_damagedfiles() != before;
    if (!document && (damaged || !is_text(name, path, type)))
        warn_unopened(name, damaged);
    return document;
}

// Null when the dialog gives no file, and also when another layer opened it.
void* menuload() {
    const typelist wanted(OPENED_TYPES);
    char name[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t chosen = 0;
    dialog_setkey(filetype("mopn"));
    if (open_dialog(name, &path, &chosen, wanted.types, wanted.count))
        return nullptr;
    fileinfo info;
    path_extendedfileinfo(name, path, &info, wanted.types, wanted.count, 1);
    // Two types go along: the one chosen in the dialog and the one found for the file. They may
    // differ, and menuload_doload looks at both.
    void* x = shown(menuload_doload(name, path, chosen, info.type));
    // Done whatever x is, since null is also the answer for projects, lessons and collectives.
    recent_add(name, path, info.type, 0);
    return x;
}

// The dialog's type decides; the file's own type matters for "mPak" and in open_chosen. Only the
// last branch gives a patcher, the others null.
void* menuload_doload(const char* name, short path, uint32_t dialogtype, uint32_t type) {
    if (dialogtype == filetype("mLsn")) {
        g_upcalls.lesson_open(name, path, 1);
    } else if (dialogtype == filetype("mPak") || type == filetype("mPak")) {
        g_open_package(name, path);
    } else if (dialogtype == filetype("mPrj")) {
        g_upcalls.project_load(name, path);
    } else if (dialogtype == filetype("mZip")) {
        g_upcalls.project_unpack(name, path);
    } else if (is_collective(dialogtype)) {
        if (!g_show_collective(name, path))
            g_upcalls.xpcoll_open(name, path, dialogtype, 1, 0, nullptr);
    } else {
        return open_chosen(name, path, type, 0);
    }
    return nullptr;
}

void dropload_markready() {
}

// Gives 1 for a file that was taken care of and 0 otherwise, which includes files of types that
// aren't wanted.
long dropload(const char* name, short path) {
    const typelist wanted(OPENED_TYPES | TYPELIST_EXTERNALS);
    fileinfo info;
    if (path_extendedfileinfo(name, path, &info, wanted.types, wanted.count, 1))
        return 0;
    if (is_collective(info.type)) {
        // A collective that is open already comes to the front instead of being opened twice.
        if (!g_show_collective(name, path)) {
            documentarguments arguments;
            path_setdefault(path, 0);
            g_upcalls.xpcoll_open(name, path, info.type, 1, 10, arguments.atoms);
        }
        recent_add(name, path, info.type, 0);
        return 1;
    }
    switch (info.type) {
    case EXTERNAL: {
        symbol* classname;
        // The result can be ignored: for a plug-in that isn't registered the name is that of the
        // file without its suffix.
        nametab_objectname(name, &classname);
        external_load(name, path, classname);
        return 1;
    }
    case filetype("JSON"):
    case filetype("TEXT"):
    case filetype("kdev"):
    case filetype("mSnp"):
    case filetype("zubb"):
        // Only what opens as a document joins the recent files here; the rest is handed to
        // opened_load. No warning is given, unlike in open_chosen.
        if (shown(open_document(name, path, info.type, 1)))
            recent_add(name, path, info.type, 0);
        else
            g_upcalls.opened_load(name, path, info.type);
        return 1;
    case filetype("mPrj"):
        g_upcalls.project_load(name, path);
        recent_add(name, path, info.type, 0);
        return 1;
    case filetype("mZip"):
        return g_upcalls.project_unpack(name, path) != nullptr;
    case filetype("mPak"):
        g_open_package(name, path);
        return 1;
    case filetype("mLsn"):
        g_upcalls.lesson_open(name, path, 1);
        break;
    }
    g_upcalls.opened_load(name, path, info.type);
    return 0;
}

void* fileload(const char* name, short path) {
    return fileload_type(name, path, 0);
}

// Type 0 is allowed: fileload_extended finds it out.
void* fileload_type(const char* name, short path, uint32_t type) {
    return fileload_unique(name, path, type, 0);
}

void* fileload_unique(const char* name, short path, uint32_t type, long reuse) {
    // The window is given as it is, neither shown nor brought to the front.
    if (void* open = reuse ? loader_findtoplevelwindow(name, path) : nullptr)
        return open;
    documentarguments arguments;
    long flags;
    return fileload_extended(name, path, type, 10, arguments.atoms, &flags);
}

// The list of files that are loading starts anew for documents.
static void* load_document(const char* name, short path, uint32_t type, long argc, atom* argv,
                           long textfallback) {
    char own[FILE_NAME_SIZE]; // the caller's may change while the patcher is made
    copy_filename(own, name);
    path_setdefault(path, 0);
    // Holds for this one load: set when the path is positive, and cleared afterwards whatever came
    // of it.
    g_zub_no_unlock = path > 0;
    void* x = lowload_type(own, path, type, argc, argv, textfallback);
    g_zub_no_unlock = 0;
    return x;
}

// Starts a fresh recursion check and registers the file as being opened. `flags` may be null and
// is otherwise set to 0.
void* fileload_extended(const char* name, short path, uint32_t type, long argc, atom* argv,
                        long* flags) {
    if (!type)
        path_getzubfiletype(name, path, &type);
    loader_startrecursecheck();
    // Must live until the load has ended: while it does, Opening::has lets
    // nameload_unique_internal refuse the same file.
    const Opening opening(name, path);
    void* x = load_document(name, path, type, argc, argv, 1);
    if (flags)
        *flags = 0;
    return x;
}

// Gives up when the type can't be found out, where fileload_extended would go on.
void* primload(const char* name, short path) {
    uint32_t type = 0;
    return path_getzubfiletype(name, path, &type) ? nullptr : primload_type(name, path, type);
}

// Leaves the recursion check as it is and registers no Opening, unlike fileload_extended. It also
// passes 0 for textfallback.
void* primload_type(const char* name, short path, uint32_t type) {
    documentarguments arguments;
    return load_document(name, path, type, 10, arguments.atoms, 0);
}

// ---- By name, along the search path

bool locate_document(const char* name, const uint32_t* types, short count, char* found, short* path,
                     uint32_t* type) {
    // A copy, because types are struck from it while the search goes on.
    std::vector<uint32_t> wanted(types, types + count);
    std::string text; // the first file that holds no patcher
    t_pathid textpath = 0;
    uint32_t texttype = 0;
    do {
        // Copied anew for every round, since the search may have changed it.
        copy_pathname(found, name);
        if (locatefile_extended(found, path, type, wanted.data(), (short)wanted.size()))
            break;
        // Types other than TEXT and JSON are accepted at once; these two must show that they hold
        // a patcher. Suppose a TEXT without one is found first: it is remembered, TEXT is struck,
        // and the next round can still find a JSON patcher of that name.
        if ((*type != filetype("TEXT") && *type != filetype("JSON")) ||
            loader_holdspatcher(found, *path, *type))
            return true;
        // Later finds without a patcher don't displace the first.
        if (!texttype) {
            text = found;
            textpath = *path;
            texttype = *type;
        }
    } while (std::erase(wanted, *type) && !wanted.empty());
    if (!texttype)
        return false;
    // Later rounds wrote over the results, so the remembered file is put back.
    copy_pathname(found, text);
    *path = textpath;
    *type = texttype;
    return true;
}

void* stringload(const char* name) {
    return stringload_unique(name, 0);
}

// Looks among patcher types alone, so collectives and devices aren't found by this way. What it
// gives has been shown.
void* stringload_unique(const char* name, long reuse) {
    char found[PATH_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = 0;
    const typelist patchers(TYPELIST_PATCHERS);
    if (!locate_document(name, patchers.types, patchers.count, found, &path, &type))
        return nullptr;
    if (void* open = reuse ? loader_findtoplevelwindow(name, path) : nullptr)
        return shown(open);
    documentarguments arguments;
    long flags;
    return shown(fileload_extended(found, path, type, 10, arguments.atoms, &flags));
}

void* nameload(const char* name, long argc, atom* argv, long vis) {
    return nameload_unique(name, argc, argv, vis, 0);
}

// Null when no file of that name is found; otherwise the found name, folder and type go on to
// nameload_unique_internal.
void* nameload_unique(const char* name, long argc, atom* argv, long vis, long unique) {
    char found[PATH_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = 0;
    const typelist wanted(OPENED_TYPES);
    return locate_document(name, wanted.types, wanted.count, found, &path, &type)
               ? nameload_unique_internal(found, path, type, argc, argv, vis, unique)
               : nullptr;
}

void* nameload_unique_internal(const char* name, short path, uint32_t type, long argc, atom* argv,
                               long vis, long unique) {
    if (void* open = unique ? loader_findtoplevelwindow(name, path) : nullptr) {
        // An open patcher is brought to the front only if the caller wants it seen.
        if (vis)
            object_method(open, "front"_sym);
        return open;
    }
    if (is_collective(type)) {
        // The collective makes its own windows, so null here doesn't mean failure.
        g_upcalls.xpcoll_open(name, path, type, 1, argc, argv);
        return nullptr;
    }
    if (type != filetype("JSON") && type != filetype("TEXT") && type != filetype("mSnp") &&
        type != filetype("zubb"))
        return nullptr;
    // A file that is being opened further up the calls isn't started again, or it would load
    // itself without end.
    if (Opening::has(name, path))
        return nullptr;
    loader_startrecursecheck();
    const Opening opening(name, path);
    void* x = intload_type(name, path, type, 0, argc, argv, 0);
    if (!x || !vis)
        return x;
    // Reached only when the patcher is to be seen; one loaded with `vis` 0 isn't marked as help.
    // The mark is set before the window appears.
    char suffix[64];
    fileformat_suffix(name, suffix);
    if (!strcasecmp(suffix, ".zubhelp"))
        object_attr_setchar(x, "ishelpfile"_sym, 1);
    return shown(x);
}

namespace {
struct windowsearch {
    symbol* filepath;
    void* patcher;
};
} // namespace

// An object may have a window, too, and its patcher come from the same file.
static long loader_findtlw_cb(void* window, windowsearch* search) {
    // Equal texts share one symbol, so comparing pointers is enough. Once a patcher is found, the
    // remaining windows are passed over.
    if (search->patcher || object_attr_getsym(window, "filepath"_sym) != search->filepath)
        return 0;
    void* const patcher = object_attr_getobj(window, "patcher"_sym);
    // A patcher with a parent is a subpatcher of the file, not its document, so the search goes
    // on.
    if (patcher && !object_attr_getobj(patcher, "parentpatcher"_sym))
        search->patcher = patcher;
    return 0;
}

void* loader_findtoplevelwindow(const char* name, short path) {
    char pathname[PATH_NAME_SIZE];
    // If the path is 0 or more, or the two can't be joined, the name is taken as the whole path.
    if (path >= 0 || path_topathname(path, name, pathname))
        copy_pathname(pathname, name);
    // Before the class of windows is loaded none can be open, so null is right.
    zubclass* windows = class_getifloaded("nobox"_sym, "jwind"_sym);
    const messlist* iterate = windows ? class_fastmess(windows, "iterate"_sym) : nullptr;
    if (!iterate)
        return nullptr;
    windowsearch search{gensym(pathname), nullptr};
    iterate->function(nullptr, (method)loader_findtlw_cb, &search); // of all windows: no receiver
    return search.patcher;
}

// ---- Inside patchers

void* intload(const char* name, short path, long ignored, long argc, atom* argv,
              long textfallback) {
    // For callers that don't know the type: it is found among the patcher types, and any other
    // file gives null.
    const typelist patchers(TYPELIST_PATCHERS);
    fileinfo info;
    return path_extendedfileinfo(name, path, &info, patchers.types, patchers.count, 1)
               ? nullptr
               : intload_type(name, path, info.type, ignored, argc, argv, textfallback);
}

int64_t g_loader_numberofnext;

void loader_padarguments(long argc, const atom* argv, long* count, atom* list) {
    argpad(argc, argv, count, list);
    // The exchange clears the number, so that patchers inside the one being made get numbers of
    // their own.
    if (const int64_t number = std::exchange(g_loader_numberofnext, 0))
        list[0].value.as_long = number;
}

// Refuses while memory is low. The arguments are padded into a local list, so the caller's stay as
// they were.
void* intload_type(const char* name, short path, uint32_t type, long, long argc, atom* argv,
                   long textfallback) {
    if (g_zub_memislow)
        return nullptr;
    atom padded[ARGPAD_COUNT];
    long count;
    loader_padarguments(argc, argv, &count, padded);
    return lowload_type(name, path, type, count, padded, textfallback);
}

// Set by loader_setpath for the next newload, which takes both and resets them to 0.
static uint32_t s_presettype;
static t_pathid s_presetpath;

void loader_setpath(uint32_t type, short path) {
    s_presettype = type;
    s_presetpath = path;
}

bool g_loader_tellsmissing = true;

// Always null, so that callers can return it directly. The message is tied to the object bound to
// "#B".
static void* no_such_object(symbol* classname) {
    if (g_loader_tellsmissing)
        object_error("#B"_sym->thing, "%s: %s", classname->name,
                     g_upcalls.str_tr("No such object"));
    return nullptr;
}

// The message by which "#N" makes an old object of that name; null when there is none.
static messlist* classic_constructor(const char* filename) {
    // Nothing may be bound to "#N" yet, so that is tested before its class is asked.
    void* constructors = common_sym(hash_N)->thing;
    return constructors ? class_fastmess(header_class(constructors), gensym(filename)) : nullptr;
}

// Whether the box lies in a patcher of that file. It can't be in itself.
static bool is_around(const char* name, t_pathid path) {
    if (is_loading(name, path))
        return true;
    // Climbs from the patcher bound to "#P" through its parents. A patcher whose "vol" is 0
    // matches by file name alone, in whatever folder it lies.
    void* around = "#P"_sym->thing;
    for (; around && ispatcher(around); around = object_attr_getobj(around, "parentpatcher"_sym)) {
        const long folder = object_attr_getlong(around, "vol"_sym);
        if ((!folder || folder == path) &&
            object_attr_getsym(around, "filename"_sym) == gensym(name))
            return true;
    }
    return false;
}

// A plug-in that came with the program. Some other box may have loaded it already or not: where a
// patcher of its name lies must not decide which of the two an object is.
static bool locate_own(symbol* classname, char* name, short* path, uint32_t* type) {
    // Works in variables of its own, so that the caller's file stays as it was when the answer is
    // false.
    char found[PATH_NAME_SIZE];
    t_pathid place = 0;
    uint32_t kind = 0;
    nametab_filename(found, classname);
    if (!path_getcache() ||
        pathcache_fast_locatefile(path_getcache(), found, &place, &kind, &EXTERNAL, 1) ||
        g_upcalls.classfilename_getproperty_forfile(gensym(found), place,
                                                    "vx9factoryexternal"_sym) != "yes"_sym)
        return false;
    copy_pathname(name, found);
    *path = place;
    *type = kind;
    return true;
}

// KERR_NONE means that name, path and type describe a file that can make the object. After
// KERR_GENERIC they may hold a rejected file and must not be used.
long loader_locateobject(symbol* classname, long kinds, char* name, short* path, uint32_t* type) {
    typelist wanted(kinds);
    while (wanted.count > 0) {
        // Set again in each round, because the last search may have changed it.
        nametab_filename(name, classname);
        if (locatefile_extended(name, path, type, wanted.types, wanted.count))
            return KERR_GENERIC;
        // A plug-in is taken at once. For any other find, a plug-in of the program's own goes
        // first, if plug-ins are wanted, and only then is the file asked whether it holds a
        // patcher.
        if (*type == EXTERNAL ||
            (kinds & TYPELIST_EXTERNALS && locate_own(classname, name, path, type)) ||
            loader_holdspatcher(name, *path, *type))
            return KERR_NONE;
        uint32_t* const end = wanted.types + wanted.count;
        // Strikes the type that was found but rejected: of four types, a TEXT without a patcher
        // leaves three for the next round. If nothing was struck, the same search would repeat
        // forever, so the loop ends.
        uint32_t* const rest = std::remove(wanted.types, end, *type);
        if (rest == end)
            break;
        wanted.count = (short)(rest - wanted.types);
    }
    return KERR_GENERIC;
}

namespace {
// The file of a class. It is looked for once, for its plug-in as well as for its patcher.
struct classfile {
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = 0;
    // `registered` says that the class has an entry in the name table, `found` that there is a
    // file to load. Neither implies the other.
    bool registered, found;

    // patcher_lostfile is asked twice, before the search and again after one that found nothing. A
    // yes settles it, and the file is then taken as JSON.
    explicit classfile(symbol* classname) {
        registered = nametab_filename(name, classname);
        const auto goeson = [&](bool searched) {
            found = g_upcalls.patcher_lostfile(classname->name, name, &path, searched);
            if (found)
                type = filetype("JSON");
            return found;
        };
        if (goeson(false))
            return;
        found = !loader_locateobject(classname, TYPELIST_EXTERNALS | TYPELIST_PATCHERS, name, &path,
                                     &type);
        if (!found && goeson(true))
            return;
        // A box in a patcher of its own name would make that patcher inside itself again and
        // again, so a plug-in of that name is looked for instead.
        if (found && type != EXTERNAL && is_around(name, path))
            look_for_plugin(classname);
    }

private:
    // A patcher may be named after a plug-in that it uses.
    void look_for_plugin(symbol* classname) {
        // Separate variables, so that the file found before stays when there is no plug-in.
        char other[PATH_NAME_SIZE];
        t_pathid place = 0;
        uint32_t kind = 0;
        if (loader_locateobject(classname, TYPELIST_EXTERNALS, other, &place, &kind))
            return;
        copy_pathname(name, other);
        path = place;
        type = kind;
    }
};
} // namespace

static void* new_fromexternal(const classfile& file, symbol* classname, long argc, atom* argv) {
    char name[FILE_NAME_SIZE];
    copy_filename(name, file.name);
    fileformat_stripsuffix(name, &EXTERNAL, 1);
    // A registered class goes straight to extload; any other is first tried under the file's name
    // without suffix.
    void* x = file.registered ? nullptr : auxtable_checkname(name, argc, argv);
    if (!x)
        x = extload(file.name, file.path, classname, argc, argv);
    // A plug-in may register another name than its file has. One that can't be loaded said so, and
    // a class says itself why it makes no object.
    if (x || external_loadfailcheck(file.path, file.name) ||
        class_getifloaded_casefree("box"_sym, classname) ||
        class_getifloaded_casefree("box"_sym, gensym(name)))
        return x;
    // Left for the case that nothing else accounts for the missing object.
    return no_such_object(classname);
}

// As the file is called in the folder, where it may have the suffix of any of the types.
static void complete_in(t_pathid folder, const std::string& name, const uint32_t* types,
                        short count, char* result) {
    // The first name that exists in the folder wins, so the order of the suffixes decides. If none
    // exists, `result` isn't touched.
    std::vector<symbol*> suffixes = suffixes_tried(types, count, 64);
    suffixes.insert(suffixes.begin(), ps_);
    for (const symbol* suffix : suffixes)
        if (const std::string whole = name + suffix->name; path_exists(folder, whole.c_str())) {
            copy_pathname(result, whole);
            return;
        }
}

static void* new_frompatcher(const classfile& file, long argc, atom* argv) {
    symbol* kind;
    // A reference text can share the name of an object but makes none; new_fromfile turns this
    // null into the message.
    if (file.type == filetype("TEXT") && !filekind_getname(file.name, file.path, &kind) &&
        kind == "reffile"_sym)
        return nullptr;
    // Windows that were open in the document come back with that, not with each copy.
    symbol* const inhibit = "inhibit_subpatcher_vis"_sym;
    // The symbol is bound to itself during the load, as a mark that isn't null. The former value
    // is put back, not cleared, because loads can nest.
    void* const before = std::exchange(inhibit->thing, inhibit);
    void* x = intload_type(file.name, file.path, file.type, 0, argc, argv, 0);
    inhibit->thing = before;
    if (x && ispatcher(x))
        object_method(x, "setclass"_sym);
    return x;
}

// Tries in turn the plug-in's class, an old constructor at "#N", and the file itself, as a plug-in
// or as a patcher. A preset folder skips the first step and changes the file used in the last.
static void* new_fromfile(symbol* classname, long argc, atom* argv, uint32_t presettype,
                          t_pathid presetpath) {
    classfile file(classname);
    if (file.found && file.type == EXTERNAL && !presetpath) {
        symbol* objectname;
        // Starts at 0 because auxtable_search isn't called when the plug-in fails to load. Once
        // the class is found its answer is final, even a null one.
        long found = 0;
        nametab_objectname(file.name, &objectname);
        void* x = external_load(file.name, file.path, objectname)
                      ? nullptr
                      : auxtable_search(&found, classname, argc, argv);
        if (found)
            return x;
    }
    if (file.registered) {
        char filename[FILE_NAME_SIZE];
        nametab_filename(filename, classname);
        // Applies when the class is registered under a file of another name and the object at "#N"
        // has a message of that file name.
        if (strcmp(filename, classname->name) && classic_constructor(filename))
            return typedmess(common_sym(hash_N)->thing, gensym(filename), (short)argc, argv);
    }
    if (presetpath) {
        char name[FILE_NAME_SIZE];
        nametab_filename(name, classname);
        const typelist wanted(TYPELIST_EXTERNALS | TYPELIST_PATCHERS);
        complete_in(presetpath, name, presettype ? &presettype : wanted.types,
                    presettype ? 1 : wanted.count, file.name); // or stays as it is
        file.path = presetpath;
    }
    if (presettype)
        file.type = presettype;
    // With a preset folder the load is tried even if the search found nothing, since the caller
    // has said where the file lies.
    if (!file.found && !presetpath)
        return no_such_object(classname);
    if (file.type == EXTERNAL)
        return new_fromexternal(file, classname, argc, argv);
    void* x = new_frompatcher(file, argc, argv);
    return x ? x : no_such_object(classname);
}

// Makes the object for a box. Null means that none was made, and "#P" is bound afterwards to what
// it was before.
void* newload(symbol* classname, long argc, atom* argv) {
    void* const around = "#P"_sym->thing;
    // Taken before anything is made: a box inside the new object calls newload too and must not
    // get the presets. They are used up even when the class is known and needs no file.
    const uint32_t presettype = std::exchange(s_presettype, 0);
    const t_pathid presetpath = std::exchange(s_presetpath, (t_pathid)0);
    long found;
    void* x = auxtable_search(&found, classname, argc, argv);
    // A known class that made nothing has given its answer, so files are searched only when the
    // class wasn't found.
    if (!found)
        x = new_fromfile(classname, argc, argv, presettype, presetpath);
    "#P"_sym->thing = around;
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
