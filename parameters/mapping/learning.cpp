// Learning: while it is on, the next event of its type is mapped to the box that has the learning
// focus in a view of the patcher.
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "objects/midi/sysmidi.h"
#include "parameters/mapping/sources.h"
#include "parameters/mapping/undoableedits.h"
#include "parameters/parameters.h"
#include "patcher/views/eachview.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/obex.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

// Calls tell(view) for every view of the patcher and of those inside it. It may free the patcher.
template <class Tell> static void tell_views(_jpatcher* patcher, Tell tell) {
    // The callback is cast to a plain function and can't capture anything, so tell travels as its
    // argument.
    jpatcher_traverse(
        patcher,
        (method) + [](_jpatcher* each, Tell* call) -> long {
            each_view(each, *call);
            // Zero lets the traversal go on to the next patcher.
            return 0;
        },
        &tell, nullptr);
}

// Asks the patcher and those inside it in turn and returns null if none has a box with the focus.
static void* focused_box(_jpatcher* patcher) {
    void* box = nullptr;
    jpatcher_traverse(
        patcher,
        (method) + [](_jpatcher* each, void** found) -> long {
            // One view is enough, because setting the focus tells all views of a patcher.
            void* const view = first_view(each);
            *found = view ? object_method(view, "getlearningfocusbox"_sym) : nullptr;
            // Stops at the first box found; otherwise the next patcher would overwrite it with
            // null.
            return *found != nullptr;
        },
        &box, nullptr);
    return box;
}

void parameter_map_repaintfocus(_parameter_map* x) {
    if (x->learning)
        tell_views(x->patcher,
                   [](void* view) { object_method(view, "repaintlearningfocusbox"_sym); });
}

// --- The switch

static void tell_enabled(void* view, symbol* type) { // null: no more
    // Type is null when learning ends, so there may be no source and the color falls back to
    // opaque red. It is a copy on the stack, valid only during the call.
    const _parameter_map_source* const source = parameter_map_global_getsource(type);
    _jrgba color = source ? source->color : _jrgba{1, 0, 0, 1};
    object_method(view, "mappingenabled"_sym, (long)(type != nullptr), type, &color);
}

// Switching off needs no valid type, switching on does. Calling it with another type while
// learning is on just replaces the type. Fails without changing anything if there is no table.
long parameter_map_enablemapping(_parameter_map* x, symbol* type, long on) {
    if (!x || (on && !parameter_map_global_verify_srctype(type)))
        return KERR_GENERIC;
    // Or what one does here would also be mapped to the last box chosen in another patcher.
    while (_parameter_map* const other = on ? parameter_map_otherlearner(x) : nullptr)
        parameter_map_enablemapping(other, nullptr, 0);
    // The table is changed before anyone is told, so whoever asks it in return gets the new state.
    symbol* const learned = on ? type : nullptr;
    x->learntype = learned;
    x->learning = on != 0;
    parameter_map_listen(x);
    // With the ports closed there would be no MIDI event to learn.
    if (on && type == "midi"_sym)
        sysmidi_openports(nullptr);
    // Taken before others are told, as telling the views may free the patcher; x is not used after
    // the notification.
    _jpatcher* const patcher = x->patcher;
    if (on)
        object_notify(x, "updatefilter"_sym, type);
    tell_views(patcher, [=](void* view) { tell_enabled(view, learned); });
    return KERR_NONE;
}

long parameter_map_mappingenabled(void* patcher, symbol* type, long on) {
    main_thread_only();
    return parameter_map_enablemapping(parameter_map_frompatcher(patcher, 1), type, on);
}

// Without a table the answer is 0 and *type is left as it was. With one, *type becomes the empty
// symbol, not null, while nothing is learned.
long parameter_map_ismapping(void* patcher, symbol** type) {
    main_thread_only();
    const _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (!x)
        return 0;
    symbol* const learned = x->learntype;
    if (type)
        *type = learned ? learned : ps_;
    return x->learning;
}

// Gives a single view what enablemapping told all the views that were there when learning was
// switched on.
void parameter_map_showlearning(void* patcher, void* view) {
    main_thread_only();
    const _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (x && x->learning)
        tell_enabled(view, x->learntype);
}

// Each view takes it that shows the box, and the others have none any more.
void parameter_map_setlearningfocus(void* patcher, void* box) {
    main_thread_only();
    const _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (x && x->learning)
        tell_views(x->patcher,
                   [=](void* view) { object_method(view, "setlearningfocusbox"_sym, box); });
}

// If the parameter has no box, the focus stays where it is.
void parameter_map_setlearning_forparameter(void* patcher, symbol* name) {
    main_thread_only();
    const _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (void* const box = x ? parameter_api_box_fromparamname(x->patcher, name) : nullptr)
        parameter_map_setlearningfocus(patcher, box);
}

// --- Events

