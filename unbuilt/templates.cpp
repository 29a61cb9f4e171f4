/*
 * Behaves as if there were no templates: loading gives null and the setters drop what they get.
 */
#include "patcher/defaults/templates.h"

#include "zub/symbol.h"

extern "C" {
void* templates_loaddefault(symbol*) {
    return nullptr;
}
void templates_applyattributes(void*, symbol**) {
}
symbol* templates_getdefaultname(symbol*) {
    return gensym("");
}
void templates_setdefaultname(symbol*, symbol*) {
}
// Writes both outputs, so a loop up to the count ends at once.
void templates_getfilenames(long* count, symbol*** names) {
    *count = 0, *names = nullptr;
}
void templates_enumerate(t_jmenu*, _jcommand*) {
}
}
