/*
 * Shows one object in a window of its own, and a map from object to inspector makes a second
 * request bring up the window that exists. Making one attaches inspector and object to one
 * another, builds the window, then restores how the object was last left. From then on
 * notifications steer it: a new active tab selects a category, and the end of the object or of the
 * window's patcher frees the inspector. The object is asked by message for titles, fonts and the
 * like, and may leave these unanswered. Toolbar commands run from one table that pairs a name with
 * its action and its test.
 */
#include "ui/inspector/singleinspector.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/inspector/inspectorpatcher.h"
#include "ui/inspector/tools.h"
#include "ui/windows/ownercommands.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <utility>

namespace {

// The class gets the size of this struct and the offsets of several members in
// singleinspector_initclass, so members can move but have to stay plain data.
struct singleinspector {
    object header;
    void* obex;
    // Not owned. It turns null when the object reports its end, so that singleinspector_free
    // doesn't detach from something already going away.
    object* inspectee;
    inspectorpatcher window;
    // Starts as jinspector_allname() and changes in choose_category. performsearch selects it
    // again to filter anew, and keep_state stores it as "tabcategory".
    symbol* category; // the tab
    // Set from outside through the attribute of the same name. While it is 0, can_showattrs keeps
    // "showattrs" disabled.
    int8_t canshowattrs;
};

zubclass* s_class;
std::map<void*, singleinspector*> s_inspectors; // by object
// Written when a view is hidden and read by first_rect, so a position outlasts the inspector that
// had it.
std::map<void*, _rect> s_rects;

} // namespace

// Calls the object's method with pointers to the answers. Without such a method the answers keep
// what the caller put there, so callers set their fallback first. The compiler can't check the
// call: the pointer types have to match what the message expects. True means that a method was
// called, not that it filled in something.
template <class... Answers>
static bool ask(const singleinspector* x, symbol* message, Answers*... answers) {
    const method question = x->inspectee ? zgetfn(x->inspectee, message) : nullptr;
    if (question)
        question(x->inspectee, answers...);
    return question != nullptr;
}

// Null both when the object has no such method and when the method leaves the name alone, so one
// test in the caller covers the two.
static symbol* ask_name(const singleinspector* x, symbol* message) {
    symbol* name = nullptr;
    ask(x, message, &name);
    return name;
}

static attreditor* selected_row(const singleinspector* x) {
    return x->window.inspector ? jinspector_getselected(x->window.inspector) : nullptr;
}

// Gives ps_ rather than null without a selected row, so callers can put the result in an atom
// untested.
static symbol* selected_name(const singleinspector* x) {
    const attreditor* const row = selected_row(x);
    return row ? row->name : ps_;
}

// --- Tabs and searching

static void choose_category(singleinspector* x, symbol* name) {
    jinspector* const shown = x->window.inspector;
    if (!shown || !name)
        return;
    // Selecting a category rebuilds the table and notifies others, who may free the inspector box.
    // After that call, only the watched box is used and x is left alone.
    const ObjectWatch there(shown);
    // Has to come before the selection: open sections are stored under the view that is current,
    // and selecting changes that. Going from "All" to "Basic" saves the sections of "All" here and
    // restores those of "Basic" below.
    jinspector_updatedisclosurestates(shown);
    x->category = name;
    jinspector_selectcategory(shown, name);
    if (there)
        jinspector_restoredisclosurestates(shown);
}

// Sets the text, then selects the current category again so that its rows are filtered anew. The
// same text as before does nothing. If the open tab has no match for a text that isn't empty, the
// search moves on to "All".
static void performsearch(singleinspector* x, const char* text) {
    jinspector* const shown = x->window.inspector;
    if (!shown || shown->parts->search == text)
        return;
    const ObjectWatch there(shown);
    jinspector_setsearch(shown, text);
    choose_category(x, x->category);
    if (!there || !*text || inspector_showsrows(shown))
        return;
    inspector_choosetab(x->window, jinspector_allname()); // what the open tab hasn't got
    // Choosing the tab may already have led here through the "activetab" notification. This covers
    // the case where it did not, without building the rows twice.
    if (there && x->category != jinspector_allname())
        choose_category(x, jinspector_allname());
}

