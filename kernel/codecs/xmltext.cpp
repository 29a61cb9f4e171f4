// XML text to and from trees. The parser hands over UTF-8, whatever the file is written in, and
// loads nothing from outside.
#include "kernel/codecs/xmltext.h"

#include "kernel/codecs/json.h"
#include "kernel/text/wholechars.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"

#include <expat.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

static xmltree_document* document(void* x) {
    return (xmltree_document*)x;
}

// --- Reading

// Whether the parse is in a node that was too deep or found no memory. What is in it is left out.
static bool is_left_out(const xmltree_document* x) {
    // `depth` counts each node that was opened, while the cursor moves only onto those that were
    // attached. So `depth` runs ahead of the cursor's level inside a node that was left out.
    return x->depth > x->cursor->level;
}

// Takes over the node: it is either attached at the cursor or freed here. Null, from a failed
// creation, gives false as well, so callers can pass on what they made without a test.
static bool append(xmltree_document* x, void* node) {
    if (!node)
        return false;
    if (!is_left_out(x) && !xmltree_node_appendchild(x->cursor, (xmltree_node*)node))
        return true;
    object_free(node);
    return false;
}

static bool enter(xmltree_document* x, void* node) {
    const bool there = append(x, node);
    if (there)
        x->cursor = (xmltree_node*)node;
    // Counted even when the node was left out, because its end will call `leave` all the same.
    ++x->depth;
    return there;
}

static void leave(xmltree_document* x) {
    if (x->depth < 1)
        return;
    // Must be asked before `depth` drops. With the cursor at level 2 and `depth` 3, the node that
    // ends was left out; after the decrement both would be 2, and the cursor would wrongly move to
    // its parent.
    const bool was_left_out = is_left_out(x);
    --x->depth;
    if (!was_left_out && x->cursor->parentnode)
        x->cursor = x->cursor->parentnode;
}

void xmltree_document_xmlparse_element_start(void* data, const char* name, const char** pairs) {
    xmltree_document* const x = document(data);
    // After a successful `enter` the cursor is the new element, which is why the attributes below
    // are added to `x->cursor`.
    if (!enter(x, xmltree_document_createelement(x, gensym(name))))
        return;
    for (; *pairs; pairs += 2) { // the parser refuses a name that comes twice
        auto* const attribute =
            (xmltree_attribute*)xmltree_document_createattribute(x, gensym(pairs[0]));
        // The element stays, without this attribute and those after it.
        if (!attribute)
            return;
        attribute->specified = 1;
        // The value is set before the attribute is added. If either step fails, the element
        // doesn't hold the attribute, so it is freed here.
        if (xmltree_node_setnodevalasstring(&attribute->node, pairs[1]) ||
            xmltree_element_addattribute(x->cursor, attribute))
            object_free(attribute);
    }
}

void xmltree_document_xmlparse_element_end(void* data, const char*) {
    leave(document(data));
}

static void add_text(xmltree_document* x, std::string_view text) {
    static symbol* const s_text = gensym("text");
    static symbol* const s_cdata = gensym("cdata");
    if (is_left_out(x))
        return;
    xmltree_node* const cursor = x->cursor;
    // Inside a CDATA section the text goes into the section itself. Elsewhere it joins the last
    // child if that is a text node, or else starts a new one: "a<!--b-->c" gives a text, a comment
    // and another text.
    xmltree_node* at = cursor->nodetype == s_cdata ? cursor : cursor->lastchild;
    if (!at || (at != cursor && at->nodetype != s_text)) {
        at = (xmltree_node*)xmltree_document_createtextnode(x, nullptr);
        if (!append(x, at))
            return; // out of memory
    }
    xmltree_charnode_addtext((xmltree_charnode*)at, text);
}

void xmltree_document_xmlparse_characterdata(void* data, const char* bytes, int count) {
    add_text(document(data), {bytes, (size_t)count});
}

// A comment has no content that arrives later, so it is appended without becoming the cursor.
void xmltree_document_xmlparse_comment(void* data, const char* text) {
    append(document(data), xmltree_document_createcomment(document(data), text));
}

// The section becomes the cursor, so that `add_text` finds it until the end of the section calls
// `leave`.
void xmltree_document_xmlparse_cdata_start(void* data) {
    enter(document(data), xmltree_document_createcdatasection(document(data), nullptr));
}

void xmltree_document_xmlparse_cdata_end(void* data) {
    leave(document(data));
}

