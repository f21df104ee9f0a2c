/*
 * Tests a Gaussian image filter for four pixel types with one and three channels, in a form with
 * 64-bit sizes and two classic ones. A run needs an order of calls: ask for the sizes, set up a
 * spec, then filter with the spec and a work buffer. smooth does this for the 64-bit form, and its
 * images are what the classic forms must reproduce. The results are held against a weighted mean
 * in double precision and, bit for bit, against Model, which repeats the order of the additions.
 * Further tests look at the spec's bytes, the reported sizes and the statuses for faulty
 * arguments.
 */
#include <qorcv/gaussian.h>

#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"

#include <bit>
#include <cfenv>
#include <string>
#include <vector>

using namespace kit;

template<class T>
constexpr QorPixelType typeOf = std::is_same_v<T, uint8_t>    ? qorPixel8u
                                : std::is_same_v<T, uint16_t> ? qorPixel16u
                                : std::is_same_v<T, int16_t>  ? qorPixel16s
                                                              : qorPixel32f;

// The three forms of the filter for one kind of image.
template<class T, int channelCount>
struct Kind
{
    static constexpr QorPixelType type = typeOf<T>;
    static constexpr int channels = channelCount;
    using Value = std::conditional_t<channels == 1, T, const T*>;

    QorResult (*run)(const T*, int64_t, T*, int64_t, QoriRegionSizeL, QoriBorderWord, const T*,
                     const QoriFilterGaussianSpecL*, uint8_t*);
    QorResult (*classic)(const T*, int32_t, T*, int32_t, QoriRegionSize, QoriBorderWord, const T*,
                         const QoriFilterGaussianSpec*, uint8_t*);
    // This form takes no border word and uses the one stored in the spec. The border value comes
    // by itself for one channel and by pointer for three.
    QorResult (*withValue)(const T*, int32_t, T*, int32_t, QoriRegionSize, Value, const QoriFilterGaussianSpec*,
                           uint8_t*);
};

template<class Work>
static void forEachKind(Work work)
{
    work(Kind<uint8_t, 1>{qoriFilterGaussian_8u_C1R_L, qoriFilterGaussian_8u_C1R, qoriFilterGaussianBorder_8u_C1R});
    work(Kind<uint8_t, 3>{qoriFilterGaussian_8u_C3R_L, qoriFilterGaussian_8u_C3R, qoriFilterGaussianBorder_8u_C3R});
    work(Kind<uint16_t, 1>{qoriFilterGaussian_16u_C1R_L, qoriFilterGaussian_16u_C1R, qoriFilterGaussianBorder_16u_C1R});
    work(Kind<uint16_t, 3>{qoriFilterGaussian_16u_C3R_L, qoriFilterGaussian_16u_C3R, qoriFilterGaussianBorder_16u_C3R});
    work(Kind<int16_t, 1>{qoriFilterGaussian_16s_C1R_L, qoriFilterGaussian_16s_C1R, qoriFilterGaussianBorder_16s_C1R});
    work(Kind<int16_t, 3>{qoriFilterGaussian_16s_C3R_L, qoriFilterGaussian_16s_C3R, qoriFilterGaussianBorder_16s_C3R});
    work(Kind<float, 1>{qoriFilterGaussian_32f_C1R_L, qoriFilterGaussian_32f_C1R, qoriFilterGaussianBorder_32f_C1R});
    work(Kind<float, 3>{qoriFilterGaussian_32f_C3R_L, qoriFilterGaussian_32f_C3R, qoriFilterGaussianBorder_32f_C3R});
}

// Smooths an image with a spec and a buffer of exactly the reported sizes.
template<class T, int channels>
static void smooth(const Kind<T, channels>& kind, const TestImage<T>& src, const TestImage<T>& dst, int size,
                   float sigma, QoriBorderWord border, const T* value)
{
    int64_t specSize = 0, initSize = 0, bufferSize = 0;
    const QoriRegionSizeL roi{src.width, src.height};
    // The buffer's size depends on the region and the border too. An ASSERT that fails leaves this
    // function alone, and the calling test goes on.
    ASSERT_EQ(qoriFilterGaussianGetSpecSize_L(size, kind.type, channels, &specSize, &initSize), 0);
    ASSERT_EQ(qoriFilterGaussianGetBufferSize_L(roi, size, kind.type, border, channels, &bufferSize), 0);
    const WorkBuffer memory(specSize, 45), initBuffer(initSize), buffer(bufferSize);
    auto* spec = reinterpret_cast<QoriFilterGaussianSpecL*>(memory.data());
    ASSERT_EQ(qoriFilterGaussianInit_L(roi, size, sigma, border, kind.type, channels, spec, initBuffer.data()), 0);
    ASSERT_EQ(kind.run(src.data(), src.step(), dst.data(), dst.step(), roi, border, value, spec, buffer.data()), 0);
}

