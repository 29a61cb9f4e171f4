// What goes through each kind of inlet, outlet, proxy and bus.
#include "kernel/messaging/debugger.h"
#include "kernel/messaging/directmessage.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/messaging/post.h"
#include "kernel/upcalls.h"
#include "tests/support/scheduler.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/connection.h"
#include "zub/debughooks.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <array>

namespace {

using MessagingCalls = ToldCalls<SchedulerTest>;

// Collects what the methods below were sent. Every entry ends in a comma and a space, so several
// messages from one call can follow each other.
std::string s_told;
void* told_bang(object* x) {
    // The inlet number is asked for while the message is being handled, which shows whether a
    // proxy passed its own number on.
    s_told += "bang at " + std::to_string(proxy_getinlet(x)) + ", ";
    return nullptr;
}
void* told_int(object* x, long value) {
    s_told += "int " + std::to_string(value) + " at " + std::to_string(proxy_getinlet(x)) + ", ";
    return nullptr;
}
void* told_float(object* x, double value) {
    s_told += "float " + shown(value) + " at " + std::to_string(proxy_getinlet(x)) + ", ";
    return nullptr;
}
// Takes two typed longs instead of atoms, so it shows how arguments are converted on the way in.
void* told_two(object*, long a, long b) {
    s_told += "fixfix " + std::to_string(a) + " " + std::to_string(b) + ", ";
    return nullptr;
}
void* told_in(object*, long value) {
    s_told += "in " + std::to_string(value) + ", ";
    return nullptr;
}
void* told_ft(object*, double value) {
    s_told += "ft " + shown(value) + ", ";
    return nullptr;
}
// Serves both list and anything, which is why it writes the selector it was given.
void* told_list(object* x, symbol* s, long argc, atom* argv) {
    s_told += std::string(s->name) + " [" + describe(argc, argv) + "] at " +
              std::to_string(proxy_getinlet(x)) + ", ";
    return nullptr;
}
// Becomes the target once a proxy is told to map anything to this name. The different prefix sets
// it apart from an ordinary anything.
void* told_mapped(object*, symbol* s, long argc, atom* argv) {
    s_told += "mapped " + std::string(s->name) + " [" + describe(argc, argv) + "], ";
    return nullptr;
}

// With these messages: b bang, i int, f float, l list, a anything, 2 fixfix and those of numbered
// inlets.
zubclass* ears(const char* name, const std::string& messages) {
    // Each letter adds one message or group of messages; a class made from an empty string
    // understands none of them. Letters without a case are passed over silently.
    zubclass* const c = class_new(name, nullptr, nullptr, sizeof(object), nullptr, 0);
    for (const char each : messages)
        switch (each) {
        case 'b':
            class_addmethod(c, (method)told_bang, "bang", 0);
            break;
        case 'i':
            class_addmethod(c, (method)told_int, "int", ATYPE_LONG, 0);
            break;
        case 'f':
            class_addmethod(c, (method)told_float, "float", ATYPE_FLOAT, 0);
            break;
        case 'l':
            class_addmethod(c, (method)told_list, "list", ATYPE_GIMME, 0);
            break;
        case 'a':
            class_addmethod(c, (method)told_list, "anything", ATYPE_GIMME, 0);
            break;
        case 'm':
            class_addmethod(c, (method)told_mapped, "mapped", ATYPE_CANT, 0);
            break;
        case '2':
            // Besides fixfix this adds the methods for numbered inlets: in1 and in9 take longs,
            // ft1 and ft2 take floats.
            class_addmethod(c, (method)told_two, "fixfix", ATYPE_LONG, ATYPE_LONG, 0);
            class_addmethod(c, (method)told_in, "in1", ATYPE_LONG, 0);
            class_addmethod(c, (method)told_in, "in9", ATYPE_LONG, 0);
            class_addmethod(c, (method)told_ft, "ft1", ATYPE_FLOAT, 0);
            class_addmethod(c, (method)told_ft, "ft2", ATYPE_FLOAT, 0);
            break;
        }
    class_register(common_sym(nobox), c);
    return c;
}
zubclass* all_ears() {
    // Static, so the class is made and registered once although several tests ask for it.
    static zubclass* const c = ears("callears", "bifla2m");
    return c;
}
zubclass* number_ears() {
    // Without bang, list and anything, this class shows what becomes of messages it has no method
    // for.
    static zubclass* const c = ears("callnumbers", "if");
    return c;
}
zubclass* int_ears() {
    static zubclass* const c = ears("callints", "i");
    return c;
}
zubclass* deaf_ears() {
    static zubclass* const c = ears("calldeaf", "");
    return c;
}

} // namespace

