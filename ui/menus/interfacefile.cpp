/*
 * Builds commands, menus, the menu bar and toolbars from the "interface" dictionary of a JSON
 * file. jmenu_interface_fromfile checks the file's type, jmenu_interface_fromjsonfile reads it and
 * keeps the dictionary, and jmenu_interface_fromdictionary hands each section to the function that
 * makes its things. The getters at the top deal with keys that are missing or have alternatives,
 * so the functions that read entries can pass on what they get.
 */
#include "ui/menus/interfacefile.h"

#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/jmenubar.h"
#include "ui/toolbars/jtoolbar.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/style.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <string>

// Null until a file with an "interface" dictionary has been read.
static _dictionary* s_interface;

// --- Keys with alternatives

// The first of them that the dictionary has, or null.
static symbol* present(_dictionary* d, std::initializer_list<std::string> keys) {
    // The order of the keys is their rank. Presence alone decides: if the value found turns out to
    // be unreadable, later keys are not tried.
    for (const std::string& key : keys)
        if (symbol* const name = gensym(key.c_str()); dictionary_hasentry(d, name))
            return name;
    return nullptr;
}

symbol* jmenu_getsym(_dictionary* d, symbol* key) {
    symbol* value = nullptr;
    return dictionary_getsym(d, key, &value) ? nullptr : value;
}

symbol* jmenu_platform_getsym(_dictionary* d, const char* key) {
    // The plain key wins over the one with "_mac": "label" is taken before "label_mac".
    symbol* const name = present(d, {key, std::string(key) + "_mac"});
    symbol* const value = name ? jmenu_getsym(d, name) : nullptr;
    // Never null, unlike jmenu_getsym: the result can be read without a check.
    return value ? value : ""_sym;
}

long jmenu_platform_getlong(_dictionary* d, const char* key) {
    symbol* const name = present(d, {key, std::string(key) + "_mac"});
    long value = 0;
    // A missing key and an unreadable value both give 0.
    return name && !dictionary_getlong(d, name, &value) ? value : 0;
}

std::vector<atom> jmenu_stringstosymbols(long count, const atom* atoms) {
    // Works on a copy, so the dictionary keeps its string objects. Atoms of other types, and
    // objects without "getptr", pass through unchanged.
    std::vector<atom> result(atoms, atoms + count);
    for (atom& each : result)
        if (each.type == ATYPE_OBJ)
            if (const method get = zgetfn(atom_getobj(&each), "getptr"_sym))
                atom_setsym(&each, gensym((const char*)get(atom_getobj(&each))));
    return result;
}

bool jmenu_platform_getatomarray(_dictionary* d, const char* key, std::vector<atom>& atoms) {
    const std::string plain = key, runtime = plain + "_runtime";
    // For "commands" the order is "commands_runtime", "commands_runtime_mac", "commands",
    // "commands_mac". On failure atoms is left alone, so a menu without commands gets an empty
    // list.
    symbol* const name = present(d, {runtime, runtime + "_mac", plain, plain + "_mac"});
    long count = 0;
    atom* values = nullptr;
    if (!name || dictionary_getatoms(d, name, &count, &values))
        return false;
    atoms = jmenu_stringstosymbols(count, values);
    return true;
}

static long first_character(_dictionary* d, symbol* key) {
    const symbol* const text = jmenu_getsym(d, key);
    // Unsigned, so that a byte above 127 doesn't turn negative: 0xE9 gives 233. An empty text
    // gives 0, the same as a missing one.
    return text ? (unsigned char)*text->name : 0;
}

// --- Entries

_jcommand* jcommand_fromdictionary(_dictionary* d) {
    symbol* const message = jmenu_getsym(d, "message"_sym);
    // The message is the name by which a command is looked up later, so one without it is reported
    // and left out; reading goes on with the next.
    if (!message || !*message->name) {
        error("a command without a message in the interface file");
        return nullptr;
    }
    symbol* enumtarget = jmenu_getsym(d, "enumtarget"_sym);
    symbol* const enummessage = jmenu_getsym(d, "enummsg"_sym);
    // A command that tells how to ask but not whom asks "owner", the symbol that
    // jmenu_command_invalidate binds to its target.
    if (!enumtarget && enummessage)
        enumtarget = "owner"_sym;
    symbol* const target = jmenu_getsym(d, "target"_sym);
    // These stay 0 and null if there are no attributes, which is why the result of the call isn't
    // checked.
    long count = 0;
    atom* attributes = nullptr;
    dictionary_getatoms(d, "attributes"_sym, &count, &attributes);
    // Texts that are shown go through symbol_tr; names such as message and target don't, or they
    // would no longer match in another language.
    return jcommand_new(
        message, symbol_tr(jmenu_platform_getsym(d, "label")), target ? target : "zub"_sym,
        enumtarget, enummessage, jmenu_getsym(d, "invmsg"_sym),
        symbol_tr(jmenu_platform_getsym(d, "invlabel")), jmenu_platform_getsym(d, "shortcut"),
        jmenu_platform_getlong(d, "flags"), first_character(d, "navkey"_sym),
        jmenu_getsym(d, "icon"_sym), jmenu_getsym(d, "downicon"_sym),
        symbol_tr(jmenu_getsym(d, "caption"_sym)), symbol_tr(jmenu_getsym(d, "downcaption"_sym)),
        jmenu_getsym(d, "cluename"_sym), jmenu_getsym(d, "color"_sym), count, attributes);
}

