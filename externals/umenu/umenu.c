// umenu: a menu of texts that sends the chosen one, and its number from 0.
//
// A number or a text chooses an item, "set" does so silently. "append" adds an item, "clear" takes
// them all away. With `autopopulate` the items are the files in the folder `prefix`.
#include "../boxes.h"
#include "../places.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

// Both names are symbols from gensym, so equal texts are the same pointer. An item can be copied
// freely and owns nothing that must be freed.
typedef struct item {
    symbol* text;  // as it is shown
    symbol* words; // as it leaves, written as a message; null for what came as one text
} item;

// The room in `items` isn't stored: list_add works it out from `count`. Setting `count` to 0
// empties the list and keeps the array for list_add to replace.
typedef struct itemlist {
    item* items;
    long count;
} itemlist;

// `value` is the index of the chosen item. It stays 0 when there are no items, so code that looks
// up the item compares it with the count first.
typedef struct umenu {
    _jbox box;
    outlet* index;
    outlet* text;
    systhread_mutex* lock; // guards the items and the value
    itemlist list;
    long value;
    keptvalue kept;
    qelem* changed;
    symbol* prefix; // the folder, as it was named
    symbol* place;  // the name that also leads there from other patchers
    long autopopulate;
    long depth; // levels of folders that are read
    // Null unless `autopopulate` is on and the folder was found.
    filewatcher* watcher;
    // True while the popup menu shows; umenu_paint then takes the other color for the triangle.
    bool open;
    atomic_bool told; // messages have changed the items since its patcher began
    bool held;        // see shared_isheld
    _jrgba bgcolor;
    _jrgba textcolor;
    _jrgba arrowcolor;
    _jrgba opencolor;
} umenu;

// The first two are the room left of the text and the room for the triangle at its right.
// UMENU_MOST caps a list: list_add leaves out what comes after it, and list_addfolder stops
// reading there.
enum { UMENU_TEXTLEFT = 8, UMENU_ARROWROOM = 20, UMENU_MOST = 20000 };

// How atoms become the text of an item.
enum { UMENU_TEXT = ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE | ATOM_GETTEXT_SIXDIGITS };

static zubclass* umenu_class;

// --- The items

// The main thread tells of a change.
static void umenu_tellchange(umenu* x) {
    jbox_redraw(&x->box);
    object_notify(x, common_sym(modified), NULL);
}

// Messages can arrive on other threads, where the qelem hands the redraw and the notification to
// the main thread. Callers let go of the lock first.
static void umenu_changed(umenu* x) {
    if (systhread_ismainthread())
        umenu_tellchange(x);
    else
        qelem_set(x->changed);
}

// When the list is full or memory runs out, the item is dropped and the list stays as it was. A
// list that other threads can see needs the lock; umenu_populate fills one of its own without it.
static void list_add(itemlist* l, symbol* text, symbol* words) {
    if (l->count >= UMENU_MOST)
        return;
    // The room goes 1, 3, 7, 15. With 3 items, 3 & 4 is 0, so the array grows to 2 * 3 + 1 = 7;
    // with 4 items, 4 & 5 is 4 and the next one fits. An emptied list has count 0, so it comes
    // through here too and trades its old array for one of a single item.
    if (!(l->count & (l->count + 1))) { // room for one less than a power of two is used up
        item* more = sysmem_newptr((uint64_t)(2 * l->count + 1) * sizeof(item));
        if (!more)
            return;
        if (l->items) {
            memcpy(more, l->items, (size_t)l->count * sizeof(item));
            sysmem_freeptr(l->items);
        }
        l->items = more;
    }
    l->items[l->count++] = (item){text, words};
}

// As a message is written, so that the atoms are read again as they were.
static symbol* message_of(long argc, atom* argv) {
    // Gives null when a step fails. The item then has no `words` and leaves as one symbol.
    atombuf* atoms = atombuf_new(argc, argv);
    sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    symbol* message = NULL;
    // The handle has to end in a null before gensym can read it as a string.
    if (atoms && text && !atombuf_totext_flags(atoms, text, &size, ATOMTEXT_EXACT) &&
        !sysmem_nullterminatehandle(text))
        message = gensym(*text);
    if (text)
        sysmem_freehandle(text);
    if (atoms)
        atombuf_free(atoms);
    return message;
}

// With the lock held.
static void umenu_addatoms(umenu* x, long argc, atom* argv) {
    long size = 0;
    char* text = NULL;
    // No atoms make no item, so two commas in a row in the setting `items` add nothing between
    // them.
    if (argc < 1 || atom_gettext(argc, argv, &size, &text, UMENU_TEXT))
        return;
    // One symbol "my file" and the two atoms my and file show the same text. The first gets null
    // for `words` and leaves as one symbol, the second keeps its message and leaves as two atoms.
    // A single number keeps its message too, so that it leaves as a number.
    bool whole = argc == 1 && argv->type == ATYPE_SYM;
    list_add(&x->list, gensym(text), whole ? NULL : message_of(argc, argv));
    sysmem_freeptr(text);
}

