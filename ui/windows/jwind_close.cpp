// Saving what a window shows, and closing windows without losing it.
#include "app/quit.h"
#include "packages/project.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "system/diskfile.h"
#include "ui/dialogs/ModalEditorWindow.h"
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
#include <string>

constexpr uint32_t four_characters(const char (&text)[5]) {
    return (uint32_t)text[0] << 24 | (uint32_t)text[1] << 16 | (uint32_t)text[2] << 8 |
           (uint32_t)text[3];
}

// Whether it can be used after an alert or a dialog.
static bool still_shows(const _jwind* x, const object* owner) {
    return jwind_isopen(x) && x->assoc == owner;
}

// --- Saving

static const char* text_of(object* owner, symbol* attribute) {
    const symbol* const text = object_attr_getsym(owner, attribute);
    return text ? text->name : "";
}

static bool is_example(t_pathid folder) {
    const t_pathid examples = path_examplesfolder();
    return examples && (folder == examples || path_inpath(folder, examples));
}

long jwind_saveas(void* window) {
    auto* const x = (_jwind*)window;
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

    constexpr uint32_t device = four_characters("kdev");
    dialog_setkey(type == device ? device : four_characters("msav"));
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE] = "";
    const char* const path = text_of(owner, "filepath"_sym);
    if (*path && !path_frompathname(path, &folder, name)) {
        if (is_example(folder)) {
            saveasdialog_pathset(path_userzubfolder(), 1);
            folder = 0;
        } else {
            saveasdialog_pathset(folder, 1);
        }
    }
    if (!*name) {
        const char* known = text_of(owner, "filename"_sym);
        if (!*known)
            known = text_of(owner, "name"_sym);
        std::string proposed = *known ? known : jwind_getuntitledprefix();
        char suffix[FILE_NAME_SIZE] = "";
        if (*known)
            fileformat_typesuffix(known, suffix, types, (short)count);
        if (!*suffix)
            proposed += extension;
        strncpy_zero(name, proposed.c_str(), sizeof name);
    }
    const short cancelled = saveasdialog_extended(name, &folder, &type, types, (short)count);
    if (types)
        sysmem_freeptr(types);
    if (cancelled || !still_shows(x, owner))
        return -1;
    recent_add(name, folder, type, 0);
    const long result = (long)object_method(owner, "saveto"_sym, name, (long)folder, 0L);
    recent_save();
    return result;
}

// Documents of a project that stand in no folder by their path lie in the project's own.
static bool find_in_project(const char* path, t_pathid* folder, char* name) {
    void* const project = event_getproject(nullptr);
    if (!project || object_attr_getlong(project, "readonly"_sym))
        return false;
    const auto inside = (t_pathid)object_attr_getlong(project, "pluginvol"_sym);
    strncpy_zero(name, path, FILE_NAME_SIZE);
    return inside && !path_resolvefile(name, inside, folder);
}

// False when somebody else has written the file since, and the user wants to keep that.
static bool may_replace(_jwind* x, const char* name) {
    object* const owner = x->assoc;
    auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym);
    if (patcher ? !jpatcher_filediffers(patcher)
                : object_classname(owner) != "jed"_sym || !jed_filediffers((jed*)owner))
        return true;
    char question[2048];
    snprintf(question, sizeof question, format_tr("%s was changed by another program. Replace it?"),
             name);
    return wind_advise_explain(
               x, question,
               str_tr("What the other program wrote is lost then. \"Save As\" keeps both."),
               str_tr("Replace"), str_tr("Cancel"), nullptr) == ADVISE_FIRST &&
           still_shows(x, owner);
}

static bool wants_other_place(_jwind* x, const char* name, long code) {
    char message[2048];
    snprintf(message, sizeof message, format_tr("%s can't be saved%s."), name,
             str_tr(disk_reason(code)));
    return wind_advise_explain(x, message, str_tr("Make room and try again, or take another place."),
                               str_tr("Save As..."), str_tr("Cancel"), nullptr) == ADVISE_FIRST;
}

long jwind_save(void* window) {
    auto* const x = (_jwind*)window;
    object* const owner = x->assoc;
    if (!owner)
        return -1;
    if (const method raw = zgetfn(owner, "rawsave"_sym)) {
        long handled = 0;
        const long result = (long)raw(owner, &handled);
        if (handled)
            return result;
    }
    const char* path = text_of(owner, "filepath"_sym);
    bool copy = false;
    if (!*path) {
        path = text_of(owner, "savefilepath"_sym);
        copy = *path != 0;
    }
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE] = "";
    if (!*path || (path_frompathname(path, &folder, name) && !find_in_project(path, &folder, name)))
        return jwind_saveas(x);
    if (is_example(folder)) {
        object_warn(nullptr, "Please save Examples to a new location");
        return jwind_saveas(x);
    }
    if (*name && !copy && !may_replace(x, name))
        return -1;
    const long failed =
        *name ? (long)object_method(owner, "saveto"_sym, name, (long)folder, (long)copy) : 0;
    if (*name && !failed)
        return 0;
    if (!jwind_isopen(x) || (failed && !wants_other_place(x, name, failed)))
        return -1;
    return jwind_isopen(x) ? jwind_saveas(x) : -1;
}

