/*
 * Gives each top-level window an object, jwind, that other parts of the program can send messages
 * to and whose attributes they can read and set. The content comes from an owner object: saving,
 * titles and the dirty state are asked of it by message, and jwind_notify passes its changes on to
 * the ZubTopLevelWindow. There is no list of windows here, so searches go through JUCE's own list
 * by way of find_window, or through the native window order. A dialog can let the window or its
 * owner go, which is why the code that saves and closes asks still_shows or is_open before it uses
 * them again. jwind_initclass must run before a window can be made.
 */
#include "ui/jwind.h"

#include "app/ZubApplication.h"
#include "app/preferences.h"
#include "app/quit.h"
#include "app/windoworder.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/attributetable.h"
#include "patcher/patcher.h"
#include "patcher/pending.h"
#include "ui/ModalEditorWindow.h"
#include "ui/ZubTopLevelWindow.h"
#include "ui/pending.h"
#include "ui/userinterface.h"
#include "view/windowrect.h"
#include "zub/class.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <string>

// Object and component point at each other: jwind_new hands the object to the component it makes,
// and jwind_free deletes that component.
struct _jwind {
    object header;
    // Found by the class through the offset that jwind_initclass registers.
    void* obex;
    ZubTopLevelWindow* component; // null only while the object is made and freed
    object* assoc;                // the owner, whose content is shown; null once it is gone
    // Receives commands such as reference. It begins as the owner and may be set to another
    // object, which is then attached separately.
    object* commandtarget;
    int64_t refcount; // while positive, closing only hides
    // Queues a redraw, so that jwind_repaint need not draw at once.
    qelem* repaint;
    int8_t userwantsmenu;
    int8_t active;
};

// Set once the class is registered. jwind_initclass uses it to return early, and jwind_new
// allocates from it.
static zubclass* s_jwind_class;
// The next number to be given out, not the last one used.
static int32_t s_untitled = 1;
constexpr const char* untitled_prefix = "Untitled";

// Packs four characters into one number, the first in the highest byte: "kdev" becomes 0x6B646576.
// The array size of 5 counts the closing zero, so a literal of another length does not compile.
constexpr uint32_t four_characters(const char (&text)[5]) {
    return (uint32_t)text[0] << 24 | (uint32_t)text[1] << 16 | (uint32_t)text[2] << 8 |
           (uint32_t)text[3];
}

ZubTopLevelWindow* jwind_component(const void* window) {
    return ((const _jwind*)window)->component;
}

bool jwind_userwantsmenu(const void* window) {
    return ((const _jwind*)window)->userwantsmenu != 0;
}

// --- All windows

static _jwind* window_of(juce::TopLevelWindow* window) {
    // The cast gives null both for a null pointer and for a top-level window of another class, so
    // callers can pass on whatever JUCE returns.
    auto* const ours = dynamic_cast<ZubTopLevelWindow*>(window);
    return ours ? ours->getWindowObject() : nullptr;
}

// The last first, each taken anew: the function may close some.
template <class Function> static void* find_window(Function function) {
    // Counting down keeps the index usable when windows go. If the function closes windows 4 and 3
    // of five while at 4, index 3 is then past the end and gives null, and the search goes on at
    // 2.
    for (int i = juce::TopLevelWindow::getNumTopLevelWindows(); --i >= 0;)
        if (_jwind* const x = window_of(juce::TopLevelWindow::getTopLevelWindow(i)))
            if (function(x))
                return x;
    return nullptr;
}

static bool is_open(const _jwind* window) {
    // Only compares addresses, so it may be asked about a window that has been freed already.
    return find_window([=](const _jwind* x) { return x == window; }) != nullptr;
}

// Whether it can be used after an alert or a dialog.
static bool still_shows(const _jwind* x, const object* owner) {
    // The order matters: the owner is read from the window only after the window was found among
    // the open ones.
    return is_open(x) && x->assoc == owner;
}

long jwind_getcount() {
    // Counts JUCE's windows, also those without a jwind, so jwind_getat may give null for an index
    // below this number.
    return juce::TopLevelWindow::getNumTopLevelWindows();
}

void* jwind_getat(long index) {
    return window_of(juce::TopLevelWindow::getTopLevelWindow((int)index));
}

void* jwind_getactive() {
    return window_of(juce::TopLevelWindow::getActiveTopLevelWindow());
}

long jwind_canfullscreen() {
    // True as long as no window fills the screen.
    return !find_window([](_jwind* x) { return x->component->isFullScreen(); });
}

symbol* jwind_nextuntitled() {
    // Uses up a number with each call: first Untitled1, then Untitled2.
    return gensym((untitled_prefix + std::to_string(s_untitled++)).c_str());
}

void jwind_setuntitlednum_inuse(long number) {
    // Keeps the counter above numbers already in use. With 3 as the next number, 7 in use makes it
    // 8, while 2 in use changes nothing.
    if (number >= s_untitled)
        s_untitled = (int32_t)number + 1;
}

const char* jwind_getuntitledprefix() {
    return untitled_prefix;
}

static void* native_of(const _jwind* x) {
    // The native window belongs to the peer, and a component that is not on the desktop has none.
    // The result is null then.
    const juce::ComponentPeer* const peer = x->component ? x->component->getPeer() : nullptr;
    return peer ? peer->getNativeHandle() : nullptr;
}

void* jwind_fromsyswind(void* native) {
    // Null is turned away first, because windows without a native handle give null too and would
    // match it.
    return native ? find_window([=](_jwind* x) { return native_of(x) == native; }) : nullptr;
}

void* jwind_gettopwindow() {
    return jwind_fromsyswind(cocoa_utils_topwindow());
}

