/*
 * Keeps one ARGB image in memory and changes it on request: it sets pixels and channels, copies
 * and blends other images, turns and scales, and exchanges contents with files, drawing objects
 * and video matrices. The messages come in with untyped arguments, which small helpers turn into
 * bounded numbers with defaults. A new picture goes through take_surface, which frees the old one
 * and keeps the stored size in step. Work between two images goes through source_argument, which
 * avoids reading from the image being written, and for_both, which cuts the area to what both
 * have. The surface can be null after a failed allocation, so code that touches pixels has to test
 * it first.
 */
#include "objects/sketchimage.h"

#include "graphics/context.h"
#include "kernel/attributes/attributes.h"
#include "kernel/object/typedmess.h"
#include "objects/object_class.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/bitwrap.h"
#include "zub/path.h"

#include <algorithm>
#include <cstring>

namespace {

struct sketch_image {
    object header;
    // Room for the object extension; its offset is given to the class in sketch_image_init.
    void* extension;
    // The "size" attribute reads these two as an array of two that starts at width, so they must
    // stay neighbours in this order.
    long width, height;
    t_jsurface* surface; // null when there was no memory for it
};

zubclass* s_class;

using bitmap = juce::Image::BitmapData;

// The values are positions in memory and, times 8, also shifts within a 32-bit pixel on a
// little-endian machine. The channel code uses them both ways.
enum { BLUE, GREEN, RED, ALPHA }; // the bytes of a pixel

// --- Arguments

long long_argument(long argc, const atom* argv, long index, long otherwise) {
    // Far from where sums of them overflow.
    return index < argc ? std::clamp(long_of(argv[index]), -(1L << 40), 1L << 40) : otherwise;
}

double float_argument(long argc, const atom* argv, long index, double otherwise) {
    const double value = index < argc ? float_of(argv[index]) : otherwise;
    // NaN is the one value that differs from itself. It becomes 0 here, so the conversions to int
    // that follow do not meet it.
    return value == value ? value : 0;
}

// Turns 0 to 1 into 0 to 255, rounding down: 0.5 gives 127. Values outside are held at the ends.
int byte_of(double value) {
    return value > 0 ? (int)(std::min(value, 1.0) * 255) : 0;
}

int byte_argument(long argc, const atom* argv, long index, double otherwise) {
    return byte_of(float_argument(argc, argv, index, otherwise));
}

// A factor in 256ths.
int factor(double value) {
    // The limit keeps the result within 2^28, which fits an int. A value of 1 gives 256 and 0.5
    // gives 128.
    constexpr double most = 1 << 20;
    return (int)(std::clamp(value, -most, most) * 256);
}

// The byte of a channel, or -1.
int channel_argument(long argc, const atom* argv, long index) {
    // A missing argument means red, whereas an unknown name or a number gives -1, which the
    // callers must refuse.
    if (index >= argc)
        return RED;
    const symbol* const name = argv[index].type == ATYPE_SYM ? argv[index].value.as_sym : nullptr;
    // In the order of the enum above, so that the position of a name is also the byte of its
    // channel.
    const symbol* const names[] = {"blue"_sym, "green"_sym, "red"_sym, "alpha"_sym};
    const auto* const found = std::find(std::begin(names), std::end(names), name);
    return found == std::end(names) ? -1 : (int)(found - names);
}

// --- Pixels

uint32_t pixel_of(int red, int green, int blue, int alpha) {
    // The parts must lie between 0 and 255, or they would run into their neighbours. Stored in
    // memory, the result has the byte order of the enum.
    return (uint32_t)alpha << 24 | (uint32_t)red << 16 | (uint32_t)green << 8 | (uint32_t)blue;
}

// Calls the function with each row's pixels.
template <class Function> void for_rows(const bitmap& pixels, Function function) {
    // Asks for the address of each row, because rows may be further apart than their pixels need.
    for (int y = 0; y < pixels.height; ++y)
        function((uint32_t*)pixels.getLinePointer(y));
}

// Calls the function with the four bytes of each pixel.
template <class Function> void for_pixels(t_jsurface* surface, Function function) {
    const bitmap pixels(surface->image, bitmap::readWrite);
    for_rows(pixels, [&](uint32_t* row) {
        for (auto* pixel = (uint8_t*)row; pixel < (uint8_t*)(row + pixels.width); pixel += 4)
            function(pixel);
    });
}

void fill(t_jsurface* surface, uint32_t color) {
    // Opened for writing only, as the old pixels do not matter.
    const bitmap pixels(surface->image, bitmap::writeOnly);
    for_rows(pixels, [&](uint32_t* row) { std::fill_n(row, pixels.width, color); });
}

// From colours that were multiplied by alpha.
void divide_by_alpha(t_jsurface* surface) {
    for_pixels(surface, [](uint8_t* pixel) {
        const int alpha = pixel[ALPHA];
        // With alpha 0 the colour is lost and the division impossible; with 255 nothing changes.
        // In between, a channel of 64 at alpha 128 becomes 64 * 512 / 256 = 128. The limit is
        // needed because 1 at alpha 1 would give 256.
        if (alpha > 0 && alpha < 255)
            for (int channel : {BLUE, GREEN, RED})
                pixel[channel] = (uint8_t)std::min(255, pixel[channel] * (65536 / alpha) / 256);
    });
}

// Reports a failure and returns null, which the callers have to handle. The surface belongs to the
// caller until take_surface gets it.
t_jsurface* new_surface(long width, long height) {
    t_jsurface* const surface = jgraphics_image_surface_create(SURFACE_ARGB, width, height);
    if (!surface)
        error("sketch_image: could not create image");
    return surface;
}

// Becomes the owner of the surface and destroys the previous one, so the new one must not be the
// one already held. Null leaves width and height as they were, and sketch_image_rebuild depends on
// that to know the size.
void take_surface(sketch_image* x, t_jsurface* surface) {
    jgraphics_surface_destroy(x->surface);
    x->surface = surface;
    if (surface) {
        x->width = surface->image.getWidth();
        x->height = surface->image.getHeight();
    }
}

// Makes an opaque black image of the stored size, so callers set width and height first. On
// failure the surface stays null and the result is -1.
long sketch_image_rebuild(sketch_image* x) {
    take_surface(x, nullptr); // first, as two may be more than there is memory for
    take_surface(x, new_surface(x->width, x->height));
    if (!x->surface)
        return -1;
    fill(x->surface, pixel_of(0, 0, 0, 255));
    return 0;
}

// --- Other images

struct source {
    juce::Image image; // no valid one when there is no source
    bool sketch = false;
    bool halved = false; // it is drawn at twice its size
};

juce::Image image_of(t_jsurface* surface) {
    const juce::Image image = jgraphics_image_from_surface(surface);
    // Other formats are turned away, since the pixel code takes for granted that a pixel has four
    // bytes in ARGB order.
    return image.isValid() && image.getFormat() == juce::Image::ARGB ? image : juce::Image();
}

source source_of(const atom& from) {
    // Another sketch_image is used as it is. A "sketch" is marked as such because its alpha must
    // be ignored, and as halved when its "fsaa" attribute is on.
    if (auto* const other = (sketch_image*)atom_getobjclass(&from, "sketch_image"_sym))
        return {image_of(other->surface)};
    void* const sketch = atom_getobjclass(&from, "sketch"_sym);
    if (!sketch)
        return {};
    return {image_of((t_jsurface*)object_method(sketch, "getsurface"_sym)), true,
            object_attr_getlong(sketch, "fsaa"_sym) != 0};
}

source source_argument(const sketch_image* x, long argc, const atom* argv) {
    source found = argc > 0 ? source_of(*argv) : source();
    // Two images with the same pixel data are one picture. Copying such a picture one column to
    // the right in place would spread its first column over the whole row.
    if (x->surface && found.image.getPixelData() == x->surface->image.getPixelData())
        found.image = found.image.createCopy(); // or it would read what it has just written
    return found;
}

// Two channels at a time: 256ths of both pixels, which add up to 1.
uint32_t mix(uint32_t from, uint32_t to, uint32_t weight) {
    // Red and blue are 16 bits apart and a product is at most 255 * 256 = 65280, so they can be
    // multiplied together without touching each other. Green is done separately.
    constexpr uint32_t redblue = 0xff00ff, green = 0xff00;
    // The weight must not exceed 256, or this would wrap around. A weight of 64 makes 255 over 0
    // come out as 63, and the alpha of the target is kept.
    const uint32_t rest = 256 - weight;
    return (((from & redblue) * weight + (to & redblue) * rest) >> 8 & redblue) |
           (((from & green) * weight + (to & green) * rest) >> 8 & green) | (to & 0xff000000);
}

// Takes two neighbouring pixels from each of two rows and averages them byte by byte, rounding
// down: 10, 11, 12 and 14 give 47 >> 2 = 11.
uint32_t average(const uint8_t* above, const uint8_t* below) {
    uint32_t pixel;
    uint8_t bytes[4];
    for (int i = 0; i < 4; ++i)
        bytes[i] = (uint8_t)((above[i] + above[i + 4] + below[i] + below[i + 4]) >> 2);
    memcpy(&pixel, bytes, 4);
    return pixel;
}

// tox and toy lie in the target, x and y in the source. For a halved source, the source's numbers
// count in its halved size.
struct area {
    long tox, toy, x, y, width, height;
};

// Cuts the area to what both images have of it; false when that is nothing.
bool cut(area& r, long width, long height, long fromwidth, long fromheight) {
    // A width or height below 1 asks for all of the source, so an empty area, as some callers
    // pass, stands for the whole image.
    if (r.width < 1)
        r.width = fromwidth;
    if (r.height < 1)
        r.height = fromheight;
    // A start before the source's edge is moved to the edge, without moving the place in the
    // target.
    r.x = std::max(r.x, 0L);
    r.y = std::max(r.y, 0L);
    // What would land before the target's edge is skipped in the source too. With tox -10, x 0 and
    // width 50, this gives tox 0, x 10 and width 40.
    const auto move_in = [](long& to, long& from, long& length) {
        const long outside = std::max(-to, 0L);
        to += outside;
        from += outside;
        length -= outside;
    };
    move_in(r.tox, r.x, r.width);
    move_in(r.toy, r.y, r.height);
    // Comes after the starts are final, as the room that remains depends on them. A start beyond
    // either image makes the length zero or negative, which means nothing to do.
    r.width = std::min({r.width, width - r.tox, fromwidth - r.x});
    r.height = std::min({r.height, height - r.toy, fromheight - r.y});
    return r.width > 0 && r.height > 0;
}

// Calls the function with each pixel of the area, and the source's pixel that belongs there.
template <class Function>
void for_both(const sketch_image* x, const source& from, area r, Function function) {
    // Sizes are divided by this step before cutting. For a halved source with an odd size, the
    // last row or column is thus left out, and averaging has a full block of four to read.
    const int step = from.halved ? 2 : 1;
    if (!from.image.isValid() || !x->surface ||
        !cut(r, x->width, x->height, from.image.getWidth() / step, from.image.getHeight() / step))
        return;
    // The casts to int lose nothing, because cut has brought the numbers within the images.
    const bitmap to(x->surface->image, (int)r.tox, (int)r.toy, (int)r.width, (int)r.height,
                    bitmap::readWrite);
    const bitmap pixels(from.image, (int)r.x * step, (int)r.y * step, (int)r.width * step,
                        (int)r.height * step);
    for (int y = 0; y < to.height; ++y) {
        auto* const row = (uint32_t*)to.getLinePointer(y);
        const uint8_t* const above = pixels.getLinePointer(y * step);
        // One target pixel covers two source pixels, or 8 bytes, in this row and the same 8 bytes
        // one stride further down.
        if (from.halved)
            for (int i = 0; i < to.width; ++i)
                function(row[i], average(above + i * 8, above + pixels.lineStride + i * 8));
        else
            for (int i = 0; i < to.width; ++i)
                function(row[i], ((const uint32_t*)above)[i]);
    }
}

// Missing numbers are 0: the corner for the positions, and the whole source for width and height.
area area_arguments(long argc, const atom* argv, long first) {
    const auto at = [&](long i) { return long_argument(argc, argv, first + i, 0); };
    return {at(0), at(1), at(2), at(3), at(4), at(5)};
}

long sketch_image_copypixels(sketch_image* x, symbol*, long argc, atom* argv) {
    const source from = source_argument(x, argc, argv);
    // The pixel is taken over with its alpha, except that a sketch's pixels are made opaque.
    const uint32_t opaque = from.sketch ? 0xff000000 : 0; // a sketch's alpha means nothing
    for_both(x, from, area_arguments(argc, argv, 1),
             [&](uint32_t& to, uint32_t pixel) { to = pixel | opaque; });
    return 0;
}

long sketch_image_blendpixels(sketch_image* x, symbol*, long argc, atom* argv) {
    const source from = source_argument(x, argc, argv);
    const double alpha = std::clamp(float_argument(argc, argv, 1, 1), 0.0, 1.0);
    const area r = area_arguments(argc, argv, 2);
    // Raises 255 to 256, so that full weight really replaces the target. With 255, white over
    // black would come out as 254.
    const auto whole = [](uint32_t weight) { return weight + (weight == 255); };
    if (from.sketch) {
        const uint32_t weight = whole((uint32_t)(alpha * 255));
        for_both(x, from, r, [&](uint32_t& to, uint32_t pixel) { to = mix(pixel, to, weight); });
    } else {
        // For images with a meaningful alpha, each pixel's own alpha scales the weight. At alpha
        // 0.5, a fully opaque pixel gets 128 * 255 >> 8 = 127.
        const auto most = (uint32_t)(alpha * 256);
        for_both(x, from, r, [&](uint32_t& to, uint32_t pixel) {
            to = mix(pixel, to, whole(most * (pixel >> 24) >> 8));
        });
    }
    return 0;
}

// Gives a channel the other image's, as far as both reach. `first` is where the channels stand.
long take_channel(sketch_image* x, long argc, atom* argv, long first, int weight) {
    const int from = channel_argument(argc, argv, first);
    const int to = channel_argument(argc, argv, first + 1);
    const int inverted = long_argument(argc, argv, first + 2, 0) ? 255 : 0;
    source other = source_argument(x, argc, argv);
    // Channels are taken pixel for pixel from the top left, without the averaging that would
    // shrink a sketch.
    other.halved = false;
    if (from < 0 || to < 0 || !other.image.isValid() || !x->surface)
        return -1;
    for_both(x, other, {}, [=](uint32_t& pixel, uint32_t with) {
        // The exclusive or with 255 turns a byte v into 255 - v.
        const int value = (int)(with >> from * 8 & 255) ^ inverted;
        const int before = (int)(pixel >> to * 8 & 255);
        const int mixed = std::clamp((weight * value + (256 - weight) * before) >> 8, 0, 255);
        // Clears just the target channel's byte and puts the new one in, leaving the other three
        // as they were.
        pixel = (pixel & ~(255u << to * 8)) | (uint32_t)mixed << to * 8;
    });
    return 0;
}

long sketch_image_copychannel(sketch_image* x, symbol*, long argc, atom* argv) {
    return take_channel(x, argc, argv, 1, 256);
}

long sketch_image_blendchannel(sketch_image* x, symbol*, long argc, atom* argv) {
    return take_channel(x, argc, argv, 2, factor(float_argument(argc, argv, 1, 1)));
}

// --- Where images come from

t_jsurface* copy_of(t_jsurface* surface) {
    // Gives null both when the surface is not a usable ARGB image and when there is no memory. The
    // copy belongs to the caller.
    const juce::Image image = image_of(surface);
    t_jsurface* const copy =
        image.isValid() ? new_surface(image.getWidth(), image.getHeight()) : nullptr;
    if (copy) {
        const bitmap from(image, bitmap::readOnly), to(copy->image, bitmap::writeOnly);
        // Copied row by row, as the two images may have different distances between rows.
        for (int y = 0; y < to.height; ++y)
            memcpy(to.getLinePointer(y), from.getLinePointer(y), (size_t)to.width * 4);
    }
    return copy;
}

long sketch_image_fromobject(sketch_image* x, const atom& from) {
    void* drawing = atom_getobjclass(&from, "mgraphics"_sym);
    if (!drawing)
        drawing = atom_getobjclass(&from, "mgraphics_pattern"_sym);
    if (auto* const other = (sketch_image*)atom_getobjclass(&from, "sketch_image"_sym)) {
        take_surface(x, copy_of(other->surface));
    } else if (drawing) {
        // The surface stays the drawing's own, so it is copied. Its colours are multiplied by
        // alpha while those kept here are not, hence the division.
        take_surface(x, copy_of((t_jsurface*)object_method(drawing, "get_surface_private"_sym)));
        if (x->surface)
            divide_by_alpha(x->surface);
    } else if (const source sketch = source_of(from); sketch.image.isValid()) {
        // A sketch drawn at twice its size is stored at its normal size. The lower limit of 1
        // matters for an image a single pixel wide.
        x->width = std::max(sketch.image.getWidth() >> sketch.halved, 1);
        x->height = std::max(sketch.image.getHeight() >> sketch.halved, 1);
        if (!sketch_image_rebuild(x))
            for_both(x, sketch, {}, [](uint32_t& to, uint32_t pixel) { to = pixel; });
    }
    // A surface means that one of the branches worked. Otherwise a black image is made so that the
    // object stays usable, but the caller still learns of the failure from -1.
    if (x->surface)
        return 0;
    sketch_image_rebuild(x);
    return -1;
}

long sketch_image_fromfile(sketch_image* x, const symbol* file) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // The search gets its own writable copy of the name, cut off if it is longer than the buffer.
    snprintf(name, sizeof name, "%s", file->name);
    // A file that cannot be found leaves the present image alone. One that is found but cannot be
    // loaded replaces it with black.
    if (locatefile_extended(name, &folder, &type, nullptr, 0)) {
        error("sketch_image: can't find file %s", file->name);
        return -1;
    }
    t_jsurface* const surface = jgraphics_image_surface_create_from_file(name, folder);
    if (!surface) {
        sketch_image_rebuild(x);
        return -1;
    }
    // Done before the surface is handed over, so the object does not hold an image with multiplied
    // colours.
    divide_by_alpha(surface);
    take_surface(x, surface);
    return 0;
}

