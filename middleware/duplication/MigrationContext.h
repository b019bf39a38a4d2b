#pragma once

// Hands an object's master over to another station, which gets a duplica first if it has none.

#include "middleware/duplication/DOCallContext.h"
#include "middleware/duplication/DOOperation.h"

namespace Nimbrel {

class MigrationContext : public DOCallContext {
public:
    explicit MigrationContext(bool waits = false) : DOCallContext({}, waits) { SetFlag(kCannotBeCancelled); }
    Type GetType() const override { return kMigration; }

    // False when it could not begin, or, for a call that waits, did not succeed.
    bool MigrateObject(DOHandle object, DOHandle target);

protected:
    void ProcessOutcome(DOHandle station, qResult outcome) override;

private:
    qResult SendCallMessage(DuplicatedObject& object);

    MasterClock mNewClock;
};

} // namespace Nimbrel
