// Turns a device profile table from JSON into the enciphered file "license.vd" and back.

#include "capture/base/cipher_keys.h"
#include "capture/camera/profile/device_license_manager.h"
#include "common/safe_file.h"

#include <QCoreApplication>
#include <fstream>
#include <iostream>
#include <sstream>

namespace
{

constexpr char kUsage[] = R"(Usage:
  vdprofile pack TABLE.json license.vd     encipher a device profile table
  vdprofile unpack license.vd [TABLE.json] read one; without a name it is printed
  vdprofile number license.vd SOURCE.h     take the solution numbers from the enumeration
                                           E_VIDEO_DEVICE_TYPE in a source text

The cameras of a computer are listed in the file "license.vd" beside the program. While it is
there, cameras that it doesn't list are ignored.
)";

int Complain(const std::string &what, int code = 0)
{
    std::cerr << "vdprofile: " << what;
    if (code != 0)
        std::cerr << " (" << code << ")";
    std::cerr << "\n";
    return 1;
}

int Pack(const std::string &source, const std::string &target)
{
    std::ifstream file(source, std::ios::binary);
    std::ostringstream text;
    if (!(text << file.rdbuf()))
        return Complain("can't read " + source);
    CDeviceLicenseManager profile;
    if (profile.SetLicenseContent(text.str()) != 0)
        return Complain(source + " is no JSON object with \"products\" and \"solutions\"");
    const int result = profile.SaveLicense(target, ProfileFileKey());
    return result == 0 ? 0 : Complain("can't write " + target, result);
}

int Unpack(const std::string &source, const std::string &target)
{
    CDeviceLicenseManager profile;
    const int result = profile.LoadLicense(source, ProfileFileKey());
    if (result != 0)
        return Complain("can't read " + source, result);
    std::string text;
    profile.GetLicenseContent(text, true);
    text += "\n";
    if (target.empty())
        std::cout << text;
    else if (!ReplaceFile(target, text.data(), text.size()))
        return Complain("can't write " + target);
    return 0;
}

int Number(const std::string &path, const std::string &source)
{
    CDeviceLicenseManager profile;
    int result = profile.LoadLicense(path, ProfileFileKey());
    if (result != 0)
        return Complain("can't read " + path, result);
    result = profile.GenerateHardwareSolutionDictionary(source);
    if (result != 0)
        return Complain("found no enumeration in " + source, result);
    result = profile.SaveLicense(path, ProfileFileKey());
    return result == 0 ? 0 : Complain("can't write " + path, result);
}

} // namespace

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv); // a key may be given beside the program
    const std::string command = argc > 1 ? argv[1] : "";
    if (command == "pack" && argc == 4)
        return Pack(argv[2], argv[3]);
    if (command == "unpack" && (argc == 3 || argc == 4))
        return Unpack(argv[2], argc == 4 ? argv[3] : "");
    if (command == "number" && argc == 4)
        return Number(argv[2], argv[3]);
    std::cerr << kUsage;
    return 2;
}
