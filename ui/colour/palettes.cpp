/*
 * Keeps one list of palettes, in which an index names a palette, the current one included. The
 * first call of colorpopup_initpalettes fills it: first the user's palettes from the preferences,
 * then those from files in folders, then read-only ones made of default colours and of the global
 * style. A change to a swatch goes straight into the dictionary in the list, but reaches the
 * preferences only through colorpopup_saveuserpalettes, which writes copies. Palettes are only
 * ever appended, so an index once given out stays right.
 */
#include "ui/colour/palettes.h"

#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/packages.h"
#include "parameters/hostcolors.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

constexpr long swatches_count = 30;
constexpr uint32_t palette_type = filetype("zbPL");

// All of them live until the program ends.
static std::vector<_dictionary*> s_palettes;
// An index into s_palettes. It is 0 while the list is empty, and colorpopup_palette then answers
// null.
static long s_current;
// The list points to the very dictionaries inside this one, not to copies. So an edited swatch is
// in here at once, and this must not be freed while the list is in use.
static _dictionary* s_user;                  // holds those of the user
static std::vector<_dictionary*> s_imported; // become the user's

// Needs room for COLORINFO_SIZE atoms. With variation 0 and amount 0 the colour shown is the base
// colour, so the same four numbers go to atoms 0 to 3 and 4 to 7.
void put_colorinfo(const _jrgba& color, symbol* transform, atom* atoms) {
    jrgba_to_atoms(&color, atoms);
    jrgba_to_atoms(&color, atoms + 4);
    atom_setsym(atoms + 8, transform);
    atom_setlong(atoms + 9, 0);
    atom_setfloat(atoms + 10, 0);
}

// --- The list

long colorpopup_palettecount() {
    main_thread_only();
    return (long)s_palettes.size();
}

_dictionary* colorpopup_palette(long index) {
    main_thread_only();
    return index >= 0 && index < colorpopup_palettecount() ? s_palettes[index] : nullptr;
}

symbol* colorpopup_palettename(long index) {
    main_thread_only();
    _dictionary* const palette = colorpopup_palette(index);
    // The dictionary getters return nonzero on failure. A palette without a label thus falls back
    // to its file name, and one without either, or a bad index, gives the empty symbol.
    symbol* name = ps_;
    if (palette && dictionary_getsym(palette, "label"_sym, &name))
        dictionary_getdefsym(palette, "filename"_sym, &name, ps_);
    return name;
}

void colorpopup_getpalettenames(long* count, symbol*** names) {
    main_thread_only();
    *count = colorpopup_palettecount();
    *names = *count ? (symbol**)sysmem_newptr(*count * sizeof(symbol*)) : nullptr;
    // Also when memory ran out: the count goes back to 0, so that a caller who loops over it never
    // touches a null array.
    if (!*names)
        *count = 0;
    for (long i = 0; i < *count; ++i)
        (*names)[i] = colorpopup_palettename(i);
}

long colorpopup_currentpaletteindex() {
    main_thread_only();
    return s_current;
}

_dictionary* colorpopup_currentpalette() {
    main_thread_only();
    return colorpopup_palette(s_current);
}

void colorpopup_setcurrentpalette(long index) {
    main_thread_only();
    // With 5 palettes, 9 becomes 4 and -1 becomes 0. In an empty list the upper bound would be -1,
    // below the lower one, which std::clamp does not allow; hence the inner max.
    s_current = std::clamp(index, 0L, std::max(0L, colorpopup_palettecount() - 1));
}

// No palette, or one without the entry, counts as editable. Callers must still cope with a null
// palette.
static long is_readonly(_dictionary* palette) {
    long readonly = 0;
    if (palette)
        dictionary_getdeflong(palette, "readonly"_sym, &readonly, 0);
    return readonly;
}

long colorpopup_currentpaletteisreadonly() {
    main_thread_only();
    return is_readonly(colorpopup_currentpalette());
}

// --- Swatches

static _dictionary* swatch(_dictionary* palette, long index) {
    // Null for a palette that has only "colors", as it has no swatches to write to, and for an
    // index outside the array. The dictionary returned still belongs to the palette, so writing to
    // it edits the palette.
    long count = 0;
    atom* atoms = nullptr;
    if (!palette || dictionary_getatoms(palette, "usercolors"_sym, &count, &atoms) || index < 0 ||
        index >= count)
        return nullptr;
    return (_dictionary*)atom_getobjclass(atoms + index, "dictionary"_sym);
}

