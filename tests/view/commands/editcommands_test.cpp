// What each command of the Edit, Object and Arrange menus makes of the selection. Undo has to take
// all of it back.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/patcher.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/menus/jmenu.h"
#include "view/commands/viewcommands.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Lines = std::vector<std::string>;

// start() builds a small patcher and its view, select() picks boxes and cords by letter, and run()
// sends a command. state() writes the patcher down as lines of text, and changes() tells two such
// states apart, so a test can name just what a command altered and see that undo leaves nothing
// behind.
class EditCommands : public ViewTest {
protected:
    // Four boxes, of which the last is selected by no test, and two cords.
    void start() {
        p = new_patcher();
        const char* const boxes[] = {
            R"({"id": "a", "patching_rect": [100, 100, 50, 20]})",
            R"({"id": "b", "patching_rect": [210, 205, 60, 30]})",
            R"({"id": "c", "patching_rect": [330, 93, 50, 20]})",
            R"({"id": "d", "patching_rect": [20, 300, 50, 20]})",
        };
        for (const char* const each : boxes)
            new_box(p, "viewbox", each);
        cord = connect(box("a"), 0, box("b"), 0);
        // Two bends at y 150, as a flat list of x and y. The other cord gets none, so state()
        // writes it as just "c-b".
        atom corner[4];
        for (int i = 0; const double each : {110, 150, 220, 150})
            atom_setfloat(corner + i++, each);
        object_attr_setvalueof(cord, "midpoints"_sym, 4, corner);
        other = connect(box("c"), 1, box("b"), 0);
        view = show(p, 800, 600);
        patcherview_set_locked(view, 0);
        // Without this the moved boxes might snap to the grid or to each other, and the expected
        // places wouldn't be plain sums.
        view->gridsnap = view->objectsnap = 0;
    }
    _jbox* box(const char* id) const { return jpatcher_getboxfromid(p, gensym(id)); }

    // The letters of boxes; "|" is the first cord, "/" the other one.
    void select(const std::string& what) {
        std::vector<atom> boxes, cords;
        for (const char each : what)
            if (each == '|' || each == '/')
                atom_setobj(&cords.emplace_back(), each == '|' ? cord : other);
            else
                atom_setobj(&boxes.emplace_back(), box(std::string(1, each).c_str()));
        // Both lists are set even when empty, so nothing of an earlier selection stays: select("")
        // leaves nothing selected.
        view->canvas->setSelectedBoxes((long)boxes.size(), boxes.data());
        view->canvas->setSelectedLines((long)cords.size(), cords.data());
    }
    // Sends the command to the view as a message without arguments, as a script would, so no menu
    // is needed.
    void run(const char* command) {
        atom answer;
        object_method_typed(view, gensym(command), 0, nullptr, &answer);
    }

