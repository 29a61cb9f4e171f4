// Values and versions in the dictionaries that describe patchers.

#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/snippetinfo.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>

// The caller owns the result until it gives it away, for instance with add_record. Entries can
// still be added after this call, as new_version does.
_dictionary* new_record() {
    _dictionary* const d = dictionary_new();
    if (d)
        dictionary_readonly(d, 1);
    return d;
}

// Appending returns 0 when it worked. The caller has given the record away in either case, so
// after false its pointer must not be used again.
bool add_record(_dictionary* d, symbol* key, _dictionary* record) {
    if (!dictionary_appenddictionary(d, key, record))
        return true;
    object_free(record);
    return false;
}

// All atoms must hold objects. On failure each of them is freed, but the array itself stays the
// caller's.
bool add_records(_dictionary* d, symbol* key, long count, atom* records) {
    if (!dictionary_appendatoms(d, key, count, records))
        return true;
    for (long i = 0; i < count; ++i)
        object_free(atom_getobj(records + i));
    return false;
}

void forget_entries(_dictionary* d, std::initializer_list<symbol*> keys) {
    for (symbol* key : keys)
        if (dictionary_hasentry(d, key))
            dictionary_deleteentry(d, key);
}

// Reads `count` numbers, and none when there are fewer.
static long get_numbers(_dictionary* d, symbol* key, long count, double* values) {
    // The atoms belong to the dictionary and aren't freed here. An error of the lookup is passed
    // on, a list that is too short gives KERR_GENERIC, and in both cases `values` stays unset, so
    // callers must check the result first. Surplus numbers are ignored: of five, a rectangle takes
    // the first four.
    long found = 0;
    atom* atoms = nullptr;
    if (long result = dictionary_getatoms(d, key, &found, &atoms))
        return result;
    if (found < count)
        return KERR_GENERIC;
    std::transform(atoms, atoms + count, values, [](const atom& a) { return atom_getfloat(&a); });
    return KERR_NONE;
}

// There is room for four values, which is what a color or a rectangle needs. A longer list would
// write past the array.
static long append_numbers(_dictionary* d, symbol* key, std::initializer_list<double> values) {
    atom atoms[4];
    std::transform(values.begin(), values.end(), atoms, [](double value) {
        atom a;
        atom_setfloat(&a, value);
        return a;
    });
    return dictionary_appendatoms(d, key, (long)values.size(), atoms);
}

void jrgbatoatoms(const _jrgba* color, atom* atoms) {
    jrgba_to_atoms(color, atoms);
}

// Fills up short lists: missing color parts become 0 and a missing alpha 1. The two atoms 0.2 and
// 0.4 give red 0.2, green 0.4, blue 0 and full opacity.
void atomstojrgba(long count, const atom* atoms, _jrgba* color) {
    const auto part = [=](long i) { return i < count ? atom_getfloat(atoms + i) : 0; };
    *color = {part(0), part(1), part(2), count > 3 ? part(3) : 1};
}

long dictionary_appendjrgba(_dictionary* d, symbol* key, const _jrgba* color) {
    return append_numbers(d, key, {color->red, color->green, color->blue, color->alpha});
}

// `def` serves only when the lookup fails. A list that is there but short is filled up by
// atomstojrgba instead, not from `def`. The result still tells the caller that the default was
// used.
long dictionary_getdefjrgba(_dictionary* d, symbol* key, _jrgba* color, const _jrgba* def) {
    long count = 0;
    atom* atoms = nullptr;
    const long result = dictionary_getatoms(d, key, &count, &atoms);
    if (result)
        *color = *def;
    else
        atomstojrgba(count, atoms, color);
    return result;
}

// On failure `rect` keeps what it had, so a caller can put a default there beforehand.
// dictionary_gettpt does the same for points.
long dictionary_gettrect(_dictionary* d, symbol* key, _rect* rect) {
    double values[4];
    const long result = get_numbers(d, key, 4, values);
    if (!result)
        *rect = {values[0], values[1], values[2], values[3]};
    return result;
}

long dictionary_appendtrect(_dictionary* d, symbol* key, const _rect* rect) {
    return append_numbers(d, key, {rect->x, rect->y, rect->width, rect->height});
}

long dictionary_gettpt(_dictionary* d, symbol* key, _pt* point) {
    double values[2];
    const long result = get_numbers(d, key, 2, values);
    if (!result)
        *point = {values[0], values[1]};
    return result;
}

