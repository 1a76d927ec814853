#include "capture/ui/list/page_index_dialog.h"

#include "capture/base/widgets/base_dialog.h"

#include <QComboBox>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QRadioButton>

namespace
{

constexpr int kLastPage = -2;

} // namespace

CMultiPageIdxEditDlg::CMultiPageIdxEditDlg(QWidget *parent) : QDialog(parent)
{
    SetupUI();
    CreateConnect();
}

void CMultiPageIdxEditDlg::SetupUI()
{
    m_pComboBoxPosition = new QComboBox(this);
    m_pComboBoxPosition->addItems({tr("Before"), tr("After")});
    m_pComboBoxPosition->setMinimumWidth(60);
    m_pRadioFirstPage = new QRadioButton(tr("&First Page"), this);
    m_pRadioFirstPage->setChecked(true);
    m_pRadioLastPage = new QRadioButton(tr("&Last Page"), this);
    m_pRadioPage = new QRadioButton(tr("&Page"), this);
    m_pEditPage = new QLineEdit(this);
    m_pEditPage->setValidator(new QIntValidator(1, 30000, this));
    m_pEditPage->setMinimumWidth(40);
    m_pEditPage->setEnabled(false);

    auto *position = new QHBoxLayout;
    position->addWidget(new QLabel(tr("Position"), this));
    position->addWidget(m_pComboBoxPosition);
    position->addStretch();
    auto *page = new QHBoxLayout;
    page->addWidget(m_pRadioPage);
    page->addWidget(m_pEditPage);
    page->addStretch();
    auto *form = new QGridLayout(this);
    form->addLayout(position, 0, 0);
    form->addWidget(m_pRadioFirstPage, 1, 0);
    form->addWidget(m_pRadioLastPage, 2, 0);
    form->addLayout(page, 3, 0);
    form->addWidget(MakeOkCancel(this), 4, 0);
    setFixedWidth(200);
    setWindowTitle(tr("Change Page No"));
}

void CMultiPageIdxEditDlg::CreateConnect()
{
    connect(m_pRadioPage, &QRadioButton::toggled, m_pEditPage, &QLineEdit::setEnabled);
}

void CMultiPageIdxEditDlg::CollectChangePageNoMsg()
{
    const int position = m_pComboBoxPosition->currentIndex();
    if (m_pRadioFirstPage->isChecked())
        emit SendChangePageNumMsg(position, 1);
    else if (m_pRadioLastPage->isChecked())
        emit SendChangePageNumMsg(position, kLastPage);
    else if (!m_pEditPage->text().isEmpty())
        emit SendChangePageNumMsg(position, m_pEditPage->text().toInt());
    else
        QMessageBox::warning(this, tr("Warning"), tr("Please enter destination page index!"));
}
