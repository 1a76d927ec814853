#include "didu/shared/tree_copy.h"

#include "didu/shared/plain_name.h"
#include "didu/shared/utf_text.h"

TreeEntry TreeEntry::OnHost(const std::string &hostName, bool isFolder)
{
    TreeEntry entry{hostName, u"", isFolder};
    char16_t name[HAFS_MAX_NAME];
    if (IsPlainName(hostName.c_str()) &&
        utf8_to_utf16(hostName.data(), hostName.size(), name, HAFS_MAX_NAME) > 0)
        entry.name = name;
    return entry;
}

TreeEntry TreeEntry::OnKey(const std::u16string &name, bool isFolder)
{
    TreeEntry entry{"", name, isFolder};
    char hostName[3 * HAFS_MAX_NAME];
    if (utf16_to_utf8(name.c_str(), hostName, sizeof hostName) > 0 && IsPlainName(hostName))
        entry.hostName = hostName;
    return entry;
}
