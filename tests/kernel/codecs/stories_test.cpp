// What a document in XML becomes when many calls build and rebuild it.
#include "kernel/codecs/xmltext.h"
#include "tests/support/callstory.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/typedmess.h"
#include "zub/xmltree.h"

#include <cstring>

namespace {

// The nodes are named by ways instead of pointers, so a step told in a text file can reach any
// node that ten children per level allow, and a way that leads nowhere gives null and not a stale
// address.
class XmlStories : public CallStory {
protected:
    // It is static because the steps below are lambdas without captures, turned into plain
    // function pointers by the unary plus, and can reach nothing else.
    static inline xmltree_document* document;

    // The digits of `way` count the nodes on the way from the document to one, which may not be
    // there.
    static xmltree_node* at(const char* way) {
        // A way without digits stays at the document's own node. "12" goes to the first child, one
        // sibling on, then to that node's first child and two siblings on.
        xmltree_node* x = &document->node;
        for (; x && *way >= '0' && *way <= '9'; ++way) {
            x = x->firstchild;
            // Running out of siblings leaves x null, which ends both loops, so a missing node on
            // the way can't be followed further.
            for (char n = '0'; x && n < *way; ++n)
                x = x->nextsibling;
        }
        return x;
    }
    static xmltree_charnode* text_at(const char* way) {
        xmltree_node* const x = at(way);
        // The kind is checked before the cast below, as only these three are read here as an
        // xmltree_charnode; an element or a missing node gives null.
        const bool text =
            x && (!strcmp(x->nodetype->name, "text") || !strcmp(x->nodetype->name, "comment") ||
                  !strcmp(x->nodetype->name, "cdata"));
        return text ? (xmltree_charnode*)x : nullptr;
    }
    static bool element(const xmltree_node* x) {
        return x && !strcmp(x->nodetype->name, "element");
    }
    // A node that nobody took.
    static long taken(xmltree_node* x, long code) {
        // A code other than zero means that the tree refused the node, so nothing else would free
        // it. With zero the tree holds it, and freeing it here would leave a dangling child.
        if (code)
            object_free(x);
        return code;
    }
    // Kinds 1, 2 and 3 take `text` as their data, while any other kind makes an element with
    // `text` as its name. The new node hangs nowhere yet, so the caller has to place it or free
    // it.
    static xmltree_node* made(long kind, const char* text) {
        return (xmltree_node*)(kind == 1   ? xmltree_document_createtextnode(document, text)
                               : kind == 2 ? xmltree_document_createcomment(document, text)
                               : kind == 3
                                   ? xmltree_document_createcdatasection(document, text)
                                   : xmltree_document_createelement(document, gensym(text)));
    }
    // All nodes know each other from every side.
    static std::string wrong(const xmltree_node* x) {
        std::string all;
        // Starting with null demands that the first child has no previous sibling, and that a node
        // without children has no last child either.
        const xmltree_node* last = nullptr;
        for (const xmltree_node* each = x->firstchild; each;
             last = each, each = each->nextsibling) {
            if (each->previoussibling != last || each->parentnode != x ||
                each->level != x->level + 1 || each->ownerdocument != document)
                all += std::string(each->nodename->name) + " is not where it stands\n";
            all += wrong(each);
        }
        return x->lastchild == last ? all : all + x->nodename->name + " has another last node\n";
    }
};

} // namespace

