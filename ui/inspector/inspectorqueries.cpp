/*
 * Answers questions about an attribute of one object, or of all objects in an objectlist, and
 * turns its value into text that can be edited. The list functions run a test for one object
 * through `all` or `any`, so a row of several objects follows the same rules as a single one.
 * Texts take one path: object_attr_gettext_frozen reads the value once and tries the writers from
 * the most special to the plainest. A small class, symobj, wraps a symbol so that an object's
 * extension can hold it; symobj_initclass has to run before the first store.
 */
#include "ui/inspector/inspectorqueries.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "patcher/defaults/defaults.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// --- One object

long object_attr_saveable(void* x, symbol* name) {
    main_thread_only();
    return object_attr_attr_getlong(x, name, "save"_sym) || object_attr_jboxattr(x, name) ||
           object_attr_attr_getlong(x, name, "selfsave"_sym) ||
           object_attr_attr_getlong(x, name, "instanceattr"_sym); // added by hand
}

// The category is stored as it is shown.
static bool is_parametercategory(const symbol* category) {
    // Both spellings are compared because the stored category may be the plain word or its
    // translation. An attribute without a category is no parameter setting.
    return category && (category == "Parameter"_sym || category == gensym_tr("Parameter"));
}

long object_attr_isparam(void* x, symbol* name) {
    main_thread_only();
    // The object must have an attribute parameter_enable, but its value doesn't matter here:
    // settings of a parameter that is switched off still count.
    return x && object_attr_get(x, name) && object_attr_get(x, "parameter_enable"_sym) &&
           is_parametercategory(object_attr_attr_getsym(x, name, "category"_sym));
}

long object_attr_params_purgeable(void* x, symbol* name) {
    main_thread_only();
    // The two names are left out first: parameter_enable is the switch that gives the other
    // settings their effect, so it can't be purged for being off.
    return name != "parameter_enable"_sym && name != "parameter_mappable"_sym &&
           object_attr_isparam(x, name) && !object_attr_getlong(x, "parameter_enable"_sym);
}

// Not as a symbol: those stay for good, and a long text may change often.
static const char* text_in(const atom& a) {
    // The text stays with the symbol or the string object, so it must be used before that one
    // changes. Null means that the atom holds no text.
    if (a.type == ATYPE_SYM)
        return a.value.as_sym ? a.value.as_sym->name : nullptr;
    return atomisstring(&a) ? (const char*)object_method(a.value.as_obj, "getptr"_sym) : nullptr;
}

// Compares by content in three steps: two texts by their characters, two dictionaries entry by
// entry, all else with atom_equal. A symbol abc therefore equals a string object that holds abc,
// though the atoms differ in type.
bool same_value(const atom& a, const atom& b) {
    const char *const text = text_in(a), *const othertext = text_in(b);
    if (text && othertext)
        return !strcmp(text, othertext);
    if (!atomisdictionary(&a) || !atomisdictionary(&b))
        return atom_equal(&a, &b) != 0;
    auto* const one = (_dictionary*)a.value.as_obj;
    auto* const other = (_dictionary*)b.value.as_obj;
    // With equal entry counts it is enough to look up the keys of one side: if each is found in
    // the other, no key can be left over there.
    const std::vector<symbol*> keys = keys_of(one);
    return (long)keys.size() == dictionary_getentrycount(other) &&
           std::all_of(keys.begin(), keys.end(), [=](symbol* key) {
               long ac = 0, bc = 0;
               atom *av = nullptr, *bv = nullptr;
               // A key that either side can't deliver makes the dictionaries differ. The
               // std::equal with both ends also compares lengths, so 1 2 differs from 1 2 3, and
               // same_value as its test goes down into nested dictionaries.
               return !dictionary_getatoms(one, key, &ac, &av) &&
                      !dictionary_getatoms(other, key, &bc, &bv) &&
                      std::equal(av, av + ac, bv, bv + bc, same_value);
           });
}

