// Files or folders were moved: the patcher finds its own file again, and its boxes find theirs.

#include "patcher/saving/movedfiles.h"

#include "files/paths/diskname.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/parts.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/evaluate.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

void warn_unlessfound(_jbox* box, const char* filename) {
    if (!is_ondisk(filename, TYPELIST_PATCHERS))
        object_warn((object*)box, format_tr("%s: patcher is not in the search path"), filename);
}

namespace {

// Hears from objects which files they use.
struct usedfiles {
    // The header has to stay the first member, because the object functions get a pointer to this
    // struct as a pointer to an object.
    object header;
    // Borrowed from collect, which points it at its own local map and frees the collector before
    // it returns.
    std::map<symbol*, t_pathid>* files;
};

// The first report of a name decides its folder, since emplace leaves an existing entry alone:
// after a name came with folder 3, a second report with folder 7 changes nothing.
void usedfiles_add(usedfiles* x, long, symbol* name, long folder) {
    x->files->emplace(name, (t_pathid)folder);
}

// Folder 0 marks a name that came without a folder. named_files then reads the name itself as the
// path.
void usedfiles_addname(usedfiles* x, long, symbol* name) {
    x->files->emplace(name, (t_pathid)0);
}

// Reports about folders and packages are accepted like the others but add nothing to the map.
void do_nothing() {
}

// The class is made and registered on the first call and kept in the static pointer, so later
// calls get the same one.
zubclass* usedfiles_class() {
    static zubclass* c;
    if (c)
        return c;
    constexpr int8_t number = ATYPE_LONG, name = ATYPE_SYM;
    c = class_new("usedfiles", nullptr, nullptr, sizeof(usedfiles), nullptr, ATYPE_CANT, 0);
    const messagerow messages[] = {
        {"addfile", (method)usedfiles_add, {number, name, number}},
        {"addfiletype", (method)usedfiles_add, {number, name, number, name}},
        {"addfilename", (method)usedfiles_addname, {number, name}},
        {"addpathname", (method)usedfiles_addname, {number, name}},
        {"copyfolder", (method)do_nothing, {name, number}},
        {"makefolder", (method)do_nothing, {name}},
        {"addpackage", (method)do_nothing, {name, name}},
        {"addfolder", (method)do_nothing, {number, number}},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    return c;
}

// The object gets the buffer to write its report into as messages. Nothing is recorded yet:
// collect evaluates the buffer once all boxes have been asked. Objects without this method add
// nothing.
long ask_box(binbuf* reports, _jbox* box) {
    void* const held = jbox_getobject(box);
    if (const method report = held ? zgetfn(held, "fileusage"_sym) : nullptr)
        report(held, reports);
    return 0;
}

long ask_boxes(_jpatcher* x, binbuf* reports) {
    jpatcher_iterate(x, (method)ask_box, reports, PI_WANTBOX, nullptr);
    return 0;
}

// Works in two steps: ask lets the objects fill a buffer with messages, then the buffer is
// evaluated and its messages reach the collector, which fills the map. If the collector or the
// buffer can't be made, the result is an empty map.
template <class Ask> UsedFiles collect(Ask ask) {
    UsedFiles files;
    binbuf* const reports = binbuf_new();
    auto* const collector = (usedfiles*)object_alloc(usedfiles_class());
    if (collector && reports) {
        collector->files = &files;
        ask(reports);
        // Messages in the buffer reach the collector through what this symbol is bound to. The
        // binding lasts just for the evaluation, and the earlier one is put back, so that whoever
        // had bound the symbol keeps it.
        void* const before = std::exchange("#CX"_sym->thing, collector);
        binbuf_eval(reports, 0, nullptr, nullptr);
        "#CX"_sym->thing = before;
    }
    object_free(collector);
    object_free(reports);
    return files;
}

} // namespace

UsedFiles used_files(_jpatcher* x) {
    return collect([x](binbuf* reports) {
        jpatcher_traverse_flags(x, (method)ask_boxes, reports, nullptr, PT_SKIPFILES);
    });
}

// Asks the given boxes, not the whole patcher. If a box holds a patcher without a path, the boxes
// inside are asked too, as their files belong to the same document; a patcher with a path of its
// own is not entered.
static UsedFiles used_files(const std::vector<atom>& boxes) {
    return collect([&](binbuf* reports) {
        for (const atom& each : boxes) {
            auto* const box = (_jbox*)atom_getobj(&each);
            void* const held = jbox_get_object(box);
            ask_box(reports, box);
            if (jpatcher_is_patcher(held) && !((_jpatcher*)held)->path)
                jpatcher_traverse_flags(held, (method)ask_boxes, reports, nullptr, PT_SKIPFILES);
        }
    });
}

// How the text of a patcher names the file, if it leaves out the beginning of its complete name.
static std::string name_in(const std::string& text, const std::string& path) {
    // Tries the endings of the path from the longest to the shortest. For "D:/a/b/c.wav" these are
    // "a/b/c.wav", "b/c.wav" and "c.wav"; a text with "b/c.wav" in quotes gives "b/c.wav". A path
    // without a slash gives nothing.
    for (size_t at = path.find('/'); at < path.size(); at = path.find('/', at + 1)) {
        const std::string name = path.substr(at + 1);
        for (size_t found = text.find(name); found < text.size();
             found = text.find(name, found + 1)) {
            const std::string_view before(text.data(), found);
            if (before.ends_with("file://") || before.ends_with('"') || before.ends_with(' '))
                return name;
            if (before.ends_with('/')) // a longer name that holds everywhere
                return {};
        }
    }
    return {};
}

// Those that the text names without their folders, and that are found so from this one.
static std::map<std::string, std::string> named_files(const UsedFiles& files,
                                                      const std::string& text, t_pathid folder) {
    // Maps the name as written in the text to the complete path. The default folder is changed
    // meanwhile because is_ondisk gets names without their folders and has to look from the given
    // one; it is restored before returning.
    std::map<std::string, std::string> named;
    const t_pathid around = path_getdefault();
    path_setdefault(folder, 0);
    for (const auto& [file, where] : files) {
        char path[PATH_NAME_SIZE];
        // Either call gives a complete path, from folder and name or from the name alone. A result
        // other than zero means failure, and the file is left out.
        if (where ? path_topathname(where, file->name, path)
                  : path_nameconform(file->name, path, PATH_STYLE_SLASH, PATH_TYPE_BOOT))
            continue;
        const std::string name = name_in(text, path);
        if (!name.empty() && is_ondisk(name.c_str()))
            named[name] = path;
    }
    path_restoredefault(around);
    return named;
}

// Returns what won't be found from the new folder.
static std::set<std::string> keep_files(const std::map<std::string, std::string>& files,
                                        t_pathid folder) {
    std::set<std::string> missing;
    std::vector<Part> left;
    const t_pathid before = path_getdefault();
    path_setdefault(folder, 0);
    for (const auto& [name, path] : files) {
        char filename[PATH_NAME_SIZE];
        t_pathid around = 0;
        if (path_frompathname(path.c_str(), &around, filename))
            continue;
        // A plain name such as "c.wav" can be made findable by its folder, so it is handed to
        // parts_stayfindable and not reported here. A name with a folder, such as "b/c.wav", must
        // lie at that place as seen from the new folder, or it counts as missing.
        if (name == filename)
            left.push_back({around, gensym(filename), nullptr});
        else if (!is_ondisk(name.c_str()))
            missing.insert(name);
    }
    path_restoredefault(before);
    parts_stayfindable(left, folder, 0);
    return missing;
}

// The set gives the names sorted and without duplicates. A list too long for the buffer is cut by
// snprintf, not written past its end.
static std::string notice_text(const std::set<std::string>& missing) {
    std::string names;
    for (const std::string& each : missing)
        names += (names.empty() ? "" : ", ") + each;
    char text[2048];
    snprintf(text, sizeof text, format_tr("Not found from the new place the next time: %s"),
             names.c_str());
    return text;
}

// As a word of a message, or as a whole text.
static bool names_file(const std::string& text, const std::string& name) {
    // The characters that may stand right before and right after the name. In "read kick.wav" with
    // its quotes, "kick.wav" has a space before it and a quote after it and counts; in
    // "bigkick.wav" it follows a "g" and does not.
    constexpr std::string_view before = "\" ", after = "\" \\,;";
    // The search starts at 1 so that text[at - 1] exists for each match.
    for (size_t at = text.find(name, 1); at < text.size(); at = text.find(name, at + 1))
        if (const size_t end = at + name.size(); before.find(text[at - 1]) != before.npos &&
                                                 end < text.size() &&
                                                 after.find(text[end]) != after.npos)
            return true;
    return false;
}

// Copies files from the own folder of an untitled patcher into the new folder, if the text names
// them. Without such a folder there is nothing to do. Files that the text doesn't name stay
// behind, and the originals are kept.
void written_comealong(_jpatcher* x, const std::string& text, t_pathid folder) {
    namespace fs = std::filesystem;
    char from[PATH_NAME_SIZE], to[PATH_NAME_SIZE];
    const t_pathid own = untitled_ownfolder(jpatcher_get_toppatcher(x), 0);
    if (!own || path_toabsolutesystempath(own, "", from) ||
        path_toabsolutesystempath(folder, "", to))
        return;
    std::error_code failed; // then the notice of missing files tells it
    for (fs::recursive_directory_iterator each(from, failed), end; !failed && each != end;
         each.increment(failed)) {
        // Relative to the own folder, so that subfolders are kept: "sounds/kick.wav" in there is
        // copied to "sounds/kick.wav" in the new folder, also when the text says just
        // "sounds/kick".
        const fs::path name = each->path().lexically_relative(from);
        const fs::path plain = fs::path(name).replace_extension(); // objects may add theirs
        std::error_code code;
        if (!each->is_regular_file(code) || (!names_file(text, system_name(name.string())) &&
                                             !names_file(text, system_name(plain.string()))))
            continue;
        // The subfolder has to exist before the copy. A file that already lies at the new place is
        // not overwritten. Errors in code stop neither the loop nor the saving.
        fs::create_directories((fs::path(to) / name).parent_path(), code);
        fs::copy_file(each->path(), fs::path(to) / name, fs::copy_options::skip_existing, code);
    }
}

// Without a slash, rfind gives npos, and adding 1 wraps to 0, so the whole name is returned.
static std::string without_folder(const std::string& name) {
    return name.substr(name.rfind('/') + 1);
}

// Whether an open collective holds it, or the patchers in there have written it.
static bool is_incollective(const std::string& name, t_pathid volume) {
    fileinfo info{};
    const t_pathid written = collective_ownfolder(volume, 0);
    return !path_fileinfo(name.c_str(), volume, &info) ||
           (written && path_exists(written, name.c_str()));
}

// Whether the text names it with a folder, and it lies there today.
static bool is_foundasnamed(const std::string& text, const std::string& name) {
    for (size_t at = text.find('/' + name); at < text.size(); at = text.find('/' + name, at + 1)) {
        const std::string_view before(text.data(), at);
        // Folder names may contain spaces, so each possible beginning since the last quote is
        // tried. For "read a b/kick.wav" in quotes these are "read a b/kick.wav", "a b/kick.wav"
        // and "b/kick.wav", and one that is on disk is enough.
        for (size_t begin = before.rfind('"') + 1; begin <= at; ++begin) {
            const std::string_view around = before.substr(0, begin);
            if ((around.ends_with('"') || around.ends_with(' ') || around.ends_with("//")) &&
                is_ondisk(text.substr(begin, at + 1 + name.size() - begin).c_str()))
                return true;
        }
    }
    return false;
}

// A class that has a path but can't be found among the externals from the current default folder
// is reported by its file name. Classes without a path are passed over.
static long add_missingplugin(std::set<std::string>* missing, _jbox* box) {
    void* const held = jbox_get_object(box);
    zubclass* const c = held ? object_class(held) : nullptr;
    if (c && class_getpath(c) && !is_ondisk(c->name->name, TYPELIST_EXTERNALS))
        missing->insert(std::string(c->name->name) + ".zbo");
    return 0;
}

static long add_missingplugins(_jpatcher* x, std::set<std::string>* missing) {
    jpatcher_iterate(x, (method)add_missingplugin, missing, PI_WANTBOX, nullptr);
    return 0;
}

// The sign of before selects the case: above zero it is the volume of a collective, zero means an
// untitled patcher, and below zero it is the folder where the patcher lay. The candidates are
// collected first, then thinned out by the rules of the case, and what remains goes into a single
// warning.
void patcher_keepfindable(_jpatcher* x, const UsedFiles& files, const std::string& written,
                          t_pathid folder, t_pathid before) {
    // Read before the default folder is changed below, since an untitled patcher has found its
    // files from the present one.
    const t_pathid searched = before ? before : path_getdefault(); // by an untitled patcher
    const Making making(x);
    const std::set<std::string> left = keep_files(named_files(files, written, searched), folder);
    std::set<std::string> missing;
    path_setdefault(folder, 0); // which is searched, too
    for (const auto& [name, where] : files)
        if (!is_ondisk(name->name))
            missing.insert(name->name);
    if (before > 0) { // their folders are those where the collective was built
        std::set<std::string> held;
        // Names are compared without their folders here. One stays in the list if the collective
        // has it and the text doesn't lead to it on disk.
        for (const std::string& name : missing)
            if (const std::string plain = without_folder(name);
                is_incollective(plain, (t_pathid)before) && !is_foundasnamed(written, plain))
                held.insert(plain);
        jpatcher_traverse_flags(x, (method)add_missingplugins, &held, nullptr, PT_SKIPFILES);
        missing = std::move(held);
    } else {
        // Those that were found by name before. Others are named with their folders.
        path_setdefault(before < 0 ? before : folder, 0);
        // Entries with a folder above zero stay. The others stay just if the patcher had a folder
        // before and they can be found from there. The lookup with at can't fail, as these names
        // were all taken from the keys of files.
        std::erase_if(missing, [&](const std::string& name) {
            const t_pathid where = files.at(gensym(name.c_str()));
            return where <= 0 && !(before < 0 && is_ondisk(name.c_str()));
        });
        path_setdefault(folder, 0);
        std::erase_if(missing, [&](const std::string& name) {
            return written.find('/' + name) != std::string::npos; // with its folder: found there
        });
    }
    // Added after the filters, because these names come from the text and need not be keys of
    // files, where at would throw. The filter for names with a slash before them could also drop
    // them.
    missing.insert(left.begin(), left.end());
    struct Walk {
        const _jpatcher* document;
        // Each file name is looked at once, however many boxes use it.
        std::set<symbol*> names;
        std::set<std::string>& missing;
    } walk{x, {}, missing};
    // Returning 0 lets the traversal enter the patcher, which is right for the document itself and
    // for patchers without a file. Returning 1 keeps it out of those with their own file.
    const auto look = +[](const _jpatcher* inner, Walk* w) -> long {
        if (inner == w->document || !inner->path || inner->filename == ps_)
            return 0;
        _jbox* const box = inner->box;
        if (box && w->names.insert(inner->filename).second && !names_place(box) &&
            !is_ondisk(inner->filename->name, TYPELIST_PATCHERS))
            w->missing.insert(inner->filename->name);
        return 1; // it finds its own files
    };
    jpatcher_traverse_flags(x, (method)look, &walk, nullptr, PT_PRUNE);
    if (!missing.empty())
        jpatcher_warning(x, x, notice_text(missing).c_str());
}

// The dictionary is turned into text because named_files has to see how the names are written in
// it. Without used files, or if that fails, the result has the parts alone.
static FilesBeside beside(_jpatcher* x, std::vector<Part> parts, const UsedFiles& used,
                          _dictionary* copies) {
    FilesBeside files{std::move(parts), {}};
    sysmem_handle text = nullptr;
    if (used.empty() || dictionary_serializeblob(copies, &text) || !text)
        return files;
    const Making making(x); // where it looks for them
    files.others = named_files(used, *text, (t_pathid)owner_of_file(x)->path);
    sysmem_freehandle(text);
    return files;
}

// Atoms that lead to no box are skipped. The others are turned into object atoms, which used_files
// relies on when it reads them.
FilesBeside files_beside(_jpatcher* x, long count, const atom* boxes, _dictionary* copies) {
    std::vector<atom> found; // some are given by their ids
    for (long i = 0; i < count; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(x, boxes + i))
            atom_setobj(&found.emplace_back(), box);
    return beside(x, parts_of((long)found.size(), found.data()), used_files(found), copies);
}

FilesBeside files_beside(_jpatcher* x, _dictionary* copies) {
    return beside(x, parts_of(x), used_files(x), copies);
}

// An empty string means that there is nothing to tell. The other files are checked from the
// application's folder if no folder is given.
std::string files_stayfindable(const FilesBeside& files, t_pathid folder) {
    parts_stayfindable(files.parts, folder);
    const std::set<std::string> missing =
        keep_files(files.others, folder ? folder : path_getapppath());
    return missing.empty() ? "" : notice_text(missing);
}

// 1 when it lies elsewhere now, and will be loaded from there.
static long jpatcher_resolvepath(_jpatcher* x, t_pathid before) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, x->filename->name, sizeof(name));
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!*name || locatefile_extended(name, &folder, &type, nullptr, 0))
        return 0;
    // The name is compared too, as the search gets it in a buffer that it may change.
    if (folder == before && x->filename == gensym(name))
        return 0;
    jpatcher_filemoved(x, name, folder);
    constexpr t_pathid nowhere = 32767;
    if (folder == nowhere || folder == before)
        return 0;
    // Queued, not called at once, so the patcher is not replaced while its boxes are being
    // traversed.
    defer_low(x, (method)jpatcher_filechanged, nullptr, 0, nullptr);
    return 1;
}