// Compares pointers, which works since both sides come from gensym. Of items with equal texts the
// first is found. Callers hold the lock.
static long umenu_find(umenu* x, symbol* text) {
    for (long i = 0; i < x->list.count; ++i)
        if (x->list.items[i].text == text)
            return i;
    return -1;
}

// Tells those for whom the items are the values of a parameter.
static void umenu_tellitems(umenu* x) {
    object_attr_touch(x, common_sym(items));
}

static void umenu_itemschanged(umenu* x) {
    // Items that come while a patcher loads don't count as told. Once set the flag stays, and
    // umenu_appendtold then hands the items on.
    x->told |= !eventcontext_isloading();
    umenu_changed(x);
    // Deferred, as "append" and "clear" may come on a thread other than the main one.
    defer(x, (method)umenu_tellitems, NULL, 0, NULL);
}

// Its contents came back with it: what its patcher sends when it begins leaves them.
static void umenu_holdshared(umenu* x, long held) {
    // Just the value 2 holds the box; another value lets go of it.
    x->held = held == 2;
}

static void umenu_append(umenu* x, symbol* selector, long argc, atom* argv) {
    if (shared_refuses(x, &x->held, "append", argc, argv))
        return;
    systhread_mutex_lock(x->lock);
    umenu_addatoms(x, argc, argv);
    systhread_mutex_unlock(x->lock);
    umenu_itemschanged(x);
}

static void umenu_clear(umenu* x) {
    if (shared_refuses(x, &x->held, "clear", 0, NULL))
        return;
    systhread_mutex_lock(x->lock);
    // Both go to 0 under one lock, so nobody who takes it sees an index without its item. The
    // array stays for list_add or umenu_free to free.
    x->list.count = x->value = 0;
    systhread_mutex_unlock(x->lock);
    umenu_itemschanged(x);
}

// In the setting `items` a comma stands between two of them. One that belongs to an item has a
// backslash before it.
static bool is_comma(const atom* a) {
    // Both kinds occur: umenu_getitems writes the separator as a symbol, while other atoms may
    // carry the comma type.
    return a->type == ATYPE_COMMA || (a->type == ATYPE_SYM && !strcmp(a->value.as_sym->name, ","));
}

static bool is_escapedcomma(const atom* a) {
    const char* name = a->type == ATYPE_SYM ? a->value.as_sym->name : "";
    // One or more backslashes and then just a comma. Reading the setting adds a backslash and
    // writing it takes one off, so an item "," travels as "\," and an item "\," as "\\,", and both
    // come back as they were.
    return *name == '\\' && !strcmp(name + strspn(name, "\\"), ",");
}

// Messages change it, and neither people nor undo.
static bool umenu_istold(umenu* x) {
    // The controller is asked on the main thread alone; a change on another thread counts as told
    // unless a patcher is loading.
    return !eventcontext_isloading() &&
           !(systhread_ismainthread() &&
             jpatchercontroller_insideedit(jpatcher_get_controller(x->box.patcher)));
}

static long umenu_setitems(umenu* x, void* attribute, long count, atom* atoms) {
    // Reports no error, though the items stay as they are.
    if (shared_refuses(x, &x->held, "items", count, atoms))
        return KERR_NONE;
    // Backslashes are taken off below, in this atombuf and not in the atoms that were passed.
    atombuf* all = atombuf_new(count, atoms);
    if (!all)
        return KERR_OUT_OF_MEMORY;
    systhread_mutex_lock(x->lock);
    x->list.count = 0;
    // Runs one step past the last atom to close the last item. With one two , three the comma at 2
    // adds two atoms from 0 and sets `start` to 3; at 4, the end, one atom from 3 is added. The
    // end is tested first, so no atom behind it is read.
    for (long start = 0, i = 0; i <= count; ++i)
        if (i == count || is_comma(all->atoms + i)) {
            umenu_addatoms(x, i - start, all->atoms + start);
            start = i + 1;
        } else if (is_escapedcomma(all->atoms + i)) {
            // The loop has already passed this atom, so the bare comma that is left belongs to the
            // item and doesn't split it.
            atom_setsym(all->atoms + i, gensym(atom_getsym(all->atoms + i)->name + 1));
        }
    // The index stays if it still has an item, even when that item's text is another one now.
    if (x->value >= x->list.count)
        x->value = 0;
    systhread_mutex_unlock(x->lock);
    atombuf_free(all);
    x->told |= umenu_istold(x);
    umenu_changed(x);
    return KERR_NONE;
}

// The atoms of an item, for sysmem_freeptr.
static atom* item_getatoms(const item* i, long* count) {
    atom* atoms = NULL;
    *count = 0;
    // An item with `words` is parsed back into its atoms; one without leaves as a single symbol,
    // whatever spaces it holds.
    if (i->words) {
        atom_setparse(count, &atoms, i->words->name);
        for (long j = 0; j < *count; ++j) // "a, b" in an older file
            atom_marktotext(atoms + j);
    } else if ((atoms = sysmem_newptr(sizeof(atom)))) {
        atom_setsym(atoms, i->text);
        *count = 1;
    }
    return atoms;
}

