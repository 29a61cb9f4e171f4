// Projects that live in devices, and projects that become one.
#include "kernel/object/symbol_literal.h"
#include "packages/archive.h"
#include "packages/collective.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherproject.h"
#include "platform/desktop.h"
#include "tests/packages/reportingpatchers.h"
#include "tests/support/keptdesktop.h"
#include "zub/attr.h"
#include "zub/devicefile.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

// Static because the save dialog below captures nothing and so can't be handed the value. It lasts
// from one test to the next, which is why SetUp sets it each time.
static t_pathid s_target; // where the user saves; 0 to cancel

// Tests start with a save dialog that answers at once with the proposed name and s_target as the
// folder. project() writes a whole project to disk and opens it, so that a test can export it and
// compare the bytes of the resulting file.
class DeviceProjects : public ReportingPatchers {
protected:
    void SetUp() override {
        ReportingPatchers::SetUp();
        start_packages();
        project_setdefaultpath(id("home"), 1);
        g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long,
                                short, const char* proposed, const char*, const char*, long) {
            strncpy_zero(name, proposed, FILE_NAME_SIZE);
            *path = s_target;
            *type = 0x6b646576;
            return s_target ? 0L : -1L;
        };
        s_target = id("devices");
        posted();
    }
    void TearDown() override {
        project_free_open();
        project_clean_defaultpath(1);
        ReportingPatchers::TearDown();
    }

    // With a patcher that opens with it for each name.
    _project* project(std::initializer_list<const char*> toplevel, const char* more = "") const {
        // The box text "adder" in each patcher below names this file, but the project's contents
        // don't list it. It can get into a device only as something a patcher needs.
        write("song/patchers/adder.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
        write("song/data/words.txt", "la");
        std::string items;
        for (const char* name : toplevel) {
            write(std::string("song/patchers/") + name, R"({"patcher": {"fileversion": 1,
                "boxes": [{"box": {"zubclass": "newobj", "id": "o", "text": "adder"}}]}})");
            items += std::string(items.empty() ? "" : ", ") + '"' + name +
                     R"(": {"kind": "patcher", "local": 1, "toplevel": 1})";
        }
        // The text in more lands after the brace that closes contents, so it has to begin with a
        // comma, as in , "browsertext": "Waves".
        write("song/song.zubproj",
              R"({"name": "song", "readonly": 0, "contents": {"patchers": {)" + items +
                  R"(}, "data": {"words.txt": {"kind": "textfile", "local": 1}}})" + more + "}");
        return (_project*)object_new("nobox"_sym, "project"_sym, "song"_sym, (long)id("song"),
                                     (long)PROJECT_NOAUTOOPEN);
    }

    const KeptDesktop desktop;
};

TEST_F(DeviceProjects, LiveInThePatcherOfTheDevice) {
    _jpatcher* const patcher = new_patcher();
    object_obex_storelong(patcher, "##kdev##"_sym, 0); // that it is there is enough
    _project* const x = project_newfromdevicepatcher("swell.kdev", patcher);
    ASSERT_TRUE(x);
    EXPECT_TRUE(project_is_device(x));
    EXPECT_EQ(object_attr_getobj(patcher, "project"_sym), x);
    EXPECT_EQ(jpatcher_getfiletype(patcher), "kdev"_sym);
    dataspec* item = nullptr;
    EXPECT_EQ(project_itemname_is_unique(x, "swell.kdev", &item), 0);
    char name[PATH_NAME_SIZE];
    project_getprojectfoldername(x, name);
    EXPECT_STREQ(name, "swell Project");
    // The file's name takes the place of a stored one: the next test reads a project without a
    // name and finds it called swell.kdev.
    _dictionary* const d = project_serialize(x);
    EXPECT_FALSE(dictionary_hasentry(d, "name"_sym));
    object_free(d);
    // The folder of the device is for the program to set.
    atom folder;
    atom_setlong(&folder, 3);
    object_attr_setlong(x, "pluginvol"_sym, 5);
    // As an attribute the number was accepted, but a message of the same name with 3 leaves the 5
    // in place.
    object_method_typed(x, "pluginvol"_sym, 1, &folder, nullptr);
    EXPECT_EQ(x->pluginvol, 5);
    x->pluginvol = 0;
    posted();
    object_free(patcher); // with its project
}

