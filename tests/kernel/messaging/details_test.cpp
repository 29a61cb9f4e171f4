// What else comes of messages on their way: who is told of them, and what is left of those who go.
#include "kernel/attributes/attributes.h"
#include "kernel/messaging/debugger.h"
#include "kernel/messaging/directmessage.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/messaging/post.h"
#include "kernel/messaging/sends.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/object/class.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "tests/support/listener.h"
#include "tests/support/scheduler.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/connection.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/hashtab.h"
#include "zub/inlet.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <array>

namespace {

using MessagingDetails = ToldCalls<SchedulerTest>;

// What say() has collected. Each test sets happened to a function that takes the text and leaves
// it empty, so that every use gives what was said since the one before.
std::string s_said;

void say(const std::string& words) {
    s_said += words + ", ";
}
std::string called(const void* x) {
    return shown(x);
}

// A patcher, a cord, a box or whatever else is asked, all in one.
struct Thing {
    // Has to come first, because a Thing is allocated as an object and passed around as one.
    object ob;
    symbol* name;
    object* patcher;
    object* wiretap;
    int64_t id;
    // Not an attribute, unlike the fields above it: thing_line hands it out when asked for the
    // line between two boxes. Null means that there is none.
    void* cord;
};

void* thing_line(Thing* x, void* from, void* to, long out, long in) {
    say("line from " + called(from) + " " + std::to_string(out) + " to " + called(to) + " " +
        std::to_string(in));
    return x->cord;
}
void* thing_freelines(Thing*, void* box, long zero, void* end) {
    say("free lines of " + called(box) + " " + std::to_string(zero) + " " + called(end));
    return nullptr;
}
void* thing_monitor(Thing*, symbol* s, long argc, atom* argv) {
    say("monitor " + std::string(s->name) + " " + describe(argc, argv));
    return nullptr;
}
void* thing_message(Thing* x, symbol* s, long argc, atom* argv) {
    say(called(x) + " " + s->name + " " + describe(argc, argv));
    return nullptr;
}
void* thing_userconnect(Thing* x, outlet* out) {
    say(called(x) + " userconnect " + called(out));
    return nullptr;
}
// Index 0 gives the thing itself and index 1 gives null, so whoever counts upwards finds one
// subpatcher and then the end.
void* thing_subpatcher(Thing* x, long index, void* argument) {
    say("subpatcher " + std::to_string(index) + " " + std::to_string((long)argument));
    return index < 1 ? x : nullptr;
}

// Makes a new class at each call, so callers keep the result in a static. A second kind of thing
// needs a name of its own.
zubclass* thing_class(const char* name = "detail") {
    zubclass* const c = class_new(name, nullptr, nullptr, sizeof(Thing), nullptr, 0);
    class_addmethod(c, (method)thing_line, "linefromobjects", ATYPE_CANT, 0);
    class_addmethod(c, (method)thing_freelines, "freelinesconnectedto", ATYPE_CANT, 0);
    class_addmethod(c, (method)thing_monitor, "monitor", ATYPE_CANT, 0);
    class_addmethod(c, (method)thing_message, "word", ATYPE_GIMME, 0);
    class_addmethod(c, (method)thing_message, "pulsate", ATYPE_GIMME, 0);
    class_addmethod(c, (method)thing_userconnect, "userconnect", ATYPE_CANT, 0);
    class_addmethod(c, (method)thing_subpatcher, "subpatcher", ATYPE_CANT, 0);
    const std::tuple<const char*, symbol*, long> fields[] = {
        {"name", common_sym(symbol), offsetof(Thing, name)},
        {"patcher", common_sym(object), offsetof(Thing, patcher)},
        {"wiretap", common_sym(object), offsetof(Thing, wiretap)},
        {"id", common_sym(long), offsetof(Thing, id)}};
    // The attributes have no accessors and read and write the fields in place through their
    // offsets, so a field's type must agree with its entry in the table.
    for (const auto& [field, type, offset] : fields)
        class_addattr(c, attr_offset_new(field, type, 0, nullptr, nullptr, offset));
    return c;
}
// Registers the name under the pointer, so that recorded text shows a name where an address would
// differ from run to run.
Thing* new_thing(const char* name) {
    static zubclass* const c = thing_class();
    auto* const x = (Thing*)object_alloc(c);
    x->name = gensym(name);
    names_of_pointers()[x] = name;
    return x;
}
template <class T> T* named(T* x, const char* name) {
    names_of_pointers()[x] = name;
    return x;
}

// One long and one float. Callers pick what they need by count: 0 for no arguments, 1 for the long
// alone, 2 for both, and s_two + 1 for the float.
atom s_two[] = {long_atom(1), float_atom(2.5)};

} // namespace

