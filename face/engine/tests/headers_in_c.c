// Programs in C load these libraries, too. That this file compiles is the test.

#include "face/cnn/embedder/yv_extractor.h"
#include "face/duocap/duolive.h"
#include "face/engine/facematch.h"

int facesInC(void)
{
    return FR_SAME_PERSON_LIKENESS > 0;
}
