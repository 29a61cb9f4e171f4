/*
 * Shows the program in one language, which is settled at startup. translation_init finds the
 * language folders, reads the stored choice and fills a table from source symbols to translated
 * ones; the lookup functions then only read that table. A later choice is written to the
 * preference file and changes what the preference reports, but the loaded texts stay until the
 * next start. translation_initpaths puts the language's folders into the search path and relies on
 * translation_init having run. localize_init sends the labels of interface elements through the
 * same table, so it has to come later too.
 */
#include "app/settings/translation.h"

#include "app/settings/translationfiles.h"
#include "browser/search/filedatabase.h"
#include "files/loading/extras.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/containers/hashtab.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "packages/packages.h"
#include "platform/userlanguage.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>
#include <unordered_set>
#include <vector>

// --- Looking up

static _hashtab* s_texts; // only read once other threads run

// The translations that code asked for last, by the address of the text: that is mostly a literal.
static std::atomic<const _hashtab_entry*> s_recent[4096];

// The framework looks up its own texts by itself: those in the menus of text fields and tables.
static void translate_framework() {
    static constexpr const char* texts[] = {"Cut",
                                            "Copy",
                                            "Paste",
                                            "Delete",
                                            "Select All",
                                            "Undo",
                                            "Redo",
                                            "Auto-size this column",
                                            "Auto-size all columns"};
    // Builds one line for each text in the form JUCE parses, such as "Cut" = "Couper". Quotes
    // inside a translation are escaped, or they would end the string early.
    juce::String lines;
    for (const char* const text : texts)
        lines << '"' << text << "\" = \"" << String_tr(text).replace("\"", "\\\"") << "\"\n";
    // JUCE takes ownership of the new object and deletes it when other mappings replace it. The
    // false makes the keys case-sensitive.
    juce::LocalisedStrings::setCurrentMappings(new juce::LocalisedStrings(lines, false));
}

void translation_core_map(_hashtab* table) {
    s_texts = table;
    // These slots point at entries of the table that was set before, so they are emptied before
    // anything is looked up in the new one.
    for (auto& recent : s_recent)
        recent = nullptr;
    // Has to follow the assignment of s_texts, because it gets its texts through String_tr.
    translate_framework();
}

static symbol* source_of(const _hashtab_entry* entry) {
    return static_cast<symbol*>(entry->key);
}

static symbol* translation_of(const _hashtab_entry* entry) {
    return static_cast<symbol*>(entry->value);
}

// Null gives null, and a text without a translation comes back as it is.
symbol* symbol_tr(symbol* text) {
    void* const translated = text ? hashtab_value(s_texts, text) : nullptr;
    return translated ? static_cast<symbol*>(translated) : text;
}

symbol* gensym_tr(const char* text) {
    // The address only picks a slot. Dropping its low three bits puts neighbouring texts in
    // different slots: 0x10008 becomes 8193, which is slot 1 of 4096. Addresses 32768 bytes apart
    // share a slot and push each other out.
    auto& recent = s_recent[(uintptr_t(text) >> 3) % std::size(s_recent)];
    const _hashtab_entry* const known = recent.load(std::memory_order_acquire);
    // The text is compared because another one may share the slot, or a buffer at the same address
    // may hold something else by now. The acquiring load pairs with the releasing store below, so
    // the entry's contents are visible to a thread that sees its pointer.
    if (known && !strcmp(source_of(known)->name, text))
        return translation_of(known);
    symbol* const source = gensym(text);
    _hashtab_entry* entry = nullptr;
    // A text without an entry isn't remembered, so it takes the way through gensym and the table
    // at each call.
    if (!s_texts || hashtab_lookupentry(s_texts, source, &entry))
        return source;
    recent.store(entry, std::memory_order_release);
    return translation_of(entry);
}

// With a table the result is the name of a symbol, even for an untranslated text, and not the
// pointer that was passed in.
const char* str_tr(const char* text) {
    return s_texts ? gensym_tr(text)->name : text;
}

juce::String String_tr(const char* text) {
    return juce::String::fromUTF8(str_tr(text));
}

// A translation that has "%d" where the source has "%s" would make printf misread its arguments.
// The source format is used whenever same_conversions turns the translation down.
const char* format_tr(const char* format) {
    const char* const translated = str_tr(format);
    return same_conversions(format, translated) ? translated : format;
}

long sprintf_tr(char* buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const long length = vsprintf(buffer, format_tr(format), arguments);
    va_end(arguments);
    return length;
}

