#pragma once

#include <string>
#include <vector>

// What makes a camera serve one of the five kinds, where no device profile says otherwise.
struct CameraKind
{
    struct Product
    {
        const char *vid;
        std::vector<const char *> pids;
    };

    const char *profileName; // how the device profile table calls the kind
    const char *addExtraName;
    int addExtraLine; // marks the operation's lines in the camera log
    int defaultType;  // device type of a camera whose hardware isn't recognised
    bool isDocument;
    std::vector<Product> products;

    bool Has(const std::string &vid, const std::string &pid) const;
};

extern const CameraKind kDocumentKind, kPorKind, kAdvKind, kPorIrKind, kAdvIrKind;

// Is never taken for a document camera.
bool IsExcludedDocumentCamera(const std::string &vid, const std::string &pid);
