// Mapping by hand, and the windows that show mappings, banks and parameters.
#include "app/typedkeys.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/banks.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "parameters/windows/parameterstable.h"
#include "parameters/windows/windows.h"
#include "patcher/saving/changedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/tables/jdataview.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/mapping/ParameterMappingOverlay.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstring>
#include <functional>

using namespace std::string_literals;

// Plays a user who maps controllers and keys to parameters and works in the windows that list
// mappings, parameters and banks. Each test begins with a fresh patcher, puts sliders into it that
// are parameters or may become some, and opens a window on it. Clicks, events, cell edits and
// commands then go in through the helpers, and what the table shows comes back as text to compare.
// Much of the work is queued, so results are read after settle has run. Tests that need a display
// return early where there is none, and the longest results are checked against stored files.
class ParameterWindows : public ViewTest {
protected:
    // The base class is set up first, and the externals are loaded before a patcher exists, since
    // new_slider makes its boxes from one of them.
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        load_theme("default.zubtheme");
        global_eventnotifier_init();
        for (const char* name : {"slider", "tab", "rondo.line"})
            load_external(name);
        p = new_patcher();
        controller = jpatcher_get_controller(p);
    }

    // The text in more is pasted in just before the closing brace, so it has to begin with a
    // comma. With an x of 20 and nothing more, the box lies from 20 to 40 across and from 20 to
    // 120 down, which is why the tests click at 25, 60 to hit it.
    _jbox* new_slider(const char* id, double x, const char* more = "") const {
        // It lives until the function returns, and so covers the making of the box.
        const Making making(p);
        const std::string json = std::string(R"({"id": ")") + id + R"(", "patching_rect": [)" +
                                 std::to_string(x) + R"(, 20, 20, 100])" + more + "}";
        return new_box(p, "slider", json.c_str());
    }
    // The long name is the same as the id, so a test can find the box by the name that it reads in
    // a table. The id goes into the JSON as it is, without escaping, and must hold no quotes or
    // backslashes.
    _jbox* new_parameter(const char* id, double x) const {
        return new_slider(id, x,
                          (R"(, "parameter_enable": 1, "saved_attribute_attributes": {"valueof": )"
                           R"({"parameter_longname": ")" +
                           std::string(id) + R"("}})")
                              .c_str());
    }

    // Work done in the scheduler may queue messages, and these may schedule more work, so both are
    // run in turn for five rounds. One round would show a table that is still waiting for its
    // update.
    static void settle() {
        for (int i = 0; i < 5; ++i) {
            sched_dequeue();
            handle_messages(5);
        }
    }
    // The three numbers are cut to a byte each. The tests use type 3 for controllers and 0 or 1
    // for notes. The event lies on the stack and is gone after the call.
    static void send_midi(int type, int data1, int data2) {
        const _midi_eventnotification event = {
            (uint8_t)type, (uint8_t)data1, (uint8_t)data2, 0, nullptr, 0};
        parameter_map_global_midievent(&event);
    }
    static void move_controller(int number, int value) { send_midi(3, number, value); }
    // While mappings are made.
    static void click(_patcherview* view, double x, double y) {
        // The overlay is there just while something is being mapped. If it is missing, the
        // assertion leaves this function but not the test that called it.
        ParameterMappingOverlay* const overlay = view->canvas->getMappingOverlay();
        ASSERT_NE(overlay, nullptr);
        // The caller gives canvas coordinates, but a component expects its mouse events in its
        // own. The way from one to the other goes through the screen, which is what the null
        // source stands for.
        const auto place = overlay->getLocalPoint(nullptr, view->canvas->canvasToScreen(x, y));
        const juce::Time now = juce::Time::getCurrentTime();
        // Calling mouseDown directly skips the question that JUCE asks before it delivers a click,
        // so it is asked here.
        EXPECT_TRUE(overlay->hitTest(place.x, place.y));
        overlay->mouseDown({juce::Desktop::getInstance().getMainMouseSource(), place.toFloat(),
                            juce::ModifierKeys::leftButtonModifier, 1, 0, 0, 0, 0, overlay, overlay,
                            now, place.toFloat(), now, 1, false});
    }
    // Gives one text such as "7.ctrl.0.chan.midi -> a", with commas between several mappings, and
    // an empty one if there are none. Ranges and flags aren't in it, so a test that cares for them
    // has to read the table as well.
    std::string maps() const {
        std::string all;
        for (const _parameter_mapinfo& m :
             parameter_map_getmaps(parameter_map_frompatcher(p, 1), "all"_sym))
            all +=
                std::string(all.empty() ? "" : ", ") + m.srcname->name + " -> " + m.dstname->name;
        return all;
    }

    // What a table shows of a column, from the top down.
    static std::string column(void* window, const char* name) {
        auto* const table = (tablebox*)object_method(window, "getviewer"_sym);
        std::string all;
        // The list of rows ends with a null pointer, belongs to the caller, and may itself be null
        // when the table is empty.
        void** const rows = jdataview_getallrows(table->table);
        for (void** row = rows; row && *row; ++row) {
            // The buffer is emptied for each row, so a cell that writes nothing can't repeat the
            // text of the row above.
            char text[256] = "";
            object_method(table, "getcelltext"_sym, gensym(name), *row, text, (long)sizeof(text));
            // A comma is put in once there is some text before it. The cells "1", "" and "" give
            // "1, , ", but three empty cells give "", because nothing came before any of them.
            all += std::string(all.empty() ? "" : ", ") + text;
        }
        if (rows)
            sysmem_freeptr(rows);
        return all;
    }
    // As the table does when somebody has edited the cell.
    static void edit(void* window, const char* message, const char* column, long index,
                     atom value) {
        // The index counts rows as they are shown at this moment. After a sort, a search or a
        // renaming, the same index may mean another row. It isn't checked, so the row has to
        // exist.
        auto* const table = (tablebox*)object_method(window, "getviewer"_sym);
        void** const rows = jdataview_getallrows(table->table);
        // The value goes in as a list of one atom. The count is written as a long because the call
        // takes untyped arguments and nothing would convert it.
        object_method(table, gensym(message), gensym(column), rows[index], 1L, &value);
        sysmem_freeptr(rows);
        settle();
    }
    // Which items of the first row's menu can be chosen.
    static std::string choices(void* window, const char* column) {
        // Gives one digit for each item of the menu, 1 if it can be chosen and 0 if not. "1011" is
        // a menu of four whose second item is off. The table must have a first row.
        auto* const table = (tablebox*)object_method(window, "getviewer"_sym);
        void** const rows = jdataview_getallrows(table->table);
        long count = 0, ticked = 0;
        atom items[64];
        char* enabled = nullptr;
        object_method(table, "getcellmenu"_sym, gensym(column), rows[0], &count, items, &enabled,
                      &ticked);
        std::string all;
        for (long i = 0; i < count; ++i)
            all += enabled[i] ? '1' : '0';
        // The array of flags was allocated for the caller, as the rows were, and both are given
        // back here.
        sysmem_freeptr(enabled);
        sysmem_freeptr(rows);
        return all;
    }
    // All that a table shows, and what can be done with each cell.
    static std::string whole(void* window) {
        // Writes one line for the table's own settings, then one for each column with its label,
        // width limits and marks, and under it one line for each row. Hidden columns are listed
        // too, with a mark. The text goes into stored files, so any change of this format changes
        // what those must hold.
        _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
        void** const rows = jdataview_getallrows(table);
        // One space here and one before each setting make the indent of two that the column lines
        // have as well.
        std::string all = " ";
        const std::pair<const char*, long> settings[] = {
            {"several", jdataview_getcanselectmultiple(table)},
            {"captions", jdataview_getshowcolumnheadercaptions(table)},
            {"wide", jdataview_getautosizerightcolumn(table)},
            {"draggable", jdataview_getdragenabled(table)},
            {"grid", jdataview_getdrawgrid(table)}};
        for (const auto& [name, on] : settings)
            all += on ? std::string(" ") + name : "";
        all += "\n";
        for (long i = 0; i < jdataview_getnumcolumns(table); ++i) {
            _jcolumn* const c = jdataview_getnthcolumn(table, i);
            // A place that is counted may hold no column.
            if (!c)
                continue;
            symbol* const name = jcolumn_getname(c);
            all += "  " + std::string(name->name) + ": \"" + jcolumn_getlabel(c)->name + "\" " +
                   std::to_string(c->minwidth) + ".." + std::to_string(c->maxwidth);
            const std::pair<const char*, int8_t> marks[] = {
                {"sortable", c->sortable}, {"numeric", c->numeric},     {"hidden", c->hidden},
                {"hideable", c->hideable}, {"draggable", c->draggable}, {"stretched", c->autosize}};
            for (const auto& [mark, on] : marks)
                all += on ? std::string(" ") + mark : "";
            char *title = nullptr, *clue = nullptr;
            // Zero means that there is a clue, and that title has been filled in.
            if (!jdataview_getcolumnheaderclue(table, c, &title, &clue))
                all += std::string(", clue \"") + title + "\"";
            all += "\n";
            for (void** row = rows; row && *row; ++row)
                all += "    " + cell(table, name, *row) + "\n";
        }
        sysmem_freeptr(rows);
        return all;
    }
    // Asks the table for all that it would need to draw and edit one cell: text, value, kind of
    // component, whether it can be edited, color and menu. What is as usual is left out, so a
    // plain cell gives a short line.
    static std::string cell(_jdataview* table, symbol* column, void* row) {
        char text[256] = "";
        jdataview_getcelltext(table, column, row, text, sizeof(text));
        atom values[512] = {};
        // The count goes in as the room that there is and comes back as the number of atoms that
        // were written.
        long count = std::size(values), options = 0, ticked = -1;
        jdataview_getcellvalue(table, column, row, &count, values);
        std::string all = "\"" + std::string(text) + "\" is " + describe(count, values);
        symbol* more = nullptr;
        const long kind = jdataview_getcellcomponent(table, column, row, &options, &more);
        all += ", kind " + std::to_string(kind) + " " + std::to_string(options);
        if (!jdataview_getcelleditable(table, column, row))
            all += " fixed";
        // The color is filled in beforehand, and a table that doesn't set one leaves it. Green
        // alone is compared, so a cell whose green becomes 0.3 adds "in 30% green", and one whose
        // green stays at 0.5 adds nothing.
        const _jrgba usual{0.25, 0.5, 0.75, 1};
        _jrgba color = usual;
        jdataview_getcelltextcolor(table, column, row, &color);
        if (color.green != usual.green)
            all += " in " + std::to_string(std::lround(color.green * 100)) + "% green";
        char* enabled = nullptr;
        // The count starts again at 0 here, so a cell without a menu lists no items, although the
        // values array still holds the cell's value from before.
        jdataview_getcellmenu(table, column, row, &(count = 0), values, &enabled, &ticked);
        if (count > 0)
            all += ", ticked " + std::to_string(ticked) + " of";
        // Without an array of flags, all items count as on.
        for (long i = 0; i < count; ++i)
            all += std::string(i ? ", " : " ") + atom_getsym(values + i)->name +
                   (enabled && !enabled[i] ? " (off)" : "");
        sysmem_freeptr(enabled);
        return all;
    }
    // Makes a mapping at once, with no learning and no window. Fields that aren't named are zero,
    // so the range goes from 0 to 127.
    void map(const char* type, const char* source, const char* name, uint32_t flags) const {
        const _parameter_mapinfo m = {.srctype = gensym(type),
                                      .srcname = gensym(source),
                                      .dstname = gensym(name),
                                      .max = 127,
                                      .flags = flags};
        parameter_map_docreate_direct_imp(parameter_map_frompatcher(p, 1), &m);
    }
    // Unlike edit and run it doesn't settle afterwards. A command that follows finds the
    // selection, and its own settle does the rest.
    static void select(void* window, const char* column, long index) {
        _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
        void** const rows = jdataview_getallrows(table);
        jdataview_selectcell(table, gensym(column), rows[index]);
        sysmem_freeptr(rows);
    }
    static long can(void* window, const char* command) {
        return object_commandenabled(window, gensym(command));
    }
    static void run(void* window, const char* command) {
        systimer_settime(systimer_gettime() + 1000); // quick changes of one name are one step
        atom result;
        object_method_typed(window, gensym(command), 0, nullptr, &result);
        settle();
    }

    // Where new boxes go. A test may put another patcher here for a while, so that the helpers
    // fill that one instead.
    _jpatcher* p;
    // Belongs to the patcher from SetUp. It doesn't follow when p is changed, so a test that goes
    // on with another patcher has to fetch that one's controller.
    void* controller;
};

