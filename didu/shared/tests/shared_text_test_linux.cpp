#include "didu/shared/shared_file.h"

#include <csignal>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

TEST(SharedTextTest, AForkedChildHoldsNothingUp)
{
    const std::string name = "didu-trial-" + std::to_string(getpid());
    pid_t child = -1;
    EXPECT_TRUE(UpdateSharedText(name, [&](const std::string &) {
        child = fork();
        while (child == 0)
            pause();
        return "line\n";
    }));
    std::string read;
    EXPECT_TRUE(UpdateSharedText(name, [&](const std::string &text) {
        read = text;
        return "";
    }));
    EXPECT_EQ(read, "line\n");
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    for (const char *folder : {"/run/lock/", "/dev/shm/"})
        unlink((folder + name).c_str());
}
