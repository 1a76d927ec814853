#include "capture/camera/discovery/camera_kinds.h"

#include "common/string_pro.h"

#include <algorithm>

const CameraKind kDocumentKind = {
    "DOC",
    "AddExtraDOCDevice",
    853,
    300,
    true,
    {{"3C4D",
      {"1A2B", "A1F4", "A320", "A3E8", "A4B0", "A514", "A640", "A708", "B1F4", "B320", "B3E8",
       "B514", "B640", "B708", "C514", "C640", "C708", "D44C", "D514"}}}};

const CameraKind kPorKind = {"POR",
                             "AddExtraPORDevice",
                             899,
                             400,
                             false,
                             {{"3C4D", {"E0C8", "B0C8", "A0C8"}},
                              {"1E4E", {"A0C8", "0109", "012C", "01F4", "B0C8", "0320", "E0C8"}}}};

const CameraKind kAdvKind = {
    "ADV", "AddExtraADVDevice",
    945,   401,
    false, {{"1E4F", {"A0C8", "012C", "01F4", "B0C8", "0320", "E0C8"}}, {"1E4E", {"010A"}}}};

const CameraKind kPorIrKind = {
    "PORIR", "AddExtraPORIRDevice",
    991,     402,
    false,   {{"1E4F", {"F0C8"}}, {"1E4E", {"F0C8"}}, {"3C4D", {"F0C8"}}}};

const CameraKind kAdvIrKind = {"ADVIR", "AddExtraADVIRDevice", 1037, 403,
                               false,   {{"1E4F", {"010B"}}}};

bool CameraKind::Has(const std::string &vid, const std::string &pid) const
{
    return std::any_of(products.begin(), products.end(), [&](const Product &product) {
        return CStringPro::CompareNoCase(product.vid, vid) &&
               std::any_of(product.pids.begin(), product.pids.end(), [&](const char *known) {
                   return CStringPro::CompareNoCase(known, pid);
               });
    });
}

bool IsExcludedDocumentCamera(const std::string &vid, const std::string &pid)
{
    return CStringPro::CompareNoCase(vid, "3C4D") && CStringPro::CompareNoCase(pid, "2B1A");
}
