// The folders that the user put on the search path: numbered slots, of which the first four belong
// to start-up. They are kept in a file of messages.

#include "files/loading/startupfiles.h"
#include "files/paths/pathname.h"
#include "files/searchpath/pathslots.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

// Marks an empty slot. Symbols are compared by pointer here, which relies on gensym giving the
// same symbol for the same text.
static symbol* none() {
    return gensym("<none>");
}

namespace {
// A slot can have a label without a folder; saving keeps it, and path_getprefsize counts it.
struct slot {
    symbol *pathname, *label;
    long flags;
    bool operator==(const slot&) const = default;
};
} // namespace

enum { SLOT_SUBFOLDERS = 1, SLOT_FIXED = 0x10 };
// Start-up takes at most four: two libraries and two further folders.
constexpr long FIRST_USER_SLOT = 5;
constexpr long MOST_SLOTS = 10000; // a higher number in a message or file is a slip
constexpr char SLOT_FILE[] = "zubsearchpaths.txt";

static std::vector<slot> s_slots; // slot 1 is the first
// The merge in slots_to_write compares s_slots with this to see what was changed here.
static std::vector<slot> s_known; // as they were read or written last
// While it is set, set_search_path puts what it gets in here and leaves s_slots and the search
// path alone.
static std::vector<slot>* s_seen; // those of the file as it stands, while somebody only looks
static symbol* s_helppath;
static bool s_reading; // the preference file
static bool s_kept;    // there is one: what is set goes there
static bool s_changed; // since it was read or written: another running program may have written too

static bool is_empty(const slot& each) {
    return each.pathname == none();
}

// Slots behind the end count as empty, so lists of different lengths can be compared.
static slot slot_in(const std::vector<slot>& slots, size_t i) {
    return i < slots.size() ? slots[i] : slot{none(), none(), 0};
}

static void put_into(std::vector<slot>& slots, size_t i, const slot& chosen) {
    if (i >= slots.size())
        slots.resize(i + 1, {none(), none(), 0});
    slots[i] = chosen;
}

// Returns a slot number, or 0 if all are taken. `from` must be a slot that exists or the one
// behind the last.
static long first_empty(long from) {
    const auto found = std::find_if(s_slots.begin() + from - 1, s_slots.end(), is_empty);
    return found == s_slots.end() ? 0 : found - s_slots.begin() + 1;
}

// The slot that a setting goes to; it exists then.
static long path_expandsearchnames(long number, bool reading, long flags) {
    const slot empty{none(), none(), 0};
    if (number > MOST_SLOTS)
        number = -1;
    if (s_slots.empty())
        s_slots.resize(std::max(number, 16l), empty);
    const long count = (long)s_slots.size();
    // A folder from the file never goes to a start-up slot or over a filled one: 3 becomes 5, and
    // if 5 is taken the next free slot is used, or a new one at the end.
    if (reading && !(flags & SLOT_FIXED)) {
        number = std::max(number, FIRST_USER_SLOT);
        if (number <= count) {
            const long free = first_empty(number);
            number = free ? free : count + 1;
        }
    }
    // No usable number was given: the first free slot from 5 on, or, with 16 slots all taken,
    // number 26.
    if (number <= 0 && !(number = first_empty(FIRST_USER_SLOT))) // start-up has the first ones
        number = count + 10;
    if (number > count)
        s_slots.resize(number, empty);
    return number;
}

static symbol* conformed(const char* pathname) {
    char text[PATH_NAME_SIZE];
    return strcmp(pathname, "<none>") && !path_nameconform(pathname, text, 0, PATH_TYPE_IGNORE)
               ? gensym(text)
               : gensym(pathname);
}

// The flags that it has in its slot: without subfolders that can't be searched, or each start would
// try them again.
static long put_searched(long number, const char* pathname, long flags, const char* label,
                         long save) {
    // `wanted` is what was asked for, `chosen` what the slot gets, perhaps without the flag for
    // subfolders.
    const slot wanted{conformed(pathname), gensym(label), flags};
    slot chosen = wanted;
    if (flags & SLOT_SUBFOLDERS && !path_maysearchbelow(folder_ofpathname(pathname)))
        chosen.flags &= ~SLOT_SUBFOLDERS;
    // Remembered under the file's own number and flags, even if the folder ends up in another
    // slot.
    if (s_reading && !(flags & SLOT_FIXED) && number > 0 && number <= MOST_SLOTS)
        put_into(s_known, (size_t)number - 1, wanted);
    const long used = path_expandsearchnames(number, s_reading, flags);
    const slot before = std::exchange(s_slots[used - 1], chosen);
    // Reading counts as a change only if the result differs from the file, because the slot or the
    // flags are others. A line for slot 5 that lands unchanged in 5 leaves nothing to save.
    s_changed |= chosen != before && (!s_reading || used != number || chosen != wanted);
    if (used >= 2)
        g_upcalls.filepreferences_update();
    if ((save || used != number) && !s_reading) // the rest of the file would be lost
        path_saveprefpaths();
    return chosen.flags;
}

