// fpic: shows a picture from a file, in its own size or scaled to the box. "read" takes another
// one.
#include "../boxes.h"
#include "../places.h"

#include <stdbool.h>
#include <string.h>

typedef struct fpic {
    _jbox box;
    symbol* pic;        // as it was named
    symbol* place;      // the name that also leads there from other patchers
    long autofit;       // scaled to the box
    long forceaspect;   // the box keeps the picture's proportions
    long embed;         // saved with the patcher
    sysmem_handle data; // the file's bytes, or null. One of the next two shows them
    t_jsurface* surface;
    t_jsvg* svg;
    double width, height; // of the picture
    filewatcher* watcher; // of its file, or null
    symbol* file;         // that was read, in this folder; or null
    t_pathid folder;
    sysmem_handle left; // an embedded picture that has no file, after another was chosen; or null
    symbol* leftname;
    bool leftbyhand; // somebody wants the other one in its place
} fpic;

static zubclass* fpic_class;

static void fpic_forget(fpic* x) {
    if (x->data)
        sysmem_freehandle(x->data);
    if (x->surface)
        jgraphics_surface_destroy(x->surface);
    if (x->svg)
        jsvg_destroy(x->svg);
    x->data = NULL;
    x->surface = NULL;
    x->svg = NULL;
    x->width = x->height = 0;
}

// Takes over the bytes of a file. False when they are no picture.
static bool fpic_take(fpic* x, sysmem_handle data) {
    fpic_forget(x);
    uint64_t size = sysmem_handlesize(data);
    static const char* const starts[] = {"\x89PNG", "\xff\xd8\xff", "GIF8"};
    for (int i = 0; i < 3 && !x->surface; ++i)
        if (size > 8 && !memcmp(*data, starts[i], strlen(starts[i])))
            x->surface = jgraphics_image_surface_create_from_filedata(*data, (long)size);
    if (x->surface) {
        x->width = (double)jgraphics_image_surface_get_width(x->surface);
        x->height = (double)jgraphics_image_surface_get_height(x->surface);
    } else if (!sysmem_nullterminatehandle(data)) {
        x->svg = jsvg_create_from_xmlstring(*data);
        sysmem_resizehandle(data, size);
        if (x->svg)
            jsvg_get_size(x->svg, &x->width, &x->height);
    }
    x->data = data;
    if (x->width > 0 && x->height > 0)
        return true;
    fpic_forget(x);
    return false;
}

// Whether it shows an embedded picture, while no file has this name.
static bool fpic_lacksfile(fpic* x, symbol* name) {
    char file[PATH_NAME_SIZE];
    t_pathid path;
    return x->embed && x->data && !places_findfile(x, name, file, &path);
}

// An embedded picture may be in no other place: it comes back with its name, as by undo.
static void fpic_leave(fpic* x) {
    if (!fpic_lacksfile(x, x->pic))
        return;
    if (x->left)
        sysmem_freehandle(x->left);
    x->left = x->data;
    x->leftname = x->pic;
    x->leftbyhand = jpatchercontroller_insideedit(jpatcher_get_controller(x->box.patcher));
    x->data = NULL;
}

static const char* last_name(const symbol* name) {
    const char* slash = strrchr(name->name, '/');
    return slash ? slash + 1 : name->name;
}

// The picture that was put aside, for the caller, when it has this name in any folder; or null.
static sysmem_handle fpic_comeback(fpic* x, const symbol* name) {
    bool same = x->left && !strcmp(last_name(name), last_name(x->leftname));
    sysmem_handle data = same ? x->left : NULL;
    if (data)
        x->left = NULL;
    return data;
}

