#pragma once

#include "didu/legacy/skf/core/call.h"

// A container that is needed again later, when its handles may be closed: for the second step of an
// agreement, say.
class KeptContainer
{
public:
    explicit KeptContainer(const ContainerCall &container)
        : device(container.DeviceCall::handle),
          m_application(container.info),
          m_name(container.name)
    {
    }

    // Chooses its application, and tells where its files begin now; SAR_FILE_NOT_EXIST when it is
    // gone.
    uint16_t Select(const DeviceCall &call) const;

    const DEVHANDLE device;

private:
    const SKF_APP_INFO m_application;
    const std::string m_name;
};