// Text without spaces, or already in quotes, is returned as the same pointer. Otherwise the result
// lies in one static buffer and lasts until the next call that adds quotes.
const char* mayquote(const char* text) {
    static char quoted[32768];
    const size_t length = strlen(text);
    if (!strchr(text, ' ') || (length > 1 && text[0] == '"' && text[length - 1] == '"'))
        return text;
    // Three bytes are kept for the two quotes and the final zero, which leaves 32765 for the text.
    // Longer text is cut, and whole_characters keeps the cut from splitting a character.
    const size_t room = sizeof quoted - 3;
    snprintf(quoted, sizeof quoted, "\"%.*s\"",
             int(length > room ? whole_characters(text, long(room)) : length), text);
    return quoted;
}

// --- Choosing

namespace {

struct translation {
    symbol* name; // of its folder: the code of the language
    t_pathid folder;
    long version;
};

std::vector<translation> s_translations; // in the order of their folders
long s_current = -1;                     // the one whose texts are loaded; -1: English
symbol* s_currentname;                   // as it was chosen, perhaps for the next start
_dictionary* s_languagefile;
bool s_waitingforrestore;

symbol* const& english() {
    static symbol* const name = gensym("en");
    return name;
}

// The first two characters of the language's code, which may follow a name: "Deutsch (de)".
std::string code_of(const symbol* name) {
    const char* const bracket = strchr(name->name, '(');
    return std::string(bracket ? bracket + 1 : name->name).substr(0, 2);
}

// Regions don't count here: "en-GB" matches "en" and is therefore treated as English. Quotes
// around a name with a bracket don't matter, since only what follows the bracket is compared.
bool translation_matchsym(const symbol* a, const symbol* b) {
    return a == b || code_of(a) == code_of(b);
}

// All of it, which tells "pt-BR" from "pt-PT". Names of such languages have brackets of their own:
// "Portuguese (Brazil) (pt-BR)".
std::string whole_code_of(symbol* name) {
    // Quotes go first, because the length below assumes that the closing bracket is the last
    // character. "Portuguese (Brazil) (pt-BR)" has 27 characters and its last opening bracket at
    // 20, so 5 characters are taken from 21 on: "pt-BR".
    const std::string text = symbol_stripquotes(name)->name;
    const size_t bracket = text.rfind('(');
    return bracket == std::string::npos ? text
                                        : text.substr(bracket + 1, text.size() - bracket - 2);
}

// The whole code is tried on all folders before the first two characters are. So "pt-PT" gets its
// own folder even if "pt-BR" comes earlier, while "de-AT" can still fall back to "de". The result
// is an index into s_translations, or -1.
long find_translation(symbol* name) {
    const std::string code = whole_code_of(name);
    for (size_t i = 0; i < s_translations.size(); ++i)
        if (whole_code_of(s_translations[i].name) == code)
            return long(i);
    for (size_t i = 0; i < s_translations.size(); ++i)
        if (translation_matchsym(s_translations[i].name, name))
            return long(i);
    return -1;
}

// Returns 0 when the parent is 0 or has no such folder, so calls can be chained without checks in
// between.
t_pathid subfolder(t_pathid parent, const char* name) {
    t_pathid id = 0;
    return parent && !path_getpath(parent, name, &id) ? id : 0;
}

template <class Function> void each_entry(t_pathid folder, Function function) {
    if (!folder)
        return;
    if (folderstate* const state = path_openfolder(folder)) {
        char name[FILE_NAME_SIZE];
        uint32_t type = 0;
        while (path_foldernextfile(state, &type, name, 0))
            function(name, type);
        path_closefolder(state);
    }
}

// Whether an entry is a folder is decided by resolving it: what subfolder can't resolve is left
// out.
template <class Function> void each_subfolder(t_pathid folder, Function function) {
    each_entry(folder, [&](const char* name, uint32_t) {
        if (const t_pathid id = subfolder(folder, name))
            function(name, id);
    });
}

// Null when the folder is 0, the file is missing or reading gives no dictionary. What is returned
// belongs to the caller.
_dictionary* read_dictionary(const char* name, t_pathid folder) {
    _dictionary* d = nullptr;
    if (folder && path_exists(folder, name))
        dictionary_read(name, folder, &d);
    return d;
}

long version_of(t_pathid folder) {
    long version = 0;
    if (_dictionary* const info = read_dictionary("versioninfo.json", folder)) {
        dictionary_getlong(info, "version"_sym, &version);
        object_free(info);
    }
    return version;
}

// The system folder is used only if the support folder has no "translations" at all. The two are
// not merged, and an empty first folder still hides the second.
void find_translations() {
    t_pathid folder = subfolder(path_getsupportpath(), "translations");
    if (!folder)
        folder = subfolder(path_systemzubfolder(), "Translations");
    each_subfolder(folder, [](const char* name, t_pathid id) {
        s_translations.push_back({gensym(name), id, version_of(id)});
    });
}

// The name that was chosen, or null.
symbol* read_choice() {
    t_pathid preferences = 0;
    preferences_path(nullptr, 0, &preferences);
    // choose writes translation2.zubpref, so that file comes first; translation.zubpref is only a
    // fallback, looked for in two places. The dictionary is kept open in s_languagefile, so that
    // choose adds to it and the other entries are written back with it.
    s_languagefile = read_dictionary("translation2.zubpref", preferences);
    if (!s_languagefile)
        s_languagefile = read_dictionary("translation.zubpref", path_getsupportpath());
    if (!s_languagefile)
        s_languagefile = read_dictionary("translation.zubpref", preferences);
    symbol* name = nullptr;
    if (!s_languagefile || dictionary_getsym(s_languagefile, "current_translation"_sym, &name))
        return nullptr;
    return name;
}

void translation_read(_hashtab* texts, t_pathid folder) {
    each_entry(folder, [&](const char* name, uint32_t type) {
        const bool csv = strstr(name, ".csv");
        // A file with ".csv" in its name is read whatever its type, unless it is a folder. Others
        // must have the type TEXT.
        if (type == filetype("fold") || (!csv && type != filetype("TEXT")))
            return;
        sysfile* file = nullptr;
        if (path_opensysfile(name, folder, &file, SYSFILE_READ))
            return;
        if (sysmem_handle text = sysmem_newhandle(0)) {
            // A file that can't be read is passed over and the rest are still loaded. The handle
            // and the file are released either way.
            if (!sysfile_readtextfile(file, text, 0, TEXT_LF | TEXT_ZERO))
                (csv ? translation_processcsvfile : translation_processfile)(texts, *text);
            sysmem_freehandle(text);
        }
        sysfile_close(file);
    });
}

// Slips in the program's own texts, and a key of other keyboards. These are what translations are
// found by, so they stay.
void correct_english(_hashtab* texts) {
    static constexpr const char* corrected[][2] = {
        {"Getting Started wth Zub", "Getting Started with Zub"},
        {"Click the %s Buton to Start the Lesson", "Click the %s Button to Start the Lesson"},
        {"Fexo Vurbe Operators", "Fexo Vurble Operators"},
        {"Magnify Under Cursor (Option Down)", "Magnify Under Cursor (Alt Down)"},
    };
    // Stored like translations, from the source text to the one shown, so the lookups need no
    // special case for English.
    for (const auto& [text, right] : corrected)
        hashtab_store(texts, gensym(text), gensym(right));
}

// Until event 1 arrives, translation_setter ignores what it is given. A value set before that
// neither rewrites the language file nor asks for a relaunch.
void translation_prefsloaded(long event, t_pathid) {
    if (event == 1)
        s_waitingforrestore = false;
}

} // namespace

