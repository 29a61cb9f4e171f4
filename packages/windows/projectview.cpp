// The box around the tree of a project: its messages and attributes.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/project.h"
#include "packages/projects/records.h"
#include "packages/windows/ProjectViewComponent.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "view/boxcontents/givetoview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/registry.h"

// Runs a box that passes messages on to a tree component and keeps the model and the filter text
// itself. newpatcherview makes the component and gives it to the view, so the box holds only a
// safe pointer that turns null when the component is deleted; the handlers that need the component
// test for that. The model has to be set before a view is made, because without one no component
// comes into being. The row height is a single global shared by the boxes.
static zubclass* s_class;
double g_projectview_rowheight = 24;

// Needs the holder that projectview_new allocates; the result is null before the first view and
// after the component's end.
static ProjectViewComponent* component_of(_projectview* x) {
    return x->component->getComponent();
}

static void refresh(_projectview* x) {
    if (ProjectViewComponent* const component = component_of(x))
        component->regenerateTree();
    jbox_redraw(&x->box);
}

// --- Messages

static void* notify(_projectview* x, symbol* name, symbol* message, void* sender, void* data) {
    // Forgets a freed view, so that projectview_free doesn't detach from an object that is gone.
    // The message still goes on to the box's own handler.
    if (message == "free"_sym && sender == x->patcherview)
        x->patcherview = nullptr;
    return jbox_notify(&x->box, name, message, sender, data);
}

static void patcherview_vis(_projectview* x, void* view) {
    object_attach_byptr_register(x, view, "nobox"_sym);
    x->patcherview = (object*)view;
}

static void patcherview_invis(_projectview* x, void* view) {
    object_detach_byptr(x, view);
    x->patcherview = nullptr;
}

static void newpatcherview(_projectview* x, void* view) {
    if (x->model)
        *x->component =
            give_to_view(view, x, std::make_unique<ProjectViewComponent>(x, view, x->model));
}

// There is nothing to delete here: the view owns the component, and the safe pointer clears
// itself.
static void freepatcherview(_projectview*, void*) {
}

static void size(_projectview* x, double height) {
    // Written as a negation so that NaN is turned away too, along with heights below 1.
    if (!(height >= 1))
        return;
    g_projectview_rowheight = height;
    if (ProjectViewComponent* const component = component_of(x))
        component->rowHeightChanged();
    jbox_redraw(&x->box);
}

// Drags ask without an address.
static symbol* getname(_projectview* x, symbol** name) {
    if (name)
        *name = x->name;
    return x->name;
}

static void setname(_projectview* x, symbol* name) {
    x->name = name;
}

// Without a component both outputs stay as they were, so the caller has to set them beforehand.
static void getselection(_projectview* x, void** category, symbol** name) {
    if (const ProjectViewComponent* const component = component_of(x))
        component->getSelection(category, name);
}

static void restoreselection(_projectview* x, void* category, symbol* name) {
    ProjectViewComponent* const component = component_of(x);
    if (component && category && name && name != ps_)
        component->restoreSelection(category, name);
}

static void deselect(_projectview* x) {
    if (ProjectViewComponent* const component = component_of(x))
        component->deselectSelection();
}

// --- Attributes

static long set_filtertext(_projectview* x, void*, long count, atom* atoms) {
    symbol* const given = count > 0 ? atom_getsym(atoms) : nullptr;
    // No argument and a null symbol both become the empty symbol, so filtertext is not set to null
    // here.
    symbol* const text = given ? given : ps_;
    // Symbols are unique for their text, so comparing pointers is enough, and setting the same
    // filter again doesn't rebuild the tree.
    if (text == x->filtertext)
        return KERR_NONE;
    x->filtertext = text;
    if (ProjectViewComponent* const component = component_of(x))
        component->regenerateTree();
    return KERR_NONE;
}

// A number may be an address from an old caller, or anything at all out of a file.
static long set_model(_projectview* x, void*, long count, atom* atoms) {
    void* model = nullptr;
    symbol *space = nullptr, *name = nullptr;
    // An object is taken only if the registry knows it, and a plain number only if it is the
    // address of an open project. Null or 0 passes both branches and clears the model; other atom
    // types are refused and leave the old model in place.
    if (count > 0 && atoms->type == ATYPE_OBJ) {
        model = atom_getobj(atoms);
        if (model && object_findregisteredbyptr(&space, &name, model))
            return KERR_GENERIC;
    } else if (count > 0 && atoms->type == ATYPE_LONG) {
        model = (void*)atom_getlong(atoms);
        if (model && !project_isopen(model))
            return KERR_GENERIC;
    } else {
        return KERR_GENERIC;
    }
    // A component that exists already keeps the model it was made with; the new one counts for
    // views made from now on.
    x->model = (object*)model;
    return KERR_NONE;
}

// --- Life

static void* projectview_new(symbol*, long argc, atom* argv) {
    // The holder has to exist before the attributes are read, because set_filtertext reaches it
    // through component_of.
    auto* const x = facebox_new<_projectview>(s_class, argc, argv, [](_projectview* x) {
        x->component = new juce::Component::SafePointer<ProjectViewComponent>;
        x->name = x->dragrole = x->filtertext = ps_;
    });
    if (!x)
        return nullptr;
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    // Resets these three once more, so values that came with the dictionary don't survive into the
    // new box.
    x->name = x->dragrole = x->filtertext = ps_;
    jbox_ready(&x->box);
    return x;
}

static void projectview_free(_projectview* x) {
    if (x->patcherview)
        object_detach_byptr(x, x->patcherview);
    jbox_free(&x->box);
    // Deletes only the holder, not the component. It goes last because component_of dereferences
    // it without a test.
    delete x->component;
}

void projectview_initclass() {
    zubclass* const c = boxclass_new<_projectview>("projectview", projectview_new, projectview_free,
                                                   "0. 0. 200. 200.");
    class_addrow(c, {.name = "filtertext",
                     .type = "symbol",
                     .offset = offsetof(_projectview, filtertext),
                     .set = set_filtertext,
                     .marks = "invisible"});
    class_addrow(c, {.name = "dragrole",
                     .type = "symbol",
                     .offset = offsetof(_projectview, dragrole),
                     .marks = "invisible"});
    class_addrow(c, {.name = "model",
                     .type = "object",
                     .offset = offsetof(_projectview, model),
                     .set = set_model,
                     .marks = "invisible"});
    const messagerow messages[] = {
        {"notify", (method)notify},
        {"patcherview_vis", (method)patcherview_vis},
        {"patcherview_invis", (method)patcherview_invis},
        {"newpatcherview", (method)newpatcherview},
        {"freepatcherview", (method)freepatcherview},
        {"size", (method)size, {ATYPE_FLOAT}},
        {"refresh", (method)refresh},
        {"getname", (method)getname},
        {"setname", (method)setname},
        {"getselection", (method)getselection},
        {"restoreselection", (method)restoreselection},
        {"deselect", (method)deselect},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    // projectview_new makes its boxes from this class, so it must be set before the first one is
    // created.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
