#include "web/pagebox.h"

#include "kernel/object/symbol_literal.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"

#include <cstdio>
#include <string>

void paint_placeholder(void* box, void* view, symbol* url, symbol* title) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(box, view, &rect))
        return;
    constexpr double level = 0.8666666746139526;
    const _jrgba grey = {level, level, level, 1};
    jgraphics_set_source_jrgba(g, &grey);
    jgraphics_rectangle(g, 1, 1, rect.width - 2, rect.height - 2);
    jgraphics_fill(g);
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 0, 10);
    t_jtextlayout* const layout = jtextlayout_withbgcolor(g, &grey);
    const auto write = [&](symbol* text, const char* otherwise, double y, double height) {
        const char* const shown = text && text != ps_ ? text->name : otherwise;
        if (!*shown)
            return;
        jtextlayout_set(layout, shown, font, 0, y, rect.width, height, 36, 3);
        jtextlayout_draw(layout, g);
    };
    write(url, "rudi", 10, 20);
    write(title, "", 20, 30);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

void* outermost_view(void* view) {
    auto* outermost = (_patcherview*)view;
    while (outermost->around)
        outermost = outermost->around;
    return outermost;
}

void name_patcher(void* box, symbol* title, symbol* prefix) {
    void* const patcher = jbox_get_patcher(box);
    void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
    if (!view)
        return;
    std::string name = title->name;
    if (prefix && prefix != ps_)
        name = std::string(prefix->name) + ": " + name;
    jpatcher_set_title(patcher, gensym(name.c_str()));
    object_attr_setsym(view, "title"_sym, gensym(name.c_str()));
}

symbol* address_of_file(void* box, symbol* name) {
    char pathname[PATH_NAME_SIZE] = "", url[PATH_NAME_SIZE];
    if (name && name != ps_) {
        snprintf(pathname, sizeof pathname, "%s", name->name);
    } else {
        char chosen[FILE_NAME_SIZE] = "";
        t_pathid folder = 0;
        uint32_t type = 0;
        eventcontext_watch(box);
        const bool cancelled = open_dialog(chosen, &folder, &type, nullptr, 0);
        if (!eventcontext_unwatch() || cancelled || path_topathname(folder, chosen, pathname))
            return nullptr;
    }
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, box);
    const bool found = *pathname && !path_tourl(pathname, url);
    eventcontext_end();
    return found ? gensym(url) : nullptr;
}
