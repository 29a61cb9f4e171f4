/*
 * Finds templates in the folders of packages and of the user, makes new patchers from them,
 * applies their settings to existing patchers and saves patchers as templates. Loading and
 * applying both go through read_template, which takes a name or a path name and gives a dictionary
 * that its caller frees. A menu item can be loaded only after templates_enumerate has filled the
 * table that translates it into a file. The list of folders is kept between calls, searched again
 * whenever the menu is filled, and dropped after saving. Default names are held in a map in
 * memory.
 */
#include "patcher/defaults/templates.h"

#include "files/paths/replacetext.h"
#include "files/types/filetype.h"
#include "files/userfolders/productfolder.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/defaults/folders.h"
#include "patcher/defaults/replacing.h"
#include "patcher/fields.h"
#include "patcher/outputlevel.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/styles/namedstyles.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <string>

// Empty means that the folders have yet to be searched, so clearing it is enough to have them
// found again.
static std::vector<t_pathid> s_folders;
static _hashtab* s_items; // of the menu
// From a key, such as the class namespace of a patcher, to the name of its default template; ps_
// stands for none.
static auto& s_defaults = *new std::map<symbol*, symbol*>;

static symbol* none() {
    return gensym(str_tr("<none>"));
}

// A key that was never set and one set to none both give ps_.
symbol* templates_getdefaultname(symbol* key) {
    main_thread_only();
    const auto found = s_defaults.find(key);
    return found == s_defaults.end() ? ps_ : found->second;
}

void templates_setdefaultname(symbol* name, symbol* key) {
    main_thread_only();
    s_defaults[key] = name == none() ? ps_ : name;
}

// The user's own come last.
static std::vector<t_pathid> find_folders() {
    std::vector<t_pathid> folders = package_folders("templates", 0);
    const t_pathid own = product_findsubfolder("Templates");
    // The user's folder may be in the list already, and its files would then be listed twice.
    if (own && std::find(folders.begin(), folders.end(), own) == folders.end())
        folders.push_back(own);
    return folders;
}

const std::vector<t_pathid>& template_folders() {
    main_thread_only();
    if (s_folders.empty())
        s_folders = find_folders();
    return s_folders;
}

// Such as a picture that lies beside a template.
static long is_otherfile(uint32_t type, const char*) {
    const std::vector<uint32_t> types = patcher_types();
    return std::find(types.begin(), types.end(), type) == types.end();
}

void templates_enumerate(void* menu, void* command) {
    main_thread_only();
    // The menu doesn't rely on the kept list, so folders that have appeared since show up in it.
    s_folders = find_folders();
    if (s_folders.empty())
        return;
    object_free(s_items);
    // The table always belongs to the menu filled last; item numbers of an earlier one mean
    // nothing in it.
    s_items = hashtab_new(0);
    enum { REPLACE = 3, APPEND = 11 };
    // Only the first folder replaces what the menu held. If the others did so too, just the files
    // of the last folder would remain. All of them fill the same table.
    for (const t_pathid folder : s_folders)
        g_upcalls.jmenu_enumerate_path(menu, command, folder,
                                       folder == s_folders.front() ? REPLACE : APPEND, is_otherfile,
                                       nullptr, s_items, nullptr);
}

