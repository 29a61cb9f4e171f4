#include "tests/view/support/view.h"

#include "kernel/object/symbol_literal.h"
#include "view/BoxComponent.h"
#include "view/PatchlineComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

using PatcherView = ViewTest;

static const char* const some_patcher = R"({"patcher": {
    "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "metro 500",
                 "patching_rect": [40, 30, 70, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "random 100",
                 "patching_rect": [40, 90, 75, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-3", "text": "print verse one",
                 "patching_rect": [140, 150, 100, 22]}},
        {"box": {"zubclass": "newobj", "id": "obj-4", "text": "nosuchthing 3",
                 "patching_rect": [200, 60, 100, 22]}},
        {"box": {"zubclass": "inlet", "id": "obj-5", "patching_rect": [250, 100, 30, 30]}},
        {"box": {"zubclass": "missingui", "id": "obj-6", "patching_rect": [300, 150, 80, 50]}}
    ],
    "lines": [
        {"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}},
        {"patchline": {"source": ["obj-2", 0], "destination": ["obj-3", 0]}},
        {"patchline": {"source": ["obj-5", 0], "destination": ["obj-3", 0]}}
    ]}})";

TEST_F(PatcherView, Pictures) {
    _jpatcher* p = new_patcher(some_patcher);
    _patcherview* view = show(p, 420, 240);
    save(paint(view, 2), "locked.png");
    patcherview_set_locked(view, 0);
    save(paint(view, 2), "unlocked.png");
    save(paint(view, 1), "unlocked1.png");
}