// Looks behind the given window, passing over native windows that have no jwind. It does not begin
// again at the front: after the last one the result is null.
void* jwind_getnext(void* window) {
    void* native = window ? native_of((_jwind*)window) : nullptr;
    while (native && (native = cocoa_utils_nextwindow(native)))
        if (void* const found = jwind_fromsyswind(native))
            return found;
    return nullptr;
}

// Like jwind_getnext, but towards the front.
void* jwind_getprev(void* window) {
    void* const start = window ? native_of((_jwind*)window) : nullptr;
    for (void* native = start; native && (native = cocoa_utils_prevwindow(native));) {
        if (void* const found = jwind_fromsyswind(native))
            return found;
        // Ends the walk if it comes round to where it began.
        if (native == start)
            break;
    }
    return nullptr;
}

// Goes from the bottom towards the front until a native window has a jwind.
static void* backmost_window() {
    for (void* native = cocoa_utils_bottomwindow(); native;
         native = cocoa_utils_prevwindow(native)) {
        if (void* const found = jwind_fromsyswind(native))
            return found;
        // The top window is the last one looked at, so the walk ends even if the order has no end
        // of its own.
        if (native == cocoa_utils_topwindow())
            break;
    }
    return nullptr;
}

static void* frontmost_window() {
    for (void* native = cocoa_utils_topwindow(); native; native = cocoa_utils_nextwindow(native))
        if (void* const found = jwind_fromsyswind(native))
            return found;
    return nullptr;
}

// Makes the application forget a window, so that neither of its two attributes goes on pointing at
// it. Without the application object there is nothing to clear.
void jwind_checkactive(void* window) {
    void* const zub = "zub"_sym->thing;
    for (symbol* const name : {"activewindow"_sym, "activenonfloatingwindow"_sym})
        if (zub && object_attr_getobj(zub, name) == window)
            object_attr_setobj(zub, name, nullptr);
}

void* interface_gettopwindow() {
    return object_attr_getobj("zub"_sym->thing, "activewindow"_sym);
}

void* interface_gettopnonfloatingwindow() {
    return object_attr_getobj("zub"_sym->thing, "activenonfloatingwindow"_sym);
}

void jwind_close_temporaries() {
    ZubApplication::hideAllTemporaryWindows();
}

// The function given to find_window returns false for each window, which makes the search a visit
// to all of them. Windows whose owner is gone are left out.
static void tell_owners(symbol* message, long value) {
    find_window([=](_jwind* x) {
        if (x->assoc)
            object_method(x->assoc, message, value);
        return false;
    });
}

void jwind_refreshscrollbarmode() {
    tell_owners("refreshscrollbarmode"_sym, 0);
}

void jwind_notifyprocessactive(long active) {
    tell_owners("processactive"_sym, active);
}

bool jwind_isactivenonfloatingwindow(juce::TopLevelWindow* window) {
    const _jwind* const x = window_of(window);
    return x && object_attr_getobj("zub"_sym->thing, "activenonfloatingwindow"_sym) == x;
}

bool jwind_isfloating(juce::TopLevelWindow* window) {
    const _jwind* const x = window_of(window);
    return x && x->component->isFloating();
}

// Calls the function with owner, argument and window until one call gives something other than 0.
// That result is returned, or 0 if there was none.
long jwind_iterate(void*, method function, void* argument) {
    long result = 0;
    find_window([&](_jwind* x) {
        if (x->assoc)
            result = (long)function(x->assoc, argument, x);
        return result != 0;
    });
    return result;
}

static void* jwind_withnativehandle(_jwind*, void* native) {
    return find_window([=](_jwind* x) {
        // An owner that has its own getnativewind decides which handle counts for its window. The
        // window's own handle is used only without it.
        const method get = x->assoc ? zgetfn(x->assoc, "getnativewind"_sym) : nullptr;
        return (get ? get(x->assoc) : native_of(x)) == native;
    });
}

// --- Saving

static const char* text_of(object* owner, symbol* attribute) {
    // Never null: an attribute without a symbol gives an empty string, so callers need only look
    // at the first character.
    const symbol* const text = object_attr_getsym(owner, attribute);
    return text ? text->name : "";
}

static bool is_example(t_pathid folder) {
    const t_pathid examples = path_examplesfolder();
    // The examples folder counts, and so does each folder inside it. If there is no such folder,
    // nothing is an example.
    return examples && (folder == examples || path_inpath(folder, examples));
}

// Gives -1 if there is no owner, if the user cancels, or if the window or its owner went while the
// dialog stood. Otherwise it gives what the owner's saveto returns, 0 being success for
// jwind_save.
long jwind_saveas(void* window) {
    auto* const x = (_jwind*)window;
    object* const owner = x->assoc;
    if (!owner)
        return -1;
    uint32_t type = 0;
    uint32_t* types = nullptr;
    long count = 0;
    char extension[FILE_NAME_SIZE] = "";
    // The owner fills in the type, the list of types and the extension. The list is freed here
    // after the dialog. What the owner does not answer keeps the values set above.
    object_method(owner, "getdeftype"_sym, &type);
    object_method(owner, "gettypelist"_sym, &count, &types);
    object_method(owner, "getdefext"_sym, extension);

    constexpr uint32_t device = four_characters("kdev");
    dialog_setkey(type == device ? device : four_characters("msav"));
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE] = "";
    const char* const path = text_of(owner, "filepath"_sym);
    // A known path gives the dialog both its folder and the proposed name. For an example only the
    // name is kept, and the user's own folder is offered in its place.
    if (*path && !path_frompathname(path, &folder, name)) {
        if (is_example(folder)) {
            saveasdialog_pathset(path_userzubfolder(), 1);
            folder = 0;
        } else {
            saveasdialog_pathset(folder, 1);
        }
    }
    // Without a name from the path, the owner's filename is proposed, then its name, then the
    // untitled prefix.
    if (!*name) {
        const char* known = text_of(owner, "filename"_sym);
        if (!*known)
            known = text_of(owner, "name"_sym);
        std::string proposed = *known ? known : untitled_prefix;
        char suffix[FILE_NAME_SIZE] = "";
        if (*known)
            fileformat_typesuffix(known, suffix, types, (short)count);
        // The extension is added only where no suffix was found. With the extension .json, "notes"
        // is proposed as "notes.json", while a name with a known suffix stays as it is. The
        // untitled prefix always gets the extension.
        if (!*suffix)
            proposed += extension;
        strncpy_zero(name, proposed.c_str(), sizeof name);
    }
    const short cancelled = saveasdialog_extended(name, &folder, &type, types, (short)count);
    // Freed before the test below, so the list goes on each way out, also after a cancelled
    // dialog.
    if (types)
        sysmem_freeptr(types);
    if (cancelled || !still_shows(x, owner))
        return -1;
    recent_add(name, folder, type, 0);
    const long result = (long)object_method(owner, "saveto"_sym, name, (long)folder, 0L);
    recent_save();
    return result;
}

