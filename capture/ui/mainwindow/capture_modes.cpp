#include "capture/ui/mainwindow/main_window.h"

#include "capture/base/settings.h"
#include "capture/base/widgets/button_group.h"
#include "capture/pipeline/capture_order.h"
#include "capture/ui/mainwindow/auto_capture_thread.h"
#include "capture/ui/mainwindow/buttons_box.h"
#include "capture/ui/mainwindow/functions_container.h"
#include "capture/ui/preview/preview_frame.h"

#include <QAction>
#include <QElapsedTimer>
#include <QLabel>
#include <QMenu>
#include <QToolButton>

namespace
{

enum CaptureMode
{
    SINGLE_SHOT = 0,
    AUTO_CAPTURE = 1,
    TIMING_SHOT = 2
};

constexpr int kTimingShotTick = 1000;

} // namespace

void VidorraQTMainWindow::on_rulesChanged(QJsonObject jsRule)
{
    CaptureOrder order(jsRule);
    int &cutType = order.rule.cutType;
    if (cutType < CUT_NONE || cutType > CUT_BOOK)
        return;
    if (g_bNoBookFlatten && cutType == CUT_BOOK)
        cutType = CUT_NONE;
    EndCaptureRun();

    order.press.settings = m_config.Settings();
    m_jsCurrentRule = order.ToJson();
    m_pFunctions->SetData(m_jsCurrentRule);
    m_pFunctions->setVisible(order.rule.device == 0);
    ApplyRuleToPreview();
    CheckCardMergeMode();
}

void VidorraQTMainWindow::ApplyRuleToPreview()
{
    const auto rule = FromJson<CaptureRule>(m_jsCurrentRule);
    if (rule.cutType != m_pVideoFrame->GetCutPageType())
        m_pVideoFrame->SetCutPageTypeAndUI(rule.cutType);
    if (rule.resolution && !rule.resolution->isEmpty())
        m_pVideoFrame->SetDefaultResolution(*rule.resolution);
}

// Ends a timed or automatic run as if the operator had clicked the capture button.
void VidorraQTMainWindow::EndCaptureRun()
{
    if (m_iCaptureMode == SINGLE_SHOT || !m_pBtnCaptureImage->isChecked())
        return;
    m_pBtnCaptureImage->setChecked(false);
    on_captureImage();
}

void VidorraQTMainWindow::on_captureImage()
{
    // A run can be ended at any time, also when the camera has gone.
    const bool ends = m_iCaptureMode != SINGLE_SHOT && !m_pBtnCaptureImage->isChecked();
    if (!ends && (m_jsCurrentRule.isEmpty() || m_pVideoFrame->GetDeviceStatus(m_iCurrentDevice))) {
        m_pBtnCaptureImage->setChecked(false);
        return;
    }
    if (m_iCaptureMode == SINGLE_SHOT) {
        SingleShot();
        return;
    }

    m_iCaptureCount = 0;
    m_pBtnCaptureImage->setText(ends ? m_pCaptureMenu->actions()[m_iCaptureMode]->text()
                                     : tr("Stop Continuous"));
    if (m_iCaptureMode == AUTO_CAPTURE) {
        if (ends)
            m_pAutoCapture->Stop();
        else
            m_pAutoCapture->Begin();
    } else if (ends) {
        m_timingShotTimer.stop();
        ShowCaptureModeInfo();
    } else {
        m_iTimeToNextShot = 1000 * Settings<TimedShots>().seconds;
        m_timingShotTimer.start(kTimingShotTick);
    }
}

bool VidorraQTMainWindow::SingleShot()
{
    return CaptureImage(m_jsCurrentRule, false);
}

void VidorraQTMainWindow::on_captureMenuTriggered(QAction *pAction)
{
    bool isNumber = false;
    const int mode = pAction->data().toInt(&isNumber);
    if (!isNumber || mode < SINGLE_SHOT || mode > TIMING_SHOT)
        return;
    m_iCaptureMode = mode;
    m_iCaptureCount = 0;
    for (QAction *action : m_pCaptureMenu->actions())
        action->setChecked(action == pAction);
    m_pBtnCaptureImage->setText(pAction->text());
    m_pBtnCaptureImage->setIcon(pAction->icon());
    m_pBtnCaptureImage->setChecked(false);
    m_pBtnCaptureImage->setCheckable(mode != SINGLE_SHOT);
    m_timingShotTimer.stop();
    m_pAutoCapture->Stop();
    ShowCaptureModeInfo();
}

