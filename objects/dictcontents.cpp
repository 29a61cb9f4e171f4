// What dict boxes and scripts do with a named dictionary.
#include "kernel/checks.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/containers/heldpath.h"
#include "kernel/object/obex.h"
#include "kernel/object/watch.h"
#include "kernel/text/numbertext.h"
#include "objects/dict.h"
#include "objects/leftbehind.h"
#include "objects/object_class.h"
#include "patcher/boxes/passage.h"
#include "zub/atomarray.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/coll.h"
#include "zub/commonsyms.h"
#include "zub/dictionary_files.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/objectfiles.h"
#include "zub/registry.h"
#include "zub/saving.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// --- Instances of one name

namespace {
// Maps a name to the objects that bear it, in the order in which they took it. A list in it isn't
// left empty: leave_name erases the entry of the last bearer, and take_name pushes right after it
// has created one, under the same lock. That is why instances_of can read a missing entry as
// "nobody", and why take_name may use the front element as the oldest bearer.
struct Instances {
    std::mutex lock; // guards the table, and the names and dictionaries of all instances
    std::unordered_map<symbol*, std::vector<dictobj*>> by_name;
};
} // namespace

// Never destroyed: objects are freed until the very end.
static Instances& s_instances = *new Instances;

// The caller holds the lock; this doesn't take it. A name that isn't in the table returns early,
// so dictobj_free can call this for an object whose construction stopped before it got a name.
static void leave_name(dictobj* x) {
    needs_lock(s_instances.lock);
    const auto place = s_instances.by_name.find(x->name);
    if (place == s_instances.by_name.end())
        return;
    std::erase(place->second, x);
    if (place->second.empty())
        s_instances.by_name.erase(place);
}

// Those that nobody uses any more.
static void release_former(dictobj* x) {
    // Dictionaries that take_name has replaced wait in x->former while some DictInUse may still
    // work with them. They are moved to this local list under the lock and released after it, so
    // that whatever a release sets off doesn't run with the table locked.
    std::vector<void*> free;
    {
        std::lock_guard hold(s_instances.lock);
        // Whoever raises the counter after this has read zero also loads x->dictionary after that,
        // and take_name had exchanged it before it appended the old one. So a new user can't get
        // hold of what is released here. If somebody is counted, nothing is lost: the last
        // DictInUse to go calls this again.
        if (__atomic_load_n(&x->users, __ATOMIC_SEQ_CST))
            return;
        free.resize((size_t)linklist_getsize(x->former));
        linklist_makearray(x->former, free.data(), (long)free.size());
        // The pointers are still needed below, so the clear must not free them. dictobj_new gives
        // the list KFLAG_DATA for this.
        linklist_clear(x->former);
    }
    for (void* d : free)
        object_release(d);
}

static _dictionary* begin_use(dictobj* x) {
    __atomic_add_fetch(&x->users, 1, __ATOMIC_SEQ_CST); // before looking: see dictobj_setname
    // With the two steps the other way round, another thread could swap and release the dictionary
    // between the load and the count, and the lock below would be taken on freed memory. Counted
    // first, the user either gets the new dictionary or keeps the old one waiting in x->former.
    _dictionary* const d = __atomic_load_n(&x->dictionary, __ATOMIC_SEQ_CST);
    dictionary_transaction_lock(d);
    return d;
}

DictInUse::DictInUse(dictobj* owner) : root(begin_use(owner)), x(owner) {
}

DictInUse::~DictInUse() {
    // It unlocks the dictionary that was locked, not x->dictionary: the object may have taken
    // another name in the meantime.
    dictionary_transaction_unlock(root);
    // The size is read without the lock, as a hint. If take_name appends just after this look, its
    // own call of release_former comes later still and finds the counter already lowered.
    if (!__atomic_sub_fetch(&x->users, 1, __ATOMIC_SEQ_CST) && linklist_getsize(x->former))
        release_former(x);
}

// A patcher that opens may name it by a message: what its file has brought goes along.
static bool goes_along(dictobj* x) {
    // The flag is set in dictobj_new when contents from the patcher were copied in, and take_name
    // clears it, so this holds for the first new name at most. If others share the old name, the
    // contents belong to them as well and stay there.
    return x->brought && eventcontext_isloading() && dictobj_isalone(x);
}

// Gives the object the dictionary registered under the name, or registers a new one. The object
// holds one reference to it, which ends either through x->former or in dictobj_free. On failure
// the object keeps its former name and dictionary, as nothing of it changes before the
// registration has worked.
static long take_name(dictobj* x, symbol* name) {
    _dictionary* found = dictobj_findregistered_retain(name);
    if (!found) {
        _dictionary* const made = dictionary_new();
        if (made && goes_along(x)) {
            // The copy is made before the registration, while nobody can look up the new
            // dictionary yet, so no one meets it half filled.
            DictInUse dict(x);
            dictionary_clone_to_existing(dict.root, made);
        }
        // The name goes by address, so what is stored in the object and the table below is what
        // dictobj_register leaves in it.
        found = made ? dictobj_register(made, &name) : nullptr;
        if (!found) {
            if (made)
                object_free(made);
            return KERR_GENERIC;
        }
    }
    _dictionary* old;
    {
        // Name, dictionary and table change in one step for those who hold the lock. The old
        // dictionary joins x->former in here too, as release_former counts on users and list being
        // looked at under this lock.
        std::lock_guard hold(s_instances.lock);
        leave_name(x);
        __atomic_store_n(&x->name, name, __ATOMIC_RELAXED);
        old = __atomic_exchange_n(&x->dictionary, found, __ATOMIC_SEQ_CST);
        std::vector<dictobj*>& all = s_instances.by_name[name];
        // The first bearer of a name starts with TOLD_NOTHING. A later one shares contents that
        // already have a history, so it takes over what the oldest bearer says about them.
        x->first = all.empty();
        __atomic_store_n(&x->told,
                         x->first ? TOLD_NOTHING : __atomic_load_n(&all[0]->told, __ATOMIC_RELAXED),
                         __ATOMIC_RELAXED);
        all.push_back(x);
        if (old)
            linklist_append(x->former, old);
    }
    x->brought = false;
    // This has to wait until the block above has ended: release_former locks the same mutex, which
    // can't be locked twice by one thread.
    if (old)
        release_former(x);
    return KERR_NONE;
}

