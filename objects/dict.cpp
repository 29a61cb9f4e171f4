// dict: a dictionary that all dict boxes of one name share.
#include "objects/dict.h"

#include "kernel/codecs/yaml.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/containers/dictobj.h"
#include "kernel/containers/heldpath.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/owned.h"
#include "kernel/object/watch.h"
#include "objects/leftbehind.h"
#include "objects/object_class.h"
#include "patcher/boxes/objectbox.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/fileusage.h"
#include "zub/holdshared.h"
#include "zub/json.h"
#include "zub/obex.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/saving.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <string>
#include <string_view>

// Turns messages, patcher calls and editor events into work on a named dictionary, and answers
// through the outlets. Messages that change the contents pass a guard on x->held, which an edit of
// the patcher sets through dictobj_holdshared. Contents are copied out while a DictInUse holds the
// lock; outlets, editor calls and dialogs wait until its scope has ended. When an edit makes the
// box anew, dictobj_appendprogress writes down what would be lost and dictobj_takeprogress puts it
// back. Typed text goes through take_text and merge, which compare it with what the editor began
// with, so that changes made by messages meanwhile survive.
zubclass* s_dictobj_class;

// Sends the name and no contents, so whoever looks the dictionary up by it finds what it holds at
// that moment. The name is loaded atomically because another thread may be giving the box a new
// one.
static void dictobj_bang(dictobj* x) {
    atom name = symbol_value(__atomic_load_n(&x->name, __ATOMIC_RELAXED));
    outlet_anything(x->out, common_sym(dictionary), 1, &name);
}

// While an edit makes it anew, its patcher, which begins, leaves contents that others have kept, or
// that came back with the box. One that ends leaves those that stay with others.
static void dictobj_holdshared(dictobj* x, long held) {
    const bool told = __atomic_load_n(&x->told, __ATOMIC_RELAXED);
    // 1 and 4 stand for a part that opens, 2 for one that begins, 3 for one that ends. 0 lifts the
    // hold: awaits, leaves and held all become false then.
    const bool opens = held == 1 || held == 4;
    // Lifting the hold leaves this as it was, so the box still knows afterwards whether it came
    // back from a file.
    if (held)
        x->opens = opens;
    x->awaits = held == 2 && x->first && !x->embed;
    x->leaves = held == 3;
    // An embedded box has brought its contents along. They count as an edit by hand unless
    // somebody has already been noted as having changed them.
    if (held == 2 && x->first && x->embed && !told)
        dictobj_settold(x, TOLD_BYHAND);
    const std::vector<dictobj*> all = instances_of(x->name);
    // An opening box is held when others had the name first and the contents were changed since
    // they came from files. A beginning one is held unless some box of the name still awaits its
    // contents. With two boxes and held == 3, the first is held because the second doesn't leave
    // yet; the call for the second finds both leaving and doesn't hold it.
    x->held = opens       ? !x->first && told
              : held == 2 ? std::ranges::none_of(all, &dictobj::awaits)
                          : held && !std::ranges::all_of(all, &dictobj::leaves);
}

// Wraps a function that changes the contents so that it runs only while the box isn't held. The
// specializations differ in the signature of that function. The message name is a parameter of its
// own because one function can serve two messages, as dictobj_set does for "set" and "replace",
// and the refusal is given the name that was used.
template <auto change, symbol_text message> struct UnlessHeld;
template <void (*change)(dictobj*), symbol_text message> struct UnlessHeld<change, message> {
    static void call(dictobj* x) {
        if (!shared_refuses(x, &x->held, message.text, 0, nullptr))
            change(x);
    }
};
template <void (*change)(dictobj*, symbol*), symbol_text message>
struct UnlessHeld<change, message> {
    static void call(dictobj* x, symbol* name) {
        const atom argument = symbol_value(name);
        if (!shared_refuses(x, &x->held, message.text, 1, &argument))
            change(x, name);
    }
};
template <void (*change)(dictobj*, symbol*, long, atom*), symbol_text message>
struct UnlessHeld<change, message> {
    static void call(dictobj* x, symbol* selector, long argc, atom* argv) {
        if (!shared_refuses(x, &x->held, message.text, argc, argv))
            change(x, selector, argc, argv);
    }
};

// A box that came back knows the file in any case.
static void dictobj_read(dictobj* x, symbol* selector, long argc, atom* argv) {
    // A read with arguments goes through shared_refuses with the message as it came; one without
    // just asks whether the box is held, and is then dropped. A refused read that names a file
    // still makes the box go on with that file, without reading it, unless the box opens or
    // leaves. The sum of 0 says that nobody knows what the file held.
    if (argc > 0 ? !shared_refuses(x, &x->held, selector->name, argc, argv)
                 : !shared_isheld(&x->held))
        dictobj_import(x, selector, argc, argv);
    else if (argc > 0 && !x->opens && !x->leaves)
        dictobj_goonwith(x, atom_getsym(argv), 0);
}

