/*
 * Times flat dilation, top-hat and gray dilation over several pixel types and masks. A Form ties
 * the functions of one pixel type to the name, type code and channel count that go with them;
 * dilate and topHat turn a form and a mask into one benchmark. The spec or state and, for the flat
 * masks, the work buffer are built in the prepare step and kept by the timed closure, so that the
 * closure makes the filter call alone.
 */
#include "morphology_masks.h"

#include <qorcv.h>

using namespace bench;

// The functions of one form of pixels.
template<class T>
struct Form
{
    std::string name;
    QorPixelType type;
    int channels;
    QorResult (*dilate)(const T*, int64_t, T*, int64_t, QoriRegionSizeL, QoriBorderWord, const T*,
                        const QoriMorphSpecL*, uint8_t*);
    // Null in the forms that go to twoMasks, which only dilates; a form for allMasks needs it.
    QorResult (*topHat)(const T*, int64_t, T*, int64_t, QoriRegionSizeL, QoriBorderWord, const T*,
                        const QoriMorphAdvSpecL*, uint8_t*);
};

template<class T>
static void dilate(const Form<T>& form, const Cells& mask, bool withNaNs = false, const std::string& size = "",
                   Format format = {})
{
    // The form decides the channels, whatever the format passed in says.
    format.channels = form.channels;
    auto prepare = [=](auto src, auto dst) {
        const QoriRegionSizeL roi{src.size.width, src.size.height};
        // One NaN per row, along the diagonal, so the picture must be at least as wide as it is
        // high. Without withNaNs the loop ends before its first step.
        for (int y = 0; withNaNs && y < roi.height; ++y) src.row(y)[y] = std::numeric_limits<T>::quiet_NaN();
        // The memory is built right in the capture, so no copy is made here; mutable lets the call
        // write to the buffer.
        return [=, memory = flatMemory(roi, mask, form.type, form.channels)]() mutable {
            return form.dilate(src.data, src.step, dst.data, dst.step, roi, qoriEdgeReplicate, nullptr,
                               (QoriMorphSpecL*)memory.spec.data(), memory.buffer.data());
        };
    };
    measure<T, T>(size + "qoriDilate_" + form.name + ", " + mask.name + (withNaNs ? ", NaNs" : ""), prepare, format);
}

template<class T>
static void topHat(const Form<T>& form, const Cells& mask)
{
    measure<T, T>("qoriMorphTophat_" + form.name + ", " + mask.name, [=](auto src, auto dst) {
        const QoriRegionSizeL roi{src.size.width, src.size.height};
        return [=, memory = compoundMemory(roi, mask, form.type)]() mutable {
            return form.topHat(src.data, src.step, dst.data, dst.step, roi, qoriEdgeReplicate, nullptr,
                               (QoriMorphAdvSpecL*)memory.spec.data(), memory.buffer.data());
        };
    });
}

template<class T>
static void allMasks(const Form<T>& form)
{
    for (const int side : {3, 5, 7, 15, 31, 101}) dilate(form, square(side));
    for (const int side : {3, 5, 15, 31, 61}) dilate(form, disc(side));
    for (const Cells& mask : {cross(31), scattered(15)}) dilate(form, mask);
    // A plain if: the call is compiled for integers as well, where quiet_NaN() is 0, but it is not
    // made for them.
    if (std::is_floating_point_v<T>) dilate(form, disc(15), true);
    for (const Cells& mask : {square(3), disc(15)}) topHat(form, mask);
}

template<class T>
static void twoMasks(const Form<T>& form)
{
    for (const Cells& mask : {square(3), disc(15)}) dilate(form, mask);
}

template<class T, class Value>
static void gray(const std::string& name, auto initialise, auto run)
{
    for (const int side : {3, 15})
        measure<T, T>(name + ", " + std::to_string(side), [=](auto src, auto dst) {
            std::vector<Value> values(side * side);
            // Values from -20 to 20 in scrambled order, beginning -20, 17, 13, 9. As 37 and 41
            // share no factor, 41 cells in a row hold each value once.
            for (int i = 0; i < side * side; ++i) values[i] = Value(i * 37 % 41 - 20);
            // Four bytes per cell fit both int32_t and float: 68 bytes in total for side 3, 932
            // for side 15.
            std::vector<uint8_t> state(32 + 4 * values.size());
            initialise((QoriGrayMorphState*)state.data(), src.size, values.data(), {side, side}, {side / 2, side / 2});
            return [=] {
                return run(src.data, src.step, dst.data, dst.step, src.size, qoriEdgeReplicate,
                           (const QoriGrayMorphState*)state.data());
            };
        });
}

void bench::cases()
{
    const Form<uint8_t> bytes{"8u_C1R_L", qorPixel8u, 1, qoriDilate_8u_C1R_L, qoriMorphTophat_8u_C1R_L};
    allMasks(bytes);
    for (const Cells& mask : {square(3), square(15), disc(15)}) dilate(bytes, mask, false, "64x48, ", small);
    // A braced list gives nothing to deduce T from, so the type is named.
    allMasks<float>({"32f_C1R_L", qorPixel32f, 1, qoriDilate_32f_C1R_L, qoriMorphTophat_32f_C1R_L});
    twoMasks<uint8_t>({"8u_C3R_L", qorPixel8u, 3, qoriDilate_8u_C3R_L, nullptr});
    twoMasks<int16_t>({"16s_C1R_L", qorPixel16s, 1, qoriDilate_16s_C1R_L, nullptr});
    gray<uint8_t, int32_t>("qoriGrayDilateBorder_8u_C1R", qoriMorphGrayInit_8u_C1R, qoriGrayDilateBorder_8u_C1R);
    gray<float, float>("qoriGrayDilateBorder_32f_C1R", qoriMorphGrayInit_32f_C1R, qoriGrayDilateBorder_32f_C1R);
}
