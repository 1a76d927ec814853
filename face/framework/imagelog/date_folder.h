#pragma once

#include <boost/date_time/gregorian/gregorian_types.hpp>
#include <boost/filesystem/path.hpp>
#include <optional>

// The date that the folder's whole name stands for: year, month and day, as 2024-03-05, 2024.3.5 or
// 2024 Mar 5.
std::optional<boost::gregorian::date> DateOf(const boost::filesystem::path &folder);

// Deletes it with all it holds if it is a real folder named by a date; anything else stays, and the
// log says so.
void RemoveDateFolder(const boost::filesystem::path &folder);
