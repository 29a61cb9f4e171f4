// playlist~: sound files to choose from: a number plays that one, 0 stops.
#include "../engine/answers.h"
#include "classes.h"
#include "player.h"
#include "soundfilenames.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileusage.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/object.h"

#include <algorithm>
#include <string>

namespace {

// `ob` has to stay the first field: `Player::tellLack` is registered for this class and takes the
// object's pointer as a `playerobject*`.
struct playlist {
    playerobject ob;
    // A pointer, as the object's memory comes from `object_alloc` and no C++ constructor runs on
    // it. `playlist_new` makes the vector and `playlist_free` deletes it.
    std::vector<listedfile>* typed; // those that its box names
    long autochan; // as many channels as the file has, which are two at most in any case
};

zubclass* s_class;

// What a box saves that has no files any more, though its text names some.
symbol* no_files() {
    // `gensym` gives the same pointer for the same text, so `playlist_take` can recognise this
    // mark by comparing pointers.
    return gensym("<none>");
}

void playlist_int(playlist* x, long number) {
    // Goes through `ask`, so that a number keeps its time and its turn even if the main thread has
    // to carry it out.
    x->ob.player->ask<&Player::choose>(number);
}

void playlist_dsp64(playlist* x, long rate) {
    x->ob.player->rateChanged(rate);
}

long playlist_getsources(playlist* x, void*, long* count, atom** atoms) {
    std::vector<atom> all;
    for (const listedfile& each : x->ob.player->getFiles())
        all.push_back(to_atom(each.name));
    return give_atoms(count, atoms, all);
}

// The main thread's half of `playlist_setsources`. Empty names and the mark for no files are left
// out and take no number: from "a.wav", "", "b.wav" the second file is b.wav. A file that isn't
// found stays in the list, with a null place.
void playlist_take(playlist* x, symbol*, long count, atom* atoms) {
    std::vector<listedfile> all;
    for (long i = 0; i < count; ++i)
        if (symbol* const name = atom_getsym(atoms + i); *name->name && name != no_files())
            all.push_back({name, soundfile_place(x, name->name)});
    // Also needed for an empty list: it replaces the old files, and `run` counts down the message
    // that `onMain` sent.
    x->ob.player->run([&](Player& player) { player.setFiles(std::move(all)); });
}

// Sets both "sources" and "chosenfiles", which are two views of one list.
long playlist_setsources(playlist* x, void*, long count, atom* atoms) {
    x->ob.player->onMain((method)playlist_take, count, atoms);
    return KERR_NONE;
}

void playlist_dolook(playlist* x, symbol*, long, atom*) {
    x->ob.player->run([](Player& player) { player.lookAgain(); });
}

void playlist_updatepath(playlist* x) {
    x->ob.player->onMain((method)playlist_dolook, 0, nullptr);
}

// Empty while it is what the text of the box says, which is saved anyway.
long playlist_getchosen(playlist* x, void*, long* count, atom** atoms) {
    // Only names are compared, in their order: a file that is now found elsewhere changes nothing,
    // but b, a instead of a, b does.
    if (x->ob.player->getFiles() == *x->typed)
        return give_atoms(count, atoms, {to_atom(gensym(""))});
    std::vector<atom> all;
    for (const listedfile& each : x->ob.player->getFiles())
        all.push_back(to_atom(soundfile_movablename(x, each.name, each.place)));
    // Comes about only if the box names files, since two empty lists were equal above.
    if (all.empty())
        all.push_back(to_atom(no_files()));
    return give_atoms(count, atoms, all);
}

void playlist_fileusage(playlist* x, void* collector) {
    // A file that was found is reported by its place, any other by its bare name.
    for (const listedfile& each : x->ob.player->getFiles())
        fileusage_addfile(collector, 0, (each.place ? each.place : each.name)->name, 0);
}

void playlist_assist(playlist*, void*, long kind, long index, char* text) {
    const char* const outlets[] = {"Left Channel (signal)", "Right Channel (signal)",
                                   "Bang at the End"};
    // The index is clamped to the three texts, so 5 would give the last one. The inlet has one
    // text, whatever the index.
    give_assistance(text, kind == ASSIST_INLET ? "Number of the File to Play, 0 Stops"
                                               : outlets[std::clamp(index, 0L, 2L)]);
}

void* playlist_new(symbol*, long argc, atom* argv) {
    auto* const x = (playlist*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->typed = new std::vector<listedfile>;
    // Before the player, which adds its signal outlets to the left of this one.
    outlet* const end = bangout(x);
    x->ob.player = new Player(&x->ob, end, 2, false);
    playlist_setsources(x, nullptr, attr_args_offset((short)argc, argv), argv);
    // Files given as an attribute in the text count as typed too, because `typed` is copied only
    // after this.
    attr_args_process(x, (short)argc, argv);
    *x->typed = x->ob.player->getFiles();
    // Each name ends with a newline, so that "a", "bc" and "ab", "c" don't become the same text.
    // Equal lists give the same symbol, by which the player can tell that the text names what it
    // did before.
    std::string text;
    for (const listedfile& each : *x->typed)
        text += each.name->name + std::string(1, '\n');
    x->ob.player->goOnWithLeft(text.empty() ? nullptr : gensym(text.c_str()));
    return x;
}

// The player goes first, while the rest of the object is still there.
void playlist_free(playlist* x) {
    delete x->ob.player;
    delete x->typed;
}

} // namespace

void playlist_initclass() {
    zubclass* const c = class_new("playlist~", (method)playlist_new, (method)playlist_free,
                                  sizeof(playlist), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)playlist_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)stdfloat, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)playlist_dsp64, "dsp64", ATYPE_CANT, 0);
    class_addmethod(c, (method)playlist_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)playlist_updatepath, "updatepath", ATYPE_CANT, 0);
    class_addmethod(c, (method)playlist_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)Player::tellLack, "lacksfile", ATYPE_CANT, 0);
    class_addattr(c, attribute_new("sources", gensym("atom"), 0, (method)playlist_getsources,
                                   (method)playlist_setsources));
    class_attr_addattr_parse(c, "sources", "label", gensym("symbol"), 0, "\"Sound Files\"");
    class_attr_addattr_parse(c, "sources", "selfsave", gensym("long"), 0, "1");
    class_addattr(c, attribute_new("chosenfiles", gensym("symbol"), 0, (method)playlist_getchosen,
                                   (method)playlist_setsources));
    class_attr_addattr_parse(c, "chosenfiles", "save", gensym("long"), 0, "1");
    class_attr_addattr_parse(c, "chosenfiles", "invisible", gensym("long"), 0, "1");
    // The same empty symbol that `playlist_getchosen` gives while the list is what the box says.
    class_attr_addattr_parse(c, "chosenfiles", "default", gensym("symbol"), 0, "\"\"");
    // Without accessors of its own, the attribute reads and writes the field directly at its
    // offset.
    class_addattr(c, attr_offset_new("autochan", gensym("long"), 0, nullptr, nullptr,
                                     offsetof(playlist, autochan)));
    class_attr_addattr_parse(c, "autochan", "label", gensym("symbol"), 0,
                             "\"Channels of the File\"");
    class_attr_addattr_parse(c, "autochan", "style", gensym("symbol"), 0, "onoff");
    class_attr_addattr_parse(c, "autochan", "save", gensym("long"), 0, "2");
    class_attr_addattr_parse(c, "autochan", "default", gensym("long"), 0, "0");
    Player::addProgressTo(c);
    graph_addsignal(c);
    class_register(gensym("box"), c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
