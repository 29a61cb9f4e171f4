// "mgraphics" (arguments: width, height) and "mgraphics_pattern" (an mgraphics, or the same two):
// pictures on whose surfaces scripts draw. Everybody else only asks for the surface.

#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/typedmess.h"

struct mgraphics {
    object header;
    t_jsurface* surface;
};

static t_jsurface* mgraphics_getsurface(mgraphics* x) { // stays the object's
    return x->surface;
}

static void mgraphics_free(mgraphics* x) {
    jgraphics_surface_destroy(x->surface);
}

static void* mgraphics_new(symbol* name, long argc, atom* argv) {
    t_jsurface* surface = nullptr;
    if (void* const other = argc > 0 ? atom_getobjclass(argv, "mgraphics"_sym) : nullptr)
        surface = jgraphics_surface_reference(mgraphics_getsurface((mgraphics*)other));
    else if (argc > 1)
        surface = jgraphics_image_surface_create(SURFACE_ARGB, atom_getlong(argv),
                                                 atom_getlong(argv + 1));
    auto* const x =
        surface ? (mgraphics*)object_alloc(class_findbyname("nobox"_sym, name)) : nullptr;
    if (x)
        x->surface = surface;
    else
        jgraphics_surface_destroy(surface);
    return x;
}

extern "C" void mgraphics_initclass() {
    for (const char* name : {"mgraphics", "mgraphics_pattern"}) {
        zubclass* const c = class_new(name, (method)mgraphics_new, (method)mgraphics_free,
                                      sizeof(mgraphics), nullptr, ATYPE_GIMME, 0);
        class_addmethod(c, (method)mgraphics_getsurface, "get_surface_private", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
