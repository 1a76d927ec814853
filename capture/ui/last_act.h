#pragma once

#include <functional>

// Where the display goes away, Qt ends the program on the spot, in the middle of the event loop and
// with all threads at work. While this lives, the given function is called first, and nothing after
// it. It must not wait for events of the display. Should that happen all the same, by a question to
// the operator, the program wants to end again: the function is then called once more, to do what
// needs no questions. Made and destroyed on the main thread, one at a time.
class LastAct
{
public:
    explicit LastAct(std::function<void()> act);
    ~LastAct();
    LastAct(const LastAct &) = delete;
    LastAct &operator=(const LastAct &) = delete;
};
