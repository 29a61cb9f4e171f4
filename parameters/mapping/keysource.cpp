// The computer's keys as sources.
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "zub/keys.h"
#include "zub/registry.h"

#include <juce_core/juce_core.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <set>
#include <utility>
#include <vector>

// --- Keys and their codes

// By code, from -2 down.
static const char* const s_special[] = {
    "<space>",
    "<esc>",
    "<return>",
    "<tab>",
    "<delete>",
    "<backspace>",
    "<insert>",
    "<up>",
    "<down>",
    "<left>",
    "<right>",
    "<pageup>",
    "<pagedown>",
    "<home>",
    "<end>",
    "<fn1>",
    "<fn2>",
    "<fn3>",
    "<fn4>",
    "<fn5>",
    "<fn6>",
    "<fn7>",
    "<fn8>",
    "<fn9>",
    "<fn10>",
    "<fn11>",
    "<fn12>",
    "<fn13>",
    "<fn14>",
    "<fn15>",
    "<fn16>",
    "<numpad0>",
    "<numpad1>",
    "<numpad2>",
    "<numpad3>",
    "<numpad4>",
    "<numpad5>",
    "<numpad6>",
    "<numpad7>",
    "<numpad8>",
    "<numpad9>",
    "<numpad_add>",
    "<numpad_subtract>",
    "<numpad_multiply>",
    "<numpad_divide>",
    "<numpad_separator>",
    "<numpad_decimalpoint>",
    "<numpad_equals>",
    "<numpad_delete>",
    "<numpad_playpause>",
    "<numpad_stop>",
    "<numpad_nextrack>",
    "<numpad_prevtrack>",
};
// The entry at index i has the code -2 - i, so the order of this table is part of the stored
// names. The code -1 is left out because it means that there is no key.
constexpr long first_special = -2;
// This is index 2 of the table, since -2 - 2 is -4.
constexpr long return_key = -4;

// By code, from 0: what the keys of a US keyboard type, without Shift and with it.
static const char s_plain[] = "asdfhgzxcv bqweryt123465=97-80]ou[ip lj'k;\\,/nm.  `";
static const char s_shifted[] = "ASDFHGZXCV BQWERYT!@#$^%+(&_*)}OU{IP LJ\"K:|<?NM>  ~";
// An index found in one table is used in the other: "3" and "#" both stand at 20.
static_assert(sizeof(s_plain) == sizeof(s_shifted));
constexpr long first_character = 128; // characters that no such key types are codes themselves
constexpr long last_character = 0x10ffff;

// Blanks in the tables mark codes without a character, so a space is not looked up. Zero is kept
// out because strchr would find the closing null, and characters from 128 on because strchr would
// cut them down to a char.
static long find_character(const char* keys, long character) {
    const char* const place =
        character > ' ' && character < first_character ? strchr(keys, (int)character) : nullptr;
    return place ? place - keys : -1;
}

// The plain table goes first, then the shifted one, so "a" and "A" both give 0. A space or a
// control character is found in neither and gives -1.
static long code_of(long character) { // -1: none
    const long plain = find_character(s_plain, character);
    return character >= first_character ? character
           : plain >= 0                 ? plain
                                        : find_character(s_shifted, character);
}

// Control characters get names because they have nothing to show. Zero, negative numbers and those
// beyond Unicode give an empty text, which callers take for no name.
static std::string text_of(long character) {
    constexpr struct {
        long character;
        const char* name;
    } names[] = {{10, "<enter>"}, {13, "<return>"}, {27, "<esc>"},
                 {28, "<left>"},  {29, "<right>"},  {30, "<up>"},
                 {31, "<down>"},  {32, "<space>"},  {127, "<backspace>"}};
    for (const auto& each : names)
        if (each.character == character)
            return each.name;
    return character > 0 && character <= last_character
               ? juce::String::charToString((juce::juce_wchar)character).toStdString()
               : std::string();
}

// For -7 the place is 5, "<backspace>". Codes from -1 up give a negative place and those past the
// end of the table one that is too large; both give an empty text.
static std::string special_name(long code) {
    const long place = first_special - code;
    return place >= 0 && place < std::ssize(s_special) ? s_special[place] : "";
}

