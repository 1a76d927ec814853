#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

typedef struct tiff TIFF;

// A TIFF file on which libtiff works without touching it: everything written is kept in memory
// until Commit. The document's pages are chained, so adding one means changing a pointer in the
// middle of the file; Commit stores the new page first and the pointer last, and a failure, or a
// power cut, leaves the pages that were there.
class TiffDraft
{
public:
    // A document without pages that will take the place of whatever is at the path.
    static std::unique_ptr<TiffDraft> New(const std::string &path);
    // The document at the path, or a new one when there is none. Null when it is no TIFF file, or
    // one whose pages can't be followed to the end.
    static std::unique_ptr<TiffDraft> Extend(const std::string &path);
    ~TiffDraft();
    TiffDraft(const TiffDraft &) = delete;
    TiffDraft &operator=(const TiffDraft &) = delete;

    TIFF *Handle() const { return m_tiff; }
    bool Commit(); // closes the handle

private:
    explicit TiffDraft(const std::string &path);
    bool Open(const char *mode);
    bool HasLastPage();
    void Close();
    bool Store() const;
    bool StoreChanges() const;
    uint64_t Size() const { return m_storedSize + m_added.size(); }

    int64_t Read(void *data, int64_t size);
    int64_t Write(const void *data, int64_t size);
    uint64_t Seek(uint64_t offset, int whence);
    friend struct TiffDraftCalls; // what libtiff calls

    const std::string m_path;
    TIFF *m_tiff = nullptr;
    int m_descriptor = -1; // the stored file, none for a new document
    uint64_t m_storedSize = 0;
    uint64_t m_position = 0;
    std::vector<uint8_t> m_added;          // beyond the stored file's end
    std::map<uint64_t, uint8_t> m_changed; // bytes within it: pointers to the next page
};
