// The list and the grid of pictures that a box shows with the help of a "draglist".
#include "browser/windows/lists/PhotoGridComponent.h"
#include "browser/windows/lists/PlaylistComponent.h"
#include "files/paths/pathobject.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/browser/support/draggedrows.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/jdrag.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <set>

namespace {

// The box that owns the list. The attributes set up in SetUp reach the colors and dragrole by
// their offsets in this struct, while name has no attribute and is read and written through the
// messages getname and setname.
struct playlistbox {
    _jbox box;
    object* list;
    _jrgba bgcolor, elementcolor;
    symbol *dragrole, *name;
};

zubclass* s_class;
// The callbacks index this without a bounds check, so a test that shrinks it sends "refresh" right
// after, before the list can ask for an item that is gone. SetUp doesn't clear it; a test fills it
// before open().
std::vector<std::string> s_items; // pictures, or none
std::string s_told;
std::function<void()> s_react; // to the next press
bool s_paintsall, s_wantsdrag, s_wantsclick;
bool s_tellsall; // also what the mouse does besides, where exactly, and with which keys

// Joins short notes with ", ", so that a whole click can be compared as one string, in the order
// in which its messages came.
void note(const std::string& text) {
    s_told += (s_told.empty() ? "" : ", ") + text;
}
// Empties the record as it returns it, so an expectation sees just what came since the last call.
// Some tests call it for that effect alone, to drop what a step has said.
std::string told() {
    return std::exchange(s_told, {});
}

// A string literal can't be a template argument, but a reference to a constant with static storage
// can. So each word makes a function of its own, which can be registered as a plain method and
// still knows which message it stands for.
template <const char* const& word>
void hear_all(playlistbox*, long index, const _pt* point, const double* width, long* modifiers) {
    // Silent in the short mode. That is why the messages for entering, moving and leaving, which
    // are registered with this function, don't turn up in expectations such as "down 2 5 200".
    if (s_tellsall)
        s_told += std::string(word) + " " + std::to_string(index) + " at " +
                  std::to_string((int)point->x) + " " + std::to_string((int)point->y) + " of " +
                  std::to_string((int)*width) + " with " + std::to_string(*modifiers) + "\n";
}
// The short form gives the index, y and the width, both cut to whole numbers: "down 2 5 200" is a
// press on item 2, 5 below its top, in a row 200 wide. With s_tellsall it returns early, so
// s_react stays unused in that mode.
template <const char* const& word>
void hear(playlistbox* x, long index, const _pt* point, const double* width, long* modifiers) {
    if (s_tellsall)
        return hear_all<word>(x, index, point, width, modifiers);
    // The inner parentheses make a std::string first; word + " " alone would try to add two
    // pointers.
    note(word + (" " + std::to_string(index)) + " " + std::to_string((int)point->y) + " " +
         std::to_string((int)*width));
    // The reaction is taken out before it runs, so it happens once, even if it causes further
    // messages. The note above is already written by then, whatever the reaction does to the list.
    if (const auto react = std::exchange(s_react, nullptr))
        react();
}
constexpr const char *down = "down", *up = "up", *clicked = "clicked", *twice = "twice",
                     *dragged = "dragged", *photo = "photo", *entered = "entered", *moved = "moved",
                     *left = "left", *photoup = "photo up", *photodragged = "photo dragged",
                     *photoentered = "photo entered", *photomoved = "photo moved",
                     *photoleft = "photo left";

long numitems(playlistbox*) {
    return (long)s_items.size();
}
symbol* source(playlistbox*, long index) {
    return gensym(s_items[(size_t)index].c_str());
}
// Leaves a margin of 4 on all sides, where the color behind the item stays visible. Rows 30 high
// thus show 8 of it between them, such as y 26 to 34 around the border of the first two.
void fill(void* view, double width, double height, double green) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    jgraphics_set_source_rgb(g, 0, green, 0);
    jgraphics_rectangle_fill_fast(g, 4, 4, width - 8, height - 8);
}
void paintitem(playlistbox*, void* view, long, long, double width, double height) {
    fill(view, width, height, 1);
}
// Half as bright as a row, so that one pixel tells who has painted: 1 gives 00FF00, and 0.5 gives
// 008000.
void paintphoto(playlistbox*, void* view, long, long, double width, double height) {
    fill(view, width, height, 0.5);
}
// If this isn't 0, the owner paints every picture itself, even one whose file could be loaded.
// Otherwise paintphoto steps in where there is no picture to show.
long managescontent(playlistbox*) {
    return s_paintsall;
}
void itemselected(playlistbox*, long index) {
    if (s_tellsall)
        s_told += "selected " + std::to_string(index) + "\n";
    else
        note("selected " + std::to_string(index));
}
// With a yes the owner hears "itemdragged" and the list starts no drag of its own; with a no the
// item can be dragged away, if dragdescription agrees.
long wantsdrag(playlistbox*, long, const _pt*, const double*, long*) {
    return s_wantsdrag;
}
long wantsclick(playlistbox*, long, const _pt*, const double*, long*) {
    return s_wantsclick;
}
void photoclicked(playlistbox*, long index, long isdown) {
    if (s_tellsall)
        s_told += "photo " + std::to_string(index) + (isdown ? " pressed\n" : " released\n");
}
// Only the second item goes away, and only files and items of this list come in.
long dragdescription(playlistbox*, long index, symbol** name, symbol** role) {
    *name = gensym(s_items[(size_t)index].c_str());
    *role = "soundfile"_sym;
    // The return value decides, not the name and role, which are filled in for any index. So item
    // 1 can be dragged, and items 0 and 2 give no description.
    return index == 1;
}
symbol* getname(playlistbox* x) {
    return x->name;
}
void setname(playlistbox* x, symbol* name) {
    x->name = name;
    note(std::string("named ") + name->name);
}
// Takes exactly two files, so that a drop of one file shows how a refusal looks: dropfiles isn't
// called and nothing is noted.
long candropfiles(playlistbox*, long, long count, atom*) {
    return count == 2;
}
// The place comes before the flag here, but after it in itemdragdrop. Both are plain longs, so the
// compiler wouldn't notice if they were swapped.
long dropfiles(playlistbox*, long where, long onitem, long count, atom* atoms) {
    note((onitem ? "files on " : "files before ") + std::to_string(where) + " " +
         describe(count, atoms));
    return 1;
}
long itemacceptsdrag(playlistbox*, long, long, _jdrag* drag) {
    return jdrag_itemcount(drag) == 1;
}
long itemdragdrop(playlistbox*, long onitem, long where, _jdrag* drag) {
    // The last number tells whether the role that dragdescription gave has survived the trip:
    // "drag on 0 1" is a drop on item 0 whose role matches.
    note((onitem ? "drag on " : "drag before ") + std::to_string(where) + " " +
         std::to_string(jdrag_matchdragrole(drag, "soundfile"_sym, 0)));
    return 0;
}
// The first picture gives no drag, so that a test can see one that stays where it is.
void getphotodrag(playlistbox*, long index, object** drag) {
    *drag = index ? dragged_file(s_items[(size_t)index]) : nullptr;
}
// The array is allocated here and handed to the caller along with its length; nothing on this side
// keeps or frees it. The second entry is the item's own name, so the menu differs from item to
// item.
void contextualmenu(playlistbox*, long index, long* count, symbol*** items) {
    *count = 2;
    *items = (symbol**)sysmem_newptr(2 * sizeof(symbol*));
    (*items)[0] = "Play"_sym;
    (*items)[1] = gensym(s_items[(size_t)index].c_str());
}
void contextualmenuresult(playlistbox*, long index, long chosen) {
    note("menu " + std::to_string(index) + " " + std::to_string(chosen));
}
// Hands out a pointer into s_items, not a copy. It holds until that string is changed or the
// vector is resized or cleared.
void hint(playlistbox*, long index, const char** text) {
    *text = s_items[(size_t)index].c_str();
}
// The list learns of a view through its owner, so this and freeview have to be passed on in pairs.
// Both use x->list, which therefore has to exist as long as views may come and go.
void newview(playlistbox* x, void* view) {
    object_method(x->list, "newpatcherview"_sym, view);
}
void freeview(playlistbox* x, void* view) {
    object_method(x->list, "freepatcherview"_sym, view);
}
void* playlistbox_new(symbol*, long count, atom* atoms) {
    auto* const x = (playlistbox*)object_alloc(s_class);
    jbox_new(&x->box, boxflag_drawfirstin | boxflag_growboth, count, atoms);
    x->box.firstin = &x->box.header;
    // The list gets the box as its owner and sends it the messages registered in SetUp. It is made
    // before jbox_ready, so that newview finds it.
    x->list = (object*)object_new("nobox"_sym, "draglist"_sym, x, 1L);
    jbox_ready(&x->box);
    return x;
}
void playlistbox_free(playlistbox* x) {
    // The box goes first: freeview still reaches for x->list, so the list must be there while the
    // box can let go of a view.
    jbox_free(&x->box);
    object_free(x->list);
}

