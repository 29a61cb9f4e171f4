// "results": a box with a list whose rows are another object's, its controller. It holds no data:
// counts, texts, colours, menus and what is dragged are asked for by messages.
//
// Their selectors begin with the box's prefix: "results_count", "filtertab_count". `row` is a long.
//
//     count               long* count
//     getrowheight        long* height
//     getitem             row, long selected, const char** text, null, null, char* tofree
//     itemcolors          row, long selected, _jrgba* background, _jrgba* frame, _jrgba* text
//     itemsubmenucount    row, long* count
//     itemsubmenupopup    row, _rect onscreen
//     previewcomponent    row, juce::Component** component: a new one, for the left of the row
//     rowfilename         row, const char** text: the identifier of that component
//     getcontextmenu      row, long* count, symbol*** items, freed here with sysmem_freeptr
//     contextmenu         row, long item from 1
//     getdrag             row, object** dragged
//     displayinfo, itemselected, itemdblclick    row
//
// Any of them may free the box, the list or the row.
#include "browser/windows/lists/PreviewComponent.h"
#include "browser/windows/lists/ask.h"
#include "browser/windows/lists/rowgestures.h"
#include "graphics/context.h"
#include "graphics/fonts.h"
#include "graphics/windowrect.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <map>

namespace {

class ResultsComponent;

// The link between controller and view: the controller is reached through `controller`, the list
// through `component`. The rows themselves are not stored, so both may vanish independently of the
// box.
struct results {
    _jbox box;
    juce::Component::SafePointer<ResultsComponent>* component; // in the newest view
    // Not owned. The box attaches itself in results_new() and results_notify() clears this when
    // the object is freed, so the pointer doesn't outlive its object.
    object* controller;                                        // or null
    // Its object is looked up once, in results_new(); a later change of the name leaves
    // `controller` as it is.
    symbol* controllername;
    // Must be set before a view asks its first question, since each view remembers the selectors
    // that it has built from it.
    symbol* prefix;
    symbol* kind; // for the controller
    // Read when a view is made; a change later applies to the next view.
    int8_t multiselect;
};

zubclass* s_class;

// The model of the list.
class Results : public juce::ListBoxModel {
public:
    Results(results* shownBox, ResultsComponent& shownIn) : box(shownBox), owner(shownIn) {}

    // Joins prefix and word once for each word: "results" and "count" give "results_count". The
    // map's entry starts as null and is filled through the reference, so later calls skip the
    // string work during painting.
    symbol* selector(symbol* word) {
        symbol*& full = selectors[word];
        if (!full)
            full = gensym((std::string(box->prefix->name) + "_" + word->name).c_str());
        return full;
    }

    // A failed question leaves the count at 0 and the list empty. The clamp makes the count fit an
    // int: -5 becomes 0. The result is kept in `rows`, by which refreshComponentForRow() knows
    // where the rows end.
    int getNumRows() override {
        long count = 0;
        ask(box->controller, selector("count"_sym), &count);
        return rows = (int)std::clamp(count, 0L, 100'000'000L);
    }
    void paintListBoxItem(int, juce::Graphics&, int, int, bool) override {} // its component does
    juce::Component* refreshComponentForRow(int row, bool selected,
                                            juce::Component* existing) override;
    void listBoxItemDoubleClicked(int row, const juce::MouseEvent&) override {
        tell("itemdblclick"_sym, row);
    }
    // -1 means that nothing is selected any more, which the controller isn't told. Neither is it
    // told of the selection that openSubmenu() makes.
    void selectedRowsChanged(int lastRow) override {
        if (lastRow != -1 && !clickInProgress)
            tell("itemselected"_sym, lastRow);
    }

    void paintListBoxItemInternal(int row, juce::Graphics& g, int width, int height, int indent,
                                  bool selected);
    bool hasSubmenu(int row) {
        long count = 0;
        ask(box->controller, selector("itemsubmenucount"_sym), (long)row, &count);
        return count != 0;
    }
    // The answer may be that the box is gone, so callers do nothing after this.
    void tell(symbol* word, int row) { ask(box->controller, selector(word), (long)row); }

    // The raw pointer isn't cleared when the box goes; code that continues after a message has to
    // check its component first.
    results* const box;
    bool clickInProgress = false; // which opens a submenu, and selects without telling

private:
    ResultsComponent& owner;
    std::map<symbol*, symbol*> selectors; // by word
    // From the last getNumRows(), so it is as old as the list's own count.
    int rows = 0;
};

class ResultsComponent : public juce::Component {
public:
    // The constructor already asks the controller, for the row height, and so needs a box whose
    // prefix and controller are set.
    explicit ResultsComponent(results* shownBox) : model(shownBox, *this), list({}, &model) {
        list.setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
        list.setMultipleSelectionEnabled(shownBox->multiselect);
        updateRowHeight();
        addAndMakeVisible(list);
    }

