/*
 * Turns a lesson file into a running lesson: its dictionary becomes fields and steps, its start
 * patcher opens under a new name, and a player appears beside the patcher's first view.
 * lesson_open puts each lesson into all_lessons and lesson_free takes it out; those with a
 * workpatcher count as in progress, which is how a second opening of a file finds the first. The
 * patcher and the view report their end to lesson_notify, which resets the lesson and frees it
 * unless the registry lists it. News of the status goes out through the headmaster, so
 * lesson_initclass has to run before all else.
 */
#include "browser/lessons/lesson.h"

#include "browser/lessons/calendar.h"
#include "browser/lessons/registry.h"
#include "browser/windows/lessonplayer/player.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/functions.h"
#include "patcher/outputlevel.h"
#include "patcher/startupclasses.h"
#include "patcher/views/helpandlessons.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

static zubclass *s_class, *s_headmaster_class;
static object* s_headmaster; // as long as the program

// The vector is made at the first call and never destroyed, so a lesson that is freed while the
// program ends can still take itself out.
static std::vector<lesson*>& all_lessons() {
    static auto& all = *new std::vector<lesson*>;
    return all;
}

// --- Reading the file

static double read_time(_dictionary* step, symbol* key) {
    atom value;
    if (dictionary_getatom(step, key, &value))
        return 0;
    // A plain number is taken as milliseconds already.
    if (value.type == ATYPE_LONG || value.type == ATYPE_FLOAT)
        return atom_getfloat(&value);
    // A text is read as minutes:seconds:hundredths. "1:02:50" gives 60000 + 2000 + 500 = 62500 ms;
    // parts that are missing stay 0, so "2" is two minutes.
    int minutes = 0, seconds = 0, hundredths = 0;
    if (value.type == ATYPE_SYM)
        sscanf(value.value.as_sym->name, "%d:%d:%d", &minutes, &seconds, &hundredths);
    // Any number may stand there.
    return (int32_t)((uint32_t)minutes * 60000 + (uint32_t)seconds * 1000 +
                     (uint32_t)hundredths * 10);
}

static void read_metadata(lesson* x, _dictionary* d) {
    dictionary_getsym(d, "title"_sym, &x->title);
    dictionary_getdeflong(d, "estimated_time"_sym, &x->minutes, 0);
    dictionary_getdefstring(d, "description"_sym, &x->description, "");
    symbol* level = nullptr;
    dictionary_getsym(d, "level"_sym, &level);
    // The position is the level, so "advanced" gives 2. An unknown word leaves the field as it
    // was.
    symbol* const levels[] = {"intro"_sym, "intermediate"_sym, "advanced"_sym};
    for (int i = 0; i < 3; ++i)
        if (level == levels[i])
            x->level = i;
    dictionary_getdeflong(d, "sequence"_sym, &x->sequence, 0);
    dictionary_getdefsym(d, "id"_sym, &x->id, ps_);
    dictionary_getdeflong(d, "minwidth"_sym, &x->minwidth, 0);
    dictionary_getdeflong(d, "maxwidth"_sym, &x->maxwidth, 0);
}

// Patchers and the cover are null when the file doesn't name them, but the film and the pages are
// the empty symbol. Code elsewhere tests for just these, so the two kinds of default can't be
// swapped.
static void read_files(lesson* x, _dictionary* d) {
    dictionary_getdefsym(d, "start_patcher"_sym, &x->startpatcher, nullptr);
    dictionary_getdefsym(d, "end_patcher"_sym, &x->endpatcher, nullptr);
    dictionary_getdefsym(d, "movie"_sym, &x->movie, ps_);
    dictionary_getdefsym(d, "coverimage"_sym, &x->coverimage, nullptr);
    dictionary_getdefsym(d, "html"_sym, &x->html, ps_);
    dictionary_getdefsym(d, "htmlintro"_sym, &x->htmlintro, ps_);
    x->ismovie = x->movie != ps_;
}

