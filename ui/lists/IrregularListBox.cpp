/*
 * Shows a scrolling list whose rows differ in height, by keeping running sums of the rows' line
 * counts and creating components only for about as many rows as fit on screen. updateContent()
 * asks the model for line counts and rebuilds the sums; every position, from painting to mouse
 * hits, is then worked out from them by lookup or binary search. The viewport reuses its row
 * components as it scrolls, and hands each the row number and selection state to show. Clicks and
 * keys end in the list's selection methods, which change the selected set, lay the rows out again
 * and tell the model last. The model may change the list from within such a call, so the layout
 * can start over and row components check that they still exist.
 */
#include "ui/lists/IrregularListBox.h"

#include <algorithm>
#include <limits>

namespace juce {

// The caller has given up ownership of `existing`, so a component left from another row would leak
// if it weren't deleted here.
Component* IrregularListBoxModel::refreshComponentForRow(int, bool, Component* existing) {
    delete existing;
    return nullptr;
}

// Shows one row after another.
class IrregularListBox::RowComponent : public Component, public TooltipClient {
public:
    explicit RowComponent(IrregularListBox& owner) : list(owner) {}

    // Called on each layout for each row on screen, even when nothing changed, so it repaints only
    // for a new row number or selection state. The model is asked each time, as its component may
    // depend on either.
    void show(int newRow, bool nowSelected) {
        if (row != newRow || selected != nowSelected)
            repaint();
        row = newRow;
        selected = nowSelected;
        setVisible(true);
        if (!list.model)
            return;
        setMouseCursor(list.model->getMouseCursorForRow(row));
        // release() empties `custom` before the call. When the model returns the same component,
        // reset() therefore has no old one to delete; when the model has deleted it, it isn't
        // deleted a second time.
        custom.reset(list.model->refreshComponentForRow(row, selected, custom.release()));
        if (custom) {
            addAndMakeVisible(*custom);
            custom->setBounds(getLocalBounds());
        }
    }

    // Drops the model's component as well, so a spare row holds nothing of the model's while it
    // waits to be used again.
    void hide() {
        setVisible(false);
        custom.reset();
    }

    void paint(Graphics& g) override {
        if (list.model)
            list.model->paintListBoxItem(row, g, getWidth(), getHeight(), selected);
    }

    void resized() override {
        if (custom)
            custom->setBounds(getLocalBounds());
    }

    String getTooltip() override {
        return list.model ? list.model->getTooltipForRow(row) : String();
    }

    void mouseDown(const MouseEvent& e) override {
        // The flags belong to one press. Left over from the last one, they would keep mouseUp()
        // from selecting, or mouseDrag() from starting a drag.
        dragging = scrolling = selectOnMouseUp = false;
        if (!isEnabled())
            return;
        // A row that is already selected waits for the mouse to come up. Selecting it at once
        // could reduce a selection of several rows to one before the user can drag them all. Where
        // dragging scrolls the list, the choice waits too, so that a swipe selects nothing.
        if (list.selectOnMouseDown && !selected && !scrolls_by_drag(e))
            choose(e, false);
        else
            selectOnMouseUp = true;
    }

    void mouseUp(const MouseEvent& e) override {
        if (isEnabled() && selectOnMouseUp && !dragging && !scrolling)
            choose(e, true);
    }

    void mouseDoubleClick(const MouseEvent& e) override {
        if (isEnabled() && list.model)
            list.model->listBoxItemDoubleClicked(row, e);
    }

    void mouseMove(const MouseEvent& e) override {
        if (isEnabled() && list.model)
            list.model->listBoxItemMouseMoved(row, e);
    }

    void mouseExit(const MouseEvent& e) override {
        if (isEnabled() && list.model)
            list.model->listBoxItemMouseMoved(-1, e);
    }

