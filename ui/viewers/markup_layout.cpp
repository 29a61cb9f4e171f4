/*
 * Lets expat walk the text of a markup box, turning tags into changes of state in Layout and the
 * text between them into runs. Text gathers in a Piece until the next tag; start() and end() then
 * add it with the font and colour that the open tags give at that moment. Inside a link or an
 * element of the patcher it gathers apart and becomes one run at the end tag. While a table is
 * open, runs go to it, and it hands them to the target when the outermost table ends.
 */
#include "ui/viewers/markup_layout.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/text/wholechars.h"
#include "ui/viewers/markup_table.h"
#include "zub/symbol.h"

#include <expat.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

// A wrong length or a digit that is not hexadecimal gives black, so strtoul only sees six valid
// digits. "#FF8000" becomes red 255 / 255 = 1, green 128 / 255 = 0.502 and blue 0.
_jrgba markup_hexcolor(const char* text) {
    text += *text == '#';
    const bool valid = strlen(text) == 6 && strspn(text, "0123456789abcdefABCDEF") == 6;
    const unsigned long rgb = valid ? strtoul(text, nullptr, 16) : 0;
    return {(double)(rgb >> 16) / 255, (double)(rgb >> 8 & 255) / 255, (double)(rgb & 255) / 255,
            1};
}

namespace {

// A text between two tags. What is too long is cut behind a character.
class Piece {
public:
    // White space counts as one blank.
    void append(std::string_view more) {
        for (const char c : more) {
            const bool blank = strchr(" \t\r\n\v\f", c) != nullptr;
            // Looks at what is already kept, so blanks are joined across calls too: expat may hand
            // over one text in several parts. "a \n" and then " b" give "a b". A blank at the
            // start stays.
            if (!blank || text.empty() || text.back() != ' ')
                text += blank ? ' ' : c;
        }
        limit();
    }
    void set(std::string newText) {
        text = std::move(newText);
        limit();
    }
    std::string take() { return std::exchange(text, {}); }
    const std::string& get() const { return text; }

private:
    void limit() {
        constexpr long most = 2047; // bytes
        if ((long)text.size() > most)
            text.resize((size_t)whole_characters(text.c_str(), most));
    }
    std::string text;
};

struct FontTag {
    symbol* face; // or the empty symbol
    long size;    // or -1
    _jrgba color; // or all 0
};

// Alpha counts as well: opaque black, 0 0 0 1, is a colour, and only four zeros mean that none was
// given.
bool is_color(const _jrgba& c) {
    return c.red != 0 || c.green != 0 || c.blue != 0 || c.alpha != 0;
}

class Layout {
public:
    Layout(HypertextComponent& filled, const markup_style& given, const markup_elementtable& all)
        : target(filled), style(given),
          elements(all), fonts{{given.font, given.fontsize, given.textcolor}} {}

    void start(std::string_view name, const char** attributes);
    void end(std::string_view name);
    void end_table(); // also of one that an error has cut short
    void characters(std::string_view text) {
        (anchors > 0 || links > 0 || element ? linktext : plain).append(text);
    }

private:
    juce::Font font(bool link) const;
    juce::Colour colour(bool link) const;
    void add(const markup_run& run) {
        if (table)
            table->add(run);
        else
            run.appendTo(target);
    }
    void add(const std::string& text) {
        add({juce::String::fromUTF8(text.c_str()), font(false), colour(false)});
    }
    void add_link(const std::string& href, const std::string& tooltip, bool plainfont = false) {
        add({juce::String::fromUTF8(linktext.take().c_str()), font(!plainfont), colour(true), true,
             juce::String::fromUTF8(href.c_str()), juce::String::fromUTF8(tooltip.c_str())});
    }
    // add_link() takes only the text, so without this an a tag without href or title would get
    // those of the link before.
    void begin_link() {
        for (Piece* const each : {&linktext, &href, &title})
            each->take();
    }
    void end_element();
    void start_cells(std::string_view name);

