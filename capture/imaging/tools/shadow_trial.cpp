// Photographs simulated letters under a lamp's shadow, cleans them as the application does and lets
// a text recognition program read them. With a folder: saves what it had to read.

#include "capture/imaging/cleaning/image_process.h"
#include "capture/imaging/pages/page_search.h"
#include "testkit/pages/in_threads.h"
#include "testkit/pages/photograph.h"
#include "testkit/pages/print.h"
#include "testkit/pages/reader.h"
#include "testkit/pages/scenes.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

using namespace testkit;

namespace
{

double ErrorsUnderShadow(unsigned seed, double rim, const std::string &folder)
{
    Dice dice(seed);
    PrintOrder order;
    order.seed = dice.Seed();
    const Print print = PrintPage(order);
    View view;
    view.seed = dice.Seed();
    view.turn = 90 + dice.Between(-6, 6);
    view.filling = dice.Between(0.88, 0.95);
    view.deskTone = dice.Count(40, 130);
    cv::Mat scene = MakeDesk(view);
    LaySheet(scene, print.picture, PlaceSheet(print.picture.size(), view), 0);
    CastLampShadow(scene, dice.Between(0.35, 0.65), rim, dice);
    Expose(scene, view);
    const cv::Mat photograph = CompressAndDecode(scene, view.jpegQuality);

    cv::Mat page, clean;
    if (!PageSearch::CutStraight(photograph, page, 0))
        return 1;
    cv::rotate(page, page, cv::ROTATE_90_COUNTERCLOCKWISE);
    CImageProcess().GrayStretchEx(page, clean, 200, 255, 90, ePageDocument);
    const double errors = CharacterErrors(print.lines, ReadText(clean, order.language));
    if (!folder.empty())
        cv::imwrite(folder + "/" + std::to_string(seed) + "-" + std::to_string(int(rim)) + ".jpg",
                    clean);
    return errors;
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 3) {
        fprintf(stderr, "usage: shadow-trial FIRST-SEED COUNT [FOLDER]\n");
        return 2;
    }
    const unsigned first = static_cast<unsigned>(atoi(argv[1]));
    const unsigned count = static_cast<unsigned>(atoi(argv[2]));
    cv::setNumThreads(1);
    for (const double rim : {3.0, 30.0, 250.0}) {
        std::vector<double> errors(count);
        testkit::InThreads(count, [&](unsigned at) {
            errors[at] = ErrorsUnderShadow(first + at, rim, argc > 3 ? argv[3] : "");
        });
        double sum = 0;
        printf("rim of %3.0f pixels:", rim);
        for (const double error : errors) {
            printf(" %.1f", error * 100);
            sum += error;
        }
        printf(" %% of characters wrong, %.2f %% on average\n", sum / count * 100);
    }
    return 0;
}
