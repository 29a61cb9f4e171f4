// The keys of a canvas: those of the box that has the focus, and those that edit.
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "objects/key.h"
#include "parameters/mapping.h"
#include "patcher/patcher.h"
#include "ui/menus/textfocus.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/keyspressed.h"
#include "view/canvas/modifiers.h"
#include "view/commands/viewcommands.h"
#include "view/cords/PatchlineComponent.h"
#include "view/gestures/Gesture.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "view/workof.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/boxlists.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/jpatchline.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

// --- Keys

void PatcherComponent::grabKeyboardFocus() {
    // Guarded by isShowing() because JUCE gives the keyboard focus to components on screen; while
    // the canvas is hidden the call does nothing.
    if (content->isShowing())
        content->grabKeyboardFocus();
}

// Only boxes that answer to keys, or show the focus, can have it.
void PatcherComponent::setFocusBox(_jbox* box) {
    // A box that neither highlights nor has a "key" method counts as no box, so choosing it takes
    // the focus away from the one that had it.
    if (box && !box->canhilite && !zgetfn(box, "key"_sym))
        box = nullptr;
    if (box == focused)
        return;
    const juce::WeakReference<juce::Component> alive(this);
    // focused is emptied before the old box hears "focuslost", so code that runs inside that
    // method already finds no box with the focus.
    if (_jbox* const before = std::exchange(focused, nullptr)) {
        if (BoxComponent* component = boxComponentFromBox(before))
            component->repaint();
        if (const method lost = zgetfn(before, "focuslost"_sym))
            lost(before, view);
    }
    // The "focuslost" method is the box's own code and may close the view or delete the canvas, so
    // no member may be touched before this test.
    if (!alive || view->freeing)
        return;
    // Looked up after "focuslost", which may have changed the patcher. A box without a component
    // on this canvas leaves the focus empty.
    BoxComponent* const component = boxComponentFromBox(box);
    if (component) {
        focused = box;
        component->repaint();
        if (const method gained = zgetfn(box, "focusgained"_sym))
            gained(box, view);
    }
}

// The parameters of the patcher hear which box took the focus away, even if it has no use for it.
void PatcherComponent::focusPressed(_jbox* box) {
    const juce::WeakReference<juce::Component> alive(this);
    // Kept to compare addresses and not to be dereferenced, since the box may be gone after
    // setFocusBox.
    const _jbox* const before = focused;
    // Set even when setFocusBox turns the box down. The hub then still learns which box was
    // clicked, as long as the click took the focus from another one.
    pressed = box;
    setFocusBox(box);
    if (!alive || focused == before)
        return;
    if (void* const hub = object_method(view->patcher, "gethub"_sym))
        object_method(hub, "boxclicked"_sym, pressed);
}

// Offers the key to the box and returns true if the box used it. On false the caller lets the key
// go on to mappings, scripts and editing.
bool PatcherComponent::giveKeyToBox(_jbox* box, typedkey key) {
    typedef void* (*filtermethod)(void*, void*, long*, long*, long*);
    typedef void* (*keymethod)(void*, void*, long, long, long);
    const juce::WeakReference<juce::Component> alive(this);
    // alive is tested first, because focused is a member and can't be read once the canvas is
    // deleted.
    const auto listens = [&] { return alive && focused == box; };
    const WorkOf work(box);
    // The filter gets pointers, so it may rewrite the key before the "key" method sees it. If it
    // returns 0, or the focus has moved meanwhile, the box doesn't get the key.
    if (const auto filter = (filtermethod)zgetfn(box, "keyfilter"_sym))
        if (!filter(box, view, &key.keycode, &key.modifiers, &key.character) || !listens())
            return false;
    const auto receive = (keymethod)zgetfn(box, "key"_sym);
    return receive && receive(box, view, key.keycode, key.modifiers, key.character);
}

// Only mappings hear it. Escape ends them.
bool PatcherComponent::mapKey(const juce::KeyPress& press, typedkey key) {
    if (press.getKeyCode() == juce::KeyPress::escapeKey) {
        // The mapping mode belongs to the patcher, so it is ended there and not by changing this
        // canvas.
        parameter_map_mappingenabled(view->patcher, nullptr, 0);
        return true;
    }
    if (key.modifiers & MODIFIER_COMMAND)
        return false; // a shortcut
    // A held key repeats, so the older entry for its code is dropped first. heldKeys thus has one
    // entry for each key code, and releaseKeys sends one key up for it, however often it repeated.
    std::erase_if(heldKeys, [&](const auto& held) { return held.first == press.getKeyCode(); });
    heldKeys.emplace_back(press.getKeyCode(), key);
    zub_unicodekeydown_flags(key.character, key.code, key.modifiers, key.keycode, 1);
    return true;
}

