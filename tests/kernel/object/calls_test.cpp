// What objects, their classes and the memory below them answer, also for nothing.
#include "kernel/object/class.h"
#include "kernel/object/classic.h"
#include "kernel/object/obex.h"
#include "kernel/object/sysmem.h"
#include "kernel/object/typedmess.h"
#include "tests/support/counted.h"
#include "tests/support/listener.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/classic.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using ObjectCalls = ToldCalls<KernelTest>;

// What the methods of animals and birds did since the last said(), joined by commas. It is shared
// by the tests here, so whoever wants to see one call alone has to empty it before.
std::string s_said;
void say(const std::string& what) {
    s_said += s_said.empty() ? what : ", " + what;
}
// Hands the text over and leaves an empty one behind, so nothing is told twice.
std::string said() {
    return std::exchange(s_said, {});
}

// The object header has to come first, since the kernel is given a pointer to the animal and takes
// it for a pointer to an object. The two fields after it are reached by their offsets through the
// attributes made in animals().
struct animal {
    object header;
    int64_t legs;
    symbol* name;
};

// Declared ahead because animals() needs the constructor's address, while the constructor needs
// animals() to allocate.
void* animal_new(symbol* s, long argc, atom* argv);
void animal_free(animal*) {
    say("animal freed");
}
// Gives its argument back as a pointer, so the story can show a result as well as the call: 5
// comes back as the pointer value 5.
void* animal_int(animal*, int64_t value) {
    say("int " + std::to_string(value));
    return (void*)value;
}
// The order of the parameters has to match the types given in animals(). On common platforms a
// real travels in another register than an integer, so a wrong type there would bring in a stray
// value, not a converted one.
void* animal_mixed(animal*, symbol* s, int64_t number, double real) {
    say(std::string(s->name) + " " + std::to_string(number) + " " + shown(real));
    return nullptr;
}
// The quotes around the name make an empty symbol visible in the story.
void* animal_defaults(animal*, symbol* s, int64_t number, double real) {
    say("defaults '" + std::string(s->name) + "' " + std::to_string(number) + " " + shown(real));
    return nullptr;
}
// An argument that leads to no object may arrive as null, so the class is asked for only when
// there is one.
void* animal_object(animal*, void* x) {
    say("object " + std::string(x ? object_classname(x)->name : "null"));
    return x;
}
void* animal_anything(animal*, symbol* s, long argc, atom* argv) {
    say("anything " + std::string(s->name) + " " + describe(argc, argv));
    return nullptr;
}
// There are two ways back: the atom gets the number of arguments, and the pointer is 5 whatever
// came in. For "back 1 2" the atom holds 2, so the two can't be mistaken for each other.
void* animal_back(animal*, symbol*, long argc, atom*, atom* result) {
    atom_setlong(result, argc);
    return (void*)5;
}
// Adds its two arguments as plain addresses without reading memory at either, so small numbers can
// be passed: 3 and 4 give the pointer value 7.
void* animal_hidden(animal*, void* one, void* two) {
    say("hidden");
    return (char*)one + (long)two;
}
void* animal_wrapped(animal*, symbol* s, long argc, atom* argv) {
    say("wrapped " + describe(argc, argv));
    return nullptr;
}
// Tells the number it was given, which shows whether the call came straight here or through
// bird_speak, which adds one.
void* animal_speak(animal*, long times) {
    say("animal speaks " + std::to_string(times));
    return (void*)1;
}
// Allocates the list through atom_setformat, and the caller has to free it. The cast is there
// because "l" is read from variable arguments, where the width of what is passed has to match.
long animal_getvalueof(animal* x, long* ac, atom** av) {
    return atom_setformat(ac, av, "l", (int)x->legs);
}
long animal_setvalueof(animal* x, long ac, atom* av) {
    x->legs = atom_getlong(av);
    return 0;
}

// Made on the first call and kept for the whole run, so tests share this one class and must not
// change it. The 0 at the end of each list of types closes it, as variable arguments carry no
// count of their own.
zubclass* animals() {
    static zubclass* const made = [] {
        zubclass* const c = class_new("animal", (method)animal_new, (method)animal_free,
                                      sizeof(animal), nullptr, ATYPE_GIMME, 0);
        class_addmethod(c, (method)animal_int, "int", ATYPE_LONG, 0);
        class_addmethod(c, (method)animal_mixed, "mixed", ATYPE_SYM, ATYPE_LONG, ATYPE_FLOAT, 0);
        class_addmethod(c, (method)animal_defaults, "defaults", ATYPE_DEFSYM, ATYPE_DEFLONG,
                        ATYPE_DEFFLOAT, 0);
        class_addmethod(c, (method)animal_object, "object", ATYPE_OBJ, 0);
        class_addmethod(c, (method)animal_anything, "anything", ATYPE_GIMME, 0);
        class_addmethod(c, (method)animal_back, "back", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)animal_hidden, "hidden", ATYPE_CANT, 0);
        class_addmethod(c, (method)animal_hidden, "wrapped", ATYPE_CANT, 0);
        // One name with two functions: the untyped animal_hidden is there for direct calls, and
        // this wrapper answers when "wrapped" comes with a list of atoms.
        class_addtypedwrapper(c, (method)animal_wrapped, "wrapped", ATYPE_GIMME, 0);
        class_addmethod(c, (method)animal_speak, "speak", ATYPE_CANT, 0);
        class_addmethod(c, (method)animal_getvalueof, "getvalueof", ATYPE_CANT, 0);
        class_addmethod(c, (method)animal_setvalueof, "setvalueof", ATYPE_CANT, 0);
        // This message lets object_clone copy an animal. The class from others() goes without it,
        // which gives the story something to compare.
        class_addmethod(c, (method)object_clone_generic, "object_clone", ATYPE_CANT, 0);
        // With neither getter nor setter, the attribute works on the field itself at this offset,
        // so a change through the attribute shows up in x->legs at once.
        class_addattr(c, attr_offset_new("legs", common_sym(long), 0, nullptr, nullptr,
                                         offsetof(animal, legs)));
        // The flag keeps users from setting the name, so the message list below both tries to set
        // it and asks for it.
        class_addattr(c, attr_offset_new("name", common_sym(symbol), ATTR_FLAG_USER_NOSET, nullptr,
                                         nullptr, offsetof(animal, name)));
        // Registered last, when methods and attributes are in place and the class can be found by
        // its name.
        class_register(common_sym(nobox), c);
        return c;
    }();
    return made;
}
void* animal_new(symbol* s, long argc, atom* argv) {
    auto* const x = (animal*)object_alloc(animals());
    // object_alloc may give null. An animal made without arguments has four legs; otherwise the
    // first argument counts, read by atom_getlong, so 5.75 would give 5.
    if (x)
        x->legs = argc ? atom_getlong(argv) : 4;
    return x;
}