TEST_F(DeviceProjects, ComeOutOfTheFileOfTheDevice) {
    write("devices/words.txt", "la");
    // The kdevtype here differs from the kind passed to devicefile_write, so that the check of
    // x->kdevtype can tell which of the two wins.
    const std::string text = R"({"patcher": {"fileversion": 1, "boxes": [],
        "dependencies": [{"name": "words.txt", "type": "TEXT"}],
        "project": {"browsertext": "Long waves", "kdevtype": 1633771873, "readonly": 0}}})";
    ASSERT_EQ(devicefile_write("swell.kdev", id("devices"), devicefile_kind("m"_sym), "Long waves",
                               text.data(), text.size()),
              0);
    auto* const patcher = (_jpatcher*)fileload("swell.kdev", id("devices"));
    ASSERT_TRUE(patcher) << posted();
    auto* const x = (_project*)patcher_project(patcher);
    ASSERT_TRUE(x);
    EXPECT_STREQ(x->browsertext->name, "Long waves");
    EXPECT_STREQ(x->name->name, "swell.kdev");
    EXPECT_EQ(x->kdevtype, 0x6d6d6d6d); // of the file, not of the project
    EXPECT_EQ(patcher->path, id("devices"));
    EXPECT_STREQ(patcher->name->name, "swell");
    // Loading may leave work in the queue. It gets its turns first, so that the next check also
    // notices a patcher marked as edited late.
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    EXPECT_FALSE(jpatcher_getdirty(patcher));
    object_attr_setchar(x, "showdependencies"_sym, 0); // is kept in its file, too
    EXPECT_TRUE(jpatcher_getdirty(patcher));
    // Saved, it is a device again.
    EXPECT_EQ(jpatcher_saveto(patcher, nullptr, "swell.kdev", id("devices"), 0), 0) << posted();
    // Four letters, a length of 4 in four bytes, lowest first, then the kind: 4 + 4 + 4 = 12. The
    // 12 passed to std::string keeps the zero bytes, at the first of which a plain literal would
    // end.
    EXPECT_EQ(read("devices/swell.kdev").substr(0, 12), std::string("ampf\4\0\0\0mmmm", 12));
    EXPECT_NE(read("devices/swell.kdev").find("Long waves"), std::string::npos);
    object_free(patcher);
    EXPECT_TRUE(fileload("swell.kdev", id("devices"))) << posted();
}

TEST_F(DeviceProjects, BecomeADeviceWithAllTheyHold) {
    _project* x = project({"swell.zubpat"}, R"(, "browsertext": "Waves")");
    ASSERT_TRUE(x) << posted();
    EXPECT_EQ(object_method(x, "exportkdevenable_internal"_sym), (void*)1);
    posted();
    EXPECT_EQ(object_method(x, "exportkdev_internal"_sym), nullptr);
    // project() writes no kdevtype, so the export says which kind it falls back on, and the header
    // checked next has aaaa.
    EXPECT_EQ(posted(), "No Zub for Rondo device type specified in the Project Inspector, "
                        "exporting as Audio Effect\nfreezing device...\nfreeze complete");
    // After the 12 bytes up to the kind comes anno with its own length: 6 counts the five letters
    // of Waves and the zero after them. That makes 12 + 4 + 4 + 6 = 26, and the 27th byte, p,
    // starts what follows.
    EXPECT_EQ(read("devices/song.kdev").substr(0, 27),
              std::string("ampf\4\0\0\0aaaaanno\6\0\0\0Waves\0p", 27));
    EXPECT_EQ(listing("devices"), "song.kdev");
    object_free(x);
    // With the project's folder out of reach under its old path, what the patcher needs has to
    // come out of the device.
    std::filesystem::rename(folder / "song", folder / "away");

    auto* const patcher = (_jpatcher*)fileload("song.kdev", id("devices"));
    ASSERT_TRUE(patcher) << posted();
    EXPECT_TRUE(patcher_collective(patcher));
    // Unpacking happens in these turns: the patcher is a collective right after loading and no
    // longer one when its files lie below home.
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    EXPECT_FALSE(patcher_collective(patcher)) << posted();
    EXPECT_FALSE(jpatcher_getdirty(patcher)); // nobody has edited it
    EXPECT_EQ(listing("home/Zub for Rondo Devices/song Project"), "adder.zubpat words.txt");

    // A snapshot of it, as it is now.
    auto* const own = (_project*)patcher_project(patcher);
    // Written straight to the field, since setting the attribute marks the patcher as edited, as
    // the test above shows, and would spoil the check below.
    own->showdependencies = 0;
    EXPECT_EQ(project_freezedevice_and_ziptofile(own, "then.kdev", id("devices"), "then.zip"), 0)
        << posted();
    EXPECT_FALSE(jpatcher_getdirty(patcher));
    char archive[PATH_NAME_SIZE], target[PATH_NAME_SIZE];
    path_topathname(id("devices"), "then.zip", archive);
    path_topathname(id("devices"), "", target);
    EXPECT_EQ(archive_unzip(archive, target), 0);
    EXPECT_EQ(read("devices/then.kdev").substr(0, 27), read("devices/song.kdev").substr(0, 27));
    sysmem_handle data = nullptr;
    EXPECT_EQ(loader_loadkdev_tohandle("then.kdev", id("devices"), &data), 0);
    if (data)
        sysmem_freehandle(data);
    object_free(patcher);
    posted();
}

