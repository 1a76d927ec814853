#pragma once

#include "capture/base/widgets/base_dialog.h"

#include <functional>

class QHBoxLayout;
class QLineEdit;

// Asks for the name of a file.
class FileNameDialog : public ZBaseDialog
{
    Q_OBJECT

public:
    FileNameDialog(const QString &title, int iEditWidth);

    QLineEdit *Edit() const { return m_pEdit; }
    void AddBrowseButton(const std::function<QString()> &browse); // whose answer goes into the line

    // Asks until the check finds nothing to complain about; empty when the operator thinks better
    // of it. The check may change the text.
    QString Ask(const std::function<QString(QString &text)> &check);

private:
    QLineEdit *m_pEdit;
    QHBoxLayout *m_pRow;
};

// A name for a new file, without folder and ending.
QString AskForFileName();