// Unlike colorpopup_store, this refuses a read-only palette and takes the colour information as it
// comes, with its transform and variation. A count of 0 empties the swatch but leaves its
// dictionary in place, so that it can be filled again.
bool colorpopup_storecolorinfo(_dictionary* palette, long index, long count, atom* colorinfo) {
    main_thread_only();
    _dictionary* const kept = is_readonly(palette) ? nullptr : swatch(palette, index);
    if (!kept)
        return false;
    if (count > 0)
        dictionary_appendatoms(kept, "colorinfo"_sym, count, colorinfo);
    else
        dictionary_deleteentry(kept, "colorinfo"_sym);
    return true;
}

void colorpopup_store(_dictionary* palette, long index, const _jrgba* color) {
    main_thread_only();
    if (_dictionary* const kept = swatch(palette, index)) {
        atom atoms[COLORINFO_SIZE];
        put_colorinfo(*color, "mix with black"_sym, atoms);
        dictionary_appendatoms(kept, "colorinfo"_sym, COLORINFO_SIZE, atoms);
    }
}

// Each swatch gets a dictionary of its own from the start, though an empty one. Storing a colour
// later only has to find it by index and never has to create it.
static void colorpopup_initpalette(_dictionary* palette, symbol* label) {
    dictionary_appendsym(palette, "label"_sym, label);
    atom swatches[swatches_count];
    for (atom& each : swatches)
        atom_setobj(&each, dictionary_new());
    dictionary_appendatoms(palette, "usercolors"_sym, swatches_count, swatches);
}

// --- The user's

static _dictionary* colorpopup_inituserpalettes() {
    // Three empty palettes for a user who has none saved, numbered from 1 in their labels. They
    // sit under "palettes", as in the preferences, so both cases can be read the same way.
    atom palettes[3];
    for (long i = 0; i < 3; ++i) {
        char label[64];
        snprintf(label, sizeof label, format_tr("user palette %ld"), i + 1);
        _dictionary* const palette = dictionary_new();
        colorpopup_initpalette(palette, gensym(label));
        atom_setobj(palettes + i, palette);
    }
    _dictionary* const all = dictionary_new();
    dictionary_appendatoms(all, "palettes"_sym, 3, palettes);
    return all;
}

static void colorpopup_adduserpalettes() {
    _dictionary* const saved = dictionary_in(simpleprefs_dictionary(), "userpalettes"_sym);
    // A clone, so that edits stay out of the preferences until they are saved.
    s_user = saved ? dictionary_clone(saved) : colorpopup_inituserpalettes();
    long count = 0;
    atom* palettes = nullptr;
    if (!s_user || dictionary_getatoms(s_user, "palettes"_sym, &count, &palettes))
        return;
    for (long i = 0; i < count; ++i)
        if (void* const palette = atom_getobjclass(palettes + i, "dictionary"_sym))
            s_palettes.push_back((_dictionary*)palette);
}

void colorpopup_saveuserpalettes() {
    main_thread_only();
    _dictionary* const preferences = simpleprefs_dictionary();
    // Cloning the whole keeps whatever else the user's dictionary holds; only its "palettes" are
    // set anew below.
    _dictionary* const saved = preferences && s_user ? dictionary_clone(s_user) : nullptr;
    if (!saved)
        return;
    long count = 0;
    atom* own = nullptr;
    dictionary_getatoms(s_user, "palettes"_sym, &count, &own);
    std::vector<atom> all;
    // The preferences get copies, because the originals stay in the list and go on being edited.
    // The atom is added only once the copy exists, so a failed one leaves no empty place.
    const auto add = [&all](void* palette) {
        if (_dictionary* const copy = dictionary_clone((_dictionary*)palette))
            atom_setobj(&all.emplace_back(), copy);
    };
    for (long i = 0; i < count; ++i)
        if (void* const palette = atom_getobjclass(own + i, "dictionary"_sym))
            add(palette);
    // Imported palettes are never put into s_user, so saving twice does not double them. With 3
    // own and 1 imported, each save writes 4; after the next start all 4 come from s_user and
    // s_imported is empty.
    for (_dictionary* const palette : s_imported)
        add(palette);
    dictionary_appendatoms(saved, "palettes"_sym, (long)all.size(), all.data());
    dictionary_appenddictionary(preferences, "userpalettes"_sym, saved);
}

