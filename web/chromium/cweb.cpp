// The box "rudi", also called "jweb": shows a web page, which talks with the patcher.
//
// The page is made with the first address that a view shows, and lives as long as the box, or goes
// on in the next one when an edit makes the box anew. Any message of the page may free the box, so
// nothing is touched after one.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "view/boxcontents/givetoview.h"
#include "view/patcherview.h"
#include "web/addresses.h"
#include "web/chromium/CefComponent.h"
#include "web/chromium/startup.h"
#include "web/pagebox.h"
#include "web/pagecomponents.h"
#include "web/pagelinks.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>

using namespace chromium;

namespace {

// The numbers are saved with the box and are the places of the labels in add_attributes, so their
// order must stay. The code below asks just whether the mode is ONSCREEN; the others count as
// offscreen.
enum rendermode { OFFSCREEN = 0, ONSCREEN = 1, TRANSPARENT = 2 };

// A page between two boxes.
struct leftpage {
    std::shared_ptr<ZubCefClient> client; // null while the first box has it, and once it is closed
    std::shared_ptr<CefJuceImageRenderer> renderer;
};

// What the box shows, and where.
struct shownpage {
    std::shared_ptr<ZubCefClient> client; // null before the first view, as the next one
    std::shared_ptr<CefJuceImageRenderer> renderer;
    PageComponents<CefComponent> components;
    std::string findtext;
    symbol* first;                  // address with which the box was made
    std::string address;            // where the page is now, or is to go on
    std::shared_ptr<leftpage> left; // once a record leads there
};

// Comes from object_alloc, which runs no constructors, so the C++ members sit behind `shown`,
// which cweb_new makes and cweb_free deletes. `page` must stay first: the offset of the "url"
// attribute is counted from the start of pagebox.
struct _cweb {
    pagebox page;
    shownpage* shown;
    int64_t rendermode;
    object* owner;    // hears what the page sends it
    int8_t newsearch; // the next search from the return key begins anew
    long begunat;     // how often the user had clicked or typed when the page came; -1: it is there
};

zubclass* s_class;
zubclass* s_lineclass;

// Null until the first view comes, and again once leave_page has taken the client, so callers test
// it.
ZubCefClient* client_of(_cweb* x) {
    return x->shown->client.get();
}

// --- Where the page is seen

// An onscreen page hides while its patcher is edited, or one around that.
bool cweb_wants_visible(_cweb* x, void* view) {
    return x->rendermode != ONSCREEN || patcherview_get_locked(outermost_view(view));
}

void cweb_adjust_visibility(_cweb* x, void* view) {
    if (auto* const component = component_in<CefComponent>(x, view))
        component->setVisible(cweb_wants_visible(x, view));
}

void cweb_doloadurl(_cweb* x, CefComponent& component, symbol* url) {
    component.loadUrl(complete_fileurl(x, url->name));
}

void cweb_newpatcherview(_cweb* x, void* view) {
    shownpage& shown = *x->shown;
    if (!shown.renderer)
        shown.renderer = std::make_shared<CefJuceImageRenderer>();
    if (!shown.client) {
        // Later views share this client and its renderer. The renderer is made first because the
        // client is given it, so wherever there is a client there is a renderer, too.
        shown.client = std::make_shared<ZubCefClient>(shown.renderer, &x->page.box.header);
        x->begunat = ZubCefClient::CountGestures();
    }
    auto made = std::make_unique<CefComponent>(shown.client, shown.renderer);
    made->setRenderOffscreen(x->rendermode != ONSCREEN);
    CefComponent* const component = give_to_view(view, x, std::move(made));
    // The view owns the component from here on. `shown.components` merely points to it, so
    // cweb_freepatcherview has to take it out again.
    if (!component)
        return;
    shown.components.add(component);
    cweb_adjust_visibility(x, view);
    // Where the page has gone since wins over the address in the attribute, so a second view does
    // not send it back to the start.
    if (!shown.address.empty())
        component->loadUrl(shown.address);
    else if (x->page.url != ps_)
        cweb_doloadurl(x, *component, x->page.url);
    follow_view(x, view);
}

void cweb_patcherview_vis(_cweb* x, void* view) {
    cweb_adjust_visibility(x, view);
    if (x->rendermode == ONSCREEN && !x->page.findview)
        take_findbar(&x->page, view);
}

void cweb_freepatcherview(_cweb* x, void* view) {
    const auto* const component = component_in<CefComponent>(x, view);
    // A view that took no component was not followed either, so there is nothing to undo.
    if (!component)
        return;
    x->shown->components.remove(component);
    if (x->page.findview == view) {
        // The bar is left first, as cweb_patcherview_vis takes one only while there is no
        // `findview`. The first visible view that can take it gets it, and the ones after find it
        // taken.
        leave_findbar(&x->page);
        for_each_view(x, [=](void* other) {
            if (other != view && object_attr_getchar(other, "visible"_sym))
                cweb_patcherview_vis(x, other); // whose bar searches the page from now on
        });
    }
    leave_view(x, view);
}

void* cweb_notify(_cweb* x, symbol*, symbol* message, void* sender, void* data) {
    // The owner is going: our pointer to it is cleared before anything can be sent there.
    if (message == "free"_sym)
        object_forget(sender, {&x->owner});
    if (message != "attr_modified"_sym || !data)
        return nullptr;
    const auto* const name = (symbol*)object_method(data, "getname"_sym);
    if (sender != "zub"_sym->thing) {
        if (name == "locked"_sym && object_classname(sender) == "patcherview"_sym) {
            // All views are adjusted, not just the sender's, because the lock that counts is that
            // of the outermost view around each.
            for_each_view(x, [=](void* view) { cweb_adjust_visibility(x, view); });
            jbox_redraw(&x->page.box);
        }
    } else if (name == "colortheme"_sym && client_of(x)) {
        client_of(x)->NotifyColorThemeChanged();
    }
    return nullptr;
}

// --- The placeholder

void cweb_paint(_cweb* x, void* view) {
    // Drawn wherever the component is hidden or there is no address to show; the lock and the
    // address are followed by a redraw for this reason.
    if (!cweb_wants_visible(x, view) || x->page.url == ps_)
        paint_placeholder(&x->page, view);
}

// --- Addresses

void cweb_doseturl(_cweb* x, symbol* url) {
    change_address(&x->page,
                   url && url != ps_ ? cweb_fileurl_removepath_insearchpath(x, url) : ps_);
    // Otherwise a view that opens later would load the place where the old page was, as
    // cweb_newpatcherview prefers it.
    x->shown->address.clear();
    // Marked before the components load, as wherever the views have to begin anew. There is no
    // renderer before the first view.
    if (x->shown->renderer)
        x->shown->renderer->isUnread = true;
    x->shown->components.forEach([=](CefComponent& c) { cweb_doloadurl(x, c, x->page.url); });
    watch_pagefile(&x->page, x->page.url->name);
    jbox_redraw(&x->page.box);
}

void cweb_read(_cweb* x, symbol* url) {
    defer(x, (method)cweb_doseturl, url, 0, nullptr);
}

void cweb_dosetrendermode(_cweb* x, symbol*, long, atom* atoms) {
    x->rendermode = atom_getlong(atoms);
    // The find bar belongs to onscreen pages; cweb_patcherview_vis below takes one again when the
    // new mode is ONSCREEN.
    if (x->rendermode != ONSCREEN)
        leave_findbar(&x->page);
    if (client_of(x)) { // the first view that can loads it in this mode
        client_of(x)->CloseBrowser();
        x->shown->renderer->isUnread = true;
    }
    x->shown->components.forEach([x](CefComponent& c) {
        c.setRenderOffscreen(x->rendermode != ONSCREEN);
        if (void* const view = c.getPatcherview())
            cweb_patcherview_vis(x, view);
    });
    jbox_redraw(&x->page.box);
}

long cweb_attr_setrendermode(_cweb* x, void*, long count, atom* atoms) {
    atom mode;
    atom_setlong(&mode, count > 0 ? atom_getlong(atoms) : 0);
    // Setting the mode it already has does nothing; going on would close the page and load it
    // anew. No argument counts as 0, OFFSCREEN.
    if (atom_getlong(&mode) != x->rendermode)
        defer(x, (method)cweb_dosetrendermode, nullptr, 1, &mode);
    return KERR_NONE;
}

long cweb_attr_setowner(_cweb* x, void*, long count, atom* atoms) {
    // Lets the old owner go and follows the new one, so that cweb_notify hears when it is freed.
    // cweb_free passes null to end this.
    object_follow(x, x->owner, count > 0 ? atom_getobj(atoms) : nullptr);
    return KERR_NONE;
}

// --- What the page tells

void cweb_onaddresschange(_cweb* x, const char* url, long isMain) {
    // The address of a frame inside the page is sent out but not kept: reopening the view must
    // lead to the page itself. The address is stored before anything is sent, as the box may be
    // gone after that.
    if (isMain) {
        follow_pagefile(&x->page, url);
        x->shown->address = url;
    }
    outlet_send sends;
    outlet_sends_begin(&sends, x->page.outlet);
    send_text(&x->page, "url"_sym, url);
    // `from` is tested before `x` is touched again: what hangs on the outlet may have freed the
    // box, and then even reading `owner` would be wrong.
    if (sends.from && x->owner)
        object_method(x->owner, "addresschange"_sym);
    outlet_sends_end(&sends);
}

void cweb_ontitlechange(_cweb* x, const char* title) {
    // The text need not last until the deferred call runs, but a symbol does.
    defer(x, (method)pagebox_titled, gensym(title), 0, nullptr);
}

void cweb_onloadstart(_cweb* x) {
    outlet_anything(x->page.outlet, "onloadstart"_sym, 0, nullptr);
}

void cweb_onloadend(_cweb* x, long status) {
    // From now on the page's messages are ordinary ones, as no count of gestures is -1. Done
    // before the outlet sends, after which the box may be gone.
    x->begunat = -1;
    atom code;
    atom_setlong(&code, status);
    outlet_send sends;
    outlet_sends_begin(&sends, x->page.outlet);
    outlet_anything(x->page.outlet, "onloadend"_sym, 1, &code);
    if (sends.from)
        object_notify(x, "onloadend"_sym, nullptr);
    outlet_sends_end(&sends);
}

// The page took the keys: its window has them, too.
void cweb_ongotfocus(_cweb* x) {
    // The first view is the fallback. A view whose component, or a child of it, has the keyboard
    // is preferred, so that with several windows the right one becomes active.
    void* const patcher = jbox_get_patcher(x);
    void* typed = patcher ? jpatcher_get_firstview(patcher) : nullptr;
    for_each_view(x, [&](void* view) {
        if (component_in<juce::Component>(x, view)->hasKeyboardFocus(true))
            typed = view;
    });
    if (x->rendermode == ONSCREEN && typed && !object_attr_getchar(typed, "active"_sym))
        object_method(typed, "activate"_sym, 1);
}

// The answer stays null while the box is in no patcher or the patcher has no view.
void cweb_nativewindow(_cweb* x, void** window) {
    *window = nullptr;
    void* const patcher = jbox_get_patcher(x);
    if (void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr)
        object_method(view, "nativewindow"_sym, window);
}

// One number leaves as an int or a float and one symbol as a message without arguments, so 5 is an
// int and "go" is the message go. Two or more atoms leave as a list, even when a symbol comes
// first. No atoms, or a single one of another type, send nothing.
void send_values(_cweb* x, long count, atom* atoms) {
    if (count > 1)
        outlet_list(x->page.outlet, nullptr, (short)count, atoms);
    else if (count == 1 && atoms->type == ATYPE_LONG)
        outlet_int(x->page.outlet, atom_getlong(atoms));
    else if (count == 1 && atoms->type == ATYPE_FLOAT)
        outlet_float(x->page.outlet, atom_getfloat(atoms));
    else if (count == 1 && atoms->type == ATYPE_SYM)
        outlet_anything(x->page.outlet, atom_getsym(atoms), 0, nullptr);
}

// What a page says by itself until it has loaded belongs to its patcher, which opens, as what a
// "loadbang" sends.
void cweb_do_v8_outlet(_cweb* x, symbol*, long count, atom* atoms) {
    // The count is cast to short for the list outlet: 40000 atoms would arrive there as -25536.
    if (count > INT16_MAX)
        return object_error(x, "message too long: %ld atoms", count);
    // Holds until the page has loaded or the user does something. With 12 gestures when the page
    // came, a message at 12 counts as part of loading, and one at 13 does not. Kept in a local
    // because sending may free the box, and the context must be ended even then.
    const bool opens = x->begunat == ZubCefClient::CountGestures();
    if (opens)
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, x);
    send_values(x, count, atoms);
    if (opens)
        eventcontext_end();
}

