// Passes along rows and down columns, against the plain sum of each output.

#include <cfenv>
#include <functional>
#include <span>
#include <vector>

#include <qorcv.h>

#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

using namespace kit;

namespace {

// Ties one library function and its buffer size query to the types they work on, so that one test
// body serves many of them. Taps have the type of the source, except that 8-bit sources take
// 16-bit taps.
template<class S, class D, int count, auto run, auto size>
struct Pass
{
    using Src = S;
    using Dst = D;
    using Tap = std::conditional_t<std::is_same_v<S, uint8_t>, int16_t, S>;
    static constexpr int channels = count;
    static inline const auto filter = run; // were it constexpr, GCC 16 would warn of its calls
    static constexpr auto bufferSize = size;
};

// The taps and samples of one output. Every step of these sums is a float, rounded by itself.
struct Window
{
    // Index i pairs a tap with the sample under it, so both vectors need the same length.
    std::vector<float> k, x;
    float f; // one over the divisor

    int taps() const { return int(k.size()); }

    // The first product is rounded by itself and the others are fused onto it in the order given.
    // So {1, 0, 2} means fma(k[2], x[2], fma(k[0], x[0], k[1] * x[1])), which can differ in the
    // last bit from {0, 1, 2}.
    float fused(std::initializer_list<int> order) const
    {
        const int first = *order.begin();
        float sum = k[first] * x[first];
        for (const int i : std::span(order).subspan(1)) sum = std::fma(k[i], x[i], sum);
        return sum;
    }
    float upwards() const { return rest(k[0] * x[0], 1, true); }
    // Goes on from `sum` with the taps from `from` to the last, and gives `sum` back when none are
    // left. Without `fuse` a product is rounded before it is added, one rounding more per tap.
    float rest(float sum, int from, bool fuse) const
    {
        for (int i = from; i < taps(); ++i) sum = fuse ? std::fma(k[i], x[i], sum) : sum + k[i] * x[i];
        return sum;
    }
    // Whole numbers, rounded once.
    float exact(int from, int to) const
    {
        // The product of two signed 16-bit numbers is at most 2^30 in magnitude, so the 53 bits of
        // a double hold the sum of 2^23 of them without loss. The one rounding is the conversion
        // to float.
        double sum = 0;
        for (int i = from; i < to; ++i) sum += double(k[i]) * x[i];
        return float(sum);
    }
    float exact() const { return exact(0, taps()); }
    // Tap 0 stands alone, then come groups of three, each summed from its highest tap down before
    // it joins the total. Six taps give tap 0, the group {3, 2, 1}, then 4 and 5 fused one at a
    // time.
    float threes() const
    {
        float sum = k[0] * x[0];
        int i = 1;
        for (; i + 3 <= taps(); i += 3) sum += fused({i + 2, i + 1, i});
        return rest(sum, i, true);
    }
    // A group is taken only while more than six taps remain, so the last one to six are added
    // singly. Twelve taps are one group and six single ones; thirteen are two groups and one
    // single.
    float sixes(bool fuse) const
    {
        float sum = 0;
        int i = 0;
        for (; taps() - i > 6; i += 6) sum += fused({i + 5, i + 4, i + 3, i + 2, i + 1, i});
        return rest(sum, i, fuse);
    }
    // Tap i goes to sum i % count, as in a vector register. The sums are folded to eight, to four
    // and to one, and the taps beyond the last full round follow singly. With 20 taps and 16
    // lanes, taps 0 and 8 meet in the first fold and taps 16 to 19 come last. `count` must be a
    // multiple of 8, since eight sums are read at once.
    float lanes(int count, bool fuseGroups, bool fuseRest) const
    {
        const int whole = taps() / count * count;
        if (whole == 0) return rest(0, 0, fuseRest);
        std::vector<float> sums(count);
        for (int i = 0; i < whole; ++i) {
            float& sum = sums[i % count];
            sum = fuseGroups ? std::fma(k[i], x[i], sum) : sum + k[i] * x[i];
        }
        float eight[8], four[4];
        for (int i = 0; i < 8; ++i) {
            eight[i] = sums[i];
            for (int j = i + 8; j < count; j += 8) eight[i] += sums[j];
        }
        for (int i = 0; i < 4; ++i) four[i] = eight[i] + eight[i + 4];
        return rest((four[0] + four[2]) + (four[1] + four[3]), whole, fuseRest);
    }
    // Three and five taps, one output at a time.
    float single() const
    {
        // Three taps take the divisor into the sum: the product of tap 0 is scaled on its own and
        // the other two by the last fma. Five taps are scaled once at the end. Other lengths must
        // not come here, because the code below reads index 4.
        if (taps() == 3) return std::fma(std::fma(x[1], k[1], k[2] * x[2]), f, (x[0] * f) * k[0]);
        const float a = std::fma(x[1], k[1], k[2] * x[2]), b = std::fma(x[0], k[0], k[3] * x[3]);
        return f * std::fma(x[4], k[4], a + b);
    }
};

// An output along a row before it is rounded. `j` counts from the first window that lies within the row.
template<class Src, int channels>
float rowValue(const Window& w, const Window& t, int width, int j)
{
    // `count` is the number of windows that lie wholly within the row, zero when the kernel is
    // longer than the row. A negative `j`, or one from `count` on, has samples from the border.
    const int taps = w.taps(), count = std::max(0, width - taps + 1);
    const bool inside = j >= 0 && j < count;
    const float f = w.f;
    // Tells whether window `j` falls into the whole blocks of `size`, after `behind` windows are
    // held back. With 16 windows, blocks of 8 cover all of them, but with one held back only the
    // first 8, as 15 / 8 * 8 = 8. So `behind` = 1 leaves at least one window for the code after
    // the blocks.
    auto inBlocks = [&](int size, int behind = 0) { return inside && j < (count - behind) / size * size; };

    if constexpr (std::is_same_v<Src, uint8_t>) {
        // In short rows the place does not matter: the sum is exact, rounded to float once and
        // then scaled. The limit is 255 pixels for one channel and 512 for three.
        if (width <= (channels == 1 ? 255 : 512)) return f * w.exact();
    }
    if constexpr (std::is_same_v<Src, uint8_t> && channels == 1) {
        // Here the first four taps are rounded together and the fifth by itself, which differs
        // from one exact sum once they pass the 24 bits of a float.
        if (taps == 5 && inBlocks(16)) return f * (w.exact(0, 4) + w.exact(4, 5));
        if (taps == 3 || taps == 5 || !inside || count < 16 || inBlocks(16)) return f * w.exact();
        // Windows after the last block of 16 keep a whole-number sum that passes through float at
        // each tap. Above 2^24 it loses its low bits every time, not just once at the end.
        int sum = 0;
        for (int i = 0; i < taps; ++i) sum = int(std::nearbyint(float(sum) + w.k[i] * w.x[i]));
        return f * float(sum);
    } else if constexpr (std::is_same_v<Src, int16_t> && channels == 1) {
        // With 9 pixels there are 7 windows: 0 to 3 form a block and take the middle tap first, 4
        // to 6 are computed singly. Beyond 16 pixels the windows within the row are summed
        // exactly.
        if (taps == 3)
            return !inside       ? w.single()
                   : width > 16  ? f * w.exact()
                   : inBlocks(4) ? f * w.fused({1, 0, 2})
                                 : w.single();
        if (taps == 5) {
            // `p` holds the products with the plain taps, to be scaled at the end, and `q` those
            // with taps that already contain the divisor. Results from `q` must therefore not be
            // multiplied by `f` again.
            float total = 0, p[5], q[5];
            for (int i = 0; i < 5; ++i) {
                total += std::abs(w.k[i]);
                p[i] = w.k[i] * w.x[i];
                q[i] = t.k[i] * w.x[i];
            }
            if (width >= 256) {
                if (!inside) return f * std::fma(w.k[4], w.x[4], (p[0] + p[2]) + (p[1] + p[3]));
                return inBlocks(16) ? f * (w.exact(0, 4) + w.exact(4, 5)) : w.single();
            }
            if (!inside) return w.single();
            // Samples reach 32768 in magnitude, so below this limit the sum stays within 65534 *
            // 32768, less than 2^31, and fits 32 bits.
            if (total < 65535) return f * w.exact();
            // Counts the windows from the start of the group of four that holds `j`. With 21
            // windows the group at 12 still has 9 ahead of it and goes on below, while the one at
            // 16 has 5 and ends here.
            if (count - j / 4 * 4 < 8) return (q[2] + q[3]) + ((q[0] + q[1]) + q[4]);
            if (w.k[0] != w.k[4] || w.k[1] != w.k[3]) return ((q[0] + q[3]) + q[4]) + (q[1] + q[2]);
            // Symmetric taps allow the two samples that share a tap to be added before the
            // multiplication, which saves products and rounds differently from the line above.
            return (w.x[0] + w.x[4]) * t.k[4] + ((w.x[1] + w.x[3]) * t.k[3] + q[2]);
        }
        if (inBlocks(16)) {
            // Groups of four are exact inside and rounded as they join the sum. The bound uses
            // taps - 1, so one to four taps are left to go singly: 8 taps give one group and four
            // singles, 9 give two groups and one.
            float sum = 0;
            int i = 0;
            for (; i < (taps - 1) / 4 * 4; i += 4) sum += w.exact(i, i + 4);
            for (; i < taps; ++i) sum += w.exact(i, i + 1);
            return f * sum;
        }
        // Of 19 windows the first 16 were handled above, 16 and 17 form a pair and 18 is left
        // over. Windows on the border go the same way as the leftover one.
        return f * (inBlocks(2) ? w.lanes(8, true, true) : w.lanes(16, true, false));
    } else if constexpr (std::is_same_v<Src, uint16_t> && channels == 1) {
        if (taps == 3) return inBlocks(4) ? f * w.fused({1, 0, 2}) : w.single();
        if (taps == 5) return inBlocks(4) ? f * w.fused({4, 3, 2, 1, 0}) : w.single();
        // The blocks hold one window back, so 16 windows put only 0 to 7 in the first form and 8
        // to 15 in the second.
        return f * (inBlocks(8, 1) ? w.sixes(true) : w.lanes(16, true, false));
    } else if constexpr (std::is_same_v<Src, uint16_t>) {
        // The block is 4 windows in rows below 256 pixels and 8 from there on. Blocks start at the
        // middle tap, while leftovers and border windows run from the last tap down.
        if (taps == 3) return f * (inBlocks(width < 256 ? 4 : 8, 1) ? w.fused({1, 0, 2}) : w.fused({2, 1, 0}));
        if (taps == 5) return f * (inBlocks(8, 1) ? w.fused({1, 0, 2, 3, 4}) : w.fused({4, 3, 2, 1, 0}));
        return f * (inBlocks(8, 1) ? w.threes() : w.lanes(8, true, true));
    } else if constexpr (std::is_same_v<Src, float> && channels == 1) {
        // Floats have no divisor, so `f` is 1 and is left out in both float branches. With three
        // or five taps the order is the same at every place of the row.
        if (taps == 3) return w.fused({1, 0, 2});
        if (taps == 5) return w.fused({1, 0, 2, 3, 4});
        if (!inside || width <= 32 || width <= taps) return w.lanes(16, true, false);
        if (inBlocks(8, 1)) return w.sixes(false);
        // Windows after the blocks take three taps at a time: the third product is rounded and
        // added, then the fused pair of the other two. Seven taps go 2, {1, 0}, 5, {4, 3}, and 6
        // is left for the end.
        float sum = 0;
        int i = 0;
        for (; taps - i > 3; i += 3) {
            sum += w.k[i + 2] * w.x[i + 2];
            sum += w.fused({i + 1, i});
        }
        return w.rest(sum, i, false);
    } else if constexpr (std::is_same_v<Src, float>) {
        if (taps == 3) return inBlocks(8, 1) ? w.fused({1, 0, 2}) : w.fused({2, 1, 0});
        if (taps == 5) return inBlocks(8, 1) ? w.fused({1, 0, 2, 3, 4}) : w.fused({4, 3, 2, 1, 0});
        if (inBlocks(8, 1)) return w.threes();
        if (taps < 8) return w.rest(0, 0, true);
        // Eight taps fill four lanes, each with a fused pair four apart: lane 0 gains taps 4 and
        // 0, lane 1 taps 5 and 1. What is left after the last full eight is fused on singly.
        float lanes[4] = {};
        for (int i = 0; i < taps / 8 * 8; i += 8)
            for (int l = i; l < i + 4; ++l) lanes[l - i] += w.fused({l + 4, l});
        return w.rest((lanes[0] + lanes[2]) + (lanes[1] + lanes[3]), taps / 8 * 8, true);
    } else {
        // Three taps get one more block of 4 if at least five windows remain after the blocks of
        // 8. With 15 windows the blocks end at 8, seven remain, and so windows 8 to 11 are treated
        // like those before them.
        const bool fourMore = taps == 3 && inside && j < (count - 1) / 8 * 8 + 4 && count - (count - 1) / 8 * 8 >= 5;
        // The blocks use taps already scaled by the divisor, the places after them plain taps and
        // a scaling at the end. The two can land on different sides of a half, as the known rows
        // further down show.
        if (inBlocks(8, 1) || fourMore) return taps == 3 || taps == 5 ? t.upwards() : t.threes();
        if (taps == 3) return f * w.fused({1, 0, 2});
        if (taps == 5) return f * w.fused({1, 0, 2, 3, 4});
        return f * w.lanes(std::is_same_v<Src, uint8_t> ? 32 : 8, false, false);
    }
}

// A value down a column, at place x of the n values of row y.
template<class Dst>
float columnValue(const Window& w, const Window& t, int n, int x, int y)
{
    // Blocks are counted in values, not pixels, so with three channels the end of a block may fall
    // inside a pixel. There is no border here, because the caller supplies a row for each tap.
    const int taps = w.taps();
    const float f = w.f;
    if constexpr (std::is_same_v<Dst, int16_t>) {
        const int tail = n % 16;
        if (x < n - tail) return t.upwards();
        if (taps == 5) return w.single();
        if (taps != 3) return f * w.lanes(16, false, false);
        // With n = 21 and small taps, the last five values are computed like the blocks. With
        // larger taps, values 16 to 19 take the middle tap first and value 20 is computed singly.
        if (std::abs(w.k[0]) + std::abs(w.k[1]) + std::abs(w.k[2]) < 65535 && n >= 16 && tail >= 5) return t.upwards();
        return x < n / 4 * 4 ? f * w.fused({1, 0, 2}) : w.single();
    } else if constexpr (std::is_same_v<Dst, uint16_t>) {
        if (taps == 3) return x < n / 4 * 4 ? f * w.upwards() : w.single();
        if (taps == 5) return x < n / 8 * 8 ? f * w.upwards() : w.single();
        // Longer kernels have three zones. With n = 29, values 0 to 15 are fused, 16 to 23 round
        // each product before adding it, and 24 to 28 use the eight partial sums below.
        if (x < n / 16 * 16) return f * w.upwards();
        if (x < n / 8 * 8) return f * w.rest(0, 0, false);
        float p[8] = {};
        for (int i = 0; i < taps / 8 * 8; ++i) p[i % 8] = std::fma(w.k[i], w.x[i], p[i % 8]);
        float sum = ((p[0] + p[1]) + (p[2] + p[3])) + ((p[4] + p[5]) + (p[6] + p[7]));
        // The taps beyond the last full eight are added from the end: 13 taps finish with 12, 11,
        // 10, 9 and 8.
        for (int i = taps - 1; i >= taps / 8 * 8; --i) sum = std::fma(w.k[i], w.x[i], sum);
        return f * sum;
    } else if constexpr (std::is_same_v<Dst, float>) {
        if (taps == 3) return w.fused({1, 0, 2});
        if (taps == 5) return w.fused({4, 3, 2, 1, 0});
        // Leftover values of a row have each product rounded before it is added, unlike those in
        // blocks of 16.
        return x < n / 16 * 16 ? w.upwards() : w.rest(w.k[0] * w.x[0], 1, false);
    } else {
        const bool isSigned = std::is_signed_v<Dst>;
        // The top row of a three-tap filter has blocks of 4, the rows below it blocks of 8. For n
        // = 12 the last four values are thus inside a block in row 0 and outside in row 1.
        const int block = taps == 3 && y == 0 ? 4 : taps == 3 || taps == 5 ? 8 : 16;
        const bool inBlocks = x < n / block * block;
        if (isSigned && !inBlocks) return f * w.rest(0, 0, false);
        if (taps == 3 && (isSigned || n <= 256)) {
            // Equal outer taps let their samples be added first, but only in blocks and not in the
            // top row. Elsewhere the same taps are fused from the middle one.
            const bool symmetric = inBlocks && y > 0 && w.k[0] == w.k[2];
            return symmetric ? std::fma(t.k[1], w.x[1], (w.x[0] + w.x[2]) * t.k[0]) : t.fused({1, 0, 2});
        }
        return isSigned && taps == 5 ? t.fused({4, 3, 2, 1, 0}) : t.upwards();
    }
}

// Rounds in the current mode, by default with halves to the even neighbour, so 2.5 becomes 2 and
// 3.5 becomes 4. The clamp has to come before the cast, since converting a float outside the range
// of the type is undefined.
template<class Dst>
Dst rounded(float value)
{
    if constexpr (std::is_same_v<Dst, float>) return value;
    else
        return Dst(
            std::clamp<float>(std::nearbyint(value), std::numeric_limits<Dst>::min(), std::numeric_limits<Dst>::max()));
}

// Runs one row pass with a work buffer of just the size the library asks for. The destination is
// passed as a list of row pointers, one for each row of `dst`, and the status goes back to the
// caller.
template<class P>
QorResult filterRows(const TestImage<typename P::Src>& src, const TestImage<typename P::Dst>& dst,
                     const std::vector<typename P::Tap>& taps, int anchor, QoriBorderWord border,
                     const typename P::Src* value, int divisor)
{
    int size = 0;
    EXPECT_EQ(P::bufferSize(src.size(), int(taps.size()), &size), 0);
    const WorkBuffer buffer(size, WorkBuffer::atPage);
    std::vector<typename P::Dst*> rows;
    for (int y = 0; y < dst.height; ++y) rows.push_back(dst.row(y));
    // One channel takes the border value itself, three take a pointer. copy_n returns the end of
    // what it copied, so going back by the channels gives the start of `dst`, where the value then
    // lies.
    const auto borderValue = [&] {
        if constexpr (P::channels == 1) return *value;
        else if constexpr (!std::is_same_v<typename P::Src, typename P::Dst>) return value;
        else return std::copy_n(value, P::channels, dst.data()) - P::channels; // it is overwritten
    }();
    // The pack holds the divisor for integer passes and is empty for floats, whose functions have
    // no such parameter.
    auto filter = [&](auto... divisor) {
        const Traps traps;
        return P::filter(src.data(), src.step(), rows.data(), src.size(), taps.data(), int(taps.size()), anchor, border,
                         borderValue, divisor..., buffer.data());
    };
    if constexpr (std::is_same_v<typename P::Src, float>) return filter();
    else return filter(divisor);
}

// The pointers lead into `image`, which must outlive the list.
template<class T>
std::vector<const T*> rowsOf(const TestImage<T>& image)
{
    std::vector<const T*> rows;
    for (int y = 0; y < image.height; ++y) rows.push_back(image.row(y));
    return rows;
}

// `rows` must hold dst.height + taps - 1 pointers, because output row y reads the rows from y to y
// + taps - 1.
template<class P>
QorResult filterColumns(const std::vector<const typename P::Src*>& rows, const TestImage<typename P::Dst>& dst,
                        const std::vector<typename P::Tap>& taps, int divisor)
{
    int size = 0;
    EXPECT_EQ(P::bufferSize(dst.size(), int(taps.size()), &size), 0);
    const WorkBuffer buffer(size, WorkBuffer::atPage);
    auto filter = [&](auto... divisor) {
        const Traps traps;
        return P::filter(rows.data(), dst.data(), dst.step(), dst.size(), taps.data(), int(taps.size()), divisor...,
                         buffer.data());
    };
    if constexpr (std::is_same_v<typename P::Src, float>) return filter();
    else return filter(divisor);
}

// Taps, a divisor and samples whose sums show the order of their additions: small ones that often end halfway between
// two results, or large ones that no float holds exactly.
template<class P>
struct Weights
{
    std::vector<typename P::Tap> taps;
    int divisor = 1;
    bool small;
    Window plain, scaled; // of one output; the scaled taps are over the divisor