TEST_F(XmlStories, OfADocument) {
    prepare = [] {
        document = (xmltree_document*)object_new_typed(gensym("nobox"), gensym("xmltree_document"),
                                                       0, nullptr);
    };
    // The exchange clears the pointer before the object goes, so the next story can't meet the old
    // document.
    ended = [] { object_free(std::exchange(document, nullptr)); };
    happened = [] { return wrong(&document->node); };
    // The former function is copied before it is replaced. Calling story.state from within the new
    // one would call itself without end.
    const auto state = story.state;
    story.state = [state] {
        ToldStory::State all = state();
        // Lines are joined into one entry: "<a>" and "</a>" become "<a> | </a>".
        for (const std::string& each : lines_of(xmltree_document_text(document)))
            all["text"] += (all["text"].empty() ? "" : " | ") + each;
        return all;
    };
    add(
        "read", +[](const char* text) {
            return xmltree_document_read_frombuffer(document, text, (long)strlen(text));
        });
    add(
        "header", +[](symbol* encoding) { xmltree_document_createheader(document, encoding); });
    add(
        "append", +[](const char* way, long kind, const char* text) {
            xmltree_node* const x = made(kind, text);
            return taken(x, xmltree_node_appendchild(at(way), x));
        });
    add(
        "insert", +[](const char* way, const char* before, long kind, const char* text) {
            xmltree_node* const x = made(kind, text);
            // A `before` that leads nowhere passes null, which puts the node in front of the other
            // children.
            return taken(x, xmltree_node_insertbefore(at(way), x, at(before)));
        });
    add(
        "replace", +[](const char* way, const char* old, long kind, const char* text) {
            xmltree_node* const x = made(kind, text);
            const long code = xmltree_node_replacechild(at(way), x, at(old));
            // The parent decides here and not the code, since only a node without one is still
            // ours to free.
            if (!x->parentnode) // also when there was none to replace
                object_free(x);
            return code;
        });
    add(
        "remove", +[](const char* way, const char* child) {
            return xmltree_node_removechild(at(way), at(child));
        });
    add(
        "empty", +[](const char* way) { return xmltree_node_removeallchildren(at(way)); });
    add(
        "sort", +[](const char* way) {
            // The answer is 1 when a may stand before b, which sorts by name upwards; equal names
            // count as being in order.
            return xmltree_node_sortchildlist(
                at(way), (method) + [](xmltree_node* a, xmltree_node* b) {
                    return (long)(strcmp(a->nodename->name, b->nodename->name) <= 0);
                });
        });
    add(
        "find", +[](const char* way, symbol* tag) {
            // The list is chucked, not freed with its contents, because the nodes in it still
            // belong to the document.
            _linklist* const found = xmltree_element_getelementsbytagname(at(way), tag);
            const long count = linklist_getsize(found);
            linklist_chuck(found);
            return count;
        });
    add(
        "value", +[](const char* way, long count, atom* atoms) {
            return xmltree_node_nodevalue(at(way), nullptr, count, atoms);
        });
    add(
        "valuetext", +[](const char* way, const char* text) {
            return xmltree_node_setnodevalasstring(at(way), text);
        });
    add(
        "getvalue",
        +[](const char* way, long* count, atom** atoms) {
            return xmltree_node_getnodevalue(at(way), nullptr, count, atoms);
        },
        true);
    add(
        "getvaluetext", +[](const char* way) {
            char* text = nullptr;
            long size = 0;
            xmltree_node_getnodevalasstring(at(way), &size, &text);
            // The symbol is made before the buffer is freed, and "none" stands for a node that
            // gave no text.
            symbol* const all = gensym(text ? text : "none");
            sysmem_freeptr(text);
            return all;
        });
    add(
        "set", +[](const char* way, symbol* name, long count, atom* atoms) {
            // Without an element at the end of the way the call isn't made, and -7 tells the story
            // so.
            return element(at(way)) ? xmltree_element_setattribute(at(way), name, count, atoms)
                                    : -7;
        });
    add(
        "get",
        +[](const char* way, symbol* name, long* count, atom** atoms) {
            return element(at(way)) ? xmltree_element_getattribute(at(way), name, count, atoms)
                                    : -7;
        },
        true);
    add(
        "unset", +[](const char* way, symbol* name) {
            return element(at(way)) ? xmltree_element_removeattribute(at(way), name) : -7;
        });
    add(
        "setnode", +[](const char* way, symbol* name, long value) {
            // The L matters: a lambda without a stated result type needs the same type from both
            // returns, and taken() gives a long.
            if (!element(at(way)))
                return -7L;
            auto* const x = (xmltree_attribute*)xmltree_document_createattribute(document, name);
            xmltree_node_nodevalue_long(&x->node, value);
            // The attribute has its value before it is hung in, and taken() frees it if the
            // element refuses it.
            return taken(&x->node, xmltree_element_setattributenode(at(way), x));
        });
    add(
        "appendtext", +[](const char* way, const char* text) {
            return text_at(way) ? xmltree_charnode_appenddata(text_at(way), text) : -7;
        });
    add(
        "inserttext", +[](const char* way, long offset, const char* text) {
            return text_at(way) ? xmltree_charnode_insertdata(text_at(way), offset, text) : -7;
        });
    add(
        "deletetext", +[](const char* way, long offset, long count) {
            return text_at(way) ? xmltree_charnode_deletedata(text_at(way), offset, count) : -7;
        });
    add(
        "replacetext", +[](const char* way, long offset, long count, const char* text) {
            return text_at(way) ? xmltree_charnode_replacedata(text_at(way), offset, count, text)
                                : -7;
        });
    // The telling comes last, after the hooks are set and the calls are added under the names a
    // story can use.
    tell("tests/kernel/codecs/stories/documents.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
