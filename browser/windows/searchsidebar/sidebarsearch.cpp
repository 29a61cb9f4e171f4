/*
 * Shows a web page that searches through a server, and carries out what the page asks for. A
 * sidebar object holds a patcher with the page and a hidden handler box, a view of that patcher,
 * and the server. Keys typed before the page has loaded are gathered and sent once it has, after
 * the port. The page's messages arrive at the handler, which finds commands in a table and hands
 * load and focus events on as notifications to the sidebar object. Work that such a notification
 * causes is partly deferred, above all taking the keyboard focus and freeing.
 */
#include "browser/windows/searchsidebar/sidebarsearch.h"

#include "app/helpcommands.h"
#include "browser/search/searchserver.h"
#include "graphics/readabletext.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/saving/patcherfile.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "view/bubbles/PointerHints.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/PatcherViewport.h"
#include "view/commands/viewcommands.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <memory>

namespace {

class EarlyKeys;
class KeyWatch;

struct sidebarsearch {
    object header;
    object* patcher;
    object* view;
    // Belongs to the patcher and isn't followed itself, so it is set to null by hand when the
    // patcher goes. It is null without a web engine, too, and whoever uses it checks.
    _jbox* page;
    object* handler;
    object* server;
    symbol* text;     // to look for once the page is there; null: none
    EarlyKeys* early; // while the page isn't there
    KeyWatch* keywatch;
    // Decides whether a text waits in the field above or goes to the page at once.
    int8_t loaded;
    int8_t haskeys; // as the page knows it
};

// What is typed before the page is there is looked for as soon as it is.
class EarlyKeys : public juce::KeyListener {
public:
    // The component may be deleted before this listener is. The SafePointer then turns null, and
    // the destructor leaves it alone.
    EarlyKeys(sidebarsearch* itsOwner, juce::Component& whoHears)
        : owner(itsOwner), component(&whoHears) {
        component->addKeyListener(this);
    }
    ~EarlyKeys() override {
        if (component)
            component->removeKeyListener(this);
    }

    // Somebody went on elsewhere meanwhile.
    bool lost() const {
        // No focus at all doesn't count as lost: the page still gets the keys then.
        const juce::Component* const other = juce::Component::getCurrentlyFocusedComponent();
        return other && other != component;
    }

    // Edits the waiting text at its end only: "ab", backspace and "c" make "ac". Keys without a
    // printable character, such as the arrows, change nothing but are still taken, since the
    // result is true.
    bool keyPressed(const juce::KeyPress& key, juce::Component*) override {
        if (key.getModifiers().isCommandDown())
            return false; // for the menus
        juce::String text = owner->text ? juce::String::fromUTF8(owner->text->name) : "";
        if (key.getKeyCode() == juce::KeyPress::backspaceKey)
            text = text.dropLastCharacters(1);
        else if (const juce::juce_wchar typed = key.getTextCharacter();
                 typed >= ' ' && typed != 127)
            text += typed;
        // Once the last character is deleted the text is null again, and tell_text sends nothing.
        owner->text = text.isEmpty() ? nullptr : gensym(text.toRawUTF8());
        return true;
    }

private:
    sidebarsearch* const owner;
    const juce::Component::SafePointer<juce::Component> component;
};

zubclass *s_class, *s_handlerclass;

// --- What the page is told

void tell_port(sidebarsearch* x) {
    const auto* const server = (sidebarsearchserver*)x->server;
    if (!server || !server->status || !x->page)
        return;
    atom message[2];
    atom_setlong(message, server->port);
    atom_setsym(message + 1, gensym(server->token->c_str()));
    object_method_typed(x->page, "port"_sym, std::size(message), message, nullptr);
}

void tell_text(sidebarsearch* x) {
    // Taken out before the checks, so a text is sent once at most, and is dropped when there is no
    // page.
    symbol* const text = std::exchange(x->text, nullptr);
    if (!text || !x->page)
        return;
    atom message;
    atom_setsym(&message, text);
    object_method_typed(x->page, "search"_sym, 1, &message, nullptr);
}

juce::Component* component_of(const sidebarsearch* x) {
    juce::Component* component = nullptr;
    if (x->page && x->view)
        object_method(x->view, "getcontainedcomponent"_sym, x->page, &component);
    return component;
}

// The engine takes a page over which the mouse moves for one that has them.
void tell_keys(sidebarsearch* x) {
    const juce::Component* const component = component_of(x);
    // With true, focus on a child of the component counts as well, which matters if the engine
    // puts its own component inside.
    const bool has = component && component->hasKeyboardFocus(true);
    // Focus changes come from the whole program, so only a change of the state is passed on.
    // Before the page has loaded nothing is recorded either, and page_loaded catches up.
    if (!x->loaded || !x->page || has == (x->haskeys != 0))
        return;
    x->haskeys = has;
    atom message;
    atom_setlong(&message, has);
    object_method_typed(x->page, "keys"_sym, 1, &message, nullptr);
}

// Hears of focus changes anywhere in the program, as any component can take the keys from the
// page. It keeps a plain pointer to its owner, which therefore has to delete it before going.
class KeyWatch : juce::FocusChangeListener {
public:
    explicit KeyWatch(sidebarsearch* itsOwner) : owner(itsOwner) {
        juce::Desktop::getInstance().addFocusChangeListener(this);
    }
    ~KeyWatch() override { juce::Desktop::getInstance().removeFocusChangeListener(this); }

