// What people edited in a packed subpatcher comes out with its boxes, as by Unpack, when packing is
// undone or unpacking is redone.
//
// Steps before the packing know nothing of such edits. Undo leaves these between them and the
// packing, as a step of its own which puts the edited boxes in the place of the old ones: each step
// runs where it was recorded. Steps behind an unpacking that is redone go, as after any other edit.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/defaults/defaults.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/repacking.h"
#include "patcher/patcher.h"
#include "patcher/presets/preset.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

using Messages = std::vector<invocation*>;

namespace {

// A patcher's record, by the ids in there.
struct Content {
    // Indexes the record once, so that two states of a subpatcher can be compared box by box and
    // cord by cord. A cord's key is made from the whole entry in "lines", but the map holds the
    // "patchline" dictionary inside it.
    explicit Content(_dictionary* patcher) : patcher(patcher) {
        for (_dictionary* const each : records_in(patcher, "boxes"_sym, "box"_sym))
            boxes[text_at(each, "id"_sym)] = each;
        for (_dictionary* const each : dictionaries_in(patcher, "lines"_sym))
            cords[key_of_cord(each)] = dictionary_in(each, "patchline"_sym);
    }
    // Not owned, and both maps point into it: whoever builds a Content must keep the record alive
    // as long.
    _dictionary* const patcher;
    BoxRecords boxes;
    std::map<CordKey, _dictionary*> cords;
};

} // namespace

// Goes through the keys of both records, so an entry that just one of them has is compared as
// well. The set makes a key that both have count once.
static std::set<symbol*> differences(_dictionary* a, _dictionary* b) {
    std::set<symbol*> keys;
    for (_dictionary* const each : {a, b})
        for (symbol* const key : keys_of(each))
            if (!is_sameentry(a, b, key))
                keys.insert(key);
    return keys;
}

// --- Whether there are any

static bool has_steps(const _jpatcher* x) {
    // Either stack will do: someone who edited and then undid everything has left steps to redo.
    const undomanager* const undo = ((const jpatchercontroller*)x->controller)->undo;
    return undo->undostack->head || undo->redostack->head;
}

// Records leave out what is as usual, but making a box from one fills it in.
static bool is_usual(_jbox* box, _dictionary* now, _dictionary* before, symbol* key) {
    // An entry that is still written down was not left out as a default. Otherwise the class's own
    // defaults decide: if `before` had a 0 filled in, the default is 0 and `now` lacks the entry,
    // nothing was edited; with a 1 in `before`, something was.
    if (dictionary_hasentry(now, key))
        return false;
    const Record usual(new_record());
    dictionary_copyunique_defaults(usual.get(), object_class(box));
    return is_sameentry(usual.get(), before, key);
}

// What an object keeps changes by messages, too, and crosses in any case. So does the text of a
// message, which may resize its box.
static bool is_edited(_jbox* box, _dictionary* now, _dictionary* before) {
    // A difference in one of these alone makes no edit.
    static const std::set<symbol*> derived{
        "id"_sym,        "orderbefore"_sym, "orderfront"_sym,
        "unfitted"_sym,  "linecount"_sym,   "presentation_linecount"_sym,
        "numinlets"_sym, "numoutlets"_sym,  "outlettype"_sym,
        "index"_sym,
    };
    // For a message box in a patcher without steps to undo or redo, a new text is taken to have
    // come by a message. The text then doesn't count at once, and a new size doesn't count at all.
    // A single step on either stack makes both count again.
    const bool told =
        object_classname(box) == "message"_sym && !has_steps((const _jpatcher*)box->patcher);
    const std::set<symbol*> changed = differences(now, before);
    return std::any_of(changed.begin(), changed.end(), [&](symbol* key) {
        // Another class behind the same id is an edit at once, before the checks that ask about
        // settings.
        if (key == "zubclass"_sym || (key == "text"_sym && !told))
            return true;
        return !derived.contains(key) && !(key == "patching_rect"_sym && told) &&
               is_setting(box, before, key) && !is_usual(box, now, before, key);
    });
}

