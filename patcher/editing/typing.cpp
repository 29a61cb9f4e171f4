// Edits that turn a box into another one: typing a text into it, replacing it, and prototypes.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/defaults/prototypes.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/encapsulation.h"
#include "patcher/editing/newobjects.h"
#include "patcher/functions.h"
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

#include <memory>
#include <optional>
#include <string>
#include <utility>

// Takes apart the groups found around the given boxes and keeps their members, so that regroup()
// can build them again once the boxes have been exchanged. The groups are collected before the
// delete call goes out, because afterwards they could not be found any more.
RegroupBoxes::RegroupBoxes(jpatchercontroller* x, long count, const atom* boxes)
    : controller(x), groups(boxgroups_around(x->patcher, count, boxes)) {
    std::vector<atom> all;
    for (const BoxGroup& group : groups)
        all.insert(all.end(), group.boxes.begin(), group.boxes.end());
    if (!all.empty())
        jpatchercontroller_jboxgroup_delete(x, (long)all.size(), all.data());
}

// Members are compared as symbols, so this works only while the groups list their boxes by id.
// Call it between the constructor and regroup(), or the group is made with an id that no longer
// leads to the box.
void RegroupBoxes::rename(const symbol* id, symbol* now) {
    for (BoxGroup& group : groups)
        for (atom& each : group.boxes)
            if (atom_getsym(&each) == id)
                atom_setsym(&each, now);
}

void RegroupBoxes::regroup() {
    for (const BoxGroup& group : groups) {
        // The place goes first and the members follow: a group at place 2 with the boxes a and b
        // is sent as 2 a b.
        std::vector<atom> atoms(1);
        atom_setlong(atoms.data(), group.place);
        atoms.insert(atoms.end(), group.boxes.begin(), group.boxes.end());
        jpatchercontroller_jboxgroup_create(controller, (long)atoms.size(), atoms.data());
    }
}

// Typing. The box grows with each letter, long before there is a step: undo goes by what was noted
// when it began.

namespace {
constexpr int layouts = 2;

// In `places`, index 0 is the patching rectangle and index 1 the presentation one, in the order of
// layout_name().
struct Look {
    std::string text;
    std::string entered; // with placeholders for the patcher's arguments, as files have it
    _rect places[layouts];
};
} // namespace

// Lives in the controller's `typed` from jpatchercontroller_beginentertext() until end_typing()
// takes it or forget_typing() drops it. It holds the id and not a pointer, as the box may be gone
// by the time the note is used.
struct TypedBox {
    symbol* id;                // of the box
    Owned<_dictionary> record; // of its text and lines, in case the text makes another object
    Look before;
    // Empty until type_text() has set a text; note_others() and typed_box() do nothing useful
    // before that.
    std::optional<Look> typed; // as the last letter left it
};

static symbol* layout_name(int i) {
    return i ? "presentation_rect"_sym : "patching_rect"_sym;
}

// A box without a text field, or a field that returns no pointer, counts as having an empty text.
static std::string text_of(const _jbox* box) {
    const auto* const text =
        box->textfield ? (const char*)object_method(box->textfield, "getptr"_sym) : nullptr;
    return text ? text : "";
}

static std::string entered_into(_jbox* box) {
    const char* const frozen = jbox_frozentext(box);
    return frozen ? frozen : text_of(box);
}

// A box outside the presentation gets an empty rectangle there. Its width of 0 later tells
// record_text() that there is no place to bring back.
static Look look_of(_jbox* box) {
    return {text_of(box),
            entered_into(box),
            {box->patching_rect, box->presentation ? box->presentation_rect : _rect{}}};
}

// Others may move the box meanwhile, or set its text: undo leaves that as it is.
static void note_others(TypedBox& typing, _jbox* box) {
    if (!typing.typed)
        return;
    const Look now = look_of(box);
    // The text differs from what the last letter left, so it came from elsewhere and becomes the
    // one that undo returns to.
    if (now.text != typing.typed->text)
        typing.before.entered = now.text;
    // Each side is compared on its own. If the box began at x 10 with width 50, typing made it 80
    // wide and somebody then moved it to x 30, only x is taken over: undo goes to x 30 and width
    // 50.
    for (int i = 0; i < layouts; ++i) {
        const _rect &old = typing.typed->places[i], &place = now.places[i];
        _rect& noted = typing.before.places[i];
        for (double _rect::*const side : {&_rect::x, &_rect::y, &_rect::width, &_rect::height})
            if (place.*side != old.*side)
                noted.*side = place.*side;
    }
}

