/*
 * Shows the posts of a store as a list, with one component for each patcher view and a single
 * model behind them. The store's messages arrive in zubviewerbox_notify and go on to hear_store,
 * which first brings the model up to date and then refreshes the components. Filters live in the
 * model but the selection lives in a component as row numbers, so a change of filter has to carry
 * the selection over. Messages such as int or list are posted to the store as text. The box uses
 * the console's store or one of its own, and the model, built on that store, must be gone before
 * the store is released.
 */
#include "ui/console/zubviewerbox.h"

#include "graphics/fonts.h"
#include "graphics/themecolor.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/messaging/post.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "ui/console/EventViewerComponent.h"
#include "ui/console/ZubWindowEventViewerModel.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindowcontroller.h"
#include "view/boxcontents/showninviews.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/popupmenu.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <string>
#include <unordered_set>
#include <utility>

static zubclass* s_class;

// State kept per box about its views and the one mark made for the row under the mouse.
// hoverobject is only compared and may point to something that has gone.
struct zubviewerbox_views {
    ShownInViews<EventViewerComponent> components;
    void* hoverobject = nullptr; // whose box is marked, as the mouse is over its row
    // Turns null by itself when the canvas is deleted, so zubviewerbox_tinge does not send a fade
    // to a view that has gone.
    juce::Component::SafePointer<PatcherComponent> hovercanvas;
    long hovertinge = 0;
};

// Rows are selected in one view only, as a rule the only one.
static EventViewerComponent* component_of(_zubviewerbox* x) {
    // Each component visited overwrites the one before, so with several views the last one counts.
    // Without a view the result is null, which callers have to expect.
    EventViewerComponent* found = nullptr;
    x->views->components.each([&](EventViewerComponent& component) { found = &component; });
    return found;
}

void zubviewerbox_refresh(_zubviewerbox* x) {
    x->views->components.each([](EventViewerComponent& component) { component.refresh(); });
}

void zubviewerbox_scrolltoend(_zubviewerbox* x) {
    x->views->components.each([](EventViewerComponent& component) { component.scrollToEnd(true); });
}

void zubviewerbox_setfont(_zubviewerbox* x, symbol* name, double size) {
    // The model gets the font first, since fontChanged hands none to the components.
    x->model->setFont(find_font(name, 0, 0, size, false));
    x->views->components.each([](EventViewerComponent& component) { component.fontChanged(); });
}

// --- Colours

enum color {
    BACKGROUND,
    STRIPE,
    ERROR1,
    ERROR2,
    WARNING1,
    WARNING2,
    POST_TEXT,
    ERROR_TEXT,
    WARNING_TEXT,
    BUG_TEXT,
    POST_NAME,
    HIGHLIGHTED_NAME,
    SELECTION,
    COLORS
};
// A colour added to the enum without a larger colors array in the box would otherwise be written
// past its end.
static_assert(COLORS == std::extent_v<decltype(_zubviewerbox::colors)>);

// One entry for each value of the enum above, in its order. The theme name gives the starting
// colour and the link in zubviewerbox_new; name and label make the attribute in add_attributes.
static const struct {
    const char *name, *theme, *label;
} s_colors[COLORS] = {
    {"bgcolor", "inspector_background", "Background Color"},
    {"stripe2", "refbar_stripe2", "Stripe Color"},
    {"errorbg1", "zubwindow_errorbackground", "Error Background Color"},
    {"errorbg2", "zubwindow_errorbackground2", "Error Stripe Color"},
    {"warnbg1", "zubwindow_warningbackground1", "Warning Background Color"},
    {"warnbg2", "zubwindow_warningbackground2", "Warning Stripe Color"},
    {"posttext", "zubwindow_posttext", "Text Color"},
    {"errortext", "zubwindow_errortext", "Error Text Color"},
    {"warntext", "zubwindow_warningtext", "Warning Text Color"},
    {"bugtext", "zubwindow_bugtext", "Bug Text Color"},
    {"postobject", "zubwindow_postobject", "Object Name Color"},
    {"hilitetext", "zubwindow_postobject_hilite", "Highlighted Object Name Color"},
    {"selectionbg", "zubwindow_selection_background", "Selection Color"},
};

