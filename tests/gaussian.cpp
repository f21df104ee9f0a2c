#include <qorcv/gaussian.h>

#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"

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
    using Pixel = T;
    static constexpr QorPixelType type = typeOf<T>;
    static constexpr int channels = channelCount;
    using Value = std::conditional_t<channels == 1, T, const T*>;

    QorResult (*run)(const T*, int64_t, T*, int64_t, QoriRegionSizeL, QoriBorderWord, const T*,
                     const QoriFilterGaussianSpecL*, uint8_t*);
    QorResult (*classic)(const T*, int32_t, T*, int32_t, QoriRegionSize, QoriBorderWord, const T*,
                         const QoriFilterGaussianSpec*, uint8_t*);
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
    const int r = size / 2, n = src.width * channels;
    std::vector<std::vector<float>> rows;

    Model(const TestImage<T>& src, QoriBorderWord border, const T* value, int size, float sigma)
        : src(src), border(border), value(value), size(size)
    {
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
    std::string mainOrder() const
    {
        std::string order = size == 3 ? "10" : size == 5 ? "102" : size == 7 ? "1023" : "";
        for (int j = 0; size > 7 && j <= r; ++j) order += char('0' + j);
        return order;
    }

    // Whether a value of the stretch [from, to) lies before its blocks or behind them.
    static bool isSingle(int value, int from, int to)
    {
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
        const bool wide = src.width >= 2 * r;
        const bool left = wide && !(border & qoriEdgeMemLeft), right = wide && !(border & qoriEdgeMemRight);
        const int type = border & 15, last = src.width - 1;
        if (!isFloat && channels == 1 && size == 3 && ((left && v == 0) || (right && v == last))) return "01";
        if (!isFloat && channels == 1 && size == 5) {
            const bool constant = type == qoriEdgeConstant;
            if (left && v == 0) return constant ? "021" : "120";
            if (left && v == 1) return "120";
            if (right && v == last) return constant ? "021" : "102";
            if (right && v == last - 1) return constant ? "120" : type == qoriEdgeReplicate ? "021" : "201";
        }
        const int from = left ? r * channels : 0, to = right ? n - r * channels : n;
        const bool single = v < from ? isSingle(v, 0, from) : v < to ? isSingle(v, from, to) : isSingle(v, to, n);
        if (single && isFloat && size == 5) return "201";
        if (single && !isFloat && size == 7) return "21+30";
        return mainOrder();
    }

    std::vector<float> alongRow(int y) const
    {
        const Bordered pixel{src, border, value};
        const bool madeUp =
            standsFor(y, src.height, border, border & qoriEdgeMemTop, border & qoriEdgeMemBottom) == constantPixel;
        std::vector<float> row(n);
        for (int v = 0; v < n; ++v) {
            const int x = v / channels, c = v % channels;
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
        auto term = [&](int j) { return j == r ? rows[y + r][v] : rows[y + j][v] + rows[y + 2 * r - j][v]; };
        const float result = sum(size == 5 && v >= n - n % 4 ? "201" : mainOrder(), term);
        return isFloat ? T(result)
                       : T(std::clamp(std::nearbyint(result), float(std::numeric_limits<T>::min()),
                                      float(std::numeric_limits<T>::max())));
    }
};

TEST(Gaussian, AddsInTheSameOrderWhereverImagesLie)
{
    forEachKind([]<class T, int channels>(const Kind<T, channels>& kind) {
        auto check = [&](int width, int height, int size, QoriBorderWord border) {
            SCOPED_TRACE(testing::Message()
                         << "type " << kind.type << " C" << channels << ", size " << size << ", border " << std::hex
                         << border << std::dec << ", " << width << "x" << height);
            const float sigma = size / 3.0f;
            const T values[] = {T(-3), 77, 130};
            const TestImage<T> src(width, height, channels, {.around = inMemory(border, size / 2)});
            Random(width).fill(src);
            const Model<T, channels> expected(src, border, values, size, sigma);
            const TestImage<T> dst(width, height, channels);
            smooth(kind, src, dst, size, sigma, border, values);
            EXPECT_TRUE(samePixels(dst, expected));
            if (border < 16) {
                smooth(kind, src, src, size, sigma, border, values);
                EXPECT_TRUE(samePixels(src, dst));
            }
        };
        for (const int size : {3, 5, 7, 9, 15})
            for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x13, 0x26, 0x41, 0x83, 0xC6}) {
                for (int width = 1; width <= 2 * size; ++width) check(width, 1 + width * 7 % (2 * size), size, border);
                for (const int width : {37, 50, 94}) check(width, 4, size, border);
            }
        if (std::is_same_v<T, float> && channels == 1) check(1111, 1000, 5, 1); // written past the caches
    });
}
