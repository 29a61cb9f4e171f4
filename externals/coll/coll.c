// coll: lists, each under a number or a name.
//
// A key sends its list; "store" KEY LIST keeps one, as does a list that begins with a number;
// "remove" KEY forgets it, "dump" sends them all.
// Objects with the same name share their lists.
#include "../contents.h"
#include "../shared.h"

typedef struct cell {
    uint64_t key;
    collrow* row; // null: free
    linklistelem* place;
} cell;

// What colls of one name share, with an index of the rows by their keys: open addressing, at most
// half full.
typedef struct rows {
    colldata data;
    cell* cells;
    uint64_t mask;
    uint64_t shift;
    change changed;        // the colls are told
    sharing sharing;       // by colls
    _Atomic(symbol*) file; // that holds the same rows, or null
    symbol* own;           // the file of their name, once it was read
    bool emptied;          // there were some: that file doesn't bring them back
    atomic_bool told;      // messages have changed the rows since the patcher's file was read
    bool typed;            // people have, or an edit has brought them back
} rows;

typedef struct coll {
    object ob;
    outlet* values;
    outlet* keys;
    rows* rows;
    contents contents;
    bool first; // nobody had its rows before
    bool held;  // see shared_isheld
    bool opens; // in a part that was read from its file again
    char embed;
} coll;

static zubclass* rows_class;
static zubclass* coll_class;

// --- The rows. Call all of these with the lock held.

static long row_kind(const atom* key) {
    return key->type == ATYPE_SYM ? COLLROW_SYMBOL : COLLROW_LONG;
}

static uint64_t row_word(const collrow* r) {
    return r->kind == COLLROW_SYMBOL ? (uint64_t)r->key : (uint64_t)r->index;
}

// The key's cell, or the free one where it belongs.
static cell* rows_find(rows* x, long kind, uint64_t key) {
    uint64_t i = key * 0x9e3779b97f4a7c15 >> x->shift;
    while (x->cells[i].row && (x->cells[i].key != key || x->cells[i].row->kind != kind))
        i = (i + 1) & x->mask;
    return x->cells + i;
}

static cell* rows_findatom(rows* x, const atom* key) {
    return rows_find(x, row_kind(key),
                     key->type == ATYPE_SYM ? (uint64_t)key->value.as_sym
                                            : (uint64_t)atom_getlong(key));
}

static bool rows_grow(rows* x) {
    uint64_t size = x->cells ? 2 * (x->mask + 1) : 16;
    cell* cells = sysmem_newptrclear(size * sizeof(cell));
    if (!cells)
        return false;
    if (x->cells)
        sysmem_freeptr(x->cells);
    x->cells = cells;
    x->mask = size - 1;
    x->shift = 64 - (uint64_t)__builtin_ctzll(size);
    for (linklistelem* e = x->data.rows->head; e; e = e->next) {
        collrow* r = e->thing;
        *rows_find(x, r->kind, row_word(r)) = (cell){row_word(r), r, e};
    }
    return true;
}

// A known key keeps its place. False when memory runs out: nothing has changed then. Lists with
// objects are left out, as these end with the message or the file that brought them.
static bool rows_store(rows* x, const atom* key, long count, const atom* values) {
    for (long i = 0; i < count; ++i)
        if (values[i].type == ATYPE_OBJ)
            return true;
    collrow* r = sysmem_newptr(offsetof(collrow, atoms) + (uint64_t)count * sizeof(atom));
    if (!r)
        return false;
    x->file = NULL;
    r->count = count;
    r->kind = (int16_t)row_kind(key);
    r->index = r->kind == COLLROW_LONG ? atom_getlong(key) : 0;
    r->key = r->kind == COLLROW_SYMBOL ? key->value.as_sym : NULL;
    memcpy(r->atoms, values, (size_t)count * sizeof(atom));
    for (long i = 0; i < count; ++i)
        atom_marktotext(r->atoms + i);

    cell* c = rows_findatom(x, key);
    if (c->row) {
        sysmem_freeptr(c->row);
        c->row = c->place->thing = r;
        return true;
    }
    if (2 * ((uint64_t)x->data.rows->count + 1) > x->mask && !rows_grow(x)) {
        sysmem_freeptr(r);
        return false;
    }
    if (linklist_append(x->data.rows, r) < 0) {
        sysmem_freeptr(r);
        return false;
    }
    *rows_findatom(x, key) = (cell){row_word(r), r, x->data.rows->tail};
    return true;
}

