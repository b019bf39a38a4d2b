#pragma once

// Asks an object's master for a duplica of it. Answers arrive as the duplica itself, or as a refusal.

#include "middleware/duplication/DOCallContext.h"

namespace Nimbrel {

class FetchContext : public DOCallContext {
public:
    using DOCallContext::DOCallContext;
    ~FetchContext() override;
    Type GetType() const override { return kFetch; }

    bool FetchDuplica(DOHandle object);

    // What is here of the object goes, if its master cannot be reached.
    void DeleteOrphanOnFailure() { mDeletesOrphan = true; }

protected:
    void ProcessCallCompletion() override;

private:
    bool mDeletesOrphan = false;
};

} // namespace Nimbrel
