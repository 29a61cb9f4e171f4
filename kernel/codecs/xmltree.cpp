// The nodes of XML documents, and what can be done with them.
#include "kernel/codecs/xmltree.h"

#include "kernel/codecs/json.h"
#include "kernel/codecs/xmltext.h"
#include "kernel/object/header.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "kernel/text/numbertext.h"
#include "kernel/text/textbuffer.h"
#include "kernel/text/wholechars.h"
#include "system/smallclass.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/xmlnodes.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Builds and edits trees of XML nodes and offers them to the object system as six classes.
// xmltree_init makes those classes and must run before a node is created, since the constructors
// allocate from them. A document's create methods give a node its owner but no place; appendchild
// or insertbefore then puts it into the parent's child list, which owns it from there on. The
// parent, sibling, first and last pointers mirror that list and are brought up to date with each
// change. Values are held either as atoms or as text and converted when read, while character data
// is edited through one splice routine.
static constexpr long most_values = 2048;
// The document is at level 0, and can_adopt still accepts a node that lands exactly on this level
// but none below it.
static constexpr int deepest_level = json_max_nesting + 1; // they are freed recursively

// Held while children change.
namespace {
// The lock must let the same thread in again: replacechild holds a Region while insertbefore and
// removechild each take their own. Being a scope object, it is also left on each early return.
struct Region {
    Region() { critical_enter(nullptr); }
    ~Region() { critical_exit(nullptr); }
    Region(const Region&) = delete;
    Region& operator=(const Region&) = delete;
};
} // namespace

// The text need not end in a null byte, as the copy adds its own: "ab" takes three bytes. Returns
// null when memory runs out, which callers report or pass on.
static char* copy_text(std::string_view text) {
    auto* const copy = (char*)sysmem_newptr(text.size() + 1);
    if (copy) {
        memcpy(copy, text.data(), text.size());
        copy[text.size()] = 0;
    }
    return copy;
}

// --- Start and end

long xmltree_node_new(xmltree_node* x, symbol* nodetype) {
    // The object header in front is skipped because the object system has already filled it in;
    // only the node's own fields are cleared.
    memset((char*)x + sizeof(object), 0, sizeof *x - sizeof(object));
    x->nodename = common_sym(empty);
    x->nodetype = nodetype ? nodetype : common_sym(empty);
    return 0;
}

// The one symbol serves as both type and name, so a text node is called "text". The name is set
// after xmltree_node_new, which would otherwise leave it empty. The length and data lie behind the
// node part, so its memset doesn't reach them.
long xmltree_charnode_new(xmltree_charnode* x, symbol* name) {
    xmltree_node_new(&x->node, name);
    x->node.nodename = name;
    x->length = 0;
    x->data = nullptr;
    return 0;
}

// Leaves the node with form 0, no value. Form 1 means value_atoms and value_count hold it, form 2
// means value_text does. Setters come through here first, so that at most one form is ever filled.
static void clear_value(xmltree_node* x) {
    sysmem_freeptr(x->value_atoms);
    sysmem_freeptr(x->value_text);
    x->value_atoms = nullptr;
    x->value_text = nullptr;
    x->value_count = 0;
    x->value_form = 0;
}

void xmltree_node_free(xmltree_node* x) {
    // Each field is emptied before its list is freed, so the node never points to a list that is
    // being torn down. The lists own their nodes, so a whole subtree goes with them, one call
    // deeper for each level.
    for (_linklist** list : {&x->childnodes, &x->attributes})
        if (_linklist* const held = std::exchange(*list, nullptr))
            object_free(held);
    x->firstchild = x->lastchild = nullptr;
    clear_value(x);
}

void xmltree_charnode_free(xmltree_charnode* x) {
    // The character data belongs to this node alone and goes first; the shared part of the node
    // follows.
    sysmem_freeptr(std::exchange(x->data, nullptr));
    x->length = 0;
    xmltree_node_free(&x->node);
}

// --- Children

// After a change at an index or in the whole list.
static void relink(xmltree_node* parent) {
    // The list is the authority and these two fields are copies of its ends. A missing or empty
    // list gives null for both.
    const linklistelem* const head = parent->childnodes ? parent->childnodes->head : nullptr;
    const linklistelem* const tail = parent->childnodes ? parent->childnodes->tail : nullptr;
    parent->firstchild = head ? (xmltree_node*)head->thing : nullptr;
    parent->lastchild = tail ? (xmltree_node*)tail->thing : nullptr;
}

// Either side may be null and then only the other is written: with no left neighbour, b becomes a
// first child, and with no right neighbour, a becomes a last one.
static void link_siblings(xmltree_node* a, xmltree_node* b) {
    if (a)
        a->nextsibling = b;
    if (b)
        b->previoussibling = a;
}

// In document order, without calling itself: trees may be deep.
static xmltree_node* next_in_document(xmltree_node* x, const xmltree_node* root) {
    // Goes down first, then right, then up. For a root with children a and c, where a holds b, the
    // order is root, a, b, c. From b the loop climbs to a, which has a next sibling; from c it
    // climbs to the root and ends, so siblings of the root are not visited.
    if (x->firstchild)
        return x->firstchild;
    while (x != root && !x->nextsibling)
        x = x->parentnode;
    return x == root ? nullptr : x->nextsibling;
}

