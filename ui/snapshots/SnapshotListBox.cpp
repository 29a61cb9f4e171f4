/*
 * Shows the snapshots of box->refobject as one section of rows and turns clicks, keys and drags
 * into messages to the view. Rows shift as snapshots come and go, so the selection, a drag and a
 * name being typed each hold an ID and look their row up again. After a change, updateRows lets
 * the model ask what the object offers, rereads the rows and selects the chosen snapshot again.
 * The list counts its header as row 0: snapshot row n is list row n + 1.
 */
#include "ui/snapshots/SnapshotListBox.h"

#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "patcher/snapshots/snapshotlist.h"
#include "ui/DrawableRemapper.h"
#include "ui/lists/keysafterediting.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/snapshots/snapshotlistview.h"
#include "ui/widgets/EmptyMessage.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jdrag.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

// Where the column of the triangle that restores ends. The circle behind it says where the snapshot
// is kept, which is settled when it is taken.
constexpr int restore_end = 41;
// Left edge of the field in which a name is typed. It lies behind restore_end, so the field leaves
// the triangle free.
constexpr int name_start = 54;

// The same in every order of them; empty for objects that keep their snapshots in their own way.
static symbol* id_of(object* client, long row) {
    const _snapshotlist* const all = client ? snapshotlist_of(client) : nullptr;
    return all ? container_id(snapshotlist_container(all, row)) : ps_;
}

// -1: it has gone.
static long row_of(object* client, symbol* id) {
    const _snapshotlist* const all = client && id != ps_ ? snapshotlist_of(client) : nullptr;
    return all ? snapshotlist_position(all, id) : -1;
}

static symbol* name_at(object* client, long row) {
    return (symbol*)object_method(client, "getsnapshotname"_sym, row);
}

// A snapshot while its name is typed: its row, name and ID at first. Others may come and go
// meanwhile, and it may be taken anew.
using TypedSnapshot = std::array<atom, 3>;

// The order counts: row_of reads the row from atom 0, the name from atom 1 and the ID from atom 2.
static TypedSnapshot typed_snapshot(object* client, long row) {
    return {long_value(row), symbol_value(name_at(client, row)), symbol_value(id_of(client, row))};
}

static long row_of(object* client, const atom* snapshot) { // -1: it is gone
    const long row = atom_getlong(snapshot);
    const long place = row_of(client, atom_getsym(snapshot + 2));
    // The ID decides while it can be found, even if the row has changed. If not, the old row still
    // counts as long as it bears the name it had at first; this covers a snapshot that was taken
    // anew and objects without IDs.
    return place >= 0 ? place : name_at(client, row) == atom_getsym(snapshot + 1) ? row : -1;
}

// Has the form of a deferred method, with a symbol, a count and atoms, so that the label can call
// it directly or hand it to defer_low. If the snapshot has gone, the name is dropped.
static void rename_snapshot(object* client, symbol* name, long, atom* snapshot) {
    // Lives to the end of the function, so it encloses the change of the name.
    const SnapshotEdit editing(client);
    if (const long row = row_of(client, snapshot); row >= 0)
        object_method(client, "setsnapshotname"_sym, row, name);
}

// The name of a row while it is typed, over the row.
class SnapshotLabel : public juce::Component {
public:
    SnapshotLabel(snapshotlistview* shownBox, int editedRow, const juce::String& name,
                  const juce::Font& font)
        : box(shownBox), client(shownBox->refobject), snapshot(typed_snapshot(client, editedRow)),
          row(editedRow) {
        label.setFont(font);
        label.setText(name, juce::dontSendNotification);
        label.setColour(juce::Label::backgroundColourId,
                        interface_color("inspector_texteditor_background"_sym));
        label.setColour(juce::TextEditor::highlightColourId,
                        interface_color("inspector_selection"_sym));
        addAndMakeVisible(label);
        // At once: the click that ends it may close the window or show other snapshots.
        label.onTextChange = [this] {
            rename_snapshot(client, gensym(label.getText().toRawUTF8()), 3, snapshot.data());
        };
        // It is still in the middle of closing then.
        label.onEditorHide = [this] {
            // The label may be deleted before the message runs; the safe pointer is null then.
            juce::MessageManager::callAsync([there = SafePointer<SnapshotLabel>(this)] {
                if (!there)
                    return;
                // Found before rowtoedit is reset, because that may delete the label and with it
                // the way to its parents. The list is held safely for the same reason.
                const SafePointer<juce::ListBox> list =
                    there->findParentComponentOfClass<juce::ListBox>();
                object_attr_setlong(there->box, "rowtoedit"_sym, -1);
                if (list)
                    take_keys_after_editing(*list);
            });
        };
    }
    // Also when it is taken away while somebody types. Later, as the list is being changed.
    ~SnapshotLabel() override {
        // getText(true) gives what stands in the open editor, getText() the last text that was
        // accepted. They differ when typing was cut off, and then the name still has to be set.
        const juce::String typed = label.getText(true);
        if (typed != label.getText())
            defer_low(client, (method)rename_snapshot, gensym(typed.toRawUTF8()),
                      (long)snapshot.size(), snapshot.data());
    }

