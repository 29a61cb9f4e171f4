// table: numbers in a row, which are read and written by their index.
//
// An index sends the number that stands there, two numbers store the second one at the first.
// Beyond the ends the first and the last number are read, and nothing is stored. Tables with the
// same name share their numbers, also with expressions: "name[i]".
#include "../contents.h"
#include "../shared.h"

#include <stdatomic.h>

// Keeps whole numbers in a tabledata, which several table objects may share, while each table
// handles messages, text and saving for it. A new table makes data of its own, and shared_join
// returns either these or the ones already known under its name. Messages, expressions and texts
// write into the newest block and note the change; tabledata_tellchange later notifies the tables,
// which pass it to their contents. The flags told, typed and saved record where the numbers came
// from, and decide what is held against messages and what survives when the patcher is read anew.
// Resizing belongs to the main thread, so the "size" attribute is deferred.
enum { TABLE_MOST = 1 << 24 };

// Any thread reads and writes numbers, without a lock. So blocks that got too small stay in memory
// as long as the table.
typedef struct block {
    // The chain runs from the newest block to the oldest; tabledata_free follows it.
    struct block* outgrown;
    // How many numbers fit, of which size are in use.
    long room;
    _Atomic long numbers[];
} block;

typedef struct tabledata {
    shared shared;
    // tabledata_gettabhandle gives out the address of this field, so whoever keeps it follows
    // along when a larger block takes over.
    _Atomic long* numbers; // of the newest block
    // From 1 to TABLE_MOST once tabledata_resize has succeeded, and never more than the newest
    // block's room.
    atomic_long size;
    block* newest;
    change changed;
    sharing sharing;  // by tables
    atomic_bool told; // messages have changed the numbers since their patcher began
    bool typed;       // people have, or an edit has brought them back
    bool saved;       // the patcher's file holds some
} tabledata;

// One object in a patcher. It has no numbers itself, but a share in data, which table_free gives
// up.
typedef struct table {
    object ob;
    outlet* out;
    tabledata* data;
    bool joined; // others had the numbers already
    bool held;   // see shared_isheld
    contents contents;
} table;

static zubclass* tabledata_class;
static zubclass* table_class;

// --- The numbers

// Main thread. Numbers beyond the old size are 0.
static bool tabledata_resize(tabledata* x, long size) {
    // At least one number remains, so tabledata_at has a first and a last one to point to.
    size = size < 1 ? 1 : size > TABLE_MOST ? TABLE_MOST : size;
    if (!x->newest || size > x->newest->room) {
        // Doubling keeps the number of outgrown blocks small: from 128, a size of 129 makes room
        // for 256, and a size of 1000 makes room for 1000.
        long room = x->newest ? 2 * x->newest->room : 128;
        room = room > size ? room : size;
        // Cleared memory provides the zeros beyond the old size. On failure nothing has been
        // touched yet, and the old numbers stay in use.
        block* b = sysmem_newptrclear(sizeof(block) + (uint64_t)room * sizeof(long));
        if (!b)
            return false;
        for (long i = 0; i < x->size; ++i)
            b->numbers[i] = x->numbers[i];
        b->outgrown = x->newest;
        b->room = room;
        x->newest = b;
        // The block is filled before it is put in place. A thread that still holds the old pointer
        // reads on in the outgrown block.
        x->numbers = b->numbers;
    }
    // Numbers that are cut off are cleared, as the block keeps its room: from 128 to 64 and back
    // to 128, the upper half reads 0.
    for (long i = size; i < x->size; ++i)
        x->numbers[i] = 0;
    // Stored last, while tabledata_at reads it first: whoever sees the larger size also finds the
    // block that has room for it.
    x->size = size;
    return true;
}

// Any thread. Beyond the ends stand the first and the last number.
static _Atomic long* tabledata_at(tabledata* x, long index) {
    // With 128 numbers, 200 reads number 127 and -3 reads number 0. The result is a place that can
    // be written too, so table_list checks the range before it stores.
    long last = x->size - 1;
    return x->numbers + (index < 0 ? 0 : index > last ? last : index);
}

static void tabledata_gettabhandle(tabledata* x, _Atomic long*** handle) {
    *handle = &x->numbers;
}

static void tabledata_getsize(tabledata* x, long* size) {
    *size = x->size;
}

