#include "ui/menus/popupmenu.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "system/qelem.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/desktop.h"
#include "zub/jbox.h"
#include "zub/patcherview.h"
#include "zub/popupoptions.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <memory>
#include <new>
#include <optional>
#include <vector>

namespace {

struct MenuStyle {
    juce::Colour text, background, highlightedText, highlighted, header;
    juce::Font font;

    bool operator==(const MenuStyle&) const = default;
};

class MenuLook : public ZubLookAndFeel {
public:
    explicit MenuLook(const MenuStyle& menuStyle) : style(menuStyle) {
        setColour(juce::PopupMenu::textColourId, style.text);
        // Opaque menus would have square corners.
        setColour(juce::PopupMenu::backgroundColourId, style.background.withMultipliedAlpha(0.99f));
        setColour(juce::PopupMenu::highlightedTextColourId, style.highlightedText);
        setColour(juce::PopupMenu::highlightedBackgroundColourId, style.highlighted);
        setColour(juce::PopupMenu::headerTextColourId, style.header);
    }
    juce::Font getPopupMenuFont() override { return style.font; }

    const MenuStyle style;
};

// Menus don't keep their looks, and copies outlive the menu. There are few: they stay.
juce::LookAndFeel* look_for(const MenuStyle& style) {
    static auto& looks = *new std::vector<std::unique_ptr<MenuLook>>;
    for (const auto& look : looks)
        if (look->style == style)
            return look.get();
    return looks.emplace_back(std::make_unique<MenuLook>(style)).get();
}

juce::Font system_font(double size) {
    return find_font(preferences_getsystemfontname(), 0, 0, size, false);
}

constexpr double standard_size = 12.5;

MenuStyle theme_style(double fontsize) {
    return {interface_color("menu_text"_sym),
            interface_color("menu_background"_sym),
            interface_color("menu_highlighted_text"_sym),
            interface_color("menu_highlighted_background"_sym),
            interface_color("menu_headertext"_sym),
            system_font(fontsize)};
}

// A header in a colour of its own.
class HeaderItem : public juce::PopupMenu::CustomComponent {
public:
    HeaderItem(juce::String headerText, juce::Colour headerColor)
        : CustomComponent(false), text(std::move(headerText)), color(headerColor) {}

    void getIdealSize(int& width, int& height) override {
        width = interface_font(13, "Bold").getStringWidth(text) + 30;
        height = 22;
    }
    void paint(juce::Graphics& g) override {
        g.setFont(interface_font(13, "Bold"));
        g.setColour(color);
        g.drawText(text, getLocalBounds().withTrimmedLeft(15), juce::Justification::centredLeft,
                   true);
    }

private:
    const juce::String text;
    const juce::Colour color;
};

// Shows what an object has drawn.
class DrawnItem : public juce::PopupMenu::CustomComponent {
public:
    DrawnItem(int itemWidth, int itemHeight) : width(itemWidth), height(itemHeight) {}

    void getIdealSize(int& idealWidth, int& idealHeight) override {
        idealWidth = width;
        idealHeight = height;
    }
    void paint(juce::Graphics& g) override {
        const bool lit = isItemHighlighted();
        if (lit)
            g.fillAll(findColour(juce::PopupMenu::highlightedBackgroundColourId));
        g.drawImage(pictures[lit], juce::Rectangle<int>(width, height).toFloat());
    }

    juce::Image pictures[2]; // the second one highlighted

private:
    const int width, height;
};

jpopupmenu_itemcallback s_callback;
void* s_callback_data;

void tell_highlighted(const juce::PopupMenu::Item* item) {
    if (!s_callback)
        return;
    if (!item)
        return s_callback(s_callback_data, nullptr, 0, 0, 0, 0, nullptr);
    const juce::String text = item->text;
    const long id = std::max(item->itemID, 0);
    s_callback(s_callback_data, text.toRawUTF8(), id, 0, 0, 0,
               juce::Desktop::getInstance().getMainMouseSource().getComponentUnderMouse());
}

} // namespace