// Learning in its full length: a click chooses the box, the next controller that moves makes it a
// parameter and maps it, and both are one step for undo.
TEST_F(ParameterWindows, MapWhatIsClickedToWhatMoves) {
    _jbox* const slider = new_slider("a", 20); // no parameter yet
    new_box(p, "viewbox", R"({"id": "plain", "patching_rect": [100, 20, 50, 20]})");
    _patcherview* const view = show(p);
    atom result;
    object_method_typed(view, "mapmidi"_sym, 0, nullptr, &result);
    ASSERT_TRUE(parameter_map_ismapping(p, nullptr));
    // Empties what was heard until now, so the check further down sees what the click alone has
    // caused.
    heard();
    // This point lies in the view box, which goes from 100 to 150 across and from 20 to 40 down.
    // It can't become a parameter, so nothing is chosen.
    click(view, 110, 30);
    EXPECT_EQ(object_method(view, "getlearningfocusbox"_sym), nullptr);
    EXPECT_EQ(heard(), ""); // the box itself isn't clicked
    // Choosing a box changes nothing in the document yet, so there is nothing to undo until a
    // controller moves.
    click(view, 25, 60);
    EXPECT_EQ(object_method(view, "getlearningfocusbox"_sym), slider);
    EXPECT_FALSE(jpatchercontroller_canundo(controller));

    // The box becomes a parameter and gets a mapping, which are two changes. The number taken here
    // shows that they count as one.
    const long steps = jpatchercontroller_topserialnumber(controller);
    move_controller(7, 64);
    settle();
    EXPECT_TRUE(parameter_api_objectisparameter(view, slider));
    const std::string mapped = maps();
    // The parameter's name was made up on the way, so the test compares just the part before it.
    EXPECT_EQ(mapped.find("7.ctrl.0.chan.midi -> "), 0u);
    EXPECT_EQ(jpatchercontroller_topserialnumber(controller), steps + 1);
    EXPECT_EQ(jpatchercontroller_topundocategory(controller), "parameter_map"_sym);
    save(paint(view, 2), "mapping.png");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(maps(), "");
    EXPECT_FALSE(parameter_api_objectisparameter(view, slider));
    jpatchercontroller_redo(controller);
    // The name that was made up has to come back too, or the two texts would differ.
    EXPECT_EQ(maps(), mapped);

    _patcherview* const second = show(p); // learns, too
    EXPECT_NE(second->canvas->getMappingOverlay(), nullptr);
    // Escape in one view ends mapping for the whole patcher, so the overlays go from both views.
    view->canvas->keyPressedFromContentComponent(juce::KeyPress(juce::KeyPress::escapeKey));
    EXPECT_FALSE(parameter_map_ismapping(p, nullptr));
    for (const _patcherview* each : {view, second})
        EXPECT_EQ(each->canvas->getMappingOverlay(), nullptr);
}

// Each command ends what it began, and takes over from the other one.
TEST_F(ParameterWindows, MapEitherControllersOrKeys) {
    _patcherview* const view = show(p);
    // Tells what is being mapped and which command has a tick, such as "midi, ticked mapmidi".
    // Both commands have to stay enabled whatever is going on.
    const auto state = [&] {
        symbol* type = ps_;
        std::string text = parameter_map_ismapping(p, &type) ? type->name : "nothing";
        for (const char* const each : {"mapmidi", "mapkeys"}) {
            long ticked = 0;
            EXPECT_TRUE(can(view, each));
            EXPECT_EQ(jmenu_command_getstate(gensym(each), &ticked), 0);
            if (ticked)
                text += std::string(", ticked ") + each;
        }
        return text;
    };
    EXPECT_EQ(state(), "nothing");
    // The rows build on each other, as all run in the same view without a reset. The second takes
    // over from midi to keys, the third goes back, and the fourth gives the running command again,
    // which ends it.
    const struct {
        const char *command, *state;
    } steps[] = {
        {"mapmidi", "midi, ticked mapmidi"}, {"mapkeys", "key, ticked mapkeys"},
        {"mapmidi", "midi, ticked mapmidi"}, {"mapmidi", "nothing"},
        {"mapkeys", "key, ticked mapkeys"},  {"mapkeys", "nothing"},
    };
    for (const auto& each : steps) {
        run(view, each.command);
        EXPECT_EQ(state(), each.state) << "after " << each.command;
    }
}

// The release of what was pressed before says nothing.
TEST_F(ParameterWindows, MapPressesAndNoReleases) {
    const auto key = [](long code, bool down) {
        parameter_map_source_key_newevent_keycode(code, 0, down);
    };
    // The two notes end in different ways. Note 60 is released by an event of type 0, and note 61
    // by one of type 1 with a velocity of 0, which has to count as a release as well.
    const struct {
        const char *type, *source;
        std::function<void(bool)> play;
    } cases[] = {
        {"key", "97.code.key", [&](bool down) { key('a', down); }},
        {"key", "-2.code.key", [&](bool down) { key(-2, down); }},
        {"midi", "60.note.", [](bool down) { send_midi(down, 60, down ? 90 : 0); }},
        {"midi", "61.note.", [](bool down) { send_midi(1, 61, down ? 90 : 0); }},
    };
    for (const auto& each : cases)
        for (const bool known : {false, true}) {
            SCOPED_TRACE(std::string(each.source) + (known ? " on a parameter" : " on a box"));
            // A new patcher for each round keeps its undo history apart from the others, so one
            // undo at the end can show that just one step was made. The controller has to change
            // with it.
            p = new_patcher();
            controller = jpatcher_get_controller(p);
            _jbox* const slider = known ? new_parameter("a", 20) : new_slider("a", 20);
            // Over it, as a comment may be, and can't be mapped.
            new_box(p, "viewbox", R"({"id": "over", "patching_rect": [10, 10, 40, 120]})");
            _patcherview* const view = show(p);
            parameter_map_mappingenabled(p, gensym(each.type), 1);
            // The view box lies over the slider here, from 10 to 50 across and from 10 to 130
            // down. The click has to find the slider below.
            click(view, 25, 60);
            // Settles first, because the box becomes a parameter in work that is queued.
            const auto is_parameter = [&] {
                settle();
                return parameter_api_objectisparameter(view, slider) != 0;
            };
            // A release with no press before it, as when a key was already held down when mapping
            // began. It must neither map nor make a parameter.
            each.play(false);
            EXPECT_EQ(is_parameter(), known);
            EXPECT_EQ(maps(), "");
            EXPECT_FALSE(jpatchercontroller_canundo(controller));
            // The press makes the mapping, and the release after it must not add a second step,
            // since a single undo has to clear everything.
            each.play(true);
            each.play(false);
            EXPECT_TRUE(is_parameter());
            EXPECT_NE(maps().find(each.source), std::string::npos) << maps();
            jpatchercontroller_undo(controller);
            // Undo takes away no more than the mapping brought. A slider that was a parameter
            // before remains one, and the other becomes a plain box again.
            EXPECT_EQ(is_parameter(), known);
            EXPECT_EQ(maps(), "");
        }
}

