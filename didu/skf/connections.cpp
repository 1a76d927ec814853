#include "didu/skf/connections.h"

#include "didu/shared/skf_commands.h"
#include "didu/skf/key_list.h"
#include "didu/skf/skf_transact.h"

#include <mutex>

namespace
{

constexpr size_t kNonceLength = 8;
constexpr uint32_t kTimeoutMs = 1000;

// Guards the decision whether a connection is still in use. Never held during a command.
std::mutex g_connections;

// A connection while SKF_ConnectDev works on it.
class Candidate
{
public:
    explicit Candidate(const msc_device_entry &key) : m_key(key)
    {
        const std::lock_guard<std::mutex> lock(g_connections);
        m_transport = handle_find_transport_by_path(HANDLE_DEVICE, key.path);
        m_isReused = m_transport != nullptr;
        if (!m_isReused)
            return;
        // Keeps others from closing it meanwhile.
        m_pin = handle_create(HANDLE_HASH, m_transport, 0);
        debug_log_msg("SKF", "ConnectDev: reusing existing transport for '%s'", key.name);
    }
    ~Candidate()
    {
        handle_destroy(m_pin);
        if (m_transport)
            CloseIfUnused(m_transport);
    }
    Candidate(const Candidate &) = delete;
    Candidate &operator=(const Candidate &) = delete;

    uint32_t Connect()
    {
        if (m_isReused && !m_pin)
            return SAR_MEMORYERR;
        if (!m_isReused && !Open())
            return SAR_DEVICE_REMOVED;
        uint32_t result = SendConnect();
        if (result == SAR_DEVICE_REMOVED && m_isReused) {
            debug_log_msg("SKF", "ConnectDev: reused transport was dead, reopening '%s'",
                          m_key.name);
            DropConnection(m_transport);
            result = Open() ? SendConnect() : uint32_t{SAR_DEVICE_REMOVED};
        }
        return result;
    }

    // After Connect. The same handle for all who connect to this key.
    uint32_t TakeHandle(DEVHANDLE &device)
    {
        const bool hasNonce = m_nonceLength == kNonceLength;
        {
            const std::lock_guard<std::mutex> lock(g_connections);
            if (m_isReused && hasNonce && msc_check_boot_nonce(m_transport, m_nonce) == -1) {
                debug_log_msg("SKF", "ConnectDev: boot nonce changed → firmware rebooted, "
                                     "invalidating cached handles");
                handle_destroy_by_transport(m_transport);
            }
            if (hasNonce || !m_isReused)
                msc_set_boot_nonce(m_transport, hasNonce ? m_nonce : nullptr);
            device = FindOrCreateHandle();
        }
        arb_note_connect_result(m_transport, hasNonce ? m_nonce : nullptr,
                                hasNonce ? kNonceLength : 0);
        return device ? SAR_OK : SAR_MEMORYERR;
    }

private:
    bool Open()
    {
        m_isReused = false;
        m_transport = msc_open(m_key.path);
        if (m_transport)
            msc_set_device_key(m_transport, m_key.naming_key);
        return m_transport != nullptr;
    }

    uint32_t SendConnect()
    {
        m_nonceLength = kNonceLength;
        return skf_transact(m_transport, skf_commands::kConnect, nullptr, 0, m_nonce,
                            &m_nonceLength, kTimeoutMs);
    }

    DEVHANDLE FindOrCreateHandle()
    {
        if (DEVHANDLE own = handle_find(HANDLE_DEVICE, m_transport, nullptr))
            return own;
        // Another thread may have been faster: then this connection isn't needed.
        msc_handle *other = handle_find_transport_by_path(HANDLE_DEVICE, m_key.path);
        if (DEVHANDLE theirs = other ? handle_find(HANDLE_DEVICE, other, nullptr) : nullptr)
            return theirs;
        return handle_create(HANDLE_DEVICE, m_transport, 0);
    }

    const msc_device_entry m_key;
    msc_handle *m_transport = nullptr;
    bool m_isReused = false;
    void *m_pin = nullptr;
    uint8_t m_nonce[kNonceLength];
    size_t m_nonceLength = 0;
};

} // namespace

uint32_t ConnectKey(const char *name, DEVHANDLE &device)
{
    KeyList keys;
    if (!keys.IsRead())
        return SAR_FAIL;
    const msc_device_entry *key = keys.Find(name);
    if (!key)
        return SAR_DEVICE_REMOVED;
    Candidate candidate(*key);
    const uint32_t result = candidate.Connect();
    return result == SAR_OK ? candidate.TakeHandle(device) : result;
}

void CloseIfUnused(msc_handle *transport)
{
    const std::lock_guard<std::mutex> lock(g_connections);
    if (handle_count_by_transport(transport) == 0)
        msc_close(transport);
}

void DropConnection(msc_handle *transport)
{
    handle_destroy_by_transport(transport);
    msc_close(transport);
}