// An attribute's setter.
static long dictobj_setname(dictobj* x, void*, long argc, atom* argv) {
    symbol* name = argc > 0 && argv[0].type == ATYPE_SYM ? argv[0].value.as_sym : common_sym(empty);
    if (name == __atomic_load_n(&x->name, __ATOMIC_RELAXED))
        return KERR_NONE;
    if (name == x->passed) { // the box takes its settings, once
        x->passed = nullptr;
        return KERR_NONE;
    }
    if (name == common_sym(empty))
        name = symbol_unique();
    const ObjectWatch lives(x); // those who hear of what was typed may free it
    // What was typed goes into the dictionary of the old name, so this has to come before
    // take_name swaps it. Afterwards the editor is filled with what the new name holds.
    const bool shows = x->editor && systhread_ismainthread() && dictobj_taketyped(x);
    // If the object is gone, the result is an error, and since that also skips
    // dictobj_showcontents, nothing below touches the freed memory.
    const long failed = lives ? take_name(x, name) : (long)KERR_GENERIC;
    if (shows && !failed)
        dictobj_showcontents(x);
    return failed;
}

// --- What undo of another name brings back: nobody else may have it

static long dictobj_getcontents(dictobj* x, void*, long* count, atom** atoms) {
    char** json = nullptr;
    if (x->editor && systhread_ismainthread())
        dictobj_taketyped(x);
    {
        DictInUse dict(x);
        if (dictionary_serializeblob(dict.root, &json))
            return KERR_GENERIC;
    }
    if (x->text)
        object_free(x->text);
    x->text = string_new(*json);
    sysmem_freehandle(json);
    return x->text ? atom_setformat(count, atoms, "o", x->text) : (long)KERR_OUT_OF_MEMORY;
}

// Text that is empty or can't be parsed, and a dictionary that others share, leave everything as
// it is, and the result is still KERR_NONE. Whether the object is alone is asked before parsing,
// so shared contents cost no work.
static long dictobj_setcontents(dictobj* x, void*, long count, atom* atoms) {
    _dictionary* parsed = nullptr;
    const char* const text = count < 1             ? ""
                             : atomisstring(atoms) ? string_getptr((_string*)atoms->value.as_obj)
                                                   : atom_getsym(atoms)->name;
    if (!*text || !dictobj_isalone(x) || dictobj_dictionaryfromstring(&parsed, text, 1, nullptr) ||
        !parsed)
        return KERR_NONE;
    const ObjectWatch lives(x);
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, x); // the edit is known
    dictobj_replace(x, parsed);
    eventcontext_end();
    // dictobj_replace has copied the contents, so the parsed dictionary is still ours. Freeing it
    // and ending the context don't need x and come before the check, or they would be skipped when
    // a listener has freed the object.
    object_free(parsed);
    if (!lives)
        return KERR_NONE;
    // In a loading context tell_instances leaves this mark alone, so it is set here.
    dictobj_settold(x, TOLD_BYHAND);
    dictobj_showcontents(x);
    return KERR_NONE;
}

void dictobj_addcontentsattribute(zubclass* c) {
    // Both accessors are given because there is no field behind this attribute: the text is made
    // when somebody asks, and parsed when somebody sets it.
    class_addattr(c, attr_offset_new("contents", "atom"_sym, 0, (method)dictobj_getcontents,
                                     (method)dictobj_setcontents, 0));
    class_attr_addattr_parse(c, "contents", "invisible", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "contents", "selfsave", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "name", "changes", ps_symbol, 0, "contents");
}

void dictobj_addnameattributes(zubclass* c) {
    // There is a setter but no getter: the name can be read straight from its field, while a
    // change has to go through dictobj_setname, which swaps the dictionary and the entry in the
    // table along with it.
    class_addattr(c, attr_offset_new("name", ps_symbol, 0, nullptr, (method)dictobj_setname,
                                     offsetof(dictobj, name)));
    class_attr_addattr_parse(c, "name", "label", ps_symbol, 0, "Name");
    class_attr_addattr_parse(c, "name", "category", ps_symbol, 0, "Dictionary");
    class_attr_addattr_parse(c, "name", "basic", "long"_sym, 0, "1");
    class_addattr(
        c, attr_offset_new("quiet", "char"_sym, 0, nullptr, nullptr, offsetof(dictobj, quiet)));
    class_attr_addattr_parse(c, "quiet", "label", ps_symbol, 0, "Quiet");
    class_attr_addattr_parse(c, "quiet", "category", ps_symbol, 0, "Behavior");
    class_attr_addattr_parse(c, "quiet", "style", ps_symbol, 0, "onoff");
    class_attr_addattr_parse(c, "quiet", "basic", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "quiet", "introduced", ps_symbol, 0, "7.0.0");
    class_attr_addattr_parse(c, "quiet", "save", "long"_sym, 0, "2");
    class_attr_addattr_parse(c, "quiet", "default", "long"_sym, 0, "0");
}

// --- Telling about changes

void dictobj_takeedits(dictobj* x) {
    const int32_t edited = __atomic_exchange_n(&x->editedhere, 0, __ATOMIC_RELAXED);
    if (edited == SHAREDDATA_EDITED)
        shareddata_edited(x, x->name);
    else if (edited)
        shareddata_changed(x, x->name);
}

// Runs from the queue element that dictobj_new makes, or directly from dictobj_tellchangenow. The
// edited mark is cleared first in the condition, so it goes even when the object doesn't embed its
// contents. The notification comes last, since those who hear it may free the object.
void dictobj_tellchange(dictobj* x) {
    void* box = nullptr; // which alone is recorded anew: these come often while a patcher plays
    dictobj_takeedits(x);
    if (__atomic_exchange_n(&x->edited, 0, __ATOMIC_RELAXED) && x->embed &&
        !shareddata_isown(x, x->name) && !object_obex_lookup(x, common_sym(hash_B), &box) && box)
        object_method(box, "contentschanged"_sym);
    object_notify(x, common_sym(modified), nullptr);
}

// Returns a copy, so that callers can go through it and call out without holding the lock. The
// copy doesn't keep the objects alive: whoever runs foreign code between two of them has to look
// again, as dictobj_tellchangenow does.
std::vector<dictobj*> instances_of(symbol* name) {
    std::lock_guard hold(s_instances.lock);
    const auto place = s_instances.by_name.find(name);
    return place == s_instances.by_name.end() ? std::vector<dictobj*>() : place->second;
}

