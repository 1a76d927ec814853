#include "face/duocap/duolive.h"

int fcd_init_capture(const char *, int, int)
{
    return FCD_NO_CAPTURE;
}

int fcd_open_camera(void *, void *, int, int)
{
    return FCD_NO_CAPTURE;
}

int fcd_input_camera_data(int, const char *, int, int, const char *, int, int)
{
    return FCD_NO_CAPTURE;
}

int fcd_start_capture_picture_m(int, int, char **, int *, char **, int *, int *)
{
    return FCD_NO_CAPTURE;
}

int fcd_start_capture_picture_p(int, int, const char *, const char *, int *)
{
    return FCD_NO_CAPTURE;
}

int fcd_stop_capture_force()
{
    return FCD_NO_CAPTURE;
}

int fcd_close_camera()
{
    return FCD_NO_CAPTURE;
}

int fcd_uninit_capture()
{
    return FCD_NO_CAPTURE;
}

int fcd_list_camera_device(char *, int)
{
    return FCD_NO_CAPTURE;
}