static void adopt(xmltree_node* parent, xmltree_node* child) {
    child->parentnode = parent;
    // A document has no owner itself, so its direct children take the parent as their document.
    child->ownerdocument =
        parent->ownerdocument ? parent->ownerdocument : (xmltree_document*)parent;
    // The whole subtree moves by the same amount. With a parent at level 2 and a new child at
    // level 0 that has its own child at 1, the rise is 3 and they end at 3 and 4. can_adopt relies
    // on these levels being right.
    const int rise = parent->level + 1 - child->level;
    for (xmltree_node* x = child; x; x = next_in_document(x, child))
        x->level = (uint16_t)(x->level + rise);
}

// Climbs from the parent to the top. The result is true if the child is the parent itself or one
// of its ancestors, as the loop then stops on a pointer that isn't null.
static bool contains(const xmltree_node* child, const xmltree_node* parent) {
    while (parent && parent != child)
        parent = parent->parentnode;
    return parent;
}

// A node that two lists own would be freed twice.
static bool has_place(const xmltree_node* x) {
    // A parent pointer alone doesn't count: the node must really be found in that parent's list.
    const xmltree_node* const parent = x->parentnode;
    return parent && parent->childnodes && linklist_objptr2index(parent->childnodes, (void*)x) >= 0;
}

// A node inside itself could never be freed.
static bool can_adopt(xmltree_node* parent, xmltree_node* child) {
    // Besides judging, this makes the parent's child list when there is none, so after true the
    // callers can use the list directly. After a refusal nothing has been linked.
    if (!parent || !child || parent == child || has_place(child))
        return false;
    int below = 0;
    // A node without children can be nobody's ancestor and adds no depth, so both walks are left
    // out for it.
    if (child->firstchild) { // new nodes are quicker
        if (contains(child, parent))
            return false;
        // Finds how far the subtree reaches below the child. If its lowest node is two levels down
        // and the parent is at level 3, that node would end at 3 + 1 + 2 = 6, and this is what is
        // held against the limit.
        for (xmltree_node* x = child; x; x = next_in_document(x, child))
            below = std::max(below, x->level - child->level);
    }
    if (parent->level + 1 + below > deepest_level)
        return false;
    if (!parent->childnodes)
        parent->childnodes = linklist_new();
    return parent->childnodes;
}

long xmltree_node_appendchild(xmltree_node* parent, xmltree_node* child) {
    Region hold;
    // The list is changed first, as it is the step that can fail; on an error no pointer of the
    // parent or child has changed yet.
    if (!can_adopt(parent, child) || linklist_append(parent->childnodes, child) < 0)
        return KERR_GENERIC;
    // This needs the old last child, so it must come before relink. For an empty parent that is
    // null, which makes the new node a first child.
    link_siblings(parent->lastchild, child);
    child->nextsibling = nullptr;
    adopt(parent, child);
    relink(parent);
    return 0;
}

long xmltree_node_insertbefore(xmltree_node* parent, xmltree_node* child, xmltree_node* before) {
    Region hold;
    if (!can_adopt(parent, child))
        return KERR_GENERIC;
    // Without a usable reference node, the child goes to the front rather than the end.
    if (!before || before->parentnode != parent)
        before = parent->firstchild;
    // The list takes the node before the pointers do, so a failure leaves the siblings as they
    // were. An empty parent has nothing to insert before and gets a plain append.
    if (before) {
        if (!linklist_insertbeforeobjptr(parent->childnodes, child, before))
            return KERR_GENERIC;
        // Ties the left neighbour to the child while `before` still points to it; the later call
        // that links the child with `before` overwrites that pointer.
        link_siblings(before->previoussibling, child);
        if (parent->firstchild == before)
            child->previoussibling = nullptr;
    } else if (linklist_append(parent->childnodes, child) < 0) {
        return KERR_GENERIC;
    } else {
        child->previoussibling = nullptr;
    }
    link_siblings(child, before);
    child->nextsibling = before;
    adopt(parent, child);
    relink(parent);
    return 0;
}

long xmltree_node_removechild(xmltree_node* parent, xmltree_node* child) {
    Region hold;
    if (!parent || !child || !parent->childnodes)
        return KERR_GENERIC;
    // A node that isn't in this list is left alone, not freed, and this counts as success.
    if (linklist_objptr2index(parent->childnodes, child) < 0)
        return 0;
    // The neighbours are joined while the child's own pointers can still be read. Then it leaves
    // the list, the ends are refreshed, and only at the end is it freed, so the caller must not
    // use the child afterwards.
    link_siblings(child->previoussibling, child->nextsibling);
    linklist_chuckobject(parent->childnodes, child);
    relink(parent);
    object_free(child);
    return 0;
}

long xmltree_node_replacechild(xmltree_node* parent, xmltree_node* child, xmltree_node* old) {
    Region hold;
    if (!parent || !child || !old || !parent->childnodes)
        return KERR_GENERIC;
    // Replacing a node by itself must stop here, as it would otherwise go on to the step that
    // frees it.
    if (child == old || linklist_objptr2index(parent->childnodes, old) < 0)
        return 0;
    // With children a, old, c the list becomes a, child, old, c and then a, child, c. If the
    // insertion is refused, the old node keeps its place; if it succeeds, the old node is freed.
    if (xmltree_node_insertbefore(parent, child, old))
        return KERR_GENERIC;
    return xmltree_node_removechild(parent, old);
}