static bool rows_remove(rows* x, const atom* key) {
    cell* c = rows_findatom(x, key);
    if (!c->row)
        return false;
    x->file = NULL;
    x->emptied = true;
    sysmem_freeptr(c->row);
    linklist_chuckptr(x->data.rows, c->place);
    // What stands behind and would be found through this cell moves up.
    uint64_t hole = (uint64_t)(c - x->cells);
    for (uint64_t i = (hole + 1) & x->mask; x->cells[i].row; i = (i + 1) & x->mask) {
        uint64_t home = x->cells[i].key * 0x9e3779b97f4a7c15 >> x->shift;
        if (((i - home) & x->mask) >= ((i - hole) & x->mask)) {
            x->cells[hole] = x->cells[i];
            hole = i;
        }
    }
    x->cells[hole].row = NULL;
    return true;
}

static void rows_clear(rows* x) {
    x->file = NULL;
    x->emptied |= x->data.rows->count > 0;
    linklist_clear(x->data.rows);
    memset(x->cells, 0, (x->mask + 1) * sizeof(cell));
}

// The data of the notice is there when it was no edit, but belongs to opening a document.
static void rows_wasmodified(rows* x) {
    object_notify(x, common_sym(modified), change_take(&x->changed) ? NULL : x);
}

static void rows_free(rows* x) {
    shared_free(x);
    if (x->changed.tells)
        qelem_free(x->changed.tells);
    if (x->data.rows)
        freeobject(x->data.rows);
    if (x->data.lock)
        systhread_mutex_free(x->data.lock);
    if (x->cells)
        sysmem_freeptr(x->cells);
}

static rows* rows_new(void) {
    rows* x = object_alloc(rows_class);
    if (!x)
        return NULL;
    x->data.rows = linklist_new();
    systhread_mutex_new(&x->data.lock, 0);
    x->changed.tells = qelem_new(x, (method)rows_wasmodified);
    if (!x->data.rows || !x->data.lock || !x->changed.tells || !rows_grow(x)) {
        object_free(x);
        return NULL;
    }
    linklist_flags(x->data.rows, KFLAG_MEMORY);
    linklist_readonly(x->data.rows, 1); // the lock is ours
    return x;
}

// --- Rows as atoms: each key, then the number of its values, then these

static long rows_count(rows* x) {
    long count = 0;
    for (linklistelem* e = x->data.rows->head; e; e = e->next)
        count += 2 + ((collrow*)e->thing)->count;
    return count;
}

static void row_getkey(const collrow* r, atom* key) {
    if (r->kind == COLLROW_SYMBOL)
        atom_setsym(key, r->key);
    else
        atom_setlong(key, r->index);
}

// Null when there are no rows.
static atombuf* rows_copy(rows* x) {
    systhread_mutex_lock(x->data.lock);
    atombuf* all = x->data.rows->count ? atombuf_new(rows_count(x), NULL) : NULL;
    atom* to = all ? all->atoms : NULL;
    for (linklistelem* e = x->data.rows->head; to && e; e = e->next) {
        collrow* r = e->thing;
        row_getkey(r, to);
        atom_setlong(to + 1, r->count);
        memcpy(to + 2, r->atoms, (size_t)r->count * sizeof(atom));
        to += 2 + r->count;
    }
    systhread_mutex_unlock(x->data.lock);
    return all;
}

// --- Messages

