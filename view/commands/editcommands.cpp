// Commands that edit the patcher, for what is selected in the view.
#include "app/pastefrom.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/undomanager.h"
#include "patcher/fields.h"
#include "ui/viewers/wiretap.h"
#include "ui/windows/ownercommands.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/commands/viewcommands.h"
#include "view/frame/sidebarcontroller.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <string>
#include <vector>

static void* controller_of(_patcherview* x) {
    return jpatcher_get_controller(x->patcher);
}

// Without a controller the answer is no, so commands that depend on a message are disabled rather
// than sent nowhere.
static bool knows(_patcherview* x, const char* message) {
    void* const controller = controller_of(x);
    return controller && object_mess(controller, gensym(message));
}

// The canvas is tested first. Callers rely on that: they ask this before they reach into x->canvas
// for the selection.
static bool can_edit(_patcherview* x) {
    return x->canvas && (!x->locked || x->overridelockedcommandenable);
}

static std::vector<atom> objects_of(const SelectedComponentSet& selection) {
    // A copy of the selection as it is now. The edit may change the selection while it runs, but
    // this list stays as it was. The objects themselves are only pointed to.
    std::vector<atom> objects;
    for (SelectableComponent* const c : selection.getItemArray())
        atom_setobj(&objects.emplace_back(), c->getObject());
    return objects;
}

// During the edit the view is the one whose selection follows.
template <class Edit> static void edit_in(_patcherview* x, Edit edit) {
    // Controller and patcher are read before the edit, because undoing or deleting may free the
    // view and what hangs on it. After the edit neither is used until its watch says that it is
    // still there.
    void* const controller = controller_of(x);
    _jpatcher* const patcher = x->patcher;
    const ObjectWatch there(patcher), seen(x);
    // Counted before the edit, so that a higher number afterwards shows that windows were opened.
    // If the number is the same, the order of the windows is left alone.
    const int windows = juce::TopLevelWindow::getNumTopLevelWindows();
    jpatchercontroller_setpatcherview(controller, x);
    edit(controller);
    if (there)
        jpatchercontroller_setpatcherview(controller, nullptr);
    // Windows that open because the edit brings patchers back don't take the keyboard.
    if (void* const own = seen ? object_method(x, "getwind"_sym) : nullptr;
        own && juce::TopLevelWindow::getNumTopLevelWindows() > windows)
        object_method(own, "stayinfront"_sym);
}

static void tell(void* controller, const char* message, const std::vector<atom>& atoms) {
    tell_editor(controller, gensym(message), (long)atoms.size(), (atom*)atoms.data());
}

static atom rectangle_of(_patcherview* x) {
    // Commands that move or measure boxes must work on the layout that is shown, so the
    // attribute's name is sent along with the boxes.
    atom name;
    atom_setsym(&name, x->presentation ? "presentation_rect"_sym : "patching_rect"_sym);
    return name;
}

// --- The box that has the keys comes first

namespace {
// One command that a typed-in box may take over: the name it has in the command table, the method
// that says whether it is possible, and the method that does it. A null question means that the
// box isn't asked that way.
struct BoxCommand {
    const char *command, *question, *message;
};
} // namespace

static const BoxCommand s_boxcommands[] = {
    {"cut", "cancut", "bcut"},
    {"copy", "cancopy", "bcopy"},
    {"paste", "canpaste", "bpaste"},
    {"clr", nullptr, "bclear"},
    {"undo", nullptr, "bundo"},
    {"redo", nullptr, "bredo"},
    {"selectall", "canselectall", "selectall"},
};

// The box in which the user types, or null. Some are typed into while the patcher is edited, too.
static _jbox* typed_box(_patcherview* x) {
    // In a locked patcher the box with the focus is enough. In an unlocked one the box must also
    // have the method and answer yes to it; otherwise the command goes to the selected boxes,
    // although a box has the focus.
    _jbox* const box = x->canvas ? x->canvas->getFocusBox() : nullptr;
    const method keeps =
        box && !x->locked ? zgetfn(box, "unlockedinteraction_continuousfocus"_sym) : nullptr;
    return box && (x->locked || (keeps && keeps(box))) ? box : nullptr;
}

static bool is_enabled(_jbox* box, const BoxCommand& c, void* view, bool forview) {
    // For "cut" the box is asked "cancut", or "cancut_forview" if it handles the command for a
    // view.
    const std::string question =
        c.question ? std::string(c.question) + (forview ? "_forview" : "") : std::string();
    if (const method can = c.question ? zgetfn(box, gensym(question.c_str())) : nullptr) {
        long answer = 0; // boxes set one byte of it, or all
        if (forview)
            can(box, view, &answer);
        else
            can(box, &answer);
        return answer != 0;
    }
    // Reached when the box lacks the method for the question. This older-style answer depends on
    // the message, not on the view, so it is left out for boxes that handle the command for a
    // view.
    if (const method ask = forview ? nullptr : zgetfn(box, "menuitem_enable"_sym))
        return ask(box, gensym(c.message)) != nullptr;
    // With no answer at all, undo, redo and clr count as possible, since they have no question. A
    // box that has "bcut" but can't say whether it may cut is taken as unable.
    return forview || !c.question;
}

