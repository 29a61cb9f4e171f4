// What audio plug-ins show: a window of their own with their editor, or views for patchers with a
// list of their parameters.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "objects/audio/jpluginwrapper.h"
#include "patcher/views/activewindow.h"
#include "ui/windows/childwindows.h"
#include "view/pluginkeys.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstddef>
#include <optional>

// Its window would cover the editor with each click.
static juce::Component* patcher_of(const _jpluginwrapper* x) {
    // The way leads from the owner to its box, the box's patcher, a view of that and the view's
    // component. Null comes back when a step has no answer, for instance without an owner, and
    // callers must expect it.
    const method getbox = x->owner ? zgetfn(x->owner, "getbox"_sym) : nullptr;
    auto* const box = getbox ? (_jbox*)getbox(x->owner) : nullptr;
    constexpr long wanted = GETVIEW_VISIBLE | GETVIEW_FRAMED | GETVIEW_PARENT;
    void* const view = box ? jpatcher_getview(jbox_get_patcher(box), wanted) : nullptr;
    juce::Component* shown = nullptr;
    if (view)
        object_method(view, "getcomponent"_sym, &shown);
    return shown;
}

// Belongs to the plug-in's object, which it tells when the user closes it.
class PluginWindow : public juce::DocumentWindow {
public:
    // The base class is told not to put the window on the desktop, since during its constructor
    // neither the override of getDesktopWindowStyleFlags nor wantslayer would be there yet. The
    // size of 400 by 300 holds until setContentOwned fits the window to the editor. The keys have
    // to exist before setVisible, as activeWindowStatusChanged uses them unchecked once the window
    // is active.
    PluginWindow(juce::Component* editor, _jpluginwrapper* shown, const juce::String& title,
                 bool layer, juce::Point<int> place)
        : DocumentWindow(title, juce::Colours::lightblue, minimiseButton | closeButton, false),
          owner(shown), wantslayer(layer) {
        setUsingNativeTitleBar(true);
        addToDesktop();
        setSize(400, 300);
        setContentOwned(editor, true);
        keys.emplace(*this, *editor); // "Close" is for this window
        stayAbovePatcher();
        setTopLeftPosition(place);
        setVisible(true);
        setBroughtToFrontOnMouseClick(true);
    }
    // The flag comes first, so that a change of the active window from here on is ignored. The
    // keys were made with the editor and go before it; clearContentComponent then deletes the
    // editor, which the window owns.
    ~PluginWindow() override {
        closing = true;
        keys.reset();
        clearContentComponent();
    }

    void stayAbovePatcher() {
        if (juce::Component* const patcher = patcher_of(owner))
            AssociateWithParent(this, patcher);
    }

    // The position 0, 0 means that the window stays where it is; 0, 50 moves it.
    void bringEditorWindowToFront(int x, int y) {
        stayAbovePatcher(); // which may have another window now
        toFront(true);
        if (x || y)
            setTopLeftPosition(x, y);
    }

    void visibilityChanged() override {
        if (!AppearBehind::isOn()) // it brings the window to the front
            DocumentWindow::visibilityChanged();
    }

    void activeWindowStatusChanged() override {
        DocumentWindow::activeWindowStatusChanged();
        if (closing)
            return;
        // The keys are tested in the other branch alone, as the window can be inactive while they
        // don't exist. Keys still held are released when another window takes over.
        if (isActiveWindow()) {
            keys->windowActivated();
            windowBecomingActive();
        } else if (keys) {
            keys->releaseAll();
        }
    }

    int getDesktopWindowStyleFlags() const override {
        constexpr int withoutlayer = 0x8000;
        return DocumentWindow::getDesktopWindowStyleFlags() | (wantslayer ? 0 : withoutlayer);
    }

    void closeButtonPressed() override { windowClosing(); }

    bool closing = false; // what goes then must not make it the active window again

private:
    void windowBecomingActive() {
        // Both attributes get the plug-in's object, not this window.
        if (void* const zub = "zub"_sym->thing)
            for (symbol* const name : {"activewindow"_sym, "activenonfloatingwindow"_sym})
                object_attr_setobj(zub, name, owner);
    }

    // Whoever hears of it may close the window or free the plug-in.
    void windowClosing() {
        // The message reaches jpluginwrapper_notifyclose, which makes the object forget this
        // window but leaves the deleting to this method. If a client has deleted the window
        // meanwhile, the pointer is null and delete does nothing. After the message neither
        // members nor owner may be touched, as both may be gone.
        const SafePointer<PluginWindow> self(this);
        jwind_checkactive(owner);
        object_method(owner, "notifyclose"_sym);
        delete self.getComponent();
    }

    _jpluginwrapper* const owner;
    const bool wantslayer;
    std::optional<PluginKeys> keys;
};

