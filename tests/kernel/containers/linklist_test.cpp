/*
 * Exercises the linked list: order and positions, searching, sorting, ownership, messages to
 * elements, and changes during walks or from other threads. Most cases fill the list with letters,
 * which are addresses in a static array, so that a whole list can be read as a short string and
 * compared. Such lists carry the data flag, which keeps them from freeing those addresses. Cases
 * about ownership use counted objects instead and watch counted::alive. The fixture's walk() runs
 * a visitor over the elements and keeps both the letters seen and whether the walk was stopped.
 */
#include "kernel/containers/linklist.h"
#include "kernel/containers/listbody.h"
#include "tests/support/counted.h"
#include "tests/support/kernel.h"
#include "zub/hashtab.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {

// Letters stand for pointers. Lists of them never free anything.
void* letter(char c) {
    // One array for the whole program, so a letter has the same address each time, and comparing
    // addresses orders letters as the alphabet does.
    static char letters[128];
    return &letters[(int)c];
}
// Turns an address back into its letter by its distance from the start of the array. Null becomes
// a dash, so a gap shows in the text.
char name_of(void* p) {
    return p ? (char)((char*)p - (char*)letter(0)) : '-';
}

// Reads the list forward by index and backward through the links, and returns the forward text.
std::string text_of(_linklist* list) {
    std::string text;
    for (long i = 0; i < linklist_getsize(list); ++i)
        text += name_of(linklist_getindex(list, i));
    // The same backwards, so that both chains of links are looked at.
    std::string back;
    void* p;
    for (linklist_last(list, &p); p; linklist_prev(list, p, &p))
        back.insert(back.begin(), name_of(p));
    // A dash means that an index gave null. The two texts aren't compared then, since the way back
    // stops at null and can't show a gap.
    if (text.find('-') == std::string::npos) {
        EXPECT_EQ(text, back);
    }
    return text;
}

struct LinkedList : KernelTest {
    void SetUp() override {
        KernelTest::SetUp();
        counted::class_of();
        counted::alive = 0;
        list = linklist_new();
    }
    void TearDown() override {
        // Null when a case has disposed of the list itself.
        if (list)
            object_free(list);
        KernelTest::TearDown();
    }
    // Clears before setting the flag, so that elements from an earlier step still end under the
    // flags they were kept with. From then on the list doesn't free what it holds.
    void fill(const char* letters) {
        linklist_clear(list);
        linklist_flags(list, KFLAG_DATA);
        for (; *letters; ++letters)
            linklist_append(list, letter(*letters));
    }
    // Walks with a callback that gets each letter. Returns the letters that were visited.
    std::string walk(std::function<long(char)> visit) {
        // The list calls a plain function with one extra pointer, so the visitor and the text
        // travel in this struct.
        struct context {
            std::function<long(char)>& visit;
            std::string seen;
        } c{visit, {}};
        const auto call = [](void* p, context* c) -> long {
            // Noted before the visitor runs, so the letter at which a walk is stopped, or which is
            // removed, belongs to the result.
            c->seen += name_of(p);
            return c->visit(name_of(p));
        };
        stopped = linklist_funall_break(list, (method)(long (*)(void*, context*))call, &c);
        return c.seen;
    }

    _linklist* list;
    long stopped = 0;
};

// Tells the sorting functions that a may stand before b. Equal elements count as being in order.
long not_after(void* a, void* b) {
    return a <= b;
}

} // namespace