// Any thread.
static void tabledata_changed(tabledata* x) {
    // For writers outside the table objects, such as expressions. What comes in while a patcher
    // loads doesn't count as a message's doing.
    if (!x->told && !eventcontext_isloading())
        x->told = true;
    change_note(&x->changed);
}

// The data of the notice is there when it was no edit, but belongs to opening a document.
static void tabledata_tellchange(tabledata* x) {
    object_notify(x, common_sym(modified), change_take(&x->changed) ? NULL : x);
}

static void tabledata_free(tabledata* x) {
    shared_free(x);
    // Freed before the blocks, so no pending notice can run on them. It is null when tabledata_new
    // failed at this very step.
    if (x->changed.tells)
        qelem_free(x->changed.tells);
    for (block *b = x->newest, *next; b; b = next) {
        // Read before the block that holds it is freed.
        next = b->outgrown;
        sysmem_freeptr(b);
    }
}

static tabledata* tabledata_new(void) {
    tabledata* x = object_alloc(tabledata_class);
    if (!x)
        return NULL;
    x->changed.tells = qelem_new(x, (method)tabledata_tellchange);
    // On failure object_free leads to tabledata_free, which copes with a missing queue element and
    // with no blocks.
    if (!x->changed.tells || !tabledata_resize(x, 128)) {
        object_free(x);
        return NULL;
    }
    return x;
}

// --- Messages

static void table_int(table* x, long index) {
    outlet_int(x->out, *tabledata_at(x->data, index));
}

static void table_float(table* x, double index) {
    // The atom turns the fraction into a whole index: 2.9 reads number 2.
    atom a;
    atom_setfloat(&a, index);
    table_int(x, atom_getlong(&a));
}

// Like tabledata_changed, but the change is also noted in this table's own contents. Both leave
// the flag alone while a patcher loads.
static void table_told(table* x) {
    if (!x->data->told && !eventcontext_isloading())
        x->data->told = true;
    contents_notechange(&x->contents, &x->data->changed);
}

static void table_list(table* x, symbol* selector, long argc, atom* argv) {
    // Unlike reading, storing doesn't move the index to the nearest end: with 128 numbers, index
    // 128 is dropped. The range is checked before shared_refuses, so a list that would store
    // nothing isn't asked about.
    long index = argc ? atom_getlong(argv) : 0;
    if (argc < 2 || index < 0 || index >= x->data->size ||
        shared_refuses(x, &x->held, "list", argc, argv))
        return;
    *tabledata_at(x->data, index) = atom_getlong(argv + 1);
    table_told(x);
}

static void table_fill(table* x, long number) {
    atom value;
    // shared_refuses takes the arguments as atoms, just as the message brought them.
    atom_setlong(&value, number);
    if (shared_refuses(x, &x->held, "fill", 1, &value))
        return;
    for (long i = 0; i < x->data->size; ++i)
        x->data->numbers[i] = number;
    table_told(x);
}

static void table_holdshared(table* x, long held) {
    // Must come before the next statement, which reads typed to decide. A table that joined
    // existing numbers doesn't mark them.
    x->data->typed |= held == 2 && !x->joined;
    x->held = held == 3 ? contents_arekept(&x->contents)
                        : shared_holds(held, x->joined, x->data->told || x->data->typed);
}

static void table_notify(table* x, symbol* name, symbol* message, void* sender, void* data) {
    // A notice without data means an edit, so the negation passes true for one. Notices from other
    // senders are ignored.
    if (sender == x->data && message == common_sym(modified))
        contents_tellchange(&x->contents, !data);
}

// --- As a text: numbers between blanks, ten a line

static sysmem_handle table_gettext(void* owner) {
    table* x = owner;
    // Read once, so that the buffer fits the loop even if the size changes meanwhile.
    long count = x->data->size;
    // The longest 64-bit number, with its sign, has 20 characters and is followed by one
    // separator. The extra byte is for the last terminating zero.
    char* text = sysmem_newptr((uint64_t)count * 21 + 1);
    sysmem_handle result = sysmem_newhandle(0);
    char* to = text;
    for (long i = 0; to && i < count; ++i) {
        long length = snprintf_zero(to, 22, "%ld", (long)x->data->numbers[i]);
        // The separator overwrites the terminating zero, so the length has to come from the
        // pointers. Twelve numbers give a line of ten and a line of two.
        to[length] = i % 10 == 9 || i == count - 1 ? '\n' : ' ';
        to += length + 1;
    }
    // Without memory for the text the handle stays empty. The caller owns it.
    if (text && result)
        sysmem_ptrandhand(text, result, (uint64_t)(to - text));
    if (text)
        sysmem_freeptr(text);
    return result;
}

