#include "capture/base/widgets/file_path_selector.h"

#include "capture/base/style.h"
#include "capture/base/ztool.h"

#include <QFileDialog>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QToolButton>

namespace
{

constexpr int kGap = 2; // between the button and the field's edge

QString LineEditQss(int paddingRight)
{
    return QString("#FilePathSelectorLineEdit{padding-right: %1px;}").arg(paddingRight);
}

} // namespace

ZFilePathSelector::ZFilePathSelector(QWidget *parent) : QWidget(parent)
{
    SetupUI();
    connect(m_pButton, &QToolButton::clicked, this, &ZFilePathSelector::onclick_browse);
}

ZFilePathSelector::~ZFilePathSelector() = default;

void ZFilePathSelector::SetupUI()
{
    m_pLineEdit = new QLineEdit(this);
    m_pLineEdit->setObjectName("FilePathSelectorLineEdit");
    m_pLineEdit->setReadOnly(true);
    m_pLineEdit->setStyleSheet(LineEditQss(30));

    m_pButton = new QToolButton(this);
    m_pButton->setObjectName("FilePathSelectorButton");
    m_pButton->setCursor(Qt::PointingHandCursor);
    m_pButton->setStyleSheet(PictureButtonQss(m_pButton->objectName(), "browse"));

    auto *layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_pLineEdit);
    m_pButton->raise();
}

void ZFilePathSelector::SetText(QString path, bool make)
{
    m_pLineEdit->setText(path);
    setToolTip(path); // long paths don't fit the field
    if (make)
        ZTool::mkdir(path);
}

void ZFilePathSelector::setText(QString path)
{
    SetText(path, false);
}

QString ZFilePathSelector::text()
{
    return m_pLineEdit->text();
}

QString ZFilePathSelector::GetText()
{
    return text();
}

void ZFilePathSelector::resizeEvent(QResizeEvent *event)
{
    const int side = qBound(5, height() - 2 * kGap, 1000);
    m_pButton->setGeometry(width() - side - kGap, (height() - side) / 2, side, side);
    m_pLineEdit->setStyleSheet(LineEditQss(side + 8));
    QWidget::resizeEvent(event);
}

void ZFilePathSelector::onclick_browse()
{
    const QString folder =
        QFileDialog::getExistingDirectory(nullptr, tr("Select a path for saving images"),
                                          ZTool::NearestFolder(text()), QFileDialog::ShowDirsOnly);
    if (!folder.isEmpty())
        SetText(folder, false);
}