    // Starting a drag calls the model, which may destroy this row, so no member is touched
    // afterwards unless `there` still points to it. Once set, `scrolling` stays set until the next
    // press, even if the viewport has stopped by the time the mouse comes up.
    void mouseDrag(const MouseEvent& e) override {
        const SafePointer<Component> there(this);
        if (list.model && isEnabled() && e.mouseWasDraggedSinceMouseDown() && !dragging)
            drag(e);
        if (there && !scrolling)
            scrolling = list.getViewport()->isCurrentlyScrollingOnDrag();
    }

private:
    // True when dragging this pointer moves the view: there must be something to scroll, and the
    // viewport's mode must cover the pointer. In nonHover mode that means touch but not a mouse.
    bool scrolls_by_drag(const MouseEvent& e) const {
        const Viewport& viewport = *list.getViewport();
        const Viewport::ScrollOnDragMode mode = viewport.getScrollOnDragMode();
        return (viewport.canScrollVertically() || viewport.canScrollHorizontally()) &&
               (mode == Viewport::ScrollOnDragMode::all ||
                (mode == Viewport::ScrollOnDragMode::nonHover && !e.source.canHover()));
    }

    // Selecting tells the model, which may rebuild or delete the list. The click is reported only
    // if this component survived, and with the row number from before.
    void choose(const MouseEvent& e, bool isMouseUp) {
        const int clicked = row; // the list may scroll, and show another row here
        const SafePointer<Component> there(this);
        list.selectRowsBasedOnModifierKeys(clicked, e.mods, isMouseUp);
        if (there && list.model)
            list.model->listBoxItemClicked(clicked, e);
    }

    // Drags the whole selection. Only when selecting waits for the mouse to come up can the
    // pressed row be unselected here; then it is dragged alone.
    void drag(const MouseEvent& e) {
        SparseSet<int> rows = list.getSelectedRows();
        if (!list.selectOnMouseDown && !selected) {
            rows.clear();
            rows.addRange({row, row + 1});
        }
        if (rows.isEmpty())
            return;
        const SafePointer<Component> there(this);
        const var description = list.model->getDragSourceDescription(rows);
        if (!there || description.isVoid() ||
            (description.isString() && description.toString().isEmpty()))
            return;
        // Set before the drag starts, so that the mouse coming up at its end doesn't count as a
        // click, and further movement doesn't start a second drag.
        dragging = true;
        list.startDragAndDrop(e, rows, description, true);
    }

    IrregularListBox& list;
    std::unique_ptr<Component> custom; // the model's
    int row = -1;
    bool selected = false;
    bool dragging = false, scrolling = false; // since the mouse went down
    bool selectOnMouseUp = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(RowComponent)
};

// Owns the row components as a pool that grows but doesn't shrink. Slots are given out by row
// number modulo the pool's size. A layout is needed after each change of scroll position, size,
// content or selection; `laidOut` tells the method that caused the change whether a nested call
// has already done it.
class IrregularListBox::ListViewport : public Viewport {
public:
    explicit ListViewport(IrregularListBox& owner) : list(owner) {
        setWantsKeyboardFocus(false);
        setViewedComponent(new Component);
    }

    // Null for a row that isn't on screen. The range has to be tested first, since the slot may
    // currently show another row with the same remainder.
    RowComponent* componentOf(int row) const {
        return row >= first && row <= lastShown && !rows.empty() ? rows[indexOf(row)].get()
                                                                 : nullptr;
    }

    void visibleAreaChanged(const Rectangle<int>&) override {
        layOut(true);
        if (list.model)
            list.model->listWasScrolled();
    }

    // Sizes the content to the sum of all rows, then lays the rows out unless setBounds() has
    // already led to that through visibleAreaChanged(). If the list became shorter, the content is
    // moved so that no gap stays below it: with 440 pixels of rows, room for 200 and y at -300,
    // the rows would end at 140, so y becomes -240.
    void layOut(bool withRows) {
        laidOut = false;
        Component& content = *getViewedComponent();
        const int height = list.startOfRow((int)list.lineEnds.size()),
                  room = getMaximumVisibleHeight();
        int y = content.getY();
        if (y + height < room && height > room)
            y = room - height;
        content.setBounds(content.getX(), y, getMaximumVisibleWidth(), height); // may scroll
        if (withRows && !laidOut)
            layOutRows();
    }

    // The model may change the list while it is asked about a row: then all begins again.
    void layOutRows() {
        // A nested call only marks the running pass as stale and returns. The outer loop sees that
        // and starts again with the new state, so showRows() is never entered twice at once.
        laidOut = stale = true;
        if (layingOut)
            return;
        const ScopedValueSetter<bool> busy(layingOut, true);
        for (int tries = 0; stale && tries < 10; ++tries) { // some change it each time
            stale = false;
            showRows();
        }
    }