    static std::string place(const _rect& r) {
        char text[100];
        snprintf(text, sizeof text, " %g %g %g %g", r.x, r.y, r.width, r.height);
        return text;
    }
    // Names the attributes that aren't 0, each after a blank, in the order they are given.
    static std::string flags(void* x, std::initializer_list<const char*> names) {
        std::string text;
        for (const char* const name : names)
            if (object_attr_getchar(x, gensym(name)))
                text += std::string(" ") + name;
        return text;
    }
    // A line for each box and cord, which begins with its name, and one for the order.
    Lines state() const {
        Lines lines;
        // The list runs from back to front: it starts as "d c b a", and bfront on c makes it "d b
        // a c".
        std::string order = "order";
        for (const linklistelem* e = p->boxes->head; e; e = e->next) {
            auto* const x = (_jbox*)e->thing;
            order += std::string(" ") + x->id->name;
            lines.push_back(x->id->name + place(x->patching_rect) +
                            flags(x, {"hidden", "ignoreclick", "background"}) +
                            (x->presentation ? " presented" + place(x->presentation_rect) : "") +
                            (jboxgroup_boxisgrouped(x) ? " grouped" : ""));
        }
        for (const linklistelem* e = p->lines->head; e; e = e->next) {
            auto* const x = (_jpatchline*)e->thing;
            if (!x->box1 || !x->box2)
                continue; // it retreats
            std::string line = std::string(x->box1->id->name) + "-" + x->box2->id->name;
            // A cord without bends may have no trail at all. The corners are rounded, so the text
            // doesn't hang on fractions that a move leaves.
            for (int64_t i = 0; x->trail && i < x->trail->count; ++i) {
                char corner[100];
                snprintf(corner, sizeof corner, " %g,%g", std::round(x->trail->points[i].x),
                         std::round(x->trail->points[i].y));
                line += corner;
            }
            if (x->wiretap)
                line += " watched " + std::to_string(x->wiretap_flags);
            lines.push_back(line + flags(x, {"hidden"}));
        }
        // Sorted, so a box that only moves in the stacking order alters nothing but the last line,
        // which is added after the sort.
        std::sort(lines.begin(), lines.end());
        lines.push_back(order);
        return lines;
    }
    // The lines that are new, and the names of those that are gone.
    static std::string changes(const Lines& before, const Lines& after) {
        // The name is the text before the first blank, or the whole line if there is none, as for
        // a cord without bends. A box that is now hidden gives its new line only, since its name
        // is still there; a deleted one gives "no a". Two equal states give an empty string.
        const auto name = [](const std::string& line) { return line.substr(0, line.find(' ')); };
        std::string text;
        for (const std::string& line : after)
            if (std::find(before.begin(), before.end(), line) == before.end())
                text += (text.empty() ? "" : ", ") + line;
        for (const std::string& line : before)
            if (std::none_of(after.begin(), after.end(),
                             [&](const std::string& each) { return name(each) == name(line); }))
                text += (text.empty() ? "no " : ", no ") + name(line);
        return text;
    }

    _jpatcher* p = nullptr;
    _patcherview* view = nullptr;
    _jpatchline *cord = nullptr, *other = nullptr;
};

} // namespace

