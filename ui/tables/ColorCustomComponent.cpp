// A cell with a colour, or a gradient. For each popup it makes a hidden "colorwell" box in the
// patcher, which knows how colours are edited, and listens to it.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/tables/DataTableComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

class ColorCustomComponent;

// Hears of the popup and its well on behalf of the cell.
struct colorcomponentproxy {
    // Stays first, as a pointer to the proxy is passed where an object is expected.
    object header;
    // Null from the cell's destructor on, so that late messages end in the proxy.
    ColorCustomComponent* cell;
};

// The owner holds the value: setState() reads it into `fill` and `colour`, which are painted.
// popUpColourSelector() puts the same value into a new well and opens a popup on it. What is
// chosen there comes back through the proxy to heard(), and from there goes to the owner's cell,
// between a begin and an end. Calls to the owner and to the patcher's objects may delete this
// cell, hence the weak pointers that are tested before members are touched again.
class ColorCustomComponent : public DataTableComponent, public juce::DragAndDropTarget {
public:
    ColorCustomComponent(DataViewComponent* view, long cellOptions, symbol* cellArgument);
    ~ColorCustomComponent() override;

    bool returnKeyPressed() override {
        popUpColourSelector();
        return true;
    }
    void ownerClosing(bool) override { hidePopup(); }
    void lookAndFeelChanged() override { refresh(); } // the colour may be the theme's

    void mouseDown(const juce::MouseEvent&) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent&) override;

    bool isInterestedInDragSource(const SourceDetails& details) override;
    void itemDragEnter(const SourceDetails&) override { setDragHover(true); }
    void itemDragExit(const SourceDetails&) override { setDragHover(false); }
    void itemDropped(const SourceDetails& details) override;

    // What the proxy hears.
    void heard(symbol* message, const void* sender, void* data);
    void hidePopup();

private:
    void setState() override;
    void paintCell(juce::Graphics& g) override;
    void popUpColourSelector();
    void popupHasGone();
    void showInWell(long alsoNew);
    bool differsFromWell() const;
    bool isGradient() const { return isFill && fill.gradient; }
    void releaseWell();
    void setDragHover(bool on) {
        dragHover = on;
        repaint();
    }

    void notifyBegin();
    void notifyEnd();
    void handleColorChange(const _jrgba& color);
    void handleGradientColorChange(const _fillspec& changed);

    juce::Image createColorBox() const;

    juce::Colour colour;
    _fillspec fill{};
    bool isFill = false;        // it may be a gradient
    bool wasGradient = false;   // and keeps the colours of that
    bool changing = false;      // between the begin and the end of a change
    bool inTransaction = false; // of the well
    // Falls in popupHasGone(), while `popup` is cleared when the object goes: hiding and freeing
    // are heard apart.
    bool popupOpen = false;
    bool dragHover = false;
    bool dragging = false;
    void* well = nullptr;
    void* popup = nullptr;
    colorcomponentproxy* proxy;
    juce::uint32 hidden = 0; // when the popup went
};

// --- The proxy

void proxy_notify(colorcomponentproxy* x, symbol*, symbol* message, void* sender, void* data) {
    if (x->cell)
        x->cell->heard(message, sender, data);
}

void proxy_clickinscreen(colorcomponentproxy* x) {
    if (x->cell)
        x->cell->hidePopup();
}