static bool is_functionkey(const juce::KeyPress& press) {
    // A range test is enough because JUCE numbers F1 to F12 consecutively on each platform. F13
    // and above don't count as function keys here.
    return press.getKeyCode() >= juce::KeyPress::F1Key &&
           press.getKeyCode() <= juce::KeyPress::F12Key;
}

// Notes that a key went into text. While typedAt is set and the mouse stays at rest,
// keyPressedFromContentComponent swallows keys that follow quickly, so that the rest of a word
// doesn't trigger commands once the text has lost the focus.
void PatcherComponent::keyTyped(const juce::KeyPress& key) {
    const bool ends = key.isKeyCode(juce::KeyPress::returnKey) ||
                      key.isKeyCode(juce::KeyPress::tabKey) ||
                      key.isKeyCode(juce::KeyPress::escapeKey);
    // Return, Tab, Escape and shortcuts finish the typing, so the key after them counts as a
    // command at once. Any other key stores the present state of the mouse, to which later keys
    // are compared.
    if (ends || key.getModifiers().isCommandDown())
        typedAt.reset();
    else
        typedAt.emplace();
    typedTime = juce::Time::getMillisecondCounter();
}

// Passes a key along a fixed order: typing that goes on, mapping, Escape for floating things, a
// running gesture, the focused box, mappings and scripts, then editing or Tab. True means used;
// with false, JUCE offers the key to the parent component.
bool PatcherComponent::keyPressedFromContentComponent(const juce::KeyPress& press) {
    ++g_keyspressed;
    constexpr juce::uint32 pause = 1000; // ms after which somebody plays, and no longer types on
    // With a key typed at 5000 ms, one at 5900 is swallowed and keyTyped moves the time to 5900,
    // so the next must wait until 6900 to get through. The unsigned difference stays right when
    // the counter wraps.
    if (typedAt && typedAt == MouseAtRest() && !press.getModifiers().isCommandDown() &&
        !is_functionkey(press) && juce::Time::getMillisecondCounter() - typedTime < pause) {
        keyTyped(press);
        return true;
    }
    // One key that gets through ends the typing, so those after it aren't held back even if they
    // come quickly.
    typedAt.reset();
    const juce::WeakReference<juce::Component> alive(this);
    const typedkey key = typedkey_from_juce(press);
    // Mapping comes before the focused box and before editing, so that a letter being mapped
    // neither plays a box nor inserts one.
    if (mapping)
        return mapKey(press, key);
    if (press.getKeyCode() == juce::KeyPress::escapeKey &&
        (patcherview_endmapping(view) || // from the sidebar or a tool window
         patcherview_dismissfloating(view)))
        return true;
    // During a gesture no key reaches the boxes or the editing, which could change what is being
    // dragged. Escape cancels it, and so does any key if the gesture is of the kind that goes on.
    if (isEditingWithMouse()) {
        if (press.getKeyCode() == juce::KeyPress::escapeKey || gesture->goesOn())
            cancelGesture();
        return true;
    }
    if (getLocked() && focused) {
        // Copied because the methods called below may move the focus, while the end message must
        // name the box that the begin message named.
        _jbox* const box = focused;
        object_notify(view, "keymessage_begin"_sym, box);
        // The listeners of "keymessage_begin" run first and may delete the canvas or move the
        // focus, so both are tested before the box gets the key.
        const bool taken = alive && focused == box && giveKeyToBox(box, key);
        if (!alive)
            return true;
        // The box may have been deleted by its own key method. It is looked up again by its
        // address, and the listeners get null if it is no longer here.
        object_notify(view, "keymessage_end"_sym, boxComponentFromBox(box) ? box : nullptr);
        if (taken || !alive)
            return true;
    }
    if (view->box)
        return false; // the canvas around the box hears of it next
    bool mapped = false, taken = false;
    if (!text_takeskeys()) { // else it had no use for the key, which plays nothing all the same
        const typedkey told = heardkey_from_juce(press);
        // The key is stored before anybody hears it, since a script that hears it may delete the
        // canvas. The erase keeps one entry for each key code, as in mapKey.
        std::erase_if(heldKeys, [&](const auto& held) { return held.first == press.getKeyCode(); });
        heldKeys.emplace_back(press.getKeyCode(), told);
        const keyrecord record{told.character, told.code, told.modifiers, told.keycode};
        // Asked before the key is sent out, because those who hear it may change the mappings.
        mapped = parameter_map_iskeymapped(view->patcher, &record);
        const long heard =
            zub_unicodekeydown_flags(told.character, told.code, told.modifiers, told.keycode, 0);
        if (!alive)
            return true;
        // Somebody hearing the key is not enough: this patcher must be listening too. Otherwise a
        // listener elsewhere would take Tab and the editing keys from this window.
        taken = heard && key_islistening(view->patcher);
    }
    // Shortcuts work all the same.
    const bool shortcut = key.modifiers & MODIFIER_COMMAND || is_functionkey(press);
    // A shortcut is reported as unused even when a script heard it, so that it still reaches its
    // command.
    const bool used = taken && !shortcut;
    if (mapped && !shortcut)
        return true;  // it has moved a parameter of this patcher
    // Editing is tried first, and used matters if editWithKey had no use for the key. Swapping the
    // two would let a listening patcher stop Delete or the arrows.
    if (!getLocked()) // who edits needs the keys, also beside boxes that hear them
        return editWithKey(press, key) || used;
    if (taken)
        return used;
    // A tool in the sidebar has no use for it, but the patcher under the mouse may.
    if (const _patcherview* const beside = patcherview_besidetool(view);
        beside && beside->canvas && !beside->canvas->getLocked() &&
        beside->canvas->isMouseOver(true))
        return beside->canvas->editWithKey(press, key);
    // Reached in a locked patcher where nobody listens to keys. Elsewhere Tab has already been
    // heard or has gone to goToNextBox.
    return press.getKeyCode() == juce::KeyPress::tabKey &&
           focusNextBox(press.getModifiers().isShiftDown());
}