// --- Files

static void add_colors(_dictionary* palette, std::vector<atom>& colors) {
    dictionary_appendatoms(palette, "colors"_sym, (long)colors.size(), colors.data());
    // Four atoms make a colour: 8 atoms give a count of 2.
    dictionary_appendlong(palette, "count"_sym, (long)colors.size() / 4);
    dictionary_appendlong(palette, "readonly"_sym, 1);
}

// Each coloured box is a colour. A box without one that is called "label" names the palette.
void colorpopup_readpalette(const char* filename, short path) {
    main_thread_only();
    _dictionary* file = nullptr;
    if (dictionary_read(filename, path, &file) || !file)
        return;
    long count = 0;
    atom* boxes = nullptr;
    if (!dictionary_getatoms(dictionary_in(file, "patcher"_sym), "boxes"_sym, &count, &boxes)) {
        _dictionary* const palette = dictionary_new();
        std::vector<atom> colors;
        for (long i = 0; i < count; ++i) {
            _dictionary* const box = dictionary_in(boxes + i, "box"_sym);
            if (!box)
                continue;
            symbol *name = nullptr, *text = nullptr;
            if (dictionary_hasentry(box, "bgcolor"_sym)) {
                // Stays white when the box has fewer than three numbers. The box still takes its
                // place among the colours.
                _jrgba color{1, 1, 1, 1};
                long parts = 0;
                atom* values = nullptr;
                if (!dictionary_getatoms(box, "bgcolor"_sym, &parts, &values) && parts >= 3)
                    atoms_to_jrgba(parts, values, &color);
                // The address is taken after the resize, which may move the array; end()[-4] is
                // the first of the four new atoms.
                colors.resize(colors.size() + 4);
                jrgba_to_atoms(&color, &colors.end()[-4]);
            } else if (!dictionary_getsym(box, "varname"_sym, &name) && name == "label"_sym) {
                // A label box without text still gives the palette a name, one that no other has.
                const bool named = !dictionary_getsym(box, "text"_sym, &text);
                dictionary_appendsym(palette, "label"_sym, named ? text : symbol_unique());
            }
        }
        add_colors(palette, colors);
        // The name to show when no box gave a label.
        dictionary_appendsym(palette, "filename"_sym, gensym(filename));
        s_palettes.push_back(palette);
    }
    // The palette has taken only numbers and symbols from the file, none of its dictionaries.
    object_free(file);
}

_dictionary* colorpopup_readuserpalette(const char* filename, short path) {
    main_thread_only();
    _dictionary* file = nullptr;
    if (dictionary_read(filename, path, &file) || !file)
        return nullptr;
    // The dictionary read becomes the palette itself, so it is freed only when it is turned down.
    // It joins the list but not s_imported: palettes found in folders are therefore not written to
    // the preferences.
    if (dictionary_hasentry(file, "usercolors"_sym)) {
        s_palettes.push_back(file);
        return file;
    }
    object_free(file);
    return nullptr;
}

void colorpopup_readpalettesfromfolder(short path) {
    main_thread_only();
    folderstate* const folder = path_openfolder(path);
    if (!folder)
        return;
    std::vector<std::string> names; // in the same order on every machine
    char name[PATH_NAME_SIZE];
    uint32_t type = 0;
    while (path_foldernextfile(folder, &type, name, 0))
        names.emplace_back(name);
    path_closefolder(folder);
    std::sort(names.begin(), names.end());
    for (const std::string& each : names)
        if (each.find(".zubpalette") != each.npos)
            colorpopup_readuserpalette(each.c_str(), path);
        else if (each.find(".zubpat") != each.npos)
            colorpopup_readpalette(each.c_str(), path);
}

void colorpopup_importpalette() {
    main_thread_only();
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    // Nonzero means that no file was chosen.
    if (open_dialog(name, &path, &type, &palette_type, 1))
        return;
    if (_dictionary* const palette = colorpopup_readuserpalette(name, path)) {
        // Reading has already put it into the list. This entry is what makes the save below, and
        // each later one, include it.
        s_imported.push_back(palette);
        colorpopup_saveuserpalettes();
    }
}

