// Edits of where boxes are and how large: by hand, and by fitting them to their text.

#include "kernel/containers/linklist.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/rects.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

// What is recorded: "setboxrect" name, bits, box, x, y, width, height.
enum { RECT_NAME, RECT_BITS, RECT_BOX, RECT_X, RECT_Y, RECT_WIDTH, RECT_HEIGHT, RECT_ATOMS };

// Three atoms are enough to read the name, the bits and the box. The four numbers behind them are
// not promised, so whoever reads those checks the count as well.
static bool is_rect(const invocation* x) {
    return x->message == "setboxrect"_sym && x->count > RECT_BOX;
}

// Two records are about the same thing when rect name and box agree. Bits and numbers don't count,
// so a later place of a box can stand for an earlier one.
static long match_rect(const invocation* a, const invocation* b) {
    return is_rect(a) && is_rect(b) &&
           a->atoms[RECT_NAME].value.as_sym == b->atoms[RECT_NAME].value.as_sym &&
           jpatcher_compareboxatoms(nullptr, a->atoms + RECT_BOX, b->atoms + RECT_BOX);
}

// Symbols lie more than a byte apart.
static const void* key_of(const symbol* name, const symbol* id) {
    // The address of the id is the key for the patching rect, and the address plus one for the
    // presentation rect, so a box has two keys in one table. The key is for comparing only and
    // must not be read through. Other names would share the first key, which is why recorded_rect
    // compares the name again.
    return (const char*)id + (name == "presentation_rect"_sym);
}

static symbol* id_of(const atom& box) {
    return box.type == ATYPE_SYM ? box.value.as_sym : nullptr;
}

// Null for other messages and for a box that is named by anything but a symbol, since the key is
// made from the id's address.
static const void* rect_key(const invocation* x) {
    if (!is_rect(x))
        return nullptr;
    symbol* const id = id_of(x->atoms[RECT_BOX]);
    return id ? key_of(x->atoms[RECT_NAME].value.as_sym, id) : nullptr;
}

// Names the box by its id: a moniker for each of thousands would take longer than to move them.
static Arguments rect_arguments(symbol* name, long bits, const _jbox* box, const _rect& rect) {
    // The order has to be that of the enum above: readers pick the atoms by RECT_NAME to
    // RECT_HEIGHT.
    return Arguments()
        .add(name)
        .add(bits)
        .add(box->id)
        .add(rect.x)
        .add(rect.y)
        .add(rect.width)
        .add(rect.height);
}

Arguments describe_place(symbol* name, const _jbox* box, const _rect& rect) {
    return rect_arguments(name, SETBOXRECT_RECORD, box, rect);
}

// Looks the record up by key and then checks message and name, as the key alone says too little.
// Null without a table, so callers can pass one that a step hasn't got yet.
static invocation* recorded_rect(const mergetable* records, symbol* name, const _jbox* box) {
    if (!records)
        return nullptr;
    const auto found = records->find(key_of(name, box->id));
    return found != records->end() && found->second->message == "setboxrect"_sym &&
                   found->second->atoms[RECT_NAME].value.as_sym == name
               ? found->second
               : nullptr;
}

// A box that is not in the presentation has no place there.
static bool has_place(const _jbox* box, const symbol* name) {
    return box->presentation || name != "presentation_rect"_sym;
}

// Box and rect are of use only when this returns true. On false the box may be null, or set with a
// rect that was never filled in.
bool place_from_atom(const jpatchercontroller* x, const atom* a, symbol* name, _jbox*& box,
                     _rect& rect) {
    box = jpatcher_boxfromatom(x->patcher, a);
    return box && has_place(box, name) && !jbox_get_rect_for_sym(box, name, &rect);
}

long jpatchercontroller_dosaveboxrects(jpatchercontroller* x, undoable_command* command,
                                       _linklist* list, symbol* name, long count,
                                       const atom* boxes) {
    if (!command)
        return KERR_GENERIC;
    for (long i = 0; i < count; ++i) {
        _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i);
        _rect rect;
        // In the undo list the oldest place wins: a box that has a record there is passed over, as
        // undo has to lead back to where the box was before the whole step. A box at x 10 that is
        // saved again at x 30 keeps the 10. Boxes that aren't found are left out without an error.
        if (!box || !has_place(box, name) ||
            (list == command->undo_list && recorded_rect(command->undo_merge, name, box)) ||
            jbox_get_rect_for_sym(box, name, &rect))
            continue;
        undoable_command_add_invocation(
            command, list, MERGE_BYLIST,
            rect_arguments(name, SETBOXRECT_RECORD, box, rect).send_to(x, "setboxrect"_sym),
            match_rect, rect_key);
    }
    return KERR_NONE;
}