void xmltree_document_xmlparse_default(void*, const char*, int) {
}

void xmltree_document_xmlparse_doctype_start(void*, const char*, const char*, const char*, int) {
}

void xmltree_document_xmlparse_doctype_end(void*) {
}

namespace {
// One parse. Character data comes in pieces, which are put together here: a node that grew with
// each of them would be copied as often.
struct Parse {
    xmltree_document* x;
    XML_Parser parser;
    std::string text;
    bool toodeep = false;

    // Has to run before a node is opened, closed or added. Later, the cursor or its last child
    // would be another one, and the text would land in the wrong place.
    void flush() {
        if (!text.empty())
            add_text(x, text);
        text.clear();
    }

    static Parse& of(void* data) { return *(Parse*)data; }
    // For handlers that change the tree: writes out the waiting text, then gives the document that
    // the exported handlers expect.
    static xmltree_document* flushed(void* data) {
        of(data).flush();
        return of(data).x;
    }

    static void declaration(void* data, const char*, const char* encoding, int) {
        if (!encoding) // or it is that of an entity, or there is none
            return xmltree_document_createheader(of(data).x, nullptr);
        std::string name = encoding;
        // `Output` knows the encodings by their lower-case names, so "UTF-16" has to become
        // "utf-16".
        lower_string(name.data());
        xmltree_document_createheader(of(data).x, gensym(name.c_str()));
    }
    static void start(void* data, const char* name, const char** pairs) {
        Parse& parse = of(data);
        parse.flush();
        // Tested before the node is made. XML_FALSE makes the stop final: XML_Parse then reports
        // an error, which ends the loop in `xmltree_document_parse`, and `toodeep` selects the
        // message.
        if (parse.x->depth >= json_max_nesting) { // nodes are freed and written recursively
            parse.toodeep = true;
            return (void)XML_StopParser(parse.parser, XML_FALSE);
        }
        xmltree_document_xmlparse_element_start(parse.x, name, pairs);
    }
    static void end(void* data, const char* name) {
        xmltree_document_xmlparse_element_end(flushed(data), name);
    }
    static void characters(void* data, const char* bytes, int count) {
        Parse& parse = of(data);
        // Keeps the collected text from growing past INT_MAX / 2 bytes. The next piece still joins
        // the same node, as `add_text` continues a text node that comes last.
        if (parse.text.size() + (size_t)count > INT_MAX / 2)
            parse.flush();
        parse.text.append(bytes, (size_t)count);
    }
    static void comment(void* data, const char* text) {
        xmltree_document_xmlparse_comment(flushed(data), text);
    }
    static void cdata_start(void* data) { xmltree_document_xmlparse_cdata_start(flushed(data)); }
    static void cdata_end(void* data) { xmltree_document_xmlparse_cdata_end(flushed(data)); }
    // Makes no node, so the text around it is one.
    static void instruction(void* data, const char* target, const char* content) {
        xmltree_document_createprocessinginstruction(of(data).x, gensym(target), gensym(content));
    }
    static void ignored(void*, const char*, int) {}
};
} // namespace

// Has to be called before the parser is freed, since the position and the error code are read from
// it.
static void post_problem(const Parse& parse, const char* text, long length, const char* pathname) {
    // The parser gives -1 when it has no position. The clamp keeps the offset within the text, so
    // the pointers made from it are valid.
    const long offset = std::clamp(XML_GetCurrentByteIndex(parse.parser), 0L, length);
    const char* const what = parse.toodeep ? "elements are nested too deep"
                                           : XML_ErrorString(XML_GetErrorCode(parse.parser));
    if (pathname)
        error("xmltree_document: error reading file %s at byte offset %d / %s", pathname,
              (int)offset, what);
    else
        error("xmltree_document: error reading buffer at byte offset %d / %s", (int)offset, what);
    // Shows at most 255 bytes from the offset on, up to the first zero or line end. The length 3
    // is needed because the set itself starts with a zero.
    const std::string_view rest(text + offset, (size_t)std::min(length - offset, 255L));
    const size_t end = std::min(rest.find_first_of(std::string_view("\0\n\r", 3)), rest.size());
    error("line (%d): %s", (int)(1 + std::count(text, text + offset, '\n')),
          std::string(rest.substr(0, (size_t)whole_characters(rest.data(), (long)end))).c_str());
}