long xmltree_node_removeallchildren(xmltree_node* x) {
    if (!x)
        return KERR_GENERIC;
    Region hold;
    // The children are freed with their list. Attributes and value stay, and the next adoption
    // makes a new list.
    if (_linklist* const children = std::exchange(x->childnodes, nullptr))
        object_free(children);
    x->firstchild = x->lastchild = nullptr;
    return 0;
}

long xmltree_node_haschildnodes(xmltree_node* x) {
    // The size is asked because a list stays behind, empty, after its last child has been removed.
    return x && x->childnodes && linklist_getsize(x->childnodes) > 0;
}

long xmltree_node_sortchildlist(xmltree_node* x, method compare) {
    Region hold;
    if (!x || !x->childnodes)
        return KERR_GENERIC;
    // Sorting reorders only the list, so the sibling pointers are then rebuilt from it from head
    // to tail, and relink refreshes the ends.
    linklist_sort(x->childnodes, compare);
    xmltree_node* previous = nullptr;
    for (const linklistelem* e = x->childnodes->head; e; e = e->next) {
        auto* const child = (xmltree_node*)e->thing;
        child->previoussibling = previous;
        child->nextsibling = e->next ? (xmltree_node*)e->next->thing : nullptr;
        previous = child;
    }
    relink(x);
    return 0;
}

long xmltree_node_clonenode(xmltree_node*) {
    return 0;
}

// Compares symbol pointers, not characters, and returns 1 for a match, unlike strcmp. A null on
// either side matches nothing.
long xmltree_element_symcompare(const xmltree_node* x, const symbol* name) {
    return x && name && x->nodename == name;
}

// The root itself is included in the search. The list is made at the first match, so the result is
// null, not an empty list, when nothing has that name.
_linklist* xmltree_element_getelementsbytagname(xmltree_node* root, symbol* tag) {
    _linklist* found = nullptr;
    for (xmltree_node* x = root; x && tag; x = next_in_document(x, root))
        if (xmltree_element_symcompare(x, tag) && (found || (found = linklist_new())))
            linklist_append(found, x);
    return found;
}

_linklist* xmltree_document_getelementsbytagname(xmltree_document* x, symbol* tag) {
    return x ? xmltree_element_getelementsbytagname(&x->node, tag) : nullptr;
}

// --- Values

long xmltree_node_nodevalue(xmltree_node* x, void*, long argc, atom* argv) {
    if (!x)
        return KERR_GENERIC;
    // With no atoms given, copy stays null and the node ends up without a value. When memory runs
    // out, the old value is kept.
    atom* copy = nullptr;
    if (argc > 0 && argv) {
        copy = (atom*)sysmem_newptr((uint64_t)argc * sizeof(atom));
        if (!copy)
            return KERR_OUT_OF_MEMORY;
        memcpy(copy, argv, (size_t)argc * sizeof(atom));
    }
    clear_value(x); // now, as the atoms may be its own
    if (copy) {
        x->value_atoms = copy;
        x->value_count = argc;
        x->value_form = 1;
    }
    return 0;
}

long xmltree_node_setnodevalasstring(xmltree_node* x, const char* text) {
    if (!x)
        return KERR_GENERIC;
    // A null text is stored as an empty one, which still counts as a value of form 2. Copying
    // before clearing lets the caller pass the node's own text and keeps the old value on failure.
    char* const copy = copy_text(text ? text : "");
    if (!copy)
        return KERR_OUT_OF_MEMORY;
    clear_value(x);
    x->value_text = copy;
    x->value_form = 2;
    return 0;
}

static long give_atoms(long count, const atom* atoms, long* argc, atom** argv) {
    // A caller that passes a buffer states its capacity in argc and gets at most that many: of 5
    // atoms, a buffer for 3 receives the first 3. Otherwise an array is allocated that the caller
    // must free; if that fails, the count is 0 and the pointer null, though the result is still 0.
    if (*argc > 0 && *argv) {
        *argc = std::min(*argc, count);
    } else {
        *argv = count ? (atom*)sysmem_newptr((uint64_t)count * sizeof(atom)) : nullptr;
        *argc = *argv ? count : 0;
    }
    // With a count of zero either pointer may be null, so memcpy is not called.
    if (*argc)
        memcpy(*argv, atoms, (size_t)*argc * sizeof(atom));
    return 0;
}

long xmltree_node_getnodevalue(xmltree_node* x, void*, long* argc, atom** argv) {
    if (!x || !argc || !argv)
        return KERR_GENERIC;
    if (x->value_form == 1)
        return give_atoms(x->value_count, x->value_atoms, argc, argv);
    // A node without a value succeeds but writes neither argc nor argv, so callers must set both
    // beforehand, as Values does with 0 and null.
    if (x->value_form != 2)
        return 0;
    // Text is parsed anew at each call into a temporary buffer; the node keeps its text form.
    atombuf* atoms = atombuf_new(0, nullptr);
    char* text = x->value_text;
    if (!atoms)
        return KERR_OUT_OF_MEMORY;
    // The call takes the addresses of both pointers, so it is given local ones and the node's
    // value_text can't be moved.
    atombuf_text(&atoms, &text, (long)strlen(text));
    // No more than most_values atoms of a longer text are handed out. They are copied, so the
    // temporary buffer can be freed right after.
    give_atoms(std::min<long>(atoms->count, most_values), atoms->atoms, argc, argv);
    atombuf_free(atoms);
    return 0;
}

