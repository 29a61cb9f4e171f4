#include "browser/reference/objectinfo.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"

#include <cstddef>

static zubclass* s_class;

static symbol* objectinfo_getname(objectinfo* x, symbol** name) {
    if (name)
        *name = x->name;
    return x->name;
}

static void objectinfo_refpagename(objectinfo* x, char* name) {
    strncpy_zero(name, x->name->name, FILE_NAME_SIZE);
}

objectinfo* objectinfo_new(symbol* name, symbol* kind) {
    objectinfo_initclass();
    auto* const x = (objectinfo*)object_alloc(s_class);
    if (x) {
        x->name = name;
        x->kind = kind;
    }
    return x;
}

static void* objectinfo_make() {
    return objectinfo_new(ps_, "object"_sym);
}

void objectinfo_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("obc_objectinfo", (method)objectinfo_make, nullptr,
                                  sizeof(objectinfo), nullptr, 0);
    class_obexoffset_set(c, offsetof(objectinfo, obex));
    class_addrow(c, {.name = "dragrole", .type = "symbol", .offset = offsetof(objectinfo, kind)});
    class_addmessages(c, {
                             {"getname", (method)objectinfo_getname},
                             {"getmsgname", (method)objectinfo_getname},
                             {"refpagename", (method)objectinfo_refpagename},
                         });
    class_register("nobox"_sym, c);
    class_alias(c, "objectinfo_"_sym);
    s_class = c;
}
