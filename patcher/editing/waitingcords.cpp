#include "patcher/editing/waitingcords.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "patcher/names/monikers.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"

#include <algorithm>
#include <list>
#include <set>
#include <string>
#include <utility>
#include <vector>

bool has_numberedport(_jbox* box, bool outlet, long number) {
    return jbox_get_bogus(box) || number < (outlet ? jbox_numoutlets(box) : jbox_numinlets(box));
}

struct waitinglist {
    // In each of these a cord, which files the boxes at its ends show (see `file_of`), and a
    // `Kind`.
    std::list<Arguments> cords;
};

namespace {

struct end {
    symbol* box = nullptr;
    PortIds ports;
    long index = 0;
    symbol* port() const { return ports.empty() ? nullptr : ports[0]; } // if that is known
};

end end_of(_dictionary* line, symbol* key) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(line, key, &count, &atoms) || count < 2)
        return {};
    end found{atom_getsym(atoms), {}, (long)atom_getlong(atoms + 1)};
    for (long i = 2; i < count; ++i)
        found.ports.push_back(atom_getsym(atoms + i));
    return found;
}

bool has_port(const _jbox* box, bool outlets, const end& x) {
    if (!x.port())
        return has_numberedport((_jbox*)box, outlets, x.index);
    if (!jpatcher_is_patcher(box->firstin))
        return false;
    const std::vector<symbol*> ids = jbox_getportorder(box, outlets);
    return std::find(ids.begin(), ids.end(), x.port()) != ids.end();
}

bool has_file(const _jbox* box) {
    return jpatcher_is_patcher(box->firstin) && jpatcher_folder((const _jpatcher*)box->firstin);
}

// Empty when there is none. Null: no patcher is there.
symbol* name_of(const _jbox* box) {
    object* const shown = box ? box->firstin : nullptr;
    if (!jpatcher_is_patcher(shown))
        return nullptr;
    symbol* const name = ((const _jpatcher*)shown)->filename;
    return name ? name : ps_;
}

// An embedded patcher may have other ports than the file that it came from, or than another one
// from there: its number, with a stroke in front, which no file's name has.
symbol* file_of(const _jbox* box) {
    symbol* const name = name_of(box);
    const int64_t number = name && !has_file(box) ? own_number((const _jpatcher*)box->firstin) : 0;
    return number ? gensym(("/" + std::to_string(number)).c_str()) : name;
}

// With a stroke in front, too. Whoever types another text chooses its ports.
symbol* object_in(const _jbox* box) {
    if (!box->firstin)
        return nullptr;
    std::string text = std::string("/") + object_classname(box->firstin)->name;
    if (box->text && isnewex((void*)box))
        text += " " + message_text(box->text->count, box->text->atoms);
    return gensym(text.c_str());
}

enum class Kind : long {
    plain,
    recorded, // a step inside one of the boxes makes it again
    forother, // than the boxes where it was: by their numbers, where ports have no ids
};

Kind kind_of(const Arguments& cord) {
    return cord.count() > 3 ? Kind(atom_getlong(cord.data() + 3)) : Kind::plain;
}

// The box may show another file by now, with a port of the same id. One that was embedded since
// goes on. Where the port was gone already, only its ids tell whether it was in a file.
bool shows_file(const _jbox* box, const end& x, const atom& file) {
    symbol* const wanted = file.value.as_sym;
    if (!x.port())
        return !wanted || wanted == name_of(box) || wanted == object_in(box);
    return wanted ? wanted == file_of(box) || wanted == name_of(box)
                  : x.ports.size() > 1 || !has_file(box);
}

struct cordends {
    end from, to;
    _jbox *source, *destination; // null where the box has gone
};

cordends ends_of(_jpatcher* patcher, const Arguments& cord) {
    _dictionary* const line = cord.count() ? dictionary_in(cord.data(), "patchline"_sym) : nullptr;
    if (!line)
        return {};
    const end from = end_of(line, "source"_sym), to = end_of(line, "destination"_sym);
    return {from, to, jpatcher_getboxfromid(patcher, from.box),
            jpatcher_getboxfromid(patcher, to.box)};
}

// The port has gone from an embedded patcher that is still there.
bool was_embedded(const _jbox* box, const end& x) {
    return x.ports.size() == 1 && jpatcher_is_patcher(box->firstin) && !has_file(box);
}