// Adds to the document and doesn't empty it first. After an error, the nodes read so far remain in
// it.
long xmltree_document_parse(xmltree_document* x, const char* text, long length,
                            const char* pathname) {
    x->cursor = &x->node;
    x->depth = 0;
    // With null the parser takes the encoding from the text itself.
    Parse parse{x, XML_ParserCreate(nullptr), {}};
    if (!parse.parser) {
        error("xmltree_document: could not allocate memory for parser");
        return KERR_OUT_OF_MEMORY;
    }
    // The handlers get this pointer as their data, so those of `Parse` are registered. The
    // exported ones take the document itself and would misread it.
    XML_SetUserData(parse.parser, &parse);
    XML_SetXmlDeclHandler(parse.parser, Parse::declaration);
    XML_SetElementHandler(parse.parser, Parse::start, Parse::end);
    XML_SetDefaultHandler(parse.parser, Parse::ignored); // also keeps entities from unfolding
    XML_SetCharacterDataHandler(parse.parser, Parse::characters);
    XML_SetCommentHandler(parse.parser, Parse::comment);
    XML_SetCdataSectionHandler(parse.parser, Parse::cdata_start, Parse::cdata_end);
    XML_SetProcessingInstructionHandler(parse.parser, Parse::instruction);

    // The parser counts in ints.
    bool well = true;
    // An empty text still needs one call, in which the parser reports that there is no element.
    // Adding `last` then moves `done` past `length` and ends the loop, for 0 bytes as for 10,
    // where `done` becomes 11.
    for (long done = 0; well && done <= length;) {
        const int part = (int)std::min(length - done, (long)INT_MAX / 2);
        const bool last = done + part == length;
        well = XML_Parse(parse.parser, text + done, part, last) == XML_STATUS_OK;
        done += part + last;
    }
    // After an error, text may still be waiting that was read before it.
    parse.flush();
    if (!well)
        post_problem(parse, text, length, pathname);
    XML_ParserFree(parse.parser);
    return well ? 0 : KERR_GENERIC;
}

long xmltree_document_read_frombuffer(xmltree_document* x, const char* text, long length) {
    return x && text && length >= 0 ? xmltree_document_parse(x, text, length, nullptr)
                                    : (long)KERR_GENERIC;
}

// --- Writing

static std::string escaped(std::string_view text) {
    std::string result;
    result.reserve(text.size() + 16);
    for (const char c : text)
        switch (c) {
        case '"':
            result += "&quot;";
            break;
        case '&':
            result += "&amp;";
            break;
        case '<':
            result += "&lt;";
            break;
        case '>':
            result += "&gt;";
            break;
        default:
            result += c;
        }
    return result;
}

// Null means that nothing had to be replaced, or that memory or an argument was missing; `*length`
// is then unchanged. Otherwise the caller owns the new text, which ends in a zero that `*length`
// doesn't count.
char* xmltree_convert_entities(const char* text, long* length) {
    if (!text || !length)
        return nullptr;
    const std::string made = escaped({text, (size_t)std::max(*length, 0L)});
    // Each replacement is longer than its character, so an equal length proves that none took
    // place.
    if ((long)made.size() == *length)
        return nullptr;
    auto* const result = (char*)sysmem_newptr(made.size() + 1);
    if (result) {
        memcpy(result, made.c_str(), made.size() + 1);
        *length = (long)made.size();
    }
    return result;
}

namespace {
// Collects the text in the document's encoding. What that lacks becomes "&#N;" where it may stand,
// else "?".
class Output {
public:
    explicit Output(const symbol* encoding) {
        const std::string_view name = encoding ? encoding->name : "utf-8";
        // The limit is the first code that the encoding lacks. A name that isn't listed here is
        // treated like UTF-8.
        limit = name == "us-ascii" ? 0x80 : name == "iso-8859-1" ? 0x100 : 0x110000;
        wide = name == "utf-16";
        if (wide)
            unit(0xFEFF); // without it the parser takes the low byte for the first
    }