static bool is_edited(const std::vector<_jbox*>& boxes, const BoxIds& ids, const Content& now,
                      const Content& before) {
    // The cheap comparisons come first. The count shows a box that was added or deleted, but not
    // one of each: with three known boxes of which one was replaced, it is still three, and the
    // search at the end finds the new id missing in `before`.
    if (!is_sameentry(now.patcher, before.patcher, "boxgroups"_sym) ||
        !is_sameentry(now.patcher, before.patcher, "styles"_sym) || boxes.size() != ids.size())
        return true;
    // A way out that was closed is open again outside.
    const auto is_inside = [&](const CordKey& cord) {
        // Items 0 and 2 of a cord's key are the boxes at its ends, 1 and 3 the outlet and inlet. A
        // vanished cord counts just when both ends are boxes that crossed, while a new one counts
        // wherever it leads.
        return ids.contains(std::get<0>(cord)) && ids.contains(std::get<2>(cord));
    };
    for (const auto& [cord, record] : before.cords)
        if (is_inside(cord) && !now.cords.contains(cord))
            return true;
    for (const auto& [cord, record] : now.cords) {
        const auto known = before.cords.find(cord);
        if (known == before.cords.end())
            return true;
        // The order among cords can shift without anyone touching this cord, so it is left out, as
        // in isSame().
        std::set<symbol*> changed = differences(record, known->second);
        changed.erase("order"_sym);
        if (!changed.empty())
            return true;
    }
    return std::any_of(boxes.begin(), boxes.end(), [&](_jbox* box) {
        const auto known = before.boxes.find(box->id), present = now.boxes.find(box->id);
        return known == before.boxes.end() || present == now.boxes.end() ||
               is_edited(box, present->second, known->second);
    });
}

// --- The messages that make the boxes as they are now

// As it is outside.
static Record moved(_dictionary* record, const _pt& by, const BoxIds& ids) {
    // Works on a copy, since the record belongs to the subpatcher's content, which is still
    // compared afterwards. With `by` at 100, 50 a box at 20, 30 comes to 120, 80 in its old size.
    // Without a "patching_rect" nothing is shifted.
    Record copy(dictionary_clone(record));
    preset_rename(copy.get(), ids);
    _rect rect;
    if (!dictionary_gettrect(copy.get(), "patching_rect"_sym, &rect)) {
        const _rect place{rect.x + by.x, rect.y + by.y, rect.width, rect.height};
        dictionary_appendtrect(copy.get(), "patching_rect"_sym, &place);
    }
    return copy;
}

// A subpatcher that nobody has opened doesn't lay out what is typed there.
static void make_room(_dictionary* record) {
    if (dictionary_hasentry(record, "text"_sym))
        dictionary_appendlong(record, "unfitted"_sym, 1);
}

// What has not changed inside is as it was outside.
static void change(_dictionary* outside, _dictionary* now, _dictionary* before, const _pt& by,
                   const BoxIds& ids, bool unseen) {
    // The entries are taken from the moved copy, where places and ids are already those outside,
    // but the differences from the records as they are inside. Comparing the moved copy would make
    // each box look shifted by `by`.
    const Record there = moved(now, by, ids);
    const std::set<symbol*> changed = differences(now, before);
    // The id outside may be another, and the order is worked out by makeBoxes(), which knows which
    // neighbours still come.
    for (symbol* const key : changed)
        if (key != "id"_sym && key != "orderbefore"_sym && key != "orderfront"_sym)
            copy_entry(there.get(), outside, key);
    if (changed.contains("text"_sym) || changed.contains("fontsize"_sym) ||
        (unseen && changed.contains("patching_rect"_sym)))
        make_room(outside);
}

namespace {

// Of one subpatcher, since its boxes went in.
class InnerEdits {
public:
    InnerEdits(jpatchercontroller* x, const _linklist* run, const _linklist* back,
               const invocation* takeout);
    explicit operator bool() const { return edited; }