TEST(Gaussian, WeighsNeighboursByTheirDistance)
{
    forEachKind([]<class T, int channels>(const Kind<T, channels>& kind) {
        for (const int size : {3, 5, 7, 9, 15})
            for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x53, 0xA6}) {
                SCOPED_TRACE(testing::Message() << "type " << kind.type << " C" << channels << ", size " << size
                                                << ", border " << std::hex << border);
                const double sigma = size / 4.0;
                const T values[] = {10, 200, 90};
                const TestImage<T> src(23, 9, channels, {.around = inMemory(border, size / 2)}), dst(23, 9, channels);
                Random(size).fill(src);
                smooth(kind, src, dst, size, sigma, border, values);

                const Bordered pixel{src, border, values};
                const double tolerance = sizeof(T) == 1 ? 0.501 : sizeof(T) == 2 ? 0.55 : 5e-4;
                const int r = size / 2;
                EXPECT_TRUE(samePixels(dst, [&](int x, int y, int c) {
                    double sum = 0, weights = 0;
                    for (int j = -r; j <= r; ++j)
                        for (int i = -r; i <= r; ++i) {
                            const double weight = std::exp(-(i * i + j * j) / (2 * sigma * sigma));
                            weights += weight;
                            sum += weight * pixel(x + i, y + j, c);
                        }
                    const T found = dst.at(x, y, c);
                    return std::abs(found - sum / weights) <= tolerance ? found : T(sum / weights);
                }));
            }
    });
}

// The filter value by value. Its sums are told as the order of their terms: term 0 is the outermost pair.
template<class T, int channels>
struct Model
{
    const TestImage<T>& src;
    const QoriBorderWord border;
    const T* value;
    const int size;
    std::vector<float> taps;

    static constexpr bool isFloat = std::is_same_v<T, float>;
    // Both are derived from src and size, and members are initialised in the order of their
    // declaration, so these must stay below them. n counts values, not pixels.
    const int r = size / 2, n = src.width * channels;
    // Rows after the horizontal pass: rows[y + r] belongs to image row y, and r more lie above and
    // below the image for the vertical sums.
    std::vector<std::vector<float>> rows;

    Model(const TestImage<T>& src, QoriBorderWord border, const T* value, int size, float sigma)
        : src(src), border(border), value(value), size(size)
    {
        // The centre weighs 1 and each pair counts twice, so scale brings the whole kernel to a
        // sum of 1. With size 3 and sigma 1 the outer weight is 0.6065, scale is 1 / 2.2131 and
        // the taps are 0.2741 and 0.4519. Another order of these float operations could change the
        // last bits.
        float pairs = 0;
        for (int x = r; x > 0; --x) {
            taps.push_back(std::exp(float(-(x * x)) / (sigma * (2 * sigma))));
            pairs = std::fma(taps.back(), 2.0f, pairs);
        }
        taps.push_back(1);
        const float scale = 1 / (1 + pairs);
        for (float& tap : taps) tap *= scale;
        for (int y = -r; y < src.height + r; ++y) rows.push_back(alongRow(y));
    }

    // "102" is the product of term 1 with terms 0 and 2 fused onto it; "21+30" joins two such sums.
    template<class Term>
    float sum(const std::string& order, Term term) const
    {
        const size_t plus = order.find('+');
        if (plus != order.npos) return sum(order.substr(0, plus), term) + sum(order.substr(plus + 1), term);
        float result = 0;
        for (size_t i = 0; i < order.size(); ++i) {
            const int j = order[i] - '0';
            result = i == 0 ? taps[j] * term(j) : std::fma(taps[j], term(j), result);
        }
        return result;
    }
    // The order for values inside a block, in both passes. Above size 7 the terms simply go from
    // the outermost pair to the centre: size 9 gives "01234".
    std::string mainOrder() const
    {
        std::string order = size == 3 ? "10" : size == 5 ? "102" : size == 7 ? "1023" : "";
        for (int j = 0; size > 7 && j <= r; ++j) order += char('0' + j);
        return order;
    }

