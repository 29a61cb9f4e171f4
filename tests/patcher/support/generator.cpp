/*
 * Makes random patcher records from a seed, mixing loaded classes with names that are likely to be
 * missing, odd numbers, awkward texts and unknown keys. The constructor gathers the loaded classes
 * in a fixed order, so a seed repeats its choices while the same classes are loaded. patcher()
 * fills its list through box(), and object_box() may call patcher() again one level deeper. Cords
 * come second: add_cords() needs a saved form of the same patcher, because that is where boxes
 * state their ports.
 */
#include "tests/patcher/support/generator.h"

#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/jbox.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <iterator>

// Those that only stand in for others, that files name "newobj", and that tests may have made.
static bool is_internal(const std::string& name) {
    // Any name with "test" in it is left out, wherever it stands in the name.
    if (name.find("test") != name.npos || name == "textbox" || name == "tinted")
        return true;
#ifdef __SANITIZE_THREAD__
    if (name == "loadmess") // a loop through it nests more calls than the sanitizer bears
        return true;
#endif
    for (const char* each : {"jbogus", "juibogus", "newobj", "newex", "jpatcher", "p", "patcher"})
        if (name == each)
            return true;
    return false;
}

PatcherGenerator::PatcherGenerator(uint32_t seed) : random(seed) {
    long count = 0;
    symbol** all = nullptr;
    class_namespace_getclassnames(common_sym(box), &count, &all);
    for (long i = 0; i < count; ++i) {
        // Gives null for a class that isn't loaded. Such names are skipped and not loaded for
        // this.
        zubclass* const c = class_getifloaded(common_sym(box), all[i]);
        if (c && !is_internal(all[i]->name))
            (class_is_ui(c) ? boxclasses : objectclasses).push_back(all[i]->name);
    }
    sysmem_freeptr(all);
    // The table's order changes from run to run.
    std::sort(boxclasses.begin(), boxclasses.end());
    std::sort(objectclasses.begin(), objectclasses.end());
}

// Numbers at the edges: 5e-324 is the smallest double above zero, -0.0 has a sign to lose, and
// 2147483648 is one more than 32 bits with a sign can hold.
json_value PatcherGenerator::number() {
    static const double odd[] = {0.1, -0.5,  1.0 / 3, 1e-7,          123456.789, 5e-324,
                                 1.0, 1e300, -1e-300, 4294967296.25, 1e15,       -0.0};
    static const int64_t whole[] = {0, 1, -1, 2147483648, INT64_MAX, INT64_MIN, 1000003, 64};
    return once_in(2) ? json_value(any_of(odd)) : json_value(any_of(whole));
}

// Up to four pieces, many of which mean something in JSON, in messages or in box texts, so they
// have to be escaped properly to come back unchanged.
std::string PatcherGenerator::text() {
    static const char* const parts[] = {
        "verse", " ",  "\"",     "\\",         "$1", "#1",    "#0",   ",", ";", "\n",
        "\t",    "é",  "\u65e5", "\U0001d160", "5",  "2.50",  "</b>", "{", "]", "@x",
        "%s",    "\r", "'",      "::",         "  ", "obj-1", "1e5",  "/", "-"};
    std::string all;
    for (unsigned count = random() % 5; count; --count)
        all += any_of(parts);
    return all;
}

// Each word brings a space before it, so the result can be put straight after a class name: "p"
// and two words give "p 5 foo".
std::string PatcherGenerator::words() {
    static const char* const parts[] = {
        "verse", "5",    "-3",    "2.50", "$1",      "\"a b\"",     "#1",
        "foo",   "1.",   "0.1",   "\\,",  "\\;",     "x[1]",        "é",
        "1e5",   "\\$1", "a\\ b", "0x1F", "@none 1", "12345678901", "0.333333333333333"};
    std::string all;
    for (unsigned count = random() % 4; count; --count)
        all += std::string(" ") + any_of(parts);
    return all;
}

json_value PatcherGenerator::value(int depth) {
    // Lists and records are cases 4 to 6, which can't come up once depth is above 2. That ends the
    // recursion.
    switch (random() % (depth > 2 ? 4 : 7)) {
    case 0:
    case 1:
        return number();
    case 2:
    case 3:
        return text();
    case 4:
    case 5: {
        json_value list = json_value::array();
        for (unsigned count = random() % 4; count; --count)
            list.push_back(value(depth + 1));
        return list;
    }
    default: {
        json_value record = json_value::object();
        // Two of the keys may be the same, so the record can be smaller than the count.
        for (unsigned count = random() % 4; count; --count)
            record["k" + std::to_string(random() % 9)] = value(depth + 1);
        return record;
    }
    }
}

void PatcherGenerator::add_unknown(json_value& record) {
    for (unsigned count = random() % 3; count; --count)
        record["later" + std::to_string(random() % 9)] = value(0);
}

