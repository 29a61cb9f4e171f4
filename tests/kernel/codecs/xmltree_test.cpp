/*
 * Builds, reads, edits and writes XML trees and compares the results with expected text, codes and
 * order. Text enters a document from a buffer or from a file in the test's folder and leaves it
 * through a file or a print, so many cases are whole round trips. A document frees the nodes hung
 * into it when it goes, while nodes that stay loose, and buffers that calls hand out, are freed by
 * the test. The last test passes over the interface function by function and leaves out arguments,
 * with a stock of ordinary values for the others.
 */
#include "kernel/codecs/json.h"
#include "kernel/codecs/xmltext.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/missing.h"
#include "zub/atom.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <memory>

namespace {
// The document is an object of the kernel, so the smart pointer has to give it to object_free and
// not to delete. That also happens when an ASSERT leaves a test early.
struct Free {
    void operator()(xmltree_document* x) const { object_free(x); }
};
using Document = std::unique_ptr<xmltree_document, Free>;

Document make_document() {
    return Document((xmltree_document*)object_new(common_sym(nobox), gensym("xmltree_document")));
}

// The children are walked from both ends, and the names met backwards are put in front, so sound
// links give the same string twice. If c had lost its link back to b, the answer would be "abc but
// c".
std::string names(const xmltree_node* parent) {
    std::string forward, backward;
    for (const xmltree_node* x = parent->firstchild; x; x = x->nextsibling)
        forward += x->nodename->name;
    for (const xmltree_node* x = parent->lastchild; x; x = x->previoussibling)
        backward.insert(0, x->nodename->name);
    return forward == backward ? forward : forward + " but " + backward;
}

// The node must have a value: a null text could not be made into a string. The buffer is copied
// first and then freed, as it belongs to the caller.
std::string value(xmltree_node* x) {
    long size = 0;
    char* text = nullptr;
    xmltree_node_getnodevalasstring(x, &size, &text);
    std::string result = text;
    sysmem_freeptr(text);
    return result;
}
} // namespace

class XmlTree : public FolderTest {
protected:
    // What a text becomes when it is read and written.
    std::string rewritten(const std::string& text, long result = 0) {
        const Document x = make_document();
        EXPECT_EQ(xmltree_document_read_frombuffer(x.get(), text.data(), (long)text.size()),
                  result);
        // The document is written even when the read was meant to fail, and that write must still
        // succeed; the answer is then whatever the tree held after the failure.
        const std::string name = (folder / "out.xml").string();
        atom argument = symbol_atom(name.c_str());
        EXPECT_EQ(xmltree_document_write(x.get(), nullptr, 1, &argument), 0);
        return read("out.xml");
    }
};

TEST_F(XmlTree, KeepsChildrenInOrder) {
    const Document x = make_document();
    xmltree_node* const root = &x->node;
    auto make = [&](const char* name) {
        return (xmltree_node*)xmltree_document_createelement(x.get(), gensym(name));
    };
    xmltree_node *b = make("b"), *d = make("d"), *a = make("a"), *c = make("c");
    xmltree_node_appendchild(root, b);
    xmltree_node_appendchild(root, d);
    // Null as the node to stand before means the front, so the names go from "bd" to "abd", and
    // with c before d to "abcd".
    xmltree_node_insertbefore(root, a, nullptr);
    xmltree_node_insertbefore(root, c, d);
    EXPECT_EQ(names(root), "abcd");
    // The root stands above c, so hanging it below c would close a circle that no walk could
    // leave. All three calls must refuse and change nothing, which the names after the next
    // removal show.
    EXPECT_EQ(xmltree_node_appendchild(c, root), -1); // a ring
    EXPECT_EQ(xmltree_node_appendchild(root, a), -1); // it would be there twice
    // A node with a parent isn't moved silently; it has to be removed from there first.
    EXPECT_EQ(xmltree_node_appendchild(c, a), -1);
    xmltree_node_removechild(root, b);
    EXPECT_EQ(names(root), "acd");
    xmltree_node_replacechild(root, make("x"), c);
    EXPECT_EQ(names(root), "axd");
    // A true answer means that p goes before q, so "greater" sorts downwards: x, d, a. Only first
    // letters are compared, which is enough for names of one letter.
    xmltree_node_sortchildlist(
        root, (method)(long (*)(xmltree_node*, xmltree_node*))[](xmltree_node * p, xmltree_node * q)
                  ->long { return *p->nodename->name > *q->nodename->name; });
    EXPECT_EQ(names(root), "xda");
    // The list is filled before the first removal, so root->firstchild means x throughout. That
    // takes one child from the middle, then the last, then the only one left.
    for (xmltree_node* each : {d, a, root->firstchild})
        xmltree_node_removechild(root, each);
    EXPECT_EQ(root->firstchild, nullptr);
    EXPECT_EQ(root->lastchild, nullptr);
}