    int getRow() const { return row; }
    bool hasMoved() const {
        // Also true when the snapshot has gone, as -1 differs from the row. If the view shows
        // another object by now, the rows cannot be compared and the answer is false.
        return client == box->refobject && row_of(client, snapshot.data()) != row;
    }

    void resized() override {
        // A row of 300 by 20 gives a field at 54, 2 of 244 by 16.
        label.setBounds(name_start, 2, getWidth() - 2 - name_start, getHeight() - 4);
    }
    void parentHierarchyChanged() override {
        // The editor needs a parent to open in, so the constructor would be too early. JUCE also
        // reports changes further up, and the flag keeps those from opening it again.
        if (getParentComponent() && !std::exchange(begun, true))
            label.showEditor();
    }

private:
    juce::Label label;
    snapshotlistview* const box;
    object* const client; // the label goes with it
    // Must stay behind client: members are initialised in the order of their declaration, and this
    // one is filled by asking client.
    TypedSnapshot snapshot;
    const int row;
    bool begun = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SnapshotLabel)
};

// --- Rows

static long ask(const snapshotlistview* box, symbol* message, long row = 0) {
    // Needs a refobject, which callers test first.
    return (long)object_method(box->refobject, message, row);
}

void* SnapshotListBoxModel::getSectionAtIndex(int) {
    return "Snapshots"_sym;
}

int SnapshotListBoxModel::getNumRowsForSection(void*) {
    // With three snapshots and "New..." on offer there are four rows, and "New..." is row 3.
    return box->refobject ? (int)ask(box, "getnumsnapshots"_sym) + offersNew : 0;
}

void SnapshotListBoxModel::update() {
    // Asked before the list counts its rows, since the number of rows includes this answer.
    offersNew = box->refobject && ask(box, "cansnapshot"_sym);
    if (box->draggedrow < 0 || !dragged || dragged == ps_)
        return;
    // The dragged snapshot may have moved or gone. Once it has gone, the line that marks its
    // target goes too.
    box->draggedrow = row_of(box->refobject, dragged);
    if (box->draggedrow < 0)
        box->insertionindex = -1;
}

bool SnapshotListBoxModel::isNewRow(int row) const {
    // The row behind the last snapshot. -1, for no row, is never taken for it.
    return box->refobject && row == ask(box, "getnumsnapshots"_sym);
}

juce::String SnapshotListBoxModel::getSectionHeaderName(void*) {
    return juce::String::fromUTF8(str_tr("Snapshots"));
}

static juce::String name_of(const snapshotlistview* box, int row) {
    const auto* const name =
        (symbol*)object_method(box->refobject, "getsnapshotname"_sym, (long)row);
    return juce::String::fromUTF8(name ? name->name : "");
}

void SnapshotListBoxModel::getSectionItem(void*, int row, juce::Image& icon,
                                          juce::Image* secondIcon, juce::String& text,
                                          juce::String& detail) {
    icon = {};
    text.clear();
    detail.clear();
    if (!box->refobject)
        return;
    if (isNewRow(row)) {
        text = juce::String::fromUTF8(str_tr("New..."));
        return;
    }
    detail = name_of(box, row);
    const bool odd = row % 2;
    // The triangle tells three states apart: another snapshot, the current one, and the current
    // one when the object no longer reports it as valid.
    const Icon state = row != ask(box, "getcurrentsnapshot"_sym)                  ? OTHER
                       : object_attr_getlong(box->refobject, "snapshotvalid"_sym) ? CURRENT
                                                                                  : CHANGED;
    icon = getIcon(state, odd);
    // Callers that want a single icon pass null.
    if (secondIcon)
        *secondIcon = getIcon(ask(box, "getembedsnapshot"_sym, row) ? EMBEDDED : INFILE, odd);
}

