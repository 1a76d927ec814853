#include "didu/legacy/skf/card/open_sessions.h"

#include "didu/legacy/skf/card/card_codes.h"

#include <cerrno>
#include <cstdlib>
#include <sys/sem.h>

namespace
{

constexpr key_t kKey = 0x240000; // the number of the device is added
constexpr uint8_t kNumbers = 32; // of sessions that are counted; cards have 16 at most
constexpr CardSession kKinds[] = {CardSession::Key, CardSession::Digest, CardSession::Agreement,
                                  CardSession::Sm9Agreement};

// Two for each session: whether it was opened, and how many programs that live have it.
constexpr int kSemaphores = 2 * kNumbers * static_cast<int>(std::size(kKinds));

unsigned short OpenedAt(const OpenSessions::Session &session)
{
    int kind = 0;
    while (kKinds[kind] != session.first)
        ++kind;
    return static_cast<unsigned short>(2 * (kind * kNumbers + session.second));
}

unsigned short UsersAt(const OpenSessions::Session &session)
{
    return static_cast<unsigned short>(OpenedAt(session) + 1);
}

void CountUser(int semaphores, const OpenSessions::Session &session, short by)
{
    sembuf operation = {UsersAt(session), by, SEM_UNDO | IPC_NOWAIT};
    while (semop(semaphores, &operation, 1) != 0 && errno == EINTR) {
    }
}

// The name ends with it.
key_t NumberOf(const std::string &device)
{
    return device.size() < 2 ? 0 : atoi(&device[device.size() - 2]);
}

bool IsFull(uint32_t code)
{
    return code == kCardNoRoom || code == kCardOtherStatus + 0x6A84;
}

} // namespace

OpenSessions::OpenSessions(const std::string &device)
    : m_semaphores(semget(kKey + NumberOf(device), kSemaphores, IPC_CREAT | 0666))
{
}

SecretBytes OpenSessions::Open(CardSession kind, const std::function<SecretBytes()> &open,
                               const Close &close)
{
    SecretBytes answer;
    uint32_t result = CardResultOf([&] { answer = open(); });
    if (IsFull(result) && CloseWhatIsLeftBehind(kind, close))
        result = CardResultOf([&] { answer = open(); });
    if (result == kCardDone && answer.empty())
        result = kCardWrongAnswer;
    if (result != kCardDone)
        throw CardError{result};
    Add(kind, answer[0]);
    return answer;
}

void OpenSessions::Add(CardSession kind, uint8_t number)
{
    const Session session = {kind, number};
    if (!m_open.insert(session).second || number >= kNumbers)
        return;
    CountUser(m_semaphores, session, 1);
    semctl(m_semaphores, OpenedAt(session), SETVAL, 1);
}

void OpenSessions::Remove(CardSession kind, uint8_t number)
{
    const Session session = {kind, number};
    if (m_open.erase(session) == 0 || number >= kNumbers)
        return;
    semctl(m_semaphores, OpenedAt(session), SETVAL, 0);
    CountUser(m_semaphores, session, -1);
}

// Sessions that nobody has counted are left alone: other versions of the library may have them.
bool OpenSessions::CloseWhatIsLeftBehind(CardSession kind, const Close &close)
{
    bool hasClosed = false;
    for (uint8_t number = 0; number < kNumbers; ++number) {
        const Session session = {kind, number};
        if (semctl(m_semaphores, OpenedAt(session), GETVAL) != 1 ||
            semctl(m_semaphores, UsersAt(session), GETVAL) != 0)
            continue;
        close(kind, number);
        semctl(m_semaphores, OpenedAt(session), SETVAL, 0);
        hasClosed = true;
    }
    return hasClosed;
}
