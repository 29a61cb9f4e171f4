// Patchers that new ones begin with.
#include "files/replacetext.h"
#include "patcher/defaults/templates.h"
#include "tests/view/support/view.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;

using Templates = ViewTest;

// Of someone who never had a folder for the program's things.
TEST_F(Templates, AreSavedForTheUserAndOfferedAtOnce) {
    const fs::path documents = fs::path(getenv("HOME")) / "Documents";
    fs::remove_all(documents);
    fs::create_directories(documents);

    _jpatcher* const patcher = new_patcher();
    new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 50, 20]})");
    templates_savepatcher(patcher, gensym("sketch"), 0);
    replace_textfile_finish();

    long count = 0;
    symbol** names = nullptr;
    templates_getfilenames(&count, &names);
    EXPECT_EQ(std::count(names, names + count, gensym("sketch")), 1);
    sysmem_freeptr(names);
    auto* const made = (_jpatcher*)templates_load(gensym("sketch"));
    ASSERT_TRUE(made);
    EXPECT_TRUE(jpatcher_get_firstobject(made));
    object_free(made);
    fs::remove_all(documents);
}
