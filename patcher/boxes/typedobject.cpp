// How the text that somebody typed into an object box becomes an object: the box gives way to a new
// one, unless the object that is there takes the text itself.

#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/userhistory.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectcollection.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

// Replaces an object box by the box that its new text describes, or hands the text to the object
// inside if that can take it. enter reads the textfield, chooses between the two and, for a new
// box, collects a record: looks, text, and what the old object or an earlier one leaves behind.
// The record is wrapped as a small patcher and swapped in, after which the old box is gone. Two
// things are shared: this table of replacement texts, and the symbol "__newobj_old_object__",
// which carries the old object's description during the swap.
static std::unordered_map<symbol*, std::string>& substitutions() {
    static std::unordered_map<symbol*, std::string> all;
    return all;
}

// The last text given for a name wins. Without any words the call changes nothing, so it can't be
// used to remove an entry.
void substitute_set(symbol* name, long argc, atom* argv) {
    if (argc > 0)
        substitutions()[name] = message_text(argc, argv);
}

// "  foo 440" gives "foo"; a text of nothing but blanks gives an empty string. Words are cut at
// 1023 characters.
static std::string first_word_of(const char* text) {
    static const char blanks[] = " \t\r\n";
    text += strspn(text, blanks);
    return {text, std::min<size_t>(strcspn(text, blanks), 1023)};
}

// A copy, as the box's own words are replaced when it takes a new text.
static std::vector<atom> typed_words(const _jnewobj* x) {
    const atombuf* const now = x->box.text;
    return now ? std::vector<atom>(now->atoms, now->atoms + now->count) : std::vector<atom>();
}

static bool names_setting(const atom& a) {
    return a.type == ATYPE_SYM && *a.value.as_sym->name == '@';
}

// Settings, also those that go, and placeholders are for a new object.
static bool has_onlyarguments(const std::vector<atom>& before, const std::string& text) {
    // In the new text one of the two characters is enough, even inside a word. Of the old words
    // just those count that begin with "@".
    return text.find_first_of("@#") == std::string::npos &&
           std::ranges::none_of(before, names_setting);
}

// Whether the object that is there takes the new text itself.
static bool can_retype(_jnewobj* x, symbol* name, const std::string& text) {
    // Either the class allows it, the text names the same class and there is nothing but
    // arguments, or a subpatcher gets a text that names a subpatcher again. The second case
    // doesn't look at settings.
    object* const held = x->box.firstin;
    if (!held)
        return false;
    zubclass* const c = object_class(held);
    return (c->flags & CLASS_FLAG_RETYPEABLE && c->name == name &&
            has_onlyarguments(typed_words(x), text)) ||
           (names_subpatcher(name) && jnewobj_containspatcher(x) && jpatcher_is_patcher(held));
}

// Gives the same answer as enter will for this text, without changing anything.
bool jnewobj_stays(_jnewobj* x, const std::string& text) {
    return can_retype(x, gensym(first_word_of(text.c_str()).c_str()), text);
}

// The frozen text belonged to the former words and would otherwise still be shown and saved in
// place of the new ones.
static void take_text(_jnewobj* x, const std::string& text) {
    jbox_freefrozentext(&x->box);
    char* from = (char*)text.c_str();
    atombuf_text_flags(&x->box.text, &from, (long)text.size(),
                       ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI);
}

// The words have to be in the box first, as it is the box's text that is then evaluated with the
// held object as its target.
static void retype(_jnewobj* x, const std::string& text) {
    take_text(x, text);
    jbox_retypesettings(x->box.firstin,
                        [x] { atombuf_eval(x->box.text, 0, nullptr, x->box.firstin); });
}

