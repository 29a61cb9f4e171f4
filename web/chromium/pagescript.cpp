#include "web/chromium/pagescript.h"

namespace chromium {

// Pages may replace what a script uses, so this one keeps its own of what it needs later.
const char page_script[] = R"js(
(() => {
const post = window.zub_page_binding;
delete window.zub_page_binding;
if (!post || window.zub_page_receiver)
    return;

const { stringify } = JSON, { isArray } = Array, { isInteger } = Number, { is } = Object;
const { defineProperty } = Object;
const kind = Function.prototype.call.bind(Object.prototype.toString);
const wellFormed = Function.prototype.call.bind(String.prototype.toWellFormed);
const report = window.reportError.bind(window);

// --- Values, as the program reads them: JSON, where the character 1 begins what JSON can't say. An
// object within itself is null, as are those deeper than 100 levels. So are the browser's own
// objects once there are half a million characters: each leads to all others, without end.

const deepest = 100, enough = 1 << 19;
const open = [];
let length = 0;

const writeText = text => {
    length += text.length;
    return stringify(wellFormed(text.charCodeAt(0) === 1 ? '\u0001' + text : text));
};

const writeObject = object => {
    if (open.length >= deepest || open.includes(object))
        return 'null';
    const type = kind(object);
    if (type === '[object Date]' || type === '[object ArrayBuffer]' ||
        (length > enough && type !== '[object Object]' && type !== '[object Array]'))
        return 'null';
    open.push(object);
    let text = '';
    try {
        if (isArray(object)) {
            for (let i = 0; i < object.length; ++i)
                text += (i ? ',' : '') + write(object[i]);
            return '[' + text + ']';
        }
        for (const key in object) {
            let value = null;
            try { value = object[key]; } catch (forbidden) {}
            text += (text ? ',' : '') + stringify(wellFormed(key)) + ':' + write(value);
            length += key.length;
        }
        return '{' + text + '}';
    } catch (forbidden) {
        return 'null';
    } finally {
        open.pop();
    }
};

const write = value => {
    ++length;
    switch (typeof value) {
    case 'boolean':
        return value ? 'true' : 'false';
    case 'number':
        if (isInteger(value) && value >= -0x80000000 && value <= 0xffffffff && !is(value, -0))
            return '' + (value | 0);
        return value - value === 0 && value !== 0 ? '' + value
                                                  : stringify('\u0001' + (value === 0 ? '-0' : value));
    case 'string':
        return writeText(value);
    case 'object':
    case 'function':
        return value === null ? 'null' : writeObject(value);
    }
    return 'null';
};

// The program says how much it has heard. A page that sends without end must stop before both run
// out of memory.
const most = 1 << 25, between = 1 << 20;
let sent = 0, marked = 0, heard = 0;

const send = (name, ...values) => {
    if (sent - heard > most)
        throw new Error('more messages than the patcher can take');
    length = 0;
    let text = '["' + name + '"';
    for (let i = 0; i < values.length; ++i)
        text += ',' + write(values[i]);
    post(text + ']');
    sent += text.length + 100;
    if (sent - marked > between) {
        marked = sent;
        post('["zub_mark",' + sent + ']');
    }
};

const run = (callback, values, self) => {
    try {
        return callback.apply(self, values);
    } catch (e) {
        report(e);
    }
};

const publish = (object, name, value) =>
    defineProperty(object, name, { value, enumerable: true, configurable: true });

const isObject = value => value !== null && (typeof value === 'object' || typeof value === 'function');
const isName = value => typeof value === 'string' && value !== '';

// --- window.ZubAPI

const queries = new Map;
let nextQuery = 0, handlers = [];

const constants = names => {
    const object = {};
    for (const name of names)
        publish(object, name, name.toLowerCase());
    return object;
};

const ZubAPI = {
    addHandler(name, handler) {
        if (typeof name !== 'string' || typeof handler !== 'function')
            throw new Error('bad arguments for addHandler call');
        handlers.push({ name, handler });
    },
    addHandlers(object) {
        if (!isObject(object))
            throw new Error('bad argument for addHandlers call');
        for (const name in object)
            if (typeof object[name] === 'function')
                handlers.push({ name, handler: object[name] });
    },
    removeHandler(name, handler) {
        if (typeof name !== 'string' || typeof handler !== 'function')
            throw new Error('bad arguments for removeHandler call');
        handlers = handlers.filter(each => each.name !== name || each.handler !== handler);
    },
    removeHandlers(name) {
        if (arguments.length && typeof name !== 'string')
            throw new Error('bad argument for removeHandlers call');
        handlers = arguments.length ? handlers.filter(each => each.name !== name) : [];
    },
    sendQuery(query) {
        if (!isObject(query))
            throw new Error('sendQuery: unexpected argument');
        const id = nextQuery++;
        queries.set(id, query);
        const { request, args } = query;
        send('sendQueryToBrowser', id, typeof request === 'string' ? request : '', args);
    },
};
publish(ZubAPI, 'MESSAGE_TYPES', constants(['ALL', 'BANG', 'DICT', 'NUMBER', 'LIST']));
publish(ZubAPI, 'POST_LEVELS', constants(['ERROR', 'INFO', 'WARN']));
publish(window, 'ZubAPI', ZubAPI);

const sendQuery = function (request, persistent, args) {
    if (!isArray(args))
        args = [args];
    return new Promise((onSuccess, onFailure) =>
        window.ZubAPI.sendQuery({ request, persistent, args, onSuccess, onFailure }));
};
window.sendQuery = sendQuery;
ZubAPI.outlet = (...args) => sendQuery('outlet', false, args);
ZubAPI.outletBang = () => sendQuery('outlet', false, [ZubAPI.MESSAGE_TYPES.BANG]);
ZubAPI.post = (...args) => sendQuery('post', false, args);
ZubAPI.getDict = id => sendQuery('getDict', false, id);
ZubAPI.setDict = (id, content) => sendQuery('setDict', false, [id, content]);
ZubAPI.updateDict = (id, path, value) => Promise.reject('updateDict not supported yet!');

// --- window.zub: calls that don't fit do nothing

const callbacks = new Map;
let nextCallback = 0;

const keep = values => {
    callbacks.set(nextCallback, values);
    return nextCallback++;
};

const zub = {
    outlet(...values) {
        if (values.length)
            send('zub_outlet_call', ...values);
    },
    send(...values) {
        if (typeof values[0] === 'string')
            send('zub_send_call', ...values);
    },
    setDict(name, object) {
        if (isName(name) && isObject(object))
            send('zub_setDict_call', name, object);
    },
};
for (const name of ['getDict', 'bindInlet'])
    zub[name] = (text, ...values) => {
        if (isName(text) && typeof values[0] === 'function')
            send('zub_' + name + '_call', keep(values), text);
    };
for (const name of ['getZubVersion', 'getDraggedFiles', 'getDroppedFiles', 'openFileDialog',
                    'openFolderDialog', 'getTheme', 'onThemeChange'])
    zub[name] = (...values) => {
        if (typeof values[0] === 'function')
            send('zub_' + name + '_call', keep(values));
    };
publish(window, 'zub', zub);

// --- What comes from the program

let colored = null; // the field whose colour is being picked

const receivers = {
    zub_heard([mark]) {
        heard = mark;
    },
    OnAnything([selector, ...values]) {
        for (const each of handlers.slice())
            if (each.name === selector && handlers.includes(each))
                run(each.handler, values);
    },
    sendQueryToRenderer([id, success, result]) {
        const query = queries.get(id);
        if (!query)
            return;
        const callback = success ? query.onSuccess : query.onFailure;
        if (typeof callback === 'function')
            run(callback, [result]);
        if (query.persistent !== true)
            queries.delete(id);
    },
    zub_v8_callback([id, remove, ...values]) {
        const kept = callbacks.get(id);
        if (!kept)
            return;
        if (remove)
            callbacks.delete(id);
        run(kept[0], values.concat(kept.slice(1)));
    },
    zub_remove_v8_callback([id]) {
        callbacks.delete(id);
    },
    zub_color([value, isLast]) {
        if (!colored)
            return;
        colored.value = value;
        colored.dispatchEvent(new Event(isLast ? 'change' : 'input', { bubbles: true }));
    },
    zub_v8_message([id, name, ...values]) {
        if (typeof window[name] !== 'function')
            return;
        const result = run(window[name], values, window);
        if (result !== undefined)
            send('zub_v8_message_return_value', id, result);
    },
};
defineProperty(window, 'zub_page_receiver',
               { value(name, values) { receivers[name](values); } });

// --- Pages as parts of a patcher

// Links in the program's own schemes lead nowhere. Other requests in them reach it without this.
if (window.navigation)
    navigation.addEventListener('navigate', event => {
        if (!/^zub(message)?:/i.test(event.destination.url))
            return;
        event.preventDefault();
        send('zub_scheme', event.destination.url);
    });

// A link that is clicked with the middle button, or with a key held, wants a window, which would be
// opened only to be closed again.
const opensWindow = event => {
    if (!event.isTrusted || event.defaultPrevented || event.button === 2 ||
        !(event.button === 1 || event.ctrlKey || event.shiftKey))
        return;
    const link = event.composedPath().find(each => each instanceof HTMLAnchorElement && each.href);
    if (!link || link.hasAttribute('download') || /^javascript:/i.test(link.href))
        return;
    event.preventDefault();
    send('zub_window', link.href);
};
window.addEventListener('click', opensWindow);
window.addEventListener('auxclick', opensWindow);

// What comes last, when the page has had its way with the event. It may have stopped it, too.
const { queueMicrotask } = window;
const listenLast = (type, listener) => {
    window.addEventListener(type, listener);
    window.addEventListener(type, event => {
        for (const name of ['stopPropagation', 'stopImmediatePropagation']) {
            const stop = event[name];
            defineProperty(event, name, { value() {
                stop.call(event);
                queueMicrotask(() => listener(event));
            } });
        }
    }, true);
};

// The clipboard is the desktop's.
const copied = event => {
    if (!event.isTrusted)
        return;
    const field = document.activeElement;
    const text = event.defaultPrevented ? event.clipboardData.getData('text/plain')
        : field && typeof field.selectionStart === 'number' && typeof field.value === 'string'
            ? field.type === 'password' ? '' : field.value.slice(field.selectionStart, field.selectionEnd)
            : '' + getSelection();
    if (text)
        send('zub_copy', text);
};
listenLast('copy', copied);
listenLast('cut', copied);
if (window.Clipboard) {
    const { writeText } = Clipboard.prototype;
    Clipboard.prototype.writeText = async function (text) {
        await writeText.call(this, text);
        send('zub_copy', '' + text);
    };
}

// The patcher shows the title. The engine tells only what it is at first.
if (window === window.top)
    window.addEventListener('DOMContentLoaded', () => {
        let told = null;
        const tell = () => {
            const title = document.title || location.href;
            if (title !== told)
                send('zub_title', told = title);
        };
        tell();
        if (document.head)
            new MutationObserver(tell).observe(document.head,
                                               { childList: true, characterData: true, subtree: true });
    });

// The engine's own menu would take all further input.
listenLast('contextmenu', event => event.preventDefault());

// So would a page that takes the mouse: no key gives it back.
delete Element.prototype.requestPointerLock;

// As would the lists of select fields, if they weren't part of the page. Where the page wants a look
// of its own, they are only once somebody is about to open them, and the field stays as it was.
const sheet = new CSSStyleSheet;
sheet.replaceSync(':where(select), :where(select)::picker(select) { appearance: base-select }' +
                  'select[style*="base-select"]::picker-icon { display: none }' +
                  ':where(select[style*="base-select"]) { font: 13.3333px Arial; color: ButtonText;' +
                  ' letter-spacing: normal; background-color: ButtonFace; border: 1px solid #767676;' +
                  ' border-radius: 0; padding: 0; min-block-size: 0; min-inline-size: 0 }' +
                  'input::-webkit-calendar-picker-indicator { display: none !important }');
document.adoptedStyleSheets.push(sheet);
const openInside = event => {
    const field = event.composedPath().find(each => each instanceof HTMLSelectElement ||
                                                    each instanceof HTMLInputElement);
    if (!field)
        return;
    const { adoptedStyleSheets } = field.getRootNode(); // the page may have its own, or a shadow
    if (adoptedStyleSheets && !adoptedStyleSheets.includes(sheet))
        adoptedStyleSheets.push(sheet);
    if (field instanceof HTMLSelectElement && !field.multiple && field.size <= 1 &&
        getComputedStyle(field).appearance !== 'base-select')
        field.style.setProperty('appearance', 'base-select', 'important');
};
window.addEventListener('pointerdown', openInside, { capture: true });
window.addEventListener('keydown', openInside, { capture: true });

// Keys that neither the page nor what has the focus in it uses are the patcher's.
const { setTimeout } = window;
const usesKey = (field, key) => {
    if (/^F\d/.test(key)) // texts have no use for them, but menus may
        return field instanceof HTMLSelectElement;
    if (field.isContentEditable || field instanceof HTMLTextAreaElement ||
        field instanceof HTMLSelectElement ||
        (field instanceof HTMLInputElement &&
         !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(field.type)))
        return true;
    const { body, documentElement, scrollingElement: page } = document;
    if (field !== body && field !== documentElement) // perhaps a text field within it, out of sight
        return (field.tabIndex < 0 && !field.hasAttribute('tabindex')) ||
            /^(Tab| |Enter|Arrow.*|Page.*|Home|End)$/.test(key);
    return key === 'Tab' ||
        (/^( |Enter|Arrow.*|Page.*|Home|End)$/.test(key) &&
         page && (page.scrollHeight > page.clientHeight || page.scrollWidth > page.clientWidth));
};
window.addEventListener('keydown', event => {
    const { key } = event, field = event.composedPath()[0];
    if (event.isTrusted)
        setTimeout(() => { // when the page has had its way with the event
            if (!event.defaultPrevented && !usesKey(field, key))
                send('zub_key', key);
        });
}, { capture: true, passive: true });

// Dates are typed: nobody would see the calendar, which would take what is typed from then on.
const isDate = field => field instanceof HTMLInputElement &&
                        /^(date|datetime-local|month|week|time)$/.test(field.type);
window.addEventListener('keydown', event => {
    const { key, altKey } = event;
    if (isDate(event.composedPath()[0]) &&
        (key === ' ' || key === 'F4' || (altKey && (key === 'ArrowUp' || key === 'ArrowDown'))))
        event.preventDefault();
}, { capture: true });

// Colours are picked in the program's own panel. Whatever the page does with the click, the field is
// activated last.
const picksColor = field => field instanceof HTMLInputElement && field.type === 'color' &&
                            !field.disabled && navigator.userActivation.isActive;
const pickColor = field => {
    colored = field;
    send('zub_color', field.value);
};
window.addEventListener('DOMActivate', event => {
    const field = event.composedPath()[0];
    if (!event.isTrusted || !picksColor(field))
        return;
    event.preventDefault();
    pickColor(field);
}, true);
const { showPicker } = HTMLInputElement.prototype;
HTMLInputElement.prototype.showPicker = function () {
    if (picksColor(this))
        pickColor(this);
    else if (!isDate(this))
        showPicker.call(this);
};

let cursor = '';
window.addEventListener('mouseover', event => {
    const { target } = event;
    let now = target instanceof Element ? getComputedStyle(target).cursor : 'default';
    if (now === 'auto')
        now = [...target.childNodes].some(node => node.nodeType === 3 && node.data.trim())
            ? 'text' : 'default';
    if (now !== cursor)
        send('zub_cursor', cursor = now);
}, { capture: true, passive: true });
})();
)js";

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
