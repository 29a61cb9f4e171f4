// Commands that show help: documentation, web pages and guided tours.
#include "app/helpcommands.h"

#include "app/commands.h"
#include "app/ignoredcommand.h"
#include "browser/lessons/lesson.h"
#include "browser/lessons/tour.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/newpatcher.h"
#include "platform/desktop.h"
#include "ui/dialogs/about.h"
#include "ui/userinterface.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/charset.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

// Looks at the keys as they are when the command runs, so Alt has to be held until then.
static bool wants_new_window() {
    return g_desktop.heldmodifiers() & HELD_ALT;
}

// Every browser window of these commands is opened here. The order of the three atoms is fixed:
// location, kind, and whether a new window is wanted.
static void open_browser(const std::string& location, symbol* kind, bool newwindow) {
    atom arguments[3];
    atom_setsym(arguments, gensym(location.c_str()));
    atom_setsym(arguments + 1, kind);
    atom_setlong(arguments + 2, newwindow);
    object_new_typed("nobox"_sym, "unibrowser"_sym, 3, arguments);
}

void zub_showbrowserwindow(const char* location) {
    open_browser(location, ""_sym, wants_new_window());
}

void zub_showpackagebrowser(const char* package) {
    std::string location;
    // Null and "" both leave the location empty, which shows all packages.
    if (package && *package) {
        // Encoding turns a byte into at most three characters, such as a space into %20, so three
        // times the length and a final zero are enough for any name. For "a b" that is 10 bytes.
        std::string encoded(strlen(package) * 3 + 1, 0);
        charset_urlencode(package, encoded.data());
        // c_str() ends the text at its first zero. "a b" becomes "a%20b", 5 characters of the 10,
        // and appending the whole string would bring the unused zeros along.
        location = std::string("#/store/packages/") + encoded.c_str();
    }
    open_browser(location, "pman"_sym, wants_new_window());
}

static void zub_showunibrowser(void*, symbol* selector, long count, atom* atoms) {
    const symbol* const location = count > 0 ? atom_getsym(atoms) : nullptr;
    // Two selectors share this function: openunibrowser asks for a new window in any case,
    // showunibrowser only with Alt held.
    open_browser(location ? location->name : "", ""_sym,
                 selector == "openunibrowser"_sym || wants_new_window());
}

// --- Documents by name

static void zub_document(void*, symbol* selector, long, atom*) {
    if (selector == "docintro"_sym)
        return zub_showbrowserwindow("#documentation/");
    // The selector is itself the name of the document: zubindex leads to
    // "#documentation/zubindex.zubtut.xml", docnew to "#documentation/docnew.zubvig.xml". A new
    // row in the table with this function therefore needs a document of the same name.
    const char* const suffix = strstr(selector->name, "index") ? ".zubtut.xml" : ".zubvig.xml";
    zub_showbrowserwindow((std::string("#documentation/") + selector->name + suffix).c_str());
}

// The colon is part of what is looked for, so a file named https.txt isn't taken for an address.
static bool is_address(const char* name) {
    for (const char* scheme : {"http:", "https:", "file:", "ftp:"})
        if (strstr(name, scheme))
            return true;
    return false;
}

// The name of a file or an address, a style that isn't used, an anchor.
static void zub_showdoc(void* x, symbol* selector, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM) {
        post("zub showdoc needs URL/filename and optional style arg");
        return;
    }
    char name[PATH_NAME_SIZE];
    // The search gets a copy, cut to PATH_NAME_SIZE, because the text of a symbol is shared by all
    // who use that symbol.
    strncpy_zero(name, atoms->value.as_sym->name, sizeof name);
    t_pathid folder = 0;
    uint32_t type = 0;
    // Nonzero means that no such file was found. Files come first, and only then is the name tried
    // as an address; if it is neither, nothing happens.
    if (locatefile_extended(name, &folder, &type, nullptr, 0)) {
        if (is_address(name))
            object_method_typed(x, "launchbrowser"_sym, 1, atoms, nullptr);
        return;
    }
    // A file that was found is shown only while something is bound to this symbol.
    if (!"##zidozozev_docs##"_sym->thing)
        return;
    std::string location = name;
    // Reference pages go by the name of their object: "foo.zubref.xml" becomes "#zubobject/foo".
    // Other names keep their suffix, as in "#documentation/bar.zubvig.xml".
    if (const size_t end = location.find(".zubref.xml"); end != std::string::npos)
        location = "#zubobject/" + location.substr(0, end);
    else
        location = "#documentation/" + location;
    // The anchor is the third atom, so a style has to be given to reach it: "foo.zubref.xml 0
    // outlets" ends as "#zubobject/foo#outlets". An empty anchor adds nothing.
    if (const symbol* const anchor = count > 2 ? atom_getsym(atoms + 2) : nullptr;
        anchor && *anchor->name)
        location += std::string("#") + anchor->name;
    open_browser(location, ""_sym, selector == "opendoc"_sym || wants_new_window());
}

