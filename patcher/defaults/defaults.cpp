/*
 * Keeps, for pairs of class name and attribute name, a definition whose "value" is what new
 * objects of that class begin with. Definitions come from package files, from calls of
 * defaults_define, or from the class itself when defaults_register runs; each is also an attribute
 * of the object in "defs"_sym->thing, under the joined name that defaults_sym makes. Setting such
 * an attribute tells listeners, changes the definition, copies the value into the prototypes of
 * the classes linked to it and asks for a save. The original values stay in the prototype of the
 * defaults class, from where they can be brought back. Startup reads the definitions first and the
 * user's values after them; shutdown writes what changed.
 */
#include "patcher/defaults/defaults.h"

#include "app/settings/preferences.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/folders.h"
#include "patcher/defaults/replacing.h"
#include "patcher/defaults/skins.h"
#include "patcher/functions.h"
#include "patcher/windowcalls.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using atomlist = std::vector<atom>;

namespace {

// One entry for a whole transaction: `before` stays as first recorded, `after` is overwritten by
// each later change.
struct change {
    atomlist before, after;
};

// By class name and attribute name.
using place = std::pair<symbol*, symbol*>;

// Its maps need a constructor, so defaults_new makes it with `new` behind a pointer and
// defaults_free deletes it.
struct store {
    std::map<place, void*> definitions; // attributes of the object
    std::map<place, change> changes;    // while they are collected
    bool collecting = false;
};

struct defaults {
    object ob;
    void* obex;
    store* data;
};

} // namespace

// The classes whose new objects begin with the value of a definition: their prototypes hold it.
static std::multimap<void*, zubclass*> s_beginning;

// Its prototype keeps the standard values under the names of defaults_sym, apart from the current
// ones in the definitions. define writes to it, so it has to be set before the first definition is
// made.
static zubclass* s_defaults_class;
static bool s_changed; // the user's own defaults, since the program started
static qelem* s_saves; // ... soon; null until they are restored, and at the end

// Takes a defaults object only, as the cast checks nothing. `x` must not be null.
static store& store_of(void* x) {
    return *((defaults*)x)->data;
}

// "button" and "color" give "button_color". The same symbol names the attribute of the defaults
// object, the key of the standard value and the entry in the user's file, so a change here loses
// what was saved.
symbol* defaults_sym(symbol* classname, symbol* attrname) {
    return gensym((std::string(classname->name) + "_" + attrname->name).c_str());
}

// The atoms are copied before `value` goes out of scope, so the result stays good when the
// attribute is set afterwards. Callers take an empty list for no value.
static atomlist value_of(void* x, symbol* name) {
    const AttributeValue value(x, name);
    return atomlist(value.atoms, value.atoms + value.count);
}

// The lengths count too: 1 2 and 1 2 3 differ, although one begins with the other.
static bool same(const atomlist& a, const atomlist& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](const atom& p, const atom& q) { return atom_equal(&p, &q); });
}

// From the value before the first change to the one after the last.
static void defaults_update_transaction_record(void* x, const t_defaultvaluechange* c) {
    const atomlist after(c->atoms, c->atoms + c->count);
    // An entry that is already there keeps its `before`. Changes from 1 to 2 and then from 2 to 5
    // leave 1 and 5, so an object that still has 1 can go straight to 5.
    const auto [known, fresh] = store_of(x).changes.try_emplace(
        {c->classname, c->attrname}, change{{c->previous, c->previous + c->previouscount}, after});
    if (!fresh)
        known->second.after = after;
}

// Definitions.

static long defaults_attr_get(void*, void* definition, long* count, atom** atoms) {
    // Getter of the attribute on the defaults object. The value lives in the definition, so
    // nothing has to be kept in step between the two.
    const atomlist value = value_of(definition, "value"_sym);
    if (value.empty())
        return KERR_GENERIC;
    return give_atoms((long)value.size(), count, atoms,
                      [&](atom* a) { std::copy_n(value.begin(), *count, a); });
}

// The prototype knows the attribute by its plain name, not by the joined one. An empty value
// leaves the prototype as it was.
static void begin_with(void* definition, zubclass* c) {
    atomlist value = value_of(definition, "value"_sym);
    if (!value.empty())
        dictionary_appendatoms(dictionary_prototypefromclass(c),
                               object_attr_getsym(definition, "attrname"_sym), (long)value.size(),
                               value.data());
}

