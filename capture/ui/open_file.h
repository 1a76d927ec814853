#pragma once

#include <QString>

// Opens a file or a folder with the program that the desktop has for it. False when there is none.
bool OpenLocalFile(const QString &path);