// `back`: for want of a file, or null.
static void fpic_load(fpic* x, sysmem_handle back) {
    char name[PATH_NAME_SIZE];
    t_pathid path;
    sysfile* file = NULL;
    sysmem_handle data = NULL;
    fpic_forget(x);
    if (x->watcher)
        object_free(x->watcher);
    x->watcher = NULL;
    x->place = x->pic;
    x->file = NULL;
    if (*x->pic->name) {
        if (!places_findfile(x, x->pic, name, &path)) {
            if (!back || !fpic_take(x, back))
                object_error(x, "can't find the picture %s", x->pic->name);
            back = NULL;
        } else if (path_opensysfile(name, path, &file, SYSFILE_READ) ||
                   sysfile_readtohandle(file, &data))
            object_error(x, "can't read the picture %s", x->pic->name);
        else {
            x->place = places_lasting(x->pic, path, name, 0);
            if (!fpic_take(x, data))
                object_error(x, "%s is no picture", x->pic->name);
            x->file = gensym(name);
            x->folder = path;
        }
        if (file) {
            sysfile_close(file);
            x->watcher = filewatcher_new(x, path, name);
            if (x->watcher)
                filewatcher_start(x->watcher);
        }
    }
    if (back && !x->left)
        x->left = back;
    else if (back)
        sysmem_freehandle(back);
    if (x->box.state & jboxstate_ready)
        jbox_validaterects(&x->box);
    jbox_redraw(&x->box);
}

// Another program has written it. What is no picture, perhaps not yet, leaves the old one.
static void fpic_filechanged(fpic* x, const char* name, short path) {
    sysfile* file = NULL;
    sysmem_handle data = NULL;
    if (x->embed || path_opensysfile(name, path, &file, SYSFILE_READ))
        return;
    fpic before = *x;
    x->data = NULL;
    x->surface = NULL;
    x->svg = NULL;
    if (!sysfile_readtohandle(file, &data) && fpic_take(x, data)) {
        fpic_forget(&before);
        jbox_validaterects(&x->box);
        jbox_redraw(&x->box);
    } else {
        x->data = before.data;
        x->surface = before.surface;
        x->svg = before.svg;
        x->width = before.width;
        x->height = before.height;
    }
    sysfile_close(file);
}

// Files have been moved, or others are found by their names now. What isn't found any more stays.
static void fpic_updatepath(fpic* x) {
    char name[PATH_NAME_SIZE];
    t_pathid path;
    if (*x->pic->name && !(x->embed && x->data) && places_findfile(x, x->pic, name, &path) &&
        (path != x->folder || gensym(name) != x->file))
        fpic_load(x, NULL);
}

static void fpic_dosetpic(fpic* x, symbol* name, long argc, atom* argv) {
    if (!strcmp(last_name(name), last_name(x->pic)) && fpic_lacksfile(x, name)) {
        x->pic = x->place = name; // it shows that already
        return;
    }
    sysmem_handle back = fpic_comeback(x, name); // the one that is shown may take its place
    fpic_leave(x);
    x->pic = name;
    if (x->box.state & jboxstate_ready)
        fpic_load(x, back);
    else
        x->left = back;
}

static long fpic_setpic(fpic* x, void* attribute, long count, atom* atoms) {
    symbol* name = count > 0 ? atom_getsym(atoms) : gensym("");
    defer(x, (method)fpic_dosetpic, name, 0, NULL);
    return KERR_NONE;
}

// What the inspector offers.
static void fpic_filetypes(fpic* x, long* count, uint32_t** types, char* allocated) {
    jgraphics_getfiletypes(count, (const uint32_t**)types);
    *allocated = 0;
}

static void fpic_doread(fpic* x, symbol* name, long argc, atom* argv) {
    if (!name || !*name->name) {
        char file[FILE_NAME_SIZE] = "", whole[PATH_NAME_SIZE];
        t_pathid path;
        uint32_t type;
        const uint32_t* types;
        long count;
        jgraphics_getfiletypes(&count, &types);
        eventcontext_watch(x);
        short cancelled = open_dialog(file, &path, &type, types, (short)count);
        if (!eventcontext_unwatch() || cancelled || path_topathname(path, file, whole))
            return;
        name = gensym(whole);
        object_method(x, gensym("editedbyhand"));
        sysmem_handle before = x->left;
        object_attr_setsym(x, gensym("pic"), name);
        x->leftbyhand |= x->left != before;
        return;
    }
    object_attr_setsym(x, gensym("pic"), name);
}

