#pragma once

#include <libudev.h>
#include <memory>

// Owners for what libudev hands out.
namespace udev_objects
{

template <typename Object, Object *(*Release)(Object *)>
struct Releaser
{
    void operator()(Object *object) const { Release(object); }
};

using Context = std::unique_ptr<udev, Releaser<udev, udev_unref>>;
using Listing = std::unique_ptr<udev_enumerate, Releaser<udev_enumerate, udev_enumerate_unref>>;
using Device = std::unique_ptr<udev_device, Releaser<udev_device, udev_device_unref>>;
using Monitor = std::unique_ptr<udev_monitor, Releaser<udev_monitor, udev_monitor_unref>>;

} // namespace udev_objects
