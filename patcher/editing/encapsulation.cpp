// Packing boxes into a new subpatcher, and unpacking one again. All cords stay: one that led into
// or out of the boxes goes through an inlet or an outlet.

#include "patcher/editing/encapsulation.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/moverecords.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/styles/namedstyles.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

// Swaps boxes for one box that holds them in a patcher of its own, or such a box for its contents.
// Both ways work on dictionary records: the boxes are copied to a dictionary, shifted to their new
// place, joined to rewritten cords, and then made again by messages to the editor. The live boxes
// and cords are read in full before the old objects are removed, since the pointers to them are of
// no use afterwards. Removing and making happen inside one transaction, and the checks that can
// refuse the edit come before it. Maps from old ids to new ones tie the records, cords, groups and
// waiting cords together.
constexpr double room = 60; // around the boxes in their new patcher
constexpr double port_size = 30, port_step = 36;
constexpr double port_room = 11; // on the new box, so that the mouse can aim at each
constexpr long bits = NEWOBJECTS_TOFRONT | NEWOBJECTS_SELECT;

namespace {
// One end of a cord. Whether `port` counts inlets or outlets depends on which end it is. The
// defaulted comparison makes it a key for maps and sets; its order goes by the box's address and
// says nothing about where the box lies.
struct End {
    _jbox* box;
    long port;
    auto operator<=>(const End&) const = default;
};

// A cord between a box that is packed and one that stays.
struct Crossing {
    _jpatchline* line;
    // True if the cord leads into the packed boxes, so that `to` is the packed end; otherwise
    // `from` is.
    bool in;
    End from, to;
    End shared; // by all that go through the same port of the new box
};

// Of the new box.
struct Port {
    End shared;
    using Place = std::tuple<double, double, long>;
    // Tuples compare by x, then y, then port number, so two cords that start at the same x still
    // get a fixed order.
    std::pair<Place, Place> place; // of the leftmost cord: its end inside, then the other
    std::set<End> ends;            // inside
    symbol* id = nullptr;          // of its box there
};
} // namespace

// --- Records

std::vector<_dictionary*> records_in(_dictionary* d, symbol* list, symbol* each) {
    std::vector<_dictionary*> records;
    for (_dictionary* const holder : dictionaries_in(d, list))
        if (_dictionary* const record = dictionary_in(holder, each))
            records.push_back(record);
    return records;
}

// Shifts the leading coordinates of a list of numbers, x at even places and y at odd ones. With dx
// -40 and dy 40, a rectangle 100 50 80 22 becomes 60 90 80 22. A missing entry, or one with fewer
// than two numbers, stays as it is.
static void add_numbers(_dictionary* d, symbol* key, double dx, double dy) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, key, &count, &atoms) || count < 2)
        return;
    // A copy, since the call below replaces the entry that `atoms` points into.
    std::vector<atom> moved(atoms, atoms + count);
    const long places = key == "midpoints"_sym ? count : 2; // a rectangle keeps its size
    for (long i = 0; i < places; ++i)
        atom_setfloat(&moved[(size_t)i], atom_getfloat(atoms + i) + (i % 2 ? dy : dx));
    dictionary_appendatoms(d, key, count, moved.data());
}

// Boxes and the corners of their cords have to move by the same amount, or bent cords would lose
// their shape.
void move_records(_dictionary* d, double dx, double dy) {
    for (_dictionary* const box : records_in(d, "boxes"_sym, "box"_sym))
        add_numbers(box, "patching_rect"_sym, dx, dy);
    for (_dictionary* const line : records_in(d, "lines"_sym, "patchline"_sym))
        add_numbers(line, "midpoints"_sym, dx, dy);
}

static void set_end(_dictionary* line, symbol* end, symbol* id, long port) {
    atom atoms[2];
    atom_setsym(atoms, id);
    atom_setlong(atoms + 1, port);
    dictionary_appendatoms(line, end, 2, atoms);
}

// The record's ownership passes to the dictionary around it, which the caller then owns.
Record wrapped(symbol* key, Record record) {
    Record around(dictionary_new());
    dictionary_appenddictionary(around.get(), key, record.release());
    return around;
}

