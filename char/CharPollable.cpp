#include "char/CharPollable.h"

#include "char/Character.h"

Character* CharPollable::Figure() const { return dynamic_cast<Character*>(Dir()); }