// Writes the items in the form umenu_setitems reads: their atoms in a row, a comma between two
// items, and a backslash before a comma that belongs to an item.
static long umenu_getitems(umenu* x, void* attribute, long* count, atom** atoms) {
    char made = 0;
    long wanted = 0, room = 0;
    atom* all = NULL;
    systhread_mutex_lock(x->lock);
    for (long i = 0; i < x->list.count; ++i) {
        long more = 0;
        atom* words = item_getatoms(x->list.items + i, &more);
        // The 1 is for the comma before the item. As `wanted` is at most `room`, 2 * room + more +
        // 1 is enough. For items of two atoms and one atom, the first makes room for 3 and uses 2;
        // the second needs 2 + 1 + 1 = 4, so the room becomes 2 * 3 + 1 + 1 = 8.
        if (wanted + more + 1 > room) {
            atom* larger = sysmem_newptr((uint64_t)(2 * room + more + 1) * sizeof(atom));
            if (larger && all)
                memcpy(larger, all, (size_t)wanted * sizeof(atom));
            if (all)
                sysmem_freeptr(all);
            all = larger;
            room = 2 * room + more + 1;
        }
        if (!all)
            break;
        if (i)
            atom_setsym(all + wanted++, gensym(","));
        for (long j = 0; j < more; ++j, ++wanted) {
            all[wanted] = words[j];
            // Commas that already have backslashes get one more as well, or umenu_setitems would
            // take off one that belongs to the item.
            if (is_comma(words + j) || is_escapedcomma(words + j)) {
                char escaped[FILE_NAME_SIZE];
                snprintf_zero(escaped, sizeof escaped, "\\%s", atom_string(words + j));
                atom_setsym(all + wanted, gensym(escaped));
            }
        }
        if (words)
            sysmem_freeptr(words);
    }
    systhread_mutex_unlock(x->lock);
    // At least one atom is asked for, even when there are no items. The count is then lowered to
    // what is wanted or what the array holds, whichever is less.
    long result = atom_alloc_array(wanted ? wanted : 1, count, atoms, &made);
    if (!result) {
        *count = wanted < *count ? wanted : *count;
        if (*count)
            memcpy(*atoms, all, (size_t)*count * sizeof(atom));
    }
    if (all)
        sysmem_freeptr(all);
    return result;
}

// Whether each item shows the very message that leaves. With the lock held.
static bool umenu_showsmessages(const umenu* x) {
    // Compares pointers. An item that came as one symbol has null for `words`, so a single such
    // item makes the answer false.
    for (long i = 0; i < x->list.count; ++i)
        if (x->list.items[i].words != x->list.items[i].text)
            return false;
    return true;
}

// Files hold each item as one text: what is shown, when its words leave one by one, as in older
// files, or else the message that leaves.
static void umenu_savetexts(umenu* x, _dictionary* d) {
    systhread_mutex_lock(x->lock);
    bool shown = umenu_showsmessages(x);
    // Items and the commas between them take turns: 3 items make 5 texts, with item i / 2 at even
    // places and commas at odd ones. With no items this would be -1, so umenu_jsave tests for that
    // before it calls.
    long count = 2 * x->list.count - 1;
    atom* texts = sysmem_newptr((uint64_t)(count + 1) * sizeof(atom));
    for (long i = 0; texts && i < count; ++i) {
        const item* each = x->list.items + i / 2;
        atom text;
        atom_setsym(&text, each->text);
        // An item that came as one symbol is written as a message here, so that its spaces don't
        // split it when umenu_readtexts parses it.
        symbol* message = each->words ? each->words : message_of(1, &text);
        atom_setsym(texts + i, i % 2 ? gensym(",") : message ? message : each->text);
    }
    systhread_mutex_unlock(x->lock);
    if (!texts)
        return;
    dictionary_appendatoms(d, common_sym(items), count, texts);
    // The entry tells umenu_readtexts which of the two forms the texts have. It is deleted in the
    // other case, as the dictionary may still hold one.
    if (shown)
        dictionary_deleteentry(d, gensym("itemsaremessages"));
    else
        dictionary_appendlong(d, gensym("itemsaremessages"), 1);
    sysmem_freeptr(texts);
}

// Runs in the constructor after the settings, when umenu_setitems has already made each text an
// item of one symbol. This gives the items their messages back. It takes no lock, since the box is
// not ready yet.
static void umenu_readtexts(umenu* x, _dictionary* d) {
    long count = 0;
    atom* texts = NULL;
    if (!dictionary_hasentry(d, gensym("itemsaremessages"))) {
        // Here the shown text is also the message, so the words leave one by one. An item ","
        // keeps null and leaves as one symbol, as a message of just a comma would have no words.
        for (long i = 0; i < x->list.count; ++i)
            if (strcmp(x->list.items[i].text->name, ","))
                x->list.items[i].words = x->list.items[i].text;
        return;
    }
    dictionary_getatoms(d, common_sym(items), &count, &texts);
    // Starts again from the texts in the file. Each is parsed as a message, and umenu_addatoms
    // decides anew whether it is one symbol or several atoms.
    x->list.count = 0;
    for (long i = 0; i < count; ++i) {
        long words = 0;
        atom* atoms = NULL;
        if (!is_comma(texts + i) && !atom_setparse(&words, &atoms, atom_getsym(texts + i)->name))
            umenu_addatoms(x, words, atoms);
        if (atoms)
            sysmem_freeptr(atoms);
    }
}