// --- Looks

juce::Image SnapshotListBoxModel::getIcon(Icon icon, bool oddRow) {
    // Indexed by Icon, so the order here must be that of the enumeration. The circles are filled
    // with the background of their row, which is why icons are kept separately for odd and even
    // rows.
    const struct {
        const char* file;
        symbol* line;
        symbol* fill;
        double scale;
    } drawings[] = {
        {"cp_triangle_fill.svg", "zubwindow_posttext"_sym, "zubwindow_posttext"_sym, 2.25},
        {"cp_triangle_fill.svg", "toolbar_disabled_inactive"_sym, "toolbar_disabled_inactive"_sym,
         2.25},
        {"cp_triangle_fill.svg", "toolbar_enabled_modified"_sym, "toolbar_enabled_modified"_sym,
         2.25},
        {"filledcircle.svg", "zubwindow_posttext"_sym,
         oddRow ? "inspector_background"_sym : "refbar_stripe2"_sym, 3},
        {"circle.svg", "zubwindow_posttext"_sym,
         oddRow ? "inspector_background"_sym : "refbar_stripe2"_sym, 3},
    };
    const auto& drawing = drawings[icon];
    auto& kept = icons[icon][oddRow];
    const juce::Colour line = interface_color(drawing.line), fill = interface_color(drawing.fill);
    // The colours are kept beside the image, so a change of theme leads to a new drawing.
    if (kept.image.isValid() && kept.line == line && kept.fill == fill)
        return kept.image;
    juce::Drawable* original = nullptr;
    jsvg_load_drawable(drawing.file, &original);
    // Nothing is kept in this case, so the next call tries to load the drawing again.
    if (!original)
        return {};
    DrawableRemapper remapper(original);
    remapper.setMapColor(juce::Colours::black, line);
    remapper.setMapColor(juce::Colours::white, fill);
    // At a row height of 20 the triangle has the size (int)(20 / 2.25) = 8 and stands at 10 - 4 =
    // 6 from the left; its top is 4 higher, at 2.
    const int height = getRowHeight(), size = (int)(height / drawing.scale),
              left = (int)(height / 2. - size / 2.);
    kept = {juce::Image(juce::Image::ARGB, height, height, true), line, fill};
    // Draws into the kept image itself. JUCE images share their pixels, so returning one copies no
    // picture.
    juce::Graphics g(kept.image);
    remapper.createRemappedCopy()->drawWithin(
        g, juce::Rectangle<int>(left, left - 4, size, size).toFloat(),
        juce::RectanglePlacement::centred, 1);
    return kept.image;
}

juce::Font SnapshotListBoxModel::getSectionItemFont(void*, int) {
    return find_font(systemfontsym(), 0, false, 13, false).italicised();
}

juce::Colour SnapshotListBoxModel::getSectionHeaderBackgroundColour(void*, bool) {
    return interface_color("inspector_background"_sym);
}

juce::Colour SnapshotListBoxModel::getSectionHeaderTextColour(void*, bool) {
    return interface_color("zubwindow_posttext"_sym);
}

juce::Colour SnapshotListBoxModel::getSectionItemTextColour(void*, int, bool) {
    return interface_color("zubwindow_posttext"_sym);
}

juce::Colour SnapshotListBoxModel::getSectionItemBackgroundColour(void*, int row, bool selected) {
    // The selection fades to half while the list is without the focus.
    if (selected)
        return interface_color("inspector_selectedrow"_sym)
            .withMultipliedAlpha(box->focused ? 1.0f : 0.5f);
    return interface_color(row % 2 ? "inspector_background"_sym : "refbar_stripe2"_sym);
}

