/*
 * Saves a text under a temporary name beside the target and puts it over the target only after
 * writing and closing have both succeeded, so a failed write leaves the old file as it was.
 */
#include "kernel/text/replacetext.h"

#include "kernel/filecalls.h"

#include <atomic>
#include <string>
#include <unistd.h>

long replace_textfile(const char* name, short path, uint32_t type, sysmem_handle text,
                      long linebreaks, bool* created) {
    // Only a crashed save of this very process could have left a file of this name.
    static std::atomic<long> serial = 0;
    const std::string beside =
        name + (".saving-" + std::to_string(getpid()) + "-" + std::to_string(++serial));

    sysfile* file = nullptr;
    long code = path_createsysfile(beside.c_str(), path, type, &file);
    *created = !code && file;
    // Success without a file also counts as a failure, with -1.
    if (!*created)
        return code ? code : -1;
    code = sysfile_writetextfile(file, text, linebreaks);
    // The file is closed even after a failed write, whose code then wins over that of closing.
    if (const long closed = sysfile_close(file); !code)
        code = closed;
    if (!code)
        code = path_overwritefile(beside.c_str(), path, name, type);
    path_deletefile(beside.c_str(), path);
    return code;
}
