// The record that every box of a patcher begins with, and the functions on boxes. A user-interface
// class declares _jbox as the first member of its instances, fills it with jbox_new at the start of
// its constructor and calls jbox_ready at the end. Its layout is fixed for plug-ins.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

struct atombuf;
typedef struct _jpatcher _jpatcher;

typedef struct _jbox {
    object header;
    void* obex;
    object* patcher;
    _rect patching_rect;
    _rect presentation_rect; // meaningful only while `presentation` is 1
    symbol* varname;
    symbol* id;
    object* firstin; // whose inlets and outlets the box shows
    object* textfield;
    symbol* fontname;
    double fontsize;
    char* hint;
    _jrgba color;
    struct atombuf* text; // only with boxflag_textatoms
    uint64_t marks;
    int8_t redrawlevel; // waiting redraw: 2 the whole box, 1 its contents
    int8_t hidden;
    int8_t canhilite;
    int8_t background;
    int8_t ignoreclick;
    int8_t bogus; // stands in for an object whose class is missing
    int8_t drawfirstin;
    int8_t drawborder;
    int8_t growy;
    int8_t growboth;
    int8_t nogrow;
    int8_t drawinlast;
    int8_t paintoverchildren;
    int8_t mousedragdelta;
    int8_t presentation;
    int8_t showportslocked;
    int8_t draghover;
    int8_t framelayer;
    int8_t fontface; // 0 regular, 1 bold, 2 italic, 3 both
    char* annotation;
    int8_t opaque;
    int8_t useimagebuffer;
    int8_t inspectbox;
    int8_t editactive;
    symbol* prototypename;
    int8_t newobjtext;
    int8_t state;             // jboxstate_ bits
    int8_t textjustification; // 0 left, 1 centre, 2 right
    object* droprole;
} _jbox;

ZUB_STATIC_ASSERT(offsetof(_jbox, obex) == sizeof(object));

enum {
    jboxstate_ready = 1,
    jboxstate_textdeferred = 2,
    jboxstate_validating = 4,
};

// What a class asks jbox_new for.
enum {
    boxflag_drawfirstin = 0x1,
    boxflag_noborder = 0x2,
    boxflag_drawinlast = 0x4,
    boxflag_nogrow = 0x10,
    boxflag_growy = 0x20,
    boxflag_growboth = 0x40,
    boxflag_noclick = 0x80,
    boxflag_highlight = 0x100,
    boxflag_background = 0x200,
    boxflag_textfield = 0x800,
    boxflag_mousedragdelta = 0x1000,
    boxflag_textatoms = 0x4000,
    boxflag_portslocked = 0x8000,
    boxflag_framelayer = 0x10000,
    boxflag_inspectbox = 0x20000,
};

// --- One attribute each

#define BOX_GET(type, kind, function, attribute) type function(void* box);
#define BOX_SET(type, kind, function, attribute) long function(void* box, type value);
#define BOX_READ(type, kind, function, attribute) long function(void* box, type* value);
#define BOX_WRITE(type, kind, function, attribute) long function(void* box, const type* value);
#include "zub/accessors_list.h"

// In the layout that the view shows; without a view in the patching layout.
long jbox_get_rect_for_view(void* box, void* view, _rect* rect);
long jbox_set_rect_for_view(void* box, void* view, const _rect* rect);
// `attribute` is "patching_rect" or "presentation_rect".
long jbox_get_rect_for_sym(void* box, symbol* attribute, _rect* rect);
long jbox_set_rect_for_sym(void* box, symbol* attribute, const _rect* rect);
// In both layouts.
long jbox_set_rect(void* box, const _rect* rect);
long jbox_set_position(void* box, const _pt* position);
long jbox_set_size(void* box, const _size* size);

void* jbox_get_object(void* box); // what the box shows: its object, or the box itself

// The texts are copied. Without one the getters answer an empty text.
const char* jbox_get_hintstring(void* box);
void jbox_set_hintstring(void* box, const char* text);
const char* jbox_get_annotation(void* box);
void jbox_set_annotation(void* box, const char* text);
void jbox_set_prototypename(void* box, symbol* name);

char jbox_get_understanding(void* box, symbol* selector); // 1 when the box answers that message
void* jbox_get_autocompletion(void* box);                 // null when the class offers none
void* jbox_get_dragtarget(void* box, long flag);

char jbox_get_hinttrack(void* box); // obsolete, as the next one
long jbox_set_hinttrack(void* box, char on);

#ifdef __cplusplus
}
#endif