    void globalFocusChanged(juce::Component*) override { tell_keys(owner); }

private:
    sidebarsearch* const owner;
};

// Whoever opens the page wants to type.
void take_keys(sidebarsearch* x, symbol*, long, atom*) {
    juce::Component* const component = component_of(x);
    if (!component || !component->isShowing())
        return;
    // Taking the focus runs listeners, KeyWatch among them, and the view may not survive that. It
    // can't be null here, since component_of would have found nothing.
    const ObjectWatch there(x->view);
    component->grabKeyboardFocus();
    if (there) // "copy" and the like are for the page
        ((_patcherview*)x->view)->canvas->setFocusBox(x->page);
}

void take_earlykeys(sidebarsearch* x, symbol*, long, atom*) {
    PatcherComponent* const canvas = x->view ? ((_patcherview*)x->view)->canvas : nullptr;
    // This runs deferred, so the page may have loaded in between. Then page_loaded has already
    // dealt with the keys, and a listener made now would keep swallowing them.
    if (x->loaded || !x->page || !canvas || !canvas->getContentComponent().isShowing())
        return;
    // Opened again before the page is there, the sidebar keeps its listener and what was typed,
    // and only takes the focus anew.
    if (!x->early)
        x->early = new EarlyKeys(x, canvas->getContentComponent());
    canvas->getContentComponent().grabKeyboardFocus();
}

// The order counts. tell_keys does nothing until loaded is set, and compares with haskeys, so both
// come first. The page is unhidden before take_keys, which gives up on a component that isn't
// showing. The early listener lives until the end of the function, since it has to say whether the
// focus went elsewhere.
void page_loaded(sidebarsearch* x, symbol*, long, atom*) {
    x->loaded = 1;
    x->haskeys = 0; // it begins anew
    tell_port(x);
    tell_text(x);
    tell_keys(x);
    if (x->page)
        jbox_set_hidden(x->page, 0);
    const std::unique_ptr<EarlyKeys> early(std::exchange(x->early, nullptr));
    if (!early || !early->lost())
        take_keys(x, nullptr, 0, nullptr);
}

// What was opened meanwhile can be found, too.
void opened(sidebarsearch* x) {
    if (auto* const server = (sidebarsearchserver*)x->server) {
        sidebarsearchserver_start(server); // in case it has ended
        sidebarsearchserver_tellfiles(server);
    }
    // Which of the two is right may change before the call comes: take_earlykeys checks loaded
    // again for that reason.
    defer_low(x, (method)(x->loaded ? take_keys : take_earlykeys), nullptr, 0, nullptr);
}

// Before the page has loaded the text only waits, and a later one replaces it. Afterwards it goes
// out at once, and the focus follows deferred.
void search(sidebarsearch* x, const char* text) {
    x->text = gensym(text);
    if (!x->loaded)
        return;
    tell_text(x);
    defer_low(x, (method)take_keys, nullptr, 0, nullptr);
}

// --- The sidebar

void lay_out(const sidebarsearch* x) {
    _rect rect{};
    patcherview_get_rect(x->view, &rect);
    // The page is placed within the view, not within what surrounds the view: a view at 40, 30 of
    // size 300 by 400 gives the page 0, 0, 300, 400.
    rect.x = rect.y = 0;
    if (x->page)
        jbox_set_rect_for_view(x->page, x->view, &rect);
}

void sidebarsearch_notify(sidebarsearch* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Compared before object_forget clears the field. Only the end of the patcher ends the
        // sidebar object; a view, handler or server that goes is just forgotten.
        const bool ends = sender == x->patcher;
        object_detach_byptr(x, sender);
        object_forget(sender, {&x->patcher, &x->view, &x->handler, &x->server});
        if (!ends)
            return;
        x->page = nullptr;
        object_follow(x, x->view, nullptr);
        defer_low(x, (method)object_free, nullptr, 0, nullptr); // it may be one of its own messages
    } else if (message == "onloadend"_sym) {
        // The page is still in the middle of sending this message, so the answers to it wait until
        // it is done.
        defer_low(x, (method)page_loaded, nullptr, 0, nullptr);
    } else if (message == "onfocus"_sym) {
        if (auto* const server = (sidebarsearchserver*)x->server; server && server->status)
            sidebarsearchserver_tellfiles(server);
    } else if (message == "attr_modified"_sym && data) {
        auto* const name = (symbol*)object_method(data, "getname"_sym);
        if (sender == x->view && name == "rect"_sym)
            lay_out(x);
        else if (sender == x->view && name == "visible"_sym && object_attr_getchar(x->view, name))
            opened(x);
        else if (sender == x->server && name == "port"_sym && x->loaded)
            tell_port(x);
    }
}

