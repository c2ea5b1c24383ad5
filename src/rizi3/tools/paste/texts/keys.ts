import type texts from './en.json'

declare module '../../../shell/i18n.ts' {
  interface TextKeys extends Record<keyof typeof texts, true> {}
}
