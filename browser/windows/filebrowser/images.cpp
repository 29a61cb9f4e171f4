// "browser_images": pictures that can be shown.
#include "browser/windows/filebrowser/media.h"
#include "browser/windows/filebrowser/owners.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/path.h"

#include <juce_core/juce_core.h>

#include <cstddef>
#include <cstring>
#include <utility>

// media_alloc copies this into each new owner, and media_notify writes the user's choice back, so
// later owners start with it.
static int8_t s_factorycontent = 1;

// Must have static lifetime, since media_alloc keeps its address. The base query leaves a
// parenthesis open that baseend closes, so the condition on built-in files falls inside it.
static constexpr mediakind s_what{
    .what = {.name = "image_categoryowner",
             .category = "browser_images",
             .label = "Images",
             .description = "image files",
             .omnistring = "kind:image factory:true",
             .kind = "imagefile",
             .detailsheight = 60,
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

// The tests run from left to right: both columns are checked before they are read, and
// media_filter comes last because it also fills in name, metadata and kind.
static void image_filter(media_categoryowner* x, long, long count, const char** fields,
                         _dictionary* extra, const char** name, char* skip, _dictionary** metadata,
                         symbol** kind) {
    *skip = count < 2 || !fields[0] || !fields[1] ||
            !jgraphics_image_file_supported(fields[0], 0) ||
            !media_filter(x, fields, extra, name, metadata, kind);
}

// --- The size stands near the beginning of a file. To read all of it would take too long while the
// pointer moves over the pictures.

static int big(const uint8_t* bytes) {
    // The high byte comes first: 0x02 0x80 gives 2 * 256 + 128 = 640.
    return bytes[0] << 8 | bytes[1];
}

// Starts behind the two-byte start marker and walks from segment to segment until a frame header
// turns up. A segment opens with 0xff, a marker byte and a length that counts its own two bytes,
// so a length below 2 ends the search.
static std::pair<int, int> size_in_jpeg(juce::InputStream& in) {
    in.setPosition(2);
    for (uint8_t head[9]; in.read(head, 4) == 4 && head[0] == 0xff && big(head + 2) >= 2;) {
        // In JPEG, markers 0xc0 to 0xcf open a frame, except for these three, which serve other
        // purposes.
        const bool frame = head[1] >= 0xc0 && head[1] <= 0xcf && head[1] != 0xc4 &&
                           head[1] != 0xc8 && head[1] != 0xcc;
        // Behind the length stand one byte of precision, then the height, then the width; the pair
        // is returned with the width first.
        if (frame)
            return in.read(head + 4, 5) == 5 ? std::pair(big(head + 7), big(head + 5))
                                             : std::pair(0, 0);
        // The two length bytes have been read already: a length of 16 leaves 14 to skip.
        in.skipNextBytes(big(head + 2) - 2);
    }
    return {0, 0};
}

static std::pair<int, int> size_in(juce::InputStream& in) { // {0, 0}: unknown
    // In a PNG the width stands at byte 16 and the height at byte 20, so 24 bytes are just enough.
    // A shorter file counts as unknown, whatever its format.
    uint8_t head[24];
    if (in.read(head, sizeof head) != sizeof head)
        return {0, 0};
    if (!memcmp(head, "\x89PNG", 4))
        return {big(head + 16) << 16 | big(head + 18), big(head + 20) << 16 | big(head + 22)};
    // GIF stores the low byte first, unlike the other two formats.
    if (!memcmp(head, "GIF8", 4))
        return {head[6] | head[7] << 8, head[8] | head[9] << 8};
    return head[0] == 0xff && head[1] == 0xd8 ? size_in_jpeg(in) : std::pair(0, 0);
}

static void add_dimensions(_dictionary* metadata, const char* name) {
    t_pathid folder = 0;
    std::string file;
    char pathname[PATH_NAME_SIZE];
    if (!find_file(get_text(metadata, "path"_sym), name, &folder, file) ||
        path_toabsolutesystempath(folder, file.c_str(), pathname))
        return;
    juce::FileInputStream in(juce::File(juce::String::fromUTF8(pathname)));
    const auto [width, height] = in.openedOk() ? size_in(in) : std::pair(0, 0);
    atom sizes[2];
    atom_setlong(sizes, width);
    atom_setlong(sizes + 1, height);
    // An unknown size leaves no entry, so image_makedetails tries again the next time.
    if (width > 0 && height > 0)
        dictionary_appendatoms(metadata, "dimensions"_sym, 2, sizes);
}

static void image_makedetails(media_categoryowner* x, _dictionary* result, const char** text,
                              char* isnew) {
    // The entry in the metadata also serves as a cache: once it is there, the file is not opened
    // again for this row. It is added before media_makedetails turns the same result into text.
    _dictionary* const metadata = get_metadata(result);
    if (metadata && !dictionary_hasentry(metadata, "dimensions"_sym))
        add_dimensions(metadata, get_text(result, "filename"_sym));
    media_makedetails(x, result, text, isnew);
}

static object* image_new(symbol*, symbol*) {
    return (object*)media_alloc(s_class, s_what);
}

void image_categoryowner_initclass() {
    const messagerow messages[] = {{"filter", (method)image_filter},
                                   {"makedetails", (method)image_makedetails}};
    s_class = mediaclass_new(s_what, image_new, (method)media_free, sizeof(media_categoryowner),
                             messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
