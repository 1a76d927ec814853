#pragma once

#include <QJsonArray>
#include <QReadWriteLock>
#include <QString>
#include <string>

// The settings of the whole program. ParseDataFile fills them at start-up, before any other thread
// exists; afterwards everybody only reads them. The exceptions are written on the interface's
// thread alone: g_iXdpi, g_iYdpi, g_strRootImageDir and g_iLanguage, which follow the user's own
// configuration.
// Texts of type std::string hold UTF-8.

extern int g_iDeviceBrand;  // selects titles, icons, splash picture and configuration file
extern int g_iUiStyle;      // skin: see skin.h
extern char g_szUiName[16]; // the skin's folder name in the resources
extern int g_iUiLayout;     // 1 or 2
extern int g_iOcrEngine;    // 1 or 2
extern int g_iImageThreadCount;
extern int g_iOcrThreadCount;
extern int g_iDpi;
extern int g_iXdpi, g_iYdpi; // written into saved pictures
struct Resolution;
Resolution BrandResolution(); // of a new user
extern bool g_bOnlyOneCamera;
extern bool g_bCheckFaceCover;
extern bool g_bNoBookFlatten;
extern bool g_bNoBrandInfo;
extern bool g_bEnableOfd;
extern bool g_bAddImageFileCheckCode;
extern bool g_bEnableAutoFocus;
extern bool g_bEnableHignSpeedMode;
extern QJsonArray g_jsOtherAppMenu;
extern std::string g_strDefaultConfig;
extern std::string g_strHelpFile;
extern std::string g_strTitleName;
extern std::string g_strVersion;
extern std::string g_strAboutInfo;
extern std::string g_strIconBase64;
extern std::string g_strIconPath;
extern int g_iLanguage;                       // see LanguageOf; 0 not chosen
extern const char g_languageFileNames[][260]; // catalogues by that number
extern QString g_strRootImageDir;
extern QString g_strLogPath;
extern QString g_strNewLine;
extern QReadWriteLock g_lockerLog;

// Holds the check code of a bound program. The branding tool patches it into the executable, so
// the compiler must neither fold nor drop it.
constexpr int kMemoryBlockSize = 1024;
extern volatile char g_pMemoryBlock[kMemoryBlockSize];

// Fills the settings from the brand data file; 0 on success.
int ParseDataFile();

// Five letters: skin, layout, book flattening, OCR engine, brand display.
QString GetBuildOptionString();

bool AutoFocusAvailable(int deviceType);