void path_setprefstring(long type, long number, const char* pathname, long flags, const char* label,
                        long save) {
    if (type == 1) {
        put_searched(number, pathname, flags, label, save);
        return;
    }
    if (type == 3)
        s_helppath = conformed(pathname);
    if (save && !s_reading)
        path_saveprefpaths();
}

static const slot* slot_at(long number) {
    if (s_slots.empty())
        return nullptr;
    // Numbers outside the range give the nearest slot: of 16 slots, 0 gives the first and 99 the
    // last. Null only while there are none.
    return &s_slots[std::clamp(number, 1l, (long)s_slots.size()) - 1];
}

long path_getprefstring(long type, long number, symbol** pathname) {
    *pathname = none();
    if (type == 0)
        *pathname = gensym("zub-startup");
    else if (type == 3 && s_helppath)
        *pathname = s_helppath;
    else if (const slot* chosen = type == 1 ? slot_at(number) : nullptr)
        *pathname = chosen->pathname;
    if (*pathname == none())
        return 0;
    char text[PATH_NAME_SIZE];
    if (path_nameconform((*pathname)->name, text, 0, PATH_TYPE_IGNORE)) {
        error("path_getprefstring: path_nameconform");
        return 0;
    }
    *pathname = gensym(text);
    return *pathname == none();
}

void path_getpreflabel(long, long number, symbol** label) {
    const slot* chosen = slot_at(number);
    *label = chosen ? chosen->label : none();
}

void path_getprefflags(long, long number, long* flags) {
    const slot* chosen = slot_at(number);
    *flags = chosen ? chosen->flags : 0;
}

// The number of the last slot in use, at least 1: with 16 slots and nothing behind the sixth, it
// is 6. Types other than 1 count as one.
long path_getprefsize(long type) {
    long size = type == 1 ? (long)s_slots.size() : 1;
    while (size > 1 && is_empty(s_slots[size - 1]) && s_slots[size - 1].label == none())
        --size;
    return std::max(size, 1l);
}

// An index; it equals the size when all are taken, and put_into then adds a slot.
static size_t free_slot(const std::vector<slot>& slots, size_t from) {
    while (from < slots.size() && !is_empty(slots[from]))
        ++from;
    return from;
}

// What was changed here, in the file as it now stands: another running program may have written,
// too, and put its folders into the same slots.
static std::vector<slot> slots_to_write() {
    std::vector<slot> all;
    s_seen = &all;
    const long missing = textpreferences_read(SLOT_FILE, 0, 0);
    // Must be reset before the return, since it points to a local list.
    s_seen = nullptr;
    if (missing || all.empty()) // or it can't be read
        return s_slots;
    // Goes through the user's slots only and carries over those that differ from s_known; the rest
    // stays as the file has it.
    for (size_t i = FIRST_USER_SLOT - 1; i < std::max(s_slots.size(), s_known.size()); ++i) {
        const slot now = slot_in(s_slots, i), before = slot_in(s_known, i);
        // The slot was empty before, so this is a new folder. If the file already has the same
        // one, it isn't added twice.
        const bool added = is_empty(before) && before.label == none();
        if (now == before || (added && std::find(all.begin(), all.end(), now) != all.end()))
            continue;
        size_t place = i;
        // If both programs filled slot 7, ours goes to the next free one. A changed or removed
        // folder is looked for where it stands in the file now, or gets a place at the end if it
        // is gone.
        if (slot_in(all, i) != before) // the other program has its own in this slot
            place =
                added ? free_slot(all, i) : std::find(all.begin(), all.end(), before) - all.begin();
        // Also keeps the removal of a folder that is no longer in the file from adding an empty
        // slot at its end.
        if (now != slot_in(all, place))
            put_into(all, place, now);
    }
    return all;
}

void path_saveprefpaths() {
    if (!s_changed || (!s_kept && !(g_zub_target_flags & EDITION_PRODUCT_FOLDERS)))
        return;
    t_pathid folder = 0;
    binbuf* lines = preferences_savefolder(SLOT_FILE, &folder) ? nullptr : textpreferences_open();
    if (!lines)
        return;
    const std::vector<slot> slots = slots_to_write();
    // The first four aren't written; start-up fills them anew each time.
    for (long i = FIRST_USER_SLOT; i <= (long)slots.size(); ++i) {
        const slot& each = slots[i - 1];
        if (!is_empty(each) || each.label != none())
            textpreferences_add(lines, "slss",
                                gensym(each.flags & SLOT_SUBFOLDERS ? "setsearchpath"
                                                                    : "setsearchpath_nonrecursive"),
                                (int)i, each.pathname, each.label);
    }
    // Stays set when the writing fails, so the next call tries again.
    s_changed = textpreferences_close(lines, SLOT_FILE, folder) != 0;
    // Our own slots and not the merged list: the next comparison must show only what was changed
    // here.
    if (!s_changed)
        s_known = s_slots;
}

// ---- Messages of the object "zub"

