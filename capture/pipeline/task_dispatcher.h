#pragma once

#include <QVector>
#include <condition_variable>
#include <mutex>

// Gives waiting tasks to idle workers and sleeps while there is nothing to do. Workers are threads
// with an IsBusy().
class TaskDispatcher
{
public:
    enum class AtStop
    {
        FinishWaitingTasks,
        DropWaitingTasks
    };

    void Wake(); // a task was added or a worker became idle
    void Stop(); // holds also when Run begins later
    bool IsStopped();

    // Returns after Stop. startNext gives the worker the oldest waiting task and starts it; false
    // when none waits.
    template <class Worker, class StartNext>
    void Run(const QVector<Worker *> &workers, AtStop atStop, StartNext startNext)
    {
        for (;;) {
            const unsigned seen = CurrentEvent();
            const bool stopped = IsStopped();
            if (stopped && atStop == AtStop::DropWaitingTasks)
                return;
            const bool allStarted = StartWaitingTasks(workers, startNext);
            if (stopped && allStarted)
                return;
            WaitForNext(seen);
        }
    }

private:
    // False when tasks may still wait for a worker.
    template <class Worker, class StartNext>
    static bool StartWaitingTasks(const QVector<Worker *> &workers, StartNext startNext)
    {
        for (Worker *worker : workers)
            if (!worker->IsBusy() && !worker->isRunning() && !startNext(*worker))
                return true;
        return false;
    }
    unsigned CurrentEvent();
    void WaitForNext(unsigned seen);

    std::mutex m_lock;
    std::condition_variable m_changed;
    unsigned m_event = 0; // counts wake-ups, so that none is missed between two passes
    bool m_stopped = false;
};
