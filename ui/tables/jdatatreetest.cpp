// "jdatatreetest": a tree of the default folder. Its callbacks post what they are asked.
#include "ui/tables/jdatatree.h"

#include "files/types/filetype.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "system/mainthread.h"
#include "ui/tables/demonstrations.h"
#include "zub/class.h"
#include "zub/jpatcher.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/registry.h"

#include <unordered_map>
#include <utility>

namespace {

// What an item stands for: a folder, or a file in one.
struct entry {
    bool isfolder;
    // For a folder its own id, for a file that of the folder it lies in.
    t_pathid folder;
    bool filled = false; // its entries are in the tree
};

struct jdatatreetest {
    _jbox box;
    jdatatree* tree;
    outlet* out;
    // Each item's data points to its entry in here. That works because an unordered_map doesn't
    // move its elements when it grows.
    std::unordered_map<const jdatatreeitem*, entry>* entries; // of the items that live
};

constexpr uint32_t folder_type = filetype("fold");

zubclass* s_class;

// Valid until notify erases the entry, which happens when the item is freed.
entry* entry_of(const jdatatreeitem* item) {
    return (entry*)item->data;
}

// Calls the function with each visible entry of a folder, until it answers false.
template <class Function> void each_entry(t_pathid folder, Function function) {
    char name[PATH_NAME_SIZE];
    uint32_t type = 0;
    folderstate* const state = path_openfolder(folder);
    // A folder that can't be opened counts as empty: the function isn't called.
    if (!state)
        return;
    // Names that begin with a dot are passed over without asking the function. Stopping early uses
    // break and not return, so that the folder is still closed.
    while (path_foldernextfile(state, &type, name, 0))
        if (*name != '.' && !function(name, type == folder_type))
            break;
    path_closefolder(state);
}

jdatatreeitem* new_item(jdatatreetest* x, const char* name, bool isfolder, t_pathid folder) {
    jdatatreeitem* const item = jdatatreeitem_new(gensym(name), nullptr);
    // The entry is made before the item goes into the tree, since the callbacks read it through
    // item->data without a check.
    item->data = &((*x->entries)[item] = {isfolder, folder});
    // Brings the "free" notice to notify, which removes the entry again.
    object_attach_byptr_register(x, item, "nobox"_sym);
    return item;
}

// A link may lead back to a folder above.
bool is_open_above(const jdatatreeitem* item, t_pathid folder) {
    // Begins with the item itself and climbs to the root. In a chain A, B, C, a link inside C that
    // leads to A is found at the third step.
    for (; item; item = jdatatreeitem_parent(item))
        if (entry_of(item)->folder == folder)
            return true;
    return false;
}

// When it is opened: the whole tree can be as large as the disk.
void fill(jdatatreetest* x, jdatatreeitem* item) {
    entry* const of = entry_of(item);
    // Files have nothing below them. The exchange marks the folder as filled on the first opening,
    // so closing and opening it again doesn't add its entries twice.
    if (!of->isfolder || std::exchange(of->filled, true))
        return;
    each_entry(of->folder, [&](const char* name, bool isfolder) {
        // A file keeps the id of the folder around it; for a folder, path_getpath puts its own id
        // here.
        t_pathid inner = of->folder;
        // A result other than 0 means that the folder wasn't found. The order counts:
        // is_open_above needs the id that path_getpath has just written. Answering true skips this
        // entry and goes on with the next.
        if (isfolder && (path_getpath(of->folder, name, &inner) || is_open_above(item, inner)))
            return true;
        jdatatreeitem_append(item, new_item(x, name, isfolder, inner));
        return true;
    });
}

// Makes a new item at each call, because the items of an earlier view go with that view. Only the
// root is made here; fill adds what is below when it is opened.
jdatatreeitem* getrootitem(jdatatreetest* x) {
    char name[PATH_NAME_SIZE] = "";
    t_pathid around = 0;
    const t_pathid folder = path_getdefault();
    path_getname(folder, name, &around);
    return new_item(x, name, true, folder);
}

// --- What the tree asks

jdatatreetest* owner_of(const jdatatree* tree) {
    // The owner is the header of the box, so this cast holds only while box remains the first
    // member of jdatatreetest.
    return (jdatatreetest*)tree->owner;
}

void openclose(jdatatree* tree, jdatatreeitem* item, long open) {
    post("jdatatreetest: openclose callback for %s (%d)", item->name->name, (int)open);
    // Closing leaves the items where they are.
    if (open)
        fill(owner_of(tree), item);
}

void click(jdatatree*, jdatatreeitem* item, long x, long y) {
    post("jdatatreetest: click callback for %s (%d %d)", item->name->name, (int)x, (int)y);
}

void doubleclick(jdatatree*, jdatatreeitem* item, long x, long y) {
    post("jdatatreetest: dblclick callback for %s (%d %d)", item->name->name, (int)x, (int)y);
}

void select(jdatatree*, jdatatreeitem* item, long on) {
    post("jdatatreetest: select callback for %s (%d)", item->name->name, (int)on);
}

// Leaves text and length as they came, so the tree shows the item's name.
void text(jdatatree*, jdatatreeitem*, char**, long*) {
}

void gettextcolor(jdatatree*, jdatatreeitem* item, _jrgba* color) {
    post("jdatatreetest: gettextcolor callback for %s (%d)", item->name->name,
         (int)entry_of(item)->isfolder);
    // Other names keep the colour that was passed in.
    if (item->name == "child1"_sym)
        *color = {1, 0, 0, 0.5};
    else if (item->name == "child2"_sym)
        *color = {0, 0, 1, 0.5};
}

void gettextstyle(jdatatree*, jdatatreeitem* item, long* style, long* justification) {
    post("jdatatreetest: gettextstyle callback for %s (%d)", item->name->name,
         (int)entry_of(item)->isfolder);
    // Style 6 is 2 + 4, italic and underlined; 1 is bold. Other names keep what was passed in.
    if (item->name == "root"_sym) {
        *style = 1;
        *justification = 4;
    } else if (item->name == "child3"_sym) {
        *style = 6;
        *justification = 2;
    }
}

void subitems(jdatatree*, jdatatreeitem* item, char* has) {
    post("jdatatreetest: subitem callback for %s", item->name->name);
    *has = 0;
    // One visible entry is enough, so the function answers false at the first and the rest of the
    // folder isn't read. A folder with nothing but dot names stays at 0.
    if (entry_of(item)->isfolder)
        each_entry(entry_of(item)->folder, [=](const char*, bool) {
            *has = 1;
            return false;
        });
}

// --- The box

void newpatcherview(jdatatreetest* x, void* view) {
    // Leads back into this box: the tree sends "getrootitem" to its owner before this call
    // returns.
    jdatatree_patchervis(x->tree, view);
}

void freepatcherview(jdatatreetest* x, void*) {
    jdatatree_patcherinvis(x->tree);
}

void showroot(jdatatreetest* x, long on) {
    jdatatree_showroot(x->tree, on);
}

void paint(jdatatreetest*, void*) {
}

void* notify(jdatatreetest* x, symbol* name, symbol* message, void* sender, void* data) {
    // Only the end of a tree item is handled here; other notices belong to the box.
    if (message != "free"_sym || object_classname(sender) != "jdatatreeitem"_sym)
        return jbox_notify(&x->box, name, message, sender, data);
    auto* const item = (jdatatreeitem*)sender;
    object_detach_byptr(x, item);
    // From here on item->data points to nothing valid, so entry_of must not be used. The name is
    // in the item itself and can still be posted.
    x->entries->erase(item);
    post("jdatatreetest: free called for %s", item->name->name);
    return nullptr;
}

void jdatatreetest_free(jdatatreetest* x) {
    jpatcher_removeboxlistener(jbox_get_patcher(x), x);
    jbox_free(&x->box);
    if (x->tree)
        object_free(std::exchange(x->tree, nullptr));
    // The entries go after the tree, whose callbacks read them.
    delete x->entries;
}

void* jdatatreetest_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<jdatatreetest>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->out = outlet_new(x, nullptr);
    x->entries = new std::unordered_map<const jdatatreeitem*, entry>;
    x->tree = jdatatree_new();
    // Set before a view can open, since jdatatree_patchervis asks the owner for the root.
    x->tree->owner = &x->box.header;
    // The order is that of the fields in jdatatree_callbacks, where the style comes before the
    // colour.
    x->tree->callbacks = {openclose, click,        doubleclick,  select,
                          text,      gettextstyle, gettextcolor, subitems};
    facebox_ready(x, count, atoms);
    jpatcher_addboxlistener(jbox_get_patcher(x), x);
    return x;
}

} // namespace

void jdatatreetest_initclass() {
    zubclass* const c = boxclass_new<jdatatreetest>("jdatatreetest", jdatatreetest_new,
                                                    jdatatreetest_free, "0. 0. 200. 200.");
    // "getrootitem" is found by its name when a view opens, so it must stay as
    // jdatatree_patchervis spells it.
    class_addmessages(c, {
                             {"newpatcherview", (method)newpatcherview},
                             {"freepatcherview", (method)freepatcherview},
                             {"getrootitem", (method)getrootitem},
                             {"showroot", on_mainthread<showroot>, {ATYPE_LONG}},
                             {"paint", (method)paint},
                             {"notify", (method)notify},
                         });
    s_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
