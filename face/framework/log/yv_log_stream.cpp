#include "face/framework/log/yv_log_stream.h"

#include "face/framework/log/yv_log.h"

std::string &CYvLogStrStreamBuf::Text()
{
    thread_local std::string text;
    return text;
}

bool &CYvLogStrStreamBuf::IsFrozen()
{
    thread_local bool isFrozen = false;
    return isFrozen;
}

int CYvLogStrStreamBuf::sync()
{
    freeze(false);
    std::string text;
    text.swap(Text());
    if (!text.empty())
        CYvLogImpl::YvWriteLog(EYvLogNone, __FILE__, __LINE__, "%s", text.c_str());
    return 0;
}

CYvLogStrStreamBuf::int_type CYvLogStrStreamBuf::overflow(int_type character)
{
    if (IsFrozen())
        return traits_type::eof();
    if (!traits_type::eq_int_type(character, traits_type::eof()))
        Text().push_back(traits_type::to_char_type(character));
    return traits_type::not_eof(character);
}

std::streamsize CYvLogStrStreamBuf::xsputn(const char *text, std::streamsize size)
{
    if (IsFrozen())
        return 0;
    Text().append(text, static_cast<size_t>(size));
    return size;
}
