/*
 * Shows a model's categories as a tree of foldable headers with item rows, or a message with a
 * button when there is nothing to list. The rows hold only a category and an index and ask the
 * model for text, icon and hint when these are needed; clicks and selections go back to it as
 * messages. regenerateTree rebuilds everything from the model and has to run after the model's
 * content changes, or the indexes may point to other items. The component owns the root item and
 * the tree view, while the box, the view and the model are plain pointers that have to outlive it.
 */
#include "browser/windows/calendar/CalendarStreamComponent.h"

#include "browser/windows/lists/ask.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/attr.h"
#include "zub/filekind.h"
#include "zub/jdrag.h"
#include "zub/object_attr.h"
#include "zub/translation.h"

// Shared by all these components, so after a change each of them needs rowHeightChanged.
double g_calendarstream_rowheight = 24;

namespace {

constexpr int headerHeight = 24, openCloseWidth = 24;

// Here width is that of the whole row, not of the text: with 200 and a left of 32, the text gets
// 168 and is cut with an ellipsis beyond that.
void draw_line(juce::Graphics& g, const char* text, const juce::Font& font, int left, int width,
               int height) {
    g.setColour(interface_color("zubwindow_posttext"_sym));
    g.setFont(font);
    g.drawText(juce::String::fromUTF8(text), left, 0, width - left, height,
               juce::Justification::centredLeft, true);
}

class CalendarItem : public juce::TreeViewItem {
public:
    CalendarItem(CalendarStreamComponent& shownIn, symbol* itsCategory, long itsIndex)
        : owner(shownIn), category(itsCategory), index(itsIndex) {}

    bool mightContainSubItems() override { return false; }
    // In a juce::TreeViewItem, -1 means the full width of the tree.
    int getItemWidth() const override { return -1; }
    int getItemHeight() const override {
        // Rounds to whole pixels and keeps at least 1, so a height of 0 or less can't make rows
        // vanish.
        return std::max(1, juce::roundToInt(g_calendarstream_rowheight));
    }

    void paintItem(juce::Graphics& g, int width, int height) override {
        const char* text = nullptr;
        symbol* kind = nullptr;
        ask(owner.getModel(), "getitemincategory"_sym, category, index, &text, &kind);
        if (!text)
            return;
        // Selection goes before the stripes, which alternate by the row's place below its header.
        g.fillAll(interface_color(isSelected()             ? "inspector_selectedrow"_sym
                                  : getIndexInParent() % 2 ? "refbar_stripe2"_sym
                                                           : "inspector_background"_sym));
        // An item without a kind gets the icon for "file". The surface is this method's to
        // destroy. The icon ends at 28, just before the text at 32.
        if (t_jsurface* const icon = filekind_nametoicon(kind ? kind : "file"_sym)) {
            g.setOpacity(1);
            g.drawImage(jgraphics_image_from_surface(icon), {12, 4, 16, 16},
                        juce::RectanglePlacement::centred);
            jgraphics_surface_destroy(icon);
        }
        draw_line(g, text, interface_font(13), 32, width, height);
    }

    void itemClicked(const juce::MouseEvent&) override { tell("categoryitemclicked"_sym); }
    void itemDoubleClicked(const juce::MouseEvent&) override {
        tell("categoryitemdoubleclicked"_sym);
    }
    // Deselecting is reported as a null category with index 0, so the model has to accept null
    // here.
    void itemSelectionChanged(bool selected) override {
        ask(owner.getModel(), "categoryitemselected"_sym, selected ? category : nullptr,
            selected ? index : 0L);
    }

    juce::String getTooltip() override {
        const char* text = nullptr;
        ask(owner.getModel(), "getitempathname"_sym, category, index, &text);
        // An empty string means no hint.
        return juce::String::fromUTF8(text ? text : "");
    }
    juce::var getDragSourceDescription() override {
        symbol *name = ps_, *role = ps_;
        _jbox* const box = owner.getBox();
        // An empty result tells the tree that the row can't be dragged, and the box is left as it
        // was.
        if (!ask(owner.getModel(), "getdragdescription"_sym, category, index, &name, &role))
            return {};
        // The box itself is the source of the drag, so it takes on the item's role and name before
        // it is added. Each new drag overwrites those of the one before.
        object_attr_setsym(box, "dragrole"_sym, role);
        object_method(box, "setname"_sym, name);
        _jdrag* const drag = jdrag_new();
        jdrag_addsource(drag, box, nullptr);
        return juce::String::fromUTF8(jdrag_tostring(drag));
    }

private:
    // What opens may delete the row.
    void tell(symbol* what) { ask(owner.getModel(), what, category, index); }

    CalendarStreamComponent& owner;
    symbol* const category;
    const long index;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CalendarItem)
};

class CalendarStreamHeaderItem : public juce::TreeViewItem {
public:
    CalendarStreamHeaderItem(object* itsModel, symbol* itsCategory)
        : model(itsModel), category(itsCategory) {
        setLinesDrawnForSubItems(false);
    }

    bool mightContainSubItems() override { return true; }
    int getItemWidth() const override { return -1; }
    int getItemHeight() const override { return headerHeight; }