// Reads with the same flags as take_text. Without that, a text with a comma or a semicolon could
// differ from the words of the box that was made from it.
std::vector<atom> words_in(const std::string& text) {
    std::vector<atom> words;
    atombuf* read = atombuf_new(0, nullptr);
    char* from = (char*)text.c_str();
    atombuf_text_flags(&read, &from, (long)text.size(), ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI);
    if (read) {
        words.assign(read->atoms, read->atoms + read->count);
        atombuf_free(read);
    }
    return words;
}

// Without the suffix, unless that would make an object of this name.
static symbol* word_forfile(_jnewobj* x, symbol* filename) {
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    char word[FILE_NAME_SIZE];
    typelist_make(types, TYPELIST_PATCHERS, &count);
    strncpy_zero(word, filename->name, sizeof word);
    fileformat_stripsuffix(word, types, count);
    symbol* const name = gensym(word);
    // A bare name that stands for a subpatcher or a class, in whatever case, would bring that
    // instead of the file.
    return names_subpatcher(name) || class_findbyname_casefree(jnewobj_classnamespace(x), name)
               ? filename
               : name;
}

void jnewobj_filerenamed(_jnewobj* x, symbol* filename) {
    const atombuf* const before = x->box.text;
    // An empty box names no file, and a box with a patcher of its own doesn't depend on one.
    if (!before || !before->count || jnewobj_containspatcher(x))
        return;
    std::vector<atom> words(before->atoms, before->atoms + before->count);
    // The text as it was typed goes first, so that placeholders such as "#1" aren't replaced for
    // good by their present values.
    if (const char* const typed = jbox_frozentext(x))
        words = words_in(typed);
    // The first word is about to be overwritten, so there has to be one.
    words.resize(std::max<size_t>(words.size(), 1));
    // Just the file's name changes: "old 1 2" becomes "new 1 2".
    atom_setsym(words.data(), word_forfile(x, filename));
    jbox_settext(&x->box, message_text((long)words.size(), words.data()).c_str());
    jbox_entertext(&x->box);
}

static void copy_looks(_jnewobj* x, _dictionary* d) {
    const auto copy = [=](symbol* name) { dictionary_appendattribute(d, name, name, x); };
    copy("patching_rect"_sym);
    if (x->box.presentation)
        copy("presentation_rect"_sym);
    dictionary_appendlong(d, "linecount"_sym, -1);
    dictionary_appendlong(d, "presentation_linecount"_sym, -1);
    // What has the default value is left out, so that the new box takes its own default.
    for (symbol* name : {"fontname"_sym, "fontsize"_sym, "fontface"_sym, "textjustification"_sym,
                         "color"_sym, "bgcolor"_sym, "textcolor"_sym, "style"_sym})
        if (!jbox_isdefaultattribute(x, name))
            copy(name);
    for (symbol* name : {"background"_sym, "hidden"_sym, "ignoreclick"_sym})
        copy(name);
    // An empty text counts as not set.
    for (symbol* name : {"varname"_sym, "annotation"_sym, "hint"_sym})
        if (symbol* const text = object_attr_getsym(x, name); text && text != ps_)
            copy(name);
    jbox_append_boxview_attributes(&x->box, d);
}

static bool leaves_anything(object* held) {
    return held && (zgetfn(held, "appendtodictionary"_sym) || zgetfn(held, "appendprogress"_sym));
}

// The content changes hands even on failure: it is freed when there is no record to put it in.
static _dictionary* old_object(symbol* classname, _dictionary* content) { // takes that over
    _dictionary* const d = content ? new_record() : nullptr;
    if (!d) {
        object_free(content);
        return nullptr;
    }
    dictionary_appendsym(d, "newobj_old_object_classname"_sym, classname);
    add_record(d, "newobj_old_object_dictionary"_sym, content);
    return d;
}