static void coll_told(coll* x) {
    if (!eventcontext_isloading())
        x->rows->told = true;
    contents_notechange(&x->contents, &x->rows->changed);
}

// The rows were changed, by this coll or by another.
static void coll_notify(coll* x, symbol* name, symbol* message, void* sender, void* data) {
    if (sender == x->rows && message == common_sym(modified))
        contents_tellchange(&x->contents, !data);
}

static void coll_store(coll* x, symbol* selector, long argc, atom* argv) {
    if (argc < 1 || shared_refuses(x, &x->held, "store", argc, argv))
        return;
    systhread_mutex_lock(x->rows->data.lock);
    bool stored = rows_store(x->rows, argv, argc - 1, argv + 1);
    systhread_mutex_unlock(x->rows->data.lock);
    if (stored)
        coll_told(x);
    else
        object_error(x, "out of memory");
}

static void coll_remove(coll* x, symbol* selector, long argc, atom* argv) {
    if (argc < 1 || shared_refuses(x, &x->held, "remove", argc, argv))
        return;
    systhread_mutex_lock(x->rows->data.lock);
    bool removed = rows_remove(x->rows, argv);
    systhread_mutex_unlock(x->rows->data.lock);
    if (removed)
        coll_told(x);
}

static void coll_clear(coll* x) {
    if (shared_refuses(x, &x->held, "clear", 0, NULL))
        return;
    systhread_mutex_lock(x->rows->data.lock);
    rows_clear(x->rows);
    systhread_mutex_unlock(x->rows->data.lock);
    coll_told(x);
}

// The key leaves first. False when a receiver freed the coll.
static bool coll_sendrow(coll* x, atom* key, long count, atom* values) {
    outlet_send sends;
    outlet_sends_begin(&sends, x->values);
    outlet_atoms(x->keys, 1, key);
    if (sends.from)
        outlet_atoms(x->values, (short)(count < INT16_MAX ? count : INT16_MAX), values);
    bool there = sends.from != NULL;
    outlet_sends_end(&sends);
    return there;
}

static void coll_send(coll* x, atom* key) {
    atom few[32], *values = NULL;
    long count = 0;
    systhread_mutex_lock(x->rows->data.lock);
    collrow* r = rows_findatom(x->rows, key)->row;
    if (r && (values = atom_dynamic_start(few, 32, r->count))) {
        count = r->count;
        memcpy(values, r->atoms, (size_t)count * sizeof(atom));
    }
    systhread_mutex_unlock(x->rows->data.lock);
    if (!values)
        return;
    coll_sendrow(x, key, count, values);
    atom_dynamic_end(few, values);
}

static void coll_int(coll* x, long key) {
    atom a;
    atom_setlong(&a, key);
    coll_send(x, &a);
}

static void coll_float(coll* x, double key) {
    atom a;
    atom_setfloat(&a, key);
    coll_int(x, atom_getlong(&a));
}

static void coll_symbol(coll* x, symbol* key) {
    atom a;
    atom_setsym(&a, key);
    coll_send(x, &a);
}

// "1 a b c" is stored. A word with more behind it may be a message that somebody misspelt.
static void coll_list(coll* x, symbol* selector, long argc, atom* argv) {
    if (argc > 1)
        coll_store(x, NULL, argc, argv);
    else if (argc == 1)
        coll_send(x, argv);
}

static void coll_anything(coll* x, symbol* key, long argc, atom* argv) {
    if (argc > 0)
        object_error(x, "doesn't understand \"%s\" with a list: \"store %s\" keeps it", key->name,
                     key->name);
    else
        coll_symbol(x, key);
}

static void coll_dump(coll* x) {
    atombuf* all = rows_copy(x->rows);
    if (!all)
        return;
    atom* end = all->atoms + all->count;
    for (atom* at = all->atoms; at < end; at += 2 + at[1].value.as_long)
        if (!coll_sendrow(x, at, at[1].value.as_long, at + 2))
            break;
    atombuf_free(all);
}

// --- As a text: a line of KEY, VALUES; for each row