// Returns void* since ask_controller in tabs.cpp calls it as an untyped method and casts the
// result to a symbol.
static void* getcommontabname(singleinspector* x) {
    symbol* const name = ask_name(x, "inspector_getcommontabname"_sym);
    return name ? name : gensym_tr("Color");
}

// Name and filter fall back separately: an object that answers the name alone gets its own name
// over the color filter.
static void* getcommontabfiltermethod(singleinspector* x) {
    method filter = nullptr;
    ask(x, "inspector_getcommontabfiltermethod"_sym, &filter);
    return filter ? (void*)filter : (void*)jinspector_color_filter;
}

// Answers jinspector_selectview for an index beyond its fixed views. An index without a tab name
// gets the name of the common tab.
static void* viewnameforindex(singleinspector* x, long index) {
    symbol* const name = inspector_tabname(x->window, index);
    return name ? name : getcommontabname(x);
}

// --- The object's font

struct fontattributes {
    // Names of attributes, not their values. One that the object doesn't hand out stays null, and
    // the functions below then pass over that part of the font.
    symbol *name = nullptr, *size = nullptr, *face = nullptr;
    bool has(const symbol* attribute) const {
        // Without the first test a null name would equal a member left null and count as a font
        // attribute.
        return attribute && (attribute == name || attribute == size || attribute == face);
    }
};

static fontattributes font_of(const singleinspector* x) {
    fontattributes font;
    ask(x, "inspector_fontattr"_sym, &font.name, &font.size, &font.face);
    return font;
}

static void show_font(singleinspector* x, const fontattributes& font) {
    if (!font.name)
        return;
    // A face or size the object has no attribute for is shown as 0.
    fontpanel_clientwindow_setfontinfo(x, object_attr_getsym(x->inspectee, font.name),
                                       font.face ? object_attr_getlong(x->inspectee, font.face) : 0,
                                       font.size ? object_attr_getfloat(x->inspectee, font.size)
                                                 : 0);
}

// The way back from the font panel to the object. An object without font attributes, or no object
// at all, leaves the three names null, and then nothing is set.
static void fontinfochanged(singleinspector* x) {
    const fontattributes font = font_of(x);
    symbol* name = nullptr;
    double size = 0;
    char face = 0;
    fontpanel_clientwindow_getfontinfo(x, &name, &size, &face);
    // A null or empty name and a size of 0 count as not chosen and leave the object's value alone.
    // A face of 0 is a choice like another and is written.
    if (font.name && name && *name->name)
        object_attr_setsym(x->inspectee, font.name, name);
    if (font.size && size != 0)
        object_attr_setfloat(x->inspectee, font.size, size);
    if (font.face)
        object_attr_setlong(x->inspectee, font.face, face);
}

static void* getfontview(singleinspector* x) {
    return x;
}

// --- How it was left

static void keep_state(singleinspector* x) {
    // Null also when there isn't exactly one inspected object, as jinspector_getcachestate then
    // gives none.
    _dictionary* const state = x->inspectee && x->window.inspector
                                   ? jinspector_getcachestate(x->window.inspector)
                                   : nullptr;
    if (!state)
        return;
    // The box records its search, columns and scrolling but not the tab, which is added here for
    // restore_state to find.
    if (x->category)
        dictionary_appendsym(state, "tabcategory"_sym, x->category);
    inspector_keepstate(x->inspectee, state);
}

static void show_searchtext(singleinspector* x) {
    inspector_showsearch(x->window);
}

