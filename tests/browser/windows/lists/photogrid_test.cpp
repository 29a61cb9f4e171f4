// Grids of pictures, as a controller fills them.
#include "browser/windows/lists/PhotoGrid2Component.h"
#include "browser/windows/lists/photogrid.h"
#include "browser/windows/lists/rowgestures.h"
#include "browser/windows/lists/thumbnails.h"
#include "files/searchpath/searchpath.h"
#include "graphics/context.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "tests/browser/support/draggedrows.h"
#include "tests/browser/support/liststory.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filekind.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <optional>
#include <set>

namespace {

// Fills grids of pictures from a shelf, a small class made here that plays both the controller and
// the supplier of pictures, and checks the colours, selection, menus, drags and previews that
// follow. The shelf answers from `s_entries` and writes what it hears to `s_told`, which `told()`
// empties, so an expectation covers what came since the last call. A test usually adds files,
// opens a grid and lets `fill()` turn the scheduler before it looks. Other tests hand pictures to
// a grid without a controller, or try thumbnails and row helpers directly.
struct shelf {
    object header;
    void* obex;
};

struct entry {
    std::string folder, filename;
};
// A row that the grid asks for is an index into this vector, so entries changed during a refresh
// change what the next turn gets.
std::vector<entry> s_entries;
std::string s_told;
int s_supplied;
std::string s_dimensions; // that the supplier heard last

void note(const std::string& text) {
    s_told += (s_told.empty() ? "" : ", ") + text;
}
std::string told() {
    return std::exchange(s_told, {});
}

// A method table needs plain functions, so there is one instance per word. A string literal can't
// be a template argument, hence the named pointers below. `hear<selected>` called with -1 notes
// "selected -1".
template <const char* const& word> void hear(shelf*, long value) {
    note(word + (" " + std::to_string(value)));
}
constexpr const char *selected = "selected", *twice = "double", *info = "info", *screen = "screen";

void count(shelf*, long* result) {
    *result = (long)s_entries.size();
}
// The dictionary is lent: it lives until the next call, which frees it. An empty filename gives
// null, and the grid is expected to skip that row.
_dictionary* result(shelf*, long row) {
    static _dictionary* last;
    if (last)
        object_free(std::exchange(last, nullptr));
    if (s_entries[(size_t)row].filename.empty())
        return nullptr;
    last = dictionary_new();
    _dictionary* const metadata = dictionary_new();
    dictionary_appendsym(metadata, "path"_sym, gensym(s_entries[(size_t)row].folder.c_str()));
    dictionary_appendsym(last, "filename"_sym, gensym(s_entries[(size_t)row].filename.c_str()));
    dictionary_appenddictionary(last, "metadata"_sym, (object*)metadata);
    return last;
}
// The titles point into the strings of `s_entries`, so they last only until that vector changes.
void item(shelf*, long row, long, const char** title, const char**, const char** subtitle, char*) {
    *title = s_entries[(size_t)row].filename.c_str();
    *subtitle = s_entries[(size_t)row].filename == "wide.png" ? "below it" : "";
}
// Only the end of a refresh is noted, and `fill()` waits for that very word.
void refreshed(shelf*, symbol*, symbol* message, void*, void*) {
    if (message == "results_refreshed"_sym)
        note("refreshed");
}
// The supplier's pictures are blue, and there is none of "silent".
void supply(shelf*, long, const char* name, short, t_jsurface** made) {
    // Counted before the name is looked at, so a request that gets no picture counts too.
    ++s_supplied;
    if (std::string(name) == "silent")
        return;
    juce::Image blue(juce::Image::RGB, 30, 30, true);
    blue.clear(blue.getBounds(), juce::Colours::blue);
    *made = jgraphics_image_surface_create_from_juce_image(blue);
}
void getdrag(shelf*, long row, object** dragged) {
    *dragged = dragged_file(s_entries[(size_t)row].filename);
}
// The array is allocated for the caller and not freed here. "Remove" has index 1, which is what
// `contextmenu` hears when it is chosen.
void getcontextmenu(shelf*, long row, long* count, symbol*** items) {
    *count = 2;
    *items = (symbol**)sysmem_newptr(2 * sizeof(symbol*));
    (*items)[0] = "Show"_sym;
    (*items)[1] = gensym(("Remove " + s_entries[(size_t)row].filename).c_str());
}
void contextmenu(shelf*, long row, long chosen) {
    note("menu " + std::to_string(row) + " " + std::to_string(chosen));
}
// Kept apart from `s_told`, so that the exact expectations need not name any sizes.
void dimensions(shelf*, long width, long height) {
    s_dimensions = std::to_string(width) + " by " + std::to_string(height);
}
void playpreview(shelf*, _photogrid2*, long row, const char*, short, long on) {
    note((on ? "play " : "pause ") + std::to_string(row));
}

class PhotoGrid : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // The class is made and registered once per process, however many tests run, while each
        // test gets a new shelf. The name "the shelf" leads to it through its symbol, and `open()`
        // gives the grid that name.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("testshelf", nullptr, nullptr, sizeof(shelf), nullptr, 0);
            class_obexoffset_set(made, offsetof(shelf, obex));
            class_addmessages(made, {
                                        {"results_count", (method)count},
                                        {"getnthresult", (method)result},
                                        {"results_getitem", (method)item},
                                        {"results_itemselected", (method)hear<selected>},
                                        {"results_itemdblclick", (method)hear<twice>},
                                        {"results_displayinfo", (method)hear<info>},
                                        {"results_getdrag", (method)getdrag},
                                        {"results_getcontextmenu", (method)getcontextmenu},
                                        {"results_contextmenu", (method)contextmenu},
                                        {"enableclickscreen", (method)hear<screen>},
                                        {"notify", (method)refreshed},
                                        {"supplyimage", (method)supply},
                                        {"playpreview", (method)playpreview},
                                        {"imagedimensions", (method)dimensions},
                                    });
            class_register("nobox"_sym, made);
            return made;
        }();
        s_entries.clear();
        s_supplied = 0;
        controller = object_alloc(c);
        "the shelf"_sym->thing = controller;
    }
    // The shelf and its name are still there while `ViewTest` tears down, and go only afterwards.
    // The last `told()` drops what was noted meanwhile, since `SetUp` doesn't empty it.
    void TearDown() override {
        window.reset();
        ViewTest::TearDown();
        "the shelf"_sym->thing = nullptr;
        // Null if the test has freed the controller itself.
        if (controller)
            object_free(controller);
        told();
    }

    // A picture of one colour, or a broken one.
    void add(const std::string& name, std::optional<juce::Colour> color, int width = 40,
             int height = 40) {
        const auto path = folder / name;
        std::filesystem::create_directories(path.parent_path());
        const juce::File file(path.string());
        // A `FileOutputStream` appends to a file that exists. Without this a picture written for
        // the second time would stand behind the old one, and the old one would still be read.
        file.deleteFile();
        if (color) {
            juce::Image picture(juce::Image::RGB, width, height, true);
            picture.clear(picture.getBounds(), *color);
            juce::FileOutputStream out(file);
            juce::PNGImageFormat().writeImageToStream(picture, out);
        } else {
            file.replaceWithText("no picture");
        }
        // Each call adds an entry, even for a file that has one already. Tests that only want the
        // file on disk take the entry off again.
        s_entries.push_back({path.parent_path().string(), path.filename().string()});
    }

    // `more` is put into the box's JSON right after the rectangle, so it has to begin with a
    // comma.
    void open(int width, int height, const char* more = "") {
        patcher = new_patcher();
        box = (_photogrid2*)new_box(
            patcher, "photogrid",
            (R"({"controllername": "the shelf", "kind": "imagefile", "patching_rect": [0, 0, )" +
             std::to_string(width) + ", " + std::to_string(height) + "]" + more + "}")
                .c_str());
        // Attached before the refresh is asked for, so that the shelf hears when it ends.
        object_attach_byptr(controller, box);
        view = show(patcher, width + 20, height + 20);
        window.emplace(view);
        // This point lies in the margin of 20 around the box: at a width of 200 it is 210 of 220,
        // beside all tiles.
        window->move({(float)width + 10, (float)height + 10}); // where the last test left it
        object_method_typed(box, "refresh"_sym, 0, nullptr, nullptr);
    }
    // Looks for the word in `s_told`, so an older "refreshed" would end it at once with 0 turns:
    // call `told()` before a second refresh. The bound of 10000 ends a refresh that never
    // finishes.
    int fill() { // until all results are there
        int turns = 0;
        while (s_told.find("refreshed") == std::string::npos && ++turns < 10000)
            sched_dequeue();
        return turns;
    }
    // The first painting makes the tiles ask for their pictures, the rounds of messages let them
    // arrive, and the second painting shows them. The result has six digits, without alpha.
    std::string color_at(int x, int y) {
        // Pictures come from the background.
        const auto look = [&] { return paint(view).getPixelAt(x, y); };
        look();
        for (int i = 0; i < 20; ++i)
            handle_messages(10);
        return look().toDisplayString(false).toStdString();
    }
    std::string chosen() { return describe(box, "selected"); }
    // Sets the attribute as a patch would, without the mouse, and replaces the whole selection.
    void choose(std::vector<atom> rows) {
        object_attr_setvalueof(box, "selected"_sym, (long)rows.size(), rows.data());
    }

    void* controller = nullptr;
    _jpatcher* patcher = nullptr;
    _photogrid2* box = nullptr;
    _patcherview* view = nullptr;
    // Optional, so that a test can let it go early, and so that `TearDown` can do so before the
    // view goes.
    std::optional<OffscreenWindow> window;
};

