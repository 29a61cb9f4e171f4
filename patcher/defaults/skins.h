// Sets of object defaults that the user saved under names. Main thread.
#pragma once

#include <string>
#include <vector>

std::vector<std::string> defaults_skins();
