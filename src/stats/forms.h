// The forms in which a caller names the pixels to be measured: one image or two, with a mask or without, one channel or
// one of three. A measure tells by `resultsNeeded` whether a null result is an error, and by `sourceFirst` whether the
// source's step is checked completely before the mask's; `Measure::of(area, results...)` does the work.
#pragma once

#include "frame/rounding.h"
#include "stats/pixels.h"

namespace qor::stats {

template<class Measure, int channels, bool masked, class T, size_t count, class... Results>
QorResult measureArea(const std::array<Image<const T>, count>& images, const Image<const uint8_t>& mask, int coi,
                      Results*... results)
{
    if (Measure::resultsNeeded && (!results || ...)) return qorResultNullPointer;
    constexpr bool sourceFirst = Measure::template sourceFirst<T, count>;
    if (const QorResult fault =
            masked ? checkWithSources<sourceFirst>(images, mask) : checkWithSources<sourceFirst>(images))
        return fault;
    if (coi < 1 || coi > channels) return qorResultChannelOfInterestOutside;
    const Area<T, count, channels, masked> area{images, mask, Channel<T, channels>(coi - 1)};
    QorResult result;
    // What a mask leaves out is computed with before it is dropped.
    runQuietlyIf<masked && isFloat<T>>([&] { result = Measure::of(area, results...); });
    return result;
}

template<class Measure, class T, class... Results>
QorResult measure(const T* src, int srcStep, QoriRegionSize roi, Results*... results)
{
    return measureArea<Measure, 1, false>(std::array{imageOf(src, srcStep, roi)}, {}, 1, results...);
}

template<class Measure, class T, class... Results>
QorResult measure(const T* src, int srcStep, QoriRegionSize roi, int coi, Results*... results)
{
    return measureArea<Measure, 3, false>(std::array{imageOf<3>(src, srcStep, roi)}, {}, coi, results...);
}

template<class Measure, class T, class... Results>
QorResult measure(const T* src, int srcStep, const uint8_t* mask, int maskStep, QoriRegionSize roi, Results*... results)
{
    return measureArea<Measure, 1, true>(std::array{imageOf(src, srcStep, roi)}, imageOf(mask, maskStep, roi), 1,
                                         results...);
}

template<class Measure, class T, class... Results>
QorResult measure(const T* src, int srcStep, const uint8_t* mask, int maskStep, QoriRegionSize roi, int coi,
                  Results*... results)
{
    return measureArea<Measure, 3, true>(std::array{imageOf<3>(src, srcStep, roi)}, imageOf(mask, maskStep, roi), coi,
                                         results...);
}

template<class Measure, class T, class... Results>
QorResult measure(const T* src1, int src1Step, const T* src2, int src2Step, const uint8_t* mask, int maskStep,
                  QoriRegionSize roi, Results*... results)
{
    return measureArea<Measure, 1, true>(std::array{imageOf(src1, src1Step, roi), imageOf(src2, src2Step, roi)},
                                         imageOf(mask, maskStep, roi), 1, results...);
}

template<class Measure, class T, class... Results>
QorResult measure(const T* src1, int src1Step, const T* src2, int src2Step, const uint8_t* mask, int maskStep,
                  QoriRegionSize roi, int coi, Results*... results)
{
    return measureArea<Measure, 3, true>(std::array{imageOf<3>(src1, src1Step, roi), imageOf<3>(src2, src2Step, roi)},
                                         imageOf(mask, maskStep, roi), coi, results...);
}

} // namespace qor::stats
