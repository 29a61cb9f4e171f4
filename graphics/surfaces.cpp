// Surfaces: images in memory, read from files and written to them.
#include "files/loading/wholefile.h"
#include "files/paths/pathfiles.h"
#include "files/types/filetype.h"
#include "graphics/context.h"
#include "graphics/photoorientation.h"
#include "platform/bundle.h"
#include "system/diskfile.h"
#include "zub/path.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <new>
#include <string>

using bitmap = juce::Image::BitmapData;

// --- Making and freeing

static std::mutex s_lock; // guards the cache and the counting down to zero
// Surfaces by file, without references of its own: a changed file is read again once nobody uses
// the old image.
static auto& s_cache = *new std::map<std::string, t_jsurface*>;

constexpr long largest_side = 65500;     // that image files can have
// At four bytes a pixel this is 1 GiB. 16384 by 16384 just fits.
constexpr long largest_image = 1L << 28; // pixels

// The surface shares the pixels with the given image, as juce::Image is a counted handle; nothing
// is copied. The caller gives it back with jgraphics_surface_destroy. Null if there is no memory.
t_jsurface* jgraphics_image_surface_create_from_juce_image(const juce::Image& image) {
    t_jsurface* s = new (std::nothrow) t_jsurface;
    if (s)
        s->image = image;
    return s;
}

