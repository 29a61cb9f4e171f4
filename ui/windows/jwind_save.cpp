// Save and Save As of a window: where its document goes, and whether it may replace what another
// program wrote meanwhile.
#include "files/paths/pathname.h"
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "files/userfolders/originals.h"
#include "packages/project.h"
#include "patcher/fields.h"
#include "patcher/saving/filewatching.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/shareddata.h"
#include "patcher/views/helpandlessons.h"
#include "system/diskfile.h"
#include "ui/editors/jed_record.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstdio>
#include <cstring>
#include <string>

// The user's copy of the examples is made anew with each version, too.
static bool is_original(t_pathid folder, const char* name) {
    const t_pathid examples = path_examplesfolder();
    // Without a folder nothing counts as an original, so a document that was never saved passes.
    // The examples folder itself may be missing, and then only path_isoriginal decides.
    return folder && ((examples && path_inpath(folder, examples)) || path_isoriginal(folder, name));
}

static bool wants_other_place(_jwind* x, const char* name, long code) {
    char message[2048];
    // The code chooses both texts: the reason inside the message and the advice below it. Codes
    // other than a bad name or a full disk get the general advice.
    snprintf(message, sizeof message, format_tr("%s can't be saved%s."), name,
             str_tr(disk_reason(code)));
    const char* const help = code == DISK_BAD_NAME ? str_tr("Take a shorter one.")
                             : code == DISK_FULL
                                 ? str_tr("Make room and try again, or take another place.")
                                 : str_tr("Take another place.");
    return wind_advise_explain(x, message, help, str_tr("Save As..."), str_tr("Cancel"), nullptr) ==
           ADVISE_FIRST;
}

// What a window shows or belongs to: several may show one patcher.
static void* document_of(object* owner) {
    void* const patcher = object_attr_getobj(owner, "patcher"_sym);
    return patcher ? (void*)jpatcher_get_toppatcher(patcher) : owner;
}

// Another document has the same file, and may hold work of its own.
static bool is_openelsewhere(object* owner, const char* path) {
    void* const own = document_of(owner);
    // An empty path matches nothing, or all documents that were never saved would seem to share
    // one file. Windows of the same top patcher don't count either, as they show the same
    // document.
    return *path && find_window([=](const _jwind* each) {
                        return each->assoc && document_of(each->assoc) != own &&
                               !strcmp(jwind_textof(each->assoc, "filepath"_sym), path);
                    }) != nullptr;
}

// Return keeps the file, as Escape does.
[[gnu::format(printf, 2, 0)]] static bool
wants_replacing(_jwind* x, const char* question, const char* name, const char* explanation) {
    // Taken before the alert, as the window may close or change its owner while the question
    // stands. A yes counts only if both are still the same afterwards.
    object* const owner = x->assoc;
    char text[2048];
    snprintf(text, sizeof text, question, name);
    return wind_advise_explain(x, text, explanation, str_tr("Cancel"), str_tr("Replace"),
                               nullptr) == ADVISE_SECOND &&
           jwind_shows(x, owner);
}

// False when the user wants to think about it.
static bool decides_data(_jwind* x) {
    object* const owner = x->assoc;
    // Each round settles what shareddata_undecided names, until it names nothing. Cancelling stops
    // the save, but what was decided in earlier rounds stays decided.
    for (;;) {
        auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym);
        const std::string data = patcher ? shareddata_undecided(patcher) : std::string();
        if (data.empty())
            return true;
        char text[2048];
        snprintf(text, sizeof text, format_tr("Replace the data of %s in this file?"),
                 data.c_str());
        const long answer = wind_advise_explain(
            x, text,
            str_tr("It has its own. Those that are open came from another file, and were changed "
                   "here while the patcher played."),
            str_tr("Keep Own"), str_tr("Cancel"), str_tr("Replace"));
        // The first button keeps the file's own data and the third replaces it, so the second, and
        // whatever else comes back, means cancel.
        if ((answer != ADVISE_FIRST && answer != ADVISE_THIRD) || !jwind_shows(x, owner))
            return false;
        shareddata_decide(patcher, answer == ADVISE_FIRST);
    }
}

// The folder of a document whose file was deleted or renamed.
static t_pathid last_place(object* owner) {
    void* const patcher = object_attr_getobj(owner, "patcher"_sym);
    return patcher ? folder_ofpathname(jpatcher_getpathname(patcher)->name) : (t_pathid)0;
}

