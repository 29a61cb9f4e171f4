/*
 * Turns the attributes of open windows into text and keeps those in which the wanted window
 * differs from an untitled one. values_of_window goes through the windows, values_in gathers a map
 * for each from the window, its view and its patcher, and value_of writes a single value. The maps
 * share their form of key, such as "window title", which makes them comparable.
 */
#include "tests/painted/values.h"

#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <map>

using Values = std::map<std::string, std::string>;

static std::string value_of(void* x, symbol* name) {
    long count = 0, size = 0;
    atom* atoms = nullptr;
    char* text = nullptr;
    object_attr_getvalueof(x, name, &count, &atoms);
    std::string all;
    // Objects are reduced to whether there is one, since their addresses would differ even between
    // windows with equal settings.
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_OBJ)
            all += atom_getobj(atoms + i) ? "(something)" : "nothing";
        else if (!atom_gettext(1, atoms + i, &size, &text, 0) && text) {
            all += (i ? " " : "") + std::string(text);
            // Sets text back to null, so that the next turn does not meet a freed pointer.
            sysmem_freeptr(std::exchange(text, nullptr));
        }
    sysmem_freeptr(atoms);
    return all;
}

static Values values_in(void* window) {
    void* const view = object_method(window, gensym("getassoc"));
    const bool shows = view && object_classname(view) == gensym("patcherview");
    // The patcher is asked for only when the view is a patcherview. A null entry adds no values.
    const std::pair<const char*, void*> parts[] = {
        {"window ", window},
        {"view ", view},
        {"patcher ", shows ? (void*)patcherview_get_patcher(view) : nullptr},
    };
    Values all;
    for (const auto& [part, x] : parts) {
        long count = 0;
        symbol** names = nullptr;
        if (x)
            object_attr_getnames(x, &count, &names);
        for (long i = 0; i < count; ++i)
            if (const std::string name = names[i]->name; // the display decides these
                name != "active" && name != "next" && name != "prev")
                all[part + name] = value_of(x, names[i]);
        sysmem_freeptr(names);
    }
    return all;
}

juce::StringArray values_of_window(const juce::String& title) {
    Values plain, values;
    for (long i = 0; i < jwind_getcount(); ++i)
        if (void* const window = jwind_getat(i)) {
            const Values all = values_in(window);
            const auto name = all.find("window title");
            if (name == all.end())
                continue;
            if (juce::String::fromUTF8(name->second.c_str()).contains(title))
                values = all;
            else if (name->second.find("Untitled") != std::string::npos)
                plain = all;
        }
    juce::StringArray lines;
    // With no untitled window open, plain is empty and every value is listed. An attribute that
    // only the untitled window has is left out.
    for (const auto& [name, value] : values)
        if (const auto usual = plain.find(name); usual == plain.end() || usual->second != value)
            lines.add(juce::String::fromUTF8((name + " " + value).c_str()));
    return lines;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