    // Draws the taps, then a divisor that suits them. In one case of three the second half mirrors
    // the first: with five taps, 3 copies 1 and 4 copies 0. That reaches the branches for
    // symmetric kernels, which random taps would hardly ever do.
    Weights(int count, Random& random) : taps(count), small(random.value(0, 1))
    {
        using Tap = typename P::Tap;
        using Limits = std::numeric_limits<Tap>;
        const bool symmetric = random.value(0, 2) == 0;
        double total = 0;
        for (int i = 0; i < count; ++i) {
            if constexpr (std::is_same_v<Tap, float>) taps[i] = random.value<Tap>(-1, 1);
            else if (small) taps[i] = random.value<Tap>(std::is_signed_v<Tap> ? -9 : 0, 9);
            else taps[i] = random.value<Tap>(Limits::min(), Limits::max());
            if (symmetric && i >= count / 2) taps[i] = taps[count - 1 - i];
            total += std::abs(double(taps[i]));
        }
        if (!std::is_same_v<Tap, float>) {
            // The ratio of the largest source value to the largest result. From 16-bit samples to
            // 8-bit results it is 32767 / 255, about 128.5.
            const double range =
                double(std::numeric_limits<typename P::Src>::max()) / std::numeric_limits<typename P::Dst>::max();
            // Small divisors are even, from 4 to 30, so that a quotient can end in exactly one
            // half, as 15 / 6 = 2.5 does. Large ones just exceed total * range, so the sums fill
            // the range of the result with hardly any being clamped.
            divisor = small ? 2 * random.value(2, 15) : int(total * range) + random.value(1, 99);
            if (std::is_signed_v<Tap> && random.value(0, 3) == 0) divisor = -divisor;
        }
        plain = scaled = {{taps.begin(), taps.end()}, std::vector<float>(count), 1.0f / float(divisor)};
        // Each scaled tap is rounded here, before any sum. That is why sums over `scaled` and sums
        // over `plain` times `f` can disagree.
        for (float& tap : scaled.k) tap *= scaled.f;
    }

