/*
 * Registers the cases, runs them and prints one line for each. Every benchmark file defines
 * bench::cases(), so a program can link only one of them.
 */
#include "support/bench.h"

#include <cstdio>

class Table : public benchmark::BenchmarkReporter
{
    // Returning false would keep the benchmarks from running.
    bool ReportContext(const Context&) override
    {
        std::printf("%-60s %10s %10s\n", "", "ns/pixel", "memcpys");
        return true;
    }
    void ReportRuns(const std::vector<Run>& runs) override
    {
        for (const Run& run : runs) {
            std::printf("%-60s ", run.run_name.function_name.c_str());
            // time() sets a label only for a negative status, which then replaces the numbers.
            if (!run.report_label.empty()) std::printf("%s\n", run.report_label.c_str());
            else
                std::printf("%10.3f %10.2f\n", double(run.counters.at("ns/pixel")), double(run.counters.at("memcpys")));
            std::fflush(stdout);
        }
    }
};

int main(int count, char** words)
{
    // Cases must be registered before they can be run.
    bench::cases();
    benchmark::Initialize(&count, words);
    if (benchmark::ReportUnrecognizedArguments(count, words)) return 1;
    Table table;
    benchmark::RunSpecifiedBenchmarks(&table);
}