// Adds the atom and one space after it. xmltree_valuetext removes the last space, and the comma
// case removes the one before it.
static void add_atom(std::string& text, const atom& a) {
    char number[longest_float_text];
    switch (a.type) {
    case ATYPE_LONG:
        write_integer(number, a.value.as_long);
        text += number;
        break;
    case ATYPE_FLOAT:
        write_float(number, a.value.as_float, 6);
        text += number;
        // Cuts the zeros at the end of the number just added: 1.500000 becomes 1.5, while 2.000000
        // becomes "2." because the dot stays.
        text.erase(text.find_last_not_of('0') + 1);
        break;
    case ATYPE_SYM:
        text += a.value.as_sym ? a.value.as_sym->name : "";
        break;
    case ATYPE_OBJ:
        // An object has no text of its own here, so the name of its class stands for it.
        text +=
            looks_like_object(a.value.as_obj) ? object_classname(a.value.as_obj)->name : "pointer";
        break;
    case ATYPE_COMMA:
        // A comma sits close to the atom before it. For the atoms a, comma, b the text grows from
        // "a " to "a" to "a, " and ends as "a, b ". A leading comma finds no space to remove.
        if (!text.empty())
            text.pop_back();
        text += ',';
        break;
    case ATYPE_DOLLAR:
        text += '$' + std::to_string(a.value.as_long);
        break;
    case ATYPE_DOLLSYM:
        text += '$';
        text += a.value.as_sym->name;
        break;
    default:
        // Atoms of other types add nothing, not even the space, so they leave no gap.
        return;
    }
    text += ' ';
}

std::string xmltree_valuetext(const xmltree_node* x) {
    // Text goes out unchanged. A node without a value has a count of 0 and falls through the loop
    // to an empty string.
    if (x->value_form == 2)
        return x->value_text;
    std::string text;
    for (int64_t i = 0; i < x->value_count; ++i)
        add_atom(text, x->value_atoms[i]);
    if (!text.empty())
        text.pop_back();
    return text;
}

long xmltree_node_getnodevalasstring(xmltree_node* x, long* size, char** text) {
    if (!x || !size || !text)
        return KERR_GENERIC;
    const std::string value = xmltree_valuetext(x);
    // With a buffer given, size is its capacity including the null byte, and returns as the bytes
    // used, also including it: "hi" in a buffer of 10 sets size to 3. Without one, a new text is
    // allocated that the caller must free.
    if (*text && *size > 0) {
        const long room = *size - 1;
        // A value that is too long is cut through whole_characters, which is told how many bytes
        // fit without the null byte, so it ends between characters. The cut is not reported as an
        // error.
        const long length =
            (long)value.size() > room ? whole_characters(value.c_str(), room) : (long)value.size();
        memcpy(*text, value.c_str(), (size_t)length);
        (*text)[length] = 0;
        *size = length + 1;
        return 0;
    }
    *text = copy_text(value);
    *size = *text ? (long)value.size() + 1 : 0;
    return *text ? 0 : (long)KERR_OUT_OF_MEMORY;
}

// --- The attributes of elements

long xmltree_attr_symcompare(const xmltree_node* x, const symbol* name) {
    return x && name && x->nodename == name;
}

// Takes the first match in list order. Null comes back for a missing element, an element without
// attributes, a null name or a name not found, so callers need only one check.
void* xmltree_element_getattributenode(xmltree_node* x, symbol* name) {
    if (x && x->attributes)
        for (const linklistelem* e = x->attributes->head; e; e = e->next)
            if (xmltree_attr_symcompare((xmltree_node*)e->thing, name))
                return e->thing;
    return nullptr;
}

long xmltree_element_getattribute(xmltree_node* x, symbol* name, long* argc, atom** argv) {
    // A missing attribute is an error, and argc and argv are then left as they were. This is how
    // it differs from an attribute that has no value.
    auto* const attribute = (xmltree_node*)xmltree_element_getattributenode(x, name);
    return attribute ? xmltree_node_getnodevalue(attribute, nullptr, argc, argv)
                     : (long)KERR_GENERIC;
}

long xmltree_element_addattribute(xmltree_node* x, xmltree_attribute* attribute) {
    // The list is made with the first attribute. Once appended, the attribute belongs to the list;
    // on failure it still belongs to the caller, which has to free it.
    if (!x->attributes && !(x->attributes = linklist_new()))
        return KERR_OUT_OF_MEMORY;
    return linklist_append(x->attributes, attribute) < 0 ? (long)KERR_OUT_OF_MEMORY : 0;
}

long xmltree_element_setattributenode(xmltree_node* x, xmltree_attribute* attribute) {
    if (!x || !attribute)
        return KERR_GENERIC;
    // The old attribute is looked up before the new one is added, because afterwards both carry
    // the same name for a moment.
    void* const old = xmltree_element_getattributenode(x, attribute->node.nodename);
    // Setting the same node again must change nothing, or it would be in the list twice.
    if (old == attribute)
        return 0;
    // Adding comes before deleting, so the element keeps its old attribute when memory runs out.
    // The delete then also frees the old node.
    if (const long code = xmltree_element_addattribute(x, attribute))
        return code;
    if (old)
        linklist_deleteobject(x->attributes, old);
    return 0;
}