// --- Files as items

// Adds the names of a folder's files, each behind the names of the folders that lead there.
static void list_addfolder(itemlist* l, t_pathid folder, const char* way, long depth) {
    folderstate* state = path_openfolder(folder);
    uint32_t type;
    char name[FILE_NAME_SIZE], item[PATH_NAME_SIZE];
    // The recursive calls fill the same list, so the limit holds for all levels together.
    while (state && l->count < UMENU_MOST && path_foldernextfile(state, &type, name, 0)) {
        t_pathid inner;
        // A name that fills the buffer is left out, since a cut one would lead to no file. What
        // passes is short enough for the "/" that may be added below.
        if (snprintf_zero(item, sizeof item, "%s%s", way, name) >= (int)sizeof item - 1)
            continue;
        if (type != PLACES_FOLDER) {
            list_add(l, gensym(item), NULL);
        } else if (depth > 1 && !path_getpath(folder, name, &inner)) {
            strncat_zero(item, "/", sizeof item);
            list_addfolder(l, inner, item, depth - 1);
        }
    }
    if (state)
        path_closefolder(state);
}

// Until a folder is chosen, the items are the user's.
static bool umenu_listsfiles(const umenu* x) {
    return x->autopopulate && *x->prefix->name;
}

// The chosen file stays chosen.
static void umenu_populate(umenu* x) {
    t_pathid folder;
    if (!umenu_listsfiles(x))
        return;
    itemlist files = {NULL, 0}; // read without the lock: other threads don't wait for the disk
    bool found = places_findfolder(x, x->prefix->name, &folder);
    if (found) {
        x->place = places_lasting(x->prefix, folder, "", PLACES_FOLDER);
        list_addfolder(&files, folder, "", x->depth);
    }
    systhread_mutex_lock(x->lock);
    // Kept by its text, as files that come or go shift the numbers. If b.wav was item 1 and a new
    // file comes before it, `value` becomes 2; if b.wav is gone, it becomes 0.
    symbol* chosen = x->value < x->list.count ? x->list.items[x->value].text : NULL;
    itemlist old = x->list;
    x->list = files;
    long index = chosen ? umenu_find(x, chosen) : -1;
    if (chosen)
        x->value = index < 0 ? 0 : index;
    systhread_mutex_unlock(x->lock);
    // Others use the array with the lock held or copy what they need, so after the exchange nobody
    // reads the old one.
    if (old.items)
        sysmem_freeptr(old.items);
    // The exchange has happened by now, so a folder that can't be found leaves the menu empty.
    if (!found)
        object_error(x, "can't find the folder %s", x->prefix->name);
    umenu_changed(x);
    umenu_tellitems(x);
}

static void umenu_watch(umenu* x) {
    t_pathid folder;
    // The old watcher goes first, also when no new one follows because the folder is missing or
    // `autopopulate` is off.
    if (x->watcher)
        object_free(x->watcher);
    x->watcher = x->autopopulate && places_findfolder(x, x->prefix->name, &folder)
                     ? filewatcher_new(x, folder, "")
                     : NULL;
    if (x->watcher)
        filewatcher_start(x->watcher);
}

// Which file changed doesn't matter: the whole folder is read again.
static void umenu_filechanged(umenu* x, const char* name, short path) {
    umenu_populate(x);
}

static void umenu_newfolder(umenu* x, symbol* selector, long argc, atom* argv) {
    if (!(x->box.state & jboxstate_ready))
        return; // the constructor does it once
    // Watching starts before reading, so a file that comes in between still causes another
    // reading.
    umenu_watch(x);
    umenu_populate(x);
}

// With no items this gives the empty symbol and not null, so callers can read its name without a
// test.
static symbol* umenu_chosen(umenu* x) {
    systhread_mutex_lock(x->lock);
    symbol* text = x->value < x->list.count ? x->list.items[x->value].text : gensym("");
    systhread_mutex_unlock(x->lock);
    return text;
}

static long umenu_getactivename(umenu* x, void* attribute, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "s", umenu_chosen(x));
}

// Follows the chosen item. A file may name one all the same.
static long umenu_setactivename(umenu* x, void* attribute, long count, atom* atoms) {
    return KERR_GENERIC;
}

static long umenu_setprefix(umenu* x, void* attribute, long count, atom* atoms) {
    if (shared_refuses(x, &x->held, "prefix", count, atoms))
        return KERR_NONE;
    // `place` is the plain name until umenu_populate finds the folder and puts the lasting one
    // there.
    x->prefix = x->place = count > 0 ? atom_getsym(atoms) : gensym("");
    defer(x, (method)umenu_newfolder, NULL, 0, NULL);
    return KERR_NONE;
}

