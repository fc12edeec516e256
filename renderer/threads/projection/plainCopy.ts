/*
 * Frozen copies of plain data for caches. Whoever hands data to a cache may go on changing it, and whatever isn't
 * plain data (class instances, accessors, unknown fields) is refused, as its copy could mean something else.
 */

export const MAX_COPY_BYTES = 16 * 1024 * 1024

/** Keeps count of one copy. Goes on counting past the limit, which callers look up at the end. */
export type CopyBudget = { bytes: number; elements: number; pathParts: number }

export class NotPlainError extends Error {}

type Copier<T = unknown> = (value: unknown, budget: CopyBudget) => T

const MAX_ELEMENTS = 2048
const MAX_PATH_PARTS = 64
const MAX_PATH_PARTS_IN_ALL = 8192
const MAX_KEY_LENGTH = 64

export const copyText: Copier<string> = (value, budget) => {
  if (typeof value !== 'string') throw new NotPlainError()
  budget.bytes += textBytes(value)
  return value
}

export const copyNumber: Copier<number> = (value, budget) => {
  if (typeof value !== 'number') throw new NotPlainError()
  budget.bytes += 8
  return value
}

export const copyFlag: Copier<boolean> = (value, budget) => {
  if (typeof value !== 'boolean') throw new NotPlainError()
  budget.bytes += 4
  return value
}

export function optional<T>(copy: Copier<T>): Copier<T | undefined> {
  return (value, budget) => {
    if (value !== undefined) return copy(value, budget)
    budget.bytes += 4
    return undefined
  }
}

/** A record with no other fields than these. */
export function copyRecord<Fields extends Record<string, Copier>>(fields: Fields) {
  type Copy = { [Key in keyof Fields]: ReturnType<Fields[Key]> }
  return (value: unknown, budget: CopyBudget): Copy => {
    const members = plainMembers(value, Object.keys(fields).length)
    budget.bytes += 64
    for (const key of members.keys()) {
      if (!Object.hasOwn(fields, key)) throw new NotPlainError()
      budget.bytes += 8 + textBytes(key)
    }
    const copy = Object.entries(fields).flatMap(([key, copyMember]) => {
      const member = copyMember(members.get(key), budget)
      return members.has(key) ? [[key, member]] : []
    })
    return Object.freeze(Object.fromEntries(copy)) as Copy
  }
}

export function copyList<T>(copyElement: Copier<T>): Copier<readonly T[]> {
  return (value, budget) => {
    const elements = plainElements(value, MAX_ELEMENTS - budget.elements)
    budget.elements += elements.length
    budget.bytes += 64 + 8 * elements.length
    return Object.freeze(elements.map((element) => copyElement(element, budget)))
  }
}

/** Where in a record something stands: keys and indexes. */
export const copyPath: Copier<readonly (string | number)[]> = (value, budget) => {
  const parts = plainElements(value, Math.min(MAX_PATH_PARTS, MAX_PATH_PARTS_IN_ALL - budget.pathParts))
  budget.pathParts += parts.length
  return Object.freeze(
    parts.map((part) => (typeof part === 'number' ? copyNumber(part, budget) : copyText(part, budget))),
  )
}

function plainMembers(value: unknown, maxMembers: number): Map<string, unknown> {
  if (typeof value !== 'object' || value === null) throw new NotPlainError()
  const prototype: unknown = Object.getPrototypeOf(value)
  const keys = Reflect.ownKeys(value)
  if ((prototype !== Object.prototype && prototype !== null) || keys.length > maxMembers) {
    throw new NotPlainError()
  }
  return new Map(
    keys.map((key) => {
      if (typeof key !== 'string' || key.length > MAX_KEY_LENGTH) throw new NotPlainError()
      return [key, dataValue(value, key)]
    }),
  )
}

function plainElements(value: unknown, maxLength: number): unknown[] {
  if (!Array.isArray(value) || Object.getPrototypeOf(value) !== Array.prototype || value.length > maxLength) {
    throw new NotPlainError()
  }
  // Its indexes and its length, and nothing else.
  if (Reflect.ownKeys(value).length !== value.length + 1) throw new NotPlainError()
  return Array.from({ length: value.length }, (_, index) => dataValue(value, String(index)))
}

function dataValue(holder: object, key: string): unknown {
  const member = Object.getOwnPropertyDescriptor(holder, key)
  if (!member?.enumerable || !('value' in member)) throw new NotPlainError()
  return member.value
}

const textBytes = (text: string) => 16 + 2 * text.length
