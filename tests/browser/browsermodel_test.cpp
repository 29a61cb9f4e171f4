/*
 * Drives the browser's model as a list would: a test puts rows in a FileIndex, asks a category and
 * compares the outcome as one line of text. That text, s_heard, is shared by the functions of a
 * small category owner, which write what they are called with, and by hear(), which writes the
 * results that the model sends. A query is answered late, so time has to pass before s_heard is
 * read, while basequery reports at once. The last tests talk to querykind and objectsearch
 * directly, through structs laid over their objects.
 */
#include "browser/browsermodel.h"
#include "browser/search/filedatabase.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "tests/browser/support/fileindex.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

namespace {

std::string s_heard; // what the owner of the category was told

// The category "test_rows" asks the database, "test_own" has rows of its own.
struct owner {
    // Has to come first, as the object is allocated as an owner and handed on as a pointer to this
    // member.
    object ob;
    symbol* category;
};

// The model counts query up from 0 until it gets null: query 0 has two fields, query 1 has one,
// and 2 ends it.
void basequery(owner*, long query, const char** sql) {
    static const char* const all[] = {"SELECT _filename, _kind FROM _things", "SELECT 1"};
    *sql = query < 2 ? all[query] : nullptr;
}

// The numbers are written without spaces: "012skip " is query 0, row 1, two fields, the first of
// which is "skip".
void baseresult(owner*, long query, long row, long fields, char** values) {
    s_heard +=
        std::to_string(query) + std::to_string(row) + std::to_string(fields) + values[0] + " ";
}

void finalize(owner*) {
    s_heard += "end";
}

// For "test_rows" this gives a statement; for "test_own" null, which sends the model to results
// and nthresult instead. The string is static because the caller reads it after the return; it
// holds until the next call.
void query(owner* x, symbol* text, _dictionary* extra, const char** sql) {
    static std::string statement;
    // Stays 0 if the dictionary has no such entry, which lets every row through.
    long from = 0;
    dictionary_getlong(extra, "from"_sym, &from);
    statement = std::string("SELECT _filename, _kind, _name FROM _things WHERE _name LIKE '") +
                text->name + "%' AND _id >= " + std::to_string(from);
    *sql = x->category == "test_rows"_sym ? statement.c_str() : nullptr;
}

void results(owner*, long* count, long* fields) {
    *count = 3;
    *fields = 1;
}

// The third row, number 2, is left unset, to see what the model makes of a row without a file.
void nthresult(owner*, long row, const char** fields) {
    if (row < 2) // the last one has no file
        fields[0] = row ? "second" : "first";
}

// Rows from the database and rows of the owner both come through here. The last field is the name
// to show: _name in the three columns of query, and the file itself where there is one field,
// hence "first=first".
void filter(owner*, long, long fields, const char** row, _dictionary*, const char** displayname,
            char* skip, _dictionary** metadata, symbol** kind) {
    // Nothing is filled in for a row without a file, so it appears with the model's defaults: no
    // name, no kind and no metadata, "=//0" in the text.
    if (!row[0])
        return;
    *skip = !strcmp(row[0], "skip");
    *displayname = row[fields - 1];
    *kind = "audiofile"_sym;
    *metadata = dictionary_new();
    dictionary_appendlong(*metadata, "length"_sym, 7);
}

// Hears the results: "file=name ", and behind it the kind and the length that aren't the usual
// ones.
void hear(symbol* message, void*, void* data) {
    long count = 0;
    atom* rows = nullptr;
    s_heard += std::string(message->name) + ": ";
    dictionary_getatoms((_dictionary*)data, "results"_sym, &count, &rows);
    for (long i = 0; i < count; ++i) {
        auto* const row = (_dictionary*)atom_getobj(rows + i);
        symbol *file = nullptr, *name = nullptr, *kind = nullptr;
        void* metadata = nullptr;
        long length = 0;
        dictionary_getsym(row, "filename"_sym, &file);
        dictionary_getsym(row, "displayname"_sym, &name);
        dictionary_getsym(row, "kind"_sym, &kind);
        // Zero means that the entry was found. Without metadata length keeps its 0, which then
        // shows in the text.
        if (!dictionary_getdictionary(row, "metadata"_sym, &metadata))
            dictionary_getlong((_dictionary*)metadata, "length"_sym, &length);
        s_heard += std::string(file->name) + "=" + name->name;
        // Ordinary rows stay short, as filter gives them this kind and this length.
        if (kind != "audiofile"_sym || length != 7)
            s_heard += std::string("/") + kind->name + "/" + std::to_string(length);
        s_heard += " ";
    }
}

object* owner_new(symbol* category, symbol*) {
    // The class is made at the first call and used again by both categories in all later tests.
    // What tells the owners apart is the category each one keeps.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("test_categoryowner", nullptr, nullptr, sizeof(owner), nullptr, 0);
        class_addmessages(made, {{"basequery", (method)basequery},
                                 {"baseresult", (method)baseresult},
                                 {"finalize", (method)finalize},
                                 {"query", (method)query},
                                 {"results", (method)results},
                                 {"nthresult", (method)nthresult},
                                 {"filter", (method)filter}});
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (owner*)object_alloc(c);
    x->category = category;
    return &x->ob;
}

} // namespace