// Listeners hear of the change first, and can still read the value that was.
static long defaults_attr_set(void* x, void* definition, long count, atom* atoms) {
    // A definition without a value can't be set this way, nor can one be emptied: both leave
    // everything as it is and still return 0.
    atomlist before = value_of(definition, "value"_sym);
    if (before.empty() || count < 1)
        return 0;
    atomlist after(atoms, atoms + count);
    // The message points into `before` and `after`, which last until this function returns. Who
    // needs the atoms for longer has to copy them, as the transaction record does.
    t_defaultvaluechange message{x,
                                 (long)before.size(),
                                 before.data(),
                                 object_attr_getsym(definition, "attrname"_sym),
                                 object_attr_getsym(definition, "classname"_sym),
                                 count,
                                 after.data(),
                                 ((_attr*)definition)->name};
    // During a transaction the single change is recorded, and listeners hear of all of them at its
    // end. The definition itself changes at once in both cases.
    if (store_of(x).collecting)
        defaults_update_transaction_record(x, &message);
    else
        object_notify(x, "defaultvaluechanged"_sym, &message);
    object_attr_setvalueof(definition, "value"_sym, count, after.data());
    // Several classes may be linked to one definition, and each has a prototype of its own to
    // bring up to date.
    const auto [first, last] = s_beginning.equal_range(definition);
    for (auto each = first; each != last; ++each)
        begin_with(definition, each->second);
    // Other defaults objects, with definitions of their own, don't touch the user's file.
    if (x == "defs"_sym->thing) {
        s_changed = true;
        if (s_saves) // patchers leave out what is as usual: after a crash it has to be the same
            qelem_set(s_saves);
    }
    return 0;
}

// Symbols are unique, so comparing the pointers is enough. The result isn't translated, as
// is_common compares it again.
static symbol* category_of(symbol* classname) {
    return classname == "jpatcher"_sym ? "Patcher"_sym : classname;
}

// A null value is stored as the empty symbol, so that later readers find a symbol in any case.
static void describe(void* definition, const char* key, symbol* value) {
    atom a;
    atom_setsym(&a, value ? value : ps_);
    object_addattr_atoms(definition, key, "symbol"_sym, 0, 1, &a);
}

// Makes a definition that belongs to no object yet; the caller hands it to defaults_class_addattr.
// Null when the attribute can't be made, and then no standard value is noted either.
static void* define(symbol* classname, symbol* attrname, symbol* label, symbol* style,
                    symbol* category, const atomlist& enumvals, atomlist value) {
    symbol* const name = defaults_sym(classname, attrname);
    void* const definition = attribute_new(name->name, "atom"_sym, 0, (method)defaults_attr_get,
                                           (method)defaults_attr_set);
    if (!definition)
        return nullptr;
    object_addattr_atoms(definition, "value", "atom"_sym, 0, (long)value.size(), value.data());
    describe(definition, "label", label && label != ps_ ? gensym_tr(label->name) : ps_);
    describe(definition, "style", style);
    describe(definition, "classname", classname);
    describe(definition, "attrname", attrname);
    if (!enumvals.empty())
        object_addattr_atoms(definition, "enumvals", "atom"_sym, 0, (long)enumvals.size(),
                             (atom*)enumvals.data());
    // Without a category the definition is listed under the name of its class.
    category = category_of(category && category != ps_ ? category : classname);
    describe(definition, "category", category);
    if (category == "Patcher"_sym)
        object_addattr_parse(definition, "category_first", "long"_sym, 0, "1");
    // This is the standard value, to which defaults_defaultdefaults returns. Later changes by the
    // user go to the definition and leave it alone.
    dictionary_appendatoms(dictionary_prototypefromclass(s_defaults_class), name,
                           (long)value.size(), value.data());
    return definition;
}

// `value` has to point to an atom, while `enumvals` may be null for none. The definition isn't
// added to an object here.
void* defaults_define(symbol* classname, symbol* attrname, symbol* label, symbol* style,
                      symbol* category, long enumcount, atom* enumvals, atom* value) {
    // Called for its effect: define writes to the prototype of a class that is made with the first
    // instance.
    defaults_getinstance();
    atomlist values{*value};
    // An array stands for a value of several atoms: one that holds four numbers becomes a list of
    // four, not one atom with an object in it.
    if (atomisatomarray(value)) {
        auto* const list = (_atomarray*)value->value.as_obj;
        values.assign(list->av, list->av + list->ac);
    }
    return define(classname, attrname, label, style, category,
                  enumvals ? atomlist(enumvals, enumvals + enumcount) : atomlist(), values);
}

