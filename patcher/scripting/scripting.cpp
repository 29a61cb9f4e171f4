/*
 * Runs the "script" messages of a patcher: a command name is looked up in a table together with
 * the types of its atoms, and the matching function gets the rest as Arguments. Boxes are found by
 * their names, which jpatcher_forceboxname keeps on one box at a time. Many steps run code of
 * other objects that may free a box or the patcher, so functions watch these and look boxes up
 * again afterwards. Deleted boxes leave their ids behind, which new ones of the same name and
 * class take over.
 */
#include "patcher/scripting/scripting.h"

#include "kernel/checks.h"
#include "kernel/object/sendquickly.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "kernel/object/watch.h"
#include "kernel/text/atomtext.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/portorder.h"
#include "patcher/editing/undosteps.h"
#include "patcher/functions.h"
#include "patcher/keptpatcher.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

// What stands behind the name of a command.
struct Arguments {
    _jpatcher* x;
    long count;
    atom* atoms;
    bool hidden; // "script hidden ..."

    // These read the atom without checking its type or the count. The types in the table of
    // commands must cover each index that a command uses; what lies beyond them the command has to
    // check itself.
    symbol* name(long i) const { return atoms[i].value.as_sym; }
    long number(long i) const { return atoms[i].value.as_long; }
    _jbox* box(long i) const { return jpatcher_getnamedbox(x, name(i)); }
};

// The same without the table's lock, for the few boxes that get one message after the other.
inline _jbox* find_again(const Arguments& a, long i) {
    static struct {
        const _jpatcher* x;
        const symbol* name;
        uint64_t freed;
        _jbox* box;
    } found[32];
    // The symbol's address picks one of 32 slots: 6400 / 64 is 100, and 100 % 32 is slot 4. Two
    // names may share a slot; they then push each other out, but the comparison below never mixes
    // them up.
    auto& last = found[(uintptr_t)a.name(i) / 64 % std::size(found)];
    const uint64_t freed = jpatcher_countnamesfreed();
    // An entry holds only while patcher, name and the count of freed names are the same. A null
    // box isn't trusted: a box that gets the name later needn't change that count, so it is looked
    // up each time.
    if (last.x != a.x || last.name != a.name(i) || last.freed != freed || !last.box)
        last = {a.x, a.name(i), freed, a.box(i)};
    return last.box;
}

// New boxes stay hidden while it lives.
class Hiding {
public:
    // Without "hidden" the patcher's setting stays as it is, so a patcher that hides new boxes
    // anyway goes on doing so.
    Hiding(_jpatcher* x, bool hidden) : walked(x), x(x), before(x->hidenewboxes) {
        if (hidden)
            x->hidenewboxes = 1;
    }
    // Making a box can free the patcher, and then there is nothing to restore.
    ~Hiding() {
        if (walked.there())
            x->hidenewboxes = before;
    }
    Hiding(const Hiding&) = delete;

private:
    const WalkedPatcher walked;
    _jpatcher* x;
    long before;
};

// Sends the patcher one of the messages by which old files make a box. Answers the box: what the
// message itself answers may be anything.
_jbox* make_box(_jpatcher* x, symbol* name, symbol* classname, long count, atom* atoms) {
    const Making making(x);
    const WalkedPatcher walked(x);
    // The id is remembered rather than the box: a new box may get the address of one that is gone,
    // but it has an id of its own.
    const symbol* const before = x->lastnewbox ? x->lastnewbox->id : nullptr;
    g_zub_newest = nullptr; // "newobj" would put it into its box
    // Asked before the message is sent, as the patcher may not exist afterwards.
    const bool known = object_mess(x, classname);
    typedmess(x, classname, (short)count, atoms);
    // An unchanged last box means that the message made none, and null is answered.
    _jbox* const made = walked.there() ? x->lastnewbox : nullptr;
    if (made && made->id != before)
        return made;
    if (known) // else the console has it already
        error("instantiating object via scripting: name=%s", name->name);
    return nullptr;
}

// --- Making and naming

// The ids of boxes that scripts have deleted, by names and classes. Many scripts make the same ones
// again: each takes its place, as presets know it by its id.
struct DeletedBoxes {
    std::map<std::pair<symbol*, symbol*>, symbol*> ids;
};

// The key under which a deleted box's id is kept. It reads the box, so it is needed while the box
// still has its name and object.
std::pair<symbol*, symbol*> name_and_class(_jbox* box) {
    return {box->varname, object_classname(jbox_get_object(box))};
}

