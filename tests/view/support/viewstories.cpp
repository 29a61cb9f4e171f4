/*
 * Runs a story, a text file with one step a line, against a patcher in a real window, and writes
 * below each step what it changed. tell() reads the steps, act() carries one out, and report()
 * waits for calm and compares the patcher, view, commands and visible components with what the
 * step before left. The whole text is then compared with the stored one. The fields view, p and
 * document say where steps work, and work_in() moves them to another window together with the
 * listener and the repaint recorder. Steps can destroy windows, so these pointers are checked
 * before they are used again.
 */
#include "tests/view/support/viewstories.h"

#include "app/typedkeys.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/painted/repaints.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "ui/viewers/wiretap.h"
#include "ui/windows/jclue.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/magnifier/magnifier.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jpatchercontroller.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <fstream>
#include <set>
#include <sstream>

using json_value = nlohmann::ordered_json;

// Hears what of the canvas is to be painted, and lets it paint as ever.
class ViewStoryTest::Repaints : public juce::CachedComponentImage {
public:
    // The list belongs to the test and is held by reference, so it has to outlive this object; a
    // new recorder after a change of window goes on adding to the same list.
    Repaints(juce::Component& component, juce::RectangleList<int>& areas)
        : shown(component), all(areas) {}

    void paint(juce::Graphics& g) override { shown.paintEntireComponent(g, false); }
    bool invalidateAll() override { return invalidate(shown.getLocalBounds()); }
    bool invalidate(const juce::Rectangle<int>& area) override {
        // Clipped to the component, so that a request reaching beyond its edge isn't told as
        // painted there.
        all.add(area.getIntersection(shown.getLocalBounds()));
        // With true the framework goes on to repaint as usual; false would end the request here
        // and the window would keep its old pixels.
        return true;
    }
    void releaseResources() override {}

private:
    juce::Component& shown;
    juce::RectangleList<int>& all;
};

void ViewStoryTest::SetUp() {
    ViewTest::SetUp();
    start_objects();
    itm_initclass();
    global_eventnotifier_init(); // mapped keys
    for (const char* const name : {"slider", "number", "message", "comment", "toggle"})
        load_external(name);
    // Kept so that TearDown can put it back, as g_upcalls is global. The replacement answers with
    // the key itself, so the stories read the same in whatever language the machine uses.
    lookup = g_upcalls.localize_lookupstring;
    g_upcalls.localize_lookupstring = [](symbol*, symbol* element, const char** text) {
        *text = element->name;
        return 0L;
    };
}

void ViewStoryTest::TearDown() {
    // Comes first, while the objects and upcalls the document relies on still stand, and takes the
    // listener and recorder off before the patcher is freed.
    close();
    reference.reset();
    g_msg_debug_tracing = 0;
    g_upcalls.localize_lookupstring = lookup;
    ViewTest::TearDown();
}

// --- What there is

// "a.hidden", "a:0-b:1.color", "in/a.text" for what is in the patcher of the box "in".
static void flatten(const json_value& patcher, const std::string& in,
                    std::map<std::string, std::string>& all) {
    // Turns the nested record into one flat map, so that two states can be compared key by key. A
    // box {"id": "a", "hidden": 1} gives "a.hidden" with the value "1", and "boxes" with the value
    // "a". Values are kept as JSON text, so strings keep their quotes.
    for (const auto& [key, value] : patcher.items()) {
        if (key != "boxes" && key != "lines") {
            if (key != "appversion" && key != "rect")
                all[in + "patcher." + key] = value.dump();
            continue;
        }
        std::string order;
        for (const json_value& each : value) {
            const json_value& record = each.begin().value(); // of a "box" or a "patchline"
            // An end is stored as a pair of id and index: ["a", 0] becomes "a:0". A cord from
            // there to ["b", 1] is then "a:0-b:1", the same name that name_of gives the living
            // cord.
            const auto end = [&](const char* name) {
                return record[name][0].get<std::string>() + ":" + record[name][1].dump();
            };
            const std::string name =
                key == "boxes" ? record.value("id", "") : end("source") + "-" + end("destination");
            order += (order.empty() ? "" : " ") + name;
            for (const auto& [attribute, setting] : record.items())
                if (attribute == "patcher")
                    flatten(setting, in + name + "/", all);
                else if (attribute != "id" && attribute != "source" && attribute != "destination")
                    all[in + name + "." + attribute] = setting.dump();
        }
        // The order is an entry of its own, so a box brought to the front shows as a change even
        // when none of its attributes differ.
        all[in + key] = order;
    }
}

std::string ViewStoryTest::name_of(void* x) const {
    if (object_classname(x) != "jpatchline"_sym)
        return jbox_get_id(x) ? jbox_get_id(x)->name : "?";
    // An end that isn't connected leaves its id out, so a cord still being drawn from "a" has a
    // name such as "a:0-:0".
    const auto* const line = (_jpatchline*)x;
    return (line->box1 ? std::string(line->box1->id->name) : "") + ":" +
           std::to_string(line->outletnum) + "-" +
           (line->box2 ? std::string(line->box2->id->name) : "") + ":" +
           std::to_string(line->inletnum);
}

