/*
 * Keeps the program's settings as attributes of the object bound to "zub", and moves them to and
 * from a dictionary file. At start-up the file's values are set on that object, and a key that
 * nobody has declared yet is held in a hidden attribute of type "atom", whose value a later
 * declaration takes over. From then on a watcher attached to the object answers changes by saving
 * through a qelem. What a declaration writes on the attribute itself, such as "save", decides what
 * goes into the file. Options and plain integers have direct storage, which allows
 * preferences_getlong to read them without an attribute call.
 */
#include "app/settings/preferences.h"

#include "app/settings/translation.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/attributes/values.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "platform/userlanguage.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <string>
#include <vector>

int8_t g_zub_wantpreempt, g_zub_layoutbubbles, g_zubapp_disablecrashrecovery, g_zub_safemode;
// Negative means that there is nothing to override. From 0 up, saved_values writes this for
// "overdrive" instead of the live value.
int8_t g_zub_savepreempt = -1;
char g_zubapp_externaleditor[PATH_NAME_SIZE];

static constexpr char FILE_NAME[] = "zubpreferences.zubpref";

static void* zub_object() {
    return "zub"_sym->thing;
}

zubclass* preferences_class() {
    void* const zub = zub_object();
    return zub ? object_class(zub) : nullptr;
}

// --- Declaring

// Sets an attribute of an attribute, which gets it when it is missing.
static void describe(void* attribute, const char* name, symbol* type, atom value) {
    symbol* const key = gensym(name);
    if (object_attr_get(attribute, key))
        object_attr_setvalueof(attribute, key, 1, &value);
    else
        object_addattr_atoms(attribute, name, type, 0, 1, &value);
}

static void describe(void* attribute, const char* name, const char* text) {
    atom value;
    atom_setsym(&value, gensym(text));
    describe(attribute, name, "symbol"_sym, value);
}

static void describe(void* attribute, const char* name, void* address) {
    // Null leaves what is there: a later declaration without an option or notifier doesn't wipe an
    // earlier one.
    if (!address)
        return;
    atom value;
    atom_setobj(&value, address);
    describe(attribute, name, "object"_sym, value);
}

static void describe(void* attribute, const char* name, long flag) {
    atom value;
    atom_setlong(&value, flag);
    describe(attribute, name, "long"_sym, value);
}

// Names with blanks come in quotes, which translators don't write.
static const char* translated_category(const char* category) {
    const char* const translated = str_tr(category);
    // A quoted category is first looked up as it stands. If it comes back unchanged, the words
    // without quotes are looked up and quoted again where needed: "Audio Files" in quotes is then
    // tried as plain Audio Files.
    if (*category != '"' || strcmp(translated, category))
        return translated;
    return mayquote(str_tr(symbol_stripquotes(gensym(category))->name));
}

static void describe_preference(void* attribute, const char* label, const char* style,
                                const char* category, int8_t* option, method notifier, long flags) {
    if (category)
        describe(attribute, "category", translated_category(category));
    if (label)
        describe(attribute, "label", mayquote(str_tr(label)));
    if (style)
        describe(attribute, "style", style);
    // int8_t is a signed char, so this takes the void* overload and stores the address instead of
    // reading the option as text.
    describe(attribute, "optionpointer", option);
    describe(attribute, "notifier", (void*)notifier);
    // Written also when it exists already, because add_unknown hides what it adds: a declaration
    // without the flag writes 0 and makes the preference visible.
    if (flags & PREFERENCE_INVISIBLE || object_attr_get(attribute, "invisible"_sym))
        describe(attribute, "invisible", long(flags & PREFERENCE_INVISIBLE));
    if (!(flags & PREFERENCE_UNSAVED))
        describe(attribute, "save", 1L);
}

// Options and single integers are read all the time, so their attributes point straight at the
// value.
static void*& value_of(void* attribute) {
    return static_cast<_attr*>(attribute)->reserved;
}

static long option_get(void*, void* attribute, long* count, atom** atoms) {
    const auto* option = static_cast<const int8_t*>(value_of(attribute));
    const long result = attr_atoms_out(option != nullptr, count, atoms);
    if (!result && *count)
        atom_setlong(*atoms, *option);
    return result;
}