// Serves for both the edited and the ahead marks. While a patcher loads, contents that are put in
// place are not edits, and the mark stays as it was.
static void note_edit(int32_t& edited) {
    if (!__atomic_load_n(&edited, __ATOMIC_RELAXED) && !eventcontext_isloading())
        __atomic_store_n(&edited, 1, __ATOMIC_RELAXED);
}

static void note_edithere(dictobj* x) {
    int32_t before = __atomic_load_n(&x->editedhere, __ATOMIC_RELAXED);
    const auto now = before == SHAREDDATA_EDITED ? before : (int32_t)shareddata_kindofedit();
    // Raises the mark and doesn't lower it: a weaker kind of edit can't hide a stronger one that
    // hasn't been reported. A failed exchange loads the current value into "before", so the loop
    // ends as soon as another thread has stored something at least as high.
    while (before < now && !__atomic_compare_exchange_n(&x->editedhere, &before, now, true,
                                                        __ATOMIC_RELAXED, __ATOMIC_RELAXED))
        ;
}

void dictobj_tellchangenow(dictobj* x) {
    // Kept in a local, as x itself may be freed by one of those who are told.
    symbol* const name = x->name;
    note_edithere(x);
    for (dictobj* const each : instances_of(name)) {
        const std::vector<dictobj*> left = instances_of(name); // who was told may have freed some
        if (std::find(left.begin(), left.end(), each) == left.end())
            continue;
        // A call that is already queued would tell the same change a second time.
        qelem_unset(each->changed);
        note_edit(each->edited);
        dictobj_tellchange(each);
    }
}

// Marks the objects that share the name and queues their calls of dictobj_tellchange. As nothing
// is called at once, the lock can be held for the whole loop. Without "changed" there is news to
// pass on but no new contents: the ahead and told marks stay, and just the edited mark is set.
static void tell_instances(dictobj* x, bool changed) {
    const bool told = changed && !eventcontext_isloading();
    note_edithere(x);
    std::lock_guard hold(s_instances.lock);
    if (const auto place = s_instances.by_name.find(x->name); place != s_instances.by_name.end())
        for (dictobj* each : place->second) {
            note_edit(each->edited);
            if (changed)
                note_edit(each->ahead);
            if (told)
                __atomic_store_n(&each->told, TOLD_BYMESSAGES, __ATOMIC_RELAXED);
            qelem_set(each->changed);
        }
}

// tell_instances sets the ahead mark whether or not an object has a file, so it means something
// only together with a typed file name.
static bool is_ahead(const dictobj* x) {
    return x->typed && __atomic_load_n(&x->ahead, __ATOMIC_RELAXED);
}

// To be called when the contents under the name equal the given file. Objects whose typed text
// leads to that file then record it as the one they have found, with its sum, and no longer count
// as ahead of it. "by" is the object whose watcher isn't restarted.
void dictobj_isasfile(symbol* name, const char* file, t_pathid folder, const dictobj* by) {
    symbol* const filename = gensym(file);
    const uint32_t sum = objectfiles_sum(file, folder);
    for (dictobj* const each : instances_of(name)) {
        if (each->found == filename && each->foundin == folder)
            each->foundsum = sum;
        // Those that watch the file, too, hear of this a second later. If they read it then, what
        // was edited in the meantime would be gone. One that couldn't write may watch any.
        const bool same = each->filename == filename && each->folder == folder;
        if (each != by && each->watcher && (same || !each->filename))
            filewatcher_start(each->watcher);
        // Saves the search for objects that are already up to date. One that is ahead goes on even
        // with the same file, because its mark has to be cleared below. An undecided search counts
        // as no, so that no file is recorded that the text may not mean.
        const bool known = each->found == filename && each->foundin == folder && !is_ahead(each);
        if (known || !each->typed ||
            !dictobj_finds(each, each->typed, file, folder).value_or(false))
            continue;
        each->found = filename;
        each->foundin = folder;
        each->foundsum = sum;
        __atomic_store_n(&each->ahead, 0, __ATOMIC_RELAXED);
    }
}

long dictobj_modify(dictobj* x, _dictionary* changed) {
    _dictionary* own;
    {
        DictInUse dict(x);
        own = dict.root;
        // Retained while in use, as the notification further down comes after the lock is gone,
        // and by then another name may have replaced this dictionary in the object.
        object_retain(own);
    }
    if (changed && changed != own)
        object_notify(changed, common_sym(modified), nullptr);
    tell_instances(x, changed != nullptr);
    object_notify(own, common_sym(modified), nullptr);
    dictobj_release(own);
    return KERR_NONE;
}

void dictobj_written(symbol* name, _dictionary* d) {
    const std::vector<dictobj*> all = instances_of(name);
    if (all.empty())
        object_notify(d, common_sym(modified), nullptr);
    else
        dictobj_modify(all.front(), d);
}

namespace {
// The dictionaries of a change that somebody listens to. They are told after the lock is gone.
class Change {
public:
    // Declare it before the DictInUse of the same scope: C++ destroys in reverse order, so this
    // destructor runs when the dictionary is unlocked. A method that returns before it calls
    // note() tells nobody.
    explicit Change(dictobj* owner) : x(owner) {}
    ~Change() {
        if (!changed)
            return;
        tell_instances(x, true); // first, as who is told may free the object
        for (_dictionary* d : {inner, root})
            if (d) {
                object_notify(d, common_sym(modified), nullptr);
                dictobj_release(d);
            }
    }
    Change(const Change&) = delete;
    Change& operator=(const Change&) = delete;

    // While the dictionary is in use.
    void note(const DictInUse& dict, _dictionary* where) {
        changed = true;
        root = keep(dict.root);
        // A change at the top level has no inner dictionary, or the root would be told twice.
        // Otherwise the inner one hears first and the root after it.
        inner = where != dict.root ? keep(where) : nullptr;
    }

private:
    static _dictionary* keep(_dictionary* d) {
        // With no listener there is nobody to tell, and the null makes the destructor pass over
        // it. Otherwise the reference keeps the dictionary until it has been told and released
        // there.
        if (!object_heard(d))
            return nullptr;
        object_retain(d);
        return d;
    }

    dictobj* const x;
    bool changed = false;
    _dictionary* inner = nullptr;
    _dictionary* root = nullptr;
};

// Tells "no index in the path" from an index that is out of range. For instance -1 is an index,
// and set_one reports it as such.
constexpr int32_t no_index = INT32_MIN;

// Has to be destroyed before the DictInUse that it was found in.
struct Place {
    HeldPath held;
    _dictionary* dictionary = nullptr;
    symbol* key = nullptr;
    int32_t index = no_index;
    bool found;