static void restore_state(singleinspector* x) {
    jinspector* const shown = x->window.inspector;
    _dictionary* const kept = inspector_keptstate(x->inspectee);
    // A copy that belongs to this function, so it stays valid until freed below even if the kept
    // state is replaced while tabs are chosen.
    _dictionary* const state = kept ? dictionary_clone(kept) : nullptr;
    symbol *search = nullptr, *category = nullptr;
    // The dictionary getters return nonzero for a missing key, so "!" here reads as "found".
    if (state && !dictionary_getsym(state, "filtertext"_sym, &search) && *search->name) {
        // Set before a tab is chosen, so the rows are built with the filter in place.
        // performsearch would not do: it could move from the kept tab to "All".
        jinspector_setsearch(shown, search->name);
        defer_low(x, (method)show_searchtext, nullptr, 0, nullptr);
    }
    // No kept state, no entry and an empty entry all lead to "All".
    if (!state || dictionary_getsym(state, "tabcategory"_sym, &category) || category == ps_)
        category = jinspector_allname();
    const ObjectWatch there(shown);
    // With a tab control, its notification brings the choice back to choose_category. Without one
    // that has to be called directly.
    if (x->window.tab)
        inspector_choosetab(x->window, category);
    else
        choose_category(x, category);
    // Comes after the tab, because building the rows scrolls the table to the top and would undo
    // the kept position.
    if (state && there)
        jinspector_restorecachestate(shown, state);
    if (state)
        object_free(state);
}

// An earlier search would hide what one comes for.
static void showcategory(singleinspector* x, symbol* name) {
    // Ending the search may change the window, so the inspector is tested after it and not before.
    inspector_endsearch(x->window, x);
    if (!x->window.inspector)
        return;
    const ObjectWatch there(x->window.inspector);
    jinspector* const shown = x->window.inspector;
    // The section is looked up among those now in the table, so "All" is chosen first. Where the
    // name still isn't found, jinspector_opencategory does nothing.
    inspector_choosetab(x->window, jinspector_allname());
    if (there)
        jinspector_opencategory(shown, name);
}

static void patcherview_hidden(singleinspector* x, void* view) {
    _rect rect{};
    // The getter returns 0 on success. If it fails, an earlier rectangle stays, and the state
    // below is kept regardless.
    if (x->inspectee && !patcherview_get_rect(view, &rect))
        s_rects[x->inspectee] = rect;
    keep_state(x);
    if (x->window.inspector)
        jdataview_obscuring(x->window.inspector->table, view);
}

// --- The window

static _rect first_rect(const singleinspector* x) {
    // Where the window was last left wins over what the object asks for.
    if (const auto found = s_rects.find(x->inspectee); found != s_rects.end())
        return found->second;
    _rect rect{};
    ask(x, "inspector_rect"_sym, &rect.x, &rect.y, &rect.width, &rect.height);
    // A 0 is replaced for that number alone: an object that sets just a width of 500 gets {100,
    // 100, 500, 400}. An x or y of 0 can therefore not be asked for.
    return {rect.x != 0 ? rect.x : 100, rect.y != 0 ? rect.y : 100,
            rect.width != 0 ? rect.width : 300, rect.height != 0 ? rect.height : 400};
}

// Serves a new window as well as one asked for again. The patcher is tested after the message, and
// a view already known is not attached twice.
static void bring_up(singleinspector* x) {
    object_method(x->window.patcher, "ownervis"_sym, x);
    if (!x->window.patcher || x->window.view)
        return;
    x->window.view = (object*)jpatcher_get_firstview(x->window.patcher);
    // Attached so that "rect" changes reach singleinspector_notify, which lays the window out
    // again.
    if (x->window.view)
        object_attach_byptr_register(x, x->window.view, "nobox"_sym);
}

// May fail halfway. It cleans up nothing itself: singleinspector_new then frees x, which detaches
// and disposes of the parts made so far.
static bool make_window(singleinspector* x) {
    symbol* const id = ask_name(x, "inspector_toolbarid"_sym);
    symbol* const title = ask_name(x, "inspector_title"_sym);
    x->window.patcher = inspector_makepatcher(
        x, first_rect(x), title ? title->name : str_tr("inspector"), id ? id : ps_);
    if (!x->window.patcher)
        return false;
    objectlist* const list = objectlist_new(1, (void**)&x->inspectee);
    jinspector* const made = inspector_makeinspector(x->window, x, list, false, false);
    object_free(list);
    if (!made)
        return false;
    // A pointer back to x, as the controller is. singleinspector_free has to clear both, since the
    // box can outlive x.
    made->single = &x->header;
    jdataview_setautosizebottom(made->table, 1);
    // The object adjusts the box before the clue class is set, so an answer to
    // "inspector_clueclass" overrides what it put in those two fields.
    ask(x, "inspector_editor"_sym, made);
    if (symbol* const clues = ask_name(x, "inspector_clueclass"_sym)) {
        made->clueclass = clues;
        made->cluelookupattr = 1;
    }
    inspector_maketab(x->window, x, (symbol*)getcommontabname(x));
    return true;
}

