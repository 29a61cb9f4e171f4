// Random edits by hand: in a window, with its commands, the mouse, typed texts, the inspector, the
// Parameters window, mappings, the clipboard, the presentation and subpatchers. Whatever was done,
// each step of undo leads to the file that was there before, and each step of redo to the one that
// came after.
//
//     EDITS_SEED=5 EDITS_COUNT=3000 build/zub_tests --gtest_filter='HandEdits*'
//     EDITS_ONLY='inspect,mouse' tries only some kinds
#include "app/typedkeys.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/hub.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"
#include "parameters/windows/windows.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/check.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "tests/externals/support/externals.h"
#include "tests/ui/inspector/support/inspected.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "ui/inspector/tools.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <iostream>
#include <random>
#include <sstream>

namespace {

// The ids and names are used by the code below. run_everywhere finds the subpatcher by "g", and
// "level" is both the long name of slider "a" and a key in parameter_map, so map() has a mapping
// to take away from the start. Only "e" is in the presentation at first, so seen_boxes begins with
// that single box whenever the presentation is shown.
constexpr const char* document = R"({"rect": [100, 100, 900, 600], "boxes": [
    {"box": {"id": "a", "zubclass": "slider", "patching_rect": [20, 20, 20, 100],
        "parameter_enable": 1, "saved_attribute_attributes": {"valueof":
            {"parameter_longname": "level", "parameter_type": 0, "parameter_mmax": 100.0}}}},
    {"box": {"id": "b", "zubclass": "number", "patching_rect": [60, 20, 50, 22]}},
    {"box": {"id": "c", "zubclass": "toggle", "patching_rect": [130, 20, 24, 24],
        "parameter_enable": 1}},
    {"box": {"id": "d", "zubclass": "message", "text": "a rather long text that needs lines",
        "linecount": 3, "patching_rect": [20, 150, 62, 49]}},
    {"box": {"id": "e", "zubclass": "comment", "text": "what it is for", "patching_rect":
        [160, 20, 90, 20], "presentation": 1, "presentation_rect": [10, 10, 90, 20]}},
    {"box": {"id": "f", "zubclass": "newobj", "text": "t i b", "patching_rect": [160, 60, 60, 22]}},
    {"box": {"id": "g", "zubclass": "newobj", "text": "p verse", "patching_rect":
        [160, 100, 60, 22], "patcher": {"boxes": [
            {"box": {"id": "i", "zubclass": "inlet", "patching_rect": [20, 20, 30, 30]}},
            {"box": {"id": "j", "zubclass": "slider", "patching_rect": [20, 70, 20, 100],
                "parameter_enable": 1, "saved_attribute_attributes": {"valueof":
                    {"parameter_longname": "depth", "parameter_type": 1}}}},
            {"box": {"id": "k", "zubclass": "outlet", "patching_rect": [20, 200, 30, 30]}}],
            "lines": [{"patchline": {"source": ["i", 0], "destination": ["j", 0]}},
                {"patchline": {"source": ["j", 0], "destination": ["k", 0]}}]}}},
    {"box": {"id": "h", "zubclass": "preset", "patching_rect": [20, 230, 60, 40]}},
    {"box": {"id": "l", "zubclass": "attrui", "attr": "size", "patching_rect": [100, 230, 120, 22]}}],
    "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
        {"patchline": {"source": ["b", 0], "destination": ["f", 0]}},
        {"patchline": {"source": ["f", 0], "destination": ["g", 0], "midpoints": [169, 90, 190, 90]}},
        {"patchline": {"source": ["l", 0], "destination": ["a", 0]}}],
    "parameter_map": {"midi": {"level": {"srcname": "7.ctrl.0.chan.midi", "min": 0, "max": 100}}}})";

// Keeps one text of the whole document for each position on the undo stack. A round is either one
// edit, which try_edit draws and records, or a walk of undos or redos that compares the document
// with the stored texts. All chance comes from one generator, so a draw added or removed anywhere
// changes what a known seed does from there on.
class HandEdits : public InspectorTest {
protected:
    using edit = void (HandEdits::*)();
    // The name is what EDITS_ONLY is compared with and what a failure message shows. The function
    // takes no arguments: it draws what it needs itself and appends the details to doing.
    static const std::vector<std::pair<std::string, edit>> kinds;

    // The externals have to be loaded before the loop below looks up "attrui" by its class name.
    // Without a display nothing of this is set up, and the test itself returns early as well.
    void SetUp() override {
        InspectorTest::SetUp();
        if (!getenv("ZUB_TEST_ON_DISPLAY"))
            return;
        read_interface();
        global_eventnotifier_init();
        for (const char* const name : {"toggle", "flonum", "umenu", "attrui", "textbutton"})
            load_external(name);
        // What reaches a message through cords changes its text, and what reaches an "attrui" a
        // setting of the next box: that is played, not edited.
        for (const char* const receiver : {"message", "attrui"})
            for (const char* const name :
                 {"bang", "int", "float", "list", "anything", "set", "append", "prepend"})
                class_replacemethod(
                    class_findbyname("box"_sym, gensym(receiver)), (method) + [](void*) {}, name,
                    ATYPE_GIMME, 0);
    }

