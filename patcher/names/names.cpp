// How boxes are found by name: the patcher's table of scripting names, paths through subpatchers,
// and what pasting remembers of names that were taken.
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "objects/builtin.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/functions.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <unordered_map>

// Counted in bytes. jpatcher_namepath_symarray_new cuts a longer component down to this and goes
// on after the next colon.
constexpr size_t longest_component = 511;
// What comes after the 255th component is dropped. The array has one place more, for the null that
// ends it.
constexpr size_t most_components = 255;

// Lets callers pass null for a result they don't want.
template <class T> static void put(T** result, T* value) {
    if (result)
        *result = value;
}

// --- The table

_jbox* jpatcher_getnamedbox(void* patcher, symbol* name) {
    const auto* x = (_jpatcher*)patcher;
    void* box = nullptr;
    // hashtab_lookup gives 0 when it finds the key, so any other result means that no box has the
    // name.
    if (!x || !name || !x->scriptingnames || hashtab_lookup(x->scriptingnames, name, &box))
        return nullptr;
    return (_jbox*)box;
}

long jpatcher_getboxnames(void* patcher, long* count, symbol*** names) {
    const auto* x = (_jpatcher*)patcher;
    if (!count || !names)
        return KERR_GENERIC;
    *count = 0;
    *names = nullptr;
    // By now both results are cleared, so a caller that gets this error still sees an empty list.
    if (!x || !x->scriptingnames)
        return KERR_GENERIC;
    return hashtab_getkeys(x->scriptingnames, count, names);
}

symbol* name_withnumber(std::string_view stem, long number) {
    constexpr size_t most = 32000;
    // A very long stem is cut where a character ends, so it may come out a little shorter than the
    // limit.
    if (stem.size() > most)
        stem = stem.substr(0, (size_t)whole_characters(stem.data(), most));
    return gensym((std::string(stem) + "[" + std::to_string(number) + "]").c_str());
}

std::string name_withoutnumber(const std::string& name) {
    const size_t bracket = name.rfind('[');
    // "gain[2]" gives "gain". What stands between the brackets isn't looked at, so "a[b]" gives
    // "a". An empty name has no bracket, and back() isn't reached.
    return bracket != name.npos && name.back() == ']' ? name.substr(0, bracket) : name;
}

// The first of name, name[1], name[2]... that isn't taken. `number` is that of the first to try, 0
// for the name itself, and becomes that of the one found.
template <class Taken> static symbol* unique_name(symbol* name, long& number, Taken taken) {
    // `number` stays at the one found and isn't moved past it: the caller may not use the name,
    // and then it's still free for the next call.
    for (;; ++number) {
        symbol* const candidate = number ? name_withnumber(name->name, number) : name;
        if (!taken(candidate))
            return candidate;
    }
}

// A patcher with thousands of boxes of one kind names them one after the other: what was taken then
// still is, unless a name was freed since.
symbol* jpatcher_uniqueboxname(void* patcher, symbol* name) {
    thread_local struct {
        void* patcher;
        symbol* name;
        uint64_t freed;
        long number;
    } last;
    const uint64_t freed = jpatcher_countnamesfreed();
    // Another patcher, another name or a freed name makes the remembered number worthless, and the
    // search starts at the bare name again.
    if (last.patcher != patcher || last.name != name || last.freed != freed)
        last = {patcher, name, freed, 0};
    // With "a" and "a[1]" taken this gives "a[2]" and keeps 2. The next call for "a" tries "a[2]"
    // first, without looking up the two before it.
    return unique_name(name, last.number,
                       [=](symbol* s) { return jpatcher_getnamedbox(patcher, s) != nullptr; });
}

