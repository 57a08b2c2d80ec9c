#include "media/formats/KBitWriter.h"

void KBitWriter::Flush() {
  if (failure >= 0) failure = hStream->Write(buffer, size);
  size = 0;
}

KResult KBitWriter::Finish() {
  const KInt32 padding = -count & 7;
  Write((1 << padding) - 1, padding);
  Flush();
  return failure;
}
