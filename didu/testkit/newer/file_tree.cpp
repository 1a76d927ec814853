#include "didu/testkit/newer/file_tree.h"

#include <algorithm>

namespace
{

uint64_t BlocksOf(size_t length)
{
    return (uint64_t(length) + FileTree::kBlock - 1) / FileTree::kBlock * FileTree::kBlock;
}

} // namespace

void FileTree::Clear()
{
    m_root = std::make_shared<Entry>();
    m_root->isFolder = true;
    m_used = 0;
}

std::shared_ptr<FileTree::Entry> FileTree::Place::Find() const
{
    const auto found = folder->entries.find(name);
    return found == folder->entries.end() ? nullptr : found->second;
}

FileTree::Place FileTree::Resolve(const std::string &path) const
{
    Place place{m_root, path};
    std::string &rest = place.name;
    for (;;) {
        rest.erase(0, std::min(rest.find_first_not_of('/'), rest.size()));
        rest.erase(rest.find_last_not_of('/') + 1);
        const size_t slash = rest.find('/');
        // A planted name may hold slashes itself.
        if (slash == std::string::npos || place.folder->entries.count(rest))
            return place;
        const std::shared_ptr<Entry> next = Place{place.folder, rest.substr(0, slash)}.Find();
        if (!next || !next->isFolder)
            throw Refusal{hafs_status::kNotFound};
        place.folder = next;
        rest.erase(0, slash);
    }
}

std::shared_ptr<FileTree::Entry> FileTree::Find(const std::string &path) const
{
    const Place place = Resolve(path);
    const std::shared_ptr<Entry> entry = place.name.empty() ? m_root : place.Find();
    if (!entry)
        throw Refusal{hafs_status::kNotFound};
    return entry;
}

void FileTree::Remove(const Place &place)
{
    const auto release = [this](const auto &self, Entry &entry) -> void {
        entry.deleted = true;
        m_used -= BlocksOf(entry.data.size());
        for (const auto &[name, inner] : entry.entries)
            self(self, *inner);
    };
    release(release, *place.Find());
    place.folder->entries.erase(place.name);
}

bool FileTree::Resize(Entry &file, size_t length)
{
    const uint64_t others = m_used - BlocksOf(file.data.size());
    if (others + BlocksOf(length) > uint64_t(m_sizeInKiB) * 1024)
        return false;
    m_used = others + BlocksOf(length);
    if (length > file.data.capacity())
        file.data.reserve(2 * length);
    file.data.resize(length);
    return true;
}
