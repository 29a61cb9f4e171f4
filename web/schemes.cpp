/*
 * Judges addresses by their text alone, with no lookup and no shared state. has_scheme is the base
 * of the tests; author_of ranks a page by its address, and may_lead weighs that rank against the
 * address the page wants to reach.
 */
#include "web/schemes.h"

#include <cctype>

static bool has_scheme(std::string_view url, std::string_view scheme) {
    // The colon must follow at once, so "zub" doesn't match "zubmessage:x". Only the address is
    // lowered: the scheme has to be passed in lower case.
    if (url.size() <= scheme.size() || url[scheme.size()] != ':')
        return false;
    for (size_t i = 0; i < scheme.size(); ++i)
        if (tolower((unsigned char)url[i]) != scheme[i])
            return false;
    return true;
}

bool is_page_link(std::string_view url) {
    return has_scheme(url, "zub") || has_scheme(url, "zubmessage");
}

bool is_local_address(std::string_view url) {
    if (has_scheme(url, "file") || has_scheme(url, "about")) // an empty frame of another page
        return true;
    if (!has_scheme(url, "http") && !has_scheme(url, "https"))
        return false;
    url.remove_prefix(url.find(':') + 1);
    if (!url.starts_with("//"))
        return false;
    url.remove_prefix(2);
    // A backslash ends the host too, since browsers read it as a slash in such addresses.
    std::string_view host = url.substr(0, url.find_first_of("/?#\\"));
    host.remove_prefix(host.rfind('@') + 1); // npos + 1 is 0
    if (host.starts_with('['))
        return host == "[::1]" || host.starts_with("[::1]:");
    host = host.substr(0, host.find(':'));
    return host == "localhost" || (host.starts_with("127.") &&
                                   host.find_first_not_of("0123456789.") == std::string_view::npos);
}

Author author_of(std::string_view url) {
    if (!is_local_address(url))
        return Author::web;
    return has_scheme(url, "http") || has_scheme(url, "https") ? Author::machine : Author::file;
}

bool may_lead(Author page, std::string_view url) {
    static constexpr struct {
        std::string_view scheme;
        bool fromWeb, fromMachine, fromFile;
    } roads[] = {
        {"zubmessage", true, true, true}, // out of the box
        {"zub", false, true, true},       // commands the program
        {"file", false, false, true},
        // The engines' own pages and views.
        {"chrome", false, false, false},
        {"devtools", false, false, false},
        {"view-source", false, false, false},
        {"resource", false, false, false},
        {"webkit", false, false, false},
    };
    // A scheme that isn't listed falls through to true. "file:" is open to Author::file alone, so
    // a page of a server on this machine gets false for it.
    for (const auto& each : roads)
        if (has_scheme(url, each.scheme))
            return page == Author::web       ? each.fromWeb
                   : page == Author::machine ? each.fromMachine
                                             : each.fromFile;
    return true; // to pages of servers
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
