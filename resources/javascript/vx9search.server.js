// Searches objects, examples, lessons, snippets and the user's own patchers for the search page.
//
// The program starts it, writes lines to its input ("token", "nofolders", "folder KIND PATH",
// "recent PATH...") and reads "port" with the number on which it listens. Whoever asks has to know
// the token. It ends when its input does, so at the latest with the program.
"use strict";
const crypto = require("crypto");
const fs = require("fs");
const http = require("http");
const os = require("os");
const path = require("path");
const readline = require("readline");

const files = new Map; // by path: what is known about each file
let folders = []; // { kind, place }
let recent = [];
let objects = []; // { name, digest, icon, audio }
let token = "";

// --- What files hold: anybody may have written them, so anything may stand anywhere

const asText = value => typeof value === "string" ? value : "";
const asArray = value => Array.isArray(value) ? value : [];

// --- Objects

function readObjects() {
    const known = new Map;
    for (const { kind, place } of folders) {
        if (kind !== "interfaces")
            continue;
        for (const name of list(place).map(entry => entry.name)) {
            if (!name.includes("obj-qlookup.json"))
                continue;
            for (const [object, entry] of Object.entries(readJson(path.join(place, name)) ?? {})) {
                const palette = entry?.palette, categories = asArray((palette ?? entry)?.category);
                if (!known.has(object) && !categories.some(each => asText(each).includes("Unlisted")))
                    known.set(object, {
                        name: object,
                        digest: asText(entry?.digest),
                        caption: asText(palette?.caption),
                        icon: (asText(palette?.pic) || "box.svg").replace(/\.svg$/, ""),
                        basic: categories.includes("Basic"),
                    });
            }
        }
    }
    objects = [...known.values()];
}

// --- Files

function list(folder) {
    try {
        return fs.readdirSync(folder, { withFileTypes: true });
    } catch {
        return []; // it isn't there, or may not be read
    }
}

function stateOf(file) {
    try {
        return fs.statSync(file);
    } catch {
        return null; // a link may lead nowhere, or to itself
    }
}

function readJson(file) {
    try {
        return JSON.parse(fs.readFileSync(file, "utf8"));
    } catch {
        return null;
    }
}

const kindsByEnd = { ".zubpat": "patcher", ".zubhelp": "patcher", ".zubsnip": "snippet", ".zublesson": "lesson" };
const deepest = 100; // patchers within patchers, and folders within folders
const longest = 1 << 25; // bytes: of longer files only the name counts

function textsOf(patcher, texts, depth = 0) {
    if (depth > deepest)
        return;
    for (const box of asArray(patcher?.boxes).map(each => each?.box)) {
        if (typeof box?.text === "string" && box.text)
            texts.push((box.zubclass === "comment" ? "" : "\t") + box.text.replace(/\s+/g, " "));
        else if (typeof box?.zubclass === "string")
            texts.push("\t" + box.zubclass);
        if (box?.patcher)
            textsOf(box.patcher, texts, depth + 1);
    }
}

// Texts of boxes begin with a tab, those that people write for people don't.
function describe(file, kind, size) {
    const found = { title: path.basename(file, path.extname(file)), about: "", texts: [], note: "" };
    const content = size <= longest ? readJson(file) : null;
    if (kind === "lesson") {
        const { title, description, estimated_time: minutes, topics } = content?.metadata ?? {};
        found.title = asText(title) || found.title;
        found.about = asText(description);
        found.note = minutes ? `${minutes} minutes` : "";
        found.texts = [topics, asArray(content?.steps).map(step => step?.description)].flat().filter(asText);
    } else if (content) {
        const { description, tags } = content.patcher?.snippetinfo ?? content.patcher ?? {};
        found.about = asText(description);
        if (asText(tags))
            found.texts.push(tags);
        textsOf(content.patcher, found.texts);
    }
    found.lowTitle = found.title.toLowerCase();
    found.lowAbout = found.about.toLowerCase();
    found.lowTexts = found.texts.join("\n").toLowerCase();
    return found;
}