// An index without a row counts as an ordinary post, so the colour methods still have a valid kind
// to work with.
static int kind_of(const _zubviewerbox* x, long index) {
    const Postrow* const row = x->model->getRow((int)index);
    return row ? row->kind : (int)POST_KIND_POST;
}

static void zubviewerbox_background(_zubviewerbox* x, long row, _jrgba* result) {
    // Odd rows take the colour after the even one: row 3 with an error gives ERROR1 + 1, which is
    // ERROR2. Kinds other than post and error share the warning pair, so a bug differs from a
    // warning in its text colour only.
    const int kind = kind_of(x, row);
    const int even = kind == POST_KIND_POST    ? BACKGROUND
                     : kind == POST_KIND_ERROR ? ERROR1
                                               : WARNING1;
    *result = x->colors[even + row % 2];
}

static color text_color(int kind) {
    return kind == POST_KIND_POST      ? POST_TEXT
           : kind == POST_KIND_ERROR   ? ERROR_TEXT
           : kind == POST_KIND_WARNING ? WARNING_TEXT
                                       : BUG_TEXT;
}

static void zubviewerbox_textcolor(_zubviewerbox* x, long row, _jrgba* result) {
    *result = x->colors[text_color(kind_of(x, row))];
}

static void zubviewerbox_name_textcolor(_zubviewerbox* x, long row, _jrgba* result,
                                        _jrgba* highlighted) {
    // Only ordinary posts have a colour of their own for the name; for other kinds it matches the
    // text. The highlighted colour does not depend on the kind.
    const int kind = kind_of(x, row);
    *result = x->colors[kind == POST_KIND_POST ? POST_NAME : text_color(kind)];
    *highlighted = x->colors[HIGHLIGHTED_NAME];
}

// --- Rows

static std::vector<Postrow*> chosen(_zubviewerbox* x, auto choose) {
    // Walks the model's rows in list order until getRow gives null, so no count is needed. The
    // const is cast away because the store's remove and the other users of these lists take plain
    // pointers.
    std::vector<Postrow*> rows;
    for (int i = 0; auto* const row = const_cast<Postrow*>(x->model->getRow(i)); ++i)
        if (choose(i, row))
            rows.push_back(row);
    return rows;
}

std::vector<Postrow*> zubviewerbox_makeselectedarray(_zubviewerbox* x) {
    EventViewerComponent* const component = component_of(x);
    std::vector<Postrow*> rows;
    if (!component)
        return rows;
    // The list box knows row numbers only, so each is looked up in the model, in ascending order.
    // A number that no longer has a row is left out.
    const juce::SparseSet<int> selected = component->getListBox().getSelectedRows();
    for (int i = 0; i < selected.size(); ++i)
        if (const Postrow* const row = x->model->getRow(selected[i]))
            rows.push_back(const_cast<Postrow*>(row));
    return rows;
}

const Postrow* zubviewerbox_firstselected(_zubviewerbox* x) {
    EventViewerComponent* const component = component_of(x);
    // With nothing selected the list box answers -1, and that is what getRow is asked for.
    return component ? x->model->getRow(component->getListBox().getSelectedRow()) : nullptr;
}

std::vector<Postrow*> zubviewerbox_selectbyreferent(_zubviewerbox* x, void* poster) {
    // The cheap comparison of pointers comes first. A match also needs a referent that
    // postrow_getreferent still finds, so rows of an object that has gone are not taken.
    return chosen(x, [=](int, const Postrow* row) {
        return row->referent == poster && postrow_getreferent(row);
    });
}

std::vector<Postrow*> zubviewerbox_getshown(_zubviewerbox* x) {
    return chosen(x, [](int, const Postrow*) { return true; });
}

void zubviewerbox_deleteselectedrows(_zubviewerbox* x) {
    // Removes the rows from the store and not just from this list, so other boxes on a shared
    // store lose them as well.
    x->store->store->remove(zubviewerbox_makeselectedarray(x));
}

void zubviewerbox_selectallrows(_zubviewerbox* x) {
    x->views->components.each([x](EventViewerComponent& component) {
        // An empty list is skipped, as the range would run from 0 to -1. The last argument keeps
        // the list from scrolling to the selection.
        if (const int rows = x->model->getCachedNumRows())
            component.getListBox().selectRangeOfRows(0, rows - 1, true);
    });
}