static sysmem_handle coll_gettext(void* owner) {
    coll* x = owner;
    atombuf* all = rows_copy(x->rows);
    sysmem_handle text = sysmem_newhandle(0);
    if (!all || !text)
        return text;
    atom* end = all->atoms + all->count;
    long count = all->count; // a comma takes the place of each count, and a semicolon is new
    for (atom* at = all->atoms; at < end; at += 2 + at[1].value.as_long)
        ++count;
    atombuf* lines = atombuf_new(count, NULL);
    atom* to = lines ? lines->atoms : NULL;
    for (atom* at = all->atoms; to && at < end; at += 2 + at[1].value.as_long) {
        *to++ = at[0];
        *to++ = (atom){.type = ATYPE_COMMA};
        memcpy(to, at + 2, (size_t)at[1].value.as_long * sizeof(atom));
        to += at[1].value.as_long;
        *to++ = (atom){.type = ATYPE_SEMI};
    }
    long size = 0;
    if (lines) {
        if (!atombuf_totext_flags(lines, text, &size, ATOMTEXT_EXACT))
            sysmem_resizehandle(text, (uint64_t)size);
        atombuf_free(lines);
    }
    atombuf_free(all);
    return text;
}

// In place of the rows that there are. A line without a comma is a list whose key is its first
// word. `file`: where the text was read, or null.
static void rows_settext(rows* x, const char* text, long length, symbol* file) {
    atombuf* lines = atombuf_new(0, NULL);
    char* from = (char*)text;
    if (!lines)
        return;
    atombuf_text(&lines, &from, length);
    systhread_mutex_lock(x->data.lock);
    rows_clear(x);
    for (long start = 0, i = 0; i <= lines->count; ++i) {
        if (i < lines->count && lines->atoms[i].type != ATYPE_SEMI)
            continue;
        atom* key = lines->atoms + start;
        long values = start + 1;
        if (values < i && lines->atoms[values].type == ATYPE_COMMA)
            ++values;
        if (start < i)
            atom_marktotext(key);
        if (start < i && key->type <= ATYPE_SYM)
            rows_store(x, key, i > values ? i - values : 0, lines->atoms + values);
        start = i + 1;
    }
    x->file = file;
    systhread_mutex_unlock(x->data.lock);
    atombuf_free(lines);
}

static void coll_settext(void* owner, const char* text, long length, symbol* file) {
    coll* x = owner;
    rows_settext(x->rows, text, length, file);
    x->rows->typed |= !file && !eventcontext_isloading();
    contents_notechange(&x->contents, &x->rows->changed);
    rows_wasmodified(x->rows);
}

static bool same_row(const collrow* a, const collrow* b) {
    bool same = a && b && a->count == b->count;
    for (long i = 0; same && i < a->count; ++i)
        same = atom_equal(a->atoms + i, b->atoms + i);
    return same;
}

// Whether the second only lacks rows of the first, or has more behind them.
static bool rows_keeporder(rows* before, rows* after) {
    linklistelem* e = after->data.rows->head;
    for (linklistelem* b = before->data.rows->head; b; b = b->next) {
        const collrow *old = b->thing, *now = e ? e->thing : NULL;
        if (!rows_find(after, old->kind, row_word(old))->row)
            continue;
        if (old->kind != now->kind || row_word(old) != row_word(now))
            return false;
        e = e->next;
    }
    return true;
}

// As they stand in `like`, the others behind them.
static void rows_order(rows* x, rows* like) {
    collrow** all = sysmem_newptr((uint64_t)(x->data.rows->count + 1) * sizeof(collrow*));
    collrow** to = all;
    if (!all)
        return;
    for (linklistelem* e = like->data.rows->head; e; e = e->next) {
        const collrow* row = e->thing;
        *to = rows_find(x, row->kind, row_word(row))->row;
        to += *to != NULL;
    }
    for (linklistelem* e = x->data.rows->head; e; e = e->next) {
        collrow* row = e->thing;
        if (!rows_find(like, row->kind, row_word(row))->row)
            *to++ = row;
    }
    to = all;
    for (linklistelem* e = x->data.rows->head; e; e = e->next) {
        collrow* row = *to++;
        e->thing = row;
        rows_find(x, row->kind, row_word(row))->place = e;
    }
    x->file = NULL;
    sysmem_freeptr(all);
}