TEST_F(MessagingCalls, Inlets) {
    tell_calls("tests/kernel/messaging/calls/inlets.txt", [&] {
        s_told.clear();
        // Hands over the collected text and leaves it empty, so the messages of one call don't
        // show up again under the next.
        happened = [] { return std::exchange(s_told, {}); };
        // Sends one message of each kind to the target, be it an inlet or a proxy. The float
        // message starts at the second atom, 2.5, and fixfix gets 1 and 2.5 although its method
        // takes two longs.
        const auto send_all = [&](void* target) {
            atom atoms[] = {long_atom(1), float_atom(2.5), symbol_atom("x")};
            const auto send = [target](const char* s, long count, atom* av) {
                return object_method_typed(target, gensym(s), count, av, nullptr);
            };
            CALL(send("bang", 0, atoms));
            CALL(send("int", 1, atoms));
            CALL(send("float", 1, atoms + 1));
            CALL(send("list", 3, atoms));
            CALL(send("word", 2, atoms));
            CALL(send("fixfix", 2, atoms));
            // A target without checkin is left out here.
            for (symbol* const type : {ps_bang, ps_int, ps_float, ps_list, ps_symbol})
                if (method const checkin = zgetfn(target, gensym("checkin")))
                    CALL((long)checkin(target, type), type);
        };
        // From a class with every message down to one with none, so each accepted type meets
        // receivers that do and don't know it.
        for (zubclass* const c : {all_ears(), number_ears(), int_ears(), deaf_ears()}) {
            title(c->name->name);
            for (const char* accepted :
                 {(const char*)nullptr, "bang", "int", "float", "list", "fixfix", "word"}) {
                title(accepted ? accepted : "anything");
                auto* const x = (object*)object_alloc(c);
                // The message is passed on under its own name if the class has a method for it,
                // and otherwise the target name is null. For example, list is known to the first
                // class but not to the one with int and float.
                const bool known = accepted && zgetfn(x, gensym(accepted));
                inlet* const in = inlet4(x, x, accepted, known ? accepted : nullptr);
                send_all(in);
                // Position 0 is compared with the object itself and 1 with the inlet just made.
                // Positions 2 and -1 lie outside on either side.
                CALL(inlet_count(x), inlet_nth(x, 0) == x, inlet_nth(x, 1) == in, inlet_nth(x, 2),
                     inlet_nth(x, -1));
                object_free(x);
            }
            auto* const x = (object*)object_alloc(c);
            // Starts at a value that differs from the proxy's number, 3, so that any write to it
            // can be seen.
            long current = 7;
            void* const proxy = proxy_new(x, 3, &current);
            title("a proxy");
            send_all(proxy);
            CALL(current, proxy_getinlet(x));
            // The same word was sent to this proxy before the mapping, so the two results can be
            // compared. Only the class with all messages has the mapped method.
            object_method(proxy, gensym("anythingmap"), gensym("mapped"));
            atom one = long_atom(1);
            CALL(object_method_typed(proxy, gensym("word"), 1, &one, nullptr));
            CALL(object_free(proxy));
            object_free(x);
        }
        title("without a receiver");
        auto* const x = (object*)object_alloc(all_ears());
        // Has no receiver at first. The same messages go in again after inlet_to has given it one,
        // to show the difference.
        inlet* const in = inlet4(x, nullptr, nullptr, nullptr);
        send_all(in);
        CALL(inlet_to(in, x));
        send_all(in);
        title("numbered");
        for (const long n : {0, 1, 9, 10}) {
            // Inlets are made for 1 and 9, which have methods in this class. The numbers just
            // outside, 0 and 10, are tried on their own after the loop.
            inlet* const numbered = n == 1 || n == 9 ? intin(x, n) : nullptr;
            if (numbered)
                send_all(numbered);
        }
        CALL(intin(x, 0), floatin(x, 10));
        send_all(floatin(x, 2));
        CALL(inlet_count(x));

        title("lists that are shared");
        // Holds longs, floats and a symbol, so that values meet inlets of another type when the
        // list is spread out.
        atom atoms[] = {long_atom(1), float_atom(2.5), long_atom(3), symbol_atom("x"),
                        float_atom(5)};
        for (zubclass* const c : {number_ears(), int_ears(), all_ears()}) {
            auto* const shared = (object*)object_alloc(c);
            // The three extra inlets lead to x and not to the shared object. What the object
            // itself gets is thus written as int or float, and what its inlets get as in or ft.
            for (int i = 0; i < 3; ++i)
                inlet4(shared, x, i == 1 ? "float" : "int", i == 1 ? "ft1" : "in1");
            // The object and its three inlets make four places, so a count of 5 is one atom too
            // many, while -1 and 0 leave nothing to give out.
            for (const short count : {-1, 0, 1, 2, 3, 4, 5})
                CALL(stdlist(shared, ps_list, count, atoms), (long)count);
            // A single atom at the front of the list: first the float 2.5, then the symbol x.
            CALL(stdlist(shared, ps_list, 1, atoms + 1));
            CALL(stdlist(shared, ps_list, 1, atoms + 3));
            CALL(stdfloat(shared, 7.75));
            object_free(shared);
        }
        // Starts at a value that tells whether the call wrote to it. It isn't reset before the
        // second call.
        char cold = 7;
        CALL(stdinletinfo(x, nullptr, 0, &cold), (long)cold);
        CALL(stdinletinfo(x, nullptr, 1, &cold), (long)cold);

        title("order");
        auto* const ordered = (object*)object_alloc(all_ears());
        // Objects freed above may have had the same addresses, and an old name would then appear
        // for a new pointer.
        names_of_pointers().clear();
        const auto order = [&] {
            std::string text;
            // Starts at 1 because position 0 stands for the object, which is no inlet.
            for (long i = 1; i < inlet_count(ordered); ++i)
                text += names_of_pointers()[inlet_nth(ordered, i)] + " ";
            return text;
        };
        // Names the inlet as soon as it exists and passes it on, so it can be used inside a call
        // whose result is written by name.
        const auto named = [&](inlet* made, const char* name) {
            names_of_pointers()[made] = name;
            return made;
        };
        inlet* const first = named(inlet4(ordered, ordered, nullptr, nullptr), "first");
        CALL(named(inlet4(ordered, ordered, nullptr, nullptr), "second"), order());
        CALL(named(inlet_append(ordered, ordered, nullptr, nullptr), "last"), order());
        CALL(named(inlet_insert_after(ordered, ordered, nullptr, nullptr, first), "after first"),
             order());
        // No inlet is given to insert after, which asks for the front; the order that follows
        // shows where it went.
        CALL(named(inlet_insert_after(ordered, ordered, nullptr, nullptr, nullptr), "front"),
             order());
        CALL(inlet_delete(first), order());
        CALL(inlet_delete(nullptr));
        long current = 0;
        // Makes one proxy in each of three ways. The third is given the first as its neighbour, so
        // the first has to exist before it.
        void* const one = proxy_new(ordered, 1, &current);
        void* const two = proxy_append(ordered, 2, &current);
        void* const three = proxy_insert(ordered, 3, &current, one);
        // The order is told by inlets, so the names go to the proxies' inlets and not to the
        // proxies.
        named((inlet*)proxy_getinletptr(one), "one");
        named((inlet*)proxy_getinletptr(two), "two");
        named((inlet*)proxy_getinletptr(three), "three");
        CALL(order());
        CALL(proxy_delete(one), order());
        CALL(proxy_delete(nullptr));
        // Gives an existing inlet to a proxy instead of making a new one, so the inlet's receiver
        // is compared with the proxy.
        void* const moved = proxy_new_forinlet(ordered, 4, &current, inlet_nth(ordered, 1));
        CALL(proxy_getinletptr(moved), ((inlet*)inlet_nth(ordered, 1))->receiver == moved);
        // Moves the proxy from the first inlet to the second. The first should then lead back to
        // the object and the second to the proxy, which is what the two comparisons ask.
        CALL(proxy_setinletptr(moved, inlet_nth(ordered, 2)), proxy_getinletptr(moved),
             ((inlet*)inlet_nth(ordered, 1))->receiver == ordered,
             ((inlet*)inlet_nth(ordered, 2))->receiver == moved);
        CALL(proxy_setinletptr(moved, nullptr), proxy_getinletptr(moved));
        // The remaining proxies go before the object that their inlets belong to.
        object_free(moved);
        object_free(two);
        object_free(three);
        object_free(ordered);
        object_free(x);
    });
}

