// Asks another program's server for its objects, and calls them.
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "system/remote/connection.h"
#include "system/remote/server.h"
#include "system/remote/trace.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

static zubclass* s_class;

// The id is 0 until the other program has named an object, and functions that need one refuse an
// object with id 0.
static remoteobject* remoteobject_new(symbol* url) {
    zubremote_init();
    auto* const x = (remoteobject*)object_alloc(s_class);
    if (x)
        x->url = url;
    return x;
}

// The result belongs to the caller. A nonzero answer from `connect` means failure, and the unused
// connection is freed here.
static void* remoteobject_createconnection(const remoteobject* x) {
    void* const connection = object_new_typed("nobox"_sym, "tcpconnection"_sym, 0, nullptr);
    remote_trace("remoteobject_createconnection: calling connect\n");
    if (connection && object_method(connection, "connect"_sym, x->url)) {
        object_free(connection);
        return nullptr;
    }
    return connection;
}

namespace {
// What a request has besides its atoms. `flags` and the content go into the message as they are;
// ask_forobject gets a call with a null `x` and fills it in.
struct call {
    const remoteobject* x;
    const char* selector;
    long flags = 0;
    long contentlength = 0;
    const void* content = nullptr;
};
} // namespace

// Asks and waits for the answer, which has at least so many atoms. The first is its error.
static long ask(const call& c, const std::vector<atom>& atoms, remotemessage& answer,
                size_t least = 1) {
    // Each request has a connection of its own, freed below whether or not the exchange worked.
    void* const connection = remoteobject_createconnection(c.x);
    if (!connection)
        return -1;
    // Set before anything is sent, as the sending below can block.
    connection_limitwriting(connection, g_zubremote_patience);
    long failed = zubremote_sendbytes(
        connection, zubremote_writemessage(gensym(c.selector), long(atoms.size()), atoms.data(),
                                           c.flags, c.contentlength, c.content));
    if (!failed)
        failed = zubremote_readmessage(connection, answer);
    object_free(connection);
    // A request "object_get" must be answered by "object_get_response". Another selector, or fewer
    // atoms than `least`, counts as failure even if the message was read whole.
    const std::string expected = std::string(c.selector) + "_response";
    if (!failed &&
        (!answer.selector || answer.selector->name != expected || answer.atoms.size() < least))
        failed = -1;
    // Callers tell by the number of atoms whether there is a result, so part of an answer must not
    // stay in them.
    if (failed) { // nothing of an answer that broke off counts
        answer.atoms.clear();
        return failed;
    }
    // Nonzero if the other program reports an error. The atoms are kept then, so a result that
    // came with the error is still passed on.
    return long(atom_getlong(answer.atoms.data()));
}

static atom id_of(const remoteobject* x) {
    atom a;
    atom_setlong(&a, x->id);
    return a;
}

static std::vector<atom> joined(std::initializer_list<atom> first, long argc, const atom* argv) {
    std::vector<atom> atoms = first;
    // With a null `argv` the count is ignored and only the leading atoms are sent.
    if (argv)
        atoms.insert(atoms.end(), argv, argv + argc);
    return atoms;
}

// An object that the other program makes or finds.
static remoteobject* ask_forobject(const char* url, call c, const std::vector<atom>& atoms) {
    // Made before the request, because ask takes the address to connect to from it.
    remoteobject* const x = remoteobject_new(gensym(url));
    remotemessage answer;
    c.x = x;
    // The answer has to hold two atoms, the error and the id. On failure the id stays 0, and the
    // object freed below then sends nothing to the other program.
    if (x && !ask(c, atoms, answer, 2))
        x->id = atom_getlong(&answer.atoms[1]);
    if (x && !x->id) {
        object_free(x);
        return nullptr;
    }
    return x;
}

remoteobject* remote_object_new_typed_flags(const char* url, symbol* name_space, symbol* classname,
                                            long argc, const atom* argv, long flags,
                                            long contentlength, const void* content) {
    // The namespace and the class go before the arguments, so two arguments make a request of four
    // atoms.
    return ask_forobject(url, {nullptr, "object_new_typed", flags, contentlength, content},
                         joined({symbol_value(name_space), symbol_value(classname)}, argc, argv));
}

remoteobject* remote_object_new_typed(const char* url, symbol* name_space, symbol* classname,
                                      long argc, const atom* argv, long contentlength,
                                      const void* content) {
    return remote_object_new_typed_flags(url, name_space, classname, argc, argv, 0, contentlength,
                                         content);
}

remoteobject* remote_object_get_flags(const char* url, symbol* name, long flags, long contentlength,
                                      const void* content) {
    return ask_forobject(url, {nullptr, "object_get", flags, contentlength, content},
                         {symbol_value(name)});
}

remoteobject* remote_object_get(const char* url, symbol* name, long contentlength,
                                const void* content) {
    return remote_object_get_flags(url, name, 0, contentlength, content);
}

