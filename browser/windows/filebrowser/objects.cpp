// "browser_objects": the classes of objects, by package and by what they are for.
#include "browser/reference/refpages.h"
#include "browser/search/sqltext.h"
#include "browser/windows/filebrowser/optionbox.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "kernel/attributes/attributetable.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/translation.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <map>
#include <utility>

static constexpr ownerclass s_what{.name = "objects_categoryowner",
                                   .category = "browser_objects",
                                   .label = "Objects",
                                   .description = "objects",
                                   .omnistring = "kind:object factory:true",
                                   .kind = "object",
                                   .rowheight = 22,
                                   .detailsheight = 60};

namespace {
struct package {
    symbol* name;
    // The order of this map is the order of the subtabs. The key is the label, and the value is
    // what tag_condition searches for.
    std::map<std::string, std::string> tags; // as the tab shows them, and whole
};

struct objects_state {
    // Tab n belongs to entry n - 1, since tab 0 is "All"; the base queries count in the same way.
    std::vector<package> packages;
    std::string basequery, query, details;
    OptionBox option;
};

struct objects_categoryowner {
    categoryowner base;
    symbol* rolename;
    symbol* current; // whose details are shown; null: none yet
    objects_state* state;
    // Zero leaves math operators out of the rows. It can be set both through the option box and as
    // an attribute of the class.
    int8_t operators;
    int8_t built;
};
} // namespace

static zubclass* s_class;

// --- Tables

static constexpr char from_objects[] = " FROM _things WHERE _status = '' AND _kind = 'object' AND "
                                       "(_type IS NULL OR  _type = 'iLaX')";

// Query 0 asks for the packages, and query n for the tags of package n - 1. The upper limit
// therefore depends on the rows of query 0: if they bring three packages, queries 1 to 3 follow,
// and for 4 *sql stays null.
static void objects_basequery(objects_categoryowner* x, long index, const char** sql) {
    objects_state& state = *x->state;
    *sql = nullptr;
    if (x->built || index < 0 || index > (long)state.packages.size())
        return;
    // Query 0 starts a new round, so packages of an earlier one must go first.
    if (index == 0)
        state.packages.clear();
    const std::string package =
        index ? escape_singlequotes(state.packages[(size_t)index - 1].name->name) : "";
    state.basequery = index ? "SELECT _tags" : "SELECT DISTINCT _package";
    state.basequery += from_objects;
    // Grouping by the lower-case name makes one row of packages that differ only in case.
    state.basequery += index ? " AND _package = '" + package + "'" : " GROUP BY LOWER(_package)";
    *sql = state.basequery.c_str();
}

static bool divides_tags(char c) {
    // The cast is needed because isspace is undefined for negative values, which a plain char can
    // have in UTF-8 text.
    return c == ',' || isspace((unsigned char)c);
}

// A tag that begins with the package's name is shown without it.
static void add_tags(package& p, const char* tags) {
    // For the package "jorp", the tags "jorp filters, math" give the label "Filters" for the whole
    // tag "jorp Filters", and "Math" for "Math".
    for (std::string tag : split(tags, ",")) {
        // Splitting at the comma leaves the space behind it in the tag. Without this trim, the
        // same tag could appear under two labels.
        tag.erase(0,
                  (size_t)(std::find_if_not(tag.begin(), tag.end(), divides_tags) - tag.begin()));
        if (tag.empty())
            continue;
        size_t start = 0;
        // If the tag is just the package's name, the search gives npos, which the minimum turns
        // into the size. The check before toupper then keeps the access within the text.
        if (tag.starts_with(p.name->name))
            start = std::min(tag.find_first_not_of(' ', strlen(p.name->name)), tag.size());
        if (start < tag.size())
            tag[start] = (char)toupper((unsigned char)tag[start]);
        // Many objects share a tag; emplace keeps the first entry for a label and ignores the
        // others.
        p.tags.emplace(tag.substr(start), tag);
    }
}

static void objects_baseresult(objects_categoryowner* x, long index, long, long count,
                               const char* const* fields) {
    auto& packages = x->state->packages;
    const char* const text = count > 0 ? fields[0] : nullptr;
    if (!text || !*text)
        return;
    // Rows belong to the query with the same index, so tags go to the package that basequery named
    // in it. Rows of query 0 each add a package, except for "testpackage", which gets no tab.
    if (index > 0 && index <= (long)packages.size())
        add_tags(packages[(size_t)index - 1], text);
    else if (index == 0 && strcmp(text, "testpackage") != 0)
        packages.push_back({gensym(text), {}});
}

