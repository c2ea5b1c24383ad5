const TEXTS = {
  selectRow: { en: 'Select the row', zh: '选择此行', ja: '行を選択' },
  selectColumn: { en: 'Select the column', zh: '选择此列', ja: '列を選択' },
  play: { en: 'Play or pause', zh: '播放或暂停', ja: '再生または一時停止' },
}

/** A text of the page itself, in the language of the device. */
export function text(key: keyof typeof TEXTS): string {
  const language = navigator.language.slice(0, 2)
  return TEXTS[key][language as 'en' | 'zh' | 'ja'] ?? TEXTS[key].en
}