// --- Keys that edit

static int arrow_of(int code) {
    using Key = juce::KeyPress;
    // The 0 stands for other keys, and the callers use the result as a condition.
    return code == Key::upKey      ? NEXTBOX_UP
           : code == Key::downKey  ? NEXTBOX_DOWN
           : code == Key::leftKey  ? NEXTBOX_LEFT
           : code == Key::rightKey ? NEXTBOX_RIGHT
                                   : 0;
}

// Handles a key in an unlocked patcher and returns whether it was used. The order matters: arrows
// and Tab come before the test for modifiers, because Command with an arrow has a meaning here,
// and letters come last.
bool PatcherComponent::editWithKey(const juce::KeyPress& key, typedkey typed) {
    using Key = juce::KeyPress;
    const int code = key.getKeyCode();
    const juce::ModifierKeys mods = key.getModifiers();
    // Read and cleared by each key, so only the first key after a mouse move inserts at the mouse.
    // Without this, several letters in a row would pile their boxes on one spot.
    const bool pointed = std::exchange(mouseMovedSinceKey, false);
    if (arrow_of(code))
        return mods.isCommandDown() ? goToNextBox(key) : moveWithKey(key);
    if (code == Key::tabKey && !mods.isCommandDown())
        return goToNextBox(key);
    constexpr int menuKey = 0x10000067;
    if (code == menuKey) {
        // The menu needs exactly one box. With none or several nothing opens, but the key is used
        // all the same.
        if (boxSelection.getNumSelected() == 1)
            showCircleMenuFor((BoxComponent*)boxSelection.getSelectedItem(0));
        return true;
    }
    if (mods.isCommandDown() || mods.isAltDown())
        return false;
    // Null with several boxes as well as with none, so the keys that edit text apply to a lone
    // box.
    BoxComponent* const only = boxSelection.getNumSelected() == 1
                                   ? (BoxComponent*)boxSelection.getSelectedItem(0)
                                   : nullptr;
    if (code == Key::escapeKey) {
        // Escape works in steps: the first ends the scaling frame, since choosing the active mode
        // again switches it off, and the next deselects. With nothing left to end it returns false
        // and the key goes on.
        if (scaling) {
            handle_scale_menu(scaling->getScaleMode());
            return true;
        }
        if (!boxSelection.getNumSelected() && !lineselectcount())
            return false;
        deselectAll();
        return true;
    }
    if (code == Key::deleteKey || code == Key::backspaceKey) {
        atom done;
        object_method_typed(view, "clr"_sym, 0, nullptr, &done);
        return true;
    }
    const bool mechanics = preferences_getlong("patchingmechanics") && !getPresentation();
    if (code == Key::returnKey) {
        // Shift-Return puts a new box below the selection and Return opens the text of the lone
        // box. With patching mechanics off or in presentation, Shift-Return opens the text too.
        if (mods.isShiftDown() && mechanics)
            newBoxToType({}, true);
        else if (only)
            only->beginEdit(&key);
        return only || (mods.isShiftDown() && mechanics);
    }
    if (typed.character <= ' ')
        return code == Key::spaceKey; // held, it drags the canvas
    if (only && ((const _jbox*)only->getObject())->textfield &&
        preferences_getlong("autoboxedit_patching")) {
        only->beginEdit(&key);
        return true;
    }
    // Compares the key code and not the typed character. It comes before insertWithKey, which
    // makes letters lower case and would take Shift-N for a plain n.
    if (mods.isShiftDown() &&
        juce::CharacterFunctions::toLowerCase((juce::juce_wchar)code) == 'n') {
        if (mechanics)
            newBoxToType({}, true);
        return mechanics;
    }
    return insertWithKey(typed, pointed);
}