colorcomponentproxy* proxy_new(ColorCustomComponent* cell) {
    static zubclass* const c = [] {
        zubclass* const made = class_new("colorcomponentproxy", nullptr, nullptr,
                                         sizeof(colorcomponentproxy), nullptr, 0);
        class_addmethod(made, (method)proxy_notify, "notify", ATYPE_CANT, 0);
        class_addmethod(made, (method)proxy_clickinscreen, "clickinscreen", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (colorcomponentproxy*)object_alloc(c);
    if (x)
        x->cell = cell;
    return x;
}

// --- The cell

ColorCustomComponent::ColorCustomComponent(DataViewComponent* view, long cellOptions,
                                           symbol* cellArgument)
    : DataTableComponent(view, cellOptions, cellArgument), proxy(proxy_new(this)) {
    fill.color = {1, 1, 1, 1};
    fill.proportion = 1;
    fill.angle = 270; // downwards
}

// The order counts. The owner gets the end of an open change while the cell is still whole; then
// the proxy falls silent, so that closing the popup can't call back into a cell that is going; the
// proxy is freed last, since releaseWell() still detaches it.
ColorCustomComponent::~ColorCustomComponent() {
    notifyEnd();
    if (proxy)
        proxy->cell = nullptr; // what still comes is for nobody
    hidePopup();
    object_free(proxy);
}

void ColorCustomComponent::setState() {
    if (!owner)
        return;
    atom value[512];
    long count = 4;
    const SafePointer<ColorCustomComponent> there(this);
    owner->getSectionCellValues(cell, &count, value);
    if (!there)
        return;
    // One dictionary is a fill, three or more numbers are a colour without a gradient, and with
    // anything else the last colour stays.
    const bool described = count == 1 && atomisdictionary(value);
    isFill = described || options & JCELL_COLOR_FILL;
    if (described) {
        fillspec_fromdictionary(&fill, (_dictionary*)atom_getobj(value));
    } else if (count >= 3) {
        atoms_to_jrgba(std::min(count, 4L), value, &fill.color);
        fill.gradient = 0;
    }
    if (described || count >= 3)
        colour = juce_color_from_jrgba(fill.color);
    // Stays true once a gradient was seen, so its two colours aren't overwritten below when a
    // plain colour follows. Until then a gradient would begin with the present colour and end in
    // white for a dark one, in black for a light one: a brightness of 0.3 gives 1, 1, 1.
    wasGradient |= isGradient();
    if (!wasGradient) { // what it would begin as
        const double other = colour.getPerceivedBrightness() < 0.5f ? 1 : 0;
        fill.color1 = fill.color;
        fill.color2 = {other, other, other, 1};
    }
    // During a change the well is left alone, as it is usually where the value comes from.
    // Otherwise the popup is told only when the well shows something else.
    if (!changing)
        showInWell(popupOpen && differsFromWell());
    repaint();
}

void ColorCustomComponent::paintCell(juce::Graphics& g) {
    // At most 100 wide: a cell of 60 gives 52, and one of 8 leaves nothing to paint.
    const juce::Rectangle<float> area(4, 3, getWidth() >= 108 ? 100.0f : (float)getWidth() - 8,
                                      (float)getHeight() - 6);
    if (area.isEmpty())
        return;
    const float corner = 0.5f * area.getHeight();
    if (isGradient()) {
        juce::FillType type;
        jgraphics_filltype_from_fillspec(&fill, area.getX(), area.getY(), area.getWidth(),
                                         area.getHeight(), &type);
        g.setFillType(type);
    } else if (colour.isOpaque()) {
        g.setColour(colour);
    } else { // half of it over black, half over white
        // The step from black to white runs along the diagonal from bottom left to top right, as
        // the slope is at right angles to it. An area of 52 by 14 gives (0.14, 0.52), about 0.54
        // long, which is stretched to one pixel.
        juce::Point<float> slope(0.01f * area.getHeight(), 0.01f * area.getWidth());
        slope *= std::max(1.0f, 1 / slope.getDistanceFromOrigin()); // a shorter one is one colour
        g.setGradientFill({juce::Colours::black.overlaidWith(colour), area.getCentre() - slope,
                           juce::Colours::white.overlaidWith(colour), area.getCentre() + slope,
                           false});
    }
    g.fillRoundedRectangle(area, corner);
    g.setColour(interface_color(dragHover   ? "patcher_box_selection"_sym
                                : popupOpen ? "text_editingcolor"_sym
                                            : "zubwindow_posttext"_sym));
    g.drawRoundedRectangle(area, corner, dragHover || popupOpen ? 2 : 1);
}

// --- The mouse

void ColorCustomComponent::mouseDown(const juce::MouseEvent&) {
    if (owner && owner->isMenuShowing())
        inputAttemptWhenModal();
}

void ColorCustomComponent::mouseUp(const juce::MouseEvent&) {
    // The release that ends a drag only clears the flag and opens nothing.
    if (std::exchange(dragging, false) || !owner)
        return;
    if (owner->isMenuShowing())
        return inputAttemptWhenModal();
    const SafePointer<ColorCustomComponent> there(this);
    notifyClicked();
    if (there)
        popUpColourSelector();
}

juce::Image ColorCustomComponent::createColorBox() const {
    const juce::Image image(juce::Image::ARGB, std::max(1, getHeight()), std::max(1, getHeight()),
                            true);
    juce::Graphics g(image);
    g.fillAll(colour);
    g.setColour(juce::Colours::black);
    g.drawRect(image.getBounds());
    return image;
}

void ColorCustomComponent::mouseDrag(const juce::MouseEvent& e) {
    // A gradient can't be dragged, since what is sent is one colour. `dragging` lets the first
    // movement start the drag and the others pass, until mouseUp().
    if (!e.mouseWasDraggedSinceMouseDown() || isGradient() || dragging)
        return;
    auto* const container = juce::DragAndDropContainer::findParentDragContainerFor(this);
    if (!container)
        return;
    juce::Image image = createColorBox();
    image.multiplyAllAlphas(0.9f);
    const _jrgba color = jrgba_from_juce_color(colour);
    dragging = true;
    container->startDragging(juce::String::fromUTF8(jdrag_color_tostring(
                                 argument, color.red, color.green, color.blue, color.alpha)),
                             this, juce::ScaledImage(image), true, nullptr, &e.source);
}

// --- The popup

void ColorCustomComponent::popUpColourSelector() {
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    // Zero in `hidden` means that none has closed yet. The difference is unsigned, so it holds
    // when the counter wraps: closed at 4294967200 and clicked at 100 makes 196 ms, which is still
    // too soon.
    if (!isEnabled() || !owner || !owner->getPatcherView() || !proxy || popup ||
        (hidden && now - hidden < 500) || // the click that closed it
        !class_findbyname("box"_sym, "colorwell"_sym) ||
        !class_findbyname("nobox"_sym, "colorpopup"_sym))
        return;
    void* const view = owner->getPatcherView();
    const SafePointer<ColorCustomComponent> there(this);
    releaseWell();
    well = newobject_sprintf(
        patcherview_get_patcher(view),
        "@zubclass colorwell @patching_rect -100 -100 10 10 @colorattrname %s @bgcolor 0 0 0 1 "
        "@preview default @captiontext \"\" @draggable 0 @dragrole color @isfillattr %ld @hidden 1",
        *argument->name ? argument->name : "color", (long)isFill);
    if (!there || !well)
        return;
    object_attach_byptr_register(proxy, well, "nobox"_sym);
    // The well has the cell's value before the popup is made on it.
    showInWell(1);
    void* const made = object_new("nobox"_sym, "colorpopup"_sym, well, 0, (long)(isFill ? 8 : 0));
    if (!there) {
        object_free(made);
        return;
    }
    // Without a popup the hidden box must not stay in the patcher.
    if (!made)
        return releaseWell();
    popup = made;
    // A click in the screen reaches proxy_clickinscreen(), which closes the popup; popupHasGone()
    // takes the screen off again.
    owner->addClickScreen(proxy);
    object_attach_byptr_register(proxy, popup, "nobox"_sym);
    changing = false;
    popupOpen = true;
    owner->setColourCell(this);
    const juce::Rectangle<double> place = getScreenBounds().toDouble();
    const _rect screen{place.getX(), place.getY(), place.getWidth(), place.getHeight()};
    // Shown last, when the state above is complete, since this call may already bring messages
    // back or remove the cell.
    object_method(popup, "show"_sym, view, view, &screen);
    if (there)
        repaint();
}

// The popup hears of what is new.
void ColorCustomComponent::showInWell(long alsoNew) {
    if (!well)
        return;
    // A fill is handed over whole, as the address of the struct; a plain colour goes through the
    // attribute, and there the news is a notification of its own.
    if (isFill) {
        object_method(well, "set"_sym, &fill, 1, alsoNew);
        return;
    }
    const _jrgba color = jrgba_from_juce_color(colour);
    object_attr_setjrgba(well, "color"_sym, &color);
    if (alsoNew)
        object_notify(well, "colorchanged"_sym, nullptr);
}

// As after an undo. What the popup itself has chosen may come back a little rounded.
bool ColorCustomComponent::differsFromWell() const {
    if (!well)
        return false;
    _fillspec known{};
    object_method(well, "get"_sym, &known);
    // Compared as juce::Colour, with 8 bits a channel, so finer differences don't count. Nor does
    // an angle of 270.05 against 270, while 270.2 does.
    const auto differ = [](const _jrgba& a, const _jrgba& b) {
        return juce_color_from_jrgba(a) != juce_color_from_jrgba(b);
    };
    if (known.gradient != fill.gradient)
        return true;
    return fill.gradient ? differ(known.color1, fill.color1) || differ(known.color2, fill.color2) ||
                               std::abs(known.angle - fill.angle) > 0.1 ||
                               std::abs(known.proportion - fill.proportion) > 0.001
                         : differ(known.color, fill.color);
}

void ColorCustomComponent::hidePopup() {
    // Cleared before it is freed, so the "free" message that comes meanwhile no longer matches
    // `popup` in heard().
    if (void* const open = std::exchange(popup, nullptr)) {
        object_free(open); // the well tells that it is gone
        const juce::WeakReference<juce::Component> alive(this);
        // Needed whatever the well has told: from the destructor the proxy passes nothing on, and
        // the owner would keep a pointer to a cell that is gone.
        popupHasGone();
        if (!alive)
            return;
    }
    releaseWell();
}

void ColorCustomComponent::popupHasGone() {
    const juce::WeakReference<juce::Component> alive(this);
    notifyEnd();
    if (!alive)
        return;
    inTransaction = popupOpen = false;
    hidden = juce::Time::getMillisecondCounter();
    if (owner) {
        owner->setColourCell(nullptr);
        owner->removeClickScreen();
    }
    repaint();
}

static void free_later(void* box, symbol*, long, const atom*) {
    object_free(box);
}

// Not at once: it may be what told that the popup goes.
void ColorCustomComponent::releaseWell() {
    // Forgotten and detached first, so that nothing more is heard of the old well, not even its
    // "free", while it waits for its end.
    if (void* const old = std::exchange(well, nullptr)) {
        object_detach_byptr(proxy, old);
        defer_low(old, (method)free_later, nullptr, 0, nullptr);
    }
}

void ColorCustomComponent::heard(symbol* message, const void* sender, void* data) {
    if (message == "colorchange"_sym) {
        if (data)
            handleGradientColorChange(*(const _fillspec*)data);
    } else if (message == "colorwell_begintransaction"_sym) {
        inTransaction = true;
        notifyBegin();
    } else if (message == "colorwell_endtransaction"_sym) {
        inTransaction = false;
        notifyEnd();
    } else if (message == "popuphiding"_sym) {
        // The popup may hide first and be freed later, or just be freed; `popupOpen` lets
        // whichever is heard first do the work.
        if (popupOpen)
            popupHasGone();
    } else if (message == "free"_sym && sender == popup) {
        popup = nullptr;
        const juce::WeakReference<juce::Component> alive(this);
        if (popupOpen)
            popupHasGone();
        if (alive)
            releaseWell();
    } else if (message == "free"_sym && sender == well) {
        // Freed by someone else: it is only forgotten, or releaseWell() would free it a second
        // time.
        well = nullptr;
    }
}

// --- Changes of the value

void ColorCustomComponent::notifyBegin() {
    // The exchange keeps the calls in pairs: a second begin, or an end without a begin, tells the
    // owner nothing.
    if (!std::exchange(changing, true) && owner)
        owner->notifyBeginChange(cell);
}

void ColorCustomComponent::notifyEnd() {
    if (std::exchange(changing, false) && owner)
        owner->notifyEndChange(cell);
}

void ColorCustomComponent::handleColorChange(const _jrgba& color) {
    atom value[4];
    jrgba_to_atoms(&color, value);
    if (owner)
        owner->setSectionCellValues(cell, 4, value);
}

void ColorCustomComponent::handleGradientColorChange(const _fillspec& changed) {
    // Copied at once, as `changed` lies with the sender, which may go when the owner hears of the
    // begin.
    const _fillspec wanted = changed;
    // Outside a transaction a change is complete in itself and gets its own begin and end; inside
    // one, twenty changes share the pair that heard() sends.
    const bool whole = !inTransaction;
    const SafePointer<ColorCustomComponent> there(this);
    if (whole)
        notifyBegin();
    if (there && isFill) {
        fill = wanted;
        _dictionary* const described = dictionary_new();
        fillspec_setdictionary(&fill, described);
        atom value;
        atom_setobj(&value, described);
        if (owner)
            owner->setSectionCellValues(cell, 1, &value);
        object_free(described);
    } else if (there) {
        handleColorChange(wanted.color);
    }
    if (there && whole)
        notifyEnd();
    if (there)
        refresh();
}

// --- Dropped colours

bool ColorCustomComponent::isInterestedInDragSource(const SourceDetails& details) {
    _jdrag* const drag =
        isEnabled() ? jdrag_fromstring(details.description.toString().toRawUTF8()) : nullptr;
    if (!drag)
        return false;
    jdrag_clearactions(drag);
    return jdrag_matchdragrole(drag, "attribute"_sym, 0) ||
           jdrag_matchdragrole(drag, "color"_sym, 0);
}

void ColorCustomComponent::itemDropped(const SourceDetails& details) {
    const SafePointer<ColorCustomComponent> there(this);
    _jdrag* const drag = jdrag_fromstring(details.description.toString().toRawUTF8());
    if (drag && !jdrag_matchdragrole(drag, "attribute"_sym, 0) &&
        jdrag_matchdragrole(drag, "color"_sym, 0)) {
        long count = 0;
        atom* atoms = nullptr;
        void* const source = jdrag_getobject(drag, 0);
        if (source)
            object_attr_getvalueof(source, "color"_sym, &count, &atoms);
        // `count` stays 0 without a source object, and fewer than three numbers are no colour. Of
        // more than four the first four are read.
        if (count >= 3) {
            _jrgba color;
            atoms_to_jrgba(std::min(count, 4L), atoms, &color);
            notifyBegin();
            if (there)
                handleColorChange(color);
            if (there)
                notifyEnd();
            if (there)
                refresh();
        }
        // Outside the tests for the cell: the atoms have to be freed even when it is gone.
        sysmem_freeptr(atoms);
    }
    if (there)
        setDragHover(false);
}

} // namespace

// The class above can't be named from other files, so they get their colour cells here.
DataTableComponent* new_color_cell(DataViewComponent* owner, long options, symbol* argument) {
    return new ColorCustomComponent(owner, options, argument);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