void* ViewStoryTest::named(const std::string& name) const {
    if (name == "patcher")
        return p;
    // Cords are compared by their full names before boxes are looked up. Both are sought in the
    // patcher in which the steps now work, not in the whole document.
    for (void* line = jpatcher_get_firstline(p); line; line = jpatchline_get_nextline(line))
        if (name_of(line) == name)
            return line;
    return jpatcher_getboxfromid(p, gensym(name.c_str()));
}

// Objects that are no boxes and cords have no names.
std::string ViewStoryTest::text_of(void* x, symbol* attribute) const {
    long count = 0;
    atom* atoms = nullptr;
    // The attribute call allocates the atoms, and they are freed below once the text is made.
    object_attr_getvalueof(x, attribute, &count, &atoms);
    std::string text;
    // The attributes whose objects are known to be boxes or cords. name_of takes whatever isn't a
    // cord for a box, so an object from another attribute must not get there; it is left blank.
    const bool named = attribute == "selectedboxes"_sym || attribute == "selectedlines"_sym ||
                       attribute == "editbox"_sym || attribute == "fonttarget"_sym;
    for (long i = 0; i < count; ++i) {
        std::string one = describe(1, atoms + i).substr(1);
        if (atoms[i].type == ATYPE_OBJ)
            one = !named || !atom_getobj(atoms + i) ? "" : name_of(atom_getobj(atoms + i));
        text += (text.empty() ? "" : " ") + one;
    }
    sysmem_freeptr(atoms);
    return text;
}

static const std::vector<symbol*>& commands() {
    // Read and parsed once, at the first call; the path is relative, so the tests have to run in
    // the folder that holds resources.
    static const std::vector<symbol*> all = [] {
        std::ifstream file("resources/interfaces/zubinterface.json");
        const json_value interface = json_value::parse(file);
        std::vector<symbol*> names;
        for (const json_value& each : interface["interface"]["commands"])
            if (const std::string name = each.value("message", "");
                !name.starts_with("add_")) // whose classes may lie anywhere on the disk
                names.push_back(gensym(name.c_str()));
        return names;
    }();
    return all;
}

// "in/window2.selectedboxes" of those in which nothing is done now.
void ViewStoryTest::add_other_windows(_jpatcher* shown, const std::string& in,
                                      flatrecord& all) const {
    // Numbers go to the windows other than the current one, in the order of the patcher's list.
    // They can therefore shift when work moves to another window, and a view without a frame takes
    // none.
    int number = 0;
    for (linklistelem* e = shown->views ? shown->views->head : nullptr; e; e = e->next) {
        auto* const other = (_patcherview*)e->thing;
        if (!other->frame || other == view)
            continue;
        ++number;
        for (symbol* const name :
             {"title"_sym, "locked"_sym, "presentation"_sym, "zoomfactor"_sym, "gridvisible"_sym,
              "selectedboxes"_sym, "selectedlines"_sym, "editbox"_sym, "windowrect"_sym})
            all[in + "window" + std::to_string(number) + "." + name->name] = text_of(other, name);
    }
    // Goes down into patchers held by boxes. Each level adds the box's id and a slash, so a second
    // window of the patcher in "in" gives keys like "in/window1.title".
    for (void* box = jpatcher_get_firstobject(shown); box; box = jbox_get_nextobject(box))
        if (void* const held = jbox_get_object((_jbox*)box); jpatcher_is_patcher(held))
            add_other_windows((_jpatcher*)held, in + ((_jbox*)box)->id->name + "/", all);
}

// Gathers everything that report compares into one map: the saved record, the attributes of the
// view, undo, focus, commands, other windows and the cursor. It is taken from the whole document,
// but the view's part from the current window alone.
ViewStoryTest::flatrecord ViewStoryTest::state() const {
    _dictionary* const d = dictionary_new();
    jpatcher_appendtodictionary(document, d);
    const std::string text = json(d);
    object_free(d);
    flatrecord all;
    flatten(json_value::parse(text)["patcher"], "", all);
    // A key "in/patcher.x" is looked up in the usual entries as "patcher.x" and dropped when the
    // values agree. Entries of the outermost patcher have no slash before "patcher." and stay, as
    // report starts from the usual ones anyway. During the very first call the usual entries are
    // still empty and nothing is dropped.
    std::erase_if(all, [this](const auto& each) { // what every patcher has, of those in boxes
        const size_t inside = each.first.rfind("/patcher.");
        const auto known =
            inside == each.first.npos ? usual.end() : usual.find(each.first.substr(inside + 1));
        return known != usual.end() && known->second == each.second;
    });
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(view, &count, &names);
    for (long i = 0; i < count; ++i)
        if (names[i] != "active"_sym) // as the display likes
            all[names[i]->name] = text_of(view, names[i]);
    sysmem_freeptr(names);
    void* const controller = jpatcher_get_controller(p);
    all["undo"] = jpatchercontroller_topundoname(controller);
    all["redo"] = jpatchercontroller_topredoname(controller);
    PatcherComponent& canvas = *view->canvas;
    all["focus"] = canvas.getFocusBox() ? name_of(canvas.getFocusBox()) : "";
    for (symbol* const name : commands()) {
        method command;
        // A nonzero answer means the view has no such command, so it gets no entry at all, unlike
        // a disabled one, whose entry is blank.
        if (object_getcommand(view, name, &command))
            continue;
        long on = 0;
        const bool can = object_commandenabled(view, name) != 0;
        jmenu_command_getstate(name, &on);
        // The blank in these keys is what report uses to gather them into one line, so keys that
        // should be told singly must not contain one.
        all[std::string("can ") + name->name] = can ? "1" : "";
        all[std::string("ticks ") + name->name] = on ? "1" : "";
    }
    add_other_windows(document, "", all);
    add_state(all);
    juce::MouseCursor cursor = canvas.getContentComponent().getMouseCursor();
    // A cursor that equals none of the standard ones leaves no entry.
    for (int i = 0; i < juce::MouseCursor::NumStandardCursorTypes; ++i)
        if (cursor == (juce::MouseCursor::StandardCursorType)i)
            all["cursor"] = std::to_string(i);
    return all;
}

