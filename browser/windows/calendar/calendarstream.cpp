// "calendarstream": a box with the latest events of the calendar, grouped by age.
//
// It finds the calendar where the calendar's window leaves it. Its rows are those of a model, which
// keeps pointers to events, and takes them anew when the calendar has changed.
#include "browser/lessons/calendarevents.h"
#include "browser/windows/calendar/CalendarStreamComponent.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <array>
#include <set>

namespace {

// --- The model

struct calendarstream_datamodel {
    object header;
    object* calendar;
    object* client; // the box
    // Made by model_new and deleted by model_free. The events are borrowed: deleting the lists
    // leaves them alone, and a pointer is good until the calendar next changes.
    std::array<std::vector<datedevent*>, calendar_ages>* lists;
};

zubclass* s_modelclass;

// Symbols are compared by address. A category that is none of the ages yields the first list, so
// the reference is valid for whatever is asked.
std::vector<datedevent*>& list_of(calendarstream_datamodel* x, const symbol* category) {
    size_t index = 0;
    for (long i = 0; i < calendar_ages; ++i)
        if (calendar_getage(i) == category)
            index = (size_t)i;
    return (*x->lists)[index];
}

// Answers null for an index below 0 or past the end, which can happen when a row is asked for
// after its list has shrunk.
datedevent* event_at(calendarstream_datamodel* x, const symbol* category, long index) {
    const std::vector<datedevent*>& list = list_of(x, category);
    return index >= 0 && (size_t)index < list.size() ? list[(size_t)index] : nullptr;
}

// Each event stands in the first list that has it.
void update(calendarstream_datamodel* x) {
    // Shared by all the ages, because their ranges may overlap: an event found in ranges 0 and 1
    // is kept in list 0, as the second insert reports that it is already there.
    std::set<const datedevent*> seen;
    for (long i = 0; i < calendar_ages; ++i) {
        std::vector<datedevent*>& list = (*x->lists)[(size_t)i];
        // Emptied even without a calendar, so no pointer to an event outlives the calendar that
        // gave it.
        list.clear();
        symbol* const age = calendar_getage(i);
        const auto count =
            x->calendar ? (long)object_method(x->calendar, "numitemsinrange"_sym, age) : 0;
        for (long n = 0; n < count; ++n) {
            datedevent* event = nullptr;
            object_method(x->calendar, "getnthiteminrange"_sym, age, n, &event);
            if (event && seen.insert(event).second)
                list.push_back(event);
        }
    }
}

void* model_new(object* client) {
    auto* const x = (calendarstream_datamodel*)object_alloc(s_modelclass);
    if (!x)
        return nullptr;
    x->client = client;
    // Has to exist before update, which writes into it. Making the model fills the lists but sends
    // the client no refresh, since the box is still being built at that point.
    x->lists = new std::array<std::vector<datedevent*>, calendar_ages>;
    object_follow(x, x->calendar, "##calhack##"_sym->thing);
    update(x);
    return x;
}

void model_free(calendarstream_datamodel* x) {
    // The calendar is let go before the lists are deleted. A message arriving in between would
    // make update write into freed memory.
    object_follow(x, x->calendar, nullptr);
    delete x->lists;
}

// When the calendar is freed, its pointer is cleared first, so update empties the lists instead of
// asking an object that is going away. After a change the pointers are fetched anew. The client is
// told last, because its tree then reads these lists.
void model_notify(calendarstream_datamodel* x, symbol*, symbol* message, void* sender, void*) {
    if (sender != x->calendar || (message != "modified"_sym && message != "free"_sym))
        return;
    if (message == "free"_sym)
        x->calendar = nullptr;
    update(x);
    if (x->client)
        object_method(x->client, "refresh"_sym);
}

long getnumcategories(calendarstream_datamodel*) {
    return calendar_ages;
}

// The age symbol serves as the category's key: the tree hands it back to the other methods, where
// list_of turns it into an index again.
symbol* getcategoryreference(calendarstream_datamodel*, long index) {
    return calendar_getage(index);
}

long getnumitemsforcategory(calendarstream_datamodel* x, symbol* category) {
    return (long)list_of(x, category).size();
}

// The text points into the event's own name and is not a copy, so it lasts no longer than the
// event. For an index without an event both results stay as the caller set them.
void getitemincategory(calendarstream_datamodel* x, symbol* category, long index, const char** text,
                       symbol** kind) {
    if (datedevent* const event = event_at(x, category, index)) {
        *text = event->name.c_str();
        *kind = calendar_getfilekind(event);
    }
}

void getcategoryheadername(calendarstream_datamodel*, symbol* category, const char** text) {
    g_upcalls.localize_lookupstring("datenames"_sym, category, text);
}

void getcategoryheadericon(calendarstream_datamodel*, const char** text) {
    *text = "";
}

void categoryitemclicked(calendarstream_datamodel*, symbol*, long) {
}

// What opens records an event, and so frees this one.
void categoryitemdoubleclicked(calendarstream_datamodel* x, symbol* category, long index) {
    // The path is copied into a temporary that lives until the call returns, whatever happens to
    // the event meanwhile. Nothing may read the event after this call.
    if (const datedevent* const event = event_at(x, category, index))
        calendar_openfile(std::string(event->pathname), event->type);
}

// Answers 0 for each item and leaves both symbols untouched.
long getdragdescription(calendarstream_datamodel*, symbol*, long, symbol**, symbol**) {
    return 0;
}

void calendarstream_datamodel_initclass() {
    // ATYPE_CANT leaves the argument untyped, so the box pointer given to object_new reaches
    // model_new as it is.
    zubclass* const c = class_new("calendarstream_datamodel", (method)model_new, (method)model_free,
                                  sizeof(calendarstream_datamodel), nullptr, ATYPE_CANT, 0);
    class_addmessages(c, {
                             {"notify", (method)model_notify},
                             {"getnumcategories", (method)getnumcategories},
                             {"getcategoryreference", (method)getcategoryreference},
                             {"getnumitemsforcategory", (method)getnumitemsforcategory},
                             {"getitemincategory", (method)getitemincategory},
                             {"getcategoryheadername", (method)getcategoryheadername},
                             {"getcategoryheadericon", (method)getcategoryheadericon},
                             {"categoryitemclicked", (method)categoryitemclicked},
                             {"categoryitemdoubleclicked", (method)categoryitemdoubleclicked},
                             {"getdragdescription", (method)getdragdescription},
                         });
    class_register("nobox"_sym, c);
    s_modelclass = c;
}

// --- The box

struct calendarstream {
    _jbox box;
    // The view owns the component; this pointer turns null when the component is deleted. Each use
    // therefore tests it first, and deleting the pointer does not delete the component.
    juce::Component::SafePointer<CalendarStreamComponent>* component; // in the newest view
    object* model;
    symbol* dragrole;
    symbol* name;
    object* view; // that shows it, or null
    object* calendar;
};

zubclass* s_class;

// Ownership of the component passes to the view. The component is given the model directly, so its
// rows are read without going through the box.
void calendarstream_newpatcherview(calendarstream* x, void* view) {
    *x->component =
        give_to_view(view, x, std::make_unique<CalendarStreamComponent>(&x->box, view, x->model));
}

void calendarstream_freepatcherview(calendarstream*, void*) { // the view takes the tree along
}

void calendarstream_patcherview_vis(calendarstream* x, object* view) {
    object_follow(x, x->view, view);
}

void calendarstream_patcherview_invis(calendarstream* x, object* view) {
    // With several views, another one may have become the shown view since. If A and then B became
    // visible, hiding A must not let go of B.
    if (x->view == view)
        object_follow(x, x->view, nullptr);
}

// The row height is a global that all these boxes share. It is stored before the component is
// told, because rowHeightChanged carries no value. Without a component the height still holds for
// the next one.
void calendarstream_size(calendarstream* x, double height) {
    g_calendarstream_rowheight = height;
    if (CalendarStreamComponent* const shown = *x->component)
        shown->rowHeightChanged();
    jbox_redraw(&x->box);
}

// Sent by the model once its lists are up to date. The tree has to be rebuilt then, as its rows
// may stand for events that are gone.
void calendarstream_refresh(calendarstream* x) {
    if (CalendarStreamComponent* const shown = *x->component)
        shown->regenerateTree();
    jbox_redraw(&x->box);
}

symbol* calendarstream_getname(const calendarstream* x) {
    return x->name;
}

void calendarstream_setname(calendarstream* x, symbol* name) {
    x->name = name;
}

void* calendarstream_notify(calendarstream* x, symbol* name, symbol* message, void* sender,
                            void* data) {
    if (message == "free"_sym)
        object_forget(sender, {&x->view});
    return jbox_notify(&x->box, name, message, sender, data);
}

// Refuses to make a box while no calendar is left under the agreed symbol, so the window has to
// put it there first. The component pointer and the model are set before facebox_ready, as a new
// view uses both.
void* calendarstream_new(symbol*, long count, atom* atoms) {
    auto* const x =
        "##calhack##"_sym->thing ? facebox_new<calendarstream>(s_class, count, atoms) : nullptr;
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<CalendarStreamComponent>;
    x->model = (object*)object_new("nobox"_sym, "calendarstream_datamodel"_sym, x);
    x->name = x->dragrole = ps_;
    facebox_ready(x, count, atoms);
    return x;
}

void calendarstream_free(calendarstream* x) {
    // The view is let go first, so that its end no longer reports to this box. The model can be
    // null if its creation failed, hence the test below.
    object_follow(x, x->view, nullptr);
    jbox_free(&x->box); // the views' trees ask the model until then
    if (x->model)
        object_free(x->model);
    delete x->component;
}

} // namespace

