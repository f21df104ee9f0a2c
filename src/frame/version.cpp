/*
 * Answers version queries from one record fixed at compile time.
 */
#include <qorcv.h>

#include "frame/entry.h"

namespace qor {

constexpr QorVersionRecord record{
    2021, 9, 0, 0x4FF293FB, {'z', '6'}, "qorCV AVX2 (z6)", "2021.9.0 (r0x4ff293fb)", "May 30 2023"};

// The record has static storage, so the pointer stays valid.
const QorVersionRecord* version() { return &record; }

ENTRY(qorcvGetLibVersion, version)

} // namespace qor
