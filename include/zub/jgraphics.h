// Drawing: contexts, paths, fonts, text layouts and colours.
//
// A null handle is legal everywhere: drawing does nothing, measuring gives 0. y grows downward,
// angles are radians, units are those of the canvas. Main thread, but measuring text: any thread.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct t_jgraphics t_jgraphics;
typedef struct t_jsurface t_jsurface;
typedef struct t_jpattern t_jpattern;
typedef struct jgraphics_path jgraphics_path;
typedef struct t_jfont t_jfont;
typedef struct t_jtextlayout t_jtextlayout;

void jgraphics_init(void);
void jgraphics_tester_initclass(void);

// --- Surfaces: images of four bytes a pixel (blue, green, red, alpha), the colours multiplied by
// alpha. Reference-counted, on any thread. Functions that make one answer null when they can't.

enum { SURFACE_ARGB = 0 };

t_jsurface* jgraphics_image_surface_create(long format, long width, long height);
t_jsurface* jgraphics_image_surface_create_from_file(const char* name, short path);
t_jsurface* jgraphics_image_surface_create_referenced(const char* name, short path); // shared
// Data that is no image gives a placeholder, text that is no base64 gives null.
t_jsurface* jgraphics_image_surface_create_from_base64(const char* text, long length);
t_jsurface* jgraphics_image_surface_create_from_filedata(const void* data, long length);
// From the resource folder of a plug-in, which "ext_main" was told. The data is for sysmem_freeptr.
t_jsurface* jgraphics_image_surface_create_from_resource(void* bundle, const char* name);
long jgraphics_get_resource_data(void* bundle, const char* name, void** data, long* length);
// Copies of the caller's pixels: straight colours, or multiplied by alpha.
t_jsurface* jgraphics_image_surface_create_for_data(const void* data, long format, long width,
                                                    long height, long stride);
t_jsurface* jgraphics_image_surface_create_for_data_premult(const void* data, long format,
                                                            long width, long height, long stride);
t_jsurface* jgraphics_surface_reference(t_jsurface* s);
void jgraphics_surface_destroy(t_jsurface* s);
long jgraphics_image_surface_get_width(t_jsurface* s);
long jgraphics_image_surface_get_height(t_jsurface* s);

// The rectangle is cut to the surface; null when nothing is left. One lock at a time.
void* jgraphics_image_surface_lockpixels(t_jsurface* s, long x, long y, long width, long height,
                                         long* stride, long* pixelbytes);
void* jgraphics_image_surface_lockpixels_readonly(t_jsurface* s, long x, long y, long width,
                                                  long height, long* stride, long* pixelbytes);
void jgraphics_image_surface_unlockpixels(t_jsurface* s, void* pixels);
void jgraphics_image_surface_unlockpixels_readonly(t_jsurface* s, void* pixels);
void jgraphics_image_surface_get_pixel(t_jsurface* s, long x, long y, _jrgba* color);
void jgraphics_image_surface_set_pixel(t_jsurface* s, long x, long y, _jrgba color);
void jgraphics_image_surface_scroll(t_jsurface* s, long x, long y, long width, long height, long dx,
                                    long dy);
void jgraphics_image_surface_clear(t_jsurface* s, long x, long y, long width, long height);

long jgraphics_image_surface_writejpeg(t_jsurface* s, const char* name, short path);
long jgraphics_image_surface_writepng(t_jsurface* s, const char* name, short path);
// 0 PNG, 1 JPEG. The caller frees the result with sysmem_freeptr.
long jgraphics_write_image_surface_to_base64(t_jsurface* s, long format, char** text, long* length);
long jgraphics_write_image_surface_to_filedata(t_jsurface* s, long format, void** data,
                                               long* length);
long jgraphics_image_file_supported(const char* name, long flags); // by its suffix
void jgraphics_getfiletypes(long* count, const uint32_t** types);  // four characters each

// Where the origin of contexts on this surface lies, in pixels.
void jgraphics_surface_set_device_offset(t_jsurface* s, double x, double y);
void jgraphics_surface_get_device_offset(t_jsurface* s, double* x, double* y);

