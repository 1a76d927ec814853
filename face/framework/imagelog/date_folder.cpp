#include "face/framework/imagelog/date_folder.h"

#include "face/framework/log/yv_log.h"

#include <boost/date_time/gregorian/parsers.hpp>
#include <boost/filesystem/operations.hpp>
#include <regex>

namespace fs = boost::filesystem;

std::optional<boost::gregorian::date> DateOf(const fs::path &folder)
{
    static const std::regex kDate("\\d{4}[-., ](\\d{1,2}|[A-Za-z]+)[-., ]\\d{1,2}");
    const std::string name = folder.filename().string();
    try {
        if (std::regex_match(name, kDate))
            return boost::gregorian::from_string(name);
    } catch (const std::exception &) { // no such day
    }
    return std::nullopt;
}

void RemoveDateFolder(const fs::path &folder)
{
    boost::system::error_code error;
    const bool isFolder = fs::symlink_status(folder, error).type() == fs::directory_file;
    if (!isFolder || !DateOf(folder)) {
        YV_LOG("%s is no date folder, it stays", folder.c_str());
        return;
    }
    fs::remove_all(folder, error);
    if (error)
        YV_LOG("%s can't be removed: %s", folder.c_str(), error.message().c_str());
}