    // In place of those that made the boxes as they were.
    Messages make(const Messages& old) const;
    // What the objects keep is no edit: it goes into those, too.
    void renewOld(const Messages& old) const;
    // Not the corners of cords that have others now.
    bool keeps(const invocation* old) const;

    Arguments names() const { // outside
        Arguments all;
        for (const auto& [inside, id] : ids)
            all.add(id);
        return all;
    }
    BoxIds ids;       // of all boxes that come out
    BoxIds known;     // of those that the step knows
    Record newstyles; // that the patcher lacks; or null

private:
    void chooseIds(const _linklist* run, const _linklist* back);
    bool isSame(const CordKey& outside) const;
    invocation* makeBoxes(const invocation* old) const;
    invocation* makeCords(const invocation* old) const;

    // Members are initialized in the order in which they stand here, and each builds on earlier
    // ones: `box` on `holder`, `inner` on `box`, `whole` on both, `now` on `whole`. Keep that
    // order when adding or moving one.
    jpatchercontroller* const x;
    symbol* const holder;
    const _pt by;
    _jbox* const box;
    _jpatcher* const inner;
    // Owns the dictionaries that `now` points into.
    const Record whole;
    const Content now, before;
    std::vector<_jbox*> boxes;
    BoxIds inside; // by the ids outside
    Record styles; // or null
    bool edited = false;
};

} // namespace

// As undo and redo write it down.
static Record record_now(_jbox* box) {
    // Both objects must live until the record is made, so they are named variables and not
    // temporaries.
    const Restoring restoring;
    const Passage passage(Road::back);
    return present_record(box);
}

// The arguments of "takeout" are the holder at 1, the offset at 2 and 3, and from 4 on pairs of
// ids, inside and outside. `before` comes from the message that makes the subpatcher in the
// opposite list, `now` from the subpatcher as it stands. So this has to run while the subpatcher
// is still in the patcher, before the step runs.
InnerEdits::InnerEdits(jpatchercontroller* x, const _linklist* run, const _linklist* back,
                       const invocation* takeout)
    : x(x), holder(atom_getsym(takeout->atoms + 1)), by{atom_getfloat(takeout->atoms + 2),
                                                        atom_getfloat(takeout->atoms + 3)},
      box(jpatcher_getboxfromid(x->patcher, holder)), inner(packed_patcher(box)),
      whole(inner ? record_now(box) : Record()), now(dictionary_in(whole.get(), "patcher"_sym)),
      before(content_of(find_behind(back, "putin"_sym, holder, "newobjects"_sym), holder)) {
    // With 8 arguments this reads the pairs at 4 and 6. A single id left over at the end is
    // ignored.
    for (long i = 4; i + 1 < takeout->count; i += 2)
        known[atom_getsym(takeout->atoms + i)] = atom_getsym(takeout->atoms + i + 1);
    // `edited` stays false here, which makes the caller pass over this subpatcher.
    if (!inner || !now.patcher || !before.patcher)
        return;
    boxes = packed_boxes(inner, known);
    edited = is_edited(boxes, known, now, before);
    if (!edited)
        return;
    chooseIds(run, back);
    styles = styles_in(inner);
    if (styles)
        newstyles = new_styles(x->patcher, styles.get());
}