TEST_F(LinkedList, KeepsTheOrderInWhichElementsArePlaced) {
    fill("bc");
    EXPECT_EQ(linklist_append(list, letter('d')), 3);
    // A negative index means the front and one past the end means the back, so neither is an
    // error.
    EXPECT_EQ(linklist_insertindex(list, letter('a'), -3), 0);
    EXPECT_EQ(linklist_insertindex(list, letter('e'), 9), 3); // one less than its place
    EXPECT_EQ(linklist_insertindex(list, letter('x'), 2), 2);
    EXPECT_EQ(text_of(list), "abxcde");
    // These return whether the neighbor was found. For "?" nothing is inserted, and 3 doesn't
    // appear in the text below.
    EXPECT_TRUE(linklist_insertbeforeobjptr(list, letter('1'), letter('a')));
    EXPECT_TRUE(linklist_insertafterobjptr(list, letter('2'), letter('e')));
    EXPECT_FALSE(linklist_insertafterobjptr(list, letter('3'), letter('?')));
    // From "1abxcde2" this makes "1abcde2x", and the next call "21abcdex". Moving an element
    // before itself succeeds and changes nothing.
    EXPECT_TRUE(linklist_moveafterobjptr(list, letter('x'), letter('2')));
    EXPECT_TRUE(linklist_movebeforeobjptr(list, letter('2'), letter('1')));
    EXPECT_TRUE(linklist_movebeforeobjptr(list, letter('b'), letter('b')));
    EXPECT_EQ(text_of(list), "21abcdex");
    EXPECT_EQ(linklist_objptr2index(list, letter('x')), 7);
    EXPECT_EQ(linklist_objptr2index(list, letter('?')), -1);
    EXPECT_EQ(linklist_getindex(list, 8), nullptr);
    linklist_substitute(list, letter('x'), letter('y'));
    // Takes out the 1 and returns its index. Seven elements remain, so index 7 is just past the
    // end and gives -1.
    EXPECT_EQ(linklist_chuckindex(list, 1), 1);
    EXPECT_EQ(linklist_chuckindex(list, 7), -1);
    EXPECT_EQ(text_of(list), "2abcdey");
}

TEST_F(LinkedList, HandsOutWhatItHolds) {
    fill("abc");
    // A duplicate is refused with -1, while success returns the new size.
    EXPECT_EQ(linklist_append_unique(list, letter('b')), -1);
    EXPECT_EQ(linklist_append_unique(list, letter('d')), 4);
    linklistelem* const first = list->head;
    // Places the new element before the given node: x goes in front of b. No lock is taken, which
    // is fine while a single thread uses the list.
    ASSERT_TRUE(linklist_insertptr_nolock(list, letter('x'), first->next));
    EXPECT_EQ(text_of(list), "axbcd");
    // Unlinks the node and returns the number that is left, but leaves the node to the caller.
    EXPECT_EQ(linklist_removenode(list, first), 4);
    elem_free(first); // nobody else does
    EXPECT_EQ(text_of(list), "xbcd");

    atom atoms[3];
    EXPECT_EQ(linklist_makeatomarray(list, 3, atoms), 3);
    EXPECT_EQ(atoms[2].type, ATYPE_OBJ);
    EXPECT_EQ(atoms[2].value.as_obj, letter('c'));
    const auto before = [](void* a, void* b) { return (void*)(long)(a < b); };
    _linklist* found = nullptr;
    // The list is "xbcd". Only b and c lie before d, so these two are found.
    linklist_findall(list, &found, (method) + before, letter('d'));
    ASSERT_TRUE(found);
    // The new list starts without flags and would otherwise try to free the borrowed letters.
    linklist_flags(found, KFLAG_DATA);
    EXPECT_EQ(text_of(found), "bc");
    object_free(found);
    linklist_findall(list, &found, (method)linklist_match, letter('?'));
    // Without a match there is no empty list but a null pointer. It also replaces the address of
    // the list that was freed just above.
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(linklist_findfirst(list, nullptr, (method)linklist_match, letter('c')), 2);
    // Returns what the function answers for the element at index 1: b lies before c, hence 1. An
    // index past the end calls nothing and gives null.
    EXPECT_EQ(linklist_funindex(list, 1, (method) + before, letter('c')), (void*)1);
    EXPECT_EQ(linklist_funindex(list, 9, (method) + before, letter('c')), nullptr);
    linklist_objptrflags(list, letter('b'), KFLAG_REF);
    EXPECT_EQ(linklist_getobjptrflags(list, letter('b')), KFLAG_REF);
    EXPECT_EQ(linklist_getobjptrflags(list, letter('c')), 0);
    EXPECT_EQ(linklist_getflags(list), KFLAG_DATA);
}