void translation_init() {
    s_waitingforrestore = true;
    preferences_addclient(translation_prefsloaded);
    s_currentname = gensym("English (en)");
    s_translations.clear();
    s_current = -1;
    find_translations();
    symbol* const chosen = read_choice();
    // -1 stands for English, for no choice and for a choice whose folder is gone. In all three
    // cases the name set above, "English (en)", stays current.
    const long found =
        chosen && !translation_matchsym(chosen, english()) ? find_translation(chosen) : -1;
    _hashtab* const texts = hashtab_new(2999);
    if (texts) {
        hashtab_flags(texts, KFLAG_REF);
        hashtab_readonly(texts, 1); // no other thread runs yet, and lookups need no lock later
        if (found >= 0)
            translation_read(texts, s_translations[found].folder);
        else
            correct_english(texts);
    }
    translation_core_map(texts); // from now on it stays as it is
    if (found < 0)
        return;
    // Set only once a folder was found. s_current then stays for the whole run, while
    // s_currentname follows later choices.
    s_currentname = chosen;
    s_current = found;
    packages_settranslation(s_translations[found].name, s_translations[found].folder);
}

// --- The preference

static std::string translation_entryforlanguage(const char* code) {
    char* name = nullptr;
    cocoa_utils_getnameforlanguagecode(code, &name);
    // A code without a known name stands for itself, without quotes. Otherwise the entry looks
    // like "Deutsch (de)" with the quotes included, because the list is separated by spaces and
    // the name contains one.
    if (!name)
        return code;
    const std::string entry = std::string("\"") + name + " (" + code + ")\"";
    sysmem_freeptr(name);
    return entry;
}