// Does nothing when one of the three is null, so callers can pass on a definition that couldn't be
// made. The map finds it by class and attribute, the object by its joined name; both have to know
// it.
void defaults_class_addattr(void* x, symbol* classname, void* definition) {
    if (!x || !classname || !definition)
        return;
    store_of(x).definitions[{classname, object_attr_getsym(definition, "attrname"_sym)}] =
        definition;
    object_addattr(x, definition);
}

// Null also when `x` is null, which definition_for relies on for objects without defaults of their
// own.
void* defaults_class_attr_get(void* x, symbol* classname, symbol* attrname) {
    if (!x || !classname || !attrname)
        return nullptr;
    const auto& definitions = store_of(x).definitions;
    const auto found = definitions.find({classname, attrname});
    return found == definitions.end() ? nullptr : found->second;
}

// Empty when the prototype has no such entry. The result is a copy, so defaults_setstandard can
// compare with it after writing to the same key.
static atomlist prototype_value(zubclass* c, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(dictionary_prototypefromclass(c), name, &count, &atoms))
        return {};
    return {atoms, atoms + count};
}

// Builds the definition from what the class says of its attribute. Null means that the attribute
// wants none, and defaults_register then leaves the class as it is.
static void* defaults_fromclass(zubclass* c, symbol* name) {
    void* const attribute = class_attr_get(c, name);
    atomlist value = prototype_value(c, name);
    // A definition without a value could never be set, as defaults_attr_set turns away an empty
    // one. A single 0 stands in.
    if (value.empty())
        atom_setlong(&value.emplace_back(), 0);
    if (!attribute)
        return define(c->name, name, ps_, ps_, ps_, {}, value);
    if (object_attr_getlong(attribute, "nodefaultname"_sym))
        return nullptr;
    return define(c->name, name, object_attr_getsym(attribute, "label"_sym),
                  object_attr_getsym(attribute, "style"_sym), c->name,
                  value_of(attribute, "enumvals"_sym), value);
}

// A definition that came from a file before the class was there.
static void defaults_update(void* definition, zubclass* c, void* attribute, symbol* name) {
    // A label from the file wins. Otherwise that of the class is used with the class name after
    // it: "Color" in the class "button" becomes "Color (button)".
    symbol* const label = object_attr_getsym(definition, "label"_sym);
    symbol* const classlabel = object_attr_getsym(attribute, "label"_sym);
    if ((!label || label == ps_) && classlabel)
        object_attr_setsym(
            definition, "label"_sym,
            gensym((std::string(classlabel->name) + " (" + c->name->name + ")").c_str()));
    // Here the class wins over the file whenever it has a style.
    if (symbol* const style = object_attr_getsym(attribute, "style"_sym))
        object_attr_setsym(definition, "style"_sym, style);
    object_attr_setsym(definition, "category"_sym, category_of(c->name));
    atomlist value = prototype_value(c, name);
    // The value from the file stays if it has as many atoms as that of the class. A lone 0, as a
    // definition without "default" gets, gives way to a prototype value of four atoms.
    if (!value.empty() && value.size() != value_of(definition, "value"_sym).size())
        object_attr_setvalueof(definition, "value"_sym, (long)value.size(), value.data());
}

// Links a class to the definition of one of its attributes. The definition may have come from a
// file already, or is made from the class now; either way the prototype gets its value at the end.
void defaults_register(zubclass* c, void* attribute) {
    void* const x = defaults_getinstance();
    symbol* const name = ((_attr*)attribute)->name;
    void* definition = defaults_class_attr_get(x, c->name, name);
    if (definition) {
        defaults_update(definition, c, attribute, name);
    } else if ((definition = defaults_fromclass(c, name))) {
        // What the user chose was read before the class was there.
        atomlist chosen = value_of(x, defaults_sym(c->name, name));
        // From here on the joined name on `x` leads to the new definition, so `chosen` had to be
        // read before.
        defaults_class_addattr(x, c->name, definition);
        // Set on the definition and not on `x`: this is the user's old choice, so no listener is
        // told and no save is asked for.
        if (!chosen.empty())
            object_attr_setvalueof(definition, "value"_sym, (long)chosen.size(), chosen.data());
    } else {
        return;
    }
    // With this link defaults_attr_set reaches the prototype of the class on later changes. The
    // value has to be final before begin_with copies it.
    s_beginning.emplace(definition, c);
    begin_with(definition, c);
}

