// The readers that the fuzzer feeds. Each takes what may stand in a file or a message, and then
// uses what came out as the program would: it writes it again, asks it, frees it.
#pragma once

#include <string>
#include <string_view>

void fuzz_json(std::string_view given);
void fuzz_colonform(std::string_view given); // name : foo size : 3 4
void fuzz_compressed(std::string_view given);
void fuzz_signed(std::string_view given);
void fuzz_binarydata(std::string_view given); // a byte count, a blank, the letters
void fuzz_keypaths(std::string_view given);   // one a line
void fuzz_yaml(std::string_view given);

void fuzz_oldbinary(std::string_view given);
void fuzz_oldtext(std::string_view given);

void fuzz_xml(std::string_view given);

void fuzz_encodings(std::string_view given);
void fuzz_textfile(std::string_view given); // the first byte says how it is read
void fuzz_base64(std::string_view given);
void fuzz_soundheader(std::string_view given);
void fuzz_midifile(std::string_view given);

// What has to hold of any input. Ends the program, which the fuzzer takes for a finding.
void must(bool holds, const char* what);
void must_be(const std::string& read, const std::string& written);

// The file "given" in a folder of its own, whose path id this is.
short given_file(std::string_view bytes);
std::string path_of(const char* name); // in the same folder

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
