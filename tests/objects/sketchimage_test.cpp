/*
 * Checks the sketch_image object by sending it messages and comparing its bytes with expected
 * ones. Small helpers make objects by class name, send messages and lock a surface to get at its
 * pixels. Pictures come from numbers, files, other images, an mgraphics object, a small class
 * defined here and a matrix. The fixture registers the classes before a test runs, while the
 * matrix library is added in the middle of the last test, after a check of what happens without
 * it. Random copies are compared with a plain loop that works out the pixels anew.
 */
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "objects/sketchimage.h"
#include "patcher/startupclasses.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kernel.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/path.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <random>

namespace {

using Object = std::unique_ptr<void, decltype(&object_free)>;
using atoms = std::vector<atom>;

Object make(atoms arguments, const char* name = "sketch_image") {
    return {object_new_typed("nobox"_sym, gensym(name), (long)arguments.size(), arguments.data()),
            object_free};
}

// The method's own answer.
long send(const Object& x, const char* message, atoms arguments = {}) {
    // Takes what the function itself returns, so a 0 or -1 is seen directly. getpixel answers with
    // an atom and goes through object_method_typed instead.
    return (long)object_method(x.get(), gensym(message), gensym(message), (long)arguments.size(),
                               arguments.data());
}

t_jsurface* surface(const Object& x) {
    return (t_jsurface*)object_method(x.get(), "getsurface"_sym);
}

long width(const Object& x) {
    return jgraphics_image_surface_get_width(surface(x));
}

long height(const Object& x) {
    return jgraphics_image_surface_get_height(surface(x));
}

using pixel = std::array<int, 4>; // blue, green, red, alpha

struct Pixels {
    explicit Pixels(t_jsurface* s) : surface(s) {
        first = (uint8_t*)jgraphics_image_surface_lockpixels(
            s, 0, 0, jgraphics_image_surface_get_width(s), jgraphics_image_surface_get_height(s),
            &stride, nullptr);
    }
    ~Pixels() { jgraphics_image_surface_unlockpixels(surface, first); }
    // Rows are stride bytes apart, which may be more than four times the width. With a stride of
    // 16, pixel (2, 1) is at byte 16 + 8 = 24.
    uint8_t* at(long x, long y) const { return first + y * stride + x * 4; }

    t_jsurface* surface;
    uint8_t* first;
    // Set before the constructor's body runs, so the stride that the lock fills in there is kept.
    long stride = 0;
};

// Row by row.
std::vector<pixel> pixels(const Object& x) {
    std::vector<pixel> all;
    const Pixels from(surface(x));
    for (long y = 0; y < height(x); ++y)
        for (long i = 0; i < width(x); ++i) {
            const uint8_t* p = from.at(i, y);
            all.push_back({p[0], p[1], p[2], p[3]});
        }
    return all;
}

pixel at(const Object& x, long i, long y) {
    return pixels(x)[(size_t)(y * width(x) + i)];
}

Object random_image(std::mt19937& random) {
    Object x = make({long_atom((long)random() % 9 + 1), long_atom((long)random() % 9 + 1)});
    // About a quarter of the bytes below are forced to 255 or 0, the ends of the range, which
    // chance alone would give once in 256 each.
    const Pixels to(surface(x));
    for (long y = 0; y < height(x); ++y)
        for (long i = 0; i < width(x) * 4; ++i)
            to.at(0, y)[i] = random() % 4 ? (uint8_t)random() : (random() % 2 ? 255 : 0);
    return x;
}

// Stands for an object of an outside library, which draws at twice its size when "fsaa" is on.
struct sketch {
    object header;
    t_jsurface* surface;
    long fsaa;
};

zubclass* s_sketch;

t_jsurface* sketch_getsurface(sketch* x) {
    return x->surface;
}

void sketch_free(sketch* x) {
    jgraphics_surface_destroy(x->surface);
}

// Of the picture in an image.
Object make_sketch(const Object& image, bool fsaa) {
    auto* const x = (sketch*)object_alloc(s_sketch);
    // Shares the image's pixels instead of copying them; the reference, given back in sketch_free,
    // keeps them alive even if the image goes first.
    x->surface = jgraphics_surface_reference(surface(image));
    x->fsaa = fsaa;
    return {x, object_free};
}

class PixelImage : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        sketch_image_init();
        // The classes below are registered once and stay for the tests that follow.
        if (s_sketch)
            return;
        mgraphics_initclass();
        s_sketch = class_new("sketch", (method)object_alloc, (method)sketch_free, sizeof(sketch),
                             nullptr, ATYPE_CANT, 0);
        class_addmethod(s_sketch, (method)sketch_getsurface, "getsurface", ATYPE_CANT, 0);
        class_addattr(s_sketch, attr_offset_new("fsaa", "long"_sym, 0, nullptr, nullptr,
                                                offsetof(sketch, fsaa)));
        class_register("nobox"_sym, s_sketch);
    }
};

} // namespace

