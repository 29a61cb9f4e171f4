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
#include <vector>

static std::unordered_map<symbol*, std::string>& substitutions() {
    static std::unordered_map<symbol*, std::string> all;
    return all;
}

void substitute_set(symbol* name, long argc, atom* argv) {
    if (argc > 0)
        substitutions()[name] = message_text(argc, argv);
}

static std::string first_word_of(const char* text) {
    static const char blanks[] = " \t\r\n";
    text += strspn(text, blanks);
    return {text, std::min<size_t>(strcspn(text, blanks), 1023)};
}

// Settings, also those that go, and placeholders are for a new object.
static bool has_onlyarguments(const _jnewobj* x, const std::string& text) {
    const atombuf* const now = x->box.text;
    const auto is_setting = [](const atom& a) {
        return a.type == ATYPE_SYM && *a.value.as_sym->name == '@';
    };
    return text.find_first_of("@#") == std::string::npos &&
           (!now || std::none_of(now->atoms, now->atoms + now->count, is_setting));
}

// Whether the object that is there takes the new text itself.
static bool can_retype(_jnewobj* x, symbol* name, const std::string& text) {
    object* const held = x->box.firstin;
    if (!held)
        return false;
    zubclass* const c = object_class(held);
    return (c->flags & CLASS_FLAG_RETYPEABLE && c->name == name && has_onlyarguments(x, text)) ||
           (names_subpatcher(name) && jnewobj_containspatcher(x) && jpatcher_is_patcher(held));
}

bool jnewobj_stays(_jnewobj* x, const std::string& text) {
    return can_retype(x, gensym(first_word_of(text.c_str()).c_str()), text);
}

static void take_text(_jnewobj* x, const std::string& text) {
    jbox_freefrozentext(&x->box);
    char* from = (char*)text.c_str();
    atombuf_text_flags(&x->box.text, &from, (long)text.size(),
                       ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI);
}

static void retype(_jnewobj* x, const std::string& text) {
    take_text(x, text);
    jbox_retypesettings(x->box.firstin,
                        [x] { atombuf_eval(x->box.text, 0, nullptr, x->box.firstin); });
}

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
    return names_subpatcher(name) || class_findbyname_casefree(jnewobj_classnamespace(x), name)
               ? filename
               : name;
}

void jnewobj_filerenamed(_jnewobj* x, symbol* filename) {
    const atombuf* const before = x->box.text;
    if (!before || !before->count || jnewobj_containspatcher(x))
        return;
    std::vector<atom> words(before->atoms, before->atoms + before->count);
    if (const char* const typed = jbox_frozentext(x))
        words = words_in(typed);
    words.resize(std::max<size_t>(words.size(), 1));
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
    for (symbol* name : {"fontname"_sym, "fontsize"_sym, "fontface"_sym, "textjustification"_sym,
                         "color"_sym, "bgcolor"_sym, "textcolor"_sym, "style"_sym})
        if (!jbox_isdefaultattribute(x, name))
            copy(name);
    for (symbol* name : {"background"_sym, "hidden"_sym, "ignoreclick"_sym})
        copy(name);
    for (symbol* name : {"varname"_sym, "annotation"_sym, "hint"_sym})
        if (symbol* const text = object_attr_getsym(x, name); text && text != ps_)
            copy(name);
    jbox_append_boxview_attributes(&x->box, d);
}

// What the old object says of itself, for the one that takes its place.
static _dictionary* describe_old_object(_jnewobj* x) {
    object* const held = x->box.firstin;
    const method append = held ? zgetfn(held, "appendtodictionary"_sym) : nullptr;
    const bool goes = held && zgetfn(held, "appendprogress"_sym);
    if (!append && !goes)
        return nullptr;
    _dictionary *const content = new_record(), *const d = new_record();
    if (!content || !d) {
        object_free(content);
        object_free(d);
        return nullptr;
    }
    if (append)
        append(held, content);
    const Passage passage(Road::reread);
    if (goes)
        add_record(content, "progress"_sym, passage_pack(&x->box).release());
    dictionary_appendsym(d, "newobj_old_object_classname"_sym, object_classname(held));
    add_record(d, "newobj_old_object_dictionary"_sym, content);
    return d;
}

// What an object has written down as messages to itself, behind the first one that makes it, is for
// the new one, too.
static void keep_messages(_jnewobj* x, const std::string& text, _dictionary* record) {
    object* const held = x->box.firstin;
    const bool can = held && !jpatcher_is_patcher(held) && has_onlyarguments(x, text) &&
                     text.find_first_of(",;") == std::string::npos;
    if (!can || zgetfn(held, "appendtodictionary"_sym))
        return;
    const std::vector<atom> messages = messages_to_itself(x, "save"_sym);
    if (messages.empty())
        return;
    const auto first = std::ranges::find(messages, ATYPE_SEMI, &atom::type);
    long count = 0;
    atom* typed = nullptr;
    std::vector<atom> all(1);
    atom_setsym(all.data(), "#N"_sym);
    if (!atom_setparse(&count, &typed, text.c_str()))
        all.insert(all.end(), typed, typed + count);
    all.insert(all.end(), first, messages.end());
    dictionary_appendatoms(record, "save"_sym, (long)all.size(), all.data());
    sysmem_freeptr(typed);
}

