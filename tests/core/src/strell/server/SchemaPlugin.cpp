/*
 * Exports the function that makes the schema "plugged" for a server.
 */
#include "tests/support/server/PlainSchema.h"

extern "C" QUARNEL_API quarnel::strell::Schema* allocateSchema() {
    return new quarnel::test::PlainSchema("plugged");
}