// Looks for what has changed, in slices, so that questions don't wait for it.
async function refresh() {
    const seen = new Set, entered = new Set;
    let begun = Date.now();
    const rest = async () => {
        if (Date.now() - begun < 10)
            return;
        await new Promise(setImmediate);
        begun = Date.now();
    };
    const look = (file, source) => {
        const kind = kindsByEnd[path.extname(file)];
        if (!kind || seen.has(file))
            return;
        const state = stateOf(file);
        if (!state?.isFile())
            return;
        seen.add(file);
        const known = files.get(file);
        if (known?.time !== state.mtimeMs || known.size !== state.size)
            files.set(file, { file, kind, source, time: state.mtimeMs, size: state.size, ...describe(file, kind, state.size) });
    };
    const walk = async (folder, source, depth) => {
        const state = stateOf(folder), place = `${state?.dev} ${state?.ino}`;
        if (depth > deepest || !state || entered.has(place))
            return;
        entered.add(place); // links may lead back
        for (const entry of list(folder)) {
            const name = path.join(folder, entry.name);
            if (entry.name.startsWith(".") || entry.name === "node_modules")
                continue;
            if (entry.isDirectory() || (entry.isSymbolicLink() && stateOf(name)?.isDirectory()))
                await walk(name, source, depth + 1);
            else if (source !== "lessons" || entry.name.endsWith(".zublesson")) // else their pieces
                look(name, source);
            await rest();
        }
    };
    for (const { kind, place } of folders)
        if (kind !== "interfaces")
            await walk(place, kind, 0);
    for (const file of recent)
        look(file, "recent");
    for (const file of files.keys())
        if (!seen.has(file))
            files.delete(file);
}

let refreshing = null, refreshed = 0, changeCount = 0; // of the folders and the recent files
const fresh = 2000; // ms

function refreshSoon() {
    const known = changeCount;
    refreshing ??= refresh().catch(problem => console.error(problem.message)).finally(() => {
        refreshing = null;
        refreshed = known === changeCount ? Date.now() : 0;
    });
}

// A refresh that runs already may have missed it: the next question begins another.
function changed() {
    ++changeCount;
    refreshed = 0;
}

// --- Questions

// How well a text that is in lower case answers a word: 0 not at all, 3 when it begins with it.
function fit(text, word) {
    const place = text.indexOf(word);
    if (place <= 0)
        return place ? 0 : 3;
    for (let at = place; at > 0; at = text.indexOf(word, at + 1))
        if (!/[\p{L}\p{N}]/u.test(text[at - 1]))
            return 2;
    return 1;
}

// Every word has to be somewhere, or its third person: "multiply" finds what multiplies. `places`
// holds texts and what they are worth.
function rate(words, places) {
    let sum = 0;
    for (const word of words) {
        const forms = word.endsWith("y") ? [word, word.replace(/y$/, "ies")] : [word];
        let best = 0;
        for (const [text, worth] of places)
            best = Math.max(best, ...forms.map(form => fit(text, form) * worth));
        if (!best)
            return 0;
        sum += best;
    }
    return sum;
}

function rateObject({ name, digest, caption, basic }, words, text) {
    const low = name.toLowerCase();
    const rating = rate(words, [[low, 100], [caption.toLowerCase(), 60], [digest.toLowerCase(), 20]]);
    return rating && rating + (low === text ? 1000 : 0) + (basic ? 5 : 0);
}

function rateFile(file, words, text) {
    let sum = 0;
    for (const word of words) {
        const best = 100 * fit(file.lowTitle, word) || 20 * fit(file.lowAbout, word) ||
            (file.lowTexts.includes(word) ? 5 : 0);
        if (!best)
            return 0;
        sum += best;
    }
    const place = recent.indexOf(file.file);
    return sum + (file.lowTitle === text ? 1000 : 0) + (place < 0 ? 0 : 20 - place);
}

const day = 24 * 60 * 60 * 1000;

function dateOf(time) {
    const midnight = new Date().setHours(0, 0, 0, 0);
    if (time >= midnight)
        return "today";
    if (time >= midnight - day)
        return "yesterday";
    const date = new Date(time), thisYear = date.getFullYear() === new Date().getFullYear();
    return date.toLocaleDateString("en-GB", { day: "numeric", month: "long", year: thisYear ? undefined : "numeric" });
}

function tilde(file) {
    const home = os.homedir() + path.sep;
    return file.startsWith(home) ? "~/" + file.slice(home.length) : file;
}

// The text that has the first word which neither the title nor the description has.
function detail(file, words) {
    const word = words.find(each => !file.lowTitle.includes(each) && !file.lowAbout.includes(each));
    const place = word ? file.lowTexts.indexOf(word) : -1;
    const before = place < 0 ? [] : file.lowTexts.slice(0, place).split("\n");
    const text = before.length ? file.texts[before.length - 1] ?? "" : "";
    if (text) {
        const start = before.at(-1).length; // of the word, which has to be seen
        const seen = start > 30 ? "…" + text.slice(text.indexOf(" ", start - 20) + 1) : text;
        return file.kind === "lesson" ? seen : text[0] === "\t" ? `object: ${seen.trim()}` : `comment: “${seen}”`;
    }
    const comment = file.source === "examples" && file.texts.find(each => each[0] !== "\t" && each.toLowerCase() !== file.lowTitle);
    return file.about || comment || tilde(file.file);
}

const notes = { examples: "example", snippet: "snippet" };
const icons = { patcher: "bpatcher", snippet: "leaf", lesson: "lesson" };

