#pragma once

#include <QJsonObject>
#include <QList>

class CGraphicsModule;
class CImageListWidget;

// Renames files after their page numbers. The settings hold "name" with "${No}" in it,
// "number_width", "padding_char", "number_base" (10 or 16) and, to move the files as well,
// "save_path". Gives 0, or a code and what went wrong.
int RenameByPageNumber(const QList<CGraphicsModule *> &modules, const QJsonObject &jsSettings,
                       QString &strError);

// Asks for the settings, beginning with those given, and renames the files that are selected in the
// list. The settings then are those that were used. A new folder is offered inside the one given.
void AskAndRename(CImageListWidget &list, const QString &strFolder, QJsonObject &jsSettings,
                  QWidget &window);
