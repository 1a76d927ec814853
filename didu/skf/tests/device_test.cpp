#include "didu/skf/tests/key_test.h"

using DeviceTest = KeyTest;

TEST_F(DeviceTest, SignsInTheApplicationThatTheHandleStandsFor)
{
    const DEVHANDLE device = Connect();
    const HAPPLICATION first = Open(device, "First");
    EXPECT_EQ(LogIn(first, kFirstPin), 0u);
    const HCONTAINER signer = OpenContainer(first, "signer");
    EXPECT_EQ(Sign(signer), 0u);
    SKF_DisConnectDev(device);
}
