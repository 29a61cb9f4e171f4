// The object bound to "zub": messages to it are messages to the application.
#include "app/preferences.h"
#include "app/startup.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {

struct zub {
    object ob;
    int64_t eventinterval; // ms between runs of the main queue
};

void zub_doquit(zub*, symbol*, long, atom*) {
    if (void* application = gensym("zubapplication")->thing)
        object_method(application, gensym("quit"), 1);
}

// After the message that is being sent now.
void zub_quit(zub* x, symbol* selector, long count, atom* atoms) {
    defer_low(x, (method)zub_doquit, selector, 0, nullptr);
}

} // namespace

void zub_initclass() {
    symbol* const name = gensym("zub");
    if (name->thing != nullptr)
        return;
    zubclass* c = class_new("zub", nullptr, nullptr, sizeof(zub), nullptr, 0);
    class_addmethod(c, (method)zub_quit, "quit", ATYPE_GIMME, 0);
    class_addmethod(c, (method)zub_doquit, "quitnow", ATYPE_GIMME, 0);
    class_addattr(c, attr_offset_new("eventinterval", gensym("long"), 0, nullptr, nullptr,
                                     offsetof(zub, eventinterval)));
    preferences_zubclass(c);
    class_register(gensym("nobox"), c);
    auto* x = static_cast<zub*>(object_alloc(c));
    x->eventinterval = 2;
    name->thing = x;
    preferences_defaults();
}
