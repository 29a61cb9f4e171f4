// Links by which pages send messages, in two schemes of our own: "zubmessage:note/60" goes out of
// the box that shows the page, "zub:preferences" to the program.
//
// Main thread, but for the questions about addresses.
#pragma once

#include <string_view>

struct outlet;

bool is_page_link(std::string_view url); // in one of these schemes
// Of a file, or of a server that runs on this machine. What others wrote may not command the
// program.
bool is_local_address(std::string_view url);

extern "C" {
// The path is what stands behind the colon, still escaped. Its parts, between slashes, become
// numbers and symbols.
void rudi_dozubmessage(outlet* outlet, const char* scheme, const char* path);
// A page of the reference, shown from a file, asks for a search: it is loaded again, and told the
// query and a file for the results.
void rudi_dorefwindowsearch(void* box, const char* pageurl, const char* path);
}

// What a box does with a link of its page.
void follow_page_link(void* box, outlet* outlet, const char* pageurl, const char* scheme,
                      const char* path);