long xmltree_element_setattribute(xmltree_node* x, symbol* name, long argc, atom* argv) {
    if (!x || !name)
        return KERR_GENERIC;
    // An existing attribute keeps its node and only gets a new value, so pointers to it stay
    // valid.
    auto* attribute = (xmltree_node*)xmltree_element_getattributenode(x, name);
    if (!attribute) {
        attribute = (xmltree_node*)xmltree_document_createattribute(x->ownerdocument, name);
        if (!attribute)
            return KERR_OUT_OF_MEMORY;
        if (const long code = xmltree_element_setattributenode(x, (xmltree_attribute*)attribute)) {
            // The element did not take the new attribute, so nobody else would free it.
            object_free(attribute);
            return code;
        }
    }
    return xmltree_node_nodevalue(attribute, nullptr, argc, argv);
}

long xmltree_element_removeattribute(xmltree_node* x, symbol* name) {
    void* const attribute = xmltree_element_getattributenode(x, name);
    if (!attribute)
        return KERR_GENERIC;
    // This frees the attribute too, so pointers to it end here.
    linklist_deleteobject(x->attributes, attribute);
    return 0;
}

long xmltree_element_removeattributenode(xmltree_node* x, xmltree_attribute* attribute) {
    if (attribute)
        xmltree_element_removeattribute(x, attribute->node.nodename);
    return 0;
}

// --- Values of one type

namespace {
// The target's type picks the overload, which lets the templates below work for each type. A null
// atom stands for a missing value and gives the empty symbol or zero.
void from_atom(const atom* a, symbol** value) {
    *value = a ? atom_getsym(a) : common_sym(empty);
}
void from_atom(const atom* a, long* value) {
    *value = a ? (long)atom_getlong(a) : 0;
}
void from_atom(const atom* a, float* value) {
    *value = a ? (float)atom_getfloat(a) : 0;
}

// Holds a private copy of a node's values for one scope. The count of 0 and null pointer are set
// before the constructor's body runs, so xmltree_node_getnodevalue allocates the array and the
// destructor can free it. A copy would free the same array twice, hence none is allowed.
struct Values {
    explicit Values(xmltree_node* x) {
        if (x)
            xmltree_node_getnodevalue(x, nullptr, &count, &atoms);
    }
    ~Values() { sysmem_freeptr(atoms); }
    Values(const Values&) = delete;
    Values& operator=(const Values&) = delete;

    long count = 0;
    atom* atoms = nullptr;
};

// A null node or one without a value gives the default of the type, so a caller can't tell a
// missing number from a stored 0.
template <class T> T first_value(xmltree_node* x) {
    const Values values(x);
    T value;
    from_atom(values.count ? values.atoms : nullptr, &value);
    return value;
}

template <class T> long all_values(xmltree_node* x, long limit, T* to) {
    const Values values(to ? x : nullptr);
    // The limit bounds what is written but not what is returned: with 5 values and a limit of 3,
    // three are stored and the result is 5, which tells the caller that more exist. A null target
    // reads nothing and returns 0.
    for (long i = 0; i < std::min(limit, values.count); ++i)
        from_atom(values.atoms + i, to + i);
    return values.count;
}

template <class T> std::vector<atom> to_atoms(long count, const T* values) {
    std::vector<atom> atoms;
    // At most most_values are taken: of 5000 numbers the first 2048. A count of zero or less gives
    // no atoms, and setting those leaves the node without a value.
    for (long i = 0; i < std::min(count, most_values); ++i)
        atoms.push_back(to_atom(values[i]));
    return atoms;
}
} // namespace

// Makes the eight typed accessors of one kind: get and set, single and array, for a node's own
// value and for an attribute by name. Single setters pass an array of one to the array setter,
// where the null checks are. The `kind` becomes part of the function names and `type` is the C++
// type.
#define TYPED(kind, type)                                                                          \
    type xmltree_node_getnodevalue_##kind(xmltree_node* x) {                                       \
        return first_value<type>(x);                                                               \
    }                                                                                              \
    long xmltree_node_nodevalue_##kind(xmltree_node* x, type value) {                              \
        return xmltree_node_nodevalue_##kind##_array(x, 1, &value);                                \
    }                                                                                              \
    long xmltree_node_getnodevalue_##kind##_array(xmltree_node* x, long limit, type* values) {     \
        return all_values(x, limit, values);                                                       \
    }                                                                                              \
    long xmltree_node_nodevalue_##kind##_array(xmltree_node* x, long count, type* values) {        \
        if (!x || !values)                                                                         \
            return KERR_GENERIC;                                                                   \
        auto atoms = to_atoms(count, values);                                                      \
        return xmltree_node_nodevalue(x, nullptr, (long)atoms.size(), atoms.data());               \
    }                                                                                              \
    type xmltree_element_getattribute_##kind(xmltree_node* x, symbol* name) {                      \
        return first_value<type>((xmltree_node*)xmltree_element_getattributenode(x, name));        \
    }                                                                                              \
    long xmltree_element_setattribute_##kind(xmltree_node* x, symbol* name, type value) {          \
        return xmltree_element_setattribute_##kind##_array(x, name, 1, &value);                    \
    }                                                                                              \
    long xmltree_element_getattribute_##kind##_array(xmltree_node* x, symbol* name, long limit,    \
                                                     type* values) {                               \
        return all_values((xmltree_node*)xmltree_element_getattributenode(x, name), limit,         \
                          values);                                                                 \
    }                                                                                              \
    long xmltree_element_setattribute_##kind##_array(xmltree_node* x, symbol* name, long count,    \
                                                     type* values) {                               \
        if (!x || !name || !values)                                                                \
            return KERR_GENERIC;                                                                   \
        auto atoms = to_atoms(count, values);                                                      \
        return xmltree_element_setattribute(x, name, (long)atoms.size(), atoms.data());            \
    }