    void fill(const TestImage<typename P::Src>& image, Random& random) const
    {
        if (std::is_same_v<typename P::Src, float> || !small) random.fill(image);
        else random.fill(image, 0, 120);
    }
    // Loads the same samples into both windows. It has to run before each value is computed, since
    // the samples of the previous output remain until then.
    void take(auto sample)
    {
        for (int i = 0; i < plain.taps(); ++i) plain.x[i] = scaled.x[i] = sample(i);
    }
};

// 3 and 5 taps have orders of their own, which the results tell apart only now and then.
const int kernelSizes[] = {3, 3, 3, 3, 3, 3, 3, 3, 5, 5, 5, 5, 5, 5, 5, 5, 1, 2, 4, 6, 7, 8, 9, 13, 16, 17, 33, 300};
// They lie on both sides of the limits at which the order changes, such as 16 and 17, 255 and 256,
// or 512 and 513, and leave blocks of 4, 8 and 16 with different remainders.
const int widths[] = {1,  2,  3,  5,  6,  7,  8,  10, 11,  13,  15,  16,  17,  19,  20,
                      21, 24, 31, 33, 36, 47, 85, 86, 255, 256, 259, 300, 512, 513, 520};

} // namespace

using Rows8u1 = Pass<uint8_t, int16_t, 1, qoriFilterRowBorderPipeline_8u16s_C1R,
                     qoriFilterRowBorderPipelineGetBufferSize_8u16s_C1R>;
