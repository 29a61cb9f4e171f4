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
typedef struct jgraphics_path jgraphics_path;
typedef struct t_jfont t_jfont;
typedef struct t_jtextlayout t_jtextlayout;

void jgraphics_init(void);
void jgraphics_tester_initclass(void);

// --- Contexts. Without a surface a context serves to build and measure paths.

t_jgraphics* jgraphics_create(t_jsurface* surface);
void jgraphics_destroy(t_jgraphics* g);
void jgraphics_save(t_jgraphics* g); // all but the path
void jgraphics_restore(t_jgraphics* g);
void jgraphics_scale(t_jgraphics* g, double x, double y);

// --- The current path belongs to the context.

void jgraphics_new_path(t_jgraphics* g);
void jgraphics_move_to(t_jgraphics* g, double x, double y);
void jgraphics_line_to(t_jgraphics* g, double x, double y);
void jgraphics_curve_to(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3,
                        double y3);
// Clockwise from the top.
void jgraphics_arc(t_jgraphics* g, double x, double y, double radius, double start, double end);
void jgraphics_rectangle(t_jgraphics* g, double x, double y, double width, double height);
// The radius of a corner is half the oval.
void jgraphics_rectangle_rounded(t_jgraphics* g, double x, double y, double width, double height,
                                 double ovalwidth, double ovalheight);
void jgraphics_ellipse(t_jgraphics* g, double x, double y, double width, double height);
void jgraphics_triangle(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3,
                        double y3);
void jgraphics_path_roundcorners(t_jgraphics* g, double radius);
void jgraphics_fill_extents(t_jgraphics* g, double* x1, double* y1, double* x2, double* y2);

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

// --- Drawing. "preserve" keeps the path.

void jgraphics_set_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha);
void jgraphics_set_source_rgb(t_jgraphics* g, double red, double green, double blue);
void jgraphics_set_source_jrgba(t_jgraphics* g, const _jrgba* color);
void jgraphics_set_line_width(t_jgraphics* g, double width);
void jgraphics_set_line_cap(t_jgraphics* g, long cap);
void jgraphics_set_dash(t_jgraphics* g, const double* lengths, long count, double offset);
void jgraphics_stroke(t_jgraphics* g);
void jgraphics_stroke_preserve(t_jgraphics* g);
void jgraphics_fill(t_jgraphics* g);
void jgraphics_fill_preserve(t_jgraphics* g);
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

// --- Fonts and text. Sizes are point heights.

typedef struct jfont_extents_data {
    double ascent, descent, height; // the height of a line
} jfont_extents_data;

t_jfont* jfont_create(const char* name, long slant, long weight, double size);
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

void jgraphics_select_font_face(t_jgraphics* g, const char* name, long slant, long weight);
void jgraphics_set_font_size(t_jgraphics* g, double size);
void jgraphics_select_jfont(t_jgraphics* g, t_jfont* font);
void jgraphics_text_measure(t_jgraphics* g, const char* text, double* width, double* height);

enum { TEXTLAYOUT_ONELINE = 1, TEXTLAYOUT_ELLIPSIS = 2 };
t_jtextlayout* jtextlayout_create(void);
t_jtextlayout* jtextlayout_withbgcolor(t_jgraphics* g, const _jrgba* color);
void jtextlayout_destroy(t_jtextlayout* layout);
// Justification: 1 left, 2 right, 4 centred, 8 top, 16 bottom, 32 vertically centred.
void jtextlayout_set(t_jtextlayout* layout, const char* text, t_jfont* font, double x, double y,
                     double width, double height, long justification, long flags);
void jtextlayout_settextcolor(t_jtextlayout* layout, const _jrgba* color);
void jtextlayout_draw(t_jtextlayout* layout, t_jgraphics* g);
void jtextlayout_measuretext(t_jtextlayout* layout, long start, long count, long flags,
                             double* width, double* height, long* lines);

// --- Colours

void atoms_to_jrgba(long count, const atom* atoms, _jrgba* color); // 3 or 4 atoms
void jrgba_to_atoms(const _jrgba* color, atom* atoms);             // four of them
long jrgba_compare(const _jrgba* a, const _jrgba* b);              // 1 when they are equal
void jrgba_set(_jrgba* color, double red, double green, double blue, double alpha);
void jrgba_copy(_jrgba* to, const _jrgba* from);

// The setter of colour attributes: up to four atoms. What is missing is 0, but alpha 1.
long jgraphics_attr_setrgba(void* x, void* attribute, long count, atom* atoms);
// The colour stays as it was when the object has no such attribute.
long object_attr_getjrgba(void* x, symbol* name, _jrgba* color);
long object_attr_setjrgba(void* x, symbol* name, const _jrgba* color);

// The old palette of 16 box colours, as 16-bit red, green and blue.
void boxcolor_init(void);
void boxcolor_setcolor(long index, const uint16_t* rgb, long save);
long boxcolor_rgb2index(const uint16_t* rgb); // -1 when it isn't in the palette
void palette_getcolor(t_jgraphics* g, long index, uint16_t* rgb);

// --- Popup menus and keys

typedef struct t_jpopupmenu t_jpopupmenu;

t_jpopupmenu* jpopupmenu_create(void);
void jpopupmenu_destroy(t_jpopupmenu* menu);
void jpopupmenu_setcolors(t_jpopupmenu* menu, const _jrgba* text, const _jrgba* background,
                          const _jrgba* highlightedtext, const _jrgba* highlightedbackground);
void jpopupmenu_setfont(t_jpopupmenu* menu, t_jfont* font);
void jpopupmenu_additem(t_jpopupmenu* menu, int id, const char* text, const _jrgba* color,
                        int checked, int disabled, t_jsurface* icon);
void jpopupmenu_additemwithshortcut(t_jpopupmenu* menu, int id, const char* text,
                                    const _jrgba* color, int checked, int disabled,
                                    t_jsurface* icon, const char* shortcut);
void jpopupmenu_addseparator(t_jpopupmenu* menu);
// The id of the chosen item; 0 when there is none. The box may be gone afterwards.
int jpopupmenu_popup_nearbox(t_jpopupmenu* menu, void* box, void* view, int preselected);

// 1 command, 2 shift, 4 control, 8 option, 16, 32 and 64 mouse buttons, 128 context click, 256
// caps.
long jkeyboard_getcurrentmodifiers(void);

#ifdef __cplusplus
}
#endif