// The two arguments differ here because symbol* could not be pasted into a name.
TYPED(sym, symbol*)
TYPED(long, long)
TYPED(float, float)
#undef TYPED

// --- Character data

// Puts a text in place of some bytes. Nothing changes when memory runs out.
static long splice(xmltree_charnode* x, long offset, long count, std::string_view text) {
    // An offset equal to the length is allowed, as that is how text is appended.
    if (!x || offset < 0 || offset > x->length || count < 0)
        return KERR_GENERIC;
    // A count that reaches past the end means up to the end.
    count = std::min(count, x->length - offset);
    // Putting "EY" in place of 3 bytes at offset 1 of "hello" gives 5 - 3 + 2 = 4 bytes, built
    // from "h", "EY" and "o". Offsets and counts are in bytes.
    const long length = x->length - count + (long)text.size();
    auto* const made = (char*)sysmem_newptr((uint64_t)length + 1);
    if (!made)
        return KERR_OUT_OF_MEMORY;
    char* const old = x->data;
    // New nodes have no data yet, so nothing is copied from the null pointer when the offset is 0.
    if (offset)
        memcpy(made, old, (size_t)offset);
    memcpy(made + offset, text.data(), text.size());
    if (const long rest = x->length - offset - count)
        memcpy(made + offset + text.size(), old + offset + count, (size_t)rest);
    made[length] = 0;
    x->data = made;
    x->length = length;
    // The old data is freed only after the new text is complete, so the inserted text may itself
    // come from this node.
    sysmem_freeptr(old);
    return 0;
}

long xmltree_charnode_addtext(xmltree_charnode* x, std::string_view text) {
    // A null node is passed on with offset 0, so that the error comes from splice.
    return splice(x, x ? x->length : 0, 0, text);
}

long xmltree_charnode_appenddata(xmltree_charnode* x, const char* text) {
    return xmltree_charnode_addtext(x, text ? text : "");
}

long xmltree_charnode_insertdata(xmltree_charnode* x, long offset, const char* text) {
    return splice(x, offset, 0, text ? text : "");
}

long xmltree_charnode_deletedata(xmltree_charnode* x, long offset, long count) {
    // Deleting nothing succeeds whatever the offset is. A null node still goes to splice to get
    // its error.
    return count > 0 || !x ? splice(x, offset, count, "") : 0;
}

long xmltree_charnode_replacedata(xmltree_charnode* x, long offset, long count, const char* text) {
    // A negative count becomes 0, which makes this a plain insertion at the offset.
    return splice(x, offset, std::max(count, 0L), text ? text : "");
}

char* xmltree_charnode_substringdata(xmltree_charnode* x, long offset, long count) {
    if (!x || !x->data || !x->length)
        return nullptr;
    // Unlike the editing methods, this pulls a wrong range into the text instead of refusing it:
    // for "hello", offset 9 and count 3 become offset 4 and count 1, giving "o". The check above
    // ensures a length of at least 1, without which the upper bound would fall below the lower.
    // The caller frees the result.
    offset = std::clamp(offset, 0L, (long)x->length - 1);
    count = std::clamp(count, 0L, (long)x->length - offset);
    return copy_text({x->data + offset, (size_t)count});
}

// --- New nodes

static zubclass *s_document, *s_element, *s_attribute, *s_text, *s_comment, *s_cdata;

template <class Node> static Node* make_node(zubclass* c, symbol* type) {
    auto* const x = (Node*)object_alloc(c); // zeroed
    // The cast works because each node type begins with its xmltree_node. The fields not set here
    // rely on the zeroed memory: no links, level 0 and value form 0.
    if (auto* const node = (xmltree_node*)x) {
        node->nodename = common_sym(empty);
        node->nodetype = type;
    }
    return x;
}

static xmltree_charnode* make_charnode(zubclass* c, symbol* type) {
    auto* const x = (xmltree_charnode*)object_alloc(c);
    if (x)
        xmltree_charnode_new(x, type);
    return x;
}

void* xmltree_document_new(symbol*, long, atom*) {
    auto* const x = make_node<xmltree_document>(s_document, "document"_sym);
    if (x) {
        // These are symbols from the start, so a new document has an empty name and instruction
        // rather than null pointers. The declaration flag stays 0 until createheader sets it.
        x->filename = x->instruction_target = x->instruction_data = common_sym(empty);
        x->encoding = gensym("utf-8");
    }
    return x;
}

void* xmltree_element_new(symbol*, long, atom*) {
    return make_node<xmltree_node>(s_element, "element"_sym);
}

void* xmltree_attribute_new(symbol*, long, atom*) {
    return make_node<xmltree_attribute>(s_attribute, "attribute"_sym);
}