// Behind those that are there.
static void append_records(_dictionary* d, symbol* list, std::vector<Record> records) {
    long count = 0;
    atom* atoms = nullptr;
    std::vector<atom> all;
    if (!dictionary_getatoms(d, list, &count, &atoms))
        for (long i = 0; i < count; ++i) // the old list frees its own
            atom_setobj(&all.emplace_back(),
                        dictionary_clone((_dictionary*)atom_getobj(atoms + i)));
    // From here on the list owns the new records, no longer the vector.
    for (Record& record : records)
        atom_setobj(&all.emplace_back(), record.release());
    if (!all.empty())
        dictionary_appendatoms(d, list, (long)all.size(), all.data());
}

// Gives null if the cord can't be turned into a record. Only the array is freed here; the
// dictionary in it goes to the caller.
static Record record_of(const jpatchercontroller* x, _jpatchline* line) {
    atom a, *made = nullptr;
    atom_setobj(&a, line);
    if (jpatcher_linestodictionaries(x->patcher, 1, &a, &made) || !made)
        return nullptr;
    Record record((_dictionary*)atom_getobj(made));
    sysmem_freeptr(made);
    return record;
}

// Its corners belong to the old way.
static Record record_without_corners(const jpatchercontroller* x, _jpatchline* line) {
    Record record = record_of(x, line);
    if (_dictionary* const d = dictionary_in(record.get(), "patchline"_sym))
        forget_entries(d, {"midpoints"_sym});
    return record;
}

// The atoms only borrow the records, which stay with the vector. Without records there is no
// message at all, even though the bits would be there to send.
static void send(jpatchercontroller* x, symbol* message, std::vector<Record>& records,
                 bool withbits) {
    std::vector<atom> atoms;
    if (withbits)
        atom_setlong(&atoms.emplace_back(), bits);
    for (const Record& record : records)
        atom_setobj(&atoms.emplace_back(), record.get());
    if (!records.empty())
        tell_editor(x, message, (long)atoms.size(), atoms.data());
}

// Selects the boxes, but not the cords. `ids` are old names and new ones, for boxes that refer to
// each other, as a preset does. Cords have the new ones.
static void make(jpatchercontroller* x, std::vector<Record>& boxes, std::vector<Record>& cords,
                 const BoxIds& ids = {}) {
    // The name changes apply only while the boxes are made. The patcher's own dictionary is put
    // back afterwards and the temporary one freed.
    _dictionary* const before = std::exchange(x->patcher->namechanges, dictionary_new());
    for (const auto& [old, id] : ids)
        jpatcher_appendnamechange(x->patcher, old, id);
    send(x, "newobjects"_sym, boxes, true);
    object_free(std::exchange(x->patcher->namechanges, before));
    // After the boxes, because the cords name them by id.
    send(x, "newlines"_sym, cords, false);
    if (x->view)
        object_attr_setvalueof(x->view, "selectedlines"_sym, 0, nullptr);
}

// --- Cords

std::vector<_jpatchline*> lines_of(const _jpatcher* patcher) {
    // Cords that lack a box at either end are left out, so callers can use both without a check.
    std::vector<_jpatchline*> all;
    for (const linklistelem* e = patcher->lines ? patcher->lines->head : nullptr; e; e = e->next)
        if (auto* const line = (_jpatchline*)e->thing; line && line->box1 && line->box2)
            all.push_back(line);
    std::reverse(all.begin(), all.end()); // the list has the newest first
    return all;
}

// Without a view, or if the placement can't be had, ports count as 10 apart: port 3 of a box at x
// 100 is then at 130. That is enough to sort them from left to right.
static double port_x(const End& end, bool outlet) {
    _rect port{};
    void* const view = jpatcher_get_firstview(end.box->patcher);
    if (!view || jbox_ioplacement(end.box, view, end.port, &port, nullptr, outlet))
        port.x = (double)end.port * 10;
    return end.box->patching_rect.x + port.x;
}

// --- Packing

static std::set<symbol*> used_ids(_dictionary* d) {
    std::set<symbol*> used;
    for (_dictionary* const box : records_in(d, "boxes"_sym, "box"_sym))
        if (symbol* id = nullptr; !dictionary_getsym(box, "id"_sym, &id))
            used.insert(id);
    return used;
}