// The answer 0 has two meanings: the values differ, or nothing is frozen. Who needs to tell them
// apart must ask object_attr_frozen first, as objectlist_attr_anyfrozen_deviating does.
long frozen_comparevalue(void* x, symbol* name) {
    main_thread_only();
    if (!x || !object_attr_frozen(x, name))
        return 0;
    const AttributeValue frozen(x, name, true), now(x, name);
    return frozen.count > 0 && std::equal(frozen.atoms, frozen.atoms + frozen.count, now.atoms,
                                          now.atoms + now.count, same_value);
}

// Takes one quote off each end: "Font" with its quotes has 6 characters, and the 4 from index 1
// remain. Two quotes with nothing between stay as they are. `text` must not be null.
symbol* symbol_unquoted(symbol* text) {
    main_thread_only();
    const std::string_view all = text->name;
    return all.size() > 2 && all.front() == '"' && all.back() == '"'
               ? gensym(std::string(all.substr(1, all.size() - 2)).c_str())
               : text;
}

symbol* object_attr_getlabel(void* x, symbol* name) {
    main_thread_only();
    symbol* const label = x ? object_attr_attr_getsym(x, name, "label"_sym) : nullptr;
    return label && *label->name ? symbol_unquoted(label) : name;
}

// Compares the characters, so the names needn't be made into symbols. A null type matches none,
// which lets callers pass an editor type that is missing.
static bool is_one_of(const symbol* type, std::initializer_list<const char*> names) {
    return type && std::any_of(names.begin(), names.end(),
                               [=](const char* each) { return !strcmp(each, type->name); });
}

long object_attr_numeric(void* x, symbol* name) {
    main_thread_only();
    void* const attribute = x ? object_attr_get(x, name) : nullptr;
    // An attribute that can hold several values is no single number, whatever its type: a float64
    // of size 4 gives 0, one of size 1 gives 2.
    if (!attribute || (long)object_method(attribute, "getsize"_sym) > 1)
        return 0;
    const auto* const type = (symbol*)object_method(attribute, "gettype"_sym);
    return is_one_of(type, {"float64", "float32", "atom_float"})     ? 2
           : is_one_of(type, {"char", "long", "atom_long", "int32"}) ? 1
                                                                     : 0;
}

// The fallback for an attribute whose style says nothing. One float64 becomes "flonum", while a
// rectangle of four becomes "text", since only a list typed as text can hold them all.
static symbol* editortype_of(void* attribute) {
    if ((long)object_method(attribute, "getsize"_sym) > 1)
        return "text"_sym;
    auto* const type = (symbol*)object_method(attribute, "gettype"_sym);
    return is_one_of(type, {"float32", "float64"}) ? "flonum"_sym
           : is_one_of(type, {"char", "long"})     ? "number"_sym
           : type == "text_onesymbol"_sym          ? type
                                                   : "text"_sym;
}

symbol* object_attr_geteditortype(void* x, symbol* name) {
    main_thread_only();
    void* const attribute = x ? object_attr_get(x, name) : nullptr;
    // Null is for an attribute without any style; a style that is there but blank is replaced by
    // what the type suggests.
    if (!attribute || !object_attr_get(attribute, "style"_sym))
        return nullptr;
    symbol* const style = object_attr_getsym(attribute, "style"_sym);
    if (!style || style == ps_)
        return editortype_of(attribute);
    return style == "enum"_sym && (name == "fontsize"_sym || name == "default_fontsize"_sym)
               ? "fontsize"_sym
               : style;
}

// --- Texts

static long copy_text(std::string_view from, long* length, char** text) {
    *length = (long)from.size();
    *text = (char*)sysmem_newptrclear(*length + 1);
    if (!*text)
        return KERR_OUT_OF_MEMORY;
    // string_view::copy writes no terminator. The block is one byte longer than the text and was
    // cleared, so its last byte ends the string.
    from.copy(*text, from.size());
    return KERR_NONE;
}

// Even no text is an allocated block of one zero byte, so callers free every successful answer in
// the same way.
static long empty_text(long* length, char** text) {
    return copy_text({}, length, text);
}