static void read_steps(lesson* x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, "steps"_sym, &count, &atoms) || count < 1)
        return;
    x->steps = (lessonstep*)sysmem_newptrclear((size_t)count * sizeof(lessonstep));
    if (!x->steps)
        return;
    // Set only once the array exists, so that the count never promises steps that aren't there.
    x->stepcount = count;
    const auto entry = [=](long i) {
        // Null past the last step, and for an entry that isn't a dictionary.
        return i < count ? (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym) : nullptr;
    };
    for (long i = 0; i < count; ++i) {
        lessonstep& step = x->steps[i];
        // An entry that can't be read still counts as a step, with these defaults, so the
        // numbering of the others doesn't shift.
        step = {0, -1, "", "", i + 1, ps_};
        _dictionary* const each = entry(i);
        if (!each)
            continue;
        step.start = read_time(each, "start"_sym);
        // A step without a stop ends where the next one starts, and the last runs to the end of
        // the film. Starts of "0:00:00", "0:10:00" and "0:25:00" give stops of 10000, 25000 and
        // -1.
        if (dictionary_hasentry(each, "stop"_sym))
            step.stop = read_time(each, "stop"_sym);
        else if (i + 1 < count)
            step.stop = entry(i + 1) ? read_time(entry(i + 1), "start"_sym) : 0;
        dictionary_getdefstring(each, "description"_sym, &step.description, "");
        dictionary_getdefstring(each, "comment"_sym, &step.comment, "");
        dictionary_getdeflong(each, "number"_sym, &step.number, i + 1);
        if (!x->ismovie)
            dictionary_getdefsym(each, "name"_sym, &step.name, ps_);
    }
}

// The defaults come first because either section may be missing, and others read these symbols
// without a test for null. The dictionary stays with the lesson, since its descriptions and
// comments point into it.
void lesson_fromdictionary(lesson* x, _dictionary* d) {
    x->file = d;
    x->description = "";
    x->id = x->movie = x->html = x->htmlintro = ps_;
    if (_dictionary* const metadata = dictionary_in(d, "metadata"_sym))
        read_metadata(x, metadata);
    if (!x->title || x->title == ps_) {
        // "basics.zublesson" becomes "basics"; a name without the ending is taken whole. The
        // filename must therefore be set before this is called.
        const std::string name = x->filename ? x->filename->name : "";
        x->title = gensym(name.substr(0, name.find(".zublesson")).c_str());
    }
    if (_dictionary* const files = dictionary_in(d, "files"_sym))
        read_files(x, files);
    // Comes after read_files, because ismovie decides whether the steps get the names of pages.
    read_steps(x, d);
}

void* lesson_open(const char* name, short path, long show) {
    _dictionary* d = nullptr;
    if (dictionary_read(name, path, &d) || !d) {
        error("lesson %s: can't open", name);
        return nullptr;
    }
    auto* const x = (lesson*)object_alloc(s_class);
    if (!x) {
        object_free(d);
        return nullptr;
    }
    x->folder = path;
    x->filename = gensym(name);
    // It has to be in the list before lesson_show, as lesson_inprogress finds only what is there.
    all_lessons().push_back(x);
    lesson_fromdictionary(x, d);
    if (!show)
        return x;
    // Opening a patcher can run a lot of other code, after which x may be gone. So the watch is
    // asked before x is touched again.
    const ObjectWatch there(x);
    lesson_show(x);
    // Either x itself, or an earlier lesson of the same file whose patcher just came to the front.
    // In the second case x was needed only to find it.
    lesson* const shown = there ? lesson_inprogress(x) : nullptr;
    if (there && shown != x) // it was open already, or couldn't be opened
        object_free(x);
    return shown;
}