// Where an object box lies whose text begins at this place.
static _pt corner_for_text(_pt place) {
    // A click at (100, 50) gives the corner (95, 39).
    return {place.x - 5, place.y - 11};
}

// Scripts may give letters other meanings, so they are looked up each time.
bool PatcherComponent::insertWithKey(typedkey typed, bool pointed) {
    // Lower case, so a letter finds the same command with Shift or Caps Lock.
    const juce::String letter =
        juce::String::charToString((juce::juce_wchar)typed.character).toLowerCase();
    atom atoms[2], result{};
    atom_setsym(atoms, "patcher"_sym);
    atom_setsym(atoms + 1, gensym(letter.toRawUTF8()));
    object_method_typed("zub"_sym->thing, "lookupcommand"_sym, 2, atoms, &result);
    // A result that isn't an object means that the letter has no command, and the key stays
    // unused.
    if (result.type != ATYPE_OBJ)
        return false;
    long count = 0;
    atom* command = nullptr;
    atomarray_getatoms((_atomarray*)atom_getobj(&result), &count, &command);
    // The message is the third atom and its arguments follow, so a shorter array holds nothing to
    // send.
    if (count < 3)
        return false;
    symbol* const message = atom_getsym(command + 2);
    if (message != "insertobj"_sym) {
        object_method_typed(view, message, count - 3, command + 3, &result);
        return true;
    }
    // Without an argument "insertobj" makes a plain object box, "newobj".
    symbol* const classname = count > 3 ? atom_getsym(command + 3) : "newobj"_sym;
    const _rect seen = getVisibleCanvasRect();
    // By default the middle of what is visible: a view from (0, 100) that is 800 wide and 600 high
    // gives (400, 400).
    _pt place{seen.x + seen.width / 2, seen.y + seen.height / 2};
    long bits = NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL;
    // The mouse decides only if it moved since the last key and lies in the visible part. The box
    // then goes exactly there, so NEWOBJECTS_AVOIDOTHERS is left out.
    if (pointed && jgraphics_ptinrect(mousePlace, seen)) {
        place = classname == "newobj"_sym ? corner_for_text(mousePlace) : mousePlace;
    } else if (boxSelection.getNumSelected()) {
        _rect rect{};
        jbox_get_rect_for_view((_jbox*)boxSelection.getSelectedItem(0)->getObject(), view, &rect);
        constexpr double gap = 20;
        // Below the first selected box: one at (40, 100) with height 22 gives (40, 142).
        place = {rect.x, rect.y + rect.height + gap};
        bits |= NEWOBJECTS_AVOIDOTHERS;
    } else {
        bits |= NEWOBJECTS_AVOIDOTHERS;
    }
    patcherview_insertat(view, classname, {std::round(place.x), std::round(place.y)}, bits);
    return true;
}

// Makes an object box either with its text at place, or below the selection and connected to it.
// With below set, place is ignored and worked out anew.
void PatcherComponent::newBoxToType(_pt place, bool below) {
    long bits = NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL;
    if (below) {
        // A single cord counts if no box is selected, and the new box then goes below the box that
        // jpatchline_get_box1 gives. Any other selection is ambiguous, so nothing is made.
        const bool inCord = !boxSelection.getNumSelected() && lineselectcount() == 1;
        if (boxSelection.getNumSelected() != 1 && !inCord)
            return;
        void* const chosen =
            (inCord ? lineSelection : boxSelection).getSelectedItem(0)->getObject();
        _rect rect{};
        jbox_get_rect_for_view(inCord ? jpatchline_get_box1(chosen) : chosen, view, &rect);
        constexpr double gap = 20;
        place = {rect.x, rect.y + rect.height + gap};
        bits |= NEWOBJECTS_CONNECT;
    } else {
        place = corner_for_text(place);
    }
    patcherview_insertat(view, "newobj"_sym, {std::round(place.x), std::round(place.y)}, bits);
}