static long save_old_rects(jpatchercontroller* x, symbol* name, long count, const atom* boxes) {
    // Without an open transaction the list is null, too, and the call below answers KERR_GENERIC
    // before it touches either.
    undoable_command* const command = x->command;
    return jpatchercontroller_dosaveboxrects(x, command, command ? command->undo_list : nullptr,
                                             name, count, boxes);
}

// One box.

static void forget_textinfo(_jbox* box) {
    void* info = nullptr;
    if (!object_obex_lookup(box, "boxtextinfo"_sym, &info) && info) {
        // Taken off the box before the memory is freed, so that the box never refers to freed
        // memory.
        object_obex_chuck(box, "boxtextinfo"_sym);
        sysmem_freeptr(info);
    }
}

// Boxes that are dragged come with every move of the mouse. All but the first time only the numbers
// of a record change.
static void record_new_rect(jpatchercontroller* x, symbol* name, long bits, _jbox* box) {
    if (!x->command || !has_place(box, name))
        return;
    _rect rect{};
    // Read back from the box after the change, not taken from what was asked for: if the box
    // settled on another size, redo has to lead to that one.
    jbox_getrect(box, name, &rect);
    invocation* const known = recorded_rect(x->command->do_merge, name, box);
    if (!known)
        return record_do(x, "setboxrect"_sym, rect_arguments(name, bits, box, rect));
    // Bits are only added. Once a move in this step came with SETBOXRECT_RECORD, the bit stays,
    // and is_underway goes on answering true even if a later move comes without it.
    known->atoms[RECT_BITS].value.as_long |= bits;
    // Only the values are written, not the types, so this counts on rect_arguments having made
    // float atoms. Three moves to x 10, 20 and 30 leave one record with 30.
    const double values[] = {rect.x, rect.y, rect.width, rect.height};
    for (int i = 0; i < 4; ++i)
        known->atoms[RECT_X + i].value.as_float = values[i];
}

// Whether this transaction moved the box before, so that its old place is recorded.
static bool is_underway(const jpatchercontroller* x, symbol* name, const _jbox* box) {
    // A record in the do list is not enough, it must carry SETBOXRECT_RECORD: a move without that
    // bit has saved no old place. Without an open transaction the answer is false.
    const invocation* const known =
        x->command ? recorded_rect(x->command->do_merge, name, box) : nullptr;
    return known && known->atoms[RECT_BITS].value.as_long & SETBOXRECT_RECORD;
}

static long scale(jpatchercontroller* x, symbol* name, _jbox* box, const _rect& rect) {
    atom a;
    atom_setobj(&a, box);
    const KeptPlaces places(x, 1, &a); // the font resizes the box in its other layout, too
    // The font size is saved before the change and once more after it, with 0 and then 1. The
    // places kept above are compared only when this returns, so they see the box with its new
    // font.
    jpatchercontroller_saveattr(x, 0, 1, &a, "fontsize"_sym);
    const long result = jbox_setrect_scalefontsize(box, name, &rect);
    jpatchercontroller_saveattr(x, 1, 1, &a, "fontsize"_sym);
    return result;
}

long jpatchercontroller_setboxrect(void* controller, long bits, const atom* a, symbol* name,
                                   const _rect* rect) {
    auto* const x = (jpatchercontroller*)controller;
    _jbox* const box = jpatcher_boxfromatom(x->patcher, a);
    // A box that can't be found is no error: the message is passed over, and the others of a
    // "setboxrects" still get their places.
    if (!box)
        return KERR_NONE;
    if (box->state & jboxstate_textdeferred)
        forget_textinfo(box);
    // Undo and redo only put the box where the record says. Nothing is recorded here, or replaying
    // a step would add to the history that it is taken from.
    if (is_replaying(x)) {
        select_touched(x, box);
        // It was in the presentation when this was recorded. Where undo leads further back, or redo
        // further on, it may not be.
        if (!has_place(box, name)) {
            // Redo leaves a box alone that isn't in the presentation, while undo puts it back in
            // first, as the rect would have no meaning otherwise.
            if (!undomanager_insideundo(x->undo))
                return KERR_NONE;
            object_attr_setlong(box, "presentation"_sym, 1);
        }
        jbox_putrect(box, name, *rect);
        return object_notify(box, "attr_modified"_sym, object_attr_get(box, name));
    }
    // Stays open until the function returns, so that the old place, the change and the new place
    // all fall into one step.
    std::optional<Transaction> step;
    // Old places are saved once in a step. In a drag within an open transaction the first move
    // finds no record and saves the old place; the moves after it only overwrite the new one. This
    // has to come before the rect is set below.
    if (bits & SETBOXRECT_RECORD && !is_underway(x, name, box)) {
        step.emplace(x, jpatchercontroller_begintransaction_localized, "setboxrect"_sym);
        save_old_rects(x, name, 1, a);
    }
    const long result = bits & SETBOXRECT_SCALEFONT ? scale(x, name, box, *rect)
                                                    : jbox_set_rect_for_sym(box, name, rect);
    record_new_rect(x, name, bits, box);
    return result;
}