// What the old object says of itself, for the one that takes its place.
static _dictionary* describe_old_object(_jnewobj* x) {
    object* const held = x->box.firstin;
    _dictionary* const content = leaves_anything(held) ? new_record() : nullptr;
    if (!content)
        return nullptr;
    if (const method append = zgetfn(held, "appendtodictionary"_sym))
        append(held, content);
    // The passage says on which road the object is packed, so it has to be alive before
    // passage_pack runs.
    const Passage passage(Road::reread);
    if (zgetfn(held, "appendprogress"_sym))
        add_record(content, "progress"_sym, passage_pack(&x->box).release());
    return old_object(object_classname(held), content);
}

// --- What goes on in an object of the same name, whatever else the text says

// With its name, its range and all else that people set there.
static void append_parameter(object* held, _dictionary* d) {
    // The attribute may not exist at all, so that is asked before its value.
    if (!object_attr_get(held, "parameter_enable"_sym) ||
        !object_attr_getlong(held, "parameter_enable"_sym))
        return;
    dictionary_appendlong(d, "parameter_enable"_sym, 1);
    jbox_appendattrattributes(held, d, "save"_sym, 0, "saved_attribute_attributes"_sym);
}

// Collects what a new object of the same name could go on with. It is empty for a box that holds
// no object.
static Owned<_dictionary> legacy_of(_jnewobj* x) {
    object* const held = x->box.firstin;
    Owned<_dictionary> d(held ? new_record() : nullptr);
    if (!d)
        return d;
    passage_take(&x->box, d.get());
    append_parameter(held, d.get());
    // These write their content into a dictionary, so there are no messages to collect.
    if (jpatcher_is_patcher(held) || zgetfn(held, "appendtodictionary"_sym))
        return d;
    const std::vector<atom> messages = messages_to_itself(x, "save"_sym);
    if (!messages.empty())
        dictionary_appendatoms(d.get(), "save"_sym, (long)messages.size(), (atom*)messages.data());
    return d;
}

// What an object has written down as messages to itself, behind the first one that makes it, is for
// the new one, too.
static void keep_messages(_dictionary* legacy, const std::string& text, _dictionary* record) {
    long length = 0, count = 0;
    atom *messages = nullptr, *typed = nullptr;
    // A comma or a semicolon in the text would itself end a message, and the old ones could no
    // longer be joined to it in the right place.
    if (dictionary_getatoms(legacy, "save"_sym, &length, &messages) ||
        text.find_first_of(",;") != std::string::npos)
        return;
    // The new text replaces the first message, and the rest follows from its semicolon on. Old
    // messages "#N foo 1 ; a 5 ;" and the text "foo 2" give "#N foo 2 ; a 5 ;". Without a
    // semicolon nothing is added.
    std::vector<atom> all(1);
    atom_setsym(all.data(), "#N"_sym);
    if (!atom_setparse(&count, &typed, text.c_str()))
        all.insert(all.end(), typed, typed + count);
    all.insert(all.end(),
               std::find_if(messages, messages + length,
                            [](const atom& a) { return a.type == ATYPE_SEMI; }),
               messages + length);
    dictionary_appendatoms(record, "save"_sym, (long)all.size(), all.data());
    sysmem_freeptr(typed);
}

static bool switches_off(const std::string& text, const symbol* setting) {
    const std::vector<atom> words = words_in(text);
    const auto found = std::ranges::find_if(words, [=](const atom& each) {
        return each.type == ATYPE_SYM && each.value.as_sym == setting;
    });
    // The setting needs a word behind it: "@parameter_enable 0" switches off, while a text that
    // ends with "@parameter_enable", or doesn't have it, does not.
    return words.end() - found > 1 && !atom_getlong(&found[1]);
}

// A parameter stays one under its old settings unless the new text explicitly turns it off.
static void keep_parameter(_dictionary* legacy, const std::string& text, _dictionary* record) {
    if (!dictionary_hasentry(legacy, "parameter_enable"_sym) ||
        switches_off(text, "@parameter_enable"_sym))
        return;
    // Cloned, since the legacy keeps its own and may go on into the predecessor's record.
    if (_dictionary* const attributes = dictionary_in(legacy, "saved_attribute_attributes"_sym))
        add_record(record, "saved_attribute_attributes"_sym, dictionary_clone(attributes));
    _dictionary* const settings = new_record();
    if (settings && add_record(record, "saved_object_attributes"_sym, settings))
        dictionary_appendlong(settings, "parameter_enable"_sym, 1);
}