void calendarstream_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<calendarstream>("calendarstream", calendarstream_new,
                                                     calendarstream_free, "0. 0. 200. 200.");
    class_addrow(c, {.name = "dragrole",
                     .type = "symbol",
                     .offset = offsetof(calendarstream, dragrole),
                     .marks = "invisible"});
    class_addrow(c, {.name = "calendar",
                     .type = "object",
                     .flags = ATTR_FLAG_USER_NOSET,
                     .offset = offsetof(calendarstream, calendar),
                     .marks = "invisible"});
    class_addmessages(c, {
                             {"notify", (method)calendarstream_notify},
                             {"newpatcherview", (method)calendarstream_newpatcherview},
                             {"freepatcherview", (method)calendarstream_freepatcherview},
                             {"patcherview_vis", (method)calendarstream_patcherview_vis},
                             {"patcherview_invis", (method)calendarstream_patcherview_invis},
                             {"size", (method)calendarstream_size, {ATYPE_FLOAT}},
                             {"refresh", (method)calendarstream_refresh},
                             {"getname", (method)calendarstream_getname},
                             {"setname", (method)calendarstream_setname},
                         });
    class_register("box"_sym, c);
    s_class = c;
    // The model's class has no guard of its own against a second registration; the test at the top
    // of this function covers both.
    calendarstream_datamodel_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
