/*
 * Copies dictionaries into one another, turns them into text and back, prints them, and replaces
 * arguments in stored atoms. A copy that may overwrite entries is built first in a temporary
 * dictionary; move_entries then moves its entries into the target while BothLocked holds both, and
 * frees the temporary one. JSON is read through parse_json, whose value take_dictionary narrows to
 * a dictionary. Writing makes the whole text in a handle before the file is replaced.
 */
#include "kernel/containers/dictionary_files.h"

#include "files/paths/replacetext.h"
#include "files/types/filetype.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionary.h"
#include "kernel/object/header.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <functional>

namespace {

constexpr uint32_t json_type = filetype("JSON");

// Holds both dictionaries, as far as they lock at all. Always in the same order, so that two
// threads may copy in opposite directions.
class BothLocked {
public:
    // Expects two different dictionaries, since one given twice would be locked twice. The callers
    // here never pass the same one.
    BothLocked(_dictionary* a, _dictionary* b)
        : first(std::less<>()(a, b) ? a : b), second(first == a ? b : a) {
        lock(first);
        lock(second);
    }
    ~BothLocked() {
        unlock(second);
        unlock(first);
    }
    BothLocked(const BothLocked&) = delete;
    BothLocked& operator=(const BothLocked&) = delete;

private:
    static void lock(_dictionary* d) {
        if (d->locking)
            dictionary_transaction_lock(d);
    }
    // Reads the flag again, so it must not change while the lock is held. dictionary_exchange
    // leaves each dictionary its own mode, which keeps locking and unlocking paired.
    static void unlock(_dictionary* d) {
        if (d->locking)
            dictionary_transaction_unlock(d);
    }

