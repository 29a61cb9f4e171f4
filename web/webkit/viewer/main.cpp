// webkitviewer: shows web pages in windows of another program, which drives it through two pipes:
// it reads commands from descriptor 3 and writes events to 4, each ended by a zero byte. It ends
// when the pipe closes.
//
// A command is "VIEW NAME TEXT". VIEW is a number that the other program chooses; "open" makes the
// view, and the event "window" tells which X window is to be embedded. Events have the same form.
// The other end is web/webkit/ZubWeb.cpp.
#include "web/schemes.h"

#include <X11/extensions/shape.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <glib-unix.h>
#include <gtk/gtk.h>
#include <gtk/gtkx.h>
#include <map>
#include <memory>
#include <string>
#include <unistd.h>
#include <utility>
#include <vector>
#include <webkit2/webkit2.h>

namespace {

constexpr int commands = 3, events = 4;

constexpr char world[] = "zub"; // of scripts that pages don't see

struct View {
    int id = 0;
    GtkWidget* window = nullptr;
    WebKitWebView* page = nullptr;
    std::string awaited;    // the page that was called for, until it begins to come
    bool isLoading = false; // until it begins to show; the address is its own already
    bool hasFailed = false; // what is loaded
    bool hasBegun = false;  // the process of pages: until then it isn't hanging, but starting
    unsigned loads = 0;
    guint moved = 0; // waits to be sure that the address changed without a load
    int resources = 0, finished = 0, failed = 0;
    std::string asked;             // by the program: it may go anywhere
    bool isLeaving = false;        // for that, until it shows
    Author author = Author::file;  // of the main document
    Author authors = Author::file; // of all its parts
    // What a page wants may be another part of it or the next page, which turns out later.
    std::string wanted;
    Author authorsBefore = Author::file;
};

std::map<int, View> views;

void tell(const View& view, const char* event, const std::string& text = {}) {
    const std::string line = std::to_string(view.id) + " " + event + " " + text;
    const char* rest = line.c_str();
    for (size_t left = line.size() + 1; left;) {
        const ssize_t written = write(events, rest, left);
        if (written < 0 && errno != EINTR)
            _exit(0); // nobody listens any more
        if (written > 0) {
            rest += written;
            left -= written;
        }
    }
}

const char* text_or_none(const char* text) {
    return text ? text : "";
}

// Alerts and the like stand over the page, as its only children.
std::vector<GtkWidget*> dialogs_of(WebKitWebView* page) {
    std::vector<GtkWidget*> found;
    gtk_container_forall(
        GTK_CONTAINER(page),
        [](GtkWidget* child, void* list) { ((std::vector<GtkWidget*>*)list)->push_back(child); },
        &found);
    return found;
}

void close_dialogs(WebKitWebView* page) {
    for (GtkWidget* const each : dialogs_of(page))
        gtk_widget_destroy(each);
}

// --- Loads

void tell_page(const View& view, const char* title, const std::string& address) {
    tell(view, "title", *title ? title : address.c_str());
    tell(view, "address", address);
}

struct Load {
    int view;
    unsigned number;
    std::string address;
};

// The title may come after the page's end, so this asks the page itself.
void tell_untitled(GObject* page, GAsyncResult* result, void* data) {
    const std::unique_ptr<Load> load((Load*)data);
    JSCValue* const title =
        webkit_web_view_evaluate_javascript_finish(WEBKIT_WEB_VIEW(page), result, nullptr);
    if (!title)
        return;
    const auto found = views.find(load->view);
    if (!jsc_value_to_boolean(title) && found != views.end() && found->second.loads == load->number)
        tell_page(found->second, "", load->address);
    g_object_unref(title);
}

void load_changed(WebKitWebView* page, WebKitLoadEvent event, View* view) {
    const char* const address = text_or_none(webkit_web_view_get_uri(page));
    switch (event) {
    case WEBKIT_LOAD_STARTED:
        view->isLoading = true;
        view->hasFailed = !*address; // an empty page has nothing to tell
        view->awaited.clear();
        ++view->loads;
        view->resources = view->finished = view->failed = 0;
        [[fallthrough]];
    case WEBKIT_LOAD_REDIRECTED:
        if (view->wanted == address)
            view->authors = view->authorsBefore;
        return;
    case WEBKIT_LOAD_COMMITTED:
        view->isLoading = view->isLeaving = false;
        view->hasBegun = true;
        view->author = view->authors = author_of(address);
        close_dialogs(page); // of the page before
        return tell(*view, "selection", "0");
    case WEBKIT_LOAD_FINISHED:
        view->isLoading = false;
        if (!view->hasFailed)
            webkit_web_view_evaluate_javascript(page, "document.title != ''", -1, world, nullptr,
                                                nullptr, tell_untitled,
                                                new Load{view->id, view->loads, address});
    }
}

gboolean load_failed(WebKitWebView*, WebKitLoadEvent, char* address, GError* error, View* view) {
    view->isLoading = false;
    view->hasFailed = true;
    const bool isReplaced = // by the next load
        g_error_matches(error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED);
    view->isLeaving &= isReplaced;
    if (error->domain == WEBKIT_PLUGIN_ERROR && error->code == WEBKIT_PLUGIN_ERROR_WILL_HANDLE_LOAD)
        tell_page(*view, "", address);
    else if (!isReplaced)
        tell(*view, "error", error->message);
    return TRUE; // or a page about the error takes the page's place
}

void title_changed(WebKitWebView* page, GParamSpec*, View* view) {
    const char* const title = webkit_web_view_get_title(page);
    if (title && *title) // it is emptied with each load
        tell_page(*view, title, text_or_none(webkit_web_view_get_uri(page)));
}

// A load changes the address just before it is reported as started.
gboolean tell_moved(void* data) {
    auto* const view = (View*)data;
    view->moved = 0;
    const char* const address = text_or_none(webkit_web_view_get_uri(view->page));
    if (!view->isLoading && *address) // a crashed page has none
        tell_page(*view, text_or_none(webkit_web_view_get_title(view->page)), address);
    return G_SOURCE_REMOVE;
}

void address_changed(WebKitWebView*, GParamSpec*, View* view) {
    if (!view->isLoading && !view->moved)
        view->moved = g_idle_add(tell_moved, view);
}

// --- Resources

void tell_resources(const View& view) {
    tell(view, "resources",
         std::to_string(view.resources) + " " + std::to_string(view.finished) + " " +
             std::to_string(view.failed));
}

// It may outlive its view.
struct Resource {
    int view;
    bool failed = false;

