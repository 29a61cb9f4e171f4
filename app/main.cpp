// The program: everything it does stands in libzub.
#include "app/ZubApplication.h"
#include "platform/openrequests.h"

#include <cstring>
#include <filesystem>

// "--running" comes first when the desktop opens files: a program that runs already takes them.
static bool others_take(int argc, char* argv[]) {
    if (argc < 3 || strcmp(argv[1], "--running") != 0)
        return false;
    std::vector<std::string> files;
    for (int i = 2; i < argc; ++i)
        files.push_back(std::filesystem::absolute(argv[i]));
    return openrequests_send(files);
}

int main(int argc, char* argv[]) {
    if (others_take(argc, argv))
        return 0;
    juce::JUCEApplicationBase::createInstance = []() -> juce::JUCEApplicationBase* {
        return new ZubApplication;
    };
    return juce::JUCEApplicationBase::main(argc, (const char**)argv);
}