long dictionary_appendtpt(_dictionary* d, symbol* key, const _pt* point) {
    return append_numbers(d, key, {point->x, point->y});
}

// Versions.

// The patcher that is being pasted, or null.
static _dictionary* pasted_patcher() {
    return (_dictionary*)bound_object("#PD"_sym, "dictionary"_sym);
}

// Without a dictionary and with nothing being pasted the answer is 1, as for a patcher made now. A
// dictionary that lacks the version or its "modernui" entry gives 0.
long jpatcher_dictionary_modernui(_dictionary* d) {
    if (!d && !(d = pasted_patcher()))
        return 1;
    long modern = 0;
    if (_dictionary* const version = dictionary_in(d, "appversion"_sym))
        dictionary_getlong(version, "modernui"_sym, &modern);
    return modern;
}

// The version number holds one part in every four bits. For 0x912 the shifts 8, 4 and 0 give 9, 1
// and 2.
static long version_part(int shift) {
    return zubversion() >> shift & 0xf;
}

// Starts with the major version of the running program, which stays the answer when there is no
// version record to read.
long jpatcher_dictionary_version() {
    long major = version_part(8);
    if (_dictionary* const version = dictionary_in(pasted_patcher(), "appversion"_sym))
        dictionary_getlong(version, "major"_sym, &major);
    return major;
}

static _dictionary* new_version(long major, long minor, long revision, symbol* architecture) {
    _dictionary* const d = new_record();
    if (!d)
        return nullptr;
    dictionary_appendlong(d, "major"_sym, major);
    dictionary_appendlong(d, "minor"_sym, minor);
    dictionary_appendlong(d, "revision"_sym, revision);
    dictionary_appendsym(d, "architecture"_sym, architecture);
    return d;
}

_dictionary* jpatcher_fallback_version() {
    return new_version(5, 0, 0, "x86"_sym);
}

long jpatcher_appendappversiontodictionary(_dictionary* d) {
    _dictionary* const version =
        d ? new_version(version_part(8), version_part(4), version_part(0), "x64"_sym) : nullptr;
    if (!version)
        return KERR_GENERIC;
    // Has to come before add_record, which frees the record if it can't be added.
    dictionary_appendlong(version, "modernui"_sym, 1);
    return add_record(d, "appversion"_sym, version) ? KERR_NONE : KERR_GENERIC;
}

long jpatcher_appendclassnamespacetodictionary(_jpatcher* x, _dictionary* d) {
    return dictionary_appendsym(d, "classnamespace"_sym, x->classnamespace);
}

// The type of a patcher's file.

symbol* jpatcher_getfiletype(void* patcher) {
    auto* const x = (_jpatcher*)patcher;
    if (!x)
        return ps_;
    // The order decides, as the first test that holds wins: device, snippet, box namespace, then
    // the owner, and the name of the class namespace last.
    if (jpatcher_holdskdev(x))
        return "kdev"_sym;
    if (patcher_snippetinfo(x))
        return "mSnp"_sym;
    if (jpatcher_is_box_namespace(x))
        return "JSON"_sym;
    // An owner with this method has the last word. If it answers null the type is empty, and the
    // namespace isn't tried.
    if (const method ask = x->owner ? zgetfn(x->owner, "getpatcherfiletype"_sym) : nullptr) {
        auto* const type = (symbol*)ask(x->owner, x);
        return type ? type : ps_;
    }
    // Patchers of "dsp.fexo" have files of the type "fDSP".
    const std::string_view name = x->classnamespace->name;
    // The fifth character is read below, so shorter names have no type.
    if (name.size() < 5)
        return ps_;
    // The fifth character comes first and keeps its case; the first three follow, with a to z made
    // capitals and other characters left alone. "ab1.gen" would give "gAB1".
    std::string type{name[4]};
    for (const char c : name.substr(0, 3))
        type += c >= 'a' && c <= 'z' ? (char)(c - 'a' + 'A') : c;
    return gensym(type.c_str());
}

// Packs the type into a number with the first character in the highest byte. "JSON" becomes
// 0x4A534F4E. Short types are filled up with spaces, so an empty one gives 0x20202020, and
// characters after the fourth are ignored.
uint32_t jpatcher_filetype(void* patcher) {
    uint32_t code = 0;
    const char* text = jpatcher_getfiletype(patcher)->name;
    for (int i = 0; i < 4; ++i)
        code = code << 8 | (unsigned char)(*text ? *text++ : ' ');
    return code;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