// With Shift, a character stands for itself: not every keyboard has it on the same key.
static std::string key_name(long code, long& modifiers) {
    if (code < 0)
        return special_name(code);
    // Codes from 128 on are characters themselves and have no place in the tables. The size is
    // reduced by one for the closing null.
    if (code >= (long)sizeof(s_plain) - 1 || s_plain[code] == ' ')
        return text_of(code);
    // Letters keep Shift as a modifier: code 0 with Shift stays "a" and the bit stays set. Code 20
    // with Shift goes on and becomes "#".
    if (!(modifiers & MODIFIER_SHIFT) || isalpha(s_shifted[code]))
        return text_of(s_plain[code]);
    // The caller writes a prefix for each bit left here, so without this the name would be
    // "Shift+#".
    modifiers &= ~MODIFIER_SHIFT;
    return text_of(s_shifted[code]);
}

// --- Events

constexpr long modifier_bits =
    MODIFIER_COMMAND | MODIFIER_SHIFT | MODIFIER_CONTROL | MODIFIER_OPTION;

// Only the four known bits enter the name, so other bits don't make another source. Code 20
// without modifiers gives "0.modifiers.20.code.key". As gensym gives one symbol for each text,
// names can be compared by pointer.
symbol* parameter_map_keysourcename(long code, long modifiers) {
    char text[64];
    snprintf(text, sizeof(text), "%ld.modifiers.%ld.code.key", modifiers & modifier_bits, code);
    return gensym(text);
}

long parameter_map_source_key_newevent_keycode(long code, long modifiers, long down) {
    return parameter_map_global_sourceevent_flags(
        "key"_sym, parameter_map_keysourcename(code, modifiers), nullptr, down != 0, down != 0, -1);
}

// Only a character that comes with Shift on a US keyboard has it in its name, wherever it lies on
// the one that is used: on others, "#" and "3" may both need none, and would be the same source.
static long needs_shift(long character) { // -1: no matter
    // The C library defines isalpha for no negative number but EOF, so those are raised to 0; the
    // test before it keeps out the large ones.
    if (character >= first_character || isalpha((int)std::max(character, 0L)))
        return -1;
    return find_character(s_plain, character) >= 0     ? 0
           : find_character(s_shifted, character) >= 0 ? 1
                                                       : -1;
}

namespace {
// Reduces a key record to what its source name is made of, so that asking for a mapping and
// hearing the key arrive at the same name.
struct sourcekey {
    long code; // -1: none
    long modifiers;

    // A negative keycode is already one of the special codes; others are characters and go through
    // the tables.
    explicit sourcekey(const keyrecord& key)
        : code(key.keycode < 0 ? key.keycode : code_of(key.keycode)), modifiers(key.modifiers) {
        // A character that is in no table, such as a space, falls back to the record's own code
        // and keeps its modifiers. Otherwise Shift follows the character: "#" gets the bit even if
        // the record lacks it, and "3" loses it.
        if (code == -1)
            code = key.code;
        else if (const long shift = needs_shift(key.keycode); shift >= 0)
            modifiers = (modifiers & ~MODIFIER_SHIFT) | (shift ? MODIFIER_SHIFT : 0);
    }
};
} // namespace

long parameter_map_iskeymapped(void* patcher, const keyrecord* key) {
    const sourcekey k(*key);
    if (k.code == -1)
        return false;
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    const std::vector<symbol*> moved =
        parameter_map_movedby(x, "key"_sym, parameter_map_keysourcename(k.code, k.modifiers));
    // A name that no longer passes as a parameter of the patcher doesn't count. x is only read
    // here, once there is a name to check.
    return std::ranges::any_of(
        moved, [=](symbol* name) { return parameter_api_verify_paramname(x->patcher, name) != 0; });
}

static void hear_key(void*, symbol*, symbol* message, void*, void* data) {
    if (message != "key"_sym && message != "keyup"_sym)
        return;
    // The data is taken for a key record only after the message has been found to be one of the
    // two above.
    const auto& key = *(const keyrecord*)data;
    const sourcekey k(key);
    static std::set<std::pair<long, bool>> s_held;
    // "3" and "#" share code 20 but may be two keys, so the second half tells them apart.
    // Modifiers stay out: a letter is found again even if Shift was let go before it.
    const std::pair held(k.code, needs_shift(key.keycode) == 1);
    const bool down = message == "key"_sym;
    if (k.code == -1 || (down && !s_held.insert(held).second)) // the keyboard repeats it
        return;
    // Without this, the next press of the key would pass for a repetition and be dropped.
    if (!down)
        s_held.erase(held);
    parameter_map_source_key_newevent_keycode(k.code, k.modifiers, down);
}

// --- Names to read and type

static const struct {
    long bit;
    const char* prefix;
} s_prefixes[] = {{MODIFIER_COMMAND, "Cmd+"},
                  {MODIFIER_SHIFT, "Shift+"},
                  {MODIFIER_CONTROL, "Ctrl+"},
                  {MODIFIER_OPTION, "Alt+"}};

