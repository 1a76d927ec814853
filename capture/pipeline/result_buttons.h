#pragma once

#include "capture/pipeline/task_records.h"

// The buttons that a tile gets for what was found out about its picture. The interface's thread
// makes them, again with force after a change of language or skin; any thread may take copies.
void MakeResultButtons(bool force);
QJsonObject ResultButton(TaskType type);
