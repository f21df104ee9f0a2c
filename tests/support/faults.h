#pragma once

// The checks of a function and their order. Each fault spoils good arguments; it must give its status alone, and
// together with each one that is listed after it.
//
//     expectFaults<Arguments>(good, [](const Arguments& a) { return qoriSomething(a.src, a.step, ...); },
//                             {{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
//                              {qorResultStepTooSmall, [](auto& a) { a.step = 0; }}});

#include <vector>

#include <gtest/gtest.h>
#include <qorcv/types.h>

namespace kit {

template<class Arguments>
struct Fault
{
    QorResult status;
    void (*make)(Arguments&);
};

template<class Arguments, class Call>
void expectFaults(const Arguments& good, const Call& call, const std::vector<Fault<Arguments>>& faults)
{
    for (size_t first = 0; first < faults.size(); ++first)
        for (size_t last = first; last < faults.size(); ++last) {
            Arguments arguments = good;
            faults[last].make(arguments);
            faults[first].make(arguments);
            EXPECT_EQ(call(arguments), faults[first].status) << "faults " << first << " and " << last;
        }
}

} // namespace kit
