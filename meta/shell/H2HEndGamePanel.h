#pragma once
// The end of a duel. All that it shows and does stands in its scene and its type.

#include "ui/UIPanel.h"

class H2HEndGamePanel : public UIPanel {
    OBJECT_CLASS(H2HEndGamePanel, "H2HEndGamePanel", UIPanel);
};
