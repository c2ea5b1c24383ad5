import { useState } from 'react'
import { isRecord } from '../../../common/isRecord.ts'

/** A colour that the user has chosen lately. */
export interface RecentColor {
  type: 'text' | 'highlight'
  /** Its name in the language of then. */
  label: string
  value: string
}

const STORAGE_KEY = 'richkitRecentlyUsedColors'

/** The latest colours, newest first. They are kept on this device. */
export function useRecentColors(most = 3) {
  const [recentColors, setRecentColors] = useState(() => readColors().slice(0, most))
  function addRecentColor(color: RecentColor) {
    const others = recentColors.filter(({ type, value }) => type !== color.type || value !== color.value)
    const colors = [color, ...others].slice(0, most)
    setRecentColors(colors)
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(colors))
    } catch (error) {
      console.error('Failed to store colors:', error)
    }
  }
  return { recentColors, addRecentColor }
}

function readColors(): RecentColor[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(isRecentColor) : []
  } catch (error) {
    console.error('Failed to load stored colors:', error)
    return []
  }
}

function isRecentColor(stored: unknown): stored is RecentColor {
  return (
    isRecord(stored) &&
    ['text', 'highlight'].includes(String(stored.type)) &&
    typeof stored.value === 'string'
  )
}
