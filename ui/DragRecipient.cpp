/*
 * Brings drags of three kinds to one form, a _jdrag, and tells the objects under the mouse about
 * it. Things of the program are found by their description, files by a digest of their names, and
 * texts are first turned into such a description. The framework's question of interest leads to
 * ask, while entering, moving and dropping go through follow, which compares the receiver at the
 * point with asked and entered and sends the exit and enter messages when it changes. Both are
 * plain pointers, so a derived class must call receiverIsGone before a receiver that goes away
 * could be used again.
 */
#include "ui/DragRecipient.h"

#include "files/paths/diskname.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "ui/windows/jclue.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/filekind.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <juce_cryptography/juce_cryptography.h>

#include <cstring>
#include <utility>

// --- Messages

template <class... Arguments>
static void send(void* receiver, symbol* message, Arguments... arguments) {
    // A null receiver, or one without such a method, is passed over, so callers needn't check. The
    // arguments go through a general function type that doesn't convert them to what the receiver
    // expects, hence the casts to long at the calls.
    if (const method m = receiver ? zgetfn(receiver, message) : nullptr)
        m(receiver, arguments...);
}

// The drag gets the actions that the receiver offers.
bool DragRecipient::ask(_jdrag* drag, void* whom) {
    // This is kept even when the answer is no, so that follow doesn't ask the same receiver at
    // every move.
    asked = whom;
    jdrag_clearactions(drag);
    // The second question is put only after a no to the first. A yes to it lets the drag in
    // although there may be no actions yet, and enter then starts the timer.
    for (symbol* question : {"acceptsdrag"_sym, "couldacceptdrag"_sym})
        if (const method m = whom ? zgetfn(whom, question) : nullptr)
            if (m(whom, drag, getDragReference()))
                return true;
    return false;
}

void DragRecipient::enter(_jdrag* drag, juce::Component* source, juce::Point<int> point) {
    entered = asked;
    const juce::Point<int> place = getDragPoint(point);
    send(entered, "dragenter"_sym, drag, getDragReference(), source, (long)place.x, (long)place.y);
    if (!drag->actions->empty())
        return;
    // Keys may change what the receiver offers, also while the mouse rests.
    hovering = drag;
    hoverSource = source;
    startTimer(500);
}

void DragRecipient::leave(_jdrag* drag, juce::Component* source) {
    stopTimer();
    // The pointer is null before the message goes out, so a call that comes back here meanwhile
    // finds nobody entered.
    send(std::exchange(entered, nullptr), "dragexit"_sym, drag, getDragReference(), source);
    jclue_writetext(0, "", "");
}

void DragRecipient::follow(_jdrag* drag, juce::Component* source, juce::Point<int> point) {
    void* const receiver = getDragReceiver(drag, point);
    // From A to B, B differs from asked and is asked, then A gets its exit and B its enter. On the
    // first entry A has often been asked already by the question of interest, and only the enter
    // is sent.
    if (receiver != asked)
        ask(drag, receiver);
    if (receiver == entered)
        return;
    if (entered)
        leave(drag, source);
    enter(drag, source, point);
}

void DragRecipient::dragMoveInternal(_jdrag* drag, juce::Component* source,
                                     juce::Point<int> point) {
    follow(drag, source, point);
    const juce::Point<int> place = getDragPoint(point);
    // A receiver sets this through the pointer when its offer has changed, say for another place
    // within it, and is then asked anew. The pointer holds only during the call.
    long again = 0;
    send(entered, "dragmove"_sym, drag, getDragReference(), source, (long)place.x, (long)place.y,
         &again);
    if (again)
        ask(drag, entered);
}

// Whether the component is still there.
bool DragRecipient::drop(_jdrag* drag, juce::Component* source, juce::Point<int> point) {
    // The drop may come at a point that no move has reported. This can enter a new receiver and
    // start the timer, so the timer is stopped after it.
    follow(drag, source, point);
    stopTimer();
    // The message below may delete the component, which turns this pointer null. Callers touch the
    // members again only if the result is true; without a recipient there is nothing to tell by,
    // and it is true.
    const juce::Component::SafePointer<juce::Component> here = recipient;
    const bool known = here != nullptr;
    const juce::Point<int> global = known ? here->localPointToGlobal(point) : point;
    drag->globalx = global.x;
    drag->globaly = global.y;
    if (drag->actions->empty()) {
        // Clears entered too, so that filesDropped sends no exit after a failure.
        send(std::exchange(entered, nullptr), "dragfail"_sym, drag, getDragReference());
        return true;
    }
    const juce::Point<int> place = getDragPoint(point);
    send(entered, "dragdrop"_sym, drag, getDragReference(), source, (long)place.x, (long)place.y);
    return !known || here != nullptr;
}

