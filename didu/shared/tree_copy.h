#pragma once

#include "didu/shared/failure.h"
#include "didu/shared/hafs_codes.h"

#include <string>
#include <vector>

// Copies all that lies in a folder of the host or of a key's hidden area into another folder.

struct TreeEntry
{
    std::string hostName; // either is empty where that name can't be kept, or leads elsewhere
    std::u16string name;
    bool isFolder = false;

    static TreeEntry OnHost(const std::string &hostName, bool isFolder);
    static TreeEntry OnKey(const std::u16string &name, bool isFolder);
};

// The single steps are up to each generation of keys, and so are their rules for names and for what
// exists already. All of them throw Failure:
//
//     uint32_t List(folder, take)   hands over each entry, and answers why the listing broke off
//     Path Below(folder, entry)     the path of an entry, on the host or on the key
//     void MakeFolder(from, to)
//     void CopyFile(from, to)
//     bool IsPassedOver(result)     whether the rest is copied when one entry fails like that
template <typename Area>
class TreeCopy
{
public:
    explicit TreeCopy(const Area &area) : m_area(area) {}

    template <typename From, typename To>
    void Run(const From &from, const To &to)
    {
        CopyEntries(from, to);
        Check(m_passedOver);
    }

private:
    template <typename From, typename To>
    void CopyEntries(const From &from, const To &to)
    {
        std::vector<TreeEntry> entries;
        const uint32_t listed = m_area.List(from, [&](const TreeEntry &entry) {
            Require(++m_entries <= kMostEntries, HAFS_UNKNOWN_ERROR);
            entries.push_back(entry);
        });
        for (const TreeEntry &entry : entries)
            try {
                const From source = m_area.Below(from, entry);
                const To target = m_area.Below(to, entry);
                CopyEntry(entry, source, target);
            } catch (const Failure &failure) {
                if (!m_area.IsPassedOver(failure.code))
                    throw;
                if (m_passedOver == HAFS_SUCCESS)
                    m_passedOver = failure.code;
            }
        Check(listed);
    }

    template <typename From, typename To>
    void CopyEntry(const TreeEntry &entry, const From &from, const To &to)
    {
        if (!entry.isFolder)
            return m_area.CopyFile(from, to);
        m_area.MakeFolder(from, to);
        CopyEntries(from, to);
    }

    // A damaged key, or a hostile one, tells of trees without end.
    static constexpr int kMostEntries = 1000000;

    const Area m_area;
    int m_entries = 0;
    uint32_t m_passedOver = HAFS_SUCCESS; // the first result of that kind
};