// A patcher with nothing but the page.
static void zub_openweb(void*, symbol*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM) {
        post("zub showweb needs URL/filename");
        return;
    }
    // The size of 600 by 700 comes again in the box below, so that the page fills the window;
    // change both together.
    _dictionary* const d = dictionary_sprintf(
        "@defrect 50 50 600 700 @title \"Web Page\" @bgcolor 1. 1. 1. 1. @noedit 1 "
        "@presentation 0 @workspacedisabled 1 @lefttoolbarpinned 2 @righttoolbarpinned 2 "
        "@toptoolbarpinned 2 @bottomtoolbarpinned 2");
    void* const patcher = newpatcher_fromdictionary(d);
    if (!patcher)
        return;
    object_attr_setchar(patcher, "locked"_sym, 1);
    _dictionary* const box = dictionary_sprintf(
        "@zubclass jweb @patching_rect 0.0 0.0 600.0 700.0 @scrollbars 1 @autosize 1");
    // Added on its own and not through the format text, where a space or an @ in the address would
    // be read as part of the description.
    dictionary_appendsym(box, "url"_sym, atoms->value.as_sym);
    atom argument, result;
    atom_setobj(&argument, box);
    jpatcher_newobject(patcher, "newobject"_sym, 1, &argument, &result);
    // The box has been made by now, and its description is no longer needed.
    object_free(box);
    // Comes last, so that the window appears with the page already in it.
    object_method(patcher, "vis"_sym);
}

static void zub_reference(void*, symbol* selector, long count, atom* atoms) {
    void* const window = interface_gettopwindow();
    // The window in front may answer the message itself. It is called with the selector only,
    // without the atoms. If there is no window, or it has no such method, the browser's start page
    // is shown.
    if (const method show = window ? zgetfn(window, selector) : nullptr)
        show(window, selector);
    else
        zub_showbrowserwindow("");
}

// Runs later, with the two atoms that zub_openhelp packed: the class and the name of its help. An
// empty help name means that the class decides which help is opened.
static void do_openhelp(void*, symbol*, long count, atom* atoms) {
    const symbol* const classname = atom_getsym(atoms);
    const symbol* const help = count > 1 ? atom_getsym(atoms + 1) : nullptr;
    // openhelp gives nonzero when it fails. The message then names the class, not the help file
    // that was asked for.
    if (!help || !*help->name)
        classname_openhelp(classname->name);
    else if (openhelp(help->name))
        post("no help file found for %s", classname->name);
}

// Puts the work at the end of the main thread's queue, which is why its row in the table goes
// without on_mainthread. A null help becomes the empty symbol, and do_openhelp treats both alike.
static void zub_openhelp(void* x, symbol* classname, symbol* help) {
    atom atoms[2];
    atom_setsym(atoms, classname);
    atom_setsym(atoms + 1, help ? help : ""_sym);
    defer_low(x, (method)do_openhelp, nullptr, 2, atoms);
}

static void zub_tour(void* x, symbol* selector, long, atom*) {
    // startuptour depends on the preference of that name; forcestartuptour doesn't look at it.
    if (selector == "forcestartuptour"_sym || preferences_getlong("startuptour"))
        zub_showtour(x, "zub_startuptour.zubtour"_sym);
}

static void zub_about(void*, symbol*, long, atom*) {
    sysabout_show(1);
}

// Gives back the inspector's window, so that zub_preferences can send it a further message.
static void* inspect(void* x) {
    atom argument;
    atom_setobj(&argument, x);
    return object_new_typed("nobox"_sym, "singleinspector"_sym, 1, &argument);
}

// With the name of a category, that one is shown.
static void zub_preferences(void* x, symbol*, long count, atom* atoms) {
    void* const window = inspect(x);
    // The category is passed in the user's language, so the message can hold the untranslated
    // name.
    if (window && count > 0 && atoms->type == ATYPE_SYM)
        object_method(window, "showcategory"_sym, symbol_tr(atoms->value.as_sym));
}

static void zub_defaults(void*, symbol*, long, atom*) {
    inspect(defaults_getinstance());
}

// --- Engines that plug-ins bring

constexpr size_t most_engines = 32;