long sketch_image_read(sketch_image* x, symbol*, long argc, atom* argv) {
    return argc > 0 && argv->type == ATYPE_SYM ? sketch_image_fromfile(x, argv->value.as_sym) : -1;
}

// --- Single pixels and channels

uint8_t* pixel_at(const bitmap& pixels, long x, long y) {
    // The numbers are compared as longs before they are cast, so a huge coordinate cannot wrap
    // into the image. The pointer is good only while the bitmap lives.
    return x >= 0 && y >= 0 && x < pixels.width && y < pixels.height
               ? pixels.getPixelPointer((int)x, (int)y)
               : nullptr;
}

uint32_t color_arguments(long argc, const atom* argv, long first) {
    // Missing colours are 0 and a missing alpha is 1, so no arguments at all mean opaque black.
    const auto at = [&](long i) { return byte_argument(argc, argv, first + i, i == 3); };
    return pixel_of(at(0), at(1), at(2), at(3));
}

long sketch_image_setpixel(sketch_image* x, symbol*, long argc, atom* argv) {
    if (!x->surface)
        return -1;
    const bitmap pixels(x->surface->image, bitmap::readWrite);
    uint8_t* const pixel =
        pixel_at(pixels, long_argument(argc, argv, 0, 0), long_argument(argc, argv, 1, 0));
    const uint32_t color = color_arguments(argc, argv, 2);
    // A position outside the image changes nothing and is reported as a failure.
    if (!pixel)
        return -1;
    memcpy(pixel, &color, 4);
    return 0;
}

