#include "patcher/editing/corners.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"

#include <algorithm>

bool KeptCorners::corners::operator==(const corners& other) const {
    return straightstart == other.straightstart && straightend == other.straightend &&
           std::equal(points.begin(), points.end(), other.points.begin(), other.points.end(),
                      [](const _pt& a, const _pt& b) { return a.x == b.x && a.y == b.y; });
}

// Of all cords, or of those at one box.
static std::map<KeptCorners::cord, KeptCorners::corners>
corners_of(const _jpatcher* patcher, bool straightones, const _jbox* only = nullptr) {
    std::map<KeptCorners::cord, KeptCorners::corners> found;
    for (const linklistelem* e = patcher->lines ? patcher->lines->head : nullptr; e; e = e->next) {
        const auto* const line = (const _jpatchline*)e->thing;
        if (!line || !line->box1 || !line->box2 || !line->trail ||
            (only && line->box1 != only && line->box2 != only))
            continue;
        const KeptCorners::cord cord{line->box1->id, line->outletnum, line->box2->id,
                                     line->inletnum};
        if (line->trail->count)
            found[cord] = {line->straightstart,
                           line->straightend,
                           {line->trail->points, line->trail->points + line->trail->count}};
        else if (straightones)
            found[cord] = {};
    }
    return found;
}

static std::map<KeptCorners::cord, KeptCorners::corners> corners_around(const _jpatcher* patcher) {
    const _jbox* const box = patcher->box;
    if (!box || !box->patcher)
        return {};
    return corners_of((const _jpatcher*)box->patcher, false, box);
}

KeptCorners::KeptCorners(const jpatchercontroller* x)
    : before(corners_of(x->patcher, false)), outside(corners_around(x->patcher)) {
}

void KeptCorners::want(const jpatchercontroller* x) {
    if (!edited)
        before.merge(corners_of(x->patcher, true)); // those that are known stay
    edited = true;
}

// "setcorners" cord, whether each end follows its box, x, y, x, y...
static invocation* put_back(jpatchercontroller* x, const KeptCorners::cord& cord,
                            const KeptCorners::corners& corners,
                            symbol* message = "setcorners"_sym) {
    _dictionary* const moniker = new_record();
    if (!moniker)
        return nullptr;
    dictionary_appendsym(moniker, "type"_sym, "jpatchline"_sym);
    dictionary_appendsym(moniker, "box1"_sym, std::get<0>(cord));
    dictionary_appendlong(moniker, "outletnum"_sym, std::get<1>(cord));
    dictionary_appendsym(moniker, "box2"_sym, std::get<2>(cord));
    dictionary_appendlong(moniker, "inletnum"_sym, std::get<3>(cord));
    Arguments arguments = Arguments()
                              .add_owned(moniker)
                              .add(long(corners.straightstart))
                              .add(long(corners.straightend));
    for (const _pt& point : corners.points)
        arguments.add(point.x).add(point.y);
    return arguments.send_to(x, message);
}

void KeptCorners::record(jpatchercontroller* x) {
    undoable_command* const command = x->command;
    const auto now = corners_of(x->patcher, edited);
    const corners straight{};
    const auto at = [&straight](const auto& all, const cord& which) -> const corners& {
        const auto found = all.find(which);
        return found == all.end() ? straight : found->second;
    };
    const auto changed = [&](const cord& which) {
        const corners &old = at(before, which), &current = at(now, which);
        // One that is gone may have got corners before it went.
        if (old == current && now.contains(which))
            return;
        undoable_command_insert_undo_invocation(command, command->undo_list->count - x->recorded,
                                                put_back(x, which, old));
        undoable_command_add_do_invocation(command, put_back(x, which, current), nullptr, nullptr);
    };
    for (const auto& each : before)
        changed(each.first);
    for (const auto& each : now)
        if (!before.contains(each.first))
            changed(each.first);
}

void KeptCorners::recordOutside(jpatchercontroller* x) const {
    undoable_command* const command = x->command;
    symbol* const message = "setoutercorners"_sym;
    for (const auto& [cord, corners] : outside)
        undoable_command_insert_undo_invocation(command, command->undo_list->count - x->recorded,
                                                put_back(x, cord, corners, message));
    for (const auto& [cord, corners] : corners_around(x->patcher))
        undoable_command_add_do_invocation(command, put_back(x, cord, corners, message), nullptr,
                                           nullptr);
}

static long setcorners(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    void* const patcher = message == "setoutercorners"_sym ? jpatcher_getparentpatcher(x->patcher)
                                                           : x->patcher;
    void* const object = count < 3 || !patcher || !atomisdictionary(atoms)
                             ? nullptr
                             : jpatcher_objectformoniker(patcher, atoms->value.as_obj);
    if (!object || object_classname(object) != "jpatchline"_sym)
        return KERR_GENERIC;
    auto* const line = (_jpatchline*)object;
    const long points = (count - 3) / 2;
    if (jpatchline_alloctrail(line, points))
        return KERR_OUT_OF_MEMORY;
    line->trail->count = points;
    for (long i = 0; i < points; ++i)
        line->trail->points[i] = {atom_getfloat(atoms + 3 + 2 * i),
                                  atom_getfloat(atoms + 4 + 2 * i)};
    line->straightstart = int8_t(atom_getlong(atoms + 1));
    line->straightend = int8_t(atom_getlong(atoms + 2));
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

const editmessage corner_edits[] = {
    {"setcorners", setcorners}, {"setoutercorners", setcorners}, {}};