// --- What came of it

// What the last step brought about has come, and nothing moves any more.
void ViewStoryTest::settle() {
    for (int i = 0; i < 10; ++i) { // so many frames a dropped cord takes to go
        pass_time(35);
        sched_dequeue();
    }
    Tinges& tinges = view->canvas->getTinges(); // how far one has faded is a matter of speed
    // Sets the names 1 to 99 to the end of their fade at once.
    for (long name = 1; name < 100; ++name)
        tinges.fade(name, 1);
    const auto leave_boxes = [this] { // or their button appears where the machine is slow
        if (!resting)
            view->canvas->offerInspectorButton(nullptr);
    };
    leave_boxes();
    // Waits until three rounds in a row show no animation, timer or new repaint; one busy round
    // starts the count again. At most 1000 rounds of 5 milliseconds pass, about five seconds, so
    // something that never stops moving delays the test but doesn't hang it.
    for (int i = 0, calm = 0; i < 1000 && calm < 3; ++i) {
        // A changed number of rectangles in the list counts as movement, except while text is
        // edited, when the caret would keep it from ever being calm.
        const int before = repainted.getNumRectangles();
        juce::MessageManager::getInstance()->runDispatchLoopUntil(5);
        pass_time(5);
        sched_dequeue(); // what a message has put off belongs to this step, too
        leave_boxes();   // those that move come under the mouse
        const bool moves = juce::Desktop::getInstance().getAnimator().isAnimating() ||
                           ((juce::Timer&)tinges).isTimerRunning() ||
                           ((juce::Timer&)view->canvas->getViewport()).isTimerRunning() ||
                           (before != repainted.getNumRectangles() && !view->editbox);
        calm = moves ? 0 : calm + 1;
    }
}

static std::vector<juce::String> gone(const std::vector<juce::String>& from,
                                      const std::vector<juce::String>& in) {
    // A multiset, as equal lines count: from {A, A, B} and in {A} give {A, B}. report calls this
    // both ways, once for lines that went and once for those that came.
    std::multiset<juce::String> there(in.begin(), in.end());
    std::vector<juce::String> all;
    for (const juce::String& each : from)
        if (const auto found = there.find(each); found != there.end())
            there.erase(found);
        else
            all.push_back(each);
    return all;
}

// Only of patchers' own windows: others tell their components a little later.
static bool s_findsstale, s_comparespixels;

