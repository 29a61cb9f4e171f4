// Pages of sidebars. Their tabs are disabled as long as the classes behind them are missing.
#include "browser/reference/refpages.h"

extern "C" {
void object_gethelpfilename(void*, char*) {
}
void object_getrefpagefilename_ext(void*, symbol*, char*) {
}
}