static void give_legacy(_dictionary* legacy, const std::vector<atom>& before,
                        const std::string& text, _dictionary* record) {
    // The progress goes along whatever the arguments are; the messages need a text without
    // settings, before and now.
    if (_dictionary* const progress = dictionary_in(legacy, "progress"_sym))
        add_record(record, "progress"_sym, dictionary_clone(progress));
    if (has_onlyarguments(before, text))
        keep_messages(legacy, text, record);
    keep_parameter(legacy, text, record);
}

// ---

static _dictionary* wrap_box(_dictionary* record) {
    // Builds the form a patcher file has, with a single box in it. The record becomes part of it,
    // so enter frees just the outermost dictionary.
    _dictionary *const box = new_record(), *const patcher = new_record();
    dictionary_appenddictionary(box, "box"_sym, record);
    atom element;
    atom_setobj(&element, box);
    dictionary_appendatoms(patcher, "boxes"_sym, 1, &element);
    jpatcher_appendappversiontodictionary(patcher);
    return patcher;
}

// Compares type and raw value: symbols by pointer, floating point numbers by their bits. A whole 1
// and a 1. are therefore different words.
static bool are_same(const std::vector<atom>& words, const std::vector<atom>& others) {
    return std::ranges::equal(words, others, [](const atom& a, const atom& b) {
        return a.type == b.type && a.value.as_long == b.value.as_long;
    });
}

// A text that is typed again, perhaps as its class or its file is there now, means the same box.
static bool is_sametext(const _jnewobj* x, const std::string& text) {
    // Words are compared and not characters, so extra blanks make no difference.
    return x->box.text && are_same(words_in(text), typed_words(x));
}

// "@name" and its values.
static std::vector<atom> words_for(const symbol* setting, const std::vector<atom>& words) {
    // In "foo @a 1 2 @b 3" the words for "a" are "@a 1 2". A setting that isn't there gives no
    // words, and two such results count as equal.
    const auto first = std::ranges::find_if(words, [=](const atom& each) {
        return names_setting(each) && !strcmp(each.value.as_sym->name + 1, setting->name);
    });
    return first == words.end()
               ? std::vector<atom>()
               : std::vector<atom>(first, std::find_if(first + 1, words.end(), names_setting));
}

// Of what a missing object had in the file, the settings that the text says otherwise by now are
// old.
static void forget_retyped(const std::vector<atom>& before, const std::string& text,
                           _dictionary* record) {
    // If "@a 1" has become "@a 2", or has been typed anew or removed, the saved "a" goes. A
    // setting that neither text mentions keeps its saved value.
    const std::vector<atom> typed = words_in(text);
    for (symbol* const all : {"saved_object_attributes"_sym, "frozen_object_attributes"_sym}) {
        _dictionary* const settings = dictionary_in(record, all);
        for (symbol* const name : keys_of(settings))
            if (!are_same(words_for(name, typed), words_for(name, before)))
                dictionary_deleteentry(settings, name);
    }
}

// --- What the box held before it got a text that names nothing. Mostly that was mistyped: the next
// text counts as if it had come first.

