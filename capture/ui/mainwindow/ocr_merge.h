#pragma once

#include <QJsonObject>
#include <QList>
#include <QObject>
#include <QPointer>
#include <QTimer>
#include <memory>

class Captures;
class CGraphicsModule;
class Configuration;
class ListPanel;
class ZOCRThreadManager;

// Has the texts of pictures recognised, and merges what came of several pages into one document.
class OcrMerge : public QObject
{
    Q_OBJECT

public:
    OcrMerge(const Configuration &config, ListPanel &lists, Captures &captures, QWidget &window);
    ~OcrMerge() override; // what waits for the engine is dropped

    void Recognize(CGraphicsModule *pModule); // a new request for a picture in a list
    void RecognizeSelected();
    bool Recognize(int iType, const QList<CGraphicsModule *> &modules);
    void Merge(int iType); // the selected pages: 0 Word, 1 PDF with text

public slots:
    void AddTask(CGraphicsModule *pModule, QJsonObject jsTask);
    void Finish(QJsonObject jsTask);
    void CheckPages(); // have all been recognised?

signals:
    void Message(QString strText, bool bIsLast); // of this merge

private:
    void Recognize(CGraphicsModule *pModule, const QJsonObject &setting);
    bool Recognize(int iType, const QList<CGraphicsModule *> &modules, const QJsonObject &setting);
    bool AddOCRMergeTask(int iType);
    QString FinishMerge(const QJsonObject &jsTask);
    void EnablePages(bool bEnable);

    const Configuration &m_config;
    ListPanel &m_lists;
    Captures &m_captures;
    QWidget &m_window;
    std::unique_ptr<ZOCRThreadManager> m_workers;

    QList<QPointer<CGraphicsModule>> m_pages; // being merged
    int m_iType = 0;
    QPointer<CGraphicsModule> m_pResult;
    QTimer m_timer;
};