// Of the boxes that are known to be those of the cord.
enum class Files { all, ofports, none };

Arguments with_files(_jpatcher* patcher, const Arguments& cord, Files known) {
    const cordends ends = ends_of(patcher, cord);
    const auto file = [known](const _jbox* box, bool outlets, const end& x) {
        return box && (known == Files::all || (known == Files::ofports &&
                                               (has_port(box, outlets, x) || was_embedded(box, x))))
                   ? file_of(box)
                   : nullptr;
    };
    return Arguments()
        .add_copies(1, cord.data())
        .add(file(ends.source, true, ends.from))
        .add(file(ends.destination, false, ends.to));
}

enum class Cord { waits, there, made };

// A patcher with a file of its own doesn't tell the one around it that something has changed.
Cord come_back(const ObjectWatch& watched, const Arguments& cord) {
    auto* const patcher = (_jpatcher*)watched.x;
    const auto [from, to, source, destination] = ends_of(patcher, cord);
    const auto fits = [&cord](const _jbox* box, bool outlets, const end& x, const atom& file) {
        if (box && kind_of(cord) == Kind::forother && !jpatcher_is_patcher(box->firstin))
            return has_numberedport((_jbox*)box, outlets, x.index);
        return box && has_port(box, outlets, x) && shows_file(box, x, file);
    };
    if (!fits(source, true, from, cord.data()[1]) || !fits(destination, false, to, cord.data()[2]))
        return Cord::waits;
    const long outlet = jbox_findport(source, true, from.ports, from.index);
    if (jpatcher_getpatchline(patcher, source, outlet, destination,
                              jbox_findport(destination, false, to.ports, to.index)))
        return Cord::there;
    const bool marks = has_file(source) || has_file(destination);
    const ObjectWatch sender(source); // objects hear of the cord, and may free anything
    atom made;
    jpatcher_newpatchline(patcher, "newpatchline"_sym, 1, (atom*)cord.data(), &made);
    if (!watched || !sender)
        return Cord::made;
    if (!atom_getobj(&made))
        return Cord::waits; // another box may have the id for now
    if (marks)
        mark_edited(patcher);
    outlet_notify(jbox_getoutlet(source, outlet));
    return Cord::made;
}

bool is_same(const end& a, const end& b) {
    return a.box == b.box && (a.port() && b.port() ? a.port() == b.port() : a.index == b.index);
}

// Whose outlet and inlet these are.
struct ends {
    end from, to;
    bool operator==(const ends& other) const {
        return is_same(from, other.from) && is_same(to, other.to);
    }
};

ends ends_in(const atom* cord) {
    _dictionary* const line = dictionary_in(cord, "patchline"_sym);
    return {end_of(line, "source"_sym), end_of(line, "destination"_sym)};
}

ends ends_named(_dictionary* moniker) {
    const auto named = [moniker](symbol* box, bool outlet, symbol* number) {
        end found{nullptr, port_in(moniker, outlet), 0};
        dictionary_getsym(moniker, box, &found.box);
        dictionary_getlong(moniker, number, &found.index);
        return found;
    };
    return {named("box1"_sym, true, "outletnum"_sym), named("box2"_sym, false, "inletnum"_sym)};
}

ends ends_of(const _jpatchline* line) {
    const auto end_at = [](const _jbox* box, bool outlet, long port) {
        return box ? end{box->id, jbox_getportids(box, outlet, port), port} : end();
    };
    return {end_at(line->box1, true, line->outletnum), end_at(line->box2, false, line->inletnum)};
}

void drop_cord(invocation* step, const ends& cord) {
    const long count = std::exchange(step->count, 1);
    for (long i = 1; i < count; ++i)
        if (ends_in(step->atoms + i) == cord)
            object_free(atom_getobj(step->atoms + i));
        else
            step->atoms[step->count++] = step->atoms[i];
}

