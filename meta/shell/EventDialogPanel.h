#pragma once
// Shows the current dialog event: while there is one, its definition is this panel's type. The manager of
// screens draws it in place of the help bar, and the current screen hands it everybody's buttons.

#include "ui/UIPanel.h"

class EventDialogPanel : public UIPanel {
    OBJECT_CLASS(EventDialogPanel, "EventDialogPanel", UIPanel);

public:
    EventDialogPanel();
    ~EventDialogPanel() override;

    // Comes up, once no change of screens is in the way.
    void Show();

private:
    DataNode OnStart(Args args);
    DataNode OnDismiss();
};