// Documents of a project that stand in no folder by their path lie in the project's own.
static bool find_in_project(const char* path, t_pathid* folder, char* name) {
    // There must be an open project that can be written to.
    void* const project = event_getproject(nullptr);
    if (!project || object_attr_getlong(project, "readonly"_sym))
        return false;
    const auto inside = (t_pathid)object_attr_getlong(project, "pluginvol"_sym);
    // The path is taken as a name within the project's folder. The buffer is overwritten even if
    // nothing is found there, which does no harm in jwind_save, as it then turns to jwind_saveas
    // and its own buffer.
    strncpy_zero(name, path, FILE_NAME_SIZE);
    return inside && !path_resolvefile(name, inside, folder);
}

// Gives 0 when saved, and otherwise keeps the caller from going on, as ask_and_close does. Where
// no usable place is known, or writing there fails, it becomes a save under a new name.
long jwind_save(void* window) {
    auto* const x = (_jwind*)window;
    object* const owner = x->assoc;
    if (!owner)
        return -1;
    // An owner may do all the saving itself. If it leaves handled at 0, the usual way below is
    // taken and its result is dropped.
    if (const method raw = zgetfn(owner, "rawsave"_sym)) {
        long handled = 0;
        const long result = (long)raw(owner, &handled);
        if (handled)
            return result;
    }
    const char* path = text_of(owner, "filepath"_sym);
    bool copy = false;
    // The second path is used only when the first is empty, and saveto is then told that a copy is
    // written.
    if (!*path) {
        path = text_of(owner, "savefilepath"_sym);
        copy = *path != 0;
    }
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE] = "";
    // The dialog opens if there is no path, or if the path is found neither on disk nor within the
    // project.
    if (!*path || (path_frompathname(path, &folder, name) && !find_in_project(path, &folder, name)))
        return jwind_saveas(x);
    if (is_example(folder)) {
        object_warn(nullptr, "Please save Examples to a new location");
        return jwind_saveas(x);
    }
    // A result of 0 from saveto means success. An empty name skips the call and goes on to the
    // dialog.
    if (*name && !object_method(owner, "saveto"_sym, name, (long)folder, (long)copy))
        return 0;
    // Writing may have closed the window, so the dialog is opened only if it is still there.
    return is_open(x) ? jwind_saveas(x) : -1;
}

// --- Closing

// An edit that is given up counts as saved, or the next window of the document asks again.
static void discard_changes(object* owner) {
    // Both the owner's flag and the patcher's own state have to be cleared.
    object_attr_setchar(owner, "dirty"_sym, 0);
    if (auto* const patcher = (_jpatcher*)object_attr_getobj(owner, "patcher"_sym))
        jpatcher_marksaved(patcher);
}

static void* patcher_of(const _jwind* x) {
    return x->assoc ? object_attr_getobj(x->assoc, "patcher"_sym) : nullptr;
}

// The windows of edited patchers inside this one close first. False when one of them stays.
static bool close_inner_windows(_jwind* x) {
    void* const patcher = patcher_of(x);
    // The search stops at the first window that refuses to close, so finding one means failure. An
    // owner without a patcher has no inner windows.
    return !patcher || !find_window([=](_jwind* other) {
        if (other == x || !other->assoc || !object_attr_getchar(other->assoc, "dirty"_sym))
            return false;
        // Climbs from the other window's patcher through its parents. With patchers A, B in A and
        // C in B, closing A finds C by way of B. The climb starts at the other patcher itself, so
        // a second edited window of the same patcher counts too.
        for (void* around = patcher_of(other); around; around = jpatcher_get_parentpatcher(around))
            if (around == patcher)
                return jwind_close(other) == -1;
        return false;
    });
}

// Unless someone else did while a question stood.
static long close_owner(_jwind* x, object* owner) {
    // If the owner has already gone, the window counts as closed and the result is still 0.
    if (still_shows(x, owner))
        object_method(owner, "close"_sym); // frees the window object
    return 0;
}

