/*
 * Shows photos as square tiles in a scrolling grid, for a host and, if there is one, an owner that
 * supplies the list. With an owner, regenerateContent rebuilds all tiles from its items; without
 * one, tiles come through the content's addItem. A mouse event goes to the owner first, and
 * presses and releases then go to the host as well. The owner may also paint tiles that have no
 * picture, while drags are begun here only if there is no owner. As the answer to a message may
 * delete the tile, tellOwner reports whether it still exists.
 */
#include "browser/windows/lists/PhotoGridComponent.h"

#include "browser/windows/lists/ask.h"
#include "browser/windows/lists/paintthrough.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/canvas/modifiers.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

// --- Tiles

PhotoComponent::PhotoComponent(PhotoGridContentComponent& grid, int newIndex,
                               const std::string& file, t_pathid inFolder)
    : content(grid), index(newIndex), filename(file), folder(inFolder) {
    // A tile without a file counts as failed from the start, which lets the owner paint it.
    thumbnail.failed = file.empty();
}

void PhotoComponent::paint(juce::Graphics& g) {
    const int width = getWidth(), height = getHeight();
    if (thumbnail.isMissingAt(width - 2)) {
        const ThumbnailLook look{width - 2, height - 2};
        // A picture already kept for this file and size is taken over; otherwise the file is read.
        if (!thumbnail.find(ThumbnailKey(filename, folder, look)))
            thumbnail.read(filename, folder, look);
    }
    // Called with its exact types, so that the sizes arrive as doubles and not as integers.
    typedef void (*paintmethod)(void*, void*, long, long, double, double);
    const auto paintphoto = thumbnail.failed && content.owner
                                ? (paintmethod)zgetfn(content.owner, "paintphoto"_sym)
                                : nullptr;
    if (paintphoto) {
        const SafePointer<PhotoComponent> there(this);
        paint_through(content.view, g, width, height,
                      [&] { paintphoto(content.owner, content.view, index, 0, width, height); });
        // The owner's painting may have deleted the tile, so no member may be touched before this
        // check.
        if (!there)
            return;
        paintedWidth = width;
    }
    if (const juce::Image& picture = thumbnail.picture; picture.isValid())
        g.drawImage(picture, 1, 1, width - 2, height - 2, 0, 0, picture.getWidth(),
                    picture.getHeight());
    if (content.getSelected() == index) {
        g.setColour(juce::Colours::black.withAlpha(0.4f));
        g.drawRect(0, 0, (int)(width - 1.5), (int)(height - 1.5), 3);
    }
}

// Below the tile, in its middle.
void PhotoComponent::updateTooltipBounds(const juce::String&, juce::Point<int>,
                                         juce::Rectangle<int> area, juce::Rectangle<int>& bounds) {
    const juce::Rectangle<int> tile = getScreenBounds();
    // A tile from 100 to 180 and a tip 60 wide give 100 + 40 - 30 = 110. The gap below is half the
    // tip's height; near an edge the tip is pushed back into the area.
    bounds.setPosition(tile.getX() + tile.getWidth() / 2 - bounds.getWidth() / 2,
                       tile.getBottom() + bounds.getHeight() / 2);
    bounds = bounds.constrainedWithin(area);
}

// False means that the tile is gone and the caller must return without touching a member. Without
// an owner it's true. The repaint comes before the message, since afterwards there may be nothing
// to repaint.
bool PhotoComponent::tellOwner(const char* message, const juce::MouseEvent& e) {
    const SafePointer<juce::Component> there(this);
    _pt point{e.position.x, e.position.y};
    double width = paintedWidth;
    long modifiers = zub_modifiers_from_juce_modifier_keys(e.mods, 0);
    repaint();
    if (content.owner)
        ask(content.owner, gensym(message), (long)index, &point, &width, &modifiers);
    return there != nullptr;
}

void PhotoComponent::mouseExit(const juce::MouseEvent& e) {
    tellOwner("photomouseexit", e);
}

void PhotoComponent::mouseMove(const juce::MouseEvent& e) {
    // On arrival the owner gets the enter before the move, and the move is dropped if the tile
    // didn't survive the enter.
    if (!arrival.isNews() || tellOwner("photomouseenter", e))
        tellOwner("photomousemove", e);
}

void PhotoComponent::mouseDown(const juce::MouseEvent& e) {
    if (tellOwner("photomousedown", e))
        content.handleMouse(index, true);
}

void PhotoComponent::mouseUp(const juce::MouseEvent& e) {
    dragStarted = false;
    if (tellOwner("photomouseup", e))
        content.handleMouse(index, false);
}

