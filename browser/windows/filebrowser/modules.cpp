// "browsewibn" and "browsejorp": the modules of two packages, by folder.
#include "browser/search/sqltext.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "files/types/filetype.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/path.h"
#include "zub/translation.h"

#include <cstddef>
#include <cstring>
#include <set>
#include <utility>

namespace {
struct modulepackage {
    ownerclass what;
    const char* folders; // the queries, up to their conditions
    const char* files;
    const char* order;
    const char* prefix; // that all names begin with; or null
};

// The position in this table matters: it is the template argument of modules_new and the index
// into s_classes. Owners keep a pointer to their entry. The first files query does not ask for the
// "ozrd." names, so modules_filter has to pick them out.
constexpr modulepackage s_packages[] = {
    {{.name = "wibn_categoryowner",
      .category = "browsewibn",
      .label = "WIBN",
      .description = "WIBN files",
      .omnistring = "package:wibn",
      .prefix = ".ozrd",
      .kind = "patcher",
      .detailsheight = 60,
      .multiselect = true},
     "SELECT _path FROM _things WHERE _status = '' AND _kind IS 'clipping' AND _package = 'WIBN' "
     "AND _filename LIKE 'ozrd.%'",
     "SELECT _filename, _text FROM _things WHERE _status = '' AND _kind IS 'clipping' AND _package "
     "= 'WIBN' ",
     " ORDER BY _filename ASC",
     "ozrd."},
    {{.name = "jorp_categoryowner",
      .category = "browsejorp",
      .label = "Jorp",
      .description = "jorp",
      .omnistring = "package:jorp",
      .kind = "patcher",
      .detailsheight = 60,
      .multiselect = true},
     "SELECT _path FROM _things WHERE _status = '' AND  _kind IS 'clipping' AND _package = 'jorp'",
     "SELECT _filename, _text FROM _things WHERE _status = '' AND _kind IS 'clipping' AND _package "
     "= 'jorp' ",
     " ORDER BY _filename",
     nullptr},
};

struct modules_state {
    // A set, because many files share a folder and each folder should give one tab.
    std::set<std::string> found; // until all are there
    std::vector<symbol*> folders;
    std::string query, name, details;
};

struct modules_categoryowner {
    categoryowner base;
    modules_state* state;
    const modulepackage* package;
    int8_t built;
};
} // namespace

static zubclass* s_classes[std::size(s_packages)];

// --- Queries

static void modules_basequery(modules_categoryowner* x, long index, const char** sql) {
    *sql = x->built || index != 0 ? nullptr : x->package->folders;
}

static void modules_baseresult(modules_categoryowner* x, long, long, long count,
                               const char* const* fields) {
    // Only the last part of the path is kept: "a/b/Tone" becomes "Tone". A row without a path, or
    // a path without a slash, adds nothing.
    if (const char* const slash = count > 0 && fields[0] ? strrchr(fields[0], '/') : nullptr)
        x->state->found.insert(slash + 1);
}

static void modules_finalize(modules_categoryowner* x) {
    // A second call leaves the folders as they are; appending again would double the tabs.
    if (std::exchange(x->built, 1))
        return;
    // The set is moved out and left empty. It runs in byte order, so the tabs come sorted, with
    // capitals before small letters.
    for (const std::string& name : std::exchange(x->state->found, {}))
        x->state->folders.push_back(gensym(name.c_str()));
}

static void modules_filtertab(modules_categoryowner* x, _dictionary** result) {
    *result = new_filtertabs(gensym_tr("All"), x->state->folders);
}

static void modules_ouc_dictionary(modules_categoryowner* x, long tab, long, _dictionary** result) {
    *result = new_extra(x->state->folders, tab);
}

static void modules_query(modules_categoryowner* x, symbol* text, _dictionary* extra,
                          const char** sql) {
    std::string name, folder;
    categoryowner_setfiltercondition(name, "_filename", text, 0);
    // ps_ means that no folder was chosen, and the condition stays empty. Otherwise the folder's
    // name is looked for as text within _path, since the tabs keep only the last part of a path.
    if (symbol* const category = get_category(extra); category != ps_) {
        const std::string pattern = escape_forlike(category->name);
        // Made from the escaped pattern and repeated after both LIKE terms, because in SQL an
        // escape clause belongs to a single LIKE.
        const std::string escape = escape_clause(pattern);
        folder = "AND (_path LIKE '" + pattern + "%'" + escape + " OR _path LIKE '%" + pattern +
                 "%'" + escape + ")";
    }
    x->state->query = x->package->files + name + " " + folder + x->package->order;
    *sql = x->state->query.c_str();
}

