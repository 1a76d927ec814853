#pragma once

#include "didu/legacy/hafs/key_lock.h"
#include "didu/legacy/hafs/layout.h"

#include <array>

// Changes that reach the key together or not at all: their copies go to the journal, a page that
// lists them makes them count, and then they are brought to their places. When the power goes in
// between, the next connect finishes that.
//
// More changes than the journal takes at once are split: the earlier ones reach the key first.
class Journal
{
public:
    Journal(int device, const Geometry &geometry, KeyLock &lock)
        : m_device(device), m_geometry(geometry), m_lock(lock)
    {
    }

    // Reads the journal page. False when somebody has written it who doesn't know the facts: older
    // programs leave it empty, and so do other machines.
    bool PageIsKnown();
    void AcknowledgePage();
    // Finishes what the page tells of, and clears it.
    void PLP_Recovery();

    // Whole pages; a second version takes the place of the first.
    void PLP_AddPLPE(uint32_t sector, Bytes data, bool isTable);
    void PLP_FlushPLPE();
    bool IsEmpty() const { return m_pending.empty(); }
    Bytes PLP_ReadData(uint32_t sector, size_t length) const;

    // Past the journal, for places that nothing on the key refers to.
    void WriteDirectly(uint32_t sector, const Bytes &data);
    // Nothing that was written before will be repeated. Leaves a mark that no other key and no
    // other time has, and that nobody takes for a digest.
    void Clear();

private:
    struct Pending
    {
        uint32_t sector;
        Bytes data;
        bool isTable;
    };
    bool PageIsEmpty() const;
    std::vector<HAFS_PLPE> Entries() const; // of the page on the key, when it counts
    bool IsOnPage(uint32_t sector, size_t length) const;
    void Write(uint32_t sector, const Bytes &data);

    const int m_device;
    const Geometry m_geometry;
    KeyLock &m_lock;
    Bytes m_page; // as on the key
    std::vector<Pending> m_pending;
    uint32_t m_copySectors = 0; // that the pending ones need
};
