/*
 * Runs a project's file operations on folder trees full of awkward names, copies and links, and
 * checks that no content disappears from the disk. What counts is content, not place: contents_of
 * reads the tree before and after, and expect_kept looks for each earlier text under whatever name
 * it now has. One seeded generator feeds both make_tree and use, so a seed stands for one tree and
 * one run of operations. To test interruption, a child process ends at a chosen change on disk,
 * and a new run carries on from what is left.
 */
#include "tests/packages/projects/projecttest.h"
#include "tests/support/ending.h"
#include "zub/attr.h"

#include <fstream>
#include <map>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Every content in a folder and below it, and how often a file has it. Links count as what they
// lead to.
using Contents = std::map<std::string, int>;

// Hard links count once for each name. The iterator doesn't enter folders through links, which
// keeps it out of the endless song/takes/up, while is_regular_file does follow a link to a file.
Contents contents_of(const fs::path& folder) {
    Contents all;
    for (const auto& each : fs::recursive_directory_iterator(folder)) {
        if (each.is_regular_file()) {
            std::ifstream file(each.path());
            ++all[std::string(std::istreambuf_iterator<char>(file), {})];
        }
    }
    return all;
}

class KeepingFiles : public ProjectTest {
protected:
    using Random = std::mt19937;

    // A plain remainder gives the same choice everywhere: the standard fixes the sequence of
    // mt19937, but not what the library's distributions make of it. The list must not be empty, as
    // its size is the divisor.
    static const char* pick(Random& random, std::initializer_list<const char*> all) {
        return all.begin()[random() % all.size()];
    }

    // A project folder as people leave it, and folders beside it that belong to nobody's project.
    void make_tree(Random& random) const {
        const auto place = [&] {
            std::string path = "song";
            for (unsigned depth = random() % 4; depth; --depth)
                path +=
                    std::string("/") +
                    pick(random, {"media", "patchers", "takes", "Takes", ".git", "_DeletedItems",
                                  "node", "data", "_ConsolidateTemp", "duplicates", "other"});
            return path;
        };
        for (unsigned i = 0, count = 5 + random() % 25; i < count; ++i) {
            const std::string name =
                std::string(
                    pick(random, {"kick", "Kick", "verse", "my take", ".hidden", "é", "a"})) +
                pick(random, {".wav", ".WAV", ".zubpat", ".txt", "", ".js", ".kdev", ".png"});
            // About one file in three gets 0 for its number, so kick.wav and kick.txt may both
            // read "0 take of k". A path that is drawn twice keeps its first file.
            const std::string path = place() + "/" + name;
            // Some are the same as others.
            if (!fs::exists(folder / path) && !fs::exists(folder / "song" / name / ""))
                write(path, std::to_string(random() % 3 ? i : 0) + " take of " + name.substr(0, 1));
        }
        write("song/node/package.json", R"({"name": "n", "version": "1"})");
        write("outside/loop.wav", "a loop from outside");
        write("outside/deep/kick.wav", "another kick");
        std::error_code ignored;
        fs::create_directories(folder / "song/takes", ignored);
        fs::create_symlink(folder / "outside", folder / "song/takes/all", ignored);
        fs::create_symlink("../../outside/loop.wav", folder / "song/takes/link.wav", ignored);
        fs::create_symlink("..", folder / "song/takes/up", ignored);
        fs::create_symlink("nowhere", folder / "song/broken.wav", ignored);
        link_some(random);
    }

    // One file under several names, also where it would be sorted to.
    void link_some(Random& random) const {
        std::vector<fs::path> files;
        for (const auto& each : fs::recursive_directory_iterator(folder / "song"))
            if (each.is_regular_file() && !each.is_symlink() &&
                each.path().string().find("_ConsolidateTemp") == std::string::npos)
                files.push_back(each.path());
        // The order of a directory listing is not fixed; without sorting, one seed could pick
        // different files from run to run. There is at least package.json, so the remainder below
        // has a divisor.
        std::sort(files.begin(), files.end());
        for (unsigned i = 0, count = random() % 8; i < count; ++i) {
            const fs::path& target = files[random() % files.size()];
            const fs::path place = folder / "song" / pick(random, {"", "media", "takes", "data"}),
                           link = place / (random() % 3 ? target.filename() : "alias.wav");
            std::error_code ignored;
            fs::create_directories(place, ignored);
            // symlink_status looks at the link itself, so a broken link also counts as something
            // in the way.
            if (fs::symlink_status(link).type() != fs::file_type::not_found)
                continue;
            // Links of the second kind are relative to where they lie: one in song/media to
            // song/data/a.wav is written as ../data/a.wav.
            if (random() % 2)
                fs::create_hard_link(target, link, ignored);
            else
                fs::create_symlink(target.lexically_relative(place), link, ignored);
        }
    }

    // What each link to a file leads to.
    std::map<std::string, std::string> links() const {
        std::map<std::string, std::string> all;
        for (const auto& each : fs::recursive_directory_iterator(folder / "song"))
            if (each.is_symlink() && each.is_regular_file())
                all[each.path().lexically_relative(folder)] =
                    read(each.path().lexically_relative(folder));
        return all;
    }

