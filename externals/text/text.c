// text: a text, line by line.
//
// "append" adds a line, "line" sends one, counted from 1, as a message, and a bang sends them all.
// What stays as its file has it is read from there again. The rest is saved with the patcher.
#include "../contents.h"

// Keeps a text as one block of characters, its lines parted by '\n', and sends them as messages.
// Lines come in through text_put, which replaces them all, or text_append, which adds at the end;
// senders and savers work on a copy from text_gettext, so no message goes out under the lock.
// `file` turns null when the text departs from its file, and that decides whether the patcher
// saves a file's name or the lines. Reading, writing and the editor go through `contents`, which
// gets its callbacks in text_new.
typedef struct text {
    object ob;
    outlet* out;
    systhread_mutex* lock;
    sysmem_handle lines;   // under the lock
    _Atomic(symbol*) file; // that holds the same text, or null
    contents contents;
    change changed;
    symbol* written;  // the last file that it wrote: the patcher keeps its lines, too
    bool missing;     // its file couldn't be read when it was made
    atomic_bool told; // messages have changed the lines since its patcher began
    bool held;        // see shared_isheld
} text;

static zubclass* text_class;

// The caller frees the copy, which is null when no handle could be made. It has no null character
// at its end: go by its size, or terminate it first as text_appendlines does.
static sysmem_handle text_gettext(void* owner) {
    text* x = owner;
    sysmem_handle copy = sysmem_newhandle(0);
    systhread_mutex_lock(x->lock);
    if (copy)
        sysmem_ptrandhand(*x->lines, copy, sysmem_handlesize(x->lines));
    systhread_mutex_unlock(x->lock);
    return copy;
}

// Replaces the lines and the file's name under one hold of the lock. `file` is null for a text
// that no file holds.
static void text_put(text* x, const char* characters, long length, symbol* file) {
    systhread_mutex_lock(x->lock);
    sysmem_resizehandle(x->lines, 0);
    // An empty text skips the copying, so a length of 0 is no failure.
    long failed = length && sysmem_ptrandhand(characters, x->lines, (uint64_t)length);
    x->file = file;
    systhread_mutex_unlock(x->lock);
    if (failed)
        object_error(x, "out of memory");
}

// Runs from the queue element in `changed.tells`, and directly at the end of text_settext.
static void text_tellchange(text* x) {
    contents_tellchange(&x->contents, change_take(&x->changed));
}

static void text_settext(void* owner, const char* characters, long length, symbol* file) {
    text* x = owner;
    // Once true it stays true here. What is read while the patcher loads doesn't count.
    x->told |= file && !eventcontext_isloading(); // else it was typed
    text_put(x, characters, length, file);
    change_note(&x->changed);
    text_tellchange(x);
}

// Lines that were appended since the editor showed `old` follow what was typed.
static void text_merge(void* owner, const char* old, const char* typed, long length) {
    // Say the editor showed "a\nb", "append" then added "c", and "a\nx" was typed. Now the lines
    // are "a\nb\nc\n". They begin with the old three characters and a '\n' follows, so the result
    // is "a\nx", a '\n' and then "c\n".
    sysmem_handle now = text_gettext(owner), whole = sysmem_newhandle(0);
    uint64_t before = strlen(old);
    bool open = before && old[before - 1] != '\n'; // "append" has ended that line
    if (now && whole && sysmem_handlesize(now) > before && !memcmp(*now, old, before) &&
        (!open || (*now)[before] == '\n') && !sysmem_ptrandhand(typed, whole, (uint64_t)length)) {
        if (length && typed[length - 1] != '\n')
            sysmem_ptrandhand("\n", whole, 1);
        // Adds 1 when the old text had an open last line: the '\n' that "append" put there was its
        // end, and copying it too would leave an empty line.
        before += open;
        sysmem_ptrandhand(*now + before, whole, sysmem_handlesize(now) - before);
        text_settext(owner, *whole, (long)sysmem_handlesize(whole), NULL);
    } else {
        // The lines no longer begin with what the editor showed, nothing was added, or memory ran
        // out: what was typed replaces them all.
        text_settext(owner, typed, length, NULL);
    }
    if (now)
        sysmem_freehandle(now);
    if (whole)
        sysmem_freehandle(whole);
}

