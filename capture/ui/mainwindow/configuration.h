#pragma once

#include "capture/base/rules/config_document.h"

#include <QCoreApplication>
#include <functional>

// The user's configuration: read when the program starts, changed by the settings dialog and the
// language menu, and written back. Knows no widgets; who owns it answers its questions. Belongs to
// the interface's thread, where it also writes the few globals that follow it: g_iXdpi, g_iYdpi and
// g_strRootImageDir.
class Configuration
{
    Q_DECLARE_TR_FUNCTIONS(Configuration)

public:
    struct Owner
    {
        // Shall the built-in document take the place of this old one?
        std::function<bool(const QString &storedVersion, const QString &version)> wantsUpgrade;
        std::function<int()> chooseLanguage; // of a new user
        std::function<void()> useLanguage;   // the document's is known from now on
        std::function<void(const QString &failure)> complain;
    };

    explicit Configuration(Owner owner);

    // The built-in document when the path names it or when the file can't be used. False when there
    // is none at all.
    bool Load(const QString &path);
    bool LoadDefaults();

    // Writes only what was changed here: another window may have stored its own settings meanwhile.
    bool Save(const QString &path);

    QJsonObject Document() const { return ToJson(m_document); }
    void SetDocument(const QJsonObject &document); // takes effect at once, but for the language

    bool IsEmpty() const { return m_document.IsEmpty(); }
    const QJsonArray &DocumentRules() const { return m_document.documentRules; }
    const QJsonArray &PortraitRules() const { return m_document.portraitRules; }
    const QJsonObject &Settings() const { return m_document.settings; } // see Section
    bool HasLanguage() const { return m_document.language.value_or(0) != 0; }
    int Language() const { return m_document.language.value_or(1); }
    void SetLanguage(int language) { m_document.language = language; }

private:
    static int Read(const QString &path, QJsonObject &document); // 0: read
    bool LoadStored(const QString &path);
    void SetDamagedAside(const QString &path);
    void ApplyLoaded();
    void MergeExtra(const QString &path);
    void ApplyResolution() const;

    const Owner m_owner;
    ConfigDocument m_document;
    QJsonObject m_stored;      // as last read or written; empty: to be replaced whole
    bool m_wasDamaged = false; // the stored one
    bool m_keepStored = false; // the stored one is damaged and has no backup
};
