#include "files/userfolders/preferencefolder.h"

#include "files/paths/replacetext.h"
#include "files/types/filetype.h"
#include "files/userfolders/settingsfile.h"
#include "files/userfolders/supportfolders.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "zub/atom.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/retired.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <string_view>

constexpr char DEFAULT_NAME[] = "Zub 8 Preferences";

long preferences_subpath(const char* name, t_pathid parent, long create, t_pathid* id) {
    *id = 0;
    if (!parent)
        return KERR_GENERIC;
    if (!path_getpath(parent, name, id))
        return KERR_NONE;
    return create ? path_createfolder(parent, name, id) : (long)KERR_GENERIC;
}

long preferences_path(const char* name, long create, t_pathid* id) {
    t_pathid support = 0;
    cocoa_utils_appsupportfolderpath(&support);
    if (!name || !*name)
        name = DEFAULT_NAME;
    if (!strcmp(name, DEFAULT_NAME))
        name = MAKER;
    long code = preferences_subpath(name, support, create, id);
    if (code && create && strcmp(name, MAKER)) {
        name = MAKER;
        code = preferences_subpath(name, support, create, id);
    }
    if (code || strcmp(name, MAKER))
        return code;
    const t_pathid maker = *id;
    t_pathid product = 0;
    code = preferences_subpath(path_userzubfoldername(), maker, create, &product);
    *id = 0;
    return code ? code : preferences_subpath("Settings", product, create, id);
}

long preferences_savefolder(const char* name, t_pathid* id) {
    main_thread_only();
    const long code = preferences_path(nullptr, 1, id);
    if (code)
        post_writeerror(name, code);
    return code;
}

binbuf* textpreferences_open() {
    main_thread_only();
    return binbuf_new();
}

static void insert(binbuf* buffer, std::initializer_list<const char*> before, const char* letters,
                   va_list values) {
    for (const char* word : before) {
        atom value{};
        atom_setsym(&value, gensym(word));
        binbuf_insq(buffer, 1, &value, 1, 0);
    }
    binbuf_valistinsert(buffer, letters, values);
}

void textpreferences_add(binbuf* buffer, const char* letters, ...) {
    main_thread_only();
    va_list values;
    va_start(values, letters);
    insert(buffer, {"zub"}, letters, values);
    va_end(values);
}

void textpreferences_addraw(binbuf* buffer, const char* letters, ...) {
    main_thread_only();
    va_list values;
    va_start(values, letters);
    insert(buffer, {}, letters, values);
    va_end(values);
}

void textpreferences_addoption(binbuf* buffer, const char* letters, ...) {
    main_thread_only();
    va_list values;
    va_start(values, letters);
    insert(buffer, {"zub", "setoption"}, letters, values);
    va_end(values);
}

void textpreferences_addrect(binbuf* buffer, const char* name, short x, short y, short width,
                             short height) {
    main_thread_only();
    binbuf_vinsert(buffer, "ssllll", gensym("zub"), gensym(name), x, y, width, height);
}

long textpreferences_close(binbuf* buffer, const char* name, t_pathid id) {
    main_thread_only();
    long code = KERR_GENERIC, size = 0;
    if (sysmem_handle text = sysmem_newhandle(0)) {
        bool created;
        code = binbuf_totext(buffer, text, &size);
        if (!code)
            code = sysmem_resizehandle(text, size);
        if (!code)
            code = replace_textfile(name, id, filetype("TEXT"), text, TEXT_LF, &created);
        sysmem_freehandle(text);
    }
    if (code)
        post_writeerror(name, code);
    object_free(buffer);
    return code;
}

long textpreferences_default() {
    bug("textprefernces_default: not longer supported");
    return KERR_GENERIC;
}

// Each line is a message. Whoever reads the file writes it anew without what is none.
static bool is_damaged(const char* name, t_pathid folder) {
    sysmem_handle text = nullptr;
    long size = 0;
    if (readtohandle(name, folder, &text, &size)) // no text at all
        return true;
    const Owned<_dictionary> lines(settings_lines({*text, (size_t)size}));
    sysmem_freehandle(text);
    return std::ranges::any_of(keys_of(lines.get()), [](const symbol* line) {
        return !std::string_view(line->name).ends_with(';');
    });
}

long textpreferences_read(const char* name, t_pathid id, long deflt) {
    main_thread_only();
    if (id)
        return 0;
    t_pathid folder = 0;
    long code = preferences_path(nullptr, 1, &folder);
    if (!code && !path_exists(folder, name))
        code = KERR_GENERIC;
    if (code)
        return deflt ? textpreferences_default() : code;
    if (is_damaged(name, folder))
        settings_keepdamaged(name, folder);
    const t_pathid before = path_getdefault();
    const long rules = loader_setdisablesetoldreadatom(1);
    primload(name, folder);
    loader_setdisablesetoldreadatom(rules);
    path_restoredefault(before);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