TEST_F(EditCommands, ChangeWhatIsSelectedAndAreUndone) {
    start_objects();
    // The expected places follow from start(). For align_center the three boxes span x 100 to 380,
    // with the middle at 240, so a, 50 wide, goes to 215, and b, 60 wide, is at 210 already.
    // Spreading a, c and d puts a halfway between 20 and 330, at 175. The bend next to a moved box
    // goes along: a moves by 75, and its bend goes from 110 to 185. Copies come 15 further right
    // and down.
    const struct {
        // The letters are those that select() takes.
        const char *selected, *command;
        // Lines as changes() gives them: what is new comes first, in the order of the state, and
        // then the names that have gone.
        const char* changes;
        const char* first; // another command that goes before
    } cases[] = {
        {"a", "hide", "a 100 100 50 20 hidden", ""},
        {"|", "hide", "a-b 110,150 220,150 hidden", ""},
        {"a|", "hide", "a 100 100 50 20 hidden, a-b 110,150 220,150 hidden", ""},
        {"ab", "show", "a 100 100 50 20, b 210 205 60 30", "hide"},
        {"a", "ignoreclick", "a 100 100 50 20 ignoreclick", ""},
        {"a", "respondtoclick", "a 100 100 50 20", "ignoreclick"},
        {"a", "addtopresentation", "a 100 100 50 20 presented 100 100 50 20", ""},
        {"a", "removefrompresentation", "a 100 100 50 20", "addtopresentation"},
        {"a", "includebg", "a 100 100 50 20 background, order a d c b", ""},
        {"a", "excludebg", "a 100 100 50 20", "includebg"},
        {"abc", "align_left", "a-b 110,150 110,150, b 100 205 60 30, c 100 93 50 20", ""},
        {"abc", "align_center", "a 215 100 50 20, a-b 225,150 220,150, c 215 93 50 20", ""},
        {"abc", "align_right", "a 330 100 50 20, a-b 340,150 330,150, b 320 205 60 30", ""},
        {"abc", "align_top", "a 100 93 50 20, b 210 93 60 30", ""},
        {"abc", "align_middle", "a 100 154 50 20, b 210 149 60 30, c 330 154 50 20", ""},
        {"abc", "align_bottom", "a 100 215 50 20, c 330 215 50 20", ""},
        {"acd", "distribute_horizontally", "a 175 100 50 20, a-b 185,150 220,150", ""},
        {"abc", "distribute_vertically", "a 100 149 50 20", ""},
        {"ab", "lineup", "b 210 100 60 30", ""},
        {"ab|", "lineup", "b 210 100 60 30", ""},
        {"|", "lineup", "a-b 110,162 220,162", ""},
        {"|", "removesegment", "a-b 110,150", ""},
        {"|", "route", "a-b 110,192 220,192", ""},
        {"|", "addwiretap_watch", "a-b 110,150 220,150 watched 1", ""},
        {"ab", "boxgroup_create", "a 100 100 50 20 grouped, b 210 205 60 30 grouped", ""},
        {"ab", "boxgroup_delete", "a 100 100 50 20, b 210 205 60 30", "boxgroup_create"},
        {"c", "bfront", "order d b a c", ""},
        {"c", "forward", "order d b c a", ""},
        {"b", "backward", "order d b c a", ""},
        {"b", "back", "order b d c a", ""},
        {"a", "clr", "order d c b, no a, no a-b", ""},
        {"|", "clr", "no a-b", ""},
        {"c|", "clr", "order d b a, no a-b, no c, no c-b", ""},
        {"ab", "cut", "order d c, no a, no a-b, no b, no c-b", ""},
        {"ab", "dup",
         "obj-1 115 115 50 20, obj-1-obj-2 125,165 235,165, obj-2 225 220 60 30, order d c b a "
         "obj-2 obj-1",
         ""},
        {"ab", "paste",
         "obj-1 115 115 50 20, obj-1-obj-2 125,165 235,165, obj-2 225 220 60 30, order d c b a "
         "obj-2 obj-1",
         "copy"},
        {"ab", "encapsulate",
         "c-obj-1, obj-1 100 100 50 22, order d c obj-1, no a, no a-b, no b, no c-b", ""},
        {"ab", "copy", "", ""},
        {"ab", "selectall", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.command) + " " + c.selected);
        // A new patcher for each case, so neither its steps nor its boxes carry over to the next.
        // The clipboard isn't renewed, which is why the case for paste does its own copy first.
        start();
        select(c.selected);
        if (*c.first)
            run(c.first);
        // Taken after the preparing command, so that one's effect is part of the starting point
        // and a single undo must come back to here and not further.
        const Lines before = state();
        void* const controller = jpatcher_get_controller(p);
        const bool could = jpatchercontroller_canundo(controller) != 0;
        run(c.command);
        // Only what the program moves glides there.
        EXPECT_EQ(view->canvas->getZoomController().animationTime, 0);
        const Lines after = state();
        EXPECT_EQ(changes(before, after), c.changes);
        // For copy and selectall, which leave the patcher as it was: whether undo is possible must
        // not change.
        if (after == before) { // it leaves no step
            EXPECT_EQ(jpatchercontroller_canundo(controller) != 0, could);
        } else {
            // One undo has to restore all lines, with places, order, cords and names, however many
            // boxes the command touched, and one redo has to give the same result as the command
            // did.
            jpatchercontroller_undo(controller);
            EXPECT_EQ(changes(before, state()), "");
            jpatchercontroller_redo(controller);
            EXPECT_EQ(changes(after, state()), "");
        }
        object_free(p);
        pass_time(0);
    }
}