    // Resolves a path to the dictionary and key it ends in, and an index if there is one. Error
    // messages are off while it looks when the object is quiet or no index is wanted, as in
    // dictobj_contains, where a missing key is an ordinary answer. The previous setting is put
    // back afterwards.
    Place(dictobj* x, const DictInUse& dict, atom* path, bool create, bool with_index = true) {
        const bool before = dictobj_setsilent(x->quiet || !with_index);
        found = !dictobj_key_parse_held(held, x, dict.root, path, create, &dictionary, &key,
                                        with_index ? &index : nullptr);
        dictobj_setsilent(before);
    }
};

// Used to find out whether dictobj_convertatoms made a copy or handed back the same pointer. Two
// null objects count as the same too, so callers that care about null check for it themselves.
bool is_same_object(const atom& a, const atom& b) {
    return a.type == ATYPE_OBJ && b.type == ATYPE_OBJ && a.value.as_obj == b.value.as_obj;
}

void free_objects(const std::vector<atom>& atoms) {
    for (const atom& each : atoms)
        if (each.type == ATYPE_OBJ && each.value.as_obj)
            object_free(each.value.as_obj);
}

// With copies of what is in it. Null when memory runs out.
_atomarray* copy_list(_atomarray* list) {
    long count = 0;
    atom* atoms = nullptr;
    atomarray_getatoms(list, &count, &atoms);
    std::vector<atom> copies((size_t)count);
    dictobj_convertatoms(count, atoms, nullptr, copies.data());
    // What the conversion returned unchanged still belongs to the old list, and two lists would
    // then free it. It is cloned, and where that fails an empty atom takes its place, so the
    // positions of the others stay the same.
    for (long i = 0; i < count; ++i)
        if (is_same_object(copies[(size_t)i], atoms[i])) {
            void* const copy = object_clone(atoms[i].value.as_obj);
            copies[(size_t)i] = copy ? atom{ATYPE_OBJ, {.as_obj = copy}} : atom{};
        }
    _atomarray* const made = atomarray_new(count, copies.data());
    // From here the list owns the copies. If it couldn't be made they have no owner and are freed
    // here.
    if (made)
        atomarray_flags(made, ATOMARRAY_FLAG_FREECHILDREN);
    else
        free_objects(copies);
    return made;
}

// Atoms whose objects are ours until they are taken.
class Converted {
public:
    Converted(long argc, atom* argv) : atoms((size_t)argc) {
        dictobj_convertatoms(argc, argv, nullptr, atoms.data());
        for (size_t i = 0; i < atoms.size(); ++i) {
            atom& made = atoms[i];
            // A null object that was passed in is no failed copy. Any other argument that ends up
            // as a null object below clears "copied".
            if (made.type != ATYPE_OBJ || (argv[i].type == ATYPE_OBJ && !argv[i].value.as_obj))
                continue;
            // The object is still somebody else's. A list gets a copy of its own; for other kinds
            // the null marks the failure and also keeps the destructor from freeing what isn't
            // ours.
            if (is_same_object(made, argv[i]))
                made.value.as_obj = atomisatomarray(argv + i)
                                        ? copy_list((_atomarray*)argv[i].value.as_obj)
                                        : nullptr;
            copied &= made.value.as_obj != nullptr;
        }
    }
    ~Converted() { free_objects(atoms); }
    Converted(const Converted&) = delete;
    Converted& operator=(const Converted&) = delete;

    // To be called once a dictionary has accepted the atoms. Before that, leaving the scope on any
    // path frees them; after it there is nothing left to free.
    void taken() { atoms.clear(); }

    std::vector<atom> atoms;
    // Whether there is a copy of each object. The object itself can't be stored: whoever owns it
    // may free it at any time.
    bool copied = true;
};
} // namespace

// --- Storing

void dictobj_replace(dictobj* x, _dictionary* contents) {
    // Fills the existing dictionary instead of putting another in its place, so the objects and
    // scripts that share it see the new contents. The contents passed in are copied and still
    // belong to the caller.
    Change change(x);
    DictInUse dict(x);
    dictionary_clone_to_existing(contents, dict.root);
    change.note(dict, dict.root);
}

void dictobj_settold(dictobj* x, int32_t told) {
    for (dictobj* const each : instances_of(x->name))
        __atomic_store_n(&each->told, told, __ATOMIC_RELAXED);
}

void dictobj_type(dictobj* x, _dictionary* contents) {
    // Has to be read before the replacement, which marks a change as TOLD_BYMESSAGES unless a
    // patcher is loading. Afterwards the earlier value is put back, raised to TOLD_BYHAND if it
    // was lower.
    const int32_t before = __atomic_load_n(&x->told, __ATOMIC_RELAXED);
    dictobj_replace(x, contents);
    dictobj_settold(x, std::max<int32_t>(before, TOLD_BYHAND));
}

bool dictobj_isalone(dictobj* x) {
    // The object counts itself, so one is alone; so is one that has no entry in the table yet.
    return instances_of(x->name).size() < 2;
}

dictobj* dictobj_witheditor(dictobj* x) {
    for (dictobj* const each : instances_of(x->name))
        if (each->editor)
            return each;
    return nullptr;
}

void dictobj_clone(dictobj* x, symbol* name) {
    if (name == __atomic_load_n(&x->name, __ATOMIC_RELAXED))
        return object_warn(x, "cannot clone dictionary '%s' to itself.", name->name);
    // A copy, as two that clone each other would wait for each other.
    if (_dictionary* const found = dictobj_findregistered_clone(name)) {
        dictobj_replace(x, found);
        object_free(found);
    }
}

void dictobj_clear(dictobj* x) {
    Change change(x);
    DictInUse dict(x);
    dictionary_clear(dict.root);
    change.note(dict, dict.root);
}