const juce::Colour red(0xffff0000), lime(0xff00ff00);

} // namespace

// The folder has to count as well as the name, or both tiles would get the same colour. In a width
// of 200 there are two columns of 100, so x is 50 for the first and 150 for the second.
TEST_F(PhotoGrid, ShowsTwoFilesOfOneName) {
    add("a/same.png", red);
    add("b/same.png", lime);
    open(200, 200);
    fill();
    EXPECT_EQ(box->component->getComponent()->content.getNumItems(), 2);
    EXPECT_EQ(color_at(50, 50), "FF0000");
    EXPECT_EQ(color_at(150, 50), "00FF00");
    add("a/same.png", lime); // it has changed
    // Moved an hour ahead, because a file rewritten this soon could still bear the same time and
    // pass for unchanged.
    std::filesystem::last_write_time(folder / "a/same.png",
                                     std::filesystem::file_time_type::clock::now() +
                                         std::chrono::hours(1));
    // Writing the file again added a third entry, which is not wanted here.
    s_entries.pop_back();
    told();
    object_method_typed(box, "refresh"_sym, 0, nullptr, nullptr);
    fill();
    EXPECT_EQ(color_at(50, 50), "00FF00");
}

TEST_F(PhotoGrid, AddsOneResultInATurn) {
    add("one.png", red);
    // All rows share one file. Of 300 results the blank one in row 7 is left out, which makes 299
    // items.
    s_entries.resize(300, s_entries[0]);
    s_entries[7].filename.clear(); // skipped
    open(200, 200);
    EXPECT_EQ(told(), "selected -1");
    // One result a turn, and the skipped one takes its turn too, so there are no fewer turns than
    // results.
    EXPECT_GE(fill(), 300);
    EXPECT_EQ(box->component->getComponent()->content.getNumItems(), 299);
    told();
    object_method_typed(box, "refresh"_sym, 0, nullptr, nullptr);
    sched_dequeue();
    // The exchange leaves null behind, so `TearDown` doesn't free the shelf again.
    object_free(std::exchange(controller, nullptr)); // in the middle of it
    for (int i = 0; i < 10; ++i)
        sched_dequeue();
    // Eleven turns at one result each would have reached row 10, which is ten items without the
    // blank row 7. Fewer than ten shows that the grid stopped when its controller went.
    EXPECT_LT(box->component->getComponent()->content.getNumItems(), 10);
}

