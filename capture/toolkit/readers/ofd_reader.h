#pragma once

#include "capture/toolkit/readers/simple_document.h"

#include <QTemporaryDir>
#include <memory>

// Shows the page pictures of an OFD package such as OFDDocument writes.
class COfdDocument : public SimpleDocument
{
    Q_OBJECT
public:
    explicit COfdDocument(QObject *) : SimpleDocument(nullptr) {}

    int Init() override;
    void Release() override { m_valid = false; }
    bool IsValid() override { return m_valid; }
    int Open(QString path) override;
    void Close() override;
    int GetPageCount() override { return m_valid ? m_pageCount : 0; }
    QPixmap GetPixmap(int page) override;
    QString GetFilePath() override { return {}; }

private:
    bool m_valid = false;
    int m_pageCount = 0;
    std::unique_ptr<QTemporaryDir> m_pictures; // unpacked, until Close
};