// --- What others tell

static void hear_object(singleinspector* x, const symbol* name) {
    const fontattributes font = font_of(x);
    if (font.has(name))
        show_font(x, font);
}

static void* singleinspector_notify(singleinspector* x, symbol*, symbol* message, void* sender,
                                    void* data) {
    // Data is taken for an attribute with "attr_modified" alone. For other messages the name stays
    // null, so the branches that compare it don't match.
    const symbol* const name = message == "attr_modified"_sym && data
                                   ? (symbol*)object_method(data, "getname"_sym)
                                   : nullptr;
    if (message == "free"_sym) {
        if (sender == x->window.patcher) {
            // Cleared first, so that singleinspector_free neither detaches from nor disposes of a
            // patcher that is already being freed.
            x->window.patcher = nullptr;
            object_free(x);
        } else if (sender == x->inspectee) {
            // A later object could get the same address and would otherwise open at this one's
            // place.
            s_rects.erase(sender);
            x->inspectee = nullptr;
            object_free(x);
        } else {
            // Another part of the window has gone, not the patcher or the object: the inspector
            // lives on without it.
            inspector_forget(x->window, sender);
        }
    } else if (sender == x->window.tab && name == "activetab"_sym) {
        choose_category(x, object_attr_getsym(x->window.tab, "activetabname"_sym));
    } else if (sender == x->inspectee && name) {
        hear_object(x, name);
    } else if (sender == x->window.view && name == "rect"_sym) {
        inspector_layout(x->window);
    } else if (sender == x->window.inspector && x->window.view &&
               (message == "selectedrow"_sym || message == "unselected"_sym)) {
        // Whether commands such as "removeattr_single" and "copyattribute" are enabled depends on
        // the selected row, so the toolbar has to ask again.
        object_method(x->window.view, "commandupdate"_sym);
    }
    return nullptr;
}

static void updatelookandfeel(singleinspector* x) {
    if (x->window.tab)
        object_attr_setsym(x->window.tab, "fontname"_sym, systemfontsym());
}

// --- Commands

namespace {
// Both functions get the command's name, so one pair can serve several rows of the table, as
// forward and can_forward do.
struct command {
    const char* name;
    void (*run)(singleinspector* x, symbol* name, long count, atom* atoms);
    long (*enabled)(singleinspector* x, symbol* name);
};
} // namespace

static void add_attribute(singleinspector* x, symbol*, long count, atom* atoms) {
    // The new row might not match a search and would be hidden.
    inspector_endsearch(x->window, x);
    atom made{};
    object_method_typed(x->inspectee, "addattr"_sym, count, atoms, &made);
    // The answer starts cleared, so a row is added just for an object that names the new
    // attribute. The box is tested after the call, which may have closed it.
    if (made.type == ATYPE_SYM && x->window.inspector)
        jinspector_attr_added(x->window.inspector, made.value.as_sym);
}

static long can_add(singleinspector* x, symbol*) {
    const method question = zgetfn(x->inspectee, "addattr_enable"_sym);
    return question && (long)question(x->inspectee);
}

static void remove_attribute(singleinspector* x, symbol*, long, atom*) {
    // Taken before the object is called, because the row may no longer be selected afterwards.
    symbol* const selected = selected_name(x);
    atom name, removed{};
    atom_setsym(&name, selected);
    object_method_typed(x->inspectee, "removeattr"_sym, 1, &name, &removed);
    // The row goes away only if the object answers a nonzero number, so a refused removal leaves
    // the table as it was.
    if (removed.type == ATYPE_LONG && removed.value.as_long && x->window.inspector)
        jinspector_attr_deleted(x->window.inspector, selected);
}

