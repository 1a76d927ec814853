/* Stands in for the face recognition engine. */

#include "stand_ins.h"

#include <stdio.h>
#include <string.h>

struct FaceStandIn faceStandIn = {0, 16, 0, "", 0, 0, 0};

int FRInitAL(void)
{
    return faceStandIn.initResult;
}

int FRUnInitAL(void)
{
    ++faceStandIn.releases;
    return 0;
}

int GetFeatureLength(void)
{
    return faceStandIn.featureLength;
}

int GetFeaturesFromFile(unsigned char *jpeg, int size, unsigned char *feature)
{
    if (size < 2 || jpeg[0] != 0xFF || jpeg[1] != 0xD8)
        return -1;
    memset(feature, 7, (size_t)faceStandIn.featureLength);
    return faceStandIn.featureResult;
}

int GetFeatureSimilarity(unsigned char *feature1, unsigned char *feature2, float *score)
{
    if (memcmp(feature1, feature2, (size_t)faceStandIn.featureLength) != 0)
        return -2;
    *score = faceStandIn.score;
    return 0;
}

int FRDetection(unsigned char *jpeg, int size, unsigned char *reply, int replySize)
{
    if (size < 2 || jpeg[0] != 0xFF || jpeg[1] != 0xD8)
        return -1;
    snprintf((char *)reply, (size_t)replySize, "%s", faceStandIn.reply);
    return faceStandIn.detectionResult;
}

/* Only looked up. */
void GetSimilarity(void) {}
void GetFeaturesFromFileWithRect(void) {}
void FRSetDetectionPara(void) {}
void FRSetDetectionType(void) {}
