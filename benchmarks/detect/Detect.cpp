/*
 * Runs compareDetectors with Tor enabled and returns its result as exit status.
 */
#include "benchmarks/detect/Compare.h"

int main() {
    return compareDetectors("detect", /*useTor=*/true);
}