// What the second has in place of the first, and nothing else.
static void rows_merge(rows* x, rows* before, rows* after) {
    atom key;
    systhread_mutex_lock(x->data.lock);
    for (linklistelem* e = before->data.rows->head; e; e = e->next) {
        row_getkey(e->thing, &key);
        if (!rows_findatom(after, &key)->row)
            rows_remove(x, &key);
    }
    for (linklistelem* e = after->data.rows->head; e; e = e->next) {
        const collrow* row = e->thing;
        row_getkey(row, &key);
        if (!same_row(rows_findatom(before, &key)->row, row))
            rows_store(x, &key, row->count, row->atoms);
    }
    if (!rows_keeporder(before, after))
        rows_order(x, after);
    systhread_mutex_unlock(x->data.lock);
}

static void coll_merge(void* owner, const char* old, const char* text, long length) {
    coll* x = owner;
    rows *before = rows_new(), *after = rows_new();
    if (before && after) {
        rows_settext(before, old, (long)strlen(old), NULL);
        rows_settext(after, text, length, NULL);
        rows_merge(x->rows, before, after);
        x->rows->typed = true;
        contents_notechange(&x->contents, &x->rows->changed);
        rows_wasmodified(x->rows);
    }
    if (before)
        object_free(before);
    if (after)
        object_free(after);
}

// The rows may be those of the file of its name by now.
static void coll_knowown(coll* x) {
    if (x->contents.own && x->rows->file == x->contents.own)
        x->rows->own = x->contents.own;
}

static void coll_doread(coll* x, symbol* name, long argc, atom* argv) {
    eventcontext_watch(x); // who hears of the new rows may free it
    bool read = contents_read(&x->contents, name);
    if (eventcontext_unwatch() && read && !eventcontext_isloading())
        x->rows->told = true;
}

static void coll_read(coll* x, symbol* name) {
    if (contents_refusesfile(x, &x->held, name))
        contents_know(&x->contents, name);
    else
        defer(x, (method)coll_doread, name, 0, NULL);
}

static void coll_dowrite(coll* x, symbol* name, long argc, atom* argv) {
    if (contents_write(&x->contents, name))
        coll_knowown(x);
}

static void coll_write(coll* x, symbol* name) {
    defer(x, (method)coll_dowrite, name, 0, NULL);
}

static void coll_dblclick(coll* x) {
    contents_edit(&x->contents, x->rows->data.name ? x->rows->data.name->name : "coll");
}

static void coll_edclose(coll* x, char** text, long length, void* editor) {
    contents_edclose(&x->contents, text, length);
}

static long coll_taketext(coll* x) {
    return contents_taketext(&x->contents);
}

static void coll_okclose(coll* x, char* question, short* answer) {
    contents_okclose(&x->contents, answer);
}

// 0: the editor may write the file.
static long coll_edsave(coll* x, sysmem_handle text, long length, const char* filename, long path) {
    return contents_mayreplace(&x->contents, filename, (t_pathid)path) ? 0 : KERR_GENERIC;
}

static void coll_eddidsave(coll* x, const char* filename, long path) {
    if (contents_eddidsave(&x->contents, filename, (t_pathid)path))
        coll_knowown(x);
}

static long coll_isshared(coll* x) {
    return contents_isshared(&x->contents);
}

// --- Life

// What nobody has changed is read from the file of its name again, while that is there.
static bool rows_areinfile(const rows* x) {
    return x->file && x->file == x->own;
}

// The second one is in some older files.
static const char* const saved_entries[] = {"rows", "text of rows", "unedited", NULL};

