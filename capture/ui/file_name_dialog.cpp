#include "capture/ui/file_name_dialog.h"

#include "capture/base/settings.h"
#include "capture/base/style.h"
#include "capture/base/ztool.h"

#include <QBoxLayout>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>

FileNameDialog::FileNameDialog(const QString &title, int iEditWidth)
    : ZBaseDialog(g_iUiStyle), m_pEdit(new QLineEdit(this)), m_pRow(new QHBoxLayout)
{
    setWindowTitle(title);
    m_pEdit->setMaxLength(260);
    m_pEdit->setMinimumWidth(iEditWidth);
    m_pRow->addWidget(new QLabel(tr("File Name:"), this));
    m_pRow->addWidget(m_pEdit);

    auto *layout = new QVBoxLayout;
    layout->setMargin(15);
    layout->setSpacing(15);
    layout->addLayout(m_pRow);
    layout->addWidget(MakeOkCancel(this));
    DressDialog(this, layout);
}

void FileNameDialog::AddBrowseButton(const std::function<QString()> &browse)
{
    auto *button = new QPushButton(tr("Browse"), this);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, [this, browse] { m_pEdit->setText(browse()); });
    m_pRow->addWidget(button);
}

QString FileNameDialog::Ask(const std::function<QString(QString &text)> &check)
{
    m_pEdit->setFocus();
    while (exec() == Accepted) {
        QString text = m_pEdit->text();
        const QString complaint = check(text);
        if (complaint.isEmpty())
            return text;
        QMessageBox::information(this, tr("Error"), complaint);
    }
    return QString();
}

QString AskForFileName()
{
    FileNameDialog dialog(FileNameDialog::tr("Enter custom file name"), 300);
    dialog.Edit()->setMaxLength(100);
    return dialog.Ask([](const QString &name) {
        const bool hidden = name.startsWith('.'); // nobody would find the file any more
        return !hidden && ZTool::IsLegalFileName(name, 260)
                   ? QString()
                   : FileNameDialog::tr("illegal file name.");
    });
}
