import { createInstance } from 'i18next'
import ICU from 'i18next-icu'
import { useSyncExternalStore } from 'react'
import { getContainer } from './container.ts'

export type AppLocale = 'en' | 'zh' | 'ja'

const LANGUAGES: readonly AppLocale[] = ['en', 'zh', 'ja']

/**
 * The keys of all texts. Each folder with texts adds those of its English file by declaration merging, in `keys.ts`
 * beside it.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by each folder with texts
export interface TextKeys {}

export type TextKey = keyof TextKeys

/** Every text table: `texts/LANGUAGE/AREA.json` here, `texts/LANGUAGE.json` in a feature's folder. */
const TABLES = import.meta.glob<Record<string, string>>(['../texts/*/*.json', '../*/**/texts/*.json'], {
  eager: true,
  import: 'default',
})

/** The texts of the page, in the language that the host speaks. */
export const i18n = createInstance()
void i18n.use(ICU).init({
  lng: resolveLng(),
  fallbackLng: 'en',
  supportedLngs: LANGUAGES,
  resources: Object.fromEntries(LANGUAGES.map(language => [language, { translation: textsIn(language) }])),
  keySeparator: false,
  nsSeparator: false,
  returnEmptyString: false,
  initAsync: false,
  interpolation: { escapeValue: false },
})

function textsIn(language: AppLocale): Record<string, string> {
  const tables = Object.entries(TABLES).filter(([file]) => file.includes(`/texts/${language}`))
  return Object.assign({}, ...tables.map(([, texts]) => texts))
}

/** The language to begin with: the container's, else the one in the page's address. */
export function resolveLng(): AppLocale {
  const ofContainer = getContainer()?.props?.lang
  const ofAddress = new URLSearchParams(globalThis.location?.search).get('lang')
  const given = ofContainer || ofAddress
  const language = toAppLocale(given)
  const source = ofContainer ? 'container props' : given ? 'URL' : 'default'
  console.log('[rizi3-i18n][sub]', language, given, source)
  return language
}

export function toAppLocale(language: unknown): AppLocale {
  const lower = String(language ?? '').toLowerCase()
  return LANGUAGES.find(each => lower.startsWith(each)) ?? 'en'
}

export async function setLang(locale: AppLocale): Promise<void> {
  console.log('[rizi3-i18n][sub] setLang', i18n.language, locale)
  try {
    localStorage.setItem('app_lang', locale)
  } catch {
    // The host names the language again at the next start.
  }
  await i18n.changeLanguage(locale)
}

/** A text in the current language, else in English, else its key. `values` fill its places. */
export function translate(key: TextKey, values?: Record<string, unknown>): string {
  return i18n.t(key, values) as string
}

/** `translate` for components: they draw again when the language changes. */
export function useTranslate(): typeof translate {
  useSyncExternalStore(listenForLanguage, () => i18n.language)
  return translate
}

function listenForLanguage(changed: () => void): () => void {
  i18n.on('languageChanged', changed)
  return () => i18n.off('languageChanged', changed)
}
