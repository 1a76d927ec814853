#pragma once

#include "capture/base/rules/merge_order.h"
#include "capture/base/rules/shared_settings.h"

#include <QCoreApplication>

class Captures;
class Configuration;
class ListPanel;
class QWidget;

// Merges the selected pages into one picture or document.
class Merges
{
    Q_DECLARE_TR_FUNCTIONS(Merges)

public:
    Merges(const Configuration &config, ListPanel &lists, Captures &captures, QWidget &window)
        : m_config(config), m_lists(lists), m_captures(captures), m_window(window)
    {
    }

    // Pages still in the making are waited for: the operator sees them in the list already.
    void Merge(MergeKind kind);

    // Gives the rule the settings' way to name merged files, and asks for a name where the operator
    // gives it. False when there is to be no merge: the user knows why then.
    static bool TakeNaming(const MergeSettings &settings, OutputRule &rule, QWidget &window);
    // Such a name without folder and ending; empty when there is to be no merge.
    static QString NewName(const MergeSettings &settings, QWidget &window);

private:
    void MergeFiles(MergeKind kind, const QStringList &files);
    bool CanMerge(const QStringList &files, int iCount); // 0: any number

    const Configuration &m_config;
    ListPanel &m_lists;
    Captures &m_captures;
    QWidget &m_window;
};
