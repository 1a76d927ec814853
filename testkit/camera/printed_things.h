#pragma once

#include <QPainter>
#include <QSizeF>

// Paper and plastic to lay on the desk, drawn from the upper left corner in tenths of a millimetre.
void PaintLetter(QPainter &painter, QSizeF size); // running text under a letterhead
void PaintList(QPainter &painter, QSizeF size);   // a table
void PaintCard(QPainter &painter, QSizeF size);   // a membership card
void PaintSpread(QPainter &painter, QSizeF size); // two facing pages of a book
