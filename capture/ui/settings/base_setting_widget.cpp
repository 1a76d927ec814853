#include "capture/ui/settings/base_setting_widget.h"

#include <QComboBox>

ZBaseSettingWidget::ZBaseSettingWidget(QWidget *parent) : QWidget(parent) {}

ZBaseSettingWidget::~ZBaseSettingWidget() = default;

void ZBaseSettingWidget::TakeIndex(int &value, const QComboBox *box)
{
    if (box->currentIndex() >= 0)
        value = box->currentIndex();
}
