#include "capture/base/cipher_keys.h"

#include <QCoreApplication>
#include <QSettings>

namespace
{

std::string KeyFromSettings(const QString &name, const char *defaultKey)
{
    const QSettings settings(QCoreApplication::applicationDirPath() + "/VidorraV4.ini",
                             QSettings::IniFormat);
    const std::string key = settings.value("keys/" + name).toString().toStdString();
    return key.empty() || key.size() > 33 ? defaultKey : key;
}

} // namespace

std::string BrandFileKey()
{
    static const std::string key = KeyFromSettings("brand_file", "YXbrovalTessimQand");
    return key;
}

std::string ProfileFileKey()
{
    static const std::string key = KeyFromSettings("profile_file", "qovanterm82x5pl");
    return key;
}
