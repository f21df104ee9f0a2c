/*
 * Times single derivative kernels on gray images and the reduction of a colour gradient to gray
 * under three norms. The kernel object and its size are chosen at compile time, and the type of
 * the result follows from that of the pixels.
 */
#include "filters/derivative/derivative.h"
#include "qorcv/derivative.h"

#include "support/bench.h"

using namespace qor;
using namespace qor::filters::derivative;

template<class Pixel, int K, class Which>
static void measureDerivative(const std::string& name, const Which& derivative)
{
    bench::measure<Pixel, Derived<Pixel>>(name, [=](auto src, auto dst) {
        // K has to match the kernel object, as it is given separately: scharrX goes with 3, like
        // the 3x3 Sobel.
        derive<K>(derivative, imageOf<1, const Pixel>(src.data, src.step, src.size),
                  imageOf(dst.data, dst.step, dst.size), Border(qoriEdgeReplicate), Pixel(0));
    });
}

template<class T>
static void measureGray(const std::string& name,
                        QorResult (*gray)(const T*, int32_t, T*, int32_t, QoriRegionSize, QoriNormCode))
{
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1, qoriNormL2})
        bench::measure<T, T>(name + ", norm " + std::to_string(norm),
                             [=](auto src, auto dst) {
                                 // The format gives both pictures three channels, but the result
                                 // has one, so its rows are packed: 640 floats take 2560 bytes,
                                 // not 7680.
                                 return gray(src.data, src.step, dst.data, dst.size.width * sizeof(T), dst.size, norm);
                             },
                             {.channels = 3});
}

void bench::cases()
{
    measureGray("qoriGradientColorToGray_8u_C3C1R", qoriGradientColorToGray_8u_C3C1R);
    measureGray("qoriGradientColorToGray_16u_C3C1R", qoriGradientColorToGray_16u_C3C1R);
    measureGray("qoriGradientColorToGray_32f_C3C1R", qoriGradientColorToGray_32f_C3C1R);
    measureDerivative<uint8_t, 3>("8u16s Sobel 3x3", sobelX);
    measureDerivative<uint8_t, 5>("8u16s Sobel 5x5", sobelY);
    measureDerivative<uint8_t, 3>("8u16s Scharr", scharrX);
    measureDerivative<float, 3>("32f Sobel 3x3", sobelX);
    measureDerivative<float, 5>("32f Sobel 5x5", sobelY);
    measureDerivative<float, 3>("32f Scharr", scharrX);
}
