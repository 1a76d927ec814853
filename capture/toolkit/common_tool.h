#pragma once

#include <string>
#include <sys/time.h>

// Time, names for temporary files, and sounds. An object belongs to one thread.
class CCommonTool
{
public:
    static int gettimeofday(struct timeval *time, struct timezone *zone);
    static void GetCurrentTimeEx(int &year, int &month, int &day, int &hour, int &minute,
                                 int &second, int &millisecond);
    // folder/yyyyMMddhhmmsszzz_N.extension; N differs in each call.
    std::string GenerateTempFilePathWithTimestamp(std::string folder, std::string extension);
    static void msleep(unsigned int milliseconds);
    static void PlaySoundEx(const char *path); // returns when it has been heard

private:
    int m_calls = 0;
};
