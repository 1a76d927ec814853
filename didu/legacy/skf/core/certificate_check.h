#pragma once

#include "didu/shared/skf_records.h"

// Whether an application has containers, and all can be opened up to the first with a certificate.
bool IN_CheckCert(HAPPLICATION application);
