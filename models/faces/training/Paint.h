// Things that people wear, hold before their faces or do with them, painted into photos.

#pragma once

#include "models/faces/training/Heads.h"

KRef<KImage> WithGlasses(const KImage& image, const Points& eyes, bool areDark);
KRef<KImage> WithOpenMouth(const Face& face);
KRef<KImage> WithMask(const KImage& image, const Points& points);

// A hand, a phone, hair, a sheet: something from another picture, or one colour.
KRef<KImage> WithCover(const KImage& image, const Points& points, const KImage& other);