// An outlet that leads to many of the boxes needs one inlet only, as do many outlets that lead to
// one inlet. All cords of an outlet take the same one of these two ways, so that what it sends
// arrives in the same order.
static void share_ports(std::vector<Crossing>& crossings) {
    // Two outlets into one inlet count 1/2 each, so both share by that inlet. One outlet into
    // three inlets counts 3 and shares by itself. If A leads to C and D, and B to C, then A counts
    // 1/2 + 1 = 1.5 and goes by itself, while B counts 1/2 and goes by C: two ports. Cords that
    // lead out are always shared by their outlet.
    std::map<End, int> sources;
    std::map<End, double> inlets; // how many each outlet would need; a shared one counts in parts
    for (const Crossing& each : crossings)
        ++sources[each.to];
    for (const Crossing& each : crossings)
        inlets[each.from] += 1. / sources[each.to];
    // The sum belongs to the outlet and not to the cord, which is what keeps all its cords on the
    // same way.
    for (Crossing& each : crossings)
        each.shared = each.in && inlets[each.from] <= 1 ? each.to : each.from;
}

// From left to right.
static std::vector<Port> ports_for(const std::vector<Crossing>& crossings, bool outlets) {
    // The flag tells whether the end is an outlet. The inner end of a cord that leads out is one,
    // and its outer end is an inlet; for cords that lead in it is the other way round.
    const auto place_of = [](const End& end, bool outlet) {
        return Port::Place(port_x(end, outlet), end.box->patching_rect.y, end.port);
    };
    std::map<End, Port> found;
    for (const Crossing& each : crossings) {
        // Each call takes one direction only: with `outlets` false, just the cords that lead in.
        if (each.in == outlets)
            continue;
        const End& inside = outlets ? each.from : each.to;
        const End& outside = outlets ? each.to : each.from;
        const std::pair place(place_of(inside, outlets), place_of(outside, !outlets));
        Port& port =
            found.try_emplace(each.shared, Port{each.shared, place, {}, nullptr}).first->second;
        // The port sits where its leftmost cord is, whatever the order in which the cords come.
        port.place = std::min(port.place, place);
        // A set, so that several outer cords to the same inner end make one cord inside.
        port.ends.insert(inside);
    }
    std::vector<Port> ports;
    for (auto& [shared, port] : found)
        ports.push_back(std::move(port));
    // The map was in order of addresses. The order made here becomes the port numbers on the new
    // box.
    std::sort(ports.begin(), ports.end(),
              [](const Port& a, const Port& b) { return a.place < b.place; });
    return ports;
}

// Adds a box for each port and its cords inside, and leaves the new ids in `ports`, where the
// outer cords look for them. `dx` takes the ports from the old patcher's coordinates to the new
// one's; `y` is already in the new ones.
static void add_ports(_dictionary* d, std::vector<Port>& ports, bool outlets, double dx, double y) {
    std::vector<Record> boxes, lines;
    const std::set<symbol*> used = used_ids(d); // packed boxes may be such ports themselves
    int number = 0;
    double least = 10;
    for (Port& port : ports) {
        const double place = std::get<0>(port.place.first);
        // Centred on its cord, but at least a step to the right of the port before, so that ports
        // don't overlap or change their order. With dx -40, places 100 and 110 give 45 and then 81
        // instead of 55.
        const double x = std::max(std::round(place + dx - port_size / 2), least);
        least = x + port_step;
        symbol*& id = port.id;
        // The number runs on over all ports, so no two of them get the same id, and ids of packed
        // boxes are passed over.
        do
            id = gensym(((outlets ? "obj-out-" : "obj-in-") + std::to_string(++number)).c_str());
        while (used.contains(id));
        const _rect rect{x, y, port_size, port_size};
        Record box(dictionary_new());
        dictionary_appendsym(box.get(), "id"_sym, id);
        dictionary_appendsym(box.get(), "zubclass"_sym, outlets ? "outlet"_sym : "inlet"_sym);
        dictionary_appendtrect(box.get(), "patching_rect"_sym, &rect);
        boxes.push_back(wrapped("box"_sym, std::move(box)));
        for (const End& end : port.ends) {
            Record line(dictionary_new());
            set_end(line.get(), outlets ? "source"_sym : "destination"_sym, end.box->id, end.port);
            // An inlet or outlet box has just one port on its inner side, number 0.
            set_end(line.get(), outlets ? "destination"_sym : "source"_sym, id, 0);
            lines.push_back(wrapped("patchline"_sym, std::move(line)));
        }
    }
    append_records(d, "boxes"_sym, std::move(boxes));
    append_records(d, "lines"_sym, std::move(lines));
}

