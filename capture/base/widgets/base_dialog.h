#pragma once

#include <QColor>
#include <QDialog>
#include <QSize>
#include <QString>

class QLayout;
class TitleBar;

// The base of the application's dialogs: a plain dialog until UseDiyTitleBar gives it the
// application's own title bar. DressDialog in style.h does that together with icon and colours.
class ZBaseDialog : public QDialog
{
    Q_OBJECT

public:
    explicit ZBaseDialog(int style, QWidget *parent = nullptr);
    ~ZBaseDialog() override;

    // Makes the dialog frameless, with a title bar (close button only) above `content`, and as
    // large as its content. Set the window title first: later changes don't reach the bar.
    void UseDiyTitleBar(QLayout *content);

    int GetUiStyle() const { return m_iUiStyle; }

    // Null before UseDiyTitleBar.
    TitleBar *GetTitleBar();
    bool IsUseDiyTitleBar();

    // As the title bar's SetBorder and setTitleIcon; nothing without a title bar.
    void SetTitleBorder(int side, int width, QColor color);
    void SetTitleIcon(QString path, QSize size);

protected:
    void showEvent(QShowEvent *event) override;

    TitleBar *m_pTitleBar = nullptr;
    bool m_bUseDiyTitleBar = false;
    int m_iUiStyle;
};

class QDialogButtonBox;

// The last row of a dialog: OK, which Return presses, and Cancel. They accept and reject it.
QDialogButtonBox *MakeOkCancel(QDialog *dialog);