// Ends a step: makes sure there is a window, waits for calm, then tells the messages,
// notifications, changes of state, changes of looks and painted area, in this order. What it
// compares with is replaced on the way, so a second call without a step between starts from the
// first one's results.
void ViewStoryTest::report() {
    look_after_windows();
    settle();
    look_after_windows(); // some close a little later
    // A choice still waiting here was never taken by await_menu, so the step opened nothing modal.
    // Taking it away also ends the polling there.
    if (std::exchange(choice, {}))
        say("no menu");
    ((jpatchercontroller*)jpatcher_get_controller(p))->endtime = -1e9; // the next is another step
    std::istringstream messages(heard() + "\n" + posted());
    for (std::string each; std::getline(messages, each);)
        if (!each.empty() && tells(each))
            say("heard " + each);
    std::string names;
    // The counts are left out and the names come sorted, so it doesn't matter how often or in
    // which order the notifications came.
    for (const auto& each : std::exchange(told, {}))
        names += " " + each.first;
    if (!names.empty())
        say("told" + names);
    // state() is worked out before the exchange, so before holds the former state and last the new
    // one.
    const flatrecord before = std::exchange(last, state());
    std::map<std::string, std::string> switches; // "can" and all names
    std::set<std::string> keys;
    // The keys of both states are needed: one that exists just in the former state is how
    // something deleted is noticed.
    for (const flatrecord* const each : {&before, (const flatrecord*)&last})
        for (const auto& entry : *each)
            keys.insert(entry.first);
    for (const std::string& key : keys) {
        const flatrecord::const_iterator was = before.find(key), is = last.find(key);
        const std::string old = was == before.end() ? "" : was->second,
                          now = is == last.end() ? "" : is->second;
        const size_t blank = key.find(' ');
        if (old == now)
            continue;
        // Collects the commands: "can cut" and "can paste" turning on become the one line "can cut
        // paste", and turning off "can no longer cut paste".
        if (blank != key.npos)
            switches[key.substr(0, blank) + (now.empty() ? " no longer" : "")] += key.substr(blank);
        else if (is == last.end())
            say(key + " is gone");
        else
            say(key + ": " + now);
    }
    for (const auto& [what, all] : switches)
        say(what + all);
    juce::Component* const shown = find(watched);
    std::vector<ShownComponent> parts = shown ? shown_in(*shown) : std::vector<ShownComponent>();
    // Without earlier looks, as after "watch" or in a new window, there is nothing that could have
    // stayed unpainted.
    if (shown && s_findsstale && !looks.empty() && !isNew)
        mark_stale(*shown, parts);
    const juce::Rectangle<int> stale_area = shown && s_comparespixels && shown->isShowing()
                                                ? stale_pixels(*shown)
                                                : juce::Rectangle<int>();
    if (shown)
        have_seen(*shown, parts);
    std::vector<juce::String> lines;
    std::set<juce::String> stale;
    for (const ShownComponent& each : parts) {
        const juce::String line = each.line.trimStart();
        // The last word of the calendar's line depends on the day, so it is cut off before lines
        // are compared or stored.
        const bool tellsDay = line.startsWith("ToolbarCalendarComponent");
        lines.push_back(tellsDay ? line.upToLastOccurrenceOf(" ", false, false) : line);
        if (each.isStale)
            stale.insert(lines.back());
    }
    for (const juce::String& each : gone(looks, lines))
        say(("- " + each).toStdString());
    for (const juce::String& each : gone(lines, looks))
        say(("+ " + each + (stale.contains(each) ? " not painted anew" : "")).toStdString());
    looks = lines;
    if (!stale_area.isEmpty())
        say("still looks as before " + stale_area.toString().toStdString());
    // The first report after open leaves the area out, since a new window paints itself whole.
    const juce::Rectangle<int> area =
        std::exchange(isNew, false) ? juce::Rectangle<int>() : repainted.getBounds();
    if (!area.isEmpty() && !view->editbox) // where a caret blinks
        say("painted " + area.toString().toStdString());
    repainted.clear();
}

// By its class, or its title when it is a window. The patcher's own window comes first.
juce::Component* ViewStoryTest::find(const juce::String& words) const {
    std::vector<juce::Component*> all = shown_windows();
    // Stable, so the other windows keep their order behind the patcher's own. A class found in
    // whichever window wins over a title, because titles are tried in a second pass.
    std::ranges::stable_partition(all, [this](const auto* each) { return each == &window(); });
    for (juce::Component* const each : all)
        if (juce::Component* const part = find_kind(*each, words))
            return part;
    for (juce::Component* const each : all)
        if (each->getName() == words)
            return each;
    return nullptr;
}

// --- What is done

juce::Component& ViewStoryTest::window() const { // also while another tab is in front
    return *view->frame->getTopLevelComponent();
}

void ViewStoryTest::close() {
    // The listener and the recorder go before the patcher, as both are tied to the view that is
    // freed with it.
    listener.reset();
    if (is_there(view))
        view->canvas->getContentComponent().setCachedComponentImage(nullptr);
    // A step may have freed the document already. Looking it up by id tells this without touching
    // the old pointer.
    if (document && jpatcher_frompatcherid(documentid) == document)
        object_free(document);
    document = p = nullptr;
    view = nullptr;
}

// The view may be long gone, so its pointer is only compared, never followed. The patcher is
// checked by its id first, because its list of views can't be read once it is freed.
bool ViewStoryTest::is_there(const _patcherview* shown) const {
    return shown && p && jpatcher_frompatcherid(patcherid) == p && p->views &&
           linklist_objptr2index(p->views, (void*)shown) >= 0;
}

void ViewStoryTest::work_in(_patcherview* other) {
    // Takes listener and recorder off the former view if that still exists, then puts new ones on
    // the other, so notifications and repaints are told of one window at a time.
    listener.reset();
    if (is_there(view))
        view->canvas->getContentComponent().setCachedComponentImage(nullptr);
    view = other;
    p = other->patcher;
    patcherid = jpatcher_patcherid(p);
    juce::Component& content = view->canvas->getContentComponent();
    content.setCachedComponentImage(new Repaints(content, repainted)); // which owns it
    listener = std::make_unique<Listener>([this](symbol* message, void*, void* data) {
        // A changed attribute is counted under its own name, such as "zoomfactor", and other
        // notifications under the name of the message.
        const bool attribute = message == "attr_modified"_sym && data;
        ++told[attribute ? ((symbol*)object_method(data, "getname"_sym))->name : message->name];
    });
    listener->attach(view);
    object_method(view->holder, "bringtofront"_sym);
    // Keys are sent to the window's peer and go on to whatever has the focus, so steps have to
    // wait until the display has really given it.
    EXPECT_TRUE(wait_until([this] { return window().getPeer()->isFocused(); }));
    view->canvas->grabKeyboardFocus();
}

