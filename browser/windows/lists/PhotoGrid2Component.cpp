/*
 * Shows a box's pictures as square tiles in a scrolling grid, and turns the mouse into selection,
 * drags, previews and messages to the box. The viewport lays out one content component, which owns
 * the tiles, the selection and the number of the previewed tile; tiles reach the box's attributes
 * through it. A tile's index is its place in the content's list, and the selection, the anchor,
 * the preview and the messages to the box all speak in these numbers. Thumbnails are made when a
 * tile is first painted, from the box's supplier, a snippet or the file itself. Since a message
 * may end the tile, code that goes on afterwards checks a SafePointer or uses copies made before.
 */
#include "browser/windows/lists/PhotoGrid2Component.h"

#include "browser/windows/lists/ask.h"
#include "browser/windows/lists/photogrid.h"
#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/widgets/EmptyMessage.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/filekind.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>

// Opacity of the dark layer under the title, and its change per timer tick: two steps from clear
// to full.
constexpr float overlay_full = 0.4f, overlay_step = 0.2f;

// --- Tiles

Photo2Component::Photo2Component(PhotoGrid2ContentComponent& content, int newIndex,
                                 const std::string& file, t_pathid inFolder)
    : owner(content), index(newIndex), filename(file), folder(inFolder),
      vector(filename.ends_with(".svg")), previewEnabled(content.box->playpreview) {
}

// Part of the key under which a thumbnail is kept. The size leaves a margin of one pixel on all
// sides, as paint does; the two must agree, or pictures would be stretched. If both modes are set,
// scalingmode wins.
ThumbnailLook Photo2Component::getLook() const {
    const _photogrid2* const box = owner.box;
    return {getWidth() - 2, getHeight() - 2,
            box->scalingmode     ? ThumbnailLook::FITTED
            : box->centeringmode ? ThumbnailLook::CROPPED
                                 : ThumbnailLook::CROPPED_AT_START,
            juce_color_from_jrgba(box->imagebgcolor)};
}

// Returns null if the file can't be read or holds no image. The caller destroys the surface.
static t_jsurface* read_snippet(const std::string& filename, t_pathid folder) {
    _dictionary* file = nullptr;
    const char* text = nullptr;
    if (dictionary_read(filename.c_str(), folder, &file) || !file)
        return nullptr;
    dictionary_getstring(dictionary_in(dictionary_in(file, "patcher"_sym), "snippetinfo"_sym),
                         "image"_sym, &text);
    // Decoded before the dictionary is freed, since the text may lie inside it.
    t_jsurface* const made =
        text ? jgraphics_image_surface_create_from_base64(text, (long)strlen(text)) : nullptr;
    object_free(file);
    return made;
}

// In a grid that a user fills by hand, each file has a kind of its own.
symbol* Photo2Component::getKind() const {
    symbol* kind = owner.box->kind;
    if (kind == ps_)
        filekind_getname(filename.c_str(), folder, &kind);
    return kind;
}

// A supplier goes before all else: if it gives nothing, the file isn't tried instead. Kinds other
// than snippets give an empty image here; makeThumbnail reads image files by another way.
juce::Image Photo2Component::getImage() {
    t_jsurface* made = nullptr;
    if (owner.box->imagesupplier)
        ask(owner.box->imagesupplier, "supplyimage"_sym, (long)index, filename.c_str(),
            (long)folder, &made);
    else if (getKind() == "snippetfile"_sym)
        made = read_snippet(filename, folder);
    if (!made)
        return {};
    // The surface, whether supplied or read, is destroyed here, and not before the thumbnail has
    // been made from it.
    const juce::Image picture = make_thumbnail(jgraphics_image_from_surface(made), getLook());
    jgraphics_surface_destroy(made);
    return picture;
}

// Looks first among the pictures already kept under the same file, folder and look. Failing that,
// a plain image file without a supplier is read by the thumbnail itself; everything else is
// fetched at once, during paint, and stored even if empty.
void Photo2Component::makeThumbnail() {
    const ThumbnailLook look = getLook();
    const ThumbnailKey key(filename, folder, look);
    if (thumbnail.find(key))
        return;
    if (!owner.box->imagesupplier && getKind() == "imagefile"_sym)
        thumbnail.read(filename, folder, look);
    else
        thumbnail.set(key, getImage());
}