// Calls `act` with what brings the port back, and its cords around the patcher with it, and with
// the messages among which that is.
template <class Act> void each_inside(const jpatchercontroller* x, const end& port, Act act) {
    _jbox* const box = port.port() ? jpatcher_getboxfromid(x->patcher, port.box) : nullptr;
    auto* const inner = box ? (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box, 0) : nullptr;
    if (!inner)
        return;
    const undomanager* const undo = ((const jpatchercontroller*)inner->controller)->undo;
    for (const _linklist* const stack : {undo->undostack, undo->redostack})
        for (const linklistelem* e = stack->head; e; e = e->next) {
            const auto* const command = (const undoable_command*)e->thing;
            for (const _linklist* const list : {command->do_list, command->undo_list})
                for (const linklistelem* each = list->head; each; each = each->next)
                    if (auto* const made = (invocation*)each->thing;
                        made->message == "newoutercords"_sym &&
                        atom_getsym(made->atoms) == port.port())
                        act(made, list);
        }
}

} // namespace

struct WaitingCords::Before {
    std::list<Arguments> cords;

    // Whether another port than before has this number.
    static bool isOther(const _jbox* box, bool outlets, const end& x) {
        return jbox_findport(box, outlets, x.ports, x.index) != x.index;
    }
    // Reading makes the cords again by the numbers of their ports. Keeps the records of those that
    // are missing, or were at another port.
    void removeStrayed(_jpatcher* patcher, const symbol* id) {
        cords.remove_if([=](const Arguments& cord) {
            const auto [from, to, source, destination] = ends_of(patcher, cord);
            if (!source || !destination)
                return true;
            _jpatchline* const line =
                jpatcher_getpatchline(patcher, source, from.index, destination, to.index);
            const bool strayed = (from.box == id && isOther(source, true, from)) ||
                                 (to.box == id && isOther(destination, false, to));
            if (line && strayed)
                object_free(line);
            return line && !strayed;
        });
    }
};

WaitingCords::WaitingCords(_jbox* holder)
    : patcher(holder ? (void*)holder->patcher : nullptr), id(holder ? holder->id : nullptr),
      before(std::make_unique<Before>()) {
    if (!patcher)
        return;
    std::vector<atom> lines;
    jbox_applytolines(
        holder,
        (method) +
            [](_jpatchline* line, std::vector<atom>* all) {
                if (line->box1 && line->box2)
                    atom_setobj(&all->emplace_back(), line);
            },
        &lines);
    const auto* const x = (jpatchercontroller*)((_jpatcher*)patcher.x)->controller;
    for (const atom& line : lines)
        before->cords.push_back(describe_lines(x, 1, &line));
}

WaitingCords::~WaitingCords() {
    if (!patcher)
        return;
    auto* const around = (_jpatcher*)patcher.x;
    auto* const x = (jpatchercontroller*)around->controller;
    before->removeStrayed(around, id);
    if (!x->waiting)
        x->waiting = new waitinglist;
    std::list<Arguments> cords;
    for (const Arguments& each : before->cords)
        cords.push_back(with_files(around, each, Files::all));
    cords.splice(cords.end(), x->waiting->cords);
    cords.remove_if([&](const Arguments& cord) {
        if (!patcher) // an object may do anything when it gets a cord
            return true;
        const cordends ends = ends_of(around, cord);
        return (ends.from.box == id || ends.to.box == id) &&
               come_back(patcher, cord) != Cord::waits;
    });
    if (patcher)
        x->waiting->cords.splice(x->waiting->cords.end(), cords);
}

void mark_edited(_jpatcher* around) {
    const _jpatcher* const document = owner_of_file(around);
    if (!document->box || document->editedabstraction)
        jpatcher_set_dirty(around, 1);
}

bool lacks_port(const jpatchercontroller* x, const atom* cord) {
    const auto [from, to] = ends_in(cord);
    const _jbox *const source = jpatcher_getboxfromid(x->patcher, from.box),
                       *const destination = jpatcher_getboxfromid(x->patcher, to.box);
    return source && destination &&
           (!has_port(source, true, from) || !has_port(destination, false, to));
}

static void forget(const jpatchercontroller* x, const ends& cord) {
    if (x->waiting)
        x->waiting->cords.remove_if(
            [&](const Arguments& each) { return ends_in(each.data()) == cord; });
}

void wait_on(jpatchercontroller* x, Arguments&& cord) {
    forget(x, ends_in(cord.data()));
    if (!x->waiting)
        x->waiting = new waitinglist;
    x->waiting->cords.push_back(std::move(cord));
}

