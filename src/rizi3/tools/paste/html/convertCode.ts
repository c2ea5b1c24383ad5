/**
 * Makes one text of code whose lines are blocks, and leaves out what a page shows around it, as its language and a button
 * to copy it. ProseMirror's parser would end the code there.
 */
export function convertCode(body: HTMLElement) {
  for (const pre of body.querySelectorAll('pre')) {
    const isBlock = ({ localName, style }: HTMLElement) =>
      /^(div|p)$/.test(localName) || style.display === 'block'
    const blocks = [...pre.querySelectorAll<HTMLElement>('*')].filter(isBlock)
    if (!blocks.length) continue
    const code = pre.querySelector('code') ?? pre
    for (const [at, line] of blocks.entries()) {
      // The first of the blocks inside of one stands right behind it.
      if (!code.contains(line) || line === code || line.contains(blocks[at + 1] ?? null)) continue
      if (line.lastChild?.nodeName === 'BR') line.lastChild.remove()
      line.append('\n')
    }
    for (const lineBreak of code.querySelectorAll('br')) lineBreak.replaceWith('\n')
    code.textContent = code.textContent.replace(/\n$/, '')
    if (code !== pre) pre.replaceChildren(code)
  }
}
