// Under which names classes and their messages are documented, and what entries of lists say of
// themselves: all answers at once.
#include "browser/reference/objectinfo.h"
#include "browser/reference/refpages.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/filekind.h"
#include "zub/jgraphics.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/refpage.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

namespace {

// Asks the reference many small questions and writes each answer as a line into one text, which is
// compared with a stored file at the end of a test. The first test covers classes, names,
// attributes and messages, the second the entries of lists, and the last two look at memory and at
// the release of the program's words. Much of what is asked about is global, such as what symbols
// point to, the table of names and the support path. The order of the steps therefore decides the
// answers, and the tests put back symbols and paths that they borrow.
class ReferenceNames : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
    }
    // Each kind has a picture of another size.
    void add_icons() const {
        // Grows by one with each kind, so the size tells whose picture was found: object is 3 by
        // 7, patcher 4 by 7 and audiofile 5 by 7.
        double width = 3;
        for (symbol* const kind : {"object"_sym, "patcher"_sym, "audiofile"_sym}) {
            filekind_add(kind, "none"_sym, "none"_sym);
            t_jsurface* const picture = jgraphics_image_surface_create(0, width++, 7);
            jgraphics_image_surface_writepng(picture,
                                             (std::string(kind->name) + "_icon.png").c_str(),
                                             id("support/interfaces/fileicons"));
            jgraphics_surface_destroy(picture);
        }
    }
    void say(const std::string& line) { all += line + "\n"; }
    void title(const std::string& words) { say("# " + words); }

    std::string all;
};

std::string number(long value) {
    return std::to_string(value);
}

// What the reference knows of a class is said by a name and, where it helps itself, its methods.
object* made(const char* name, std::initializer_list<messagerow> messages) {
    // The class is not registered, so it is reached through the object made here and not by a
    // search for its name.
    zubclass* const c = class_new(name, nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    for (const messagerow& each : messages)
        class_addmethod(c, each.function, each.name, ATYPE_CANT, 0);
    return (object*)object_alloc(c);
}

} // namespace