    void paintItem(juce::Graphics& g, int width, int height) override {
        g.fillAll(interface_color("inspector_header_background"_sym));
        g.setColour(interface_color("inspector_headerline"_sym));
        g.fillRect(0, 0, width, 1);
        const char* text = nullptr;
        // The root has no category, so the model isn't asked about it.
        if (category)
            ask(model, "getcategoryheadername"_sym, category, &text);
        if (text)
            draw_line(g, text, interface_font(15, "Bold"), 29, width, height - 1);
    }

    void paintOpenCloseButton(juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour,
                              bool) override {
        // The triangle points down when open and right when closed, centred on the height. For a
        // height of 24, m is 12 and the open one has its corners at (9, 8), (13.5, 16) and (18,
        // 8).
        const float m = area.getHeight() / 2;
        juce::Path triangle;
        if (isOpen())
            triangle.addTriangle(9, m - 4, 13.5f, m + 4, 18, m - 4);
        else
            triangle.addTriangle(10, m - 4.5f, 17, m, 10, m + 4.5f);
        g.setColour(interface_color("toolbar_enabled_off"_sym));
        g.fillPath(triangle);
    }

    void itemClicked(const juce::MouseEvent& event) override {
        // Only the strip around the triangle folds: a click at 20 does, one at 30 doesn't.
        if (event.x <= openCloseWidth)
            setOpen(!isOpen());
    }
    void itemSelectionChanged(bool selected) override {
        // Only the gain of selection is reported, unlike for the rows, which report its loss too.
        if (selected)
            ask(model, "headeritemselected"_sym, category);
    }

    symbol* getCategory() const { return category; }

private:
    object* const model;
    symbol* const category; // null for the root

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(CalendarStreamHeaderItem)
};

} // namespace

CalendarStreamComponent::CalendarStreamComponent(_jbox* shownBox, void* patcherView,
                                                 object* itsModel)
    : root(std::make_unique<CalendarStreamHeaderItem>(itsModel, nullptr)), box(shownBox),
      view((object*)patcherView), model(itsModel) {
    const auto text = [](const char* english) { return juce::String::fromUTF8(str_tr(english)); };
    empty.setText(text("Lessons that you open and finish show up here, day by day."),
                  text("Start a Lesson"),
                  [this] { ask(object_attr_getobj(view, "owner"_sym), "lessonbrowser"_sym); });
    // Added without being shown, as regenerateTree decides whether the message or the tree is
    // visible. showTreeView has to come before that, since regenerateTree uses treeView without a
    // check.
    addChildComponent(empty);
    showTreeView();
    root->setOpen(true);
    regenerateTree();
}

CalendarStreamComponent::~CalendarStreamComponent() {
    treeView.reset(); // it knows the root
}

void CalendarStreamComponent::showTreeView() {
    // The tree view is built once; a later call only shows it again and lays it out. It doesn't
    // own the root item it is given.
    if (!treeView) {
        treeView = std::make_unique<juce::TreeView>();
        treeView->setIndentSize(0);
        // New headers start open because of this, so regenerateTree has to close only those that
        // were folded.
        treeView->setDefaultOpenness(true);
        treeView->setRootItem(root.get());
        treeView->setRootItemVisible(false);
        treeView->setMultiSelectEnabled(false);
        treeView->setColour(juce::TreeView::dragAndDropIndicatorColourId, juce::Colours::steelblue);
        addAndMakeVisible(*treeView);
    }
    treeView->setVisible(true);
    resized();
}

void CalendarStreamComponent::resized() {
    if (treeView)
        treeView->setBounds(getLocalBounds());
    empty.setBounds(getLocalBounds());
}

void CalendarStreamComponent::regenerateTree() {
    // Collected before clearSubItems deletes the headers. Categories are compared by pointer,
    // which works across a rebuild because equal names share one symbol. A category that has no
    // header now can't be remembered, so one that empties and later returns comes back open.
    std::set<symbol*> folded; // and they stay so
    for (int i = 0; i < root->getNumSubItems(); ++i)
        if (const auto* const header = (CalendarStreamHeaderItem*)root->getSubItem(i);
            !header->isOpen())
            folded.insert(header->getCategory());
    root->clearSubItems();
    const auto count = (long)ask(model, "getnumcategories"_sym);
    for (long i = 0; i < count; ++i) {
        auto* const category = (symbol*)ask(model, "getcategoryreference"_sym, i);
        const auto items = (long)ask(model, "getnumitemsforcategory"_sym, category);
        // Empty categories get no header: item counts of 3, 0 and 2 give two headers.
        if (items < 1)
            continue;
        auto* const header = new CalendarStreamHeaderItem(model, category);
        root->addSubItem(header);
        // The header owns its rows and the root owns the headers, so clearSubItems on the root
        // frees them all.
        for (long k = 0; k < items; ++k)
            header->addSubItem(new CalendarItem(*this, category, k));
        if (folded.contains(category))
            header->setOpen(false);
    }
    root->treeHasChanged();
    // Exactly one of the two is visible, depending on whether any header was added.
    treeView->setVisible(root->getNumSubItems() > 0);
    empty.setVisible(!root->getNumSubItems());
}

void CalendarStreamComponent::rowHeightChanged() {
    // Makes the tree lay itself out again, which asks each row for its height; the rows themselves
    // are kept.
    root->treeHasChanged();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
