// Pages that are drawn on the engine's threads, while the main thread shows them and lets them go.
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "web/chromium/ChromiumEngine.h"

#include <csignal>

using namespace chromium;

namespace {

// Looks at each picture as a view does.
class Viewer : public PageEvents {
public:
    void OnAddressChange(const std::string&, bool) override {}
    void OnLoadStart() override {}
    void OnLoadEnd(int) override {}
    void OnTitleChange(const std::string&) override {}
    void OnLoadingStateChange(bool, bool, bool) override {}
    void OnRenderProcessTerminated(Termination) override {}
    void OnBeforePopup(const std::string&) override {}
    void OnJSDialog(const PageQuestion&) override {}
    void OnJSDialogClosed() override {}
    void OnDownload(const std::string&) override {}
    void OnFileDialog(bool, std::function<void(const std::vector<std::string>&)>) override {}
    void OnCustomScheme(const std::string&, bool) override {}
    // The page's script calls zub.outlet in each frame, and the test waits until more than two
    // messages have been counted here.
    void OnProcessMessageReceived(Context, const std::string&, const List&) override { ++messages; }
    void OnContextReleased(Context) override {}
    void OnCopy(const std::string&) override {}
    void OnKeyUnused(const std::string&) override {}
    // The rectangle is made anew from width at each call, so the test only has to change width and
    // call WasResized to get a wider view.
    juce::Rectangle<int> GetViewRect() override { return {width, 100}; }
    float GetScaleFactor() override { return 1; }
    void OnPaint(const std::shared_ptr<PagePicture>& picture,
                 const std::vector<juce::Rectangle<int>>&) override {
        {
            // The picture is shared with the engine, so its image is read under its lock. The
            // inner block ends before FrameShown is called, so the lock isn't held during that
            // call.
            const std::lock_guard hold(picture->lock);
            // Only a picture with content adds 1. The page fills its body with red or blue, so
            // this pixel is opaque once the page is drawn, even in a transparent view.
            pictures += picture->image.isValid() && picture->image.getPixelAt(5, 5).isOpaque();
        }
        // The pointer is set only after CreateBrowser has returned; a picture that came earlier
        // would find null here.
        if (page)
            page->FrameShown();
    }
    void OnCursorChange(const juce::MouseCursor&) override {}

    std::shared_ptr<Page> page;
    int width = 200, pictures = 0, messages = 0;
};

// Once the engine has gone. Else the timers' thread outlives its lock.
struct AtEnd {
    ~AtEnd() { juce::DeletedAtShutdown::deleteAll(); }
};

} // namespace

TEST(PagesOnThreads, AreDrawnWhileOthersComeAndGo) {
    start_juce();
    // Locals are destroyed in reverse order: standing before the engine, this one goes after it.
    // The same holds for the folder, which has the page and the profile.
    const AtEnd timers;
    signal(SIGPIPE, SIG_IGN); // as the program does
    const TestFolder folder;
    folder.write("page.html", R"(<body style="margin: 0; background: #fff"><script>
        let turn = 0;
        const draw = () => {
            document.body.style.background = ++turn % 2 ? '#f00' : '#00f';
            zub.outlet(turn);
            requestAnimationFrame(draw);
        };
        draw();</script>)");
    EngineSettings settings;
    settings.windowed = "/usr/lib/chromium/chromium";
    settings.headless = "/usr/lib/chromium/chromium-headless-shell";
    settings.profile = [&] {
        std::filesystem::create_directories(folder.folder / "profile");
        return (folder.folder / "profile").string();
    };
    ChromiumEngine engine(settings);
    const std::string url = "file://" + (folder.folder / "page.html").string();
    const auto open = [&](bool transparent) {
        auto made = std::make_shared<Viewer>();
        made->page = engine.CreateBrowser(made, {url, transparent});
        return made;
    };
    const auto stays = open(false);
    for (const bool transparent : {false, true}) { // whose pictures come another way
        const auto goes = open(transparent);
        // The count is taken before the resizing, so the wait below needs three further pictures:
        // from 7, it ends at 10.
        const int before = stays->pictures;
        stays->width += 50;
        stays->page->WasResized();
        bool drawn = false;
        for (int i = 0; i < 9 && !drawn; ++i) // a busy machine takes its time
            drawn = wait_until([&] {
                return goes->pictures > 2 && goes->messages > 2 && stays->pictures > before + 2;
            });
        EXPECT_TRUE(drawn);
        // A failed EXPECT_TRUE doesn't end the test, so the page is closed in either case, while
        // the first one stays open for the next round.
        goes->page->Close();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
