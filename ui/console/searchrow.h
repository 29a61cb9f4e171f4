// A row above the console's list that says what is shown: "Class is print". It consists of ordinary
// boxes in the console's patcher.
#pragma once

#include "zub/atom.h"
#include "zub/jbox.h"

#include <string>

struct _zubwindowcontroller;

enum criterion {
    CRITERION_CLASS = 1,
    CRITERION_PATCHER = 2,
    CRITERION_OBJECT = 3,
    CRITERION_DEVICE = 4,
};

enum searchbox {
    SEARCH_CRITERIONCLICK,
    SEARCH_CRITERIONLABEL,
    SEARCH_ISLABEL,
    SEARCH_VALUECLICK,
    SEARCH_VALUELABEL,
    SEARCH_MINUSCLICK,
    SEARCH_MINUSICON,
    SEARCH_PLUSCLICK,
    SEARCH_PLUSICON,
    SEARCH_LINE,
    SEARCH_PANEL,
    SEARCH_BOXES
};

struct _searchrow {
    object header;
    void* obex;
    _jbox* boxes[SEARCH_BOXES];
    int64_t criterion;
    atom value;           // -1: any; else a class name, or an object only to be compared
    std::string* name;    // of that object
    int8_t followsactive; // it is the patcher in front
    _zubwindowcontroller* controller;
};

constexpr int searchrow_height = 30;

extern "C" void searchrow_initclass();

_searchrow* searchrow_new(_zubwindowcontroller* controller);
void searchrow_freeobjects(_searchrow* x); // its boxes
void searchrow_resized(_searchrow* x);     // lays them out
void searchrow_update(_searchrow* x);      // after another criterion or value
void searchrow_setvalue(_searchrow* x, long criterion, void* object);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
