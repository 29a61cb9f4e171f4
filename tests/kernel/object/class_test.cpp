/*
 * Checks how classes are built, changed, registered, looked up, derived and copied, both through
 * the answers of the class calls and through the raw message table that an instance points to. A
 * typical test makes a class with fresh_class, adds methods or attributes, registers it in a name
 * space and compares what lookups return. The functions first and second serve as methods that are
 * told apart by address. Class names come from a counter, so two classes collide just where a test
 * reuses a name. Tests that replace an entry of g_upcalls put the old one back, since that table
 * is shared by the whole process.
 */
#include "kernel/checks.h"
#include "kernel/object/class.h"
#include "kernel/object/obex.h"
#include "kernel/upcalls.h"
#include "tests/support/kernel.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <string>
#include <utility>

namespace {

// Tests compare the addresses of first and second. Their bodies differ, so a linker that merges
// identical functions cannot give both the same address, which would make a wrong lookup look
// right.
void* first(void*, ...) {
    return (void*)1;
}
void* second(void*, ...) {
    return (void*)2;
}

// The static counter gives classtest1, classtest2 and so on, so a class made here does not meet a
// name registered by an earlier test. The last 0 ends an empty list of constructor argument types.
zubclass* fresh_class(long size = sizeof(object)) {
    static int serial = 0;
    const std::string name = "classtest" + std::to_string(++serial);
    return class_new(name.c_str(), nullptr, nullptr, size, nullptr, 0);
}

using Classes = KernelTest;

TEST_F(Classes, PutTheirTableWhereObjectsReachIt) {
    zubclass* c = fresh_class();
    void* x = object_alloc(c);
    // The first word of an instance points one entry past the start of the table, at the first
    // method. The header therefore lies at negative offsets: the class three words back, the kind
    // one word back.
    const uint64_t* entry = *(uint64_t**)x;
    EXPECT_EQ((void*)entry, c->messages + 1);
    EXPECT_EQ((void*)entry[-3], c);
    EXPECT_EQ(entry[-1], CLASS_KIND_OBEX);
    // The count includes the header and the closing entry with a null selector, so it is already 3
    // before the test adds a method of its own.
    EXPECT_EQ(c->entry_count, 3);
    EXPECT_EQ(class_method(c, gensym("classname")), (method)object_classname);
    EXPECT_EQ(class_method(c, gensym("bang")), method_false);
    freeobject(x);
}

TEST_F(Classes, ReplaceAKnownMethodInPlaceAndAppendANewOne) {
    zubclass* c = fresh_class();
    class_addmethod(c, first, "one", 0);
    void* old_instance = object_alloc(c);
    EXPECT_EQ(c->entry_count, 4);
    // Adding a known selector again overwrites its entry: the count stays at 4 and the new
    // argument types replace the empty list.
    class_addmethod(c, second, "one", ATYPE_LONG, 0);
    EXPECT_EQ(c->entry_count, 4);
    EXPECT_EQ(class_fastmess(c, gensym("one"))->types[0], ATYPE_LONG);

    // Far more than the first table holds: it is replaced several times below the live object.
    for (int i = 0; i < 100; ++i)
        class_addmethod(c, first, ("m" + std::to_string(i)).c_str(), 0);
    // The 3 entries of a new class, "one" and the 100 added here make 104, so index 103 is the
    // closing entry.
    EXPECT_EQ(c->entry_count, 104);
    EXPECT_EQ(c->messages[103].selector, nullptr);
    // The instance was allocated while the first table was in use. Its class must still be found
    // from there, and through the class the methods added since, such as "m99".
    EXPECT_EQ(object_class(old_instance), c);
    EXPECT_EQ(class_method(object_class(old_instance), gensym("m99")), first);
    freeobject(old_instance);
}

TEST_F(Classes, AnswerTheSameBeforeAndAfterRegistering) {
    for (int methods : {3, 17, 18, 60}) { // searched in two ways
        SCOPED_TRACE(methods);
        zubclass* c = fresh_class();
        // Even numbers get second and odd ones first, so a search that ends at the method numbered
        // one higher or lower returns the wrong address.
        for (int i = 0; i < methods; ++i)
            class_addmethod(c, i % 2 ? first : second, ("m" + std::to_string(i)).c_str(), 0);
        ASSERT_EQ(class_register(nullptr, c), KERR_NONE);
        for (int i = 0; i < methods; ++i)
            EXPECT_EQ(class_method(c, gensym(("m" + std::to_string(i)).c_str())),
                      i % 2 ? first : second);
        EXPECT_EQ(class_method(c, gensym("classname")), (method)object_classname);
        EXPECT_EQ(class_method(c, gensym("free")), (method)object_free);
        EXPECT_EQ(class_method(c, gensym("absent")), method_false);
        // A registered class still takes new methods, and the insertion must leave the table in a
        // state that the lookup can search.
        class_addmethod(c, first, "late", 0);
        EXPECT_EQ(class_method(c, gensym("late")), first);
    }
}

TEST_F(Classes, RefuseChangesWhenClosedButForReplacement) {
    zubclass* c = fresh_class();
    class_addmethod(c, first, "one", 0);
    c->flags |= CLASS_FLAG_CLOSED;
    // Closing also stops class_addmethod from overwriting a selector that exists, so "one" keeps
    // first. Only the explicit class_replacemethod below gets through.
    class_addmethod(c, second, "one", 0);
    EXPECT_EQ(class_method(c, gensym("one")), first);
    class_replacemethod(c, second, "one", 0);
    EXPECT_EQ(class_method(c, gensym("one")), second);
}

TEST_F(Classes, AreFoundByNameInTheirNameSpace) {
    zubclass* c = fresh_class();
    // A null name space means nobox, which is why the lookup in box below finds nothing.
    ASSERT_EQ(class_register(nullptr, c), KERR_NONE);
    EXPECT_EQ(class_findbyname(common_sym(nobox), c->name), c);
    EXPECT_EQ(class_getifloaded(common_sym(box), c->name), nullptr);
    EXPECT_EQ(class_namespace(c), common_sym(nobox));

    // Symbols differ by case, so "Classtest" plus the number is another symbol than the registered
    // name. Only the casefree lookup matches the two.
    std::string upper = c->name->name;
    upper[0] = 'C';
    EXPECT_EQ(class_getifloaded(nullptr, gensym(upper.c_str())), nullptr);
    EXPECT_EQ(class_getifloaded_casefree(nullptr, gensym(upper.c_str())), c);

    // In nobox the second class of a name is refused, and the name keeps leading to the first.
    zubclass* rival = class_new(c->name->name, nullptr, nullptr, 32, nullptr, 0);
    EXPECT_EQ(class_register(nullptr, rival), KERR_DUPLICATE);
    EXPECT_EQ(class_findbyname(nullptr, c->name), c);

    EXPECT_EQ(class_alias(c, gensym("classtest alias")), KERR_NONE);
    zubclass* alias = class_findbyname(nullptr, gensym("classtest alias"));
    ASSERT_NE(alias, nullptr);
    EXPECT_EQ(alias->messages, c->messages);
    // An instance of the alias points into the table it shares with the source, whose header names
    // the source class. That is how the name below comes out.
    void* x = object_alloc(alias);
    EXPECT_EQ(object_classname(x), c->name); // the source's name, on which boxes rely
    freeobject(x);
}

TEST_F(Classes, ThatAreBoxesAnswerSendboxAndKeepQuietAboutTakenNames) {
    zubclass* c = fresh_class();
    // With both getvalueof and setvalueof present, the class carries CLASS_FLAG_PARAMETER once it
    // is registered.
    class_addmethod(c, first, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, first, "setvalueof", ATYPE_CANT, 0);
    ASSERT_EQ(class_register(common_sym(box), c), KERR_NONE);
    EXPECT_TRUE(class_is_box(c));
    EXPECT_TRUE(c->flags & CLASS_FLAG_PARAMETER);
    EXPECT_EQ(class_method(c, gensym("sendbox")), (method)object_sendbox);

    // Unlike in nobox, a taken name is no error for a box: registering succeeds, nothing is posted
    // and the class is marked as a box, yet lookups still return the first one.
    zubclass* second_one = class_new(c->name->name, nullptr, nullptr, 32, nullptr, 0);
    EXPECT_EQ(class_register(common_sym(box), second_one), KERR_NONE);
    EXPECT_TRUE(class_is_box(second_one));
    EXPECT_EQ(class_findbyname(common_sym(box), c->name), c);
    EXPECT_EQ(posted(), "");

    EXPECT_EQ(class_findbyname(common_sym(box), gensym("patcher")), nullptr);
}

TEST_F(Classes, HandDownTheirMethodsAndAttributes) {
    zubclass* parent = fresh_class(sizeof(object) + 8);
    class_addmethod(parent, first, "one", ATYPE_LONG, 0);
    class_addmethod(parent, first, "two", 0);
    class_addattr(parent, attr_offset_new("level", common_sym(long), 0, nullptr, nullptr, 32));
    zubclass* child = fresh_class(sizeof(object) + 16);
    ASSERT_EQ(class_subclass(parent, child), KERR_NONE);
    // This must follow class_subclass: the child then already has the inherited "two", which is
    // overridden for the child alone and marked as such.
    class_addmethod(child, second, "two", 0);

    EXPECT_EQ(class_method(child, gensym("one")), first);
    EXPECT_EQ(class_method(child, gensym("two")), second);
    EXPECT_EQ(class_method(parent, gensym("two")), first);
    void* one = class_getmethod_object(child, gensym("one"));
    void* two = class_getmethod_object(child, gensym("two"));
    EXPECT_EQ(object_attr_getsym(one, gensym("derived")), parent->name);
    EXPECT_EQ(object_attr_getlong(two, gensym("overridden")), 1);
    ASSERT_NE(class_attr_get(child, gensym("level")), nullptr);
    // The child has an attribute object of its own, so a change to it does not reach the parent's.
    EXPECT_NE(class_attr_get(child, gensym("level")), class_attr_get(parent, gensym("level")));
}

TEST_F(Classes, StickAttributesToWhatIsAddedUntilCleared) {
    zubclass* c = fresh_class();
    symbol* category = common_sym(category);
    class_sticky(c, common_sym(sticky_method), category,
                 attribute_new("category", common_sym(symbol), 0, nullptr, nullptr));
    class_addmethod(c, first, "with", 0);
    // The first clearing removes what was sticky, so the second finds nothing left and reports
    // KERR_GENERIC.
    EXPECT_EQ(class_sticky_clear(c, common_sym(sticky_method), gensym("all")), KERR_NONE);
    class_addmethod(c, first, "without", 0);
    EXPECT_EQ(class_sticky_clear(c, common_sym(sticky_method), nullptr), KERR_GENERIC);
    auto has_category = [&](const char* name) {
        _hashtab* own = object_attributes(class_getmethod_object(c, gensym(name)));
        void* found = nullptr;
        // hashtab_lookup returns 0 when it finds the key, hence the negation. A method object
        // without attributes may have no table, so that is tested first.
        return own && !hashtab_lookup(own, category, &found);
    };
    EXPECT_TRUE(has_category("with"));
    EXPECT_FALSE(has_category("without"));
}

TEST_F(Classes, RememberTheirStyledAttributesWhenRegisteredAsBoxes) {
    auto before = g_upcalls.attribute_isstyleattr;
    // This answers yes for whatever attribute it is asked about, so what sets "plain" apart is
    // that it gets no "style" below. The entry has to stay replaced until class_register has run.
    g_upcalls.attribute_isstyleattr = [](void*) { return 1L; };
    zubclass* c = fresh_class(sizeof(object) + 8);
    const char* names[] = {"plain", "color", "sound", "accent"};
    for (const char* name : names)
        class_addattr(c, attr_offset_new(name, common_sym(long), 0, nullptr, nullptr, 32));
    for (auto [name, style] :
         {std::pair("color", "rgba"), {"sound", "audiofile"}, {"accent", "rgba"}})
        class_attr_addattr_parse(c, name, "style", common_sym(symbol), 0, style);
    class_register(common_sym(box), c);
    g_upcalls.attribute_isstyleattr = before;

    // The style "audiofile" makes "sound" the attribute remembered under the symbol file, while
    // "stylenames" holds the three names that were given a style.
    EXPECT_EQ(class_extra_lookup(c, common_sym(file)), gensym("sound"));
    auto* styled = (_hashtab*)class_extra_lookup(c, gensym("stylenames"));
    for (const char* name : names) {
        void* found = nullptr;
        hashtab_lookup(styled, gensym(name), &found);
        // Comparing pointers is enough here, because name is itself taken from names. Only the
        // first, "plain", is expected to be missing.
        EXPECT_EQ(found != nullptr, name != names[0]) << name;
    }
    // Read from many threads from now on.
    EXPECT_TRUE(c->attributes->readonly);
    EXPECT_TRUE(object_attributes(class_attr_get(c, gensym("color")))->readonly);
}

TEST_F(Classes, TellWhatIsWrongWithThem) {
    zubclass* const c = fresh_class();
    // Seven types are one too many for class_addmethod, while the six further down pass. Reading
    // posted() also empties it, so each later check sees only newer messages.
    class_addmethod(c, first, "toomany", 1, 1, 1, 1, 1, 1, 1, 0);
    EXPECT_EQ(posted(), "class_addmethod: too many args!");
    class_addmethod(c, first, "six", 1, 1, 1, 1, 1, 1, 0);
    EXPECT_EQ(class_register(nullptr, c), KERR_NONE);
    EXPECT_EQ(posted(), "");
    // Registering a class again under another name space succeeds with a warning and moves it
    // there.
    EXPECT_EQ(class_register(gensym("elsewhere"), c), KERR_NONE);
    const std::string name = c->name->name;
    EXPECT_EQ(posted(), "warning duplicate class registration for " + name +
                            " (was nobox, registering elsewhere)");
    EXPECT_EQ(class_namespace(c), gensym("elsewhere"));
    g_zub_debug = 1;
    zubclass* const watched = fresh_class();
    class_register(nullptr, watched);
    g_zub_debug = 0;
    EXPECT_EQ(posted(), "registering class " + std::string(watched->name->name) + " in nobox");

    // In this style the child process runs the test again from its start instead of going on from
    // a fork. The lambdas set g_checks themselves, so it is switched on only in the child that is
    // meant to die.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto wrong = [&] {
        g_checks = true;
        // ATYPE_GIMME has to stand alone: it is refused after another type here and before one in
        // the next case.
        class_addmethod(c, first, "mixed", ATYPE_LONG, ATYPE_GIMME, 0);
    };
    EXPECT_DEATH(wrong(), "not a list of types that ends with 0: those of \"mixed\"");
    const auto unended = [&] {
        g_checks = true;
        class_addmethod(c, first, "unended", ATYPE_GIMME, ATYPE_LONG, 0);
    };
    EXPECT_DEATH(unended(), "not a list of types that ends with 0: those of \"unended\"");
    const auto unknown = [&] {
        g_checks = true;
        class_new("unknown", first, nullptr, 32, nullptr, ATYPE_DEFSYM + 30, 0);
    };
    EXPECT_DEATH(unknown(), "not a list of types that ends with 0: those of \"unknown\"");
}