// A step may close the window, or delete the subpatcher, in which it was done.
void ViewStoryTest::look_after_windows() {
    if (is_there(view))
        return;
    // Without the document there is no window to fall back to. The assertion leaves just this
    // function, but marks the test as failed.
    ASSERT_EQ(jpatcher_frompatcherid(documentid), document) << "nothing is open any more";
    say("outside again");
    object_method(document, "vis"_sym);
    work_in((_patcherview*)jpatcher_get_firstview(document));
}

void ViewStoryTest::open(const std::string& json) {
    if (is_there(view)) // or the next window finds the mouse over its boxes, sooner or later
        send_mouse({5000, 5000}, {0});
    close();
    // Both are emptied after close, so what the old patcher said on its way out isn't told of the
    // new one.
    heard();
    posted();
    document = new_patcher(json.c_str());
    documentid = jpatcher_patcherid(document);
    object_method(document, "vis"_sym);
    auto* const first = (_patcherview*)jpatcher_get_firstview(document);
    ASSERT_TRUE(first && first->canvas);
    work_in(first);
    patcherview_set_locked(view, 0);
    settle();
    // The comparison starts from an empty patcher, so the first report names just what is special
    // about this one. With the looks cleared, it lists every visible line of the watched part as
    // new.
    last = usual;
    looks.clear();
    isNew = true;
    told.clear();
    repainted.clear();
}

void ViewStoryTest::send_mouse(juce::Point<int> onScreen, const std::vector<int>& states) {
    // Ahead of the clock, to which the framework compares: see tests/ui/support/hand.h.
    static juce::int64 now = juce::Time::currentTimeMillis() + 3'600'000;
    // The peer of whatever lies under the point gets the events. Where there is nothing, as at
    // 5000, 5000, the patcher's window gets them, which moves the mouse off its parts.
    juce::Component* const over = juce::Desktop::getInstance().findComponentAt(onScreen);
    juce::ComponentPeer* const peer = (over ? *over : window()).getPeer();
    now += 1000; // no double click
    // States follow one another by 20 milliseconds. Nothing, left, nothing, left, nothing thus
    // puts the two presses 40 apart, a double click, while the added second keeps separate calls
    // from becoming one.
    for (const int each : states) {
        // An event can close the window, and the rest of the states then have nowhere to go.
        if (!juce::ComponentPeer::isValidPeer(peer))
            return;
        juce::ModifierKeys::currentModifiers = juce::ModifierKeys(each);
        peer->handleMouseEvent(juce::MouseInputSource::mouse,
                               peer->globalToLocal(onScreen.toFloat()), juce::ModifierKeys(each), 0,
                               0, now += 20);
        // While a button is held: else the display's pointer, which a new window may find below
        // itself a little later, would count as a release.
        juce::ModifierKeys::currentModifiers = juce::ModifierKeys(each).withOnlyMouseButtons();
    }
}

// Turns a word into the button states that send_mouse plays. "press" and "drag" send the button
// held and leave it down; "release", "move" and "rest" send no button. So a drag is told in steps:
// press, drag, release.
void ViewStoryTest::use_mouse(const std::string& how, double x, double y, const std::string& keys,
                              const juce::Component* in) {
    using Keys = juce::ModifierKeys;
    const auto has = [&keys](const char* key) { return keys.find(key) != keys.npos; };
    const int held = (has("shift") ? Keys::shiftModifier : 0) |
                     (has("ctrl") ? Keys::ctrlModifier : 0) | (has("alt") ? Keys::altModifier : 0);
    const int button = held | (has("right")    ? Keys::rightButtonModifier
                               : has("middle") ? Keys::middleButtonModifier
                                               : Keys::leftButtonModifier);
    // Clicks start with a state without buttons, so the mouse has arrived before it presses:
    // "click" with "shift right" sends shift, shift and the right button, then shift again.
    std::vector<int> states{held};
    if (how == "press" || how == "drag")
        states = {button};
    else if (how == "click")
        states = has("double") ? std::vector{held, button, held, button, held}
                               : std::vector{held, button, held};
    // Steps on a part of the window leave this as it was, so the inspector button that "rest"
    // brought up can itself be clicked.
    if (!in)
        resting = how == "rest";
    const juce::Point<int> place((int)x, (int)y);
    // Places in a part are whole pixels of that part; those on the canvas are canvas units and
    // follow zoom and scrolling.
    send_mouse(in ? in->localPointToGlobal(place) : view->canvas->canvasToScreen(x, y), states);
}

