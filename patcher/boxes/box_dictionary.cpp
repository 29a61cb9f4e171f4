// The record of one box in patcher files, on the clipboard and in undo.

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/text/binbuf.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/boxes/typedname.h"
#include "patcher/defaults/defaults.h"
#include "patcher/inspecting/attributequeries.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace {

// What decides whether the value of an attribute is its default.
struct defaultrule {
    // The four fields are read together: a style decides first, then a default that users may
    // choose, and only then the standard value.
    bool style = false;           // may come from a style
    symbol* stylealias = nullptr; // or with the value of this one
    bool users = false;           // users may choose the default
    std::vector<atom> standard;   // none: it has no default
};

} // namespace

// Asks the attribute itself, which is an object with attributes of its own. The atoms are copied
// because the value they are read into ends with this function.
static defaultrule rule_of(void* attribute) {
    defaultrule rule;
    rule.style = attribute_isstyleattr(attribute);
    rule.stylealias = object_attr_getsym(attribute, "stylealias"_sym);
    rule.users = object_attr_get(attribute, "defaultname"_sym);
    const AttributeValue standard(attribute, "default"_sym);
    rule.standard.assign(standard.atoms, standard.atoms + standard.count);
    return rule;
}

// Either the attribute itself or the one named as its alias may be inherited. An empty alias
// counts as none.
static bool comes_from_style(void* x, symbol* name, const defaultrule& rule) {
    return (rule.style && object_attr_getinherited(x, name)) ||
           (rule.stylealias && rule.stylealias != ps_ &&
            object_attr_getinherited(x, rule.stylealias));
}

static bool is_standard(void* x, symbol* name, const defaultrule& rule,
                        const AttributeValue& value) {
    // Where users choose the default, their choice alone decides and the attribute's standard
    // value is not looked at. Without either, no value is standard, so the setting gets saved.
    if (rule.users)
        return defaults_isvalue(x, name, value);
    return !rule.standard.empty() && value.equals((long)rule.standard.size(), rule.standard.data());
}

// An attribute that x does not have is not default, so jbox_removedefaultattributes leaves such an
// entry in the record.
static bool is_default(void* x, symbol* name, const AttributeValue& value) {
    void* const attribute = object_attr_get(x, name);
    if (!attribute)
        return false;
    const defaultrule rule = rule_of(attribute);
    return comes_from_style(x, name, rule) || is_standard(x, name, rule, value);
}

long jbox_isdefaultattribute(void* x, symbol* name) {
    return is_default(x, name, AttributeValue(x, name));
}

// Handles two kinds of entries. A plain value is compared with the attribute of that name. A
// record inside the record holds settings of the attribute itself, so its keys are looked up on
// the attribute instead of on x, and it goes once nothing is left in it. Entries that name no
// attribute stay.
void jbox_removedefaultattributes(void* x, _dictionary* d) {
    for (symbol* const name : keys_of(d)) {
        _dictionary* const values = dictionary_in(d, name);
        if (!values) {
            if (jbox_isdefaultattribute(x, name))
                dictionary_deleteentry(d, name);
            continue;
        }
        void* const attribute = object_attr_get(x, name);
        if (!attribute)
            continue;
        for (symbol* const key : keys_of(values))
            if (jbox_isdefaultattribute(attribute, key))
                dictionary_deleteentry(values, key);
        if (!dictionary_getentrycount(values))
            dictionary_deleteentry(d, name);
    }
}

// Attributes.

namespace {

// Attributes of a class, in the order of their names: the one of the class's table changes from run
// to run.
struct classattribute {
    symbol* name;
    long saved; // its "save"
    bool list;  // also with one value
    defaultrule rule;
};

// The "save" of settings that the text of a box may give, too.
constexpr long SAVE_UNLESS_TYPED = 2;

// Which attributes a pass is about: those of the class, those marked "instanceattr" on this box
// alone, or those marked "bogus".
enum class Pass { classes, instances, placeholders };

// Travels through all passes of jbox_appendattributes. There d and pass change from one pass to
// the next, while frozen keeps gathering names, so that a single entry can list them at the end.
struct attributepass {
    _jbox* box;
    _dictionary* d; // null: only look
    Pass pass;
    bool seen; // attributes of the box alone
    std::vector<atom> frozen;
};

} // namespace

static bool by_name(symbol* a, symbol* b) {
    return strcmp(a->name, b->name) < 0;
}

static bool is_list(void* attribute) {
    return object_classname(attribute) == "attr_offset_array"_sym;
}

