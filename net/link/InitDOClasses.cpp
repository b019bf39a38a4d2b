#include "net/link/InitDOClasses.h"

#include "middleware/duplication/DDLDeclarations.h"
#include "middleware/duplication/ProcessAuthentication.h"
#include "net/link/MessageBroker.h"

namespace Nimbrel {

// Only the broker is a class. The other sets keep the numbers that the lobby's records have always had.
static DDLDeclarations gTitleClasses(false, 1, {});
static DDLDeclarations gKelvaneGameClasses(false, 1, {{0, &MessageBroker::kFace, &gMessageBroker}});
static DDLDeclarations gAnyClasses(true, 0, {});
static DDLDeclarations gMatchMakingClasses(true, 5, {});
static DDLDeclarations gProtocolFoundationClasses(true, 5, {});

void InitDOClasses() {
    ProcessAuthentication::SetTitle("Dunmark");
    gTitleClasses.Register();
    gAnyClasses.Register();
    gKelvaneGameClasses.Register();
    gMatchMakingClasses.Register();
    gProtocolFoundationClasses.Register();
}

} // namespace Nimbrel
