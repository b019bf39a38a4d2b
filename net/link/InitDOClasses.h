#pragma once
// The classes of shared objects that the game declares to the middleware. Their numbers travel in every
// message, so all consoles declare the same ones in the same order.

namespace Nimbrel {

void InitDOClasses(); // each time that the middleware's facade is made

} // namespace Nimbrel
