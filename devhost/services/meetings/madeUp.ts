/** What the simulated transcript service claims to have heard. It can't understand anybody. */
const SENTENCES: Record<string, readonly string[]> = {
  en: [
    'This sentence is made up: the development host can hear that somebody speaks, but not what.',
    'The lift is fixed for the fifteenth, and they give us two hours in the morning.',
    'Then the long table goes first, because it is the only piece that does not fit the stairs.',
    'And who lets the movers in? The front desk opens at eight.',
    'Somebody has to be there with a key before that.',
  ],
  zh: [
    '这句话是编造的：开发主机能听到有人说话，但听不懂内容。',
    '电梯定在十五号，早上有两个小时。',
    '那就先搬长桌，只有它走不了楼梯。',
    '谁给搬家工人开门？前台八点才开。',
  ],
  ja: [
    'この文は作り物です。開発ホストは声が聞こえることしかわかりません。',
    'エレベーターは十五日の朝、二時間だけ使えます。',
    'それなら長いテーブルを先に運びましょう。',
    '引っ越し業者には誰が鍵を開けますか。',
  ],
}

export function madeUpSentence(index: number, lang: string): string {
  const sentences = SENTENCES[lang.slice(0, 2)] ?? SENTENCES.en
  return sentences[index % sentences.length]
}

export const madeUpSummary = (source: string) => `## A made-up summary

The development host writes this text for every meeting, here ${source}.

## Who does what

- [ ] Mei receives the counter
- [ ] Haruto books the movers`