// By the id of its box: inlets and outlets that are packed may lie to the left of it.
static void set_end(_dictionary* line, symbol* end, symbol* box, const std::vector<Port>& ports,
                    const End& shared) {
    // The port has to be among `ports`, and add_ports must have run before, as it sets the ids.
    // The id goes third, after the usual box and number.
    const auto port = std::find_if(ports.begin(), ports.end(),
                                   [&](const Port& each) { return each.shared == shared; });
    atom atoms[3];
    atom_setsym(atoms, box);
    atom_setlong(atoms + 1, port - ports.begin());
    atom_setsym(atoms + 2, port->id);
    dictionary_appendatoms(line, end, 3, atoms);
}

// Boxes follow the patcher in what they don't set themselves: packed ones keep their look.
static void append_looks(_jpatcher* x, _dictionary* d) {
    dictionary_appendlong(d, "fileversion"_sym, jpatcher_get_currentfileversion());
    for (symbol* key : {"default_fontname"_sym, "default_fontface"_sym, "default_fontsize"_sym,
                        "textjustification"_sym, "style"_sym})
        dictionary_appendattribute(d, key, saved_setting(key)->attribute, x);
    jpatcher_stylecolors_appendtodictionary(x, d);
}

// Cords among the boxes that wait for their ports do so where the boxes have gone.
static void wait_there(jpatchercontroller* there, std::vector<Arguments> cords, const BoxIds& ids,
                       const _pt& by) {
    // Takes the cords with both ends in `ids`, gives them the new names and the new place, and
    // hands them to the other controller. A cord with an end outside of `ids` is dropped.
    for (Arguments& each : cords) {
        _dictionary* const d = dictionary_in(each.data(), "patchline"_sym);
        bool crosses = true;
        for (symbol* const end : {"source"_sym, "destination"_sym}) {
            long count = 0;
            atom* atoms = nullptr;
            dictionary_getatoms(d, end, &count, &atoms);
            // An end without atoms counts as not found.
            const auto found = count ? ids.find(atom_getsym(atoms)) : ids.end();
            crosses &= found != ids.end();
            if (crosses)
                atom_setsym(atoms, found->second);
        }
        if (!crosses)
            continue;
        add_numbers(d, "midpoints"_sym, by.x, by.y);
        wait_on(there, std::move(each));
    }
}

// Reserves in the inner patcher the ids that the outer one has reserved and those of its present
// boxes. In packing this runs after the old boxes are gone and the new one is there.
void reserve_idsaround(const jpatchercontroller* x, _jpatcher* inner) {
    patcher_reserveids(inner, patcher_reservedids(x->patcher));
    for (const linklistelem* e = x->patcher->boxes->head; e; e = e->next)
        patcher_reserveid(inner, ((const _jbox*)e->thing)->id);
}

