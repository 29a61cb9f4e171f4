#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/ui/inspector/support/inspected.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/recentattributes.h"
#include "ui/inspector/tools.h"
#include "zub/attr.h"

namespace {

class RecentAttributes : public InspectorTest, public TestFolder {
protected:
    std::string saved() const {
        std::string text = read("inspector_recent.zubpref");
        std::erase_if(text, [](unsigned char c) { return isspace(c); });
        return text;
    }
};

} // namespace

TEST_F(RecentAttributes, KeepTheNewestAndComeBackFromTheirFile) {
    _jbox* const slider = new_box(new_patcher(), "slider", "{}");
    for (const char* const name :
         {"hidden", "varname", "hint", "annotation", "background", "varname", "background"})
        jinspector_addrecent(slider, gensym(name), 1);
    jinspector_addrecent(slider, "knobcolor"_sym, 0);
    jinspector_addrecent(slider, "no such attribute"_sym, 0);
    const auto check = [&] {
        EXPECT_TRUE(jinspector_isrecent(slider, "varname"_sym, 1));
        EXPECT_FALSE(jinspector_isrecent(slider, "hidden"_sym, 1)) << "the oldest of five";
        EXPECT_TRUE(jinspector_isrecent(slider, "knobcolor"_sym, 0));
        EXPECT_FALSE(jinspector_isrecent(slider, "no such attribute"_sym, 0));
    };
    check();
    jinspector_saverecent(id());
    const std::string first = saved();
    EXPECT_NE(first.find(R"("jboxattr":["background","varname","annotation","hint"])"),
              std::string::npos)
        << first;
    for (const char* const name : {"hidden", "ignoreclick", "presentation", "fontsize"})
        jinspector_addrecent(slider, gensym(name), 1);
    jinspector_loadrecent(id());
    check();
    jinspector_saverecent(id());
    EXPECT_EQ(saved(), first);

    write("inspector_recent.zubpref", R"({"slider": [], "button": ["blink")");
    jinspector_loadrecent(id());
    check(); // a damaged file changes nothing
    posted();
}

TEST_F(RecentAttributes, AreWhatChangesWhileItIsInspected) {
    _jbox* const slider = new_box(new_patcher(), "slider", "{}");
    Inspected shown(view, {slider});
    shown.x->controller = (object*)slider; // any
    object_attr_setlong(slider, "thickness"_sym, 31);
    object_attr_setlong(slider, "ignoreclick"_sym, 1);
    settle();
    jinspector_selectview(shown.x, VIEW_RECENT);
    for (const char* const name : {" thickness", " ignoreclick"})
        EXPECT_NE(shown.rows().find(name), std::string::npos) << name;
    shown.x->controller = nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