// As above, for many stems at once: whoever duplicates boxes names one of each after the other.
symbol* name_numberedbox(void* patcher, const std::string& stem, const _jbox* own) {
    // One count for each stem, all for the same patcher. They are thrown away together when the
    // patcher changes or a name is freed, as a lower number may be free then.
    static struct {
        void* patcher;
        uint64_t freed;
        std::unordered_map<std::string, long> numbers; // all before these are taken
    } known;
    if (const uint64_t freed = jpatcher_countnamesfreed();
        known.patcher != patcher || known.freed != freed)
        known = {patcher, freed, {}};
    // A reference into the map, so that the loop below moves the remembered count itself. It
    // starts at 1: the bare stem is never offered.
    long& number = known.numbers.try_emplace(stem, 1).first->second;
    const std::string_view name = own->varname ? own->varname->name : "";
    // The loop only looks from `number` on and would miss a lower one that `own` has already. With
    // the count at 5, a box that is "gain[3]" keeps its name. Building the name again and
    // comparing symbols rejects "gain[03]" and "gain[3]x", which atol reads as 3 too.
    if (name.size() > stem.size() && name.starts_with(stem) && name[stem.size()] == '[')
        if (const long before = atol(name.data() + stem.size() + 1);
            before > 0 && before < number && name_withnumber(stem, before) == own->varname &&
            jpatcher_getnamedbox(patcher, own->varname) == own)
            return own->varname;
    for (;; ++number) {
        symbol* const candidate = name_withnumber(stem, number);
        const _jbox* const holder = jpatcher_getnamedbox(patcher, candidate);
        // A name that the box itself holds counts as free, so it can get its own name back.
        if (!holder || holder == own)
            return candidate;
    }
}

static _jpatcher* global_patcher(symbol* name) {
    void* x = nullptr;
    _hashtab* names = jpatcher_globalnames();
    return names && !hashtab_lookup(names, name, &x) ? (_jpatcher*)x : nullptr;
}

void jpatcher_freeglobalname(_jpatcher* x) {
    // Another patcher may have the entry under this name. It's removed only when it leads to x, or
    // the other one could no longer be found.
    if (x->globalpatchername && global_patcher(x->globalpatchername) == x)
        hashtab_chuckkey(jpatcher_globalnames(), x->globalpatchername);
}

// A name held by this very patcher counts as free, so asking again for the name it has gives the
// same one.
symbol* jpatcher_uniqueglobalpatchername(void* patcher, symbol* name) {
    long number = 0;
    return unique_name(name, number, [=](symbol* s) {
        const _jpatcher* holder = global_patcher(s);
        return holder && holder != patcher;
    });
}

// --- Objects that follow a name

void jpatcher_addpvar(void* patcher, void* pvar) {
    if (patcher && pvar)
        linklist_append(((_jpatcher*)patcher)->pvars, pvar);
}

void jpatcher_deletepvar(void* patcher, void* pvar) {
    if (patcher && ((_jpatcher*)patcher)->pvars)
        linklist_chuckobject(((_jpatcher*)patcher)->pvars, pvar);
}

// The patcher must not be null here. The pvars are connected first, so whoever gets the
// notification finds that done.
void jpatcher_varname_set(void* patcher, symbol* name) {
    auto* x = (_jpatcher*)patcher;
    if (x->pvars)
        linklist_funall(x->pvars, (method)pvar_connectsym, name);
    object_notify(x, "varname_set"_sym, name);
}

void jpatcher_varname_unset(void* patcher, symbol* name) {
    auto* x = (_jpatcher*)patcher;
    if (x->pvars)
        linklist_funall(x->pvars, (method)pvar_disconnectsym, name);
}

// --- Pasting

long jpatcher_appendnamechange(void* patcher, symbol* asked, symbol* given) {
    auto* x = (_jpatcher*)patcher;
    // Without a dictionary of name changes nothing is recorded, and the result is 0.
    return x && x->namechanges ? dictionary_appendsym(x->namechanges, asked, given) : 0;
}

// Gives back the name itself when no change is recorded for it, so callers can use the result
// without a check.
symbol* jpatcher_getnamechange(void* patcher, symbol* name) {
    auto* x = (_jpatcher*)patcher;
    symbol* given = name;
    if (x && x->namechanges && dictionary_hasentry(x->namechanges, name))
        dictionary_getsym(x->namechanges, name, &given);
    return given;
}