    void count(int View::*number) const {
        const auto found = views.find(view);
        if (found == views.end())
            return;
        if (number)
            ++(found->second.*number);
        tell_resources(found->second);
    }
};

void resource_sent(WebKitWebResource*, WebKitURIRequest*, WebKitURIResponse* redirection,
                   Resource* resource) {
    if (redirection) // the first request was told with the resource
        resource->count(nullptr);
}

void resource_failed(WebKitWebResource*, GError*, Resource* resource) {
    resource->failed = true; // it will be reported as finished, too
    resource->count(&View::failed);
}

void resource_finished(WebKitWebResource*, Resource* resource) {
    if (!resource->failed)
        resource->count(&View::finished);
}

void free_resource(void* resource, GClosure*) {
    delete (Resource*)resource;
}

void resource_started(WebKitWebView*, WebKitWebResource* started, WebKitURIRequest*, View* view) {
    auto* const resource = new Resource{view->id};
    g_signal_connect(started, "sent-request", G_CALLBACK(resource_sent), resource);
    g_signal_connect(started, "failed", G_CALLBACK(resource_failed), resource);
    g_signal_connect_data(started, "finished", G_CALLBACK(resource_finished), resource,
                          free_resource, GConnectFlags(0));
    ++view->resources;
    tell_resources(*view);
}

// --- Where pages want to go

WebKitUserContentFilter* s_filter; // of frames; null when there is no room for it on the disk

// Without the filter, frames can't be told from pages: strangers lead to no server of this machine.
bool may_go(Author from, const char* address) {
    return may_lead(from, address) &&
           (s_filter || from != Author::web || author_of(address) != Author::machine);
}

void tell_link(const View& view, const char* address, Author from) {
    tell(view, may_lead(from, address) ? "link" : "refusedlink", address);
}

gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                View* view) {
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE)
        return FALSE;
    WebKitNavigationAction* const action = webkit_navigation_policy_decision_get_navigation_action(
        WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    const char* const address =
        webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    // A server that sends its visitors on speaks for itself.
    const Author sender =
        webkit_navigation_action_is_redirect(action) ? author_of(view->wanted) : Author::file;
    if (is_page_link(address)) {
        webkit_policy_decision_ignore(decision);
        view->isLoading = false;
        tell_link(*view, address, std::min(view->authors, sender));
        return TRUE;
    }
    // The engine itself asks which of the parts it was.
    if (view->asked != address && !may_go(std::min(view->author, sender), address)) {
        webkit_policy_decision_ignore(decision);
        view->isLoading = false;
        return TRUE;
    }
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) {
        view->authorsBefore = view->authors;
        view->authors = std::min(view->authors, author_of(address));
        view->wanted = address;
    }
    return FALSE;
}

