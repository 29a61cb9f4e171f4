// What a patcher offers to do with what is dragged over it, and the messages of a drag.

#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/patcher.h"
#include "patcher/saving/snippets.h"
#include "patcher/walkedpatcher.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {
// One row of the table. Roles in parentheses are not roles of a drag but names for cases that the
// code tests in its own way; has_role isn't enough for them.
struct offer {
    const char* roles; // of what is dragged, with blanks between them
    const char* action;
    const char* label;
    const char* word = nullptr; // for the action
};
} // namespace

// The first row whose role fits decides: it and the rows below with the same roles are offered.
static const offer s_offers[] = {
    {"attribute", "drag_attr_attrui", "Create an attrui object with this attribute"},
    {"attribute", "drag_attr_dollarargs", "Create a message box with this attribute"},
    {"attribute", "drag_attr_values", "Create a message box with this attribute's current values"},
    {"(documented attribute)", "drag_attr_attrui", "Create an attrui object with this attribute"},
    {"(documented attribute)", "drag_attr_noargs", "Create a message box with this attribute name"},
    {"message", "drag_message", "Create a message box with this message name"},
    {"patcher helpfile", "drag_patcher_abstraction", "Create an instance of %s as an abstraction"},
    {"patcher helpfile", "drag_patcher_subpatcher", "Create a subpatcher with the contents of %s"},
    {"patcher helpfile", "drag_patcher_insert", "Insert the contents of %s into the patcher"},
    {"patcher helpfile", "drag_patcher_bpatcher", "Create a bpatcher with the contents of %s"},
    {"patcher helpfile", "drag_patcher_open", "Open %s in a new window"},
    {"patcherdictionary", "drag_patcher_dictionary", "Insert the contents into the patcher"},
    {"object", "drag_object_new", "Create a new instance of %s"},
    {"prototype", "drag_prototype", "Create a new instance of the %s prototype"},
    {"clipping", "drag_clipping_patcher", "Insert the contents of %s into the patcher"},
    {"snippetfile", "drag_snippet", "Insert the contents of %s into the patcher"},
    {"imagefile vectorimagefile", "drag_image_fpic", "Create an fpic object that loads %s"},
    {"imagefile vectorimagefile", "drag_image_embedded", "Create an embedded image from %s"},
    {"imagefile vectorimagefile", "drag_file_message", "Create a message box with 'read %s'",
     "read"},
    {"audiofile", "drag_audiofile_sound", "Create a playlist~ object with %s"},
    {"audiofile", "drag_audiofile_sfplay", "Create an sfplay~ object with %s"},
    {"audiofile", "drag_audiofile_buffer", "Create a buffer~ object with %s"},
    {"audiofile", "drag_file_message", "Create a message box with 'open %s'", "open"},
    {"pfft_patcher", "drag_patcher_pfft", "Create a pfft~ object with %s"},
    {"poly_patcher", "drag_patcher_poly", "Create a poly~ object with %s"},
    {"audioplugin", "drag_audioplugin_vst", "Create a vst~ object with %s"},
    {"audioplugin", "drag_file_message", "Create a message box with 'plug %s'", "plug"},
    {"moviefile", "drag_movie_playlist", "Create a vbl.playlist object with %s"},
    {"moviefile", "drag_movie_qtmovie", "Create an vbl.movie object that loads %s"},
    {"moviefile", "drag_movie_imovie", "Create an imovie object with %s"},
    {"moviefile", "drag_file_message", "Create a message box with 'read %s'", "read"},
    {"javascript", "drag_javascript_jsui", "Create a jsui object that loads %s"},
    {"javascript", "drag_javascript_js", "Create a js object that loads %s"},
    {"textfile", "drag_text_text", "Create a text object that loads %s"},
    {"textfile", "drag_file_message", "Create a message box with 'read %s'", "read"},
    {"shader", "drag_shader_slab", "Create a vbl.gl.slab object that loads %s"},
    {"shader", "drag_shader_shader", "Create a vbl.gl.shader object that loads %s"},
    {"pass", "drag_pass", "Create a vbl.gl.pass object that loads %s"},
    {"model", "drag_model", "Create a vbl.gl.model object that loads %s"},
    {"material", "drag_material", "Create a vbl.gl.material object that loads %s"},
    {"fexodsp", "drag_fexodsp", "Create a fexo~ object with %s"},
    {"fexojit", "drag_fexojit", "Create a vbl.fexo object with %s"},
    {"zubforrondo", "drag_zubforrondo", "Create an kdev~ object with %s"},
    {"webpage", "drag_webpage_rudi", "Create a web browser object that loads %s"},
    {"(dictionary)", "drag_dict_playlist", "Create a playlist object with %s"},
    {"package", "drag_patcher_open", "Install %s"},
    {"project collective", "drag_patcher_open", "Open %s in a new window"},
    {"folder", "drag_folder_umenu", "Create a umenu object populated with the contents of %s"},
    {"folder", "drag_folder_folder", "Create a folder object that loads %s"},
    {"(kinds)", "drag_eachkind", "Create an object for each of these files"},
    {"file", "drag_file_message", "Create a message box with 'read %s'", "read"},
    {"color", "drag_color_bg", "Set the background color"},
    {"color", "drag_color_editingbg", "Set the editing background color"},
    {"url", "drag_url", "Do something with this URL"},
    {"module", "drag_module", "Insert the contents of %s in module mode"},
    {"patchermodule", "drag_patchermodule", "Create a bpatcher with %s in module mode"},
};