// The texts of the page have these commands themselves.
long sidebarsearch_updatecommand(sidebarsearch* x, symbol* command, long* flag) {
    constexpr const char* texts[] = {"selectall", "cut", "copy", "paste", "clr", "undo", "redo"};
    // Symbols are unique by name, so comparing pointers is enough. "copy" leaves the flag as it
    // came, while a command outside the list sets it to 1.
    if (std::none_of(std::begin(texts), std::end(texts),
                     [=](const char* each) { return command == gensym(each); }))
        *flag = 1;
    return object_commandenabled(x, command);
}

void add_page(sidebarsearch* x) {
    x->page = newobject_sprintf(x->patcher, "@zubclass jweb @scrollbars 0 @rendermode 1 @hidden 1");
    // The box can exist without an engine behind it, and then lacks "readfile". The sidebar goes
    // on without a page in that case.
    if (!x->page || !zgetfn(x->page, "readfile"_sym)) { // there is no engine
        x->page = nullptr;
        return;
    }
    atom name;
    atom_setsym(&name, "vx9search.client.html"_sym);
    object_method_typed(x->page, "readfile"_sym, 1, &name, nullptr);
    _jbox* const box = newobject_sprintf(
        x->patcher, "@zubclass newobj @text searchhandler @hidden 1 @patching_position 100 100");
    if (!box)
        return;
    // What is followed is the object inside the box, as that is the one that notifies. Without it
    // no "onloadend" would arrive, and the page would stay hidden.
    object_follow(x, x->handler, jbox_get_object(box));
    jpatcher_connectobj((_jpatcher*)x->patcher, x->page, 0, box, 0, nullptr, 0, 1);
}