TEST_F(PhotoGrid, ShowsTheKindOfWhatItCannotRead) {
    const t_pathid support = path_getsupportpath();
    path_setsupportpath(id("support"));
    // Both icons are lime, so the test holds whichever of the two the grid takes. The files are
    // needed only on disk, hence the entries are dropped.
    for (const char* kind : {"file", "imagefile"}) {
        add("support/interfaces/fileicons/" + std::string(kind) + "_icon.png", lime);
        s_entries.pop_back();
    }
    filekind_ui_shutdown(); // which would remember other folders
    add("broken.png", {});
    open(200, 200);
    fill();
    EXPECT_EQ(color_at(10, 10), "00FF00");
    told();
    window->press({50, 50});
    window->press({80, 80}); // it can't be dragged
    EXPECT_EQ(told(), "info 0, selected 0");
    window->release({80, 80});
    // Let go once more before the path is put back, so that later tests don't get icons from this
    // folder.
    filekind_ui_shutdown();
    path_setsupportpath(support);
}

TEST_F(PhotoGrid, SelectsLikeAList) {
    for (int i = 0; i < 6; ++i)
        add(std::to_string(i) + ".png", red);
    open(300, 300); // 3 columns of 100
    fill();
    told();
    window->click({150, 50});
    EXPECT_EQ(told(), "info 1, selected 1, screen 1");
    EXPECT_EQ(chosen(), "l1");
    // There are six rows, 0 to 5, so row 9 is dropped from the selection.
    choose({long_atom(2), long_atom(5), long_atom(9)});
    EXPECT_EQ(chosen(), "l2 l5");

    auto& content = box->component->getComponent()->content;
    // Goes straight to the content with the index of a tile, where -1 stands for none, and answers
    // with the selection that results.
    const auto click = [&](int index, int keys) {
        content.handleMouse(index, 1, juce::ModifierKeys(keys), true);
        return chosen();
    };
    constexpr int command = juce::ModifierKeys::commandModifier,
                  shift = juce::ModifierKeys::shiftModifier;
    // The range from 2 to 4 is added, and 5 stays although it lies outside.
    EXPECT_EQ(click(4, shift), "l2 l3 l4 l5"); // from the first one
    EXPECT_EQ(click(3, command), "l2 l4 l5");
    EXPECT_EQ(click(4, command), "l2 l5"); // the last one selected
    // Rows 0 to 2 are added to what was there, and 5 stays again.
    EXPECT_EQ(click(0, shift), "l0 l1 l2 l5");
    // A plain click on a selected tile leaves the others selected, or several could never be
    // dragged together. One on an unselected tile, as next, replaces them all.
    EXPECT_EQ(click(5, 0), "l0 l1 l2 l5"); // perhaps a drag begins
    EXPECT_EQ(click(3, 0), "l3");
    EXPECT_EQ(click(-1, command), "l3"); // beside all of them
    EXPECT_EQ(click(-1, 0), "");
    juce::Point<int> offset;
    choose({long_atom(1), long_atom(5)});
    // In three columns tile 1 is at (100, 0) and tile 5 at (200, 100), so together they cover 200
    // by 200 from (100, 0). The offset is the corner of the tile that was grabbed, 5, within that
    // image: (100, 100).
    const juce::Image dragged = content.getDragImageForSelectedItems(5, offset);
    EXPECT_EQ(dragged.getBounds().toString(), "0 0 200 200");
    EXPECT_EQ(offset.toString(), "100, 100");
    window->double_click({150, 50});
    EXPECT_EQ(chosen(), "l1 l5");
}