long sketch_image_getpixel(sketch_image* x, symbol*, long argc, atom* argv, atom* result) {
    // In memory order, so this is opaque black and not blue.
    const uint8_t black[] = {0, 0, 0, 255};
    atom channels[4];
    const auto answer = [&](const uint8_t* pixel) {
        // Turns the memory order into red, green, blue, alpha: i = 0, 1, 2 reads bytes 2, 1, 0,
        // and i = 3 reads the alpha.
        for (int i = 0; i < 4; ++i)
            channels[i] = float_value((float)pixel[i == 3 ? ALPHA : RED - i] / 255.0f);
    };
    // Filled in first, so that a missing image or a position outside still answers with opaque
    // black instead of an error.
    answer(black);
    if (x->surface) {
        const bitmap pixels(x->surface->image, bitmap::readOnly);
        if (const uint8_t* const pixel =
                pixel_at(pixels, long_argument(argc, argv, 0, 0), long_argument(argc, argv, 1, 0)))
            answer(pixel);
    }
    atom_setobj(result, atomarray_new(4, channels));
    return 0;
}

long sketch_image_clear(sketch_image* x, symbol*, long argc, atom* argv) {
    if (!x->surface)
        return -1;
    fill(x->surface, color_arguments(argc, argv, 0));
    return 0;
}

