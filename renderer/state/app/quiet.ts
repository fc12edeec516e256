import type { StateCreator, StoreMutatorIdentifier } from 'zustand'

/**
 * Wraps the creator of a store so that a `set` without changes notifies nobody. Zustand notifies every
 * subscriber on any `set`, even of an empty patch. Use this for every store.
 */
export function quiet<
  State extends object,
  Above extends [StoreMutatorIdentifier, unknown][] = [],
  Below extends [StoreMutatorIdentifier, unknown][] = [],
>(creator: StateCreator<State, Above, Below>): StateCreator<State, Above, Below> {
  return (set, get, api) => {
    const setIfChanged = skipUnchanged(set as SetState<State>, get)
    api.setState = skipUnchanged(api.setState as SetState<State>, get) as typeof api.setState
    return creator(setIfChanged as typeof set, get, api)
  }
}

type SetState<State> = (patch: Partial<State> | ((state: State) => Partial<State>), replace?: boolean) => void

function skipUnchanged<State extends object>(set: SetState<State>, get: () => State): SetState<State> {
  return (patch, replace) => {
    const state = get()
    const next = typeof patch === 'function' ? patch(state) : patch
    if (replace ? next !== state : hasNews(next, state)) set(next, replace)
  }
}

function hasNews<State extends object>(patch: Partial<State>, state: State): boolean {
  for (const key in patch) if (!Object.is(patch[key], state[key])) return true
  return false
}