    HypertextComponent& target;
    const markup_style& style;
    const markup_elementtable& elements;
    // The first entry is the style of the box; end() never pops it.
    std::vector<FontTag> fonts;
    int bold = 0, italic = 0, underline = 0, anchors = 0, links = 0; // how many are open
    Piece plain, linktext, href, title;
    const markup_element* element = nullptr;
    std::string elementname;
    std::optional<MarkupTable> table; // the one that is open
    int tables = 0;                   // inner ones are part of a cell
};

// --- How a run looks

juce::Font Layout::font(bool link) const {
    // Face and size are looked up apart, from the innermost tag outwards. A font tag with only the
    // size 20, inside one with only a face, yields that face at 20.
    const auto face = std::find_if(fonts.rbegin(), fonts.rend(),
                                   [](const FontTag& f) { return *f.face->name != 0; });
    const auto size =
        std::find_if(fonts.rbegin(), fonts.rend(), [](const FontTag& f) { return f.size != -1; });
    return find_font(face == fonts.rend() ? ps_ : face->face, italic > 0,
                     link ? style.linkbold : bold > 0,
                     size == fonts.rend() ? 12 : (double)std::clamp(size->size, 1L, 1000L),
                     link ? style.linkunderline : underline > 0);
}

juce::Colour Layout::colour(bool link) const {
    // An open element decides the colour of its text, link or not, ahead of the font tags around
    // it.
    if (element)
        return juce_color_from_jrgba(is_color(element->color) ? element->color : style.linkcolor);
    const auto tag = std::find_if(fonts.rbegin(), fonts.rend(),
                                  [](const FontTag& f) { return is_color(f.color); });
    return juce_color_from_jrgba(link                  ? style.linkcolor
                                 : tag == fonts.rend() ? style.textcolor
                                                       : tag->color);
}

// --- Tags

std::string quoted_if_needed(const char* text) {
    const bool needs = strchr(text, ' ') && *text != '"';
    return needs ? "\"" + std::string(text) + "\"" : std::string(text);
}

void Layout::start(std::string_view name, const char** attributes) {
    // Must come first: add() uses the counts and fonts as they are now, and this text stood before
    // the tag. With x in front of a b tag, x is added while bold is still 0.
    if (!plain.get().empty())
        add(plain.take());
    if (name == "b") {
        ++bold;
    } else if (name == "i") {
        ++italic;
    } else if (name == "u") {
        ++underline;
    } else if (name == "a") {
        ++anchors;
        begin_link();
        for (const char** a = attributes; *a; a += 2)
            if (!strcasecmp(*a, "href"))
                href.set(a[1]);
            else if (!strcasecmp(*a, "title"))
                title.set(a[1]);
    } else if (name == "font") {
        FontTag tag{ps_, -1, {}};
        for (const char** a = attributes; *a; a += 2)
            if (!strcasecmp(*a, "face"))
                tag.face = gensym(a[1]);
            else if (!strcasecmp(*a, "size"))
                tag.size = strtol(a[1], nullptr, 10);
            else if (!strcasecmp(*a, "color"))
                tag.color = markup_hexcolor(a[1]);
        fonts.push_back(tag);
    } else if (name == "link") {
        ++links;
        begin_link();
        // Attributes to="my file" and n="3" make the message: link to "my file" n 3, with one
        // blank behind it.
        std::string message = "link ";
        for (const char** a = attributes; *a; a += 2)
            message += std::string(*a) + " " + quoted_if_needed(a[1]) + " ";
        href.set(message);
    } else if (const auto found = elements.find(std::string(name)); found != elements.end()) {
        // Names arrive in lower case, so the table needs its keys in lower case. The tags tested
        // above win over an element of the same name.
        begin_link();
        element = &found->second;
        elementname = name;
        bold += element->bold;
        italic += element->italic;
        underline += element->underline;
    } else {
        start_cells(name);
    }
}

void Layout::start_cells(std::string_view name) {
    // Only the outermost table is built. Inside an inner one tables is 2, so its rows and cells
    // are passed over and its text lands in the outer cell.
    if (name == "table" && ++tables == 1)
        table.emplace();
    else if (tables == 1 && name == "tr")
        table->beginRow();
    else if (tables == 1 && (name == "td" || name == "th"))
        table->beginCell();
    if (name == "th")
        ++bold;
}

// Does nothing without an open table, so markup_parse() can call it in any case. After the reset,
// add() sends runs to the target again.
void Layout::end_table() {
    if (table)
        table->appendTo(target, font(false));
    table.reset();
}

void Layout::end_element() {
    if (element->link) {
        std::string message = element->format->name;
        // The format "go %s" with the text "home" gives the target "go home". The text is only
        // read here, as add_link() still takes it for the run.
        if (const size_t place = message.find("%s"); place != message.npos)
            message.replace(place, 2, linktext.get());
        href.set(message);
        add_link(href.get(), "", true);
    } else {
        std::string text = linktext.take();
        // For blanks alone find_last_not_of() gives npos, and npos + 1 is 0, so all of it is
        // erased.
        text.erase(text.find_last_not_of(' ') + 1);
        add(text);
    }
    // Only after the run is added, as font() and colour() read the counts and the element.
    bold -= element->bold;
    italic -= element->italic;
    underline -= element->underline;
    element = nullptr;
}

void Layout::end(std::string_view name) {
    if (!plain.get().empty())
        add(plain.take());
    if (name == "b") {
        --bold;
    } else if (name == "i") {
        --italic;
    } else if (name == "u") {
        --underline;
    } else if (name == "a" && anchors > 0) {
        --anchors;
        add_link(href.get(), title.get());
    } else if (name == "br") {
        add("\r");
    } else if (name == "font" && fonts.size() > 1) {
        fonts.pop_back();
    } else if (name == "link" && links > 0) {
        --links;
        add_link(href.get(), "");
    } else if (element && name == elementname) {
        end_element();
    } else if (name == "th") {
        --bold;
    } else if (name == "table" && tables > 0 && --tables == 0) {
        end_table();
    }
}

std::string lower_case(const char* name) {
    // Only A to Z change, whatever the locale. expat itself compares start and end tags with their
    // case, so a B closed by b is still an error.
    std::string lower(name, strnlen(name, 511));
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return lower;
}

} // namespace

