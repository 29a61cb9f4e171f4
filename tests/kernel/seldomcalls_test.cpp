// Functions that few programs call.
#include "kernel/codecs/fontinfo.h"
#include "kernel/codecs/json.h"
#include "kernel/containers/zubstring.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/messaging/post.h"
#include "kernel/messaging/sends.h"
#include "kernel/object/class.h"
#include "kernel/object/classic.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/sysmem.h"
#include "kernel/text/evaluate.h"
#include "system/transport/transport.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/scheduler.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/base64.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/classic.h"
#include "zub/clock.h"
#include "zub/connection.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/fontinfo.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/inlet.h"
#include "zub/itm.h"
#include "zub/json.h"
#include "zub/legacy.h"
#include "zub/multigraph.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/signedtext.h"
#include "zub/stringutil.h"
#include "zub/symobject.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/sysparallel.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"
#include "zub/xmlnodes.h"
#include "zub/xmltree.h"
#include "zub/zubstring.h"

#include <algorithm>

namespace {

using SeldomCalls = ToldCalls<SchedulerTest>;

// Collects what the handlers did until it is taken by the hook that both tests put into happened.
std::string s_happened;

zubclass* owner_class() {
    static zubclass* const type = [] {
        zubclass* const c = class_new("seldomowner", nullptr, nullptr, sizeof(object), nullptr, 0);
        // The plus turns the lambda into an ordinary function pointer, which can then be cast to
        // method.
        class_addmethod(
            c, (method) + [](void*) { s_happened += "fclose "; }, "fclose", ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](void*, long n) { s_happened += "word " + std::to_string(n) + " "; },
            "word", ATYPE_LONG, 0);
        // Looks only at whether x is null and never follows the pointer.
        class_addmethod(
            c, (method) + [](void*, void* x) { s_happened += x ? "object " : "nothing "; }, "take",
            ATYPE_OBJ, 0);
        return c;
    }();
    return type;
}

// Appends without a lock, so work handed to other threads must not run this twice at the same
// time.
void say(const char* text) {
    s_happened += text;
}

} // namespace