void* sidebarsearch_new() {
    auto* const x = (sidebarsearch*)object_alloc(s_class);
    if (!x)
        return nullptr;
    object_follow(x, x->patcher, toolwindow_newpatcher({0, 0, 300, 400}, "", ""));
    if (!x->patcher) {
        object_free(x);
        return nullptr;
    }
    jcolor_linkcolor(x->patcher, "toolbar_background_active"_sym, "locked_bgcolor"_sym);
    add_page(x);
    atom arguments[2];
    atom_setobj(arguments, x->patcher);
    atom_setsym(arguments + 1, ps_); // the sidebar shows it
    object_follow(
        x, x->view,
        object_new_typed("nobox"_sym, "patcherview"_sym, std::size(arguments), arguments));
    if (x->view)
        object_attr_setobj(x->view, "owner"_sym, x);
    // Followed before it is started, so that the notification about its port isn't missed.
    object_follow(x, x->server, sidebarsearchserver_get());
    if (x->server)
        sidebarsearchserver_start((sidebarsearchserver*)x->server);
    x->keywatch = new KeyWatch(x);
    return x;
}

// The listeners go first, because freeing the patcher can move the focus and they would still call
// x. Server, handler and view are only let go of here; the patcher is freed, and last.
void sidebarsearch_free(sidebarsearch* x) {
    delete x->early;
    delete x->keywatch;
    for (object** const place : {&x->server, &x->handler, &x->view})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
}

// --- What the page wants. In a patcher of a user there is no sidebar, and nothing is in front.

_patcherview* view_of(object* handler) {
    void* const patcher = patcher_around(handler);
    return patcher ? (_patcherview*)jpatcher_get_firstview(patcher) : nullptr;
}

void send_to_program(const char* message, symbol* argument) {
    atom text;
    atom_setsym(&text, argument);
    if (void* const program = "zub"_sym->thing)
        object_method_typed(program, gensym(message), 1, &text, nullptr);
}

// True when the file was found. The name buffer goes in with the name looked for and is what
// callers use afterwards, together with folder and type; it needs room for FILE_NAME_SIZE
// characters.
bool find_file(const symbol* file, char* name, t_pathid* folder, uint32_t* type) {
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types,
                  TYPELIST_PATCHERS | TYPELIST_COLLECTIVES | TYPELIST_DEVICES | TYPELIST_SNIPPETS,
                  &count);
    strncpy_zero(name, file->name, FILE_NAME_SIZE);
    return !locatefile_extended(name, folder, type, types, count);
}

void open_file(object*, symbol* file, symbol*) {
    cpost("searchhandler_openfile: [%s]\n", file->name);
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!find_file(file, name, &folder, &type))
        return;
    recent_openfile(name, folder, type);
    recent_add(name, folder, type, 0);
}

// Into the patcher beside the sidebar.
_patcherview* view_to_edit(object* handler, const symbol* what) {
    const _patcherview* const page = view_of(handler);
    _patcherview* const view = page ? patcherview_besidetool(page) : nullptr;
    if (view && patcherview_get_locked(view)) {
        const std::string why =
            with_names(str_tr("Unlock the patcher to insert %s."), {what->name});
        PointerHints::getInstance().explain(
            view->canvas->getViewport().getScreenBounds().getCentre(), readable_text(why.c_str()));
        return nullptr;
    }
    return view;
}

// The next keys are for what was inserted, which is selected.
void go_on_in(_patcherview* view, const std::function<void()>& insert) {
    const Busy busy(view);
    insert();
    // Inserting may close the view, so it is checked first. If something within the canvas already
    // has the focus, such as a text being edited, it keeps it.
    if (busy.there() && view->canvas && !view->canvas->hasKeyboardFocus(true))
        view->canvas->grabKeyboardFocus();
}

void insert_object(object* x, symbol* name, symbol*) {
    if (_patcherview* const view = view_to_edit(x, name))
        go_on_in(view, [=] { patcherview_insertincenter(view, name); });
}

