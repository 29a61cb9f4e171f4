// A class that uses every kind of method and attribute, as an example of the interface. Its objects
// tell the console of every message that they get.

#include "kernel/object/class.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>

namespace {
// The header has to come first, because object_alloc writes it at the start of the memory and
// every message takes the pointer for an object. The fields after obex are reached by the offsets
// that add_attributes hands to the class, so they may move but their types must go on matching the
// attribute types.
struct tester {
    object header;
    _hashtab* obex;
    int8_t attrchar;
    int64_t attrint;
    float attrfloat;
    symbol* attrsym;
    int64_t attrintarray[4];
    // Goes with attratomarray: its offset is given to that attribute as the place of the count.
    // attrintarray is registered with 0 there and has no such field.
    int64_t atomcount;
    atom attratomarray[4];
};

// Begins with a whole tester, so that the methods and attribute offsets of the superclass fit an
// instance of the subclass too.
struct subtester {
    tester inherited;
    void* own[8];
};
} // namespace

// One line for the console and for the system log.
static void say(void* x, const char* format, ...) __attribute__((format(printf, 2, 3)));
// Text beyond 511 characters is cut off. The finished line goes out through "%s", so that a
// percent sign in it isn't taken for a format again.
static void say(void* x, const char* format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    object_post(x, "%s", text);
    cpost("%s\n", text);
}

// Expects the dictionary as first atom, which object_new_typed_flags provides for a class with
// CLASS_FLAG_NEWDICTIONARY. Without one no object is made. The dictionary stays the caller's: it
// isn't freed here.
static void* tester_new(symbol*, long count, atom* atoms) {
    _dictionary* d = object_dictionaryarg(count, atoms);
    if (!d)
        return nullptr;
    // Always asks for the class obex_tester. When subtester_new is at work, object_alloc puts the
    // subclass in its place and returns memory of that size.
    auto* x = (tester*)object_alloc(class_findbyname(common_sym(nobox), gensym("obex_tester")));
    if (x) {
        attr_dictionary_process(x, d);
        say(x, "obex tester: new");
    }
    return x;
}

// Only reports. The memory is released by freeobject afterwards, and the extension is still there
// while this runs. Instances of the subclass come here as well, as that has no free function of
// its own.
static void tester_free(tester* x) {
    say(x, "obex tester: free");
}

static void* tester_cant(tester* x, void* argument) {
    say(x, "obex tester: cant %p", argument);
    return argument;
}

static void tester_gimme(tester* x, symbol* selector, long count, atom*) {
    say(x, "obex tester: %s with %ld atoms", selector->name, count);
}

// The answer goes into result, the return value only tells of success. Without atoms it is -1 and
// result isn't touched.
static long tester_gimmeback(tester* x, symbol*, long count, atom* atoms, atom* result) {
    say(x, "obex tester: gimmeback with %ld atoms", count);
    if (count < 1)
        return -1;
    const int64_t value = atom_getlong(atoms);
    // Multiplied without sign, because overflow of signed numbers is undefined in C++ while this
    // wraps: -3 gives 9, and 2 to the power of 32 gives 0.
    return atom_setlong(result, (int64_t)((uint64_t)value * (uint64_t)value));
}

static void tester_bang(tester* x) {
    say(x, "obex tester: bang");
}
static void tester_int(tester* x, long value) {
    say(x, "obex tester: int %ld", value);
}
static void tester_float(tester* x, double value) {
    say(x, "obex tester: float %f", value);
}
static void tester_symbol(tester* x, symbol* s) {
    say(x, "obex tester: symbol %s", s->name);
}
static void tester_hidden(tester* x) {
    say(x, "obex tester: myhiddenmess");
}

// Keeps the calling thread busy to the end of the loop. Every eight rounds add 0 to 7, which is
// 28, so 100000000 rounds give 350000000, a number that a double holds exactly.
static void tester_task(tester* x) {
    const auto start = std::chrono::steady_clock::now();
    // Volatile, so that the compiler has to carry out each addition instead of working out the sum
    // beforehand.
    volatile double sum = 0;
    for (long i = 0; i < 100000000; ++i)
        sum = sum + (double)(i & 7);
    const std::chrono::duration<double, std::milli> passed =
        std::chrono::steady_clock::now() - start;
    say(x, "obex tester: task result %f in %f ms", (double)sum, passed.count());
}