// The table grows when there are more numbers.
static void table_put(table* x, long argc, const atom* argv) {
    // The table never shrinks here. If it can't grow enough, the loop below stops at its size and
    // the rest is dropped.
    if (argc > x->data->size)
        tabledata_resize(x->data, argc);
    // Places without a number become 0, and so do words: "5 x 7" stores 5, 0, 7 and zeros up to
    // the end.
    for (long i = 0; i < x->data->size; ++i)
        x->data->numbers[i] = i < argc && argv[i].type != ATYPE_SYM ? atom_getlong(argv + i) : 0;
    contents_notechange(&x->contents, &x->data->changed);
}

// The caller frees the result, which may be null. Both pointers are passed by address, so the
// local copy of the text's start may move without harm to the caller's.
static atombuf* numbers_in(const char* text, long length) {
    atombuf* atoms = atombuf_new(0, NULL);
    char* from = (char*)text;
    if (atoms)
        atombuf_text(&atoms, &from, length);
    return atoms;
}

// Only the numbers that differ from the old ones.
static void table_merge(void* owner, const char* old, const char* text, long length) {
    table* x = owner;
    atombuf *before = numbers_in(old, (long)strlen(old)), *after = numbers_in(text, length);
    if (before && after) {
        if (after->count > x->data->size)
            tabledata_resize(x->data, after->count);
        // Compares the text before the edit with the one after it and leaves the rest to whoever
        // wrote meanwhile. If "1 2 3" was edited to "1 5 3" while a message stored 9 in the third
        // place, the table holds 1 5 9. A number deleted from the end counts as 0.
        for (long i = 0; i < x->data->size; ++i) {
            long was = i < before->count ? atom_getlong(before->atoms + i) : 0;
            long is = i < after->count ? atom_getlong(after->atoms + i) : 0;
            if (is != was)
                x->data->numbers[i] = is;
        }
        x->data->typed = true;
        contents_notechange(&x->contents, &x->data->changed);
        // The notice goes out now instead of waiting for the queue.
        tabledata_tellchange(x->data);
    }
    if (before)
        atombuf_free(before);
    if (after)
        atombuf_free(after);
}

static void table_settext(void* owner, const char* text, long length, symbol* file) {
    table* x = owner;
    atombuf* atoms = numbers_in(text, length);
    if (!atoms)
        return;
    // Copies the numbers, so the atoms can be freed before anybody is told.
    table_put(x, atoms->count, atoms->atoms);
    // A text from a file, or one that comes while a patcher loads, isn't typed by people.
    x->data->typed |= !file && !eventcontext_isloading();
    atombuf_free(atoms);
    // The last step, since a listener may free the table.
    tabledata_tellchange(x->data);
}

static void table_doread(table* x, symbol* name, long argc, atom* argv) {
    eventcontext_watch(x); // who hears of the new numbers may free it
    bool read = contents_read(&x->contents, name);
    // eventcontext_unwatch stands first so that it runs whatever the reading gave, and x is used
    // after it only if it still exists.
    if (eventcontext_unwatch() && read && !eventcontext_isloading())
        x->data->told = true;
}

static void table_read(table* x, symbol* name) {
    // When the messages are refused, the file's name is still made known to the contents, but its
    // numbers are not read.
    if (contents_refusesfile(x, &x->held, name))
        contents_know(&x->contents, name);
    else
        defer(x, (method)table_doread, name, 0, NULL);
}

static void table_dowrite(table* x, symbol* name, long argc, atom* argv) {
    contents_write(&x->contents, name);
}

static void table_write(table* x, symbol* name) {
    defer(x, (method)table_dowrite, name, 0, NULL);
}

static void table_dblclick(table* x) {
    contents_edit(&x->contents, x->data->shared.name ? x->data->shared.name->name : "table");
}

