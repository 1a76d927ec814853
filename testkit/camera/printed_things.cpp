#include "testkit/camera/printed_things.h"

#include <QLinearGradient>
#include <QPainterPath>
#include <QStringList>
#include <algorithm>

namespace
{

const QColor kPaper(246, 244, 238);
const QColor kInk(38, 38, 42);

const char kLetter[] =
    "Dear neighbours,\n\n"
    "the orchard behind the old mill has carried more apples this year than any of us can "
    "remember. Before the first frost we would like to bring them in together, and everybody who "
    "has two hands and a basket is welcome.\n\n"
    "We meet on Saturday at nine by the lower gate. Ladders, crates and a handcart are there; "
    "gloves and a warm jacket are worth bringing. The press runs from eleven o'clock on, so that "
    "nobody goes home without a bottle of fresh juice. Children may help to sort the windfalls, "
    "which go to the stable on the other side of the brook.\n\n"
    "Whoever can't come but would like some apples, please leave a crate with your name on it "
    "beside the shed until Friday evening. We fill it with what the day brings: russets, a few "
    "pippins, and the big green ones that keep until March.\n\n"
    "If it rains we begin one hour later. If it pours we drink tea and try again a week after "
    "that.";

const char kChapter[] =
    "The ferry left at six, as it had done every morning since the bridge was closed, and the "
    "ferryman counted his passengers twice. There were four of them and a goat. Nobody spoke "
    "before the middle of the river, where the mist was thinnest and the far bank came out of it "
    "like a drawing that somebody was still working on.\n\n"
    "\"You can see the tower today,\" said the woman with the basket. It was true. Behind the "
    "poplars it stood a little crooked, as if it listened to something on the ground, and the "
    "first light lay on its copper roof.\n\n"
    "The boy had never been on the other side. He held the letter inside his coat with one hand "
    "and the rail with the other, and he tried to look like a person who crosses rivers every "
    "day. The goat was not deceived. It looked at him for a long time, and then, with great "
    "care, it began to eat the end of his scarf.\n\n"
    "When the keel touched the gravel the ferryman held out his hand, not for the fare but to "
    "help them down, one after the other, and he called each of them by name.";

void WriteText(QPainter &painter, QRectF where, int size, const QString &text,
               int alignment = Qt::AlignLeft, bool bold = false, const char *family = "serif")
{
    QFont font(family);
    font.setPixelSize(size);
    font.setBold(bold);
    font.setHintingPreference(QFont::PreferNoHinting);
    painter.setFont(font);
    painter.drawText(where, alignment | Qt::TextWordWrap, text);
}

void PaintPaper(QPainter &painter, QSizeF size)
{
    painter.fillRect(QRectF({}, size), kPaper);
    painter.setPen(kInk);
}

void PaintApple(QPainter &painter, QPointF center, double radius)
{
    painter.save();
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(176, 48, 40));
    painter.drawEllipse(center - QPointF(radius * 0.35, 0), radius * 0.75, radius * 0.9);
    painter.drawEllipse(center + QPointF(radius * 0.35, 0), radius * 0.75, radius * 0.9);
    painter.setBrush(QColor(70, 120, 50));
    painter.translate(center + QPointF(radius * 0.35, -radius * 1.1));
    painter.rotate(-28);
    painter.drawEllipse(QPointF(), radius * 0.45, radius * 0.2);
    painter.restore();
}

} // namespace

void PaintLetter(QPainter &painter, QSizeF size)
{
    PaintPaper(painter, size);
    const double margin = 230, width = size.width() - 2 * margin;
    PaintApple(painter, {margin + 70, 270}, 75);
    WriteText(painter, {margin + 190, 190, width, 100}, 68, "The Orchard Society", Qt::AlignLeft,
              true);
    WriteText(painter, {margin + 190, 278, width, 60}, 36, "Mill Lane 4, by the lower gate");
    painter.fillRect(QRectF(margin, 390, width, 5), QColor(176, 48, 40));
    WriteText(painter, {margin, 450, width, 60}, 38, "12 October", Qt::AlignRight);
    WriteText(painter, {margin, 600, width, 70}, 46, "Apple harvest", Qt::AlignLeft, true);
    WriteText(painter, {margin, 730, width, 1700}, 40, kLetter);
    WriteText(painter, {margin, 1790, width, 60}, 40, "With kind regards");
    painter.setPen(QPen(QColor(30, 50, 130), 7, Qt::SolidLine, Qt::RoundCap));
    QPainterPath signature({margin + 10, 1990});
    signature.cubicTo(margin + 90, 1810, margin + 130, 2070, margin + 170, 1940);
    signature.cubicTo(margin + 200, 1860, margin + 240, 2030, margin + 290, 1950);
    signature.cubicTo(margin + 350, 1870, margin + 380, 2020, margin + 560, 1930);
    painter.drawPath(signature);
}