static _dictionary* describe_predecessor(_jnewobj* x, Owned<_dictionary> legacy) {
    object* const held = x->box.firstin;
    // Without legacy there was no object to remember, and without a first word there is no name by
    // which the next text could claim it.
    _dictionary* const d = legacy && first_word(x) ? new_record() : nullptr;
    if (!d)
        return nullptr;
    const Owned<_dictionary> whole(new_record());
    _dictionary* const box = new_record();
    // Has to be there before the box writes itself down, as in describe_old_object.
    const Passage passage(Road::back);
    object_method(x, "appendtodictionary"_sym, whole.get());
    const char* text = "";
    dictionary_getstring(whole.get(), "text"_sym, &text);
    dictionary_appendstring(box, "text"_sym, text);
    jbogus_appendentries(&x->box, whole.get(), box); // the next box has the others
    // A box that already lacked its object is marked, and give_predecessor reads that mark.
    // Otherwise the inlet and outlet entries are dropped.
    if (x->box.bogus)
        dictionary_appendlong(d, "missing"_sym, 1);
    else
        forget_entries(box, {"numinlets"_sym, "numoutlets"_sym, "outlettype"_sym});
    // old_object_of needs the class later, when the object itself is long gone.
    if (leaves_anything(held))
        dictionary_appendsym(d, "object"_sym, object_classname(held));
    add_record(d, "legacy"_sym, legacy.release());
    add_record(d, "box"_sym, box);
    return d;
}

// Falls back to no words if the record has no text.
static std::vector<atom> words_of(_dictionary* predecessor) {
    const char* text = "";
    dictionary_getstring(dictionary_in(predecessor, "box"_sym), "text"_sym, &text);
    return words_in(text);
}

static _dictionary* old_object_of(_dictionary* predecessor) {
    symbol* const name = text_at(predecessor, "object"_sym);
    _dictionary* const box = dictionary_in(predecessor, "box"_sym);
    // The box is cloned because the predecessor keeps it and may be handed on to yet another box.
    return *name->name && box ? old_object(name, dictionary_clone(box)) : nullptr;
}

// A subpatcher stays the same one under another name.
static bool is_sameobject(const std::vector<atom>& before, const std::vector<atom>& now) {
    // "Same" means the same words, or that both texts begin with a name for a subpatcher, whatever
    // follows it.
    const auto is_subpatcher = [](const std::vector<atom>& words) {
        return !words.empty() && words[0].type == ATYPE_SYM &&
               names_subpatcher(words[0].value.as_sym);
    };
    return are_same(before, now) || (is_subpatcher(before) && is_subpatcher(now));
}

// If the old text is back, or the name is the same and its object was missing then, too, the box's
// saved entries return, without the settings that were retyped. If just the name is the same, the
// legacy is given as in a direct change. Another name gets nothing from the predecessor.
static void give_predecessor(_jnewobj* x, _dictionary* d, const std::string& text,
                             const std::vector<atom>& before, bool returns, _dictionary* record) {
    const std::vector<atom> typed = words_in(text);
    const bool named = !typed.empty() && !before.empty() && are_same({typed[0]}, {before[0]});
    if (returns || (named && dictionary_hasentry(d, "missing"_sym))) {
        jbogus_appendentries(&x->box, dictionary_in(d, "box"_sym), record);
        forget_retyped(before, text, record);
    } else if (named) {
        give_legacy(dictionary_in(d, "legacy"_sym), before, text, record);
    }
}

// ---