static void copy(const std::string& text) {
    // Empty text leaves the clipboard as it was.
    if (!text.empty())
        systemclip_puttext_open(text.c_str(), (long)text.size());
}

void zubviewerbox_copyfromrows(const std::vector<Postrow*>& rows) {
    copy(zubwindow_gettext(rows));
}

// --- What is done in the list

static void zubviewerbox_rowdoubleclicked(_zubviewerbox* x, long index) {
    if (const Postrow* const row = x->model->getRow((int)index))
        postrow_reveal(row);
}

static void zubviewerbox_selectionchanged(_zubviewerbox* x) {
    if (x->controller)
        object_method(x->controller, "refreshcommands"_sym);
}

// Ids begin at 1, as the menu gives 0 when nothing is chosen, and act does nothing for that.
enum {
    ITEM_SHOW = 1,
    ITEM_SELECT,
    ITEM_FILTER,
    ITEM_COPYALL,
    ITEM_DELETEALL,
    ITEM_COPYSELECTED = 10
};

static void act(_zubviewerbox* x, int item, Postrow* poster) {
    // Looked up again, since the object may have gone while the menu was open. poster is the
    // caller's own copy of the row, so it can be read even if the row was removed from the store.
    void* const object = postrow_getreferent(poster);
    if (!object)
        return;
    if (item == ITEM_SHOW)
        postrow_reveal(poster);
    else if (item == ITEM_SELECT)
        postrow_select(poster);
    else if (item == ITEM_FILTER && x->controller)
        zubwindowcontroller_filter_helper(x->controller, 3, object);
    else if (item == ITEM_COPYALL)
        zubviewerbox_copyfromrows(zubviewerbox_selectbyreferent(x, object));
    else if (item == ITEM_DELETEALL)
        x->store->store->remove(zubviewerbox_selectbyreferent(x, object));
}

// While the menu is open, rows, objects and the box may go.
static void zubviewerbox_contextmenu(_zubviewerbox* x, const Postrow* row, long screenx,
                                     long screeny) {
    if (!x->showcontextmenu)
        return;
    // The text is gathered before the menu opens, so that it can be copied afterwards even if the
    // rows or the box have gone.
    const std::string selected = zubwindow_gettext(zubviewerbox_makeselectedarray(x));
    // A copy, as the row itself may be removed while the menu is open. A click beside the rows
    // gives an empty one.
    Postrow poster = row ? *row : Postrow{};
    const bool alive = postrow_getreferent(&poster);
    // Neither a living object nor selected text leaves nothing to offer, so no menu is opened.
    if (!alive && selected.empty())
        return;
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    const std::pair<int, const char*> items[] = {
        {ITEM_SHOW, "Show This Object"},
        {ITEM_SELECT, "Select This Object"},
        {ITEM_FILTER, "Filter By This Object"},
        {ITEM_COPYALL, "Copy All Output By This Object"},
        {ITEM_DELETEALL, "Delete All Output By This Object"},
    };
    for (const auto& [id, text] : items)
        if (alive && (id != ITEM_FILTER || x->controller))
            jpopupmenu_additem(menu, id, str_tr(text), nullptr, 0, 0, nullptr);
    if (!selected.empty())
        jpopupmenu_additem(menu, ITEM_COPYSELECTED, str_tr("Copy Selected Text"), nullptr, 0, 0,
                           nullptr);
    eventcontext_watch(x);
    // The rectangle ends at the height of the click, so the menu opens right there: for screeny
    // 200 it reaches from 190 to 200.
    const int item =
        jpopupmenu_popup_belowrect(menu, {(double)screenx, (double)screeny - 10, 10, 10}, 0);
    jpopupmenu_destroy(menu);
    const bool there = eventcontext_unwatch();
    // Copying needs only the local text and so works without the box. The other items use x and
    // are carried out only if the box is still there.
    if (item == ITEM_COPYSELECTED)
        copy(selected);
    else if (there)
        act(x, item, &poster);
}

