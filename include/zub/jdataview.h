// Tables. A data view knows the structure of a table: columns, and sections of rows. It knows no
// contents: whenever a cell is to be seen, sorted or edited, it asks its client, an object of
// yours, by message. A row is any pointer of yours that isn't null; the data view only compares it
// and hands it back.
//
//     x->table = jdataview_new();
//     jdataview_setclient(x->table, x);
//     jcolumn_setlabel(jdataview_addcolumn(x->table, gensym("name"), NULL), gensym("Name"));
//     jdataview_addrow(x->table, row);
//
//     void thing_newpatcherview(thing* x, void* view) { jdataview_patchervis(x->table, view, x); }
//     void thing_freepatcherview(thing* x, void* view) { jdataview_patcherinvis(x->table, view); }
//
//     void thing_getcelltext(thing* x, symbol* column, void* row, char* text, long size) { ... }
//
// With "getcelltext" alone a table can be read, sorted and selected in. Main thread, but for
// jdataview_redrawcell, _redrawrow and _redrawcolumn.
//
// # Messages to the client
//
// Declare them ATYPE_CANT. Where nothing else is said, the arguments begin with the column's name
// (symbol*) and the row. Counts are long, texts UTF-8. A client may delete rows, columns and the
// whole data view while it gets one.
//
//   getcelltext            char* text, long size
//   getcelltextlength      long* length
//   getcellvalue           long* count, atom* value; there is room for 512 atoms. Check boxes,
//                          sliders, menus, colours, numbers and sorting by number read it
//   getcellmenu            long* count, atom* items (512), char** enabled (null: all; else a byte
//                          for each item, from sysmem_newptr), long* ticked. "-" is a separator
//   getcellunitsyms        long* count, atom** units, from sysmem_newptr
//   getcellicon            t_jsurface** icon
//   getcelldescription     char* text (2048)
//   getcellfiletypes       long* count, uint32_t** types, char* allocated (1: free them)
//   getcellfilterval       -> symbol*: characters that can't be typed
//   getcelleditable        -> long
//   getcellindentlevel     -> long, in the column's indent spacings
//   getcelltooltip         _rect cell, char* text, long size (2048)
//   getcellcolor           long odd, _jrgba* color: the background, instead of that of the row
//   getrowcolor            (void* row or null, long odd, _jrgba* color)
//   haspaintoverchildren   () -> long, and performpaintoverchildren (void* patcherview)
//
//   selected, doubleclick, contextualclick
//   selectedrow            (void* row), unselected (): the selection of a view has changed
//   focusgained, focuslost (void* patcherview)
//   getrowobject           (void* row) -> void*: what a drag of the row carries
//   dragreceiver           () -> void*: who gets what is dropped on the table
//   getfonttarget          (long* count, atom** objects, from sysmem_newptr, void** view)
//   sortdata               (symbol* column, jdataview_sortdata* or null)
//
// Messages that a column names:
//
//   row component          long* kind, long* options, symbol** argument: how the cell is edited
//   value                  long count, atom* value: store it. Copy dictionaries and strings
//   begin and end change   around the values of one change by the user
//   custom sort            (void* a, void* b) -> long: whether row a stands before row b
//   custom paint           (void* patcherview, symbol* column, void* row, long selected, long
//                          index, double width, double height)
//   cell click             double x, double y
//   text colour            _jrgba* color
//   text style             long* style (1 bold, 2 italic, 4 underlined), long* alignment
//   clue                   char** title, char** text, long* ismessage, long* kind. With ismessage
//                          title and text are the class and the item of a stored clue
//   column header clue     (jcolumn* column, void*, char** title, char** text, long* ismessage)
//
// Objects attached to a data view hear everything that its views are told, once for each view.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

typedef struct _jdataview _jdataview;
typedef struct _jcolumn _jcolumn;
typedef struct _jdvsection _jdvsection;

// How a cell is edited.
enum {
    JCOLUMN_COMPONENT_NONE = 0, // plain text
    JCOLUMN_COMPONENT_CHECKBOX = 1,
    JCOLUMN_COMPONENT_TEXT = 2,
    JCOLUMN_COMPONENT_SLIDER = 3,
    JCOLUMN_COMPONENT_COLOR = 4,
    JCOLUMN_COMPONENT_MENU = 5,
};

// Options of cells. Except for the first, a bit means something else for each kind.
enum {
    JCELL_DISABLED = 0x1000, // every kind