void DragRecipient::receiverIsGone(const void* gone) {
    // The addresses are only compared, never followed, so the object may already be freed.
    if (asked == gone)
        asked = nullptr;
    if (entered == gone)
        entered = nullptr;
}

juce::Point<int> DragRecipient::mousePosition() const {
    return recipient ? recipient->getMouseXYRelative() : juce::Point<int>();
}

void DragRecipient::timerCallback() {
    // Repeats the last move where the mouse is now. The source is a SafePointer and arrives as
    // null if that component has gone.
    dragMoveInternal(hovering, hoverSource, mousePosition());
}

// --- Things of the program

static _jdrag* drag_of(const juce::DragAndDropTarget::SourceDetails& details) {
    return jdrag_fromstring(details.description.toString().toRawUTF8());
}

bool DragRecipient::isInterestedInDragSource(const SourceDetails& details) {
    _jdrag* const drag = drag_of(details);
    // The mouse is asked for its place because the details may lack one: isInterestedInTextDrag
    // passes an empty point.
    return drag && ask(drag, getDragReceiver(drag, mousePosition()));
}

void DragRecipient::itemDragEnter(const SourceDetails& details) {
    if (_jdrag* const drag = drag_of(details))
        follow(drag, details.sourceComponent, details.localPosition);
}

void DragRecipient::itemDragMove(const SourceDetails& details) {
    if (_jdrag* const drag = drag_of(details))
        dragMoveInternal(drag, details.sourceComponent, details.localPosition);
}

void DragRecipient::itemDragExit(const SourceDetails& details) {
    stopTimer();
    if (_jdrag* const drag = drag_of(details))
        leave(drag, details.sourceComponent);
}

void DragRecipient::itemDropped(const SourceDetails& details) {
    stopTimer();
    if (_jdrag* const drag = drag_of(details))
        if (drop(drag, details.sourceComponent, details.localPosition))
            entered = nullptr;
}

// --- Files

