#pragma once

#include "capture/imaging/books/page_margins.h"

namespace pagecam
{

// Pages that can't be cleaned like paper get their light from the page beside them.

// A picture whose page lies in a shadow has too little paper around it to tell that beside a lit
// page. That page gets the other one's light.
cv::Mat WithPagesLitAlike(const cv::Mat &spread, int spine);

// The same exposure as that of a page that was cleaned, as far as its own bright parts bear it.
cv::Mat ExposedLike(const cv::Mat &page, const Margins &other);

} // namespace pagecam
