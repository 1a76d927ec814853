// Tells how well the built-in cascades find faces: cascade-trial [PICTURES-WITHOUT-FACES...]
//
// For each set of views: faces found in a group photograph, boxes without a face there and in the
// given folders, and how many of the group's heads are still found when drawn as turned.

#include "face/detect/panscan/panscan.h"
#include "face/detect/testpictures/group_photograph.h"
#include "face/detect/testpictures/turned_head.h"
#include "face/models/cascades/tools/train/portraits.h"

#include <cstdio>

namespace
{

using Search = decltype(&FaceDetectFrontal);

std::vector<cv::Rect> Find(Search search, const cv::Mat &picture, int minSize)
{
    std::vector<cv::Rect> faces;
    search(faces, picture, 1.1f, 3, minSize, 0, 1, 0, 0);
    return faces;
}

bool IsFoundTurned(Search search, const cv::Rect &face, int degrees)
{
    const cv::Mat background(160, 160, CV_8U, cv::Scalar(170));
    const Portrait portrait = {testpictures::GroupPhotograph(), (face.tl() + face.br()) / 2,
                               static_cast<float>(face.width)};
    HeadView view;
    view.yaw = degrees * CV_PI / 180;
    view.size = 2;
    for (const cv::Rect &box : Find(search, DrawTurnedHead(portrait, view, background, 1.5), 50))
        if (testpictures::Overlap(box, {40, 40, 80, 80}) > 0.4)
            return true;
    return false;
}

void Try(const char *name, Search search, const std::vector<cv::Mat> &pictures)
{
    const testpictures::Score group =
        testpictures::CompareWithGroup(Find(search, testpictures::GroupPhotograph(), 20));
    size_t others = 0;
    for (const cv::Mat &picture : pictures)
        others += Find(search, picture, 40).size();
    std::printf("%-30s group: %d found, %d others; %zu pictures without faces: %zu boxes\n", name,
                group.found, group.others, pictures.size(), others);
    std::printf("  found when turned by");
    for (int degrees = 0; degrees <= 90; degrees += 15) {
        int found = 0;
        for (const cv::Rect &face : testpictures::FacesOfGroup())
            found += IsFoundTurned(search, face, degrees);
        std::printf("  %d: %d", degrees, found);
    }
    std::printf(" of %zu\n", testpictures::FacesOfGroup().size());
}

} // namespace

int main(int argc, char **argv)
{
    const std::vector<cv::Mat> pictures = ReadPictures({argv + 1, argv + argc}, 1 << 15);
    Try("FaceDetectFrontal", FaceDetectFrontal, pictures);
    Try("FaceDetectMultiview", FaceDetectMultiview, pictures);
    Try("FaceDetectMultiviewReinforce", FaceDetectMultiviewReinforce, pictures);
    return 0;
}