static const std::string& english_entry() {
    // Made once, so the list, the getter and choose use the same spelling.
    static const std::string entry = translation_entryforlanguage("en");
    return entry;
}

static std::string language_list() {
    std::string list = english_entry();
    for (const translation& each : s_translations)
        list += " " + translation_entryforlanguage(each.name->name);
    return list;
}

// False when there is none of that name.
static bool choose(symbol* name) {
    // An empty name also means English, and each match is replaced by the one spelling that the
    // list has.
    if (!*name->name || translation_matchsym(name, english())) {
        name = gensym(english_entry().c_str());
    } else if (find_translation(name) < 0) {
        error("%s: no such translation", name->name);
        return false;
    }
    // Only the name changes here. s_current and the loaded texts stay as they are, so the program
    // goes on in the old language until it is restarted.
    s_currentname = name;
    if (!s_languagefile)
        s_languagefile = dictionary_new();
    dictionary_appendsym(s_languagefile, "current_translation"_sym, name);
    preferences_writedictionary(s_languagefile, "translation2.zubpref");
    return true;
}

// Unlike the setter of the preference, this doesn't ask for a relaunch and isn't held back until
// the preferences are restored.
void translation_set(symbol* name) {
    choose(name);
}

// As the list has it, which may have been in another language when this one was chosen.
static long translation_getter(void*, void*, long* count, atom** atoms) {
    const long found =
        translation_matchsym(s_currentname, english()) ? -1 : find_translation(s_currentname);
    const std::string entry = found < 0
                                  ? english_entry()
                                  : translation_entryforlanguage(s_translations[found].name->name);
    // The quotes only serve to keep an entry together in the list; the value is given without
    // them.
    return atom_setformat(count, atoms, "s", symbol_stripquotes(gensym(entry.c_str())));
}

static long translation_setter(void*, void*, long count, atom* atoms) {
    if (s_waitingforrestore || count < 1)
        return 0;
    symbol* const chosen = atom_getsym(atoms);
    // Has to come before choose, which overwrites s_currentname and would leave nothing to compare
    // with.
    zubdb_setdroponquit(
        !translation_matchsym(symbol_stripquotes(chosen), symbol_stripquotes(s_currentname)));
    // An unknown name is reported by choose, and then no relaunch is asked for.
    if (choose(chosen))
        g_upcalls.zub_askrelaunch("Restart Zub to change Zub Translation");
    return 0;
}

void translation_initpreferences() {
    preferences_define("translation", "symbol", "Language", nullptr, "Language", 0,
                       (method)translation_getter, (method)translation_setter, 0);
    class_attr_addattr_parse(preferences_class(), "translation", "basic", "long"_sym, 0, "1");
    void* const zub = "zub"_sym->thing;
    object_attr_addattr_parse(zub, "translation", "style", "symbol"_sym, 0, "enum");
    // The list is built once, at this call, from the folders translation_init found. Before that
    // it would hold English alone.
    object_attr_addattr_parse(zub, "translation", "enumvals", "atom"_sym, 0,
                              language_list().c_str());
}

void translation_getpreferredlanguage(char** code, char** name) {
    cocoa_utils_getpreferredlanguage(code, name);
}

// --- Folders that take the place of the application's own

static t_pathid s_interfaces;
// Bare file names from all levels of the translated interfaces folder, without the folders they
// were in.
static std::unordered_set<std::string> s_interfacefiles;

static t_pathid application_folder(const char* name) {
    t_pathid id = 0;
    return path_sysnameinpath(name, &id) ? 0 : id;
}

// A translated folder takes the place of the original. What is below the original stays as far as
// it isn't translated.
static void substitute(t_pathid original, t_pathid translated) {
    // The original is 0 when the application has no folder of that name; the translated one is
    // then simply added.
    if (original)
        path_remove(&s_pathlist_search, original, 0);
    path_addpath(translated, 1, 0);
}

// The two folders passed in are not exchanged themselves, only what is below them. It goes deeper
// only where the application has a folder of the same name: one that exists only in the
// translation is added, but its subfolders are not visited.
static void substitute_subfolders(t_pathid original, t_pathid translated) {
    each_subfolder(translated, [&](const char* name, t_pathid id) {
        const t_pathid replaced = subfolder(original, name);
        substitute(replaced, id);
        if (replaced)
            substitute_subfolders(replaced, id);
    });
}