long sketch_image_clearchannel(sketch_image* x, symbol*, long argc, atom* argv) {
    const int channel = channel_argument(argc, argv, 0);
    if (channel < 0 || !x->surface)
        return -1;
    // Without a value the channel is set to 255, its highest.
    const auto value = (uint8_t)byte_argument(argc, argv, 1, 1);
    for_pixels(x->surface, [=](uint8_t* pixel) { pixel[channel] = value; });
    return 0;
}

long sketch_image_adjustchannel(sketch_image* x, symbol*, long argc, atom* argv) {
    const int channel = channel_argument(argc, argv, 0);
    if (channel < 0 || !x->surface)
        return -1;
    const int scale = factor(float_argument(argc, argv, 1, 1));
    const long bias = float_to_long(float_argument(argc, argv, 2, 0) * 255);
    // A channel has just 256 possible values, so the sum is done once for each and the pixels only
    // look it up. With scale 2 and bias -1, a byte of 200 becomes 400 - 255 = 145.
    uint8_t adjusted[256];
    for (int i = 0; i < 256; ++i)
        adjusted[i] = (uint8_t)std::clamp(
            std::clamp(bias, -(1L << 40), 1L << 40) + ((long)scale * i >> 8), 0L, 255L);
    for_pixels(x->surface, [&](uint8_t* pixel) { pixel[channel] = adjusted[pixel[channel]]; });
    return 0;
}

