#include "face/services/facematchsvc/face_match_handle.h"

#include "face/engine/facematch.h"
#include "face/framework/base64/base64_utl.h"
#include "face/framework/common/yv_util.h"
#include "face/framework/log/yv_log.h"
#include "face/framework/websocket/yv_websocket_main_ctrl.h"
#include "face/services/service_request.h"

#include <algorithm>

const ServiceName g_serviceName = {"libfacematch", "4.2.1001.160"};

void GetWebSocketProcHandle(CYvWebSocketHandle *&pHandle)
{
    pHandle = new CYvFaceRecStandAloneHandle;
}

namespace
{

constexpr size_t kReplySize = 65536; // holds about a thousand faces

class ClientRecord : public CYvWebSocketConnInfo
{
public:
    using CYvWebSocketConnInfo::CYvWebSocketConnInfo;
    bool m_bInited = false;
};

using Fields = std::vector<std::string_view>;

std::string Detect(const Fields &fields)
{
    ServiceBytes picture = ReadPicture(fields[1]), reply(kReplySize);
    const int result =
        FRDetection(picture.data(), int(picture.size()), reply.data(), int(reply.size()));
    return MakeReply(fields[0], result, reinterpret_cast<const char *>(reply.data()));
}

// The feature as Base64, when there is one.
std::string ReplyFeature(std::string_view command, int result, const ServiceBytes &feature)
{
    std::string text;
    if (result == 0)
        CBase64Utl::Base64Encode(feature.data(), feature.size(), text);
    return MakeReply(command, result, text);
}

std::string GetFeature(const Fields &fields)
{
    ServiceBytes picture = ReadPicture(fields[1]);
    ServiceBytes feature(size_t(std::max(0, GetFeatureLength())));
    return ReplyFeature(fields[0],
                        GetFeaturesFromFile(picture.data(), int(picture.size()), feature.data()),
                        feature);
}

std::string GetFeatureWithin(const Fields &fields)
{
    int rect[4];
    for (size_t i = 0; i < 4; ++i)
        if (!ToNumber(fields[i + 2], rect[i]))
            return MakeReply(fields[0], FR_BAD_ARGUMENT, "");
    ServiceBytes picture = ReadPicture(fields[1]);
    ServiceBytes feature(size_t(std::max(0, GetFeatureLength())));
    const int result = GetFeaturesFromFileWithRect(
        picture.data(), int(picture.size()), feature.data(), rect[0], rect[1], rect[2], rect[3]);
    return ReplyFeature(fields[0], result, feature);
}

std::string CompareFeatures(const Fields &fields)
{
    ServiceBytes features[] = {DecodeBase64(fields[1]), DecodeBase64(fields[2])};
    const int length = GetFeatureLength();
    float score = 0;
    int result = length < 0 ? length : int(FR_BAD_FEATURE);
    if (int(features[0].size()) == length && int(features[1].size()) == length)
        result = GetFeatureSimilarity(features[0].data(), features[1].data(), &score);
    return MakeReply(fields[0], result, CYvUtil::FloatToString(score));
}

std::string ComparePictures(const Fields &fields)
{
    ServiceBytes pictures[] = {ReadPicture(fields[1]), ReadPicture(fields[2])};
    float score = 0;
    const int result = GetSimilarity(pictures[0].data(), int(pictures[0].size()),
                                     pictures[1].data(), int(pictures[1].size()), &score);
    return MakeReply(fields[0], result, CYvUtil::FloatToString(score));
}

std::string SetDetection(const Fields &fields)
{
    int minSize, policy;
    float minRatio;
    const bool areNumbers = ToNumber(fields[1], minSize) && ToNumber(fields[2], minRatio) &&
                            ToNumber(fields[3], policy);
    return MakeReply(fields[0], areNumbers ? FRSetDetectionPara(minSize, minRatio, policy)
                                           : int(FR_BAD_ARGUMENT));
}

std::string SetDetectionType(const Fields &fields)
{
    int type;
    return MakeReply(fields[0],
                     ToNumber(fields[1], type) ? FRSetDetectionType(type) : int(FR_BAD_ARGUMENT));
}

std::string GetLength(const Fields &fields)
{
    return MakeReply(fields[0], GetFeatureLength());
}

// One for each function of the library, besides those that start and end its use.
constexpr struct
{
    std::string_view name;
    size_t arguments;
    std::string (*run)(const Fields &fields);
    bool changesSettings = false;
} kCommands[] = {
    {"fr_detection_ws", 1, Detect},
    {"fr_get_feature_length_ws", 0, GetLength},
    {"fr_get_features_from_file_ws", 1, GetFeature},
    {"fr_get_features_from_file_with_rect_ws", 5, GetFeatureWithin},
    {"fr_get_feature_similarity_ws", 2, CompareFeatures},
    {"fr_get_similarity_ws", 2, ComparePictures},
    {"fr_set_detection_para_ws", 3, SetDetection, true},
    {"fr_set_detection_type_ws", 1, SetDetectionType, true},
};

} // namespace

