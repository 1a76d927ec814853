#pragma once

#include <functional>
#include <string>
#include <vector>

// What a program like simulated-camera does around its simulation: it runs another program in it,
// and takes orders for it meanwhile, from scripts and people.

struct Steering
{
    std::string program;  // "simulated-camera": names the default place of orders
    std::string variable; // "SIMULATED_CAMERA_CONTROL": tells that place to the program inside
    std::string control;  // where orders are taken, when a place was asked for
};

struct OrderAnswer
{
    bool done = false;
    std::string text; // what was asked for, or why it was refused

    static OrderAnswer Done(std::string text = {}) { return {true, std::move(text)}; }
    static OrderAnswer Refused(std::string why) { return {false, std::move(why)}; }
};

// Prints "program: what" and ends the program.
[[noreturn]] void Complain(const Steering &steering, const std::string &what);

// Starts this program anew with the library that simulated devices need, unless it is there
// already.
void NeedSimulationLibrary(const Steering &steering, char **argv);

// Gives the order to the simulation that runs at the place, and prints its answer. The result is
// the program's exit code.
int Tell(const Steering &steering, const std::vector<std::string> &order);

class SteeredRun
{
public:
    using Obey = std::function<OrderAnswer(const std::vector<std::string> &order)>;

    // Takes the place of orders; before the simulation begins.
    explicit SteeredRun(Steering steering);
    ~SteeredRun();
    SteeredRun(const SteeredRun &) = delete;
    SteeredRun &operator=(const SteeredRun &) = delete;

    // Runs the command to its end and answers with its exit code. Orders, and the idle function
    // every few seconds, run on another thread.
    int Run(std::vector<char *> command, const Obey &obey, const std::function<void()> &idle = {});

private:
    const Steering m_steering;
    std::string m_control;
    int m_listener = -1;
};
