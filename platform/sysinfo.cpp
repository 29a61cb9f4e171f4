#include "zub/sysinfo.h"

#include "platform/bundle.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <string>

static std::string s_appname;

void sysinfo_acquire() {
    if (s_appname.empty())
        s_appname = bundle_info_text(bundle_main(), "CFBundleExecutable");
    if (s_appname.empty())
        s_appname = "Zub";
    char* composed = nullptr;
    if (zubstring_conform(s_appname.c_str(), long(s_appname.size()), &composed, nullptr)) {
        s_appname = composed;
        sysmem_freeptr(composed);
    }
}

void sysinfo_getappname() {
    gensym("__#appname#__")->thing = s_appname.data();
}

void avauthchecker_init() {
    class_register(gensym("nobox"),
                   class_new("avauthchecker", nullptr, nullptr, sizeof(object), nullptr, 0));
}

long avauthchecker_hasaudioauthorization() {
    return 1;
}

long avauthchecker_hasrequestedaudioauthorization() {
    return 1;
}

void avauthchecker_requestaudioauthorization(void*) {
}