static void set_search_path(long flags, long argc, atom* argv) {
    // The number in front is optional; -1 lets path_expandsearchnames choose.
    long number = -1;
    if (argc && argv->type == ATYPE_LONG) {
        number = (long)argv->value.as_long;
        --argc;
        ++argv;
    }
    symbol *pathname = none(), *label = none();
    if (argc > 0 && argv[0].type == ATYPE_SYM)
        pathname = argv[0].value.as_sym;
    if (argc > 1 && argv[1].type == ATYPE_SYM)
        label = argv[1].value.as_sym;
    if (s_seen) {
        if (number > 0 && number <= MOST_SLOTS)
            put_into(*s_seen, (size_t)number - 1, {conformed(pathname->name), label, flags});
        return;
    }
    // Only a numbered message can push out a folder; otherwise `before` stays empty and the last
    // step is skipped.
    const bool given = number > 0 && !s_reading;
    const slot before = given ? slot_in(s_slots, (size_t)number - 1) : slot{none(), none(), 0};
    // The returned flags may lack the subfolders, and the search path must get the same ones as
    // the slot.
    flags = put_searched(number, pathname->name, flags, label->name, !s_reading);
    if (pathname != none())
        path_addnamed(1, pathname->name, flags, 0);
    // Asked after the new folder is in its slot: the old one leaves the search path only if no
    // other slot has it with the same flags. Labels don't matter.
    const auto has_it = [&](const slot& each) {
        return each.pathname == before.pathname && each.flags == before.flags;
    };
    if (!is_empty(before) && std::none_of(s_slots.begin(), s_slots.end(), has_it))
        pathslot_left(before.pathname);
}

void zub_setsearchpath(void*, symbol*, long argc, atom* argv) {
    main_thread_only();
    set_search_path(SLOT_SUBFOLDERS, argc, argv);
}

void zub_setsearchpath_nonrecursive(void*, symbol*, long argc, atom* argv) {
    main_thread_only();
    set_search_path(0, argc, argv);
}

void zub_sethelppath(void*, symbol* pathname) {
    main_thread_only();
    path_addnamed(3, pathname->name, 1, 0);
    // Saves only outside of reading, when the message doesn't come from the file itself.
    path_setprefstring(3, 0, pathname->name, 0, none()->name, !s_reading);
}

// ---- Start-up

// A folder that start-up puts on the search path, in a slot of its own.
static void add_fixed(long* number, t_pathid folder, const char* label) {
    char pathname[PATH_NAME_SIZE];
    // Returns before the number is raised, so the next folder gets this slot and no gap is left.
    if (path_topathname(folder, nullptr, pathname))
        return;
    path_build(&s_pathlist_search, folder, 1);
    path_setprefstring(1, (*number)++, pathname, SLOT_SUBFOLDERS | SLOT_FIXED, label, 0);
}

static void add_potential(long* number, t_pathid parent, const char* name, const char* label) {
    char pathname[PATH_NAME_SIZE] = "<none>";
    if (parent)
        path_topotentialname(parent, name, pathname, 0);
    path_addnamed(1, pathname, 1, 0);
    path_setprefstring(1, (*number)++, pathname, SLOT_SUBFOLDERS | SLOT_FIXED, label, 0);
}

static void path_getprefpaths() {
    if (!path_isapplicationfolder(path_getapppath()))
        path_build(&s_pathlist_search, path_getapppath(), 0);
    // Covers start-up's own folders as well, so that none of these steps writes the file.
    s_reading = true;
    // Can come before start-up's folders, as what is read here goes to slot 5 or later and leaves
    // theirs free.
    textpreferences_read(SLOT_FILE, 0, 0);
    if (g_zub_target_flags & EDITION_HOST)
        path_addtoskiplist("docs");
    path_setskipping(1);
    long number = 1;
    const struct {
        t_pathid parent;
        const char* label;
    } libraries[] = {{path_userzubfolder(), "User Library"},
                     {path_systemzubfolder(), "Global Library"}};
    for (const auto& each : libraries) {
        t_pathid library = 0;
        if (each.parent && !path_createfolder(each.parent, "Library", &library))
            add_fixed(&number, library, each.label);
    }
    // Skipping is on only while the libraries are added.
    path_setskipping(0);
    add_potential(&number, path_appsupport_zubfolder(), "examples", "Examples");
    add_potential(&number, path_userzubfolder(), "Snapshots", "Snapshots");
    path_addnamed(3, "Vx9:/help", 1, 0);
    path_setprefstring(3, 0, "Vx9:/help", 0, none()->name, 0);
    s_reading = false;
}

void path_initprefs() {
    // From now on changes may be written, in whichever edition this is.
    s_kept = true;
    if (g_zub_target_flags & (EDITION_PRODUCT_FOLDERS | EDITION_HOST)) {
        path_getprefpaths();
    } else {
        // Without this flag each line read would count as a change and be saved at once, while the
        // rest is still unread.
        s_reading = true;
        textpreferences_read(SLOT_FILE, 0, 0);
        s_reading = false;
    }
    g_upcalls.packages_path_build();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