// Only so many wait to be read. The others ask again, though nothing else has them painted.
TEST_F(PhotoGrid, ShowsAsManyPicturesAsThereIsRoomFor) {
    // JUCE tells a component's cached image about each repaint that is asked for. This one caches
    // nothing: it draws the component directly and remembers which one asked.
    class Repaints : public juce::CachedComponentImage {
    public:
        Repaints(juce::Component& component, std::set<juce::Component*>& all)
            : shown(component), heard(all) {}
        void paint(juce::Graphics& g) override { shown.paintEntireComponent(g, false); }
        // True lets the repaint go on to the parents as usual. The set keeps a component once,
        // however often it asks.
        bool invalidateAll() override { return heard.insert(&shown), true; }
        bool invalidate(const juce::Rectangle<int>&) override { return invalidateAll(); }
        void releaseResources() override {}

    private:
        juce::Component& shown;
        std::set<juce::Component*>& heard;
    };
    add("one.png", red, 700, 700); // which takes longer to read than a tile to paint
    s_entries.resize(250, s_entries[0]);
    // A width of 680 holds 17 columns of 40, so 250 tiles take 15 rows, about 600 high, and all
    // are in view when the grid is painted.
    open(680, 680, R"(, "itemsize": 40)");
    fill();
    const auto& content = box->component->getComponent()->content;
    ASSERT_EQ(content.getNumChildComponents(), 250);
    std::set<juce::Component*> heard;
    for (juce::Component* const each : content.getChildren())
        each->setCachedComponentImage(new Repaints(*each, heard));
    // Whatever asked before is forgotten, so only the one painting below and what follows from it
    // count.
    heard.clear();
    paint(view);
    // However long that takes, as long as more come.
    for (int still = 0; still < 500 && heard.size() < 250; ++still) {
        const size_t before = heard.size();
        handle_messages(10);
        // A new tile starts the count over. The loop gives up only after about 500 quiet rounds in
        // a row, so a slow machine doesn't fail while pictures still come.
        still = heard.size() > before ? 0 : still;
    }
    EXPECT_EQ(heard.size(), 250u);
}

TEST_F(PhotoGrid, OffersAMenuForATileThatNeedNotBeSelected) {
    if (!runs_on_display())
        return;
    for (const char* const each : {"low tide.png", "high tide.png"})
        add(each, red);
    open(200, 200);
    fill();
    // Tile 0 is selected and the menu opens on tile 1, so a selection that followed the menu would
    // show at the end.
    choose({long_atom(0)});
    window->move({150, 50});
    told();
    ::choose("Remove high tide.png");
    window->press({150, 50}, juce::ModifierKeys::rightButtonModifier);
    // First the row, then the index of the chosen item as `getcontextmenu` listed them.
    EXPECT_EQ(told(), "menu 1 1");
    window->release({150, 50});
    EXPECT_EQ(chosen(), "l0");
}

// Meanwhile a click beside the panel that shows them doesn't close it.
TEST_F(PhotoGrid, GivesTheSelectedPicturesAway) {
    if (!runs_on_display())
        return;
    for (const char* const each : {"low tide.png", "high tide.png", "moon.png", "sun.png"})
        add(each, red);
    open(200, 200);
    fill();
    window.reset();
    choose({long_atom(0), long_atom(3)});
    told();
    // (150, 150) is tile 3, in the second column and row. It is selected, so tile 0 goes along
    // with it, in the order of the rows.
    EXPECT_EQ(dragged_from(view, 150, 150), "low tide.png soundfile, sun.png soundfile");
    EXPECT_EQ(told(), "info 3, selected 3, screen 0, screen 1");
    // Tile 1 isn't selected, so dragging it selects it alone and gives away nothing else.
    EXPECT_EQ(dragged_from(view, 150, 50), "high tide.png soundfile");
    EXPECT_EQ(chosen(), "l1");
}