    void showRows() {
        const int top = getViewPositionY(), room = getMaximumVisibleHeight();
        // With one-line rows of 22 pixels, top at 30 and room for 103: first is row 1 (bottom 44),
        // firstWhole is row 2 (bottom 66), last is row 5 (bottom 132) and lastShown is row 6, of
        // which one pixel is seen. In an empty list all four are -1, and one component shows that
        // row.
        first = list.rowReaching(top);
        firstWhole = list.rowReaching(top + list.lineHeight - 1);
        last = std::max(first, list.rowReaching(top + room - 1));
        lastShown = std::max(last, list.rowReaching(top + room));
        // More than are needed stay: then a row keeps its component while the list scrolls, and
        // one that is being clicked lives on.
        while ((int)rows.size() <= lastShown - first) {
            // The pool ends up with at least lastShown - first + 1 slots. Consecutive rows then
            // have different remainders, so no two rows on screen claim the same component.
            rows.push_back(std::make_unique<RowComponent>(list));
            getViewedComponent()->addChildComponent(*rows.back());
        }
        const int width = getViewedComponent()->getWidth(), from = first, to = lastShown;
        std::vector<bool> used(rows.size());
        for (int row = from; row <= to && !stale; ++row) {
            const size_t index = indexOf(row);
            used[index] = true;
            rows[index]->setBounds(0, list.startOfRow(row), width, list.getRowHeight(row));
            if (!stale)
                rows[index]->show(row, list.isRowSelected(row));
        }
        // Hides the slots that no row claimed. A stale pass skips this, because it stopped before
        // marking all that it needs.
        for (size_t i = 0; i < used.size() && !stale; ++i)
            if (!used[i])
                rows[i]->hide();
    }

    void scrollTo(int y) { setViewPosition(getViewPositionX(), y); }
    void showTopOf(int row) { scrollTo(list.startOfRow(row)); }
    void showBottomOf(int row) {
        scrollTo(std::max(0, list.startOfRow(row + 1) - getMaximumVisibleHeight()));
    }

    // Compares with the range of the last layout. Passing the number of rows works as well: it is
    // beyond `last`, and startOfRow() gives the whole height for it, so the view goes to the end.
    void scrollToEnsureRowIsOnscreen(int row) {
        if (row < firstWhole)
            showTopOf(row);
        else if (row >= last)
            showBottomOf(row);
    }

    // Scrolls only when the row lies at or beyond an edge of the view. A clicked row at the very
    // edge stays where it is, under the pointer.
    void showSelected(int row, bool dontScroll, int selectedBefore, bool isMouseClick) {
        laidOut = false;
        const int onScreen = last - firstWhole, total = (int)list.lineEnds.size();
        const bool stay = isMouseClick && list.getRowHeight(row) > 1;
        if (dontScroll) {
        } else if (row <= firstWhole) {
            if (!(stay && row == firstWhole))
                showTopOf(row);
        } else if (row >= last) {
            // A jump of a screenful or more, as with the page keys, puts the new row at the top; a
            // smaller step only brings it in at the bottom. With 100 rows, onScreen 9 and row 5
            // selected before, row 15 goes to the top since 15 >= 14. Near the end, row 97 is
            // limited to 91.
            if (onScreen < total - 1 && row >= selectedBefore + onScreen && !isMouseClick)
                showTopOf(std::clamp(row, 0, std::max(0, total - onScreen)));
            else if (!(stay && row == last))
                showBottomOf(row);
        }
        // Without a scroll nothing has laid the rows out yet, and they would still show the old
        // selection.
        if (!laidOut)
            layOutRows();
    }

    void paint(Graphics& g) override {
        if (!list.hasDoneInitialUpdate)
            list.updateContent(); // the rows are painted next
        if (isOpaque())
            g.fillAll(list.findColour(ListBox::backgroundColourId));
        if (list.model)
            list.model->paintBackground(g, 0, 0, list.getWidth(), list.getHeight());
    }

