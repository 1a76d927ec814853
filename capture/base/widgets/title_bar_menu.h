#pragma once

#include <QString>

// Style sheets of the title bar's two menus, for a skin.
QString WindowMenuQss(int style);
QString ExtraMenuQss(int style);