// Whether boxes of the class have the switch on.
static bool is_usual(const std::string& name, const char* key) {
    zubclass* const c = class_getifloaded(common_sym(box), gensym(name.c_str()));
    long count = 0;
    atom* atoms = nullptr;
    if (c)
        class_attr_attr_getvalueof(c, gensym(key), gensym("default"), &count, &atoms);
    // A class that isn't loaded, or a key without a default, counts as off.
    const bool on = count > 0 && atom_getlong(atoms);
    sysmem_freeptr(atoms);
    return on;
}

void PatcherGenerator::add_looks(json_value& box) {
    const auto part = [&] { return (int)(random() % 100) / 100.0; };
    // The value is worked out before the draw, also when it is then dropped. The counter for
    // "varname" therefore goes up each time, which leaves gaps but never gives a name twice.
    const auto maybe = [&](const char* key, json_value value) {
        if (once_in(6))
            box[key] = std::move(value);
    };
    // Writes the opposite of the class's default, 0 for a switch that is usually on.
    for (const char* key : {"hidden", "background", "ignoreclick"})
        maybe(key, is_usual(box["zubclass"], key) ? 0 : 1); // saving leaves out what is usual
    maybe("fontsize", 17.0);
    maybe("fontface", 1);
    maybe("fontname", "Courier New");
    maybe("bgcolor", {part(), part(), part(), 0.5});
    maybe("textcolor", {part(), part(), part(), 1.0});
    if (box["zubclass"] != "rslider") // where it is another name of "fgcolor"
        maybe("color", {part(), part(), part(), 0.25});
    maybe("hint", "h" + text());
    maybe("annotation", "a" + text());
    maybe("varname", "name" + std::to_string(++names));
    maybe("style", "dark" + std::to_string(random() % 3));
    if (once_in(6)) {
        box["presentation"] = 1;
        box["presentation_rect"] = {(int)(random() % 900) / 2.0, 7.25, 80.0, 33.0};
    }
}

void PatcherGenerator::add_ports(json_value& box) {
    static const char* const types[] = {"", "bang", "int", "float", "signal", "list"};
    const int outlets = (int)(random() % 4);
    box["numinlets"] = (int)(random() % 4);
    box["numoutlets"] = outlets;
    // Without outlets there is no "outlettype". cord() therefore checks the count before it looks
    // at a type.
    if (!outlets)
        return;
    json_value& all = box["outlettype"] = json_value::array();
    for (int i = 0; i < outlets; ++i)
        all.push_back(any_of(types));
}

json_value PatcherGenerator::missing_box() {
    json_value box;
    // cord() compares with these same two names, so a change here has to be made there too.
    box["zubclass"] = once_in(2) ? "warpslider" : "later~";
    add_ports(box);
    if (once_in(2))
        box["text"] = text() + "x";
    for (const char* key : {"valueof", "depth", "frozen_box_attributes", "minimum"})
        if (once_in(4))
            box[key] = key[0] == 'f' ? json_value({"depth", "minimum"}) : value(0);
    return box;
}

json_value PatcherGenerator::object_box(int depth) {
    json_value box;
    box["zubclass"] = "newobj";
    // Patchers nest up to depth 3, where this branch closes.
    if (depth < 3 && once_in(3)) {
        box["text"] = "p" + words();
        box["patcher"] = patcher(depth + 1);
        return box;
    }
    if (once_in(4)) {
        box["text"] = (once_in(2) ? "nosuchthing" : "later~") + words();
        add_ports(box);
        if (once_in(2))
            box["saved_object_attributes"] = {{"depth", value(1)}, {"later1", value(1)}};
    } else {
        box["text"] = any_of(objectclasses) + words();
    }
    return box;
}

json_value PatcherGenerator::known_box() {
    const std::string name = any_of(boxclasses);
    json_value box{{"zubclass", name}};
    // Several rows can suit one class, and each is drawn separately: a "number" may get a value
    // and both limits, or none of them.
    const struct {
        const char* classname;
        const char* key;
        json_value value;
    } settings[] = {
        {"toggle", "value", 1},
        {"number", "value", 7},
        {"flonum", "value", 0.25},
        {"slider", "value", 64},
        {"number", "minimum", -5},
        {"number", "maximum", 1000},
        {"flonum", "minimum", -0.5},
        {"slider", "size", 1000},
        {"slider", "min", 10},
        {"inlet", "comment", "c" + text()},
        {"outlet", "comment", "c" + text()},
        {"comment", "text", "c" + text()},
        {"message", "text", "set" + words()},
    };
    for (const auto& each : settings)
        if (name == each.classname && once_in(2))
            box[each.key] = each.value;
    if (once_in(6))
        box["instance_attributes"] = {{"own" + std::to_string(random() % 3), number()}};
    return box;
}