// A test fills s_items, calls open(), acts through the window or sends messages to box->list, and
// then compares told() or a pixel. What the callbacks use is static, since plain functions can't
// reach the fixture.
class DragList : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // s_class outlives the fixture, so the class is made and registered for the first test and
        // used again by the later ones.
        if (!s_class) {
            s_class = class_new("playlistbox", (method)playlistbox_new, (method)playlistbox_free,
                                sizeof(playlistbox), nullptr, ATYPE_GIMME, 0);
            s_class->flags |= CLASS_FLAG_NEWDICTIONARY;
            jbox_initclass(s_class, 0);
            for (const auto& [name, offset] :
                 {std::pair("bgcolor", offsetof(playlistbox, bgcolor)),
                  std::pair("elementcolor", offsetof(playlistbox, elementcolor))})
                class_addattr(s_class, attr_offset_array_new(name, "float64"_sym, 4, 0, nullptr,
                                                             nullptr, 0, (long)offset));
            class_addattr(s_class, attr_offset_new("dragrole", "symbol"_sym, 0, nullptr, nullptr,
                                                   offsetof(playlistbox, dragrole)));
            // The cast to method drops the signatures, so the parameters of a callback must agree
            // with what the list passes for that name; a mismatch would compile. Those registered
            // with hear also speak in the short mode, those with hear_all don't.
            class_addmessages(s_class, {
                                           {"newpatcherview", (method)newview},
                                           {"freepatcherview", (method)freeview},
                                           {"getnumitems", (method)numitems},
                                           {"getitem_source", (method)source},
                                           {"paintitem", (method)paintitem},
                                           {"paintphoto", (method)paintphoto},
                                           {"photomanagecontent", (method)managescontent},
                                           {"photomousedown", (method)hear<photo>},
                                           {"itemmousedown", (method)hear<down>},
                                           {"itemmouseup", (method)hear<up>},
                                           {"itemclicked", (method)hear<clicked>},
                                           {"itemdoubleclicked", (method)hear<twice>},
                                           {"itemdragged", (method)hear<dragged>},
                                           {"itemselected", (method)itemselected},
                                           {"itemmouseenter", (method)hear_all<entered>},
                                           {"itemmousemove", (method)hear_all<moved>},
                                           {"itemmouseexit", (method)hear_all<left>},
                                           {"photomouseup", (method)hear_all<photoup>},
                                           {"photomousedrag", (method)hear_all<photodragged>},
                                           {"photomouseenter", (method)hear_all<photoentered>},
                                           {"photomousemove", (method)hear_all<photomoved>},
                                           {"photomouseexit", (method)hear_all<photoleft>},
                                           {"wantsmouseclick", (method)wantsclick},
                                           {"mouse", (method)photoclicked},
                                           {"getdrag", (method)getphotodrag},
                                           {"wantsmousedrag", (method)wantsdrag},
                                           {"getdragdescription", (method)dragdescription},
                                           {"getname", (method)getname},
                                           {"setname", (method)setname},
                                           {"candropfiles", (method)candropfiles},
                                           {"dropfiles", (method)dropfiles},
                                           {"item_acceptsdrag", (method)itemacceptsdrag},
                                           {"item_dragdrop", (method)itemdragdrop},
                                           {"getcontextualmenu", (method)contextualmenu},
                                           {"contextualmenuresult", (method)contextualmenuresult},
                                           {"getitemhint", (method)hint},
                                       });
            class_register("box"_sym, s_class);
        }
        s_paintsall = s_wantsdrag = s_wantsclick = s_tellsall = false;
        // A reaction captures the fixture of its test. One that was never called mustn't live on
        // into the next test, where that fixture is gone.
        s_react = nullptr;
    }
    void TearDown() override {
        // The window was made for the view, so it goes before the base class cleans up.
        window.reset();
        ViewTest::TearDown();
        // Comes last, to drop what the cleanup itself has caused; s_told is static and would
        // otherwise start the next test with it.
        told();
    }

    // The box is 200 by 150 in a view of 240 by 190, so a point such as (230, 180) lies outside
    // it. The rows are 200 wide and start out 30 high; the grid has two tiles of 100 side by side.
    void open() {
        patcher = new_patcher();
        box =
            (playlistbox*)new_box(patcher, "playlistbox", R"({"patching_rect": [0, 0, 200, 150]})");
        // Red is used by neither paintitem nor paintphoto, so it shows where no item has painted.
        // It is set before the view exists, so the first painting already has it.
        box->elementcolor = {1, 0, 0, 1};
        view = show(patcher, 240, 190);
        window.emplace(view);
        settle();
    }
    // The second painting shows what the messages in between have changed, so a test doesn't look
    // at a layout that is still to be updated.
    void settle() {
        paint(view);
        handle_messages();
        paint(view);
    }
    // Runs the messages ten times between two paintings, to give work that ends later a chance to
    // arrive. The result is RRGGBB in capitals, without alpha.
    std::string color_at(int x, int y) {
        paint(view);
        for (int i = 0; i < 10; ++i)
            handle_messages(10);
        return paint(view).getPixelAt(x, y).toDisplayString(false).toStdString();
    }

    _jpatcher* patcher = nullptr;
    playlistbox* box = nullptr;
    _patcherview* view = nullptr;
    std::optional<OffscreenWindow> window;
};

} // namespace

