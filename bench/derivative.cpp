#include "filters/derivative/derivative.h"
#include "qorcv/derivative.h"

#include "support/bench.h"

using namespace qor;

// Derives an image of 1600x1000 pixels, or as many in a narrow one in the same memory.
template<class Pixel, class Result, int K, class Which>
static void measureDerivative(const std::string& name, const Which& which)
{
    for (const ptrdiff_t width : {1600, 16}) {
        const ptrdiff_t height = 1600000 / width;
        bench::measure<Pixel, Result>(
            name + ", " + std::to_string(width) + "x" + std::to_string(height),
            [=](auto src, auto dst) {
                auto step = [&](auto image) { return width == 16 ? width * sizeof(*image.data) : image.step; };
                derive<K>(which, Image<const Pixel>{src.data, ptrdiff_t(step(src)), width, height},
                          Image<Result>{dst.data, ptrdiff_t(step(dst)), width, height}, Border(qoriEdgeReplicate),
                          Pixel(0));
            },
            {.width = 1600, .height = 1000});
    }
}

template<class T, class Function>
static void measureGray(const std::string& name, Function* function)
{
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1, qoriNormL2})
        bench::measure<T, T>(
            name + ", norm " + std::to_string(norm),
            [=](auto src, auto dst) { return function(src.data, src.step, dst.data, dst.step, dst.size, norm); },
            {.channels = 3});
}

void bench::cases()
{
    measureGray<uint8_t>("qoriGradientColorToGray_8u_C3C1R", qoriGradientColorToGray_8u_C3C1R);
    measureGray<uint16_t>("qoriGradientColorToGray_16u_C3C1R", qoriGradientColorToGray_16u_C3C1R);
    measureGray<float>("qoriGradientColorToGray_32f_C3C1R", qoriGradientColorToGray_32f_C3C1R);
    measureDerivative<uint8_t, int16_t, 3>("Sobel across columns, 3x3, 8u16s", sobelX);
    measureDerivative<uint8_t, int16_t, 5>("Sobel across columns, 5x5, 8u16s", sobelX);
    measureDerivative<uint8_t, int16_t, 3>("Sobel across rows, 3x3, 8u16s", sobelY);
    measureDerivative<uint8_t, int16_t, 5>("Sobel across rows, 5x5, 8u16s", sobelY);
    measureDerivative<uint8_t, int16_t, 3>("Scharr across columns, 8u16s", scharrX);
    measureDerivative<float, float, 3>("Sobel across columns, 3x3, 32f", sobelX);
    measureDerivative<float, float, 5>("Sobel across columns, 5x5, 32f", sobelX);
    measureDerivative<float, float, 3>("Sobel across rows, 3x3, 32f", sobelY);
    measureDerivative<float, float, 5>("Sobel across rows, 5x5, 32f", sobelY);
    measureDerivative<float, float, 3>("Scharr across columns, 32f", scharrX);
}
