/*
 * Builds a small class of boxes, "wave", that takes part in a domain, and checks that the domain's
 * graph follows the cords in the patcher. Each wave makes its inlets, outlets and node when it is
 * created and gives them back when it is freed; the first node in a patcher brings the graph into
 * being and the last one takes it away. The fixture registers the class once and makes waves as
 * objects typed into text boxes. Connecting these boxes adds edges to the graph, and freeing a
 * cord removes its edge. The last tests cover resizing and namespaces.
 */
#include "kernel/object/typedmess.h"
#include "patcher/scripting/scripting.h"
#include "tests/patcher/support/textbox.h"
#include "zub/class.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/patcherdomain.h"
#include "zub/registry.h"
#include "zub/symbol.h"

#include <utility>

namespace {
// An object of the domain "waves", with two inlets and two outlets.
struct wave {
    // The header comes first, since object_alloc gives a plain object pointer that is cast to
    // wave.
    object ob;
    multinode* node;
    multigraph* graph;
    void** inlets;
    void** outlets;
};

symbol* domain() {
    return gensym("waves");
}

// The node is given the same numbers of inlets and outlets as the box, and the graph that it
// joined comes back through the last argument. This needs a patcher around the object, which is
// why new_wave binds one first.
void* wave_new(symbol*, long, atom*) {
    auto* const x = (wave*)object_alloc(class_findbyname(gensym("box"), gensym("wave")));
    patcherdomain_makeinlets(x, 2, &x->inlets, nullptr);
    patcherdomain_makeoutlets(x, 2, &x->outlets, nullptr);
    x->node = patcherdomain_node_new(x, domain(), 2, 2, &x->graph);
    return x;
}

void wave_free(wave* x) {
    patcherdomain_node_free(x, domain(), x->node);
    patcherdomain_freeinlets(x, x->inlets);
    patcherdomain_freeoutlets(x, x->outlets);
}

void* wave_getdomain(wave*, long, long) {
    return domain();
}
void* wave_getmultinode(wave* x, symbol*, long, long) {
    return x->node;
}
void* wave_getmultigraph(wave* x, symbol*) {
    return x->graph;
}

class PatcherDomain : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        // A class can stay registered for the whole run, so this happens for the first test only.
        // The result is kept, and a failure would stop each later test here as well.
        static const bool made = [] {
            zubclass* const c = class_new("wave", (method)wave_new, (method)wave_free, sizeof(wave),
                                          nullptr, ATYPE_GIMME, 0);
            const struct {
                const char* name;
                method function;
            } messages[] = {
                {"patcherdomain_getdomain", (method)wave_getdomain},
                {"patcherdomain_getmultinode", (method)wave_getmultinode},
                {"patcherdomain_getmultigraph", (method)wave_getmultigraph},
                {"connectionaccept", (method)patcherdomain_simple_connectionaccept},
                {"patchlineupdate", (method)patcherdomain_simple_patchlineupdate},
            };
            for (const auto& each : messages)
                class_addmethod(c, each.function, each.name, ATYPE_CANT, 0);
            return class_register(gensym("box"), c) == 0;
        }();
        ASSERT_TRUE(made);
        p = new_patcher();
    }
    // Takes the members of the record without the braces: "id": "a" becomes {"text": "wave", "id":
    // "a"}.
    _jbox* new_wave(const char* json) {
        void* const before = std::exchange(gensym("#P")->thing, p); // as when it is typed there
        _jbox* const box =
            new_box(p, ("{\"text\": \"wave\", " + std::string(json) + "}").c_str(), "newobj");
        // The former binding returns before anything else is made, so the patcher is current just
        // while the object is created.
        gensym("#P")->thing = before;
        return box;
    }
    static wave* shown(_jbox* box) { return (wave*)jbox_get_object(box); }
    _jpatcher* p = nullptr;
};
} // namespace

TEST_F(PatcherDomain, KeepsAGraphLikeTheCords) {
    _jbox* const a = new_wave(R"("id": "a", "patching_rect": [0, 0, 60, 22])");
    _jbox* const b = new_wave(R"("id": "b", "patching_rect": [0, 99, 60, 22])");
    _jbox* const c = new_wave(R"("id": "c", "patching_rect": [300, 99, 60, 22])");
    ASSERT_NE(shown(a), nullptr);
    multigraph* const graph = shown(a)->graph;
    ASSERT_NE(graph, nullptr);
    EXPECT_EQ(shown(b)->graph, graph);
    EXPECT_EQ(patcherdomain_graph(shown(c), domain()), graph);
    EXPECT_EQ(jbox_outletcanconnecttoinlet(b, a, 0, 0), 1);

    _jpatchline* const first = connect(a, 0, b, 0);
    // Connected second, but c stands at 300 and b at 0, so the edge to c must come first in the
    // list of the outlet.
    connect(a, 0, c, 1);
    EXPECT_EQ(linklist_getsize(graph->edges), 2);
    // From right to left, as messages go.
    EXPECT_EQ(((multiedge*)linklist_getindex(shown(a)->node->outputs[0], 0))->destination,
              shown(c)->node);

    EXPECT_EQ(jbox_outletcanconnecttoinlet(a, b, 0, 0), 0); // it would go round
    // Empties what was posted so far, so that the next check sees just the message about the loop.
    // The refused cord must not leave an edge behind either.
    posted();
    connect(b, 1, a, 1);
    EXPECT_EQ(posted(), "infinite loop connecting outlet 1 to (wave) inlet 1");
    EXPECT_EQ(linklist_getsize(graph->edges), 2);

    object_free(first);
    EXPECT_EQ(linklist_getsize(graph->edges), 1);
}