TEST_F(DragList, ListsWhatItsOwnerPaints) {
    s_items = {"a", "b", "c"};
    open();
    EXPECT_EQ(color_at(50, 45), "00FF00");
    EXPECT_EQ(color_at(50, 30), "FF0000"); // between rows
    // Forgets the repaints so far, so that the loop sees just those that "repaintitem" asks for.
    window->take_repaints();
    for (const long item : {1, 3}) { // the last one isn't there
        object_method(box->list, "repaintitem"_sym, item);
        EXPECT_EQ(window->take_repaints(), item == 1);
    }
    window->click({50, 65});
    // 65 lies in the third row, which starts at 60, hence item 2 and y 5. The string also fixes
    // the order: the selection comes between the press and "clicked", and the release comes last.
    EXPECT_EQ(told(), "down 2 5 200, selected 2, clicked 2 5 200, up 2 5 200");
    window->double_click({50, 35});
    EXPECT_NE(told().find("twice 1 5 200"), std::string::npos);

    s_wantsdrag = true;
    window->press({50, 35});
    told();
    // A second press without a release in between moves the mouse while the button is held, which
    // makes it a drag.
    window->press({50, 45});
    // Unlike in the other notes, y isn't counted from the top of the row here: item 1 starts at
    // 30, yet the drag at 45 reports 45, while its release at the same point reports 15.
    EXPECT_EQ(told(), "dragged 1 45 200");
    window->release({50, 45});

    // The height is a double, so the method is fetched and called with its real signature instead
    // of through object_method.
    const auto size = (void (*)(void*, double))zgetfn(box->list, "size"_sym);
    size(box->list, 60);
    handle_messages();
    window->click({50, 65});
    // The release of the drag was noted before the rows grew, so it still counts from 30: 45 - 30
    // = 15. The ten characters end within the width and leave out the notes of the click that
    // followed.
    EXPECT_EQ(told().substr(0, 10), "up 1 15 20"); // of the drag
    size(box->list, 0);                            // as the smallest one
    paint(view);
    s_items.clear();
    object_method(box->list, "refresh"_sym);
    window->click({50, 5});
    EXPECT_EQ(told(), "");
}

