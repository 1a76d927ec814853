#pragma once

#include "capture/documentlib/document_library.h"
#include "capture/toolkit/readers/document_base.h"

#include <QFileInfo>
#include <QImage>
#include <QJsonObject>
#include <QLibrary>
#include <memory>

// Renders documents such as PDF through a library in the application's folder.
class ZMuDocument : public CDocumentBase
{
    Q_OBJECT
public:
    enum Code
    {
        NOT_INITIALIZED = -102,
        FUNCTION_MISSING = -6095,
        NO_PAGES = -6096,
        EMPTY_ANSWER = -6097,
        NOT_VALID = -6098,
        LIBRARY_MISSING = -6099,
    };

    explicit ZMuDocument(QObject *parent);
    ~ZMuDocument() override;

    int Init() override;
    void Release() override;
    bool IsValid() override { return m_context; }
    int Open(QString path) override;
    void Close() override;
    int GetPageCount() override { return m_context ? m_pageCount : 0; }
    QPixmap GetPixmap(int page) override;
    QPixmap GetPixmapEx(int page, float &x, float &y, QString configuration) override;
    QString GetFilePath() override { return m_file.absoluteFilePath(); }
    // "scale_x", "scale_y", "min_size" and "rotate", as texts.
    bool RegisterDocumentConfig(QString json) override;
    int Search(QString text, int page, QList<QRectF> &places) override;
    int AddImage(QString picture, int page, float x, float y, float width, float height) override;
    int OutputResultFile(QString path) override;

    int Document2Images(QString json, QString &result);
    // The library's pending answer, which the caller releases with delete[]; null for none.
    char *GetMuBuffer(int size);
    static QImage UChar2QImage(unsigned char *buffer, int width, int height, int channels,
                               int bytesPerLine);

private:
    struct Functions
    {
        document_library::InitMulib *InitMulib = nullptr;
        document_library::ParseFile *ParseFile = nullptr;
        document_library::GetImage *GetImage = nullptr;
        document_library::GetImageEx *GetImageEx = nullptr;
        document_library::GetBuffer *GetBuffer = nullptr;
        document_library::CloseFile *CloseFile = nullptr;
        document_library::ReleaseMulib *ReleaseMulib = nullptr;
        document_library::ParseFile2Images *ParseFile2Images = nullptr;
        document_library::SearchText *SearchText = nullptr;
        document_library::GetSearchResult *GetSearchResult = nullptr;
        document_library::AddImageToPage *AddImageToPage = nullptr;
        document_library::SavePDFFile *SavePDFFile = nullptr;
    };
    struct PageImage
    {
        int length = 0, width = 0, height = 0, channels = 0, bytesPerLine = 0;
    };
    QPixmap TakePixmap(int code, const PageImage &image);

    Functions m_library;
    void *m_context = nullptr; // the library's own; null until Init
    std::unique_ptr<QLibrary> m_loaded;
    QFileInfo m_file;
    int m_pageCount = 0;
    QJsonObject m_configuration;
};