// Marks the box of the row under the mouse, when the patcher in front has it.
static void zubviewerbox_tinge(_zubviewerbox* x, void* object) {
    // Being called again for the same object changes nothing, so moving the mouse within a row
    // does not restart the mark.
    zubviewerbox_views& views = *x->views;
    if (!x->controller || object == views.hoverobject || !x->controller->rootpatcherview)
        return;
    // The old mark is faded on the canvas where it was made, which need not be the one in front
    // now. Emptying hovercanvas keeps it from being faded twice.
    if (PatcherComponent* const canvas = std::exchange(views.hovercanvas, nullptr))
        object_method(canvas->getView(), "fadetinge"_sym, views.hovertinge, -1L);
    views.hoverobject = nullptr;
    auto* const view = (_patcherview*)zubwindowcontroller_getactivepatcherview(x->controller);
    // hoverobject stays null when the object's patcher is not in front, so a later call for the
    // same object tries again, for instance once its patcher has come forward.
    if (!view || !object || object_patcher(object) != view->patcher)
        return;
    atom one;
    atom_setobj(&one, object);
    // The number returned is kept because "fadetinge" needs it to take this mark away.
    views.hovertinge = (long)object_method(view, "tinge"_sym, 1L, &one, nullptr, 0L, 0L, 1L);
    views.hovercanvas = view->canvas;
    views.hoverobject = object;
}

// --- Filters

static juce::SparseSet<int> places_of(_zubviewerbox* x, const std::vector<Postrow*>& rows) {
    // Rows are recognised by address and not read through wanted, so pointers to rows that the
    // filter has hidden do no harm.
    const std::unordered_set<const Postrow*> wanted(rows.begin(), rows.end());
    juce::SparseSet<int> places;
    // Joins neighbours into ranges whose end is excluded. With rows 1, 2 and 4 of five wanted, i =
    // 3 closes {1, 3} and sets start to 4; i = 5 finds no row and closes {4, 5}.
    int start = 0; // of those that follow one another
    for (int i = 0;; ++i) {
        const Postrow* const row = x->model->getRow(i);
        if (row && wanted.count(row))
            continue;
        if (i > start)
            places.addRange({start, i});
        start = i + 1;
        // The test for the end comes last, so that a run reaching the last row is still added.
        if (!row)
            return places;
    }
}

// Selected rows stay so wherever they stand now: it is them that "Delete" is meant for.
template <class Filter> static void filter_rows(_zubviewerbox* x, Filter filter) {
    // Has to be taken before filter runs: the selection consists of row numbers, and afterwards
    // the same numbers may stand for other rows.
    const std::vector<Postrow*> selected = zubviewerbox_makeselectedarray(x);
    filter();
    // A selection can only have come from a component, so there is one here. Selected rows that
    // the filter now hides drop out of the selection.
    if (!selected.empty())
        component_of(x)->getListBox().setSelectedRows(places_of(x, selected));
    zubviewerbox_refresh(x);
}

void zubviewerbox_filterchanged(_zubviewerbox* x) {
    // To be called after kindfilter, classfilter or patcherfilter has been set in the model, since
    // setting them does not change the list by itself.
    filter_rows(x, [x] { x->model->filterChanged(); });
}

static void zubviewerbox_showonlyerrors(_zubviewerbox* x, long on) {
    // -1 means no filter by kind. The list is filtered anew only if the value really changes.
    const int kind = on ? POST_KIND_ERROR : -1;
    if (std::exchange(x->model->kindfilter, kind) != kind)
        zubviewerbox_filterchanged(x);
}

static void zubviewerbox_classfilter(_zubviewerbox* x, symbol* name, long clear) {
    // Clearing comes first, so one call can replace the whole filter, and with no name it just
    // empties it. The list follows once zubviewerbox_filterchanged is called, which lets a caller
    // add several classes before that.
    if (clear)
        x->model->classfilter.clear();
    if (name && name != ps_)
        x->model->classfilter.push_back(name);
}

