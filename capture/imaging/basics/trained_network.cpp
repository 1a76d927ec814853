#include "capture/imaging/basics/trained_network.h"

cv::Mat TrainedNetwork::Run(const cv::Mat &input)
{
    cv::dnn::Net network = Take();
    network.setInput(input);
    const cv::Mat told = network.forward().clone(); // the next call writes over the original
    const std::lock_guard<std::mutex> lock(m_mutex);
    m_idle.push_back(network);
    return told;
}

cv::dnn::Net TrainedNetwork::Take()
{
    {
        const std::lock_guard<std::mutex> lock(m_mutex);
        if (!m_idle.empty()) {
            const cv::dnn::Net network = m_idle.back();
            m_idle.pop_back();
            return network;
        }
    }
    return cv::dnn::readNetFromONNX(reinterpret_cast<const char *>(m_file),
                                    static_cast<size_t>(m_end - m_file));
}
