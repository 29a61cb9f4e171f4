// "browser_video": films. The owner also gives the grid their pictures: a frame of each, kept in
// the cache folder, and one film at a time that plays in its tile.
#include "browser/windows/filebrowser/clipview.h"
#include "browser/windows/filebrowser/media.h"
#include "browser/windows/filebrowser/owners.h"
#include "files/userfolders/zubcache.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/registry.h"

#include <cstddef>
#include <utility>

// Can't be constant like the struct below, which holds its address. It starts as 1, with the
// built-in content on.
static int8_t s_factorycontent = 1;

// The statement for the files comes in two halves so that more conditions fit between them; the
// first must therefore end inside its WHERE. Its columns, file and then path, are the fields 0 and
// 1 of video_filter.
static constexpr mediakind s_what{
    .what = {.name = "video_categoryowner",
             .category = "browser_video",
             .label = "Videos",
             .description = "videos",
             .omnistring = "kind:video factory:true",
             .kind = "videofile",
             .detailsheight = 60,
             .multiselect = true,
             .viewpreference = "video_categoryowner_resultsclass"},
    .kind = "moviefile",
    .base = "SELECT DISTINCT _filename FROM _things WHERE _kind IS 'moviefile' AND _path NOT LIKE "
            "'%lesson%' AND _status = '' ",
    .baseend = "",
    .files = "SELECT DISTINCT _filename, _path FROM _things WHERE _kind IS 'moviefile' ",
    .filesend = " AND _path NOT LIKE '%lesson%' AND _status = '' ORDER BY _filename",
    .gridlabel = "View by Preview",
    .preference = "videobrowser_factorycontent",
    .preferencelabel = "Video Browser Built-in Content",
    .factorycontent = &s_factorycontent};

// About 30 pictures a second.
constexpr long frame_time = 33; // milliseconds

namespace {
struct video_categoryowner {
    // Must stay the first member: video_new treats the memory from media_alloc as this struct, so
    // both have to begin at the same address.
    media_categoryowner media;
    _clipview* clip;   // null until a grid asks for pictures
    // Belongs to the panel's side and isn't freed here. It is set when a preview is asked for and
    // forgotten on closing.
    object* grid;      // in which a film plays
    symbol* previewed; // its file; null: none
    qelem* refresh;
    struct clock* clock;
    int64_t preview; // the place of its tile, or -1
    t_pathid cachefolder;
    // Set by video_playpreview, and cleared by live_frame when the film has run out. The clock
    // keeps going only while it is set.
    int8_t playing;
    // Falls as soon as the engine reports the file as read, whereas the flag below stays until the
    // first picture is there. In between the grid still shows the film as being read.
    int8_t readpending;       // the engine still reads the file
    int8_t readpendingreport; // and the grid knows
};
} // namespace

static zubclass* s_class;

// The tests stop at the first that fails: first the fields, then whether the file is found, and
// media_filter last, as it fills in the outputs. Folder and file serve the test alone.
static void video_filter(video_categoryowner* x, long, long count, const char** fields,
                         _dictionary* extra, const char** name, char* skip, _dictionary** metadata,
                         symbol** kind) {
    t_pathid folder = 0;
    std::string file;
    *skip = count < 2 || !fields[0] || !fields[1] ||
            !find_file(fields[1], fields[0], &folder, file) ||
            !media_filter(&x->media, fields, extra, name, metadata, kind);
}

// --- Pictures

static void report_reading(video_categoryowner* x, bool reads) {
    // Sets both flags together and tells the grid, if there is one.
    x->readpending = x->readpendingreport = reads;
    if (x->grid)
        object_attr_setchar(x->grid, "readpending"_sym, reads);
}