TEST_F(MessagingCalls, Outlets) {
    tell_calls(
        "tests/kernel/messaging/calls/outlets.txt",
        [&] {
            s_told.clear();
            names_of_pointers().clear();
            auto* const x = (object*)object_alloc(all_ears());
            std::array<object*, 4> targets;
            const std::array<zubclass*, 4> classes = {all_ears(), number_ears(), int_ears(),
                                                      deaf_ears()};
            // Targets are named after their classes, so a pointer in the results can be read as
            // the kind of receiver it is.
            for (size_t i = 0; i < 4; ++i) {
                targets[i] = (object*)object_alloc(classes[i]);
                names_of_pointers()[targets[i]] = classes[i]->name->name;
            }
            atom atoms[] = {long_atom(1), float_atom(2.5), symbol_atom("x")};
            happened = [] { return std::exchange(s_told, {}); };
            for (const char* type :
                 {(const char*)nullptr, "bang", "int", "float", "list", "word"}) {
                title(type ? type : "untyped");
                outlet* const out = outlet_new(x, type);
                // Sent before anything is connected, to cover an outlet without targets.
                CALL(outlet_bang(out));
                for (object* const target : targets) {
                    // Whether the target may be added is asked again after adding it, since an
                    // existing connection can change the answer.
                    CALL(outlet_canadd(out, target), outlet_add(out, target),
                         outlet_canadd(out, target));
                    // Types that the outlet refuses leave no connection, so there is nothing to
                    // send to.
                    if (!outlet_connected(out, target))
                        continue;
                    CALL(outlet_bang(out));
                    CALL(outlet_int(out, 5));
                    CALL(outlet_float(out, 5.75));
                    // Lists of three, one and no atoms, since the short ones can turn into other
                    // messages on the way.
                    CALL(outlet_list(out, nullptr, 3, atoms));
                    CALL(outlet_list(out, nullptr, 1, atoms));
                    CALL(outlet_list(out, nullptr, 0, atoms));
                    CALL(outlet_anything(out, gensym("word"), 2, atoms));
                    CALL(outlet_anything(out, ps_int, 1, atoms));
                    CALL(outlet_anything(out, ps_bang, 0, atoms));
                    // The same int went through the ordinary call two lines above, so any
                    // difference comes from the exact form.
                    CALL(outlet_anything_exact(out, ps_int, 1, atoms));
                    // Covers each run within the three atoms: 4 that start at the long, 3 at the
                    // float and 2 at the symbol, empty ones included.
                    for (short first = 0; first < 3; ++first)
                        for (short count = 0; count <= 3 - first; ++count)
                            CALL(outlet_atoms(out, count, atoms + first), (long)first, (long)count);
                    CALL(outlet_msg(out, "callears", gensym("fixfix"), (void*)1, (void*)2));
                    // Leaves the outlet empty again, so each target is tested alone.
                    outlet_rm(out, target);
                }
                object_free(out);
            }
            title("several");
            outlet* const out = intout(x);
            // The deaf target is left out. The loop below asks about all four, so one question
            // concerns a target that isn't connected.
            for (object* const target : {targets[0], targets[1], targets[2]})
                outlet_add(out, target);
            outlet* const passed = outlet_new(x, nullptr);
            CALL(outlet_int(out, 1), outlet_get(out), outlet_hasmultipleconnections(out));
            for (object* const target : targets)
                CALL(outlet_getorder(out, target), target, outlet_connected(out, target));
            // Each int has a value of its own, so the result shows which ones passed while the
            // outlet was off and after it was on again.
            CALL(outlet_enable(out, 0), outlet_int(out, 2));
            CALL(outlet_enable(out, 1), outlet_int(out, 3));
            CALL(outlet_rm(out, targets[1]), outlet_int(out, 4));
            // The target is already gone, so this removes something that isn't connected; the next
            // line does the same with null.
            CALL(outlet_rm(out, targets[1]));
            CALL(outlet_rm(out, nullptr));
            // Passes an object where an outlet belongs.
            CALL(outlet_rm(x, targets[1]), outlet_add(x, targets[1]), outlet_canadd(x, targets[1]),
                 outlet_add(out, nullptr));
            // An inlet that turns int into in1, so a message through it can be told from one sent
            // straight to its owner. The connection is then asked for by owner and by inlet.
            inlet* const in = inlet4(targets[0], targets[0], "int", "in1");
            CALL(outlet_add(passed, in), outlet_connected(passed, targets[0]),
                 outlet_connected(passed, in));
            CALL(outlet_int(passed, 6));
            CALL(outlet_msg(passed, "callears", gensym("fixfix"), (void*)1, (void*)2));
            // Differs from the line before in the class name alone; no target has this class.
            CALL(outlet_msg(passed, "other", gensym("fixfix"), (void*)1, (void*)2));
            CALL(inlet_print(in));
            // Here the outlet is itself the receiver of a typed message and has to send it on.
            CALL(object_method_typed(passed, ps_int, 1, atoms, nullptr));
            CALL(object_method_typed(passed, ps_list, 3, atoms, nullptr));
            // Two outlets exist, so positions 2 and -1 lie outside. Comparing the other two shows
            // whether the newer outlet comes first.
            CALL(outlet_ordinal(passed), outlet_ordinal(out), outlet_count(x),
                 outlet_nth(x, 0) == passed, outlet_nth(x, 1) == out, outlet_nth(x, 2),
                 outlet_nth(x, -1));

            title("order");
            // Adds an outlet by appending, behind a given one and with no neighbour given.
            outlet* const behind = outlet_append(x, nullptr, ps_int);
            outlet* const between = outlet_insert_after(x, nullptr, ps_int, passed);
            outlet* const front = outlet_insert_after(x, nullptr, ps_int, nullptr);
            outlet* const bangs = bangout(x);
            outlet* const floats = floatout(x);
            outlet* const lists = listout(x);
            // The ordinals are read once all six exist, because a later insertion can shift those
            // before it.
            CALL(outlet_ordinal(behind), outlet_ordinal(between), outlet_ordinal(front),
                 outlet_ordinal(bangs), outlet_ordinal(floats), outlet_ordinal(lists));
            CALL(bangs->type, floats->type, lists->type, out->type, behind->type);
            CALL(outlet_delete(front), outlet_count(x));
            CALL(outlet_delete(nullptr));

            title("nothing");
            // A typed variable, since a bare nullptr would not tell the calls what they are given.
            outlet* const none = nullptr;
            CALL(outlet_bang(none), outlet_int(none, 1), outlet_float(none, 1),
                 outlet_list(none, nullptr, 1, atoms), outlet_anything(none, ps_int, 1, atoms),
                 outlet_atoms(none, 1, atoms));
            // Passes null once as the outlet and once as its partner, so that each check is
            // reached by itself.
            CALL(outlet_get(none), outlet_getorder(none, x), outlet_connected(none, x),
                 outlet_connected(out, nullptr), outlet_hasmultipleconnections(none),
                 outlet_addmonitor(none, x, x, ps_int, 0),
                 outlet_addmonitor(out, x, nullptr, ps_int, 0));
            CALL(outlet_enable(none, 1));
            CALL(outlet_notify(none));
            CALL(outlet_msg(none, "x", ps_int, nullptr, nullptr));
            CALL(outlet_removemonitor(none, x, ps_int, 0));
            CALL(object_top_patcher(nullptr), object_top_patcher(x),
                 object_top_patcher_with_fallback(nullptr), object_top_patcher_with_fallback(x),
                 object_patcher_outletsdisabled(x));

            title("the last message");
            // This switch is global. It is turned off again below, or later tests would keep
            // messages too.
            g_outlet_switches.on.cache = 1;
            std::vector<atom> many(12, long_atom(3));
            for (const short count : {0, 1, 2, 3, 10, 11, 12}) {
                outlet_anything(passed, gensym("fixfix"), count, many.data());
                symbol* selector = nullptr;
                long argc = 0;
                atom* argv = nullptr;
                uint64_t number = 0;
                // A null argv lets the call provide the atoms, which are freed here. The second
                // call offers room for two instead.
                CALL(outlet_cache_getdata(passed, &selector, &argc, &argv, &number) != 0,
                     (long)count, selector, argc, number);
                sysmem_freeptr(argv);
                atom room[2] = {};
                argv = room;
                argc = 2;
                // The room was zeroed, so the type of its second slot tells whether two atoms were
                // written or fewer.
                CALL(outlet_cache_getdata(passed, &selector, &argc, &argv, nullptr) != 0, argc,
                     room[1].type);
            }
            CALL(outlet_cache_clear(passed));
            // Set to something recognisable first, to show what the call leaves in it when nothing
            // is kept.
            symbol* selector = ps_int;
            long argc = 0;
            atom* argv = nullptr;
            CALL(outlet_cache_getdata(passed, &selector, &argc, &argv, nullptr), selector, argc);
            sysmem_freeptr(argv);
            g_outlet_switches.on.cache = 0;
            // The outlets go with their object first, while the targets they are connected to
            // still exist.
            object_free(x);
            for (object* const target : targets)
                object_free(target);
        },
        20);
}

