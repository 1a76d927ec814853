// Shows and writes the files that hold a user's configuration.
//
//     v4config decode ~/VidorraV4/VidorraV4_40301.data > rules.json
//     v4config encode rules.json ~/VidorraV4/VidorraV4_40301.data

#include "capture/base/encoder.h"
#include "capture/base/ztool.h"

#include <QJsonDocument>
#include <cstdio>

namespace
{

int Fail(const char *reason, int code = 1)
{
    fprintf(stderr, "v4config: %s\n", reason);
    return code;
}

int Decode(const QString &path)
{
    QByteArray text;
    if (const int result = Encoder().Decode(path, text))
        return Fail("the file can't be decoded", result);
    fwrite(text.constData(), 1, static_cast<size_t>(text.size()), stdout);
    return fflush(stdout) == 0 ? 0 : Fail("the output can't be written");
}

int Encode(const QString &source, const QString &path)
{
    QByteArray text;
    if (!ZTool::ReadFile(source, text) || !QJsonDocument::fromJson(text).isObject())
        return Fail("the source can't be read or holds no JSON object");
    if (const int result = Encoder().Encode(path, text))
        return Fail("the file can't be written", result);
    return 0;
}

} // namespace

int main(int argc, char **argv)
{
    const QString command = argc > 1 ? argv[1] : "";
    if (command == "decode" && argc == 3)
        return Decode(QString::fromLocal8Bit(argv[2]));
    if (command == "encode" && argc == 4)
        return Encode(QString::fromLocal8Bit(argv[2]), QString::fromLocal8Bit(argv[3]));
    return Fail("usage: v4config decode FILE.data, or v4config encode FILE.json FILE.data");
}
