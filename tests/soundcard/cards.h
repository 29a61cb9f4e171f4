// Makes ALSA's library know the sound card of the tests:
//
//     setenv("ALSA_CONFIG_PATH", make_cards(folder).c_str(), true);
#pragma once

#include <filesystem>
#include <fstream>
#include <string>

// Two and a sound server, which play into files of their names. What the library has to read to
// know them.
inline std::string make_cards(const std::filesystem::path& folder) {
    std::ofstream(folder / "cards") << R"(
            pcm_type.testcard { lib ")" SOUNDCARD R"(" }
            pcm.speakers {
                type testcard file ")"
                                    << (folder / "speakers").string() << R"("
                hint { show on description "Speakers" }
            }
            pcm.phones {
                type testcard rate 48000 file ")"
                                    << (folder / "phones").string() << R"("
                hint { show on description "Phones" }
            }
            pcm_type.!pulse { lib ")" SOUNDCARD R"(" open "_snd_pcm_testcard_open" }
            pcm.server {
                type pulse file ")" << (folder / "server").string()
                                    << R"("
                hint { show on description "Server" }
            }
            pcm.!default { type plug slave.pcm "speakers" })";
    return "/usr/share/alsa/alsa.conf:" + (folder / "cards").string();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