    // Returning false passes the key up to the list, which is the parent. With other modifiers, or
    // with shift when only one row may be selected, the viewport handles the key itself.
    bool keyPressed(const KeyPress& key) override {
        const int allowed = list.multipleSelection ? ModifierKeys::shiftModifier : 0;
        if (respondsToKey(key) && !(key.getModifiers().getRawFlags() & ~allowed))
            return false; // the list moves the selection
        return Viewport::keyPressed(key);
    }

private:
    // With 8 slots row 13 has slot 5, and keeps it while the list scrolls. Growing the pool
    // changes the divisor, so rows may then move to other components. Row -1 of an empty list
    // takes slot 0.
    size_t indexOf(int row) const { return row < 0 ? 0 : (size_t)row % rows.size(); }

    IrregularListBox& list;
    std::vector<std::unique_ptr<RowComponent>> rows;
    int first = 0, firstWhole = 0, last = 0; // visible rows
    int lastShown = 0;                       // the next one, when only its topmost pixels are seen
    bool laidOut = false;                    // since the last change
    bool layingOut = false;                  // now
    bool stale = false;                      // changed since that began

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ListViewport)
};

IrregularListBox::IrregularListBox(const String& name, IrregularListBoxModel* shownModel)
    : Component(name), model(shownModel), viewport(std::make_unique<ListViewport>(*this)) {
    addAndMakeVisible(*viewport);
    setWantsKeyboardFocus(true);
    colourChanged();
}

// Defined here because deleting the viewport needs its complete class, which the header only
// declares.
IrregularListBox::~IrregularListBox() = default;

// --- Where rows are

int IrregularListBox::startOfRow(int row) const {
    // Rows of 1, 3 and 2 lines give lineEnds {1, 4, 6}. At 22 pixels a line, row 2 starts at 4 *
    // 22 = 88, and any row from 3 on gives 132, the whole height. Negative rows give 0.
    const int before = std::min(row, (int)lineEnds.size());
    return before > 0 ? lineEnds[before - 1] * lineHeight : 0;
}

// A row outside the sums, such as -1 in an empty list, has no entry to subtract, so the model is
// asked for its lines.
int IrregularListBox::getRowHeight(int row) const {
    if (isPositiveAndBelow(row, (int)lineEnds.size()))
        return startOfRow(row + 1) - startOfRow(row);
    return model ? model->getLinesForRow(row) * lineHeight : 0;
}

int IrregularListBox::rowReaching(int y) const {
    // The binary search relies on lineEnds never decreasing. With {1, 4, 6} and 22 pixels a line,
    // y = 88 finds row 1, whose bottom is exactly 88, and y = 89 finds row 2. Past the end the
    // last row is returned, and -1 if there are no rows.
    const auto row = std::partition_point(lineEnds.begin(), lineEnds.end(),
                                          [&](int end) { return end * lineHeight < y; });
    return std::min(int(row - lineEnds.begin()), (int)lineEnds.size() - 1);
}

// At least 1, even without any room, so that the page keys still move the selection.
int IrregularListBox::rowsInPage() const {
    const int room = viewport->getMaximumVisibleHeight(), total = (int)lineEnds.size();
    if (room <= 0)
        return 1;
    const int first = std::max(0, rowReaching(viewport->getViewPositionY()));
    const int last = rowReaching(startOfRow(first) + room);
    return std::min(last + 1, total) - first + 1;
}

Rectangle<int> IrregularListBox::getRowPosition(int row, bool relativeToComponentTopLeft) const {
    const int scrolled = relativeToComponentTopLeft ? viewport->getViewPositionY() : 0;
    return {viewport->getX(), viewport->getY() + startOfRow(row) - scrolled,
            viewport->getViewedComponent()->getWidth(), getRowHeight(row)};
}

int IrregularListBox::getRowContainingPosition(int x, int y) const {
    const int inside = y - viewport->getY() + viewport->getViewPositionY();
    if (!isPositiveAndBelow(x, getWidth()) || inside < 0)
        return -1;
    // One is added because a row's bottom edge belongs to the next row: at 22 pixels a line,
    // position 22 is the first pixel of the second row, while rowReaching(22) would give the
    // first. The check below rejects positions under the last row, for which rowReaching() still
    // returns that row.
    const int row = rowReaching(inside + 1);
    return row >= 0 && inside < startOfRow(row + 1) ? row : -1;
}

int IrregularListBox::getVisibleRowWidth() const {
    return viewport->getViewWidth();
}

Viewport* IrregularListBox::getViewport() const {
    return viewport.get();
}

void IrregularListBox::repaintRow(int row) {
    repaint(getRowPosition(row, true));
}