    JCELL_TEXT_ONESYMBOL = 0x1, // the text is one symbol, blanks and all
    JCELL_TEXT_ICON = 0x4,
    JCELL_TEXT_BUTTON = 0x8,         // at the left: "edit", or with one of the next four
    JCELL_TEXT_BUTTON_CHOOSE = 0x10, // a file or a folder
    JCELL_TEXT_BUTTON_SET = 0x10000, // or clear it
    JCELL_TEXT_BUTTON_VIEW = 0x20,
    JCELL_TEXT_BUTTON_SCAN = 0x20000,
    JCELL_TEXT_BUTTON_EDIT = 0x40, // in a window
    JCELL_TEXT_UNIT_DRAG = 0x80,   // the last atom is a unit; dragging changes the number
    JCELL_TEXT_DRAG_FLOAT = 0x100,
    JCELL_TEXT_DRAG_INT = 0x200,
    JCELL_TEXT_NO_DOUBLECLICK = 0x400, // which otherwise opens the text
    JCELL_TEXT_MENU = 0x800,           // of values, and "Other..."
    JCELL_TEXT_FILTER = 0x2000,        // "getcellfilterval" tells the characters
    JCELL_TEXT_STRINGOBJECT = 0x4000,
    JCELL_TEXT_UNIT = 0x8000,

    JCELL_SLIDER_NOBOX = 0x1,
    JCELL_SLIDER_UNITY = 0x2, // from 0 to 1

    JCELL_MENU_INDEX = 0x1, // the value is the item's index
    JCELL_MENU_FONTS = 0x2,
    JCELL_MENU_PLAIN = 0x4, // looks like a text
    JCELL_MENU_FONTS_NOPANEL = 0x10,
    JCELL_MENU_FONTS_CLEAR = 0x20,
    JCELL_MENU_STYLES = 0x40,
    JCELL_MENU_FONTS_FIXEDWIDTH = 0x80,

    JCELL_COLOR_FILL = 0x1, // a gradient can be made of it
};

// What is being sorted, for a custom sort message. Valid between the two "sortdata".
typedef struct jdataview_sortdata {
    _jcolumn* column;
    int8_t direction; // 1 forwards
    void* client;
    _jdataview* dataview;
} jdataview_sortdata;

// --- The table. Freed with object_free, after the last view was told jdataview_patcherinvis.

_jdataview* jdataview_new(void); // with one open section without a header, "default"
void jdataview_setclient(_jdataview* x, void* client);
void* jdataview_getclient(_jdataview* x);
void jdataview_setcontext(_jdataview* x, void* context); // whose styles a menu cell offers
void* jdataview_getcontext(_jdataview* x);

void jdataview_patchervis(_jdataview* x, void* patcherview, void* box);
void jdataview_patcherinvis(_jdataview* x, void* patcherview);
void jdataview_obscuring(_jdataview* x, void* patcherview);      // closes what the view has open
void jdataview_repaintforview(_jdataview* x, void* patcherview); // null: the first view

// What the autosize flags make of a box in a container of that size. 1 when it changes. The second
// one is a method for the message "containersizechange" of boxes, called with exactly these types.
long jdataview_containersize(_jdataview* x, void* box, double* width, double* height,
                             double containerwidth, double containerheight);
long jdataview_containersizechange(void* box, double* width, double* height, long right,
                                   long bottom, double containerwidth, double containerheight);

// --- Rows. Those without a section go to the first one.

void jdataview_addrow(_jdataview* x, void* row);
void jdataview_addrows(_jdataview* x, long count, void** rows);
void jdataview_insertrow(_jdataview* x, long index, void* row);
void jdataview_deleterow(_jdataview* x, void* row);
void jdataview_deleterows(_jdataview* x, long count, void** rows);
void jdataview_clear(_jdataview* x); // only the first section stays
long jdataview_getnumrows(_jdataview* x);
// Null-terminated arrays are the caller's, for sysmem_freeptr; null when there is nothing.
void** jdataview_getallrows(_jdataview* x); // as the first view shows them

long jdataview_row2id(_jdataview* x, void* row,
                      _jdvsection** section); // unknown ones: 0, the first
void* jdataview_id2row(_jdataview* x, _jdvsection* section, long index); // or null
void* jdataview_getrowobject(_jdataview* x, void* row);

// --- Sections

