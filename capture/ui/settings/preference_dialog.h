#pragma once

#include "capture/base/widgets/base_dialog.h"

#include <QJsonArray>
#include <QJsonObject>
#include <QList>
#include <QStringList>

class CButtonsBox;
class QAction;
class QToolButton;
class ZBaseSettingWidget;

// Where the user edits the rules of all capture buttons and the settings that they share. The
// dialog works on its own copy of the configuration.
// exec() gives QDialog::Accepted only when the user asked for the default settings; after any
// other end GetRules holds what to apply.
class CPreferenceDialog : public ZBaseDialog
{
    Q_OBJECT

public:
    CPreferenceDialog(int style, QWidget *parent, QJsonObject config);
    ~CPreferenceDialog() override;

    void SetRules(QJsonObject config);
    void GetRules(QJsonObject &config);

    // Shows the rule of one capture button: group 0 the document camera's, 1 the portrait camera's.
    void SetCurrentConfigGroup(int group, int index);

protected:
    bool event(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private slots:
    void on_boxBtnClicked(QJsonObject jsData, int iButtonIdx);
    void on_restoreDefaultSettings();

private:
    void SetupUI();
    QJsonArray MakeSettingButtons() const;
    QWidget *MakePages();
    void SetupActions();
    void CreateConnects();
    void StoreCurrentPage();

    QJsonObject m_jsConfig;
    CButtonsBox *m_pDocBox = nullptr;
    CButtonsBox *m_pPorBox = nullptr;
    CButtonsBox *m_pSettingBox = nullptr;
    ZBaseSettingWidget *m_pButtonPage = nullptr;
    ZBaseSettingWidget *m_pMergePage = nullptr;
    ZBaseSettingWidget *m_pContinuousPage = nullptr;
    ZBaseSettingWidget *m_pOcrPage = nullptr;
    ZBaseSettingWidget *m_pOtherPage = nullptr;
    QList<ZBaseSettingWidget *> m_listPages;
    ZBaseSettingWidget *m_pCurrentPage = nullptr;
    CButtonsBox *m_pCurrentBox = nullptr;
    int m_iCurrentGroup = -1;
    int m_iCurrentIndex = -1;
    QStringList m_otherSections;
    QStringList m_settingIcons;
    QStringList m_settingNames;
    QStringList m_settingKeys;
    QAction *m_pCloseAction = nullptr;
    QToolButton *m_pRestoreButton = nullptr;
};