// Gives a new box the id of a deleted one with the same name and class, so it must run after the
// box is named. If the patcher changed meanwhile, the box's address is first looked for in the
// list, without reading the box, as it may be gone.
void take_place(const WalkedPatcher& walked, _jpatcher* x, _jbox* made) {
    if (!made || !walked.there() || peek_record<DeletedBoxes>(x).ids.empty() ||
        (!walked.unchanged() && linklist_objptr2index(x->boxes, made) < 0)) // it began, and went
        return;
    auto& ids = record_of<DeletedBoxes>(x).ids;
    const auto before = ids.find(name_and_class(made));
    // Once the id is in use again it is forgotten, so a second box with that name and class keeps
    // its own. If the change fails, the id stays for a later try.
    if (before != ids.end() && !patcher_changeboxid(x, made, before->second))
        ids.erase(before);
}

void script_new(const Arguments& a) {
    const Hiding hiding(a.x, a.hidden);
    const WalkedPatcher walked(a.x);
    // The first two atoms are name and message, the rest goes with the message: "new foo newex 20
    // 30" passes 20 and 30. The table guarantees two symbols, so the count never gets below 0.
    if (_jbox* const made = make_box(a.x, a.name(0), a.name(1), a.count - 2, a.atoms + 2)) {
        jpatcher_forceboxname(a.x, made, a.name(0));
        take_place(walked, a.x, made);
    }
}

void script_newobject(const Arguments& a) {
    const Hiding hiding(a.x, a.hidden);
    const WalkedPatcher walked(a.x);
    // The whole text describes the box, and a name may only come from there, so none is forced
    // here.
    take_place(walked, a.x, newobject_fromboxtext(a.x, message_text(a.count, a.atoms).c_str()));
}

void script_newdefault(const Arguments& a) {
    // The second atom decides: "newdefault foo 20 30 metro 500" has a place and its text begins at
    // atom 3, "newdefault foo metro 500" has none and begins at atom 1.
    const bool placed = a.atoms[1].type != ATYPE_SYM;
    const long first = placed ? 3 : 1;
    _dictionary* const box = new_record();
    if (!box)
        return;
    dictionary_appendsym(box, "zubclass"_sym, "newobj"_sym);
    dictionary_appendsym(box, "varname"_sym, a.name(0));
    // Written into the box itself, so Hiding isn't needed here.
    dictionary_appendlong(box, "hidden"_sym, a.hidden);
    if (placed) {
        // Integers and floats both arrive here, and atom_getfloat converts either.
        const _pt place{atom_getfloat(a.atoms + 1), atom_getfloat(a.atoms + 2)};
        dictionary_appendtpt(box, "patching_position"_sym, &place);
    }
    const std::string text = message_text(a.count - first, a.atoms + first);
    dictionary_appendstring(box, "text"_sym, text.c_str());
    const WalkedPatcher walked(a.x);
    take_place(walked, a.x, newobject_fromdictionary(a.x, box));
    // Making a box doesn't take the dictionary over, so it is freed here whether or not that
    // worked.
    object_free(box);
}

// Answers the first match from the head of the list, or null. Empty places in the list are passed
// over.
template <class Match> _jbox* find_box(const _jpatcher* x, Match match) {
    for (const linklistelem* e = x->boxes->head; e; e = e->next)
        if (auto* const box = (_jbox*)e->thing; box && match(box))
            return box;
    return nullptr;
}

// The same atoms in text and type: 100 isn't 100.
bool jpatcher_atombuf_match(const atombuf* text, long count, const atom* atoms) {
    // Both must have the same number of atoms: "metro 500" doesn't match "metro 500 1". A box
    // without text never matches.
    return text && text->count == count &&
           std::equal(atoms, atoms + count, text->atoms, [](const atom& a, const atom& b) {
               return a.type == b.type && a.value.as_long == b.value.as_long;
           });
}

// The first atom counts twice, as the class and as the first word of the text: "metro 500" finds a
// box of class metro whose whole text is "metro 500".
_jbox* jpatcher_classintobox(const _jpatcher* x, long count, const atom* atoms) {
    return find_box(x, [=](_jbox* box) {
        return object_classname(jbox_get_object(box)) == atoms->value.as_sym &&
               jpatcher_atombuf_match(box->text, count, atoms);
    });
}