void load(View& view, std::string address) {
    if (address == "about:blank/") // as histories write it
        address.pop_back();
    if (!webkit_web_view_get_is_web_process_responsive(view.page) &&
        std::exchange(view.hasBegun, false))
        webkit_web_view_terminate_web_process(view.page);
    // Another place in the same page needs no load.
    const std::string shown = text_or_none(webkit_web_view_get_uri(view.page));
    const size_t place = address.find('#');
    view.isLoading =
        place == std::string::npos || address.substr(0, place) != shown.substr(0, shown.find('#'));
    view.isLeaving = view.isLoading;
    view.awaited = view.isLoading ? address : "";
    close_dialogs(view.page);
    webkit_web_view_load_uri(view.page, address.c_str());
    view.asked = text_or_none(webkit_web_view_get_uri(view.page)); // as the engine writes it
}

// A page that asks again and again would never see that it is to go.
gboolean load_anyway(void* id) {
    const auto found = views.find(GPOINTER_TO_INT(id));
    if (found != views.end() && found->second.isLeaving) {
        if (std::exchange(found->second.hasBegun, false))
            webkit_web_view_terminate_web_process(found->second.page);
        load(found->second, found->second.asked);
    }
    return G_SOURCE_REMOVE;
}

gboolean dialog_wanted(WebKitWebView*, WebKitScriptDialog* dialog, View* view) {
    if (!view->isLeaving)
        return FALSE; // the engine shows it
    if (webkit_script_dialog_get_dialog_type(dialog) == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM)
        webkit_script_dialog_confirm_set_confirmed(dialog, TRUE);
    else
        g_idle_add(load_anyway, GINT_TO_POINTER(view->id));
    return TRUE;
}

void reload(View& view) {
    const char* const address = text_or_none(webkit_web_view_get_uri(view.page));
    if (!dialogs_of(view.page).empty()) // it waits for an answer
        return load(view, address);
    // A crashed page gets its address back now, and its title with the load.
    view.isLoading = true;
    if (*address) {
        view.isLeaving = true; // also when it is about to ask something
        view.asked = address;
    }
    webkit_web_view_reload(view.page);
}

// What asks for a window gets its own, if the page may go there.
GtkWidget* new_window(WebKitWebView*, WebKitNavigationAction* action, View* view) {
    WebKitURIRequest* const request = webkit_navigation_action_get_request(action);
    const char* const address = webkit_uri_request_get_uri(request);
    if (is_page_link(address)) {
        tell_link(*view, address, view->authors);
    } else if (may_lead(view->authors, address)) {
        view->isLoading = true;
        webkit_web_view_load_request(view->page, request);
    }
    return nullptr;
}

void cancel_download(WebKitWebContext*, WebKitDownload* download, void*) {
    for (const auto& [id, view] : views)
        if (view.page == webkit_download_get_web_view(download))
            tell(view, "failure",
                 std::string("pages can't download anything here: ") +
                     webkit_uri_request_get_uri(webkit_download_get_request(download)));
    webkit_download_cancel(download);
}

// --- What they ask for

gboolean refuse_print(WebKitWebView*, WebKitPrintOperation*, View*) {
    return TRUE;
}

// The page gets what the server says to strangers.
gboolean refuse_signin(WebKitWebView*, WebKitAuthenticationRequest* request, View*) {
    webkit_authentication_request_authenticate(request, nullptr);
    return TRUE;
}

