#include "capture/ui/preview/text_item.h"

#include <QGraphicsSceneMouseEvent>
#include <QGraphicsTextItem>

namespace
{

constexpr double kMargin = 5; // between the text and its frame, on every side

} // namespace

CTextItem::CTextItem(QGraphicsItem *parent)
    : CHandledItem(parent),
      m_pText(new QGraphicsTextItem(this)),
      m_font("Times New Roman", 36),
      m_strContent(tr("Please enter text content here"))
{
    setFlag(ItemIsFocusable);
    m_pText->setPlainText(m_strContent);
    m_pText->setTextInteractionFlags(Qt::TextEditorInteraction);
    m_pText->setDefaultTextColor(m_textColor);
    m_pText->setFont(m_font);
    SetPosition(m_pText->pos());
    connect(&m_timer, &QTimer::timeout, this, &CTextItem::ReflashRect);
    m_timer.start(50);
}

QSizeF CTextItem::TextSize() const
{
    return m_pText->boundingRect().size();
}

void CTextItem::SetPosition(QPointF ptPos)
{
    m_lastTextSize = TextSize();
    m_width = m_lastTextSize.width() + 2 * kMargin;
    m_height = m_lastTextSize.height() + 2 * kMargin;
    setPos(ptPos - QPointF(kMargin, kMargin));
    m_pText->setPos(kMargin, kMargin);
    CreatePolygon();
    m_bDrawing = false;
    update();
}

// Fits the frame to what has been typed; the text stays where it is.
void CTextItem::ReflashRect()
{
    if (TextSize() == m_lastTextSize) // compares fuzzily
        return;
    SetPosition(pos() + QPointF(kMargin, kMargin));
    CreateCorners();
    SetCornerPositions();
}

void CTextItem::CreateCorners()
{
    RemoveCorners();
    if (m_cornerSize < 0)
        m_cornerSize = TextSize().height() / 5;
    if (m_rotationPointSize < 0)
        m_rotationPointSize = TextSize().height() / 3;
    for (int corner : {CCornerGrabber::TOP_LEFT, CCornerGrabber::TOP_RIGHT,
                       CCornerGrabber::BOTTOM_LEFT, CCornerGrabber::BOTTOM_RIGHT})
        AddCorner(corner, m_cornerSize);
    AddCorner(CCornerGrabber::ROTATION_POINT, m_rotationPointSize);
}

void CTextItem::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    if (m_framePenWidth < 0)
        m_framePenWidth = TextSize().height() / 10;
    PaintFrame(painter, m_frameColor, m_framePenWidth);
}

void CTextItem::mousePressEvent(QGraphicsSceneMouseEvent *event)
{
    if (!isSelected()) {
        CreateCorners();
        SetCornerPositions();
        setSelected(true);
    }
    CHandledItem::mousePressEvent(event);
}

void CTextItem::mouseMoveEvent(QGraphicsSceneMouseEvent *event)
{
    CHandledItem::mouseMoveEvent(event);
    if (m_bDrawing) {
        CreateCorners();
        SetCornerPositions();
    }
}

void CTextItem::ClearFocus()
{
    RemoveCorners();
    setPolygon(QPolygonF());
    m_pText->clearFocus();
    clearFocus();
}

// ---- The text's looks

void CTextItem::SetTextFont(QFont &font)
{
    m_font = font;
    m_pText->setFont(m_font);
}

void CTextItem::SetTextSize(float fTextSize)
{
    m_font.setPointSizeF(fTextSize);
    m_pText->setFont(m_font);
}

void CTextItem::SetTextFontFamily(QString &strFontFamilyName)
{
    m_font.setFamily(strFontFamilyName);
    m_pText->setFont(m_font);
}

void CTextItem::SetTextUnderline(bool bEnderline)
{
    m_font.setUnderline(bEnderline);
    m_pText->setFont(m_font);
}

void CTextItem::SetTextItalic(bool bItalic)
{
    m_font.setStyle(bItalic ? QFont::StyleItalic : QFont::StyleNormal);
    m_pText->setFont(m_font);
}

void CTextItem::SetTextBold(bool bBold)
{
    m_font.setWeight(bBold ? QFont::Bold : QFont::Normal);
    m_pText->setFont(m_font);
}

void CTextItem::SetTextColor(QColor &color)
{
    m_textColor = color;
    m_pText->setDefaultTextColor(color);
}

void CTextItem::SetTextContent(QString &strTextContent)
{
    m_strContent = strTextContent;
    m_pText->setPlainText(strTextContent);
}
