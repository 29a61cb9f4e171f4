/*
 * Reads, sets, lists and dumps attributes by name and checks which attribute a name leads to. The
 * fixture registers one class for the whole suite and gives each test a fresh object x; tests that
 * need another class start from make_class and add to it before registering. The dumpout and
 * notify methods of these classes write into s_heard, which shows what was sent out and from whom.
 * The cases move from an object's own attributes to ones that belong to a boxed object or are
 * supplied by methods.
 */
#include "kernel/object/class.h"
#include "kernel/upcalls.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <vector>

namespace {

std::string s_heard;

// The header has to come first, since the kernel treats a sample as an object. obex is the place
// that make_class declares for the extension.
struct sample {
    object header;
    _hashtab* obex;
    // Every attribute made by add_long uses this one field, so level, secret and stubborn share
    // their storage.
    int64_t level;
};

// Gets what an attribute dumps, the name followed by its value, and notes only the first atom: a
// level of 5 becomes "level=5 ".
void* dumpout(sample*, symbol* name, long count, atom* atoms) {
    s_heard += std::string(name->name) + "=" +
               (count ? std::to_string(atoms[0].value.as_long) : std::string("nothing")) + " ";
    return nullptr;
}

void* hear(sample* x, symbol* sender, symbol* message, void*, void*) {
    s_heard += std::string(sender ? sender->name : "") + ":" + message->name + " ";
    return nullptr;
}

// An unusual result, so that a test can tell it was passed on from the setter and not made up on
// the way.
long refuse(void*, void*, long, atom*) {
    return -7;
}

void add_long(zubclass* c, const char* name, long flags = 0, method setter = nullptr) {
    class_addattr(c, attr_offset_new(name, common_sym(long), flags, nullptr, setter,
                                     offsetof(sample, level)));
}

// Returns the class unregistered, which leaves the caller free to add attributes and methods
// first.
zubclass* make_class(const char* name) {
    zubclass* c = class_new(name, nullptr, nullptr, sizeof(sample), nullptr, 0);
    class_obexoffset_set(c, offsetof(sample, obex));
    class_addmethod(c, (method)dumpout, "dumpout", ATYPE_GIMME, 0);
    class_addmethod(c, (method)hear, "notify", ATYPE_CANT, 0);
    return c;
}

struct AttributesByName : KernelTest {
    static void SetUpTestSuite() {
        // This runs before the SetUp of any test, so the kernel has to be started here for
        // class_new to work.
        start_kernel();
        shared = make_class("attrtest");
        add_long(shared, "level");
        add_long(shared, "secret", ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET);
        add_long(shared, "stubborn", 0, (method)refuse);
        class_register(nullptr, shared);
    }
    void SetUp() override {
        KernelTest::SetUp();
        s_heard.clear();
        x = (sample*)object_alloc(shared);
    }
    void TearDown() override {
        freeobject(x);
        KernelTest::TearDown();
    }

    // The array of names comes from the kernel and is freed here; sorting makes the result
    // comparable whatever order they arrive in.
    static std::vector<std::string> names(void* of) {
        long count = 0;
        symbol** array = nullptr;
        object_attr_getnames(of, &count, &array);
        std::vector<std::string> result;
        std::for_each_n(array, count, [&](symbol* name) { result.push_back(name->name); });
        sysmem_freeptr(array);
        std::sort(result.begin(), result.end());
        return result;
    }

