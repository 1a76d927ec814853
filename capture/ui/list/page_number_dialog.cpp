#include "capture/ui/list/page_number_dialog.h"

#include "capture/base/log.h"
#include "capture/base/style.h"
#include "capture/base/widgets/drop_down_lists.h"

#include <QComboBox>
#include <QGridLayout>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>

ZChangePageNumberDialog::ZChangePageNumberDialog(int iUiStyle, QWidget *parent)
    : ZBaseDialog(iUiStyle, parent)
{
    SetupUI();
}

void ZChangePageNumberDialog::SetupUI()
{
    m_pEditPageNumber = new QLineEdit(this);
    m_pEditPageNumber->setValidator(new QIntValidator(0, 30000, this));
    m_pComboBoxPosition = new QComboBox(this);
    m_pComboBoxPosition->addItem(tr("Before"), 0);
    m_pComboBoxPosition->addItem(tr("After"), 1);
    m_pComboBoxPosition->setMinimumWidth(WidthForEntries(*m_pComboBoxPosition));
    auto *form = new QGridLayout;
    form->setSpacing(15);
    form->setMargin(15);
    form->addWidget(new QLabel(tr("Page Number"), this), 0, 0);
    form->addWidget(m_pEditPageNumber, 0, 1);
    form->addWidget(new QLabel(tr("Position"), this), 1, 0);
    form->addWidget(m_pComboBoxPosition, 1, 1);
    form->addWidget(MakeOkCancel(this), 2, 0, 1, 2);
    setWindowTitle(tr("Change Page Number"));
    DressDialog(this, form);
}

void ZChangePageNumberDialog::SetCurrentPageNumber(int iPageNumber)
{
    if (iPageNumber < 0) {
        LogError(QString("page number : %1").arg(iPageNumber));
        return;
    }
    m_pEditPageNumber->setText(QString::number(iPageNumber));
    m_pEditPageNumber->selectAll(); // what is typed takes its place
}

bool ZChangePageNumberDialog::SaveData()
{
    const QString text = m_pEditPageNumber->text();
    const int page = text.toInt();
    const int position = m_pComboBoxPosition->currentData().toInt();
    if (text.isEmpty() || page < 0 || position < 0 || position > 1)
        return false;
    m_jsData = {{"pageNumber", page}, {"pos", position}};
    return true;
}

void ZChangePageNumberDialog::GetData(QJsonObject &jsData) const
{
    jsData = m_jsData;
}

void ZChangePageNumberDialog::accept()
{
    if (SaveData())
        ZBaseDialog::accept();
    else
        LogError("the new page number makes no sense");
}
