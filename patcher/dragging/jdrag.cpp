/*
 * Keeps the drag that is under way: its items, and the actions that possible receivers offer for
 * them. Small descriptor objects give files, colours and texts a role, by which receivers decide
 * what to offer. A source fills the drag, receivers add actions, and jdrag_process_drop picks one
 * and sends its message to the receiver, which may come back here to have new boxes made at the
 * place of the drop. One object serves all drags, so starting a new one empties the last. Items
 * can vanish at any time and then leave an empty slot.
 */
#include "patcher/dragging/jdrag.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/jpatchercontroller.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/popupmenu.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/sysprocess.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <utility>

// What files, colours and texts become when they are dragged.

namespace {
// The first three members must be the same, in this order, in all three descriptors:
// new_descriptor takes the offset of dragrole from this struct for each of them and expects obex
// right behind the header.
struct filedrag {
    object header;
    void* obex;
    symbol* dragrole;
    symbol* name;
    symbol* identity;
};

// The identity is the text that jdrag_color_tostring makes of the channels. The label is the name
// by which offer_colors finds the attribute to put first.
struct colordrag {
    object header;
    void* obex;
    symbol* dragrole;
    _jrgba color;
    symbol* identity;
    symbol* label;
};

// Owns its string. objectname is ps_ unless the text begins with the object prefix.
struct urldrag {
    object header;
    void* obex;
    symbol* dragrole;
    _string* url;
    symbol* objectname;
};
} // namespace

static symbol* filedrag_getname(filedrag* x) {
    return x->name;
}

static void filedrag_setname(filedrag* x, symbol* name) {
    x->name = name;
}

static symbol* urldrag_getname(urldrag* x) {
    return x->objectname;
}

static void urldrag_free(urldrag* x) {
    object_free(x->url);
}

// Sets up what the descriptors share. The role has to be an attribute, because jdrag_matchdragrole
// reads it by name from items of whatever class.
static zubclass* new_descriptor(const char* name, long size, method free_function) {
    zubclass* const c = class_new(name, nullptr, free_function, size, nullptr, 0);
    class_obexoffset_set(c, sizeof(object));
    class_addattr(c, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(filedrag, dragrole)));
    return c;
}

// Gives null when the allocation fails, so callers check before they fill in the rest.
template <class T> static T* make(zubclass* c, symbol* role) {
    auto* const x = (T*)object_alloc(c);
    if (x)
        x->dragrole = role;
    return x;
}

