/*
 * Times the detector used when `UseTorDetector` is off.
 */
#include "benchmarks/detect/Compare.h"

int main() {
    return compareDetectors("detect-forest", /*useTor=*/false);
}