// Read anew from the dictionary at each call; entries that aren't symbols are left out.
std::vector<symbol*> lesson_topics(const lesson* x) {
    long count = 0;
    atom* atoms = nullptr;
    std::vector<symbol*> topics;
    dictionary_getatoms(dictionary_in(x->file, "metadata"_sym), "topics"_sym, &count, &atoms);
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_SYM)
            topics.push_back(atoms[i].value.as_sym);
    return topics;
}

long lesson_hastopic(const lesson* x, const symbol* topic) {
    const std::vector<symbol*> topics = lesson_topics(x);
    // Comparing pointers is enough, since there is one symbol for each text.
    return std::find(topics.begin(), topics.end(), topic) != topics.end();
}

// --- Its files

long lesson_resolvecontenturl(lesson* x) {
    // Looked up once and then kept. After a failure content is still 0, and the next call tries
    // again.
    if (!x->content && x->html != ps_)
        path_getpath(x->folder, x->html->name, &x->content);
    return x->content ? KERR_NONE : KERR_GENERIC;
}

// All files of a lesson lie beside it, or in the folder of its pages. Others may be anywhere.
static bool find(lesson* x, const symbol* name, char* found, t_pathid* folder, uint32_t* type) {
    // Fills in x->content, which the loop below reads. `found` must have room for PATH_NAME_SIZE
    // characters.
    lesson_resolvecontenturl(x);
    snprintf(found, PATH_NAME_SIZE, "%s", name->name);
    // The lesson's own folders come before the search path, so a file of the same name elsewhere
    // can't take the place of its own. A folder of 0 is passed over.
    for (const t_pathid own : {x->content, x->folder}) {
        fileinfo info;
        if (!own || !path_exists(own, found) || path_fileinfo(found, own, &info))
            continue;
        *folder = own;
        *type = info.type;
        return true;
    }
    return !locatefile_extended(found, folder, type, nullptr, 0);
}

void* lesson_loadpatcher(lesson* x, const symbol* name, bool reuse) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // A lesson need not name each patcher, so this is no error and leaves no line in the console;
    // a named file that can't be found does.
    if (!name || !*name->name)
        return nullptr;
    if (!find(x, name, found, &folder, &type)) {
        error("lesson %s: can't find %s", x->filename->name, name->name);
        return nullptr;
    }
    atom places[9]; // its "#1" to "#9" stay as they are
    for (int i = 0; i < 9; ++i)
        atom_setsym(places + i, gensym(("#" + std::to_string(i + 1)).c_str()));
    return nameload_unique_internal(found, folder, type, 9, places, reuse, reuse);
}

// Leaves the cover alone when none is named or found. It doesn't release an earlier surface, so
// call it only while there is none, as lesson_add does.
void lesson_loadcover(lesson* x) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    if (x->coverimage && *x->coverimage->name && find(x, x->coverimage, found, &folder, &type))
        x->cover = jgraphics_image_surface_create_from_file(found, folder);
}

// --- Its patcher

lesson* lesson_inprogress(const lesson* x) {
    // Compares file and folder, not the object: the answer may be x itself or another lesson.
    // Nothing else of x is read, so a temporary one with these two fields will do.
    for (lesson* const each : all_lessons())
        if (each->workpatcher && each->filename == x->filename && each->folder == x->folder)
            return each;
    return nullptr;
}

static _rect user_area() {
    _rect area{};
    jmonitor_getdisplayrect(1, 0, &area);
    return area;
}

static void lesson_makeuntitled(lesson* x) {
    _jpatcher* const patcher = x->workpatcher;
    object_method(patcher, "filename"_sym, "", 0L, 0L);
    char name[512];
    snprintf(name, sizeof name, "%s %s", str_tr("lesson"), x->title->name);
    object_attr_setsym(patcher, "name"_sym, gensym(name));
    jpatcher_marksaved(patcher);
    object_attr_setchar(patcher, "locked"_sym, 0);
    const _rect area = user_area();
    // Leaves 64 free both ways: an area of 1920 by 1080 gives 1856 by 1016.
    const _rect place{0, 0, area.width - 64, area.height - 64};
    jpatcher_set_defrect(patcher, &place);
    object_method(patcher, "includetoolbaritem"_sym, "audiomute"_sym);
}

