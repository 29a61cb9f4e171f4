// What whoever helps a user wants to know, as a text for the clipboard.
#include "app/commands.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collective.h"
#include "packages/packages.h"
#include "ui/dialogs/about.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/sysinfo.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"

#include <cstring>

// Puts what can't change during a run into a dictionary and binds it to a symbol, where the copy
// command finds it. Until this has run, that command does nothing.
void zub_initsupportinfo() {
    _dictionary* const d = dictionary_new();
    char version[512];
    sysabout_getversion(version);
    dictionary_appendstring(d, "version"_sym, version);
    dictionary_appendstring(d, "platform"_sym, "linux");
    dictionary_appendstring(d, "arch"_sym, "x64");
    dictionary_appendstring(d, "osversion"_sym, sysinfo_getosversionstring());
    "#zub:supportinfo"_sym->thing = d;
}

// Adds the current settings to the bound dictionary and puts the whole on the clipboard as JSON.
// The values are read at each call, from preferences and from attributes of x, so the text shows
// the state at the time of copying.
static void do_copysupportinfotoclipboard(void* x) {
    auto* const d = (_dictionary*)"#zub:supportinfo"_sym->thing;
    if (!d)
        return;
    // The value is narrowed to a float before it is stored.
    const auto add_float = [&](const char* key, double value) {
        dictionary_appendfloat(d, gensym(key), (float)value);
    };
    const auto add_switch = [&](const char* key, bool on) {
        dictionary_appendstring(d, gensym(key), on ? "on" : "off");
    };
    dictionary_appendlong(d, "eventinterval"_sym, object_attr_getlong(x, "eventinterval"_sym));
    // The key in the text and the name of the preference are often different, here "schedinterval"
    // and "setinterval". Changing one does not call for changing the other.
    add_float("schedinterval", preferences_getfloat("setinterval"));
    add_switch("overdrive", preferences_getlong("overdrive"));
    dictionary_appendlong(d, "pollthrottle"_sym, preferences_getlong("setpollthrottle"));
    dictionary_appendlong(d, "queuethrottle"_sym, preferences_getlong("setqueuethrottle"));
    dictionary_appendlong(d, "sysqelemthrottle"_sym, preferences_getlong("setsysqelemthrottle"));
    add_float("refreshrate", preferences_getfloat("refreshrate"));
    add_float("schedslop", preferences_getfloat("setslop"));
    dictionary_appendlong(d, "eventprobing"_sym, preferences_getlong("eventprobing"));
    add_switch("mixerparallel", object_attr_getchar(x, "mixerparallel"_sym));
    dictionary_appendlong(d, "mixercrossfade"_sym, object_attr_getchar(x, "mixergbitmode"_sym));
    add_float("mixerlatency", object_attr_getfloat(x, "mixerlatency"_sym));
    add_float("mixerramptime", object_attr_getfloat(x, "mixerramptime"_sym));
    // A null name adds nothing, so an engine that is not set gets no entry from this call.
    for (const char* const engine : {"videoengine", "glengine"})
        if (symbol* const name = preferences_getsym(engine))
            dictionary_appendsym(d, gensym(engine), name);
    dictionary_appenddictionary(d, "packages"_sym, packages_cloneinfo(1));

    // Writing and fetching return 0 on success. Any failure skips the clipboard, which then keeps
    // what it had. The handle points to a pointer to the text, hence the one dereference.
    jsonwriter* const writer = jsonwriter_new();
    sysmem_handle text = nullptr;
    if (writer && !jsonwriter_writedictionary(writer, d) && !jsonwriter_getoutput(writer, &text) &&
        text)
        systemclip_puttext_open(*text, (long)strlen(*text));
    // Only the writer goes. The dictionary stays bound to its symbol for the next copy.
    object_free(writer);
}

static void zub_dumpxpcolls(void*, long on) {
    xpcoll_setdebug(on);
}

// The rows are static because the span only refers to them and is used after the return. Copying
// goes through on_mainthread and takes no arguments; the other command is called directly with one
// long.
std::span<const command> support_commands() {
    static const command rows[] = {
        {"copysupportinfotoclipboard", (method)on_mainthread<do_copysupportinfotoclipboard>, {}},
        {"dumpxpcolls", (method)zub_dumpxpcolls, {ATYPE_LONG}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
