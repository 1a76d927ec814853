#include "capture/ui/list/list_colors.h"

#include "capture/base/settings.h"

ListColors ListColors::OfSkin()
{
    static const ListColors bright{"#EBEBEB", "#FFFFFF", {31, 31, 31}, 3};
    static const ListColors dark{{31, 34, 39}, {21, 25, 28}, {217, 217, 217}, 3};
    static const ListColors third{{252, 252, 255}, {245, 245, 255}, {31, 31, 31}, 2};
    return g_iUiStyle == 2 ? dark : g_iUiStyle == 3 ? third : bright;
}
