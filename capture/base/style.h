#pragma once

#include <QString>

class QApplication;
class QDialog;
class QLayout;
class ZBaseDialog;

// How the application looks in its skin, and the brand's icon. Interface thread only.

// Gives the whole application the style sheet and the font of the skin. Called once at start-up.
void SetQss(QApplication &application);

// Colours the dialog's title bar for the skin; an unknown skin or a null dialog changes nothing.
void SetTitleBarStyle(ZBaseDialog *dialog, int style);

// Puts the brand's icon, 20 by 20, into the dialog's title bar.
void SetTitleBarIconByBrand(ZBaseDialog *dialog, int deviceBrand, bool noBrandInfo);

// The picture that stands for the brand: that of the brand data file if there is one, else a
// built-in one.
QString GetTitleIconFile(int deviceBrand, bool noBrandInfo);

// The brand data file's own icon; empty when it has none.
QString GetTitleIconByDataFile();

// Gives a dialog the title bar above its content, with the brand's icon and the skin's colours.
// Set the window title first: the bar takes it over.
void DressDialog(ZBaseDialog *dialog, QLayout *content);

// The style sheet of a tool button that is nothing but a picture. `picture` is a name below the
// skin's picture folder without ".png" ("browse", "zoom_in"); under the pointer and while pressed
// the pictures with these endings are shown.
QString PictureButtonQss(const QString &objectName, const QString &picture,
                         const QString &pressedEnding = QStringLiteral("_hover"),
                         const QString &hoverEnding = QStringLiteral("_hover"));

// ":/image/<skin>/<name>.png"
QString SkinPicture(const QString &name);