// As keys go: from what has the keyboard to what lies around it.
static bool press_in_list(juce::Component& around, const juce::KeyPress& key) {
    // Looks for a list depth first and gives it the key. If the list doesn't want it, its parents
    // are asked one after the other, even beyond the component where the search began.
    if (auto* const list = dynamic_cast<juce::ListBox*>(&around)) {
        juce::Component* c = list;
        while (c && !c->keyPressed(key))
            c = c->getParentComponent();
        return c != nullptr;
    }
    // If nobody around one list took the key, the search goes on with the next child.
    for (juce::Component* each : around.getChildren())
        if (press_in_list(*each, key))
            return true;
    return false;
}

TEST_F(ParameterWindows, EndMappingFromTheirTableToo) {
    new_parameter("a", 20);
    show(p);
    void* const window = parameter_map_showmappings(p);
    // The view has to be made before there is a canvas with a list in it to press keys in.
    auto* const page = (_patcherview*)object_method(window, "makepatcherview"_sym, 1L);
    settle();
    const juce::KeyPress escape(juce::KeyPress::escapeKey);
    press_in_list(*page->canvas, escape); // nothing to end
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    // The same key as before, but now there is something to end, so it has to be taken by the list
    // or by something around it.
    EXPECT_TRUE(press_in_list(*page->canvas, escape));
    EXPECT_FALSE(parameter_map_ismapping(p, nullptr));
    EXPECT_TRUE(can(window, "closesidebar"));
}

TEST_F(ParameterWindows, MapKeys) {
    new_parameter("a", 20);
    _patcherview* const view = show(p);
    parameter_map_mappingenabled(p, "key"_sym, 1);
    // Chooses the parameter by its name, where other tests click on the box.
    parameter_map_setlearning_forparameter(p, "a"_sym);
    // Comes in through the canvas as an ordinary key press, and not as the key code event that
    // MapPressesAndNoReleases uses.
    view->canvas->keyPressedFromContentComponent(juce::KeyPress('q', {}, 'q'));
    EXPECT_EQ(maps(), "0.modifiers.12.code.key -> a");
    object_free(p); // with everything that learns
}

// An arrow key moves the selected box in an unlocked patcher. Once that key is mapped it belongs
// to the parameter, while the other arrows go on moving boxes.
TEST_F(ParameterWindows, KeepMappedKeysFromEditing) {
    _jbox* const box = new_parameter("a", 20);
    _patcherview* const view = show(p);
    const juce::KeyPress down(juce::KeyPress::downKey), right(juce::KeyPress::rightKey);
    parameter_map_mappingenabled(p, "key"_sym, 1);
    parameter_map_setlearning_forparameter(p, "a"_sym);
    view->canvas->keyPressedFromContentComponent(down);
    // No type and a zero end the learning, so the keys further down are played and not learned.
    parameter_map_mappingenabled(p, nullptr, 0);
    settle();
    object_attr_setlong(view, "locked"_sym, 0);
    view->canvas->selectAlone(view->canvas->boxComponentFromBox(box));
    // Both count as used, down by its mapping and right by the editor, so the result of the call
    // alone can't tell them apart. The position does.
    for (const juce::KeyPress& key : {down, right})
        EXPECT_TRUE(view->canvas->keyPressedFromContentComponent(key));
    // The box began at 20, 20. Down left it there and right moved it by one, to 21.
    EXPECT_EQ(box->patching_rect.y, 20);
    EXPECT_EQ(box->patching_rect.x, 21);
}

TEST_F(ParameterWindows, ListMappingsAndChangeThem) {
    for (const char* id : {"a", "b", "c"})
        new_parameter(id, 20);
    // The one mapping is for a key, so the window has to open with keys, though it shows
    // controllers as soon as there are some.
    map("key", "0.modifiers.-2.code.key", "a", MAP_PRESS);
    void* window = parameter_map_showmappings(p);
    ASSERT_NE(window, nullptr);
    ASSERT_NE(object_method(window, "makepatcherview"_sym, 1L), nullptr);
    EXPECT_EQ(column(window, "source"), "<space>"); // there are no others
    object_free(window);

    map("midi", "7.ctrl.0.chan.midi", "a", MAP_VALUE);
    map("midi", "8.ctrl.0.chan.midi", "b", MAP_VALUE);
    window = parameter_map_showmappings(p);
    object_method(window, "makepatcherview"_sym, 1L);
    // Channels count from 0 in a source's name and from 1 in the table, so "7.ctrl.0.chan.midi" is
    // shown as "CC#7/1". The mapping for the key is still there, but not in this list.
    EXPECT_EQ(column(window, "source"), "CC#7/1, CC#8/1");
    _jdataview* const view = ((tablebox*)object_method(window, "getviewer"_sym))->table;
    // Direction 0 puts the last one first: CC#8/1 of b comes before CC#7/1 of a.
    jdataview_sortcolumn(view, "source"_sym, 0);
    settle();
    EXPECT_EQ(column(window, "parameter"), "b, a");
    // This is CC#7/2, which belongs between the other two in falling order. It comes from outside
    // the window, and the table has to put it in its place by itself.
    map("midi", "7.ctrl.1.chan.midi", "c", MAP_VALUE);
    settle();
    EXPECT_EQ(column(window, "parameter"), "b, c, a"); // still sorted

    // Row 2 is the one of a. With CC#9/2 it has the highest source and goes to the top, so index 0
    // means a from here on.
    edit(window, "map_setvalue", "source", 2, symbol_atom("CC#9/2"));
    EXPECT_EQ(column(window, "source"), "CC#9/2, CC#8/1, CC#7/2");
    EXPECT_TRUE(can(window, "undo"));
    edit(window, "map_setvalue", "source", 0, symbol_atom("nonsense"));
    // A word is no number, so the least value stays at zero.
    edit(window, "map_setvalue", "min", 0, symbol_atom("ten"));
    EXPECT_EQ(column(window, "min"), "0.000, 0.000, 0.000");
    // The value is the place in the menu, and the cell shows the text of that item, here Scale.
    edit(window, "map_setvalue", "pickup", 0, long_atom(2));
    EXPECT_EQ(column(window, "pickup"), "Scale, Off, Off");
    run(window, "undo");
    EXPECT_EQ(column(window, "pickup"), "Off, Off, Off");
    run(window, "redo");

    // Two rows at once, by what they are and not by where they were.
    select(window, "source", 1);
    // After the edit above, row 1 is the one of b, so a and c remain.
    run(window, "removemap");
    EXPECT_EQ(column(window, "parameter"), "a, c");
    run(window, "removeallmaps");
    EXPECT_EQ(column(window, "parameter"), "");
    // All that removeallmaps took away comes back in a single step, and in the old order.
    run(window, "undo");
    EXPECT_EQ(column(window, "parameter"), "a, c");

    // Hides a box through the patcher's controller. The window offers undo as long as the last
    // step concerned mappings, so it must stop doing so now, although the patcher itself could
    // undo.
    atom box;
    atom_setobj(&box, new_slider("d", 200));
    jpatchercontroller_setattr(controller, 1, &box, "hidden"_sym, -1, 1,
                               std::vector<atom>{long_atom(1)}.data());
    EXPECT_FALSE(can(window, "undo")); // that was no mapping
    EXPECT_TRUE(jpatchercontroller_canundo(controller));
    // The window pointer must not be used from here on.
    object_free(p);
    settle(); // the window goes with it
}