TEST_F(PixelImage, IsMadeOfASizeAFileOrAnotherImage) {
    const struct {
        atoms arguments;
        long width, height;
    } cases[] = {
        {{}, 32, 32},
        {{long_atom(5)}, 5, 5},
        {{long_atom(-3), long_atom(0)}, 1, 1},
        {{symbol_atom("nowhere.png"), long_atom(7), long_atom(3)}, 7, 3},
    };
    // No numbers give 32 by 32, one number a square, and numbers below 1 become 1. When a file
    // can't be found, the numbers after its name give the size.
    for (const auto& c : cases) {
        const Object x = make(c.arguments);
        EXPECT_EQ(width(x), c.width);
        EXPECT_EQ(height(x), c.height);
        EXPECT_EQ(at(x, 0, 0), (pixel{0, 0, 0, 255}));
    }
    EXPECT_EQ(posted(), "sketch_image: can't find file nowhere.png");

    const Object x = make({long_atom(3), long_atom(2)});
    // The order is x, y, red, green, blue, alpha. 2 is held to 1 and -1 to 0, and 0.5 * 255 =
    // 127.5 is cut to 127, the blue that comes first in a pixel.
    EXPECT_EQ(send(x, "setpixel",
                   {long_atom(2), long_atom(1), long_atom(2), long_atom(-1), float_atom(0.5),
                    float_atom(1)}),
              0);
    EXPECT_EQ(at(x, 2, 1), (pixel{127, 0, 255, 255}));
    EXPECT_EQ(send(x, "setpixel", {long_atom(3), long_atom(1)}), -1);
    const Object copy = make({object_atom(x.get())});
    EXPECT_EQ(pixels(copy), pixels(x));
    atom answer, where[] = {long_atom(2), long_atom(1)};
    object_method_typed(x.get(), "getpixel"_sym, 2, where, &answer);
    // getpixel tells red first, and from 0 to 1: 127 / 255 = 0.498039 is the blue. The array
    // belongs to the caller, who frees it below.
    EXPECT_EQ(describe(4, ((_atomarray*)atom_getobj(&answer))->av), "f1 f0 f0.498039 f1");
    object_free(atom_getobj(&answer));
}

TEST_F(PixelImage, KeepsColoursAsTheyWereBeforeAlpha) {
    // What is drawn or read from a file has its colours multiplied.
    t_jsurface* const drawn = jgraphics_image_surface_create(SURFACE_ARGB, 2, 1);
    jgraphics_image_surface_set_pixel(drawn, 0, 0, {1, 0.5, 0, 0.5});
    EXPECT_EQ(jgraphics_image_surface_writepng(drawn, "half.png", id()), 0);
    jgraphics_surface_destroy(drawn);
    path_setdefault(id(), 0);
    const Object file = make({symbol_atom("half.png")});
    const Object drawing = make({long_atom(2), long_atom(1)}, "mgraphics");
    jgraphics_image_surface_set_pixel(
        (t_jsurface*)object_method(drawing.get(), "get_surface_private"_sym), 0, 0,
        {1, 0.5, 0, 0.5});
    const Object copy = make({object_atom(drawing.get())});
    for (const Object* each : {&file, &copy}) {
        EXPECT_EQ(width(*each), 2);
        // Green 0.5 at alpha 0.5 is kept as about 64; divided by the alpha again, 64 * 255 / 128 =
        // 127.5. An error of one step before that becomes two after it, hence the margin of 3.
        const pixel half = at(*each, 0, 0), expected = {0, 128, 255, 128};
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(half[i], expected[i], 3); // both ways are rounded
        EXPECT_EQ(at(*each, 1, 0), (pixel{0, 0, 0, 0}));
    }

    write("broken.png", "no picture");
    EXPECT_EQ(send(copy, "read", {symbol_atom("broken.png")}), -1);
    // A file that can't be read leaves the size of 2 by 1 but not the old picture: both pixels are
    // black and opaque.
    EXPECT_EQ(pixels(copy), std::vector<pixel>(2, {0, 0, 0, 255}));
}

