#include "patcher/editing/portorder.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/linklist.h"

#include <algorithm>

static std::vector<symbol*> order_in(const _jpatcher* patcher, bool outlets) {
    return patcher->box ? jbox_getportorder(patcher->box, outlets) : std::vector<symbol*>();
}

static std::map<KeptPorts::sender, sendorder> orders_in(const _jpatcher* patcher) {
    std::map<KeptPorts::sender, sendorder> all;
    for (const linklistelem* e = patcher->boxes->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        for (long n = 0, count = box ? jbox_numoutlets(box) : 0; n < count; ++n)
            if (sendorder order = jbox_getsendorder(box, jbox_getoutlet(box, n)); !order.empty())
                all[{box->id, n}] = std::move(order);
    }
    return all;
}

KeptPorts::KeptPorts(const jpatchercontroller* x)
    : before{order_in(x->patcher, false), order_in(x->patcher, true)},
      sending(orders_in(x->patcher)) {
}

static bool share_place(_jpatcher* patcher, const std::vector<symbol*>& ids) {
    return std::adjacent_find(ids.begin(), ids.end(), [=](symbol* a, symbol* b) {
               const _jbox *const one = jpatcher_getboxfromid(patcher, a),
                           *const next = jpatcher_getboxfromid(patcher, b);
               return !one || !next || one->patching_rect.x == next->patching_rect.x;
           }) != ids.end();
}

// "setports" whether they are outlets, id, id...
static Arguments describe(bool outlets, const std::vector<symbol*>& ids) {
    Arguments arguments = Arguments().add((long)outlets);
    for (symbol* id : ids)
        arguments.add(id);
    return arguments;
}

// "setsendorder" box, outlet, box, inlet, box, inlet...
static Arguments describe(const KeptPorts::sender& from, const sendorder& order) {
    Arguments arguments = Arguments().add(from.first).add(from.second);
    for (const auto& [id, inlet] : order)
        arguments.add(id).add(inlet);
    return arguments;
}

void KeptPorts::record(jpatchercontroller* x) const {
    for (const auto& [from, order] : sending)
        undoable_command_insert_undo_invocation(
            x->command, x->command->undo_list->count - x->recorded,
            describe(from, order).send_to(x, "setsendorder"_sym));
    for (const auto& [from, order] : orders_in(x->patcher))
        append_do(x, "setsendorder"_sym, describe(from, order));
    for (const bool outlets : {false, true}) {
        const std::vector<symbol*>& old = before[outlets];
        const std::vector<symbol*> now = order_in(x->patcher, outlets);
        if (old == now && !share_place(x->patcher, now))
            continue;
        undoable_command_insert_undo_invocation(x->command,
                                                x->command->undo_list->count - x->recorded,
                                                describe(outlets, old).send_to(x, "setports"_sym));
        append_do(x, "setports"_sym, describe(outlets, now));
    }
}

static long setports(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count < 1 || !x->patcher->box)
        return KERR_GENERIC;
    std::vector<symbol*> ids;
    for (long i = 1; i < count; ++i)
        ids.push_back(atom_getsym(atoms + i));
    jbox_setportorder(x->patcher->box, atom_getlong(atoms) != 0, ids);
    return KERR_NONE;
}

static long setsendorder(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _jbox* const box = count < 2 ? nullptr : jpatcher_boxfromatom(x->patcher, atoms);
    auto* const from = box ? (outlet*)jbox_getoutlet(box, atom_getlong(atoms + 1)) : nullptr;
    if (!from)
        return KERR_GENERIC;
    sendorder order;
    for (long i = 2; i + 1 < count; i += 2)
        order.emplace_back(atom_getsym(atoms + i), atom_getlong(atoms + i + 1));
    jbox_setsendorder(box, from, order);
    return KERR_NONE;
}

const editmessage port_edits[] = {{"setports", setports}, {"setsendorder", setsendorder}, {}};
