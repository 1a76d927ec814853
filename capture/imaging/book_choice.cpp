/*
 * Picks one line for each side of a book so that the lines suit one shape of it together, not each
 * on its own. The best change of the shape is first worked out of the sum of squares, which leaves
 * a square form in the lines alone. The search splits that form into costs of single lines and of
 * pairs, so that a combination is priced by adding up table entries.
 */
#include "capture/imaging/book_choice.h"

#include <opencv2/core.hpp>

namespace pagecam
{

namespace
{

constexpr int numbers = 3; // that tell a line

// How far the outline of a book stays away from given lines at best, squared and summed over all
// places: a square form of the numbers of all lines, and of 1.
cv::Mat1d MeasureMisfit(const BookFit &fit, const std::vector<SideChoice> &sides, double stiffness)
{
    // Two sides give 7 rows and columns: 0 to 2, 3 to 5, and 6 for the 1.
    const int count = numbers * static_cast<int>(sides.size()) + 1;
    BookFit::Normal normal = BookFit::Normal::zeros();
    BookShape::Parts usual = BookShape::Parts::zeros();
    fit.ExpectUsualShape(stiffness, normal, usual);
    cv::Mat1d misfit = cv::Mat1d::zeros(count, count), change;
    cv::Mat1d pulls = cv::Mat1d::zeros(BookShape::Count, count);
    cv::Mat(usual).copyTo(pulls.col(count - 1));
    int at = 0;
    for (const SideChoice &side : sides) {
        const cv::Range own(at, at + numbers);
        at += numbers;
        for (size_t i = 0; i < side.places.size(); i++) {
            const double way = side.ways[i];
            // Weights of first, last and bulge: a quarter of the way along they are 0.75, 0.25 and
            // 0.75; halfway the bulge counts in full.
            const cv::Matx<double, 1, numbers> offset(1 - way, way, 4 * way * (1 - way));
            const BookShape::Parts slope = fit.SlopeOf(side.places[i]);
            normal += slope * slope.t();
            pulls.colRange(own) += cv::Mat(slope * offset);
            // Fills only the side's own block. Sides come to depend on each other through the
            // shape they share, in the subtraction at the end.
            misfit(own, own) += cv::Mat(offset.t() * offset);
        }
    }
    cv::solve(cv::Mat(normal), pulls, change, cv::DECOMP_CHOLESKY);
    // What is left once the shape has given way as well as it can. A part that is the same for all
    // lines may be missing, as only differences count.
    return misfit - pulls.t() * change;
}

// Tries all ways to take one line for each side.
class Search
{
public:
    Search(const std::vector<SideChoice> &sides, const cv::Mat1d &misfit)
        : m_now(sides.size()), m_pairs(sides.size())
    {
        const auto partOf = [](size_t side) {
            const int first = numbers * static_cast<int>(side);
            return cv::Range(first, first + numbers);
        };
        std::vector<cv::Mat1d> lines;
        for (size_t k = 0; k < sides.size(); k++) {
            cv::Mat1d own, speaks;
            for (const SideLine &line : sides[k].lines) {
                own.push_back(cv::Mat1d({1, numbers}, {line.first, line.last, line.bulge}));
                speaks.push_back(line.speaks);
            }
            const cv::Mat1d alone = own * misfit(partOf(k), partOf(k)) * own.t();
            const cv::Mat1d usual =
                own * misfit(partOf(k), cv::Range(misfit.cols - 1, misfit.cols));
            // Doubled because the symmetric form holds the product with 1 twice; the pairs below
            // are doubled likewise.
            m_costs.push_back(weight * (alone.diag() + 2 * usual) - speaks);
            for (size_t l = 0; l < k; l++)
                m_pairs[k].push_back(2 * weight * own * misfit(partOf(k), partOf(l)) *
                                     lines[l].t());
            lines.push_back(own);
        }
        Try(0, 0);
    }

    const std::vector<int> &Best() const { return m_best; }

private:
    // Ten places that are 5 pixels off make 250, which outweighs 1 of what speaks for a line.
    static constexpr double weight = 0.004; // of a pixel at one place, compared with what speaks

    void Try(size_t side, double cost)
    {
        if (side == m_now.size()) {
            // Costs can be negative, so an empty best, not a lowest of 0, marks the first
            // combination. Of equals, the earlier stays.
            if (m_best.empty() || cost < m_lowest) {
                m_lowest = cost;
                m_best = m_now;
            }
            return;
        }
        for (int line = 0; line < m_costs[side].rows; line++) {
            double sum = cost + m_costs[side](line);
            for (size_t other = 0; other < side; other++)
                sum += m_pairs[side][other](line, m_now[other]);
            m_now[side] = line;
            Try(side + 1, sum);
        }
    }

    std::vector<int> m_now, m_best;
    double m_lowest = 0;
    std::vector<cv::Mat1d> m_costs;              // of each side's lines
    std::vector<std::vector<cv::Mat1d>> m_pairs; // and together with the lines of earlier sides
};

} // namespace

// Each side needs at least one line, and a way for each place. The result keeps the order of the
// sides.
std::vector<SideLine> ChooseTogether(const BookFit &fit, const std::vector<SideChoice> &sides,
                                     double stiffness)
{
    const Search search(sides, MeasureMisfit(fit, sides, stiffness));
    std::vector<SideLine> chosen;
    for (size_t k = 0; k < sides.size(); k++)
        chosen.push_back(sides[k].lines[static_cast<size_t>(search.Best()[k])]);
    return chosen;
}

} // namespace pagecam
