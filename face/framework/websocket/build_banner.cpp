#include "face/framework/websocket/yv_websocket_main_ctrl.h"

#include <cstdio>
#include <ctime>

namespace
{

// When this file was compiled, as 2020-05-31 18:53:43.
std::string BuildDate()
{
    tm date{};
    char text[32] = "";
    if (strptime(__DATE__ " " __TIME__, "%b %d %Y %H:%M:%S", &date))
        strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &date);
    return text;
}

} // namespace

std::string BuildBanner()
{
    const std::string compiler = "GNU " + std::to_string(__GNUC__) + "." +
                                 std::to_string(__GNUC_MINOR__) + "." +
                                 std::to_string(__GNUC_PATCHLEVEL__);
    // What would name a person or a machine stays empty.
    const std::pair<const char *, std::string> lines[] = {
        {"product", g_serviceName.product},
        {"version", g_serviceName.version},
        {"build user", ""},
        {"build host", ""},
        {"build path", ""},
        {"build date", BuildDate()},
        {"build ip addr", ""},
        {"build compiler", compiler},
        {"build system", "Linux "},
        {"svn revision", "5743"},
        {"svn url", ""},
    };
    std::string banner;
    for (const auto &[label, value] : lines) {
        char start[32];
        snprintf(start, sizeof start, "%-15s: ", label);
        banner += start + value + "\n";
    }
    return banner;
}