    static inline zubclass* shared;
    sample* x;
    atom five = {ATYPE_LONG, {.as_long = 5}};
};

TEST_F(AttributesByName, OfTheObjectHideThoseOfItsClass) {
    symbol* level = gensym("level");
    object_addattr(x, attribute_new("level", common_sym(long), 0, nullptr, nullptr));
    object_addattr(x, attribute_new("own", common_sym(long), 0, nullptr, nullptr));
    // level belongs to both the object and its class but is listed once.
    EXPECT_EQ(names(x), (std::vector<std::string>{"level", "own", "secret", "stubborn"}));

    // A message with atoms reaches the object's attribute, a call with C arguments the class's.
    object_method_typed(x, level, 1, &five, nullptr);
    EXPECT_EQ(object_attr_getlong(x, level), 5);
    EXPECT_EQ(x->level, 0);
    atom six = {ATYPE_LONG, {.as_long = 6}};
    // The count and the pointer go as plain C arguments. This call sets the field to 6 and leaves
    // the object's own attribute at 5.
    object_method(x, level, 1, &six);
    EXPECT_EQ(object_attr_getlong(x, level), 5);
    EXPECT_EQ(x->level, 6);
}

TEST_F(AttributesByName, AreReadAndSetByMessagesWhereTheUserMay) {
    object_method_typed(x, gensym("level"), 1, &five, nullptr);
    object_method_typed(x, gensym("getlevel"), 0, nullptr, nullptr);
    EXPECT_EQ(s_heard, "level=5 ");
    posted();

    // More atoms than a message can count.
    std::vector<atom> many(40000, five);
    object_addattr(x, attribute_new("many", common_sym(long), 0, nullptr, nullptr));
    object_attr_setvalueof(x, gensym("many"), (long)many.size(), many.data());
    s_heard.clear();
    object_method_typed(x, gensym("getmany"), 0, nullptr, nullptr);
    EXPECT_EQ(posted(), "message too long: 40000 atoms");

    // secret bars the user from setting and from getting, so both messages must post a complaint
    // and nothing may reach dumpout.
    object_method_typed(x, gensym("secret"), 1, &five, nullptr);
    object_method_typed(x, gensym("getsecret"), 0, nullptr, nullptr);
    EXPECT_NE(posted(), "");
    EXPECT_EQ(s_heard, "");
    // A bare "get" names no attribute and "getnone" names one that doesn't exist; both are errors.
    EXPECT_EQ(object_attr_dumpout(x, gensym("get"), 0, nullptr), KERR_GENERIC);
    EXPECT_EQ(object_attr_dumpout(x, gensym("getnone"), 0, nullptr), KERR_GENERIC);
}

TEST_F(AttributesByName, CountAsTouchedEvenWhenTheSetterFails) {
    object_register(common_sym(nobox), gensym("attrtest x"), x);
    object_attach(common_sym(nobox), gensym("attrtest x"), x);
    symbol* name = gensym("stubborn");
    auto* attribute = (_attr*)object_attr_get(x, name);
    // Cleared first, so the flag can only be there afterwards if the failing set put it back. The
    // cast makes the mask 64 bits wide, which keeps the upper flags.
    attribute->flags &= ~(int64_t)ATTR_FLAG_TOUCHED;
    EXPECT_EQ(object_attr_setvalueof(x, name, 1, &five), -7);
    EXPECT_TRUE(attribute->flags & ATTR_FLAG_TOUCHED);
    EXPECT_EQ(s_heard, "attrtest x:attr_modified ");
    // Of the three names, "none" is unknown and gets skipped, so two notifications join the first
    // one.
    object_attr_touch_parse(x, "level none secret");
    EXPECT_EQ(s_heard,
              "attrtest x:attr_modified attrtest x:attr_modified attrtest x:attr_modified ");
    EXPECT_EQ(object_attr_setvalueof(x, gensym("none"), 1, &five), KERR_GENERIC);
}

TEST_F(AttributesByName, OfAnObjectBoxAreThoseOfTheObjectInIt) {
    // Static because the lambda below has to become a plain function pointer and so can't capture
    // x.
    static void* inside;
    zubclass* c = make_class("newobj");
    auto* box = (sample*)object_alloc(c);
    inside = x;
    // The table of upcalls is shared by the whole program, so the old entry is kept and put back
    // before the test ends.
    auto before = g_upcalls.jbox_get_object;
    g_upcalls.jbox_get_object = [](void*) { return inside; };
    object_register(common_sym(nobox), gensym("attrtest box"), box);
    object_attach(common_sym(nobox), gensym("attrtest box"), box);

    EXPECT_EQ(object_attr_setvalueof(box, gensym("level"), 1, &five), KERR_NONE);
    EXPECT_EQ(x->level, 5);
    // The value lands in x, but the notification carries the name of the box.
    EXPECT_EQ(s_heard, "attrtest box:attr_modified ");
    long count = 0;
    atom* atoms = nullptr;
    EXPECT_EQ(object_attr_getvalueof(box, gensym("level"), &count, &atoms), KERR_NONE);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(atoms[0].value.as_long, 5);
    // The get call allocated the atoms, since atoms was null, and the caller has to free them.
    sysmem_freeptr(atoms);
    g_upcalls.jbox_get_object = before;
    freeobject(box);
}

// A class that supplies its attributes itself, and keeps the values on another object.
sample* s_target;
void* s_supplied;

// Knows a single name; for others it returns null, which makes them look absent, as secret shows
// below.
void* supply(void*, symbol* name) {
    return name == gensym("level") ? s_supplied : nullptr;
}
void* target(void*, symbol*) {
    return s_target;
}

TEST_F(AttributesByName, MayBeSuppliedAndKeptElsewhere) {
    zubclass* c = make_class("attrtest dynamic");
    class_addmethod(c, (method)supply, "attr_get", ATYPE_CANT, 0);
    class_addmethod(c, (method)target, "attr_gettarget", ATYPE_CANT, 0);
    class_register(nullptr, c);
    s_target = x;
    // The attribute is borrowed from the shared class. It works on y because target redirects the
    // access to x, whose level it then sets.
    s_supplied = class_attr_get(shared, gensym("level"));
    void* y = object_alloc(c);
    object_attr_setvalueof(y, gensym("level"), 1, &five);
    EXPECT_EQ(x->level, 5);
    EXPECT_EQ(object_attr_getlong(y, gensym("level")), 5);
    EXPECT_EQ(object_attr_get(y, gensym("secret")), nullptr);
    freeobject(y);
}

TEST_F(AttributesByName, StayClosedWhereTheClassSaysSo) {
    zubclass* c = make_class("attrtest closed");
    add_long(c, "level");
    c->flags |= CLASS_FLAG_NOATTRIBUTES;
    class_register(nullptr, c);
    void* y = object_alloc(c);
    long count = -3;
    symbol** array = nullptr;
    // The call succeeds without touching its results: -3 is still there, so a caller must set
    // count beforehand.
    EXPECT_EQ(object_attr_getnames(y, &count, &array), KERR_NONE);
    EXPECT_EQ(count, -3);
    void* attribute;
    long is_get;
    EXPECT_EQ(object_attr_method(y, gensym("getlevel"), &attribute, &is_get), nullptr);
    freeobject(y);
}

TEST_F(AttributesByName, GetMessagesOfTheirOwnWhenWrapped) {
    zubclass* c = make_class("attrtest wrapped");
    // There is nothing to wrap yet, so the first call fails; the attributes must be added before.
    EXPECT_EQ(class_dumpout_wrap(c), KERR_GENERIC);
    add_long(c, "level");
    add_long(c, "secret", ATTR_FLAG_USER_NOGET);
    EXPECT_EQ(class_dumpout_wrap(c), KERR_NONE);
    EXPECT_EQ(class_method(c, gensym("getlevel")), (method)object_attr_dumpout);
    // The getter of an attribute the user may not read gets a method that merely refuses.
    EXPECT_EQ(class_method(c, gensym("getsecret")), method_false);
    class_register(nullptr, c);
    void* y = object_alloc(c);
    object_method_typed(y, gensym("getlevel"), 0, nullptr, nullptr);
    EXPECT_EQ(s_heard, "level=0 ");
    freeobject(y);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