static bool switches_off(const std::string& text, const symbol* setting) {
    const std::vector<atom> words = words_in(text);
    const auto found = std::ranges::find_if(words, [=](const atom& each) {
        return each.type == ATYPE_SYM && each.value.as_sym == setting;
    });
    return words.end() - found > 1 && !atom_getlong(&found[1]);
}

// With its name, its range and all else that people set there.
static void keep_parameter(_jnewobj* x, const std::string& text, _dictionary* record) {
    object* const held = x->box.firstin;
    if (!held || !object_attr_get(held, "parameter_enable"_sym) ||
        !object_attr_getlong(held, "parameter_enable"_sym) ||
        switches_off(text, "@parameter_enable"_sym))
        return;
    jbox_appendattrattributes(held, record, "save"_sym, 0, "saved_attribute_attributes"_sym);
    _dictionary* const settings = new_record();
    if (settings && add_record(record, "saved_object_attributes"_sym, settings))
        dictionary_appendlong(settings, "parameter_enable"_sym, 1);
}

static _dictionary* wrap_box(_dictionary* record) {
    _dictionary *const box = new_record(), *const patcher = new_record();
    dictionary_appenddictionary(box, "box"_sym, record);
    atom element;
    atom_setobj(&element, box);
    dictionary_appendatoms(patcher, "boxes"_sym, 1, &element);
    jpatcher_appendappversiontodictionary(patcher);
    return patcher;
}

static std::vector<atom> typed_words(const _jnewobj* x) {
    const atombuf* const now = x->box.text;
    return now ? std::vector<atom>(now->atoms, now->atoms + now->count) : std::vector<atom>();
}

static bool are_same(const std::vector<atom>& words, const std::vector<atom>& others) {
    return std::ranges::equal(words, others, [](const atom& a, const atom& b) {
        return a.type == b.type && a.value.as_long == b.value.as_long;
    });
}

// A text that is typed again, perhaps as its class or its file is there now, means the same box.
static bool is_sametext(const _jnewobj* x, const std::string& text) {
    return x->box.text && are_same(words_in(text), typed_words(x));
}

// "@name" and its values.
static std::vector<atom> words_for(const symbol* setting, const std::vector<atom>& words) {
    const auto begins = [](const atom& a) {
        return a.type == ATYPE_SYM && *a.value.as_sym->name == '@';
    };
    const auto first = std::ranges::find_if(words, [=](const atom& each) {
        return begins(each) && !strcmp(each.value.as_sym->name + 1, setting->name);
    });
    return first == words.end()
               ? std::vector<atom>()
               : std::vector<atom>(first, std::find_if(first + 1, words.end(), begins));
}

// Of what a missing object had in the file, the settings that the text says otherwise by now are
// old.
static void forget_retyped(const _jnewobj* x, const std::string& text, _dictionary* record) {
    const std::vector<atom> typed = words_in(text), before = typed_words(x);
    for (symbol* const all : {"saved_object_attributes"_sym, "frozen_object_attributes"_sym}) {
        _dictionary* const settings = dictionary_in(record, all);
        for (symbol* const name : keys_of(settings))
            if (!are_same(words_for(name, typed), words_for(name, before)))
                dictionary_deleteentry(settings, name);
    }
}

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
    const std::string text = typed;
    if (text.empty() && !x->box.firstin)
        return;
    symbol* const name = gensym(first_word_of(text.c_str()).c_str());
    userhistory_add("newobj"_sym, name, "object"_sym, ps_);
    objectcollection_addtext(jnewobj_classnamespace(x), "newobj"_sym, "recent"_sym, text.c_str());
    const bool same = !x->box.bogus && x->box.firstin && is_sametext(x, text);
    if (can_retype(x, name, text)) {
        if (same) // it goes on with what it was told since
            jbox_freefrozentext(&x->box);
        else
            retype(x, text);
        return;
    }
    _dictionary* const record = new_record();
    if (!record)
        return;
    dictionary_appendsym(record, "zubclass"_sym, "newobj"_sym);
    const Passage passage(anew ? Road::reread : same ? Road::back : Road::typed);
    if (same)
        object_method(x, "appendtodictionary"_sym, record);
    else if (names_subpatcher(name) || !ui_class(patcher_of(&x->box), name))
        copy_looks(x, record);
    const auto substitute = substitutions().find(name);
    const bool substituted = substitute != substitutions().end();
    dictionary_appendstring(record, "text"_sym, (substituted ? substitute->second : text).c_str());
    if (x->box.bogus && name == first_word(x)) { // the class may be there now
        jbogus_appendkept(&x->box, record);
        forget_retyped(x, text, record);
    }
    if (name == first_word(x) && !same) {
        passage_take(&x->box, record);
        keep_messages(x, text, record);
        keep_parameter(x, text, record);
    }
    _dictionary* const old = describe_old_object(x);
    if (old && same) // the box's record brings it all
        dictionary_appendlong(old, "newobj_old_object_sametext"_sym, 1);
    if (old)
        "__newobj_old_object__"_sym->thing = old;
    _dictionary* const patcher = wrap_box(record);
    jbox_swapme(&x->box, patcher); // x is gone
    object_free(patcher);
    if (old) {
        "__newobj_old_object__"_sym->thing = nullptr;
        object_free(old);
    }
}

void jnewobj_enter(_jnewobj* x) {
    enter(x, false);
}

void jnewobj_pupdate(_jnewobj* x, void*) {
    const char* const text = jbox_frozentext(x);
    if (text && x->box.textfield)
        object_method(x->box.textfield, "settext"_sym, text);
    enter(x, true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
