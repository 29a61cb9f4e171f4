/*
 * Runs the db_ functions against real SQLite databases, some in a file of the test's folder,
 * others opened without a file name. The fixture loads the external, calls db_init and closes the
 * shared handle, which leaves the opening to the tests. They follow it through tables, nested
 * transactions, results and views, and at the end through null pointers and memory that is no
 * object. posted() hands over the messages since its last call, which is why some calls just drop
 * its answer.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/browser/support/fileindex.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/support/locale.h"
#include "zub/database.h"
#include "zub/object.h"
#include "zub/systime.h"

class Database : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        // Has to come before the first open: without the class db_open answers -1, as the last
        // test shows.
        load_external("sqlite");
        db_init();
    }
    void TearDown() override {
        // The handle may be null here, as it is after the failed open that ends the first test.
        // Closing comes first because the file lies in the folder.
        db_close(&database);
        FolderTest::TearDown();
    }

    void* database = nullptr;
};

TEST_F(Database, KeepsWhatIsWrittenInItsFile) {
    const std::string file = folder / "songs.db";
    ASSERT_EQ(db_open("songs"_sym, file.c_str(), &database), 0);
    EXPECT_EQ(db_query_table_new(database, "songs"), 0);
    EXPECT_EQ(db_query_table_addcolumn(database, "songs", "name", "TEXT", nullptr), 0);
    posted();
    EXPECT_NE(db_query_table_addcolumn(database, "songs", "name", "TEXT", "NOT NULL"), 0);
    EXPECT_EQ(posted(), ""); // it is there already
    EXPECT_EQ(db_query(database, nullptr, "INSERT INTO songs (name) VALUES ('%s')", "Über"), 0);
    long id = 0;
    db_query_getlastinsertid(database, &id);
    EXPECT_EQ(id, 1);

    // The old one is closed first.
    ASSERT_EQ(db_open_ext("songs"_sym, file.c_str(), &database, DB_READONLY), 0);
    EXPECT_EQ(rows_of(database, "SELECT song_id, name FROM songs"), "1|Über");
    EXPECT_NE(db_query(database, nullptr, "DELETE FROM songs"), 0);
    EXPECT_NE(posted().find("readonly"), std::string::npos);
    // SQLite creates a missing file but no missing folder. The handle must not keep the connection
    // it had before.
    EXPECT_NE(db_open("none"_sym, (folder / "no/such.db").c_str(), &database), 0);
    EXPECT_EQ(database, nullptr);
}

TEST_F(Database, UndoesNothingOfATransactionThatEnded) {
    const std::string file = folder / "songs.db";
    ASSERT_EQ(db_open("songs"_sym, file.c_str(), &database), 0);
    db_query_table_new(database, "notes");
    // Two starts nest, so the one end only brings the depth from 2 to 1. The flush then writes the
    // first note and leaves the outer transaction open.
    db_transaction_start(database);
    db_transaction_start(database);
    db_query(database, nullptr, "INSERT INTO notes DEFAULT VALUES");
    EXPECT_EQ(db_transaction_end(database), 0);
    EXPECT_EQ(db_transaction_flush(database), 0);
    // Belongs to the transaction that is still open, so opening again drops it and only note 1 is
    // left.
    db_query(database, nullptr, "INSERT INTO notes DEFAULT VALUES");
    db_open("songs"_sym, file.c_str(), &database); // before the end
    EXPECT_EQ(rows_of(database, "SELECT * FROM notes"), "1");
}

TEST_F(Database, WritesLaterWhatSomebodyElseHeldUp) {
    const std::string file = folder / "songs.db";
    void* reader = nullptr;
    ASSERT_EQ(db_open("songs"_sym, file.c_str(), &database), 0);
    ASSERT_EQ(db_open("songs"_sym, file.c_str(), &reader), 0);
    db_query_table_new(database, "notes");
    // A blocked commit fails at once instead of waiting for the reader.
    db_query(database, nullptr, "PRAGMA busy_timeout = 0");
    const auto add_note = [this] {
        EXPECT_EQ(db_transaction_start(database), 0);
        EXPECT_EQ(db_query(database, nullptr, "INSERT INTO notes DEFAULT VALUES"), 0);
        return db_transaction_end(database);
    };
    db_transaction_start(reader);
    // Reading inside a transaction keeps SQLite's shared lock until the reader's end. Others can
    // still insert, but not commit.
    EXPECT_EQ(rows_of(reader, "SELECT * FROM notes"), "");
    // The failed end uses up its start but leaves the note pending. Once the reader has let go,
    // the second call adds note 2 and its commit writes both. Another end then finds no start to
    // match.
    EXPECT_NE(add_note(), 0);
    EXPECT_NE(db_transaction_flush(database), 0);
    db_transaction_end(reader);
    EXPECT_EQ(add_note(), 0);
    EXPECT_NE(db_transaction_end(database), 0); // there is none
    EXPECT_EQ(rows_of(reader, "SELECT * FROM notes"), "1, 2");
    db_close(&reader);
}

TEST_F(Database, ReadsValuesOfAnyForm) {
    // Numbers keep their decimal point whatever the locale: a reading that expects a comma would
    // stop early and make 7 of 7.25.
    const DecimalComma comma;
    ASSERT_EQ(db_open("values"_sym, nullptr, &database), 0);
    void* result = nullptr;
    ASSERT_EQ(db_query(database, &result,
                       "SELECT '42abc' AS a, 'abc' AS b, NULL AS c, '2.5x' AS d,"
                       " '2021-03-07 21:05:00' AS e, '2021-03' AS f, '7.25' AS g"),
              0);
    EXPECT_EQ(db_result_numrecords(result), 1);
    EXPECT_STREQ(db_result_fieldname(result, 3), "d");
    EXPECT_EQ(db_result_fieldname(result, 7), nullptr);
    // The record comes before the field. Record 1 is past the only one and field 2 is NULL, and
    // both give a null pointer.
    EXPECT_EQ(db_result_string(result, 1, 0), nullptr);
    EXPECT_EQ(db_result_string(result, 0, 2), nullptr);
    // Leading digits count and the rest is dropped, so 2.5x gives 2. Text without a number gives
    // 0, and so does NULL.
    const long numbers[] = {42, 0, 0, 2};
    for (long i = 0; i < 4; ++i)
        EXPECT_EQ(db_result_long(result, 0, i), numbers[i]) << i;
    EXPECT_EQ(db_result_float(result, 0, 3), 2.5f);
    EXPECT_EQ(db_result_float(result, 0, 6), 7.25f);
    EXPECT_EQ(db_result_float(result, 0, 2), 0);
    char text[20];
    db_util_datetostring(db_result_datetimeinseconds(result, 0, 4), text);
    EXPECT_STREQ(text, "2021-03-07 21:05:00");
    EXPECT_EQ(db_result_datetimeinseconds(result, 0, 2), 0u);

    EXPECT_NE(db_result_nextrecord(result), nullptr);
    EXPECT_EQ(db_result_nextrecord(result), nullptr);
    db_result_reset(result);
    EXPECT_NE(db_result_nextrecord(result), nullptr);
    db_result_clear(result);
    EXPECT_EQ(db_result_numrecords(result) + db_result_numfields(result), 0);
    object_free(result);
}

TEST_F(Database, RunsNoStatementThatWasCut) {
    ASSERT_EQ(db_open("long"_sym, nullptr, &database), 0);
    // SELECT, 4087 blanks and two more characters make 4095, which still runs. The second
    // statement has one more: cut to 4095 it would be a valid SELECT 1 with a wrong answer, so it
    // has to fail.
    const std::string blanks(4095 - strlen("SELECT 1"), ' ');
    void* result = nullptr;
    EXPECT_EQ(db_query(database, &result, "SELECT%s 1", blanks.c_str()), 0);
    EXPECT_EQ(db_result_numrecords(result), 1);
    object_free(result);
    EXPECT_EQ(db_query(database, &result, "SELECT%s 10", blanks.c_str()), -1);
    EXPECT_EQ(db_query(nullptr, &result, "SELECT 1"), 0);
    EXPECT_EQ(db_query_direct(nullptr, &result, "SELECT 1"), -1);
}

TEST_F(Database, LetsViewsFollowIt) {
    ASSERT_EQ(db_open("views"_sym, nullptr, &database), 0);
    db_query_table_new(database, "cords");
    void *view = nullptr, *result = nullptr;
    ASSERT_EQ(db_view_create(database, "SELECT * FROM cords", &view), 0);
    db_view_getresult(view, &result);
    EXPECT_EQ(db_result_numrecords(result), 0);
    // Nobody tells the view about this row. A change made through its database is enough for the
    // next result to have it.
    db_query(database, nullptr, "INSERT INTO cords DEFAULT VALUES");
    db_view_getresult(view, &result);
    EXPECT_EQ(db_result_numrecords(result), 1);
    EXPECT_EQ(db_view_setquery(view, "SELECT 5 UNION SELECT 6"), 0);
    db_view_getresult(view, &result);
    EXPECT_EQ(db_result_long(result, 1, 0), 6);
    db_view_remove(database, &view);
    EXPECT_EQ(view, nullptr);

    // One that doesn't know yet what to look at.
    posted();
    ASSERT_EQ(db_view_create(database, "", &view), 0);
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(db_view_setquery(view, "SELECT 7"), 0);
    db_view_getresult(view, &result);
    EXPECT_EQ(db_result_long(result, 0, 0), 7);
    db_view_remove(database, &view);
}

// Callers pass on what they have.
TEST_F(Database, AnswersForNone) {
    // Pointing at themselves, these two start out as not null, so the checks for null below show
    // that they were cleared. The 7 in id serves the same end.
    void *result = &result, *view = &view, *none = nullptr;
    long id = 7;
    std::string all;
    const auto say = [&all](long code) { all += std::to_string(code) + " "; };
    say(db_query(nullptr, &result, "SELECT 1"));
    say(db_query_silent(nullptr, &result, "SELECT 1"));
    say(db_query_direct(nullptr, &result, "SELECT 1"));
    say(db_query_getlastinsertid(nullptr, &id));
    say(id);
    say(db_transaction_start(nullptr));
    say(db_transaction_end(nullptr));
    say(db_transaction_flush(nullptr));
    say(db_view_create(nullptr, "SELECT 1", &view));
    say(view != nullptr);
    say(db_view_getresult(nullptr, nullptr));
    say(db_view_getresult(nullptr, &result));
    say(result != nullptr);
    say(db_view_setquery(nullptr, "SELECT 1"));
    say(db_view_remove(nullptr, &none));
    say(db_result_numrecords(nullptr) + db_result_numfields(nullptr));
    say(db_result_nextrecord(nullptr) || db_result_fieldname(nullptr, 0) ||
        db_result_string(nullptr, 0, 0));
    say(db_result_long(nullptr, 0, 0));
    EXPECT_EQ(all, "0 -1 -1 0 0 -1 -1 -1 -1 0 -1 0 0 -1 0 0 0 0 ");

    // A statement that is tried in silence leaves the others as loud as they were.
    ASSERT_EQ(db_open("loud"_sym, nullptr, &database), 0);
    posted();
    EXPECT_NE(db_query_silent(database, nullptr, "SELECT * FROM nothing"), 0);
    EXPECT_EQ(posted(), "");
    EXPECT_NE(db_query(database, nullptr, "SELECT * FROM nothing"), 0);
    EXPECT_NE(posted(), "");
}

// In a process of its own, in which nothing has loaded the class.
TEST(DatabaseWithoutItsClass, FailsWithoutAWord) {
    // This style starts the test program anew for the child instead of only forking it, so classes
    // that earlier tests loaded are not there.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto test = [] {
        start_kernel();
        db_init();
        void *database = nullptr, *result = nullptr;
        char no_object[64] = {};
        const bool failed = db_open("a"_sym, nullptr, &database) == -1 && !database &&
                            db_query_direct(no_object, &result, "SELECT 1") == -1 && !result &&
                            db_transaction_start(no_object) == -1 &&
                            !db_result_numrecords(no_object) && !db_result_nextrecord(no_object) &&
                            !db_result_string(no_object, 0, 0) &&
                            db_view_create(no_object, "", &result) == -1;
        exit(failed ? 0 : 1);
    };
    // The pattern is held against what the child wrote to stderr, which has to be nothing.
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "^$");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