// Proposes what was typed before, if anything, there or where the document lies; else the latter's
// name.
static long save_as(_jwind* x, const char* typed, t_pathid there) {
    object* const owner = x->assoc;
    if (!owner)
        return -1;
    uint32_t type = 0;
    uint32_t* types = nullptr;
    long count = 0;
    char extension[FILE_NAME_SIZE] = "";
    object_method(owner, "getdeftype"_sym, &type);
    object_method(owner, "gettypelist"_sym, &count, &types);
    object_method(owner, "getdefext"_sym, extension);

    constexpr uint32_t device = filetype("kdev");
    // Devices remember their last dialog folder under a key of their own, and all other types
    // share one.
    const uint32_t key = type == device ? device : filetype("msav");
    dialog_setkey(key);
    t_pathid lastfolder = 0, folder = 0;
    // Read before the dialog can change it, so that it can be put back when saving fails.
    fileutils_getdialogpath(key, &lastfolder);
    char name[FILE_NAME_SIZE] = "";
    const char* const path = jwind_textof(owner, "filepath"_sym);
    // path_frompathname gives something other than zero when it fails. The folder then comes from
    // the patcher's own path name, and is zero for owners without a patcher.
    if (!*path || path_frompathname(path, &folder, name))
        folder = last_place(owner);
    const bool original = is_original(folder, name);
    if (original)
        folder = 0;
    // The first that applies wins: the folder chosen in the round before, the document's folder if
    // the preference asks for that, or the user's folder for an original, whose own folder was set
    // to zero above.
    if (there)
        saveasdialog_pathset(there, 1);
    else if (folder && g_zub_setdlgtofilepath)
        saveasdialog_pathset(folder, 1);
    else if (original) // else where one was saved last
        saveasdialog_pathset(path_userzubfolder(), 1);
    // What was typed wins over the name from the path. Only when both are empty is one put
    // together from the file name, the lesson's title, the owner's name or the untitled prefix, in
    // that order.
    if (*typed) {
        strncpy_zero(name, typed, sizeof name);
    } else if (!*name) {
        auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym);
        const symbol* const lesson = patcher ? peek_record<patcherlesson>(patcher).title : nullptr;
        const char* known = jwind_textof(owner, "filename"_sym);
        if (!*known)
            known = lesson ? lesson->name : jwind_textof(owner, "name"_sym);
        std::string proposed = *known ? known : jwind_getuntitledprefix();
        char suffix[FILE_NAME_SIZE] = "";
        if (*known)
            fileformat_typesuffix(known, suffix, types, (short)count);
        // The untitled prefix isn't searched for a suffix, so it gets the default extension, as
        // does a known name in which none was found.
        if (!*suffix)
            proposed += extension;
        strncpy_zero(name, proposed.c_str(), sizeof name);
    }
    const short cancelled = saveasdialog_extended(name, &folder, &type, types, (short)count);
    // The owner handed over this list, and it is freed here, before the first return that can
    // follow.
    if (types)
        sysmem_freeptr(types);
    if (cancelled || !jwind_shows(x, owner))
        return -1;
    char chosen[PATH_NAME_SIZE] = "";
    path_topathname(folder, name, chosen);
    // Refusing to replace counts as a cancelled save: nothing is written, and the dialog comes
    // back with the same name and folder, as long as the window is still there.
    const bool keeps =
        is_openelsewhere(owner, chosen) &&
        !wants_replacing(x, format_tr("%s is open in another window. Replace the file?"), name,
                         str_tr("That window keeps what it shows, and asks before it is saved."));
    // Asked only when the file is going to be written. Cancelling here ends Save As altogether,
    // whereas a refused replacement goes back to the dialog.
    if (!keeps && !decides_data(x))
        return -1;
    const long failed =
        keeps ? save_cancelled : (long)object_method(owner, "saveto"_sym, name, (long)folder, 0L);
    if (!failed) {
        recent_add(name, folder, type, 0);
        recent_save();
        return 0;
    }
    fileutils_savedialogpath(key, lastfolder, !lastfolder); // not where it was refused
    if (!jwind_shows(x, owner))
        return failed;
    // The name lives in this call's buffer, which outlasts the inner call.
    if (failed == save_cancelled) // by a question about this file: one goes on with the name
        return save_as(x, name, folder);
    // The typed name is kept but the folder isn't: zero lets the next dialog start where a first
    // one would, not in the folder that has just refused the file.
    return wants_other_place(x, name, failed) && jwind_shows(x, owner) ? save_as(x, name, 0)
                                                                       : failed;
}

long jwind_saveas(void* window) {
    return save_as((_jwind*)window, "", 0);
}

// Whoever wanted to save a file where it was hears why somebody asks.
static long save_lost(_jwind* x, const char* path) {
    const auto* const patcher = (_jpatcher*)object_attr_getobj(x->assoc, "patcher"_sym);
    const char* const slash = strrchr(path, '/');
    char prompt[2048];
    snprintf(prompt, sizeof prompt, format_tr("%s isn't there any more. Save it as:"),
             slash ? slash + 1 : path);
    // An empty path means the document never had a file, so there is nothing to explain.
    if (*path && (!patcher || jpatcher_folder(patcher) < 0)) // else it lies in a collective
        saveas_promptset(prompt);
    const long result = jwind_saveas(x);
    // Cleared whatever the outcome, or the next Save As would show this explanation too.
    saveas_promptset(nullptr);
    return result;
}