// The line is posted first, since x may be gone once object_free returns. Nothing may use it after
// that.
static void tester_complete(tester* x) {
    say(x, "obex tester: complete");
    object_free(x);
}

// The sender may be null and is then shown with an empty name. The message has to be a symbol, as
// its name is read without a check.
static long tester_notify(tester* x, symbol* sender, symbol* message, void*, void*) {
    say(x, "obex tester: notify %s from %s", message->name, sender ? sender->name : "");
    return 0;
}

// atom_alloc sees to the room for one atom. If that fails, its error is returned and *atoms isn't
// looked at.
static long tester_getchar(tester* x, void*, long* count, atom** atoms) {
    say(x, "obex tester: attrchar is read");
    char made = 0;
    const long result = atom_alloc(count, atoms, &made);
    return result ? result : atom_setlong(*atoms, x->attrchar);
}

// An empty list leaves the value as it is and still counts as success. Only the low eight bits are
// kept, so 200 is stored as -56.
static long tester_setchar(tester* x, void*, long count, atom* atoms) {
    say(x, "obex tester: attrchar is set");
    if (count && atoms)
        x->attrchar = (int8_t)atom_getlong(atoms);
    return 0;
}

// Shows both ways to call on: the superclass's method for the same message, then a message to the
// object by its own class, which finds subtester_fakebang. An int 5 is thus reported as SUBCLASS
// int 5, obex tester: int 5 and SUBCLASS fakebang.
static void subtester_int(tester* x, long value) {
    say(x, "SUBCLASS int %ld", value);
    object_super_method(x, ps_int, value);
    object_this_method(x, gensym("fakebang"));
}

static void subtester_fakebang(tester* x) {
    say(x, "SUBCLASS fakebang");
}

// Allocates nothing itself. class_super_construct runs tester_new with the same arguments, and the
// object_alloc in there already makes an instance of this subclass.
static void* subtester_new(symbol* name, long count, atom* atoms) {
    zubclass* c = class_findbyname(common_sym(nobox), gensym("obex_tester_subclass"));
    return class_super_construct(c, name, count, atoms);
}

static atom sym(const char* text) {
    atom a = {};
    atom_setsym(&a, gensym(text));
    return a;
}

// From here on, everything added to the class belongs to this group.
static void begin_group(zubclass* c, const char* name) {
    // Attributes and methods have separate sticky settings, so the category is set for both. Each
    // gets an attribute object of its own.
    for (symbol* kind : {common_sym(sticky_attr), common_sym(sticky_method)}) {
        atom group = sym(name);
        class_sticky(c, kind, common_sym(category),
                     attribute_new_atoms("category", common_sym(symbol), 0, 1, &group));
    }
}

// The attribute has to be in the class before save and default can be attached, as these find it
// by name. The name must therefore be the one that the attribute was made with.
static void add_saved(zubclass* c, const char* name, void* attribute, symbol* type, long count,
                      atom* initial) {
    atom yes = {};
    atom_setlong(&yes, 1);
    class_addattr(c, attribute);
    class_attr_addattr_atoms(c, name, "save", common_sym(long), 0, 1, &yes);
    class_attr_addattr_atoms(c, name, "default", type, 0, count, initial);
}