static void dictobj_dict(dictobj* x, symbol* name) {
    // The inlet and the comparison of names are taken before anything else runs, since cloning may
    // set off other messages. The left inlet is 0, so only that one sends.
    const bool sends = !proxy_getinlet(x);
    Sender x_lives(x);
    const bool itself = name == __atomic_load_n(&x->name, __ATOMIC_RELAXED);
    // A refused clone doesn't end the method: the box still sends its name, with the contents that
    // were kept.
    UnlessHeld<dictobj_clone, "clone">::call(x, name);
    // Its own name coming back isn't sent on. Without this test, a box whose outlet leads back to
    // its inlet would answer itself without end.
    if (!sends || itself || !x_lives)
        return;
    dictobj_bang(x);
    // Whatever the outlet reaches may delete the box, so it is checked again before it is touched.
    if (x_lives)
        dictobj_modify(x, nullptr);
}

// --- Answers

static void dictobj_get(dictobj* x, symbol*, long argc, atom* argv) {
    if (argc < 1)
        return;
    // Keys are symbols, so the number 5 asks for the key "5".
    symbol* const key = argv->type == ATYPE_LONG
                            ? gensym(std::to_string(argv->value.as_long).c_str())
                            : atom_getsym(argv);
    atom room[64];
    atom* values = nullptr;
    _dictionary* held = nullptr;
    long count = 0;
    char problem[2048] = "";
    {
        // The values are copied inside this scope and sent after it, because nothing may be sent
        // while the dictionary is locked.
        DictInUse dict(x);
        HeldPath path;
        atom* stored = nullptr;
        dictionary_get_held(path, dict.root, key, &count, &stored, problem);
        // Up to 64 atoms fit into the room on the stack; a longer list gets memory that
        // atom_dynamic_end gives back. An empty entry leaves values null and so ends as an error
        // below.
        if (count > 0 && stored && (values = atom_dynamic_start(room, std::size(room), count)))
            for (long i = 0; i < count; ++i) {
                // An atom without a type becomes 0, in the stored entry as well as in the copy
                // that is sent.
                if (stored[i].type == ATYPE_NOTHING)
                    stored[i] = long_value(0);
                values[i] = stored[i];
                atom_marktotext(values + i);
                // A single dictionary is sent as an object, so it is retained here: a message may
                // remove it from its parent once the lock is gone. dictobj_release undoes that
                // after sending. Dictionaries within a longer list don't take this way.
                if (count == 1 && atomisdictionary(values)) {
                    held = (_dictionary*)values->value.as_obj;
                    object_retain(held);
                } else {
                    dictobj_atom_safety_flags(values + i, 1);
                }
            }
    }
    // Covers a missing key, an empty entry and a failed allocation alike. Nothing is sent then,
    // and a quiet box doesn't report it either.
    if (!values) {
        if (*problem && !x->quiet)
            object_error(x, "%s", problem);
        if (!x->quiet)
            object_error(x, "index out of range for key %s", key->name);
        return;
    }
    dictobj_outlet_atoms_prefix(x->values, key, count, values);
    atom_dynamic_end(room, values);
    if (held)
        dictobj_release(held);
}

static void send_answer(outlet* to, symbol* key, atom value) {
    outlet_anything(to, key, 1, &value);
}

// Zero means that the size was found. A missing key sends nothing, unlike "contains", which
// answers 0.
static void dictobj_getsize_box(dictobj* x, symbol* key) {
    atom path = symbol_value(key);
    long size;
    if (!dictobj_getsize(x, &path, &size))
        send_answer(x->values, key, long_value(size));
}

static void dictobj_gettype_box(dictobj* x, symbol* key) {
    atom path = symbol_value(key);
    if (symbol* const type = dictobj_gettype(x, &path))
        send_answer(x->values, key, symbol_value(type));
}

// The answer leaves through the outlet for keys, and as a plain number without the key in front,
// unlike those of "getsize" and "gettype".
static void dictobj_contains_box(dictobj* x, symbol* key) {
    outlet_int(x->keys, dictobj_contains(x, key));
}

