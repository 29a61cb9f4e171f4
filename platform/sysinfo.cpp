#include "zub/sysinfo.h"

#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/utsname.h>
#include <unistd.h>
#include <vector>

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

const char* sysinfo_getosversionstring() {
    static char text[512];
    utsname machine{};
    uname(&machine);
    snprintf(text, sizeof text, "Linux %s %s", machine.release, machine.machine);
    return text;
}

void sysinfo_gestalt_get_sysvers(long* major, long* minor, long* patch) {
    *major = 14;
    *minor = *patch = 0;
}

void sysinfo_getosversion(long* major, long* minor, long* patch) {
    sysinfo_gestalt_get_sysvers(major, minor, patch);
}

long sysinfo_gestalt_get_sysv() {
    return 0x140000;
}

symbol* sysinfo_gestalt_get_systemversion() {
    return gensym("14.0.0");
}

long sysinfo_gestalt_get_pid() {
    return getpid();
}

symbol* sysinfo_gestalt_get_processname() {
    return gensym(program_invocation_short_name);
}

long sysinfo_gestalt_get_processorcount() {
    return sysconf(_SC_NPROCESSORS_ONLN);
}

long sysinfo_gestalt_get_physicalmemory() {
    return sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE);
}

symbol* sysinfo_gestalt_get_hostname() {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return gensym(name);
}

_atomarray* sysinfo_gestalt_get_arguments() {
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    std::string argument;
    _atomarray* const list = atomarray_new(0, nullptr);
    atomarray_flags(list, 1); // it owns them
    while (std::getline(file, argument, '\0')) {
        atom a;
        atom_setobj(&a, string_new(argument.c_str()));
        atomarray_appendatom(list, &a);
    }
    return list;
}

// The words of a value are atoms.
_dictionary* sysinfo_gestalt_get_environment() {
    constexpr size_t most = 256;
    std::vector<char> token(READATOM_TOKEN_SIZE);
    _dictionary* const d = dictionary_new();
    for (char** each = environ; *each; ++each) {
        const char* const equals = strchr(*each, '=');
        if (!equals)
            continue;
        std::string text = equals + 1;
        char* next = text.data();
        long position = 0;
        std::vector<atom> atoms;
        atom a;
        while (atoms.size() < most &&
               readatom_flags(token.data(), &next, &position, (long)text.size(), &a, 3))
            atoms.push_back(a);
        dictionary_appendatoms(d, gensym(std::string(*each, (size_t)(equals - *each)).c_str()),
                               (long)atoms.size(), atoms.data());
    }
    return d;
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

void avauthchecker_warnaudiocapturedenied() {
}

void sparkle_checkforupdates() {
}