// The same wherever a log is read.
void InnerEdits::chooseIds(const _linklist* run, const _linklist* back) {
    // Ids in the patcher are not enough: the step may make boxes that aren't there yet, in either
    // direction, and a new box must not get the id of one of these.
    std::set<symbol*> taken;
    for (const linklistelem* e = x->patcher->boxes->head; e; e = e->next)
        taken.insert(((const _jbox*)e->thing)->id);
    for (const _linklist* const list : {run, back})
        for (const linklistelem* e = list->head; e; e = e->next)
            if (auto* const each = (const invocation*)e->thing; each->message == "newobjects"_sym)
                for (const auto& [id, record] : records_of(each))
                    taken.insert(id);
    // Known boxes go first and get back the id they had outside. One that was deleted inside gets
    // no entry, by which makeBoxes() and makeCords() tell that it is gone.
    for (const _jbox* const each : boxes)
        if (const auto old = known.find(each->id); old != known.end())
            ids[each->id] = old->second;
    // A new box keeps its id if that is free. Otherwise the holder's id is put in front until it
    // is: in "obj-9" a new "obj-3" becomes "obj-9-obj-3", and if that is taken too,
    // "obj-9-obj-9-obj-3". Known boxes skip the loop, and try_emplace() leaves their entry alone.
    for (const _jbox* const each : boxes) {
        symbol* id = each->id;
        while (!ids.contains(each->id) && !taken.insert(id).second)
            id = gensym((std::string(holder->name) + "-" + id->name).c_str());
        ids.try_emplace(each->id, id);
    }
    for (const auto& [in, out] : ids)
        inside[out] = in;
}

// Translates the key to the ids inside and looks the cord up in both states. A cord that is
// missing in either, because it was cut or is new, is not the same.
bool InnerEdits::isSame(const CordKey& outside) const {
    const auto& [from, outlet, to, inlet] = outside;
    const auto first = inside.find(from), last = inside.find(to);
    if (first == inside.end() || last == inside.end())
        return true; // it leads through the subpatcher
    const CordKey key{first->second, outlet, last->second, inlet};
    const auto present = now.cords.find(key), old = before.cords.find(key);
    if (present == now.cords.end() || old == before.cords.end())
        return false;
    std::set<symbol*> changed = differences(present->second, old->second);
    changed.erase("order"_sym);
    return changed.empty();
}

// Builds one "newobjects" from the old one: boxes that still exist take over their changes,
// deleted ones are left out, and new ones follow at the end. `old` may be null when the step made
// no boxes, and then the flags are set here.
invocation* InnerEdits::makeBoxes(const invocation* old) const {
    Arguments all;
    all.add(old ? atom_getlong(old->atoms) : NEWOBJECTS_SELECT | NEWOBJECTS_ASTHEYWERE);
    BoxRecords gone;
    // Argument 0 holds the flags, so the boxes start at 1. Each is cloned because the old message
    // itself is still needed, by the step that new_step() makes.
    for (long i = 1; old && i < old->count; ++i) {
        Record record(dictionary_clone((_dictionary*)old->atoms[i].value.as_obj));
        _dictionary* const d = dictionary_in(record.get(), "box"_sym);
        const auto in = inside.find(text_at(d, "id"_sym));
        if (in == inside.end()) {
            // Points into the old message and not into the clone, which ends with this turn of the
            // loop.
            gone[text_at(d, "id"_sym)] = dictionary_in(old->atoms + i, "box"_sym);
            continue;
        }
        const auto present = now.boxes.find(in->second), made = before.boxes.find(in->second);
        if (present != now.boxes.end() && made != before.boxes.end())
            change(d, present->second, made->second, by, ids, inner->visibleviews <= 0);
        // A box may name a neighbour that no longer comes, and then takes over that one's own
        // entries, as often as needed. If B named A, C named B, and B was deleted inside, C now
        // names A. `gone` is filled on the way, so this finds boxes that stand earlier in the
        // message.
        while (_dictionary* const above = gone[text_at(d, "orderbefore"_sym)])
            for (symbol* const key : {"orderbefore"_sym, "orderfront"_sym})
                copy_entry(above, d, key);
        _dictionary* const old_record = dictionary_in(old->atoms + i, "box"_sym);
        // Its neighbours belong to the layer it left. It forgets them, and counts as gone for the
        // boxes behind it there, which then name the one before it.
        if (!is_sameentry(d, old_record, "background"_sym)) { // into another layer
            gone[text_at(d, "id"_sym)] = old_record;
            forget_entries(d, {"orderbefore"_sym, "orderfront"_sym});
        }
        all.add_owned(record.release());
    }
    const _jbox* above = nullptr;
    // Goes through known boxes too, so that a new one can name the box just before it, old or new.
    // Without one before it, it is marked with "orderfront" instead.
    for (const _jbox* const each : boxes) {
        if (const auto present = now.boxes.find(each->id);
            !known.contains(each->id) && present != now.boxes.end()) {
            Record record = moved(present->second, by, ids);
            dictionary_appendsym(record.get(), "id"_sym, ids.at(each->id));
            make_room(record.get());
            if (above)
                dictionary_appendsym(record.get(), "orderbefore"_sym, ids.at(above->id));
            else
                dictionary_appendlong(record.get(), "orderfront"_sym, 1);
            all.add_owned(wrapped("box"_sym, std::move(record)).release());
        }
        above = each;
    }
    // The flags alone count as 1: then there is no box to make, and make() drops the null.
    return all.count() > 1 ? all.send_to(x, "newobjects"_sym) : nullptr;
}

