#pragma once

#include <QDir>
#include <QString>

// The application's log, its working folders and the folder of saved pictures.

// Result of the event loop that asks for a new main window.
constexpr int kRestartCode = 1000000;

// Starts today's log file. Called once, before any other thread exists. False when there is no
// folder for it; the application then runs without a log.
bool v4InitLog();

// Appends one line; it has reached the file when this returns. Any thread may call it. Pass the
// calling function's name and source line. Never log passwords, keys or what stands in documents.
void v4Log(const QString &message, const QString &function, int line);

// The application's temporary folder, without a trailing "/": private to the user and never behind
// a link that somebody else made. Made when it is missing. Any thread may call it.
QString AppTempDir();

// For copies of pages that are needed for a moment: "image_cache" in the temporary folder, which is
// emptied at every start, so that nothing is left of a program that died. Any thread may call it.
QString ImageCacheDir();

// Makes the temporary folder with "image_cache", "error_image" and, for the second OCR engine,
// "ocr_cache".
void MakeNecessaryPath();

// Empties the temporary folders, except "error_image" and "log". A running instance keeps its own:
// the first one holds them, and a second one leaves them alone.
void CleanAllTempDirContent();

// Deletes the folder's entries that the filter selects, hidden ones included. Links are removed,
// never followed. What can't be deleted stays.
void CleanPath(const QString &folder, QDir::Filter filter);

// The folder below which captured pictures are saved. Asks the user when there is none, so call it
// on the interface's thread.
QString GetImageRootDir();

// Ends the event loop with kRestartCode; gives -1.
int RebootApplication();
