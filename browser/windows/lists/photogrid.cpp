/*
 * Fills a grid of pictures from a controller object and passes what happens on the tiles back to
 * it as messages. A refresh empties the grids, asks for the number of results and sets a qelem,
 * whose function then fetches one result in each turn until all are there. Without a controller,
 * files come in by "additem" or by drag and drop. A box may have several views: new pictures go to
 * all of them, while the selection is that of the newest. The box attaches itself to its view,
 * controller and image supplier, and drops its pointer to one when notified that it is freed.
 */
#include "browser/windows/lists/photogrid.h"

#include "browser/windows/lists/PhotoGrid2Component.h"
#include "browser/windows/lists/ask.h"
#include "browser/windows/lists/rowgestures.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jdrag.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <type_traits>

static zubclass* s_class;

// When the newest view has gone, the one before it answers.
static PhotoGrid2Component* shown(const _photogrid2* x) {
    // The others are a stack with the latest at its end. If they are A and B, and B has gone too,
    // the first turn takes B, finds it null, and the second takes A.
    while (!*x->component && !x->others->empty()) {
        *x->component = x->others->back();
        x->others->pop_back();
    }
    return *x->component;
}

// Calling shown first moves an older view up if the newest has gone, so no view is changed twice.
// Views that have gone are skipped.
template <class Change> static void change_all(_photogrid2* x, Change change) {
    if (PhotoGrid2Component* const newest = shown(x))
        change(*newest);
    for (const auto& each : *x->others)
        if (each)
            change(*each);
}

// --- Results, one in each turn, so that the window stays at work while many arrive

static void add_result(_photogrid2* x, _dictionary* result) {
    symbol *filename = nullptr, *path = nullptr;
    // The lookups return nonzero when they fail: a result without a file name or a folder is left
    // out.
    if (dictionary_getsym(result, "filename"_sym, &filename) ||
        dictionary_getsym(dictionary_in(result, "metadata"_sym), "path"_sym, &path))
        return;
    // The folder "/Pictures" and the file "a.png" give "/Pictures/a.png", which path_frompathname
    // splits into a folder id and a name. The length has to stay below PATH_NAME_SIZE to leave
    // room for the final zero.
    const std::string joined = std::string(path->name) + "/" + filename->name;
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (joined.size() < PATH_NAME_SIZE && !path_frompathname(joined.c_str(), &folder, name))
        change_all(x, [&](auto& grid) { grid.addItem(name, folder); });
}

// Adds one result and sets its own qelem again. With a count of 2, two calls add results 0 and 1,
// and the third reports that all are there; with 0 the first call does. If the view or the
// controller goes, the chain ends without that report.
static void photogrid2_populate(_photogrid2* x) {
    if (!shown(x) || !x->controller)
        return;
    if (x->next >= x->count) {
        object_notify(x, "results_refreshed"_sym, nullptr);
        return;
    }
    add_result(x, (_dictionary*)ask(x->controller, "getnthresult"_sym, x->next));
    ++x->next;
    qelem_set(x->populate);
}

static void do_refresh(_photogrid2* x) {
    if (!shown(x) || !x->controller)
        return;
    change_all(x, [](auto& grid) {
        grid.content.clear();
        grid.setViewPosition(0, 0);
    });
    // The controller writes a long, which is narrower than the int64_t field on some platforms, so
    // it gets a local to write to.
    long count = 0;
    ask(x->controller, "results_count"_sym, &count);
    x->count = count;
    // There is one qelem for the box, so a filling still under way goes on from 0 with the new
    // count instead of running beside a second one.
    x->next = 0;
    qelem_set(x->populate);
    ask(x->controller, "results_itemselected"_sym, -1L);
}

static void photogrid2_refresh(_photogrid2* x) {
    defer(x, (method)do_refresh, nullptr, 0, nullptr);
}

// --- Pictures without a controller

static void do_additem(_photogrid2* x, symbol* file) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // A longer name is refused rather than cut, because a cut one could name another file.
    if (!shown(x) || strlen(file->name) >= sizeof(name))
        return;
    strncpy_zero(name, file->name, sizeof(name));
    // Returns 0 when the file was found. It writes to the name, hence the copy; with no list of
    // types it accepts a file of any type.
    if (!locatefile_extended(name, &folder, &type, nullptr, 0))
        change_all(x, [&](auto& grid) { grid.addItem(name, folder); });
}

static void photogrid2_additem(_photogrid2* x, symbol* file) {
    defer(x, (method)do_additem, file, 0, nullptr);
}

static long photogrid2_acceptsdrag(_photogrid2* x, _jdrag* drag, void*) {
    if (x->controller)
        return 0;
    jdrag_add(drag, x, "additem"_sym, str_tr("Add Picture"), nullptr);
    return 1;
}

static void photogrid2_dragdrop(_photogrid2* x, _jdrag* drag, void*) {
    object_method(x, "dragexit"_sym); // it is highlighted no more
    // Made into symbols because the adding is deferred, and the drag's own strings may be gone by
    // then.
    for (long i = 0; i < jdrag_itemcount(drag); ++i)
        photogrid2_additem(x, gensym(jdrag_getitemstring(drag, i, 0, 0)));
}