// Begins with what an animal has.
struct bird {
    // It has to stay the first member: the functions of animals are called with a pointer to a
    // bird and find legs and name at the same offsets.
    animal header;
    int64_t wings;
};
// Needed before its definition, as bird_new names the class that it belongs to.
zubclass* birds();
void* bird_new(symbol* s, long argc, atom* argv) {
    // The parent's constructor takes care of legs, which leaves wings to be set here. The block
    // must have room for a whole bird, since wings is written right after; hence birds() is
    // passed, not animals().
    auto* const x = (bird*)class_super_construct(birds(), s, argc, argv);
    x->wings = 2;
    return x;
}
void bird_free(bird*) {
    say("bird freed");
}
// Speaks first and then passes the message on to the parent with one more: "speak 1" sent to a
// bird says "bird speaks, animal speaks 2". The result is the parent's, 1.
void* bird_speak(bird* x, long times) {
    say("bird speaks");
    return object_super_method(x, gensym("speak"), times + 1);
}
zubclass* birds() {
    static zubclass* const made = [] {
        zubclass* const c = class_new("bird", (method)bird_new, (method)bird_free, sizeof(bird),
                                      nullptr, ATYPE_GIMME, 0);
        // Asking for animals() here makes the parent first if nobody has yet. The link comes
        // before the bird's own "speak", which then takes the place of the inherited one.
        class_subclass(animals(), c);
        class_addmethod(c, (method)bird_speak, "speak", ATYPE_CANT, 0);
        class_register(common_sym(nobox), c);
        return c;
    }();
    return made;
}
zubclass* others() { // without any message of its own
    static zubclass* const made = [] {
        // There is no constructor, so the tests make such objects with object_alloc and not by
        // name.
        zubclass* const c = class_new("othercalls", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_register(common_sym(nobox), c);
        return c;
    }();
    return made;
}

} // namespace

TEST_F(ObjectCalls, Messages) {
    // The classes have to be registered before object_new_typed can find "animal" and "bird" by
    // their names.
    animals();
    birds();
    others();
    tell_calls(
        "tests/kernel/object/calls/messages.txt",
        [&] {
            // Throws away what an earlier test may have left in the shared text.
            said();
            atom four = long_atom(4);
            // The animal gets its four legs from the argument, and the bird from the default in
            // animal_new.
            void* const a = object_new_typed(common_sym(nobox), gensym("animal"), 1, &four);
            void* const b = object_new_typed(common_sym(nobox), gensym("bird"), 0, nullptr);
            void* const other = object_alloc(others());
            // A symbol's thing is how text leads to an object: "object thecall" can find the
            // animal, whereas nothingthere has nothing to offer.
            gensym("thecall")->thing = a;
            // Addresses differ from run to run. With these names the told text stays the same.
            names_of_pointers() = {{a, "animal"}, {b, "bird"}, {other, "other"}};
            // Empties what was said whenever it is asked, so the words of one call don't turn up
            // again with the next.
            state = [] { return said(); };
            atom result = atom{};
            // Beside arguments that fit there are ones to convert, such as 5.75 where an integer
            // is declared, as well as too few and too many. "legs" and "name" are attributes and
            // not methods, and "whatever" is known to none of the three classes.
            const std::pair<const char*, std::vector<atom>> messages[] = {
                {"int", {long_atom(5)}},
                {"int", {float_atom(5.75)}},
                {"int", {symbol_atom("x")}},
                {"int", {symbol_atom("#1")}},
                {"int", {}},
                {"int", {long_atom(1), long_atom(2)}},
                {"mixed", {symbol_atom("x"), long_atom(1), float_atom(2.5)}},
                {"mixed", {symbol_atom("x"), float_atom(1.5), long_atom(2)}},
                {"mixed", {symbol_atom("x"), long_atom(1), symbol_atom("#1")}},
                {"mixed", {symbol_atom("x"), long_atom(1), symbol_atom("y")}},
                {"mixed", {long_atom(0), long_atom(1), long_atom(1)}},
                {"mixed", {symbol_atom("x"), long_atom(1)}},
                {"defaults", {}},
                {"defaults", {symbol_atom("x")}},
                {"defaults", {symbol_atom("x"), float_atom(2.5)}},
                {"defaults", {symbol_atom("x"), long_atom(1), long_atom(2), long_atom(3)}},
                {"object", {object_atom(a)}},
                {"object", {symbol_atom("thecall")}},
                {"object", {symbol_atom("nothingthere")}},
                {"object", {long_atom(1)}},
                {"back", {long_atom(1), long_atom(2)}},
                {"hidden", {}},
                {"wrapped", {long_atom(1)}},
                {"legs", {long_atom(6)}},
                {"getlegs", {}},
                {"name", {symbol_atom("x")}},
                {"getname", {}},
                {"whatever", {long_atom(1)}},
            };
            for (void* const x : {a, b, other}) {
                title(names_of_pointers()[x]);
                for (const auto& [selector, given] : messages) {
                    // The functions take atoms they are free to change, so the calls work on a
                    // copy, and the text is made from the untouched list.
                    std::vector<atom> atoms = given;
                    symbol* const s = gensym(selector);
                    const std::string text = std::string(selector) + " " + describe(given);
                    // The result is not cleared between messages. After a call that leaves it
                    // alone, the type told is still that of an earlier one, so moving a row of the
                    // list may change the lines of others.
                    CALL(object_method_typed(x, s, (long)atoms.size(), atoms.data(), &result), text,
                         result.type);
                    CALL(object_method_typed(x, s, (long)atoms.size(), atoms.data(), nullptr));
                    // Renewed for typedmess, as the two calls above may have changed the copy.
                    atoms = given;
                    CALL(typedmess(x, s, (short)atoms.size(), atoms.data()) != nullptr);
                    // The lookups differ in how they say "not found": one answers with
                    // method_false, others with nullfn or null. Comparing with those keeps the
                    // addresses of functions, which change with each build, out of the story.
                    CALL(object_getmethod(x, s) == (method)method_false, zgetfn(x, s) != nullptr,
                         egetfn(x, s) == (method)nullfn, getfn(x, s) == (method)nullfn);
                    CALL(object_method_direct_getmethod(x, s) == (method)nullfn,
                         object_method_direct_getobject(x, s), object_mess(x, s) != nullptr,
                         getml(x, s) != nullptr);
                    CALL(object_getmethod_object(x, s) != nullptr,
                         object_typedwrapper_get(x, s) != nullptr);
                }
                // Goes past the typed arguments: an animal adds 3 and 4 and gives 7.
                CALL((long)object_method(x, gensym("hidden"), 3, 4));
                // The next three calls send the same "speak 1" in three ways. Sent plainly to a
                // bird it reaches both functions, so the words that come out show where each of
                // the other two begins its search.
                CALL((long)object_method(x, gensym("speak"), 1));
                CALL((long)object_super_method(x, gensym("speak"), 1));
                CALL((long)object_this_method(x, gensym("speak"), 1));
                CALL((long)object_super_method(x, nullptr, 1));
                CALL((long)object_this_method(x, nullptr, 1));
                long count = 0;
                atom* atoms = nullptr;
                CALL(object_getvalueof(x, &count, &atoms), describe(count, atoms));
                sysmem_freeptr(atoms);
                // The list has just been freed, so pointer and count are cleared; otherwise the
                // next call would be given a dead block to fill.
                atoms = nullptr;
                count = 0;
                // Writes four legs over the number that the "legs 6" message may have left, so the
                // second reading can differ from the first.
                CALL(object_setvalueof(x, 1, &four));
                CALL(object_getvalueof_ext(x, &count, &atoms, nullptr), describe(count, atoms));
                sysmem_freeptr(atoms);
                CALL(object_setvalueof_ext(x, 1, &four, nullptr));
                CALL(object_getvalueof(x, nullptr, &atoms), object_getvalueof(x, &count, nullptr),
                     object_setvalueof(x, 0, &four), object_setvalueof(x, 1, nullptr),
                     object_getvalueof_ext(x, nullptr, &atoms, nullptr),
                     object_getvalueof_ext(x, &count, nullptr, nullptr),
                     object_setvalueof_ext(x, 0, &four, nullptr),
                     object_setvalueof_ext(x, 1, nullptr, nullptr));
                // Without a selector the list has to bring its own. It begins with the symbol
                // "int" in the first call and with the number 7 in the second; the third has no
                // atoms by its count, and the fourth has a count but no list.
                atom list[] = {symbol_atom("int"), long_atom(7)};
                CALL(object_method_typed(x, nullptr, 2, list, nullptr));
                CALL(object_method_typed(x, nullptr, 1, list + 1, nullptr));
                CALL(object_method_typed(x, nullptr, 0, list, nullptr));
                CALL(object_method_typed(x, nullptr, 1, nullptr, nullptr));
                for (const char* each : {"int", "whatever", "getlegs"}) {
                    // One more than a short can hold, and below it -1. The list has just two
                    // atoms, so a callee that went by the count would read far past its end.
                    CALL(object_method_typed(x, gensym(each), 32768, list, &result));
                    CALL(object_method_typed(x, gensym(each), -1, list, &result));
                }
            }
            title("nothing");
            void* const none = nullptr;
            // Message and argument are ones an animal understands, so the answers that follow come
            // from the missing object alone.
            symbol* const s = gensym("int");
            CALL(object_method(none, s));
            CALL(object_method(a, nullptr));
            CALL(object_method_typed(none, s, 1, &four, &result));
            CALL(object_getmethod(none, s) == (method)method_false);
            CALL(object_method_direct_getmethod(none, s) == (method)nullfn);
            CALL(object_method_direct_getobject(none, s));
            CALL(object_getmethod_object(none, s) != nullptr);
            CALL(getfn(none, s) == (method)nullfn);
            CALL(egetfn(none, s) == (method)nullfn);
            CALL(zgetfn(none, s) == nullptr);
            CALL(attr_typedfun_set(a, nullptr, 1, &four));
            // The symbol outlives the test, and would go on pointing at the animal after it is
            // freed below.
            gensym("thecall")->thing = nullptr;
            // The two calls that free read said() themselves; if state went on emptying it, their
            // lines could come out blank.
            state = nullptr;
            // The text shows whether the parent's free function runs as well for a bird, and in
            // which order.
            CALL(object_free(b), said());
            CALL(object_free(a), said());
            object_free(other);
        },
        20);
}