TEST_F(SeldomCalls, OfTheKernel) {
    tell_calls("tests/kernel/calls/seldom.txt", [&] {
        // The string is shared by the tests of this file, so leftovers of an earlier one are
        // dropped first.
        s_happened.clear();
        // Hands over the text and empties it in one step, so each taking holds just what has
        // happened since the one before.
        happened = [] { return std::exchange(s_happened, {}); };
        void *const x = object_alloc(owner_class()), *const box = object_alloc(owner_class());

        title("boxes");
        atom word[] = {symbol_atom("word"), long_atom(5)};
        CALL(object_sendbox(x, nullptr, 2, word));
        // The same message is sent before and after this link. KFLAG_REF means that x does not own
        // the box, which is why both are freed separately below.
        object_obex_storeflags(x, "#B"_sym, box, KFLAG_REF);
        CALL(object_sendbox(x, nullptr, 2, word));
        CALL(object_sendbox(x, nullptr, 0, word));
        // Starts at the number 5, so there is no symbol in front to serve as the message's name.
        CALL(object_sendbox(x, nullptr, 1, word + 1));
        atom empty = symbol_atom("");
        CALL(object_sendbox(x, nullptr, 1, &empty));
        symbol* name = nullptr;
        // The value after the call is one that the call fills in, so it has to be read afterwards.
        // The next two calls leave out the box and then the place for the name.
        CALL(patcher_boxname(nullptr, box, &name), name);
        CALL(patcher_boxname(nullptr, nullptr, &name));
        CALL(patcher_boxname(nullptr, box, nullptr));

        title("objects as arguments");
        atom given = object_atom(x);
        CALL(object_method_typed(x, "take"_sym, 1, &given, nullptr));
        // The name is tried in three states: bound to nothing, bound to x, and bound to the number
        // 5, which is no object's address. The symbol lives on after x, so it is unbound at the
        // end.
        atom bound = symbol_atom("seldombound");
        CALL(object_method_typed(x, "take"_sym, 1, &bound, nullptr));
        "seldombound"_sym->thing = x;
        CALL(object_method_typed(x, "take"_sym, 1, &bound, nullptr));
        "seldombound"_sym->thing = (void*)5;
        CALL(object_method_typed(x, "take"_sym, 1, &bound, nullptr));
        "seldombound"_sym->thing = nullptr;

        title("files with owners");
        // With SYSFILE_MEMORY_KEEP the handle is still ours after closing and is disposed of here.
        // With SYSFILE_MEMORY_FREE closing takes it along, and disposing of it again would free it
        // twice.
        for (const bool freed : {false, true}) {
            sysfile* file = nullptr;
            const sysmem_handle memory = sysmem_newhandle(4);
            CALL(sysfile_openhandle(memory, freed ? SYSFILE_MEMORY_FREE : SYSFILE_MEMORY_KEEP,
                                    &file));
            // The owner has an "fclose" method, so the record shows whether closing the file tells
            // it.
            sysfile_setobject(file, x);
            CALL(sysfile_close(file));
            if (!freed)
                disposhandle(memory);
        }

        title("lists as text");
        object* const list = jsonlist_new(1);
        for (atom each : {long_atom(1), symbol_atom("a b"), float_atom(2)})
            CALL(jsonlist_add(list, &each));
        object_free(list);
        // Enters a pair by hand, which is then looked up in both directions.
        fontinfo_add(nullptr, 30000, "Seldom"_sym);
        CALL(fontinfo_getname(30000), fontinfo_getnumber("Seldom"_sym));

        title("cords");
        // The second outlet gets no cords; it is there so that x has more than one.
        outlet *const out = outlet_new(x, nullptr), *const other = outlet_new(x, nullptr);
        receiver *const a = receiver_new("a"), *const b = receiver_new("b");
        outlet_add(out, a);
        outlet_add(out, b);
        CALL(outlet_int(out, 1));
        // The cords are gathered before anything is reordered, because the walk follows the next
        // pointers that reordering may change. Once they are reversed, the second integer shows in
        // which order a and b are served.
        std::vector<dll*> cords;
        for (dll* each = *outlet_connections(out); each; each = each->next)
            cords.push_back(each);
        std::reverse(cords.begin(), cords.end());
        CALL(outlet_reorder(out, (long)cords.size(), cords.data()));
        CALL(outlet_int(out, 2));
        outlet_send sends;
        // A begin needs its end, even when nothing is sent in between, as here.
        CALL(outlet_sends_begin(&sends, out));
        CALL(outlet_sends_end(&sends));
        inlet* const in = inlet_new(x, nullptr);
        inlet_to(in, out);
        CALL(inlet_chain(in));
        inlet* const second = inlet_new(x, nullptr);
        // Both inlets lead to the same outlet, and the chain is asked for after each is joined.
        inlet_to(second, out);
        CALL(inlet_chain(second));
        (void)other;
        // Here x is a live object but no outlet, and the next call names a real outlet but no
        // cord.
        CALL(inlet_notify(in, (outlet*)x, cords[0]));
        CALL(inlet_notify(in, out, nullptr));
        // The inlets and outlets were made for x and are not freed one by one; the receivers stand
        // alone and are.
        object_free(x);
        object_free(box);
        object_free(a);
        object_free(b);

        title("under other names");
        zubclass* const c = class_new("seldomnames", nullptr, nullptr, sizeof(object), nullptr, 0);
        atom usual[] = {symbol_atom("two words"), long_atom(3)};
        CALL(class_addattr_atoms(c, "words", common_sym(atom), 0, 2, usual));
        void* const named = object_alloc(c);
        CALL(object_namespace(named));
        _string* const registered = string_new("x");
        CALL(object_namespace(registered));
        object_free(registered);
        long count = 0;
        atom* atoms = nullptr;
        // The array is allocated by the call because atoms is null, and the vector copies it for
        // the telling before it is freed.
        CALL(atom_setattrval(&count, &atoms, "words"_sym, named),
             std::vector(atoms, atoms + count));
        sysmem_freeptr(atoms);
        // Set back to null, since a pointer to freed memory would look like an array to be filled.
        atoms = nullptr;
        CALL(atom_setobjval(&count, &atoms, named), count);
        sysmem_freeptr(atoms);
        object_free(named);
        class_free(c);
        // Made under one name and freed under another: both families of functions work on the same
        // handles.
        const sysmem_handle room = newhandle(3);
        CALL(sysmem_handlesize(room));
        sysmem_freehandle(room);
        CALL(defvolume() == path_getdefault());

        title("threads");
        CALL(systhread_join(nullptr, nullptr));
        CALL(systhread_terminate(nullptr));
        sysparallel_task* const task =
            sysparallel_task_new((void*)"old ", (method) + [](void*) {}, 1);
        // Replaces the empty function given at creation, so that "old " is recorded only if the
        // task uses the new one.
        CALL(sysparallel_task_workerproc(
            task, (method) + [](sysparallel_worker* w) { say((const char*)w->data); }));
        CALL(sysparallel_task_execute(task));
        object_free(task);
        multigraph* const graph = multigraph_new(nullptr, 1);
        multinode* const node = multinode_new(1, 1, nullptr, 0);
        multigraph_add(graph, node);
        multigraph_scheduler* const pass = multigraph_scheduler_new(graph);
        // Made without a scheduler and without data; both are supplied by the setters below and
        // have to be there before it is executed.
        multigraph_parallel_iterator* const iterator = multigraph_parallel_iterator_new(
            nullptr, nullptr,
            (method) + [](void*, multinode*, void* data) { say((const char*)data); }, 1, 0);
        multigraph_parallel_iterator_scheduler(iterator, pass);
        multigraph_parallel_iterator_data(iterator, (void*)"data ");
        CALL(multigraph_parallel_iterator_execute(iterator));
        // Freed from the user to the used: the iterator refers to the pass, and the pass to the
        // graph.
        multigraph_parallel_iterator_free(iterator);
        object_free(pass);
        object_free(graph); // and its node
    });
}

