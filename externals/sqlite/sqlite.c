// sqlite: databases in files or in memory, for the functions of zub/database.h.
#include "zub.h"

#include <sqlite3.h>
#include <stdbool.h>
#include <stdlib.h>
#include <string.h>

// Copies query rows out of SQLite into result objects that stand on their own, and keeps views
// that run their query again on request. SQL passes through sqlite_execstring, be it a caller's
// text, a view's query or the BEGIN and COMMIT of the transaction functions. A result belongs to
// whoever asked for it, while a view frees its own. A count of nested transactions, set against
// SQLite's autocommit state, decides when something is written. ext_main has to run first, because
// objects are allocated from the three classes it stores here.
static zubclass *sqlite_class, *result_class, *view_class;

// --- Results: a copy of the rows, which stays when the database changes or closes

typedef struct sqlite_result {
    object ob;
    // next runs from 0 to rows; at rows there is nothing left to give.
    long rows, fields, next; // the row that "nextrecord" gives
    char** names;
    char** values; // row by row; null for NULL
    char* texts;   // what both point into
} sqlite_result;

// While rows are read, texts may move: values hold their places, counted from 1.
typedef struct filling {
    sqlite_result* to;
    // used and room count bytes in texts, valueroom counts pointers in values.
    size_t used, room, valueroom;
    bool full; // memory ran out
} filling;

// Frees the object's contents, empties it on request and makes it ready for a later statement's
// rows. The pointers become null, so a second call does no harm.
static void result_clear(sqlite_result* x) {
    free(x->names);
    free(x->values);
    free(x->texts);
    x->names = x->values = NULL;
    x->texts = NULL;
    x->rows = x->fields = x->next = 0;
}

// Gives the text's offset plus 1, dressed as a pointer, so that the text at offset 0 differs from
// NULL. With "ab" and then "c", the places are 1 and 4, and used ends at 5.
static char* add_text(filling* f, const char* text, size_t size) {
    if (f->used + size + 1 > f->room) {
        // Twice what is needed now, so that few rows cause a move. "ab" as the first text needs 3
        // bytes and gets 6.
        size_t room = (f->used + size + 1) * 2;
        char* texts = realloc(f->to->texts, room);
        // A failed realloc leaves the old block alive; it still belongs to the result, and
        // result_clear frees it.
        if (!texts) {
            f->full = true;
            return NULL;
        }
        f->to->texts = texts;
        f->room = room;
    }
    memcpy(f->to->texts + f->used, text, size);
    f->to->texts[f->used + size] = 0;
    char* place = (char*)(f->used + 1);
    f->used += size + 1;
    return place;
}

// Copies the row the statement stands on. It counts only once all its fields are in, so a row cut
// short by lack of memory stays out of reach.
static void add_row(filling* f, sqlite3_stmt* statement) {
    sqlite_result* x = f->to;
    if (!x->rows) {
        x->fields = sqlite3_column_count(statement);
        // One more than needed, since calloc may give null for a size of zero, which would look
        // like a failure. The zeros also mark names not reached when memory runs out.
        x->names = calloc(x->fields + 1, sizeof(char*));
        f->full = !x->names;
        for (int i = 0; i < x->fields && !f->full; ++i) {
            const char* name = sqlite3_column_name(statement, i);
            x->names[i] = add_text(f, name ? name : "", name ? strlen(name) : 0);
        }
    }
    // Fields up to the end of this row. With 3 columns, the first row makes room for 6 values, the
    // second fits, and the third needs 9 and gets 18.
    size_t count = (size_t)(x->rows + 1) * x->fields;
    if (count > f->valueroom && !f->full) {
        char** values = realloc(x->values, count * 2 * sizeof(char*));
        f->full = !values;
        if (f->full)
            return;
        x->values = values;
        f->valueroom = count * 2;
    }
    for (int i = 0; i < x->fields && !f->full; ++i) {
        // The text is fetched before its size, because sqlite3_column_bytes then measures the
        // converted text. SQLite may drop it at the next step, hence the copy.
        const char* text = (const char*)sqlite3_column_text(statement, i);
        x->values[count - x->fields + i] =
            text ? add_text(f, text, (size_t)sqlite3_column_bytes(statement, i)) : NULL;
    }
    x->rows += !f->full;
}

// Turns places into real addresses: with texts at 1000, place 4 becomes 1003. This may happen once
// per array, as a second pass would shift the addresses again.
static void places_to_pointers(char** all, long count, char* texts) {
    for (long i = 0; i < count; ++i)
        if (all[i])
            all[i] = texts + (size_t)all[i] - 1;
}

// Gives the row as an array of fields inside values, or null after the last row. It holds until
// the result is cleared or freed.
static char** result_nextrecord(sqlite_result* x) {
    return x->next < x->rows ? x->values + x->next++ * x->fields : NULL;
}

static void result_reset(sqlite_result* x) {
    x->next = 0;
}

static long result_numrecords(sqlite_result* x) {
    return x->rows;
}

static long result_numfields(sqlite_result* x) {
    return x->fields;
}

static const char* result_fieldname(sqlite_result* x, long field) {
    return field >= 0 && field < x->fields ? x->names[field] : NULL;
}

