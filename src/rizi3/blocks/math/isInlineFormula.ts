/**
 * Whether what stands between two single dollar signs is a formula, and not the text between two prices or variables.
 * `before` and `after` are the characters around the signs, if any.
 */
export function isInlineFormula(formula: string, before = '', after = ''): boolean {
  if (!/^\S([^\n]*\S)?$/.test(formula) || before === '\\' || /\d/.test(after)) return false
  // Right behind a word stand indices, powers and single commands: `CO$_2$`, `5$\mu$m`. Others are "5$, 10$".
  if (/\w/.test(before)) return /^([_^]|\\\S+$)/.test(formula)
  // `$5-$10`, `$a=$b`
  const isUnfinished = /[^\w)\]}%!'°]$/.test(formula) && (/^\d/.test(formula) || /\w/.test(after))
  // "Price ($), cost ($)", `$HOME/$USER`, "$5, or 6$"
  return !isUnfinished && !/^[)）,，]|[(（/]$|^\d\S* (and|or|to) /.test(formula)
}
