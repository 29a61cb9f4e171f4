/*
 * Gives the table cells that show a component their common behaviour: make() picks the subclass
 * for a kind, show() stores the place and reads its value through setState(), and paint() draws it
 * through paintCell(). Mouse, click and tooltip events go on to the owning view together with the
 * cell's section, row and column. The owner can go during such a call, so it is tested before use.
 * Menus run through showMenu(), which lets the view show one at a time.
 */
#include "ui/tables/DataTableComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/atomtext.h"
#include "zub/sysmem.h"

// Passes on what happens over nested children. The cell's own events are skipped, as the framework
// already calls its mouseEnter() and mouseExit() directly, and the view would hear of them twice.
class DataTableComponent::ChildMouse : public juce::MouseListener {
public:
    explicit ChildMouse(DataTableComponent& listening) : cell(listening) {
        cell.addMouseListener(this, true);
    }
    ~ChildMouse() override { cell.removeMouseListener(this); }

    void mouseEnter(const juce::MouseEvent& e) override {
        if (e.eventComponent != &cell)
            cell.mouseEnter(e);
    }
    void mouseExit(const juce::MouseEvent& e) override {
        if (e.eventComponent != &cell)
            cell.mouseExit(e);
    }

private:
    DataTableComponent& cell;
};

DataTableComponent::DataTableComponent(DataViewComponent* view, long cellOptions,
                                       symbol* cellArgument)
    : owner(view), options(cellOptions), argument(cellArgument),
      childMouse(std::make_unique<ChildMouse>(*this)),
      editorGone(juce::Time::getMillisecondCounter()) {
}

// Defaulted here, where ChildMouse is a complete type, as unique_ptr needs to delete it.
DataTableComponent::~DataTableComponent() = default;

DataTableComponent* DataTableComponent::make(DataViewComponent* view, long kind, long options,
                                             symbol* argument) {
    DataTableComponent* made = nullptr;
    switch (kind) {
    case JCOLUMN_COMPONENT_CHECKBOX:
        made = new_checkbox_cell(view, options, argument);
        break;
    case JCOLUMN_COMPONENT_TEXT:
        made = new_text_cell(view, options, argument);
        break;
    case JCOLUMN_COMPONENT_SLIDER:
        made = new_slider_cell(view, options, argument);
        break;
    case JCOLUMN_COMPONENT_COLOR:
        made = new_color_cell(view, options, argument);
        break;
    case JCOLUMN_COMPONENT_MENU:
        made = new_menu_cell(view, options, argument);
        break;
    default:
        return nullptr;
    }
    // The constructor doesn't get the kind, and isStill() compares it, so it has to be set before
    // the cell is handed out.
    made->kind = kind;
    made->setEnabled(!(options & JCELL_DISABLED));
    return made;
}

void DataTableComponent::show(const DataViewCell& shownCell) {
    cell = shownCell;
    refresh();
}

void DataTableComponent::refresh() {
    if (!owner || !owner->getListBox())
        return;
    const HierarchicalTableListBox::Asking asking(*owner->getListBox());
    setState();
}

void DataTableComponent::notifyClicked() {
    if (owner)
        owner->notifySectionCellClicked(cell);
}

void DataTableComponent::notifyContextualClicked() {
    if (owner)
        owner->notifySectionCellContextualClicked(cell);
}

void DataTableComponent::mouseEnter(const juce::MouseEvent& e) {
    // An event forwarded by ChildMouse has the child's coordinates, so it is converted to the
    // cell's.
    if (owner)
        owner->mouseEnteredSectionCell(cell.section, cell.row, cell.column,
                                       e.getEventRelativeTo(this));
}

void DataTableComponent::mouseExit(const juce::MouseEvent& e) {
    if (owner)
        owner->mouseExitedSectionCell(cell.section, cell.row, cell.column,
                                      e.getEventRelativeTo(this));
}

juce::String DataTableComponent::getTooltip() {
    return owner && owner->getListBox()
               ? owner->getSectionCellTooltip(cell.section, cell.row, cell.column)
               : juce::String();
}

void DataTableComponent::paint(juce::Graphics& g) {
    if (!owner || !owner->getListBox())
        return;
    const HierarchicalTableListBox::Asking asking(*owner->getListBox());
    paintCell(g);
    // Drawn in whatever colour paintCell() left behind.
    if (owner && owner->shouldDrawBottomLine())
        g.fillRect(0, getHeight() - 1, getWidth(), 1);
}

juce::Rectangle<int> DataTableComponent::getMenuBounds(int selectedIndex, int xOffset,
                                                       int headerCount) const {
    const juce::Rectangle<int> bounds = getScreenBounds();
    // Nothing selected: a strip of one pixel at the cell's lower edge, for the menu to open below
    // it.
    if (selectedIndex < 0)
        return bounds.withTop(bounds.getBottom() - 1).withWidth(1);
    auto& look = juce::LookAndFeel::getDefaultLookAndFeel();
    int width, item;
    look.getIdealPopupMenuItemSizeWithOptions("Foo", false, 0, width, item, {});
    constexpr int header = 22;
    // With a border of 2, items of 24, a cell 20 high, index 3 and one header this is 2 + 72 + 22
    // + 2 = 98. A menu whose top lies 98 above the cell has item 3 from 2 above the cell to 2
    // below it, so both share a middle.
    const int above = look.getPopupMenuBorderSizeWithOptions({}) + selectedIndex * item +
                      headerCount * header + (item - getHeight()) / 2;
    return bounds.translated(xOffset, -above - 1).withHeight(1);
}

void DataTableComponent::drawArrows(juce::Graphics& g, double x) const {
    const float height = (float)getHeight(), left = (float)x, middle = 0.5f * height;
    juce::Path arrows;
    for (const float side : {-height, height})
        arrows.addTriangle(left, middle + 0.1f * side, left + 0.26f * height, middle + 0.1f * side,
                           left + 0.13f * height, middle + 0.3f * side);
    g.setColour(interface_color("zubwindow_posttext"_sym));
    g.fillPath(arrows);
}

int DataTableComponent::showMenu(juce::PopupMenu& menu, juce::Rectangle<int> screenBounds) {
    const SafePointer<DataViewComponent> view(owner);
    if (!view || view->isMenuShowing())
        return 0;
    view->setMenuShowing(true);
    // Runs a modal loop in which the cell and the view can both be deleted, so that afterwards
    // only locals are touched.
    const int chosen = menu.showMenu(
        juce::PopupMenu::Options().withTargetScreenArea(screenBounds).withDeletionCheck(*this));
    if (!view)
        return 0;
    view->setMenuShowing(false);
    return chosen;
}

juce::String cell_text(long count, const atom* value) {
    long size = 0;
    char* text = nullptr;
    juce::String result;
    // A nonzero result means failure and leaves the text empty.
    if (count > 0 && !atom_gettext(count, value, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE))
        result = juce::String::fromUTF8(text);
    sysmem_freeptr(text);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
