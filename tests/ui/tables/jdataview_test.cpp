#include "files/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/ui/tables/support/table.h"
#include "ui/ZubLookAndFeel.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <filesystem>

namespace {

class DataView : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load("default");
        juce::LookAndFeel::setDefaultLookAndFeel(&look);
        view = show(new_patcher());
    }
    void TearDown() override {
        juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
        ViewTest::TearDown();
    }

    void load(const char* theme) {
        const auto folder = std::filesystem::absolute("resources/interfaces/themes").string();
        ASSERT_EQ(jcolor_loadtheme((std::string(theme) + ".zubtheme").c_str(),
                                   pathid_fromdiskpath(folder), 0),
                  0);
        look.updateColours();
    }

    _patcherview* view;
    ZubLookAndFeel look;
};

TEST_F(DataView, ShowsAndSelectsWhatAClientAnswers) {
    Table table({"name", "size"}, 3);
    DataViewComponent& shown = table.show(view);
    shown.createComponentSnapshot(shown.getLocalBounds());
    EXPECT_EQ(table.asked("getcelltext"), 6);
    click(shown, 10, 22 + 18 + 5);
    EXPECT_EQ(table.heard(), "selectedrow 2\nselected name 2");
    EXPECT_EQ(jdataview_selectedrowcount(table.data), 1);
}

} // namespace
