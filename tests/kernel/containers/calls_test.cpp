// What each function of the containers answers and leaves behind, also at the borders and for
// nothing.
#include "kernel/containers/atomarray.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictobj.h"
#include "kernel/containers/hashtab.h"
#include "kernel/containers/indexmap.h"
#include "kernel/containers/linklist.h"
#include "kernel/containers/quickmap.h"
#include "kernel/containers/zubstring.h"
#include "tests/support/counted.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/binbuf.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/random.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>

namespace {

// Fixture for the tests below, which hand tell_calls a path and a lambda that makes the calls. The
// containers keep plain void pointers, so letters can serve as contents that are told apart by
// address, put in order and printed by name. A test that prints letters calls name_letters first,
// which enters them in names_of_pointers.
class ContainerCalls : public ToldCalls<KernelTest> {
protected:
    // Pointers that are no objects, called by letters.
    void* a = letter('a');
    void* b = letter('b');
    void* c = letter('c');
    void* d = letter('d');
    void* e = letter('e');

    // All letters point into one static array, so the same letter gives the same address on each
    // call, and a comes before b in memory as in the alphabet. That makes ordering them with <=
    // well defined. The char must lie between 0 and 127, or the address falls outside the array;
    // 'z' is 122.
    static void* letter(char name) {
        static char room[128];
        return room + name;
    }
    void name_letters() {
        for (char each = 'a'; each <= 'z'; ++each)
            names_of_pointers()[letter(each)] = each;
    }
    // A null prints as "-", so an out parameter that was set to null can be told from one that
    // still holds its old letter.
    static std::string name(void* p) { return p ? names_of_pointers()[p] : "-"; }

    // Writes the list twice, once along next from the head and once along prev from the tail, and
    // answers one text if both agree. An item is its letter, then its flags if they aren't 0, then
    // "*" if the node is marked as removed. For c, then d with flags 4, the text is "cd4".
    static std::string text_of(_linklist* list) {
        std::string text, back;
        for (linklistelem* each = list->head; each; each = each->next)
            text += name(each->thing) + (each->flags ? std::to_string(each->flags) : "") +
                    (each->removed ? "*" : "");
        // Each item is put in front of what is there, so walking from the tail yields the same
        // order as the walk from the head.
        for (linklistelem* each = list->tail; each; each = each->prev)
            back = name(each->thing) + (each->flags ? std::to_string(each->flags) : "") +
                   (each->removed ? "*" : "") + back;
        // A broken prev link shows up here: if the tail's prev were null in the list a, b, the
        // text would be "ab, backwards b".
        return text == back ? text : text + ", backwards " + back;
    }
};

long same(void* x, void* y) {
    return x == y;
}
// Order for sorting by address. Equal pointers count as being in order, so a list that holds the
// same letter twice can still be sorted.
long not_after(void* x, void* y) {
    return x <= y;
}
// Collects what the callbacks were given. It is shared by the tests and nothing here empties it by
// itself, so calls without a clear between them add to the same text.
std::string s_seen;
// Callback for the functions that visit items. The nonzero answer at stop lets a caller that heeds
// it end there, and s_seen then shows how far the visit went.
long see(void* x, void* stop) {
    s_seen += names_of_pointers()[x];
    return x == stop;
}

// Tells each word that it gets.
zubclass* speakers() {
    // The class is made on the first call and kept in a static, so later calls answer the same
    // class instead of defining "speaker" again.
    static zubclass* const found = [] {
        zubclass* const made = class_new("speaker", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            made,
            (method) +
                [](void*, long p1, long p2, long p3, long p4, long p5, long p6, long p7) {
                    // Writing all seven words shows whether each argument arrived in its place.
                    // With 1 to 7 the text grows by "1 2 3 4 5 6 7 ".
                    for (const long each : {p1, p2, p3, p4, p5, p6, p7})
                        s_seen += std::to_string(each) + " ";
                    // Answering the last word shows that it got through and that the answer came
                    // back: 7 for the words 1 to 7, and 1 when they are sent in falling order.
                    return p7;
                },
            "say", ATYPE_CANT, 0);
        return made;
    }();
    return found;
}

} // namespace