    // No answer, zero or a negative height keeps the height that the list has. The upper limit of
    // 10000 keeps the conversion to int in range.
    void updateRowHeight() {
        long height = 0;
        ask(model.box->controller, model.selector("getrowheight"_sym), &height);
        if (height > 0)
            list.setRowHeight((int)std::min(height, 10000L));
    }
    void resized() override { list.setBounds(getLocalBounds()); }

    // Declared before `list`, which holds its address: members are built in this order and
    // destroyed in reverse, so the list never outlives its model.
    Results model;
    juce::ListBox list;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ResultsComponent)
};

// Stands for one visible row at a time. While the list scrolls it hands the same component a new
// row through setRow(), so nothing here may assume that `row` stays the same across a message.
class ResultsRowComponent : public juce::Component {
public:
    // The preview is asked for once, with the first row, and is then owned and reused here; for
    // other rows just its identifier changes. A controller that makes none leaves plain text rows.
    ResultsRowComponent(ResultsComponent& shownIn, int newRow)
        : owner(shownIn), model(shownIn.model) {
        juce::Component* made = nullptr;
        ask(model.box->controller, model.selector("previewcomponent"_sym), (long)newRow, &made);
        preview.reset(made);
        if (preview)
            addAndMakeVisible(*preview);
    }

    void setRow(int newRow, bool nowSelected) {
        // True when the component moves to another row, as from 3 to 7, and at the first call,
        // because `row` starts at -1.
        const bool other = std::exchange(row, newRow) != newRow;
        selected = nowSelected;
        repaint();
        if (!preview)
            return;
        // The identifier tells what the preview shows. It is compared even for the same row
        // number, since a refresh can put another file there.
        const char* text = nullptr;
        ask(model.box->controller, model.selector("rowfilename"_sym), (long)row, &text);
        const auto identifier = juce::String::fromUTF8(text ? text : "");
        // What plays goes on while its row is only selected.
        if (!other && preview->getComponentID() == identifier)
            return;
        preview->setComponentID(identifier);
        // Another kind of component gets the identifier as its component ID and nothing more.
        if (auto* const initialized = dynamic_cast<PreviewComponent*>(preview.get()))
            initialized->initializePreview();
    }

    void paint(juce::Graphics& g) override {
        model.paintListBoxItemInternal(row, g, getWidth(), getHeight(),
                                       preview ? preview->getWidth() : 0, selected);
    }
    // A square as high as the row less one pixel at each edge: in a row 40 high it is 38 by 38,
    // and paint() passes that 38 on as the indent of the text.
    void resized() override {
        if (preview)
            preview->setBounds(1, 1, getHeight() - 2, getHeight() - 2);
    }

    void mouseEnter(const juce::MouseEvent&) override { arrival.enter(); }
    // Tells the controller at the first move after the mouse has come in; further moves find the
    // news already told.
    void mouseMove(const juce::MouseEvent&) override {
        if (arrival.isNews())
            model.tell("displayinfo"_sym, row);
    }
    // The order of the tests matters: the second press of a double click must not open a menu or
    // select again. Each branch is the last thing done, because the message it sends may delete
    // this component.
    void mouseDown(const juce::MouseEvent& e) override {
        if (e.getNumberOfClicks() > 1)
            model.listBoxItemDoubleClicked(row, e);
        else if (e.mods.isPopupMenu())
            showMenu();
        else if (e.x < 15 && model.hasSubmenu(row))
            openSubmenu(e.mods);
        else
            owner.list.selectRowsBasedOnModifierKeys(row, e.mods, false);
    }
    void mouseDrag(const juce::MouseEvent& e) override {
        if (dragging || !e.mouseWasDraggedSinceMouseDown())
            return;
        // Set before the controller is asked, so that one press starts one drag at most; mouseUp()
        // clears it.
        dragging = true;
        // "getdrag" is sent for each selected row, and any of these may delete this component.
        // From then on the lambda touches no member and answers null for the rows left, and no
        // drag starts.
        const SafePointer<juce::Component> there(this);
        const juce::SparseSet<int> rows = owner.list.getSelectedRows();
        const juce::String text = drag_of_rows(rows, [this, &there](int each) {
            object* dragged = nullptr;
            if (there)
                ask(model.box->controller, model.selector("getdrag"_sym), (long)each, &dragged);
            return dragged;
        });
        if (there && text.isNotEmpty())
            owner.list.startDragAndDrop(e, rows, text, true);
    }
    void mouseUp(const juce::MouseEvent&) override { dragging = false; }

private:
    void showMenu() {
        const SafePointer<juce::Component> there(this);
        // The row is noted before the menu opens, as the component may be given another one
        // meanwhile. The choice then still goes to the row that was clicked.
        const int clicked = row;
        long count = 0;
        symbol** items = nullptr;
        ask(model.box->controller, model.selector("getcontextmenu"_sym), (long)clicked, &count,
            &items);
        // Also frees the array, so it is called even with a count of 0.
        const int chosen = choose_item(count, items);
        if (there && chosen)
            ask(model.box->controller, model.selector("contextmenu"_sym), (long)clicked,
                (long)chosen);
    }
    // Watches the whole view rather than this row: the row component may be deleted while the
    // submenu is open, though the list lives on. After the popup only the two locals and `keys`
    // are used.
    void openSubmenu(juce::ModifierKeys keys) {
        const SafePointer<ResultsComponent> there(&owner);
        const int clicked = row;
        object_method(model.box, "popup"_sym, model.selector("itemsubmenupopup"_sym),
                      (long)clicked);
        if (!there)
            return;
        // The list calls selectedRowsChanged() during the selection itself, so the flag needs to
        // be up just around this one call.
        there->model.clickInProgress = true;
        there->list.selectRowsBasedOnModifierKeys(clicked, keys, false);
        there->model.clickInProgress = false;
    }