const rowOfObject = ({ name, digest, icon }) => ({ title: name, detail: digest, icon, does: ["insertobject", name] });
const rowOfFile = words => file => ({
    title: file.title,
    detail: detail(file, words),
    note: file.note || notes[file.kind] || notes[file.source] || dateOf(file.time),
    icon: icons[file.kind],
    does: [file.kind === "snippet" ? "insertsnippet" : file.kind === "lesson" ? "openlesson" : "openfile", file.file],
});

function best(all, rating, row, most) {
    const found = [];
    for (const each of all) {
        const points = rating(each);
        if (points)
            found.push({ each, points });
    }
    found.sort((a, b) => b.points - a.points || (a.each.name ?? a.each.title).localeCompare(b.each.name ?? b.each.title));
    return { count: found.length, rows: found.slice(0, most).map(({ each }) => row(each)) };
}

// How many letters have to be changed, added or left out.
function distance(a, b) {
    let line = Array.from({ length: b.length + 1 }, (_, i) => i);
    for (let i = 1; i <= a.length; ++i) {
        const next = [i];
        for (let k = 1; k <= b.length; ++k)
            next[k] = Math.min(line[k] + 1, next[k - 1] + 1, line[k - 1] + (a[i - 1] !== b[k - 1]));
        line = next;
    }
    return line[b.length];
}

function nearest(text) {
    let found = "", least = Math.min(3, text.length / 2);
    for (const { name } of text.length > 30 ? [] : objects) {
        const changes = distance(text, name.toLowerCase());
        if (changes < least)
            [found, least] = [name, changes];
    }
    return found;
}

// `kind` is the one that is looked at, "All" for all of them.
function search(text, kind) {
    text = text.trim().toLowerCase();
    const words = text.split(/\s+/).filter(Boolean).slice(0, 20);
    const most = kind === "All" ? 20 : 200;
    const groups = [];
    const add = (name, wanted) => {
        const { count, rows } = name === "Objects"
            ? best(objects, each => rateObject(each, words, text), rowOfObject, most)
            : best(files.values(), each => wanted(each) ? rateFile(each, words, text) : 0, rowOfFile(words), most);
        if (count && (kind === "All" || kind === name))
            groups.push({ name, count, rows });
    };
    if (words.length) {
        add("Objects");
        add("Patchers", file => file.kind === "patcher");
        add("Snippets", file => file.kind === "snippet");
        add("Lessons", file => file.kind === "lesson");
    }
    return { groups, near: words.length && !groups.length ? nearest(text) : "" };
}

// --- The program and the page

function knows(given) {
    const hash = text => crypto.createHash("sha256").update(`${text}`).digest();
    return token !== "" && crypto.timingSafeEqual(hash(given), hash(token));
}

function answer(request, response, body) {
    let question = null;
    try {
        question = JSON.parse(body);
    } catch {}
    if (!knows(question?.token))
        return request.socket.destroy();
    const found = search(`${question.text ?? ""}`.slice(0, 1000), question.kind ?? "All");
    if (refreshing || Date.now() - refreshed > fresh) {
        found.again = true; // soon there may be more
        refreshSoon();
    }
    response.writeHead(200, { "Content-Type": "application/json", "Access-Control-Allow-Origin": "*" });
    response.end(JSON.stringify(found));
}

const server = http.createServer((request, response) => {
    let body = "";
    request.setEncoding("utf8");
    request.on("data", piece => {
        body += piece;
        if (body.length > 10000)
            request.destroy();
    });
    request.on("end", () => answer(request, response, body));
    request.on("error", () => {});
});

// As messages are written: blanks within quotes, a backslash before what stands for itself.
function wordsOf(line) {
    return [...line.matchAll(/"((?:\\.|[^"\\])*)"|((?:\\.|[^ \\])+)/g)]
        .map(([, quoted, plain]) => (quoted ?? plain).replace(/\\(.)/g, "$1"));
}

const lines = {
    token(text) { token = text; },
    folder(kind, place) {
        folders.push({ kind, place });
        if (kind === "interfaces")
            readObjects();
        changed();
    },
    nofolders() {
        folders = [];
        objects = [];
        changed();
    },
    recent(...places) {
        recent = places;
        changed();
    },
};

function begin(port) {
    server.once("error", problem => {
        if (problem.code === "EADDRINUSE" && port)
            return begin(0); // any that is free
        console.error(problem.message);
        process.exit(1);
    });
    server.listen(port, "127.0.0.1");
}

if (require.main === module) {
    readline.createInterface({ input: process.stdin })
        .on("line", line => {
            const [name, ...values] = wordsOf(line);
            if (Object.hasOwn(lines, name))
                lines[name](...values);
        })
        .on("close", () => process.exit());
    // Not with each listen(): the one that failed would tell it, too.
    server.on("listening", () => console.log(`port ${server.address().port}`));
    begin(Number(process.argv[3]) || 0); // the first argument is the file database: there is none
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