// A view for a patcher, whose box may delete the component first.
struct _editorview {
    object header;
    juce::Component::SafePointer<juce::Viewport>* viewport; // owned, with what it shows
    int8_t enablehscroll;
    int8_t enablevscroll;
    _jpluginwrapper* owner; // null once that is gone
};

static zubclass* s_view_class;

// --- The window

static void* jpluginwrapper_openeditor(_jpluginwrapper* x, long, long left, long top) {
    // Null once the plug-in is being freed, when no editor may be made any more.
    juce::AudioPluginInstance* const plugin = x->instance;
    if (!plugin)
        return nullptr;
    if (!x->window) {
        // JUCE gives null for a plug-in without an editor; a plain list of its parameters is shown
        // instead. The window will own either one, and x->editor just points to it, so the two
        // pointers have to be cleared together.
        juce::AudioProcessorEditor* editor = plugin->createEditorIfNeeded();
        if (!editor)
            editor = new juce::GenericAudioProcessorEditor(*plugin);
        const bool layer = x->owner && object_attr_getchar(x->owner, "viewwantslayer"_sym);
        editor->setBroughtToFrontOnMouseClick(false);
        x->editor = editor;
        // A new window without a position opens at 100, 100 and is done. With one, say 300, 200,
        // it goes on to be brought to the front, unless windows are to appear behind. A window
        // that was open already always takes that last step.
        const bool placed = left || top;
        x->window = new PluginWindow(editor, x, plugin->getName(), layer,
                                     placed ? juce::Point<int>((int)left, (int)top)
                                            : juce::Point<int>(100, 100));
        if (!placed || AppearBehind::isOn())
            return nullptr;
    }
    x->window->bringEditorWindowToFront((int)left, (int)top);
    return nullptr;
}

void jpluginwrapper_closeeditor(_jpluginwrapper* x) {
    if (!x->window)
        return;
    jwind_checkactive(x);
    // Set before hiding, because losing the active state calls back into the window. The object's
    // pointers are cleared before the destructor runs, so whatever it sets off finds no window
    // here and a second call returns at once.
    x->window->closing = true;
    x->window->setVisible(false);
    x->editor = nullptr;
    delete std::exchange(x->window, nullptr);
}

static void jpluginwrapper_close(_jpluginwrapper* x, symbol*, long, atom*) {
    jpluginwrapper_closeeditor(x);
}

static void jpluginwrapper_notifyclose(_jpluginwrapper* x) {
    // The safe pointer lives on the stack and can be asked even if x was freed by a client. Until
    // it has been tested, x must not be used again.
    const juce::Component::SafePointer<PluginWindow> window(x->window);
    object_notify(x, "windowclosing"_sym, nullptr);
    if (!window)
        return; // a client closed it, maybe by freeing the plug-in
    window->closing = true;
    x->window = nullptr;
    x->editor = nullptr;
}

static void* jpluginwrapper_canclose(_jpluginwrapper*) {
    return (void*)1L;
}

static void jpluginwrapper_getcomponent(_jpluginwrapper* x, juce::Component** editor) {
    *editor = x->editor;
}

static long get_windowrect(_jpluginwrapper* x, void*, long* count, atom** atoms) {
    juce::Rectangle<int> place(0, 0, 500, 200);
    if (x->window) {
        place = x->window->getBounds();
        // A window of at most 1 by 1 reports the default size but its own place: 40, 60, 1, 1
        // becomes 40, 60, 500, 200. The values are left, top, width and height, not two corners.
        if (place.getWidth() <= 1 && place.getHeight() <= 1)
            place.setSize(500, 200);
    }
    const int values[] = {place.getX(), place.getY(), place.getWidth(), place.getHeight()};
    char allocated = 0;
    if (const long failed = atom_alloc_array(4, count, atoms, &allocated))
        return failed;
    for (int i = 0; i < 4; ++i)
        atom_setfloat(*atoms + i, values[i]);
    return KERR_NONE;
}

static long set_windowrect(_jpluginwrapper*, void*, long count, atom* atoms) {
    return count >= 4 && atoms ? KERR_NONE : KERR_GENERIC; // windows stay where the user put them
}

// --- Views for patchers

static void* jpluginwrapper_geteditor(_jpluginwrapper* x) {
    // Each call makes another view with its own list of parameters, independent of the window and
    // its editor. The viewport owns that list, and x->views lets plugineditor_clearviews find the
    // view later.
    juce::AudioPluginInstance* const plugin = x->instance;
    auto* const view = plugin ? (_editorview*)object_alloc(s_view_class) : nullptr;
    if (!view)
        return nullptr;
    auto* const viewport = new juce::Viewport("");
    viewport->setViewedComponent(new juce::GenericAudioProcessorEditor(*plugin), true);
    // The box may delete the viewport at any time, which turns the safe pointer null. It is on the
    // heap because the view's memory comes from object_alloc, which runs no C++ constructors.
    view->viewport = new juce::Component::SafePointer<juce::Viewport>(viewport);
    view->owner = x;
    x->views->push_back(view);
    return view;
}

