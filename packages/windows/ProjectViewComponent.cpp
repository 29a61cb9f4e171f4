/*
 * Shows the items of a project as a tree with a filter and turns clicks, menus, keys and drags
 * into messages to the model. The component owns a hidden root and a tree view; regenerateTree
 * asks the model for its categories and builds header rows with item rows below them. Rows keep
 * little more than a category and a name and ask the model again when they paint or show a
 * tooltip. A menu or a message can lead to a rebuild that destroys the row in use, so code copies
 * what it needs first or puts the rebuild off.
 */
#include "packages/windows/ProjectViewComponent.h"

#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "packages/projects/messages.h"
#include "patcher/dragging/jdrag.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/jmenu.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/filekind.h"
#include "zub/jdrag.h"
#include "zub/menu.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <map>

namespace {

// Also the width of the strip at the left edge where a click opens or closes a row.
constexpr int headerheight = 24;

juce::String text_of(const char* text) {
    return juce::String::fromUTF8(text ? text : "");
}

// Without blanks, in small letters.
juce::String filtertext_tolower(const char* text) {
    return text_of(text).removeCharacters(" \t\r\n\v\f").toLowerCase();
}

// Looks for a picture of this kind and then for the general one for files. The result is kept
// under the kind asked for, so the fallback is found at once the next time; if neither exists, the
// entry stays invalid and the next call tries again.
juce::Image icon_of(const char* kind) {
    static auto& icons = *new std::map<std::string, juce::Image>; // for many rows at once
    auto& icon = icons[kind];
    if (!icon.isValid())
        for (symbol* name : {gensym(kind), "file"_sym})
            if (t_jsurface* const picture = icon.isValid() ? nullptr : filekind_nametoicon(name)) {
                icon = jgraphics_image_from_surface(picture);
                jgraphics_surface_destroy(picture);
            }
    return icon;
}

void draw_triangle(juce::Graphics& g, float x1, float y1, float x2, float y2, float x3, float y3,
                   bool filled) {
    juce::Path path;
    path.addTriangle(x1, y1, x2, y2, x3, y3);
    g.setColour(interface_color("zubwindow_posttext"_sym));
    if (filled)
        g.fillPath(path);
    else
        g.strokePath(path, juce::PathStrokeType(1));
}

// The paths of files that are dropped, as atoms.
std::vector<atom> makeFilenameList(const juce::StringArray& files) {
    std::vector<atom> atoms((size_t)files.size());
    for (int i = 0; i < files.size(); ++i) {
        char pathname[PATH_NAME_SIZE];
        // Nonzero means that the system path couldn't be converted, and then it goes through
        // conformed as it came.
        if (path_fromabsolutesystempath(files[i].toRawUTF8(), pathname))
            atom_setsym(&atoms[(size_t)i], gensym(conformed(files[i].toRawUTF8()).c_str()));
        else
            atom_setsym(&atoms[(size_t)i], gensym(conformed(pathname).c_str()));
    }
    return atoms;
}

_jdrag* drag_of(const juce::DragAndDropTarget::SourceDetails& details) {
    return jdrag_fromstring(details.description.toString().toRawUTF8());
}

// What headers and items have in common: a category, menus, and drags. A header is dragged as the
// first item of its category.
class Row : public juce::TreeViewItem {
public:
    Row(ProjectViewComponent* component, catref* category)
        : component(component), category(category) {}

    // A negative width makes the tree stretch the row across its whole view.
    int getItemWidth() const override { return -1; }

protected:
    object* model() const { return component->model; }

    // Asks the model for the labels, shows them, and sends the chosen index back. With a name both
    // messages carry it; a header passes null and both go out without it.
    void popupMenu(const char* getmenu, const char* result, symbol* name,
                   const juce::MouseEvent& e) {
        // The event's own position is the row's.
        const juce::Point<int> at = e.source.getScreenPosition().roundToInt();
        long count = 0;
        symbol** labels = nullptr;
        if (name)
            object_method(model(), gensym(getmenu), category, name, &count, &labels);
        else
            object_method(model(), gensym(getmenu), category, &count, &labels);
        // The menu runs the message loop: this row may be gone afterwards.
        const juce::Component::SafePointer<juce::Component> there(component);
        // Copied before the menu runs, because the members can't be read once the row is gone.
        // What follows uses only these copies and the arguments.
        object* const asked = model();
        catref* const shown = category;
        const long chosen = count > 0 ? component->popup(count, labels, at) : -1;
        sysmem_freeptr(labels);
        if (chosen < 0 || !there)
            return;
        if (name)
            object_method(asked, gensym(result), shown, name, chosen);
        else
            object_method(asked, gensym(result), shown, chosen);
    }