void cweb_v8_outlet(_cweb* x, long count, atom* atoms) {
    defer(x, (method)cweb_do_v8_outlet, nullptr, count, atoms);
}

void cweb_dozuburlcallback(_cweb* x, symbol*, long count, atom* atoms) {
    if (count >= 2)
        follow_page_link(x, x->page.outlet, complete_fileurl(x, x->page.url->name).c_str(),
                         atom_getsym(atoms)->name, atom_getsym(atoms + 1)->name);
}

void cweb_zuburlcallback(_cweb* x, const char* scheme, const char* path) {
    atom link[2];
    // Symbols, as for titles: the two texts need not outlast this call.
    atom_setsym(link, gensym(scheme));
    atom_setsym(link + 1, gensym(path));
    defer(x, (method)cweb_dozuburlcallback, nullptr, 2, link);
}

// --- What the page is told

void tell_page(_cweb* x, symbol* selector, long count, atom* atoms) {
    // Before the first view there is no client, and the message is dropped, not kept for later.
    if (ZubCefClient* const client = client_of(x))
        client->OnAnything(selector, count, atoms);
}

void cweb_anything(_cweb* x, symbol* selector, long count, atom* atoms) {
    defer(x, (method)tell_page, selector, count, atoms);
}

// The id goes to the page with the call; a result comes back with its number as "retval" to the
// owner, through the bindings.
void cweb_send_message(_cweb* x, long id, const char* name, long count, atom* atoms) {
    if (ZubCefClient* const client = client_of(x))
        client->SendMessage(id, name, count, atoms);
}

