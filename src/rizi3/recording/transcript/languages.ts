/** The languages of live transcripts, by code, with the names that their speakers use. */
export const TRANSCRIPT_LANGUAGES = [
  { code: 'auto', label: 'Original' },
  { code: 'en', label: 'English' },
  { code: 'zh-Hans', label: '中文（简体）' },
  { code: 'zh-Hant', label: '中文（繁體）' },
  { code: 'ja', label: '日本語' },
  { code: 'ko', label: '한국어' },
  { code: 'fr', label: 'Français' },
  { code: 'de', label: 'Deutsch' },
  { code: 'es', label: 'Español' },
  { code: 'it', label: 'Italiano' },
  { code: 'pt', label: 'Português (Brasil)' },
  { code: 'pt-pt', label: 'Português (Portugal)' },
  { code: 'ru', label: 'Русский' },
  { code: 'hi', label: 'हिन्दी' },
  { code: 'vi', label: 'Tiếng Việt' },
  { code: 'th', label: 'ไทย' },
  { code: 'id', label: 'Bahasa Indonesia' },
  { code: 'ms', label: 'Bahasa Melayu' },
  { code: 'tr', label: 'Türkçe' },
  { code: 'nl', label: 'Nederlands' },
  { code: 'pl', label: 'Polski' },
] as const

/** The transcript language that suits the language of the editor. */
export function defaultTranscriptLanguage(locale: string): string {
  return ({ en: 'en', zh: 'zh-Hans', ja: 'ja' } as Record<string, string>)[locale] ?? 'auto'
}
