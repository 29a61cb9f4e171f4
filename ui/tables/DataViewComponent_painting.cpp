// How rows and cells look, and what appears while the mouse rests on them.
#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/tables/DataTableComponent.h"
#include "ui/tables/DataViewClickScreenComponent.h"
#include "ui/tables/DataViewHover.h"
#include "ui/tables/tabletexts.h"
#include "ui/widgets/EmptyMessage.h"
#include "view/patcherview.h"

#include <algorithm>

// --- Colours. What nobody has set is the theme's.

static juce::Colour set_or_theme(const _jrgba& color, symbol* name) {
    // Alpha 0 counts as unset, so a colour stored as fully transparent gives way to the theme's,
    // while an alpha of 0.1 is kept.
    return color.alpha > 0 ? juce_color_from_jrgba(color) : interface_color(name);
}

juce::Colour DataViewComponent::getSectionHeaderBackgroundColour(void*, bool) {
    return set_or_theme(model->headerbgcolor, "inspector_header_background"_sym);
}

juce::Colour DataViewComponent::getSectionHeaderTextColour(void*, bool) {
    return set_or_theme(model->headertextcolor, "zubwindow_posttext"_sym);
}

juce::Colour DataViewComponent::getSectionHeaderOutlineColour(void*, bool) {
    return set_or_theme(model->headerlinecolor, "inspector_headerline"_sym);
}

// The lowest bit of the list row picks the stripe: row 4 asks for 0, row 7 for 1. Without a model
// the zeroed colour stays, which is transparent.
juce::Colour DataViewComponent::getRowColour(void* reference, int listRow) {
    _jrgba color{};
    if (model)
        jdataview_getrowcolor(model, reference, listRow & 1, &color);
    return juce_color_from_jrgba(color);
}

juce::Colour DataViewComponent::getSectionItemBackgroundColour(void* section, int row, bool) {
    // The stripe follows the row's place in the whole list, so the stripes keep alternating across
    // section borders.
    return getRowColour(nullptr, listBox ? listBox->sectionAndRowToRow(section, row) : 0);
}

// --- Rows

void DataViewComponent::paint(juce::Graphics& g) {
    paintBackground(g, getWidth(), getHeight());
}

// The stripes go on below the last row.
void DataViewComponent::paintBackground(juce::Graphics& g, int width, int height) {
    if (!listBox || !model)
        return;
    // Wanted only when there are no rows and no emptyMessage is set. It is drawn after the
    // stripes, which would otherwise cover it.
    const juce::String sentence = jdataview_getnumrows(model) || emptyMessage
                                      ? juce::String()
                                      : readable_text(jdataview_getemptytext(model));
    // A height that rounds to 0 would keep the loop below from ever advancing.
    const int step = std::max(1, juce::roundToInt(rowHeight));
    int row = SectionedRows<HierarchicalTableListBoxModel>(*this).count();
    const SafePointer<DataViewComponent> there(this);
    // The row number carries on from the real rows, which keeps the stripes in step: 3 rows of 20
    // under a header of 24 start at y 84 with row 3, then 104 with row 4.
    for (int y = row * step + (int)jdataview_getcolumnheaderheight(model); y <= height;
         y += step, ++row) {
        if (jdataview_getusegradient(model)) {
            // The gradient is laid out from 0 to step, so the origin moves to each band. Restoring
            // the state on every pass keeps these shifts from adding up.
            const juce::Graphics::ScopedSaveState saved(g);
            g.setOrigin(0, y);
            fillGradient(g, step);
            g.fillRect(0, 0, width, step);
        } else {
            const juce::Colour color = getRowColour(nullptr, row);
            g.setColour(color);
            g.fillRect(0, y, width, step);
        }
        // Asking for a colour goes through the model, and the component or its model may be gone
        // afterwards. The next pass reads the model, so this test must come before it.
        if (!there || !model)
            return;
    }
    if (sentence.isNotEmpty())
        EmptyMessage::draw(g, {width, height}, sentence);
}

// Sets the fill only, from stripe 0 at the top to stripe 1 at height; the caller fills, with its
// origin at the top of the row.
void DataViewComponent::fillGradient(juce::Graphics& g, int height) {
    const juce::Colour top = getRowColour(nullptr, 0), bottom = getRowColour(nullptr, 1);
    g.setGradientFill(juce::ColourGradient::vertical(top, 0, bottom, (float)height));
}

// The insets act as flags here: an inset of 4 still gives a line one pixel high, on the outer
// edge.
void DataViewComponent::drawInsetLines(juce::Graphics& g, juce::Rectangle<int> area, long top,
                                       long bottom) {
    g.setColour(juce::Colours::white);
    if (top)
        g.fillRect(area.withHeight(1));
    if (bottom)
        g.fillRect(area.withTop(area.getBottom() - 1));
}