static long setboxrect(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    // All seven atoms are needed here, as the four numbers are read without further checks.
    if (count < RECT_ATOMS)
        return KERR_GENERIC;
    const atom* const values = atoms + RECT_X;
    const _rect rect{atom_getfloat(values), atom_getfloat(values + 1), atom_getfloat(values + 2),
                     atom_getfloat(values + 3)};
    return jpatchercontroller_setboxrect(x, atom_getlong(atoms + RECT_BITS), atoms + RECT_BOX,
                                         atom_getsym(atoms + RECT_NAME), &rect);
}

// Steps that move thousands of boxes stay for as long as their patcher: records that follow each
// other become "setboxrects" name, bits, and an id with four numbers for each box. Of a box that
// moves on while a key is held, only the last place matters, for undo and for redo.
static constexpr long most_together = 1000;
// Seven less two, so five: the id and its four numbers. Loops over both kinds of records start at
// RECT_BOX and go on by this.
static constexpr long atoms_each = RECT_ATOMS - RECT_BOX;

// Records that were combined before can be combined again. A single one needs exactly its seven
// atoms and a box named by id, since last_places reads in strides of five and finds boxes by
// symbol.
static bool may_combine(const invocation* x) {
    return x->message == "setboxrects"_sym ||
           (is_rect(x) && x->count == RECT_ATOMS && id_of(x->atoms[RECT_BOX]));
}

// Asks may_combine for the second record only, since combine_run has asked it for the first. Name
// and bits must agree because a combined record has them once, for all its boxes.
static bool belong_together(const invocation* a, const invocation* b) {
    return may_combine(b) && a->atoms[RECT_NAME].value.as_sym == b->atoms[RECT_NAME].value.as_sym &&
           a->atoms[RECT_BITS].value.as_long == b->atoms[RECT_BITS].value.as_long;
}

// Keeps boxes in the order in which they first come and overwrites the numbers of one that comes
// again. From A at 1, B at 2, A at 3 it makes A at 3, B at 2, with A's id at index 0 and B's at 5.
// The map holds indices and not pointers, because the vector moves while it grows.
static std::vector<atom> last_places(const std::vector<linklistelem*>& records) {
    std::vector<atom> all;
    std::unordered_map<const symbol*, size_t> known;
    for (const linklistelem* const e : records) {
        const auto* const record = (const invocation*)e->thing;
        for (long i = RECT_BOX; i + atoms_each <= record->count; i += atoms_each) {
            const atom* const each = record->atoms + i;
            const auto [place, isnew] = known.try_emplace(id_of(*each), all.size());
            if (isnew) {
                atom_setsym(&all.emplace_back(), id_of(*each));
                all.insert(all.end(), each + 1, each + atoms_each);
            } else {
                // One past the id, which stays; only the four numbers are replaced.
                std::copy(each + 1, each + atoms_each, all.begin() + (long)place->second + 1);
            }
        }
    }
    return all;
}

