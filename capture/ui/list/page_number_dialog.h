#pragma once

#include "capture/base/widgets/base_dialog.h"

#include <QJsonObject>

class QComboBox;
class QLineEdit;

// Asks which page a picture should become: before or after the page of that number.
class ZChangePageNumberDialog : public ZBaseDialog
{
    Q_OBJECT

public:
    ZChangePageNumberDialog(int iUiStyle, QWidget *parent);

    void SetCurrentPageNumber(int iPageNumber);
    bool SaveData();                         // false when the input makes no sense
    void GetData(QJsonObject &jsData) const; // "pageNumber", "pos" (0 before, 1 after)

    void accept() override; // only an input that makes sense

private slots:
    void onclick_ok() { accept(); }
    void onclick_cancel() { reject(); }

private:
    void SetupUI();

    QLineEdit *m_pEditPageNumber = nullptr;
    QComboBox *m_pComboBoxPosition = nullptr;
    QJsonObject m_jsData;
};
