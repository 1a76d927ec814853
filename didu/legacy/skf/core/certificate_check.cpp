/*
 * Walks the containers of an application through the exported SKF functions and stops at the first
 * that holds a certificate. A container that can't be opened ends the walk with false, while a
 * walk that finds no certificate at all still gives true.
 */
#include "didu/legacy/skf/core/certificate_check.h"

#include "didu/legacy/skf/skf.h"

#include <cstring>

namespace
{

bool HasCertificate(HCONTAINER container)
{
    ULONG length = 0;
    // The null buffer asks for the length only, so no certificate is copied.
    return SKF_ExportCertificate(container, 1, nullptr, &length) == SAR_OK ||
           SKF_ExportCertificate(container, 0, nullptr, &length) == SAR_OK;
}

} // namespace

bool IN_CheckCert(HAPPLICATION application)
{
    char names[12 * 65 + 1] = ""; // of all containers that an application can have
    ULONG size = sizeof names;
    if (SKF_EnumContainer(application, names, &size) != SAR_OK || !names[0])
        return false;
    // The names lie one after another, each with its zero; an empty name ends the list.
    for (const char *name = names; *name; name += strlen(name) + 1) {
        HCONTAINER container = nullptr;
        if (SKF_OpenContainer(application, name, &container) != SAR_OK)
            return false;
        const bool isFound = HasCertificate(container);
        SKF_CloseContainer(container);
        if (isFound)
            break;
    }
    return true;
}
