#include "didu/shared/library_version.h"
#include "didu/skf/skf.h"

const char *SKF_GetErrorString(ULONG ulErrorCode)
{
    switch (ulErrorCode) {
#define SAR_RESULT_TEXT(name, value, text)                                                         \
    case value:                                                                                    \
        return text;
        SAR_RESULTS(SAR_RESULT_TEXT)
#undef SAR_RESULT_TEXT
    default:
        return "Unknown SKF error code";
    }
}

ULONG SKF_GetLibVersion(LPSTR pszVersion, ULONG *pulLen)
{
    if (!pulLen)
        return SAR_INVALIDPARAMERR;
    size_t length = pszVersion ? *pulLen : 0;
    const uint32_t result = didu_fill_version("TokenCrypt", pszVersion, &length, SAR_OK,
                                              SAR_BUFFER_TOO_SMALL, SAR_INVALIDPARAMERR);
    *pulLen = static_cast<ULONG>(length);
    return result;
}