static long text_of(long count, const atom* atoms, long flags, long* length, char** text) {
    *length = 0;
    *text = nullptr;
    long size = 0;
    const long result = atom_gettext(count, atoms, &size, text, flags);
    // An error code is passed on. Success without a text becomes an allocated empty one, so that 0
    // goes with a text that can be read.
    if (!*text)
        return result ? result : empty_text(length, text);
    *length = (long)strlen(*text);
    return result;
}

// Objects may know a text for what they hold, which stays theirs.
static long text_of_object(symbol* name, const atom* value, long* length, char** text) {
    void* const object = atom_getobj(value);
    // Without an object, a method or an answer, `known` stays null and the atom is written in the
    // general way. What the object does answer is copied, because the caller will free the result.
    const method ask = object ? zgetfn(object, "getattrtext"_sym) : nullptr;
    long size = 0;
    const char* known = nullptr;
    if (ask)
        ask(object, name, value, &size, &known);
    if (!known)
        return text_of(1, value, 0, length, text);
    return copy_text(known, length, text);
}

// As messages are written: what nobody changes is read again as it was.
static std::string text_of_list(void* x, symbol* name, const AttributeValue& value) {
    // Works on a copy, as turning a comma symbol into a comma atom must not touch the value that
    // was read.
    std::vector<atom> atoms(value.atoms, value.atoms + value.count);
    if (object_attr_getsym(object_attr_get(x, name), "style"_sym) == "text"_sym)
        for (atom& each : atoms) // a comma parts two texts
            if (each.type == ATYPE_SYM && each.value.as_sym == ","_sym)
                each.type = ATYPE_COMMA;
    return message_text((long)atoms.size(), atoms.data());
}

// Attributes may write their values in a way of their own. False: this one doesn't.
static bool own_text(void* x, symbol* name, long flags, long* length, char** text) {
    // A plain attribute is made once, just to learn which function writes texts by default. Any
    // attribute with another function there has its own way; the function outlives the attribute
    // that is freed here.
    static const method usual = [] {
        void* const plain = attribute_new("plain", "long"_sym, 0, nullptr, nullptr);
        const method write = zgetfn(plain, "gettext"_sym);
        object_free(plain);
        return write;
    }();
    void* const attribute = object_attr_get(x, name);
    const method write = zgetfn(attribute, "gettext"_sym);
    long size = 0;
    *text = nullptr;
    // The null set before the call is the signal: if the function leaves it, the caller goes on
    // with the general writers.
    if (write && write != usual)
        write(attribute, object_attr_gettarget(x, name), &size, text, 0L, 0L, flags);
    if (*text)
        *length = (long)strlen(*text);
    return *text != nullptr;
}

long object_attr_gettext(void* x, symbol* name, long* length, char** text) {
    main_thread_only();
    return object_attr_gettext_frozen(x, name, 0, length, text);
}

// The order of the writers matters. Frozen values go straight to the general one; then come an
// object's own text, the attribute's own function, lists written like messages, and last the
// general one again. Moving the general writer forward would hide the special forms.
long object_attr_gettext_frozen(void* x, symbol* name, long frozen, long* length, char** text) {
    main_thread_only();
    if (!x || (frozen && !object_attr_frozen(x, name)))
        return empty_text(length, text);
    const AttributeValue value(x, name, frozen != 0);
    if (value.count < 1)
        return empty_text(length, text);
    if (frozen)
        return text_of(value.count, value.atoms, ATOM_GETTEXT_PRECISION_2, length, text);
    if (value.atoms->type == ATYPE_OBJ)
        return text_of_object(name, value.atoms, length, text);
    const symbol* const editor = object_attr_geteditortype(x, name);
    long flags = ATOM_GETTEXT_SIXDIGITS;
    if (is_one_of(editor, {"text_onesymbol", "text_large_onesymbol"}))
        flags |= ATOM_GETTEXT_SYM_NO_QUOTE;
    if (own_text(x, name, flags, length, text))
        return KERR_NONE;
    // Lists of mixed atoms are written as a message only when they are edited as text. Another
    // editor, such as one for a single symbol, gets the flags chosen above.
    if (object_method(object_attr_get(x, name), "gettype"_sym) == "atom"_sym &&
        (!editor || is_one_of(editor, {"text", "text_large"})))
        return copy_text(text_of_list(x, name, value), length, text);
    return text_of(value.count, value.atoms, flags, length, text);
}