void jpatcher_setoffset(void* patcher, double x, double y) {
    if (patcher)
        ((_jpatcher*)patcher)->pasteoffset = {x, y};
}

void jpatcher_getoffset(void* patcher, _pt* offset) {
    if (offset)
        *offset = patcher ? ((_jpatcher*)patcher)->pasteoffset : _pt{};
}

// --- Instances: "name.2" is the second patcher of the poly~ named so.

static bool is_poly(void* x) {
    return x && object_classname(x) == "poly~"_sym;
}

// Counts from 0, while the numbers in names count from 1. object_subpatcher gets the address of
// this function's own copy of the index.
static _jpatcher* nth_subpatcher(void* x, long index) {
    return x ? (_jpatcher*)object_subpatcher(x, &index, nullptr) : nullptr;
}

// `find` looks a whole name up. A name is found although there is no such instance, an id isn't.
template <class Find>
static _jbox* find_instance(symbol* name, void** subpatcher, bool needsinstance, Find find) {
    // Cleared before anything else, so that a caller who uses one variable for several lookups
    // never sees the instance of an earlier one.
    put(subpatcher, (void*)nullptr);
    if (!name)
        return nullptr;
    // The whole name goes first: a box that is really called "a.2" wins over the second instance
    // of "a".
    if (_jbox* box = find(name))
        return box;
    const std::string_view text = name->name;
    // Goes from the last dot to the first and stops before position 0, as a dot there would leave
    // no name in front of it.
    for (size_t dot = text.size(); dot-- > 1;) {
        if (text[dot] == ':')
            return nullptr; // a path: what stands before leads to another patcher
        if (text[dot] != '.')
            continue;
        // Instances count from 1. Text after the dot that isn't a number gives 0, and the search
        // goes on with the dot before it.
        const long number = strtol(name->name + dot + 1, nullptr, 10);
        if (number <= 0)
            continue;
        if (dot > 255)
            return nullptr;
        _jbox* box = find(gensym(std::string(text.substr(0, dot)).c_str()));
        void* inside = box ? jbox_get_object(box) : nullptr;
        // Only a poly~ has instances. For another object the box is the answer, without a
        // subpatcher; when no box was found, this returns null.
        if (!is_poly(inside))
            return box;
        // "voices.3" asks for index 2.
        _jpatcher* instance = nth_subpatcher(inside, number - 1);
        put(subpatcher, (void*)instance);
        return instance || !needsinstance ? box : nullptr;
    }
    return nullptr;
}

_jbox* jpatcher_getnamedbox_ex(void* patcher, symbol* name, void** subpatcher) {
    return find_instance(name, subpatcher, false,
                         [=](symbol* s) { return jpatcher_getnamedbox(patcher, s); });
}

_jbox* jpatcher_getboxfromid_ex(void* patcher, symbol* id, void** subpatcher) {
    return find_instance(id, subpatcher, true,
                         [=](symbol* s) { return jpatcher_getboxfromid(patcher, s); });
}

// A box that holds a patcher gives that one whatever the index. Other objects are asked for their
// subpatcher at the index, counted from 0. Without a box the result is null.
_jpatcher* jpatcher_subpatcherfrombox_withindex(void* box, long index) {
    void* inside = box ? jbox_get_object(box) : nullptr;
    return jpatcher_is_patcher(inside) ? (_jpatcher*)inside : nth_subpatcher(inside, index);
}

// --- Paths of names