// Changes the original value of an attribute. Without a definition there is just the prototype of
// the class to change.
void defaults_setstandard(zubclass* c, symbol* name, long count, atom* atoms) {
    void* const definition = defaults_class_attr_get(defaults_getinstance(), c->name, name);
    if (!definition) {
        dictionary_appendatoms(dictionary_prototypefromclass(c), name, count, atoms);
        return;
    }
    symbol* const key = defaults_sym(c->name, name);
    // Read before the next line replaces it, since it decides whether the user has a choice of
    // their own.
    const atomlist before = prototype_value(s_defaults_class, key);
    dictionary_appendatoms(dictionary_prototypefromclass(s_defaults_class), key, count, atoms);
    // With an old standard of 12 and a new one of 13, a current value of 12 becomes 13, but a
    // chosen 10 stays 10.
    if (same(value_of(definition, "value"_sym), before)) {
        object_attr_setvalueof(definition, "value"_sym, count, atoms);
        // Setting the definition directly bypasses defaults_attr_set, so the prototype has to be
        // written here.
        begin_with(definition, c);
    }
}

// Gives `x` a definition of its own, cloned from the shared one, so that it can be changed without
// changing the shared value. Asking again returns the same one; null when there is none to clone.
static void* defaults_initnameddefault(void* x, symbol* classname, symbol* attrname) {
    if (void* const known = defaults_class_attr_get(x, classname, attrname))
        return known;
    void* const shared = defaults_class_attr_get(defaults_getinstance(), classname, attrname);
    void* const own = shared ? object_clone(shared) : nullptr;
    defaults_class_addattr(x, classname, own);
    return own;
}

// Values.

static void* definition_for(void* x, symbol* name) {
    // Looks in the object's own defaults, or if it has none in those of the patcher around it, and
    // last in the shared ones. Own defaults that lack this attribute lead straight to the shared
    // ones, not to the patcher's.
    symbol* const classname = object_classname(x);
    void* own = nullptr;
    object_obex_lookup(x, "defaults"_sym, &own);
    if (!own) {
        void* const patcher = patcher_around(x);
        if (patcher)
            object_obex_lookup(patcher, "defaults"_sym, &own);
    }
    void* const definition = defaults_class_attr_get(own, classname, name);
    return definition ? definition
                      : defaults_class_attr_get(defaults_getinstance(), classname, name);
}

// Succeeds only with atoms to show. `allocated` tells the caller whether there is memory to free,
// and is set even when the result is an error, once a definition was found.
long defaults_attr_getvalueof(void* x, symbol* name, long* count, atom** atoms, char* allocated) {
    void* const definition = x ? definition_for(x, name) : nullptr;
    if (!definition || !count || !atoms || !allocated)
        return KERR_GENERIC;
    *count = 0;
    *atoms = nullptr;
    const long result = object_attr_getvalueof(definition, "value"_sym, count, atoms);
    *allocated = *atoms != nullptr;
    return result || !*atoms ? (long)KERR_GENERIC : (long)KERR_NONE;
}

// False when there is no definition or it has no value: nothing is then known to be usual.
bool defaults_isvalue(void* x, symbol* name, const AttributeValue& value) {
    void* const definition = x ? definition_for(x, name) : nullptr;
    const atomlist chosen = definition ? value_of(definition, "value"_sym) : atomlist();
    return !chosen.empty() && value.equals((long)chosen.size(), chosen.data());
}

long defaults_comparevalue(void* x, symbol* name) {
    return defaults_isvalue(x, name, AttributeValue(x, name));
}

// An object follows only while it still has the old value. When 12 becomes 14, one with 12 gets
// 14, and one that was set to 20 keeps it.
static void apply(void* x, symbol* name, const atomlist& before, const atomlist& after) {
    if (same(value_of(x, name), before))
        object_attr_setvalueof(x, name, (long)after.size(), (atom*)after.data());
}

// For an object that hears "defaultvaluechanged": `x` is that object, not the defaults, and `c`
// the message that came with it.
void defaults_setdefaultvalue(void* x, t_defaultvaluechange* c) {
    if (x && c)
        apply(x, c->attrname, {c->previous, c->previous + c->previouscount},
              {c->atoms, c->atoms + c->count});
}

