#include "face/framework/common/yv_buffer.h"
#include "face/framework/common/yv_exception.h"

#include <gtest/gtest.h>
#include <string>

TEST(YvBuffer, OwnsCopiesAndBorrowsTheRest)
{
    char lent[] = "lent";
    CYvBuffer buffer(lent, 4);
    EXPECT_EQ(lent, buffer.data());
    const std::string text(74, 'x');
    buffer.deepCopy(text.data(), 10);
    EXPECT_STREQ("lent", lent);
    EXPECT_EQ(10, buffer.size());
    const char *own = buffer.data();
    EXPECT_EQ(std::string(10, 'x'), own);
    buffer.deepCopy(text.data(), 73); // as long as the copy and its zero fit
    EXPECT_EQ(own, buffer.data());
    buffer.deepCopy(text.data(), 74);
    EXPECT_EQ(text, buffer.data());
    buffer.deepCopy(buffer.data() + 4, 70); // from its own bytes
    EXPECT_EQ(std::string(70, 'x'), buffer.data());
    buffer.shallowCopy(lent, 2);
    EXPECT_EQ(2, buffer.size());
}

TEST(YvException, TellsWhatAndWhere)
{
    EXPECT_STREQ("YvException: (5) bad [a/b.c:7]", YvException(5, "bad", "a/b.c", 7).what());
    EXPECT_EQ(-1, YvException().m_iCode);
}
