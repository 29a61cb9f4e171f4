// The log of unsaved edits, from which they come back after a crash. Each document with unsaved
// edits has a file of its own: a row of JSON records. The first says what the others build on,
//
//     {"of" : {"file" : "...", "size" : 2048, "time" : 1700000000, "part" : 5}}
//                                                                  the document's file, or
//     {"patcher" : {...}, "of" : {...}}                            all of it, as it would be saved,
//
// with "clean" in "of" while nobody would be asked to save it. Each of the others is what happened
// next, in the document or in a patcher inside it, which "in" leads to by the ids of the boxes
// around it, with "::" between them:
//
//     {"in" : "obj-3", "steps" : {...}}    what could be undone and redone already
//     {"do" : {...}}                       a step was done
//     {"again" : {...}}                    ... which goes on with the last one and takes its place
//     {"undo" : 1}   {"redo" : 1}          the last one was; a step of before the log is told whole
//     {"box" : {...}}                      an object's contents changed without a step
//     {"value" : {...}}                    ... by itself, as a slider moves: without a star
//     {"settings" : {...}}                 ... or those of the patcher
//     {"did" : {...}}                      scripts made or removed something: a step without undo
//     {"saving" : {"size" : 2048, ...}}    the file, still this one, is about to be replaced
//     {"notsaved" : 1}                     ... which failed
//     {"builton" : {"text" : "..."}}       that file, as somebody may replace it after a crash
//
// In this order they lead to the same patcher again, whatever was cut, packed or undone in between.
//
// Main thread. A text is made once, soon after the edit, and written on another thread.
#pragma once

#include "files/paths/filestamp.h"
#include "kernel/object/owned.h"
#include "zub/jpatcher.h"
#include "zub/path.h"

#include <atomic>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

struct jpatchercontroller;
struct undoable_command;
struct undomanager;

// Whether edits in it are worth a log, as in a patcher with a file or a window of its own. Those of
// which the program makes its own windows aren't.
bool editorlog_covers(const _jpatcher* x);
// A step begins, which may build on what scripts did.
void editorlog_willedit(const jpatchercontroller* x);
// A step was added to the undo stack.
void editorlog_done(jpatchercontroller* x, undoable_command* command);
// False when the log builds on what a part of the step did: doing all of it would do that twice.
bool editorlog_maycontinue(const jpatchercontroller* x, const undoable_command* command);
// Undo or redo is about to run it, which may change it.
void editorlog_willrun(jpatchercontroller* x, undoable_command* command, bool undo);
// A step that was to be continued is undone and dropped.
void editorlog_dropped(jpatchercontroller* x, undoable_command* command);
// A step is about to go, or others change what it holds: the log tells of it as it was.
void editorlog_willchange(undoable_command* command);
// While the edits that a log tells are done again.
bool editorlog_isread();
class ReadingLog {
public:
    explicit ReadingLog(jpatchercontroller* x); // of the document
    ~ReadingLog();
    ReadingLog(const ReadingLog&) = delete;

    explicit operator bool() const { return log; } // false when none is wanted
    void holds(const undomanager* x) const;        // all steps that can be undone or redone
    void holdsFile() const;                        // on which they build
    void keep() const;                             // it is needed though nobody is asked to save
    bool isKept() const;

private:
    struct EditorLog *log, *const before;
};
// ... and one of them brings the boxes along that it removes, as they were when it was done.
bool editorlog_tellsboxes();
bool editorlog_tellscontents(); // of objects: newer than what their file brought

// What an object keeps in the patcher's file is no longer the same. Null: nobody knows which one.
void editorlog_contentschanged(jpatchercontroller* x, _jbox* box);
// ... by itself, as a slider that moves: nobody is asked. Null: the patcher's settings.
void editorlog_valuechanged(jpatchercontroller* x, const _jbox* box);
// ... which neither a box nor the settings hold, as snapshots.
void editorlog_documentchanged(_jpatcher* x);
// Somebody types into the box. Once that ends, a step tells of it.
void editorlog_typed(const jpatchercontroller* x, const _jbox* box);

