#include <algorithm>

#include "inputmethod/keyboard/decoder/proto/shortcut-map.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"

namespace keyboard {
namespace decoder {

// The lists of these messages belong together by position; one may be shorter than the others.

void AndroidDecoderWrapper::LoadShortcutMap(const ShortcutMap& map) {
  ShortcutMapping shortcuts;
  for (int i = 0; i < std::min(map.shortcuts_size(), map.expansions_size()); ++i) {
    shortcuts[map.shortcuts(i)] = {map.expansions(i), i < map.flags_size() && map.flags(i)};
  }
  shortcuts_.Set(std::move(shortcuts));
}

void AndroidDecoderWrapper::LoadEmojiShortcutMap(const ShortcutMapCollection& maps) {
  EmojiShortcutMapping emoji_shortcuts;
  for (int i = 0; i < std::min(maps.shortcut_maps_size(), maps.map_keys_size()); ++i) {
    const ShortcutMap& map = maps.shortcut_maps(i);
    EmojiShortcutMapping::mapped_type of_map;
    for (int j = 0; j < std::min(map.shortcuts_size(), map.expansions_size()); ++j) {
      of_map[map.shortcuts(j)] = map.expansions(j);
    }
    emoji_shortcuts[maps.map_keys(i)].merge(of_map);  // what is there already stays
  }
  emoji_shortcuts_.Set(std::move(emoji_shortcuts));
}

}  // namespace decoder
}  // namespace keyboard