void PaintList(QPainter &painter, QSizeF size)
{
    PaintPaper(painter, size);
    const double margin = 230, width = size.width() - 2 * margin, rowHeight = 96;
    const char *const rows[][4] = {
        {"Tree", "Sort", "Crates", "Keeps until"},
        {"1", "Russet", "14", "February"},
        {"2", "Pippin", "9", "December"},
        {"3", "Green giant", "22", "March"},
        {"4", "Russet", "11", "February"},
        {"5", "Summer red", "3", "October"},
        {"6", "Quince", "5", "November"},
        {"7", "Pippin", "12", "December"},
        {"8", "Green giant", "17", "March"},
        {"9", "Pear, early", "6", "October"},
        {"10", "Pear, late", "8", "January"},
        {"11", "Medlar", "2", "December"},
        {"12", "Russet", "13", "February"},
        {"13", "Walnut", "4", "Summer"},
        {"", "Together", "126", ""},
    };
    const double columns[] = {0, 240, 900, 1180};
    WriteText(painter, {margin, 230, width, 90}, 64, "Harvest list", Qt::AlignLeft, true);
    double y = 420;
    for (const auto &row : rows) {
        const bool strong = &row == &rows[0] || &row == std::end(rows) - 1;
        if (strong)
            painter.fillRect(QRectF(margin, y, width, rowHeight), QColor(214, 224, 208));
        for (int i = 0; i < 4; ++i)
            WriteText(painter, {margin + columns[i] + 20, y + 24, 640, rowHeight}, 40, row[i],
                      Qt::AlignLeft, strong);
        painter.setPen(QPen(kInk, 3));
        painter.drawRect(QRectF(margin, y, width, rowHeight));
        y += rowHeight;
    }
    WriteText(painter, {margin, y + 80, width, 400}, 40,
              "Crates hold twenty litres each. Trees 5 and 9 were picked in August.");
}

void PaintCard(QPainter &painter, QSizeF size)
{
    QLinearGradient colours(0, 0, size.width(), size.height());
    colours.setColorAt(0, QColor(226, 236, 244));
    colours.setColorAt(1, QColor(168, 198, 220));
    painter.setPen(Qt::NoPen);
    painter.setBrush(colours);
    painter.drawRoundedRect(QRectF({}, size), 32, 32);
    painter.setBrush(QColor(36, 78, 116));
    painter.drawRoundedRect(QRectF(40, 36, size.width() - 80, 70), 12, 12);
    painter.setPen(Qt::white);
    WriteText(painter, {64, 46, 700, 50}, 42, "ORCHARD SOCIETY", Qt::AlignLeft, true, "sans-serif");

    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(240, 242, 244));
    painter.drawRect(QRectF(50, 140, 230, 300));
    painter.setClipRect(QRectF(50, 140, 230, 300));
    painter.setBrush(QColor(120, 136, 150));
    painter.drawEllipse(QPointF(165, 250), 58, 70);
    painter.drawEllipse(QPointF(165, 450), 105, 110);
    painter.setClipping(false);

    const char *const fields[][2] = {
        {"Name", "Nora Appleby"}, {"Member", "0042 7718"}, {"Valid until", "31.12.2031"}};
    double y = 140;
    for (const auto &field : fields) {
        painter.setPen(QColor(70, 92, 112));
        WriteText(painter, {320, y, 500, 30}, 22, field[0], Qt::AlignLeft, false, "sans-serif");
        painter.setPen(kInk);
        WriteText(painter, {320, y + 28, 500, 50}, 38, field[1], Qt::AlignLeft, true, "sans-serif");
        y += 100;
    }
    WriteText(painter, {50, 470, 780, 40}, 30, "ORCH<<APPLEBY<<NORA<<<<00427718<<<311231",
              Qt::AlignLeft, false, "monospace");
}

void PaintSpread(QPainter &painter, QSizeF size)
{
    PaintPaper(painter, size);
    const double page = size.width() / 2, margin = 230, width = page - 2 * margin;
    const QString story = kChapter;
    QStringList paragraphs = story.split("\n\n");
    std::reverse(paragraphs.begin(), paragraphs.end());
    const QString sequel = paragraphs.join("\n\n"); // the pages must not look alike
    for (int side = 0; side < 2; ++side) {
        const double x = side * page + margin;
        WriteText(painter, {x, 150, width, 50}, 36, side == 0 ? "The Ferry" : "Chapter Three",
                  side == 0 ? Qt::AlignLeft : Qt::AlignRight);
        WriteText(painter, {x, 290, width, 2100}, 54, side == 0 ? story : sequel, Qt::AlignJustify);
        WriteText(painter, {x, 2400, width, 50}, 36, side == 0 ? "42" : "43", Qt::AlignHCenter);
    }
}