static void table_edclose(table* x, char** text, long length, void* editor) {
    contents_edclose(&x->contents, text, length);
}

static long table_taketext(table* x) {
    return contents_taketext(&x->contents);
}

static void table_eddidsave(table* x, const char* filename, long path) {
    contents_eddidsave(&x->contents, filename, (t_pathid)path);
}

static long table_isshared(table* x) {
    return contents_isshared(&x->contents);
}

// --- Life

static long table_getsize(table* x, void* attribute, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)x->data->size);
}

// A patcher that is opened takes no numbers away from those that share them.
static void table_dosetsize(table* x, symbol* selector, long argc, atom* argv) {
    long size = atom_getlong(argv);
    bool opens = gensym("#D")->thing;
    // A joined table saved with 64 numbers leaves shared data of 128 as they are; one saved with
    // 256 makes them grow.
    if (opens && x->joined && size < x->data->size)
        return;
    if (!tabledata_resize(x->data, size))
        object_error(x, "out of memory");
}

static long table_setsize(table* x, void* attribute, long count, atom* atoms) {
    // A refusal counts only against shrinking: where 128 numbers are held, 64 is dropped and 256
    // still passes. The change itself is deferred, because tabledata_resize needs the main thread.
    if (count > 0 &&
        !(shared_refuses(x, &x->held, "size", count, atoms) && atom_getlong(atoms) < x->data->size))
        defer(x, (method)table_dosetsize, NULL, 1, atoms);
    return KERR_NONE;
}

static void table_fileusage(table* x, void* collector) {
    if (x->contents.place)
        fileusage_addfile(collector, 0, x->contents.place->name, 0);
}

// Without the zeros at the end.
static long tabledata_count(tabledata* x) {
    // 5 0 7 0 0 counts as 3. All zeros count as 0, which the callers take for an empty table.
    long count = x->size;
    while (count > 0 && !x->numbers[count - 1])
        --count;
    return count;
}

static void table_appendfirst(table* x, long count, _dictionary* d) {
    // With a count of 0 no entry is written at all.
    atombuf* numbers = count ? atombuf_new(count, NULL) : NULL;
    if (!numbers)
        return;
    for (long i = 0; i < count; ++i)
        atom_setlong(numbers->atoms + i, x->data->numbers[i]);
    dictionary_appendatoms(d, gensym("numbers"), count, numbers->atoms);
    atombuf_free(numbers);
}

static void table_appendnumbers(void* owner, _dictionary* d) {
    table* x = owner;
    // Zeros at the end needn't be saved: the "size" attribute is saved beside them and restores
    // the length.
    table_appendfirst(x, tabledata_count(x->data), d);
}

static void table_appendtodictionary(table* x, _dictionary* d) {
    // The numbers are written here only if the contents haven't taken care of the dictionary
    // themselves.
    if (!contents_appendown(&x->contents, d))
        table_appendnumbers(x, d);
}

// Those that it begins with, of which nobody else has to hear.
static void table_begin(table* x, _dictionary* d) {
    long count = 0;
    atom* numbers = NULL;
    // The atoms still belong to the dictionary, so they aren't freed.
    if (d && !dictionary_getatoms(d, gensym("numbers"), &count, &numbers))
        table_put(x, count, numbers);
    // Drops the change that table_put has just noted. A table that joined leaves it, because the
    // others have to hear of their new numbers.
    if (!x->joined)
        change_take(&x->data->changed);
    x->contents.edited = SHAREDDATA_UNCHANGED;
}

// The patcher around it is read anew from its file: what messages have stored stays, also zeros. So
// does what came while it opened, unless its file brings others now.
static void table_appendtold(table* x, _dictionary* d) {
    // Two cases: messages have stored something, or numbers that aren't all 0 came neither from
    // the file nor from people. The whole size is written, zeros included, and the second case
    // alone gets the mark "as opened".
    bool told = x->data->told,
         filled = !x->data->saved && !x->data->typed && tabledata_count(x->data);
    if (told || filled)
        table_appendfirst(x, x->data->size, d);
    if (!told && filled)
        dictionary_appendlong(d, gensym("as opened"), 1);
}

