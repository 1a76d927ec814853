#pragma once

#include <QStringList>

// Why a file couldn't be written, for the operator; empty where only the log can help. Takes an
// errno.
QString FailureText(int error);

// The first of these that is no readable picture, for the operator; empty when all are.
QString UnreadablePictureText(const QStringList &files);
