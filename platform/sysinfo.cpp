#include "zub/sysinfo.h"

#include "zub/charset.h"
#include "zub/class.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <filesystem>
#include <string>

static std::string s_appname = "Zub";

// Comes before the kernel: the bundle's information can't be read yet.
void sysinfo_acquire() {
    std::error_code failed;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", failed);
    if (!failed && program.has_filename())
        s_appname = program.filename();
}

void sysinfo_getappname() {
    char* composed = nullptr;
    if (zubstring_conform(s_appname.c_str(), long(s_appname.size()), &composed, nullptr)) {
        s_appname = composed;
        sysmem_freeptr(composed);
    }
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