TEST_F(MessagingDetails, OfBuses) {
    through_initclass();
    tell_calls("tests/kernel/messaging/calls/busdetails.txt", [&] {
        s_said.clear();
        happened = [] { return std::exchange(s_said, {}); };
        // A second scheduler, for which the bus keeps a peer that through_findpeer can find.
        scheduler* const own = named(scheduler_new(), "own");
        symbol* const name = "detailbus"_sym;
        through* const bus = named(through_new(name), "bus");
        receiver *const a = receiver_new("a"), *const b = receiver_new("b"),
                 *const c = receiver_new("c");
        title("those on another scheduler");
        CALL(through_add(bus, own, a), scheduler_fromobject(through_findpeer(bus, own)));
        CALL(through_add(bus, own, b));
        // Added a second time on purpose, to record what a duplicate does. Below, c is removed
        // without ever having been added.
        CALL(through_add(bus, own, b));
        CALL(through_rm(bus, own, c));
        CALL(through_int(bus, 1));
        CALL(through_rm(bus, own, a), through_findpeer(bus, own) != nullptr);
        // With b the last receiver goes, so this also shows whether the peer and the name's thing
        // outlive it.
        CALL(through_rm(bus, own, b), through_findpeer(bus, own), name->thing);
        // Sent after those on the other scheduler were removed, to record what happens with nobody
        // there.
        CALL(through_int(bus, 2));

        title("a list is a list, whatever it is called");
        through_add(bus, nullptr, a);
        CALL(through_list(bus, "other"_sym, 2, s_two));
        CALL(through_scheduler_list(bus, nullptr, nullptr, 0, "other"_sym, 2, s_two));
        // Each selector comes with a count that suits it. "float" gets the first atom, which is a
        // long, so a conversion is on record too.
        for (const auto& [selector, count] :
             {std::pair("bang", 0L), {"int", 1}, {"float", 1}, {"list", 2}, {"word", 2}})
            CALL(object_method_typed(bus, gensym(selector), count, s_two, nullptr), selector);
        // One atom more than a signed 16-bit count can express: 32767 is the largest such count,
        // and both it and 32768 are sent below.
        std::vector<atom> many(INT16_MAX + 1, long_atom(1));
        // Says the selector and the count in place of the atoms, which would fill the record with
        // thousands of ones.
        receiver_take(a, [](const std::string& message, long count, const atom*) {
            say(message + " of " + std::to_string(count));
        });
        for (const long count : {INT16_MAX, INT16_MAX + 1})
            CALL(through_list(bus, ps_list, count, many.data()), count);
        through_rm(bus, nullptr, a);

        title("names that parts of the program have");
        // "def" is one letter short of "defs", so the last call tells a comparison of whole names
        // from one of beginnings.
        for (const char* each :
             {"__JS_INIT_GLOBAL_VARS__", "__controller__", "__newobj_old_object__",
              "__patcherbrowser__", "__pfft~__", "__poly~__", "__sxformat__", "__zubwindow__",
              "_presetobj", "defs", "inhibit_subpatcher_vis", "#A", "#Z", "#@", "#[", "##", "def"})
            CALL(name_isprograms(gensym(each)), each);

        title("answers through the cords of another one");
        receiver *const asker = receiver_new("asker"), *const answerer = receiver_new("answerer"),
                 *const box = receiver_new("box");
        // The message goes out through the cords of from and reaches answerer. Its outlet answers
        // has no cords of its own, so the 5 can arrive at asker only by way of grab.
        outlet *const grab = outlet_new(asker, nullptr), *const answers =
                                                             outlet_new(answerer, nullptr),
                      *const from = outlet_new(box, nullptr);
        outlet_add(grab, asker);
        outlet_add(from, answerer);
        receiver_react(answerer, [answers] { outlet_int(answers, 5); });
        through_add(bus, nullptr, from);
        through_add(bus, nullptr, b); // has no cords
        CALL(through_fanmess(bus, nullptr, grab, "go"_sym, 2, s_two));
        through_rm(bus, nullptr, from);
        // The same outlet, now on the other scheduler, while the message is still sent from this
        // one.
        through_add(bus, own, from);
        CALL(through_fanmess(bus, nullptr, grab, "go"_sym, 1, s_two));
        scheduler* const third = scheduler_new();
        // Nothing was added to the bus for this scheduler, whereas own has an outlet there in the
        // call after it.
        CALL(elsewhere([&] { through_fanmess(bus, third, grab, "go"_sym, 0, s_two); }));
        CALL(elsewhere([&] { through_fanmess(bus, own, grab, "go"_sym, 0, s_two); }));
        // Taken off the bus before box, the owner of this outlet, is freed below.
        through_rm(bus, own, from);
        through_rm(bus, nullptr, b);
        for (const auto& each : {asker, answerer, box})
            object_free(each);

        title("one message only");
        through* const direct = through_new("detaildirect"_sym);
        // Things understand both "word" and "pulsate", so a difference between the two below comes
        // from the bus and not from a missing method.
        through_setdirectmessage(direct, "word"_sym);
        Thing *const here = new_thing("here"), *const there = new_thing("there");
        through_add(direct, nullptr, here);
        through_add(direct, own, there);
        CALL(through_anything(direct, "word"_sym, 2, s_two));
        // Set between two sends of the same message, so the record has one without a monitor and
        // one with it.
        CALL(outlet_addmonitor(through_getoutlet(direct), here, here, "monitor"_sym, DLL_MONITOR));
        CALL(through_anything(direct, "word"_sym, 1, s_two));
        CALL(through_anything(direct, "pulsate"_sym, 1, s_two));
        // Both leave before the bus is detached and before they and the schedulers are freed, so
        // the bus isn't left with pointers to them.
        through_rm(direct, nullptr, here);
        through_rm(direct, own, there);
        through_detach(direct);
        through_detach(bus);
        CALL(name->thing, "detaildirect"_sym->thing);
        for (void* each : {(void*)here, (void*)there, (void*)a, (void*)b, (void*)c, (void*)own,
                           (void*)third})
            object_free(each);
    });
}