// Null means either an SQL NULL or a place outside the table; the two counts tell them apart. With
// 3 fields, row 2 and field 1 are values[7].
static const char* result_value(sqlite_result* x, long row, long field) {
    return row >= 0 && row < x->rows && field >= 0 && field < x->fields
               ? x->values[row * x->fields + field]
               : NULL;
}

static void* result_new(symbol* name, long argc, atom* argv) {
    return object_alloc(result_class);
}

// --- Databases

typedef struct sqlite {
    object ob;
    sqlite3* handle;
    symbol *name, *filename;
    char rambased; // stays in memory, even when there is a file's name
    char readonly;
    long log; // 0: the caller looks at the result codes only
    // Calls of starttransaction not yet ended; SQLite itself knows of one transaction at most.
    long transactions;
    _linklist* views;
} sqlite;

// sqlite3_errmsg speaks of the latest call on the handle, so this has to come before any other
// call, sqlite3_finalize included.
static long report(sqlite* x, const char* sql) {
    if (x->log)
        object_error((object*)x, "database \"%s\": %s, in: %s", x->name ? x->name->name : "",
                     sqlite3_errmsg(x->handle), sql);
    return -1;
}

// Runs all statements in the text. The rows are those of the last one that has some.
static long sqlite_execstring(sqlite* x, const char* sql, void** place) {
    sqlite_result* rows = NULL;
    long code = 0;
    if (place)
        *place = NULL;
    for (const char* rest = sql; rest && *rest && !code;) {
        sqlite3_stmt* statement = NULL;
        // Moves rest behind the statement just compiled, which is how the loop advances. After an
        // error there is no statement to finalize.
        if (sqlite3_prepare_v2(x->handle, rest, -1, &statement, &rest)) {
            code = report(x, sql);
            break;
        }
        if (!statement)
            continue; // a comment, or blanks
        // Starts from zero for each statement, to match a result that was just cleared.
        filling f = {.to = NULL};
        int step;
        while ((step = sqlite3_step(statement)) == SQLITE_ROW && !f.full) {
            if (!place)
                continue;
            // The old rows go when a statement gives its first row, not before: "SELECT ...;
            // INSERT ..." still returns what the SELECT found.
            if (!f.to) {
                if (!rows)
                    rows = object_alloc(result_class);
                if (!rows) {
                    f.full = true;
                    break;
                }
                result_clear(rows);
                f.to = rows;
            }
            add_row(&f, statement);
        }
        // Only now, since texts can move with any added text. Names may be missing although fields
        // is set, when their calloc failed.
        if (f.to) {
            places_to_pointers(f.to->names, f.to->names ? f.to->fields : 0, f.to->texts);
            places_to_pointers(f.to->values, f.to->rows * f.to->fields, f.to->texts);
        }
        // Asked first: when memory runs out, step is still SQLITE_ROW, which the next test would
        // report as an SQL error.
        if (f.full)
            code = KERR_OUT_OF_MEMORY;
        else if (step != SQLITE_DONE)
            code = report(x, sql);
        sqlite3_finalize(statement);
    }
    if (rows && !code)
        *place = rows;
    else if (rows)
        object_free(rows);
    return code;
}

static long sqlite_getlastinsertid(sqlite* x) {
    return sqlite3_last_insert_rowid(x->handle);
}

// Transactions in each other are one. While another program reads, a COMMIT fails and the
// transaction stays open: the next one goes on with it, and its end writes both.
static long sqlite_starttransaction(sqlite* x) {
    // BEGIN is needed only in autocommit mode; SQLite refuses one inside an open transaction. If
    // it fails, the count stays as it was.
    long code = sqlite3_get_autocommit(x->handle) ? sqlite_execstring(x, "BEGIN", NULL) : 0;
    x->transactions += !code;
    return code;
}

// True when SQLite has a transaction open that no caller counts, as after a failed COMMIT.
static bool has_unwritten(sqlite* x) {
    return !x->transactions && !sqlite3_get_autocommit(x->handle);
}

// Start, start, end, end takes the count through 1, 2, 1, 0, and only the last call commits.
// Without a transaction it gives -1.
static long sqlite_endtransaction(sqlite* x) {
    if (!x->transactions && !has_unwritten(x))
        return -1;
    // The count drops even if the COMMIT below fails. has_unwritten is then true, and another end
    // or a flush tries again.
    if (x->transactions && --x->transactions)
        return 0;
    return sqlite_execstring(x, "COMMIT", NULL);
}

// What was done so far is written, and the transaction goes on.
static long sqlite_flush(sqlite* x) {
    if (has_unwritten(x))
        return sqlite_execstring(x, "COMMIT", NULL);
    // If the COMMIT fails, sqlite_execstring stops before the BEGIN, so the old transaction stays
    // open with its changes.
    return x->transactions ? sqlite_execstring(x, "COMMIT; BEGIN", NULL) : 0;
}

// --- Views: queries that follow the database, which owns them

typedef struct sqlite_view {
    object ob;
    sqlite* database;
    symbol* query;
    void* result;
} sqlite_view;