// --- Closing

// An edit that is given up counts as saved, or the next window of the document asks again.
static void discard_changes(object* owner) {
    object_attr_setchar(owner, "dirty"_sym, 0);
    if (auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym)) {
        jpatcher_marksaved(patcher);
        editorlog_saved(patcher); // and don't come back after a crash
    }
}

static void* patcher_of(const _jwind* x) {
    return x->assoc ? object_attr_getobj(x->assoc, "patcher"_sym) : nullptr;
}

// The windows of edited patchers inside this one close first. False when one of them stays.
static bool close_inner_windows(_jwind* x) {
    void* const patcher = patcher_of(x);
    return !patcher || !find_window([=](_jwind* other) {
        if (other == x || !other->assoc || !object_attr_getchar(other->assoc, "dirty"_sym))
            return false;
        for (void* around = patcher_of(other); around; around = jpatcher_get_parentpatcher(around))
            if (around == patcher)
                return jwind_close(other) == -1;
        return false;
    });
}

// The text in the editors of objects that go with the window's patcher: the objects take it, so
// that it is asked about and saved. False when one of them stays, as its text makes no sense.
static bool close_editors(_jwind* x) {
    auto* const patcher = (_jpatcher*)patcher_of(x);
    if (!patcher || patcher->box || !patcher->views || patcher->views->count != 1)
        return true;
    return !find_window([=](_jwind* other) {
        void* around = nullptr;
        if (other == x || !other->assoc || object_classname(other->assoc) != "jed"_sym ||
            !((jed*)other->assoc)->owner || !((jed*)other->assoc)->scratch ||
            object_obex_lookup(((jed*)other->assoc)->owner, "#P"_sym, &around))
            return false;
        while (around && around != patcher)
            around = jpatcher_get_parentpatcher(around);
        return around && jwind_close(other) == -1;
    });
}

namespace {

enum class Verdict {
    stay,
    close,
    close_alone, // without asking for the patchers inside, or it is gone already
};

} // namespace

static Verdict ask_about_edits(_jwind* x, object* owner) {
    const char* name = "";
    for (symbol* const attribute : {"filename"_sym, "name"_sym, "title"_sym})
        if (*(name = text_of(owner, attribute)))
            break;
    char shortname[1024], prompt[4096];
    strncpy_zero(shortname, name, sizeof shortname);
    snprintf(prompt, sizeof prompt, format_tr("Save changes to %s before closing?"), shortname);
    jwind_bringtofront(x);
    if (!still_shows(x, owner))
        return Verdict::close_alone;
    if (const method okclose = zgetfn(owner, "okclose"_sym)) {
        short answer = 0;
        okclose(owner, prompt, &answer);
        if (!still_shows(x, owner))
            return Verdict::close_alone;
        if (answer == 4)
            return Verdict::stay;
        if (answer == 2)
            discard_changes(owner);
        if (answer == 2 || answer == 3)
            return Verdict::close_alone;
    }
    const long answer = wind_advise(x, "%s", prompt);
    if (!still_shows(x, owner))
        return Verdict::close_alone;
    if (answer == ADVISE_THIRD)
        discard_changes(owner);
    else if (answer != ADVISE_FIRST || jwind_save(x))
        return Verdict::stay;
    return still_shows(x, owner) ? Verdict::close : Verdict::close_alone;
}

static long ask_and_close(_jwind* x) {
    object* const owner = x->assoc;
    if (!owner) {
        x->component->makeInvisible();
        return 0;
    }
    const bool override = object_method(owner, "refcountoverride"_sym) != nullptr;
    if (x->component->isCurrentlyBlockedByAnotherModalComponent()) {
        if (juce::Component* const modal = juce::Component::getCurrentlyModalComponent();
            modal && !dynamic_cast<ModalEditorWindow*>(modal))
            modal->inputAttemptWhenModal();
        return -1;
    }
    if (!override && x->refcount > 0) {
        if (const method hide = zgetfn(owner, "hidewindow"_sym))
            hide(owner);
        else
            x->component->makeInvisible();
        return 0;
    }
    if (object_method(owner, "forbidclose"_sym) || !close_editors(x))
        return -1;
    if (!still_shows(x, owner))
        return 0;
    const Verdict verdict =
        object_attr_getchar(owner, "dirty"_sym) ? ask_about_edits(x, owner) : Verdict::close;
    if (verdict == Verdict::stay || (verdict == Verdict::close && !close_inner_windows(x)))
        return -1;
    // Unless someone else closed it while a question stood. This frees the window object.
    if (still_shows(x, owner))
        object_method(owner, "close"_sym);
    return 0;
}

long jwind_close(void* window) {
    const long result = ask_and_close((_jwind*)window);
    g_wind_nosave = g_wind_nocancel = 0;
    return result;
}

long jwind_closeall(void*) {
    for (const bool all : {false, true})
        if (find_window([=](_jwind* x) {
                return (all || x->component->getHasCloseButton()) && jwind_close(x) != 0;
            }))
            return -1;
    return 0;
}