TEST_F(ObjectCalls, Extensions) {
    animals();
    others();
    tell_calls(
        "tests/kernel/object/calls/extensions.txt",
        [&] {
            // Allocated without animal_new, so legs doesn't get its default of 4; the test sets it
            // further down, before it is needed.
            auto* const x = (animal*)object_alloc(animals());
            void* const other = object_alloc(others());
            std::string told;
            // Notes the name of every message that reaches it. The text is declared before the
            // listener, so it is still there when the listener goes.
            Listener listener(
                [&](symbol* message, void*, void*) { told += std::string(message->name) + " "; });
            listener.attach(x);
            names_of_pointers() = {{x, "x"}, {other, "other"}};
            // Joins what the listener heard and what the methods said, and empties both, so a line
            // shows what its own call brought about.
            happened = [&] { return std::exchange(told, {}) + said(); };
            symbol* const key = gensym("key");
            // Starts as x, which no lookup here is meant to find: if "x" is told, the call left
            // the place alone, and that differs from writing null into it. The 7 in number does
            // the same for integers.
            void* found = x;
            long number = 7;
            symbol* text = key;
            title("values");
            for (const char* each : {"key", "#P", "#B", "#S", "time", "attributes"}) {
                symbol* const name = gensym(each);
                if (name == common_sym(attributes))
                    continue;
                CALL(object_obex_lookup(x, name, &found), each, found);
                // The flag marks the object as only referred to. That matters because the same one
                // is stored under several names in turn and is freed once, at the end of the test.
                CALL(object_obex_storeflags(x, name, other, KFLAG_REF));
                CALL(object_obex_lookup(x, name, &found), found);
                CALL(object_obex_chuck(x, name));
                CALL(object_obex_lookup(x, name, &found), found);
                // Leaves nothing under the name, whatever the call to object_obex_chuck did, so
                // the rounds don't mix.
                object_obex_storeflags(x, name, nullptr, KFLAG_REF);
            }
            CALL(object_obex_storelong(x, key, 5));
            CALL(object_obex_lookuplong(x, key, &number), number);
            CALL(object_obex_storesym(x, key, key));
            CALL(object_obex_lookupsym(x, key, &text), text);
            CALL(object_obex_lookup(x, key, nullptr));
            CALL(object_obex_lookup(nullptr, key, &found), found);
            CALL(object_obex_store(nullptr, key, other));
            CALL(object_obex_chuck(nullptr, key));
            CALL(object_obex_set(nullptr, nullptr));
            CALL(object_obex_enforce(nullptr));
            CALL(object_obex_quickref(x));

            title("flags");
            for (const long on : {1, 0}) {
                // The mask lets three bits through, 0x10, 0x20 and 0x40, so other flags of the
                // object don't get into the story.
                CALL(object_obex_needsschedpurge_set(x, on), object_obex_flags_get(x) & 0x70);
                CALL(object_obex_needsqueuepurge_set(x, on), object_obex_flags_get(x) & 0x70);
                CALL(object_obex_needsconsolepurge_set(x, on), object_obex_flags_get(x) & 0x70,
                     object_obex_needsconsolepurge_get(x));
            }
            CALL(object_obex_flags_get(nullptr), object_obex_needsqueuepurge_set(nullptr, 1));

            title("attributes of its own");
            CALL(object_addattr(nullptr, nullptr));
            CALL(object_addattr(x, nullptr));
            // The pointer is kept because object_chuckattr takes an attribute off without freeing
            // it, which leaves that to the test. The one called "gone" is removed by
            // object_deleteattr and needs no such care.
            void* const kept = attribute_new("kept", common_sym(long), 0, nullptr, nullptr);
            CALL(object_addattr(x, kept));
            CALL(object_chuckattr(x, gensym("kept")), object_attr_get(x, gensym("kept")));
            object_free(kept);
            CALL(object_addattr(x, attribute_new("gone", common_sym(long), 0, nullptr, nullptr)));
            CALL(object_deleteattr(x, gensym("gone")), object_attr_get(x, gensym("gone")));
            // By now the attribute is gone, so this tells the answer for a name that isn't there.
            CALL(object_deleteattr(x, gensym("gone")));
            CALL(object_deleteattr(x, nullptr), object_deleteattr(nullptr, key),
                 object_chuckattr(x, nullptr), object_chuckattr(nullptr, key));
            CALL(object_deleteattr(other, key), object_chuckattr(other, key));

            title("methods of its own");
            atom five = long_atom(5);
            symbol* const own = gensym("ownspeak");
            // What is made sticky goes to methods added later, so this has to stand before
            // object_addmethod. The line after that looks for the mark on the new method.
            CALL(object_sticky(x, common_sym(sticky_method), gensym("mark"),
                               attribute_new("mark", common_sym(long), 0, nullptr, nullptr)));
            CALL(object_addmethod(x, (method)animal_int, "ownspeak", ATYPE_LONG, 0));
            CALL(object_attr_get(object_getmethod_object(x, own), gensym("mark")) != nullptr);
            CALL(object_method_typed(x, own, 1, &five, nullptr));
            CALL((long)object_method(x, own, 6));
            CALL(object_deletemethod(x, own));
            CALL(object_deletemethod(x, own));
            // Sent once more after the method is deleted, to compare with the same call above.
            CALL(object_method_typed(x, own, 1, &five, nullptr));
            CALL(object_addmethod(x, (method)animal_int, "ownspeak", ATYPE_LONG, 0));
            // The entry has to be fetched before object_chuckmethod: afterwards the name no longer
            // leads to it, and it still has to be freed.
            void* const holder = object_getmethod_object(x, own);
            CALL(object_chuckmethod(x, own));
            object_free(holder);
            CALL(object_addmethod(nullptr, (method)animal_int, "ownspeak", ATYPE_LONG, 0));
            CALL(object_deletemethod(nullptr, own), object_deletemethod(x, nullptr),
                 object_chuckmethod(other, own));
            CALL(object_sticky_clear(x, common_sym(sticky_method), gensym("mark")));
            // The same again, now that the mark has been cleared. The two calls after it name the
            // whole group in other ways, by the symbol "all" and by null.
            CALL(object_sticky_clear(x, common_sym(sticky_method), gensym("mark")));
            CALL(object_sticky_clear(x, common_sym(sticky_method), common_sym(all)));
            CALL(object_sticky_clear(x, common_sym(sticky_method), nullptr));
            CALL(object_sticky_clear(x, nullptr, nullptr),
                 object_sticky_clear(nullptr, key, nullptr));
            CALL(object_sticky(nullptr, key, key, x), object_sticky(x, nullptr, key, x),
                 object_sticky(x, key, nullptr, x), object_sticky(x, key, key, nullptr));
            CALL(object_sticky_clear(x, common_sym(methods), nullptr));

            title("method objects");
            void* const entry = method_object_new((method)animal_int, "int", ATYPE_LONG, 0);
            CALL(method_object_getname(entry), method_object_getmethod(entry) == (method)animal_int,
                 (long)method_object_getmesslist(entry)->types[0]);
            // Name and function are both replaced by others, so the next line can't pass with the
            // old values.
            method_object_setname(entry, key);
            method_object_setmethod(entry, (method)animal_back);
            CALL(method_object_getname(entry),
                 method_object_getmethod(entry) == (method)animal_back);
            // Without its message entry the object has nowhere to take a name from, and the call
            // below asks for one all the same.
            method_object_setmesslist(entry, nullptr);
            CALL(method_object_getname(entry));
            // The copy is made from the emptied entry and freed by itself, ahead of the one it
            // came from.
            void* const copy = object_clone(entry);
            CALL(method_object_getname(copy));
            object_free(copy);
            object_free(entry);
            void* const bare = method_object_new(nullptr, "int", ATYPE_LONG, 0);
            CALL(method_object_getname(bare));
            object_free(bare);

            title("references and locks");
            // Stands in for x: messages sent to it reach the animal, so "hidden" still adds 3 and
            // 4 to 7. Freeing the reference leaves x alone, which is used further on.
            void* const reference = object_reference_new(x);
            CALL(object_method(reference, gensym("hidden"), 3, 4) == (void*)7);
            CALL(object_getmethod(reference, gensym("hidden")) == (method)animal_hidden);
            CALL(object_method_direct_getobject(reference, gensym("hidden")));
            object_free(reference);
            CALL(object_attr_lock(x), object_attr_lock(x), object_attr_unlock(x),
                 object_attr_unlock(x));

            title("what goes out");
            // The outlet belongs to no box, and the receiver at the other end gives it somewhere
            // to send. The first dumpout is tried before x knows the outlet, the later ones after.
            outlet* const out = outlet_new(nullptr, nullptr);
            receiver* const ear = receiver_new("ear");
            outlet_add(out, ear);
            CALL(object_obex_dumpout(x, key, 1, &five));
            object_obex_store(x, common_sym(dumpout), (object*)out);
            CALL(object_obex_dumpout(x, key, 1, &five) != -7);
            // There is one atom behind these counts, so neither 32768 nor -1 matches what is
            // really there.
            CALL(object_obex_dumpout(x, key, 32768, &five));
            CALL(object_obex_dumpout(x, key, -1, &five));
            // Takes the outlet off x without freeing it, because the test frees it itself two
            // lines below.
            object_obex_chuck(x, common_sym(dumpout));
            object_free(ear);
            object_free(out);

            title("copies and references");
            // A number unlike the default of 4, so a copy that merely started afresh could be told
            // from a true one.
            x->legs = 6;
            auto* const clone = (animal*)object_clone(x);
            CALL(clone->legs, object_clonable(x), object_clonable(other), class_clonable(nullptr));
            CALL(object_free(clone));
            CALL(object_clone(nullptr), object_clone_generic(nullptr));
            CALL(object_zero(x), x->legs);
            CALL(object_zero_do(x), x->legs);
            CALL(object_isnogood(x), object_isnogood(nullptr));
            CALL(object_free(nullptr));
            CALL(freeobject(nullptr));
            // Takes a second hold on x. The first object_free then gives back just one of them,
            // which is why x can still be looked at in the same line, and the next one ends it.
            CALL(object_retain(x));
            CALL(object_free(x), object_isnogood(x));
            CALL(within_freeobject());
            CALL(object_free(x));
            state = nullptr;
            object_free(other);
        },
        0);
}