    ResultsComponent& owner;
    Results& model;
    std::unique_ptr<juce::Component> preview;
    MouseArrival arrival;
    int row = -1;
    bool selected = false, dragging = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ResultsRowComponent)
};

juce::Component* Results::refreshComponentForRow(int row, bool selected,
                                                 juce::Component* existing) {
    // By the framework's rule the model owns `existing` here and must return it or delete it.
    // Holding it in a unique_ptr deletes it on the way out for rows past the end.
    std::unique_ptr<juce::Component> kept(existing);
    if (row >= rows) // the list asks for those below its end, too
        return nullptr;
    if (!kept)
        kept = std::make_unique<ResultsRowComponent>(owner, row);
    // The cast holds because the list gets its row components from this function alone.
    static_cast<ResultsRowComponent*>(kept.get())->setRow(row, selected);
    return kept.release();
}

void Results::paintListBoxItemInternal(int row, juce::Graphics& g, int width, int height,
                                       int indent, bool selected) {
    // Zeros stand for "no answer": a controller that sets no frame colour gets no frame, as its
    // alpha stays 0.
    _jrgba background{}, frame{}, color{};
    ask(box->controller, selector("itemcolors"_sym), (long)row, (long)selected, &background, &frame,
        &color);
    const char* text = nullptr;
    char tofree = 0;
    ask(box->controller, selector("getitem"_sym), (long)row, (long)selected, &text, nullptr,
        nullptr, &tofree);
    // The text is copied before it is freed. It is freed only if the controller has set `tofree`;
    // otherwise it remains the controller's.
    const auto shown = juce::String::fromUTF8(text ? text : "");
    if (text && tofree)
        sysmem_freeptr((void*)text);

    g.fillAll(juce_color_from_jrgba(background));
    if (frame.alpha != 0) {
        g.setColour(juce_color_from_jrgba(frame));
        g.drawRect(0, 0, width, height, 2);
    }
    g.setColour(juce_color_from_jrgba(color));
    // With a preview 38 wide the text starts at 43, or at 58 in a row with a submenu; the rest of
    // the width is its room.
    int start = 5 + indent;
    if (hasSubmenu(row)) {
        const auto middle = (float)height / 2;
        juce::Path triangles;
        // One triangle points up and one down, around the middle of the row. In a row 24 high they
        // span 6 to 10 and 14 to 18. Across they reach from 7 to 13, inside the 15 pixels in which
        // mouseDown() opens the submenu.
        triangles.addTriangle(10, middle - 6, 7, middle - 2, 13, middle - 2);
        triangles.addTriangle(10, middle + 6, 7, middle + 2, 13, middle + 2);
        g.fillPath(triangles);
        start = 20 + indent;
    }
    g.setFont(find_font(jbox_get_fontname(box), 0, 0, jbox_get_fontsize(box), false));
    g.drawText(shown, start, 0, width - start, height, juce::Justification::centredLeft, true);
}

// --- Messages

void results_newpatcherview(results* x, void* view) {
    *x->component = give_to_view(view, x, std::make_unique<ResultsComponent>(x));
}

void results_view(results*, void*) {
}

