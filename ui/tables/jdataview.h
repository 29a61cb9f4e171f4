// The record behind a data view, and what its views ask of it besides what everybody may.
//
// Functions that ask the client answer -1 when they couldn't: the column's name, the row or the
// client is missing. Any of them may end with the table, the view or the row gone.
#pragma once

#include "kernel/containers/indexmap.h"
#include "zub/jdataview.h"
#include "zub/qelem.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <map>
#include <memory>
#include <utility>
#include <vector>

class DataViewComponent;

struct _jdvsection {
    symbol* name;
    void* data; // the client's
    t_jsurface* icon;
    indexmap* rows;
    bool open;
    bool headervisible;

    ~_jdvsection();
};

struct _jcolumn {
    object header;
    symbol* name;
    _jdataview* owner;
    int32_t id;
    int64_t width;
    int64_t maxwidth;
    int64_t minwidth;
    symbol* label;
    symbol* insertbefore;
    int64_t component; // of every row, without a row component message
    int64_t initiallysorted;
    int64_t sortdirection;
    double indentspacing;
    void* reference;
    symbol* customsort; // messages; null: none
    symbol* custompaint;
    symbol* value;
    symbol* beginchange;
    symbol* endchange;
    symbol* rowcomponent;
    symbol* cellclue;
    symbol* celltextcolor;
    symbol* celltextstyle;
    symbol* cellclick;
    int8_t autosize;
    int8_t overridesort;
    int8_t sortable;
    int8_t hideable;
    int8_t hidden;
    int8_t numeric;
    int8_t draggable;
    int8_t showinfobutton;
};

// What is typed to find a row is compared with these, sorted by their texts.
struct dataview_navigation {
    struct entry {
        char text[32]; // in upper case, cut
        void* row;
    };
    std::vector<entry> entries;
};

// A table whose record may go while a client is called: a weak reference to this tells.
struct dataview_parts {
    std::vector<juce::Component::SafePointer<DataViewComponent>> views; // the first answers
    std::vector<std::unique_ptr<_jdvsection>> sections;                 // at least one
    std::vector<_jcolumn*> columns;                                     // in order
    std::unique_ptr<dataview_navigation> navigation;
    // What the client has enabled and disabled, by row and column. -1: the others of the row.
    std::map<std::pair<void*, int64_t>, bool> enabled;

    JUCE_DECLARE_WEAK_REFERENCEABLE(dataview_parts)
};

struct _jdataview {
    object header;
    dataview_parts* parts;
    void* client;
    void* context;
    qelem* redraw;
    double height;
    double columnheaderheight;
    double fontsize;
    symbol* fontname;
    symbol* columnheadercluemsg;
    _jcolumn* searchcolumn;
    _jcolumn* returnkeycolumn;
    _jcolumn* pendingsort; // asked for while there was no view
    _jrgba rowcolor1;
    _jrgba rowcolor2;
    _jrgba selectcolor;
    _jrgba bordercolor;
    _jrgba headerbgcolor;
    _jrgba headertextcolor;
    _jrgba headerlinecolor;
    _jrgba themecolors[3]; // what the first three were when the theme gave them
    int64_t rowinset_top;
    int64_t rowinset_bottom;
    int64_t borderthickness;
    int8_t hasbordercolor;
    int8_t canselectmultiple;
    int8_t cancopy;
    int8_t canpaste;
    int8_t keyfocusable;
    int8_t dragenabled;
    int8_t autosizeright;
    int8_t autosizebottom;
    int8_t autosizerightcolumn;
    int8_t drawgrid;
    int8_t paintcellseparator;
    int8_t usegradient;
    int8_t customselectcolor;
    int8_t headersolidcolor;
    int8_t drawheadertopline;
    int8_t drawheaderbottomline;
    int8_t usesystemfont;
    int8_t usecharheightfont;
    int8_t showcolumnheadercaptions;
    int8_t incellchange;
    int8_t scrollvisibleset;
    int8_t vertscrollvisible;
    int8_t horizscrollvisible;
};

// Which cell a notification is about. Rows count within their section; -1: all of them.
struct _celldesc {
    int64_t row;
    int64_t column;
    _jdvsection* section;
};

struct _celldesc_enable : _celldesc {
    int64_t enabled;
};

// --- Parts of the table

DataViewComponent* jdataview_firstview(_jdataview* x); // or null
DataViewComponent* jdataview_getview(_jdataview* x, void* patcherview);
void jdataview_forgetview(_jdataview* x, DataViewComponent* view);
// False, and nothing written, for a row that the table doesn't have.
bool jdataview_findrow(_jdataview* x, void* row, long* index, _jdvsection** section);
bool jdataview_isenabled(const _jdataview* x, void* row, long column);
void jdataview_forgetenabled(_jdataview* x, long count, void** rows);
bool jdataview_hassection(_jdataview* x, const _jdvsection* section);
// These rows alone, in every view. The client hears of it only when one of them isn't there.
void jdataview_selectrows(_jdataview* x, const std::vector<void*>& rows);
// While the client hears of "selectedrow": every view gets the selection of the one that changed.
void jdataview_shareselection(_jdataview* x);
void jdataview_initcolumnclass();
void jdataview_forgetsort(const _jcolumn* column);
// Colours that nobody has set follow the theme.
void jdataview_followtheme(_jdataview* x);

