#pragma once

#include "capture/base/rules/shared_settings.h"
#include "capture/ui/settings/base_setting_widget.h"

#include <QList>

class QBoxLayout;
class QCheckBox;
class QComboBox;
class QGroupBox;
class QLabel;
class QLineEdit;
class ZFilePathSelector;

// The page for merged documents: where they go, how they are named, and how two sides of a card
// come onto one page. Edits the member "data" of its object.
class ZMergeSettingWidget : public ZBaseSettingWidget
{
    Q_OBJECT

public:
    ZMergeSettingWidget(QJsonObject rules, QWidget *parent);
    ~ZMergeSettingWidget() override;

    void SetRules(QJsonObject rules) override;
    bool GetRules(QJsonObject &rules) override; // always true

private slots:
    void on_fileNameTypeChanged(int idx);

private:
    struct Folder
    {
        MergeFolder folder;
        bool isUsed; // by this product line; otherwise the stored value is left alone
        ZFilePathSelector *selector;
    };

    void SetupUI();
    void SetupMargins(QBoxLayout *layout);
    void SetupNaming(QBoxLayout *layout);
    QGroupBox *MakeCardGroup();
    QGroupBox *MakeOcrGroup();
    QLabel *AddLabel(const QString &text);
    ZFilePathSelector *AddFolder(MergeFolder folder, bool isUsed = true);
    void AlignLabels();

    QList<Folder> m_folders;
    QList<QLabel *> m_labels; // of one width, so that the controls start in one column
    QLineEdit *m_pLeftRightMargin = nullptr;
    QLineEdit *m_pTopBottomMargin = nullptr;
    QLineEdit *m_pPrefix = nullptr;
    QComboBox *m_pFileNameRule = nullptr;
    QComboBox *m_pCardMergeType = nullptr;
    QComboBox *m_pCardOutputList = nullptr;
    QCheckBox *m_pMergeAsA4 = nullptr;
    QCheckBox *m_pRemoveSingle = nullptr;
    QCheckBox *m_pCorrectDirection = nullptr;
};
