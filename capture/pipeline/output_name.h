#pragma once

#include "capture/base/rules/output_rule.h"

#include <QString>
#include <QStringList>

// A path that no file has and no other worker gets, for as long as this object lives. Save to it
// and let go.
class OutputName
{
public:
    OutputName() = default;
    OutputName(OutputName &&other) noexcept;
    OutputName &operator=(OutputName &&other) noexcept;
    ~OutputName();

    const QString &Path() const { return m_path; } // empty when there is none

private:
    friend OutputName ClaimOutputPath(const OutputRule &, const QStringList &);
    friend OutputName ClaimNumberedPath(const QString &, const QString &, const QString &);
    explicit OutputName(const QString &path) : m_path(path) {}

    QString m_path;
};

// The next free path after the rule, or one named by the first barcode text that makes a
// file name. No path is longer than the file system allows.
OutputName ClaimOutputPath(const OutputRule &rule, const QStringList &barcodes = {});

// The barcode texts that can name a file, in their order.
QStringList UsableNames(const QStringList &barcodes);

// folder/stem.suffix, or else folder/stem-001.suffix and so on.
OutputName ClaimNumberedPath(const QString &folder, const QString &stem, const QString &suffix);

// Something has that name, be it a broken link.
bool PathIsTaken(const QString &path);

// The file name up to its last dot.
QString FileStem(const QString &path);