// --- Contexts. Without a surface a context serves to build and measure paths.

t_jgraphics* jgraphics_create(t_jsurface* surface);
t_jgraphics* jgraphics_create_zoomed(t_jsurface* surface, double zoom);
t_jgraphics* jgraphics_reference(t_jgraphics* g);
t_jsurface* jgraphics_get_target(t_jgraphics* g); // null when it isn't a surface
void jgraphics_destroy(t_jgraphics* g);
void jgraphics_save(t_jgraphics* g); // all but the path
void jgraphics_restore(t_jgraphics* g);
void jgraphics_clip(t_jgraphics* g, double x, double y, double width, double height);

// What is drawn between push and pop goes to a transparent surface as large as the clip. The
// pattern draws it where it was drawn; the surface tells by its device offset. Both are the
// caller's.
void jgraphics_push_group(t_jgraphics* g);
t_jpattern* jgraphics_pop_group(t_jgraphics* g);
void jgraphics_pop_group_to_source(t_jgraphics* g);
t_jsurface* jgraphics_pop_group_surface(t_jgraphics* g);
t_jsurface* jgraphics_get_group_target(t_jgraphics* g); // the innermost group's, else the context's

// A point enters the path through the transform of that moment, a line's width follows the one at
// the time of the stroke.
typedef struct jgraphics_matrix {
    double xx, xy, x0; // x' = xx * x + xy * y + x0
    double yx, yy, y0;
} jgraphics_matrix;
ZUB_STATIC_ASSERT(sizeof(jgraphics_matrix) == 48);

void jgraphics_scale(t_jgraphics* g, double x, double y);
void jgraphics_translate(t_jgraphics* g, double x, double y);
void jgraphics_rotate(t_jgraphics* g, double angle);
void jgraphics_transform(t_jgraphics* g, const jgraphics_matrix* matrix);
void jgraphics_set_matrix(t_jgraphics* g, const jgraphics_matrix* matrix);
void jgraphics_get_matrix(t_jgraphics* g, jgraphics_matrix* matrix);
void jgraphics_identity_matrix(t_jgraphics* g); // back to the one it was made with
void jgraphics_user_to_device(t_jgraphics* g, double* x, double* y);
void jgraphics_device_to_user(t_jgraphics* g, double* x, double* y);

void jgraphics_matrix_init(jgraphics_matrix* m, double xx, double xy, double x0, double yx,
                           double yy, double y0);
void jgraphics_matrix_init_identity(jgraphics_matrix* m);
void jgraphics_matrix_init_translate(jgraphics_matrix* m, double x, double y);
void jgraphics_matrix_init_scale(jgraphics_matrix* m, double x, double y);
void jgraphics_matrix_init_rotate(jgraphics_matrix* m, double angle);
void jgraphics_matrix_translate(jgraphics_matrix* m, double x, double y);
void jgraphics_matrix_scale(jgraphics_matrix* m, double x, double y);
void jgraphics_matrix_rotate(jgraphics_matrix* m, double angle);
long jgraphics_matrix_invert(jgraphics_matrix* m); // -1, and unchanged, when it has no inverse
// First `a`, then `b`.
void jgraphics_matrix_multiply(jgraphics_matrix* result, const jgraphics_matrix* a,
                               const jgraphics_matrix* b);
void jgraphics_matrix_transform_point(const jgraphics_matrix* m, double* x, double* y);

// --- The current path belongs to the context.

void jgraphics_new_path(t_jgraphics* g);
void jgraphics_move_to(t_jgraphics* g, double x, double y);
void jgraphics_line_to(t_jgraphics* g, double x, double y);
void jgraphics_curve_to(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3,
                        double y3);
void jgraphics_rel_move_to(t_jgraphics* g, double dx, double dy);
void jgraphics_rel_line_to(t_jgraphics* g, double dx, double dy);
void jgraphics_rel_curve_to(t_jgraphics* g, double dx1, double dy1, double dx2, double dy2,
                            double dx3, double dy3);