// How the box answers the command, or null. Boxes with several parts look at the view.
static method ask_box(_patcherview* x, const char* command, bool* enabled, bool* forview) {
    // Null means that the box has no part in the command and the patcher gets it. For "cut" the
    // box is searched for "cut_forview" first and then for "bcut"; the one found decides which
    // arguments it is called with. The two flags are written only when the command is in the
    // table, so callers set them to false beforehand.
    _jbox* const box = typed_box(x);
    if (!box)
        return nullptr;
    for (const BoxCommand& each : s_boxcommands)
        if (!strcmp(each.command, command)) {
            const std::string suffix = "_forview";
            const method inview = zgetfn(box, gensym((each.command + suffix).c_str()));
            const method run = inview ? inview : zgetfn(box, gensym(each.message));
            *forview = inview != nullptr;
            *enabled = run && is_enabled(box, each, x, *forview);
            return run;
        }
    return nullptr;
}

static bool run_in_box(_patcherview* x, const char* command) {
    bool enabled = false, forview = false;
    // True also when the box has the command but can't do it now. So cut in a text box with
    // nothing marked does nothing, rather than cutting the boxes selected around it.
    const method run = ask_box(x, command, &enabled, &forview);
    if (run && enabled)
        run(x->canvas->getFocusBox(), forview ? x : nullptr);
    return run != nullptr;
}

bool patcherview_boxanswers(_patcherview* x, const symbol* command) {
    bool enabled = false, forview = false;
    return ask_box(x, command->name, &enabled, &forview) != nullptr;
}

static bool answered_by_box(_patcherview* x, const char* command, long* result) {
    // The result is written only when the box answers. On false the caller goes on to ask the
    // patcher.
    bool enabled = false, forview = false;
    if (!ask_box(x, command, &enabled, &forview))
        return false;
    *result = enabled;
    return true;
}

// --- Undo

static long can_step(_patcherview* x, const ViewCommand& c) {
    long result = 0;
    return answered_by_box(x, c.name, &result)
               ? result
               : patcherstep_isenabled(controller_of(x), gensym(c.name));
}

static void undo(_patcherview* x, const ViewCommand& c, long) {
    if (run_in_box(x, c.name))
        return;
    // The undo can close the view, so it is watched until the canvas has been told.
    const Busy busy(x);
    void* const controller = controller_of(x);
    // Read before the edit, since this is the step about to be undone; afterwards it is no longer
    // the one on top. The canvas gets the number once the edit is over.
    const long step = controller ? jpatchercontroller_topserialnumber(controller) : 0;
    edit_in(x, jpatchercontroller_undo);
    if (busy.there() && x->canvas)
        x->canvas->stepTakenBack(step);
}

static void redo(_patcherview* x, const ViewCommand& c, long) {
    if (!run_in_box(x, c.name))
        edit_in(x, jpatchercontroller_redo);
}

// --- Messages with the selected boxes or cords

static long enough_boxes(_patcherview* x, const ViewCommand& c) {
    // The typed-in box is asked first, in the same order as when the command runs, so that the
    // menu shows the state of whoever will carry it out. Only then do the selection and the
    // controller count: "distribute" needs three boxes and a controller that knows the message.
    long result = 0;
    if (answered_by_box(x, c.name, &result))
        return result;
    return can_edit(x) && x->canvas->getBoxSelection().getNumSelected() >= c.least &&
           knows(x, c.message);
}

static void tell_boxes(_patcherview* x, const ViewCommand& c, long) {
    if (run_in_box(x, c.name))
        return;
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    edit_in(x, [&](void* controller) { tell(controller, c.message, boxes); });
}

// For what the view doesn't show by itself.
static void tell_and_mark_boxes(_patcherview* x, const ViewCommand& c, long index) {
    const Busy busy(x);
    tell_boxes(x, c, index);
    if (!busy.there())
        return;
    // Read anew, because the edit may have changed which boxes are selected.
    std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    constexpr long milliseconds = 4000; // one looks at the menu or the keys first
    void* const marks =
        object_method(x, "tinge"_sym, (long)boxes.size(), boxes.data(), nullptr, 0L, 0L, 1L);
    object_method(x, "fadetinge"_sym, marks, milliseconds);
}

namespace {
// Boxes that the program moves glide to their places.
class Gliding {
public:
    // Lives as long as the edit: the zoom controller animates for 200 milliseconds while it exists
    // and not at all afterwards. It must be made before edit_in is called. The end sets 0 rather
    // than the earlier value, so one inside another would stop the gliding early.
    explicit Gliding(const _patcherview* view) : canvas(view->canvas) {
        canvas->getZoomController().animationTime = 200;
    }
    ~Gliding() {
        if (canvas)
            canvas->getZoomController().animationTime = 0;
    }
    Gliding(const Gliding&) = delete;

private:
    // The edit may delete the canvas; then this becomes null and the destructor leaves it alone.
    const juce::Component::SafePointer<PatcherComponent> canvas;
};
} // namespace

