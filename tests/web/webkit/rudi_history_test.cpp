/*
 * Drives the rudi_history functions without a browser and checks three things: the stack that
 * leads back and forward, the list of pages seen, and the XML written to disk. Visits go in
 * through rudi_history_add, and the state is then compared as a string that names the stack and
 * the position in it. For the files, a history is written, parsed again through the xmltree
 * objects and compared as lines of address, title and views, so that layout and escaping don't
 * matter. The save dialog is replaced by a function that answers from static variables.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/receiver.h"
#include "web/webkit/rudi_history.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/xmltree.h"

#include <gtest/gtest.h>

#include <fstream>

namespace fs = std::filesystem;

namespace {

class PageHistory : public FolderTest {
protected:
    void visit(const char* url) { rudi_history_add(&history, url, gensym(url)); }
    // As the box does it: the page that comes isn't new.
    std::string back() { return go(rudi_history_back(&history)); }
    std::string forward() { return go(rudi_history_forward(&history)); }
    std::string stack() const {
        std::string names;
        for (const symbol* each : history.stack)
            names += std::string(names.empty() ? "" : " ") + each->name;
        return names + " at " + std::to_string(history.position);
    }

    rudi_history history;

private:
    std::string go(symbol* url) {
        if (!url)
            return "";
        history.record = false;
        visit(url->name);
        return url->name;
    }
};

} // namespace

TEST_F(PageHistory, LeadsBackAndForward) {
    EXPECT_FALSE(rudi_history_canback(&history));
    for (const char* url : {"a:///a", "a:///b", "a:///b", "a:///c"})
        visit(url);
    // The newest page comes first, and the position counts from it: one step back makes it 1, the
    // next makes it 2.
    EXPECT_EQ(stack(), "a:///c a:///b a:///a at 0");
    EXPECT_EQ(history.entries[1].views, 1); // twice in a row is once
    EXPECT_FALSE(rudi_history_canforward(&history));
    EXPECT_EQ(back(), "a:///b");
    EXPECT_EQ(back(), "a:///a");
    EXPECT_FALSE(rudi_history_canback(&history));
    EXPECT_EQ(back(), "");
    EXPECT_EQ(forward(), "a:///b");
    EXPECT_EQ(back(), "a:///a");
    visit("a:///d"); // what lay ahead is forgotten
    EXPECT_EQ(stack(), "a:///d a:///a at 0");
    EXPECT_FALSE(rudi_history_canforward(&history));
    EXPECT_EQ(history.entries.front().url, "a:///d"_sym);
    EXPECT_EQ(history.entries.size(), 4u);
    EXPECT_EQ(history.entries[1].views, 3);
}

TEST_F(PageHistory, EndsHostsWithASlash) {
    const struct {
        const char *url, *kept;
    } cases[] = {{"http://a.org", "http://a.org/"},
                 {"http://a.org/b", "http://a.org/b"},
                 {"file:///a/b", "file:///a/b"},
                 {"about:blank", "about:blank/"},
                 {"", ""}};
    for (const auto& c : cases)
        EXPECT_STREQ(rudi_history_add(&history, c.url, ps_)->name, c.kept);
    // Five addresses went in, but the empty one comes back empty and leaves no entry.
    EXPECT_EQ(history.entries.size(), 4u);
}

static std::string attribute(xmltree_node* element, symbol* name) {
    long size = 0;
    char* text = nullptr;
    xmltree_node_getnodevalasstring((xmltree_node*)xmltree_element_getattributenode(element, name),
                                    &size, &text);
    // A missing attribute reads as "(none)", which tells it from one that is there but empty.
    const std::string value = text ? text : "(none)";
    sysmem_freeptr(text);
    return value;
}

// What the file says of each page, read as any program of ours would.
static std::string read_history(const fs::path& file) {
    auto* const document = (xmltree_document*)object_new("nobox"_sym, "xmltree_document"_sym);
    atom name;
    atom_setsym(&name, gensym(file.c_str()));
    std::string found;
    // Zero means that the file was read. Otherwise the result stays empty, and the caller's
    // comparison fails.
    if (!xmltree_document_read(document, nullptr, 1, &name)) {
        _linklist* const entries =
            xmltree_document_getelementsbytagname(document, "history_entry"_sym);
        for (long i = 0; i < linklist_getsize(entries); ++i) {
            auto* const entry = (xmltree_node*)linklist_getindex(entries, i);
            found += attribute(entry, "url"_sym) + "|" + attribute(entry, "title"_sym) + "|" +
                     attribute(entry, "views"_sym) + "\n";
        }
        linklist_chuck(entries);
    }
    object_free(document);
    return found;
}

TEST_F(PageHistory, IsWrittenWholeOrNotAtAll) {
    const fs::path maker = fs::path(getenv("HOME")) / ".config/Velloc";
    fs::remove_all(maker);
    rudi_history_write(&history, nullptr, "_default"_sym);
    EXPECT_FALSE(fs::exists(maker)); // there is nothing to write
    // The address and the title hold characters that XML has to escape, and letters beyond ASCII.
    // The next title is all digits and must come back as the same text.
    rudi_history_add(&history, "http://a.org/?q=1&r=<2>", gensym("A \"quoted\" title, Grüße"));
    rudi_history_add(&history, "http://b.org", gensym("2024"));
    const std::string written = "http://b.org/|2024|1\n"
                                "http://a.org/?q=1&r=<2>|A \"quoted\" title, Grüße|1\n";
    // Two names stand for fixed files, others are file names. Of a path the last part alone
    // counts, so "../../elsewhere.xml" still lands in the folder.
    const struct {
        const char *name, *file;
    } cases[] = {{"_default", "rudi_history.xml"},
                 {"_documentation", "rudi_documentation_history.xml"},
                 {"mine.xml", "mine.xml"},
                 {"../../elsewhere.xml", "elsewhere.xml"}};
    for (const auto& c : cases) {
        rudi_history_write(&history, nullptr, gensym(c.name));
        EXPECT_EQ(read_history(maker / c.file), written) << c.name;
    }
    EXPECT_EQ(posted(), "");

    // No folder: the file isn't put elsewhere.
    fs::remove_all(maker);
    // A plain file in the folder's place keeps the folder from being created.
    std::ofstream(maker) << "a file";
    rudi_history_write(&history, nullptr, "_default"_sym);
    EXPECT_NE(posted().find("looking for or creating user-domain Velloc folder"),
              std::string::npos);
    fs::remove(maker);
}

TEST_F(PageHistory, IsWrittenWhereTheUserWants) {
    const KeptDesktop desktop;
    // These are static because the lambda below captures nothing.
    static t_pathid s_folder;
    static std::string s_proposed;
    static bool s_cancels;
    s_folder = id();
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char* proposed, const char*, const char*, long) -> long {
        s_proposed = proposed && *proposed ? proposed : name;
        // Name and folder are filled in even when the dialog is cancelled, so the writer has to
        // heed the returned value.
        snprintf(name, FILE_NAME_SIZE, "kept.xml");
        *path = (short)s_folder;
        return s_cancels ? -1 : 0;
    };
    rudi_history_add(&history, "http://a.org/", gensym("A"));
    EXPECT_NEAR((double)history.entries[0].last_access, (double)systime_seconds(), 600);
    // Cancelling comes first: after a successful write kept.xml would exist in either case.
    for (const bool cancels : {true, false}) {
        s_cancels = cancels;
        rudi_history_write(&history, nullptr, nullptr);
        EXPECT_EQ(fs::exists(folder / "kept.xml"), !cancels);
        EXPECT_EQ(s_proposed, "rudi_history.xml");
    }
    EXPECT_EQ(read_history(folder / "kept.xml"), "http://a.org/|A|1\n");
    // The raw text is searched, as read_history leaves out the time of the last access.
    EXPECT_NE(read("kept.xml")
                  .find("last_access=\"" + std::to_string(history.entries[0].last_access) + '"'),
              std::string::npos)
        << read("kept.xml");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