    // Whether a value of the stretch [from, to) lies before its blocks or behind them.
    static bool isSingle(int value, int from, int to)
    {
        // Blocks hold 8 values for bytes and 4 for the other types. A long enough stretch starts
        // them at the next multiple of 8, counted from the row's first value, if a large block
        // still fits behind it. For 16-bit values in [3, 42), n is 39, aligned is 8 and 34 values
        // remain, so the blocks cover 8 to 39, while 3 to 7 and 40 to 41 are single.
        const int large = sizeof(T) == 1 ? 32 : 16, small = large / 4, n = to - from;
        int start = from;
        if (n >= (sizeof(T) == 1 ? 32 : 29)) {
            const int aligned = (from + 7) / 8 * 8;
            if (to - aligned >= large) start = aligned;
        }
        return value < start || value >= start + (to - start) / small * small;
    }

    std::string rowOrder(int v) const
    {
        // An edge is treated apart only if its outer pixels are not read from memory and the two
        // edges, r pixels each, don't overlap. A narrower image is one stretch from end to end.
        const bool wide = src.width >= 2 * r;
        const bool left = wide && !(border & qoriEdgeMemLeft), right = wide && !(border & qoriEdgeMemRight);
        const int type = border & 15, last = src.width - 1;
        if (!isFloat && channels == 1 && size == 3 && ((left && v == 0) || (right && v == last))) return "01";
        // The two places at either end have orders of their own, which change with the border
        // type: the last value takes "021" for a constant border and "102" otherwise.
        if (!isFloat && channels == 1 && size == 5) {
            const bool constant = type == qoriEdgeConstant;
            if (left && v == 0) return constant ? "021" : "120";
            if (left && v == 1) return "120";
            if (right && v == last) return constant ? "021" : "102";
            if (right && v == last - 1) return constant ? "120" : type == qoriEdgeReplicate ? "021" : "201";
        }
        // The row falls into up to three stretches, and blocks are counted afresh in each. With r
        // = 2 and 3 channels, a width of 44 with both edges treated apart gives the values 0 to 5,
        // 6 to 125 and 126 to 131.
        const int from = left ? r * channels : 0, to = right ? n - r * channels : n;
        const bool single = v < from ? isSingle(v, 0, from) : v < to ? isSingle(v, from, to) : isSingle(v, to, n);
        if (single && isFloat && size == 5) return "201";
        if (single && !isFloat && size == 7) return "21+30";
        return mainOrder();
    }

    std::vector<float> alongRow(int y) const
    {
        const Bordered pixel{src, border, value};
        // A row that a constant border makes up entirely is not filtered; its values are taken as
        // they are. The rounded taps need not add up to exactly 1, so a filtered constant could
        // differ in its last bit.
        const bool madeUp =
            standsFor(y, src.height, border, border & qoriEdgeMemTop, border & qoriEdgeMemBottom) == constantPixel;
        std::vector<float> row(n);
        for (int v = 0; v < n; ++v) {
            const int x = v / channels, c = v % channels;
            // The two pixels at the distance r - j are added before they are weighted. For r = 2,
            // term 0 joins x - 2 and x + 2, term 1 joins x - 1 and x + 1, and term 2 is the pixel
            // itself.
            auto term = [&](int j) {
                return j == r ? float(pixel(x, y, c)) : float(pixel(x - r + j, y, c) + pixel(x + r - j, y, c));
            };
            row[v] = madeUp ? float(value[c]) : sum(rowOrder(v), term);
        }
        return row;
    }

    T operator()(int x, int y, int c) const
    {
        const int v = x * channels + c;
        // The vertical pass works on the filtered rows, which stay float and are not rounded to T
        // in between. Index y + r is the row itself, and y and y + 2 * r are the outermost pair.
        auto term = [&](int j) { return j == r ? rows[y + r][v] : rows[y + j][v] + rows[y + 2 * r - j][v]; };
        const float result = sum(size == 5 && v >= n - n % 4 ? "201" : mainOrder(), term);
        // std::nearbyint follows the current rounding mode, as the arithmetic before it does. The
        // limits of T are applied after the rounding.
        return isFloat ? T(result)
                       : T(std::clamp(std::nearbyint(result), float(std::numeric_limits<T>::min()),
                                      float(std::numeric_limits<T>::max())));
    }
};

