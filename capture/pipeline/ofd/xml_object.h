#pragma once

#include <QList>
#include <QMap>
#include <QRect>
#include <QString>

class TiXmlElement;

// An XML element. It owns its children.
class XmlObject
{
public:
    explicit XmlObject(QString tagName);
    virtual ~XmlObject();
    XmlObject(const XmlObject &) = delete;
    XmlObject &operator=(const XmlObject &) = delete;
    // A new element that belongs to the caller; null without a tag name.
    virtual TiXmlElement *ToTiXml();

    void SetTagName(QString name) { m_tagName = name; }
    QString GetTagName() const { return m_tagName; }
    void SetTextContent(QString text) { m_text = text; }
    void SetID(long id) { m_id = id; } // written as the attribute "ID" from 0 on
    long GetCurrentID() const { return m_id; }

    void AddAttribute(QString name, QString value);
    void RemoveAttribute(QString name);
    // Notes beside the element; they are never written.
    void AddUserData(QString key, QString value);
    QString GetUserData(QString key, QString defaultValue) const;

    void AddSubObject(XmlObject *child);    // takes it over
    void RemoveSubObject(XmlObject *child); // gives it back
    XmlObject *GetSubObject(QString tag) const;
    QList<XmlObject *> GetSubObjects() const { return m_children; }
    QList<XmlObject *> GetSubObjects(QString tag) const;

    bool ToFile(QString path);

private:
    QMap<QString, QString> m_attributes;
    QString m_tagName;
    QString m_text;
    QList<XmlObject *> m_children;
    QMap<QString, QString> m_userData;
    long m_id = -1;
};

// The four kinds of files in an OFD package, each with what it always holds.

class XmlOFD : public XmlObject
{
public:
    XmlOFD();
    void SetDocRoot(QString path);

private:
    XmlObject *m_docRoot;
};

class XmlDocument : public XmlObject
{
public:
    XmlDocument();
    void SetMaxUnitID(int id);
    void AddPage(XmlObject *page);

private:
    XmlObject *m_maxUnitId;
    XmlObject *m_pages;
};

class XmlRes : public XmlObject
{
public:
    XmlRes();
    void AddMultiMediaElement(XmlObject *element);

private:
    XmlObject *m_multiMedias;
};

class XmlPage : public XmlObject
{
public:
    XmlPage();
    void AddLayer(XmlObject *layer);
    void SetBox(QRect box);

private:
    XmlObject *m_area;
    XmlObject *m_content;
};
