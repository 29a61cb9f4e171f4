// Owners of "browser_images" and "browser_video": files to look at, by collection, as a grid of
// pictures or as a list.
#pragma once

#include "browser/windows/filebrowser/optionbox.h"
#include "browser/windows/filebrowser/owner.h"

struct mediakind {
    ownerclass what;
    const char* kind;
    const char* base; // the query for the tabs, up to its conditions
    const char* baseend;
    const char* files; // the query for a text, up to its conditions
    const char* filesend;
    const char* gridlabel;       // of the view with pictures
    const char* preference;      // whether built-in files are shown, too
    const char* preferencelabel; // translated
    int8_t* factorycontent;      // as the user left it in any panel
};

struct media_state {
    std::vector<symbol*> own, all; // collections with such files, without and with built-in ones
    OptionBox option;
    std::string query, name, details;
};

struct media_categoryowner {
    categoryowner base;
    media_state* state;
    const mediakind* what;
    collectionlife life;
    int8_t factorycontent;
};

// The class answers all that both have in common.
zubclass* mediaclass_new(const mediakind& what, categoryowner_creator make, method free, long size,
                         std::span<const messagerow> messages);
media_categoryowner* media_alloc(zubclass* c, const mediakind& what); // or null
void media_free(media_categoryowner* x);
void media_notify(media_categoryowner* x, symbol* name, symbol* message, void* sender, void* data);
void media_close(media_categoryowner* x);
void media_makedetails(media_categoryowner* x, _dictionary* result, const char** text, char* isnew);
// Whether the row is shown at all; fills in what is known about it.
bool media_filter(media_categoryowner* x, const char* const* fields, _dictionary* extra,
                  const char** name, _dictionary** metadata, symbol** kind);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