// Changes that are announced together.

void defaults_update_transaction_begin(void* x) {
    // From here to defaults_update_transaction_end, changes are recorded and not announced, so the
    // two calls belong together.
    store_of(x).collecting = true;
}

// For listeners to call on their objects while "defaultupdatetransaction" goes out. Afterwards the
// changes are gone and it does nothing.
long defaults_update_transaction_object_apply(void* x, void* target) {
    symbol* const classname = object_classname(target);
    for (const auto& [where, c] : store_of(x).changes)
        if (where.first == classname)
            apply(target, where.second, c.before, c.after);
    return 0;
}

void defaults_update_transaction_end(void* x) {
    // Must come before the record is cleared, as listeners read it through
    // defaults_update_transaction_object_apply.
    object_notify(x, "defaultupdatetransaction"_sym, nullptr);
    store_of(x).changes.clear();
    store_of(x).collecting = false;
}

// Definitions from files: {"class": ..., "attr": ..., "default": ...}.

void defaults_fromdictionary(void* x, _dictionary* d) {
    // Class and attribute are needed, and a dictionary without them is passed over. The rest may
    // be missing.
    symbol *classname = ps_, *attrname = ps_, *label = ps_, *style = ps_;
    dictionary_getdefsym(d, "class"_sym, &classname, ps_);
    dictionary_getdefsym(d, "attr"_sym, &attrname, ps_);
    if (classname == ps_ || attrname == ps_)
        return;
    dictionary_getdefsym(d, "label"_sym, &label, ps_);
    dictionary_getdefsym(d, "style"_sym, &style, ps_);
    // The atoms are copied, so the dictionary can be freed once its definitions are made. A
    // missing key gives an empty list.
    const auto list = [d](symbol* key) {
        long count = 0;
        atom* atoms = nullptr;
        return dictionary_getatoms(d, key, &count, &atoms) ? atomlist()
                                                           : atomlist(atoms, atoms + count);
    };
    atomlist value = list("default"_sym);
    if (value.empty())
        atom_setlong(&value.emplace_back(), 0);
    // The first definition of a pair stays. Later files can't replace it, and reading the same
    // folder twice changes nothing.
    if (!defaults_class_attr_get(x, classname, attrname))
        defaults_class_addattr(
            x, classname,
            define(classname, attrname, label, style, classname, list("enumvals"_sym), value));
}

void defaults_defineall(void* x, _dictionary* d) {
    for (_dictionary* const each : dictionaries_in(d, "definitions"_sym))
        defaults_fromdictionary(x, each);
}

// The object.

static void* defaults_new() {
    auto* const x = (defaults*)object_alloc(s_defaults_class);
    if (!x)
        return nullptr;
    x->data = new store;
    return object_register("nobox"_sym, nullptr, x);
}

// Clears the shared pointer if it is this object, so that defaults_getinstance makes a new one and
// save finds nothing to write.
static void defaults_free(defaults* x) {
    if ("defs"_sym->thing == x)
        "defs"_sym->thing = nullptr;
    delete x->data;
}

static long defaults_defaultdefaults(void* x, symbol*, long, atom*, atom*) {
    // "Reset" is the second button; any other answer leaves the values alone.
    if (advise_explain(str_tr("Give all objects their original defaults?"),
                       str_tr("Those of your own are lost, but for those that you have saved."),
                       str_tr("Cancel"), str_tr("Reset"), nullptr) != ADVISE_SECOND)
        return 0;
    // A copy of the map, so the loop doesn't depend on what listeners do to the store while values
    // are set.
    const auto definitions = store_of(x).definitions;
    for (const auto& [where, definition] : definitions) {
        symbol* const name = ((_attr*)definition)->name;
        atomlist value = prototype_value(s_defaults_class, name);
        // Set on `x` by its joined name, so that it passes through defaults_attr_set: listeners,
        // prototypes and the user's file all follow.
        if (!value.empty())
            object_attr_setvalueof(x, name, (long)value.size(), value.data());
    }
    return 0;
}