TEST_F(LinkedList, Rearranges) {
    // A positive number moves elements from the end to the front, a negative one the other way.
    // Numbers beyond the size wrap: 4 steps over 3 elements are the same as 1.
    const struct {
        const char* before;
        long rotation;
        const char* after;
    } rotations[] = {
        {"abc", 1, "cab"}, {"abc", -1, "bca"}, {"abc", 4, "cab"}, {"abc", 0, "abc"},
        {"abc", 3, "abc"}, {"a", 1, "a"},      {"", 1, ""},
    };
    for (const auto& r : rotations) {
        fill(r.before);
        linklist_rotate(list, r.rotation);
        EXPECT_EQ(text_of(list), r.after) << r.rotation;
    }
    fill("abcd");
    // Reversing gives "dcba" and swapping the ends "acbd". Swapping a place with itself or with
    // index 4, which is past the end, changes nothing.
    linklist_reverse(list);
    linklist_swap(list, 0, 3);
    linklist_swap(list, 1, 1);
    linklist_swap(list, 1, 4);
    EXPECT_EQ(text_of(list), "acbd");
    linklist_shuffle(list);
    // The shuffled order is arbitrary, so only the sorted list can be compared.
    linklist_sort(list, (method)not_after);
    EXPECT_EQ(text_of(list), "abcd");
    linklist_insert_sorted(list, letter('b'), (method)not_after);
    EXPECT_EQ(text_of(list), "abbcd");
}

// Every change against a vector, looking at random positions all the time.
// Also after those of other lists.
TEST_F(LinkedList, FindsPositionsAfterEveryChange) {
    const std::array<_linklist*, 3> lists = {list, linklist_new(), linklist_new()};
    std::array<std::vector<long>, 3> contents;
    for (_linklist* const each : lists)
        linklist_flags(each, KFLAG_DATA);
    std::mt19937 random(99);
    // Starts at 1 because the number itself is stored as the element, and 0 would be null. As each
    // number is used once, elements stay unique.
    for (long i = 1; i < 50000; ++i) {
        const size_t changed = random() % 3;
        _linklist* const list = lists[changed];
        std::vector<long>& expected = contents[changed];
        if (const std::vector<long>& other = contents[(changed + 1) % 3]; !other.empty()) {
            void* const elsewhere = (void*)other[random() % other.size()];
            // The element is in another list, so the removal must fail here. A position remembered
            // from that list must not be used for this one.
            ASSERT_NE(linklist_chuckobject(list, elsewhere), 0);
        }
        // Taken before the change. The place may equal the size, which for an insertion means the
        // end.
        const long size = expected.size();
        const long place = random() % (size + 1);
        // Up to 60 elements only the first six cases can come up, so the list grows. Beyond that,
        // five of twelve outcomes remove an element, which keeps it from growing without limit.
        switch (random() % (size > 60 ? 12 : 6)) {
        case 0:
            linklist_append(list, (void*)i);
            expected.push_back(i);
            break;
        case 1:
            linklist_insertindex(list, (void*)i, place);
            expected.insert(expected.begin() + place, i);
            break;
        case 2:
            linklist_reverse(list);
            std::reverse(expected.begin(), expected.end());
            break;
        case 3:
            // Moves the first elements to the end, as std::rotate does. A place equal to the size
            // is a full turn, which the remainder makes 0 for the vector.
            linklist_rotate(list, -place);
            if (size)
                std::rotate(expected.begin(), expected.begin() + place % size, expected.end());
            break;
        case 4:
            // Done rarely, or the lists would be in order most of the time.
            if (i % 10 == 0) {
                linklist_sort(list, (method)not_after);
                std::sort(expected.begin(), expected.end());
            }
            break;
        case 5:
            if (size) {
                // Moving the first element behind the last is the same as rotating the vector by
                // one.
                linklist_moveafterobjptr(list, (void*)expected[0], (void*)expected[size - 1]);
                std::rotate(expected.begin(), expected.begin() + 1, expected.end());
            }
            break;
        case 11:
            if (i % 50 == 0) {
                linklist_clear(list);
                expected.clear();
            }
            break;
        default:
            if (place < size) {
                linklist_chuckindex(list, place);
                expected.erase(expected.begin() + place);
            }
        }
        // The lists that weren't changed are looked at too, since a lookup in one must not spoil
        // what the next one finds.
        for (size_t n = 0; n < lists.size(); ++n) {
            ASSERT_EQ(linklist_getsize(lists[n]), (long)contents[n].size());
            for (int look = 0; look < 3 && !contents[n].empty(); ++look) {
                const long at = random() % contents[n].size();
                ASSERT_EQ((long)linklist_getindex(lists[n], at), contents[n][at]);
            }
        }
    }
    object_free(lists[1]);
    object_free(lists[2]);
}

