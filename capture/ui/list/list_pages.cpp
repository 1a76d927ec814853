#include "capture/ui/list/image_list_view.h"

#include "capture/base/log.h"

#include <algorithm>

// Which tiles are checked, and in the multi-page list which page each of them is: the checked tiles
// carry 1 to m_iNextPageNumber - 1, each once.

namespace
{

bool IsCheckedPicture(const CGraphicsModule *module)
{
    return module->IsChecked() && !module->IsEmpty();
}

bool IsEarlierPage(const CGraphicsModule *one, const CGraphicsModule *other)
{
    return one->GetPageNumber() < other->GetPageNumber();
}

QStringList FileNames(const QList<CGraphicsModule *> &modules)
{
    QStringList names;
    for (const CGraphicsModule *module : modules)
        names.append(module->GetFileName());
    return names;
}

} // namespace

// ---- Selection

void CImageListView::SelectAll()
{
    for (CGraphicsModule *module : AllModules())
        if (!module->IsChecked() && module->HasFile())
            module->SetChecked(true);
}

void CImageListView::SelectNone()
{
    m_bSelectingNone = true;
    for (CGraphicsModule *module : AllModules())
        if (!module->IsEmpty())
            module->SetChecked(false);
    m_bSelectingNone = false;
    m_iNextPageNumber = 1;
}

QList<CGraphicsModule *> CImageListView::GetAllModule()
{
    QList<CGraphicsModule *> modules = AllModules();
    modules.erase(std::remove_if(modules.begin(), modules.end(),
                                 [](CGraphicsModule *module) { return !IsCheckedPicture(module); }),
                  modules.end());
    return modules;
}

QStringList CImageListView::GetAllFileName()
{
    return FileNames(GetAllModule());
}

QList<CGraphicsModule *> CImageListView::GetAllSelectedModule()
{
    QList<CGraphicsModule *> modules = GetAllModule();
    if (m_bPageNumberVisible)
        std::stable_sort(modules.begin(), modules.end(), IsEarlierPage);
    return modules;
}

QStringList CImageListView::GetAllSelectedFileName()
{
    return FileNames(GetAllSelectedModule());
}

// ---- Page numbers

CGraphicsModule *CImageListView::GetModuleByPageNumber(int iPageNumber)
{
    if (!m_bPageNumberVisible || iPageNumber < 1)
        return nullptr;
    for (CGraphicsModule *module : AllModules())
        if (module->GetPageNumber() == iPageNumber)
            return module;
    return nullptr;
}

void CImageListView::SetModulePageNumer(CGraphicsModule *g)
{
    if (g && !g->IsEmpty())
        g->SetPageNumber(m_iNextPageNumber++);
}

void CImageListView::CancelModulePageNumer(CGraphicsModule *g)
{
    if (!g)
        return;
    const int old = g->GetPageNumber();
    g->SetPageNumber(-1);
    if (m_bSelectingNone || old < 1)
        return;
    for (CGraphicsModule *module : AllModules())
        if (module->GetPageNumber() > old)
            module->SetPageNumber(module->GetPageNumber() - 1);
    --m_iNextPageNumber;
}

// Moves one page before (pos 0) or after (pos 1) another one; the pages between them close up.
void CImageListView::on_changePageNumber(CGraphicsModule *g, QJsonObject jsData)
{
    const auto refuse = [](const QString &why, int line = __builtin_LINE()) {
        LogError(why, "on_changePageNumber", line);
    };
    if (!g)
        return refuse("module is empty when change page number");
    if (jsData.isEmpty())
        return refuse("data is empty when change page number");
    const int current = g->GetPageNumber();
    if (current < 0)
        return refuse(QString("Error page number : %1").arg(current));
    int target = jsData["pageNumber"].toInt(-1);
    int after = jsData["pos"].toInt(-1);
    if (target == -1 || after < 0 || after > 1)
        return refuse(QString("Error args: (%1,%2)").arg(target).arg(after));

    if (target >= m_iNextPageNumber) { // behind the last page
        target = m_iNextPageNumber - 1;
        after = 1;
    }
    if (target == current)
        return;
    if (target <= 0) { // before the first one
        target = 1;
        after = 0;
    }
    const int final = target < current    ? target + after
                      : target == current ? current
                                          : target - 1 + after;
    for (CGraphicsModule *module : AllModules()) {
        const int page = module->GetPageNumber();
        if (page >= final && page < current)
            module->SetPageNumber(page + 1);
        else if (page > current && page <= final)
            module->SetPageNumber(page - 1);
    }
    g->SetPageNumber(final);
    ReSortByPageNumber();
}

// Puts the tiles into the order of their pages, with the unchecked ones behind them as they were.
// Captures still being processed keep their groups, by which their pictures find them.
void CImageListView::ReSortByPageNumber()
{
    if (!m_bCheckVisible)
        return;
    const auto isRegular = [](const GraphicsModuleList &group) {
        return std::none_of(group.modules.begin(), group.modules.end(),
                            [](const CGraphicsModule *module) { return module->IsEmpty(); });
    };
    QList<CGraphicsModule *> pages, others;
    for (const GraphicsModuleList &group : qAsConst(m_groups))
        if (isRegular(group))
            for (CGraphicsModule *module : group.modules)
                (IsCheckedPicture(module) ? pages : others).append(module);
    if (pages.isEmpty())
        return;
    std::stable_sort(pages.begin(), pages.end(), IsEarlierPage);

    const auto first = std::find_if(m_groups.begin(), m_groups.end(), isRegular);
    first->modules = pages + others;
    m_groups.erase(std::remove_if(first + 1, m_groups.end(), isRegular), m_groups.end());
    ArrangeModules();
}