// --- What tiles tell, for the controller

static void photogrid2_mouse(_photogrid2* x, long index, long clicks, long down) {
    // Releases aren't passed on. A press with a click count of 1 selects, one with 2 or more is a
    // double click.
    if (down)
        ask(x->controller, clicks < 2 ? "results_itemselected"_sym : "results_itemdblclick"_sym,
            index);
}

// The message is a template argument, so that each use is a plain function with an address for the
// message table. The argument types are spelled out there, because the cast to method leaves
// nothing to deduce them from.
template <symbol_text message, class... Arguments>
static void forward(_photogrid2* x, Arguments... arguments) {
    ask(x->controller, operator""_sym<message>(), arguments...);
}

static void photogrid2_gettext(_photogrid2* x, long index, const char** title,
                               const char** subtitle) {
    char tofree = 0; // nobody asks for that here: the texts are the controller's
    ask(x->controller, "results_getitem"_sym, index, 0L, title, nullptr, subtitle, &tofree);
}

static void photogrid2_dragstart(_photogrid2* x) {
    ask(x->controller, "enableclickscreen"_sym, 0L);
}

static void photogrid2_dragend(_photogrid2* x) {
    ask(x->controller, "enableclickscreen"_sym, 1L);
}

static void photogrid2_refreshpreview(_photogrid2* x) {
    if (shown(x))
        shown(x)->content.invalidatePreview();
}

// --- Views

static void photogrid2_newpatcherview(_photogrid2* x, void* view) {
    // The new grid starts with the items of the newest one, so nothing has to be fetched again.
    // That one goes to the end of the others, where shown finds it first.
    PhotoGrid2Component* const before = shown(x);
    auto made = std::make_unique<PhotoGrid2Component>(x);
    if (before) {
        made->content.addItemsOf(before->content);
        x->others->emplace_back(before);
    }
    *x->component = give_to_view(view, x, std::move(made));
}

// Nothing to do: the SafePointers turn null with their component, and shown and change_all cope
// with that.
static void photogrid2_freepatcherview(_photogrid2*, void*) {
}

static void forget(_photogrid2* x, object*& attached) {
    // The field is null before the detaching, so nothing that happens meanwhile finds the old
    // pointer in it.
    if (object* const before = std::exchange(attached, nullptr))
        object_detach_byptr(x, before);
}

// Attached, the box hears in photogrid2_notify when the object is freed. With null it just lets go
// of the one before.
static void follow(_photogrid2* x, object*& attached, object* now) {
    forget(x, attached);
    attached = now;
    if (now)
        object_attach_byptr_register(x, now, "nobox"_sym);
}

static void photogrid2_patcherview_vis(_photogrid2* x, object* view) {
    follow(x, x->view, view);
}

static void photogrid2_patcherview_invis(_photogrid2* x, object* view) {
    // Another view may have become visible since, and that one has to stay followed.
    if (x->view == view)
        forget(x, x->view);
}

