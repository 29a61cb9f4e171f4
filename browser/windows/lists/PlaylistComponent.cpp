/*
 * Shows a client's items as the rows of a tree view and turns mouse, menu and drag events into
 * messages to that client. A hidden root holds one PlaylistItem for each item, and each of these
 * makes an ItemFace that catches the mouse and passes it on through tell(). A message may
 * regenerate the list and so delete the item that sent it, which is why several handlers take a
 * SafePointer first and test it before they go on. Drops reach either an item or the root, whose
 * index of -1 tells the two apart.
 */
#include "browser/windows/lists/PlaylistComponent.h"

#include "browser/windows/lists/paintthrough.h"
#include "browser/windows/lists/rowgestures.h"
#include "files/paths/diskname.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/canvas/modifiers.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jdrag.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <cstring>
#include <vector>

namespace {

// Takes the mouse over an item: the tree itself knows clicks only.
class ItemFace : public juce::Component, public juce::TooltipClient {
public:
    explicit ItemFace(PlaylistItem& shownItem) : item(shownItem) {}

    juce::String getTooltip() override { return item.getTooltip(); }
    void mouseEnter(const juce::MouseEvent&) override { arrival.enter(); }
    void mouseMove(const juce::MouseEvent& e) override {
        // mouseEnter() only notes the arrival. The client hears "itemmouseenter" with the move for
        // which isNews() says yes, ahead of the "itemmousemove" of the same event.
        const SafePointer<ItemFace> there(this);
        if (arrival.isNews())
            item.tell("itemmouseenter", e);
        if (there)
            item.tell("itemmousemove", e);
    }
    void mouseExit(const juce::MouseEvent& e) override { item.tell("itemmouseexit", e); }
    void mouseUp(const juce::MouseEvent& e) override { item.tell("itemmouseup", e); }
    void mouseDoubleClick(const juce::MouseEvent& e) override { item.itemDoubleClicked(e); }

    // The client may take away the item, and this with it, at each of these.
    void mouseDown(const juce::MouseEvent& e) override {
        const SafePointer<ItemFace> there(this);
        // Each press opens the question anew; mouseDrag() settles it at most once.
        drag = UNDECIDED;
        item.tell("itemmousedown", e);
        // `there` is tested before the item is used for the question and again after it, since the
        // question can remove the item too. A client that answers anything but 0 keeps the click
        // for itself.
        if (!there || item.tell("wantsmouseclick", e) || !there)
            return;
        item.setSelected(true, true);
        if (there)
            item.itemClicked(e);
    }
    void mouseDrag(const juce::MouseEvent& e) override {
        const SafePointer<ItemFace> there(this);
        if (drag == UNDECIDED) {
            // Asked at the first drag event of a press. The answer then holds until the next
            // press.
            const bool taken = item.tell("wantsmousedrag", e) != 0;
            if (!there)
                return;
            drag = taken ? CLIENTS : AWAY;
        }
        if (drag == CLIENTS)
            item.tell("itemdragged", e);
        else if (drag == AWAY && e.getDistanceFromDragStart() >= 5 && !e.mods.isPopupMenu())
            startDrag(e);
    }

private:
    void startDrag(const juce::MouseEvent& e) {
        // Set before anything can fail: without a container, or when the item can't be dragged,
        // the later drag events of this press don't try again.
        drag = DONE;
        auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(this);
        const SafePointer<ItemFace> there(this);
        // Asking for the description sends messages to the client, so `there` has to be tested
        // before this component is used again.
        const juce::String text = container ? item.getDragSourceDescription().toString() : "";
        if (!there || text.isEmpty())
            return;
        // The face paints nothing itself. The row is drawn by the parent, so the picture is cut
        // out of that.
        juce::Image picture =
            getParentComponent()->createComponentSnapshot(getBoundsInParent(), true);
        picture.multiplyAllAlphas(0.6f);
        // With the mouse at (30, 8) in the item, the corner of the picture lies 30 to the left of
        // it and 8 above.
        const juce::Point<int> fromMouse = -e.getPosition();
        container->startDragging(text, item.getOwnerView(), juce::ScaledImage(picture), true,
                                 &fromMouse, &e.source);
    }

    PlaylistItem& item;
    MouseArrival arrival;
    enum { UNDECIDED, CLIENTS, AWAY, DONE } drag = UNDECIDED;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ItemFace)
};

// The vector owns the atoms, so callers keep it in a local until the client has answered.
std::vector<atom> atoms_of(const juce::StringArray& files) {
    std::vector<atom> atoms((size_t)files.size());
    for (int i = 0; i < files.size(); ++i)
        atom_setsym(&atoms[(size_t)i], gensym(system_name(files[i].toStdString()).c_str()));
    return atoms;
}