_jdvsection* jdataview_newsection(_jdataview* x, const char* name, void* data, t_jsurface* icon,
                                  long open, long headervisible);
long jdataview_numsections(_jdataview* x);
_jdvsection* jdataview_getnthsection(_jdataview* x, long index); // or null
void jdataview_addrowtosection(_jdataview* x, _jdvsection* section, void* row);
void jdataview_addrowstosection(_jdataview* x, _jdvsection* section, long count, void** rows);
void jdataview_insertrowinsection(_jdataview* x, _jdvsection* section, long index, void* row);
void jdataview_deleterowfromsection(_jdataview* x, _jdvsection* section, void* row);
void jdataview_deleterowsfromsection(_jdataview* x, _jdvsection* section, long count, void** rows);
long jdataview_section_getnumrows(_jdataview* x, _jdvsection* section);
void** jdataview_section_getallrows(_jdataview* x, _jdvsection* section, long* count);
long jdataview_section_isopen(_jdataview* x, _jdvsection* section);
void jdataview_section_setopen(_jdataview* x, _jdvsection* section, long open);
long jdataview_section_headervisible(_jdataview* x, _jdvsection* section);
void jdataview_section_setheadervisible(_jdataview* x, _jdvsection* section, long visible);
symbol* jdataview_section_getname(_jdataview* x, _jdvsection* section);
t_jsurface* jdataview_section_geticon(_jdataview* x, _jdvsection* section);
// A byte for each section, and a 0. The array is the caller's.
void jdataview_getsectionopenness(_jdataview* x, char** openness);
void jdataview_setsectionopenness(_jdataview* x, const char* openness);

// --- Columns. Names are unique within a table, ids everywhere.

_jcolumn* jdataview_addcolumn(_jdataview* x, symbol* name, symbol* before); // null: at the end
_jcolumn* jdataview_addcolumn_hidden(_jdataview* x, symbol* name, symbol* before);
void jdataview_deletecolumn(_jdataview* x, _jcolumn* column);
void jdataview_colname_delete(_jdataview* x, symbol* name);
void jdataview_movecolumn(_jdataview* x, _jcolumn* column, long index);
void jdataview_show_hidden_columns(_jdataview* x);
long jdataview_getnumcolumns(_jdataview* x);
_jcolumn* jdataview_getnamedcolumn(_jdataview* x, symbol* name); // or null
_jcolumn* jdataview_getnthcolumn(_jdataview* x, long index);     // as the first view shows them
_jcolumn* jdataview_id2column(_jdataview* x, long id);           // framework only
symbol* jdataview_id2colname(_jdataview* x, long id);
long jdataview_colname2id(_jdataview* x, symbol* name);                  // or -1
long jdataview_colname2index(_jdataview* x, symbol* name);               // or -1; framework only
long jdataview_column2visibleindex(_jdataview* x, _jcolumn* column);     // in the first view, or -1
void jdataview_colname_setvisible(_jdataview* x, symbol* name, long on); // does nothing
long jdataview_colname_getvisible(_jdataview* x, symbol* name);          // 1
// How the user has arranged the columns of the first view. The dictionary is the caller's.
void jdataview_savecolumnwidths(_jdataview* x, struct _dictionary** widths);
void jdataview_restorecolumnwidths(_jdataview* x, struct _dictionary* widths);

void jcolumn_setlabel(_jcolumn* c, symbol* label);
void jcolumn_setwidth(_jcolumn* c, long width); // pixels
void jcolumn_setminwidth(_jcolumn* c, long width);
void jcolumn_setmaxwidth(_jcolumn* c, long width);
void jcolumn_setvisible(_jcolumn* c, long on);
void jcolumn_setsortable(_jcolumn* c, long on);
void jcolumn_setdraggable(_jcolumn* c, long on);
void jcolumn_sethideable(_jcolumn* c, long on); // by the user
void jcolumn_setautosize(_jcolumn* c,
                         long on);             // as wide as its contents, when the user asks for it