TEST_F(MessagingDetails, OfTheDebuggersRecord) {
    // Kept so that the replaced upcall can be put back once the story has been told.
    const kernel_upcalls before = g_upcalls;
    g_upcalls.object_reveal = [](void* x, long open) -> void* {
        say("reveal " + called(x) + " " + std::to_string(open));
        return nullptr;
    };
    const auto story = [&] {
        s_said.clear();
        happened = [] { return std::exchange(s_said, {}); };
        Thing *const patcher = new_thing("patcher"), *const x = new_thing("x"),
                     *const y = new_thing("y"), *const free = new_thing("free"),
                     *const cord = new_thing("cord"), *const wiretap = new_thing("wiretap");
        // The two receivers name their patcher in different ways: y through its obex and free
        // through its attribute. Both ways are asked for "patchersym" below.
        object_obex_storeflags(y, common_sym(hash_P), patcher, KFLAG_REF);
        free->patcher = &patcher->ob;
        patcher->cord = cord;
        wiretap->id = 12;
        outlet* const out = outlet_new(x, nullptr);
        // A second outlet for x, so that which one of them sent the message makes a difference.
        outlet_new(x, nullptr);
        // The cord ends at an inlet and not at y itself, so y has to be found through the inlet.
        outlet_add(out, inlet4(y, y, nullptr, nullptr));

        msg_stack* const stack = msg_stack_current();
        symbol *space = nullptr, *name = nullptr;
        CALL(object_findregisteredbyptr(&space, &name, stack), space);
        CALL("__MSG_STACK_CURRENT__"_sym->thing == (void*)msg_stack_current);
        // The record is made by hand in the order of a real send: first the message and its
        // outlet, then the cord that it takes.
        message_debug_push_outlet(stack, out, "word"_sym, 2, s_two);
        message_debug_outlet_target(stack, nullptr, out->connections);
        msg_stack_node* const node = msg_stack_getstacktop(stack);
        // More inlets than y has, so where a 3 turns up it was read from the node and not counted
        // anew.
        node->inlet_number = 3;
        CALL(msg_stack_node_hilite(node), describe(node, "breakpoint"));
        // The same call is made three times: for a line without a wiretap, for one with a wiretap
        // whose id is 12, and, once the patcher knows no cord, for no line at all.
        cord->wiretap = &wiretap->ob;
        CALL(msg_stack_node_hilite(node), describe(node, "breakpoint"));
        patcher->cord = nullptr;
        CALL(msg_stack_node_hilite(node));
        for (const char* each : {"classsym", "messagesym", "arguments", "patchersym", "breakpoint",
                                 "senderclasssym"})
            CALL(describe(node, each), each,
                 object_attr_attr_getsym(node, gensym(each), "label"_sym),
                 object_attr_usercanset(node, gensym(each)));
        // Pushed directly and without an outlet, so it lies on top of the first node and can be
        // asked for its patcher alone.
        msg_stack_push(stack, free, "word"_sym, 0, nullptr);
        CALL(describe(msg_stack_getstacktop(stack), "patchersym"),
             msg_stack_getstacktop(stack)->below == node);
        CALL(object_findregisteredbyptr(&space, &name, msg_stack_getstacktop(stack)), space);
        // Takes away the nodes that were pushed by hand, so that the next part starts with an
        // empty stack.
        CALL(message_debug_unwind(stack), msg_stack_getstackbase(stack));

        title("those who watch the stack");
        {
            Listener watcher([](symbol* message, void*, void* data) {
                say(std::string(message->name) + (data ? " with data" : ""));
            });
            watcher.attach(stack);
            g_msg_debug_tracing = 1;
            CALL(outlet_anything(out, "word"_sym, 1, s_two));
            // The message before this call and the one after it differ in whether the stack has a
            // client. The call is paired with msg_stack_removeclient below.
            msg_stack_addclient(stack);
            CALL(outlet_anything(out, "word"_sym, 2, s_two));
            msg_stack_push(stack, free, "word"_sym, 0, nullptr);
            CALL(object_findregisteredbyptr(&space, &name, msg_stack_getstacktop(stack)), space);
            msg_stack_pop(stack);
            msg_stack_removeclient(stack);
            g_msg_debug_tracing = 0;
            // Detached while the listener still exists, and before the stack is used again without
            // one.
            watcher.detach(stack);
        }
        // Neither 0 nor 1, so a value that was never written can't pass for an answer.
        long watched = 7;
        CALL(elsewhere([&] { watched = message_debug_watches(); }),
             watched == !scheduler_any_threads_possible());
        // Nothing is paused here, so this and the next call record what the two do outside a
        // pause.
        CALL(msg_debug_step());
        CALL(msg_debug_autocontinue());

        title("a message seen at some object");
        // The pointer from msg_stack_stats_new is cast to this type, so the order and sizes of its
        // fields have to match that object exactly.
        struct Seen { // as it stands in memory
            object ob;
            symbol* classname;
            symbol* selector;
            int64_t count;
            atom arguments[4];
        };
        atom six[] = {long_atom(1), long_atom(2), long_atom(3),
                      long_atom(4), long_atom(5), long_atom(6)};
        // None, fewer than the four slots and more than the four. All four are described each
        // time, so unused slots are on record as well.
        for (const long count : {0, 2, 6}) {
            auto* const seen = (Seen*)msg_stack_stats_new(x, "word"_sym, count, six);
            CALL(seen->classname, seen->selector, seen->count, describe(4, seen->arguments));
            object_free(seen);
        }
        for (Thing* const each : {x, y, free, patcher, cord, wiretap})
            object_free(each);
    };
    // Each record gets a name of its own, and names stay.
    tell_calls("tests/kernel/messaging/calls/debuggerdetails.txt", story, 0);
    g_upcalls = before;
}