// Runs the list functions first on null, then on one list for each lock type, then on a list of
// real objects. Within a list, each call starts from what the calls before it left, so putting a
// call in or moving one changes what the later ones tell.
TEST_F(ContainerCalls, LinkedLists) {
    tell_calls("tests/kernel/containers/calls/linklist.txt", [&] {
        name_letters();
        // Starts as a letter and not as null, so what is told after a call shows whether the call
        // cleared it, set it or left it alone.
        void* item = a;
        void* room[3] = {};
        atom atoms[3] = {};
        _linklist* found = nullptr;
        title("without a list");
        _linklist* none = nullptr;
        CALL(linklist_getsize(none));
        CALL(linklist_getindex(none, 0));
        CALL(linklist_objptr2index(none, a));
        CALL(linklist_makearray(none, room, 3));
        CALL(linklist_makeatomarray(none, 3, atoms));
        CALL(linklist_last(none, &item), item);
        CALL(linklist_next(none, a, &item), item);
        CALL(linklist_prev(none, a, &item), item);
        CALL(linklist_findfirst(none, &item, (method)same, a), item);
        CALL(linklist_findall(none, &found, (method)same, a), found);
        CALL(linklist_issorted(none, (method)not_after));
        CALL(linklist_isiterating(none));
        CALL(linklist_objptr2nodeptr(none, a));
        CALL(linklist_append(none, a));
        CALL(linklist_append_nolock(none, a));
        CALL(linklist_append_unique(none, a));
        CALL(linklist_insertindex(none, a, 0));
        CALL(linklist_insert_sorted(none, a, (method)not_after));
        CALL(linklist_insertbeforeobjptr(none, a, b));
        CALL(linklist_insertafterobjptr(none, a, b));
        CALL(linklist_insertptr_nolock(none, a, nullptr));
        CALL(linklist_moveafterobjptr(none, a, b));
        CALL(linklist_movebeforeobjptr(none, a, b));
        CALL(linklist_reverse(none));
        CALL(linklist_rotate(none, 1));
        CALL(linklist_shuffle(none));
        CALL(linklist_swap(none, 0, 1));
        CALL(linklist_sort(none, (method)not_after));
        CALL(linklist_substitute(none, a, b));
        CALL(linklist_deleteindex(none, 0));
        CALL(linklist_chuckindex(none, 0));
        CALL(linklist_deleteobject(none, a));
        CALL(linklist_chuckobject(none, a));
        CALL(linklist_deleteptr(none, nullptr));
        CALL(linklist_chuckptr(none, nullptr));
        CALL(linklist_removenode(none, nullptr));
        CALL(linklist_removenode_nolock(none, nullptr));
        CALL(linklist_clear(none));
        CALL(linklist_chuck(none));
        CALL(linklist_prune(none, (method)same, a, 0));
        CALL(linklist_funall(none, (method)see, a));
        CALL(linklist_funall_break(none, (method)see, a));
        CALL(linklist_funall_imp(none, (method)see, a, 1));
        CALL(linklist_funindex(none, 0, (method)see, a));
        CALL(linklist_methodindex(none, 0, gensym("say")));
        CALL(linklist_methodall(none, gensym("say")));
        CALL(linklist_flags(none, 1));
        CALL(linklist_getflags(none));
        CALL(linklist_objptrflags(none, a, 1));
        CALL(linklist_getobjptrflags(none, a));
        CALL(linklist_readonly(none, 1));

        // The same calls are made for each lock type, on a new list each time, so that any
        // difference between the three rounds comes from the lock.
        for (const long locktype : {0, 1, 2}) {
            title("with lock " + std::to_string(locktype));
            _linklist* const list = linklist_new_locktype(locktype);
            // The letters point to bare chars. The flag marks them as data and has to be set
            // before the list clears, deletes or frees anything, since an item taken for an object
            // would be freed as one.
            linklist_flags(list, KFLAG_DATA);
            // Gives the list's contents as text. It holds a reference to list, which lives for
            // this round of the loop, so it must be taken back before the list is freed.
            state = [&] { return text_of(list) + (list->readonly ? ", read only" : ""); };
            CALL(list->lock != nullptr);
            CALL(linklist_makearray(list, room, 3));
            CALL(linklist_makeatomarray(list, 3, atoms));
            CALL(linklist_last(list, &item), item);
            CALL(linklist_sort(list, (method)not_after));
            CALL(linklist_removenode(list, nullptr));
            CALL(linklist_rotate(list, 1));
            CALL(linklist_append(list, c));
            CALL(linklist_append(list, d));
            CALL(linklist_append_nolock(list, b));
            // b is in the list already and a isn't. With b refused and a added, the list is c, d,
            // b, a.
            CALL(linklist_append_unique(list, b));
            CALL(linklist_append_unique(list, a));
            CALL(linklist_objptr2index(list, a));
            CALL(linklist_objptr2index(list, nullptr));
            // With four items, 3 is the last index, 4 is one past the end and -1 lies before the
            // start.
            CALL(linklist_getindex(list, 3));
            CALL(linklist_getindex(list, 4));
            CALL(linklist_getindex(list, -1));
            // There is room for three pointers and the list has four, so the limit passed has to
            // hold or the call writes past the array.
            CALL(linklist_makearray(list, room, 3), room[0], room[1], room[2]);
            CALL(linklist_makearray(list, nullptr, 3));
            // The limit is 2, so atoms[1] is the last one that may be written; atoms[2] is told as
            // well to show what happened behind it.
            CALL(linklist_makeatomarray(list, 2, atoms), atoms[1].value.as_obj, atoms[2]);
            CALL(linklist_makeatomarray(list, 2, nullptr));
            CALL(linklist_last(list, &item), item);
            CALL(linklist_last(list, nullptr));
            // In c, d, b, a the item before b is d, and c has none before it. The calls to
            // linklist_next do the same at the other end, and with e, which isn't in the list.
            CALL(linklist_prev(list, b, &item), item);
            CALL(linklist_prev(list, c, &item), item);
            CALL(linklist_next(list, b, &item), item);
            CALL(linklist_next(list, a, &item), item);
            CALL(linklist_next(list, a, nullptr));
            CALL(linklist_next(list, e, &item), item);
            CALL(linklist_findfirst(list, &item, (method)same, d), item);
            CALL(linklist_findfirst(list, &item, (method)same, e), item);
            CALL(linklist_findall(list, &found, (method)not_after, b), text_of(found));
            // The found list is dropped with linklist_chuck, which leaves its items alone. They
            // are letters that the first list still holds.
            linklist_chuck(found);
            CALL(linklist_findall(list, nullptr, (method)same, a));
            CALL(linklist_issorted(list, (method)not_after));
            // The list isn't sorted yet, so this shows where a sorted insertion puts an item when
            // its precondition doesn't hold. The sort follows two calls later.
            CALL(linklist_insert_sorted(list, d, (method)not_after));
            CALL(linklist_insert_sorted(list, e, (method)not_after));
            CALL(linklist_sort(list, (method)not_after));
            CALL(linklist_issorted(list, (method)not_after));
            CALL(linklist_insertindex(list, e, 2));
            CALL(linklist_deleteobject(list, e));
            CALL(linklist_deleteobject(list, letter('x')));
            CALL(linklist_chuckobject(list, letter('x')));
            // From here on b prints as "b4" while its flags stay, so the moves and turns below
            // also show whether flags travel with their item.
            CALL(linklist_objptrflags(list, b, 4));
            CALL(linklist_getobjptrflags(list, b));
            CALL(linklist_getobjptrflags(list, letter('x')));
            // The answer is the address of a node, which can differ from run to run, so it is told
            // as null or not. Where a letter that isn't in the list takes part, the answer is told
            // as it is.
            CALL(linklist_moveafterobjptr(list, b, d) != nullptr);
            CALL(linklist_moveafterobjptr(list, b, letter('x')));
            CALL(linklist_moveafterobjptr(list, letter('x'), b));
            CALL(linklist_movebeforeobjptr(list, b, a) != nullptr);
            CALL(linklist_reverse(list));
            CALL(linklist_rotate(list, 1));
            CALL(linklist_rotate(list, -2));
            CALL(linklist_swap(list, 0, 4));
            CALL(linklist_swap(list, 0, 5));
            CALL(linklist_substitute(list, d, letter('f')));
            CALL(linklist_substitute(list, letter('x'), letter('f')));
            // Seeding right before the shuffle gives the same order for each lock type and on each
            // run.
            rand_setseed(-5);
            CALL(linklist_shuffle(list));
            // Emptied once for the next four calls, so each of them tells the text of those before
            // it with its own visit added at the end.
            s_seen.clear();
            CALL(linklist_funall(list, (method)see, c), s_seen);
            CALL(linklist_funall_break(list, (method)see, c), s_seen);
            CALL(linklist_funall_imp(list, (method)see, c, 0), s_seen);
            CALL(linklist_funall_imp(list, (method)see, c, 1), s_seen);
            // The letter x isn't in the list, so see doesn't answer nonzero and the visit has no
            // reason to break off.
            CALL(linklist_funall_break(list, (method)see, letter('x')));
            CALL(linklist_prune(list, (method)not_after, b, 1));
            CALL(linklist_insertbeforeobjptr(list, a, c) != nullptr);
            // The node is looked up inside the call, because the moves, the sort and the pruning
            // before it leave no earlier node pointer to rely on.
            CALL(linklist_deleteptr(list, linklist_objptr2nodeptr(list, c)));
            CALL(linklist_chuckptr(list, linklist_objptr2nodeptr(list, a)));
            // Tries an append while the list is read only. The mark is taken off again before the
            // list is cleared, and the state text shows it as long as it is set.
            CALL(linklist_readonly(list, 1));
            CALL(linklist_append(list, a));
            CALL(linklist_readonly(list, 0));
            CALL(linklist_clear(list), linklist_getsize(list));
            // state reads the list, so it has to go before the list does.
            state = nullptr;
            object_free(list);
        }

        title("messages to what it holds");
        // This list keeps its default flags, so it owns the speakers, and freeing the list at the
        // end frees them too.
        _linklist* const objects = linklist_new();
        for (int i = 0; i < 2; ++i)
            linklist_append(objects, object_alloc(speakers()));
        s_seen.clear();
        // Index 1 is the second of two objects, and index 2 in the next call is past the end.
        // s_seen isn't emptied between the three calls, so a call that reaches no object adds
        // nothing to the text.
        CALL((long)linklist_methodindex(objects, 1, gensym("say"), 1, 2, 3, 4, 5, 6, 7), s_seen);
        CALL((long)linklist_methodindex(objects, 2, gensym("say"), 1, 2, 3, 4, 5, 6, 7), s_seen);
        // The parentheses around the name keep a macro of that name from expanding, so this calls
        // the function itself. Its variable arguments aren't converted, which is why they are
        // written as longs: say reads longs.
        CALL((long)(linklist_methodindex)(objects, 0, gensym("say"), 7L, 6L, 5L, 4L, 3L, 2L, 1L),
             s_seen);
        s_seen.clear();
        // Eight words are passed though say takes seven, so the eighth shouldn't turn up in the
        // text.
        CALL(linklist_methodall(objects, gensym("say"), 1, 2, 3, 4, 5, 6, 7, 8), s_seen);
        s_seen.clear();
        CALL((linklist_methodall)(objects, gensym("say"), 7L, 6L, 5L, 4L, 3L, 2L, 1L, 0L), s_seen);
        s_seen.clear();
        // As data, the items are no longer objects to the list. The two calls that follow show
        // whether messages still reach them.
        linklist_flags(objects, KFLAG_DATA);
        CALL(linklist_methodall(objects, gensym("say"), 1), s_seen);
        CALL((long)linklist_methodindex(objects, 1, gensym("say"), 1, 2, 3, 4, 5, 6, 7), s_seen);
        // Back to owning the items; otherwise the speakers would be left over when the list is
        // freed.
        linklist_flags(objects, 0);
        object_free(objects);
    });
}