void script_class(const Arguments& a) {
    if (_jbox* const box = jpatcher_classintobox(a.x, a.count - 1, a.atoms + 1))
        jpatcher_forceboxname(a.x, box, a.name(0));
}

// Counts from 1: with n = 2 the first match brings it to 1, the second to 0, which is the answer.
// 0 or less finds nothing. The lambda counts down its own copy.
_jbox* jpatcher_nthintobox(const _jpatcher* x, const symbol* classname, long n) {
    return find_box(x, [=](_jbox* box) mutable {
        return object_classname(jbox_get_object(box)) == classname && --n == 0;
    });
}

void script_nth(const Arguments& a) {
    if (_jbox* const box = jpatcher_nthintobox(a.x, a.name(1), a.number(2)))
        jpatcher_forceboxname(a.x, box, a.name(0));
}

void script_delete(const Arguments& a) {
    _jbox* const box = a.box(0);
    if (!box)
        return;
    // Leaving the open editors can run other code that deletes the box, so it is watched and not
    // touched again once it is gone.
    const ObjectWatch there(box);
    atom one;
    atom_setobj(&one, box);
    openeditors_leave(a.x, 1, &one);
    if (!there)
        return;
    // Name and class are read before the next line clears the name. A later deletion with the same
    // pair replaces this id.
    record_of<DeletedBoxes>(a.x).ids[name_and_class(box)] = box->id;
    // Frees the name before the box goes, so that a new one can have it.
    jbox_set_varname(box, ps_);
    jpatcher_deleteobj(a.x, box);
}

// --- Cords

void tell_outlet(_jbox* box, long n) {
    if (outlet* const from = jbox_getoutlet(box, n))
        outlet_notify(from);
}

// Negative numbers are refused before the boxes are asked. If the cord is there already, the
// answer is false too, but without a message: repeating a script shouldn't fill the console.
bool can_connect(const Arguments& a) {
    _jbox *const from = a.box(0), *const to = a.box(2);
    const long outlet = a.number(1), inlet = a.number(3);
    if (outlet >= 0 && inlet >= 0 && jbox_outletcanconnecttoinlet(to, from, outlet, inlet))
        return true;
    if (!from || !to || !jpatcher_getpatchline(a.x, from, outlet, to, inlet))
        post("script connect: can't make connection (%s %ld -> %s %ld)", a.name(0)->name, outlet,
             a.name(2)->name, inlet);
    return false;
}

// Turns the names into the boxes themselves: "a 0 b 1" becomes box a, 0, box b, 1. Needs four
// atoms, which the table demands of each command that calls this.
std::vector<atom> ends_of(const Arguments& a) {
    std::vector<atom> ends(a.atoms, a.atoms + 4);
    atom_setobj(&ends[0], a.box(0));
    atom_setobj(&ends[2], a.box(2));
    return ends;
}

void connect(const Arguments& a, std::vector<atom> ends) {
    // A result other than 0 means that no cord was made, so the outlet isn't told.
    if (jpatcher_connect(a.x, "connect"_sym, (long)ends.size(), ends.data()))
        return;
    if (!jbox_getoutlet(a.box(0), a.number(1)))
        return error("script connect: NULL outlet returned");
    tell_outlet(a.box(0), a.number(1));
}

void script_connect(const Arguments& a) {
    if (!can_connect(a))
        return;
    std::vector<atom> ends = ends_of(a);
    // A hidden cord is asked for by a fifth atom of -1, in the place where connectcolor puts its
    // color.
    if (a.hidden)
        atom_setlong(&ends.emplace_back(), -1);
    connect(a, std::move(ends));
}

void script_connectcolor(const Arguments& a) {
    if (!can_connect(a))
        return;
    std::vector<atom> ends = ends_of(a);
    ends.push_back(a.atoms[4]);
    connect(a, std::move(ends));
}

void script_disconnect(const Arguments& a) {
    std::vector<atom> ends = ends_of(a);
    // Here, too, 0 is success. Only then is the outlet told that its cords differ.
    if (jpatcher_disconnect(a.x, "disconnect"_sym, (long)ends.size(), ends.data()))
        return error("script disconnect: connection not found");
    tell_outlet(a.box(0), a.number(1));
}

// --- Messages to a box