// Undo and redo carry the name of the step they would take, and it has to follow as the steps are
// walked back and forth.
TEST_F(EditCommands, NameTheStepThatUndoAndRedoTake) {
    read_interface();
    start();
    // As the menu shows it once it has asked.
    const auto shown = [this](const char* command) {
        char text[2048] = "";
        if (!object_commandenabled(view, gensym(command)))
            return std::string("-");
        // The text is read from the native menu that holds the first item with this command, not
        // from a title kept elsewhere, so it is what a user would see.
        const t_jmenuitem* const item = jcommand_lookup(gensym(command))->items->front();
        jm_gettext(item->parent->native, item->index, text);
        return std::string(text);
    };
    const auto both = [&] { return shown("undo") + ", " + shown("redo"); };
    // Building the patcher in start() leaves no step, so neither command is offered yet.
    EXPECT_EQ(both(), "-, -");
    select("ab");
    run("hide");
    run("dup");
    // The first row only looks, after hide and dup. Two undos then lead back to the start, where
    // undo has nothing left, and two redos lead to the end again. In between, undo names the
    // earlier step and redo the later one.
    const struct {
        const char *command, *shown;
    } steps[] = {
        {nullptr, "Undo Duplicate, -"},   {"undo", "Undo Hide on Lock, Redo Duplicate"},
        {"undo", "-, Redo Hide on Lock"}, {"redo", "Undo Hide on Lock, Redo Duplicate"},
        {"redo", "Undo Duplicate, -"},
    };
    for (const auto& each : steps) {
        if (each.command)
            run(each.command);
        EXPECT_EQ(both(), each.shown);
    }
}

// As menus show them, and as scripts get them.
TEST_F(EditCommands, AreOfferedWhereTheyCanDoSomething) {
    start();
    // Selects anew and lists the commands that are enabled, in the order of the array below and
    // not in that of the menus.
    const auto offered = [this](const char* selected) {
        select(selected);
        std::string all;
        for (const char* const each : {"undo",
                                       "cut",
                                       "copy",
                                       "dup",
                                       "clr",
                                       "selectall",
                                       "hide",
                                       "show",
                                       "ignoreclick",
                                       "respondtoclick",
                                       "lineup",
                                       "align_left",
                                       "distribute_vertically",
                                       "fixwidth",
                                       "encapsulate",
                                       "deencapsulate",
                                       "boxgroup_create",
                                       "boxgroup_delete",
                                       "bfront",
                                       "route",
                                       "removesegment",
                                       "addwiretap_watch",
                                       "removewiretap",
                                       "lockbackground"})
            if (object_commandenabled(view, gensym(each)))
                all += std::string(all.empty() ? "" : " ") + each;
        return all;
    };
    // Selecting leaves no step, so undo is missing from this and from the lists that follow.
    EXPECT_EQ(offered(""), "selectall lockbackground");
    // Nothing is hidden or ignores clicks yet, so show and respondtoclick are missing while their
    // opposites are there.
    EXPECT_EQ(offered("a"), "cut copy dup clr selectall hide ignoreclick fixwidth encapsulate "
                            "bfront lockbackground");
    // A second box brings what needs a pair: lineup, align_left and boxgroup_create. Only a third
    // one, below, brings distribute_vertically.
    EXPECT_EQ(offered("ab"), "cut copy dup clr selectall hide ignoreclick lineup align_left "
                             "fixwidth encapsulate boxgroup_create bfront lockbackground");
    EXPECT_EQ(offered("abc"), "cut copy dup clr selectall hide ignoreclick lineup align_left "
                              "distribute_vertically fixwidth encapsulate boxgroup_create bfront "
                              "lockbackground");
    // Cords can be cleared, hidden and routed, but not cut or copied. Of the two only the first
    // has bends, so removesegment is missing for the other, and it is missing again when both are
    // selected.
    EXPECT_EQ(offered("|"), "clr selectall hide lineup route removesegment addwiretap_watch "
                            "lockbackground");
    EXPECT_EQ(offered("/"), "clr selectall hide lineup route addwiretap_watch lockbackground");
    EXPECT_EQ(offered("|/"), "clr selectall hide lineup route addwiretap_watch lockbackground");
    EXPECT_TRUE(object_commandenabled(view, "add_newobj"_sym));
    // A locked view offers none of the commands in the list, even those that need no selection.
    patcherview_set_locked(view, 1);
    EXPECT_EQ(offered("ab"), "");
    EXPECT_FALSE(object_commandenabled(view, "add_newobj"_sym));

    patcherview_set_locked(view, 0);
    select("ab");
    EXPECT_TRUE(object_commandenabled(view, "lineupconnections"_sym));
    // Has to come before the view changes, so that both boxes have a place in the presentation and
    // can be selected there.
    run("addtopresentation");
    patcherview_set_presentation(view, 1);
    select("ab");
    EXPECT_TRUE(object_commandenabled(view, "lineup"_sym));
    EXPECT_FALSE(object_commandenabled(view, "lineupconnections"_sym)) << "no cord is seen";

    // A line in the "#P" form can only be pasted, while a dictionary with boxes could also take
    // the place of a whole selection's objects, so only that one enables pastereplace.
    for (const auto& [copied, replaces] : {std::pair("#P newex 10 20 50 196617 + 5;", false),
                                           std::pair(R"({"boxes": []})", true)}) {
        systemclip_puttext(copied, (long)strlen(copied));
        EXPECT_TRUE(object_commandenabled(view, "paste"_sym)) << copied;
        EXPECT_EQ(object_commandenabled(view, "pastereplace"_sym) != 0, replaces) << copied;
    }
}