void run_script(_cweb* x, symbol* script, long, atom*) {
    // A client may have no page, before one is made or after it was closed. A script that comes
    // then is not run later.
    Page* const page = client_of(x) ? client_of(x)->GetBrowser() : nullptr;
    if (page && script)
        page->ExecuteJavaScript(script->name);
}

void cweb_executejavascript(_cweb* x, symbol* script) {
    defer(x, (method)run_script, script, 0, nullptr);
}

// --- Navigation and the edit menu

template <void (ZubCefClient::*act)()> void command(_cweb* x) {
    if (ZubCefClient* const client = client_of(x))
        (client->*act)();
}

// Navigation comes as messages in the patcher and goes through defer; the edit commands call
// `command` directly.
template <auto act> void navigate(_cweb* x) {
    defer(x, (method)command<act>, nullptr, 0, nullptr);
}

template <bool (ZubCefClient::*ask)() const> void question(_cweb* x, char* answer) {
    *answer = client_of(x) && (client_of(x)->*ask)();
}

// What can be edited only the page knows.
void always(_cweb*, char* answer) {
    *answer = 1;
}

// --- The find bar

void cweb_dofind(_cweb* x, bool forward, bool findnext) {
    // With `findnext` the search goes on from the last match, without it the search begins anew.
    // An empty text ends the search and its highlights instead of looking for nothing.
    const std::string& text = x->shown->findtext;
    ZubCefClient* const client = client_of(x);
    if (!text.empty()) {
        if (client)
            client->Find(text, forward, false, findnext);
    } else {
        if (client)
            client->StopFinding();
        x->newsearch = 1;
    }
}