void jgraphics_close_path(t_jgraphics* g);
void jgraphics_get_current_point(t_jgraphics* g, double* x, double* y);
// Clockwise from the top.
void jgraphics_arc(t_jgraphics* g, double x, double y, double radius, double start, double end);
void jgraphics_arc_negative(t_jgraphics* g, double x, double y, double radius, double start,
                            double end);
void jgraphics_ovalarc(t_jgraphics* g, double x, double y, double radiusx, double radiusy,
                       double start, double end);
void jgraphics_piesegment(t_jgraphics* g, double x, double y, double radius, double start,
                          double end);
void jgraphics_rectangle(t_jgraphics* g, double x, double y, double width, double height);
// The radius of a corner is half the oval.
void jgraphics_rectangle_rounded(t_jgraphics* g, double x, double y, double width, double height,
                                 double ovalwidth, double ovalheight);
void jgraphics_ellipse(t_jgraphics* g, double x, double y, double width, double height);
void jgraphics_oval(t_jgraphics* g, double x, double y, double width, double height);
// A speech bubble, whose pointer leaves the body at that proportion of a side: 0 top, 1 left, 2
// bottom, 3 right.
void jgraphics_bubble(t_jgraphics* g, long side, double x, double y, double width, double height,
                      double corner, double tipx, double tipy, double proportion,
                      double pointerwidth);
void jgraphics_triangle(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3,
                        double y3);
void jgraphics_path_roundcorners(t_jgraphics* g, double radius);
void jgraphics_fill_extents(t_jgraphics* g, double* x1, double* y1, double* x2, double* y2);
long jgraphics_in_fill(t_jgraphics* g, double x, double y);
void jgraphics_text_path(t_jgraphics* g, const char* text); // from the current point

jgraphics_path* jgraphics_copy_path(t_jgraphics* g); // the caller's, as the next one
// `join` 0 mitre, 1 round, 2 bevel; `cap` 0 butt, 1 round, 2 square.
jgraphics_path* jgraphics_path_createstroked(jgraphics_path* path, long join, long cap,
                                             double width);
void jgraphics_path_destroy(jgraphics_path* path);
void jgraphics_append_path(t_jgraphics* g, jgraphics_path* path);
// How far along the path its point nearest to (x, y) lies.
double jgraphics_path_getnearestpoint(jgraphics_path* path, double* nearest_x, double* nearest_y,
                                      double x, double y);
long jgraphics_path_intersectsline(jgraphics_path* path, double x1, double y1, double x2, double y2,
                                   double tolerance);
long jgraphics_path_intersects_line(jgraphics_path* path, double x1, double y1, double x2,
                                    double y2, double tolerance); // the same
void jgraphics_path_getpointalongpath(jgraphics_path* path, double distance, double* x, double* y);

enum { PATHELEM_MOVE = 0, PATHELEM_LINE = 1, PATHELEM_CURVE = 2, PATHELEM_CLOSE = 3 };
typedef struct jgraphics_pathelem {
    long type;
    _pt points[3];
} jgraphics_pathelem;
// Their number. The caller frees them with sysmem_freeptr.
long jgraphics_path_getpathelems(jgraphics_path* path, jgraphics_pathelem** elements);

// --- Drawing. "preserve" keeps the path.

void jgraphics_set_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha);
void jgraphics_set_source_rgb(t_jgraphics* g, double red, double green, double blue);
void jgraphics_set_source_jrgba(t_jgraphics* g, const _jrgba* color);
void jgraphics_set_source(t_jgraphics* g, t_jpattern* pattern);
void jgraphics_set_source_surface(t_jgraphics* g, t_jsurface* s, double x, double y);
void jgraphics_set_source_shared(t_jgraphics* g, t_jgraphics* other);
void jgraphics_scale_source_rgba(t_jgraphics* g, double red, double green, double blue,
                                 double alpha);
void jgraphics_translate_source_rgba(t_jgraphics* g, double red, double green, double blue,
                                     double alpha);