TEST_F(PixelImage, CopiesAndBlendsWhatBothImagesHave) {
    std::mt19937 random(2);
    for (int run = 0; run < 2000; ++run) {
        const Object x = random_image(random), other = random_image(random);
        // The sources take turns: run 0 has a sketch_image, run 1 a sketch, run 2 a sketch at
        // twice its size. In every 21st run the image is its own source, so the two areas may
        // overlap.
        const bool fsaa = run % 3 == 2, is_sketch = run % 3, itself = !is_sketch && run % 7 == 0;
        const Object from = is_sketch ? make_sketch(other, fsaa) : Object(nullptr, object_free);
        const Object& source = is_sketch ? from : itself ? x : other;
        // Read before the call, so that the loop below works from the old pixels even when an
        // image is copied onto itself.
        const auto before = pixels(x), given = pixels(itself ? x : other);
        const long givenwidth = width(itself ? x : other);
        // With fsaa the source counts as half as large, cut down: 9 becomes 4, and 1 becomes 0,
        // which leaves nothing to copy.
        const long fromwidth = givenwidth >> fsaa, fromheight = height(itself ? x : other) >> fsaa;
        long r[6]; // where to, where from, size
        atoms arguments = {object_atom(source.get())};
        const double alpha = (double)(random() % 7) / 4 - 0.25;
        const bool blend = random() % 2;
        if (blend)
            arguments.push_back(float_atom(alpha));
        // The assignment inside the call keeps the numbers, from -4 to 10, in r for the loop
        // below.
        for (long& each : r)
            arguments.push_back(long_atom(each = random() % 3 ? (long)(random() % 15) - 4 : 0));
        EXPECT_EQ(send(x, blend ? "blendpixels" : "copypixels", arguments), 0);

        auto expected = before;
        const long w = r[4] < 1 ? fromwidth : r[4], h = r[5] < 1 ? fromheight : r[5];
        for (long j = 0; j < h; ++j)
            for (long i = 0; i < w; ++i) {
                const long tox = r[0] + i, toy = r[1] + j;
                // A negative place in the source counts as 0, but one in the target cuts off what
                // falls outside. With r[0] = -2 and r[2] = -3, source column 2 lands in column 0.
                const long fromx = std::max(r[2], 0L) + i, fromy = std::max(r[3], 0L) + j;
                if (tox < 0 || toy < 0 || tox >= width(x) || toy >= height(x) ||
                    fromx >= fromwidth || fromy >= fromheight)
                    continue;
                pixel s = given[(size_t)(fromy * givenwidth + fromx)];
                // Four pixels make one, and the mean is cut down: 255, 0, 0 and 0 give 63.
                if (fsaa)
                    for (int c = 0; c < 4; ++c)
                        s[c] = (given[(size_t)(fromy * 2 * givenwidth + fromx * 2)][c] +
                                given[(size_t)(fromy * 2 * givenwidth + fromx * 2 + 1)][c] +
                                given[(size_t)((fromy * 2 + 1) * givenwidth + fromx * 2)][c] +
                                given[(size_t)((fromy * 2 + 1) * givenwidth + fromx * 2 + 1)][c]) /
                               4;
                pixel& d = expected[(size_t)(toy * width(x) + tox)];
                if (!blend) {
                    // The alpha of a sketch is not taken over; what is copied from it becomes
                    // opaque.
                    d = {s[0], s[1], s[2], is_sketch ? 255 : s[3]};
                    continue;
                }
                const double within = std::min(std::max(alpha, 0.0), 1.0);
                // An image's own alpha lowers the weight: at 0.5 an opaque pixel gives 128 * 255 /
                // 256 = 127. A sketch's alpha doesn't count, and 0.5 * 255 gives 127 as well.
                int weight = is_sketch ? (int)(within * 255) : (int)(within * 256) * s[3] / 256;
                // Full weight has to replace the old colour wholly: with 255, white over black
                // would give 255 * 255 / 256 = 254. The target keeps its own alpha, so the loop
                // below takes three channels.
                weight = weight == 255 ? 256 : weight;
                for (int c = 0; c < 3; ++c)
                    d[c] = (weight * s[c] + (256 - weight) * d[c]) / 256;
            }
        ASSERT_EQ(pixels(x), expected) << run << ": " << describe(arguments);
    }
}