TEST_F(MessagingDetails, OfThoseWhoGo) {
    const kernel_upcalls before = g_upcalls;
    // Static, because the upcalls are lambdas without captures and couldn't reach a local
    // variable.
    static void* s_top;
    g_upcalls.jpatcher_get_toppatcher = [](void*) { return s_top; };
    // A patcher counts as disabled only while it is the one in s_top, which the last part sets.
    g_upcalls.jpatcher_get_outletsdisabled = [](void* x) -> char { return x == s_top; };
    g_upcalls.jpatcher_set_outletsdisabled = [](void*, char on) -> int {
        say("outlets disabled " + std::to_string(on));
        return 0;
    };
    tell_calls("tests/kernel/messaging/calls/endingdetails.txt", [&] {
        s_said.clear();
        happened = [] { return std::exchange(s_said, {}); };
        Thing *const patcher = new_thing("patcher"), *const box = new_thing("box"),
                     *const x = new_thing("x"), *const y = new_thing("y"),
                     *const outside = new_thing("outside");
        title("patchers hear of ends that go");
        // Goes through all four cases: no patcher and no box, a box alone, a patcher alone, and
        // both.
        for (const bool inside : {false, true}) {
            if (inside)
                object_obex_storeflags(x, common_sym(hash_P), patcher, KFLAG_REF);
            for (const bool boxed : {false, true}) {
                if (boxed)
                    object_obex_storeflags(x, common_sym(hash_B), box, KFLAG_REF);
                CALL(inlet_delete(named(inlet_new(x, nullptr), "inlet")), inside, boxed);
                CALL(outlet_delete(named(outlet_new(x, nullptr), "outlet")));
                // Cleared at the end of every round, or the next pass would begin with the box
                // already there and "not boxed" would be untrue.
                object_obex_storeflags(x, common_sym(hash_B), nullptr, KFLAG_REF);
            }
        }
        title("ends that their owner doesn't have");
        inlet* const lostin = inlet_new(y, nullptr);
        outlet* const lostout = outlet_new(y, nullptr);
        // Cuts both ends off the owner's lists, so that freeing them has to manage without finding
        // them there.
        y->ob.inlets = nullptr;
        y->ob.outlets = nullptr;
        CALL(freeobject(lostin));
        CALL(freeobject(lostout));

        title("chained ends");
        outlet *const one = named(outlet_new(y, nullptr), "one"), *const two = named(
                                                                     outlet_new(y, nullptr), "two");
        // Both inlets pass what they get to the same outlet, so one has two inlets to chain and
        // not just one.
        inlet *const first = named(inlet4(y, one, nullptr, nullptr), "first"),
                     *const second = named(inlet4(y, one, nullptr, nullptr), "second");
        // The four links in a fixed order: first, second, one, two. Comparing the text before and
        // after a call shows which link moved.
        const auto chain = [&] {
            return Listed{first->chained, second->chained, one->chained, two->chained}.text;
        };
        CALL(inlet_chain(first), chain());
        CALL(inlet_chain(second), chain());
        // Sends second to another outlet while it is still chained to one, so chaining it again
        // has to deal with the old link.
        inlet_to(second, two);
        CALL(inlet_chain(second), chain());
        outlet* const source = named(outlet_new(outside, nullptr), "source");
        outlet_add(source, second);
        CALL(outlet_notify(two));
        CALL(outlet_notify(one));
        // Freed while second still leads to it. What is left in second is recorded, and the int
        // sent next goes through that inlet.
        CALL(freeobject(two), second->chained, second->receiver);
        CALL(object_method_typed(second, ps_int, 1, s_two, nullptr));
        // source has a cord to this inlet, so its list of connections shows whether the cord went
        // along.
        CALL(freeobject(second), source->connections);

        title("without a leftmost inlet");
        // Made once, however often the story is told, as it is a class with a fixed name.
        static zubclass* const headless = [] {
            zubclass* const c = thing_class("detailheadless");
            class_setnoinlet(c);
            return c;
        }();
        void* const head = object_alloc(headless);
        CALL(inlet_count(head));
        // The first inlet that this object gets, as its class goes without the leftmost one that
        // others have.
        inlet_new(head, nullptr);
        CALL(inlet_count(head), inlet_nth(head, 1) != nullptr);
        object_free(head);

        title("messages to an outlet, and the order of its cords");
        std::vector<atom> many(INT16_MAX + 1, long_atom(1));
        std::array<receiver*, 3> ears = {receiver_new("a"), receiver_new("b"), receiver_new("c")};
        outlet_add(source, ears[0]);
        receiver_take(ears[0], [](const std::string& message, long count, const atom*) {
            say(message + " of " + std::to_string(count));
        });
        // Two selectors with two counts each, to see whether the limit of 32767 atoms holds for a
        // list and for another message alike.
        for (symbol* const selector : {ps_list, "word"_sym})
            for (const long count : {INT16_MAX, INT16_MAX + 1})
                CALL(object_method_typed(source, selector, count, many.data(), nullptr), selector,
                     count);
        CALL(object_method_typed(source, ps_float, 1, s_two + 1, nullptr));
        CALL(object_method_typed(source, ps_bang, 0, nullptr, nullptr));
        outlet_add(source, ears[1]);
        outlet_add(source, ears[2]);
        std::vector<dll*> cords;
        for (dll* each = source->connections; each; each = each->next)
            cords.push_back(each);
        // b was added second of three, so its cord is in the middle whichever end new cords go to,
        // and this swap makes it cords[0]. The flags shown further down are therefore those of the
        // cord to b.
        std::swap(cords[0], cords[1]);
        // Gives for each cord the places of its previous and next one in the vector. A null isn't
        // found and counts as 3, so three cords linked in this order give 3 1, 0 2, 1 3 if the
        // first has no previous one.
        const auto order = [&] {
            std::string all;
            for (const dll* each : cords)
                all += std::to_string(std::find(cords.begin(), cords.end(), each->previous) -
                                      cords.begin()) +
                       " " +
                       std::to_string(std::find(cords.begin(), cords.end(), each->next) -
                                      cords.begin()) +
                       ", ";
            return all;
        };
        CALL(outlet_reorder(source, 3, cords.data()), order());
        CALL(outlet_int(source, 5));
        CALL(outlet_addmonitor(source, outside, ears[1], "monitor"_sym, DLL_MONITOR | DLL_BREAK),
             (long)cords[0]->flags);
        // Names only one of the two flags that were set, so the flags and the float after it show
        // what remains of the monitor.
        CALL(outlet_removemonitor(source, ears[1], "monitor"_sym, DLL_BREAK),
             (long)cords[0]->flags);
        CALL(outlet_float(source, 2.5));

        title("a receiver that isn't there any more");
        outlet* const grab = outlet_new(outside, nullptr);
        outlet* const through = outlet_new(outside, nullptr);
        outlet_add(through, ears[2]);
        // Makes the receiver look like something that is no object, without freeing memory that is
        // read afterwards. The value must be back before the second call, which is the same one
        // with a live receiver, and before the receiver is freed.
        const auto magic = std::exchange(ears[2]->ob.magic, 0);
        CALL(outlet_substmess(through, grab, "word"_sym, 1, s_two));
        ears[2]->ob.magic = magic;
        CALL(outlet_substmess(through, grab, "word"_sym, 1, s_two));

        title("the last message goes with its outlet");
        // On just for these two sends, of two atoms and of one, so that the counts kept by the two
        // outlets can be told apart.
        g_outlet_cache = 1;
        outlet_anything(through, "word"_sym, 2, s_two);
        outlet_anything(source, "word"_sym, 1, s_two);
        g_outlet_cache = 0;
        CALL(through->cached_count, source->cached_count);

        title("patchers around patchers");
        // From here on patcher is the answer of the upcall for the top patcher, and also the one
        // whose outlets are disabled.
        s_top = patcher;
        object_obex_storeflags(y, common_sym(hash_P), box, KFLAG_REF);
        CALL(object_top_patcher(y), object_top_patcher(box), object_top_patcher(nullptr));
        CALL(object_top_patcher_with_fallback(outside));
        outlet* const inner = outlet_new(y, nullptr);
        outlet* const last = outlet_new(outside, nullptr);
        // outside has no patcher of its own. A cord leads first to an outlet of y, and later to y
        // itself, so the fallback has two kinds of neighbour to go by.
        outlet_add(last, inner);
        CALL(object_top_patcher_with_fallback(outside), object_patcher_outletsdisabled(outside));
        CALL(object_patcher_disableoutlets(outside)); // they are
        outlet_add(last, y);
        outlet_rm(last, inner);
        CALL(object_top_patcher_with_fallback(outside));
        // x and y go before patcher and box, to which their obex entries still point.
        for (void* each : {(void*)x, (void*)outside, (void*)y, (void*)box, (void*)patcher,
                           (void*)ears[0], (void*)ears[1], (void*)ears[2]})
            object_free(each);
    });
    g_upcalls = before;
}

