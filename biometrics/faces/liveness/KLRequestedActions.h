// Sequences of actions that a program may ask a person for, such as "blink,turnLeft,keepStill".

#pragma once

#include "biometrics/faces/liveness/KLActiveLiveness.h"

// A text without words stands for `randomCount` turns drawn by lot. The face is centred before and after.
KResult KLParseRequestedActions(std::u16string_view text, KInt32 randomCount, KUInt64* pRandom,
                                KListOf<KLRequestedAction>* pSequence);

void KLRunRequestedActions(KLActiveLivenessState& state, KLBlinkEvent event, KSingle seconds);