void Photo2Component::renewThumbnail() {
    thumbnail.renew();
    repaint();
}

// --- Painting

void Photo2Component::paint(juce::Graphics& g) {
    const int width = getWidth(), height = getHeight();
    // Vector files skip the thumbnail and are drawn afresh at any size. Should the drawing fail,
    // thumbnail.failed is set in there and the placeholder follows in the same paint.
    if (vector && !thumbnail.failed)
        paintVector(g);
    else if (thumbnail.isMissingAt(width - 2))
        makeThumbnail();
    if (juce::Image shown = thumbnail.picture; shown.isValid()) {
        // Once started, a preview asks for a new picture at each paint, also while paused. If none
        // comes and no read is pending, the preview has ended and the button turns back into a
        // triangle; the thumbnail is shown again.
        if (previewEnabled && previewStarted) {
            if (const juce::Image live = getImage(); live.isValid())
                shown = live;
            else if (!owner.box->readpending)
                playing = false;
        }
        // Pixel for pixel if the size fits. A thumbnail made for another tile size is stretched
        // until a fitting one is there.
        if (shown.getWidth() == width - 2 && shown.getHeight() == height - 2)
            g.drawImageAt(shown, 1, 1);
        else
            g.drawImage(shown, 1, 1, width - 2, height - 2, 0, 0, shown.getWidth(),
                        shown.getHeight());
    }
    // The placeholder brings its own title, so the overlay, the button and the selection frame are
    // left out.
    if (thumbnail.failed) {
        paintPlaceholder(g);
        return;
    }
    if (overlayAlpha > 0) {
        g.setColour(juce::Colour(40, 40, 40).withAlpha(overlayAlpha));
        g.fillRect(1, 1, width - 2, height - 2);
        // While the overlay fades out after the mouse has left, the title and button are gone
        // already.
        if (hovered) {
            drawTitle(g, juce::Colours::white);
            if (previewEnabled)
                drawPlayPause(g);
        }
    }
    if (owner.getSelection().contains(index)) {
        g.setColour(interface_color("patcher_box_selection"_sym));
        g.drawRect(0, 0, (int)(width - 1.5), (int)(height - 1.5), 3);
    }
}

// Found by its name along the search path.
void Photo2Component::paintVector(juce::Graphics& g) {
    const juce::Colour color = interface_color("toolbar_enabled_off"_sym);
    // The recoloured copy is kept until the interface colour changes, so that a repaint needn't
    // load the file again.
    if (!drawing || drawnIn != color) {
        juce::Drawable* found = nullptr;
        jsvg_load_drawable(filename.c_str(), &found);
        DrawableRemapper remapper(found);
        remapper.setMapColor(juce::Colours::black, color);
        drawing = remapper.createRemappedCopy();
        drawnIn = color;
        thumbnail.failed = !drawing;
    }
    if (drawing)
        drawing->drawWithin(g, getLocalBounds().toFloat(), juce::RectanglePlacement::centred, 1);
}

// A sign that says "no", and in the corner the kind of file.
void Photo2Component::paintPlaceholder(juce::Graphics& g) {
    const auto bounds = getLocalBounds().toFloat();
    juce::Drawable* sign = nullptr;
    jsvg_load_drawable("no.svg", &sign);
    // The sign takes up the middle 60 percent of the tile: 48 pixels of 80.
    draw_icon(g, sign,
              bounds.withSizeKeepingCentre(bounds.getWidth() * 0.6f, bounds.getHeight() * 0.6f),
              interface_color("toolbar_disabled_active"_sym), juce::Colours::transparentBlack);
    symbol* kind = nullptr;
    filekind_getname(filename.c_str(), folder, &kind);
    if (t_jsurface* const surface = kind ? filekind_nametoicon(kind) : nullptr) {
        const juce::Image icon = jgraphics_image_from_surface(surface);
        g.setOpacity(1);
        g.drawImageAt(icon, 4, 4);
        jgraphics_surface_destroy(surface);
    }
    drawTitle(g, interface_color("zubwindow_posttext"_sym));
}

