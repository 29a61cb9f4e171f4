/*
 * Describes boxes as a snippet's dictionary and decides whether a dragged snippet may land in a
 * patcher. The description goes through the boxes once, gathers their classes and the tags that
 * these imply, and then adds a picture or a placeholder. Name, tags and description that are there
 * already stay, while type, objects and image are written anew. For a drag, the type in the file
 * is compared with the patcher's class name space, and the drop hands the file to the patcher's
 * controller to paste.
 */
#include "patcher/saving/snippets.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "patcher/windowcalls.h"
#include "system/timerthread.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace {

// The separator comes only once there is text: "midi" and "audio" give "midi, audio", and no words
// give an empty text.
std::string joined(const std::vector<std::string_view>& words) {
    std::string text;
    for (const std::string_view word : words)
        text += (text.empty() ? "" : ", ") + std::string(word);
    return text;
}

bool has_text(_dictionary* info, symbol* key) {
    const char* text = nullptr;
    return !dictionary_getstring(info, key, &text) && text;
}

// Asks the topmost patcher, so a box deep in a subpatcher still names the document: its file name
// first, then its name, skipping what is null or empty. A file "song" gives "Untitled Snippet
// (from song)".
std::string name_for(_jpatcher* patcher) {
    const auto* const top = (const _jpatcher*)jpatcher_get_toppatcher(patcher);
    for (const symbol* name : {top->filename, top->name})
        if (name && *name->name)
            return std::string("Untitled Snippet (from ") + name->name + ")";
    return "Untitled Snippet (from untitled patcher)";
}

// Which marks the classes of the objects set, in the order in which tags are written.
struct Marks {
    bool midi, javascript, java, audio, video, opengl, tnk, fexo;

    // Marks only add up over the objects and are never cleared here, so the order of the objects
    // doesn't matter, and one object may set several.
    void add(void* object) {
        const std::string_view name = object_classname(object)->name;
        const auto within = [=](const char* text) { return name.find(text) != name.npos; };
        const bool graphics = name.starts_with("vbl.gl.");
        // An object counts as midi when it answers either of these messages, whatever its name, or
        // when its name contains "midi".
        midi |= zgetfn(object, "inportdeleted"_sym) || zgetfn(object, "outportdeleted"_sym) ||
                within("midi");
        javascript |= name.starts_with("js");
        java |= name.starts_with("zbj");
        audio |= within("~");
        opengl |= graphics;
        // Names with "vbl.gl." begin with "vbl." too, so they are excluded here: "vbl.gl.x" is
        // tagged opengl alone, "vbl.x" video.
        video |= !graphics && name.starts_with("vbl.");
        tnk |= name.starts_with("rondo.");
        fexo |= object_attr_get(object, "fexo"_sym) != nullptr;
    }

    std::vector<std::string_view> names() const {
        const std::pair<bool, const char*> all[] = {
            {midi, "midi"},   {javascript, "javascript"}, {java, "java"}, {audio, "audio"},
            {video, "video"}, {opengl, "opengl"},         {tnk, "tnk"},   {fexo, "fexo"},
        };
        std::vector<std::string_view> result;
        for (const auto& [set, name] : all)
            if (set)
                result.push_back(name);
        return result;
    }
};

// What generates code from the boxes, by their class name space; null for plain patchers.
const char* code_type(const symbol* name_space) {
    // Symbols are unique, so comparing their addresses is enough.
    return name_space == "dsp.fexo"_sym   ? "fexoaudio"
           : name_space == "vbl.fexo"_sym ? "fexovurble"
           : name_space == "krev"_sym     ? "krev"
                                          : nullptr;
}

// Draws a pale rounded square with a margin of 8 on each side, so 240 of the 256 wide. Null when
// no surface could be made; if only the drawing context fails, the surface comes back empty.
t_jsurface* placeholder() {
    constexpr long size = 256;
    t_jsurface* const surface = jgraphics_image_surface_create(0, size, size);
    t_jgraphics* const g = surface ? jgraphics_create(surface) : nullptr;
    if (g) {
        jgraphics_set_source_rgba(g, 0.5, 0.5, 0.5, 0.25);
        jgraphics_rectangle_rounded(g, 8, 8, size - 16, size - 16, 24, 24);
        jgraphics_fill(g);
        jgraphics_destroy(g);
    }
    return surface;
}