using Rows8u3 = Pass<uint8_t, int16_t, 3, qoriFilterRowBorderPipeline_8u16s_C3R,
                     qoriFilterRowBorderPipelineGetBufferSize_8u16s_C3R>;
using Rows16s1 =
    Pass<int16_t, int16_t, 1, qoriFilterRowBorderPipeline_16s_C1R, qoriFilterRowBorderPipelineGetBufferSize_16s_C1R>;
using Rows16s3 =
    Pass<int16_t, int16_t, 3, qoriFilterRowBorderPipeline_16s_C3R, qoriFilterRowBorderPipelineGetBufferSize_16s_C3R>;
using Rows16u1 =
    Pass<uint16_t, uint16_t, 1, qoriFilterRowBorderPipeline_16u_C1R, qoriFilterRowBorderPipelineGetBufferSize_16u_C1R>;
using Rows16u3 =
    Pass<uint16_t, uint16_t, 3, qoriFilterRowBorderPipeline_16u_C3R, qoriFilterRowBorderPipelineGetBufferSize_16u_C3R>;
using Rows32f1 =
    Pass<float, float, 1, qoriFilterRowBorderPipeline_32f_C1R, qoriFilterRowBorderPipelineGetBufferSize_32f_C1R>;
using Rows32f3 =
    Pass<float, float, 3, qoriFilterRowBorderPipeline_32f_C3R, qoriFilterRowBorderPipelineGetBufferSize_32f_C3R>;