static void coll_appendrows(void* owner, _dictionary* d) {
    coll* x = owner;
    atombuf* all = rows_copy(x->rows);
    if (!all)
        return;
    dictionary_appendatoms(d, gensym("rows"), all->count, all->atoms);
    if (rows_areinfile(x->rows))
        dictionary_appendlong(d, gensym("unedited"), 1);
    atombuf_free(all);
}

// Whoever wants the rows saved here means those that there are.
static long coll_setembed(coll* x, void* attribute, long count, atom* atoms) {
    bool embed = count > 0 && atom_getlong(atoms);
    if (embed && !x->embed && !eventcontext_isloading())
        x->contents.edited = SHAREDDATA_EDITED;
    x->embed = embed;
    return KERR_NONE;
}

static void append_rows(coll* x, _dictionary* d) {
    atombuf* all = rows_copy(x->rows);
    dictionary_appendatoms(d, gensym("rows"), all ? all->count : 0, all ? all->atoms : NULL);
    if (all)
        atombuf_free(all);
}

// Whether the file of its name, which it would read if it were the first one, holds other rows.
static bool coll_misses(coll* x) {
    char filename[PATH_NAME_SIZE];
    t_pathid path;
    if (!contents_hasother(&x->contents) || !places_findfile(x, x->contents.own, filename, &path))
        return false;
    return !rows_areinfile(x->rows) ||
           objectfiles_sum(filename, path) != contents_known(&x->contents)->own.sum;
}

static void coll_appendtodictionary(coll* x, _dictionary* d) {
    if (contents_appendown(&x->contents, d) || !x->embed)
        return;
    coll_appendrows(x, d);
    if (dictionary_hasentry(d, gensym("unedited")) && contents_known(&x->contents)->own.name &&
        coll_misses(x)) // another song has written them into its own
        dictionary_deleteentry(d, gensym("unedited"));
    if (x->rows->data.name && x->rows->emptied && !x->rows->data.rows->count &&
        !rows_areinfile(x->rows))
        append_rows(x, d); // none
    if (dictionary_hasentry(d, gensym("rows")) && !dictionary_hasentry(d, gensym("unedited")))
        contents_appendknown(&x->contents, d);
}

// An edit makes the box anew: what the patcher doesn't keep goes along, also that nothing is left.
static void coll_appendprogress(coll* x, _dictionary* d) {
    if (x->embed)
        return;
    shareddata_appendowner(x, x->rows->data.name, d);
    if (contents_appendown(&x->contents, d) &&
        (dictionary_hasentry(d, gensym("rows")) || contents_hasother(&x->contents)))
        return;
    append_rows(x, d);
    if (!x->rows->told && !x->rows->typed)
        dictionary_appendlong(d, gensym("as opened"), 1);
}

// The patcher around it is read anew from its file: what messages have stored stays.
static void coll_appendtold(coll* x, _dictionary* d) {
    if (x->embed && x->rows->told)
        append_rows(x, d);
}

// In place of the rows that there are. The list comes from a file, which may say anything.
static bool rows_restore(rows* x, _dictionary* d) {
    long count = 0;
    atom* atoms = NULL;
    const char* text = NULL;
    if (!d || dictionary_getatoms(d, gensym("rows"), &count, &atoms))
        return false;
    // Some older files say the same once more, with all digits.
    if (!dictionary_getstring(d, gensym("text of rows"), &text) && text) {
        rows_settext(x, text, (long)strlen(text), NULL);
        return true;
    }
    systhread_mutex_lock(x->data.lock);
    rows_clear(x);
    for (long i = 0; i + 1 < count;) {
        long values = atoms[i + 1].type == ATYPE_LONG ? atoms[i + 1].value.as_long : -1;
        if (values < 0 || values > count - i - 2)
            break;
        atom_marktotext(atoms + i);
        if (atoms[i].type <= ATYPE_SYM)
            rows_store(x, atoms + i, values, atoms + i + 2);
        i += 2 + values;
    }
    x->emptied = true;
    systhread_mutex_unlock(x->data.lock);
    return true;
}

