/*
 * Writes a text through path_replacecontent: the callback wraps the new file in a temporary
 * sysfile and sets *created, which otherwise stays false.
 */
#include "files/replacetext.h"

#include "files/pathfiles.h"
#include "system/sysfile.h"

long replace_textfile(const char* name, short path, uint32_t type, sysmem_handle text,
                      long linebreaks, bool* created) {
    *created = false;
    return path_replacecontent(name, path, type, [&](int made) {
        *created = true;
        sysfile file{made, 0, 0, 0, 0, nullptr, nullptr};
        return sysfile_writetextfile(&file, text, linebreaks);
    });
}