TEST_F(ContainerCalls, HashTables) {
    tell_calls("tests/kernel/containers/calls/hashtab.txt", [&] {
        name_letters();
        void* value = a;
        // The out values start at 7, which shows in what is told whenever a call leaves them
        // unwritten.
        long flags = 7, count = 7, number = 7;
        symbol* text = gensym("text");
        symbol** keys = nullptr;
        _hashtab_entry* entry = nullptr;
        symbol* const one = gensym("one");
        // The table hands its callbacks entries and not values, so this takes the value out before
        // see looks for its letter.
        const auto seen = [](_hashtab_entry* each, void* stop) { return see(each->value, stop); };
        // A lambda without captures turns into a plain function pointer. The inner cast picks that
        // pointer's type, and the outer one makes it a method; the plus sign in by_value does the
        // work of the inner cast.
        const method see_entry = (method)(long (*)(_hashtab_entry*, void*))seen;
        const method by_value = (method) + [](_hashtab_entry* x, _hashtab_entry* y) {
            return not_after(x->value, y->value);
        };

        title("without a table");
        _hashtab* none = nullptr;
        CALL(hashtab_store(none, one, a));
        CALL(hashtab_storeflags(none, one, a, 0));
        CALL(hashtab_lookup(none, one, &value), value);
        CALL(hashtab_lookupentry(none, one, &entry), entry);
        CALL(hashtab_lookuplong(none, one, &number), number);
        CALL(hashtab_lookupsym(none, one, &text), text);
        CALL(hashtab_lookupflags(none, one, &value, &flags), value, flags);
        CALL(hashtab_value(none, one));
        CALL(hashtab_delete(none, one));
        CALL(hashtab_chuckkey(none, one));
        CALL(hashtab_clear(none));
        CALL(hashtab_chuck(none));
        CALL(hashtab_getsize(none));
        CALL(hashtab_getkeys(none, &count, &keys), count, keys);
        CALL(hashtab_tolinklist(none, nullptr));
        CALL(hashtab_funall(none, see_entry, nullptr));
        CALL(hashtab_funall_sorted(none, see_entry, nullptr, by_value));
        CALL(hashtab_objfunall(none, (method)see, nullptr));
        CALL(hashtab_findfirst(none, &value, (method)same, a), value);
        CALL(hashtab_methodall(none, gensym("say")));
        CALL(hashtab_print(none));
        CALL(hashtab_readonly(none, 1));
        CALL(hashtab_flags(none, 1));
        CALL(hashtab_getflags(none));
        CALL(hashtab_keyflags(none, one, 1));
        CALL(hashtab_getkeyflags(none, one));
        CALL(linklist_findfirst_hashkey(nullptr, &value, one), value);

        // Odd wishes for the size are included, and the title tells the slot count that the table
        // really got.
        for (const long slots : {-1, 0, 1, 4, 101}) {
            _hashtab* const table = hashtab_new(slots);
            title(std::to_string(slots) + " slots: " + std::to_string(table->slotcount));
            // Both rounds use the same table, first writable and then read only. The clear at the
            // end of the first round gives the second one an empty start.
            for (const long readonly : {0, 1}) {
                hashtab_readonly(table, readonly);
                hashtab_flags(table, KFLAG_DATA);
                // The keys are small numbers cast to symbol pointers. Unlike the addresses of real
                // symbols they are the same on each run, but no symbol is behind them, so nothing
                // here may read a key's name.
                CALL(hashtab_store(table, (symbol*)59, c), readonly);
                CALL(hashtab_storeflags(table, (symbol*)118, b, KFLAG_REF));
                CALL(hashtab_store(table, (symbol*)1, d));
                CALL(hashtab_storelong(table, (symbol*)2, (long)a));
                CALL(hashtab_getsize(table));
                CALL(hashtab_lookup(table, (symbol*)118, &value), value);
                CALL(hashtab_value(table, (symbol*)118));
                // Key 177 is never stored in this loop, so this is a lookup that misses; what is
                // told shows what becomes of value then.
                CALL(hashtab_lookup(table, (symbol*)177, &value), value);
                CALL(hashtab_lookup(table, (symbol*)118, nullptr));
                // The values told are read through entry, so key 118 has to be found here in both
                // rounds.
                CALL(hashtab_lookupentry(table, (symbol*)118, &entry), entry->value,
                     (long)entry->key, entry->parent == table);
                CALL(hashtab_lookupentry(table, (symbol*)118, nullptr));
                CALL(hashtab_lookupflags(table, (symbol*)118, &value, &flags), value, flags);
                CALL(hashtab_lookupflags(table, (symbol*)118, nullptr, &flags));
                CALL(hashtab_lookupflags(table, (symbol*)118, &value, nullptr));
                CALL(hashtab_lookupflags(table, (symbol*)177, &value, &flags), value, flags);
                CALL(hashtab_getkeyflags(table, (symbol*)118));
                // Key 118 already holds b with KFLAG_REF. Telling the value and the flags
                // afterwards shows which of the old and the new ones are there.
                CALL(hashtab_store_safe(table, (symbol*)118, a), hashtab_value(table, (symbol*)118),
                     hashtab_getkeyflags(table, (symbol*)118));
                CALL(hashtab_getkeys(table, nullptr, &keys));
                CALL(hashtab_getkeys(table, &count, nullptr));
                s_seen.clear();
                // Sorted by value, the letters come out in the order of the alphabet, whatever
                // slots their keys fall into.
                CALL(hashtab_funall_sorted(table, see_entry, nullptr, by_value), s_seen);
                CALL(hashtab_findfirst(table, &value, (method)same, d), value);
                CALL(hashtab_findfirst(table, nullptr, (method)same, d));
                CALL(hashtab_findfirst(table, &value, (method)same, e), value);
                CALL(hashtab_delete(table, (symbol*)118));
                // The second delete of the same key meets a table where it is already gone.
                CALL(hashtab_delete(table, (symbol*)118));
                CALL(hashtab_chuckkey(table, (symbol*)59));
                CALL(hashtab_getsize(table));
                CALL(hashtab_clear(table), hashtab_getsize(table));
            }
            object_free(table);
        }

        title("lists of values and entries");
        _hashtab* const table = hashtab_new(0);
        hashtab_flags(table, KFLAG_DATA);
        CALL(hashtab_entriestolinklist(table, nullptr));
        hashtab_store(table, (symbol*)1, b);
        hashtab_store(table, (symbol*)2, c);
        hashtab_store(table, (symbol*)60, d);
        _linklist* const list = linklist_new();
        // The list isn't empty when it is handed over, so the text shows whether the table's
        // values are added behind a or take its place.
        linklist_append(list, a);
        CALL(hashtab_tolinklist(table, list) == list, text_of(list));
        linklist_chuck(list);
        // With no list given, the call has to make one. It holds the table's own entries, so it is
        // dropped with linklist_chuck further down and the entries go with the table.
        _linklist* const entries = hashtab_entriestolinklist(table, nullptr);
        // Searches the list by key and gives back the entry, not the value, hence the cast before
        // its letter is read.
        CALL(linklist_findfirst_hashkey(entries, &value, (void*)60),
             ((_hashtab_entry*)value)->value);
        CALL(linklist_findfirst_hashkey(entries, nullptr, (void*)1));
        CALL(linklist_findfirst_hashkey(entries, &value, (void*)3), value);
        linklist_chuck(entries);
        object_free(table);

        title("messages to the objects in it");
        _hashtab* const objects = hashtab_new(0);
        hashtab_store(objects, one, object_alloc(speakers()));
        // The 2 is a number and not a pointer to an object, so the messages below have to pass
        // this entry by; sending one to address 2 would crash.
        hashtab_storelong(objects, gensym("two"), 2);
        s_seen.clear();
        CALL(hashtab_methodall(objects, gensym("say"), 1, 2, 3, 4, 5, 6, 7), s_seen);
        s_seen.clear();
        CALL((hashtab_methodall)(objects, gensym("say"), 7L, 6L, 5L, 4L, 3L, 2L, 1L), s_seen);
        // Counts its visits through the pointer it is given. As it answers the new count, which
        // isn't 0, it also asks a caller that heeds the answer to stop after the first.
        const auto count_calls = [](void*, long* calls) { return ++*calls; };
        number = 0;
        CALL(hashtab_objfunall(objects, (method)(long (*)(void*, long*))count_calls, &number),
             number);
        hashtab_lookupentry(objects, one, &entry);
        s_seen.clear();
        // An entry can be sent messages too: forward passes one on to its value, and objfun calls
        // a function with it. The answer is compared with the entry because a bare address would
        // differ between runs. In the objfun call, number goes on from the count that
        // hashtab_objfunall left.
        CALL(object_method(entry, gensym("forward"), gensym("say"), 1, 2, 3, 4, 5, 6, 7) != entry,
             s_seen);
        CALL(object_method(entry, gensym("objfun"), (method)(long (*)(void*, long*))count_calls,
                           &number) != entry,
             number);
        // Under each flag, s_seen shows whether the speaker still gets the message or is treated
        // as something that can't take one.
        for (const long each : {KFLAG_DATA, KFLAG_MEMORY}) {
            hashtab_flags(objects, each);
            s_seen.clear();
            CALL(hashtab_methodall(objects, gensym("say"), 1), each, s_seen);
        }
        // The table must own its objects again before it is freed, so that the speaker goes with
        // it.
        hashtab_flags(objects, 0);
        object_free(objects);
        // An entry made outside a table, to show what its parent and flags are then.
        _hashtab_entry* const alone = hashtab_entry_new(one, object_alloc(speakers()));
        CALL(alone->parent, (symbol*)alone->key, alone->flags);
        object_free(alone->value);
        // The speaker was freed one line earlier. Taking its address out of the entry keeps the
        // freeing of the entry from reaching it a second time.
        CALL(hashtab_entry_null(alone), alone->value);
        object_free(alone);
    });
}

TEST_F(ContainerCalls, MapsOfPositionsAndPairs) {
    tell_calls("tests/kernel/containers/calls/maps.txt", [&] {
        name_letters();
        long index = 7;
        indexmap* const map = indexmap_new();
        // Checks the two directions of the map against each other: each item found at a position
        // is looked up again by its address. If b stood at 1 but were looked up as 0, it would
        // print as "b(at 0)"; an item that can't be looked up prints "(at -1)" if place stays
        // unwritten.
        state = [&] {
            std::string text;
            for (long i = 0; i < indexmap_getsize(map); ++i) {
                void* const item = indexmap_datafromindex(map, i);
                long place = -1;
                text += name(item);
                if (indexmap_indexfromdata(map, item, &place) || place != i)
                    text += "(at " + std::to_string(place) + ")";
            }
            return text;
        };
        CALL(indexmap_delete(map, a));
        CALL(indexmap_append(map, b));
        CALL(indexmap_append(map, d));
        CALL(indexmap_insert(map, 0, c));
        // After b and d are appended and c is put at 0, the map is c, b, d. Position 3 is then
        // just behind the last item, while 5 in the next call would leave a gap after four items,
        // and -1 lies before the first.
        CALL(indexmap_insert(map, 3, a));
        CALL(indexmap_insert(map, 5, e));
        CALL(indexmap_insert(map, -1, e));
        CALL(indexmap_datafromindex(map, 4));
        CALL(indexmap_datafromindex(map, -1));
        CALL(indexmap_indexfromdata(map, e, &index), index);
        CALL(indexmap_indexfromdata(map, a, &index), index);
        CALL(indexmap_sort(map, (method)not_after));
        // The wished order names c twice, names x, which isn't in the map, and leaves out others
        // that are, so it isn't a plain reordering.
        void* const order[] = {c, letter('x'), a, c};
        CALL(indexmap_arrange(map, 4, order));
        CALL(indexmap_delete(map, a));
        void* gone[] = {b, letter('x'), c};
        CALL(indexmap_delete_multi(map, 3, gone));
        CALL(indexmap_clear(map));
        state = nullptr;
        // These items are numbers and not letters, so state, which prints letters, is off by now.
        // Counting from 1 avoids a null item, and 250 of them make the map grow; position 0 should
        // give 1 and position 249 should give 250.
        for (long i = 1; i <= 250; ++i)
            indexmap_append(map, (void*)i);
        CALL(indexmap_getsize(map), (long)indexmap_datafromindex(map, 0),
             (long)indexmap_datafromindex(map, 249));
        object_free(map);

        title("pairs");
        void* found = a;
        void* matched = a;
        // Each pair can be looked up from either side: the first keys are letters, the second ones
        // the numbers 10, 20 and 30.
        _quickmap* const pairs = quickmap_new();
        CALL(quickmap_add(pairs, a, (void*)10));
        CALL(quickmap_add(pairs, b, (void*)20));
        CALL(quickmap_add(pairs, c, (void*)30));
        CALL(quickmap_lookup_key1(pairs, b, &found), (long)found);
        CALL(quickmap_lookup_key1(pairs, d, &found), (long)found);
        CALL(quickmap_lookup_key2(pairs, (void*)20, &found), found);
        CALL(quickmap_lookup_key2(pairs, (void*)21, &found), found);
        // The wanted numbers lie below the smallest key, on a key, between two keys and above the
        // largest. For 11 and 29 matched shows which neighbour was taken. Where nothing is
        // written, found and matched still show the round before.
        for (const long wanted : {-5, 0, 10, 11, 20, 29, 30, 31})
            CALL(quickmap_lookup_key2_approximate(pairs, (void*)wanted, &found, &matched), wanted,
                 found, (long)matched);
        CALL(quickmap_readonly(pairs, 1));
        CALL(quickmap_drop(pairs, b, (void*)20));
        // The same pair is dropped twice, so the second call looks for one that is already gone.
        // The lookups after it try both directions, since a pair has to leave both.
        CALL(quickmap_drop(pairs, b, (void*)20));
        CALL(quickmap_lookup_key1(pairs, b, &found), found);
        CALL(quickmap_lookup_key2(pairs, (void*)20, &found), found);
        CALL(quickmap_readonly(pairs, 0));
        object_free(pairs);
    });
}

