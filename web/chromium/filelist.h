// Files and folders as pages get them: a text that they read as JSON.
#pragma once

#include "browser/search/filedatabase.h"
#include "web/chromium/value.h"
#include "zub/path.h"

#include <string>

namespace chromium {

class FileList {
public:
    // `separator` stands between the kind and the path, `end` behind the path.
    void add(bool isFolder, const char* pathname, const char* separator, const char* end) {
        char conformed[PATH_NAME_SIZE];
        if (zubdb_pathname_conform(pathname, conformed))
            return;
        if (text.size() > 2)
            text += ", ";
        text += R"({ "kind" : )";
        text += isFolder ? R"("folder")" : R"("file")";
        text += separator;
        text += R"("path" : )";
        append_script(text, conformed);
        text += end;
    }
    std::string finish() const { return text + " ]"; }

private:
    std::string text = "[ ";
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