// Returns true when the value has gone into the dictionary, which is the sign for store() to give
// up its ownership. After false the value is still the caller's to free.
static bool set_one(dictobj* x, const Place& at, Converted& values) {
    atom& value = values.atoms[0];
    if (value.type < ATYPE_LONG || value.type > ATYPE_OBJ) {
        object_error(x, "can't set key with this data type");
        return false;
    }
    if (at.index == no_index)
        return !dictionary_appendatom(at.dictionary, at.key, &value);
    long argc = 0;
    atom* argv = nullptr;
    dictionary_getatoms_ext(at.dictionary, at.key, 0, &argc, &argv);
    if (argc < 1)
        return false;
    // Members are replaced but not added: with three values, 0 to 2 are accepted, while 3 and -1
    // are refused, silently if the object is quiet.
    if (at.index < 0 || at.index >= argc) {
        if (!x->quiet)
            object_error(x, "index out of range for key %s", at.key->name);
        return false;
    }
    // The new value is in place before the old object is freed, so the array doesn't hold a
    // dangling pointer in between. It is freed only if the dictionary owns what is under that key.
    const atom old = argv[at.index];
    argv[at.index] = value;
    if (old.type == ATYPE_OBJ && dictionary_ownsatoms(at.dictionary, at.key))
        object_free(old.value.as_obj);
    return true;
}

static void store(dictobj* x, atom* path, bool create, long argc, atom* argv) {
    // Looking up other dictionaries comes first: no two are locked at the same time.
    _dictionary* named = nullptr;
    // The pair "dictionary foo" stores a copy of the contents of foo as one value. If no
    // dictionary has that name, the two symbols are stored as they are.
    if (argc > 1 && argv[0].type == ATYPE_SYM && argv[0].value.as_sym == common_sym(dictionary) &&
        argv[1].type == ATYPE_SYM)
        named = dictobj_findregistered_clone(argv[1].value.as_sym);
    atom only = {};
    atom_setobj(&only, named);
    if (!named)
        atom_setsym(&only, common_sym(empty));
    Converted values(named || !argc ? 0 : argc, argv);
    // The copy joins the converted atoms so that their destructor frees it if the path isn't found
    // or the storing fails. Without values, the empty symbol is stored instead.
    if (named || !argc)
        values.atoms.push_back(only);
    if (!values.copied)
        return object_error(x, "can't set key with this data type");

    Change change(x);
    DictInUse dict(x);
    const Place at(x, dict, path, create);
    if (!at.found)
        return;
    if (at.index != no_index && argc != 1)
        return object_error(x, "wrong number of values for setting array member %s", at.key->name);
    const bool stored =
        values.atoms.size() == 1
            ? set_one(x, at, values)
            : !dictionary_appendatoms(at.dictionary, at.key, (long)values.atoms.size(),
                                      values.atoms.data());
    if (!stored)
        return;
    values.taken();
    change.note(dict, at.dictionary);
}

void dictobj_set(dictobj* x, symbol* selector, long argc, atom* argv) {
    if (argc > 0)
        store(x, argv, selector == "replace"_sym, argc - 1, argv + 1);
}

// False when there is nothing yet to append to.
static bool append(dictobj* x, atom* path, long argc, atom* argv) {
    Converted values(argc, argv);
    if (!values.copied) {
        object_error(x, "can't set key with this data type");
        return true;
    }
    Change change(x);
    DictInUse dict(x);
    const Place at(x, dict, path, true);
    if (!at.found)
        return false;
    void* list = nullptr;
    if (!dictionary_getatomarray(at.dictionary, at.key, &list) && list) {
        const long before = atomarray_getsize((_atomarray*)list);
        // The list may hold up to 32767 atoms. With 32760 in it, 7 more still fit and 8 are
        // refused before anything is changed.
        if (before + (long)values.atoms.size() > INT16_MAX) {
            object_error(x, "the list in %s can't become longer", at.key->name);
            return true;
        }
        atomarray_appendatoms((_atomarray*)list, (long)values.atoms.size(), values.atoms.data());
        // The size shows whether the atoms went in. If not, they aren't marked as taken and
        // Converted frees them.
        if (atomarray_getsize((_atomarray*)list) != before + (long)values.atoms.size())
            return true; // no memory
    } else {
        atom old = {};
        if (dictionary_getatom(at.dictionary, at.key, &old) || old.type == ATYPE_NOTHING)
            return false;
        // The old value goes with its key. A symbol stays one, also when it names another
        // dictionary: no two are locked at the same time.
        atom kept = old;
        if (old.type == ATYPE_OBJ)
            dictobj_convertatoms(1, &old, nullptr, &kept);
        // Without a copy of its own the old object would go with its key, and the new list would
        // point to something freed.
        if (is_same_object(kept, old) || (old.type == ATYPE_OBJ && !kept.value.as_obj)) {
            object_error(x, "can't set key with this data type");
            return true;
        }
        std::vector<atom> all = {kept};
        all.insert(all.end(), values.atoms.begin(), values.atoms.end());
        if (dictionary_appendatoms(at.dictionary, at.key, (long)all.size(), all.data())) {
            // The copy of the old value isn't part of "values", so on this path nothing else would
            // free it.
            if (kept.type == ATYPE_OBJ)
                object_free(kept.value.as_obj);
            return true;
        }
    }
    values.taken();
    change.note(dict, at.dictionary);
    return true;
}

void dictobj_append(dictobj* x, symbol*, long argc, atom* argv) {
    if (argc < 1 || (argv[0].type != ATYPE_SYM && !atomisstring(argv)))
        return;
    if (!append(x, argv, argc - 1, argv + 1))
        store(x, argv, false, argc - 1, argv + 1);
}

void dictobj_parse(dictobj* x, symbol*, long argc, atom* argv) {
    _dictionary* parsed = nullptr;
    if (dictobj_dictionaryfromatoms_extended(&parsed, nullptr, argc, argv))
        return;
    // Input that parses to nothing leaves the contents alone, but listeners still hear from the
    // object.
    if (!parsed)
        return (void)dictobj_modify(x, nullptr);
    dictobj_replace(x, parsed);
    object_free(parsed);
}

void dictobj_setparse(dictobj* x, symbol*, long argc, atom* argv) {
    _dictionary* parsed = nullptr;
    if (argc < 2 || dictobj_dictionaryfromatoms_extended(&parsed, nullptr, argc - 1, argv + 1) ||
        !parsed)
        return;
    atom value = {};
    atom_setobj(&value, parsed);
    store(x, argv, false, 1, &value);
    // store() puts a copy made by Converted into the dictionary, so the parsed one is freed here
    // whether or not that worked.
    object_free(parsed);
}