    // --- Chance

    std::mt19937 random;
    // Gives 0 to n - 1. For n of 0 or less the answer is 0 and nothing is drawn from the
    // generator.
    long below(long n) { return n > 0 ? long(random() % (unsigned long)n) : 0; }
    bool chance(int percent) { return below(100) < percent; }
    // The result refers into the given vector. One made from a braced list lives only until the
    // end of the statement, so the value has to be copied or used up there. An empty vector has no
    // element to give, so it must not be passed.
    template <class T> const T& one_of(const std::vector<T>& all) {
        return all[(size_t)below((long)all.size())];
    }
    std::vector<_jbox*> boxes() const {
        std::vector<_jbox*> all;
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            all.push_back((_jbox*)e->thing);
        return all;
    }
    // Follows the view's mode at the time of the call, and try_edit sets that mode anew before
    // each edit. In the presentation the result can be empty.
    std::vector<_jbox*> seen_boxes() const {
        std::vector<_jbox*> all = boxes();
        std::erase_if(all,
                      [this](const _jbox* b) { return shown->presentation && !b->presentation; });
        return all;
    }
    // Different ones, up to five.
    std::vector<void*> some_boxes() {
        const std::vector<_jbox*> seen = seen_boxes();
        std::vector<void*> all(seen.begin(), seen.end());
        std::shuffle(all.begin(), all.end(), random);
        // With 9 boxes and a draw of 3 this keeps 4 of the shuffled ones. With 2 boxes it keeps
        // both, and with none the result stays empty, which several callers test for.
        all.resize(std::min(all.size(), size_t(1 + below(5))));
        return all;
    }
    void select(const std::vector<void*>& things, const char* which = "selectedboxes") {
        std::vector<atom> atoms(things.size());
        for (size_t i = 0; i < things.size(); ++i)
            atom_setobj(&atoms[i], things[i]);
        // Both lists are emptied first, so that the next command works on these things alone and
        // not also on cords or boxes chosen by an earlier edit.
        for (const char* const each : {"selectedboxes", "selectedlines"})
            object_attr_setvalueof(shown, gensym(each), 0, nullptr);
        object_attr_setvalueof(shown, gensym(which), (long)atoms.size(), atoms.data());
    }

    // --- Edits