TEST_F(ParameterWindows, KeepMappingsInOrderAndTheEditedOneSelected) {
    for (const char* id : {"a", "b", "c"})
        new_parameter(id, 20);
    map("midi", "7.ctrl.0.chan.midi", "a", MAP_VALUE);
    map("midi", "8.ctrl.0.chan.midi", "b", MAP_VALUE);
    map("midi", "9.ctrl.0.chan.midi", "c", MAP_VALUE);
    void* const window = parameter_map_showmappings(p);
    object_method(window, "makepatcherview"_sym, 1L);
    select(window, "parameter", 1);
    // The row in the middle is taken, because one that came back at the end of the list would show
    // a wrong order at once.
    run(window, "removemap");
    EXPECT_EQ(column(window, "parameter"), "a, c");
    run(window, "undo");
    EXPECT_EQ(column(window, "parameter"), "a, b, c");

    // The last one had a controller already.
    select(window, "parameter", 0);
    // A parameter has one mapping of this kind. When the mapping of a is given to c, the old one
    // of c with CC#9/1 goes, and the edited one moves to the end of the list.
    edit(window, "map_setvalue", "parameter", 0, symbol_atom("c"));
    EXPECT_EQ(column(window, "source"), "CC#8/1, CC#7/1");
    // No row is selected anew here. The selection has to have followed the edited mapping from row
    // 0 to row 1, so that b is what remains.
    run(window, "removemap");
    EXPECT_EQ(column(window, "parameter"), "b");
    // A name of several words may come as such.
    new_parameter("low 2", 100);
    // The name was typed as two words, and the table gets a symbol and a number. They have to be
    // joined with a space to find "low 2".
    atom words[] = {symbol_atom("low"), long_atom(2)};
    auto* const table = (tablebox*)object_method(window, "getviewer"_sym);
    void** const rows = jdataview_getallrows(table->table);
    // Called directly because edit passes a single atom.
    object_method(table, "map_setvalue"_sym, "parameter"_sym, rows[0], 2L, words);
    sysmem_freeptr(rows);
    settle();
    EXPECT_EQ(column(window, "parameter"), "low 2");
    object_free(window);
}

TEST_F(ParameterWindows, CloseTheSidebarInWhichTheyLie) {
    if (!runs_on_display())
        return;
    _jbox* const holder = new_box(p, "newobj", R"({"text": "p inner", "patcher": {"boxes": []}})");
    std::vector<_patcherview*> views;
    // Opens the mappings in the sidebar of both patchers, the outer one first, so that views[0] is
    // the outer and views[1] the inner one.
    for (void* const each : {(void*)p, (void*)jbox_get_object(holder)}) {
        object_method(each, "vis"_sym);
        settle();
        views.push_back((_patcherview*)jpatcher_get_firstview(each));
        run(views.back(), "sidebarmappings");
        ASSERT_GT(views.back()->frame->getDrawerWidth(), 0);
    }
    // The command goes to what owns the page in the inner sidebar. It must close the one in which
    // it lies, and leave the one of the patcher around it open.
    run(views[1]->frame->getSidebarPage()->owner, "closesidebar");
    EXPECT_EQ(views[1]->frame->getDrawerWidth(), 0);
    EXPECT_GT(views[0]->frame->getDrawerWidth(), 0);
}

TEST_F(ParameterWindows, UndoWhereSomethingWasEditedLast) {
    if (!runs_on_display())
        return;
    new_parameter("volume", 20);
    _jbox* const holder = new_box(p, "newobj", R"({"text": "p inner", "patcher": {"boxes": []}})");
    // From here on p is the inner patcher, so new_parameter puts its slider there. The outer one
    // is kept in around, and is put back at the end.
    _jpatcher* const around = std::exchange(p, (_jpatcher*)jbox_get_object(holder));
    atom box, hidden;
    atom_setobj(&box, new_parameter("cutoff", 20));
    atom_setlong(&hidden, 1);
    void* const inner = jpatcher_get_controller(p);
    // Gives the inner patcher a step of its own that has nothing to do with the window. The checks
    // below look at this step to see which history an undo went to.
    jpatchercontroller_setattr(inner, 1, &box, "hidden"_sym, -1, 1, &hidden);
    // The hub of the outer patcher lists the parameters of the inner one too, so one table covers
    // two undo histories.
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(around, 0);
    object_method(hub, "show_window"_sym);
    void* const window = hub->data->window;
    ASSERT_NE(window, nullptr);
    settle();
    ASSERT_EQ(column(window, "parameter_longname"), "cutoff, volume");
    // Before anything was: where the selected one lies.
    EXPECT_FALSE(can(window, "undo"));
    // Row 0 is cutoff, which lies in the inner patcher, so undo now means the history there.
    select(window, "parameter_longname", 0);
    EXPECT_TRUE(can(window, "undo"));
    run(window, "undo");
    EXPECT_FALSE(jpatchercontroller_canundo(inner));
    run(window, "redo");
    EXPECT_TRUE(jpatchercontroller_canundo(inner));
    // Row 1 is volume in the outer patcher, and this is the first edit that is made in the window.
    // From now on it decides where undo goes.
    edit(window, "param_setvalue", "parameter_longname", 1, symbol_atom("gain"));
    auto* const table = (tablebox*)object_method(window, "getviewer"_sym);
    void** const rows = jdataview_getallrows(table->table);
    // The selection is back in the inner patcher. If undo still went by the selection, it would
    // take back the hidden box and leave the name gain.
    jdataview_selectcell(table->table, "parameter_longname"_sym, rows[0]); // as a click there
    sysmem_freeptr(rows);
    run(window, "undo");
    EXPECT_EQ(column(window, "parameter_longname"), "cutoff, volume");
    EXPECT_TRUE(jpatchercontroller_canundo(inner)); // nobody asked for that
    p = around;
}

TEST_F(ParameterWindows, ListParametersAndChangeTheirSettings) {
    if (!runs_on_display())
        return;
    new_parameter("volume", 20);
    new_parameter("cutoff", 60);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "show_window"_sym);
    void* window = hub->data->window;
    ASSERT_NE(window, nullptr);
    settle();
    const auto names = [&] { return column(window, "parameter_longname"); };
    // Row 0 is cutoff, as the names are listed in order.
    edit(window, "param_setvalue", "parameter_longname", 0, symbol_atom("gain"));
    EXPECT_EQ(names(), "gain, volume"); // in its place
    EXPECT_FALSE(can(window, "redo"));
    // Goes back, forth and back again, so the names are the old ones when the loop ends.
    for (const auto& [step, expected] : {std::pair("undo", "cutoff, volume"),
                                         {"redo", "gain, volume"},
                                         {"undo", "cutoff, volume"}}) {
        EXPECT_TRUE(can(window, step));
        run(window, step);
        EXPECT_EQ(names(), expected);
    }
    auto* const table = (tablebox*)object_method(window, "getviewer"_sym);
    // Direction 1 puts the first one first, so later additions and renamings have to move to their
    // place by name.
    jdataview_sortcolumn(table->table, "parameter_longname"_sym, 1);
    settle();
    EXPECT_EQ(names(), "cutoff, volume");
    new_parameter("attack", 100);
    settle();
    EXPECT_EQ(names(), "attack, cutoff, volume");
    // Shows the rows whose name contains the text. An empty text shows all again.
    object_method(window, "performsearch"_sym, "cut");
    EXPECT_EQ(names(), "cutoff");
    object_method(window, "performsearch"_sym, "");

    // One digit for each item of a menu, as choices writes them. What can be chosen depends on the
    // type: of the five modulation modes, Enum allows the first alone, Int the first and the last,
    // and Float all.
    const struct {
        const char *type, *modmodes, *unitstyles;
    } kinds[] = {
        {"Enum", "10000", "00000000011"},
        {"Int", "10001", "11111111111"},
        {"Float", "11111", "11111111111"},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.type);
        edit(window, "param_setvalue", "parameter_type", 0, symbol_atom(kind.type));
        EXPECT_EQ(choices(window, "parameter_modmode"), kind.modmodes);
        EXPECT_EQ(choices(window, "parameter_unitstyle"), kind.unitstyles);
    }
    // The column is read from the top, so the text has to begin with Pan, followed by whatever the
    // other two rows show.
    edit(window, "param_setvalue", "parameter_unitstyle", 0, symbol_atom("Pan"));
    EXPECT_EQ(column(window, "parameter_unitstyle").find("Pan, "), 0u);
    // Row 0 was attack. As zeta it goes to the end, because the table is sorted by this column.
    edit(window, "param_setvalue", "parameter_longname", 0, symbol_atom("zeta"));
    EXPECT_EQ(names(), "cutoff, volume, zeta");
    // Undone in the patcher and not through the window. The table has to follow all the same.
    jpatchercontroller_undo(controller);
    settle();
    EXPECT_EQ(names(), "attack, cutoff, volume");
    // Two columns in one text, to compare them before and after the edits that must change
    // nothing.
    const std::string before =
        column(window, "parameter_maxval") + column(window, "parameter_range");
    for (const char* const setting : {"parameter_maxval", "parameter_range", "parameter_exponent"})
        edit(window, "param_setvalue", setting, 0, symbol_atom("zebra")); // which is no 0
    EXPECT_EQ(column(window, "parameter_maxval") + column(window, "parameter_range"), before);
    // This vector holds the atoms until the box has been given its range, and gives the items the
    // places 0, 1 and 2.
    std::vector<atom> items = {symbol_atom("sine"), symbol_atom("saw"), symbol_atom("noise")};
    edit(window, "param_setvalue", "parameter_type", 0, symbol_atom("Enum"));
    object_attr_setvalueof(jpatcher_getboxfromid(p, "attack"_sym), "_parameter_range"_sym,
                           (long)items.size(), items.data());
    // An item given by name is kept as its place, so saw becomes 1. The second name isn't in the
    // list and must leave that 1 as it is, which is why the same text is expected twice.
    for (const char* const name : {"saw", "zebra"}) { // which is no item
        edit(window, "param_setvalue", "parameter_initial", 0, symbol_atom(name));
        EXPECT_EQ(column(window, "parameter_initial"), "1, , ") << name;
    }
    _jbox* const attack = jpatcher_getboxfromid(p, "attack"_sym);
    // The text is set and then emptied. Each time the box's annotation has to hold the same as the
    // table.
    for (const char* const text : {"how it begins", ""}) { // on the box and in the table
        edit(window, "param_setvalue", "parameter_info", 0, symbol_atom(text));
        EXPECT_EQ(object_attr_getsym(attack, "annotation"_sym), gensym(text));
        // With all three cells empty, column returns an empty text without commas.
        EXPECT_EQ(column(window, "parameter_info"), *text ? "how it begins, , " : "");
    }
    // The row stays for now, even without its box, since a box that is replaced would otherwise
    // lose its place.
    object_free(jpatcher_getboxfromid(p, "cutoff"_sym));
    EXPECT_EQ(names(), "attack, cutoff, volume"); // until it is sure that nobody takes its place

    // The next window has the same columns, and those that no user can bring back.
    constexpr const char* file = "parameter_window.json";
    t_pathid folder = 0;
    preferences_savefolder(file, &folder);
    _jcolumn* const type = jdataview_getnamedcolumn(table->table, "parameter_type"_sym);
    // Hiding a column that is hidden already would be no change and would write nothing, so it is
    // shown first. The file goes after that, so what is found later was written by the hiding
    // alone.
    jcolumn_setvisible(type, 1); // an earlier run may have hidden it
    path_deletefile(file, folder);
    jcolumn_setvisible(type, 0);
    EXPECT_TRUE(path_exists(folder, file)); // kept at once
    // Hides the column with the names, which the next window has to show again.
    jcolumn_setvisible(jdataview_getnamedcolumn(table->table, "parameter_longname"_sym), 0);
    jcolumn_setwidth(jdataview_getnamedcolumn(table->table, "parameter_range"_sym), 222);
    // Closing the view takes the window along once the queue has run. The old table must not be
    // used after that, so everything below asks the next one.
    object_method(object_method(window, "getpatcherview"_sym), "close"_sym);
    settle();
    EXPECT_EQ(hub->data->window, nullptr);
    object_method(hub, "show_window"_sym);
    auto* const next = (tablebox*)object_method(hub->data->window, "getviewer"_sym);
    EXPECT_FALSE(jcolumn_getvisible(jdataview_getnamedcolumn(next->table, "parameter_type"_sym)));
    EXPECT_TRUE(
        jcolumn_getvisible(jdataview_getnamedcolumn(next->table, "parameter_longname"_sym)));
    EXPECT_EQ(jcolumn_getwidth(jdataview_getnamedcolumn(next->table, "parameter_range"_sym)), 222);
}