// Goes through the names in the original docs folder, so a folder found only in the translation is
// left out. What gets replaced is the folder application_folder finds under that name, not the one
// met in the loop.
static void substitute_docs(t_pathid original, t_pathid translated) {
    each_subfolder(original, [&](const char* name, t_pathid) {
        const t_pathid id = subfolder(translated, name);
        const t_pathid replaced = id ? application_folder(name) : 0;
        if (!id)
            return;
        substitute(replaced, id);
        if (replaced)
            substitute_subfolders(replaced, id);
    });
}

// A folder of 0 has no entries, so without translated interfaces the set stays empty.
static void remember_interfaces(t_pathid folder) {
    each_entry(folder, [&](const char* name, uint32_t) {
        if (const t_pathid inside = subfolder(folder, name))
            remember_interfaces(inside);
        else
            s_interfacefiles.insert(name);
    });
}

void translation_initpaths() {
    if (s_current < 0)
        return;
    const t_pathid folder = s_translations[s_current].folder;
    for (const char* name : {"help", "content"})
        if (const t_pathid id = subfolder(folder, name))
            substitute_subfolders(application_folder(name), id);
    if (const t_pathid id = subfolder(folder, "docs"))
        substitute_docs(application_folder("docs"), id);
    for (const char* name : {"tours", "extras"})
        if (const t_pathid id = subfolder(folder, name)) {
            const t_pathid original = application_folder(name);
            // Unlike help and content, these folders are replaced themselves as well, after their
            // subfolders.
            substitute_subfolders(original, id);
            substitute(original, id);
            if (!strcmp(name, "extras"))
                extras_setpath(id);
        }
    s_interfaces = subfolder(folder, "interfaces");
    remember_interfaces(s_interfaces);
}

// The translated folder is given only for files it contains, at whatever depth; other names lead
// to the application's own folder. The id is that of the top folder, even for a file further down.
// 0 means success.
long translation_getinterfacepath(const char* name, t_pathid* id) {
    if (s_interfaces && s_interfacefiles.count(name)) {
        *id = s_interfaces;
        return 0;
    }
    return path_sysnameinpath("interfaces", id);
}

// --- Labels of interface elements

static _hashtab* s_elements; // from a class's name to its table from ids to labels, which may be 0

static void localize_class(_dictionary* description) {
    symbol* classname = nullptr;
    long count = 0;
    atom* elements = nullptr;
    _hashtab* const labels = hashtab_new(0);
    if (!labels)
        return;
    hashtab_flags(labels, KFLAG_REF);
    dictionary_getsym(description, "class"_sym, &classname);
    dictionary_getatoms(description, "elements"_sym, &count, &elements);
    for (long i = 0; i < count; ++i)
        if (auto* const element =
                static_cast<_dictionary*>(atom_getobjclass(elements + i, "dictionary"_sym))) {
            // An element without an id can't be looked up and is skipped. One without a label is
            // stored with 0, as symbol_tr passes null through, and localize_lookupstring then
            // answers with the id.
            symbol *id = nullptr, *label = nullptr;
            if (dictionary_getsym(element, "id"_sym, &id))
                continue;
            if (dictionary_getsym(element, "label"_sym, &label))
                label = nullptr;
            hashtab_store(labels, id, symbol_tr(label));
        }
    // s_elements keeps the table under the class's name. Without a name nothing would refer to it,
    // so it is freed here.
    if (classname)
        hashtab_store(s_elements, classname, labels);
    else
        object_free(labels);
}

void localize_init() {
    t_pathid folder = 0;
    if (path_sysnameinpath("interfaces", &folder))
        return;
    if (s_elements) // somebody wants another folder's labels
        object_free(s_elements);
    // The new table is in place before the file is read. If the file is missing the table stays
    // empty, and lookups answer with the ids. Without an interfaces folder, the return above keeps
    // the former labels.
    s_elements = hashtab_new(0);
    _dictionary* const file = read_dictionary("zubelements.json", folder);
    if (!file)
        return;
    long count = 0;
    atom* classes = nullptr;
    dictionary_getatoms(file, "zubelements"_sym, &count, &classes);
    for (long i = 0; i < count; ++i)
        if (void* const description = atom_getobjclass(classes + i, "dictionary"_sym))
            localize_class(static_cast<_dictionary*>(description));
    object_free(file);
}

// The text is set in either case: to the label, or to the element's own name if the class, the
// element or its label is missing. The return value tells which of the two it was.
long localize_lookupstring(symbol* classname, symbol* element, const char** text) {
    void *labels = nullptr, *label = nullptr;
    if (s_elements && !hashtab_lookup(s_elements, classname, &labels))
        hashtab_lookup(static_cast<_hashtab*>(labels), element, &label);
    *text = (label ? static_cast<symbol*>(label) : element)->name;
    return label ? KERR_NONE : KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
