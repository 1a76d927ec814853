// Checks the hidden area of an older key in the file of its simulated flash memory.

#include "didu/testkit/checker/hidden_area_check.h"

#include <cstring>
#include <iostream>
#include <stdexcept>

namespace
{

const char kUsage[] = R"(Usage: hafsck [--strict] FLASH-FILE

Checks the file system that older keys keep in their hidden area: digests, folders, names, and that
each cluster belongs to one file whose length fits. The file is the one given to simulated-key --flash;
it is only read, also while the key is in use.

The exit code is 0 when all is sound, 1 when something is damaged, and 2 when the file can't be read.
Clusters that belong to nothing are reported, but harm nobody: they count with --strict only.
)";

} // namespace

int main(int argc, char **argv)
{
    const bool strict = argc == 3 && strcmp(argv[1], "--strict") == 0;
    if (argc != (strict ? 3 : 2) || strcmp(argv[argc - 1], "--help") == 0) {
        std::cout << kUsage;
        return argc == 2 ? 0 : 2;
    }
    try {
        const HiddenAreaReport report = CheckHiddenArea(argv[argc - 1]);
        for (const std::string &damage : report.damage)
            std::cout << "damaged: " << damage << "\n";
        for (const std::string &lost : report.lost)
            std::cout << "lost: " << lost << "\n";
        std::cout << report.files << " files, " << report.folders << " folders, "
                  << report.usedClusters << " clusters in use, " << report.pendingCopies
                  << " copies pending in the journal\n";
        return !report.damage.empty() || (strict && !report.lost.empty());
    } catch (const std::runtime_error &error) {
        std::cerr << "hafsck: " << error.what() << "\n";
        return 2;
    }
}