// Runs the query afresh each time. The result belongs to the view and is gone at the next call, so
// callers must neither free nor keep it. A failed or missing query gives null.
static void* view_getresult(sqlite_view* x) {
    if (x->result)
        object_free(x->result);
    x->result = NULL;
    if (x->query)
        sqlite_execstring(x->database, x->query->name, &x->result);
    return x->result;
}

static void view_free(sqlite_view* x) {
    if (x->result)
        object_free(x->result);
}

// Runs nothing yet; the first getresult does.
static void* sqlite_createview(sqlite* x, symbol* query) {
    sqlite_view* view = object_alloc(view_class);
    if (!view)
        return NULL;
    view->database = x;
    view->query = query;
    linklist_append(x->views, view);
    return view;
}

static void sqlite_removeview(sqlite* x, void* view) {
    linklist_deleteobject(x->views, view);
}

// --- Making and freeing

static void sqlite_free(sqlite* x) {
    if (x->views)
        object_free(x->views);
    sqlite3_close_v2(x->handle);
}

static void* sqlite_new(symbol* name, long argc, atom* argv) {
    sqlite* x = object_alloc(sqlite_class);
    if (!x)
        return NULL;
    // Set before the attributes are read, so that an argument can override it.
    x->log = 1;
    x->views = linklist_new();
    attr_args_process(x, (short)argc, argv);
    // rambased wins over a file's name; a missing or empty name means memory, too.
    bool inmemory = x->rambased || !x->filename || !*x->filename->name;
    // readonly is ignored in memory, where a new database would stay empty for good.
    int flags = x->readonly && !inmemory ? SQLITE_OPEN_READONLY
                                         : SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    if (!x->views ||
        sqlite3_open_v2(inmemory ? ":memory:" : x->filename->name, &x->handle, flags, NULL)) {
        object_error((object*)x, "can't open the database \"%s\": %s",
                     x->filename ? x->filename->name : "",
                     x->handle ? sqlite3_errmsg(x->handle) : "no memory");
        object_free(x);
        return NULL;
    }
    // Waits up to a second for a lock before a statement fails as busy.
    sqlite3_busy_timeout(x->handle, 1000); // another program may be writing
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("sqlite_result", (method)result_new, (method)result_clear,
                            sizeof(sqlite_result), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)result_nextrecord, "nextrecord", ATYPE_CANT, 0);
    class_addmethod(c, (method)result_reset, "reset", ATYPE_CANT, 0);
    class_addmethod(c, (method)result_clear, "clear", ATYPE_CANT, 0);
    class_addmethod(c, (method)result_numrecords, "numrecords", ATYPE_CANT, 0);
    class_addmethod(c, (method)result_numfields, "numfields", ATYPE_CANT, 0);
    class_addmethod(c, (method)result_fieldname, "fieldnamebyindex", ATYPE_CANT, 0);
    class_addmethod(c, (method)result_value, "valuebyindex", ATYPE_CANT, 0);
    class_register(gensym("nobox"), c);
    result_class = c;

    // Has no constructor: a view needs its database, which sqlite_createview fills in.
    c = class_new("sqlite_view", NULL, (method)view_free, sizeof(sqlite_view), NULL, 0);
    class_addmethod(c, (method)view_getresult, "getresult", ATYPE_CANT, 0);
    class_addattr(
        c, attr_offset_new("query", gensym("symbol"), 0, NULL, NULL, offsetof(sqlite_view, query)));
    class_register(gensym("nobox"), c);
    view_class = c;

    c = class_new("sqlite", (method)sqlite_new, (method)sqlite_free, sizeof(sqlite), NULL,
                  ATYPE_GIMME, 0);
    class_addmethod(c, (method)sqlite_execstring, "execstring", ATYPE_CANT, 0);
    class_addmethod(c, (method)sqlite_getlastinsertid, "getlastinsertid", ATYPE_CANT, 0);
    class_addmethod(c, (method)sqlite_starttransaction, "starttransaction", ATYPE_CANT, 0);
    class_addmethod(c, (method)sqlite_endtransaction, "endtransaction", ATYPE_CANT, 0);
    class_addmethod(c, (method)sqlite_flush, "flush", ATYPE_CANT, 0);
    class_addmethod(c, (method)sqlite_createview, "createview", ATYPE_CANT, 0);
    class_addmethod(c, (method)sqlite_removeview, "removeview", ATYPE_CANT, 0);
    class_addattr(c,
                  attr_offset_new("db", gensym("symbol"), 0, NULL, NULL, offsetof(sqlite, name)));
    class_addattr(c, attr_offset_new("filename", gensym("symbol"), 0, NULL, NULL,
                                     offsetof(sqlite, filename)));
    class_addattr(
        c, attr_offset_new("rambased", gensym("char"), 0, NULL, NULL, offsetof(sqlite, rambased)));
    class_addattr(
        c, attr_offset_new("readonly", gensym("char"), 0, NULL, NULL, offsetof(sqlite, readonly)));
    class_addattr(c, attr_offset_new("log", gensym("long"), 0, NULL, NULL, offsetof(sqlite, log)));
    class_register(gensym("nobox"), c);
    sqlite_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
