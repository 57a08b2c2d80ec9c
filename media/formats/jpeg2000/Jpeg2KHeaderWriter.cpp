#include "media/formats/jpeg2000/Jpeg2KHeaderWriter.h"

static void WritePalette(const Jpeg2KHeader& header, Jpeg2KBoxWriter& boxes) {
  const auto& depths = header.paletteColumnBitDepths;
  boxes.Begin(Jpeg2KBoxType("pclr"));
  boxes.Write(KUInt16(header.paletteEntryCount), KUInt8(depths.size()));
  for (const KUInt8 depth : depths) boxes.Write(depth);
  for (KSizeType i = 0; i < header.paletteValues.size(); i++)
    boxes.WriteNumber(header.paletteValues[i], (Jpeg2KDepth(depths[i % depths.size()]).Bits() + 7) / 8);
  boxes.End();
}

static void WriteMappings(const Jpeg2KHeader& header, Jpeg2KBoxWriter& boxes) {
  boxes.Begin(Jpeg2KBoxType("cmap"));
  for (const Jpeg2KComponentMapping& mapping : header.componentMappings)
    boxes.Write(mapping.index, KUInt8(mapping.mapType), mapping.paletteColumn);
  boxes.End();
}

static void WriteDefinitions(const Jpeg2KHeader& header, Jpeg2KBoxWriter& boxes) {
  boxes.Begin(Jpeg2KBoxType("cdef"));
  boxes.Write(KUInt16(header.channelDefinitions.size()));
  for (const Jpeg2KChannelDefinition& definition : header.channelDefinitions)
    boxes.Write(definition.index, KUInt16(definition.type), definition.association);
  boxes.End();
}

static void WriteResolution(const Jpeg2KResolution& r, Jpeg2KBoxWriter& boxes) {
  boxes.Begin(Jpeg2KBoxType("res "));
  boxes.Begin(Jpeg2KBoxType("resc"));
  boxes.Write(r.vertNumerator, r.vertDenominator, r.horzNumerator, r.horzDenominator, r.vertExponent,
              r.horzExponent);
  boxes.End();
  boxes.End();
}

KResult Jpeg2KWriteHeader(const Jpeg2KHeader& header, KUInt32 width, KUInt32 height, KUInt64 codeStreamSize,
                          Jpeg2KBoxWriter* pBoxes) {
  constexpr KUInt64 boxHeaderSize = 8;
  if (codeStreamSize > K_UINT_MAX - boxHeaderSize) return KErrorReportW(keOverflow);
  Jpeg2KBoxWriter& boxes = *pBoxes;
  for (const char c : Jpeg2KHeader::signature) boxes.Write(KUInt8(c));
  boxes.Begin(Jpeg2KBoxType("ftyp"));
  boxes.Write(header.brand, header.minorVersion, Jpeg2KBoxType("jp2 "));
  boxes.End();

  boxes.Begin(Jpeg2KBoxType("jp2h"));
  boxes.Begin(Jpeg2KBoxType("ihdr"));
  boxes.Write(height, width, header.componentCount, header.bitsPerComponent, header.compressionType,
              KUInt8(header.unknownColorspace), header.intellectualProperty);
  boxes.End();
  boxes.Begin(Jpeg2KBoxType("colr"));
  boxes.Write(header.specificationMethod, KUInt8(0), KUInt8(0), KUInt32(header.colorspace));
  boxes.End();
  if (header.paletteEntryCount > 0) WritePalette(header, boxes);
  if (!header.componentMappings.empty()) WriteMappings(header, boxes);
  if (!header.channelDefinitions.empty()) WriteDefinitions(header, boxes);
  if (header.captureResolution.IsKnown()) WriteResolution(header.captureResolution, boxes);
  boxes.End();

  boxes.Begin(Jpeg2KBoxType("jp2c"));
  boxes.End(KUInt32(codeStreamSize));
  return 0;
}