TEST_F(LinkedList, SortsStably) {
    struct item {
        int key, number;
    };
    std::vector<item> items;
    // Yields 31 different keys for 1000 items, so about 32 share each key. The number records the
    // original order among them.
    for (int i = 0; i < 1000; ++i)
        items.push_back({i * 7919 % 31, i});
    linklist_flags(list, KFLAG_DATA);
    // The vector is complete by now. Adding items later could move them and leave the list with
    // stale addresses.
    for (item& i : items)
        linklist_append(list, &i);
    // Less or equal, not less: equal keys count as ordered, which is what keeps them in their
    // original sequence.
    const auto compare = [](item* a, item* b) -> long { return a->key <= b->key; };
    linklist_sort(list, (method)(long (*)(item*, item*))compare);
    EXPECT_TRUE(linklist_issorted(list, (method)(long (*)(item*, item*))compare));
    std::vector<item*> sorted(items.size());
    // The limit is higher than the number of elements, and the result is how many were really
    // copied.
    ASSERT_EQ(linklist_makearray(list, (void**)sorted.data(), 2000), 1000);
    for (size_t i = 1; i < sorted.size(); ++i)
        if (sorted[i - 1]->key == sorted[i]->key) {
            EXPECT_LT(sorted[i - 1]->number, sorted[i]->number);
        }
    void* only[1];
    linklist_clear(list);
    // An empty list is reported as -1, not as 0 copied elements.
    EXPECT_EQ(linklist_makearray(list, only, 1), -1);
}

TEST_F(LinkedList, FreesWhatItOwns) {
    // An element's own reference or data flag protects it even in a list that owns its objects.
    const struct {
        long listflags, elementflags;
        bool freed;
    } cases[] = {
        {KFLAG_OBJ, 0, true},          {KFLAG_REF, 0, false},          {KFLAG_DATA, 0, false},
        {KFLAG_OBJ, KFLAG_REF, false}, {KFLAG_OBJ, KFLAG_DATA, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.listflags) + " " + std::to_string(c.elementflags));
        std::vector<void*> kept;
        linklist_flags(list, c.listflags);
        // Four ways to lose an element: by index, by object, by clearing, and by node.
        for (int way = 0; way < 4; ++way) {
            void* const x = counted::make();
            linklist_append(list, x);
            linklist_objptrflags(list, x, c.elementflags);
            switch (way) {
            case 0:
                linklist_deleteindex(list, 0);
                break;
            case 1:
                linklist_deleteobject(list, x);
                break;
            case 2:
                linklist_clear(list);
                break;
            case 3:
                linklist_deleteptr(list, linklist_objptr2nodeptr(list, x));
                break;
            }
            EXPECT_EQ(linklist_getsize(list), 0);
            // The list held one object, so the count is 1 if it was spared and 0 if it was freed.
            EXPECT_EQ(counted::alive, !c.freed);
            if (!c.freed)
                object_free(x);
        }
    }
    linklist_flags(list, KFLAG_MEMORY);
    linklist_append(list, sysmem_newptr(8)); // the leak checker looks after it
    linklist_deleteindex(list, 0);

    linklist_flags(list, KFLAG_OBJ);
    void* const x = counted::make();
    linklist_append(list, x);
    // Ends the list and spares the object. The field is null afterwards, so TearDown has nothing
    // to free.
    linklist_chuck(std::exchange(list, nullptr));
    EXPECT_EQ(counted::alive, 1);
    object_free(x);
}