TEST_F(XmlTree, ConvertsValuesBothWays) {
    const Document x = make_document();
    auto* const e = (xmltree_node*)xmltree_document_createelement(x.get(), gensym("e"));
    xmltree_node_appendchild(&x->node, e);
    symbol* const name = gensym("v");
    atom atoms[] = {long_atom(1), float_atom(2.5), symbol_atom("foo")};
    EXPECT_EQ(xmltree_element_setattribute(e, name, 3, atoms), 0);
    auto* const v = (xmltree_node*)xmltree_element_getattributenode(e, name);
    // Atoms are joined by single blanks, and the way back splits there: "3 x 4.5" gives a long, a
    // symbol and a float again.
    EXPECT_EQ(value(v), "1 2.5 foo");
    xmltree_node_setnodevalasstring(v, "3 x 4.5");
    long count = 0;
    // The call makes the array because it finds null here, so the test has to free it.
    atom* read = nullptr;
    xmltree_element_getattribute(e, name, &count, &read);
    EXPECT_EQ(describe(count, read), "l3 sx f4.5");
    sysmem_freeptr(read);
    // Asked for one long, the attribute with three atoms answers with its first.
    EXPECT_EQ(xmltree_element_getattribute_long(e, name), 3);

    atom comma[] = {symbol_atom("a"), typed_atom(ATYPE_COMMA, 0), symbol_atom("b"),
                    float_atom(1e300)};
    // The count of 3 leaves out the float. A comma sticks to the atom before it, hence "a, b" and
    // not "a , b".
    xmltree_node_nodevalue(v, nullptr, 3, comma);
    EXPECT_EQ(value(v), "a, b");
    xmltree_node_nodevalue(v, nullptr, 4, comma);
    // 1e300 has 301 digits before its point, so the text must get room for far more than a usual
    // number takes.
    EXPECT_GT(value(v).size(), 300u);

    // Of one type, into the room that there is.
    float numbers[3] = {1.5, -2, 7}, few[2] = {};
    EXPECT_EQ(xmltree_element_setattribute_float_array(e, name, 3, numbers), 0);
    // The answer is how many values the attribute has, 3, while only the 2 that fit are written; a
    // caller must not take the answer for the number of filled places.
    EXPECT_EQ(xmltree_element_getattribute_float_array(e, name, 2, few), 3);
    EXPECT_EQ(few[0], 1.5);
    EXPECT_EQ(few[1], -2);
    symbol *words[2] = {gensym("a"), gensym("b")}, *back[2] = {};
    EXPECT_EQ(xmltree_node_nodevalue_sym_array(v, 2, words), 0);
    EXPECT_EQ(xmltree_node_getnodevalue_sym_array(v, 2, back), 2);
    // Symbols are unique for their text, so comparing addresses compares the words.
    EXPECT_EQ(back[1], words[1]);

    // One attribute of each name.
    auto* const other = (xmltree_attribute*)xmltree_document_createattribute(x.get(), name);
    // The new node takes the place of the one with the same name, so the list still has one entry.
    // After one removal nothing is left, and the second answers -1.
    xmltree_element_setattributenode(e, other);
    EXPECT_EQ(xmltree_element_getattributenode(e, name), other);
    EXPECT_EQ(linklist_getsize(e->attributes), 1);
    EXPECT_EQ(xmltree_element_removeattribute(e, name), 0);
    EXPECT_EQ(xmltree_element_removeattribute(e, name), -1);
    xmltree_element_setattribute_long(e, name, 4);
    xmltree_element_removeattributenode(
        e, (xmltree_attribute*)xmltree_element_getattributenode(e, name));
    EXPECT_EQ(linklist_getsize(e->attributes), 0);
    EXPECT_EQ(x->node.nodename, common_sym(empty)); // only some kinds have a name
}

