/*
 * Keeps the colours in one array, which starts with built-in values and can be replaced entry by
 * entry from a file. A change sets a flag and wakes a deferred save, while shutting down saves
 * directly. Both saves describe the array as a dictionary, the same form that reading takes apart.
 * swatches_init creates the queue element behind the deferred save, so a change made before it
 * sets no more than the flag.
 */
#include "ui/colour/swatches.h"

#include "app/settings/preferences.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <utility>

static constexpr char s_filename[] = "swatches.zubswatches";
// s_changed stays set after a deferred save, so swatches_shutdown writes the colours once more.
static bool s_loaded, s_changed;
static qelem* s_saves; // soon; null until they are read, and at the end

static void note_change() {
    s_changed = true;
    if (s_saves)
        qelem_set(s_saves);
}

// The first colours, a row of the panel in each line.
static std::array<_jrgba, SWATCH_COUNT> first_colors() {
    // Stands for the next entry of others, at places 39, 52 and 53. Its top byte keeps it apart
    // from the six-digit colours.
    constexpr uint32_t other = 0xff000000; // not in steps of 1/255: see below
    constexpr uint32_t colors[SWATCH_COUNT] = {
        0x000000, 0xffffff, 0xdbdbdb, 0xd3d3d3, 0xb1b1b1, 0x898989, 0x5c5c5c, 0x424242, //
        0xcf5f5f, 0xd35d8a, 0x97477c, 0xdf40b7, 0xed5cdd, 0xc154d7, 0x251360, 0x9d8dd3, //
        0x671cb3, 0x522f74, 0x15406e, 0x156e69, 0x80b7c3, 0x0ce9e9, 0x3da4b5, 0xadd1d1, //
        0x88bf88, 0x8bd997, 0x51b552, 0x7ab551, 0xacd192, 0xc3d192, 0xd5db8a, 0xeaefab, //
        0xd7bd6e, 0x805c43, 0x6a3d1c, 0x685c0b, 0x781d8b, 0x644760, 0x956788, other,    //
        0x6b6f85, 0x6b8585, 0x5f705a, 0x24401c, 0x7e6c81, 0xed95ff, 0x5a5685, 0xf1e968, //
        0xff569e, 0x361120, 0x314819, 0x362211, other,    other,    0xd3bcd5, 0xbd2fc1,
    };
    constexpr _jrgba others[] = {
        {0.513726, 0.435294, 0.490196, 1}, {0.96, 0.44, 0.48, 1}, {0.28, 0.92, 0.64, 1}};
    std::array<_jrgba, SWATCH_COUNT> all;
    for (int i = 0, next = 0; i < SWATCH_COUNT; ++i) {
        const auto part = [rgb = colors[i]](int shift) {
            // Rounded to six decimals: 0xdb is 219, and 219 / 255 becomes 0.858824.
            return std::round((rgb >> shift & 255) / 255. * 1e6) / 1e6;
        };
        all[i] = colors[i] == other ? others[next++] : _jrgba{part(16), part(8), part(0), 1};
    }
    return all;
}

static std::array<_jrgba, SWATCH_COUNT>& swatches() {
    // Made at the first call, so getting and setting colours works before swatches_init, too.
    static std::array<_jrgba, SWATCH_COUNT> all = first_colors();
    return all;
}

const _jrgba* swatches_get(long index) {
    // -1 gives the first colour and 56 the last. The pointer leads into the array, so a later
    // swatches_set shows through it.
    return &swatches()[std::clamp(index, 0L, SWATCH_COUNT - 1L)];
}

void swatches_set(long index, const _jrgba* color) {
    // No clamping here, unlike in swatches_get: a wrong index would overwrite the first or last
    // colour.
    if (index < 0 || index >= SWATCH_COUNT)
        return;
    swatches()[index] = *color;
    note_change();
}

long swatches_read(const char* filename, short path) {
    _dictionary* file = nullptr;
    if (dictionary_read(filename, path, &file) || !file)
        return -1;
    long count = 0;
    atom* atoms = nullptr;
    const long result = dictionary_getatoms(file, "swatches"_sym, &count, &atoms) ? -1 : 0;
    // Entries after the 56th are ignored. One without four numbers is skipped, and its place keeps
    // the colour it had.
    for (long i = 0; !result && i < std::min(count, (long)SWATCH_COUNT); ++i) {
        auto* const swatch = (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym);
        long size = 0;
        atom* color = nullptr;
        if (swatch && !dictionary_getatoms(swatch, "color"_sym, &size, &color) && size >= 4) {
            atoms_to_jrgba(4, color, &swatches()[i]);
            note_change();
        }
    }
    // Freed after the loop, which still reads through pointers that the dictionary gave out.
    object_free(file);
    return result;
}

// The caller has to deal with the result: swatches_write frees it, save passes it on.
static _dictionary* describe() {
    atom all[SWATCH_COUNT];
    for (int i = 0; i < SWATCH_COUNT; ++i) {
        atom color[4];
        jrgba_to_atoms(&swatches()[i], color);
        _dictionary* const swatch = dictionary_new();
        dictionary_appendatoms(swatch, "color"_sym, 4, color);
        atom_setobj(all + i, swatch);
    }
    _dictionary* const file = dictionary_new();
    dictionary_appendatoms(file, "swatches"_sym, SWATCH_COUNT, all);
    return file;
}

long swatches_write(const char* filename, short path) {
    _dictionary* const file = describe();
    const long result = dictionary_write(file, filename, path);
    object_free(file);
    return result;
}

static void save(decltype(settings_save)* write) {
    t_pathid folder = 0;
    // describe() runs last, so no dictionary is made when nothing changed or there is no folder.
    if (s_changed && !preferences_savefolder(s_filename, &folder))
        write(s_filename, folder, nullptr, describe());
}

void swatches_init() {
    if (s_loaded)
        return;
    s_loaded = true;
    t_pathid folder = 0;
    if (!preferences_path(nullptr, 0, &folder) && swatches_read(s_filename, folder)) {
        // Reading failed although the file is there, so it is reported as damaged before a save
        // can replace it.
        if (path_exists(folder, s_filename))
            settings_keepdamaged(s_filename, folder);
        swatches_read("swatches.zubpref", folder);
    }
    // Reading set the flag through note_change, but colours that were just loaded need no saving.
    // s_saves was still null then, so no save was queued either.
    s_changed = false;
    settings_begin(s_filename, folder, describe());
    s_saves = qelem_new(
        nullptr, (method) + [] { save(settings_save_later); });
}

void swatches_shutdown() {
    // Set to null as it is freed, so that a later note_change can't touch it. The direct save
    // below covers a change whose deferred save hasn't run.
    if (s_saves)
        qelem_free(std::exchange(s_saves, nullptr));
    save(settings_save);
    s_changed = false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