bool SnapshotListBoxModel::paintSectionRowItem(void* section, int row, juce::Graphics& g, int width,
                                               int height, bool selected) {
    juce::Image icon, second;
    juce::String text, detail;
    getSectionItem(section, row, icon, &second, text, detail);
    g.setColour(getSectionItemBackgroundColour(section, row, selected));
    // The view may have no component, and its look may be another class; the item is not drawn
    // then.
    if (auto* const look = box->component
                               ? dynamic_cast<ZubLookAndFeel*>(&box->component->getLookAndFeel())
                               : nullptr)
        look->paintRowItem(g, width, height, selected, row % 2, getSectionItemFont(section, row),
                           icon, &second, text, detail, false);
    // A row shows no target line while it is the one being dragged.
    if (row == box->draggedrow)
        return true;
    constexpr int line = 2; // where the dragged row would go
    g.setColour(juce::Colours::steelblue);
    // The index names the gap above a row. The gap below the last one has no row of its own, so
    // the last row draws it at its bottom: of four rows, row 3 draws index 4.
    if (box->insertionindex == row)
        g.fillRect(0, 0, width, line);
    else if (box->insertionindex == row + 1 && row + 1 == getNumRowsForSection(section))
        g.fillRect(0, height - line, width, line);
    return true;
}

bool SnapshotListBoxModel::paintSectionHeader(void* section, juce::Graphics& g, int width,
                                              int height, bool) {
    g.fillAll(interface_color("inspector_header_background"_sym));
    g.setColour(interface_color("inspector_headerline"_sym));
    g.fillRect(0, 0, width, 1);
    g.setColour(interface_color("zubwindow_posttext"_sym));
    g.setFont(find_font(systemfontsym(), 0, true, 15, false));
    g.drawText(getSectionHeaderName(section), 26, 0, width - 26, height,
               juce::Justification::centredLeft, true);
    return true;
}

juce::Component* SnapshotListBoxModel::refreshComponentForSectionRow(void* section, int row,
                                                                     bool selected,
                                                                     juce::Component* existing) {
    // The list hands over the old component, which must be returned or deleted. This deletes it on
    // each path that does not release it.
    std::unique_ptr<juce::Component> former(existing);
    auto* const label = dynamic_cast<SnapshotLabel*>(existing);
    // The row now shows another snapshot, so typing ends here. The label's destructor passes on
    // what was typed.
    if (label && label->hasMoved())
        box->rowtoedit = -1; // what was typed goes to its snapshot
    const bool edited = row == box->rowtoedit && selected && box->refobject && !isNewRow(row);
    // Keeping the same label preserves the open editor with its cursor and text whenever the rows
    // are refreshed.
    if (label && edited && label->getRow() == row)
        return former.release();
    return edited ? new SnapshotLabel(box, row, name_of(box, row), getSectionItemFont(section, row))
                  : nullptr;
}

// --- What the user does

void SnapshotListBoxModel::tell(const char* message) {
    object_method(box, gensym(message));
}

void SnapshotListBoxModel::sectionItemClicked(void* section, int row, const juce::MouseEvent& e) {
    // Where the button went down decides, not where it was released. Up to restore_end a click
    // sends the same message as "Restore Snapshot" in the menu.
    const int x = e.getMouseDownX();
    if (isNewRow(row))
        tell("addsnapshot");
    else if (e.mods.isPopupMenu()) // wherever: nobody restores by a right click
        showMenu(row, e);
    else if (x <= restore_end)
        tell("doubleclicked");
    else {
        // Ends any typing, then reports the row even if it was selected before.
        object_attr_setlong(box, "rowtoedit"_sym, -1);
        selectedRowsChangedInSection(section, row);
    }
}

static void show_file(void* client, long row) {
    char name[FILE_NAME_SIZE] = "";
    t_pathid folder = 0;
    // An answer other than 0 means that there is no file to show.
    if (object_method(client, "getfileinfo"_sym, row, name, &folder))
        return;
    if (void* const workspace = object_new("nobox"_sym, "workspace"_sym)) {
        object_method(workspace, "revealinfinder"_sym, (long)folder, name);
        object_free(workspace);
    }
}