TEST_F(ReferenceNames, AreThoseStored) {
    title("is there a reference for boxes, operators of sound, operators of pictures, anything");
    // Puts four answers on one line: for box, for the two kinds of operators and for no symbol at
    // all.
    const auto available = [&](const std::string& when) {
        std::string line = when + ":";
        for (symbol* const each : {"box"_sym, "dsp.fexo"_sym, "vbl.fexo"_sym, (symbol*)nullptr})
            line += " " + number(object_refpage_isavailable(each));
        say(line);
    };
    available("nothing is written");
    {
        // Lives until the end of this block, so the lines after it are again answered without the
        // texts.
        const FileIndex index;
        available("with texts about classes");
    }
    _dictionary* const operators = parse("{}");
    object* const other = made("nooperators", {});
    // One symbol at a time points first to a dictionary and then to an object of another class,
    // which shows whether the kind of thing matters. It is cleared before the next turn, and so
    // nothing points to the dictionary when it is freed below.
    for (symbol* const each : {"dsp.fexo"_sym, "vbl.fexo"_sym, "box"_sym}) {
        each->thing = operators;
        available(std::string("with operators for ") + each->name);
        each->thing = other;
        available(std::string("with something else for ") + each->name);
        each->thing = nullptr;
    }
    object_free(operators);

    title("the class that is asked for texts");
    // Looks for the class first and initialises afterwards, so the first round sees the state
    // before the start. The second round ends with a repeated initialisation.
    for (const char* const when : {"before the start", "after it"}) {
        say(std::string(when) + ": " +
            (class_findbyname("nobox"_sym, "classinfo_provider"_sym) ? "there" : "none"));
        object_refpage_init();
    }

    title("names");
    // Must come before the table gets its own entry for jpatcher, a few lines down; the same name
    // is asked again after that.
    say(std::string("jpatcher, which no table has, is ") +
        object_refpage_objname2objname("jpatcher"_sym)->name);
    nametab_add("quick"_sym, "quick"_sym, "slow"_sym, nullptr);
    nametab_add("jpatcher"_sym, "jpatcher"_sym, ps_, nullptr);
    for (const char* const legacy : {"vbl.qt.movie", "vbl.qt.grab", "vbl.qt.record", "vbl.qt.play"})
        nametab_add(gensym(legacy), "vbl.grab"_sym, "vbl.grab"_sym, nullptr);
    nametab_add("rz.ramp~"_sym, "rz.wrapper~"_sym, "ramp~"_sym, nullptr);
    nametab_add("rz.other~"_sym, "other~"_sym, "another~"_sym, nullptr);
    nametab_add("rzramp"_sym, "rz.wrapper~"_sym, "ramp"_sym, nullptr);
    for (const char* const each :
         {"quick", "jpatcher", "patcher", "unheardof", "rz.ramp~", "rz.other~", "rz.unheardof",
          "rzramp", "vbl.qt.movie", "vbl.qt.grab", "vbl.qt.record", "vbl.qt.play", ""})
        say(std::string(each) + " is " + object_refpage_objname2objname(gensym(each))->name);

    title("page, help and help's tab of an object");
    // One object has no methods and so gets the answers made for it; the other has its own for its
    // page and its help.
    object* const silent = made("silent", {});
    // One method appends and the other overwrites. Together with the "before" already in the
    // buffers, this shows whether the caller empties a buffer before it asks the object.
    object* const speaking =
        made("speaking",
             {{"refpagename", (method) + [](object*, char* name) { strcat(name, "its page"); }},
              {"helpname", (method) + [](object*, char* name) { strcpy(name, "its help"); }}});
    for (object* const each : {silent, speaking}) {
        char page[64] = "before ", inspace[64] = "before ", help[64] = "before";
        object_getrefpagefilename(each, page);
        object_getrefpagefilename_ext(each, "box"_sym, inspace);
        object_gethelpfilename(each, help);
        say(std::string(object_classname(each)->name) + ": " + page + ", " + inspace + ", " + help +
            ", '" + object_gethelpfiletab(each)->name + "', " +
            (object_refpage_get_class_info(each) ? "known" : "unknown") + ", " +
            (object_refpage_get_fallback_dictionary_item(each, "digest"_sym) ? "" : "no") +
            " other text");
    }

    title("attributes of a class");
    zubclass* const plain =
        class_new("plain", nullptr, nullptr, sizeof(object) + 16, nullptr, ATYPE_CANT, 0);
    const auto attributes = [&](const char* what, zubclass* c) {
        // Starts at -1, a count no class can have, so the line shows whether the call has set it
        // even when there are no names.
        long count = -1;
        symbol** names = nullptr;
        const long code = class_attr_getnames(c, &count, &names);
        std::string line = std::string(what) + ": " + number(code) + ", " + number(count);
        if (names) {
            // Sorted by spelling, so that the stored text does not depend on the order in which
            // the class hands out its names. The array belongs to the caller, which frees it after
            // use.
            std::sort(names, names + count,
                      [](auto* a, auto* b) { return strcmp(a->name, b->name) < 0; });
            for (long i = 0; i < count; ++i)
                line += std::string(" ") + names[i]->name;
            sysmem_freeptr(names);
        }
        say(line);
    };
    attributes("no class", nullptr);
    attributes("without", plain);
    for (const char* const each : {"loud", "soft"})
        class_addattr(plain,
                      attr_offset_new(each, "long"_sym, 0, nullptr, nullptr, sizeof(object)));
    attributes("with two", plain);
    // Set after both attributes were added, so the difference from the line before comes from the
    // flag alone.
    plain->flags |= CLASS_FLAG_NOATTRIBUTES;
    attributes("that has none of its own kind", plain);

    title("messages that are left out, by flags: none, wrappers, snapshots, both");
    // Values are written as text and parsed by type. The quotes keep "its help" one symbol, which
    // is also the help name that the speaking object gives; without them the last record's second
    // value is just its.
    const struct {
        const char *name, *attribute, *type, *value;
    } records[] = {
        {"ping", nullptr, nullptr, nullptr},
        {"hidden", "undocumented", "long", "1"},
        {"shown", "undocumented", "long", "0"},
        {"old", "obsolete", "long", "1"},
        {"wrapped", "rzwrappermethod", "long", "1"},
        {"kept", "snapshot", "long", "1"},
        {"group", "groupreference", "long", "1"},
        {"others", "undocumentedfor", "symbol", "\"her help\" \"its help\""},
        {"other", "undocumentedfor", "symbol", "\"its help\""},
        {"strangers", "undocumentedfor", "symbol", "\"her help\" its"},
    };
    for (const auto& each : records) {
        // A record needs some function to hold, and gensym merely fills that place; the answers
        // wanted are about the record's attributes.
        void* const record = method_object_new((::method)gensym, each.name, 0);
        if (each.attribute)
            object_addattr_parse(record, each.attribute, gensym(each.type), 0, each.value);
        std::string line = std::string(each.name) + ":";
        // Twelve numbers per record: no object, the silent one and the speaking one, each with the
        // four combinations of flags. Commas part the three groups.
        for (object* const x : {(object*)nullptr, silent, speaking}) {
            for (const long flags : {0, (int)REFPAGE_WITH_WRAPPERS, (int)REFPAGE_WITH_SNAPSHOTS,
                                     REFPAGE_WITH_WRAPPERS | REFPAGE_WITH_SNAPSHOTS})
                line += " " + number(object_refpage_method_is_undocumented(x, record, flags));
            line += x == speaking ? "" : ",";
        }
        if (object_refpage_method_is_groupreference(nullptr, record))
            line += " stands for several";
        say(line);
        method_object_free(record);
    }
    // These were used up to here; other also served as the thing of the symbols above, which no
    // longer point to it.
    for (object* const each : {silent, speaking, other})
        object_free(each);
    expect_stored("tests/browser/reference/names.txt", all);
}

