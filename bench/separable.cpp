/*
 * Times separable filters on noise images with kernels of four lengths. For each function and
 * length, measureRuns registers a case whose preparation asks for the buffer size, builds a Spec
 * and moves both into the closure that is timed, so setting up stays outside the clock. The cases
 * run only after cases() has returned, which is why the closures capture by value.
 */
#include "support/bench.h"

#include <qorcv/separable.h>

// A spec with as many taps both ways. It may move together with its memory, but not be copied.
template<class Tap>
class Spec
{
public:
    explicit Spec(int length)
    {
        const QoriRegionSize size{length, length};
        const std::vector<Tap> taps(length, Tap(1));
        int32_t bytes = 0;
        qoriFilterSeparableGetSpecSize(size, tapsType, 1, &bytes);
        memory.resize(bytes);
        // Only the branch for Tap is compiled, as the pointers to the taps would not fit the other
        // function. The same taps serve rows and columns.
        if constexpr (tapsType == qorPixel16s)
            qoriFilterSeparableInit_16s(taps.data(), taps.data(), size, length, 0, qorPixel8u, 1, get());
        else qoriFilterSeparableInit_32f(taps.data(), taps.data(), size, qorPixel32f, 1, get());
    }
    // Moving a vector hands over its heap block, so the address behind get() survives when the
    // closure that owns the spec is moved. Declaring this constructor also removes the implicit
    // copy.
    Spec(Spec&&) = default;

    QoriFilterSeparableSpec* get() { return reinterpret_cast<QoriFilterSeparableSpec*>(memory.data()); }

    static constexpr QorPixelType tapsType = std::is_same_v<Tap, float> ? qorPixel32f : qorPixel16s;

private:
    std::vector<uint8_t> memory;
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
            qoriFilterSeparableGetBufferSize(src.size, {length, length}, qorPixel8u, Spec<Tap>::tapsType, channels,
                                             &bytes);
            // It is mutable because get() and buffer.data() must yield pointers to non-const
            // memory. The spec is built right in the capture, since it could not be copied in.
            return [=, spec = Spec<Tap>(length), buffer = std::vector<uint8_t>(bytes)]() mutable {
                static const S values[4] = {};
                Value value;
                // Value is either a pointer to border values or a single one, depending on the
                // function; four zeros do for up to four channels.
                if constexpr (std::is_pointer_v<Value>) value = values;
                else value = 0;
                return run(src.data, src.step, dst.data, dst.step, src.size, qoriEdgeReplicate, value, spec.get(),
                           buffer.data());
            };
        };
        bench::measure<S, D>(std::string(name) + ", " + std::to_string(length) + " taps", prepare,
                             {.channels = channels});
    }
}

void bench::cases()
{
    // Only Tap is written out; S, D and Value follow from the function's signature. The channel
    // count must match the function, as it sets both the image format and the buffer size.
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