static void let_wait(jpatchercontroller* x, const atom* cord, Kind kind) {
    wait_on(x, with_files(x->patcher, Arguments().add_copies(1, cord),
                          kind == Kind::forother ? Files::none : Files::ofports)
                   .add(long(kind)));
}

void let_wait(jpatchercontroller* x, const atom* cord) {
    let_wait(x, cord, Kind::plain);
}

static symbol* came_since() {
    return "##since##"_sym;
}

void let_waitforother(jpatchercontroller* x, const invocation* cords, const invocation* known) {
    std::vector<ends> before;
    for (long i = 0; known && i < known->count; ++i)
        if (!atomisdictionary(known->atoms + i) ||
            !dictionary_hasentry((_dictionary*)known->atoms[i].value.as_obj, came_since()))
            before.push_back(ends_in(known->atoms + i));
    for (long i = 0; i < cords->count; ++i)
        if (const ends cord = ends_in(cords->atoms + i);
            (cord.from.port() || cord.to.port()) &&
            std::find(before.begin(), before.end(), cord) == before.end()) {
            let_wait(x, cords->atoms + i, Kind::forother);
            dictionary_appendlong((_dictionary*)atom_getobj(cords->atoms + i), came_since(), 1);
        }
}

void let_waitoutside(const jpatchercontroller* x, const Arguments& cords) {
    auto* const outer = (jpatchercontroller*)((_jpatcher*)x->patcher->box->patcher)->controller;
    for (long i = 1; i < cords.count(); ++i)
        let_wait(outer, cords.data() + i, Kind::recorded);
}

void leave_tosteps(const jpatchercontroller* x, long count, const atom* boxes) {
    if (!x->waiting || x->waiting->cords.empty())
        return;
    std::set<const symbol*> ids;
    for (long i = 0; i < count; ++i)
        if (const _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i))
            ids.insert(box->id);
    x->waiting->cords.remove_if([&](const Arguments& each) {
        const auto [from, to] = ends_in(each.data());
        return kind_of(each) == Kind::recorded && (ids.contains(from.box) || ids.contains(to.box));
    });
}

_jpatchline* present_cord(const jpatchercontroller* x, const atom* cord) {
    const auto [from, to] = ends_in(cord);
    _jbox *const source = jpatcher_getboxfromid(x->patcher, from.box), *const destination =
                                                                           jpatcher_getboxfromid(
                                                                               x->patcher, to.box);
    return source && destination
               ? jpatcher_getpatchline(
                     x->patcher, source, jbox_findport(source, true, from.ports, from.index),
                     destination, jbox_findport(destination, false, to.ports, to.index))
               : nullptr;
}

bool is_waiting(const jpatchercontroller* x, const atom* cord) {
    return x->waiting && std::any_of(x->waiting->cords.begin(), x->waiting->cords.end(),
                                     [wanted = ends_in(cord)](const Arguments& each) {
                                         return ends_in(each.data()) == wanted;
                                     });
}

static symbol* waits_already() {
    return "##waits##"_sym;
}

void keep_waiting(const atom* cord, bool waits) {
    auto* const d = (_dictionary*)cord->value.as_obj;
    forget_entries(d, {waits_already()});
    if (waits)
        dictionary_appendlong(d, waits_already(), 1);
}

bool keeps_waiting(const atom* cord) {
    return atomisdictionary(cord) &&
           dictionary_hasentry((_dictionary*)cord->value.as_obj, waits_already());
}

Owned<_dictionary> take_waitingcord(const jpatchercontroller* x, const atom* cord) {
    const ends wanted = ends_in(cord);
    if (!x->waiting)
        return nullptr;
    std::list<Arguments>& cords = x->waiting->cords;
    const auto found = std::find_if(cords.begin(), cords.end(), [&](const Arguments& each) {
        return ends_in(each.data()) == wanted;
    });
    if (found == cords.end())
        return nullptr;
    Owned<_dictionary> record(dictionary_clone((_dictionary*)found->data()->value.as_obj));
    cords.erase(found);
    return record;
}

static bool has_cordfor(const jpatchercontroller* x, const symbol* box, const symbol* port) {
    const auto is_meant = [=](const end& each) {
        return each.box == box && (!port || each.port() == port);
    };
    return x->waiting && std::ranges::any_of(x->waiting->cords, [&](const Arguments& cord) {
               const auto [from, to, source, destination] = ends_of(x->patcher, cord);
               return (is_meant(from) && destination && has_port(destination, false, to)) ||
                      (is_meant(to) && source && has_port(source, true, from));
           });
}