[[gnu::always_inline]] inline void jpatcher_sendmessage(void* target, long count, atom* atoms) {
    // Chooses the message by the first atom: "set 5" sends set with one atom, a lone 5 sends int,
    // a lone 5. sends float, and "5 6" sends list with both. An empty message, or one that begins
    // with another type, is dropped.
    if (count < 1)
        return;
    symbol* selector = ps_list;
    if (atoms->type == ATYPE_SYM) {
        selector = atoms++->value.as_sym;
        --count;
    } else if (atoms->type != ATYPE_LONG && atoms->type != ATYPE_FLOAT) {
        return;
    } else if (count == 1) {
        selector = atoms->type == ATYPE_LONG ? ps_int : ps_float;
    }
    send_quickly(target, selector, count, atoms);
}

// Goes to the object that firstin names, or to the box when there is none, while "sendbox"
// addresses the box in each case.
[[gnu::always_inline]] inline void script_send(const Arguments& a) {
    if (_jbox* const box = find_again(a, 0))
        jpatcher_sendmessage(box->firstin ? (void*)box->firstin : box, a.count - 1, a.atoms + 1);
}

void script_sendbox(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        jpatcher_sendmessage(box, a.count - 1, a.atoms + 1);
}

// --- Places and looks

void place(_jbox* box, double x, double y) {
    const _pt corner{x, y};
    jbox_set_patching_position(box, &corner);
}

void script_move(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        place(box, (double)a.number(1), (double)a.number(2));
}

// Relative to where the box is now: a box at x = 20 with an offset of 5 moves to 25, and again to
// 30 the next time.
void script_offset(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        place(box, box->patching_rect.x + (double)a.number(1),
              box->patching_rect.y + (double)a.number(2));
}

void script_offsetfrom(const Arguments& a) {
    _jbox *const box = a.box(0), *const reference = a.box(1);
    if (!box || !reference)
        return;
    const _rect& r = reference->patching_rect;
    // The third atom picks the corner to measure from: 0 the top left, anything else the bottom
    // right. With a reference at 100, 50 of 60 by 20, a 1 and the offsets 5 and 10 give 165, 80.
    // The corner is a copy, so a box may be its own reference.
    const _pt anchor = a.number(2) ? _pt{r.x + r.width, r.y + r.height} : _pt{r.x, r.y};
    place(box, anchor.x + (double)a.number(3), anchor.y + (double)a.number(4));
}

void script_size(const Arguments& a) {
    const _size size{(double)a.number(1), (double)a.number(2)};
    if (_jbox* const box = a.box(0))
        jbox_set_patching_size(box, &size);
}

// Function and value are fixed by the template, so that pairs such as "hide" and "show" fit into
// the table as plain functions.
template <long (*set)(void*, char), char value> void script_set(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        set(box, value);
}

void script_background(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        jbox_set_background(box, a.number(1) != 0);
}

void script_bringtofront(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        object_method(box, "bringtofront"_sym);
}

void script_sendtoback(const Arguments& a) {
    if (_jbox* const box = a.box(0))
        object_method(box, "sendtoback"_sym);
}

// --- Copies

// The box that a message would make, as "replace" takes it: {"boxes": [{"box": ...}]}. The
// caller's.
_dictionary* describe_new(const Arguments& a) {
    symbol* const classname = a.name(1);
    _dictionary* const all = new_record();
    if (!all)
        return nullptr;
    jpatcher_appendappversiontodictionary(all);
    // These two are described without making a box; other messages build their box in ways of
    // their own, so it has to be made, written down and deleted.
    if (classname == "newex"_sym || classname == "newobj"_sym) {
        _dictionary *const wrapper = new_record(), *const box = new_record();
        if (wrapper && add_record(wrapper, "box"_sym, box)) {
            // jnewobj_stdargs finds the patcher in the dictionary. It is only referred to, and the
            // entry is deleted right after, so the description doesn't carry a pointer to the
            // patcher.
            dictionary_appendobject_flags(box, common_sym(hash_P), a.x, KFLAG_REF);
            jnewobj_stdargs(box, "newex"_sym, a.count - 2, a.atoms + 2);
            dictionary_deleteentry(box, common_sym(hash_P));
            dictionary_appendsym(box, "zubclass"_sym, "newobj"_sym);
            atom record;
            atom_setobj(&record, wrapper);
            add_records(all, "boxes"_sym, 1, &record);
            return all;
        }
        object_free(wrapper);
    } else if (_jbox* const made = make_box(a.x, a.name(0), classname, a.count - 2, a.atoms + 2)) {
        atom box;
        atom_setobj(&box, made);
        // The box must be written before it is deleted, as the description comes from it.
        jpatcher_appendboxestodictionary(a.x, all, 1, &box);
        jpatcher_deleteobj(a.x, made);
        return all;
    }
    // Both ways of failing end here, so a null result leaves nothing to free.
    object_free(all);
    return nullptr;
}