// Gives 0 if the window was closed or hidden, or went by itself, and -1 if it stays. The tests run
// from those that need no question to those that do, so the user is asked only about changes that
// closing would really lose.
static long ask_and_close(_jwind* x) {
    object* const owner = x->assoc;
    if (!owner) {
        x->component->makeInvisible();
        return 0;
    }
    // With this answer from the owner, the window closes even while others hold it.
    const bool override = object_method(owner, "refcountoverride"_sym) != nullptr;
    // A modal dialog blocks closing. The dialog is told of the attempt, as if the user had clicked
    // beside it, except when it is a ModalEditorWindow.
    if (x->component->isCurrentlyBlockedByAnotherModalComponent()) {
        if (juce::Component* const modal = juce::Component::getCurrentlyModalComponent();
            modal && !dynamic_cast<ModalEditorWindow*>(modal))
            modal->inputAttemptWhenModal();
        return -1;
    }
    // Someone still holds the window, so it is hidden and its changes remain. No question is
    // needed.
    if (!override && x->refcount > 0) {
        if (const method hide = zgetfn(owner, "hidewindow"_sym))
            hide(owner);
        else
            x->component->makeInvisible();
        return 0;
    }
    if (object_method(owner, "forbidclose"_sym))
        return -1;
    // Without changes of its own the window asks nothing, but edited inner windows may still ask,
    // and one that stays keeps this one open.
    if (!object_attr_getchar(owner, "dirty"_sym))
        return close_inner_windows(x) ? close_owner(x, owner) : -1;

    const char* name = "";
    // The first name that is not empty wins. If all three are empty, the prompt is made with an
    // empty name.
    for (symbol* const attribute : {"filename"_sym, "name"_sym, "title"_sym})
        if (*(name = text_of(owner, attribute)))
            break;
    x->component->toFront(true);
    char shortname[1024], prompt[4096];
    strncpy_zero(shortname, name, sizeof shortname);
    // The copy is cut at 1023 bytes, which can fall inside a character of several bytes. Such a
    // remainder is cut off too.
    shortname[whole_characters(shortname, (long)strlen(shortname))] = 0;
    sprintf_tr(prompt, "Save changes to %s before closing?", shortname);
    // An owner with its own question answers in numbers: 4 keeps the window, 2 gives up the
    // changes and closes, 3 closes as things are. Other answers lead on to the general question
    // below.
    if (const method okclose = zgetfn(owner, "okclose"_sym)) {
        short answer = 0;
        okclose(owner, prompt, &answer);
        // The owner's question may have run for a while, and the window may have been closed in
        // that time.
        if (!still_shows(x, owner))
            return 0;
        switch (answer) {
        case 4:
            return -1;
        case 2:
            discard_changes(owner);
            [[fallthrough]];
        case 3:
            return close_owner(x, owner);
        }
    }
    const long answer = wind_advise(x, "%s", prompt);
    if (!still_shows(x, owner))
        return 0;
    switch (answer) {
    case ADVISE_FIRST:
        // Only a successful save goes on to close. After a cancelled or failed one the window
        // stays with its changes.
        if (jwind_save(x))
            return -1;
        // Saving may open a dialog of its own, so the window is looked for once more.
        if (!still_shows(x, owner))
            return 0;
        break;
    case ADVISE_THIRD:
        // Done before the inner windows are asked, and so it stays done even if one of them keeps
        // this window open.
        discard_changes(owner);
        break;
    default:
        return -1;
    }
    return close_inner_windows(x) ? close_owner(x, owner) : -1;
}

long jwind_close(void* window) {
    const long result = ask_and_close((_jwind*)window);
    // The two flags hold for one attempt only, however it ended. Closing an inner window comes
    // through here as well and clears them too.
    g_wind_nosave = g_wind_nocancel = 0;
    return result;
}

long jwind_closeall(void*) {
    // Windows with a close button go first, then the rest. The first window that refuses ends it
    // all with -1, and those closed before it stay closed.
    for (const bool all : {false, true})
        if (find_window([=](_jwind* x) {
                return (all || x->component->getHasCloseButton()) && jwind_close(x) != 0;
            }))
            return -1;
    return 0;
}

// --- Geometry

long jwind_getrect(void* window, _rect* rect) {
    const ZubTopLevelWindow* const w = ((_jwind*)window)->component;
    if (!w)
        return 0;
    const juce::Component* const content = w->getContentComponent();
    // Bounds of a child are relative to its parent, so the window's position is added: content at
    // 0, 22 in a window at 100, 100 gives 100, 122. Without content, the area is worked out from
    // the window's bounds and frame.
    const juce::Rectangle<int> r =
        content ? content->getBounds() +
                      (w->isParentOf(content) ? w->getPosition() : juce::Point<int>())
                : w->getContentComponentBoundsForBounds(w->getBounds());
    *rect = {(double)r.getX(), (double)r.getY(), (double)r.getWidth(), (double)r.getHeight()};
    return -1;
}

// The counterpart of jwind_getrect, with the same results: the rectangle is for the content, and
// the frame is added around it. possible_window may change the rectangle first, so reading it back
// need not give the same numbers.
long jwind_setrect(void* window, const _rect* rect) {
    ZubTopLevelWindow* const w = ((_jwind*)window)->component;
    if (!w)
        return 0;
    const _rect r = possible_window(*rect);
    w->setBounds(w->getBoundsForContentComponentBounds(
        {juce::roundToInt(r.x), juce::roundToInt(r.y), juce::roundToInt(r.width),
         juce::roundToInt(r.height)}));
    return -1;
}

static void jwind_screentocanvas(_jwind* x, long sx, long sy, double* cx, double* cy) {
    // A null source means that the point is given in screen coordinates.
    const auto point =
        x->component->getLocalPoint(nullptr, juce::Point<float>((float)sx, (float)sy));
    *cx = point.x;
    *cy = point.y;
}

// The way back from jwind_screentocanvas, rounded to whole pixels.
static void jwind_canvastoscreen(_jwind* x, long* sx, long* sy, double cx, double cy) {
    const auto point = x->component->localPointToGlobal(juce::Point<double>(cx, cy).toFloat());
    *sx = juce::roundToInt(point.x);
    *sy = juce::roundToInt(point.y);
}