static long umenu_setautopopulate(umenu* x, void* attribute, long count, atom* atoms) {
    if (shared_refuses(x, &x->held, "autopopulate", count, atoms))
        return KERR_NONE;
    x->autopopulate = count > 0 && atom_getlong(atoms);
    defer(x, (method)umenu_newfolder, NULL, 0, NULL);
    return KERR_NONE;
}

static long umenu_setdepth(umenu* x, void* attribute, long count, atom* atoms) {
    if (shared_refuses(x, &x->held, "depth", count, atoms))
        return KERR_NONE;
    long depth = count > 0 ? atom_getlong(atoms) : 1;
    // Kept from 1 to 16: 0 becomes 1 and 40 becomes 16. This bounds how deep list_addfolder calls
    // itself.
    x->depth = depth < 1 ? 1 : depth > 16 ? 16 : depth;
    defer(x, (method)umenu_newfolder, NULL, 0, NULL);
    return KERR_NONE;
}

// --- Choosing

static void umenu_change(umenu* x, long index) {
    box_setsvalue(&x->kept);
    systhread_mutex_lock(x->lock);
    // An index outside the list changes nothing, and so does -1, which umenu_fromatoms gives for
    // an unknown text. The same index again causes no redraw.
    bool changes = index >= 0 && index < x->list.count && index != x->value;
    if (changes)
        x->value = index;
    systhread_mutex_unlock(x->lock);
    if (changes)
        umenu_changed(x);
}

// The path name of a file, as "read" takes it; else the item as it came.
static void umenu_sendtext(umenu* x, const item* chosen) {
    const char* folder = x->place->name;
    // The folder decides this, not `autopopulate`: with a folder named, items that were typed also
    // leave with it in front.
    if (*folder) {
        // No second separator is added: "Disk:/a" and b.wav give "Disk:/a/b.wav", while "Disk:/"
        // gives "Disk:/b.wav".
        char path[PATH_NAME_SIZE], last = folder[strlen(folder) - 1];
        snprintf_zero(path, sizeof path, "%s%s%s", folder, last == '/' || last == ':' ? "" : "/",
                      chosen->text->name);
        outlet_anything(x->text, gensym(path), 0, NULL);
        return;
    }
    long count = 0;
    atom* atoms = item_getatoms(chosen, &count);
    if (!atoms)
        return;
    // The outlet takes the count as a short, so a longer message is cut at INT16_MAX atoms.
    outlet_atoms(x->text, (short)(count < INT16_MAX ? count : INT16_MAX), atoms);
    sysmem_freeptr(atoms);
}

// The text leaves first.
static void umenu_bang(umenu* x) {
    // Item and index are copied together, so the text and the number that leave belong to each
    // other. The lock is free again before sending, as what is connected may send a message back
    // to this box.
    systhread_mutex_lock(x->lock);
    long index = x->value;
    item chosen = index < x->list.count ? x->list.items[index] : (item){NULL, NULL};
    systhread_mutex_unlock(x->lock);
    if (!chosen.text)
        return;
    outlet_send sends;
    outlet_sends_begin(&sends, x->index);
    umenu_sendtext(x, &chosen);
    // The text may have set off anything by now, so the number leaves only while `sends.from` is
    // still set.
    if (sends.from)
        outlet_int(x->index, index);
    outlet_sends_end(&sends);
}

static void umenu_loadbang(umenu* x) {
    if (box_playsvalue(x, &x->kept))
        box_playvalue(x, (method)umenu_bang);
}

// Numbers, texts, clicks and restored values end up here. An index outside the list sends nothing,
// which is how an unknown text is ignored. Choosing the same item again changes nothing but still
// sends it.
static void umenu_int(umenu* x, long index) {
    if (index < 0 || index >= x->list.count)
        return;
    umenu_change(x, index);
    umenu_bang(x);
}

static void umenu_float(umenu* x, double index) {
    atom a;
    atom_setfloat(&a, index);
    umenu_int(x, atom_getlong(&a));
}

// The item of that text, or -1.
static long umenu_fromatoms(umenu* x, long argc, atom* argv) {
    long size = 0, index = -1;
    char* text = NULL;
    // Uses the same flags as umenu_addatoms; otherwise a text would not match the item made from
    // the same atoms.
    if (argc < 1 || atom_gettext(argc, argv, &size, &text, UMENU_TEXT))
        return -1;
    systhread_mutex_lock(x->lock);
    index = umenu_find(x, gensym(text));
    systhread_mutex_unlock(x->lock);
    sysmem_freeptr(text);
    return index;
}

static void umenu_list(umenu* x, symbol* selector, long argc, atom* argv) {
    umenu_int(x, umenu_fromatoms(x, argc, argv));
}

static void umenu_anything(umenu* x, symbol* selector, long argc, atom* argv) {
    atombuf* all = box_wholemessage(selector, argc, argv);
    if (!all)
        return;
    // The first word of a text arrives as the selector, so it counts as an atom: for "red car"
    // `argc` is 1 and two atoms are looked up.
    long index = umenu_fromatoms(x, argc + 1, all->atoms);
    atombuf_free(all);
    umenu_int(x, index);
}