TEST_F(MessagingCalls, Buses) {
    // The class of buses has to exist before the first through_new.
    through_initclass();
    tell_calls("tests/kernel/messaging/calls/buses.txt", [&] {
        s_told.clear();
        symbol* const name = gensym("callbus");
        for (const char* each : {"#N", "##x", "#1", "#a", "#", "defs", "__poly~__", "free", ""})
            CALL(name_isprograms(gensym(each)), each);
        CALL(through_new(gensym("defs")));
        through* const bus = through_new(name);
        // Asking again for the same name adds a second user, which the detach below gives back.
        // The first one lasts until the end of the test.
        CALL(through_new(name) == bus, through_getname(bus), name->thing == bus);
        through_detach(bus);
        symbol* const taken = gensym("taken by others");
        auto* const x = (object*)object_alloc(all_ears());
        taken->thing = x;
        CALL(through_new(taken));
        taken->thing = nullptr;
        CALL(through_detach(nullptr));
        // Starts at 7 so that it shows whether the count is written when the bus has no data.
        long count = 7;
        CALL(through_getdata(bus, &count), count);
        // Writes to the second of two slots; reading it back through the bus proves that both are
        // the same block.
        through_newdata(bus, 2)[1] = long_atom(5);
        CALL(through_getdata(bus, &count)[1], count);
        // Asks for no atoms at all. The pointer from before isn't used again.
        CALL(through_newdata(bus, 0), through_getdata(bus, &count), count);
        receiver* const plain = receiver_new("plain");
        receiver* const here = receiver_new("here");
        receiver* const there = receiver_new("there");
        scheduler* const own = scheduler_new();
        // One receiver without a scheduler, one on the current scheduler and one on a scheduler
        // that isn't current.
        CALL(through_add(bus, nullptr, plain), through_add(bus, scheduler_get(), here),
             through_add(bus, own, there));
        // Adds a receiver that is already there, and then one to no bus.
        CALL(through_add(bus, own, there));
        CALL(through_add(nullptr, nullptr, there));
        // The second question passes the bus where a scheduler belongs.
        CALL(through_findpeer(bus, own) != nullptr, through_findpeer(bus, bus),
             through_findpeer(nullptr, own));
        atom atoms[] = {long_atom(1), float_atom(2.5), symbol_atom("x")};
        CALL(through_bang(bus));
        CALL(through_int(bus, 5));
        CALL(through_float(bus, 2.5));
        CALL(through_list(bus, ps_list, 3, atoms));
        CALL(through_anything(bus, gensym("word"), 2, atoms));
        CALL(through_dblclick(bus));
        // Static, because the completion function is a plain pointer and can't capture. It adds
        // its argument, 1, so the sum counts completions.
        static long s_completed;
        s_completed = 0;
        const through_completion done = [](void* argument) { s_completed += (long)argument; };
        // An int without any atom, which shows whether a message that lacks its value still
        // completes.
        CALL(through_scheduler_sendit_extended(bus, nullptr, nullptr, 0, ps_int, 0, nullptr, done,
                                               (void*)1),
             s_completed);
        CALL(through_scheduler_sendit_extended(bus, nullptr, nullptr, 0, ps_float, 0, nullptr, done,
                                               (void*)1),
             s_completed);
        // Claims 32768 atoms, one more than a signed 16-bit number holds, while the array has
        // three. The count has to be refused before the atoms are read. The negative count that
        // follows has no completion function either.
        CALL(through_scheduler_sendit_extended(bus, nullptr, nullptr, 0, ps_int, 32768, atoms, done,
                                               (void*)1),
             s_completed);
        CALL(through_scheduler_sendit_extended(bus, nullptr, nullptr, 0, ps_int, -1, atoms, nullptr,
                                               nullptr));
        CALL(through_rm(bus, nullptr, plain));
        CALL(through_rm(bus, scheduler_get(), here));
        CALL(through_rm(bus, own, there));
        // Removes the same receiver again, when it is no longer there.
        CALL(through_rm(bus, own, there));
        CALL(through_int(bus, 6));

        title("many peers");
        std::vector<scheduler*> schedulers;
        std::vector<receiver*> receivers;
        // Each receiver has a scheduler of its own, so the bus gets 20 peers instead of one peer
        // with 20 receivers.
        for (int i = 0; i < 20; ++i) {
            schedulers.push_back(scheduler_new());
            receivers.push_back(receiver_new("r" + std::to_string(i)));
            through_add(bus, schedulers.back(), receivers.back());
        }
        CALL(through_int(bus, 7));
        // A receiver leaves the bus before it and its scheduler are freed.
        for (int i = 0; i < 20; ++i) {
            through_rm(bus, schedulers[i], receivers[i]);
            object_free(receivers[i]);
            object_free(schedulers[i]);
        }

        title("one message only");
        through* const direct = through_new(gensym("calldirect"));
        // The same receiver joins twice, without a scheduler and with one, so it can be reached by
        // two ways. Its text is taken by hand because this test sets no function to collect it.
        through_setdirectmessage(direct, gensym("word"));
        through_add(direct, nullptr, x);
        through_add(direct, own, x);
        CALL(through_anything(direct, gensym("word"), 2, atoms), std::exchange(s_told, {}));
        through_rm(direct, nullptr, x);
        through_rm(direct, own, x);
        through_detach(direct);
        // The last user leaves here, and the symbol is read to see whether it was unbound.
        CALL(through_detach(bus), name->thing);
        object_free(own);
        for (void* each : {(void*)plain, (void*)here, (void*)there, (void*)x})
            object_free(each);
    });
}

