// The table of a chooser that nobody sees: the test asks the chooser for what it would draw.
#include "zub/jdataview.h"

#include "ui/tables/jdataview.h"
#include "ui/tables/tabletexts.h"

// These functions take the place of the real table, so that the chooser links without one. They
// ignore their arguments and keep nothing, which is why a null view is as good as another here.
_jdataview* jdataview_new() {
    return nullptr;
}
void jdataview_setclient(_jdataview*, void*) {
}
void jdataview_patchervis(_jdataview*, void*, void*) {
}
void jdataview_patcherinvis(_jdataview*, void*) {
}
void jdataview_repaintforview(_jdataview*, void*) {
}
void jdataview_addrows(_jdataview*, long, void**) {
}
void jdataview_clear(_jdataview*) {
}
void jdataview_redrawcolumn(_jdataview*, symbol*) {
}
void jdataview_selectcell(_jdataview*, symbol*, void*) {
}
// No array and a count of 0 agree with each other: the table has no rows and so no selection to
// free.
void** jdataview_getselectedrows(_jdataview*) {
    return nullptr;
}
long jdataview_getnumrows(_jdataview*) {
    return 0;
}
// There is no component to find, as nothing is ever shown.
DataViewComponent* jdataview_firstview(_jdataview*) {
    return nullptr;
}
void jdataview_selectrows(_jdataview*, const std::vector<void*>&) {
}
void jdataview_shareselection(_jdataview*) {
}
// A null column may be handed on to the jcolumn functions below, which don't look at it. A caller
// can thus make a column and set its label, width and paint message in a row.
_jcolumn* jdataview_addcolumn(_jdataview*, symbol*, symbol*) {
    return nullptr;
}
_jcolumn* jdataview_getnamedcolumn(_jdataview*, symbol*) {
    return nullptr;
}
void jcolumn_setlabel(_jcolumn*, symbol*) {
}
void jcolumn_setwidth(_jcolumn*, long) {
}
void jcolumn_setmaxwidth(_jcolumn*, long) {
}
void jcolumn_setcustompaint(_jcolumn*, symbol*) {
}
void jcolumn_setcellclickmsg(_jcolumn*, symbol*) {
}
void jdataview_setsearchcolumn(_jdataview*, _jcolumn*) {
}
void jdataview_setheight(_jdataview*, long) {
}
void jdataview_setcolumnheaderheight(_jdataview*, double) {
}
void jdataview_setcanselectmultiple(_jdataview*, long) {
}
void jdataview_setdragenabled(_jdataview*, long) {
}
void jdataview_setautosizerightcolumn(_jdataview*, long) {
}
void jdataview_setdrawgrid(_jdataview*, long) {
}
void jdataview_setpaintcellseparator(_jdataview*, long) {
}
void jdataview_setemptytext(_jdataview*, const char*) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