static void umenu_symbol(umenu* x, symbol* text) {
    atom a;
    atom_setsym(&a, text);
    umenu_list(x, NULL, 1, &a);
}

static void umenu_set(umenu* x, symbol* selector, long argc, atom* argv) {
    // A single number is an index, even if an item shows that number: "set 3" chooses item 3. Two
    // numbers are looked up as a text. With no atoms the index is -1 and nothing changes.
    if (argc == 1 && argv->type != ATYPE_SYM)
        umenu_change(x, atom_getlong(argv));
    else
        umenu_change(x, umenu_fromatoms(x, argc, argv));
}

// --- The menu

// Adds the items whose texts begin with the names of folders in `way`; deeper ones in submenus.
// Returns the first item that doesn't.
static long umenu_fill(t_jpopupmenu* menu, const item* items, long first, long count, size_t way,
                       long ticked) {
    // `way` is how many letters of the texts are already covered by outer menus. For a, d/b, d/c,
    // e with `way` 0, a is added, then d/b opens a submenu d from item 1 with `way` 2. That one
    // adds b and c, stops at e, which doesn't begin with "d/", and returns 3, where this loop goes
    // on.
    long i = first;
    while (i < count && !strncmp(items[i].text->name, items[first].text->name, way)) {
        const char* name = items[i].text->name + way;
        const char* slash = strchr(name, '/');
        // A slash at the very end opens no submenu, as nothing would stand in it.
        if (!slash || !slash[1]) {
            // Numbers in the menu are the index plus 1, in submenus too, so that 0 can mean that
            // nothing was chosen.
            jpopupmenu_additem(menu, (int)i + 1, name, NULL, i == ticked, 0, NULL);
            ++i;
            continue;
        }
        char folder[FILE_NAME_SIZE];
        size_t length = (size_t)(slash - name);
        // The size includes the null at the end, hence length + 1. A longer folder name is cut to
        // fit.
        strncpy_zero(folder, name, length < sizeof folder ? length + 1 : sizeof folder);
        t_jpopupmenu* inner = jpopupmenu_create();
        i = umenu_fill(inner, items, i, count, way + length + 1, ticked);
        jpopupmenu_addsubmenu(menu, folder, inner, 0);
        jpopupmenu_destroy(inner);
    }
    return i;
}

static void umenu_mousedown(umenu* x, void* view, _pt point, long modifiers) {
    systhread_mutex_lock(x->lock);
    long count = x->list.count, value = x->value;
    // The menu works on a copy, since messages may change the list while it is open. The 1 keeps
    // the size above 0 for an empty list.
    item* items = sysmem_newptr((uint64_t)(count + 1) * sizeof(item));
    if (items && count)
        memcpy(items, x->list.items, (size_t)count * sizeof(item));
    systhread_mutex_unlock(x->lock);
    if (!items || !count) {
        if (items)
            sysmem_freeptr(items);
        return;
    }
    t_jpopupmenu* menu = jpopupmenu_create();
    if (umenu_listsfiles(x))
        umenu_fill(menu, items, 0, count, 0, value);
    else
        for (long i = 0; i < count; ++i)
            jpopupmenu_additem(menu, (int)i + 1, items[i].text->name, NULL, i == value, 0, NULL);

    x->open = true;
    jbox_redraw(&x->box);
    eventcontext_watch(x);
    long chosen = jpopupmenu_popup_nearbox(menu, x, view, (int)value + 1);
    // Other events can run while the menu is open, so the box is touched again only if this allows
    // it. The menu and the copied items are freed either way.
    if (eventcontext_unwatch()) {
        x->open = false;
        jbox_redraw(&x->box);
        // The items may have moved meanwhile.
        systhread_mutex_lock(x->lock);
        bool there = chosen > 0 && chosen <= x->list.count &&
                     x->list.items[chosen - 1].text == items[chosen - 1].text;
        systhread_mutex_unlock(x->lock);
        // If the item still stands at its place the index is used, which also tells apart items
        // with equal texts. If it has moved it is looked up by its text, and if it is gone nothing
        // happens.
        if (there)
            umenu_int(x, chosen - 1);
        else if (chosen > 0)
            umenu_symbol(x, items[chosen - 1].text);
    }
    jpopupmenu_destroy(menu);
    sysmem_freeptr(items);
}

// --- Looks

static long umenu_oksize(umenu* x, _rect* rect, symbol* name) {
    box_fitline(x, rect, 2 * UMENU_ARROWROOM);
    return 0; // nobody else has to look at the size
}