static void jwind_movetomainscreen(_jwind* x) {
    const juce::Displays::Display* const display =
        juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    _rect rect;
    if (!display || !jwind_getrect(x, &rect))
        return;
    // Only the position changes. On a display that begins at 0, 0 the content comes to lie at 100,
    // 100 with the size it had.
    rect.x = display->totalArea.getX() + 100;
    rect.y = display->totalArea.getY() + 100;
    jwind_setrect(x, &rect);
}

// --- Messages

static void process_menuitem(long count, const atom* atoms) {
    // The window messages that can come from a menu carry the item's number as their first atom.
    // It is handed on once the window has done its part. A message without atoms did not come that
    // way and ends here.
    if (count > 0)
        interface_menubar_process(atom_getlong(atoms));
}

static long jwind_closemessage(_jwind* x, symbol*, long, atom*) {
    return jwind_close(x);
}

static void jwind_minimize(_jwind* x, symbol*, long count, atom* atoms) {
    // Hidden and floating windows are not minimised, but the menu item is still passed on.
    if (x->component->isVisible() && !x->component->isFloating())
        x->component->setMinimised(true);
    process_menuitem(count, atoms);
}

static void jwind_restore(_jwind* x, symbol*, long count, atom* atoms) {
    x->component->setMinimised(false);
    process_menuitem(count, atoms);
}

static void jwind_zoomwindow(_jwind* x, symbol*, long count, atom* atoms) {
    cocoa_utils_zoom(native_of(x));
    process_menuitem(count, atoms);
}

static void jwind_refresh(_jwind* x, symbol*, long, atom*) {
    x->component->sendLookAndFeelChange();
}

static void jwind_bringtofront(_jwind* x) {
    x->component->toFront(true);
}

static void jwind_vis(_jwind* x) {
    x->component->makeVisible();
}

static void jwind_invis(_jwind* x) {
    x->component->makeInvisible();
}

static void jwind_updatecomponent(_jwind* x) {
    x->component->updateComponent();
}

// Counts those who need the window to outlast a close. While the count is positive, ask_and_close
// only hides it, unless the owner overrides that.
static void jwind_retain(_jwind* x) {
    ++x->refcount;
}

// Only lowers the count. A window that was hidden meanwhile is not closed by this.
static void jwind_release(_jwind* x) {
    --x->refcount;
}

static void* jwind_externaleditor_enabled(_jwind* x) {
    return (void*)(long)x->component->externalEditorEnabled();
}

template <class Function> static void with_file(_jwind* x, Function function) {
    t_pathid folder = 0;
    char name[FILE_NAME_SIZE];
    // Does nothing without an owner or with a path that cannot be resolved, which includes an
    // owner without a file.
    if (!x->assoc || path_frompathname(text_of(x->assoc, "filepath"_sym), &folder, name))
        return;
    // The workspace object is made for this one call and freed right after it.
    if (void* const workspace = object_new("nobox"_sym, "workspace"_sym)) {
        function(workspace, (long)folder, name);
        object_free(workspace);
    }
}

static void jwind_showinfinder(_jwind* x) {
    with_file(x, [](void* workspace, long folder, char* name) {
        object_method(workspace, "revealinfinder"_sym, folder, name);
    });
}

static void jwind_openexternaleditor(_jwind* x) {
    with_file(x, [](void* workspace, long folder, char* name) {
        object_method(workspace, "open"_sym, folder, name, g_zubapp_externaleditor);
    });
}

static void jwind_scrollto(_jwind* x, void* left, void* top) {
    if (x->assoc)
        object_method(x->assoc, "scrollto"_sym, left, top);
}

static void jwind_fullscreen(_jwind* x, long on) {
    // Goes through the attribute, so that set_fullscreen prepares the window first.
    object_attr_setchar(x, "fullscreen"_sym, on != 0);
}

static void jwind_topmost(_jwind* x, long on) {
    x->component->setTopmost(on != 0);
}

static void* jwind_getassoc(_jwind* x) {
    // Gives the command target, which may differ from the field assoc. The owner is given by
    // jwind_getowner.
    return x->commandtarget;
}

static void* jwind_getowner(_jwind* x) {
    return x->assoc;
}

static void* jwind_getwind(_jwind* x) {
    return x;
}

static void jwind_getcomponentpeer(_jwind* x, juce::ComponentPeer** peer) {
    *peer = x->component->getPeer();
}

static void jwind_getcomponent(_jwind* x, juce::Component** component) {
    *component = x->component;
}

static void repaint_now(_jwind* x) {
    x->component->repaint();
}

static void jwind_repaint(_jwind* x) {
    // Several requests before the queue is served lead to one redraw by repaint_now.
    qelem_set(x->repaint);
}

static void jwind_moveifoffdisplay(_jwind* x) {
    x->component->moveIfOffDisplay();
}

static void* jwind_canclose(_jwind* x) {
    // Looks at the style of the desktop window itself, while jwind_closeall and the hasclose
    // attribute ask getHasCloseButton.
    return (void*)(long)((x->component->getDesktopWindowStyleFlags() &
                          juce::ComponentPeer::windowHasCloseButton) != 0);
}

static void jwind_sendbehind(_jwind* x, void* other) {
    // Without another window the order stays as it is, so jwind_sendtoback can pass on a null
    // result.
    if (other)
        windoworder_putbehind(native_of(x), native_of((_jwind*)other));
}

static void jwind_sendtoback(_jwind* x) {
    jwind_sendbehind(x, backmost_window());
}

static void jwind_sendwindowtoback(_jwind* x, symbol*, long count, atom* atoms) {
    jwind_sendtoback(x);
    process_menuitem(count, atoms);
}

