#include "kernel/object/symbol_literal.h"
#include "packages/projects/records.h"
#include "tests/patcher/support/patcher.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"

class DeviceProjects : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        project_init();
    }
};

TEST_F(DeviceProjects, LiveInThePatcherOfTheDevice) {
    _jpatcher* const patcher = new_patcher();
    object_obex_storelong(patcher, "##kdev##"_sym, 1);
    _project* const x = project_newfromdevicepatcher("swell.kdev", patcher);
    ASSERT_TRUE(x);
    EXPECT_TRUE(project_is_device(x));
    EXPECT_EQ(object_attr_getobj(patcher, "project"_sym), x);
    dataspec* item = nullptr;
    EXPECT_EQ(project_itemname_is_unique(x, "swell.kdev", &item), 0);
    char name[PATH_NAME_SIZE];
    project_getprojectfoldername(x, name);
    EXPECT_STREQ(name, "swell Project");
    _dictionary* const d = project_serialize(x);
    EXPECT_FALSE(dictionary_hasentry(d, "name"_sym));
    object_free(d);
    object_free(patcher); // with its project
}

TEST_F(DeviceProjects, ComeOutOfTheFileOfTheDevice) {
    _hashtab* const prototype = hashtab_new(0);
    hashtab_storelong(prototype, "###pluginvol###"_sym, path_tempfolder());
    hashtab_storesym(prototype, "###pluginfilename###"_sym, "swell.kdev"_sym);
    jpatcher_setnextobexprototype(prototype);
    _jpatcher* const patcher = new_patcher(
        R"({"project": {"browsertext": "Long waves", "kdevtype": 1633771873, "readonly": 0}})");
    jpatcher_setnextobexprototype(nullptr);
    auto* const x = (_project*)object_attr_getobj(patcher, "project"_sym);
    ASSERT_TRUE(x);
    EXPECT_STREQ(x->browsertext->name, "Long waves");
    EXPECT_EQ(object_attr_getlong(x, "kdevtype"_sym), 1);
    EXPECT_STREQ(x->name->name, "swell.kdev");
    object_free(prototype);
}
