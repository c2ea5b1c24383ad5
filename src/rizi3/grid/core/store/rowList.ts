import { isEqualJson } from '../../../../common/isEqualJson.ts'
import type { GridRecord } from '../model/row.ts'
import { compareRows } from '../model/sortKeys.ts'

/**
 * Where rows stand, by list. Lists that came from one another by changes in place or at the end share one map: it may
 * name rows that a list lacks and places of a later list, so every hit is checked; a row that it doesn't name isn't there.
 */
const placesOf = new WeakMap<readonly GridRecord[], Map<string, number>>()

/** The place of a row in a list; -1 when it isn't there. */
export function findRow(records: readonly GridRecord[], rowId: string): number {
  const place = placesIn(records).get(rowId)
  if (place === undefined) return -1
  return records[place]?.rowId === rowId ? place : records.findIndex(record => record.rowId === rowId)
}

/** Lets a list with the same rows at the same places be searched like the one that it was made from. */
export function sharePlaces(from: readonly GridRecord[], to: readonly GridRecord[]): void {
  placesOf.set(to, placesIn(from))
}

function placesIn(records: readonly GridRecord[]): Map<string, number> {
  let places = placesOf.get(records)
  if (!places) {
    places = mapPlaces(records)
    placesOf.set(records, places)
  }
  return places
}

function mapPlaces(records: readonly GridRecord[]): Map<string, number> {
  return new Map(records.map((record, place) => [record.rowId, place]))
}

/**
 * Changes a list of rows without touching the original, at the cost of the change: the list is copied once however many
 * changes there are, and a row whose content stays the same keeps its record object.
 */
export class RowList {
  /** A removed row leaves a hole until the places behind it are needed. */
  private rows: (GridRecord | null)[]
  private places: Map<string, number> | null
  private hasHoles = false
  private hasMoved = false
  private readonly changed = new Set<string>()
  private readonly removed = new Set<string>()

  /** `shown` is the list that people see: where a changed row equals the one there, that one's object is taken. */
  constructor(
    private readonly before: readonly GridRecord[],
    private readonly shown: readonly GridRecord[] = before,
  ) {
    this.rows = before as GridRecord[]
    this.places = placesOf.get(before) ?? null
  }

  get length(): number {
    return this.packed().length
  }

  find(rowId: string): number {
    this.places ??= mapPlaces(this.packed())
    const place = this.places.get(rowId)
    if (place === undefined || this.removed.has(rowId)) return -1
    if (this.rows[place]?.rowId === rowId) return place
    return this.rows.findIndex(record => record?.rowId === rowId)
  }

  get(rowId: string): GridRecord | undefined {
    return this.rows[this.find(rowId)] ?? undefined
  }

  /** Puts a record in the place of a row; its id may be a new one. */
  replace(rowId: string, record: GridRecord): void {
    const place = this.find(rowId)
    if (place < 0) return
    this.own()[place] = record
    this.places?.set(record.rowId, place)
    this.changed.add(record.rowId)
  }

  /** Inserts at a place, at the end when none is given. */
  insert(record: GridRecord, place?: number): void {
    this.hasMoved = true
    this.changed.add(record.rowId)
    this.removed.delete(record.rowId)
    const length = this.rows.length
    if (place === undefined || (!this.hasHoles && place >= length)) {
      this.places?.set(record.rowId, length)
      this.own().push(record)
      return
    }
    this.packed()
    this.own().splice(Math.max(place, 0), 0, record)
    this.places = null
  }

  /** Puts a row where its sort key belongs in a list that is ordered by them. */
  place(record: GridRecord): void {
    const before = this.get(record.rowId)
    if (before && before.sortKey === record.sortKey) {
      this.replace(record.rowId, record)
      return
    }
    this.remove(record.rowId)
    const rows = this.packed()
    let [low, high] = [0, rows.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (compareRows(rows[middle], record) < 0) low = middle + 1
      else high = middle
    }
    this.insert(record, low)
  }

  remove(rowId: string): void {
    const place = this.find(rowId)
    if (place < 0) return
    this.own()[place] = null
    this.hasHoles = true
    this.hasMoved = true
    this.removed.add(rowId)
  }

  replaceAll(records: readonly GridRecord[]): void {
    const before = this.packed()
    const placesStay = records.every((record, place) => record.rowId === before[place]?.rowId)
    for (const [place, record] of records.entries()) {
      if (record !== before[place]) this.changed.add(record.rowId)
    }
    this.rows = [...records]
    this.removed.clear()
    if (placesStay && records.length === before.length) return
    this.hasMoved = true
    this.places = null
  }

  /** Changes every record that `change` gives another one for. */
  map(change: (record: GridRecord) => GridRecord): void {
    for (const [place, record] of this.rows.entries()) {
      const next = record && change(record)
      if (!next || next === record) continue
      this.own()[place] = next
      this.changed.add(next.rowId)
    }
  }

  /** The changed list; the original when nothing is different. */
  done(): readonly GridRecord[] {
    if (this.rows === this.before) return this.before
    let isSame = !this.hasMoved
    for (const rowId of this.changed) {
      const place = this.find(rowId)
      if (place < 0) continue
      this.keepShownRecord(place)
      isSame &&= this.rows[place] === this.before[place]
    }
    if (isSame) return this.before
    const records = this.packed()
    if (this.places) placesOf.set(records, this.places)
    return records
  }

  private keepShownRecord(place: number): void {
    const record = this.rows[place]!
    for (const records of [this.shown, this.before]) {
      const known = records[findRow(records, record.rowId)]
      if (!known || !isSameRecord(known, record)) continue
      this.rows[place] = known
      return
    }
  }

  private own(): (GridRecord | null)[] {
    if (this.rows === this.before) this.rows = [...this.rows]
    return this.rows
  }

  private packed(): GridRecord[] {
    if (this.hasHoles) {
      const firstHole = this.rows.indexOf(null)
      const rows = this.rows.filter(record => record !== null)
      // Rows that stood before the first hole keep their places; only when all do, the map stays true.
      if (rows.length > firstHole) this.places = null
      this.rows = rows
      this.hasHoles = false
    }
    return this.rows as GridRecord[]
  }
}

function isSameRecord(a: GridRecord, b: GridRecord): boolean {
  if (a === b) return true
  const keys = Object.keys(a)
  return keys.length === Object.keys(b).length && keys.every(key => key in b && isEqualJson(a[key], b[key]))
}