template<class T, int channels>
static void checkBits(const Kind<T, channels>& kind, int width, int height, int size, QoriBorderWord border)
{
    SCOPED_TRACE(testing::Message() << "type " << kind.type << " C" << channels << ", size " << size << ", border "
                                    << std::hex << border << std::dec << ", " << width << "x" << height);
    const float sigma = size / 3.0f;
    // T(-3) wraps to 253 for bytes and to 65533 for uint16_t, so the first border value is near
    // the top of the unsigned types and negative in the others.
    const T values[] = {T(-3), 77, 130};
    const TestImage<T> src(width, height, channels, {.around = inMemory(border, size / 2)});
    Random(width).fill(src);
    // The border values also go into the first pixels, so that src.data() can stand for them in
    // the run in place. This must happen before the model reads the image.
    std::copy_n(values, channels, src.data());
    const Model<T, channels> expected(src, border, values, size, sigma);
    const TestImage<T> dst(width, height, channels);
    smooth(kind, src, dst, size, sigma, border, values);
    EXPECT_TRUE(samePixels(dst, expected));
    smooth(kind, src, src, size, sigma, border, src.data()); // in place, with a value that is overwritten
    EXPECT_TRUE(samePixels(src, dst));
}

TEST(Gaussian, AddsInTheSameOrderWhereverImagesLie)
{
    forEachKind([]<class T, int channels>(const Kind<T, channels>& kind) {
        for (const int size : {3, 5, 7, 9, 15})
            for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x13, 0x26, 0x41, 0x83, 0xC6}) {
                // The widths run from images narrower than the kernel to rows of several blocks.
                // The height lies between 1 and 2 * size: for size 5, a width of 3 gives 1 + 21 %
                // 10 = 2 rows.
                for (int width = 1; width <= 44; ++width)
                    checkBits(kind, width, 1 + width * 7 % (2 * size), size, border);
                checkBits(kind, 94, 4, size, border);
            }
        if constexpr (std::is_same_v<T, float>) checkBits(kind, 1111, 1000, 5, 1); // written past the caches
    });
}

TEST(Gaussian, RoundsAsTheCallerDoes)
{
    // The model needs no setting of its own, since its additions, std::fma and std::nearbyint obey
    // the same mode. It is put back at the end for the tests that follow.
    std::fesetround(FE_DOWNWARD);
    forEachKind([](const auto& kind) {
        for (const int size : {3, 5, 7, 9}) checkBits(kind, 43, 5, size, 1);
    });
    std::fesetround(FE_TONEAREST);
}

TEST(Gaussian, SmoothsASinglePixel)
{
    forEachKind([]<class T, int channels>(const Kind<T, channels>& kind) {
        const TestImage<T> src(7, 7, channels), dst(7, 7, channels);
        Random(1).fill(src, 0, 0);
        std::fill_n(&src.at(3, 3), channels, T(255));
        smooth(kind, src, dst, 5, 1, qoriEdgeReplicate, static_cast<const T*>(nullptr));
        // Indexed by the distance from the bright pixel. The taps are 0.4026, 0.2442 and 0.0545
        // from the centre outwards, so the centre gets 255 * 0.4026 * 0.4026 = 41.3 and its
        // neighbour 255 * 0.2442 * 0.4026 = 25.1. Size 5 reaches two pixels, so the fourth row and
        // column are 0.
        const int quarter[4][4] = {{41, 25, 6, 0}, {25, 15, 3, 0}, {6, 3, 1, 0}, {0, 0, 0, 0}};
        EXPECT_TRUE(samePixels(dst, [&](int x, int y, int c) {
            const int expected = quarter[abs(y - 3)][abs(x - 3)];
            return std::lrint(dst.at(x, y, c)) == expected ? dst.at(x, y, c) : T(expected);
        }));
    });
}