// For letters, as a few lines that nobody reads.
TEST_F(EditCommands, CopyBoxesAlsoInAShortForm) {
    start_objects();
    std::string copied[2];
    // The flag is also the index: copied[0] is the readable form and copied[1] the short one.
    for (const bool isshort : {false, true}) {
        start();
        select("ab");
        run(isshort ? "copycompressed" : "copy");
        long length = 0;
        // An empty handle that the clipboard fills. A handle points to the pointer, so *text is
        // the characters, and they are copied into the string before the handle is freed.
        const sysmem_handle text = sysmem_newhandle(0);
        ASSERT_EQ(systemclip_gettext(&length, text), 0);
        copied[isshort] = *text;
        sysmem_freehandle(text);
        // Either form has to work as a source: two boxes join the four. The patcher is new in each
        // round, so the count is 6 both times.
        run("paste");
        EXPECT_EQ(jpatcher_get_count(p), 6);
        object_free(p);
        pass_time(0);
    }
    // The readable form names the class of the boxes in plain letters, while the short one must
    // not contain it.
    EXPECT_NE(copied[0].find("viewbox"), std::string::npos);
    EXPECT_EQ(copied[1].find("viewbox"), std::string::npos);
}

// A class with a face comes as such, any other one as the text of an object.
TEST_F(EditCommands, InsertWhatIsNamed) {
    start_objects();
    start();
    // Describes the last box in the list, which is the one just made. "-" stands for a box without
    // a text field, which differs from one whose text is empty.
    const auto inserted = [this] {
        const auto* const made = (const _jbox*)p->boxes->tail->thing;
        const char* const text =
            made->textfield ? (const char*)object_method(made->textfield, "getptr"_sym) : "-";
        return std::string(object_classname((void*)made)->name) + " '" + text + "'" +
               place(made->patching_rect);
    };
    atom name;
    // "pack" has no face, so it becomes the text of a newobj, while "newobj" itself gives one with
    // no text. Only the beginning is compared, because the place depends on the middle of the
    // view.
    for (const auto& [typed, made] :
         {std::pair("pack", "newobj 'pack'"), {"viewbox", "viewbox '-'"}, {"newobj", "newobj ''"}}) {
        atom_setsym(&name, gensym(typed));
        object_method_typed(view, "insertincenter"_sym, 1, &name, nullptr);
        // Ends any typing in the new box before its text is read and before the next one comes.
        view->canvas->endEdit();
        EXPECT_EQ(inserted().substr(0, strlen(made)), made);
    }
    // The text comes as an attribute here, and the quotes keep "int 5" together as one atom.
    std::vector<atom> atoms = atoms_from_text("newobj @text \"int 5\"");
    patcherview_insertobj(view, (long)atoms.size(), atoms.data(), 33, 44);
    // These are the 20 characters up to the place; the width and height after it are left open.
    EXPECT_EQ(inserted().substr(0, 20), "newobj 'int 5' 33 44");
    // Neither a call without a name nor one in a locked view may add a box.
    const long before = jpatcher_get_count(p);
    patcherview_insertobj(view, 0, nullptr, 33, 44);
    patcherview_set_locked(view, 1);
    patcherview_insertobj(view, (long)atoms.size(), atoms.data(), 33, 44);
    EXPECT_EQ(jpatcher_get_count(p), before);
}

