#pragma once

#include <QJsonObject>
#include <QWidget>

class QCheckBox;

// Three switches above the preview, with which the operator overrides the current rule for the
// next captures.
class ZFunctionsContainer : public QWidget
{
    Q_OBJECT

public:
    explicit ZFunctionsContainer(QWidget *parent);

    void GetData(QJsonObject &jsRule) const; // writes the three switches into the rule
    void SetData(const QJsonObject &jsRule); // takes them from the CaptureOrder

public slots:
    void on_cutTypeChanged(int iCutType); // black edges are removed of automatic cuts only

protected:
    void showEvent(QShowEvent *event) override;

private:
    void SetupUI();

    QCheckBox *m_pCheckUseOCR;
    QCheckBox *m_pCheckRemoveBlackEdge;
    QCheckBox *m_pCheckReduceShadow;
};