TEST_F(ParameterWindows, ListWhatIsSearchedAloneWhateverComesMeanwhile) {
    if (!runs_on_display())
        return;
    new_parameter("volume", 20);
    new_parameter("cutoff", 60);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "show_window"_sym);
    void* const window = hub->data->window;
    ASSERT_NE(window, nullptr);
    settle();
    object_method(window, "performsearch"_sym, "cut");
    const auto rename = [this](const char* id, const char* name) {
        object_attr_setsym(jpatcher_getboxfromid(p, gensym(id)), "_parameter_longname"_sym,
                           gensym(name));
        settle();
    };
    // Neither attack nor gain contains "cut", so neither may slip into the list while the search
    // is on.
    new_parameter("attack", 100);
    rename("volume", "gain");
    EXPECT_EQ(column(window, "parameter_longname"), "cutoff");
    // The text may stand anywhere in a name: shortcut ends with it, so this row comes into the
    // list although it wasn't there when the search began.
    rename("volume", "shortcut");
    rename("cutoff", "tone"); // stays under the hand that types it
    EXPECT_EQ(column(window, "parameter_longname"), "tone, shortcut");
    object_method(window, "performsearch"_sym, "");
    // The search has ended, so a new parameter appears without having to match anything.
    new_parameter("release", 140);
    EXPECT_TRUE(column(window, "parameter_longname").ends_with("release"));
}

TEST_F(ParameterWindows, TellTheNameThatThePatcherHasNow) {
    if (!runs_on_display())
        return;
    // The class is kept in a static variable, so it is made once however often the test runs.
    static zubclass* const c =
        class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_register("titletest"_sym, c);
    void* const device = object_alloc(c); // only such a device has banks
    object_obex_storeflags(p, "##plugdevice##"_sym, device, KFLAG_REF);
    new_parameter("volume", 20);
    show(p);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "show_window"_sym);
    object_method(hub, "showbankswindow"_sym);
    void* const mappings = parameter_map_showmappings(p);
    object_method(mappings, "makepatcherview"_sym, 1L);
    settle();
    // Gives the patcher a file name while three windows on it are open. Their titles have to
    // change without being opened anew.
    jpatcher_filename(p, "new song.zubpat", 0);
    for (void* const window : {hub->data->window, hub->data->bankswindow, mappings}) {
        void* const table = object_method(window, "getviewer"_sym);
        // The table is a box in a patcher of the window's own, and that patcher has the title.
        const std::string title = object_attr_getsym(jbox_get_patcher(table), "title"_sym)->name;
        // The extension is left out, and the space within the name has become a no-break space.
        EXPECT_TRUE(title.ends_with(" in new\u00a0song")) << title;
    }
    // The device goes last. The patcher holds a reference to it, so the patcher has to be gone,
    // with all that it has queued, before the device is freed.
    object_free(mappings);
    object_free(p);
    settle();
    object_free(device);
}

// Its record may lie where that of the last one did that went.
TEST_F(ParameterWindows, GiveNewParametersARowOfTheirOwn) {
    if (!runs_on_display())
        return;
    for (const auto& [name, x] : {std::pair("a", 20), {"b", 60}, {"c", 100}})
        new_parameter(name, x);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "show_window"_sym);
    settle();
    void* const window = hub->data->window;
    // The row in the middle goes, so that its place in memory may be given to whatever comes next.
    object_free(jpatcher_getboxfromid(p, "b"_sym));
    // Lets the hub drop the parameter for good. Otherwise its record would be kept for a while,
    // and the new one couldn't get the same address.
    param_hub_gatherandswap(hub);
    new_parameter("next", 140);
    // The comma shows that the new row is the last of several and hasn't taken over an old one.
    EXPECT_TRUE(column(window, "parameter_longname").ends_with(", next"));
}

// The patcher around it keeps what is set there, and its own file stays as it is.
TEST_F(ParameterWindows, KeepWhatIsSetInAPatcherWithAFileOfItsOwn) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    // The parameter is defined in a file of its own, which the song uses by its name as the text
    // of a box.
    folder.write("knob.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "slider", "id": "obj-1", "parameter_enable": 1,
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "depth"}}}}]}})");
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "knob"}}]}})");
    // Kept as it is, to compare it byte for byte after the song was saved.
    const std::string file = folder.read("knob.zubpat");
    auto* song = (_jpatcher*)fileload("song.zubpat", folder.id());
    ASSERT_NE(song, nullptr);
    const auto window_of = [](_jpatcher* patcher) {
        auto* const hub = (param_hub*)parameter_get_hub_for_patcher(patcher, 0);
        object_method(hub, "show_window"_sym);
        settle();
        return hub->data->window;
    };
    void* const window = window_of(song);
    ASSERT_EQ(column(window, "parameter_longname"), "depth");
    // The document is made to look saved, so the check below can tell that the edits have changed
    // it.
    jpatcher_set_dirty(song, 0);
    edit(window, "param_setvalue", "parameter_unitstyle", 0, symbol_atom("Pan"));
    edit(window, "param_setvalue", "parameter_longname", 0, symbol_atom("width"));
    EXPECT_TRUE(jpatcher_get_dirty(song));
    EXPECT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", folder.id(), 0), 0);
    object_free(song);
    // What was set belongs to the song. The other file may be used by other songs and must not be
    // written.
    EXPECT_EQ(folder.read("knob.zubpat"), file);

    // Loads the song again from the disk. The name width can come from nowhere but the song's
    // file, since the other one still says depth.
    song = (_jpatcher*)fileload("song.zubpat", folder.id());
    ASSERT_NE(song, nullptr);
    void* const next = window_of(song);
    EXPECT_EQ(column(next, "parameter_longname"), "width");
    EXPECT_EQ(column(next, "parameter_unitstyle"), "Pan");

    // Nor does it keep its patcher from a newer one.
    edit(next, "param_setvalue", "parameter_longname", 0, symbol_atom("height"));
    std::string newer = file;
    // Puts another box in front of the first one. The bracket with a line break after it is the
    // beginning of the list of boxes, and the bracket alone is replaced.
    newer.replace(newer.find("[\n"), 1, R"([{"box": {"zubclass": "slider", "id": "new"}},)");
    folder.write("knob.zubpat", newer);
    // Looks the inner patcher up each time, because reading the newer file may put another one in
    // its place.
    const auto knob = [&] {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(song, "obj-1"_sym));
    };
    // The new box shows that the file was read again, and the name height shows that what was set
    // in the song has outlived it.
    jpatcher_filechanged(knob());
    settle();
    EXPECT_TRUE(jpatcher_getboxfromid(knob(), "new"_sym));
    EXPECT_EQ(column(window_of(song), "parameter_longname"), "height");
    object_free(song);
}