// Makes a colour transparent, and what is near it in part.
long sketch_image_alphachroma(sketch_image* x, symbol*, long argc, atom* argv) {
    if (!x->surface)
        return -1;
    const int red = byte_argument(argc, argv, 0, 0), green = byte_argument(argc, argv, 1, 0),
              blue = byte_argument(argc, argv, 2, 0);
    // Both widths are in 256ths of a channel but are held against a distance summed over three
    // channels, which can reach 765.
    const int tolerance = std::abs(factor(float_argument(argc, argv, 3, 0)));
    const int fade = std::abs(factor(float_argument(argc, argv, 4, 0)));
    const int least = byte_argument(argc, argv, 5, 0), most = byte_argument(argc, argv, 6, 1);
    for_pixels(x->surface, [=](uint8_t* pixel) {
        const int distance = std::abs(pixel[RED] - red) + std::abs(pixel[GREEN] - green) +
                             std::abs(pixel[BLUE] - blue);
        // Up to the tolerance the alpha is least, past the fade it is most, and in between it
        // rises evenly. With tolerance 25, fade 128, least 0 and most 255, a distance of 89 gives
        // 64 * 256 / 128 = 128 and then 127. A fade of 0 does not reach the division, since the
        // first two cases then cover all distances.
        pixel[ALPHA] =
            (uint8_t)(distance <= tolerance ? least
                      : distance >= tolerance + fade
                          ? most
                          : least + (distance - tolerance) * 256 / fade * (most - least) / 256);
    });
    return 0;
}

