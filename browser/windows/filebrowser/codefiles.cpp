// "browsefexodsp" and "browsefexovbl": patchers from which code for sounds or for pictures is made.
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "zub/dictionary.h"
#include "zub/translation.h"

#include <cstddef>
#include <utility>

namespace {
// The position in this table is the index for s_kinds, s_classes and the creators too, so a new
// row needs its partner at the same place in s_kinds and in the creators.
constexpr ownerclass s_what[] = {{.name = "fexodsp_categoryowner",
                                  .category = "browsefexodsp",
                                  .label = "Fexo DSP",
                                  .description = "Fexo DSP files",
                                  .omnistring = "kind:fexodsp"},
                                 {.name = "fexovbl_categoryowner",
                                  .category = "browsefexovbl",
                                  .label = "Fexo Vurble",
                                  .description = "Fexo Vurble files",
                                  .omnistring = "kind:fexovbl"}};
constexpr const char* s_kinds[] = {"fexodsp", "fexovbl"};

// Holds the text behind the C strings that query, filter and makedetails hand out. Each pointer
// lasts until the same message reaches this owner again or the owner is freed.
struct codefiles_state {
    std::string query, name, details;
};

// The base comes first because owner_alloc's result is cast to this type and the address of its
// header is returned as the object. The strings sit behind a pointer and are made with new, so
// that their constructors run.
struct codefiles_categoryowner {
    categoryowner base;
    codefiles_state* state;
    const char* kind;
};
} // namespace

static zubclass* s_classes[std::size(s_what)];

static void codefiles_filtertab(codefiles_categoryowner*, _dictionary** result) {
    *result = new_filtertabs(gensym_tr("All"), {});
}

static void codefiles_ouc_dictionary(codefiles_categoryowner*, long, long, _dictionary** result) {
    *result = dictionary_new();
}

static void codefiles_query(codefiles_categoryowner* x, symbol* text, _dictionary*,
                            const char** sql) {
    std::string name;
    categoryowner_setfiltercondition(name, "_filename", text, 0);
    // For "fexodsp" and the text "ab" the condition reads _kind IS 'fexodsp' AND _filename LIKE
    // 'ab%'. An empty text adds no name condition. The kind goes in unescaped, which works because
    // it comes from s_kinds and not from the user.
    x->state->query = std::string("SELECT _filename FROM _things WHERE _kind IS '") + x->kind +
                      "' " + name + " AND _status = '' ORDER BY _filename";
    *sql = x->state->query.c_str();
}

static void codefiles_filter(codefiles_categoryowner* x, long, long, const char** fields,
                             _dictionary*, const char** name, char*, _dictionary** metadata,
                             symbol** kind) {
    // The query selects one column, so fields[0] is the file name; a null there becomes an empty
    // name.
    x->state->name = without_suffix(fields[0] ? fields[0] : "");
    *name = x->state->name.c_str();
    *kind = gensym(x->kind);
    *metadata = dictionary_new();
}

static void codefiles_makedetails(codefiles_categoryowner* x, _dictionary* result,
                                  const char** text, char* isnew) {
    // The file name is escaped because it is placed inside markup, where a "<" would otherwise
    // begin a tag.
    x->state->details = "<b>" + escaped_for_markup(get_text(result, "filename"_sym)) + "</b><br />";
    *text = x->state->details.c_str();
    *isnew = 0;
}

// --- Life

static void codefiles_free(codefiles_categoryowner* x) {
    delete std::exchange(x->state, nullptr);
}

// A creator is told only category and variant, not a row of the table, so each row gets its own
// instance with the index built in.
template <size_t which> static object* codefiles_new(symbol*, symbol*) {
    auto* const x = (codefiles_categoryowner*)owner_alloc(s_classes[which], s_what[which]);
    if (!x)
        return nullptr;
    x->state = new codefiles_state;
    x->kind = s_kinds[which];
    return &x->base.header;
}

void codefiles_categoryowner_initclass() {
    const messagerow messages[] = {
        {"makedetails", (method)codefiles_makedetails},
        {"filtertab", (method)codefiles_filtertab},
        {"ouc_dictionary", (method)codefiles_ouc_dictionary},
        {"query", (method)codefiles_query},
        {"filter", (method)codefiles_filter},
    };
    const categoryowner_creator creators[] = {codefiles_new<0>, codefiles_new<1>};
    for (size_t i = 0; i < std::size(s_what); ++i) {
        // Stores the class where codefiles_new reads it, so this has to run before an owner is
        // made.
        s_classes[i] = ownerclass_new(s_what[i], creators[i], (method)codefiles_free,
                                      sizeof(codefiles_categoryowner), messages);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