class BrowserModel : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        // SetUp runs for every test, but classes and categories are registered once per process,
        // hence the static.
        static const bool registered = [] {
            collection_initclass();
            browsermodel_initclass();
            querykind_initclass();
            objectsearch_initclass();
            categoryowner_register("test_rows"_sym, owner_new);
            categoryowner_register("test_own"_sym, owner_new);
            return true;
        }();
        ASSERT_TRUE(registered);
        s_heard.clear();
        model = (browsermodel*)object_new("nobox"_sym, "browsermodel"_sym);
        listener.attach(model);
    }
    void TearDown() override {
        // Detached before the model is freed, so that the listener no longer points to it.
        listener.detach(model);
        object_free(model);
        SchedulerTest::TearDown();
    }
    void ask(const char* category, const char* text, long from = 0) {
        ask(model, category, text, from);
    }
    // The dictionary is freed as soon as the message returns, although the answer comes later: the
    // model must have taken what it needs by then. Freeing d takes extra along, which was put into
    // it.
    static void ask(browsermodel* x, const char* category, const char* text, long from) {
        _dictionary* const d = dictionary_new();
        _dictionary* const extra = dictionary_new();
        dictionary_appendlong(extra, "from"_sym, from);
        dictionary_appendsym(d, "category"_sym, gensym(category));
        dictionary_appendsym(d, "classnamespace"_sym, "box"_sym);
        dictionary_appendsym(d, "text"_sym, gensym(text));
        dictionary_appenddictionary(d, "extra"_sym, extra);
        object_method(x, "query"_sym, d);
        object_free(d);
    }
    // What the listener heard since the last call.
    std::string answer() {
        // The model waits a little before it asks, so 20 milliseconds pass and the clocks run.
        // Taking the text also empties it, and the next answer starts afresh.
        pass_time(20);
        sched_dequeue();
        return std::exchange(s_heard, "");
    }

    browsermodel* model = nullptr;
    Listener listener{hear};
};

TEST_F(BrowserModel, FindsWhatTheOwnerLetsPass) {
    FileIndex index;
    // File names that look like attributes or like a number have to come back as plain symbols,
    // and quotes in a name must survive.
    index.add("audiofile", "two words @x 3", {{"_name", "a \"quoted\" 1"}});
    index.add("audiofile", "skip", {{"_name", "b"}});
    index.add("audiofile", "2024", {{"_name", "c"}});
    ask("test_rows", "");
    EXPECT_EQ(answer(), "results: two words @x 3=a \"quoted\" 1 2024=c ");
    ask("test_rows", "", 3);
    EXPECT_EQ(answer(), "results: 2024=c ");
    // The one row that matches is the one filter skips; the listener is told all the same, with an
    // empty list.
    ask("test_rows", "b");
    EXPECT_EQ(answer(), "results: ");
    ask("test_own", "");
    EXPECT_EQ(answer(), "results: first=first second=second =//0 ");

    // One answer for several letters that are typed in a row.
    ask("test_rows", "b");
    // Five milliseconds are less than the model waits, so the second question replaces the first,
    // and "b" gets no answer of its own.
    pass_time(5);
    ask("test_rows", "c");
    EXPECT_EQ(answer(), "results: 2024=c ");

    // This needs no time to pass. The row "skip" is heard here, since filter has no part in it.
    object_method(model, "basequery"_sym, "test_rows"_sym, "box"_sym);
    EXPECT_EQ(s_heard, "002two words @x 3 012skip 0222024 1011 end");
}

// With no index there are no rows, yet the listener gets its empty answer and the owner its end.
// The category that nobody registered adds nothing, so "end" is there once.
TEST_F(BrowserModel, FindsNothingWithoutAnIndex) {
    ask("test_rows", "a");
    EXPECT_EQ(answer(), "results: ");
    object_method(model, "basequery"_sym, "test_rows"_sym, "box"_sym);
    object_method(model, "basequery"_sym, "test_nobody"_sym, "box"_sym);
    EXPECT_EQ(answer(), "end");
}

TEST_F(BrowserModel, ForgetsAQueryWhenItGoes) {
    auto* const other = (browsermodel*)object_new("nobox"_sym, "browsermodel"_sym);
    listener.attach(other);
    ask(other, "test_own", "", 0);
    // One millisecond leaves the query still waiting when its model is freed. Its clock has to go
    // with it, or it would run on an object that is gone.
    pass_time(1);
    listener.detach(other);
    object_free(other);
    EXPECT_EQ(answer(), "");
}

