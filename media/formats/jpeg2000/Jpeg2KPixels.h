// From the components of a code stream to the pixels of an image, and back.

#pragma once

#include "media/formats/jpeg2000/Jpeg2KCodec.h"
#include "media/formats/jpeg2000/Jpeg2KLayout.h"
#include "media/image/KImageRows.h"

// The image has the layout's pixel format, and the components are those that the header tells of.
KResult Jpeg2KReadPixels(const opj_image_t& components, const Jpeg2KHeader& header,
                         const Jpeg2KLayout& layout, HKImage hImage);

// The rows are those of the image, with the channels of a pixel in one place.
KResult Jpeg2KWritePixels(const KImage& image, KPixelFormat rowFormat, KImageRows& rows,
                          Jpeg2KComponents* pComponents);
KResult Jpeg2KWritePalette(const KImageRows& rows, KPixelFormat rowFormat, Jpeg2KHeader* pHeader);