TEST_F(MessagingDetails, OfLinesAndErrors) {
    // Registers the class unless something before this test already has, so it isn't set up twice.
    if (!class_getifloaded("box"_sym, "error"_sym))
        error_initclass();
    tell_calls("tests/kernel/messaging/calls/linedetails.txt", [&] {
        s_said.clear();
        happened = [] { return std::exchange(s_said, {}); };
        Thing* const x = new_thing("x");
        // Replaced for the first part only and put back before the long names, so that what is
        // posted later goes the usual way.
        const auto collecting = g_upcalls.poststring;
        g_upcalls.poststring = [](void* owner, long kind, long flags, char* text) {
            say(called(owner) + " " + std::to_string(kind) + " " + std::to_string(flags) + " \"" +
                text + "\"");
        };
        title("who posts, and how");
        CALL(post("a"));
        CALL(error("b"));
        CALL(warn("c"));
        CALL(bug("d"));
        CALL(object_post(x, "a"));
        CALL(object_error(x, "b"));
        CALL(object_warn(x, "c"));
        CALL(object_bug(x, "d"));
        CALL(poststring("a"));
        CALL(xsetpost());
        _dictionary* const d = dictionary_new();
        // Once while the dictionary is empty and once with an entry.
        CALL(object_postdictionary(x, d));
        dictionary_appendlong(d, "a"_sym, 1);
        CALL(object_postdictionary(x, d));
        object_free(d);
        g_upcalls.poststring = collecting;

        title("long names and texts");
        receiver *const first = receiver_new("first"), *const second = receiver_new("second");
        // Says how many atoms came, how long the label is and its last three bytes, which is where
        // a cut would show. A label of up to three bytes is said whole.
        receiver_take(first, [](const std::string&, long count, const atom* atoms) {
            const char* const label = atoms->type == ATYPE_SYM ? atoms->value.as_sym->name : "";
            say(std::to_string(count) + " atoms, the first " + std::to_string(strlen(label)) +
                " long, in the end " + (strlen(label) > 3 ? label + strlen(label) - 3 : label));
            // If the subscribers shared one array, a later one would find the 99 here. This
            // matters once second has subscribed too.
            const_cast<atom*>(atoms)[1] = long_atom(99); // its own
        });
        error_subscribe(first);
        // The lengths lie around 512 bytes. The second ending is one character of two bytes in
        // UTF-8, so 510 and it make 512, and 511 and it make 513; a cut between its bytes would
        // show in the last three.
        for (const int length : {509, 510, 511, 512, 513})
            for (const char* end : {"n", "\xc3\xa4"})
                CALL(error_dispatch(x, (std::string(length, 'n') + end).c_str(), "text"), length);
        // 300 words in 600 characters, so both the number of atoms and the length of the text are
        // put to the test.
        std::string words;
        for (int i = 0; i < 300; ++i)
            words += "w ";
        CALL(error_dispatch(x, "name", words.c_str()));
        CALL(error_dispatch(nullptr, "name", words.c_str()));
        error_subscribe(second);
        CALL(error_dispatch(nullptr, "name", "one two"));
        error_unsubscribe(second);
        error_unsubscribe(first);

        title("the box");
        // Without an argument and with a 1, as the box may behave differently for each.
        for (const long count : {0, 1}) {
            atom flag = long_atom(1);
            void* const box = object_new_typed("box"_sym, "error"_sym, count, &flag);
            // second has unsubscribed above, so what reaches it now has come through the outlet of
            // the box.
            outlet_add(outlet_nth(box, 0), second);
            CALL(error("one %d", 1), count);
            _dictionary* const progress = dictionary_new();
            CALL((void)object_method(box, "takeprogress"_sym, progress)); // which says nothing
            // Falls between the two calls on progress, so the dictionary can show what the box got
            // in the meantime.
            CALL(error("two"));
            CALL((void)object_method(box, "appendprogress"_sym, progress), json(progress));
            object_free(progress);
            for (const long kind : {1, 2}) {
                // Empty to begin with, so that a box that writes nothing leaves an empty text and
                // not random bytes.
                char text[512] = "";
                CALL((void)object_method(box, "assist"_sym, nullptr, kind, 0, text), text);
            }
            // Freed before the next round, so that the errors there are met by one box and not by
            // two.
            object_free(box);
        }
        object_free(first);
        object_free(second);
        object_free(x);
    });
    testing::internal::CaptureStderr();
    for (const char* text : {"a", "b\n", "", "\n"})
        cocoa_utils_outputdebugstring(text);
    // A line feed is added where the text has none at its end: "a" and the empty text get one,
    // while "b" and the lone line feed keep the one they have. That makes four in all.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "a\nb\n\n\n");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
