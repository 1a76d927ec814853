#include "didu/legacy/hafs/key_lock.h"

#include <algorithm>

namespace
{

bool AreSame(const KeyFacts::User &one, const KeyFacts::User &other)
{
    return one.process == other.process && one.start == other.start;
}

} // namespace

const std::string KeyLock::Global = "A5E4CDE06E7075FE";

uint32_t KeyLock::StrikeDeadUsers()
{
    uint32_t dead = 0;
    for (KeyFacts::User &user : facts.users)
        if (user.process != 0 && !IsAlive(user)) {
            user = {};
            ++dead;
        }
    return dead;
}

uint32_t KeyLock::Users() const
{
    return static_cast<uint32_t>(
        std::count_if(std::begin(facts.users), std::end(facts.users),
                      [](const KeyFacts::User &user) { return user.process != 0; }));
}

bool KeyLock::HasThisUser() const
{
    const KeyFacts::User self = ThisUser();
    return std::any_of(std::begin(facts.users), std::end(facts.users),
                       [&](const KeyFacts::User &user) { return AreSame(user, self); });
}

void KeyLock::AddThisUser()
{
    for (KeyFacts::User &user : facts.users)
        if (user.process == 0) {
            user = ThisUser();
            return;
        }
}

void KeyLock::RemoveThisUser()
{
    const KeyFacts::User self = ThisUser();
    for (KeyFacts::User &user : facts.users)
        if (AreSame(user, self)) {
            user = {};
            return;
        }
}
