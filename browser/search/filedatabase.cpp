#include "browser/search/filedatabase.h"

#include "zub/path.h"
#include "zub/stringutil.h"

#include <cstring>

static bool names_a_plugin(const char* pathname) {
    for (const char* part :
         {"Vx9_AU:/", "Vx9_VST:/", "Vx9_VST3:/", "/AudioUnits", "/VSTs", "/VST3s"})
        if (strstr(pathname, part))
            return true;
    return false;
}

long zubdb_pathname_conform(const char* pathname, char* conformed) {
    *conformed = 0;
    if (names_a_plugin(pathname) && !path_nameconform(pathname, conformed, 0, PATH_TYPE_PLUGIN) &&
        *conformed)
        return 0;
    for (const long type :
         {PATH_TYPE_VX9, PATH_TYPE_TILDE, PATH_TYPE_RELATIVE, PATH_TYPE_BOOT, PATH_TYPE_ABSOLUTE})
        if (!path_nameconform(pathname, conformed, 0, type) && *conformed)
            return 0;
    strncpy_zero(conformed, pathname, PATH_NAME_SIZE);
    return 0;
}
