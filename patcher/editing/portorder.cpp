#include "patcher/editing/portorder.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "zub/atom.h"
#include "zub/linklist.h"

#include <algorithm>

static std::vector<symbol*> order_in(const _jpatcher* patcher, bool outlets) {
    return patcher->box ? jbox_getportorder(patcher->box, outlets) : std::vector<symbol*>();
}

KeptPorts::KeptPorts(const jpatchercontroller* x)
    : before{order_in(x->patcher, false), order_in(x->patcher, true)} {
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

void KeptPorts::record(jpatchercontroller* x) const {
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

const editmessage port_edits[] = {{"setports", setports}, {}};