// The class is made on the first call and kept. The role comes from the caller here, while colours
// and texts have fixed ones.
void* filedrag_new(symbol* identity, symbol* name, symbol* kind) {
    static zubclass* const c = [] {
        zubclass* const c = new_descriptor("filedrag", sizeof(filedrag), nullptr);
        class_addmethod(c, (method)filedrag_getname, "getname", ATYPE_CANT, 0);
        class_addmethod(c, (method)filedrag_setname, "setname", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const x = make<filedrag>(c, kind);
    if (x) {
        x->name = name;
        x->identity = identity;
    }
    return x;
}

static colordrag* colordrag_new(symbol* identity, symbol* label, const _jrgba& color) {
    static zubclass* const c = [] {
        zubclass* const c = new_descriptor("colordrag", sizeof(colordrag), nullptr);
        // The attribute treats the colour as four doubles in a row, so _jrgba must keep that
        // layout. jbox_drag_applycolor reads the colour through it.
        class_addattr(c, attr_offset_array_new("color", "float64"_sym, 4, 0, nullptr,
                                               (method)jgraphics_attr_setrgba, 0,
                                               offsetof(colordrag, color)));
        class_attr_addattr_parse(c, "color", "paint", "long"_sym, 0, "1");
        class_addattr(c, attr_offset_new("label", "symbol"_sym, 0, nullptr, nullptr,
                                         offsetof(colordrag, label)));
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const x = make<colordrag>(c, "color"_sym);
    if (x) {
        x->color = color;
        x->identity = identity;
        x->label = label;
    }
    return x;
}

static constexpr char object_prefix[] = "object:";

static urldrag* urldrag_new(const char* text) {
    static zubclass* const c = [] {
        zubclass* const c = new_descriptor("urldrag", sizeof(urldrag), (method)urldrag_free);
        class_addattr(
            c, attr_offset_new("url", "object"_sym, 0, nullptr, nullptr, offsetof(urldrag, url)));
        class_addmethod(c, (method)urldrag_getname, "getname", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    // The size of the prefix counts its closing zero, so 8 - 1 = 7 letters are compared.
    // "object:abc" gets the role "object" and the name abc, while url keeps the whole text. Other
    // texts get the role "url".
    const bool named = !strncmp(text, object_prefix, sizeof(object_prefix) - 1);
    auto* const x = make<urldrag>(c, named ? "object"_sym : "url"_sym);
    if (x) {
        x->url = string_new(text);
        x->objectname = named ? gensym(text + sizeof(object_prefix) - 1) : ps_;
    }
    return x;
}

// The drag.

static zubclass* s_class;
// Made at the first need and used again for later drags, so a pointer to it stays good but its
// contents change.
static _jdrag* s_drag;

// The list is emptied before the first item is freed, so a notification that comes in meanwhile
// finds nothing to change. Owned items are freed. Sources belong to others and are only detached,
// unless they went earlier and left null.
static void clear_items(_jdrag* x) {
    for (const dragitem& item : std::exchange(*x->items, {}))
        if (item.owned)
            object_free(item.object);
        else if (item.object)
            object_detach_byptr(x, item.object);
}

// A source goes, perhaps long after it was dropped.
static void jdrag_notify(_jdrag* x, symbol*, symbol* message, void* sender, void*) {
    // The slot stays, with null in it, so that the other items keep their indexes. Whoever walks
    // the items must expect null.
    if (message == "free"_sym)
        for (dragitem& item : *x->items)
            if (item.object == sender)
                item.object = nullptr;
}

// Also the constructor of the class, so making a "jdrag" by its class name gives this same object
// and empties it.
static void* jdrag_make() {
    jdrag_initclass();
    if (!s_drag) {
        if (!(s_drag = (_jdrag*)object_alloc(s_class)))
            return nullptr;
        s_drag->items = new std::vector<dragitem>;
        s_drag->actions = new std::vector<dropaction>;
    }
    clear_items(s_drag);
    jdrag_clearactions(s_drag);
    s_drag->identity = ps_;
    // Clears all bits, where jdrag_clearactions clears just the one that belongs to the actions.
    s_drag->forcemenu = 0;
    return s_drag;
}

_jdrag* jdrag_new() {
    main_thread_only();
    return (_jdrag*)jdrag_make();
}

_jdrag* jdrag_newhash(symbol* identity, bool* fresh) {
    *fresh = !s_drag || s_drag->identity != identity;
    // The same identity gives the drag back with its items and actions untouched. The caller adds
    // items only when fresh is true, or else they would be there twice.
    if (*fresh)
        jdrag_new()->identity = identity;
    return s_drag;
}

// The source stays its owner's. Attaching to it is what brings its "free" message to jdrag_notify,
// without which the slot would point to a dead object.
void jdrag_addsource(_jdrag* x, void* source, void*) {
    main_thread_only();
    x->items->push_back({(object*)source, false});
    object_attach_byptr_register(x, source, "nobox"_sym);
}

// The drag takes the item over, and clear_items frees it when the next drag starts.
void jdrag_additem(_jdrag* x, void* item) {
    x->items->push_back({(object*)item, true});
}

// The text is the address of the shared drag, so it is the same for one drag after another. The
// buffer is static and needs no freeing.
const char* jdrag_tostring(_jdrag* x) {
    main_thread_only();
    static char text[256];
    snprintf(text, sizeof(text), "%p", (void*)x);
    return text;
}

// Other components' drags carry texts of their own, so no text is read as an address.
_jdrag* jdrag_fromstring(const char* text) {
    // A text kept from an earlier drag therefore also leads to the current one.
    return s_drag && text && !strcmp(text, jdrag_tostring(s_drag)) ? s_drag : nullptr;
}

const char* jdrag_color_tostring(symbol* label, double red, double green, double blue,
                                 double alpha) {
    main_thread_only();
    // Gives two hex digits for each channel: 0.5 is 127.5, rounded to 128, which is 80. The mask
    // keeps values outside 0 to 1 from taking more digits. Alpha comes first, so opaque half red
    // is ff800000.
    const auto part = [](double value) { return (unsigned)std::lround(value * 255) & 0xff; };
    char text[16];
    snprintf(text, sizeof(text), "%02x%02x%02x%02x", part(alpha), part(red), part(green),
             part(blue));
    bool fresh = false;
    // Asking again for the same colour keeps the item and changes only its label. Colours that
    // round to the same eight digits count as one, and the exact values of the first remain.
    _jdrag* const x = jdrag_newhash(gensym(text), &fresh);
    if (fresh)
        jdrag_additem(x, colordrag_new(x->identity, label, {red, green, blue, alpha}));
    else
        ((colordrag*)x->items->front().object)->label = label;
    return jdrag_tostring(x);
}

const char* jdrag_url_tostring(const char* text) {
    main_thread_only();
    const auto* const first =
        s_drag && !s_drag->items->empty() ? (urldrag*)s_drag->items->front().object : nullptr;
    // The first item may be of another kind, so its class is checked before the string is read.
    // The same text again keeps the drag and the actions already offered for it.
    if (first && object_classname((void*)first) == "urldrag"_sym &&
        !strcmp(string_getptr(first->url), text))
        return jdrag_tostring(s_drag);
    _jdrag* const x = jdrag_new();
    jdrag_additem(x, urldrag_new(text));
    return jdrag_tostring(x);
}

// Questions.

static object* item_at(const _jdrag* x, long index) {
    // Null stands for no drag, an index out of range and a source that has gone, so callers need
    // just one test.
    return x && index >= 0 && index < (long)x->items->size() ? (*x->items)[(size_t)index].object
                                                             : nullptr;
}

void* jdrag_getobject(_jdrag* x, long index) {
    main_thread_only();
    return item_at(x, index);
}

long jdrag_itemcount(_jdrag* x) {
    main_thread_only();
    // Counts the slots of sources that have gone, too.
    return x ? (long)x->items->size() : 0;
}

long jdrag_matchdragrole(_jdrag* x, symbol* role, long any) {
    main_thread_only();
    long matched = 0;
    // With any set, the loop stops at the first item that fits and gives 1. Without it, the loop
    // stops at the first that doesn't fit and gives 0. Items that have gone are passed over, and
    // if none is left the answer is 0 either way.
    for (const dragitem& item : *x->items) {
        if (!item.object)
            continue;
        matched = object_attr_getsym(item.object, "dragrole"_sym) == role;
        if (matched == (any != 0))
            break;
    }
    return matched;
}

// Falls back to ps_ for an empty slot, for an item without "getname" such as a colour, and for a
// null answer, so the result's name can be read without a test.
static symbol* name_of(object* item) {
    const method getname = item ? zgetfn(item, "getname"_sym) : nullptr;
    auto* const name = getname ? (symbol*)getname(item, nullptr) : nullptr;
    return name ? name : ps_;
}

const char* jdrag_getitemstring(_jdrag* x, long index, long quote, long escape) {
    main_thread_only();
    // Shared by all calls: the next one overwrites what this returned, so callers that need it
    // longer copy it.
    static std::string text;
    text = name_of(item_at(x, index))->name;
    if (quote) {
        // Room for a name in which each character takes two places, for two quotes and for the
        // closing zero: three letters get 9 bytes. Going through c_str afterwards drops the zeros
        // that were not used.
        std::string quoted(text.size() * 2 + 3, '\0');
        quotestring_copy(text.c_str(), quoted.data(), escape);
        text = quoted.c_str();
    }
    return text.c_str();
}

symbol* jdrag_getitemsymbol(_jdrag* x, long index) {
    char name[PATH_NAME_SIZE], file[FILE_NAME_SIZE];
    t_pathid folder = 0;
    strncpy_zero(name, jdrag_getitemstring(x, index, 0, 0), sizeof(name));
    // A name with a slash or colon is taken as a path name and cut down to its file. If it can't
    // be resolved it stays whole.
    if (strpbrk(name, "/:") && !path_frompathname(name, &folder, file))
        strcpy(name, file);
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    // "dark.zubproto" becomes dark. A name without this suffix loses one of the patcher types'
    // suffixes instead.
    if (char* const suffix = strstr(name, ".zubproto")) // other names keep this one
        *suffix = 0;
    else
        fileformat_stripsuffix(name, types, count);
    return gensym(name);
}

// Has one entry for each slot, ps_ where there is no name, so the places match the items' indexes.
std::vector<symbol*> jdrag_getnames(_jdrag* x) {
    std::vector<symbol*> names;
    for (const dragitem& item : *x->items)
        names.push_back(name_of(item.object));
    return names;
}

// Actions.

std::string with_names(std::string text, std::initializer_list<std::string_view> names) {
    size_t place = 0;
    for (const std::string_view name : names)
        if ((place = text.find("%s", place)) != text.npos) {
            text.replace(place, 2, name);
            // Going on behind the inserted name keeps a "%s" inside a name from being filled by
            // the next one. Names left over are ignored, and a "%s" left over stays in the text.
            place += name.size();
        }
    return text;
}

void jdrag_clearactions(_jdrag* x) {
    x->actions->clear();
    // The other bits don't depend on the actions and stay.
    x->forcemenu &= ~MENU_FOR_THESE;
}

// The message goes to the receiver of the drop and not to target, which serves new_icon to look up
// a colour. The order of the calls matters: without a menu the first action is the one that is
// done.
void jdrag_add(_jdrag* x, void* target, symbol* message, const char* label, void* argument) {
    main_thread_only();
    x->actions->push_back({label, message, target, argument, false});
}

void jdrag_add_iterated(_jdrag* x, void* target, symbol* message, const char* label,
                        void* argument) {
    main_thread_only();
    // The last value marks the action as one to be done once for each item, with the item's index.
    // Those from jdrag_add are done once, with index 0.
    x->actions->push_back({label, message, target, argument, true});
}

static void offer_connection(_jdrag* x, _jbox* box, symbol* message, const char* name) {
    // Connecting changes the patcher, so it isn't offered while that is locked or when the object
    // has no box.
    if (!box || jpatcher_get_locked(box->patcher))
        return;
    const std::string label = with_names(
        str_tr("Connect a message box containing %s %s to this object"), {message->name, name});
    jdrag_add(x, box, "drag_jbox_connect"_sym, label.c_str(), message);
}

void jdrag_object_add(_jdrag* x, void* object, symbol* message) {
    main_thread_only();
    // Copied, since the text of jdrag_getitemstring lasts only until its next call.
    const std::string name = jdrag_getitemstring(x, 0, 0, 0);
    jdrag_add(x, nullptr, "drag_newobj_message"_sym,
              with_names(str_tr("Read %s into this object"), {name}).c_str(), message);
    // Stays null if the object has no box. Then reading the file is the one action added.
    void* box = nullptr;
    object_obex_lookup(object, "#B"_sym, &box);
    offer_connection(x, (_jbox*)box, message, name.c_str());
}

// Differs from jdrag_object_add in that the box gets the message itself, through
// "drag_jbox_message". Reading is added first and so is what happens without a menu.
void jdrag_box_add(_jdrag* x, void* box, symbol* message) {
    main_thread_only();
    const std::string name = jdrag_getitemstring(x, 0, 0, 0);
    jdrag_add(
        x, box, "drag_jbox_message"_sym,
        with_names(str_tr("Read %s into this object (using message %s)"), {name, message->name})
            .c_str(),
        message);
    offer_connection(x, (_jbox*)box, message, name.c_str());
}

// The drop.

// A patch of colour for actions that change one, else nothing.
static t_jsurface* new_icon(const dropaction& action) {
    t_jsurface* const icon = jgraphics_image_surface_create(0, 10, 10);
    _jrgba color{};
    // The message is tested first, as it is what tells that the argument is an attribute's name.
    // The patch shows the colour that the attribute has now, not the dragged one.
    if (action.message == "drag_applycolor"_sym && action.target &&
        !object_attr_getcolor(action.target, (symbol*)action.argument, &color)) {
        t_jgraphics* const g = jgraphics_create(icon);
        jgraphics_set_source_jrgba(g, &color);
        jgraphics_rectangle(g, 0, 0, 10, 10);
        jgraphics_fill(g);
        jgraphics_destroy(g);
    }
    return icon;
}

// The index of the action, or -1.
static long choose(const _jdrag* x) {
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 0, 0, 11);
    const char* const name = name_of(item_at(x, 0))->name;
    std::vector<t_jsurface*> icons;
    // Numbers start at 1 because 0 is the answer when nothing was chosen. Taking 1 off at the end
    // gives the index, or -1.
    int id = 0;
    for (const dropaction& action : *x->actions) {
        icons.push_back(new_icon(action));
        // A label that still has a "%s" gets the first item's name here.
        jpopupmenu_additem(menu, ++id, with_names(action.label, {name}).c_str(), nullptr, 0, 0,
                           icons.back());
    }
    const int chosen = jpopupmenu_popup(menu, {double(x->globalx), double(x->globaly)}, 0);
    // The icons are freed after the menu that shows them.
    jpopupmenu_destroy(menu);
    for (t_jsurface* icon : icons)
        jgraphics_surface_destroy(icon);
    return chosen - 1;
}

void jdrag_process_drop(_jdrag* x, void* receiver, void* view, symbol*, double dropx,
                        double dropy) {
    main_thread_only();
    // nearbyint rounds halves to the even number, so 2.5 would become 2 and 3.5 become 4. The tiny
    // addition lifts exact halves, and both go up, to 3 and 4.
    x->x = (int32_t)std::nearbyint(dropx + 1.5e-8);
    x->y = (int32_t)std::nearbyint(dropy + 1.5e-8);
    // The menu lets anything happen, and so does each action.
    const ObjectWatch receiverwatch(receiver), viewwatch(view);
    // A view that was null from the start doesn't count as gone.
    const auto gone = [&] { return receiverwatch.x != receiver || viewwatch.x != view; };
    const bool option = jkeyboard_getcurrentmodifiers() & MODIFIER_OPTION;
    if (option) // the menu would open behind the program that the drag came from
        sysprocess_activate(sysprocess_getcurrentid());
    const bool ask = option || x->forcemenu;
    // Without the option key or forcemenu, or with a single action, the first one is taken
    // unasked.
    const long index = x->actions->size() > 1 && ask ? choose(x) : 0;
    // The size is compared after the menu, since a new drag may have replaced the actions while it
    // was open. This also covers a drop for which nothing was offered.
    if (gone() || index < 0 || index >= (long)x->actions->size())
        return;
    eventcontext_watch(receiver);
    // The names are a copy, so the loop holds even if the call changes the items.
    for (const symbol* each : jdrag_getnames(x))
        g_upcalls.project_filechosen(each->name, 0);
    eventcontext_unwatch();
    const dropaction action = (*x->actions)[(size_t)index]; // what follows may start a new drag
    const long count = action.iterated ? jdrag_itemcount(x) : 1;
    // What becomes of several items is one step.
    auto* const patcher = count > 1 && view ? (_jpatcher*)patcherview_get_patcher(view) : nullptr;
    // An action may free the patcher, and then there is no controller left on which to end the
    // transaction.
    const ObjectWatch there(patcher);
    if (patcher)
        jpatchercontroller_begintransaction_localized(jpatcher_get_controller(patcher),
                                                      "insertobject"_sym);
    // Checked before each item, as the action for the one before may have removed the receiver or
    // the view.
    for (long i = 0; i < count && !gone(); ++i) {
        // Set back for each round. The first item can then change it, and jdrag_createobject
        // selects the new box by it.
        x->selectdropped = 1;
        if (object* const first = item_at(x, 0))
            if (const method ask = zgetfn(first, "selectdropped"_sym))
                ask(first, &x->selectdropped);
        if (const method act = zgetfn(receiver, action.message))
            act(receiver, x, i, view, action.argument);
    }
    if (there)
        jpatchercontroller_endtransaction(jpatcher_get_controller(patcher));
}

void jdrag_getlocation(_jdrag* x, void*, double* left, double* top) {
    main_thread_only();
    *left = x->x;
    *top = x->y;
}

void jdrag_setboxlocation(_jdrag* x, void* box) {
    main_thread_only();
    // Good for the next box only, as jdrag_createobject takes it out.
    x->boxlocation = box;
}

// New boxes.

_jbox* jdrag_createobject(_jdrag* x, void* view, _dictionary* d, long index) {
    main_thread_only();
    // Boxes for several items form a staircase: index 2 lies 50 further right and down than index
    // 0.
    const double offset = (double)index * 25;
    _pt place{x->x + offset, x->y + offset};
    long bits = NEWOBJECTS_TOFRONT;
    _rect rect;
    // The location is cleared even when the box has no rectangle in this view. The new box then
    // goes to the place of the drop.
    if (void* const box = std::exchange(x->boxlocation, nullptr);
        box && !jbox_get_rect_for_view(box, view, &rect)) {
        place = {rect.x + offset, rect.y + offset - 40};
        bits |= NEWOBJECTS_AVOIDOTHERS;
    }
    // A rectangle that the caller put into the dictionary wins, and the place worked out above is
    // not used.
    if (!dictionary_hasentry(d, "patching_rect"_sym))
        dictionary_appendtpt(d, "patching_position"_sym, &place);
    if (x->selectdropped)
        bits |= NEWOBJECTS_SELECT | NEWOBJECTS_RECENT;
    void* const controller = jpatcher_get_controller(patcherview_get_patcher(view));
    jpatchercontroller_setpatcherview(controller, view);
    jpatchercontroller_begintransaction_localized(controller, "insertobject"_sym);
    auto* const box = (_jbox*)jpatchercontroller_createobject(controller, d, bits);
    jpatchercontroller_setpatcherview(controller, nullptr);
    // Looked up only now, because the source may have gone while the box was made. It is told
    // inside the transaction, so what it changes in the box belongs to the same step.
    object* const item = box ? item_at(x, index) : nullptr;
    if (const method tell = item ? zgetfn(item, "dragobjectcreated"_sym) : nullptr)
        tell(item, box);
    jpatchercontroller_endtransaction(controller);
    return box;
}

// The record is made and freed here, as jdrag_createobject leaves it to its caller. Null when
// there is no record or no box.
static _jbox* create_with_text(_jdrag* x, void* view, symbol* classname, const std::string& text,
                               long index) {
    _dictionary* const d = new_record();
    if (!d)
        return nullptr;
    dictionary_appendsym(d, "zubclass"_sym, classname);
    dictionary_appendstring(d, "text"_sym, text.c_str());
    _jbox* const box = jdrag_createobject(x, view, d, index);
    object_free(d);
    return box;
}

_jbox* jdrag_createnewobj(_jdrag* x, void* view, const char* classname, const char* arguments,
                          long index) {
    main_thread_only();
    return create_with_text(x, view, "newobj"_sym, std::string(classname) + " " + arguments, index);
}

_jbox* jdrag_createmessage(_jdrag* x, void* view, symbol* message, long count, const atom* atoms,
                           long index) {
    main_thread_only();
    std::string text = message->name;
    // Null and size 0 leave it to atom_gettext to allocate the text, which is freed below. With no
    // atoms the text is the message alone; read with the atom drums.wav gives "read drums.wav".
    char* values = nullptr;
    long size = 0;
    if (count > 0 && !atom_gettext(count, atoms, &size, &values, ATOM_GETTEXT_SIXDIGITS))
        text += std::string(" ") + values;
    sysmem_freeptr(values);
    return create_with_text(x, view, "message"_sym, text, index);
}

// The class.

static void jdrag_setglobalcoords(_jdrag* x, long left, long top) {
    // Where choose opens its menu. These are apart from x and y, which jdrag_process_drop sets
    // from the drop and which place new boxes.
    x->globalx = (int32_t)left;
    x->globaly = (int32_t)top;
}

// May be called more than once, and jdrag_make calls it itself, so no order of start has to be
// kept.
void jdrag_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("jdrag", (method)jdrag_make, nullptr, sizeof(_jdrag), nullptr, 0);
    class_obexoffset_set(c, offsetof(_jdrag, obex));
    class_addattr(c, attr_offset_new("forcemenu", "char"_sym, 0, nullptr, nullptr,
                                     offsetof(_jdrag, forcemenu)));
    class_addmethod(c, (method)jdrag_setglobalcoords, "setglobalcoords", ATYPE_CANT, 0);
    class_addmethod(c, (method)jdrag_matchdragrole, "matchdragrole", ATYPE_CANT, 0);
    class_addmethod(c, (method)jdrag_getobject, "getobject", ATYPE_CANT, 0);
    // Without this entry the drag would not hear that a source is freed.
    class_addmethod(c, (method)jdrag_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