// Packs the given boxes. For boxes 100 50 40 20 and 200 80 60 20, `around` becomes 100 50 260 100,
// which gives dx -40 and dy 40: the first box lands at 60 90, below the inlets at y 20, and the
// outlets go to y 170. The new box takes the old corner, 100 50.
static long encapsulate(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const Passage passage(Road::across);
    std::vector<atom> boxes;
    std::set<_jbox*> packed;
    _rect around{};
    for (long i = 0; i < count; ++i) {
        _jbox* const box = jpatcher_boxfromatom(x->patcher, atoms + i);
        // Atoms that name no box of this patcher are passed over, and a box named twice counts
        // once.
        if (!box || !packed.insert(box).second)
            continue;
        atom_setobj(&boxes.emplace_back(), box);
        const _rect& r = box->patching_rect;
        // While it grows, `width` and `height` hold the right and bottom edges, not sizes. The
        // uses below subtract x and y to get sizes.
        if (packed.size() == 1)
            around = {r.x, r.y, r.x + r.width, r.y + r.height};
        around = {std::min(around.x, r.x), std::min(around.y, r.y),
                  std::max(around.width, r.x + r.width), std::max(around.height, r.y + r.height)};
    }
    _dictionary* content = nullptr;
    // Nothing in the patcher has changed yet, so a refusal leaves it as it was.
    if (boxes.empty() ||
        jpatchercontroller_checkdebugstack(x, (long)boxes.size(), boxes.data(), "encapsulate") ||
        jpatchercontroller_copytodictionary(x, (long)boxes.size(), boxes.data(), &content))
        return KERR_GENERIC;
    // Owns the copy until it is released into the new box's record below; `content` is just a view
    // of it.
    Record patcher(content);
    append_looks(x->patcher, content);

    std::vector<Crossing> crossings;
    for (_jpatchline* const line : lines_of(x->patcher)) {
        const bool from = packed.contains(line->box1), to = packed.contains(line->box2);
        // A cord with both ends packed, or with none, doesn't cross and needs no port.
        if (from != to)
            crossings.push_back(
                {line, to, {line->box1, line->outletnum}, {line->box2, line->inletnum}, {}});
    }
    share_ports(crossings);
    std::vector<Port> inlets = ports_for(crossings, false), outlets = ports_for(crossings, true);
    const double dx = room - around.x, dy = room + port_size - around.y;
    // Before the ports are added, as these are placed in the new coordinates already and would
    // otherwise be moved twice.
    move_records(content, dx, dy);
    add_ports(content, inlets, false, dx, 20);
    add_ports(content, outlets, true, dx, around.height + dy + room / 2);
    // The window has `room` on each side and more in height for the ports, but is at least 300 by
    // 200. In the example above, 160 + 120 is less than 300, so the width is 300; the height is 50
    // + 180 + 30 = 260.
    const _rect window{0, 0, std::max(300.0, around.width - around.x + 2 * room),
                       std::max(200.0, around.height - around.y + 3 * room + port_size)};
    dictionary_appendtrect(content, "rect"_sym, &window);

    // Chosen before the box is made, so that the cords' records can name it.
    symbol* const id = jpatcher_newobjid(x->patcher);
    Record box(dictionary_new());
    const auto ports = (double)std::max(inlets.size(), outlets.size());
    // Wide enough for the larger row of ports, and at least 50: four ports keep 50, six need 66.
    const _rect place{around.x, around.y, std::max(50., ports * port_room), 22};
    dictionary_appendsym(box.get(), "id"_sym, id);
    dictionary_appendsym(box.get(), "zubclass"_sym, "newobj"_sym);
    dictionary_appendsym(box.get(), "text"_sym, "p"_sym);
    dictionary_appendtrect(box.get(), "patching_rect"_sym, &place);
    dictionary_appenddictionary(box.get(), "patcher"_sym, patcher.release());

    std::vector<Record> cords, made;
    std::set<std::pair<End, End>> connected;
    for (const Crossing& each : crossings) {
        // Cords that share a port and have the same outer end become one. An outlet that led to
        // three packed boxes through one inlet leaves a single cord outside; the three are inside.
        if (!connected.emplace(each.in ? each.from : each.to, each.shared).second)
            continue;
        // Has to happen while the cord still exists, thus before the boxes are removed.
        Record record = record_without_corners(x, each.line);
        _dictionary* const d = dictionary_in(record.get(), "patchline"_sym);
        if (!d)
            continue;
        if (each.in)
            set_end(d, "destination"_sym, id, inlets, each.shared);
        else
            set_end(d, "source"_sym, id, outlets, each.shared);
        cords.push_back(std::move(record));
    }
    made.push_back(wrapped("box"_sym, std::move(box)));

    BoxIds ids;
    // Packed boxes keep their ids, so each maps to itself. The map still serves to tell which
    // boxes went inside.
    for (const _jbox* const each : packed)
        ids[each->id] = each->id;
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    // The shift is the opposite of the one above, as it leads from the new patcher back to this
    // one.
    const RecordedCrossing crossing(x, false, id, ids, {-dx, -dy});
    jpatchercontroller_removeobjects(x, (long)boxes.size(), boxes.data());
    make(x, made, cords);
    // The box was made through a message that hands back no pointer, so it is looked up by its id.
    if (_jpatcher* const inner = packed_patcher(jpatcher_getboxfromid(x->patcher, id))) {
        reserve_idsaround(x, inner);
        // Corners of waiting cords take the same shift as the packed boxes.
        wait_there((jpatchercontroller*)inner->controller, waiting_cords(x), ids, {dx, dy});
    }
    return KERR_NONE;
}