// Patterns are reference-counted.
enum { PATTERN_COLOR = 0, PATTERN_SURFACE = 1, PATTERN_LINEAR = 2, PATTERN_RADIAL = 3 };
t_jpattern* jgraphics_pattern_create_rgba(double red, double green, double blue, double alpha);
t_jpattern* jgraphics_pattern_create_for_surface(t_jsurface* s);
t_jpattern* jgraphics_pattern_create_linear(double x0, double y0, double x1, double y1);
t_jpattern* jgraphics_pattern_create_radial(double x, double y, double edgex, double edgey);
void jgraphics_pattern_add_color_stop_rgba(t_jpattern* p, double offset, double red, double green,
                                           double blue, double alpha); // the offset from 0 to 1
t_jpattern* jgraphics_pattern_reference(t_jpattern* p);
void jgraphics_pattern_destroy(t_jpattern* p);
long jgraphics_pattern_get_type(t_jpattern* p);
t_jsurface* jgraphics_pattern_get_surface(t_jpattern* p); // the pattern's; or null
enum { EXTEND_NONE = 0, EXTEND_REPEAT = 1 }; // of surfaces; gradients go on in their last colours
void jgraphics_pattern_set_extend(t_jpattern* p, long extend);
long jgraphics_pattern_get_extend(t_jpattern* p);
void jgraphics_pattern_set_matrix(t_jpattern* p, const jgraphics_matrix* matrix);
void jgraphics_pattern_get_matrix(t_jpattern* p, jgraphics_matrix* matrix);
void jgraphics_pattern_translate(t_jpattern* p, double x, double y);
void jgraphics_pattern_scale(t_jpattern* p, double x, double y);
void jgraphics_pattern_rotate(t_jpattern* p, double angle);

double jgraphics_get_line_width(t_jgraphics* g);
long jgraphics_get_line_cap(t_jgraphics* g);
void jgraphics_set_line_join(t_jgraphics* g, long join);
long jgraphics_get_line_join(t_jgraphics* g);
void jgraphics_set_fill_rule(t_jgraphics* g, long rule); // 0 non-zero winding, 1 even-odd
long jgraphics_get_fill_rule(t_jgraphics* g);
void jgraphics_set_line_width(t_jgraphics* g, double width);
void jgraphics_set_line_cap(t_jgraphics* g, long cap);
void jgraphics_set_dash(t_jgraphics* g, const double* lengths, long count, double offset);
void jgraphics_stroke(t_jgraphics* g);
void jgraphics_stroke_preserve(t_jgraphics* g);
void jgraphics_fill(t_jgraphics* g);
void jgraphics_fill_preserve(t_jgraphics* g);
void jgraphics_fill_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_fill_preserve_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_stroke_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_stroke_preserve_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_paint(t_jgraphics* g); // all that the clip leaves
void jgraphics_paint_with_alpha(t_jgraphics* g, double alpha);
// These leave the path alone.
void jgraphics_image_surface_draw(t_jgraphics* g, t_jsurface* s, _rect source, _rect destination);
void jgraphics_image_surface_draw_fast(t_jgraphics* g, t_jsurface* s, _rect source,
                                       _rect destination); // without smoothing
void jgraphics_rectangle_draw_fast(t_jgraphics* g, double x, double y, double width, double height);
void jgraphics_line_draw_fast(t_jgraphics* g, double x1, double y1, double x2, double y2);
void jgraphics_rectangle_fill_fast(t_jgraphics* g, double x, double y, double width, double height);
void jgraphics_diagonal_line_fill(t_jgraphics* g, double spacing, double x, double y, double width,
                                  double height);

// --- Geometry. Left and top edges belong to a rectangle, right and bottom ones don't.

long jgraphics_ptinrect(_pt point, _rect rect);
long jgraphics_ptinroundedrect(_pt point, double ovalwidth, double ovalheight, _rect rect);
long jgraphics_rectintersectsrect(_rect a, _rect b);
long jgraphics_rectcontainsrect(_rect outer, _rect inner); // equal edges count
long jgraphics_points_on_same_side_of_line(double px, double py, double qx, double qy, double x1,
                                           double y1, double x2, double y2);