// The list is made at the first call for a class and kept from then on, also when it is empty. So
// ask only once the class has its attributes: later ones would not show up. The reference stays
// valid while other classes are added, since an unordered_map does not move its elements.
static const std::vector<classattribute>& attributes_of(zubclass* c) {
    static std::unordered_map<zubclass*, std::vector<classattribute>> known;
    const auto [place, fresh] = known.try_emplace(c);
    std::vector<classattribute>& list = place->second;
    if (!fresh || !c->attributes)
        return list;
    hashtab_funall(
        c->attributes,
        (method) + [](_hashtab_entry* e, std::vector<classattribute>* list) -> long {
            auto* const name = (symbol*)e->key;
            const bool types = name == "outlettype"_sym; // one for each outlet
            list->push_back({name, object_attr_getlong(e->value, "save"_sym),
                             types || is_list(e->value), rule_of(e->value)});
            return 0;
        },
        &list);
    std::sort(list.begin(), list.end(), [](const classattribute& a, const classattribute& b) {
        return by_name(a.name, b.name);
    });
    return list;
}

std::vector<symbol*> saved_attributes(zubclass* c) {
    std::vector<symbol*> names;
    for (const classattribute& a : attributes_of(c))
        if (a.saved)
            names.push_back(a.name);
    return names;
}

// With no atoms nothing is written. A single atom becomes a plain value, unless the attribute is a
// list: then 5 is stored as a list of one, so that a reader gets back the same kind of value.
static void append_value(_dictionary* d, symbol* name, const AttributeValue& value, bool list) {
    if (value.count > 1 || (list && value.count == 1))
        dictionary_appendatoms_flags(d, name, value.count, value.atoms, KFLAG_CLONE);
    else if (value.count == 1)
        dictionary_appendatom_flags(d, name, value.atoms, KFLAG_CLONE);
}

// Values that were frozen automatically are written like other frozen ones, but their names do not
// go into "frozen_box_attributes".
static void append_frozen(attributepass& context, symbol* name, bool frozen, bool autofrozen) {
    if (!frozen || autofrozen)
        return;
    atom a;
    atom_setsym(&a, name);
    context.frozen.push_back(a);
}

// Whether a placeholder stands for the value: not once somebody changed it.
static bool is_frozen(_jbox* x, void* attribute, bool autofrozen) {
    // A value frozen by hand counts as frozen without further tests. One frozen automatically does
    // so only while the box still has the value in "replacedvalue", or when none is noted there.
    if (!object_attr_getlong(attribute, "frozen"_sym))
        return false;
    const AttributeValue replaced(attribute, "replacedvalue"_sym);
    return !autofrozen || replaced.count == 0 ||
           AttributeValue(x, ((_attr*)attribute)->name).equals(replaced.count, replaced.atoms);
}

// Goes through the attributes of the class, but lets an attribute that the box has under the same
// name decide instead. Such a local one brings its own "save", its own default and perhaps a
// frozen value, and a frozen value is written even where "save" is off.
static void append_class_attributes(attributepass& context) {
    _jbox* const x = context.box;
    const mobex* const extension = object_mobex_get(x);
    const bool own = extension && extension->attributes; // some may differ from the class's
    for (const classattribute& a : attributes_of(object_class(x))) {
        bool saved = a.saved != 0, frozen = false, autofrozen = false;
        void* const attribute = own ? object_attr_get(x, a.name) : nullptr;
        // Looking up a name on the box may also find the attribute of the class. Only a different
        // pointer shows that the box has one of its own.
        const bool local = attribute && attribute != class_attr_get(object_class(x), a.name);
        if (local) {
            saved = object_attr_getlong(attribute, "save"_sym);
            autofrozen = object_attr_getlong(attribute, "autofrozen"_sym);
            frozen = is_frozen(x, attribute, autofrozen);
        }
        if (!saved && !frozen)
            continue;
        // The rule kept for the class would be wrong for a local attribute, so that one is asked
        // again. For the others the kept rule spares several lookups per attribute and box.
        const defaultrule localrule = local ? rule_of(attribute) : defaultrule();
        const defaultrule& rule = local ? localrule : a.rule;
        if (!frozen && comes_from_style(x, a.name, rule))
            continue;
        const AttributeValue value(x, a.name, frozen);
        // A frozen value is written even when it equals the default, as it is for a style above:
        // the entry has to say what was frozen.
        if (!frozen && is_standard(x, a.name, rule, value))
            continue;
        append_value(context.d, a.name, value, a.list);
        append_frozen(context, a.name, frozen, autofrozen);
    }
}

