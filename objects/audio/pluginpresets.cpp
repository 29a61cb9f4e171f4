// States of audio plug-ins: in files of their format's own kinds, in texts for patchers, and as
// presets that the plug-in keeps itself.
#include "files/paths/pathfiles.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "objects/audio/jpluginwrapper.h"
#include "system/diskfile.h"
#include "zub/fileformat.h"
#include "zub/path.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"

#include <cstring>
#include <string>

// Moves the state of a hosted plug-in in and out of its wrapper object in three forms: preset
// files, Base64 text, and named presets that the plug-in keeps. The file and text paths meet in
// get_state and set_state, which both ask is_whole how much to take, so a state should be loaded
// with the same bank value it was saved with. Files go through these two only when the plug-in's
// UserPresets can't save. The table here maps a format's name to its file types and extensions,
// and pluginpresets_format finds nothing until pluginpresets_initformats has filled it.
static _hashtab* s_formats;

void pluginpresets_initformats() {
    // A second call does nothing. If the table can't be made, s_formats stays null and a later
    // call tries again.
    if (s_formats || !(s_formats = hashtab_new(0)))
        return;
    // Static, because the table keeps pointers to these entries after the call has returned.
    static const struct {
        const char* name;
        _presetformatinfo info;
    } known[] = {
        {"VST", {true, "fxb"_sym, "fxp"_sym, 0x41467842, 0x41467850}},
        {"AudioUnit", {false, ""_sym, "aupreset"_sym, 0, 0x41557073}},
        {"VST3", {false, ""_sym, "vst3preset"_sym, 0, 0x56337073}},
    };
    for (const juce::AudioPluginFormat* const format : jpluginwrapper_formats()->getFormats())
        for (const auto& each : known)
            if (format->getName().equalsIgnoreCase(each.name)) {
                // The key is spelled as in the list above, even where the format reports its name
                // in other letter case.
                hashtab_storeflags(s_formats, gensym(each.name), (void*)&each.info, KFLAG_DATA);
                const std::string suffix = "." + std::string(each.info.programextension->name);
                symbol* type = nullptr;
                fileformat_filetypetosym(each.info.programtype, &type);
                fileformat_add(gensym(suffix.c_str()), type, 0, "Plug-in Preset"_sym, ""_sym);
            }
}

const _presetformatinfo* pluginpresets_format(symbol* name) {
    // Stays null for an unknown name or before the table exists; the callers take null as a format
    // without file kinds of its own.
    void* found = nullptr;
    if (s_formats)
        hashtab_lookup(s_formats, name, &found);
    return (const _presetformatinfo*)found;
}

// --- States: of the current program, or of the whole plug-in

static bool is_whole(const _jpluginwrapper* x, long bank) {
    // A bank other than 0 asks for the whole plug-in. VST3 gives the whole even for bank 0, while
    // an AudioUnit with bank 0 gives its current program only.
    return bank || juce::String::fromUTF8(x->formatname->name).equalsIgnoreCase("VST3");
}

// The plug-in must be there: the callers test x->instance first.
static juce::MemoryBlock get_state(const _jpluginwrapper* x, long bank) {
    juce::MemoryBlock state;
    if (is_whole(x, bank))
        x->instance.load()->getStateInformation(state);
    else
        x->instance.load()->getCurrentProgramStateInformation(state);
    return state;
}

static void set_state(const _jpluginwrapper* x, long bank, const juce::MemoryBlock& state) {
    if (is_whole(x, bank))
        x->instance.load()->setStateInformation(state.getData(), (int)state.getSize());
    else
        x->instance.load()->setCurrentProgramStateInformation(state.getData(),
                                                              (int)state.getSize());
}

// --- Files

static void jpluginwrapper_presetfiletypes(_jpluginwrapper* x, uint32_t* types, symbol** extensions,
                                           int16_t* count) {
    // The caller's arrays need room for two entries. The program comes first, and the bank follows
    // only for formats that have one; entries beyond the count are left as they were.
    const _presetformatinfo* const format = x->presetformat;
    *count = 0;
    if (!format)
        return;
    types[0] = format->programtype;
    extensions[0] = format->programextension;
    *count = 1;
    if (!format->hasbank)
        return;
    types[1] = format->banktype;
    extensions[1] = format->bankextension;
    *count = 2;
}

// Gives a file name its ending once: with "fxp", "song" and "song.." both become "song.fxp", and
// "song.fxp" stays. The test minds letter case, so "song.FXP" becomes "song.FXP.fxp".
static std::string with_extension(const char* given, const symbol* extension) {
    constexpr size_t most = 511;
    const std::string ending = ("." + std::string(extension->name)).substr(0, most);
    std::string name = std::string(given).substr(0, PATH_NAME_SIZE - 1);
    if (name.ends_with(ending))
        return name;
    name.erase(name.find_last_not_of('.') + 1);
    // The ending gets only the room left below the limit: a name of 509 characters takes ".f" from
    // ".fxp", and one of 511 takes nothing.
    if (name.size() < most)
        name += ending.substr(0, most - name.size());
    return name;
}

