#pragma once

#include "capture/base/rules/shared_settings.h"

// Everything that an operator can configure, as it is stored.
struct ConfigDocument : JsonRecord
{
    QString version = "0.0.0.0";
    QJsonArray documentRules; // of the document camera's buttons: CaptureRule
    QJsonArray portraitRules;
    QJsonObject settings;        // see Section
    std::optional<int> language; // none or 0: not chosen yet
    std::optional<QString> picturesFolder;

    bool IsEmpty() const { return unknown.isEmpty(); }

    template <class Self, class Member>
    static void List(Self &self, Member &&member)
    {
        member("version", self.version);
        member("DOC", self.documentRules);
        member("POR", self.portraitRules);
        member("config", self.settings);
        member("language", self.language);
        member("image_root_dir", self.picturesFolder);
    }
};