TEST(Gaussian, ClassicAndBorderValueFormsGiveTheSameImage)
{
    forEachKind([]<class T, int channels>(const Kind<T, channels>& kind) {
        const TestImage<T> src(21, 6, channels, {.around = {3, 3, 3, 3}});
        Random(2).fill(src);
        const T values[] = {9, 99, 66};
        for (const QorPixelType specType : {qorPixel8u, qorPixel16u, qorPixel16s, qorPixel32f}) // serves them all
            for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x46}) {
                SCOPED_TRACE(testing::Message() << "type " << kind.type << " C" << channels << ", spec type "
                                                << specType << ", border " << std::hex << border);
                int specSize = 0, bufferSize = 0;
                ASSERT_EQ(qoriFilterGaussianGetBufferSize(src.size(), 7, specType, channels, &specSize, &bufferSize),
                          0);
                const WorkBuffer memory(specSize, 33), buffer(bufferSize);
                auto* spec = reinterpret_cast<QoriFilterGaussianSpec*>(memory.data());
                ASSERT_EQ(qoriFilterGaussianInit(src.size(), 7, 1.5f, border, specType, channels, spec, buffer.data()),
                          0);

                const TestImage<T> expected(21, 6, channels), dst(21, 6, channels);
                smooth(kind, src, expected, 7, 1.5f, border, values);
                typename Kind<T, channels>::Value value{};
                if constexpr (channels == 1) value = *values;
                else value = values;
                EXPECT_EQ(kind.withValue(src.data(), src.step(), dst.data(), dst.step(), src.size(), value, spec,
                                         buffer.data()),
                          0);
                EXPECT_TRUE(samePixels(dst, expected));

                const QoriBorderWord other = 0x13; // the classic form doesn't take the border from the spec
                smooth(kind, src, expected, 7, 1.5f, other, values);
                EXPECT_EQ(kind.classic(src.data(), src.step(), dst.data(), dst.step(), src.size(), other, nullptr, spec,
                                       buffer.data()),
                          0);
                EXPECT_TRUE(samePixels(dst, expected));
            }
    });
}

template<class T>
static std::vector<T> read(const void* from, size_t count)
{
    std::vector<T> values(count);
    std::memcpy(values.data(), from, count * sizeof(T));
    return values;
}

TEST(Gaussian, BuildsTheSpec)
{
    struct Case
    {
        float sigma;
        std::vector<uint32_t> taps; // as bits, the outermost first
    };
    // With a sigma of 1e-30 the neighbours' weights vanish, and the centre's tap is 0x3F800000,
    // which is 1. The number of taps gives the size: four of them make a kernel of 7.
    const Case cases[] = {
        {1, {0x3E8C52B9, 0x3EE75A8E}},
        {1, {0x3D5F2F87, 0x3E7A0FEB, 0x3ECE2434}},
        {1, {0x3B91431A, 0x3D5D34F4, 0x3E77D858, 0x3ECC5051}},
        {8.69f, {0x3E4A17EF, 0x3E4E25DA, 0x3E4F846F}}, // where C libraries differ
        {1e-30f, {0, 0, 0x3F800000}},                  // copies the image
    };
    for (const auto& [sigma, taps] : cases) {
        const int size = 2 * int(taps.size()) - 1;
        alignas(64) uint8_t memory[512] = {}, unused[64];
        auto* spec = reinterpret_cast<QoriFilterGaussianSpecL*>(memory);
        ASSERT_EQ(qoriFilterGaussianInit_L({1, 1}, size, sigma, 1, qorPixel16u, 1, spec, unused), 0);
        // The wide spec has 0 as its fourth int, though a border of 1 was passed. The classic one
        // below stores the border word there.
        EXPECT_TRUE(sameValues(read<int>(memory, 5), std::vector<int>{size, 64, qorPixel16u, 0, 0}));
        EXPECT_TRUE(sameValues(read<uint32_t>(memory + 64, taps.size()), taps));

        // In the classic spec the whole kernel comes first.
        const int inner = 32 * size + 36;
        auto* classic = reinterpret_cast<QoriFilterGaussianSpec*>(memory);
        ASSERT_EQ(qoriFilterGaussianInit({1, 1}, size, sigma, 3, qorPixel32f, 1, classic, unused), 0);
        EXPECT_TRUE(sameValues(read<int>(memory, 5), std::vector<int>{size, 20, qorPixel32f, 3, 0}));
        EXPECT_TRUE(sameValues(read<int>(memory + inner, 3), std::vector<int>{size, 64, qorPixel32f}));
        EXPECT_TRUE(sameValues(read<uint32_t>(memory + (inner + 20 + 63) / 64 * 64, taps.size()), taps));
        // Each tap of the full kernel is stored eight times in a row, and the second half mirrors
        // the first. At size 5, place 25 belongs to tap 3, which equals taps[1].
        for (int i = 0; i < size * 8; ++i)
            EXPECT_NEAR(read<float>(memory + 32, size * 8)[i],
                        std::bit_cast<float>(taps[std::min(i / 8, size - 1 - i / 8)]), 1e-7);
    }

    alignas(64) uint8_t memory[512], unused[64];
    auto* spec = reinterpret_cast<QoriFilterGaussianSpec*>(memory);
    ASSERT_EQ(qoriFilterGaussianInit({1, 1}, 3, 1e-30f, 6, qorPixel8u, 3, spec, unused), 0);
    EXPECT_TRUE(sameValues(read<int>(memory, 5), std::vector<int>{3, 20, qorPixel8u, 6, 12}));
    EXPECT_TRUE(sameValues(read<uint16_t>(memory + 32, 3), std::array<uint16_t, 3>{0, 4096, 0}));
    // Here 32768 stands for 1: 0.27407 * 32768 = 8980.7 and 0.451863 * 32768 = 14806.6. Each tap
    // is rounded by itself, so the three add up to 32769.
    ASSERT_EQ(qoriFilterGaussianInit({1, 1}, 3, 1, 6, qorPixel16s, 3, spec, unused), 0);
    EXPECT_TRUE(sameValues(read<uint16_t>(memory + 32, 3), std::array<uint16_t, 3>{8981, 14807, 8981}));
}