// Frees the list.
static void outlet_atomarray(dictobj* x, outlet* to, _atomarray* list) {
    long count = 0;
    atom* atoms = nullptr;
    // A null list stands for a failed allocation, so callers can pass on what they got without a
    // test.
    if (!list)
        return object_error(x, "out of memory");
    atomarray_getatoms(list, &count, &atoms);
    // The outlet functions take the count as a short. A longer list would be cut to a wrong or
    // negative number, so it is reported and not sent; it is still freed below.
    if (count > INT16_MAX)
        object_error(x, "message too long: %ld atoms", count);
    else if (count > 0 && atoms->type == ATYPE_SYM)
        outlet_anything(to, atoms->value.as_sym, (short)(count - 1), atoms + 1);
    else
        outlet_list(to, nullptr, (short)count, atoms);
    object_free(list);
}

// A dictionary without keys sends nothing, while a null list still goes on and is reported as lack
// of memory.
static void dictobj_getkeys(dictobj* x, long sorted) {
    _atomarray* const keys = dictobj_keys(x, sorted);
    if (keys && atomarray_getsize(keys) < 1)
        return (void)object_free(keys);
    outlet_atomarray(x, x->keys, keys);
}

static void dictobj_getnames(dictobj* x, long unique) {
    outlet_atomarray(x, x->names, dictobj_names(unique));
}

static long dictobj_getvalueof(dictobj* x, long* argc, atom** argv) {
    // A caller that brings no room gets a new pointer of one atom. The count becomes 1, or 0 when
    // the allocation failed.
    if (!*argc || !*argv)
        *argv = (atom*)sysmem_newptr(sizeof(atom));
    *argc = *argv != nullptr;
    // This hands out the dictionary itself and no copy, which is why dictobj_setvalueof has to
    // expect its own one back.
    if (*argv)
        atom_setobj(*argv, x->dictionary);
    return *argv ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

static long dictobj_setvalueof(dictobj* x, long argc, atom* argv) {
    // Anything that isn't a dictionary is ignored without an error, and nothing is sent.
    if (argc < 1 || !atomisdictionary(argv))
        return KERR_NONE;
    auto* const given = (_dictionary*)argv->value.as_obj;
    if (given != __atomic_load_n(&x->dictionary, __ATOMIC_SEQ_CST)) {
        // A copy, as two that are given each other's would wait for each other.
        _dictionary* const copy = dictionary_clone(given);
        if (!copy)
            return KERR_OUT_OF_MEMORY;
        {
            // Only the finished copy is written under the lock. Its scope ends before the bang, as
            // sending must not happen inside it.
            DictInUse dict(x);
            dictionary_clone_to_existing(copy, dict.root);
        }
        object_free(copy);
    }
    dictobj_bang(x);
    return KERR_NONE;
}

// --- With the patcher

static void dictobj_appendtodictionary(dictobj* x, _dictionary* box) {
    // Edits made through this box are handed to its file first, so that what is written below is
    // up to date.
    dictobj_takeedits(x);
    // The contents are written once: either shareddata_append takes care of them, or an embedded
    // box writes them itself.
    if (!shareddata_append(x, x->name, box) && x->embed)
        dictobj_appendcontents(x, box);
}

// Neither a message nor the patcher around has given it another name than its file.
static bool is_named_asopened(dictobj* x) {
    return jbox_isasedited(x, "name"_sym)
        .value_or(x->given == (dictobj_isnamed(x) ? x->name : ps_));
}

// An edit may make the box anew, as packing and undo do: what the patcher doesn't keep goes along.
static void dictobj_appendprogress(dictobj* x, _dictionary* d) {
    dictionary_appendsym(d, "name"_sym, dictobj_isnamed(x) ? x->name : ps_);
    // Without this mark, a box that is read from its file again would take back an old name
    // although the file may name another by now.
    if (is_named_asopened(x))
        dictionary_appendlong(d, "namedasopened"_sym, 1);
    if (!x->embed)
        shareddata_appendowner(x, x->name, d);
    // An embedded box doesn't get here, and leaves out "data" further down too, since its contents
    // are kept by dictobj_appendtodictionary.
    const bool own = !x->embed && shareddata_append(x, x->name, d);
    DictInUse dict(x);
    // Says that the box knew no file and had nothing in it. If the new box has found the file
    // meanwhile, dictobj_takeprogress leaves it alone.
    if (!x->filename && !dictionary_getentrycount(dict.root))
        dictionary_appendlong(d, "nofile"_sym, 1);
    // "asopened" means that the contents are still those of the file. It can stand beside "data":
    // then the copy is a help, and not a change that somebody made. When shareddata_append has
    // answered for the contents, the lack of "data" is what tells.
    if (own ? !dictionary_hasentry(d, "data"_sym)
            : !x->embed && !__atomic_load_n(&x->told, __ATOMIC_RELAXED))
        dictionary_appendlong(d, "asopened"_sym, 1);
    dictobj_appendfile(x, d);
    _dictionary* const copy = x->embed || own ? nullptr : dictionary_clone(dict.root);
    if (copy)
        dictionary_appenddictionary(d, "data"_sym, copy);
}

// The patcher around it is read anew from its file: what messages have set stays.
static void dictobj_appendtold(dictobj* x, _dictionary* d) {
    // Contents changed by hand are left out, because the patcher keeps those as an edit of its
    // own.
    if (!x->embed || __atomic_load_n(&x->told, __ATOMIC_RELAXED) != TOLD_BYMESSAGES)
        return;
    dictobj_appendcontents(x, d);
    dictobj_appendfile(x, d);
}

void dictobj_takeprogress(dictobj* x, _dictionary* d) {
    void* data = nullptr;
    symbol* name = nullptr;
    x->brought = false;
    const bool renamed = x->opens && dictionary_hasentry(d, "namedasopened"_sym); // by its file
    // An empty name is put back too if the new box has one, so undo can take a name away again.
    // dictionary_getsym gives 0 when it found the entry.
    if (!renamed && !is_named_anew() &&
        !dictionary_getsym(d, "name"_sym, &name) && // else the text names it
        (name != ps_ || dictobj_isnamed(x)))
        object_attr_setsym(x, "name"_sym, name);
    if (x->filename && dictionary_hasentry(d, "nofile"_sym))
        return; // it has found it
    const bool asopened = dictionary_hasentry(d, "asopened"_sym);
    // The test of the entries needs the lock, which lasts to the end of this inner if.
    if (x->opens && asopened)
        if (DictInUse dict(x); dictionary_getentrycount(dict.root))
            return; // its file may fill it otherwise by now
    const bool kept = !dictionary_getdictionary(d, "data"_sym, &data);
    if (asopened && !kept)
        return; // they are in its file
    // A box that opens and brings no contents keeps the file that it found by itself. One whose
    // text was typed anew goes by that text.
    if (!is_typed_anew() && (kept || !x->opens))
        dictobj_takefile(x, d);
    // Contents that others of the name already have are not overwritten. They are handed to
    // shareddata_keep instead, unless they are just those of the file or the box was typed anew.
    if (kept && !x->first && !dictobj_isalone(x)) { // others have kept it, or have another one
        static const char* const keys[] = {"data", nullptr};
        return asopened || is_typed_anew() ? void() : shareddata_keep(x, x->name, d, keys);
    }
    if (!kept)
        return;
    // Contents that are as opened are put back as part of loading, so that this doesn't count as
    // an edit. The same condition has to end the context below, or later changes would count as
    // loading too.
    if (asopened) // nor has anybody changed it now
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, x);
    dictobj_replace(x, (_dictionary*)data);
    if (asopened)
        eventcontext_end();
}