void jcolumn_setnumeric(_jcolumn* c, long on); // sorted by value
void jcolumn_setinitiallysorted(_jcolumn* c, long on);
void jcolumn_setshowinfobutton(_jcolumn* c, long on);
void jcolumn_setindentspacing(_jcolumn* c, double pixels);
void jcolumn_setreference(_jcolumn* c, void* reference); // yours
void jcolumn_setcustomsort(_jcolumn* c, symbol* message);
void jcolumn_setoverridesort(_jcolumn* c, long on); // the client sorts its rows in "sortdata"
void jcolumn_setcustompaint(_jcolumn* c, symbol* message);
void jcolumn_setcheckbox(_jcolumn* c, symbol* message); // a column of check boxes
void jcolumn_setvaluemsg(_jcolumn* c, symbol* value, symbol* begin, symbol* end);
void jcolumn_setrowcomponentmsg(_jcolumn* c, symbol* message);
void jcolumn_setcellcluemsg(_jcolumn* c, symbol* message);
void jcolumn_setcelltextcolormsg(_jcolumn* c, symbol* message);
void jcolumn_setcelltextstylemsg(_jcolumn* c, symbol* message);
void jcolumn_setcellclickmsg(_jcolumn* c, symbol* message);
void jcolumn_update(_jcolumn* c, symbol* notification); // tells the views

long jcolumn_getid(_jcolumn* c);
symbol* jcolumn_getname(_jcolumn* c);
symbol* jcolumn_getlabel(_jcolumn* c);
symbol* jcolumn_getinsertbefore(_jcolumn* c); // or null
int jcolumn_getwidth(_jcolumn* c);
int jcolumn_getminwidth(_jcolumn* c);
int jcolumn_getmaxwidth(_jcolumn* c);
long jcolumn_getvisible(_jcolumn* c);
long jcolumn_getsortable(_jcolumn* c);
long jcolumn_getdraggable(_jcolumn* c);
long jcolumn_gethideable(_jcolumn* c);
long jcolumn_getautosize(_jcolumn* c);
long jcolumn_getnumeric(_jcolumn* c);
long jcolumn_getinitiallysorted(_jcolumn* c);
long jcolumn_getsortdirection(_jcolumn* c); // 1 forwards
long jcolumn_getshowinfobutton(_jcolumn* c);
long jcolumn_getcomponent(_jcolumn* c);
void* jcolumn_getreference(_jcolumn* c);
symbol* jcolumn_getcustompaint(_jcolumn* c);
symbol* jcolumn_getrowcomponentmsg(_jcolumn* c);
symbol* jcolumn_getcellclickmsg(_jcolumn* c);
symbol* jcolumn_getcustommenu_setmsg(_jcolumn* c); // always null

// --- When contents change: draws again soon, once for many calls. Any thread.

void jdataview_redrawcell(_jdataview* x, symbol* column, void* row);
void jdataview_redrawrow(_jdataview* x, void* row);         // null: all rows
void jdataview_redrawcolumn(_jdataview* x, symbol* column); // null: all columns

// --- Selection, editing, sorting. Questions are answered by the first view.

void jdataview_selectcell(_jdataview* x, symbol* column, void* row); // the row alone, in every view
void jdataview_selectcellinview(_jdataview* x, void* patcherview, symbol* column, void* row);
void jdataview_selectnone(_jdataview* x); // framework only
long jdataview_has_selection(_jdataview* x);
long jdataview_selectedrowcount(_jdataview* x);
long jdataview_selectedrowcountforview(_jdataview* x, void* patcherview);
void** jdataview_getselectedrows(_jdataview* x); // null-terminated, the caller's; or null
void** jdataview_getselectedrowsforview(_jdataview* x, void* patcherview);
void jdataview_deleteselectedrows(_jdataview* x); // of the first section
void jdataview_deleteselectedrowsforview(_jdataview* x, void* patcherview);

void jdataview_editcell(_jdataview* x, symbol* column, void* row); // in 300 ms
void jdataview_enablerow(_jdataview* x, void* row, long on);
void jdataview_enablecell(_jdataview* x, symbol* column, void* row, long on);
// Of the text that is being edited in the first view.
long jdataview_iscelltextselected(_jdataview* x, long forpaste);
void jdataview_cellcut(_jdataview* x);
void jdataview_cellcopy(_jdataview* x);
void jdataview_cellpaste(_jdataview* x);

void jdataview_sortcolumn(_jdataview* x, symbol* column, long forwards);
void jdataview_resort(_jdataview* x);
long jdataview_getsortcolumn(_jdataview* x);                       // its id, or 0
void jdataview_sort(_jdataview* x, symbol* column, long forwards); // only the rows, not the header