static void jwind_previouswindow(_jwind* x, symbol*, long, atom*) {
    // The window just in front comes forward. From the frontmost one it goes round to the
    // backmost, which undoes a jwind_nextwindow.
    void* const before = jwind_getprev(x);
    if (void* const window = before ? before : backmost_window())
        jwind_bringtofront((_jwind*)window);
}

static void jwind_nextwindow(_jwind* x, symbol*, long, atom*) {
    // Looked up before this window moves, as it has other neighbours afterwards. With A, B, C from
    // front to back, A goes behind C and B is activated, which leaves B, C, A. If nothing was
    // behind, the frontmost window is taken.
    void* const behind = jwind_getnext(x);
    jwind_sendtoback(x);
    if (void* const window = behind ? behind : frontmost_window())
        jwind_bringtofront((_jwind*)window);
}

static void jwind_reference(_jwind* x) {
    // Without a method of the command target's own, the application shows its general browser.
    if (const method show = x->commandtarget ? zgetfn(x->commandtarget, "reference"_sym) : nullptr)
        show(x->commandtarget);
    else
        object_method("zub"_sym->thing, "showunibrowser"_sym);
}

static void* jwind_reference_enable(_jwind* x) {
    const method enable =
        x->commandtarget ? zgetfn(x->commandtarget, "reference_enable"_sym) : nullptr;
    // Enabled unless the target says otherwise, as jwind_reference has something to show in either
    // case.
    return enable ? enable(x->commandtarget, "reference"_sym) : (void*)1;
}

static void jwind_notify(_jwind* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Owner and command target are often the same object, so both fields are tested and
        // cleared. The window itself stays after its owner and is only told about it.
        if (sender == x->commandtarget)
            x->commandtarget = nullptr;
        if (sender == x->assoc) {
            x->assoc = nullptr;
            x->component->ownerIsGone();
        }
    } else if (sender != x->assoc || !x->component) {
        return;
    } else if (message == "attr_modified"_sym) {
        // The data is the attribute that changed, and only three names matter to the window.
        // Without data there is no name, and nothing is updated.
        const symbol* const name = data ? (symbol*)object_method(data, "getname"_sym) : nullptr;
        if (name == "dirty"_sym)
            x->component->updateDirty();
        else if (name == "title"_sym)
            x->component->updateTitle();
        else if (name == "bgcolor"_sym)
            x->component->updateBackgroundColor();
    } else if (message == "activetabviewchanged"_sym) {
        x->component->updateBackgroundColor();
    }
}

// --- Attributes

// Those of the owner with the same names.
static long get_owners(_jwind* x, void* attribute, long* count, atom** atoms) {
    // The attribute's own name is the key, so one pair of functions serves all attributes that are
    // really the owner's. Without an owner the result is -1.
    return x->assoc ? object_attr_getvalueof(x->assoc, ((_attr*)attribute)->name, count, atoms)
                    : -1;
}

static long set_owners(_jwind* x, void* attribute, long count, atom* atoms) {
    return x->assoc ? object_attr_setvalueof(x->assoc, ((_attr*)attribute)->name, count, atoms)
                    : -1;
}

static bool is_on(long count, const atom* atoms) {
    // No atoms at all means off.
    return count > 0 && atom_getlong(atoms) != 0;
}

// Reads one bit of the window's style flags. A set bit is given as 1, except that hastitlebar
// gives the flag's own value instead.
template <int bit, long value = 1> static long get_style(_jwind* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) {
        atom_setlong(a, x->component->getDesktopWindowStyleFlags() & bit ? value : 0);
    });
}

template <bool (ZubTopLevelWindow::*get)() const>
static long get_flag(_jwind* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setlong(a, (x->component->*get)()); });
}

// The setter is a template argument, so each boolean property of the component gets a function
// with the signature that attributes need.
template <void (ZubTopLevelWindow::*set)(bool)>
static long set_flag(_jwind* x, void*, long count, atom* atoms) {
    (x->component->*set)(is_on(count, atoms));
    return 0;
}

static long set_hasgrow(_jwind* x, void*, long count, atom* atoms) {
    x->component->setResizable(is_on(count, atoms), false);
    return 0;
}

static long set_hastitlebar(_jwind* x, void*, long count, atom* atoms) {
    // The meaning is turned round: a window without a title bar is one with a plain border.
    x->component->setPlainBorder(!is_on(count, atoms));
    void* const active = object_attr_getobj("zub"_sym->thing, "activewindow"_sym);
    // If another window is the active one, it is brought to the front again after this one's frame
    // has changed.
    if (active && active != x)
        object_method(active, "bringtofront"_sym);
    return 0;
}

static long set_fullscreen(_jwind* x, void*, long count, atom* atoms) {
    const bool on = is_on(count, atoms);
    // With separate spaces for each display, the window must not float and needs a normal frame
    // and a variable size before it goes to full screen. Turning it off leaves these settings as
    // they then are.
    if (on && juce::Desktop::displaysHaveSeparateSpaces()) {
        x->component->setFloating(false);
        x->component->setPlainBorder(false);
        if (!x->component->isResizable())
            x->component->setResizable(true, false);
    }
    x->component->setReallyFullScreen(on);
    return 0;
}

static long set_zoomed(_jwind* x, void*, long count, atom* atoms) {
    // Zooming is done by the native window. Without one nothing happens, and the result is still
    // 0.
    if (juce::ComponentPeer* const peer = x->component->getPeer())
        peer->setMaximised(is_on(count, atoms));
    return 0;
}

static long get_minimized(_jwind* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setlong(a, x->component->isMinimised()); });
}

static long set_minimized(_jwind* x, void*, long count, atom* atoms) {
    x->component->setMinimised(is_on(count, atoms));
    return 0;
}

