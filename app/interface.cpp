/*
 * Finds the folder "interfaces" in the search path and loads the colour themes from it.
 */
#include "ui/menus/jmenu.h"
#include "zub/jcolor.h"
#include "zub/path.h"
#include "zub/post.h"

void interface_init() {
    t_pathid folder = 0;
    if (path_sysnameinpath("interfaces", &folder)) {
        cpost("no interfaces folder, you are in serious trouble!\n");
        return;
    }
    jcolor_initthemes(folder);
}
