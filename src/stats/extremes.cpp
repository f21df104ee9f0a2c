// The entries to the search for extremes.
#include "stats/extremes.h"
#include "qorcv/stats.h"

#include "frame/entry.h"
#include "stats/forms.h"

namespace qor::stats {

// Answers the entries for extremes: `measure` checks images and channel and builds an Area, `of`
// hands it to findExtremes and turns the answer into a result code. Masked or not, one channel or
// three, the way is the same.
struct ExtremesWithPositions
{
    // A caller may pass null for results it does not want.
    static constexpr bool resultsNeeded = false;
    template<class T, int images>
    static constexpr bool sourceFirst = false;

    template<class T, int channels, bool masked>
    static QorResult of(const Area<T, 1, channels, masked>& area, float* least, float* most, QoriPos* leastAt,
                        QoriPos* mostAt)
    {
        if (findExtremes(area, least, most, leastAt, mostAt)) return qorResultOk;
        // No pixel was selected. The results asked for are zeroed; as 0 at (0, 0) is also a
        // possible finding, only the code tells the two apart.
        for (float* value : {least, most})
            if (value) *value = 0;
        for (QoriPos* position : {leastAt, mostAt})
            if (position) *position = {0, 0};
        return qorResultMaskEmpty;
    }
};

ENTRY(qoriMinMaxIndx_8u_C1R, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_16u_C1R, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_32f_C1R, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_8u_C1MR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_16u_C1MR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_32f_C1MR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_8u_C3CR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_16u_C3CR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_32f_C3CR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_8u_C3CMR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_16u_C3CMR, measure<ExtremesWithPositions>)
ENTRY(qoriMinMaxIndx_32f_C3CMR, measure<ExtremesWithPositions>)

} // namespace qor::stats
