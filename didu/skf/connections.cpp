#include "didu/skf/connections.h"

#include "didu/shared/skf_commands.h"
#include "didu/shared/skf_failure.h"
#include "didu/skf/key_list.h"
#include "didu/skf/skf_transact.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace
{

constexpr size_t kNonceLength = 8;
constexpr uint32_t kTimeoutMs = 1000;

// Guards the decision whether a connection is still in use. Never held during a command.
std::mutex g_connections;
// Of keys that somebody is connecting to: in use without a handle. Guarded by g_connections.
std::vector<msc_handle *> &g_connecting = *new std::vector<msc_handle *>;

// A connection while SKF_ConnectDev works on it.
class Candidate
{
public:
    explicit Candidate(const msc_device_entry &key) : m_key(key)
    {
        const std::lock_guard<std::mutex> lock(g_connections);
        m_transport = m_found = handle_find_transport_by_path(HANDLE_DEVICE, key.path);
        if (!m_found)
            return;
        g_connecting.push_back(m_found);
        debug_log_msg("SKF", "ConnectDev: reusing existing transport for '%s'", key.name);
    }
    ~Candidate()
    {
        if (m_found) {
            const std::lock_guard<std::mutex> lock(g_connections);
            g_connecting.erase(std::find(g_connecting.begin(), g_connecting.end(), m_found));
        }
        if (m_transport)
            CloseIfUnused(m_transport);
    }
    Candidate(const Candidate &) = delete;
    Candidate &operator=(const Candidate &) = delete;

    void Connect()
    {
        if (!m_found)
            Open();
        uint32_t result = SendConnect();
        if (result == SAR_DEVICE_REMOVED && IsReused()) {
            debug_log_msg("SKF", "ConnectDev: reused transport was dead, reopening '%s'",
                          m_key.name);
            DropConnection(m_transport);
            Open();
            result = SendConnect();
        }
        Check(result);
    }

    // After Connect. The same handle for all who connect to this key.
    DEVHANDLE TakeHandle()
    {
        DEVHANDLE device = nullptr;
        const bool hasNonce = m_nonceLength == kNonceLength;
        {
            const std::lock_guard<std::mutex> lock(g_connections);
            if (IsReused() && hasNonce && msc_check_boot_nonce(m_transport, m_nonce) == -1) {
                debug_log_msg("SKF", "ConnectDev: boot nonce changed → firmware rebooted, "
                                     "invalidating cached handles");
                handle_destroy_by_transport(m_transport);
            }
            if (hasNonce || !IsReused())
                msc_set_boot_nonce(m_transport, hasNonce ? m_nonce : nullptr);
            device = FindOrCreateHandle();
        }
        arb_note_connect_result(m_transport, hasNonce ? m_nonce : nullptr,
                                hasNonce ? kNonceLength : 0);
        Require(device, SAR_MEMORYERR);
        return device;
    }

private:
    bool IsReused() const { return m_transport == m_found; }

    void Open()
    {
        m_transport = msc_open(m_key.path);
        Require(m_transport, SAR_DEVICE_REMOVED);
        msc_set_device_key(m_transport, m_key.naming_key);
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
    msc_handle *m_found = nullptr; // was open before
    msc_handle *m_transport = nullptr;
    uint8_t m_nonce[kNonceLength];
    size_t m_nonceLength = 0;
};

} // namespace

DEVHANDLE ConnectKey(const char *name)
{
    const KeyList keys;
    Require(keys.IsRead(), SAR_FAIL);
    const msc_device_entry *key = keys.Find(name);
    Require(key, SAR_DEVICE_REMOVED);
    Candidate candidate(*key);
    candidate.Connect();
    return candidate.TakeHandle();
}

void CloseIfUnused(msc_handle *transport)
{
    const std::lock_guard<std::mutex> lock(g_connections);
    const bool isConnecting =
        std::find(g_connecting.begin(), g_connecting.end(), transport) != g_connecting.end();
    if (!isConnecting && handle_count_by_transport(transport) == 0)
        msc_close(transport);
}

void DropConnection(msc_handle *transport)
{
    handle_destroy_by_transport(transport);
    msc_close(transport);
}
