// Norms of an image, of the difference of two, and of that difference against the second image.
#include "qorcv/stats.h"

#include "frame/entry.h"
#include "stats/forms.h"
#include "stats/totals.h"

namespace qor::stats {
namespace {

// Computes highest, sum and root-of-squares norms under a mask, for one image, for the difference
// of two, or for that difference relative to the second. L1, L2 and Inf say how to total and how
// to finish; Norm and RelativeNorm say which values to feed. `measure` builds the Area and calls
// `of`, which makes terms with normTerm, runs them with addUp and then passes the outcome to the
// kind's `end`. Differences come from `apart`: signed for floats, but for integers already the
// distance, as 3 and 10 give 7.
template<class T, class V>
V apart(V a, V b)
{
    if constexpr (isFloat<T>) return a - b;
    else return saturatedDifference(a, b) | saturatedDifference(b, a);
}

struct L1
{
    template<class T, int channels, bool relative>
    using Total = TotalOf<T, RowSums<Added, channels>, Sum<T>>;
    // The total needs values without a sign, so normTerm takes magnitudes of floats: -3 and 4 add
    // up to 7, not 1.
    static constexpr bool ofMagnitudes = true;
    static double end(double sum) { return sum; }
};
struct L2
{
    // SquaredApart is taken only for one channel in Norm; three channels and RelativeNorm use
    // Squared.
    template<int channels, bool relative>
    using Rule = std::conditional_t<channels == 1 && !relative, SquaredApart, Squared>;
    template<class T, int channels, bool relative>
    using Total = TotalOf<T, RowSums<Rule<channels, relative>, channels>, Squares<T>>;
    // Squaring drops the sign, so taking magnitudes first would be wasted work.
    static constexpr bool ofMagnitudes = false;
    // Taken once, at the end: 3 and 4 total 25 and give 5.
    static double end(double sum) { return std::sqrt(sum); }
};
struct Inf
{
    template<class T, int channels, bool relative>
    using Total = TotalOf<T, HighestFloat<channels>, Highest<T>>;
    static constexpr bool ofMagnitudes = true;
    static double end(double highest) { return highest; }
};

// The area is unnamed because only its type counts: T and the channels are deduced from it, so
// callers name just the kind and `relative`.
template<class Kind, bool relative, class T, int images, int channels, class Value>
auto normTerm(const Area<T, images, channels, true>&, const Value& value)
{
    return term<typename Kind::template Total<T, channels, relative>>([=](auto at) {
        // Only floats can be negative here: integer pixels are unsigned, and `apart` gives integer
        // distances.
        if constexpr (isFloat<T> && Kind::ofMagnitudes) return magnitude(value(at));
        else return value(at);
    });
}

template<class Kind, int channels>
constexpr auto lastGroupOfNorm = channels == 1 && Kind::ofMagnitudes ? LastGroup::ofFour : LastGroup::none;

// The norm of an image, or of the difference of two.
template<class Kind>
struct Norm
{
    static constexpr bool resultsNeeded = true;
    template<class T, int images>
    static constexpr bool sourceFirst = images == 1;

    template<class T, int images, int channels>
    static QorResult of(const Area<T, images, channels, true>& area, double* norm)
    {
        auto sum = normTerm<Kind, false>(area, [](auto at) {
            if constexpr (images == 1) return at(0);
            else return apart<T>(at(0), at(1));
        });
        // The sum can be read only after this. A mask that selects nothing is not reported as
        // such: the code is qorResultOk either way.
        addUp<lastGroupOfNorm<Kind, channels>>(area, sum);
        *norm = Kind::end(sum.total(ofOne));
        return qorResultOk;
    }
};

// The norm of a difference against that of the second image.
template<class Kind>
struct RelativeNorm
{
    static constexpr bool resultsNeeded = true;
    template<class T, int images>
    static constexpr bool sourceFirst = false;