void IrregularListBox::scrollToEnsureRowIsOnscreen(int row) {
    viewport->scrollToEnsureRowIsOnscreen(row);
}

// --- Changes

void IrregularListBox::updateContent(int unchangedRows) {
    // Set before anything else, so that a paint from here on doesn't ask for the first update
    // again.
    hasDoneInitialUpdate = true;
    const int total = model ? std::max(0, model->getNumRows()) : 0;
    // Limited to the rows that exist both before and after, so a count that is too large reads no
    // missing sums. With {1, 4, 6} and a fourth row of 2 lines, passing 3 asks the model only
    // about row 3 and appends 6 + 2 = 8. Line counts below 0 are taken as 0, which keeps the sums
    // in order for the search.
    int row = std::clamp(unchangedRows, 0, std::min(total, (int)lineEnds.size()));
    int lines = row > 0 ? lineEnds[row - 1] : 0;
    lineEnds.resize(total);
    for (; row < total; ++row)
        lineEnds[row] = lines += std::max(0, model->getLinesForRow(row));

    // Selected rows that no longer exist are dropped. The lowest one left then counts as selected
    // last, or -1 if none is. The model hears of it at the very end, when sums and layout agree
    // again.
    const bool selectionChanged = !selected.isEmpty() && selected.getTotalRange().getEnd() > total;
    if (selectionChanged) {
        selected.removeRange({total, std::numeric_limits<int>::max()});
        lastRowSelected = getSelectedRow(0);
    }
    viewport->layOut(isVisible());
    viewport->resized();
    if (selectionChanged)
        model->selectedRowsChanged(lastRowSelected);
}

// At least one pixel, or all rows would collapse onto the same position. The sums count lines
// rather than pixels, but the content's height and the rows on screen have to follow the new
// value.
void IrregularListBox::setLineHeight(int height) {
    lineHeight = std::max(1, height);
    viewport->setSingleStepSizes(20, lineHeight);
    updateContent();
}

void IrregularListBox::resized() {
    viewport->setBounds(getLocalBounds());
    viewport->setSingleStepSizes(20, lineHeight);
    // Only sizes the content: when the visible area changes, the viewport's own callback lays the
    // rows out.
    viewport->layOut(false);
}

// updateContent() doesn't ask for a layout of the rows while the list is hidden, so that is made
// up for here.
void IrregularListBox::visibilityChanged() {
    viewport->layOut(true);
}

// The list claims to be opaque only if its background colour is, since the viewport fills the
// background only in that case. Otherwise what lies behind the list shows through.
void IrregularListBox::colourChanged() {
    setOpaque(findColour(ListBox::backgroundColourId).isOpaque());
    viewport->setOpaque(isOpaque());
    repaint();
}

// A new parent may bring another look and feel, and with it another background colour.
void IrregularListBox::parentHierarchyChanged() {
    colourChanged();
}

// --- Selection

int IrregularListBox::getSelectedRow(int index) const {
    // The index counts the selected rows in ascending order, not in the order they were selected:
    // with rows 2, 5 and 6 selected, index 1 gives 5 and index 3 gives -1.
    return isPositiveAndBelow(index, selected.size()) ? selected[index] : -1;
}

void IrregularListBox::select(int row, bool dontScroll, bool deselectOthers, bool isMouseClick) {
    deselectOthers |= !multipleSelection;
    // Nothing to do if the row is selected already and no others have to go. With rows 2 to 4
    // selected, choosing row 3 alone still goes on.
    if (isRowSelected(row) && !(deselectOthers && selected.size() > 1))
        return;
    if (!isPositiveAndBelow(row, (int)lineEnds.size())) {
        if (deselectOthers)
            deselectAllRows();
        return;
    }
    // Cleared directly rather than through deselectAllRows(), so that the model is told once,
    // about the final selection.
    if (deselectOthers)
        selected.clear();
    selected.addRange({row, row + 1});
    // Needs the row selected before this one to tell a jump from a step, so lastRowSelected is
    // changed only afterwards.
    viewport->showSelected(row, dontScroll || getWidth() == 0 || getHeight() == 0, lastRowSelected,
                           isMouseClick);
    lastRowSelected = row;
    model->selectedRowsChanged(row);
}