static void* jpluginwrapper_savepresetfile(_jpluginwrapper* x, const char* name, long path,
                                           long bank) {
    if (!name || !*name || !x->instance)
        return (void*)KERR_GENERIC;
    UserPresets& presets = userpresets_of(*x->instance);
    // A plug-in that stores presets by itself gets just the name; path and bank play no part then.
    if (presets.canSaveUserPresets()) {
        presets.saveUserPreset(juce::String::fromUTF8(name), true);
        return nullptr;
    }
    const juce::MemoryBlock state = get_state(x, bank);
    const _presetformatinfo* const format = x->presetformat;
    const std::string file = with_extension(name, !format ? ""_sym
                                                  : bank  ? format->bankextension
                                                          : format->programextension);
    // Tested before the file is touched, so a plug-in that returns no state doesn't cost the user
    // an existing preset.
    if (state.isEmpty())
        return (void*)KERR_GENERIC;
    const uint32_t type = !format ? 0 : bank ? format->banktype : format->programtype;
    // The error code travels back inside the pointer, as KERR_GENERIC does above.
    return (void*)path_replacecontent(file.c_str(), (t_pathid)path, type, [&](int descriptor) {
        size_t done;
        return disk_write(descriptor, state.getData(), state.getSize(), 0, &done);
    });
}

static void jpluginwrapper_loadpresetfile(_jpluginwrapper* x, const char* name, long path,
                                          long bank) {
    if (!x->instance || !name)
        return;
    UserPresets& presets = userpresets_of(*x->instance);
    if (presets.canSaveUserPresets()) {
        presets.loadUserPreset(juce::String::fromUTF8(name));
        return;
    }
    sysfile* file = nullptr;
    if (path_opensysfile(name, (t_pathid)path, &file, SYSFILE_READ))
        return;
    uint64_t length = 0;
    long failed = sysfile_geteof(file, &length);
    juce::MemoryBlock state;
    // JUCE takes the size as an int, so a longer file counts as failed and the plug-in keeps the
    // state it has.
    if (!failed && length < INT32_MAX) { // plug-ins count in 32 bits
        state.setSize(length);
        // An empty file needs no read and is no failure: the plug-in is then handed a state of no
        // bytes.
        failed = length ? sysfile_read(file, &length, state.getData()) : 0;
    } else {
        failed = -1;
    }
    sysfile_close(file);
    if (!failed)
        set_state(x, bank, state);
}

// --- Texts

static void jpluginwrapper_getpresetblobbase64(_jpluginwrapper* x, long bank, uint64_t* length,
                                               char** text) {
    if (!x->instance)
        return;
    const juce::String encoded = get_state(x, bank).toBase64Encoding();
    // One more for the closing null, which the length reported to the caller includes. The memory
    // is not freed here but passes to the caller; if there is none, the length is 0.
    const size_t size = encoded.getNumBytesAsUTF8() + 1;
    *text = (char*)sysmem_newptr(size);
    *length = *text ? size : 0;
    if (*text)
        memcpy(*text, encoded.toRawUTF8(), size);
}

// The number of bytes, a full stop, and six bits in each character. The decoder
// believes the count, so one that the characters can't carry is refused.
static bool is_blob(const char* text) {
    const char* const stop = strchr(text, '.');
    if (!stop)
        return false;
    // The digits must run right up to the stop. Four characters carry 4 * 6 / 8 = 3 bytes, so
    // "3.abcd" passes and "4.abcd" is refused.
    char* end = nullptr;
    const long count = strtol(text, &end, 10);
    return end == stop && count >= 0 && count <= (long)strlen(stop + 1) * 6 / 8;
}

static void jpluginwrapper_setpresetblobbase64(_jpluginwrapper* x, long bank, const char* text) {
    if (!x->instance)
        return;
    juce::MemoryBlock state;
    // The decoder may have filled part of the block before it failed, so that is dropped. A null,
    // refused or undecodable text thus reaches the plug-in as an empty state.
    if (text && is_blob(text) && !state.fromBase64Encoding(juce::String::fromUTF8(text)))
        state.reset();
    set_state(x, bank, state);
}

// --- Presets that the plug-in keeps

static void jpluginwrapper_getpresetname(_jpluginwrapper* x, long index, const char** text) {
    // Read once, so that the test and the use concern the same plug-in. The default UserPresets
    // counts 0 presets, which makes every index yield null.
    juce::AudioPluginInstance* const plugin = x->instance;
    const bool there = plugin && index >= 0 && index < userpresets_of(*plugin).getNumUserPresets();
    *text = there ? lasting_text(userpresets_of(*plugin).getUserPresetName((int)index)) : nullptr;
}

void pluginpresets_addmessages(zubclass* c) {
// Makes the message's name and the function's from one word, so renaming a function here also
// renames the message that patchers send.
#define MESSAGE(name)                                                                              \
    { #name, (method)jpluginwrapper_##name }
    const messagerow messages[] = {
        MESSAGE(presetfiletypes),     MESSAGE(savepresetfile),      MESSAGE(loadpresetfile),
        MESSAGE(getpresetblobbase64), MESSAGE(setpresetblobbase64), MESSAGE(getpresetname),
    };
#undef MESSAGE
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