using LowRows1 = Pass<int16_t, int16_t, 1, qoriFilterRowBorderPipeline_Low_16s_C1R,
                      qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C1R>;
using LowRows3 = Pass<int16_t, int16_t, 3, qoriFilterRowBorderPipeline_Low_16s_C3R,
                      qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C3R>;

using Columns16s1 =
    Pass<int16_t, int16_t, 1, qoriFilterColumnPipeline_16s_C1R, qoriFilterColumnPipelineGetBufferSize_16s_C1R>;
using Columns16s3 =
    Pass<int16_t, int16_t, 3, qoriFilterColumnPipeline_16s_C3R, qoriFilterColumnPipelineGetBufferSize_16s_C3R>;
using Columns8u1 =
    Pass<int16_t, uint8_t, 1, qoriFilterColumnPipeline_16s8u_C1R, qoriFilterColumnPipelineGetBufferSize_16s8u_C1R>;
using Columns8u3 =
    Pass<int16_t, uint8_t, 3, qoriFilterColumnPipeline_16s8u_C3R, qoriFilterColumnPipelineGetBufferSize_16s8u_C3R>;
using Columns8s1 =
    Pass<int16_t, int8_t, 1, qoriFilterColumnPipeline_16s8s_C1R, qoriFilterColumnPipelineGetBufferSize_16s8s_C1R>;
using Columns8s3 =
    Pass<int16_t, int8_t, 3, qoriFilterColumnPipeline_16s8s_C3R, qoriFilterColumnPipelineGetBufferSize_16s8s_C3R>;
using Columns16u1 =
    Pass<uint16_t, uint16_t, 1, qoriFilterColumnPipeline_16u_C1R, qoriFilterColumnPipelineGetBufferSize_16u_C1R>;
using Columns16u3 =
    Pass<uint16_t, uint16_t, 3, qoriFilterColumnPipeline_16u_C3R, qoriFilterColumnPipelineGetBufferSize_16u_C3R>;
using Columns32f1 =
    Pass<float, float, 1, qoriFilterColumnPipeline_32f_C1R, qoriFilterColumnPipelineGetBufferSize_32f_C1R>;
using Columns32f3 =
    Pass<float, float, 3, qoriFilterColumnPipeline_32f_C3R, qoriFilterColumnPipelineGetBufferSize_32f_C3R>;
using LowColumns1 =
    Pass<int16_t, int16_t, 1, qoriFilterColumnPipeline_Low_16s_C1R, qoriFilterColumnPipelineGetBufferSize_Low_16s_C1R>;
using LowColumns3 =
    Pass<int16_t, int16_t, 3, qoriFilterColumnPipeline_Low_16s_C3R, qoriFilterColumnPipelineGetBufferSize_Low_16s_C3R>;

template<class>
struct PipelineRows : testing::Test
{
};
using RowPasses = testing::Types<Rows8u1, Rows8u3, Rows16s1, Rows16s3, Rows16u1, Rows16u3, Rows32f1, Rows32f3>;
TYPED_TEST_SUITE(PipelineRows, RowPasses);

TYPED_TEST(PipelineRows, AddInTheOrderOfTheirPlace)
{
    using Src = typename TypeParam::Src;
    using Dst = typename TypeParam::Dst;
    constexpr int channels = TypeParam::channels;
    constexpr QoriBorderWord borders[] = {1, 3, 6, 0xF0, 0x41, 0x83, 0x93};
    Random random(1);
    for (const int taps : kernelSizes)
        for (const int width : widths) {
            Weights<TypeParam> weights(taps, random);
            const QoriBorderWord border = borders[random.value(0, 6)];
            const int anchor = random.value(0, taps - 1);
            SCOPED_TRACE(testing::Message() << taps << " taps, anchor " << anchor << ", width " << width << ", border "
                                            << std::hex << border << std::dec << ", divisor " << weights.divisor);
            // About 3000 pixels for each width, within 3 to 60 rows: width 1 gets 60 rows and
            // width 520 gets 5. Narrow rows thus still give enough samples to tell the orders
            // apart.
            const TestImage<Src> src(width, std::clamp(3000 / width, 3, 60), channels,
                                     {.around = inMemory(border, taps)});
            weights.fill(src, random);
            const Src value[] = {11, 22, 33};
            const TestImage<Dst> dst(src.width, src.height, channels);
            ASSERT_EQ(filterRows<TypeParam>(src, dst, weights.taps, anchor, border, value, weights.divisor), 0);
            const Bordered pixel{src, border, value};
            ASSERT_TRUE(samePixels(dst, [&](int x, int y, int c) {
                // The window of output x starts at x - anchor. The same number is passed on as
                // `j`, so it is negative as long as the window starts in the left border.
                weights.take([&](int i) { return pixel(x - anchor + i, y, c); });
                return rounded<Dst>(rowValue<Src, channels>(weights.plain, weights.scaled, width, x - anchor));
            }));
        }
}

template<class>
struct PipelineColumns : testing::Test
{
};
using ColumnPasses = testing::Types<Columns16s1, Columns16s3, Columns8u1, Columns8u3, Columns8s1, Columns8s3,
                                    Columns16u1, Columns16u3, Columns32f1, Columns32f3>;
TYPED_TEST_SUITE(PipelineColumns, ColumnPasses);

TYPED_TEST(PipelineColumns, AddInTheOrderOfTheirPlace)
{
    using Src = typename TypeParam::Src;
    using Dst = typename TypeParam::Dst;
    constexpr int channels = TypeParam::channels;
    Random random(2);
    for (const int taps : kernelSizes)
        for (const int width : widths) {
            Weights<TypeParam> weights(taps, random);
            SCOPED_TRACE(testing::Message() << taps << " taps, width " << width << ", divisor " << weights.divisor);
            const TestImage<Dst> dst(width, std::clamp(3000 / width, 3, 60), channels);
            // The extra taps - 1 rows complete the windows of the last outputs.
            const TestImage<Src> src(width, dst.height + taps - 1, channels);
            weights.fill(src, random);
            std::vector<const Src*> rows = rowsOf(src);
            std::reverse(rows.begin(), rows.end()); // they may lie anywhere
            ASSERT_EQ(filterColumns<TypeParam>(rows, dst, weights.taps, weights.divisor), 0);
            ASSERT_TRUE(samePixels(dst, [&](int x, int y, int c) {
                const int place = x * channels + c;
                // Samples come through the reversed list and not from the image, so the test
                // follows the order of the pointers.
                weights.take([&](int i) { return rows[y + i][place]; });
                return rounded<Dst>(columnValue<Dst>(weights.plain, weights.scaled, width * channels, place, y));
            }));
        }
}