static void dictobj_fileusage(dictobj* x, void* collector) {
    // An embedded box needs its file only if it names one and nothing was edited since; otherwise
    // the contents in the patcher are enough.
    if (x->embed && (!x->typed || __atomic_load_n(&x->ahead, __ATOMIC_RELAXED)))
        return;
    if (const symbol* const file = x->filename ? x->filename : x->packed)
        fileusage_addfile(collector, 0, file->name, x->folder);
    else if (x->typed) // it is there for the next time, though others have the name today
        fileusage_addfile(collector, 0, x->typed->name, 0);
}

// --- The text editor: one for all boxes of a name

// What the editor began with lies in the editor itself: whoever opens it again, after a crash or
// where an edit has made the box anew, puts that back beside what was typed.
static void go_on_from(dictobj* x, const char* shown) {
    object_obex_store(x->editor, "##shown##"_sym, string_new(shown));
}

static Owned<_dictionary> shown_in(void* editor) {
    void* shown = nullptr;
    _dictionary* d = nullptr;
    if (!object_obex_lookup(editor, "##shown##"_sym, &shown))
        dictobj_dictionaryfromstring(&d, string_getptr((_string*)shown), 1, nullptr);
    return Owned<_dictionary>(d);
}

void dictobj_showcontents(dictobj* x) {
    char** json = nullptr;
    if (!x->editor)
        return;
    {
        DictInUse dict(x);
        // The editor keeps its old text when the dictionary can't be written as JSON.
        if (dictionary_serializeblob(dict.root, &json))
            return;
    }
    std::string text = *json; // "$5 off" needs no escape to come back to the box as it is
    sysmem_freehandle(json);
    constexpr std::string_view escaped = "\"\\u0024";
    for (size_t at = 0; (at = text.find(escaped, at)) != text.npos; ++at)
        text.replace(at, escaped.size(), "\"$");
    object_method(x->editor, "settext"_sym, text.c_str(), "utf-8"_sym);
    // The text is noted as it was shown, with the dollar signs already changed. A later merge uses
    // it as the base against which typing is told from other changes.
    go_on_from(x, text.c_str());
}

