#pragma once

class QTranslator;

// The texts of the interface's language: the application's own, and the toolkit's for its standard
// buttons and dialogs. They leave the application with this object.
class Translators
{
public:
    Translators() = default;
    ~Translators() { Remove(); }
    Translators(const Translators &) = delete;
    Translators &operator=(const Translators &) = delete;

    bool AreInstalled() const { return m_own != nullptr; }
    void Install(int language); // in place of those before

private:
    void Remove();

    QTranslator *m_own = nullptr;
    QTranslator *m_toolkit = nullptr;
};