// Returns what comes behind. Corners of cords that are put back in between stay there: these don't
// go by the places of boxes.
static linklistelem* combine_run(jpatchercontroller* x, _linklist* list, linklistelem* first) {
    // What is returned is never part of the run, so it stays valid when records of the run are
    // deleted, and it is at least one further than the first, so that combine comes to an end.
    const auto* const sample = (const invocation*)first->thing;
    linklistelem* end = first->next;
    if (!may_combine(sample))
        return end;
    std::vector<linklistelem*> run{first};
    // Records of "setcorners" are stepped over and stay in the list; anything else that doesn't
    // belong ends the run, since moving a place across it could change what the step does.
    for (; end; end = end->next) {
        const auto* const next = (const invocation*)end->thing;
        if (belong_together(sample, next))
            run.push_back(end);
        else if (next->message != "setcorners"_sym)
            break;
    }
    if (run.size() < 2)
        return end;

    const std::vector<atom> all = last_places(run);
    // A copy, because the sample is the first record of the run and loses its atoms in the swap
    // below.
    const std::vector<atom> head(sample->atoms, sample->atoms + RECT_BOX);
    std::vector<std::unique_ptr<invocation, decltype(&object_free)>> made;
    // In atoms: 1000 boxes of five make 5000. The last places of 2300 boxes are 11500 atoms and go
    // into three records, of 1000, 1000 and 300 boxes.
    constexpr size_t part = most_together * atoms_each;
    for (size_t at = 0; at < all.size(); at += part) {
        std::vector<atom> atoms = head;
        atoms.insert(atoms.end(), all.begin() + (long)at,
                     all.begin() + (long)std::min(all.size(), at + part));
        made.emplace_back(invocation_new(x, "setboxrects"_sym, long(atoms.size()), atoms.data()),
                          object_free);
        // The list hasn't been touched up to here, so giving up halfway leaves it whole, and what
        // was made is freed with the vector.
        if (!made.back())
            return end; // as they are, they do the same
    }
    for (size_t i = 0; i < run.size(); ++i) {
        // Holds as long as no record of the run has more than most_together places: k records then
        // have at most 1000 times k and need no more than k new ones. What is left over is
        // deleted, as its places are in the records before it.
        if (i >= made.size()) { // there are no more than there were
            linklist_deleteptr(list, run[i]);
            continue;
        }
        // The records keep their places in the list and only trade contents. The old atoms go to
        // the new objects and are freed with them on return. Count and atoms must go together.
        auto* const record = (invocation*)run[i]->thing;
        std::swap(record->message, made[i]->message);
        std::swap(record->count, made[i]->count);
        std::swap(record->atoms, made[i]->atoms);
    }
    return end;
}

static void combine(jpatchercontroller* x, _linklist* list) {
    for (linklistelem* e = list->head; e;)
        e = combine_run(x, list, e);
}

void combine_rects(jpatchercontroller* x, undoable_command* command) {
    combine(x, command->do_list);
    combine(x, command->undo_list);
}

static long setboxrects(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    const bool alone = !x->patcher->bulkupdate; // cords follow once, not with each of their ends
    if (alone)
        jpatcher_beginbulkupdate(x->patcher);
    // Name and bits at the front are for all boxes. An incomplete group at the end is ignored.
    for (long i = RECT_BOX; i + atoms_each <= count; i += atoms_each) {
        const atom* const values = atoms + i + 1;
        const _rect rect{atom_getfloat(values), atom_getfloat(values + 1),
                         atom_getfloat(values + 2), atom_getfloat(values + 3)};
        jpatchercontroller_setboxrect(x, atom_getlong(atoms + RECT_BITS), atoms + i,
                                      atom_getsym(atoms + RECT_NAME), &rect);
    }
    if (alone)
        jpatcher_finishbulkupdate(x->patcher);
    return KERR_NONE;
}

long jpatchercontroller_saveboxrect(void* controller, long count, const atom* atoms) {
    void* view = nullptr;
    if (count < 1)
        return KERR_GENERIC;
    // The first atom tells which rect is meant, and the boxes come behind it; hence one less and
    // one further on below.
    symbol* const name = jbox_whichviewrect(nullptr, count, atoms, &view);
    return save_old_rects((jpatchercontroller*)controller, name, count - 1, atoms + 1);
}

long jpatchercontroller_saveboxrects(void* controller, symbol* name, long count,
                                     const atom* boxes) {
    auto* const x = (jpatchercontroller*)controller;
    // save_old_rects needs an open command, so the transaction has to live until it has returned.
    const Transaction step(x, jpatchercontroller_begintransaction_localized, "saveboxrects"_sym);
    return save_old_rects(x, name, count, boxes);
}

