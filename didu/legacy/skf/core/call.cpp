#include "didu/legacy/skf/core/call.h"

#include "didu/legacy/skf/card/device_commands.h"

namespace
{

template <typename Object>
std::shared_ptr<Object> Live(std::shared_ptr<Object> object, ULONG code = SAR_INVALIDPARAMERR)
{
    Require(object != nullptr, code);
    return object;
}

RecordFile RecordsOf(Token &token, const SKF_APP_INFO &application)
{
    token.SetAppInfo(application.ulAppID, application.ulPinID);
    RecordFile records(token);
    Require(records.ApplicationName() == application.szAppName, SAR_APPLICATION_NOT_EXISTS);
    return records;
}

} // namespace

DeviceCall::DeviceCall(DEVHANDLE device, ULONG codeWhenGone)
    : handle(device),
      m_device(Live(Devices().Find(device), codeWhenGone)),
      m_deviceHold(m_device->apiSem),
      device(*m_device),
      token(m_device->token)
{
}

// Somebody may have closed the handle while we waited for our turn.
ApplicationCall::ApplicationCall(HAPPLICATION application)
    : DeviceCall(Live(Applications().Find(application))->hSKFDev),
      handle(application),
      info(*Live(Applications().Find(application))),
      records(RecordsOf(token, info))
{
}

void ApplicationCall::RequireUser() const
{
    if (!m_untilTheEnd)
        m_untilTheEnd.emplace(token);
    Require((ZNCryptGetCurRight(token) & Place().userRight) != 0, SAR_USER_NOT_LOGGED_IN);
}

ContainerCall::ContainerCall(HCONTAINER container, ULONG codeWhenGone)
    : ApplicationCall(Live(Containers().Find(container))->hApplication),
      name(Live(Containers().Find(container))->szConName),
      index(records.FindContainer(name)),
      record()
{
    Require(index < RecordFile::kContainers, codeWhenGone);
    record = records.Container(index);
}

void ContainerCall::Update(const SKF_CON_CTX &changed)
{
    records.SetContainer(index, changed);
    record = changed;
}