    bool run_command(const char* name) {
        atom result;
        // A command that is not enabled for the present selection is left out, and its name
        // doesn't get into doing. The answer tells add() whether there is anything to type into.
        if (!object_commandenabled(shown, gensym(name)))
            return false;
        doing += std::string(" ") + name;
        object_method_typed(shown, gensym(name), 0, nullptr, &result);
        return true;
    }
    void command() {
        static const std::vector<const char*> names = {"dup",
                                                       "clr",
                                                       "cut",
                                                       "setdefaults",
                                                       "hide",
                                                       "show",
                                                       "ignoreclick",
                                                       "respondtoclick",
                                                       "lineup",
                                                       "align_left",
                                                       "align_middle",
                                                       "distribute_horizontally",
                                                       "fixwidth",
                                                       "encapsulate",
                                                       "deencapsulate",
                                                       "addtopresentation",
                                                       "includebg",
                                                       "excludebg",
                                                       "bfront",
                                                       "removefrompresentation",
                                                       "forward",
                                                       "backward",
                                                       "back",
                                                       "distribute_vertically",
                                                       "align_right",
                                                       "align_bottom",
                                                       "encapsulate",
                                                       "boxgroup_create",
                                                       "copy",
                                                       "deencapsulate",
                                                       "boxgroup_delete",
                                                       "lineupconnections"};
        // "encapsulate" and "deencapsulate" are listed twice among the 32 entries, so each comes
        // up in 2 of 32 draws and the others in 1 of 32.
        const char* const name = one_of(names);
        select(some_boxes());
        // A random selection would seldom be a single box that holds a patcher, so one is looked
        // for. Each match replaces the selection before it, which leaves the last one selected;
        // without a match the random selection stays.
        if (!strcmp(name, "deencapsulate"))
            for (_jbox* const box : boxes())
                if (void* const held = jbox_get_object(box); jpatcher_is_patcher(held))
                    select({box});
        // Up to five boxes are selected, so starting from at least 8 leaves some for later edits.
        // The subpatcher starts with 3 boxes, so nothing is cleared or cut there by this command
        // until it has grown to 8.
        if ((!strcmp(name, "clr") || !strcmp(name, "cut")) && jpatcher_boxlist(p)->count < 8)
            return;
        // Copies add up over a long run. The limit of 40 keeps the document small, since its whole
        // text is written out and compared after the steps. clipboard, add and control stop at the
        // same number.
        if (!strcmp(name, "dup") && jpatcher_boxlist(p)->count > 40)
            return;
        run_command(name);
    }
    void cord_command() {
        std::vector<void*> lines;
        for (const linklistelem* e = jpatcher_linelist(p)->head; e; e = e->next)
            lines.push_back(e->thing);
        if (lines.empty())
            return;
        std::shuffle(lines.begin(), lines.end(), random);
        // One to three cords, or fewer if there aren't that many.
        lines.resize(std::min(lines.size(), size_t(1 + below(3))));
        select(lines, "selectedlines");
        run_command(one_of<const char*>({"clr", "lineup", "route", "hide"}));
    }
    void clipboard() {
        select(some_boxes());
        run_command("copy");
        if (jpatcher_boxlist(p)->count > 40)
            return;
        // Another selection is drawn between copying and pasting, so that "pastereplace" mostly
        // meets boxes other than the copied ones. When there are too many boxes the copy is still
        // made, and only the paste is left out.
        select(some_boxes());
        run_command(chance(60) ? "paste" : "pastereplace");
    }
    // Drags a box, a corner, a port, a cord or a frame.
    void mouse() {
        const std::vector<_jbox*> all = seen_boxes();
        if (all.empty())
            return;
        // Each call draws a box of its own, so the place where a drag starts and the places it is
        // led to usually belong to different boxes.
        const auto rect = [&] {
            _rect r{};
            jbox_get_rect_for_view(one_of(all), shown, &r);
            return r;
        };
        const _rect r = rect();
        // The points are the edges, the middle and 9 from the left, where a first port can be hit
        // at the top or bottom. For a box at 20, 20 that is 20 wide and 100 high they are x 20,
        // 29, 30 or 39 and y 20, 70 or 119. The 1 taken from width and height keeps the last ones
        // inside the box.
        const double across[] = {0, 9, r.width / 2, r.width - 1},
                     down[] = {0, r.height / 2, r.height - 1};
        using Keys = juce::ModifierKeys;
        // The three zeros leave 3 of 5 drags without a modifier key, and Shift and Alt get 1 of 5
        // each.
        const int keys = one_of<int>({0, 0, 0, Keys::shiftModifier, Keys::altModifier});
        double x = r.x + across[below(4)], y = r.y + down[below(3)];
        if (chance(60))
            select(some_boxes());
        doing += " from " + std::to_string(x) + " " + std::to_string(y) + " keys " +
                 std::to_string(keys);
        move(shown, x, y);
        press(shown, x, y, Keys::leftButtonModifier | keys);
        for (long i = 1 + below(3); i--;) {
            x = double(below(400));
            y = double(below(300));
            // In 30 of 100 moves the pointer goes to the top of some box, 9 from its left, so that
            // a cord being drawn has a chance to end at an inlet. A point drawn from the whole
            // area would seldom hit one.
            if (chance(30)) {
                const _rect to = rect();
                x = to.x + 9;
                y = to.y;
            }
            drag(shown, x, y);
        }
        doing += " to " + std::to_string(x) + " " + std::to_string(y);
        // Escape while the button is still down tests a drag that is given up halfway; the release
        // below then arrives for a gesture that may already be over.
        if (chance(10))
            shown->canvas->keyPressedFromContentComponent(
                juce::KeyPress(juce::KeyPress::escapeKey));
        release(shown, x, y);
        // Sent after every release, so that nothing the gesture may have left open reaches the
        // next edit.
        shown->canvas->keyPressedFromContentComponent(juce::KeyPress(juce::KeyPress::escapeKey));
    }
    void arrows() {
        select(some_boxes());
        using Key = juce::KeyPress;
        const int code = one_of<int>({Key::leftKey, Key::rightKey, Key::upKey, Key::downKey});
        // One to three presses in one edit, which may end up as one step of undo or as several.
        // try_edit handles both.
        for (long i = 1 + below(3); i--;)
            shown->canvas->keyPressedFromContentComponent(
                Key(code, chance(30) ? juce::ModifierKeys::shiftModifier : 0, 0));
    }
    // Null when no box is being edited. The editor can go away with any key or command, so callers
    // ask again each time and don't keep the pointer.
    juce::TextEditor* editor() const {
        BoxComponent* const edited = shown->canvas->getCurrentEditBox();
        return edited ? edited->getTextfieldComponent()->getEditor() : nullptr;
    }
    void type_text() {
        // Whoever calls this has only tried to open an editor. When none came up, as with a box
        // that has no text to type, there is nothing to do.
        if (!editor())
            return;
        std::string text = one_of<std::string>(
            {"t b b i", "int 9", "p bridge", "no such thing", "slider", "+ 3", "a b\nc d",
             "some words that are longer than what there is", "preset", "r here", "number"});
        // A value behind the name is sent at once, as by a message: that is played, not edited.
        if (object_classname(shown->canvas->getCurrentEditBox()->getObject()) == "attrui"_sym)
            text.resize(std::min(text.find_first_of(" \n"), text.size()));
        doing += " \"" + text + "\"";
        editor()->setText(text);
        using Key = juce::KeyPress;
        // The two ways of leaving an editor are tried equally often, as Escape can take back a new
        // box while endEdit keeps the text.
        if (chance(50))
            editor()->keyPressed(Key(Key::escapeKey));
        else
            shown->canvas->endEdit();
        // If Escape didn't close the editor, it is closed here, so that the next edit doesn't
        // start inside a text.
        if (editor())
            shown->canvas->endEdit();
    }
    // Draws from all boxes with a text field, also those that the presentation doesn't show.
    void type_into() {
        std::vector<_jbox*> texts = boxes();
        std::erase_if(texts, [](const _jbox* box) { return !box->textfield; });
        if (texts.empty())
            return;
        _jbox* const box = one_of(texts);
        doing += std::string(" ") + box->id->name;
        select({box});
        object_method(shown, "begineditbox"_sym, box);
        type_text();
    }
    void add() {
        if (jpatcher_boxlist(p)->count > 40)
            return;
        // The pointer is moved before the command, so that the view has a fresh mouse position
        // when the box is made.
        move(shown, double(below(400)), double(below(300)));
        const std::string name = one_of<std::string>(
            {"newobj", "newobj", "message", "comment", "toggle", "number", "slider", "preset"});
        doing += " " + name;
        // Making the box and typing into it can be two steps of undo, which is why try_edit allows
        // the stack to grow by more than one.
        if (run_command(("add_" + name).c_str()))
            type_text();
    }