long jpatchercontroller_finishmoveorsizebox(void* controller, void* box, symbol* name,
                                            const _rect* oldrect, double oldfontsize) {
    auto* const x = (jpatchercontroller*)controller;
    _rect rect;
    // The box has been moved already, and the caller knows from where. There must be an open
    // transaction to take both places.
    if (!x->command || jbox_get_rect_for_sym(box, name, &rect))
        return KERR_GENERIC;
    auto* const b = (_jbox*)box;
    append_undo(x, "setboxrect"_sym, describe_place(name, b, *oldrect));
    const double fontsize = b->fontsize;
    if (oldfontsize > 0 && oldfontsize != fontsize) {
        const auto set = [x, b](double size) { // and whether it follows the patcher with that one
            // The size is put into the box for a moment, because the question whether it is
            // inherited is answered for the size that the box has. The size it really has is put
            // back before the arguments are made.
            const double now = std::exchange(b->fontsize, size);
            const long inherited = object_attr_getinherited(b, "fontsize"_sym);
            b->fontsize = now;
            return Arguments()
                .add("fontsize"_sym)
                .add(inherited)
                .add(1L)
                .add(size)
                .add_moniker(x, b);
        };
        append_undo(x, "setattr"_sym, set(oldfontsize));
        append_do(x, "setattr"_sym, set(fontsize));
    }
    // Behind the font size in the do list: a change of font resizes the box, so the recorded rect
    // has to have the last word.
    append_do(x, "setboxrect"_sym, describe_place(name, b, rect));
    return KERR_NONE;
}

// Places that change on the way.

KeptPlaces::KeptPlaces(jpatchercontroller* x, long count, const atom* objects) : controller(x) {
    // Notes both rects by the box's id and not by pointer, so that the destructor can tell when a
    // box has gone in the meantime. Objects that are no boxes are left out before the cast.
    for (long i = 0; i < count; ++i) {
        void* const object = object_from_atom(x, objects + i);
        const auto* const box =
            object && class_is_ui(object_class(object)) ? (const _jbox*)object : nullptr;
        if (box && (_jpatcher*)box->patcher == x->patcher) // boxes in others may have the same ids
            places.push_back(
                {box->id, box->presentation != 0, {box->patching_rect, box->presentation_rect}});
    }
}

// Compares each box with what it was when this was made and looks after the rects that changed. It
// needs the transaction still open, so an instance must be declared after its Transaction and go
// before it.
KeptPlaces::~KeptPlaces() {
    for (const place& before : places) {
        _jbox* const box = jpatcher_getboxfromid(controller->patcher, before.id);
        for (int i = 0; box && i < 2; ++i) {
            symbol* const name = i ? "presentation_rect"_sym : "patching_rect"_sym;
            const _rect& old = before.rects[i];
            if (same(i ? box->presentation_rect : box->patching_rect, old))
                continue;
            // The patching rect counts in any case, the presentation rect only if the box was in
            // the presentation at the start: an old place that it didn't have is neither put back
            // nor recorded.
            const bool hadplace = !i || before.presented;
            // While a step is replayed, a change on the way is taken back instead of being
            // recorded.
            if (is_replaying(controller)) {
                if (hadplace && has_place(box, name))
                    jbox_putrect(box, name, old);
                continue;
            }
            // An old place that the step has recorded earlier is older than this one and stays.
            if (hadplace && controller->command &&
                !recorded_rect(controller->command->undo_merge, name, box))
                record_undo(controller, "setboxrect"_sym, describe_place(name, box, old));
            record_new_rect(controller, name, SETBOXRECT_RECORD, box);
        }
    }
}

// Null when the step moves the box more than once: the places in between tell nothing.
static const invocation* only_place(const _linklist* step, const symbol* name, const _jbox* box) {
    const invocation* found = nullptr;
    for (const linklistelem* e = step->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        // A combined record counts as several without a look at whether this box is in it, so the
        // answer is null as soon as the step has one.
        const bool several = each->message == "setboxrects"_sym;
        if (!several && (!is_rect(each) || each->atoms[RECT_NAME].value.as_sym != name ||
                         id_of(each->atoms[RECT_BOX]) != box->id))
            continue;
        if (several || found)
            return nullptr;
        found = each;
    }
    return found;
}

