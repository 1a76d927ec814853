#include "capture/toolkit/readers/image_document.h"

int CImageDocument::Open(QString paths)
{
    constexpr int kNothingToOpen = -6097;
    m_files = paths.split('|');
    return m_files.isEmpty() ? kNothingToOpen : 0;
}

QPixmap CImageDocument::GetPixmap(int page)
{
    QPixmap picture;
    if (page >= 0 && page < m_files.size())
        picture.load(m_files[page]);
    return picture;
}