static void open_editor(dictobj* x, symbol*, long, atom*) {
    // Another box of the name may own the window. That one is brought forward, since two editors
    // would each hold a base of their own.
    if (const dictobj* const open = dictobj_witheditor(x)) {
        object_attr_setchar(open->editor, "visible"_sym, 1);
        object_method(open->editor, "openwindow"_sym);
        return;
    }
    x->editor = object_new(common_sym(nobox), "jed"_sym, x, 1);
    if (!x->editor)
        return;
    object_attr_setsym(x->editor, "title"_sym, "Dictionary Editor"_sym);
    object_attr_setchar(x->editor, "scratch"_sym, 1);
    dictobj_showcontents(x);
    // A file that others have replaced since no longer matches the contents, so the window isn't
    // tied to it.
    if (x->filename && !x->replaced)
        object_method(x->editor, "filename"_sym, x->filename->name, (long)x->folder);
    object_method(x->editor, "openwindow"_sym);
}

// What stands in the text editor, for the caller; null without one.
static char* editor_text(dictobj* x) {
    char* text = nullptr;
    if (x->editor)
        object_method(x->editor, "gettext"_sym, &text);
    return text;
}

// Nothing when there is anything else.
static std::vector<_dictionary*> only_dictionaries_in(_dictionary* d, symbol* key) {
    // The number of atoms tells whether something else is among them: a dictionary beside a number
    // gives one dictionary for two atoms, and so an empty answer.
    long count = 0;
    atom* atoms = nullptr;
    std::vector<_dictionary*> all = dictionaries_in(d, key);
    dictionary_getatoms(d, key, &count, &atoms);
    return all.size() == (size_t)count ? all : std::vector<_dictionary*>();
}

// Puts the entry alone into a dictionary and writes that as JSON, so that values of any type and
// depth can be compared as text. A failure gives an empty text.
static std::string entry_text(_dictionary* d, symbol* key) {
    const Owned<_dictionary> alone(dictionary_new());
    symbol* keys[] = {key, nullptr};
    char** text = nullptr;
    if (dictionary_copyentries(d, alone.get(), keys) ||
        dictionary_serializeblob(alone.get(), &text))
        return {};
    const std::string copy = *text;
    sysmem_freehandle(text);
    return copy;
}

// Those of the second one, in the order of the first. What that doesn't know stands behind.
static std::vector<symbol*> keys_orderedas(_dictionary* first, _dictionary* second) {
    // With a, b, c in the first and c, d, a in the second this gives a, c, d.
    std::vector<symbol*> keys;
    for (symbol* const key : keys_of(first))
        if (dictionary_hasentry(second, key))
            keys.push_back(key);
    for (symbol* const key : keys_of(second))
        if (!dictionary_hasentry(first, key))
            keys.push_back(key);
    return keys;
}

// What was typed, and nothing else: messages may have changed the dictionary since the editor
// showed it. False when nothing was.
static bool merge(_dictionary* now, _dictionary* shown, _dictionary* typed) {
    // Changes `now` by the difference between the other two. If the editor showed a as 1 and b as
    // 2, a message made b 5 and somebody typed 3 for a, the result is 3 for a and 5 for b: the
    // typed b equals the shown one and is skipped.
    bool any = false;
    // A key that was shown and is no longer in the text was deleted by hand. One that only `now`
    // has came from a message and stays.
    for (symbol* const key : keys_of(shown))
        if (!dictionary_hasentry(typed, key)) {
            dictionary_deleteentry(now, key);
            any = true;
        }
    for (symbol* const key : keys_of(typed)) {
        if (entry_text(typed, key) == entry_text(shown, key))
            continue;
        any = true;
        const std::vector<_dictionary*> inside = only_dictionaries_in(now, key),
                                        before = only_dictionaries_in(shown, key),
                                        after = only_dictionaries_in(typed, key);
        // Dictionaries are merged in pairs, which needs as many of them in all three. If the
        // numbers differ, or something else is in the list, the typed entry replaces the whole
        // one.
        if (inside.empty() || inside.size() != before.size() || inside.size() != after.size()) {
            symbol* keys[] = {key, nullptr};
            dictionary_copyentries(typed, now, keys);
        } else {
            for (size_t i = 0; i < inside.size(); ++i)
                merge(inside[i], before[i], after[i]);
        }
    }
    // True when keys were moved, or a new one was typed between old ones: shown a, b and typed a,
    // c, b gives a, b, c here, which differs. A new key at the end needs no new order.
    if (keys_orderedas(shown, typed) != keys_of(typed)) {
        const std::vector<symbol*> keys = keys_orderedas(typed, now);
        // The entries come back from this copy after the clearing. Without a copy the method ends
        // before it clears anything, and just the order is lost.
        const Owned<_dictionary> all(dictionary_clone(now));
        if (!all)
            return any;
        dictionary_clear(now);
        for (symbol* const key : keys) {
            symbol* one[] = {key, nullptr};
            dictionary_copyentries(all.get(), now, one);
        }
        any = true;
    }
    return any;
}