// In place of what the file holds, unless nobody has changed what an older one held. Without rows
// in the file it was the patcher around that stored them, which doesn't begin anew.
static void coll_takeprogress(coll* x, _dictionary* d) {
    bool changed = !dictionary_hasentry(d, gensym("as opened"));
    bool filled = x->opens && x->rows->data.rows->count;
    if (!x->first && changed) // others have kept them, or have others
        shareddata_keep(x, x->rows->data.name, d, saved_entries);
    if (x->first && (changed || !filled) && rows_restore(x->rows, d))
        x->rows->told |= changed;
}

static void coll_holdshared(coll* x, long held) {
    if (held)
        x->opens = held == 1 || held == 4;
    x->rows->typed |= held == 2 && x->first && x->embed; // else coll_takeprogress knows
    x->held = held == 3 ? contents_arekept(&x->contents)
                        : shared_holds(held, !x->first, x->rows->told || x->rows->typed);
}

static void coll_taketold(coll* x, _dictionary* d) {
    coll_takeprogress(x, d);
    x->rows->told = true;
}

// The same, but rows that are as the file had them before follow the new one.
static void coll_mergetold(coll* x, _dictionary* d, _dictionary* read) {
    rows *before = rows_new(), *after = rows_new();
    if (x->first && before && after && rows_restore(after, d)) {
        rows_restore(before, read);
        rows_merge(x->rows, before, after);
        x->rows->told = true;
    } else {
        coll_taketold(x, d);
    }
    if (before)
        object_free(before);
    if (after)
        object_free(after);
}

// What the patcher keeps needs no file, unless it is read from there again.
static void coll_fileusage(coll* x, void* collector) {
    if (x->embed && !rows_areinfile(x->rows))
        return;
    if (!x->contents.place) // others had read it
        contents_know(&x->contents, x->contents.own);
    if (x->contents.place)
        fileusage_addfile(collector, 0, x->contents.place->name, 0);
}

static void coll_assist(coll* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"List of That Key", "Key"};
    strncpy_zero(text,
                 kind == ASSIST_INLET ? "Key Sends Its List, \"store\" Key List Keeps One"
                                      : outlets[index != 0],
                 512);
}

static void coll_free(coll* x) {
    contents_free(&x->contents);
    shared_leave(x, x->rows);
}

// False when there is no file of its name, or it can't be read.
static bool coll_readown(coll* x) {
    char filename[PATH_NAME_SIZE];
    t_pathid path;
    uint32_t type = CONTENTS_FILETYPE;
    symbol* name = x->rows->data.name;
    strncpy_zero(filename, name->name, sizeof filename);
    if (locatefile_extended(filename, &path, &type, &type, 1)) {
        contents_known(&x->contents)->missed = true;
        return false;
    }
    contents_read(&x->contents, name);
    x->rows->own = x->rows->file;
    return x->rows->file;
}

// What the coll begins with: `d` holds what was saved. `reads`: the file of its name, too.
static void coll_begin(coll* x, _dictionary* d, bool reads) {
    // What others have under this name already stays. Typing it leaves an empty list empty, too,
    // unless a file has that name.
    bool unedited = d && dictionary_hasentry(d, gensym("unedited"));
    if (unedited && rows_areinfile(x->rows) && !contents_hasother(&x->contents))
        return;
    long state = x->first                    ? SHAREDDATA_NEW
                 : x->rows->data.rows->count ? SHAREDDATA_FILLED
                                             : SHAREDDATA_EMPTY;
    if (state == SHAREDDATA_FILLED && d && !gensym("__newobj_old_object__")->thing &&
        !dictionary_hasentry(d, gensym("rows")) && coll_misses(x))
        shareddata_takefile(x, x->rows->data.name, state, saved_entries);
    _dictionary* saved =
        shareddata_take(x, x->rows->data.name, state, coll_appendrows, saved_entries)
            ? contents_saved("coll")
            : NULL;
    if (saved && unedited && reads && coll_readown(x))
        return;
    if ((rows_restore(x->rows, saved) && !contents_arenamedanew()) || x->rows->data.rows->count) {
        if (saved && unedited) // the file may be back tomorrow
            x->rows->own = x->rows->file = x->rows->data.name;
        else
            contents_begankept(&x->contents, saved);
        coll_knowown(x);
        return;
    }
    void* progress = NULL; // of the coll whose text was typed over
    if (!(reads && coll_readown(x)) && saved &&
        !dictionary_getdictionary(saved, gensym("progress"), &progress))
        rows_restore(x->rows, progress);
}