// Low precision: sums that wrap in 16 bits and then saturate, and others that wrap in 32 bits.
static int16_t narrow(int sum, int divisor)
{
    // The division becomes a multiplication by a whole number of 16384ths. For a divisor of 3 this
    // is 5461, so a sum of 300 gives 99 and not 100, and a divisor of 20000 gives 0 throughout.
    // The clamp matters for a divisor of -1, where -32768 becomes 32768 and is held at 32767.
    return int16_t(std::clamp(int16_t(sum) * (16384 / divisor) >> 14, -32768, 32767));
}
// Keeps the full sum but cuts the result to 16 bits instead of clamping it. A sum of 60000 over 2
// gives 30000 here, while narrow() first wraps it to -5536 and gives -2768.
static int16_t wide(int sum, int divisor) { return int16_t(int64_t(sum) * (16384 / divisor) >> 14); }

template<class P>
static void checkLowRows()
{
    Random random(3);
    for (const std::vector<int16_t>& taps :
         {std::vector<int16_t>{7}, {1, 1, 1}, {1, 4, 6, 4, 1}, {1, 4, 6, 4, 2}, std::vector<int16_t>(20, 9)})
        for (const int divisor : {1, 3, 16, -1, 20000})
            for (const QoriBorderWord border : {1, 3, 6, 0x41, 0x11})
                for (const int width : {1, 4, 5, 10, 11, 18, 19, 40}) {
                    const int n = int(taps.size()), anchor = n / 2;
                    SCOPED_TRACE(testing::Message()
                                 << n << " taps, divisor " << divisor << ", border " << border << ", width " << width);
                    const TestImage<int16_t> src(width, 2, P::channels, {.around = inMemory(border, n)}),
                        dst(width, 2, P::channels);
                    random.fill(src);
                    const int16_t value[] = {30000, 2, 3};
                    ASSERT_EQ(filterRows<P>(src, dst, taps, anchor, border, value, divisor), 0);

                    // Outputs whose window lies within the row are narrow, those that touch the
                    // border wide. Width 10 with five taps gives 2 to 7. A row shorter than the
                    // kernel has `to` at or below `from`, so all of it is wide.
                    int from = anchor, to = width - n + 1 + anchor;
                    // This one kernel is narrow from the first pixel, border included, up to a
                    // multiple of 8, and wide after it. Width 18 is narrow up to 16, and so is 19,
                    // whose pixel 16 would be narrow under the general rule.
                    if (P::channels == 1 && taps == std::vector<int16_t>{1, 4, 6, 4, 1} && divisor == 16 && border == 1
                        && width >= 11) {
                        from = 0;
                        to = (width - 2) / 8 * 8;
                    }
                    const Bordered pixel{src, border, value};
                    ASSERT_TRUE(samePixels(dst, [&](int x, int y, int c) {
                        int sum = 0;
                        for (int i = 0; i < n; ++i) sum += taps[i] * pixel(x - anchor + i, y, c);
                        return x >= from && x < to ? narrow(sum, divisor) : wide(sum, divisor);
                    }));
                }
}

template<class P>
static void checkLowColumns()
{
    Random random(4);
    for (const std::vector<int16_t>& taps : {std::vector<int16_t>{7}, {1, 1, 1}, {1, 4, 6, 4, 1}, {1, 4, 6, 4, 2}})
        for (const int divisor : {1, 3, 16, -1, 20000})
            for (const int height : {2, 3})
                for (const int width : {1, 5, 6, 16, 17, 40}) {
                    const int n = int(taps.size()), values = width * P::channels;
                    SCOPED_TRACE(testing::Message()
                                 << n << " taps, divisor " << divisor << ", " << width << "x" << height);
                    const TestImage<int16_t> src(width, height + n - 1, P::channels), dst(width, height, P::channels);
                    random.fill(src);
                    ASSERT_EQ(filterColumns<P>(rowsOf(src), dst, taps, divisor), 0);
                    // This kernel is narrow everywhere once there are more than two rows, hence
                    // the heights 2 and 3. In other cases the values after the last 16 are wide:
                    // 17 values leave one, and 15 are all wide.
                    const bool allNarrow = taps == std::vector<int16_t>{1, 4, 6, 4, 1} && divisor == 16 && height > 2;
                    ASSERT_TRUE(samePixels(dst, [&](int x, int y, int c) {
                        int sum = 0;
                        for (int i = 0; i < n; ++i) sum += taps[i] * src.at(x, y + i, c);
                        return allNarrow || x * P::channels + c < values / 16 * 16 ? narrow(sum, divisor)
                                                                                   : wide(sum, divisor);
                    }));
                }
}

TEST(Pipeline, LowPrecisionWraps)
{
    checkLowRows<LowRows1>();
    checkLowRows<LowRows3>();
    checkLowColumns<LowColumns1>();
    checkLowColumns<LowColumns3>();
}

// The first results of a row of one channel, or of three that are alike.
template<class P>
static void expectRow(const std::vector<typename P::Tap>& taps, int divisor, int anchor, const std::vector<int>& pixels,
                      const std::vector<int>& expected)
{
    const TestImage<typename P::Src> src(int(pixels.size()), 1, P::channels);
    const TestImage<typename P::Dst> dst(src.width, 1, P::channels);
    for (int x = 0; x < src.width; ++x)
        for (int c = 0; c < P::channels; ++c) src.at(x, 0, c) = typename P::Src(pixels[x]);
    const typename P::Src none[3] = {};
    ASSERT_EQ(filterRows<P>(src, dst, taps, anchor, qoriEdgeReplicate, none, divisor), 0);
    // Past the end of `expected` the result is compared with itself, so those pixels are not
    // checked.
    EXPECT_TRUE(samePixels(dst, [&](int x, int, int c) {
        return x < int(expected.size()) ? typename P::Dst(expected[x]) : dst.at(x, 0, c);
    }));
}

