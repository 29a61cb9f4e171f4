/*
 * Translates between the short addresses that patchers keep and the full ones that a page is
 * loaded from. Shortening takes an address apart into folder and name, and drops the folder only
 * if a search from the same box wouldn't lead to a different one. Completing runs that search and
 * writes the folder back. Both cut off the query and fragment before they decode a name, and
 * append them unchanged. Whatever can't be resolved is returned as it came.
 */
#include "web/addresses.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collective.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/symbol.h"

#include <cstring>

constexpr char s_scheme[] = "file://";
constexpr size_t s_schemelength = sizeof s_scheme - 1;

std::string cwebRemoveEscapeChars(const char* text) {
    const auto digit = [](char c) {
        return c >= '0' && c <= '9'                 ? c - '0'
               : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10
                                                    : -1;
    };
    std::string plain;
    // "%41" becomes 4 * 16 + 1 = 65, "A", while "%4" and "%zz" stay. At the end of the text the
    // first digit fails, so nothing behind the zero is read. The result isn't decoded again:
    // "%2541" gives "%41".
    for (; *text; ++text)
        if (*text == '%' && digit(text[1]) >= 0 && digit(text[2]) >= 0) {
            plain += char(digit(text[1]) * 16 + digit(text[2]));
            text += 2;
        } else {
            plain += *text;
        }
    return plain;
}

// The query and the fragment: they are no part of the file's name.
static std::string_view tail_of(std::string_view url) {
    // Without a query the view is empty but still points to the end of the address, which name_of
    // uses as the end of the path.
    return url.substr(std::min(url.find_first_of("?#"), url.size()));
}

static std::string name_of(const char* url) {
    const std::string path(url + s_schemelength, tail_of(url).data());
    return cwebRemoveEscapeChars(path.c_str());
}

static bool find_path(const std::string& path, char* name, t_pathid* folder) {
    return path.size() < PATH_NAME_SIZE && !path_frompathname(path.c_str(), folder, name) && *name;
}

// Of a file that was dropped, or is named as in a terminal.
static symbol* address_of_path(const char* path) {
    char name[PATH_NAME_SIZE], ondisk[PATH_NAME_SIZE];
    t_pathid folder = 0;
    const bool there =
        find_path(path, name, &folder) && !path_toabsolutesystempath(folder, name, ondisk);
    return gensym((s_scheme + (there ? escape_for_url(ondisk, false) : path)).c_str());
}

// As a page that was dropped where the patcher finds it, in its project for instance.
static bool is_found_by_name(void* box, const char* url) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    // A colon or slash means a full address or a path, which the caller treats otherwise.
    return *url && !strpbrk(url, ":/") &&
           find_page(box, (s_scheme + escape_for_url(url, false)).c_str(), name, &folder);
}

symbol* cweb_fileurl_removepath_insearchpath(void* box, symbol* url) {
    main_thread_only();
    // A path goes on through the steps below and may still be shortened; a name that is found is
    // finished at once.
    if (url && *url->name == '/')
        url = address_of_path(url->name);
    else if (url && is_found_by_name(box, url->name))
        return gensym((s_scheme + escape_for_url(url->name, false)).c_str());
    if (!url || strncmp(url->name, s_scheme, s_schemelength))
        return url;
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (!find_path(name_of(url->name), name, &folder))
        return url;
    void* const patcher = jpatcher_get_toppatcher(jbox_get_patcher(box));
    // Only a folder in the search path, or the one that the top patcher gives as its "vol", can be
    // found again without being named.
    if (!path_insearchpath(folder) &&
        (!patcher || object_attr_getlong(patcher, "vol"_sym) != folder))
        return url;
    const bool clear = !strpbrk(name, "%?#"); // what stands for itself is easier to read
    const std::string written = clear ? name : escape_for_url(name, false);
    // Made before the next search, which writes into name.
    const std::string portable = s_scheme + written;
    t_pathid other = 0;
    if (find_page(box, portable.c_str(), name, &other) && other != folder)
        return url; // the name alone means another file
    return gensym((portable + std::string(tail_of(url->name))).c_str());
}

bool find_page(void* box, const char* url, char* name, t_pathid* folder) {
    main_thread_only();
    if (strncmp(url, s_scheme, s_schemelength))
        return false;
    snprintf(name, PATH_NAME_SIZE, "%s", name_of(url).c_str());
    uint32_t type = 0;
    return !locatefile_forobject(box, name, folder, &type, nullptr, 0);
}

std::string complete_fileurl(void* box, const char* url) {
    char name[PATH_NAME_SIZE], path[PATH_NAME_SIZE];
    t_pathid folder = 0, named = 0;
    // The address is kept if nothing is found, or if it has a full path whose folder is the one
    // that the search found.
    if (!find_page(box, url, name, &folder) ||
        (url[s_schemelength] == '/' && find_path(name_of(url), path, &named) &&
         named == folder)) // else its project has a copy
        return url;
    if (folder > 0)
        folder = xpcoll_ondisk(name, folder);
    if (!folder || path_toabsolutesystempath(folder, name, path))
        return url;
    return (s_scheme + escape_for_url(path, false)).append(tail_of(url));
}

std::string escape_for_url(std::string_view text, bool isQuery) {
    std::string escaped;
    for (const char c : text) {
        // strchr also finds the zero that ends its list, hence the test of c. A space becomes
        // "%20", and "%" becomes "%25", so escaping twice changes the text again. The cast keeps
        // bytes above 127 at two digits.
        const bool plain = (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') ||
                           (c && strchr(isQuery ? "-_.!~*'();/?:@&=+$," : "-_.!~*'();/:@&=+$,", c));
        char code[4];
        snprintf(code, sizeof code, plain ? "%c" : "%%%02X", (unsigned char)c);
        escaped += code;
    }
    return escaped;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
