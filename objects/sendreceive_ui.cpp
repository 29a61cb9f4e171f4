// What the menus of "send" and "receive" boxes offer, and the menu of all objects on a bus.
#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/atomlist.h"
#include "kernel/object/patcheraround.h"
#include "objects/object_class.h"
#include "objects/sendreceive.h"
#include "patcher/boxes/box.h"
#include "patcher/functions.h"
#include "ui/console/reveal.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/desktop.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/patcherview.h"
#include "zub/popupmenu.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <iterator>
#include <string>
#include <utility>
#include <vector>

// A translated text with a name in place of "%s".
static std::string with_name(const char* text, const char* name) {
    // A translation may lack the placeholder; then the untranslated text is used. That one must
    // contain "%s", as the replacement needs a valid position.
    std::string result = str_tr(text);
    size_t at = result.find("%s");
    if (at == std::string::npos) {
        result = text;
        at = result.find("%s");
    }
    return result.replace(at, 2, name);
}

// Offers one item, or none without a bus. The array is allocated here and left to the caller,
// along with its count.
static void enumerate(through* bus, const char* text, long* count, symbol*** items) {
    *count = 0;
    *items = bus ? (symbol**)sysmem_newptr(sizeof(symbol*)) : nullptr;
    if (!*items)
        return;
    (*items)[0] = gensym(with_name(text, through_getname(bus)->name).c_str());
    *count = 1;
}

// Where one can edit: the first may be that of a "bpatcher", or one that is played.
static void* unlocked_view(void* patcher) {
    void* view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
    // Goes through the patcher's views until one is unlocked, and gives null when all are locked.
    while (view && patcherview_get_locked(view))
        view = patcherview_get_nextview(view);
    return view;
}

// The name as it was typed. In a patcher that is used as an object, "#1-gain" stands for another
// name in each copy, and must stay in the file.
static const char* typed_name(void* box, void* patcher, symbol* name) {
    const char* const text = jbox_frozentext(box);
    int16_t count = 0;
    atom words[256];
    // Falls back to the name in use when the box has no text, the text cannot be split, or its
    // second word is missing or not a symbol.
    if (!text || text_toatoms(text, &count, words, std::size(words)) || count < 2 ||
        words[1].type != ATYPE_SYM)
        return name->name;
    // The arguments that the surrounding patcher was given, which are what "#1" and the like stand
    // for.
    const AttributeValue arguments(patcher, "arguments"_sym);
    atom given = words[1];
    // Works on a copy, so that words[1] keeps the text as typed. With "bass" as the first
    // argument, "#1-gain" becomes "bass-gain" here.
    atom_replacearg(&given, arguments.count, arguments.atoms, '#', 0, 0);
    // The typed form is right only while it still leads to the bus in use. If the name was changed
    // later, the new object must get the current name instead.
    const bool same = given.type == ATYPE_SYM && given.value.as_sym == name; // not "set" since
    return same ? words[1].value.as_sym->name : name->name;
}

// Puts an object box with that text beside the object's own.
static void make_counterpart(void* x, const char* classname, through* bus) {
    // The object knows its box through its object extension. The box gives the place, and the view
    // is what does the inserting.
    void* const patcher = patcher_around(x);
    void* box = nullptr;
    object_obex_lookup(x, common_sym(hash_B), &box);
    void* const view = unlocked_view(patcher);
    // Without an unlocked view nothing is inserted, so a patcher that is being played stays as it
    // is.
    if (!view || !box || !bus)
        return;
    _rect rect = {};
    jbox_get_rect_for_view(box, view, &rect);
    // Quoted so that a name with spaces remains a single argument of the new object.
    const std::string text =
        std::string(classname) + ' ' + quotestring(typed_name(box, patcher, through_getname(bus)));
    atom atoms[] = {symbol_value("newobj"_sym), symbol_value("@text"_sym),
                    symbol_value(gensym(text.c_str()))};
    // Called through a pointer with the exact types because the position is passed as doubles,
    // which an untyped call would not hand over properly. The method and the object it belongs to
    // are both asked of the view, as they must fit together.
    const method insert = object_method_direct_getmethod(view, "insertobj"_sym);
    ((void* (*)(void*, long, atom*, double, double))insert)(
        object_method_direct_getobject(view, "insertobj"_sym), std::size(atoms), atoms, rect.x + 25,
        rect.y + 25);
}

static void send_ui_dblclick(send_object*) {
}

static void send_ui_objectspecific_enumerate(send_object* x, long* count, symbol*** items) {
    enumerate(x->bus, "Create receive %s", count, items);
}

// Needs no item number, because the menu made by the enumerate method has a single item.
static void send_ui_objectspecific_itemchosen(send_object* x) {
    make_counterpart(x, "receive", x->bus);
}

