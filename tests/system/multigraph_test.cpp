/*
 * Builds small directed graphs and checks their order, walks, notices and parallel runs. The
 * fixture makes a node when its letter is first used, connects nodes from strings such as "AB BC",
 * and turns the resulting lists and walks back into letters, so that a test compares strings.
 * Refused edges must leave the graph as it was. A node taken out with multigraph_remove no longer
 * goes with the graph, and the test frees it.
 */
#include "tests/support/kernel.h"
#include "tests/support/listener.h"
#include "zub/multigraph.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysparallel.h"

#include <atomic>
#include <map>
#include <mutex>
#include <thread>

namespace {

// Nodes are letters, edges "AB": outlet 0 of A to inlet 0 of B.
class Graph : public KernelTest {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        graph = multigraph_new(nullptr, 0);
    }
    void TearDown() override {
        object_free(graph);
        KernelTest::TearDown();
    }
    // A new map entry starts as null, which is how the first use is told. The letter is stored in
    // the data pointer itself and flagged as data, as there is no object behind it.
    multinode* operator[](char name) {
        multinode*& node = nodes[name];
        if (!node) {
            node = multinode_new(2, 2, (void*)(intptr_t)name, KFLAG_DATA);
            multigraph_add(graph, node);
        }
        return node;
    }
    void connect(const std::string& edges) {
        // Each edge takes three characters with its space: "AB BC" gives A to B at 0 and B to C at
        // 3.
        for (size_t i = 0; i + 1 < edges.size(); i += 3)
            EXPECT_EQ(multigraph_connect(graph, (*this)[edges[i]], 0, (*this)[edges[i + 1]], 0,
                                         nullptr, KFLAG_REF),
                      0)
                << edges.substr(i, 2);
    }
    static char name(const void* node) { return char((intptr_t)((const multinode*)node)->data); }
    // Takes null as an empty list.
    static std::string names(const _linklist* list) {
        std::string text;
        for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
            text += name(e->thing);
        return text;
    }
    // A null list means that the nodes have no order, which is told as "cycle". The list belongs
    // to the caller and is freed here.
    std::string chain() {
        _linklist* const list = multigraph_dependency_chain(graph, nullptr);
        const std::string text = list ? names(list) : "cycle";
        object_free(list);
        return text;
    }
    std::string walk(char from, long flags) {
        std::string text;
        // Returns nonzero for B and zero for other nodes. This matters with MULTINODE_ITER_BREAK;
        // a walk without it goes on past B.
        const auto add = [](void* item, std::string* to) -> long {
            *to += name(item);
            return to->back() == 'B';
        };
        multinode_iterfun((*this)[from], flags, (method)(long (*)(void*, std::string*))add, &text);
        return text;
    }
    multigraph* graph = nullptr;
    std::map<char, multinode*> nodes;
};
} // namespace

TEST_F(Graph, RefusesCycles) {
    connect("AB BC");
    // Each of these would close a circle with A to B to C, the last one with a single node.
    for (const char* edge : {"BA", "CA", "CB", "AA"})
        EXPECT_EQ(multigraph_connect(graph, (*this)[edge[0]], 0, (*this)[edge[1]], 0, nullptr, 0),
                  -1)
            << edge;
    // Nodes are made with two outlets, 0 and 1, so 2 is out of range, as is the inlet -1 below.
    EXPECT_EQ(multigraph_connect(graph, nodes['A'], 2, nodes['C'], 0, nullptr, 0), -1);
    EXPECT_EQ(multigraph_connect(graph, nodes['A'], 0, nodes['C'], -1, nullptr, 0), -1);
    EXPECT_EQ(linklist_getsize(graph->edges), 2);
    EXPECT_EQ(chain(), "ABC");

    // Let in all the same, a cycle has no order, and walks over it end.
    EXPECT_EQ(multigraph_connect_relaxed(graph, nodes['C'], 0, nodes['A'], 0, nullptr, 0), 0);
    (*this)['D'];
    EXPECT_EQ(multigraph_connect(graph, nodes['C'], 1, nodes['D'], 0, nullptr, 0), 0);
    multinode* cycle = nullptr;
    // With a cycle there is no list, but a node is handed back through the second argument.
    EXPECT_EQ(multigraph_dependency_chain(graph, &cycle), nullptr);
    EXPECT_NE(cycle, nullptr);
    // Goes from A over B and C back to A, which is reported but not entered again, and then on to
    // D, the other edge of C.
    EXPECT_EQ(walk('A', 0), "BCAD");
}

TEST_F(Graph, PutsEachNodeBehindWhatFeedsIt) {
    connect("AB AC BD CD");
    // "ABCD" would respect the edges as well; the test pins down which of the possible orders is
    // given.
    EXPECT_EQ(chain(), "ACBD");
    object_free(graph);
    graph = multigraph_new(nullptr, 0);
    nodes.clear();
    // Adds the nodes in a fixed order first. Left to connect, it would depend on which argument
    // the compiler evaluates first.
    for (const char name : {'A', 'B', 'C', 'D', 'E'})
        (*this)[name];
    connect("CD AD AB BE CE");
    EXPECT_EQ(chain(), "ACBED");
}