static void objects_finalize(objects_categoryowner* x) {
    // Stops objects_basequery from starting over, which would clear the packages behind the tabs.
    x->built = 1;
}

static _dictionary* tab_of(const package& p) {
    _dictionary* const tab = dictionary_new();
    dictionary_appendsym(tab, "label"_sym, p.name);
    // The first place is reserved for "All", so subtab n is tag n - 1 in the order of the map.
    std::vector<atom> names(1);
    atom_setsym(names.data(), gensym_tr("All"));
    // emplace_back can move the vector, so each new element is filled at once through the returned
    // reference, and data() is taken again after the loop.
    for (const auto& [name, whole] : p.tags)
        atom_setsym(&names.emplace_back(), gensym(name.c_str()));
    dictionary_appendatoms(tab, "subcategories"_sym, (long)names.size(), names.data());
    return tab;
}

static void objects_filtertab(objects_categoryowner* x, _dictionary** result) {
    std::vector<atom> tabs(1);
    _dictionary* const all = dictionary_new();
    dictionary_appendsym(all, "label"_sym, gensym_tr("All"));
    atom_setobj(tabs.data(), all);
    for (const package& each : x->state->packages)
        atom_setobj(&tabs.emplace_back(), tab_of(each));
    *result = new_filtertabs(tabs);
}

// Null stands for "All" as well as for a tab out of range. The pointer leads into the vector and
// holds until the packages change.
static const package* package_of(const objects_categoryowner* x, long tab) { // or null
    const auto& packages = x->state->packages;
    return tab > 0 && tab <= (long)packages.size() ? &packages[(size_t)tab - 1] : nullptr;
}

static void objects_submenucount(objects_categoryowner* x, long tab, long* count) {
    // Counts the tags alone; the "All" entry that tab_of puts in front is not included.
    const package* const p = package_of(x, tab);
    *count = p ? (long)p->tags.size() : 0;
}

static void objects_ouc_dictionary(objects_categoryowner* x, long tab, long subtab,
                                   _dictionary** result) {
    const package* const p = package_of(x, tab);
    *result = dictionary_new();
    // For "All" only the category is set; a subcategory exists just within a package.
    dictionary_appendsym(*result, "category"_sym, p ? p->name : gensym_tr("All"));
    if (!p)
        return;
    symbol* name = gensym_tr("All");
    // Walks the map in the order that tab_of used: with the tags "Filters" and "Math", subtab 2
    // moves one step from the beginning and gives "Math".
    if (subtab > 0 && subtab <= (long)p->tags.size())
        name = gensym(std::next(p->tags.begin(), subtab - 1)->first.c_str());
    dictionary_appendsym(*result, "subcategory"_sym, name);
}

// --- Queries

static std::string tag_condition(const objects_categoryowner* x, const symbol* category,
                                 const symbol* subcategory) {
    const auto& packages = x->state->packages;
    const auto p = std::find_if(packages.begin(), packages.end(),
                                [=](const package& each) { return each.name == category; });
    if (p == packages.end())
        return "";
    // The subcategory is the label, so the whole tag has to be looked up in the map. An unknown
    // package or label gives an empty condition, which does not restrict the rows.
    const auto tag = p->tags.find(subcategory->name);
    if (tag == p->tags.end())
        return "";
    const std::string text = escape_forlike(tag->second);
    const std::string escape = escape_clause(text);
    // _tags is a list divided by commas, so a tag is looked for at its beginning and behind a
    // comma: "Filters" matches both "Filters,Math" and "Math,Filters".
    return "AND (_tags LIKE '" + text + "%'" + escape + " OR _tags LIKE '%," + text + "%'" +
           escape + ")";
}

static void objects_query(objects_categoryowner* x, symbol* text, _dictionary* extra,
                          const char** sql) {
    // The same translated symbol that objects_ouc_dictionary puts into the dictionary, so
    // comparing pointers is enough to recognise it. It is also the default when extra or one of
    // its entries is absent.
    symbol *const all = gensym_tr("All"), *category = all, *subcategory = all;
    if (extra) {
        dictionary_getdefsym(extra, "category"_sym, &category, all);
        dictionary_getdefsym(extra, "subcategory"_sym, &subcategory, all);
    }
    std::string name;
    categoryowner_setfiltercondition(name, "_name", text, FILTER_PARTS);
    const std::string package =
        category == all ? "" : "AND _package='" + escape_singlequotes(category->name) + "'";
    const std::string tag = subcategory == all ? "" : tag_condition(x, category, subcategory);
    // With the option off, tags that begin with "Operator" or "Math" are excluded at both places
    // where a tag can start, as in tag_condition.
    const char* const operators =
        x->operators ? ""
                     : "AND (_tags NOT LIKE 'Operator%' AND _tags NOT LIKE '%,Operator%' AND "
                       "_tags NOT LIKE 'Math%' AND _tags NOT LIKE '%,Math%')";
    x->state->query = "SELECT _name FROM _things WHERE _kind = 'object' AND (_type IS NULL OR "
                      "_type = 'iLaX') AND _status = '' " +
                      package + " " + name + " " + tag + " " + operators + " ORDER BY _name";
    *sql = x->state->query.c_str();
}

