/*
 * Answers what toolbar items ask about a patcher's sound, from its view and the engine's object
 * for it, either of which may be null.
 */
#include "view/toolbars/patcheraudio.h"

#include "kernel/object/symbol_literal.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"

#include <string>

void* toolbaritem_getmixerpatcherowner(const PatcherToolbarItemComponent& item) {
    void* const view = item.getActivePatcherview();
    return view ? patcherview_getmixerpatcherowner(view) : nullptr;
}

symbol* patcheraudio_gainname(void* owner) {
    const symbol* const name = owner ? object_attr_getsym(owner, "uniquename"_sym) : nullptr;
    // An object named "p1" gives "p1.OutputGain".
    return name ? gensym((std::string(name->name) + ".OutputGain").c_str()) : nullptr;
}

bool toolbaritem_islocalaudio(const PatcherToolbarItemComponent& item, void* owner) {
    return patcheraudio_islocal(item.getActivePatcherview(), owner);
}

bool patcheraudio_islocal(void* view, void* owner) {
    void* const top = view ? jpatcher_get_toppatcher(patcherview_get_patcher(view)) : nullptr;
    // Either is enough: the top patcher isolates its audio, or the engine's object is marked
    // exclusive. A null one counts as no.
    return (top && object_attr_getchar(top, "isolateaudio"_sym)) ||
           (owner && object_attr_getlong(owner, "exclusivepatcher"_sym));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