TEST(Gaussian, ReportsSizes)
{
    struct Case
    {
        QoriRegionSize roi;
        int size;
        QorPixelType type;
        int channels;
        int spec, buffer, wideSpec, wideBuffer;
    };
    // The wide spec takes 128 bytes and 4 for each of its r + 1 taps: 136 for size 3, 148 for size
    // 9 and 160 for size 15. The classic one adds 36 bytes and the full kernel, with 32 bytes a
    // tap for float and 16 for the integer types listed: 36 + 96 + 136 = 268 and 36 + 48 + 136 =
    // 220.
    const Case cases[] = {
        {{100, 50}, 3, qorPixel8u, 1, 220, 3336, 136, 1892},     {{100, 50}, 3, qorPixel32f, 1, 268, 4496, 136, 1892},
        {{100, 50}, 3, qorPixel16s, 3, 220, 9112, 136, 4964},    {{100, 2}, 9, qorPixel8u, 1, 328, 6236, 148, 4652},
        {{100, 50}, 15, qorPixel32f, 3, 676, 68720, 160, 19700},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << " C" << c.channels << ", size " << c.size);
        int spec = 0, buffer = 0, init = 0;
        EXPECT_EQ(qoriFilterGaussianGetBufferSize(c.roi, c.size, c.type, c.channels, &spec, &buffer), 0);
        EXPECT_EQ(spec, c.spec);
        EXPECT_EQ(buffer, c.buffer);
        spec = 0;
        EXPECT_EQ(qoriFilterGaussianGetSpecSize(c.size, c.type, c.channels, &spec, &init), 0);
        EXPECT_EQ(spec, c.spec);
        EXPECT_EQ(init, 64);

        int64_t wideSpec = 0, wideBuffer = 0, wideInit = 0;
        const QoriRegionSizeL roi{c.roi.width, c.roi.height};
        EXPECT_EQ(qoriFilterGaussianGetSpecSize_L(c.size, c.type, c.channels, &wideSpec, &wideInit), 0);
        EXPECT_EQ(wideSpec, c.wideSpec);
        EXPECT_EQ(wideInit, 64);
        EXPECT_EQ(qoriFilterGaussianGetBufferSize_L(roi, c.size, c.type, 1, c.channels, &wideBuffer), 0);
        EXPECT_EQ(wideBuffer, c.wideBuffer);
    }
}

// What the calls below write to.
static std::array<uint8_t, 2048> memory;

// A status to expect and the change that provokes it. make is a plain function pointer, so the
// lambdas given for it can't capture anything.
template<class Arguments>
struct Fault
{
    QorResult status;
    void (*make)(Arguments&);
};

// Every fault must be found, before those behind it in the lists and before anything is written.
template<class Arguments, class Call>
static void expectFaults(const Arguments& arguments, Call call,
                         std::initializer_list<std::vector<Fault<Arguments>>> lists)
{
    std::vector<Fault<Arguments>> faults;
    for (const auto& list : lists) faults.insert(faults.end(), list.begin(), list.end());
    // The unspoiled arguments have to pass first, or a refusal would prove nothing about the
    // fault. That call may write, so the memory is cleared after it.
    Arguments good = arguments;
    EXPECT_EQ(call(good), 0);
    memory = {};
    for (size_t i = 0; i < faults.size(); ++i) {
        Arguments faulty = arguments;
        // Later faults with other statuses are made as well, so a check out of order would answer
        // with one of theirs. Those of the same status are left out, as the status could not tell
        // them apart. Fault i is made last because some faults change the same field: a size of
        // 2^30 + 1 gives way to 4 again.
        for (size_t j = faults.size(); --j > i;)
            if (faults[j].status != faults[i].status) faults[j].make(faulty);
        faults[i].make(faulty);
        EXPECT_EQ(call(faulty), faults[i].status) << "fault " << i;
        EXPECT_EQ(memory, decltype(memory)()) << "fault " << i;
    }
}

