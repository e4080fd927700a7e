#include "GwPeer.h"

#include <algorithm>

bool DuzGwPeer::IsIdle() const
{
    return std::ranges::none_of(
        Paths, [](const DuzGwPath& Path) { return Path.IsOpen() || Path.fConnecting || Path.fServed; });
}