static void zub_installengine(void* x, symbol* selector, long count, atom* atoms) {
    // A second argument names the platform the engine is for. Without one the engine is taken,
    // with "mac" too, and with another name the message is passed over.
    if (count < 1 || (count > 1 && atom_getsym(atoms + 1) != "mac"_sym))
        return;
    symbol* const preference =
        selector == "installglengine"_sym ? "glengine"_sym : "videoengine"_sym;
    // Both start out empty, so an attribute without a list yields an empty vector.
    long known = 0;
    atom* values = nullptr;
    object_attr_attr_getvalueof(x, preference, "enumvals"_sym, &known, &values);
    std::vector<atom> names(values, values + known);
    // The values have been copied into the vector, so the array can go before the first return
    // below.
    sysmem_freeptr(values);
    symbol* const name = atom_getsym(atoms);
    // An engine that is already listed isn't added twice, so the same message may come again.
    if (std::any_of(names.begin(), names.end(),
                    [=](const atom& each) { return atom_getsym(&each) == name; }))
        return;
    // Leaves room for the new engine within the limit of 32. Of 40 names the first 31 stay and the
    // new one is the 32nd; 5 names stay as they are and become 6.
    names.resize(std::min(names.size(), most_engines - 1));
    names.push_back(*atoms);
    object_attr_attr_setvalueof(x, preference, "enumvals"_sym, (long)names.size(), names.data());
}

// The selector is also the key of the preference: "glengine foo" stores foo under glengine. Only
// the preference changes here.
static void zub_setengine(void*, symbol* selector, long count, atom* atoms) {
    if (count > 0 && atoms->type == ATYPE_SYM)
        preferences_setsym(selector->name, atoms->value.as_sym);
}

static void zub_getglengine(void*, symbol* receiver) {
    symbol* const engine = preferences_getsym("glengine");
    // The answer is a message whose selector is the engine's name, without arguments, sent to the
    // object bound to the receiver's symbol. If no object is bound or no engine is stored, there
    // is no answer.
    if (receiver->thing && engine)
        object_method_typed(receiver->thing, engine, 0, nullptr, nullptr);
}

std::span<const command> documentation_commands() {
    // Several selectors lead to one function, which tells them apart by the selector it gets.
    // Renaming a row can thus change what its function does, as in zub_document and zub_setengine.
    static const command rows[] = {
        {"about", (method)on_mainthread<zub_about>, {ATYPE_GIMME}},
        {"preferences", (method)on_mainthread<zub_preferences>, {ATYPE_GIMME}},
        {"defaults", (method)on_mainthread<zub_defaults>, {ATYPE_GIMME}},
        {"showunibrowser", (method)on_mainthread<zub_showunibrowser>, {ATYPE_GIMME}},
        {"openunibrowser", (method)on_mainthread<zub_showunibrowser>, {ATYPE_GIMME}},
        {"showdoc", (method)on_mainthread<zub_showdoc>, {ATYPE_GIMME}},
        {"opendoc", (method)on_mainthread<zub_showdoc>, {ATYPE_GIMME}},
        {"openweb", (method)on_mainthread<zub_openweb>, {ATYPE_GIMME}},
        {"docintro", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"docnew", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"docrondo", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"shortcuts", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"keycommands", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"zubindex", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"kwtindex", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        {"vblindex", (method)on_mainthread<zub_document>, {ATYPE_GIMME}},
        // The maker has no pages in the web yet.
        {"doctesting", (method)ignore_command, {ATYPE_GIMME}},
        {"supportpage", (method)ignore_command, {ATYPE_GIMME}},
        {"communitypage", (method)ignore_command, {ATYPE_GIMME}},
        {"checkforupdates", (method)ignore_command, {ATYPE_GIMME}},
        {"startuptour", (method)on_mainthread<zub_tour>, {ATYPE_GIMME}},
        {"forcestartuptour", (method)on_mainthread<zub_tour>, {ATYPE_GIMME}},
        {"showtour", (method)on_mainthread<zub_showtour>, {ATYPE_SYM}},
        {"openlesson", (method)on_mainthread<zub_openlesson>, {ATYPE_GIMME}},
        {"resumelesson", (method)on_mainthread<zub_resumelesson>, {ATYPE_GIMME}},
        {"reference", (method)on_mainthread<zub_reference>, {ATYPE_GIMME}},
        {"openhelp", (method)zub_openhelp, {ATYPE_SYM, ATYPE_DEFSYM}},
        {"installvideoengine", (method)on_mainthread<zub_installengine>, {ATYPE_GIMME}},
        {"installglengine", (method)on_mainthread<zub_installengine>, {ATYPE_GIMME}},
        {"glengine", (method)on_mainthread<zub_setengine>, {ATYPE_GIMME}},
        {"defaultglcontext", (method)on_mainthread<zub_setengine>, {ATYPE_GIMME}},
        {"getglengine", (method)zub_getglengine, {ATYPE_SYM}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