static void text_told(text* x) {
    x->told |= !eventcontext_isloading();
    change_note(&x->changed);
}

// Its contents came back with it: what its patcher sends when it begins leaves them.
static void text_holdshared(text* x, long held) {
    // Only 2 holds the lines; another value lets go of them again. "clear", "append" and "read"
    // hand this flag to their checks.
    x->held = held == 2;
}

// Without a file the patcher saves an empty "lines" entry, and text_new takes that as it is when
// the box is opened again, even if its argument names a file.
static void text_clear(text* x) {
    if (shared_refuses(x, &x->held, "clear", 0, NULL))
        return;
    text_put(x, "", 0, NULL);
    text_told(x);
}

static void text_append(text* x, symbol* selector, long argc, atom* argv) {
    if (shared_refuses(x, &x->held, "append", argc, argv))
        return;
    // The message becomes text before the lock is taken, so that others wait only for the copying.
    atombuf* atoms = atombuf_new(argc, argv);
    sysmem_handle line = sysmem_newhandle(0);
    long size = 0;
    if (atoms && line &&
        !atombuf_totext_flags(atoms, line, &size,
                              ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI | ATOMTEXT_EXACT)) {
        systhread_mutex_lock(x->lock);
        uint64_t length = sysmem_handlesize(x->lines);
        // A text from a file or the editor may end without '\n'. Its last line is ended first,
        // else "b" appended to "a" would give "ab".
        if (length && (*x->lines)[length - 1] != '\n')
            sysmem_ptrandhand("\n", x->lines, 1);
        sysmem_ptrandhand(*line, x->lines, (uint64_t)size);
        sysmem_ptrandhand("\n", x->lines, 1);
        // The file doesn't have the new line, so from here on the lines themselves are saved.
        x->file = NULL;
        systhread_mutex_unlock(x->lock);
        text_told(x);
    }
    if (line)
        sysmem_freehandle(line);
    if (atoms)
        atombuf_free(atoms);
}

// --- Sending

// From *at to the end of the line; moves behind it. An empty line sends nothing.
static void text_sendline(text* x, char** at, char* end) {
    char* start = *at;
    char* stop = memchr(start, '\n', (size_t)(end - start));
    *at = stop ? stop + 1 : end;
    atombuf* atoms = atombuf_new(0, NULL);
    // *at is behind the line already, so the loop in text_bang gets on even when memory runs out.
    if (!atoms)
        return;
    atombuf_text_flags(&atoms, &start, (stop ? stop : end) - start,
                       ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI);
    for (long i = 0; i < atoms->count; ++i)
        atom_marktotext(atoms->atoms + i);
    // The outlet takes a short: of 40000 atoms the first 32767 are sent, where a mere cast would
    // make the count negative.
    if (atoms->count)
        outlet_atoms(x->out, (short)(atoms->count < INT16_MAX ? atoms->count : INT16_MAX),
                     atoms->atoms);
    atombuf_free(atoms);
}

// Skips number - 1 line ends in a copy. For 2 in "a\nb\nc" the loop runs once and stops at "b".
static void text_line(text* x, long number) {
    sysmem_handle lines = text_gettext(x);
    if (!lines)
        return;
    char *at = *lines, *end = at + sysmem_handlesize(lines);
    for (; at < end && number > 1; --number) {
        char* stop = memchr(at, '\n', (size_t)(end - at));
        at = stop ? stop + 1 : end;
    }
    // A number behind the last line leaves `at` at the end, and 0 or less never equals 1: both
    // send nothing. A '\n' at the very end begins no further line.
    if (at < end && number == 1)
        text_sendline(x, &at, end);
    sysmem_freehandle(lines);
}

// The copy is made once: a receiver that sends "append" or "clear" back changes the box, but not
// what this bang still sends.
static void text_bang(text* x) {
    sysmem_handle lines = text_gettext(x);
    if (!lines)
        return;
    outlet_send sends;
    outlet_sends_begin(&sends, x->out);
    // `sends.from` is looked at before each line, and behind the loop x isn't used any more. Keep
    // it so when adding code here.
    for (char *at = *lines, *end = at + sysmem_handlesize(lines); at < end && sends.from;)
        text_sendline(x, &at, end);
    outlet_sends_end(&sends);
    sysmem_freehandle(lines);
}