void do_refresh(results* x) {
    juce::Component::SafePointer<ResultsComponent>& shown = *x->component;
    if (shown) {
        // Deselecting comes first, so that old row numbers don't carry over to new rows; it
        // reports -1, so the controller isn't told. The height is set before updateContent(),
        // which asks for the new count and lays the rows out.
        shown->list.deselectAllRows();
        shown->updateRowHeight();
        shown->list.updateContent();
        shown->list.scrollToEnsureRowIsOnscreen(0);
        shown->list.repaint();
    }
    // Sent even without a view, so whoever waits for the refresh hears of it in any case.
    object_notify(x, "results_refreshed"_sym, nullptr);
}

void results_refresh(results* x) {
    defer(x, (method)do_refresh, nullptr, 0, nullptr);
}

// Draws the row again with fresh colours and text. The number of rows and the previews are not
// asked for again.
void results_repaintrow(results* x, long row) {
    if (ResultsComponent* const shown = *x->component)
        shown->list.repaintRow((int)row);
}

// `selector` is already the full one, prefix included. The function is fetched and called with its
// real signature, because it takes the rectangle, in screen coordinates, by value.
void results_popup(results* x, symbol* selector, long row) {
    ResultsComponent* const shown = *x->component;
    if (!shown || !x->controller)
        return;
    const auto place = shown->list.localAreaToGlobal(shown->list.getRowPosition((int)row, true));
    typedef void (*popupmethod)(void*, long, _rect);
    if (const auto popup = (popupmethod)zgetfn(x->controller, selector))
        popup(x->controller, row, rect_of(place));
}

// Only the freeing of the controller itself clears the pointer. The message goes on to the box in
// either case.
void* results_notify(results* x, symbol* name, symbol* message, void* sender, void* data) {
    if (message == "free"_sym && sender == x->controller)
        x->controller = nullptr;
    return jbox_notify(&x->box, name, message, sender, data);
}

// --- The selection

long get_selected(results* x, void*, long* count, atom** atoms) {
    const ResultsComponent* const shown = *x->component;
    return give_rows(shown ? shown->list.getSelectedRows() : juce::SparseSet<int>(), count, atoms);
}

// Rows past the end of the list are dropped by it. The notification leads to
// selectedRowsChanged(), so the controller hears "itemselected" as after a click. Without a view
// the selection is lost, though the call still reports success.
long set_selected(results* x, void*, long count, atom* atoms) {
    if (ResultsComponent* const shown = *x->component)
        shown->list.setSelectedRows(rows_named(count, atoms), juce::sendNotification);
    return KERR_NONE;
}

// --- Life

void results_free(results* x) {
    // Cleared before detaching, so that nothing called during the rest of the teardown finds a
    // controller. If it was freed earlier, results_notify() has left null here and there is
    // nothing to detach.
    if (object* const controller = std::exchange(x->controller, nullptr))
        object_detach_byptr(x, controller);
    jbox_free(&x->box);
    delete x->component;
}

void* results_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<results>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new juce::Component::SafePointer<ResultsComponent>;
    x->prefix = "results"_sym;
    x->kind = x->controllername = ps_;
    // The order is fixed: defaults first, then the saved attributes over them, then the controller
    // by the name those may have set. The object must therefore be bound to its name before the
    // box is made.
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    if (x->controllername->thing) {
        x->controller = (object*)x->controllername->thing;
        // Attaching is what brings the controller's "free" to results_notify().
        object_attach_byptr_register(x, x->controller, "nobox"_sym);
    }
    jbox_ready(&x->box);
    return x;
}

} // namespace

void results_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<results>("results", results_new, results_free, "0 0 100 100",
                                              boxflag_fontattr);
#define FIELD(name) offsetof(results, name)
    // "selected" has functions instead of an offset, since the selection lives in the list and not
    // in the struct.
    const attributerow rows[] = {
        {.name = "controllername", .type = "symbol", .offset = FIELD(controllername)},
        {.name = "prefix", .type = "symbol", .offset = FIELD(prefix), .standard = "results"},
        {.name = "kind", .type = "symbol", .offset = FIELD(kind)},
        {.name = "multiselect", .type = "char", .offset = FIELD(multiselect)},
        {.name = "selected", .type = "long", .get = get_selected, .set = set_selected},
    };
#undef FIELD
    for (attributerow row : rows) {
        row.marks = "invisible"; // whoever makes the box sets them
        class_addrow(c, row);
    }
    class_addmessages(c, {
                             {"notify", (method)results_notify},
                             {"newpatcherview", (method)results_newpatcherview},
                             {"patcherview_vis", (method)results_view},
                             {"patcherview_invis", (method)results_view},
                             {"freepatcherview", (method)results_view},
                             {"refresh", (method)results_refresh, {}},
                             {"repaintrow", (method)results_repaintrow},
                             {"popup", (method)results_popup},
                         });
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
