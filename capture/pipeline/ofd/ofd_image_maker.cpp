#include "capture/pipeline/ofd/ofd_image_maker.h"

#include "capture/pipeline/file_formats.h"
#include "capture/pipeline/picture_conversion.h"

#include <QFileInfo>
#include <QImageReader>

bool GoesAsJpeg(const QString &picture)
{
    return !IsFileFor(FileFormat::SHOWN_IN_OFD, picture) || IsStoredTurned(picture);
}

long IDCounter::MakeNewID()
{
    constexpr long kLargest = 2147483646;
    m_count = m_count >= kLargest ? 1 : m_count + 1;
    return m_count;
}

void OFDImageMaker::ClearCache()
{
    m_page.reset();
    m_multiMedia.reset();
    m_layer.reset();
    m_internalFile.clear();
    m_rect = QRect();
}

bool OFDImageMaker::MakeImagePage(QString path, int pageIndex, IDCounter *counter)
{
    ClearCache();
    const QSize size = UprightSize(path);
    if (size.isEmpty() || pageIndex < 0 || !counter)
        return false;
    m_externalFile = path;
    m_rect = QRect(QPoint(0, 0), size);
    const QString width = QString::number(m_rect.width());
    const QString height = QString::number(m_rect.height());

    m_page = std::make_unique<XmlObject>("ofd:Page");
    m_page->SetID(counter->MakeNewID());
    m_page->AddAttribute("BaseLoc", QString("Pages/Page_%1/Content.xml").arg(pageIndex));

    m_layer = std::make_unique<XmlObject>("ofd:Layer");
    m_layer->SetID(counter->MakeNewID());
    m_layer->AddAttribute("Type", "Body");

    auto *image = new XmlObject("ofd:ImageObject");
    m_layer->AddSubObject(image);
    image->SetID(counter->MakeNewID());
    image->AddAttribute("CTM", QString("%1 0 0 %2 0 0").arg(width, height));
    image->AddAttribute("Boundary", QString("0 0 %1 %2").arg(width, height));

    const long resource = counter->MakeNewID();
    image->AddAttribute("ResourceID", QString::number(resource));
    m_multiMedia = std::make_unique<XmlObject>("ofd:MultiMedia");
    m_multiMedia->SetID(resource);
    m_multiMedia->AddAttribute("Type", "Image");
    m_multiMedia->AddAttribute("Format", GoesAsJpeg(path) ? QString("JPG")
                                                          : QFileInfo(path).suffix().toUpper());

    m_internalFile = QString("Image_%1.jpg").arg(resource);
    auto *file = new XmlObject("ofd:MediaFile");
    file->SetTextContent(m_internalFile);
    m_multiMedia->AddSubObject(file);
    return true;
}
