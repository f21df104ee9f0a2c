/*
 * Times Canny edge detection, both from pixels, where the derivatives are part of the work, and
 * from derivatives computed beforehand. Each scene starts from the noise in the pictures and
 * brings the thresholds that suit it. Drawing, deriving and allocating happen while a case is
 * prepared, and the returned closure does the detection alone. Two further cases stress the
 * tracking of weak edges from strong ones.
 */
#include "filters/derivative/derivative.h"
#include "qorcv/features.h"

#include "support/bench.h"

using bench::Picture;
using namespace qor::filters::derivative;

namespace {

// What is made of the noise, and the thresholds for Sobel's 3x3 kernel.
struct Scene
{
    std::string name;
    void (*draw)(Picture<uint8_t>);
    float low, high;
};

// With a sigma of 2: sixteen means of two neighbours along each axis.
void smooth(Picture<uint8_t> image)
{
    // Each of the 16 passes looks one pixel further right or down, so 16 extra columns and rows
    // are read from the picture's margin.
    const int width = image.size.width + 16, height = image.size.height + 16;
    std::vector<float> values(width * height);
    for (int y = 0; y < height; ++y) std::copy_n(image.row(y), width, &values[y * width]);
    // Going upwards in place works, as values[i + distance] is still the old value when it is
    // read. At a row's end, i + 1 lies in the next row: the first pass spoils one column, the
    // sixteenth the last 16, which are the extra ones. Each mean adds 1/4 to the variance, so 16
    // give 4, the square of sigma.
    for (const size_t distance : {1, width})
        for (int pass = 0; pass < 16; ++pass)
            for (size_t i = 0; i + distance < values.size(); ++i) values[i] = (values[i] + values[i + distance]) / 2;
    // Adding a half rounds to nearest: 99.6 becomes 100. The picture also moves by 8 pixels up and
    // left, half a pixel a pass.
    for (int y = 0; y < image.size.height; ++y)
        for (int x = 0; x < image.size.width; ++x) image.row(y)[x] = uint8_t(values[y * width + x] + 0.5f);
}

int bufferSize(QoriRegionSize size)
{
    int32_t bytes = 0;
    qoriCannyBorderGetSize(size, qoriDerivSobel, qoriMask5x5, qorPixel8u, &bytes); // the largest of all
    return bytes;
}

void measureBordered(const std::string& name, const Scene& scene, QoriDerivKernel kernel, QoriMaskCode mask,
                     QoriNormFlag norm, float gain)
{
    // `gain` fits the scene's thresholds to the kernel. The positive weights of Sobel 3x3 add up
    // to 4, those of Scharr to 16 and those of Sobel 5x5 to 48, hence gains of 1, 4 and 12: the
    // noise's 100 and 250 become 400 and 1000 for Scharr.
    bench::measure<uint8_t, uint8_t>("qoriCannyBorder_8u_C1R, " + name + ", " + scene.name, [=](auto src, auto dst) {
        scene.draw(src);
        return [=, buffer = std::vector<uint8_t>(bufferSize(src.size))]() mutable {
            return qoriCannyBorder_8u_C1R(src.data, src.step, dst.data, dst.step, src.size, kernel, mask,
                                          qoriEdgeReplicate, 0, scene.low * gain, scene.high * gain, norm,
                                          buffer.data());
        };
    });
}

template<class T>
auto detection(Picture<T> dx, Picture<T> dy, Picture<uint8_t> dst, float low, float high, QoriNormFlag norm)
{
    return [=, buffer = std::vector<uint8_t>(bufferSize(dst.size))]() mutable {
        // The two functions differ in type, so a conditional expression could not choose between
        // them; false picks index 0, the 16-bit one.
        const auto canny =
            std::get<std::is_same_v<T, float>>(std::tuple{&qoriCanny_16s8u_C1R_L, &qoriCanny_32f8u_C1R_L});
        return canny(dx.data, dx.step, dy.data, dy.step, dst.data, dst.step, {dst.size.width, dst.size.height}, low,
                     high, norm, buffer.data());
    };
}

template<class T>
void measureDerivatives(const std::string& name, const Scene& scene, QoriNormFlag norm)
{
    bench::measure<T, T, uint8_t>(name + ", " + scene.name, [=](auto dx, auto dy, auto dst) {
        // The output is the only picture of bytes, so it holds the scene for now. Both derivatives
        // must be taken from it before the first detection overwrites it.
        scene.draw(dst);
        const int width = dst.size.width;
        std::vector<int16_t> derived(width * dst.size.height);
        // Derivatives of bytes come out as 16-bit integers in packed rows of 2 * width bytes; the
        // copy then converts them to T, which may be float.
        auto deriveTo = [&](const auto& derivative, Picture<T> to) {
            derive<3>(derivative, qor::imageOf<1, const uint8_t>(dst.data, dst.step, dst.size),
                      qor::imageOf(derived.data(), 2 * width, dst.size), qor::Border(qoriEdgeReplicate), uint8_t(0));
            for (int y = 0; y < dst.size.height; ++y) std::copy_n(&derived[y * width], width, to.row(y));
        };
        deriveTo(sobelNegatedX, dx);
        deriveTo(sobelY, dy);
        return detection(dx, dy, dst, scene.low, scene.high, norm);
    });
}

// One weak line that runs down and up through every second column, from a strong pixel at its end.
auto snake(Picture<int16_t> dx, Picture<int16_t> dy, Picture<uint8_t> dst)
{
    const int last = dst.size.height - 1;
    for (int y = 0; y <= last; ++y)
        for (int x = 0; x < dst.size.width; ++x) {
            // The line goes down column 0, through (1, last), up column 2, through (3, 0) and down
            // column 4. Columns and turns touch only diagonally.
            const bool isTurn = (x % 4 == 1 && y == last) || (x % 4 == 3 && y == 0);
            dx.row(y)[x] = x % 2 == 0 && y > 0 && y < last ? 10 : 0;
            dy.row(y)[x] = isTurn ? 10 : 0;
        }
    // Against the thresholds 5 and 50, the line's 10 is weak and this 100 strong, so the whole
    // line hangs on this one pixel.
    dx.row(1)[0] = 100;
    return detection(dx, dy, dst, 5, 50, qoriNormFlagL1);
}

} // namespace