void plugineditor_clearviews(_jpluginwrapper* x) {
    for (_editorview* const each : *x->views) {
        // Cleared first, so that freeing a view later neither touches the object that is gone nor
        // changes this vector during the loop. Taking out the viewed component deletes the list of
        // parameters, which refers to the plug-in and must not outlive it; the empty viewport
        // stays with its view.
        each->owner = nullptr;
        if (juce::Viewport* const viewport = each->viewport->getComponent())
            viewport->setViewedComponent(nullptr);
    }
    x->views->clear();
}

static void jpluginwrapper_editorview_free(_editorview* x) {
    // The entry has to leave the owner's vector, or plugineditor_clearviews would write to freed
    // memory. Without an owner that vector may be gone too.
    if (x->owner)
        std::erase(*x->owner->views, x);
    if (!x->viewport)
        return;
    if (juce::Viewport* const viewport = x->viewport->getComponent()) {
        if (juce::Component* const parent = viewport->getParentComponent())
            parent->removeChildComponent(viewport);
        delete viewport;
    }
    delete x->viewport;
}

static void editorview_patchercomponent(_editorview* x, juce::Component** component) {
    // The view still owns the component. The answer is null if a box has deleted it.
    if (x && component)
        *component = x->viewport->getComponent();
}

static void editorview_updateoffset(_editorview* x, double left, double top) {
    juce::Viewport* const viewport = x->viewport->getComponent();
    // Moves the list within the viewport, not the viewport itself. Fractions are cut towards zero,
    // so -3.5 becomes -3. Once the views are cleared there is nothing to move.
    if (juce::Component* const shown = viewport ? viewport->getViewedComponent() : nullptr)
        shown->setTopLeftPosition((int)left, (int)top);
}

// One setter for both attributes, told by the template argument which field to write. Any number
// but 0 is stored as 1, and a call without values changes nothing.
template <int8_t _editorview::*flag>
static long set_scrollbar(_editorview* x, void*, long count, atom* atoms) {
    if (!count || !atoms)
        return KERR_NONE;
    x->*flag = atom_getlong(atoms) != 0;
    // JUCE takes both bars in one call, the vertical one first, so the other field is passed along
    // unchanged. The last two arguments stop scrolling in a direction whose bar is hidden. Before
    // there is a viewport, the value is just stored.
    if (juce::Viewport* const viewport = x->viewport ? x->viewport->getComponent() : nullptr)
        viewport->setScrollBarsShown(x->enablevscroll, x->enablehscroll, false, false);
    return KERR_NONE;
}

// --- The classes

void plugineditor_addmessages(zubclass* c) {
    // The casts drop the signatures, so a sender has to pass exactly the arguments a function
    // declares, such as three longs for "openeditor". "close" is the one that takes a symbol and
    // atoms.
    const messagerow messages[] = {
        {"openeditor", (method)jpluginwrapper_openeditor},
        {"geteditor", (method)jpluginwrapper_geteditor},
        {"closeeditor", (method)jpluginwrapper_closeeditor},
        {"getcomponent", (method)jpluginwrapper_getcomponent},
        {"notifyclose", (method)jpluginwrapper_notifyclose},
        {"canclose", (method)jpluginwrapper_canclose},
        {"close", (method)jpluginwrapper_close, {ATYPE_GIMME}},
    };
    class_addmessages(c, messages);
    // Both offsets are 0 because the object stores no rectangle: the getter asks the window each
    // time.
    class_addattr(c, attr_offset_array_new("windowrect", "float64"_sym, 4, 0,
                                           (method)get_windowrect, (method)set_windowrect, 0, 0));
}

void plugineditor_initclass() {
    // There is no constructor, as jpluginwrapper_geteditor allocates views and fills them itself.
    // This has to run before the first of them is asked for, since it sets s_view_class.
    zubclass* const c =
        class_new("jpluginwrapper_editorview", nullptr, (method)jpluginwrapper_editorview_free,
                  sizeof(_editorview), nullptr, ATYPE_CANT, 0);
    const messagerow messages[] = {
        {"patchercomponent", (method)editorview_patchercomponent},
        {"updateoffset", (method)editorview_updateoffset},
    };
    class_addmessages(c, messages);
    class_addattr(c, attr_offset_new("enablehscroll", "char"_sym, 0, nullptr,
                                     (method)set_scrollbar<&_editorview::enablehscroll>,
                                     offsetof(_editorview, enablehscroll)));
    class_addattr(c, attr_offset_new("enablevscroll", "char"_sym, 0, nullptr,
                                     (method)set_scrollbar<&_editorview::enablevscroll>,
                                     offsetof(_editorview, enablevscroll)));
    class_register("nobox"_sym, s_view_class = c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
