#include "capture/camera/manager/video_manager_base.h"

#include "capture/camera/manager/video_manager_v4l2.h"

#include <QReadLocker>
#include <QWriteLocker>
#include <algorithm>
#include <cmath>

QSharedPointer<CVideoManagerBase> CVideoManagerBase::pVideoManager;
bool CVideoManagerBase::s_bInstanceDestroyed = false;

namespace
{

constexpr double kSameRatio = 0.001;

int Area(const tagResolution &size)
{
    return size.m_iWidth * size.m_iHeight;
}

float Ratio(const tagResolution &size)
{
    return static_cast<float>(size.m_iHeight) / static_cast<float>(size.m_iWidth);
}

bool IsPositive(const tagResolution &size)
{
    return size.m_iWidth > 0 && size.m_iHeight > 0;
}

int LargestLegalArea(const std::vector<tagResolution> &sizes)
{
    int largest = 0;
    for (const tagResolution &size : sizes)
        if (size.m_bLegal)
            largest = std::max(largest, Area(size));
    return largest;
}

} // namespace

QSharedPointer<CVideoManagerBase> CVideoManagerBase::GetInstance()
{
    if (s_bInstanceDestroyed)
        return {};
    if (!pVideoManager)
        pVideoManager.reset(new CVideoManagerV4L2);
    return pVideoManager;
}

CVideoManagerBase::CVideoManagerBase() = default;

CVideoManagerBase::~CVideoManagerBase()
{
    // Calls made while the program ends must not make a new manager.
    if (pVideoManager.data() == this)
        s_bInstanceDestroyed = true;
}

void CVideoManagerBase::CleanEnvironment()
{
    for (int slot = 0; slot < SLOT_COUNT; ++slot) {
        const QWriteLocker lock(&m_lock[slot]);
        m_deviceInfo[slot] = tagVideoDeviceInfo();
        m_chosenSize[slot] = tagResolution();
        m_bDeviceFound[slot] = false;
    }
    m_iDeviceCount = 0;
}

bool CVideoManagerBase::IsDeviceChecked()
{
    return m_bDeviceChecked;
}

int CVideoManagerBase::GetDeviceStatus(int slot)
{
    if (!IsSlot(slot))
        return CAMERA_BAD_SLOT;
    if (!m_bDeviceFound[slot])
        return SLOT_EMPTY;
    return m_iOpenCount[slot] > 0 ? SLOT_OPEN : SLOT_PRESENT;
}

int CVideoManagerBase::GetDeviceCount()
{
    m_iDeviceCount =
        static_cast<int>(std::count(std::begin(m_bDeviceFound), std::end(m_bDeviceFound), true));
    return m_iDeviceCount;
}

int CVideoManagerBase::GetDeviceType(int slot)
{
    if (!IsSlot(slot))
        return -1;
    const QReadLocker lock(&m_lock[slot]);
    return m_deviceInfo[slot].m_iType;
}

std::string CVideoManagerBase::GetDeviceSN()
{
    return m_strDeviceSN;
}

int CVideoManagerBase::GetResolutions(int slot, std::vector<tagResolution> &sizes)
{
    if (!IsSlot(slot))
        return CAMERA_BAD_SLOT;
    const QReadLocker lock(&m_lock[slot]);
    const tagVideoDeviceInfo &camera = m_deviceInfo[slot];
    const std::vector<tagResolution> &list = camera.m_vecMjpgResolutions.empty()
                                                 ? camera.m_vecYuyvResolutions
                                                 : camera.m_vecMjpgResolutions;
    if (list.empty())
        return CAMERA_NO_SIZE_LIST;
    sizes = list;
    return 0;
}

int CVideoManagerBase::GetResolution(int slot, int &width, int &height)
{
    if (!IsSlot(slot))
        return CAMERA_BAD_SLOT;
    const QReadLocker lock(&m_lock[slot]);
    width = m_deviceInfo[slot].m_currentResolution.m_iWidth;
    height = m_deviceInfo[slot].m_currentResolution.m_iHeight;
    return 0;
}

