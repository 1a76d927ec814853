#include "face/framework/imagelog/yv_image_log_writer.h"

#include "common/safe_file.h"
#include "face/framework/common/yv_util.h"
#include "face/framework/imagelog/yv_file_rotate.h"
#include "face/framework/log/yv_log.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cctype>
#include <opencv2/imgcodecs.hpp>

namespace fs = boost::filesystem;

namespace
{

constexpr int kCaptureNumbers = 9999;

}

void CYvImageLogWriter::Initialize(const std::string &strImageLogDir, int iHandleIndex)
{
    m_strImageLogDir = strImageLogDir;
    m_iHandleIndex = iHandleIndex;
}

void CYvImageLogWriter::Update()
{
    const time_t now = time(nullptr);
    tm local{};
    CYvUtil::localtime_s(&local, &now);
    m_iLogIndex %= kCaptureNumbers;
    char name[128];
    snprintf(name, sizeof name, "%04d-%02d-%02d/%02d-%02d-%02d-%02d-%04d", local.tm_year + 1900,
             local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec,
             m_iHandleIndex, m_iLogIndex);
    m_curDir = fs::path(m_strImageLogDir) / name;
    boost::system::error_code ignored;
    fs::create_directories(m_curDir, ignored);
    ++m_iLogIndex;
}

void CYvImageLogWriter::AppendIDCardNo(const std::string &strIDCardNo)
{
    std::string number;
    std::copy_if(strIDCardNo.begin(), strIDCardNo.end(), std::back_inserter(number),
                 [](unsigned char c) { return c < 0x80 && isalnum(c); });
    if (number.empty())
        return;
    fs::path renamed = m_curDir;
    renamed += "-" + number;
    boost::system::error_code error;
    fs::rename(m_curDir, renamed, error);
    if (!error)
        m_curDir = renamed;
}

void CYvImageLogWriter::WriteFile(const char *pFileName, const char *pData, int iLen)
{
    if (!pFileName || !pData || iLen <= 0)
        return;
    const fs::path path = m_curDir / pFileName;
    ReplaceFile(path.string(), pData, size_t(iLen), SafeFile::Disk::DoNotWait);
    CYvFileRotateThread::Instance()->AddFile(m_strLabel, path, path.parent_path().parent_path());
}

void CYvImageLogWriter::WriteFile(const char *pFileName, const std::string &strData)
{
    WriteFile(pFileName, strData.data(), int(strData.size()));
}

void CYvImageLogWriter::WriteFile(const char *pFileName, const cv::Mat &cvImage)
{
    if (!pFileName)
        return;
    try {
        std::vector<unsigned char> data;
        if (cv::imencode(fs::path(pFileName).extension().string(), cvImage, data))
            WriteFile(pFileName, reinterpret_cast<const char *>(data.data()), int(data.size()));
    } catch (const std::exception &error) { // no such format, or no picture
        YV_LOG("[CYvImageLogWriter::WriteFile]Catch std exception: %s", error.what());
    }
}