// The name of the rectangle that the view shows goes first.
static void tell_rectangles(_patcherview* x, const ViewCommand& c, long) {
    std::vector<atom> atoms = objects_of(x->canvas->getBoxSelection());
    atoms.insert(atoms.begin(), rectangle_of(x));
    const Gliding gliding(x);
    edit_in(x, [&](void* controller) { tell(controller, c.message, atoms); });
}

// What the view doesn't show keeps its width: the other layout may be made for an audience.
static void fit_to_text(_patcherview* x, const ViewCommand& c, long) {
    std::vector<atom> atoms(1);
    // This message wants the view itself in front of the boxes, where the alignment messages have
    // the name of a rectangle.
    atom_setobj(atoms.data(), x);
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    atoms.insert(atoms.end(), boxes.begin(), boxes.end());
    const Gliding gliding(x);
    edit_in(x, [&](void* controller) { tell(controller, c.message, atoms); });
}

// The name of the rectangle, and behind it that of the command, which is the direction.
static void tell_direction(_patcherview* x, const ViewCommand& c, long) {
    std::vector<atom> atoms(2);
    atoms[0] = rectangle_of(x);
    // The rows for the six alignments share one message and differ by this name alone. For
    // "align_left" in the patching the list is patching_rect, align_left and then the boxes.
    // Renaming such a row changes what the editor is told.
    atom_setsym(&atoms[1], gensym(c.name));
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    atoms.insert(atoms.end(), boxes.begin(), boxes.end());
    const Gliding gliding(x);
    edit_in(x, [&](void* controller) { tell(controller, c.message, atoms); });
}

static long enough_cords(_patcherview* x, const ViewCommand& c) {
    return can_edit(x) && x->canvas->lineselectcount() >= c.least && knows(x, c.message);
}

static void tell_cords(_patcherview* x, const ViewCommand& c, long) {
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    edit_in(x, [&](void* controller) { tell(controller, c.message, cords); });
}

// Boxes are lined up with each other, cords each for itself.
static long can_line_up(_patcherview* x, const ViewCommand& c) {
    // A row made up for the cords, since the real one holds the message and the least number for
    // boxes. enough_cords and tell_cords read only its message and its 1.
    static constexpr ViewCommand cords{"lineup", nullptr, nullptr, "alignlines", 1};
    return enough_boxes(x, c) || enough_cords(x, cords);
}

static void line_up(_patcherview* x, const ViewCommand& c, long value) {
    static constexpr ViewCommand cords{"lineup", nullptr, nullptr, "alignlines", 1};
    // Boxes win when at least two are selected, even if cords are selected as well. With one box
    // and one cord the first test fails, as 1 is less than 2, and the cord is lined up.
    if (enough_boxes(x, c))
        tell_rectangles(x, c, value);
    else
        tell_cords(x, cords, value);
}

static const jpatchline_trail* corners_of(_patcherview* x) {
    // Null unless exactly one cord is selected, and also when that cord has no trail. The trail
    // belongs to the cord, so the pointer must not be kept beyond an edit.
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    return cords.size() == 1 ? ((_jpatchline*)atom_getobj(&cords[0]))->trail : nullptr;
}

static long has_corner(_patcherview* x, const ViewCommand& c) {
    // enough_cords comes first because it makes sure of the canvas that corners_of reaches into.
    const jpatchline_trail* const corners = enough_cords(x, c) ? corners_of(x) : nullptr;
    return corners && corners->count > 0;
}

// The one next to the mouse, when the menu of the cord was opened there; else the last.
static void remove_corner(_patcherview* x, const ViewCommand&, long) {
    // Needs what has_corner has checked: exactly one selected cord with at least one corner.
    // Otherwise there is no trail to refer to, or nothing before its end.
    const jpatchline_trail& corners = *corners_of(x);
    const _pt* const end = corners.points + corners.count;
    const _pt* chosen = end - 1;
    if (const auto place = x->canvas->getMenuPlace())
        chosen = std::min_element(corners.points, end, [&place](const _pt& a, const _pt& b) {
            return std::hypot(a.x - place->x, a.y - place->y) <
                   std::hypot(b.x - place->x, b.y - place->y);
        });
    const atom cord = objects_of(x->canvas->getLineSelection())[0];
    // The index is worked out while this function object is made, before the edit starts. Inside
    // the edit the array of corners may already have been replaced.
    edit_in(x, [&, index = chosen - corners.points](void* controller) {
        jpatchercontroller_removesegment(controller, atom_getobj(&cord), index);
    });
}

// --- Watchpoints

static bool is_watched(const atom& cord) {
    return ((_jpatchline*)atom_getobj(&cord))->wiretap != nullptr;
}

static bool has_enabled_watchpoint(const atom& cord) {
    // A watchpoint can be there with flags 0, which means that it is disabled. The tap alone
    // therefore doesn't tell whether it is at work.
    return is_watched(cord) && ((_jpatchline*)atom_getobj(&cord))->wiretap_flags;
}