void cweb_showfind(_cweb* x, long* shows) {
    *shows = x->rendermode == ONSCREEN;
}

void cweb_findtextchanged(_cweb* x) {
    if (!read_findbar(&x->page, &x->shown->findtext))
        return;
    cweb_dofind(x, true, false);
    x->newsearch = 0;
}

void cweb_findnextclicked(_cweb* x) {
    cweb_dofind(x, true, true);
}

void cweb_findprevclicked(_cweb* x) {
    cweb_dofind(x, false, true);
}

void cweb_findreturnkeypressed(_cweb* x) {
    // Typing a text has already searched for it, so return goes on to the next match. After Done,
    // `newsearch` is 1 and return begins anew with the same text.
    cweb_dofind(x, true, !x->newsearch);
    x->newsearch = 0;
}

void cweb_finddoneclicked(_cweb* x) {
    if (!x->page.findview)
        return;
    // The view hears of it first, then the page gives up its matches. Without a bar there is
    // nothing to finish.
    object_method(x->page.findview, "finddoneclicked"_sym);
    command<&ZubCefClient::StopFinding>(x);
    x->newsearch = 1;
}

// --- Edits that make the box anew

// In their records: leads to the page.
struct pageline {
    // The shared pointer is itself behind a pointer because object_alloc runs no constructors;
    // pageline_free deletes it, which gives up this record's share.
    object ob;
    std::shared_ptr<leftpage>* left;
};

