// The menu commands of text editor windows, and finding. An owner may take any command over.
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/clipboard.h"
#include "ui/editors/jed_record.h"
#include "ui/windows/ownercommands.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/typedmess.h"
#include "zub/window.h"

using Position = juce::CodeDocument::Position;

// --- Finding

static void show_match(jed* x, int start, int length) {
    // The region runs from the start of the match to its end, so the caret comes to rest behind
    // the last letter found. Both searches count on that: find_next goes on from there, and
    // find_previous steps back over it.
    JedCodeEditorComponent& editor = code_editor(x);
    const juce::CodeDocument& document = editor.getDocument();
    editor.selectRegion(Position(document, start), Position(document, start + length));
    editor.grabKeyboardFocus();
}

// Searches from the caret to the end, ignoring case, and then once more from the top. In "ab ab"
// with the caret at 2, "ab" is found at 3; with the caret at 5 nothing follows, so the second
// search finds the one at 0.
static void find_next(jed* x) {
    const juce::String wanted = x->frame->getFindBar().getFindText();
    const juce::String text = text_editor(x).getDocument().getAllContent();
    int found = text.indexOfIgnoreCase(code_editor(x).getCaretPosition(), wanted);
    if (found < 0)
        found = text.indexOfIgnoreCase(wanted);
    // An empty search text selects nothing, and without a match the selection stays as it is.
    if (found >= 0 && wanted.isNotEmpty())
        show_match(x, found, wanted.length());
}

// What was found last ends at the caret.
static void find_previous(jed* x) {
    const juce::String wanted = x->frame->getFindBar().getFindText();
    const juce::String text = text_editor(x).getDocument().getAllContent();
    const int caret = code_editor(x).getCaretPosition();
    // Cutting the text one letter before the caret keeps the current match from being found again.
    // In "ab ab" with the caret at 5, "ab a" is searched and gives 0; with the caret at 2, only
    // "a" is left, so the search wraps round to the match at 3. The max covers a caret at 0.
    int found = text.substring(0, std::max(0, caret - 1)).lastIndexOfIgnoreCase(wanted);
    if (found < 0)
        found = text.lastIndexOfIgnoreCase(wanted);
    if (found >= 0 && wanted.isNotEmpty())
        show_match(x, found, wanted.length());
}

static void show_findbar(jed* x, bool on) {
    FindComponent& bar = x->frame->getFindBar();
    // Hiding a bar that was not shown must not pull the keyboard focus into the text, so its
    // earlier state is kept before it changes.
    const bool was = bar.isVisible();
    bar.setVisible(on);
    x->frame->resized();
    if (on)
        bar.activateFind(true);
    else if (was)
        code_editor(x).grabKeyboardFocus();
}

static void find(jed* x) {
    show_findbar(x, true);
}

// The next Return is meant for the bar, too: in the text it would replace what was found.
static void findreturnkeypressed(jed* x) {
    find_next(x);
    x->frame->getFindBar().activateFind(true);
}

static void finddoneclicked(jed* x) {
    show_findbar(x, false);
}

// Accepts the messages of the find bar that have no effect in this window.
static void do_nothing(jed*) {
}

// --- Editing

static void cut(jed* x) {
    code_editor(x).cutToClipboard();
}

static void copy(jed* x) {
    code_editor(x).copyToClipboard();
}

static void paste(jed* x) {
    code_editor(x).handlePaste();
}

static void clear(jed* x) {
    // Inserting nothing replaces the selection with nothing. The transactions on both sides make
    // the deletion one undo step, apart from what was typed before and after it.
    text_editor(x).getDocument().newTransaction();
    code_editor(x).insertTextAtCaret({});
    text_editor(x).getDocument().newTransaction();
}

static void select_all(jed* x) {
    code_editor(x).selectAll();
}

static void undo(jed* x) {
    code_editor(x).undo();
}

static void redo(jed* x) {
    code_editor(x).redo();
}

static long has_selection(jed* x) {
    return code_editor(x).isHighlightActive();
}

static long can_paste(jed*) {
    return (jclipboard_datatypes() & (CLIPBOARD_TEXT | CLIPBOARD_DICTIONARY)) != 0;
}

static long can_undo(jed* x) {
    return text_editor(x).getDocument().getUndoManager().canUndo();
}