TEST_F(ParameterWindows, ListBanksAndChangeThem) {
    if (!runs_on_display())
        return;
    static zubclass* const c =
        class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_register("bankswindowtest"_sym, c);
    void* const device = object_alloc(c); // only such a device has banks
    object_obex_storeflags(p, "##plugdevice##"_sym, device, KFLAG_REF);
    new_parameter("volume", 20);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "showbankswindow"_sym);
    void* const window = hub->data->bankswindow;
    ASSERT_NE(window, nullptr);
    const auto names = [&] { return column(window, "bankname"); };
    // There is a bank before anybody has added one, and it has a name by its number.
    EXPECT_EQ(names(), "Bank 1");
    for (int i = 0; i < 3; ++i)
        run(window, "addbank");
    EXPECT_EQ(names(), "Bank 1, Bank 2, Bank 3, Bank 4");
    // The first bank keeps its own name, so it can be told apart from those that were named by
    // hand.
    for (const auto& [index, name] : {std::pair(1L, "one"), std::pair(2L, "two"), {3L, "three"}})
        edit(window, "banks_setvalue", "bankname", index, symbol_atom(name));
    // An empty place is shown as a dash.
    edit(window, "banks_setvalue", "param3", 3, symbol_atom("volume"));
    EXPECT_EQ(column(window, "param3"), "-, -, -, volume");

    // Removing the first of two rows renumbers the second.
    _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
    void** const rows = jdataview_getallrows(table);
    // Row 1 is the bank called one. The two below it move up and must keep their names.
    jdataview_selectcell(table, "bankname"_sym, rows[1]);
    sysmem_freeptr(rows);
    run(window, "removebank");
    EXPECT_EQ(names(), "Bank 1, two, three");
    // The bank has to come back in its old place, before those that had moved up.
    jpatchercontroller_undo(controller);
    settle();
    EXPECT_EQ(names(), "Bank 1, one, two, three");
    object_free(p);
    settle();
    object_free(device);
}

// The whole tables, and what becomes of them when each of their cells is changed.
TEST_F(ParameterWindows, ShowAllOfTheirTables) {
    if (!runs_on_display())
        return;
    // Like new_parameter, but with more settings after the name. These have to begin with a comma,
    // as they go right behind its closing quote.
    const auto make = [this](const char* id, double x, const char* settings) {
        return new_slider(id, x,
                          (R"(, "parameter_enable": 1, "saved_attribute_attributes": {"valueof": )"
                           R"({"parameter_longname": ")" +
                           std::string(id) + "\"" + settings + "}}")
                              .c_str());
    };
    make("level", 20, R"(, "parameter_type": 0, "parameter_unitstyle": 4)");
    make("steps", 60, R"(, "parameter_type": 1, "parameter_invisible": 1, "parameter_steps": 5)");
    make("mode", 100, R"(, "parameter_type": 2, "parameter_enum": ["off", "on"])");
    make("data", 140, R"(, "parameter_type": 3, "parameter_order": 2)");
    std::string result;
    // Makes one edit and writes down the whole column afterwards, so the stored text also shows
    // changes in other rows and values that were refused.
    const auto change = [&](void* window, const char* message, const char* name, long row,
                            const atom& value) {
        edit(window, message, name, row, value);
        result += std::string(name) + " of row " + std::to_string(row) + " set to " +
                  describe(1, &value) + ": " + column(window, name) + "\n";
    };

    _parameter_map* const maps = parameter_map_frompatcher(p, 1);
    const struct {
        const char *type, *source, *name;
        uint32_t flags;
    } sources[] = {{"midi", "7.ctrl.0.chan.midi", "level", MAP_VALUE},
                   {"midi", "60.note.0.chan.midi", "steps", MAP_VALUE | MAP_PRESS},
                   {"midi", "bend.0.chan.midi", "mode", MAP_VALUE}};
    // Three kinds of source: a controller, a note, which has both flags, and the pitch bend.
    for (const auto& each : sources) {
        const _parameter_mapinfo m = {.srctype = gensym(each.type),
                                      .srcname = gensym(each.source),
                                      .dstname = gensym(each.name),
                                      .max = 127,
                                      .flags = each.flags};
        parameter_map_docreate_direct_imp(maps, &m);
    }
    void* window = parameter_map_showmappings(p);
    ASSERT_NE(object_method(window, "makepatcherview"_sym, 1L), nullptr);
    settle();
    result += "mappings\n" + whole(window);
    // The edits build on each other, so their order is part of the expected result. Some can't be
    // right, such as a parameter that nobody has or a negative number of steps, and are there to
    // show what the table makes of them.
    for (const auto& [name, value] : {std::pair("active", long_atom(0)),
                                      {"type", symbol_atom("key")},
                                      {"source", symbol_atom("CC#9")},
                                      {"parameter", symbol_atom("nobody")},
                                      {"min", float_atom(2.5)},
                                      {"max", float_atom(99)},
                                      {"exponent", float_atom(3)},
                                      {"steps", long_atom(-4)},
                                      {"steps", long_atom(6)},
                                      {"relative", long_atom(2)},
                                      {"trigger", long_atom(3)},
                                      {"pickup", long_atom(1)}})
        for (const long row : {0, 1})
            change(window, "map_setvalue", name, row, value);
    result += "mappings afterwards\n" + whole(window);
    // The window with the mappings goes before the one with the parameters is opened, so the edits
    // in the second can't touch the first.
    object_free(window);

    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "show_window"_sym);
    settle();
    window = hub->data->window;
    result += "parameters\n" + whole(window);
    // Each is made in the first and in the last of the four rows, which differ in type. Some
    // settings make sense for one type and not for another.
    for (const auto& [name, value] : {std::pair("parameter_order", long_atom(4)),
                                      {"parameter_linknames", long_atom(1)},
                                      {"parameter_linknames", long_atom(0)},
                                      {"parameter_shortname", symbol_atom("short")},
                                      {"parameter_type", symbol_atom("Int")},
                                      {"parameter_modmode", symbol_atom("Absolute")},
                                      {"parameter_invisible", symbol_atom("Hidden")},
                                      {"parameter_unitstyle", symbol_atom("Pan")},
                                      {"parameter_unitstyle", symbol_atom("nonsense")},
                                      {"parameter_units", symbol_atom("Hz")},
                                      {"parameter_exponent", float_atom(2)},
                                      {"parameter_steps", long_atom(4)},
                                      {"parameter_speedlim", float_atom(7)},
                                      {"parameter_defer", long_atom(1)},
                                      {"parameter_annotation_name", symbol_atom("title")},
                                      {"parameter_info", symbol_atom("text")},
                                      {"parameter_initial_enable", long_atom(1)},
                                      {"parameter_initial", long_atom(5)},
                                      {"parameter_liveval", float_atom(6)},
                                      {"parameter_maxval", float_atom(8)},
                                      {"tool", long_atom(2)},
                                      {"tool", long_atom(3)},
                                      {"parameter_scriptname", symbol_atom("s")}})
        for (const long row : {0, 3})
            change(window, "param_setvalue", name, row, value);
    result += "parameters afterwards\n" + whole(window);
    expect_stored("tests/parameters/steps/tables.txt", result);
}