static void show_player(lesson* x, _patcherview* view) {
    const _rect area = user_area();
    _rect rect{};
    patcherview_get_rect(view, &rect);
    // What the view leaves free beside it, measured before the view is made narrower below.
    const auto room = (int64_t)(area.width - rect.width);
    // 38 percent of the area, at most 500, but at least minwidth: an area of 1200 gives 456, one
    // of 1920 gives 500.
    int64_t width = std::max(std::min((int64_t)(area.width * 0.38), (int64_t)500), x->minwidth);
    // Too little room for the least width: the view gives way, though not below 200. With an area
    // of 1200, a view of 1000 and a minwidth of 400, the room is 200; the view shrinks to 800 and
    // the player gets 400.
    if (x->minwidth && room < x->minwidth) {
        rect.width = std::max(area.width - (double)x->minwidth, 200.);
        patcherview_set_rect(view, &rect);
        width = x->minwidth;
    }
    // When there is more room than maxwidth, the player takes all of maxwidth, even beyond the 500
    // above: with 720 free and a maxwidth of 600 it is 600 wide.
    if (x->maxwidth && x->maxwidth < room)
        width = x->maxwidth;
    object_attr_setlong(view, "drawerwidth"_sym, width);
    x->window = (object*)lessonplayer_new(x, view);
}

// From here on the lesson is in progress. Being attached brings the patcher's "free" to
// lesson_notify, and the attribute lets the patcher itself tell which lesson file it belongs to.
static void follow_workpatcher(lesson* x, _jpatcher* patcher) {
    x->workpatcher = patcher;
    object_attach_byptr_register(x, x->workpatcher, "nobox"_sym);
    object_addattr(x->workpatcher, attribute_new("lesson", "symbol"_sym, 0, nullptr, nullptr));
    object_attr_setsym(x->workpatcher, "lesson"_sym, x->filename);
    record_of<patcherlesson>(x->workpatcher).title = x->title;
}

static void show_beside_workpatcher(lesson* x) {
    object_method(x->workpatcher, "vis"_sym);
    // Showing the window may already have closed the patcher, in which case hear_end has cleared
    // the field.
    if (!x->workpatcher)
        return;
    auto* const view = (_patcherview*)jpatcher_get_firstview(x->workpatcher);
    if (!view)
        return;
    x->workview = view;
    // Attached apart from the patcher, because the view can go while the patcher stays.
    object_attach_byptr_register(x, view, "nobox"_sym);
    show_player(x, view);
}

static void lesson_makeworkpatcher(lesson* x) {
    // Without reuse, so that the lesson gets a patcher of its own even when the same file is open
    // already.
    void* const loaded = lesson_loadpatcher(x, x->startpatcher, false);
    if (!jpatcher_is_patcher(loaded))
        return;
    follow_workpatcher(x, (_jpatcher*)loaded);
    lesson_makeuntitled(x);
    if (x->workpatcher)
        show_beside_workpatcher(x);
}

void lesson_show(lesson* x) {
    if (lesson* const shown = lesson_inprogress(x)) {
        object_method(shown->workpatcher, "front"_sym);
        if (shown->window)
            lessonwindow_showpage(shown->window);
        return;
    }
    if (!x->startpatcher)
        return;
    // Also clears `completed`, so a lesson that is opened again starts as not completed.
    lesson_addevent(x, 0);
    lesson_makeworkpatcher(x);
    // lesson_addevent told of a change while no patcher was open; only now does lesson_status
    // answer "in progress", so it has to be told again.
    if (x->workpatcher)
        lesson_statuschanged(x);
}