// Pages of this machine get camera and microphone, and nobody anything else.
gboolean decide_right(WebKitWebView*, WebKitPermissionRequest* request, View* view) {
    if (WEBKIT_IS_USER_MEDIA_PERMISSION_REQUEST(request) && view->authors != Author::web)
        webkit_permission_request_allow(request);
    else
        webkit_permission_request_deny(request);
    return TRUE;
}

// --- The menu of the right button

bool has_place(WebKitContextMenuAction action) {
    switch (action) {
    case WEBKIT_CONTEXT_MENU_ACTION_OPEN_LINK:
    case WEBKIT_CONTEXT_MENU_ACTION_OPEN_LINK_IN_NEW_WINDOW:
    case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_LINK_TO_DISK:
    case WEBKIT_CONTEXT_MENU_ACTION_OPEN_IMAGE_IN_NEW_WINDOW:
    case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_IMAGE_TO_DISK:
    case WEBKIT_CONTEXT_MENU_ACTION_OPEN_FRAME_IN_NEW_WINDOW:
    case WEBKIT_CONTEXT_MENU_ACTION_OPEN_VIDEO_IN_NEW_WINDOW:
    case WEBKIT_CONTEXT_MENU_ACTION_OPEN_AUDIO_IN_NEW_WINDOW:
    case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_VIDEO_TO_DISK:
    case WEBKIT_CONTEXT_MENU_ACTION_DOWNLOAD_AUDIO_TO_DISK:
    case WEBKIT_CONTEXT_MENU_ACTION_GO_BACK:
    case WEBKIT_CONTEXT_MENU_ACTION_GO_FORWARD:
        return false;
    default:
        return true;
    }
}

gboolean context_menu(WebKitWebView*, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult*,
                      void*) {
    GList* const items = g_list_copy(webkit_context_menu_get_items(menu));
    WebKitContextMenuItem* last = nullptr; // that stays
    const auto remove = [menu](WebKitContextMenuItem* item) {
        webkit_context_menu_remove(menu, item);
    };
    for (const GList* each = items; each; each = each->next) {
        auto* const item = WEBKIT_CONTEXT_MENU_ITEM(each->data);
        const bool leads = !last || webkit_context_menu_item_is_separator(last);
        if (webkit_context_menu_item_is_separator(item)
                ? leads
                : !has_place(webkit_context_menu_item_get_stock_action(item)))
            remove(item);
        else
            last = item;
    }
    if (last && webkit_context_menu_item_is_separator(last))
        remove(last);
    g_list_free(items);
    return !webkit_context_menu_get_n_items(menu);
}

// --- When its process hangs or ends

void process_answers(WebKitWebView* page, GParamSpec*, View* view) {
    if (webkit_web_view_get_is_web_process_responsive(page) || !view->hasBegun)
        return;
    if (dialogs_of(page).empty()) // or it waits for an answer itself
        tell(*view, "failure", "the page doesn't answer");
    if (!view->awaited.empty()) // the next page needn't wait for this one
        load(*view, std::string(view->awaited));
}

void process_ended(WebKitWebView*, WebKitWebProcessTerminationReason reason, View* view) {
    view->hasBegun = false;
    if (reason == WEBKIT_WEB_PROCESS_TERMINATED_BY_API)
        return;
    view->isLoading = false;
    tell(*view, "failure",
         reason == WEBKIT_WEB_PROCESS_EXCEEDED_MEMORY_LIMIT ? "the page ran out of memory"
                                                            : "the page crashed");
}

// --- What pages find, and what they say

constexpr char s_object[] = R"(window.ZubScript = { exec() { return "A String\n"; } };)";

// What can be copied (1), cut (2) and pasted (4).
constexpr char s_selection[] = R"(
const editable = node => {
    const element = node.nodeType == 3 ? node.parentElement : node;
    return element && element.nodeType == 1 && element.isContentEditable;
};
const state = () => {
    const field = document.activeElement;
    if (field && field.matches('input, textarea') && 'selectionStart' in field &&
        (field.localName == 'textarea' || field.selectionStart !== null)) {
        const writable = !field.readOnly && !field.disabled;
        const chosen = field.selectionStart != field.selectionEnd && field.type != 'password';
        return (chosen ? 1 : 0) | (chosen && writable ? 2 : 0) | (writable ? 4 : 0);
    }
    const selection = getSelection();
    if (!selection || !selection.rangeCount)
        return 0;
    const chosen = String(selection) != '', writes = editable(selection.getRangeAt(0).startContainer);
    return (chosen ? 1 : 0) | (chosen && writes ? 2 : 0) | (writes ? 4 : 0);
};
const tell = () => webkit.messageHandlers.selection.postMessage(state());
for (const event of ['selectionchange', 'select', 'focusin', 'focusout'])
    document.addEventListener(event, tell, true);
)";