// --- Form and size

long sketch_image_flip(sketch_image* x, symbol*, long argc, atom* argv) {
    if (!x->surface)
        return -1;
    const bitmap pixels(x->surface->image, bitmap::readWrite);
    const auto row = [&](int y) { return (uint32_t*)pixels.getLinePointer(y); };
    // Both directions are flipped unless an argument of 0 turns one off: the first argument is for
    // left and right, the second for top and bottom.
    if (long_argument(argc, argv, 0, 1))
        for_rows(pixels, [&](uint32_t* each) { std::reverse(each, each + pixels.width); });
    // Goes only to the middle, or the rows would be swapped back again. With an odd height the
    // middle row stays where it is.
    if (long_argument(argc, argv, 1, 1))
        for (int y = 0; y < pixels.height / 2; ++y)
            std::swap_ranges(row(y), row(y) + pixels.width, row(pixels.height - 1 - y));
    return 0;
}

long sketch_image_swapxy(sketch_image* x, symbol*, long, atom*) {
    // The new image has width and height exchanged. If it cannot be made, the old one is kept.
    t_jsurface* const turned = x->surface ? new_surface(x->height, x->width) : nullptr;
    if (!turned)
        return -1;
    {
        // These two live in a block of their own so that access to the pixels has ended before
        // take_surface destroys the old surface.
        const bitmap from(x->surface->image, bitmap::readOnly);
        const bitmap to(turned->image, bitmap::writeOnly);
        for (int y = 0; y < to.height; ++y)
            for (int i = 0; i < to.width; ++i)
                memcpy(to.getPixelPointer(i, y), from.getPixelPointer(y, i), 4);
    }
    take_surface(x, turned);
    return 0;
}

// Describes the pixels without copying them, so the result is of use only as long as the image's
// memory is there.
bitwrap sketch_image_to_bitwrap(const bitmap& pixels) {
    return {pixels.data, pixels.width, pixels.height, pixels.lineStride, pixels.pixelStride, 8, {}};
}