TEST_F(DragList, MarksWhatIsSelectedInTheColorOfTheTheme) {
    s_items = {"a"};
    open();
    auto* const tree = window->under({50, 15})->findParentComponentOfClass<juce::TreeView>();
    ASSERT_NE(tree, nullptr);
    // The path is relative to the working directory, so the test has to run where "resources" can
    // be found.
    const t_pathid themes =
        pathid_fromdiskpath(std::filesystem::absolute("resources/interfaces/themes").string());
    std::set<juce::uint32> colors;
    // The default theme comes last, so it is the one that stays loaded afterwards.
    for (const char* const theme : {"light.zubtheme", "default.zubtheme"}) {
        ASSERT_EQ(jcolor_loadtheme(theme, themes, 0), 0);
        // Sent to the parent, from where it reaches the tree among its children.
        tree->getParentComponent()->sendLookAndFeelChange();
        const auto color = tree->findColour(juce::TreeView::selectedItemBackgroundColourId);
        EXPECT_EQ(color, interface_color("inspector_selectedrow"_sym)) << theme;
        colors.insert(color.getARGB());
    }
    // Two different colors prove that the tree has followed the change; if both themes gave the
    // same one, the comparisons above could pass with a color that never moved.
    EXPECT_EQ(colors.size(), 2u);
}

