#include "capture/ui/mainwindow/translators.h"

#include "capture/base/log.h"
#include "capture/base/rules/languages.h"
#include "capture/base/settings.h"

#include <QCoreApplication>
#include <QTranslator>

static QTranslator *InstallOne(const QString &catalogue)
{
    auto *translator = new QTranslator(qApp);
    if (!translator->load(catalogue))
        LogError(QString("Can not load translation: %1").arg(catalogue));
    QCoreApplication::installTranslator(translator);
    return translator;
}

void Translators::Install(int language)
{
    Remove();
    const Language &one = LanguageOf(language);
    m_own = InstallOne(g_languageFileNames[&one - kLanguages + 1]);
    m_toolkit = InstallOne(QString(":/resource/others/") + one.toolkitCatalogue + ".qm");
}

void Translators::Remove()
{
    for (QTranslator **translator : {&m_own, &m_toolkit}) {
        delete *translator; // leaves the application by itself
        *translator = nullptr;
    }
}
