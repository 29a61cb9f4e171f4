/*
 * Turns a typed search text into a tree of tokens and then tidies that tree. A reader walks the
 * text once, holding a key and operators until the word they belong to arrives, and nesting groups
 * as parentheses open and close. The second step works on the finished lists: it gathers terms
 * with the keys "kind" and "package" into groups, level by level, and writes the search back as
 * text while collecting the wanted words in a dictionary. It changes the tree itself, so whoever
 * reads the tokens afterwards sees the new order and flags.
 */
#include "browser/search/searchtokens.h"

#include "browser/search.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/zubstring.h"

#include <cctype>
#include <cstring>
#include <string>

static zubclass* s_class;

static void searchterm_token_free(_searchterm_token* x) {
    if (x->key)
        freestring(x->key);
    // The type decides which member of the union is valid. Freeing a group's list frees the tokens
    // in it, and so the whole branch.
    if (x->type == SEARCHTERM_GROUP)
        object_free(x->children);
    else if (x->value)
        freestring(x->value);
}

void unibrowser_search_initclass() {
    main_thread_only();
    if (s_class)
        return;
    s_class =
        class_new("searchterm_token", (method)searchterm_token_new, (method)searchterm_token_free,
                  sizeof(_searchterm_token), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
    "##unibrowser_search_ootd##"_sym->thing = (void*)unibrowser_search_ootd;
}

_searchterm_token* searchterm_token_new(long type, _searchterm_token* parent, const char* key,
                                        const char* value, long flags) {
    // Just terms need a value; a group comes with an empty list instead. An empty phrase ""
    // therefore yields no token.
    if (type && (!value || !*value))
        return nullptr;
    auto* const x = (_searchterm_token*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->type = type ? SEARCHTERM_TERM : SEARCHTERM_GROUP;
    x->parent = parent;
    x->key = key ? newstr(key) : nullptr;
    x->flags = (int32_t)flags;
    if (type)
        x->value = newstr(value);
    else
        x->children = linklist_new();
    // The two members share their memory, so this one test finds a failed string as well as a
    // failed list.
    if (x->value) // or the children
        return x;
    object_free(x);
    return nullptr;
}

// --- Reading

namespace {

constexpr size_t longest_key = 255, longest_word = 2047;
constexpr long deepest = 100; // nested parentheses; those further inside are skipped

class Reader {
public:
    Reader(const char* text, _linklist* tokens) : at(text), top(tokens) {}

    void read() {
        while (skip_blanks()) {
            // A key or an operator makes no token by itself. It stays pending, and the loop goes
            // on to what follows.
            if (read_key() || read_operator())
                continue;
            if (*at == '(') {
                ++at;
                open();
            } else if (*at == ')') {
                ++at;
                // A parenthesis that was skipped on opening has to be matched first, or its end
                // would close a group further out. One that matches nothing is ignored.
                if (skipped)
                    --skipped;
                else if (depth)
                    close();
            } else {
                read_word();
            }
        }
        // Groups still open at the end of the text are closed as if their parentheses were there.
        while (depth)
            close();
    }

private:
    bool skip_blanks() {
        while (isspace((unsigned char)*at))
            ++at;
        return *at;
    }

    // What stands before a colon, unless nothing follows it.
    bool read_key() {
        const size_t length = strcspn(at, "(): ");
        // While a key is pending, a further colon belongs to the value: path:C:/x gives the key
        // "path" and the word "C:/x".
        if (!key.empty() || !length || at[length] != ':')
            return false;
        const char* value = at + length + 1;
        while (isspace((unsigned char)*value))
            ++value;
        // In "kind: audio" the blank is passed over and the key counts. A lone "kind:" at the end
        // is read as a word, colon included.
        if (!*value)
            return false;
        // A key that is too long is cut, but the position moves past all of it, so the rest
        // doesn't turn into a word.
        key.assign(at, std::min(length, longest_key));
        at += length + 1;
        return true;
    }

    bool read_operator() {
        const struct {
            const char* name;
            bool& pending;
        } operators[] = {{"NOT", is_not}, {"AND", is_and}, {"OR", is_or}};
        for (const auto& each : operators) {
            const size_t length = strlen(each.name);
            // Capitals are required, and the name has to end there: "ORB" and "or" are words,
            // while "NOT(" is an operator.
            if (!strncmp(at, each.name, length) && (!at[length] || strchr(" (", at[length]))) {
                each.pending = true;
                at += length;
                return true;
            }
        }
        return false;
    }

    // The first token in a group gets the key and the operator of the group, too.
    _searchterm_token* add(t_searchterm_tokentype type, const char* value) {
        // Several operators may be pending, but one flag is kept, and NOT comes first: "a OR NOT
        // b" gives b just the NOT.
        const long flags = is_not   ? SEARCHTERM_NOT
                           : is_and ? SEARCHTERM_AND
                           : is_or  ? SEARCHTERM_OR
                                    : 0;
        _searchterm_token* const token =
            searchterm_token_new(type, group, key.empty() ? nullptr : key.c_str(), value, flags);
        if (token)
            linklist_append(group ? group->children : top, token);
        return token;
    }

    void open() {
        // The limit also bounds the recursion over the tree later on. Words inside a parenthesis
        // that isn't opened land in the innermost open group.
        _searchterm_token* const token = depth < deepest ? add(SEARCHTERM_GROUP, nullptr) : nullptr;
        if (token) {
            group = token;
            ++depth;
        } else {
            ++skipped;
        }
    }

    // A group of one is that one.
    void close() {
        --depth;
        _searchterm_token* const closed = group;
        group = closed->parent;
        // An empty group stays in the tree; the text written later leaves it out.
        if (linklist_getsize(closed->children) != 1)
            return;
        auto* const only = (_searchterm_token*)linklist_getindex(closed->children, 0);
        // Chucking takes the token out without freeing it. It has to leave before the group is
        // freed, since the group's list would take it along. In NOT (loud) the word got the NOT
        // when it was added, so the operator survives the group.
        linklist_chuckindex(closed->children, 0);
        only->parent = group;
        linklist_substitute(group ? group->children : top, closed, only);
        object_free(closed);
    }

    void read_word() {
        const bool quoted = *at == '"';
        at += quoted;
        // A phrase runs to the next quote, or to the end of the text without one, and may hold
        // blanks and parentheses. Other words stop at these, so loud(fast) is a word and then a
        // group.
        const size_t length = strcspn(at, quoted ? "\"" : " \t\n\v\f\r()");
        add(SEARCHTERM_TERM, std::string(at, std::min(length, longest_word)).c_str());
        at += length;
        if (quoted && *at)
            ++at;
        // Reset even when no token was made, so that an empty phrase uses up its key and
        // operators.
        key.clear();
        is_not = is_and = is_or = false;
    }

    const char* at;
    _linklist* top;
    _searchterm_token* group = nullptr; // the innermost one that is open
    long depth = 0, skipped = 0;
    // For the next token.
    std::string key;
    bool is_not = false, is_and = false, is_or = false;
};

} // namespace

_linklist* unibrowser_search_searchstring_to_tokenlist(const char* text) {
    _linklist* const tokens = linklist_new();
    if (text)
        Reader(text, tokens).read();
    return tokens;
}

// --- Putting in order

static bool unibrowser_search_optimize_find(const _searchterm_token* token,
                                            t_searchterm_tokentype type, const char* key) {
    return token->type == type && token->key && !strcmp(token->key, key);
}

// The group that takes all terms with the key: one that is there, or a new one when there are
// several terms.
static _searchterm_token* group_for(_linklist* tokens, const char* key) {
    _searchterm_token* first = nullptr;
    long count = 0;
    for (const linklistelem* e = tokens->head; e; e = e->next) {
        auto* const token = (_searchterm_token*)e->thing;
        // An existing group wins at once, even if there is just a single term to take in.
        if (unibrowser_search_optimize_find(token, SEARCHTERM_GROUP, key))
            return token;
        if (unibrowser_search_optimize_find(token, SEARCHTERM_TERM, key) && !count++)
            first = token;
    }
    // Without a term, first is null, but then the count ends the test early. Terms that already
    // stand in a group with a key get no further group around them.
    if (count < 2 || (first->parent && first->parent->key))
        return nullptr;
    _searchterm_token* const group =
        searchterm_token_new(SEARCHTERM_GROUP, first->parent, key, nullptr, SEARCHTERM_AND);
    // The new group takes the place of the first term, which is still in the list and moves into
    // the group later.
    if (group)
        linklist_insertindex(tokens, group, linklist_objptr2index(tokens, first));
    return group;
}

void unibrowser_search_do_optimize(_linklist* tokens, const char* key) {
    _searchterm_token* const target = group_for(tokens, key);
    if (!target)
        return;
    const auto take = [target](_linklist* from, _searchterm_token* token) {
        linklist_chuckobject(from, token);
        token->parent = target;
        linklist_append(target->children, token);
    };
    for (linklistelem *e = tokens->tail, *before; e; e = before) {
        // Read before the token is moved or deleted, because its list element goes with it.
        // Walking from the tail and appending puts the terms in reverse: "kind:audio drums
        // kind:video" becomes a group of video and audio, followed by drums.
        before = e->prev;
        auto* const token = (_searchterm_token*)e->thing;
        if (unibrowser_search_optimize_find(token, SEARCHTERM_TERM, key)) {
            take(tokens, token);
        } else if (token != target &&
                   unibrowser_search_optimize_find(token, SEARCHTERM_GROUP, key) &&
                   token->flags == target->flags) {
            while (token->children->head)
                take(token->children, (_searchterm_token*)token->children->head->thing);
            linklist_deleteobject(tokens, token);
        }
    }
}

static void add_element(_dictionary* elements, const char* key, const char* value) {
    symbol* const name = !key                                          ? "other"_sym
                         : !strcmp(key, "tag") || !strcmp(key, "tags") ? "tags"_sym
                                                                       : gensym(key);
    // It moves to the end: the one that changed last stands last.
    void* words = nullptr;
    // A result other than 0 means that there is no such entry yet. An existing array is chucked,
    // not deleted, because it is appended again below.
    if (dictionary_getatomarray(elements, name, &words))
        words = atomarray_new(0, nullptr);
    else
        dictionary_chuckentry(elements, name);
    atom word;
    atom_setsym(&word, gensym(value));
    atomarray_appendatom((_atomarray*)words, &word);
    dictionary_appendatomarray(elements, name, words);
}

static void optimize(_linklist* tokens, std::string& text, _dictionary* elements,
                     const char* parentkey) {
    // Both have to run before the loop, which then meets the gathered groups and goes down into
    // them.
    unibrowser_search_do_optimize(tokens, "kind");
    unibrowser_search_do_optimize(tokens, "package");
    const bool keyed = parentkey && (!strcmp(parentkey, "kind") || !strcmp(parentkey, "package"));
    for (const linklistelem* e = tokens->head; e; e = e->next) {
        auto* const token = (_searchterm_token*)e->thing;
        const bool is_not = token->flags & SEARCHTERM_NOT;
        const std::string key = token->key ? std::string(token->key) + ":" : "";
        if (token->type == SEARCHTERM_GROUP) {
            const size_t before = text.size();
            text += is_not ? "NOT " : token->flags & SEARCHTERM_OR ? "OR " : "";
            text += key + "(";
            const size_t inside = text.size();
            optimize(token->children, text, elements, token->key);
            // Nothing was added after the parenthesis, so the operator, the key and the
            // parenthesis are taken back as well.
            if (text.size() == inside) {
                text.resize(before); // all of it is empty
                continue;
            }
            // Drops the blank that the last token inside left behind. There is one, since the text
            // has grown.
            text.pop_back();
            text += ") ";
            continue;
        }
        // Terms side by side in kind:(audio video) are alternatives, so they become OR in the
        // tree, too. Negated ones keep their flag.
        if (keyed && !is_not && token->parent && token->parent->key)
            token->flags = SEARCHTERM_OR;
        // AND isn't written, and neither is an OR at the start of a list. The gathered example
        // above reads "kind:(video OR audio) drums ".
        if (is_not)
            text += "NOT ";
        else if (token->flags & SEARCHTERM_OR && e != tokens->head)
            text += "OR ";
        if (!parentkey)
            text += key;
        text += token->value;
        text += " ";
        // Words that the search excludes, by their own NOT or that of the group directly around
        // them, aren't among what it looks for.
        if (!is_not && !(token->parent && token->parent->flags & SEARCHTERM_NOT))
            add_element(elements, parentkey ? parentkey : token->key, token->value);
    }
}

void unibrowser_search_optimize(_linklist* tokens, _string* text, _dictionary* elements,
                                const char* parentkey) {
    if (!tokens)
        return;
    std::string understood;
    optimize(tokens, understood, elements, parentkey);
    string_append(text, understood.c_str());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
