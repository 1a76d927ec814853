#pragma once

// One language of the interface.
struct Language
{
    const char *name;             // in itself
    const char *textEnding;       // "name_tc" is a built-in button's name in traditional Chinese
    const char *pictureEnding;    // likewise "DEVICE_OPENING_tc"
    bool hasBlanks;               // between words; its texts are longer than Chinese ones
    const char *catalogue;        // of the application's own texts, as ":/" and ".qm" frame it
    const char *toolkitCatalogue; // of standard buttons and dialogs, in ":/resource/others"
    const char *toolkitSource;    // where the build takes that from
};

inline constexpr Language kLanguages[] = {
#define LANGUAGE(...) {__VA_ARGS__},
#include "capture/base/rules/languages.def"
#undef LANGUAGE
};

// By its number in the configuration. Unknown ones, and 0 for none, give the first.
inline const Language &LanguageOf(int number)
{
    const int count = sizeof kLanguages / sizeof *kLanguages;
    return kLanguages[number >= 1 && number <= count ? number - 1 : 0];
}
