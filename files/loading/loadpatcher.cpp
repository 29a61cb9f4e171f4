// Opens patchers and what works like one, in every format that they were ever saved in.
#include "files/loading/damagedfiles.h"
#include "files/loading/oldbinary.h"
#include "files/loading/openers.h"
#include "files/loading/translated.h"
#include "files/loading/waitingrecords.h"
#include "files/types/filesuffixes.h"
#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "kernel/text/evaluate.h"
#include "kernel/upcalls.h"
#include "system/stackroom.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

char g_loader_inlowload;
char g_zub_no_unlock;
// 1 while the outermost file in JSON loads, 2 for one inside it. load_nested counts it up and
// down.
long g_loader_depth;
// Returns null by default, so lowload_type can call it without a test.
void* (*g_open_device)(const char*, short) = [](const char*, short) { return (void*)nullptr; };

namespace {
struct loadingfile {
    symbol* name;
    short path; // 0: any file of that name
};
} // namespace

static std::vector<loadingfile> s_loading; // inside each other
static long s_suspended;
static bool s_keepatomrules;

// What a patcher is told about its file.
enum { LOADED_AS_TEXT = 0, LOADED_AS_BINARY = 1, LOADED_BY_FASTLOAD = 2 };

// ---- Loadbangs

long loadbang_suspend() {
    // Only the first suspension empties the queue: a later one would lose what the first is
    // holding back.
    if (!s_suspended)
        g_upcalls.loadbang_clearqueue();
    return ++s_suspended;
}

bool loader_holdsloadbangs() {
    return s_suspended || g_loader_inlowload;
}

void loadbang_resume() {
    // After two suspensions the first resume only counts down to 1, and the second lets the queue
    // go. During a load the loadbangs are left to lowload_postload. A resume without a suspension
    // is ignored.
    if (s_suspended > 0 && !--s_suspended && !g_loader_inlowload)
        g_upcalls.loadbang_dequeue();
}

// Whether the load that begins is part of another one.
static long begin_load() {
    if (g_loader_inlowload)
        return 1;
    // While loadbangs are suspended the queue may hold those of earlier files, so it must not be
    // emptied.
    if (!s_suspended)
        g_upcalls.loadbang_clearqueue();
    g_loader_inlowload = 1;
    return 0;
}

// Ends what begin_load began and needs the value that it returned. A nested load leaves the flag
// and the loadbangs to the outermost one.
void lowload_postload(void* x, long nested) {
    g_zub_no_unlock = 0;
    if (nested)
        return;
    // Cleared before the loadbangs go out, so that a file that one of them opens counts as a load
    // of its own.
    g_loader_inlowload = 0;
    if (s_suspended)
        return;
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, x);
    if (ispatcher(x)) // the messages of a text file can make any object
        g_upcalls.loadbang_patcher(x);
    g_upcalls.loadbang_clearqueue();
    eventcontext_end();
}

// ---- Files that contain themselves

void loader_startrecursecheck() {
    if (!g_loader_inlowload) // a document that opens while another one loads is part of its load
        s_loading.clear();
}

bool is_loading(const char* name, short path) {
    // A path of 0 on either side matches every path: an entry for a in folder 3 answers to a with
    // 3 or 0, not with 4.
    return std::any_of(s_loading.begin(), s_loading.end(),
                       [file = gensym(name), path](const loadingfile& each) {
                           return each.name == file && (!path || !each.path || each.path == path);
                       });
}

// Pushes the name only when it returns 0, so loader_collapserecurse belongs after a 0 and not
// after a 1.
long loader_checkrecurse(const char* name) {
    if (is_loading(name, 0))
        return 1;
    s_loading.push_back({gensym(name), 0});
    return 0;
}

void loader_collapserecurse() {
    if (!s_loading.empty())
        s_loading.pop_back();
}

long loader_setdisablesetoldreadatom(long disabled) {
    return std::exchange(s_keepatomrules, disabled != 0);
}

