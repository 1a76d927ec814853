#pragma once

#include "didu/testkit/firmware.h"

#include <cerrno>
#include <fcntl.h>
#include <scsi/sg.h>
#include <string>
#include <sys/ioctl.h>
#include <unistd.h>

// A program that talks to a node of the SCSI generic driver.
class ScsiClient
{
public:
    explicit ScsiClient(const std::string &node) : m_file(open(node.c_str(), O_RDWR | O_CLOEXEC)) {}
    ~ScsiClient() { close(m_file); }
    ScsiClient(const ScsiClient &) = delete;
    ScsiClient &operator=(const ScsiClient &) = delete;

    struct Result
    {
        int error = 0; // of the request itself
        int status = 0;
        int hostStatus = 0;
        Bytes data; // what was received
        bool Good() const { return error == 0 && status == 0 && hostStatus == 0; }
    };

    Result Send(Bytes block, Bytes data, unsigned timeout = 5000)
    {
        return Exchange(block, data, SG_DXFER_TO_DEV, timeout);
    }
    Result Receive(Bytes block, size_t length, unsigned timeout = 5000)
    {
        Bytes data(length);
        return Exchange(block, data, SG_DXFER_FROM_DEV, timeout);
    }

private:
    Result Exchange(Bytes &block, Bytes &data, int direction, unsigned timeout)
    {
        uint8_t sense[36];
        sg_io_hdr request = {};
        request.interface_id = 'S';
        request.dxfer_direction = direction;
        request.cmdp = block.data();
        request.cmd_len = static_cast<unsigned char>(block.size());
        request.dxferp = data.data();
        request.dxfer_len = static_cast<unsigned>(data.size());
        request.sbp = sense;
        request.mx_sb_len = sizeof sense;
        request.timeout = timeout;
        Result result;
        if (ioctl(m_file, SG_IO, &request) != 0)
            result.error = errno;
        result.status = request.status;
        result.hostStatus = request.host_status;
        data.resize(data.size() - static_cast<size_t>(request.resid));
        if (direction == SG_DXFER_FROM_DEV)
            result.data = data;
        return result;
    }

    int m_file;
};
