#pragma once

#include <QColor>

// The colours of the picture lists in the present skin.
struct ListColors
{
    QColor list;
    QColor tile;
    QColor text;
    int tileRadius;

    static ListColors OfSkin();
};