TEST_F(BrowserModel, KeepsOnlyItsLastResults) {
    // The answer is awaited inside, as the results are made only once the time has passed.
    EXPECT_FALSE(keeps_something([this] {
        ask("test_own", "");
        answer();
    }));
}

TEST_F(BrowserModel, HasQueriesForLists) {
    FileIndex index;
    index.add("object", "", {{"_name", "metro"}, {"_desc", "Bangs"}});
    index.add("object", "", {{"_name", "delay"}});
    // A negative result stands for failure. Without captures these lambdas convert to plain
    // function pointers.
    const querykind_function failing = [](querykind*, void**) { return -1L; };
    const querykind_function all = [](querykind*, void** result) {
        return zubdb_query_direct(result, "SELECT _name, _desc FROM _things");
    };
    // A query reads what its maker gave it.
    struct Given {
        // Laid over the querykind to read its members, so their order and types have to match the
        // object's own.
        object ob;
        symbol* category;
        const char *label, *data;
    };
    const querykind_function reading = [](querykind* x, void**) {
        const auto* const given = (const Given*)x;
        s_heard += std::string(given->category->name) + " " + given->label + " " + given->data;
        return -1L;
    };
    // Starts at 7 so that the 0 expected below must have been written by execute.
    long count = 7;
    symbol **names = nullptr, **descriptions = nullptr;
    void* const asking =
        object_new("nobox"_sym, "querykind"_sym, "category"_sym, "the label", reading, "some data");
    // The descriptions may be null if just the names are wanted. This call is also what runs the
    // function and fills s_heard.
    object_method(asking, "execute"_sym, &count, &names, nullptr);
    EXPECT_EQ(s_heard, "category the label some data");
    object_free(asking);
    // A function that fails and no function at all have to look the same to a list: no rows and no
    // array.
    for (const querykind_function none : {failing, querykind_function(nullptr)}) {
        void* const x = object_new("nobox"_sym, "querykind"_sym, "category"_sym, "label", none);
        object_method(x, "execute"_sym, &count, &names, &descriptions);
        EXPECT_EQ(count, 0);
        EXPECT_EQ(names, nullptr);
        object_free(x);
    }
    void* const x = object_new("nobox"_sym, "querykind"_sym, "category"_sym, "label", all);
    object_method(x, "execute"_sym, &count, &names, nullptr);
    // The array belongs to the caller, so it is freed before the second call puts another in its
    // place. The symbols in it are not freed.
    sysmem_freeptr(names);
    object_method(x, "execute"_sym, &count, &names, &descriptions);
    ASSERT_EQ(count, 2);
    // The object "delay" has no description; it comes as an empty symbol and not as null, so the
    // text ends with the name.
    EXPECT_EQ(std::string(names[0]->name) + descriptions[0]->name + names[1]->name +
                  descriptions[1]->name,
              "metroBangsdelay");
    const char* label = nullptr;
    object_method(x, "getlabel"_sym, &label);
    EXPECT_STREQ(label, "label");
    sysmem_freeptr(names);
    sysmem_freeptr(descriptions);
    object_free(x);
}