// True if any one of the roles matches. For "patcher helpfile" it tries patcher first, then steps
// over the blank to helpfile. An empty list matches nothing.
static bool has_role(_jdrag* drag, const char* roles) {
    while (*roles) {
        const size_t length = strcspn(roles, " ");
        if (jdrag_matchdragrole(drag, gensym(std::string(roles, length).c_str()), 0))
            return true;
        roles += length + strspn(roles + length, " ");
    }
    return false;
}

// A name with a mark in front of it, as the patcher shows it.
static bool names_dictionary(_jdrag* drag) {
    const char* const name = jdrag_getitemstring(drag, 0, 0, 0);
    // The name is tested for being empty first, because name + 1 would then point behind its end.
    // The class is checked as well, since something else might be registered under that name.
    void* const found = *name ? object_findregistered("dictionary"_sym, gensym(name + 1)) : nullptr;
    return found && object_classname(found) == "dictionary"_sym;
}

// Gives the empty symbol for a source that is gone, so such items count as one kind among
// themselves.
static symbol* role_of(const dragitem& item) {
    return item.object ? object_attr_getsym(item.object, "dragrole"_sym) : ps_;
}

// Also of a kind that no object takes. It comes from another program, or out of one of our lists.
static bool is_file(_jdrag* drag) {
    void* const first = jdrag_getobject(drag, 0);
    // Either the drag's own class says that it is a file, or there is a file icon for its role.
    // The test of `first` comes before the list's front is read.
    return first && (object_classname(first) == "filedrag"_sym ||
                     filekind_geticonfileforname(role_of(drag->items->front())));
}

static bool has_severalkinds(const _jdrag* drag) {
    const auto& items = *drag->items;
    // Comparing with the first item is enough: if all equal it, all are equal. With no items the
    // comparison doesn't run and the result is false.
    return std::any_of(items.begin(), items.end(), [&](const dragitem& each) {
        return role_of(each) != role_of(items.front());
    });
}

// Decides whether a row's roles apply to the drag, without asking whether its class exists; that
// is can_make's part.
static bool fits(_jpatcher* x, _jdrag* drag, const offer& o) {
    const bool attribute = has_role(drag, "attribute");
    void* const first = jdrag_getobject(drag, 0);
    if (!strcmp(o.roles, "(dictionary)"))
        return names_dictionary(drag);
    // These rows stand below the plain attribute rows in the table, so they are reached by an
    // attribute whose object has no getformat method and can't fill in a message's arguments.
    if (!strcmp(o.roles, "(documented attribute)"))
        return attribute;
    if (!strcmp(o.roles, "attribute"))
        return attribute && first && zgetfn(first, "getformat"_sym);
    // For snippets and web addresses the role alone doesn't settle it; the patcher's own check has
    // to agree. The comparisons come first, so those checks run just for their own rows.
    return has_role(drag, o.roles) &&
           (strcmp(o.roles, "snippetfile") != 0 || jpatcher_wantsdrag_snippet(x, drag)) &&
           (strcmp(o.roles, "url") != 0 || jpatcher_wantsdrag_url(x, drag, 0, nullptr));
}