// What the chosen mode waits for; nothing in single shot mode.
void VidorraQTMainWindow::ShowCaptureModeInfo()
{
    if (m_iCaptureMode == AUTO_CAPTURE)
        RefreshContinuousInfo(false, tr("<h3>Auto Shot Mode</h3>\n<p>Click button to start</p>"));
    else if (m_iCaptureMode == TIMING_SHOT)
        RefreshContinuousInfo(false, tr("<h3>Timing Shot Mode</h3>\n<p>Click button to start</p>"));
    else
        RefreshContinuousInfo(true, "");
}

void VidorraQTMainWindow::on_timingShotTimeOut()
{
    m_iTimeToNextShot -= kTimingShotTick;
    if (m_iTimeToNextShot <= 0) {
        m_iTimeToNextShot = 1000 * Settings<TimedShots>().seconds;
        if (SingleShot())
            ++m_iCaptureCount;
        if (!m_timingShotTimer.isActive())
            return; // the capture met a fault that ends the run
    }
    RefreshContinuousInfo(false, tr("<h3>Timing Shot Mode</h3>\n<p>%1 Captured</p>\n"
                                    "<p>Capture next in %2 second</p>")
                                     .arg(QString::number(m_iCaptureCount),
                                          QString::number(m_iTimeToNextShot / 1000)));
}

void VidorraQTMainWindow::on_shortCutQWE()
{
    const auto *action = qobject_cast<QAction *>(sender());
    if (!action || m_iCurrentDevice != 0)
        return;
    const int index = action->data().toInt();
    QJsonObject rule;
    if (!m_pDocButtons->GetButtonDataById(index, rule))
        return;
    const bool isCurrent = index == m_pDocButtons->GetCurrentCheckedButton(0);
    if (isCurrent) {
        // The operator may have chosen another cut on the preview; it stays.
        auto current = FromJson<CaptureRule>(rule);
        current.cutType = m_pVideoFrame->GetCutPageType();
        rule = ToJson(current);
    } else {
        m_pDocButtons->SetButtonChecked(index, true);
    }
    const int cardRun = m_iCardRun;
    on_rulesChanged(rule);
    if (isCurrent && cardRun != 0 && m_iCardRun != 0) {
        m_iCardRun = cardRun; // a card's second side follows its first by the same keys
        ShowCardTip();
    }
    SingleShot();
}

void VidorraQTMainWindow::on_cutTypeChanged(int iCutType)
{
    // A book gives two pages.
    if (iCutType == CUT_BOOK && !m_bIsMultiPageList)
        m_pListSelector->ClickButtonByIndex(1);
}

// One clock for the whole process, so that captures and merges keep their distance from each other.
bool VidorraQTMainWindow::MinimumTimePassed(int iMilliseconds)
{
    static QElapsedTimer sinceLast;
    if (sinceLast.isValid() && !sinceLast.hasExpired(iMilliseconds - 1))
        return false;
    sinceLast.start();
    return true;
}

void VidorraQTMainWindow::RefreshContinuousInfo(bool bHide, QString strText)
{
    QLabel *label = m_pLabelContinuousInfo;
    if (bHide) {
        label->hide();
        return;
    }
    if (!strText.isEmpty())
        label->setText(strText);
    label->adjustSize();
    if (g_iUiLayout == 1) {
        const QPoint button = m_pBtnCaptureImage->mapTo(this, QPoint(0, 0));
        label->move(button.x() - (label->width() - 1) - 6, button.y());
    } else {
        // The bottom right corner of the preview, or above its controls if they reach so far.
        const QRect frame = m_pVideoFrame->rect();
        const QRect tools = m_pVideoFrame->GetToolsRect();
        QRect place(QPoint(), label->size());
        place.moveBottomRight(frame.bottomRight() - QPoint(4, 4));
        if (place.intersects(tools))
            place.moveBottom(tools.top() - 4);
        label->move(m_pVideoFrame->mapTo(this, place.topLeft()));
    }
    label->show();
    label->raise();
}
