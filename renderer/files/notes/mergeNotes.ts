import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ProjectNotes, ProjectTodo } from '../../contracts/records/projects/projectNotes.ts'

type Notes = Pick<ProjectNotes, 'doc' | 'todos'>

/** Two edits of the same notes as one. Nothing when both changed the same text, which only the user can settle. */
export function mergeNotes(base: Notes, mine: Notes, theirs: Notes): Notes | undefined {
  const doc = mergeValue(base.doc, mine.doc, theirs.doc)
  const todos = mergeTodos(base.todos, mine.todos, theirs.todos)
  return doc && todos && { doc: doc.value, todos }
}

function mergeValue<Value>(base: Value, mine: Value, theirs: Value): { value: Value } | undefined {
  if (isSameData(mine, base) || isSameData(mine, theirs)) return { value: theirs }
  return isSameData(theirs, base) ? { value: mine } : undefined
}

function mergeTodos(
  base: readonly ProjectTodo[],
  mine: readonly ProjectTodo[],
  theirs: readonly ProjectTodo[],
): ProjectTodo[] | undefined {
  const [before, ours, others] = [base, mine, theirs].map(byId) as [Todos, Todos, Todos]
  const merged: Todos = new Map()
  for (const id of new Set([...ours.keys(), ...others.keys()])) {
    const todo = mergeValue(before.get(id), ours.get(id), others.get(id))
    if (!todo) return undefined
    if (todo.value) merged.set(id, todo.value)
  }
  // Whoever moved something gets their order; what the other has added follows what it stood behind.
  const hasMoved = !isSameData(orderOf(mine, before), orderOf(base, ours))
  const [first, second] = hasMoved ? [mine, theirs] : [theirs, mine]
  const order = first.map(({ id }) => id)
  second.forEach(({ id }, index) => {
    if (!order.includes(id)) order.splice(order.indexOf(second[index - 1]?.id ?? '') + 1, 0, id)
  })
  return order.flatMap((id) => merged.get(id) ?? [])
}

type Todos = Map<string, ProjectTodo>
const byId = (todos: readonly ProjectTodo[]): Todos => new Map(todos.map((todo) => [todo.id, todo]))
const orderOf = (todos: readonly ProjectTodo[], among: Todos) =>
  todos.flatMap(({ id }) => (among.has(id) ? id : []))