TEST_F(MessagingCalls, StacksAndLines) {
    tell_calls("tests/kernel/messaging/calls/lines.txt", [&] {
        s_told.clear();
        names_of_pointers().clear();
        auto* const x = (object*)object_alloc(all_ears());
        auto* const y = (object*)object_alloc(deaf_ears());
        // Replaces all names, so no pointer from an earlier test keeps one.
        names_of_pointers() = {{x, "x"}, {y, "y"}};
        inlet* const in = inlet4(y, y, nullptr, nullptr);
        // This outlet stays unconnected and serves as the first entry on the stack; the second one
        // leads to y.
        outlet* const first = outlet_new(x, nullptr);
        outlet* const out = outlet_new(x, nullptr);
        outlet_add(out, in);
        title("the stack of messages");
        msg_stack* const stack = msg_stack_current();
        CALL(stack == msg_stack_current(), msg_stack_objectcount(), msg_stack_contains_object(x),
             msg_stack_contains_object(nullptr), msg_debug_canpause(), msg_debug_canstep());
        std::vector<atom> many(300, long_atom(3));
        // Pushes 300 atoms from one outlet, sets a target and then pushes one atom from another,
        // so two messages are nested.
        CALL(message_debug_push_outlet(stack, first, ps_list, 300, many.data()));
        CALL(message_debug_outlet_target(stack, nullptr, out->connections));
        CALL(message_debug_push_outlet(stack, out, ps_int, 1, many.data()));
        // Without a stack, each of the three calls has to cope with null.
        CALL(message_debug_push_outlet(nullptr, out, ps_int, 1, many.data()),
             message_debug_outlet_target(nullptr, nullptr, out->connections),
             message_debug_pop_outlet(nullptr, out));
        // The stack itself is asked for last, as a pointer that is no object in any message.
        CALL(msg_stack_objectcount(), msg_stack_contains_object(x), msg_stack_contains_object(y),
             msg_stack_contains_object(stack));
        // Walks upwards from the oldest message. One step by index is compared with the direct
        // link.
        for (msg_stack_node* node = msg_stack_getstackbase(stack); node; node = node->above) {
            CALL(msg_stack_node_getsize(node), msg_stack_node_getsrc(node),
                 msg_stack_node_getdst(node), (long)node->outlet_number,
                 msg_stack_node_getindex(node, 1) == node->above);
            for (const char* each :
                 {"classsym", "messagesym", "patchersym", "breakpoint", "senderclasssym"})
                CALL(describe(node, each), each);
            // Only the length, since the text of 300 atoms would drown the rest.
            CALL(describe(node, "arguments").size());
        }
        CALL(msg_stack_getstacktop(stack)->source, msg_stack_node_hilite(nullptr),
             msg_stack_node_hilite(msg_stack_getstacktop(stack)));
        // Adding and removing go in a pair, so the count ends where it began.
        CALL(msg_stack_addclient(stack), stack->client_count);
        CALL(msg_stack_removeclient(stack), stack->client_count);
        // One of the two messages is popped, the rest is unwound, and the last pop meets a stack
        // that is already empty.
        CALL(message_debug_pop_outlet(stack, out), msg_stack_objectcount());
        CALL(message_debug_unwind(stack), msg_stack_objectcount());
        CALL(msg_stack_pop(stack));
        CALL(message_debug_watches(), message_debug_isaborting(), message_debug_drops(x, 1));
        msg_stack_stats* const stats = msg_stack_stats_new(x, ps_int, 1, many.data());
        CALL(stats != nullptr);
        object_free(stats);

        title("lines");
        for (void* const each : {(void*)nullptr, (void*)x}) {
            // The count runs on through the whole program, so the difference is used and not the
            // value.
            const long before = g_postcount;
            CALL(object_post(each, "%d", 1));
            CALL(object_error(each, "%d", 2));
            CALL(object_warn(each, "%d", 3));
            CALL(object_bug(each, "%d", 4), g_postcount - before);
        }
        const long before = g_postcount;
        CALL(post("%d %g", 1, 0.5));
        CALL(error("%d", 2));
        CALL(warn("%d", 3));
        CALL(bug("%d", 4), g_postcount - before);
        // Ends in a percent sign, which would be an unfinished conversion if the text were taken
        // as a format.
        CALL(poststring("100%"));
        CALL(xsetpost());
        // Includes a symbol with a blank, an empty one and an atom without a type, which are the
        // hard ones to write as text.
        for (const atom& each :
             {long_atom(5), float_atom(2.5), symbol_atom("a b"), symbol_atom(""), atom{}})
            CALL(postatom(&each), each.type);
        _dictionary* const d = dictionary_new();
        // Posted once while empty and once with an entry.
        CALL(object_postdictionary(x, d));
        dictionary_appendlong(d, gensym("a"), 1);
        CALL(object_postdictionary(x, d));
        object_free(d);
        receiver* const listener = receiver_new("listener");
        // Not subscribed yet, so there is nothing to end.
        CALL(error_unsubscribe(listener));
        CALL(error_subscribe(listener) > 0);
        // The quotes inside the line show how the text is split or kept on its way to the
        // listener.
        CALL(error("one \"two words\" %d", 3));
        CALL(object_error(x, "four"));
        // A name of 600 letters tests how long names are handled.
        CALL(error_dispatch(x, std::string(600, 'n').c_str(), "text"));
        CALL(error_unsubscribe(listener), error_unsubscribe(listener));
        // Sent after the listener has left, so it must not hear this; it is freed just below.
        CALL(error("nobody hears"));
        object_free(listener);

        title("what older plug-ins ask");
        // An ordinary object is asked whether it is any kind of patcher, and then null is.
        CALL(ispatcher(x), isnewex(x), isbpatcher(x), newex_knows(x, ps_int), ispatcher(nullptr));
        CALL(getexttime(), gettime() == getschedtime(), gettime_forobject(x) > 0, evnum_get());
        CALL(evnum_incr());
        CALL(zubdebug_isenabled(), zubdebug_setatoms("a", 0, nullptr),
             zubdebug_setformat("a", "b"));
        // The outlets of x lead to an inlet of y, so x goes first.
        object_free(x);
        object_free(y);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
