/*
 * Takes apart links that a page follows and turns them into messages. follow_page_link picks the
 * road: a search in the reference makes the box load its page again with a query, while other
 * links are split into atoms and go to the box's outlet or to the program. Nothing is kept between
 * calls.
 */
#include "web/pagelinks.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "web/addresses.h"
#include "zub/atom.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <juce_core/juce_core.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

// --- Messages

static void make_atom(atom* made, const std::string& text) {
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    // A lone "-" or "." stays a symbol, as do "1.2.3", "1e5" and "5-3". "-12" becomes an integer
    // and "0.5" a float.
    bool number = !text.empty() && (text.size() > 1 || is_digit(text[0]));
    int periods = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        periods += text[i] == '.';
        number = number && (is_digit(text[i]) || text[i] == '.' || (text[i] == '-' && !i));
    }
    if (!number || periods > 1)
        atom_setsym(made, gensym(text.c_str()));
    else if (periods)
        atom_setfloat(made, strtod(text.c_str(), nullptr));
    else
        atom_setlong(made, strtol(text.c_str(), nullptr, 10));
}

static std::vector<atom> split_path(std::string_view path) {
    std::vector<atom> atoms;
    std::string part;
    const auto end_part = [&] {
        // Unescaped only after the path has been cut, so an escaped slash doesn't divide:
        // "a%2Fb/1" gives the symbol "a/b" and the number 1.
        make_atom(&atoms.emplace_back(), juce::URL::removeEscapeChars(
                                             juce::String::fromUTF8(part.data(), (int)part.size()))
                                             .toStdString());
        part.clear();
    };
    // A slash at the very start or behind a backslash belongs to its part, and the backslash stays
    // in the text. "/a/b" gives "/a" and "b"; "a//b" has an empty symbol in the middle.
    const auto ends = [&](size_t i) { return i && path[i] == '/' && path[i - 1] != '\\'; };
    for (size_t i = 0; i < path.size(); ++i)
        if (ends(i))
            end_part();
        else
            part += path[i];
    // A slash at the end adds no empty part: "note/60/" gives the same two atoms as "note/60".
    if (!path.empty() && !ends(path.size() - 1))
        end_part();
    return atoms;
}

void rudi_dozubmessage(outlet* outlet, const char* scheme, const char* path) {
    main_thread_only();
    std::vector<atom> atoms = split_path(path);
    // The outlet takes the count as a short, which a longer list would overflow.
    if (atoms.size() > INT16_MAX)
        return error("message too long: %zu atoms", atoms.size());
    if (!strcmp(scheme, "zubmessage")) {
        outlet_anything(outlet, "zubmessage"_sym, (short)atoms.size(), atoms.data());
    } else if (void* const program = atoms.empty() ? nullptr : "zub"_sym->thing) {
        // The first part names the message and the rest are its arguments. A number in its place
        // gives the empty symbol as selector.
        symbol* const selector = atoms[0].type == ATYPE_SYM ? atom_getsym(atoms.data()) : ps_;
        object_method_typed(program, selector, (long)atoms.size() - 1, atoms.data() + 1, nullptr);
    }
}

// --- Searches in the reference

// A name that is new to this run, and reads as a word: "ubdfj".
static std::string name_results() {
    std::string name = symbol_unique()->name;
    // Each digit becomes the letter that lies as far behind "a": "u1359" turns into "ubdfj".
    for (char& c : name)
        if (c >= '0' && c <= '9')
            c = char('a' + c - '0');
    return name + ".json";
}

void rudi_dorefwindowsearch(void* box, const char* pageurl, const char* path) {
    main_thread_only();
    const char* const slash = strrchr(path, '/');
    char folder[PATH_NAME_SIZE];
    if (!slash || path_toabsolutesystempath(path_tempfolder(), "", folder))
        return;
    const std::filesystem::path results = std::filesystem::path(folder) / name_results();
    std::string url = pageurl;
    // Cuts off the query of an earlier search, so that queries don't pile up. When there is none,
    // find gives npos and the whole address stays.
    url.resize(std::min(url.size(), url.find("?search_results")));
    constexpr std::string_view scheme = "file://";
    const size_t file = url.find(scheme);
    if (file == std::string::npos)
        return;
    const std::string page = cwebRemoveEscapeChars(url.c_str() + file + scheme.size());
    char name[PATH_NAME_SIZE];
    t_pathid place = 0;
    // Reuses folder for the page's own folder; results has its copy of the temporary one by now.
    if (page.size() >= PATH_NAME_SIZE || path_frompathname(page.c_str(), &place, name) ||
        path_toabsolutesystempath(place, "", folder))
        return error("could not rewrite URL for search");
    // From /home/docs to /tmp/ubdfj.json this is "../../tmp/ubdfj.json". A file below the page's
    // folder gets "./" in front.
    std::string relative = results.lexically_relative(folder).string();
    if (!relative.starts_with("../"))
        relative = "./" + relative;
    url += "?search_results=" + escape_for_url(relative, true) +
           "&query=" + escape_for_url(slash + 1, true);
    atom address;
    atom_setsym(&address, gensym(url.c_str()));
    object_method_typed(box, "read"_sym, 1, &address, nullptr);
}

void follow_page_link(void* box, outlet* outlet, const char* pageurl, const char* scheme,
                      const char* path) {
    if (!strcmp(scheme, "zub") && strstr(path, "db.refwindowsearch"))
        rudi_dorefwindowsearch(box, pageurl, path);
    else
        rudi_dozubmessage(outlet, scheme, path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