// Once there is time: the page takes long to read.
TEST_F(Classes, OfBoxesHaveTheirPageLookedUpLater) {
    // Static, because a lambda that becomes a plain function pointer cannot capture a local
    // variable.
    static std::string asked;
    sched_dequeue(); // what others have left
    asked.clear();
    const auto before = std::exchange(g_upcalls.object_refpage_get_class_info_fromclassname,
                                      [](symbol* name) -> void* {
                                          asked += name->name;
                                          return nullptr;
                                      });
    zubclass* const c = fresh_class();
    class_register(common_sym(box), c);
    EXPECT_EQ(asked, "");
    // Registering only queues the lookup, and this runs it. The replaced upcall must stay in place
    // until then, and the exact comparison below also shows that it was asked once.
    sched_dequeue();
    EXPECT_EQ(asked, c->name->name);
    g_upcalls.object_refpage_get_class_info_fromclassname = before;
}

TEST_F(Classes, ShareTheirMessagesWithCopiesUntilOneOfThemGrows) {
    zubclass* c = fresh_class();
    class_addmethod(c, first, "one", 0);
    class_register(nullptr, c);
    symbol* name = gensym("classtest copy");
    ASSERT_EQ(class_copy(nullptr, c->name, common_sym(box), name), KERR_NONE);
    zubclass* copy = class_getifloaded(common_sym(box), name);
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(class_method(copy, gensym("one")), first);
    EXPECT_EQ(class_method(copy, gensym("sendbox")), (method)object_sendbox);
    EXPECT_FALSE(class_is_box(c));
    void* x = object_alloc(copy);
    // The copy still uses the table of c, whose header names c, so its instances report c as their
    // class. The path, in contrast, belongs to each class separately.
    EXPECT_EQ(object_class(x), c);
    freeobject(x);
    class_setpath(copy, -7); // made by a plug-in
    EXPECT_EQ(class_getpath(copy), -7);
    EXPECT_EQ(class_getpath(c), 0);
    EXPECT_EQ(class_copy(nullptr, gensym("no such class"), nullptr, name), KERR_GENERIC);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