// The patcher around it was read anew from its file, which held `read` before.
static void dictobj_mergetold(dictobj* x, _dictionary* told, _dictionary* read) {
    const Owned<_dictionary> merged(dictionary_clone(told)); // undo may need it again
    _dictionary* now;
    {
        DictInUse dict(x);
        // Cloned under the lock, then merged and given back outside it.
        now = dictionary_clone(dict.root);
    }
    // The same merge as for the editor, with the old file as what was shown and the new one as
    // what was typed: what the file changed comes in, and other changes stay.
    merge(now, dictionary_in(read, "data"_sym), dictionary_in(told, "data"_sym));
    dictionary_appenddictionary(merged.get(), "data"_sym, now);
    dictobj_taketold(x, merged.get());
}

// False when it is no JSON. Nothing at all changes nothing.
static bool take_text(dictobj* x, const char* text, char* problem = nullptr,
                      bool* changed = nullptr) {
    _dictionary* parsed = nullptr;
    // A syntax error ends here, before the contents or the noted text are touched. Null and empty
    // text leave `typed` empty and count as taken without a change.
    if (text && *text && dictobj_dictionaryfromstring(&parsed, text, 1, problem))
        return false;
    const Owned<_dictionary> typed(parsed);
    bool any = false;
    if (typed) {
        // This has to come before go_on_from, which overwrites the noted text. Once that is done,
        // taking the same text a second time finds no difference.
        const Owned<_dictionary> shown = shown_in(x->editor);
        Owned<_dictionary> now;
        {
            DictInUse dict(x);
            now.reset(dictionary_clone(dict.root));
        }
        go_on_from(x, text);
        any = merge(now.get(), shown.get(), typed.get());
        if (any)
            dictobj_type(x, now.get());
    }
    if (changed)
        *changed = any;
    return true;
}

static void dictobj_dblclick(dictobj* x) {
    // Opening a window belongs on the main thread, and defer brings it there if the message came
    // from another one.
    defer(x, (method)open_editor, nullptr, 0, nullptr);
}

static void dictobj_edclose(dictobj* x) {
    // The pointer goes first, so that those who are told next no longer find an editor here.
    x->editor = nullptr;
    object_notify(x, "editor_closed"_sym, x->name);
    dictobj_modify(x, nullptr);
}

// The editor shows JSON. 1 when a file of another form was written, or why it wasn't; the editor
// writes the others, and text that is none yet.
static long dictobj_edsave(dictobj*, sysmem_handle text, long, const char* name, long folder) {
    _dictionary* parsed = nullptr;
    char problem[256] = "";
    // Writing the file doesn't change the dictionary. The box takes the text in dictobj_eddidsave.
    if (!dictobj_isyaml(name) || dictobj_dictionaryfromstring(&parsed, *text, 1, problem) ||
        !parsed)
        return 0;
    const long failed = dictionary_write_yaml(parsed, name, (t_pathid)folder);
    object_free(parsed);
    return failed ? failed : 1;
}

// Closing doesn't ask about a text that was saved, so the box takes it now.
static void dictobj_eddidsave(dictobj* x, const char* name, short folder) {
    // The file is remembered and watched even if the text turns out to be no JSON. Only text that
    // was taken lets the boxes of the name count as being as the file is.
    dictobj_remember(x, name, folder, true);
    char* const text = editor_text(x);
    if (!take_text(x, text))
        object_error(x, "unable to parse dictionary from the editor window");
    else
        dictobj_isasfile(x->name, name, folder, x);
    sysmem_freeptr(text);
}

