// Rows filtered along themselves by exact sums of 3, 5 and 9 taps.

#include "frame/sums.h"
#include "border/border.h"

#include "support/bench.h"

// N fixes the number of taps at compile time; 0 leaves it to the argument taps. The closure
// returns nothing, so there is no status to check, and building the rows and the taps is part of
// every timed run.
template<class T, int N>
static void measureRows(const std::string& pixels, int taps)
{
    bench::measure<T, int16_t>("exact sums " + pixels + ", " + std::to_string(taps) + " taps", [=](auto src, auto dst) {
        using namespace qor;
        // The first five add up to 16, which the factor 0.0625 below brings back to 1; all nine
        // add up to 24.
        constexpr int16_t weights[] = {1, 4, 6, 4, 1, 2, 3, 2, 1};
        // Taps on each side of the middle one: 9 / 2 gives 4.
        const ptrdiff_t reach = taps / 2, width = src.size.width;
        T patch[24];
        const WindowRows<T, 1> rows{{src.data, src.step, width, src.size.height},
                                    Border(qoriEdgeReplicate).columns,
                                    nullptr,
                                    reach,
                                    reach,
                                    patch};
        auto sum = [=, k = exactTaps<T, N>(weights, taps)](auto x) {
            return 0.0625f * exactSum(0, N ? N : taps, k, x);
        };
        for (int y = 0; y < src.size.height; ++y) RowOfSums(rows, y, dst.row(y))(0, width, sum);
    });
}

void bench::cases()
{
    measureRows<uint8_t, 3>("8u to 16s", 3);
    measureRows<uint8_t, 5>("8u to 16s", 5);
    measureRows<uint8_t, 0>("8u to 16s", 9);
    measureRows<int16_t, 3>("16s", 3);
    measureRows<int16_t, 5>("16s", 5);
    measureRows<int16_t, 0>("16s", 9);
}