// Looks for such boxes in the open documents: for some milliseconds, or at all of them.
void editorlog_survey(bool all);
// Also at this one: its contents are large, so nobody does while it doesn't tell of a change.
void editorlog_lookat(const _jbox* box);
void editorlog_redrawn(const _jbox* box);                  // it may show another value
void editorlog_stepchangedmany(const _jpatcher* document); // which the step tells
void editorlog_surveyanew(const _jpatcher* document);      // it was saved
bool editorlog_valuesdiffer(const _jpatcher* document);    // ... since, as far as anybody looked
extern std::atomic<bool> g_boxes_redrawn; // any thread sets it; else there is nothing to look for
// Whether a step has begun: what it has done so far would be written, and then done again.
bool editorlog_isamidstep(_jpatcher* document);

// A box or cord has come, is about to go, or lies or looks in another way. What no step tells of is
// logged as it is then.
void editorlog_boxlinked(_jpatcher* x, const _jbox* box);
void editorlog_cordlinked(_jpatcher* x, const struct _jpatchline* line);
// A script works, although a gesture may have begun a step.
class Scripted {
public:
    Scripted();
    ~Scripted();
    Scripted(const Scripted&) = delete;

private:
    const bool outer;
};

void editorlog_filechanged(_jpatcher* document); // once it is gone, the log has to do without it
void editorlog_willsave(_jpatcher* document);
void editorlog_notsaved(_jpatcher* document);
void editorlog_saved(_jpatcher* document);
// What a document says after a crash, until it is saved.
inline constexpr char restored_notice[] =
    "Unsaved changes were restored! \"Undo\" takes them back.";
// Its edits don't count any more, but no file holds them.
void editorlog_disregarded(_jpatcher* document);
// Whether it has edits that somebody made, not only what objects changed by themselves.
bool editorlog_hasedits(_jpatcher* document);

// Hands what waits to the thread that writes.
void editorlog_writewaiting();
// All of it, whatever it costs, and waits for the disk.
void editorlog_writeall();
// Why there is no folder for the logs, as a code, although they are wanted; or 0.
extern long g_editorlogs_failure;
// What users read while unsaved work can't be written, with the code of the failure.
std::string editorlog_warning(long code);
// How many documents have edits that couldn't be written, and the code of one failure.
long editorlog_failures(long* code);

// While a document comes back, steps may make a patcher in it anew that has a log of its own: the
// next one reads that, too. Then the logs go that no patcher has taken.
class SparedLogs {
public:
    SparedLogs();
    ~SparedLogs();
    SparedLogs(const SparedLogs&) = delete;

private:
    const bool outer;
};

// A document goes, and its log with it.
void editorlog_forget(jpatchercontroller* x);
// The logs stay when their documents are closed from now on: the program has to end.
void editorlog_keep();

// The patcher that a log holds whole, as a file does: the caller's. Null when it builds on a file,
// or a file was saved since.
_dictionary* editorlog_whole(const char* name);
// The file on which the edits of a log build, as it was.
FileStamp editorlog_file(const char* name);
// ... and what it held: the caller's. Null when the log doesn't tell, as those of older programs.
_dictionary* editorlog_builton(const char* name);
// Which folder was searched for the files that the document uses, by the first record; or 0.
t_pathid editorlog_folder(_dictionary* first);
// What a list of open patchers would say of a log that none names: the caller's. Null when nothing
// can be made of it.
_dictionary* editorlog_record(const char* name);
// All names and texts behind the first record of a log.
void editorlog_addwords(const char* name, std::unordered_set<std::string>& words);

// A box, as its log would tell what it holds; and the same given back to it, which the log of its
// document knows. False when nothing differed.
Owned<_dictionary> editorlog_recordofbox(_jbox* box);
bool editorlog_bringback(_jpatcher* x, _dictionary* boxes);
// The boxes of a document that may change without a step, by the ids of their patchers and theirs.
std::vector<std::pair<symbol*, symbol*>> editorlog_boxes(_jpatcher* document);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