// Takes the surface over, which may be null, and destroys it whether or not writing succeeds.
// False tells the caller that no image was added.
bool append_picture(_dictionary* info, t_jsurface* surface) {
    char* text = nullptr;
    long length = 0;
    const bool made =
        surface && !jgraphics_write_image_surface_to_base64(surface, 0, &text, &length) && text;
    if (made)
        dictionary_appendstring(info, "image"_sym, text);
    // The text is freed even when writing reported an error, as it may have been allocated before
    // that.
    if (text)
        sysmem_freeptr(text);
    if (surface)
        jgraphics_surface_destroy(surface);
    return made;
}

// Goes from the tail to the head, so the boxes come in the reverse order of the patcher's list.
std::vector<atom> boxes_of(const _jpatcher* patcher) {
    std::vector<atom> boxes;
    for (const linklistelem* e = patcher->boxes->tail; e; e = e->prev)
        atom_setobj(&boxes.emplace_back(), e->thing);
    return boxes;
}

} // namespace

long jpatcher_getsnippetinfo(void* x, void* view, _dictionary* info, long count, atom* atoms) {
    main_thread_only();
    auto* const patcher = (_jpatcher*)x;
    if (!patcher || !info)
        return KERR_INVALID_PTR;
    // This may still be null for a patcher without a window; then the placeholder stands in for
    // the picture.
    if (!view)
        view = jpatcher_get_firstview(patcher);
    // A null array or a count below 1 means the whole patcher.
    const std::vector<atom> boxes =
        atoms && count > 0 ? std::vector<atom>(atoms, atoms + count) : boxes_of(patcher);

    if (!has_text(info, "name"_sym))
        dictionary_appendstring(info, "name"_sym, name_for(patcher).c_str());
    const symbol* const name_space = object_attr_getsym(patcher, "classnamespace"_sym);
    // A dictionary that is passed in again may hold an older type. A plain patcher therefore
    // deletes the entry instead of leaving it.
    const char* const type = code_type(name_space);
    if (type)
        dictionary_appendstring(info, "type"_sym, type);
    else if (name_space == "box"_sym)
        dictionary_deleteentry(info, "type"_sym);
    else
        post("unknown class name space %s", name_space->name);

    std::vector<std::string_view> classes;
    std::vector<void*> shown;
    // The braces set all marks to false, which add() needs, as it only ever sets them.
    Marks marks{};
    for (const atom& each : boxes) {
        auto* const box = (_jbox*)atom_getobj(&each);
        void* const object = box ? jbox_get_object(box) : nullptr;
        if (!object)
            continue;
        // Each box with an object is pictured, even when its class is known already: two of one
        // class give two in the picture, but one name in "objects".
        shown.push_back(box);
        const std::string_view name = object_classname(object)->name;
        if (name.empty() || std::find(classes.begin(), classes.end(), name) != classes.end())
            continue;
        classes.push_back(name);
        marks.add(object);
    }
    dictionary_appendstring(info, "objects"_sym, joined(classes).c_str());
    // The type follows the marks as the last tag: audio boxes in a "dsp.fexo" patcher can give
    // "audio, fexoaudio".
    if (!has_text(info, "tags"_sym)) {
        std::vector<std::string_view> tags = marks.names();
        if (type)
            tags.push_back(type);
        dictionary_appendstring(info, "tags"_sym, joined(tags).c_str());
    }
    if (!has_text(info, "description"_sym)) {
        // Stays zero when there are no boxes, which gives "0 x 0, containing 0 objects".
        _rect span{};
        if (!boxes.empty())
            jpatcher_boxspan(patcher, view, (long)boxes.size(), boxes.data(), &span);
        // The casts cut fractions off: a span of 120.7 by 45.2 with three boxes gives "120 x 45,
        // containing 3 objects". The count is that of the boxes passed in, even of those without
        // an object.
        const std::string text = std::to_string((int)span.width) + " x " +
                                 std::to_string((int)span.height) + ", containing " +
                                 std::to_string(boxes.size()) +
                                 (boxes.size() == 1 ? " object" : " objects");
        dictionary_appendstring(info, "description"_sym, text.c_str());
    }
    t_jsurface* const picture = view && !shown.empty()
                                    ? g_windows.patcherview_getexportimagesurface_ex(
                                          view, 72, (long)shown.size(), shown.data(), 0, 0, nullptr)
                                    : nullptr;
    // A missing picture and one that can't be encoded end the same way, with the placeholder.
    if (!append_picture(info, picture))
        append_picture(info, placeholder());
    return KERR_NONE;
}