// The caller frees the array, but not the symbols. Subfolders aren't entered, and a name that
// exists in two folders appears twice.
void templates_getfilenames(long* count, symbol*** names) {
    main_thread_only();
    *count = 0;
    *names = nullptr;
    const std::vector<uint32_t> types = patcher_types();
    std::vector<symbol*> found;
    for (const t_pathid folder : template_folders())
        each_entry(folder, [&](const char* file, uint32_t type, t_pathid inner) {
            if (inner || std::find(types.begin(), types.end(), type) == types.end())
                return;
            char name[PATH_NAME_SIZE];
            if (!path_topathname(folder, file, name))
                cpost("appending file %s\n", name);
            // The buffer held the path name for the message and is now used again for the bare
            // file name.
            strcpy(name, file);
            fileformat_stripsuffix(name, types.data(), (short)types.size());
            found.push_back(gensym(name));
            cpost("name %ld is %s\n", (long)found.size(), found.back()->name);
        });
    if (found.empty())
        return;
    std::sort(found.begin(), found.end(),
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    found.insert(found.begin(), none());
    *names = (symbol**)sysmem_newptr(found.size() * sizeof(symbol*));
    if (!*names)
        return;
    std::copy(found.begin(), found.end(), *names);
    *count = (long)found.size();
}

long preferences_attr_gettemplate_enum(void*, void*, long* count, atom** atoms) {
    long names_count = 0;
    symbol** names = nullptr;
    templates_getfilenames(&names_count, &names);
    const long result = atom_setformat(count, atoms, "S", int(names_count), names);
    // The array was only needed to build the atoms, which the caller gets.
    sysmem_freeptr(names);
    return result;
}

// Makes the file name for a template, in a buffer of at least FILE_NAME_SIZE bytes. Saving,
// finding and asking before a replacement all use it, so they agree on the file: "drums/kit"
// becomes "drums-kit.zubpat".
static void file_name(const char* name, char* file) {
    std::string text = name;
    std::replace(text.begin(), text.end(), '/', '-'); // it would lead into another folder
    // The 8 bytes kept free are the 7 of ".zubpat" and the final zero. Measuring `name` instead of
    // `text` gives the right length, as '/' and '-' are one byte each. The cut falls between whole
    // characters.
    if (text.find(".zubpat") == text.npos)
        text = text.substr(0, (size_t)whole_characters(
                                  name, std::min<long>((long)text.size(), FILE_NAME_SIZE - 8))) +
               ".zubpat";
    strncpy_zero(file, text.c_str(), FILE_NAME_SIZE);
}

// `file` is filled in even when nothing is found; *folder is set only on success.
long templates_find(symbol** name, char* file, t_pathid* folder) {
    main_thread_only();
    file_name((*name)->name, file);
    // What the user has saved isn't that of a package under the same name.
    const t_pathid own = product_findsubfolder("Templates");
    if (own && path_exists(own, file)) {
        *folder = own;
        return KERR_NONE;
    }
    // Here the order of the list decides between packages that have a template of the same name.
    for (const t_pathid each : template_folders())
        if (path_exists(each, file)) {
            *folder = each;
            return KERR_NONE;
        }
    return KERR_GENERIC;
}

// By its name, or by its path name where only that tells which one is meant.
static _dictionary* read_template(symbol* name) {
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    _dictionary* d = nullptr;
    if (!name || name == ps_)
        return nullptr;
    // A text with ":/" that can be split into folder and file is used as it stands. If it can't be
    // split, or names no file, it is looked up like any other name.
    const bool whole = strstr(name->name, ":/") && !path_frompathname(name->name, &folder, file);
    if ((whole && *file) || !templates_find(&name, file, &folder))
        dictionary_read(file, folder, &d);
    return d;
}

// Settings.

void templates_applyattributesfrompatcherdictionary(void* patcher, _dictionary* d) {
    main_thread_only();
    auto* const x = (_jpatcher*)patcher;
    _dictionary* const settings = dictionary_in(d, "patcher"_sym);
    if (!settings)
        return;
    for (const linklistelem* e = settings->order->head; e; e = e->next) {
        symbol* const key = ((_dictionary_entry*)e->thing)->key;
        // Settings in the table of saved settings have their own way of being read; what isn't in
        // it is tried as an attribute of the patcher. A setting of the table that templates don't
        // pass on isn't tried as an attribute either.
        const savedsetting* const setting = saved_setting(key);
        if (setting && setting->entry.form != savedsetting::DEPENDENCIES &&
            (setting->entry.oftemplates || object_attr_attr_get(x, key, "save"_sym)))
            jpatcher_takesetting(x, settings, *setting);
        else if (!setting && (key == "rect"_sym || key == "defrect"_sym ||
                              object_attr_attr_get(x, key, "save"_sym)))
            dictionary_getattribute(settings, key, key, x);
    }
    jpatcher_stylecolors_fromdictionary(x, settings);
    long conflicts = 0;
    const StyleConflicts others; // no box comes along that would need them
    jpatcher_toolbarmods_fromdictionary(x, settings);
    jpatcher_definestylesfromdictionary(x, settings, &conflicts);
    jpatcher_comparefont(x);
}

// Without a readable template the patcher stays as it is.
void templates_applyattributes(void* patcher, symbol** name) {
    main_thread_only();
    if (_dictionary* const d = read_template(*name)) {
        templates_applyattributesfrompatcherdictionary(patcher, d);
        object_free(d);
    }
}

// New patchers.

void* templates_load(symbol* name) {
    main_thread_only();
    _dictionary* const d = read_template(name);
    void* patcher = nullptr;
    if (_dictionary* const inner = dictionary_in(d, "patcher"_sym)) {
        // The new patcher has no file: saving it must not replace that of another. Nor is it a
        // snippet when its template was one.
        forget_entries(inner, {"###box###"_sym, "filename"_sym, "vol"_sym, "snippetinfo"_sym});
        if (_rect window; !dictionary_gettrect(inner, "rect"_sym, &window)) {
            // Only the position is dropped, the size remains: 300, 200, 640, 480 becomes 0, 0,
            // 640, 480.
            window.x = window.y = 0; // beside the last one, as those of all new patchers
            dictionary_appendtrect(inner, "rect"_sym, &window);
        }
        // A level that the template brings along is kept.
        if (!dictionary_hasentry(inner, "outputlevel"_sym)) // it may be older than levels
            dictionary_appendfloat(inner, "outputlevel"_sym, outputlevel_ofnew);
        atom argument;
        // The patcher is built from the inner dictionary, which belongs to d, so d is freed only
        // after the patcher was made.
        atom_setobj(&argument, inner);
        patcher = object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
        // The patcher remembers the name as it was given: a path name when it came from the menu,
        // a plain name when it came from a default.
        if (patcher)
            object_obex_storesym(patcher, "##template_file_pathname##"_sym, name);
    }
    object_free(d);
    return patcher;
}

// Others may have the same name, or lie in a folder where names aren't looked for.
void* templates_loaditem(long item) {
    main_thread_only();
    uint32_t type = 0;
    char file[PATH_NAME_SIZE] = "", pathname[PATH_NAME_SIZE];
    t_pathid folder = 0;
    long data = 0;
    // Fails before a menu was ever filled, for an item that the table doesn't know, and when no
    // path name can be made.
    if (!s_items || g_upcalls.jmenu_enumerate_getfile(s_items, item, &type, file, &folder, &data) ||
        !*file || path_topathname(folder, file, pathname))
        return nullptr;
    return templates_load(gensym(pathname));
}

void* templates_loaddefault(symbol* key) {
    main_thread_only();
    // Where no default was chosen the name is ps_, for which read_template gives no dictionary.
    return templates_load(templates_getdefaultname(key));
}

// Saving.

t_pathid templates_getlibrarypath() {
    main_thread_only();
    return product_subfolder("Templates");
}

// To be asked before templates_savepatcher, which replaces without a question. The check uses the
// name of the file, so "a/b" also asks when "a-b" exists.
long templates_mayreplace(symbol* name) {
    main_thread_only();
    char file[FILE_NAME_SIZE];
    file_name(name->name, file);
    return may_replace(templates_getlibrarypath(), file, name->name);
}

void templates_savepatcher(void* patcher, symbol* name, long setdefault) {
    main_thread_only();
    const t_pathid folder = templates_getlibrarypath();
    if (!folder) {
        error("%s: can't create templates folder", name->name);
        return patcher_tellunsaved(patcher, name->name, 0);
    }
    if (name == ps_) {
        error("can't create template with a blank name");
        return;
    }
    char file[FILE_NAME_SIZE];
    file_name(name->name, file);
    const sysmem_handle text = sysmem_newhandle(0);
    bool created = false;
    constexpr uint32_t json = filetype("JSON");
    if (!object_method(patcher, "savetohandle"_sym, text)) {
        // Zero means that the file was written. Only then does the template become the default, so
        // a failed save can't leave a default without its file.
        const long failed = replace_textfile(file, folder, json, text, 0, &created);
        if (failed)
            patcher_tellunsaved(patcher, file, failed);
        else if (setdefault)
            templates_setdefaultname(name, jpatcher_classnamespace((_jpatcher*)patcher));
        if (!failed) {
            auto* const x = (_jpatcher*)patcher;
            // What is made from it finds files from where new patchers do, wherever it lies.
            parts_stayfindable(parts_of(x), 0);
            // The text is passed as a view into the handle, so the handle must not be freed before
            // this call.
            patcher_keepfindable(x, used_files(x), {*text, (size_t)sysmem_handlesize(text)},
                                 path_getapppath(), (t_pathid)jpatcher_folder(x));
        }
    }
    sysmem_freehandle(text);
    // Saving may have created the user's folder, which a kept list wouldn't contain.
    s_folders.clear();
    // The menu has to be filled again before it can show the new template.
    g_windows.jmenu_command_invalidate("template"_sym, nullptr, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
