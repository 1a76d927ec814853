// The program of every service: they differ in the handler and the name that they link with it.
#include "face/framework/common/yv_util.h"
#include "face/framework/websocket/yv_websocket_main_ctrl.h"

#include <cstdio>
#include <malloc.h>
#include <string>

void ShowCompileInfo()
{
    fputs(BuildBanner().c_str(), stdout);
}

int main(int argc, char **argv)
{
    const std::string command = argc > 1 ? argv[1] : "";
    if (command == "-v") {
        ShowCompileInfo();
        return 0;
    }
    if (command == "uuid") {
        puts((argc > 2 ? CYvUtil::GetUUID(argv[2]) : CYvUtil::GetUUID()).c_str());
        return 0;
    }
    // All threads share one heap. Of others, the C library never gives back what is free at the
    // end.
    mallopt(M_ARENA_MAX, 1);
    CYvWebSocketMainCtrl &control = *CYvWebSocketMainCtrl::getInstance();
    if (control.initialize(false) != 0) {
        puts("Failed to Initialize CYvRecMainCtrl!");
        return -1;
    }
    control.run();
    CYvWebSocketMainCtrl::destory();
    return 0;
}
