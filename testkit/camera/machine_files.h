#pragma once

#include "testkit/camera/simulated_camera.h"

#include <string>
#include <vector>

// What the kernel and udev show of one plugged-in camera: its folders in /sys, its nodes and links
// in /dev. All of it stands below the root of the simulation and is gone with the object.
class MachineFiles
{
public:
    // number tells the cameras apart; it names the nodes.
    MachineFiles(const std::string &root, const SimulatedCameraOptions &options, int number);
    ~MachineFiles();
    MachineFiles(const MachineFiles &) = delete;
    MachineFiles &operator=(const MachineFiles &) = delete;

    const std::string &PictureNode() const { return m_pictureNode; }   // "/dev/video0"
    const std::string &MetadataNode() const { return m_metadataNode; } // "/dev/video1"
    const std::string &ButtonNode() const { return m_buttonNode; }     // empty without a button
    const std::string &BusInfo() const { return m_busInfo; }
    const std::string &PictureDevice() const { return m_pictureDevice; } // its folder in /sys
    // The camera's block in /proc/bus/input/devices; empty without a button.
    std::string InputDescription() const;

private:
    void AddUsbDevice(const SimulatedCameraOptions &options);
    void AddVideoNode(const SimulatedCameraOptions &options, int number, int index);
    void AddButton(const SimulatedCameraOptions &options, int number);
    void Write(const std::string &path, const std::string &text);
    void Link(const std::string &path, const std::string &target);
    void AddNode(const std::string &node, int major, int minor);

    std::string m_root;
    std::string m_device;    // "/sys/devices/.../usb1/1-1"
    std::string m_interface; // "/sys/devices/.../usb1/1-1/1-1:1.0"
    std::string m_pathName;  // how udev names the port
    std::string m_idName;    // how udev names the product
    std::string m_pictureNode, m_metadataNode, m_buttonNode, m_busInfo, m_pictureDevice;
    std::string m_inputDescription;
    std::vector<std::string> m_made; // outside m_device
};
