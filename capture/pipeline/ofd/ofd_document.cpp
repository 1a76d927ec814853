#include "capture/pipeline/ofd/ofd_document.h"

#include "capture/base/log.h"
#include "capture/base/working_folders.h"
#include "capture/base/ztool.h"
#include "capture/pipeline/ofd/zip.h"
#include "capture/pipeline/picture_conversion.h"
#include "capture/pipeline/picture_files.h"
#include "common/safe_file.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

OFDDocument::OFDDocument()
    : m_ofd(std::make_unique<XmlOFD>()),
      m_document(std::make_unique<XmlDocument>()),
      m_resources(std::make_unique<XmlRes>())
{
}

OFDDocument::~OFDDocument()
{
    Clear();
}

void OFDDocument::Clear()
{
    m_ofd.reset();
    m_document.reset();
    m_resources.reset();
    qDeleteAll(m_pages);
    m_pages.clear();
    m_pageCount = 0;
    m_ids.ResetID();
}

bool OFDDocument::IsValid() const
{
    return m_ofd && m_document && m_resources && !m_pages.isEmpty();
}

bool OFDDocument::AddPage(QString path)
{
    OFDImageMaker maker;
    if (!m_document || !maker.MakeImagePage(path, m_pageCount, &m_ids))
        return false;
    ++m_pageCount;
    m_document->AddPage(maker.TakeXmlPageElement());
    m_resources->AddMultiMediaElement(maker.TakeXmlMultiMediaElement());

    auto *page = new XmlPage;
    m_pages.append(page);
    page->SetBox(maker.GetRect());
    XmlObject *layer = maker.TakeXmlLayerElement();
    layer->AddUserData("internal_file", maker.GetInternalFileName());
    layer->AddUserData("external_file", path);
    page->AddLayer(layer);

    m_document->SetMaxUnitID(static_cast<int>(m_ids.GetCount()));
    return true;
}

bool OFDDocument::Save(QString path)
{
    const QTemporaryDir folder(ImageCacheDir() + "/ofd-XXXXXX"); // for this user's eyes only
    return folder.isValid() && SaveToFolder(folder.path()) &&
           Zip::CompressFolder(folder.path(), path, QString());
}

bool OFDDocument::SaveToFolder(QString folder)
{
    if (!IsValid())
        return false;
    // The folder may be somebody's own: only an older package goes.
    const QString content = folder + "/Doc_0";
    QFile::remove(folder + "/OFD.xml");
    QDir(content).removeRecursively();
    if (!mkdir(folder) || !mkdir(content + "/Pages") || !mkdir(content + "/Res"))
        return false;
    if (!m_ofd->ToFile(folder + "/OFD.xml") || !m_document->ToFile(content + "/Document.xml") ||
        !m_resources->ToFile(content + "/DocumentRes.xml"))
        return false;
    for (int i = 0; i < m_pages.size(); ++i)
        if (!WritePage(i, content))
            return false;
    return true;
}

bool OFDDocument::WritePage(int index, const QString &folder)
{
    const QString pageFolder = QString("%1/Pages/Page_%2").arg(folder, QString::number(index));
    XmlPage *page = m_pages[index];
    return mkdir(pageFolder) && page->ToFile(pageFolder + "/Content.xml") &&
           MakeInternalResource(page->GetSubObject("ofd:Content"), folder + "/Res", {"ofd:Layer"});
}

bool OFDDocument::mkdir(QString path)
{
    if (path.isEmpty())
        return false;
    if (QDir().mkpath(path))
        return true;
    LogError(QString("Can not mkpath : %1%2").arg(path, SystemReason()));
    return false;
}

QString OFDDocument::CreateUUID()
{
    return ZTool::CreateUUID();
}

bool OFDDocument::MakeInternalResource(XmlObject *element, QString resourceFolder)
{
    if (!element)
        return false;
    const QString source = element->GetUserData("external_file", QString());
    const QString name = element->GetUserData("internal_file", QString());
    if (source.isEmpty() || name.isEmpty())
        return true;
    const QString target = resourceFolder + "/" + name;
    if (GoesAsJpeg(source)) {
        const QByteArray jpeg = JpegOfFile(source);
        return !jpeg.isEmpty() &&
               ReplaceFile(target.toUtf8().toStdString(), jpeg.constData(),
                           static_cast<size_t>(jpeg.size()), SafeFile::Disk::DoNotWait);
    }
    QFile::remove(target);
    return CopyToFreeName(source.toUtf8().toStdString(), target.toUtf8().toStdString(),
                          SafeFile::Disk::DoNotWait);
}

bool OFDDocument::MakeInternalResource(XmlObject *element, QString resourceFolder, QStringList tags)
{
    if (!MakeInternalResource(element, resourceFolder))
        return false;
    for (XmlObject *child : element->GetSubObjects())
        if ((tags.isEmpty() || tags.contains(child->GetTagName())) &&
            !MakeInternalResource(child, resourceFolder))
            return false;
    return true;
}
