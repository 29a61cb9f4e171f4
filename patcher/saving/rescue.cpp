/*
 * Puts copies of unsaved patchers and edited texts into the "Recovered Edits" folder, and posts
 * later that such copies lie there. rescue_edits goes through the open patchers and then the
 * windows of the jwind class; what has unsaved edits becomes a text handle that keep writes under
 * a free, dated name. The handle stays with the function that made it, which frees it after keep
 * returns. rescue_tell shares nothing with that pass but the folder, whose files it counts.
 */
#include "patcher/saving/rescue.h"

#include "app/settings/preferences.h"
#include "files/paths/replacetext.h"
#include "files/types/filetags.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>

// Zero means that there is no folder. The subfolder is asked for only after the settings folder
// was found, and a nonzero result of either call ends in zero.
static t_pathid rescue_folder(long create) {
    t_pathid settings = 0, folder = 0;
    return preferences_path(nullptr, create, &settings) ||
                   preferences_subpath("Recovered Edits", settings, create, &folder)
               ? (t_pathid)0
               : folder;
}

// The name, the time, and what keeps the copy from replacing another.
static std::string name_of_copy(std::string name, t_pathid folder, const std::string& suffix) {
    // At most 150 bytes of the name are taken, cut where a character ends, which leaves room for
    // the date, a counter and the suffix.
    name.resize(whole_characters(name.c_str(), std::min<long>((long)name.size(), 150)));
    // A title may hold characters that separate folders in a path; left in, they would point the
    // copy to another place.
    for (char& c : name)
        if (c == '/' || c == ':' || c == '\\')
            c = '-';
    datetime now;
    systime_datetime(&now);
    char date[64];
    // Dots stand between the numbers of the time because a colon is one of the characters replaced
    // above: 9:05:02 becomes 09.05.02.
    snprintf(date, sizeof date, " %d-%.2d-%.2d %.2d.%.2d.%.2d", now.year, now.month, now.day,
             now.hour, now.minute, now.second);
    std::string whole = name + date + suffix;
    // Two patchers of one name that are kept within the same second would collide; the second one
    // gets " (2)" before the suffix, the next " (3)".
    for (int i = 2; path_exists(folder, whole.c_str()); ++i)
        whole = name + date + " (" + std::to_string(i) + ")" + suffix;
    return whole;
}

static bool keep(sysmem_handle text, const char* name, uint32_t type, const std::string& suffix) {
    const t_pathid folder = rescue_folder(1);
    const std::string copy = name_of_copy(*name ? name : "Untitled", folder, suffix);
    bool created = false;
    // An empty text counts as a failure, so no empty file is written for a patcher whose content
    // could not be made. The name is made beforehand because both messages show it.
    const bool kept = folder && text && sysmem_handlesize(text) > 0 &&
                      !replace_textfile(copy.c_str(), folder, type, text, TEXT_LF, &created);
    cpost(kept ? "Zub: unsaved edits are kept in %s\n" : "Zub: unable to keep the edits of %s\n",
          copy.c_str());
    return kept;
}

static bool keep_patcher(_jpatcher* x) {
    const uint32_t type = jpatcher_filetype(x);
    symbol* suffix = nullptr;
    fileformat_typetofirstsuffix(type, &suffix);
    // The result of the message isn't looked at: a handle that is still empty after it makes keep
    // report the failure.
    const sysmem_handle text = sysmem_newhandle(0);
    if (text)
        object_method(x, "savetohandle"_sym, text);
    // A patcher without a name goes by its title.
    const bool kept = keep(text, (x->name && *x->name->name ? x->name : x->title)->name, type,
                           suffix ? suffix->name : ".zubpat");
    if (text)
        sysmem_freehandle(text);
    return kept;
}

// A file or an object's text that is being edited in a window.
static long keep_text(void*, long* count, void* window) {
    // Windows are passed over whose associated object isn't a jed editor, has no unsaved edits or
    // is marked as scratch.
    void* const editor = object_attr_getobj(window, "assoc"_sym);
    if (!editor || object_classname(editor) != "jed"_sym ||
        !object_attr_getchar(editor, "dirty"_sym) || object_attr_getchar(editor, "scratch"_sym))
        return 0;
    char* content = nullptr;
    object_method(editor, "gettext"_sym, &content);
    const size_t size = content ? strlen(content) : 0;
    const sysmem_handle text = sysmem_newhandle(size);
    if (text && content)
        memcpy(*text, content, size);
    std::string name;
    // The file name comes first in the list, so the title counts only where that is missing or
    // empty.
    for (symbol* const attribute : {"filename"_sym, "title"_sym})
        if (const symbol* const value = object_attr_getsym(editor, attribute);
            value && name.empty())
            name = value->name;
    *count += keep(text, name.c_str(), filetype("TEXT"), ".txt");
    if (text)
        sysmem_freehandle(text);
    // The buffer from gettext is released here; keep has worked on the copy in the handle.
    sysmem_freeptr(content);
    return 0;
}

long rescue_edits() {
    main_thread_only();
    static bool done;
    long count = 0;
    // With recovery disabled the flag isn't touched. Otherwise it is set before the work starts,
    // so a second call, even one made during the first, returns 0.
    if (g_zubapp_disablecrashrecovery || std::exchange(done, true))
        return 0;
    jpatcher_each([&count](_jpatcher* x) {
        // A patcher in a box without a path is stored in the file around it, so its edits are kept
        // with that one. One with a path is kept by itself.
        const bool has_file = x->path || (!x->box && !x->owner);
        if (has_file && jpatcher_getdirty(x))
            count += keep_patcher(x);
    });
    zubclass* const windows = class_getifloaded("nobox"_sym, "jwind"_sym);
    const method iterate = windows ? class_method(windows, "iterate"_sym) : nullptr;
    // Without the class, or with method_false in place of a real method, the texts are left out
    // and the count of patchers stands.
    if (iterate && iterate != (method)method_false)
        iterate(nullptr, (void*)keep_text, &count);
    return count;
}

void rescue_tell() {
    main_thread_only();
    // Passing 0 asks for the folder without creating it, so a user who has lost nothing doesn't
    // get an empty one.
    const t_pathid folder = rescue_folder(0);
    folderstate* const state = folder ? path_openfolder(folder) : nullptr;
    if (!state)
        return;
    long count = 0;
    uint32_t type = 0;
    char name[FILE_NAME_SIZE], place[PATH_NAME_SIZE];
    while (path_foldernextfile(state, &type, name, 0))
        ++count;
    path_closefolder(state);
    // The condition itself fills place, so the path is worked out only when there is something to
    // tell, and the post is left out if that fails.
    if (count && !path_toabsolutesystempath(folder, "", place))
        post("Unsaved edits were kept when the program ended (%ld %s). Save them elsewhere or "
             "delete them: %s",
             count, count == 1 ? "file" : "files", place);
}