TEST(Gaussian, RefusesFaultySetups)
{
    struct Setup
    {
        QoriRegionSize roi = {10, 10};
        int size = 5;
        float sigma = 1;
        QoriBorderWord border = 1;
        QorPixelType type = qorPixel8u;
        int channels = 1;
        uint8_t *first = memory.data(), *second = memory.data() + 1024;
    };
    using Faults = std::vector<Fault<Setup>>;
    const Faults first{{-8, [](Setup&s) { s.first = nullptr; }}}, second{{-8, [](Setup&s) { s.second = nullptr; }}};
    const Faults region{{-6, [](Setup& s) { s.roi.height = 0; }}, {-6, [](Setup& s) { s.roi.width = 0; }}};
    const Faults format{{-5, [](Setup& s) { s.size = 4; }},
                        {-5, [](Setup& s) { s.size = 1; }},
                        {-5, [](Setup& s) { s.size = -3; }},
                        {-59, [](Setup& s) { s.type = qorPixel64f; }},
                        {-47, [](Setup& s) { s.channels = 4; }}};
    // The size is odd, so it passes the check of the format, but the bytes of a classic spec for
    // it don't fit into 32 bits. The lists for the wide forms leave it out.
    const Faults tooLarge{{-232, [](Setup& s) { s.size = (1 << 30) + 1; }}};
    // NaN is neither above nor below 0, so a test for sigma <= 0 alone would let it pass.
    const Faults sigma{{-5, [](Setup& s) { s.sigma = 0; }}, {-5, [](Setup& s) { s.sigma = NAN; }}};
    // 0x1F0 has a bit above the lowest eight. 0x32 has type 2 and leaves some sides to be made up
    // by it.
    const Faults border{{-225, [](Setup& s) { s.border = 0x1F0; }}, {-225, [](Setup& s) { s.border = 0x32; }}};
    const Faults untyped{{-225, [](Setup& s) { s.border = 0xF2; }}};

    auto wide = [](QoriRegionSize roi) { return QoriRegionSizeL{roi.width, roi.height}; };
    auto getSpecSizeL = [](const Setup& s) {
        return qoriFilterGaussianGetSpecSize_L(s.size, s.type, s.channels, (int64_t*)s.first, (int64_t*)s.second);
    };
    auto getSpecSize = [](const Setup& s) {
        return qoriFilterGaussianGetSpecSize(s.size, s.type, s.channels, (int*)s.first, (int*)s.second);
    };
    auto getBufferSizeL = [=](const Setup& s) {
        return qoriFilterGaussianGetBufferSize_L(wide(s.roi), s.size, s.type, s.border, s.channels, (int64_t*)s.first);
    };
    auto getBufferSize = [](const Setup& s) {
        return qoriFilterGaussianGetBufferSize(s.roi, s.size, s.type, s.channels, (int*)s.first, (int*)s.second);
    };
    auto initL = [=](const Setup& s) {
        return qoriFilterGaussianInit_L(wide(s.roi), s.size, s.sigma, s.border, s.type, s.channels,
                                        (QoriFilterGaussianSpecL*)s.first, s.second);
    };
    auto init = [](const Setup& s) {
        return qoriFilterGaussianInit(s.roi, s.size, s.sigma, s.border, s.type, s.channels,
                                      (QoriFilterGaussianSpec*)s.first, s.second);
    };
    expectFaults(Setup(), getSpecSizeL, {first, second, format});
    expectFaults(Setup(), getSpecSize, {first, second, format, tooLarge});
    expectFaults(Setup(), getBufferSizeL, {first, region, format, border});
    expectFaults(Setup(), getBufferSize, {first, second, region, format, tooLarge});
    expectFaults(Setup(), initL, {first, second, region, format, sigma, border});
    expectFaults(Setup(), init, {first, second, region, format, tooLarge, sigma, border, untyped});
    // With all four sides in memory no pixel has to be made up by type 2, so the wide setup
    // accepts what the classic one refuses.
    EXPECT_EQ(initL({.border = 0xF2}), 0);
}