extern "C" {
void jdataview_initclass();

// --- Settings

long jdataview_getcanselectmultiple(_jdataview* x);
long jdataview_getcancopy(_jdataview* x);
long jdataview_getcanpaste(_jdataview* x);
long jdataview_getkeyfocusable(_jdataview* x);
long jdataview_getdragenabled(_jdataview* x);
long jdataview_getautosizerightcolumn(_jdataview* x);
long jdataview_getdrawgrid(_jdataview* x);
long jdataview_getpaintcellseparator(_jdataview* x);
long jdataview_getusegradient(_jdataview* x);
long jdataview_getcustomselectcolor(_jdataview* x);
long jdataview_getheadersolidcolor(_jdataview* x);
long jdataview_getdrawheadertopline(_jdataview* x);
long jdataview_getdrawheaderbottomline(_jdataview* x);
long jdataview_getusesystemfont(_jdataview* x);
long jdataview_getshowcolumnheadercaptions(_jdataview* x);
long jdataview_getborderthickness(_jdataview* x);
long jdataview_getbordercolor(_jdataview* x, _jrgba* color); // 0: nobody has set one
void jdataview_getselectcolor(_jdataview* x, _jrgba* color);
void jdataview_getheaderbgcolor(_jdataview* x, _jrgba* color);
void jdataview_getheadertextcolor(_jdataview* x, _jrgba* color);
void jdataview_getrowinset(_jdataview* x, long* top, long* bottom);
long jdataview_getinset(_jdataview* x);           // 0
long jdataview_getenabledeletekey(_jdataview* x); // 0

// --- Cells

long jdataview_getcelltext(_jdataview* x, symbol* column, void* row, char* text, long size);
long jdataview_getcelltextlength(_jdataview* x, symbol* column, void* row, long* length);
void jdataview_getcelltextcolor(_jdataview* x, symbol* column, void* row, _jrgba* color);
void jdataview_getcelltextstyle(_jdataview* x, symbol* column, void* row, long* style,
                                long* alignment);
double jdataview_getcellindent(_jdataview* x, symbol* column, void* row); // pixels
// The count says how many atoms are wanted. There has to be room for 512.
long jdataview_getcellvalue(_jdataview* x, symbol* column, void* row, long* count, atom* value);
long jdataview_getcellunitsyms(_jdataview* x, symbol* column, void* row, long* count, atom** units);
long jdataview_getcellmenu(_jdataview* x, symbol* column, void* row, long* count, atom* items,
                           char** enabled, long* ticked);
long jdataview_getcellicon(_jdataview* x, symbol* column, void* row, t_jsurface** icon);
long jdataview_getcelltooltip(_jdataview* x, symbol* column, void* row, _rect cell, char* text);
long jdataview_getcelldescription(_jdataview* x, symbol* column, void* row, char* text);
long jdataview_getcellfiletypes(_jdataview* x, symbol* column, void* row, long* count,
                                uint32_t** types, char* allocated);
symbol* jdataview_getcellfilterval(_jdataview* x, symbol* column, void* row); // or null
long jdataview_getcelleditable(_jdataview* x, symbol* column, void* row);
long jdataview_getcellcomponent(_jdataview* x, symbol* column, void* row, long* options,
                                symbol** argument);
long jdataview_colorbycell(_jdataview* x);
void jdataview_getcellcolor(_jdataview* x, symbol* column, void* row, long odd, _jrgba* color);
void jdataview_getrowcolor(_jdataview* x, void* row, long odd, _jrgba* color);
void jdataview_clientpaintcell(_jdataview* x, symbol* message, void* patcherview, symbol* column,
                               void* row, double width, double height, long selected, long index);
long jdataview_getpaintoverchildren(_jdataview* x);
void jdataview_paintoverchildren(_jdataview* x, void* patcherview);
void jdataview_getcellclue(_jdataview* x, symbol* column, void* row, char** text);
long jdataview_iscellexplained(_jdataview* x, symbol* column, void* row); // else no info button
// The caption of a column's header: 0, or -1 without one.
long jdataview_getcolumnheaderclue(_jdataview* x, _jcolumn* column, char** title, char** text);

// --- What the user does

void jdataview_selected(_jdataview* x, symbol* column, void* row);
void jdataview_selectedrow(_jdataview* x, void* row);
void jdataview_unselected(_jdataview* x);
void jdataview_doubleclick(_jdataview* x, symbol* column, void* row);
void jdataview_contextualclick(_jdataview* x, symbol* column, void* row);
void jdataview_cellclick(_jdataview* x, symbol* column, void* row, int px, int py);
void jdataview_cellenter(_jdataview* x, symbol* column, void* row, int px, int py);
void jdataview_cellmove(_jdataview* x, symbol* column, void* row, int px, int py); // nothing
void jdataview_cellexit(_jdataview* x, symbol* column, void* row, int px, int py);
long jdataview_getcolumnmenuforcell(_jdataview* x, symbol* column, void* row, long* count,
                                    atom** items, char** enabled); // nothing
void jdataview_cellcolumnmenuresult(_jdataview* x, symbol* column, void* row, long item);
// What was typed there as the value, for sysmem_freeptr; not 0 when it can't be one. The client may
// know better ("readcelltext") than by the value of now.
long jdataview_readcelltext(_jdataview* x, symbol* column, void* row, const char* text, long* count,
                            atom** atoms);
void jdataview_begincellchange(_jdataview* x, symbol* column, void* row);
void jdataview_setcellvalue(_jdataview* x, symbol* column, void* row, long count, atom* value);
void jdataview_endcellchange(_jdataview* x, symbol* column, void* row);
void jdataview_focusgained(_jdataview* x, void* patcherview);
void jdataview_focuslost(_jdataview* x, void* patcherview);
void jdataview_entermodalstate(_jdataview* x, long on);
void* jdataview_getdragreceiver(_jdataview* x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