// Puts the replacement in front of the boxes: one dictionary and two boxes make three atoms.
// Without boxes or a controller nothing happens. The replacement stays the caller's.
void replace(_jpatcher* x, _dictionary* replacement, const std::vector<atom>& boxes) {
    std::vector<atom> atoms(1);
    atom_setobj(atoms.data(), replacement);
    atoms.insert(atoms.end(), boxes.begin(), boxes.end());
    if (boxes.empty() || !x->controller)
        return;
    const KeptPatcher stays(x);
    const WalkedPatcher walked(x);
    openeditors_leave(x, (long)boxes.size(), boxes.data());
    // Leaving the editors may have freed the patcher, whose controller is read next.
    if (!walked.there())
        return;
    const SamePorts ports((jpatchercontroller*)x->controller);
    jpatcher_replace(x, "replace"_sym, (long)atoms.size(), atoms.data());
}

// Holds ids, not boxes, so the atoms stay harmless to keep when a box goes. Names without a box
// and atoms that aren't symbols are left out, so the result can be shorter than the message, or
// empty.
std::vector<atom> named_boxes(const Arguments& a, long first) {
    std::vector<atom> boxes;
    for (long i = first; i < a.count; ++i)
        if (_jbox* const box = a.atoms[i].type == ATYPE_SYM ? a.box(i) : nullptr)
            atom_setsym(&boxes.emplace_back(), box->id);
    return boxes;
}

void jpatcher_script_replace(const Arguments& a) {
    const WalkedPatcher walked(a.x);
    // The box is looked up first, so that an unknown name makes nothing.
    _dictionary* const made = a.box(0) ? describe_new(a) : nullptr;
    if (!made)
        return;
    // Describing may have made and deleted a box, which can run any object's code, so the old one
    // is looked up again.
    if (_jbox* const old = walked.there() ? a.box(0) : nullptr) {
        // Declared outside the condition, since it must live until replace() is done.
        std::optional<Passage> passage; // as if somebody had typed it
        if (_dictionary* const box = first_box(made); passage_issamepart(old, box)) {
            passage.emplace(Road::typed);
            passage_take(old, box);
        }
        std::vector<atom> boxes(1);
        atom_setsym(boxes.data(), old->id);
        replace(a.x, made, boxes);
    }
    object_free(made);
}

void script_pastereplace(const Arguments& a) {
    atom box;
    atom_setobj(&box, a.box(0));
    const WalkedPatcher walked(a.x);
    openeditors_takefrom(a.x, 1, &box);
    // The editors may have changed the patcher, so the original is looked up anew and the earlier
    // pointer isn't used again.
    _jbox* const original = walked.there() ? a.box(0) : nullptr;
    _dictionary* const copy = original ? new_record() : nullptr;
    if (!copy)
        return;
    atom_setobj(&box, original);
    jpatcher_appendboxestodictionary(a.x, copy, 1, &box);
    jpatcher_appendappversiontodictionary(copy);
    std::vector<atom> boxes = named_boxes(a, 1);
    // The original never replaces itself: "pastereplace a a b" changes only b. If nothing else is
    // left, replace() returns at once.
    std::erase_if(boxes, [=](const atom& each) { return each.value.as_sym == original->id; });
    replace(a.x, copy, boxes);
    object_free(copy);
}

void script_duplicate(const Arguments& a) {
    const std::vector<atom> boxes = named_boxes(a, 0);
    auto* const controller = (jpatchercontroller*)a.x->controller;
    if (boxes.empty() || !controller)
        return;
    // Has to live until the function ends, so that it covers the duplication.
    const WithoutSteps unrecorded(controller);
    jpatchercontroller_duplicateboxes(controller, (long)boxes.size(), boxes.data());
}

// --- The commands

constexpr int8_t sym = ATYPE_SYM, integer = ATYPE_LONG, real = ATYPE_FLOAT;

struct scriptcommand {
    symbol* name;
    void (*run)(const Arguments& a);
    // The array must keep room for the closing 0, so five types are the most. The entries that a
    // row doesn't give are 0.
    int8_t types[6]; // of the first atoms, up to a 0; more may follow
};

