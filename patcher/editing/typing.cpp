// Edits that turn a box into another one: typing a text into it, replacing it, and prototypes.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/newobjects.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/eventcontext.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <optional>
#include <string>
#include <utility>

RegroupBoxes::RegroupBoxes(jpatchercontroller* x, long count, const atom* boxes)
    : controller(x), groups(boxgroups_around(x->patcher, count, boxes)) {
    std::vector<atom> all;
    for (const std::vector<atom>& group : groups)
        all.insert(all.end(), group.begin(), group.end());
    if (!all.empty())
        jpatchercontroller_jboxgroup_delete(x, (long)all.size(), all.data());
}

void RegroupBoxes::regroup() {
    for (const std::vector<atom>& group : groups)
        jpatchercontroller_jboxgroup_create(controller, (long)group.size(), group.data());
}

// Typing. When it begins, two commands note the box as it is: one by its record, in case the text
// makes another object, the other by its text and places.

static undoable_command* note(undoable_command*& kept, const char* name) {
    if (undoable_command* const before = std::exchange(kept, undoable_command_new(name)))
        object_free(before);
    return kept;
}

static bool save_text(jpatchercontroller* x, undoable_command* command, _linklist* list,
                      _jbox* box) {
    const auto* const text =
        box->textfield ? (const char*)object_method(box->textfield, "getptr"_sym) : nullptr;
    if (!text)
        return false;
    undoable_command_add_invocation(command, list, MERGE_BYLIST,
                                    Arguments()
                                        .add_moniker(x, box)
                                        .add(0L)
                                        .add_owned(string_new(text))
                                        .send_to(x, "entertext"_sym),
                                    nullptr, nullptr);
    return true;
}

static void save_rects(jpatchercontroller* x, undoable_command* command, _linklist* list,
                       _jbox* box) {
    atom a;
    atom_setobj(&a, box);
    for (symbol* name : {"patching_rect"_sym, "presentation_rect"_sym})
        jpatchercontroller_dosaveboxrects(x, command, list, name, 1, &a);
}

// The text first: a box may fit itself to it.
static void save_text_and_rects(jpatchercontroller* x, undoable_command* command, _linklist* list,
                                _jbox* box) {
    if (list == command->do_list)
        save_text(x, command, list, box);
    save_rects(x, command, list, box);
    if (list == command->undo_list)
        save_text(x, command, list, box);
}

static void note_typing(jpatchercontroller* x, _jbox* box) {
    atom a;
    atom_setobj(&a, box);
    if (undoable_command* const command = note(x->savedbox, "savebox"))
        save_boxes(x, command, command->undo_list, NEWOBJECTS_SELECT, 1, &a);
    if (undoable_command* const command = note(x->savedtext, "savetext"))
        save_text_and_rects(x, command, command->undo_list, box);
}

long jpatchercontroller_beginentertext(void* controller, void* box) {
    auto* const x = (jpatchercontroller*)controller;
    note_typing(x, (_jbox*)box);
    x->typedbox = jbox_get_id(box);
    KeptCorners::beginTyping(x->command ? nullptr : (_jbox*)box);
    return KERR_GENERIC;
}

// A script may enter a text while somebody types into another box: what was noted there stays.
namespace {
class OtherTyping {
public:
    explicit OtherTyping(jpatchercontroller* x)
        : x(x), savedbox(std::exchange(x->savedbox, nullptr)),
          savedtext(std::exchange(x->savedtext, nullptr)), typedbox(x->typedbox) {}
    ~OtherTyping() {
        for (undoable_command* const noted : {x->savedbox, x->savedtext})
            object_free(noted);
        x->savedbox = savedbox;
        x->savedtext = savedtext;
        x->typedbox = typedbox;
    }
    OtherTyping(const OtherTyping&) = delete;

private:
    jpatchercontroller* x;
    undoable_command *savedbox, *savedtext;
    symbol* typedbox;
};
} // namespace