void DataViewComponent::paintSectionRowBackground(juce::Graphics& g, void* section, int row,
                                                  int width, int height, bool selected) {
    if (!model)
        return;
    // Column 0 will do, as only the row part of the name is used.
    void* const reference = nameOf({section, row, 0}).row;
    const int listRow = listBox->sectionAndRowToRow(section, row);
    long top, bottom;
    jdataview_getrowinset(model, &top, &bottom);
    const juce::Rectangle<int> whole(width, height);
    // Keeps the fill clear of the insets: height 20 with insets 2 and 3 leaves y 2 to 17.
    const juce::Rectangle<int> inner =
        whole.withTrimmedTop((int)top).withTrimmedBottom((int)bottom);

    // Selection overrides the other colourings and gets no inset lines. With a custom selection
    // colour the row is painted here as if it were not selected.
    if (selected && !jdataview_getcustomselectcolor(model)) {
        juce::Colour color = juce_color_from_jrgba(model->selectcolor);
        // Focus in a child component counts too. Without it the highlight fades by half, from
        // alpha 0.8 to 0.4, say.
        if (!hasKeyboardFocus(true))
            color = color.withMultipliedAlpha(0.5f);
        if (jdataview_getusegradient(model))
            g.setGradientFill(
                juce::ColourGradient::vertical(color.brighter(0.5f), 0, color, (float)height));
        else
            g.setColour(color);
        g.fillRect(inner);
        return;
    }
    const SafePointer<DataViewComponent> there(this);
    // Only the fill is clipped to the inner part; the lines get the unclipped area because they
    // lie in the insets.
    const auto fillRow = [&](juce::Rectangle<int> area) {
        const juce::Colour color = getRowColour(reference, listRow);
        g.setColour(color);
        g.fillRect(area.getIntersection(inner));
        drawInsetLines(g, area, top, bottom);
    };
    if (jdataview_colorbycell(model)) {
        const juce::TableHeaderComponent& header = listBox->getHeader();
        int right = 0;
        // The component and model are tested first on each pass, before the header is touched,
        // since fetching a cell colour may end either.
        for (int i = 0; there && model && i < header.getNumColumns(true); ++i) {
            const juce::Rectangle<int> column =
                header.getColumnPosition(i).withY(0).withHeight(height);
            _jrgba color{};
            // The index counts visible columns only, so it is turned into an id and then into the
            // name the model expects.
            jdataview_getcellcolor(model, jdataview_id2colname(model, getColumnIdOfIndex(i, 1)),
                                   reference, listRow & 1, &color);
            g.setColour(juce_color_from_jrgba(color));
            g.fillRect(column.getIntersection(inner));
            drawInsetLines(g, column, top, bottom);
            right = column.getRight();
        }
        // The space right of the last column gets the row's colour: columns ending at 300 in a
        // width of 500 leave 200 pixels. With no visible columns, right stays 0 and the whole row
        // is filled.
        if (there && model && right < width)
            fillRow(whole.withLeft(right));
    } else if (jdataview_getusegradient(model)) {
        // The gradient spans the full height and only the fill is cut, so insets hide its ends
        // instead of squeezing it.
        fillGradient(g, height);
        g.fillRect(inner);
        drawInsetLines(g, whole, top, bottom);
    } else {
        fillRow(whole);
    }
}

// --- Cells

void DataViewComponent::paintSectionCell(juce::Graphics& g, void* section, int row, int columnId,
                                         int width, int height, bool selected) {
    const DataViewCell cell{section, row, columnId};
    const _jcolumn* const column = model ? jdataview_id2column(model, columnId) : nullptr;
    if (!column)
        return;
    const SafePointer<DataViewComponent> there(this);
    char text[2048];
    // A column with its own paint message gets no text from here. For the others, a nonzero result
    // from getSectionCellText or an empty text leaves the cell without text.
    if (column->custompaint) {
        customPaint(column->custompaint, g, cell, width, height, selected);
    } else if (!getSectionCellText(cell, text, sizeof(text)) && there && *text) {
        // Each of these getters may end the component, hence the test after each one;
        // drawTextInCell needs it alive for its font.
        const juce::Colour colour = getSectionCellTextColour(cell);
        const long style = there ? getSectionCellTextStyle(cell) : 0;
        // The indent also comes off the width, so the right edge stays put: indent 16 in a width
        // of 100 leaves 84.
        const double indent = there ? getSectionCellIndent(cell) : 0;
        if (there)
            drawTextInCell(g, colour, juce::String::fromUTF8(text), indent, width - indent, height,
                           style, infoButton && infoButton->getCell().isAt(cell));
    }
    if (!there || !model)
        return;
    // The grid line and the separator come last and lie on the cell's last pixels, so they show
    // over text and custom painting.
    if (jdataview_getdrawgrid(model)) {
        g.setColour(juce::Colours::white.withAlpha(0.2f));
        g.fillRect(width - 1, 0, 1, height);
    }
    if (jdataview_getpaintcellseparator(model)) {
        g.setColour(juce::Colours::black.withAlpha(0.2f));
        g.fillRect(0, height - 1, width, 1);
    }
}