struct t_jpopupmenu {
    juce::PopupMenu menu;
    double fontsize = standard_size;
    long itemheight = 0;
    long width = 0;
    std::optional<juce::Font> font;
    std::optional<juce::Colour> text, background, highlightedtext, highlighted;
    std::optional<juce::Colour> header;

    // The theme may have changed since the menu was made.
    void update_look() {
        MenuStyle style = theme_style(fontsize);
        style.font = font.value_or(style.font);
        style.text = text.value_or(style.text);
        style.background = background.value_or(style.background);
        style.highlightedText = highlightedtext.value_or(style.highlightedText);
        style.highlighted = highlighted.value_or(style.highlighted);
        menu.setLookAndFeel(look_for(style));
    }
};

t_jpopupmenu* jpopupmenu_create() {
    return new (std::nothrow) t_jpopupmenu;
}

void jpopupmenu_destroy(t_jpopupmenu* m) {
    delete m;
}

void jpopupmenu_clear(t_jpopupmenu* m) {
    if (m)
        m->menu.clear();
}

// --- Looks

void jpopupmenu_setstandardstyle(t_jpopupmenu* m, long, long itemheight, double fontsize) {
    if (!m)
        return;
    m->fontsize = fontsize > 0 ? fontsize : standard_size;
    m->itemheight = std::clamp(itemheight, 0L, 1000L);
    m->font.reset();
    for (auto* color : {&m->text, &m->background, &m->highlightedtext, &m->highlighted})
        color->reset();
}

double jpopupmenu_standardstyle_fontheight(double fontsize) {
    t_jfont* font = jfont_create(preferences_getsystemfontname()->name, 0, 0,
                                 fontsize > 0 ? fontsize : standard_size);
    double height = 0;
    jfont_get_em_dimensions(font, nullptr, &height);
    jfont_destroy(font);
    return height;
}

static void take(std::optional<juce::Colour>& to, const _jrgba* color) {
    if (color)
        to = juce_color_from_jrgba(*color);
    else
        to.reset();
}

void jpopupmenu_setcolors(t_jpopupmenu* m, const _jrgba* text, const _jrgba* background,
                          const _jrgba* highlightedtext, const _jrgba* highlightedbackground) {
    if (!m)
        return;
    take(m->text, text);
    take(m->background, background);
    take(m->highlightedtext, highlightedtext);
    take(m->highlighted, highlightedbackground);
}

void jpopupmenu_setheadercolor(t_jpopupmenu* m, const _jrgba* color) {
    if (m)
        take(m->header, color);
}

void jpopupmenu_setfont(t_jpopupmenu* m, t_jfont* font) {
    if (m && font)
        m->font = font->font;
}

void jpopupmenu_setfixedwidth(t_jpopupmenu* m, long width) {
    if (m)
        m->width = std::clamp(width, 0L, 10000L);
}

// --- Items

void jpopupmenu_additem(t_jpopupmenu* m, int id, const char* text, const _jrgba* color, int checked,
                        int disabled, t_jsurface* icon) {
    jpopupmenu_additemwithshortcut(m, id, text, color, checked, disabled, icon, nullptr);
}

void jpopupmenu_additemwithshortcut(t_jpopupmenu* m, int id, const char* text, const _jrgba* color,
                                    int checked, int disabled, t_jsurface* icon,
                                    const char* shortcut) {
    if (!m || id < 1)
        return;
    juce::PopupMenu::Item item(readable_text(text));
    item.itemID = id;
    item.isTicked = checked != 0;
    item.isEnabled = !disabled;
    if (color)
        item.colour = juce_color_from_jrgba(*color);
    if (icon) {
        auto image = std::make_unique<juce::DrawableImage>();
        image->setImage(icon->image);
        item.image = std::move(image);
    }
    item.shortcutKeyDescription = readable_text(shortcut);
    m->menu.addItem(std::move(item));
}

void jpopupmenu_addseparator(t_jpopupmenu* m) {
    if (m)
        m->menu.addSeparator();
}

