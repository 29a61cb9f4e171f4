// Our half of what pages find in their windows: `ZubAPI`, whose queries are answered, and `zub`,
// whose calls act on the patcher. The other half is pagescript.cpp.
//
// Main thread. The names of messages, and the order of what they hold:
//
//     page to program                   holds                            is answered by
//     sendQueryToBrowser                query, request, arguments        sendQueryToRenderer
//     zub_getDict_call, zub_bindInlet_call       callback, name          zub_v8_callback
//     zub_setDict_call                  name, dictionary
//     zub_outlet_call, zub_send_call    what was given
//     zub_get..., zub_open..., zub_onThemeChange_call   callback         zub_v8_callback
//     zub_v8_message_return_value       number, result
//     zub_color                         the colour of a field that was clicked      zub_color
//
//     program to page
//     sendQueryToRenderer               query, success, result
//     OnAnything                        selector, atoms
//     zub_v8_callback                   callback, whether that was its last call, values
//     zub_remove_v8_callback            callback
//     zub_v8_message                    number, name of a function, arguments
//     zub_color                         colour, whether it was the last one of a drag
#pragma once

#include "web/chromium/engine.h"
#include "zub/base.h"
#include "zub/geometry.h"

#include <map>
#include <optional>

namespace chromium {

class ZubCefClient;

class ZubCefJSBindingsBrowserProcess {
public:
    explicit ZubCefJSBindingsBrowserProcess(ZubCefClient* owner) : client(owner) {}
    ~ZubCefJSBindingsBrowserProcess() { LeaveColorPanel(); }
    ZubCefJSBindingsBrowserProcess(const ZubCefJSBindingsBrowserProcess&) = delete;

    // Whether somebody served it.
    bool OnProcessMessageReceived(Context context, const std::string& name, const List& arguments);
    void OnContextReleased(Context context);
    void OnAnything(symbol* selector, long count, const atom* atoms); // the box got this message
    void NotifyColorThemeChanged();

private:
    // A function that a page wants to be called. Each page counts its own.
    struct Callback {
        Context context;
        int id;
    };

    void answerQuery(Context context, const List& arguments);
    void send(Context context, const char* name, const List& arguments);
    void SendCurrentTheme(const Callback& callback, bool remove);
    void PickColor(Context context, const std::string& color);
    void HearColorPanel(long event, const _jrgba* picked);
    void LeaveColorPanel();

    ZubCefClient* const client;
    std::optional<Callback> themeCallback;
    std::map<std::string, Callback, std::less<>> inlets; // by selector
    void* colorProxy = nullptr; // once a colour was picked, as the next ones
    Context colorContext = main_context;
    std::string color; // "#rrggbb"
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