void DataViewComponent::drawTextInCell(juce::Graphics& g, juce::Colour colour,
                                       const juce::String& text, double x, double width,
                                       double height, long styleFlags, bool infoButtonShown) {
    // The style goes on a copy, so that it does not carry over to the next cell.
    juce::Font face = font;
    if (styleFlags)
        face.setStyleFlags((int)styleFlags);
    // The button is half as wide as the cell is high: at height 20 the text gives up 17 pixels,
    // and a width of 100 becomes 83.
    const double room = infoButtonShown ? width - (0.5 * height + 7) : width;
    g.setColour(colour);
    g.setFont(face);
    // The left margin of 4 is taken off the width too. Text that is still too long ends in an
    // ellipsis.
    g.drawText(with_disk_signs(text), juce::roundToInt(x) + 4, 0, juce::roundToInt(room) - 4,
               juce::roundToInt(height), juce::Justification::centredLeft, true);
}

// The client draws through the patcher view, which has this context meanwhile.
template <class Paint>
void DataViewComponent::paintThrough(juce::Graphics& g, int width, int height, Paint paint) {
    const juce::Graphics::ScopedSaveState saved(g);
    void* const view = patcherView;
    t_jgraphics* const before = view ? patcherview_get_jgraphics(view) : nullptr;
    t_jgraphics* const context =
        jgraphics_create_internal(g, juce::AffineTransform(), width, height);
    if (view)
        patcherview_set_jgraphics(view, context);
    const SafePointer<DataViewComponent> there(this);
    paint(view);
    // Painting may have ended the component or changed its patcher view; the old view pointer must
    // then be left alone.
    if (view && there && patcherView == view)
        patcherview_set_jgraphics(view, before);
    jgraphics_destroy(context);
}

void DataViewComponent::customPaint(symbol* message, juce::Graphics& g, const DataViewCell& cell,
                                    int width, int height, bool selected) {
    const Name name = nameOf(cell);
    // A cell without a row reference paints nothing. The row number handed on counts within the
    // section, not the list.
    if (name.row)
        paintThrough(g, width, height, [&](void* view) {
            jdataview_clientpaintcell(model, message, view, name.column, name.row, width, height,
                                      selected, cell.row);
        });
}

void DataViewComponent::paintOverChildren(juce::Graphics& g) {
    const SafePointer<DataViewComponent> there(this);
    if (model && jdataview_getpaintoverchildren(model) && there && model)
        paintThrough(g, getWidth(), getHeight(),
                     [&](void* view) { jdataview_paintoverchildren(model, view); });
}

// --- The mouse over cells

void DataViewComponent::mouseEnteredSectionCell(void* section, int row, int columnId,
                                                const juce::MouseEvent& e) {
    // Recorded before the calls below, because showInfoButton takes its cell from here.
    hoveredCell = {section, row, columnId};
    const Name name = nameOf(hoveredCell);
    const SafePointer<DataViewComponent> there(this);
    if (name.row)
        jdataview_cellenter(model, name.column, name.row, e.x, e.y);
    // If the model's handler ended the component or the model, column is null, and that stops the
    // condition below before it reads a member.
    const _jcolumn* const column = there && model ? jdataview_id2column(model, columnId) : nullptr;
    const juce::Component* const window = there ? getTopLevelComponent() : nullptr;
    const auto* const topWindow = dynamic_cast<const juce::TopLevelWindow*>(window);
    // A button already on this cell is left alone, so coming back from the button to the cell does
    // not restart its delay.
    if (column && column->showinfobutton && topWindow && topWindow->isActiveWindow() &&
        !(infoButton && infoButton->getCell().isAt(hoveredCell)) &&
        jdataview_iscellexplained(model, name.column, name.row))
        showInfoButton();
}