// ---- Patchers in JSON

namespace {
// Files that were parsed during a load. Patchers get copies, as they change their dictionary.
struct parsedfiles {
    std::unordered_map<std::string, Owned<_dictionary>> files;
    long bulk; // how many bulk loads lie inside each other; 0: it belongs to one file
};
} // namespace

// The load or bulk load that creates it also drops it; it is null in between.
static std::unique_ptr<parsedfiles> s_parsed;

static std::string parsed_key(const char* name, short path) {
    // Gives sub+12 for sub in folder 12, so files of one name in two folders stay apart.
    return std::string(name) + "+" + std::to_string(path);
}

void jpatcher_bulk_load_begin() {
    // Inside the load of a single file bulk is 0, and both begin and end do nothing: the store
    // goes when that file is done.
    if (!s_parsed)
        s_parsed = std::make_unique<parsedfiles>(parsedfiles{{}, 1});
    else if (s_parsed->bulk)
        ++s_parsed->bulk;
}

void jpatcher_bulk_load_end() {
    if (s_parsed && s_parsed->bulk && !--s_parsed->bulk)
        s_parsed.reset();
}

// Empty when the file can't be read.
static std::string first_bytes(const char* name, short path) {
    sysfile* file = nullptr;
    if (path_opensysfile(name, path, &file, SYSFILE_READ))
        return {};
    char text[256];
    uint64_t count = sizeof text;
    const long code = sysfile_read(file, &count, text);
    sysfile_close(file);
    // A file shorter than 256 bytes may end with SYSFILE_EOF, which is no failure; count then says
    // how much of the buffer is filled.
    return !code || code == SYSFILE_EOF ? std::string(text, count) : "";
}

long jpatcher_dictionaryfile_isjpatcher(const char* name, short path) {
    // A file in the store was parsed already and needs no look at the disk. Otherwise the key has
    // to appear within the first 256 bytes.
    return (s_parsed && s_parsed->files.count(parsed_key(name, path))) ||
           first_bytes(name, path).find("\"patcher\"") != std::string::npos;
}

// Old ones, in text or binary, begin with the message that makes it.
bool loader_looksaspatcher(const char* name, short path) {
    return first_bytes(name, path).find("patcher") != std::string::npos;
}

void* jpatcher_load(const char* name, short path, long argc, atom* argv) {
    return jpatcher_load_namespace(name, path, argc, argv, nullptr);
}

static void* load_namespace(const char* name, short path, long argc, atom* argv,
                            const char* name_space) {
    // What patcher_goingon gives comes before the store and the disk. It is owned here and freed
    // on return.
    if (const Owned<_dictionary> present(g_upcalls.patcher_goingon(name, path, false)); present)
        return jpatcher_load_fromdictionary_namespace(name, path, present.get(), argc, argv,
                                                      name_space);
    // Reads s_parsed without a test, since load_json comes here through load_nested, which has
    // made sure of it.
    const auto parsed = s_parsed->files.find(parsed_key(name, path));
    if (parsed != s_parsed->files.end()) {
        const Owned<_dictionary> copy(dictionary_clone(parsed->second.get()));
        return jpatcher_load_fromdictionary_namespace(name, path, copy.get(), argc, argv,
                                                      name_space);
    }
    sysfile* file = nullptr;
    if (const long code = path_opensysfile(name, path, &file, SYSFILE_READ)) {
        post("%s", translated("can't load patcher: error %d opening %s", std::to_string(code), name)
                       .c_str());
        return nullptr;
    }
    void* patcher = nullptr;
    sysmem_handle text = sysmem_newhandle(0);
    if (!text || sysfile_readtextfile(file, text, 0, TEXT_UNCONVERTED | TEXT_ZERO))
        post("jpatcher_load_namespace: patcher [%s] is too big!", name);
    else
        patcher = jpatcher_load_frombuffer_namespace(name, path, *text, (long)strlen(*text), argc,
                                                     argv, name_space);
    sysfile_close(file);
    if (text)
        sysmem_freehandle(text);
    return patcher;
}

