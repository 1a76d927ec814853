#pragma once

#include "capture/ui/preview/handled_item.h"

#include <QColor>
#include <QFont>
#include <QTimer>

// A framed line of text on the live picture that the operator types, moves and turns. The preview
// scene owns it.
class CTextItem : public CHandledItem
{
    Q_OBJECT

public:
    explicit CTextItem(QGraphicsItem *parent = nullptr);

    QFont GetTextFont() const { return m_font; }
    float GetTextSize() const { return float(m_font.pointSizeF()); }
    QString GetTextFontFamily() const { return m_font.family(); }
    bool IsTextUnderling() const { return m_font.underline(); }
    bool IsTextItalic() const { return m_font.style() != QFont::StyleNormal; }
    bool IsTextBold() const { return m_font.weight() > 57; }
    QColor GetTextColor() const { return m_textColor; }
    QString GetTextContent() const { return m_strContent; } // as set, not as typed since
    double GetRotation() const { return rotation(); }
    QPointF GetPosition() const { return pos(); }
    double GetRectPenWidth() const { return m_framePenWidth; }
    QColor GetRectColor() const { return m_frameColor; }
    double GetConnersSize() const { return m_cornerSize; }
    QColor GetConnersColor() const { return m_cornerColor; }
    double GetRotationPtSize() const { return m_rotationPointSize; }
    QColor GetRotationPtColor() const { return m_rotationPointColor; }

    void CreateCorners() override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

public slots:
    void SetTextFont(QFont &font);
    void SetTextSize(float fTextSize);
    void SetTextFontFamily(QString &strFontFamilyName);
    void SetTextUnderline(bool bEnderline);
    void SetTextItalic(bool bItalic);
    void SetTextBold(bool bBold);
    void SetTextColor(QColor &color);
    void SetTextContent(QString &strTextContent);
    void SetRectPenWidth(double qWidth) { m_framePenWidth = qWidth; }
    void SetRectColor(QColor color) { m_frameColor = color; }
    void SetConnersSize(double qSize) { m_cornerSize = qSize; }
    void SetConnersColor(QColor color) { m_cornerColor = color; }
    void SetRotationPtSize(double qSize) { m_rotationPointSize = qSize; }
    void SetRotationPtColot(QColor color) { m_rotationPointColor = color; }
    void SetPosition(QPointF ptPos); // of the text's top left corner; the frame fits itself to it
    void ClearFocus();

protected:
    void mousePressEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseMoveEvent(QGraphicsSceneMouseEvent *event) override;

private slots:
    void ReflashRect();

private:
    QSizeF TextSize() const;

    double m_framePenWidth = -1; // negative: made from the text's height when first needed
    QColor m_frameColor = Qt::lightGray;
    double m_cornerSize = -1;
    QColor m_cornerColor = Qt::blue;
    double m_rotationPointSize = -1;
    QColor m_rotationPointColor = Qt::green;
    QGraphicsTextItem *m_pText;
    QColor m_textColor = Qt::black;
    QFont m_font;
    QString m_strContent;
    QSizeF m_lastTextSize{-1, -1};
    QTimer m_timer;
};
