#include "support/bench.h"

#include <qorcv/separable.h>

template<class Tap>
struct Kernel
{
    std::vector<Tap> taps;
    std::vector<uint8_t> spec;
    QoriRegionSize size;

    explicit Kernel(int length) : taps(length, Tap(1)), size{length, length}
    {
        const bool whole = std::is_same_v<Tap, int16_t>;
        int32_t bytes = 0;
        qoriFilterSeparableGetSpecSize(size, whole ? qorPixel16s : qorPixel32f, 1, &bytes);
        spec.resize(bytes);
        if constexpr (std::is_same_v<Tap, int16_t>)
            qoriFilterSeparableInit_16s(taps.data(), taps.data(), size, length, 0, qorPixel8u, 1, get());
        else qoriFilterSeparableInit_32f(taps.data(), taps.data(), size, qorPixel32f, 1, get());
    }
    QoriFilterSeparableSpec* get() { return reinterpret_cast<QoriFilterSeparableSpec*>(spec.data()); }
};

// Measures a run with kernels of several lengths.
template<class Tap, class S, class D, class Value>
void measureRuns(const char* name, int channels,
                 QorResult (*run)(const S*, int32_t, D*, int32_t, QoriRegionSize, QoriBorderWord, Value,
                                  const QoriFilterSeparableSpec*, uint8_t*))
{
    for (const int length : {3, 5, 9, 15}) {
        auto prepare = [=](auto src, auto dst) {
            int32_t bytes = 0;
            const QorPixelType tapsType = std::is_same_v<Tap, int16_t> ? qorPixel16s : qorPixel32f;
            qoriFilterSeparableGetBufferSize(src.size, {length, length}, qorPixel8u, tapsType, channels, &bytes);
            return [=, kernel = Kernel<Tap>(length), buffer = std::vector<uint8_t>(bytes)]() mutable {
                static const S values[4] = {};
                Value value;
                if constexpr (std::is_pointer_v<Value>) value = values;
                else value = 0;
                return run(src.data, src.step, dst.data, dst.step, src.size, qoriEdgeReplicate, value, kernel.get(),
                           buffer.data());
            };
        };
        bench::measure<S, D>(std::string(name) + ", " + std::to_string(length) + " taps", prepare,
                             {.channels = channels});
    }
}

void bench::cases()
{
    measureRuns<int16_t>("qoriFilterSeparable_8u_C1R", 1, qoriFilterSeparable_8u_C1R);
    measureRuns<int16_t>("qoriFilterSeparable_8u_C3R", 3, qoriFilterSeparable_8u_C3R);
    measureRuns<int16_t>("qoriFilterSeparable_8u_C4R", 4, qoriFilterSeparable_8u_C4R);
    measureRuns<int16_t>("qoriFilterSeparable_8u16s_C1R", 1, qoriFilterSeparable_8u16s_C1R);
    measureRuns<int16_t>("qoriFilterSeparable_16s_C1R", 1, qoriFilterSeparable_16s_C1R);
    measureRuns<int16_t>("qoriFilterSeparable_16s_C3R", 3, qoriFilterSeparable_16s_C3R);
    measureRuns<int16_t>("qoriFilterSeparable_16s_C4R", 4, qoriFilterSeparable_16s_C4R);
    measureRuns<float>("qoriFilterSeparable_16u_C1R", 1, qoriFilterSeparable_16u_C1R);
    measureRuns<float>("qoriFilterSeparable_16u_C3R", 3, qoriFilterSeparable_16u_C3R);
    measureRuns<float>("qoriFilterSeparable_16u_C4R", 4, qoriFilterSeparable_16u_C4R);
    measureRuns<float>("qoriFilterSeparable_32f_C1R", 1, qoriFilterSeparable_32f_C1R);
    measureRuns<float>("qoriFilterSeparable_32f_C3R", 3, qoriFilterSeparable_32f_C3R);
    measureRuns<float>("qoriFilterSeparable_32f_C4R", 4, qoriFilterSeparable_32f_C4R);
}