// While it is silent, it hears from the program which window comes to the front.
static void remember_silence(lesson* x, bool silent) {
    void* const zub = "zub"_sym->thing;
    // Leaves when nothing changes, which keeps each attaching to the program paired with one
    // detaching.
    if (silent == (x->silenced != 0))
        return;
    x->silenced = silent;
    if (zub && silent)
        object_attach_byptr_register(x, zub, "nobox"_sym);
    else if (zub)
        object_detach_byptr(x, zub);
}

// A patcher that its user muted stays so.
static void silence(lesson* x, bool silent) {
    // When the user has muted the patcher, this leaves before the flag is set. Coming back to its
    // window then finds nothing to undo, and it stays muted.
    void* const mixer = patcherview_getmixerpatcherowner(x->workview);
    if (!mixer || silent == (x->silenced != 0) ||
        (silent && object_attr_getlong(mixer, "muted"_sym)))
        return;
    remember_silence(x, silent);
    atom muted;
    atom_setlong(&muted, silent);
    object_handlecommand(x->workview, "audiomute"_sym, 1, &muted, nullptr);
    // Only the engine is to know: after the next start of the program nobody would end it.
    if (silent && x->workpatcher)
        record_of<outputlevel>(x->workpatcher).muted = 0;
}

static bool is_infront(const lesson* x) {
    void* const window = object_attr_getobj("zub"_sym->thing, "activewindow"_sym);
    return window && x->workview && object_method(window, "getassoc"_sym) == x->workview;
}

// Its patcher closes: the next time it begins anew.
static void hear_end(lesson* x, void* sender) {
    if (sender == x->workview || sender == x->workpatcher) { // either may go first
        // Only forgets the silence and stops listening to the program; there is no view left to
        // send a command to.
        remember_silence(x, false);
        x->workview = nullptr;
    }
    if (sender != x->workpatcher)
        return;
    x->workpatcher = nullptr;
    x->window = nullptr;
    // After the fields are cleared, so that whoever asks for the status now no longer finds the
    // lesson in progress.
    lesson_statuschanged(x);
    if (!x->listed) // the player, which hears of it, too, still knows it
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

// Hears the end of the patcher and view, and the program's attributes while it is silenced. Any
// attribute may have changed, hence the look at the window in front.
static void lesson_notify(lesson* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym)
        hear_end(x, sender);
    else if (message == "attr_modified"_sym && sender == "zub"_sym->thing && is_infront(x))
        silence(x, false);
}

// --- State

long lesson_status(lesson* x, datetime* date, long* state) {
    *state = LESSON_INPROGRESS;
    // May be another object than x, of the same file. While it is open and not completed, the date
    // is left untouched.
    const lesson* const open = lesson_inprogress(x);
    if (open && !open->completed)
        return 0;
    symbol* const completed = "completed_lesson"_sym;
    symbol* kind = completed;
    // `kind` goes in as the kind to look for and comes back as that of the event found. A lesson
    // completed once and opened again later still counts as completed; with openings alone, kind
    // comes back as "lesson" and the state is started.
    const long known =
        calendar_search(x->filename->name, "lesson"_sym, CALENDAR_PREFER_KIND, date, &kind);
    *state = open || (kind == completed && known) ? LESSON_COMPLETED
             : known                              ? LESSON_STARTED
                                                  : LESSON_TODO;
    return known;
}

void lesson_addevent(lesson* x, long completed) {
    char pathname[PATH_NAME_SIZE] = "";
    path_topathname(x->folder, x->filename->name, pathname);
    x->completed = completed != 0;
    calendar_addevent(pathname, x->title->name, "lesson"_sym,
                      completed ? "completed_lesson"_sym : "lesson"_sym);
    // Comes after the calendar has the event, because listeners may ask for the status at once.
    lesson_statuschanged(x);
}

const char* lesson_statetext(long state) {
    static constexpr const char* texts[] = {"Not Started", "Started", "Completed", "In Progress"};
    // The texts stand in the order of LessonState. Numbers outside it are pulled to the nearest
    // end: -1 gives "Not Started", 7 gives "In Progress".
    return str_tr(texts[std::clamp(state, 0L, 3L)]);
}