TEST_F(LinkedList, CallbacksMayRemoveAnything) {
    fill("abcd");
    // The walk stands on b and would go to c next. Removing b shows in the size immediately.
    // Removing c doesn't, but lookups no longer find it and the walk skips it.
    EXPECT_EQ(walk([&](char c) {
                  if (c == 'b') {
                      EXPECT_EQ(linklist_chuckobject(list, letter('b')), 0);
                      EXPECT_EQ(linklist_getsize(list), 3); // at once
                      linklist_chuckobject(list, letter('c'));
                      EXPECT_EQ(linklist_getsize(list), 3); // after the walk
                      EXPECT_EQ(linklist_objptr2index(list, letter('c')), -1);
                  }
                  return 0;
              }),
              "abd");
    EXPECT_EQ(text_of(list), "ad");

    // A walk inside a walk removes what the outer one stands on and goes to next.
    fill("abcd");
    // The inner walk takes away b, c and d while the outer one stands on b. The outer walk must
    // still find its way to e, which was appended behind them.
    EXPECT_EQ(walk([&](char outer) {
                  if (outer == 'b') {
                      const auto remove = [](void* p, _linklist* l) -> long {
                          if (name_of(p) != 'a')
                              linklist_chuckobject(l, p);
                          return 0;
                      };
                      linklist_funall(list, (method)(long (*)(void*, _linklist*))remove, list);
                      linklist_append(list, letter('e'));
                  }
                  return 0;
              }),
              "abe");
    EXPECT_EQ(text_of(list), "ae");

    fill("abcd");
    // After a clear the walk is over: x was added during it but isn't visited, and it stays in the
    // list.
    EXPECT_EQ(walk([&](char c) {
                  if (c == 'b') {
                      linklist_clear(list);
                      linklist_append(list, letter('x'));
                  }
                  return 0;
              }),
              "ab");
    EXPECT_EQ(text_of(list), "x");
    EXPECT_EQ(linklist_isiterating(list), 0);

    // What is removed doesn't reach comparisons any more.
    fill("badc");
    // The removed d still waits for the end of the walk when the sort begins. The comparison must
    // not be handed its empty place.
    walk([&](char c) {
        if (c == 'b') {
            linklist_chuckobject(list, letter('d'));
            linklist_sort(
                list, (method) + [](void* a, void* b) -> long {
                    EXPECT_TRUE(a && b);
                    return a <= b;
                });
        }
        return 0;
    });
    EXPECT_EQ(text_of(list), "abc");
}