void* xmltree_text_new(symbol*, long, atom*) {
    return make_charnode(s_text, "text"_sym);
}

void* xmltree_comment_new(symbol*, long, atom*) {
    return make_charnode(s_comment, "comment"_sym);
}

void* xmltree_cdata_new(symbol*, long, atom*) {
    return make_charnode(s_cdata, "cdata"_sym);
}

void xmltree_document_free(xmltree_document* x) {
    xmltree_node_free(&x->node);
}

void xmltree_element_free(xmltree_node* x) {
    xmltree_node_free(x);
}

void xmltree_attribute_free(xmltree_attribute* x) {
    xmltree_node_free(&x->node);
}

void xmltree_text_free(xmltree_charnode* x) {
    xmltree_charnode_free(x);
}

void xmltree_comment_free(xmltree_charnode* x) {
    xmltree_charnode_free(x);
}

void xmltree_cdata_free(xmltree_charnode* x) {
    xmltree_charnode_free(x);
}

static void* named_node(xmltree_document* x, void* made, symbol* name) {
    if (auto* const node = (xmltree_node*)made) {
        // Only the name and owner are set. The node has no parent yet and belongs to the caller
        // until a list takes it.
        node->nodename = name ? name : common_sym(empty);
        node->ownerdocument = x;
    }
    return made;
}

static void* text_node(xmltree_document* x, void* made, const char* text) {
    if (!made)
        return nullptr;
    ((xmltree_node*)made)->ownerdocument = x;
    // A node whose text could not be stored is freed and null returned, so the caller doesn't
    // mistake it for an empty one. A null text is no failure and gives a node without data.
    if (text && xmltree_charnode_appenddata((xmltree_charnode*)made, text)) {
        object_free(made);
        return nullptr;
    }
    return made;
}

void* xmltree_document_createelement(xmltree_document* x, symbol* tag) {
    return named_node(x, xmltree_element_new(nullptr, 0, nullptr), tag);
}

void* xmltree_document_createattribute(xmltree_document* x, symbol* name) {
    return named_node(x, xmltree_attribute_new(nullptr, 0, nullptr), name);
}

void* xmltree_document_createtextnode(xmltree_document* x, const char* text) {
    return text_node(x, xmltree_text_new(nullptr, 0, nullptr), text);
}

void* xmltree_document_createcomment(xmltree_document* x, const char* text) {
    return text_node(x, xmltree_comment_new(nullptr, 0, nullptr), text);
}

void* xmltree_document_createcdatasection(xmltree_document* x, const char* text) {
    return text_node(x, xmltree_cdata_new(nullptr, 0, nullptr), text);
}

void xmltree_document_createheader(xmltree_document* x, symbol* encoding) {
    if (!x)
        return;
    const std::string_view name = encoding ? encoding->name : "";
    // The names must match exactly, in lower case: "UTF-8" isn't accepted. Any other name, or
    // none, turns the declaration off and sets the encoding back to utf-8, so the two fields
    // always agree.
    x->declaration =
        name == "utf-8" || name == "utf-16" || name == "iso-8859-1" || name == "us-ascii";
    x->encoding = x->declaration ? encoding : gensym("utf-8");
}

void xmltree_document_createprocessinginstruction(xmltree_document* x, symbol* target,
                                                  symbol* data) {
    if (!x)
        return;
    // There is room for one instruction in a document, so a second call replaces the first.
    x->has_instruction = 1;
    x->instruction_target = target ? target : common_sym(empty);
    x->instruction_data = data ? data : common_sym(empty);
}

// --- Classes

static void add_field(zubclass* c, const char* name, const char* type, long offset) {
    // With no getter or setter given, the attribute stands directly for the field at this offset.
    class_addattr(c, attr_offset_new(name, gensym(type), 0, nullptr, nullptr, offset));
}

long xmltree_node_addinterface(zubclass* c) {
    // No single field holds the value, which may be atoms or text, so both accessors are given and
    // the offset is just 0. The same two functions also answer the messages setnodevalueasatoms
    // and getnodevalueasatoms.
    class_addattr(c,
                  attr_offset_new("nodevalue", gensym("atom"), 0, (method)xmltree_node_getnodevalue,
                                  (method)xmltree_node_nodevalue, 0));
    add_field(c, "nodename", "symbol", offsetof(xmltree_node, nodename));
    add_field(c, "nodetype", "symbol", offsetof(xmltree_node, nodetype));
    const std::pair<const char*, long> links[] = {
        {"parentnode", offsetof(xmltree_node, parentnode)},
        {"childnodes", offsetof(xmltree_node, childnodes)},
        {"firstchild", offsetof(xmltree_node, firstchild)},
        {"lastchild", offsetof(xmltree_node, lastchild)},
        {"previoussibling", offsetof(xmltree_node, previoussibling)},
        {"nextsibling", offsetof(xmltree_node, nextsibling)},
        {"attributes", offsetof(xmltree_node, attributes)},
        {"ownerdocument", offsetof(xmltree_node, ownerdocument)},
    };
    for (const auto& [name, offset] : links)
        add_field(c, name, "object", offset);
    class_addmessages(c, {{"insertbefore", (method)xmltree_node_insertbefore},
                          {"replacechild", (method)xmltree_node_replacechild},
                          {"removechild", (method)xmltree_node_removechild},
                          {"appendchild", (method)xmltree_node_appendchild},
                          {"haschildnodes", (method)xmltree_node_haschildnodes},
                          {"clonenode", (method)xmltree_node_clonenode},
                          {"removeallchildren", (method)xmltree_node_removeallchildren},
                          {"setnodevalueasstring", (method)xmltree_node_setnodevalasstring},
                          {"getnodevalueasstring", (method)xmltree_node_getnodevalasstring},
                          {"setnodevalueasatoms", (method)xmltree_node_nodevalue},
                          {"getnodevalueasatoms", (method)xmltree_node_getnodevalue},
                          {"sortchildnodes", (method)xmltree_node_sortchildlist}});
    return 0;
}

