#include "capture/base/widgets/title_bar_menu.h"

namespace
{

// One pattern for both menus; what follows an @ is put in by MenuQss.
const char kMenuQss[] =
    "@menu{background-color: @background; color: @text; border: 1px solid @border; "
    "padding: 0px 0px;}"
    "@menu::item{background-color: transparent; margin: 0px 0px; padding: @padding; "
    "min-height: @height;}"
    "@menu::item:selected{background-color: rgb(42,108,250); color: rgb(245,245,245);}"
    "@menu::item:!enabled{background-color: @disabledBackground; color: @disabledText;}"
    "@menu::separator{height: 1px; background-color: @border;}"
    "@menu::indicator{width: 18px; height: 18px; left: 6px;}"
    "@menu::indicator:checked{image: url(:/image/Bright/check.png);}";

QString MenuQss(const QString &selector, bool isDark, const QString &padding, const QString &height,
                const QString &disabledBackground)
{
    QString qss = kMenuQss;
    qss.replace("@menu", selector);
    qss.replace("@disabledBackground", disabledBackground);
    qss.replace("@disabledText", isDark ? "rgb(46,49,56)" : "rgb(135,135,135)");
    qss.replace("@background", isDark ? "rgb(31,34,39)" : "rgb(255,255,255)");
    qss.replace("@text", isDark ? "rgb(255,255,255)" : "rgb(0,0,0)");
    qss.replace("@border", isDark ? "rgb(51,51,51)" : "rgb(235,235,235)");
    qss.replace("@padding", padding);
    qss.replace("@height", height);
    return qss;
}

} // namespace

QString WindowMenuQss(int style)
{
    return MenuQss("#RightClickMenu", style == 2, "6px 20px", "20px", "transparent");
}

QString ExtraMenuQss(int style)
{
    return MenuQss("QMenu", style == 2, "6px 12px", "25px",
                   style == 2 ? "rgb(31,34,39)" : "transparent");
}
