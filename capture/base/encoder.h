#pragma once

#include <QByteArray>
#include <QObject>
#include <QString>

// The form in which a user's configuration is stored: reversible, and different at every save.
// Results are 0 for success, 1 file not opened or not written, 2 nothing or too little in it,
// 3 and 5 malformed, 7 no data given, 8 no path given. Data is untouched on failure.
class Encoder : public QObject
{
    Q_OBJECT
public:
    explicit Encoder(QObject *parent = nullptr);

    int Encode(const QString &path, const QByteArray &data);
    int Decode(const QString &path, QByteArray &data);

    // The caller frees the output with delete[].
    int Encode(const char *data, int size, char *&output, int &outputSize);
    int Decode(const char *data, int size, char *&output, int &outputSize);

    bool _EncodeChar(unsigned char &first, unsigned char &second, unsigned char &method,
                     unsigned char plain);
    bool _DecodeChar(unsigned char first, unsigned char second, unsigned char method,
                     unsigned char &plain);
};
