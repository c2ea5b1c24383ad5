export const DEFAULT_DIAGRAM_LANGUAGE = 'mermaid'

const LANGUAGES: Readonly<Record<string, 'mermaid' | 'plantuml'>> = {
  mermaid: 'mermaid',
  mmd: 'mermaid',
  plantuml: 'plantuml',
  puml: 'plantuml',
  uml: 'plantuml',
}

const NAMES: Readonly<Record<string, string>> = { mermaid: 'Mermaid', plantuml: 'PlantUML' }

/** The language that somebody means by the word behind three backticks, if it is one for diagrams. */
export function diagramLanguageOf(word: unknown): 'mermaid' | 'plantuml' | undefined {
  const name = String(word ?? '')
    .trim()
    .toLowerCase()
  return Object.hasOwn(LANGUAGES, name) ? LANGUAGES[name] : undefined
}

export const diagramLanguageName = (language: string) => NAMES[language] ?? language

/** What a new diagram begins with. */
export const FIRST_SOURCES = {
  mermaid: `flowchart LR
  A[Start] --> B{Ready?}
  B -->|yes| C[Go]
  B -->|no| D[Prepare]
  D --> B`,
  plantuml: `@startuml
actor User
User -> Server: Request
Server --> User: Answer
@enduml`,
}
