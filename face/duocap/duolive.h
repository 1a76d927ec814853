#pragma once

// What libduolive.so offers to programs that load it and find its functions by name: telling a
// living person from a picture of one with a visible-light and a near-infrared camera.
//
// There is no such check yet. Nobody has pictures of such a camera to learn from or to measure
// with, and a guess would let photographs pass. Every function answers FCD_NO_CAPTURE and leaves
// its arguments alone.

enum DuoLiveError
{
    FCD_BAD_ARGUMENT = -3,
    FCD_NO_CAPTURE = -101,
};

#ifdef __cplusplus
extern "C" {
#endif

int fcd_init_capture(const char *name, int mode, int language);
int fcd_open_camera(void *window1, void *window2, int camera1, int camera2);
int fcd_input_camera_data(int format, const char *data1, int width1, int height1, const char *data2,
                          int width2, int height2);
int fcd_start_capture_picture_m(int imageMode, int seconds, char **picture1, int *size1,
                                char **picture2, int *size2, int *faceData);
int fcd_start_capture_picture_p(int imageMode, int seconds, const char *path1, const char *path2,
                                int *faceData);
int fcd_stop_capture_force(void);
int fcd_close_camera(void);
int fcd_uninit_capture(void);
int fcd_list_camera_device(char *list, int size);

#ifdef __cplusplus
}
#endif