// Reads the option when it runs, not when it was set: after two quick changes the notifier may get
// the second value twice.
static void tell_notifier(void* attribute, symbol*, long, atom*) {
    if (void* const notifier = object_attr_getobj(attribute, "notifier"_sym))
        ((void (*)(void*, long))notifier)(attribute, *static_cast<int8_t*>(value_of(attribute)));
}

// Patchers set options from any thread. Notifiers change menus and windows.
static long option_set(void*, void* attribute, long count, atom* atoms) {
    auto* option = static_cast<int8_t*>(value_of(attribute));
    if (!option || count < 1)
        return KERR_GENERIC;
    const auto value = static_cast<int8_t>(atom_getlong(atoms));
    __atomic_store_n(option, value, __ATOMIC_RELAXED); // threads that send read some
    defer(attribute, (method)tell_notifier, nullptr, 0, nullptr);
    return KERR_NONE;
}

static long integer_get(void*, void* attribute, long* count, atom** atoms) {
    const long result = attr_atoms_out(1, count, atoms);
    if (!result && *count)
        atom_setlong(*atoms, *static_cast<const int64_t*>(value_of(attribute)));
    return result;
}

static long integer_set(void*, void* attribute, long count, atom* atoms) {
    if (count > 0)
        *static_cast<int64_t*>(value_of(attribute)) = atom_getlong(atoms);
    return KERR_NONE;
}

// The value that was restored before anybody declared it goes to the one who does.
static void take_over(zubclass* c, void* attribute, method getter, method setter) {
    // The order matters. The old value is read through the accessors the attribute still has,
    // given to the new setter by a direct call, and only then are the accessors exchanged: with
    // the new getter in place first, the read would no longer find the restored atoms. A
    // declaration for another class skips the read, as the restored values are on the zub object.
    if (setter) {
        void* const owner = zub_object();
        long count = 0;
        atom* atoms = nullptr;
        if (owner && object_class(owner) == c)
            object_attr_getvalueof(owner, static_cast<_attr*>(attribute)->name, &count, &atoms);
        if (atoms && count)
            setter(owner, attribute, count, atoms);
        sysmem_freeptr(atoms);
        object_method(attribute, "setmethod"_sym, "set"_sym, setter);
    }
    if (getter)
        object_method(attribute, "setmethod"_sym, "get"_sym, getter);
}

static void* add_attribute(zubclass* c, const char* name, const char* type, long attrflags,
                           method getter, method setter, void* value) {
    void* const attribute =
        c ? attribute_new(name, gensym(type), attrflags, getter, setter) : nullptr;
    if (attribute) {
        // Set before the attribute joins the class, so that integer_get never meets an empty
        // pointer once others can find the attribute.
        value_of(attribute) = value;
        class_addattr(c, attribute);
    }
    return attribute;
}

static void* add_preference(zubclass* c, const char* name, const char* type, long attrflags,
                            method getter, method setter) {
    // A plain long without accessors gets zeroed storage of its own, which integer_get and
    // integer_set use. If memory runs out, or for other types, the attribute is made without such
    // storage.
    if (c && !getter && !setter && !strcmp(type, "long"))
        if (void* const value = sysmem_newptrclear(sizeof(int64_t))) // lives as long as the class
            return add_attribute(c, name, type, attrflags, (method)integer_get, (method)integer_set,
                                 value);
    return add_attribute(c, name, type, attrflags, getter, setter, nullptr);
}

static void* define(zubclass* c, const char* name, const char* type, const char* label,
                    const char* style, const char* category, long attrflags, method getter,
                    method setter, long flags) {
    // An attribute that exists, declared before or restored as unknown, isn't replaced: it gets
    // the new description and accessors, and the type and attrflags of this call are ignored.
    void* attribute = c ? class_attr_get(c, gensym(name)) : nullptr;
    if (attribute) {
        describe_preference(attribute, label, style, category, nullptr, nullptr, flags);
        take_over(c, attribute, getter, setter);
    } else if ((attribute = add_preference(c, name, type, attrflags, getter, setter))) {
        describe_preference(attribute, label, style, category, nullptr, nullptr, flags);
    }
    return attribute;
}

void* preferences_define(const char* name, const char* type, const char* label, const char* style,
                         const char* category, long attrflags, method getter, method setter,
                         long flags) {
    return define(preferences_class(), name, type, label, style, category, attrflags, getter,
                  setter, flags);
}