    // --- Settings

    // Something like it, but different.
    std::string changed_value(void* object, symbol* name) {
        long count = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(object, name, &count, &atoms);
        std::string text;
        for (long i = 0; i < std::max(count, 1L); ++i) {
            const atom a = i < count ? atoms[i] : atom{};
            if (i < count && a.type == ATYPE_SYM)
                text += one_of<std::string>({"verse", "chorus", "\"two words\""});
            else if (i < count && a.type == ATYPE_FLOAT)
                text += one_of<std::string>({"0.25", "0.5", "1.", "13.", "60.5"});
            else
                text += std::to_string(below(4));
            text += " ";
        }
        sysmem_freeptr(atoms);
        return text;
    }
    static bool is_left_out(const symbol* name) {
        for (const char* const each :
             {// what isn't the document's, or reads files
              "name", "filename", "pic", "file", "valueof", "parameter_mappable", "locked",
              "defrect", "savedwindowposition", "openrect", "rect", "toolbarid", "editing_fontsize",
              "subpatcher_template", "workspacedisabled"})
            if (!strcmp(each, name->name))
                return true;
        return false;
    }
    // Opens an inspector on the objects and sets one row as if typed there. A wanted name skips
    // the draw; if it has no row here, nothing is changed and try_edit then expects the same file.
    // The new value is modelled on that of the first object, also when several are inspected.
    void inspect_objects(const std::vector<void*>& objects, const char* wanted = nullptr,
                         bool inboxes = true) {
        Inspected inspector(view, objects, inboxes);
        std::vector<symbol*> names;
        for (const auto& [name, row] : inspector.x->parts->rows)
            if (attreditor_canset(row) && !is_left_out(name))
                names.push_back(name);
        // Sorted by name, so that the seed alone decides which row is drawn and not the order in
        // which the rows happen to be kept.
        std::sort(names.begin(), names.end(),
                  [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
        if (names.empty())
            return;
        symbol* const name = wanted ? gensym(wanted) : one_of(names);
        attreditor* const row = inspector.row(name->name);
        if (!row || !attreditor_first(row))
            return;
        const std::string value = changed_value(attreditor_first(row), name);
        doing += std::string(" ") + name->name + " " + value;
        if (getenv("EDITS_TALK"))
            std::cout << doing << "\n";
        inspector.set(name->name, value.c_str());
        // Waits while the inspector is still open; it goes away at the end of this function.
        settle();
    }
    void inspect() {
        std::vector<void*> objects = some_boxes();
        // Mostly one box, otherwise up to five, so that one change in the inspector has to be
        // undone in several boxes together.
        if (chance(60))
            objects.resize(1);
        for (void* const object : objects)
            doing += std::string(" ") + object_classname(object)->name;
        // "parameter_enable" is asked for by name in 15 of 100, as it would be a rare find among
        // all the rows. It decides which boxes parameters_here can offer to later edits.
        inspect_objects(objects, chance(15) ? "parameter_enable" : nullptr);
    }
    void inspect_patcher() { inspect_objects({p}, nullptr, false); }
    // Attributes that only some boxes have: added, named, set and removed.
    void own_attribute() {
        std::vector<void*> some = some_boxes();
        if (some.empty())
            return;
        some.resize(1);
        Inspected inspector(view, some, true);
        std::vector<attreditor*> own;
        for (const auto& [name, row] : inspector.x->parts->rows)
            if (attreditor_mark(row, "instanceattr"_sym))
                own.push_back(row);
        // As in inspect_objects, the order must not depend on how the rows are kept, or a seed
        // would not repeat its choice.
        std::sort(own.begin(), own.end(), [](const attreditor* a, const attreditor* b) {
            return strcmp(a->name->name, b->name->name) < 0;
        });
        // With no such attribute yet, one is added without a draw. Otherwise 30 of 100 add
        // another, and the rest is shared equally by removing, setting and renaming.
        if (own.empty() || chance(30)) {
            jinspector_tool_addinstance(inspector.x);
            return;
        }
        attreditor* const row = one_of(own);
        doing += std::string(" ") + row->name->name;
        const long what = below(3);
        if (what == 0) {
            jinspector_tool_removeinstance(inspector.x, row);
        } else if (what == 1) {
            inspector.set(row->name->name, one_of<const char*>({"7", "two words", "0.5 x"}));
        } else {
            atom name;
            // There are only nine names, "own0" to "own8", so a new name sometimes meets one that
            // is already taken.
            atom_setsym(&name, gensym(("own" + std::to_string(below(9))).c_str()));
            jdataview_setcellvalue(inspector.x->table, "name"_sym, row, 1, &name);
        }
    }

    // As the Parameters window does it.
    std::vector<param_object*> parameters_here() const {
        auto* const hub = (param_hub*)parameter_get_hub_for_patcher(jpatcher_get_hubholder(p), 0);
        std::vector<param_object*> all;
        for (param_object* const each :
             hub ? param_hub_parameters(hub) : std::vector<param_object*>())
            if (each->owner && each->enabled && object_parameter_getbox(each->owner) &&
                ((_jbox*)object_parameter_getbox(each->owner))->patcher == (object*)p)
                all.push_back(each);
        return all;
    }
    void parameters() {
        static const std::vector<const char*> names = {
            "parameter_longname",       "parameter_shortname", "parameter_type",
            "parameter_range",          "parameter_units",     "parameter_exponent",
            "parameter_order",          "parameter_initial",   "parameter_invisible",
            "parameter_initial_enable", "parameter_unitstyle"};
        const std::vector<param_object*> all = parameters_here();
        if (all.empty())
            return;
        param_object* const chosen = one_of(all);
        symbol* const name = gensym(one_of(names));
        // A range is two numbers that belong together. changed_value draws each by itself and
        // could give "60.5 0.25", with the low end above the high one.
        const std::string value =
            name == "parameter_range"_sym ? "2. 50." : changed_value(chosen, name);
        doing += std::string(" ") + chosen->longname->name + " " + name->name + " " + value;
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, value.c_str());
        // Goes through the controller, which finds the parameter by its long name, rather than
        // setting the attribute on the object, which would pass by the stack that go_back and
        // go_forward test.
        jpatchercontroller_setparameterattr(x, chosen->longname, name, count, atoms);
        sysmem_freeptr(atoms);
    }
    void map() {
        if (p != root)
            return; // mappings belong to the document
        _parameter_map* const table = parameter_map_frompatcher(p, 1);
        const std::vector<param_object*> all = parameters_here();
        if (all.empty() || !table)
            return;
        const std::vector<_parameter_mapinfo> known = parameter_map_getmaps(table, "all"_sym);
        // In 30 of 100 a known mapping is taken away, if there is one; otherwise a new one is made
        // for a controller from 0 to 99, such as "57.ctrl.0.chan.midi", to a parameter of this
        // patcher.
        if (!known.empty() && chance(30)) {
            parameter_map_dodelete(table, &one_of(known));
            doing += " away";
            return;
        }
        _parameter_mapinfo m{};
        m.srctype = "midi"_sym;
        m.srcname = gensym((std::to_string(below(100)) + ".ctrl.0.chan.midi").c_str());
        m.dstname = one_of(all)->longname;
        doing += std::string(" ") + m.dstname->name;
        parameter_map_create(table, &m);
    }

    // A control for a setting or a message, made at an inlet or of a row of the inspector.
    void control() {
        std::vector<void*> some = some_boxes();
        if (some.empty() || p->boxes->count > 40)
            return;
        some.resize(1);
        auto* const box = (_jbox*)some[0];
        doing += std::string(" ") + object_classname(box)->name;
        if (chance(30)) {
            const symbol* const message = one_of<symbol*>({"bang"_sym, "int"_sym, "set"_sym});
            // This may open an editor on what it makes, and type_text fills it in. If none is
            // open, type_text returns at once.
            object_method(shown, "inletmessage"_sym, 0L, message, box);
            type_text();
            return;
        }
        Inspected inspector(view, some, true);
        attreditor* const row = inspector.row("bgcolor");
        if (!row)
            return;
        _jdrag* const drag = jdrag_new();
        jdrag_addsource(drag, row, nullptr);
        if (chance(50)) {
            // Draws again, so the row of one box is often dropped on another. The list can't be
            // empty here: the mode and the boxes are the same as at the first draw, which gave at
            // least one.
            some = some_boxes();
            // The target is asked whether it accepts the drag before the drop, in the order a real
            // drag has.
            object_method(some[0], "acceptsdrag"_sym, drag, shown);
            object_method(some[0], "dragdrop"_sym, drag, shown, nullptr, below(400), below(300));
        } else {
            object_method(p, "acceptsdrag"_sym, drag, shown);
            object_method(p, "dragdrop"_sym, drag, shown, nullptr, below(400), below(300));
        }
    }

    // --- What has to be the same again

    static std::string json(_dictionary* d) {
        jsonwriter* const writer = jsonwriter_new();
        char** text = nullptr;
        std::string all;
        // Both calls return 0 when they succeed. The text is copied before the writer is freed,
        // and a failure gives an empty string.
        if (!jsonwriter_writedictionary(writer, d) && !jsonwriter_getoutput(writer, &text))
            all = *text;
        object_free(writer);
        return all;
    }
    static std::string file_of(_jpatcher* patcher) {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(patcher, d);
        // Sorted, so that keys which an undo puts back in another order don't count as a
        // difference.
        jpatcher_sortdictionary(d);
        const std::string text = json(d);
        object_free(d);
        return text;
    }
    // Without what boxes hold, which is played, and which windows are open. What comes out of an
    // inlet's box is what goes in first, so it depends on the cords. That there once was a
    // parameter says nothing of the present ones.
    std::string file() const {
        // Lines are filtered one by one, so this relies on the writer's layout: one entry to a
        // line and short lists on a single line. If that layout changes, the searches below have
        // to change with it.
        std::string text;
        size_t last = 0; // where its last line begins
        bool ends = false;
        std::vector<std::string> groups; // which may come in any order
        std::istringstream all(file_of(root));
        for (std::string line; std::getline(all, line);) {
            // Lines of mere commas and blanks depend on where an entry stands in its list, so they
            // are dropped. The exchange drops one line more after "inherited_shortname" was found,
            // and a blank line in between doesn't use it up.
            if (line.find_first_not_of(" \t,") == std::string::npos || std::exchange(ends, false))
                continue;
            // Meets a "parameters" dictionary whose first entry is "inherited_shortname".
            // Searching from last looks only at the line kept most recently. That opening line is
            // taken back, this one is not added, and ends drops the closing one, so the three
            // vanish as if the dictionary weren't there.
            if (line.find("\"inherited_shortname\"") != std::string::npos &&
                text.find("\"parameters\"", last) != std::string::npos) {
                text.resize(last);
                ends = true;
            } else if (line.find("\"boxes\" : [ \"") != std::string::npos) {
                // Box groups are set aside and added at the end in sorted order, so two files with
                // the same groups in another order are equal.
                groups.push_back(line);
            } else if (line.find("\"value\" :") == std::string::npos &&
                       line.find("\"visible\" :") == std::string::npos &&
                       line.find("\"outlettype\" :") == std::string::npos) {
                last = text.size();
                text += line + "\n";
            }
        }
        std::sort(groups.begin(), groups.end());
        for (const std::string& group : groups)
            text += group + "\n";
        return text;
    }
    static std::vector<std::string> lines_of(const std::string& text) {
        std::vector<std::string> lines;
        std::istringstream all(text);
        for (std::string line; std::getline(all, line);)
            if (line.find_first_not_of(" \t,") != std::string::npos)
                lines.push_back(line);
        return lines;
    }
    // The lines that differ, with six around them.
    static std::string difference(const std::string& before, const std::string& now) {
        const std::vector<std::string> a = lines_of(before), b = lines_of(now);
        const size_t rows = a.size(), columns = b.size();
        // common[i][j] is the number of lines that a from i on and b from j on can share in the
        // same order. It is filled from the end, as each cell needs those behind it, and the extra
        // row and column of zeros stand for the end of a text.
        std::vector<std::vector<int>> common(rows + 1, std::vector<int>(columns + 1));
        for (size_t i = rows; i--;)
            for (size_t j = columns; j--;)
                common[i][j] = a[i] == b[j] ? common[i + 1][j + 1] + 1
                                            : std::max(common[i + 1][j], common[i][j + 1]);
        std::vector<std::string> all;
        std::vector<bool> differs;
        const auto add = [&](const char* mark, const std::string& line, bool different) {
            all.push_back(mark + line);
            differs.push_back(different);
        };
        // Equal lines advance both sides; otherwise the side is skipped whose rest leaves more in
        // common, the old one on a tie. With x, y before and x, z, y now, z meets y at 0 against
        // 1, so the result is x, "+ z", y. The tests of j and i come first and keep the table from
        // being read past its edge.
        for (size_t i = 0, j = 0; i < rows || j < columns;)
            if (i < rows && j < columns && a[i] == b[j])
                add("  ", a[i++], false), ++j;
            else if (j == columns || (i < rows && common[i + 1][j] >= common[i][j + 1]))
                add("- ", a[i++], true);
            else
                add("+ ", b[j++], true);
        constexpr size_t around = 6, most = 8000;
        std::string text;
        for (size_t i = 0; i < all.size() && text.size() < most; ++i) {
            // The window is six lines to either side, cut at both ends. The smaller of i and 6 is
            // subtracted because i is unsigned: for i of 2 it starts at 0 and doesn't wrap around.
            const auto from = differs.begin() + (long)(i - std::min(i, around));
            const auto to = differs.begin() + (long)std::min(i + around + 1, all.size());
            if (std::find(from, to, true) != to)
                text += "\n" + all[i];
        }
        return text;
    }

    // root is the whole document and is what file() writes out, also while p, the patcher being
    // edited, is a subpatcher. x and shown belong to p.
    _jpatcher *root = nullptr, *p = nullptr;
    jpatchercontroller* x = nullptr;
    _patcherview* shown = nullptr;
    // files[n] and made[n] belong to n steps on the undo stack, so both have done() + 1 entries
    // and one more for each step that can be redone. An empty text stands for a state not seen
    // yet.
    std::vector<std::string> files; // behind each step, the first one before all
    std::vector<std::string> made;  // what each step did
    std::string doing;

    long done() const { return x->undo->undostack->count; }
    // One that nobody has seen yet is taken as it is.
    bool expect_file(std::string& wanted, const std::string& when) {
        const std::string now = file();
        if (wanted.empty())
            wanted = now;
        if (now == wanted)
            return true;
        ADD_FAILURE() << when << difference(wanted, now);
        return false;
    }
    // As the log of edits has it.
    static std::string recorded(const _linklist* stack) {
        if (!stack->head || !getenv("EDITS_TALK"))
            return "";
        _dictionary* const d = dictionary_new();
        undoable_command_appendtodictionary((undoable_command*)stack->head->thing, d);
        const std::string text = "\n" + json(d);
        object_free(d);
        return text;
    }
    // The answer is always true, so that it can stand before && and the stack is read only after
    // the command has run.
    bool step(const char* command) {
        atom result;
        object_method_typed(shown, gensym(command), 0, nullptr, &result);
        settle();
        return true;
    }
    // With 3 steps done, undo has to lead to files[2], and the message names made[3]. The step
    // just undone is then the head of the redo stack, which is what recorded shows. With nothing
    // to undo this succeeds.
    bool go_back() {
        const size_t from = (size_t)done();
        return !from ||
               (step("undo") && expect_file(files[from - 1],
                                            "undoing" + made[from] + recorded(x->undo->redostack)));
    }
    bool go_forward() {
        if (!x->undo->redostack->count)
            return true;
        // done() is read after the redo: from 2 steps it leads to 3, and files[3] has to match.
        return step("redo") && expect_file(files[(size_t)done()], "redoing" + made[(size_t)done()] +
                                                                      recorded(x->undo->undostack));
    }
    long redone_next() const {
        const linklistelem* const next = x->undo->redostack->head;
        return next ? ((undoable_command*)next->thing)->serialnumber : 0;
    }
    // A new box that is left with Escape is undone at once: that step was never seen.
    bool edit_once(const std::vector<std::pair<std::string, edit>>& chosen) {
        const long next = redone_next();
        const bool good = try_edit(chosen);
        const auto now = (size_t)done();
        // Another step at the head of the redo stack means the stored texts beyond the present one
        // belong to steps that are gone.
        if (redone_next() != next) {
            files.resize(now + 1);
            made.resize(now + 1);
        }
        files.resize(now + 1 + (size_t)x->undo->redostack->count);
        made.resize(files.size(), " (undone by itself)");
        return good;
    }
    bool try_edit(const std::vector<std::pair<std::string, edit>>& chosen) {
        // The serial number of the top step tells whether anything was recorded. The count alone
        // doesn't, as it stays the same when an edit joins the last step.
        const long before = jpatchercontroller_topserialnumber(x);
        // A copy, because the entry may be cut away below.
        std::string old = files[(size_t)done()];
        const long steps = done();
        // It joins the last one, if it is of its kind, by chance and not by how busy the machine
        // is.
        x->endtime = chance(80) ? -1e9 : 1e18;
        const auto& [name, run] = one_of(chosen);
        doing = " " + name;
        // Drawn for every edit, so 15 of 100 happen in the presentation and the view goes back to
        // patching for the others. It has to come before run, which chooses its boxes by this
        // mode.
        object_attr_setlong(shown, "presentation"_sym, chance(15));
        (this->*run)();
        settle();
        const long now = done();
        if (getenv("EDITS_TALK"))
            std::cout << now << doing << "\n";
        // Nothing was recorded, so nothing could be undone either, and the file has to be what it
        // was before.
        if (jpatchercontroller_topserialnumber(x) == before)
            return expect_file(old, "recorded nothing of" + doing);
        if (now < (long)made.size())
            doing = made[(size_t)now] + " +" + doing;
        // Keeps the texts that still hold. From 4 steps to 6, entries 0 to 4 stay, 5 is left empty
        // as a state passed through, and the present file becomes 6. If the edit joined step 4,
        // only 0 to 3 stay and the new file replaces 4. Entries for steps that could be redone are
        // cut in both cases.
        files.resize((size_t)std::min(steps + 1, now));
        made.resize(files.size());
        files.resize((size_t)now); // several steps, as when a box is made and typed into
        made.resize((size_t)now, doing + " (first)");
        files.push_back(file());
        made.push_back(doing);
        return true;
    }

    // root has to be set before, as file() reads it. The window is opened first because the first
    // view is asked for right after, and it is unlocked for editing. The undo stack of this
    // patcher has to be empty, since files starts with a single entry for 0 steps.
    void start(_jpatcher* in) {
        p = in;
        x = (jpatchercontroller*)jpatcher_get_controller(p);
        object_method(p, "vis"_sym);
        shown = (_patcherview*)jpatcher_get_firstview(p);
        patcherview_set_locked(shown, 0);
        settle();
        files = {file()};
        made = {""};
    }
    // What lies on what, in the patcher and on the canvas.
    std::string check_stack() const {
        std::vector<_jbox*> seen;
        // The children come in drawing order, from back to front, and have to match the box list
        // one by one. Children that are no boxes are passed over.
        for (juce::Component* const c : shown->canvas->getBoxLayer().getChildren())
            if (auto* const component = dynamic_cast<BoxComponent*>(c))
                seen.push_back((_jbox*)component->getObject());
        return seen == boxes() ? "" : "the canvas shows another order";
    }
    bool run(long count) {
        std::vector<std::pair<std::string, edit>> chosen = kinds;
        if (const char* const only = getenv("EDITS_ONLY"))
            std::erase_if(chosen, [=](const auto& kind) {
                // Commas on both sides make whole names match, so "cord" doesn't choose "cords". A
                // blank after a comma in EDITS_ONLY would become part of the name and match
                // nothing.
                return ("," + std::string(only) + ",").find("," + kind.first + ",") ==
                       std::string::npos;
            });
        for (long i = 0; i < count; ++i) {
            bool good = true;
            // Of 100 rounds about 85 edit, 9 go back and 6 go forward, the last two by 0 to 9
            // steps. An edit made after going back is what cuts off the steps that could be
            // redone.
            if (chance(85))
                good = edit_once(chosen);
            else if (chance(60))
                for (long n = below(10); good && n--;)
                    good = go_back();
            else
                for (long n = below(10); good && n--;)
                    good = go_forward();
            // Checked after each round, since a patcher can write the right file and still be
            // inconsistent inside or on the canvas. The run stops at the first failure, as later
            // ones would mostly follow from it.
            const std::string wrong = patcher_check(p) + check_stack();
            EXPECT_EQ(wrong, "") << "after " << made.back();
            if (!good || !wrong.empty())
                return false;
        }
        // All the way back, forward and back again: the second way back undoes steps that were
        // redone, and it leaves the document as it was at the start, which run_everywhere needs
        // for its second part.
        while (done())
            if (!go_back())
                return false;
        while (x->undo->redostack->count)
            if (!go_forward())
                return false;
        while (done())
            if (!go_back())
                return false;
        return true;
    }
    // The same number of them in the document and, after all of these are undone, in a subpatcher.
    bool run_everywhere(long count) {
        _jpatcher* const whole = new_patcher(document);
        root = whole;
        start(whole);
        // For a count of 300 this makes 225 rounds in the document, and 75 remain for the
        // subpatcher.
        if (!run(count - count / 4))
            return false;
        // Looked up only now, because edits in the document may have removed box "g" and undo
        // brought it back, so a pointer taken earlier might not be the present one.
        start((_jpatcher*)jbox_get_object(jpatcher_getboxfromid(whole, "g"_sym)));
        const bool good = run(count / 4);
        object_free(whole);
        settle();
        return good;
    }
};

// Three kinds stand here twice among 16 entries, so commands, the mouse and the inspector each get
// 2 of 16 draws and the others 1 of 16. EDITS_ONLY keeps or removes both entries of a name.
const std::vector<std::pair<std::string, HandEdits::edit>> HandEdits::kinds = {
    {"command", &HandEdits::command},
    {"command", &HandEdits::command},
    {"cords", &HandEdits::cord_command},
    {"clipboard", &HandEdits::clipboard},
    {"mouse", &HandEdits::mouse},
    {"mouse", &HandEdits::mouse},
    {"arrows", &HandEdits::arrows},
    {"type", &HandEdits::type_into},
    {"add", &HandEdits::add},
    {"inspect", &HandEdits::inspect},
    {"inspect", &HandEdits::inspect},
    {"patcher", &HandEdits::inspect_patcher},
    {"own", &HandEdits::own_attribute},
    {"parameters", &HandEdits::parameters},
    {"map", &HandEdits::map},
    {"control", &HandEdits::control},
};

} // namespace

// A variable that is set but isn't a number counts as 0, not as the default, because of atol.
static long setting(const char* name, long otherwise) {
    const char* const text = getenv(name);
    return text ? atol(text) : otherwise;
}

TEST_F(HandEdits, AreUndoneAndRedoneWithoutLoss) {
    if (!runs_on_display())
        return;
    const long first = setting("EDITS_SEED", 1);
    for (long seed = first; seed < first + setting("EDITS_SEEDS", 1); ++seed) {
        // Written and flushed before the run, so the seed is known even if the run doesn't come to
        // its end.
        std::cout << "EDITS_SEED=" << seed << std::endl;
        // Seeded anew for each run, so a later seed makes the same draws when it is given as
        // EDITS_SEED. A failed run doesn't keep the next seeds from being tried.
        random.seed((unsigned long)seed);
        EXPECT_TRUE(run_everywhere(setting("EDITS_COUNT", 300)));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