TEST_F(DragList, GivesAndTakesItems) {
    s_items = {"a", "b", "c"};
    open();
    auto* const tree = window->under({50, 45})->findParentComponentOfClass<juce::TreeView>();
    ASSERT_NE(tree, nullptr);
    juce::TreeViewItem* const root = tree->getRootItem();
    EXPECT_EQ(root->getSubItem(2)->getTooltip(), "c");
    EXPECT_TRUE(root->getSubItem(0)->getDragSourceDescription().isVoid());
    // Asking for the description has side effects on the owner: it is given the item's name
    // through setname, and its dragrole is filled. The description is kept for the drops below.
    const juce::var dragged = root->getSubItem(1)->getDragSourceDescription();
    EXPECT_EQ(told(), "named b");
    EXPECT_EQ(box->dragrole, "soundfile"_sym);

    const auto drop_files = [=, this](const juce::StringArray& files, int y) {
        settle(); // the last drop has changed the list
        tree->fileDragEnter(files, 50, y);
        tree->filesDropped(files, 50, y);
        return told();
    };
    EXPECT_EQ(drop_files({"/one.wav", "/two.wav"}, 45), "files on 1 s/one.wav s/two.wav");
    // 62 is just under the border at 60 between the second and third rows, so the files go before
    // item 2; 45 is the middle of a row and means the item itself.
    EXPECT_EQ(drop_files({"/one.wav", "/two.wav"}, 62), "files before 2 s/one.wav s/two.wav");
    EXPECT_EQ(drop_files({"/one.wav"}, 45), "");
    const auto drop_drag = [=, this](const juce::var& description, int y) {
        settle();
        const juce::DragAndDropTarget::SourceDetails details(description, tree, {50, y});
        // A target that isn't interested gets neither of the two calls, as with a real drag in
        // JUCE. That is how "something else" leaves no note.
        if (tree->isInterestedInDragSource(details)) {
            tree->itemDragEnter(details);
            tree->itemDropped(details);
        }
        return told();
    };
    EXPECT_EQ(drop_drag(dragged, 15), "drag on 0 1");
    EXPECT_EQ(drop_drag(dragged, 32), "drag before 1 1");
    EXPECT_EQ(drop_drag("something else", 15), "");

    const _jrgba green{0, 1, 0, 1};
    object_method(box->list, "bgcolor"_sym, &green);
    // Three rows of 30 end at 90, and the box ends at 150, so 110 shows the background alone.
    EXPECT_EQ(color_at(50, 110), "00FF00"); // below the items
}

TEST_F(DragList, LetsItemsGoWhereTheirOwnerDoesntDragThem) {
    if (!runs_on_display())
        return;
    s_items = {"kick drum", "snare drum", "hat"};
    open();
    window.reset();
    EXPECT_EQ(dragged_from(view, 50, 45), "snare drum soundfile");
    // 75 is in the third row, for which dragdescription returns 0.
    EXPECT_EQ(dragged_from(view, 50, 75), "");
    s_wantsdrag = true;
    EXPECT_EQ(dragged_from(view, 50, 45), "");
}

