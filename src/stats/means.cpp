// Means and standard deviations of the selected pixels.
#include "qorcv/stats.h"

#include "frame/entry.h"
#include "stats/forms.h"
#include "stats/totals.h"

namespace qor::stats {
namespace {

// Forms means and standard deviations from sums over the selected pixels. `measure` checks the
// arguments and builds an Area; `of` describes what to add by terms, made of a type of total and a
// function such as this one, and `addUp` runs them over the area and returns the number of pixels.
// The totals are read only after that. Float deviations may need a second run.
constexpr auto itself = [](auto at) { return at(0); };

struct Mean
{
    static constexpr bool resultsNeeded = true;
    template<class T, int images>
    static constexpr bool sourceFirst = !isFloat<T>;

    template<class T, int channels>
    static QorResult of(const Area<T, 1, channels, true>& area, double* mean)
    {
        auto sum = term<TotalOf<T, RunningSum<channels>, Sum<T>>>(itself);
        // n is 0 if the mask selects nothing; the mean is then 0, and nothing is divided.
        const int64_t n = addUp<LastGroup::none>(area, sum);
        *mean = n ? sum.total(ofOne) / double(n) : 0;
        return qorResultOk;
    }
};

struct MeanAndDeviation
{
    static constexpr bool resultsNeeded = false;
    template<class T, int images>
    static constexpr bool sourceFirst = !isFloat<T>;

    template<class T, int channels, bool masked>
    static QorResult of(const Area<T, 1, channels, masked>& area, double* meanResult, double* deviationResult)
    {
        constexpr auto lastGroup = !masked && channels == 1 ? LastGroup::ofAll : LastGroup::none;
        using FloatSquares = RowSums<std::conditional_t<masked, Squared, SquaredRestRounded>, channels>;
        auto sum = term<TotalOf<T, RowSums<Added, channels>, Sum<T>>>(itself);
        auto squares = term<TotalOf<T, FloatSquares, Squares<T>>>(itself);
        const int64_t n = addUp<lastGroup>(area, sum, squares);

        double mean = 0, deviation = 0;
        if (n) {
            mean = sum.total(ofOne) / double(n);
            // The mean of the squares less the square of the mean: for 2 and 4 that is 10 - 9, so
            // 1. Rounding can push a tiny difference below 0, where the root would be NaN; hence
            // fabs.
            deviation = std::sqrt(std::fabs(std::fma(-mean, mean, squares.total(ofOne) / double(n))));
        }
        // Little is left of small deviations from a large mean when they are squared together with it.
        if constexpr (isFloat<T>)
            if (deviationResult && mean * 0.05 * mean > deviation * deviation) {
                // The second pass squares distances from the mean instead. With a mean of 100 it
                // is made when the first deviation is below about 22.4, whose square is near 500.
                // Without pixels both values are 0 and the condition fails, so n is not 0 as the
                // divisor below.
                const float centre = float(mean);
                auto apart = term<FloatSquares>([=](auto at) { return at(0) - centre; });
                addUp<lastGroup>(area, apart);
                deviation = std::sqrt(apart.total(ofOne) / double(n));
            }
        if (meanResult) *meanResult = mean;
        if (deviationResult) *deviationResult = deviation;
        return qorResultOk;
    }
};

} // namespace

ENTRY(qoriMean_8u_C1MR, measure<Mean>)
ENTRY(qoriMean_16u_C1MR, measure<Mean>)
ENTRY(qoriMean_32f_C1MR, measure<Mean>)
ENTRY(qoriMean_8u_C3CMR, measure<Mean>)
ENTRY(qoriMean_16u_C3CMR, measure<Mean>)
ENTRY(qoriMean_32f_C3CMR, measure<Mean>)

ENTRY(qoriMean_StdDev_8u_C1R, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_16u_C1R, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_32f_C1R, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_8u_C1MR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_16u_C1MR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_32f_C1MR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_8u_C3CR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_16u_C3CR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_32f_C3CR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_8u_C3CMR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_16u_C3CMR, measure<MeanAndDeviation>)
ENTRY(qoriMean_StdDev_32f_C3CMR, measure<MeanAndDeviation>)

} // namespace qor::stats