// --- Arrows and Tab

// By one, with Shift by the grid. Steps that follow each other quickly are undone together.
bool PatcherComponent::moveWithKey(const juce::KeyPress& key) {
    const int direction = arrow_of(key.getKeyCode());
    const bool across = direction == NEXTBOX_LEFT || direction == NEXTBOX_RIGHT;
    const double sign = direction == NEXTBOX_LEFT || direction == NEXTBOX_UP ? -1 : 1;
    // gridsize holds the width first and the height second. With a grid of 15 by 15, Shift-Left
    // gives length -15, so dx is -15 and dy 0.
    const double length =
        sign * (key.getModifiers().isShiftDown() ? view->patcher->gridsize[across ? 0 : 1] : 1);
    const double dx = across ? length : 0, dy = across ? 0 : length;
    const std::vector<_jbox*> boxes = getSelection();
    if (preferences_getlong("arrowkeysscrollpatcher"))
        return false; // the viewport does it
    if (boxes.empty()) {
        constexpr int step = 20;
        scrollBy((int)(across ? sign * step : 0), (int)(across ? 0 : sign * step));
        return true;
    }
    std::vector<atom> atoms(boxes.size());
    for (size_t i = 0; i < boxes.size(); ++i)
        atom_setobj(&atoms[i], boxes[i]);
    _jpatcher* const patcher = view->patcher;
    // Setting a rectangle can notify others, who may free the patcher. The watch is asked before
    // each box and again before the transaction is closed.
    const ObjectWatch there(patcher);
    symbol* const layout = getPresentation() ? "presentation_rect"_sym : "patching_rect"_sym;
    void* const controller = jpatcher_get_controller(patcher);
    jpatchercontroller_begintransaction_localized(controller, "saveboxrects"_sym);
    jpatcher_beginbulkupdate(patcher);
    for (const atom& a : atoms) {
        // Looked up again from its atom, because moving an earlier box may have removed this one.
        _jbox* const box = there ? jpatcher_boxfromatom(patcher, &a) : nullptr;
        _rect rect{};
        if (!box || jbox_get_rect_for_sym(box, layout, &rect))
            continue;
        rect.x += dx;
        rect.y += dy;
        jpatchercontroller_setboxrect(controller, SETBOXRECT_RECORD, &a, layout, &rect);
    }
    // With the patcher gone there is no bulk update or transaction left to finish, and controller
    // may not be used.
    if (!there)
        return true;
    long count = 0;
    atom* lines = nullptr;
    // Cords are moved by the same distance as the boxes, so that their shape is kept. In
    // presentation the patching rectangles stay put, and so must the cords.
    if (layout == "patching_rect"_sym)
        jpatcher_getfullyconnectedlines(patcher, (long)atoms.size(), atoms.data(), &count, &lines);
    if (count)
        jpatchercontroller_movelines(controller, 1, count, lines, dx, dy);
    if (lines)
        sysmem_freeptr(lines);
    // Closed in the reverse order of opening, with the bulk update inside the transaction.
    jpatcher_finishbulkupdate(patcher);
    jpatchercontroller_endtransaction(controller);
    return true;
}

static std::vector<_jbox*> seen_boxes(const PatcherComponent& canvas) {
    std::vector<_jbox*> boxes;
    const _linklist* const list = canvas.getPatcher()->boxes;
    for (const linklistelem* e = list->head; e; e = e->next)
        if (const BoxComponent* const c = canvas.boxComponentFromBox(e->thing))
            if (c->isVisible())
                boxes.push_back((_jbox*)e->thing);
    return boxes;
}

// The order in which one reads.
static std::vector<_jbox*> in_order(std::vector<_jbox*> boxes, bool presented) {
    // A stable sort, so boxes at the same place keep their order in the patcher and Tab visits
    // them in the same order each time.
    std::stable_sort(boxes.begin(), boxes.end(), [presented](const _jbox* a, const _jbox* b) {
        const _rect &ra = presented ? a->presentation_rect : a->patching_rect,
                    &rb = presented ? b->presentation_rect : b->patching_rect;
        // From top to bottom, then from left to right: boxes at (200, 10), (50, 10) and (0, 40)
        // come as the second, the first, the third.
        return ra.y != rb.y ? ra.y < rb.y : ra.x < rb.x;
    });
    return boxes;
}

