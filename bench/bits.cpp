/*
 * Times erosion and two compound operations on one-bit images, over masks that differ in size and
 * shape. The caller passes a maker that sizes and fills the spec and buffer for one mask, and the
 * timed closure keeps that memory for its runs.
 */
#include "morphology_masks.h"

using namespace bench;

// The images have a byte a pixel, of which the first eighth of each row is used: only the time a pixel counts.
template<class Spec>
static void onBits(const std::string& name, const Cells& mask, auto memoryFor, auto run)
{
    measure<uint8_t, uint8_t>(name + ", " + mask.name, [=](auto src, auto dst) {
        const QoriRegionSizeL roi{src.size.width, src.size.height};
        // Flat operations get tightly packed rows, the others the picture's own step. For 64
        // pixels that is 9 bytes, one more than the bits fill, as rows start inside a byte.
        const int64_t step = std::is_same_v<Spec, QoriMorphSpecL> ? roi.width / 8 + 1 : src.step;
        return [=, memory = memoryFor(roi, mask)]() mutable {
            return run(src.data, step, 3, dst.data, step, 5, roi, qoriEdgeReplicate, nullptr, (Spec*)memory.spec.data(),
                       memory.buffer.data());
        };
    });
}

void bench::cases()
{
    auto flat = [](QoriRegionSizeL roi, const Cells& mask) { return flatMemory(roi, mask, qorPixel1u); };
    auto compound = [](QoriRegionSizeL roi, const Cells& mask) { return compoundMemory(roi, mask, qorPixel1u); };
    for (const Cells& mask :
         {square(3), square(5), square(31), square(101), disc(3), disc(5), disc(15), disc(31), disc(61), scattered(15)})
        onBits<QoriMorphSpecL>("qoriErode_1u_C1R_L", mask, flat, qoriErode_1u_C1R_L);
    for (const Cells& mask : {square(3), disc(15)}) {
        onBits<QoriMorphAdvSpecL>("qoriMorphTophat_1u_C1R_L", mask, compound, qoriMorphTophat_1u_C1R_L);
        onBits<QoriMorphAdvSpecL>("qoriMorphGradient_1u_C1R_L", mask, compound, qoriMorphGradient_1u_C1R_L);
    }
}