static void add_attributes(zubclass* c) {
    atom zero = {};
    atom_setlong(&zero, 0);
    atom none = sym("");
    // The one attribute with a getter and setter of its own. The others pass null for both and are
    // read and written at their offset.
    add_saved(c, "attrchar",
              attr_offset_new("attrchar", common_sym(char), 0, (method)tester_getchar,
                              (method)tester_setchar, offsetof(tester, attrchar)),
              common_sym(char), 1, &zero);
    add_saved(c, "attrint",
              attr_offset_new("attrint", common_sym(long), 0, nullptr, nullptr,
                              offsetof(tester, attrint)),
              common_sym(long), 1, &zero);
    add_saved(c, "attrfloat",
              attr_offset_new("attrfloat", common_sym(float32), 0, nullptr, nullptr,
                              offsetof(tester, attrfloat)),
              common_sym(float32), 1, &zero);
    begin_group(c, "group2");
    add_saved(c, "attrsym",
              attr_offset_new("attrsym", common_sym(symbol), 0, nullptr, nullptr,
                              offsetof(tester, attrsym)),
              common_sym(symbol), 1, &none);
    add_saved(c, "attrintarray",
              attr_offset_array_new("attrintarray", common_sym(long), 4, 0, nullptr, nullptr, 0,
                                    offsetof(tester, attrintarray)),
              common_sym(long), 1, &zero);
    // A default of mixed types: the symbol wacky, the integer 2, the float 39 and the symbol
    // stuff. The two empty atoms are filled in right after.
    atom wacky[] = {sym("wacky"), {}, {}, sym("stuff")};
    atom_setlong(&wacky[1], 2);
    atom_setfloat(&wacky[2], 39);
    add_saved(c, "attratomarray",
              attr_offset_array_new("attratomarray", common_sym(atom), 4, 0, nullptr, nullptr,
                                    offsetof(tester, atomcount), offsetof(tester, attratomarray)),
              common_sym(atom), 4, wacky);
}

// The superclass has to be registered before an instance is made, because
// class_super_construct_imp looks it up by name.
static void add_subclass(zubclass* superclass) {
    zubclass* c = class_new("obex_tester_subclass", (method)subtester_new, nullptr,
                            sizeof(subtester), nullptr, ATYPE_GIMME, 0);
    class_subclass(superclass, c);
    class_addmethod(c, (method)subtester_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)subtester_fakebang, "fakebang", 0);
    class_register(common_sym(nobox), c);
}

void obex_tester_init() {
    zubclass* c = class_new("obex_tester", (method)tester_new, (method)tester_free, sizeof(tester),
                            nullptr, ATYPE_GIMME, 0);
    // From this offset object_alloc knows where to keep the extension. It must be above 0, which
    // the header in front of the field ensures.
    class_obexoffset_set(c, offsetof(tester, obex));
    c->flags |= CLASS_FLAG_NEWDICTIONARY | 0x2;

    begin_group(c, "group1");
    class_sticky(c, common_sym(sticky_method), gensym("anotherthing"),
                 attribute_new("anotherthing", common_sym(long), 0, nullptr, nullptr));
    class_addmethod(c, (method)tester_cant, "cant", ATYPE_CANT, 0);
    class_addmethod(c, (method)tester_gimme, "gimme", ATYPE_GIMME, 0);
    class_addmethod(c, (method)tester_gimmeback, "gimmeback", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)tester_bang, "bang", 0);
    class_addmethod(c, (method)tester_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)tester_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)tester_symbol, "symbol", ATYPE_SYM, 0);
    // Shares the function with gimme. The selector that comes along tells which message it was.
    class_addmethod(c, (method)tester_gimme, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)tester_hidden, "myhiddenmess", 0);
    // Found only once the method has been added. What is attached here describes the method
    // itself, not the objects of the class.
    void* hidden = class_getmethod_object(c, gensym("myhiddenmess"));
    atom yes = {};
    atom_setlong(&yes, 1);
    object_addattr_atoms(hidden, "undocumented", common_sym(long), 0, 1, &yes);
    object_addattr_atoms(hidden, "obsolete", common_sym(long), 0, 1, &yes);
    class_addmethod(c, (method)tester_task, "task", 0);
    class_addmethod(c, (method)tester_complete, "complete", 0);
    // ATYPE_CANT, since the arguments are plain pointers and not atoms.
    class_addmethod(c, (method)tester_notify, "notify", ATYPE_CANT, 0);
    add_attributes(c);
    // Registered when methods and attributes are complete, so that whoever finds the class by name
    // gets all of it.
    class_register(common_sym(nobox), c);
    add_subclass(c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
