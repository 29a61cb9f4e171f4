/*
 * Joins small text boxes with cords and checks what becomes of the cords: what they carry and in
 * which order, how they probe signals, how they are written and read, where their corners lie, and
 * how they are hit, painted and found. Results are mostly compared as text: sent_order names the
 * boxes in the order they are reached, points gives the corners, json what would be written.
 * Reading arrived or posted also empties it, so a test sees only what came since the last reading.
 * Methods added to boxes are plain functions and keep what they hear in static variables.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/cords/probes.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/textbox.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/inlet.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cmath>
#include <string>
#include <utility>
#include <vector>

using Cord = CordTest;

// Asks through the attribute, as other objects would, and rounds to whole numbers so that
// expectations stay short. The atoms belong to the caller afterwards and are freed here; none may
// come at all.
static std::string points(_jpatchline* line, const char* attribute = "midpoints") {
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(line, gensym(attribute), &count, &atoms);
    std::string text;
    for (long i = 0; i < count; ++i)
        text += (i ? " " : "") + std::to_string((long)std::lround(atom_getfloat(atoms + i)));
    if (atoms)
        sysmem_freeptr(atoms);
    return text;
}

// Takes x and y by turns. An empty list removes all corners. The cord may change what it is given:
// a first corner at x 50 can come back as 10 to keep the first segment upright.
static void set_points(_jpatchline* line, std::vector<double> values) {
    std::vector<atom> atoms(values.size());
    for (size_t i = 0; i < values.size(); ++i)
        atom_setfloat(&atoms[i], values[i]);
    object_attr_setvalueof(line, "midpoints"_sym, (long)atoms.size(), atoms.data());
}

static void move_box(_jbox* box, double x, double y) {
    const _pt place{x, y};
    jbox_set_patching_position(box, &place);
}

// --- Connecting

TEST_F(Cord, CarriesMessagesUnlessDisabled) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 0, 100);
    _jpatchline* line = connect(a, 1, b, 1);
    ASSERT_TRUE(line);
    outlet* out = jbox_getoutlet(a, 1);
    outlet_int(out, 5);
    EXPECT_EQ(arrived(), "b in1 5");
    // Disabling takes the connection away but keeps the cord, so that it can come back below.
    object_attr_setchar(line, "disabled"_sym, 1);
    outlet_int(out, 6);
    EXPECT_EQ(arrived(), "");
    object_attr_setchar(line, "disabled"_sym, 0);
    outlet_int(out, 7);
    EXPECT_EQ(arrived(), "b in1 7");
    object_free(line);
    outlet_int(out, 8);
    EXPECT_EQ(arrived(), "");
}

TEST_F(Cord, SendsToTheRightmostBoxFirst) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 10, 100),
          *c = new_textbox(p, "c", 200, 100), *d = new_textbox(p, "d", 100, 100);
    connect(a, 0, c, 0);
    _jpatchline* last = connect(a, 0, b, 0);
    connect(a, 0, d, 0);
    // By their left edges c lies at 200, d at 100 and b at 10; the order in which they were
    // connected doesn't matter.
    EXPECT_EQ(sent_order(a), "c d b");
    // Moving a box is enough to sort again: at 300 it is now the rightmost.
    move_box(b, 300, 100);
    EXPECT_EQ(sent_order(a), "b c d");

    // Both moves are made before the order is asked for: d at 250, c at 200 and b at 10 give the
    // order below.
    jpatcher_beginbulkupdate(p);
    move_box(b, 10, 100);
    move_box(d, 250, 100);
    jpatcher_finishbulkupdate(p);
    EXPECT_EQ(sent_order(a), "d c b");

    // A connection that comes back takes its place again.
    object_attr_setchar(last, "disabled"_sym, 1);
    object_attr_setchar(last, "disabled"_sym, 0);
    EXPECT_EQ(sent_order(a), "d c b");
}

TEST_F(Cord, LeavesAConnectionToTheCordThatTookIt) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    _jpatchline* line = connect(a, 0, b, 0);
    // A disabled cord gives its ports free, so the same pair can be connected again by another
    // one.
    object_attr_setchar(line, "disabled"_sym, 1);
    ASSERT_TRUE(connect(a, 0, b, 0));
    // The ports are taken now, so enabling fails and the cord stays disabled instead of claiming a
    // connection that it doesn't have.
    EXPECT_NE(object_attr_setchar(line, "disabled"_sym, 0), 0);
    EXPECT_TRUE(line->disabled);
    // Files may hold both, in any order.
    EXPECT_TRUE(new_cord(p, R"({"source": ["a", 0], "destination": ["b", 0], "disabled": 1})"));
    // Freeing the disabled cord must not cut the connection of the one that replaced it.
    object_free(line);
    EXPECT_EQ(sent_order(a), "b");
}

TEST_F(Cord, IsNotMadeToMissingPorts) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    connect(a, 0, b, 0);
    // These boxes have the ports 0 and 1, so 2 is the first beyond them. A port of -1 is refused
    // without a word.
    const struct {
        long outlet, inlet;
        const char* posted;
    } cases[] = {
        {2, 0, "patchcord outlet out of range: deleting patchcord"},
        {0, 2, "patchcord inlet out of range: deleting patchcord"},
        {0, 0, "error connecting outlet 1 to textbox inlet 1"}, // it has such a cord
        {-1, 0, ""},
        {0, -1, ""},
    };
    posted();
    for (const auto& c : cases) {
        EXPECT_FALSE(connect(a, c.outlet, b, c.inlet));
        const std::string lines = posted();
        // An empty text is found in any other, so this says nothing for the last two cases; the
        // next line is what asks them to be silent.
        EXPECT_NE(lines.find(c.posted), lines.npos) << lines;
        EXPECT_EQ(lines.empty(), !*c.posted) << lines;
    }
    // No refused cord may stay behind in the list.
    EXPECT_EQ(linklist_getsize(p->lines), 1);
    EXPECT_EQ(sent_order(a), "b");
}

TEST_F(Cord, CompletesFromEitherEnd) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 0, 100);
    for (const bool startloose : {false, true}) {
        // A null box with port -1 leaves that end open; the other end is connected as usual.
        _jpatchline* line = startloose ? connect(nullptr, -1, b, 1) : connect(a, 1, nullptr, -1);
        ASSERT_TRUE(line);
        jpatchline_insertsegment(line, 0, 70, 70); // the loose end
        // Pending means that the cord waits for its inlet, so a cord whose begin is loose isn't
        // pending.
        EXPECT_EQ(jpatchline_get_pending(line), !startloose);
        EXPECT_EQ(sent_order(a, 1), "");
        EXPECT_EQ(startloose ? jpatchline_completeconnection(line, a, 1)
                             : jpatchline_completeconnection(line, b, 1),
                  0);
        // The point that stood for the loose end goes once a box takes its place.
        EXPECT_EQ(points(line), "");
        EXPECT_EQ(sent_order(a, 1), "b");
        // Both ends are taken by now, so a further box is refused and a message is posted, which
        // is looked for after the loop.
        EXPECT_EQ(jpatchline_completeconnection(line, b, 0), -1);
        // Frees the ports, since the second round connects the same pair from the other side.
        object_free(line);
    }
    EXPECT_NE(posted().find("connection already completed."), std::string::npos);
}

TEST_F(Cord, GoesWithItsBoxes) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b"), *c = new_textbox(p, "c");
    connect(a, 0, b, 0);
    connect(b, 0, c, 0);
    connect(a, 0, c, 0);
    connect(b, 0, b, 1); // to itself
    long in, out;
    // The cord from b to itself counts on both sides: a to b and b to b come in, b to c and b to b
    // go out.
    jpatcher_getboxconnectioncounts(p, b, &in, &out);
    EXPECT_EQ(in, 2);
    EXPECT_EQ(out, 2);
    object_free(b);
    // Three of the four cords touched b; only the one from a to c is left.
    EXPECT_EQ(linklist_getsize(p->lines), 1);
    EXPECT_EQ(sent_order(a), "c");
    object_free(p); // with a cord left
}

// A probe that outlived its cord would get messages on other threads.
TEST_F(Cord, LeavesItsProbeWhenItIsUnplugged) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    // Both cords leave the same outlet, which has room for one probe, so each must know whether
    // the probe there is its own.
    _jpatchline *line = connect(a, 0, b, 0), *other = connect(a, 0, b, 1);
    outlet* out = jbox_getoutlet(a, 0);
    outlet_cache_setprobe(out, other);
    jpatchline_unplug(line);
    // The cord that goes doesn't own the probe and has to leave it alone.
    EXPECT_EQ(out->probe, other);
    jpatchline_unplug(other);
    EXPECT_EQ(out->probe, nullptr);
    // Connected again, so that freeing has something to take down: the same must happen as when it
    // is unplugged.
    jpatchline_plugin(other);
    outlet_cache_setprobe(out, other);
    object_free(other);
    EXPECT_EQ(out->probe, nullptr);
}

TEST_F(Cord, EndsItsProbeWhenItGoes) {
    // The plus before the lambda below makes it a plain function pointer, which works only without
    // captures. So the counter is static, and is reset by hand for tests that run more than once.
    static int ended;
    ended = 0;
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    object_addmethod(
        a, (method) + [](void*, long) { ++ended; }, "signal_endprobe", ATYPE_CANT, 0);
    _jpatchline* line = connect(a, 0, b, 0);
    // The probe asks methods whose names begin with the type of the outlet, so without this the
    // one added above would not be called.
    line->outlet->type = "signal"_sym;
    jpatchline_startprobe(line, nullptr);
    object_free(line);
    // Exactly once: freeing must end the probe and must not end it twice.
    EXPECT_EQ(ended, 1);
}

// As when somebody connects another object to the outlet in a subpatcher.
TEST_F(Cord, EndsItsProbeWhereItBegan) {
    static std::string told;
    told.clear();
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    _jpatchline* const line = connect(a, 0, b, 0);
    // Chained to the outlet of the cord, this inlet passes on the type of whatever feeds it, so
    // the real source of the cord is a box further up.
    inlet* const port = c_inlet_new(a, line->outlet, nullptr, nullptr);
    inlet_chain(port);
    const auto source = [&](const char* id) {
        _jbox* const box = new_textbox(p, id);
        object_addmethod(
            box, (method) + [](_jbox* x, long) { told += std::string(x->id->name) + " on, "; },
            "signal_startprobe", ATYPE_CANT, 0);
        object_addmethod(
            box, (method) + [](_jbox* x, long) { told += std::string(x->id->name) + " off, "; },
            "signal_endprobe", ATYPE_CANT, 0);
        jbox_getoutlet(box, 0)->type = "signal"_sym;
        return box;
    };
    _jbox *const first = source("first"), *const second = source("second");
    outlet_add(jbox_getoutlet(first, 0), port);
    jpatchline_startprobe(line, nullptr);
    // The source changes while the probe runs. Asking for the source again at the end would find
    // the second one, which never heard of a begin.
    outlet_rm(jbox_getoutlet(first, 0), port);
    outlet_add(jbox_getoutlet(second, 0), port);
    jpatchline_endprobe(line);
    // The end goes to the box that had the begin, and the second hears nothing of this probe.
    EXPECT_EQ(std::exchange(told, ""), "first on, first off, ");
    jpatchline_startprobe(line, nullptr);
    // The box that is probed goes first, so ending the probe afterwards must neither call it nor
    // fail.
    object_free(second);
    jpatchline_endprobe(line);
    EXPECT_EQ(told, "second on, ");
}

// --- Files

TEST_F(Cord, IsWrittenAndReadBack) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 0, 200);
    _jpatchline* line = connect(a, 1, b, 0);
    // Without anything unusual only the two ends are written; color, corners and the like appear
    // once they differ.
    EXPECT_EQ(json(line), "source a 1, destination b 0");
    const _jrgba red{1, 0, 0, 1};
    jpatchline_set_color(line, &red);
    jpatchline_set_hidden(line, 1);
    set_points(line, {60, 100, 20, 100});
    // Taken from the cord and not from the numbers above, since it may straighten its first and
    // last segment.
    const std::string straight = points(line);
    object_attr_setchar(line, "disabled"_sym, 1);
    const std::string written = json(line);
    EXPECT_NE(written.find("hidden 1, color 1.000000 0.000000 0.000000 1.000000, midpoints "),
              written.npos)
        << written;
    EXPECT_TRUE(written.ends_with("disabled 1")) << written;

    _dictionary* d = dictionary_new();
    jpatchline_appendtodictionary(line, d);
    // The first cord goes before the second is made from the dictionary, so nothing can be taken
    // over from it directly.
    object_free(line);
    atom atoms[2];
    atom_setobj(atoms, p);
    atom_setobj(atoms + 1, d);
    line = (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 2, atoms);
    // The dictionary may go at once: the cord has to hold what it needs by the end of its making.
    object_free(d);
    ASSERT_TRUE(line);
    EXPECT_EQ(json(line), written);
    EXPECT_EQ(points(line), straight);
    // It was written as disabled and must not connect itself when it is read.
    EXPECT_EQ(sent_order(a, 1), "");

    // "order" tells the place among several connections.
    object_attr_setchar(line, "disabled"_sym, 0);
    // Both cords leave the same outlet. The new one leads to the inlet further right and takes
    // place 0, so the older one goes to place 1. Only now is there an order to write: with one
    // connection it was left out.
    _jpatchline* second = connect(a, 1, b, 1);
    EXPECT_TRUE(json(line).ends_with("order 1")) << json(line);
    EXPECT_TRUE(json(second).ends_with("order 0")) << json(second);
}

TEST_F(Cord, TakesBoxesFromFilesByNameOnly) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 0, 0, "\"varname\": \"osc\", ");
    ASSERT_TRUE(a && b);
    // A box is found by its varname as well as by its id.
    EXPECT_TRUE(new_cord(p, R"({"source": ["a", 0], "destination": ["osc", 0]})"));
    // In memory an atom may hold a box itself, but a number in a file that happens to be the
    // address of a box must not be taken for one.
    const std::string address = std::to_string((long)b);
    EXPECT_FALSE(
        new_cord(p, (R"({"source": ["a", 1], "destination": [)" + address + ", 0]}").c_str()));
    EXPECT_FALSE(new_cord(p, "{}"));
    // Here the ends are there but without ports, in one case not even as a list.
    EXPECT_FALSE(new_cord(p, R"({"source": ["a"], "destination": "b"})"));

    // While pasting, ids that were taken lead to the boxes that asked for them.
    p->namechanges = dictionary_new();
    jpatcher_appendnamechange(p, "a"_sym, "b"_sym);
    _jpatchline* line = new_cord(p, R"({"source": ["a", 0], "destination": ["a", 1]})");
    ASSERT_TRUE(line);
    // Both ends name "a" and both come out at b, although a box with the id "a" exists: the change
    // of names goes before the search.
    EXPECT_EQ(line->box1, b);
    // The patcher lets go of the dictionary before it is freed, so it isn't left with a pointer to
    // it.
    object_free(std::exchange(p->namechanges, nullptr));
}

TEST_F(Cord, HasAColorOfItsOwnWhenItDiffersFromThePatchers) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b"), 0);
    _jrgba usual;
    ASSERT_EQ(object_attr_getcolor(p, "patchlinecolor"_sym, &usual), 0);
    const _jrgba green{0, 1, 0, 1};
    jpatchline_set_color(line, &green);
    EXPECT_TRUE(line->customcolor);
    // The mark comes from comparing with the color of the patcher, not from the act of setting, so
    // setting the usual color takes it away again.
    jpatchline_set_color(line, &usual);
    EXPECT_FALSE(line->customcolor);
    atom two[2] = {};
    // Two numbers are too few for a color, so they are refused.
    EXPECT_NE(object_attr_setvalueof(line, "patchlinecolor"_sym, 2, two), 0);
}

TEST_F(Cord, RefusesToChangeWhatItsConnectionTells) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b"), 0);
    // An answer other than 0 means refusal. The loop takes one name of each kind: boxes, ports,
    // points and channels.
    for (const char* name : {"box1", "outletnum", "inlet", "startpoint", "allpoints", "channels"})
        EXPECT_NE(object_attr_setlong(line, gensym(name), 1), 0) << name;
    EXPECT_EQ(line->outletnum, 0);
    EXPECT_EQ(jpatchline_get_box1(line), line->box1);
    EXPECT_EQ(object_attr_getlong(line, "channels"_sym), 1);
}

// --- Geometry

TEST_F(Cord, RunsFromPortToPort) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a", 100, 100), *b = new_textbox(p, "b", 300, 200);
    _jpatchline* line = connect(a, 0, b, 0);
    _rect port;
    jbox_ioplacement(b, nullptr, 0, &port, nullptr, 0);
    double x, y;
    ASSERT_EQ(jpatchline_get_endpoint(line, &x, &y), 0);
    EXPECT_EQ(x, b->patching_rect.x + port.x + port.width / 2);
    // The end lies in the middle of the port from left to right, but one above its middle in
    // height.
    EXPECT_EQ(y, b->patching_rect.y + port.y + port.height / 2 - 1);
    const double before = x;
    move_box(b, 310, 200);
    jpatchline_get_endpoint(line, &x, &y);
    // Asked again after the box has moved by 10, so an end that was remembered and not worked out
    // anew would show.
    EXPECT_EQ(x, before + 10);
    _rect bounds;
    jpatchline_getbounds(line, &bounds);
    // The bounds reach a little beyond the end point, for the width of the cord.
    EXPECT_NEAR(bounds.x + bounds.width, x + 2, 1);
}

TEST_F(Cord, SnapsItsMidPoints) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b", 200, 300), 0);
    double x, y;
    jpatchline_get_startpoint(line, &x, &y);
    const auto first = [&] { return line->trail->points[0]; };
    jpatchline_insertsegment(line, 0, x + 5, 100); // stays where it was put
    EXPECT_EQ(first().x, x + 5);
    // The same place as before, now set instead of inserted: 5 beside the begin is near enough to
    // snap to it, 7 below is not.
    jpatchline_setmidpoint(line, 0, x + 5, 100);
    EXPECT_EQ(first().x, x);
    jpatchline_setmidpoint(line, 0, x + 7, 100);
    EXPECT_EQ(first().x, x + 7);
    // Only 3 lower than the begin, near enough to snap, but that would make the first segment
    // level.
    jpatchline_setmidpoint(line, 0, x + 100, y + 3); // the first segment never lies flat
    EXPECT_EQ(first().y, y + 3);
    // An index of -1 appends, so the new corner has index 1.
    jpatchline_insertsegment(line, -1, 0, 0);
    // 6 below the begin is 3 below the corner before it, so it takes the height of that corner.
    jpatchline_setmidpoint(line, 1, 30, y + 6);
    EXPECT_EQ(line->trail->points[1].y, y + 3);
}

TEST_F(Cord, KeepsAnyNumberOfMidPoints) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b"), 0);
    // Each goes in front of those before it, so they end up backwards: 34 is first and 0 last.
    for (long i = 0; i < 35; ++i)
        jpatchline_insertsegment(line, 0, (double)i, 0);
    EXPECT_EQ(line->trail->count, 35);
    EXPECT_EQ(line->trail->points[0].x, 34);
    EXPECT_EQ(line->trail->points[34].x, 0);
    // First the last corner goes, then the first. Of 34 to 0 this leaves 33 to 1, with 1 at index
    // 32.
    jpatchline_removesegment(line, -1);
    jpatchline_removesegment(line, 0);
    EXPECT_EQ(line->trail->points[0].x, 33);
    EXPECT_EQ(line->trail->points[32].x, 1);
    set_points(line, {});
    // Nothing is left to remove; it must be harmless, and the count must not fall below zero.
    // Setting a corner that isn't there answers -1.
    jpatchline_removesegment(line, 0);
    EXPECT_EQ(line->trail->count, 0);
    EXPECT_EQ(jpatchline_setmidpoint(line, 0, 1, 1), -1);
}

TEST_F(Cord, MovesSegmentsAcrossTheirDirection) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b", 200, 300), 0);
    // Makes each move twice, once as a message and once by calling the function, so that both ways
    // are tried; results therefore shift by double the amount. The second runs only if the first
    // answered 0, and any refusal gives an answer other than 0.
    const auto move = [&](const char* arguments) {
        atom result;
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, arguments);
        const long answer =
            object_method_typed(line, "movesegment"_sym, count, atoms, &result) ||
            jpatchline_movesegment(line, nullptr, count, atoms, &result); // the second one's code
        sysmem_freeptr(atoms);
        return answer;
    };
    // Three corners make four segments: 0 leads from the outlet to the first corner, 3 from the
    // last corner to the inlet.
    set_points(line, {50, 100, 120, 100, 120, 200});
    EXPECT_EQ(points(line), "10 100 120 100 120 200"); // the first segment is upright
    // Segment 1 lies level, so it moves only up and down: the 3 is ignored, and both of its
    // corners go from 100 to 108.
    move("1 3. 4.");
    EXPECT_EQ(points(line), "10 108 120 108 120 200"); // twice 4 down
    move("2 3. 4.");
    // Segment 2 is upright and moves only sideways, twice 3. The corner it shares with segment 1
    // goes along.
    EXPECT_EQ(points(line), "10 108 126 108 126 200");
    // The fourth argument lifts the limit to one direction: twice 3 and twice 4 are added to both
    // corners of segment 2, 126 becomes 132, 108 becomes 116 and 200 becomes 208. The first corner
    // belongs to segment 1 and stays.
    move("2 3. 4. 1");
    EXPECT_EQ(points(line), "10 108 132 116 132 208");
    // The first and last segment hang on the boxes and can't be moved; the last of these calls
    // lacks a number.
    EXPECT_TRUE(move("0 3. 4."));
    EXPECT_TRUE(move("3 3. 4."));
    EXPECT_TRUE(move("1 3."));
}

TEST_F(Cord, MovesItsMidPointsWhenBothBoxesMove) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 200, 300);
    _jpatchline* line = connect(a, 0, b, 0);
    set_points(line, {50, 100, 120, 100, 120, 200});
    const auto move = [&](std::vector<_jbox*> boxes) {
        // The message wants the name of the attribute, the way to go sideways and down, and then
        // the boxes.
        std::vector<atom> atoms(3);
        atom_setsym(&atoms[0], "patching_rect"_sym);
        atom_setfloat(&atoms[1], 10);
        atom_setfloat(&atoms[2], 20);
        for (_jbox* box : boxes)
            atom_setobj(&atoms.emplace_back(), box);
        object_method_typed(p, "moveboxes"_sym, (long)atoms.size(), atoms.data(), nullptr);
    };
    EXPECT_EQ(points(line), "10 100 120 100 120 200");
    // Both ends move by 10, 20, so every corner does too and the cord keeps its form.
    move({b, a});
    EXPECT_EQ(points(line), "20 120 130 120 130 220");
    move({a}); // only the upright segment follows
    // The first corner goes from 20 to 30 to stay under the outlet, but keeps its height; the
    // other corners stay.
    EXPECT_EQ(points(line), "30 120 130 120 130 220");
}

TEST_F(Cord, IsHitOnItsSegments) {
    _jpatcher* p = new_patcher();
    _jpatchline *old = connect(new_textbox(p, "a"), 0, new_textbox(p, "b", 200, 300), 0),
                *line = connect(new_textbox(p, "c"), 0, new_textbox(p, "d", 200, 300), 0);
    for (_jpatchline* l : {old, line}) {
        set_points(l, {50, 100, 150, 100});
        // The hit test works with paths, which are made when somebody asks for them, as painting
        // would do.
        jpatchline_getpath(l);
    }
    void* hit;
    long segment;
    // The level segment lies at 100, and both cords have it at the same place. 99 is near enough
    // to hit it, 96 below is not.
    jpatcher_hittest_line(p, nullptr, &hit, &segment, 100, 99);
    EXPECT_EQ(hit, line); // the newest
    EXPECT_EQ(segment, 1);
    jpatcher_hittest_line(p, nullptr, &hit, &segment, 100, 96);
    EXPECT_EQ(hit, nullptr);

    // New corners also drop the path that was made for the old ones.
    set_points(line, {});
    // It has the same boxes' places and a path of its own, and would be hit instead.
    object_free(old);
    double x1, y1, x2, y2;
    jpatchline_get_startpoint(line, &x1, &y1);
    jpatchline_get_endpoint(line, &x2, &y2);
    // Without corners the cord is a single segment, so the middle between its ends lies on it.
    jpatcher_hittest_line(p, nullptr, &hit, &segment, (x1 + x2) / 2, (y1 + y2) / 2);
    EXPECT_EQ(hit, nullptr); // it has no path yet
    jpatchline_getpath(line);
    jpatcher_hittest_line(p, nullptr, &hit, &segment, (x1 + x2) / 2, (y1 + y2) / 2);
    EXPECT_EQ(hit, line);
    EXPECT_EQ(segment, 0);
}

TEST_F(Cord, FindsSegmentsThatCrossARectangle) {
    const _rect r{10, 10, 10, 10};
    EXPECT_TRUE(jpatchline_lineintersectsrect({0, 15}, {30, 15}, r));
    EXPECT_TRUE(jpatchline_lineintersectsrect({15, 15}, {15, 40}, r));
    EXPECT_FALSE(jpatchline_lineintersectsrect({12, 12}, {18, 18}, r)); // wholly inside
    EXPECT_FALSE(jpatchline_lineintersectsrect({0, 0}, {30, 5}, r));
    // At x 10 this line is already at about 31.7, below the lower edge at 20. The rectangle around
    // the line does overlap, so comparing rectangles alone would be wrong here.
    EXPECT_FALSE(jpatchline_lineintersectsrect({0, 15}, {15, 40}, r)); // past the corner
}

TEST_F(Cord, IsBentWhenCordsAreCurved) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b", 200, 0), 0);
    const auto height = [&] {
        // Without this the height could come from a path made before the change.
        jpatchline_freepath(line);
        _rect bounds;
        jpatchline_getbounds(line, &bounds);
        return bounds.height;
    };
    const auto move = [this] { // they bend in small steps
        for (int i = 0; i < 20; ++i) {
            pass_time(34);
            sched_dequeue();
        }
    };
    const double straight = height();
    atom on;
    atom_setlong(&on, 1);
    // No object is passed: the setting holds for all cords and not for this one.
    jpatchline_attrset_patchline_curved(nullptr, nullptr, 1, &on);
    move();
    EXPECT_GT(height(), straight + 10);
    // No value counts as off. It also leaves the setting as other tests expect it.
    jpatchline_attrset_patchline_curved(nullptr, nullptr, 0, nullptr);
    move();
    // Compared exactly: at the end of the movement nothing of the bend may remain.
    EXPECT_EQ(height(), straight);
}

TEST_F(Cord, PaintsInItsTypesColours) {
    _jpatcher* p = new_patcher();
    void* view = show(p);
    t_jsurface* surface = jgraphics_image_surface_create(SURFACE_ARGB, 100, 100);
    const _jrgba colors[] = {{1, 0, 0, 1}, {0, 0, 1, 1}};
    for (const char* type : {"", "signal", "multichannelsignal", "vbl_matrix", "vbl_gl_texture"}) {
        _jbox *a = new_textbox(p, "a", 10, 0), *b = new_textbox(p, "b", 10, 60);
        _jpatchline* line = connect(a, 0, b, 0);
        // The type is set by attribute, so the outlets needn't have it; an empty name becomes a
        // null symbol, the plain way to paint.
        object_attr_setsym(line, "defpaintmethod"_sym, *type ? gensym(type) : nullptr);
        EXPECT_EQ(jpatchline_issignaltype(line), std::string(type).ends_with("signal"));
        double x, y;
        jpatchline_get_startpoint(line, &x, &y);
        for (const _jrgba& color : colors) {
            jpatchline_set_color(line, &color);
            jgraphics_image_surface_clear(surface, 0, 0, 100, 100);
            canvas = jgraphics_create(surface);
            jpatchline_paint(line, (object*)view, 0, nullptr);
            // The canvas is set to null before the context is destroyed, so it never points to one
            // that is gone.
            jgraphics_destroy(std::exchange(canvas, nullptr));
            // Adds up one column of pixels below the outlet, in the gap between the boxes. Some
            // types may paint patterns or add other colors, so a single pixel would tell little;
            // the sum has to lean towards the color of the cord.
            double red = 0, blue = 0;
            for (long down = 25; down < 55; ++down) {
                _jrgba pixel;
                jgraphics_image_surface_get_pixel(surface, (long)x, down, &pixel);
                red += pixel.red * pixel.alpha;
                blue += pixel.blue * pixel.alpha;
            }
            EXPECT_EQ(red > blue, color.red > 0) << type;
            // Shows that something was painted at all; 30 rows could give 30 at most.
            EXPECT_GT(red + blue, 5) << type;
        }
        object_free(a);
        object_free(b);
    }
    jgraphics_surface_destroy(surface);
}

// --- Questions of the patcher

TEST_F(Cord, IsFoundByItsBoxes) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b"), *c = new_textbox(p, "c");
    connect(a, 0, b, 0);
    connect(b, 0, c, 0);
    connect(a, 0, c, 0);
    connect(a, 1, a, 1);
    // Boxes may be given as objects or by name, and the two may be mixed.
    atom boxes[2];
    atom_setobj(boxes, a);
    atom_setsym(boxes + 1, "b"_sym);
    // The first kind needs both ends among the boxes, the second at least one, the third the end
    // at the inlet and the last the begin at the outlet. With one box only a counts, so a to b
    // falls out.
    const struct {
        decltype(&jpatcher_getinletlines) find;
        long boxcount;
        const char* found; // the newest first
    } cases[] = {
        {jpatcher_getfullyconnectedlines, 2, "a>a a>b"},
        {jpatcher_getfullyconnectedlines, 1, "a>a"},
        {jpatcher_getsemiconnectedlines, 2, "a>a a>c b>c a>b"},
        {jpatcher_getinletlines, 2, "a>a a>b"},
        {jpatcher_getoutletlines, 2, "a>a a>c b>c a>b"},
        {jpatcher_getinletlines, 0, ""},
    };
    // Somebody else's marks must survive.
    jpatcher_box_pushtemp(p);
    jpatcher_box_settemp(p, c, 1);
    // The search may mark boxes itself. c is marked here and isn't among those searched for, so a
    // search that clears or reuses the same mark would change it.
    const uint64_t marks = c->marks;
    for (const int others : {0, 30}) { // among many they are looked for in another way
        for (int i = 0; i < others; ++i)
            new_textbox(p, ("other" + std::to_string(i)).c_str());
        for (const auto& q : cases) {
            long count;
            atom* lines;
            ASSERT_EQ(q.find(p, q.boxcount, boxes, &count, &lines), 0);
            EXPECT_EQ(ids(count, lines), q.found) << others;
        }
    }
    // Only the mark in use now is compared; others may have changed.
    EXPECT_EQ(c->marks & (uint64_t)p->tempmark, marks & (uint64_t)p->tempmark);
    jpatcher_box_poptemp(p);
    // With nowhere to put the answer the call is refused.
    EXPECT_EQ(jpatcher_getinletlines(p, 1, boxes, nullptr, nullptr), -1);
}

TEST_F(Cord, IsSortedFromLeftToRight) {
    _jpatcher* p = new_patcher();
    _jbox* end = new_textbox(p, "end", 500, 100);
    std::vector<atom> lines;
    for (const auto& [id, x] : {std::pair{"a", 50.0}, {"b", 20.0}, {"c", 50.0}, {"d", 50.0}})
        atom_setobj(&lines.emplace_back(), connect(new_textbox(p, id, x), 0, end, 0));
    jpatcher_sortlines(p, (long)lines.size(), lines.data());
    std::string order;
    for (const atom& a : lines)
        order += ((_jpatchline*)a.value.as_obj)->box1->id->name;
    // b lies furthest left at 20. The others share 50, and among equals the newest comes first: d,
    // c, a.
    EXPECT_EQ(order, "bdca");
}

TEST_F(Cord, FindsConnectableBoxesBetweenTwoLines) {
    _jpatcher* p = new_patcher();
    _jbox* from = new_textbox(p, "from", 0, 0);
    atom boxes[3];
    atom_setobj(boxes, new_textbox(p, "left", 0, 100));
    atom_setobj(boxes + 1, new_textbox(p, "middle", 200, 100));
    atom_setobj(boxes + 2, new_textbox(p, "right", 400, 100));
    // Goes in as the number of boxes and comes out as the number that fit, which are moved to the
    // front of the same array.
    long count = 3;
    // Between the upright lines at x 150 and x 350.
    EXPECT_EQ(jpatcher_hasconnectableinletbetweenlines(p, nullptr, from, 0, &count, boxes, 250, 0,
                                                       150, 0, 150, 500, 350, 0, 350, 500),
              0);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(((_jbox*)boxes[0].value.as_obj)->id, "middle"_sym);
    // Takes both inlets of the box that was found, so the second call has one candidate and must
    // drop it.
    connect(from, 0, (_jbox*)boxes[0].value.as_obj, 0);
    connect(from, 0, (_jbox*)boxes[0].value.as_obj, 1);
    jpatcher_hasconnectableinletbetweenlines(p, nullptr, from, 0, &count, boxes, 250, 0, 150, 0,
                                             150, 500, 350, 0, 350, 500);
    EXPECT_EQ(count, 0); // both inlets are taken
}

TEST_F(Cord, SurvivesTheRemovalOfAnotherOutlet) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 0, 100);
    connect(a, 0, b, 0);
    _jpatchline* kept = connect(a, 1, b, 1);
    // Removes outlet 0 together with the cords on it, and leaves the other outlet.
    jpatcher_freelinesconnectedto(p, a, 1, jbox_getoutlet(a, 0));
    EXPECT_EQ(jbox_numoutlets(a), 1);
    EXPECT_EQ(linklist_getsize(p->lines), 1);
    // The outlet of this cord was number 1 and is now the first, so the cord has to count again,
    // or it would be written with a port that isn't there.
    EXPECT_EQ(kept->outletnum, 0);
    EXPECT_EQ(sent_order(a), "b");
}

// A subpatcher's outlet stands for what is connected to its outlet box.
TEST_F(Cord, HasTheTypeOfTheOutletBehindASubpatcher) {
    // An object without a box around it, used only as the owner of the outlets made below: signal
    // is number 0, matrix 1 and the chained one 2.
    void* feeding = object_alloc(object_class(new_textbox(new_patcher(), "x")));
    outlet* signal = outlet_new(feeding, "signal");
    outlet* plain = outlet_new(feeding, "matrix");
    outlet* chained = outlet_new(feeding, nullptr);
    inlet* port = c_inlet_new(feeding, chained, nullptr, nullptr);
    inlet_chain(port);
    ASSERT_EQ(chained->chained, port);
    EXPECT_EQ(outlet_gets2(chained, nullptr, nullptr), nullptr); // nothing arrives there
    // The chained outlet now feeds the inlet that it is chained to. A search that follows
    // connections without looking for this would never end.
    outlet_add(chained, port);                                   // a loop
    EXPECT_EQ(outlet_gets2(chained, nullptr, nullptr), nullptr);
    outlet_add(signal, port);
    outlet_add(plain, port);
    object* owner = nullptr;
    long index = -1;
    // Two outlets feed the port, and the one added last decides the type; with it come its owner
    // and its number there.
    EXPECT_EQ(outlet_gets2(chained, &owner, &index), "matrix"_sym); // the newest connection
    EXPECT_EQ(owner, feeding);
    EXPECT_EQ(index, 1);
    symbol* type = nullptr;
    // Place 1 is the connection before the newest, so this finds the older one.
    outlet_gets2_nth(chained, 1, nullptr, &type, nullptr, 0);
    EXPECT_EQ(type, "signal"_sym);
    type = nullptr;
    // This outlet isn't chained to anything. The last argument decides whether its own type may be
    // told instead: 0 leaves the answer untouched, 1 gives it.
    outlet_gets2_nth(plain, 1, nullptr, &type, nullptr, 0);
    EXPECT_EQ(type, nullptr);
    outlet_gets2_nth(plain, 1, nullptr, &type, nullptr, 1);
    EXPECT_EQ(type, "matrix"_sym);
    object_free(feeding);
}

TEST_F(Cord, IsLoadedInTheOrderOfItsBoxes) {
    _jpatcher* p = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "textbox", "id": "a", "patching_rect": [0.0, 0.0, 60.0, 20.0]}},
        {"box": {"zubclass": "textbox", "id": "b", "patching_rect": [10.0, 50.0, 60.0, 20.0]}},
        {"box": {"zubclass": "textbox", "id": "c", "patching_rect": [90.0, 50.0, 60.0, 20.0]}}],
        "lines": [
        {"patchline": {"source": ["a", 0], "destination": ["c", 0]}},
        {"patchline": {"source": ["a", 0], "destination": ["missing", 0]}},
        {"patchline": {"source": ["a", 0], "destination": ["b", 1]}}]})");
    ASSERT_TRUE(jpatcher_getboxfromid(p, "a"_sym));
    // c lies at 90 and b at 10, so c comes first, as with cords made by hand.
    EXPECT_EQ(sent_order(jpatcher_getboxfromid(p, "a"_sym)), "c b");
    EXPECT_EQ(linklist_getsize(p->lines), 2); // none to the missing box
}

// --- Those at its ends

static std::string s_heard;

// Added to boxes as their method, it writes down who was told and what about which connection. A
// plain function can't hold anything, so it all goes into s_heard, which the tests have to empty.
static void hear_update(const _jbox* told, _jpatchline*, long type, const _jbox* from, long outlet,
                        const _jbox* to, long inlet) {
    // The type is used as an index here: 0 for disconnected, 1 for connected, 2 for a new place.
    const char* const types[] = {"disconnected", "connected", "order"};
    s_heard += std::string(told->id->name) + " " + types[type] + " " + from->id->name + ":" +
               std::to_string(outlet) + "-" + to->id->name + ":" + std::to_string(inlet) + "\n";
}

TEST_F(Cord, TellsTheObjectsAtItsEnds) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 10, 100),
          *c = new_textbox(p, "c", 200, 100);
    for (_jbox* const each : {a, b, c})
        object_addmethod(each, (method)hear_update, "patchlineupdate", ATYPE_CANT, 0);
    const auto heard = [] { return std::exchange(s_heard, {}); };
    heard();
    _jpatchline* const line = connect(a, 1, b, 0);
    // The box at the outlet is told before the one at the inlet, here and when the cord goes.
    EXPECT_EQ(heard(), "a connected a:1-b:0\nb connected a:1-b:0\n");
    _jpatchline* const other = connect(a, 1, c, 1);
    EXPECT_EQ(heard(), "a connected a:1-c:1\nc connected a:1-c:1\n");
    move_box(b, 12, 100); // it stays the second
    // Thrown away: the first sorting may tell a place that was never told before, even if nothing
    // changed places.
    heard();
    move_box(b, 14, 100);
    // Sorted again with the same result, so nobody is told.
    EXPECT_EQ(heard(), "");
    move_box(b, 300, 100);
    // b passes c at 200. Only the cord that moved past the other is told, not the one that was
    // passed.
    EXPECT_EQ(heard(), "a order a:1-b:0\nb order a:1-b:0\n");
    object_free(line);
    EXPECT_EQ(heard(), "a disconnected a:1-b:0\nb disconnected a:1-b:0\n");
    object_free(other);
    EXPECT_EQ(heard(), "a disconnected a:1-c:1\nc disconnected a:1-c:1\n");
}

// Once for all that moved together, and only what has another place now.
TEST_F(Cord, TellsTheObjectsOfItsPlaceAmongOthers) {
    _jpatcher* p = new_patcher();
    _jbox* const a = new_textbox(p, "a");
    std::vector<_jbox*> boxes;
    for (const char* const id : {"b", "c", "d"})
        boxes.push_back(new_textbox(p, id, 10 + 100 * (double)boxes.size(), 100));
    // Only the boxes at the inlets listen; a doesn't, so each change gives one line and not two.
    for (_jbox* const each : boxes) {
        object_addmethod(each, (method)hear_update, "patchlineupdate", ATYPE_CANT, 0);
        connect(a, 0, each, 0);
    }
    // The only cord on its outlet, so it has no others to change places with; it is told its place
    // once and then never again.
    _jpatchline* const alone = connect(a, 1, boxes[0], 1);
    const auto move = [&](std::vector<double> places) {
        s_heard.clear();
        // Between begin and end the moves are collected, so that a box moved early isn't told of a
        // place that a later move takes away again.
        jpatchline_beginsort();
        for (size_t i = 0; i < places.size(); ++i)
            move_box(boxes[i], places[i], 100);
        jpatchline_endsort();
        return sent_order(a) + "\n" + std::exchange(s_heard, {});
    };
    // The order stays as it was, but these places are told for the first time, so all four cords
    // are heard.
    EXPECT_EQ(move({11, 111, 211}), "d c b\n"
                                    "b order a:1-b:1\n"
                                    "d order a:0-d:0\n"
                                    "c order a:0-c:0\n"
                                    "b order a:0-b:0\n");
    EXPECT_EQ(move({12, 112, 212}), "d c b\n");
    // c goes from 112 to 400 and passes d, which stays at 212: only c is told.
    EXPECT_EQ(move({12, 400, 212}), "c d b\n"
                                    "c order a:0-c:0\n");
    EXPECT_EQ(move({500, 400, 212}), "b c d\n"
                                     "b order a:0-b:0\n");
    EXPECT_EQ(move({500, 400, 212}), "b c d\n");
    // c and b both go to the left of d and are told. d is first again because the others left, so
    // it hears nothing.
    EXPECT_EQ(move({10, 110, 210}), "d c b\n"
                                    "c order a:0-c:0\n"
                                    "b order a:0-b:0\n");
    for (const long on : {1, 0}) {
        jpatchline_pulsate(alone, on);
        EXPECT_EQ(alone->pulsating, on);
    }
}

// What the methods below answer; the test sets it before each question, since plain functions
// can't be given it otherwise.
static long s_status;
static long s_channels;

static long start_probe(void*, long outlet) {
    // Mixes in the outlet, so the answer shows that the right one was asked: outlet 1 gives 11.
    return 10 + outlet;
}

static void probe_value(void*, long, long outlet, long* status, long* count, atom* atoms) {
    *status = s_status;
    *count = 1;
    atom_setfloat(atoms, (double)outlet + 0.5);
}

static void probe_channels(void*, long outlet, long* count) {
    *count = s_channels * outlet;
}

// Knows nothing while the status isn't 0; otherwise outlet 1 has 4 channels.
static long count_outputs(void*, long outlet) {
    return s_status ? 0 : 3 + outlet;
}

TEST_F(Cord, AsksWhatFeedsItAboutItsSignal) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b", 10, 100);
    _jpatchline* line = connect(a, 1, b, 0);
    for (const char* const type : {"signal", "multichannelsignal"}) {
        SCOPED_TRACE(type);
        // Puts the type before the question to get the name of the method, so the same functions
        // answer for both types.
        const auto answer = [a, type](const char* question, auto function) {
            object_addmethod(a, (method)function, (std::string(type) + question).c_str(),
                             ATYPE_CANT, 0);
        };
        answer("_startprobe", start_probe);
        answer("_probevalue", probe_value);
        answer("_probechannels", probe_channels);
        object_addmethod(a, (method)count_outputs, "multichanneloutputs", ATYPE_CANT, 0);
        line->outlet->type = gensym(type);
        // The cord keeps what it has worked out about its type, so it has to be told to look at
        // the outlet again.
        jpatchline_initpaintmethod(line);
        EXPECT_EQ(jpatchline_ismultichannelsignal(line), *type == 'm');
        EXPECT_TRUE(jpatchline_issignaltype(line));
        EXPECT_TRUE(jpatchline_hasonlysignals(line));
        EXPECT_TRUE(jpatchline_istype(line, gensym(type)));
        long result = 0;
        jpatchline_startprobe(line, &result);
        EXPECT_EQ(result, 11);
        EXPECT_EQ(line->probing, 1);
        jpatchline_endprobe(line);
        EXPECT_EQ(line->probing, 0);
        s_status = 0;
        atom value{};
        atom* values = &value;
        long count = 0;
        jpatchline_getprobevalue(line, nullptr, &count, &values);
        EXPECT_EQ(count, 1);
        // One half more than the number of the outlet, which is 1.
        EXPECT_EQ(atom_getfloat(&value), 1.5);
        s_channels = 2;
        EXPECT_EQ(object_attr_getlong(line, "channels"_sym), 2);
        s_channels = 0; // it doesn't know them here
        // With no channels from the probe, the box is asked for its outputs instead: 3 + 1.
        EXPECT_EQ(object_attr_getlong(line, "channels"_sym), 4);
        s_status = -1;
        // Now both answers are zero, and a cord has at least one channel.
        EXPECT_EQ(object_attr_getlong(line, "channels"_sym), 1);
        jpatchline_getprobevalue(line, nullptr, &count, &values);
        // A status other than 0 means that there is no value, even though the method has filled
        // one in.
        EXPECT_EQ(count, 0);
        // Dashes go round while there is something to hear, and stand still at the end.
        for (int i = 1; i <= 33; ++i) {
            char redraw = 0;
            jpatchline_showprobe(line, 1, &redraw);
            EXPECT_EQ(redraw, 1);
            // The phase has 32 steps: after 31 comes 0, and the 33rd round is at 1 again.
            EXPECT_EQ(line->probephase, i % 32);
        }
        char redraw = 0;
        // Without sound the phase stays at 1 and there is nothing to paint anew.
        jpatchline_showprobe(line, 0, &redraw);
        EXPECT_EQ(redraw, 0);
        jpatchline_exitprobe(line, &redraw);
        // Leaving takes the phase from 1 back to 0, so the cord has to be painted once more.
        EXPECT_EQ(redraw, 1);
        EXPECT_EQ(line->probephase, 0);
    }
    // A type that is no signal, to see that the answers of the rounds before don't stay.
    line->outlet->type = "matrix"_sym;
    jpatchline_initpaintmethod(line);
    EXPECT_FALSE(jpatchline_issignaltype(line));
    EXPECT_FALSE(jpatchline_hasonlysignals(line));
}

TEST_F(Cord, TellsAtMost1024Values) {
    _jpatcher* p = new_patcher();
    _jpatchline* line = connect(new_textbox(p, "a"), 0, new_textbox(p, "b", 0, 300), 0);
    for (const long corners : {511L, 512L, 600L}) {
        set_points(line, std::vector<double>((size_t)corners * 2, 50));
        for (const char* const name : {"midpoints", "allpoints"}) {
            long count = 0;
            atom* atoms = nullptr;
            object_attr_getvalueof(line, gensym(name), &count, &atoms);
            // Two numbers for each corner: 511 make 1022 and fit. With the two ends there are
            // 1026, which is cut to 1024, as are the numbers of 600 corners.
            EXPECT_EQ(count, *name == 'm' && corners == 511 ? 1022 : 1024) << name << corners;
            sysmem_freeptr(atoms);
        }
        // Only the answer is cut; the cord still has all its corners.
        EXPECT_EQ(jpatchline_get_nummidpoints(line), corners);
    }
}

TEST_F(Cord, FindsOutletsBetweenTwoLines) {
    _jpatcher* p = new_patcher();
    _jbox* to = new_textbox(p, "to", 0, 300);
    const char* const names[] = {"left", "middle", "right"};
    const auto find = [&](double left, double right) {
        // Filled anew for each search, since the call overwrites the array with what it found.
        // Names go in, and names are read from it afterwards.
        atom boxes[3];
        for (int i = 0; i < 3; ++i)
            atom_setsym(boxes + i, gensym(names[i]));
        long count = 3;
        EXPECT_EQ(jpatcher_hasconnectableoutletbetweenlines(p, nullptr, to, 0, &count, boxes,
                                                            (left + right) / 2, 0, left, 0, left,
                                                            500, right, 0, right, 500),
                  0);
        std::string found;
        for (long i = 0; i < count; ++i)
            found += std::string(atom_getsym(boxes + i)->name) + " ";
        return found;
    };
    for (int i = 0; i < 3; ++i)
        new_textbox(p, names[i], 200 * i, 100);
    EXPECT_EQ(find(150, 350), "middle ");
    EXPECT_EQ(find(240, 350), "middle "); // its second one
    EXPECT_EQ(find(5, 350), "left middle ");
    // The two lines stand in the gap between the outlets of the left box and those of the middle
    // one.
    EXPECT_EQ(find(100, 190), "");
    EXPECT_EQ(find(150, 900), "middle right ");
}

TEST_F(Cord, IsSilentInPatchersThatOnlyBecomeCode) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    // Changed only while the cord is made, then put back, so that the patcher itself is as before.
    symbol* const before = std::exchange(p->classnamespace, "krev"_sym);
    connect(a, 0, b, 0);
    p->classnamespace = before;
    // The cord stays silent after the name is back: whether it connects was decided when it was
    // made.
    EXPECT_EQ(sent_order(a), "");
    connect(a, 1, b, 0);
    // A cord made now connects as usual, so the silence came from the name and not from the boxes.
    EXPECT_EQ(sent_order(a, 1), "b");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
