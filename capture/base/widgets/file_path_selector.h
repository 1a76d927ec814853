#pragma once

#include <QString>
#include <QWidget>

class QLineEdit;
class QToolButton;

// A folder path with a button that lets the user choose another.
class ZFilePathSelector : public QWidget
{
    Q_OBJECT

public:
    explicit ZFilePathSelector(QWidget *parent = nullptr);
    ~ZFilePathSelector() override;

    // Shows the path; with `make` the folder is created too.
    void SetText(QString path, bool make);
    void setText(QString path); // creates no folder: that of a network may take long to answer
    QString text();
    QString GetText();

protected:
    void resizeEvent(QResizeEvent *event) override;

private slots:
    void onclick_browse();

private:
    void SetupUI();

    QLineEdit *m_pLineEdit = nullptr;
    QToolButton *m_pButton = nullptr;
};
