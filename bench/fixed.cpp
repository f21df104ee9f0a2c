/*
 * Times the fixed lowpass, Laplacian and cross-Sobel filters with replicated borders, each with a
 * 3x3 and a 5x5 mask. A filter comes with the query for its buffer size, and the two must be for
 * the same pixel types.
 */
#include "support/bench.h"

#include <qorcv/fixed.h>

// The pixel types are spelled out by the caller, since they can't be deduced from Filter, which is
// just some function.
template<class From, class To, class Filter, class Query>
static void measureFilter(const std::string& name, Filter filter, Query query, bench::Format format = {})
{
    for (const QoriMaskCode mask : {qoriMask3x3, qoriMask5x5}) {
        // Captures by value, as the harness may prepare the pictures after this loop has moved on
        // to the next mask.
        auto prepare = [=](auto src, auto dst) {
            int32_t size = 0;
            // The query depends on the mask too, so each of the two sizes gets its own buffer.
            query(src.size, mask, &size);
            return [=, buffer = std::vector<uint8_t>(size)]() mutable {
                return filter(src.data, src.step, dst.data, dst.step, src.size, mask, qoriEdgeReplicate, 0,
                              buffer.data());
            };
        };
        bench::measure<From, To>(name + (mask == qoriMask3x3 ? " 3x3" : " 5x5"), prepare, format);
    }
}

void bench::cases()
{
    measureFilter<uint8_t, uint8_t>("lowpass 8u", qoriFilterLowpassBorder_8u_C1R,
                                    qoriFilterLowpassGetBufferSize_8u_C1R);
    measureFilter<float, float>("lowpass 32f", qoriFilterLowpassBorder_32f_C1R, qoriFilterLowpassGetBufferSize_32f_C1R);
    measureFilter<uint8_t, int16_t>("Laplacian 8u16s", qoriFilterLaplacianBorder_8u16s_C1R,
                                    qoriFilterLaplacianGetBufferSize_8u16s_C1R);
    measureFilter<float, float>("Laplacian 32f", qoriFilterLaplacianBorder_32f_C1R,
                                qoriFilterLaplacianGetBufferSize_32f_C1R);
    measureFilter<uint8_t, int16_t>("cross-Sobel 8u16s", qoriFilterSobelCrossBorder_8u16s_C1R,
                                    qoriFilterSobelCrossGetBufferSize_8u16s_C1R);
    measureFilter<float, float>("cross-Sobel 32f", qoriFilterSobelCrossBorder_32f_C1R,
                                qoriFilterSobelCrossGetBufferSize_32f_C1R);
    // An image of 64x48 has only 3072 pixels, so the fixed cost of a call shows, which large
    // images hide.
    measureFilter<uint8_t, uint8_t>("64x48, lowpass 8u", qoriFilterLowpassBorder_8u_C1R,
                                    qoriFilterLowpassGetBufferSize_8u_C1R, bench::small);
    measureFilter<uint8_t, int16_t>("64x48, Laplacian 8u16s", qoriFilterLaplacianBorder_8u16s_C1R,
                                    qoriFilterLaplacianGetBufferSize_8u16s_C1R, bench::small);
}