double jgraphics_round(double value);

// --- Fonts and text. Sizes are point heights; slant 1 is italic, weight 1 bold.

typedef struct jfont_extents_data {
    double ascent, descent, height; // the height of a line
} jfont_extents_data;

// "Lato Heavy" names a family and a style. An unknown name gives the default family.
t_jfont* jfont_create(const char* name, long slant, long weight, double size);
t_jfont* jfont_create_from_zubfont(const char* name, long face, double size); // 1 bold, 2 italic
t_jfont* jfont_reference(t_jfont* font);
void jfont_destroy(t_jfont* font);
void jfont_text_measure(t_jfont* font, const char* text, double* width, double* height);
void jfont_text_measuretext_wrapped(t_jfont* font, const char* text, double wrapwidth,
                                    long includewhitespace, double* width, double* height,
                                    long* lines);
void jfont_extents(t_jfont* font, jfont_extents_data* extents);
void jfont_get_em_dimensions(t_jfont* font, double* width, double* height);
double jfont_get_heighttocharheightratio(t_jfont* font);
long jfont_isequalto(t_jfont* a, t_jfont* b);
void jfont_set_underline(t_jfont* font, long on);
long jfont_get_underline(t_jfont* font);
symbol* jfont_get_family(t_jfont* font);
void jfont_set_family(t_jfont* font, symbol* family);
double jfont_get_font_size(t_jfont* font);
void jfont_set_font_size(t_jfont* font, double size);
long jfont_get_slant(t_jfont* font);
void jfont_set_slant(t_jfont* font, long slant);
long jfont_get_weight(t_jfont* font);
void jfont_set_weight(t_jfont* font, long weight);
// The text with an ellipsis at its end when it is too wide: for sysmem_freeptr.
void jfont_ellipsifytext(t_jfont* font, const char* text, double width, char** result);

long jfont_getfontlist(long* count, symbol*** names); // for sysmem_freeptr
long jfont_isfixedwidth(const char* name);
void jfont_normalizefontname(const char* name, symbol** family, symbol** style);
symbol* jfont_get_default_fixedwidth_name(void);
double jgraphics_getfontscale(void); // 1

t_jfont* jbox_createfont(void* box); // the caller's
long jbox_get_font_weight(void* box);
long jbox_get_font_slant(void* box);
void jbox_fontface_to_weight_slant(long face, long* weight, long* slant);

void jgraphics_select_font_face(t_jgraphics* g, const char* name, long slant, long weight);
void jgraphics_set_font_size(t_jgraphics* g, double size);
void jgraphics_select_jfont(t_jgraphics* g, t_jfont* font);
void jgraphics_set_underline(t_jgraphics* g, long on);
void jgraphics_font_extents(t_jgraphics* g, jfont_extents_data* extents);
void jgraphics_text_measure(t_jgraphics* g, const char* text, double* width, double* height);
void jgraphics_text_measuretext_wrapped(t_jgraphics* g, const char* text, double wrapwidth,
                                        long includewhitespace, double* width, double* height,
                                        long* lines);
// Draws from the current point, the start of the baseline, and moves it behind the text.
void jgraphics_show_text(t_jgraphics* g, const char* text);
long jgraphics_system_canantialiastexttotransparentbg(void); // 1

enum { TEXTLAYOUT_ONELINE = 1, TEXTLAYOUT_ELLIPSIS = 2 };
t_jtextlayout* jtextlayout_create(void);
t_jtextlayout* jtextlayout_withbgcolor(t_jgraphics* g, const _jrgba* color); // the same
void jtextlayout_destroy(t_jtextlayout* layout);
// Justification: 1 left, 2 right, 4 centred, 8 top, 16 bottom, 32 vertically centred.
void jtextlayout_set(t_jtextlayout* layout, const char* text, t_jfont* font, double x, double y,
                     double width, double height, long justification, long flags);