template <class Load> static void* load_nested(Load load) {
    ++g_loader_depth;
    // Only the load that finds no store makes one and drops it at the end. When a opens b and b
    // opens c, depth goes 1, 2, 3, and b and c stay in the store until a is done. Inside a bulk
    // load the store is there already and outlives the load.
    const bool first = !s_parsed;
    if (first)
        s_parsed = std::make_unique<parsedfiles>(parsedfiles{{}, 0});
    void* patcher = load();
    if (first)
        s_parsed.reset();
    --g_loader_depth;
    return patcher;
}

// Of a file that is known to be a patcher in JSON.
static void* load_json(const char* name, short path, long argc, atom* argv,
                       const char* name_space) {
    return load_nested([=] { return load_namespace(name, path, argc, argv, name_space); });
}

void* jpatcher_load_namespace(const char* name, short path, long argc, atom* argv,
                              const char* name_space) {
    return jpatcher_dictionaryfile_isjpatcher(name, path)
               ? load_json(name, path, argc, argv, name_space)
               : nullptr;
}

void* jpatcher_load_frombuffer(const char* name, short path, const char* text, long length,
                               long argc, atom* argv) {
    // No text means a new, empty patcher, not a failure.
    if (!text || !length)
        return object_new_typed("nobox"_sym, "jpatcher"_sym, 0, nullptr);
    return jpatcher_load_frombuffer_namespace(name, path, text, length, argc, argv, nullptr);
}

// Somebody may have written the document with a newer program. Files inside it needn't say so
// again.
static void check_version(_dictionary* patcher) {
    _dictionary* const version = dictionary_in(patcher, "appversion"_sym);
    void* const zub = "zub"_sym->thing;
    // Depth is 0 for a buffer that is loaded outside load_nested, so that one isn't checked
    // either.
    if (!version || !zub || g_loader_depth != 1)
        return;
    long major = 0, minor = 0, revision = 0;
    dictionary_getlong(version, "major"_sym, &major);
    dictionary_getlong(version, "minor"_sym, &minor);
    dictionary_getlong(version, "revision"_sym, &revision);
    object_method(zub, "checkpatcherversion"_sym, major, minor, revision);
}

void* jpatcher_load_frombuffer_namespace(const char* name, short path, const char* text,
                                         long length, long argc, atom* argv,
                                         const char* name_space) {
    // A file that the outermost load reads isn't read again: it would contain itself.
    const bool again = name && s_parsed && (s_parsed->bulk || g_loader_depth > 1);
    WaitingRecords waiting;
    // A file bound for the store is parsed whole, so that later copies lack nothing. For the
    // others, an empty result from take also means that the full text is parsed.
    const std::string rest = again ? "" : waiting.take({text, (size_t)length}, "patcher");
    const Owned<_dictionary> d(rest.empty()
                                   ? parse_patcherfile(name, text, length)
                                   : parse_patcherfile(name, rest.data(), (long)rest.size()));
    // Copied before the patcher is made, because that step edits d: the arguments of this box
    // would otherwise pass to the next one that uses the file.
    if (d && again)
        s_parsed->files[parsed_key(name, path)].reset(dictionary_clone(d.get()));
    _dictionary* const own = dictionary_in(d.get(), "patcher"_sym);
    // waiting has to learn its dictionary before the patcher is made from it, and it lives until
    // that is done.
    waiting.belongTo(own);
    check_version(own);
    return jpatcher_load_fromdictionary_namespace(name, path, d.get(), argc, argv, name_space);
}

void* jpatcher_load_fromdictionary(const char* name, short path, _dictionary* d, long argc,
                                   atom* argv) {
    return jpatcher_load_fromdictionary_namespace(name, path, d, argc, argv, nullptr);
}

