// Runs a program on a machine with simulated cameras, and lets scripts play the operator.

#include "testkit/camera/simulated_camera.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <map>
#include <opencv2/imgcodecs.hpp>
#include <optional>
#include <spawn.h>
#include <sstream>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{

const char kUsage[] = R"(Usage:
  simulated-camera [options] -- COMMAND [ARGUMENT...]
      runs COMMAND on a machine whose only cameras are simulated
  simulated-camera [--control PATH] --tell ORDER...
      gives an order while that command runs

Options:
  --camera VID:PID@PORT  a camera; may be repeated (default 3C4D:1A2B@1)
  --size WIDTHxHEIGHT    its largest picture (default 2592x1944)
  --fps NUMBER           frames a second (default 30)
  --scene SCENE          empty, page (default), pages, card, book,
                         a picture file, or a folder of pictures shown in turn
  --control PATH         where orders are taken; COMMAND finds it by itself

Orders; a number at the end means another camera than the first:
  scene SCENE            lay something else on the desk
  unplug, plug           the cable
  press                  the camera's button
  stall, resume          no more frames, and frames again
)";

constexpr char kControlVariable[] = "SIMULATED_CAMERA_CONTROL";
constexpr auto kSlideTime = std::chrono::seconds(3);

extern "C" char **environ;

struct Arguments
{
    std::vector<SimulatedCameraOptions> cameras;
    std::string scene = "page";
    std::string control;
    std::vector<std::string> order;
    std::vector<char *> command;
};

[[noreturn]] void Complain(const std::string &what)
{
    std::cerr << "simulated-camera: " << what << "\n";
    std::exit(2);
}

SimulatedCameraOptions ParseCamera(const std::string &text)
{
    SimulatedCameraOptions options;
    const size_t colon = text.find(':'), at = text.find('@');
    if (colon != 4 || at != 9 || text.size() < 11)
        Complain("a camera is given as VID:PID@PORT, not \"" + text + "\"");
    options.vid = text.substr(0, 4);
    options.pid = text.substr(5, 4);
    options.port = text.substr(at + 1);
    return options;
}

Arguments Parse(int argc, char **argv)
{
    Arguments arguments;
    int width = 2592, height = 1944, framesPerSecond = 30;
    for (int i = 1; i < argc; ++i) {
        const std::string option = argv[i];
        if (option == "--help") {
            std::cout << kUsage;
            std::exit(0);
        }
        if (option == "--") {
            arguments.command.assign(argv + i + 1, argv + argc);
            break;
        }
        if (option == "--tell") {
            arguments.order.assign(argv + i + 1, argv + argc);
            break;
        }
        if (++i == argc)
            Complain(option + " wants a value, or is unknown; see --help");
        const std::string value = argv[i];
        if (option == "--camera")
            arguments.cameras.push_back(ParseCamera(value));
        else if (option == "--scene")
            arguments.scene = value;
        else if (option == "--control")
            arguments.control = value;
        else if (option == "--fps")
            framesPerSecond = std::clamp(std::atoi(value.c_str()), 1, 120);
        else if (option != "--size" || sscanf(value.c_str(), "%dx%d", &width, &height) != 2)
            Complain("I don't understand " + option + " " + value + "; see --help");
    }
    if (arguments.cameras.empty())
        arguments.cameras.emplace_back();
    for (SimulatedCameraOptions &camera : arguments.cameras) {
        camera.framesPerSecond = framesPerSecond;
        std::vector<SimulatedSize> &sizes = camera.mjpgSizes;
        sizes.erase(std::remove_if(sizes.begin(), sizes.end(),
                                   [&](const SimulatedSize &size) { return size.width >= width; }),
                    sizes.end());
        sizes.insert(sizes.begin(), {width, height});
    }
    return arguments;
}

// What the cameras see, and what the operator does with them.
class Operator
{
public:
    explicit Operator(const Arguments &arguments)
    {
        for (const SimulatedCameraOptions &options : arguments.cameras) {
            m_cameras.push_back(&m_desk.PlugIn(options));
            m_slides.emplace_back();
            const std::string complaint = Show(m_cameras.size() - 1, arguments.scene);
            if (!complaint.empty())
                Complain(complaint);
        }
    }

    // Empty when it was done, else why not.
    std::string Obey(std::vector<std::string> order)
    {
        size_t camera = 0;
        const size_t words = !order.empty() && order[0] == "scene" ? 2 : 1;
        if (order.size() == words + 1) {
            camera = static_cast<size_t>(std::atoi(order.back().c_str())) - 1;
            order.pop_back();
        }
        if (camera >= m_cameras.size())
            return "there is no such camera";
        if (order.size() != words)
            return "that is no order";
        if (order[0] == "scene")
            return Show(camera, order[1]);

        SimulatedCamera &device = *m_cameras[camera];
        const std::map<std::string, std::function<void()>> orders = {
            {"unplug", [&] { m_desk.Unplug(device); }}, {"plug", [&] { m_desk.Replug(device); }},
            {"press", [&] { device.PressButton(); }},   {"stall", [&] { device.Stall(true); }},
            {"resume", [&] { device.Stall(false); }},
        };
        const auto found = orders.find(order[0]);
        if (found == orders.end())
            return "I don't know \"" + order[0] + "\"";
        found->second();
        return {};
    }

