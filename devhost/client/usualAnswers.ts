import { showToast } from '../../src/rizi3/ui/overlays/showToast.ts'
import { avatarOf, newToken, type Person, people } from '../people.ts'
import type { Answers } from './nativeFrame.ts'
import { requestServer, type ServerRequest } from './requestServer.ts'

/** How the native app answers what any page may ask: who and where it is, contacts, tokens, toasts, server requests. */
export function usualAnswers(person: Person, language = 'en'): Answers {
  const systemInfo = () => ({ code: 0, data: { language, version: '1.0.0', system: 'Development host' } })
  const token = () => ({ code: 0, token: newToken(person), expiresAt: Date.now() + 3_600_000 })
  return {
    1000: systemInfo,
    'editor.request.systemInfo': systemInfo,
    1001: () => ({
      code: 0,
      data: { userId: person.userId, fullName: person.name, headImgThumbnailUrl: avatarOf(person) },
    }),
    1005: () => ({ code: 0, data: { token: newToken(person) } }),
    'auth.token.update': token,
    async 'editor.request.contacts'() {
      // Pages have begun by the time they come.
      await new Promise(passed => setTimeout(passed, 500))
      return { code: 0, data: { list: contacts() } }
    },
    'editor.request.microphone': () => ({ code: 0, data: { granted: true } }),
    'editor.show.toast': ({ title, type }) => {
      showToast(String(title), type as 'info')
      return { code: 0 }
    },
    async 1100(params) {
      try {
        return {
          code: 0,
          data: { statusCode: 0, data: await requestServer(person, params as unknown as ServerRequest) },
        }
      } catch (error) {
        return { code: -1, message: (error as Error).message }
      }
    },
  }
}

function contacts() {
  return people.map(person => ({
    userId: person.userId,
    fullName: person.name,
    headImgThumbnailUrl: avatarOf(person) || null,
  }))
}