long sketch_image_scale(sketch_image* x, symbol*, long argc, atom* argv) {
    // Without a size there is nothing to do, which counts as success.
    if (argc < 1 || !x->surface)
        return 0;
    // Each side is at least 4 pixels. A missing height keeps the present one, so the proportions
    // may change.
    t_jsurface* const scaled = new_surface(std::max(long_argument(argc, argv, 0, 0), 4L),
                                           std::max(long_argument(argc, argv, 1, x->height), 4L));
    if (!scaled)
        return -1;
    const bitwrap from = sketch_image_to_bitwrap({x->surface->image, bitmap::readOnly});
    const bitwrap to = sketch_image_to_bitwrap({scaled->image, bitmap::writeOnly});
    // On failure the half-made image is thrown away and the old one stays in use.
    if (bitwrap_interp(&from, &to, bitwrap_filter_default(), 0)) {
        jgraphics_surface_destroy(scaled);
        return -1;
    }
    take_surface(x, scaled);
    return 0;
}

// The attribute needs its own setter because a new size calls for a new image. The old picture is
// lost and black takes its place. A single number makes a square.
long set_size(sketch_image* x, void*, long argc, atom* argv) {
    if (argc < 1)
        return KERR_NONE;
    x->width = std::max(long_argument(argc, argv, 0, 1), 1L);
    x->height = std::max(long_argument(argc, argv, 1, x->width), 1L);
    return sketch_image_rebuild(x) ? KERR_GENERIC : KERR_NONE;
}

// --- Matrices of the video library: alpha, red, green, blue in each cell

struct matrix_info {
    // The video library fills this structure in through "getinfo", so the offsets are a binary
    // contract, which the assertion below guards. This field only keeps the others in place.
    long unused;
    symbol* type;
    long flags;
    long dimensions;
    long sizes[32];
    long strides[32]; // in bytes
    long planes;
};
static_assert(offsetof(matrix_info, type) == 8 && offsetof(matrix_info, dimensions) == 24 &&
              offsetof(matrix_info, sizes) == 32 && offsetof(matrix_info, strides) == 288 &&
              offsetof(matrix_info, planes) == 544);

// A named matrix, locked as long as this lives.
struct Matrix {
    Matrix(long argc, atom* argv) {
        // The library's function pointer may be used only after obex_vbl_init has succeeded. If
        // that or the lookup fails, matrix stays null and the users of this type have to test it.
        if (argc > 0 && argv->type == ATYPE_SYM && obex_vbl_init())
            matrix = ((void* (*)(symbol*))ptr_vbl_object_findregistered)(argv->value.as_sym);
        if (matrix)
            before = object_method(matrix, "lock"_sym, 1L);
    }
    // Puts back the lock state found at the start instead of simply unlocking, so a lock that
    // someone else held is kept.
    ~Matrix() {
        if (matrix)
            object_method(matrix, "lock"_sym, before);
    }
    // A copy would restore the lock a second time, and too early.
    Matrix(const Matrix&) = delete;

    // The first cell, or null when the matrix is of another kind.
    uint8_t* cells() {
        // Reads the description anew together with the data, so that info fits the returned cells.
        // It must not be called without a matrix.
        void* data = nullptr;
        object_method(matrix, "getinfo"_sym, &info);
        object_method(matrix, "getdata"_sym, &data);
        return info.type == "char"_sym && info.planes == 4 && info.dimensions > 0 &&
                       info.sizes[0] > 0 && height() > 0
                   ? (uint8_t*)data
                   : nullptr;
    }
    // A matrix with one dimension counts as a single row, and its second size is not looked at.
    long height() const { return info.dimensions > 1 ? info.sizes[1] : 1; }

    void* matrix = nullptr;
    matrix_info info{};

private:
    void* before = nullptr;
};

// A cell is a pixel from back to front.
void copy_reversed(const uint8_t* from, uint8_t* to, long count) {
    for (long i = 0; i < count; ++i) {
        uint32_t pixel;
        memcpy(&pixel, from + i * 4, 4);
        pixel = __builtin_bswap32(pixel);
        memcpy(to + i * 4, &pixel, 4);
    }
}

long sketch_image_fromnamedmatrix(sketch_image* x, symbol*, long argc, atom* argv) {
    // Lives until the function returns, so the matrix stays locked while its cells are read.
    Matrix named(argc, argv);
    const uint8_t* const cells = named.matrix ? named.cells() : nullptr;
    if (!cells)
        return -1;
    // The image takes the size of the matrix before the copy. A matrix of the wrong kind has
    // already been refused, with the old image intact.
    x->width = named.info.sizes[0];
    x->height = named.height();
    if (sketch_image_rebuild(x))
        return -1;
    const bitmap pixels(x->surface->image, bitmap::writeOnly);
    for (int y = 0; y < pixels.height; ++y)
        copy_reversed(cells + y * named.info.strides[1], pixels.getLinePointer(y), pixels.width);
    return 0;
}