static void add_file(_jdrag* drag, const juce::String& file) {
    char path[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
    const std::string own = system_name(file.toStdString());
    // A result other than 0 means that the path couldn't be converted, and the file is left out.
    if (path_nameconform(own.c_str(), path, PATH_STYLE_NATIVE, PATH_TYPE_BOOT))
        return;
    t_pathid folder = 0;
    // If the path leads to no folder, the file is looked for by its name alone.
    if (path_frompathname(path, &folder, name) || !folder) {
        uint32_t type = 0;
        path_namefrompathname(path, name);
        locatefile_extended(name, &folder, &type, nullptr, 0);
    }
    symbol* kind = "folder"_sym; // itself, when there is no name
    if (*name)
        filekind_getname(name, folder, &kind);
    jdrag_additem(drag, filedrag_new(drag->identity, gensym(path), kind));
}

// Each move of the mouse brings the same names.
static symbol* digest_of(const juce::StringArray& files) {
    static juce::StringArray last;
    static symbol* digest;
    const auto same = [](const juce::String& a, const juce::String& b) {
        return a.getCharPointer() == b.getCharPointer() || a == b; // copies share their text
    };
    // The first test is for the very first call, when an empty list would equal the empty one kept
    // here.
    if (!digest || !std::equal(files.begin(), files.end(), last.begin(), last.end(), same)) {
        last = files;
        // The order counts: "a", "b" and "b", "a" give different digests, and so different drags.
        digest = gensym(juce::MD5(files.joinIntoString("\n").toUTF8()).toHexString().toRawUTF8());
    }
    return digest;
}

// Files hover for a while, and looking at each of them takes time: that happens once.
static _jdrag* drag_of(const juce::StringArray& files) {
    bool fresh = false;
    _jdrag* const drag = jdrag_newhash(digest_of(files), &fresh);
    if (fresh)
        for (const juce::String& file : files)
            add_file(drag, file);
    return drag;
}

bool DragRecipient::isInterestedInFileDrag(const juce::StringArray& files) {
    _jdrag* const drag = drag_of(files);
    void* const before = asked;
    // A copy, since ask clears the list before it puts its questions.
    std::vector<dropaction> actions = *drag->actions;
    if (ask(drag, getDragReceiver(drag, mousePosition())))
        return true;
    // Another component, which nobody asks again, may have offered them.
    *drag->actions = std::move(actions);
    // If the refusing receiver stayed here, follow would take the restored actions for its own and
    // not ask it.
    asked = before;
    return false;
}

void DragRecipient::fileDragEnter(const juce::StringArray& files, int x, int y) {
    follow(drag_of(files), nullptr, {x, y});
}

void DragRecipient::fileDragMove(const juce::StringArray& files, int x, int y) {
    dragMoveInternal(drag_of(files), nullptr, {x, y});
}

void DragRecipient::fileDragExit(const juce::StringArray& files) {
    leave(drag_of(files), nullptr);
}

// Where the patcher in a view has its file; 0: nowhere. It finds the files beside it by their
// names. An abstraction is also opened without the document around it, and has its own.
static t_pathid home_of(void* view) {
    if (!view || object_classname(view) != "patcherview"_sym)
        return 0;
    auto* const patcher = (_jpatcher*)patcherview_get_patcher(view);
    return patcher ? (t_pathid)owner_of_file(patcher)->path : (t_pathid)0;
}

// A file that lies beside the receiver's, or that the search path finds, is known by its name
// alone. A snippet is read now, and nobody looks for it later.
static void shorten_names(_jdrag* drag, t_pathid home) {
    for (const dragitem& item : *drag->items) {
        const method getname = zgetfn(item.object, "getname"_sym);
        char name[FILE_NAME_SIZE], found[FILE_NAME_SIZE];
        t_pathid folder = 0, place = 0;
        uint32_t type = 0;
        // The order matters: getname is tested before it is called, and the name is read only
        // after path_frompathname has filled it.
        if (!getname || object_attr_getsym(item.object, "dragrole"_sym) == "snippetfile"_sym ||
            path_frompathname(((symbol*)getname(item.object, nullptr))->name, &folder, name) ||
            !*name)
            continue;
        strcpy(found, name);
        // Without the test for 0, a file with no known folder would count as lying beside a
        // receiver that has none.
        if (home && folder == home) {
            send(item.object, "setname"_sym, gensym(name));
            continue;
        }
        // The search must end in the file's own folder. If it finds another kick.wav first, the
        // dropped one keeps its whole path.
        if (!locatefile_extended_flags(found, &place, &type, nullptr, 0,
                                       LOCATE_NO_COLLECTIVES | LOCATE_NO_DEFAULT) &&
            place == folder)
            send(item.object, "setname"_sym, gensym(name));
    }
}

void DragRecipient::filesDropped(const juce::StringArray& files, int x, int y) {
    _jdrag* const drag = drag_of(files);
    // Done before the drop, because the receiver may read the names while it handles the message.
    shorten_names(drag, home_of(getDragReference()));
    const bool there = drop(drag, nullptr, {x, y});
    drag->identity = ps_; // another receiver needs the whole names again
    // The result comes first: if the component has gone, entered mustn't be read.
    if (there && entered)
        leave(drag, nullptr);
}

// --- Texts

// A colour as other programs write it, or something to open.
static juce::DragAndDropTarget::SourceDetails interpretText(const juce::String& text,
                                                            juce::Point<int> point) {
    if (!text.startsWith("color:"))
        return {jdrag_url_tostring(text.toRawUTF8()), nullptr, point};
    // "color: ff336699" gives red 0x33 / 255 = 0.2, green 0.4, blue 0.6 and alpha 1; the alpha
    // stands first in the text but is passed last.
    const auto argb = (uint32_t)text.fromFirstOccurrenceOf("color: ", false, false).getHexValue32();
    const auto part = [argb](int shift) { return (argb >> shift & 0xff) / 255.0; };
    return {jdrag_color_tostring(ps_, part(16), part(8), part(0), part(24)), nullptr, point};
}

bool DragRecipient::isInterestedInTextDrag(const juce::String& text) {
    return isInterestedInDragSource(interpretText(text, {}));
}

void DragRecipient::textDragEnter(const juce::String& text, int x, int y) {
    itemDragEnter(interpretText(text, {x, y}));
}

void DragRecipient::textDragMove(const juce::String& text, int x, int y) {
    itemDragMove(interpretText(text, {x, y}));
}

void DragRecipient::textDragExit(const juce::String& text) {
    itemDragExit(interpretText(text, {}));
}

void DragRecipient::textDropped(const juce::String& text, int x, int y) {
    itemDropped(interpretText(text, {x, y}));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