void* jpatcher_load_fromdictionary_namespace(const char* name, short path, _dictionary* d,
                                             long argc, atom* argv, const char* name_space) {
    if (!d)
        return nullptr;
    _dictionary* const patcher = dictionary_in(d, "patcher"_sym);
    if (!patcher) {
        post_missing_patcher(name);
        return nullptr;
    }
    // Arguments come from the caller only; those that were in the dictionary go, even when argc is
    // 0.
    dictionary_deleteentry(patcher, "arguments"_sym);
    if (argc)
        dictionary_appendatoms(patcher, "arguments"_sym, argc, argv);
    // Never taken from the file's text, which could have "write" replace any other file.
    if (name && *name && path)
        dictionary_appendsym(patcher, "filename"_sym, gensym(name));
    else
        dictionary_deleteentry(patcher, "filename"_sym);
    if (path)
        dictionary_appendlong(patcher, "vol"_sym, path);
    else
        dictionary_deleteentry(patcher, "vol"_sym);
    dictionary_appendsym(patcher, "classnamespace"_sym,
                         name_space && *name_space ? gensym(name_space) : "box"_sym);
    atom argument;
    // The dictionary itself is passed, not a copy. Callers above free it as soon as this returns,
    // so the patcher must have what it needs by then.
    atom_setobj(&argument, patcher);
    return object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
}

void* lowload_jpatcher_frombuffer(const char* text, long length) {
    const long nested = begin_load();
    g_zub_no_unlock = 1;
    void* patcher = jpatcher_load_frombuffer(nullptr, 0, text, length, 0, nullptr);
    lowload_postload(patcher, nested);
    return patcher;
}

void* lowload_jpatcher_frombuffer_withobexprototype(const char* text, long length,
                                                    _hashtab* prototype) {
    void*& next = "##nextobexprototype##"_sym->thing;
    // Put back afterwards, so that a prototype set by an outer call survives this one.
    void* before = std::exchange(next, (void*)prototype);
    void* patcher = lowload_jpatcher_frombuffer(text, length);
    next = before;
    return patcher;
}

// ---- Files of every type

namespace {
enum class reader { none, json, messages, device };

struct loading {
    const char* name;
    short path;
    uint32_t type;
    long argc;
    atom* argv;
    // Nonzero: hand the file to the jed upcalls when it holds no patcher.
    long textfallback;
    long kind = LOADED_AS_TEXT;
};
} // namespace

bool named_aspatcher(const char* name) {
    constexpr uint32_t json = filetype("JSON");
    symbol* kind = nullptr;
    return has_suffix_of(name, &json, 1) && !filekind_getname_fromfilename(name, json, &kind) &&
           (kind == "patcher"_sym || kind == "helpfile"_sym);
}

// Also shows the file when it is a page of the documentation.
static reader choose_reader(loading& load) {
    const auto json_or_messages = [&] {
        return jpatcher_dictionaryfile_isjpatcher(load.name, load.path) ? reader::json
                                                                        : reader::messages;
    };
    switch (load.type) {
    case filetype("JSON"):
    case filetype("mSnp"):
        return json_or_messages();
    case filetype("FxoX"):
    case filetype("zubb"):
        return reader::messages;
    case filetype("kdev"):
        return reader::device;
    case filetype("TEXT"):
        break;
    default:
        return reader::none;
    }
    constexpr uint32_t json = filetype("JSON");
    if (has_suffix_of(load.name, &json, 1))
        return json_or_messages();
    std::string_view suffix = load.name;
    suffix.remove_prefix(suffix_start(suffix));
    for (const char* page : {".zubref.", ".zubtut.", ".zubvig."})
        if (suffix.ends_with(".xml") && suffix.find(page) != suffix.npos) {
            char pathname[PATH_NAME_SIZE];
            if (void* zub = "zub"_sym->thing;
                zub && !path_topathname(load.path, load.name, pathname)) {
                atom argument;
                atom_setsym(&argument, gensym(pathname));
                typedmess(zub, "showdoc"_sym, 1, &argument);
            }
            // Keeps a page of the documentation from opening as text as well.
            load.textfallback = 0;
        }
    return reader::messages;
}