// Nothing that a watchpoint records passes through the cords of signals.
static long has_watchable_cord(_patcherview* x, const ViewCommand& c) {
    if (!enough_cords(x, c))
        return 0;
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    // One cord that carries something other than signals is enough, even if others in the
    // selection carry only signals.
    return std::any_of(cords.begin(), cords.end(), [](const atom& cord) {
        return !jpatchline_hasonlysignals((_jpatchline*)atom_getobj(&cord));
    });
}

template <long flags> static void watch_cords(_patcherview* x, const ViewCommand&, long) {
    // The pair is the number and the flags. With the template argument 0 both values are 0, and
    // this is how the command that removes watchpoints uses the same function.
    atom values[2]; // new ones get the next free numbers
    atom_setlong(values, 0);
    atom_setlong(values + 1, flags);
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    edit_in(x, [&](void* controller) {
        jpatchercontroller_setattr(controller, (long)cords.size(), cords.data(), "wiretap_info"_sym,
                                   -1, 2, values);
    });
    // Removing needs no such hint, so it is given only when flags are set and tracing is off.
    if (flags && !wiretap_tracingiswanted())
        post(
            "%s",
            str_tr("watchpoints begin when Trace Messages is on, in the Options menu under Debug"));
}

// Keeps the number.
static void disable_watchpoints(_patcherview* x, const ViewCommand&, long) {
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    edit_in(x, [&](void* controller) {
        // Cord by cord, because each has its own number to keep: the watchpoint numbered 7 gets
        // the values 7 and 0. Cords without an enabled one are passed over.
        for (const atom& cord : cords) {
            if (!has_enabled_watchpoint(cord))
                continue;
            atom values[2];
            atom_setlong(values, wiretap_get_id(((_jpatchline*)atom_getobj(&cord))->wiretap));
            atom_setlong(values + 1, 0);
            jpatchercontroller_setattr(controller, 1, &cord, "wiretap_info"_sym, -1, 2, values);
        }
    });
}

template <bool (*has)(const atom& cord)> static long any_cord(_patcherview* x, const ViewCommand&) {
    // can_edit is asked first because the selection needs a canvas. Without it the list is empty,
    // and any_of answers no for an empty list.
    const std::vector<atom> cords =
        can_edit(x) ? objects_of(x->canvas->getLineSelection()) : std::vector<atom>();
    return std::any_of(cords.begin(), cords.end(), has);
}

// It moves boxes in the patching alone.
static long can_straighten(_patcherview* x, const ViewCommand& c) {
    return !x->presentation && enough_boxes(x, c);
}

static void straighten_cords(_patcherview* x, const ViewCommand&, long) {
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    edit_in(x, [&](void* controller) {
        jpatchercontroller_alignconnections_imp(controller, (long)boxes.size(), boxes.data());
    });
}

// The name by which scripts find the box, in the inspector.
static void name_box(_patcherview* x, const ViewCommand&, long) {
    // The name is typed in the inspector, so only that is opened here. The drawer is that of the
    // root view, since x may be a view inside another; without a drawer nothing happens.
    if (void* const drawer = patcherview_getrootview(x)->drawer)
        drawercontroller_inspector(drawer, 1);
}

static long can_name(_patcherview* x, const ViewCommand& c) {
    return enough_boxes(x, c) && x->canvas->getBoxSelection().getNumSelected() == 1;
}

// --- In and out of the presentation

static bool has_box_with(_patcherview* x, symbol* attribute, bool value) {
    for (const atom& box : objects_of(x->canvas->getBoxSelection()))
        if ((object_attr_getchar(atom_getobj(&box), attribute) != 0) == value)
            return true;
    return false;
}

template <symbol_text attribute, bool value>
static long would_change(_patcherview* x, const ViewCommand& c) {
    // Enabled as soon as one selected box has the opposite value. With one box that ignores clicks
    // and one that doesn't, both "ignoreclick" and "respondtoclick" are offered; if all ignore
    // them, only the second is.
    return enough_boxes(x, c) && has_box_with(x, operator""_sym<attribute>(), !value);
}

// Cords can be hidden, too.
static std::vector<atom> boxes_and_cords(_patcherview* x) {
    std::vector<atom> all = objects_of(x->canvas->getBoxSelection());
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    all.insert(all.end(), cords.begin(), cords.end());
    return all;
}

template <bool hidden> static long would_hide(_patcherview* x, const ViewCommand&) {
    const std::vector<atom> all = can_edit(x) ? boxes_and_cords(x) : std::vector<atom>();
    // A cord alone is enough, so this can't go through enough_boxes. If nothing is selected the
    // answer is no, and both "hide" and "show" are disabled.
    return std::any_of(all.begin(), all.end(), [](const atom& each) {
        return (object_attr_getchar(atom_getobj(&each), "hidden"_sym) != 0) != hidden;
    });
}

static void tell_boxes_and_cords(_patcherview* x, const ViewCommand& c, long) {
    const std::vector<atom> all = boxes_and_cords(x);
    edit_in(x, [&](void* controller) { tell(controller, c.message, all); });
}