// Older files name keys by "97.char.key" and "-2.code.key".
static std::string old_name(long number, const char* kind) {
    // "97.char.key" gives "a" by its character, "-2.code.key" gives "<space>" by the special
    // table, and a code that is a letter in ASCII gives that letter. Other kinds give an empty
    // text.
    if (!strcmp(kind, "char"))
        return text_of(number);
    if (strcmp(kind, "code") != 0)
        return {};
    return number > 0 && number < 128 && isalpha((int)number) ? std::string(1, (char)number)
                                                              : special_name(number);
}

symbol* parameter_map_source_key_getreadablename(void*, symbol* name) {
    long modifiers = 0, code = 0;
    int read = 0;
    char kind[8] = "";
    std::string text;
    // The count of 2 is reached before the end of the pattern is compared; read only becomes
    // nonzero if ".code.key" was there too.
    if (sscanf(name->name, "%ld.modifiers.%ld.code.key%n", &modifiers, &code, &read) == 2 && read) {
        // This has to come before the prefixes, because it may take Shift out of the modifiers.
        text = key_name(code, modifiers);
        std::string prefixes;
        for (const auto& each : s_prefixes)
            if (modifiers & each.bit)
                prefixes += each.prefix;
        // Prefixes alone are no name: if the key has none, the text stays empty and the stored
        // name is returned.
        if (!text.empty())
            text.insert(0, prefixes);
    } else if (sscanf(name->name, "%ld.%7[^.].key%n", &code, kind, &read) == 2 && read) {
        text = old_name(code, kind);
    }
    return text.empty() ? name : gensym(text.c_str());
}

symbol* parameter_map_source_key_setreadablename(void*, symbol* name) {
    const char* text = name->name;
    long modifiers = 0;
    // Passes are repeated until one finds nothing, so prefixes may come in any order: in
    // "Alt+Cmd+a" the first pass takes "Alt+" and the second "Cmd+". Something must be left after
    // a prefix, or it isn't taken off.
    for (bool found = true; found;) {
        found = false;
        for (const auto& each : s_prefixes)
            if (const size_t length = strlen(each.prefix);
                !strncasecmp(text, each.prefix, length) && text[length]) {
                modifiers |= each.bit;
                text += length;
                found = true;
            }
    }
    // It isn't in the table of special keys, so it is given the code of "<return>" and reads back
    // as that.
    if (!strcasecmp(text, "<enter>"))
        return parameter_map_keysourcename(return_key, modifiers);
    for (long i = 0; i < std::ssize(s_special); ++i)
        if (!strcasecmp(text, s_special[i]))
            return parameter_map_keysourcename(first_special - i, modifiers);
    // Counted in characters, not bytes, so a letter with an accent is one. Anything longer or
    // empty leaves 0 and is refused below.
    const juce::String typed = juce::String::fromUTF8(text);
    const long character = typed.length() == 1 ? (long)typed[0] : 0;
    const long code = character ? code_of(character) : -1;
    if (code < 0)
        return nullptr;
    // Events for "#" carry Shift as well, so the stored name has to. Letters don't get it: "A" is
    // the same as "a", and Shift has to be typed as a prefix.
    if (needs_shift(character) == 1)
        modifiers |= MODIFIER_SHIFT;
    return parameter_map_keysourcename(code, modifiers);
}

static long custommap(void*, const _parameter_mapinfo* m, double value, double* out) {
    return parameter_map_default_trigger(m, value, out);
}

void parameter_map_source_key_initclass() {
    zubclass* const c =
        class_new("parameter_map_source_key", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmessages(c, {{"getreadablename", (method)parameter_map_source_key_getreadablename},
                          {"setreadablename", (method)parameter_map_source_key_setreadablename},
                          {"custommap", (method)custommap},
                          {"notify", (method)hear_key}});
    class_register("nobox"_sym, c);
    parameter_map_global_doregister(object_alloc(c), "key"_sym, MAP_PRESS);
}

// May be called again until it succeeds: as long as the notifier doesn't exist or attaching
// returns an error, listens stays false. The source must have been registered before, since it is
// looked up and read here.
void parameter_map_source_key_listen() {
    static bool listens;
    void* const notifier = listens ? nullptr : "##eventnotifier##"_sym->thing;
    if (notifier)
        listens = !object_attach_byptr_register(parameter_map_global_getsource("key"_sym)->source,
                                                notifier, "nobox"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
