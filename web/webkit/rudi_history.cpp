/*
 * Keeps two records of the pages that a box has shown: `entries`, with one entry for each address,
 * the latest first, and `stack`, the way for back and forward, with `position` as the place in it.
 * A page that reports its address goes into both through rudi_history_add(). Stepping only moves
 * `position`; the caller then clears `record`, so that the address reported next leaves the stack
 * as it is. The entries are sent to an outlet or written as XML from a copy, because the history
 * may change or go meanwhile.
 */
#include "web/webkit/rudi_history.h"

#include "files/types/filetype.h"
#include "files/userfolders/supportfolders.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "zub/atom.h"
#include "zub/filedialog.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/systime.h"
#include "zub/xmltree.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

constexpr uint32_t type_text = filetype("TEXT");

static void push_to_stack(rudi_history* x, symbol* url) {
    if (x->record) {
        // Place 0 is the newest. What lies before `position` could be reached by going forward,
        // and a new page drops it: with c, b, a at position 1, adding d removes c and leaves d, b,
        // a at position 0.
        x->stack.erase(x->stack.begin(), x->stack.begin() + (long)x->position);
        x->position = 0;
        if (x->stack.empty() || x->stack.front() != url)
            x->stack.insert(x->stack.begin(), url);
    }
    // A step holds back one address only; the one after it is recorded again.
    x->record = true;
}

symbol* rudi_history_add(rudi_history* x, std::string url, symbol* title) {
    main_thread_only();
    if (url.empty())
        return ps_;
    if (std::count(url.begin(), url.end(), '/') <= 2 && url.back() != '/')
        url += '/';
    symbol* const address = gensym(url.c_str());
    const auto found = std::find_if(x->entries.begin(), x->entries.end(),
                                    [=](const auto& each) { return each.url == address; });
    // In an empty list begin() is also end(), so without the second comparison the very first
    // address would count as shown already.
    if (found == x->entries.begin() && found != x->entries.end())
        return address; // the page that is shown
    rudi_historyentry entry = {address, title, 0, 0};
    if (found != x->entries.end()) {
        // Read before the erase, which makes `found` invalid. An address seen twice before moves
        // to the front with 3 views and its new title.
        entry.views = found->views;
        x->entries.erase(found);
    }
    ++entry.views;
    entry.last_access = (int64_t)systime_seconds();
    x->entries.insert(x->entries.begin(), entry);
    push_to_stack(x, address);
    return address;
}

symbol* rudi_history_back(rudi_history* x) {
    // Written with + 1 on the left because size() - 1 would wrap around for an empty stack.
    return x->position + 1 < x->stack.size() ? x->stack[++x->position] : nullptr;
}

symbol* rudi_history_forward(rudi_history* x) {
    return x->position ? x->stack[--x->position] : nullptr;
}

bool rudi_history_canback(const rudi_history* x) {
    return x->position + 1 < x->stack.size();
}

bool rudi_history_canforward(const rudi_history* x) {
    return x->position > 0;
}

void rudi_history_get(const rudi_history* x, outlet* to) {
    main_thread_only();
    if (x->entries.empty())
        return;
    // A copy, as whatever receives these messages may load another page, which reorders the
    // entries, or free the box.
    const std::vector<rudi_historyentry> entries = x->entries;
    outlet_send sends;
    outlet_sends_begin(&sends, to);
    atom values[4];
    for (const rudi_historyentry& each : entries) {
        // Asked before each message, since the one before may have taken the outlet away.
        if (!sends.from)
            break;
        atom_setsym(values, each.url);
        atom_setsym(values + 1, each.title);
        atom_setlong(values + 2, each.views);
        atom_setlong(values + 3, each.last_access);
        outlet_anything(to, "history"_sym, 4, values);
    }
    atom_setsym(values, "done"_sym);
    if (sends.from)
        outlet_anything(to, "history"_sym, 1, values);
    outlet_sends_end(&sends);
}

// --- The file

t_pathid rudi_history_getpath() {
    t_pathid support = 0, maker = 0;
    cocoa_utils_appsupportfolderpath(&support);
    if (!support) {
        error("rudi: error %d locating user-domain Application Support folder", KERR_GENERIC);
        return 0;
    }
    // Zero means that the folder is there; otherwise it is created. If that fails too, the result
    // is 0, which choose_file() treats as no place to write.
    if (!path_getpath(support, "Velloc", &maker))
        return maker;
    if (const long code = path_createfolder(support, "Velloc", &maker)) {
        error("rudi: error %ld path_createfolder looking for or creating user-domain Velloc folder",
              code);
        return 0;
    }
    return maker;
}

static bool choose_file(symbol* name, char* pathname) {
    char file[PATH_NAME_SIZE] = "rudi_history.xml";
    t_pathid folder = 0;
    uint32_t type = type_text;
    // Without a name the user picks file and folder. With one, the file goes into the folder from
    // rudi_history_getpath(), whatever path the name had. False means that nothing is to be
    // written.
    if (!name) {
        if (saveasdialog_extended(file, &folder, &type, &type, 1))
            return false;
        return !path_topotentialname(folder, file, pathname, 0);
    }
    if (name == "_documentation"_sym) {
        strcpy(file, "rudi_documentation_history.xml");
    } else if (name != "_default"_sym) {
        snprintf(file, sizeof file, "%s", name->name);
        locatefile_extended(file, &folder, &type, &type, 1);
        if (const char* const slash = strrchr(file, '/'))
            memmove(file, slash + 1, strlen(slash)); // it goes into the folder itself
    }
    folder = rudi_history_getpath();
    // A name that ended in a slash is empty by now and is refused.
    return folder && *file && !path_topotentialname(folder, file, pathname, 0);
}

static void append_entry(xmltree_document* document, void* root, const rudi_historyentry& entry) {
    auto* const element =
        (xmltree_node*)xmltree_document_createelement(document, "history_entry"_sym);
    if (!element)
        return;
    xmltree_element_setattribute_sym(element, "url"_sym, entry.url);
    xmltree_element_setattribute_sym(element, "title"_sym, entry.title);
    xmltree_element_setattribute_long(element, "views"_sym, entry.views);
    xmltree_element_setattribute_long(element, "last_access"_sym, entry.last_access);
    xmltree_node_appendchild((xmltree_node*)root, element);
}

void rudi_history_write(const rudi_history* x, void* box, symbol* name) {
    main_thread_only();
    const std::vector<rudi_historyentry> entries = x->entries; // the user's choice takes its time
    // From here on neither `x` nor `box` is used, since the box may be freed while the dialog is
    // open.
    const ObjectWatch watch(box);
    char pathname[PATH_NAME_SIZE];
    // The order matters: an empty history returns before a dialog is opened.
    if (entries.empty() || !choose_file(name, pathname))
        return;
    auto* const document = (xmltree_document*)object_new("nobox"_sym, "xmltree_document"_sym);
    if (!document)
        return object_error(watch.x, "could not create new XML document");
    xmltree_document_createheader(document, "utf-8"_sym);
    void* const root = xmltree_document_createelement(document, "rudi_history"_sym);
    xmltree_node_appendchild(&document->node, (xmltree_node*)root);
    for (const rudi_historyentry& each : entries)
        append_entry(document, root, each);
    atom file;
    atom_setsym(&file, gensym(pathname));
    xmltree_document_write(document, nullptr, 1, &file);
    object_free(document);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
