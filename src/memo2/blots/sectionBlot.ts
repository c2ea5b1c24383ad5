/*
 * Builds embed classes for media pieces from a small template: which attributes the section shows
 * and which children it has. Creation copies entries of the value into elements. Reading goes the
 * other way and gathers them from the elements, for HTML whose value is not held in memory. Both
 * directions must use the same prefixed names, or an entry would not survive copying.
 */
import { type MediaValue, MemoFileType } from '../media/nativeFiles.ts'
import { MemoEmbed } from './memoEmbed.ts'

/** A child of a media piece. */
interface SectionChildTemplate {
  tag: string
  /** Its class. The value's entries for it begin with this name and a hyphen. */
  key?: string
  attributes?: readonly string[]
  innerHTML?: string
}

interface SectionBlotConfig {
  attributes?: readonly string[]
  containerClass?: string
  childElements?: readonly SectionChildTemplate[]
}

/** Makes the embed for one kind of media piece: a `section` built from the piece's value. */
export function createMemoSectionBlot(name: string, config: SectionBlotConfig) {
  const { attributes = [], containerClass = '', childElements = [] } = config

  return class MemoSectionBlot extends MemoEmbed {
    static override blotName = name
    static override tagName = 'SECTION'
    static override className = containerClass.split(' ')[0]

    static override create(value: MediaValue): HTMLElement {
      const section = super.create(value)
      setAttributes(section, attributes, value)
      section.classList.add(...containerClass.split(' '))
      section.append(...childElements.map(template => createChild(template, value)))
      return section
    }

    static override read(section: HTMLElement): MediaValue {
      // A copy, so that filling the gaps below leaves the parsed object alone. Entries that it
      // already has win over what the elements show.
      const value: MediaValue = { ...(super.read(section) as MediaValue) }
      const readInto = (element: Element, names: readonly string[], prefix = '') => {
        // A child with the key "file-img" and the attribute "class" fills the entry
        // "file-img-class". A missing attribute is read as an empty string.
        for (const each of names) value[prefix + each] ??= element.getAttribute(each) ?? ''
      }
      readInto(section, attributes)
      for (const { tag, key, attributes: names = [] } of childElements) {
        const child = section.querySelector(key ? `.${key}` : tag)
        // Without a key the prefix falls back to its empty default, so the "src" of an "img" is
        // simply the entry "src".
        if (child) readInto(child, names, key && `${key}-`)
      }
      const info = section.querySelector('.file-info')
      if (info) value.fileInfo ??= info.textContent
      return value
    }
  }
}

function createChild({ tag, key, attributes = [], innerHTML }: SectionChildTemplate, value: MediaValue) {
  const child = document.createElement(tag)
  if (key) child.className = key
  setAttributes(child, attributes, value, key && `${key}-`)
  // For a video this replaces the "src" set just above, since an "img" can show the thumbnail but
  // not the clip.
  if (attributes.includes('src') && Number(value['data-filetype']) === MemoFileType.video) {
    child.setAttribute('src', String(value.thumbnailUrl ?? ''))
  }
  if (innerHTML) child.innerHTML = innerHTML
  // Without a duration the template's own text stays.
  if (key === 'time' && value['data-duration'])
    child.textContent = durationText(Number(value['data-duration']))
  const [name, info] = [child.querySelector('.file-name'), child.querySelector('.file-info')]
  // Set as text after the template's markup is in place, so a name that contains "<" shows as
  // written.
  if (name) name.textContent = String(value['data-name'] ?? '')
  if (info) info.textContent = String(value.fileInfo ?? '')
  return child
}

function setAttributes(element: Element, names: readonly string[], value: MediaValue, prefix = '') {
  for (const name of names) {
    const entry = value[prefix + name]
    // Missing, empty and zero entries leave no attribute behind.
    if (entry) element.setAttribute(name, String(entry))
  }
}

/** Minutes and seconds. */
function durationText(seconds: number): string {
  // Fractions are dropped and what is not a number counts as 0. So 125.7 gives "02:05", and 3600
  // gives "60:00", as minutes never turn into hours.
  const whole = Math.floor(seconds) || 0
  return [Math.floor(whole / 60), whole % 60].map(part => String(part).padStart(2, '0')).join(':')
}
