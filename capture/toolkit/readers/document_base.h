#pragma once

#include <QList>
#include <QObject>
#include <QPixmap>
#include <QRectF>
#include <QString>

// A document whose pages can be shown, counted from 0. Codes are 0 for success. A reader belongs to
// one thread.
class CDocumentBase : public QObject
{
    Q_OBJECT
public:
    explicit CDocumentBase(QObject *parent) : QObject(parent) {}

    virtual int Init() = 0; // before anything else
    virtual void Release() = 0;
    virtual bool IsValid() = 0;
    virtual int Open(QString path) = 0;
    virtual void Close() = 0;
    virtual int GetPageCount() = 0;
    virtual QPixmap GetPixmap(int page) = 0; // null when there is no such page
    virtual QPixmap GetPixmapEx(int page, float &x, float &y, QString configuration) = 0;
    virtual QString GetFilePath() = 0;
    virtual bool RegisterDocumentConfig(QString json) = 0;
    virtual int Search(QString text, int page, QList<QRectF> &places) = 0;
    virtual int AddImage(QString picture, int page, float x, float y, float width,
                         float height) = 0;
    virtual int OutputResultFile(QString path) = 0;
};

class CDocumentParser
{
};