TEST_F(ContainerCalls, Dictionaries) {
    tell_calls("tests/kernel/containers/calls/dictionary.txt", [&] {
        symbol* const one = gensym("one");
        symbol* const two = gensym("two");
        symbol* const absent = gensym("absent");
        // The values start as something other than the defaults passed below, so a 3 in number can
        // only have come from the default and a 7 means it wasn't written.
        long number = 7, count = 7;
        double real = 7;
        symbol* text = gensym("text");
        const char* string = "string";
        void* object = this;
        atom value = long_atom(7), given = long_atom(5), pair[] = {long_atom(1), symbol_atom("x")};
        atom* atoms = nullptr;
        symbol** keys = nullptr;
        char message[2048] = "";

        title("without a dictionary");
        _dictionary* none = nullptr;
        CALL(dictionary_clear(none));
        CALL(dictionary_readonly(none, 1));
        CALL(dictionary_transaction_lock(none));
        CALL(dictionary_transaction_unlock(none));
        CALL(dictionary_appendlong(none, one, 1));
        CALL(dictionary_appendatom_flags(none, one, &given, 0));
        CALL(dictionary_appendstring(none, one, "x"));
        CALL(dictionary_appendatoms(none, one, 2, pair));
        CALL(dictionary_appendbinbuf(none, one, nullptr));
        CALL(dictionary_appendattribute(none, one, two, nullptr));
        CALL(dictionary_getatom(none, one, &value), value);
        CALL(dictionary_getlong(none, one, &number), number);
        CALL(dictionary_getdeflong(none, one, &number, 3), number);
        CALL(dictionary_getdeflong(none, one, nullptr, 3));
        CALL(dictionary_getdeffloat(none, one, &real, 2.5), real);
        CALL(dictionary_getdefsym(none, one, &text, two), text);
        CALL(dictionary_getdefstring(none, one, &string, "two"), string);
        CALL(dictionary_getdefatom(none, one, &value, &given), value);
        CALL(dictionary_getdefatom(none, one, &value, nullptr), value);
        // Comparing with &given shows whether the caller gets the address of its own default atom
        // back or another one.
        CALL(dictionary_getdefatoms(none, one, &count, &atoms, &given), count, atoms == &given);
        // atoms may point at given by now. Clearing it keeps the next call from taking that single
        // atom for room to copy into.
        atoms = nullptr;
        CALL(dictionary_copydefatoms(none, one, &count, &atoms, &given), count, atoms == &given);
        CALL(dictionary_getobject(none, one, &object), object);
        CALL(dictionary_getdictionary(none, one, &object), object);
        CALL(dictionary_getatomarray(none, one, &object), object);
        CALL(dictionary_getatoms(none, one, nullptr, &atoms));
        CALL(dictionary_getatoms(none, one, &count, nullptr));
        CALL(dictionary_copyatoms(none, one, &count, &atoms));
        CALL(dictionary_get_ex(none, one, &count, &atoms, message), message);
        CALL(dictionary_hasentry(none, one));
        CALL(dictionary_getentrycount(none));
        CALL(dictionary_getkeys(none, &count, &keys), count, keys);
        CALL(dictionary_getkeys_ordered(none, nullptr, &keys));
        CALL(dictionary_getkeys_ordered(none, &count, nullptr));
        CALL(dictionary_getorderedkey(none, 0));
        CALL(dictionary_deleteentry(none, one));
        CALL(dictionary_chuckentry(none, one));
        CALL(dictionary_funall(none, (method)see, nullptr));
        CALL(dictionary_getattribute(none, one, two, nullptr));
        CALL(dictionary_prototypefromclass(nullptr));
        CALL(dictionary_entry_getvalues(nullptr, &count, &atoms));
        CALL(dictionary_clone(none));
        CALL(dictionary_dump(none, 1, 0));

        title("values and what they are read as");
        // This d hides the fixture's letter of the same name for the rest of the test.
        _dictionary* const d = dictionary_new();
        // Writes out the whole dictionary, so each change below can be read from it. It refers to
        // d and must be taken back before d is freed.
        state = [&] { return json(d) + (d->locking ? "" : ", without locks"); };
        CALL(dictionary_appendatom(d, one, nullptr));
        CALL(dictionary_appendlong(d, one, 5));
        CALL(dictionary_appendfloat(d, two, 2.75));
        CALL(dictionary_appendsym(d, gensym("sym"), gensym("word")));
        CALL(dictionary_appendstring(d, gensym("string"), "a text"));
        CALL(dictionary_appendstring(d, gensym("empty"), nullptr));
        CALL(dictionary_appendatoms(d, gensym("pair"), 2, pair));
        CALL(dictionary_appendatoms(d, gensym("nothing"), 0, nullptr));
        // The array is made right in the call and its address isn't kept, so the dictionary has to
        // take it over.
        CALL(dictionary_appendatomarray(d, gensym("list"), atomarray_new(2, pair)));
        // d is a dictionary and not an atom array. If it were stored under its own key, writing d
        // as JSON would meet d again inside itself.
        CALL(dictionary_appendatomarray(d, gensym("list"), d));
        CALL(dictionary_appenddictionary(d, gensym("inner"), dictionary_new()));
        CALL(dictionary_appenddictionary(d, gensym("inner"), nullptr));
        binbuf* const buffer = binbuf_new();
        CALL(dictionary_appendbinbuf(d, gensym("binbuf"), buffer));
        binbuf_append(buffer, nullptr, 2, pair);
        // The same buffer is offered empty and then with two atoms. It is freed right afterwards
        // while d goes on being written out, so the entry can't depend on the buffer's memory.
        CALL(dictionary_appendbinbuf(d, gensym("binbuf"), buffer));
        object_free(buffer);
        const atom marks[] = {typed_atom(ATYPE_SEMI, 0),    typed_atom(ATYPE_COMMA, 0),
                              typed_atom(ATYPE_DOLLAR, 3),  typed_atom(ATYPE_DOLLAR, 9),
                              typed_atom(ATYPE_DOLLAR, 10), typed_atom(ATYPE_DOLLAR, -1),
                              dollar_symbol_atom("1-x")};
        // Each mark is stored and read back as a string before atom_marktotext changes the copy in
        // place. The table stays as it is because each round works on its own atom.
        for (const atom& mark : marks) {
            atom copy = mark;
            dictionary_appendatom(d, one, &copy);
            CALL(dictionary_getstring(d, one, &string), string);
            CALL(atom_marktotext(&copy), copy);
        }
        // Puts a number back under this key, which held the last of the marks, so the loop below
        // reads a long there.
        CALL(dictionary_appendlong(d, one, -5));
        // Reads each key as each type, fitting or not. number, real, text, value and object aren't
        // reset between keys, so a read that writes nothing tells what an earlier one left, and
        // the order of the keys matters.
        for (const char* each : {"one", "two", "sym", "pair", "inner", "list", "string", "empty"}) {
            symbol* const key = gensym(each);
            title(each);
            CALL(dictionary_entryisstring(d, key));
            CALL(dictionary_getstring(d, key, &string), string);
            CALL(dictionary_entryisatomarray(d, key));
            CALL(dictionary_entryisdictionary(d, key));
            CALL(dictionary_ownsatoms(d, key));
            // atoms[0] is read without a look at count, so each key in this list must yield at
            // least one atom. The key "nothing", stored with none, isn't among them.
            CALL(dictionary_getatoms_ext(d, key, 0, &count, &atoms), count, atoms[0]);
            CALL(dictionary_getlong(d, key, &number), number);
            CALL(dictionary_getfloat(d, key, &real), real);
            CALL(dictionary_getsym(d, key, &text), text);
            CALL(dictionary_getatom(d, key, &value), value);
            CALL(dictionary_getatom(d, key, nullptr));
            CALL(dictionary_getobject(d, key, &object), object);
            CALL(dictionary_getobject(d, key, nullptr));
            CALL(dictionary_getdictionary(d, key, &object), object);
            CALL(dictionary_getdictionary(d, key, nullptr));
            CALL(dictionary_getatomarray(d, key, &object), object);
            // These atoms belong to the dictionary and aren't freed here, unlike the copy made
            // next.
            CALL(dictionary_getatoms(d, key, &count, &atoms),
                 std::vector<atom>(atoms, atoms + count));
            // Null and a count of 0 offer no room, so the call has to allocate. The comparison
            // with atoms shows whether the copy lies in memory of its own, and that memory is
            // freed here.
            atom* copy = nullptr;
            count = 0;
            CALL(dictionary_copyatoms(d, key, &count, &copy), std::vector<atom>(copy, copy + count),
                 copy == atoms);
            sysmem_freeptr(copy);
            count = 0;
            CALL(dictionary_getdeflong(d, key, &number, 3), number);
            CALL(dictionary_getdefatom(d, key, &value, &given), value);
        }

        title("keys");
        CALL(dictionary_getentrycount(d));
        dictionary_getkeys_ordered(d, &count, &keys);
        for (long i = 0; i < count; ++i)
            CALL(dictionary_getorderedkey(d, i) == keys[i], keys[i]);
        CALL(dictionary_getorderedkey(d, count));
        dictionary_freekeys(d, count, keys);
        dictionary_getkeys(d, &count, &keys);
        // These keys come in no fixed order, so they are sorted by name before being told. The
        // ordered keys above are told as they come.
        std::sort(keys, keys + count,
                  [](symbol* x, symbol* y) { return strcmp(x->name, y->name) < 0; });
        for (long i = 0; i < count; ++i)
            CALL(i, keys[i]);
        dictionary_freekeys(d, count, keys);
        CALL(dictionary_hasentry(d, one));
        CALL(dictionary_hasentry(d, absent));
        CALL(dictionary_ownsatoms(d, absent));
        CALL(dictionary_deleteentry(d, one));
        CALL(dictionary_deleteentry(d, one));
        // The inner dictionary is fetched before its entry goes. Chucking removes the entry
        // without freeing the object, which the test then has to free, and by then it couldn't be
        // reached through d any more.
        dictionary_getdictionary(d, gensym("inner"), &object);
        CALL(dictionary_chuckentry(d, gensym("inner")));
        object_free(object);

        title("copies");
        _dictionary* const other = dictionary_new();
        dictionary_appendlong(other, two, 22);
        dictionary_appendlong(other, gensym("three"), 3);
        // The null at the end closes the list of keys, as no count is passed. One wanted key isn't
        // in the source, to show that it is passed over or stops the copying.
        symbol* wanted[] = {two, absent, nullptr};
        // state shows d, so the target is told separately. It starts with 22 under two, where d
        // has 2.75, which shows whether an entry that exists is replaced.
        CALL(dictionary_copyentries(d, other, wanted), json(other));
        CALL(dictionary_copyentries(d, d, wanted));
        CALL(dictionary_copyentries(none, other, wanted));
        CALL(dictionary_copyentries(d, none, wanted));
        CALL(dictionary_copyentries(d, other, nullptr));
        CALL(dictionary_copyunique(d, other));
        CALL(dictionary_copyunique(d, d));
        CALL(dictionary_copyunique(none, d));
        CALL(dictionary_copyunique(d, none));
        // A value that differs from the one in d, so the merge that follows shows which side wins
        // for a key that both have.
        dictionary_appendlong(other, two, 23);
        CALL(dictionary_merge_to_existing(other, d, nullptr));
        CALL(dictionary_copy_to_existing(d, d, nullptr));
        CALL(dictionary_copy_to_existing(none, d, nullptr));
        CALL(dictionary_copy_to_existing(d, none, nullptr));
        CALL(dictionary_clone_to_existing(d, d));
        CALL(dictionary_clone_to_existing(none, d));
        CALL(dictionary_clone_to_existing(d, none));
        CALL(dictionary_clone_to_existing(other, d));
        // A dictionary keeps its entries in a table and in a list that holds their order. Both
        // marks are told, since setting one alone would leave the dictionary half writable.
        CALL(dictionary_readonly(d, 1), d->table->readonly, d->order->readonly);
        CALL(dictionary_appendlong(d, one, 1));
        CALL(dictionary_readonly(d, 0), d->table->readonly, d->order->readonly);

        title("the table that plug-ins see");
        void* found = nullptr;
        // Goes past the dictionary's functions and reads its table directly. What lies there is a
        // dictionary entry and not the value, so found is cast before its atom and its key are
        // read.
        CALL(hashtab_lookup(d->table, two, &found), ((_dictionary_entry*)found)->value,
             dictionary_entry_getkey((_dictionary_entry*)found));
        // Looking straight at the table after an append, a delete and a clear shows that it keeps
        // step with the dictionary.
        CALL(dictionary_appendlong(d, gensym("late"), 4), hashtab_getsize(d->table));
        CALL(hashtab_lookup(d->table, gensym("late"), &found), ((_dictionary_entry*)found)->value);
        CALL(dictionary_deleteentry(d, two), hashtab_getsize(d->table));
        CALL(dictionary_clear(d), hashtab_getsize(d->table));

        title("entries");
        _dictionary_entry* const entry = dictionary_entry_new(one, &given);
        CALL(dictionary_entry_getkey(entry));
        CALL(dictionary_entry_getvalue(entry, &value), value);
        CALL(dictionary_entry_getvalues(entry, &count, &atoms), count, *atoms);
        CALL(dictionary_entry_getvalues(entry, nullptr, &atoms));
        CALL(dictionary_entry_getvalues(entry, &count, nullptr));
        object_free(entry);
        // An entry made without a value. The type alone is told, as there is no content to
        // compare.
        _dictionary_entry* const bare = dictionary_entry_new(one, nullptr);
        CALL(dictionary_entry_getvalue(bare, &value), value.type);
        object_free(bare);

        title("objects that stay with their owner");
        counted::alive = 0;
        // Tries who owns a stored object under each flag. With flags 0 the dictionary frees it
        // when the entry goes; with the others the test has to do it, which is why the frees below
        // depend on flags. counted::alive is read to see when objects vanish.
        for (const long flags : {0L, (long)KFLAG_REF, (long)KFLAG_DATA, (long)KFLAG_CLONE}) {
            void* const mine = counted::make();
            CALL(dictionary_appendobject_flags(d, one, mine, flags), flags,
                 dictionary_ownsatoms(d, one));
            // Stores the same object under the same key again. If replacing freed the old value
            // without a look at the new one, the entry would be left with a dead object, and the
            // count would show it.
            CALL(dictionary_appendobject_flags(d, one, mine, flags), counted::alive);
            CALL(dictionary_deleteentry(d, one), counted::alive);
            if (flags)
                object_free(mine);
            // The same question for an object that comes inside an atom, through the function that
            // takes several.
            atom held = object_atom(counted::make());
            CALL(dictionary_appendatoms_flags(d, one, 1, &held, flags),
                 dictionary_ownsatoms(d, one));
            CALL(dictionary_deleteentry(d, one), counted::alive);
            if (flags)
                object_free(held.value.as_obj);
        }
        state = nullptr;
        object_free(other);
        object_free(d);
    });
}