void selection_changed(WebKitUserContentManager*, WebKitJavascriptResult* result, View* view) {
    tell(*view, "selection",
         std::to_string(jsc_value_to_int32(webkit_javascript_result_get_js_value(result))));
}

// Pages of strangers lead to servers of this machine, but have none of their pages in a frame. The
// engine alone knows what is a frame.
constexpr char s_frames[] = R"([
{"trigger": {"url-filter": "^https?://([^/]*@)?localhost[:/]", "resource-type": ["document"],
    "load-context": ["child-frame"], "unless-top-url": [LOCAL]}, "action": {"type": "block"}},
{"trigger": {"url-filter": "^https?://([^/]*@)?127[.][0-9.]+[:/]", "resource-type": ["document"],
    "load-context": ["child-frame"], "unless-top-url": [LOCAL]}, "action": {"type": "block"}},
{"trigger": {"url-filter": "^https?://([^/]*@)?[[]::1[]][:/]", "resource-type": ["document"],
    "load-context": ["child-frame"], "unless-top-url": [LOCAL]}, "action": {"type": "block"}}])";
constexpr char s_local[] = R"("^file:", "^about:", "^https?://([^/]*@)?localhost[:/]",
"^https?://([^/]*@)?127[.][0-9.]+[:/]", "^https?://([^/]*@)?[[]::1[]][:/]")";

// The engine takes its rules from files only.
void make_filter() {
    std::string rules = s_frames;
    for (size_t at; (at = rules.find("LOCAL")) != std::string::npos;)
        rules.replace(at, 5, s_local);
    char* const folder = g_dir_make_tmp("zub-webkit-XXXXXX", nullptr);
    if (!folder)
        return;
    WebKitUserContentFilterStore* const store = webkit_user_content_filter_store_new(folder);
    GBytes* const source = g_bytes_new(rules.data(), rules.size());
    bool isDone = false;
    const auto saved = [](GObject* from, GAsyncResult* result, void* done) {
        s_filter = webkit_user_content_filter_store_save_finish(
            WEBKIT_USER_CONTENT_FILTER_STORE(from), result, nullptr);
        *(bool*)done = true;
    };
    const auto removed = [](GObject*, GAsyncResult*, void* done) { *(bool*)done = true; };
    const auto await = [&] {
        while (!std::exchange(isDone, false))
            g_main_context_iteration(nullptr, TRUE);
    };
    webkit_user_content_filter_store_save(store, "frames", source, nullptr, saved, &isDone);
    await();
    webkit_user_content_filter_store_remove(store, "frames", nullptr, removed, &isDone);
    await();
    g_bytes_unref(source);
    g_object_unref(store);
    rmdir(folder);
    g_free(folder);
}

WebKitUserContentManager* new_content(View& view) {
    WebKitUserContentManager* const made = webkit_user_content_manager_new();
    if (s_filter)
        webkit_user_content_manager_add_filter(made, s_filter);
    const auto add = [made](WebKitUserScript* script) {
        webkit_user_content_manager_add_script(made, script);
        webkit_user_script_unref(script);
    };
    add(webkit_user_script_new(s_object, WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES,
                               WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr));
    g_signal_connect(made, "script-message-received::selection", G_CALLBACK(selection_changed),
                     &view);
    webkit_user_content_manager_register_script_message_handler_in_world(made, "selection", world);
    add(webkit_user_script_new_for_world(s_selection, WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES,
                                         WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, world,
                                         nullptr, nullptr));
    return made;
}

// --- The window

