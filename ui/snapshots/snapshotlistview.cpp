/*
 * Shows the snapshots of one object as a list in a patcher box and passes what the user does on to
 * the box's owner. The struct holds the state and outlives the component that draws it: a new view
 * brings a new component, and a null pointer means there is none. Setting the object or the edited
 * row stores the value, then brings the rows up to date. A drag lives in draggedrow and
 * insertionindex until mouseUp moves the snapshot in the object itself. Restoring, taking, adding,
 * renaming and deleting come in as messages and leave as commands for the owner.
 */
#include "ui/snapshots/snapshotlistview.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/snapshots/snapshotlist.h"
#include "ui/snapshots/SnapshotListBox.h"
#include "view/boxcontents/givetoview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <utility>

static zubclass* s_class;

namespace {

// Rows are put in another order by dragging them.
class snapshotlistviewComponent : public juce::Component {
public:
    // The list holds a pointer to the model, so the model must stay declared before it: it is
    // built first and destroyed last.
    explicit snapshotlistviewComponent(snapshotlistview* shownBox)
        : box(shownBox), model(shownBox), list(shownBox, &model) {
        addAndMakeVisible(list);
        // The mouse is mostly over children of the list. Listening to nested children too brings
        // their drags and releases to mouseDrag and mouseUp.
        addMouseListener(this, true);
    }

    SnapshotListBox& getList() { return list; }

    void update() { list.updateRows(); }

    void resized() override { list.setBounds(getLocalBounds()); }
    // Focus that moves from one child to another also ends up here. Comparing with the stored
    // state sends a message just when focus enters or leaves the whole list.
    void focusOfChildComponentChanged(FocusChangeType) override {
        const bool focused = hasKeyboardFocus(true);
        if (focused != (box->focused != 0))
            object_method(box, focused ? "focusgained"_sym : "focuslost"_sym);
    }

    void mouseDrag(const juce::MouseEvent& e) override {
        if (box->draggedrow < 0)
            return;
        box->insertionindex = getInsertionRow(e);
        list.repaint();
    }

    void mouseUp(const juce::MouseEvent& e) override {
        // The drag is cleared before anything can return, so a release without an object leaves no
        // row marked as dragged.
        const long from = std::exchange(box->draggedrow, -1);
        box->insertionindex = -1;
        if (from < 0 || !box->refobject)
            return;
        const auto last = (long)object_method(box->refobject, "getnumsnapshots"_sym);
        long to = std::min(getInsertionRow(e), last); // "New..." stays behind them
        // The insertion row is counted with the dragged row still in place. Dragging 1 to the gap
        // before 3 gives 2, as row 1 is gone by then; dragging 3 to the gap before 1 stays 1. The
        // gaps on both sides of row 1, 1 and 2, both give 1: no move.
        to -= to > from;                              // without the dragged one
        if (to == from) {
            list.repaint();
            return;
        }
        // Moving tells others, and one of them may delete this component. Its members, box
        // included, are touched afterwards only if it is still there.
        const SafePointer<juce::Component> there(this);
        {
            // The braces end the edit before the moved row is selected at its new index.
            const SnapshotEdit editing(box->refobject);
            object_method(box->refobject, "movesnapshot"_sym, from, to);
        }
        if (there)
            object_attr_setlong(box, "selectedsnapshot"_sym, to);
    }

private:
    // The event may come from a nested child, with a position relative to that one, so it is
    // converted to the list's coordinates first.
    long getInsertionRow(const juce::MouseEvent& e) {
        return list.getInsertionRow(e.getEventRelativeTo(&list).getPosition());
    }

    snapshotlistview* const box;
    SnapshotListBoxModel model;
    SnapshotListBox list;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(snapshotlistviewComponent)
};

} // namespace

// The cast holds because newpatcherview is the one place that stores a component here, and it
// makes this type.
static snapshotlistviewComponent* component_of(snapshotlistview* x) {
    return (snapshotlistviewComponent*)x->component;
}

static void update(snapshotlistview* x) {
    if (x->component)
        component_of(x)->update();
}

// --- Messages

static void newpatcherview(snapshotlistview* x, void* view) {
    // The view takes over the component. What stays here is a bare pointer, which has to be
    // cleared when the view or the box goes.
    x->component = give_to_view(view, x, std::make_unique<snapshotlistviewComponent>(x));
    x->componentview = view;
    update(x);
}

// A later view may have replaced the component already. Then the earlier one goes without clearing
// the pointer to the newer.
static void freepatcherview(snapshotlistview* x, void* view) {
    if (x->componentview == view)
        x->component = nullptr;
}

static void nothing(snapshotlistview*, void*) {
}

static void* snapshotlistview_notify(snapshotlistview* x, symbol* name, symbol* message,
                                     void* sender, void* data) {
    if (message == "free"_sym && sender == x)
        x->component = nullptr; // views drop it at this message
    return jbox_notify(&x->box, name, message, sender, data);
}