    template<class T, int channels>
    static QorResult of(const Area<T, 2, channels, true>& area, double* norm)
    {
        auto differences = normTerm<Kind, true>(area, [](auto at) { return apart<T>(at(0), at(1)); });
        auto references = normTerm<Kind, true>(area, [](auto at) { return at(1); });
        // One pass feeds both terms, so difference and reference cover the same pixels.
        addUp<lastGroupOfNorm<Kind, channels>>(area, differences, references);
        const double error = differences.total(ofDifference), size = references.total(ofReference);
        // For L2 the root is taken from the quotient of the squares: 36 / 144 gives 0.5, the same
        // as 6 / 12. A NaN size is unequal to 0 and takes this way, too.
        if (size != 0) {
            *norm = Kind::end(error / size);
            return qorResultOk;
        }
        // Takes the place of a division by 0: no difference gives a NaN with its sign turned, a
        // positive one infinity. The value is written although the code reports a zero reference,
        // so the caller gets both.
        constexpr double infinity = std::numeric_limits<double>::infinity();
        *norm = error == 0 ? -std::numeric_limits<double>::quiet_NaN() : error > 0 ? infinity : -infinity;
        return qorResultZeroReference;
    }
};

} // namespace

// Norm serves these and the NormDiff entries: the overload of `measure`, with one source or with
// two, sets the number of images, on which `of` branches.
ENTRY(qoriNorm_Inf_8u_C1MR, measure<Norm<Inf>>)
ENTRY(qoriNorm_Inf_16u_C1MR, measure<Norm<Inf>>)
ENTRY(qoriNorm_Inf_32f_C1MR, measure<Norm<Inf>>)
ENTRY(qoriNorm_Inf_8u_C3CMR, measure<Norm<Inf>>)
ENTRY(qoriNorm_Inf_16u_C3CMR, measure<Norm<Inf>>)
ENTRY(qoriNorm_Inf_32f_C3CMR, measure<Norm<Inf>>)
ENTRY(qoriNorm_L1_8u_C1MR, measure<Norm<L1>>)
ENTRY(qoriNorm_L1_16u_C1MR, measure<Norm<L1>>)
ENTRY(qoriNorm_L1_32f_C1MR, measure<Norm<L1>>)
ENTRY(qoriNorm_L1_8u_C3CMR, measure<Norm<L1>>)
ENTRY(qoriNorm_L1_16u_C3CMR, measure<Norm<L1>>)
ENTRY(qoriNorm_L1_32f_C3CMR, measure<Norm<L1>>)
ENTRY(qoriNorm_L2_8u_C1MR, measure<Norm<L2>>)
ENTRY(qoriNorm_L2_16u_C1MR, measure<Norm<L2>>)
ENTRY(qoriNorm_L2_32f_C1MR, measure<Norm<L2>>)
ENTRY(qoriNorm_L2_8u_C3CMR, measure<Norm<L2>>)
ENTRY(qoriNorm_L2_16u_C3CMR, measure<Norm<L2>>)
ENTRY(qoriNorm_L2_32f_C3CMR, measure<Norm<L2>>)

ENTRY(qoriNormDiff_Inf_8u_C1MR, measure<Norm<Inf>>)
ENTRY(qoriNormDiff_Inf_16u_C1MR, measure<Norm<Inf>>)
ENTRY(qoriNormDiff_Inf_32f_C1MR, measure<Norm<Inf>>)
ENTRY(qoriNormDiff_Inf_8u_C3CMR, measure<Norm<Inf>>)
ENTRY(qoriNormDiff_Inf_16u_C3CMR, measure<Norm<Inf>>)
ENTRY(qoriNormDiff_Inf_32f_C3CMR, measure<Norm<Inf>>)
ENTRY(qoriNormDiff_L1_8u_C1MR, measure<Norm<L1>>)
ENTRY(qoriNormDiff_L1_16u_C1MR, measure<Norm<L1>>)
ENTRY(qoriNormDiff_L1_32f_C1MR, measure<Norm<L1>>)
ENTRY(qoriNormDiff_L1_8u_C3CMR, measure<Norm<L1>>)
ENTRY(qoriNormDiff_L1_16u_C3CMR, measure<Norm<L1>>)
ENTRY(qoriNormDiff_L1_32f_C3CMR, measure<Norm<L1>>)
ENTRY(qoriNormDiff_L2_8u_C1MR, measure<Norm<L2>>)
ENTRY(qoriNormDiff_L2_16u_C1MR, measure<Norm<L2>>)
ENTRY(qoriNormDiff_L2_32f_C1MR, measure<Norm<L2>>)
ENTRY(qoriNormDiff_L2_8u_C3CMR, measure<Norm<L2>>)
ENTRY(qoriNormDiff_L2_16u_C3CMR, measure<Norm<L2>>)
ENTRY(qoriNormDiff_L2_32f_C3CMR, measure<Norm<L2>>)

ENTRY(qoriNormRel_Inf_8u_C1MR, measure<RelativeNorm<Inf>>)
ENTRY(qoriNormRel_Inf_16u_C1MR, measure<RelativeNorm<Inf>>)
ENTRY(qoriNormRel_Inf_32f_C1MR, measure<RelativeNorm<Inf>>)
ENTRY(qoriNormRel_Inf_8u_C3CMR, measure<RelativeNorm<Inf>>)
ENTRY(qoriNormRel_Inf_16u_C3CMR, measure<RelativeNorm<Inf>>)
ENTRY(qoriNormRel_Inf_32f_C3CMR, measure<RelativeNorm<Inf>>)
ENTRY(qoriNormRel_L1_8u_C1MR, measure<RelativeNorm<L1>>)
ENTRY(qoriNormRel_L1_16u_C1MR, measure<RelativeNorm<L1>>)
ENTRY(qoriNormRel_L1_32f_C1MR, measure<RelativeNorm<L1>>)
ENTRY(qoriNormRel_L1_8u_C3CMR, measure<RelativeNorm<L1>>)
ENTRY(qoriNormRel_L1_16u_C3CMR, measure<RelativeNorm<L1>>)
ENTRY(qoriNormRel_L1_32f_C3CMR, measure<RelativeNorm<L1>>)
ENTRY(qoriNormRel_L2_8u_C1MR, measure<RelativeNorm<L2>>)
ENTRY(qoriNormRel_L2_16u_C1MR, measure<RelativeNorm<L2>>)
ENTRY(qoriNormRel_L2_32f_C1MR, measure<RelativeNorm<L2>>)
ENTRY(qoriNormRel_L2_8u_C3CMR, measure<RelativeNorm<L2>>)
ENTRY(qoriNormRel_L2_16u_C3CMR, measure<RelativeNorm<L2>>)
ENTRY(qoriNormRel_L2_32f_C3CMR, measure<RelativeNorm<L2>>)

} // namespace qor::stats