TEST_F(EditCommands, FitBoxesToTheirTextOnlyWhereTheyAreSeen) {
    start_objects();
    start();
    // The two widths differ, and both are wider than the text needs, so a fitted one can be told
    // from the other and from an untouched one.
    const _jbox* const text = new_box(p, "newobj", R"({"id": "t", "text": "route one",
        "patching_rect": [100, 400, 200, 22], "presentation": 1,
        "presentation_rect": [100, 400, 250, 22]})");
    // In each round only the rectangle of the current mode may change: with the presentation shown
    // the patching width is still 200, and without it the other is still 250.
    for (const bool presented : {false, true}) {
        patcherview_set_presentation(view, presented);
        select("t");
        run("fixwidth");
        EXPECT_EQ(text->patching_rect.width == 200, presented);
        EXPECT_EQ(text->presentation_rect.width == 250, !presented);
        // Brings both widths back, which the second round needs to begin from the same numbers.
        jpatchercontroller_undo(p->controller);
        EXPECT_EQ(text->patching_rect.width, 200);
        EXPECT_EQ(text->presentation_rect.width, 250);
    }
}

// From the window of a patcher in it, too.
TEST_F(EditCommands, BuildACollectiveOfTheWholeDocument) {
    // Static, so that the function below can reach it without a capture; only a lambda without
    // captures can become a plain function pointer.
    static std::string s_offered;
    const KeptDesktop desktop;
    // Stands in for the dialog that asks for a file. It notes the name offered and then cancels,
    // so no file is written.
    g_desktop.savefile = [](char* name, short*, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        s_offered = name;
        return -1; // cancelled
    };
    start_objects();
    // Three patchers, one inside the other. Each inner box has the id "p", so the same lookup
    // leads one level down each time.
    p = new_patcher(R"({"boxes": [{"box": {"zubclass": "newobj", "id": "p", "text": "p verse",
        "patching_rect": [20, 20, 60, 22], "patcher": {"boxes": [{"box": {"zubclass": "newobj",
        "id": "p", "text": "p line", "patching_rect": [20, 20, 60, 22],
        "patcher": {"boxes": []}}}]}}}]})");
    // Only the outermost patcher gets this name, so an offer of "song" from an inner window shows
    // that the command went up to the whole document.
    p->name = "song"_sym;
    for (_jpatcher* each = p; each;) {
        // Emptied for each level, or the name from the window before would still be there if no
        // dialog came.
        s_offered.clear();
        view = show(each);
        run("savecoll");
        // Only the first four letters count, so an ending may follow the name.
        EXPECT_EQ(s_offered.substr(0, 4), "song") << each->name->name;
        _jbox* const inner = jpatcher_getboxfromid(each, "p"_sym);
        // The innermost patcher has no box "p", which gives null and ends the loop.
        each = inner ? (_jpatcher*)jbox_get_object(inner) : nullptr;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
