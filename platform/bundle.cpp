/*
 * Finds the folders that bundles live in, reads their information and loads their code. bundle_get
 * hands out one lasting object for each canonical folder, which the other functions take.
 * Information is read at the first request, from JSON or else through an expat reader that builds
 * nested dictionaries and arrays on a stack, and is then kept; the identifier and the name of the
 * code come from it. One lock guards the table of bundles and another the members of a bundle, so
 * code that holds a bundle's lock must not ask for its information.
 */
#include "platform/bundle.h"

#include "files/paths/diskname.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/text/numbertext.h"
#include "zub/atomarray.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <expat.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <strings.h>
#include <vector>

namespace fs = std::filesystem;

constexpr char PRODUCT_IDENTIFIER[] = "com.velloc.zub";

// The folder is set once by bundle_get, before another thread can see the bundle, so it is read
// without the lock.
struct bundle {
    std::string folder;
    std::mutex lock; // guards the members below
    _dictionary* info = nullptr;
    void* code = nullptr;
};

// ---- Information as XML

namespace {

// One dictionary or array that is being read, with the key of its next value.
struct open_value {
    void* container;
    bool isarray;
    symbol* key;
};

constexpr size_t DEEPEST = 100; // what is inside more is damaged, and too much for the stack

struct plist_reader {
    XML_Parser parser;
    std::vector<open_value> open;
    std::string text;
    _dictionary* result = nullptr;

    // Gives the value to the innermost open container. A value without a place, at the top level
    // or in a dictionary before its first key, is dropped; an object is then freed, since nobody
    // else owns it.
    void add(atom value) {
        if (open.empty()) {
            if (value.type == ATYPE_OBJ)
                object_free(value.value.as_obj);
            return;
        }
        open_value& into = open.back();
        if (into.isarray)
            atomarray_appendatom((_atomarray*)into.container, &value);
        else if (into.key)
            dictionary_appendatom((_dictionary*)into.container, into.key, &value);
        else if (value.type == ATYPE_OBJ)
            object_free(value.value.as_obj);
    }
};

} // namespace

static void plist_start(void* data, const char* element, const char**) {
    auto* reader = (plist_reader*)data;
    // Each start tag empties the text, so white space between elements doesn't get into the next
    // value.
    reader->text.clear();
    const bool isarray = !strcmp(element, "array");
    if (!isarray && strcmp(element, "dict"))
        return;
    void* made = isarray ? (void*)atomarray_new(0, nullptr) : (void*)dictionary_new();
    if (isarray)
        atomarray_flags((_atomarray*)made, ATOMARRAY_FLAG_FREECHILDREN);
    reader->open.push_back({made, isarray, nullptr});
    // The 101st open container stops the parser for good, which makes XML_Parse fail and
    // read_plist give up the whole text.
    if (reader->open.size() > DEEPEST)
        XML_StopParser(reader->parser, XML_FALSE);
}

static void plist_text(void* data, const char* text, int length) {
    ((plist_reader*)data)->text.append(text, length);
}

static void plist_end(void* data, const char* element) {
    auto* reader = (plist_reader*)data;
    const char* text = reader->text.c_str();
    atom value{};
    if (!strcmp(element, "key")) {
        if (!reader->open.empty())
            reader->open.back().key = gensym(text);
        return;
    }
    if (!strcmp(element, "dict") || !strcmp(element, "array")) {
        const open_value done = reader->open.back();
        reader->open.pop_back();
        // The first dictionary that closes at the top level is the result. An array there, or a
        // second dictionary, goes on to add() and is freed.
        if (reader->open.empty() && !done.isarray && !reader->result) {
            reader->result = (_dictionary*)done.container;
            return;
        }
        value.type = ATYPE_OBJ;
        value.value.as_obj = done.container;
    } else if (!strcmp(element, "string") || !strcmp(element, "date") || !strcmp(element, "data")) {
        value.type = ATYPE_SYM;
        value.value.as_sym = gensym(text);
    } else if (!strcmp(element, "integer") || !strcmp(element, "true") ||
               !strcmp(element, "false")) {
        value.type = ATYPE_LONG;
        value.value.as_long = *element == 'i' ? strtol(text, nullptr, 10) : *element == 't';
    } else if (!strcmp(element, "real")) {
        value.type = ATYPE_FLOAT;
        value.value.as_float = read_float(text, text + strlen(text));
    } else {
        return;
    }
    reader->add(value);
}

static _dictionary* read_plist(const std::string& text) {
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(
        XML_ParserCreate("UTF-8"), XML_ParserFree);
    plist_reader reader{parser.get(), {}, {}};
    XML_SetUserData(parser.get(), &reader);
    XML_SetElementHandler(parser.get(), plist_start, plist_end);
    XML_SetCharacterDataHandler(parser.get(), plist_text);
    const bool read = XML_Parse(parser.get(), text.data(), (int)text.size(), 1) == XML_STATUS_OK;
    // What is still open was never handed to a parent, so nothing is freed twice here. After a
    // complete parse the stack is empty.
    for (const open_value& each : reader.open)
        object_free(each.container);
    // The text can turn out damaged after the outer dictionary has closed; that result is refused
    // too.
    if (!read && reader.result) {
        object_free(reader.result);
        reader.result = nullptr;
    }
    return reader.result;
}