static _jbox* next_of(const std::vector<_jbox*>& boxes, const _jbox* from, bool backwards) {
    if (boxes.empty())
        return nullptr;
    const auto found = std::find(boxes.begin(), boxes.end(), from);
    const size_t n = boxes.size();
    // Without a start, or with one that isn't in the list, the walk begins at the first box, or at
    // the last when going backwards.
    if (found == boxes.end())
        return backwards ? boxes.back() : boxes.front();
    // Adding n - 1 steps back without going below zero in an unsigned type: among 4 boxes, index 0
    // backwards gives (0 + 3) % 4 = 3, the last one.
    return boxes[((size_t)(found - boxes.begin()) + (backwards ? n - 1 : 1)) % n];
}

bool PatcherComponent::goToNextBox(const juce::KeyPress& key) {
    const std::vector<_jbox*> selected = getSelection();
    _jbox* const from = selected.empty() ? nullptr : selected.front();
    _jbox* next = nullptr;
    std::vector<_jbox*> boxes = seen_boxes(*this);
    // Boxes in a locked background can't be selected, so the walk leaves them out.
    if (view->patcher->bglocked)
        std::erase_if(boxes, [](const _jbox* box) { return box->background != 0; });
    // Tab goes in reading order, and so does an arrow when nothing is selected, as there is no box
    // to start from. Otherwise jpatcher_findnextbox looks in the direction of the arrow.
    if (const int direction = arrow_of(key.getKeyCode()); !direction || !from) {
        next = next_of(in_order(std::move(boxes), getPresentation()), from,
                       key.getModifiers().isShiftDown());
    } else if (!boxes.empty()) {
        std::vector<atom> atoms(boxes.size());
        for (size_t i = 0; i < boxes.size(); ++i)
            atom_setobj(&atoms[i], boxes[i]);
        jpatcher_findnextbox(view->patcher, view, from, direction, (long)atoms.size(), atoms.data(),
                             &next);
    }
    BoxComponent* const component = boxComponentFromBox(next);
    if (!component)
        return true;
    _rect rect{};
    jbox_get_rect_for_view(next, view, &rect);
    scrollToShow(rect, true);
    // selectAlone leaves the rest of a group unselected, so the walk can also step through boxes
    // that are grouped.
    selectAlone(component);
    return true;
}

// The box that its neighbour names, else the next one that takes keys.
bool PatcherComponent::focusNextBox(bool backwards) {
    _jbox* next = nullptr;
    if (focused) {
        symbol* const name =
            object_attr_getsym(focused, backwards ? "prevfocus"_sym : "nextfocus"_sym);
        // An empty name or one that no box has gives null, and the reading order below decides
        // instead.
        next = name && *name->name ? jpatcher_getnamedbox(view->patcher, name) : nullptr;
    } else if (const symbol* const name = view->patcher->defaultfocusbox; name && *name->name) {
        next = jpatcher_getnamedbox(view->patcher, (symbol*)name);
    }
    if (!next) {
        std::vector<_jbox*> boxes = in_order(seen_boxes(*this), getPresentation());
        std::erase_if(boxes, [](_jbox* box) {
            // The same test as in setFocusBox, which would turn such a box down and leave no box
            // with the focus. Boxes that ignore clicks are skipped too.
            return box->ignoreclick || (!box->canhilite && !zgetfn(box, "key"_sym));
        });
        next = next_of(boxes, focused, backwards);
    }
    // False lets Tab go on to somebody else when no box here can take the focus.
    if (!next)
        return false;
    setFocusBox(next);
    return true;
}

// Sends the key up for each stored key that is no longer down, or for all of them, for example
// when the keyboard goes elsewhere and no release would be seen.
void PatcherComponent::releaseKeys(bool all) {
    std::vector<typedkey> released;
    std::erase_if(heldKeys, [&](const auto& held) {
        if (!all && juce::KeyPress::isKeyCurrentlyDown(held.first))
            return false;
        released.push_back(held.second);
        return true;
    });
    // Sent after heldKeys is up to date and from a local list, since whoever hears a key up may
    // change heldKeys or delete the canvas.
    for (const typedkey& key : released)
        zub_unicodekeyup(key.character, key.code, key.modifiers, key.keycode);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
