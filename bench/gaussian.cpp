/*
 * Times Gaussian filters over pixel types, one and three channels, and kernels from 3 to 15. For
 * each size the spec and the buffer are made first, then moved into the closure that filters.
 * Types and channels are named twice, in the function and in the arguments, and have to agree.
 */
#include "support/bench.h"

#include <qorcv/gaussian.h>

template<class T, class Filter>
static void measureSizes(const std::string& name, Filter filter, QorPixelType type, int channels,
                         bench::Format format = {})
{
    // Sets the pictures' channels from the same number that the spec is built with, whatever the
    // given format says.
    format.channels = channels;
    for (const int kernelSize : {3, 5, 7, 9, 15})
        bench::measure<T, T>(
            name + ", size " + std::to_string(kernelSize),
            [=](auto src, auto dst) {
                int specSize = 0, bufferSize = 0;
                qoriFilterGaussianGetBufferSize(src.size, kernelSize, type, channels, &specSize, &bufferSize);
                std::vector<uint8_t> spec(specSize), buffer(bufferSize);
                auto* built = reinterpret_cast<QoriFilterGaussianSpec*>(spec.data());
                // Sigma grows with the kernel, from 0.6 for size 3 to 3 for size 15. The buffer
                // serves as scratch memory here and again in each filter call.
                qoriFilterGaussianInit(src.size, kernelSize, kernelSize / 5.0f, qoriEdgeReplicate, type, channels,
                                       built, buffer.data());
                // `built` is not used in the closure: the pointer is taken afresh from the
                // captured spec, so it holds even if the closure is copied.
                return [=, spec = std::move(spec), buffer = std::move(buffer)]() mutable {
                    return filter(src.data, src.step, dst.data, dst.step, src.size, qoriEdgeReplicate, nullptr,
                                  reinterpret_cast<const QoriFilterGaussianSpec*>(spec.data()), buffer.data());
                };
            },
            format);
}

void bench::cases()
{
    measureSizes<uint8_t>("qoriFilterGaussian_8u_C1R", qoriFilterGaussian_8u_C1R, qorPixel8u, 1);
    measureSizes<uint16_t>("qoriFilterGaussian_16u_C1R", qoriFilterGaussian_16u_C1R, qorPixel16u, 1);
    measureSizes<int16_t>("qoriFilterGaussian_16s_C1R", qoriFilterGaussian_16s_C1R, qorPixel16s, 1);
    measureSizes<float>("qoriFilterGaussian_32f_C1R", qoriFilterGaussian_32f_C1R, qorPixel32f, 1);
    measureSizes<uint8_t>("qoriFilterGaussian_8u_C3R", qoriFilterGaussian_8u_C3R, qorPixel8u, 3);
    measureSizes<uint16_t>("qoriFilterGaussian_16u_C3R", qoriFilterGaussian_16u_C3R, qorPixel16u, 3);
    measureSizes<int16_t>("qoriFilterGaussian_16s_C3R", qoriFilterGaussian_16s_C3R, qorPixel16s, 3);
    measureSizes<float>("qoriFilterGaussian_32f_C3R", qoriFilterGaussian_32f_C3R, qorPixel32f, 3);
    measureSizes<uint8_t>("64x48, qoriFilterGaussian_8u_C1R", qoriFilterGaussian_8u_C1R, qorPixel8u, 1, bench::small);
}
