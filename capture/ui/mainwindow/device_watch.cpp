#include "capture/ui/mainwindow/main_window.h"

#include "capture/camera/manager/video_manager_base.h"
#include "capture/ui/mainwindow/buttons_box.h"
#include "capture/ui/preview/preview_frame.h"

#include <QTimerEvent>
#include <algorithm>
#include <iterator>

bool VidorraQTMainWindow::HasDeviceRunning(const int (&status)[5])
{
    return std::find(std::begin(status), std::end(status), SLOT_OPEN) != std::end(status);
}

bool VidorraQTMainWindow::CompareDeviceStatus(const int (&first)[5], const int (&second)[5])
{
    const auto isEmpty = [](int status) { return (status & ~4) == SLOT_EMPTY; };
    return std::equal(std::begin(first), std::end(first), std::begin(second),
                      [&](int a, int b) { return isEmpty(a) == isEmpty(b); });
}

// While no camera runs, the watch looks for one at every tick but the first.
void VidorraQTMainWindow::timerEvent(QTimerEvent *event)
{
    if (event->timerId() != m_iDeviceTimer)
        return;
    const auto manager = CVideoManagerBase::GetInstance();
    if (!manager)
        return;
    int status[SLOT_COUNT] = {};
    manager->GetDeviceStatus(status);
    if (!std::exchange(m_bDeviceWatched, true) || HasDeviceRunning(status))
        return;
    if (m_pVideoFrame->GetCurrentDeviceStatus() != 0)
        LookForDevices();
}

// One search at a time: a slow one must not be followed by a row of late ones.
void VidorraQTMainWindow::LookForDevices()
{
    if (!std::exchange(m_bCheckingDevice, true))
        emit sg_deviceStatusChanged();
}

void VidorraQTMainWindow::on_refreshDevice()
{
    m_bRefreshAsked = true;
    LookForDevices();
}

void VidorraQTMainWindow::on_newDeviceFound()
{
    // Only the operator may restart a camera that runs.
    if (m_bRefreshAsked || m_pVideoFrame->GetCurrentDeviceStatus() != 0)
        m_pVideoFrame->on_newDeviceConnected();
}

void VidorraQTMainWindow::on_deviceChecked()
{
    m_bCheckingDevice = false;
    m_bRefreshAsked = false;
}

void VidorraQTMainWindow::on_deviceChanged(int iDeviceIdx)
{
    // The same camera again, after its plug was pulled: the operator goes on where the work was,
    // with the half card and the timed run.
    if (iDeviceIdx == m_iCurrentDevice && !m_jsCurrentRule.isEmpty()) {
        ApplyRuleToPreview();
        return;
    }
    m_iCurrentDevice = iDeviceIdx;
    CButtonsBox *shown = iDeviceIdx == 0 ? m_pDocButtons : m_pPorButtons;
    CButtonsBox *hidden = iDeviceIdx == 0 ? m_pPorButtons : m_pDocButtons;
    const int button = shown->GetCurrentCheckedButton(0);
    hidden->hide();
    shown->show();
    shown->ClickButtonById(button);
}