// Those that are as they were, and then the others.
invocation* InnerEdits::makeCords(const invocation* old) const {
    // Reads the cords from the subpatcher's inside and from the cords at its box, so both must
    // still be there.
    std::vector<Record> cords = cords_among(inner, ids, by);
    for (Record& each : cords_through(x, box, ids))
        cords.push_back(std::move(each));
    std::set<CordKey> wanted;
    for (const Record& each : cords)
        wanted.insert(key_of_cord(each.get()));
    // Known boxes that were deleted inside, by their ids outside.
    std::set<symbol*> gone;
    for (const auto& [in, out] : known)
        if (!inside.contains(out))
            gone.insert(out);
    Arguments all;
    for (long i = 0; old && i < old->count; ++i) {
        const CordKey key = key_of_cord((_dictionary*)old->atoms[i].value.as_obj);
        symbol *const from = std::get<0>(key), *const to = std::get<2>(key);
        // A cord with an end outside is kept unless one of its boxes is gone, even if it isn't
        // wanted by the present state. A cord among the boxes must still exist and be unchanged.
        const bool leads_out = !inside.contains(from) || !inside.contains(to);
        if (leads_out ? gone.contains(from) || gone.contains(to)
                      : !wanted.contains(key) || !isSame(key))
            continue;
        // What is kept leaves `wanted`, so the loop below adds just the rest: new cords, and
        // changed ones with their present record.
        wanted.erase(key);
        all.add_copies(1, old->atoms + i);
    }
    for (Record& each : cords)
        if (wanted.contains(key_of_cord(each.get())))
            all.add_owned(each.release());
    invocation* const made = all.count() ? all.send_to(x, "newlines"_sym) : nullptr;
    if (made)
        made->withbefore = true;
    return made;
}

