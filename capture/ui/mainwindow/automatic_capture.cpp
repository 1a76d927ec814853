#include "capture/ui/mainwindow/main_window.h"

#include "capture/ui/mainwindow/auto_capture_thread.h"

#include <QToolButton>

// What the automatic capture's thread reports may have been on its way when the run was ended.
bool VidorraQTMainWindow::IsAutoCapturing() const
{
    return m_iCaptureMode == 1 && m_pBtnCaptureImage->isChecked();
}

void VidorraQTMainWindow::on_autoCaptureNewDocumentFound()
{
    if (!IsAutoCapturing())
        return;
    if (SingleShot())
        ++m_iCaptureCount;
    if (IsAutoCapturing())
        RefreshContinuousInfo(false, tr("<h3>Auto Capture Mode</h3>\n<p>%1 captured</p>\n"
                                        "<p>Found new document</p>")
                                         .arg(m_iCaptureCount));
}

void VidorraQTMainWindow::on_autoCaptureNoNewDocumentFound()
{
    if (IsAutoCapturing())
        RefreshContinuousInfo(false, tr("<h3>Auto Capture Mode</h3>\n<p>%1 captured</p>\n"
                                        "<p>No document found</p>")
                                         .arg(m_iCaptureCount));
}

void VidorraQTMainWindow::on_autoCaptureDocumentIsCaptured()
{
    if (IsAutoCapturing())
        RefreshContinuousInfo(false, tr("<h3>Auto Capture Mode</h3>\n<p>%1 captured</p>\n"
                                        "<p>Current document is captured</p>")
                                         .arg(m_iCaptureCount));
}

void VidorraQTMainWindow::on_autoCaptureThreadStopped()
{
    if (m_iCaptureMode != 1 || IsAutoCapturing())
        return; // another run is on, or another mode
    m_iCaptureCount = 0;
    ShowCaptureModeInfo();
}