TEST_F(ContainerCalls, PathsAndForms) {
    tell_calls(
        "tests/kernel/containers/calls/paths.txt",
        [&] {
            long count = 0;
            atom* atoms = nullptr;
            char message[2048] = "";
            // Offers dictionaries in dictionaries, a list that mixes dictionaries with a number, a
            // key whose name ends in brackets and a key with an empty name.
            _dictionary* const d = dictionary_fromjson(
                R"({"a":{"b":{"c":[1,2,3]},"list":[{"x":1},{"x":{"y":5}},7]},"k[2]":8,"":{"e":1}})");
            // atoms stays null when nothing is found, and an empty vector is told then instead of
            // reading from null.
            const auto found = [&] {
                return atoms ? std::vector<atom>(atoms, atoms + count) : std::vector<atom>();
            };
            // "::" steps into a dictionary and "[n]" picks an element, counted from 0, so c[2] is
            // the last of [1,2,3] and c[3] is past it. list[2] is the number 7, which has no x
            // inside, and b[0] puts an index on a dictionary. "k[2]" is also the full name of a
            // key. The last two have unpaired brackets.
            for (const char* path :
                 {"a", "a::b::c", "a::b::c[0]", "a::b::c[2]", "a::b::c[3]", "a::list[0]::x",
                  "a::list[1]::x::y", "a::list[2]::x", "a::list[3]::x", "a::q::x", "q", "k[2]",
                  "::e", "a::", "a::list", "a::list[1]", "a::b[0]::c", "a::b::c[", "a::b::c]"}) {
                // Cleared for each path, so that one which isn't found can't show the atoms of the
                // path before.
                count = 0;
                atoms = nullptr;
                *message = 0;
                CALL(dictionary_get_ex(d, gensym(path), &count, &atoms, message), path, found(),
                     message);
                // With create set, parsing may add dictionaries on the way. Each try works on a
                // clone, so d is the same for the next path.
                for (const char create : {0, 1}) {
                    _dictionary* const copy = dictionary_clone(d);
                    _dictionary* where = nullptr;
                    symbol* key = nullptr;
                    // -7 is no index that the paths ask for, so it shows when index was left
                    // unwritten.
                    int32_t index = -7;
                    atom name = symbol_atom(path);
                    CALL(dictobj_key_parse(nullptr, copy, &name, create, &where, &key, &index), key,
                         index, json(where));
                    // where may point into the clone, so the clone is freed after the result has
                    // been written out.
                    object_free(copy);
                }
            }
            // The path has 3 + 2100 + 3 = 2106 characters, more than the 2048 bytes of message, so
            // a report that quotes it has to be cut to fit.
            const std::string longpath = "a::" + std::string(2100, 'x') + "::c";
            CALL(dictionary_get_ex(d, gensym(longpath.c_str()), &count, &atoms, message), message);
            CALL(dictionary_get_ex(d, nullptr, &count, &atoms, message));
            CALL(dictionary_get_ex(d, gensym("a"), nullptr, &atoms, message));
            CALL(dictionary_get_ex(d, gensym("a"), &count, nullptr, message));
            CALL(dictionary_get_ex(d, gensym("q::a"), &count, &atoms, nullptr));

            title("keys that aren't symbols");
            _string* const string = string_new("a::b");
            // Keys as a long, a float, a string object that reads like a path, and a dictionary,
            // which is no text at all.
            const atom keys[] = {long_atom(12), float_atom(1.5), object_atom(string),
                                 object_atom(d)};
            for (atom key : keys) {
                _dictionary* where = nullptr;
                symbol* name = nullptr;
                int32_t index = -7;
                CALL(dictobj_key_parse(nullptr, d, &key, 0, &where, &name, &index), name, index);
                CALL(dictobj_key_parse(nullptr, nullptr, &key, 0, &where, &name, &index));
                CALL(dictobj_key_parse(nullptr, d, nullptr, 0, &where, &name, &index));
            }
            object_free(string);

            title("texts");
            char* text = nullptr;
            // The text is allocated by the call and freed by the caller.
            CALL(dictionary_stringify(d, &text), text);
            sysmem_freeptr(text);
            for (const long recurse : {0, 1})
                CALL(dictionary_dump(d, recurse, 0));
            count = 0;
            atoms = nullptr;
            CALL(dictobj_dictionarytoatoms(d, &count, &atoms), found());
            // Now count and atoms still hold what the first call left, so this one is offered
            // memory that is already there. Setting them to 0 and null before the first call made
            // it allocate.
            CALL(dictobj_dictionarytoatoms(d, &count, &atoms), count);
            sysmem_freeptr(atoms);
            CALL(dictobj_dictionarytoatoms(d, nullptr, &atoms));
            CALL(dictobj_dictionarytoatoms(d, &count, nullptr));
            CALL(dictobj_dictionarytoatoms(nullptr, &count, &atoms));
            object_free(d);
            // Texts of keys, colons and values: several values for a key, nested braces, quoted
            // words, numbers in odd spellings and missing blanks. Many are broken on purpose, with
            // a brace or quote left open, a brace too many, a key without a value or a value
            // without a key, to pin down what is read from them.
            for (const char* written : {"",
                                        "a : 1",
                                        "a : 1 2 b : x",
                                        "a : { b : 2 } c : 3",
                                        "a : { b : 2",
                                        "a : } b : 1",
                                        "{ a : 1 }",
                                        "a : b : c",
                                        "a",
                                        ": 1",
                                        "a : \"two words\" 3",
                                        "a : \"open end",
                                        "a : 1. .5 -0.25 007 -12 - . 1.2.3 -x",
                                        "a : { x y }",
                                        "a : { b : 1 } 2",
                                        "a : {}",
                                        "a : {} }",
                                        "a:1 b:2",
                                        "a : { b : { c : 1 } d : 2 } e : 5 6",
                                        "a : b\\c\td",
                                        "a : \"1\" \"{\"",
                                        "a : { b : 1 } }",
                                        "a : : 2"}) {
                long length = 7;
                char* made = nullptr;
                CALL(dictobj_jsonfromstring(&length, &made, written), written, length, made);
                sysmem_freeptr(made);
                // read starts null, so the first call has to supply the dictionary. The calls
                // after it are handed whatever the one before left there.
                _dictionary* read = nullptr;
                CALL(dictobj_dictionaryfromstring(&read, written, 0, message), json(read));
                CALL(dictobj_dictionaryfromstring(&read, written, 0, nullptr), json(read));
                // The whole text goes in as one symbol, blanks and braces included, and not split
                // into an atom for each word.
                std::vector<atom> words = {symbol_atom(written)};
                CALL(dictobj_dictionaryfromatoms_extended(&read, nullptr, 1, words.data()),
                     json(read));
                CALL(dictobj_dictionaryfromatoms(&read, 1, words.data()), json(read));
                object_free(read);
            }
            // The third argument is 1 here and was 0 above, and the texts are JSON. Beside a plain
            // object there are an array, a bare number, one cut short, an empty text and one with
            // something behind the object.
            for (const char* written : {"{\"a\":1}", "[1,2]", "5", "{\"a\":", "", "{\"a\":1} x"}) {
                _dictionary* read = nullptr;
                *message = 0;
                CALL(dictobj_dictionaryfromstring(&read, written, 1, message), written, json(read),
                     message);
                CALL(dictobj_dictionaryfromstring(&read, written, 1, nullptr), json(read));
                object_free(read);
                read = dictionary_fromjson(written);
                CALL(read != nullptr, json(read));
                object_free(read);
                // An entry is there beforehand, so the result shows whether reading adds to the
                // old content or replaces it, and what is left of it when the text can't be read.
                _dictionary* const full = dictionary_fromjson("{\"old\":1}");
                CALL(dictionary_deserializeblob(full, 0, written), json(full));
                object_free(full);
            }
            CALL(dictobj_dictionaryfromstring(nullptr, "a : 1", 0, message));
            CALL(dictionary_fromjson(nullptr));
            CALL(dictionary_deserializeblob(nullptr, 0, "{}"));
            _dictionary* read = nullptr;
            atom words[] = {symbol_atom("{"), symbol_atom("a"),  symbol_atom(":"),
                            long_atom(1),     float_atom(2.5),   symbol_atom("two words"),
                            symbol_atom("}"), symbol_atom("end")};
            // Cuts pieces out of the words, starting inside as well as before the brace. A length
            // of 7 - first ends right behind the closing brace. The furthest piece starts at 4 and
            // takes 4, which ends exactly at the eighth and last word, so no piece leaves the
            // array.
            for (const long first : {0, 1, 2, 3, 4})
                for (const long length : {0, 1, 4, 7 - (int)first})
                    CALL(
                        dictobj_dictionaryfromatoms_extended(&read, nullptr, length, words + first),
                        first, length, json(read));
            CALL(dictobj_dictionaryfromatoms_extended(nullptr, nullptr, 1, words));
            object_free(read);
            for (const char* written : {"@a 1 2 @b x", "", "@a", "x @b 1"}) {
                _dictionary* const made = dictionary_fromtext(written);
                CALL(made != nullptr, written, json(made));
                object_free(made);
            }
            _dictionary* const made = dictionary_sprintf("@a %d @b %s @c %g", 5, "word", 2.5);
            CALL(made != nullptr, json(made));

            title("arguments in place of what stands for them");
            atom arguments[] = {long_atom(10), symbol_atom("word"), float_atom(2.5)};
            // Covers a placeholder alone, one beyond the three arguments, one inside a word, the
            // bare sign, another sign and two placeholders in one text.
            for (const char* stored :
                 {"#1", "#2", "#3", "#9", "a#1b", "plain", "#0", "#", "$1", "#1 #2"})
                for (const long keep : {0, 1}) {
                    // old receives atoms that the caller must free, and changed their number. If
                    // old stays null, changed may still be the 7 from here, so it is used just
                    // when old is set.
                    long changed = 7;
                    atom* old = nullptr;
                    // Stored anew for each round, because replacing changes the entry in place.
                    dictionary_appendsym(made, gensym("a"), gensym(stored));
                    CALL(dictionary_replaceargs(made, gensym("a"), 3, arguments, '#', keep,
                                                &changed, &old),
                         stored, keep, json(made),
                         old ? std::vector<atom>(old, old + changed) : std::vector<atom>());
                    sysmem_freeptr(old);
                    old = nullptr;
                    // The same text once more as a string object, where the first half of the
                    // round used a symbol.
                    dictionary_appendstring(made, gensym("a"), stored);
                    CALL(dictionary_replaceargs(made, gensym("a"), 3, arguments, '#', keep,
                                                &changed, &old),
                         json(made),
                         old ? std::vector<atom>(old, old + changed) : std::vector<atom>());
                    sysmem_freeptr(old);
                }
            CALL(dictionary_replaceargs(made, gensym("absent"), 3, arguments, '#', 0, &count,
                                        &atoms));
            CALL(dictionary_replaceargs(made, gensym("a"), 3, arguments, '#', 0, nullptr, &atoms));
            CALL(dictionary_replaceargs(made, gensym("a"), 3, arguments, '#', 0, &count, nullptr));
            object_free(made);
        },
        20);
}