static long has_grouped_box(_patcherview* x, const ViewCommand& c) {
    if (!enough_boxes(x, c))
        return 0;
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    // One grouped box among the selected is enough. For "boxgroup_append", whose row asks for two
    // boxes, the others may still be outside the group.
    return std::any_of(boxes.begin(), boxes.end(), [](const atom& box) {
        return jboxgroup_boxisgrouped((_jbox*)atom_getobj(&box)) != 0;
    });
}

static long can_unpack(_patcherview* x, const ViewCommand& c) {
    // Item 0 may be taken below only because exactly one box is selected here.
    if (!enough_boxes(x, c) || x->canvas->getBoxSelection().getNumSelected() != 1)
        return 0;
    return jpatchercontroller_candeencapsulate(
        controller_of(x), x->canvas->getBoxSelection().getSelectedItem(0)->getObject());
}

// --- New boxes

// Others stand as a text in an object box.
static bool has_face(const _patcherview* x, symbol* classname) {
    zubclass* const c = class_findbyname(jpatcher_classnamespace(x->patcher), classname);
    // "newobj" has a face without being looked at further: it is the object box itself. A name
    // that is not found has none and so becomes text.
    return classname == "newobj"_sym || (c && class_is_ui(c));
}

void patcherview_insertat(_patcherview* x, symbol* classname, _pt where, long bits) {
    if (!can_edit(x) || !knows(x, "newobjects"))
        return;
    const bool face = has_face(x, classname);
    // The controller gets a description of the box wrapped in a second dictionary under "box". For
    // a class foo that has no face, the inner one says zubclass newobj and text foo; for a class
    // with a face it says zubclass foo and has no text.
    _dictionary* const box = dictionary_new();
    _dictionary* const wrapped = dictionary_new();
    atom place[2], argument;
    atom_setfloat(place, where.x);
    atom_setfloat(place + 1, where.y);
    dictionary_appendsym(box, "zubclass"_sym, face ? classname : "newobj"_sym);
    if (!face)
        dictionary_appendsym(box, "text"_sym, classname);
    dictionary_appendatoms(box, "patching_position"_sym, 2, place);
    dictionary_appenddictionary(wrapped, "box"_sym, box);
    atom_setobj(&argument, wrapped);
    edit_in(x, [&](void* controller) {
        // Has to come before the box is made, since it holds for the next one. A box that already
        // got its text needs no typing.
        if (face)
            jpatchercontroller_setautoeditnextbox(controller);
        jpatchercontroller_newobjects(controller, bits | NEWOBJECTS_SELECT, 1, &argument);
    });
    // Freeing the outer dictionary is enough, as the inner one was put into it.
    object_free(wrapped);
}

// A class and its attributes as one types them: "newobj" "@text" "receive foo".
void patcherview_insertobj(_patcherview* x, long count, atom* atoms, double left, double top) {
    if (count < 1 || !can_edit(x) || !knows(x, "newobjects"))
        return;
    _dictionary* const box = dictionary_new();
    _dictionary* const wrapped = dictionary_new();
    // The first atom is the class, so the attributes start at the second. The check above makes
    // sure that count - 1 is not below 0.
    attr_args_dictionary(box, count - 1, atoms + 1);
    atom place[2], argument;
    atom_setfloat(place, left);
    atom_setfloat(place + 1, top);
    dictionary_appendsym(box, "zubclass"_sym, atom_getsym(atoms));
    dictionary_appendatoms(box, "patching_position"_sym, 2, place);
    dictionary_appenddictionary(wrapped, "box"_sym, box);
    atom_setobj(&argument, wrapped);
    edit_in(x, [&](void* controller) {
        jpatchercontroller_newobjects(controller, NEWOBJECTS_TOFRONT | NEWOBJECTS_SELECT, 1,
                                      &argument);
    });
    object_free(wrapped);
}

// In the middle of what is seen.
void patcherview_insertincenter(_patcherview* x, symbol* classname) {
    if (!x->canvas)
        return;
    // If the visible part starts at (100, 50) and is 800 by 600, the box goes to (500, 350).
    // Rounding keeps it on whole units when the view is zoomed or scrolled to a fraction.
    const _rect seen = x->canvas->getVisibleCanvasRect();
    patcherview_insertat(
        x, classname, {std::round(seen.x + seen.width / 2), std::round(seen.y + seen.height / 2)},
        NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL | NEWOBJECTS_AVOIDOTHERS);
}

static symbol* class_of(const ViewCommand& c) {
    // Skips the first four characters: "add_button" gives "button". It may be used only for rows
    // whose name begins with add_.
    return gensym(c.name + strlen("add_"));
}

// A class that nobody has is searched for on the disk: once is enough.
static bool is_class(symbol* name_space, symbol* name) {
    // Kept by name space and name, because the same name can be a class in one kind of patcher and
    // not in another. A no is remembered as well as a yes, until the program ends. The map is
    // never destroyed, so it can still be used while the program shuts down.
    static auto& known = *new std::map<std::pair<symbol*, symbol*>, bool>;
    // The false only holds the place until the search below has run; for a pair that is known
    // already, nothing is inserted or searched.
    const auto [place, isnew] = known.try_emplace({name_space, name}, false);
    if (isnew)
        place->second = class_findbyname(name_space, name) != nullptr;
    return place->second;
}

