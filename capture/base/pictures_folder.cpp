#include "capture/base/pictures_folder.h"

#include "capture/base/settings.h"
#include "capture/base/style.h"
#include "capture/base/widgets/base_dialog.h"
#include "capture/base/widgets/file_path_selector.h"
#include "capture/base/ztool.h"

#include <QHBoxLayout>
#include <QPushButton>

namespace
{

// Stays until a folder is accepted.
class FolderDialog : public ZBaseDialog
{
public:
    FolderDialog() : ZBaseDialog(g_iUiStyle), m_selector(new ZFilePathSelector(this))
    {
        setWindowTitle(QObject::tr("select file save path"));
        m_selector->setMinimumWidth(220);
        auto *ok = new QPushButton(QObject::tr("OK"), this);
        connect(ok, &QPushButton::clicked, this, &FolderDialog::accept);

        auto *content = new QHBoxLayout;
        content->setContentsMargins(15, 15, 15, 15);
        content->setSpacing(15);
        content->addWidget(m_selector);
        content->addWidget(ok);
        DressDialog(this, content);
    }
    QString Folder() const { return m_selector->GetText(); }
    void reject() override {}
    void accept() override
    {
        if (!Folder().isEmpty())
            ZBaseDialog::accept();
    }

private:
    ZFilePathSelector *m_selector;
};

} // namespace

QString GetImageRootDir()
{
    if (!g_strRootImageDir.isEmpty())
        return g_strRootImageDir;
    bool found = false;
    const QString home = ZTool::GetHomePath(found);
    if (!found) {
        FolderDialog dialog;
        if (dialog.exec() == QDialog::Accepted)
            return g_strRootImageDir = dialog.Folder();
        // Only the end of the program closes the dialog without an answer.
    }
    return g_strRootImageDir = home + "/DocImage";
}