// Sizes below 1 become 1. The image starts out transparent and is ARGB whatever format is asked
// for. Null if it is too large or there is no memory.
t_jsurface* jgraphics_image_surface_create(long, long width, long height) {
    width = std::max(width, 1L);
    height = std::max(height, 1L);
    // The sides are checked before the product, which can then be 65500 * 65500 at most and
    // doesn't overflow. 65500 by 4000 passes, 65500 by 4100 has too many pixels.
    if (width > largest_side || height > largest_side || width * height > largest_image)
        return nullptr;
    try {
        return jgraphics_image_surface_create_from_juce_image( // whose pixels can be handed out
            juce::Image(juce::Image::ARGB, (int)width, (int)height, true,
                        juce::SoftwareImageType()));
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

// Shares the pixels with the surface. A null surface gives an image that isn't valid.
juce::Image jgraphics_image_from_surface(t_jsurface* s) {
    return s ? s->image : juce::Image();
}

// Takes no lock itself, so it can be called with s_lock held, as the lookup in the cache does.
t_jsurface* jgraphics_surface_reference(t_jsurface* s) {
    if (s)
        ++s->references;
    return s;
}

// Takes s_lock, so it must not be called by code that holds it: the mutex can't be locked twice by
// one thread.
void jgraphics_surface_destroy(t_jsurface* s) {
    if (!s)
        return;
    {
        std::lock_guard hold(s_lock);
        // Counting down and leaving the cache happen under one lock. Otherwise another thread
        // could find the surface in the cache after its count reached zero and get one that is
        // about to be deleted.
        if (--s->references > 0)
            return;
        // Searched by surface, because the surface doesn't know its pathname. One that was never
        // in the cache matches nothing.
        std::erase_if(s_cache, [&](const auto& entry) { return entry.second == s; });
    }
    // No other thread can find it any more, so the pixels are freed without holding up the cache.
    delete s;
}

// The caller's copy, with a zero behind it.
static long hand_out(const void* bytes, size_t size, void** data, long* length) {
    // Both results are required. The caller frees the data with sysmem_freeptr.
    if (!data || !length)
        return -1;
    *data = sysmem_newptr(size + 1);
    if (!*data)
        return -1;
    // The length leaves out the zero: four characters of text take five bytes and give the length
    // 4.
    memcpy(*data, bytes, size);
    ((char*)*data)[size] = 0;
    *length = (long)size;
    return 0;
}

// Where encoded images become surfaces, whether from files, resources or Base64. Null for no data,
// for data that JUCE can't decode and for lack of memory.
static t_jsurface* from_bytes(const void* data, size_t size) {
    if (!data || !size)
        return nullptr;
    try {
        // The format is recognised by the bytes, so a wrong suffix of the file does no harm.
        const juce::Image decoded = juce::ImageFileFormat::loadFrom(data, size);
        if (!decoded.isValid())
            return nullptr;
        // Converted to ARGB in ordinary memory, so that the pixels can be locked and handed out
        // like those of a new surface. The orientation is read from the encoded bytes, and the
        // image is turned to match.
        return jgraphics_image_surface_create_from_juce_image(photo_upright(
            juce::SoftwareImageType().convert(decoded.convertedToFormat(juce::Image::ARGB)),
            photo_orientation(data, size)));
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

t_jsurface* jgraphics_image_surface_create_from_filedata(const void* data, long length) {
    // A negative length would become a huge one as size_t; as 0 it gives null.
    return from_bytes(data, (size_t)std::max(length, 0L));
}

t_jsurface* jgraphics_image_surface_create_from_file(const char* name, short path) {
    const sysmem_handle bytes = wholefile_read(name, path);
    if (!bytes)
        return nullptr;
    t_jsurface* const s = from_bytes(*bytes, sysmem_handlesize(bytes));
    // The decoded image has its own memory, so the file's bytes can go, whether decoding worked or
    // not.
    sysmem_freehandle(bytes);
    return s;
}

// Finds name below the resources folder of the plug-in's bundle. Gives 0 or -1; only after 0 are
// data and length set for use, and the caller frees the data.
long jgraphics_get_resource_data(void* plugin, const char* name, void** data, long* length) {
    juce::MemoryBlock bytes;
    if (!plugin || !name ||
        !juce::File(bundle_resources((bundle*)plugin)).getChildFile(name).loadFileAsData(bytes))
        return -1;
    return hand_out(bytes.getData(), bytes.getSize(), data, length);
}

t_jsurface* jgraphics_image_surface_create_from_resource(void* plugin, const char* name) {
    void* data;
    long length;
    // The two variables have no value until this succeeds, so the early return must not free
    // anything.
    if (jgraphics_get_resource_data(plugin, name, &data, &length))
        return nullptr;
    t_jsurface* s = from_bytes(data, (size_t)length);
    sysmem_freeptr(data);
    return s;
}

// Callers that ask for the same file share one surface, and each gives back its own reference with
// jgraphics_surface_destroy. The full pathname is the key of the cache.
t_jsurface* jgraphics_image_surface_create_referenced(const char* name, short path) {
    char pathname[PATH_NAME_SIZE];
    if (!name || path_topathname(path, name, pathname))
        return nullptr;
    // Call it with s_lock held. It counts the caller's reference before the lock is released, so
    // that the surface can't be deleted in between.
    const auto find = [&]() -> t_jsurface* {
        const auto found = s_cache.find(pathname);
        return found == s_cache.end() ? nullptr : jgraphics_surface_reference(found->second);
    };
    {
        std::lock_guard hold(s_lock);
        if (t_jsurface* s = find())
            return s;
    }
    // Read without the lock, so that a slow file doesn't hold up other threads. The price is that
    // two threads may read the same file at once.
    t_jsurface* read = jgraphics_image_surface_create_from_file(name, path);
    if (!read)
        return nullptr;
    t_jsurface* other;
    {
        std::lock_guard hold(s_lock);
        // If threads A and B both missed and A stored its surface first, B finds it here, gets a
        // reference to it and throws its own away. So the cache has one surface for a pathname.
        other = find(); // read by another thread meanwhile
        if (!other)
            s_cache[pathname] = read;
    }
    if (!other)
        return read;
    // Done after the lock was released, because destroying takes it again.
    jgraphics_surface_destroy(read);
    return other;
}

// Shown in place of an image that can't be read: a crossed box.
static t_jsurface* new_placeholder() {
    t_jsurface* s = jgraphics_image_surface_create(SURFACE_ARGB, 32, 32);
    t_jgraphics* g = jgraphics_create(s);
    jgraphics_set_source_rgb(g, 0.6, 0.6, 0.6);
    // Runs from 0.5 to 31.5, the middle of the outermost pixels of a side of 32.
    jgraphics_rectangle_draw_fast(g, 0.5, 0.5, 31, 31);
    jgraphics_line_draw_fast(g, 0, 0, 32, 32);
    jgraphics_line_draw_fast(g, 0, 32, 32, 0);
    jgraphics_destroy(g);
    return s;
}

// Null if there is no text or it isn't Base64. The text needs no zero at its end, since length
// limits it.
t_jsurface* jgraphics_image_surface_create_from_base64(const char* text, long length) {
    if (!text || length <= 0)
        return nullptr;
    juce::MemoryOutputStream bytes;
    if (!juce::Base64::convertFromBase64(bytes, juce::String(text, (size_t)length)))
        return nullptr;
    t_jsurface* s = from_bytes(bytes.getData(), bytes.getDataSize());
    // Text that was proper Base64 but gave no image is shown as the crossed box instead of
    // failing.
    return s ? s : new_placeholder();
}

// Copies the pixels, so the caller can free its data afterwards. They must be four bytes each, in
// the order of juce::PixelARGB.
static t_jsurface* from_pixels(const void* data, long width, long height, long stride,
                               bool premultiplied) {
    // Zero has to be refused here: jgraphics_image_surface_create would make it 1, and the copy
    // would read a pixel that the caller doesn't have.
    if (!data || width < 1 || height < 1)
        return nullptr;
    t_jsurface* s = jgraphics_image_surface_create(SURFACE_ARGB, width, height);
    if (!s)
        return nullptr;
    bitmap pixels(s->image, bitmap::writeOnly);
    for (int y = 0; y < pixels.height; ++y) {
        // The stride is the distance in bytes between rows and may be more than they need. Rows of
        // 3 pixels with a stride of 16 begin at 0, 16 and 32, and 12 bytes of each are copied.
        const uint8_t* from = (const uint8_t*)data + y * stride;
        auto* to = (juce::PixelARGB*)pixels.getLinePointer(y);
        memcpy((void*)to, from, (size_t)pixels.width * 4);
        // JUCE keeps ARGB pixels with the colours already multiplied by alpha. Left as they are,
        // half transparent pixels would be drawn too bright.
        if (!premultiplied)
            for (int x = 0; x < pixels.width; ++x)
                to[x].premultiply();
    }
    return s;
}

// For plain colours, which are multiplied by alpha in the copy.
t_jsurface* jgraphics_image_surface_create_for_data(const void* data, long, long width, long height,
                                                    long stride) {
    return from_pixels(data, width, height, stride, false);
}

// For colours that are multiplied by alpha already; doing it again would darken them.
t_jsurface* jgraphics_image_surface_create_for_data_premult(const void* data, long, long width,
                                                            long height, long stride) {
    return from_pixels(data, width, height, stride, true);
}

// --- Pixels

long jgraphics_image_surface_get_width(t_jsurface* s) {
    return s ? s->image.getWidth() : 0;
}

long jgraphics_image_surface_get_height(t_jsurface* s) {
    return s ? s->image.getHeight() : 0;
}

// The part of a rectangle that lies in the image. From x -5 with width 20, an image 10 wide leaves
// 0 to 10. A null surface, a size below 1 or a place outside gives an empty rectangle, so callers
// need just that one check.
static juce::Rectangle<int> cut(t_jsurface* s, long x, long y, long width, long height) {
    if (!s || width < 1 || height < 1)
        return {};
    const auto part = [](long from, long length, long size) {
        long end;
        // Only a sum that is too large can overflow, as length is at least 1. The end of the image
        // then serves as the end.
        if (__builtin_add_overflow(from, length, &end))
            end = size;
        // Clamped before the cast: the size came from an int, so the results fit into one.
        return juce::Range<int>((int)std::clamp(from, 0L, size), (int)std::clamp(end, 0L, size));
    };
    const juce::Range<int> across = part(x, width, s->image.getWidth());
    const juce::Range<int> down = part(y, height, s->image.getHeight());
    return {across.getStart(), down.getStart(), across.getLength(), down.getLength()};
}

static void* lock(t_jsurface* s, const juce::Rectangle<int>& area, long* stride, long* pixelbytes,
                  bitmap::ReadWriteMode mode) {
    // Also covers a null surface, for which cut gives an empty area. The stride and pixelbytes are
    // not written then.
    if (area.isEmpty())
        return nullptr;
    // The surface keeps the lock alive while the caller works with the bare pointer, until
    // jgraphics_image_surface_unlockpixels.
    s->lock = std::make_unique<bitmap>(s->image, area.getX(), area.getY(), area.getWidth(),
                                       area.getHeight(), mode);
    if (stride)
        *stride = s->lock->lineStride;
    if (pixelbytes)
        *pixelbytes = s->lock->pixelStride;
    return s->lock->data;
}

// The pointer is to the first pixel of the part inside the image. With x -5 that is column 0, so
// callers that go over the edge must allow for it.
void* jgraphics_image_surface_lockpixels(t_jsurface* s, long x, long y, long width, long height,
                                         long* stride, long* pixelbytes) {
    return lock(s, cut(s, x, y, width, height), stride, pixelbytes, bitmap::readWrite);
}

void* jgraphics_image_surface_lockpixels_readonly(t_jsurface* s, long x, long y, long width,
                                                  long height, long* stride, long* pixelbytes) {
    return lock(s, cut(s, x, y, width, height), stride, pixelbytes, bitmap::readOnly);
}

void jgraphics_image_surface_unlockpixels(t_jsurface* s, void* pixels) {
    // Ends the lock only for the pointer that it gave out; other pointers change nothing.
    if (s && s->lock && s->lock->data == pixels)
        s->lock.reset();
}

void jgraphics_image_surface_unlockpixels_readonly(t_jsurface* s, void* pixels) {
    jgraphics_image_surface_unlockpixels(s, pixels);
}

void jgraphics_image_surface_get_pixel(t_jsurface* s, long x, long y, _jrgba* color) {
    if (!color)
        return;
    *color = {};
    // A rectangle of one pixel serves as the check of the bounds. Outside the image, or without a
    // surface, the colour stays all zero.
    if (!cut(s, x, y, 1, 1).isEmpty())
        *color = jrgba_from_juce_color(s->image.getPixelAt((int)x, (int)y));
}

void jgraphics_image_surface_set_pixel(t_jsurface* s, long x, long y, _jrgba color) {
    if (!cut(s, x, y, 1, 1).isEmpty())
        s->image.setPixelAt((int)x, (int)y, juce_color_from_jrgba(color));
}

// Moves the pixels inside the rectangle; none are written outside it. The strip that is left
// behind keeps its old pixels.
void jgraphics_image_surface_scroll(t_jsurface* s, long x, long y, long width, long height, long dx,
                                    long dy) {
    const juce::Rectangle<int> area = cut(s, x, y, width, height);
    // A shift as large as the area would leave nothing to move. This is also checked before dx and
    // dy are cut down to int.
    if (area.isEmpty() || std::abs(dx) >= area.getWidth() || std::abs(dy) >= area.getHeight())
        return;
    // Where the pixels arrive. In an area from 0 to 10 with dx 3 this is 3 to 10, filled from 0 to
    // 7; with dx -3 it is 0 to 7, filled from 3 to 10.
    const auto moved = area.translated((int)dx, (int)dy).getIntersection(area);
    s->image.moveImageSection(moved.getX(), moved.getY(), moved.getX() - (int)dx,
                              moved.getY() - (int)dy, moved.getWidth(), moved.getHeight());
}

void jgraphics_image_surface_clear(t_jsurface* s, long x, long y, long width, long height) {
    const juce::Rectangle<int> area = cut(s, x, y, width, height);
    // Makes the pixels transparent, the default colour of JUCE's clear.
    if (!area.isEmpty())
        s->image.clear(area);
}

void jgraphics_surface_set_device_offset(t_jsurface* s, double x, double y) {
    if (s)
        s->offset = {x, y};
}

void jgraphics_surface_get_device_offset(t_jsurface* s, double* x, double* y) {
    const _pt offset = s ? s->offset : _pt{};
    if (x)
        *x = offset.x;
    if (y)
        *y = offset.y;
}

static void draw(t_jgraphics* g, t_jsurface* s, const _rect& from, const _rect& to,
                 juce::Graphics::ResamplingQuality quality) {
    // Written as "not greater than zero" so that sizes that are not a number are refused too.
    if (!g || !g->target || !s || !s->image.isValid() ||
        !(from.width > 0 && from.height > 0 && to.width > 0) || !(to.height > 0))
        return;
    // Clip, opacity and quality are changed below and come back when this goes out of scope.
    juce::Graphics::ScopedSaveState state(*g->target);
    // The image is drawn whole, placed so that the wanted part lands on the destination. What
    // surrounds that part has to be clipped away; a complete image needs no clip.
    if (from.x > 0 || from.y > 0 || from.x + from.width < s->image.getWidth() ||
        from.y + from.height < s->image.getHeight()) // a part of it
        clip_to(g, to);
    g->target->setOpacity(1);
    g->target->setImageResamplingQuality(quality);
    const float scalex = (float)(to.width / from.width), scaley = (float)(to.height / from.height);
    // With a source from 10, 20 wide, and a destination from 100, 40 wide, the scale is 2: column
    // 10 goes to 0 and then to 100, column 30 to 20, 40 and 140. The context's own transform comes
    // last.
    draw_image(*g->target, s->image,
               juce::AffineTransform::translation((float)-from.x, (float)-from.y)
                   .scaled(scalex, scaley)
                   .translated((float)to.x, (float)to.y)
                   .followedBy(g->now.transform));
}

void jgraphics_image_surface_draw(t_jgraphics* g, t_jsurface* s, _rect source, _rect destination) {
    draw(g, s, source, destination, juce::Graphics::mediumResamplingQuality);
}

void jgraphics_image_surface_draw_fast(t_jgraphics* g, t_jsurface* s, _rect source,
                                       _rect destination) {
    draw(g, s, source, destination, juce::Graphics::lowResamplingQuality);
}

// --- Writing

enum { IMAGE_PNG = 0, IMAGE_JPEG = 1 };
// The first two are in the order of the formats above. GIF has a type here, but encode writes
// none.
constexpr uint32_t s_types[] = {filetype("PNG "), filetype("JPEG"), filetype("GIFf")};

// False for a format other than PNG and JPEG, for an image without pixels and for sides that are
// too long. The stream is of use only after true.
static bool encode(t_jsurface* s, long format, juce::MemoryOutputStream& bytes) {
    if (!s || !s->image.isValid() ||
        std::max(s->image.getWidth(), s->image.getHeight()) > largest_side)
        return false;
    if (format == IMAGE_PNG)
        return juce::PNGImageFormat().writeImageToStream(s->image, bytes);
    juce::JPEGImageFormat jpeg;
    jpeg.setQuality(0.9f);
    return format == IMAGE_JPEG && jpeg.writeImageToStream(s->image, bytes);
}

// Encodes everything in memory before the file is touched, so that an image that can't be encoded
// leaves an old file as it was.
static long write_file(t_jsurface* s, long format, uint32_t type, const char* name, short path) {
    juce::MemoryOutputStream bytes;
    if (!name || !encode(s, format, bytes))
        return -1;
    const long result = path_replacecontent(name, path, type, [&](int file) {
        size_t written;
        return disk_write(file, bytes.getData(), bytes.getDataSize(), 0, &written);
    });
    return result ? -1 : 0;
}

long jgraphics_image_surface_writejpeg(t_jsurface* s, const char* name, short path) {
    return write_file(s, IMAGE_JPEG, s_types[1], name, path);
}

long jgraphics_image_surface_writepng(t_jsurface* s, const char* name, short path) {
    return write_file(s, IMAGE_PNG, s_types[0], name, path);
}

// The caller gets the bytes of a complete image file and frees them with sysmem_freeptr.
long jgraphics_write_image_surface_to_filedata(t_jsurface* s, long format, void** data,
                                               long* length) {
    juce::MemoryOutputStream bytes;
    if (!encode(s, format, bytes))
        return -1;
    return hand_out(bytes.getData(), bytes.getDataSize(), data, length);
}

long jgraphics_write_image_surface_to_base64(t_jsurface* s, long format, char** text,
                                             long* length) {
    juce::MemoryOutputStream bytes;
    if (!encode(s, format, bytes))
        return -1;
    const juce::String encoded = juce::Base64::toBase64(bytes.getData(), bytes.getDataSize());
    // Base64 is ASCII, so the bytes are also the number of characters. The zero behind them makes
    // the result a C string.
    return hand_out(encoded.toRawUTF8(), encoded.getNumBytesAsUTF8(), (void**)text, length);
}

void jgraphics_getfiletypes(long* count, const uint32_t** types) {
    if (count)
        *count = std::size(s_types);
    // Points to the table itself, which the caller must not free.
    if (types)
        *types = s_types;
}

// Judges by the name alone and doesn't open the file. The last dot counts and case doesn't:
// "a.PNG" gives 1, "a.png.txt" gives 0, and so does a name without a dot.
long jgraphics_image_file_supported(const char* name, long) {
    const char* suffix = name ? strrchr(name, '.') : nullptr;
    if (!suffix)
        return 0;
    for (const char* known : {".png", ".jpg", ".jpeg", ".gif", ".svg"})
        if (!strcasecmp(suffix, known))
            return 1;
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
