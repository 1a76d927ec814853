#pragma once

#include <QDialog>

class QComboBox;
class QLineEdit;
class QRadioButton;

// Asks for a new place in a document: before or after its first, its last or any other page. Stays
// open, so that several pages can be moved in a row.
class CMultiPageIdxEditDlg : public QDialog
{
    Q_OBJECT

public:
    explicit CMultiPageIdxEditDlg(QWidget *parent);

    void accept() override { CollectChangePageNoMsg(); } // and stays open

signals:
    void SendChangePageNumMsg(int iPos, int iPageNo); // 0 before, 1 after; page -2 is the last

private slots:
    void CollectChangePageNoMsg();

private:
    void SetupUI();
    void CreateConnect();

    QComboBox *m_pComboBoxPosition = nullptr;
    QRadioButton *m_pRadioFirstPage = nullptr;
    QRadioButton *m_pRadioLastPage = nullptr;
    QRadioButton *m_pRadioPage = nullptr;
    QLineEdit *m_pEditPage = nullptr;
};