// What the owner does with the selected snapshot.
template <const char* const& command> static void forward(snapshotlistview* x) {
    // One method for each command. The template takes a reference to a pointer, since a string
    // literal can't be a template argument; hence the named constants below.
    if (!x->owner)
        return;
    symbol* const name = gensym(command);
    object_method(x->owner, name, name); // commands want to know theirs
    jbox_redraw(&x->box);
    if (x->component)
        x->component->repaint();
}

static constexpr const char* restore = "doubleclicked";
static constexpr const char* remove_selected = "deleteselectedsnapshot";
static constexpr const char* take = "snapshotwindowsnapshot";
static constexpr const char* add = "snapshotwindowaddsnapshot";
static constexpr const char* rename_selected = "snapshotwindoweditsnapshot";

template <char focused> static void set_focused(snapshotlistview* x) {
    x->focused = focused;
    if (x->component)
        x->component->repaint();
}

// --- Attributes

static long set_refobject(snapshotlistview* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    auto* const next = (object*)atom_getobj(atoms);
    // Setting the same object again keeps the edit but still updates the rows below. The window
    // relies on this to refresh the list.
    if (std::exchange(x->refobject, next) != next)
        x->rowtoedit = -1; // the name that is typed is one of the other object's
    update(x);
    return KERR_NONE;
}

static long set_rowtoedit(snapshotlistview* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    x->rowtoedit = atom_getlong(atoms);
    update(x);
    return KERR_NONE;
}

// The selection is not stored in the struct but asked of the list, so without a view there is
// none.
static long get_selected(snapshotlistview* x) {
    return x->component ? component_of(x)->getList().getSelectedSnapshot() : -1;
}

static long set_selected(snapshotlistview* x, void*, long count, atom* atoms) {
    if (count < 1 || !x->component)
        return KERR_GENERIC;
    SnapshotListBox& list = component_of(x)->getList();
    // A list box ignores rows beyond the count it knows, so a snapshot that was just added could
    // not be selected without this.
    list.updateContent();
    // Snapshot 0 is list row 1.
    list.selectRow((int)atom_getlong(atoms) + 1); // behind the header
    list.fixSelection();
    list.repaint();
    return KERR_NONE;
}

// --- Life

static void* snapshotlistview_new(symbol*, long argc, atom* argv) {
    auto* const x = facebox_new<snapshotlistview>(s_class, argc, argv);
    if (!x)
        return nullptr;
    x->fontname = ps_;
    // Zero would mean the first row, so "none" has to be written explicitly.
    x->rowtoedit = x->draggedrow = x->insertionindex = x->lastselectedrow = -1;
    facebox_ready(x, argc, argv);
    return x;
}

void snapshotlistview_initclass() {
    zubclass* const c = boxclass_new<snapshotlistview>("snapshotlistview", snapshotlistview_new,
                                                       jbox_free, "0 0 100 100");
    // The owner sets them, not the user.
    const auto add_hidden = [c](attributerow row) {
        row.flags = ATTR_FLAG_USER_NOSET;
        row.marks = "invisible";
        class_addrow(c, row);
    };
    add_hidden(
        {.name = "fontname", .type = "symbol", .offset = offsetof(snapshotlistview, fontname)});
    add_hidden(
        {.name = "scrollpos", .type = "float64", .offset = offsetof(snapshotlistview, scrollpos)});
    add_hidden({.name = "refobject",
                .type = "object",
                .offset = offsetof(snapshotlistview, refobject),
                .set = set_refobject});
    add_hidden({.name = "owner", .type = "object", .offset = offsetof(snapshotlistview, owner)});
    add_hidden({.name = "rowtoedit",
                .type = "long",
                .offset = offsetof(snapshotlistview, rowtoedit),
                .set = set_rowtoedit});
    add_hidden(
        {.name = "draggedrow", .type = "long", .offset = offsetof(snapshotlistview, draggedrow)});
    add_hidden({.name = "insertionindex",
                .type = "long",
                .offset = offsetof(snapshotlistview, insertionindex)});
    add_hidden({.name = "lastselectedrow",
                .type = "long",
                .offset = offsetof(snapshotlistview, lastselectedrow)});
    add_hidden({.name = "focused", .type = "char", .offset = offsetof(snapshotlistview, focused)});
    // It has no offset, as no field holds it: both directions go through the list.
    add_hidden({.name = "selectedsnapshot",
                .type = "long",
                .get = get_value<get_selected>,
                .set = set_selected});
    const messagerow messages[] = {
        {"notify", (method)snapshotlistview_notify},
        {"newpatcherview", (method)newpatcherview},
        {"patcherview_vis", (method)nothing},
        {"patcherview_invis", (method)nothing},
        {"freepatcherview", (method)freepatcherview},
        {"doubleclicked", (method)forward<restore>},
        {"deleteselectedsnapshot", (method)forward<remove_selected>},
        {"snapshotselected", (method)forward<take>},
        {"addsnapshot", (method)forward<add>},
        {"renameselectedsnapshot", (method)forward<rename_selected>},
        {"focusgained", (method)set_focused<1>},
        {"focuslost", (method)set_focused<0>},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