TEST_F(ObjectCalls, Classes) {
    animals();
    birds();
    tell_calls(
        "tests/kernel/object/calls/classes.txt",
        [&] {
            title("nothing");
            // The null carries the type of a class pointer, so the calls below are the same ones a
            // caller with a failed lookup would make.
            zubclass* const none = nullptr;
            symbol* const key = gensym("key");
            CALL(class_free(none), class_addmethod(none, nullptr, "x", 0),
                 class_replacemethod(none, nullptr, "x", 0), class_addattr(none, nullptr),
                 class_extra_store(none, key, nullptr), class_extra_lookup(none, key),
                 class_sticky(none, key, key, nullptr), class_sticky_clear(none, key, key),
                 class_addadornment(none, nullptr), class_adornment_get(none, key),
                 class_addtypedwrapper(none, nullptr, "x", 0), class_subclass(none, none),
                 class_obexoffset_get(none), class_is_box(none), class_is_ui(none),
                 class_is_multitouch(none));
            CALL(class_register(nullptr, none), class_doregister(nullptr, none),
                 class_alias(none, key), class_copy(key, key, key, key),
                 class_findbyname(common_sym(nobox), nullptr), class_getifloaded(nullptr, key),
                 class_getifloaded(nullptr, nullptr), class_namespace(none), class_setpath(none, 1),
                 (long)class_getpath(none), class_nameget(none), object_class(nullptr));
            CALL(object_classname(nullptr), object_classname_compare(nullptr, key),
                 object_classname_compare(animals(), nullptr), class_getmethod_object(none, key),
                 class_attr_get(none, key), class_mess(none, key) != nullptr,
                 class_method(none, key) == method_false);
            // Asks by a name that nobody registers, in contrast to the calls given no name at all.
            CALL(object_new_typed(common_sym(nobox), gensym("no such class"), 0, nullptr));
            CALL(object_alloc(nullptr));
            // Animals have no parent, so there is no constructor to call even though the class
            // itself exists.
            CALL(class_super_construct(animals()), class_super_construct(none));

            title("one that is made");
            // A class for this test alone and never registered, so it can be changed and freed
            // without harm to the shared ones.
            zubclass* const c =
                class_new("callclass", nullptr, nullptr, sizeof(animal), nullptr, 0);
            CALL(class_obexoffset_set(c, 48), class_obexoffset_get(c));
            // Put back once it has been read, so the 48 doesn't stay with the class for the calls
            // below.
            class_obexoffset_set(c, 0);
            CALL(class_set_ui(c), class_is_ui(c), class_is_multitouch(c), class_is_box(c));
            // Kept apart from class_set_ui, so the line before shows what that call alone does to
            // class_is_multitouch.
            CALL(class_set_multitouch(c), class_is_multitouch(c));
            CALL(class_setpath(c, 3), (long)class_getpath(c));
            // A symbol is stored here and not an object, so the flag marks it as plain data that
            // nobody must free as one.
            CALL(class_extra_storeflags(c, key, key, KFLAG_DATA),
                 (symbol*)class_extra_lookup(c, key));
            CALL(class_nameget(c), class_namespace(c));
            void* const mark = attribute_new("mark", common_sym(long), 0, nullptr, nullptr);
            CALL(class_sticky(c, common_sym(sticky_method), gensym("mark"), mark));
            // A second attribute of the same name is made for the other group, as the two groups
            // can't both own one.
            CALL(class_sticky(c, common_sym(sticky_attr), gensym("mark"),
                              attribute_new("mark", common_sym(long), 0, nullptr, nullptr)));
            // Added after the mark was made sticky, so the new entry is asked whether it carries
            // one.
            CALL(class_addmethod(c, (method)animal_int, "marked", ATYPE_LONG, 0),
                 object_attr_get(class_getmethod_object(c, gensym("marked")), gensym("mark")) !=
                     nullptr);
            CALL(class_addattr(c, attribute_new("marked", common_sym(long), 0, nullptr, nullptr)),
                 object_attr_get(class_attr_get(c, gensym("marked")), gensym("mark")) != nullptr);
            CALL(class_sticky_clear(c, common_sym(sticky_method), gensym("mark")),
                 class_sticky_clear(c, common_sym(sticky_method), gensym("mark")),
                 class_sticky_clear(c, common_sym(sticky_attr), common_sym(all)),
                 class_sticky_clear(c, common_sym(sticky_attr), nullptr),
                 class_sticky_clear(c, nullptr, nullptr));
            // The same question after the clearing: the answer tells whether the mark still sticks
            // to new methods.
            CALL(class_addmethod(c, (method)animal_int, "plain", ATYPE_LONG, 0),
                 object_attr_get(class_getmethod_object(c, gensym("plain")), gensym("mark")) !=
                     nullptr);
            // An adornment is found by the name of its class, here "othercalls", so the lookup by
            // key has nothing to find.
            CALL(class_addadornment(c, object_alloc(others())),
                 class_adornment_get(c, gensym("othercalls")) != nullptr,
                 class_adornment_get(c, key), class_addadornment(c, nullptr));
            // Forty more names fill the table, so the lookups below have to find their way among
            // many entries: method0 and method39 are the two ends.
            for (int i = 0; i < 40; ++i)
                class_addmethod(c, (method)animal_int, ("method" + std::to_string(i)).c_str(),
                                ATYPE_LONG, 0);
            // The declared type changes along with the function, so the first type told for
            // method7 shows which of the two versions is in the table.
            class_replacemethod(c, (method)animal_back, "method7", ATYPE_GIMMEBACK, 0);
            for (const char* each :
                 {"classname", "marked", "method0", "method7", "method39", "free", "absent"}) {
                messlist* const entry = class_mess(c, gensym(each));
                // A name without an entry gives null, told as no selector and a type of -1. The
                // functions themselves are only compared, never told.
                CALL(entry ? entry->selector : nullptr, each, entry ? (long)entry->types[0] : -1,
                     class_method(c, gensym(each)) == method_false,
                     class_fastmess(c, gensym(each)) != nullptr);
            }
            CALL(c->entry_count);
            // The entries looked up above belong to the class, so it may go only after the last of
            // them has been read.
            CALL(class_free(c));

            title("names");
            for (const char* each : {"animal", "ANIMAL", "bird", "animal.zbo", "no such class"})
                CALL(class_nameget(class_getifloaded(common_sym(nobox), gensym(each))), each,
                     class_nameget(class_getifloaded_casefree(common_sym(nobox), gensym(each))),
                     class_nameget(class_getifloaded(common_sym(box), gensym(each))),
                     class_nameget(class_getifloaded(nullptr, gensym(each))),
                     classname_isexternal(gensym(each)));
            CALL(class_namespace(animals()), (long)class_getpath(animals()));
            CALL(class_doregister(common_sym(nobox), animals()));
            // Set to a number no lookup chose, so the story shows whether a call without a
            // namespace writes to it.
            long count = 7;
            symbol** names = nullptr;
            CALL(class_namespace_getclassnames(nullptr, &count, &names), count, names);
            CALL(class_namespace_getclassnames(common_sym(nobox), nullptr, &names),
                 class_namespace_getclassnames(common_sym(nobox), &count, nullptr));
            for (zubclass* const each : {animals(), birds()}) {
                title(each->name->name);
                CALL(each->entry_count, each->flags & ~CLASS_FLAG_OBJECTMETHODS, each->size,
                     class_nameget(each->superclass));
                // For the bird, "int" and "hidden" come from the parent, while "speak" is its own
                // in place of an inherited one. The attributes on the entries tell these cases
                // apart.
                for (const char* selector : {"int", "speak", "hidden"}) {
                    void* const entry = class_getmethod_object(each, gensym(selector));
                    CALL(object_attr_getsym(entry, gensym("derived")), selector,
                         object_attr_getlong(entry, gensym("overridden")));
                }
                // Both were added to the animal alone, so the bird has them by descent or not at
                // all.
                CALL(class_attr_get(each, gensym("legs")) != nullptr,
                     class_typedwrapper_get(each, gensym("wrapped")));
            }
        },
        0);
}

