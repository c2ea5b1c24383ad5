import { hostBus } from '../bus/hostBus.ts'
import { getContainer, listenInContainer } from '../container.ts'
import { i18n, setLang, toAppLocale } from '../i18n.ts'

declare module '../bus/hostEvents.ts' {
  interface Asked {
    'editor.request.systemInfo': {
      question: Record<string, never>
      reply: { language?: string; data?: { language?: string } }
    }
  }
}

/** Follows the container's language until the returned function is called. */
export function watchHostLanguage(): () => void {
  const language = getContainer()?.props?.lang
  if (language && toAppLocale(language) !== i18n.language) void setLang(toAppLocale(language))
  return listenInContainer('host:lang-change', changed => void setLang(toAppLocale(changed)))
}

/** Names the language where the editor lives: browsers choose the shapes of Chinese and Japanese signs by it. */
export function nameLanguageOfPage(): void {
  const page = getContainer()?.shadowRoot?.host ?? document.documentElement
  const name = () => page.setAttribute('lang', i18n.language)
  name()
  i18n.onChange(name)
}

/** Speaks the language of the phone. */
export async function requestSystemLanguage(): Promise<void> {
  try {
    const reply = await hostBus.emitAsync('editor.request.systemInfo', {})
    const language = reply.data?.language ?? reply.language
    if (language) await setLang(toAppLocale(language))
    else console.warn('[rizi3-i18n][sub] The app named no language', reply)
  } catch (error) {
    console.warn('[rizi3-i18n][sub] The app was not asked for its language', error)
  }
}
