#pragma once

#include <QColor>
#include <QPointer>
#include <QString>
#include <QTimer>
#include <QWidget>

class QLabel;

// One line of text that lies over a widget for a while and goes by itself.
class TipBox : public QWidget
{
    Q_OBJECT

public:
    // Qt::AlignCenter and Qt::AlignBottom place the box there, anything else at the top.
    TipBox(QWidget *parent, Qt::Alignment position);
    ~TipBox() override;

    void SetFontColor(QColor color);
    void SetFontSize(int pixelSize);

    // Shows the text for `liveTimeMs`; 0 or less: until the next message or ResetContent.
    void ShowMessage(QString message, int liveTimeMs);
    void ResetContent();
    void Show();

    // The widget over which the box lies; the owner stays.
    void SetParent(QWidget *widget);
    void SetPos(Qt::Alignment position);

public slots:
    void slot_show_message(QString strMessage, int iLiveTimeMs = 3000);

private slots:
    void slot_timeout();

private:
    void SetupUI();

    QLabel *m_pLabel = nullptr;
    QTimer m_timer;
    int m_iLiveTimeMs = -1;
    QPointer<QWidget> m_pPlacement;
    Qt::Alignment m_position;
    int m_iFontSize = 25;
};
