/* Stands in for the liveness check of two cameras. */

#include "stand_ins.h"

#include <unistd.h>

struct LiveStandIn liveStandIn = {0, 0, 3, 0, 0, 0, 0, 0};

int fcd_init_capture(const char *name, int mode, int language)
{
    /* Accepts just the arguments the engine passes, so a changed call shows up as a failed start. */
    return !name && mode == 2 && language == 0 ? liveStandIn.initResult : -1;
}

int fcd_open_camera(void *window1, void *window2, int camera1, int camera2)
{
    return !window1 && !window2 && camera1 == -1 && camera2 == -1 ? 0 : -1;
}

int fcd_input_camera_data(int format, const char *data1, int width1, int height1, const char *data2,
                          int width2, int height2)
{
    /* Reads the last pixels, so that a sanitizer sees pictures that are too short. */
    volatile char last = data1[width1 * height1 * 3 - 1];
    last = data2[width2 * height2 * 3 - 1];
    (void)last;
    /* Takes the width from the first picture and the height from the second, so that one pair of
       fields reflects both. */
    liveStandIn.width = width1;
    liveStandIn.height = height2;
    ++liveStandIn.frames;
    return format == 2 ? liveStandIn.inputResult : -1;
}

int fcd_start_capture_picture_m(int mode, int seconds, char **picture1, int *size1, char **picture2,
                                int *size2, int *faceData)
{
    int i;
    *picture1 = *picture2 = 0;
    *size1 = *size2 = faceData[11] = 0;
    /* Forgets a stop that came before the decision began, which is why CLiveDetect::Stop has to
       repeat its request. */
    liveStandIn.stop = 0;
    /* 100 rounds of 10 ms make a second, so 2 seconds are 200 rounds. A wrong mode skips the loop
       and fails at once. */
    for (i = 0; i < seconds * 100 && mode == 2; ++i) {
        if (liveStandIn.stop)
            return -5;
        /* Tested before the sleep, so frames that are already there decide without delay. */
        if (liveStandIn.frames >= liveStandIn.neededFrames)
            return liveStandIn.decision;
        usleep(10000);
    }
    return -4;
}

int fcd_stop_capture_force(void)
{
    liveStandIn.stop = 1;
    return 0;
}

int fcd_close_camera(void)
{
    return 0;
}

int fcd_uninit_capture(void)
{
    return 0;
}

/* Only looked up. */
void fcd_start_capture_picture_p(void) {}
void fcd_list_camera_device(void) {}