long sketch_image_tonamedmatrix(sketch_image* x, symbol*, long argc, atom* argv) {
    Matrix named(argc, argv);
    if (!named.matrix || !x->surface)
        return -1;
    // Fetched first so that the fields not set below go back to the matrix as they were.
    object_method(named.matrix, "getinfo"_sym, &named.info);
    named.info.type = "char"_sym;
    named.info.dimensions = 2;
    named.info.sizes[0] = x->width;
    named.info.sizes[1] = x->height;
    object_method(named.matrix, "setinfo"_sym, &named.info);
    // Asks for the description again, because the matrix decides for itself what it accepts of the
    // new one.
    uint8_t* const cells = named.cells();
    if (!cells)
        return -1;
    const bitmap pixels(x->surface->image, bitmap::readOnly);
    // It may have kept its size.
    const long width = std::min<long>(pixels.width, named.info.sizes[0]);
    // Limited to the smaller of the two heights, so that neither the image nor the matrix is
    // passed at its end.
    for (int y = 0; y < std::min<long>(pixels.height, named.height()); ++y)
        copy_reversed(pixels.getLinePointer(y), cells + y * named.info.strides[1], width);
    return 0;
}

// --- The class

t_jsurface* sketch_image_getsurface(sketch_image* x) { // stays the object's
    return x->surface;
}

void* sketch_image_new(symbol*, long argc, atom* argv) {
    auto* const x = (sketch_image*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // The first argument may be an object or a file name to start from. Then the size arguments
    // begin one place later.
    const atom* const from =
        argc > 0 && (argv->type == ATYPE_OBJ || argv->type == ATYPE_SYM) ? argv : nullptr;
    const long first = from != nullptr;
    // Set before anything is loaded, because a failed load makes a black image of this size.
    // Without arguments it is 32 by 32.
    x->width = std::max(long_argument(argc, argv, first, 32), 1L);
    x->height = std::max(long_argument(argc, argv, first + 1, x->width), 1L);
    if (from && from->type == ATYPE_OBJ)
        sketch_image_fromobject(x, *from);
    else if (from)
        sketch_image_fromfile(x, from->value.as_sym);
    // Still null when there was nothing to load or the file was not found.
    if (!x->surface)
        sketch_image_rebuild(x);
    return x;
}

void sketch_image_free(sketch_image* x) {
    jgraphics_surface_destroy(x->surface);
}

} // namespace

void sketch_image_init() {
    // Makes a second call harmless, so the class is not registered twice.
    if (s_class)
        return;
    zubclass* const c =
        class_new("sketch_image", (method)sketch_image_new, (method)sketch_image_free,
                  sizeof(sketch_image), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(sketch_image, extension));
    // The messages in this table share one signature, which is why a single loop can register
    // them.
    const struct {
        const char* name;
        method function;
    } messages[] = {
        {"read", (method)sketch_image_read},
        {"setpixel", (method)sketch_image_setpixel},
        {"clear", (method)sketch_image_clear},
        {"clearchannel", (method)sketch_image_clearchannel},
        {"alphachroma", (method)sketch_image_alphachroma},
        {"copypixels", (method)sketch_image_copypixels},
        {"blendpixels", (method)sketch_image_blendpixels},
        {"copychannel", (method)sketch_image_copychannel},
        {"blendchannel", (method)sketch_image_blendchannel},
        {"flip", (method)sketch_image_flip},
        {"adjustchannel", (method)sketch_image_adjustchannel},
        {"swapxy", (method)sketch_image_swapxy},
        {"scale", (method)sketch_image_scale},
        {"fromnamedmatrix", (method)sketch_image_fromnamedmatrix},
        {"tonamedmatrix", (method)sketch_image_tonamedmatrix},
    };
    for (const auto& each : messages)
        class_addmethod(c, each.function, each.name, ATYPE_GIMME, 0);
    // Registered apart from the others because it returns its answer through an extra atom.
    class_addmethod(c, (method)sketch_image_getpixel, "getpixel", ATYPE_GIMMEBACK, 0);
    for (const char* name : {"getsurface", "get_image_surface"})
        class_addmethod(c, (method)sketch_image_getsurface, name, ATYPE_CANT, 0);
    // Reading takes the two longs straight from the object, while writing goes through set_size to
    // rebuild the image.
    class_addattr(c, attr_offset_array_new("size", "long"_sym, 2, 0, nullptr, (method)set_size, 0,
                                           offsetof(sketch_image, width)));
    s_class = c;
    class_register("nobox"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