long jpatcher_namepath_symarray_new(symbol* name, symbol*** components) {
    if (!components)
        return 0;
    *components = nullptr;
    if (!name || !*name->name)
        return 0;
    // Cleared memory, so the array ends in null however many components there are. When the result
    // isn't 0, the caller frees it with sysmem_freeptr.
    auto** found = (symbol**)sysmem_newptrclear((most_components + 1) * sizeof(symbol*));
    if (!found)
        return 0;
    long count = 0;
    // "a::b" and "a:b" both give "a", "b", since a run of colons counts as one. ":main:b" has
    // nothing before its first colon and gives "global", "main", "b".
    for (const char* p = name->name; *p && count < (long)most_components;) {
        const size_t length = strcspn(p, ":");
        found[count++] = length
                             ? gensym(std::string(p, std::min(length, longest_component)).c_str())
                             : "global"_sym; // only at the start
        p += length;
        p += strspn(p, ":");
    }
    *components = found;
    return count;
}

static _jpatcher* parent_of(_jpatcher* x) {
    if (_jpatcher* parent = jpatcher_getparentpatcher(x))
        return parent;
    // An instance of a poly~ may have no parent of its own. The poly~ that owns it is asked for
    // the patcher it lies in.
    return is_poly(x->owner) ? (_jpatcher*)object_method(x->owner, "parentpatcher"_sym) : nullptr;
}

_jbox* jpatcher_resolvebox_symarray_ex(void* patcher, symbol** components, symbol** attribute,
                                       void** holder) {
    put(attribute, (symbol*)nullptr);
    put(holder, (void*)nullptr);
    auto* x = (_jpatcher*)patcher;
    if (!x || !components || !components[0])
        return nullptr;
    symbol** component = components;
    void* instance = nullptr;
    // Each round enters the patcher that a component names, as long as another one follows. The
    // last is handled after the loop, since it names a box and not a patcher to enter.
    for (; component[1]; ++component) {
        // Before the end of a path "parent" goes up, even when a box has that name. At the end
        // such a box comes first.
        if (*component == "parent"_sym) {
            x = parent_of(x);
        } else if (*component == "global"_sym && component == components) {
            // Takes two components at once: the one after "global" is the name of the patcher. If
            // nothing follows, the path means the patcher itself, which goes to `holder`, and
            // there is no box. Further on in a path "global" is a name like others.
            x = global_patcher(*++component);
            if (!component[1]) {
                put(holder, (void*)x);
                return nullptr;
            }
        } else {
            _jbox* box = jpatcher_getnamedbox_ex(x, *component, &instance);
            auto* inside = (_jpatcher*)instance;
            if (box && !inside)
                inside = jpatcher_subpatcherfrombox_withindex(box, 0);
            // The last component may be an attribute of the object instead of a box inside it.
            // When the patcher inside is of the namespace "box", the component is looked for in
            // there as a name. component[2] can be read, as component[1] isn't the null at the
            // end.
            if (box && !component[2] && (!inside || inside->classnamespace != "box"_sym) &&
                object_attr_get(jbox_get_object(box), component[1])) {
                put(attribute, component[1]);
                put(holder, (void*)x);
                return box;
            }
            // Null when there was no box or it has no patcher inside, which ends the walk below.
            x = inside;
        }
        if (!x)
            return nullptr;
    }
    if (_jbox* box = jpatcher_getnamedbox_ex(x, *component, &instance)) {
        // For "voices.2" the holder is the second instance, otherwise the patcher in which the box
        // lies.
        put(holder, instance ? instance : (void*)x);
        return box;
    }
    // A path that ends in "parent" has no box to give, so the patcher meant is left in `holder`.
    if (*component == "parent"_sym)
        put(holder, (void*)parent_of(x));
    return nullptr;
}

_jbox* jpatcher_resolvebox_ex(void* patcher, symbol* name, symbol** attribute, void** holder) {
    put(attribute, (symbol*)nullptr);
    put(holder, (void*)nullptr);
    // Before the name is split, so that a box with a colon in its name can still be found.
    if (_jbox* box = jpatcher_getnamedbox(patcher, name)) {
        put(holder, patcher);
        return box;
    }
    symbol** components;
    if (!jpatcher_namepath_symarray_new(name, &components))
        return nullptr;
    _jbox* box = jpatcher_resolvebox_symarray_ex(patcher, components, attribute, holder);
    sysmem_freeptr(components);
    return box;
}

