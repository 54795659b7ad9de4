#ifndef NLP_VASK_LANG_ID_TEXT_H_
#define NLP_VASK_LANG_ID_TEXT_H_

#include <string>
#include <string_view>
#include <vector>

namespace nlp_vask::mobile::lang_id {

// Cuts a text into words as the models know them, between "^" and "$": "It's 5 o'clock" gives
// "^It$",
// "^s$", "^o$" and "^clock$". Only ASCII letters and all characters beyond ASCII make words. The
// text ends at a zero byte.
std::vector<std::string> LangIdPreprocessText(std::string_view text, bool lowercase);

}  // namespace nlp_vask::mobile::lang_id

#endif  // NLP_VASK_LANG_ID_TEXT_H_
