// What a simulated camera says of itself: formats, sizes and controls.

#include "testkit/camera/video_node.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace
{

void CopyText(unsigned char *destination, size_t size, const std::string &text)
{
    const size_t length = std::min(size - 1, text.size());
    memcpy(destination, text.data(), length);
    destination[length] = 0;
}

} // namespace

v4l2_capability DescribeCamera(const std::string &name, const std::string &busInfo)
{
    v4l2_capability capability = {};
    CopyText(capability.driver, sizeof capability.driver, "uvcvideo");
    CopyText(capability.card, sizeof capability.card, name);
    CopyText(capability.bus_info, sizeof capability.bus_info, busInfo);
    capability.version = 6 << 16 | 1 << 8;
    capability.device_caps = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    capability.capabilities = capability.device_caps | V4L2_CAP_META_CAPTURE | V4L2_CAP_DEVICE_CAPS;
    return capability;
}

const std::vector<SimulatedSize> &VideoNode::Sizes(unsigned pixelFormat) const
{
    static const std::vector<SimulatedSize> none;
    if (pixelFormat == V4L2_PIX_FMT_MJPEG)
        return m_options.mjpgSizes;
    return pixelFormat == V4L2_PIX_FMT_YUYV ? m_options.yuyvSizes : none;
}

int VideoNode::AnswerFormatList(v4l2_fmtdesc &description) const
{
    std::vector<unsigned> formats;
    for (unsigned format : {V4L2_PIX_FMT_MJPEG, V4L2_PIX_FMT_YUYV})
        if (!Sizes(format).empty())
            formats.push_back(format);
    if (description.type != V4L2_BUF_TYPE_VIDEO_CAPTURE || description.index >= formats.size())
        return EINVAL;
    description.pixelformat = formats[description.index];
    const bool compressed = description.pixelformat == V4L2_PIX_FMT_MJPEG;
    description.flags = compressed ? V4L2_FMT_FLAG_COMPRESSED : 0;
    CopyText(description.description, sizeof description.description,
             compressed ? "Motion-JPEG" : "YUYV 4:2:2");
    return 0;
}

int VideoNode::AnswerFrameSize(v4l2_frmsizeenum &size) const
{
    const std::vector<SimulatedSize> &sizes = Sizes(size.pixel_format);
    if (size.index >= sizes.size())
        return EINVAL;
    size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
    size.discrete.width = sizes[size.index].width;
    size.discrete.height = sizes[size.index].height;
    return 0;
}

int VideoNode::AnswerFrameInterval(v4l2_frmivalenum &interval) const
{
    if (interval.index > 0 || Sizes(interval.pixel_format).empty())
        return EINVAL;
    interval.type = V4L2_FRMIVAL_TYPE_DISCRETE;
    interval.discrete = {1, static_cast<unsigned>(m_options.framesPerSecond)};
    return 0;
}

int VideoNode::AnswerControlRange(v4l2_queryctrl &query) const
{
    const bool next = query.id & V4L2_CTRL_FLAG_NEXT_CTRL;
    const unsigned id = query.id & ~V4L2_CTRL_FLAG_NEXT_CTRL;
    const SimulatedControl *found = nullptr;
    for (const SimulatedControl &control : m_options.controls)
        if (next ? control.id > id && (!found || control.id < found->id) : control.id == id)
            found = &control;
    if (!found)
        return EINVAL;
    query = {};
    query.id = found->id;
    query.type = V4L2_CTRL_TYPE_INTEGER;
    CopyText(query.name, sizeof query.name, "Control " + std::to_string(found->id & 0xFFFF));
    query.minimum = found->minimum;
    query.maximum = found->maximum;
    query.step = found->step;
    query.default_value = found->defaultValue;
    return 0;
}

int VideoNode::AccessControl(v4l2_control &control, bool set)
{
    for (size_t i = 0; i < m_options.controls.size(); ++i) {
        const SimulatedControl &range = m_options.controls[i];
        if (range.id != control.id)
            continue;
        if (set)
            m_controlValues[i] = std::clamp(control.value, range.minimum, range.maximum);
        control.value = m_controlValues[i];
        return 0;
    }
    return EINVAL;
}

MetadataNode::MetadataNode(std::string name, std::string busInfo)
    : m_name(std::move(name)), m_busInfo(std::move(busInfo))
{
}

int MetadataNode::Answer(unsigned long request, void *argument, const void *)
{
    if (request != VIDIOC_QUERYCAP)
        return ENOTTY;
    auto &capability = *static_cast<v4l2_capability *>(argument);
    capability = DescribeCamera(m_name, m_busInfo);
    capability.device_caps = V4L2_CAP_META_CAPTURE | V4L2_CAP_STREAMING;
    return 0;
}