void DataViewComponent::mouseMovedInSectionCell(void* section, int row, int columnId,
                                                const juce::MouseEvent& e) {
    const DataViewCell cell{section, row, columnId};
    const Name name = nameOf(cell);
    if (!name.row)
        return;
    const SafePointer<DataViewComponent> there(this);
    // The mouse can move in a cell not recorded as hovered; the model then gets the enter first,
    // so that it precedes the move.
    if (!cell.isAt(hoveredCell)) {
        hoveredCell = cell;
        jdataview_cellenter(model, name.column, name.row, e.x, e.y);
    }
    if (there && model)
        jdataview_cellmove(model, name.column, name.row, e.x, e.y);
}

void DataViewComponent::mouseExitedSectionCell(void* section, int row, int columnId,
                                               const juce::MouseEvent& e) {
    const Name name = nameOf({section, row, columnId});
    hoveredCell = {};
    if (name.row)
        jdataview_cellexit(model, name.column, name.row, e.x, e.y);
    if (infoButton && !infoButton->getLocalBounds().contains(infoButton->getMouseXYRelative()))
        removeInfoButton();
}

void DataViewComponent::removeInfoButton() {
    // Destroys the button along with its bubble. The button's own timer calls this too.
    infoButton.reset();
    repaint(); // its cell has more room again
}

juce::String DataViewComponent::getCellClue(const DataViewCell& cell) {
    char* text = nullptr;
    // Without a row, or if the model sets no text, the result is empty, and showBubble then shows
    // nothing.
    if (const Name name = nameOf(cell); name.row)
        jdataview_getcellclue(model, name.column, name.row, &text);
    return text ? juce::String::fromUTF8(text) : juce::String();
}

juce::Rectangle<int> DataViewComponent::getScreenBoundsOf(const DataViewCell& cell) const {
    // Column comes before row in this call, unlike in DataViewCell. Without a list the rectangle
    // is empty and contains no point.
    return listBox ? listBox->localAreaToGlobal(
                         listBox->getSectionCellPosition(cell.section, cell.column, cell.row, true))
                   : juce::Rectangle<int>();
}

juce::Rectangle<int> DataViewComponent::getInfoButtonRect(const DataViewCell& cell, int width,
                                                          int height) {
    char text[1024];
    juce::Font face = font;
    const SafePointer<DataViewComponent> there(this);
    getSectionCellText(cell, text, sizeof(text));
    if (const long style = there ? getSectionCellTextStyle(cell) : 0)
        face.setStyleFlags((int)style);
    const double side = 0.5 * height;
    const int behind = (int)face.getStringWidthFloat(juce::String::fromUTF8(text)) +
                       (there ? (int)getSectionCellIndent(cell) : 0) + 7;
    // Sits right behind the text, but stops 4 pixels short of the cell's edge: at 100 by 20, text
    // 50 wide without indent gives x 57, and text 200 wide gives x 86. Both give y 4 and side 10.
    return {std::min(behind, (int)(width - (side + 4))), (int)(0.2 * height), (int)side, (int)side};
}

void DataViewComponent::showInfoButton() {
    infoButton.reset();
    // A copy, as hoveredCell may change during the calls below.
    const DataViewCell cell = hoveredCell;
    const juce::Rectangle<int> place =
        listBox->getSectionCellPosition(cell.section, cell.column, cell.row, true);
    const SafePointer<DataViewComponent> there(this);
    // The button's place is relative to its cell, so adding the cell's position makes it relative
    // to the list.
    const juce::Rectangle<int> button =
        getInfoButtonRect(cell, place.getWidth(), place.getHeight()) + place.getPosition();
    const juce::Colour text = there ? getSectionCellTextColour(cell) : juce::Colour();
    const Name name = there ? nameOf(cell) : Name();
    if (!name.row)
        return;
    const juce::Colour ground =
        getRowColour(name.row, listBox->sectionAndRowToRow(cell.section, cell.row));
    if (!there || !listBox)
        return;
    // The bounds are in screen coordinates because the button becomes a desktop window. Its disc
    // takes the text colour and its letter the row colour, the reverse of the cell.
    infoButton = std::make_unique<InfoButtonComponent>(
        *this, cell, listBox->localAreaToGlobal(button.translated(2, 2)), text, ground);
    repaint(); // the text leaves room for it
}

juce::String DataViewComponent::getSectionCellTooltip(void* section, int row, int columnId) {
    const Name name = nameOf({section, row, columnId});
    if (!name.row)
        return {};
    const juce::Rectangle<double> place =
        listBox->getSectionCellPosition(section, columnId, row, true).toDouble();
    char text[2048];
    const _rect cell{place.getX(), place.getY(), place.getWidth(), place.getHeight()};
    // A nonzero result means there is no tooltip, and the buffer is then not read.
    return jdataview_getcelltooltip(model, name.column, name.row, cell, text)
               ? juce::String()
               : juce::String::fromUTF8(text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