// The prototype of the class with the values of `x` laid over it. The clone leaves the real
// prototype alone, so other patchers don't see them. Null when the clone fails.
static void* defaults_createoverriddenprototype(void* x, zubclass* c) {
    auto* const d = (_dictionary*)class_cloneprototype(c);
    for (const auto& [where, definition] : store_of(x).definitions)
        if (d && where.first == c->name) {
            atomlist value = value_of(definition, "value"_sym);
            dictionary_appendatoms(d, where.second, (long)value.size(), value.data());
        }
    return d;
}

static void* defaults_notify() {
    return nullptr;
}

// What the window "Object Defaults" asks.

static void inspector_title(void*, symbol** title) {
    *title = gensym_tr("Object Defaults");
}

static void inspector_color(void*, _jrgba* color) {
    *color = {0.9, 0.9, 0.9, 1};
}

// The position is left as the caller had it; only the size is given.
static void inspector_rect(void*, double*, double*, double* width, double* height) {
    *width = 500;
    *height = 400;
}

static void inspector_clueclass(void*, symbol** name) {
    *name = "defaults"_sym;
}

static long inspector_tabheight() {
    return 30;
}

// The grey is the same as in inspector_color, written as text.
static const char* inspector_tabextras() {
    return "@scrollmode 1 @tabcolor 0.9 0.9 0.9 1.";
}

static void inspector_toolbarid(void*, symbol** id) {
    *id = "defaultswindow"_sym;
}

static void inspector_customize(void*, void* inspector) {
    object_attr_setlong(inspector, "name_width"_sym, 240);
}

static void inspector_getcommontabname(void*, symbol** name) {
    *name = gensym_tr("Patcher");
}

// Decides by the first object of the row, whose attribute has the untranslated category from
// category_of. The title of the tab is translated and couldn't serve for this.
static long is_common(void* row) {
    void* const x = object_method(row, "getfirstobject"_sym);
    auto* const name = (symbol*)object_method(row, "getname"_sym);
    return object_attr_attr_getsym(x, name, "category"_sym) == "Patcher"_sym;
}

static void inspector_getcommontabfiltermethod(void*, method* filter) {
    *filter = (method)is_common;
}

// Files: what packages define, and what the user chose.

static constexpr char FILE_NAME[] = "defaults.zubdefaults";
// `s_values` is part of `s_file` and goes when that is freed, so it is never freed by itself.
static _dictionary *s_file, *s_values;            // as they were restored
// defaults_dumpclass writes to the first of them.
static std::vector<t_pathid> s_definitionfolders; // of packages

// A folder that can't be opened counts as empty. Files that are of neither kind or can't be read
// are skipped, and the others are still read.
static void read_definitions(void* x, t_pathid folder) {
    folderstate* const state = path_openfolder(folder);
    uint32_t type = 0;
    char name[FILE_NAME_SIZE];
    while (state && path_foldernextfile(state, &type, name, 0)) {
        _dictionary* d = nullptr;
        // Packages arrive without the types of their files.
        if ((type != filetype("JSON") && !std::string_view(name).ends_with(".zubdefines")) ||
            dictionary_read(name, folder, &d) || !d)
            continue;
        defaults_defineall(x, d);
        object_free(d);
    }
    if (state)
        path_closefolder(state);
}

// May run again, as it does when defaults_dumpclass knows no folder: the list is begun anew, and
// known definitions stay.
static void defaults_getdefinitions(void* x) {
    s_definitionfolders.clear();
    if (_linklist* folders = g_upcalls.packages_createsubpathlist("default-definitions", 0)) {
        // The elements of this list are path numbers stored in the pointers, not objects.
        for (const linklistelem* e = folders->head; e; e = e->next)
            s_definitionfolders.push_back((t_pathid)(intptr_t)e->thing);
        object_free(folders);
    }
    for (const t_pathid folder : s_definitionfolders)
        read_definitions(x, folder);
}

// `write` is either preferences_savesoon, while the program runs, or preferences_savefile at its
// end. Nothing is written when no default has changed or there is no folder for it.
static void save(decltype(preferences_savefile)* write) {
    t_pathid folder = 0;
    if (void* const x = "defs"_sym->thing;
        x && s_changed && !preferences_savefolder(FILE_NAME, &folder))
        write(x, "defaults"_sym, FILE_NAME, folder,
              PREFERENCES_SAVE_ALL | PREFERENCES_SAVE_DIFFERENT);
}