// Unlike patchers, devices close while files move. They themselves stay in their places.
TEST_F(DeviceProjects, OpenAgainOnceFilesAreCollected) {
    const std::string text = R"({"patcher": {"fileversion": 1, "boxes": [],
        "project": {"kdevtype": 1633771873, "readonly": 0}}})";
    id("song/old place");
    ASSERT_EQ(devicefile_write("two words.kdev", id("song/old place"), devicefile_kind("m"_sym), "",
                               text.data(), text.size()),
              0);
    _project* const x = project({"main.zubpat"});
    ASSERT_TRUE(x);
    dataspec* item = nullptr;
    project_add_file(x, "two words.kdev", id("song/old place"), nullptr, &item);
    ASSERT_TRUE(item);
    // The device has to be open before files are collected, or there would be nothing to close and
    // open again.
    project_open_dataspec_vis(x, item, 0);
    ASSERT_TRUE(item->document) << posted();
    project_consolidate(x, 1, 0);
    for (int i = 0; i < 20; ++i)
        sched_dequeue();
    EXPECT_EQ(project_itemname_is_unique(x, "two words.kdev", &item), 0);
    ASSERT_TRUE(item->document) << posted();
    EXPECT_EQ(((_jpatcher*)item->document)->path, id("song/old place"));
    // main.zubpat was not opened, so 1 stands for the device alone and shows that closing and
    // opening again were counted evenly.
    EXPECT_EQ(x->openitemcount, 1);
    object_free(x);
    posted();
}

TEST_F(DeviceProjects, NeedOneToplevelPatcherToBecomeADevice) {
    for (const auto& names : {std::initializer_list<const char*>{}, {"a.zubpat", "b.zubpat"}}) {
        _project* const x = project(names);
        posted();
        EXPECT_EQ(object_method(x, "exportkdevenable_internal"_sym), nullptr);
        EXPECT_EQ((long)object_method(x, "exportkdev_internal"_sym), -1);
        EXPECT_EQ(posted(), "Project needs to have exactly one top-level patcher.");
        object_free(x);
    }
    _project* const x = project({"swell.zubpat"});
    s_target = 0; // cancelled
    // Null also follows a successful export, so only the empty folder shows that nothing was
    // written.
    EXPECT_EQ(object_method(x, "exportkdev_internal"_sym), nullptr);
    EXPECT_EQ(listing("devices"), "");
    object_free(x);
    posted();
}

TEST_F(DeviceProjects, NeedTheirPatcherUntilAFileIsChosen) {
    _project* const x = project({"swell.zubpat"});
    posted();
    // This dialog succeeds, but frees the patcher being exported before it returns. The export
    // therefore has to find out after the dialog, not only before it, whether the patcher is still
    // there.
    g_desktop.savefile = [](char* name, short* path, uint32_t* type, const uint32_t*, long, short,
                            const char* proposed, const char*, const char*, long) {
        jpatcher_each([](_jpatcher* each) { // it closes itself
            if (each->filename == "swell.zubpat"_sym)
                object_free(each);
        });
        strncpy_zero(name, proposed, FILE_NAME_SIZE);
        *path = s_target;
        *type = 0x6b646576;
        return 0L;
    };
    EXPECT_EQ(object_method(x, "exportkdev_internal"_sym), nullptr);
    const std::string told = posted();
    EXPECT_NE(told.find("The patcher was closed meanwhile."), told.npos) << told;
    EXPECT_EQ(listing("devices"), "");
    object_free(x);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