void jdataview_setsearchcolumn(_jdataview* x, _jcolumn* column);    // where typing looks
void jdataview_setreturnkeycolumn(_jdataview* x, _jcolumn* column); // which Return edits
_jcolumn* jdataview_getreturnkeycolumn(_jdataview* x);
long jdataview_keynavigate(_jdataview* x, const char* typed); // an empty text ends the search

// --- Scrolling. Ranges are those of the scroll bars; -1 without a view.

void jdataview_scrolltotop(_jdataview* x);
void jdataview_scrolltosection(_jdataview* x, _jdvsection* section);
void jdataview_showrow(_jdataview* x, void* row);
void jdataview_forcecellvisible(_jdataview* x, symbol* column, void* row);
long jdataview_gethorizscrollvalues(_jdataview* x, double* start, double* end, double* visiblestart,
                                    double* visiblesize);
long jdataview_getvertscrollvalues(_jdataview* x, double* start, double* end, double* visiblestart,
                                   double* visiblesize);
void jdataview_sethorizscrollvalues(_jdataview* x, double visiblestart, double visiblesize);
void jdataview_setvertscrollvalues(_jdataview* x, double visiblestart, double visiblesize);
long jdataview_setscrollvisible(_jdataview* x, long vertical, long horizontal);

// --- Appearance. The colours are attributes, too: "rowcolor1", "rowcolor2", "selectcolor",
// "bordercolor", "headerbgcolor", "headertextcolor", "headerlinecolor". Those that nobody sets are
// the theme's.

void jdataview_setheight(_jdataview* x, long pixels); // of a row
long jdataview_getheight(_jdataview* x);
void jdataview_setcolumnheaderheight(_jdataview* x, double pixels); // 0: no header
double jdataview_getcolumnheaderheight(_jdataview* x);
void jdataview_setrowcolor1(_jdataview* x, const _jrgba* color);
void jdataview_setrowcolor2(_jdataview* x, const _jrgba* color);
void jdataview_setselectcolor(_jdataview* x, const _jrgba* color);
void jdataview_setheadertextcolor(_jdataview* x, const _jrgba* color); // of sections
void jdataview_setbordercolor(_jdataview* x, const _jrgba* color);
void jdataview_setborderthickness(_jdataview* x, long pixels);
void jdataview_setrowinset(_jdataview* x, long top, long bottom);
void jdataview_setfontname(_jdataview* x, symbol* name);
symbol* jdataview_getfontname(_jdataview* x);
void jdataview_setfontsize(_jdataview* x, double size);
double jdataview_getfontsize(_jdataview* x);
void jdataview_setcolumnheadercluemsg(_jdataview* x, symbol* message);

void jdataview_setcanselectmultiple(_jdataview* x, long on);
void jdataview_setcancopy(_jdataview* x, long on);
void jdataview_setcanpaste(_jdataview* x, long on);
void jdataview_setkeyfocusable(_jdataview* x, long on);
void jdataview_setdragenabled(_jdataview* x, long on);
void jdataview_setautosizeright(_jdataview* x, long on);
void jdataview_setautosizebottom(_jdataview* x, long on);
void jdataview_setautosizerightcolumn(_jdataview* x, long on); // columns fill the width
void jdataview_setdrawgrid(_jdataview* x, long on);
void jdataview_setpaintcellseparator(_jdataview* x, long on);
void jdataview_setusegradient(_jdataview* x, long on);
void jdataview_setcustomselectcolor(_jdataview* x, long on); // "getcellcolor" shows the selection
void jdataview_setheadersolidcolor(_jdataview* x, long on);
void jdataview_setdrawheadertopline(_jdataview* x, long on);
void jdataview_setdrawheaderbottomline(_jdataview* x, long on);
void jdataview_setusesystemfont(_jdataview* x, long on);
void jdataview_setusecharheightfont(_jdataview* x, long on);
void jdataview_setshowcolumnheadercaptions(_jdataview* x, long on);

// --- Help for clients

// Cells are parted by the separator, rows end in "\r". The caller frees the text; without one it
// stays as it was.
void jdataview_gettextinrows(_jdataview* x, void** rows, const char* separator, char** text);
// Sends the client a message for each row (row), or for each cell (column name, row).
void jdataview_applytorows(_jdataview* x, symbol* message, long eachcolumn, void** rows);
void jdataview_applytoselectedrows(_jdataview* x, symbol* message, long eachcolumn);
void jdataview_notifycomponents(_jdataview* x, symbol* notification, void* data); // every view
void jdataview_updatefontpanelforclient(_jdataview* x, long show);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
