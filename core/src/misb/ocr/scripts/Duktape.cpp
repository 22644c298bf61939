#define DUK_COMPILING_DUKTAPE
#include "core/src/misb/ocr/scripts/Duktape.h"

#include <duktape.c>
