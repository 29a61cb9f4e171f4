// What dictionaries, lists and tables become when many calls change the same ones.
#include "kernel/containers/atomarray.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictobj.h"
#include "kernel/containers/hashtab.h"
#include "kernel/containers/indexmap.h"
#include "kernel/containers/linklist.h"
#include "kernel/containers/wordlock.h"
#include "kernel/containers/zubstring.h"
#include "tests/support/callstory.h"
#include "tests/support/folder.h"
#include "zub/commonsyms.h"
#include "zub/path.h"

#include <cstring>
#include <set>

namespace {

// Teaches the story fixture how to print each kind of container, which callbacks a story can name
// and how to report the items these were called for. The tests below then register the functions
// under test and tell a story file.
class ContainerStories : public CallStory {
protected:
    void SetUp() override {
        CallStory::SetUp();
        // The lambdas below capture nothing, so they reach the fixture through this static. It has
        // to be set before one of them runs.
        present = this;
        // The list is read twice, from the head along next and from the tail along prev, where
        // each item is put in front of the text so far. Sound links give the same text both ways;
        // otherwise the second reading is printed as well. An item with flags gets a "!", so a
        // plain a and a flagged b read "2 a b! ".
        shows<_linklist>([](_linklist* list) {
            std::string text, back;
            for (linklistelem* each = list->head; each; each = each->next)
                text += present->called(each->thing) + (each->flags ? "! " : " ");
            for (linklistelem* each = list->tail; each; each = each->prev)
                back = present->called(each->thing) + (each->flags ? "! " : " ") + back;
            // The cast holds only for a list whose lock is a wordlock. A call that returns without
            // releasing it shows up as "locked" in the text.
            const bool locked =
                !list->readonly && list->lock && ((const wordlock*)list->lock)->isheld();
            return std::to_string(linklist_getsize(list)) + " " + text +
                   (text == back ? "" : "backwards " + back) + (locked ? "locked" : "");
        });
        shows<_dictionary>([](_dictionary* d) {
            const auto* const lock = (const recursive_wordlock*)d->mutex;
            return json(d) + (lock && lock->isheld() ? " locked" : "");
        });
        // The entries pass through a sorted set, so the text doesn't depend on the order in which
        // the table walks them. Keys are read as symbols, so a table to be printed can have no
        // other keys. Key a with value b and flags 2 reads "a=b!2 ".
        shows<_hashtab>([](_hashtab* table) {
            std::set<std::string> all;
            // The plus turns the lambda into a plain function pointer, which can then be cast to
            // method.
            hashtab_funall(
                table,
                (method) +
                    [](_hashtab_entry* e, std::set<std::string>* all) {
                        all->insert(std::string(((symbol*)e->key)->name) + "=" +
                                    present->called(e->value) +
                                    (e->flags ? "!" + std::to_string(e->flags) : "") + " ");
                    },
                &all);
            std::string text = std::to_string(hashtab_getsize(table)) + " ";
            for (const std::string& each : all)
                text += each;
            return text;
        });
        shows<_atomarray>([](_atomarray* x) { return "[" + describe(x->ac, x->av) + "]"; });
        shows<_string>([](_string* x) { return shown(string_getptr(x)); });
        functions["same"] = (method) + [](void* a, void* b) { return (long)(a == b); };
        // Compares the printed names and not the addresses, which could differ from run to run.
        // Equal names give 0 here as well as in "early".
        functions["later"] = (method) + [](void* a, void* b) { // by name
            return (long)(present->called(a) > present->called(b));
        };
        functions["early"] = (method) + [](void* a, void* b) {
            return (long)(present->called(a) < present->called(b));
        };
        functions["vowel"] = (method) + [](void* a, void*) {
            return (long)!!strchr("aeiou", present->called(a)[0]);
        };
        // Logs each item it is called for, which makes the order and the end of a walk visible. It
        // answers 1 for the item that is the argument itself and 0 for the others.
        functions["tell"] = (method) + [](void* a, void* b) {
            s_called += present->called(a) + " ";
            return (long)(a == b);
        };
        // Deletes items that start with a vowel from the very list that is calling it, so the walk
        // has to survive losing its current item. The name is read before the delete, since the
        // item may not outlive it.
        functions["free"] = (method) + [](void* a, void* list) { // while its list is walked
            s_called += present->called(a) + " ";
            if (strchr("aeiou", present->called(a)[0]))
                linklist_deleteobject((_linklist*)list, a);
            return 0L;
        };
        // Takes the log and leaves it empty, so that each report has only the calls since the last
        // one. After a and b it gives "called for a b " and a line end.
        happened = [] {
            return s_called.empty() ? "" : "called for " + std::exchange(s_called, {}) + "\n";
        };
    }