// --- Named styles

static Record styles_record(const std::vector<_dictionary*>& styles) {
    if (styles.empty())
        return nullptr;
    Record d(new_record());
    std::vector<atom> atoms;
    // Clones, because the styles belong to a dictionary that the caller may free, as styles_in
    // does on return.
    for (_dictionary* const each : styles)
        atom_setobj(&atoms.emplace_back(), dictionary_clone(each));
    add_records(d.get(), "styles"_sym, (long)atoms.size(), atoms.data());
    return d;
}

Record styles_in(_jpatcher* inner) {
    const Record all(new_record());
    jpatcher_boxstyles_appendtodictionary(inner, all.get());
    return styles_record(dictionaries_in(all.get(), "styles"_sym));
}

Record new_styles(_jpatcher* x, _dictionary* styles) {
    return styles_record(style_newto(x, dictionaries_in(styles, "styles"_sym)));
}

// Has to run before the styles are defined in the patcher, since what is new is found by comparing
// with it. Redo and undo each get a dictionary of their own.
void record_newstyles(jpatchercontroller* x, _dictionary* d) {
    if (Record added = new_styles(x->patcher, d)) {
        append_do(x, "holdstyles"_sym, Arguments().add_owned(dictionary_clone(added.get())));
        append_undo(x, "dropstyles"_sym, Arguments().add_owned(added.release()));
    }
}

