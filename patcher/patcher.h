// The patcher's record: the document that owns its boxes, its patch cords and its views. Everything
// in patcher/ reads it; all others use the functions of zub/jpatcher.h.
#pragma once

#include "zub/geometry.h"
#include "zub/jpatcher.h"

#include <functional>

struct qelem;

// What the loader of old text patchers remembers between its messages.
struct legacystate {
    symbol* name;
    long fontnumber; // -1 while no such file is being read
    long words[2];
};

// Colours that boxes take from the patcher, in the order of the style entries that have no other
// place in the record.
enum {
    STYLE_BGCOLOR,
    STYLE_BGFILLCOLOR,
    STYLE_COLOR,
    STYLE_ELEMENTCOLOR,
    STYLE_SELECTIONCOLOR,
    STYLE_ACCENTCOLOR,
    STYLE_STRIPECOLOR,
    STYLE_TEXTCOLOR,
    STYLE_TEXTCOLOR_INVERSE,
    STYLE_DARKCOLOR,
    STYLE_LIGHTCOLOR,
    STYLE_CLEARCOLOR,
    STYLE_COLORS
};

struct _jpatcher {
    object header;
    void* obex;
    _linklist* boxes; // from the bottom of the stack to the top: a new box enters at the head
    _linklist* lines; // newest first
    _linklist* views;
    _jbox* box; // whose subpatcher this is; null for a top-level patcher
    void* nextloadbang;
    _rect defrect; // of the window, while there is no view
    symbol* title;
    symbol* name;
    symbol* filename;
    long path; // path identifier of the file's folder; 0 without a file
    long nextboxnumber;
    _jrgba lockedbgcolor;
    object* controller;
    qelem* redrawqueue;
    _hashtab* scriptingnames; // to boxes
    _dictionary* namechanges; // while pasting: old box ids to new ones
    _linklist* newobjectslog;
    void* savedpatcherbinding; // of "#P" and "#B" when creation began
    void* savedboxbinding;
    _jbox* lastnewbox;
    legacystate* legacy;
    long hidenewboxes;
    long legacycount;
    _pt pasteoffset;
    _linklist* vismessages; // sent when the patcher is next made visible
    int8_t unlinking;
    int8_t locked;
    int8_t noedit;
    int8_t abstraction;
    int8_t cansave;
    int8_t bglocked;
    int8_t compiled;
    int8_t freeing;
    object* owner; // holds the patcher without a box
    double gridsize[2];
    double boxscale;
    double fontscale;
    double inlettargetwidth;
    double inletscaleratio;
    double portvalue; // handed out by jbox_ioplacement as it is
    _jrgba lockediocolor;
    _jrgba unlockediocolor;
    double inletheight;
    double inletoffset;
    double outletheight;
    double outletoffset;
    double cornersize;
    double bordersize;
    _jrgba bordercolor;
    _jrgba boxfillcolor;
    int32_t boxanimatetime; // milliseconds
    int8_t presentation;    // while there is no view; -1 stands for on
    int8_t windowexec[2];
    int8_t enablehscroll;
    int8_t enablevscroll;
    int8_t openinpresentation;
    int8_t toolbarvisible;
    symbol* toolbarid;
    symbol* fontname;
    double fontsize;
    int32_t fontface;
    symbol* globalpatchername;
    symbol* patcherid;
    object* collective;
    _linklist* pvars; // listeners for named boxes
    symbol* defaultfocusbox;
    _jrgba editingbgcolor;
    _jrgba default_plcolor;
    int8_t editedabstraction;
    int8_t gridonopen; // 2 on, 1 off in files
    int8_t gridsnaponopen;
    int8_t importing;
    int8_t importingname; // keep the full file name for display only
    int8_t dragging;
    int8_t bulkupdate;
    int8_t outletsdisabled;
    int8_t visitmark;
    int8_t save_frozen_text;
    double inletinset;
    _jrgba default_sigplcolor;
    _jrgba default_matrixplcolor;
    symbol* displayname;
    _linklist* obtrusiveerrors;
    object* savingview;
    _rect openrect;
    _linklist* boxlisteners;
    long fileversion;
    long tempmark;
    object* dspchain;
    _linklist* dependencies;
    object* dependencylist;
    double zoomfactor; // while there is no view
    double devicewidth;
    double deviceheight;
    object* filewatcher;
    long savedserial; // the controller's serial number at the last save
    symbol* classnamespace;
    _linklist* tabpatchers;
    int8_t showrootpatcherontab;
    object* tabimpl;
    qelem* mixerownerqueue;
    int8_t lockededit;
    int8_t statusbarvisible;
    int8_t drawoutlines;
    double viewdefaults[8];
    double outlinecontrast;
    double curveheight;
    double cordwidth;
    double outlinewidth;
    object* project;
    int8_t ownsproject;
    int8_t showcpuusage;
    symbol* description;
    symbol* digest;
    symbol* tags;
    object* saver;
    int16_t savepath;
    int8_t ishelpfile;
    int8_t constructing;
    int8_t newviewdisabled;
    int8_t workspacedisabled;
    _dictionary* snippetinfo;
    _linklist* toolbarexclusions;
    _linklist* toolbaradditions;
    int8_t isolateaudio;
    int8_t lefttoolbarpinned;
    int8_t toptoolbarpinned;
    int8_t righttoolbarpinned;
    int8_t bottomtoolbarpinned;
    int8_t toolbars_unpinned_last_save;
    int8_t tallnewobj;
    symbol* subpatcher_template;
    int8_t objectsnaponopen;
    _hashtab* boxids; // to boxes
    _jrgba default_multichannelplcolor;
    object* styleoverride;
    int8_t helpsidebarclosed;
    int8_t assistshowspatchername;
    symbol* boxidprefix;
    int8_t enabletransparentbgwithtitlebar;
    long visibleviews;        // kept by the views
    _jpatchline* newestline;  // for messages that name no cord
    int8_t draginquiry;       // a drag only asks whether it would be accepted
    int8_t askedlocked;       // the lock state that the first view takes
    int8_t textjustification; // 0 left, 1 centre, 2 right
    symbol* stylename;
    uint32_t localstyle; // a bit for each style entry that the patcher sets itself
    _jrgba stylecolors[STYLE_COLORS];
};