TEST_F(PixelImage, ChangesChannels) {
    const Object x = make({long_atom(2), long_atom(1)}), other = make({long_atom(1)});
    const auto color = [](double r, double g, double b, double a) {
        return atoms{float_atom(r), float_atom(g), float_atom(b), float_atom(a)};
    };
    send(other, "clear", color(0.2, 0.4, 0.6, 0.8)); // 51 102 153 204
    const struct {
        // The last number of copychannel turns the value round: 255 - 153 is the 102 in alpha.
        // adjustchannel multiplies and then adds, so alpha becomes 127 + 25 = 152, and blue, 0 *
        // -9 + 9, is held to 255.
        const char* message;
        atoms arguments;
        long answer;
        pixel first, second; // after that, of a clear image
    } cases[] = {
        {"clearchannel",
         {symbol_atom("green"), float_atom(0.5)},
         0,
         {0, 127, 0, 255},
         {0, 127, 0, 255}},
        {"clearchannel", {symbol_atom("grey")}, -1, {0, 0, 0, 255}, {0, 0, 0, 255}},
        {"copychannel", {object_atom(other.get())}, 0, {0, 0, 51, 255}, {0, 0, 0, 255}},
        {"copychannel",
         {object_atom(other.get()), symbol_atom("blue"), symbol_atom("alpha"), long_atom(1)},
         0,
         {0, 0, 0, 102},
         {0, 0, 0, 255}},
        {"copychannel",
         {object_atom(x.get()), symbol_atom("alpha"), symbol_atom("blue")},
         0,
         {255, 0, 0, 255},
         {255, 0, 0, 255}},
        {"copychannel", {}, -1, {0, 0, 0, 255}, {0, 0, 0, 255}},
        {"blendchannel",
         {object_atom(other.get()), float_atom(0.5), symbol_atom("alpha"), symbol_atom("green")},
         0,
         {0, 102, 0, 255},
         {0, 0, 0, 255}},
        {"adjustchannel",
         {symbol_atom("alpha"), float_atom(0.5), float_atom(0.1)},
         0,
         {0, 0, 0, 152},
         {0, 0, 0, 152}},
        {"adjustchannel",
         {symbol_atom("blue"), float_atom(-9), float_atom(9)},
         0,
         {255, 0, 0, 255},
         {255, 0, 0, 255}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.message) + " " + describe(c.arguments));
        send(x, "clear");
        EXPECT_EQ(send(x, c.message, c.arguments), c.answer);
        EXPECT_EQ(pixels(x), (std::vector<pixel>{c.first, c.second}));
    }
}

TEST_F(PixelImage, MakesAColourTransparent) {
    const Object x = make({long_atom(5), long_atom(1)});
    const double greens[] = {1, 0.91, 0.85, 0.8, 0.5};
    for (long i = 0; i < 5; ++i)
        send(x, "setpixel", {long_atom(i), long_atom(0), long_atom(0), float_atom(greens[i])});
    EXPECT_EQ(send(x, "alphachroma",
                   {long_atom(0), long_atom(1), long_atom(0), float_atom(0.1), float_atom(0.1),
                    long_atom(0), long_atom(1)}),
              0);
    std::vector<int> alphas;
    for (const pixel& each : pixels(x))
        alphas.push_back(each[3]);
    // Green 0.85 is stored as 216, which is 39 from the 255 sought. With 0.1 taken as 25 steps for
    // both the limit and the fade, it is 14 / 25 of the way out: 142. At 0.8 the distance is 51
    // and the fade is over.
    EXPECT_EQ(alphas, (std::vector<int>{0, 0, 142, 255, 255}));
    // The second is just as far away as that. Nothing fades.
    send(x, "alphachroma", {long_atom(0), long_atom(1), long_atom(0), float_atom(23 / 256.)});
    alphas.clear();
    for (const pixel& each : pixels(x))
        alphas.push_back(each[3]);
    // 0.91 is stored as 232, which is 23 from 255, and the limit itself still counts as near
    // enough. The third goes from 142 back to 255: alpha is set anew and not just lowered.
    EXPECT_EQ(alphas, (std::vector<int>{0, 0, 255, 255, 255}));
}

