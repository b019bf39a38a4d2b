#include "net/NetLink.h"

Provided<NetLink> TheNetLink;
