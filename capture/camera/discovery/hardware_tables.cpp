#include "capture/camera/discovery/hardware_tables.h"

#include "common/string_pro.h"

#include <iterator>

namespace
{

const char kVendor[] = "3C4D";

// Their places are their numbers.
const char *const kSolutions[] = {
    "ESP570_OV5640",    "SONIX5259_5M_ALL", "SONIX5259_OV5648", "SONIX5259_M5100",
    "SONIX5259_IMX179", "CYPRESS_13M",      "RX3036_IMX179",    "SUNPLUS_2620",
    "SONIX5250_OV2643", "VIMICRO_5M",       "RTS5580_OV13850",  "SPCA_2688",
    "RT3035_OV2719",    "POR_ADV_100",      "CAM_200",          "RT3035_OV2719B",
};

constexpr int kAny = -1;
constexpr int kOpen = -1;

struct SharpnessRow
{
    int defaultValue;
    int maximum; // or kAny
    int type;    // or kOpen
};

// The first row that fits decides.
const SharpnessRow kDocumentSharpness[] = {
    {3, kAny, 1},  {4, 15, 10},   {4, 6, 4},      {4, kAny, kOpen}, {5, kAny, 11},
    {7, kAny, 9},  {10, kAny, 5}, {28, 100, 7},   {28, 6, 8},       {28, kAny, kOpen},
    {40, kAny, 0}, {50, kAny, 6}, {98, kAny, 12},
};
const SharpnessRow kPortraitSharpness[] = {
    {3, kAny, 2},      {4, kAny, 13},  {22, kAny, 14}, {28, 100, 7},   {28, 6, 8},
    {28, kAny, kOpen}, {50, kAny, 12}, {97, kAny, 12}, {98, kAny, 12},
};

template <size_t N>
HardwareGuess Guess(const SharpnessRow (&rows)[N], int defaultValue, int maximum)
{
    for (const SharpnessRow &row : rows)
        if (row.defaultValue == defaultValue && (row.maximum == kAny || row.maximum == maximum))
            return {true, row.type == kOpen ? std::nullopt : std::optional<int>(row.type)};
    return {};
}

struct DefaultSizeRow
{
    int type;
    const char *pid; // null: any camera of the type; "": any other product of the vendor
    tagResolution size;
};

const DefaultSizeRow kDefaultSizes[] = {
    {0, nullptr, {2592, 1944}}, {1, nullptr, {2592, 1944}}, {2, nullptr, {2592, 1944}},
    {3, nullptr, {2592, 1944}}, {4, "A3E8", {3742, 2806}},  {4, "A4B0", {4000, 3000}},
    {4, "A514", {4160, 3120}},  {4, "A640", {4608, 3456}},  {4, "A708", {4904, 3678}},
    {4, "", {3264, 2448}},      {5, "B640", {4608, 3456}},  {5, "B708", {4904, 3678}},
    {5, "", {4160, 3120}},      {6, "B3E8", {3742, 2806}},  {6, "B640", {4608, 3456}},
    {9, "1A2B", {2592, 1944}},  {10, "C514", {4160, 3120}}, {10, "C640", {4608, 3456}},
    {10, "C708", {4904, 3678}}, {11, "D44C", {3840, 2880}}, {11, "D514", {4160, 3120}},
    {11, "D640", {4608, 3456}}, {11, "D6A4", {4760, 3570}},
};

struct PortraitSizeRow
{
    int type;
    tagResolution size;
};

const PortraitSizeRow kPortraitSizes[] = {
    {2, {2592, 1944}}, {8, {640, 480}}, {14, {640, 480}}, {12, {1280, 720}}, {13, {1280, 720}},
};

struct ExtraSizesRow
{
    int type;
    const char *pid;
    ExtraSizes extra;
};

const tagResolution k10M{3742, 2806}, k12M{4000, 3000}, k13M{4160, 3120}, k16M{4608, 3456},
    k18M{4904, 3678};
constexpr int kUnknownDocumentType = 300;

const std::vector<ExtraSizesRow> &ExtraSizesRows()
{
    static const std::vector<ExtraSizesRow> rows = {
        {4, "A3E8", {{k10M}, true}},
        {4, "A4B0", {{k10M, k12M}, true}},
        {4, "A514", {{k10M, k13M}, true}},
        {4, "A640", {{k10M, k12M, k16M}, true}},
        {4, "A708", {{k10M, k12M, k16M, k18M}, true}},
        {5, "B640", {{k16M}, true}},
        {5, "B708", {{k16M, k18M}, true}},
        {6, "B3E8", {{k10M}, true}},
        {6, "B640", {{k10M, k13M, k16M}, true}},
        {10, "C640", {{k16M}, true}},
        {10, "C708", {{k16M, k18M}, true}},
        {11, "D514", {{k13M}, true}},
        {kUnknownDocumentType, "A3E8", {{k10M}, false}},
        {kUnknownDocumentType, "A4B0", {{k10M, k12M}, false}},
        {kUnknownDocumentType, "A514", {{k10M, k13M}, false}},
        {kUnknownDocumentType, "A640", {{k10M, k12M, k16M}, false}},
        {kUnknownDocumentType, "A708", {{k10M, k12M, k16M, k18M}, false}},
        {kUnknownDocumentType, "B3E8", {{k10M}, false}},
        {kUnknownDocumentType, "B640", {{k16M}, false}},
        {kUnknownDocumentType, "B708", {{k16M, k18M}, false}},
        {kUnknownDocumentType, "C640", {{k16M}, false}},
        {kUnknownDocumentType, "C708", {{k16M, k18M}, false}},
    };
    return rows;
}

} // namespace

int SolutionNumber(const std::string &name)
{
    for (size_t i = 0; i < std::size(kSolutions); ++i)
        if (name == kSolutions[i])
            return static_cast<int>(i);
    return -1;
}

HardwareGuess GuessDocumentHardware(int sharpnessDefault, int sharpnessMaximum, bool hasGain)
{
    if (sharpnessDefault == 50 && hasGain)
        return {true, 12};
    return Guess(kDocumentSharpness, sharpnessDefault, sharpnessMaximum);
}

HardwareGuess GuessPortraitHardware(int sharpnessDefault, int sharpnessMaximum)
{
    return Guess(kPortraitSharpness, sharpnessDefault, sharpnessMaximum);
}

const tagResolution *DefaultDocumentSize(int type, const std::string &vid, const std::string &pid)
{
    const bool ofVendor = CStringPro::CompareNoCase(vid, kVendor);
    for (const DefaultSizeRow &row : kDefaultSizes) {
        if (row.type != type)
            continue;
        if (!row.pid || (ofVendor && (!*row.pid || CStringPro::CompareNoCase(row.pid, pid))))
            return &row.size;
    }
    return nullptr;
}

const tagResolution *DefaultPortraitSize(int type)
{
    for (const PortraitSizeRow &row : kPortraitSizes)
        if (row.type == type)
            return &row.size;
    return nullptr;
}

const ExtraSizes *ExtraDocumentSizes(int type, const std::string &vid, const std::string &pid)
{
    if (type != kUnknownDocumentType && !CStringPro::CompareNoCase(vid, kVendor))
        return nullptr;
    for (const ExtraSizesRow &row : ExtraSizesRows())
        if (row.type == type && CStringPro::CompareNoCase(row.pid, pid))
            return &row.extra;
    return nullptr;
}