// A drag travels as the text that getDragSourceDescription() made. Callers take null to mean that
// the drag doesn't concern them.
_jdrag* drag_of(const juce::DragAndDropTarget::SourceDetails& details) {
    return jdrag_fromstring(details.description.toString().toRawUTF8());
}

} // namespace

// --- Items

long PlaylistItem::tell(const char* message, const juce::MouseEvent& e) {
    _pt point{e.position.x, e.position.y};
    // With rows of 30, a y of -10 in item 2 becomes 50, which lies in item 1.
    if (!strcmp(message, "itemdragged")) // may lead to other items: counts from the first one
        point.y += index * owner.getRowHeight();
    double width = paintedWidth;
    long modifiers = zub_modifiers_from_juce_modifier_keys(e.mods, 0);
    return (long)object_method(owner.client, gensym(message), (long)index, &point, &width,
                               &modifiers);
}

std::unique_ptr<juce::Component> PlaylistItem::createItemComponent() {
    return std::make_unique<ItemFace>(*this);
}

void PlaylistItem::paintItem(juce::Graphics& g, int width, int height) {
    // Stored even if the client has no "paintitem", because tell() sends it along with each mouse
    // message.
    paintedWidth = width;
    typedef void (*paintmethod)(void*, void*, long, long, double, double);
    if (const auto paint = (paintmethod)zgetfn(owner.client, "paintitem"_sym))
        paint_through(owner.view, g, width, height, [&] {
            paint(owner.client, owner.view, index, getIndexInParent(), width, height);
        });
}

void PlaylistItem::itemSelectionChanged(bool isNowSelected) {
    object_method(owner.client, "itemselected"_sym, isNowSelected ? (long)index : 0L);
}

juce::String PlaylistItem::getTooltip() {
    // Stays null if the client sets no text, and then there is no hint.
    const char* text = nullptr;
    object_method(owner.client, "getitemhint"_sym, (long)index, &text);
    return juce::String::fromUTF8(text ? text : "");
}

void PlaylistItem::itemClicked(const juce::MouseEvent& e) {
    if (!e.mods.isPopupMenu()) {
        tell("itemclicked", e);
        return;
    }
    const juce::Component::SafePointer<PlaylistComponent> list(&owner);
    const int clicked = index;
    long count = 0;
    symbol** items = nullptr;
    object_method(owner.client, "getcontextualmenu"_sym, (long)clicked, &count, &items);
    // choose_item() counts from 1 and gives 0 for no choice, while the client counts from 0: the
    // third entry is 3 here and goes out as 2.
    if (const int chosen = choose_item(list && owner.view ? count : 0, items); list && chosen)
        object_method(list->client, "contextualmenuresult"_sym, (long)clicked, (long)chosen - 1);
}

void PlaylistItem::itemDoubleClicked(const juce::MouseEvent& e) {
    tell("itemdoubleclicked", e);
}

juce::var PlaylistItem::getDragSourceDescription() {
    // Copied, since the messages below may take away this item: after the first one no member is
    // read.
    void* const client = owner.client;
    symbol *name = nullptr, *role = nullptr;
    // An item that can't be dragged gives an empty value, whose text is empty too, and
    // ItemFace::startDrag() stops at that.
    if (!object_method(client, "getdragdescription"_sym, (long)index, &name, &role))
        return {};
    // The client itself is the source of the drag, so it takes on the role and name of this item
    // before it is added.
    object_attr_setsym(client, "dragrole"_sym, role ? role : ps_);
    object_method(client, "setname"_sym, name);
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, client, nullptr);
    return juce::String::fromUTF8(jdrag_tostring(drag));
}

// --- Drops: on an item, or on the root, between items

bool PlaylistItem::isInterestedInFileDrag(const juce::StringArray& files) {
    std::vector<atom> atoms = atoms_of(files);
    return object_method(owner.client, "candropfiles"_sym, (long)index, (long)atoms.size(),
                         atoms.data()) != nullptr;
}

void PlaylistItem::filesDropped(const juce::StringArray& files, int position) {
    std::vector<atom> atoms = atoms_of(files);
    const juce::Component::SafePointer<PlaylistComponent> list(&owner);
    // Between items the root sends the position, on an item its own index counts: (3, 0) means a
    // drop before item 3, (3, 1) one on it.
    const long where = index < 0 ? position : index;
    // `list` is tested after the message, which may have deleted it. regenerateTree() deletes the
    // items, this one included unless it is the root, so nothing may follow it.
    if (object_method(list->client, "dropfiles"_sym, where, (long)(index >= 0), (long)atoms.size(),
                      atoms.data()) &&
        list)
        list->regenerateTree();
}

