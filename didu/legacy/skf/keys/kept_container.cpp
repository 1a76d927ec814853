#include "didu/legacy/skf/keys/kept_container.h"

uint16_t KeptContainer::Select(const DeviceCall &call) const
{
    call.token.SetAppInfo(m_application.ulAppID, m_application.ulPinID);
    const RecordFile records(call.token);
    Require(records.ApplicationName() == m_application.szAppName, SAR_APPLICATION_NOT_EXISTS);
    const unsigned index = records.FindContainer(m_name);
    Require(index < RecordFile::kContainers, SAR_FILE_NOT_EXIST);
    return static_cast<uint16_t>(m_application.ulAppID + 16 * index);
}