TEST_F(XmlTree, ForgetsItsFileWhenToldNone) {
    const Document x = make_document();
    atom name;
    atom_setsym(&name, gensym("a.xml"));
    // Clearing goes through the attribute with no atoms at all, and leaves the empty symbol
    // instead of null, so readers of filename need no check for null.
    object_attr_setvalueof(x.get(), gensym("filename"), 1, &name);
    EXPECT_EQ(x->filename, gensym("a.xml"));
    object_attr_setvalueof(x.get(), gensym("filename"), 0, nullptr);
    EXPECT_EQ(x->filename, common_sym(empty));
}

TEST_F(XmlTree, EditsCharacterData) {
    const Document x = make_document();
    auto* const t = (xmltree_charnode*)xmltree_document_createtextnode(x.get(), "abcdefg");
    // Ranges are cut to the seven letters. An offset of -5 becomes 0 and the count stays 2, giving
    // "ab"; an offset of 100 becomes the last letter, 6, giving "g"; a count of 100 ends with the
    // text. A count of 0 still gives a string to free.
    const struct {
        long offset, count;
        const char* text;
    } cases[] = {{2, 3, "cde"}, {2, 100, "cdefg"}, {-5, 2, "ab"}, {100, 5, "g"}, {2, 0, ""}};
    for (const auto& c : cases) {
        char* const part = xmltree_charnode_substringdata(t, c.offset, c.count);
        EXPECT_STREQ(part, c.text);
        sysmem_freeptr(part);
    }
    // Taking 3 letters from offset 2 leaves "abfg", whose length of 4 is also the offset for the
    // next insertion, just behind the end.
    xmltree_charnode_deletedata(t, 2, 3);
    EXPECT_STREQ(t->data, "abfg");
    xmltree_charnode_insertdata(t, 4, "!");
    xmltree_charnode_insertdata(t, 6, "lost");
    // The count of 100 reaches past the end and is cut, so the whole text gives way, and the
    // length must follow the data.
    xmltree_charnode_replacedata(t, 0, 100, "new");
    EXPECT_STREQ(t->data, "new");
    EXPECT_EQ(t->length, 3);
    // This node was never hung into the document, so the document won't free it.
    object_free(t);
}