static void table_taketold(table* x, _dictionary* d) {
    bool changed = !dictionary_hasentry(d, gensym("as opened"));
    // Numbers with the mark give way if the file has meanwhile filled the table. Those without it
    // replace whatever the file brought.
    if (!x->joined && (changed || !tabledata_count(x->data))) // else others have kept them
        table_begin(x, d);
    // Set again, so that the numbers also survive the next time the patcher is read anew.
    x->data->told |= changed;
}

static void table_assist(table* x, void* box, long kind, long index, char* text) {
    strncpy_zero(
        text, kind == ASSIST_INLET ? "Index Sends Its Number, Two Numbers Store" : "Number", 512);
}

static void table_free(table* x) {
    // The contents go first, as their callbacks reach the numbers through x->data, which
    // shared_leave may free.
    contents_free(&x->contents);
    shared_leave(x, x->data);
}

static void* table_new(symbol* selector, long argc, atom* argv) {
    table* x = object_alloc(table_class);
    if (!x)
        return NULL;
    x->out = intout(x);
    symbol* name = NULL;
    // The name is looked for among the arguments before the first attribute; without one the table
    // keeps its numbers to itself.
    atom_arg_getsym(&name, 0, attr_args_offset((short)argc, argv), argv);
    tabledata* made = tabledata_new();
    x->data = shared_join(x, name && *name->name ? name : NULL, made);
    // Stands before the check for failure, because object_free runs table_free, and that frees the
    // contents.
    contents_init(&x->contents, x, table_gettext, table_settext);
    if (!x->data) {
        object_free(x);
        return NULL;
    }
    contents_share(&x->contents, &x->data->sharing, x->data->shared.name);
    x->contents.merge = table_merge;
    // Getting back other data than those just made means that somebody had the name already.
    x->joined = x->data != made;
    const char* const entries[] = {"numbers", NULL};
    long state = !x->joined                 ? SHAREDDATA_NEW
                 : tabledata_count(x->data) ? SHAREDDATA_FILLED
                                            : SHAREDDATA_EMPTY;
    // Without saved numbers to take, table_begin gets null and just clears the notes of change.
    table_begin(x, shareddata_take(x, x->data->shared.name, state, table_appendnumbers, entries)
                       ? contents_saved("table")
                       : NULL);
    // Concerns the table that made the data, and must come before messages can store anything, so
    // that the numbers counted are those it began with.
    x->data->saved |= !x->joined && tabledata_count(x->data);
    // Last, because setting "size" works on x->data, and the saved numbers should be in place by
    // then.
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    tabledata_class =
        class_new("tabledata", NULL, (method)tabledata_free, sizeof(tabledata), NULL, 0);
    class_addmethod(tabledata_class, (method)tabledata_gettabhandle, "gettabhandle", ATYPE_CANT, 0);
    class_addmethod(tabledata_class, (method)tabledata_getsize, "getsize", ATYPE_CANT, 0);
    class_addmethod(tabledata_class, (method)tabledata_changed, "changed", ATYPE_CANT, 0);
    // Registered outside the boxes: it can't be typed into a patcher, and table_new makes its
    // objects.
    class_register(gensym("nobox"), tabledata_class);

    zubclass* c = class_new("table", (method)table_new, (method)table_free, sizeof(table), NULL,
                            ATYPE_GIMME, 0);
    // The offset is 0 because the size lies in the shared data and not in the object; getter and
    // setter go there.
    class_addattr(c, attr_offset_new("size", gensym("long"), 0, (method)table_getsize,
                                     (method)table_setsize, 0));
    class_attr_addattr_parse(c, "size", "label", gensym("symbol"), 0, "\"Number of Values\"");
    class_attr_addattr_parse(c, "size", "category", gensym("symbol"), 0, "Value");
    class_attr_addattr_parse(c, "size", "default", gensym("long"), 0, "128");
    class_attr_addattr_parse(c, "size", "save", gensym("long"), 0, "1");

    class_addmethod(c, (method)table_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)table_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)table_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)table_fill, "fill", ATYPE_LONG, 0);
    // The name is optional; without one the method gets an empty symbol.
    class_addmethod(c, (method)table_read, "read", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)table_write, "write", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)table_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_edclose, "edclose", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_taketext, "taketext", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_eddidsave, "eddidsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_isshared, "isshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_appendtodictionary, "appendtodictionary", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_taketold, "taketold", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)table_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    table_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
