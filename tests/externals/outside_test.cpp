// Authors have a compiler and the folder include/, and nothing else of the system.
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/path.h"

#include <cstdlib>
#include <fstream>

// A dial as somebody might write it: it is turned with the mouse, keeps its value, has colours and
// settings, opens a menu, draws a text, reads a file, shares lists and is timed by a clock.
static const char* const s_dial = R"(
#include "zub.h"

typedef struct dial {
    _jbox box;
    outlet* out;
    struct clock* later;
    long value;
    long most;
    _jrgba color;
} dial;

static zubclass* dial_class;

static void dial_tick(dial* x) {
    outlet_int(x->out, x->value);
}

static void dial_int(dial* x, long value) {
    x->value = value < 0 ? 0 : value > x->most ? x->most : value;
    object_notify(x, common_sym(modified), NULL);
    jbox_redraw(&x->box);
    clock_fdelay(x->later, 10);
}

static void dial_mousedrag(dial* x, void* view, _pt point, long modifiers) {
    _rect r;
    if (!jbox_get_rect_for_view(x, view, &r))
        dial_int(x, (long)(point.x / r.width * (double)x->most));
}

static void dial_choose(dial* x, void* view) {
    t_jpopupmenu* menu = jpopupmenu_create();
    jpopupmenu_additem(menu, 1, "Middle", NULL, 0, 0, NULL);
    eventcontext_watch(x);
    int chosen = jpopupmenu_popup_nearbox(menu, x, view, 0);
    if (eventcontext_unwatch() && chosen)
        dial_int(x, x->most / 2);
    jpopupmenu_destroy(menu);
}

static void dial_read(dial* x, symbol* name) {
    char file[PATH_NAME_SIZE];
    t_pathid path;
    uint32_t type;
    sysmem_handle text;
    long size;
    strncpy_zero(file, name->name, sizeof file);
    if (locatefile_extended(file, &path, &type, NULL, 0) || readtohandle(file, path, &text, &size))
        return;
    atombuf* atoms = atombuf_new(0, NULL);
    char* from = *text;
    atombuf_text(&atoms, &from, size);
    if (atoms->count)
        dial_int(x, atom_getlong(atoms->atoms));
    atombuf_free(atoms);
    sysmem_freehandle(text);
}

static void dial_coll(dial* x, symbol* name) {
    colldata* lists = name->thing;
    if (!lists || object_classname(lists) != gensym("colldata"))
        return;
    systhread_mutex_lock(lists->lock);
    long count = linklist_getsize(lists->rows);
    systhread_mutex_unlock(lists->lock);
    dial_int(x, count);
}

static void dial_paint(dial* x, void* view) {
    t_jgraphics* g = patcherview_get_jgraphics(view);
    _rect r;
    if (!g || jbox_get_rect_for_view(x, view, &r))
        return;
    jgraphics_set_source_jrgba(g, &x->color);
    jgraphics_rectangle(g, 0, 0, r.width * (double)x->value / (double)x->most, r.height);
    jgraphics_fill(g);
}

static void dial_jsave(dial* x, _dictionary* d) {
    dictionary_appendlong(d, common_sym(value), x->value);
}

static void dial_free(dial* x) {
    jbox_free(&x->box);
    if (x->later)
        freeobject(x->later);
}

static void* dial_new(symbol* name, long argc, atom* argv) {
    dial* x = object_alloc(dial_class);
    if (!x)
        return NULL;
    if (jbox_new(&x->box, boxflag_drawfirstin | boxflag_growboth, argc, argv)) {
        object_free(x);
        return NULL;
    }
    x->box.firstin = &x->box.header;
    x->out = intout(x);
    x->later = clock_new(x, (method)dial_tick);
    x->most = 100;
    _dictionary* d = object_dictionaryarg(argc, argv);
    attr_dictionary_process(x, d);
    dictionary_getdeflong(d, common_sym(value), &x->value, 0);
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c =
        class_new("dial", (method)dial_new, (method)dial_free, sizeof(dial), NULL, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addstyleattr(c, "dialcolor", "Dial Color", "color", offsetof(dial, color));
    class_addattr(c, attr_offset_new("most", gensym("long"), 0, NULL, NULL, offsetof(dial, most)));
    class_attr_addattr_parse(c, "most", "save", gensym("long"), 0, "1");
    class_addmethod(c, (method)dial_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)dial_read, "read", ATYPE_SYM, 0);
    class_addmethod(c, (method)dial_coll, "count", ATYPE_SYM, 0);
    class_addmethod(c, (method)dial_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)dial_choose, "choose", ATYPE_CANT, 0);
    class_addmethod(c, (method)dial_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)dial_jsave, "jsave", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    dial_class = c;
}
)";

// Needs both bases: the view to turn and paint the dial, and the folder for the copied headers,
// the sources and the built plug-ins. Paths such as "include" begin at the current directory, so
// the tests run from the root of the project.
class Outside : public ViewTest, public TestFolder {};