// Elements that a walk left behind wait for its end, but nobody else meets them.
TEST_F(LinkedList, IsSteppedThroughAndRearrangedDuringAWalk) {
    // The letters are removed while the walk stands on a, and include one in the middle, the last
    // one, a tail, and everything but a.
    const struct {
        const char* removed;
        const char* left;
    } cases[] = {{"c", "abde"}, {"e", "abcd"}, {"cde", "ab"}, {"bcde", "a"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.removed);
        fill("abcde");
        bool first = true;
        walk([&](char) {
            // Only the first visit does the work. Later ones come in shuffled order and return at
            // once.
            if (!std::exchange(first, false))
                return 0L;
            for (const char* each = c.removed; *each; ++each)
                linklist_chuckobject(list, letter(*each));
            std::string there, back;
            // Can start at a because no case removes it. Both directions have to step over the
            // removed elements and end with null.
            for (void* p = letter('a'); p; linklist_next(list, p, &p))
                there += name_of(p);
            void* p;
            for (linklist_last(list, &p); p; linklist_prev(list, p, &p))
                back.insert(back.begin(), name_of(p));
            EXPECT_EQ(there, c.left);
            EXPECT_EQ(back, c.left);
            linklist_shuffle(list);
            // Some of these indexes lie past the elements that are left. The swaps must not bring
            // removed ones back.
            for (long i = 1; i < 5; ++i)
                linklist_swap(list, 0, i);
            return 0L;
        });
        std::string left = text_of(list);
        // The shuffle leaves an unknown order, so the letters are sorted before they are compared.
        std::sort(left.begin(), left.end());
        EXPECT_EQ(left, c.left);
    }
}

TEST_F(LinkedList, StopsAWalkWhenAsked) {
    fill("abc");
    // Any result but 0 ends the walk, here at b. The list reports this as 1, not as the visitor's
    // 7.
    EXPECT_EQ(walk([](char c) { return c == 'b' ? 7 : 0; }), "ab");
    EXPECT_EQ(stopped, 1);
    EXPECT_EQ(walk([](char) { return 0; }), "abc");
    EXPECT_EQ(stopped, 0);
}

TEST_F(LinkedList, PrunesWhatPassesATest) {
    for (const long chucking : {0, 1}) {
        for (int i = 0; i < 5; ++i)
            linklist_append(list, counted::make());
        // A copy of the original order. The test looks up positions here, because those in the
        // list shift as elements are pruned.
        std::vector<void*> all(5);
        linklist_makearray(list, all.data(), 5);
        const auto odd = [](void* p, std::vector<void*>* all) -> long {
            return (std::find(all->begin(), all->end(), p) - all->begin()) % 2;
        };
        // The elements at positions 1 and 3 pass the test and go, so 3 of 5 stay. When chucking,
        // the list lets go of them without freeing, and the case has to do it.
        linklist_prune(list, (method)(long (*)(void*, std::vector<void*>*))odd, &all, chucking);
        EXPECT_EQ(linklist_getsize(list), 3);
        EXPECT_EQ(counted::alive, chucking ? 5 : 3);
        if (chucking) {
            object_free(all[1]);
            object_free(all[3]);
        }
        linklist_clear(list);
        EXPECT_EQ(counted::alive, 0);
    }
}

TEST_F(LinkedList, AFreedObjectMayUseTheList) {
    static _linklist* used;
    used = list;
    // Called while the list is still deleting the object. The append must neither wait forever for
    // the list nor be lost.
    counted::on_free = [](counted*) { linklist_append(used, letter('x')); };
    linklist_append(list, counted::make());
    linklist_deleteindex(list, 0);
    counted::on_free = nullptr;
    // One element was removed and one added.
    EXPECT_EQ(linklist_getsize(list), 1);
    // The remaining element is a letter and not an object. The flag keeps TearDown from freeing
    // it.
    linklist_flags(list, KFLAG_DATA);
}