void dictobj_remove(dictobj* x, symbol* key) {
    atom path = symbol_value(key);
    Change change(x);
    DictInUse dict(x);
    const Place at(x, dict, &path, false);
    if (!at.found)
        return;
    if (!dictionary_deleteentry(at.dictionary, at.key) || x->quiet)
        change.note(dict, at.dictionary);
    else
        object_error(x, "failed to remove key named '%s'", key->name);
}

// --- Reading

bool dictobj_contains(dictobj* x, symbol* key) {
    atom path = symbol_value(key);
    DictInUse dict(x);
    const Place at(x, dict, &path, false, false);
    return at.found && dictionary_hasentry(at.dictionary, at.key);
}

// Without an index this is the number of values under the key, with one it is the number of
// entries in that member. Say a key holds a dictionary of five entries and the number 7: the key
// alone gives 2, index 0 gives 5 and index 1 gives 0. The size is 0 after an error as well.
long dictobj_getsize(dictobj* x, atom* key, long* size) {
    DictInUse dict(x);
    const Place at(x, dict, key, false);
    *size = 0;
    if (!at.found)
        return KERR_GENERIC;
    atom* argv = nullptr;
    long argc = 0;
    dictionary_getatoms(at.dictionary, at.key, &argc, &argv);
    if (at.index == no_index)
        *size = argc;
    else if (at.index >= 0 && at.index < argc && atomisdictionary(argv + at.index))
        *size = dictionary_getentrycount((_dictionary*)argv[at.index].value.as_obj);
    return KERR_NONE;
}

symbol* dictobj_gettype(dictobj* x, atom* key) {
    DictInUse dict(x);
    const Place at(x, dict, key, false);
    atom* argv = nullptr;
    long argc = 0;
    if (!at.found || dictionary_getatoms(at.dictionary, at.key, &argc, &argv) || argc < 1)
        return nullptr;
    if (at.index == no_index && argc > 1)
        return "array"_sym;
    // A single value without an index is treated as member 0. Several without an index have
    // already been answered with "array", and an index outside the values gives null.
    const long index = at.index == no_index ? 0 : at.index;
    if (index < 0 || index >= argc)
        return nullptr;
    return atom_ismark(argv + index) ? ps_symbol : dictobj_atomtotype(argv + index);
}

static _atomarray* names_to_list(long count, symbol** names) {
    _atomarray* const list = atomarray_new(0, nullptr);
    std::vector<atom> atoms;
    std::transform(names, names + count, std::back_inserter(atoms), symbol_value);
    if (list && count)
        atomarray_setatoms(list, count, atoms.data());
    return list;
}

_atomarray* dictobj_keys(dictobj* x, bool sorted) {
    DictInUse dict(x);
    long count = 0;
    symbol** keys = nullptr;
    dictionary_getkeys_ordered(dict.root, &count, &keys);
    if (sorted && count)
        symbolarray_sort(count, keys);
    _atomarray* const list = names_to_list(count, keys);
    if (keys)
        dictionary_freekeys(dict.root, count, keys);
    return list;
}

// A "u" and exactly nine digits: "u123456789" is such a name, "u12345678" and "user000001" are
// not. A name of this form that somebody typed counts as unique as well.
static bool is_unique_name(const symbol* name) {
    const std::string_view text = name->name;
    return text.size() == 10 && text[0] == 'u' &&
           text.find_first_not_of("0123456789", 1) == text.npos;
}

bool dictobj_isnamed(const dictobj* x) {
    return !is_unique_name(x->name);
}

_atomarray* dictobj_names(bool unique) {
    long count = 0;
    symbol** names = nullptr;
    if (object_register_getnames(common_sym(dictionary), &count, &names))
        count = 0;
    if (!unique && count)
        count = std::remove_if(names, names + count, is_unique_name) - names;
    if (count)
        symbolarray_sort(count, names);
    _atomarray* const list = names_to_list(count, names);
    if (names)
        sysmem_freeptr(names);
    return list;
}

// --- Lists of a coll

// Null after an error.
static colldata* find_coll(dictobj* x, symbol* name) {
    auto* const data = (colldata*)bound_object(name, "colldata"_sym);
    if (data && data->name == name)
        return data;
    if (name->thing)
        object_error(x, "%s is not a valid coll reference", name->name);
    else
        object_error(x, "%s is not an object reference", name->name);
    return nullptr;
}

// How "push_to_coll" writes a value. Of a dictionary there is only its name, if it has one.
static void add_to_row(std::vector<atom>& row, const atom& value) {
    if (!atomisdictionary(&value)) {
        row.push_back(value);
        dictobj_atom_safety(&row.back());
        atom_marktotext(&row.back());
        return;
    }
    row.push_back(symbol_value(common_sym(dictionary)));
    if (symbol* own = dictobj_namefromptr((_dictionary*)value.value.as_obj))
        row.push_back(symbol_value(own));
}