TEST_F(ReferenceNames, OfEntriesAreThoseStored) {
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(id("support"));
    // Has to be written before objdata_load reads it. The entry silent has no digest, so it shows
    // what is said when there is a category alone.
    write("support/interfaces/obj-qlookup.json", R"({
        "metro": {"category": ["Time"], "digest": "Bangs again"},
        "delay": {"category": ["Time"], "digest": "A bang that comes later"},
        "silent": {"category": ["Time"]}})");
    ASSERT_EQ(objdata_load(), 0);
    add_icons();
    {
        // Stays alive for all the entries below. Metro is described in two name spaces with
        // different digests, so the answer reveals which one was consulted.
        FileIndex index;
        index.describe("box", "metro", R"({"digest": "Sends bangs"})");
        index.describe("box", "silent", R"({"description": "Nothing is heard"})");
        index.describe("dsp.fexo", "metro", R"({"digest": "Counts samples"})");
        // Takes over the entry it is given and frees it at the end, so callers must not use it
        // afterwards.
        const auto tell = [&](const std::string& what, objectinfo* x) {
            symbol* name = nullptr;
            symbol* const returned = (symbol*)object_method(x, "getname"_sym, &name);
            // Filled with question marks, so the end that strlen finds is one that refpagename
            // wrote and not a zero left in the buffer.
            char page[FILE_NAME_SIZE + 8];
            std::fill(std::begin(page), std::end(page), '?');
            object_method(x, "refpagename"_sym, page);
            // The name comes back in three ways: through the pointer, as the result of getname and
            // from getmsgname. All three must be the same symbol. Printing stops at 40 letters to
            // keep the line for the long name short.
            std::string line =
                what + ": '" + std::string(name->name).substr(0, 40) + "'" +
                (returned == name && object_method(x, "getmsgname"_sym, nullptr) == (void*)name
                     ? ""
                     : " by another name") +
                ", page of " + number((long)strlen(page)) + " letters";
            const symbol* const role = object_attr_getsym(x, "dragrole"_sym);
            line += std::string(", ") + (role ? role->name : "no role");
            // Asks twice because the first answer may be kept in the entry; both are printed, so a
            // difference would show.
            for (int i = 0; i < 2; ++i) // the second time it is known
                line += std::string(", '") + objectinfo_getdigest(x) + "'";
            line += x->classinfo ? ", documented" : "";
            const juce::Image icon = objectinfo_geticon(x);
            say(line + ", icon " + number(icon.getWidth()) + " " + number(icon.getHeight()));
            object_free(x);
        };
        const struct {
            const char *name, *kind, *name_space;
        } entries[] = {
            {"metro", "object", nullptr},
            {"metro", "object", ""},
            {"metro", "object", "box"},
            {"metro", "object", "dsp.fexo"},
            {"delay", "object", nullptr},
            {"delay", "object", "dsp.fexo"},
            {"delay", "patcher", nullptr},
            {"silent", "object", nullptr},
            {"some.zubpat", "patcher", nullptr},
            {"some.zubpat", "pfft_patcher", nullptr},
            {"some.zubpat", "poly_patcher", nullptr},
            {"some.wav", "audiofile", nullptr},
            {"unheardof", "unheardof", nullptr},
            {"unheardof", nullptr, nullptr},
        };
        for (const auto& each : entries) {
            objectinfo* const x =
                objectinfo_new(gensym(each.name), each.kind ? gensym(each.kind) : nullptr);
            // Set by hand after the entry is made. No name space and an empty one are separate
            // cases in the table.
            x->name_space = each.name_space ? gensym(each.name_space) : nullptr;
            tell(std::string(each.kind ? each.kind : "none") + " in " +
                     (each.name_space ? each.name_space : "none"),
                 x);
        }
        objectinfo* const own = objectinfo_new("metro"_sym, "object"_sym);
        // Given before anything asks for the digest, to see whether it goes before the text about
        // metro.
        own->digest = "Its own"_sym;
        tell("with a line of its own", own);
        // Twice FILE_NAME_SIZE letters cannot fit into the page buffer, which has eight bytes more
        // than one FILE_NAME_SIZE, so the printed length shows where the name is cut.
        tell("with a long name",
             objectinfo_new(gensym(std::string(2 * FILE_NAME_SIZE, 'a').c_str()), "object"_sym));
        for (const char* const name : {"obc_objectinfo", "objectinfo_"})
            tell(name, (objectinfo*)object_new("nobox"_sym, gensym(name)));
    }
    // Three rows are enough to show whether colours alternate: row 2 can be compared with row 0,
    // both plain and selected.
    for (const bool selected : {false, true})
        for (int row = 0; row < 3; ++row)
            say("row " + number(row) + (selected ? " selected " : " ") +
                objectinfo_rowcolour(row, selected).toString().toStdString());
    path_setsupportpath(before);
    expect_stored("tests/browser/reference/entries.txt", all);
}