TEST_F(ContainerCalls, RegisteredDictionaries) {
    tell_calls("tests/kernel/containers/calls/dictobj.txt", [&] {
        symbol* name = gensym("callsdict");
        _dictionary* const d = dictionary_fromjson("{\"a\":1}");
        CALL(dictobj_namefromptr(d));
        CALL(dictobj_namefromptr(nullptr));
        // name is passed by address and told afterwards, since the call can write to it. The
        // searches further down use whatever it holds then.
        CALL(dictobj_register(d, &name) == d, name);
        CALL(dictobj_namefromptr(d));
        CALL(dictobj_findregistered_retain(nullptr));
        CALL(dictobj_findregistered_retain(gensym("")));
        CALL(dictobj_findregistered_clone(gensym("no such")));
        // This comes after registering, as a clone found by name needs the name to be known.
        _dictionary* const copy = dictobj_findregistered_clone(name);
        CALL(copy != d, json(copy));

        _atomarray* const array = atomarray_new(0, nullptr);
        _string* const string = string_new("text");
        void* const other = object_alloc(speakers());
        // One atom of each kind. The calls on the outlet below pick from it by position: 1 to 3
        // are a long, a float and a symbol, 4 is d, 6 the array and 9 a null object. An atom put
        // in between would shift them all.
        atom atoms[] = {atom{},
                        long_atom(1),
                        float_atom(2),
                        symbol_atom("x"),
                        object_atom(d),
                        object_atom(copy),
                        object_atom(array),
                        object_atom(string),
                        object_atom(other),
                        object_atom(nullptr),
                        typed_atom(ATYPE_SEMI, 0)};
        CALL(dictobj_atomtotype(nullptr));
        for (const atom& each : atoms) {
            CALL(dictobj_atomtotype(&each), each.type);
            // Works on a copy because the call may change the atom, for example into a symbol, and
            // the table is needed again for the outlet.
            atom safe = each;
            CALL(dictobj_atom_safety(&safe), safe.type == ATYPE_SYM ? safe.value.as_sym : nullptr);
        }
        atom plain = long_atom(3);
        CALL(dictobj_atom_release(&plain));
        atom retained = object_atom(d);
        CALL(dictobj_atom_safety_flags(&retained, 1), retained);
        // Set up again, as the call before may have left something else in the atom. After the
        // release, d is asked for its name to show that it is still registered.
        retained = object_atom(d);
        CALL(dictobj_atom_release(&retained), dictobj_namefromptr(d));
        retained = object_atom(array);
        CALL(dictobj_atom_release(&retained));

        outlet* const out = outlet_new(nullptr, nullptr);
        receiver* const ear = receiver_new("ear");
        outlet_add(out, ear);
        for (const char* selector : {"", "said"}) {
            CALL(dictobj_outlet_atoms_prefix(out, gensym(selector), 1, atoms + 1));
            CALL(dictobj_outlet_atoms_prefix(out, gensym(selector), 3, atoms + 1));
            CALL(dictobj_outlet_atoms_prefix(out, gensym(selector), 1, atoms + 4));
            CALL(dictobj_outlet_atoms_prefix(out, gensym(selector), 1, atoms + 6));
            CALL(dictobj_outlet_atoms_prefix(out, gensym(selector), 1, atoms + 9));
            // A float, a symbol and d together, so the dictionary stands inside a list and not
            // alone.
            CALL(dictobj_outlet_atoms_prefix(out, gensym(selector), 3, atoms + 2));
            dictobj_release(d); // what the list kept
        }
        CALL(dictobj_outlet_atoms(out, 2, atoms + 1));
        // 32768 atoms, one more than a 16-bit count can hold.
        std::vector<atom> many(INT16_MAX + 1, long_atom(1));
        CALL(dictobj_outlet_atoms(out, (long)many.size(), many.data()));
        object_free(ear);
        object_free(out);

        // The first three name a registered dictionary, another kind of object and a name that
        // isn't registered. The others are objects as they are.
        atom single[] = {symbol_atom("obj:dictionary:callsdict"),
                         symbol_atom("obj:other:callsdict"),
                         symbol_atom("obj:dictionary:none"),
                         object_atom(copy),
                         object_atom(string),
                         object_atom(array)};
        atom converted[6] = {};
        // Objects are compared by address: the dictionary and the string are checked for being
        // different from the ones passed in, and the array for being the same one.
        CALL(dictobj_convertatoms(6, single, nullptr, converted), converted[0], converted[1],
             converted[2], converted[3].value.as_obj != copy, converted[4].value.as_obj != string,
             converted[5].value.as_obj == array);
        // These three are objects of their own and are freed here. The array is left out because
        // it is freed once at the end, and d is still in use after this.
        for (const long each : {0, 3, 4})
            object_free(converted[each].value.as_obj);

        title("patterns");
        // The candidate has a as 1 and l as [1,2,3]. The patterns vary one thing at a time: no
        // keys, the same value, "*", another value, an absent key, and a list that is shorter,
        // different or longer. The last two hold the same keys in opposite order.
        for (const char* pattern : {"{}", "{\"a\":1}", "{\"a\":\"*\"}", "{\"a\":2}", "{\"b\":1}",
                                    "{\"l\":[1,2]}", "{\"l\":[1,3]}", "{\"l\":[1,2,3,4]}",
                                    "{\"l\":1.0}", "{\"a\":1,\"b\":1}", "{\"b\":1,\"a\":1}"}) {
            _dictionary* const wanted = dictionary_fromjson(pattern);
            _dictionary* const candidate = dictionary_fromjson("{\"a\":1,\"l\":[1,2,3]}");
            CALL(dictobj_validate(wanted, candidate), pattern);
            CALL(dictobj_validate(wanted, nullptr));
            CALL(dictobj_validate(nullptr, candidate));
            object_free(wanted);
            object_free(candidate);
        }
        object_free(array);
        object_free(string);
        object_free(other);
        object_free(copy);
        // Done last, since converting and looking up above need the name. The search that follows
        // shows whether the name went with it.
        CALL(dictobj_release(d));
        CALL(dictobj_findregistered_retain(name));
    });
}

