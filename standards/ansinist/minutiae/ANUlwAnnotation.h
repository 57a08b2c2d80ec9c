// What an examiner noted on a latent print: "1/2/2015 3:04:05 PM - found at scene".

#pragma once

#include "core/object/KDateTime.h"

struct ANLayout;

struct ANUlwAnnotation {
  KDateTime dateTime;
  KRef<KString> text;
  bool operator==(const ANUlwAnnotation&) const = default;
};
K_DECLARE_TYPE(ANUlwAnnotation);
extern const ANLayout anUlwAnnotations;

KResult ANUlwAnnotationToString(const ANUlwAnnotation* pValue, HKString* phText);