static void* photogrid2_notify(_photogrid2* x, symbol* name, symbol* message, void* sender,
                               void* data) {
    // Separate tests, because the controller may be the image supplier as well. The pointers are
    // just cleared, without detaching from an object that is going away.
    if (message == "free"_sym) {
        if (sender == x->controller) {
            // A filling that is under way would ask the controller next.
            qelem_unset(x->populate);
            x->controller = nullptr;
        }
        if (sender == x->imagesupplier)
            x->imagesupplier = nullptr;
        if (sender == x->view)
            x->view = nullptr;
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

// --- Attributes

static long get_selected(_photogrid2* x, void*, long* count, atom** atoms) {
    return give_rows(shown(x) ? shown(x)->content.getSelection() : juce::SparseSet<int>(), count,
                     atoms);
}

static long set_selected(_photogrid2* x, void*, long count, atom* atoms) {
    if (shown(x))
        shown(x)->content.setSelectedItems(rows_named(count, atoms));
    return KERR_NONE;
}

static long set_imagesupplier(_photogrid2* x, void*, long count, atom* atoms) {
    auto* const supplier = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    // Controller and supplier may be one object, which is then attached once for both: the
    // supplier takes the pointer and relies on the controller's attachment.
    if (supplier == x->controller) { // which is followed already
        forget(x, x->imagesupplier);
        x->imagesupplier = supplier;
    } else if (supplier != x->imagesupplier) {
        // Cleared by hand, or follow would detach the box from its controller.
        if (x->imagesupplier == x->controller)
            x->imagesupplier = nullptr;
        follow(x, x->imagesupplier, supplier);
    }
    return KERR_NONE;
}

// A grid that is filled follows at once.
static void look_changed(_photogrid2* x) {
    // The pointer is made in photogrid2_new; a setter that runs before that must not get to the
    // views.
    if (x->component)
        change_all(x, [](auto& grid) { grid.lookChanged(); });
}

// One setter for each field it is given, which converts to that field's type. Without a value it
// stores 0.
template <auto field> static long set_look(_photogrid2* x, void*, long count, atom* atoms) {
    x->*field = (std::remove_reference_t<decltype(x->*field)>)(count > 0 ? atom_getlong(atoms) : 0);
    look_changed(x);
    return KERR_NONE;
}

static long set_imagebgcolor(_photogrid2* x, void* attribute, long count, atom* atoms) {
    const long code = jgraphics_attr_setrgba(x, attribute, count, atoms);
    look_changed(x);
    return code;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(_photogrid2, name)
    const attributerow rows[] = {
        {.name = "controllername", .type = "symbol", .offset = FIELD(controllername)},
        {.name = "bgcolor",
         .type = "float64",
         .offset = FIELD(bgcolor),
         .set = jgraphics_attr_setrgba,
         .size = 4,
         .marks = "paint invisible"},
        {.name = "imagebgcolor",
         .type = "float64",
         .offset = FIELD(imagebgcolor),
         .set = on_main<set_imagebgcolor, _photogrid2>,
         .size = 4,
         .marks = "paint invisible"},
        {.name = "kind", .type = "symbol", .offset = FIELD(kind)},
        {.name = "itemsize",
         .type = "long",
         .offset = FIELD(itemsize),
         .set = on_main<set_look<&_photogrid2::itemsize>, _photogrid2>},
        {.name = "centeringmode",
         .type = "char",
         .offset = FIELD(centeringmode),
         .set = on_main<set_look<&_photogrid2::centeringmode>, _photogrid2>},
        {.name = "scalingmode",
         .type = "char",
         .offset = FIELD(scalingmode),
         .set = on_main<set_look<&_photogrid2::scalingmode>, _photogrid2>},
        {.name = "playpreview", .type = "char", .offset = FIELD(playpreview)},
        {.name = "imagesupplier",
         .type = "object",
         .offset = FIELD(imagesupplier),
         .set = set_imagesupplier},
        {.name = "readpending", .type = "char", .offset = FIELD(readpending)},
        {.name = "multiselect", .type = "char", .offset = FIELD(multiselect)},
        {.name = "selected", .type = "long", .get = get_selected, .set = set_selected},
    };
#undef FIELD
    for (attributerow row : rows) {
        if (!row.marks)
            row.marks = "invisible"; // whoever makes the box sets them
        class_addrow(c, row);
    }
}

// --- Life

static void photogrid2_free(_photogrid2* x) {
    // Keeps the loop below from detaching twice from the same object.
    if (x->imagesupplier == x->controller)
        x->imagesupplier = nullptr;
    for (object** each : {&x->view, &x->controller, &x->imagesupplier})
        forget(x, *each);
    // Freed before the box, so that a pending turn can't run on it afterwards.
    qelem_free(x->populate);
    jbox_free(&x->box);
    delete x->component;
    delete x->others;
}

static void* photogrid2_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<_photogrid2>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<PhotoGrid2Component>;
    x->others = new std::vector<juce::Component::SafePointer<PhotoGrid2Component>>;
    x->kind = x->controllername = ps_;
    x->itemsize = 80;
    x->centeringmode = x->multiselect = 1;
    x->populate = qelem_new(x, (method)photogrid2_populate);
    // Comes after the defaults, so that attributes given at creation win, and after the pointers,
    // which setters use.
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    // The name is resolved here and nowhere else: setting "controllername" later doesn't change
    // the controller.
    if (x->controllername->thing)
        follow(x, x->controller, (object*)x->controllername->thing);
    jbox_ready(&x->box);
    return x;
}

void photogrid2_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        boxclass_new<_photogrid2>("photogrid", photogrid2_new, photogrid2_free, "0. 0. 200. 200.");
    add_attributes(c);
    const messagerow messages[] = {
        {"notify", (method)photogrid2_notify},
        {"patcherview_vis", (method)photogrid2_patcherview_vis},
        {"patcherview_invis", (method)photogrid2_patcherview_invis},
        {"newpatcherview", (method)photogrid2_newpatcherview},
        {"freepatcherview", (method)photogrid2_freepatcherview},
        {"additem", (method)photogrid2_additem, {ATYPE_SYM}},
        {"acceptsdrag", (method)photogrid2_acceptsdrag},
        {"dragdrop", (method)photogrid2_dragdrop},
        {"refresh", (method)photogrid2_refresh, {}},
        {"mouse", (method)photogrid2_mouse},
        {"mousetrack", (method)forward<"results_displayinfo", long>},
        {"getdrag", (method)forward<"results_getdrag", long, object**>},
        {"gettext", (method)photogrid2_gettext},
        {"refreshpreview", (method)photogrid2_refreshpreview},
        {"contextmenu", (method)forward<"results_contextmenu", long, long>},
        {"getcontextmenu", (method)forward<"results_getcontextmenu", long, long*, symbol***>},
        {"dragstart", (method)photogrid2_dragstart},
        {"dragend", (method)photogrid2_dragend},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
