// Chinese texts of CYvUtil.
#include "face/framework/common/yv_util.h"

#include <boost/locale/encoding.hpp>
#include <cstring>

namespace
{

namespace conv = boost::locale::conv;

// The regions by the first four digits of their codes, in UTF-8.
constexpr struct
{
    const char *code, *name;
} kRegions[] = {
    {"1100", "北京"}, {"1200", "天津"}, {"1300", "河北"},   {"1400", "山西"}, {"1500", "内蒙古"},
    {"2100", "辽宁"}, {"2200", "吉林"}, {"2300", "黑龙江"}, {"3100", "上海"}, {"3200", "江苏"},
    {"3300", "浙江"}, {"3400", "安徽"}, {"3500", "福建"},   {"3600", "江西"}, {"3700", "山东"},
    {"4100", "河南"}, {"4200", "湖北"}, {"4300", "湖南"},   {"4400", "广东"}, {"4500", "广西"},
    {"4600", "海南"}, {"5000", "重庆"}, {"5100", "四川"},   {"5200", "贵州"}, {"5300", "云南"},
    {"5400", "西藏"}, {"6100", "陕西"}, {"6200", "甘肃"},   {"6300", "青海"}, {"6400", "宁夏"},
    {"6500", "新疆"}, {"7100", "台湾"}, {"8100", "香港"},   {"8200", "澳门"},
};

bool StartsPair(char c)
{
    return static_cast<unsigned char>(c) >= 0x80;
}

} // namespace

std::string CYvUtil::GbkToUtf8(const std::string &strGbk)
{
    return conv::to_utf<char>(strGbk, "GBK", conv::skip);
}

std::string CYvUtil::GbkToUtf8(const char *szGbk)
{
    return GbkToUtf8(std::string(szGbk));
}

void CYvUtil::GbkToUtf8(const char *szGbk, std::string &strUtf8)
{
    strUtf8 = GbkToUtf8(std::string(szGbk));
}

void CYvUtil::GbkToUtf8(const std::string &strGbk, std::string &strUtf8)
{
    strUtf8 = GbkToUtf8(strGbk);
}

std::string CYvUtil::Utf8ToGbk(const std::string &strUtf8)
{
    return conv::from_utf(strUtf8, "GBK", conv::skip);
}

void CYvUtil::Utf8ToGbk(const char *szUtf8, std::string &strGbk)
{
    strGbk = Utf8ToGbk(std::string(szUtf8));
}

void CYvUtil::Utf8ToGbk(const std::string &strUtf8, std::string &strGbk)
{
    strGbk = Utf8ToGbk(strUtf8);
}

bool CYvUtil::is_str_gbk(std::string &inStr)
{
    for (const char *c = inStr.c_str(); *c; ++c) {
        if (!StartsPair(*c))
            continue;
        const auto first = static_cast<unsigned char>(*c);
        const auto second = static_cast<unsigned char>(*++c); // at worst the closing zero
        if (first == 0x80 || first == 0xFF || second < 0x40 || second == 0xFF)
            return false;
    }
    return true;
}

void CYvUtil::cvtGBKByteToChar(std::string inString, int &startPos, int &endPos)
{
    const size_t length = strlen(inString.c_str());
    const size_t start = size_t(startPos), end = size_t(endPos); // negative: behind everything
    startPos = endPos = 0;
    for (size_t i = 0; i < length; i += StartsPair(inString[i]) ? 2 : 1) {
        startPos += i < start;
        endPos += i < end;
    }
}

void CYvUtil::GetRegionByCode(const std::string &strCode, std::string &strRegion)
{
    for (const auto &region : kRegions)
        if (strCode == region.code)
            strRegion = Utf8ToGbk(std::string(region.name));
}

void CYvUtil::GetRegionByInvoiceCode(const std::string &strInvoiceCode, std::string &strRegion)
{
    std::string code, name;
    if (strInvoiceCode.size() == 10)
        code = strInvoiceCode.substr(0, 4);
    else if (strInvoiceCode.size() == 12)
        code = strInvoiceCode.substr(1, 4);
    GetRegionByCode(code, name);
    strRegion = GbkToUtf8(name);
}