static long holdstyles(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    long conflicts = 0;
    if (count < 1 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    jpatcher_definestylesfromdictionary(x->patcher, (_dictionary*)atoms->value.as_obj, &conflicts);
    return KERR_NONE;
}

static long dropstyles(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count < 1 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    for (_dictionary* const each : dictionaries_in((_dictionary*)atoms->value.as_obj, "styles"_sym))
        style_takefrom(x->patcher, each);
    return KERR_NONE;
}

// --- Unpacking

_jpatcher* packed_patcher(_jbox* box) {
    void* const held =
        box && object_classname(box) == "newobj"_sym ? jbox_get_object(box) : nullptr;
    return held && jpatcher_is_patcher(held) && jnewobj_containspatcher((_jnewobj*)box)
               ? (_jpatcher*)held
               : nullptr;
}

long jpatchercontroller_candeencapsulate(void* controller, void* box) {
    return controller && packed_patcher((_jbox*)box) != nullptr;
}

static bool is_port(const _jbox* box) {
    symbol* const name = object_classname((void*)box);
    return name == "inlet"_sym || name == "outlet"_sym;
}

// The object counts from 1, cords from 0: index 1 is port 0.
static long index_of_port(_jbox* port) {
    return (long)object_method(port, "getindex"_sym) - 1;
}

// Inlets and outlets are left out, as they only stand for the way in or out, unless `known` lists
// them as packed boxes. An empty `known` leaves out all of them.
std::vector<_jbox*> packed_boxes(const _jpatcher* inner, const BoxIds& known) {
    std::vector<_jbox*> boxes; // in the order of their records
    for (const linklistelem* e = inner->boxes->tail; e; e = e->prev)
        if (auto* const each = (_jbox*)e->thing;
            each && (!is_port(each) || known.contains(each->id)))
            boxes.push_back(each);
    return boxes;
}

// No new id is that of another one of these boxes: some refer to each other by them, as presets do.
// The subpatcher may be a copy, whose boxes have the ids of those that cords wait for.
static BoxIds choose_ids(_jpatcher* around, const std::vector<_jbox*>& boxes) {
    const auto* const x = (const jpatchercontroller*)around->controller;
    BoxIds ids;
    std::set<symbol*> taken;
    for (const _jbox* const box : boxes)
        taken.insert(box->id);
    for (const _jbox* const box : boxes) {
        symbol* id = box->id;
        while (jpatcher_getboxfromid(around, id) || is_awaited(x, id) ||
               (id != box->id && taken.contains(id)))
            id = jpatcher_newobjid(around);
        ids[box->id] = id;
    }
    return ids;
}

// Cords that stay wholly within `ids`, under the new names and shifted. Those that touch a port
// are left to cords_through.
std::vector<Record> cords_among(const _jpatcher* inner, const BoxIds& ids, const _pt& by) {
    std::vector<Record> cords;
    for (_jpatchline* const line : lines_of(inner)) {
        const auto from = ids.find(line->box1->id), to = ids.find(line->box2->id);
        if (from == ids.end() || to == ids.end())
            continue;
        Record record = record_of((const jpatchercontroller*)inner->controller, line);
        if (_dictionary* const d = dictionary_in(record.get(), "patchline"_sym)) {
            set_end(d, "source"_sym, from->second, line->outletnum);
            set_end(d, "destination"_sym, to->second, line->inletnum);
            add_numbers(d, "midpoints"_sym, by.x, by.y);
            cords.push_back(std::move(record));
        }
    }
    return cords;
}

// Joins each outer cord to every inner one behind the same port: two cords into an inlet that
// leads to three boxes give six. `box` must hold a patcher and still be in place, as its live
// cords are read.
std::vector<Record> cords_through(const jpatchercontroller* x, _jbox* box, const BoxIds& ids) {
    // Every way through a port, from its first box to its last.
    struct Way {
        symbol* id;
        long port;
    };
    std::map<long, std::vector<Way>> behind, before; // by inlet, by outlet
    std::vector<std::pair<long, long>> through;      // from an inlet straight to an outlet
    for (const _jpatchline* const line : lines_of(packed_patcher(box))) {
        const auto inner1 = ids.find(line->box1->id), inner2 = ids.find(line->box2->id);
        // An end that `ids` doesn't know is taken for a port.
        const bool from = inner1 == ids.end(), to = inner2 == ids.end();
        if (from && to)
            through.emplace_back(index_of_port(line->box1), index_of_port(line->box2));
        else if (from)
            behind[index_of_port(line->box1)].push_back({inner2->second, line->inletnum});
        else if (to)
            before[index_of_port(line->box2)].push_back({inner1->second, line->outletnum});
    }
    const std::vector<_jpatchline*> around = lines_of(x->patcher);
    // With A into inlet 0, inlet 0 straight to outlet 1, and outlet 1 into B, this adds B behind
    // inlet 0, and the loop below then makes a cord from A to B. It has to come first for that
    // reason. Cords from the box back to itself are left out.
    for (const auto& [inlet, outlet] : through)
        for (const _jpatchline* const line : around)
            if (line->box1 == box && line->box2 != box && line->outletnum == outlet)
                behind[inlet].push_back({line->box2->id, line->inletnum});
    std::vector<Record> cords;
    for (_jpatchline* const line : around) {
        const bool in = line->box2 == box, out = line->box1 == box;
        // Equal if the cord doesn't touch the box, or leads from it to itself; neither gives a
        // cord here.
        if (in == out)
            continue;
        // A port without cords on the inside gets an empty list, so the outer cord goes away with
        // the box.
        for (const Way& way : in ? behind[line->inletnum] : before[line->outletnum]) {
            Record record = record_without_corners(x, line);
            if (_dictionary* const d = dictionary_in(record.get(), "patchline"_sym)) {
                set_end(d, in ? "destination"_sym : "source"_sym, way.id, way.port);
                cords.push_back(std::move(record));
            }
        }
    }
    return cords;
}

// Under the boxes' new names.
static void group_again(jpatchercontroller* x, const boxgroups& groups, const BoxIds& ids) {
    // Members that `ids` doesn't have, such as ports of the subpatcher, drop out of the group.
    for (const BoxGroup& group : groups) {
        std::vector<atom> members;
        for (const atom& old : group.boxes)
            if (const auto found = ids.find(atom_getsym(&old)); found != ids.end())
                atom_setsym(&members.emplace_back(), found->second);
        jpatchercontroller_jboxgroup_create(x, (long)members.size(), members.data());
    }
}

// Unpacks one box. Its contents are placed so that their top left corner comes where the box was:
// with the box at 200 150 and the corner at 60 90, everything moves by 140 and 60.
static long deencapsulate(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const Passage passage(Road::across);
    _jbox* const box = count == 1 ? jpatcher_boxfromatom(x->patcher, atoms) : nullptr;
    _jpatcher* const inner = packed_patcher(box);
    atom packed;
    atom_setobj(&packed, box);
    if (!inner || jpatchercontroller_checkdebugstack(x, 1, &packed, "deencapsulate"))
        return KERR_GENERIC;
    const std::vector<_jbox*> found = packed_boxes(inner, {});
    std::vector<atom> boxes(found.size());
    _pt corner{INFINITY, INFINITY};
    for (size_t i = 0; i < found.size(); ++i) {
        atom_setobj(&boxes[i], found[i]);
        corner = {std::min(corner.x, found[i]->patching_rect.x),
                  std::min(corner.y, found[i]->patching_rect.y)};
    }
    _dictionary* copied = nullptr;
    // A subpatcher may hold nothing but ports. There is nothing to copy then, and only the cords
    // that run straight through are left.
    if (!boxes.empty() && jpatchercontroller_copytodictionary(inner->controller, (long)boxes.size(),
                                                              boxes.data(), &copied))
        return KERR_GENERIC;
    const Record content(copied);
    const std::vector<_dictionary*> records = records_in(copied, "boxes"_sym, "box"_sym);
    // Records and boxes are paired by index below, so their numbers must agree.
    if (records.size() != boxes.size())
        return KERR_GENERIC;
    // Without boxes the corner is still infinite and must not be used for the shift.
    const _pt by = found.empty()
                       ? _pt{}
                       : _pt{box->patching_rect.x - corner.x, box->patching_rect.y - corner.y};
    if (copied)
        move_records(copied, by.x, by.y);

    // Records don't have to hold the ids, as objects write what they like.
    const BoxIds ids = choose_ids(x->patcher, found);
    std::vector<Record> made, cords = cords_among(inner, ids, by);
    for (size_t i = 0; i < found.size(); ++i) {
        dictionary_appendsym(records[i], "id"_sym, ids.at(found[i]->id));
        style_keeplook(found[i], x->patcher, records[i]);
        // A clone, because `content` goes on owning the record it comes from.
        made.push_back(wrapped("box"_sym, Record(dictionary_clone(records[i]))));
    }
    for (Record& each : cords_through(x, box, ids))
        cords.push_back(std::move(each));
    // Read while the inner boxes exist; the groups are made again only after the new boxes are
    // there.
    const boxgroups groups = boxgroups_around(inner, (long)boxes.size(), boxes.data());

    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    const RecordedCrossing crossing(x, true, box->id, ids, by);
    const StyleConflicts conflicts;
    const Record styles = styles_in(inner);
    // Before the boxes are made, so that the styles they name are defined by then.
    if (styles) {
        record_newstyles(x, styles.get());
        atom all;
        atom_setobj(&all, styles.get());
        holdstyles(x, nullptr, 1, &all);
    }
    // Taken before the box is removed, as the inner patcher and its controller go with it.
    std::vector<Arguments> waiting = waiting_cords((jpatchercontroller*)inner->controller);
    jpatchercontroller_removeobjects(x, 1, &packed);
    // Here the ids may differ from the old ones, so they go along as name changes.
    make(x, made, cords, ids);
    group_again(x, groups, ids);
    wait_there(x, std::move(waiting), ids, by);
    return KERR_NONE;
}

// Ties each message to its handler; the empty entry marks the end. The two for styles are also
// what undo and redo send.
const editmessage encapsulation_edits[] = {
    {"encapsulate", encapsulate},
    {"deencapsulate", deencapsulate},
    {"holdstyles", holdstyles},
    {"dropstyles", dropstyles},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
