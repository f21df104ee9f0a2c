#include "filters/derivative/derivative.h"
#include "qorcv/derivative.h"

#include "support/bench.h"

using namespace qor;

// Derives 1600x1000 pixels, and as many of a narrow image in the same memory.
template<class Pixel, class Result, int K, class Which>
static void measureDerivative(const std::string& name, const Which& derivative)
{
    for (const ptrdiff_t width : {1600, 16}) {
        const ptrdiff_t height = 1600000 / width;
        bench::measure<Pixel, Result>(
            name + " in " + std::to_string(width) + "x" + std::to_string(height),
            [=](auto src, auto dst) {
                derive<K>(derivative, Image<const Pixel>{src.data, ptrdiff_t(width * sizeof(Pixel)), width, height},
                          Image<Result>{dst.data, ptrdiff_t(width * sizeof(Result)), width, height},
                          Border(qoriEdgeReplicate), Pixel(0));
            },
            {.width = 1600, .height = 1000});
    }
}

template<class T>
static void measureGray(const std::string& name,
                        QorResult (*gray)(const T*, int32_t, T*, int32_t, QoriRegionSize, QoriNormCode))
{
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1, qoriNormL2})
        bench::measure<T, T>(name + ", norm " + std::to_string(norm),
                             [=](auto src, auto dst) {
                                 return gray(src.data, src.step, dst.data, dst.size.width * sizeof(T), dst.size, norm);
                             },
                             {.channels = 3});
}

void bench::cases()
{
    measureGray("qoriGradientColorToGray_8u_C3C1R", qoriGradientColorToGray_8u_C3C1R);
    measureGray("qoriGradientColorToGray_16u_C3C1R", qoriGradientColorToGray_16u_C3C1R);
    measureGray("qoriGradientColorToGray_32f_C3C1R", qoriGradientColorToGray_32f_C3C1R);
    measureDerivative<uint8_t, int16_t, 3>("8u16s Sobel 3x3", sobelX);
    measureDerivative<uint8_t, int16_t, 5>("8u16s Sobel 5x5", sobelY);
    measureDerivative<uint8_t, int16_t, 3>("8u16s Scharr", scharrX);
    measureDerivative<float, float, 3>("32f Sobel 3x3", sobelX);
    measureDerivative<float, float, 5>("32f Sobel 5x5", sobelY);
    measureDerivative<float, float, 3>("32f Scharr", scharrX);
}