// What was typed is saved with the patcher, unless the box has a file for it.
static void keep_typed(dictobj* x) {
    if (!x->filename && !x->embed) // nothing else would keep it
        object_attr_setchar(x, "embed"_sym, 1);
    void* box = nullptr;
    // The patcher's box is told only if the contents are stored in it, which the line above may
    // just have brought about.
    if (x->embed && !object_obex_lookup(x, common_sym(hash_B), &box) && box)
        object_method(box, "storedbyhand"_sym);
    dictobj_tellchangenow(x); // the patcher may be about to close, or to be saved
}

bool dictobj_taketyped(dictobj* x) {
    char* const text = editor_text(x);
    bool changed = false;
    const bool taken = take_text(x, text, nullptr, &changed);
    if (!taken) {
        object_error(x, "unable to parse dictionary from the editor window");
    } else if (changed) {
        // An embedded box has kept the text by now, so the editor needn't ask about it. With a
        // file, that file still lacks what was typed.
        if (x->embed || !x->filename) // else closing it asks about the file
            object_method(x->editor, "textwastaken"_sym);
        keep_typed(x);
    }
    sysmem_freeptr(text);
    return taken;
}

// The patcher is about to be saved. The editor goes on from there. Nonzero for what is no JSON.
static long dictobj_taketext(dictobj* x) {
    return !dictobj_taketyped(x);
}

static long dictobj_isshared(dictobj* x) {
    return !dictobj_isalone(x);
}

static void dictobj_okclose(dictobj* x, char*, short* answer) {
    enum { ask = 0, close = 3, stay = 4 };
    // keep_typed tells others of the change and the dialog waits for an answer; the box may be
    // gone after either, so it is tested before further use.
    const ObjectWatch lives(x); // somebody may delete the box while the question stands
    char* const text = editor_text(x);
    char message[256] = "";
    // Without text the answer stays as the caller set it.
    if (text && *text) {
        *answer = close;
        if (take_text(x, text, message)) {
            // "dirty" decides here and not whether the merge changed anything, as the text may
            // have been taken before and still not be in a file.
            const bool typed = object_attr_getchar(x->editor, "dirty"_sym);
            if (typed)
                keep_typed(x);
            // keep_typed embeds a box without a file, so this is left for boxes that have one and
            // don't embed.
            if (lives && typed && !x->embed) // the file would bring the old contents back
                *answer = ask;
        } else if (wind_advise_explain(object_attr_getobj(x->editor, "wind"_sym),
                                       "Cannot Parse JSON: Please Fix The Errors", message,
                                       "Stop and Fix Problem", "Discard Changes and Continue",
                                       nullptr) == ADVISE_FIRST) {
            *answer = stay;
        } else {
            object_error(lives.x, "unable to parse dictionary from the editor window");
        }
    }
    sysmem_freeptr(text);
}

static void dictobj_getsyntax(dictobj*, symbol** syntax) {
    *syntax = ".js"_sym;
}

static void dictobj_dowclose(dictobj* x, symbol*, long, atom*) {
    // The window may belong to another box of the name, so "wclose" works from any of them.
    if (const dictobj* const open = dictobj_witheditor(x))
        object_method(open->editor, "wclose"_sym);
}

static void dictobj_wclose(dictobj* x) {
    defer(x, (method)dictobj_dowclose, nullptr, 0, nullptr);
}

// --- The class

static void dictobj_assist(dictobj*, void*, long kind, long index, char* text) {
    static const char* const inlets[] = {"dictionary input clones and sends, bang sends",
                                         "dictionary input clones but does not send"};
    static const char* const outlets[] = {
        "dictionary", "value for an individual key in response to the 'get' message",
        "list of keys in response to 'getkeys' message",
        "list of dictionaries in response to 'getnames' message"};
    // An index outside the table is moved to its nearest end, so 5 gives the text of the last
    // outlet.
    if (kind == ASSIST_INLET)
        write_answer(text, "%s", inlets[std::clamp(index, 0L, 1L)]);
    else
        write_answer(text, "%s", outlets[std::clamp(index, 0L, 3L)]);
}