void jpopupmenu_addseperator(t_jpopupmenu* m) {
    jpopupmenu_addseparator(m);
}

void jpopupmenu_addheader(t_jpopupmenu* m, const char* text) {
    if (!m)
        return;
    const juce::String title = readable_text(text);
    if (!m->header)
        return m->menu.addSectionHeader(title);
    juce::PopupMenu::Item item(title);
    item.itemID = -1; // none would make it a separator
    item.isEnabled = false;
    item.customComponent = new HeaderItem(title, *m->header);
    m->menu.addItem(std::move(item));
}

void jpopupmenu_addsubmenu(t_jpopupmenu* m, const char* text, t_jpopupmenu* submenu, int disabled) {
    if (m && submenu)
        m->menu.addSubMenu(readable_text(text), submenu->menu, !disabled);
}

void jpopupmenu_addownerdrawitem(t_jpopupmenu* m, int id, void* object) {
    if (!m || id < 1 || !object)
        return;
    const auto getsize = (menuitemsize_method)zgetfn(object, "menuitemsize"_sym);
    const auto paint = (paintmenuitem_method)zgetfn(object, "paintmenuitem"_sym);
    if (!getsize || !paint)
        return;
    double width = 0, height = 0;
    getsize(object, id, &width, &height);
    constexpr double most = 4096;
    for (double* const side : {&width, &height})
        *side = *side > 1 ? std::ceil(std::min(*side, most)) : 1; // also when it is no number
    double sharpness = 1;
    for (long i = 0; i < jmonitor_getnumdisplays(); ++i)
        sharpness = std::max(sharpness, jmonitor_getdisplayscalefactor(i));

    juce::PopupMenu::Item item;
    item.itemID = id;
    const juce::ReferenceCountedObjectPtr<DrawnItem> drawn = new DrawnItem((int)width, (int)height);
    for (const long highlighted : {0, 1}) {
        t_jsurface* const picture = jgraphics_image_surface_create(
            SURFACE_ARGB, std::lround(width * sharpness), std::lround(height * sharpness));
        t_jgraphics* const g = jgraphics_create_zoomed(picture, sharpness);
        paint(object, g, id, {0, 0, width, height}, highlighted);
        jgraphics_destroy(g);
        if (picture)
            drawn->pictures[highlighted] = picture->image;
        jgraphics_surface_destroy(picture);
    }
    item.customComponent = drawn;
    m->menu.addItem(std::move(item));
}

// --- Showing

static int show(t_jpopupmenu* m, const juce::PopupMenu::Options& where, int preselected) {
    if (!m || !jmonitor_getnumdisplays())
        return 0;
    m->update_look();
    juce::PopupMenu::Options options =
        where
            .withStandardItemHeight(where.getStandardItemHeight() ? where.getStandardItemHeight()
                                                                  : (int)m->itemheight)
            .withMinimumWidth(std::max((int)m->width, where.getMinimumWidth()))
            .withHighlightCallback(tell_highlighted);
    if (preselected > 0)
        options = options.withItemThatMustBeVisible(preselected)
                      .withInitiallyHighlightedItem(preselected);
    sched_triggerqueues();
    return std::max(juce::PopupMenu(m->menu).showMenu(options), 0); // `m` may go meanwhile
}

static juce::PopupMenu::Options at(double x, double y, double width = 1, double height = 1) {
    return juce::PopupMenu::Options().withTargetScreenArea(
        juce::Rectangle<double>(x, y, width, height).getSmallestIntegerContainer());
}

int jpopupmenu_popup(t_jpopupmenu* m, _pt p, int preselected) {
    return show(m, at(p.x, p.y), preselected);
}

int jpopupmenu_popup_belowrect(t_jpopupmenu* m, _rect r, int preselected) {
    return show(m, at(r.x, r.y, r.width, r.height), preselected);
}

static juce::Point<int> size_of(t_jpopupmenu* m) {
    int width = 0, height = 0;
    if (m && jmonitor_getnumdisplays()) {
        m->update_look();
        m->menu.getSize(width, height);
    }
    return {width, height};
}