// Serves two passes, told apart by the mark it looks for. With d null it only notes in seen that
// there is such an attribute and writes nothing.
static void jbox_appendattributes_cb(void* attribute, attributepass* context) {
    symbol* const name = ((_attr*)attribute)->name;
    const bool placeholder = context->pass == Pass::placeholders;
    if (!object_attr_getlong(attribute, placeholder ? "bogus"_sym : "instanceattr"_sym))
        return;
    context->seen = true;
    if (!context->d)
        return;
    const bool autofrozen = !placeholder && object_attr_getlong(attribute, "autofrozen"_sym);
    const bool frozen = !placeholder && is_frozen(context->box, attribute, autofrozen);
    const AttributeValue value(context->box, name, frozen);
    if (!frozen && is_default(context->box, name, value))
        return;
    // For a placeholder the box knows whether the value was a list; for a real attribute its class
    // tells.
    const bool list = placeholder ? jbogus_keepslist(context->box, name) : is_list(attribute);
    if (value.count || placeholder)
        append_value(context->d, name, value, list);
    else
        dictionary_appendsym(context->d, name, ps_); // one that nobody has set stays, too
    append_frozen(*context, name, frozen, autofrozen);
}

// Can run more than once for a box, as it changes only the context. The attributes are collected
// first and sorted by name, so that equal boxes give equal records.
static void visit_own_attributes(attributepass& context) {
    const mobex* const extension = object_mobex_get(context.box);
    if (!extension || !extension->attributes)
        return;
    std::vector<void*> attributes;
    hashtab_funall(
        extension->attributes,
        (method) + [](_hashtab_entry* e, std::vector<void*>* all) -> long {
            all->push_back(e->value);
            return 0;
        },
        &attributes);
    std::sort(attributes.begin(), attributes.end(),
              [](void* a, void* b) { return by_name(((_attr*)a)->name, ((_attr*)b)->name); });
    for (void* attribute : attributes)
        jbox_appendattributes_cb(attribute, &context);
}

// Takes over values: the record either goes into d or is freed, so the caller must not use it
// afterwards.
static void append_unless_empty(_dictionary* d, symbol* key, _dictionary* values) {
    if (dictionary_getentrycount(values))
        add_record(d, key, values);
    else
        object_free(values);
}

// Looser than comparing atoms: numbers are equal by value, so 1 and 1.0 are the same, but the
// symbol "1" and the number 1 are not. Lists of different lengths differ.
static bool is_same(long count, const atom* atoms, const AttributeValue& value) {
    return std::equal(atoms, atoms + count, value.atoms, value.atoms + value.count,
                      [](const atom& a, const atom& b) {
                          return atom_equal(&a, &b) ||
                                 (a.type != ATYPE_SYM && b.type != ATYPE_SYM &&
                                  atom_getfloat(&a) == atom_getfloat(&b));
                      });
}

// Whether who reads the record without this entry would take another value from the class.
static bool differs_from(_dictionary* standard, symbol* name, const AttributeValue& value) {
    long count = 0;
    atom* atoms = nullptr;
    // The lookup returns nonzero when there is no such entry. Then nothing is known that the value
    // could differ from, and the answer is false.
    if (!standard || dictionary_getatoms_ext(standard, name, 0, &count, &atoms))
        return false;
    return !is_same(count, atoms, value);
}

// Settings that the text of an object's box gives. Whoever reads the record makes the object from
// that text first, so only what has changed since then needs an entry.

static bool names_setting(const atombuf* text, const symbol* name) {
    // The whole word after the "@" has to match: "@size" names size, but "@size2" does not. Atoms
    // that are not symbols are read as an empty word and never match.
    return text && std::any_of(text->atoms, text->atoms + text->count, [=](const atom& a) {
               const char* const word = a.type == ATYPE_SYM ? a.value.as_sym->name : "";
               return *word == '@' && !strcmp(word + 1, name->name);
           });
}