bool is_awaited(const jpatchercontroller* x, const symbol* box) {
    const _jbox* const holder = x->patcher->box;
    const auto* const outer =
        holder && holder->patcher
            ? (const jpatchercontroller*)((const _jpatcher*)holder->patcher)->controller
            : nullptr;
    return has_cordfor(x, box, nullptr) || (outer && has_cordfor(outer, holder->id, box));
}

std::vector<Arguments> waiting_cords(const jpatchercontroller* x) {
    std::vector<Arguments> all;
    if (x->waiting)
        for (const Arguments& each : x->waiting->cords)
            all.push_back(Arguments().add_copies(each.count(), each.data()));
    return all;
}

// Its boxes were packed while it waited, which can be undone.
static void forget_around(const _jpatcher* inner, const ends& cord) {
    while (auto* const around = (_jpatcher*)jpatcher_getparentpatcher((void*)inner)) {
        if (!jpatcher_getboxfromid(around, cord.from.box) &&
            !jpatcher_getboxfromid(around, cord.to.box))
            forget((const jpatchercontroller*)around->controller, cord);
        inner = around;
    }
}

static void forget_everywhere(const jpatchercontroller* x, const ends& cord) {
    forget(x, cord);
    forget_around(x->patcher, cord);
    for (const end& port : {cord.from, cord.to})
        each_inside(x, port, [&](invocation* made, const _linklist*) { drop_cord(made, cord); });
}

void forget_waitingcord(const jpatchercontroller* x, const atom* moniker) {
    if (atomisdictionary(moniker))
        forget_everywhere(x, ends_named((_dictionary*)moniker->value.as_obj));
}

void forget_cord(const jpatchercontroller* x, const _jpatchline* line) {
    if (const ends cord = ends_of(line); cord.from.port() || cord.to.port())
        forget_everywhere(x, cord);
}

void change_waitingcord(const jpatchercontroller* x, const atom* moniker,
                        const std::function<void(_dictionary*, const _linklist*)>& change) {
    if (!atomisdictionary(moniker))
        return;
    const ends cord = ends_named((_dictionary*)moniker->value.as_obj);
    const auto try_change = [&](const atom* record, const _linklist* messages) {
        if (_dictionary* const line = dictionary_in(record, "patchline"_sym);
            line && ends_in(record) == cord)
            change(line, messages);
    };
    if (x->waiting)
        for (const Arguments& each : x->waiting->cords)
            try_change(each.data(), nullptr);
    for (const end& port : {cord.from, cord.to})
        each_inside(x, port, [&](const invocation* made, const _linklist* messages) {
            for (long i = 1; i < made->count; ++i)
                try_change(made->atoms + i, messages);
        });
}

// Another box has got the id of the port's: the step that made it brings the port and its cord
// back.
static bool is_replaced(_jpatcher* patcher, const Arguments& cord) {
    const cordends ends = ends_of(patcher, cord);
    const auto replaced = [](const _jbox* holder, bool outlets, const end& x) {
        return holder && x.port() && jpatcher_is_patcher(holder->firstin) &&
               jpatcher_getboxfromid(holder->firstin, x.port()) && !has_port(holder, outlets, x);
    };
    return kind_of(cord) == Kind::recorded &&
           (replaced(ends.source, true, ends.from) || replaced(ends.destination, false, ends.to));
}

static void make_waiting(const ObjectWatch& patcher) {
    auto* const x = patcher.x ? (jpatchercontroller*)((_jpatcher*)patcher.x)->controller : nullptr;
    if (!x || !x->waiting)
        return;
    std::list<Arguments> cords = std::exchange(x->waiting->cords, {});
    cords.remove_if([&](const Arguments& each) {
        return !patcher.x || is_replaced((_jpatcher*)patcher.x, each) ||
               come_back(patcher, each) != Cord::waits;
    });
    if (patcher.x)
        x->waiting->cords.splice(x->waiting->cords.end(), cords);
}

void make_waitingcords(const jpatchercontroller* x) {
    const ObjectWatch inner(x->patcher), outer(jpatcher_getparentpatcher(x->patcher));
    make_waiting(inner);
    make_waiting(outer);
}

