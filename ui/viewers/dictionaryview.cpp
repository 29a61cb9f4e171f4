/*
 * Shows a registered dictionary as a tree in the patcher views of a box. A name, a bang or a
 * dictionary pointer ends up in show_dictionary, which swaps the retained dictionary under the
 * lock, follows it for notifications and sets the refresh qelem. The qelem then has the component
 * in each view regenerate its tree. A "modified" notification from the shown dictionary takes the
 * same path again.
 */
#include "ui/viewers/dictionaryview.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "ui/viewers/DictionaryViewComponent.h"
#include "view/boxcontents/showninviews.h"
#include "zub/class.h"
#include "zub/dictobj.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

static zubclass* s_class;

namespace {
class Locked {
public:
    explicit Locked(_dict_view* x) : lock(x->lock) { systhread_mutex_lock(lock); }
    ~Locked() { systhread_mutex_unlock(lock); }
    // A copy would unlock the same mutex a second time.
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    systhread_mutex* const lock;
};
} // namespace

// --- The dictionary

symbol* dictionaryview_getname(_dict_view* x) {
    // The return value is read before hold is destroyed, so the name still comes from under the
    // lock.
    const Locked hold(x);
    return x->name;
}

static void show_dictionary(_dict_view* x, symbol* name) {
    // The lookup retains what it finds, and that reference becomes the box's. Showing the same
    // dictionary again stays balanced: the lookup adds one reference, and the release of before
    // below drops one.
    _dictionary* const found = dictobj_findregistered_retain(name);
    if (!found) {
        // The empty name is no error, as a bang on a box without a dictionary brings it here. In
        // both cases the dictionary shown so far stays.
        if (name != ps_)
            object_error(x, "no dictionary named %s", name->name);
        return;
    }
    _dictionary* before;
    {
        const Locked hold(x);
        before = std::exchange(x->dictionary, found);
        x->name = name;
        // For the same dictionary the attachment already stands and is left alone.
        if (before != found) {
            if (before)
                object_detach_byptr(x, before);
            object_attach_byptr_register(x, found, "dictionary"_sym);
        }
    }
    // Done after the lock is dropped, so nothing that the release sets off runs with the mutex
    // held.
    if (before)
        dictobj_release(before);
    // Trees aren't rebuilt here, on the caller's thread, but when the qelem calls rebuild_trees.
    qelem_set(x->refresh);
}

static void show_again(_dict_view* x) {
    show_dictionary(x, dictionaryview_getname(x));
}

static void setdictionary(_dict_view* x, _dictionary* d) {
    // show_dictionary looks dictionaries up by name, so one without a name is registered first and
    // gets its name from that.
    symbol* name = dictobj_namefromptr(d);
    if (d && (name || dictobj_register(d, &name)))
        show_dictionary(x, name);
}

static void* notify(_dict_view* x, symbol* name, symbol* message, void* sender, void* data) {
    if (message == "modified"_sym) {
        bool shown;
        {
            const Locked hold(x);
            // Without the test for null, a message without a sender would match a box that has no
            // dictionary.
            shown = sender && sender == x->dictionary;
        }
        if (shown) {
            // Called only after the inner block has let go of the lock, because show_again takes
            // it again through dictionaryview_getname and show_dictionary.
            show_again(x);
            return nullptr;
        }
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

// --- Views

static void rebuild_trees(_dict_view* x) {
    x->shown->each([](DictionaryViewComponent& component) { component.regenerateTree(); });
}

static void newpatcherview(_dict_view* x, void* view) {
    // The tree is filled only if add hands back a component; later changes reach it through
    // rebuild_trees.
    if (auto* const component =
            x->shown->add(view, x, std::make_unique<DictionaryViewComponent>(x, view)))
        component->regenerateTree();
}

static void freepatcherview(_dict_view* x, void* view) {
    x->shown->remove(view);
}

static void do_nothing(_dict_view*) {
}

// --- Life

static void dictionaryview_free(_dict_view* x) {
    jbox_free(&x->box);
    if (x->dictionary) {
        object_detach_byptr(x, x->dictionary);
        dictobj_release(std::exchange(x->dictionary, nullptr));
    }
    // The qelem goes before shown is deleted, because rebuild_trees walks shown without a check.
    qelem_free(x->refresh);
    systhread_mutex_free(x->lock);
    delete x->shown;
}

static void* dictionaryview_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<_dict_view>(s_class, count, atoms, [](_dict_view* x) {
        // The messages use shown, refresh and lock without testing them, so they have to be made
        // here, before the box is in use.
        x->name = ps_;
        x->shown = new ShownInViews<DictionaryViewComponent>;
        x->refresh = qelem_new(x, (method)rebuild_trees);
        systhread_mutex_new(&x->lock, SYSTHREAD_MUTEX_NORMAL);
    });
    if (x)
        facebox_ready(x, count, atoms);
    return x;
}

static void add_attributes(zubclass* c) {
    const struct {
        const char *name, *label, *entry, *preview;
        long offset;
    } colors[] = {
        {"bgcolor", "Background Color", "bgcolor", "rect_fill", offsetof(_dict_view, bgcolor)},
        {"stripecolor", "Background Color 2", "elementcolor", "rect_fill",
         offsetof(_dict_view, stripecolor)},
        {"textcolor", "Text Color", "textcolor_inverse", "text_letter",
         offsetof(_dict_view, textcolor)},
    };
    // The style entry can differ from the attribute's own name: stripecolor takes its colour from
    // elementcolor, and textcolor from textcolor_inverse.
    for (const auto& each : colors) {
        class_addstyleattr(c, each.name, each.label, each.entry, each.offset);
        class_attr_addattr_parse(c, each.name, "preview", "symbol"_sym, 0, each.preview);
    }
    for (const char* name : {"bgcolor", "stripecolor", "style", "textcolor"})
        class_attr_addattr_parse(c, name, "introduced", "symbol"_sym, 0, str_tr("7.0.0"));
}

void dictionaryview_initclass() {
    zubclass* const c = boxclass_new<_dict_view>("dict.view", dictionaryview_new,
                                                 dictionaryview_free, "0. 0. 100. 100.");
    add_attributes(c);
    class_addmethod(c, (method)show_dictionary, "dictionary", ATYPE_SYM, 0);
    class_addmethod(c, (method)show_again, "bang", 0);
    const messagerow messages[] = {
        {"setdictionary", (method)setdictionary},   {"notify", (method)notify},
        {"newpatcherview", (method)newpatcherview}, {"freepatcherview", (method)freepatcherview},
        {"patcherview_vis", (method)do_nothing},    {"patcherview_invis", (method)do_nothing},
        {"mousedown", (method)do_nothing},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    // dvwindow creates its viewer under this second name.
    class_alias(c, "dictionaryview"_sym);
    s_class = c;
    dvwindow_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
