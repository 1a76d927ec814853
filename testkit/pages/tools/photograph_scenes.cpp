// Saves simulated photographs that are hard to cut, each with a text file that tells what lies
// where: a line "fills-frame" where the whole photograph is a right answer, then a line of corners
// a sheet.

#include "testkit/pages/scenes.h"

#include <opencv2/imgcodecs.hpp>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

using namespace testkit;

namespace
{

void Save(const std::string &stem, const Scene &scene)
{
    cv::imwrite(stem + ".jpg", scene.picture, {cv::IMWRITE_JPEG_QUALITY, 97});
    std::ofstream truth(stem + ".txt");
    if (scene.fillsFrame)
        truth << "fills-frame\n";
    for (const auto &sheet : scene.sheets) {
        for (const cv::Point2f &corner : sheet)
            truth << corner.x << ' ' << corner.y << ' ';
        truth << '\n';
    }
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 5) {
        fprintf(stderr, "usage: photograph-scenes KIND|all FIRST-SEED COUNT FOLDER "
                        "[FOLDER OF PHOTOGRAPHS TO PRINT]\nkinds:");
        for (const std::string &kind : SceneKinds())
            fprintf(stderr, " %s", kind.c_str());
        fprintf(stderr, "\n");
        return 2;
    }
    const PhotoBox photos(argc > 5 ? argv[5] : "");
    const unsigned first = static_cast<unsigned>(atoi(argv[2]));
    const unsigned count = static_cast<unsigned>(atoi(argv[3]));
    std::filesystem::create_directories(argv[4]);
    for (const std::string &kind : SceneKinds()) {
        if (kind != argv[1] && std::string("all") != argv[1])
            continue;
        for (unsigned seed = first; seed < first + count; seed++) {
            char stem[64];
            snprintf(stem, sizeof stem, "/%s-%04u", kind.c_str(), seed);
            Save(argv[4] + std::string(stem), MakeScene(kind, seed, photos));
        }
    }
    return 0;
}