TEST_F(PixelImage, TurnsAndChangesItsSize) {
    const Object x = make({long_atom(3), long_atom(2)});
    const auto reset = [&] {
        atom size[] = {long_atom(3), long_atom(2)};
        object_method_typed(x.get(), "size"_sym, 2, size, nullptr);
        // Numbers the pixels 0 to 5 in red. The half keeps i from being cut to i - 1 when it is
        // multiplied by 255 again.
        for (long i = 0; i < 6; ++i)
            send(x, "setpixel", {long_atom(i % 3), long_atom(i / 3), float_atom((i + 0.5) / 255)});
    };
    const auto reds = [&] {
        std::string all;
        for (const pixel& each : pixels(x))
            all += std::to_string(each[2]);
        return all;
    };
    const struct {
        const char* message;
        atoms arguments;
        // After reset the reds read 012345 in rows of three. Swapping x and y gives the rows 03,
        // 14 and 25. flip without numbers turns both ways, and flip 0 still turns top to bottom.
        const char* reds;
        long width;
    } cases[] = {
        {"flip", {}, "543210", 3},
        {"flip", {long_atom(1), long_atom(0)}, "210543", 3},
        {"flip", {long_atom(0)}, "345012", 3},
        {"swapxy", {}, "031425", 2},
    };
    for (const auto& c : cases) {
        reset();
        EXPECT_EQ(send(x, c.message, c.arguments), 0);
        EXPECT_EQ(reds(), c.reds) << c.message;
        EXPECT_EQ(width(x), c.width);
        EXPECT_EQ(object_attr_getlong(x.get(), "size"_sym), c.width);
    }
    EXPECT_EQ(send(x, "scale"), 0);
    EXPECT_EQ(width(x), 2);
    EXPECT_EQ(send(x, "scale", {long_atom(2), long_atom(9)}), 0);
    EXPECT_EQ(width(x), 4);
    EXPECT_EQ(height(x), 9);
    EXPECT_EQ(at(x, 3, 8), (pixel{0, 0, 5, 255}));

    // A size that can't be made leaves the image as it was when scale asks for it. The size
    // attribute below leaves no surface at all, and then the listed messages must answer -1.
    EXPECT_EQ(send(x, "scale", {long_atom(70000)}), -1);
    EXPECT_EQ(width(x), 4);
    atom huge = long_atom(70000);
    object_method_typed(x.get(), "size"_sym, 1, &huge, nullptr);
    EXPECT_FALSE(surface(x));
    for (const char* message : {"setpixel", "clear", "clearchannel", "alphachroma", "flip",
                                "swapxy", "adjustchannel", "tonamedmatrix"})
        EXPECT_EQ(send(x, message), -1) << message;
    EXPECT_EQ(posted(),
              "sketch_image: could not create image\nsketch_image: could not create image");
}