// Asks the box for both texts at each paint; null or empty ones are skipped. In a tile of 80 a
// half is 39 high: a title with a subtitle starts at 1 and the subtitle at 39, while a title alone
// takes the lower half.
void Photo2Component::drawTitle(juce::Graphics& g, juce::Colour color) {
    const char *title = nullptr, *subtitle = nullptr;
    object_method(owner.box, "gettext"_sym, (long)index, &title, &subtitle);
    const bool alone = !subtitle || !*subtitle;
    const int width = getWidth() - 2, height = (getHeight() - 2) / 2;
    const auto draw = [&](const char* text, long weight, int top) {
        if (!text || !*text)
            return;
        g.setColour(color);
        g.setFont(find_font("Arial"_sym, 0, weight, 12, false));
        g.drawFittedText(juce::String::fromUTF8(text), 1, top, width, height,
                         juce::Justification::centred, 3, 1);
    };
    draw(title, 1, alone ? height : 1);
    draw(subtitle, 0, height);
}

// The button's place, from the left.
static int button_left(const juce::Component& tile) {
    // Half of the button's 24 pixels left of the middle: 28 in a tile 80 wide. Both the drawing
    // and the hit test in setOverButton use it.
    return tile.getWidth() / 2 - 12;
}

// The circle starts at y = 20, which setOverButton repeats as a number; move both together. In a
// tile 80 wide the two bars lie at 35 and 41, each 4 wide, so that they are centred on 40.
void Photo2Component::drawPlayPause(juce::Graphics& g) const {
    const auto left = (float)button_left(*this), x = left + 7;
    g.setColour(juce::Colours::white.withAlpha(overButton ? 0.8f : 0.6f));
    g.drawEllipse(left, 20, 24, 24, 4);
    if (previewStarted && playing) {
        g.fillRect(x, 27.f, 4.f, 10.f);
        g.fillRect(x + 6, 27.f, 4.f, 10.f);
        return;
    }
    juce::Path triangle;
    triangle.addTriangle(x + 1, 27, x + 10, 32, x + 1, 37);
    g.fillPath(triangle);
}

juce::Image Photo2Component::getDragImage() {
    // Cells are square, so the height serves for both sides; at least 1, as an image needs some
    // size.
    juce::Image picture(juce::Image::ARGB, std::max(1, getHeight()), std::max(1, getHeight()),
                        true);
    juce::Graphics g(picture);
    // As it looks when the mouse is elsewhere and it isn't selected.
    const int realIndex = std::exchange(index, -1);
    const bool wasHovered = std::exchange(hovered, false);
    const float alpha = std::exchange(overlayAlpha, 0.f);
    paint(g);
    // Index, hover and overlay were altered just for the paint above. Without putting them back
    // the tile would report a wrong number to the box.
    index = realIndex;
    hovered = wasHovered;
    overlayAlpha = alpha;
    return picture;
}

// --- The mouse

void Photo2Component::fade(float step) {
    // The sign of the step gives the direction. A fade that is under way simply turns round from
    // the opacity it has reached.
    overlayStep = step;
    startTimer(100);
    repaint();
}

void Photo2Component::timerCallback() {
    // The limit is tested before the step. After mouseEnter has set 0.2, the first tick gives 0.4
    // and the second stops the timer; on the way out 0.4 goes to 0.2, then 0, then stops.
    if (overlayStep > 0 ? overlayAlpha >= overlay_full : overlayAlpha <= 0) {
        stopTimer();
        return;
    }
    overlayAlpha += overlayStep;
    repaint();
}

void Photo2Component::setOverButton(juce::Point<int> place) {
    const int x = place.x - button_left(*this);
    // The square around the circle, 24 pixels each way: y from 20 to 43. Without previews the
    // mouse is never over the button, so a press there selects as elsewhere.
    const bool over = previewEnabled && x >= 0 && x < 24 && place.y >= 20 && place.y <= 43;
    if (std::exchange(overButton, over) != over)
        repaint();
}