t_jmenu* jmenu_fromdictionary(_dictionary* d) {
    std::vector<atom> items;
    jmenu_platform_getatomarray(d, "commands", items);
    long flags = 0;
    dictionary_getdeflong(d, "flags"_sym, &flags, 0);
    // items is local, so its atoms are gone once this function returns.
    return jmenu_new(jmenu_getsym(d, "id"_sym), symbol_tr(jmenu_platform_getsym(d, "label")),
                     jmenu_getsym(d, "enabler"_sym), jmenu_getsym(d, "icon"_sym),
                     jmenu_getsym(d, "downicon"_sym), symbol_tr(jmenu_getsym(d, "caption"_sym)),
                     symbol_tr(jmenu_getsym(d, "downcaption"_sym)),
                     jmenu_getsym(d, "defaultcommand"_sym), first_character(d, "navkey"_sym), flags,
                     (long)items.size(), items.data());
}

// --- The file

template <class Function>
static void each_dictionary(_dictionary* interface, symbol* section, Function read) {
    // What the reader returns is dropped, so functions with different result types fit, and one
    // bad entry doesn't stop the section.
    for (_dictionary* const each : dictionaries_in(interface, section))
        read(each);
}

// Names must be known before they are used: menus follow the commands, and toolbars both.
long jmenu_interface_fromdictionary(_dictionary* interface) {
    each_dictionary(interface, "colors"_sym, jcolor_fromdictionary);
    if (_dictionary* const styles = dictionary_in(interface, "styledefaults"_sym))
        style_defaultcolors_fromdictionary(styles);
    each_dictionary(interface, "commands"_sym, jcommand_fromdictionary);
    each_dictionary(interface, "menus"_sym, jmenu_fromdictionary);
    // Asks for the bar's "menus_runtime" key; a file without a "menubar" section leaves the bar
    // alone.
    if (_dictionary* const bar = dictionary_in(interface, "menubar"_sym))
        jmenubar_fromdictionary(bar, nullptr, "menus_runtime");
    each_dictionary(interface, "controls"_sym, jcontrol_fromdictionary);
    each_dictionary(interface, "commandgroups"_sym, jcommandgroup_fromdictionary);
    each_dictionary(interface, "toolbars"_sym, jtoolbar_fromdictionary);
    each_dictionary(interface, "toolbargroups"_sym, jtoolbargroup_fromdictionary);
    return 0;
}

_dictionary* jmenu_interface_getdictionary() {
    return s_interface;
}

long jmenu_interface_fromjsonfile(const char* name, short folder) {
    _dictionary* file = nullptr;
    if (const long result = dictionary_read(name, folder, &file))
        return result;
    _dictionary* const found = dictionary_in(file, "interface"_sym);
    if (found) {
        // Taken out of the file's dictionary first, so that freeing the file below doesn't free it
        // too.
        dictionary_chuckentry(file, "interface"_sym);
        s_interface = found; // menus keep nothing of an earlier one
        jmenu_interface_fromdictionary(s_interface);
    }
    object_free(file);
    // Without an "interface" section the result is -1 and the earlier dictionary stays current.
    return found ? 0 : -1;
}

constexpr uint32_t text_type = filetype("TEXT");
constexpr uint32_t json_type = filetype("JSON");

// A file that isn't found gives -1. One of another type is passed over with 0, so 0 alone doesn't
// mean that something was read.
long jmenu_interface_fromfile(const char* name, short folder) {
    fileinfo info{};
    if (path_fileinfo(name, folder, &info))
        return -1;
    return info.type == text_type || info.type == json_type
               ? jmenu_interface_fromjsonfile(name, folder)
               : 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