    // Describes a drag of the item of this name. The model supplies its text and kind, the box
    // carries them as the source of the drag, and the string returned is what drag_of turns back
    // into a drag at the target. An empty value means that no drag starts.
    juce::var describeDrag(symbol* name) {
        symbol *text = nullptr, *kind = nullptr;
        _projectview* const box = component->box;
        if (!category || !name ||
            !object_method(model(), "getdragdescription"_sym, category, name, &text, &kind))
            return {};
        _jdrag* const drag = jdrag_new();
        if (!drag)
            return {};
        box->dragrole = kind;
        box->name = text;
        jdrag_addsource(drag, box, nullptr);
        return text_of(jdrag_tostring(drag));
    }

    ProjectViewComponent* const component;
    catref* const category;
};

class ProjectItem : public Row {
public:
    ProjectItem(ProjectViewComponent* component, catref* category, symbol* name)
        : Row(component, category), name(name) {}

    bool mightContainSubItems() override { return getNumSubItems() > 0; }
    int getItemHeight() const override { return juce::roundToInt(g_projectview_rowheight); }

    void fillBackground(juce::Graphics& g, juce::Rectangle<int> area) {
        if (isSelected())
            g.setColour(interface_color("inspector_selectedrow"_sym)
                            .withMultipliedAlpha(component->hasTreeFocus() ? 1.0f : 0.5f));
        else
            g.setColour(interface_color(getRowNumberInTree() % 2 ? "refbar_stripe2"_sym
                                                                 : "inspector_background"_sym));
        g.fillRect(area);
    }

    void paintItem(juce::Graphics& g, int width, int height) override {
        const char *text = nullptr, *kind = nullptr;
        long flags = 0;
        // If the model no longer knows the item, text stays null and nothing is drawn.
        object_method(model(), "getitemincategory"_sym, category, name, &text, &kind, &flags);
        if (!text)
            return;
        fillBackground(g, {width, height});
        // Marks come from the showparents link, which flags the items that need the selected one.
        if (flags & ITEM_MARKED) {
            g.setColour(interface_color("zubwindow_errortext"_sym));
            g.drawRect(0, 0, width, height, 2);
        }
        const bool flat = component->isFlat(), isexplicit = flags & ITEM_EXPLICIT;
        g.setOpacity(isexplicit ? 1.0f : 0.7f);
        const int middle = (height - 16) / 2;
        // The tree's own indent is zero, so the step for an implicit item below its patcher is
        // made here: 10 pixels, from 26 to 36 for the icon and, further down, from 48 to 58 for
        // the text. In flat mode all rows start at the same place.
        g.drawImage(icon_of(kind && *kind ? kind : "file"),
                    juce::Rectangle<int>(isexplicit || flat ? 26 : 36, middle, 16, 16).toFloat());
        // A changed place counts for more than a missing file if both flags are set.
        symbol* const color = flags & ITEM_LOCALCHANGED ? "zubwindow_warningtext"_sym
                              : flags & ITEM_MISSING    ? "zubwindow_errortext"_sym
                                                        : "zubwindow_posttext"_sym;
        g.setColour(interface_color(color).withMultipliedAlpha(isexplicit ? 1.0f : 0.7f));
        juce::Font font = interface_font(13, flags & ITEM_TOPLEVEL ? "Bold" : "Regular");
        if (!(flags & ITEM_LOCAL))
            font = font.italicised();
        g.setFont(font);
        const int start = isexplicit || flat ? 48 : 58;
        g.drawText(with_disk_signs(text_of(text)), start, 0, width - start, height,
                   juce::Justification::centredLeft, true);
    }

    void paintOpenCloseButton(juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour,
                              bool) override {
        if (component->isFlat() || !getNumSubItems())
            return;
        const float c = area.getHeight() / 2;
        if (isOpen())
            draw_triangle(g, 10.5f, c - 2, 13.5f, c + 2, 16.5f, c - 2, false);
        else
            draw_triangle(g, 11, c - 2.5f, 16, c, 11, c + 2.5f, false);
    }