void jtextlayout_settext(t_jtextlayout* layout, const char* text, t_jfont* font);
void jtextlayout_settextcolor(t_jtextlayout* layout, const _jrgba* color);
void jtextlayout_draw(t_jtextlayout* layout, t_jgraphics* g);
void jtextlayout_measuretext(t_jtextlayout* layout, long start, long count, long flags,
                             double* width, double* height, long* lines); // count -1: to the end
long jtextlayout_getnumchars(t_jtextlayout* layout);
long jtextlayout_getchar(t_jtextlayout* layout, long index);
void jtextlayout_getcharbox(t_jtextlayout* layout, long index, _rect* rect);
void jtextlayout_createpath(t_jtextlayout* layout, t_jgraphics* g); // adds the outline to the path

// The text in the largest whole size that fits the rectangle; nothing when none does. `inset` is a
// part of its width and height.
void jgraphics_textbox(t_jgraphics* g, const char* text, const _rect* rect, const _jrgba* color,
                       long justification, const char* fontname, double inset, long minsize,
                       long maxsize, long slant, long weight);

// --- Colours

void atoms_to_jrgba(long count, const atom* atoms, _jrgba* color); // 3 or 4 atoms
void jrgba_to_atoms(const _jrgba* color, atom* atoms);             // four of them
long jrgba_compare(const _jrgba* a, const _jrgba* b);              // 1 when they are equal
void jrgba_set(_jrgba* color, double red, double green, double blue, double alpha);
void jrgba_copy(_jrgba* to, const _jrgba* from);

// Results may be one of the colours that are read.
void jgraphics_jrgba_brighter(_jrgba* result, const _jrgba* color, double amount);
void jgraphics_jrgba_darker(_jrgba* result, const _jrgba* color, double amount);
void jgraphics_jrgba_contrasting(_jrgba* result, const _jrgba* color, double amount);
void jgraphics_jrgba_contrastwith(_jrgba* result, const _jrgba* color, const _jrgba* other);
void jgraphics_jrgba_set_brightness(_jrgba* color, double amount); // darker below 0
void jgraphics_jrgba_interpolate(_jrgba* result, const _jrgba* from, const _jrgba* to,
                                 double proportion);
void jgraphics_jrgba_overlay(_jrgba* result, const _jrgba* below, const _jrgba* above);
void jgraphics_jrgba_fromhsb(_jrgba* result, double hue, double saturation, double brightness,
                             double alpha);
void jgraphics_jrgba_gethsb(const _jrgba* color, double* hue, double* saturation,
                            double* brightness);
void jgraphics_clip_rgba(_jrgba* color); // each part into 0 to 1
// RRGGBB; with flag 1 AARRGGBB. Valid until the thread asks again.
const char* jgraphics_jrgba_tohexstring(_jrgba color, long flags);

// The setter of colour attributes: up to four atoms. What is missing is 0, but alpha 1.
long jgraphics_attr_setrgba(void* x, void* attribute, long count, atom* atoms);
// For old attributes of three values from 0 to 255 that stand for a colour attribute.
long jgraphics_attr_setrgb_alias(void* x, void* attribute, long count, atom* atoms);
// The colour stays as it was when the object has no such attribute.
long object_attr_getjrgba(void* x, symbol* name, _jrgba* color);
long object_attr_setjrgba(void* x, symbol* name, const _jrgba* color);

// The old palette of 16 box colours, as 16-bit red, green and blue.
void boxcolor_init(void);
void boxcolor_setcolor(long index, const uint16_t* rgb, long save);
long boxcolor_rgb2index(const uint16_t* rgb); // -1 when it isn't in the palette
void palette_getcolor(t_jgraphics* g, long index, uint16_t* rgb);
void box_getcolor(void* box, long index, uint16_t* rgb);

// --- Retired settings: the first three say so in the console, the others do nothing

void jgraphics_setdebugrepaints(long on);
void jgraphics_setcoalescerepaintrectangles(long on);
void jgraphics_settriggerrepaintsfrommainthread(long on);
void jgraphics_setscrollmultiplier(double factor);
void jgraphics_setwindowrefreshperiod(long milliseconds);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