void IrregularListBox::selectRow(int row, bool dontScroll, bool deselectOthersFirst) {
    select(row, dontScroll, deselectOthersFirst, false);
}

// Adds to the selection; rows selected earlier stay. From 2 to 6 it adds rows 2 to 6 and takes 6
// out again, because select() would return early for a selected row and neither scroll nor tell
// the model. Limits beyond the list are cut, so a huge `last` means the end.
void IrregularListBox::selectRangeOfRows(int first, int last, bool dontScroll) {
    if (multipleSelection && first != last) {
        const int end = std::max(0, (int)lineEnds.size() - 1);
        first = jlimit(0, end, first);
        last = jlimit(0, end, last);
        selected.addRange({std::min(first, last), std::max(first, last) + 1});
        selected.removeRange({last, last + 1}); // it is the one selected last
    }
    select(last, dontScroll, false, true);
}

// Command flips one row, shift extends from the row selected last, and a plain click leaves just
// the clicked row. Pressing on a selected row keeps the others until the mouse comes up, and a
// popup click on one changes nothing, so that a menu can apply to the whole selection.
void IrregularListBox::selectRowsBasedOnModifierKeys(int row, ModifierKeys keys, bool isMouseUp) {
    if (multipleSelection && keys.isCommandDown())
        flipRowSelection(row);
    else if (multipleSelection && keys.isShiftDown() && lastRowSelected >= 0)
        selectRangeOfRows(lastRowSelected, row);
    else if (!keys.isPopupMenu() || !isRowSelected(row))
        select(row, false, !(multipleSelection && !isMouseUp && isRowSelected(row)), true);
}

void IrregularListBox::flipRowSelection(int row) {
    if (isRowSelected(row))
        deselectRow(row);
    else
        select(row, false, false, true);
}

void IrregularListBox::deselectRow(int row) {
    if (!isRowSelected(row))
        return;
    selected.removeRange({row, row + 1});
    // Later shift selections start from this row, so it must be one that is still selected. The
    // lowest takes its place.
    if (row == lastRowSelected)
        lastRowSelected = getSelectedRow(0);
    // No row has moved, but the components keep their own copy of the selection state and get it
    // only through a layout.
    viewport->layOutRows();
    model->selectedRowsChanged(lastRowSelected);
}

void IrregularListBox::deselectAllRows() {
    if (selected.isEmpty())
        return;
    selected.clear();
    lastRowSelected = -1;
    viewport->layOutRows();
    model->selectedRowsChanged(-1);
}

void IrregularListBox::setSelectedRows(const SparseSet<int>& rows) {
    // An equal set causes no callback, so a model that sets the same selection again from
    // selectedRowsChanged() doesn't call itself without end.
    if (rows == selected)
        return;
    selected = rows;
    lastRowSelected = getSelectedRow(0);
    viewport->layOutRows();
    model->selectedRowsChanged(lastRowSelected);
}

// --- Keys

bool IrregularListBox::keyPressed(const KeyPress& key) {
    const int end = (int)lineEnds.size() - 1, page = rowsInPage();
    // With nothing selected `current` is -1 and `start` is 0: up goes to row 0, down to row 1.
    // Extending a range needs a real row to start from, so shift then selects a single row.
    const int current = lastRowSelected, start = std::max(0, current);
    const bool range = multipleSelection && current >= 0 && key.getModifiers().isShiftDown();
    const auto go = [&](int row) {
        if (range)
            selectRangeOfRows(current, row);
        else
            selectRow(jlimit(0, std::max(0, end), row));
    };
    if (key.isKeyCode(KeyPress::upKey))
        go(current - 1);
    else if (key.isKeyCode(KeyPress::downKey))
        go(start + 1);
    else if (key.isKeyCode(KeyPress::pageUpKey))
        go(start - page);
    else if (key.isKeyCode(KeyPress::pageDownKey))
        go(start + page);
    else if (key.isKeyCode(KeyPress::homeKey))
        go(0);
    else if (key.isKeyCode(KeyPress::endKey))
        go(end);
    else if (key.isKeyCode(KeyPress::returnKey) && isRowSelected(current))
        model->returnKeyPressed(current);
    else if ((key.isKeyCode(KeyPress::deleteKey) || key.isKeyCode(KeyPress::backspaceKey)) &&
             isRowSelected(current))
        model->deleteKeyPressed(current);
    else if (multipleSelection && key == KeyPress('a', ModifierKeys::commandModifier, 0))
        selectRangeOfRows(0, std::numeric_limits<int>::max());
    else
        return false;
    return true;
}

