#pragma once

#include "capture/pipeline/ofd/ofd_image_maker.h"
#include "capture/pipeline/ofd/xml_object.h"

#include <QList>
#include <QString>
#include <QStringList>
#include <memory>

// Makes one OFD document (GB/T 33190) of picture files, each filling a page: add the pages, save
// once. Used by one thread.
class OFDDocument
{
public:
    OFDDocument();
    ~OFDDocument();
    OFDDocument(const OFDDocument &) = delete;
    OFDDocument &operator=(const OFDDocument &) = delete;

    bool AddPage(QString path); // false, and no page, when the picture can't be read
    // Replaces an older file only when the new one is complete.
    bool Save(QString path);
    // The package's files, unpacked. Replaces an older package in the folder and nothing else.
    bool SaveToFolder(QString folder);
    bool IsValid() const; // has a page
    void Clear();

    static bool mkdir(QString path);
    static QString CreateUUID();
    // Copies the picture of a layer into the resource folder; the second form does so for the
    // element and those of its children that have one of the tags, or for all.
    static bool MakeInternalResource(XmlObject *element, QString resourceFolder);
    static bool MakeInternalResource(XmlObject *element, QString resourceFolder, QStringList tags);

private:
    bool WritePage(int index, const QString &folder);

    int m_pageCount = 0;
    std::unique_ptr<XmlOFD> m_ofd;
    std::unique_ptr<XmlDocument> m_document;
    std::unique_ptr<XmlRes> m_resources;
    QList<XmlPage *> m_pages;
    IDCounter m_ids;
};