    _dictionary* first;
    _dictionary* second;
};

// Stores a deep copy under the same key. Null when that is all; else the name of the class whose
// object can't be copied, and the copy has a null object in its place.
const char* copy_entry(_dictionary_entry* entry, _dictionary* target) {
    if (entry->value.type != ATYPE_OBJ) {
        dictionary_appendatom_flags(target, entry->key, &entry->value, 0);
        return nullptr;
    }
    // These entries aren't cloned. The target gets the same pointer with the same flags, so both
    // dictionaries then refer to one thing.
    if (entry->flags & (KFLAG_REF | KFLAG_DATA)) {
        dictionary_appendatom_flags(target, entry->key, &entry->value, (long)entry->flags);
        return nullptr;
    }
    void* x = entry->value.value.as_obj;
    // An entry flagged as memory never reaches header_alive or object_clone. Like a dead object,
    // it becomes a null object in the copy.
    const bool is_object = !(entry->flags & KFLAG_MEMORY) && header_alive(x);
    atom copy = {ATYPE_OBJ, {.as_obj = is_object ? object_clone(x) : nullptr}};
    const long failed = dictionary_appendatom_flags(target, entry->key, &copy, 0);
    // The clone belongs to this function until the target has taken it, so a failed append frees
    // it here.
    if (copy.value.as_obj) {
        if (failed)
            object_free(copy.value.as_obj);
        return nullptr;
    }
    return is_object ? object_classname(x)->name : "<NULL>";
}

void dictionary_clone_cb(_dictionary_entry* entry, _dictionary* target) {
    if (const char* name = copy_entry(entry, target))
        cpost("dictionary_clone_cb: non-clonable entity for key %s; class is %s", entry->key->name,
              name);
}

void dictionary_copyunique_cb(_dictionary_entry* entry, _dictionary* target) {
    // The entry in the target wins, whatever its value, and nothing is cloned for it.
    if (dictionary_hasentry(target, entry->key))
        return;
    if (const char* name = copy_entry(entry, target))
        post("dictionary_copyunique_cb: non-clonable entity for key %s; class is %s",
             entry->key->name, name);
}

struct selection {
    _dictionary* target;
    // Must end with a null pointer, which is all that stops the search in copy_selected.
    symbol** keys;
};

void copy_selected(_dictionary_entry* entry, selection* wanted) {
    // Comparing pointers is enough because equal names share one symbol. Leaving at the first
    // match copies a key once even if it is listed twice.
    for (symbol** key = wanted->keys; *key; ++key)
        if (*key == entry->key)
            return dictionary_clone_cb(entry, wanted->target);
}

// Hands over the value with its flags, so the target holds it on the same terms as the copy did.
// Emptying the atom keeps the freeing of the copy from freeing an object that the target now
// holds. After a failed append the value stays and goes with the copy.
void move_entry(_dictionary_entry* entry, _dictionary* target) {
    if (!dictionary_appendatom_flags(target, entry->key, &entry->value, (long)entry->flags))
        entry->value = {ATYPE_NOTHING, {0}};
}

// Into the target, with everything that a copy made for it holds. What is replaced there may hold
// the source of the copy, so nobody looks at that any more.
int move_entries(_dictionary* copy, _dictionary* target, bool clearing) {
    if (!copy)
        return KERR_OUT_OF_MEMORY;
    {
        // The block ends before the copy is freed, because the destructor of the guard still uses
        // it.
        BothLocked hold(copy, target);
        if (clearing) {
            // Cleared first, because the slot count may only be set in an empty dictionary.
            dictionary_clear(target);
            dictionary_setslotcount(target, dictionary_getslotcount(copy));
        }
        dictionary_funall(copy, (method)move_entry, target);
    }
    object_free(copy);
    return KERR_NONE;
}

// Parses a text with a reader of its own. `describe` may be null.
long parse_json(const char* text, atom* result, void (*describe)(const char* error, const void* x),
                const void* x) {
    *result = {ATYPE_NOTHING, {0}};
    jsonreader* reader = jsonreader_new();
    if (!reader)
        return KERR_GENERIC;
    long code = jsonreader_parse(reader, text, result);
    if (!code && result->type == ATYPE_NOTHING)
        code = KERR_GENERIC; // the text was cut off
    // The reader supplies the message, so this comes before it is freed. The text is on the stack
    // and valid only during the call of describe.
    if (code && describe) {
        char message[256];
        jsonreader_errorstring(reader, text, message);
        describe(message, x);
    }
    if (code)
        *result = {ATYPE_NOTHING, {0}};
    freeobject(reader);
    return code;
}

// The dictionary in a parsed value; any other object is freed.
_dictionary* take_dictionary(const atom& value) {
    // The caller takes over the dictionary. Null doesn't mean that parsing failed: the text may
    // hold a plain number, for example.
    if (atom_getobjclass(&value, common_sym(dictionary)))
        return (_dictionary*)value.value.as_obj;
    if (value.type == ATYPE_OBJ)
        object_free(value.value.as_obj);
    return nullptr;
}

struct dump {
    long recurse;
    long log;
    // The dictionary being listed, linked to those around it. The links point into the stack
    // frames of calls still running, so they are valid only during the walk.
    dictionary_walk at;
};

template <class... Arguments>
void dump_line(const dump* mode, const char* format, Arguments... arguments) {
    char line[4096];
    snprintf_zero(line, sizeof(line), format, arguments...);
    if (mode->log)
        cpost("%s\n", line);
    else
        post("%s", line);
}

void dump_entry(_dictionary_entry* entry, const dump* mode);

void dump_nested(const atom& value, const dump* mode) {
    const auto nested = (_dictionary*)atom_getobjclass(&value, common_sym(dictionary));
    // If A holds B and B holds A, the inner A gets its key line but isn't opened again. Only
    // enclosing dictionaries count, so one that stands twice side by side is listed twice.
    if (!nested || mode->at.is_inside(nested))
        return;
    dump_line(mode, "--begin--");
    dump inner = {mode->recurse, mode->log, {nested, &mode->at}};
    dictionary_funall(nested, (method)dump_entry, &inner);
    dump_line(mode, "--end--");
}

void dump_entry(_dictionary_entry* entry, const dump* mode) {
    char value[2048];
    // A long value is cut to 2047 characters, which leaves about half of the line for the key and
    // the type.
    strncpy_zero(value, atom_string(&entry->value), sizeof(value));
    dump_line(mode, "key: %s, type %ld, value %s", entry->key->name, (long)entry->value.type,
              (const char*)value);
    if (!mode->recurse)
        return;
    dump_nested(entry->value, mode);
    if (!atom_getobjclass(&entry->value, common_sym(atomarray)))
        return;
    const auto list = (_atomarray*)entry->value.value.as_obj;
    dump_line(mode, "-> atomarray (%ld items)", (long)list->ac);
    // Dictionaries among the items are opened, but an atomarray among them stays a single line, as
    // dump_nested opens nothing else.
    for (long i = 0; i < list->ac; ++i) {
        dump_line(mode, "%ld: %s", i, atom_string(&list->av[i]));
        dump_nested(list->av[i], mode);
    }
}

// The atom must hold a string object; that isn't tested here. The symbol doesn't depend on the
// string, which may be freed afterwards.
symbol* string_symbol(const atom& value) {
    const char* text = string_getptr((_string*)value.value.as_obj);
    return gensym(text ? text : "");
}

} // namespace

_dictionary* dictionary_clone(_dictionary* source) {
    _dictionary* copy = source ? dictionary_new() : nullptr;
    if (!copy)
        return nullptr;
    BothLocked hold(source, copy);
    // Must come before the first entry, while the copy is still empty.
    dictionary_setslotcount(copy, dictionary_getslotcount(source));
    dictionary_funall(source, (method)dictionary_clone_cb, copy);
    return copy;
}

