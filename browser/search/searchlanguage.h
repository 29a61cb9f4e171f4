// Compiles a search text's tokens into the condition of a SELECT over the index of files
// (browser/search/filedatabase.h). Main thread.
//
// A word finds files and objects whose names, tags or descriptions have it. These keys ask for
// more:
//
//     kind:audio        what it is: object, patcher, audio, video, image, snippet, code, text...
//     package:Drums     in a package; package:NULL in none
//     name:, tag:, text:, path:
//     before:2019-3-5   changed before, or after:
//     recent:true       among the files opened last
//     lastadded:20      the newest ones that didn't come with the program
//     collection:Loud   what a collection holds; Loud@user, Loud@velloc or Loud@a package
//     factory:true      also the program's own files, which are left out unless the text says where
#pragma once

#include "zub/linklist.h"

#include <cstdint>
#include <string>

struct _searchterm_token;

struct t_unibrowser_queryinfo {
    t_unibrowser_queryinfo(_linklist* tokensToCompile, bool isScoped)
        : tokens(tokensToCompile), scoped(isScoped) {}

    std::string querystring() const;
    // Hands the order and the limit to the query around this one, which keeps its own, and tells it
    // whether this one is scoped.
    void passto(t_unibrowser_queryinfo& outer);

    _linklist* tokens; // the caller's
    std::string head;  // up to the condition
    std::string condition;
    std::string orderby;
    bool scoped; // the text says where to search
    int32_t limit = 0;
    bool has_or = false; // the condition has one outside of all parentheses
};

extern "C" {
// Append to the condition, 0 when there is something. The key is for tokens without one and may be
// null. The first one also leaves out the program's files unless the query is scoped.
long unibrowser_search_parse(t_unibrowser_queryinfo* query, const char* key);
long unibrowser_search_parse_do(t_unibrowser_queryinfo* query, const char* key);

// "2019/3/5" becomes "2019-03-05". Numbers keep their order, so the year has to come first. -1
// when there aren't three.
long unibrowser_search_fixdate(_searchterm_token* token);
}

extern const char* const documentation_kinds; // a list for IN

const std::string& unibrowser_search_factory_query(); // made once
std::string unibrowser_search_recentfiles_to_string();
// Empty when there is no such collection, or nothing in it.
std::string unibrowser_search_collection_contents_to_string(const char* reference,
                                                            t_unibrowser_queryinfo& query);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