namespace {

struct info {
    long size;
    symbol* type;
    long flags, dimensions, sizes[32], strides[32], planes;
};

// A small matrix with room for 8 by 8 cells, and the library that knows it as "pixels".
struct matrix {
    object header;
    info about;
    long locked;
    uint8_t cells[8 * 64]; // rows are longer than a row of cells
};

matrix* s_matrix;

long matrix_lock(matrix* x, long on) {
    return std::exchange(x->locked, on);
}

void matrix_getinfo(matrix* x, info* about) {
    *about = x->about;
}

// Takes no more than 8 by 8 and keeps its own planes without saying so; a caller has to ask
// getinfo what it got. Strides are taken as given, so the 64 lasts only if the caller passes it
// back.
void matrix_setinfo(matrix* x, const info* about) {
    const long planes = x->about.planes;
    x->about = *about;
    x->about.planes = planes;
    for (long i : {0, 1})
        x->about.sizes[i] = std::min(about->sizes[i], 8L);
}

void matrix_getdata(matrix* x, uint8_t** data) {
    *data = x->locked ? x->cells : nullptr;
}

void* find_matrix(symbol* name) {
    return name == "pixels"_sym ? s_matrix : nullptr;
}

void* nothing() {
    return nullptr;
}

void make_matrix() {
    zubclass* const library =
        class_new("vurble", (method)object_alloc, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    for (const char* name :
         {"exp_vbl_object_method", "exp_vbl_object_getmethod", "exp_zub_vbl_obex_vblob_get",
          "exp_zub_vbl_method_is_attr", "exp_zub_vbl_method_is_undocumented",
          "exp_zub_vbl_method_is_groupreference", "exp_zub_vbl_obex_attrlist_get",
          "exp_vbl_mop_ioproc_tosym", "exp_zub_vbl_classex_get", "exp_zub_defer_method",
          "exp_zub_vbl_usurp_method"})
        class_addmethod(library, (method)nothing, name, ATYPE_CANT, 0);
    class_addmethod(library, (method)find_matrix, "exp_vbl_object_findregistered", ATYPE_CANT, 0);
    class_register("nobox"_sym, library);
    auto* const bound = (object*)object_alloc(library);
    "vurble"_sym->thing = bound;
    // The name leads to the library just during this call. It is unbound before the object is
    // freed, so that it doesn't point to what is gone.
    EXPECT_TRUE(obex_vbl_init());
    "vurble"_sym->thing = nullptr;
    object_free(bound);

    zubclass* const c = class_new("testmatrix", (method)object_alloc, nullptr, sizeof(matrix),
                                  nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)matrix_lock, "lock", ATYPE_CANT, 0);
    class_addmethod(c, (method)matrix_getinfo, "getinfo", ATYPE_CANT, 0);
    class_addmethod(c, (method)matrix_setinfo, "setinfo", ATYPE_CANT, 0);
    class_addmethod(c, (method)matrix_getdata, "getdata", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_matrix = (matrix*)object_alloc(c);
    // Twice the 32 bytes that 8 cells of 4 planes take, so code that counts on packed rows lands
    // in the wrong place.
    s_matrix->about.strides[1] = 64;
    s_matrix->about.planes = 4;
}

} // namespace

TEST_F(PixelImage, GoesToMatricesAndComesBack) {
    const atoms name = {symbol_atom("pixels")};
    std::mt19937 random(3);
    const Object x = make({long_atom(5), long_atom(3)}), y = make({});
    for (long i = 0; i < 15; ++i)
        send(x, "setpixel",
             {long_atom(i % 5), long_atom(i / 5), float_atom(0.1), float_atom(0.2), float_atom(0.3),
              float_atom((double)i / 15)});
    EXPECT_EQ(send(x, "tonamedmatrix", name), -1); // no library
    make_matrix();
    EXPECT_EQ(send(x, "tonamedmatrix"), -1);
    EXPECT_EQ(send(x, "tonamedmatrix", {symbol_atom("others")}), -1);
    // Neither 0 nor 1, so that the check below can tell a state put back from a lock simply
    // cleared or set. matrix_lock answers with the old state for this.
    s_matrix->locked = 2;
    EXPECT_EQ(send(x, "tonamedmatrix", name), 0);
    EXPECT_EQ(s_matrix->locked, 2);
    // Byte 64 starts row 1, so this is pixel 5, with alpha 5 / 15 * 255 = 85.
    EXPECT_EQ(std::vector<int>(s_matrix->cells + 64, s_matrix->cells + 68),
              (std::vector<int>{85, 25, 51, 76})); // alpha, red, green, blue
    EXPECT_EQ(send(y, "fromnamedmatrix", name), 0);
    EXPECT_EQ(pixels(y), pixels(x));

    s_matrix->about.planes = 3;
    // Three planes are refused; y keeps its picture, and the lock is put back on this way out too.
    EXPECT_EQ(send(y, "fromnamedmatrix", name), -1);
    EXPECT_EQ(pixels(y), pixels(x));
    EXPECT_EQ(s_matrix->locked, 2);
    s_matrix->about.planes = 4;

    const Object large = make({long_atom(20), long_atom(20)}); // more than the matrix takes
    EXPECT_EQ(send(large, "tonamedmatrix", name), 0);
    EXPECT_EQ(send(y, "fromnamedmatrix", name), 0);
    // setinfo gave 8 by 8 for the 20 by 20 asked for, and y takes the size the matrix has.
    EXPECT_EQ(width(y), 8);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