bool IrregularListBox::keyStateChanged(bool isKeyDown) {
    // Claims the held keys that the list uses, so that its parents don't act on them too.
    if (!isKeyDown)
        return false;
    const int keys[] = {KeyPress::upKey,       KeyPress::downKey, KeyPress::pageUpKey,
                        KeyPress::pageDownKey, KeyPress::homeKey, KeyPress::endKey,
                        KeyPress::returnKey};
    return std::any_of(std::begin(keys), std::end(keys), KeyPress::isKeyCurrentlyDown);
}

// --- Mouse

void IrregularListBox::mouseMove(const MouseEvent& e) {
    if (model)
        model->listBoxItemMouseMoved(-1, e);
}

void IrregularListBox::mouseExit(const MouseEvent& e) {
    mouseMove(e);
}

void IrregularListBox::mouseUp(const MouseEvent& e) {
    // A release that ends a drag isn't a click on the background.
    if (e.mouseWasClicked() && model)
        model->backgroundClicked(e);
}

void IrregularListBox::mouseWheelMove(const MouseEvent& e, const MouseWheelDetails& wheel) {
    ScrollBar &across = viewport->getHorizontalScrollBar(),
              &down = viewport->getVerticalScrollBar();
    const bool goesAcross = wheel.deltaX != 0 && across.isVisible();
    const bool goesDown = wheel.deltaY != 0 && down.isVisible();
    if (goesAcross)
        across.mouseWheelMove(e, wheel);
    if (goesDown)
        down.mouseWheelMove(e, wheel);
    // Movement that neither visible scroll bar can use goes on to the parent, so a list that fits
    // its space doesn't block the scrolling of what contains it.
    if (!goesAcross && !goesDown)
        Component::mouseWheelMove(e, wheel);
}

// --- Drags

Image IrregularListBox::createSnapshotOfRows(const SparseSet<int>& rows, int& x, int& y) {
    // Only rows with a component can be drawn, so selected rows that are scrolled out of view are
    // left out of the image. `x` and `y` return its top left corner within the list.
    const int first = std::max(0, getRowContainingPosition(0, viewport->getY()));
    std::vector<Component*> shown;
    Rectangle<int> area;
    for (int row = first; row <= first + rowsInPage() + 1; ++row)
        if (Component* const one = rows.contains(row) ? viewport->componentOf(row) : nullptr) {
            shown.push_back(one);
            area = area.getUnion(getLocalArea(one, one->getLocalBounds()));
        }
    area = area.getIntersection(getLocalBounds());
    x = area.getX();
    y = area.getY();
    // At least one pixel each way, for when none of the rows is on screen.
    Image image(Image::ARGB, std::max(1, area.getWidth()), std::max(1, area.getHeight()), true);
    for (Component* const one : shown) {
        Graphics g(image);
        // Moves the origin to the row's place within the image: a row at y = 44 in an area that
        // starts at 22 is drawn at 22.
        g.setOrigin(getLocalPoint(one, Point<int>()) - area.getPosition());
        if (g.reduceClipRegion(one->getLocalBounds())) {
            g.beginTransparencyLayer(0.6f);
            one->paintEntireComponent(g, false);
            g.endTransparencyLayer();
        }
    }
    return image;
}

void IrregularListBox::startDragAndDrop(const MouseEvent& e, const SparseSet<int>& rows,
                                        const var& description, bool allowDraggingToOtherWindows) {
    DragAndDropContainer* const container = DragAndDropContainer::findParentDragContainerFor(this);
    if (!container)
        return;
    int x = 0, y = 0;
    const Image image = createSnapshotOfRows(rows, x, y);
    // Where the image's corner lies as seen from the mouse: with the corner at (0, 44) and the
    // mouse at (30, 50) it is (-30, -6). The dragged image thus starts exactly over the rows it
    // shows.
    const Point<int> offset = Point<int>(x, y) - e.getEventRelativeTo(this).getPosition();
    container->startDragging(description, this, ScaledImage(image), allowDraggingToOtherWindows,
                             &offset, &e.source);
}

} // namespace juce

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
