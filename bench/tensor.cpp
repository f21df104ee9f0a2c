/*
 * Times Harris, eigenvalue and line suppression functions over a range of kernel and window sizes.
 * Each helper registers a case whose preparation allocates the work buffer for the image at hand
 * and moves it into the timed closure. A Sizes is copied along the whole way, so that the buffer
 * query, the call and the name in the table agree.
 */
#include "qorcv/features.h"

#include "support/bench.h"

namespace {

struct Sizes
{
    int kernel, window;

    std::string name() const { return ", kernel " + std::to_string(kernel) + ", window " + std::to_string(window); }
    // Writes the digit twice: 3 gives 33 and 5 gives 55. This works only for kernels of one digit.
    QoriMaskCode mask() const { return 11 * kernel; }
};

// The query must get the same roi, mask and window as the call that uses the buffer. Line
// suppression takes its buffer from here, too.
std::vector<uint8_t> bufferForHarris(QoriRegionSize roi, Sizes sizes)
{
    int32_t bytes = 0;
    qoriHarrisCornerGetBufferSize(roi, sizes.mask(), sizes.window, qorPixel32f, 1, &bytes);
    return std::vector<uint8_t>(bytes);
}

template<class Pixel>
void measureHarris(const std::string& name, auto* harris, Sizes sizes, bench::Format format = {})
{
    // The registered benchmark keeps this closure until it runs, so it holds just the function
    // pointer and the sizes; the buffer is made when the case starts.
    auto prepare = [=](auto src, auto dst) {
        return [=, buffer = bufferForHarris(src.size, sizes)]() mutable {
            return harris(src.data, src.step, dst.data, dst.step, src.size, qoriDerivSobel, sizes.mask(), sizes.window,
                          0.04f, 1, qoriEdgeReplicate, 0, buffer.data());
        };
    };
    bench::measure<Pixel, float>(name + sizes.name(), prepare, format);
}

// Both images have `channels`; of the source only the first values of each row are read.
template<class Pixel>
void measureEigen(const std::string& name, auto* eigen, Sizes sizes, int channels)
{
    auto prepare = [=](auto src, auto dst) {
        int32_t bytes = 0;
        qoriMinEigenValGetBufferSize_32f_C1R(src.size, sizes.kernel, sizes.window, &bytes);
        return [=, buffer = std::vector<uint8_t>(bytes)]() mutable {
            return eigen(src.data, src.step, dst.data, dst.step, src.size, qoriEigenSobel, sizes.kernel, sizes.window,
                         buffer.data());
        };
    };
    // The format holds for the source, too, so with six channels the memcpy also counts source
    // bytes that are not read.
    bench::measure<Pixel, float>(name + sizes.name(), prepare, {.channels = channels});
}

void measureLineSuppression(Sizes sizes)
{
    bench::measure<uint8_t, uint8_t, uint8_t>(
        "qoriLineSuppression_8u_C1R" + sizes.name(), [=](auto src, auto features, auto dst) {
            // The features are plain noise like the source, not the output of a corner function.
            return [=, buffer = bufferForHarris(src.size, sizes)]() mutable {
                return qoriLineSuppression_8u_C1R(src.data, src.step, features.data, features.step, dst.data, dst.step,
                                                  src.size, qoriDerivSobel, sizes.mask(), sizes.window, 12,
                                                  qoriEdgeReplicate, 0, buffer.data());
            };
        });
}

} // namespace

void bench::cases()
{
    // The first pair names its type because the element type of the list is deduced from it; the
    // bare pairs then convert to it.
    for (const Sizes sizes : {Sizes{3, 3}, {3, 5}, {5, 5}, {3, 7}, {3, 31}, {3, 101}}) {
        measureHarris<uint8_t>("qoriHarrisCorner_8u32f_C1R", qoriHarrisCorner_8u32f_C1R, sizes);
        measureHarris<float>("qoriHarrisCorner_32f_C1R", qoriHarrisCorner_32f_C1R, sizes);
    }
    // With only 16 pixels in a row, work done once per row weighs heavily in the time per pixel:
    // 2000 rows here hold 32,000 pixels, fewer than 17 rows of the usual image.
    const Format narrow{.width = 16, .height = 2000};
    measureHarris<uint8_t>("qoriHarrisCorner_8u32f_C1R, 16 wide", qoriHarrisCorner_8u32f_C1R, {3, 3}, narrow);
    measureHarris<float>("qoriHarrisCorner_32f_C1R, 16 wide", qoriHarrisCorner_32f_C1R, {3, 3}, narrow);
    for (const Sizes sizes : {Sizes{3, 3}, {3, 5}, {5, 5}}) {
        measureLineSuppression(sizes);
        measureEigen<uint8_t>("qoriMinEigenVal_8u32f_C1R", qoriMinEigenVal_8u32f_C1R, sizes, 1);
        measureEigen<float>("qoriMinEigenVal_32f_C1R", qoriMinEigenVal_32f_C1R, sizes, 1);
    }
    // Six channels give every destination pixel room for six floats.
    for (const Sizes sizes : {Sizes{3, 3}, {5, 5}}) {
        measureEigen<uint8_t>("qoriEigenValsVecs_8u32f_C1R", qoriEigenValsVecs_8u32f_C1R, sizes, 6);
        measureEigen<float>("qoriEigenValsVecs_32f_C1R", qoriEigenValsVecs_32f_C1R, sizes, 6);
    }
}