// Whether a class, or a patcher of that name, can be loaded. Looks for each until it is found once.
static bool can_make(_jpatcher* x, const offer& o) {
    // Shared by all patchers. Only successes are kept, so a class that was missing is searched for
    // again at the next drag and can turn up later.
    static std::unordered_set<symbol*> known;
    // In a patcher of code both rows make a fexo object, so that name has to exist in the
    // patcher's own namespace. This comes before the cache, which holds names for ordinary
    // patchers.
    if (!jpatcher_is_box_namespace(x) &&
        (!strcmp(o.roles, "fexodsp") || !strcmp(o.roles, "fexojit")))
        return class_findbyname_casefree(x->classnamespace, "fexo"_sym) != nullptr;
    symbol* const name = drop_classname(gensym(o.action));
    if (!name || known.count(name))
        return true;
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    strncpy_zero(file, name->name, sizeof(file));
    // The disk is searched only when no class of that name is known. A nonzero result means that
    // no patcher file was found either.
    if (!class_findbyname_casefree("box"_sym, name) &&
        locatefile_extended(file, &folder, &type, types, count))
        return false;
    known.insert(name);
    return true;
}

// Adds all rows with exactly these roles, in the order of the table, and returns 1 if there was at
// least one whose class can be made. `roles` is compared as a whole, so it must be spelled as in
// the table: "patcher" alone would not find the rows of "patcher helpfile".
static long jpatcher_dragadd(_jpatcher* x, _jdrag* drag, const char* roles) {
    // That of a dictionary has a mark in front.
    const std::string name =
        jdrag_getitemstring(drag, 0, 0, 0) + (strcmp(roles, "(dictionary)") == 0);
    long offered = 0;
    for (const offer& o : s_offers) {
        if (strcmp(o.roles, roles) != 0 || !can_make(x, o))
            continue;
        offered = 1;
        // During an inquiry the answer is still worked out, but the drag's actions stay untouched.
        if (!x->draginquiry)
            jdrag_add_iterated(drag, x, gensym(o.action),
                               with_names(str_tr(o.label), {name}).c_str(),
                               o.word ? gensym(o.word) : nullptr);
    }
    return offered;
}

// A locked patcher takes what doesn't change it, and modules, which an unlocked one refuses.
static long jpatcher_acceptsdrag_locked(_jpatcher* x, _jdrag* drag) {
    for (const char* roles : {"module", "patchermodule", "package", "project collective"})
        if (has_role(drag, roles))
            return jpatcher_dragadd(x, drag, roles);
    return 0;
}

// Patchers of code for sounds and pictures, whose boxes are other ones.
static long accept_code(_jpatcher* x, _jdrag* drag) {
    // An object decides at once: its class must exist in the namespace of this code, and if it
    // doesn't, nothing else is tried.
    if (has_role(drag, "object"))
        return class_findbyname_casefree(x->classnamespace,
                                         gensym(jdrag_getitemstring(drag, 0, 0, 0)))
                   ? jpatcher_dragadd(x, drag, "object")
                   : 0;
    for (const offer& o : s_offers)
        for (const char* role : {"clipping", "snippetfile", "url"})
            if (!strcmp(o.roles, role) && fits(x, drag, o))
                return jpatcher_dragadd(x, drag, role);
    // The code's namespace picks the one kind of code file that it takes. In any other namespace
    // nothing is left to offer.
    const char* const code = x->classnamespace == "dsp.fexo"_sym   ? "fexodsp"
                             : x->classnamespace == "vbl.fexo"_sym ? "fexojit"
                                                                   : nullptr;
    return code && has_role(drag, code) ? jpatcher_dragadd(x, drag, code) : 0;
}