// Notes the values that the object has right after it was made from its text. It takes settings
// whose "save" is 2, and other saved ones only if the text names them. Standard and empty values
// are left out, as nothing needs to be compared with them. The record is made with the first value
// worth keeping and then stored in the object, where append_object and is_written find it.
void jbox_remembertyped(void* held, const atombuf* text) {
    _dictionary* typed = nullptr;
    for (const classattribute& a : attributes_of(object_class(held))) {
        if (a.saved != SAVE_UNLESS_TYPED && !(a.saved && names_setting(text, a.name)))
            continue;
        const AttributeValue value(held, a.name);
        const bool standard = value.equals((long)a.rule.standard.size(), a.rule.standard.data());
        const bool objects =
            std::any_of(value.atoms, value.atoms + value.count, // stay the object's
                        [](const atom& each) { return each.type == ATYPE_OBJ; });
        if (value.count > 0 && !standard && !objects && (typed || (typed = new_record())))
            dictionary_appendatoms(typed, a.name, value.count, value.atoms);
    }
    if (typed)
        object_obex_store(held, "##typed##"_sym, typed);
}

// Settings that an edit has set, as the inspector does, with the values that it gave them. They are
// saved also where the class leaves a setting to messages. Beside them stands what they were before
// the first edit: undo leads back there, and nothing of them is saved any more.

static _dictionary* record_of(void* held, symbol* key, bool make = false) {
    void* found = nullptr;
    object_obex_lookup(held, key, &found);
    if (!found && make && (found = new_record()))
        object_obex_store(held, key, found);
    return (_dictionary*)found;
}

static _dictionary* edited_settings(void* held) {
    return record_of(held, "##edited##"_sym);
}

// Whether only edits make files hold that setting.
static bool is_editedalone(void* held, symbol* name) {
    void* box = nullptr;
    object_obex_lookup(held, "#B"_sym, &box);
    void* const attribute = object_attr_get(held, name);
    // The object has to sit in a "newobj" box and be neither that box nor a patcher, and the
    // attribute must have neither "save" nor "selfsave". For other settings the functions below do
    // nothing.
    return attribute && box && box != held && object_classname(box) == "newobj"_sym &&
           !jpatcher_is_patcher(held) && !object_attr_getlong(attribute, "save"_sym) &&
           !object_attr_getlong(attribute, "selfsave"_sym);
}

// Reads the value that the object has now, so it matters whether the caller comes before or after
// the change. Values with objects in them are not kept: a pointer means nothing in a record that
// is saved.
static void keep_value(void* held, symbol* key, symbol* name) {
    const AttributeValue value(held, name);
    _dictionary* const all = record_of(held, key, true);
    if (all && std::none_of(value.atoms, value.atoms + value.count,
                            [](const atom& a) { return a.type == ATYPE_OBJ; }))
        dictionary_appendatoms(all, name, value.count, value.atoms);
}

// Has to be called before the new value is set. Only the first edit gets through: once the name
// stands in either record, later edits leave the value from before alone.
void jbox_beforeedit(void* held, symbol* name) {
    if (is_editedalone(held, name) && !dictionary_hasentry(edited_settings(held), name) &&
        !dictionary_hasentry(record_of(held, "##unedited##"_sym, true), name))
        keep_value(held, "##unedited##"_sym, name);
}

// Has to be called after the new value is set. Say a setting was 3 and is edited to 5 and then to
// 7: "##unedited##" holds 3 and "##edited##" holds 7. Undo to 5 is kept as an edit again, while
// undo to 3 matches the first value and removes both entries.
void jbox_rememberedited(void* held, symbol* name, bool undoes) {
    if (!is_editedalone(held, name))
        return;
    long count = 0;
    atom* atoms = nullptr;
    _dictionary* const unedited = record_of(held, "##unedited##"_sym);
    if (undoes && unedited && !dictionary_getatoms(unedited, name, &count, &atoms) &&
        AttributeValue(held, name).equals(count, atoms)) {
        dictionary_deleteentry(unedited, name);
        if (_dictionary* const edited = edited_settings(held))
            dictionary_deleteentry(edited, name);
        return;
    }
    keep_value(held, "##edited##"_sym, name);
}

// Keeps the atoms it is given instead of reading the object, so the record holds what was restored
// even if the object shows something else.
void jbox_rememberrestored(void* held, symbol* name, long count, const atom* atoms) {
    _dictionary* const all =
        is_editedalone(held, name) ? record_of(held, "##edited##"_sym, true) : nullptr;
    if (all)
        dictionary_appendatoms(all, name, count, (atom*)atoms);
}

// No answer means that no edit is kept for this setting; false means that the value has changed
// since the edit.
std::optional<bool> jbox_isasedited(void* held, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    _dictionary* const edited = edited_settings(held);
    if (!edited || dictionary_getatoms(edited, name, &count, &atoms))
        return std::nullopt;
    return AttributeValue(held, name).equals(count, atoms);
}

