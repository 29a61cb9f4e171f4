// Whatever allocation fails, what was made until then is given back.
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/indexmap.h"
#include "kernel/object/symbol_literal.h"
#include "tests/kernel/attributes/thing.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/kept.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/charset.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/itm.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/multigraph.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/quickmap.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/sysparallel.h"
#include "zub/timevalue.h"
#include "zub/typedmess.h"
#include "zub/xmlnodes.h"
#include "zub/xmltree.h"
#include "zub/zubstring.h"

#include <functional>

namespace {

atom s_two[] = {long_atom(1), symbol_atom("x")};

// Skips null, since with a failing allocation some of the things may not have been made. They are
// freed in the order given, so what depends on another has to stand before it.
void free_all(std::initializer_list<void*> all) {
    for (void* each : all)
        if (each)
            object_free(each);
}

// Each work is run repeatedly with a different allocation failing, so it has to cope with calls
// that made nothing, free what it did get, and leave no state for the next run. They are plain
// functions without captures; the name appears when a check fails.
const std::pair<const char*, void (*)()> s_works[] = {
    {"lists",
     [] {
         _linklist* const list = linklist_new();
         // The items are numbers in the form of pointers, so the list must treat them as data and
         // not free them as objects.
         linklist_flags(list, KFLAG_DATA);
         for (long i = 1; i < 40; ++i)
             linklist_append(list, (void*)i);
         linklist_insertindex(list, (void*)50, 3);
         free_all({list});
     }},
    {"tables",
     [] {
         _hashtab* const table = hashtab_new(7);
         hashtab_flags(table, KFLAG_DATA);
         for (long i = 1; i < 40; ++i)
             hashtab_store(table, (symbol*)i, (object*)i);
         free_all({table});
     }},
    {"maps",
     [] {
         indexmap* const map = indexmap_new();
         for (long i = 1; map && i < 40; ++i)
             indexmap_append(map, (void*)i);
         _quickmap* const pairs = quickmap_new();
         for (long i = 1; pairs && i < 40; ++i)
             quickmap_add(pairs, (void*)i, (void*)(i + 50));
         free_all({map, pairs});
     }},
    {"json",
     [] {
         _dictionary* const d = dictionary_fromjson(
             R"({"a":{"b":[1,2.5,"x",{"c":null}]},"d":"a text","e":[[1],[2]]})");
         free_all({d});
     }},
    {"xml",
     [] {
         const char text[] = "<a b='1'>t<c/>u<d e='2' f='3'><!--g--></d></a>";
         void* const x = xmltree_document_new(nullptr, 0, nullptr);
         if (!x)
             return;
         // The size leaves out the terminator of the array.
         xmltree_document_read_frombuffer((xmltree_document*)x, text, sizeof text - 1);
         object_free(x);
     }},
    {"texts",
     [] {
         long count = 0, size = 0;
         atom* atoms = nullptr;
         char *text = nullptr, *converted = nullptr;
         atom_setparse(&count, &atoms, "1 2.5 \"two words\" word $1");
         // Without atoms there is nothing to print; text then stays null and goes through the
         // freeing loop below like the others.
         if (atoms)
             atom_gettext(count, atoms, &size, &text, 0);
         charset_convert("utf-8"_sym, "\xc3\xa4 and more", 11, "utf-16"_sym, &converted, &size);
         free_all({atomarray_new(2, s_two), string_new("text")});
         binbuf* const b = binbuf_new();
         if (b) {
             binbuf_append(b, nullptr, 2, s_two);
             binbuf_append(b, nullptr, 2, s_two);
         }
         atombuf* const all = atombuf_new(2, s_two);
         if (all)
             atombuf_free(all);
         free_all({b});
         for (void* each : {(void*)atoms, (void*)text, (void*)converted})
             sysmem_freeptr(each);
     }},
    {"outlets",
     [] {
         void* const x = SchedulerTest::new_receiver();
         if (!x)
             return;
         // The outlets and the inlet are not freed here, because they go with x. The proxy is
         // freed by hand, before its owner.
         outlet *const out = outlet_new(x, nullptr), *const second = intout(x);
         inlet* const in = inlet_new(x, nullptr);
         if (out && second)
             outlet_add(out, x);
         long current = 0;
         void* const proxy = proxy_new(x, 1, &current);
         if (out)
             outlet_cache(out, "word"_sym, 2, s_two);
         (void)in;
         free_all({proxy, x});
     }},
    {"clocks and queues",
     [] {
         // The word struct is needed because the C library has a function called clock.
         struct clock* const c = clock_new(nullptr, nullptr);
         qelem* const q = qelem_new(nullptr, nullptr);
         void* const own = scheduler_new();
         free_all({own});
         if (c)
             freeobject(c);
         if (q)
             qelem_free(q);
     }},
    {"work for several threads",
     [] {
         void* const task = sysparallel_task_new(
             nullptr, (method) + [](void*) {}, 3);
         multigraph* const graph = multigraph_new(nullptr, 2);
         multinode* nodes[] = {multinode_new(1, 1, nullptr, 0), multinode_new(1, 1, nullptr, 0)};
         long held = 0; // the graph frees those
         if (graph && nodes[0] && nodes[1]) {
             // Counts the nodes that the graph has taken over: an addition succeeded if the result
             // is above the count before it. If the second one fails, held stays at 1, the graph
             // frees the first node and the loop at the end the second. Without a graph, both are
             // freed there.
             while (held < 2 && multigraph_add(graph, nodes[held]) > held)
                 ++held;
             if (held == 2)
                 multigraph_connect(graph, nodes[0], 0, nodes[1], 0, nullptr, 0);
             // Freed while the graph is still there; with fewer than two nodes in the graph the
             // chain is asked for all the same.
             free_all({multigraph_dependency_chain(graph, nullptr)});
         }
         free_all({task, graph});
         for (; held < 2; ++held)
             free_all({nodes[held]});
     }},
    {"attributes",
     [] {
         thing* const x = thing_new();
         // Together with the increment below, this takes one off the count just when no thing came
         // back. The "times" work does the same within its null branch.
         --g_things_alive;
         if (!x)
             return;
         ++g_things_alive;
         object_addattr_parse(x, "mark", "long"_sym, 0, "3 4");
         object_attr_addattr_parse(x, "mark", "label", "symbol"_sym, 0, "Mark");
         void* const made = attribute_new("filtered", "long"_sym, 0, nullptr, nullptr);
         if (made) {
             attr_addfilterset_clip(made, 0, 10, 1, 1);
             void* const copy = object_clone(made);
             free_all({made, copy});
         }
         object_attr_setdisabled(x, "count"_sym, 1);
         object_attr_enforcelocal(x, "count"_sym);
         void* const clone = object_clone(x);
         // A clone is counted by hand, and only if there is one, because both things are freed
         // below.
         if (clone)
             ++g_things_alive;
         free_all({x, clone});
     }},
    {"times",
     [] {
         thing* const x = thing_new();
         if (!x) {
             --g_things_alive;
             return;
         }
         itmclock* const c = itmclock_new(x, nullptr, nullptr, nullptr, 0);
         timevalue* const t = time_new(
             x, "interval"_sym, (method) + [](void*) {}, TIME_CLOCKS);
         // The clock and the time value were made for x, so x goes last.
         free_all({c, t, x});
     }},
};

// The parameter is an index into s_works, which makes each work a test of its own.
class WithoutMemory : public SchedulerTest, public testing::WithParamInterface<int> {};

} // namespace

TEST_P(WithoutMemory, NothingIsLost) {
    itm_initclass();
    thing_class();
    const auto& [name, work] = s_works[GetParam()];
    // This first run is outside the measurement. Classes made on first use stay for good and would
    // otherwise count as memory that was lost.
    work(); // makes the classes
    EXPECT_FALSE(keeps_something([work] { for_each_failing_allocation(work); }, 6)) << name;
    // Throws away what the failing calls may have posted.
    posted();
}

// The end of the range is excluded and comes from the table, so a work added to s_works is tested
// without a change here.
INSTANTIATE_TEST_SUITE_P(All, WithoutMemory, testing::Range(0, (int)std::size(s_works)));

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
