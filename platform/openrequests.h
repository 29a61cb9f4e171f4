// A file that the user opens in the desktop opens in the program that runs already. Each running
// program listens on a socket of its own in the user's run-time folder; one launched with files
// hands them over and ends.
#pragma once

#include <string>
#include <vector>

// True when a running program on the same display took them. Paths are absolute.
bool openrequests_send(const std::vector<std::string>& files);

int openrequests_listen();                                  // a descriptor to watch, or -1
std::vector<std::string> openrequests_take(int descriptor); // doesn't wait
void openrequests_close(int descriptor);