// Of the program's menus, whatever the page would do with them: all with Ctrl, but those that edit
// text.
bool is_for_menus(const GdkEventKey& key) {
    const gunichar letter = gdk_keyval_to_unicode(gdk_keyval_to_lower(key.keyval));
    return (key.state & GDK_CONTROL_MASK) && g_unichar_isgraph(letter) &&
           std::u32string_view(U"acvxyz").find(letter) == std::u32string_view::npos;
}

gboolean tell_key(GtkWidget*, GdkEventKey* key, View* view) {
    tell(*view, "key", std::to_string(key->keyval) + " " + std::to_string(key->state));
    return TRUE;
}

// A page that hangs would keep them.
gboolean key_pressed(GtkWidget* window, GdkEventKey* key, View* view) {
    return is_for_menus(*key) && tell_key(window, key, view);
}

// What the page has no use for, and menus may have.
gboolean key_left(GtkWidget* window, GdkEventKey* key, View* view) {
    constexpr guint held = GDK_CONTROL_MASK | GDK_MOD1_MASK;
    if ((key->state & held) || (key->keyval >= GDK_KEY_F1 && key->keyval <= GDK_KEY_F12))
        tell_key(window, key, view);
    return TRUE;
}

// The window asks the other program for the keys whenever a widget in it wants them, as scripts and
// their questions do. It gets them when somebody clicks or touches it.
void focus_wanted(GtkWindow* window, GtkWidget* widget, View*) {
    GdkEvent* const cause = gtk_get_current_event();
    const GdkEventType type = cause ? gdk_event_get_event_type(cause) : GDK_NOTHING;
    if (cause)
        gdk_event_free(cause);
    if (type == GDK_BUTTON_PRESS || type == GDK_TOUCH_BEGIN || type == GDK_TOUCH_END)
        return;
    g_signal_stop_emission_by_name(window, "set-focus");
    GTK_WINDOW_CLASS(g_type_class_peek(GTK_TYPE_WINDOW))->set_focus(window, widget);
}

// The part that is seen of the window around the page, which is the other program's: "X Y WIDTH
// HEIGHT".
void clip(const View& view, const char* place) {
    int x = 0, y = 0, width = 0, height = 0;
    sscanf(place, "%d %d %d %d", &x, &y, &width, &height);
    XRectangle visible = {(short)x, (short)y, (unsigned short)width, (unsigned short)height};
    GdkDisplay* const display = gdk_display_get_default();
    Display* const server = GDK_DISPLAY_XDISPLAY(display);
    gdk_x11_display_error_trap_push(display); // it may be gone
    Window root = 0, around = 0, *children = nullptr;
    unsigned count = 0;
    if (XQueryTree(server, gtk_plug_get_id(GTK_PLUG(view.window)), &root, &around, &children,
                   &count) &&
        around != root)
        XShapeCombineRectangles(server, around, ShapeBounding, 0, 0, &visible, 1, ShapeSet,
                                Unsorted);
    if (children)
        XFree(children);
    gdk_x11_display_error_trap_pop_ignored(display);
    gtk_widget_queue_draw(view.window); // what comes into sight would stay empty
}

// --- Commands

void close_view(View& view) {
    if (view.moved)
        g_source_remove(view.moved);
    g_signal_handlers_disconnect_by_data(view.page, &view);
    g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(view.page),
                                         &view);
    gtk_widget_destroy(view.window);
    g_object_unref(view.page);
    g_object_unref(view.window);
    views.erase(view.id);
}

