#include "utillib/DuzListSort.h"

#include <gtest/gtest.h>

#include <array>
#include <cstddef>
#include <string>

namespace {

struct Element {
    char mcLetter;
    DuzLink mLink;
};

int LetterComesAfter(void*, void* pA, void* pB)
{
    return static_cast<Element*>(pA)->mcLetter > static_cast<Element*>(pB)->mcLetter;
}

TEST(DuzListSort, SortsARunAndLeavesTheRestOfTheList)
{
    DuzLinkedList list{nullptr, nullptr, 0, offsetof(Element, mLink)};
    std::array<Element, 8> elements{};
    for (std::size_t i = 0; i < elements.size(); ++i) {
        elements[i].mcLetter = "zgfedcba"[i];
        list.PushBack(&elements[i].mLink);
    }
    const auto Text = [&] {
        std::string text;
        for (const DuzLink* p = list.pFirst; p; p = p->pNext)
            text += *(reinterpret_cast<const char*>(p) - list.un32LinkOffset);
        std::string back;
        for (const DuzLink* p = list.pLast; p; p = p->pPrev)
            back.insert(0, 1, *(reinterpret_cast<const char*>(p) - list.un32LinkOffset));
        EXPECT_EQ(text, back);
        return text;
    };

    DuzLink* pFirst = &elements[1].mLink;
    DuzLink* pLast = &elements[6].mLink;
    DuzListSortInternal(&list, LetterComesAfter, nullptr, &pFirst, &pLast);
    EXPECT_EQ(Text(), "zbcdefga");
    EXPECT_EQ(pFirst, &elements[6].mLink);
    EXPECT_EQ(pLast, &elements[1].mLink);

    DuzListSortInternal(&list, LetterComesAfter, nullptr, &list.pFirst, &list.pLast);
    EXPECT_EQ(Text(), "abcdefgz");
}

} // namespace