void Photo2Component::mouseEnter(const juce::MouseEvent& e) {
    hovered = true;
    overlayAlpha = overlay_step;
    setOverButton(e.getPosition());
    fade(overlay_step);
    // The box hears of the arrival from mouseMove, when isNews says so, and not from here.
    arrival.enter();
}

void Photo2Component::mouseExit(const juce::MouseEvent&) {
    hovered = overButton = false;
    fade(-overlay_step);
}

void Photo2Component::mouseMove(const juce::MouseEvent& e) {
    setOverButton(e.getPosition());
    if (arrival.isNews())
        object_method(owner.box, "mousetrack"_sym, (long)index);
}

void Photo2Component::mouseDown(const juce::MouseEvent& e) {
    _photogrid2* const box = owner.box;
    if (e.mods.isPopupMenu()) {
        // The menu may run for long and the tile may be gone after it, so the number and the box
        // are copied first.
        const SafePointer<juce::Component> there(this);
        const int clicked = index;
        long count = 0;
        symbol** items = nullptr;
        object_method(box, "getcontextmenu"_sym, (long)clicked, &count, &items);
        // The choice may close the grid.
        if (const int chosen = choose_item(count, items); there && chosen)
            object_method(box, "contextmenu"_sym, (long)clicked, (long)chosen - 1);
        return;
    }
    // The place of the press itself decides, whatever the last move has left in overButton.
    setOverButton(e.getPosition());
    if (overButton) {
        // Stays set while paused, so that the tile goes on showing the live picture until another
        // tile's preview ends it. The press returns before handleMouse and so leaves the selection
        // alone, though the release is still reported.
        previewStarted = true;
        repaint();
        play(!playing);
        return;
    }
    owner.handleMouse(index, e.getNumberOfClicks(), e.mods, true);
}

void Photo2Component::mouseUp(const juce::MouseEvent& e) {
    const SafePointer<juce::Component> there(this);
    _photogrid2* const box = owner.box;
    dragStarted = false;
    repaint();
    // A release changes no selection; it just tells the box. If the tile outlives that, dragend
    // follows, whether or not a drag had begun.
    owner.handleMouse(index, 0, e.mods, false);
    if (there)
        object_method(box, "dragend"_sym);
}

void Photo2Component::mouseDrag(const juce::MouseEvent& e) {
    if (dragStarted || thumbnail.failed || !e.mouseWasDraggedSinceMouseDown())
        return;
    const SafePointer<juce::Component> there(this);
    // Asks the box once for each selected tile, any of which may end this one. An empty
    // description means that there is nothing to drag.
    const juce::String description = owner.getDragDescriptionForSelectedItems();
    if (!there || description.isEmpty())
        return;
    // Set before the container is looked for, so that without one the box isn't asked again at
    // each move. mouseUp clears it.
    dragStarted = true;
    auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(this);
    if (!container)
        return;
    juce::Point<int> offset;
    juce::Image picture = owner.getDragImageForSelectedItems(index, offset);
    picture.multiplyAllAlphas(0.6f);
    object_method(owner.box, "dragstart"_sym);
    if (!there)
        return;
    // From the mouse back to the picture's corner. If the tile lies at (80, 0) in the picture and
    // is held at (10, 20), this is (-90, -20).
    const juce::Point<int> fromMouse = -(offset + e.getPosition());
    container->startDragging(description, this, juce::ScaledImage(picture), true, &fromMouse,
                             &e.source);
}

// --- Previews

void Photo2Component::play(bool on) {
    playing = on;
    // The tile that played before is reset first; then the supplier is told of this one. A pause
    // comes this way too, with the same index, and then setPreview changes nothing.
    owner.setPreview(index);
    _photogrid2* const box = owner.box;
    ask(box->imagesupplier, "playpreview"_sym, box, (long)index, filename.c_str(), (long)folder,
        (long)on);
}

// Changes just how the tile looks; the supplier isn't told from here.
void Photo2Component::endPreview() {
    previewStarted = playing = false;
    repaint();
}

// --- All tiles