void* preferences_class_define(zubclass* c, const char* name, const char* type, const char* label,
                               const char* style, const char* category, long, method getter,
                               method setter, long flags) {
    return define(c, name, type, label, style, category, flags, getter, setter, flags);
}

void* preferences_defineoption(const char* name, const char* label, const char* category,
                               int8_t* option, method notifier, long flags) {
    return preferences_class_defineoption(preferences_class(), name, label, category, option,
                                          notifier, flags);
}

void* preferences_class_defineoption(zubclass* c, const char* name, const char* label,
                                     const char* category, int8_t* option, method notifier,
                                     long flags) {
    void* attribute = c ? class_attr_get(c, gensym(name)) : nullptr;
    // add_unknown gives the type "atom", which marks a value that was restored before this
    // declaration.
    const bool unknown = attribute && static_cast<_attr*>(attribute)->type == "atom"_sym;
    if (!attribute)
        attribute = add_attribute(c, name, "char", 0, option ? (method)option_get : nullptr,
                                  option ? (method)option_set : nullptr, option);
    if (attribute)
        describe_preference(attribute, label, "onoff", category, option, notifier, flags);
    // The storage must be in place first, as option_set refuses without it. The restored value
    // then goes through option_set into the option, and the notifier described above hears of it
    // by a deferred call. An attribute that has storage already keeps it.
    if (unknown && option && !value_of(attribute)) {
        value_of(attribute) = option;
        take_over(c, attribute, (method)option_get, (method)option_set);
    }
    return attribute;
}

// --- Values

symbol* preferences_getsym(const char* name) {
    return object_attr_getsym(zub_object(), gensym(name));
}

// The preferences that code asked for last, by the address of the name: that is mostly a literal.
// Their attributes live as long as the class.
static std::atomic<const _attr*> s_recent[128];

static const _attr* find_direct(const char* name) {
    // The low three bits are dropped. The address 0x13F8 gives 639, so the places are 127 and,
    // wrapping around, 0.
    const size_t hash = uintptr_t(name) >> 3;
    // Two names that meet in one place must not drive each other out.
    std::atomic<const _attr*>* const places[] = {&s_recent[hash % std::size(s_recent)],
                                                 &s_recent[(hash + 1) % std::size(s_recent)]};
    // The text is compared too, since an address may be in use for another name by now. The
    // acquire pairs with the release below, so a thread that finds the pointer also sees the
    // attribute filled in.
    for (const auto* place : places)
        if (const _attr* const known = place->load(std::memory_order_acquire);
            known && !strcmp(known->name->name, name))
            return known;
    zubclass* const c = preferences_class();
    const auto* const attribute =
        c ? static_cast<const _attr*>(class_attr_get(c, gensym(name))) : nullptr;
    // Only values with storage behind one of these two getters can be read without a call. The
    // others aren't remembered and are looked up each time.
    if (!attribute || !attribute->reserved ||
        (attribute->get != (method)integer_get && attribute->get != (method)option_get))
        return nullptr;
    // A first place that is taken is left alone and the second is overwritten, so two names in
    // turn can share a pair.
    places[places[0]->load() ? 1 : 0]->store(attribute, std::memory_order_release);
    return attribute;
}

long preferences_getlong(const char* name) {
    // The filter and the getter are tested at every read, as they may have changed since the
    // attribute was remembered. What can't be read directly, an undeclared name included, takes
    // the usual way through the object.
    if (const _attr* const direct = find_direct(name); direct && !direct->filter_get) {
        if (direct->get == (method)integer_get)
            return *static_cast<const int64_t*>(direct->reserved);
        if (direct->get == (method)option_get)
            return *static_cast<const int8_t*>(direct->reserved);
    }
    return object_attr_getlong(zub_object(), gensym(name));
}

float preferences_getfloat(const char* name) {
    return static_cast<float>(object_attr_getfloat(zub_object(), gensym(name)));
}

long preferences_getchar(const char* name) {
    return object_attr_getchar(zub_object(), gensym(name));
}

long preferences_getatoms(const char* name, long* count, atom** atoms) {
    *count = 0;
    *atoms = nullptr;
    return object_attr_getvalueof(zub_object(), gensym(name), count, atoms);
}

long preferences_setsym(const char* name, symbol* value) {
    return object_attr_setsym(zub_object(), gensym(name), value);
}

