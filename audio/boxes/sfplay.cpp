// sfplay~: plays a sound file from disk. Its arguments are the number of channels, the frames to
// read ahead (not used: the reader chooses them), and 1 for an outlet with the position in ms.
#include "../engine/answers.h"
#include "classes.h"
#include "player.h"
#include "soundfilenames.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/filekind.h"
#include "zub/fileusage.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace {

struct sfplay {
    playerobject ob;
    long channels;
    symbol* typed;  // the file that its box names
    symbol* chosen; // the last one that was set otherwise, to be saved with the box
    symbol* place;  // where that was found; null: nowhere
};

zubclass* s_class;

template <auto act> void play(sfplay* x) {
    x->ob.player->ask<act>();
}

void sfplay_int(sfplay* x, long on) {
    if (on)
        play<&Player::start>(x);
    else
        play<&Player::stop>(x);
}

// By its name alone where that leads to it.
symbol* choose_file() {
    char name[PATH_NAME_SIZE] = "", pathname[PATH_NAME_SIZE] = "";
    t_pathid path = 0, found = 0;
    uint32_t type = 0, *types = nullptr;
    long count = 0;
    char suffixes = 0;
    filekind_getfiletypes(gensym("audiofile"), &count, &types, &suffixes);
    const bool cancelled = open_dialog(name, &path, &type, types, (short)count);
    sysmem_freeptr(types);
    if (cancelled)
        return nullptr;
    snprintf(pathname, sizeof pathname, "%s", name);
    if (locatefile_extended(pathname, &found, &type, nullptr, 0) || found != path)
        path_topathname(path, name, pathname);
    return gensym(pathname);
}

void sfplay_doopen(sfplay* x, symbol*, long count, atom* atoms) {
    symbol* const file = count ? atom_getsym(atoms) : gensym("");
    x->ob.player->run([=](Player& player) { player.open(*file->name ? file : nullptr); });
}

// Nobody wants to be asked again the next time: it is saved with the box.
void sfplay_ask(sfplay* x, symbol*, long, atom*) {
    --x->ob.player->waiting; // nothing waits for the answer
    eventcontext_watch(x);
    symbol* const file = choose_file();
    if (!eventcontext_unwatch() || !file)
        return;
    void* box = nullptr;
    object_obex_lookup(x, gensym("#B"), &box);
    if (box)
        object_method(box, gensym("editedbyhand"));
    object_attr_setsym(x, gensym("audiofile"), file);
}

void sfplay_open(sfplay* x, symbol* file) {
    atom a{};
    atom_setsym(&a, file);
    if (*file->name)
        x->ob.player->onMain((method)sfplay_doopen, 1, &a);
    else
        x->ob.player->onMain((method)sfplay_ask, 0, nullptr);
}

void sfplay_doloop(sfplay* x, symbol*, long, atom* on) {
    x->ob.player->run([=](Player& player) { player.loop(atom_getlong(on)); });
}

void sfplay_loop(sfplay* x, long on) {
    atom a{};
    atom_setlong(&a, on);
    x->ob.player->onMain((method)sfplay_doloop, 1, &a);
}

void sfplay_getplaystate(sfplay* x, long* playing, double* position, long* loops) {
    x->ob.player->getState(playing, position, loops);
}

// A list of files that was connected to this object asks to control it.
void sfplay_controller(sfplay* x) {
    if (void* const list = gensym("__controller__")->thing)
        object_method(list, gensym("link"), x);
}

void sfplay_dsp64(sfplay* x, long rate) {
    x->ob.player->rateChanged(rate);
}

long sfplay_getfile(sfplay* x, void*, long* count, atom** atoms) {
    symbol* const file = x->ob.player ? x->ob.player->getFile() : nullptr;
    return give_atoms(count, atoms, {to_atom(file)});
}

void sfplay_choose(sfplay* x, symbol*, long count, atom* atoms) {
    x->place = count ? soundfile_place(x, atom_getsym(atoms)->name) : nullptr;
    sfplay_doopen(x, nullptr, count, atoms);
}

// In a patcher that is used as an object, "#1.wav" becomes "0.wav" as long as nobody types the name
// of a sound behind its own.
bool lacks_name(sfplay* x, long argc, const atom* argv) {
    void* box = nullptr;
    object_obex_lookup(x, gensym("#B"), &box);
    void* const typed = box && object_attr_get(box, gensym("frozen_text"))
                            ? object_attr_getobj(box, gensym("frozen_text"))
                            : nullptr;
    constexpr char before[] = "@audiofile #";
    const char* const place = typed ? strstr(string_getptr((_string*)typed), before) : nullptr;
    if (!place)
        return false;
    const std::string_view rest = place + strlen(before);
    const std::string_view word = rest.substr(0, rest.find(' '));
    const size_t suffix = std::min(word.find_first_not_of("0123456789"), word.size());
    const atom* const end = argv + argc;
    const atom* const key = std::find_if(
        argv, end, [](const atom& a) { return atom_getsym(&a) == gensym("@audiofile"); });
    const char* const name = end - key > 1 ? atom_getsym(key + 1)->name : "";
    return *name == '0' && word.substr(suffix) == name + 1 && !soundfile_place(x, name);
}

long sfplay_setfile(sfplay* x, void*, long count, atom* atoms) {
    x->chosen = count ? atom_getsym(atoms) : gensym("");
    x->ob.player->onMain((method)sfplay_choose, count, atoms);
    return KERR_NONE;
}