static long can_add(_patcherview* x, const ViewCommand& c) {
    return can_edit(x) && is_class(jpatcher_classnamespace(x->patcher), class_of(c));
}

static void add_box(_patcherview* x, const ViewCommand& c, long) {
    patcherview_insertincenter(x, class_of(c));
}

// A palette of pictures beside the button, or beside the window's edge.
static void show_palette(_patcherview* x, const ViewCommand& c, long) {
    if (void* const palette = object_new("box"_sym, "palettepopup"_sym))
        object_method(palette, "open"_sym, x, gensym(c.name));
}

static long can_show_palette(_patcherview* x, const ViewCommand&) {
    return can_edit(x) && jpatcher_classnamespace(x->patcher) == "box"_sym;
}

// --- Frames that scale

template <int mode> static void scale(_patcherview* x, const ViewCommand&, long) {
    x->canvas->handle_scale_menu(mode);
}

static long can_scale(_patcherview* x, const ViewCommand& c) {
    // The rows for scaling name no message, so unlike enough_boxes this doesn't ask whether the
    // controller knows one.
    return can_edit(x) && x->canvas->getBoxSelection().getNumSelected() >= c.least;
}

// --- Pasting, deleting and selecting

static long can_paste(_patcherview* x, const ViewCommand& c) {
    long result = 0;
    if (answered_by_box(x, c.name, &result))
        return result;
    return can_edit(x) && jclipboard_datatypes() & (CLIPBOARD_BINBUF | CLIPBOARD_DICTIONARY);
}

// Snippets are listed for each kind of patcher.
template <symbol_text kind> static long can_paste_snippet(_patcherview* x, const ViewCommand&) {
    return can_edit(x) && jpatcher_classnamespace(x->patcher) == operator""_sym<kind>();
}

// One that comes a second time lies a step further on.
static _pt free_corner(_patcherview* x, _pt place) {
    constexpr double step = 15;
    const auto taken = [&] {
        // Left and top are compared apart and may match two different boxes: the corner of a
        // pasted group is the left of one box and the top of another, and no box need lie exactly
        // there.
        bool left = false, top = false;
        for (void* box = jpatcher_get_firstobject(x->patcher); box;
             box = jbox_get_nextobject(box)) {
            _rect rect{};
            jbox_get_rect_for_view((_jbox*)box, x, &rect);
            left |= rect.x == place.x;
            top |= rect.y == place.y;
        }
        return left && top;
    };
    // If (100, 80) is taken, (115, 95) is tried next, and so on. It ends because a patcher has a
    // limited number of boxes to collide with.
    while (taken())
        place = {place.x + step, place.y + step};
    return place;
}

void patcherview_insertsnippet(_patcherview* x, const char* pathname, symbol* command) {
    if (!x->canvas || !can_edit(x))
        return;
    const _rect seen = x->canvas->getVisibleCanvasRect();
    // The place where a context menu was opened is used as it is, even if a box lies there.
    // Otherwise it is a quarter of the way into the visible part: for one that starts at (0, 0)
    // and is 800 by 600, this is (200, 150), moved on if taken.
    const _pt place = x->canvas->getMenuPlace().value_or(free_corner(
        x, {std::round(seen.x + seen.width / 4), std::round(seen.y + seen.height / 4)}));
    edit_in(x, [&](void* controller) {
        // The transaction carries the name of the command, so the paste is recorded under it and
        // not as a nameless change. Begin and end must stay paired.
        jpatchercontroller_begintransaction_command(controller, command);
        jpatchercontroller_pastefileat(controller, pathname, nullptr, place.x, place.y);
        jpatchercontroller_endtransaction(controller);
    });
}

static void paste_snippet(_patcherview* x, const ViewCommand& c, long item) {
    uint32_t type = 0;
    char name[FILE_NAME_SIZE], pathname[PATH_NAME_SIZE];
    short folder = 0;
    // Both calls return 0 when they succeed. The second may run only after the first, which fills
    // in name and folder; if either fails, nothing is pasted.
    if (!pastefrom_getfile(item, &type, name, &folder) && !path_topathname(folder, name, pathname))
        patcherview_insertsnippet(x, pathname, gensym(c.name));
}

// Boxes that were copied as the messages of an old file can only be added.
static long can_paste_replace(_patcherview* x, const ViewCommand& c) {
    return enough_boxes(x, c) && jclipboard_datatypes() & CLIPBOARD_DICTIONARY;
}

// From a context menu: where it was opened.
static void paste(_patcherview* x, const ViewCommand& c, long) {
    if (run_in_box(x, c.name))
        return;
    if (const auto place = x->canvas->getMenuPlace())
        edit_in(x, [&](void* controller) {
            jpatchercontroller_pasteat(controller, place->x, place->y);
        });
    else
        edit_in(x, jpatchercontroller_paste);
}

static long can_clear(_patcherview* x, const ViewCommand& c) {
    long result = 0;
    if (answered_by_box(x, c.name, &result))
        return result;
    // Both messages have to be known, because the selection may hold boxes and cords and clear
    // then sends both. One selected box or cord is enough.
    return can_edit(x) && knows(x, "removeobjects") && knows(x, "removelines") &&
           (x->canvas->getBoxSelection().getNumSelected() || x->canvas->lineselectcount());
}

