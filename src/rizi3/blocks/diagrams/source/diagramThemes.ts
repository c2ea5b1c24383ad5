/** Colors for the tokens of a source, as code editors write their themes. */
interface Theme {
  /** "vs-dark" is the dark base, all else the light one. */
  base?: string
  /** Whether the rules of the base hold first. */
  inherit: boolean
  rules: readonly { token: string; foreground?: string; fontStyle?: string }[]
}

interface TokenStyle {
  color: string
  bold: boolean
}

const BASE: Record<'light' | 'dark', Theme> = {
  light: {
    inherit: false,
    rules: [
      { token: '', foreground: '1f2329' },
      { token: 'comment', foreground: '646a73' },
      { token: 'string', foreground: '1c7f45' },
      { token: 'number', foreground: 'a8500a' },
      { token: 'keyword', foreground: '8431b8' },
      { token: 'type', foreground: '0a55b8' },
      { token: 'delimiter', foreground: '646a73' },
      { token: 'invalid', foreground: 'cf3028' },
    ],
  },
  dark: {
    base: 'vs-dark',
    inherit: false,
    rules: [
      { token: '', foreground: 'e4e6ea' },
      { token: 'comment', foreground: 'a0a6b0' },
      { token: 'string', foreground: '8fd6a8' },
      { token: 'number', foreground: 'f2b27a' },
      { token: 'keyword', foreground: 'cf9cf5' },
      { token: 'type', foreground: '8fb8ff' },
      { token: 'delimiter', foreground: 'a0a6b0' },
      { token: 'invalid', foreground: 'ff8f86' },
    ],
  },
}

const MERMAID: Record<'light' | 'dark', Theme> = {
  light: { inherit: true, rules: [{ token: 'type', fontStyle: 'bold' }] },
  dark: { base: 'vs-dark', inherit: true, rules: [{ token: 'type', fontStyle: 'bold' }] },
}

/** The theme's token for each class that the highlighter gives. */
const TOKENS = {
  'tok-comment': 'comment',
  'tok-string': 'string',
  'tok-label': 'string',
  'tok-operator': 'delimiter',
  'tok-color': 'number',
  'tok-number': 'number',
  'tok-type': 'type',
  'tok-keyword': 'keyword',
  'tok-identifier': '',
  'tok-invalid': 'invalid',
}

export function resolveThemeTokenStyles({ base, inherit, rules }: Theme): Map<string, TokenStyle> {
  const inherited = inherit ? BASE[base === 'vs-dark' ? 'dark' : 'light'].rules : []
  const styles = new Map<string, TokenStyle>()
  for (const { token, foreground, fontStyle } of [...inherited, ...rules]) {
    const before = styles.get(token)
    styles.set(token, {
      color: foreground ? `#${foreground}` : (before?.color ?? ''),
      bold: fontStyle === undefined ? (before?.bold ?? false) : fontStyle.includes('bold'),
    })
  }
  return styles
}

/** The CSS variables that color a source in a language. */
export function getMermaidThemeVars(language: string, dark: boolean): Record<string, string> {
  const styles = resolveThemeTokenStyles((language === 'mermaid' ? MERMAID : BASE)[dark ? 'dark' : 'light'])
  const foreground = styles.get('')?.color || (dark ? '#d4d4d4' : '#000000')
  const variables: Record<string, string> = { '--tc-fg': foreground }
  for (const [name, token] of Object.entries(TOKENS)) {
    const style = styles.get(token)
    variables[`--tc-${name}`] = style?.color || foreground
    variables[`--tcb-${name}`] = style?.bold ? '700' : '400'
  }
  return variables
}