static void modules_filter(modules_categoryowner* x, long, long count, const char** fields,
                           _dictionary*, const char** name, char* skip, _dictionary** metadata,
                           symbol** kind) {
    const char* const prefix = x->package->prefix;
    // A reference into the state, because *name points at this text after the return; the next row
    // overwrites it.
    std::string& shown = x->state->name;
    shown = fields[0] ? fields[0] : "";
    // A skipped row returns before name, kind and metadata are set, so they must not be read for
    // it.
    if (prefix && shown.find(prefix) == std::string::npos) {
        *skip = 1;
        return;
    }
    // With the prefix "ozrd.", the name "ozrd.delay.zubpat" becomes "delay.zubpat" here and
    // "delay" in the next step.
    if (prefix)
        shown.erase(0, strlen(prefix));
    // Without the suffix, find returns npos, and erase would throw for a position beyond the end.
    // The minimum turns that into the size, so nothing is erased.
    shown.erase(std::min(shown.find(".zubpat"), shown.size()));
    *name = shown.c_str();
    *kind = "clipping"_sym;
    *metadata = dictionary_new();
    categoryowner_append_description(count > 1 ? fields[1] : nullptr, *metadata);
}

// --- Details

static void modules_makedetails(modules_categoryowner* x, _dictionary* result, const char** text,
                                char* isnew) {
    constexpr uint32_t patcher_type = filetype("JSON");
    std::string& details = x->state->details;
    const char* const filename = get_text(result, "filename"_sym);
    // Escaped before it is joined with the markup below, so that signs in the description are
    // shown as text.
    const std::string description =
        escaped_for_markup(get_text(get_metadata(result), "description"_sym));
    // A package with a prefix shows the description alone and falls back to the file name if there
    // is none. The other package shows the name, followed by the description if there is one.
    if (x->package->prefix) {
        details =
            description.empty() ? "<b>" + escaped_for_markup(filename) + "</b><br />" : description;
    } else {
        // A copy, because the suffix is stripped in place. The string's own size does not follow
        // that change, so the text is read through c_str(), up to the new end.
        std::string name(filename);
        fileformat_stripsuffix(name.data(), &patcher_type, 1);
        details = "<b>" + escaped_for_markup(name.c_str()) + "</b>";
        if (!description.empty())
            details += " - " + description;
    }
    *text = details.c_str();
    *isnew = 0;
}

// --- Life

static void modules_free(modules_categoryowner* x) {
    delete std::exchange(x->state, nullptr);
}

// A creator receives nothing that tells the package, so the index is fixed at compile time and
// each package gets a function of its own.
template <size_t package> static object* modules_new(symbol*, symbol*) {
    auto* const x =
        (modules_categoryowner*)owner_alloc(s_classes[package], s_packages[package].what);
    if (!x)
        return nullptr;
    x->state = new modules_state;
    x->package = &s_packages[package];
    return &x->base.header;
}

void modules_categoryowner_initclass() {
    const messagerow messages[] = {
        {"makedetails", (method)modules_makedetails},
        {"filtertab", (method)modules_filtertab},
        {"ouc_dictionary", (method)modules_ouc_dictionary},
        {"basequery", (method)modules_basequery},
        {"baseresult", (method)modules_baseresult},
        {"finalize", (method)modules_finalize},
        {"query", (method)modules_query},
        {"filter", (method)modules_filter},
    };
    // Must stand in the order of s_packages, as one index picks the description, the creator and
    // the class.
    const categoryowner_creator creators[] = {modules_new<0>, modules_new<1>};
    for (const size_t i : {1, 0}) {
        s_classes[i] = ownerclass_new(s_packages[i].what, creators[i], (method)modules_free,
                                      sizeof(modules_categoryowner), messages);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