// Frees the patchers that a damaged file began and didn't end: what is made next would land in
// them. False when there are none.
static bool drop_unfinished(const void* around) {
    // around is what this held before the file was read. Patchers found here until it comes back
    // were begun by the file.
    void*& making = "#P"_sym->thing;
    bool found = false;
    while (making != around && ispatcher(making)) {
        void* const unfinished = making;
        // The pop must come before the free, or the symbol would still point to a freed patcher.
        // If the pop changes nothing the loop has to stop, as it would never end otherwise.
        typedmess(unfinished, "pop"_sym, 0, nullptr);
        if (making == unfinished)
            break;
        object_free(unfinished);
        found = true;
    }
    return found;
}

// Whether a text can be one that binbuf_chkload accepts. Any large text may have the name that was
// typed into a box: it isn't read for nothing.
static bool begins_like_patcher(const loading& load) {
    std::string text = first_bytes(load.name, load.path);
    text.erase(0, text.find_first_not_of(" \t\r\n"));
    // An empty text also stands for a file that couldn't be opened. It passes, so that the real
    // read decides.
    return text.empty() || strchr("\"\\", text[0]) || text.starts_with("#N") ||
           text.starts_with("zub") || text.starts_with("new") || text.starts_with("table") ||
           (text.starts_with("//") && "//"_sym->thing);
}

static long read_messages(binbuf* messages, const loading& load, bool binary) {
    // The old rules hold for this one read, and the value from before is put back even when the
    // read fails.
    const long rules = s_keepatomrules ? 0 : cmdlex_setoldreadatom(1);
    const long code = binbuf_read(messages, load.name, load.path, binary);
    if (!s_keepatomrules)
        cmdlex_setoldreadatom(rules);
    return code;
}

bool loader_holdspatcher(const char* name, short path, uint32_t type) {
    if (type == filetype("JSON"))
        return named_aspatcher(name) || jpatcher_dictionaryfile_isjpatcher(name, path);
    // zubb and FxoX are taken at their type. A TEXT file is read and checked, but nothing is made
    // from it.
    if (type != filetype("TEXT"))
        return type == filetype("zubb") || type == filetype("FxoX");
    const loading load{name, path, type, 0, nullptr, 0};
    const Owned<binbuf> messages(binbuf_new());
    return messages && begins_like_patcher(load) && !read_messages(messages.get(), load, false) &&
           binbuf_chkload(messages.get());
}

// What the messages of a file made: nothing when they ended too early.
static void* finish_messages(void* x, const loading& load, const void* around) {
    "#Q"_sym->thing = nullptr; // what no box took would outlive the patcher that it speaks to
    // x isn't returned after this, as it may be one of those that were freed.
    if (!drop_unfinished(around))
        return x;
    post_damaged(load.name);
    return nullptr;
}

