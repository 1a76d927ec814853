#include "capture/ui/list/list_colors.h"

#include "capture/base/skin.h"

ListColors ListColors::OfSkin()
{
    return {SkinColor("list"), SkinColor("tile"), SkinColor("text"),
            SkinValue("tileRadius").toInt()};
}