// Whether the row came from what the key holds, and lacks what is inside that.
static bool stands_for_more(_dictionary* d, symbol* key, const std::vector<atom>& row) {
    long argc = 0;
    atom* argv = nullptr;
    dictionary_getatoms(d, key, &argc, &argv);
    if (std::none_of(argv, argv + argc, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return false;
    size_t at = 0;
    for (long i = 0; i < argc; ++i) {
        std::vector<atom> written;
        add_to_row(written, argv[i]);
        if (at == row.size() || !atom_equal(&row[at++], &written[0]))
            return false;
        // It may have got its name since.
        if (written.size() > 1 && at < row.size() && atom_equal(&row[at], &written[1]))
            ++at;
    }
    return at == row.size();
}

static void pull(dictobj* x, symbol* name, long, atom*) {
    colldata* const data = find_coll(x, name);
    if (!data)
        return;
    // The rows are copied under the lock of the coll, and the dictionary is locked after that one
    // is released, so the two locks aren't held together. Numbered rows become keys of text: 12
    // turns into "12".
    std::vector<std::pair<symbol*, std::vector<atom>>> rows;
    systhread_mutex_lock(data->lock);
    for (const linklistelem* e = data->rows->head; e; e = e->next) {
        auto* const row = (const collrow*)e->thing;
        if (row && (row->kind == COLLROW_SYMBOL || row->kind == COLLROW_LONG))
            rows.push_back({row->kind == COLLROW_SYMBOL
                                ? row->key
                                : gensym(std::to_string(row->index).c_str()),
                            {row->atoms, row->atoms + row->count}});
    }
    systhread_mutex_unlock(data->lock);

    Change change(x);
    DictInUse dict(x);
    for (auto& [key, atoms] : rows) {
        if (stands_for_more(dict.root, key, atoms))
            continue;
        dictionary_deleteentry(dict.root, key);
        if (atoms.size() == 1)
            dictionary_appendatom(dict.root, key, atoms.data());
        else
            dictionary_appendatoms(dict.root, key, (long)atoms.size(), atoms.data());
    }
    change.note(dict, dict.root);
}

void dictobj_pullcoll(dictobj* x, symbol* name) {
    defer(x, (method)pull, name, 0, nullptr);
}

// Keys that "pull_from_coll" made of numbers lead to the same rows again.
static atom row_key(symbol* key) {
    const std::string_view text = key->name;
    long number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    // Only text that comes out the same when the number is written again becomes a number: "12"
    // does, while "012" and "12x" stay symbols. Text that doesn't parse, or is too large for a
    // long, leaves 0 behind, which doesn't match it either.
    return std::to_string(number) == text ? long_value(number) : symbol_value(key);
}

static void push(dictobj* x, symbol* name, long, atom*) {
    atom arguments[] = {symbol_value(name), long_value(1)};
    // A temporary object of that name serves to send the rows, and is freed at the end.
    void* const coll = object_new_typed(common_sym(box), "coll"_sym, 2, arguments);
    if (!coll)
        return;
    // Collected first and sent when the dictionary is unlocked, so that nothing the coll does in
    // answer runs under that lock. Keys without values are left out.
    std::vector<std::vector<atom>> messages;
    {
        DictInUse dict(x);
        long count = 0;
        symbol** keys = nullptr;
        dictionary_getkeys_ordered(dict.root, &count, &keys);
        for (long i = 0; i < count; ++i) {
            long argc = 0;
            atom* argv = nullptr;
            dictionary_getatoms(dict.root, keys[i], &argc, &argv);
            if (argc < 1)
                continue;
            std::vector<atom> message = {row_key(keys[i])};
            for (long n = 0; n < argc; ++n)
                add_to_row(message, argv[n]);
            messages.push_back(std::move(message));
        }
        if (keys)
            dictionary_freekeys(dict.root, count, keys);
    }
    for (auto& message : messages)
        object_method_typed(coll, "store"_sym, (long)message.size(), message.data(), nullptr);
    object_free(coll);
}

void dictobj_pushcoll(dictobj* x, symbol* name) {
    defer(x, (method)push, name, 0, nullptr);
}

// --- Life

// What the patcher kept of this box, or of the one whose text was typed over. Null: nothing.
static _dictionary* kept_contents() {
    auto* const d =
        is_typed_anew() ? left_behind("dict"_sym) : (_dictionary*)common_sym(hash_D)->thing;
    void* data = nullptr;
    return d && !dictionary_getdictionary(d, "data"_sym, &data) ? (_dictionary*)data : nullptr;
}

// Contents that were edited since the file was read stand in place of that.
static bool keeps_edits() {
    auto* const d = is_typed_anew() ? nullptr : (_dictionary*)common_sym(hash_D)->thing;
    return d && dictionary_hasentry(d, "aheadoffile"_sym);
}

void dictobj_appendcontents(void* owner, _dictionary* d) {
    auto* const x = (dictobj*)owner;
    DictInUse dict(x);
    // A clone goes in, so the record doesn't share the dictionary that objects go on changing.
    // Without memory for it the entry is left out, and reading that record later finds no
    // contents.
    if (_dictionary* const copy = dictionary_clone(dict.root))
        dictionary_appenddictionary(d, "data"_sym, copy);
    if (!is_ahead(x))
        return;
    dictionary_appendlong(d, "aheadoffile"_sym, 1);
    if (x->foundsum)
        dictionary_appendlong(d, "file sum"_sym, x->foundsum);
}

// A record without contents changes nothing, not even the file. The marks are set by hand, since
// in a loading context neither ahead nor told follows from dictobj_replace.
void dictobj_taketold(dictobj* x, _dictionary* d) {
    void* data = nullptr;
    if (dictionary_getdictionary(d, "data"_sym, &data))
        return;
    dictobj_takefile(x, d);
    if (x->first || dictobj_isalone(x)) { // else others have kept them
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, x); // no edit
        dictobj_replace(x, (_dictionary*)data);
        eventcontext_end();
        __atomic_store_n(&x->ahead, dictionary_hasentry(d, "aheadoffile"_sym), __ATOMIC_RELAXED);
    }
    __atomic_store_n(&x->told, TOLD_BYMESSAGES, __ATOMIC_RELAXED);
}

static const char* const saved_entries[] = {"data", "aheadoffile", nullptr};

// Whether the box takes them: others may have a dictionary of its name open. `kept`: its record has
// some.
static bool takes_contents(dictobj* x, bool kept) {
    if (!kept && dictobj_isalone(x)) {
        if (dictobj_isnamed(x))
            shareddata_take(x, x->name, SHAREDDATA_NEW, nullptr, nullptr);
        return false;
    }
    if (!kept)
        return common_sym(hash_D)->thing &&
               shareddata_take(x, x->name, SHAREDDATA_FILLED, nullptr, nullptr);
    long state = SHAREDDATA_FILLED;
    // The dictionary is in use just for this statement. shareddata_take is handed
    // dictobj_appendcontents, which locks it for itself.
    if (DictInUse dict(x); !dictionary_getentrycount(dict.root))
        state = dictobj_isalone(x) ? SHAREDDATA_NEW : SHAREDDATA_EMPTY;
    return shareddata_take(x, x->name, state, dictobj_appendcontents, saved_entries);
}

// Whether the file that its text names is there, but another document has the name.
static bool leaves_file(dictobj* x) {
    // This asks whether there is an answer at all, not what it says: no answer means that the file
    // wasn't found.
    if (!dictobj_finds(x, x->typed, "", 0))
        return false;
    long state = SHAREDDATA_FILLED;
    if (DictInUse dict(x); !dictionary_getentrycount(dict.root))
        state = SHAREDDATA_EMPTY;
    return !shareddata_takefile(x, x->name, state, saved_entries);
}

// Whether another one of its name has, though it may have written another file by now: messages may
// have changed the contents since. In another folder the same text may name another file.
static bool has_read_typed(dictobj* x) {
    // An undecided search counts as yes, the opposite of dictobj_isasfile. Here the mistake to
    // avoid is reading the file over contents that others share.
    const auto names = [x](const symbol* file, t_pathid folder) {
        return file && dictobj_finds(x, x->typed, file->name, folder).value_or(true);
    };
    for (dictobj* const each : instances_of(x->name))
        if (each != x && each->typed == x->typed &&
            (names(each->filename, each->folder) || names(each->found, each->foundin))) {
            const symbol* const file = each->filename ? each->filename : each->packed;
            dictobj_remember(x, file ? file->name : nullptr, each->folder, true);
            x->found = each->found;
            x->foundin = each->foundin;
            x->foundsum = each->foundsum;
            if (is_ahead(each)) // one of them may be gone when the patcher is saved
                __atomic_store_n(&x->ahead, 1, __ATOMIC_RELAXED);
            return true;
        }
    return false;
}

// In place of the name in its text: somebody has set it. Null: nobody.
static symbol* name_insettings() {
    auto* const d = (_dictionary*)common_sym(hash_D)->thing;
    // The first of the two that holds exactly one value for the name decides, so frozen attributes
    // come before saved ones.
    for (symbol* const key : {"frozen_object_attributes"_sym, "saved_object_attributes"_sym}) {
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(dictionary_in(d, key), "name"_sym, &count, &atoms) && count == 1)
            return atom_getsym(atoms);
    }
    return nullptr;
}