static void* coll_new(symbol* selector, long argc, atom* argv) {
    coll* x = object_alloc(coll_class);
    if (!x)
        return NULL;
    x->keys = outlet_new(x, NULL);
    x->values = outlet_new(x, NULL);
    x->embed = 1;

    long plain = attr_args_offset((short)argc, argv), nofile = 0;
    symbol* name = NULL;
    atom_arg_getsym(&name, 0, plain, argv);
    atom_arg_getlong(&nofile, 1, plain, argv);
    if (name && !*name->name)
        name = NULL;
    rows* made = rows_new();
    x->rows = shared_join(x, name, made);
    x->first = x->rows == made;
    contents_init(&x->contents, x, coll_gettext, coll_settext);
    if (!x->rows) {
        object_free(x);
        return NULL;
    }
    x->contents.embed = &x->embed;
    x->contents.merge = coll_merge;
    contents_share(&x->contents, &x->rows->sharing, x->rows->data.name);
    attr_args_process(x, (short)argc, argv);

    _dictionary* d = gensym("#D")->thing;
    bool reads = name && x->rows->data.name && !nofile;
    x->contents.own = reads ? x->rows->data.name : NULL;
    x->contents.file = &x->rows->file;
    coll_begin(x, d, reads);
    if (d) { // else the box would keep them for a file that holds other rows by then
        dictionary_deleteentry(d, gensym("unedited"));
        dictionary_deleteentry(d, gensym("file sum"));
    }
    return x;
}

void ext_main(void* bundle) {
    rows_class = class_new("colldata", NULL, (method)rows_free, sizeof(rows), NULL, 0);
    class_register(gensym("nobox"), rows_class);

    zubclass* c =
        class_new("coll", (method)coll_new, (method)coll_free, sizeof(coll), NULL, ATYPE_GIMME, 0);
    class_addattr(c, attr_offset_new("embed", gensym("char"), 0, NULL, (method)coll_setembed,
                                     offsetof(coll, embed)));
    class_attr_addattr_parse(c, "embed", "label", gensym("symbol"), 0,
                             "\"Save Data With Patcher\"");
    class_attr_addattr_parse(c, "embed", "category", gensym("symbol"), 0, "Storage");
    class_attr_addattr_parse(c, "embed", "style", gensym("symbol"), 0, "onoff");
    class_attr_addattr_parse(c, "embed", "default", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, "embed", "save", gensym("long"), 0, "1");

    class_addmethod(c, (method)coll_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)coll_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)coll_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)coll_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)coll_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)coll_store, "store", ATYPE_GIMME, 0);
    class_addmethod(c, (method)coll_remove, "remove", ATYPE_GIMME, 0);
    class_addmethod(c, (method)coll_clear, "clear", 0);
    class_addmethod(c, (method)coll_dump, "dump", 0);
    class_addmethod(c, (method)coll_read, "read", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)coll_write, "write", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)coll_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_edclose, "edclose", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_taketext, "taketext", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_okclose, "okclose", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_edsave, "edsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_eddidsave, "eddidsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_isshared, "isshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_appendtodictionary, "appendtodictionary", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_taketold, "taketold", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_mergetold, "mergetold", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)coll_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    coll_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