    void use(_project* x, Random& random) const {
        const auto add = [&](const char* name, const std::string& where) {
            if (fs::exists(folder / where / name))
                project_add_file(x, name, id(where), nullptr, nullptr);
        };
        add("loop.wav", "outside");
        add("kick.wav", "song/media");
        add("kick.wav", "outside/deep");
        add("verse.zubpat", "song");
        add("my take.wav", "song/takes");
        for (unsigned i = 0, count = 1 + random() % 4; i < count; ++i)
            switch (random() % 5) {
            case 0:
                project_organize(x, 1);
                break;
            case 1:
            case 2:
                project_consolidate(x, 1, 0);
                break;
            case 3:
                project_consolidate(x, 0, 0);
                break;
            case 4:
                project_pack(x, "packed", id("archives"), "packed.zubzip");
            }
    }

    // All that was there still is; a file may be gone when another one has the same content.
    void expect_kept(const Contents& before) const {
        const Contents now = contents_of(folder);
        for (const auto& [content, count] : before) {
            if (content.find("\"name\": \"song\"") != std::string::npos)
                continue; // the project's own file, which it writes anew
            EXPECT_TRUE(now.count(content)) << "lost: " << content;
        }
        // These two are checked in their places: nothing outside the project's folder may move or
        // change, even though links lead there.
        EXPECT_EQ(read("outside/loop.wav"), "a loop from outside");
        EXPECT_EQ(read("outside/deep/kick.wav"), "another kick");
    }
};

} // namespace

TEST_F(KeepingFiles, LosesNoFileWhateverAProjectDoesToItsFolder) {
    const char* const asked = getenv("ZUB_TEST_SEEDS"); // a long run
    const unsigned seeds = asked ? (unsigned)atoi(asked) : 25;
    for (unsigned seed = 1; seed <= seeds && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        Random random(seed);
        make_tree(random);
        const Contents before = contents_of(folder);
        const auto linked = links();
        _project* const x = open();
        ASSERT_TRUE(x);
        use(x, random);
        // Freed before the checks, so that they also see whatever is written on closing.
        object_free(x);
        expect_kept(before);
        for (const auto& [link, content] : linked)
            if (link.find("_ConsolidateTemp") == link.npos) { // these are taken up
                EXPECT_EQ(read(link), content) << link;
            }
        for (const char* each : {"song", "outside", "archives"})
            fs::remove_all(folder / each);
        posted();
    }
}

TEST_F(KeepingFiles, LosesNoFileWhenTheProgramEndsInTheMiddle) {
    // Steps grow with n: 1 to 8 one by one, then 10, 12, 14, 16, 19. Without a failure, the loop
    // ends at the first n that the child doesn't reach.
    for (long n = 1, ended = 1; ended && !HasFailure(); n += 1 + n / 8) {
        SCOPED_TRACE("ended at change " + std::to_string(n));
        Random random(7);
        make_tree(random);
        const Contents before = contents_of(folder);
        // fork copies output that is still buffered, which might then appear twice.
        fflush(nullptr);
        const pid_t child = fork();
        if (!child) {
            end_at_disk_change(n);
            _project* const x = open();
            use(x, random);
            project_consolidate(x, 1, 0);
            // Leaves without running destructors or test reports, of which the child has copies.
            // Getting here means that change n never came.
            _exit(0);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        // Status 9 marks an end at the chosen change and 0 a full run; a signal or another status
        // fails below.
        ended = WIFEXITED(status) && WEXITSTATUS(status) == 9;
        EXPECT_TRUE(ended || (WIFEXITED(status) && !WEXITSTATUS(status))) << status;
        // Checked before the next run puts the folder in order, so a file that only a later repair
        // brings back counts as lost.
        expect_kept(before);
        // The next run takes up what lies about, and leaves no working folder.
        _project* const x = open("");
        ASSERT_TRUE(x);
        project_consolidate(x, 1, 0);
        // make_tree itself may put files into this folder, so they too have to be taken up.
        EXPECT_FALSE(fs::exists(folder / "song/_ConsolidateTemp") &&
                     !fs::is_empty(folder / "song/_ConsolidateTemp"))
            << listing("song/_ConsolidateTemp");
        object_free(x);
        expect_kept(before);
        for (const char* each : {"song", "outside", "archives"})
            fs::remove_all(folder / each);
        posted();
    }
}

TEST_F(KeepingFiles, NeverReplacesWhatIsInTheWay) {
    write("a/take.wav", "new");
    write("b/take.wav", "old");
    const std::string moved = move_keeping(id("a"), "take.wav", id("b"));
    // The result is the name the file got in b, or an empty one when there was nothing to move, as
    // in the last check.
    EXPECT_NE(moved, "take.wav");
    EXPECT_EQ(read("b/take.wav"), "old");
    EXPECT_EQ(read("b/" + moved), "new");
    EXPECT_EQ(listing("a"), "");
    EXPECT_EQ(move_keeping(id("a"), "take.wav", id("b")), "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