long preferences_setlong(const char* name, long value) {
    return object_attr_setlong(zub_object(), gensym(name), value);
}

long preferences_setchar(const char* name, long value) {
    return object_attr_setchar(zub_object(), gensym(name), static_cast<signed char>(value));
}

long preferences_setatoms(const char* name, long count, atom* atoms) {
    return object_attr_setvalueof(zub_object(), gensym(name), count, atoms);
}

symbol* preferences_getdefaultfontname() {
    return "Arial"_sym;
}

double preferences_getdefaultfontsize() {
    return 12;
}

symbol* preferences_getsystemfontname() {
    return preferences_getsystemfontname_style(0, 0);
}

symbol* preferences_getsystemfontname_style(long bold, long italic) {
    // Exactly 1 means yes: 2 or -1 gives the plain style.
    if (bold == 1)
        return italic == 1 ? "Lato Heavy Italic"_sym : "Lato Heavy"_sym;
    return italic == 1 ? "Lato Italic"_sym : "Lato Regular"_sym;
}

// --- Files

static bool obsolete(const symbol* key) {
    return key == "fallback_fontname"_sym || key == "objectpalette_bgcolor"_sym ||
           key == "setmixerasyncmode"_sym || key == "politeautocompletion"_sym;
}

// Keeps the atoms it is given, until somebody declares the key.
static void add_unknown(void* x, symbol* key) {
    void* const attribute = attribute_new(key->name, "atom"_sym, 0, nullptr, nullptr);
    if (!attribute)
        return;
    describe(attribute, "save", 1L);
    describe(attribute, "invisible", 1L);
    // On the zub object the attribute goes to the class, where define looks for it later. Another
    // object gets it for itself alone.
    if (x == zub_object())
        class_addattr(object_class(x), attribute);
    else
        object_addattr(x, attribute);
}

// After a success *file is the caller's to free, and *values is a part of it. After a failure both
// are null.
long preferences_restore(void* x, const char* name, symbol* key, t_pathid path, _dictionary** file,
                         _dictionary** values) {
    *file = *values = nullptr;
    if (!path_exists(path, name))
        return KERR_GENERIC;
    // A file that can't be read and one without the key are both taken for damaged and handed to
    // settings_keepdamaged. A missing file, tested above, isn't.
    if (dictionary_read(name, path, file) || !(*values = dictionary_in(*file, key))) {
        object_free(*file);
        *file = nullptr;
        settings_keepdamaged(name, path);
        return KERR_GENERIC;
    }
    for (symbol* const each : keys_of(*values)) {
        if (obsolete(each))
            continue;
        if (!object_attr_get(x, each))
            add_unknown(x, each);
        dictionary_getattribute(*values, each, each, x);
    }
    return KERR_NONE;
}

static bool same_as_prototype(void* x, symbol* name) {
    _dictionary* const prototype = dictionary_prototypefromclass(object_class(x));
    long count = 0, usual_count = 0;
    atom *atoms = nullptr, *usual = nullptr;
    object_attr_getvalueof(x, name, &count, &atoms);
    if (prototype)
        dictionary_getatoms(prototype, name, &usual_count, &usual);
    // The counts are compared first because std::equal takes the length from the first list alone
    // and could read past a shorter second one. Without a prototype only an empty value is the
    // same.
    const bool same = count == usual_count &&
                      std::equal(atoms, atoms + count, usual, [](const atom& a, const atom& b) {
                          return atom_equal(&a, &b) != 0;
                      });
    sysmem_freeptr(atoms);
    return same;
}

