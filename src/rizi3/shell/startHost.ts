import { OrvikBridge } from '../../bridge/editorSdk.ts'
import { maskedText } from '../../common/maskedText.ts'
import { withContainerBus } from './container.ts'
import { getPlatformSnapshot } from './environment.ts'
import { Platform } from './platform.ts'
import { requestContacts } from './services/contacts.ts'
import { nameLanguageOfPage, requestSystemLanguage, watchHostLanguage } from './services/hostLanguage.ts'
import { followMinHeight } from './services/minHeight.ts'

/**
 * Connects the page with the host around it. The editor's entry calls it once, before the first render; then it renders
 * `HostPropsProvider` around everything else, which takes the host's configuration and lets its commands in:
 *
 *     startHost()
 *     createRoot(element).render(<HostPropsProvider offline={…}>…</HostPropsProvider>)
 */
export function startHost() {
  console.log('[rizi3] start', maskedText(getPlatformSnapshot()))
  nameLanguageOfPage()
  if (Platform.isEmbedded()) {
    withContainerBus(() => {
      void requestContacts()
      return () => {}
    })
    watchHostLanguage()
    return
  }

  const isInFrame = window.parent !== window
  OrvikBridge.getInstance({ iframe: { autoResize: isInFrame } })
  if (!Platform.isApp()) return

  void requestSystemLanguage()
  void requestContacts()
  followMinHeight()
}
