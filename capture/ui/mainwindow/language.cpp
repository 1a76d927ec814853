#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/app_log.h"
#include "capture/base/settings.h"
#include "capture/base/style.h"
#include "capture/base/widgets/base_dialog.h"
#include "capture/pipeline/imagepro.h"

#include <QAction>
#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QPushButton>
#include <QTranslator>

namespace
{

const char *const kLanguageNames[] = {"简体中文", "繁體中文", "English"};

// The toolkit's own texts: standard buttons and dialogs.
const char *ToolkitCatalogue(int language)
{
    return language == 2   ? ":/resource/others/qt_zh_TW.qm"
           : language == 3 ? ":/resource/others/qt_uk.qm"
                           : ":/resource/others/qt_zh_CN.qm";
}

QTranslator *Install(const QString &catalogue)
{
    auto *translator = new QTranslator(qApp);
    if (!translator->load(catalogue))
        v4Log(QString("Can not load translation: %1").arg(catalogue), "Install", __LINE__);
    QCoreApplication::installTranslator(translator);
    return translator;
}

} // namespace

int VidorraQTMainWindow::SelectLanguageForFirstTime()
{
    ZBaseDialog dialog(g_iUiStyle);
    auto *languages = new QComboBox(&dialog);
    for (const char *name : kLanguageNames)
        languages->addItem(name);
    languages->setMinimumWidth(200);
    auto *accept = new QPushButton(tr("OK"), &dialog);
    connect(accept, &QPushButton::clicked, &dialog, &QDialog::accept);

    auto *layout = new QHBoxLayout;
    layout->setMargin(15);
    layout->setSpacing(15);
    layout->addWidget(languages);
    layout->addWidget(accept);
    dialog.setWindowTitle("语言(Language)");
    DressDialog(&dialog, layout);
    while (dialog.exec() != QDialog::Accepted) {
        // There is no interface without a language.
    }
    return languages->currentIndex() + 1;
}

void VidorraQTMainWindow::UpdateLanguageState()
{
    const int oldLanguage = g_iLanguage;
    g_iLanguage = m_jsConfig["language"].toInt(1);
    for (int i = 0; i < 3; ++i)
        if (m_languageActions[i])
            m_languageActions[i]->setChecked(g_iLanguage == i + 1);

    if (g_iLanguage == oldLanguage && m_pTranslator)
        return;
    RemoveTranslators();
    const int catalogue = g_iLanguage >= 0 && g_iLanguage <= 3 ? g_iLanguage : 1;
    m_pTranslator = Install(g_languageFileNames[catalogue]);
    m_pToolkitTranslator = Install(ToolkitCatalogue(catalogue));
}

void VidorraQTMainWindow::RemoveTranslators()
{
    for (QTranslator **translator : {&m_pTranslator, &m_pToolkitTranslator}) {
        delete *translator; // leaves the application by itself
        *translator = nullptr;
    }
}

bool VidorraQTMainWindow::SetLanguage(int iLanguage)
{
    if (m_jsConfig.isEmpty()) {
        v4Log("Error: on language changed: m_jsConfig is invalid.", "SetLanguage", __LINE__);
        return false;
    }
    if (iLanguage == g_iLanguage)
        return false;
    m_jsConfig["language"] = iLanguage;
    UpdateLanguageState();
    return SaveConfig(m_strConfigPath);
}

void VidorraQTMainWindow::on_languageChanged()
{
    auto *const *action = std::find(std::begin(m_languageActions), std::end(m_languageActions),
                                    qobject_cast<QAction *>(sender()));
    if (action == std::end(m_languageActions))
        return;
    if (!SetLanguage(int(action - m_languageActions) + 1)) {
        (*action)->setChecked(true); // a click on the checked entry has unchecked it
        return;
    }

    // The question is in the new language already.
    const QString text =
        tr("Note: The button's name and tooltip will not changed, because such strings are "
           "user-defined. If you want the default strings, then restore the default setting "
           "through [setting] - [Restore Default Settings].") +
        "\n\n" +
        tr("The application needs to be restarted before it can take effect. Do you restart it "
           "immediately?");
    if (QMessageBox::information(nullptr, "", text, QMessageBox::Yes | QMessageBox::No) !=
        QMessageBox::Yes)
        return;
    CSingleImageProThread::InitStaticValue(true); // the result buttons' tool tips
    RebootApplication();
}
