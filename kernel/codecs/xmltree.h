// Documents in XML.
#pragma once

#include "zub/xmltree.h"

extern "C" {
void xmltree_init();

// For linklist_findfirst: whether a node has this name.
long xmltree_attr_symcompare(const xmltree_node* x, const symbol* name);
long xmltree_element_symcompare(const xmltree_node* x, const symbol* name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
