import { gridTrace } from './trace.ts'

interface HeapStatistics {
  usedJSHeapSize: number
  totalJSHeapSize: number
  jsHeapSizeLimit: number
}

const SAMPLE_EVERY_MS = 5000
/** So many rises in a row, without one fall, are no coincidence. */
const WINDOW = 12
const HIGH_WATER = 0.8
const MOST_GROWTH_MB = 50

const toMb = (bytes: number) => Math.round(bytes / 1_048_576)

/** Notes in the trace when the page's memory only ever grows, or nears its end. For development. Gives what stops it. */
export function startDevMemoryWatch(): () => void {
  const read = () => (performance as { memory?: HeapStatistics }).memory
  const start = read()
  if (!start) {
    gridTrace('mem:不支持', { 说明: '这个 WebView 没有堆统计' })
    return () => {}
  }
  const sizes = ({ usedJSHeapSize, totalJSHeapSize, jsHeapSizeLimit }: HeapStatistics) => ({
    已用MB: toMb(usedJSHeapSize),
    已分配MB: toMb(totalJSHeapSize),
    上限MB: toMb(jsHeapSizeLimit),
  })
  gridTrace('mem:开始', sizes(start))
  let samples: number[] = []
  let isHigh = false

  function sample() {
    const now = read()!
    const used = now.usedJSHeapSize
    const 较开始增长MB = toMb(used - start!.usedJSHeapSize)
    const share = used / now.jsHeapSizeLimit
    if (share >= HIGH_WATER && !isHigh) {
      gridTrace('mem:逼近上限', { ...sizes(now), 占比: `${Math.round(share * 100)}%`, 较开始增长MB })
    }
    isHigh = share >= HIGH_WATER

    samples = [...samples, used].slice(-WINDOW - 1)
    const rise = toMb(used - samples[0])
    const onlyRises = samples.every((size, place) => !place || size > samples[place - 1])
    if (samples.length <= WINDOW || !onlyRises || rise <= MOST_GROWTH_MB) return
    gridTrace('mem:持续上涨', {
      样本: samples.length,
      涨幅MB: rise,
      已用MB: toMb(used),
      较开始增长MB,
      说明: '一路没回落 —— 优先怀疑没解绑的监听或每帧新建的对象',
    })
    samples = []
  }
  const timer = setInterval(sample, SAMPLE_EVERY_MS)
  return () => clearInterval(timer)
}
