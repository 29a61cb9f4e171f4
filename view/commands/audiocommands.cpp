// The sound of the window's patcher, which the audio engine's object for it switches.
#include "kernel/object/symbol_literal.h"
#include "view/commands/viewcommands.h"
#include "view/patcherview.h"
#include "view/toolbars/patcheraudio.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/menu.h"
#include "zub/translation.h"

static void switch_power(_patcherview* x, symbol* name, long count, atom* atoms, atom* result) {
    if (void* const mixer = patcherview_getmixerpatcherowner(x)) {
        atom on;
        // Without an argument the state is flipped: a started mixer gets 0. With one, its value is
        // passed on.
        atom_setlong(&on, count ? atom_getlong(atoms) : !object_attr_getlong(mixer, "started"_sym));
        object_handlecommand(mixer, name, 1, &on, result);
    }
    // Set last, so 1 replaces what the mixer answered, and it is also the result when there is no
    // mixer.
    if (result)
        atom_setlong(result, 1);
}

static void mute(_patcherview* x, symbol* name, long count, atom* atoms, atom* result) {
    // Unlike the power command, this passes the arguments on as they came, even none.
    if (void* const mixer = patcherview_getmixerpatcherowner(x))
        object_handlecommand(mixer, name, count, atoms, result);
    if (result)
        atom_setlong(result, 1);
}

template <symbol_text state> static long has_sound(_patcherview* x, symbol* name) {
    // Asking whether the command is enabled also sets its tick. Without a mixer it is neither
    // ticked nor enabled.
    void* const mixer = patcherview_getmixerpatcherowner(x);
    jmenu_command_setstate(name, mixer && object_attr_getlong(mixer, operator""_sym<state>()));
    return mixer != nullptr;
}

// It may have no tick while others sound.
static long can_switchpower(_patcherview* x, symbol* name) {
    // The text is set at each asking, because the same menu item serves windows with local audio
    // and windows without.
    if (symbol* const label = jcommand_getlabel(name))
        jmenu_command_settext(name, patcheraudio_islocal(x, patcherview_getmixerpatcherowner(x))
                                        ? gensym_tr("Audio On in This Patcher")
                                        : label);
    return has_sound<"started">(x, name);
}

void patcherview_addaudiocommands(zubclass* c) {
    class_addcommand(c, (method)switch_power, (method)can_switchpower, nullptr, "audiopower");
    class_addcommand(c, (method)mute, (method)has_sound<"muted">, nullptr, "audiomute");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
