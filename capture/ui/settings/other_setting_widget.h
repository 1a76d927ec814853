#pragma once

#include "capture/base/rules/shared_settings.h"
#include "capture/ui/settings/base_setting_widget.h"

class ColorSelector;
class QCheckBox;
class QComboBox;
class QFontComboBox;
class QGroupBox;
class QLineEdit;

// The page for what all capture buttons share: watermark, barcodes, resolution, details of the cut
// and the check code. Edits the sections inside the member "data" of its object.
class ZOtherSettingWidget : public ZBaseSettingWidget
{
    Q_OBJECT

public:
    ZOtherSettingWidget(QJsonObject rules, QWidget *parent);
    ~ZOtherSettingWidget() override;

    void SetRules(QJsonObject rules) override;
    bool GetRules(QJsonObject &rules) override; // always true

private:
    void SetupUI();
    QGroupBox *MakeWaterMarkGroup();
    QGroupBox *MakeBarcodeGroup();
    QGroupBox *MakeDpiGroup();
    QGroupBox *MakeCutGroup();
    QGroupBox *MakeOtherGroup();

    void ShowWaterMark(const WatermarkSettings &mark);
    void TakeWaterMark(WatermarkSettings &mark) const;

    QLineEdit *m_pText = nullptr;
    QFontComboBox *m_pFontFamily = nullptr;
    QString m_strShownFamily; // what the box made of the stored family
    QComboBox *m_pFontSize = nullptr;
    ColorSelector *m_pColor = nullptr;
    QComboBox *m_pPosition = nullptr;
    QComboBox *m_pAngle = nullptr;
    QCheckBox *m_pSaveBarcode = nullptr;
    QCheckBox *m_pBarcodeAsFileName = nullptr;
    QLineEdit *m_pXdpi = nullptr;
    QLineEdit *m_pYdpi = nullptr;
    QComboBox *m_pPageOrder = nullptr;
    QLineEdit *m_pBookEdge = nullptr;
    QLineEdit *m_pCutPadding = nullptr;
    QCheckBox *m_pTamperProof = nullptr;
};