void ViewStoryTest::turn_wheel(juce::Point<int> onScreen, const std::string& how) {
    std::istringstream words(how);
    // The words are two distances and perhaps one key: "0 -0.5 ctrl" turns by -0.5 vertically with
    // ctrl held. Missing numbers count as 0, and a second key is ignored.
    float across = 0, down = 0;
    std::string keys;
    words >> across >> down >> keys;
    juce::Component* const over = juce::Desktop::getInstance().findComponentAt(onScreen);
    juce::ComponentPeer* const peer = (over ? *over : window()).getPeer();
    juce::ModifierKeys::currentModifiers = keys == "ctrl"    ? juce::ModifierKeys::ctrlModifier
                                           : keys == "shift" ? juce::ModifierKeys::shiftModifier
                                                             : juce::ModifierKeys();
    peer->handleMouseWheel(juce::MouseInputSource::mouse, peer->globalToLocal(onScreen.toFloat()),
                           juce::Time::currentTimeMillis(), {across, down, false, false, false});
    juce::ModifierKeys::currentModifiers = {};
}

// Some parts ask where the display's own pointer is.
static void move_pointer(juce::Point<int> onScreen) {
    juce::Desktop::setMousePosition(onScreen);
    // The system reports the pointer's move a little later, so this waits until the framework
    // finds the same component under the mouse as at the point.
    EXPECT_TRUE(wait_until([=] {
        const juce::MouseInputSource mouse = juce::Desktop::getInstance().getMainMouseSource();
        return mouse.getComponentUnderMouse() ==
               juce::Desktop::getInstance().findComponentAt(onScreen);
    }));
}

void ViewStoryTest::press_key(const juce::KeyPress& key) {
    // Set for the length of the key press, for code that asks for the current modifiers instead of
    // looking at the key, and cleared so that they don't stick to the next step.
    juce::ModifierKeys::currentModifiers = key.getModifiers();
    window().getPeer()->handleKeyPress(key);
    window().getPeer()->handleKeyUpOrDown(false);
    juce::ModifierKeys::currentModifiers = {};
}

// "@a" is the box itself. What only code can send gets up to three whole numbers, names or boxes.
void ViewStoryTest::send(void* x, const std::string& message, How how) {
    // The first atom is the name of the message and the rest are its arguments. "hidden 1" sent as
    // an attribute sets hidden to 1 if the object has such an attribute, and is sent as a message
    // if it doesn't; a nonzero answer to the setting is told as "refused".
    std::vector<atom> atoms = atoms_from_text(message);
    for (atom& each : atoms)
        if (each.type == ATYPE_SYM && each.value.as_sym->name[0] == '@')
            atom_setobj(&each, named(each.value.as_sym->name + 1));
    symbol* const name = atom_getsym(atoms.data());
    atom answer{};
    if (how == asCode) {
        // Room for the name and three arguments: missing ones are zero and further ones are cut
        // off. Names are passed as plain text pointers here, not as symbols.
        atoms.resize(4);
        const auto value = [&](size_t i) {
            return atoms[i].type == ATYPE_SYM ? (void*)atoms[i].value.as_sym->name
                                              : (void*)atoms[i].value.as_long;
        };
        object_method(x, name, value(1), value(2), value(3));
    } else if (how == asMessage || !object_attr_get(x, name))
        object_method_typed(x, name, (long)atoms.size() - 1, atoms.data() + 1, &answer);
    else if (object_attr_setvalueof(x, name, (long)atoms.size() - 1, atoms.data() + 1))
        say("refused");
}

static void say_lines(juce::Component& window, const std::function<void(const std::string&)>& say) {
    for (const ShownComponent& each : shown_in(window))
        say("  " + each.line.toStdString());
}

// How a part takes the mouse and the keys, and what the display knows of its window.
static std::string nature_of(juce::Component& c) {
    bool itself = false, parts = false;
    c.getInterceptsMouseClicks(itself, parts);
    std::string all = (kind_of(c) + " " + c.getBounds().toString()).toStdString();
    const std::pair<bool, const char*> facts[] = {
        {itself, " clicks"},
        {parts, " clicks in it"},
        {c.getWantsKeyboardFocus(), " keys"},
        {c.getMouseClickGrabsKeyboardFocus(), " clicks bring keys"},
        {c.isOpaque(), " opaque"},
        {c.isAlwaysOnTop(), " on top"},
    };
    for (const auto& [is, said] : facts)
        all += is ? said : "";
    const juce::MouseCursor cursor = c.getMouseCursor();
    for (int i = 0; i < juce::MouseCursor::NumStandardCursorTypes; ++i)
        if (cursor == (juce::MouseCursor::StandardCursorType)i)
            all += " cursor " + std::to_string(i);
    // The style flags are asked for just when the component is itself a window on the desktop, as
    // others share the peer of their window.
    return c.isOnDesktop() ? all + " window " + std::to_string(c.getPeer()->getStyleFlags()) : all;
}

// What is shown beside the window of the patcher.
void ViewStoryTest::say_window() {
    // Asked anew at each call, because the window may open while the wait is running.
    const auto others = [this] {
        std::vector<juce::Component*> all = shown_windows();
        std::erase(all, &window());
        return all;
    };
    EXPECT_TRUE(wait_until([&] { return !others().empty(); }));
    for (juce::Component* const each : others())
        say_lines(*each, [this](const std::string& line) { say(line); });
}