// Numbers mean nothing to banks, and what isn't there or can't be automated has no place in them.
TEST_F(ParameterWindows, ShowAllOfTheirBanks) {
    if (!runs_on_display())
        return;
    static zubclass* const c =
        class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_register("banktabletest"_sym, c);
    void* const device = object_alloc(c); // only such a device has banks
    object_obex_storeflags(p, "##plugdevice##"_sym, device, KFLAG_REF);
    // Kinds that a bank may hold and kinds that it may not, by type and by visibility. The last
    // one is plain and is there to be removed later.
    const std::pair<const char*, const char*> kinds[] = {
        {"level", R"(, "parameter_type": 0)"},      {"steps", R"(, "parameter_type": 1)"},
        {"quiet", R"(, "parameter_invisible": 1)"}, {"secret", R"(, "parameter_invisible": 2)"},
        {"data", R"(, "parameter_type": 3)"},       {"going", ""},
    };
    for (const auto& [name, settings] : kinds)
        new_slider(name, 20,
                   (R"(, "parameter_enable": 1, "saved_attribute_attributes": {"valueof": )"
                    R"({"parameter_longname": ")" +
                    std::string(name) + "\"" + settings + "}}")
                       .c_str());
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "showbankswindow"_sym);
    void* const window = hub->data->bankswindow;
    ASSERT_NE(window, nullptr);
    const auto banks = [&](const char* when) {
        settle();
        return std::string(when) + "\n" + whole(window);
    };
    std::string result = banks("at first");
    // Both a number and names that can't be used are among the values. The column is written down
    // after each edit, along with what was posted.
    for (const auto& [name, value] : {std::pair("param1", symbol_atom("steps")),
                                      {"param8", symbol_atom("level")},
                                      {"param2", symbol_atom("nobody")},
                                      {"param3", symbol_atom("data")},
                                      {"param4", long_atom(5)},
                                      {"param1", symbol_atom("--")},
                                      {"param8", symbol_atom("")},
                                      {"param5", symbol_atom("going")},
                                      {"bankname", symbol_atom("first ones")},
                                      {"bankname", symbol_atom("")}}) {
        edit(window, "banks_setvalue", name, 0, value);
        result += std::string(name) + " set to " + describe(1, &value) + ": " +
                  column(window, name) + " " + posted() + "\n";
    }
    // Adds a bank through the controller and not through the window, so the table has to notice
    // it.
    atom far[] = {symbol_atom(""), long_atom(3), symbol_atom("far")};
    object_method_typed(controller, "parameterbanks_newbank"_sym, 3, far, nullptr);
    // This parameter was put into param5 above, so the table has to show a place whose parameter
    // has gone.
    object_free(jpatcher_getboxfromid(p, "going"_sym));
    result += banks("one is far away, and a parameter is gone");
    _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
    void** const rows = jdataview_getallrows(table);
    // Two rows are selected at once, which the commands below have to cope with.
    jdataview_selectrows(table, {rows[0], rows[1]});
    sysmem_freeptr(rows);
    run(window, "addbank");
    result += "added: " + column(window, "bankname") + "\n";
    run(window, "removebank");
    result += "removed: " + column(window, "bankname") + ", " +
              jpatchercontroller_topundoname(controller) + "\n";
    // What can be done after the last removal, one line for each command.
    for (const char* const command : {"undo", "redo", "removebank", "addbank"})
        result += std::string(command) + (can(window, command) ? " can" : " can't") + "\n";
    expect_stored("tests/parameters/steps/banktable.txt", result);
    object_free(p);
    settle();
    object_free(device);
}

// Where it was, with the same columns in the same order, sorted as they were.
TEST_F(ParameterWindows, BeginAsTheLastOneWasLeft) {
    if (!runs_on_display())
        return;
    constexpr const char* file = "parameter_window.json";
    t_pathid folder = 0;
    preferences_savefolder(file, &folder);
    // A state as an earlier window might have left it, with difficult parts: a column that doesn't
    // exist, one with a width of 0 and one with no width at all. Many columns aren't named in it.
    _dictionary* const left = parse(R"({"rect": [130.0, 90.0, 720.0, 240.0], "state": {
        "columns": [{"name": "tool", "width": 24}, {"name": "parameter_units", "width": 77},
                    {"name": "nonsense", "width": 50}, {"name": "parameter_order", "width": 0},
                    {"name": "parameter_longname", "width": 151}, {"name": "parameter_type"},
                    {"name": "parameter_maxval", "width": 140}],
        "sortcolumn": "parameter_longname", "sortdirection": 0}})");
    ASSERT_EQ(dictionary_write(left, file, folder), 0);
    object_free(left);
    new_parameter("volume", 20);
    new_parameter("attack", 60);
    show(p);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    // Reads the file anew each time, so the text shows what is on the disk and not what the window
    // has in mind.
    const auto left_now = [&] {
        _dictionary* d = nullptr;
        dictionary_read(file, folder, &d);
        const std::string text = json(d);
        object_free(d);
        return text + "\n";
    };
    // Opens the window and writes down its place, its visible columns from left to right with
    // their widths, and the names in the order in which they are sorted.
    const auto opened = [&] {
        object_method(hub, "show_window"_sym);
        settle();
        void* const window = hub->data->window;
        _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
        _rect r{};
        patcherview_get_rect(object_method(window, "getpatcherview"_sym), &r);
        char place[64];
        snprintf(place, sizeof place, "%g %g %g %g:", r.x, r.y, r.width, r.height);
        std::string all = place;
        for (long i = 0; i < jdataview_getnumcolumns(table); ++i)
            if (const _jcolumn* const c = jdataview_getnthcolumn(table, i); c && !c->hidden)
                all += std::string(" ") + c->name->name + " " + std::to_string(c->width);
        return all + ", " + column(window, "parameter_longname") + "\n";
    };
    std::string result = "opened " + opened();
    void* window = hub->data->window;
    _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
    void* const view = object_method(window, "getpatcherview"_sym);
    // Left, top, width and height, none of them as in the file, so the next window can't get them
    // from the old state.
    atom rect[] = {float_atom(70), float_atom(80), float_atom(650), float_atom(222)};
    object_attr_setvalueof(view, "rect"_sym, 4, rect);
    settle();
    jdataview_sortcolumn(table, "parameter_units"_sym, 1);
    // Showing a column writes the file at once, and the window is still open when it is read in
    // the next line.
    jcolumn_setvisible(jdataview_getnamedcolumn(table, "parameter_steps"_sym), 1);
    result += "a column came " + left_now();
    // Changed after the file was last looked at, so the text after closing shows whether this
    // width was kept as well.
    jcolumn_setwidth(jdataview_getnamedcolumn(table, "parameter_units"_sym), 88);
    object_method(view, "close"_sym);
    settle();
    result += "closed " + left_now() + "opened again " + opened();
    object_method(object_method(hub->data->window, "getpatcherview"_sym), "close"_sym);
    settle();
    // Without the file the window has to begin with its defaults. It was closed before, or it
    // might write the file again.
    path_deletefile(file, folder);
    // Drops what was posted until now, so the end of the result holds only what opening without a
    // file has to say.
    posted();
    result += "without a file " + opened() + posted();
    expect_stored("tests/parameters/steps/windowstate.txt", result);
}

// As long as the document can't be saved, nothing can be set. Each change is told to those who show
// it.
TEST_F(ParameterWindows, FollowTheirPatcher) {
    if (!runs_on_display())
        return;
    new_parameter("volume", 20);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
    object_method(hub, "show_window"_sym);
    settle();
    void* const window = hub->data->window;
    std::string told;
    // Notes the names of the messages that the window sends to those who are attached to it.
    Listener listener([&](symbol* message, void*, void*) { told += message->name + " "s; });
    listener.attach(window);
    std::string result;
    // Writes down which commands are enabled, what the first row is like and what was told since
    // the last look. The notes are emptied on the way, so each look stands for one change.
    const auto look = [&](const char* when) {
        result += std::string(when) + ":";
        for (const char* const each :
             {"snapshotpatcher", "restorepatchersnapshot", "backtodefault", "windsave",
              "windsaveas", "undo", "redo", "sidebarsearchbarenabler", "autosavesnapshotenabler"})
            result += std::string(" ") + each + (can(window, each) ? " can" : " can't");
        _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
        void** const rows = jdataview_getallrows(table);
        result += "\n  " + cell(table, "parameter_longname"_sym, rows[0]) +
                  (jdataview_isenabled(table, rows[0], -1) ? "" : " disabled") + "\n  told " +
                  std::exchange(told, {}) + "\n";
        sysmem_freeptr(rows);
    };
    look("without a window of its own");
    object_method(p, "vis"_sym);
    settle();
    look("with one");
    // Changed on the patcher itself, so the window has to find out that its cells and commands are
    // off now.
    object_attr_setchar(p, "cansave"_sym, 0);
    look("it can't be saved");
    // An attempt to set something while the document can't be saved. The look after it shows the
    // old name if it was refused.
    edit(window, "param_setvalue", "parameter_longname", 0, symbol_atom("gain"));
    look("nothing was set");
    object_attr_setchar(p, "cansave"_sym, 1);
    look("it can be saved");
    // Switched on twice and then off, so the notes show whether a second switch to the same state
    // is told again.
    for (const long on : {1, 1, 0}) {
        object_method(window, "setautosavesnapshotstate"_sym, on);
        look(object_method(window, "getautosavesnapshotstate"_sym) ? "it saves its snapshot"
                                                                   : "it saves none");
    }
    run(window, "snapshotpatcher");
    look("a snapshot was taken");
    object_method(window, "performsearch"_sym, "zebra");
    result += "searched: " + column(window, "parameter_longname") + "\n";
    // No text at all ends the search, just as an empty one does in the other tests.
    object_method(window, "performsearch"_sym, nullptr);
    result += "not any more: " + column(window, "parameter_longname") + "\n";
    expect_stored("tests/parameters/steps/windowcommands.txt", result);
}