int dictionary_clone_to_existing(_dictionary* source, _dictionary* target) {
    if (!source || !target || source == target)
        return KERR_GENERIC;
    // The clone is complete before the target is touched. A source that lives inside the target
    // may thus go when the target is cleared, and without a clone the target stays as it was.
    return move_entries(dictionary_clone(source), target, true);
}

int dictionary_copy_to_existing(_dictionary* source, _dictionary* target, void*) {
    if (!source || !target || source == target)
        return KERR_GENERIC;
    // Keys that only the target has stay; keys in both take the value from the source.
    return move_entries(dictionary_clone(source), target, false);
}

int dictionary_merge_to_existing(_dictionary* source, _dictionary* target, void* unused) {
    return dictionary_copy_to_existing(source, target, unused);
}

int dictionary_copyunique(_dictionary* target, _dictionary* source) {
    if (!source || !target)
        return KERR_GENERIC;
    if (source == target)
        return KERR_NONE; // has every key already
    // This needs no temporary copy: only missing keys are added, so nothing is replaced that might
    // hold the source.
    BothLocked hold(source, target);
    dictionary_funall(source, (method)dictionary_copyunique_cb, target);
    return KERR_NONE;
}

int dictionary_copyentries(_dictionary* source, _dictionary* target, symbol** keys) {
    if (!source || !target || !keys || source == target)
        return KERR_GENERIC;
    selection wanted = {dictionary_new(), keys};
    // Keys that the source lacks are passed over silently. If no dictionary could be made,
    // move_entries turns the null into KERR_OUT_OF_MEMORY.
    if (wanted.target)
        dictionary_funall(source, (method)copy_selected, &wanted);
    return move_entries(wanted.target, target, false);
}

_dictionary* dictionary_fromtext(const char* text) {
    _dictionary* d = dictionary_new();
    // A null text gives an empty dictionary, not null.
    if (!d || !text)
        return d;
    long count = 0;
    atom* atoms = nullptr;
    atom_setparse(&count, &atoms, text);
    // Without this test, 40000 atoms would become -25536 in the cast to short below.
    if (count > INT16_MAX) { // the count of an argument list has 16 bits
        error("dictionary_fromtext: %ld atoms are too many", count);
        freeobject(d);
        d = nullptr;
    } else if (count > 0) {
        attr_args_dictionary(d, (short)count, atoms);
    }
    sysmem_freeptr(atoms);
    return d;
}

_dictionary* dictionary_sprintf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    _dictionary* d = dictionary_vsprintf(format, arguments);
    va_end(arguments);
    return d;
}

_dictionary* dictionary_vsprintf(const char* format, va_list arguments) {
    char text[4096];
    // Text beyond 4095 characters is cut before it is parsed.
    vsnprintf_zero(text, sizeof(text), format, arguments);
    return dictionary_fromtext(text);
}

_dictionary* dictionary_fromjson(const char* text) {
    atom value;
    if (!text || parse_json(text, &value, nullptr, nullptr))
        return nullptr;
    return take_dictionary(value);
}

// Answers 0 for a text that parses, even if its top value isn't a dictionary. The result is null
// then, so callers must look at the pointer as well as the code.
static int read_file(const char* filename, short path, long flags, _dictionary** dictionary) {
    if (!dictionary)
        return KERR_GENERIC;
    *dictionary = nullptr;
    if (!filename)
        return KERR_GENERIC;
    sysfile* file = nullptr;
    if (const long code = path_opensysfile(filename, path, &file, 1))
        return (int)code;
    sysmem_handle text = sysmem_newhandle(0);
    long code = text ? sysfile_readtextfile(file, text, 0, flags) : (long)KERR_OUT_OF_MEMORY;
    sysfile_close(file);
    atom value = {ATYPE_NOTHING, {0}};
    // The parser needs the zero byte. The handle is dereferenced only after this, since its block
    // may move when it grows.
    if (!code)
        code = sysmem_nullterminatehandle(text);
    // The lambda captures nothing, so it converts to the plain function pointer that parse_json
    // takes; the filename travels as the last argument.
    if (!code)
        code = parse_json(
            *text, &value,
            [](const char* message, const void* name) {
                cpost("dictionary_read error in %s:\n%s\n", (const char*)name, message);
            },
            filename);
    if (!code)
        *dictionary = take_dictionary(value);
    if (text)
        sysmem_freehandle(text);
    return (int)code;
}

int dictionary_read(const char* filename, short path, _dictionary** dictionary) {
    return read_file(filename, path, 0, dictionary);
}