pageline* pageline_new(const std::shared_ptr<leftpage>& left) {
    auto* const x = (pageline*)object_alloc(s_lineclass);
    // Null when there is no memory for the object; the record is then written without a "page",
    // and the next box loads its address.
    if (x)
        x->left = new std::shared_ptr(left);
    return x;
}

void pageline_free(pageline* x) {
    delete x->left;
}

// A copied record leads to the same leftpage, not to a copy, so whichever record is read can hand
// the page on. It also raises the use count that leave_page reads.
void* pageline_clone(pageline* x) {
    return pageline_new(*x->left);
}

void cweb_appendprogress(_cweb* x, _dictionary* d) {
    shownpage& shown = *x->shown;
    dictionary_appendlong(d, "mode"_sym, x->rendermode);
    // The first address is kept beside the present one so that cweb_takeprogress can recognise the
    // box even from a file that was saved before the address changed.
    dictionary_appendstring(d, "first"_sym, shown.first->name);
    dictionary_appendstring(d, "url"_sym, x->page.url->name);
    dictionary_appendstring(d, "address"_sym, shown.address.c_str());
    // Empty for now: the page moves in when this box is freed. All records of one box share it, so
    // they lead to the same page.
    if (!shown.left)
        shown.left = std::make_shared<leftpage>();
    if (pageline* const leads = pageline_new(shown.left))
        dictionary_appendobject(d, "page"_sym, leads);
}

void close_page(ZubCefClient& client) {
    // Detached first, so that whatever the page reports while it closes no longer reaches a box.
    client.DetachDelegate();
    client.CloseBrowser();
}

// The next box has it before anything else happens, or never: it would go on playing.
void leave_page(shownpage& shown) {
    // Taken out of the box at once, so client_of gives null for the rest of cweb_free.
    const auto client = std::exchange(shown.client, nullptr);
    if (!client)
        return;
    // A count of 1 means that this box alone holds the leftpage: no record leads to the page, and
    // no other box could find it.
    if (!shown.left || shown.left.use_count() == 1)
        return close_page(*client);
    client->DetachDelegate();
    shown.left->client = client;
    shown.left->renderer = shown.renderer;
    // The closure keeps the leftpage alive until the message loop gets to it. A box that took the
    // client by then left null there, so the page is closed just when nobody wanted it.
    juce::MessageManager::callAsync([left = shown.left] {
        if (const auto unwanted = std::exchange(left->client, nullptr))
            close_page(*unwanted);
    });
}