// The entries are deleted first, so that one missing in `from` does not survive in `to` with an
// old value.
static void copy_text(_dictionary* from, _dictionary* to) {
    symbol* entries[] = {"text"_sym, "linecount"_sym, "presentation_linecount"_sym, nullptr};
    for (symbol** each = entries; *each; ++each)
        dictionary_deleteentry(to, *each);
    dictionary_copyentries(from, to, entries);
}

static Owned<_dictionary> describe_text(const jpatchercontroller* x, _jbox* box) {
    atom a;
    atom_setobj(&a, box);
    const Arguments all = describe_records(x, 1, &a);
    Owned<_dictionary> record(new_record());
    if (record && all.count())
        copy_text(dictionary_in(all.data(), "box"_sym), record.get());
    return record;
}

// Replaces the note of any earlier typing, so a controller holds one at most. The look and the
// record are taken now, before the first letter changes the text or the size.
long jpatchercontroller_beginentertext(void* controller, void* box) {
    auto* const x = (jpatchercontroller*)controller;
    delete std::exchange(
        x->typed,
        new TypedBox{jbox_get_id(box), describe_text(x, (_jbox*)box), look_of((_jbox*)box), {}});
    KeptCorners::beginTyping(x->command ? nullptr : (_jbox*)box);
    return KERR_GENERIC;
}

void forget_typing(jpatchercontroller* x) {
    delete std::exchange(x->typed, nullptr);
}

void type_text(jpatchercontroller* x, _jbox* box, const char* text) {
    // Looked up afresh at each use, because setting the text may end the typing and delete the
    // note.
    const auto typing = [=] { return x->typed && x->typed->id == box->id ? x->typed : nullptr; };
    // This has to come before the text is set. Afterwards, changes made by others could not be
    // told from those of the new letter.
    if (typing())
        note_others(*typing(), box);
    // Setting the text may free the box, so it is touched again only if the watch says it is still
    // there.
    const ObjectWatch there(box);
    object_method(box, "settext"_sym, text);
    if (!there || !typing())
        return;
    typing()->typed = look_of(box);
    editorlog_typed(x, box);
}

// Gives the box only if at least one text was set through type_text(), the id still leads to a box
// and its text field has an editing view.
_jbox* typed_box(const jpatchercontroller* x) {
    _jbox* const box =
        x->typed && x->typed->typed ? jpatcher_getboxfromid(x->patcher, x->typed->id) : nullptr;
    return box && box->textfield && object_attr_getobj(box->textfield, "editview"_sym) ? box
                                                                                       : nullptr;
}

// Compares texts and does not count letters: a letter that was typed and deleted again leaves this
// false.
bool is_typed(const jpatchercontroller* x) {
    return typed_box(x) && x->typed->typed->text != x->typed->before.text;
}

// The pointer belongs to the note. It is good only until the next letter is typed or the typing
// ends, so copy the text to keep it.
const char* text_typed(_jbox* box) {
    const auto* const x = (const jpatchercontroller*)jpatcher_get_controller(box->patcher);
    return x && box->text && typed_box(x) == box ? x->typed->typed->text.c_str() : nullptr;
}

bool holds_object(_jbox* box) {
    return isnewex(box) && box->text && box->text->count;
}

static void record_text(jpatchercontroller* x, _jbox* box, const Look& before) {
    // The atoms follow what entertext() reads: the box, the flag for fixing the width, the text.
    // The flag is 0, so that a replay leaves the width to the recorded rectangles.
    const auto enter = [&](const std::string& text) {
        return Arguments().add_moniker(x, box).add(0L).add_owned(string_new(text.c_str()));
    };
    // The text first: a box may fit itself to it.
    append_do(x, "entertext"_sym, enter(entered_into(box)));
    atom a;
    atom_setobj(&a, box);
    for (int i = 0; i < layouts; ++i) {
        symbol* const name = layout_name(i);
        jpatchercontroller_dosaveboxrects(x, x->command, x->command->do_list, name, 1, &a);
        // A width of 0 means that the box had no place in this layout when it was noted.
        if (before.places[i].width > 0)
            append_undo(x, "setboxrect"_sym, describe_place(name, box, before.places[i]));
    }
    append_undo(x, "entertext"_sym, enter(before.entered));
}

// The text has made another object. `old`: the step that brings back the one before.
static void record_object(jpatchercontroller* x, const std::vector<atom>& made,
                          const undoable_command* old) {
    undoable_command* const command = x->command;
    const long count = (long)made.size();
    // The new box has taken over the id of the old one, so redo must first remove what stands
    // under that id and then make the recorded boxes.
    append_do(x, "removeobjects"_sym, Arguments().add_monikers(x, count, made.data()));
    save_boxes(x, command, command->do_list, NEWOBJECTS_SELECT, count, made.data());
    undoable_command_append_command_undo_invocations(command, old);
    append_undo(x, "removeobjects"_sym, Arguments().add_monikers(x, count, made.data()));
}

