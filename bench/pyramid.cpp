/*
 * Times one step down and one step up between neighbouring levels of an image pyramid, for several
 * rates and kernels. A Case supplies the label, the taps in the type that a form expects, and the
 * size of the coarser level. measureDown and measureUp share one pattern: ask for the sizes,
 * allocate, initialise the state, and return a closure that makes just the call. MEASURE derives
 * the functions for both from the suffix of one form.
 */
#include "support/bench.h"

#include <qorcv/pyramid.h>

// Both images have the size of the finer level, by whose pixels the time is divided; the coarser one is a corner.

struct Case
{
    // Kept as text beside the number, because std::to_string(1.5f) would give 1.500000.
    const char* rateName;
    float rate;
    std::vector<int> kernel;

    std::string name() const
    {
        std::string text = std::string(", rate ") + rateName + ",";
        // Up to five taps are spelled out, as in ", rate 2, 1 2 1"; a longer kernel gives its
        // count, as in ", rate 1.5, 15 taps".
        if (kernel.size() > 5) return text.append(" ").append(std::to_string(kernel.size())).append(" taps");
        for (const int tap : kernel) text.append(" ").append(std::to_string(tap));
        return text;
    }
    template<class T>
    auto taps() const
    {
        // Float pixels take float taps, the integer types int16_t.
        return std::vector<std::conditional_t<std::is_same_v<T, float>, float, int16_t>>(kernel.begin(), kernel.end());
    }
    QoriRegionSize below(QoriRegionSize size) const
    {
        // The parameter is a copy, so it can serve as input and output without changing the
        // caller's size.
        qoriGetPyramidDownROI(size, &size, rate);
        return size;
    }
};

static const std::vector<int> binomial{1, 4, 6, 4, 1}, five{3, 11, 17, 11, 3}, seven{1, 6, 15, 20, 15, 6, 1},
    fifteen{1, 2, 4, 7, 11, 15, 18, 19, 18, 15, 11, 7, 4, 2, 1};

template<class T>
static void measureDown(const std::string& form, int channels, auto getSize, auto init, auto run)
{
    // The first element names its type so that the type of the list can be deduced; the braces
    // after it then become Case as well.
    for (const Case& c : {Case{"2", 2, binomial},
                          {"2", 2, {1, 2, 1}},
                          {"2", 2, five},
                          {"2", 2, seven},
                          {"1.5", 1.5f, five},
                          {"1.5", 1.5f, fifteen},
                          {"3.7", 3.7f, five}})
        bench::measure<T, T>("qoriPyramidLayerDown_" + form + c.name(),
                             [=](auto src, auto dst) {
                                 int stateSize = 0, bufferSize = 0;
                                 getSize(src.size, int(c.kernel.size()), &stateSize, &bufferSize, c.rate);
                                 std::vector<uint8_t> block(stateSize), buffer(bufferSize);
                                 QoriPyramidLayerDownState* state = nullptr;
                                 init(&state, src.size, c.taps<T>().data(), int(c.kernel.size()), qoriPyramidBilinear,
                                      block.data(), buffer.data(), c.rate);
                                 // The block is moved, not copied: a move hands over the storage
                                 // itself, so the state that init set up in it keeps its address.
                                 return [=, block = std::move(block), coarse = c.below(src.size)] {
                                     return run(src.data, src.step, src.size, dst.data, dst.step, coarse, state);
                                 };
                             },
                             {.channels = channels});
}

template<class T>
static void measureUp(const std::string& form, int channels, auto getSize, auto init, auto run)
{
    for (const Case& c : {Case{"2", 2, binomial}, {"2", 2, five}, {"1.5", 1.5f, five}, {"1.5", 1.5f, fifteen}})
        bench::measure<T, T>("qoriPyramidLayerUp_" + form + c.name(),
                             [=](auto src, auto dst) {
                                 int stateSize = 0;
                                 // Going up, the output is the finer level, so sizes and state go
                                 // by dst and not by src.
                                 getSize(dst.size, int(c.kernel.size()), &stateSize, c.rate);
                                 std::vector<uint8_t> block(stateSize);
                                 QoriPyramidLayerUpState* state = nullptr;
                                 init(&state, dst.size, c.taps<T>().data(), int(c.kernel.size()), qoriPyramidBilinear,
                                      block.data(), c.rate);
                                 // The block is moved for the same reason as in measureDown. Here
                                 // the coarse size limits what is read from src, and dst is
                                 // written at its full size.
                                 return [=, block = std::move(block), coarse = c.below(dst.size)] {
                                     return run(src.data, src.step, coarse, dst.data, dst.step, dst.size, state);
                                 };
                             },
                             {.channels = channels});
}

// The suffix becomes the label through # and the function names through ##. This expands to two
// statements, so it can't be the body of an if without braces.
#define MEASURE(T, form, channels)                                                                                     \
    measureDown<T>(#form, channels, qoriPyramidLayerDownGetSize_##form, qoriPyramidLayerDownInit_##form,               \
                   qoriPyramidLayerDown_##form);                                                                       \
    measureUp<T>(#form, channels, qoriPyramidLayerUpGetSize_##form, qoriPyramidLayerUpInit_##form,                     \
                 qoriPyramidLayerUp_##form)

void bench::cases()
{
    // The type and the channel count must agree with the suffix, as nothing derives them from it.
    MEASURE(uint8_t, 8u_C1R, 1);
    MEASURE(uint8_t, 8u_C3R, 3);
    MEASURE(uint16_t, 16u_C1R, 1);
    MEASURE(uint16_t, 16u_C3R, 3);
    MEASURE(float, 32f_C1R, 1);
    MEASURE(float, 32f_C3R, 3);
}