TEST_F(LinkedList, PassesMessagesOn) {
    symbol* const append = gensym("append");
    _hashtab* const table = hashtab_new(0);
    for (int i = 0; i < 2; ++i) {
        _linklist* const inner = linklist_new();
        linklist_flags(inner, KFLAG_DATA);
        linklist_append(list, inner);
        // Both lists go under one key, which needs the duplicate flag. The table only refers to
        // them, as the outer list owns them and frees them in TearDown.
        hashtab_storeflags(table, append, inner, KFLAG_DUPLICATE | KFLAG_REF);
    }
    hashtab_storelong(table, gensym("a"), 12345); // no object: left out
    // Each message makes every inner list append a letter. The calls with the name in parentheses
    // can't expand a function-like macro, so they reach the function itself and spell out its
    // unused arguments.
    linklist_methodall(list, append, letter('a'));
    (linklist_methodall)(list, append, letter('b'), 0, 0, 0, 0, 0, 0, 0);
    hashtab_methodall(table, append, letter('c'));
    (hashtab_methodall)(table, append, letter('d'), 0, 0, 0, 0, 0, 0);
    // Passes on the method's own result. The second list had "abcd", so appending makes 5. There
    // is no element at index 2, so nothing is called and null comes back.
    EXPECT_EQ(linklist_methodindex(list, 1, append, letter('e')), (void*)5); // the new count
    EXPECT_EQ(linklist_methodindex(list, 2, append, letter('e')), nullptr);
    EXPECT_EQ(text_of((_linklist*)linklist_getindex(list, 0)), "abcd");
    EXPECT_EQ(text_of((_linklist*)linklist_getindex(list, 1)), "abcde");
    object_free(table);
}

TEST_F(LinkedList, CanStopLockingAndStartAgain) {
    linklist_flags(list, KFLAG_DATA);
    // Turns locking off, so only this thread may touch the list until it is turned on again,
    // before the other thread starts.
    linklist_readonly(list, 1);
    linklist_append(list, letter('a')); // read-only lists can be changed
    linklist_readonly(list, 0);
    std::thread([&] { linklist_append(list, letter('b')); }).join();
    EXPECT_EQ(text_of(list), "ab");
}

// One thread walks, one adds and removes at the ends, one removes from the middle.
TEST_F(LinkedList, WalksWhileOtherThreadsChangeIt) {
    for (const long locktype : {0, 1}) {
        _linklist* const shared = linklist_new_locktype(locktype);
        linklist_flags(shared, KFLAG_DATA);
        for (char c = 'a'; c <= 'z'; ++c)
            linklist_append(shared, letter(c));
        std::atomic<bool> done = false;
        std::atomic<long> bad = 0;
        // Counts whatever isn't a letter from a to z. Null would count as well, because it reads
        // as a dash.
        const auto visit = [](void* p, std::atomic<long>* bad) -> long {
            *bad += name_of(p) < 'a' || name_of(p) > 'z';
            return 0;
        };
        std::vector<std::thread> walkers;
        for (int i = 0; i < 2; ++i)
            walkers.emplace_back([&] {
                // Keeps walking until the changes are over, so that they meet walks that are under
                // way.
                while (!done)
                    linklist_funall(shared, (method)(long (*)(void*, std::atomic<long>*))visit,
                                    &bad);
            });
        std::thread middle([&] {
            for (int i = 0; i < 2000; ++i) {
                void* const c = letter('a' + i % 26);
                // Zero means that the letter was there and was removed, and then it is put back
                // near the front. The main thread may have dropped it already, in which case
                // nothing is inserted.
                if (!linklist_chuckobject(shared, c))
                    linklist_insertindex(shared, c, i % 13);
            }
        });
        for (int i = 0; i < 2000; ++i) {
            // Adds at the end and removes at the front, so the letters from the start are
            // gradually replaced and the ends of the chain keep changing.
            linklist_append(shared, letter('q'));
            linklist_chuckindex(shared, 0);
        }
        middle.join();
        // Set only after both changing threads are through. The walkers run until then and would
        // otherwise never be joined.
        done = true;
        for (std::thread& t : walkers)
            t.join();
        linklist_funall(shared, (method)(long (*)(void*, std::atomic<long>*))visit, &bad);
        EXPECT_EQ(bad, 0);
        long counted_elements = 0;
        // Counts the nodes through their links, to see that the size kept by the list agrees with
        // the chain after so many simultaneous changes.
        for (linklistelem* e = shared->head; e; e = e->next)
            ++counted_elements;
        EXPECT_EQ(linklist_getsize(shared), counted_elements);
        object_free(shared);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
