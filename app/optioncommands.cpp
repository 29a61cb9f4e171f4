// Messages to the application, mostly lines of start-up files: switches that other parts read, and
// the words that the clue window explains.
#include "app/commands.h"
#include "app/settings/preferences.h"
#include "app/startup.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/containers/atomlist.h"
#include "kernel/object/symbol_literal.h"
#include "ui/console/zubwindow.h"
#include "ui/windows/jclue.h"
#include "view/keptwindows.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <utility>

// --- Switches

template <auto& flag> static void set_flag(void*, long on) {
    // Comparing first keeps a value such as 256 from becoming 0 in a flag of one byte.
    flag = on != 0;
}

// Sends the value to the object bound to the receiver's name; with none bound, the question goes
// unanswered.
static void answer(const symbol* receiver, const char* type, const atom& value) {
    atom sent = value;
    if (receiver->thing)
        object_method_typed(receiver->thing, gensym(type), 1, &sent, nullptr);
}

static void answer_long(const symbol* receiver, long value) {
    answer(receiver, "int", {ATYPE_LONG, {.as_long = value}});
}

// Sends the number as it is stored, so the default sizes, which aren't switches, can be answered
// here too.
template <auto& flag> static void get_flag(void*, symbol* receiver) {
    answer_long(receiver, flag);
}

// Named arrays, because a string literal can't be a template argument.
constexpr char autoboxedit[] = "autoboxedit_patching", selecttext[] = "selecttextonclick_patching";

template <const char* name> static void set_preference(void*, long on) {
    preferences_setlong(name, on != 0);
}

template <const char* name> static void get_preference(void*, symbol* receiver) {
    answer_long(receiver, preferences_getlong(name));
}

// Files and plug-ins of earlier versions ask for these.

static int16_t s_defaultwidth = 600, s_defaultheight = 400;

// The number is tested after narrowing to 16 bits: 40000 becomes -25536 and is ignored, and so is
// 100. The smallest size taken is 101.
template <int16_t& size> static void set_size(void*, long pixels) {
    if ((int16_t)pixels > 100)
        size = (int16_t)pixels;
}

static void getenablepathcache(void*, symbol* receiver) {
    answer_long(receiver, 1);
}

static void getimportfontscale(void*, symbol* receiver) {
    answer(receiver, "float", {ATYPE_FLOAT, {.as_float = 1}});
}

static void setscrollmultiplier(void*, double factor) {
    jgraphics_setscrollmultiplier(factor);
}

// --- Options by name

static void menu_setoption(const symbol* option, long value) {
    // Symbols are unique, so comparing pointers is enough. A name that matches none of these is
    // ignored.
    if (option == "cantclosetoplevelpatchers"_sym) {
        g_zub_nopclose = value != 0;
    } else if (option == "usesearchpath"_sym) {
        // Zero takes nothing away: a folder added before stays in the search path.
        if (value)
            path_addpath(path_getapppath(), 1, 0);
    } else if (option == "noloadbangdisable"_sym) {
        g_zub_nolbdisable = value != 0;
    } else if (option == "searchformissingfiles"_sym) {
        // The sense is turned round: 1 stores 0 here.
        g_collective_exclusive = !value;
    } else if (option == "overdrive"_sym) {
        // Goes through the preference, whose new value reaches zub_overdrive, so the scheduler,
        // the locks and the menu stay in step.
        preferences_setlong("overdrive", value);
    } else if (option == "zubwindowvisible"_sym) {
        preferences_setchar("zubatstartup", value);
        zubwindow_mayshow();
    }
}

static void do_setoption(void*, symbol*, long count, atom* atoms) {
    if (count > 1)
        menu_setoption(atom_getsym(atoms), atom_getlong(atoms + 1));
}

// --- Jargon

static _dictionary* s_jargon; // texts by word; null until there is one

static void do_definejargon(void*, symbol*, long count, atom* atoms) {
    // The word clear is reserved: do_jargon takes it as the order to empty the clue window, so a
    // text stored under it could never be shown.
    if (count < 2 || atoms->type != ATYPE_SYM || atoms->value.as_sym == "clear"_sym)
        return;
    // Made with the first definition. If that fails the pointer stays null, and the next
    // definition tries again.
    if (!s_jargon && !(s_jargon = dictionary_new())) {
        error("could not initialize jargon dictionary");
        return;
    }
    // Null and size 0 leave the allocation to atom_gettext, hence the free below. The word itself
    // isn't part of the text: foo a b stores "a b" under foo.
    char* text = nullptr;
    long size = 0;
    if (atom_gettext(count - 1, atoms + 1, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE))
        return;
    dictionary_appendstring(s_jargon, atoms->value.as_sym, text);
    sysmem_freeptr(text);
}

static void do_jargon(void*, symbol*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM)
        return;
    symbol* const word = atoms->value.as_sym;
    const char* text = nullptr;
    // Clearing works even before there are definitions. A word that isn't found leaves the clue
    // window as it was.
    if (word == "clear"_sym)
        jclue_clear();
    else if (s_jargon && !dictionary_getstring(s_jargon, word, &text))
        jclue_writetext(-1, word->name, text);
}

static void do_killjargon(void*) {
    // The pointer is null before the dictionary goes, so a second call does nothing and a later
    // definition starts a new one.
    if (_dictionary* const d = std::exchange(s_jargon, nullptr))
        object_free(d);
}

// Getters take the name of the object to answer. Rows with ATYPE_GIMME accept lists of any length,
// so their methods check count and types themselves. Whatever touches s_jargon goes through
// on_mainthread; a new method that uses it must do the same, as there is no lock.
std::span<const command> option_commands() {
    constexpr int8_t l = ATYPE_LONG, s = ATYPE_SYM;
    static const command rows[] = {
        {"autoboxedit", (method)set_preference<autoboxedit>, {l}},
        {"getautoboxedit", (method)get_preference<autoboxedit>, {s}},
        {"getautoboxedit_patching", (method)get_preference<autoboxedit>, {s}},
        {"getselecttextonclick_patching", (method)get_preference<selecttext>, {s}},
        {"useslowbutcompletesearching",
         (method)set_flag<g_zub_use_slow_but_complete_searching>,
         {l}},
        {"setdlgtofilepath", (method)set_flag<g_zub_setdlgtofilepath>, {l}},
        {"getsetdlgtofilepath", (method)get_flag<g_zub_setdlgtofilepath>, {s}},
        {"setmirrortoconsole", (method)set_flag<g_zub_mirrortoconsole>, {l}},
        {"getmirrortoconsole", (method)get_flag<g_zub_mirrortoconsole>, {s}},
        {"safemode", (method)set_flag<g_zub_safemode>, {l}},
        {"getenablepathcache", (method)getenablepathcache, {s}},
        {"getimportfontscale", (method)getimportfontscale, {s}},
        {"setdefaultpatcherwidth", (method)set_size<s_defaultwidth>, {l}},
        {"setdefaultpatcherheight", (method)set_size<s_defaultheight>, {l}},
        {"getdefaultpatcherwidth", (method)get_flag<s_defaultwidth>, {s}},
        {"getdefaultpatcherheight", (method)get_flag<s_defaultheight>, {s}},
        {"setscrollmultiplier", (method)setscrollmultiplier, {ATYPE_FLOAT}},
        {"setoption", (method)on_mainthread<do_setoption>, {ATYPE_GIMME}},
        {"definejargon", (method)on_mainthread<do_definejargon>, {ATYPE_GIMME}},
        {"jargon", (method)on_mainthread<do_jargon>, {ATYPE_GIMME}},
        {"killjargon", (method)on_mainthread<do_killjargon>, {}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
