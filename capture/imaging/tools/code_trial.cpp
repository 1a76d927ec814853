// Photographs simulated sheets with several codes each, cuts them out as the application does and
// counts the codes that are read. Lay libZXingBarcode.so beside this program to try both readers.

#include "capture/imaging/codes/recognize_barcode.h"
#include "capture/imaging/pages/page_search.h"
#include "testkit/codes/draw_codes.h"
#include "testkit/pages/dice.h"
#include "testkit/pages/photograph.h"
#include "testkit/pages/print.h"

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>

using testkit::Dice;

namespace
{

struct PrintedCode
{
    std::string symbology, text;
    cv::Mat picture;
};

std::string Digits(Dice &dice, int count)
{
    std::string digits;
    for (int i = 0; i < count; i++)
        digits += static_cast<char>('0' + dice.Count(0, 9));
    return digits;
}

PrintedCode MakeCode(Dice &dice, int size)
{
    const std::vector<std::string> symbologies{"EAN-13",  "EAN-13", "QR-Code", "QR-Code",
                                               "Code128", "Code39", "ITF"};
    PrintedCode code{dice.Pick(symbologies), {}, {}};
    if (code.symbology == "EAN-13") {
        code.text = Digits(dice, 11);
        code.text.insert(0, std::to_string(dice.Count(1, 9)));
        int sum = 0;
        for (int i = 0; i < 12; i++)
            sum += (code.text[i] - '0') * (i % 2 ? 3 : 1);
        code.text += static_cast<char>('0' + (10 - sum % 10) % 10);
        code.picture = DrawEan13(code.text, size, 100);
    } else if (code.symbology == "QR-Code") {
        code.text = "https://example.org/" + Digits(dice, 8);
        code.picture = DrawQrCode(code.text, size + 1);
    } else {
        code.text = code.symbology == "ITF" ? Digits(dice, 14) : "DOC" + Digits(dice, 7);
        code.picture = DrawLinearCode(code.symbology, code.text, size, 90);
    }
    return code;
}

// In rows at the top of the sheet, as many as fit.
std::vector<PrintedCode> PrintCodes(cv::Mat &sheet, int count, int size, Dice &dice)
{
    std::vector<PrintedCode> codes;
    cv::Point at(100, 100);
    int rowHeight = 0;
    while (static_cast<int>(codes.size()) < count) {
        PrintedCode code = MakeCode(dice, size);
        if (at.x + code.picture.cols > sheet.cols - 60) {
            at = {100, at.y + rowHeight + 20};
            rowHeight = 0;
        }
        cv::cvtColor(code.picture, code.picture, cv::COLOR_GRAY2BGR);
        code.picture.copyTo(sheet(cv::Rect(at, code.picture.size())));
        at.x += code.picture.cols + 30;
        rowHeight = std::max(rowHeight, code.picture.rows);
        codes.push_back(code);
    }
    return codes;
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 5) {
        fprintf(stderr, "usage: code-trial FIRST-SEED SHEETS CODES-ON-EACH PIXELS-PER-BAR "
                        "[FOLDER FOR SHEETS WITH UNREAD CODES]\n");
        return 2;
    }
    const int first = atoi(argv[1]);
    std::map<std::string, std::pair<int, int>> counts;
    int wrong = 0;
    for (int seed = first; seed < first + atoi(argv[2]); seed++) {
        Dice dice(static_cast<unsigned>(seed));
        testkit::PrintOrder order;
        order.seed = dice.Seed();
        cv::Mat sheet = testkit::PrintPage(order).picture;
        const std::vector<PrintedCode> codes =
            PrintCodes(sheet, atoi(argv[3]), atoi(argv[4]), dice);
        testkit::View view;
        view.seed = dice.Seed();
        view.turn = dice.Between(-8, 8);
        view.tilt = dice.Between(0, 4);
        view.filling = dice.Between(0.85, 0.95);
        const cv::Mat photograph = testkit::TakePhotograph(sheet, view).picture;
        cv::Mat page;
        if (!PageSearch::Cut(photograph, page, 0))
            page = photograph; // as a capture would keep it
        std::vector<std::string> read;
        CRecognizeBarcode().Recognize(read, page, false);
        bool isComplete = true;
        for (const PrintedCode &code : codes) {
            const bool wasRead = std::find(read.begin(), read.end(), code.text) != read.end();
            counts[code.symbology].first += wasRead;
            counts[code.symbology].second++;
            isComplete = isComplete && wasRead;
        }
        for (size_t i = 1; i < read.size(); i += 2) {
            if (std::any_of(codes.begin(), codes.end(),
                            [&](const PrintedCode &code) { return code.text == read[i]; }))
                continue;
            printf("sheet %d: nobody printed %s %s\n", seed, read[i - 1].c_str(), read[i].c_str());
            wrong++;
        }
        if (!isComplete && argc > 5)
            cv::imwrite(std::string(argv[5]) + "/" + std::to_string(seed) + ".png", page);
    }
    int read = 0, all = 0;
    for (const auto &[symbology, count] : counts) {
        printf("%-8s %d of %d\n", symbology.c_str(), count.first, count.second);
        read += count.first;
        all += count.second;
    }
    printf("read %d of %d codes; %d texts that nobody printed\n", read, all, wrong);
    return 0;
}
