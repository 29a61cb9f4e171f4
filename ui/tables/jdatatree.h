// A tree whose items ask their owner for everything: text, colour, style, whether there is more
// below. The owner is a box; it sets the callbacks that it has, shows the tree in "newpatcherview",
// and answers "getrootitem" then.
//
// What is shown belongs to the view on the screen: with it go the items. The owner hears "free" of
// each item that it is attached to.
#pragma once

#include "zub/jgraphics.h"

class DataTreeComponent;
class DataTreeItemComponent;
struct jdatatree;

struct jdatatreeitem {
    object header;
    void* obex;
    symbol* name;
    void* data; // the owner's
    DataTreeItemComponent* component;
};

// Those that are null leave things as they are: the item's name, black and plain at the left, and
// open to the items that are there.
struct jdatatree_callbacks {
    void (*openclose)(jdatatree*, jdatatreeitem*, long open);
    void (*click)(jdatatree*, jdatatreeitem*, long x, long y);
    void (*doubleclick)(jdatatree*, jdatatreeitem*, long x, long y);
    void (*select)(jdatatree*, jdatatreeitem*, long on);
    void (*text)(jdatatree*, jdatatreeitem*, char** text, long* length); // from sysmem_newptr
    // Style: 1 bold, 2 italic, 4 underlined.
    void (*textstyle)(jdatatree*, jdatatreeitem*, long* style, long* justification);
    void (*textcolor)(jdatatree*, jdatatreeitem*, _jrgba* color);
    void (*subitems)(jdatatree*, jdatatreeitem*, char* has);
};

struct jdatatree {
    object header;
    object* owner;
    jdatatreeitem* root;          // or null
    DataTreeComponent* component; // the newest, or null
    jdatatree_callbacks callbacks;
};

extern "C" {
jdatatree* jdatatree_new();
void jdatatree_patchervis(jdatatree* x, void* patcherview);
void jdatatree_patcherinvis(jdatatree* x);                     // its items go a moment later
void jdatatree_setrootitem(jdatatree* x, jdatatreeitem* item); // null: none
void jdatatree_showroot(jdatatree* x, long on);

jdatatreeitem* jdatatreeitem_new(symbol* name, void* data);
void jdatatreeitem_append(jdatatreeitem* parent, jdatatreeitem* item);
jdatatreeitem* jdatatreeitem_parent(const jdatatreeitem* item); // or null
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
