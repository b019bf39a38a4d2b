#include "meta/shell/H2HEndGamePanel.h"

const Messages<H2HEndGamePanel> H2HEndGamePanel::kMessages = {};
const Properties<H2HEndGamePanel> H2HEndGamePanel::kProperties = {};