// Says what the next menu offers, and chooses from it.
void ViewStoryTest::await_menu() {
    // Menus run a loop of their own inside the step that opens them, so the choice is made from a
    // timer set beforehand. It sets itself again every millisecond until something modal is open
    // or report has taken the choice away.
    juce::Timer::callAfterDelay(1, [this] {
        if (!choice)
            return; // none opened
        juce::Component* const open = juce::Component::getCurrentlyModalComponent();
        if (!open)
            return await_menu();
        say("menu");
        say_lines(*open, [this](const std::string& line) { say(line); });
        // Taken before choosing, so that report doesn't say "no menu" of a menu that did open.
        const juce::String wanted = *std::exchange(choice, {});
        if (choose_from(*open, wanted))
            return;
        // An empty choice is a way to look at a menu and leave it, so it isn't told as a failure.
        if (wanted.isNotEmpty())
            say("can't be chosen");
        // What is open may be a dialog and no popup menu; it is then closed with the result 0.
        if (!juce::PopupMenu::dismissAllActiveMenus())
            open->exitModalState(0);
    });
}

bool ViewStoryTest::choose_from(juce::Component& open, const juce::String& wanted) {
    // Menu entries are pressed through their accessibility action. Without such an entry a button
    // with that text is tried, though never for an empty text.
    juce::AccessibilityHandler* const entry = find_entry(open, wanted.toStdString());
    return entry ? entry->getActions().invoke(juce::AccessibilityActionType::press)
                 : wanted.isNotEmpty() && press_button(wanted.toStdString(), &open);
}

