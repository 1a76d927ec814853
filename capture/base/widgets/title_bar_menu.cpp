#include "capture/base/widgets/title_bar_menu.h"

#include "capture/base/skin.h"

namespace
{

// One pattern for both menus.
const char kMenuQss[] =
    "%1{background-color: @menu; color: @menuText; border: 1px solid @menuBorder; padding: 0px "
    "0px;}"
    "%1::item{background-color: transparent; margin: 0px 0px; padding: %2; min-height: %3;}"
    "%1::item:selected{background-color: rgb(42,108,250); color: rgb(245,245,245);}"
    "%1::item:!enabled{background-color: @menu; color: @menuDisabledText;}"
    "%1::separator{height: 1px; background-color: @menuBorder;}"
    "%1::indicator{width: 18px; height: 18px; left: 6px;}"
    "%1::indicator:checked{image: url(:/image/Bright/check.png);}";

} // namespace

QString WindowMenuQss(int style)
{
    return FillInSkin(QString(kMenuQss).arg("#RightClickMenu", "6px 20px", "20px"), style);
}

QString ExtraMenuQss(int style)
{
    return FillInSkin(QString(kMenuQss).arg("QMenu", "6px 12px", "25px"), style);
}