static void umenu_paint(umenu* x, void* view) {
    _rect r;
    t_jgraphics* g = box_fill(x, view, &x->bgcolor, &r);
    if (!g)
        return;
    // In a box of 100 by 22, `right` is 92 and `top` is 8.75: the triangle goes from 84 to 92 with
    // its tip at 88, 13.25. The text gets 100 - 8 - 20 = 72.
    double right = r.width - 8, top = (r.height - 4.5) / 2;
    jgraphics_set_source_jrgba(g, x->open ? &x->opencolor : &x->arrowcolor);
    jgraphics_triangle(g, right - 8, top, right, top, right - 4, top + 4.5);
    jgraphics_fill(g);

    symbol* item = umenu_chosen(x);
    // In a list of files the box shows just the file's name: a.wav for "drums/a.wav".
    const char* slash = umenu_listsfiles(x) ? strrchr(item->name, '/') : NULL;
    t_jfont* font = jbox_createfont(x);
    t_jtextlayout* layout = jtextlayout_create();
    jtextlayout_set(layout, slash ? slash + 1 : item->name, font, UMENU_TEXTLEFT, 0,
                    r.width - UMENU_TEXTLEFT - UMENU_ARROWROOM, r.height, 1 | 32,
                    TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
    jtextlayout_settextcolor(layout, &x->textcolor);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// --- State

static long umenu_getvalueof(umenu* x, long* count, atom** atoms) {
    return atom_setformat(count, atoms, "x", (int64_t)x->value);
}

static long umenu_setvalueof(umenu* x, long count, atom* atoms) {
    // A restored value is sent as well, as if the number had come in, and one outside the list is
    // ignored.
    if (count > 0)
        umenu_int(x, atom_getlong(atoms));
    return KERR_NONE;
}

static void umenu_preset(umenu* x) {
    preset_int(x, x->value);
}

// As a parameter the box is one of its items.
static long umenu_hasrange(umenu* x) {
    // With a single item, least and greatest would both be 0, so there is a range from two items
    // on.
    return x->list.count > 1;
}

static long umenu_getrange(umenu* x, double* min, double* max) {
    *min = 0;
    *max = (double)x->list.count - 1;
    return KERR_NONE;
}

// The names stand in the order of the items, so the place of a name is the number umenu_getrange
// counts. With no items this gives an error and no array.
static long umenu_getenum(umenu* x, long* count, atom** atoms, long flag) {
    systhread_mutex_lock(x->lock);
    *count = x->list.count;
    *atoms = *count ? sysmem_newptr((uint64_t)*count * sizeof(atom)) : NULL;
    for (long i = 0; *atoms && i < *count; ++i)
        atom_setsym(*atoms + i, x->list.items[i].text);
    systhread_mutex_unlock(x->lock);
    return *atoms ? KERR_NONE : KERR_GENERIC;
}

// The names of files are read again.
static void umenu_jsave(umenu* x, _dictionary* d) {
    int64_t value = x->value;
    if (box_savesvalue(&x->kept, &value))
        dictionary_appendlong(d, common_sym(value), value);
    if (*x->prefix->name)
        dictionary_appendsym(d, gensym("prefix"), jpatcher_savename(x->place));
    else
        dictionary_deleteentry(d, gensym("prefix"));
    // The dictionary may hold an older entry, so it is deleted where nothing is written.
    if (umenu_listsfiles(x) || !x->list.count)
        dictionary_deleteentry(d, common_sym(items));
    else
        umenu_savetexts(x, d);
}

// For the same box in a patcher that is read anew from its file.
static void umenu_appendtold(umenu* x, _dictionary* d) {
    long count = 0;
    atom* items = NULL;
    // Items read from a folder aren't handed on, as the new box reads them itself.
    if (!x->told || umenu_listsfiles(x) || umenu_getitems(x, NULL, &count, &items))
        return;
    dictionary_appendatoms(d, common_sym(items), count, items);
    sysmem_freeptr(items);
}

static void umenu_taketold(umenu* x, _dictionary* d) {
    long count = 0;
    atom* items = NULL;
    if (dictionary_getatoms(d, common_sym(items), &count, &items))
        return;
    // The items come in the form umenu_getitems wrote, with its backslashes.
    umenu_setitems(x, NULL, count, items);
    umenu_tellitems(x);
    // umenu_setitems doesn't set this while a patcher loads. Without it the items would be lost
    // the next time the patcher is read anew.
    x->told = true;
}

static void umenu_fileusage(umenu* x, void* collector) {
    t_pathid folder;
    if (places_findfolder(x, x->place->name, &folder))
        fileusage_addfolder(collector, folder, 0);
}

static void umenu_assist(umenu* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"Number of the Chosen Item", "Text of the Chosen Item"};
    strncpy_zero(
        text, kind == ASSIST_INLET ? "Number or Text Chooses an Item" : outlets[index != 0], 512);
}

// Also takes a box that is half made, when the constructor couldn't get the qelem or the lock, so
// the parts are tested before they are freed.
static void umenu_free(umenu* x) {
    if (x->watcher)
        object_free(x->watcher);
    jbox_free(&x->box);
    if (x->changed)
        qelem_free(x->changed);
    if (x->list.items)
        sysmem_freeptr(x->list.items);
    if (x->lock)
        systhread_mutex_free(x->lock);
}

static void* umenu_new(symbol* name, long argc, atom* argv) {
    umenu* x = box_create(umenu_class, 0, argc, argv);
    if (!x)
        return NULL;
    // Outlets are made from right to left, so the number, made last, is at the left.
    x->text = outlet_new(x, NULL);
    x->index = intout(x);
    // These, the qelem and the lock must be there before the settings are processed, as the
    // setters below use them.
    x->prefix = x->place = gensym("");
    x->depth = 1;
    x->changed = qelem_new(x, (method)umenu_tellchange);
    systhread_mutex_new(&x->lock, 0);
    if (!x->changed || !x->lock) {
        object_free(x);
        return NULL;
    }
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    if (!dictionary_hasentry(d, gensym("boxtext"))) // else they were typed just now
        umenu_readtexts(x, d);
    umenu_watch(x);
    umenu_populate(x);
    long value;
    dictionary_getdeflong(d, common_sym(value), &value, 0);
    // Comes after the items are in place, since umenu_change ignores an index that has no item
    // yet.
    umenu_change(x, value);
    box_keepvalue(&x->kept, dictionary_hasentry(d, common_sym(value)), x->value);
    // From here on umenu_newfolder does its work when a setting changes.
    jbox_ready(&x->box);
    return x;
}

// Where `get` or `set` is null, the attribute uses the field at `offset` directly. "items" has
// both functions and no field, so it passes 0. A null `standard` gives no default.
static void umenu_addsetting(zubclass* c, const char* name, const char* label, const char* type,
                             const char* standard, method get, method set, long offset) {
    class_addattr(c, attr_offset_new(name, gensym(type), 0, get, set, offset));
    class_attr_addattr_format(c, name, "label", gensym("symbol"), 0, "z", label);
    class_attr_addattr_parse(c, name, "category", gensym("symbol"), 0, "Items");
    class_attr_addattr_parse(c, name, "save", gensym("long"), 0, "1");
    if (standard)
        class_attr_addattr_parse(c, name, "default", gensym(type), 0, standard);
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("umenu", (method)umenu_new, (method)umenu_free, sizeof(umenu),
                               boxflag_fontattr | boxflag_fixwidth, "0. 0. 100. 22.");
    box_addfontstyle(c);
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(umenu, bgcolor));
    class_addstyleattr(c, "textcolor", "Text Color", "textcolor_inverse",
                       offsetof(umenu, textcolor));
    class_addstyleattr(c, "arrowcolor", "Triangle Color", "patchlinecolor",
                       offsetof(umenu, arrowcolor));
    class_addstyleattr(c, "opencolor", "Triangle Color While Open", "color",
                       offsetof(umenu, opencolor));
    umenu_addsetting(c, "items", "Menu Items", "atom", NULL, (method)umenu_getitems,
                     (method)umenu_setitems, 0);
    class_attr_addattr_parse(c, "items", "style", gensym("symbol"), 0, "text");
    box_markbasic(c, "items");
    umenu_addsetting(c, "prefix", "Folder", "symbol", NULL, NULL, (method)umenu_setprefix,
                     offsetof(umenu, prefix));
    umenu_addsetting(c, "autopopulate", "Items Are Files in the Folder", "long", "0", NULL,
                     (method)umenu_setautopopulate, offsetof(umenu, autopopulate));
    class_attr_addattr_parse(c, "autopopulate", "style", gensym("symbol"), 0, "onoff");
    umenu_addsetting(c, "depth", "Levels of Folders", "long", "1", NULL, (method)umenu_setdepth,
                     offsetof(umenu, depth));
    const char* const filling[] = {"prefix", "autopopulate", "depth"};
    for (int i = 0; i < 3; ++i) // undo brings the old items back
        class_attr_addattr_parse(c, filling[i], "changes", gensym("symbol"), 0, "items");

    class_addattr(c, attr_offset_new("activename", gensym("symbol"),
                                     ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET,
                                     (method)umenu_getactivename, (method)umenu_setactivename, 0));
    class_attr_addattr_parse(c, "activename", "invisible", gensym("long"), 0, "1");

    class_addmethod(c, (method)umenu_bang, "bang", 0);
    class_addmethod(c, (method)umenu_loadbang, "loadbang", 0);
    class_addmethod(c, (method)umenu_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)umenu_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)umenu_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)umenu_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)umenu_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)umenu_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)umenu_append, "append", ATYPE_GIMME, 0);
    class_addmethod(c, (method)umenu_clear, "clear", 0);
    class_addmethod(c, (method)umenu_filechanged, "filechanged", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_oksize, "oksize", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_preset, "preset", 0);
    class_addmethod(c, (method)umenu_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_taketold, "taketold", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)umenu_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)box_widthargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    // The range and the names are functions, asked when needed, because the items can change while
    // the box exists.
    parameter_mappable_info range = {
        .flags = PARAMETER_STYLE_ENUM,
        .kind = PARAMETER_RANGE_FUNCTIONS,
        .first = (void*)umenu_getrange,
        .third = common_sym(items),
        .hasrange = (method)umenu_hasrange,
        .getenum = (method)umenu_getenum,
    };
    class_parameter_mappable(c, &range);
    umenu_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