json_value PatcherGenerator::box(int depth) {
    json_value box;
    // One box in five is of a missing class, two are objects with text, and two are loaded classes
    // with a look of their own.
    switch (random() % 5) {
    case 0:
        box = missing_box();
        break;
    case 1:
    case 2:
        box = object_box(depth);
        break;
    default:
        box = known_box();
    }
    add_looks(box);
    add_unknown(box);
    return box;
}

// `boxes` say which ports they have. An outlet with a type fits some inlets only, but all of a
// class that is missing.
json_value PatcherGenerator::cord(const json_value& boxes) {
    // Needs at least one box. Both ends may be the same one.
    const json_value &from = any_of(boxes)["box"], &to = any_of(boxes)["box"];
    const int outlets = from.value("numoutlets", 0), inlets = to.value("numinlets", 0);
    if (!outlets || !inlets || !from.contains("id") || !to.contains("id")) // of some tools
        return nullptr;
    const int outlet = (int)(random() % outlets);
    const std::string name = to["zubclass"];
    // An outlet with the type "" may go anywhere. One with a type is connected only to the missing
    // classes, and otherwise this attempt yields null.
    if (from["outlettype"][outlet] != "" && name != "warpslider" && name != "later~")
        return nullptr;
    json_value cord{{"source", {from["id"], outlet}},
                    {"destination", {to["id"], (int)(random() % inlets)}}};
    if (once_in(4))
        cord["hidden"] = 1;
    if (once_in(4))
        cord["midpoints"] = {700.5, 20.0, 730.25, 40.0};
    add_unknown(cord);
    return json_value{{"patchline", cord}};
}

json_value PatcherGenerator::patcher(int depth) {
    json_value patcher{{"fileversion", 1}, {"classnamespace", "box"}};
    patcher["appversion"] = {{"major", 8}, {"minor", 0}, {"modernui", 1}};
    patcher["rect"] = {100.0, 120.0, 640.0, 480.5};
    const struct {
        const char* key;
        json_value value;
    } settings[] = {
        {"title", "t" + text()},
        {"description", "d" + text()},
        {"tags", "verse"},
        {"bglocked", 1},
        {"openinpresentation", 1},
        {"gridsize", {15.0, 10.0}},
        {"parameters", {{"obj-1", {"gain", "gain", 0}}}},
        {"styles", {{{"name", "dark1"}, {"default", {{"fontsize", {9.0}}}}}}},
        {"snippetinfo", {{"tags", "a b"}, {"description", "d" + text()}, {"name", "verse"}}},
    };
    for (const auto& each : settings)
        if (once_in(4))
            patcher[each.key] = each.value;
    json_value& boxes = patcher["boxes"] = json_value::array();
    // Up to eleven boxes at the top and three further in, which keeps nested patchers small.
    for (unsigned i = 0, count = random() % (depth ? 4 : 12); i < count; ++i) {
        json_value made = box(depth);
        // Counted from 1 in every patcher, so "obj-1" and "obj-2" in the group below exist
        // whenever there are two boxes.
        made["id"] = "obj-" + std::to_string(i + 1);
        made["patching_rect"] = {(int)(random() % 900) / 2.0, (int)(random() % 700) / 4.0, 90.0,
                                 22.0};
        boxes.push_back({{"box", made}});
    }
    if (boxes.size() > 1 && once_in(4))
        patcher["boxgroups"] = json_value::array({{{"boxes", {"obj-1", "obj-2"}}}});
    patcher["lines"] = json_value::array();
    add_unknown(patcher);
    return patcher;
}

// Walks both records side by side by index, so `saved` must have the same boxes in the same order,
// inner patchers included. Cords are added to `patcher`, while ports and ids are read from
// `saved`.
void PatcherGenerator::add_cords(json_value& patcher, const json_value& saved) {
    json_value &boxes = patcher["boxes"], &lines = patcher["lines"];
    for (size_t i = 0; i < boxes.size(); ++i)
        if (json_value& box = boxes[i]["box"]; box.contains("patcher"))
            add_cords(box["patcher"], saved["boxes"][i]["box"]["patcher"]);
    // Up to seven attempts. Those that give null or repeat a cord add nothing, so there may be
    // fewer cords.
    for (unsigned count = boxes.empty() ? 0 : random() % 8; count; --count) {
        const json_value made = cord(saved["boxes"]);
        if (made.is_null())
            continue;
        // Two cords are the same if both ends match, even if one is hidden or has other midpoints.
        const bool known = std::any_of(lines.begin(), lines.end(), [&](const json_value& line) {
            return line["patchline"]["source"] == made["patchline"]["source"] &&
                   line["patchline"]["destination"] == made["patchline"]["destination"];
        });
        if (!known)
            lines.push_back(made);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