static void objects_filter(objects_categoryowner*, long, long, const char** fields, _dictionary*,
                           const char** name, char*, _dictionary**, symbol** kind) {
    *name = fields[0];
    *kind = "object"_sym;
}

// --- Details

static void objects_makedetails(objects_categoryowner* x, _dictionary* result, const char** text,
                                char* isnew) {
    std::string& details = x->state->details;
    details.clear();
    *isnew = 0;
    // Without a file name the text is empty, but x->current keeps the last object, so help and ref
    // still refer to that one.
    if (symbol* const name = gensym(get_text(result, "filename"_sym)); name != ps_) {
        x->current = name;
        auto* const info =
            (_dictionary*)object_refpage_get_class_info_fromclassname_ex("box"_sym, name);
        details = "<b>" + escaped_for_markup(name->name) + "</b> - " + get_text(info, "digest"_sym);
    }
    *text = details.c_str();
}

static void objects_help(objects_categoryowner* x, symbol*, long, atom*) {
    // Does nothing until objects_makedetails has shown an object for the first time.
    if (x->current)
        classname_openhelp(x->current->name);
}

static void objects_ref(objects_categoryowner* x, symbol*, long, atom*) {
    if (x->current)
        classname_openrefpage(x->current->name);
}

// --- The option

static void objects_option_layout(objects_categoryowner* x, object* client, _jpatcher* patcher,
                                  void*, const _rect* area) {
    x->state->option.layOut(x, client, patcher, {area->x + 5, area->y + 2, 24, 24},
                            {area->x + 23, area->y + 2, 115, 24}, "Show Math Operators",
                            x->operators);
}

static void objects_notify(objects_categoryowner* x, symbol*, symbol* message, void* sender,
                           void*) {
    // False means that the message did not concern the option, so no new query is sent.
    if (!x->state->option.hear(sender, message, x->operators))
        return;
    // Only the rows are asked for again. The tabs stay, because the base queries do not depend on
    // x->operators.
    object_method(x->state->option.getClient(), "sendquery"_sym);
}

static void objects_close(objects_categoryowner* x) {
    x->state->option.remove(x);
}

// --- Life

static void objects_free(objects_categoryowner* x) {
    // Must come before the delete, as the option box is part of the state. objects_close may have
    // removed it already.
    x->state->option.remove(x);
    delete std::exchange(x->state, nullptr);
}

static object* objects_new(symbol*, symbol*) {
    auto* const x = (objects_categoryowner*)owner_alloc(s_class, s_what);
    if (!x)
        return nullptr;
    x->state = new objects_state;
    x->rolename = "object"_sym;
    return &x->base.header;
}

void objects_categoryowner_initclass() {
    // help and ref are marked ATYPE_GIMME because their handlers take a symbol, a count and an
    // array of atoms instead of fixed arguments.
    const messagerow messages[] = {
        {"makedetails", (method)objects_makedetails},
        {"filtertab", (method)objects_filtertab},
        {"ouc_dictionary", (method)objects_ouc_dictionary},
        {"submenucount", (method)objects_submenucount},
        {"help", (method)objects_help, {ATYPE_GIMME}},
        {"ref", (method)objects_ref, {ATYPE_GIMME}},
        {"basequery", (method)objects_basequery},
        {"baseresult", (method)objects_baseresult},
        {"finalize", (method)objects_finalize},
        {"option_layout", (method)objects_option_layout},
        {"notify", (method)objects_notify},
        {"close", (method)objects_close},
        {"query", (method)objects_query},
        {"filter", (method)objects_filter},
    };
    s_class = ownerclass_new(s_what, objects_new, (method)objects_free,
                             sizeof(objects_categoryowner), messages);
    // Attributes reach the fields by byte offset, so the type named here must fit the member:
    // "symbol" for a symbol pointer, and "char" below for the int8_t.
    class_addrow(s_class, {.name = "rolename",
                           .type = "symbol",
                           .offset = offsetof(objects_categoryowner, rolename)});
    class_addrow(s_class, {.name = "operators",
                           .type = "char",
                           .offset = offsetof(objects_categoryowner, operators),
                           .label = "Show Math Operators"});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