// Runs retype and then compares each edited setting with its value from before. Those that changed
// get their new value as the edited one, so that the record does not bring back the old value.
void jbox_retypesettings(void* held, const std::function<void()>& retype) {
    std::vector<std::pair<symbol*, std::vector<atom>>> before;
    for (symbol* const name : keys_of(edited_settings(held))) {
        const AttributeValue value(held, name);
        before.emplace_back(name, std::vector<atom>(value.atoms, value.atoms + value.count));
    }
    // retype may free the object, so the watch is asked each time before held is read again.
    const ObjectWatch there(held);
    retype();
    for (const auto& [name, old] : before)
        if (there && !AttributeValue(held, name).equals((long)old.size(), old.data()))
            jbox_rememberedited(held, name, false);
}

// A text with placeholders gives each copy of a part settings of its own. What is copied or cut may
// be pasted where nothing stands for these.
static bool has_placeholders(void* held) {
    const Road road = Passage::road();
    if (road == Road::copy || road == Road::cut || road == Road::moved)
        return false;
    void* box = nullptr;
    object_obex_lookup(held, "#B"_sym, &box);
    return box && jbox_frozentext(box);
}

// Take a setting with "save" 2, default 0 and 4 in the text. While it is 4 it is not written,
// since the text gives it. Set back to 0 it is written although that is the default, because the
// text would make it 4 again. With another "save" and no placeholders, 4 is written even though
// the text names it.
static bool is_written(void* x, symbol* name, const AttributeValue& value, _dictionary* typed) {
    const bool known =
        typed && dictionary_hasentry(typed, name) &&
        (object_attr_attr_getlong(x, name, "save"_sym) == SAVE_UNLESS_TYPED || has_placeholders(x));
    return differs_from(typed, name, value) || (!known && !is_default(x, name, value));
}

// Writes the settings of x that carry the mark filter, and with "save" also those that only edits
// have set, as one record under key. standard holds values that a reader would start from, or is
// null. With frozen set, the tests for defaults are skipped and all marked settings are written.
static void append_object(void* x, _dictionary* d, symbol* filter, long frozen, symbol* key,
                          _dictionary* standard) {
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::vector<symbol*> marked;
    for (long i = 0; i < count; ++i)
        if (object_attr_attr_getlong(x, names[i], filter))
            marked.push_back(names[i]);
    // The array of names belongs to the caller of object_attr_getnames, so the names needed are
    // copied out before it is freed.
    sysmem_freeptr(names);
    _dictionary* const edited = filter == "save"_sym ? edited_settings(x) : nullptr;
    for (symbol* const name : keys_of(edited))
        if (!object_attr_frozen(x, name))
            marked.push_back(name);
    _dictionary* const values = marked.empty() ? nullptr : new_record();
    if (!values)
        return;
    std::sort(marked.begin(), marked.end(), by_name);
    void* found = nullptr;
    object_obex_lookup(x, "##typed##"_sym, &found);
    auto* const typed = (_dictionary*)found;
    for (symbol* name : marked) {
        atom* atoms = nullptr;
        if (edited && !dictionary_getatoms(edited, name, &count, &atoms)) {
            // The value from the edit is written, not the one that the object has now: messages
            // may have moved it since.
            dictionary_appendatoms(values, name, count, atoms);
            continue;
        }
        const AttributeValue value(x, name, frozen);
        // The last test keeps a value that is default for the attribute but not for the class. If
        // the parameters of a class begin with 10 and the default is 0, a setting of 0 has to be
        // written, or the reader would end up with 10.
        if (!frozen && !is_written(x, name, value, typed) && !differs_from(standard, name, value))
            continue;
        if (!value.count && differs_from(typed, name, value))
            dictionary_appendsym(values, name, ps_); // it was emptied
        else
            append_value(values, name, value, is_list(object_attr_get(x, name)));
    }
    append_unless_empty(d, key, values);
}

void jbox_appendobjectattributes(void* x, _dictionary* d, symbol* filter, long frozen,
                                 symbol* key) {
    append_object(x, d, filter, frozen, key, nullptr);
}

// With which the parameters of a class begin; or null.
static _dictionary* parameter_settings(zubclass* c) {
    return (_dictionary*)class_extra_lookup(c, "##parameter_prototype##"_sym);
}