    void itemClicked(const juce::MouseEvent& e) override {
        getOwnerView()->repaint();
        if (e.mods.isPopupMenu())
            return popupMenu("getcontextualmenu", "contextualmenuresult", name, e);
        // The strip that holds the triangle toggles the row, and the click is still reported to
        // the model below.
        if (e.x <= headerheight)
            setOpen(!isOpen());
        object_method(model(), "categoryitemclicked"_sym, category, name, 0L);
    }
    void itemDoubleClicked(const juce::MouseEvent&) override {
        object_method(model(), "categoryitemdoubleclicked"_sym, category, name);
    }
    // Losing the selection is reported as well, with null for category and name, so that the
    // project empties its details.
    void itemSelectionChanged(bool selected) override {
        object_method(model(), "categoryitemselected"_sym, selected ? category : nullptr,
                      selected ? name : nullptr);
    }

    juce::String getTooltip() override {
        const char* text = nullptr;
        object_method(model(), "getitempathname"_sym, category, name, &text);
        return text_of(text);
    }
    juce::var getDragSourceDescription() override { return describeDrag(name); }

    void cacheSelection() {
        object_method(model(), "regenerate_cacheselection"_sym, category, name);
    }
    // The message can rebuild the tree and destroy this row, so the model, category and name are
    // copied first and nothing touches the row afterwards. Deselecting comes before it, while the
    // row is still there.
    void deleteSelf() {
        object* const asked = model();
        catref* const of = category;
        symbol* const deleted = name;
        setSelected(false, false);
        object_method(asked, "deleteitem"_sym, of, deleted);
    }

    symbol* const name;
    catref* getCategory() const { return category; }
    // The tree saves and restores open rows by these names. An item "main" in patchers gives
    // "patchers/main", which keeps it apart from a "main" in another category.
    juce::String getUniqueName() const override {
        return text_of(category ? category->name->name : "") + "/" + text_of(name->name);
    }
};

struct ProjectItemComparator {
    bool ascending;

    // Compares by name without regard to case. Descending order negates the result, so equal names
    // stay equal and a stable sort keeps their order.
    int compareElements(const ProjectItem* a, const ProjectItem* b) const {
        const int order = text_of(a->name->name).compareIgnoreCase(text_of(b->name->name));
        return ascending ? order : -order;
    }
    bool operator()(const std::unique_ptr<ProjectItem>& a,
                    const std::unique_ptr<ProjectItem>& b) const {
        return compareElements(a.get(), b.get()) < 0;
    }
};

} // namespace

class ProjectCategoryHeaderItem : public Row {
public:
    ProjectCategoryHeaderItem(ProjectViewComponent* component, catref* category, bool isroot)
        : Row(component, category), isroot(isroot) {
        setLinesDrawnForSubItems(false);
    }

    bool mightContainSubItems() override { return true; }
    int getItemHeight() const override { return headerheight; }
    juce::String getUniqueName() const override {
        return isroot ? "/" : text_of(category->name->name);
    }

    void fillBackground(juce::Graphics& g, juce::Rectangle<int> area) {
        g.setColour(interface_color("inspector_header_background"_sym));
        g.fillRect(area);
        g.setColour(interface_color("inspector_headerline"_sym));
        g.fillRect(area.removeFromTop(1));
    }

    void paintItem(juce::Graphics& g, int width, int height) override {
        if (isroot || width <= 0 || height <= 0)
            return;
        fillBackground(g, {width, height});
        const char* text = nullptr;
        object_method(model(), "getcategoryheadername"_sym, category, &text);
        g.setFont(interface_font(15, "Bold"));
        g.setColour(interface_color("zubwindow_posttext"_sym));
        g.drawText(with_disk_signs(text_of(text)), 29, 0, width - 29, height - 1,
                   juce::Justification::centredLeft, true);
    }

    void paintOpenCloseButton(juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour,
                              bool) override {
        const float c = area.getHeight() / 2;
        if (isOpen())
            draw_triangle(g, 9, c - 4, 13.5f, c + 4, 18, c - 4, true);
        else
            draw_triangle(g, 10, c - 4.5f, 17, c, 10, c + 4.5f, true);
    }

