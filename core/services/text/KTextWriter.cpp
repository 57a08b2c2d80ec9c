#include "core/services/text/KTextWriter.h"

#include "core/object/KSharedObject.h"

namespace {

constexpr const KWChar* standardNewLine = u"\r\n";

KResult NotImplemented() { return KErrorReportW(keNotImplemented); }

constexpr KMember properties[] = {
    KPropertyOf<KTextWriterGetNull>(u"Null"),
    KPropertyOf<KTextWriterSynchronized>(u"Synchronized"),
    KPropertyOf<KTextWriterGetEncoding>(u"Encoding"),
    KPropertyOf<KTextWriterGetNewLine, KTextWriterSetNewLine>(u"NewLine"),
};

constexpr KMethod synchronizers[] = {KMethodOf<KTextWriterSynchronized>(u"KTextWriterSynchronized")};

}  // namespace

K_OBJECT_TYPE(KTextWriter, KObject, .attributes = KAttributes::Public | KAttributes::Abstract,
              .properties = properties, .initialize = KSharedObject<KNullTextWriter>::Create,
              .finalize = KSharedObject<KNullTextWriter>::Release)
K_OBJECT_TYPE(KNullTextWriter, KTextWriter)
K_OBJECT_TYPE(KSyncTextWriter, KTextWriter, .constructors = synchronizers)

KResult KTextWriter::GetEncoding(KEncoding*) { return NotImplemented(); }
KResult KTextWriter::Flush() { return 0; }
KResult KTextWriter::Write(std::string_view, bool) { return NotImplemented(); }
KResult KTextWriter::Write(std::u16string_view, bool) { return NotImplemented(); }
KResult KTextWriter::WriteString(HKString, bool) { return NotImplemented(); }

KResult KTextWriter::GetNewLine(HKString* phValue) {
  return newLine ? KStringGet(newLine, phValue) : KStringCreateW(standardNewLine, -1, phValue);
}

KResult KTextWriter::SetNewLine(HKString hValue) {
  if (KStringIsNullOrEmpty(hValue)) hValue = nullptr;
  return KStringGet(hValue, newLine.Out());
}

KResult KSyncTextWriter::GetEncoding(KEncoding* pValue) { return Call(&KTextWriter::GetEncoding, pValue); }
KResult KSyncTextWriter::GetNewLine(HKString* phValue) { return Call(&KTextWriter::GetNewLine, phValue); }
KResult KSyncTextWriter::SetNewLine(HKString hValue) { return Call(&KTextWriter::SetNewLine, hValue); }
KResult KSyncTextWriter::Flush() { return Call(&KTextWriter::Flush); }
KResult KSyncTextWriter::Write(std::string_view text, bool endsLine) {
  return Call<std::string_view, bool>(&KTextWriter::Write, text, endsLine);
}
KResult KSyncTextWriter::Write(std::u16string_view text, bool endsLine) {
  return Call<std::u16string_view, bool>(&KTextWriter::Write, text, endsLine);
}
KResult KSyncTextWriter::WriteString(HKString hText, bool endsLine) {
  return Call(&KTextWriter::WriteString, hText, endsLine);
}

KResult KTextWriterGetNull(HKTextWriter* phValue) { return KSharedObject<KNullTextWriter>::Get(phValue); }

KResult KTextWriterSynchronized(HKTextWriter hWriter, HKTextWriter* phSyncWriter) {
  K_NOT_NULL(hWriter);
  K_NOT_NULL(phSyncWriter);
  return KSynchronize<KSyncTextWriter>(hWriter, phSyncWriter);
}

KResult KTextWriterGetEncoding(HKTextWriter hWriter, KEncoding* pValue) {
  K_NOT_NULL(hWriter);
  K_NOT_NULL(pValue);
  return hWriter->GetEncoding(pValue);
}

KResult KTextWriterGetNewLine(HKTextWriter hWriter, HKString* phValue) {
  K_NOT_NULL(hWriter);
  K_NOT_NULL(phValue);
  return hWriter->GetNewLine(phValue);
}

KResult KTextWriterSetNewLine(HKTextWriter hWriter, const KText& value) {
  K_NOT_NULL(hWriter);
  return hWriter->SetNewLine(value);
}

KResult KTextWriterFlush(HKTextWriter hWriter) {
  K_NOT_NULL(hWriter);
  return hWriter->Flush();
}

KResult KTextWriterWriteLine(HKTextWriter hWriter) { return KTextWriterWriteLineString(hWriter, nullptr); }

template <bool endsLine>
KResult KTextWriting<endsLine>::String(HKTextWriter hWriter, const KText& value) {
  K_NOT_NULL(hWriter);
  return hWriter->WriteString(value, endsLine);
}

template <bool endsLine>
KResult KTextWriting<endsLine>::Object(HKTextWriter hWriter, HKObject hObject) {
  K_NOT_NULL(hWriter);
  KRef<KString> text;
  K_TRY(KObjectToStringN(hObject, nullptr, text.Out()));
  return hWriter->WriteString(text, endsLine);
}

template <bool endsLine>
KResult KTextWriting<endsLine>::Value(HKTextWriter hWriter, KTypeArgument type, const void* pValue,
                                      KSizeType valueSize) {
  K_NOT_NULL(hWriter);
  K_TRY(type.result);
  KRef<KString> text;
  K_TRY(KTypeValueToString(type, pValue, valueSize, nullptr, text.Out()));
  return hWriter->WriteString(text, endsLine);
}

template <bool endsLine>
KResult KTextWriting<endsLine>::FormatV(HKTextWriter hWriter, const KText& format,
                                        KFormatArguments arguments) {
  K_NOT_NULL(hWriter);
  KRef<KString> text;
  K_TRY(KStringFormatVN(text.Out(), format, arguments));
  return hWriter->WriteString(text, endsLine);
}

template <bool endsLine>
KResult KTextWriting<endsLine>::PlainValue(HKTextWriter hWriter, const KValueText& type, const void* pValue) {
  K_NOT_NULL(hWriter);
  KRef<KString> text;
  K_TRY(type.ToString(pValue, nullptr, text.Out()));
  return hWriter->WriteString(text, endsLine);
}

template struct KTextWriting<false>;
template struct KTextWriting<true>;