// All that the mouse does in the list, and in the grid of pictures.
TEST_F(DragList, TellsItsOwnerOfTheMouse) {
    s_items = {"a", "b", "c"};
    s_paintsall = true;
    open();
    told();
    s_tellsall = s_wantsdrag = true;
    std::string all;
    // The heading is written after its step has happened and stands above what that step caused.
    // What switching to the grid says at the end of the first round therefore lands under "in the
    // grid".
    const auto tell = [&all](const char* step) { all += std::string("# ") + step + "\n" + told(); };
    const auto hold = [](int keys) {
        // This is global state in JUCE, not part of the window, so the keys stay held until
        // hold(0).
        juce::ModifierKeys::currentModifiers = juce::ModifierKeys(keys);
    };
    for (const char* const part : {"in the list", "in the grid"}) {
        tell(part);
        window->move({50, 35});
        tell("it comes");
        window->move({53, 42});
        tell("it moves on");
        hold(juce::ModifierKeys::shiftModifier);
        window->press({53, 42});
        tell("a press with a key");
        hold(juce::ModifierKeys::altModifier);
        window->press({61, 70});
        tell("drags away with another");
        hold(0);
        window->release({61, 70});
        tell("lets go");
        // This point is in another item in both parts: the third row of the list, from 60 to 90,
        // and the second tile of the grid, from 100 to 200.
        window->move({130, 64});
        tell("another");
        s_wantsclick = true;
        window->click({130, 64});
        tell("a click that selects nothing");
        s_wantsclick = false;
        window->move({230, 180});
        tell("away from all");
        // Switches to the grid for the second round; after that round it changes nothing any more.
        object_method(box->list, "showview"_sym, 1L);
        settle();
    }
    expect_stored("tests/browser/windows/lists/draglistmouse.txt", all);
}

// Without an owner who paints them, its host gives the pictures away.
TEST_F(DragList, HasPicturesThatTheirHostGivesAway) {
    if (!runs_on_display())
        return;
    s_items = {"first", "second", "third"};
    open();
    window.reset();
    PhotoGridComponent grid(box, nullptr, view);
    // The items get ".png" while s_items doesn't, so the results show where a name comes from: the
    // drag takes it from the owner's getdrag, and the tooltip from the item.
    for (const std::string& each : s_items)
        grid.content.addItem(each + ".png", id());
    view->canvas->addAndMakeVisible(grid);
    grid.setBounds(0, 0, 200, 190);
    s_tellsall = true;
    told();
    EXPECT_EQ(dragged_from(view, 150, 50), "second soundfile");
    // The owner hears of both the press and the release, although a drag came in between.
    EXPECT_EQ(told(), "photo 1 pressed\nphoto 1 released\n");
    EXPECT_EQ(grid.content.getSelected(), 1);
    EXPECT_EQ(dragged_from(view, 150, 50), "second soundfile"); // again
    EXPECT_EQ(dragged_from(view, 50, 50), "");
    // The first picture can't be dragged, as getphotodrag gives null for it, but the press still
    // selects it.
    EXPECT_EQ(grid.content.getSelected(), 0);

    // The name stands below the middle of its tile, where there is room.
    PhotoComponent& tile = *grid.content.tiles[1];
    EXPECT_EQ(tile.getTooltip(), "second.png");
    const juce::Rectangle<int> around = tile.getScreenBounds();
    juce::Rectangle<int> place(0, 0, 60, 20);
    tile.updateTooltipBounds("", {}, around.expanded(300), place);
    // Centered under the tile: half its width less half of 60, and 10 below its bottom. For a tile
    // 100 wide, x is 50 - 30 = 20.
    EXPECT_EQ((place - around.getPosition()).toString(),
              juce::Rectangle<int>(around.getWidth() / 2 - 30, around.getHeight() + 10, 60, 20)
                  .toString());
    // Now the tile is all the room there is, so the name can't stand below it and is moved up
    // until the bottoms meet.
    tile.updateTooltipBounds("", {}, around, place);
    EXPECT_EQ(place.getBottom(), around.getBottom());
    view->canvas->removeChildComponent(&grid);
}

