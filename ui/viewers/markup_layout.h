// Turns the text of a markup box into runs with fonts, colours and links.
#pragma once

#include "ui/widgets/HypertextComponent.h"
#include "zub/geometry.h"

#include <map>
#include <string>

// What the patcher has defined a tag of its own to be.
struct markup_element {
    symbol* format; // of its link: the first "%s" stands for the text in it
    bool link, bold, underline, italic;
    _jrgba color; // all 0: none
};
using markup_elementtable = std::map<std::string, markup_element>;

struct markup_style {
    symbol* font;
    long fontsize;
    _jrgba textcolor, linkcolor;
    bool linkbold, linkunderline;
};

struct markup_error {
    int line = 0; // 0: there is none
    std::string message;
};

// "#00FF00", with or without its mark. Anything else is black.
_jrgba markup_hexcolor(const char* text);

// Adds the runs to the end. What stands before an error is added.
markup_error markup_parse(HypertextComponent& target, const std::string& text,
                          const markup_style& style, const markup_elementtable& elements);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