PhotoGrid2ContentComponent::PhotoGrid2ContentComponent(_photogrid2* shownBox) : box(shownBox) {
}

void PhotoGrid2ContentComponent::addItem(const std::string& filename, t_pathid folder) {
    // The size before the tile is added is its index. The new tile has no bounds until layOut
    // runs, which is left to the caller.
    tiles.push_back(std::make_unique<Photo2Component>(*this, (int)tiles.size(), filename, folder));
    addAndMakeVisible(*tiles.back());
}

// Takes over names and folders, but neither selection nor preview. The caller must lay out
// afterwards.
void PhotoGrid2ContentComponent::addItemsOf(const PhotoGrid2ContentComponent& other) {
    for (const auto& each : other.tiles)
        addItem(each->getFilename(), each->getFolder());
}

void PhotoGrid2ContentComponent::clear() {
    tiles.clear();
    // The numbers below refer to tiles that are gone. With laidOut at 0 the next tiles get their
    // bounds even if the cells are the same as before.
    selection.clear();
    laidOut = 0;
    anchor = preview = -1;
    repaint();
}

void PhotoGrid2ContentComponent::renewThumbnails() {
    for (const auto& each : tiles)
        each->renewThumbnail();
}

void PhotoGrid2ContentComponent::layOut(const juce::Viewport& grid) {
    const SquareCells now(grid, getNumItems(), (int)(box->itemsize > 0 ? box->itemsize : 80));
    // While a grid fills, the others stay where they are.
    if (!cells || cells->columns != now.columns || cells->cell != now.cell)
        laidOut = 0;
    cells = now;
    // Places what isn't placed yet: with 50 tiles laid out, adding one moves just the new one. If
    // columns or cell size changed, laidOut was reset above and all are placed again.
    for (; laidOut < tiles.size(); ++laidOut)
        tiles[laidOut]->setBounds(now[(int)laidOut]);
    setSize(now.width, now.height);
    // Tells the supplier the cell size in which its pictures will be shown.
    if (!tiles.empty())
        ask(box->imagesupplier, "imagedimensions"_sym, (long)now.cell, (long)now.cell);
}

void PhotoGrid2ContentComponent::paint(juce::Graphics& g) {
    g.fillAll(juce_color_from_jrgba(box->bgcolor));
    // Only a grid of the user's own can be filled by hand.
    if (tiles.empty() && !box->controller && box->view && !patcherview_get_locked(box->view))
        EmptyMessage::draw(g, getLocalBounds(),
                           juce::String::fromUTF8(str_tr("Drop pictures here.")));
}

void PhotoGrid2ContentComponent::setPreview(int index) {
    // Callers may pass the tile that is previewed already; it is then left as it is. The range
    // check also covers -1, for no preview.
    const int before = std::exchange(preview, index);
    if (before != index && before >= 0 && before < getNumItems())
        tiles[(size_t)before]->endPreview();
}

void PhotoGrid2ContentComponent::invalidatePreview() {
    // The repainted tile fetches the next picture of its preview from the supplier.
    if (preview >= 0 && preview < getNumItems())
        tiles[(size_t)preview]->repaint();
}

// --- The selection

void PhotoGrid2ContentComponent::select(int index, bool alone) {
    repaint();
    // A number outside the tiles clears the selection if it was to stand alone, and otherwise
    // changes nothing.
    if (index < 0 || index >= getNumItems()) {
        if (alone) {
            selection.clear();
            anchor = -1;
        }
        return;
    }
    if (alone)
        selection.clear();
    selection.addRange({index, index + 1});
    anchor = index;
}

void PhotoGrid2ContentComponent::deselect(int index) {
    selection.removeRange({index, index + 1});
    // Shift needs an anchor within the selection, so the first tile still selected takes over, or
    // -1 if none is.
    if (anchor == index)
        anchor = selection.isEmpty() ? -1 : selection[0];
    repaint();
}

void PhotoGrid2ContentComponent::setSelectedItems(juce::SparseSet<int> items) {
    // Drops numbers past the last tile, so that the selection can be used to index the tiles. The
    // box isn't told of a selection set this way.
    items.removeRange({getNumItems(), std::numeric_limits<int>::max()});
    selection = std::move(items);
    if (!selection.contains(anchor))
        anchor = selection.isEmpty() ? -1 : selection[0];
    repaint();
}

