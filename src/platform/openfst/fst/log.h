// Stands in for OpenFst's own header of this name and guard, so that what its templates log and check
// goes through our logging.
#ifndef FST_LIB_LOG_H_
#define FST_LIB_LOG_H_

#include <cstdint>

#include "base/logging.h"
#include <fst/flags.h>

DECLARE_int32(v);

#define ATTRIBUTE_DEPRECATED __attribute__((deprecated))

#endif  // FST_LIB_LOG_H_