    void itemClicked(const juce::MouseEvent& e) override {
        if (isroot)
            return;
        if (e.mods.isPopupMenu())
            return popupMenu("getheadercontextualmenu", "headercontextualmenuresult", nullptr, e);
        if (e.x <= headerheight)
            setOpen(!isOpen());
        object_method(model(), "headeritemclicked"_sym, category);
    }
    void itemSelectionChanged(bool selected) override {
        if (selected && !isroot)
            object_method(model(), "headeritemselected"_sym, category);
    }

    juce::var getDragSourceDescription() override {
        return isroot ? juce::var() : describeDrag(itemNameFromIndex(0));
    }

    // Fetches the current names and picks one by position, or null if the index lies outside, as
    // for a drop behind the last item. The symbol stays valid after the array is freed, as the
    // atoms only point to it.
    symbol* itemNameFromIndex(int index) const {
        long count = 0;
        atom* names = nullptr;
        symbol* name = nullptr;
        if (!category)
            return nullptr;
        object_method(model(), "getitemsforcategory"_sym, category, &count, &names);
        if (index >= 0 && index < count)
            name = atom_getsym(names + index);
        sysmem_freeptr(names);
        return name;
    }

    bool isInterestedInFileDrag(const juce::StringArray& files) override {
        // The root accepts files without asking the model; filesDropped then passes null for both
        // category and name.
        if (isroot)
            return true;
        std::vector<atom> paths = makeFilenameList(files);
        return object_method(model(), "candropfiles"_sym, category, itemNameFromIndex(0),
                             (long)paths.size(), paths.data()) != nullptr;
    }
    void filesDropped(const juce::StringArray& files, int index) override {
        std::vector<atom> paths = makeFilenameList(files);
        finishDrop(object_method(model(), "dropfiles"_sym, category,
                                 isroot ? nullptr : itemNameFromIndex(index), (long)paths.size(),
                                 paths.data()));
    }

    bool isInterestedInDragSource(const juce::DragAndDropTarget::SourceDetails& details) override {
        // Drags from inside the program need a category to land in, so the root refuses them.
        _jdrag* const drag = isroot ? nullptr : drag_of(details);
        return drag &&
               object_method(model(), "item_acceptsdrag"_sym, category, itemNameFromIndex(0), drag);
    }
    void itemDropped(const juce::DragAndDropTarget::SourceDetails& details, int index) override {
        if (_jdrag* const drag = drag_of(details))
            finishDrop(object_method(model(), "item_dragdrop"_sym, category,
                                     itemNameFromIndex(index), drag));
    }

private:
    // The tree is still in the middle of the drop.
    void finishDrop(const void* done) {
        // A nonzero result means that the model took the drop. The rebuild would destroy this very
        // row, so it waits for the message loop; the safe pointer covers a component that is gone
        // before then.
        if (done)
            juce::MessageManager::callAsync(
                [there = juce::Component::SafePointer<ProjectViewComponent>(component)] {
                    if (there)
                        there->regenerateTree();
                });
    }

    const bool isroot;
};

namespace {

class ProjectViewTreeView : public juce::TreeView {
public:
    explicit ProjectViewTreeView(ProjectViewComponent* component) : component(component) {
        setIndentSize(0);
        setDefaultOpenness(true);
        setRootItemVisible(false);
        // selected_item relies on there being one selected row at most.
        setMultiSelectEnabled(false);
        lookAndFeelChanged();
    }

    void lookAndFeelChanged() override { // the theme
        setColour(dragAndDropIndicatorColourId, interface_color("inspector_selectedrow"_sym));
    }

    void mouseDown(const juce::MouseEvent& e) override {
        // Opens the add menu for a popup click on the tree itself and, as long as there are no
        // rows, for a plain click too.
        if (e.mods.isPopupMenu() || !getRootItem() || !getRootItem()->getNumSubItems())
            component->popupAddMenu(e.getScreenPosition());
    }

private:
    ProjectViewComponent* const component;
};

// Null if nothing is selected or the selected row is a header.
ProjectItem* selected_item(juce::TreeView& tree) {
    return dynamic_cast<ProjectItem*>(tree.getSelectedItem(0));
}

// The patcher below which it stands; null for others.
symbol* patcher_above(const ProjectItem& item) {
    // At the top level the parent is a header, so the cast gives null.
    const auto* const above = dynamic_cast<ProjectItem*>(item.getParentItem());
    return above ? above->name : nullptr;
}

} // namespace