// The casts to method hide the signatures, so each list of types has to fit the parameters of its
// function. Messages that change the contents are registered through UnlessHeld; "dictionary" and
// the three for reading make that check inside, as they do more when it refuses.
extern "C" void dictobj_initclass() {
    zubclass* const c = class_new("dict", (method)dictobj_new, (method)dictobj_free,
                                  sizeof(dictobj), nullptr, ATYPE_GIMME, 0);
    s_dictobj_class = c;
    class_addmethod(c, (method)dictobj_bang, "bang", 0);
    class_addmethod(c, (method)dictobj_dict, "dictionary", ATYPE_SYM, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_clone, "clone">::call, "clone", ATYPE_SYM, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_clear, "clear">::call, "clear", 0);
    class_addmethod(c, (method)dictobj_get, "get", ATYPE_GIMME, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_set, "set">::call, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_set, "replace">::call, "replace", ATYPE_GIMME, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_append, "append">::call, "append", ATYPE_GIMME,
                    0);
    class_addmethod(c, (method)UnlessHeld<dictobj_parse, "parse">::call, "parse", ATYPE_GIMME, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_setparse, "setparse">::call, "setparse",
                    ATYPE_GIMME, 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_remove, "remove">::call, "remove", ATYPE_SYM, 0);
    class_addmethod(c, (method)dictobj_contains_box, "contains", ATYPE_SYM, 0);
    class_addmethod(c, (method)dictobj_getsize_box, "getsize", ATYPE_SYM, 0);
    class_addmethod(c, (method)dictobj_gettype_box, "gettype", ATYPE_SYM, 0);
    // Called without an argument, this type gives 0, so "getkeys" alone doesn't sort.
    class_addmethod(c, (method)dictobj_getkeys, "getkeys", ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)dictobj_getnames, "getnames", ATYPE_DEFLONG, 0);
    for (const char* name : {"read", "readany", "import"})
        class_addmethod(c, (method)dictobj_read, name, ATYPE_GIMME, 0);
    for (const char* name : {"write", "export"})
        class_addmethod(c, (method)dictobj_export, name, ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)dictobj_writeagain, "writeagain", 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_readagain, "readagain">::call, "readagain", 0);
    class_addmethod(c, (method)UnlessHeld<dictobj_pullcoll, "pull_from_coll">::call,
                    "pull_from_coll", ATYPE_SYM, 0);
    class_addmethod(c, (method)dictobj_pushcoll, "push_to_coll", ATYPE_SYM, 0);
    class_addmethod(c, (method)dictobj_dblclick, "edit", 0);
    class_addmethod(c, (method)dictobj_wclose, "wclose", 0);
    const messagerow calls[] = {
        {"filechanged", (method)dictobj_filechanged},
        {"updatepath", (method)dictobj_updatepath},
        {"appendtodictionary", (method)dictobj_appendtodictionary},
        {"appendprogress", (method)dictobj_appendprogress},
        {"takeprogress", (method)dictobj_takeprogress},
        {"appendtold", (method)dictobj_appendtold},
        {"taketold", (method)dictobj_taketold},
        {"mergetold", (method)dictobj_mergetold},
        {"holdshared", (method)dictobj_holdshared},
        {"fileusage", (method)dictobj_fileusage},
        {"dblclick", (method)dictobj_dblclick},
        {"edclose", (method)dictobj_edclose},
        {"eddidsave", (method)dictobj_eddidsave},
        {"edsave", (method)dictobj_edsave},
        {"okclose", (method)dictobj_okclose},
        {"taketext", (method)dictobj_taketext},
        {"isshared", (method)dictobj_isshared},
        {"getsyntax", (method)dictobj_getsyntax},
        {"assist", (method)dictobj_assist},
        {"inletinfo", (method)stdinletinfo},
        {"getvalueof", (method)dictobj_getvalueof},
        {"setvalueof", (method)dictobj_setvalueof},
    };
    class_addmessages(c, calls);
    atom version = symbol_value("7.0.0"_sym);
    // The methods have to be added before this, since it looks them up by name to mark them.
    for (const char* name : {"gettype", "parse", "readany", "setparse", "wclose"})
        object_addattr_atoms(class_getmethod_object(c, gensym(name)), "introduced", ps_symbol, 0, 1,
                             &version);

    // The attribute for the contents must follow those for the name.
    dictobj_addnameattributes(c);
    dictobj_addcontentsattribute(c);
    class_addattr(
        c, attr_offset_new("embed", "char"_sym, 0, nullptr, nullptr, offsetof(dictobj, embed)));
    class_attr_addattr_parse(c, "embed", "label", ps_symbol, 0, "Embed");
    class_attr_addattr_parse(c, "embed", "category", ps_symbol, 0, "Storage");
    class_attr_addattr_parse(c, "embed", "style", ps_symbol, 0, "onoff");
    class_attr_addattr_parse(c, "embed", "basic", "long"_sym, 0, "1");
    // Saved with the patcher, so that a box which keep_typed has embedded is still so when it is
    // opened again.
    class_attr_addattr_parse(c, "embed", "save", "long"_sym, 0, "1");
    class_register(common_sym(box), c);
    dictwrap_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