// As it came, for the main thread: views know the focus, and edits happen there.
static void hear_again(_parameter_map* x, symbol* name, long, atom* a) {
    // Undoes the packing in hear_on_main: 6555395 gives type 3, then 7, then 100. The copy of the
    // message lives on this stack until parameter_map_event returns.
    const long bytes = atom_getlong(a + 5);
    const _midi_eventnotification midi = {(uint8_t)bytes,         (uint8_t)(bytes >> 8),
                                          (uint8_t)(bytes >> 16), atom_getlong(a + 6),
                                          atom_getsym(a + 7),     (int16_t)atom_getlong(a + 8)};
    symbol* const type = atom_getsym(a);
    _parameter_map_sourceevent event = {type,
                                        name,
                                        atom_getlong(a + 4) ? &midi : nullptr,
                                        atom_getlong(a + 1),
                                        atom_getfloat(a + 2),
                                        parameter_map_global_getsource(type),
                                        (uint32_t)atom_getlong(a + 3),
                                        0,
                                        (symbol*)atom_getlong(a + 9)};
    parameter_map_event(x, &event);
}

// The event and its MIDI message are only borrowed from the caller, so their contents go into
// atoms rather than pointers to them. The order of the atoms must match hear_again.
static void hear_on_main(_parameter_map* x, const _parameter_map_sourceevent& event) {
    atom a[10];
    atom_setsym(a, event.srctype);
    atom_setlong(a + 1, event.raw);
    atom_setfloat(a + 2, event.value);
    atom_setlong(a + 3, event.flags);
    // Needed because an empty message has type 0, which is also the type of a note off.
    atom_setlong(a + 4, event.midi != nullptr);
    const _midi_eventnotification midi = event.midi ? *event.midi : _midi_eventnotification{};
    // Three bytes share one number: 3 | 7 << 8 | 100 << 16 is 6555395.
    atom_setlong(a + 5, midi.type | midi.data1 << 8 | midi.data2 << 16);
    atom_setlong(a + 6, midi.channel);
    atom_setsym(a + 7, midi.port);
    atom_setlong(a + 8, midi.abbrev);
    atom_setlong(a + 9, (intptr_t)event.anyport); // or null, which is no symbol
    defer_low(x, (method)hear_again, event.srcname, 10, a);
}

static symbol* make_parameter(_parameter_map* x, void* box) {
    constexpr long follows_style = -1; // not concerned
    atom object, on;
    // The attribute belongs to the object in the box, not to the box.
    atom_setobj(&object, jbox_get_object(box));
    atom_setlong(&on, 1);
    {
        // Lives only while the attribute is set and is gone before the name is asked for.
        const BecomingMapped becoming(box);
        jpatchercontroller_setattr(jpatcher_get_controller(x->patcher), 1, &object,
                                   "parameter_enable"_sym, follows_style, 1, &on);
    }
    return parameter_api_getparamname(x, box);
}

// The box is no parameter yet: it becomes one in the same step of undo.
static bool learn_first(_parameter_map* x, _parameter_map_sourceevent* event, void* box) {
    void* const controller = jpatcher_get_controller(x->patcher);
    jpatchercontroller_mapping_begin(controller, "mapping_create_wrapper"_sym);
    // If the box got no name, nothing is learned. If it did, learning runs a second time and can't
    // come back here, since that needs a box without a name.
    const bool learned = make_parameter(x, box) && parameter_map_learn(x, event);
    // Closes the step in either case, or later edits would fall into it.
    jpatchercontroller_wrapper_end(controller, 0);
    return learned;
}

// Returns true if the event is used up by learning, and false if it should still act on what is
// mapped. Bit 1 of the result is set only when a mapping was made or deleted here.
bool parameter_map_learn(_parameter_map* x, _parameter_map_sourceevent* event) {
    symbol* const type = x->learntype;
    // Index 5 of the special keys in keysource.cpp, as -2 - 5 is -7. Without modifiers this key
    // deletes the mapping, whatever type is being learned.
    constexpr long backspace = -7;
    const bool removes =
        event->srctype == "key"_sym && event->srcname == parameter_map_keysourcename(backspace, 0);
    if (!type || (!removes && event->srctype != type))
        return false;
    // The answer has to be given before it is known whether anything will be learned.
    if (!systhread_ismainthread()) {
        hear_on_main(x, *event);
        return true;
    }
    // Letting go of a key or note must neither map nor delete a second time.
    const bool released = event->flags & MAP_PRESS && event->value == 0;
    void* const box = focused_box(x->patcher);
    symbol* name = box ? parameter_api_getparamname(x, box) : nullptr;
    if (box && !name && !removes && !released && parameter_api_objectismappable(x, box, 1))
        return learn_first(x, event, box);
    if (!name)
        return false;
    // Looked up by type as well, so a parameter's mapping from another type of source is left
    // alone.
    const _parameter_mapinfo* const known = parameter_map_lookup_dst(x, type, name);
    if (removes) {
        if (known && !released && !parameter_map_dodeletemap_forsource(x, type, name))
            event->result |= 1;
        // Also true if there was nothing to delete, and for the release.
        return true;
    }
    const _parameter_map_source* const source = event->source;
    if (released || (known && (source && source->isequal
                                   ? source->isequal(source->source, known->srcname, event->srcname)
                                   : known->srcname == event->srcname)))
        return false; // so that one hears at once what the source does
    // A known mapping keeps its other settings and only changes its source; a new one starts from
    // zeros.
    _parameter_mapinfo learned = known ? *known : _parameter_mapinfo{};
    learned.srctype = type;
    learned.srcname = event->srcname;
    learned.dstname = name;
    learned.flags = event->flags;
    (known ? parameter_map_docreate : parameter_map_create)(x, &learned);
    event->result |= 1;
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
