#include "patcher/records.h"

#include "patcher/functions.h"
#include "patcher/patcher.h"

#include <deque>
#include <utility>

// Few, so a search is as fast as a table. Records stay where they are while others come.
struct patcherrecords {
    std::deque<std::pair<const void*, std::shared_ptr<void>>> all;
};

std::shared_ptr<void>* patcher_recordplace(const _jpatcher* x, const void* kind, bool make) {
    if (x->records)
        for (auto& [itskind, record] : x->records->all)
            if (itskind == kind)
                return &record;
    if (!make)
        return nullptr;
    if (!x->records)
        const_cast<_jpatcher*>(x)->records = new patcherrecords;
    return &x->records->all.emplace_back(kind, nullptr).second;
}

void patcher_freerecords(_jpatcher* x) {
    delete std::exchange(x->records, nullptr);
}
