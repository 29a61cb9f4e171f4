// Device files that are made and tried by messages to the application.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "platform/desktop.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/path.h"

using namespace std::string_literals;

namespace {

class DeviceCommands : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        m_obj_init(); // which makes "zub"
        fileformat_init();
        // Counts how often a message falls back to asking for a file, and answers like a user who
        // cancels. No dialog opens, so the counter is the sign that a name was missing or not
        // found.
        g_desktop.getfile = [](char*, short*, uint32_t*, const uint32_t*, long, short, const char*,
                               const char*) {
            ++s_asked;
            return -1L;
        };
        s_asked = 0;
        write("synth.zubpat", "{}");
        // Names without a folder, such as "synth.zubpat" in the messages, are looked for here.
        // TearDown puts the usual default back.
        path_setdefault(id(), 0);
    }
    void TearDown() override {
        path_restoredefault(path_getapppath());
        ViewTest::TearDown();
    }
    static void send(const std::string& message) {
        object_method_parse("zub"_sym->thing, nullptr, message.c_str(), nullptr);
    }

    static int s_asked;
    const KeptDesktop desktop;
};

int DeviceCommands::s_asked;

} // namespace

TEST_F(DeviceCommands, MakeADeviceBesideThePatcher) {
    const std::string folder = std::to_string(id());
    // The head is one letter four times: the first of the word given, or "a" if there is none or a
    // number stands there. In the file a chunk is a tag, its length in four bytes with the lowest
    // first, and the data: "ptch", 2, "{}". A last word adds "anno" with length 2, for "x" and its
    // zero. The suffix s keeps those zeros, at which a plain literal would end.
    const struct {
        std::string message, head;
    } cases[] = {
        {"makekdev m synth.zubpat", "mmmm"},
        {"makekdev synth.zubpat", "aaaa"},
        {"makekdev instrument synth.zubpat", "iiii"},
        {"makekdev 5 synth.zubpat", "aaaa"},
        {"makekdev i synth.zubpat " + folder + " x", "iiiianno\2\0\0\0x\0"s},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.message);
        send(each.message);
        EXPECT_EQ(read("synth.kdev"), "ampf\4\0\0\0"s + each.head + "ptch\2\0\0\0{}"s);
    }
    // A device isn't wrapped again.
    send("makekdev a synth.kdev " + folder);
    // The file had "iiii" and an "anno" chunk from the last case. Now the letters are new, the
    // note is gone, and "ptch" holds the patcher itself and not the old device.
    EXPECT_EQ(read("synth.kdev"), "ampf\4\0\0\0aaaaptch\2\0\0\0{}"s);
    EXPECT_EQ(s_asked, 0);
    // Nothing, a type without a file, a file that isn't there, and no device to open: four
    // questions, and since they are cancelled, no new file.
    for (const char* message : {"makekdev", "makekdev m", "makekdev gone.zubpat", "openkdev"})
        send(message);
    EXPECT_EQ(s_asked, 4);
    EXPECT_EQ(listing(), "synth.kdev synth.zubpat");
}

TEST_F(DeviceCommands, TryADevice) {
    if (!runs_on_display())
        return;
    write("synth.zubpat", R"({"patcher": {}})");
    send("makekdev synth.zubpat");
    send("openkdev synth.kdev");
    void* opened = nullptr;
    // The device opens under a title that isn't its file's name, so the patcher is searched for by
    // "testdevice".
    patcher_eachdo((method) +
                       [](void* patcher, void** found) {
                           if (jpatcher_get_windowtitle((_jpatcher*)patcher, nullptr) ==
                               "testdevice"_sym)
                               *found = patcher;
                       },
                   &opened);
    ASSERT_TRUE(opened) << posted();
    EXPECT_TRUE(jpatcher_get_firstview(opened));
    object_free(opened);
    EXPECT_EQ(s_asked, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