TEST_F(Graph, FindsTheOrderWithoutGoingEveryWay) {
    // Each diamond offers two ways and shares its last node with the next, so 28 of them give 2 to
    // the 28th ways but just 28 * 3 + 1 = 85 nodes.
    std::string edges; // 28 diamonds in a row: some hundred million ways
    for (char c = '!'; c < '!' + 84; c += 3)
        for (const auto& [from, to] : {std::pair{0, 1}, {0, 2}, {1, 3}, {2, 3}})
            edges += {char(c + from), char(c + to), ' '};
    connect(edges);
    EXPECT_EQ(chain().size(), 85u);
    // One less than above, because the start isn't reported without MULTINODE_ITER_SELF.
    EXPECT_EQ(walk('!', MULTINODE_ITER_ONCE).size(), 84u);
}

TEST_F(Graph, WalksAsTheFlagsSay) {
    connect("AB AC BD CD DE");
    // Walks go into depth first. Without MULTINODE_ITER_ONCE, D and E are reported once by way of
    // B and again by way of C: "BDE", then "CDE".
    const struct {
        char from;
        long flags;
        const char* given;
    } cases[] = {
        {'A', MULTINODE_ITER_SELF | MULTINODE_ITER_ONCE, "ABDEC"},
        {'A', 0, "BDECDE"},
        {'A', MULTINODE_ITER_NEIGHBOURS, "BC"},
        {'D', MULTINODE_ITER_UPSTREAM | MULTINODE_ITER_ONCE, "BAC"},
        {'A', MULTINODE_ITER_BREAK, "B"}, // skips the rest of A's edges
        {'E', 0, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(walk(c.from, c.flags), c.given) << c.from << " " << c.flags;
}

TEST_F(Graph, KnowsItsEndsAndTellsWhatChanges) {
    std::string notices;
    Listener listener(
        [&](symbol* message, void*, void*) { notices += std::string(message->name) + " "; });
    listener.attach(graph);
    (*this)['A'];
    // A node without edges is both a source and a sink.
    EXPECT_EQ(names(graph->sources) + names(graph->sinks), "AA");
    connect("AB AC DA");
    EXPECT_EQ(names(graph->sources) + " " + names(graph->sinks), "D BC");
    notices.clear();
    EXPECT_EQ(multigraph_remove(graph, nodes['A']), 3);
    // The three edges go before the node does, so a listener never sees an edge to a node that has
    // left.
    EXPECT_EQ(notices, "disconnect disconnect disconnect remove ");
    // B, C and D have lost their edges, so each is in both lists: three and three.
    EXPECT_EQ(names(graph->sources).size() + names(graph->sinks).size(), 6u);
    object_free(nodes['A']);
}

TEST_F(Graph, LosesNoEdgeOfAnInletThatGoes) {
    (*this)['A'], (*this)['B'];
    ASSERT_EQ(multigraph_connect(graph, nodes['A'], 0, nodes['B'], 1, nullptr, 0), 0);
    // Takes away inlet 1 while an edge still ends there. The removal below has to find that edge
    // all the same, or A would keep one to a freed node.
    multinode_resizeio(nodes['B'], 1, 1);
    EXPECT_EQ(multigraph_remove(graph, nodes['B']), 1);
    EXPECT_EQ(linklist_getsize(graph->edges), 0);
    EXPECT_EQ(nodes['A']->connectedoutputs, 0);
    object_free(nodes['B']);
}

TEST_F(Graph, RunsIndependentNodesSideBySide) {
    struct pass {
        std::mutex lock;
        std::string order;
        std::atomic<int> inside = 0;
    } seen;
    const auto run = [](sysparallel_worker*, multinode* node, pass* p) {
        if (name(node) == 'B' || name(node) == 'C') {
            ++p->inside;
            // If B and C ran one after the other, the first would wait here for good; finishing at
            // all proves that they overlap.
            while (p->inside < 2) // the other one has to run, too
                std::this_thread::yield();
        }
        // B and C may get here at the same moment, and a string can't take two appends at once.
        std::lock_guard hold(p->lock);
        p->order += name(node);
    };
    connect("AB AC BD CD");
    multigraph_scheduler* const scheduler = multigraph_scheduler_new(graph);
    multigraph_parallel_iterator* const iterator = multigraph_parallel_iterator_new(
        scheduler, &seen, (method)(void (*)(sysparallel_worker*, multinode*, pass*))run, 2, 0);
    for (int i = 0; i < 100; ++i) {
        // Left at 2, the counter would let B and C pass without waiting for each other.
        seen.inside = 0;
        seen.order.clear();
        ASSERT_EQ(multigraph_parallel_iterator_execute(iterator), 0);
        ASSERT_EQ(seen.order.size(), 4u);
        // A feeds the others and D needs both B and C, so just those two may change places.
        ASSERT_EQ(seen.order.front(), 'A');
        ASSERT_EQ(seen.order.back(), 'D');
        multigraph_scheduler_complete(scheduler);
    }
    // The iterator was made from the scheduler and goes before it.
    multigraph_parallel_iterator_free(iterator);
    object_free(scheduler);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