enum { CONSTRUCTING = 1, CONSTRUCTING_LOAD = 0x10, CONSTRUCTING_LOAD_KNOWN = 0x20 };

// One change of a default value: the data of "defaultvaluechanged".
struct t_defaultvaluechange {
    void* defaults;
    long previouscount;
    atom* previous;
    symbol* attrname;
    symbol* classname;
    long count;
    atom* atoms;
    symbol* name;
};

// An array of {"box": {...}} or {"patchline": {...}} that is being filled.
struct appendcontext {
    _jpatcher* patcher;
    symbol* key;
    long count;
    long capacity;
    atom* atoms;
};

extern "C" {
// From now on the patcher has no unsaved edits, nor have those inside it that its file holds.
void jpatcher_marksaved(_jpatcher* x);

extern zubclass* s_jpatcher_class;
extern _jrgba g_boguscolor; // of boxes whose class is missing

// The patcher's class: its constructor, what it frees, and its tables.
void jpatcher_initclass();
_jpatcher* jpatcher_new(symbol* name, long argc, atom* argv);
void jpatcher_free(_jpatcher* x);
void jpatcher_initdefaults(_jpatcher* x);
void jpatcher_each(const std::function<void(_jpatcher*)>& visit); // which may free any of them
// When the program ends: what objects do in their free functions must not be lost. Patchers that
// are left when the time is over stay.
void patcher_freeall(double milliseconds);
void jpatcher_initids(); // the table of patcher ids
void jpatcher_registerid(_jpatcher* x);
void jpatcher_unregisterid(_jpatcher* x);
_hashtab* jpatcher_globalnames(); // null once the application quits
void jpatcher_addattributes(zubclass* c);
void jpatcher_classfactory_initclass();
void* jpatcher_getclassfactory(void* patcher); // makes objects from messages

// KERR_GENERIC when the id is empty or another box's.
long patcher_changeboxid(_jpatcher* x, _jbox* box, symbol* id);

// Clears what the system still remembers of a box, a cord or a patcher that is being freed.
void patcher_forget(void* x);
// How many there were, and views that left their patchers: while it stays, nothing went.
extern long g_patcher_forgotten;
void patcher_dropnotices(void* subject); // that wait for the main thread

// A new document, which nobody sees yet: from the user's template, or empty.
_jpatcher* jpatcher_newuntitled();

// For its windows. The title is the name when it has none.
symbol* jpatcher_get_windowtitle(_jpatcher* x, long* hastitle);
void* jpatcher_forbidclose(_jpatcher* x); // the object because of which it can't close, or null

// Whether patchers inside others stay hidden while they are loaded.
long jpatcher_get_dontshowsubpatcher();
void jpatcher_set_dontshowsubpatcher(_jpatcher*, long on);

// Boxes that the patcher has just made.
void jpatcher_appendnewobject(_jpatcher* x, _jbox* box);

// Functions for walks over the list of boxes.
void jbox_cleartemp(_jbox* box, _jpatcher* x);
void jbox_counttemp(_jbox* box, long* counter);
void jbox_boxnotifyredrawifspooled(_jbox* box);
void jpatcher_update_box_before_vis(_jbox* box);
void jpatcher_updatetallnewobj(_jbox* box, _jpatcher* x);
void jpatcher_imbedboxes(_jbox* box, _jbox* parent);
void jpatcher_classupdate_iterfun(symbol* filename, _jbox* box);
void jpatcher_aftersnapshotrestorefun(_jbox* box);
void jpatcher_box_updatedefaultvalue(t_defaultvaluechange* change, _jbox* box);

void jpatcher_appendobjtoatomarray(void* x, appendcontext* context);
void jpatcher_maybeappendboxtoatomarray(_jbox* box, appendcontext* context); // when marked

// Functions for walks over the list of cords.
void jpatchline_cleartemp(_jpatchline* line);
void jpatchline_counttemp(_jpatchline* line, long* counter);
void jpatcher_maybeappendlinetoatomarray(_jpatchline* line, appendcontext* context);

// Functions for walks over patchers, called with the patcher first.
long jpatcher_noedit_fun(_jpatcher* x);
long jpatcher_allowedit_fun(_jpatcher* x);
long jpatcher_allowmod_fun(_jpatcher* x);
long jpatcher_setabstraction_fun(_jpatcher* x);

void* jpatcher_notify(_jpatcher* x, symbol* sendername, symbol* message, void* sender, void* data);
void jpatcher_doredraw(_jpatcher* x);
void jpatcher_redrawqfn(_jpatcher* x);
}
