#include "kernel/object/symbol_literal.h"
#include "patcher/editing/undomanager.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"

#include <cstddef>

// Until edits can be undone, a controller counts them only: whoever edits raises its
// "topserialnumber", which makes the patcher dirty.
struct editcounter {
    object ob;
    long topserialnumber;
};

static zubclass* s_editcounter_class;

static void* editcounter_new(void*) {
    return object_alloc(s_editcounter_class);
}

extern "C" {
void jpatchercontroller_initclass() {
    s_editcounter_class = class_new("jpatchercontroller", (method)editcounter_new, nullptr,
                                    sizeof(editcounter), nullptr, ATYPE_CANT, 0);
    class_addattr(s_editcounter_class,
                  attr_offset_new("topserialnumber", "long"_sym, 0, nullptr, nullptr,
                                  offsetof(editcounter, topserialnumber)));
    class_register("nobox"_sym, s_editcounter_class);
}
long jpatchercontroller_topserialnumber(void* controller) {
    return ((editcounter*)controller)->topserialnumber;
}
void jpatchercontroller_undo_or_redo_to_position(void*, double) {
}
void jpatchercontroller_restoreundofromdictionary(void*, struct _dictionary*) {
}
void jpatchercontroller_notifyloadfinished(void*) {
}
void jpatchercontroller_setdefaults(void*, long, atom*, long) {
}
void* invocation_new(void*, symbol*, long, atom*) {
    return nullptr;
}
}