static void record_typing(jpatchercontroller* x, _jbox* box, std::vector<atom> made) {
    undoable_command* const command = x->command;
    if (made.empty()) {
        save_text_and_rects(x, command, command->do_list, box);
        undoable_command_append_command_undo_invocations(command, x->savedtext);
        return;
    }
    const long count = (long)made.size();
    append_do(x, "removeobjects"_sym, Arguments().add_monikers(x, count, made.data()));
    save_boxes(x, command, command->do_list, NEWOBJECTS_SELECT, count, made.data());
    undoable_command_append_command_undo_invocations(command, x->savedbox);
    append_undo(x, "removeobjects"_sym, Arguments().add_monikers(x, count, made.data()));
}

// What the object holds may have changed since the typing began, as a subpatcher does that a script
// edits. The text and the places are those from before.
static void renew_note(jpatchercontroller* x, _jbox* box) {
    atom a;
    atom_setobj(&a, box);
    const linklistelem* e = x->savedbox && isnewex(box) ? x->savedbox->undo_list->head : nullptr;
    while (e && ((const invocation*)e->thing)->message != "newobjects"_sym)
        e = e->next;
    auto* const noted = e ? (invocation*)e->thing : nullptr;
    invocation* const now = noted ? Arguments()
                                        .add_copies(1, noted->atoms)
                                        .add_all(describe_records(x, 1, &a))
                                        .send_to(x, "newobjects"_sym)
                                  : nullptr;
    if (now && now->count == noted->count) {
        symbol* typed[] = {"text"_sym,      "patching_rect"_sym,          "presentation_rect"_sym,
                           "linecount"_sym, "presentation_linecount"_sym, nullptr};
        _dictionary* const record = dictionary_in(now->atoms + 1, "box"_sym);
        forget_entries(record, {"linecount"_sym, "presentation_linecount"_sym});
        dictionary_copyentries(dictionary_in(noted->atoms + 1, "box"_sym), record, typed);
        std::swap(noted->atoms, now->atoms);
    }
    object_free(now);
}

// A message may have set another text since: the other direction brings back the present one.
static void refresh_text(const jpatchercontroller* x, _jbox* box) {
    undoable_command* const running = undomanager_currentcommand(x->undo);
    if (!running || !box->textfield)
        return;
    const _linklist* const records =
        undomanager_insideundo(x->undo) ? running->do_list : running->undo_list;
    for (const linklistelem* e = records->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        if (each->message != "entertext"_sym || each->count < 3 ||
            object_from_atom(x, each->atoms) != box)
            continue;
        atom* const text = each->atoms + 2;
        if (text->type == ATYPE_OBJ) // after a crash it is a symbol
            object_free(text->value.as_obj);
        atom_setobj(text, string_new((const char*)object_method(box->textfield, "getptr"_sym)));
        return;
    }
}

static long entertext(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _jbox* box = count < 2 ? nullptr : jpatcher_boxfromatom(x->patcher, atoms);
    if (!box)
        return KERR_GENERIC;
    symbol* const id = box->id;
    const bool fixwidth = atom_getlong(atoms + 1) != 0;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, "typing"_sym);
    std::optional<OtherTyping> other;
    if (x->typedbox != id) { // nobody told that the typing began
        other.emplace(x);
        if (step)
            note_typing(x, box);
    } else if (step) {
        renew_note(x, box);
        x->corners->keepTyped();
    }
    x->typedbox = nullptr;
    const NewBoxes made(x);
    if (is_replaying(x))
        refresh_text(x, box);
    if (count > 2) {
        const std::string text = atomisstring(atoms + 2)
                                     ? string_getptr((_string*)atoms[2].value.as_obj)
                                     : atom_getsym(atoms + 2)->name;
        jbox_settext(box, text.c_str());
    }
    atom named;
    atom_setsym(&named, id);
    RegroupBoxes groups(x, 1, &named);
    if (const method enter = zgetfn(box, "enter"_sym))
        enter(box); // which may free it and make another
    box = jpatcher_getboxfromid(x->patcher, id);
    if (box && fixwidth)
        jpatchercontroller_dofixwidth(x, box, x->view);
    if (step && box)
        record_typing(x, box, made.get());
    groups.regroup();
    return KERR_NONE;
}