void lesson_colorforstate(long state, _jrgba* color) {
    // In the order of LessonState, too.
    symbol* const names[] = {"lesson_todo"_sym, "lesson_step_circle"_sym, "calendar_success"_sym,
                             "lesson_inprogress"_sym};
    jcolor_getcolor(names[std::clamp(state, 0L, 3L)], color, nullptr);
}

void* lesson_getheadmaster() {
    return s_headmaster;
}

void lesson_statuschanged(lesson* x) {
    if (s_headmaster)
        object_notify(s_headmaster, "lesson_status_changed"_sym, x);
}

// --- From outside

// A page's link leads on to the next lesson, or back: only that one sounds.
static void silence_others(const lesson* next) {
    // Walks over a copy, since the commands that silence sends may lead to lessons being opened or
    // freed.
    for (lesson* const each : std::vector(all_lessons()))
        if (each->workview)
            silence(each, each != next);
}

void zub_openlesson(void*, symbol*, long count, atom* atoms) {
    char name[2048];
    t_pathid folder = 0;
    uint32_t type = 0;
    if (count < 1 || atoms->type != ATYPE_SYM)
        return;
    // Copied because the search works on a buffer of its own and not on the symbol's text.
    snprintf(name, sizeof name, "%s", atoms->value.as_sym->name);
    if (locatefile_extended(name, &folder, &type, nullptr, 0))
        return;
    // May be a lesson that was open before. When none could be opened, the others keep their
    // sound.
    if (const auto* const opened = (const lesson*)lesson_open(name, folder, 1))
        silence_others(opened);
}

void zub_resumelesson(void*, symbol*, long count, atom* atoms) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    _jpatcher* const patcher = count < 3 ? nullptr : jpatcher_frompatcherid(atom_getsym(atoms + 1));
    if (!patcher || path_frompathname(atom_getsym(atoms)->name, &folder, name))
        return; // its package may be gone
    // Not shown, as that would load a fresh start patcher; the one with the user's work is there
    // already.
    auto* const x = (lesson*)lesson_open(name, folder, 0);
    if (!x)
        return;
    if (lesson_inprogress(x))
        return (void)object_free(x);
    // Takes the patcher as it is: no new event for the calendar, and neither its name nor its size
    // is set anew.
    follow_workpatcher(x, patcher);
    object_method(patcher, "includetoolbaritem"_sym, "audiomute"_sym);
    show_beside_workpatcher(x);
    if (x->window)
        lessonwindow_resume(x->window, atom_getlong(atoms + 2));
    lesson_statuschanged(x);
}

// --- Life

static void lesson_free(lesson* x) {
    // Out of the list first, so that nobody finds a lesson that is half gone.
    std::erase(all_lessons(), x);
    remember_silence(x, false);
    // Detached so that no message reaches the lesson after its memory is released. Each field is
    // cleared before the call.
    if (x->workview)
        object_detach_byptr(x, std::exchange(x->workview, nullptr));
    if (x->workpatcher)
        object_detach_byptr(x, std::exchange(x->workpatcher, nullptr));
    jgraphics_surface_destroy(x->cover);
    sysmem_freeptr(x->steps);
    object_free(x->file);
}

void lesson_initclass() {
    s_class = class_new("lesson", nullptr, (method)lesson_free, sizeof(lesson), nullptr, 0);
    class_obexoffset_set(s_class, offsetof(lesson, obex));
    class_addmethod(s_class, (method)lesson_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
    s_headmaster_class = class_new("headmaster", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_register("nobox"_sym, s_headmaster_class);
    s_headmaster = (object*)object_alloc(s_headmaster_class);
    // Registered under a name of its own, so that others can attach to it and hear what
    // lesson_statuschanged sends.
    object_register("nobox"_sym, symbol_unique(), s_headmaster);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
