/*
 * Reads the event maps from the project's TypeScript source through the compiler's API and turns
 * them into one Markdown text. A first pass walks the source files, copies each member of the maps
 * with its comment, and gathers the declarations of the types it names in a map that all calls of
 * `collectTypes` share. A second pass asks the type checker for events that no member spells out,
 * so it needs the names from the first. `write` then sorts and joins both collections. The text is
 * returned to the caller, not saved here.
 */
import { readFileSync } from 'node:fs'
import {
  type InterfaceDeclaration,
  isIdentifier,
  isInterfaceDeclaration,
  isModuleBlock,
  isModuleDeclaration,
  isPropertySignatureDeclaration,
  isStringLiteral,
  isTypeAliasDeclaration,
  isTypeReferenceNode,
  type Node,
  type PropertySignatureDeclaration,
  type SourceFile,
  type TypeAliasDeclaration,
} from 'typescript/ast'
import { API, type Checker, SymbolFlags, TypeFormatFlags } from 'typescript/sync'

export const EVENTS_DOCUMENT = 'docs/host-events.md'

/** Describes by hand what the panels of databases send and take. */
const PANELS_DOCUMENT = 'database-panels.md'

/** The maps of `shell/bus/hostEvents.ts`, which every area extends in its own files. */
const MAPS = {
  ToPage: 'Host to page',
  ToHost: 'Page to host',
  Asked: 'Page to host, with an answer',
} as const

/**
 * `map` decides under which heading `write` puts the event, and `name` decides its place there.
 */
interface HostEvent {
  map: keyof typeof MAPS
  name: string
  /** The member with its doc comment, as it stands in the source. */
  text: string
}

/** The reference of all events between the document editor and its host, as Markdown, read from their types. */
export function hostEventsDocument(): string {
  const api = new API({ cwd: process.cwd() })
  // The API is closed in `finally`, so that it is released even when reading the source throws.
  try {
    const [project] = api.createSnapshot({ openProjects: [`${process.cwd()}/tsconfig.json`] }).getProjects()
    const { program, checker } = project
    const events: HostEvent[] = []
    const types = new Map<string, string>()
    const names = program
      .getSourceFileNames()
      .filter(name => /\/src\/rizi3\/.*\.tsx?$/.test(name) && !/\.test\./.test(name))
    // Sorting makes the result independent of the order in which the program lists its files. That
    // matters for `types`, where the first declaration found under a name is kept.
    for (const name of names.sort()) {
      const file = program.getSourceFile(name)
      // A cheap look at the text spares walking files that declare none of the maps. The word
      // boundary keeps out longer names, such as `ToPageOptions`.
      if (!file || !/interface (ToPage|ToHost|Asked)\b/.test(file.text)) continue
      for (const { map, member } of membersIn(file)) {
        events.push({ map, name: nameOf(member), text: undent(textWithComment(member, file)) })
        collectTypes(member, checker, types)
      }
    }
    const maps = program.getSourceFile(`${process.cwd()}/src/rizi3/shell/bus/hostEvents.ts`)!
    // Has to follow the loop above: `events` tells which names are already described, and any that
    // were still missing would be added a second time.
    for (const map of Object.keys(MAPS) as (keyof typeof MAPS)[])
      events.push(...computedEvents(map, maps, events, checker))
    return write(events, types)
  } finally {
    api.close()
  }
}

function membersIn(file: SourceFile): { map: keyof typeof MAPS; member: PropertySignatureDeclaration }[] {
  const found: { map: keyof typeof MAPS; member: PropertySignatureDeclaration }[] = []
  const visit = (node: Node) => {
    // Areas extend the maps inside `declare module` blocks, so the walk enters modules and their
    // bodies, but no other nodes. Of a map's members only property signatures count; a method
    // signature is passed over.
    if (isModuleDeclaration(node) || isModuleBlock(node)) node.forEachChild(visit)
    else if (isInterfaceDeclaration(node) && isMap(node.name.text))
      for (const member of node.members)
        if (isPropertySignatureDeclaration(member)) found.push({ map: node.name.text, member })
  }
  file.forEachChild(visit)
  return found
}

/** Events that an area adds by a computed type, such as one for each name in a list. */
function computedEvents(
  map: keyof typeof MAPS,
  file: SourceFile,
  known: HostEvent[],
  checker: Checker,
): HostEvent[] {
  const panels = readFileSync(`docs/${PANELS_DOCUMENT}`, 'utf8')
  const declaration = file.statements.find(node => isInterfaceDeclaration(node) && node.name.text === map)!
  // Interfaces of one name merge, so the type holds the properties of all its declarations,
  // including those that come from a computed type and have no member of their own in the source.
  const type = checker.getTypeAtLocation(declaration)
  // Names are compared within one map only, since the same name may stand in two maps as two
  // events.
  const names = new Set(known.filter(event => event.map === map).map(event => event.name))
  return checker
    .getPropertiesOfType(type)
    .filter(({ name }) => !names.has(name))
    .map(({ name }) => {
      // An event that the handwritten document names in backticks gets a pointer to it instead of
      // its payload. The backticks make the match exact: `open` isn't found inside `reopen`.
      if (panels.includes(`\`${name}\``))
        return { map, name, text: `/** See ${PANELS_DOCUMENT}. */\n'${name}': object` }
      const payload = checker.typeToString(checker.getTypeOfPropertyOfType(type, name)!)
      return { map, name, text: `'${name}': ${payload}` }
    })
}