static void* load_messages(loading& load) {
    const bool binary = load.type == filetype("zubb");
    long newform = 0;
    // Nonzero from the call means failure. newform stays 0 for text, which goes through the binbuf
    // below.
    if (binary && bf_newformat(load.name, load.path, &newform))
        return nullptr;
    // Must be taken before anything is made: drop_unfinished stops at it and so spares what an
    // outer load is making.
    const void* const around = "#P"_sym->thing;
    if (newform) {
        load.kind = LOADED_BY_FASTLOAD;
        void* const x = bf_fastload(load.name, load.path, binary, load.argc, load.argv);
        return finish_messages(x, load, around);
    }
    const Owned<binbuf> messages(binbuf_new());
    if (!messages)
        return nullptr;
    // A text that can't be a patcher is left unread; messages stays empty and the file goes on to
    // the fallbacks.
    if ((binary || begins_like_patcher(load)) && read_messages(messages.get(), load, binary))
        return nullptr;
    if (binbuf_chkload(messages.get())) {
        // finish frees the patcher when this is set, so a shortage from before must not count
        // against this load.
        g_zub_memislow = 0;
        load.kind = binary ? LOADED_AS_BINARY : LOADED_AS_TEXT;
        void* const x = binbuf_loadeval(messages.get(), load.argc, load.argv, nullptr);
        return finish_messages(x, load, around);
    }
    // choose_reader sends JSON here when it found no patcher key near the start. If the name
    // claims a patcher, that is reported.
    if (load.type == filetype("JSON") && named_aspatcher(load.name))
        post_damaged(load.name);
    // Binary content is shown from the messages already read; text is opened from its file.
    if (load.textfallback && binary)
        g_upcalls.jed_binbuf(messages.get());
    else if (load.textfallback)
        g_upcalls.jed_openfile(load.name, load.path);
    return nullptr;
}

// Its messages make box after box before the patcher knows its file. They find what lies beside it.
static void* load_messages_there(loading& load) {
    const t_pathid before = path_getdefault();
    path_setdefault(load.path, 0);
    void* const x = load_messages(load);
    path_restoredefault(before);
    return x;
}

// Nobody can read the file of a part just now: what was loaded of it goes on.
static void* load_last(const loading& load) {
    const Owned<_dictionary> last(g_upcalls.patcher_goingon(load.name, load.path, true));
    // Goes through load_nested so that depth and the store are right for the files inside it, as
    // with a load from disk.
    return !last ? nullptr : load_nested([&] {
        return jpatcher_load_fromdictionary_namespace(load.name, load.path, last.get(), load.argc,
                                                      load.argv, "box");
    });
}

static void* finish(void* x, const loading& load) {
    if (!x)
        return nullptr;
    if (g_zub_memislow) {
        if (g_zub_memislow == 1)
            post("%s: can't load, out of memory", load.name);
        object_free(x);
        return nullptr;
    }
    if (method filename = ispatcher(x) ? zgetfn(x, "filename"_sym) : nullptr)
        filename(x, load.name, (long)load.path, load.kind);
    return x;
}

void* lowload_type(const char* name, short path, uint32_t type, long argc, atom* argv,
                   long textfallback) {
    loading load{name, path, type, argc, argv, textfallback};
    const reader how = choose_reader(load);
    if (how == reader::none)
        return nullptr;
    // Devices leave here, before the checks and the loading list, and get no arguments.
    if (how == reader::device)
        return g_open_device(name, path);
    if (!stack_has_room()) {
        error("%s: patchers are nested too deep", name);
        return nullptr;
    }
    // Has to come before the push below, or each file would find itself.
    if (is_loading(name, path)) {
        post("patcher attempting to load itself: %s", name);
        post("perhaps you have mistakenly named a patcher file the same name as an object it "
             "contains. this is not permitted.");
        return nullptr;
    }
    s_loading.push_back({gensym(name), path});
    // From here on there must be no early return: the list, the loading flag and the loadbangs are
    // settled at the end.
    const long nested = begin_load();
    g_zub_no_unlock = path > 0;
    // From disk, not out of a collective: there is nothing that the console can say.
    const bool gone = path < 0 && !path_exists(path, name);
    // For a vanished file the last known content comes first, as the disk has little to give but
    // an error. If there is none, the disk is tried after all and the usual message can appear.
    void* x = gone ? load_last(load) : nullptr;
    if (!x)
        x = how == reader::json ? load_json(name, path, argc, argv, "box")
                                : load_messages_there(load);
    // gone is tested so that load_last isn't tried twice.
    if (!x && !gone)
        x = load_last(load);
    x = finish(x, load);
    // Taken off before the loadbangs are sent, so that one of them can open this same file without
    // being refused.
    loader_collapserecurse();
    lowload_postload(x, nested);
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