TEST_F(Outside, BuildsABoxWithTheHeadersAlone) {
    // With a copy in the folder and -Iinclude as the only path given, a header that includes
    // something from elsewhere in the project fails to compile.
    std::filesystem::copy("include", folder / "include", std::filesystem::copy_options::recursive);
    write("dial.c", s_dial);
    // The place of the binary within the bundle, which must exist before the compiler writes into
    // it.
    std::filesystem::create_directories(folder / "dial.zbo/Contents/Linux");
    // It is compiled as C, so the headers may hold nothing that only C++ knows, and -Werror lets a
    // mere warning in them fail the test. The folder goes to the shell without quotes, so its path
    // must have no blanks.
    const std::string build = "cd " + folder.string() +
                              " && cc -std=gnu11 -Wall -Werror -shared -fPIC -Iinclude dial.c"
                              " -o dial.zbo/Contents/Linux/dial.so 2>errors.txt";
    ASSERT_EQ(system(build.c_str()), 0) << read("errors.txt");

    // The program finds it beside the patcher, as it finds all plug-ins.
    const t_pathid before = path_getdefault();
    // Set only while the box is made, which is when the plug-in is looked up, and put back right
    // afterwards.
    path_setdefault(id(), 0);
    _jpatcher* const patcher = new_patcher();
    _jbox* box = new_box(patcher, "dial", R"({"patching_rect": [0, 0, 200, 20],
        "dialcolor": [1, 0, 0, 1], "most": 50})");
    path_setdefault(before, 0);
    // Ends the test here if something else stands in for the dial, as the steps below rely on its
    // methods and its outlet.
    ASSERT_EQ(object_classname(box), "dial"_sym);
    outlet_add(jbox_getoutlet(box, 0), receiver_new("heard"));
    _patcherview* const view = show(patcher);
    press(view, 10, 10);
    // The box is 200 wide and `most` is 50, so the drag to 100 gives 100 / 200 * 50 = 25.
    drag(view, 100, 10);
    release(view, 100, 10);
    // The dial sends its value from a clock 10 ms after the change, not at once.
    pass_time(20);
    EXPECT_EQ(::heard(), "heard: int 25");
    // The bar is 200 * 25 / 50 = 100 wide: 90 lies within it and 110 beyond.
    EXPECT_EQ(paint(view).getPixelAt(90, 10), juce::Colours::red);
    EXPECT_NE(paint(view).getPixelAt(110, 10), juce::Colours::red);

    write("seven.txt", "7");
    send_text(box, 0, "read \"" + folder.string() + "/seven.txt\"");
    // Saves the dial, deletes it and makes it again from what was saved, as when a patcher is
    // closed and opened.
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    object_free(box);
    // The new box finds its patcher under this key. As a mere reference it isn't freed along with
    // the dictionary, so the patcher lives on.
    dictionary_appendobject_flags(d, "#P"_sym, patcher, KFLAG_REF);
    atom argument;
    atom_setobj(&argument, d);
    box = (_jbox*)object_new_typed("box"_sym, "dial"_sym, 1, &argument);
    object_free(d);
    // The file gave 7, so the bar is 200 * 7 / 50 = 28 wide. Had `most` not been saved it would be
    // 100 again and the bar 14 wide, so the pixel at 20 checks that too.
    EXPECT_EQ(paint(view).getPixelAt(20, 10), juce::Colours::red);
    EXPECT_NE(paint(view).getPixelAt(40, 10), juce::Colours::red);
    // Nothing was complained of in all these steps, neither while loading nor while saving.
    EXPECT_EQ(posted(), "");
}

// What the page for authors shows can be copied and works, as do the commands below it.
TEST_F(Outside, BuildsTheObjectOfThePage) {
    // The commands of the page run as they stand, so the folders must be there before them.
    std::filesystem::create_directories(folder / "path/to");
    std::filesystem::copy("include", folder / "path/to/include",
                          std::filesystem::copy_options::recursive);
    std::ifstream page("externals/README.md");
    std::string code, commands;
    // Lines indented by four blanks are the shown ones. Up to the first that begins with mkdir
    // they are code, from there on commands; the text between is passed over. An indented "mkdir
    // x" becomes " && mkdir x" behind the cd, so the first command that fails ends the build.
    for (std::string line; std::getline(page, line);) {
        const bool shown = line.starts_with("    ");
        if (shown && commands.empty() && !line.starts_with("    mkdir"))
            code += line.substr(4) + "\n";
        else if (shown)
            commands += " && " + line.substr(4);
        else if (line.empty() && commands.empty())
            code += "\n";
    }
    write("mine.c", code);
    // The redirection belongs to the last command alone, so the compiler has to come last on the
    // page for its errors to be shown here.
    const std::string build = "cd " + folder.string() + commands + " 2>errors.txt";
    ASSERT_EQ(system(build.c_str()), 0) << read("errors.txt");

    const t_pathid before = path_getdefault();
    path_setdefault(id(), 0);
    // The default path matters while the network is made, when the class is looked up, and is put
    // back after it.
    Network net("mine: mine @delay 5");
    path_setdefault(before, 0);
    net.listen("mine");
    net.send("mine", "3");
    // Longer than the delay of 5 ms given in the box.
    pass_time(10);
    EXPECT_EQ(::heard(), "mine 0: int 3");
    // The second inlet sets the delay to 40 ms. After 20 nothing may have come, and after 30 more,
    // 50 altogether, the 4 must be there.
    net.send("mine", "40.", 1);
    net.send("mine", "4");
    pass_time(20);
    EXPECT_EQ(::heard(), "");
    pass_time(30);
    EXPECT_EQ(::heard(), "mine 0: int 4");
    EXPECT_EQ(posted(), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
