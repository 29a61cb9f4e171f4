// "browser_plugin": audio plug-ins and device files, by type.
#include "browser/search/sqltext.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "ui/viewers/markup.h"
#include "zub/dictionary.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <cstddef>
#include <set>
#include <utility>

// Read twice, by ownerclass_new for the class and by owner_alloc for each owner, so both go by the
// same values.
static constexpr ownerclass s_what{.name = "plugin_categoryowner",
                                   .category = "browser_plugin",
                                   .label = "Plug-ins",
                                   .description = "Plug-in files",
                                   .omnistring = "kind:audioplugin"};

namespace {
struct plugin_state {
    // A type comes once per file, and the set keeps one of each: rows VST3, VST, VST3 leave VST
    // and VST3, sorted by byte value.
    std::set<std::string> found; // until all are there
    // Tabs and tab numbers both go by the order of this list, so it must not change once tabs were
    // made from it.
    std::vector<symbol*> types;
    // These own the text whose pointers are handed out. Such a pointer holds until the same method
    // runs again or the owner is freed.
    std::string query, pathname, details;
};

struct plugin_categoryowner {
    categoryowner base;
    plugin_state* state;
    int8_t built;
};
} // namespace

static zubclass* s_class;

// Gives one statement, for index 0, and null for index 1 and up. Once plugin_finalize has set
// built, index 0 gets null too, so the types are gathered once in the owner's life.
static void plugin_basequery(plugin_categoryowner* x, long index, const char** sql) {
    *sql = x->built || index != 0 ? nullptr
                                  : "SELECT _filename, _kind, _type, _typedesc FROM _things WHERE "
                                    "(_kind IS 'audioplugin' OR _kind IS 'zubforrondo') AND "
                                    "_status = '' ";
}

static void plugin_baseresult(plugin_categoryowner* x, long, long, long count,
                              const char* const* fields) {
    // The description is the fourth column of the base query, hence more than 3 fields. A row
    // without one adds no type.
    if (count > 3 && fields[3])
        x->state->found.insert(fields[3]);
}

static void plugin_finalize(plugin_categoryowner* x) {
    // Tests and sets the flag in one step, so a second call can't append the types again.
    if (std::exchange(x->built, 1))
        return;
    // The exchange leaves the set in the state empty, while the old one lives on as a temporary
    // until the loop ends.
    for (const std::string& name : std::exchange(x->state->found, {}))
        x->state->types.push_back(gensym(name.c_str()));
}

static void plugin_filtertab(plugin_categoryowner* x, _dictionary** result) {
    *result = new_filtertabs(gensym_tr("All"), x->state->types);
}

static void plugin_ouc_dictionary(plugin_categoryowner* x, long tab, long, _dictionary** result) {
    *result = new_extra(x->state->types, tab);
}

static void plugin_query(plugin_categoryowner* x, symbol* text, _dictionary* extra,
                         const char** sql) {
    std::string name, type;
    categoryowner_setfiltercondition(name, "_filename", text, 0);
    // Without a chosen type the condition stays empty and all types match. With VST it reads AND
    // _typedesc IS 'VST'. The escaping keeps a quote within a type from ending the literal.
    if (symbol* const category = get_category(extra); category != ps_)
        type = "AND _typedesc IS '" + escape_singlequotes(category->name) + "'";
    // plugin_filter reads these columns by number, from 0 for _name to 4 for _filename, so the
    // order here and there must change together.
    x->state->query = "SELECT _name, _path, _kind, _typedesc, _filename FROM _things WHERE (_kind "
                      "IS 'audioplugin' OR _kind IS 'zubforrondo') " +
                      name + " " + type + " AND _status = '' ORDER BY _name";
    *sql = x->state->query.c_str();
}

// Plug-ins without a file of their own stand in one of three places that aren't folders.
static void plugin_filter(plugin_categoryowner* x, long, long count, const char** fields,
                          _dictionary*, const char** name, char* skip, _dictionary** metadata,
                          symbol** kind) {
    const auto field = [=](long i) { return i < count && fields[i] ? fields[i] : ""; };
    const std::string path = field(1);
    // For these three places the name stands in for the file: "Vx9_VST:/" and the name Echo give
    // "Vx9_VST:/Echo". In a real folder the file name is added, with a slash if the path lacks
    // one.
    const bool listed = path == "Vx9_VST:/" || path == "Vx9_VST3:/" || path == "Vx9_AU:/";
    std::string& pathname = x->state->pathname;
    pathname = path + (path.ends_with('/') ? "" : "/") + field(listed ? 0 : 4);
    // The longest text that fits a buffer of PATH_NAME_SIZE has one character less, for the
    // closing zero. Leaving here, before the dictionary is made, means there is nothing to
    // release.
    if (pathname.size() >= PATH_NAME_SIZE) {
        *skip = 1;
        return;
    }
    *name = field(0);
    *kind = gensym(field(2));
    *metadata = dictionary_new();
    // plugin_makedetails reads the type back from here for its second line.
    dictionary_appendsym(*metadata, "category"_sym, gensym(field(3)));
    // Comes last, because the name above is taken from the same field. The string lies in the
    // state, so the pointer outlives this call, but the next row overwrites it.
    fields[0] = pathname.c_str();
}

static void plugin_makedetails(plugin_categoryowner* x, _dictionary* result, const char** text,
                               char* isnew) {
    // Copies the escaped text into a string, so that the buffer can be freed at once. If no buffer
    // comes back the result is empty.
    const auto escaped = [](const char* plain) {
        char* safe = nullptr;
        markup_escapedtext_util(plain, &safe);
        const std::string copy = safe ? safe : "";
        sysmem_freeptr(safe);
        return copy;
    };
    x->state->details = "<b>" + escaped(get_text(result, "displayname"_sym)) + "</b><br />" +
                        escaped(get_text(get_metadata(result), "category"_sym));
    *text = x->state->details.c_str();
    *isnew = 0;
}

// --- Life

static void plugin_free(plugin_categoryowner* x) {
    // Deletes the strings and lists and leaves null behind rather than a stale pointer.
    delete std::exchange(x->state, nullptr);
}

static object* plugin_new(symbol*, symbol*) {
    auto* const x = (plugin_categoryowner*)owner_alloc(s_class, s_what);
    if (!x)
        return nullptr;
    // The C++ members need their constructors run, so they live behind a pointer and not in the
    // memory from owner_alloc.
    x->state = new plugin_state;
    return &x->base.header;
}

void plugin_categoryowner_initclass() {
    const messagerow messages[] = {
        {"makedetails", (method)plugin_makedetails},
        {"filtertab", (method)plugin_filtertab},
        {"ouc_dictionary", (method)plugin_ouc_dictionary},
        {"basequery", (method)plugin_basequery},
        {"baseresult", (method)plugin_baseresult},
        {"finalize", (method)plugin_finalize},
        {"query", (method)plugin_query},
        {"filter", (method)plugin_filter},
    };
    s_class = ownerclass_new(s_what, plugin_new, (method)plugin_free, sizeof(plugin_categoryowner),
                             messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