markup_error markup_parse(HypertextComponent& target, const std::string& text,
                          const markup_style& style, const markup_elementtable& elements) {
    Layout layout(target, style, elements);
    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser(XML_ParserCreate("UTF-8"),
                                                                         XML_ParserFree);
    if (!parser)
        return {1, "out of memory"};
    XML_SetUserData(parser.get(), &layout);
    XML_SetElementHandler(
        parser.get(),
        [](void* layout, const char* name, const char** attributes) {
            ((Layout*)layout)->start(lower_case(name), attributes);
        },
        [](void* layout, const char* name) { ((Layout*)layout)->end(lower_case(name)); });
    XML_SetCharacterDataHandler(parser.get(), [](void* layout, const char* text, int length) {
        ((Layout*)layout)->characters({text, (size_t)length});
    });
    // XML wants a single outermost element. Its end tag also makes end() add the plain text that
    // is left, and as no line end is put in front, expat counts the lines of the text itself.
    const std::string whole = "<foo>" + text + "</foo>";
    const bool good =
        whole.size() < INT32_MAX && XML_Parse(parser.get(), whole.c_str(), (int)whole.size(), 1);
    layout.end_table();
    if (good)
        return {};
    return {(int)XML_GetCurrentLineNumber(parser.get()),
            XML_ErrorString(XML_GetErrorCode(parser.get()))};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