function isMap(name: string): name is keyof typeof MAPS {
  return Object.hasOwn(MAPS, name)
}

/**
 * Gives the bare name, without the quotes of a string literal, so that it equals the property name
 * that the checker reports in `computedEvents`.
 */
function nameOf(member: PropertySignatureDeclaration): string {
  const { name } = member
  return isStringLiteral(name) || isIdentifier(name) ? name.text : name.getText()
}

/** Adds the declaration of every type of this project that `node` names, and of those that these name. */
function collectTypes(node: Node, checker: Checker, types: Map<string, string>): void {
  const visit = (child: Node) => {
    if (isTypeReferenceNode(child)) {
      const declaration = declarationOf(child.typeName, checker)
      // The entry is made before the declaration itself is walked. Types that name themselves or
      // each other therefore end here instead of recursing forever.
      if (declaration && !types.has(declaration.name.text)) {
        types.set(declaration.name.text, textOfType(declaration, checker))
        collectTypes(declaration, checker, types)
      }
    }
    // Goes on below a reference too, so that in `Promise<Answer>` the argument `Answer` is found,
    // whatever becomes of the outer name.
    child.forEachChild(visit)
  }
  node.forEachChild(visit)
}

function declarationOf(
  name: Node,
  checker: Checker,
): InterfaceDeclaration | TypeAliasDeclaration | undefined {
  const symbol = checker.getSymbolAtLocation(name)
  if (!symbol) return undefined
  // An imported name has an alias as its symbol, which leads only to the import. The aliased
  // symbol leads to the real declaration.
  const target = symbol.flags & SymbolFlags.Alias ? checker.getAliasedSymbol(symbol) : symbol
  // A list of values and the type of its values share one name.
  const declaration = target.declarations
    .flatMap(handle => handle.resolve() ?? [])
    .find(node => isInterfaceDeclaration(node) || isTypeAliasDeclaration(node))
  // Types of libraries are left out. Type parameters give undefined as well, having neither an
  // interface nor an alias as declaration.
  return declaration?.getSourceFile().fileName.includes('/node_modules/') ? undefined : declaration
}

/** Types that are derived from values are written out, since the values are not in the document. */
function textOfType(declaration: InterfaceDeclaration | TypeAliasDeclaration, checker: Checker): string {
  const text = undent(textWithComment(declaration, declaration.getSourceFile())).replace(/^export /m, '')
  if (!isTypeAliasDeclaration(declaration) || !/\btypeof\b/.test(text)) return text
  const flags =
    TypeFormatFlags.NoTruncation | TypeFormatFlags.InTypeAlias | TypeFormatFlags.MultilineObjectLiterals
  // Asks for the type of the right-hand side, not of the alias, to get its members. With the
  // values 'a' and 'b', `type Mode = (typeof MODES)[number]` ends up as `type Mode = 'a' | 'b'`.
  // `NoTruncation` keeps long unions whole.
  const type = checker.typeToString(checker.getTypeFromTypeNode(declaration.type), undefined, flags)
  // Brings the checker's output to the style of the source: two spaces, single quotes, no
  // semicolons at line ends.
  const written = type.replaceAll('    ', '  ').replaceAll('"', "'").replaceAll(/;$/gm, '')
  return `${text.slice(0, text.indexOf(' = '))} = ${written}`
}

function textWithComment(node: Node, file: SourceFile): string {
  // `pos` lies before the comments and blank space that precede a node, which is how the doc
  // comment gets in. Only leading blank lines are cut; the first line keeps its indent, which
  // `undent` measures.
  return file.text.slice(node.pos, node.end).replace(/^\s*\n/, '')
}

/**
 * Takes the first line's indent off every line that has it: with 4 spaces in front, a nested line
 * at 6 keeps 2.
 */
function undent(text: string): string {
  const indent = /^ */.exec(text)?.[0].length ?? 0
  return text.replaceAll(new RegExp(`^ {${indent}}`, 'gm'), '').trim()
}

function write(events: HostEvent[], types: Map<string, string>): string {
  // Compares plain character codes instead of using a locale, so the order is the same on every
  // machine.
  const byName = <Item extends { name: string }>(items: Item[]) =>
    items.sort((a, b) => (a.name < b.name ? -1 : a.name > b.name ? 1 : 0))
  const code = (texts: string[]) => `\`\`\`ts\n${texts.join('\n\n')}\n\`\`\``
  const sections = Object.entries(MAPS).map(([map, title]) => {
    const texts = byName(events.filter(event => event.map === map)).map(event => event.text)
    return `## ${title}\n\n${code([...new Set(texts)])}`
  })
  const declarations = byName([...types].map(([name, text]) => ({ name, text }))).map(type => type.text)
  return [
    '# Events between the document editor and its host',
    "Written by `npm run docs` from the types in the source; don't edit it by hand. [memo.md](memo.md) says how events travel. `JSONContent` and `Range` are types of Tiptap.",
    ...sections,
    `## Types\n\n${code(declarations)}`,
    '',
  ].join('\n\n')
}