TEST_F(DragList, OffersAMenuForAnItem) {
    if (!runs_on_display())
        return;
    s_items = {"a", "b", "c"};
    open();
    // The keys are given before the press that opens the menu, and the choice is already noted
    // when the press returns. Two steps down reach the second entry, which is reported as 1 since
    // entries count from 0.
    type({juce::KeyPress::downKey, juce::KeyPress::downKey, juce::KeyPress::returnKey});
    window->press({50, 45}, juce::ModifierKeys::rightButtonModifier);
    EXPECT_NE(told().find("menu 1 1"), std::string::npos);
    type({juce::KeyPress::escapeKey});
    window->release({50, 45});
    window->press({50, 45}, juce::ModifierKeys::rightButtonModifier);
    // Escape closes the menu without a choice, and then contextualmenuresult isn't called at all.
    EXPECT_EQ(told().find("menu"), std::string::npos);
    window->release({50, 45});
}

TEST_F(DragList, MayBeRegeneratedByAPress) {
    s_items = {"a", "b", "c"};
    open();
    // Takes away the pressed item, the third one, while its press is still being handled. The list
    // must not touch the old row afterwards, so no selection, "clicked" or release follows "down".
    s_react = [this] {
        s_items.resize(1);
        object_method(box->list, "refresh"_sym);
    };
    window->click({50, 65});
    EXPECT_EQ(told(), "down 2 5 200");
    object_method(box->list, "showview"_sym, 1L);
    color_at(50, 50);
    s_react = [this] { object_method(box->list, "refresh"_sym); };
    window->click({50, 65});
    // The grid has the one item that is left, and its first tile covers the point: y is 65 from
    // the top, and the width is 100.
    EXPECT_EQ(told(), "photo 0 65 100");
    object_free(view);
    view = nullptr;
    object_method(box->list, "refresh"_sym); // nobody looks
    object_method(box->list, "showview"_sym, 0L);
}

TEST_F(DragList, ShowsPicturesInAGrid) {
    const juce::File file((folder / "blue.png").string());
    juce::Image blue(juce::Image::RGB, 20, 20, true);
    blue.clear(blue.getBounds(), juce::Colours::blue);
    {
        // The stream has a block of its own, so that it is closed and the file complete before the
        // list reads it.
        juce::FileOutputStream out(file);
        juce::PNGImageFormat().writeImageToStream(blue, out);
    }
    s_items = {file.getFullPathName().toStdString(), "missing.png"};
    open();
    object_method(box->list, "showview"_sym, 1L);
    EXPECT_EQ(color_at(50, 50), "0000FF");
    // There is no file of that name, so the owner's paintphoto fills the tile, with its darker
    // green.
    EXPECT_EQ(color_at(150, 50), "008000");
    window->click({50, 50});
    EXPECT_NE(color_at(50, 2), "0000FF"); // framed
    s_paintsall = true;
    object_method(box->list, "refresh"_sym);
    // The same tile was blue before: with s_paintsall the owner's painting replaces a picture that
    // does load.
    EXPECT_EQ(color_at(50, 50), "008000");
}

TEST_F(DragList, LooksAsStored) {
    // The steps build on one another, such as the selection and the row height that later ones
    // start from, so moving or dropping one changes the text of those after it.
    ListStory story;
    s_items = {"a", "b", "c"};
    open();
    story.tell("three items", view);
    window->click({50, 65});
    story.tell("click the third one", view);
    auto* const tree = window->under({50, 45})->findParentComponentOfClass<juce::TreeView>();
    ASSERT_NE(tree, nullptr);
    const juce::StringArray files{"/one.wav", "/two.wav"};
    tree->fileDragEnter(files, 50, 45);
    story.tell("hold files over the second one", view);
    tree->fileDragMove(files, 50, 62);
    story.tell("and between it and the third one", view);
    // The files leave without being dropped, so the marks for the drop have to vanish and the
    // items stay as they were.
    tree->fileDragExit(files);
    story.tell("take them away", view);
    ((void (*)(void*, double))zgetfn(box->list, "size"_sym))(box->list, 60);
    story.tell("high rows", view);
    object_method(box->list, "showview"_sym, 1L);
    story.tell("pictures", view);
    window->click({150, 50});
    story.tell("click the second one", view);
    s_paintsall = true;
    object_method(box->list, "refresh"_sym);
    story.tell("painted by their owner", view);
    s_items.clear();
    object_method(box->list, "refresh"_sym);
    story.tell("none", view);
    object_method(box->list, "showview"_sym, 0L);
    story.tell("no item", view);
    expect_stored("tests/browser/windows/lists/draglist.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