    void TurnSlides()
    {
        for (size_t i = 0; i < m_slides.size(); ++i)
            if (m_slides[i].size() > 1) {
                std::rotate(m_slides[i].begin(), m_slides[i].begin() + 1, m_slides[i].end());
                m_cameras[i]->Show(cv::imread(m_slides[i].front()));
            }
    }

private:
    std::string Show(size_t camera, const std::string &scene)
    {
        static const std::map<std::string, DeskScene> scenes = {{"empty", DeskScene::Empty},
                                                                {"page", DeskScene::Page},
                                                                {"pages", DeskScene::Pages},
                                                                {"card", DeskScene::Card},
                                                                {"book", DeskScene::Book}};
        std::vector<std::string> pictures;
        const auto found = scenes.find(scene);
        if (found != scenes.end()) {
            m_cameras[camera]->Show(found->second);
        } else {
            std::error_code none;
            if (fs::is_directory(scene, none)) {
                for (const auto &entry : fs::directory_iterator(scene))
                    if (cv::haveImageReader(entry.path().string()))
                        pictures.push_back(entry.path().string());
                std::sort(pictures.begin(), pictures.end());
            } else if (fs::exists(scene, none) && cv::haveImageReader(scene)) {
                pictures.push_back(scene);
            }
            const cv::Mat first = pictures.empty() ? cv::Mat() : cv::imread(pictures.front());
            if (first.empty())
                return "there is no scene or picture \"" + scene + "\"";
            m_cameras[camera]->Show(first);
        }
        m_slides[camera] = pictures;
        return {};
    }

    SimulatedDesk m_desk;
    std::vector<SimulatedCamera *> m_cameras;
    std::vector<std::vector<std::string>> m_slides;
};

std::string DefaultControl()
{
    if (const char *given = getenv(kControlVariable))
        return given;
    return (fs::temp_directory_path() / ("simulated-camera-" + std::to_string(getuid()))).string();
}

int ConnectTo(const std::string &path)
{
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(connection, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0)
        return connection;
    close(connection);
    return -1;
}

// Another simulation may be listening at the default place: then this one listens beside it.
int Listen(std::string &path)
{
    const int other = ConnectTo(path);
    if (other >= 0) {
        close(other);
        path += "." + std::to_string(getpid());
        std::cerr << "simulated-camera: another one is running; steer this one with --control "
                  << path << "\n";
    } else {
        unlink(path.c_str());
    }
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const mode_t before = umask(0077);
    if (bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0 ||
        listen(listener, 8) != 0)
        Complain("can't take orders at " + path + ": " + strerror(errno));
    umask(before);
    return listener;
}

std::string ReadAll(int connection)
{
    std::string text;
    char piece[512];
    for (ssize_t size; (size = read(connection, piece, sizeof piece)) > 0;)
        text.append(piece, static_cast<size_t>(size));
    return text;
}

int Tell(const Arguments &arguments)
{
    const std::string path = arguments.control.empty() ? DefaultControl() : arguments.control;
    const int connection = ConnectTo(path);
    if (connection < 0)
        Complain("no simulation is running at " + path);
    std::string text;
    for (std::string word : arguments.order) {
        if (fs::exists(word))
            word = fs::absolute(word).string();
        text += word + "\n";
    }
    if (write(connection, text.data(), text.size()) != static_cast<ssize_t>(text.size()))
        Complain("the simulation went away");
    shutdown(connection, SHUT_WR);
    const std::string answer = ReadAll(connection);
    close(connection);
    if (!answer.empty())
        Complain(answer);
    return 0;
}

void TakeOrder(int connection, Operator &person)
{
    std::vector<std::string> order;
    std::istringstream words(ReadAll(connection));
    for (std::string word; std::getline(words, word);)
        order.push_back(word);
    const std::string answer = order.empty() ? "" : person.Obey(order);
    send(connection, answer.data(), answer.size(), MSG_NOSIGNAL);
    close(connection);
}

std::atomic<pid_t> g_child{0};

int Run(Arguments &arguments)
{
    std::string control = arguments.control.empty() ? DefaultControl() : arguments.control;
    const int listener = Listen(control);
    setenv(kControlVariable, control.c_str(), 1);
    Operator person(arguments);

    arguments.command.push_back(nullptr);
    pid_t child = 0;
    const int failed = posix_spawnp(&child, arguments.command[0], nullptr, nullptr,
                                    arguments.command.data(), environ);
    if (failed)
        Complain(std::string("can't run ") + arguments.command[0] + ": " + strerror(failed));
    g_child = child;
    signal(SIGINT, SIG_IGN); // the terminal tells the command, too
    signal(SIGTERM, [](int number) { kill(g_child, number); });

    std::atomic<bool> ended{false};
    std::thread orders([&] {
        timeval wait = {kSlideTime.count(), 0};
        setsockopt(listener, SOL_SOCKET, SO_RCVTIMEO, &wait, sizeof wait);
        while (!ended) {
            const int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
            if (connection >= 0)
                TakeOrder(connection, person);
            else
                person.TurnSlides();
        }
    });
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    ended = true;
    const int wake = ConnectTo(control);
    if (wake >= 0)
        close(wake);
    orders.join();
    unlink(control.c_str());
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

} // namespace

int main(int argc, char **argv)
{
    Arguments arguments = Parse(argc, argv);
    if (!arguments.order.empty())
        return Tell(arguments);
    if (arguments.command.empty())
        Complain("which command? See --help");
    const char *preloaded = getenv("LD_PRELOAD");
    const std::string library = "libumockdev-preload.so.0";
    if (!preloaded || !strstr(preloaded, library.c_str())) {
        setenv("LD_PRELOAD", (preloaded ? library + ":" + preloaded : library).c_str(), 1);
        execv("/proc/self/exe", argv);
        Complain(strerror(errno));
    }
    return Run(arguments);
}
