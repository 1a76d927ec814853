#pragma once

#include "capture/toolkit/readers/simple_document.h"

#include <QStringList>

// Picture files as a document: Open takes their paths, separated by "|".
class CImageDocument : public SimpleDocument
{
    Q_OBJECT
public:
    explicit CImageDocument(QObject *) : SimpleDocument(nullptr) {}

    int Init() override { return 0; }
    void Release() override { Close(); }
    bool IsValid() override { return !m_files.isEmpty(); }
    int Open(QString paths) override;
    void Close() override { m_files.clear(); }
    int GetPageCount() override { return m_files.size(); }
    QPixmap GetPixmap(int page) override;
    QString GetFilePath() override { return m_files.value(0); }

private:
    QStringList m_files;
};