static void enter(_jnewobj* x, bool anew) {
    const char* typed = nullptr;
    long capacity = 0;
    if (!x->box.textfield) {
        post("jnewobj_enter: no textfield!");
        return;
    }
    object_method(x->box.textfield, "gettextptr"_sym, &typed, &capacity);
    if (!typed) {
        post("jnewobj_enter: textPtr is NULL!");
        return;
    }
    // A copy, since the textfield and its buffer belong to the box that is about to go.
    const std::string text = typed;
    // An empty text matters when there is an object to replace; an empty box stays as it is.
    if (text.empty() && !x->box.firstin)
        return;
    symbol* const name = gensym(first_word_of(text.c_str()).c_str());
    userhistory_add("newobj"_sym, name, "object"_sym, ps_);
    objectcollection_addtext(jnewobj_classnamespace(x), "newobj"_sym, "recent"_sym, text.c_str());
    // Settles how much survives: the same words over an object that is there bring back the whole
    // box and not just its looks.
    const bool same = !x->box.bogus && x->box.firstin && is_sametext(x, text);
    if (can_retype(x, name, text)) {
        if (same) // it goes on with what it was told since
            jbox_freefrozentext(&x->box);
        else
            retype(x, text);
        // The object stayed, and so did the box. From here on it gets replaced.
        return;
    }
    _dictionary* const record = new_record();
    if (!record)
        return;
    dictionary_appendsym(record, "zubclass"_sym, "newobj"_sym);
    // What an earlier object left, if this box has held none since. It is ours now and is either
    // passed on below or freed.
    Owned<_dictionary> waiting(jbogus_predecessor(&x->box));
    // With a predecessor the comparison is made against its text, so the mistyped one in between
    // doesn't count.
    const std::vector<atom> before = waiting ? words_of(waiting.get()) : typed_words(x);
    const bool returns = waiting && is_sameobject(before, words_in(text));
    // Lives to the end of the function, so the new object is made while it holds.
    const Passage passage(anew ? Road::reread : same || returns ? Road::back : Road::typed);
    // A UI class has a box of its own kind, so the looks of an object box aren't given to it.
    if (same)
        object_method(x, "appendtodictionary"_sym, record);
    else if (names_subpatcher(name) || !ui_class(patcher_of(&x->box), name))
        copy_looks(x, record);
    const auto substitute = substitutions().find(name);
    const bool substituted = substitute != substitutions().end();
    // Comes after the box has written itself down, so this text replaces the one written there.
    dictionary_appendstring(record, "text"_sym, (substituted ? substitute->second : text).c_str());
    if (x->box.bogus && name == first_word(x)) { // the class may be there now
        jbogus_appendkept(&x->box, record);
        forget_retyped(typed_words(x), text, record);
    }
    // Not needed when the box comes back whole, and with a predecessor the legacy is the one
    // stored there.
    Owned<_dictionary> legacy = waiting || same ? nullptr : legacy_of(x);
    if (waiting)
        give_predecessor(x, waiting.get(), text, before, returns, record);
    else if (legacy && name == first_word(x))
        give_legacy(legacy.get(), before, text, record);
    // Described now, while the old object still exists.
    _dictionary* const old = waiting ? old_object_of(waiting.get()) : describe_old_object(x);
    if (old && (same || returns)) // the box's record brings it all
        dictionary_appendlong(old, "newobj_old_object_sametext"_sym, 1);
    // Has to come last: it gives away the waiting record or the legacy, which the steps above
    // still read.
    if (_dictionary* const left =
            waiting ? waiting.release() : describe_predecessor(x, std::move(legacy)))
        add_record(record, "predecessor"_sym, left); // only a box without an object keeps it
    // The new object is made inside jbox_swapme, with no parameter for this, so the description
    // waits at a symbol.
    if (old)
        "__newobj_old_object__"_sym->thing = old;
    _dictionary* const patcher = wrap_box(record);
    // From here on just local copies and records may be used.
    jbox_swapme(&x->box, patcher); // x is gone
    object_free(patcher);
    // The symbol is cleared before the record is freed, so that it doesn't point to freed memory.
    if (old) {
        "__newobj_old_object__"_sym->thing = nullptr;
        object_free(old);
    }
}

void jnewobj_enter(_jnewobj* x) {
    enter(x, false);
}

void jnewobj_pupdate(_jnewobj* x, void*) {
    // Puts the typed form back into the textfield, because that is where enter reads from.
    // Placeholders are then there to be read again, and the new object comes by the road for
    // rereading.
    const char* const text = jbox_frozentext(x);
    if (text && x->box.textfield)
        object_method(x->box.textfield, "settext"_sym, text);
    enter(x, true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