// All that a list asks of such rows. Whoever makes the object fills in its source and its view.
TEST_F(BrowserModel, ShowsASearchTextInRows) {
    // Laid over the objectsearch, as Given is over the querykind: the members have to stand where
    // the object has them.
    struct Parts {
        object ob;
        void *source, *view;
        symbol* text;
    };
    // The colours differ in their red part alone, so that one number tells which of them was used:
    // 0.1 light row, 0.2 dark row, 0.3 text, 0.4 selection.
    const auto color = [](const char* name, double red) {
        const _jrgba made{red, 0.5, 0.25, 1};
        jcolor_new(gensym(name), &made, nullptr, JCOLOR_SINGLE, nullptr, nullptr);
    };
    color("objectsearch_results_lightrowbg", 0.1);
    color("objectsearch_results_darkrowbg", 0.2);
    color("objectsearch_results_textcolor", 0.3);
    color("patcher_box_selection", 0.4);
    auto* const x = (Parts*)object_new("nobox"_sym, "objectsearch"_sym);
    receiver *const source = receiver_new("source"), *const other = receiver_new("other");
    zubclass* const c = class_new("refreshed", nullptr, nullptr, sizeof(object), nullptr, 0);
    // The view needs to understand just this one message; hearing it shows that the rows were told
    // to redraw.
    class_addmethod(
        c, (method) + [](void*) { s_heard += "refresh "; }, "refresh", ATYPE_CANT, 0);
    void* const list = object_alloc(c);
    // Being attached is how x learns that a source goes; the pointer set below would not tell it.
    // The other receiver is attached as well but is not the source.
    object_attach_byptr_register(x, source, "nobox"_sym);
    object_attach_byptr_register(x, other, "nobox"_sym);
    x->source = source;
    std::string told;
    const auto tell = [&](const char* step) {
        told += std::string(step) + "\n";
        long count = 0, height = 0;
        object_method(x, "results_count"_sym, &count);
        object_method(x, "results_getrowheight"_sym, &height);
        told += std::to_string(count) + " rows of " + std::to_string(height) + "\n";
        // Goes one past the last row on purpose, so a fourth line, "quack", follows the three that
        // are counted.
        for (long row = 0; row <= count; ++row) {
            // The start values would show if a call left them alone: a "?" or the word " drag" or
            // " preview". None stands in the expected text, so each of them was replaced.
            const char *text = nullptr, *second = "?", *third = "?", *file = "?";
            void *drag = x, *preview = x;
            object_method(x, "results_getitem"_sym, row, 0L, &text, &second, &third);
            object_method(x, "results_rowfilename"_sym, row, &file);
            object_method(x, "results_getdrag"_sym, row, &drag);
            object_method(x, "results_previewcomponent"_sym, row, &preview);
            told += "  " + std::string(text) + second + third + file + (drag ? " drag" : "") +
                    (preview ? " preview" : "");
            for (const long selected : {0L, 1L}) {
                // The frame starts at 9, as a 0 could otherwise mean that nothing was written. An
                // unselected row gets 0, a selected one the selection's 0.4.
                _jrgba ground{}, frame{9, 9, 9, 9}, letters{};
                object_method(x, "results_itemcolors"_sym, row, selected, &ground, &frame,
                              &letters);
                char colors[64];
                snprintf(colors, sizeof colors, " %g,%g,%g", ground.red, frame.red, letters.red);
                told += colors;
            }
            told += "\n";
        }
    };
    tell("without a text");
    // Sent while there is no view yet, so it must work without one. The next message comes with a
    // view but is about something else, and neither may cause a refresh.
    object_method(x, "notify"_sym, ps_, "searchtext"_sym, nullptr, "osc"_sym);
    x->view = list;
    object_method(x, "notify"_sym, ps_, "attr_modified"_sym, nullptr, "others"_sym);
    EXPECT_EQ(std::exchange(s_heard, ""), "");
    tell("osc");
    // A null text is allowed, and it too refreshes the view.
    object_method(x, "notify"_sym, ps_, "searchtext"_sym, nullptr, nullptr);
    EXPECT_EQ(std::exchange(s_heard, ""), "refresh ");
    const char* const rows = R"(without a text
3 rows of 22
  huey_ 0.2,0,0.3 0.2,0.4,0.3
  dewey_ 0.1,0,0.3 0.1,0.4,0.3
  louie_ 0.2,0,0.3 0.2,0.4,0.3
  quack_ 0.1,0,0.3 0.1,0.4,0.3
osc
3 rows of 22
  huey_osc 0.2,0,0.3 0.2,0.4,0.3
  dewey_osc 0.1,0,0.3 0.1,0.4,0.3
  louie_osc 0.2,0,0.3 0.2,0.4,0.3
  quack_osc 0.1,0,0.3 0.1,0.4,0.3
)";
    EXPECT_EQ(told, rows);

    // The text that is shown is cut: of 300 letters 255 come back. The other two columns may be
    // null when not wanted.
    const std::string text(300, 'x');
    const char* shown = nullptr;
    object_method(x, "notify"_sym, ps_, "searchtext"_sym, nullptr, gensym(text.c_str()));
    object_method(x, "results_getitem"_sym, 0L, 0L, &shown, nullptr, nullptr);
    EXPECT_EQ(strlen(shown), 255u);

    // It goes with its source, unless that went before.
    object_free(other);
    // The freed receiver was attached but was not the source, so the source has to stay.
    EXPECT_EQ(x->source, source);
    bool gone = false;
    Listener hears([&](symbol* message, void*, void*) { gone |= message == "free"_sym; });
    hears.attach(source);
    // Frees the source along with x, which is why the test does not free it itself.
    object_free(x);
    EXPECT_TRUE(gone);
    auto* const second = (Parts*)object_new("nobox"_sym, "objectsearch"_sym);
    receiver* const short_lived = receiver_new("source");
    object_attach_byptr_register(second, short_lived, "nobox"_sym);
    second->source = short_lived;
    // Here the source goes first. The object has to drop its pointer, or freeing it would free the
    // source a second time.
    object_free(short_lived);
    EXPECT_EQ(second->source, nullptr);
    object_free(second);
    // The view is not owned by the search, so whoever made it frees it.
    object_free(list);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