    // `references` may be true only for text and attribute values. In names, comments and CDATA
    // sections "&#N;" would not be read as a letter.
    void add(std::string_view text, bool references = false) {
        // UTF-8 goes through as it is, so damaged bytes are replaced only for the other encodings.
        if (limit > 0x10FFFF && !wide) {
            result += text;
            return;
        }
        for (size_t i = 0; i < text.size();) {
            const uint32_t c = character(text, i);
            if (wide) {
                // Codes from 0x10000 on take two units: 0x1F600 less 0x10000 is 0xF600, which
                // gives D83D and DE00.
                if (c >= 0x10000) {
                    unit(0xD800 + ((c - 0x10000) >> 10));
                    unit(0xDC00 + ((c - 0x10000) & 0x3FF));
                } else {
                    unit(c);
                }
            } else if (c < limit) {
                result += (char)c;
            } else if (references) {
                // In us-ascii, U+00E9 becomes "&#233;".
                result += "&#" + std::to_string(c) + ";";
            } else {
                result += '?';
            }
        }
    }

    std::string result;

private:
    // The high byte comes first, which fits the mark FE FF that the constructor writes.
    void unit(uint32_t value) {
        result += (char)(value >> 8);
        result += (char)value;
    }

    // Damaged text gives U+FFFD.
    static uint32_t character(std::string_view text, size_t& i) {
        const auto first = (unsigned char)text[i++];
        if (first < 0x80)
            return first;
        // The number of bytes that follow also gives the mask for the first one: 0x1F, 0x0F and
        // 0x07 for one, two and three.
        int more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
        uint32_t c = first & (0x3F >> more);
        for (; more; --more) {
            // A stray byte from 0x80 to 0xBF fails here as well. The byte that breaks a sequence
            // isn't consumed, so it is read afresh as the start of the next letter. At least one
            // byte is used per call, so the loop in `add` ends.
            if (first < 0xC0 || i >= text.size() || ((unsigned char)text[i] & 0xC0) != 0x80)
                return 0xFFFD;
            c = c << 6 | ((unsigned char)text[i++] & 0x3F);
        }
        return c > 0x10FFFF || (c >= 0xD800 && c < 0xE000) ? 0xFFFD : c;
    }

    uint32_t limit;
    bool wide;
};
} // namespace

static constexpr std::string_view blanks = " \t\n\r";

// Each line that isn't blank, indented anew.
static void write_textnode(Output& out, std::string_view text, long depth) {
    for (;;) {
        // Takes away empty lines and the old indentation in one go. When only blanks are left, the
        // position is npos, and the minimum turns it into the whole size.
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        if (text.empty())
            return;
        std::string_view line = text.substr(0, text.find_first_of("\n\r"));
        text.remove_prefix(line.size());
        // At depth 1, "  a \n\n b" thus becomes two lines, "a" and "b", each behind one tab.
        while (!line.empty() && isspace((unsigned char)line.back()))
            line.remove_suffix(1);
        out.add(std::string((size_t)std::max(depth, 0L), '\t'));
        // Escaping comes first. The other way round, the "&" of a reference made by `add` would be
        // escaped too.
        out.add(escaped(line), true);
        out.add("\n");
    }
}

// The end mark in the data itself is split between two sections.
static std::string cdata_text(std::string_view data) {
    std::string result;
    // Cuts behind the two brackets, so that ">" opens the next section: "a]]>b" becomes
    // "a]]]]><![CDATA[>b". A reader joins the sections to the same data.
    for (size_t mark; (mark = data.find("]]>")) != data.npos; data.remove_prefix(mark + 2)) {
        result += data.substr(0, mark + 2);
        result += "]]><![CDATA[";
    }
    return result += data;
}

// No comment may hold two hyphens in a row, or end in one.
static std::string comment_text(std::string_view data) {
    std::string result;
    for (const char c : data) {
        // "a--b" becomes "a- -b", and "a-" gets a space at its end, so such a comment isn't read
        // back exactly as it was.
        if (c == '-' && !result.empty() && result.back() == '-')
            result += ' ';
        result += c;
    }
    return !result.empty() && result.back() == '-' ? result + ' ' : result;
}

