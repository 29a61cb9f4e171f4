/*
 * Builds and follows paths such as "obj-3::obj-7", whose elements are the ids of boxes, from the
 * outermost to the innermost. boxpath_start climbs from a patcher through the boxes around it,
 * while patcher_at and boxpath_ismissing go down again, using next_box to take one element after
 * another off their own copy of the path. The remaining functions tell what object a box has or
 * ask its patcher to show or hide a caption.
 */
#include "patcher/boxes/boxpath.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <string>

static _jbox* box_of(void* object) {
    void* box = nullptr;
    if (object)
        object_obex_lookup(object, "#B"_sym, &box);
    return (_jbox*)box;
}

namespace {
struct Around {
    _jbox* box;     // that holds a patcher; null for a document
    long index = 0; // among several patchers in it, from 1; or 0
};
} // namespace

static Around around(_jpatcher* x) {
    if (void* const owner = x->owner) {
        // An owner with "getindex" tells which of its patchers this is. Any other one is asked for
        // its own owner, whose box counts. If neither gives a box, the patcher's own is used.
        if (const method getindex = zgetfn(owner, "getindex"_sym)) {
            const long index = (long)getindex(owner, x);
            if (_jbox* const box = index > 0 ? box_of(owner) : nullptr)
                return {box, index};
        } else if (object_attr_get(owner, "owner"_sym)) {
            if (_jbox* const box = box_of(object_attr_getobj(owner, "owner"_sym)))
                return {box};
        }
    }
    return {jpatcher_get_box_loadsafe(x)};
}

static const char* id_of(const _jbox* box) {
    return box->id ? box->id->name : "";
}

std::string boxpath_start(_jpatcher* x) {
    std::string path;
    while (x) {
        const Around holder = around(x);
        // The climb goes from the inside out, so each element is put in front. It ends at a box
        // without an id, and the path then begins below that one.
        if (!holder.box || !*id_of(holder.box))
            break;
        std::string element = id_of(holder.box);
        if (holder.index)
            element += "." + std::to_string(holder.index);
        path = element + "::" + path;
        x = (_jpatcher*)holder.box->patcher;
    }
    return path;
}

symbol* jbox_get_boxpath(_jbox* box) {
    return box ? gensym((boxpath_start((_jpatcher*)box->patcher) + id_of(box)).c_str()) : ps_;
}

long jbox_containsvsttilde(_jbox* box) {
    return object_classname(jbox_getobject(box)) == "vst~"_sym;
}

long jbox_containszubtilde(_jbox* box) {
    symbol* const name = object_classname(jbox_getobject(box));
    return name == "zub~"_sym || name == "kdev~"_sym;
}

void jbox_show_caption(_jbox* box) {
    jpatcher_boxnotify(box->patcher, box, "showcaption"_sym);
}

void jbox_hide_caption(_jbox* box) {
    jpatcher_boxnotify(box->patcher, box, "hidecaption"_sym);
}

// Takes the first element from the path.
static _jbox* next_box(_jpatcher* x, std::string& path) {
    const size_t end = path.find("::");
    _jbox* const box = jpatcher_getboxfromid(x, gensym(path.substr(0, end).c_str()));
    // In "obj-3::obj-7" the separator is at 5, and erasing 7 characters leaves "obj-7". Without a
    // separator nothing is left, which ends the callers' loops.
    path.erase(0, end == path.npos ? end : end + 2);
    return box;
}

_jpatcher* patcher_at(_jpatcher* x, std::string path) {
    while (x && !path.empty()) {
        _jbox* const box = next_box(x, path);
        x = box ? jpatcher_subpatcherfrombox_withindex(box, 0) : nullptr;
    }
    return x;
}

bool boxpath_ismissing(_jpatcher* x, std::string path) {
    while (x && !path.empty()) {
        _jbox* const box = next_box(x, path);
        // Asked before going inside, so the answer is yes at the first such box, even if more
        // elements follow.
        if (box && box->bogus)
            return true;
        x = box ? jpatcher_subpatcherfrombox_withindex(box, 0) : nullptr;
    }
    return false;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
