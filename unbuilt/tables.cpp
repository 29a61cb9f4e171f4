// Tables of search results and of tests.
#include "patcher/startupclasses.h"

extern "C" {
void jdatatest_initclass() {
}
void jdatatree_initclass() {
}
}