TEST_F(XmlTree, WritesWhatItRead) {
    const std::string long_line(20000, 'x');
    // Each pair is what is read and what the file then holds; an empty second string marks a text
    // that must be refused. Text is trimmed line by line and indented with a tab for each level,
    // and blanks alone vanish. An instruction inside the element moves in front of it, and the
    // text around it closes up to "one line". A header is written only when the text named an
    // encoding, and then in small letters.
    const struct {
        std::string text, written;
    } cases[] = {
        {"<a>hello</a>", "<a>\n\thello\n</a>\n"},
        {"<a>  </a>", "<a>\n</a>\n"},
        {"<a>one <?go?>line</a>", "<?go ?>\n\n<a>\n\tone line\n</a>\n"},
        {"<a/>", "<a />\n"},
        {"<a>  one\n\n   two</a>", "<a>\n\tone\n\ttwo\n</a>\n"},
        {"<a b=\"&lt;&quot;&amp;\">&lt;</a>", "<a b=\"&lt;&quot;&amp;\">\n\t&lt;\n</a>\n"},
        {"<a><![CDATA[<&]]><!--<--></a>", "<a>\n\t<![CDATA[<&]]>\n\t<!--<-->\n</a>\n"},
        {"<a b='" + long_line + "'>" + long_line + "</a>",
         "<a b=\"" + long_line + "\">\n\t" + long_line + "\n</a>\n"},
        {"<?xml version='1.0' encoding='macintosh'?><a/>", ""},
        {"<?xml version='1.0'?><a/>", "<a />\n"},
        {"<?xml version='1.0' encoding='UTF-8'?><?go now?><a/>",
         "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n\n<?go now?>\n\n<a />\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text.substr(0, 60));
        EXPECT_EQ(rewritten(c.text, c.written.empty() ? -1 : 0), c.written);
    }
    posted();
}

TEST_F(XmlTree, IsPrinted) {
    const Document x = make_document();
    const std::string text = "<a b=\"1\" c=\"2\"><d/><e><f/></e></a>";
    EXPECT_EQ(xmltree_document_read_frombuffer(x.get(), text.data(), (long)text.size()), 0);
    // Earlier messages are fetched first, so the comparison below sees the print alone. Unlike the
    // file, the print indents with four blanks and ends without a line break.
    posted();
    xmltree_document_print(x.get());
    EXPECT_EQ(posted(), "<a b=\"1\" c=\"2\">\n    <d />\n    <e>\n        <f />\n    </e>\n</a>");
}

TEST_F(XmlTree, KeepsLettersInEveryEncoding) {
    // These letters take 2, 3 and 4 bytes in UTF-8, and the last needs a surrogate pair in UTF-16.
    // ISO-8859-1 has a place for the first only and US-ASCII for none, yet all must come back.
    const std::string letters = "é\u20AC\U0001F3B5";
    for (const char* encoding : {"utf-8", "utf-16", "iso-8859-1", "us-ascii"}) {
        SCOPED_TRACE(encoding);
        const Document x = make_document();
        xmltree_document_createheader(x.get(), gensym(encoding));
        auto* const e = (xmltree_node*)xmltree_document_createelement(x.get(), gensym("e"));
        xmltree_node_appendchild(&x->node, e);
        xmltree_node_appendchild(
            e, (xmltree_node*)xmltree_document_createtextnode(x.get(), letters.c_str()));
        xmltree_element_setattribute_sym(e, gensym("a"), gensym(letters.c_str()));
        const std::string name = (folder / "letters.xml").string();
        atom argument = symbol_atom(name.c_str());
        ASSERT_EQ(xmltree_document_write(x.get(), nullptr, 1, &argument), 0);
        // The second read starts with a full document, so it also shows that old content and a
        // known encoding don't get in the way.
        for (int time = 0; time < 2; ++time) { // once more into the same document
            ASSERT_EQ(xmltree_document_read(x.get(), nullptr, 1, &argument), 0);
            EXPECT_EQ(x->encoding, gensym(encoding));
            const xmltree_node* const back = x->node.firstchild;
            EXPECT_EQ(value((xmltree_node*)back->attributes->head->thing), letters);
            // The file sets text on an indented line of its own, so white space can surround the
            // letters; they are looked for, not compared as a whole. The attribute's value gets no
            // such layout and must be equal.
            EXPECT_NE(std::string(((xmltree_charnode*)back->firstchild)->data).find(letters),
                      std::string::npos);
        }
    }
}

TEST_F(XmlTree, TellsWhereATextIsWrong) {
    // The wrong end tag starts at offset 11, behind two lines of four bytes and the three of
    // "<c>". Its name is at 13, which is the offset told, and the message shows the line from
    // there on.
    rewritten("<a>\n<b>\n<c></b>\n</a>", -1);
    EXPECT_EQ(posted(),
              "xmltree_document: error reading buffer at byte offset 13 / mismatched tag\n"
              "line (3): b>");
}

TEST_F(XmlTree, BearsHostileTexts) {
    std::string deep, bomb = "<!DOCTYPE a [<!ENTITY e0 \"xxxxxxxxxx\">";
    // None of these elements is ever closed, so the read has to fail, and without using up the
    // stack on the way.
    for (int i = 0; i < 100000; ++i)
        deep += "<a>";
    // Every entity names the one before it ten times. With 10 letters in e0, e1 stands for 100 and
    // e11 for 10 to the power of 12, far more than could be written out.
    for (int i = 1; i < 12; ++i) {
        bomb += "<!ENTITY e" + std::to_string(i) + " \"";
        for (int n = 0; n < 10; ++n)
            bomb += "&e" + std::to_string(i - 1) + ";";
        bomb += "\">";
    }
    write("secret", "secret");
    const std::string outside =
        "<!DOCTYPE a [<!ENTITY e SYSTEM \"file://" + (folder / "secret").string() + "\">]>";
    rewritten(deep, -1);
    // The bracket that opened the declarations is closed only here. In an attribute the huge
    // entity makes the read fail; in the content below, the reference is left out and an empty
    // element remains.
    rewritten(bomb + "]><a b=\"&e11;\"/>", -1);
    EXPECT_EQ(rewritten(bomb + "]><a>&e11;</a>"), "<a />\n");
    // The entity points to a file that really exists in the test's folder, so an empty element
    // shows that its content was not brought in.
    EXPECT_EQ(rewritten(outside + "<a>&e;</a>"), "<a />\n");
    const std::string whole = "<?xml version='1.0' encoding='utf-8'?><a b='c'>d<![CDATA[e]]></a>";
    // Every beginning of the text is tried, from no bytes to all but the last one. Each is an
    // incomplete document and must answer -1, wherever the cut falls.
    for (size_t i = 0; i < whole.size(); ++i)
        rewritten(whole.substr(0, i), -1);
    posted();
}

TEST_F(XmlTree, LeavesOutWhatIsTooDeep) {
    const Document x = make_document();
    // The parser's handlers are called directly here, so the cursor, which tells them where the
    // next element goes, has to be set by hand.
    x->cursor = &x->node;
    // Attributes come as names and values in turn, with a null at the end.
    const char* pairs[] = {"a", "b", nullptr};
    // Elements below the limit get no node but must still be counted. Otherwise their end tags
    // would move the cursor up too early, and it would not be back at the document after as many
    // ends as starts.
    for (int i = 0; i < 100000; ++i)
        xmltree_document_xmlparse_element_start(x.get(), "e", pairs);
    xmltree_document_xmlparse_characterdata(x.get(), "text", 4);
    for (int i = 0; i < 100000; ++i)
        xmltree_document_xmlparse_element_end(x.get(), "e");
    EXPECT_EQ(x->cursor, &x->node);
    xmltree_document_xmlparse_element_start(x.get(), "f", pairs);
    // The new element stands beside the first, so the count of skipped levels is back at zero as
    // well.
    EXPECT_EQ(names(&x->node), "ef");

    xmltree_node *tops[2], *ends[2];
    for (int i = 0; i < 2; ++i) {
        auto make = [&] {
            return (xmltree_node*)xmltree_document_createelement(x.get(), gensym("g"));
        };
        // Each chain is built from the bottom upwards: the new node becomes the parent of the
        // former top. With the first node that makes 1201 levels, and ends[i] stays the deepest.
        tops[i] = ends[i] = make();
        for (int n = 0; n < 1200; ++n) {
            xmltree_node* const above = make();
            ASSERT_EQ(xmltree_node_appendchild(above, tops[i]), 0);
            tops[i] = above;
        }
    }
    // One chain below the other would have 2402 levels. The refusal has to look at the depth of
    // the whole branch and not just at its top, and it leaves tops[1] loose, so that it can be
    // hung into the document afterwards.
    EXPECT_NE(xmltree_node_appendchild(ends[0], tops[1]), 0);
    EXPECT_NE(xmltree_node_insertbefore(ends[0], tops[1], nullptr), 0);
    EXPECT_EQ(xmltree_node_appendchild(&x->node, tops[0]), 0);
    EXPECT_EQ(xmltree_node_appendchild(&x->node, tops[1]), 0);

    int64_t levels = 0; // as many as other texts may have, and the document
    // Each node goes below the last one until the tree refuses. The break skips the increment, so
    // levels counts only the nodes that were taken, and the refused one is freed here.
    for (xmltree_node* last = &x->node;; ++levels) {
        auto* const next = (xmltree_node*)xmltree_document_createelement(x.get(), gensym("h"));
        if (xmltree_node_appendchild(last, next)) {
            object_free(next);
            break;
        }
        last = next;
    }
    EXPECT_EQ(levels, json_max_nesting + 1);
}

TEST_F(XmlTree, WritesAnyDataReadably) {
    const Document x = make_document();
    auto* const e = (xmltree_node*)xmltree_document_createelement(x.get(), gensym("e"));
    xmltree_node_appendchild(&x->node, e);
    // A CDATA section ends at the first "]]>", so this data can't stand in a single one.
    xmltree_node_appendchild(
        e, (xmltree_node*)xmltree_document_createcdatasection(x.get(), "a]]>b]]>"));
    // A blank goes between two hyphens and also behind the last one, which would otherwise touch
    // the end mark of the comment.
    xmltree_node_appendchild(e,
                             (xmltree_node*)xmltree_document_createcomment(x.get(), "--a --> b-"));
    atom name = symbol_atom((folder / "data.xml").c_str());
    ASSERT_EQ(xmltree_document_write(x.get(), nullptr, 1, &name), 0);
    ASSERT_EQ(xmltree_document_read(x.get(), nullptr, 1, &name), 0);
    std::string data, comments;
    // The pieces are joined across siblings, as the data may come back in several sections. Only
    // their sum has to equal what was put in.
    for (const xmltree_node* n = x->node.firstchild->firstchild; n; n = n->nextsibling)
        if (n->nodetype == gensym("cdata"))
            data += ((const xmltree_charnode*)n)->data;
        else if (n->nodetype == gensym("comment"))
            comments += ((const xmltree_charnode*)n)->data;
    EXPECT_EQ(data, "a]]>b]]>");
    EXPECT_EQ(comments, "- -a - -> b- "); // no comment can hold two hyphens in a row
}

TEST_F(XmlTree, CollectsText) {
    const Document x = make_document();
    // Runs of white space shrink to one blank, double quotes become single ones, and neither the
    // blank text nor the one with TEXT_HERE leaves a trace in the result.
    const std::string text = "<a>  alpha \n\t x<b>\"beta\"</b><c>see TEXT_HERE</c><d> </d></a>";
    xmltree_document_read_frombuffer(x.get(), text.data(), (long)text.size());
    _linklist* const texts = xmltree_document_getelementsbytagname(x.get(), gensym("text"));
    // The size includes the closing zero: "alpha x" has 7 letters and fills 8 bytes exactly, and
    // the text that follows is dropped.
    for (const auto& [size, expected] :
         {std::pair(100, "alpha x 'beta'"), std::pair(8, "alpha x")}) {
        char buffer[100];
        // One context goes through the calls for all texts, so each call goes on where the one
        // before it stopped in the buffer.
        xml_textslurp_context to = {buffer, size, 0};
        linklist_funall(texts, (method)xml_textslurp, &to);
        EXPECT_STREQ(buffer, expected);
    }
    linklist_chuck(texts);
}

namespace {
// Arguments for calls that lack another one.
struct Ordinary {
    // It comes first because the nodes below are made with it. Members are destroyed in reverse,
    // after the destructor's body, so the nodes are freed while their document still lives.
    Document document = make_document();
    xmltree_node* element =
        (xmltree_node*)xmltree_document_createelement(document.get(), gensym("a"));
    void* text = xmltree_document_createtextnode(document.get(), "some text");
    void* attribute = xmltree_document_createattribute(document.get(), gensym("b"));
    long number = 0;
    float fraction = 0;
    symbol* name = gensym("b");
    atom one = long_atom(1);
    atom* atoms = nullptr;
    char* letters = nullptr;

    ~Ordinary() {
        for (void* each : {(void*)element, text, attribute})
            object_free(each);
    }
    // Picks an argument by its type when the call is compiled. Numbers are 1, places for results
    // are members, and a type that isn't listed, such as a callback, gets null. The long for a
    // count is set to 0 every time, so no call sees the count of the one before.
    template <class T> T value() {
        if constexpr (std::is_arithmetic_v<T>)
            return 1;
        else if constexpr (std::is_same_v<T, xmltree_document*>)
            return document.get();
        else if constexpr (std::is_same_v<T, xmltree_node*>)
            return element;
        else if constexpr (std::is_same_v<T, xmltree_charnode*>)
            return (T)text;
        else if constexpr (std::is_same_v<T, xmltree_attribute*>)
            return (T)attribute;
        else if constexpr (std::is_same_v<T, symbol*>)
            return name;
        else if constexpr (std::is_same_v<T, const char*>)
            return "text";
        else if constexpr (std::is_same_v<T, long*>)
            return &(number = 0);
        else if constexpr (std::is_same_v<T, float*>)
            return &fraction;
        else if constexpr (std::is_same_v<T, symbol**>)
            return &name;
        else if constexpr (std::is_same_v<T, atom*>)
            return &one;
        else if constexpr (std::is_same_v<T, atom**>)
            return &atoms;
        else if constexpr (std::is_same_v<T, char**>)
            return &letters;
        else
            return nullptr;
    }
    // Only a result of type void* is freed as an object; a pointer with a type is left alone. What
    // a call put into atoms or letters is freed and set to null, so the next call starts with
    // empty places and nothing is freed twice.
    template <class Result> void take(Result result) {
        if constexpr (std::is_same_v<Result, void*>) // a new one
            object_free(result);
        sysmem_freeptr(std::exchange(atoms, nullptr));
        sysmem_freeptr(std::exchange(letters, nullptr));
    }
};
} // namespace

// Plug-ins ask for the value of an attribute that isn't there, or change a text that they didn't
// get.
TEST_F(XmlTree, BearsWhatIsMissing) {
    Ordinary ordinary;
    // The fold makes one call of without_each for each function, in the order written. The
    // functions keep their own types, from which the fitting arguments can be chosen.
    const auto each = [&](auto... functions) { (without_each(functions, ordinary), ...); };
    each(xmltree_document_createelement, xmltree_document_createattribute,
         xmltree_document_createtextnode, xmltree_document_createcomment,
         xmltree_document_createcdatasection, xmltree_document_createheader,
         xmltree_document_createprocessinginstruction, xmltree_document_getelementsbytagname,
         xmltree_document_read_frombuffer, xmltree_document_print);
    each(xmltree_node_appendchild, xmltree_node_insertbefore, xmltree_node_replacechild,
         xmltree_node_removechild, xmltree_node_removeallchildren, xmltree_node_haschildnodes,
         xmltree_node_sortchildlist, xmltree_node_clonenode, xmltree_node_nodevalue,
         xmltree_node_getnodevalue, xmltree_node_setnodevalasstring,
         xmltree_node_getnodevalasstring, xmltree_node_write, xmltree_convert_entities);
    each(xmltree_element_getelementsbytagname, xmltree_element_getattribute,
         xmltree_element_setattribute, xmltree_element_removeattribute,
         xmltree_element_getattributenode, xmltree_element_setattributenode,
         xmltree_element_removeattributenode);
    each(xmltree_charnode_appenddata, xmltree_charnode_insertdata, xmltree_charnode_deletedata,
         xmltree_charnode_replacedata, xmltree_charnode_substringdata);
// The name of the type is pasted into eight function names, so TYPED(sym) covers reading and
// writing, one value and many, on nodes and on elements.
#define TYPED(kind)                                                                                \
    each(xmltree_node_getnodevalue_##kind, xmltree_node_nodevalue_##kind,                          \
         xmltree_node_getnodevalue_##kind##_array, xmltree_node_nodevalue_##kind##_array,          \
         xmltree_element_getattribute_##kind, xmltree_element_setattribute_##kind,                 \
         xmltree_element_getattribute_##kind##_array, xmltree_element_setattribute_##kind##_array)
    TYPED(sym);
    TYPED(long);
    TYPED(float);
#undef TYPED
    // For these two the code itself matters as well: a missing node is an error and not a quiet
    // success.
    EXPECT_EQ(xmltree_charnode_insertdata(nullptr, 0, "x"), KERR_GENERIC);
    EXPECT_EQ(xmltree_node_setnodevalasstring(nullptr, "x"), KERR_GENERIC);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