static void receive_ui_objectspecific_enumerate(receive_object* x, long* count, symbol*** items) {
    enumerate(x->bus, "Create send %s", count, items);
}

static void receive_ui_objectspecific_itemchosen(receive_object* x) {
    make_counterpart(x, "send", x->bus);
}

extern "C" void send_ui_initclass() {
    // The class must have been registered before this runs; otherwise there is nothing to extend
    // and the function leaves quietly.
    zubclass* c = class_findbyname("box"_sym, "send"_sym);
    if (!c)
        return;
    class_replacemethod(c, (method)send_ui_dblclick, "dblclick", ATYPE_CANT, 0);
    name_method(c, "dblclick", "Show Others");
    class_replacemethod(c, (method)send_ui_objectspecific_enumerate, "objectspecific_enumerate",
                        ATYPE_CANT, 0);
    class_replacemethod(c, (method)send_ui_objectspecific_itemchosen, "objectspecific_itemchosen",
                        ATYPE_CANT, 0);
}

extern "C" void receive_ui_initclass() {
    zubclass* c = class_findbyname("box"_sym, "receive"_sym);
    if (!c)
        return;
    // Replaces just the two menu methods. What a double click does on a "receive" box is left
    // alone here.
    class_replacemethod(c, (method)receive_ui_objectspecific_enumerate, "objectspecific_enumerate",
                        ATYPE_CANT, 0);
    class_replacemethod(c, (method)receive_ui_objectspecific_itemchosen,
                        "objectspecific_itemchosen", ATYPE_CANT, 0);
}

// All objects of a bus, in all open patchers.

struct through_context {
    through* bus;
    t_jpopupmenu* menu;
    // The entry at index i belongs to menu item i + 1, because item 0 has to mean that nothing was
    // chosen.
    std::vector<std::pair<symbol*, symbol*>> found; // by patcher and id: clocks run meanwhile
};

// The class name decides which structure to read the bus from, as the two have different layouts
// after it. Objects of other classes give null.
static through* bus_of(void* x) {
    symbol* name = object_classname(x);
    if (name == "send"_sym || name == "value"_sym)
        return ((send_object*)x)->bus; // "value" begins like "send"
    return name == "receive"_sym ? ((receive_object*)x)->bus : nullptr;
}

// Adds one box to the menu if its object is on the bus. At 256 entries it returns -1 and adds no
// more, which keeps the menu bounded.
static long through_search_fun(through_context* context, void* box) {
    if (context->found.size() == 256)
        return -1;
    void* x = isnewex(box) ? jbox_get_object(box) : nullptr;
    void* const patcher = patcher_around(x);
    if (!patcher || bus_of(x) != context->bus)
        return 0;
    // Must come before the menu item is added, since the item takes its number from the new size
    // of the list.
    context->found.emplace_back(jpatcher_patcherid((_jpatcher*)patcher), jbox_get_id(box));
    symbol* title = object_attr_getsym(patcher, "fulltitle"_sym);
    const std::string text = std::string(object_classname(x)->name) + ' ' +
                             through_getname(context->bus)->name + " (" +
                             (title ? title->name : "") + ')';
    jpopupmenu_additem(context->menu, (int)context->found.size(), text.c_str(), nullptr, 0, 0,
                       nullptr);
    return 0;
}

static long through_search(void* patcher, through_context* context) {
    // The flag asks for boxes, which is what the callback expects as its second argument.
    object_method(patcher, "iterate"_sym, through_search_fun, context, PI_WANTBOX, 0);
    return 0;
}

static void through_ui_dblclick(through* bus) {
    through_context context = {bus, jpopupmenu_create(), {}};
    jpopupmenu_setstandardstyle(context.menu, 1, 0, 0);
    int x, y;
    jmouse_getposition_global(&x, &y);
    patcher_eachdo((method)through_search, &context);
    const long count = (long)context.found.size();
    // With nothing found no menu is shown, and 0 counts as no choice.
    const long chosen = count ? jpopupmenu_popup(context.menu, {double(x), double(y)}, 0) : 0;
    if (chosen > 0 && chosen <= count) {
        const auto& [patcher, id] = context.found[(size_t)chosen - 1];
        // The box is looked up afresh by its ids, since it may have been deleted while the menu
        // was open. Then the result is null and nothing is shown.
        void* box = jpatcher_getboxfromid(jpatcher_frompatcherid(patcher), id);
        if (box)
            object_show(1, &box, nullptr);
    }
    // Reached on all paths, also when nothing was found or chosen.
    jpopupmenu_destroy(context.menu);
}

extern "C" void through_ui_initclass() {
    // This class is registered under "nobox", not under "box" like the two above, as a bus has no
    // box of its own.
    if (zubclass* c = class_findbyname("nobox"_sym, "through"_sym))
        class_replacemethod(c, (method)through_ui_dblclick, "dblclick", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