// The order is that in which the messages can run: styles before the boxes that follow them, boxes
// before their cords, and groups once their members exist. The old messages are read and cloned
// but stay as they are, since the caller still puts them to use.
Messages InnerEdits::make(const Messages& old) const {
    const auto first = [&](symbol* message) -> const invocation* {
        const auto found = std::find_if(old.begin(), old.end(), [=](const invocation* each) {
            return each->message == message;
        });
        return found == old.end() ? nullptr : *found;
    };
    const invocation *const oldboxes = first("newobjects"_sym), *const oldcords =
                                                                    first("newlines"_sym);
    const bool regrouped = !is_sameentry(now.patcher, before.patcher, "boxgroups"_sym);
    std::set<symbol*> crossing;
    for (const auto& [in, out] : known)
        crossing.insert(out);
    // True for a group whose boxes all crossed. One that includes another box was not made inside,
    // and stays even when the groups inside have changed.
    const auto came_from_inside = [&](const invocation* each) {
        return each->message == "boxgroup_create"_sym &&
               std::all_of(each->atoms, each->atoms + each->count, [&](const atom& id) {
                   return id.type != ATYPE_SYM || crossing.contains(id.value.as_sym);
               });
    };
    Messages all{makeBoxes(oldboxes), makeCords(oldcords)};
    for (const invocation* const each : old)
        if (each != oldboxes && each != oldcords && !(regrouped && came_from_inside(each)))
            all.push_back(invocation_clone(each));
    std::vector<atom> members;
    for (_jbox* const each : boxes)
        atom_setobj(&members.emplace_back(), each);
    if (regrouped)
        for (const BoxGroup& group :
             boxgroups_around(inner, (long)members.size(), members.data())) {
            // Groups are known by the ids inside here, so the members are renamed. One that does
            // not come out is left out of its group.
            Arguments names;
            for (const atom& each : group.boxes)
                if (const auto found = ids.find(atom_getsym(&each)); found != ids.end())
                    names.add(found->second);
            all.push_back(names.send_to(x, "boxgroup_create"_sym));
        }
    if (styles)
        all.insert(
            all.begin(),
            Arguments().add_owned(dictionary_clone(styles.get())).send_to(x, "holdstyles"_sym));
    std::erase(all, nullptr);
    return all;
}

// Writes into the records of the old messages themselves. Boxes that were deleted inside, or whose
// object is another by now, keep the record they had. make() has cloned what it needs before this
// is called.
void InnerEdits::renewOld(const Messages& old) const {
    for (const invocation* const each : old)
        if (each->message == "newobjects"_sym)
            for (const auto& [id, record] : records_of(each)) {
                const auto in = inside.find(id);
                const auto made = in == inside.end() ? before.boxes.end()
                                                     : before.boxes.find(in->second),
                           present =
                               in == inside.end() ? now.boxes.end() : now.boxes.find(in->second);
                if (made != before.boxes.end() && present != now.boxes.end() &&
                    is_sameobject(present->second, made->second))
                    renew(record, jpatcher_getboxfromid(inner, in->second), made->second, ids);
            }
}

// Only "setcorners" is looked into. Its dictionary names the cord by the ids outside, so isSame()
// can take it as a key; a missing outlet or inlet number counts as 0.
bool InnerEdits::keeps(const invocation* old) const {
    if (old->message != "setcorners"_sym || old->count < 1 || !atomisdictionary(old->atoms))
        return true;
    auto* const d = (_dictionary*)old->atoms->value.as_obj;
    long outlet = 0, inlet = 0;
    dictionary_getlong(d, "outletnum"_sym, &outlet);
    dictionary_getlong(d, "inletnum"_sym, &inlet);
    return isSame({text_at(d, "box1"_sym), outlet, text_at(d, "box2"_sym), inlet});
}

// --- The step

static Messages messages_in(const _linklist* list) {
    // A snapshot of pointers that the list still owns. It allows bring_out_edits() to empty and
    // refill the list while it goes on working with the messages.
    Messages all;
    for (const linklistelem* e = list->head; e; e = e->next)
        all.push_back((invocation*)e->thing);
    return all;
}

// Takes the messages out without freeing them, as they are put into a list again or freed one by
// one afterwards.
static void leave_all(_linklist* list) {
    while (list->head)
        linklist_chuckindex(list, 0);
}

// The list takes the messages over. Null is passed over, so whoever makes a message may return
// null for nothing to do.
static void append(_linklist* list, const Messages& all) {
    for (invocation* const each : all)
        if (each)
            linklist_append(list, each);
}

static Messages clones_of(const Messages& all) {
    Messages clones;
    for (const invocation* const each : all)
        clones.push_back(invocation_clone(each));
    std::erase(clones, nullptr);
    return clones;
}

// Builds a message without receiver or name just to get the arguments in their stored form, then
// swaps. The old arguments are freed with it at the end and not before, so the new ones may have
// been copied from them, as in set_ids().
static void set_arguments(invocation* x, Arguments&& arguments) {
    invocation* const renewed = arguments.send_to(nullptr, nullptr);
    if (!renewed)
        return;
    std::swap(x->count, renewed->count);
    std::swap(x->atoms, renewed->atoms);
    object_free(renewed);
}