TEST_F(PhotoGrid, PlaysWhatItsSupplierShows) {
    add("film", red);
    add("silent", red);
    open(200, 200, R"(, "playpreview": 1)");
    object_attr_setobj(box, "imagesupplier"_sym, controller);
    fill();
    // The file itself is red, so blue shows that the supplier's picture comes first.
    EXPECT_EQ(color_at(30, 80), "0000FF");
    told();
    window->click({50, 30});
    // A click on the button plays without a "selected", unlike a click elsewhere on the tile.
    EXPECT_EQ(told(), "info 0, play 0, screen 1");
    window->click({50, 30});
    EXPECT_EQ(told(), "pause 0, screen 1");
    const int before = s_supplied;
    paint(view); // a picture of now
    // One painting asks the supplier just once, although two tiles are in view.
    EXPECT_EQ(s_supplied, before + 1);
    // Takes away the repaints that are pending, so that those found below come from
    // `refreshpreview` alone.
    window->take_repaints();
    object_method(box, "refreshpreview"_sym); // the next picture of the film is there
    EXPECT_TRUE(window->take_repaints());
}

// A round button, which plays and pauses; all around it selects.
TEST_F(PhotoGrid, PlaysWhereItsButtonIs) {
    add("film", red);
    open(200, 200, R"(, "playpreview": 1)");
    object_attr_setobj(box, "imagesupplier"_sym, controller);
    fill();
    // Called for its effect: the supplier's picture has arrived before the clicks begin.
    color_at(50, 80);
    std::string all;
    // Pairs of points on either side of each edge. The button reaches from 38 to 61 across and
    // from 20 to 43 down, and each click inside turns playing into pausing or back.
    for (const juce::Point<float> at : {juce::Point<float>(37, 30),
                                        {38, 30},
                                        {61, 30},
                                        {62, 30},
                                        {50, 19},
                                        {50, 20},
                                        {50, 43},
                                        {50, 44}}) {
        told();
        window->click(at);
        const std::string heard = told();
        for (const char* const word : {"play", "pause", "selected"})
            all += heard.find(word) == heard.npos ? "" : std::string(word) + " ";
    }
    EXPECT_EQ(all, "selected play pause selected selected play pause selected ");

    // What is dragged looks as if nobody pointed at it.
    window->move({50, 80});
    // Gives the look of a tile that is pointed at time to appear, so that the dragged image could
    // differ if it took that over.
    for (int i = 0; i < 50; ++i)
        handle_messages(10);
    juce::Point<int> offset;
    const juce::Image dragged =
        box->component->getComponent()->content.getDragImageForSelectedItems(0, offset);
    EXPECT_EQ(dragged.getPixelAt(50, 80), juce::Colours::blue);
    EXPECT_EQ(dragged.getPixelAt(2, 2), juce::Colours::blue);
    EXPECT_EQ(chosen(), "l0");
}

TEST_F(PhotoGrid, ShowsThePictureThatASnippetHolds) {
    juce::Image picture(juce::Image::RGB, 30, 30, true);
    picture.clear(picture.getBounds(), lime);
    t_jsurface* const surface = jgraphics_image_surface_create_from_juce_image(picture);
    char* text = nullptr;
    long length = 0;
    jgraphics_write_image_surface_to_base64(surface, 0, &text, &length);
    ASSERT_NE(text, nullptr);
    // The length is passed along, so the text need not end in a zero.
    write("with.zubsnip", R"({"patcher": {"snippetinfo": {"image": ")" +
                              std::string(text, (size_t)length) + "\"}}}");
    write("without.zubsnip", R"({"patcher": {"snippetinfo": {}}})");
    sysmem_freeptr(text);
    jgraphics_surface_destroy(surface);
    for (const char* const name : {"with.zubsnip", "without.zubsnip"})
        s_entries.push_back({folder.string(), name});
    open(200, 200);
    // The box was opened for image files. Its kind changes before `fill()` turns the scheduler.
    object_attr_setsym(box, "kind"_sym, "snippetfile"_sym);
    fill();
    EXPECT_EQ(color_at(30, 80), "00FF00");
    EXPECT_NE(color_at(130, 80), "00FF00");
}