// Films of the same name take turns in the cache.
static t_jsurface* poster(video_categoryowner* x, const char* name, t_pathid folder) {
    // The film's suffix stays in the name: sea.mov is kept as sea.mov.jpg, apart from sea.mp4.jpg.
    const std::string picture = std::string(name) + ".jpg";
    symbol* const key = gensym(picture.c_str());
    t_jsurface* surface = nullptr;
    // The key alone doesn't tell films of one name apart, so the film's folder goes along with it.
    if (x->cachefolder && zubcache_checkfile(key, folder, name))
        surface = jgraphics_image_surface_create_referenced(picture.c_str(), x->cachefolder);
    // Reached when the cache had no picture. clipview_readframe returns 0 on success, and a frame
    // that was read is written to the cache for the next time. Without a cache folder the frame is
    // still returned.
    if (!surface && x->clip && !clipview_readframe(x->clip, name, &surface) && surface &&
        x->cachefolder)
        jgraphics_image_surface_writejpeg(surface, picture.c_str(), x->cachefolder);
    // After the writing, so that a new picture is noted just like one that was found.
    if (surface && x->cachefolder)
        zubcache_usefile(key, folder, name);
    return surface;
}

static t_jsurface* live_frame(video_categoryowner* x) {
    t_jsurface* surface = nullptr;
    // Comes before the test for the end: a film that is still being read doesn't play yet, and
    // would be taken for one that has finished.
    if (x->playing && x->readpending)
        return nullptr;
    // The film has run out. Clearing the flag also ends the clock, as next_frame then no longer
    // sets it.
    if (x->playing && x->clip && !clipview_isplaying(x->clip)) {
        x->playing = 0;
        return nullptr;
    }
    if (x->clip)
        clipview_previewimage(x->clip, &surface);
    // The first picture is there, so the grid can stop waiting.
    if (surface && x->readpendingreport)
        report_reading(x, false);
    return surface;
}

// As one types on, other films come to the place of the one that plays.
static void video_supplyimage(video_categoryowner* x, long index, const char* name, long folder,
                              t_jsurface** surface) {
    // Place and file must both match. If a.mov plays at place 3 and typing brings b.mov there,
    // place 3 gets the poster of b.mov.
    const bool previewed = index == x->preview && gensym(name) == x->previewed;
    *surface = previewed ? live_frame(x) : poster(x, name, (t_pathid)folder);
}

static void video_imagedimensions(video_categoryowner* x, long, long) {
    // The same 120 as the itemsize that video_results_customize gives the grid.
    if (x->clip)
        x->clip->previewsize = 120;
}

static void video_results_customize(video_categoryowner* x, object* view) {
    // Made once and kept when the panel closes, so a later grid finds it ready.
    if (!x->clip)
        x->clip = clipview_new();
    // Brings the engine's messages to video_notify, which knows them by their sender.
    if (x->clip && x->clip->engine)
        object_attach_byptr_register(x, x->clip->engine, "nobox"_sym);
    object_attr_setlong(view, "itemsize"_sym, 120);
    // The owner names itself as the supplier, which is how the grid comes to send it
    // "supplyimage".
    object_attr_setobj(view, "imagesupplier"_sym, x);
    object_attr_setlong(view, "playpreview"_sym, 1);
}

// --- Playing

static bool open_film(video_categoryowner* x, symbol* file) {
    const symbol* const engine =
        x->clip->movie ? object_attr_getsym(x->clip->movie, "engine"_sym) : nullptr;
    // This engine reads in the background: success from clipview_readfile then means that reading
    // has begun, not that pictures are there.
    const bool later = engine == "avf"_sym;
    // Clears what an earlier film may have left pending, before the new one is opened.
    report_reading(x, false);
    // Anything but 0 is a failure, and the film opened before stays the remembered one.
    if (clipview_readfile(x->clip, file->name, later))
        return false;
    if (later)
        report_reading(x, true);
    x->previewed = file;
    clipview_play(x->clip, true);
    return true;
}