// Goes one level deeper than jbox_appendobjectattributes: each attribute marked "attr_attr_save"
// is treated as an object with settings of its own. The result is a record of records, first by
// the attribute's name and then by the setting's. Only "valueof" is compared with what the class
// gives its parameters.
void jbox_appendattrattributes(void* x, _dictionary* d, symbol* filter, long frozen, symbol* key) {
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::sort(names, names + count, by_name);
    _dictionary* const all = new_record();
    for (long i = 0; all && i < count; ++i)
        if (object_attr_attr_getlong(x, names[i], "attr_attr_save"_sym))
            append_object(object_attr_get(x, names[i]), all, filter, frozen, names[i],
                          names[i] == "valueof"_sym ? parameter_settings(object_class(x))
                                                    : nullptr);
    sysmem_freeptr(names);
    if (all)
        append_unless_empty(d, key, all);
}

// Writes the value of the parameter, if its attribute is saved, and then the settings of the
// attributes. Objects without "valueof" get neither.
void jbox_appendparameters(_jbox* x, _dictionary* d) {
    void* const value = object_attr_get(x, "valueof"_sym);
    if (!value)
        return;
    if (object_attr_getlong(value, "save"_sym))
        append_value(d, "valueof"_sym, AttributeValue(x, "valueof"_sym),
                     is_list(value) || (x->bogus && jbogus_keepslist(x, "valueof"_sym)));
    jbox_appendattrattributes(x, d, "save"_sym, 0, "saved_attribute_attributes"_sym);
}

// The text is copied so that it can be freed here. A null text becomes an empty string, since a
// std::string must not be made from null.
static std::string text_of(long count, const atom* atoms) {
    long size = 0;
    char* text = nullptr;
    atom_gettext(count, (atom*)atoms, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE);
    const std::string copy = text ? text : "";
    sysmem_freeptr(text);
    return copy;
}

// Names are unique: where another parameter had this one, it got a number.
static bool is_numbered(const std::string& name, const std::string& given) {
    // Cuts the given name at its first "[" and compares what comes before: for "gain" or "gain[1]"
    // the name "gain[2]" fits, but "gains" and plain "gain" do not.
    return name.ends_with(']') && name.starts_with(given.substr(0, given.find('[')) + "[");
}

// Gives back the name as it was typed, with its placeholder, as long as the present name still
// follows from it. If "#1_gain" was typed and the argument is "left", both "left_gain" and
// "left_gain[1]" give "#1_gain", while any other name comes back unchanged.
symbol* jbox_typedname(const _jbox* x, symbol* name) {
    _dictionary* const settings = Passage::road() < Road::reread ? jbox_typedsettings(x) : nullptr;
    long count = 0;
    atom* typed = nullptr;
    if (!settings || dictionary_getatoms(settings, "parameter_longname"_sym, &count, &typed) ||
        count != 1)
        return name;
    const AttributeValue arguments(x->patcher, "arguments"_sym);
    // A copy, because putting in the argument changes the atom and the typed one is needed again
    // for the result.
    atom given = *typed;
    atom_replacearg(&given, arguments.count, arguments.atoms, '#', 0, 0);
    const std::string wanted = text_of(1, &given);
    return name->name == wanted || is_numbered(name->name, wanted) ? atom_getsym(typed) : name;
}

// Null when a record could not be made or added, so callers have to test for it.
static _dictionary* record_in(_dictionary* d, symbol* key) {
    if (_dictionary* const known = dictionary_in(d, key))
        return known;
    _dictionary* const made = new_record();
    return made && add_record(d, key, made) ? made : nullptr;
}