// A newer file of the patcher may have another address in the box.
void cweb_takeprogress(_cweb* x, _dictionary* d) {
    shownpage& shown = *x->shown;
    const char *first = "", *url = "", *address = "";
    void* leads = nullptr;
    // The record counts if the box now has either of its addresses. With "a" at first and "b"
    // later, a box that says "a" or "b" goes on with the record, while one that says "c" keeps its
    // own address. Symbols are unique, so comparing pointers is enough.
    if (dictionary_getstring(d, "first"_sym, &first) || dictionary_getstring(d, "url"_sym, &url) ||
        (x->page.url != gensym(first) && x->page.url != gensym(url)))
        return;
    change_address(&x->page, gensym(url));
    dictionary_getstring(d, "address"_sym, &address);
    shown.address = address;
    dictionary_getobject(d, "page"_sym, &leads);
    // The box's own mode is the default, so a record without one counts as the same mode.
    long mode = x->rendermode;
    dictionary_getlong(d, "mode"_sym, &mode);
    // A page is taken over just in the mode it was made for; in another it has to be loaded anew,
    // as cweb_dosetrendermode does. The class is checked before the cast.
    const auto left = leads && mode == x->rendermode && object_class(leads) == s_lineclass
                          ? *((pageline*)leads)->left
                          : nullptr;
    const std::string wanted =
        shown.address.empty() ? complete_fileurl(x, x->page.url->name) : shown.address;
    // Taking the client leaves null behind, so the closing that leave_page has queued finds
    // nothing, and a second box with a copy of the record loads the address itself.
    if (auto client = left ? std::exchange(left->client, nullptr) : nullptr) {
        // Views may have come before the record, and their page with them; it gives way to the one
        // that was going on.
        if (const auto unused = std::exchange(shown.client, client))
            close_page(*unused);
        // This page was there before the box, so what it says is not part of the patcher's
        // opening.
        x->begunat = -1;
        shown.renderer = left->renderer;
        client->SetDelegate(&x->page.box.header);
        shown.components.forEach([&](CefComponent& c) {
            c.take(shown.client, shown.renderer);
            c.loadUrl(wanted); // the file may have no address
        });
    } else if (shown.renderer && x->page.url != ps_) {
        // No page is left to take, but views are there already: they load the place from the
        // record. Without a view nothing is loaded yet, and cweb_newpatcherview does it later.
        shown.renderer->isUnread = true;
        shown.components.forEach([&](CefComponent& c) { c.loadUrl(wanted); });
    }
    if (!shown.address.empty())
        follow_pagefile(&x->page, shown.address.c_str());
    jbox_redraw(&x->page.box);
}

// --- Life

void cweb_free(_cweb* x) {
    if (void* const program = "zub"_sym->thing)
        object_detach_byptr(x, program);
    // Comes before the box and its views are taken down, so that the page can be handed on whole.
    // `shown` is deleted last, because the views still take their components out of it while the
    // box is freed.
    leave_page(*x->shown);
    object_follow(x, x->owner, nullptr);
    leave_findbar(&x->page);
    leave_pagefile(&x->page);
    jbox_free(&x->page.box); // the views let their components go
    delete x->shown;
}

void* cweb_new(symbol*, long count, atom* atoms) {
    if (!zub_cef_isavailable()) {
        static bool told;
        // Said once in a run, at the first box, however many boxes a patcher has.
        if (!std::exchange(told, true))
            error("cweb: CEF is not available!");
        return nullptr;
    }
    zub_cef_startup();
    _dictionary* const d = object_dictionaryarg(count, atoms);
    auto* const x = d ? (_cweb*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    // Must be there before the attributes are read, as their setters may reach it. The other
    // members start out empty.
    x->shown = new shownpage{.first = ps_};
    x->newsearch = 1;
    x->begunat = -1;
    if (!pagebox_begin(&x->page, count, atoms))
        return nullptr;
    attr_dictionary_process(x, d);
    if (void* const program = "zub"_sym->thing) // tells of another theme
        object_attach_byptr_register(x, program, "nobox"_sym);
    // Read after the attributes, which bring the address; before them it would be the empty one.
    x->shown->first = x->page.url;
    jbox_ready(&x->page.box);
    return x;
}

// Takes messages that are known to the class but need no action from the box.
void do_nothing(_cweb*) {
}

void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(_cweb, name)
    const attributerow rows[] = {
        {.name = "url",
         .type = "symbol",
         .offset = offsetof(pagebox, url),
         .set = pagebox_seturl,
         .category = "Behavior",
         .label = "Initial URL",
         .marks = "save basic"},
        {.name = "rendermode",
         .type = "long",
         .offset = FIELD(rendermode),
         .set = cweb_attr_setrendermode,
         .category = "Behavior",
         .label = "Rendering Mode",
         .style = "enumindex",
         .marks = "save"},
        {.name = "owner",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET,
         .offset = FIELD(owner),
         .set = cweb_attr_setowner},
    };
#undef FIELD
    class_addrows(c, rows);
    // In the order of the enum `rendermode`: a saved 1 shows the second label, Onscreen.
    atom modes[3];
    atom_setsym(modes, gensym_tr("Offscreen"));
    atom_setsym(modes + 1, gensym_tr("Onscreen"));
    atom_setsym(modes + 2, gensym_tr("Offscreen with Transparent Background"));
    class_attr_addattr_atoms(c, "rendermode", "enumvals", "symbol"_sym, 0, 3, modes);
}

} // namespace