// --- Files

static void text_doread(text* x, symbol* name, long argc, atom* argv) {
    contents_read(&x->contents, name);
}

// Whether it may read is settled at once; the file itself is left to defer, away from the
// scheduler's thread.
static void text_read(text* x, symbol* name) {
    if (!contents_refusesfile(x, &x->held, name))
        defer(x, (method)text_doread, name, 0, NULL);
}

// `name` is empty when "write" comes without an argument, so `written` is taken from x->file.
// text_appendtodictionary compares these two.
static void text_dowrite(text* x, symbol* name, long argc, atom* argv) {
    if (contents_write(&x->contents, name))
        x->written = x->file;
}

static void text_write(text* x, symbol* name) {
    defer(x, (method)text_dowrite, name, 0, NULL);
}

static void text_dblclick(text* x) {
    contents_edit(&x->contents, "Text");
}

static void text_edclose(text* x, char** characters, long length, void* editor) {
    contents_edclose(&x->contents, characters, length);
}

static long text_taketext(text* x) {
    return contents_taketext(&x->contents);
}

// Saving in the editor counts as writing, as in text_dowrite.
static void text_eddidsave(text* x, const char* filename, long path) {
    if (contents_eddidsave(&x->contents, filename, (t_pathid)path))
        x->written = x->file;
}

static void text_appendlines(text* x, _dictionary* d, const char* key) {
    sysmem_handle lines = text_gettext(x);
    if (!lines)
        return;
    // The dictionary takes a C string, and the copy has no end of its own.
    sysmem_nullterminatehandle(lines);
    dictionary_appendstring(d, gensym(key), *lines);
    sysmem_freehandle(lines);
}

// With a file, its name is saved, and the lines go along as "spare" if this box wrote that file
// last. text_new falls back on them when the file can't be read. Without a file, the lines are
// saved as "lines".
static void text_appendtodictionary(text* x, _dictionary* d) {
    // Read once: a message on another thread may set it to null between the test and the use.
    symbol* file = x->file;
    if (file) {
        dictionary_appendsym(d, gensym("file"), jpatcher_savename(file));
        if (file == x->written)
            text_appendlines(x, d, "spare");
        return;
    }
    text_appendlines(x, d, "lines");
    contents_appendknown(&x->contents, d);
}

// Unlike text_appendtodictionary it gives the lines and the file together. "told" and "missing"
// are there or not: whoever takes them looks for the entry, not at its value.
static void text_appendall(text* x, _dictionary* d) {
    text_appendlines(x, d, "lines");
    if (x->file)
        dictionary_appendsym(d, gensym("file"), x->file);
    if (x->told)
        dictionary_appendlong(d, gensym("told"), 1);
    if (x->missing)
        dictionary_appendlong(d, gensym("missing"), 1);
}

// Without a "lines" entry the box stays as it is. `file` may be null, for lines that no file
// holds.
static void text_takeall(text* x, _dictionary* d, symbol* file) {
    const char* lines = NULL;
    if (dictionary_getstring(d, gensym("lines"), &lines))
        return;
    text_put(x, lines, (long)strlen(lines), file);
    x->told |= dictionary_hasentry(d, gensym("told"));
}

// An edit makes the box anew. Its file may be gone by now, or hold something else.
static void text_appendprogress(text* x, _dictionary* d) {
    // A box without a file has its lines saved by text_appendtodictionary already.
    if (x->file)
        text_appendall(x, d);
}

// Unless it has other contents now.
static void text_takeprogress(text* x, _dictionary* d) {
    symbol* file = NULL;
    dictionary_getsym(d, gensym("file"), &file);
    bool back = !x->missing && dictionary_hasentry(d, gensym("missing")); // it has its file again
    // The old lines return if this box failed to read its file, or has the same one as before,
    // even if that has changed on disk. If another file was typed and could be read, its contents
    // stay.
    if (x->file && !back && (x->missing || x->file == file))
        text_takeall(x, d, file);
}

// The patcher around it is read anew from its file.
static void text_appendtold(text* x, _dictionary* d) {
    // Lines that no message has changed come back by way of text_new.
    if (x->told)
        text_appendall(x, d);
}