static constexpr const char* file_keys[] = {"source", "destination"};

void waitingcords_keep(const _jpatcher* x, _dictionary* d) {
    const auto* const controller = (const jpatchercontroller*)x->controller;
    std::vector<atom> all;
    if (controller && controller->waiting)
        for (const Arguments& each : controller->waiting->cords) {
            _dictionary* const record = new_record();
            add_record(record, "cord"_sym,
                       dictionary_clone((_dictionary*)each.data()->value.as_obj));
            for (int i = 0; i < 2; ++i)
                if (symbol* const file = each.data()[1 + i].value.as_sym)
                    dictionary_appendsym(record, gensym(file_keys[i]), file);
            atom_setobj(&all.emplace_back(), record);
        }
    if (!all.empty())
        add_records(d, "##waitingcords##"_sym, (long)all.size(), all.data());
}

void waitingcords_bringback(const _jpatcher* x, _dictionary* d) {
    auto* const controller = (jpatchercontroller*)x->controller;
    for (_dictionary* const record : dictionaries_in(d, "##waitingcords##"_sym)) {
        _dictionary* const cord = dictionary_in(record, "cord"_sym);
        if (!controller || !cord)
            continue;
        symbol* files[2] = {nullptr, nullptr};
        for (int i = 0; i < 2; ++i)
            dictionary_getsym(record, gensym(file_keys[i]), &files[i]);
        wait_on(controller,
                Arguments().add_owned(dictionary_clone(cord)).add(files[0]).add(files[1]));
    }
}

// --- In the document's file

static symbol* awaited() {
    return "awaited"_sym;
}

static bool has_end(const _jbox* box, bool outlet, const end& x) {
    return has_numberedport((_jbox*)box, outlet, jbox_findport(box, outlet, x.ports, x.index));
}

// Whether nothing is missing for it but ports that the same file or object may have another time.
static bool may_comeback(_jpatcher* x, const Arguments& cord) {
    const auto [from, to, source, destination] = ends_of(x, cord);
    if (!source || !destination)
        return false;
    const auto may_come = [](const _jbox* box, const end& x, const atom& shown) {
        return shown.value.as_sym && (has_file(box) || !jpatcher_is_patcher(box->firstin)) &&
               shows_file(box, x, shown);
    };
    const bool begins = has_end(source, true, from), ends = has_end(destination, false, to);
    return !(begins && ends) && (begins || may_come(source, from, cord.data()[1])) &&
           (ends || may_come(destination, to, cord.data()[2]));
}

bool await_port(const _jpatcher* x, const atom* cord) {
    auto* const controller = (jpatchercontroller*)x->controller;
    const auto [from, to, source, destination] =
        ends_of((_jpatcher*)x, Arguments().add_copies(1, cord));
    if (!controller || !source || !destination)
        return false;
    const auto shown = [](const _jbox* box, bool outlet, const end& x) -> symbol* {
        if (!has_file(box) && has_end(box, outlet, x))
            return nullptr; // any other object will do there
        return jpatcher_is_patcher(box->firstin) ? file_of(box) : object_in(box);
    };
    Arguments all = Arguments()
                        .add_copies(1, cord)
                        .add(shown(source, true, from))
                        .add(shown(destination, false, to));
    const bool waits = may_comeback((_jpatcher*)x, all);
    if (waits)
        wait_on(controller, std::move(all));
    return waits;
}

bool was_awaited(const atom* cord) {
    _dictionary* const line = dictionary_in(cord, "patchline"_sym);
    return line && dictionary_hasentry(line, awaited());
}

std::vector<atom> awaited_cords(const _jpatcher* x) {
    std::vector<atom> all;
    const auto* const controller = (const jpatchercontroller*)x->controller;
    if (controller && controller->waiting)
        for (const Arguments& each : controller->waiting->cords)
            if (may_comeback((_jpatcher*)x, each)) {
                _dictionary* const record =
                    dictionary_clone((_dictionary*)each.data()->value.as_obj);
                dictionary_appendlong(dictionary_in(record, "patchline"_sym), awaited(), 1);
                atom_setobj(&all.emplace_back(), record);
            }
    return all;
}

void forget_waitingcords(jpatchercontroller* x) {
    delete x->waiting;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