static void zubviewerbox_patcherfilter(_zubviewerbox* x, object* patcher, long add, long single,
                                       long clear) {
    // Two separate filters are set here: with single it is onlypatcher, otherwise the list. clear
    // empties only the list and leaves onlypatcher alone. Taking a patcher away erases its first
    // entry and does nothing if it has none. As above, the rows shown are not filtered anew here.
    std::vector<object*>& filter = x->model->patcherfilter;
    if (clear)
        filter.clear();
    if (!patcher)
        return;
    if (single)
        x->model->onlypatcher = add ? patcher : nullptr;
    else if (add)
        filter.push_back(patcher);
    else if (const auto found = std::find(filter.begin(), filter.end(), patcher);
             found != filter.end())
        filter.erase(found);
}

static void zubviewerbox_textfilter(_zubviewerbox* x, const char* text) {
    filter_rows(x, [=] { x->model->setTextFilter(juce::String::fromUTF8(text)); });
}

static void* zubviewerbox_performfilter(_zubviewerbox* x, const Postrow* row) {
    // The number is packed into a pointer because that is what a message returns.
    return (void*)(long)x->model->performFilter(*row);
}

// --- Messages that become rows. Any thread.

static void post_text(_zubviewerbox* x, const std::string& text) {
    // The store is null once it has sent "free", and text that arrives after that is dropped.
    if (x->store)
        zubwindow_poststring(x->store, nullptr, POST_KIND_POST,
                             POSTFLAG_LINE | POSTFLAG_PART | POSTFLAG_SHOW, text.c_str());
}

static std::string text_of(long count, const atom* atoms) {
    // No atoms, a failed conversion or no text gives an empty string. The buffer that atom_gettext
    // hands over is released here, after its contents have been copied into result.
    long size = 0;
    char* text = nullptr;
    std::string result;
    if (count > 0 && !atom_gettext(count, atoms, &size, &text, 0) && text)
        result = text;
    sysmem_freeptr(text);
    return result;
}

static void zubviewerbox_bang(_zubviewerbox* x) {
    post_text(x, "bang");
}

static void zubviewerbox_int(_zubviewerbox* x, long value) {
    post_text(x, std::to_string(value));
}

static void zubviewerbox_float(_zubviewerbox* x, double value) {
    // Goes through an atom so that a single float is written just as it would be within a list.
    atom number;
    atom_setfloat(&number, value);
    post_text(x, text_of(1, &number));
}

static void zubviewerbox_list(_zubviewerbox* x, symbol*, long count, atom* atoms) {
    post_text(x, text_of(count, atoms));
}

static void zubviewerbox_anything(_zubviewerbox* x, symbol* selector, long count, atom* atoms) {
    // The selector "foo" with 1 and 2 gives "foo 1 2". The space is left out when there is nothing
    // on one side of it.
    const bool both = *selector->name && count > 0;
    post_text(x, selector->name + std::string(both ? " " : "") + text_of(count, atoms));
}

// --- Views, and what the store tells

static void zubviewerbox_newpatcherview(_zubviewerbox* x, void* view) {
    // The controller's settings go into the model before the component exists, so the view starts
    // out with the right filter and time display.
    if (x->controller) {
        x->model->kindfilter = x->controller->onlyerrors ? POST_KIND_ERROR : -1;
        x->model->setShowTimes(x->controller->showtimestamps);
    }
    x->views->components.add(view, x, std::make_unique<EventViewerComponent>(*x->model));
}

static void zubviewerbox_freepatcherview(_zubviewerbox* x, void* view) {
    x->views->components.remove(view);
}

// Has the form that defer_low calls, hence the unused arguments. Scrolling follows the refresh, so
// that the end it goes to is that of the current rows.
static void refresh_later(_zubviewerbox* x, symbol*, long, atom*) {
    zubviewerbox_refresh(x);
    if (x->autoscroll || (x->controller && x->controller->now))
        zubviewerbox_scrolltoend(x);
}

static void zubviewerbox_patcherview_vis(_zubviewerbox* x, void*) {
    defer_low(x, (method)refresh_later, nullptr, 0, nullptr);
}