static long can_remove(singleinspector* x, symbol*) {
    const method question = zgetfn(x->inspectee, "removeattr_enable"_sym);
    return question && (long)question(x->inspectee, selected_name(x));
}

static void forward(singleinspector* x, symbol* name, long count, atom* atoms) {
    atom result;
    // The atom for the result goes in holding the selected name, which the object can read there.
    // What comes back is not used.
    atom_setsym(&result, selected_name(x));
    object_method_typed(x->inspectee, name, count, atoms, &result);
}

static long can_forward(singleinspector* x, symbol* name) {
    const method question = zgetfn(x->inspectee, "command_enable"_sym);
    // The object needs both a "command_enable" method that agrees and a method for the command
    // itself.
    return question && zgetfn(x->inspectee, name) &&
           (long)question(x->inspectee, name, selected_name(x));
}

// Unlike the other forwarded commands this one doesn't ask "command_enable": having the method is
// enough.
static long can_savecolors(singleinspector* x, symbol* name) {
    return zgetfn(x->inspectee, name) != nullptr;
}

static void copy(singleinspector* x, symbol*, long, atom*) {
    jinspector_copy(x->window.inspector);
}

static long can_copy(singleinspector* x, symbol*) {
    const attreditor* const row = selected_row(x);
    // A selected row implies an inspector box, which is why copy can use that untested.
    return row && !row->revert->empty();
}

// Undo and redo go to the inspected patcher's own view. For an object that isn't a patcher this is
// null and can_step answers 0.
static void* view_of_object(const singleinspector* x) {
    return jpatcher_is_patcher(x->inspectee) ? jpatcher_get_firstview(x->inspectee) : nullptr;
}

static void step(singleinspector* x, symbol* name, long, atom*) {
    atom result;
    object_method_typed(view_of_object(x), name, 0, nullptr, &result);
}

static long can_step(singleinspector* x, symbol* name) {
    void* const view = view_of_object(x);
    return view && object_commandenabled(view, name);
}

static void show_attrs(singleinspector* x, symbol*, long, atom*) {
    inspector_toggleattrs(x->window.inspector);
    // Written after the toggle, so that the preference holds the new value.
    preferences_setlong("inspector_showattrs", g_inspector_showattrs);
}

static long can_showattrs(singleinspector* x, symbol* name) {
    // Asking also updates the state shown in the menu, even when the answer is that the command is
    // disabled.
    jmenu_command_setstate(name, inspector_showsattrs(x->window.inspector));
    return x->canshowattrs && x->window.inspector;
}

// Read both to register the commands with the class and to find them when they run, so a row here
// is all the wiring a command needs.
static const command s_commands[] = {
    {"addattr_single", add_attribute, can_add},
    {"removeattr_single", remove_attribute, can_remove},
    {"loadskin", forward, can_forward},
    {"saveskin", forward, can_forward},
    {"loadcolorfile", forward, can_forward},
    {"listpaths", forward, can_forward},
    {"defaultdefaults", forward, can_forward},
    {"showprefsfolder", forward, can_forward},
    {"savecolors", forward, can_savecolors},
    {"copyattribute", copy, can_copy},
    {"undo", step, can_step},
    {"redo", step, can_step},
    {"showattrs", show_attrs, can_showattrs},
    {"sidebarsearchbarenabler", [](singleinspector*, symbol*, long, atom*) {},
     [](singleinspector*, symbol*) { return 1L; }},
};

// The callers use the result untested, so the name has to be one from the table.
static const command* find_command(const symbol* name) {
    return std::find_if(std::begin(s_commands), std::end(s_commands),
                        [=](const command& each) { return !strcmp(each.name, name->name); });
}

static long command_enabled(singleinspector* x, symbol* name) {
    // Testing the object here lets the functions in the table use it without a test of their own.
    return x->inspectee && find_command(name)->enabled(x, name);
}

