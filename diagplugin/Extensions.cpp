#include "diagplugin/Extensions.h"

#include <locale.h>
#include <wctype.h>

using hostrt::Error;
using hostrt::Value;

bool isAlphaNumeric(std::string_view text) {
  static const locale_t anyScript = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  while (!text.empty()) {
    const auto character = hostrt::takeCodePoint(text);
    if (!character || !iswalnum_l(static_cast<wint_t>(*character), anyScript)) return false;
  }
  return true;
}

Value dictionaryRepresentation(const Error& error) {
  Value::Dict entries = {{"message", error.text}, {"code", error.code}, {"domain", error.domain}};
  if (error.underlying) entries.emplace_back("underlying-error", dictionaryRepresentation(*error.underlying));
  return Value::dict(std::move(entries));
}
