#pragma once

#include <QObject>
#include <atomic>
#include <memory>

// Connects a signal of a working thread to a receiver on another thread so that signals never pile
// up: all that arrive before the receiver gets round to them are answered by one call.
template <class Sender, class Signal, class Receiver, class Function>
void ConnectNewest(Sender *sender, Signal signal, Receiver *receiver, Function function)
{
    auto pending = std::make_shared<std::atomic<bool>>(false);
    QObject::connect(
        sender, signal, receiver,
        [pending, receiver, function] {
            if (pending->exchange(true))
                return;
            QMetaObject::invokeMethod(
                receiver,
                [pending, receiver, function] {
                    pending->store(false);
                    (receiver->*function)();
                },
                Qt::QueuedConnection);
        },
        Qt::DirectConnection);
}
