#pragma once

#include "capture/pipeline/task_records.h"

#include <QJsonArray>
#include <QJsonObject>
#include <QList>
#include <QPixmap>
#include <QPlainTextEdit>
#include <QPointer>
#include <QString>
#include <QStringList>
#include <QTimer>
#include <QWidget>

class QHBoxLayout;

// A small button on a tile for one barcode result or one OCR request: turns a wheel while it waits,
// and shows its result when it is clicked.
class ZRectButton : public QWidget
{
    Q_OBJECT

public:
    enum OCRStatus
    {
        OCR_NONE = 0,
        OCR_WAITING = 1,
        OCR_SUCCEEDED = 2,
        OCR_FAILED = 3
    };

    explicit ZRectButton(QWidget *parent);
    ~ZRectButton() override;

    void SetData(const QJsonObject &jsData);
    bool GetData(QJsonObject &jsData) const;
    void SetDataTask(const QJsonObject &jsTask);
    int GetId() const { return m_iId; }
    int GetTaskType() const { return m_iTaskType; }
    int GetOCRStatus() const { return m_iOCRStatus; }
    QString GetOCRCacheFolder() const { return m_strOCRCacheFolder; }
    QString GetOCRSourceImageFile() const { return m_strOCRSourceFile; }
    QString GetResultFile() const { return m_strResultFile; }
    QString GetBarcodeResult() const;
    void FollowPicture(const QString &strPicture); // takes the barcodes' text file along
    void SetOCRStatusAnimation(int iStatus);
    void ClickBarcodeIcon(const QJsonObject &jsTask);
    void ClickOcrIcon(const QJsonObject &jsTask);

signals:
    void sg_leftClicked();
    void sg_rightClicked();

protected:
    void enterEvent(QEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;

private slots:
    void on_timeoutAnimation();
    void on_clicked();

private:
    void ReadTask();
    void ReadOCRTask(const QJsonObject &jsTask);
    void PaintWheel(QPainter &painter);

    QJsonObject m_jsData;
    QPixmap m_icon;
    QPixmap m_iconHover;
    bool m_bHovered = false;
    int m_iTaskType = TASK_UNKNOWN;
    int m_iId = -1;
    int m_iOCRStatus = OCR_NONE;
    QString m_strOCRCacheFolder;
    QString m_strOCRSourceFile;
    QString m_strResultFile;
    QTimer m_timerAnimation;
    double m_angle = 0;
    QPointer<QPlainTextEdit> m_pBarcodeViewer; // a window of its own, made when first needed
};

// The row of result buttons of one tile, which owns it.
class ZRectButtonList : public QWidget
{
    Q_OBJECT

public:
    explicit ZRectButtonList(QWidget *parent);

    void SetData(const QJsonArray &jsButtons);    // an empty array changes nothing
    void AppendData(const QJsonArray &jsButtons); // keeps the four newest, unless more are added
    void AppendData(const QJsonObject &jsButton);
    bool GetData(QJsonArray &jsButtons) const;
    ZRectButton *GetButtonById(int iId) const;
    ZRectButton *GetButtonByIndex(int iIndex) const;
    const QList<ZRectButton *> &GetButtons() const { return m_buttons; }
    QStringList GetResultFiles() const;

private:
    void AddButton(const QJsonObject &jsButton);
    void RemoveButton(int iIndex);

    QList<ZRectButton *> m_buttons; // from left to right
    QHBoxLayout *m_pLayout;
};