TEST(Pipeline, GivesKnownRows)
{
    // The first window sums to 2198, and 2198 / 28 is 78.5. In the row of six it lies in a block
    // of 4 and gives 78; in the row of three it is computed singly and gives 79.
    expectRow<Rows16u1>({5, 6, 3}, 28, 0, {301, 83, 65, 0, 0, 0}, {78, 29, 12, 0, 0, 0});
    expectRow<Rows16u1>({5, 6, 3}, 28, 0, {301, 83, 65}, {79, 36});
    // Every window sums to 495, and 495 / 6 is 82.5. Pixels 1 to 4 belong to the extra block of
    // four with scaled taps and round up, the others round down.
    expectRow<Rows16s3>({2, -3, 100}, 6, 1, std::vector<int>(10, 5), {82, 83, 83, 83, 83, 82, 82, 82, 82, 82});
    expectRow<Rows16s3>({-1000, 1001, 11, -11}, 3, 1, std::vector<int>(12, 32767),
                        {10923, 10922, 10922, 10922, 10922, 10922, 10922, 10922, 10922, 10923, 10923, 10923});
    // One window, its output the only one of a row, one of two, and one of sixteen.
    const std::vector<int16_t> taps{-19784, 8578, -13833, -7419, 16587, 19607};
    // The products reach 2^28, more than the 24 bits of a float can hold, so the order shows in
    // whole units. The exact sum is 60979, a fifth of which is 12195.8; the three orders give
    // 12192, 12194 and 12198.
    std::vector<int> window{12555, -18941, -18056, 4898, 1041, 9192};
    expectRow<Rows16s1>(taps, 5, 0, window, {12192});
    window.resize(7);
    expectRow<Rows16s1>(taps, 5, 0, window, {12194});
    window.resize(21);
    expectRow<Rows16s1>(taps, 5, 0, window, {12198});
    // The sum 60000 wraps in 16 bits for the inner pixels, but not for the two at the border.
    expectRow<LowRows1>({1, 1, 1}, 2, 1, std::vector<int>(8, 20000),
                        {30000, -2768, -2768, -2768, -2768, -2768, -2768, 30000});
    // Seven quarters become 1 when rounded towards zero and would be 2 in the default mode, so the
    // pass must follow the mode of its caller. A failed assertion leaves only expectRow, so the
    // old mode is still restored.
    const int before = std::fegetround();
    std::fesetround(FE_TOWARDZERO);
    expectRow<Rows8u1>({0, 7, 0}, 4, 1, std::vector<int>(20, 1), std::vector<int>(20, 1));
    std::fesetround(before);
}

// The largest pixels under the largest taps, and under their negatives.
template<class P>
static void expectWhiteAndBlack(int taps, int width)
{
    SCOPED_TRACE(testing::Message() << taps << " taps, width " << width);
    // All samples are at their maximum and the edge is repeated, so the whole row has one sum. The
    // divisor 1 leaves it far outside 16 bits.
    for (const auto& [tap, result] : {std::pair(32767, 32767), {-32767, -32768}})
        expectRow<P>(std::vector<int16_t>(taps, tap), 1, taps / 2,
                     std::vector<int>(width, std::numeric_limits<typename P::Src>::max()),
                     std::vector<int>(width, result));
}
template<class P>
static void expectBlackColumns()
{
    using Limits = std::numeric_limits<typename P::Src>;
    const TestImage<typename P::Src> src(20, 4);
    const TestImage<typename P::Dst> dst(20, 2);
    Random(1).fill(src, Limits::max(), Limits::max());
    // Two output rows under three taps need the four source rows. The divisor -1 turns the largest
    // sum negative, so unsigned results must stop at 0 and not wrap.
    ASSERT_EQ(filterColumns<P>(rowsOf(src), dst, std::vector(3, Limits::max()), -1), 0);
    EXPECT_TRUE(samePixels(dst, [](int, int, int) { return std::numeric_limits<typename P::Dst>::min(); }));
}

TEST(Pipeline, SaturatesSumsBeyond32Bits)
{
    for (const int width : {16, 40, 300})
        for (const int taps : {3, 5, 6}) expectWhiteAndBlack<Rows16s1>(taps, width);
    for (const int width : {200, 512, 700}) {
        // With 8-bit samples, 300 products of 32767 * 255 add up to about 2.5 * 10^9, just above
        // what 32 bits with a sign can hold.
        expectWhiteAndBlack<Rows8u1>(300, width);
        expectWhiteAndBlack<Rows8u3>(300, width);
    }
    // The kernel is longer than the row, so each window reaches into the border.
    expectWhiteAndBlack<Rows8u1>(5000, 600);
    expectBlackColumns<Columns16s1>();
    expectBlackColumns<Columns8u1>();
    expectBlackColumns<Columns8s1>();
    expectBlackColumns<Columns16u1>();
}

// A result may take the place of the top row of its window, which no later window needs.
template<class P>
static void checkInPlace()
{
    Random random(5);
    for (const int taps : {2, 3, 5})
        for (int width = 1; width <= 40; ++width) {
            SCOPED_TRACE(testing::Message() << taps << " taps, width " << width);
            const Weights<P> weights(taps, random);
            // `image` is both the four top input rows and the later destination, and `below` adds
            // the taps - 1 rows that the last windows need.
            const TestImage<typename P::Src> image(width, 4), below(width, taps - 1), result(width, 4);
            weights.fill(image, random);
            weights.fill(below, random);
            auto rows = rowsOf(image);
            for (const auto* row : rowsOf(below)) rows.push_back(row);
            // The separate result has to come first, because the next call overwrites the rows
            // that both of them read.
            ASSERT_EQ(filterColumns<P>(rows, result, weights.taps, weights.divisor), 0);
            ASSERT_EQ(filterColumns<P>(rows, image, weights.taps, weights.divisor), 0);
            ASSERT_TRUE(samePixels(image, result));
        }
}

TEST(Pipeline, ColumnsWorkInPlaceOfTheirTopRow)
{
    checkInPlace<Columns16s1>();
    checkInPlace<Columns16u1>();
    checkInPlace<Columns32f1>();
    checkInPlace<LowColumns1>();
}

// Every argument is wrong at first. Each step gives the status of the call, then mends what was refused.
using Steps = std::vector<std::pair<QorResult, std::function<void()>>>;

// The call must see the variables that the steps change, so both capture them by reference. A step
// expects the first fault still present, which pins the order of the checks, and after the last
// one the call must succeed.
static void expectStatuses(const Steps& steps, const std::function<QorResult()>& call)
{
    for (size_t i = 0; i < steps.size(); ++i) {
        EXPECT_EQ(call(), steps[i].first) << "step " << i;
        steps[i].second();
    }
    EXPECT_EQ(call(), qorResultOk);
}