bool CVideoManagerBase::FindLegalResolution(std::vector<tagResolution> sizes, tagResolution target,
                                            tagResolution &nearest, tagResolution &legal)
{
    // The nearest entry is the one before the first midpoint that the target reaches.
    size_t found = 0;
    while (found < sizes.size() &&
           Area(target) < (Area(sizes[found > 0 ? found - 1 : 0]) + Area(sizes[found])) / 2)
        ++found;
    if (found == sizes.size()) {
        if (sizes.empty() || !sizes.back().m_bLegal)
            return false;
        nearest = legal = sizes.back();
        return true;
    }
    size_t start = found > 0 ? found - 1 : 0;
    // Of 640x480 and 480x640, the one that was asked for.
    for (size_t i = start; i < sizes.size() && Area(sizes[i]) == Area(sizes[start]); ++i)
        if (sizes[i].m_iWidth == target.m_iWidth && sizes[i].m_iHeight == target.m_iHeight)
            start = i;
    nearest = sizes[start];

    // From there on downwards: the first of the target's proportions, else the first legal one.
    const float ratio = Ratio(target);
    const tagResolution *choice = nullptr;
    for (size_t i = start; i < sizes.size(); ++i) {
        if (!sizes[i].m_bLegal)
            continue;
        if (!choice)
            choice = &sizes[i];
        if (CheckResolutionAspectRatio(sizes[i], ratio)) {
            if (IsPositive(sizes[i]))
                choice = &sizes[i];
            break;
        }
    }
    if (!choice || !IsPositive(*choice))
        return false;
    legal = *choice;
    return true;
}

bool CVideoManagerBase::CheckResolutionAspectRatio(tagResolution size, float ratio)
{
    return size.m_bLegal && std::abs(static_cast<double>(Ratio(size) - ratio)) < kSameRatio;
}

bool CVideoManagerBase::GetVideoType(int slot, int &videoType)
{
    if (!IsSlot(slot))
        return false;
    const QReadLocker lock(&m_lock[slot]);
    videoType = m_deviceInfo[slot].m_iVideoType;
    return true;
}

bool CVideoManagerBase::SetVideoType(int slot, int videoType)
{
    if (!IsSlot(slot) || GetDeviceStatus(slot) == SLOT_EMPTY)
        return false;
    const std::vector<int> available = GetAvailableVideoType(slot);
    if (std::find(available.begin(), available.end(), videoType) == available.end())
        return false;
    tagResolution wanted;
    {
        const QWriteLocker lock(&m_lock[slot]);
        m_deviceInfo[slot].m_iVideoType = videoType;
        if (!IsPositive(m_chosenSize[slot]))
            m_chosenSize[slot] = m_deviceInfo[slot].m_currentResolution;
        wanted = m_chosenSize[slot];
    }
    if (!IsPositive(wanted)) // it was never open and starts with its best
        return true;
    // The one that the camera itself can do, unless an enlarged one is listed for it.
    tagResolution nearest = wanted, legal = wanted;
    FindLegalResolution(GetSizesOfVideoType(slot), wanted, nearest, legal);
    tagResolution size = nearest.m_bLegal ? legal : nearest;
    SetResolution(slot, size.m_iWidth, size.m_iHeight, true); // restarts an open camera
    return true;
}

// Enlarged sizes are made for the camera's best pictures: where it has only smaller ones, they
// would be a blur.
std::vector<tagResolution> CVideoManagerBase::GetSizesOfVideoType(int slot)
{
    if (!IsSlot(slot))
        return {};
    const QReadLocker lock(&m_lock[slot]);
    const tagVideoDeviceInfo &camera = m_deviceInfo[slot];
    const bool isMjpg = camera.m_iVideoType == VIDEO_TYPE_MJPG;
    std::vector<tagResolution> sizes =
        isMjpg ? camera.m_vecMjpgResolutions : camera.m_vecYuyvResolutions;
    const int best = std::max(LargestLegalArea(camera.m_vecMjpgResolutions),
                              LargestLegalArea(camera.m_vecYuyvResolutions));
    if (LargestLegalArea(sizes) < best)
        sizes.erase(std::remove_if(sizes.begin(), sizes.end(),
                                   [](const tagResolution &size) { return !size.m_bLegal; }),
                    sizes.end());
    return sizes;
}

std::vector<int> CVideoManagerBase::GetAvailableVideoType(int slot)
{
    std::vector<int> types;
    if (!IsSlot(slot))
        return types;
    const QReadLocker lock(&m_lock[slot]);
    if (!m_deviceInfo[slot].m_vecMjpgResolutions.empty())
        types.push_back(VIDEO_TYPE_MJPG);
    if (!m_deviceInfo[slot].m_vecYuyvResolutions.empty())
        types.push_back(VIDEO_TYPE_YUYV);
    return types;
}
