// Functions that few programs call.
#include "kernel/codecs/fontinfo.h"
#include "kernel/codecs/json.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/messaging/sends.h"
#include "kernel/object/class.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/scheduler.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/classic.h"
#include "zub/clock.h"
#include "zub/fontinfo.h"
#include "zub/format.h"
#include "zub/inlet.h"
#include "zub/json.h"
#include "zub/multigraph.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/symobject.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/sysparallel.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"
#include "zub/xmlnodes.h"
#include "zub/xmltree.h"
#include "zub/zubstring.h"

#include <algorithm>

namespace {

using SeldomCalls = ToldCalls<SchedulerTest>;

std::string s_happened;

zubclass* owner_class() {
    static zubclass* const type = [] {
        zubclass* const c = class_new("seldomowner", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            c, (method) + [](void*) { s_happened += "fclose "; }, "fclose", ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](void*, long n) { s_happened += "word " + std::to_string(n) + " "; },
            "word", ATYPE_LONG, 0);
        class_addmethod(
            c, (method) + [](void*, void* x) { s_happened += x ? "object " : "nothing "; }, "take",
            ATYPE_OBJ, 0);
        return c;
    }();
    return type;
}

void say(const char* text) {
    s_happened += text;
}

} // namespace

TEST_F(SeldomCalls, OfTheKernel) {
    tell_calls("tests/kernel/calls/seldom.txt", [&] {
        s_happened.clear();
        happened = [] { return std::exchange(s_happened, {}); };
        void *const x = object_alloc(owner_class()), *const box = object_alloc(owner_class());

        title("boxes");
        atom word[] = {symbol_atom("word"), long_atom(5)};
        CALL(object_sendbox(x, nullptr, 2, word));
        object_obex_storeflags(x, "#B"_sym, box, KFLAG_REF);
        CALL(object_sendbox(x, nullptr, 2, word));
        CALL(object_sendbox(x, nullptr, 0, word));
        CALL(object_sendbox(x, nullptr, 1, word + 1));
        atom empty = symbol_atom("");
        CALL(object_sendbox(x, nullptr, 1, &empty));
        symbol* name = nullptr;
        CALL(patcher_boxname(nullptr, box, &name), name);
        CALL(patcher_boxname(nullptr, nullptr, &name));
        CALL(patcher_boxname(nullptr, box, nullptr));

        title("objects as arguments");
        atom given = object_atom(x);
        CALL(object_method_typed(x, "take"_sym, 1, &given, nullptr));
        atom bound = symbol_atom("seldombound");
        CALL(object_method_typed(x, "take"_sym, 1, &bound, nullptr));
        "seldombound"_sym->thing = x;
        CALL(object_method_typed(x, "take"_sym, 1, &bound, nullptr));
        "seldombound"_sym->thing = (void*)5;
        CALL(object_method_typed(x, "take"_sym, 1, &bound, nullptr));
        "seldombound"_sym->thing = nullptr;

        title("files with owners");
        for (const bool freed : {false, true}) {
            sysfile* file = nullptr;
            const sysmem_handle memory = sysmem_newhandle(4);
            CALL(sysfile_openhandle(memory, freed ? SYSFILE_MEMORY_FREE : SYSFILE_MEMORY_KEEP,
                                    &file));
            sysfile_setobject(file, x);
            CALL(sysfile_close(file));
            if (!freed)
                disposhandle(memory);
        }

        title("lists as text");
        object* const list = jsonlist_new(1);
        for (atom each : {long_atom(1), symbol_atom("a b"), float_atom(2)})
            CALL(jsonlist_add(list, &each));
        object_free(list);
        fontinfo_add(nullptr, 30000, "Seldom"_sym);
        CALL(fontinfo_getname(30000), fontinfo_getnumber("Seldom"_sym));

        title("cords");
        outlet *const out = outlet_new(x, nullptr), *const other = outlet_new(x, nullptr);
        receiver *const a = receiver_new("a"), *const b = receiver_new("b");
        outlet_add(out, a);
        outlet_add(out, b);
        CALL(outlet_int(out, 1));
        std::vector<dll*> cords;
        for (dll* each = *outlet_connections(out); each; each = each->next)
            cords.push_back(each);
        std::reverse(cords.begin(), cords.end());
        CALL(outlet_reorder(out, (long)cords.size(), cords.data()));
        CALL(outlet_int(out, 2));
        outlet_send sends;
        CALL(outlet_sends_begin(&sends, out));
        CALL(outlet_sends_end(&sends));
        inlet* const in = inlet_new(x, nullptr);
        inlet_to(in, out);
        CALL(inlet_chain(in));
        inlet* const second = inlet_new(x, nullptr);
        inlet_to(second, out);
        CALL(inlet_chain(second));
        (void)other;
        CALL(inlet_notify(in, (outlet*)x, cords[0]));
        CALL(inlet_notify(in, out, nullptr));
        object_free(x);
        object_free(box);
        object_free(a);
        object_free(b);

        title("under other names");
        zubclass* const c = class_new("seldomnames", nullptr, nullptr, sizeof(object), nullptr, 0);
        atom usual[] = {symbol_atom("two words"), long_atom(3)};
        CALL(class_addattr_atoms(c, "words", common_sym(atom), 0, 2, usual));
        void* const named = object_alloc(c);
        CALL(object_namespace(named));
        _string* const registered = string_new("x");
        CALL(object_namespace(registered));
        object_free(registered);
        long count = 0;
        atom* atoms = nullptr;
        CALL(atom_setattrval(&count, &atoms, "words"_sym, named),
             std::vector(atoms, atoms + count));
        sysmem_freeptr(atoms);
        atoms = nullptr;
        CALL(atom_setobjval(&count, &atoms, named), count);
        sysmem_freeptr(atoms);
        object_free(named);
        class_free(c);
        const sysmem_handle room = newhandle(3);
        CALL(sysmem_handlesize(room));
        sysmem_freehandle(room);
        CALL(defvolume() == path_getdefault());

        title("threads");
        CALL(systhread_join(nullptr, nullptr));
        CALL(systhread_terminate(nullptr));
        sysparallel_task* const task =
            sysparallel_task_new((void*)"old ", (method) + [](void*) {}, 1);
        CALL(sysparallel_task_workerproc(
            task, (method) + [](sysparallel_worker* w) { say((const char*)w->data); }));
        CALL(sysparallel_task_execute(task));
        object_free(task);
        multigraph* const graph = multigraph_new(nullptr, 1);
        multinode* const node = multinode_new(1, 1, nullptr, 0);
        multigraph_add(graph, node);
        multigraph_scheduler* const pass = multigraph_scheduler_new(graph);
        multigraph_parallel_iterator* const iterator = multigraph_parallel_iterator_new(
            nullptr, nullptr,
            (method) + [](void*, multinode*, void* data) { say((const char*)data); }, 1, 0);
        multigraph_parallel_iterator_scheduler(iterator, pass);
        multigraph_parallel_iterator_data(iterator, (void*)"data ");
        CALL(multigraph_parallel_iterator_execute(iterator));
        multigraph_parallel_iterator_free(iterator);
        object_free(pass);
        object_free(graph); // and its node
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
