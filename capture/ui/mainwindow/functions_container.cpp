#include "capture/ui/mainwindow/functions_container.h"

#include "capture/base/settings.h"
#include "capture/pipeline/capture_order.h"

#include <QCheckBox>
#include <QGridLayout>

ZFunctionsContainer::ZFunctionsContainer(QWidget *parent)
    : QWidget(parent),
      m_pCheckUseOCR(new QCheckBox(tr("Use OCR"), this)),
      m_pCheckRemoveBlackEdge(new QCheckBox(tr("Remove Black Edge"), this)),
      m_pCheckReduceShadow(new QCheckBox(tr("Reduce Shadow"), this))
{
    SetupUI();
}

void ZFunctionsContainer::SetupUI()
{
    m_pCheckUseOCR->setToolTip(tr("Use OCR"));
    m_pCheckRemoveBlackEdge->setToolTip(tr("Remove Black Edge"));
    m_pCheckReduceShadow->setToolTip(tr("Enable/Disable Reduce Shadow"));

    auto *layout = new QGridLayout(this);
    layout->setSpacing(0);
    layout->setMargin(0);
    layout->addWidget(m_pCheckUseOCR, 0, 1, Qt::AlignRight);
    layout->addWidget(m_pCheckReduceShadow, 0, 10, Qt::AlignRight);
    layout->addWidget(m_pCheckRemoveBlackEdge, 0, 20, Qt::AlignRight);
    if (g_iOcrEngine != 2) {
        m_pCheckUseOCR->hide();
        layout->addItem(new QSpacerItem(0, 0, QSizePolicy::Expanding, QSizePolicy::Minimum), 0, 0);
        layout->addItem(new QSpacerItem(12, 0, QSizePolicy::Fixed, QSizePolicy::Minimum), 0, 11);
    }
}

void ZFunctionsContainer::GetData(QJsonObject &jsRule) const
{
    auto rule = FromJson<CaptureRule>(jsRule);
    rule.useOcr = m_pCheckUseOCR->isChecked();
    rule.removeBlackEdge = m_pCheckRemoveBlackEdge->isChecked();
    rule.reduceShadow = m_pCheckReduceShadow->isChecked();
    jsRule = ToJson(rule);
}

void ZFunctionsContainer::SetData(const QJsonObject &jsRule)
{
    // The two sides of a card go into one picture, of which no text is read.
    const CaptureOrder order(jsRule);
    m_pCheckUseOCR->setChecked(order.ReadsText());
    m_pCheckUseOCR->setEnabled(!order.rule.mergeCards);
    m_pCheckRemoveBlackEdge->setChecked(order.rule.removeBlackEdge);
    m_pCheckReduceShadow->setChecked(order.rule.reduceShadow);
    on_cutTypeChanged(order.rule.cutType);

    if (g_iOcrEngine != 2)
        return;
    static const QStringList resultTypes = {"(docx)", "(pdf)", "(xlsx)", "(txt)"};
    const auto ocr = Section<OcrSettings>(order.press.settings);
    m_pCheckUseOCR->setToolTip(tr("Use OCR") + resultTypes.value(ocr.resultType));
}

void ZFunctionsContainer::on_cutTypeChanged(int iCutType)
{
    m_pCheckRemoveBlackEdge->setEnabled(iCutType == CUT_AUTOMATIC);
}

void ZFunctionsContainer::showEvent(QShowEvent *event)
{
    // A third of the panel for each; a longer text takes room from the first switch.
    constexpr int kGap = 10;
    const int third = width() / 3;
    const int middle = qMax(third, m_pCheckReduceShadow->sizeHint().width() + kGap);
    const int last = qMax(third, m_pCheckRemoveBlackEdge->sizeHint().width());
    m_pCheckUseOCR->setFixedWidth(qMin(third, width() - middle - last));
    m_pCheckReduceShadow->setFixedWidth(middle);
    m_pCheckRemoveBlackEdge->setFixedWidth(last);
    QWidget::showEvent(event);
}
