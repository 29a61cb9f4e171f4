// The settings of the console.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "ui/console/poststore.h"
#include "ui/console/zubwindowcontroller.h"
#include "zub/jpatcher.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"

// Built on the first call, so code that runs while other statics are still being set up gets a
// whole object too. Callers share one instance and change it through the reference.
ConsolePreferences& console_preferences() {
    static ConsolePreferences preferences{"Arial"_sym};
    return preferences;
}

// A rect is taken or refused as a whole: one of 159 by 400 leaves the earlier one as it was,
// position included.
void console_rememberrect(const _rect& rect) {
    constexpr double narrowest = 160, lowest = 100; // a window on a lost display shrinks
    if (rect.width >= narrowest && rect.height >= lowest)
        console_preferences().rect = rect;
}

// An open window is asked first, so that what gets saved is where it stands now. Without one, or
// when it is too small, the last rect that was accepted is given.
static long get_rect(void*, void*, long* ac, atom** av) {
    if (_rect now{}; console_getwindowrect(&now))
        console_rememberrect(now);
    const _rect rect = console_preferences().rect;
    return give_atoms(4, ac, av, [&](atom* a) {
        const double values[] = {rect.x, rect.y, rect.width, rect.height};
        // The cast cuts fractions off: 10.7 becomes 10.
        for (int i = 0; i < 4; ++i)
            atom_setlong(a + i, (long)values[i]);
    });
}

// Fewer than four atoms are an error and change nothing; atoms after the fourth are ignored.
static long set_rect(void*, void*, long count, atom* atoms) {
    if (count < 4)
        return KERR_GENERIC;
    _rect rect{atom_getfloat(atoms), atom_getfloat(atoms + 1), atom_getfloat(atoms + 2),
               atom_getfloat(atoms + 3)};
    console_rememberrect(rect);
    // The size tells whether the rect was accepted. After a refused one of 100 by 50 the kept size
    // is still, say, 600 by 400, and the open window isn't moved.
    const _rect& kept = console_preferences().rect;
    if (void* const open = zubwindowcontroller_getstandalonepatcher();
        open && kept.width == rect.width && kept.height == rect.height)
        if (void* const view = jpatcher_get_firstview(open))
            patcherview_set_rect(view, &rect);
    return KERR_NONE;
}

static symbol* get_fontname(void*) {
    return console_preferences().fontname;
}

static long get_fontsize(void*) {
    return (long)console_preferences().fontsize;
}

// Hands on the name alone: the size goes as 0, and the name as null when no atom came.
static long set_fontname(void*, void*, long count, atom* atoms) {
    zubwindowcontroller_setfont(nullptr, count > 0 ? atom_getsym(atoms) : nullptr, 0);
    return KERR_NONE;
}

static long set_fontsize(void*, void*, long count, atom* atoms) {
    zubwindowcontroller_setfont(nullptr, nullptr, count > 0 ? (double)atom_getlong(atoms) : 0);
    return KERR_NONE;
}

// Gives a getter without arguments the form that get_value wants. Each getter named in the table
// below makes a function of its own at compile time.
template <long (*get)()> static long get_size(void*) {
    return get();
}

// The setter's result is passed on, so a -1 for a size that it refuses reaches the caller. No atom
// counts as 0.
template <long (*set)(long)> static long set_size(void*, void*, long count, atom* atoms) {
    return set(count > 0 ? atom_getlong(atoms) : 0);
}

// Serves both options below, so it needn't know which one changed.
static void option_changed(void*, long) {
    zubwindowcontroller_followpreferences();
}

void console_definepreferences() {
    const struct {
        const char *name, *type, *label, *style;
        attributemethod get, set;
    } rows[] = {
        {"zubwindow_rect", "atom", "Zub Console Location", "rect", get_rect, set_rect},
        {"zubwindow_fontname", "symbol", "Zub Console Font Name", "font", get_value<get_fontname>,
         set_fontname},
        {"zubwindow_fontsize", "long", "Zub Console Font Size", nullptr, get_value<get_fontsize>,
         set_fontsize},
        {"zubwindow_dequeuesize", "long", "Zub Console Dequeue Chunk Size", nullptr,
         get_value<get_size<zubwindow_getdequeuechunksize>>,
         set_size<zubwindow_setdequeuechunksize>},
        {"zubwindow_queuesize", "long", "Zub Console Queue Size", nullptr,
         get_value<get_size<zubwindow_getqueuesize>>, set_size<zubwindow_setqueuesize>},
    };
    for (const auto& row : rows)
        preferences_define(row.name, row.type, row.label, row.style, "Console", 0, row.get.function,
                           row.set.function, 0);
    ConsolePreferences& x = console_preferences();
    // The options are given the addresses of the fields themselves. These stay valid because the
    // preferences are a static that is never moved.
    preferences_defineoption("zubwindow_showtime", "Zub Console Show Message Time", "Console",
                             &x.showtimestamps, (method)option_changed, 0);
    preferences_defineoption("zubwindow_showonlyerrors", "Zub Console Show Only Errors", "Console",
                             &x.showonlyerrors, (method)option_changed, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
