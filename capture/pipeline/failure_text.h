#pragma once

#include <QStringList>

// Why a file couldn't be written, for the operator; empty where only the log can help. Takes an
// errno.
QString FailureText(int error);

// The first of these of which only a part is left, for the operator; empty when all are whole.
QString CutOffPictureText(const QStringList &files);

// The first of these that is no readable picture, for the operator; empty when all are.
QString UnreadablePictureText(const QStringList &files);
