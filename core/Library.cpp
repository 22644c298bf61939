// The SDK's code lies in the modules under src/, each of which links itself into this library.

#include <bit>

static_assert(sizeof(void*) == 8, "Quarnel keeps file offsets in pointer-sized integers");
static_assert(std::endian::native == std::endian::little, "Pixel layouts are little-endian");
