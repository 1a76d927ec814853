#include "capture/pipeline/result_buttons.h"

#include "capture/base/style.h"

#include <QCoreApplication>
#include <QReadWriteLock>

namespace
{

struct ButtonTemplates
{
    QReadWriteLock lock;
    QJsonObject barcode, ocr;
};

ButtonTemplates &Templates()
{
    static ButtonTemplates templates;
    return templates;
}

QJsonObject MakeTemplate(const char *icon, const QString &tooltip)
{
    return {{"icon", SkinPicture(icon)},
            {"iconHover", SkinPicture(QString(icon) + "_hover")},
            {"tooltip", tooltip},
            {"width", 24},
            {"height", 24}};
}

} // namespace

void MakeResultButtons(bool force)
{
    ButtonTemplates &templates = Templates();
    QWriteLocker lock(&templates.lock);
    if (!templates.barcode.isEmpty() && !force)
        return;
    templates.barcode =
        MakeTemplate("mini_barcode",
                     QCoreApplication::translate("ResultButton", "Barcode, click to view result"));
    templates.ocr =
        MakeTemplate("mini_ocr_wait", QCoreApplication::translate("ResultButton", "OCR waitting"));
}

QJsonObject ResultButton(TaskType type)
{
    ButtonTemplates &templates = Templates();
    QReadLocker lock(&templates.lock);
    if (type == TASK_BARCODE)
        return templates.barcode;
    return type == TASK_OCR ? templates.ocr : QJsonObject();
}
