// Patchers in files of the test. Each has a box "t", which reports the files that the test says,
// and may have an object "o".
#pragma once

#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/collective.h"
#include "packages/packages.h"
#include "packages/project.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/fileusage.h"

#include <functional>

class ReportingPatchers : public PatcherTest, public TestFolder {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        if (!path_getcache())
            path_buildcache();
        before = g_upcalls;
    }
    void TearDown() override {
        s_report = nullptr;
        if (testbox)
            class_replacemethod(testbox, nullptr, "fileusage", ATYPE_CANT, 0);
        path_restoredefault(path_getapppath());
        g_upcalls = before;
        pass_time(2000); // folders that were watched
        PatcherTest::TearDown();
    }
    void start_packages() {
        project_init(); // fills its own once
        before = g_upcalls;
        packages_fillupcalls();
        xpcoll_init();
    }

    static std::string object(const std::string& text) {
        return R"(, {"box": {"zubclass": "newobj", "id": "o", "text": ")" + text + "\"}}";
    }
    static std::string patcher(const std::string& boxes) {
        return R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "testbox", "id": "t"}})" +
               boxes + "]}}";
    }
    // From now on all boxes "t" do; `x` is any patcher that has one.
    void let_report(_jpatcher* x, std::function<void(void* collector)> report) {
        s_report = std::move(report);
        testbox = object_class(jpatcher_getboxfromid(x, "t"_sym));
        const auto tell = [](void*, void* collector) {
            if (s_report)
                s_report(collector);
        };
        class_replacemethod(testbox, (method) + tell, "fileusage", ATYPE_CANT, 0);
    }

    static inline std::function<void(void*)> s_report;

private:
    kernel_upcalls before;
    zubclass* testbox = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