int jpopupmenu_popup_centered(t_jpopupmenu* m, _pt p, int preselected) {
    const juce::Point<int> size = size_of(m), middle((int)p.x, (int)p.y);
    auto place = juce::Rectangle<int>(size.x, size.y).withCentre(middle);
    // With less room below a place, menus open above it, far from the point.
    constexpr int edge = 40;
    if (const auto* const display =
            juce::Desktop::getInstance().getDisplays().getDisplayForPoint(middle))
        place = place.constrainedWithin(display->userArea.reduced(edge));
    return show(m, at(place.getX(), place.getY()), preselected);
}

int jpopupmenu_popup_leftofpt(t_jpopupmenu* m, _pt p, int preselected) {
    return show(m, at(p.x - size_of(m).x, p.y), preselected);
}

// At the mouse when the view doesn't show the box.
static juce::PopupMenu::Options at_box(void* box, void* view) {
    _rect rect;
    if (!box || !view || jbox_get_rect_for_view(box, view, &rect))
        return juce::PopupMenu::Options().withMousePosition();
    long left = LONG_MIN, top, right, bottom;
    patcherview_canvas_to_screen(view, rect.x, rect.y, &left, &top);
    if (left == LONG_MIN) // the view was closed
        return juce::PopupMenu::Options().withMousePosition();
    patcherview_canvas_to_screen(view, rect.x + rect.width, rect.y + rect.height, &right, &bottom);
    return at((double)left, (double)top, (double)(right - left), (double)(bottom - top));
}

void jpopupmenu_default_options(jpopupmenu_options* options) {
    if (options)
        *options = {};
}

int jpopupmenu_popup_nearbox_with_options(t_jpopupmenu* m, void* box, void* view, int preselected,
                                          const jpopupmenu_options* options) {
    using Options = juce::PopupMenu::Options;
    const auto limit = [](long size) { return (int)std::clamp(size, 0L, 10000L); };
    const jpopupmenu_options o = options ? *options : jpopupmenu_options{};
    const Options place = at_box(box, view);
    return show(m,
                place
                    .withMinimumWidth(o.minwidth > 0 ? limit(o.minwidth)
                                                     : place.getTargetScreenArea().getWidth())
                    .withStandardItemHeight(limit(o.itemheight))
                    .withMaximumNumColumns(limit(o.maxcolumns))
                    .withPreferredPopupDirection(o.above ? Options::PopupDirection::upwards
                                                         : Options::PopupDirection::downwards),
                preselected);
}

int jpopupmenu_popup_nearbox(t_jpopupmenu* m, void* box, void* view, int preselected) {
    return jpopupmenu_popup_nearbox_with_options(m, box, view, preselected, nullptr);
}

int jpopupmenu_popup_abovebox(t_jpopupmenu* m, void* box, void* view, int preselected) {
    return show(m,
                at_box(box, view).withPreferredPopupDirection(
                    juce::PopupMenu::Options::PopupDirection::upwards),
                preselected);
}

void jpopupmenu_closeall() {
    juce::PopupMenu::dismissAllActiveMenus();
}

void jpopupmenu_setitemcallback(jpopupmenu_itemcallback function, void* data) {
    s_callback = function;
    s_callback_data = data;
}

// --- For the framework

juce::PopupMenu& jpopupmenu_getjucemenu(t_jpopupmenu* m) {
    static juce::PopupMenu none;
    if (!m)
        return none;
    m->update_look();
    return m->menu;
}

juce::PopupMenu jpopupmenu_copyjucemenu(t_jpopupmenu* m) {
    return jpopupmenu_getjucemenu(m);
}

DarkStylePopupMenu::DarkStylePopupMenu(double fontSize, const juce::Colour* headerColor) {
    MenuStyle style = theme_style(fontSize > 0 ? fontSize : 10.5);
    if (headerColor)
        style.header = *headerColor;
    setLookAndFeel(look_for(style));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