    static inline ContainerStories* present;
    static inline std::string s_called;
};

} // namespace

// The # makes the function's own name the name it is registered under, so stories and code can't
// drift apart. MAKE is for functions that return a new object, GIVE for those that hand an object
// over to a dictionary.
#define ADD(function) add(#function, function)
#define MAKE(function) make(#function, function)
#define GIVE(function) give(#function, function)

TEST_F(ContainerStories, OfDictionaries) {
    TestFolder folder;
    // Static because "write" and "read" below capture nothing. It is set apart from its
    // declaration, as an initializer would run only once and keep the first folder's id.
    static short s_path;
    s_path = folder.id();
    MAKE(dictionary_new);
    MAKE(dictionary_clone);
    MAKE(atomarray_new);
    MAKE(atomarray_clone);
    MAKE(atomarray_duplicate);
    MAKE(string_new);
    ADD(dictionary_clear);
    ADD(dictionary_appendatom);
    ADD(dictionary_appendlong);
    ADD(dictionary_appendfloat);
    ADD(dictionary_appendsym);
    ADD(dictionary_appendstring);
    ADD(dictionary_appendatoms);
    GIVE(dictionary_appenddictionary);
    GIVE(dictionary_appendatomarray);
    GIVE(dictionary_appendobject);
    ADD(dictionary_getatom);
    ADD(dictionary_getlong);
    ADD(dictionary_getfloat);
    ADD(dictionary_getsym);
    ADD(dictionary_getstring);
    ADD(dictionary_getatoms);
    // Written out because the macro has no room for the third argument.
    add("dictionary_copyatoms", dictionary_copyatoms, true);
    ADD(dictionary_getdeflong);
    ADD(dictionary_getdeffloat);
    ADD(dictionary_getdefsym);
    ADD(dictionary_getdefstring);
    ADD(dictionary_getdefatom);
    ADD(dictionary_hasentry);
    ADD(dictionary_entryisstring);
    ADD(dictionary_entryisatomarray);
    ADD(dictionary_entryisdictionary);
    ADD(dictionary_getentrycount);
    ADD(dictionary_deleteentry);
    ADD(dictionary_clone_to_existing);
    ADD(dictionary_merge_to_existing);
    ADD(dictionary_copyunique);
    ADD(dictionary_dump);
    ADD(dictobj_validate);
    ADD(atomarray_setatoms);
    ADD(atomarray_getindex);
    ADD(atomarray_getsize);
    ADD(atomarray_appendatom);
    ADD(atomarray_appendatoms);
    ADD(atomarray_chuckindex);
    ADD(atomarray_clear);
    ADD(string_append);
    ADD(string_chop);
    // Gives the keys as one symbol with spaces between, such as "a b". The names are copied into
    // the string before the keys are freed.
    add(
        "keys", +[](_dictionary* d, long ordered) {
            long count = 0;
            symbol** keys = nullptr;
            (ordered ? dictionary_getkeys_ordered : dictionary_getkeys)(d, &count, &keys);
            std::string all;
            for (long i = 0; i < count; ++i)
                all += std::string(all.empty() ? "" : " ") + keys[i]->name;
            dictionary_freekeys(d, count, keys);
            return gensym(all.c_str());
        });
    // The symbol is made before the text is freed, and a null text reads "none".
    add(
        "stringify", +[](_dictionary* d) {
            char* text = nullptr;
            dictionary_stringify(d, &text);
            symbol* const all = gensym(text ? text : "none");
            sysmem_freeptr(text);
            return all;
        });
    // The result is the return code, the atoms and then the message in one symbol. Count, atoms
    // and message start out empty, so a lookup that sets none of them can still be printed.
    add(
        "get_ex", +[](_dictionary* d, symbol* path) { // "a::b[1]::c"
            char message[2048] = "";
            long count = 0;
            atom* atoms = nullptr;
            const long code = dictionary_get_ex(d, path, &count, &atoms, message);
            return gensym((std::to_string(code) + " " + describe(count, atoms) + message).c_str());
        });
    // The atoms are described first and freed after, as the description reads them.
    add(
        "toatoms", +[](_dictionary* d) {
            long count = 0;
            atom* atoms = nullptr;
            dictobj_dictionarytoatoms(d, &count, &atoms);
            const std::string all = describe(count, atoms);
            sysmem_freeptr(atoms);
            return gensym(all.c_str());
        });
    // Starts from null, so a conversion that makes nothing returns null and not a stray pointer.
    make(
        "fromatoms", +[](long count, const atom* atoms) {
            _dictionary* made = nullptr;
            dictobj_dictionaryfromatoms(&made, count, atoms);
            return made;
        });
    // The message is dropped: a story sees only the dictionary that came of the text, or null.
    make(
        "fromtext", +[](const char* text, long isjson) {
            _dictionary* made = nullptr;
            char message[256] = "";
            dictobj_dictionaryfromstring(&made, text, isjson, message);
            return made;
        });
    add(
        "write",
        +[](_dictionary* d, const char* name) { return dictionary_write(d, name, s_path); });
    // Looks in the folder that "write" uses, so a story can read back what it wrote.
    make(
        "read", +[](const char* name) {
            _dictionary* made = nullptr;
            dictionary_read(name, s_path, &made);
            return made;
        });
    // Comes last, when all the functions are registered and while the folder still exists.
    tell("tests/kernel/containers/stories/dictionaries.txt");
}