namespace {

void remember_words(long a, long b, long c, long d, long e, long f, long g, long h) {
    for (const long each : {a, b, c, d, e, f, g, h})
        s_happened += std::to_string(each) + " ";
}

// Holds no dictionary, just the name under which one is registered. The class further down exposes
// it as the attribute "name".
struct Wrapper {
    object ob;
    symbol* name;
};

// Two numbers in a row, so that one attribute can cover them as an array starting at this offset.
struct Numbered {
    object ob;
    int64_t numbers[2];
};

} // namespace

// Arguments that few programs give, and what is given back of them.
TEST_F(SeldomCalls, WithOddArguments) {
    static zubclass* const words = [] {
        // The constructor makes no object: it records the eight raw words it was given and returns
        // null. ATYPE_CANT leaves them unconverted.
        zubclass* const c = class_new(
            "seldomwords",
            (method) + [](long a, long b, long c, long d, long e, long f, long g, long h) -> void* {
                remember_words(a, b, c, d, e, f, g, h);
                return nullptr;
            },
            nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        // Registered, because object_new has to find the class by its name later on.
        class_register("nobox"_sym, c);
        itm_initclass();
        return c;
    }();
    static zubclass* const wrappers = [] {
        zubclass* const c = class_new("dictwrap", nullptr, nullptr, sizeof(Wrapper), nullptr, 0);
        class_addattr(
            c, attr_offset_new("name", "symbol"_sym, 0, nullptr, nullptr, offsetof(Wrapper, name)));
        return c;
    }();
    static memoryheap* const heap = memoryheap_new(4096, 16, 64, 4); // stays for good
    tell_calls("tests/kernel/calls/odd.txt", [&] {
        s_happened.clear();
        happened = [] { return std::exchange(s_happened, {}); };
        title("texts that are no JSON");
        // Each text breaks off or goes wrong at another point: a colon inside a list, a second
        // colon, a nesting of 2001 brackets, braces left open, a word cut short, or a comma with
        // nothing after it.
        for (const std::string& text :
             {std::string(R"(["a":1])"), std::string(R"({"a":1:2})"), std::string("[:1]"),
              std::string(":"), std::string(2001, '['), std::string(R"({"a":{"b":[1)"),
              std::string("[tru]"), std::string("[1,]"), std::string(R"({"a",})")}) {
            // A new reader for each text keeps the error of one from showing up in the next.
            jsonreader* const reader = jsonreader_new();
            // Zeroed, because the object in it is fetched and freed below even if the parse stored
            // nothing.
            atom value{};
            char message[1024] = "";
            CALL(jsonreader_parse(reader, text.c_str(), &value));
            CALL(jsonreader_errorstring(reader, text.c_str(), message), message);
            object_free(reader);
            object_free(atom_getobj(&value));
        }
        // Serves several of the following groups and is freed after the attribute check.
        _dictionary* const d = dictionary_new();
        dictionary_appendlong(d, "#P"_sym, 1);
        dictionary_appendlong(d, "absent"_sym, 2);
        title("signed texts and bytes as text");
        const sysmem_handle text = sysmem_newhandle(0);
        // Each of these three calls leaves out a different argument.
        CALL(jcrypto_dictionarytosignedtext(nullptr, d, text));
        CALL(jcrypto_dictionarytosignedtext("11,c0ffee", nullptr, text));
        CALL(jcrypto_dictionarytosignedtext("11,c0ffee", d, nullptr));
        sysmem_freehandle(text);
        // A pointer that is not null and a length of 7 are put in beforehand, so that whatever the
        // call writes over them can be told apart.
        char* made = (char*)this;
        int32_t length = 7;
        // The size is 2147483648, one more than a 32-bit int holds, while the text has three
        // letters. It must therefore be turned down before any reading.
        CALL(b64_doencode("abc", 1L << 31, &made, &length, 0), made, length);
        title("places in paths");
        // Between the brackets stand a letter, nothing, a plain index, a negative one, one beyond
        // 32 bits and a hexadecimal one.
        for (const char* path : {"a[x]", "a[]", "a[2]", "a[-3]", "a[99999999999]", "a[0x10]"}) {
            atom key = symbol_atom(path);
            _dictionary* found = nullptr;
            symbol* last = nullptr;
            int32_t index = 7;
            CALL(dictobj_key_parse(nullptr, d, &key, 0, &found, &last, &index), path, last, index);
        }
        title("tables");
        _hashtab* const table = hashtab_new(3);
        // Stores twice under the same key. The table owns blocks given with KFLAG_MEMORY, so the
        // test frees neither the replaced one nor the last.
        for (int i = 0; i < 2; ++i)
            CALL(hashtab_storeflags(table, "block"_sym, sysmem_newptr(8), KFLAG_MEMORY));
        object_free(table);
        _hashtab* const empty = hashtab_new(3);
        CALL(hashtab_chuck(empty));
        title("texts into the room that there is");
        _string* const string = string_new("four\u00e4");
        // The text takes 6 bytes in UTF-8, four letters and two bytes for the last character, and
        // 7 with the closing zero. A room of 5 or 6 would thus cut that character in half or leave
        // no place for the zero.
        for (const long most : {0, 1, 4, 5, 6, 7}) {
            char room[8] = "xxxxxxx";
            char* given = room;
            long size = most;
            // The call may write into room or put a block of its own into given, and the
            // comparison tells which. Only a block of its own is freed.
            CALL(string_getvaluetext(string, &size, &given), given, size, given == room);
            if (given != room)
                sysmem_freeptr(given);
        }
        object_free(string);
        char room[8] = "xxxxxxx";
        // Overwrites the closing zero, so that a zero in the last place afterwards can only come
        // from the call.
        room[7] = 'x';
        const wchar_t letter[] = {0xe4, 0};
        CALL(snprintf_zero(room, sizeof room, "%ls", letter), (int)room[7]); // none in that locale
        title("atoms that are no message");
        void* const owner = object_alloc(owner_class());
        outlet* const out = outlet_new(owner, nullptr);
        receiver* const ear = receiver_new("ear");
        outlet_add(out, ear);
        // The first atom is a comma, which separates messages and is no value. The second call
        // skips it and sends the symbol alone.
        atom comma[] = {typed_atom(ATYPE_COMMA, 0), symbol_atom("a")};
        CALL(outlet_atoms(out, 2, comma));
        CALL(outlet_atoms(out, 1, comma + 1));
        auto* const document = (xmltree_document*)xmltree_document_new(nullptr, 0, nullptr);
        auto* const element = (xmltree_node*)xmltree_document_createelement(document, "e"_sym);
        // Once appended, the element belongs to the document and is freed with it.
        xmltree_node_appendchild((xmltree_node*)document, element);
        CALL(xmltree_element_setattribute(element, "v"_sym, 2, comma));
        long count = 0;
        atom* atoms = nullptr;
        CALL(xmltree_element_getattribute(element, "v"_sym, &count, &atoms),
             std::vector(atoms, atoms + count));
        sysmem_freeptr(atoms);
        object_free(document);
        CALL(attr_dictionary_check(owner, d));
        object_free(owner);
        object_free(ear);
        object_free(d);
        title("classes");
        // The parentheses keep a macro of that name from being expanded, so the function itself is
        // called. It gets eight longs, each a whole word.
        CALL((object_new)("nobox"_sym, words->name, 1L, 2L, 3L, 4L, 5L, 6L, 7L, 8L));
        zubclass* const c = class_new("seldomzero", nullptr, nullptr, sizeof(Numbered), nullptr, 0);
        class_obexoffset_set(nullptr, 8);
        CALL(class_obexoffset_get(c));
        class_inheritance_stack_set(c);
        CALL(class_inheritance_stack_get() == c);
        // Reset before c is freed further down, or the stack would keep pointing at a class that
        // is gone.
        class_inheritance_stack_set(nullptr);
        CALL(class_inheritance_stack_get() == nullptr);
        class_addattr(c, attr_offset_array_new("numbers", "long"_sym, 2, 0, nullptr, nullptr, 0,
                                               offsetof(Numbered, numbers)));
        auto* const x = (Numbered*)object_alloc(c);
        x->numbers[0] = 5;
        x->numbers[1] = 6;
        // Three places for two numbers, all preset to 7. A getter that keeps both to the limit it
        // is given and to the attribute's size leaves 5 7 7 for 1 and 5 6 7 for 3.
        long longs[3] = {7, 7, 7};
        unsigned char chars[3] = {7, 7, 7};
        float floats[3] = {7, 7, 7};
        double doubles[3] = {7, 7, 7};
        for (const long most : {1, 3}) {
            CALL(object_attr_getlong_array(x, "numbers"_sym, most, longs), longs[0], longs[1],
                 longs[2]);
            CALL(object_attr_getchar_array(x, "numbers"_sym, most, chars), chars[0], chars[1],
                 chars[2]);
            CALL(object_attr_getfloat_array(x, "numbers"_sym, most, floats), floats[0], floats[1],
                 floats[2]);
            CALL(object_attr_getdouble_array(x, "numbers"_sym, most, doubles), doubles[0],
                 doubles[1], doubles[2]);
        }
        CALL(object_zero(x), x->numbers[0], x->numbers[1]);
        // The class name is told as well, to show whether the object's header survives the
        // clearing.
        CALL(object_zero_do(x), x->numbers[0], x->numbers[1], object_classname(x));
        object_free(x);
        class_free(c);
        constexpr long place = offsetof(Numbered, numbers);
        // One attribute without storage at an offset, one for a single number and one for an
        // array. None was added to a class, so each is freed here.
        for (void* const each :
             {attribute_new("kept", "long"_sym, 0, nullptr, nullptr),
              attr_offset_new("one", "long"_sym, 0, nullptr, nullptr, place),
              attr_offset_array_new("all", "long"_sym, 2, 0, nullptr, nullptr, 0, place)}) {
            CALL(attr_addfilterget_clip(each, 0, 10, 1, 1),
                 attr_addfilterset_clip(each, 0, 10, 1, 1));
            object_free(each);
        }
        title("names that are too long for their connection");
        void* const server = object_alloc(owner_class());
        // Names of 245 to 248 bytes, as the last character takes one byte or two. With 245 letters
        // before the two-byte one, a cut at 246 would fall in its middle.
        for (const int letters : {244, 245, 246})
            for (const char* last : {"n", "\u00e4"}) {
                const std::string name = std::string(letters, 'n') + last;
                const auto bound = [&](size_t length) {
                    // Looks under the name cut to the given length. A name of just 245 bytes is
                    // left whole by both lengths, so both answers then concern the same symbol.
                    return gensym((name.substr(0, length) + ".connect").c_str())->thing != nullptr;
                };
                CALL(connection_server(server, gensym(name.c_str())), (long)name.size(), bound(245),
                     bound(246));
                // Longer names share their first 245 letters with shorter ones, so a binding left
                // behind would be found again in the next round.
                connection_delete(server, gensym(name.c_str()));
            }
        title("the time of whoever has his own");
        scheduler* const own = scheduler_new();
        scheduler_is_run_by_pluginterface(own);
        scheduler_settime(own, 1234.5);
        // Lent to the server by reference, so the time asked for next can come from this
        // scheduler. It is freed separately, after the server.
        object_obex_storeflags(server, "#S"_sym, own, KFLAG_REF);
        CALL(gettime_forobject(server));
        object_free(server);
        scheduler* const other = scheduler_new();
        scheduler_set(own);
        // Freeing a scheduler that is not the current one must leave the current one in place;
        // freeing own, the current one, must bring back the global one.
        object_free(other);
        CALL(scheduler_get() == own);
        object_free(own);
        CALL(scheduler_get() == scheduler_getglobal());
        title("dictionaries that others hold");
        _dictionary* const held = dictionary_new();
        dictionary_appendlong(held, "a"_sym, 1);
        symbol* name = "seldomheld"_sym;
        dictobj_register(held, &name);
        auto* const wrapper = (Wrapper*)object_alloc(wrappers);
        // Taken after registering, because dictobj_register gets the address of name and may put
        // another one there.
        wrapper->name = name;
        atom wrapped = object_atom(wrapper), converted{};
        CALL(dictobj_convertatoms(1, &wrapped, nullptr, &converted),
             json((_dictionary*)atom_getobj(&converted)));
        // What the conversion handed out is given up here, apart from held, which has its own
        // release below.
        object_free(atom_getobj(&converted));
        object_free(wrapper);
        object_free(held);
        // Noted beforehand, so that the difference counts the posts of this one call.
        const long before = g_postcount;
        const atom nothing{};
        CALL(postatom(&nothing), g_postcount - before);
        title("memory");
        void* const block = memoryheap_getbytes(heap, 40);
        memoryheap_freebytes(heap, block, 40);
        CALL(memoryheap_getbytes(heap, 45) == block); // as large, when it is rounded
        CALL(memoryheap_getbytes(heap, 0));
        // Gives back the second block through the first pointer, which relies on the comparison
        // above having been true.
        memoryheap_freebytes(heap, block, 45);
        CALL(memoryheap_poll(heap));
        binbuf* const numbers = binbuf_new();
        atom lines[] = {symbol_atom("table"), long_atom(3), long_atom(4)};
        binbuf_append(numbers, nullptr, 3, lines);
        CALL(binbuf_loadeval(numbers, 0, nullptr, nullptr)); // nobody makes tables of them
        object_free(numbers);
        title("bars");
        for (const double ticks : {9e14, -9e14, 1e15, 1.1e15}) { // beyond, no beat is told apart
            // Preset to 7, so that values the call leaves alone can be recognised.
            long bars = 7, beats = 7;
            double units = 7;
            CALL(itm_tickstobarbeatunits_timesig(3, 4, ticks, &bars, &beats, &units, 0), ticks,
                 bars, beats, units);
        }
        for (const long position : {0, 1})
            for (const long bars : {-2, 0, 1, 2})
                for (const long beats : {0, 1, 3}) {
                    // Starts from 0 in every turn, so that no result of the turn before can pass
                    // for a new one.
                    double ticks = 0;
                    CALL(itm_barbeatunitstoticks_timesig(3, 8, bars, beats, 5, &ticks, position),
                         position, bars, beats, ticks);
                }
    });
    // What plug-ins look up by its name.
    EXPECT_EQ("clock_setowner"_sym->thing, (void*)clock_setowner);
    // Making a qelem first gives its code the occasion to bind the function to the name checked
    // next.
    qelem_free(qelem_new(nullptr, nullptr));
    EXPECT_EQ("qelem_setowner"_sym->thing, (void*)qelem_setowner);
    // Clocks outlive their transport, in whichever list they wait.
    itm* const shortlived = itm_new("seldomtransport"_sym, nullptr, nullptr);
    itmclock* clocks[3];
    // The three clocks differ in their last argument and in the symbol: 0 without one, 1 without
    // one, and 1 with "verse". That spreads them over the lists a transport keeps.
    for (long i = 0; i < 3; ++i) {
        clocks[i] = itmclock_new(nullptr, nullptr, nullptr, nullptr, i > 0);
        itmclock_set(clocks[i], shortlived, i == 2 ? "verse"_sym : nullptr, 480);
        EXPECT_EQ(clocks[i]->transport, shortlived) << i;
    }
    // Freed while the three clocks are still set on it, so it has to clear their pointers;
    // otherwise freeing the clocks would reach into a transport that is gone.
    object_free(shortlived);
    for (itmclock* const each : clocks) {
        EXPECT_EQ(each->transport, nullptr);
        object_free(each);
    }
    itm* const unnamed = itm_new(ps_, nullptr, nullptr);
    EXPECT_EQ(itm_getname(unnamed), "internal"_sym);
    object_free(unnamed);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