ProjectViewComponent::ProjectViewComponent(_projectview* shownBox, void* shownView,
                                           object* shownModel)
    : box(shownBox), model(shownModel), view(shownView),
      root(std::make_unique<ProjectCategoryHeaderItem>(this, nullptr, true)),
      tree(std::make_unique<ProjectViewTreeView>(this)) {
    setWantsKeyboardFocus(true);
    tree->setRootItem(root.get());
    addAndMakeVisible(*tree);
    regenerateTree();
}

ProjectViewComponent::~ProjectViewComponent() {
    // The tree still points to the root item, so it has to go first, whatever the order of the
    // members.
    tree.reset();
}

bool ProjectViewComponent::hasTreeFocus() const {
    return tree && tree->hasKeyboardFocus(true);
}

// --- Filling

void ProjectViewComponent::addCategory(long index, const juce::String& filter) {
    // Builds the rows of one category and adds its header to the root if anything passes the
    // filter. In flat mode all items stand at one level; otherwise only the explicit ones do, with
    // the implicit items they need below them.
    const auto sortmode = object_attr_getlong(model, "sortmode"_sym);
    auto* const category = (catref*)object_method(model, "getcategoryreference"_sym, index);
    long count = 0;
    atom* names = nullptr;
    const bool failed =
        object_method(model, flat ? "getitemsforcategory"_sym : "getexplicititemsforcategory"_sym,
                      category, &count, &names) != nullptr;
    const auto matches = [&](const symbol* name) {
        return filter.isEmpty() || filtertext_tolower(name->name).contains(filter);
    };
    std::vector<std::unique_ptr<ProjectItem>> items;
    for (long i = 0; !failed && i < count; ++i) {
        symbol* const name = atom_getsym(names + i);
        auto item = std::make_unique<ProjectItem>(this, category, name);
        long needed = 0;
        atom* records = nullptr;
        // The project answers only for patchers; for other categories needed stays 0 and there are
        // no inner rows.
        if (!flat)
            object_method(model, "getimplicititemsforcategoryitem"_sym, category, name, &needed,
                          &records);
        std::vector<std::unique_ptr<ProjectItem>> inner;
        const auto add_inner = [&] { // of one category, by name
            std::stable_sort(inner.begin(), inner.end(), ProjectItemComparator{true});
            for (auto& each : inner)
                item->addSubItem(each.release());
            inner.clear();
        };
        for (long k = 0; k < needed; ++k) {
            // Each record is a copy that belongs to this loop, which frees it after its last use;
            // the array follows after the loop.
            auto* const record = (implicititem*)records[k].value.as_obj;
            // A change of category closes a group: with two patchers and then an image, the
            // patchers are sorted and added before the image is collected. This needs the records
            // to arrive grouped by category.
            if (!inner.empty() && inner.back()->getCategory() != record->category)
                add_inner();
            if (matches(record->name))
                inner.push_back(
                    std::make_unique<ProjectItem>(this, record->category, record->name));
            sysmem_freeptr(record);
        }
        sysmem_freeptr(records);
        add_inner();
        // A patcher whose own name doesn't match stays if an item below it does, as that item
        // would have no place otherwise.
        if (item->getNumSubItems() || matches(name))
            items.push_back(std::move(item));
    }
    sysmem_freeptr(names);
    if (items.empty())
        return;
    // Sort mode 0 keeps the order of the model, 1 sorts upwards and other values downwards.
    if (sortmode)
        std::stable_sort(items.begin(), items.end(), ProjectItemComparator{sortmode == 1});
    auto header = std::make_unique<ProjectCategoryHeaderItem>(this, category, false);
    // From release on, the parent row owns its child.
    for (auto& each : items)
        header->addSubItem(each.release());
    root->addSubItem(header.release());
}