// If the box was moved without a step since, the replay shall not take that back. Say a step moved
// it from x 10 to 50 at y 20, and a script then set y to 35. On undo the y differs from the 20
// that the step left, so 35 goes into both records: undo leads to 10, 35 and redo to 50, 35.
void follow_place(const jpatchercontroller* x, const _jbox* box) {
    const undoable_command* const step = undomanager_currentcommand(x->undo);
    const bool undo = undomanager_insideundo(x->undo) != 0;
    const _linklist* const here = undo ? step->undo_list : step->do_list;
    const _linklist* const there = undo ? step->do_list : step->undo_list;
    // Only when the running record is the first of its list does the box still stand where it was
    // before the replay.
    if (invocation_running() != here->head->thing)
        return; // the step does more, and has moved it already
    for (symbol* const name : {"patching_rect"_sym, "presentation_rect"_sym}) {
        const invocation *const next = only_place(here, name, box), *const left = only_place(
                                                                        there, name, box);
        if (!next || !left)
            continue;
        _rect now{};
        jbox_getrect((_jbox*)box, name, &now);
        const double values[] = {now.x, now.y, now.width, now.height};
        // Each number is compared for itself, so a change of width by others doesn't keep the step
        // from taking back its x.
        for (int i = 0; i < 4; ++i)
            if (values[i] != atom_getfloat(left->atoms + RECT_X + i))
                for (const invocation* const place : {next, left})
                    atom_setfloat(place->atoms + RECT_X + i, values[i]);
    }
}

// Several boxes by the same distance, or to one point.

static long moveboxes(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    // Wants the rect name, two distances as floats and at least one box. Whole numbers as integer
    // atoms are refused.
    if (count < 4 || atoms[0].type != ATYPE_SYM || atoms[1].type != ATYPE_FLOAT ||
        atoms[2].type != ATYPE_FLOAT)
        return KERR_GENERIC;
    return (long)object_method(x->patcher, message, message, count, atoms);
}

long jpatchercontroller_moveboxes(void* controller, long count, const atom* boxes, symbol* name,
                                  double dx, double dy) {
    std::vector<atom> atoms(3);
    atom_setsym(&atoms[0], name);
    atom_setfloat(&atoms[1], dx);
    atom_setfloat(&atoms[2], dy);
    // Behind the three atoms that moveboxes reads first. With no boxes there are just these three,
    // and it answers KERR_GENERIC.
    atoms.insert(atoms.end(), boxes, boxes + count);
    return moveboxes((jpatchercontroller*)controller, "moveboxes"_sym, long(atoms.size()),
                     atoms.data());
}

static long sizeboxes(jpatchercontroller*, symbol*, long, atom*) {
    return KERR_GENERIC;
}

long jpatchercontroller_assignboxposition(void* controller, long count, const atom* boxes,
                                          symbol* name, double x, double y) {
    _jbox* box;
    _rect rect;
    // Width and height stay as they were read. Nothing is recorded here, and no transaction is
    // opened, unlike in jpatchercontroller_setboxrect.
    for (long i = 0; i < count; ++i)
        if (place_from_atom((jpatchercontroller*)controller, boxes + i, name, box, rect)) {
            rect.x = x;
            rect.y = y;
            jbox_set_rect_for_sym(box, name, &rect);
        }
    return KERR_NONE;
}

// To the width of the text.

void jpatchercontroller_dofixwidth(void*, void* box, void* view) {
    if (!zgetfn(box, "bfixwidth"_sym))
        return;
    const auto fix = [box](const atom& where) {
        object_method(box, "bfixwidth"_sym, "bfixwidth"_sym, 1L, &where);
    };
    atom where;
    // With a view the box is fitted just for that one. Without, it is fitted in the patching rect
    // and then, if it is in the presentation, in that rect as well.
    if (view) {
        atom_setobj(&where, view);
        return fix(where);
    }
    atom_setsym(&where, "patching_rect"_sym);
    fix(where);
    if (jbox_get_presentation(box)) {
        atom_setsym(&where, "presentation_rect"_sym);
        fix(where);
    }
}

static long fixwidth(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (count < 2)
        return KERR_NONE;
    void* view = nullptr;
    jbox_whichviewrect(nullptr, count, atoms, &view);
    const atom* const boxes = atoms + 1;
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    // Declared after the transaction and so destroyed before it: the destructor records the
    // changed rects while the step is still open. The other way round they would be missing from
    // it.
    const KeptPlaces places(x, count - 1, boxes);
    for (long i = 0; i < count - 1; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i))
            jpatchercontroller_dofixwidth(x, box, view);
    return KERR_NONE;
}

// Only "setboxrect" comes with a match and a key, as just these records are merged box by box. The
// empty row ends the table.
const editmessage boxrect_edits[] = {
    {"moveboxes", moveboxes},
    {"sizeboxes", sizeboxes},
    {"setboxrect", setboxrect, match_rect, rect_key},
    {"setboxrects", setboxrects},
    {"fixwidth", fixwidth},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