void PhotoComponent::mouseDrag(const juce::MouseEvent& e) {
    // The order matters: the owner hears of all drags, and content may be read only once tellOwner
    // has said that the tile lives.
    if (!tellOwner("photomousedrag", e) || content.owner || dragStarted ||
        !e.mouseWasDraggedSinceMouseDown())
        return;
    const SafePointer<juce::Component> there(this);
    juce::SparseSet<int> one;
    one.addRange({index, index + 1});
    const juce::String description = drag_of_rows(one, [this](int row) {
        object* dragged = nullptr;
        ask(content.host, "getdrag"_sym, (long)row, &dragged);
        return dragged;
    });
    if (!there || description.isEmpty())
        return;
    // Set even if no container turns up, so that the host isn't asked again during the same press.
    dragStarted = true;
    auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(this);
    if (!container)
        return;
    juce::Image picture(juce::Image::ARGB, std::max(1, getHeight()), std::max(1, getHeight()),
                        true);
    {
        juce::Graphics g(picture);
        const int realIndex = std::exchange(index, -1); // without the frame
        paint(g);
        index = realIndex;
    }
    picture.multiplyAllAlphas(0.6f);
    // The picture's corner is the tile's own, so the way back from the mouse is just its negated
    // place.
    const juce::Point<int> fromMouse = -e.getPosition();
    container->startDragging(description, this, juce::ScaledImage(picture), true, &fromMouse,
                             &e.source);
}

// --- All tiles

PhotoComponent& PhotoGridContentComponent::addItem(const std::string& filename, t_pathid folder) {
    // Tiles are held by pointer, so the returned reference outlasts further additions, until the
    // tiles are cleared.
    tiles.push_back(std::make_unique<PhotoComponent>(*this, (int)tiles.size(), filename, folder));
    addAndMakeVisible(*tiles.back());
    return *tiles.back();
}

void PhotoGridContentComponent::layOut(const juce::Viewport& grid) {
    // Places all tiles anew each time, so callers add everything first and then lay out once.
    const SquareCells cells(grid, (int)tiles.size());
    setSize(cells.width, cells.height);
    for (size_t i = 0; i < tiles.size(); ++i)
        tiles[i]->setBounds(cells[(int)i]);
}

void PhotoGridContentComponent::setSelected(int index) {
    // Both the tile that loses the frame and the one that gains it are repainted; -1, for none, is
    // skipped.
    for (const int each : {std::exchange(selected, index), index})
        if (each >= 0 && each < (int)tiles.size())
            tiles[(size_t)each]->repaint();
}

void PhotoGridContentComponent::handleMouse(int index, bool down) {
    if (down && !tiles.empty())
        setSelected(index);
    ask(host, "mouse"_sym, (long)index, (long)down);
}

void PhotoGridContentComponent::paint(juce::Graphics& g) {
    _jrgba color = jrgba_from_juce_color(interface_color("browser_background"_sym));
    // The interface's background is the starting value for the host's own colour.
    object_attr_getjrgba(host, "bgcolor"_sym, &color);
    g.fillAll(juce_color_from_jrgba(color));
}

// --- The grid

PhotoGridComponent::PhotoGridComponent(void* host, void* owner, void* view)
    : content(*new PhotoGridContentComponent(host, owner, view)) {
    setScrollBarsShown(true, false);
    setViewedComponent(&content);
    // Needs the content in place. Without an owner it does nothing, and the grid starts empty.
    regenerateContent();
}

void PhotoGridComponent::regenerateContent() {
    void* const owner = content.owner;
    if (!owner)
        return;
    // Ends all tiles and the references to them. The selected number stays as it is.
    content.tiles.clear();
    const long count = (long)object_method(owner, "getnumitems"_sym);
    const method manages = zgetfn(owner, "photomanagecontent"_sym);
    for (long i = 0; i < count; ++i) {
        const auto* const source = (symbol*)object_method(owner, "getitem_source"_sym, i);
        char name[PATH_NAME_SIZE] = "";
        // An owner that manages its content leaves name and folder empty, and its tiles go to
        // paintphoto.
        t_pathid folder = 0;
        // A non-zero result means that the source isn't a full path. It is then taken as a bare
        // name and searched for, which also fills in the folder.
        if (source && !(manages && manages(owner)) &&
            path_frompathname(source->name, &folder, name)) {
            uint32_t type = 0;
            strncpy_zero(name, source->name, FILE_NAME_SIZE);
            locatefile_extended(name, &folder, &type, nullptr, 0);
        }
        // Added even without a name, so that tile numbers keep matching the owner's items.
        content.addItem(name, folder);
    }
    content.layOut(*this);
    content.repaint();
}

void PhotoGridComponent::resized() {
    juce::Viewport::resized();
    content.layOut(*this);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