// The last one that it had, which counts more.
static symbol* name_before() {
    symbol* name = nullptr;
    _dictionary* const progress =
        is_typed_anew() ? dictionary_in(left_behind("dict"_sym), "progress"_sym) : passage_ahead();
    if (!is_named_anew())
        dictionary_getsym(progress, "name"_sym, &name);
    return name;
}

void* dictobj_new(symbol* classname, long argc, atom* argv) {
    const bool box = classname != "dictwrap"_sym;
    auto* const x = (dictobj*)object_alloc(box ? s_dictobj_class : s_dictwrap_class);
    if (!x)
        return nullptr;
    if (box) {
        x->names = outlet_new(x, nullptr);
        x->keys = outlet_new(x, nullptr);
        x->values = outlet_new(x, nullptr);
        x->out = outlet_new(x, "dictionary");
        x->right = proxy_new(x, 1, nullptr);
    }
    // From here on a failed step frees the object, and dictobj_free copes with the fields that are
    // still null.
    x->changed = qelem_new(x, (method)dictobj_tellchange);
    x->former = linklist_new();
    if (!x->changed || !x->former) {
        object_free(x);
        return nullptr;
    }
    linklist_flags(x->former, KFLAG_DATA);

    const long plain = attr_args_offset((short)argc, argv);
    symbol* name = nullptr;
    symbol* file = nullptr;
    const bool given = plain > 0 && atomisdictionary(argv);
    if (given) {
        name = dictobj_namefromptr((_dictionary*)argv[0].value.as_obj);
    } else if (plain > 0 && (argv[0].type == ATYPE_SYM || atomisstring(argv))) {
        name = atom_getsym(argv);
        if (plain > 1)
            file = atom_getsym(argv + 1);
    }
    _dictionary* const kept = box && !given ? kept_contents() : nullptr;
    x->embed = kept != nullptr; // else the next save would lose them
    attr_args_process(x, (short)argc, argv);
    // What the object was given in its text: the name attribute if there is one, else the first
    // argument. It is recorded before a setting or an earlier name replaces x->name below.
    x->given = x->name ? x->name : name ? name : common_sym(empty);
    symbol* const set = box && !given ? name_insettings() : nullptr;
    symbol* const before = box && !given ? name_before() : nullptr;
    if (!x->name || set || before) {
        // An earlier name counts more than the settings, and these more than the argument. With
        // foo in the text, bar in the settings and baz before, the object takes baz, and bar is
        // remembered in "passed". When the settings are then applied, dictobj_setname ignores bar
        // once; a later bar is obeyed.
        atom value = symbol_value(before ? before : set ? set : name ? name : common_sym(empty));
        dictobj_setname(x, nullptr, 1, &value);
        x->passed = before && before != set ? set : nullptr;
    }
    if (!x->dictionary) {
        object_free(x);
        return nullptr;
    }
    x->typed = file && file != common_sym(empty) ? file : nullptr;
    const bool edited = kept && keeps_edits();
    __atomic_store_n(&x->ahead, edited, __ATOMIC_RELAXED);
    // The order matters: takes_contents has to run for any such box, as it also registers the
    // name, and the contents are looked at after that. They are copied in without a Change, so
    // nobody is told and no edit is noted.
    if (box && !given && takes_contents(x, kept) && kept) {
        DictInUse dict(x);
        dictionary_clone_to_existing(kept, dict.root);
        x->brought = true;
    }
    if (box && !given)
        go_on_with_left(x, "dict"_sym, dictobj_takeprogress);
    // The file isn't read if none was typed, if another object of the name has already read it, or
    // if its name belongs to another document. has_read_typed also takes over that object's record
    // of the file, so it comes before leaves_file.
    if (!x->typed || has_read_typed(x) || (box && !given && leaves_file(x)))
        return x;
    // Edited contents stay in place of the file. The sum goes along for comparison with the file;
    // a record without one gives 0.
    if (edited) {
        long sum = 0;
        dictionary_getlong((_dictionary*)common_sym(hash_D)->thing, "file sum"_sym, &sum);
        dictobj_goonwith(x, file, (uint32_t)sum);
    } else {
        atom value = symbol_value(file);
        dictobj_import(x, "read"_sym, 1, &value);
    }
    return x;
}

void dictobj_free(dictobj* x) {
    // The field is cleared before the editor goes, so a call that comes back from it finds no
    // editor.
    if (void* const editor = std::exchange(x->editor, nullptr))
        object_free(editor); // first, as it may still tell the box something
    if (x->watcher)
        object_free(x->watcher);
    {
        std::lock_guard hold(s_instances.lock);
        // Once it has left the table, tell_instances can't reach the object any more, so nothing
        // there sets the queue element that is freed below.
        leave_name(x);
    }
    if (x->text)
        object_free(x->text);
    if (x->former) {
        // The list doesn't free what it holds, so the dictionaries in it are released before the
        // list itself goes.
        release_former(x);
        object_free(x->former);
    }
    if (x->dictionary)
        dictobj_release(x->dictionary);
    if (x->changed)
        qelem_free(x->changed);
    if (x->right)
        object_free(x->right);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