static void fpic_read(fpic* x, symbol* name) {
    defer(x, (method)fpic_doread, name, 0, NULL);
}

// --- Looks

// Where a picture would be, with its name when it is missing.
static void fpic_paintempty(fpic* x, t_jgraphics* g, const _rect* r) {
    _jrgba line = {0.5, 0.5, 0.5, 1}, faint = line;
    jcolor_getcolor(gensym("inspector_headerline"), &line, NULL);
    jcolor_getcolor(gensym("toolbar_disabled_active"), &faint, NULL);
    jgraphics_set_source_jrgba(g, &line);
    jgraphics_set_line_width(g, 1);
    jgraphics_rectangle(g, 0.5, 0.5, r->width - 1, r->height - 1);
    jgraphics_stroke(g);
    t_jfont* font = jbox_createfont(x);
    t_jtextlayout* layout = jtextlayout_create();
    jtextlayout_set(layout, x->pic->name, font, 4, 4, r->width - 8, r->height - 8, 4 | 32, 0);
    jtextlayout_settextcolor(layout, &faint);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

static void fpic_paint(fpic* x, void* view) {
    t_jgraphics* g = patcherview_get_jgraphics(view);
    _rect r;
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    r.x = r.y = 0;
    if (!x->data) {
        fpic_paintempty(x, g, &r);
        return;
    }
    _rect to = x->autofit ? r : (_rect){0, 0, x->width, x->height};
    jgraphics_save(g);
    jgraphics_clip(g, 0, 0, r.width, r.height);
    if (x->surface)
        jgraphics_image_surface_draw(g, x->surface, (_rect){0, 0, x->width, x->height}, to);
    else
        jgraphics_draw_jsvg(g, x->svg, &to, 1, 1);
    jgraphics_restore(g);
}

// The side that the user moves decides. Not 0: other limits hold, too.
static long fpic_oksize(fpic* x, _rect* rect, symbol* name) {
    if (!x->forceaspect || x->width <= 0 || x->height <= 0)
        return 1;
    _rect now = {0};
    jbox_getrect(&x->box, name, &now);
    if (rect->width == now.width && rect->height != now.height)
        rect->width = rect->height * x->width / x->height;
    else
        rect->height = rect->width * x->height / x->width;
    return 1;
}

static void fpic_fit(fpic* x, symbol* selector, long argc, atom* argv) {
    jbox_validaterects(&x->box);
}

static long fpic_setforceaspect(fpic* x, void* attribute, long count, atom* atoms) {
    x->forceaspect = count > 0 && atom_getlong(atoms);
    if (x->forceaspect && x->box.state & jboxstate_ready)
        defer(x, (method)fpic_fit, NULL, 0, NULL);
    return KERR_NONE;
}

static void fpic_assist(fpic* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, "\"read\" and the Name of a Picture", 512);
}

// --- Files

static void append_bytes(_dictionary* d, const char* key, sysmem_handle data) {
    char* text;
    int32_t length;
    if (!data || b64_encode_nonl(*data, (long)sysmem_handlesize(data), &text, &length))
        return;
    dictionary_appendstring(d, gensym(key), text);
    sysmem_freeptr(text);
}

static void fpic_jsave(fpic* x, _dictionary* d) {
    if (*x->pic->name)
        dictionary_appendsym(d, gensym("pic"), jpatcher_savename(x->place));
    else
        dictionary_deleteentry(d, gensym("pic"));
    if (!x->embed)
        return;
    append_bytes(d, "data", x->data);
    // Messages may ask for it again, and undo, which files don't hold.
    if (x->left && !(x->leftbyhand && jpatcher_getsavefolder())) {
        append_bytes(d, "leftdata", x->left);
        dictionary_appendsym(d, gensym("leftpic"), x->leftname);
        if (x->leftbyhand)
            dictionary_appendlong(d, gensym("leftbyhand"), 1);
    }
}

static void fpic_fileusage(fpic* x, void* collector) {
    if (*x->place->name && !(x->embed && x->data))
        fileusage_addfile(collector, 0, x->place->name, 0);
}