// Files have been moved, or others are found by their names now. What plays goes on, unless its
// name leads to another file.
void sfplay_updatepath(sfplay* x) {
    symbol* const played = x->ob.player->getFile();
    symbol *const file = played ? played : x->chosen, *const before = x->ob.player->getPlace();
    char name[PATH_NAME_SIZE], whole[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    snprintf(name, sizeof name, "%s", file ? file->name : "");
    if (!*name || locatefile_forobject(x, name, &folder, &type, nullptr, 0) ||
        path_topathname(folder, name, whole) || before == gensym(whole))
        return;
    long plays = 0;
    double at = 0; // between the ends, it is paused
    x->ob.player->getState(&plays, &at, nullptr);
    const bool moved = before && (path_frompathname(before->name, &folder, name) || !*name);
    if (moved && (plays || (at > 0 && at < 1)))
        return;
    atom a{};
    atom_setsym(&a, file);
    if (file == x->chosen)
        object_attr_setsym(x, gensym("audiofile"), file);
    else // a message opened it: it isn't saved with the box
        x->ob.player->onMain((method)sfplay_doopen, 1, &a);
}

// Empty while it is what the text of the box says, which is saved anyway.
long sfplay_getchosen(sfplay* x, void*, long* count, atom** atoms) {
    const bool saved = x->chosen && *x->chosen->name && x->chosen != x->typed;
    return give_atoms(
        count, atoms,
        {to_atom(saved ? soundfile_movablename(x, x->chosen, x->place) : gensym(""))});
}

// By its complete name: the box may be in a patcher whose own file lies in another folder than the
// sound.
void sfplay_fileusage(sfplay* x, void* collector) {
    if (symbol* const file = x->ob.player->getPlace())
        fileusage_addfile(collector, 0, file->name, 0);
}

void sfplay_assist(sfplay* x, void*, long kind, long index, char* text) {
    char line[64];
    if (kind == ASSIST_INLET)
        snprintf(line, sizeof line, "open, 1 Plays, 0 Stops, pause, resume");
    else if (index < x->channels)
        snprintf(line, sizeof line, "Channel %ld (signal)", index + 1);
    else if (const outlet* const port = outlet_nth(x, index))
        snprintf(line, sizeof line, "%s",
                 port->next ? "Position in ms (signal)" : "Bang at the End");
    else
        return;
    give_assistance(text, line);
}

// All arguments are numbers, but what people want to say first is which file.
long count_numbers(sfplay* x, long argc, atom* argv) {
    const long count = attr_args_offset((short)argc, argv);
    for (long i = 0; i < count; ++i)
        if (const symbol* const name = atom_getsym(argv + i); *name->name) {
            if (*name->name != '#') // an argument that nobody gave
                object_error(x, "write \"@audiofile %s\" to name a sound file", name->name);
            return i;
        }
    return count;
}

void* sfplay_new(symbol*, long argc, atom* argv) {
    auto* const x = (sfplay*)object_alloc(s_class);
    if (!x)
        return nullptr;
    const long numbers = count_numbers(x, argc, argv);
    outlet* const end = bangout(x);
    x->channels = std::clamp((long)argument(numbers, argv, 0, 1), 1L, (long)most_channels - 1);
    x->ob.player = new Player(&x->ob, end, x->channels, argument(numbers, argv, 2, 0) != 0);
    if (lacks_name(x, argc, argv))
        object_error(x, "which sound? Type its name behind that of the object, as \"hit~ kick\"");
    else
        attr_args_process(x, (short)argc, argv);
    x->typed = x->chosen;
    x->ob.player->goOnWithLeft(x->typed);
    return x;
}

void sfplay_free(sfplay* x) {
    delete x->ob.player;
}

} // namespace

void sfplay_initclass() {
    zubclass* const c = class_new("sfplay~", (method)sfplay_new, (method)sfplay_free,
                                  sizeof(sfplay), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)sfplay_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)sfplay_open, "open", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)play<&Player::pause>, "pause", 0);
    class_addmethod(c, (method)play<&Player::resume>, "resume", 0);
    class_addmethod(c, (method)play<&Player::toggle>, "toggleplay", 0);
    class_addmethod(c, (method)sfplay_loop, "loop", ATYPE_LONG, 0);
    class_addmethod(c, (method)sfplay_controller, "__controller__", 0);
    class_addmethod(c, (method)sfplay_getplaystate, "getplaystate", ATYPE_CANT, 0);
    class_addmethod(c, (method)sfplay_dsp64, "dsp64", ATYPE_CANT, 0);
    class_addmethod(c, (method)sfplay_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)sfplay_updatepath, "updatepath", ATYPE_CANT, 0);
    class_addmethod(c, (method)sfplay_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)Player::tellLack, "lacksfile", ATYPE_CANT, 0);
    class_addattr(c, attribute_new("audiofile", gensym("symbol"), 0, (method)sfplay_getfile,
                                   (method)sfplay_setfile));
    class_attr_addattr_parse(c, "audiofile", "label", gensym("symbol"), 0, "\"Sound File\"");
    class_attr_addattr_parse(c, "audiofile", "selfsave", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, "audiofile", "style", gensym("symbol"), 0, "audiofile");
    class_addattr(c, attribute_new("chosenfile", gensym("symbol"), 0, (method)sfplay_getchosen,
                                   (method)sfplay_setfile));
    class_attr_addattr_parse(c, "chosenfile", "save", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, "chosenfile", "invisible", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, "chosenfile", "default", gensym("symbol"), 0, "\"\"");
    Player::addProgressTo(c);
    graph_addsignal(c);
    class_register(gensym("box"), c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
