#include "files/userfolders/dialogfolders.h"

#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/upcalls.h"
#include "platform/desktop.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/symbol.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

long g_zub_testing_dialogsuppress;
int8_t g_zub_setdlgtofilepath = 1;

static constexpr char FILE_NAME[] = "zubdialogpaths.txt";

namespace {

struct dialogfolder {
    uint32_t key;
    t_pathid folder;
    char cancelled; // by the last dialog: not kept for the next run
    bool changed;   // since it was read or written: another running program may have written, too
};

std::vector<dialogfolder> s_folders; // in the order in which the keys were first used
bool s_reading;                      // the file
uint32_t s_key;                      // 0: none
t_pathid s_savestart;                // for the next save dialog, as the type
uint32_t s_savetype;
char s_autosuffix = 1;
std::string s_openprompt, s_openmessage, s_saveprompt, s_savemessage;

constexpr uint32_t key_folder = filetype("fold"), type_text = filetype("TEXT"),
                   type_binary = filetype("zubb");

// Command-period belongs to the dialog while it is open.
struct IgnoreCancel {
    const long before = sched_ignorecancel(1);
    ~IgnoreCancel() { sched_ignorecancel(before); }
};

} // namespace

// --- Folders

void fileutils_savedialogpath(uint32_t key, t_pathid folder, char cancelled) {
    auto place = std::find_if(s_folders.begin(), s_folders.end(),
                              [=](const dialogfolder& entry) { return entry.key == key; });
    if (place == s_folders.end())
        place = s_folders.insert(place, dialogfolder{key, 0, 0, false});
    if (s_reading && place->changed)
        return; // what was chosen here counts
    place->changed |= !s_reading && (place->folder != folder || place->cancelled != cancelled);
    place->folder = folder;
    place->cancelled = cancelled;
}

long fileutils_getdialogpath(uint32_t key, t_pathid* folder) {
    for (const dialogfolder& entry : s_folders)
        if (entry.key == key && (!entry.folder || path_exists(entry.folder, ""))) {
            *folder = entry.folder;
            return 0;
        }
    return -1;
}

void fileutils_setdialogpath(void*, symbol* key, symbol* folder) {
    char name[FILE_NAME_SIZE];
    t_pathid id = 0;
    if (path_frompathname(folder->name, &id, name))
        return;
    uint32_t code;
    fileformat_symtofiletype(key, &code);
    fileutils_savedialogpath(code, id, 0);
}

static void read_folders() {
    s_reading = true;
    textpreferences_read(FILE_NAME, 0, 0);
    s_reading = false;
}

void fileutils_init() {
    gensym("dialog_setkey")->thing = (void*)dialog_setkey;
    s_folders.clear();
    if (t_pathid preferences = 0; !preferences_path(nullptr, 0, &preferences))
        settings_begin(FILE_NAME, preferences, settings_read(FILE_NAME, preferences));
    read_folders();
}

static bool has_changes() {
    return std::any_of(s_folders.begin(), s_folders.end(),
                       [](const dialogfolder& entry) { return entry.changed; });
}

static void save(t_pathid preferences, decltype(settings_save)* write) {
    binbuf* const buffer = textpreferences_open();
    if (!buffer)
        return;
    for (const dialogfolder& entry : s_folders) {
        char pathname[PATH_NAME_SIZE];
        if (entry.cancelled || path_topathname(entry.folder, "", pathname))
            continue;
        symbol* key;
        fileformat_filetypetosym(entry.key, &key);
        textpreferences_add(buffer, "sss", gensym("setdialogpath"), key, gensym(pathname));
    }
    if (_dictionary* const lines = settings_lines(buffer))
        write(FILE_NAME, preferences, nullptr, lines);
}

// At the end: with what other programs have chosen by then.
void fileutils_saveprefs() {
    t_pathid preferences = 0;
    if (!has_changes() || preferences_savefolder(FILE_NAME, &preferences))
        return;
    writing_finish();
    read_folders();
    settings_begin(FILE_NAME, preferences, settings_read(FILE_NAME, preferences));
    save(preferences, settings_save);
    if (settings_failed(FILE_NAME, preferences))
        return;
    for (dialogfolder& entry : s_folders)
        entry.changed = false;
}

// --- Dialogs

// What was set for a dialog is taken before it opens: while it is open, others may set theirs.
static void remember(uint32_t key, t_pathid folder, bool cancelled) {
    if (key)
        fileutils_savedialogpath(key, folder, cancelled);
    if (t_pathid preferences = 0;
        key && !cancelled && has_changes() && !preferences_savefolder(FILE_NAME, &preferences))
        save(preferences, settings_save_later);
}

