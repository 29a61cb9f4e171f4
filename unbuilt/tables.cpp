// Tables of search results and of tests.
#include "patcher/startupclasses.h"

extern "C" {
void querylist_initclass() {
}
void results_initclass() {
}
}