void defaults_startup() {
    void* const x = defaults_getinstance();
    defaults_getdefinitions(x);
    if (const mobex* const extension = object_mobex_get(x); extension && extension->attributes)
        hashtab_readonly(extension->attributes, 1); // only the main thread uses them
    t_pathid folder = 0;
    // Without a folder for preferences `s_saves` stays null, so changes hold for this run but ask
    // for no save.
    if (preferences_path(nullptr, 1, &folder))
        return;
    preferences_restore(x, FILE_NAME, "defaults"_sym, folder, &s_file, &s_values);
    // Gets a dictionary of its own, since `s_values` goes with `s_file` at shutdown.
    settings_begin(FILE_NAME, folder, s_values ? dictionary_clone(s_values) : dictionary_new());
    if (!s_saves)
        s_saves = qelem_new(
            nullptr, (method) + [] { save(preferences_savesoon); });
}

// The pending save is dropped first and its pointer cleared, so that nothing can ask for it again;
// the file is then written directly. The defaults object must still be there, or nothing is saved.
void defaults_shutdown() {
    if (s_saves)
        qelem_free(std::exchange(s_saves, nullptr));
    save(preferences_savefile);
    object_free(s_file);
    s_file = s_values = nullptr;
}

// The definitions of a class, for a package to bring them.

static _dictionary* describe_default(zubclass* c, void* attribute) {
    // Attributes without a "defaultname" have no default to describe and give null.
    _dictionary* const d =
        value_of(attribute, "defaultname"_sym).empty() ? nullptr : dictionary_new();
    if (!d)
        return nullptr;
    // The value is written under "default", the key that defaults_fromdictionary reads. "class"
    // and "attr" match it too, so the file can be read back.
    dictionary_appendattribute(d, "default"_sym, "defaultname"_sym, attribute);
    dictionary_appendsym(d, "class"_sym, c->name);
    dictionary_appendsym(d, "attr"_sym, ((_attr*)attribute)->name);
    for (symbol* key : {"label"_sym, "style"_sym, "enumvals"_sym})
        if (object_attr_get(attribute, key))
            dictionary_appendattribute(d, key, key, attribute);
    return d;
}

static atomlist describe_defaults(zubclass* c) {
    std::map<std::string, void*> attributes; // in the same order each time
    if (c->attributes)
        hashtab_funall(
            c->attributes,
            (method) + [](_hashtab_entry* e, std::map<std::string, void*>* all) -> long {
                (*all)[((symbol*)e->key)->name] = e->value;
                return 0;
            },
            &attributes);
    atomlist definitions;
    for (const auto& [name, attribute] : attributes)
        if (_dictionary* const d = describe_default(c, attribute))
            atom_setobj(&definitions.emplace_back(), d);
    return definitions;
}

// Writes the definitions of one class to a file in a package. Without a name space the class is
// looked for among the boxes.
static void defaults_dumpclass(void*, symbol* name, symbol* name_space) {
    zubclass* const c =
        class_findbyname(name_space && name_space != ps_ ? name_space : "box"_sym, name);
    if (!c) {
        error("defaults dump: unknown class %s", name->name);
        return;
    }
    if (s_definitionfolders.empty()) // a package may have come
        defaults_getdefinitions(defaults_getinstance());
    if (s_definitionfolders.empty()) {
        error("defaults dump: no default-definitions folder");
        return;
    }
    atomlist definitions = describe_defaults(c);
    _dictionary* const d = definitions.empty() ? nullptr : dictionary_new();
    if (!d)
        return;
    dictionary_appendatoms(d, "definitions"_sym, (long)definitions.size(), definitions.data());
    // read_definitions takes files with this ending whatever their type, so the result is found at
    // the next start.
    const std::string filename = std::string(c->name->name) + ".zubdefines";
    dictionary_write(d, filename.c_str(), s_definitionfolders.front()); // says when it can't
    object_free(d);
}

// Skins: sets of defaults that the user keeps under a name.

// One on the search path, or else the user's own.
static t_pathid skin_folder(bool create) {
    // 0 when there is none. `create` is for saving; when skins are only listed or loaded no folder
    // is made.
    t_pathid folder = 0, settings = 0;
    if (!nameinpath("default-settings", &folder))
        return folder;
    return preferences_path(nullptr, create, &settings) ||
                   preferences_subpath("default-settings", settings, create, &folder)
               ? (t_pathid)0
               : folder;
}

