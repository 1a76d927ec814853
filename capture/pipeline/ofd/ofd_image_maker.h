#pragma once

#include "capture/pipeline/ofd/xml_object.h"

#include <QRect>
#include <QString>
#include <memory>

// Gives every object of a document its number, from 1 on.
class IDCounter
{
public:
    long MakeNewID();
    void ResetID() { m_count = 0; }
    long GetCount() const { return m_count; }

private:
    long m_count = 0;
};

// Can the picture's file not go into a document as it is? Then a JPEG of it does.
bool GoesAsJpeg(const QString &picture);

// Makes the elements that put one picture on a page of its own. It owns them until they are taken.
class OFDImageMaker
{
public:
    bool MakeImagePage(QString path, int pageIndex, IDCounter *counter);

    XmlObject *TakeXmlPageElement() { return m_page.release(); }
    XmlObject *TakeXmlMultiMediaElement() { return m_multiMedia.release(); }
    XmlObject *TakeXmlLayerElement() { return m_layer.release(); }

    QString GetInternalFileName() const { return m_internalFile; } // in the package
    QString GetExternalFileName() const { return m_externalFile; }
    QRect GetRect() const { return m_rect; }
    void ClearCache();

private:
    std::unique_ptr<XmlObject> m_page;
    std::unique_ptr<XmlObject> m_multiMedia;
    std::unique_ptr<XmlObject> m_layer;
    QString m_internalFile;
    QString m_externalFile;
    QRect m_rect;
};