// The parameter's settings are those that the patcher's arguments gave in place of "#1" and so on.
// Files get these, unless somebody has changed the setting since. What comes back stays as it is.
static void append_typedsettings(_jbox* x, _dictionary* d) {
    _dictionary* const typed = Passage::road() < Road::reread ? jbox_typedsettings(x) : nullptr;
    void* const settings = typed ? object_attr_get(jbox_get_object(x), "valueof"_sym) : nullptr;
    const AttributeValue arguments(settings ? x->patcher : nullptr, "arguments"_sym);
    // Without arguments no placeholder was replaced, and the values already written are right as
    // they are.
    if (arguments.count < 1)
        return;
    for (symbol* const key : keys_of(typed)) {
        long count = 0;
        atom* before = nullptr;
        if (dictionary_getatoms(typed, key, &count, &before))
            continue;
        std::vector<atom> given(before, before + count);
        for (atom& a : given)
            atom_replacearg(&a, arguments.count, arguments.atoms, '#', 0, 0);
        const AttributeValue now(settings, key);
        const std::string text = text_of(now.count, now.atoms),
                          wanted = text_of(count, given.data());
        // The setting counts as untouched if its atoms match, if only the text does, as with the
        // number 5 and the symbol "5", or if the name merely got a number. Otherwise somebody
        // changed it and its present value stays in the record.
        if (!is_same(count, given.data(), now) && text != wanted && !is_numbered(text, wanted))
            continue;
        // These are the records that jbox_appendparameters fills, so this has to run after it: the
        // placeholders then replace the values that the arguments gave.
        _dictionary* const all = record_in(d, "saved_attribute_attributes"_sym);
        _dictionary* const record = all ? record_in(all, "valueof"_sym) : nullptr;
        if (record && count == 1)
            dictionary_appendatom(record, key, before);
        else if (record)
            dictionary_appendatoms(record, key, count, before);
        symbol* const shortname = "parameter_shortname"_sym; // that nobody chose is the same
        if (record && key == "parameter_longname"_sym && !dictionary_hasentry(typed, shortname) &&
            AttributeValue(settings, shortname).equals(now.count, now.atoms))
            forget_entries(record, {shortname});
    }
}

// Writes attributes in a fixed order: those of the class, those of the box alone, placeholders,
// the list of frozen names, and last the parameters.
void jbox_appendattributes(_jbox* x, _dictionary* d) {
    attributepass context{x, d, Pass::classes, false, {}};
    append_class_attributes(context);

    // The first visit only looks, so that boxes without attributes of their own get no
    // "instance_attributes". Once one is seen, the record is made and the second visit fills it;
    // it stays even if all values turn out to be default.
    context.d = nullptr;
    context.pass = Pass::instances;
    visit_own_attributes(context);
    if (context.seen && (context.d = new_record()) &&
        add_record(d, "instance_attributes"_sym, context.d)) {
        visit_own_attributes(context);
    }
    if (x->bogus) {
        // Placeholders go straight into the record of the box, beside the attributes of its class.
        context.d = d;
        context.pass = Pass::placeholders;
        visit_own_attributes(context);
    }
    if (!context.frozen.empty())
        dictionary_appendatoms(d, "frozen_box_attributes"_sym, (long)context.frozen.size(),
                               context.frozen.data());
    jbox_appendparameters(x, d);
}

// The whole record.

static void append_names(_jbox* x, _dictionary* d) {
    // A box may stand in for another class: if "realclass" names one, that name is saved instead
    // of the class the box has now.
    symbol* const name = object_attr_getsym(x, "realclass"_sym);
    dictionary_appendsym(d, "zubclass"_sym, name && name != ps_ ? name : object_classname(x));
    if (x->hint && *x->hint)
        dictionary_appendattribute(d, "hint"_sym, "hint"_sym, x);
    if (x->annotation && *x->annotation)
        dictionary_appendattribute(d, "annotation"_sym, "annotation"_sym, x);
    if (x->varname && x->varname != ps_)
        dictionary_appendsym(d, "varname"_sym, x->varname);
    if (x->prototypename && x->prototypename != ps_)
        dictionary_appendsym(d, "prototypename"_sym, x->prototypename);
}

// The text of the field, when that is what the atoms were read from: written from the atoms,
// numbers lose digits.
static const char* typed_text(_jbox* x, long flags) {
    // Reads the text of the field into atoms again and compares them with those of the box. Null
    // means that there is no text or that it no longer fits, and then the caller writes the atoms.
    const char* text = nullptr;
    long capacity = 0;
    if (x->textfield)
        object_method(x->textfield, "gettextptr"_sym, &text, &capacity);
    if (!text || !*text)
        return nullptr;
    atombuf* atoms = atombuf_new(0, nullptr);
    // The parser gets the address of this copy, so text still points to the beginning for the
    // result.
    char* from = (char*)text;
    atombuf_text_flags(&atoms, &from, (long)strlen(text), flags);
    const bool same =
        atoms && atoms->count == x->text->count &&
        std::equal(atoms->atoms, atoms->atoms + atoms->count, x->text->atoms,
                   [](const atom& a, const atom& b) {
                       // Values are compared bit by bit, and atoms of kinds that carry no value,
                       // by type alone.
                       return a.type == b.type && (!binbuf_type_has_value(a.type) ||
                                                   a.value.as_long == b.value.as_long);
                   });
    if (atoms)
        atombuf_free(atoms);
    return same ? text : nullptr;
}