// Tells whether the receiver has the method, not whether the method did anything.
static bool update(void* receiver, symbol* message) {
    const method function = zgetfn(receiver, message);
    if (function)
        function(receiver);
    return function;
}

void jpatcher_filesmoved(_jpatcher* x) {
    const auto tell = +[](void*, _jbox* box) -> long {
        void* const held = jbox_get_object(box);
        if (held && object_classname(held) != "bpatcher"_sym) // whose patcher has been told
            update(held, "updatepath"_sym);
        return 0;
    };
    // The traversal passes a single pointer along, so the function for the boxes travels in it and
    // arrives here as each.
    const auto tell_all = +[](_jpatcher* inner, method each) -> long {
        jpatcher_iterate(inner, each, nullptr, PI_WANTBOX, nullptr);
        return 0;
    };
    jpatcher_traverse(x, (method)tell_all, (void*)tell, nullptr);
}

static long jpatcher_objbox_updatepath_iterfun(void*, _jbox* box) {
    void* const held = jbox_get_object(box);
    // The held object is told if the box itself has no such method. If the box holds itself, it
    // isn't asked twice.
    const bool handled =
        update(box, "updatepath"_sym) || (held != box && update(held, "updatepath"_sym));
    // The box's own message stands first in the condition so that it is sent even when the other
    // one was handled.
    if (update(box, "box_updatepath"_sym) || handled)
        return 0;
    // Set again, the name is looked for again.
    auto* const attribute = (symbol*)class_extra_lookup(object_class(held), "file"_sym);
    if (symbol* const name = attribute ? object_attr_getsym(held, attribute) : nullptr)
        object_attr_setsym(held, attribute, name);
    return 0;
}