// "takeout" or "putin" with the boxes that cross from now on.
static void set_ids(invocation* crossing, const BoxIds& ids) {
    // The first four, up to the offset, stay; the pairs of ids behind them are written anew. The
    // message must have at least these four.
    Arguments all;
    all.add_copies(4, crossing->atoms);
    for (const auto& [inside, outside] : ids)
        all.add(inside).add(outside);
    set_arguments(crossing, std::move(all));
}

namespace {
// The messages around a subpatcher whose boxes come out.
struct Parted {
    Messages before, old, behind; // until it is gone, those that make the boxes, and what follows
};
} // namespace

// Splits the list behind the first "removeobjects" after `takeout` and in front of its
// "endcrossing". With "takeout" at 2, "removeobjects" at 3 and "endcrossing" at 6, `before` is 0
// to 3, `old` is 4 and 5, and `behind` starts at 6. It fails, leaving `parts` alone, if the
// crossing has no end or removes nothing before it.
static bool part(const Messages& all, const invocation* takeout, Parted& parts) {
    const auto begin = std::find(all.begin(), all.end(), takeout);
    const auto next = [&](auto from, symbol* message) {
        return std::find_if(from, all.end(),
                            [=](const invocation* each) { return each->message == message; });
    };
    const auto removes = next(begin, "removeobjects"_sym), ends = next(begin, "endcrossing"_sym);
    if (removes >= ends || ends == all.end())
        return false;
    parts = {{all.begin(), removes + 1}, {removes + 1, ends}, {ends, all.end()}};
    return true;
}

static invocation* exchange(jpatchercontroller* x, symbol* holder) {
    return Arguments()
        .add_owned(new_record())
        .add(holder)
        .add(0.)
        .add(0.)
        .send_to(x, "exchange"_sym);
}

// The step may have put another box in its place since, which goes first.
static bool is_there(const _linklist* run, const invocation* takeout, symbol* holder) {
    // Looks just at what runs before `takeout`, for a message that makes the box with the holder's
    // id or enters text in it.
    for (const linklistelem* e = run->head; e && e->thing != takeout; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        if (each->message == "newobjects"_sym ? records_of(each).contains(holder)
                                              : each->message == "entertext"_sym && each->count &&
                                                    atom_getsym(each->atoms) == holder)
            return false;
    }
    return true;
}

// Whatever a transaction says of corners and ports at its end.
static bool ends_step(const invocation* x) {
    static const std::set<symbol*> last{"setcorners"_sym, "setsendorder"_sym, "setports"_sym,
                                        "setoutercorners"_sym};
    return last.contains(x->message);
}

// Clones the record, because it is needed twice: in the step that runs and in the one that is
// left.
static invocation* drop_styles(jpatchercontroller* x, const InnerEdits& edits) {
    _dictionary* const styles = edits.newstyles.get();
    return styles ? Arguments().add_owned(dictionary_clone(styles)).send_to(x, "dropstyles"_sym)
                  : nullptr;
}

// Exchanges the boxes as the step before left them (`old`) for the edited ones (`made`). `first` is
// what the packing step did before it packed them.
static undoable_command* new_step(jpatchercontroller* x, const InnerEdits& edits, symbol* holder,
                                  const Messages& first, const Messages& old,
                                  const Messages& made) {
    const char* name = "";
    g_upcalls.localize_lookupstring("transactions"_sym, "inneredits"_sym, &name);
    undoable_command* const step = undoable_command_new(name);
    if (!step)
        return nullptr;
    step->kind = "inneredits"_sym;
    // Null without ids, which append() passes over.
    const auto remove = [x](Arguments&& ids) {
        return ids.count() ? ids.send_to(x, "removeobjects"_sym) : nullptr;
    };
    Arguments known;
    for (const auto& [inside, id] : edits.known)
        known.add(id);
    // `first` and `old` pass into the step, so the caller must have taken them out of their lists.
    // Of `made` it gets clones, as the originals are in the list that is about to run.
    append(step->do_list, first);
    append(step->do_list, {exchange(x, holder), remove(std::move(known))});
    append(step->do_list, clones_of(made));
    step->changes = step->do_list->count;
    // The styles go after the edited boxes that follow them and before the old boxes are made.
    append(step->undo_list, {exchange(x, holder), remove(edits.names()), drop_styles(x, edits)});
    append(step->undo_list, old);
    return step;
}

