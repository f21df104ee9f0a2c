#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"

#include <functional>
#include <numeric>
#include <xmmintrin.h>

#include <qorcv/separable.h>

using namespace kit;

namespace {

template<class T>
constexpr bool wholeTaps = std::is_same_v<T, uint8_t> || std::is_same_v<T, int16_t>;
template<class T>
using Tap = std::conditional_t<wholeTaps<T>, int16_t, float>;

template<class T>
struct Kernel
{
    std::vector<Tap<T>> row, column;
    int divisor = 1;

    QoriRegionSize size() const { return {int(row.size()), int(column.size())}; }
    QorPixelType tapsType() const { return wholeTaps<T> ? qorPixel16s : qorPixel32f; }
};

// The two functions of a pixel format.
template<class S, class D, class Value>
struct Filter
{
    template<class Step, class Size>
    using Function = QorResult(const S*, Step, D*, Step, Size, QoriBorderWord, Value, const QoriFilterSeparableSpec*,
                               uint8_t*);
    const char* name;
    int channels;
    Function<int32_t, QoriRegionSize>* small;
    Function<int64_t, QoriRegionSizeL>* large;

    // Runs one of them with a spec and a buffer of exactly the reported sizes.
    void operator()(const TestImage<S>& src, const TestImage<D>& dst, QoriBorderWord border, const S* values,
                    const Kernel<S>& kernel) const
    {
        const QoriRegionSize size = kernel.size();
        const int offset = src.width % 64;
        int32_t specBytes = 0, bufferBytes = 0;
        ASSERT_EQ(qoriFilterSeparableGetSpecSize(size, kernel.tapsType(), channels, &specBytes), 0);
        ASSERT_EQ(
            qoriFilterSeparableGetBufferSize(src.size(), size, qorPixel8u, kernel.tapsType(), channels, &bufferBytes),
            0);
        const WorkBuffer memory(specBytes, offset), buffer(bufferBytes, offset);
        auto* spec = reinterpret_cast<QoriFilterSeparableSpec*>(memory.data());
        if constexpr (wholeTaps<S>)
            ASSERT_EQ(qoriFilterSeparableInit_16s(kernel.row.data(), kernel.column.data(), size, kernel.divisor, 0,
                                                  qorPixel8u, channels, spec),
                      0);
        else
            ASSERT_EQ(
                qoriFilterSeparableInit_32f(kernel.row.data(), kernel.column.data(), size, qorPixel32f, channels, spec),
                0);
        Value value;
        if constexpr (std::is_pointer_v<Value>) value = values;
        else value = *values;
        const QoriRegionSizeL roi{src.width, src.height};
        if (src.width % 2)
            ASSERT_EQ(
                small(src.data(), src.step(), dst.data(), dst.step(), src.size(), border, value, spec, buffer.data()),
                0);
        else
            ASSERT_EQ(large(src.data(), src.step(), dst.data(), dst.step(), roi, border, value, spec, buffer.data()),
                      0);
    }
};
template<class S, class D, class Value>
Filter(const char*, int,
       QorResult (*)(const S*, int32_t, D*, int32_t, QoriRegionSize, QoriBorderWord, Value,
                     const QoriFilterSeparableSpec*, uint8_t*),
       QorResult (*)(const S*, int64_t, D*, int64_t, QoriRegionSizeL, QoriBorderWord, Value,
                     const QoriFilterSeparableSpec*, uint8_t*)) -> Filter<S, D, Value>;

// Calls check(filter) for each of them, with the types of its source and destination.
template<class Check>
void forEachFilter(Check check)
{
    check(Filter{"8u C1", 1, qoriFilterSeparable_8u_C1R, qoriFilterSeparable_8u_C1R_L});
    check(Filter{"8u C3", 3, qoriFilterSeparable_8u_C3R, qoriFilterSeparable_8u_C3R_L});
    check(Filter{"8u C4", 4, qoriFilterSeparable_8u_C4R, qoriFilterSeparable_8u_C4R_L});
    check(Filter{"8u16s C1", 1, qoriFilterSeparable_8u16s_C1R, qoriFilterSeparable_8u16s_C1R_L});
    check(Filter{"8u16s C3", 3, qoriFilterSeparable_8u16s_C3R, qoriFilterSeparable_8u16s_C3R_L});
    check(Filter{"8u16s C4", 4, qoriFilterSeparable_8u16s_C4R, qoriFilterSeparable_8u16s_C4R_L});
    check(Filter{"16s C1", 1, qoriFilterSeparable_16s_C1R, qoriFilterSeparable_16s_C1R_L});
    check(Filter{"16s C3", 3, qoriFilterSeparable_16s_C3R, qoriFilterSeparable_16s_C3R_L});
    check(Filter{"16s C4", 4, qoriFilterSeparable_16s_C4R, qoriFilterSeparable_16s_C4R_L});
    check(Filter{"16u C1", 1, qoriFilterSeparable_16u_C1R, qoriFilterSeparable_16u_C1R_L});
    check(Filter{"16u C3", 3, qoriFilterSeparable_16u_C3R, qoriFilterSeparable_16u_C3R_L});
    check(Filter{"16u C4", 4, qoriFilterSeparable_16u_C4R, qoriFilterSeparable_16u_C4R_L});
    check(Filter{"32f C1", 1, qoriFilterSeparable_32f_C1R, qoriFilterSeparable_32f_C1R_L});
    check(Filter{"32f C3", 3, qoriFilterSeparable_32f_C3R, qoriFilterSeparable_32f_C3R_L});
    check(Filter{"32f C4", 4, qoriFilterSeparable_32f_C4R, qoriFilterSeparable_32f_C4R_L});
}

} // namespace