// The values that are saved, or null when memory runs out.
static _dictionary* saved_values(void* x, long flags) {
    // The appending calls aren't checked one by one. Instead the count of failed allocations is
    // compared before and after: a change means that something may be missing from the dictionary.
    const long failures = sysmem_failures();
    _dictionary* const values = dictionary_new();
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    // In one order at every save, whatever the tables say.
    std::sort(names, names + count,
              [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    for (symbol* name : std::vector<symbol*>(names, names + count)) {
        // Two filters: without PREFERENCES_SAVE_ALL an attribute must be marked "save", and with
        // PREFERENCES_SAVE_DIFFERENT it must differ from the class's prototype. The second applies
        // when both flags are given too.
        if (!(flags & PREFERENCES_SAVE_ALL) &&
            !object_attr_getlong(object_attr_get(x, name), "save"_sym))
            continue;
        if (!(flags & PREFERENCES_SAVE_DIFFERENT) || !same_as_prototype(x, name))
            dictionary_appendattribute(values, name, name, x);
    }
    // Tracing locks it for a while: the program may end meanwhile.
    if (x == zub_object() && g_zub_savepreempt >= 0)
        dictionary_appendlong(values, "overdrive"_sym, g_zub_savepreempt);
    sysmem_freeptr(names);
    if (sysmem_failures() == failures)
        return values;
    object_free(values); // an incomplete one must not replace the old file
    return nullptr;
}

long preferences_savetohandle(void* x, symbol* key, sysmem_handle* text, long flags) {
    *text = nullptr;
    _dictionary* const values = saved_values(x, flags);
    _dictionary* const file = values ? dictionary_new() : nullptr;
    if (!file)
        return object_free(values), KERR_OUT_OF_MEMORY;
    // From here values belongs to file, so freeing file below frees both.
    dictionary_appenddictionary(file, key, values);
    const long code = dictionary_serializeblob(file, text);
    object_free(file);
    return code;
}

static void save(void* x, symbol* key, const char* name, t_pathid path, long flags,
                 decltype(settings_save)* write) {
    if (_dictionary* const values = saved_values(x, flags))
        write(name, path, key, values);
    else
        post_writeerror(name, KERR_OUT_OF_MEMORY);
}

void preferences_savefile(void* x, symbol* key, const char* name, t_pathid path, long flags) {
    save(x, key, name, path, flags, settings_save);
}

void preferences_savesoon(void* x, symbol* key, const char* name, t_pathid path, long flags) {
    save(x, key, name, path, flags, settings_save_later);
}

long preferences_readdictionary(const char* name, _dictionary** d) {
    t_pathid folder = 0;
    *d = nullptr;
    long code = preferences_path(nullptr, 1, &folder);
    if (code)
        return code;
    code = dictionary_read(name, folder, d);
    // A file that is there but gave no dictionary is taken for damaged; a missing one only returns
    // the code.
    if (!*d && path_exists(folder, name))
        settings_keepdamaged(name, folder);
    return code;
}

long preferences_writedictionary(_dictionary* d, const char* name) {
    // Lets writes that are still pending end first, so that none of them lands on top of this one.
    writing_finish();
    t_pathid folder = 0;
    const long code = preferences_savefolder(name, &folder);
    return code ? code : dictionary_write(d, name, folder);
}

// --- The application's own

static std::vector<preferences_client>& clients() {
    // A static inside the function exists from the first call on, so clients may register while
    // other files' globals are still being set up.
    static std::vector<preferences_client> all;
    return all;
}

static _dictionary* s_file; // as restored at start-up
// Lies inside s_file, so it is never freed alone and both become null together.
static _dictionary* s_values;

struct watcher {
    // Must come first: the object system treats the struct's address as that of this header.
    object ob;
    qelem* save;
};
static zubclass* s_watcher_class;
static watcher* s_watcher;

void preferences_addclient(preferences_client client) {
    clients().push_back(client);
}

static void tell_clients(long event, t_pathid path) {
    // Walks a copy, as a client may register another while it is being told, which could move the
    // vector's elements. Event 1 follows the restore at start-up, 2 a save.
    for (const preferences_client client : std::vector<preferences_client>(clients()))
        client(event, path);
}

static void save_own(decltype(settings_save)* write) {
    t_pathid folder = 0;
    if (preferences_savefolder(FILE_NAME, &folder))
        return;
    save(zub_object(), "preferences"_sym, FILE_NAME, folder, 0, write);
    // With settings_save_later the clients are told once the save is handed over, perhaps before
    // the file is on disk.
    tell_clients(2, folder);
}

void preferences_savenow() {
    save_own(settings_save);
}

long preferences_getatomforkey(symbol* key, atom* value) {
    long count = 0;
    atom* atoms = nullptr;
    // Reads what the file held at start-up, not the present values, and gives only the first atom
    // of a list. Before start-up and after shutdown it fails.
    if (!s_values || dictionary_getatoms(s_values, key, &count, &atoms) || count < 1)
        return KERR_GENERIC;
    *value = *atoms;
    return KERR_NONE;
}

void preferences_defaults() {
    // The values are parsed from text: "12." becomes a float by its point, and the inner quotes
    // keep Lato Regular one symbol.
    const struct {
        const char *name, *value;
    } defaults[] = {
        {"default_fontname", "Arial"},
        {"default_fontsize", "12."},
        {"system_fontname", "\"Lato Regular\""},
        {"fallback_fontname", "\"\""},
        {"export_dpi", "72"},
        {"twobytesourcemode", "Autodetect"},
        {"wiggletime", "350"},
        {"wheelzoomfactor", "75"},
        {"patcher_boxsnapmargin", "5"},
        {"autocompletionspace", "1"},
        {"vstscanmode", "0"},
        {"videoengine", cocoa_utils_runninglion() ? "qt" : "avf"},
        {"defaultcachesize", "0.5"},
        {"glengine", "gl2"},
        {"defaultglcontext", "\"\""},
        {"zuburlproxyname", "\"\""}, // it has a file of its own, which may be there
    };
    for (const auto& each : defaults)
        object_attr_setparse(zub_object(), gensym(each.name), each.value);
}

// Reads the file itself, so it works before preferences_startup has run and leaves the live values
// alone.
bool preferences_getstored(symbol* name, atom* value) {
    t_pathid folder = 0;
    _dictionary* file = nullptr;
    if (preferences_path(nullptr, 1, &folder) || !path_exists(folder, FILE_NAME) ||
        dictionary_read(FILE_NAME, folder, &file) || !file)
        return false;
    const bool found = !dictionary_getatom(dictionary_in(file, "preferences"_sym), name, value);
    object_free(file);
    return found;
}

// Some are kept, and shown to the user, by another name: "mixerlatency" is "setmixerlatency".
static void watcher_notify(watcher* x, symbol*, symbol* message, void*, void* attribute) {
    if (message != "attr_modified"_sym || !attribute)
        return;
    if (object_attr_getlong(attribute, "save"_sym))
        qelem_set(x->save);
    else
        object_attr_touch(zub_object(),
                          gensym(("set" + std::string(((_attr*)attribute)->name->name)).c_str()));
}

// A performer would hear it if the main thread waited for the disk.
static void watcher_save(watcher*) {
    save_own(settings_save_later);
}

static void watcher_free(watcher* x) {
    qelem_free(x->save);
}

static void watch() {
    if (s_watcher)
        return;
    if (!s_watcher_class) {
        s_watcher_class = class_new("preferences_watcher", nullptr, (method)watcher_free,
                                    sizeof(watcher), nullptr, 0);
        class_addmethod(s_watcher_class, (method)watcher_notify, "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, s_watcher_class);
    }
    s_watcher = static_cast<watcher*>(object_alloc(s_watcher_class));
    // Made before the watcher is attached, since the first notification may already set it.
    s_watcher->save = qelem_new(s_watcher, (method)watcher_save);
    object_attach_byptr_register(s_watcher, zub_object(), "nobox"_sym);
}

void preferences_startup() {
    t_pathid folder = 0;
    // Without a folder there is no watcher either, so changes aren't saved and
    // preferences_shutdown returns at once.
    if (preferences_path(nullptr, 1, &folder))
        return;
    if (preferences_restore(zub_object(), FILE_NAME, "preferences"_sym, folder, &s_file, &s_values))
        preferences_defaults();
    tell_clients(1, folder);
    // settings_begin gets the values as they would be saved now, together with the keys that only
    // the file has, as the state to start from.
    if (_dictionary* const values = saved_values(zub_object(), 0)) {
        if (s_values) // what is obsolete goes with the first change
            dictionary_copyunique(values, s_values);
        settings_begin(FILE_NAME, folder, values);
    }
    // Comes last, so that the values set above don't call for a save themselves.
    watch();
}

bool preferences_arerestored() {
    return s_watcher;
}

void preferences_shutdown() {
    if (!s_watcher)
        return; // nothing was restored, so there is nothing to keep
    // The watcher goes first, so that no further save is queued, and then the file is written at
    // once instead of by a later save that might not run before the end.
    object_free(s_watcher);
    s_watcher = nullptr;
    preferences_savenow();
    object_free(s_file);
    s_file = s_values = nullptr;
}

void preferences_checkvideoengineqt() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