static void run_command(singleinspector* x, symbol* name, long count, atom* atoms, atom* result) {
    // Set even if the command turns out to be disabled and doesn't run.
    if (result)
        atom_setlong(result, 1);
    // Asked again at the moment of running, so an action can rely on what its test has
    // established, as step does on there being a view.
    if (command_enabled(x, name))
        find_command(name)->run(x, name, count, atoms);
}

// --- Life

void* singleinspector_new(void* object) {
    jinspector_initclass();
    if (!object)
        return nullptr;
    if (const auto found = s_inspectors.find(object); found != s_inspectors.end()) {
        singleinspector* const there = found->second;
        bring_up(there);
        return there;
    }
    auto* const x = (singleinspector*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->inspectee = (::object*)object;
    x->category = jinspector_allname();
    // Comes before the attachments, since the object is attached to x two lines further down. The
    // unique name keeps inspectors apart.
    object_register("nobox"_sym, symbol_unique(), x);
    object_attach_byptr_register(x, object, "nobox"_sym);
    object_attach_byptr(object, x);
    // Entered before the window is made, which calls the object: a request for the same object in
    // between finds this inspector.
    s_inspectors[object] = x;
    if (!make_window(x)) {
        // Undoes the attachments and the map entry too, so a failure leaves nothing of x behind.
        object_free(x);
        return nullptr;
    }
    bring_up(x);
    if (!x->window.inspector)
        return x;
    inspector_layout(x->window);
    restore_state(x);
    show_font(x, font_of(x));
    return x;
}

static void* make_from_atoms(symbol*, long count, atom* atoms) {
    return singleinspector_new(count > 0 ? atom_getobj(atoms) : nullptr);
}

static void singleinspector_free(singleinspector* x) {
    // Searched by value, because the key is lost when the object went first and x->inspectee is
    // null.
    std::erase_if(s_inspectors, [=](const auto& each) { return each.second == x; });
    if (x->inspectee) {
        object_detach_byptr(x, x->inspectee);
        object_detach_byptr(x->inspectee, x);
    }
    // Emptied before the parts are detached, so that a message arriving meanwhile doesn't match a
    // part and start this again.
    const inspectorpatcher window = std::exchange(x->window, {});
    for (void* const part :
         {(void*)window.inspector, (void*)window.tab, (void*)window.view, (void*)window.patcher})
        if (part)
            object_detach_byptr(x, part);
    if (window.inspector)
        window.inspector->controller = window.inspector->single = nullptr;
    if (window.patcher)
        jpatcher_dispose(window.patcher); // one of its boxes may be what called
}

void singleinspector_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        class_new("singleinspector", (method)make_from_atoms, (method)singleinspector_free,
                  sizeof(singleinspector), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(singleinspector, obex));
    const attributerow rows[] = {
        {.name = "inspectee",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(singleinspector, inspectee)},
        {.name = "inspector_patcher",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(singleinspector, window) + offsetof(inspectorpatcher, patcher)},
        {.name = "canshowattrs", .type = "char", .offset = offsetof(singleinspector, canshowattrs)},
    };
    class_addrows(c, rows);
    fontpanel_clientwindow_initclass(c);
    // The cast to method drops the parameter types, so a changed signature has to be matched by
    // hand at those who send the message.
    const messagerow messages[] = {
        {"notify", (method)singleinspector_notify},
        {"updatecommand", (method)owner_updatecommand},
        {"patcherview_invis", (method)patcherview_hidden},
        {"performsearch", (method)performsearch},
        {"showcategory", (method)showcategory},
        {"getcommontabname", (method)getcommontabname},
        {"getcommontabfiltermethod", (method)getcommontabfiltermethod},
        {"fontinfochanged", (method)fontinfochanged},
        {"getfontview", (method)getfontview},
        {"updatelookandfeel", (method)updatelookandfeel},
        {"viewnameforindex", (method)viewnameforindex},
    };
    class_addmessages(c, messages);
    for (const command& each : s_commands)
        class_addcommand(c, (method)run_command, (method)command_enabled, nullptr, each.name);
    inspector_addvaluecommands<singleinspector>(c);
    class_register("nobox"_sym, c);
    // Set last, so the test at the top holds for a class that is complete and registered.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