void insert_snippet(object* x, symbol* file, symbol*) {
    char name[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // The file is looked up before the view, so a missing one doesn't bring up the hint about
    // unlocking.
    if (find_file(file, name, &folder, &type) && !path_topathname(folder, name, pathname))
        if (_patcherview* const view = view_to_edit(x, gensym(name)))
            go_on_in(view, [&] { patcherview_insertsnippet(view, pathname, "pastefrom"_sym); });
}

void open_operator(object*, symbol* place, symbol* name) {
    // Two places have other names among the reference pages: "fexoobject_dsp" becomes "dsp.fexo"
    // and "fexoobject_vbl" becomes "vbl.fexo". Others are used as they come.
    symbol* const name_space = place == "fexoobject_dsp"_sym   ? "dsp.fexo"_sym
                               : place == "fexoobject_vbl"_sym ? "vbl.fexo"_sym
                                                               : place;
    classname_openrefpage_ext(name->name, name_space);
}

// The first word of a list from the page picks the row, and the next two are its arguments. A new
// command needs only a row here.
constexpr struct {
    const char* name;
    void (*run)(object* x, symbol* first, symbol* second);
} s_commands[] = {
    {"opendoc", [](object*, symbol* name, symbol*) { send_to_program("showdoc", name); }},
    {"openref", [](object*, symbol* name, symbol*) { classname_openrefpage(name->name); }},
    {"openhelp", [](object*, symbol* name, symbol*) { classname_openhelp(name->name); }},
    {"opengenref", open_operator},
    {"openfile", open_file},
    {"openlesson", [](object*, symbol* file, symbol*) { send_to_program("openlesson", file); }},
    {"openurl", [](object*, symbol* url, symbol*) { send_to_program("launchbrowser", url); }},
    {"showpackage", [](object*, symbol* name, symbol*) { zub_showpackagebrowser(name->name); }},
    {"insertobject", insert_object},
    {"insertsnippet", insert_snippet},
};

void handler_list(object* x, symbol*, long count, atom* atoms) {
    // Missing words become ps_, so the commands can read name->name without a check. For
    // "insertobject button" the command gets "button" and ps_.
    const auto text = [=](long index) { return index < count ? atom_getsym(atoms + index) : ps_; };
    for (const auto& each : s_commands)
        if (text(0) == gensym(each.name))
            return each.run(x, text(1), text(2));
}

void handler_anything(object* x, symbol* selector, long, atom*) {
    // The sidebar object follows the handler, so these two end up in sidebarsearch_notify. Other
    // selectors are ignored.
    if (selector == "onloadend"_sym || selector == "onfocus"_sym)
        object_notify(x, selector, nullptr);
}

void handler_closesidebar(object* x) {
    if (void* const view = view_of(x))
        object_handlecommand(view, "closesidebar"_sym, 0, nullptr, nullptr);
}

void* handler_new() {
    return object_alloc(s_handlerclass);
}

} // namespace

// The page of the search talks with the program, which not every web engine allows.
static bool pages_talk() {
    // A class that isn't loaded counts as missing and isn't loaded for this.
    // sidebarsearch_initclass then leaves s_class null and can succeed in a later call.
    zubclass* const c = class_getifloaded("box"_sym, "jweb"_sym);
    return c && class_method(c, "executejavascript"_sym) != method_false;
}

void sidebarsearch_initclass() {
    if (s_class || !pages_talk())
        return;
    sidebarsearchserver_initclass();
    zubclass* const c =
        class_new("sidebarsearch", (method)sidebarsearch_new, (method)sidebarsearch_free,
                  sizeof(sidebarsearch), nullptr, ATYPE_NOTHING);
    const messagerow messages[] = {
        {"notify", (method)sidebarsearch_notify},
        {"updatecommand", (method)sidebarsearch_updatecommand},
        {"search", (method)search},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;

    zubclass* const handler = class_new("searchhandler", (method)handler_new, nullptr,
                                        sizeof(object), nullptr, ATYPE_NOTHING);
    const messagerow wishes[] = {
        {"list", (method)handler_list, {ATYPE_GIMME}},
        {"anything", (method)handler_anything, {ATYPE_GIMME}},
        {"closesidebar", (method)handler_closesidebar, {ATYPE_NOTHING}},
    };
    class_addmessages(handler, wishes);
    // Registered as a box, so that the text "searchhandler" in add_page finds it.
    class_register("box"_sym, handler);
    s_handlerclass = handler;
}

void* sidebarsearch_create_and_make_view() {
    // Tried again here, in case jweb wasn't loaded at the first call; once the class exists this
    // returns at once.
    sidebarsearch_initclass();
    const auto* const x = (sidebarsearch*)object_new("nobox"_sym, "sidebarsearch"_sym);
    return x ? x->view : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
