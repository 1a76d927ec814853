#include "capture/pipeline/barcode_texts.h"

#include "capture/imaging/codes/recognize_barcode.h"
#include "common/east_asian_text.h"

#include <QTextCodec>

QString DecodeBarcodeText(const std::string &bytes)
{
    const int size = static_cast<int>(bytes.size());
    QTextCodec::ConverterState state;
    const QString text = QTextCodec::codecForName("UTF-8")->toUnicode(bytes.data(), size, &state);
    const bool complete = state.invalidChars == 0 && state.remainingChars == 0;
    const QTextCodec *codec = QTextCodec::codecForName(GuessCharacterSet(bytes));
    return complete || !codec ? text : codec->toUnicode(bytes.data(), size);
}

QStringList ReadBarcodeTexts(cv::Mat picture, bool blackAndWhite)
{
    std::vector<std::string> found; // symbology name, text, symbology name, text, ...
    CRecognizeBarcode().Recognize(found, picture, blackAndWhite);
    QStringList texts;
    for (size_t i = 1; i < found.size(); i += 2)
        texts.append(DecodeBarcodeText(found[i]));
    return texts;
}
