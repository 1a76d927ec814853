#pragma once

#include <QString>

// Style sheets of the title bar's two menus, for a skin (1 Bright, 2 Dark, 3 Third).
QString WindowMenuQss(int style);
QString ExtraMenuQss(int style);
