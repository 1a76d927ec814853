#pragma once

#include "capture/toolkit/readers/document_base.h"

// Documents made of pictures alone: nothing to search, nothing to change.
class SimpleDocument : public CDocumentBase
{
    Q_OBJECT
public:
    using CDocumentBase::CDocumentBase;

    QPixmap GetPixmapEx(int page, float &, float &, QString) override { return GetPixmap(page); }
    bool RegisterDocumentConfig(QString) override { return true; }
    int Search(QString, int, QList<QRectF> &) override { return -1; }
    int AddImage(QString, int, float, float, float, float) override { return -1; }
    int OutputResultFile(QString) override { return -1; }
};
