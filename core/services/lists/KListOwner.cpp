#include "core/services/lists/KListOwner.h"

#include "core/object/KError.h"

KResult KListReworded(KResult result, std::u16string_view container, std::u16string_view elementsOwner) {
  if (result >= 0) return result;
  KRef<KError> error;
  K_TRY(KErrorGetLast(0, error.Out()));
  std::u16string message(KStringViewW(error ? error->message : nullptr));
  constexpr std::u16string_view plain = u"KList ";
  if (message.find(plain) == message.npos) {
    (void)KErrorSetLastObject(error, kefNoCallStack);
    return result;
  }
  for (KSizeType at = 0; (at = message.find(plain, at)) != message.npos; at += container.size()) {
    const bool isOfElements = message.compare(at + plain.size(), 7, u"element") == 0;
    message.replace(at, plain.size(), isOfElements ? elementsOwner : container);
  }
  return KErrorReportN(result, message, error->param);
}