long jpatchercontroller_entertext(void* controller, void* box, long fixwidth, const char* text) {
    auto* const x = (jpatchercontroller*)controller;
    atom atoms[3];
    atom_setobj(atoms, box);
    atom_setlong(atoms + 1, fixwidth);
    _string* const string = text ? string_new(text) : nullptr;
    if (string)
        atom_setobj(atoms + 2, string);
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_ENTERTEXT, nullptr, box);
    const long result = entertext(x, "entertext"_sym, string ? 3 : 2, atoms);
    eventcontext_end();
    object_free(string);
    return result;
}

// Replacing.

static long replace(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    long bits = 0;
    if (count > 0 && atoms->type == ATYPE_LONG) {
        bits = atom_getlong(atoms++);
        --count;
    }
    if (count < 2 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    // By their ids, which the new boxes take over.
    std::vector<atom> all(atoms, atoms + 1);
    for (long i = 1; i < count; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(x->patcher, atoms + i))
            atom_setsym(&all.emplace_back(), box->id);
    const atom* const ids = all.data() + 1;
    const long idcount = (long)all.size() - 1;
    if (idcount < 1)
        return KERR_GENERIC;
    RegroupBoxes groups(x, idcount, ids);
    if (step) {
        append_do(x, "removeobjects"_sym, Arguments().add_monikers(x, idcount, ids));
        save_boxes(x, x->command, x->command->undo_list, bits, idcount, ids);
    }
    const NewBoxes made(x);
    jboxgroup_beginlognewgroups();
    const long result = jpatcher_replace(x->patcher, message, (long)all.size(), all.data());
    // More than there were, when the clipboard holds several.
    const std::vector<atom> boxes = made.get();
    const long count_made = (long)boxes.size();
    if (step && count_made) {
        save_boxes(x, x->command, x->command->do_list, bits, count_made, boxes.data());
        append_undo(x, "removeobjects"_sym, Arguments().add_monikers(x, count_made, boxes.data()));
    }
    jpatchercontroller_processnewgroups(x);
    jboxgroup_endlognewgroups();
    groups.regroup();
    made.process(bits | NEWOBJECTS_UNRECORDED);
    return result;
}

long jpatchercontroller_replaceboxes(void* controller, _dictionary* d, long count,
                                     const atom* boxes, long bits) {
    std::vector<atom> atoms(2);
    atom_setlong(&atoms[0], bits);
    atom_setobj(&atoms[1], d);
    atoms.insert(atoms.end(), boxes, boxes + count);
    return replace((jpatchercontroller*)controller, "replace"_sym, (long)atoms.size(),
                   atoms.data());
}
// Prototypes.

// The boxes of an old prototype, which is a text of messages.
static _dictionary* boxes_from_messages(symbol* classname, symbol* name) {
    binbuf* messages = nullptr;
    const long failed = prototype_getbinbuf(classname, name, &messages);
    auto* const scratch =
        failed ? nullptr : (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 0, nullptr);
    _dictionary* const d = scratch ? new_record() : nullptr;
    if (d) {
        jpatcher_pastefrombinbuf(scratch, messages, 1);
        atom first;
        atom_setobj(&first, jpatcher_getnthobject(scratch, 0));
        if (first.value.as_obj)
            jpatcher_appendboxestodictionary(scratch, d, 1, &first);
    }
    for (void* x : {(void*)messages, (void*)scratch})
        object_free(x);
    return d;
}

long jpatchercontroller_applyboxprototype(void* controller, void* box, symbol* name, long bits) {
    symbol* const classname = object_classname(jbox_get_object(box));
    _dictionary* d = nullptr;
    if (prototype_getdictionary(classname, name, &d) || !d)
        d = boxes_from_messages(classname, name);
    if (!d)
        return KERR_GENERIC;
    const char* label = "";
    g_upcalls.localize_lookupstring("transactions"_sym, "applyprototype"_sym, &label);
    const std::string text = std::string(label) + " (" + name->name + ")";
    atom a;
    atom_setobj(&a, box);
    begin_step(controller, "applyprototype"_sym, text.c_str());
    jpatchercontroller_replaceboxes(controller, d, 1, &a, bits);
    jpatchercontroller_endtransaction(controller);
    object_free(d);
    return KERR_GENERIC;
}

const editmessage typing_edits[] = {{"entertext", entertext}, {"replace", replace}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