static long jpatcher_updateobjectpaths(_jpatcher* x) {
    if (x->path && jpatcher_resolvepath(x, (t_pathid)x->path))
        return 1; // its boxes will be new ones
    jpatcher_iterate(x, (method)jpatcher_objbox_updatepath_iterfun, nullptr, PI_WANTBOX, nullptr);
    return 0;
}

// A patcher that will be loaded again returns 1 and is pruned, so the traversal doesn't go into
// contents that are about to be replaced.
extern "C" void jpatcher_updatepathids(_jpatcher* x) {
    jpatcher_traverse_flags(x, (method)jpatcher_updateobjectpaths, nullptr, nullptr, PT_PRUNE);
}

// They are the same files: nothing is loaded again.
static long leave_volume(_jpatcher* x, void* volume) {
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    uint32_t type = 0;
    strncpy_zero(name, x->filename->name, sizeof name);
    // Patchers from other places keep their path. One from this volume gets the folder where its
    // name is found now; if it isn't found, its path stays as it is.
    if (x->path == (long)volume && !locatefile_extended(name, &found, &type, nullptr, 0))
        jpatcher_filename(x, name, found);
    jpatcher_iterate(x, (method)jpatcher_objbox_updatepath_iterfun, nullptr, PI_WANTBOX, nullptr);
    return 0;
}

// If a folder was stored with the patcher, it is used directly. This comes before the traversal,
// which searches by name for patchers whose path is still the volume.
void jpatcher_leavevolume(_jpatcher* x, t_pathid volume) {
    long folder = 0;
    if (x->path == volume && !object_obex_lookuplong(x, "###pluginvol###"_sym, &folder))
        jpatcher_filename(x, x->filename->name, (short)folder);
    jpatcher_traverse(x, (method)leave_volume, (void*)(long)volume, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