static void clear(_patcherview* x, const ViewCommand& c, long) {
    if (run_in_box(x, c.name))
        return;
    // Both lists are taken before anything is removed, since removing changes the selection that
    // they are read from.
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    const std::vector<atom> cords = objects_of(x->canvas->getLineSelection());
    edit_in(x, [&](void* controller) {
        // One transaction around both messages, so that a mixed selection is deleted as one step.
        // The cords go first, before the boxes they hang on, while the pointers in both lists
        // still hold.
        jpatchercontroller_begintransaction_command(controller, gensym(c.name));
        if (!cords.empty())
            tell(controller, "removelines", cords);
        if (!boxes.empty())
            tell(controller, "removeobjects", boxes);
        jpatchercontroller_endtransaction(controller);
    });
}

static void copy_compressed(_patcherview* x, const ViewCommand&, long) {
    // The row's message "copy" only serves enough_boxes for its question to the controller. The
    // copying itself is this direct call.
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    edit_in(x, [&](void* controller) {
        jpatchercontroller_copyboxes(controller, (long)boxes.size(), boxes.data(), 1);
    });
}

// Its name is asked for in the window first.
static void save_snippet(_patcherview* x, const ViewCommand& c, long) {
    std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    // Filled in by the view through the pointer. If it stays null there is nowhere to ask for the
    // name, and nothing is saved.
    juce::Component* frame = nullptr; // in a tab it is that of the window
    object_method(x, "getframecomponent"_sym, &frame);
    if (frame)
        object_new("nobox"_sym, "favoritesave"_sym, x, frame, gensym(c.name), (long)boxes.size(),
                   boxes.data());
}

static void restore_looks(_patcherview* x, const ViewCommand&, long) {
    const std::vector<atom> boxes = objects_of(x->canvas->getBoxSelection());
    edit_in(x, [&](void* controller) {
        jpatchercontroller_setdefaults(controller, (long)boxes.size(), boxes.data(), 0);
    });
}

static long can_select_all(_patcherview* x, const ViewCommand& c) {
    long result = 0;
    if (answered_by_box(x, c.name, &result))
        return result;
    return can_edit(x) && jpatcher_get_firstobject(x->patcher);
}

static void select_all(_patcherview* x, const ViewCommand& c, long) {
    if (run_in_box(x, c.name))
        return;
    std::vector<atom> boxes;
    // While the background is locked, its boxes are left out, just as they can't be selected
    // singly then. When it is unlocked, they are selected with the others.
    for (void* box = jpatcher_get_firstobject(x->patcher); box; box = jbox_get_nextobject(box))
        if (!jpatcher_get_bglocked(x->patcher) || !jbox_get_background(box))
            atom_setobj(&boxes.emplace_back(), box);
    // Each notice and each change of the selection can run listeners that close the view, so it is
    // checked again before every step that uses it. The cords are deselected first, so that only
    // boxes are left selected at the end.
    const Busy busy(x);
    object_notify(x, "startdrag"_sym, nullptr); // listeners read the selection at the end
    if (busy.there())
        x->canvas->setSelectedLines(0, nullptr);
    if (busy.there())
        x->canvas->setSelectedBoxes((long)boxes.size(), boxes.data());
    if (busy.there())
        object_notify(x, "enddrag"_sym, nullptr);
}

// --- Boxes in the background

static long can_lock_background(_patcherview* x, const ViewCommand&) {
    // The tick is set whenever the menu asks, even if the command then turns out to be disabled.
    // The symbol has to match the name of the row in the table.
    jmenu_command_setstate("lockbackground"_sym, jpatcher_get_bglocked(x->patcher));
    return can_edit(x);
}

static void lock_background(_patcherview* x, const ViewCommand&, long) {
    atom lock;
    // The command has no argument: it sets the opposite of the present state, so 1 becomes 0 and 0
    // becomes 1.
    atom_setlong(&lock, !jpatcher_get_bglocked(x->patcher));
    edit_in(x, [&](void* controller) {
        jpatchercontroller_setpatcherattr(controller, "bglocked"_sym, 1, &lock);
    });
}

