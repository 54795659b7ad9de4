#ifndef TESTING_ODD_REQUESTS_H_
#define TESTING_ODD_REQUESTS_H_

#include <cstdint>

namespace keyboard::decoder {
class Decoders;
namespace crank {
class DispatcherInterface;
}
}  // namespace keyboard::decoder

namespace fixtures {

// Sends requests that no keyboard should send: good ones of which some fields are missing, doubled
// or hold odd values. The answers need not make sense.
void SendOddRequests(int count, uint32_t seed, keyboard::decoder::Decoders* engine);
void SendOddRequests(int count, uint32_t seed,
                     keyboard::decoder::crank::DispatcherInterface* engine);

}  // namespace fixtures

#endif  // TESTING_ODD_REQUESTS_H_