TEST_F(ContainerCalls, StringsAndAtoms) {
    tell_calls("tests/kernel/containers/calls/atoms.txt", [&] {
        name_letters();
        title("strings");
        _string* nostring = nullptr;
        long size = 0, count = 0;
        char* text = nullptr;
        char** blob = nullptr;
        atom* atoms = nullptr;
        atom value = long_atom(7);
        // Reads count atoms, so both must be set by a call before it is used.
        const auto found = [&] { return std::vector<atom>(atoms, atoms + count); };
        CALL(string_getptr(nostring));
        CALL(string_reserve(nostring, 5));
        CALL(string_append(nostring, "x"));
        CALL(string_clear(nostring));
        CALL(string_replace(nostring, "x"));
        CALL(string_substitute(nostring, "x", "y", 0));
        CALL(string_chop(nostring, 1));
        CALL(string_getvalueof(nostring, &count, &atoms));
        CALL(string_setvalueof(nostring, 1, &value));
        CALL(string_getvaluetext(nostring, &size, &text));
        CALL(string_setvaluetext(nostring, "x"));
        CALL(string_setptr(nostring, nullptr));
        CALL(string_serializeblob(nostring, &blob));
        CALL(string_deserializeblob(nostring, 1, "x"));
        // The cast gives the null the same type as the texts, without which the list's type
        // couldn't be worked out.
        for (const char* first : {(const char*)nullptr, "", "a text"}) {
            _string* const x = string_new(first);
            // Tells the size next to the text, so growing, or keeping room after the text has
            // become shorter, is visible.
            state = [x] { return shown(string_getptr(x)) + " in " + std::to_string(x->size); };
            CALL(string_clear(x));
            CALL(string_replace(x, nullptr));
            CALL(string_append(x, nullptr));
            CALL(string_setvaluetext(x, nullptr));
            CALL(string_chop(x, 1));
            _string* const empty = string_clone(x);
            CALL(string_getptr(empty));
            object_free(empty);
            CALL(string_getvalueof(x, &count, &atoms), count, atoms);
            CALL(string_serializeblob(x, &blob), *blob);
            sysmem_freehandle(blob);
            CALL(string_serializeblob(x, nullptr));
            // "seven l" is 7 characters and fits the 8 with its closing zero. Adding "etters"
            // makes 13 and a zero, so the string has to grow.
            CALL(string_reserve(x, 8));
            CALL(string_append(x, "seven l"));
            CALL(string_append(x, "etters"));
            // Asks for less than the 14 bytes in use, which mustn't cut the text.
            CALL(string_reserve(x, 10));
            // The new text is the end of the old one, "letters", and lies in the string's own
            // memory. It has to be copied before that memory is freed or overwritten.
            CALL(string_replace(x, string_getptr(x) + 6));
            CALL(string_replace(x, "a fine day a"));
            // The text has small a's and no capital, so a change shows that the search ignores
            // case.
            CALL(string_substitute(x, "A", "the", 0));
            CALL(string_substitute(x, "A", "the", 1));
            CALL(string_substitute(x, "", "the", 1));
            CALL(string_substitute(x, nullptr, "the", 1));
            CALL(string_substitute(x, "the", nullptr, 1));
            CALL(string_chop(x, 0));
            CALL(string_chop(x, -1));
            CALL(string_chop(x, 3));
            // A size of 0 and a null text make the call allocate, and the caller frees the result.
            // Below it is given a room of 5 instead, which holds four characters and the zero.
            size = 0;
            text = nullptr;
            CALL(string_getvaluetext(x, &size, &text), size, text);
            sysmem_freeptr(text);
            char room[5] = "____";
            text = room;
            size = 5;
            CALL(string_getvaluetext(x, &size, &text), size, text);
            CALL(string_getvaluetext(x, nullptr, &text));
            CALL(string_getvaluetext(x, &size, nullptr));
            count = 0;
            atoms = nullptr;
            CALL(string_getvalueof(x, &count, &atoms), found());
            CALL(string_setvalueof(x, count - 1, atoms));
            sysmem_freeptr(atoms);
            atoms = nullptr;
            count = 0;
            _string* const copy = string_clone(x);
            CALL(string_getptr(copy), copy->size);
            object_free(copy);
            // In UTF-8 these three letters take two bytes each. A size of 4 ends after the second
            // letter and so cuts between characters.
            CALL(string_deserializeblob(x, 4, "\u00e4\u00f6\u00fc"));
            // The size is larger than the text, which has 5 characters, so copying must stop at
            // its closing zero.
            CALL(string_deserializeblob(x, 8, "short"));
            CALL(string_deserializeblob(x, 0, "none"));
            CALL(string_deserializeblob(x, 3, nullptr));
            // The string takes over the memory: the test keeps no pointer to it and doesn't free
            // it.
            CALL(string_setptr(x, newstr("own")));
            // Hands the string its own text. Freeing the old text before storing the new one would
            // leave it with dead memory.
            CALL(string_setptr(x, x->text));
            CALL(string_chop(x, 9));
            state = nullptr;
            object_free(x);
        }

        title("atom arrays");
        _atomarray* none = nullptr;
        atom three[] = {long_atom(1), float_atom(2.5), symbol_atom("x")};
        CALL(atomarray_setatoms(none, 3, three));
        CALL(atomarray_getatoms(none, &count, &atoms));
        CALL(atomarray_copyatoms(none, &count, &atoms));
        CALL(atomarray_getindex(none, 0, &value));
        CALL(atomarray_setindex(none, 0, &value));
        CALL(atomarray_getsize(none));
        CALL(atomarray_duplicate(none));
        CALL(atomarray_clone(none));
        CALL(atomarray_appendatom(none, three));
        CALL(atomarray_appendatoms(none, 3, three));
        CALL(atomarray_insertatom(none, three));
        CALL(atomarray_chuckindex(none, 0));
        CALL(atomarray_clear(none));
        CALL(atomarray_shift(none, 0, 1));
        CALL(atomarray_funall(none, (method)see, nullptr));
        CALL(atomarray_flags(none, 1));
        CALL(atomarray_getflags(none));
        CALL(atomarray_serializeblob(none, &blob));
        CALL(atomarray_deserializeblob(none, 2, "[]"));
        _atomarray* const x = atomarray_new(3, three);
        // Beside the atoms it tells how many would fit in the memory allocated, so that growing in
        // steps can be seen.
        state = [x] {
            return describe(x->ac, x->av) + " in " +
                   std::to_string(sysmem_ptrsize(x->av) / sizeof(atom)) +
                   (x->flags ? ", flags " + std::to_string(x->flags) : "");
        };
        CALL(atomarray_getatoms(x, nullptr, &atoms));
        CALL(atomarray_getatoms(x, &count, nullptr));
        CALL(atomarray_getatoms64(x, &count, &atoms), found());
        // For three atoms: before the start, the first, the last and one past the end.
        for (const long index : {-1, 0, 2, 3}) {
            CALL(atomarray_getindex(x, index, &value), index, value);
            CALL(atomarray_getindex(x, index, nullptr));
            // The new value carries its index, 12 for index 2, so the array shows where it was
            // written.
            atom next = long_atom(10 + index);
            CALL(atomarray_setindex(x, index, &next));
            CALL(atomarray_setindex(x, index, nullptr));
        }
        for (const long index : {-1, 0, 1, 2, 3})
            for (const long direction : {-1, 0, 1}) {
                // Each shift changes the array, so it is filled again first to give all the
                // combinations the same start.
                atomarray_setatoms64(x, 3, three);
                CALL(atomarray_shift(x, index, direction), index, direction);
            }
        atomarray_setatoms(x, 3, three);
        CALL(atomarray_appendatom(x, &three[1]));
        // The atoms to add lie in the array itself. If growing moves its memory, they must be read
        // before the old block goes.
        CALL(atomarray_appendatoms(x, 2, x->av));
        // Here too the atom comes from the array, and inserting may move it while it is being
        // copied.
        CALL(atomarray_insertatom(x, x->av + 2));
        CALL(atomarray_insertatom(x, x->av + 2));
        CALL(atomarray_appendatoms(x, 0, three));
        CALL(atomarray_appendatoms(x, 1, nullptr));
        CALL(atomarray_chuckindex(x, 0));
        // From 3 atoms, appending 1 and then 2 and inserting 2 makes 8, and one was just removed.
        // Index 6 is therefore the last of 7, and the same index in the next call is one past the
        // end.
        CALL(atomarray_chuckindex(x, 6));
        CALL(atomarray_chuckindex(x, 6));
        CALL(atomarray_chuckindex(x, -1));
        CALL(atomarray_flags(x, 1), atomarray_getflags(x));
        _atomarray* const copy = atomarray_clone(x);
        CALL(atomarray_getflags(copy), describe(copy->ac, copy->av));
        object_free(copy);
        long sum = 0;
        CALL(atomarray_funall(
                 x, (method) + [](atom* a, long* all) { *all += atom_getlong(a); }, &sum),
             sum);
        CALL(atomarray_serializeblob(x, &blob), *blob);
        sysmem_freehandle(blob);
        CALL(atomarray_serializeblob(x, nullptr));
        // Besides arrays there are an object, a number and texts that are cut short or empty. As
        // the same array is used throughout, a text that can't be read shows whether the content
        // from before survives.
        for (const char* written : {"[1,\"two\",{\"a\":1}]", "[]", "{}", "5", "[1,", "", "[8]"})
            CALL(atomarray_deserializeblob(x, 0, written), written);
        CALL(atomarray_deserializeblob(x, 0, nullptr));
        CALL(atomarray_chuckindex(x, 0));
        CALL(atomarray_setatoms(x, 1, nullptr));
        CALL(atomarray_setatoms(x, 2, three));
        CALL(atomarray_setatoms(x, 0, three));
        state = nullptr;
        object_free(x);

        title("atoms as texts and numbers");
        _string* const string = string_new("#2b");
        counted::alive = 0;
        void* const object = counted::make();
        // One atom of each kind, with placeholders as symbols, as dollar atoms and as a string.
        // The results of equal_to are positions in this table, so new kinds belong at its end.
        const atom kinds[] = {atom{},
                              long_atom(-12),
                              float_atom(2.125),
                              symbol_atom("word"),
                              symbol_atom("#1"),
                              symbol_atom("$2x"),
                              symbol_atom(""),
                              typed_atom(ATYPE_SYM, 0),
                              object_atom(string),
                              object_atom(object),
                              object_atom(nullptr),
                              typed_atom(ATYPE_SEMI, 0),
                              typed_atom(ATYPE_COMMA, 0),
                              typed_atom(ATYPE_DOLLAR, 1),
                              typed_atom(ATYPE_DOLLAR, 7),
                              typed_atom(ATYPE_DOLLAR, -1),
                              dollar_symbol_atom("2-x"),
                              dollar_symbol_atom("x"),
                              typed_atom(99, 0)};
        CALL(atom_string(nullptr));
        CALL(atom_replacearg(nullptr, 3, three, '#', 0, 0));
        // Answers the positions of all the atoms that equal the given one. The long -12, for
        // instance, finds itself at 1.
        const auto equal_to = [&](const atom& one) {
            std::string places;
            for (size_t i = 0; i < std::size(kinds); ++i)
                places += atom_equal(&one, &kinds[i]) ? std::to_string(i) + " " : "";
            return places;
        };
        for (const atom& each : kinds) {
            // The line isn't empty, so the text has to go behind what is there. It isn't reset
            // before the second call either, which adds to the longer line with a limit of 8.
            char line[32] = "so ";
            CALL(atom_string(&each), each.type);
            CALL(attostr(each.type, &each.value));
            CALL(appendatom(&each, line, sizeof line), line);
            CALL(appendatom(&each, line, 8), line);
            CALL(atom_toint(&each));
            CALL(atom_tofloat(&each));
            CALL(equal_to(each));
            for (const char prefix : {'#', '$'})
                for (const long keep : {0, 1})
                    for (const long arguments : {2, 3}) {
                        // The trailing 1 in the call leaves the replaced string alive, which the
                        // later rounds need because the table holds the same object. Placeholders
                        // count from 0, so "#2b" finds its argument when there are three and is
                        // past the end when there are two.
                        atom replaced = each;
                        CALL(atom_replacearg(&replaced, arguments, three, prefix, keep, 1), prefix,
                             keep, arguments, atom_string(&replaced));
                        // Frees just what a replacement made. An unchanged atom still holds the
                        // object of the table.
                        if (replaced.type == ATYPE_OBJ &&
                            replaced.value.as_obj != each.value.as_obj)
                            object_free(replaced.value.as_obj);
                    }
        }
        atom held = object_atom(string);
        CALL(atom_replacearg(&held, 3, three, '#', 0, 0), atom_string(&held)); // and frees it
        object_free(held.value.as_obj);
        CALL(atom_equal(nullptr, three));
        CALL(atom_equal(three, nullptr));

        title("lists as text");
        // The atoms written are "1 2.500000 x", which is 12 characters, or 13 with the closing
        // zero. The rooms lie below, on and above that border, and "before" shows what a room of 0
        // leaves.
        for (const long room : {0, 1, 2, 5, 11, 12, 13, 14, 40}) {
            char line[64] = "before";
            CALL(atoms_totext_bounded(line, room, 3, three), room, line);
        }
        CALL(atoms_totext_bounded(nullptr, 9, 3, three));
        char whole[64] = "before";
        CALL(atoms_totext(whole, 3, three), whole);
        CALL(atoms_totext(whole, 0, three), whole);
        int16_t read = 7;
        atom into[4] = {};
        // Three words are read into room for two, three and four atoms.
        for (const long capacity : {2, 3, 4})
            CALL(text_toatoms("1 2.5 x", &read, into, capacity), capacity, read, into[1]);

        title("room for atoms");
        char made = 7;
        for (const long given : {0, 2})
            for (const long wanted : {0, 1, 2, 3}) {
                // Called before each function, because all of them change count and atoms. With
                // given 0 no room is offered and the function has to make some; with 2 the array
                // into is offered, which is too small when 3 are wanted.
                const auto offer = [&] {
                    count = given;
                    atoms = given ? into : nullptr;
                    made = 7;
                };
                // into is an array on the stack and mustn't be freed, so just what a function
                // allocated is given back.
                const auto give_back = [&] {
                    if (atoms != into)
                        sysmem_freeptr(atoms);
                };
                offer();
                CALL(atom_alloc_array(wanted, &count, &atoms, &made), wanted, given, count, made,
                     atoms == into, atoms != nullptr);
                give_back();
                offer();
                CALL(copyatoms(wanted, three, &count, &atoms), count, atoms == into,
                     atoms != nullptr);
                give_back();
                offer();
                CALL(cloneatoms(wanted, three, &count, &atoms), count, atoms == into);
                give_back();
                offer();
                CALL(atom_alloc(&count, &atoms, &made), count, made, atoms == into);
                give_back();
            }
        count = 0;
        atoms = nullptr;
        CALL(atom_alloc(&count, &atoms, nullptr), count);
        // This call is offered the single atom that the one before allocated. That is room enough
        // for one, so a single free follows.
        CALL(atom_alloc(&count, &atoms, nullptr), count);
        sysmem_freeptr(atoms);
        CALL(atom_alloc(nullptr, &atoms, nullptr));
        CALL(atom_alloc(&count, nullptr, nullptr));
        CALL(atom_alloc_array(1, nullptr, &atoms, nullptr));
        CALL(atom_alloc_array(1, &count, nullptr, nullptr));
        CALL(copyatoms(1, three, nullptr, &atoms));
        CALL(copyatoms(1, three, &count, nullptr));
        atom objects[] = {object_atom(object), object_atom(nullptr), long_atom(1)};
        count = 0;
        atoms = nullptr;
        // Shows whether cloning atoms also clones the object in them or copies its address.
        CALL(cloneatoms(3, objects, &count, &atoms), count, atoms[0].value.as_obj == object);
        sysmem_freeptr(atoms);
        object_free(object);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