static void append_atoms_as_text(_jbox* x, _dictionary* d) {
    // The same flags serve for reading the text and for writing it; with different ones, commas
    // and semicolons could make equal texts look different.
    const long flags = x->newobjtext ? ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI : 0;
    if (const char* const typed = typed_text(x, flags)) {
        dictionary_appendstring(d, "text"_sym, typed);
        return;
    }
    sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    // The string is built with its size, so it does not rely on the handle ending in a zero.
    if (text && !atombuf_totext_flags(x->text, text, &size, flags | ATOMTEXT_EXACT) && size > 0)
        dictionary_appendstring(d, "text"_sym, std::string(*text, size).c_str());
    if (text)
        sysmem_freehandle(text);
}

static void append_linecount(_jbox* x, _dictionary* d, symbol* key, const _rect& rect) {
    const long lines = jbox_layouttext(x, rect.width, rect.height).lines;
    // One line is what a missing entry stands for, so only two or more are written.
    if (lines >= 2)
        dictionary_appendlong(d, key, lines);
}

// Three sources, in this order: the frozen text, if the patcher asks for it and the box has one;
// the atoms of the box; and the text of the field, when there are no atoms. Line counts follow
// only for a field that may be saved.
static void append_text(_jbox* x, _dictionary* d) {
    const bool field = x->textfield && !object_attr_getchar(x->textfield, "dontsave"_sym);
    if (x->text) {
        const bool frozen = object_attr_getchar(x->patcher, "save_frozen_text"_sym);
        if (const char* const text = frozen ? jbox_frozentext(x) : nullptr)
            dictionary_appendstring(d, "text"_sym, text);
        else
            append_atoms_as_text(x, d);
    } else if (field) {
        const char* text = nullptr;
        long capacity = 0;
        object_method(x->textfield, "gettextptr"_sym, &text, &capacity);
        if (text && *text)
            dictionary_appendstring(d, "text"_sym, text);
    }
    if (!field)
        return;
    append_linecount(x, d, "linecount"_sym, x->patching_rect);
    // A rectangle without width or height gives nothing to lay the text out in.
    if (x->presentation && x->presentation_rect.width > 0 && x->presentation_rect.height > 0)
        append_linecount(x, d, "presentation_linecount"_sym, x->presentation_rect);
}

// Settings that stand for arguments of the patcher around, as long as nobody has changed them.
static std::vector<std::pair<symbol*, atom>> placeholders_in(const _jbox* x, _dictionary* d) {
    // The atoms are copied, since the entries they come from may be overwritten before they are
    // put back. "text" is left out because it is written with its own placeholders.
    std::vector<std::pair<symbol*, atom>> all;
    if (!number_inside((const _jpatcher*)x->patcher))
        return all;
    for (symbol* const key : keys_of(d)) {
        atom value;
        if (key != "text"_sym && !dictionary_getatom(d, key, &value) && value.type == ATYPE_SYM &&
            ispound(&value))
            all.emplace_back(key, value);
    }
    return all;
}

// Writes the whole record, and the order matters. Names, view, text and attributes come first.
// Then the class's own "jsave" may add or overwrite entries, so placeholders such as "#1" are
// collected before it and put back after it. Typed settings of the parameter follow, as they
// replace values written with the attributes. Entries kept from an earlier record come next, and
// passage_take is last because it gets the finished record. Without a box or a record nothing
// happens.
void jbox_appendtodictionary(_jbox* x, _dictionary* d) {
    if (!x || !d)
        return;
    append_names(x, d);
    jbox_append_boxview_attributes(x, d);
    append_text(x, d);
    if (Restoring::isOn() && jbox_isunfitted(x))
        dictionary_appendlong(d, "unfitted"_sym, 1);
    if (x->presentation)
        dictionary_appendtrect(d, "presentation_rect"_sym, &x->presentation_rect);
    jbox_appendattributes(x, d);
    if (symbol* const painter = object_attr_getsym(x, "jspainterfile"_sym);
        painter && painter != ps_)
        dictionary_appendsym(d, "jspainterfile"_sym, painter);
    const std::vector<std::pair<symbol*, atom>> typed = placeholders_in(x, d);
    // Not each class has this method, so it is looked up first.
    if (const method save = zgetfn(x, "jsave"_sym))
        save(x, d);
    for (const auto& [key, value] : typed) // it may have written where a file was found
        dictionary_appendatom(d, key, (atom*)&value);
    append_typedsettings(x, d);
    jbogus_appendkept(x, d);
    jbox_appendkeptentries(x, d);
    passage_take(x, d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