static void video_playpreview(video_categoryowner* x, object* grid, long index, const char* name,
                              long, long on) {
    symbol* const file = gensym(name);
    x->grid = grid;
    x->preview = index;
    x->playing = on != 0;
    if (!x->clip)
        return;
    if (!on) {
        // Pauses only when the tile's film is the one that is loaded.
        if (file == x->previewed)
            clipview_pause(x->clip);
        return;
    }
    // There are three cases: another film is opened, the same film is resumed if the clip still
    // counts as playing, and one that has run to its end starts over.
    if (file != x->previewed) {
        if (!open_film(x, file))
            return;
    } else if (clipview_isplaying(x->clip)) {
        clipview_resume(x->clip);
    } else {
        clipview_restart(x->clip);
    }
    // The first tick comes without delay; after that next_frame sets the clock itself.
    clock_delay(x->clock, 0);
}

static void next_frame(video_categoryowner* x) {
    if (!x->playing)
        return;
    // Drawing is left to the queue, where several requests before it runs become one, so a slow
    // grid doesn't pile up refreshes.
    qelem_set(x->refresh);
    clock_delay(x->clock, frame_time);
}

static void refresh_tile(video_categoryowner* x) {
    // Tested again, because the film may have ended between the tick and this call.
    if (x->playing && x->grid)
        object_method(x->grid, "refreshpreview"_sym);
}

// Of the engine: "read", the file and whether it could be read.
static void file_was_read(video_categoryowner* x, void* data) {
    long count = 0;
    atom* atoms = nullptr;
    if (object_classname(data) == "atomarray"_sym)
        atomarray_getatoms((_atomarray*)data, &count, &atoms);
    // The flag is the third atom, so there must be more than 2. Only a successful "read" lets
    // live_frame go on to fetch pictures.
    if (count > 2 && atom_getsym(atoms) == "read"_sym && atom_getlong(atoms + 2) && x->grid)
        x->readpending = 0;
}

static void video_notify(video_categoryowner* x, symbol* name, symbol* message, void* sender,
                         void* data) {
    // What the engine sends ends here, whether used or not; the rest goes to media_notify.
    if (sender && x->clip && sender == x->clip->engine) {
        if (message == "typedmess"_sym && data)
            file_was_read(x, data);
        return;
    }
    media_notify(&x->media, name, message, sender, data);
}

static void video_close(video_categoryowner* x) {
    if (x->clip)
        clipview_stop(x->clip);
    // No tile has the place -1, so every one gets its poster from now on.
    x->preview = -1;
    x->playing = x->readpending = x->readpendingreport = 0;
    x->previewed = nullptr;
    x->grid = nullptr;
    // Clock and queue are both emptied, since a tick may already have put a refresh in the queue.
    clock_unset(x->clock);
    qelem_unset(x->refresh);
    media_close(&x->media);
}

// --- Life

static void video_free(video_categoryowner* x) {
    // The engine is reached through the clip, so detaching has to come before the clip is freed.
    if (x->clip && x->clip->engine)
        object_detach_byptr(x, x->clip->engine);
    if (x->clip)
        clipview_free(std::exchange(x->clip, nullptr));
    // Both hold the owner as their argument, so they go before the rest of it does.
    freeobject(x->clock);
    qelem_free(x->refresh);
    media_free(&x->media);
}

static object* video_new(symbol*, symbol*) {
    auto* const x = (video_categoryowner*)media_alloc(s_class, s_what);
    if (!x)
        return nullptr;
    // 0 would mean the first tile.
    x->preview = -1;
    // May be 0; poster then reads each frame from the film and stores nothing.
    x->cachefolder = zubcache_getpath();
    x->refresh = qelem_new(x, (method)refresh_tile);
    x->clock = clock_new(x, (method)next_frame);
    clock_set_mainthread(x->clock, 1);
    return &x->media.base.header;
}

void video_categoryowner_initclass() {
    const messagerow messages[] = {
        {"filter", (method)video_filter},
        {"results_customize", (method)video_results_customize},
        {"supplyimage", (method)video_supplyimage},
        {"playpreview", (method)video_playpreview},
        {"imagedimensions", (method)video_imagedimensions},
        {"notify", (method)video_notify},
        {"close", (method)video_close},
    };
    s_class = mediaclass_new(s_what, video_new, (method)video_free, sizeof(video_categoryowner),
                             messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