// Lists that are typed anew all the time leave nothing behind.
TEST_F(ReferenceNames, AreGivenBack) {
    const FileIndex index;
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(id("support"));
    add_icons();
    // Checks in each round that the icon is valid; if no picture were loaded, there would be
    // nothing whose release could be measured.
    EXPECT_FALSE(keeps_something([] {
        objectinfo* const x = objectinfo_new("metro"_sym, "object"_sym);
        EXPECT_TRUE(objectinfo_geticon(x).isValid());
        object_free(x);
    }));
    path_setsupportpath(before);
}

TEST_F(ReferenceNames, EndWithTheWordsThatTheProgramKnows) {
    // Stands in for the program, and its one added method reports that it was called by sending a
    // message which heard() can read.
    receiver* const program = receiver_new("program");
    object_addmethod(
        program, (method) + [](object* x) { typedmess(x, "killed"_sym, 0, nullptr); }, "killjargon",
        ATYPE_CANT, 0);
    // The symbol's real thing is kept here and put back before the receiver is freed, so that
    // later tests find the program and not a dead object.
    void* const before = std::exchange("zub"_sym->thing, (void*)program);
    object_refpage_free();
    EXPECT_EQ(::heard(), "program: killed");
    "zub"_sym->thing = nullptr;
    // Called once more while the symbol points to nothing, as it does when the program is already
    // gone.
    object_refpage_free();
    "zub"_sym->thing = before;
    object_free(program);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