extern "C" {

// Fills the drag's actions and returns nonzero if there is something to offer. The lock is the
// view's where there is one, as views of a patcher can differ; without a view the patcher's own
// flag is asked.
long jpatcher_acceptsdrag(_jpatcher* x, _jdrag* drag, void* view) {
    if (view ? patcherview_get_locked(view) : x->locked)
        return jpatcher_acceptsdrag_locked(x, drag);
    if (!jpatcher_is_box_namespace(x))
        return accept_code(x, drag);
    for (const offer& o : s_offers)
        if (strcmp(o.roles, "module") != 0 && strcmp(o.roles, "patchermodule") != 0 &&
            fits(x, drag, o)) {
            const long offered = jpatcher_dragadd(x, drag, o.roles);
            // A row may fit while none of its classes can be made. A file then still gets the
            // message box that reads it, and anything else is refused.
            return offered || !is_file(drag) ? offered : jpatcher_dragadd(x, drag, "file");
        }
    if (!is_file(drag))
        return 0;
    // Added before the plain file row, so that making an object for each file stands first in the
    // list.
    if (has_severalkinds(drag))
        jpatcher_dragadd(x, drag, "(kinds)");
    return jpatcher_dragadd(x, drag, "file");
}

// What is offered first for the files of one kind, as if there were no others. Does nothing for
// further ones of a kind.
void* jpatcher_drag_eachkind(_jpatcher* x, _jdrag* drag, long index, void* view) {
    std::vector<dragitem>& items = *drag->items;
    std::vector<dragitem> ofkind;
    if (index >= (long)items.size())
        return nullptr;
    // The copies are marked as not owned, since the full list keeps the ownership while this one
    // stands in for it.
    for (const dragitem& each : items)
        if (role_of(each) == role_of(items[(size_t)index]))
            ofkind.push_back({each.object, false});
    // Only the first item of a kind goes on. With a sound, a picture and another sound, index 0
    // handles both sounds, index 1 the picture, and index 2 returns here.
    if (ofkind.front().object != items[(size_t)index].object)
        return nullptr;
    const std::vector<dragitem> all = std::exchange(items, ofkind);
    // The actions are emptied so that only the new offers are collected, and the old ones are put
    // back right after, before any action runs.
    const std::vector<dropaction> actions = std::exchange(*drag->actions, {});
    jpatcher_acceptsdrag(x, drag, view);
    const std::vector<dropaction> offered = std::exchange(*drag->actions, actions);
    // Moves the drop point so that the objects of different kinds don't cover each other: a kind
    // that starts at index 2 lands 50 right and 50 down.
    const auto offset = (int32_t)index * 25;
    drag->x += offset;
    drag->y += offset;
    // An action may free the patcher or close the view, so both are watched and tested again
    // before each further item. With no view both sides of that comparison are null.
    const ObjectWatch there(x), shown(view);
    const auto is_same = [&] { // an action may start a new drag
        return items.size() == ofkind.size() && items.front().object == ofkind.front().object;
    };
    const method act = offered.empty() ? nullptr : zgetfn(x, offered.front().message);
    for (long i = 0; act && i < (long)ofkind.size() && there.x && shown.x == view && is_same(); ++i)
        act(x, drag, i, view, offered.front().argument);
    // The drag still holds the narrowed list, so the full one returns with its ownership flags,
    // and the shift is taken back.
    if (is_same()) {
        items = all;
        drag->x -= offset;
        drag->y -= offset;
        return nullptr;
    }
    // The drag now holds the items of another one, so the old list can't go back into it. Its
    // owned objects would have no owner left and are freed here, and the position is left alone.
    for (const dragitem& each : all)
        if (each.owned)
            object_free(each.object);
    return nullptr;
}

static long jpatcher_is_displayedinbox(_jpatcher* x) {
    // The box is taken from the patcher's field or, when that is empty, from what is stored with
    // the object under "#B".
    void* box = x->box;
    if (!box)
        object_obex_lookup(x, "#B"_sym, &box);
    return box && jboxview_display_containingview((_jbox*)box);
}

// Whether it would, if it were unlocked.
long jpatcher_couldacceptdrag(_jpatcher* x, _jdrag* drag) {
    if (x->noedit || x->abstraction || !x->locked || jpatcher_is_displayedinbox(x))
        return 0;
    x->locked = 0; // the attribute would unlock the views
    // Asks jpatcher_acceptsdrag as if unlocked. The mark keeps the drag's actions as they are, and
    // the null view makes it read the flag cleared above instead of a view's lock. Both fields
    // must be put back before returning.
    x->draginquiry = 1;
    const long would = jpatcher_acceptsdrag(x, drag, nullptr);
    x->draginquiry = 0;
    x->locked = 1;
    return would;
}

static void set_active(void* view, long active) {
    if (const method show = view ? zgetfn(view, "dragactive"_sym) : nullptr)
        show(view, active);
}

void jpatcher_dragenter(_jpatcher*, _jdrag* drag, void* view) {
    // Relies on the offers having been collected already: the view is highlighted only if the drag
    // has some action.
    set_active(view, !drag->actions->empty());
}

void jpatcher_dragmove(_jpatcher*, _jdrag* drag, void* view, void*, long, long, long* again) {
    // Holding Option over a locked view unlocks it, but only where nothing is offered yet. A drag
    // that the locked patcher does take leaves the lock alone.
    if (!drag->actions->empty() || !view || !patcherview_get_locked(view) ||
        !(jkeyboard_getcurrentmodifiers() & MODIFIER_OPTION))
        return;
    patcherview_set_locked(view, 0);
    set_active(view, 1);
    *again = 1;
}

void jpatcher_dragexit(_jpatcher*, _jdrag*, void* view) {
    set_active(view, 0);
}

// Nobody took it. Where that is only because the patcher is locked, the view says so.
void jpatcher_dragfail(_jpatcher* x, _jdrag* drag, void* view) {
    // A patcher shown inside a box can't be unlocked in place, and jpatcher_couldacceptdrag
    // refuses it. So the question goes to the nearest patcher around it that isn't shown that way,
    // if there is one.
    while (x && jpatcher_is_displayedinbox(x))
        x = (_jpatcher*)jpatcher_getparentpatcher(x);
    const method tell = view ? zgetfn(view, "droprefused"_sym) : nullptr;
    if (tell && x && jpatcher_couldacceptdrag(x, drag))
        tell(view, drag);
}

// What is dropped may free the patcher. Files beside its own come with their names alone, and are
// found by these as long as the context says whose they are.
static bool drop(_jpatcher* x, _jdrag* drag, void* view, double left, double top) {
    const WalkedPatcher walked(x);
    // Marks the patcher as being in a drop for as long as the processing lasts; jpatcher_isindrop
    // reads this entry.
    object_obex_storeflags(x, "###dropitem###"_sym, drag, KFLAG_REF);
    eventcontext_watch(x);
    jdrag_process_drop(drag, x, view, "dropaction"_sym, left, top);
    eventcontext_unwatch();
    // The watch has to end in either case, so it does so before this test. From here on the
    // patcher is touched only if it still exists.
    if (!walked.there())
        return false;
    object_obex_chuck(x, "###dropitem###"_sym);
    return true;
}

// If the patcher went away during the drop, its view is left alone too.
void jpatcher_dragdrop(_jpatcher* x, _jdrag* drag, void* view, void*, long left, long top) {
    if (drop(x, drag, view, (double)left, (double)top))
        set_active(view, 0);
}

void jpatcher_insertdrag(_jpatcher* x, _jdrag* drag, void* view) {
    _rect rect{};
    if (patcherview_get_locked(view))
        return;
    // Offers from an earlier place would otherwise stay in the list beside those made for this
    // patcher.
    jdrag_clearactions(drag);
    jpatcher_acceptsdrag(x, drag, view);
    patcherview_get_rect(view, &rect);
    // Without a mouse position the middle of the view is used: 640 by 480 gives 320 and 240.
    drop(x, drag, view, rect.width / 2, rect.height / 2);
}

// Outside a drop the entry is missing, so the result is 0 and `drag`, if given, is set to null.
// Callers who only want the answer may pass null.
long jpatcher_isindrop(_jpatcher* x, _jdrag** drag) {
    void* dropped = nullptr;
    object_obex_lookup(x, "###dropitem###"_sym, &dropped);
    if (drag)
        *drag = (_jdrag*)dropped;
    return dropped != nullptr;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