std::span<const ViewCommand> edit_commands() {
    // Each row has the name, what runs, what says whether it is enabled, the message for the
    // controller and the least number of selected boxes or cords. Names are more than labels:
    // s_boxcommands finds a command by its name, class_of cuts the class out of it, and
    // tell_direction sends it as the direction. A function that runs relies on the check beside
    // it, so the two must be changed together. The array is static, so the span stays valid after
    // the return.
    static const ViewCommand rows[] = {
        {"undo", undo, can_step},
        {"redo", redo, can_step},
        {"cut", tell_boxes, enough_boxes, "cut", 1},
        {"copy", tell_boxes, enough_boxes, "copy", 1},
        {"copycompressed", copy_compressed, enough_boxes, "copy", 1},
        {"paste", paste, can_paste},
        {"pastereplace", tell_boxes, can_paste_replace, "pastereplace", 1},
        {"pastefrom", paste_snippet, can_paste_snippet<"box">},
        {"pastefrom_box", paste_snippet, can_paste_snippet<"box">},
        {"pastefrom_dsp.fexo", paste_snippet, can_paste_snippet<"dsp.fexo">},
        {"pastefrom_vbl.fexo", paste_snippet, can_paste_snippet<"vbl.fexo">},
        {"dup", tell_boxes, enough_boxes, "duplicate", 1},
        {"savesnippet", save_snippet, enough_boxes, "copy", 1},
        {"clr", clear, can_clear},
        {"selectall", select_all, can_select_all},
        {"setdefaults", restore_looks, enough_boxes, "setattr", 1},

        {"objectpalette", show_palette, can_show_palette},
        {"add_newobj", add_box, can_add},
        {"add_message", add_box, can_add},
        {"add_comment", add_box, can_add},
        {"add_button", add_box, can_add},
        {"add_toggle", add_box, can_add},
        {"add_number", add_box, can_add},
        {"add_flonum", add_box, can_add},
        {"add_slider", add_box, can_add},
        {"add_umenu", add_box, can_add},
        {"add_preset", add_box, can_add},
        {"add_attrui", add_box, can_add},
        {"add_panel", add_box, can_add},
        {"add_fpic", add_box, can_add},
        {"add_bpatcher", add_box, can_add},

        {"nameinspector", name_box, can_name, "setattr", 1},
        {"hide", tell_boxes_and_cords, would_hide<true>, "hide"},
        {"show", tell_boxes_and_cords, would_hide<false>, "show"},
        {"ignoreclick", tell_boxes, would_change<"ignoreclick", true>, "ignoreclick", 1},
        {"respondtoclick", tell_boxes, would_change<"ignoreclick", false>, "respondtoclick", 1},
        {"addtopresentation", tell_and_mark_boxes, would_change<"presentation", true>,
         "addtopresentation", 1},
        {"removefrompresentation", tell_boxes, would_change<"presentation", false>,
         "removefrompresentation", 1},

        {"lineup", line_up, can_line_up, "alignboxes", 2},
        {"align_left", tell_direction, enough_boxes, "alignboxes_specific", 2},
        {"align_center", tell_direction, enough_boxes, "alignboxes_specific", 2},
        {"align_right", tell_direction, enough_boxes, "alignboxes_specific", 2},
        {"align_top", tell_direction, enough_boxes, "alignboxes_specific", 2},
        {"align_middle", tell_direction, enough_boxes, "alignboxes_specific", 2},
        {"align_bottom", tell_direction, enough_boxes, "alignboxes_specific", 2},
        {"distribute_horizontally", tell_direction, enough_boxes, "distribute", 3},
        {"distribute_vertically", tell_direction, enough_boxes, "distribute", 3},
        {"fixwidth", fit_to_text, enough_boxes, "fixwidth", 1},
        {"scaleobjects", scale<BoxScalingComponent::SCALE_BOXES>, can_scale, nullptr, 1},
        {"scalespacing", scale<BoxScalingComponent::SCALE_SPACING>, can_scale, nullptr, 2},
        {"openspace", scale<BoxScalingComponent::OPEN_SPACE>, can_scale},

        {"encapsulate", tell_boxes, enough_boxes, "encapsulate", 1},
        {"deencapsulate", tell_boxes, can_unpack, "deencapsulate", 1},

        {"boxgroup_create", tell_boxes, enough_boxes, "boxgroup_create", 2},
        {"boxgroup_delete", tell_boxes, has_grouped_box, "boxgroup_delete", 1},
        {"boxgroup_append", tell_boxes, has_grouped_box, "boxgroup_append", 2},
        {"boxgroup_remove", tell_boxes, has_grouped_box, "boxgroup_remove", 1},

        {"bfront", tell_boxes, enough_boxes, "bringtofront", 1},
        {"forward", tell_boxes, enough_boxes, "bringforward", 1},
        {"backward", tell_boxes, enough_boxes, "sendbackward", 1},
        {"back", tell_boxes, enough_boxes, "sendtoback", 1},
        {"includebg", tell_boxes, would_change<"background", true>, "includebg", 1},
        {"excludebg", tell_boxes, would_change<"background", false>, "excludebg", 1},
        {"lockbackground", lock_background, can_lock_background},

        {"route", tell_cords, enough_cords, "route", 1},
        {"removesegment", remove_corner, has_corner, "route", 1},
        {"addwiretap_watch", watch_cords<WIRETAP_WATCH>, has_watchable_cord, "setattr", 1},
        {"addwiretap_print", watch_cords<WIRETAP_WATCH | WIRETAP_PRINT>, has_watchable_cord,
         "setattr", 1},
        {"addwiretap_break", watch_cords<WIRETAP_BREAK>, has_watchable_cord, "setattr", 1},
        {"disablewiretap", disable_watchpoints, any_cord<has_enabled_watchpoint>},
        {"removewiretap", watch_cords<0>, any_cord<is_watched>},
        {"lineupconnections", straighten_cords, can_straighten, "alignboxes", 2},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