TEST_F(PatcherDomain, HasAGraphFromTheFirstNodeToTheLast) {
    _jbox* const a = new_wave(R"("id": "a")");
    _jbox* const b = new_wave(R"("id": "b")");
    // The registry tells the namespace, which is needed to look for the graph after the nodes are
    // gone.
    symbol *name_space = nullptr, *name = nullptr;
    ASSERT_EQ(object_findregisteredbyptr(&name_space, &name, shown(a)->graph), 0);
    EXPECT_EQ(name, domain());
    jpatcher_deleteobj(p, a);
    EXPECT_NE(object_findregistered(name_space, domain()), nullptr);
    jpatcher_deleteobj(p, b);
    EXPECT_EQ(object_findregistered(name_space, domain()), nullptr);
    // Starts with a pointer that isn't null, so that the check below proves that the failing call
    // has cleared it.
    multigraph* none = (multigraph*)p;
    void* const loose = new_receiver(); // in no patcher
    EXPECT_EQ(patcherdomain_node_new(loose, domain(), 1, 1, &none), nullptr);
    EXPECT_EQ(none, nullptr);
    object_free(loose);
}

TEST_F(PatcherDomain, KeepsTheFirstInletsAndOutlets) {
    wave* const x = shown(new_wave(R"("id": "a")"));
    void* const inlet = x->inlets[0];
    void* const outlet = x->outlets[0];
    long inlets = 2, outlets = 2;
    const struct { long inlets, outlets; } cases[] = {{4, 3}, {2, 1}, {1, 0}, {3, 2}};
    for (const auto& c : cases) {
        // std::exchange passes the former count and keeps the new one for the next round, so the
        // sizes run 2, 4, 2, 1, 3.
        patcherdomain_inlets_resize(x, c.inlets, &x->inlets, std::exchange(inlets, c.inlets));
        patcherdomain_outlets_resize(x, c.outlets, &x->outlets, std::exchange(outlets, c.outlets),
                                     nullptr);
        EXPECT_EQ(inlet_count(x), c.inlets);
        EXPECT_EQ(outlet_count(x), c.outlets);
        // The first entries can be compared as long as they have survived. In the list of inlets
        // the last entry is null, so with one inlet the entry 0 is that null, and there is no
        // outlet at all. What the last row adds after that is new.
        if (c.inlets == 4 || c.inlets == 2) {
            EXPECT_EQ(x->inlets[0], inlet);
            EXPECT_EQ(x->outlets[0], outlet);
        }
        EXPECT_EQ(x->inlets[c.inlets - 1], nullptr);
    }
}

TEST_F(PatcherDomain, HasClassesOfItsOwn) {
    symbol* const name_space = gensym("waveclasses");
    static long made;
    const auto create = [](symbol*, symbol*, long, atom*) -> void* {
        ++made;
        return new_receiver();
    };
    // Setting up the same namespace twice must do no harm.
    for (int i = 0; i < 2; ++i)
        patcherdomain_namespace_init(name_space,
                                     (method)(void* (*)(symbol*, symbol*, long, atom*))create);
    EXPECT_NE(class_getifloaded(name_space, gensym("newobj")), nullptr);
    void* const factory = object_findregistered(gensym("jpatcher_classfactory"), name_space);
    ASSERT_NE(factory, nullptr);
    object_method_typed(factory, gensym("anyname"), 0, nullptr, nullptr);
    EXPECT_EQ(made, 1);
    // The call above took no result, so the receiver that the factory made is reached as the
    // newest object and freed here.
    object_free(g_zub_newest);

    zubclass* const c = class_new("wavebox", nullptr, nullptr, sizeof(object), nullptr, 0);
    EXPECT_EQ(patcherdomain_class_register(name_space, c, 0), 0);
    EXPECT_EQ(class_getifloaded(name_space, gensym("wavebox")), c);
    EXPECT_NE(class_is_box(c), 0);
    // The new class counts as a box class but is found in its own namespace only.
    EXPECT_EQ(class_getifloaded(gensym("box"), gensym("wavebox")), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