TEST_F(ObjectCalls, ClassicClasses) {
    tell_calls("tests/kernel/object/calls/classic.txt", [&] {
        // No c_setup has been called yet, so these functions have no record to work on.
        title("outside an installation");
        CALL(c_install(nullptr));
        CALL(c_new(gensym("x"), nullptr, 8, 0, 0));
        CALL(alias("x"));
        CALL(check_alias("a", "b"));
        CALL(install_add(nullptr));
        CALL((long)install_loadingpath());
        CALL(class_setname("a", "b"));
        CALL(class_noinlet(nullptr));
        CALL(setup(nullptr, nullptr, nullptr, 8, nullptr, 0));
        CALL(setup(nullptr, nullptr, nullptr, 8, (method)nullfn, 0));
        CALL(box_class_register(nullptr));
        CALL(qnew_getclass());

        title("one that is given up");
        // The record keeps the address of this entry, so it has to live until the record is freed
        // at the end of the test. It starts with no function and no types, and the types told
        // below were written by setup.
        messlist entry = {gensym("calls"), nullptr, {}};
        // Opens the installation that the calls below add to; from here on s_util_zub_install
        // leads to its record.
        c_setup(&entry, gensym("callsclassic"), 0, gensym("callsclassic"));
        CALL(setup(nullptr, (method)animal_new, (method)animal_free, sizeof(animal), nullptr,
                   ATYPE_DEFLONG, ATYPE_DEFSYM, 0));
        CALL((long)entry.types[0], (long)entry.types[1], (long)entry.types[2]);
        addbang((method)animal_int);
        addint((method)animal_int);
        addfloat((method)animal_int);
        // Inlets 1 and 9 go in plainly. The 10 that follows, and the 0 for reals, are told, so the
        // story keeps the answer at both ends of the range.
        addinx((method)animal_int, 1);
        addinx((method)animal_int, 9);
        CALL(addinx((method)animal_int, 10));
        addftx((method)animal_int, 2);
        CALL(addftx((method)animal_int, 0));
        addmess((method)animal_mixed, "mixed", ATYPE_SYM, ATYPE_LONG, ATYPE_FLOAT, 0);
        // A dozen more entries make the list longer than the few above, and the loop further down
        // reads it back in full.
        for (int i = 0; i < 12; ++i)
            addmess((method)animal_back, ("more" + std::to_string(i)).c_str(), ATYPE_GIMME, 0);
        alias("othername");
        // The class's own name, the same name with a file ending, and a different file: the loop
        // over the aliases shows which of these count as another name.
        check_alias("callsclassic", "callsclassic");
        check_alias("callsclassic.zbo", "callsclassic");
        check_alias("afile.zbo", "callsclassic");
        CALL(class_setname("newname", "newfile"), s_util_zub_install->type.name,
             s_util_zub_install->type.filename);
        for (installalias* each = s_util_zub_install->aliases; each; each = each->next)
            CALL(each->name);
        for (long i = 0; i < s_util_zub_install->count; ++i) {
            const messlist& each = s_util_zub_install->entries[i];
            CALL(each.selector, (long)each.types[0], (long)each.types[1], (long)each.types[2],
                 (long)each.types[3]);
        }
        CALL(s_util_zub_install->type.size, s_util_zub_install->type.flags,
             (long)s_util_zub_install->type.tiny, (long)s_util_zub_install->type.noinlet);
        // This installation is never finished, so the test has to undo it by hand. The constructor
        // goes first, while the record still leads to it, and next is read before the record is
        // freed. If the record stayed, later tests would find an installation open.
        installrecord* const record = s_util_zub_install;
        sysmem_freeptr(record->type.constructor);
        s_util_zub_install = record->next;
        install_free(record);
    });
}

