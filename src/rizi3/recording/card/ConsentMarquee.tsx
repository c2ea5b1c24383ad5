import { useLayoutEffect, useRef, useState } from 'react'

/** The notice that the meeting is recorded. It scrolls where it doesn't fit. */
export function ConsentMarquee({ text }: { text: string }) {
  const container = useRef<HTMLDivElement>(null)
  const copy = useRef<HTMLSpanElement>(null)
  const [overflowing, setOverflowing] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another width
  useLayoutEffect(() => {
    const [outer, inner] = [container.current!, copy.current!]
    const observer = new ResizeObserver(() => {
      if (outer.clientWidth && inner.offsetWidth) setOverflowing(inner.offsetWidth > outer.clientWidth)
    })
    observer.observe(outer)
    observer.observe(inner)
    return () => observer.disconnect()
  }, [text])

  return (
    <div
      ref={container}
      className={`meeting-consent ${overflowing ? 'is-scrolling' : ''}`}
      data-export-exclude=""
    >
      <div>
        <span>{text}</span>
        {overflowing && <span aria-hidden="true">{text}</span>}
      </div>
      <span ref={copy} className="meeting-consent-measure" aria-hidden="true">
        {text}
      </span>
    </div>
  )
}