void SnapshotListBoxModel::showMenu(int row, const juce::MouseEvent& e) {
    auto* const view =
        box->owner ? (_patcherview*)object_attr_getobj(box->owner, "patcherview"_sym) : nullptr;
    // The popup opens over the root view of this patcher view, so without one there is no menu.
    if (!view)
        return;
    struct Entry {
        const char* label;
        const char* message;
    };
    // The entry without a message is the one that show_file handles.
    std::vector<Entry> entries{
        {"Restore Snapshot", "doubleclicked"},
        {"Snapshot", "snapshotselected"},
        {"Add Snapshot", "addsnapshot"},
        {"Rename Snapshot", "renameselectedsnapshot"},
        {"Delete Snapshot", "deleteselectedsnapshot"},
        {"Show in File Manager", nullptr},
    };
    // Index 2 is "Add Snapshot", so this must follow any change of order above. It also has to
    // precede the labels, as the chosen number counts in both lists.
    if (!offersNew)
        entries.erase(entries.begin() + 2);
    std::vector<symbol*> labels;
    for (const Entry& each : entries)
        labels.push_back(gensym_tr(each.label));
    const juce::Point<int> place = e.getScreenPosition();
    // The view may close or turn to another object while the menu is open. So the component is
    // checked before box is touched again.
    const juce::Component::SafePointer<juce::Component> there(box->component);
    const long chosen = jmenu_proxy_popup((long)labels.size(), labels.data(),
                                          patcherview_getrootview(view), place.x, place.y);
    if (chosen < 0 || !there || !box->refobject)
        return;
    if (entries[chosen].message)
        tell(entries[chosen].message);
    else
        show_file(box->refobject, row);
}

void SnapshotListBoxModel::sectionItemDoubleClicked(void*, int row, const juce::MouseEvent&) {
    // On "New..." the single click has already added a snapshot, and there is no name to change.
    if (!isNewRow(row))
        tell("renameselectedsnapshot");
}

void SnapshotListBoxModel::selectedRowsChangedInSection(void*, int row) {
    // "New..." leaves the last selected row as it was, while -1 is stored and means none.
    if (!isNewRow(row))
        box->lastselectedrow = row;
    if (box->owner)
        object_method(box->owner, "refreshcommands"_sym);
}

void SnapshotListBoxModel::deleteKeyPressed(void*, int row) {
    if (!isNewRow(row))
        tell("deleteselectedsnapshot");
}

void SnapshotListBoxModel::returnKeyPressed(void*, int row) {
    tell(isNewRow(row) ? "addsnapshot" : "doubleclicked");
}

juce::String SnapshotListBoxModel::getSectionDragSourceDescription(void*,
                                                                   juce::SparseSet<int> rows) {
    // Drags the first of the rows. "New..." cannot be dragged: it gives an empty description and
    // no dragged row.
    box->draggedrow = rows.isEmpty() || isNewRow(rows[0]) ? -1 : rows[0];
    if (box->draggedrow < 0)
        return {};
    // Noted at the start, so that update() can follow the snapshot if rows shift during the drag.
    dragged = id_of(box->refobject, box->draggedrow);
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, box, nullptr);
    return juce::String::fromUTF8(jdrag_tostring(drag));
}

// --- The list

SnapshotListBox::SnapshotListBox(snapshotlistview* shownBox, SnapshotListBoxModel* rows)
    : HierarchicalListBox({}, rows), box(shownBox), model(rows), chosen(ps_) {
    setColour(backgroundColourId, juce::Colours::transparentBlack);
}

// Gives the row among the snapshots, or -1 for no selection, the header and "New...".
int SnapshotListBox::getSelectedSnapshot() const {
    const int selected = getSelectedRow();
    void* section = nullptr;
    int row = -1;
    bool header = false;
    if (selected >= 0)
        rowToSectionAndRow(selected, &section, row, header);
    return header || model->isNewRow(row) ? -1 : row;
}

void SnapshotListBox::selectNext() {
    // A list row is also the number of the snapshot behind it. With three snapshots, list row 3
    // holds the last, and isNewRow(3) stops the selection there.
    if (!model->isNewRow(std::max(getSelectedRow(), 0))) // the header is row 0: the one behind
        HierarchicalListBox::selectNext();
}

void SnapshotListBox::selectedRowsChanged(int lastRow) {
    HierarchicalListBox::selectedRowsChanged(lastRow);
    // While updateRows is at work, the list may move the selection by itself. That is no choice of
    // the user and must not replace the chosen ID.
    if (!updating)
        chosen = id_of(box->refobject, getSelectedSnapshot());
}