// --- Symbols in extensions

static zubclass* s_symobj_class;

namespace {
struct symobj {
    object header;
    symbol* value;
};
} // namespace

void symobj_initclass() {
    main_thread_only();
    if (s_symobj_class)
        return;
    s_symobj_class = class_new("symobj", nullptr, nullptr, sizeof(symobj), nullptr, 0);
    class_register("nobox"_sym, s_symobj_class);
}

// On success the extension holds the wrapper. If storing fails nobody else has it, so it is freed
// here; if it can't be made, nothing is stored and the caller isn't told.
void object_obex_store_symbol(void* x, symbol* key, symbol* value) {
    main_thread_only();
    auto* const holder = (symobj*)object_alloc(s_symobj_class);
    if (!holder)
        return;
    holder->value = value;
    if (object_obex_store(x, key, holder))
        object_free(holder);
}

symbol* object_obex_lookup_symbol(void* x, symbol* key) {
    main_thread_only();
    void* found = nullptr;
    // The class name is checked before the cast, because another kind of object may lie under the
    // same key.
    return !object_obex_lookup(x, key, &found) && found && object_classname(found) == "symobj"_sym
               ? ((symobj*)found)->value
               : nullptr;
}

// --- Several objects

static std::span<void*> objects_of(const objectlist* x) {
    return x ? std::span(x->objects, (size_t)x->count) : std::span<void*>();
}

// The count is asked first since all_of is true for an empty range, and a row for no objects
// should answer 0. `any` needs no such test.
template <class Test> static long all(objectlist* x, symbol* name, Test test) {
    return objectlist_count(x) &&
           std::ranges::all_of(objects_of(x), [&](void* one) { return test(one, name) != 0; });
}

template <class Test> static long any(objectlist* x, symbol* name, Test test) {
    return std::ranges::any_of(objects_of(x), [&](void* one) { return test(one, name) != 0; });
}

static long is_basic(void* x, symbol* name) {
    return object_attr_attr_getlong(x, name, "basic"_sym);
}

long objectlist_attr_allbasic(objectlist* x, symbol* name) {
    main_thread_only();
    return all(x, name, is_basic);
}

long objectlist_attr_alljboxattr(objectlist* x, symbol* name) {
    main_thread_only();
    return all(x, name, object_attr_jboxattr);
}

long objectlist_attr_allsaveable(objectlist* x, symbol* name) {
    main_thread_only();
    return all(x, name, object_attr_saveable);
}

long objectlist_attr_anyfrozen(objectlist* x, symbol* name) {
    main_thread_only();
    return any(x, name, object_attr_frozen);
}

long objectlist_attr_anyfrozen_deviating(objectlist* x, symbol* name) {
    main_thread_only();
    // The frozen test has to come first: frozen_comparevalue also answers 0 when nothing is
    // frozen, which would count as a deviation. Of three objects, one frozen at 5 and now at 6 is
    // enough for 1.
    return any(x, name, [](void* one, symbol* attribute) {
        return object_attr_frozen(one, attribute) && !frozen_comparevalue(one, attribute);
    });
}

long objectlist_attr_hasnameddefault_deviating(objectlist* x, symbol* name) {
    main_thread_only();
    return any(x, name, [](void* one, symbol* attribute) {
        return object_attr_hasdefault(one, attribute) && !defaults_comparevalue(one, attribute);
    });
}

void objectlist_attr_setunits(objectlist* x, symbol* name, symbol* units) {
    main_thread_only();
    // Objects that don't know the message are passed over, so a mixed list is fine.
    for (void* const one : objects_of(x))
        if (const method set = zgetfn(one, "setunitsym"_sym))
            set(one, name, units);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
