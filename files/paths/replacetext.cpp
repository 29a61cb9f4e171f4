#include "files/paths/replacetext.h"

#include "files/paths/pathfiles.h"
#include "files/types/filetype.h"
#include "system/diskfile.h"
#include "system/sysfile.h"
#include "zub/post.h"

long replace_textfile(const char* name, short path, uint32_t type, sysmem_handle text,
                      long linebreaks, bool* created) {
    *created = false;
    return path_replacecontent(name, path, type, [&](int made) {
        *created = true;
        sysfile file{made, 0, 0, 0, 0, nullptr, nullptr};
        return sysfile_writetextfile_low(&file, text, linebreaks);
    });
}

void post_writeerror(const char* name, long code) {
    error("error %ld writing %s%s", code, name, disk_reason(code));
}

long writefromhandle(const char* name, short path, sysmem_handle text) {
    constexpr uint32_t type = filetype("TEXT");
    bool created;
    const long code = replace_textfile(name, path, type, text, TEXT_LF, &created);
    if (code)
        post_writeerror(name, code);
    return code != 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
