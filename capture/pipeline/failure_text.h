#pragma once

#include <QString>

// Why a file couldn't be written, for the operator; empty where only the log can help. Takes an
// errno.
QString FailureText(int error);
