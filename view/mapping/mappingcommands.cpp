// What a view does while controllers and keys are mapped, and the commands for it.
#include "graphics/context.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping.h"
#include "parameters/parameters.h"
#include "patcher/functions.h"
#include "view/canvas/PatcherComponent.h"
#include "view/commands/viewcommands.h"
#include "view/mapping/ParameterMappingOverlay.h"
#include "view/patcherview.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/typedmess.h"

// --- Messages

static void mappingenabled(_patcherview* x, long on, symbol* type, const _jrgba* color) {
    // A null type ends the mapping. Without a colour the overlay is red.
    if (x->canvas)
        x->canvas->setMapping(on ? type : nullptr,
                              color ? juce_color_from_jrgba(*color) : juce::Colours::red);
}

static ParameterMappingOverlay* overlay_of(_patcherview* x) {
    // Null when there is no canvas or nothing is being mapped. The messages below then do nothing,
    // or answer null.
    return x->canvas ? x->canvas->getMappingOverlay() : nullptr;
}

static void* getlearningfocusbox(_patcherview* x) {
    const ParameterMappingOverlay* const overlay = overlay_of(x);
    return overlay ? overlay->getFocusBox() : nullptr;
}

static void setlearningfocusbox(_patcherview* x, _jbox* box) {
    if (ParameterMappingOverlay* const overlay = overlay_of(x))
        overlay->setFocusBox(box);
}

static void repaintlearningfocusbox(_patcherview* x) {
    if (ParameterMappingOverlay* const overlay = overlay_of(x))
        overlay->repaint();
}

void patcherview_addmappingmessages(zubclass* c) {
    const messagerow messages[] = {
        {"mappingenabled", (method)mappingenabled},
        {"getlearningfocusbox", (method)getlearningfocusbox},
        {"setlearningfocusbox", (method)setlearningfocusbox},
        {"repaintlearningfocusbox", (method)repaintlearningfocusbox},
    };
    class_addmessages(c, messages);
}

// --- Commands

// The patcher whose mappings are meant. For a page of the sidebar it is the one beside it; the
// window of mappings knows whose it shows.
static _jpatcher* document_of(_patcherview* x) {
    // Stays null if nobody answers the message below, and the view's own patcher is taken then.
    void* tab = nullptr;
    // A patcher that can be edited is its own document. Only for others is the owner asked, and
    // after it the tab in front.
    if (!jpatcher_get_noedit(x->patcher))
        return x->patcher;
    if (void* const mapped = x->owner ? object_method(x->owner, "getmappedpatcher"_sym) : nullptr)
        return (_jpatcher*)mapped;
    object_method(patcherview_getrootview(x), "currenttabpatcherview"_sym, &tab);
    return tab ? ((_patcherview*)tab)->patcher : x->patcher;
}

bool patcherview_endmapping(_patcherview* x) {
    // True only if something was being mapped and the call to end it returned 0, so the caller
    // learns whether there was anything to end.
    _jpatcher* const document = document_of(x);
    return parameter_map_ismapping(document, nullptr) &&
           !parameter_map_mappingenabled(document, nullptr, 0);
}

static symbol* source_of(const ViewCommand& command) {
    // Compares the text, not the pointers. Whatever isn't "mapkeys" counts as midi, so a third
    // kind of mapping needs a case here.
    return command.name == std::string_view("mapkeys") ? "key"_sym : "midi"_sym;
}

static bool learns(_patcherview* x, const ViewCommand& command) {
    symbol* type = nullptr;
    // Symbols with the same text are the same pointer, so comparing pointers is enough.
    return parameter_map_ismapping(document_of(x), &type) && type == source_of(command);
}

static void toggle_mapping(_patcherview* x, const ViewCommand& command, long) {
    // While midi is mapped, "mapmidi" finds that it learns and turns mapping off. "mapkeys" finds
    // that it doesn't, and turns mapping on with the type "key".
    parameter_map_mappingenabled(document_of(x), source_of(command), !learns(x, command));
}

static long is_document(_patcherview* x, const ViewCommand&) {
    return !jpatcher_get_noedit(document_of(x));
}

static long can_map(_patcherview* x, const ViewCommand& command) {
    // The state of the menu item is set even when the command turns out to be disabled.
    jmenu_command_setstate(gensym(command.name), learns(x, command));
    return is_document(x, command);
}

template <symbol_text message> static void tell_hub(_patcherview* x, const ViewCommand&, long) {
    // The message is a template argument, so each row gets a function of its own with the
    // signature that commands have. Without a hub nothing happens.
    if (void* const hub = parameter_get_hub_for_patcher(jpatcher_get_hubholder(document_of(x)), 1))
        object_method(hub, operator""_sym<message>());
}

static long has_banks(_patcherview* x, const ViewCommand& command) {
    // The second test is made only for a document.
    return is_document(x, command) && object_parameter_is_in_Rondo(document_of(x));
}

std::span<const ViewCommand> mapping_commands() {
    // Static, because the span that is returned points into it.
    static const ViewCommand rows[] = {
        {"mapmidi", toggle_mapping, can_map},
        {"mapkeys", toggle_mapping, can_map},
        {"showparameters", tell_hub<"show_window">, is_document},
        {"showparameterbanks", tell_hub<"showbankswindow">, has_banks},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