// "a/b" becomes "a-b.zubdefaults". An empty name gives just the ending, which defaults_skins uses
// to recognize skins.
static std::string skin_file(const char* name) {
    std::string file = std::string(name) + ".zubdefaults";
    std::replace(file.begin(), file.end(), '/', '-'); // it would lead into another folder
    return file;
}

std::vector<std::string> defaults_skins() {
    main_thread_only();
    std::vector<std::string> names;
    const std::string suffix = skin_file("");
    if (const t_pathid folder = skin_folder(false))
        each_entry(folder, [&](const char* file, uint32_t, t_pathid inner) {
            const std::string name = file;
            // Folders don't count, nor does a file whose whole name is the ending. From the 16
            // characters of "dark.zubdefaults" the 12 of the ending are cut, which leaves "dark".
            if (!inner && name.size() > suffix.size() && name.ends_with(suffix))
                names.push_back(name.substr(0, name.size() - suffix.size()));
        });
    return names;
}

// Anything but a symbol as first argument leaves the folder at 0, and nothing is loaded. The
// values are part of the file, so freeing that one is enough.
static long defaults_loadskin(void* x, symbol*, long argc, atom* argv, atom*) {
    const t_pathid folder = argc > 0 && argv->type == ATYPE_SYM ? skin_folder(false) : 0;
    _dictionary *file = nullptr, *values = nullptr;
    if (folder)
        preferences_restore(x, skin_file(argv->value.as_sym->name).c_str(), "defaults"_sym, folder,
                            &file, &values);
    object_free(file);
    return 0;
}

static long defaults_saveskin(void* x, symbol*, long, atom*, atom*) {
    const t_pathid folder = skin_folder(true);
    const char* name = nullptr;
    // The order matters: without a folder the user isn't asked for a name, and an empty name isn't
    // checked against existing files.
    if (folder &&
        g_windows.jdialog_showtext(str_tr("Settings Filename"), "untitled", 0, &name) == 1 &&
        name && *name && may_replace(folder, skin_file(name).c_str(), name)) {
        preferences_savefile(x, "defaults"_sym, skin_file(name).c_str(), folder,
                             PREFERENCES_SAVE_ALL);
        // The menu that offers the skins has to take in the new one.
        g_windows.jmenu_command_invalidate("loadskin"_sym, nullptr, nullptr);
    }
    // The text from the dialog is the caller's to free, also when the user cancels or the file
    // isn't replaced.
    sysmem_freeptr((void*)name);
    return 0;
}

// The class.

static void make_class() {
    zubclass* const c = class_new("defaults", (method)defaults_new, (method)defaults_free,
                                  sizeof(defaults), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(defaults, obex));
    class_addmethod(c, (method)defaults_dumpclass, "dumpclass", ATYPE_SYM, ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)defaults_loadskin, "loadskin", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)defaults_saveskin, "saveskin", ATYPE_GIMMEBACK, 0);
    class_addmethod(c, (method)defaults_defaultdefaults, "defaultdefaults", ATYPE_GIMMEBACK, 0);
    // These are called with plain C arguments, as their functions declare them, and not with lists
    // of atoms.
    const messagerow direct[] = {
        {"initnameddefault", (method)defaults_initnameddefault},
        {"createoverriddenprototype", (method)defaults_createoverriddenprototype},
        {"notify", (method)defaults_notify},
        {"command_enable", method_true},
        {"inspector_title", (method)inspector_title},
        {"inspector_color", (method)inspector_color},
        {"inspector_rect", (method)inspector_rect},
        {"inspector_clueclass", (method)inspector_clueclass},
        {"inspector_tabheight", (method)inspector_tabheight},
        {"inspector_tabextras", (method)inspector_tabextras},
        {"inspector_toolbarid", (method)inspector_toolbarid},
        {"inspector_customize", (method)inspector_customize},
        {"inspector_getcommontabname", (method)inspector_getcommontabname},
        {"inspector_getcommontabfiltermethod", (method)inspector_getcommontabfiltermethod},
    };
    class_addmessages(c, direct);
    class_register("nobox"_sym, c);
    // Needed by defaults_new and define, so it is set before the first instance is made.
    s_defaults_class = c;
}

// Makes class and object when first asked, so other classes can register their attributes before
// defaults_startup runs. When the object can't be made the result is null, and the next call tries
// again.
void* defaults_getinstance() {
    if (!s_defaults_class)
        make_class();
    if (!"defs"_sym->thing)
        "defs"_sym->thing = defaults_new();
    return "defs"_sym->thing;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
