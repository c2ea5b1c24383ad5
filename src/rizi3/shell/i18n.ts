import { IntlMessageFormat } from 'intl-messageformat'
import { useSyncExternalStore } from 'react'
import { createEmitter } from '../../common/createEmitter.ts'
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

const texts = Object.fromEntries(LANGUAGES.map(language => [language, textsIn(language)]))
const formats = new Map<string, IntlMessageFormat>()
const languageChanges = createEmitter()
let language = resolveLng()

/** The language of the page, which follows the host's. */
export const i18n = {
  get language(): AppLocale {
    return language
  },
  /** Calls the listener after every change of the language, until the returned function is called. */
  onChange: languageChanges.subscribe,
}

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
  language = locale
  languageChanges.emit()
}

/** A text in the current language, else in English, else its key. `values` fill its ICU message format. */
export function translate(key: TextKey, values?: Record<string, unknown>): string {
  return translateTo(language, key, values)
}

export function translateTo(language: AppLocale, key: TextKey, values?: Record<string, unknown>): string {
  const source = texts[language][key] || texts.en[key] || key
  if (!source.includes('{')) return source
  const id = language + source
  const format = formats.get(id) ?? new IntlMessageFormat(source, language, undefined, { ignoreTag: true })
  formats.set(id, format)
  return String(format.format(values as Record<string, string>))
}

/** `translate` for components: they draw again when the language changes. */
export function useTranslate(): typeof translate {
  useSyncExternalStore(i18n.onChange, () => i18n.language)
  return translate
}