// Small whole numbers, whose sums no order of additions changes.
template<class S, class D, class Value>
static void checkWindows(const Filter<S, D, Value>& filter, std::pair<int, int> kernelSize, QoriBorderWord border,
                         int width, int height)
{
    const auto [kw, kh] = kernelSize;
    SCOPED_TRACE(testing::Message() << "kernel " << kw << "x" << kh << ", border 0x" << std::hex << border << std::dec
                                    << ", " << width << "x" << height);
    Random random(width);
    auto small = [&](auto& value) { value = std::decay_t<decltype(value)>(random.value<int>(1, 5)); };
    Kernel<S> kernel{std::vector<Tap<S>>(kw), std::vector<Tap<S>>(kh)};
    std::for_each(kernel.row.begin(), kernel.row.end(), small);
    std::for_each(kernel.column.begin(), kernel.column.end(), small);
    kernel.row[0] = -3;
    const int left = (kw - 1) / 2, top = (kh - 1) / 2;
    const Around before = inMemory(border, 1);
    const TestImage<S> src(
        width, height, filter.channels,
        {.around = {before.left * left, before.top * top, before.right * (kw / 2), before.bottom * (kh / 2)}});
    for (int y = src.top(); y < src.bottom(); ++y)
        for (int x = src.left(); x < src.right(); ++x)
            for (int c = 0; c < filter.channels; ++c) small(src.at(x, y, c));
    const TestImage<D> dst(width, height, filter.channels);
    const S values[] = {9, 5, 7, 3};
    filter(src, dst, border, values, kernel);

    const Bordered source{src, border, values, true};
    // A single pixel is mirrored into the memory to its left only as far as a window reaches.
    const bool foldsLast = width == 1 && (border & 0xCF) == (qoriEdgeMirror | qoriEdgeMemLeft) && kw % 2 == 0;
    ASSERT_TRUE(samePixels(dst, [&, kw = kw, kh = kh](int x, int y, int c) {
        double sum = 0;
        for (int j = 0; j < kh; ++j)
            for (int i = 0; i < kw; ++i)
                sum += kernel.row[i] * kernel.column[j]
                       * source(foldsLast && i == kw - 1 ? 0 : x + i - left, y + j - top, c);
        return D(std::clamp<double>(sum, std::numeric_limits<D>::lowest(), std::numeric_limits<D>::max()));
    }));
    if constexpr (std::is_same_v<S, D>) {
        if (border > 15) return;
        filter(src, src, border, values, kernel);
        ASSERT_TRUE(samePixels(src, dst));
    }
}

TEST(Separable, WeighsEachWindow)
{
    forEachFilter([](auto filter) {
        SCOPED_TRACE(filter.name);
        for (const auto& kernelSize : {std::pair(1, 1), {2, 3}, {3, 2}, {3, 3}, {4, 5}, {5, 4}, {6, 1}, {9, 7}})
            for (const QoriBorderWord border : {0x01, 0x03, 0x06, 0x43, 0x83, 0x26, 0x91, 0x63, 0xF0})
                for (const int width : {1, 2, 3, 5, 9, 12, 13, 17, 20, 31, 40})
                    for (const int height : {1, 2, 3, 10}) checkWindows(filter, kernelSize, border, width, height);
    });
}
