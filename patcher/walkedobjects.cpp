/*
 * Remembers objects along with the ids of their patcher and box, and hands each one out later only
 * if it is still found under those ids. It must be built before the first change, while the
 * objects can still be asked.
 */
#include "patcher/walkedobjects.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/linklist.h"

static symbol* id_of(const void* patcher) {
    return patcher ? jpatcher_patcherid((const _jpatcher*)patcher) : nullptr;
}

WalkedObjects::WalkedObjects(const std::vector<void*>& objects) {
    places.reserve(objects.size());
    // Each object adds exactly one place, null included, so an index here is that of the given
    // vector.
    for (void* const x : objects)
        if (const _jbox* const box = x ? jpatcher_getjboxfromobj(nullptr, x) : nullptr)
            places.push_back({x, id_of(box->patcher), box->id});
        else if (x && object_classname_compare(x, "jpatchline"_sym))
            places.push_back({x, id_of(((_jpatchline*)x)->patcher), nullptr});
        else
            places.push_back({x, nullptr, nullptr});
}

void* WalkedObjects::get(size_t index) const {
    const auto& [object, patcherid, boxid] = places[index];
    // Nothing was freed since, or the object lies in no patcher and can't be checked.
    if (g_patcher_forgotten == forgotten || !patcherid)
        return object;
    _jpatcher* const patcher = jpatcher_frompatcherid(patcherid);
    _jbox* const box = jpatcher_getboxfromid(patcher, boxid);
    // The pointer is only compared, as it may be dead.
    const bool there = boxid ? box && (object == box || object == jbox_get_object(box))
                             : patcher && linklist_objptr2index(patcher->lines, object) >= 0;
    return there ? object : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