// --- Dropped files

namespace {

// What its boxes are written for: an empty text for any patcher, null when the file isn't a
// snippet.
const symbol* written_for(const char* filename) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    const uint32_t wanted = TYPE_SNIPPET;
    _dictionary* file = nullptr;
    // The lookup takes a writable name, so it gets a copy, cut to the buffer's size.
    strncpy_zero(name, filename, sizeof(name));
    if (locatefile_extended(name, &folder, &type, &wanted, 1) ||
        dictionary_read(name, folder, &file) || !file)
        return nullptr;
    const symbol* result = nullptr;
    if (_dictionary* const info =
            dictionary_in(dictionary_in(file, "patcher"_sym), "snippetinfo"_sym)) {
        const char* text = nullptr;
        dictionary_getstring(info, "type"_sym, &text);
        // The text belongs to the file's dictionary, so it must become a symbol before that is
        // freed. A snippet without a type gives the empty symbol, which differs from null.
        result = gensym(text ? text : "");
    }
    object_free(file);
    return result;
}

} // namespace

long jpatcher_wantsdrag_snippet(void* patcher, _jdrag* drag) {
    main_thread_only();
    // The mouse asks at each move, and the file may change: it is read once a second.
    static struct {
        std::string name;
        double read;
        const symbol* type;
    } last;
    const double now = steady_time();
    const std::string name = jdrag_getitemstring(drag, 0, 0, 0);
    if (name.empty())
        return 0;
    // Another name is read at once, the same one again after more than 1000 ms. A null type is
    // kept as well, so a file that is no snippet isn't read at each move either.
    if (last.name != name || now - last.read > 1000)
        last = {name, now, written_for(name.c_str())};
    if (!last.type)
        return 0;
    const symbol* const name_space = object_attr_getsym(patcher, "classnamespace"_sym);
    const char* const code = code_type(name_space);
    const bool fexo = name_space == "dsp.fexo"_sym || name_space == "vbl.fexo"_sym;
    // A fexo patcher takes only its own type: "dsp.fexo" takes "fexoaudio", but neither
    // "fexovurble" nor an untyped snippet. Other patchers take whatever doesn't begin with "fexo".
    // code is never null in the first case, as both name spaces have a type.
    return fexo ? !strcmp(last.type->name, code) : strncmp(last.type->name, "fexo", 4) != 0;
}

long jpatcher_snippet_drop(void* patcher, _jdrag* drag, long, void* view, const char* file) {
    main_thread_only();
    // Only a name with a folder in it is taken as a path to paste from.
    if (!strchr(file, '/'))
        return KERR_GENERIC;
    constexpr double above = 10; // the mouse
    double x = 0, y = 0;
    jdrag_getlocation(drag, view, &x, &y);
    void* const controller = jpatcher_get_controller(patcher);
    // The controller pastes with regard to this view only during the call; it is cleared again
    // below.
    jpatchercontroller_setpatcherview(controller, view);
    // Pasting runs the code of new objects, which may free the patcher and its controller with it.
    // walked is asked before the controller is touched again.
    const WalkedPatcher walked((_jpatcher*)patcher);
    const long result =
        jpatchercontroller_pastefileat(controller, file, (void*)"drag"_sym, x - above, y - above);
    if (walked.there())
        jpatchercontroller_setpatcherview(controller, nullptr);
    return result;
}

// An address of the web is no box.

void jpatcher_drag_url(void*, _jdrag*, long) {
}

long jpatcher_wantsdrag_url(void*, _jdrag*, long, void*) {
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