// A new handle, or null.
static sysmem_handle bytes_in(_dictionary* d, const char* key) {
    const char* text;
    void* bytes = NULL;
    int32_t count = 0;
    if (dictionary_getstring(d, gensym(key), &text) || !*text ||
        b64_unencode_nonl(text, (long)strlen(text), &bytes, &count))
        return NULL;
    sysmem_handle data = count > 0 ? sysmem_newhandle((uint64_t)count) : NULL;
    if (data)
        memcpy(*data, bytes, (size_t)count);
    sysmem_freeptr(bytes);
    return data;
}

static bool fpic_restore(fpic* x, _dictionary* d) {
    if (!dictionary_getsym(d, gensym("leftpic"), &x->leftname))
        x->left = bytes_in(d, "leftdata");
    x->leftbyhand = dictionary_hasentry(d, gensym("leftbyhand"));
    sysmem_handle data = bytes_in(d, "data");
    return data && fpic_take(x, data);
}

// A line of an old text file: x, y, width, height and the file.
static long fpic_stdargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    box_rectargs(d, name, argc, argv);
    for (long i = 4; i < argc; ++i)
        if (argv[i].type == ATYPE_SYM)
            dictionary_appendsym(d, gensym("pic"), argv[i].value.as_sym);
    return 0;
}

static void fpic_free(fpic* x) {
    if (x->watcher)
        object_free(x->watcher);
    jbox_free(&x->box);
    fpic_forget(x);
    if (x->left)
        sysmem_freehandle(x->left);
}

static void* fpic_new(symbol* name, long argc, atom* argv) {
    fpic* x = box_create(fpic_class, boxflag_growboth, argc, argv);
    if (!x)
        return NULL;
    x->pic = gensym("");
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    x->place = x->pic;
    if (!fpic_restore(x, d))
        fpic_load(x, NULL);
    jbox_ready(&x->box);
    return x;
}

static void fpic_addswitch(zubclass* c, const char* name, const char* label, method set,
                           long offset) {
    class_addattr(c, attr_offset_new(name, gensym("long"), 0, NULL, set, offset));
    class_attr_addattr_format(c, name, "label", gensym("symbol"), 0, "z", label);
    class_attr_addattr_parse(c, name, "category", gensym("symbol"), 0, "Appearance");
    class_attr_addattr_parse(c, name, "style", gensym("symbol"), 0, "onoff");
    class_attr_addattr_parse(c, name, "default", gensym("long"), 0, "0");
    class_attr_addattr_parse(c, name, "save", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, name, "paint", gensym("long"), 0, "1");
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("fpic", (method)fpic_new, (method)fpic_free, sizeof(fpic), 0,
                               "0. 0. 100. 100.");
    class_addattr(c, attr_offset_new("pic", gensym("symbol"), 0, NULL, (method)fpic_setpic,
                                     offsetof(fpic, pic)));
    class_attr_addattr_parse(c, "pic", "label", gensym("symbol"), 0, "\"Picture File\"");
    class_attr_addattr_parse(c, "pic", "category", gensym("symbol"), 0, "Appearance");
    class_attr_addattr_parse(c, "pic", "style", gensym("symbol"), 0, "file");
    class_attr_addattr_parse(c, "pic", "filetypemessage", gensym("symbol"), 0, "filetypes");
    class_attr_addattr_parse(c, "pic", "save", gensym("long"), 0, "1");
    fpic_addswitch(c, "autofit", "Scale Picture to Box", NULL, offsetof(fpic, autofit));
    fpic_addswitch(c, "forceaspect", "Keep Proportions", (method)fpic_setforceaspect,
                   offsetof(fpic, forceaspect));
    fpic_addswitch(c, "embed", "Save Picture With Patcher", NULL, offsetof(fpic, embed));

    class_addmethod(c, (method)fpic_read, "read", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)fpic_filetypes, "filetypes", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_oksize, "oksize", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_jsave, "jsave", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_filechanged, "filechanged", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_updatepath, "updatepath", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)fpic_stdargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    fpic_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