bool PlaylistItem::isInterestedInDragSource(const juce::DragAndDropTarget::SourceDetails& details) {
    _jdrag* const drag = drag_of(details);
    if (!drag)
        return false;
    // The client as a whole is asked first, the "item_" message only if it refuses. The mark
    // decides later which of the two kinds of drop itemDropped() sends.
    acceptedByClient = object_method(owner.client, "acceptsdrag"_sym, drag, owner.view) != nullptr;
    return acceptedByClient ||
           object_method(owner.client, "item_acceptsdrag"_sym, 0L, 0L, drag) != nullptr;
}

void PlaylistItem::itemDropped(const juce::DragAndDropTarget::SourceDetails& details,
                               int position) {
    _jdrag* const drag = drag_of(details);
    if (!drag)
        return;
    const juce::Component::SafePointer<PlaylistComponent> list(&owner);
    // Clears the mark before the message goes out, so it can't carry over to the next drop and
    // nothing has to be written afterwards.
    if (std::exchange(acceptedByClient, false)) {
        object_method(list->client, "dragdrop"_sym, drag, list->view, details.sourceComponent.get(),
                      (long)details.localPosition.x, (long)details.localPosition.y);
        return;
    }
    const long where = index < 0 ? position : index;
    // The arguments stand the other way round than in "dropfiles": first whether it is on an item,
    // then where.
    if (object_method(list->client, "item_dragdrop"_sym, (long)(index >= 0), where, drag) && list)
        list->regenerateTree();
}

// --- The list

PlaylistComponent::PlaylistComponent(void* patcherView, void* dragList, void* toAsk)
    : view(patcherView), client(toAsk), root(std::make_unique<PlaylistRootItem>(*this)) {
    juce::ignoreUnused(dragList);
    showTreeView();
    // The root's row is hidden, so nobody could open it by hand, and a closed root shows no items.
    root->setOpen(true);
    // The client is asked for its count here already, so it must be able to answer before this
    // constructor returns.
    regenerateTree();
}

PlaylistComponent::~PlaylistComponent() {
    // The tree doesn't own its root, and lets go of it while both still exist.
    tree->setRootItem(nullptr);
}

void PlaylistComponent::showTreeView() {
    if (!tree) {
        tree = std::make_unique<juce::TreeView>();
        tree->setIndentSize(0);
        tree->setDefaultOpenness(true);
        tree->setMultiSelectEnabled(false);
        tree->setMutuallyExclusiveDragHighlighting(true);
        tree->setOpenCloseButtonsVisible(false);
        tree->setRootItem(root.get());
        tree->setRootItemVisible(false);
        addChildComponent(*tree);
        // A new tree has no selection colour from the theme yet, and the next change of theme may
        // never come.
        lookAndFeelChanged();
    }
    tree->setVisible(true);
}

void PlaylistComponent::lookAndFeelChanged() {
    if (tree)
        tree->setColour(juce::TreeView::selectedItemBackgroundColourId,
                        interface_color("inspector_selectedrow"_sym));
}

void PlaylistComponent::regenerateTree() {
    // Deletes the old items. The root owns the new ones from addSubItem() on.
    root->clearSubItems();
    const long count = (long)object_method(client, "getnumitems"_sym);
    for (long i = 0; i < count; ++i)
        root->addSubItem(new PlaylistItem(*this, (int)i));
    root->treeHasChanged();
    repaint();
}

void PlaylistComponent::repaintItem(int index) {
    // An index from before the list became shorter is passed over.
    if (index >= 0 && index < root->getNumSubItems())
        root->getSubItem(index)->repaintItem();
}

void PlaylistComponent::setRowHeight(double height) {
    // With a height of 0 the loop in paint(), which steps by it, would never end.
    rowHeight = std::max(1., height);
    root->treeHasChanged();
    repaint();
}

void PlaylistComponent::setBackground(juce::Colour color) {
    background = color;
    repaint();
}

void PlaylistComponent::resized() {
    tree->setBounds(getLocalBounds());
}

void PlaylistComponent::paint(juce::Graphics& g) {
    _jrgba color{}, line{};
    object_attr_getjrgba(client, "bgcolor"_sym, &color);
    object_attr_getjrgba(client, "elementcolor"_sym, &line);
    g.fillAll(background ? *background : juce_color_from_jrgba(color));
    g.setColour(juce_color_from_jrgba(line));
    const int bottom = g.getClipBounds().getBottom();
    // y keeps its fraction, so errors don't add up: rows of 20.5 put lines at 0, 20, 41 and 61.
    for (double y = 0; (int)y < bottom; y += rowHeight)
        g.fillRect(0, (int)y, getWidth(), 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
