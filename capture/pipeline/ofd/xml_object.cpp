#include "capture/pipeline/ofd/xml_object.h"

#include "common/safe_file.h"

#include <tinyxml.h>

namespace
{

const char *const kNamespace = "http://www.ofdspec.org/2016";

XmlObject *AddChild(XmlObject *parent, const QString &tag, const QString &text = QString())
{
    auto *child = new XmlObject(tag);
    child->SetTextContent(text);
    parent->AddSubObject(child);
    return child;
}

} // namespace

XmlObject::XmlObject(QString tagName) : m_tagName(tagName) {}

XmlObject::~XmlObject()
{
    qDeleteAll(m_children);
}

void XmlObject::AddAttribute(QString name, QString value)
{
    m_attributes[name] = value;
}

void XmlObject::RemoveAttribute(QString name)
{
    m_attributes.remove(name);
}

void XmlObject::AddUserData(QString key, QString value)
{
    m_userData[key] = value;
}

QString XmlObject::GetUserData(QString key, QString defaultValue) const
{
    return m_userData.value(key, defaultValue);
}

void XmlObject::AddSubObject(XmlObject *child)
{
    if (child)
        m_children.append(child);
}

void XmlObject::RemoveSubObject(XmlObject *child)
{
    m_children.removeOne(child);
}

XmlObject *XmlObject::GetSubObject(QString tag) const
{
    return GetSubObjects(tag).value(0, nullptr);
}

QList<XmlObject *> XmlObject::GetSubObjects(QString tag) const
{
    QList<XmlObject *> found;
    for (XmlObject *child : m_children)
        if (!tag.isEmpty() && child->m_tagName == tag)
            found.append(child);
    return found;
}

TiXmlElement *XmlObject::ToTiXml()
{
    if (m_tagName.isEmpty())
        return nullptr;
    auto *element = new TiXmlElement(m_tagName.toUtf8().constData());
    for (auto it = m_attributes.cbegin(); it != m_attributes.cend(); ++it)
        element->SetAttribute(it.key().toUtf8().constData(), it.value().toUtf8().constData());
    if (m_id >= 0)
        element->SetAttribute("ID", QByteArray::number(qlonglong(m_id)).constData());
    if (!m_text.isEmpty())
        element->LinkEndChild(new TiXmlText(m_text.toUtf8().constData()));
    for (XmlObject *child : m_children)
        if (TiXmlElement *childElement = child->ToTiXml())
            element->LinkEndChild(childElement);
    return element;
}

bool XmlObject::ToFile(QString path)
{
    TiXmlElement *element = ToTiXml();
    if (!element)
        return false;
    TiXmlDocument document;
    document.LinkEndChild(new TiXmlDeclaration("1.0", "utf-8", ""));
    document.LinkEndChild(element);
    // Its own file writer doesn't notice a full disk.
    TiXmlPrinter printer;
    printer.SetIndent("    ");
    document.Accept(&printer);
    return ReplaceFile(path.toUtf8().toStdString(), printer.CStr(), printer.Size(),
                       SafeFile::Disk::DoNotWait); // the package made of it is waited for
}

XmlOFD::XmlOFD() : XmlObject("ofd:OFD")
{
    AddAttribute("xmlns:ofd", kNamespace);
    AddAttribute("Version", "1.1");
    AddAttribute("DocType", "OFD");
    XmlObject *body = AddChild(this, "ofd:DocBody");
    AddChild(body, "ofd:DocInfo");
    m_docRoot = AddChild(body, "ofd:DocRoot", "Doc_0/Document.xml");
}

void XmlOFD::SetDocRoot(QString path)
{
    m_docRoot->SetTextContent(path);
}

XmlDocument::XmlDocument() : XmlObject("ofd:Document")
{
    AddAttribute("xmlns:ofd", kNamespace);
    XmlObject *common = AddChild(this, "ofd:CommonData");
    m_maxUnitId = AddChild(common, "ofd:MaxUnitID");
    AddChild(AddChild(common, "ofd:PageArea"), "ofd:PhysicalBox", "0 0 210 297");
    AddChild(common, "ofd:DocumentRes", "DocumentRes.xml");
    m_pages = AddChild(this, "ofd:Pages");
}

void XmlDocument::SetMaxUnitID(int id)
{
    m_maxUnitId->SetTextContent(QString::number(id));
}

void XmlDocument::AddPage(XmlObject *page)
{
    m_pages->AddSubObject(page);
}

XmlRes::XmlRes() : XmlObject("ofd:Res")
{
    AddAttribute("xmlns:ofd", kNamespace);
    AddAttribute("BaseLoc", "Res");
    m_multiMedias = AddChild(this, "ofd:MultiMedias");
}

void XmlRes::AddMultiMediaElement(XmlObject *element)
{
    m_multiMedias->AddSubObject(element);
}

XmlPage::XmlPage() : XmlObject("ofd:Page")
{
    AddAttribute("xmlns:ofd", kNamespace);
    m_area = AddChild(this, "ofd:Area");
    // The standard fixes this order.
    for (const char *box :
         {"ofd:PhysicalBox", "ofd:ApplicationBox", "ofd:ContentBox", "ofd:BleedBox"})
        AddChild(m_area, box);
    m_content = AddChild(this, "ofd:Content");
}

void XmlPage::AddLayer(XmlObject *layer)
{
    m_content->AddSubObject(layer);
}

void XmlPage::SetBox(QRect box)
{
    const QString text =
        QString::asprintf("%d %d %d %d", box.x(), box.y(), box.width(), box.height());
    for (XmlObject *child : m_area->GetSubObjects())
        child->SetTextContent(text);
}
