/*
 * Serves what a page's scripts ask for and carries the box's messages back to the page.
 * OnProcessMessageReceived picks a branch by the message's name: queries go on to answerQuery and
 * its table, other calls act on the box, its owner or a named dictionary, and replies leave
 * through send. A callback is kept as the page's context and a number, so that it can be called
 * after its message is over. Inlets, the theme's callback and the colour panel outlast the message
 * that set them up, and OnContextReleased drops them together with their context.
 */
#include "web/chromium/ZubCefJSBindings.h"

#include "files/types/filetype.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "objects/dict.h"
#include "ui/colour/colorpanel.h"
#include "ui/dialogs/about.h"
#include "ui/dialogs/jdialog.h"
#include "web/chromium/ZubCefClient.h"
#include "web/chromium/filelist.h"
#include "web/chromium/zub_cef_utils.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/jcolor.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <utility>

namespace chromium {

// --- Dictionaries by name

static bool read_dictionary(const std::string& name, Value& copy) {
    // Leaves `copy` as it was when the name is unknown, which lets a caller put its default there
    // first. What the lookup finds is retained, hence the release before the value is moved out.
    _dictionary* const found = dictobj_findregistered_retain(gensym(name.c_str()));
    if (!found)
        return false;
    Dictionary entries;
    SetDictionaryFromZubDictionary(found, entries);
    dictobj_release(found);
    copy = std::move(entries);
    return true;
}

// Writes into a dictionary that is registered already; an unknown name gives false and makes none.
static bool write_dictionary(const std::string& name, const Value& entries) {
    symbol* const registered = gensym(name.c_str());
    _dictionary* const found = dictobj_findregistered_retain(registered);
    if (!found)
        return false;
    SetZubDictionaryFromDictionary(entries.dictionary(), found);
    // Told before the release, while our reference still holds the dictionary.
    dictobj_written(registered, found);
    dictobj_release(found);
    return true;
}

// --- Out of the box, or to its owner

static void send_out(object* box, const List& values) {
    // Not every delegate has to have an outlet for this: one without the method is passed over, as
    // null is.
    if (!box || !zgetfn(box, "v8_outlet"_sym))
        return;
    Atoms atoms = ReplaceObjectsWithNamedReferences(SetAtomsFromList(values));
    if (atoms.count())
        object_method(box, "v8_outlet"_sym, atoms.count(), atoms.get());
}

// Null without a box or without an owner, so callers test it before they send.
static object* owner_of(object* box) {
    return box ? (object*)object_attr_getobj(box, "owner"_sym) : nullptr;
}

// --- window.ZubAPI

// Requests answer whether they succeeded.
static bool request_outlet(object* box, const Value& arguments, Value&) {
    // An empty list counts as a failure: the page hears false with an empty result.
    if (arguments.list().empty())
        return false;
    send_out(box, arguments.list());
    return true;
}

static bool request_post(object*, const Value& arguments, Value&) {
    if (arguments.kind() != Kind::list)
        return false;
    const List& values = arguments.list();
    // A single value is posted by itself, without the list around it. The text is an argument of
    // "%s", so a percent sign in it is printed and not taken for a format.
    post("%s", CefValueToString(values.size() == 1 ? values[0] : arguments).c_str());
    return true;
}

static bool request_getDict(object*, const Value& arguments, Value& result) {
    const Value& name = arguments[0];
    if (name.kind() != Kind::string) {
        result = "getDict: bad argument";
        return false;
    }
    if (read_dictionary(name.string(), result))
        return true;
    result = "unknown dictionary " + name.string();
    return false;
}

static bool request_setDict(object*, const Value& arguments, Value& result) {
    const Value& name = arguments[0];
    if (name.kind() != Kind::string || arguments[1].kind() != Kind::dictionary) {
        result = "setDict: bad arguments, needs name and dictionary value";
        return false;
    }
    // The answer is what the dictionary holds after the write, read back by name, and not the
    // value that came in.
    if (write_dictionary(name.string(), arguments[1]))
        return read_dictionary(name.string(), result);
    result = "unknown dictionary " + name.string();
    return false;
}

// An unknown request is answered too, with false and an empty result, so that its query does not
// stay open. Query 7 for getDict with the name "x", when there is no such dictionary, sends 7,
// false and "unknown dictionary x".
void ZubCefJSBindingsBrowserProcess::answerQuery(Context context, const List& arguments) {
    static const struct {
        std::string_view name;
        bool (*run)(object*, const Value&, Value&);
    } requests[] = {
        {"outlet", request_outlet},
        {"post", request_post},
        {"getDict", request_getDict},
        {"setDict", request_setDict},
    };
    const Value values(arguments);
    bool success = false;
    Value result;
    for (const auto& each : requests)
        if (each.name == values[1].string())
            success = each.run(client->GetClientDelegate(), values[2], result);
    send(context, "sendQueryToRenderer", {values[0], success, result});
}

// --- window.zub

// False when the user cancelled.
static bool choose_files(FileList& list) {
    _linklist* chosen = nullptr;
    jdialog_choosefilesandfolders(&chosen, 0);
    // Counted before the paths are made: an entry whose path cannot be made is left out of the
    // list below, but still counts as chosen.
    const bool any = chosen && linklist_getsize(chosen);
    char pathname[PATH_NAME_SIZE];
    for (long i = 0; chosen && i < linklist_getsize(chosen); ++i) {
        const auto* const file = (const chosenfile*)linklist_getindex(chosen, i);
        constexpr uint32_t folder = filetype("fold");
        if (file && file->path && !path_topathname(file->path, file->name, pathname))
            list.add(file->type == folder, pathname, ",", "}");
    }
    object_free(chosen);
    return any;
}

bool ZubCefJSBindingsBrowserProcess::OnProcessMessageReceived(Context context,
                                                              const std::string& name,
                                                              const List& arguments) {
    const Value values(arguments);
    const size_t count = arguments.size();
    object* const box = client->GetClientDelegate();
    const Callback callback = {context, values[0].integer()};
    // Calls the page's function for the last time, which the `true` says. Inlets and later changes
    // of the theme send false there, as they call again.
    const auto answer = [&](Value value) {
        send(context, "zub_v8_callback", {callback.id, true, std::move(value)});
        return true;
    };

    if (name == "sendQueryToBrowser")
        return answerQuery(context, arguments), true;
    if (name == "zub_outlet_call" && count)
        return send_out(box, arguments), true;
    if (name == "zub_getDict_call") {
        if (count < 2 || values[0].kind() != Kind::integer || values[1].kind() != Kind::string)
            return false;
        // An unknown name is answered with this empty dictionary.
        Value copy = Dictionary();
        read_dictionary(values[1].string(), copy);
        return answer(copy);
    }
    // Holds no callback: the name comes first here, so the `callback` made above means nothing in
    // this branch.
    if (name == "zub_setDict_call" && count >= 2) {
        if (values[1].kind() == Kind::dictionary)
            write_dictionary(values[0].string(), values[1]);
        return true;
    }
    if (name == "zub_bindInlet_call" && count >= 2) {
        // One function for a selector in the whole box: a later binding, from any context, takes
        // the place of the earlier one.
        inlets[values[1].string()] = callback;
        return true;
    }
    if (name == "zub_getZubVersion_call" && count) {
        char version[512] = "";
        sysabout_getversion(version);
        return answer(version);
    }
    if (name == "zub_getDraggedFiles_call" && count == 1)
        return answer(client->draggedFiles);
    if (name == "zub_getDroppedFiles_call" && count == 1)
        return answer(std::exchange(client->draggedFiles, {}));
    if ((name == "zub_openFileDialog_call" || name == "zub_openFolderDialog_call") && count) {
        FileList list;
        // Both names open the same dialog. After a cancel the page is still answered, with a list
        // to which nothing was added.
        client->ChooseFiles([&] { return choose_files(list); });
        return answer(list.finish());
    }
    if (name == "zub_getTheme_call" && count == 1)
        return SendCurrentTheme(callback, true), true;
    if (name == "zub_onThemeChange_call") {
        // The earlier function is given up in its own context, before its number is overwritten. A
        // call without arguments stops there and leaves no callback.
        if (themeCallback)
            send(themeCallback->context, "zub_remove_v8_callback", {themeCallback->id});
        themeCallback = count ? std::optional(callback) : std::nullopt;
        return false;
    }
    if (name == "zub_color" && values[0].kind() == Kind::string)
        return PickColor(context, values[0].string()), true;
    if (name == "zub_send_call" && count) {
        Atoms atoms = SetAtomsFromList(arguments);
        if (object* const owner = owner_of(box))
            object_method(owner, "send"_sym, atoms.count(), atoms.get());
        return false;
    }
    if (name == "zub_v8_message_return_value" && count >= 2 && values[0].kind() == Kind::integer) {
        // The number travels as an argument of its own, so the atoms begin after it: 5, 1, 2 calls
        // "retval" with 5, a count of 2 and the atoms 1 2.
        Atoms atoms = SetAtomsFromList(arguments, 1);
        if (object* const owner = owner_of(box))
            object_method(owner, "retval"_sym, (long)values[0].integer(), atoms.count(),
                          atoms.get());
    }
    return false;
}

// --- Colours

void ZubCefJSBindingsBrowserProcess::PickColor(Context context, const std::string& now) {
    // Made at the first pick and used again for later ones. It keeps a bare `this`, so it must be
    // freed before this object goes, as the destructor does.
    if (!colorProxy)
        colorProxy = colorproxy_new(
            [](void* self, long event, const _jrgba* picked) {
                ((ZubCefJSBindingsBrowserProcess*)self)->HearColorPanel(event, picked);
            },
            this);
    if (!colorProxy)
        return;
    // Set before the panel is enabled, so that what it tells goes to the field clicked last.
    colorContext = context;
    color = now;
    // JUCE reads alpha first: "#1a2b3c" loses its "#" and becomes "ff1a2b3c", which is opaque.
    const _jrgba shown =
        jrgba_from_juce_color(juce::Colour::fromString("ff" + juce::String(now).substring(1)));
    colorproxy_enable(colorProxy, &shown, 1);
}

void ZubCefJSBindingsBrowserProcess::HearColorPanel(long event, const _jrgba* picked) {
    if (!colorProxy) // the page is gone
        return;
    // An event without a colour keeps the last one, so the end of a drag can still report it.
    if (picked)
        color =
            "#" + juce_color_from_jrgba(*picked).toDisplayString(false).toLowerCase().toStdString();
    if (event != COLOR_STOP)
        send(colorContext, "zub_color", {color, event == COLOR_END});
}

void ZubCefJSBindingsBrowserProcess::LeaveColorPanel() {
    // Cleared before it is freed: should the panel call back during that, HearColorPanel finds
    // null and returns.
    object_free(std::exchange(colorProxy, nullptr));
}

// --- To the page

void ZubCefJSBindingsBrowserProcess::send(Context context, const char* name,
                                          const List& arguments) {
    if (Page* const page = client->GetBrowser())
        page->SendProcessMessage(context, name, arguments);
}

void ZubCefJSBindingsBrowserProcess::OnContextReleased(Context context) {
    // A context that is gone can run none of its functions, so whatever would call into it is
    // forgotten here. The next pick of a colour makes a new proxy.
    std::erase_if(inlets, [=](const auto& each) { return each.second.context == context; });
    if (themeCallback && themeCallback->context == context)
        themeCallback.reset();
    if (context == colorContext)
        LeaveColorPanel();
}

void ZubCefJSBindingsBrowserProcess::SendCurrentTheme(const Callback& callback, bool remove) {
    Dictionary colours;
    // Without a theme the page still gets its call, with an empty dictionary.
    if (_dictionary* const theme = jcolor_create_current_theme_dictionary(JCOLOR_STYLEDEFAULTS)) {
        SetDictionaryFromZubDictionary(theme, colours);
        object_free(theme);
    }
    send(callback.context, "zub_v8_callback", {callback.id, remove, std::move(colours)});
}

void ZubCefJSBindingsBrowserProcess::NotifyColorThemeChanged() {
    if (themeCallback)
        SendCurrentTheme(*themeCallback, false);
}

void ZubCefJSBindingsBrowserProcess::OnAnything(symbol* selector, long count, const atom* atoms) {
    if (!client->GetBrowser())
        return;
    // Both messages are gathered and handed over in one last step, since a page's reaction may
    // free the box. With "size" bound as callback 9, "size 3 4" gives 9, false, 3, 4 and then
    // "size", 3, 4.
    std::vector<ProcessMessage> messages;
    const auto bound = inlets.find(std::string_view(selector->name));
    if (bound != inlets.end()) {
        List arguments = {bound->second.id, false};
        SetListFromAtoms(count, atoms, arguments, 2);
        messages.push_back({bound->second.context, "zub_v8_callback", std::move(arguments)});
    }
    // Named dictionaries become objects in the general message; a bound function gets the atoms as
    // they came.
    Atoms converted = ReplaceNamedDictReferencesWithObjects(count, atoms);
    List arguments = {selector->name};
    SetListFromAtoms(converted.count(), converted.get(), arguments, 1);
    messages.push_back({all_contexts, "OnAnything", std::move(arguments)});
    client->GetBrowser()->SendProcessMessages(messages);
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