TEST_F(PhotoGrid, TakesPicturesThatAreDropped) {
    add("one.png", red);
    add("two.png", lime);
    patcher = new_patcher();
    // There is no controller here. `s_entries` serves only as a list of the paths to drop.
    box = (_photogrid2*)new_box(patcher, "photogrid",
                                R"({"kind": "imagefile", "patching_rect": [0, 0, 200, 200]})");
    view = show(patcher, 220, 220);
    object_attr_setchar(view, "locked"_sym, 0);
    juce::StringArray files;
    for (const entry& each : s_entries)
        files.add(each.folder + "/" + each.filename);
    PatcherComponent& canvas = *view->canvas;
    canvas.fileDragEnter(files, 60, 60);
    canvas.fileDragMove(files, 60, 60);
    canvas.filesDropped(files, 60, 60);
    // Still one box: the files went into the grid and didn't become boxes of the patcher.
    EXPECT_EQ(jpatcher_boxlist(patcher)->count, 1);
    EXPECT_EQ(color_at(50, 50), "FF0000");
    EXPECT_EQ(color_at(150, 50), "00FF00");
}

// Nobody fills such a grid again.
TEST_F(PhotoGrid, ShowsPicturesOfTheUserAsItIsTold) {
    add("wide.png", red, 40, 10);
    patcher = new_patcher();
    box = (_photogrid2*)new_box(patcher, "photogrid",
                                R"({"kind": "imagefile", "patching_rect": [0, 0, 400, 400]})");
    view = show(patcher, 420, 420);
    atom file = symbol_atom((folder / "wide.png").c_str());
    // The same file twice gives two items, since the grid doesn't look for duplicates.
    for (int i = 0; i < 2; ++i)
        object_method_typed(box, "additem"_sym, 1, &file, nullptr);
    EXPECT_EQ(color_at(20, 70), "FF0000"); // it fills the tile
    object_attr_setlong(box, "scalingmode"_sym, 1);
    const _jrgba blue{0, 0, 1, 1};
    object_attr_setjrgba(box, "imagebgcolor"_sym, &blue);
    EXPECT_EQ(color_at(20, 5), "FF0000");
    // The picture is four times as wide as high, so once it keeps its proportions it leaves the
    // lower part of the tile to the background.
    EXPECT_EQ(color_at(20, 70), "0000FF");
    // With tiles of 100 this point is in the second row, and two items fill only part of the
    // first. At 200 it lies within the first tile, so the background reaches it.
    EXPECT_NE(color_at(180, 180), "0000FF");
    object_attr_setlong(box, "itemsize"_sym, 200);
    EXPECT_EQ(color_at(180, 180), "0000FF");

    // In each window, and in the first one when the others have gone.
    _patcherview* const other = show(patcher, 420, 420);
    // Asks the box for its component at each call, because that may change as windows open and
    // close.
    const auto count = [this] { return box->component->getComponent()->content.getNumItems(); };
    EXPECT_EQ(count(), 2);
    object_method_typed(box, "additem"_sym, 1, &file, nullptr);
    EXPECT_EQ(count(), 3);
    object_free(other);
    object_method_typed(box, "additem"_sym, 1, &file, nullptr);
    EXPECT_EQ(count(), 4);
}

TEST(Thumbnails, KeepOrCropProportions) {
    juce::Image tall(juce::Image::RGB, 200, 800, true);
    // The red square fills the middle quarter, rows 300 to 499 of 800, and the rest is black.
    tall.clear({0, 300, 200, 200}, juce::Colours::red);
    const juce::Colour ground = juce::Colours::blue;
    const auto look = [&](ThumbnailLook::Fitting fitting, int x, int y) {
        return make_thumbnail(tall, {118, 118, fitting, ground})
            .getPixelAt(x, y)
            .toDisplayString(false)
            .toStdString();
    };
    // The crop takes the middle 200 by 200, which is just the red square, so both corners are red.
    // Cropping at the start takes rows 0 to 199 instead, which are black.
    EXPECT_EQ(look(ThumbnailLook::CROPPED, 5, 5), "FF0000");
    EXPECT_EQ(look(ThumbnailLook::CROPPED, 112, 112), "FF0000");
    EXPECT_EQ(look(ThumbnailLook::CROPPED_AT_START, 5, 112), "000000");
    // 800 rows in 118 make the 200 columns 29.5 wide, from the left edge: x = 27 is still picture
    // and 31 is background. Row 59 comes from row 400, inside the red.
    EXPECT_EQ(look(ThumbnailLook::FITTED, 27, 59), "FF0000");
    EXPECT_EQ(look(ThumbnailLook::FITTED, 31, 59), "0000FF");
    EXPECT_EQ(look(ThumbnailLook::STRETCHED, 112, 59), "FF0000");
    // A picture of 50 by 60 is not enlarged to 118. Its last pixel is at (49, 59), and the
    // background begins beyond.
    const juce::Image small = make_thumbnail(tall.getClippedImage({0, 300, 50, 60}),
                                             {118, 118, ThumbnailLook::FITTED, ground});
    EXPECT_EQ(small.getPixelAt(49, 59), juce::Colours::red);
    EXPECT_EQ(small.getPixelAt(51, 61), ground);
    // The height comes to a thousandth of a pixel here, and an image without any height would not
    // be valid.
    EXPECT_TRUE(
        make_thumbnail(juce::Image(juce::Image::RGB, 1000, 1, true), {1, 1, ThumbnailLook::FITTED})
            .isValid());
}