TEST(Gaussian, RefusesFaultyRuns)
{
    // Static, because lambdas that become function pointers can't capture, and the defaults of a
    // local struct can't name automatic variables.
    static uint8_t spec[512], classicSpec[512];
    ASSERT_EQ(qoriFilterGaussianInit_L({4, 4}, 3, 1, 1, qorPixel16u, 1, (QoriFilterGaussianSpecL*)spec, spec), 0);
    ASSERT_EQ(qoriFilterGaussianInit({4, 4}, 3, 1, 6, qorPixel16u, 1, (QoriFilterGaussianSpec*)classicSpec, spec), 0);
    static const uint16_t image[32] = {1, 2, 3};
    static const uint8_t evenSize[512] = {4};

    struct Run
    {
        // Two rows of four values lie before the image and two behind it, so a kernel of size 3
        // can read its neighbours from memory.
        const uint16_t* src = image + 8;
        int64_t srcStep = 8;
        uint16_t* dst = (uint16_t*)memory.data();
        int64_t dstStep = 8;
        QoriRegionSize roi = {4, 4};
        QoriBorderWord border = 1;
        const uint16_t* value = nullptr;
        const uint8_t* spec;
        uint8_t* buffer = memory.data() + 512;
    };
    using Faults = std::vector<Fault<Run>>;
    const Faults pointers{{-8, [](Run& r) { r.src = nullptr; }},
                          {-8, [](Run& r) { r.dst = nullptr; }},
                          {-8, [](Run& r) { r.spec = nullptr; }},
                          {-8, [](Run& r) { r.buffer = nullptr; }}};
    const Faults noSteps{{-16, [](Run& r) { r.srcStep = 0; }}, {-16, [](Run& r) { r.dstStep = 0; }}};
    const Faults shortSteps{{-16, [](Run& r) { r.srcStep = 6; }}, {-16, [](Run& r) { r.dstStep = 6; }}};
    const Faults region{{-6, [](Run& r) { r.roi.height = 0; }}};
    const Faults oddSteps{{-108, [](Run& r) { r.srcStep = 9; }}, {-108, [](Run& r) { r.dstStep = 9; }}};
    // 0x16 is a constant border with sides that have to be made up, so the missing value counts as
    // a null pointer.
    const Faults border{{-225, [](Run& r) { r.border = 0x1F0; }},
                        {-8, [](Run& r) { r.border = 0x16; }},
                        {-225, [](Run& r) { r.border = 0x32; }}};
    const Faults kernelSize{{-5, [](Run& r) { r.spec = evenSize; }}};
    const Faults classicForm{{-5, [](Run&r) { r.spec = classicSpec; }}}, otherForm{{-5, [](Run&r) { r.spec = spec; }}};

    auto run = [](const Run& r) {
        return qoriFilterGaussian_16u_C1R_L(r.src, r.srcStep, r.dst, r.dstStep, {r.roi.width, r.roi.height}, r.border,
                                            r.value, (const QoriFilterGaussianSpecL*)r.spec, r.buffer);
    };
    auto classic = [](const Run& r) {
        return qoriFilterGaussian_16u_C1R(r.src, int(r.srcStep), r.dst, int(r.dstStep), r.roi, r.border, r.value,
                                          (const QoriFilterGaussianSpec*)r.spec, r.buffer);
    };
    // The two forms check in different orders. This one looks at short steps before the region and
    // at the spec last, while the classic one first looks just for steps of zero and comes to
    // short ones after the spec.
    expectFaults(Run{.spec = spec}, run, {pointers, shortSteps, region, oddSteps, border, kernelSize, classicForm});
    expectFaults(Run{.spec = classicSpec}, classic,
                 {pointers, noSteps, region, kernelSize, otherForm, shortSteps, oddSteps, border});

    EXPECT_EQ(run({.roi = {-3, 4}, .spec = spec}), -6); // no step is too short for it
    // With all four sides in memory the constant is not needed, so the null value is accepted.
    EXPECT_EQ(run({
                  .border = 0xF6,
                  .spec = spec,
              }),
              0);
    EXPECT_EQ(qoriFilterGaussianBorder_8u_C1R(spec, 4, memory.data(), 4, {4, 4}, 0, nullptr, memory.data()), -8);
}