static long can_redo(jed* x) {
    return text_editor(x).getDocument().getUndoManager().canRedo();
}

static long always(jed*) {
    return 1;
}

// --- The window

template <symbol_text message> static void tell_window(jed* x) {
    // The message is a template argument because the function pointers in Command take only the
    // window: each message gets a function of its own.
    object_method(x->window, operator""_sym<message>());
}

static long has_file(jed* x) {
    return object_method(x->window, "externaleditor_enabled"_sym) != nullptr;
}

// --- All commands

namespace {
struct Command {
    const char* name;
    void (*run)(jed*);
    long (*enabled)(jed*);
};
} // namespace

// A row is all that a command needs: jed_addcommands registers each name, and run and is_enabled
// look their row up by it. The names have to differ, since the first match wins.
static const Command s_commands[] = {
    {"cut", cut, has_selection},
    {"copy", copy, has_selection},
    {"paste", paste, can_paste},
    {"clr", clear, has_selection},
    {"selectall", select_all, always},
    {"showinfinder", tell_window<"showinfinder">, has_file},
    {"openexternaleditor", jed_openexternaleditor, has_file},
    {"windsave", tell_window<"save">, always},
    {"windsaveas", tell_window<"saveas">, always},
    {"undo", undo, can_undo},
    {"redo", redo, can_redo},
    {"find", find, always},
    {"findnext", find_next, always},
    {"findprev", find_previous, always},
};

static const Command& find_command(const symbol* name) {
    // There is no test for the end of the table, so the name must be one of its rows; run and
    // is_enabled are registered for just these names. Equal names are the same symbol, so
    // comparing pointers is enough.
    return *std::find_if(std::begin(s_commands), std::end(s_commands),
                         [=](const Command& each) { return gensym(each.name) == name; });
}

static long run(jed* x, symbol* name, long, atom*, atom*) {
    find_command(name).run(x);
    return KERR_NONE;
}

static long is_enabled(jed* x, symbol* name) {
    return find_command(name).enabled(x);
}

static bool handled_by_owner(jed* x, symbol* name, long count, atom* atoms) {
    if (!x->owner || !object_mess(x->owner, name))
        return false;
    // The owner has handled the command only when the call succeeds and answers with a whole
    // number other than 0. The answer starts as 0, so an owner that leaves it alone lets the
    // editor carry on with its own command.
    atom answer;
    atom_setlong(&answer, 0);
    return !object_method_typed(x->owner, name, count, atoms, &answer) &&
           answer.type == ATYPE_LONG && atom_getlong(&answer) != 0;
}

// What the command does belongs to the owner's patcher.
static long jed_command(jed* x, symbol* name, long count, atom* atoms, atom* result) {
    void* const patcher = patcher_around(x->owner);
    if (patcher)
        eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr,
                           jpatcher_get_toppatcher(patcher));
    // The owner may close this window while it handles the command. From here on x may be used
    // only if eventcontext_unwatch says that it still exists.
    eventcontext_watch(x);
    const bool handled = handled_by_owner(x, name, count, atoms);
    // The unwatch stands first in the condition so that it runs in either case and ends the watch
    // begun above.
    if (eventcontext_unwatch() && !handled)
        object_handlecommand(x, name, count, atoms, result);
    // Tests the local patcher and not x, which may be gone by now; the context has to end exactly
    // when one was begun.
    if (patcher)
        eventcontext_end();
    if (result)
        atom_setlong(result, 1);
    return KERR_NONE;
}

static long updatecommand(jed* x, symbol* name, long* handled) {
    return commandenabled_withowner(x, x->owner, name, handled);
}

void jed_addcommands(zubclass* c) {
    // All commands share these three functions, which tell them apart by the name they are called
    // with.
    for (const Command& each : s_commands)
        class_addcommand(c, (method)run, (method)is_enabled, (method)jed_command, each.name);
    const messagerow messages[] = {
        {"updatecommand", (method)updatecommand},
        {"findnextclicked", (method)find_next},
        {"findprevclicked", (method)find_previous},
        {"findreturnkeypressed", (method)findreturnkeypressed},
        {"finddoneclicked", (method)finddoneclicked},
        {"findselectallclicked", (method)do_nothing},
        {"findtextchanged", (method)do_nothing},
        {"findresults1clicked", (method)do_nothing},
        {"findresults2clicked", (method)do_nothing},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