// --- Which pictures are kept

namespace {

// Only its size counts: nobody draws on it.
juce::Image picture(int width, int height) {
    // The sizes in the test below work out at four bytes a pixel: 4096 by 2048 counts as 32
    // megabytes, so four of them make 128.
    return juce::Image(juce::Image::SingleChannel, width, height, false);
}

// Asking counts as using: a picture that is found becomes the newest, so calls to this change
// which ones go next.
bool is_kept(const ThumbnailKey& key) {
    juce::Component tile;
    Thumbnail thumbnail(tile);
    return thumbnail.find(key);
}

class ThumbnailStore : public ViewTest, public TestFolder {};

} // namespace

// In a process of its own, where nobody has kept any yet. There is room for 128 megabytes.
TEST_F(ThumbnailStore, LosesTheOnesThatWereUsedLongestAgo) {
    if (!runs_on_display())
        return;
    const auto key = [this](const char* name) { return ThumbnailKey(name, id(), {40, 30}); };
    // Asks from "a" to "f", so afterwards the kept ones are ordered by age in the same way, with
    // the first letter oldest.
    const auto left = [&] {
        std::string all;
        for (const char* const name : {"a", "b", "c", "d", "e", "f"})
            all += is_kept(key(name)) ? name : "-";
        return all;
    };
    keep_thumbnail(key("a"), picture(4096, 2048));
    keep_thumbnail(key("b"), picture(4096, 2048));
    keep_thumbnail(key("c"), picture(4096, 2048));
    // Were it counted twice, there would be 160 megabytes with "d", and "a" would be gone.
    keep_thumbnail(key("c"), picture(4096, 2048)); // instead of itself
    keep_thumbnail(key("d"), picture(4096, 2048)); // just fits
    EXPECT_EQ(left(), "abcd--");
    is_kept(key("a")); // which makes it newer than the others
    keep_thumbnail(key("e"), picture(1, 1));
    // "e" needs hardly any room, yet both "b" and "c" go: once the limit is passed, more is
    // dropped than the new picture needs.
    EXPECT_EQ(left(), "a--de-");
    keep_thumbnail(key("f"), picture(4096, 4095)); // there is room again, but for the last line
    EXPECT_EQ(left(), "a--def");
    keep_thumbnail(key("b"), picture(4096, 1));
    // The extra line passes the limit by the one pixel of "e". The last look left "a" and "d" as
    // the oldest, so those two go.
    EXPECT_EQ(left(), "-b--ef");
}

TEST_F(ThumbnailStore, TellsPicturesApart) {
    const ThumbnailLook look{40, 30, ThumbnailLook::CROPPED, juce::Colours::red};
    write("one.png", "");
    write("in/one.png", "");
    keep_thumbnail(ThumbnailKey("one.png", id(), look), picture(4, 3));
    // Changes one field of a copy and asks with a new key, so a refusal is due to that field
    // alone.
    const auto with = [&](auto change) {
        ThumbnailLook other = look;
        change(other);
        return is_kept(ThumbnailKey("one.png", id(), other));
    };
    // Nothing changed, so it has to be found. Without this the refusals below would prove nothing.
    EXPECT_TRUE(with([](auto&) {}));
    EXPECT_FALSE(with([](auto& x) { x.width = 41; }));
    EXPECT_FALSE(with([](auto& x) { x.height = 31; }));
    EXPECT_FALSE(with([](auto& x) { x.fitting = ThumbnailLook::FITTED; }));
    EXPECT_FALSE(with([](auto& x) { x.background = juce::Colours::blue; }));
    // This file exists too and has the same name, so only the folder differs.
    EXPECT_FALSE(is_kept(ThumbnailKey("one.png", id("in"), look)));
    EXPECT_FALSE(is_kept(ThumbnailKey("two.png", id(), look)));
    const auto file = folder / "one.png";
    last_write_time(file, last_write_time(file) + std::chrono::hours(1)); // it has changed
    EXPECT_FALSE(with([](auto&) {}));
}

// A tile that grows a little keeps its picture, and one that has none asks once.
TEST_F(ThumbnailStore, KnowsWhenOneIsMissing) {
    juce::Component tile;
    Thumbnail x(tile);
    // One digit for each width, 1 where the thumbnail would ask for a picture.
    const auto missing = [&x] {
        std::string all;
        for (const int width : {1, 40, 49, 50, 51, 100})
            all += x.isMissingAt(width) ? "1" : "0";
        return all;
    };
    EXPECT_EQ(missing(), "111111");
    const ThumbnailKey key("none.png", id(), {40, 30});
    x.set(key, picture(40, 30));
    // A picture 40 wide serves up to 50, a quarter more, and at 51 a new one is wanted.
    EXPECT_EQ(missing(), "000011");
    EXPECT_FALSE(x.failed);
    x.set(key, {}); // the one that is there stays
    EXPECT_TRUE(x.picture.isValid());
    EXPECT_FALSE(x.failed);
    x.renew();
    EXPECT_EQ(missing(), "111111");
    Thumbnail other(tile);
    // Nothing came and nothing was there before, so it counts as failed, and no width makes it ask
    // again.
    other.set(ThumbnailKey("gone.png", id(), {40, 30}), {});
    EXPECT_TRUE(other.failed);
    EXPECT_FALSE(other.isMissingAt(100));
}

