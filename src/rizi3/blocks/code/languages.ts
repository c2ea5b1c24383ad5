/** The languages that code can be shown in, by the names of the grammars. */
export const LANGUAGES: Readonly<Record<string, string>> = {
  plaintext: 'Plain text',
  arduino: 'Arduino',
  bash: 'Bash',
  c: 'C',
  cpp: 'C++',
  csharp: 'C#',
  css: 'CSS',
  diff: 'Diff',
  go: 'Go',
  graphql: 'GraphQL',
  ini: 'INI, TOML',
  java: 'Java',
  javascript: 'JavaScript',
  json: 'JSON',
  kotlin: 'Kotlin',
  less: 'Less',
  lua: 'Lua',
  makefile: 'Makefile',
  markdown: 'Markdown',
  objectivec: 'Objective-C',
  perl: 'Perl',
  php: 'PHP',
  python: 'Python',
  r: 'R',
  react: 'React JSX',
  ruby: 'Ruby',
  rust: 'Rust',
  scss: 'SCSS',
  shell: 'Shell',
  sql: 'SQL',
  swift: 'Swift',
  typescript: 'TypeScript',
  vbnet: 'Visual Basic',
  vue: 'Vue.js',
  wasm: 'WebAssembly',
  xml: 'HTML, XML',
  yaml: 'YAML',
}

const SHORT_NAMES: Readonly<Record<string, string>> = {
  js: 'javascript',
  ts: 'typescript',
  py: 'python',
  rb: 'ruby',
  sh: 'bash',
  yml: 'yaml',
  md: 'markdown',
  jsx: 'javascript',
  tsx: 'typescript',
}

/** The language that somebody means by the word behind three backticks. */
export function languageOf(word: string | undefined): string {
  return word ? (SHORT_NAMES[word] ?? word) : 'plaintext'
}

const COMMENT_PREFIXES: readonly (readonly [prefix: string, languages: string])[] = [
  ['#', 'ruby python shell bash yaml'],
  ['--', 'sql'],
  ['/*', 'css'],
  ['<!--', 'xml html markdown'],
]

export function commentPrefix(language: unknown): string {
  const found = COMMENT_PREFIXES.find(([, languages]) => languages.split(' ').includes(String(language)))
  return found?.[0] ?? '//'
}
