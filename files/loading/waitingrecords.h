// What is read from a patcher file or the clipboard for one patcher alone. The boxes and cords of a
// large one stay text until the patcher makes them. Main thread.
#pragma once

#include "kernel/codecs/jsonlists.h"

#include <functional>

struct _dictionary;

class WaitingRecords {
public:
    WaitingRecords();
    ~WaitingRecords();
    WaitingRecords(const WaitingRecords&) = delete;

    // Takes them out of the text, where they stand in the object under the key `outer`, or in the
    // outermost one. Returns what is left. Or nothing: then it is to be read as a whole, as most
    // files are. The text has to stay.
    std::string take(std::string_view text, std::string_view outer);
    void belongTo(const _dictionary* patcher) { owner = patcher; }

    // Nobody else has this dictionary: each of its records may go when its box is there. Those of
    // 10,000 boxes take more memory than the boxes.
    static bool mayGo(const _dictionary* patcher) { return of(patcher); }

    // Calls use(record) for those under a key of this dictionary. Each goes soon after.
    static void each(const _dictionary* patcher, std::string_view key,
                     const std::function<void(_dictionary*)>& use);

    // The ids of the boxes that are to come, in their order.
    static std::vector<std::string> ids(const _dictionary* patcher);

private:
    static const WaitingRecords* of(const _dictionary* patcher); // or null

    WaitingRecords* const outer; // of the file that asked for this one
    const _dictionary* owner = nullptr;
    std::vector<jsonlist> lists;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