// Rewrites the lists of a step that is about to run. For undo it returns the step with the edits,
// for the caller to keep, and null if there are none; for redo it returns null in any case. It
// stops after the first subpatcher with edits.
undoable_command* bring_out_edits(jpatchercontroller* x, undoable_command* step, bool undo) {
    _linklist* const run = undo ? step->undo_list : step->do_list;
    _linklist* const back = undo ? step->do_list : step->undo_list;
    const Messages all = editorlog_tellsboxes() ? Messages() : messages_in(run);
    for (invocation* const takeout : all) {
        if (takeout->message != "takeout"_sym || takeout->count < 4)
            continue;
        symbol* const holder = atom_getsym(takeout->atoms + 1);
        // The opposite list must have the matching "putin" and the removal behind it, as both are
        // rewritten to the new set of boxes.
        invocation* const putin = find_behind(back, "putin"_sym, holder, nullptr);
        invocation* const removes = find_behind(back, "putin"_sym, holder, "removeobjects"_sym);
        Parted parts;
        if (!putin || !removes || !is_there(run, takeout, holder) || !part(all, takeout, parts))
            continue;
        const InnerEdits edits(x, run, back, takeout);
        if (!edits)
            continue;

        Messages made = edits.make(parts.old), other; // the second are as they were
        // The first is "endcrossing", which has to stay to close the crossing. On undo, whatever
        // else the packing step did before it packed is left to the new step, so just the messages
        // that end a step are kept here.
        for (invocation* const each : parts.behind)
            if (each == parts.behind.front() || (edits.keeps(each) && (!undo || ends_step(each))))
                other.push_back(each);
        // Clones, because the messages in `behind` go into `old` further down.
        for (invocation* const each : clones_of(other))
            made.push_back(each);
        // From here on the lists change, so whatever reads them, such as choosing ids, has to be
        // done by now.
        leave_all(run);
        append(run, parts.before);
        append(run, made);
        set_ids(takeout, edits.ids);
        set_ids(putin, edits.ids);
        // Running the step the other way must remove the boxes that were added inside as well, and
        // none that were deleted. The styles they brought are dropped right behind that.
        set_arguments(removes, edits.names());
        if (invocation* const drops = drop_styles(x, edits))
            linklist_insertafterobjptr(back, drops, removes);
        Messages old = parts.old;
        old.insert(old.end(), parts.behind.begin(), parts.behind.end());
        // On redo no step is left to hold the old messages, so they are freed. The redo stack goes
        // as well, since its steps were recorded with the boxes as they were before the edits.
        if (!undo) {
            for (invocation* const each : old)
                object_free(each);
            linklist_clear(x->undo->redostack);
            return nullptr;
        }
        // Must come before the old messages pass to the new step, whose undo makes the boxes from
        // these records.
        edits.renewOld(parts.old);
        const Messages done = messages_in(back);
        // What the step did before "putin" moves to the new step, and the packing step begins with
        // "putin" itself. Redo then runs the new step first, which ends with the edited boxes, and
        // then packs these.
        const auto packs = std::find(done.begin(), done.end(), putin);
        leave_all(back);
        append(back, {packs, done.end()});
        undoable_command* const left = new_step(x, edits, holder, {done.begin(), packs}, old, made);
        if (left)
            left->log = step->log;
        return left;
    }
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