void ProjectViewComponent::regenerateTree() {
    if (!tree || !model)
        return;
    // After clearSubItems this pointer dangles; from then on it is only tested for null.
    ProjectItem* const selected = selected_item(*tree);
    if (selected) {
        selected->cacheSelection();
        // An implicit item can stand below several patchers, so its name alone wouldn't find the
        // same row again.
        selectedBelow = patcher_above(*selected);
    }
    const std::unique_ptr<juce::XmlElement> openness(tree->getOpennessState(true));
    // Selection and open rows must be read before this, as it deletes the rows.
    root->clearSubItems();
    const juce::String filter = filtertext_tolower(box->filtertext->name);
    // addCategory reads flat, so it has to be set before the loop.
    flat = object_attr_getlong(model, "viewmode"_sym) != 0;
    const auto categories = (long)object_method(model, "getnumcategories"_sym);
    for (long i = 0; i < categories; ++i)
        addCategory(i, filter);
    // Rows are found again by their unique names. The selection is left to the model below, since
    // the project finds the item by name even if its category has changed.
    if (openness)
        tree->restoreOpennessState(*openness, false);
    if (selected) {
        object_method(model, "regenerate_restoreselection"_sym);
        // Null for category and name makes the project empty its details and drop the marks.
        if (!selected_item(*tree)) // it isn't shown any more
            object_method(model, "categoryitemselected"_sym, nullptr, nullptr);
    }
    root->treeHasChanged();
    repaint();
}

void ProjectViewComponent::rowHeightChanged() {
    // Makes the tree ask the rows for their heights again.
    root->treeHasChanged();
    repaint();
}

// --- The selection

bool ProjectViewComponent::getSelection(void** category, symbol** name) const {
    const ProjectItem* const item = selected_item(*tree);
    // Without a selection both results are left as they were, so callers set them to null first.
    if (!item)
        return false;
    *category = item->getCategory();
    *name = item->name;
    return true;
}

// Selects the row of this category and name. The first match is kept unless a later one stands
// below the patcher remembered in selectedBelow: if a and b both need the item and b was
// remembered, the row below a is found first and then replaced by the one below b.
void ProjectViewComponent::restoreSelection(void* category, const symbol* name) {
    ProjectItem* found = nullptr;
    const std::function<void(juce::TreeViewItem*)> look = [&](juce::TreeViewItem* item) {
        auto* const row = dynamic_cast<ProjectItem*>(item);
        if (row && row->getCategory() == category && row->name == name &&
            (!found || patcher_above(*row) == selectedBelow)) // several patchers may need it
            found = row;
        for (int i = 0; i < item->getNumSubItems(); ++i)
            look(item->getSubItem(i));
    };
    look(root.get());
    // Selecting runs itemSelectionChanged, so the model hears of it and fills the details again.
    if (found)
        found->setSelected(true, true);
}

void ProjectViewComponent::deselectSelection() {
    tree->clearSelectedItems();
}

// --- On the screen

void ProjectViewComponent::paint(juce::Graphics& g) {
    g.fillAll(interface_color("inspector_background"_sym));
    if (root->getNumSubItems() || getHeight() < 21)
        return;
    g.setColour(interface_color("toolbar_enabled_off"_sym));
    g.setFont(interface_font(96, "Bold"));
    g.drawFittedText("+", 4, 0, getWidth() - 4, getHeight(), juce::Justification::centred, 1);
    // With a filter set, an empty tree doesn't mean an empty project, so the hint to add files is
    // left out.
    if (getHeight() < 240 || box->filtertext != ps_)
        return;
    g.setFont(interface_font(14));
    // At most 230 wide, otherwise 4 pixels from each side: a view of 200 gives 192, starting at 4.
    const int width = std::min(230, getWidth() - 8);
    g.drawFittedText(text_of(str_tr("Drop files here, or add some.")), (getWidth() - width) / 2,
                     getHeight() / 2 + 44, width, 40, juce::Justification::centredTop, 2);
}

void ProjectViewComponent::resized() {
    tree->setBounds(getLocalBounds());
}

bool ProjectViewComponent::keyPressed(const juce::KeyPress& key) {
    if (key.isKeyCode(juce::KeyPress::deleteKey) || key.isKeyCode(juce::KeyPress::backspaceKey))
        if (ProjectItem* const item = selected_item(*tree))
            item->deleteSelf();
    // False lets the key travel on to parent components, even after a deletion.
    return false;
}

long ProjectViewComponent::popup(long count, symbol** labels, juce::Point<int> screen) {
    // The labels are only borrowed; popupMenu frees them, and reads a negative result as no
    // choice.
    return jmenu_proxy_popup(count, labels, patcherview_getrootview((_patcherview*)view), screen.x,
                             screen.y);
}

void ProjectViewComponent::popupAddMenu(juce::Point<int> screen) {
    if (t_jmenu* const menu = jmenu_lookup("addprojectitem"_sym))
        jmenu_popup(menu, patcherview_getrootview((_patcherview*)view)->holder, screen.x, screen.y,
                    nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