// The first word is the verb and the rest, without leading blanks, its argument. Branches that
// return skip the report: "choose" because its effect belongs to the next step, "window" and
// "nature" because they just tell.
void ViewStoryTest::act(const std::string& line) {
    std::istringstream words(line);
    std::string verb, rest;
    words >> verb;
    std::getline(words >> std::ws, rest);
    std::istringstream more(rest);
    if (verb == "patcher") {
        // The record is kept so that "again" can open the same patcher.
        open(record = rest);
    } else if (verb == "choose") {
        choice = juce::String(rest).unquoted();
        juce::Desktop::setMousePosition({5000, 5000}); // menus follow the display's own pointer
        return await_menu();
    } else if (verb == "watch") {
        watched = rest;
        looks.clear();
    } else if (verb == "key") {
        // A single character is a key as typed: "a" has the key code of A and the text a. Longer
        // words are names for JUCE to parse, with modifiers if there are any.
        press_key(rest.size() == 1 ? juce::KeyPress(juce::CharacterFunctions::toUpperCase(
                                                        (juce::juce_wchar)rest[0]),
                                                    {}, (juce::juce_wchar)rest[0])
                                   : juce::KeyPress::createFromDescription(rest));
    } else if (verb == "type") {
        for (const char letter : juce::String(rest).unquoted().toStdString())
            press_key(juce::KeyPress(letter, {}, (juce::juce_wchar)letter));
    } else if (verb == "again") {
        // Opens the patcher afresh but compares with what was seen when it was first opened, so
        // the report is empty unless it opens differently this time.
        open(record);
        heard();
        last = opened;
        looks = openedlooks;
    } else if (verb == "do" || verb == "set" || verb == "call") {
        send(view, rest, verb == "do" ? asMessage : verb == "set" ? asAttribute : asCode);
    } else if (verb == "tell") {
        // The first word names the object and the rest is what it gets: "tell a hidden 1" sends
        // "hidden 1" to the box a.
        std::string name;
        more >> name;
        std::getline(more >> std::ws, rest);
        send(named(name), rest, asAttribute);
    } else if (verb == "document") {
        std::string name;
        more >> name;
        std::getline(more >> std::ws, rest);
        if (!reference)
            reference = std::make_unique<FileIndex>();
        reference->describe("box", name, rest);
    } else if (verb == "erase") {
        object_free(named(rest));
    } else if (verb == "on") {
        juce::Point<int> place;
        // The last quote ends the text, so it may contain others. In 'Save' right the quotes are
        // at 0 and 5, which leaves the four characters from 1 on, and the words behind say which
        // button and how.
        const size_t end = rest.rfind('\'');
        if (!find_text(rest.substr(1, end - 1), place))
            return say("isn't there");
        const int button = rest.ends_with("right") ? juce::ModifierKeys::rightButtonModifier
                                                   : juce::ModifierKeys::leftButtonModifier;
        send_mouse(place, rest.ends_with("double") ? std::vector{0, button, 0, button, 0}
                          : rest.ends_with("move") ? std::vector{0}
                                                   : std::vector{0, button, 0});
    } else if (verb == "prefer") {
        std::string name;
        long value = 0;
        more >> name >> value;
        preferences_setlong(name.c_str(), value);
    } else if (verb == "pause") {
        // Real time, during which the message loop runs. The step before wasn't reported, so the
        // report after the pause covers both.
        const juce::uint32 end =
            juce::Time::getMillisecondCounter() + (juce::uint32)std::stoi(rest);
        EXPECT_TRUE(wait_until([end] { return juce::Time::getMillisecondCounter() >= end; }));
    } else if (verb == "in") {
        std::string kind, how, keys;
        double x = 0, y = 0;
        more >> kind >> how >> x >> y;
        std::getline(more, keys);
        const juce::Component* const part = find(kind);
        if (!part)
            return say("isn't there");
        const juce::Point<int> onScreen =
            part->localPointToGlobal(juce::Point<int>((int)x, (int)y));
        if (how == "point")
            move_pointer(onScreen);
        else if (how == "wheel")
            turn_wheel(onScreen, keys);
        else
            use_mouse(how, x, y, keys, part);
    } else if (verb == "away") {
        move_pointer({5000, 5000}); // the last corner
    } else if (verb == "trouble") {
        std::string name;
        more >> name;
        std::getline(more >> std::ws, rest);
        jpatcher_error_obtrusive(p, named(name), rest.c_str(), "Look", "patcher:title seen",
                                 nullptr);
    } else if (verb == "trace") {
        g_msg_debug_tracing = rest == "1";
        wiretap_redraw();
    } else if (verb == "clue") {
        jclue_show();
    } else if (verb == "inside") {
        long index = 0;
        void* const box = named(rest);
        void* const inner =
            box ? object_subpatcher(jbox_get_object((_jbox*)box), &index, nullptr) : nullptr;
        if (!inner)
            return say("isn't there");
        object_method(inner, "vis"_sym);
        // Asks for the framed view, since a subpatcher may also have views without a window of
        // their own.
        work_in((_patcherview*)jpatcher_getview((_jpatcher*)inner, GETVIEW_FRAMED));
    } else if (verb == "beside") {
        atom patcher;
        atom_setobj(&patcher, p);
        // A second view of the same patcher: p stays as it is, and the former window is from now
        // on told as one of the others.
        void* const other = object_new_typed("nobox"_sym, "patcherview"_sym, 1, &patcher);
        object_method(other, "vis"_sym);
        work_in((_patcherview*)other);
    } else if (verb == "outside") {
        work_in((_patcherview*)jpatcher_get_firstview(document));
    } else if (verb == "magnify") {
        magnifier_toggle();
    } else if (verb == "window") {
        return say_window();
    } else if (verb == "nature") {
        juce::Component* const part = find(rest);
        return say(part ? nature_of(*part) : "isn't there");
    } else if (verb == "wheel") {
        double x = 0, y = 0;
        more >> x >> y;
        std::getline(more, rest);
        turn_wheel(view->canvas->canvasToScreen(x, y), rest);
    } else if (std::set<std::string>{"click", "press", "drag", "release", "move", "rest"}.contains(
                   verb)) {
        double x = 0, y = 0;
        std::string keys;
        more >> x >> y;
        std::getline(more, keys);
        use_mouse(verb, x, y, keys);
        if (verb == "rest") {
            // The button appears after the mouse has rested for a while. settle would take it away
            // again but for the flag that use_mouse sets for this verb.
            EXPECT_TRUE(wait_until([this] {
                return find_kind(*view->canvas, "InspectorButtonComponent") != nullptr;
            }));
        }
    } else if (!act_otherwise(verb, rest)) {
        ADD_FAILURE() << "no such word: " << line;
        return;
    }
    if (!pauses) // or how far it has come depends on the machine
        report();
    // Taken after the report, when last and looks describe the opened patcher; this is what
    // "again" compares with.
    if (verb == "patcher") {
        opened = last;
        openedlooks = looks;
    }
}

void ViewStoryTest::tell(const std::string& file) {
    // Which checks of the painting run depends on the story's folder, as both switches are set
    // anew for each file.
    s_comparespixels = file.starts_with("tests/view/");
    s_findsstale = s_comparespixels || file.starts_with("tests/browser/");
    read_interface();
    load_theme("default.zubtheme");
    juce::Desktop::setMousePosition({5000, 5000});
    open("{}"); // what every patcher has says nothing
    // Has to follow the opening of an empty patcher and come before the first step, since open and
    // state both measure against it.
    usual = state();
    std::vector<std::string> steps = lines_of(read_file(file));
    // Indented lines in the file are the results of an earlier run, so the stored text serves as
    // the script as well: they are dropped here and made anew.
    std::erase_if(steps, [](const std::string& line) { return line.starts_with(" "); });
    for (size_t i = 0; i < steps.size(); ++i) {
        result += steps[i] + "\n";
        // Looks one step ahead, because act has to know before its report whether a pause follows.
        pauses = i + 1 < steps.size() && steps[i + 1].starts_with("pause ");
        // Empty lines and those with # are copied to the result but not carried out, so comments
        // survive in the stored text.
        if (!steps[i].empty() && steps[i][0] != '#') {
            SCOPED_TRACE(steps[i].substr(0, 100));
            act(steps[i]);
        }
    }
    expect_stored(file, result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