template<class P>
static void checkRows(bool borderFirst)
{
    typename P::Src pixels[12] = {}, value[3] = {}, *src = nullptr, *borderValue = nullptr;
    typename P::Dst results[6], *rows[2] = {results, nullptr}, **dst = nullptr;
    typename P::Tap taps[1] = {1}, *kernel = nullptr;
    uint8_t memory[1024], *buffer = nullptr;
    QoriRegionSize size{0, 0};
    // Two pixels of three 16-bit channels take 12 bytes: a step of 11 is too short, 13 is long
    // enough but odd, and 12 passes. The anchor 1 lies outside a kernel of one tap, whose only
    // place is 0.
    int step = 11, kernelSize = 0, anchor = 1, divisor = 0;
    QoriBorderWord border = 2;

    Steps steps{
        {qorResultNullPointer, [&] { src = pixels; }},      {qorResultNullPointer, [&] { dst = rows; }},
        {qorResultNullPointer, [&] { kernel = taps; }},     {qorResultNullPointer, [&] { buffer = memory; }},
        {qorResultBadSize, [&] { size.height = 2; }},       {qorResultBadSize, [&] { size.width = 2; }},
        {qorResultNullPointer, [&] { rows[1] = results; }}, {qorResultNullPointer, [&] { borderValue = value; }},
        {qorResultBadSize, [&] { kernelSize = 1; }},        {qorResultAnchorOutside, [&] { anchor = 0; }},
        {qorResultStepTooSmall, [&] { step = 13; }},        {qorResultStepMisaligned, [&] { step = 12; }},
        {qorResultBadArgument, [&] { divisor = 1; }},       {qorResultBorderUnsupported, [&] { border = 1; }}};
    // Some passes check the border before the divisor. The two steps can trade places because
    // neither mends what the other reports.
    if (borderFirst) std::swap(steps[12], steps[13]);
    auto call = [&] {
        return P::filter(src, step, dst, size, kernel, kernelSize, anchor, border, borderValue, divisor, buffer);
    };
    expectStatuses(steps, call);

    // The row takes 6 * 2^30 bytes. Cut to 32 bits with a sign, that would be negative and seem to
    // fit the step, so the comparison needs wider numbers.
    EXPECT_EQ((size.width = 1 << 30, call()), qorResultStepTooSmall); // a row of more than 2^32 bytes
    size.width = 2;
    for (const QoriBorderWord word : {0xF0, 0xF6, 0x41, 0x83}) EXPECT_EQ((border = word, call()), qorResultOk);
    for (const QoriBorderWord word : {0xF2, 0xF4, 0x70, 0x101})
        EXPECT_EQ((border = word, call()), qorResultBorderUnsupported);
}

TEST(Pipeline, RefusesArgumentsInOrder)
{
    checkRows<Rows16u3>(false);
    checkRows<Rows16s3>(true);

    uint16_t pixels[4] = {}, result[4], *dst = nullptr, taps[2] = {1, 1}, *kernel = nullptr;
    // The gaps at both ends show when the list is read: the first is reported before the kernel
    // size, the last only after it.
    const uint16_t *rows[3] = {nullptr, pixels, nullptr}, **src = nullptr;
    uint8_t memory[1024], *buffer = nullptr;
    QoriRegionSize size{0, 0};
    int step = 3, kernelSize = 0, divisor = 0;
    const Steps steps{{qorResultNullPointer, [&] { src = rows; }},
                      {qorResultNullPointer, [&] { dst = result; }},
                      {qorResultNullPointer, [&] { kernel = taps; }},
                      {qorResultBadSize, [&] { size.height = 2; }},
                      {qorResultBadSize, [&] { size.width = 2; }},
                      {qorResultNullPointer, [&] { rows[0] = pixels; }},
                      {qorResultBadSize, [&] { kernelSize = INT32_MAX; }},
                      {qorResultNullPointer, [&] { kernelSize = 2, rows[2] = pixels; }},
                      {qorResultStepTooSmall, [&] { step = 5; }},
                      {qorResultStepMisaligned, [&] { step = 4; }},
                      {qorResultNullPointer, [&] { buffer = memory; }},
                      {qorResultBadArgument, [&] { divisor = -1; }}};
    expectStatuses(steps, [&] {
        return qoriFilterColumnPipeline_16u_C1R(src, dst, step, size, kernel, kernelSize, divisor, buffer);
    });
}

// The buffer of a region 5 pixels wide and four taps.
template<class P>
static void expectSize(int expected)
{
    int size = 0;
    EXPECT_EQ(P::bufferSize({5, 1}, 4, &size), qorResultOk);
    EXPECT_EQ(size, expected);
}

TEST(Pipeline, ReportsBufferSizes)
{
    expectSize<Rows8u1>(234);
    expectSize<Rows8u3>(384);
    expectSize<Rows16s1>(304);
    expectSize<Rows16s3>(256);
    expectSize<Rows16u1>(352);
    expectSize<Rows16u3>(608);
    expectSize<Rows32f1>(480);
    expectSize<Rows32f3>(1248);
    expectSize<LowRows1>(192);
    expectSize<LowRows3>(928);
    expectSize<Columns16s1>(160);
    expectSize<Columns16s3>(352);
    expectSize<Columns8u1>(160);
    expectSize<Columns8u3>(352);
    expectSize<Columns8s1>(160);
    expectSize<Columns8s3>(352);
    expectSize<Columns16u1>(256);
    expectSize<Columns16u3>(320);
    expectSize<Columns32f1>(160);
    expectSize<Columns32f3>(160);
    expectSize<LowColumns1>(160);
    expectSize<LowColumns3>(352);

    // A refused query must leave the size as it was, so the 7 has to survive all of the calls
    // below. The first also shows that a null pointer is reported before an empty region.
    int size = 7;
    EXPECT_EQ(Rows32f1::bufferSize({0, 1}, 1, nullptr), qorResultNullPointer);
    EXPECT_EQ(Rows32f1::bufferSize({1, 0}, 1, &size), qorResultBadSize);
    EXPECT_EQ(Rows32f1::bufferSize({1, 1}, 0, &size), qorResultBadSize);
    EXPECT_EQ(Rows32f1::bufferSize({1, 1}, INT32_MAX, &size), qorResultSizeOver32Bit);
    EXPECT_EQ(size, 7);
}