static std::string content_of(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// ---- Bundles

static bool is_folder(const std::string& path) {
    std::error_code code;
    return fs::is_directory(path, code);
}

static bool is_file(const std::string& path) {
    std::error_code code;
    return fs::is_regular_file(path, code);
}

bundle* bundle_get(const std::string& folder) {
    static std::mutex lock; // guards the bundles
    // Never destroyed, so bundles remain valid for code that runs while the program ends.
    static auto& bundles = *new std::map<std::string, std::unique_ptr<bundle>>;
    std::error_code code;
    // Resolves links and dots, so that two spellings of one folder find the same entry.
    const std::string found = fs::canonical(folder, code);
    if (code || !is_folder(found))
        return nullptr;
    std::lock_guard hold(lock);
    std::unique_ptr<bundle>& known = bundles[found];
    if (!known) {
        known = std::make_unique<bundle>();
        known->folder = found;
    }
    return known.get();
}

// The bundles around a file of code, the innermost first.
static std::vector<std::string> folders_around(const std::string& file) {
    std::vector<std::string> folders;
    // For /a/verse.zbo/Contents/Linux/verse.so the walk reaches /a/verse.zbo/Contents and adds
    // /a/verse.zbo, then goes on towards the root for bundles further out.
    for (std::string path = file; path != "/" && !path.empty(); path = disk_foldername(path))
        if (disk_lastname(path) == "Contents")
            folders.push_back(disk_foldername(path));
    return folders;
}

bundle* g_mainbundle;

bundle* bundle_main() {
    static bundle* const found = [] {
        std::error_code code;
        const std::string program = fs::read_symlink("/proc/self/exe", code);
        const std::vector<std::string> folders = folders_around(program);
        // The outermost bundle counts as the program's, even when the executable sits in a smaller
        // bundle inside it.
        return bundle_get(folders.empty() ? disk_foldername(program) : folders.back());
    }();
    return g_mainbundle ? g_mainbundle : found;
}

bundle* GetCurrentlyExecutingBundleOfFunction(const void* address) {
    Dl_info image;
    std::error_code code;
    if (!dladdr(address, &image) || !image.dli_fname)
        return nullptr;
    // The program itself may carry the name with which it was called.
    std::string file = fs::canonical(image.dli_fname, code);
    if (code)
        file = fs::read_symlink("/proc/self/exe", code);
    const std::vector<std::string> folders = folders_around(file);
    for (const std::string& folder : folders)
        if (bundle* b = bundle_get(folder); b && BundleIsZub(b))
            return b;
    return bundle_get(folders.empty() ? disk_foldername(file) : folders.front());
}

bundle* GetCurrentlyExecutingBundle() {
    // Its own address stands for the code that this function is linked into, not for the caller's.
    return GetCurrentlyExecutingBundleOfFunction((const void*)GetCurrentlyExecutingBundle);
}

std::string bundle_folder(bundle* b) {
    return b->folder;
}

static std::string in_contents(bundle* b, const char* name) {
    return b->folder + "/Contents/" + name;
}

std::string bundle_resources(bundle* b) {
    return is_folder(in_contents(b, "")) ? in_contents(b, "Resources") : b->folder;
}

std::string bundle_frameworks(bundle* b) {
    return in_contents(b, "Frameworks");
}

std::string bundle_executable(bundle* b) {
    std::string name = bundle_info_text(b, "CFBundleExecutable");
    // A folder verse.zbo whose information has no name gives verse. A name that disk_isfilename
    // refuses gives an empty path.
    if (name.empty())
        name = fs::path(b->folder).stem();
    if (!disk_isfilename(name))
        return {};
    // The order decides when several exist: for verse, Linux/verse.so comes first, then
    // Linux/verse, then MacOS/verse.
    for (const std::string& file :
         {in_contents(b, "Linux/") + name + ".so", in_contents(b, "Linux/") + name,
          in_contents(b, "MacOS/") + name})
        if (is_file(file))
            return file;
    return {};
}

_dictionary* bundle_info(bundle* b) {
    // Held while the files are read, so two threads can't both fill info and lose one result.
    // Info.plist is tried only when Info.json gave no dictionary.
    std::lock_guard hold(b->lock);
    if (!b->info && is_file(in_contents(b, "Info.json")))
        b->info = dictionary_fromjson(content_of(in_contents(b, "Info.json")).c_str());
    if (!b->info && is_file(in_contents(b, "Info.plist")))
        b->info = read_plist(content_of(in_contents(b, "Info.plist")));
    if (!b->info)
        b->info = dictionary_new();
    return b->info;
}

std::string bundle_info_text(bundle* b, const char* key) {
    symbol* text = nullptr;
    _dictionary* info = bundle_info(b);
    return info && !dictionary_getsym(info, gensym(key), &text) && text ? text->name : "";
}

std::string bundle_identifier(bundle* b) {
    return bundle_info_text(b, "CFBundleIdentifier");
}

bool BundleIsZub(bundle* b) {
    return !strcasecmp(bundle_identifier(b).c_str(), PRODUCT_IDENTIFIER);
}

long bundle_load(bundle* b, std::string* reason) {
    // Has to come before the lock below: it goes through bundle_info, which takes the same lock,
    // and that lock can't be taken twice by one thread.
    const std::string file = bundle_executable(b);
    std::string failure;
    void* code = nullptr;
    if (file.empty())
        failure = "there is no code in " + b->folder;
    // Without the lock: the code's constructors may ask for their bundle.
    else if (!(code = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE)))
        failure = dlerror();
    if (reason)
        *reason = failure;
    if (!code)
        return KERR_GENERIC;
    std::lock_guard hold(b->lock);
    // Each successful dlopen adds a count, also when two threads load at once. The first handle is
    // kept and dlclose gives back the extra count; RTLD_NODELETE keeps the code in memory whatever
    // the count.
    if (b->code)
        dlclose(code); // loaded before: counts once
    else
        b->code = code;
    return KERR_NONE;
}

void* bundle_function(bundle* b, const char* name) {
    std::lock_guard hold(b->lock);
    // On Linux dlsym takes a null handle for RTLD_DEFAULT and would search the whole program, so
    // code that isn't loaded is caught first.
    return b->code ? dlsym(b->code, name) : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