// An integer isn't taken for a float, nor the other way round.
bool jpatcher_script_validate_args(long count, const atom* atoms, const int8_t* types) {
    for (; *types; ++types, ++atoms, --count)
        if (count < 1 || atoms->type != *types)
            return false;
    return true;
}

// Rows of one name are tried in their order, and the types choose between them. "newdefault" has
// three: two integers, two floats or no place. "newdefault foo 20 30. metro" mixes them and fits
// none.
const auto& commands() {
    static const scriptcommand all[] = {
        {"send"_sym, script_send, {sym}},
        {"sendbox"_sym, script_sendbox, {sym}},
        {"new"_sym, script_new, {sym, sym}},
        {"newobject"_sym, script_newobject, {sym}},
        {"newdefault"_sym, script_newdefault, {sym, integer, integer, sym}},
        {"newdefault"_sym, script_newdefault, {sym, real, real, sym}},
        {"newdefault"_sym, script_newdefault, {sym, sym}},
        {"class"_sym, script_class, {sym, sym}},
        {"nth"_sym, script_nth, {sym, sym, integer}},
        {"connect"_sym, script_connect, {sym, integer, sym, integer}},
        {"connectcolor"_sym, script_connectcolor, {sym, integer, sym, integer, integer}},
        {"disconnect"_sym, script_disconnect, {sym, integer, sym, integer}},
        {"delete"_sym, script_delete, {sym}},
        {"move"_sym, script_move, {sym, integer, integer}},
        {"offset"_sym, script_offset, {sym, integer, integer}},
        {"hide"_sym, script_set<jbox_set_hidden, 1>, {sym}},
        {"show"_sym, script_set<jbox_set_hidden, 0>, {sym}},
        {"ignoreclick"_sym, script_set<jbox_set_ignoreclick, 1>, {sym}},
        {"respondtoclick"_sym, script_set<jbox_set_ignoreclick, 0>, {sym}},
        {"bringtofront"_sym, script_bringtofront, {sym}},
        {"sendtoback"_sym, script_sendtoback, {sym}},
        {"background"_sym, script_background, {sym, integer}},
        {"size"_sym, script_size, {sym, integer, integer}},
        {"offsetfrom"_sym, script_offsetfrom, {sym, sym, integer, integer, integer}},
        {"replace"_sym, jpatcher_script_replace, {sym, sym}},
        {"pastereplace"_sym, script_pastereplace, {sym, sym}},
        {"duplicate"_sym, script_duplicate, {sym}},
    };
    return all;
}

void run_command(_jpatcher* x, long count, atom* atoms) {
    const bool hidden = atoms->value.as_sym == "hidden"_sym;
    // "hidden new foo newex" has 4 atoms: the count drops to 3 and atoms moves on to "new".
    // "hidden" alone, or before a number, ends here.
    if (hidden && (--count < 1 || (++atoms)->type != ATYPE_SYM))
        return;
    const symbol* const name = atoms->value.as_sym;
    // The first row that fits runs, with the command's name taken off. If none fits, the message
    // is ignored without an error.
    for (const scriptcommand& each : commands())
        if (each.name == name && jpatcher_script_validate_args(count - 1, atoms + 1, each.types))
            return each.run({x, count - 1, atoms + 1, hidden});
}

} // namespace

// A plain "send" goes straight to its function, without Scripted and the search through the table.
// The test for a symbol after it repeats what the table asks, since script_send reads that atom
// unchecked. "hidden send" takes the longer way.
void jpatcher_script(_jpatcher* x, symbol*, long count, atom* atoms) {
    main_thread_only();
    if (count < 1 || atoms->type != ATYPE_SYM)
        return;
    // People play with "send": it shouldn't wait for the others.
    if (atoms->value.as_sym == common_sym(send) && count > 1 && atoms[1].type == ATYPE_SYM)
        return script_send({x, count - 1, atoms + 1, false});
    // Lives until the command has run, so that it covers all that the command does.
    const Scripted scripted;
    run_command(x, count, atoms);
}

void jpatcher_forceboxname(_jpatcher* x, _jbox* box, symbol* name) {
    main_thread_only();
    _jbox* const holder = jpatcher_getnamedbox(x, name);
    // Another box with this name loses it first, so that the name leads to one box. If the box has
    // it already, nothing is cleared.
    if (holder && holder != box)
        jbox_set_varname(holder, ps_);
    jbox_set_varname(box, name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