void cweb_initclass(const char* name) {
    zubclass* const c = boxclass_new<_cweb>(name, cweb_new, cweb_free);
    add_attributes(c);
    const messagerow messages[] = {
        {"notify", (method)cweb_notify},
        {"paint", (method)cweb_paint},
        {"patcherview_vis", (method)cweb_patcherview_vis},
        {"newpatcherview", (method)cweb_newpatcherview},
        {"freepatcherview", (method)cweb_freepatcherview},
        {"mousedown", (method)do_nothing},
        {"nativewindow", (method)cweb_nativewindow},
        {"ongotfocus", (method)cweb_ongotfocus},
        {"onloadingstatechange", (method)do_nothing},
        {"onloadstart", (method)cweb_onloadstart},
        {"onloadend", (method)cweb_onloadend},
        {"onaddresschange", (method)cweb_onaddresschange},
        {"ontitlechange", (method)cweb_ontitlechange},
        {"read", (method)cweb_read, {ATYPE_DEFSYM}},
        {"back", (method)navigate<&ZubCefClient::GoBack>, {0}},
        {"forward", (method)navigate<&ZubCefClient::GoForward>, {0}},
        {"reload", (method)navigate<&ZubCefClient::Reload>, {0}},
        {"canback", (method)question<&ZubCefClient::CanGoBack>},
        {"canforward", (method)question<&ZubCefClient::CanGoForward>},
        {"cancut", (method)always},
        {"cancopy", (method)always},
        {"canpaste", (method)always},
        {"canselectall", (method)always},
        {"bcut", (method)command<&ZubCefClient::Cut>},
        {"bcopy", (method)command<&ZubCefClient::Copy>},
        {"bpaste", (method)command<&ZubCefClient::Paste>},
        {"bclear", (method)command<&ZubCefClient::Delete>},
        {"bundo", (method)command<&ZubCefClient::Undo>},
        {"bredo", (method)command<&ZubCefClient::Redo>},
        {"selectall", (method)command<&ZubCefClient::SelectAll>},
        {"v8_outlet", (method)cweb_v8_outlet},
        {"anything", (method)cweb_anything, {ATYPE_GIMME}},
        {"send_message", (method)cweb_send_message},
        {"zuburlcallback", (method)cweb_zuburlcallback},
        {"appendprogress", (method)cweb_appendprogress},
        {"takeprogress", (method)cweb_takeprogress},
        {"executejavascript", (method)cweb_executejavascript, {ATYPE_SYM}},
        {"showfind", (method)cweb_showfind},
        {"findnextclicked", (method)cweb_findnextclicked},
        {"findprevclicked", (method)cweb_findprevclicked},
        {"findtextchanged", (method)cweb_findtextchanged},
        {"findreturnkeypressed", (method)cweb_findreturnkeypressed},
        {"finddoneclicked", (method)cweb_finddoneclicked},
    };
    class_addmessages(c, messages);
    pagebox_register(c);
    s_class = c;
    // A class of its own, outside the boxes, so that a dictionary can hold the way to a page and
    // free it together with the record.
    s_lineclass = class_new("pageline", nullptr, (method)pageline_free, sizeof(pageline), nullptr,
                            ATYPE_CANT, 0);
    class_addmethod(s_lineclass, (method)pageline_clone, "object_clone", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_lineclass);
    zub_cef_startup();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
