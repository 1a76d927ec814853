#pragma once

#include <boost/filesystem/path.hpp>
#include <opencv2/core.hpp>
#include <string>

// Stores the pictures of captures, each capture in a folder of its own:
// root/2024-03-05/09-07-03-00-0000. The file rotation looks after the root, if it has a task with
// this label. Used by one thread at a time.
class CYvImageLogWriter
{
public:
    void Initialize(const std::string &strImageLogDir, int iHandleIndex);
    void Update(); // starts a capture
    // Adds the card's number to the folder's name; only its letters and digits.
    void AppendIDCardNo(const std::string &strIDCardNo);

    void WriteFile(const char *pFileName, const char *pData, int iLen);
    void WriteFile(const char *pFileName, const std::string &strData);
    void WriteFile(const char *pFileName, const cv::Mat &cvImage); // in the format of its ending

    static inline const std::string m_strLabel = "ImageLog";

private:
    int m_iHandleIndex = 0;
    int m_iLogIndex = 0; // of the next capture
    std::string m_strImageLogDir;
    boost::filesystem::path m_curDir;
};
