import { canonicalJson } from '../../contracts/helpers/canonicalJson.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { lineDiff } from '../../contracts/helpers/lineDiff.ts'
import type { ProjectNotes, ProjectTodo } from '../../contracts/records/projects/projectNotes.ts'

type Notes = Pick<ProjectNotes, 'doc' | 'todos'>

/**
 * Merges two edits of the same notes. If both have rewritten the same text, keeps both versions, because only
 * the user can decide. Returns undefined if both have changed a document that doesn't consist of blocks.
 */
export function mergeNotes(base: Notes, mine: Notes, theirs: Notes): Notes | undefined {
  const doc = mergeValue(base.doc, mine.doc, theirs.doc) ?? mergeDocs(base.doc, mine.doc, theirs.doc)
  return doc && { doc: doc.value, todos: mergeTodos(base.todos, mine.todos, theirs.todos) }
}

function mergeValue<Value>(base: Value, mine: Value, theirs: Value): { value: Value } | undefined {
  if (isSameData(mine, base) || isSameData(mine, theirs)) return { value: theirs }
  return isSameData(theirs, base) ? { value: mine } : undefined
}

/** Merges documents by block, such as a paragraph, list or heading. */
function mergeDocs(
  base: Notes['doc'],
  mine: Notes['doc'],
  theirs: Notes['doc'],
): { value: Notes['doc'] } | undefined {
  const [before, ours, others] = [base, mine, theirs].map(blocksOf)
  if (!before || !ours || !others) return undefined
  const [my, their] = [changesOf(before, ours), changesOf(before, others)]
  const blocks = [...before, undefined].flatMap((block, index) => {
    const added = their.added[index] ?? []
    const alsoAdded = (my.added[index] ?? []).filter((text) => !added.includes(text))
    const isKept = block !== undefined && !my.removed.has(index) && !their.removed.has(index)
    return [...added, ...alsoAdded, ...(isKept ? [block] : [])]
  })
  if (blocks.length === 0) return { value: null }
  return { value: { type: 'doc', content: blocks.map((block) => JSON.parse(block) as Notes['doc']) } }
}

function blocksOf(doc: Notes['doc']): string[] | undefined {
  if (doc === null) return []
  return isRecord(doc) && Array.isArray(doc.content) ? doc.content.map(canonicalJson) : undefined
}

/**
 * Compares two versions of a document. Returns the positions of the removed blocks, and the new blocks with
 * the position before which they were added.
 */
function changesOf(before: readonly string[], after: readonly string[]) {
  const removed = new Set<number>()
  const added: string[][] = []
  let place = 0
  for (const { kind, text } of lineDiff(before, after)) {
    if (kind === 'insert') (added[place] ??= []).push(text)
    else if (kind === 'delete') removed.add(place++)
    else place++
  }
  return { removed, added }
}

function mergeTodos(
  base: readonly ProjectTodo[],
  mine: readonly ProjectTodo[],
  theirs: readonly ProjectTodo[],
): ProjectTodo[] {
  const [before, ours, others] = [base, mine, theirs].map(byId) as [Todos, Todos, Todos]
  const merged = new Map<string, ProjectTodo[]>()
  for (const id of new Set([...ours.keys(), ...others.keys()]))
    merged.set(id, mergeTodo(before.get(id), ours.get(id), others.get(id)))
  // If a todo was moved in one version, use the order of that version. Todos that only the other version has
  // are inserted after the same neighbor as there.
  const hasMoved = !isSameData(orderOf(mine, before), orderOf(base, ours))
  const [first, second] = hasMoved ? [mine, theirs] : [theirs, mine]
  const order = first.map(({ id }) => id)
  second.forEach(({ id }, index) => {
    if (!order.includes(id)) order.splice(order.indexOf(second[index - 1]?.id ?? '') + 1, 0, id)
  })
  return order.flatMap((id) => merged.get(id) ?? [])
}

function mergeTodo(
  base: ProjectTodo | undefined,
  mine: ProjectTodo | undefined,
  theirs: ProjectTodo | undefined,
): ProjectTodo[] {
  const one = mergeValue(base, mine, theirs)
  if (one) return one.value ? [one.value] : []
  // One side has deleted the todo and the other has changed it. Keep it only if its text has changed.
  if (!mine || !theirs)
    return [mine, theirs].flatMap((todo) => (todo && todo.text !== base?.text ? todo : []))
  const done = mergeValue(base?.done, mine.done, theirs.done)?.value ?? mine.done
  const text = mergeValue(base?.text, mine.text, theirs.text)?.value
  if (text !== undefined) return [{ ...theirs, text, done }]
  return [
    { ...theirs, done },
    { ...mine, done, id: crypto.randomUUID() },
  ]
}

type Todos = Map<string, ProjectTodo>
const byId = (todos: readonly ProjectTodo[]): Todos => new Map(todos.map((todo) => [todo.id, todo]))
const orderOf = (todos: readonly ProjectTodo[], among: Todos) =>
  todos.flatMap(({ id }) => (among.has(id) ? id : []))