void PhotoGrid2ContentComponent::handleMouse(int index, int clicks, juce::ModifierKeys keys,
                                             bool down) {
    const bool several = box->multiselect != 0;
    const bool selected = selection.contains(index);
    // With command a press toggles one tile, and with shift it adds a range. A plain press selects
    // its tile alone, unless several may be selected and this one already is: then the selection
    // stays, so that all of it can be dragged.
    if (down && several && keys.isCommandDown()) {
        if (selected)
            deselect(index);
        else
            select(index, false);
    } else if (down && several && keys.isShiftDown() && anchor >= 0) {
        const auto range = juce::Range<int>::between(std::min(anchor, getNumItems() - 1), index);
        // Ranges exclude their end, hence the 1. With the anchor at 2, a press on 5 adds 2 to 5;
        // with the anchor at 4, a press on 1 adds 1 to 4. The pressed tile then becomes the new
        // anchor.
        selection.addRange(range.withEnd(range.getEnd() + 1));
        select(index, false);
    } else if (down && !(several && selected)) {
        select(index, true);
    }
    // Comes last, because the grid may be gone when it returns.
    object_method(box, "mouse"_sym, (long)index, (long)clicks, (long)down);
}

// --- Dragging

juce::String PhotoGrid2ContentComponent::getDragDescriptionForSelectedItems() {
    const SafePointer<juce::Component> there(this);
    // Works on a copy, as the box may change the selection while it answers. Once the grid is
    // gone, the remaining rows yield null without touching it.
    return drag_of_rows(juce::SparseSet<int>(selection), [this, &there](int each) {
        object* dragged = nullptr;
        if (there)
            object_method(box, "getdrag"_sym, (long)each, &dragged);
        return dragged;
    });
}

juce::Image PhotoGrid2ContentComponent::getDragImageForSelectedItems(int index,
                                                                     juce::Point<int>& offset) {
    juce::Rectangle<int> area;
    // The union starts from an empty rectangle, which adds nothing to it. The cells exist only
    // after layOut has run.
    for (int i = 0; i < selection.size(); ++i)
        area = area.getUnion((*cells)[selection[i]]);
    const juce::Point<int> clicked = (*cells)[index].getPosition() - area.getPosition();
    // The clicked tile may have just been deselected and lie left of or above the rest; negative
    // offsets become 0.
    offset = {std::max(0, clicked.x), std::max(0, clicked.y)};
    if (selection.size() == 1)
        offset = {};
    // A larger picture would hardly fit on the screen.
    constexpr int largest = 2000;
    juce::Image all(juce::Image::ARGB, juce::jlimit(1, largest, area.getWidth()),
                    juce::jlimit(1, largest, area.getHeight()), true);
    juce::Graphics g(all);
    for (int i = 0; i < selection.size(); ++i) {
        const auto place = (*cells)[selection[i]].getPosition() - area.getPosition();
        // Tiles whose corner lies beyond the limit are skipped, and those across the edge are cut
        // off.
        if (all.getBounds().contains(place))
            g.drawImageAt(tiles[(size_t)selection[i]]->getDragImage(), place.x, place.y);
    }
    return all;
}

// --- The grid

PhotoGrid2Component::PhotoGrid2Component(_photogrid2* shownBox)
    : content(*new PhotoGrid2ContentComponent(shownBox)) {
    setScrollBarsShown(true, false);
    // The viewport takes ownership and deletes the content, so the reference is good as long as
    // the grid lives.
    setViewedComponent(&content);
}

void PhotoGrid2Component::addItem(const std::string& filename, t_pathid folder) {
    content.addItem(filename, folder);
    content.layOut(*this);
}

void PhotoGrid2Component::lookChanged() {
    // Bounds come first, so that the thumbnails made at the next paint have the new size.
    content.layOut(*this);
    content.renewThumbnails();
}

void PhotoGrid2Component::resized() {
    juce::Viewport::resized();
    content.layOut(*this);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