void colorpopup_exportpalette() {
    main_thread_only();
    char name[FILE_NAME_SIZE], suffix[FILE_NAME_SIZE], label[FILE_NAME_SIZE];
    t_pathid path = 0;
    uint32_t type = palette_type;
    _dictionary* const palette = colorpopup_currentpalette();
    snprintf(name, sizeof name, "%s", str_tr("untitled"));
    if (!palette || saveasdialog_extended(name, &path, &type, &palette_type, 1))
        return;
    // The file's palette is named after the file. The label is set on a copy, so the palette in
    // the list keeps its own.
    _dictionary* const copy = dictionary_clone(palette);
    fileformat_divide(name, suffix, label);
    dictionary_appendsym(copy, "label"_sym, gensym(label));
    dictionary_write(copy, name, path);
    object_free(copy);
}

void colorpopup_registerpalettefiles() {
    main_thread_only();
    fileformat_add(".zubpalette"_sym, "zbPL"_sym, 0, "Color Palette"_sym, ps_);
}

// --- The program's own

static void add_hostcolors(const char* label, long from, long to) {
    // Takes the colours from `from` up to but not including `to`. An empty or reversed range makes
    // no palette at all.
    std::vector<atom> colors;
    for (long i = from; i < to; ++i) {
        _jrgba color;
        rondo_default_color_rgba(&color, i);
        colors.resize(colors.size() + 4);
        jrgba_to_atoms(&color, &colors.end()[-4]);
    }
    if (colors.empty())
        return;
    _dictionary* const palette = dictionary_new();
    dictionary_appendsym(palette, "label"_sym, gensym_tr(label));
    add_colors(palette, colors);
    s_palettes.push_back(palette);
}

void colorpopup_setstylecolors(void* style, _dictionary* palette) {
    main_thread_only();
    long count = 0, next = 0;
    symbol** names = nullptr;
    object_attr_getnames(style, &count, &names);
    // The table of attributes has another order each time the program starts.
    std::sort(names, names + count,
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    // `next` moves on only when a colour has been stored, so the swatches fill without gaps, and
    // the loop ends after 30. Swatches beyond the last colour keep what they held.
    for (long i = 0; i < count && next < swatches_count; ++i) {
        void* const attribute = object_attr_get(style, names[i]);
        _jrgba color;
        // In the global style each "rgba" attribute counts; in another style only those that
        // belong to styles do.
        if (attribute && object_attr_getsym(attribute, "style"_sym) == "rgba"_sym &&
            (style == style_getglobal() || object_attr_isstyleattr(style, names[i])) &&
            !object_attr_getjrgba(style, names[i], &color))
            colorpopup_store(palette, next++, &color);
    }
    sysmem_freeptr(names);
}

static void colorpopup_createdefaultpalettes() {
    const long count = rondo_default_color_count();
    // With 40 colours the palettes take 0 to 29 and 30 to 39. With 20, the second range runs from
    // 30 to 20 and adds nothing.
    add_hostcolors("Rondo Colors 1", 0, std::min(count, swatches_count));
    add_hostcolors("Rondo Colors 2", swatches_count, std::min(count, 2 * swatches_count));
    _dictionary* const styles = dictionary_new();
    colorpopup_initpalette(styles, gensym_tr("Style Colors"));
    colorpopup_setstylecolors(style_getglobal(), styles);
    dictionary_appendlong(styles, "readonly"_sym, 1);
    s_palettes.push_back(styles);
}

void colorpopup_initpalettes() {
    main_thread_only();
    // A filled list is the sign that this has run, and the style palette added at the end makes
    // sure that it is never left empty. Nothing may be read into the list before the first call,
    // or the rest would not be loaded.
    if (!s_palettes.empty())
        return;
    // The user's come first, so index 0, the current one at the start, is normally a palette that
    // can be edited.
    colorpopup_adduserpalettes();
    if (_linklist* const folders = packages_createsubpathlist("palettes", 1)) {
        // The list holds path numbers in place of pointers, hence the cast; a 0 is passed over.
        for (long i = 0; i < linklist_getsize(folders); ++i)
            if (const auto path = (t_pathid)(intptr_t)linklist_getindex(folders, i))
                colorpopup_readpalettesfromfolder(path);
        object_free(folders);
    }
    colorpopup_createdefaultpalettes();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
