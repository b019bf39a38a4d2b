#include "net/MenuHost.h"

Provided<MenuHost> TheMenus;
