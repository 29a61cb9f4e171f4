// "browser_images": pictures that can be shown.
#include "browser/panels/media.h"
#include "browser/panels/owners.h"
#include "zub/jgraphics.h"

#include <cstddef>

// Kept outside s_what, which is constant and only points here, so that the value can change while
// the program runs. It starts switched on.
static int8_t s_factorycontent = 1;

// `base` leaves one parenthesis open and `baseend` closes it, so further conditions can go between
// them. `files` closes its own, so `filesend` only has to add the order. An edit to either pair
// has to keep that balance.
static constexpr mediakind s_what{
    .what = {.name = "image_categoryowner",
             .category = "browser_images",
             .label = "Images",
             .description = "image files",
             .omnistring = "kind:image factory:true",
             .prefix = "",
             .kind = "imagefile",
             .rowheight = 20,
             .detailsheight = 60,
             .multiselect = false,
             .viewpreference = "image_categoryowner_resultsclass"},
    .kind = "imagefile",
    .base = "SELECT DISTINCT _filename FROM _things WHERE (_filename IS NOT NULL AND (_status IS "
            "'') AND _kind IN ('imagefile', 'vectorimagefile') AND _kind NOT IN ('folder', "
            "'application') ",
    .baseend = ")",
    .files = "SELECT DISTINCT _filename, _path FROM _things WHERE (_filename IS NOT NULL AND "
             "(_status IS '') AND _kind NOT IN ('folder', 'application')) AND (_kind IN "
             "('imagefile', 'vectorimagefile')) ",
    .filesend = " ORDER BY _filename",
    .gridlabel = "View by Image",
    .preference = "imagesbrowser_factorycontent",
    .preferencelabel = "Images Browser Built-in Content",
    .factorycontent = &s_factorycontent};

static zubclass* s_class;

// The checks run from left to right: the count guards the reading of both fields, and media_filter
// comes last, so it gets only rows with a supported image name. Its refusal skips the row as well.
static void image_filter(media_categoryowner* x, long, long count, const char** fields,
                         _dictionary* extra, const char** name, char* skip, _dictionary** metadata,
                         symbol** kind) {
    *skip = count < 2 || !fields[0] || !fields[1] ||
            !jgraphics_image_file_supported(fields[0], 0) ||
            !media_filter(x, fields, extra, name, metadata, kind);
}

// Both symbols are ignored. It needs s_class, so it can only work after
// image_categoryowner_initclass.
static object* image_new(symbol*, symbol*) {
    return (object*)media_alloc(s_class, s_what);
}

void image_categoryowner_initclass() {
    const messagerow messages[] = {{"filter", (method)image_filter}};
    s_class = mediaclass_new(s_what, (method)image_new, (method)media_free,
                             sizeof(media_categoryowner), messages);
    // The category comes from s_what, so "browser_images" is written in one place.
    categoryowner_register(gensym(s_what.what.category), image_new);
}