static long get_size(_jwind* x, void*, long* ac, atom** av) {
    // Begins as zeros, which are what is given if the window has no component.
    _rect rect{};
    jwind_getrect(x, &rect);
    return give_atoms(2, ac, av, [&](atom* a) {
        atom_setfloat(a, rect.width);
        atom_setfloat(a + 1, rect.height);
    });
}

static long set_size(_jwind* x, void*, long count, atom* atoms) {
    _rect rect;
    // The current rectangle is read first, so that setting the size keeps the position. Fewer than
    // two numbers are refused.
    if (count < 2 || !jwind_getrect(x, &rect))
        return -1;
    rect.width = atom_getfloat(atoms);
    rect.height = atom_getfloat(atoms + 1);
    jwind_setrect(x, &rect);
    return 0;
}

static long get_rect(_jwind* x, void*, long* ac, atom** av) {
    _rect rect{};
    jwind_getrect(x, &rect);
    return give_atoms(4, ac, av, [&](atom* a) {
        atom_setfloat(a, rect.x);
        atom_setfloat(a + 1, rect.y);
        atom_setfloat(a + 2, rect.width);
        atom_setfloat(a + 3, rect.height);
    });
}

static long set_rect(_jwind* x, void*, long count, atom* atoms) {
    if (count < 4)
        return -1;
    const _rect rect{atom_getfloat(atoms), atom_getfloat(atoms + 1), atom_getfloat(atoms + 2),
                     atom_getfloat(atoms + 3)};
    jwind_setrect(x, &rect);
    return 0;
}

static long set_commandtarget(_jwind* x, void*, long count, atom* atoms) {
    auto* const target = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    // The owner has been attached since jwind_new and must stay so, or changes of its title and
    // dirty state would no longer arrive. Only a target other than the owner is therefore detached
    // here and attached below. No atoms clear the target.
    if (x->commandtarget && x->commandtarget != x->assoc)
        object_detach_byptr(x, x->commandtarget);
    x->commandtarget = target;
    if (target && target != x->assoc)
        object_attach_byptr_register(x, target, "nobox"_sym);
    return 0;
}

template <void* (*neighbour)(void*)>
static long get_neighbour(_jwind* x, void*, long* ac, atom** av) {
    // At either end of the order the object is null.
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, neighbour(x)); });
}

static long set_menu(_jwind* x, void*, long count, atom* atoms) {
    x->userwantsmenu = is_on(count, atoms);
    // Tells the component of the new setting. The attribute userwantsmenu writes the same field
    // without this step.
    x->component->updateUserWantsMenu();
    return 0;
}

static void add_attributes(zubclass* c) {
    using Window = ZubTopLevelWindow;
    using Peer = juce::ComponentPeer;
    constexpr long fixed = ATTR_FLAG_NOSET;
#define FIELD(name) offsetof(_jwind, name)
    // A row with an offset reads and writes the field directly, unless it names a function of its
    // own for that. Rows marked fixed cannot be set from outside. fullscreen and zoomed read the
    // same state but set it in different ways.
    const attributerow rows[] = {
        {.name = "component", .type = "object", .offset = FIELD(component)},
        {.name = "refcount", .type = "long", .offset = FIELD(refcount)},
        {.name = "active", .type = "char", .offset = FIELD(active)},
        {.name = "hashorizscroll", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "hasvertscroll", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "hasgrow",
         .type = "char",
         .get = get_style<Peer::windowIsResizable>,
         .set = set_hasgrow},
        {.name = "hastitlebar",
         .type = "char",
         .get = get_style<Peer::windowHasTitleBar, Peer::windowHasTitleBar>,
         .set = set_hastitlebar},
        {.name = "haszoom",
         .type = "char",
         .get = get_flag<&Window::getHasZoomButton>,
         .set = set_flag<&Window::setHasZoomButton>},
        {.name = "hasminimize",
         .type = "char",
         .get = get_flag<&Window::getHasMinimiseButton>,
         .set = set_flag<&Window::setHasMinimiseButton>},
        {.name = "hasclose",
         .type = "char",
         .get = get_flag<&Window::getHasCloseButton>,
         .set = set_flag<&Window::setHasCloseButton>},
        {.name = "floating",
         .type = "char",
         .get = get_style<Peer::windowIsFloating>,
         .set = set_flag<&Window::setFloating>},
        {.name = "fullscreen",
         .type = "char",
         .get = get_flag<&Window::isFullScreen>,
         .set = set_fullscreen},
        {.name = "zoomed",
         .type = "char",
         .get = get_flag<&Window::isFullScreen>,
         .set = set_zoomed},
        {.name = "minimized", .type = "char", .get = get_minimized, .set = set_minimized},
        {.name = "size", .type = "float64", .get = get_size, .set = set_size},
        {.name = "rect", .type = "float64", .get = get_rect, .set = set_rect},
        {.name = "visible", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "title", .type = "symbol", .get = get_owners, .set = set_owners},
        {.name = "assoc", .type = "object", .flags = fixed, .offset = FIELD(assoc)},
        {.name = "patcher", .type = "object", .flags = fixed, .get = get_owners},
        {.name = "commandtarget",
         .type = "object",
         .offset = FIELD(commandtarget),
         .set = set_commandtarget},
        {.name = "dirty", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "next", .type = "object", .flags = fixed, .get = get_neighbour<jwind_getnext>},
        {.name = "prev", .type = "object", .flags = fixed, .get = get_neighbour<jwind_getprev>},
        {.name = "listwindow", .type = "char", .get = get_owners, .set = set_owners},
        {.name = "filepath", .type = "symbol", .flags = fixed, .get = get_owners},
        {.name = "hasmenu", .type = "char", .offset = FIELD(userwantsmenu), .set = set_menu},
        {.name = "userwantsmenu", .type = "char", .offset = FIELD(userwantsmenu)},
        {.name = "ishud",
         .type = "char",
         .get = get_style<Peer::windowIsHUD>,
         .set = set_flag<&Window::setHUD>},
    };
#undef FIELD
    for (const attributerow& row : rows)
        class_addrow(c, row);
}