// As it is now, but for what the typing has changed.
static Owned<undoable_command> describe_old(jpatchercontroller* x, _jbox* box,
                                            const TypedBox* typing, const std::string& text) {
    // This command serves only as a container for the undo messages. It goes on no stack, and
    // record_object() copies from it if the text did make another object.
    Owned<undoable_command> old(undoable_command_new(""));
    atom a;
    atom_setobj(&a, box);
    const bool stays = !isnewex(box) || jnewobj_stays((_jnewobj*)box, text);
    if (!old || !save_boxes(x, old.get(), old->undo_list, NEWOBJECTS_SELECT, 1, &a, stays) ||
        !typing)
        return old;
    const linklistelem* e = old->undo_list->head;
    // The loop has no test for the end of the list: it counts on save_boxes() having recorded a
    // newobjects message when it succeeds. The dictionary is the second atom of that message.
    while (((const invocation*)e->thing)->message != "newobjects"_sym)
        e = e->next;
    _dictionary* const record = dictionary_in(((const invocation*)e->thing)->atoms + 1, "box"_sym);
    if (typing->record)
        copy_text(typing->record.get(), record);
    // Only rectangles that the record already has are set back, so a box outside the presentation
    // does not gain one here.
    for (int i = 0; i < layouts; ++i)
        if (dictionary_hasentry(record, layout_name(i)))
            dictionary_appendtrect(record, layout_name(i), &typing->before.places[i]);
    return old;
}

// A message may have set another text since: the other direction brings back the present one.
static void refresh_text(const jpatchercontroller* x, _jbox* box) {
    const undoable_command* const running = undomanager_currentcommand(x->undo);
    if (!box->textfield)
        return;
    // While undo runs, the redo list is corrected, and the other way round: the text about to be
    // replaced is the one the opposite direction has to restore. The caller makes sure that a
    // command is running.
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
        // The message owns the new string and frees it with its other atoms, which is why the old
        // one had to be freed above.
        atom_setobj(text, string_new(entered_into(box).c_str()));
        return;
    }
}

// What was noted of the box; null when nobody told that the typing began. A script may enter a text
// while somebody types into another box: what was noted there stays.
static std::unique_ptr<TypedBox> end_typing(jpatchercontroller* x, _jbox* box) {
    if (!x->typed || x->typed->id != box->id)
        return nullptr;
    // The note leaves the controller before it is completed, so the caller alone owns it from here
    // on.
    std::unique_ptr<TypedBox> typing(std::exchange(x->typed, nullptr));
    note_others(*typing, box);
    return typing;
}

static long entertext(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _jbox* box = count < 2 ? nullptr : jpatcher_boxfromatom(x->patcher, atoms);
    if (!box)
        return KERR_GENERIC;
    // Kept because the box may be freed below; from then on the id is the only way back to it.
    symbol* const id = box->id;
    const bool fixwidth = atom_getlong(atoms + 1) != 0;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, "typing"_sym);
    const std::unique_ptr<TypedBox> typing = end_typing(x, box);
    if (typing && step)
        x->corners->keepTyped();
    const Look before = typing ? typing->before : look_of(box);
    // Without a third atom the text that the box shows is entered. Otherwise it comes as a string
    // object or as a symbol.
    const std::string text = count < 3 ? text_of(box)
                             : atomisstring(atoms + 2)
                                 ? string_getptr((_string*)atoms[2].value.as_obj)
                                 : atom_getsym(atoms + 2)->name;
    // Must be described before the text is set, as entering it may destroy the old object.
    const Owned<undoable_command> old(step ? describe_old(x, box, typing.get(), text) : nullptr);
    const NewBoxes made(x);
    // A command is current only while undo or redo runs. The recorded message is then brought up
    // to date before the present text is lost.
    if (undomanager_currentcommand(x->undo)) {
        refresh_text(x, box);
        follow_place(x, box);
    }
    if (count > 2)
        jbox_settext(box, text.c_str());
    atom named;
    atom_setsym(&named, id);
    RegroupBoxes groups(x, 1, &named);
    if (const method enter = zgetfn(box, "enter"_sym))
        enter(box); // which may free it and make another
    box = jpatcher_getboxfromid(x->patcher, id);
    if (box && fixwidth)
        jpatchercontroller_dofixwidth(x, box, x->view);
    // If no boxes were made, the same box is still there and its text and places are enough.
    // Otherwise the whole object is recorded. If the id leads to no box any more, neither is done.
    if (const std::vector<atom> boxes = made.get(); step && box && boxes.empty())
        record_text(x, box, before);
    else if (step && box && old)
        record_object(x, boxes, old.get());
    groups.regroup();
    return KERR_NONE;
}

