// Records of finger minutiae in the XML form of ISO/IEC 19794-2:2011. They are read only.

#pragma once

#include "standards/iso/minutiae/FMRecord.h"
#include "standards/xml/KXml.h"

KResult FMRecordReadFromXml(const void* pBuffer, KSizeType bufferSize, BdifStandard standard, KUInt32 flags,
                            KSizeType* pSize, HFMRecord* phRecord);
KResult FmrFingerViewReadFromXml(HFMRecord hRecord, KXmlElement representation, KUInt32 flags,
                                 HFmrFingerView* phFingerView);