static void hear_store(_zubviewerbox* x, symbol* message) {
    if (message == "add"_sym) {
        // Counted before the new rows are added, to know where the old ones ended. With 10 rows
        // before, the refresh starts at row 9; with none, max keeps it at 0.
        const int before = x->model->getCachedNumRows();
        x->model->addNewRows();
        x->views->components.each([=](EventViewerComponent& component) {
            component.refresh(std::max(0, before - 1)); // the last one may have grown
        });
        if (x->autoscroll || (x->controller && x->controller->now))
            zubviewerbox_scrolltoend(x);
    } else if (message == "invalidate"_sym || message == "clear"_sym) {
        // The model has to drop its rows before the components refresh, or they would still draw
        // rows that have gone.
        x->model->rowsHaveGone();
        x->views->components.each([=](EventViewerComponent& component) {
            // After a clear the selected numbers would stand for whatever is posted next.
            // "invalidate" leaves the selection as it is.
            if (message == "clear"_sym)
                component.getListBox().deselectAllRows();
            component.refresh();
        });
    }
}

static void* zubviewerbox_notify(_zubviewerbox* x, symbol* name, symbol* message, void* sender,
                                 void* data) {
    // There is no model while jbox_new runs in zubviewerbox_new, nor once zubviewerbox_free has
    // deleted it. In both cases the message goes straight to the base box, as hear_store and the
    // font code need the model.
    if (!x->model)
        return jbox_notify(&x->box, name, message, sender, data);
    if (sender == x->store) {
        // Forgetting the store here keeps zubviewerbox_free from detaching from it or freeing it
        // later.
        if (message == "free"_sym) // the program ends
            x->store = nullptr;
        hear_store(x, message);
        return nullptr;
    }
    if (sender == x && message == "attr_modified"_sym) {
        auto* const changed = (symbol*)object_method(data, "getname"_sym);
        // The base box already holds the new name and size; they are passed on so that the model
        // and the rows follow.
        if (changed == "fontname"_sym || changed == "fontsize"_sym)
            zubviewerbox_setfont(x, x->box.fontname, x->box.fontsize);
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

// Two handlers from one template: the messages do not say which of the two happened, so the state
// is fixed when each is compiled.
template <bool on> static void zubviewerbox_focus(_zubviewerbox* x, void*) {
    x->focused = on;
    x->views->components.each([](EventViewerComponent& component) { component.repaint(); });
}

// --- Life

static void zubviewerbox_free(_zubviewerbox* x) {
    // The components refer to the model, so they have to go before it is deleted below.
    jbox_free(&x->box); // takes the components away
    if (x->controller)
        x->controller->viewerbox = nullptr;
    // The pointer is emptied as well, so that a notification during the rest of this function
    // passes by the model.
    delete std::exchange(x->model, nullptr);
    delete x->views;
    if (x->store) {
        // Detached first, so that freeing the store does not notify a half-freed box. A store
        // without ownqueue is left alone.
        object_detach_byptr(x, x->store);
        if (x->store->ownqueue)
            object_free(x->store);
    }
}

static void* zubviewerbox_new(symbol*, long count, atom* atoms) {
    _dictionary* const d = object_dictionaryarg(count, atoms);
    auto* const x = d ? (_zubviewerbox*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    // Made before jbox_new, because zubviewerbox_free, which follows a failure there, uses it.
    x->views = new zubviewerbox_views;
    if (jbox_new(&x->box, boxflag_noborder | boxflag_growboth | boxflag_highlight, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    // Theme colours go in first as defaults, so that colours saved in the dictionary can replace
    // them in the next step.
    for (int i = 0; i < COLORS; ++i)
        x->colors[i] = theme_color(gensym(s_colors[i].theme));
    attr_dictionary_process(x, d);
    for (const auto& each : s_colors)
        jcolor_linkcolor(x, gensym(each.theme), gensym(each.name));
    // Must come after the dictionary has been read, since globalzubwindow is set from it. If there
    // is no console, the box gets a store of its own even when the switch is on.
    x->store = x->globalzubwindow ? zubwindow_instance() : nullptr;
    if (!x->store)
        x->store = zubwindow_new(false);
    x->model = new ZubWindowEventViewerModel(*x->store->store, &x->box.header);
    x->model->setFont(find_font(x->box.fontname, 0, 0, x->box.fontsize, false));
    // Attached only now that the model exists, so that what the store tells can be taken in from
    // the first message on.
    object_attach_byptr(x, x->store);
    jbox_ready(&x->box);
    return x;
}

static void add_attributes(zubclass* c) {
    // Each colour is four float64 values at its place in the colors array: "errorbg1", with i = 2,
    // lies two _jrgba after its start.
    for (int i = 0; i < COLORS; ++i)
        class_addrow(c, {.name = s_colors[i].name,
                         .type = "float64",
                         .offset = (long)(offsetof(_zubviewerbox, colors) + i * sizeof(_jrgba)),
                         .set = jgraphics_attr_setrgba,
                         .size = 4,
                         .category = "Color",
                         .label = s_colors[i].label,
                         .style = "rgba",
                         .marks = "paint"});
    // The label decides how a switch is declared. "focused" has none, so users can't set it and it
    // is marked invisible; the others are shown as on/off switches and saved.
    const struct {
        const char *name, *label;
        size_t offset;
    } switches[] = {
        {"focused", nullptr, offsetof(_zubviewerbox, focused)},
        {"autoscroll", "Scroll to New Rows", offsetof(_zubviewerbox, autoscroll)},
        {"showcontextmenu", "Show Context Menu", offsetof(_zubviewerbox, showcontextmenu)},
        {"globalzubwindow", "Show Zub Console", offsetof(_zubviewerbox, globalzubwindow)},
    };
    for (const auto& each : switches)
        class_addrow(c, {.name = each.name,
                         .type = "char",
                         .flags = each.label ? 0L : (long)ATTR_FLAG_USER_NOSET,
                         .offset = (long)each.offset,
                         .category = each.label ? "Behavior" : nullptr,
                         .label = each.label,
                         .style = each.label ? "onoff" : nullptr,
                         .marks = each.label ? "save" : "invisible"});
    class_attr_addattr_parse(c, "fontname", "default", "symbol"_sym, 0, "Arial");
    class_attr_addattr_parse(c, "fontsize", "default", "float64"_sym, 0, "10.");
}

void zubviewerbox_initclass() {
    if (s_class)
        return;
    // Runs once, as s_class is set at the end. The rectangle is the default one, 200 by 200.
    zubclass* const c = boxclass_new<_zubviewerbox>(
        "zubviewerbox", zubviewerbox_new, zubviewerbox_free, "0. 0. 200. 200.", boxflag_fontattr);
    add_attributes(c);
    // Handlers reached by name through object_method, such as "tinge" or "notify". The messages
    // added one by one below state the types of their arguments.
    const messagerow messages[] = {
        {"newpatcherview", (method)zubviewerbox_newpatcherview},
        {"freepatcherview", (method)zubviewerbox_freepatcherview},
        {"patcherview_vis", (method)zubviewerbox_patcherview_vis},
        {"rowdoubleclicked", (method)zubviewerbox_rowdoubleclicked},
        {"deleteselectedrows", (method)zubviewerbox_deleteselectedrows},
        {"selectionchanged", (method)zubviewerbox_selectionchanged},
        {"background", (method)zubviewerbox_background},
        {"textcolor", (method)zubviewerbox_textcolor},
        {"name_textcolor", (method)zubviewerbox_name_textcolor},
        {"notify", (method)zubviewerbox_notify},
        {"showonlyerrors", (method)zubviewerbox_showonlyerrors},
        {"classfilter", (method)zubviewerbox_classfilter},
        {"patcherfilter", (method)zubviewerbox_patcherfilter},
        {"textfilter", (method)zubviewerbox_textfilter},
        {"contextmenu", (method)zubviewerbox_contextmenu},
        {"tinge", (method)zubviewerbox_tinge},
        {"performfilter", (method)zubviewerbox_performfilter},
        {"scrolltoend", (method)zubviewerbox_scrolltoend},
        {"focusgained", (method)zubviewerbox_focus<true>},
        {"focuslost", (method)zubviewerbox_focus<false>},
    };
    class_addmessages(c, messages);
    class_addmethod(c, (method)zubviewerbox_bang, "bang", 0);
    class_addmethod(c, (method)zubviewerbox_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)zubviewerbox_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)zubviewerbox_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)zubviewerbox_anything, "anything", ATYPE_GIMME, 0);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
