// The box "inspector": a table with a row for each attribute of the objects that are inspected.
// It lies in a small patcher that a controller makes, and knows neither window nor selection.
//
// What an object tells may end an edit, and that may make the controller replace the box: ask
// ObjectWatch after each call that sets or ends something. Main thread.
#pragma once

#include "kernel/object/watch.h"
#include "ui/inspector/attreditor.h"
#include "zub/jbox.h"
#include "zub/jdataview.h"
#include "zub/qelem.h"

#include <juce_core/juce_core.h>

#include <compare>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

struct _dictionary;

typedef long (*inspectorfilter)(attreditor* row); // whether a view shows it

// What an inspected object has told. It waits for the main thread, which then looks at all at once.
struct inspectornews {
    symbol* message;
    symbol* name; // of the attribute
    void* sender; // only to be compared until it is found in a list
    auto operator<=>(const inspectornews&) const = default;
};

struct inspectorparts {
    objectlist* inspectees = nullptr;
    objectlist* inner = nullptr; // the objects in the boxes; null when a box is its own object
    std::unordered_map<symbol*, attreditor*> rows; // by attribute; owned
    std::string search;
    symbol* view = nullptr; // the name of the tab
    inspectorfilter filter = nullptr;
    _dictionary* disclosure = nullptr; // by view and section: whether it is open
    bool showsfound = false;           // all sections are open, whatever that says
    attreditor* changing = nullptr;    // between the begin and the end of a change by the user
    bool ischanging = false;
    symbol* edited = nullptr; // the id of the patcher that has a transaction for the change
    long nextinstance = 1;

    std::mutex lock; // guards the next two
    std::vector<inspectornews> news;
    std::set<inspectornews> known; // the same, as each is told once
};

struct jinspector {
    _jbox box;
    _jdataview* table;
    inspectorparts* parts;
    qelem* reader; // of the news
    object* controller;
    object* single; // the "singleinspector" that it belongs to, or null
    _jrgba brgba, frgba;
    struct width {
        double least, most, now;
    } name, attrname, value;
    double rowheight;
    symbol* clueclass;
    int32_t top_inset, bottom_inset;
    int8_t autosize;
    int8_t boxtarget; // edits go through the patcher's controller
    int8_t attrvisible;
    int8_t cluelookupattr;
    int8_t showsaveable;
    int8_t objtype;
    int8_t savelasttab;
    int8_t modal;
};

extern "C" {
void jinspector_initclass();

// --- Views: 0 "Basic", 1 the controller's own, 2 "Recent", 3 "All", 4 a category, as the tab says

enum { VIEW_BASIC, VIEW_COMMON, VIEW_RECENT, VIEW_ALL, VIEW_CATEGORY };
symbol* jinspector_allname(); // of the tab "All"
void jinspector_selectview(jinspector* x, long index);
void jinspector_selectcategory(jinspector* x, symbol* name);
void jinspector_remembertab(jinspector* x); // the present view comes first for such objects
void jinspector_opencategory(jinspector* x, symbol* category); // alone, in "All"
void jinspector_setsearch(jinspector* x, const char* text);    // for the next selected view
// Which rows a view has.
long jinspector_basic_filter(attreditor* row);
long jinspector_common_filter(attreditor* row);
long jinspector_color_filter(attreditor* row);
long jinspector_recent_filter(attreditor* row);
long jinspector_all_filter(attreditor* row);
long jinspector_category_filter(attreditor* row); // the view is named like a category
// For a "tab" box: a press on "All" offers the categories.
void jinspector_tabdrag(jinspector* x, void* view, symbol* name, _rect* rect, double offset);

void jinspector_updatedisclosurestates(jinspector* x); // notes which sections are open
void jinspector_restoredisclosurestates(jinspector* x);

// How the view of a single object was left: the caller's, or null.
struct _dictionary* jinspector_getcachestate(jinspector* x);
void jinspector_restorecachestate(jinspector* x, struct _dictionary* state);
long jinspector_getscrollposition(jinspector* x);
void jinspector_setscrollposition(jinspector* x, long position);

// --- Rows

attreditor* jinspector_getselected(jinspector* x); // or null
void jinspector_redrawattribute(jinspector* x, symbol* name);
void jinspector_opensectionof(jinspector* x, attreditor* row); // which the user may have closed
void jinspector_editattr(jinspector* x, symbol* name);
// For attributes that come or go while they are inspected.
attreditor* jinspector_attr_added(jinspector* x, symbol* name);
void jinspector_attr_deleted(jinspector* x, symbol* name);

// --- Changes. What lies between begin and end is one step of undo.

void jinspector_value_beginchange(jinspector* x, symbol* column, attreditor* row);
void jinspector_value_setvalue(jinspector* x, symbol* column, attreditor* row, long count,
                               atom* value);
void jinspector_value_endchange(jinspector* x, symbol* column, attreditor* row);
void jinspector_endchange(jinspector* x); // one that is in progress

// --- Names for titles

symbol* jinspector_objectname(void* x, long inside);
symbol* objectlist_objectname(objectlist* x, long inside, long emptyifmixed);
}

// The parts of the class in other files.
void jinspector_addcellmessages(zubclass* c);
void jinspector_makerows(jinspector* x); // of all attributes that can be inspected
attreditor* jinspector_makerow(jinspector* x, objectlist* list, symbol* name, bool objectlevel);
bool jinspector_wants(jinspector* x, attreditor* row);  // in the present view, with its search
void jinspector_addrow(jinspector* x, attreditor* row); // to its section, which may be new
void jinspector_showrows(jinspector* x);                // those of the present view
void jinspector_fontchanged(jinspector* x);             // of what is inspected

// Switches that all inspectors share, and that last.
extern int8_t g_inspector_showcolumnheader, g_inspector_showattrs;
constexpr double inspector_headerheight = 24;

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
