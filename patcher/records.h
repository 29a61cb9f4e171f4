// Records that subsystems hang on a patcher, so that its own record needn't know them: whoever adds
// a field there recompiles a seventh of the program. Main thread.
//
//     struct lessonstate {
//         long step = 0;
//     };
//     record_of<lessonstate>(patcher).step = 2; // made when it is first written
//     if (peek_record<lessonstate>(patcher).step) // the values of a new one while there is none
//
// They go with the patcher, after its boxes.
#pragma once

#include <memory>

struct _jpatcher;

// The place of a kind, which the address stands for. Null when there is none and `make` is false.
std::shared_ptr<void>* patcher_recordplace(const _jpatcher* x, const void* kind, bool make);

template <class Record> inline constexpr char record_kind = 0;

template <class Record> Record& record_of(_jpatcher* x) {
    std::shared_ptr<void>& place = *patcher_recordplace(x, &record_kind<Record>, true);
    if (!place)
        place = std::make_shared<Record>();
    return *static_cast<Record*>(place.get());
}

template <class Record> const Record& peek_record(const _jpatcher* x) {
    static const Record empty;
    const std::shared_ptr<void>* const place = patcher_recordplace(x, &record_kind<Record>, false);
    return place && *place ? *static_cast<const Record*>(place->get()) : empty;
}