void bench::cases()
{
    const Scene noise{"noise", [](Picture<uint8_t>) {}, 100, 250}, smoothed{"smoothed noise", smooth, 30, 70};
    for (const Scene& scene : {noise, smoothed}) {
        measureBordered("L1, Sobel 3x3", scene, qoriDerivSobel, qoriMask3x3, qoriNormFlagL1, 1);
        measureBordered("L1, Scharr", scene, qoriDerivScharr, qoriMask3x3, qoriNormFlagL1, 4);
        measureBordered("L1, Sobel 5x5", scene, qoriDerivSobel, qoriMask5x5, qoriNormFlagL1, 12);
        measureBordered("L2, Sobel 3x3", scene, qoriDerivSobel, qoriMask3x3, qoriNormFlagL2, 1);
        measureBordered("L2, Sobel 5x5", scene, qoriDerivSobel, qoriMask5x5, qoriNormFlagL2, 12);
        measureDerivatives<int16_t>("qoriCanny_16s8u_C1R_L, L1", scene, qoriNormFlagL1);
        measureDerivatives<int16_t>("qoriCanny_16s8u_C1R_L, L2", scene, qoriNormFlagL2);
        measureDerivatives<float>("qoriCanny_32f8u_C1R_L, L1", scene, qoriNormFlagL1);
        measureDerivatives<float>("qoriCanny_32f8u_C1R_L, L2", scene, qoriNormFlagL2);
    }
    // Sobel 3x3 on bytes reaches at most 4 * 255 = 1020 along one axis, so 1200 takes a steep
    // slope in both. Strong pixels are rare, while a low threshold of 0 lets weak ones join up.
    measureBordered("L1, Sobel 3x3", {"long weak chains", noise.draw, 0, 1200}, qoriDerivSobel, qoriMask3x3,
                    qoriNormFlagL1, 1);
    measure<int16_t, int16_t, uint8_t>("qoriCanny_16s8u_C1R_L, L1, a snake", snake);
}
