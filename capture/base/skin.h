#pragma once

#include <QColor>
#include <QString>

// The skins of the application, by their number (g_iUiStyle). What makes one stands in a file of
// its own, capture/resources/style/NAME.skin: its colours and measures by name, as style sheets
// take them. A new skin is such a file, and its pictures. Any thread may call these.

bool IsSkin(int number);
QString SkinName(int number); // the folder of its pictures; empty for no skin
char SkinLetter(int number);  // in the build options; 'O' for no skin

// Of the present skin, or of the one given.
QString SkinValue(const char *name, int number = 0);
QColor SkinColor(const char *name, int number = 0);

// A style sheet with the skin's value in place of each "@name".
QString FillInSkin(QString sheet, int number = 0);