void CYvFaceRecStandAloneHandle::procMessage(const action &a)
{
    if (a.type == ACTION_SUBSCRIBE) {
        const std::lock_guard<std::mutex> lock(m_connection_lock);
        m_connections.push_back(std::make_shared<ClientRecord>(a.hdl));
        YV_LOG("[ACTION_SUBSCRIBE]Current connection: %lu", m_connections.size());
    } else if (a.type == ACTION_UNSUBSCRIBE) {
        const std::lock_guard<std::mutex> lock(m_connection_lock);
        m_connections.remove_if(
            [&](const auto &record) { return IsSameConnection(record->m_hdl, a.hdl); });
        ReleaseUnused();
        YV_LOG("[ACTION_UNSUBSCRIBE]Current connection: %lu", m_connections.size());
    } else if (a.type == ACTION_MESSAGE) {
        sendMsg(a.hdl, Answer(a.hdl, a.msg->get_payload()));
    } else {
        YV_LOG("[CYvWebSocketHandle::procMessage]Unknown action type...");
    }
}

std::string CYvFaceRecStandAloneHandle::Answer(connection_hdl hdl, std::string_view request)
{
    const Fields fields = SplitRequest(request);
    if (request == "fr_init_al_ws" || request == "fr_uninit_al_ws")
        return MakeReply(request, SetInitialised(hdl, request == "fr_init_al_ws"));
    for (const auto &command : kCommands)
        if (command.name == fields[0] && command.arguments + 1 == fields.size())
            return command.run(fields);
    return RefuseUnknown(request, FR_BAD_ARGUMENT);
}

bool CYvFaceRecStandAloneHandle::outlivesClient(const std::string &request) const
{
    const std::string_view name = SplitRequest(request)[0];
    return std::any_of(std::begin(kCommands), std::end(kCommands), [&](const auto &command) {
        return command.changesSettings && command.name == name;
    });
}

int CYvFaceRecStandAloneHandle::SetInitialised(connection_hdl hdl, bool isInitialised)
{
    const std::lock_guard<std::mutex> lock(m_connection_lock); // nobody else may release it now
    const int result = isInitialised ? FRInitAL() : std::min(0, GetFeatureLength());
    for (const auto &record : m_connections)
        if (result == 0 && IsSameConnection(record->m_hdl, hdl))
            static_cast<ClientRecord &>(*record).m_bInited = isInitialised;
    ReleaseUnused();
    return result;
}

void CYvFaceRecStandAloneHandle::ReleaseUnused()
{
    const bool isUsed =
        std::any_of(m_connections.begin(), m_connections.end(), [](const auto &record) {
            return static_cast<const ClientRecord &>(*record).m_bInited;
        });
    if (!isUsed)
        FRUnInitAL();
}