// --- Life

static void* jwind_new(symbol*, long count, atom* atoms) {
    auto* const owner = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    auto* const x = owner ? (_jwind*)object_alloc(s_jwind_class) : nullptr;
    // A window needs an owner, so without one no object is made.
    if (!x)
        return nullptr;
    object_register("nobox"_sym, nullptr, x);
    x->assoc = x->commandtarget = owner;
    x->userwantsmenu = 1;
    x->repaint = qelem_new(x, (method)repaint_now);
    // Attached before the component exists, so that nothing the owner does from here on is missed.
    // jwind_notify allows for the component that is still null.
    object_attach_byptr_register(x, owner, "nobox"_sym);
    x->component = new ZubTopLevelWindow(x, owner);
    return x;
}

static void jwind_free(_jwind* x) {
    // An object whose component was never made has nothing to take down.
    if (!x->component)
        return;
    qelem_free(x->repaint);
    // The menus may still aim at this window, and have to let go of it before it is gone.
    jmenu_cleartargetwind(x);
    // The same rule as in set_commandtarget: the owner's attachment is a separate one and is ended
    // below, if the owner is still there.
    if (x->commandtarget && x->commandtarget != x->assoc)
        object_detach_byptr(x, x->commandtarget);
    if (x->assoc)
        object_detach_byptr(x, x->assoc);
    delete x->component;
    x->component = nullptr;
    // The menus are in the windows: without one, nobody could reach the program any more.
    juce::MessageManager::callAsync([] {
        // Runs later from the message loop, when this window is off JUCE's list. A window opened
        // in the meantime is counted, and the program then goes on.
        if (auto* const application = juce::JUCEApplication::getInstance())
            if (jwind_getcount() == 0)
                application->systemRequestedQuit();
    });
}

void jwind_initclass() {
    // A second call does nothing, so the class is registered once.
    if (s_jwind_class)
        return;
    zubclass* const c = class_new("jwind", (method)jwind_new, (method)jwind_free, sizeof(_jwind),
                                  nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(_jwind, obex));
    add_attributes(c);
    const struct {
        const char* name;
        method function;
        // The type must match the function's signature. By default arguments go through as the
        // caller gave them, as jwind_iterate needs for its function pointer. ATYPE_GIMME is for
        // functions that take a symbol, a count and atoms.
        int type = ATYPE_CANT;
    } messages[] = {
        {"scrollto", (method)jwind_scrollto},
        {"notify", (method)jwind_notify},
        {"close", (method)jwind_closemessage, ATYPE_GIMME},
        {"minimize", (method)jwind_minimize, ATYPE_GIMME},
        {"restore", (method)jwind_restore, ATYPE_GIMME},
        {"zoomwindow", (method)jwind_zoomwindow, ATYPE_GIMME},
        {"refresh", (method)jwind_refresh, ATYPE_GIMME},
        {"selectwindow", (method)jwind_bringtofront},
        {"bringtofront", (method)jwind_bringtofront},
        {"vis", (method)jwind_vis},
        {"updatecomponent", (method)jwind_updatecomponent},
        {"invis", (method)jwind_invis},
        {"getrect", (method)jwind_getrect},
        {"setrect", (method)jwind_setrect},
        {"imbed", (method)jwind_retain},
        {"retain", (method)jwind_retain},
        {"release", (method)jwind_release},
        {"externaleditor_enabled", (method)jwind_externaleditor_enabled},
        {"showinfinder", (method)jwind_showinfinder},
        {"openexternaleditor", (method)jwind_openexternaleditor},
        {"save", (method)jwind_save},
        {"saveas", (method)jwind_saveas},
        {"fullscreen", (method)jwind_fullscreen},
        {"getassoc", (method)jwind_getassoc},
        {"getowner", (method)jwind_getowner},
        {"getwind", (method)jwind_getwind},
        {"getsyswind", (method)native_of},
        {"getcomponentpeer", (method)jwind_getcomponentpeer},
        {"getcomponent", (method)jwind_getcomponent},
        {"repaint", (method)jwind_repaint},
        {"screentocanvas", (method)jwind_screentocanvas},
        {"canvastoscreen", (method)jwind_canvastoscreen},
        {"moveifoffdisplay", (method)jwind_moveifoffdisplay},
        {"focusonvis", method_true},
        {"paintsbackground", method_true},
        {"topmost", (method)jwind_topmost},
        {"closeall", (method)jwind_closeall},
        {"withnativehandle", (method)jwind_withnativehandle},
        {"iterate", (method)jwind_iterate},
        {"movetomainscreen", (method)jwind_movetomainscreen},
        {"sendtoback", (method)jwind_sendtoback},
        {"sendbehind", (method)jwind_sendbehind},
        {"canclose", (method)jwind_canclose},
        {"sendwindowtoback", (method)jwind_sendwindowtoback, ATYPE_GIMME},
        {"previouswindow", (method)jwind_previouswindow, ATYPE_GIMME},
        {"nextwindow", (method)jwind_nextwindow, ATYPE_GIMME},
        {"reference", (method)jwind_reference},
        {"reference_enable", (method)jwind_reference_enable},
    };
    for (const auto& m : messages)
        class_addmethod(c, m.function, m.name, m.type, 0);
    class_register("nobox"_sym, c);
    // Set last, when attributes and messages are complete, as from here on jwind_new can make
    // windows.
    s_jwind_class = c;
}
