/** A block or text in ProseMirror's JSON form. */
export interface ContentNode {
  type: string
  attrs?: Record<string, string | number | boolean | object | null>
  content?: readonly ContentNode[]
  text?: string
  marks?: readonly Pick<ContentNode, 'type' | 'attrs'>[]
}

/**
 * A feature's part of the sample memo. Its folder exports one from `sample.ts`, and `devhost/content/samples.ts` lists
 * it. A file of plain data: the development host can't load CSS, so it may not import the feature's own record.
 */
export interface Sample {
  content: readonly ContentNode[]
  /**
   * What the all-blocks test expects of each node type that the feature adds. The test takes the first block of
   * `content` that holds the type.
   */
  nodes?: Readonly<Record<string, SampleExpectations>>
}

interface SampleExpectations {
  /** A part of the block's Markdown. Null where the block has no Markdown form. */
  markdown: string | null
  /** The forms in which the block doesn't come back as it was, each with the reason. */
  except?: { [Form in 'html' | 'clipboard']?: string }
}

export const text = (written: string, ...marks: string[]): ContentNode => ({
  type: 'text',
  text: written,
  ...(marks.length && { marks: marks.map(type => ({ type })) }),
})

/** A block with children; a string stands for text. */
export const block = (
  type: string,
  content: readonly (ContentNode | string)[] = [],
  attrs?: ContentNode['attrs'],
): ContentNode => ({
  type,
  ...(attrs && { attrs }),
  ...(content.length && { content: content.map(each => (typeof each === 'string' ? text(each) : each)) }),
})

export const paragraph = (...content: (ContentNode | string)[]) => block('paragraph', content)

export const heading = (level: number, written: string) => block('heading', [written], { level })