_jbox* jpatcher_resolvebox(void* patcher, symbol* name, symbol** attribute) {
    return jpatcher_resolvebox_ex(patcher, name, attribute, nullptr);
}

object* jpatcher_resolveobj(void* patcher, symbol* name, symbol** attribute) {
    _jbox* box = jpatcher_resolvebox(patcher, name, attribute);
    return box ? (object*)jbox_get_object(box) : nullptr;
}

_jpatcher* jpatcher_resolvepatcher(void* patcher, symbol* name) {
    void* inside = nullptr;
    // "voices.2" gives the second instance, "voices" the first. A box found here settles it: if it
    // has no patcher inside, the name isn't tried as a path.
    if (_jbox* box = jpatcher_getnamedbox_ex(patcher, name, &inside))
        return inside ? (_jpatcher*)inside : jpatcher_subpatcherfrombox_withindex(box, 0);
    symbol** components;
    if (!jpatcher_namepath_symarray_new(name, &components))
        return nullptr;
    _jbox* box = jpatcher_resolvebox_symarray_ex(patcher, components, nullptr, &inside);
    sysmem_freeptr(components);
    // Without a box, `inside` may still have a patcher, from a path like "sub:parent" or
    // "global:main". It's null when the path led nowhere.
    return box ? jpatcher_subpatcherfrombox_withindex(box, 0) : (_jpatcher*)inside;
}

// --- Paths of ids

_jbox* jpatcher_resolvebox_boxpath_symarray(void* patcher, symbol** components) {
    if (!patcher || !components || !components[0])
        return nullptr;
    void* instance = nullptr;
    // As with names, all components but the last are entered. Here "parent", "global" and
    // attributes have no special meaning.
    for (; components[1]; ++components) {
        _jbox* box = jpatcher_getboxfromid_ex(patcher, *components, &instance);
        // An id with a number, such as "obj-3.2", leads into that instance, one without into the
        // first. When no box was found, the result is null and the walk ends.
        patcher = instance ? instance : (void*)jpatcher_subpatcherfrombox_withindex(box, 0);
        if (!patcher)
            return nullptr;
    }
    return jpatcher_getboxfromid_ex(patcher, *components, &instance);
}

_jbox* jpatcher_resolvebox_boxpath(void* patcher, symbol* path) {
    if (!patcher || !path)
        return nullptr;
    // The path may be a plain id, which needs no splitting.
    if (_jbox* box = jpatcher_getboxfromid(patcher, path))
        return box;
    symbol** components;
    if (!jpatcher_namepath_symarray_new(path, &components))
        return nullptr;
    _jbox* box = jpatcher_resolvebox_boxpath_symarray(patcher, components);
    sysmem_freeptr(components);
    return box;
}

object* jpatcher_resolveobj_boxpath(void* patcher, symbol* path) {
    _jbox* box = jpatcher_resolvebox_boxpath(patcher, path);
    return box ? (object*)jbox_get_object(box) : nullptr;
}

symbol* jpatcher_get_boxpath(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x)
        return ps_;
    if (x->box)
        return jbox_get_boxpath(x->box);
    if (!x->owner)
        return ps_;
    _jbox* box = jpatcher_getjboxfromobj(nullptr, x->owner);
    // The owner may have no box of its own but belong to another object that has one.
    if (!box && object_attr_get(x->owner, "owner"_sym))
        box = jpatcher_getjboxfromobj(nullptr, object_attr_getobj(x->owner, "owner"_sym));
    if (!box)
        return ps_;
    symbol* path = jbox_get_boxpath(box);
    const method getindex = zgetfn(x->owner, "getindex"_sym);
    // An owner without "getindex", or a negative index, means the path of the box is enough.
    // Otherwise index 2 turns "obj-3" into "obj-3.2", the form that jpatcher_getboxfromid_ex
    // reads.
    const long index = getindex ? (long)getindex(x->owner, x) : -1;
    return index < 0 ? path
                     : gensym((std::string(path->name) + "." + std::to_string(index)).c_str());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