int dictionary_readunconverted(const char* filename, short path, _dictionary** dictionary) {
    return read_file(filename, path, TEXT_UNCONVERTED, dictionary);
}

int dictionary_write(_dictionary* dictionary, const char* filename, short path) {
    if (!dictionary || !filename)
        return KERR_GENERIC;
    sysmem_handle text;
    if (const int code = dictionary_serializeblob(dictionary, &text))
        return code; // half a text must not replace a whole one
    bool created;
    const long code = replace_textfile(filename, path, json_type, text, 1, &created);
    if (code)
        post_writeerror(filename, code);
    sysmem_freehandle(text);
    return (int)code;
}

int dictionary_serializeblob(_dictionary* dictionary, char*** blob) {
    if (!dictionary || !blob)
        return KERR_GENERIC;
    *blob = nullptr;
    jsonwriter* writer = jsonwriter_new();
    if (!writer)
        return KERR_OUT_OF_MEMORY;
    jsonwriter_writedictionary(writer, dictionary);
    const int code = (int)jsonwriter_getoutput(writer, blob);
    // The output has to be detached before the writer is freed, or the handle given to the caller
    // would go with it.
    if (code)
        *blob = nullptr;
    else
        jsonwriter_detachoutput(writer, 1);
    freeobject(writer);
    return code;
}

// The length isn't used, so the text must end with a zero byte.
int dictionary_deserializeblob(_dictionary* dictionary, long, const char* text) {
    if (!dictionary || !text)
        return KERR_GENERIC;
    atom value;
    if (const long code = parse_json(text, &value, nullptr, nullptr))
        return (int)code;
    if (_dictionary* parsed = take_dictionary(value)) {
        {
            BothLocked hold(dictionary, parsed);
            // From here on parsed holds the old contents, which are freed with it once the locks
            // are released.
            dictionary_exchange(dictionary, parsed);
        }
        freeobject(parsed);
    }
    return KERR_NONE;
}

int dictionary_dump(_dictionary* dictionary, long recurse, long log) {
    if (!dictionary)
        return KERR_GENERIC;
    dump mode = {recurse, log, {dictionary, nullptr}};
    dictionary_funall(dictionary, (method)dump_entry, &mode);
    return KERR_NONE;
}

int dictionary_replaceargs(_dictionary* dictionary, symbol* key, long argument_count,
                           atom* arguments, char placeholder, long keep_unmatched, long* count,
                           atom** atoms) {
    if (!count || !atoms)
        return 0;
    long stored_count = 0;
    atom* stored = nullptr;
    // The atoms found here are the dictionary's own and are changed in place below. The early
    // exits write neither count nor atoms, so callers may rely on those only after an answer of 1.
    if (dictionary_getatoms_ext(dictionary, key, 0, &stored_count, &stored) || stored_count <= 0)
        return 0;
    auto before = (atom*)sysmem_newptr(stored_count * sizeof(atom));
    if (!before)
        return 0;
    // Copies the atoms but not their objects: a string in before is still the very one that the
    // dictionary stored.
    memcpy(before, stored, stored_count * sizeof(atom));

    const bool owned = dictionary_ownsatoms(dictionary, key);
    int changed = 0;
    for (long i = 0; i < stored_count; ++i) {
        if (!atom_replacearg(&stored[i], argument_count, arguments, placeholder, keep_unmatched, 1))
            continue;
        if (atom_getobjclass(&before[i], common_sym(string))) {
            // Takes the text before the string may be freed. A string that the key doesn't own is
            // left to its owner.
            symbol* text = string_symbol(before[i]);
            if (owned)
                object_free(before[i].value.as_obj); // nothing else holds it any more
            before[i] = {ATYPE_SYM, {.as_sym = text}};
        }
        const char* now = atom_getobjclass(&stored[i], common_sym(string))
                              ? string_getptr((_string*)stored[i].value.as_obj)
                              : atom_string(&stored[i]);
        // Compares texts, so "#1" replaced by an argument that itself reads "#1" is no change. A
        // replaced atom that was neither symbol nor string counts as changed.
        if (before[i].type != ATYPE_SYM || strcmp(before[i].value.as_sym->name, now ? now : ""))
            changed = 1;
    }
    if (!changed) {
        sysmem_freeptr(before);
        *count = 0;
        *atoms = nullptr;
        return 0;
    }
    // Strings that weren't replaced are still held by the dictionary. As symbols they remain valid
    // for the caller, who then has only the array to free.
    for (long i = 0; i < stored_count; ++i)
        if (atom_getobjclass(&before[i], common_sym(string)))
            before[i] = {ATYPE_SYM, {.as_sym = string_symbol(before[i])}};
    *count = stored_count;
    *atoms = before;
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