TEST_F(ObjectCalls, AtomsAndMemory) {
    tell_calls(
        "tests/kernel/object/calls/memory.txt",
        [&] {
            title("atoms");
            // Begins with digits, so reading it as a number and as text can give different things.
            // The one after it is made from no text at all.
            _string* const string = string_new("12 text");
            _string* const silent = string_new(nullptr);
            _atomarray* const array = atomarray_new(0, nullptr);
            _dictionary* const d = dictionary_new();
            dictionary_appendlong(d, gensym("a"), 1);
            // The values sit where readings part ways: 300 is more than a byte, 1e30 more than an
            // integer holds, and NaN is no number. A symbol atom with a null pointer, an object
            // atom without an object and an empty atom are three different kinds of nothing.
            const atom kinds[] = {long_atom(7),
                                  long_atom(300),
                                  long_atom(-7),
                                  float_atom(0.5),
                                  float_atom(2),
                                  float_atom(-1),
                                  float_atom(NAN),
                                  float_atom(1e30),
                                  symbol_atom("12.5x"),
                                  symbol_atom("word"),
                                  symbol_atom(""),
                                  typed_atom(ATYPE_SYM, 0),
                                  object_atom(string),
                                  object_atom(silent),
                                  object_atom(array),
                                  object_atom(d),
                                  object_atom(nullptr),
                                  typed_atom(ATYPE_DOLLAR, 2),
                                  atom{}};
            for (const atom& each : kinds) {
                // To describe a symbol atom, its name has to be read, and here there may be no
                // symbol to read it from.
                const bool unnamed = each.type == ATYPE_SYM && !each.value.as_sym;
                title(unnamed ? "no symbol" : describe(1, &each));
                CALL(atom_getlong(&each));
                CALL(atom_getfloat(&each));
                CALL(atom_getsym(&each));
                CALL(atom_getobj(&each));
                CALL(atom_getcharfix(&each), atom_gettype(&each), atomisstring(&each),
                     atomisatomarray(&each), atomisdictionary(&each),
                     atom_getobjclass(&each, gensym("string")));
            }
            CALL(atom_setlong(nullptr, 1), atom_setfloat(nullptr, 1), atom_setsym(nullptr, nullptr),
                 atom_setobj(nullptr, nullptr));
            CALL(atom_getlong(nullptr), atom_getfloat(nullptr), atom_getsym(nullptr),
                 atom_getobj(nullptr), atom_getcharfix(nullptr), atom_gettype(nullptr),
                 atomisstring(nullptr));
            const atom three[] = {long_atom(1), float_atom(2.5), symbol_atom("x")};
            // With three atoms, 0 to 2 are good, and -1 and 3 lie just outside.
            for (const long index : {-1, 0, 1, 2, 3}) {
                // Set anew for each index, so a 7, or the word "default" for the symbol, means
                // that the call left its place alone.
                int64_t whole = 7;
                float single = 7;
                double real = 7;
                symbol* text = gensym("default");
                CALL(atom_arg_getlong(&whole, index, 3, three), index, whole);
                CALL(atom_arg_getfloat(&single, index, 3, three), single);
                CALL(atom_arg_getdouble(&real, index, 3, three), real);
                CALL(atom_arg_getsym(&text, index, 3, three), text);
            }
            int64_t whole = 7;
            CALL(atom_arg_getlong(nullptr, 0, 3, three), atom_arg_getlong(&whole, 0, 3, nullptr),
                 atom_arg_getfloat(nullptr, 0, 3, three), atom_arg_getdouble(nullptr, 0, 3, three),
                 atom_arg_getsym(nullptr, 0, 3, three));
            atom text = object_atom(string);
            CALL(string_toatom(&text), text);
            // The atom now holds what the first call made of the string, so this is a call with
            // nothing left to turn.
            CALL(string_toatom(&text), text);
            text = object_atom(silent);
            CALL(string_toatom(&text), text);
            CALL(string_toatom(nullptr));
            atom room[4] = {};
            // The buffer has room for four: 3 and 4 fit, 5 is the first that doesn't, and -1 and 0
            // ask for nothing sensible or nothing at all.
            for (const long count : {-1, 0, 3, 4, 5}) {
                atom* const used = atom_dynamic_start(room, 4, count);
                // Told as a comparison with the buffer, since the address itself would change from
                // run to run.
                CALL(used == room, count);
                atom_dynamic_end(room, used);
            }
            // So many atoms can't be counted in bytes with 64 bits.
            CALL(atom_dynamic_start(room, 4, INT64_MAX));
            CALL(atom_dynamic_end(room, nullptr));
            // Two atoms are copied, so room[1] becomes 2.5, and room[2] shows whether the copy
            // stopped there.
            CALL(atom_copy(2, three, room), room[1], room[2]);
            CALL(atom_copy(-1, three, room), room[0]);
            CALL(postdictionary(d));
            CALL(my_object_getmethod(d, gensym("getlong")) != nullptr,
                 my_object_getmethod(d, gensym("absent")) == nullptr,
                 my_object_getmethod(nullptr, gensym("getlong")) == nullptr);
            object_free(array);
            object_free(d);

            title("blocks");
            // Neighbours such as 16 and 17 show where block sizes change. The three beside 1 << 20
            // step one byte at a time over 1048544, which is 32 below it.
            for (const long size : {0, 1, 16, 17, 100, 5000, (1 << 20) - 33, (1 << 20) - 32,
                                    (1 << 20) - 31, 1 << 20}) {
                auto* const clear = (char*)sysmem_newptrclear(size);
                CALL((long)sysmem_ptrsize(clear), size,
                     clear && std::all_of(clear, clear + size, [](char c) { return !c; }));
                // Filled so that the bytes kept by the next two calls can be counted. From 100
                // bytes the larger block has 110, with 100 times 'x' and a last byte of 0.
                if (clear)
                    memset(clear, 'x', size);
                auto* const larger = (char*)sysmem_resizeptrclear(clear, size + 10);
                CALL((long)sysmem_ptrsize(larger), std::count(larger, larger + size + 10, 'x'),
                     (long)larger[size + 9]);
                // Keeps at most five bytes, so the count of 'x' is 1 from a block of one and 5
                // from a block of 100. Each resize takes over the block before it, so only the
                // last pointer is freed.
                auto* const smaller = (char*)sysmem_resizeptr(larger, 5);
                CALL((long)sysmem_ptrsize(smaller), std::count(smaller, smaller + 5, 'x'));
                sysmem_freeptr(smaller);
            }
            CALL(sysmem_freeptr(nullptr));
            // The counter runs on through the whole process, so only the difference from here says
            // anything about these calls.
            const long failures = sysmem_failures();
            CALL(sysmem_newptr(UINT64_MAX), sysmem_failures() - failures);
            CALL(sysmem_newptr((uint64_t)PTRDIFF_MAX), sysmem_failures() - failures);
            CALL(sysmem_newhandle(UINT64_MAX), sysmem_failures() - failures);
            CALL(getbytes(0), getbytes(-1));
            void* const bytes = getbytes(9);
            CALL((long)sysmem_ptrsize(bytes));
            // The size is given again and has to be the one asked for in getbytes.
            freebytes(bytes, 9);
            char overlapping[] = "abcdef";
            // Source and target share three of their four bytes. From the first pointer to the
            // second, a copy that minds this gives "aabcdf", while one going byte by byte from the
            // front would give "aaaaaf".
            CALL(sysmem_copyptr(overlapping, overlapping + 1, 4), overlapping);
            CALL(sysmem_copyptr(nullptr, nullptr, 0));

            title("handles");
            sysmem_handle const h = sysmem_newhandleclear(3);
            // Tells the bytes in the handle, with their number taken from the handle and not from
            // a closing zero. It goes through h each time, because the block behind it may move
            // when it grows.
            state = [h] { return shown(std::string(*h, sysmem_handlesize(h))); };
            CALL((long)sysmem_handlesize(h), (*h)[2] == 0);
            memcpy(*h, "abc", 3);
            // The content is "abc", and becomes "abcde" here and "xyzabcde" after the next call.
            CALL(sysmem_ptrandhand("de", h, 2));
            CALL(sysmem_ptrbeforehand("xyz", h, 3));
            // The bytes to add lie in the handle itself, and growing may move them, so the source
            // has to be found again afterwards. This appends "yzab", giving "xyzabcdeyzab"; the
            // next call puts "zab" in front, giving "zabxyzabcdeyzab".
            CALL(sysmem_ptrandhand(*h + 1, h, 4));
            CALL(sysmem_ptrbeforehand(*h + 2, h, 3));
            CALL(sysmem_ptrandhand(nullptr, h, 2), sysmem_ptrandhand("a", nullptr, 1),
                 sysmem_ptrandhand("a", h, 0));
            CALL(sysmem_ptrbeforehand(nullptr, h, 2), sysmem_ptrbeforehand("a", nullptr, 1),
                 sysmem_ptrbeforehand("a", h, 0));
            // Added to the present size, this number would wrap round to one byte less.
            CALL(sysmem_ptrandhand("a", h, UINT64_MAX));
            CALL(sysmem_resizehandle(h, 4));
            // Text is appended twice in a row, so that the second shows what becomes of the zero
            // that closed the first. The sizes told count that zero if it is there.
            CALL(sysmem_appendtextptrtohand("!", h), (long)sysmem_handlesize(h));
            CALL(sysmem_appendtextptrtohand("?", h), (long)sysmem_handlesize(h));
            CALL(sysmem_appendtextptrtohand("", h), (long)sysmem_handlesize(h));
            CALL(sysmem_nullterminatehandle(h), (long)sysmem_handlesize(h));
            // Cuts off any closing zero, so the next call has one to add, unlike the same call
            // before.
            CALL(sysmem_resizehandle(h, 2));
            CALL(sysmem_nullterminatehandle(h), (long)sysmem_handlesize(h));
            CALL(sysmem_appendtextptrtohand(nullptr, h), sysmem_appendtextptrtohand("a", nullptr),
                 sysmem_nullterminatehandle(nullptr));
            CALL(sysmem_lockhandle(h, 1), sysmem_lockhandle(h, 1), sysmem_lockhandle(h, 0),
                 sysmem_lockhandle(h, 0));
            CALL(sysmem_lockhandle(nullptr, 1), (long)sysmem_handlesize(nullptr),
                 sysmem_resizehandle(nullptr, 5));
            CALL(growhandle(h, 100), growhandle(h, 3), growhandle(nullptr, 3));
            // The state reads the handle, so it has to go before the handle does.
            state = nullptr;
            sysmem_freehandle(h);
            CALL(sysmem_freehandle(nullptr));

            title("names");
            // A lone quote is both the first and the last character, and must not be counted as a
            // pair; others have a quote at one end only.
            for (const char* each : {"\"quoted\"", "\"", "\"\"", "a\"", "\"a", "", "plain"})
                CALL(symbol_stripquotes(gensym(each)), each);
            const atom arguments[] = {long_atom(0), symbol_atom("one"), float_atom(2.5)};
            // Most of these begin with a digit, as the number of an argument would; "x1" has its
            // digit at the end, and "/" is the character just before "0" in ASCII.
            for (const char* each : {"1-x", "2", "3x", "0y", "x1", "/"})
                CALL(getdollsym(gensym(each), 3, arguments), each);
            // The symbols are sorted in place, so the array itself is told after the call. The
            // empty name is among them as the shortest there can be.
            symbol* names[] = {gensym("c"), gensym("a"), gensym("b"), gensym("")};
            CALL(symbolarray_sort(4, names), names[0], names[1], names[2], names[3]);
            CALL(symbolarray_sort(0, names));
            CALL(symbol_compare(gensym("a"), gensym("b")), symbol_compare(gensym("b"), gensym("a")),
                 symbol_compare(gensym("a"), gensym("a")));
            for (const long number : {7, 123, 1005, -1})
                for (const short on : {1, 0}) {
                    CALL(utils_setcontext(nullptr, number), utils_getcontextnumber());
                    CALL(utils_usecontext(on), utils_contextinuse());
                    // The symbols are made inside the loop, after the context is set, since the
                    // same text may then give another symbol. Two and four hyphens, and three with
                    // nothing behind them, stand beside the plain "---a".
                    for (const char* each : {"---a", "----a", "--a", "---"})
                        CALL(gensym(each), number);
                }
            // The number is global, so it is cleared for the tests that follow. The loop has ended
            // with the context switched off.
            utils_setcontext(nullptr, 0);
            // The third name has 16 letters and the fourth 17. The hashes themselves are told, so
            // any change in how they are reckoned shows up in the story.
            for (const char* each : {"a", "ab", "abcdefghijklmnop", "abcdefghijklmnopq", "obj:a:b",
                                     "obj:nobox:a long name"})
                CALL((long)rawhash(each), each);
            // Starts at a value that tells whether the lookup wrote to it. This name must not be
            // given to gensym anywhere, or it would be found.
            long chain = -1;
            CALL(lookupsym("a name that nobody ever made", &chain), chain);
            chain = -1;
            // This one exists, as it was made with the quoted names above.
            CALL(lookupsym("plain", &chain), chain);
            // The lengths come in neighbours around 4, 8, 16, 1024 and 32767, where a buffer or a
            // short might reach its end.
            for (const size_t length :
                 {0, 1, 2, 3, 4, 7, 8, 9, 15, 16, 17, 24, 1024, 1025, 32766, 32767, 32768, 40000}) {
                const std::string name(length, 'n');
                symbol* const made = gensym(name.c_str());
                // The length of the stored name beside the one asked for shows whether it was cut.
                // The same text has to lead to the same symbol, both when it is made again and
                // when it is only looked up.
                CALL((long)strlen(made->name), (long)length, gensym(name.c_str()) == made,
                     lookupsym(name.c_str(), &chain) == made);
            }
        },
        8);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