void open_view(int id) {
    View& view = views[id];
    view.id = id;
    WebKitUserContentManager* const content = new_content(view);
    WebKitSettings* const settings = webkit_settings_new_with_settings(
        "allow-file-access-from-file-urls", TRUE, "enable-page-cache", FALSE, "enable-media-stream",
        TRUE, nullptr);
    view.page = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "user-content-manager", content,
                                             "settings", settings, nullptr));
    g_object_unref(content);
    g_object_unref(settings);
    const struct {
        const char* signal;
        GCallback handler;
    } handlers[] = {
        {"load-changed", G_CALLBACK(load_changed)},
        {"load-failed", G_CALLBACK(load_failed)},
        {"notify::title", G_CALLBACK(title_changed)},
        {"notify::uri", G_CALLBACK(address_changed)},
        {"resource-load-started", G_CALLBACK(resource_started)},
        {"decide-policy", G_CALLBACK(decide)},
        {"create", G_CALLBACK(new_window)},
        {"script-dialog", G_CALLBACK(dialog_wanted)},
        {"print", G_CALLBACK(refuse_print)},
        {"authenticate", G_CALLBACK(refuse_signin)},
        {"permission-request", G_CALLBACK(decide_right)},
        {"context-menu", G_CALLBACK(context_menu)},
        {"notify::is-web-process-responsive", G_CALLBACK(process_answers)},
        {"web-process-terminated", G_CALLBACK(process_ended)},
    };
    for (const auto& each : handlers)
        g_signal_connect(view.page, each.signal, each.handler, &view);
    view.window = gtk_plug_new(0);
    // The window closes by itself when the one around it goes.
    g_object_ref(view.window);
    g_object_ref_sink(view.page);
    g_signal_connect(view.window, "key-press-event", G_CALLBACK(key_pressed), &view);
    g_signal_connect_after(view.window, "key-press-event", G_CALLBACK(key_left), &view);
    g_signal_connect(view.window, "set-focus", G_CALLBACK(focus_wanted), &view);
    gtk_container_add(GTK_CONTAINER(view.window), GTK_WIDGET(view.page));
    gtk_widget_show_all(view.window);
    tell(view, "window", std::to_string(gtk_plug_get_id(GTK_PLUG(view.window))));
}

void find(View& view, const char* text, bool backwards) {
    // From the top: a search begins at what is selected.
    webkit_web_view_evaluate_javascript(view.page, "getSelection().removeAllRanges()", -1, world,
                                        nullptr, nullptr, nullptr, nullptr);
    webkit_find_controller_search(webkit_web_view_get_find_controller(view.page), text,
                                  WEBKIT_FIND_OPTIONS_CASE_INSENSITIVE |
                                      WEBKIT_FIND_OPTIONS_WRAP_AROUND |
                                      (backwards ? WEBKIT_FIND_OPTIONS_BACKWARDS : 0),
                                  G_MAXUINT);
}

void obey(const std::string& line) {
    const size_t space = line.find(' '), end = line.find(' ', space + 1);
    if (end == std::string::npos)
        return;
    const int id = atoi(line.c_str());
    const std::string command = line.substr(space + 1, end - space - 1);
    const char* const text = line.c_str() + end + 1;
    if (command == "open")
        return open_view(id);
    const auto found = views.find(id);
    if (found == views.end())
        return;
    View& view = found->second;
    WebKitFindController* const finder = webkit_web_view_get_find_controller(view.page);
    if (command == "close")
        close_view(view);
    else if (command == "load")
        load(view, text);
    else if (command == "reload")
        reload(view);
    else if (command == "find" || command == "findlast")
        find(view, text, command == "findlast");
    else if (command == "findnext")
        webkit_find_controller_search_next(finder);
    else if (command == "findprevious")
        webkit_find_controller_search_previous(finder);
    else if (command == "findend")
        webkit_find_controller_search_finish(finder);
    else if (command == "clip")
        clip(view, text);
    else if (command == "edit")
        webkit_web_view_execute_editing_command(view.page, text);
}

gboolean read_commands(int, GIOCondition, void*) {
    static std::string arrived;
    char piece[1 << 16];
    const ssize_t count = read(commands, piece, sizeof piece);
    if (count == 0 || (count < 0 && errno != EINTR && errno != EAGAIN))
        _exit(0); // the processes of pages end with it
    if (count > 0)
        arrived.append(piece, count);
    for (size_t end; (end = arrived.find('\0')) != std::string::npos;) {
        const std::string line = arrived.substr(0, end);
        arrived.erase(0, end + 1);
        obey(line);
    }
    return G_SOURCE_CONTINUE;
}

} // namespace

int main(int argc, char** argv) {
    gdk_set_allowed_backends("x11"); // as the windows in which pages stand
    g_set_prgname("zub-webkit");
    if (!gtk_init_check(&argc, &argv))
        return 1;
    g_signal_connect(webkit_web_context_get_default(), "download-started",
                     G_CALLBACK(cancel_download), nullptr);
    make_filter();
    g_unix_fd_add(commands, GIOCondition(G_IO_IN | G_IO_HUP), read_commands, nullptr);
    gtk_main();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
