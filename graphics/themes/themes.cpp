// Theme files: reading, writing and choosing them.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/format.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

// Moves the colour table to and from theme files and offers the files it finds as a preference.
// Loading and saving share one layout: an array "colors" with a dictionary for each colour and, on
// request, "styledefaults". jcolor_initthemes collects the files into s_themes, loads the default
// theme and then defines the preference. Choosing a name there runs colortheme_set, which searches
// s_themes and loads the match over the colours in the table.
static constexpr char suffix[] = ".zubtheme";

long jcolor_loadtheme(const char* filename, t_pathid folder, long flags) {
    _dictionary* theme = nullptr;
    if (const long error = dictionary_read(filename, folder, &theme))
        return error;
    if (!theme)
        return KERR_GENERIC;
    long result = dictionary_hasentry(theme, "colors"_sym) ? KERR_NONE : KERR_GENERIC;
    // Colours that the file does not mention stay in the table as they are.
    for (_dictionary* const color : dictionaries_in(theme, "colors"_sym))
        jcolor_fromdictionary(color);
    // With this flag the presence of "styledefaults" alone decides the result; the colours above
    // have been applied either way.
    if (flags & JCOLOR_STYLEDEFAULTS) {
        _dictionary* const defaults = dictionary_in(theme, "styledefaults"_sym);
        result = defaults ? KERR_NONE : KERR_GENERIC;
        if (defaults)
            style_defaultcolors_fromdictionary(defaults);
    }
    object_free(theme);
    return result;
}

static void append(_dictionary* d, symbol* key, const _jrgba& color) {
    atom atoms[4];
    jrgba_to_atoms(&color, atoms);
    dictionary_appendatoms(d, key, 4, atoms);
}

// The counterpart of jcolor_fromdictionary, so the keys have to agree with the ones read there.
// Leaving out "offcolor" is what makes a single colour single again when it is read.
static _dictionary* dictionary_of(const jcolor& color) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "id"_sym, color.name);
    append(d, "oncolor"_sym, color.on);
    if (!(color.flags & JCOLOR_SINGLE))
        append(d, "offcolor"_sym, color.off);
    if (color.category)
        dictionary_appendsym(d, "category"_sym, color.category);
    if (color.label)
        dictionary_appendsym(d, "label"_sym, color.label);
    return d;
}

// Null if the table has no colours. The caller frees the result, as jcolor_savetheme does.
_dictionary* jcolor_create_current_theme_dictionary(long flags) {
    long count = 0;
    symbol** names = nullptr;
    jcolor_getnames(&count, &names);
    if (count <= 0)
        return nullptr;
    // Sorted by name, so the order in the file does not depend on that of the hash table.
    std::sort(names, names + count,
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    std::vector<atom> colors(count);
    // The lookup needs no check: the names come from the table, and no colour is ever taken out.
    for (long i = 0; i < count; ++i)
        atom_setobj(&colors[i], dictionary_of(*jcolor_lookup(names[i])));
    // Frees the array only; the symbols in it live on.
    sysmem_freeptr(names);
    _dictionary* const theme = dictionary_new();
    dictionary_appendatoms(theme, "colors"_sym, count, colors.data());
    if (flags & JCOLOR_STYLEDEFAULTS) {
        _dictionary* const defaults = dictionary_new();
        style_defaultcolors_appendtodictionary(defaults);
        dictionary_appenddictionary(theme, "styledefaults"_sym, defaults);
    }
    return theme;
}

long jcolor_savetheme(const char* filename, t_pathid folder, long flags) {
    _dictionary* const theme = jcolor_create_current_theme_dictionary(flags);
    if (!theme)
        return KERR_GENERIC;
    const long result = dictionary_write(theme, filename, folder);
    object_free(theme);
    return result;
}

// --- The themes that one can choose

namespace {
struct theme {
    symbol* name; // the file's, without its suffix
    t_pathid folder;
    std::string filename;
};
} // namespace

// In the order of finding, with the interfaces folder before the packages. Names may repeat, and
// colortheme_set takes the first, so a package cannot replace a theme of the interfaces folder.
static std::vector<theme> s_themes;
// The name chosen last, even if no theme file has it.
static symbol* s_current;

static void find_themes(t_pathid interfaces) {
    t_pathid folder = 0;
    // path_getpath answers 0 on success. Without a "themes" folder nothing is opened and the list
    // stays as it is.
    folderstate* const state =
        path_getpath(interfaces, "themes", &folder) ? nullptr : path_openfolder(folder);
    if (!state)
        return;
    char filename[PATH_NAME_SIZE];
    uint32_t type;
    while (path_foldernextfile(state, &type, filename, 0))
        if (const char* const end = strstr(filename, suffix))
            s_themes.push_back(
                {gensym(std::string(filename, end - filename).c_str()), folder, filename});
    path_closefolder(state);
}

static long colortheme_get(void*, void*, long* count, atom** atoms) {
    char allocated;
    if (const long error = atom_alloc_array(1, count, atoms, &allocated))
        return error;
    return atom_setsym(*atoms, s_current);
}

// Windows are drawn anew when they hear of the colours.
static long colortheme_set(void*, void*, long count, atom* atoms) {
    // A missing value is treated like ps_: the choice and the colours both stay.
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    if (name == ps_)
        return KERR_NONE;
    // Stored before the search, so an unknown name is remembered and reported by the getter while
    // the colours do not change.
    s_current = name;
    for (const theme& t : s_themes)
        if (t.name == name)
            return jcolor_loadtheme(t.filename.c_str(), t.folder, JCOLOR_STYLEDEFAULTS);
    return KERR_NONE;
}

void jcolor_initthemes(t_pathid interfaces) {
    // A repeated call starts from an empty list instead of adding each theme twice.
    s_themes.clear();
    find_themes(interfaces);
    if (_linklist* const folders = g_upcalls.packages_createsubpathlist("interfaces", 0)) {
        // The list carries folder ids in place of pointers, hence the casts.
        for (long i = 0; i < linklist_getsize(folders); ++i)
            find_themes((t_pathid)(intptr_t)linklist_getindex(folders, i));
        object_free(folders);
    }

    // Set before the preference is defined, so that its getter has a name to give from the start.
    s_current = "default"_sym;
    t_pathid folder = 0;
    // Loaded by its filename rather than through s_themes. The result is ignored: without the file
    // the colours stay as they were.
    if (!path_getpath(interfaces, "themes", &folder))
        jcolor_loadtheme("default.zubtheme", folder, JCOLOR_STYLEDEFAULTS);

    // Shown as a choice only if there are themes to choose from; "enumvals" below then lists their
    // names in the order of s_themes.
    void* const attribute = preferences_define("colortheme", "symbol", "Color Theme",
                                               s_themes.empty() ? nullptr : "enum", "Interface", 0,
                                               (method)colortheme_get, (method)colortheme_set, 0);
    if (!attribute)
        return;
    atom one;
    atom_setlong(&one, 1);
    object_addattr(attribute, attribute_new_atoms("basic", "long"_sym, 0, 1, &one));
    std::vector<atom> names(s_themes.size());
    for (size_t i = 0; i < names.size(); ++i)
        atom_setsym(&names[i], s_themes[i].name);
    if (!names.empty())
        object_addattr(attribute, attribute_new_atoms("enumvals", "symbol"_sym, 0,
                                                      (long)names.size(), names.data()));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