TEST_F(ContainerStories, OfLists) {
    MAKE(linklist_new);
    ADD(linklist_getsize);
    ADD(linklist_getindex);
    ADD(linklist_objptr2index);
    ADD(linklist_last);
    ADD(linklist_next);
    ADD(linklist_prev);
    ADD(linklist_findfirst);
    ADD(linklist_append);
    ADD(linklist_insertindex);
    ADD(linklist_insert_sorted);
    ADD(linklist_reverse);
    ADD(linklist_rotate);
    ADD(linklist_swap);
    ADD(linklist_sort);
    ADD(linklist_substitute);
    ADD(linklist_deleteindex);
    ADD(linklist_chuckindex);
    ADD(linklist_deleteobject);
    ADD(linklist_chuckobject);
    ADD(linklist_clear);
    ADD(linklist_prune);
    ADD(linklist_funall);
    ADD(linklist_funall_break);
    ADD(linklist_funindex);
    ADD(linklist_flags);
    ADD(linklist_getflags);
    ADD(linklist_readonly);
    // The !! makes 1 of any nonzero result, so a story can tell success from failure without
    // depending on the value itself. The three functions after this one do the same.
    add(
        "before", +[](_linklist* x, void* o, void* other) {
            return (long)!!linklist_insertbeforeobjptr(x, o, other);
        });
    add(
        "after", +[](_linklist* x, void* o, void* other) {
            return (long)!!linklist_insertafterobjptr(x, o, other);
        });
    add(
        "moveafter", +[](_linklist* x, void* o, void* other) {
            return (long)!!linklist_moveafterobjptr(x, o, other);
        });
    add(
        "movebefore", +[](_linklist* x, void* o, void* other) {
            return (long)!!linklist_movebeforeobjptr(x, o, other);
        });
    // Tables share this story with the lists and can be given the same callbacks.
    MAKE(hashtab_new);
    ADD(hashtab_store);
    ADD(hashtab_storeflags);
    ADD(hashtab_store_safe);
    ADD(hashtab_lookup);
    ADD(hashtab_lookupflags);
    ADD(hashtab_delete);
    ADD(hashtab_chuckkey);
    ADD(hashtab_clear);
    ADD(hashtab_getsize);
    ADD(hashtab_findfirst);
    ADD(hashtab_flags);
    ADD(hashtab_getflags);
    ADD(hashtab_keyflags);
    ADD(hashtab_getkeyflags);
    ADD(hashtab_readonly);
    tell("tests/kernel/containers/stories/lists.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