static void tell_chosen(const char* name, t_pathid folder, long towrite) {
    char pathname[PATH_NAME_SIZE];
    if (!path_topotentialname(folder, name, pathname, 0))
        g_upcalls.project_filechosen(pathname, towrite);
}

short open_dialog(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, short count) {
    if (g_zub_testing_dialogsuppress)
        return 1;
    const IgnoreCancel ignore;
    const uint32_t key = std::exchange(s_key, 0);
    const std::string prompt = s_openprompt, message = s_openmessage;
    t_pathid start = 0;
    if (key)
        fileutils_getdialogpath(key, &start);
    const auto result = (short)g_desktop.getfile(name, path, type, types, count ? count : -1, start,
                                                 message.c_str(), prompt.c_str());
    remember(key, result ? start : *path, result != 0);
    if (!result)
        tell_chosen(name, *path, 0);
    return result;
}

short saveas_dialog(char* name, t_pathid* path, short* binary) {
    const uint32_t both[] = {type_binary, type_text}, text[] = {type_text};
    uint32_t type = 0;
    const short result = binary ? saveasdialog_extended(name, path, &type, both, 2)
                                : saveasdialog_extended(name, path, &type, text, 1);
    if (!result && binary)
        *binary = type == type_binary ? 2 : 0;
    return result;
}

short saveasdialog_extended(char* name, t_pathid* path, uint32_t* type, const uint32_t* types,
                            short count) {
    if (g_zub_testing_dialogsuppress)
        return 1;
    if (count <= 0)
        return saveas_dialog(name, path, nullptr);
    const IgnoreCancel ignore;
    const uint32_t key = std::exchange(s_key, 0);
    t_pathid start = std::exchange(s_savestart, 0);
    if (!start && key)
        fileutils_getdialogpath(key, &start);
    if (const uint32_t chosen = std::exchange(s_savetype, 0))
        *type = chosen;
    else if (type != types)
        *type = 0;
    const std::string proposed = name, prompt = s_saveprompt, message = s_savemessage;
    const auto result =
        (short)g_desktop.savefile(name, path, type, types, count, start, proposed.c_str(),
                                  prompt.c_str(), message.c_str(), s_autosuffix);
    remember(key, result ? (t_pathid)0 : *path, result != 0);
    if (!result)
        tell_chosen(name, *path, 1);
    return result;
}

short getfolder(t_pathid* path) {
    if (g_zub_testing_dialogsuppress)
        return 1;
    t_pathid start = 0;
    fileutils_getdialogpath(key_folder, &start);
    const IgnoreCancel ignore;
    const auto result = (short)g_desktop.choosefolder(path, start);
    if (!result)
        remember(key_folder, *path, false);
    return result;
}

// --- Settings

void dialog_setkey(uint32_t key) {
    s_key = key;
}

void saveasdialog_pathset(t_pathid path, short force) {
    if (force || g_zub_setdlgtofilepath)
        s_savestart = path;
}

void saveas_setselectedtype(uint32_t type) {
    s_savetype = type;
}

void saveas_autoextension(char on) {
    s_autosuffix = on != 0;
}

static void keep(std::string& setting, const char* text) {
    setting = text ? text : "";
}

void open_promptset(const char* text) {
    keep(s_openprompt, text);
}

void open_messageset(const char* text) {
    keep(s_openmessage, text);
}

void saveas_promptset(const char* text) {
    keep(s_saveprompt, text);
}

void saveas_messageset(const char* text) {
    keep(s_savemessage, text);
}

// --- Device files

_dictionary* fileutils_get_kdev_info() {
    for (const eventcontext* each = eventcontext_get(); each; each = each->previous)
        if (each->eventclass == EVENTCONTEXT_LOADING && each->variant == EVENTVARIANT_KDEV &&
            each->data)
            return (_dictionary*)each->data;
    return nullptr;
}

long fileutils_is_lowload_kdev(void* patcher) {
    _dictionary* const info = fileutils_get_kdev_info();
    if (!info)
        return 0;
    symbol* const key = gensym("patcher");
    if (!patcher) {
        dictionary_chuckentry(info, key);
        return 1;
    }
    void* first = nullptr;
    if (dictionary_getobject(info, key, &first)) {
        dictionary_appendobject_flags(info, key, patcher, KFLAG_REF);
        return 1;
    }
    return first == patcher;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
