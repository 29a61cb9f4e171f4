/*
 * Writes down which boxes came, went or changed in the open patchers since the last step. Each box
 * becomes one line of text, and the lines are compared by patcher title. A changed box therefore
 * shows twice, as its old line with "-" and as its new one.
 */
#include "tests/browser/support/windowstory.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/support/atoms.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"

#include <algorithm>

// Its place, and all that its record says but what every box has.
static std::string line_of(_jbox* box) {
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    // The place goes as well, since the line gives it in whole numbers: 10.7 is told as 10, and a
    // smaller move doesn't show.
    for (const char* const key :
         {"id", "patching_rect", "zubclass", "numinlets", "numoutlets", "outlettype", "linecount",
          "fontname", "parameter_enable", "patcher"})
        dictionary_deleteentry(d, gensym(key));
    const _rect& r = box->patching_rect;
    std::string line = object_classname(box)->name;
    for (const double each : {r.x, r.y, r.width, r.height})
        line += " " + std::to_string((long)each);
    line += (jbox_get_hidden(box) ? " hidden " : " ") + json(d);
    object_free(d);
    return line;
}

void WindowStory::tell(const std::string& step) {
    text += step + "\n";
    std::map<std::string, std::vector<std::vector<std::string>>>
        patchers; // which come in any order
    jpatcher_each([&](_jpatcher* each) {
        const symbol* const title = object_attr_getsym(each, "title"_sym);
        // Added even for a patcher without boxes, so that its title is known and it doesn't count
        // as closed.
        std::vector<std::string>& lines = patchers[title ? title->name : ""].emplace_back();
        for (_jbox* box = jpatcher_get_firstobject(each); box; box = jbox_get_nextobject(box))
            lines.push_back(line_of(box));
    });
    std::map<std::string, std::vector<std::string>> now;
    // Patchers with the same title are told as one. Sorting their lists first makes the result
    // independent of the order in which they came.
    for (auto& [title, all] : patchers) {
        std::sort(all.begin(), all.end());
        for (const std::vector<std::string>& lines : all)
            now[title].insert(now[title].end(), lines.begin(), lines.end());
    }
    const auto holds = [](const std::vector<std::string>& lines, const std::string& line) {
        return std::find(lines.begin(), lines.end(), line) != lines.end();
    };
    for (const auto& [title, lines] : before)
        if (!now.contains(title))
            text += "  " + title + " closes\n";
    for (const auto& [title, lines] : now) {
        // For a new title this makes an empty list, so all its boxes are told as new.
        const std::vector<std::string>& old = before[title];
        std::string changes;
        for (const std::string& each : old)
            changes += holds(lines, each) ? "" : "    - " + each + "\n";
        for (const std::string& each : lines)
            changes += holds(old, each) ? "" : "    " + each + "\n";
        if (!changes.empty())
            text += "  " + title + "\n" + changes;
    }
    before = std::move(now);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