// As somebody does who has set up one song and takes it over into the next.
TEST_F(ParameterWindows, KeepMappingsInFiles) {
    const TestFolder folder;
    new_parameter("a", 20);
    new_parameter("b", 60);
    _parameter_map* const table = parameter_map_frompatcher(p, 1);
    // One mapping for each of the two tabs, with different ranges, so the numbers tell which tab
    // is shown.
    for (const _parameter_mapinfo& m : {_parameter_mapinfo{.srctype = "midi"_sym,
                                       .srcname = "7.ctrl.0.chan.midi"_sym,
                                       .dstname = "a"_sym,
                                       .min = 10,
                                       .max = 90,
                                       .flags = MAP_VALUE},
                                        {.srctype = "key"_sym,
                                        .srcname = "0.modifiers.-2.code.key"_sym,
                                        .dstname = "b"_sym,
                                        .max = 127,
                                        .flags = MAP_PRESS}})
        parameter_map_docreate_direct_imp(table, &m);
    show(p);
    const std::string all = maps();
    void* const window = parameter_map_showmappings(p);
    auto* const page = (_patcherview*)object_method(window, "makepatcherview"_sym, 1L);
    settle();
    // Clicks into the row of tabs at a part of its width. A quarter lies in the left of two tabs
    // and three quarters in the right one. The result is what the table then shows, such as "a
    // 10.000 90.000".
    const auto choose_tab = [=](double part) {
        _rect rect{};
        patcherview_get_rect(page, &rect);
        press(page, rect.width * part, 15);
        release(page, rect.width * part, 15);
        settle();
        return column(window, "parameter") + " " + column(window, "min") + " " +
               column(window, "max");
    };
    // While something is being mapped, the tab also decides what is learned. Choosing the other
    // tab has to change the type from midi to key, and back.
    parameter_map_mappingenabled(p, "midi"_sym, 1);
    symbol* learned = nullptr;
    EXPECT_EQ(choose_tab(0.75), "b 0.000 127.000");
    EXPECT_TRUE(parameter_map_ismapping(p, &learned) && learned == "key"_sym);
    EXPECT_EQ(choose_tab(0.25), "a 10.000 90.000");
    EXPECT_TRUE(parameter_map_ismapping(p, &learned) && learned == "midi"_sym);
    parameter_map_mappingenabled(p, nullptr, 0);

    // The functions put in below are plain pointers and can't capture anything, so the folder has
    // to be static. It is set separately because a static variable is initialized once.
    static t_pathid chosen;
    chosen = folder.id("maps");
    const KeptDesktop desktop;
    // Answers the dialog for saving without showing one. It checks the name that is proposed,
    // gives the folder, and returns 0 for a file that was chosen.
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        EXPECT_STREQ(name, "Untitled.zubmap");
        *path = chosen;
        return 0;
    };
    // Answers the dialog for opening with the same file that was saved.
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, "Untitled.zubmap");
        *path = chosen;
        return 0;
    };
    run(window, "savemappings");
    run(window, "removeallmaps");
    EXPECT_EQ(maps(), "");
    // With no mappings left there is nothing to save.
    EXPECT_FALSE(can(window, "savemappings"));
    run(window, "loadmappings");
    EXPECT_EQ(maps(), all);
    // The text from maps has no ranges in it, so the table is asked whether 10 and 90 have come
    // back too.
    EXPECT_EQ(choose_tab(0.25), "a 10.000 90.000");

    // The box does the same without a window.
    path_setdefault(folder.id("maps"), 0);
    const Making making(p);
    _jbox* const box = new_box(p, "newobj", R"({"id": "m", "text": "mappings"})");
    void* const object = jbox_get_object(box);
    ASSERT_TRUE(object);
    // Sends a message with one argument and waits for its effect.
    const auto send = [=](const char* message, atom argument) {
        object_method_typed(object, gensym(message), 1, &argument, nullptr);
        settle();
    };
    // The name is given without an extension, for writing and for reading, and the file has to be
    // found again under it.
    send("write", symbol_atom("song"));
    run(window, "removeallmaps");
    send("read", symbol_atom("song"));
    EXPECT_EQ(maps(), all);
    // The box can start and end learning as well, with 1 and 0 for each of the two types.
    for (const char* type : {"key", "midi"}) {
        send(type, long_atom(1));
        EXPECT_TRUE(parameter_map_ismapping(p, &learned) && learned == gensym(type)) << type;
        send(type, long_atom(0));
        EXPECT_FALSE(parameter_map_ismapping(p, nullptr)) << type;
    }
}

TEST_F(ParameterWindows, SetParametersToTheirInitialValuesAndBack) {
    if (!runs_on_display())
        return;
    const TestFolder folder;
    // The first slider has an initial value of 20 that is switched on, and the second has none.
    // The tools below have to treat them differently.
    folder.write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "slider", "id": "k", "parameter_enable": 1,
            "patching_rect": [20, 20, 20, 100],
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "depth",
                "parameter_initial": [20], "parameter_initial_enable": 1}}}},
        {"box": {"zubclass": "slider", "id": "l", "parameter_enable": 1,
            "patching_rect": [60, 20, 20, 100],
            "saved_attribute_attributes": {"valueof": {"parameter_longname": "width"}}}}]}})");
    auto* const song = (_jpatcher*)fileload("song.zubpat", folder.id());
    ASSERT_TRUE(song);
    object_method(song, "vis"_sym);
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(song, 0);
    object_method(hub, "show_window"_sym);
    settle();
    void* const window = hub->data->window;
    // Whatever its name says, this column shows the present value: it goes from "20." to "50."
    // when the slider is set to 50.
    const auto values = [=] { return column(window, "parameter_maxval"); };
    const auto set = [=](const char* id, long value) {
        object_method_long(jpatcher_getboxfromid(song, gensym(id)), "int"_sym, value, nullptr);
        settle();
    };
    // The places in the menu of the column called tool. The second is a line between items, which
    // is why choices gives "1011".
    enum { REVEAL, SEPARATOR, SET_INITIAL, UPDATE_INITIAL };
    const auto use_tool = [=](long row, long item) {
        edit(window, "param_setvalue", "tool", row, long_atom(item));
    };
    ASSERT_EQ(column(window, "parameter_longname"), "depth, width");
    EXPECT_EQ(choices(window, "tool"), "1011");
    // The first slider took its initial value when the song was loaded.
    EXPECT_EQ(values(), "20., 0.");
    set("k", 50);
    set("l", 60);
    EXPECT_EQ(values(), "50., 60.");
    use_tool(0, SET_INITIAL);
    // The second slider has no initial value at this point, so it stays at 60 while the first goes
    // back to 20.
    use_tool(1, SET_INITIAL); // which it doesn't have
    EXPECT_EQ(values(), "20., 60.");
    // Takes the present 60 as the initial value, so from here on both have one.
    use_tool(1, UPDATE_INITIAL);
    set("k", 70);
    use_tool(0, UPDATE_INITIAL);
    EXPECT_EQ(column(window, "parameter_initial"), "70., 60.");
    set("k", 1);
    set("l", 2);
    // Applies to all parameters at once: 1 and 2 become 70 and 60 again.
    run(window, "backtodefault");
    EXPECT_EQ(values(), "70., 60.");

    // Saving from here saves the document.
    EXPECT_TRUE(jpatcher_get_dirty(song));
    run(window, "windsave");
    EXPECT_FALSE(jpatcher_get_dirty(song));
    EXPECT_NE(folder.read("song.zubpat").find("70"), std::string::npos);
    EXPECT_TRUE(can(window, "snapshotpatcher"));
    // There is nothing to go back to until a snapshot has been taken.
    EXPECT_FALSE(can(window, "restorepatchersnapshot"));
    run(window, "snapshotpatcher");
    set("k", 3);
    // The snapshot was taken at 70 and 60, so the 3 that came after it is gone.
    run(window, "restorepatchersnapshot");
    EXPECT_EQ(values(), "70., 60.");
    object_method(window, "setautosavesnapshotstate"_sym, 1L);
    // The switch in the window is an attribute of the patcher, so it is part of the document,
    // which has to be saved again, and can be undone.
    EXPECT_TRUE(object_attr_getlong(song, "autosavesnapshot"_sym));
    EXPECT_TRUE(object_method(window, "getautosavesnapshotstate"_sym));
    EXPECT_TRUE(jpatcher_get_dirty(song));
    int told = 0;
    // Counts one kind of message. The tests ask for more than none, as it doesn't matter how often
    // it is told.
    Listener box([&](symbol* message, void*, void*) {
        told += message == "updateautosavesnapshotstate"_sym;
    });
    box.attach(window);
    run(window, "undo");
    EXPECT_FALSE(object_method(window, "getautosavesnapshotstate"_sym));
    EXPECT_GT(told, 0);
    told = 0;
    // Set on the patcher and not in the window, yet those who show the state have to hear of it.
    object_attr_setlong(song, "autosave"_sym, 1); // as the inspector does
    EXPECT_GT(told, 0);

    // In the order that they have by hand.
    edit(window, "param_setvalue", "parameter_order", 0, long_atom(2));
    edit(window, "param_setvalue", "parameter_order", 1, long_atom(1));
    _jdataview* const table = ((tablebox*)object_method(window, "getviewer"_sym))->table;
    // The first one has 2 and the second 1, so rising order is "width, depth", the reverse of how
    // their names sort.
    for (const auto& [direction, names] : {std::pair(1L, "width, depth"), {0L, "depth, width"}}) {
        jdataview_sortcolumn(table, "parameter_order"_sym, direction);
        settle();
        EXPECT_EQ(column(window, "parameter_longname"), names);
    }
    jpatcher_set_dirty(song, 0);
    object_free(song);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