// The list selects places, not snapshots.
void SnapshotListBox::updateRows() {
    const juce::ScopedValueSetter<bool> now(updating, true);
    // IDs belong to one object, so the choice is forgotten when the view turns to another.
    if (std::exchange(chosenof, box->refobject) != box->refobject)
        chosen = ps_;
    // Comes before updateContent, which counts the rows with the answer found here.
    model->update();
    updateContent();
    // Selects without scrolling. If the chosen snapshot has gone, the list keeps the place it had.
    if (const long row = row_of(box->refobject, chosen); row >= 0)
        selectRow((int)row + 1, true, true); // behind the header
    fixSelection();
    repaint();
}

static std::string whats_missing(const snapshotlistview* box) {
    if (!box->refobject)
        return box->whyempty ? box->whyempty : "";
    // Tested first: an object with neither snapshots nor a way to take one gets the explanation
    // instead of a list of names.
    if (!ask(box, "getnumsnapshots"_sym) && !ask(box, "cansnapshot"_sym))
        return str_tr("Snapshots keep the values of objects whose inspector has "
                      "\"Parameter Mode Enable\" on.");
    const std::string names = snapshotlist_leftout(box->refobject);
    char text[1024] = "";
    // Many names may not fit; snprintf then cuts the text and still ends it. A translation must
    // keep the single %s.
    if (!names.empty())
        snprintf(text, sizeof(text),
                 format_tr("Not kept: %s. Their inspector has \"Parameter Mode Enable\" off."),
                 names.c_str());
    return text;
}

// Below the rows.
void SnapshotListBox::paintOverChildren(juce::Graphics& g) {
    const juce::String text = juce::String::fromUTF8(whats_missing(box).c_str());
    // The number of rows is also the list row of the last one, because the header is 0. Without
    // any rows the message begins at the top.
    const int last = model->getNumRowsForSection(nullptr); // behind the header
    if (text.isNotEmpty())
        EmptyMessage::draw(
            g, getLocalBounds().withTop(last ? getRowPosition(last, true).getBottom() : 0), text);
}

juce::String SnapshotListBox::getTooltipForRow(int listRow) {
    void* section = nullptr;
    int row = -1;
    bool header = false;
    rowToSectionAndRow(listRow, &section, row, header);
    const int x = getMouseXYRelative().x;
    // The hint belongs to the triangle, so it ends where a click no longer restores.
    if (!box->refobject || !section || header || model->isNewRow(row) || x > restore_end)
        return {};
    return juce::String::fromUTF8(str_tr("Restore Snapshot"));
}

// The keys of the list stop at each row, also at the header and at "New...".
bool SnapshotListBox::keyPressed(const juce::KeyPress& key) {
    // Up and down go to otherKeyPressed with the selected list row and pass by the handling of the
    // base class.
    if (key.isKeyCode(juce::KeyPress::upKey) || key.isKeyCode(juce::KeyPress::downKey))
        return otherKeyPressed(key, getSelectedRow());
    // A key may set off something that deletes this list, so no member is touched afterwards
    // without asking the pointer.
    const SafePointer<juce::Component> there(this);
    const int before = getSelectedRow();
    const bool used = HierarchicalListBox::keyPressed(key);
    if (there && getSelectedRow() != before) {
        // The key led to the header, which is no snapshot: go on to the first row.
        if (getSelectedRow() == 0)
            selectNext();
        fixSelection();
    }
    return used;
}

// Moves the selection off "New..." to the last snapshot, then reports it to the model even if
// nothing moved, so that the last selected row and the commands are up to date.
void SnapshotListBox::fixSelection() {
    const int row = getSelectedRow() - 1;
    if (row >= 0 && model->isNewRow(row)) {
        // With three snapshots "New..." is row 3, and list row 3 is the last snapshot. At row 0
        // there are no snapshots, so nothing stays selected.
        if (row > 0)
            selectRow(row, false, true);
        else
            deselectAllRows();
    }
    model->selectedRowsChangedInSection(nullptr, getSelectedSnapshot());
    if (!updating)
        chosen = id_of(box->refobject, getSelectedSnapshot());
}

// Takes the header off the list's index and keeps the result among the rows: above the header -1
// becomes 0, and below four rows 5 becomes 4, the gap behind the last.
int SnapshotListBox::getInsertionRow(juce::Point<int> place) const {
    return juce::jlimit(0, model->getNumRowsForSection(nullptr),
                        getInsertionIndexForPosition(place.x, place.y) - 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