long jpatchercontroller_entertext(void* controller, void* box, long fixwidth, const char* text) {
    auto* const x = (jpatchercontroller*)controller;
    atom atoms[3];
    atom_setobj(atoms, box);
    atom_setlong(atoms + 1, fixwidth);
    // A null text shortens the message to two atoms, which makes entertext() take the text shown
    // in the box. The string is freed here after the call.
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

// Cords outside go by the ids of inlets and outlets. Undo in the patcher around may draw one that
// led to another port, which was here before the old box.
static void give_portid(_jpatcher* x, symbol* id, const symbol* before, RegroupBoxes& groups) {
    _jbox* const box = jpatcher_getboxfromid(x, id);
    const symbol* const name = box ? object_classname(box) : before;
    if (name == before || (name != "inlet"_sym && name != "outlet"_sym))
        return;
    symbol* const own = jpatcher_newobjid(x);
    if (!patcher_changeboxid(x, box, own))
        groups.rename(id, own);
}

static long replace(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    long bits = 0;
    // The leading number is optional. After it come the dictionary with the new boxes and then the
    // boxes to be replaced.
    if (count > 0 && atoms->type == ATYPE_LONG) {
        bits = atom_getlong(atoms++);
        --count;
    }
    if (count < 2 || !atomisdictionary(atoms) || !first_box((_dictionary*)atoms->value.as_obj))
        return KERR_GENERIC;
    if (has_to_stay(x, message, count - 1, atoms + 1))
        return KERR_GENERIC;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, message);
    // By their ids, which the new boxes take over.
    std::vector<atom> all(atoms, atoms + 1);
    std::vector<std::pair<symbol*, symbol*>> classes; // of each
    for (long i = 1; i < count; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(x->patcher, atoms + i)) {
            atom_setsym(&all.emplace_back(), box->id);
            classes.emplace_back(box->id, object_classname(box));
        }
    const atom* const ids = all.data() + 1;
    const long idcount = (long)all.size() - 1;
    if (idcount < 1)
        return KERR_GENERIC;
    RegroupBoxes groups(x, idcount, ids);
    if (step) {
        record_newstyles(x, (_dictionary*)atoms->value.as_obj);
        append_do(x, "removeobjects"_sym, Arguments().add_monikers(x, idcount, ids));
        // The old boxes have to be saved before jpatcher_replace() runs, since they are gone
        // afterwards.
        save_boxes(x, x->command, x->command->undo_list, bits, idcount, ids);
    }
    const NewBoxes made(x);
    jboxgroup_beginlognewgroups();
    const long result = jpatcher_replace(x->patcher, message, (long)all.size(), all.data());
    // Comes before the new boxes are saved, so that the record has their final ids.
    if (step)
        for (const auto& [id, before] : classes)
            give_portid(x->patcher, id, before, groups);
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

// Lays the atoms out as replace() reads them: the bits, the dictionary, then the boxes.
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
        jpatcher_appendappversiontodictionary(d);
    }
    for (void* x : {(void*)messages, (void*)scratch})
        object_free(x);
    return d;
}

long jpatchercontroller_applyboxprototype(void* controller, void* box, symbol* name, long bits) {
    symbol* const classname = object_classname(jbox_get_object(box));
    _dictionary* d = nullptr;
    // Falls back to the old kind of prototype when there is no dictionary.
    if (prototype_getdictionary(classname, name, &d) || !d)
        d = boxes_from_messages(classname, name);
    if (!d)
        return KERR_GENERIC;
    const char* label = "";
    g_upcalls.localize_lookupstring("transactions"_sym, "applyprototype"_sym, &label);
    const std::string text = std::string(label) + " (" + name->name + ")";
    atom a;
    atom_setobj(&a, box);
    // The outer step gives the transaction its name; the one that replace() begins lies within it.
    // A label "Apply" and a prototype named big give "Apply (big)".
    begin_step(controller, "applyprototype"_sym, text.c_str());
    jpatchercontroller_replaceboxes(controller, d, 1, &a, bits);
    jpatchercontroller_endtransaction(controller);
    object_free(d);
    return KERR_GENERIC;
}

// Recorded steps reach the functions above by these names, so they must match the symbols used in
// recording. The empty entry ends the table.
const editmessage typing_edits[] = {{"entertext", entertext}, {"replace", replace}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