static void text_taketold(text* x, _dictionary* d) {
    symbol* file = NULL;
    dictionary_getsym(d, gensym("file"), &file);
    text_takeall(x, d, file);
}

static void text_fileusage(text* x, void* collector) {
    if (x->file)
        fileusage_addfile(collector, 0, x->file->name, 0);
}

// --- Life

static void text_assist(text* x, void* box, long kind, long index, char* characters) {
    strncpy_zero(characters, kind == ASSIST_INLET ? "Bang Sends All Lines" : "Lines as Messages",
                 512);
}

// Also frees a box that text_new gave up halfway, hence the tests for null. `contents` goes first,
// while the lines and the lock that its callbacks use are still there.
static void text_free(text* x) {
    contents_free(&x->contents);
    if (x->changed.tells)
        qelem_free(x->changed.tells);
    if (x->lines)
        sysmem_freehandle(x->lines);
    if (x->lock)
        systhread_mutex_free(x->lock);
}

static void* text_new(symbol* selector, long argc, atom* argv) {
    text* x = object_alloc(text_class);
    if (!x)
        return NULL;
    x->out = outlet_new(x, NULL);
    x->lines = sysmem_newhandle(0);
    systhread_mutex_new(&x->lock, 0);
    x->changed.tells = qelem_new(x, (method)text_tellchange);
    // Has to come before the check below: object_free leads to text_free, which frees `contents`
    // in any case.
    contents_init(&x->contents, x, text_gettext, text_settext);
    x->contents.merge = text_merge;
    if (!x->changed.tells || !x->lines || !x->lock) {
        object_free(x);
        return NULL;
    }
    symbol *file = NULL, *saved = NULL;
    const char *lines = NULL, *name = NULL, *spare = NULL;
    atom_arg_getsym(&file, 0, argc, argv);
    _dictionary* d = contents_saved("text");
    if (d) {
        dictionary_getstring(d, gensym("lines"), &lines);
        dictionary_getstring(d, gensym("spare"), &spare);
        if (!dictionary_getstring(d, gensym("file"), &name)) // "$1" would be no symbol
            saved = gensym(name);
    }
    // Whoever types a file's name behind "text" wants that file.
    bool typed = contents_arenamedanew();
    x->contents.own = file && *file->name ? file : NULL;
    x->contents.file = &x->file;
    // Saved lines win over a file, even empty ones. The exception is a box typed anew with a
    // file's name and empty lines: it reads that file.
    if (lines && (*lines || !typed || !file)) {
        text_put(x, lines, (long)strlen(lines), NULL);
        if (!typed)
            contents_begankept(&x->contents, d);
        // text_put has just made it null, so a name here was set by contents_begankept, which can
        // reach it through contents.file.
        if (x->file) // else the box would keep them for a file that holds others by then
            dictionary_deleteentry(d, gensym("lines"));
    } else {
        // If "b.txt" was saved and the argument is "a.txt", opening the patcher gives "b.txt",
        // while typing the box anew gives "a.txt".
        symbol* wanted = saved && (!typed || !file) ? saved : file;
        if (wanted && *wanted->name) {
            x->file = wanted; // also when it is missing today
            x->missing = !contents_read(&x->contents, wanted);
            // The spare lines stand in for a missing file and keep its name. `written` is set
            // either way, so that the next save has a spare again.
            if (spare && !typed) {
                if (x->missing)
                    text_put(x, spare, (long)strlen(spare), wanted);
                x->written = x->file;
            }
            if (spare) // else the box would keep it for ever
                dictionary_deleteentry(d, gensym("spare"));
        }
    }
    // Comes last, as reading a file above may have gone through text_settext.
    x->told = false;
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        class_new("text", (method)text_new, (method)text_free, sizeof(text), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)text_bang, "bang", 0);
    class_addmethod(c, (method)text_line, "line", ATYPE_LONG, 0);
    class_addmethod(c, (method)text_clear, "clear", 0);
    class_addmethod(c, (method)text_append, "append", ATYPE_GIMME, 0);
    class_addmethod(c, (method)text_read, "read", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)text_write, "write", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)text_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_edclose, "edclose", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_taketext, "taketext", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_eddidsave, "eddidsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_appendtodictionary, "appendtodictionary", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_taketold, "taketold", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)text_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    // text_new allocates from this class, so it is set before a box can be made.
    text_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