// Documents of a project that stand in no folder by their path lie in the project's own.
static bool find_in_project(const char* path, t_pathid* folder, char* name) {
    void* const project = event_getproject(nullptr);
    if (!project || object_attr_getlong(project, "readonly"_sym))
        return false;
    const auto inside = (t_pathid)object_attr_getlong(project, "pluginvol"_sym);
    strncpy_zero(name, path, FILE_NAME_SIZE);
    // The whole path is looked up from inside the project's folder, and zero means it was found.
    // After a failure the name may still hold that path, so it is of use only when this returns
    // true.
    return inside && !path_resolvefile(name, inside, folder);
}

// False when somebody else has written the file since, and the user wants to keep that.
static bool may_replace(_jwind* x, const char* name) {
    object* const owner = x->assoc;
    auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym);
    // Patchers and text editors can tell whether their file has changed; any other owner is never
    // asked about.
    if (patcher ? !jpatcher_filediffers(patcher)
                : object_classname(owner) != "jed"_sym || !jed_filediffers((jed*)owner))
        return true;
    // Tested before the crash and the other program, as the last question is only right once the
    // program's own windows are ruled out.
    if ((patcher && jpatcher_fileiswrittenhere(patcher)) ||
        is_openelsewhere(owner, jwind_textof(owner, "filepath"_sym)))
        return wants_replacing(
            x, format_tr("%s was saved by another window. Replace it?"), name,
            str_tr("What was saved there is lost then. \"Save As\" keeps both."));
    void* restored = nullptr; // after a crash nobody knows who it was
    if (patcher && !object_obex_lookup(patcher, "##wasrestored##"_sym, &restored))
        return wants_replacing(x, format_tr("%s has changed since these edits. Replace it?"), name,
                               str_tr("What it holds now is lost then. \"Save As\" keeps both."));
    return wants_replacing(
        x, format_tr("%s was changed by another program. Replace it?"), name,
        str_tr("What the other program wrote is lost then. \"Save As\" keeps both."));
}

// That of the patcher whose file has what the window shows, when that is a part, which alone would
// go into the file. Else the same.
static _jwind* window_of_whole(_jwind* x) {
    auto* const patcher =
        x->assoc ? (_jpatcher*)object_attr_getobj(x->assoc, "patcher"_sym) : nullptr;
    _jpatcher* const owner = patcher ? owner_of_file(patcher) : nullptr;
    // Without an owner both patchers are null and thus equal, so this returns before x->assoc is
    // read. A part with a file path of its own is also left alone, as it can be saved by itself.
    if (owner == patcher || *jwind_textof(x->assoc, "filepath"_sym))
        return x;
    auto* const whole = (_jwind*)find_window([=](const _jwind* each) {
        return each->assoc && object_attr_getobj(each->assoc, "patcher"_sym) == owner;
    });
    // The whole may have no window open; the part's window then has to stand in for it.
    return whole ? whole : x;
}

// Tries the quiet way first and ends in Save As when there is no usable path, the file is an
// original, or the user wants another place after a failure. Zero means saved; when closing asked
// for the save, anything else keeps the window open.
long jwind_save(void* window) {
    auto* const x = (_jwind*)window;
    object* const owner = x->assoc;
    if (!owner)
        return -1;
    if (_jwind* const whole = window_of_whole(x);
        whole != x && !*jwind_textof(owner, "savefilepath"_sym)) // never saved
        return jwind_saveas(whole);
    if (const method raw = zgetfn(owner, "rawsave"_sym)) {
        long handled = 0;
        const long result = (long)raw(owner, &handled);
        // The result counts only if the owner says it has handled the save. Otherwise saving goes
        // on as usual.
        if (handled)
            return result;
    }
    const char* path = jwind_textof(owner, "filepath"_sym);
    bool copy = false;
    if (!*path) {
        path = jwind_textof(owner, "savefilepath"_sym);
        // Without a file path the save path is used, and saveto is told so through this flag.
        copy = *path != 0;
    }
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE] = "";
    // The project is searched only when the path itself leads to no folder, and on success it
    // fills in the folder and name used below.
    if (!*path || (path_frompathname(path, &folder, name) && !find_in_project(path, &folder, name)))
        return save_lost(window_of_whole(x), path);
    if (is_original(folder, name)) {
        object_warn(nullptr, "Please save Examples to a new location");
        return jwind_saveas(window_of_whole(x));
    }
    // Comes before the question about data, so that nothing is decided there for a file that the
    // user then keeps.
    if (*name && !may_replace(x, name))
        return -1;
    if (*name && !decides_data(x))
        return -1;
    // A path without a file name writes nothing and leaves zero here. The test below therefore
    // asks for a name as well, and such a document goes on to Save As.
    const long failed =
        *name ? (long)object_method(owner, "saveto"_sym, name, (long)folder, (long)copy) : 0;
    if (*name && !failed)
        return 0;
    if (failed == save_cancelled)
        return -1;
    // The window may have closed during saveto or the alert, so it is looked up before the
    // question and again before Save As.
    if (!jwind_isopen(x) || (failed && !wants_other_place(x, name, failed)))
        return -1;
    return jwind_isopen(x) ? jwind_saveas(window_of_whole(x)) : -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
