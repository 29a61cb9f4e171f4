// codebox: a box with program text in it. It keeps and shows the text; whoever runs it, the compile
// target, hears "compile", and tells of errors. Each view has an editor of its own.
#pragma once

#include "zub/jbox.h"

struct _dictionary;
struct _linklist;
struct codebox_views;

struct _codebox {
    _jbox box;
    symbol* syntax;
    int32_t margin;
    long insidebar;
    codebox_views* views;
    char* code; // as it was saved or set; typed text is in the editors. Or null
    object* compiletarget;
    _linklist* errors; // dictionaries, one for each annotation
    int8_t dirty;
    int8_t drawermode; // it fills a view that is a drawer
    int8_t forwardingwheel;
    int8_t fixedwidth;
    _jrgba textcolor;
    _jrgba bgcolor;
};

class CodeBoxComponent;
void codebox_typed(_codebox* x, CodeBoxComponent* where); // the user has changed the text there
void codebox_ends(_codebox* x, CodeBoxComponent* component);

void codebox_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