long xmltree_charnode_addinterface(zubclass* c) {
    // Character nodes answer everything that other nodes do, with their own length and editing
    // messages on top.
    xmltree_node_addinterface(c);
    add_field(c, "length", "long", offsetof(xmltree_charnode, length));
    class_addmessages(c, {{"substringdata", (method)xmltree_charnode_substringdata},
                          {"appenddata", (method)xmltree_charnode_appenddata},
                          {"insertdata", (method)xmltree_charnode_insertdata},
                          {"deletedata", (method)xmltree_charnode_deletedata},
                          {"replacedata", (method)xmltree_charnode_replacedata}});
    return 0;
}

long xmltree_document_filename(xmltree_document* x, void*, long count, atom* atoms) {
    if (!x)
        return KERR_GENERIC;
    // Setting no atoms clears the name to the empty symbol; atoms after the first are ignored.
    x->filename = count > 0 ? atom_getsym(atoms) : common_sym(empty);
    return KERR_NONE;
}

long xmltree_text_splittext(xmltree_charnode*, long) {
    return 0;
}

long xmltree_cdata_splittext(xmltree_charnode*, long) {
    return 0;
}

void xmltree_init() {
    // A second call must not make the classes again, as existing nodes belong to the first ones.
    if (s_document)
        return;
// ATYPE_GIMME goes with the constructors' signature of a symbol, a count and atoms. The size given
// here is what object_alloc has to provide, so it must be that of the struct the constructor
// fills.
#define MAKE_CLASS(kind, node)                                                                     \
    class_new("xmltree_" #kind, (method)xmltree_##kind##_new, (method)xmltree_##kind##_free,       \
              sizeof(node), nullptr, ATYPE_GIMME, 0)
    s_document = MAKE_CLASS(document, xmltree_document);
    s_element = MAKE_CLASS(element, xmltree_node);
    s_attribute = MAKE_CLASS(attribute, xmltree_attribute);
    s_text = MAKE_CLASS(text, xmltree_charnode);
    s_comment = MAKE_CLASS(comment, xmltree_charnode);
    s_cdata = MAKE_CLASS(cdata, xmltree_charnode);
#undef MAKE_CLASS

    class_addmethod(s_document, (method)xmltree_document_print, "print", 0);
    class_addmessages(
        s_document,
        {{"createelement", (method)xmltree_document_createelement},
         {"createtextnode", (method)xmltree_document_createtextnode},
         {"createcomment", (method)xmltree_document_createcomment},
         {"createcdatasection", (method)xmltree_document_createcdatasection},
         {"createheader", (method)xmltree_document_createheader},
         {"createprocessinginstruction", (method)xmltree_document_createprocessinginstruction},
         {"createattribute", (method)xmltree_document_createattribute},
         {"getelementsbytagname", (method)xmltree_document_getelementsbytagname},
         {"readbuffer", (method)xmltree_document_read_frombuffer}});
    class_addattr(s_document, attr_offset_new("filename", gensym("symbol"), 0, nullptr,
                                              (method)xmltree_document_filename,
                                              offsetof(xmltree_document, filename)));
    class_addmessages(s_element,
                      {{"getattribute", (method)xmltree_element_getattribute},
                       {"setattribute", (method)xmltree_element_setattribute},
                       {"removeattribute", (method)xmltree_element_removeattribute},
                       {"getattributenode", (method)xmltree_element_getattributenode},
                       {"setattributenode", (method)xmltree_element_setattributenode},
                       {"removeattributenode", (method)xmltree_element_removeattributenode},
                       {"getelementsbytagname", (method)xmltree_element_getelementsbytagname}});
    // This shares its offset with nodename, as does "name" of attributes below, so these are two
    // names for one field.
    add_field(s_element, "tagname", "symbol", offsetof(xmltree_node, nodename));
    add_field(s_attribute, "name", "symbol", offsetof(xmltree_node, nodename));
    add_field(s_attribute, "specified", "long", offsetof(xmltree_attribute, specified));
    class_addmessages(s_text, {{"splittext", (method)xmltree_text_splittext}});
    class_addmessages(s_cdata, {{"splittext", (method)xmltree_cdata_splittext}});
    for (zubclass* c : {s_document, s_element, s_attribute})
        xmltree_node_addinterface(c);
    for (zubclass* c : {s_text, s_comment, s_cdata})
        xmltree_charnode_addinterface(c);
    // Registration comes last, when each class has all of its attributes and messages.
    for (zubclass* c : {s_document, s_element, s_attribute, s_text, s_comment, s_cdata})
        class_register(common_sym(nobox), c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