// An object that came by value: its class and its bytes.
static long read_object(symbol* classname, const std::string& bytes, atom* result) {
    // With an empty class name, or if no such object can be made here, the result stays as the
    // caller cleared it and the answer is 0.
    void* const made = *classname->name ? object_new("nobox"_sym, classname) : nullptr;
    if (!made)
        return 0;
    // An object whose class has no "deserializeblob" can't take the bytes and counts as failed. A
    // failed object is freed; one that worked goes to the caller in `result`.
    const long failed =
        zgetfn(made, "deserializeblob"_sym)
            ? (long)object_method(made, "deserializeblob"_sym, (long)bytes.size(), bytes.data())
            : -1;
    if (failed)
        object_free(made);
    else
        atom_setobj(result, made);
    return failed;
}

long remote_object_method_typed_flags(remoteobject* x, symbol* selector, long argc,
                                      const atom* argv, atom* result, long flags,
                                      long contentlength, const void* content) {
    // Cleared before the checks, so that the caller finds an empty atom after a failure too.
    if (result)
        *result = {};
    if (!x || !x->id || !selector)
        return -1;
    remotemessage answer;
    const long error = ask({x, "object_method_typed", flags, contentlength, content},
                           joined({id_of(x), symbol_value(selector)}, argc, argv), answer);
    if (!result || answer.atoms.size() < 2)
        return error;
    // Without content the second atom is the value itself. With content it names the class, and
    // the content holds the object's bytes. A failure to rebuild the object is returned in place
    // of the other program's error.
    if (answer.content.empty())
        *result = answer.atoms[1];
    else if (const long failed = read_object(atom_getsym(&answer.atoms[1]), answer.content, result))
        return failed;
    return error;
}

long remote_object_method_typed(remoteobject* x, symbol* selector, long argc, const atom* argv,
                                atom* result, long contentlength, const void* content) {
    return remote_object_method_typed_flags(x, selector, argc, argv, result, 0, contentlength,
                                            content);
}

long remote_object_attr_setvalueof_flags(remoteobject* x, symbol* name, long argc, const atom* argv,
                                         long flags, long contentlength, const void* content) {
    if (!x || !x->id || !name)
        return -1;
    remotemessage answer;
    // Nothing but the error is used from this answer.
    return ask({x, "object_attr_setvalueof", flags, contentlength, content},
               joined({id_of(x), symbol_value(name)}, argc, argv), answer);
}

long remote_object_attr_setvalueof(remoteobject* x, symbol* name, long argc, const atom* argv,
                                   long contentlength, const void* content) {
    return remote_object_attr_setvalueof_flags(x, name, argc, argv, 0, contentlength, content);
}

long remote_object_attr_getvalueof_flags(remoteobject* x, symbol* name, long* argc, atom** argv,
                                         long flags, long contentlength, const void* content) {
    // Both places are required. They are cleared before the other checks, so after a refused or
    // failed request the caller has no values. An array that `argv` pointed to before is not
    // freed.
    if (!argc || !argv)
        return -1;
    *argc = 0;
    *argv = nullptr;
    if (!x || !x->id || !name)
        return -1;
    remotemessage answer;
    const long error = ask({x, "object_attr_getvalueof", flags, contentlength, content},
                           {id_of(x), symbol_value(name)}, answer);
    // The first atom is the error, so an answer of three atoms carries two values. A failed
    // request leaves no atoms, and the test keeps 0 - 1 from wrapping round to a huge count.
    const size_t count = answer.atoms.empty() ? 0 : answer.atoms.size() - 1;
    if (count)
        *argv = (atom*)sysmem_newptr(count * sizeof(atom));
    // The count is set only along with the array, so it is never above 0 without one. The array
    // belongs to the caller.
    if (*argv) {
        std::copy_n(answer.atoms.data() + 1, count, *argv);
        *argc = long(count);
    }
    return error;
}

long remote_object_attr_getvalueof(remoteobject* x, symbol* name, long* argc, atom** argv,
                                   long contentlength, const void* content) {
    return remote_object_attr_getvalueof_flags(x, name, argc, argv, 0, contentlength, content);
}

static long remoteobject_detach(remoteobject* x) {
    // Cuts the tie to the other program's object: freeing the local one then sends no
    // "object_free", and later calls through it return -1.
    x->id = 0;
    return 0;
}

static void remoteobject_free(remoteobject* x) {
    remotemessage ignored;
    // Sent for objects that were found by name as well as for new ones, unless they were detached.
    // Freeing waits for the answer, but its error is dropped.
    if (x->id)
        ask({x, "object_free"}, {id_of(x)}, ignored);
}

void remoteobject_initclass() {
    zubclass* const c =
        class_new("remoteobject", (method)remoteobject_new, (method)remoteobject_free,
                  sizeof(remoteobject), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)remoteobject_detach, "detach", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    // Needed by remoteobject_new, which allocates from this class.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
