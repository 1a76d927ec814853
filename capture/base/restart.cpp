#include "capture/base/restart.h"

#include <QCoreApplication>

int RebootApplication()
{
    QCoreApplication::exit(kRestartCode);
    return -1;
}