TEST_F(ThumbnailStore, StandsBesideRowsThatAttributesName) {
    const auto text = [](const juce::SparseSet<int>& rows) {
        std::string all;
        for (int i = 0; i < rows.size(); ++i)
            all += std::to_string(rows[i]) + " ";
        return all;
    };
    // Dropped are the negative row, the one beyond an int, and 2147483647, whose range would have
    // to end one past the largest int. The others come out sorted.
    const std::vector<atom> atoms{long_atom(3),          long_atom(-1),         long_atom(0),
                                  long_atom(2147483647), long_atom(2147483646), long_atom(4),
                                  long_atom(1L << 32)};
    const juce::SparseSet<int> rows = rows_named((long)atoms.size(), atoms.data());
    EXPECT_EQ(text(rows), "0 3 4 2147483646 ");
    // Only as many atoms are read as the count says.
    EXPECT_EQ(text(rows_named(1, atoms.data())), "3 ");
    long count = 0;
    atom* given = nullptr;
    EXPECT_EQ(give_rows(rows, &count, &given), 0);
    EXPECT_EQ(describe(count, given), "l0 l3 l4 l2147483646");
    sysmem_freeptr(given);

    std::string asked;
    object* const one = (object*)filedrag_new(ps_, "one.wav"_sym, "soundfile"_sym);
    // Each row is asked for once, in order. Rows without an object add nothing, so four rows give
    // two items.
    const juce::String drag = drag_of_rows(rows, [&](int row) {
        asked += std::to_string(row) + " ";
        return row == 3 || row == 4 ? one : nullptr;
    });
    EXPECT_EQ(asked, "0 3 4 2147483646 ");
    EXPECT_EQ(jdrag_itemcount(jdrag_fromstring(drag.toRawUTF8())), 2);
    EXPECT_TRUE(drag_of_rows(rows, [](int) -> object* { return nullptr; }).isEmpty());
    // Without a list there is nothing to choose from, whatever the count says, and the answer is
    // 0.
    EXPECT_EQ(choose_item(0, nullptr), 0);
    EXPECT_EQ(choose_item(2, nullptr), 0);
}

TEST_F(PhotoGrid, LooksAsStored) {
    ListStory story;
    story.patience = 250;
    filekind_ui_shutdown(); // which would remember other folders
    open(300, 200);
    story.tell("empty", view);
    add("red.png", red);
    add("wide.png", lime, 300, 60);
    add("tall.png", red, 60, 300);
    add("broken.png", {});
    add("no.svg", {}); // that of the icons
    told();
    // `told()` has to come first, or `fill()` would find the last "refreshed" and return before
    // the new results are in.
    const auto refill = [this] {
        told();
        object_method_typed(box, "refresh"_sym, 0, nullptr, nullptr);
        fill();
    };
    refill();
    story.tell("filled", view);
    window->click({150, 50});
    story.tell("click the second one", view);
    choose({long_atom(0), long_atom(3)});
    window->move({250, 50});
    story.tell("select two, and look at a third", view);
    window->move({310, 210});
    story.tell("look elsewhere", view);
    // Fills the grid again after each attribute and names the step after it, such as "itemsize
    // 120".
    const auto set = [&](const char* name, long value) {
        object_attr_setlong(box, gensym(name), value);
        refill();
        story.tell(name + (" " + std::to_string(value)), view);
    };
    set("centeringmode", 0);
    set("scalingmode", 1);
    set("itemsize", 120);
    set("itemsize", 40);
    object_attr_setobj(box, "imagesupplier"_sym, controller);
    set("playpreview", 1);
    // At 40 a tile, 300 holds seven columns of about 43, so x = 63 is near the middle of the
    // second tile and 21 near that of the first.
    window->click({63, 30});
    story.tell("play the second one", view);
    window->click({63, 30});
    story.tell("pause it", view);
    story.text += "the supplier heard of " + s_dimensions + "\n";
    window->click({63, 30});
    // The first one starts while the second still plays.
    window->click({21, 30});
    story.tell("play it, then the first one", view);
    s_entries.clear();
    // Even without results the shelf has to hear "refreshed", or `fill()` would use up all its
    // turns.
    refill();
    story.tell("empty again", view);
    expect_stored("tests/browser/windows/lists/photogrid.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
