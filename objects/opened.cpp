// Reports files that the program was given and did not open as documents.
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/classic.h"
#include "objects/builtin.h"
#include "objects/constructors.h"
#include "objects/object_class.h"
#include "zub/commonsyms.h"
#include "zub/loader.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"

#include <cstdio>
#include <utility>
#include <vector>

// Passes news of a file to the objects whose filter fits its type, and can open a further document
// for each of them. opened_load is the way in: it puts a Report into an object's waiting queue and
// sets its qelem, and tell_waiting later sends the queue out through opened_bang. Objects join the
// s_opened list when they are made and leave it when they are freed, which is how opened_load
// finds them.
constexpr uint32_t all_types = filetype("----");
constexpr uint32_t document_types[] = {filetype("TEXT"), filetype("zubb")};

namespace {
struct Report {
    symbol *pathname, *filename, *type;
};
} // namespace

struct opened {
    object ob;
    qelem* output; // on the main thread
    Report last;
    std::vector<Report>* waiting; // several files may come at once
    outlet* outlets[3];           // from the left
    uint32_t filter;
    symbol* file; // opened with each report; the empty symbol: none
    opened* next;
};

static messlist* s_opened_class;
static opened* s_opened; // the newest first

// Walks the links instead of the objects, so the first object needs no case of its own. For an
// object that is not listed, link ends at the null and nothing is unlinked.
static void opened_free(opened* x) {
    opened** link = &s_opened;
    while (*link && *link != x)
        link = &(*link)->next;
    if (*link)
        *link = x->next;
    qelem_free(x->output);
    delete x->waiting;
}

static void opened_bang(opened* x) {
    Sender x_lives(x);
    // Copied before sending, because what an outlet sets off may change last. The outlets go from
    // right to left, so the pathname comes last.
    symbol* const texts[] = {x->last.pathname, x->last.filename, x->last.type};
    for (int i = 3; x_lives && i-- > 0;) {
        atom text = symbol_value(texts[i]);
        outlet_anything(x->outlets[i], ps_symbol, 1, &text);
    }
}

static void tell_waiting(opened* x) {
    Sender x_lives(x);
    // The queue is emptied before the first report goes out: a file that arrives meanwhile lands
    // in the new queue and leaves this loop alone.
    for (const Report& each : std::exchange(*x->waiting, {})) {
        if (!x_lives)
            return;
        x->last = each;
        opened_bang(x);
    }
}

static void opened_assist(opened*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_INLET ? " bang Reports Opened Filename and Type"
                       : index == 0         ? " Pathname"
                       : index == 1         ? " Filename"
                                            : " Four-character Type Code");
}

static void opened_setup() {
    c_new("opened"_sym, (method)opened_free, sizeof(opened), 0, 0);
    c_addmess((method)opened_bang, ps_bang, 0);
    c_addmess((method)opened_assist, ps_assist, ATYPE_CANT, 0);
}

// The first four characters; what is missing is zero.
static uint32_t type_code(const char* text) {
    // "TEXT" gives 0x54455854 and "ab" gives 0x61620000. The cast to uint8_t keeps a character
    // above 127 from spreading its sign over the others.
    uint32_t code = 0;
    for (int i = 0; i < 4; ++i)
        code = code << 8 | (uint8_t)(*text ? *text++ : 0);
    return code;
}

void* opened_new(symbol* type, symbol* file) {
    auto* x = (opened*)box_obj_new(&s_opened_class, opened_setup);
    if (!x)
        return nullptr;
    x->filter = type == ps_ ? all_types : type_code(type->name);
    x->file = file;
    x->last = {ps_, ps_, ps_};
    x->waiting = new std::vector<Report>;
    for (int i = 3; i-- > 0;)
        x->outlets[i] = outlet_new(x, nullptr);
    x->output = qelem_new(x, (method)tell_waiting);
    x->next = s_opened;
    s_opened = x;
    return x;
}

// One that belongs to no patcher and stays until the end.
static void make_listener() {
    // With both cleared, the new object finds no patcher to join. They are put back even if it
    // could not be made.
    symbol* const places[] = {common_sym(hash_P), common_sym(hash_B)};
    void* bound[2];
    for (int i = 0; i < 2; ++i)
        bound[i] = std::exchange(places[i]->thing, nullptr);
    opened_new(ps_, ps_);
    for (int i = 0; i < 2; ++i)
        places[i]->thing = bound[i];
}

static void open_file(opened* x) {
    char name[PATH_NAME_SIZE];
    snprintf(name, sizeof name, "%s", x->file->name);
    short path = 0;
    uint32_t type = 0;
    if (locatefile_forobject(x, name, &path, &type, document_types, 2)) {
        object_error(x, "can't open %s", x->file->name);
        return;
    }
    if (void* document = fileload(name, path))
        object_method(document, "front"_sym);
}

static bool is_listed(const opened* x) {
    // Compares addresses and never reads x, so it can be asked about an object that is already
    // gone.
    const opened* listed = s_opened;
    while (listed && listed != x)
        listed = listed->next;
    return listed;
}

long opened_load(const char* name, short path, uint32_t type) {
    main_thread_only();
    if (!s_opened)
        make_listener();
    char pathname[PATH_NAME_SIZE] = "";
    path_topathname(path, name, pathname);
    // Files are opened in a second pass, since opening one can make or free objects and so change
    // the list being walked.
    std::vector<opened*> takers;
    for (opened* x = s_opened; x; x = x->next) {
        if (x->filter != type && x->filter != all_types)
            continue;
        x->last = {gensym(pathname), gensym(name), gensym(OSTypeString(type))};
        x->waiting->push_back(x->last);
        qelem_set(x->output);
        takers.push_back(x);
    }
    for (opened* x : takers)
        if (is_listed(x) && x->file != ps_) // a document that was just opened may have freed it
            open_file(x);
    return !takers.empty();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
