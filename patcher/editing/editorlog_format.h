// The records of the log (see editorlog.h), their texts, and how they are read. Steps of undo have
// the same records there as in a patcher's "undo".
//
// Main thread, but for the calls of a LogText.
#pragma once

#include "files/paths/filestamp.h"
#include "kernel/object/owned.h"

#include <functional>
#include <string>
#include <string_view>

struct _dictionary;
struct _jbox;
struct undoable_command;
struct undomanager;

// Makes a text, on the thread that writes it.
using LogText = std::function<std::string()>;
LogText made_text(std::string text);

std::string text_of_record(_dictionary* record); // the caller's; null gives no text
// What a control tells of its value, as a copy of it would have it, or as a saved file does: that
// doesn't keep what came to it while its patcher began.
std::string text_of_value(_jbox* box, bool saved);
// What happened in the patcher that `in` leads to, with a record that becomes part of it, or null.
std::string text_of_event(const std::string& in, const char* what, _dictionary* told);
// ... a step, as it is now.
LogText text_of_step(const std::string& in, const char* what, const undoable_command* x);
// ... all those that are wanted, which may be none: then there is no text.
std::string text_of_steps(const std::string& in, const undomanager* x,
                          const std::function<bool(undoable_command*)>& wanted);

void append_stamp(_dictionary* record, const FileStamp& stamp);
FileStamp stamp_in(_dictionary* d, symbol* key);

using LogRecord = Owned<_dictionary>;

// Reads the records of a log one after the other.
class LogReader {
public:
    explicit LogReader(const std::string& place);
    // Null behind the last one that is whole: the program may have ended while it wrote.
    LogRecord next();
    size_t getPosition() const { return position; } // behind the last one that was read
    std::string_view getRest() const { return std::string_view(text).substr(position); }

private:
    std::string text;
    size_t position = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