// Calls itself for each level of the tree. Text, CDATA and comment nodes end in the first branch;
// the rest is written as an element.
static void write_node(Output& out, const xmltree_node* x, long depth) {
    const std::string_view type = x->nodetype->name;
    const std::string tabs((size_t)std::max(depth, 0L), '\t');
    if (type == "text" || type == "cdata" || type == "comment") {
        const auto* const node = (const xmltree_charnode*)x;
        const std::string_view data(node->data ? node->data : "", (size_t)node->length);
        if (type == "text")
            return write_textnode(out, data, depth);
        out.add(tabs);
        out.add(type == "cdata" ? "<![CDATA[" : "<!--");
        out.add(type == "cdata" ? cdata_text(data) : comment_text(data));
        out.add(type == "cdata" ? "]]>\n" : "-->\n");
        return;
    }
    out.add(tabs);
    out.add("<");
    out.add(x->nodename->name);
    if (x->attributes)
        for (const linklistelem* e = x->attributes->head; e; e = e->next) {
            auto* const attribute = (const xmltree_node*)e->thing;
            out.add(" ");
            out.add(attribute->nodename->name);
            out.add("=\"");
            out.add(escaped(xmltree_valuetext(attribute)), true);
            out.add("\"");
        }
    // An element without children is closed in its own tag.
    if (!x->firstchild)
        return out.add(" />\n");
    out.add(">\n");
    for (const xmltree_node* child = x->firstchild; child; child = child->nextsibling)
        write_node(out, child, depth + 1);
    out.add(tabs);
    out.add("</");
    out.add(x->nodename->name);
    out.add(">\n");
}

std::string xmltree_document_text(const xmltree_document* x) {
    Output out(x->encoding);
    // XML allows the declaration only at the very start, so it goes before the instruction and the
    // nodes.
    if (x->declaration)
        out.add(std::string("<?xml version=\"1.0\" encoding=\"") + x->encoding->name +
                "\" standalone=\"yes\"?>\n\n");
    if (x->has_instruction)
        out.add(std::string("<?") + x->instruction_target->name + " " + x->instruction_data->name +
                "?>\n\n");
    for (const xmltree_node* child = x->node.firstchild; child; child = child->nextsibling)
        write_node(out, child, 0);
    return std::move(out.result);
}

void xmltree_node_write(xmltree_node* x, sysfile* file, long depth) {
    if (!x || !file)
        return;
    // Without an encoding the output is UTF-8 and has no byte order mark, so a node can be written
    // into the middle of a file.
    Output out(nullptr);
    write_node(out, x, depth);
    uint64_t count = out.result.size();
    sysfile_write(file, &count, out.result.data());
}

// --- For people

static void print_node(const xmltree_node* x, long depth) {
    const std::string indent((size_t)depth * 4, ' ');
    std::string line = indent + "<" + x->nodename->name;
    if (x->attributes)
        for (const linklistelem* e = x->attributes->head; e; e = e->next) {
            auto* const attribute = (const xmltree_node*)e->thing;
            line += std::string(" ") + attribute->nodename->name + "=\"" +
                    xmltree_valuetext(attribute) + "\"";
        }
    // The line is passed as an argument and not as the format, so a "%" in a value does no harm.
    if (!x->firstchild)
        return post("%s />", line.c_str());
    post("%s>", line.c_str());
    for (const xmltree_node* child = x->firstchild; child; child = child->nextsibling)
        print_node(child, depth + 1);
    post("%s</%s>", indent.c_str(), x->nodename->name);
}

void xmltree_document_print(xmltree_document* x) {
    for (const xmltree_node* child = x ? x->node.firstchild : nullptr; child;
         child = child->nextsibling)
        print_node(child, 0);
}

// Adds the text of one node to what earlier calls collected in `to`, so `used` must be 0 before
// the first call. Other kinds of node, empty ones and those with the placeholder change nothing.
void xml_textslurp(xmltree_node* x, xml_textslurp_context* to) {
    const auto* const node = (const xmltree_charnode*)x;
    if (strcmp(x->nodetype->name, "text") || !node->length || !node->data ||
        strstr(node->data, "TEXT_HERE"))
        return;
    const char* from = node->data;
    while (isspace((unsigned char)*from))
        ++from;
    if (!*from || to->capacity < 1)
        return;
    auto add = [&](char c) {
        // One byte is kept for the final zero. What doesn't fit is dropped without notice.
        if (to->used < to->capacity - 1)
            to->buffer[to->used++] = c;
    };
    // Separates this text from that of the node before.
    if (to->used)
        add(' ');
    // Double quotes become single ones, and a run of blanks becomes one space, written at its last
    // character: `say "hi"`, two spaces and `now` give `say 'hi' now`.
    for (; *from; ++from) {
        const bool blank = blanks.find(*from) != blanks.npos;
        if (!blank)
            add(*from == '"' ? '\'' : *from);
        else if (blanks.find(from[1]) == blanks.npos) // the last one of several
            add(' ');
    }
    // A full buffer may have cut a letter of several bytes, so the count goes back to whole
    // letters before the zero is set.
    to->used = whole_characters(to->buffer, to->used);
    to->buffer[to->used] = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
