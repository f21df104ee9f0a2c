// The order of filling. It is that of the distances, ties in row order; but pixels too far apart to see each other may
// be filled in any order, and so at once. They are gathered into rounds.
#pragma once

#include "distance/inpaint/state.h"

#include <numeric>

namespace qor::distance::inpaint {

// A radix sort: turns of equal rank keep their order. `spare` has room for as many.
inline void sortByRank(std::span<Turn> turns, Turn* spare)
{
    constexpr uint32_t digitBits = 11, largestDigit = (1 << digitBits) - 1;
    uint32_t differing = 0;
    for (const Turn& turn : turns) differing |= turn.rank ^ turns[0].rank;

    std::span<Turn> from = turns, to(spare, turns.size());
    for (int shift = 0; shift < 32; shift += digitBits) {
        auto digit = [shift](uint32_t rank) { return rank >> shift & largestDigit; };
        if (digit(differing) == 0) continue;
        uint32_t next[largestDigit + 1] = {};
        for (const Turn& turn : from) ++next[digit(turn.rank)];
        std::exclusive_scan(std::begin(next), std::end(next), next, 0u);
        for (const Turn& turn : from) to[next[digit(turn.rank)]++] = turn;
        std::swap(from, to);
    }
    if (from.data() == spare) std::copy(from.begin(), from.end(), turns.begin());
}

// Gives each pixel a round behind those of all earlier pixels that it sees. A fill reads as far as the reach and writes
// to the four pixels beside it, so it sees no further than the 3x3 cells of side reach + 1 around it. `latest` has room
// for the last round of each cell, with a frame of one cell.
inline void rankByRound(const State& state, uint32_t* latest)
{
    const int side = state.reach + 1;
    const ptrdiff_t columns = (state.box.width - 1) / side + 3, rows = (state.box.height - 1) / side + 3;
    std::fill_n(latest, columns * rows, 0);
    for (Turn& turn : std::span(state.turns, state.count)) {
        const QoriPos p = state.positionOf(turn.place);
        uint32_t* const cell = latest + (p.y / side + 1) * columns + p.x / side + 1;
        auto latestOfThree = [](const uint32_t* middle) { return std::max({middle[-1], middle[0], middle[1]}); };
        *cell = 1 + std::max({latestOfThree(cell - columns), latestOfThree(cell), latestOfThree(cell + columns)});
        const int toEdge = std::min({p.x, p.y, state.box.width - 1 - p.x, state.box.height - 1 - p.y});
        turn.rank = Turn::rankOf(*cell, toEdge < state.reach);
    }
}

// The turns come in row order and ranked by distance. The room of the donors, which no run has used yet, is scratch.
inline void orderTurns(const State& state)
{
    const std::span turns(state.turns, state.count);
    sortByRank(turns, reinterpret_cast<Turn*>(state.donors));
    rankByRound(state, reinterpret_cast<uint32_t*>(state.donors));
    sortByRank(turns, reinterpret_cast<Turn*>(state.donors));
}

} // namespace qor::distance::inpaint
